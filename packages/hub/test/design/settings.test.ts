/*
 * These tests pin down which source wins when a net's copper geometry is worked out. Project
 * settings go in as JSON text and the layout's rows as objects, with a map from net to class names
 * and a board added where a case needs them. `copperSettings` then returns a `geometry` function
 * that is asked net by net. Expected numbers differ between the sources, so a result shows which
 * one supplied it.
 */
import { widthFor } from "@gavrovesk/hub/design/copper/width";
import { copperSettings } from "@gavrovesk/hub/design/pcbedit/settings";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { expect, test } from "vitest";
import { boardOf, part } from "../../../kicad/test/copper.js";
import { row } from "../layout/checked.js";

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
  // Only CLK is given a class here. LED has no entry in the map, so it shows what a net gets from
  // Default alone.
  const { geometry, holeToHole } = copperSettings(emptyLayout(), project, new Map([["CLK", ["fine"]]]));
  // The drill rises from 0.3 to the 0.5 minimum, and the ring then needs 0.5 + 2 × 0.15 = 0.8,
  // which exceeds both the class's 0.6 and the 0.7 minimum diameter.
  expect(geometry("CLK")).toMatchObject({ clearance: 0.2, width: 0.254, via: { size: 0.8, drill: 0.5 } });
  expect(geometry("CLK").pair).toEqual({ width: 0.3, gap: 0.25 });
  expect(geometry("LED")).toMatchObject({ clearance: 0.25, width: 0.4, via: { size: 0.9, drill: 0.6 } });
  expect(holeToHole).toBe(0.5);
  // DRC knows nothing of a table that is not written yet.
  const planned = { ...emptyLayout(), classes: [row("io", "signal", ["LED"], { kicad: "Default", clearance: 0.22 })] };
  expect(copperSettings(planned, project).geometry("LED").clearance).toBe(0.25);
  // Unlike the row above, this one names no `kicad` class, and its own values count. They are
  // still raised to the minimums: width 0.1 becomes 0.254, while the gap of 0.2 already meets the
  // clearance and stays.
  const finer = row("io", "signal", ["LED"], {
    width: 0.1,
    via: { size: 0.4, drill: 0.2 },
    pair: { width: 0.1, gap: 0.2 },
  });
  expect(copperSettings({ ...emptyLayout(), classes: [finer] }, project).geometry("LED")).toMatchObject({
    ...{ width: 0.254, via: { size: 0.8, drill: 0.5 }, pair: { width: 0.254, gap: 0.2 } },
  });
});

test("what a row's class leaves open comes from the other classes that the net is in", () => {
  const classes = [
    { name: "Default", clearance: 0.15 },
    { name: "RELAY", track_width: 0.5 },
    { name: "FAR", clearance: 1 },
  ];
  const project = JSON.stringify({ net_settings: { classes } });
  const layout = { ...emptyLayout(), classes: [row("relay", "power", ["LOAD"])] };
  // Each class fills in what it sets: RELAY the width, FAR the clearance. Default also has a
  // clearance, 0.15, but the 1 of FAR is the one that holds.
  const { geometry } = copperSettings(layout, project, new Map([["LOAD", ["RELAY", "FAR", "Default"]]]));
  expect(geometry("LOAD")).toMatchObject({ width: 0.5, clearance: 1 });
});

test("a supply that no row lists is as wide as what is behind its fuse, whatever class its name falls into", () => {
  const settings = {
    classes: [
      { name: "Default", track_width: 0.2 },
      { name: "90ohm", track_width: 0.15 },
    ],
  };
  const classes = new Map(["USB_VBUS", "USB_D", "USB_VDDA"].map((net) => [net, ["90ohm"]]));
  // The only row lists +5V, so a width of 1.5 on another net can only have been carried over
  // through a part.
  const layout = { ...emptyLayout(), classes: [row("pwr", "power", ["+5V"], { current: 2, width: 1.5 })] };
  const board = boardOf(
    part("J1", "0 0", ["USB_VBUS", "0 0"], ["USB_D", "0 1"], ["GND", "0 2"]),
    part("F1", "5 0", ["USB_VBUS", "0 0"], ["+5V", "2 0"]),
    part("FB1", "9 0", ["+5V", "0 0"], ["USB_VDDA", "2 0"]),
    part("U1", "15 0", ["USB_VDDA", "0 0"], ["USB_D", "0 1"], ["GND", "0 2"]),
    // An antenna that gets its supply by its line, and a load's with its diode.
    ...[part("J2", "0 9", ["ANT", "0 0"], ["GND", "0 2"]), part("L1", "5 9", ["ANT", "0 0"], ["+5V", "2 0"])],
    ...[part("J3", "0 19", ["LOAD", "0 0"], ["+5V", "0 2"]), part("D1", "5 19", ["+5V", "0 0"], ["LOAD", "2 0"])],
    part("Q1", "9 19", ["LOAD", "0 0"], ["GND", "2 0"]),
  );
  const { geometry } = copperSettings(layout, JSON.stringify({ net_settings: settings }), classes, board);
  // USB_VBUS reaches +5V through F1 and takes its row, over the 0.15 of its own class. `like`
  // records the net it was taken from.
  expect(geometry("USB_VBUS")).toMatchObject({ width: 1.5, like: "+5V", row: { current: 2 } });
  expect(widthFor("USB_VBUS", 0.5, geometry("USB_VBUS"), { minWidth: 0.1 })).toBe(0.5);
  // These nets also touch or neighbour the supply, yet get no row: through FB1, L1 or D1 nothing
  // is carried over, so they keep the width of their class, 0.15, or of Default, 0.2.
  for (const [net, width] of Object.entries({ USB_D: 0.15, USB_VDDA: 0.15, ANT: 0.2, LOAD: 0.2 }))
    expect(geometry(net), net).toMatchObject({ width, row: null });
});
