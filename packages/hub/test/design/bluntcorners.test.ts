/*
 * Checks that two tracks of one net forking at a sharp angle are led together bluntly, but only
 * where taking away a third track left that fork. The tracks are drawn onto a board in memory, the
 * function compares the board before with the one after, and the operations it returns are drawn
 * and read back as sorted lists of points.
 */
import { type CopperSettings, copperOps } from "@gavrovesk/hub/design/copper";
import { bluntedCorners } from "@gavrovesk/hub/design/pcbedit/bluntcorners";
import type { CopperOp } from "@gavrovesk/hub/design/pcbops";
import { copperItems } from "@gavrovesk/kicad/route";
import type { Point } from "@gavrovesk/protocol/point";
import { expect, test } from "vitest";
import { boardOf, part } from "../../../kicad/test/copper.js";

const sizes = { width: 0.2, clearance: 0.2, via: { size: 0.6, drill: 0.3 } };
const settings: CopperSettings = {
  geometry: () => ({ kind: null, row: null, pair: null, controlled: false, ...sizes }),
  ...{ edge: 0.3, hole: 0.25, holeToHole: 0.25, minWidth: 0.1 },
};

test("two tracks that ran on side by side from a third meet bluntly once that is gone, where there is room", () => {
  const pads = ["0 0", "20 0", "12 2"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0", 0.4]));
  const draw = (board: ReturnType<typeof boardOf>, ops: readonly unknown[]) =>
    copperOps(board, ops as CopperOp[], settings).board;
  const line = (routed: boolean, ...points: Point[]) => ({
    ...{ op: "track", net: "A", routed, path: [{ layer: "F.Cu", points }] },
  });
  const told = (routed: boolean, ...others: string[]) => {
    const bare = boardOf('(gr_rect (start -5 -10) (end 25 10) (layer "Edge.Cuts"))', ...pads, ...others);
    const [third, two] = [
      line(true, [0, 0], [10, 0]),
      [line(routed, [10, 0], [20, 0]), line(routed, [10, 0], [12, 2])],
    ];
    const after = draw(bare, two);
    // The first board still has the third track, `after` has lost it. Passing `after` twice below
    // must give nothing.
    const ops = bluntedCorners(draw(after, [third]), after, ["A"], draw);
    expect(bluntedCorners(after, after, ["A"], draw), "which it had before").toEqual([]);
    return copperItems(draw(after, ops))
      .map(({ points }) => points.join(" "))
      .sort();
  };
  const sharp = ["10,0 12,2", "10,0 20,0"];
  // The branch from (12, 2) now runs down to (14, 0) and meets the line to (20, 0) at 135° instead
  // of 45°; the stretch from 10 to 14 is gone.
  expect(told(true)).toEqual(["12,2 14,0", "14,0 20,0"]);
  expect(told(false), "what somebody drew stays").toEqual(sharp);
  expect(told(true, part("R1", "13 1", ["B", "0 0", 0.4])), "and what has no room").toEqual(sharp);
});
