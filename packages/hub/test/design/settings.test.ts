import { copperSettings } from "@gavrovesk/hub/design/pcbedit/settings";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { expect, test } from "vitest";

test("the board's minimums hold where a net's class asks for less, and Default's values where it asks for none", () => {
  const rules = {
    ...{ min_clearance: 0.2, min_track_width: 0.254, min_hole_to_hole: 0.5 },
    ...{ min_via_diameter: 0.7, min_through_hole_diameter: 0.5, min_via_annular_width: 0.15 },
  };
  const pair = { diff_pair_width: 0.3, diff_pair_gap: 0.25 };
  const classes = [
    { name: "Default", clearance: 0.25, track_width: 0.4, via_diameter: 0.9, via_drill: 0.6, ...pair },
    { name: "fine", clearance: 0.1, track_width: 0.1, via_diameter: 0.6, via_drill: 0.3 },
  ];
  const project = JSON.stringify({ board: { design_settings: { rules } }, net_settings: { classes } });
  const { geometry, holeToHole } = copperSettings(emptyLayout(), project, new Map([["CLK", ["fine"]]]));
  expect(geometry("CLK")).toMatchObject({ clearance: 0.2, width: 0.254, via: { size: 0.8, drill: 0.5 } });
  expect(geometry("CLK").pair).toEqual({ width: 0.3, gap: 0.25 });
  expect(geometry("LED")).toMatchObject({ clearance: 0.25, width: 0.4, via: { size: 0.9, drill: 0.6 } });
  expect(holeToHole).toBe(0.5);
});
