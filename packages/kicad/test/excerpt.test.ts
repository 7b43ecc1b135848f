/*
 * Compares small boards built from text, with one net, two parts and a track, and checks which
 * regions count as changed. Refilling the plane gives an empty list, since fills are ignored.
 */
import { changedBoxes } from "@gavrovesk/kicad/excerpt";
import { expect, it } from "vitest";
import { boardOf, filled, part, track } from "./copper.js";

it("tells where two states of a board differ, but for their fills", () => {
  const items = [part("R1", "10 10", ["A", "0 0"]), part("R2", "50 10", ["A", "0 0"]), track("A", "10 10", "50 10")];
  const plane = filled("GND", "F.Cu", "plane", 0, 0, 60, 40);
  const before = boardOf(...items, plane);
  const changed = (...others: string[]) => changedBoxes(before, boardOf(...others));
  expect(changed(...items, plane.replace("(filled_polygon", '(filled_polygon (layer "B.Cu")'))).toEqual([]);
  const moved = changed(items[0]!, part("R2", "50 20", ["A", "0 0"]), items[2]!, plane)!;
  // A moved part yields a box around its old place and another around its new one.
  expect(moved.map(({ x1, x2, y1, y2 }) => [(x1 + x2) / 2, (y1 + y2) / 2])).toEqual([
    [50, 10],
    [50, 20],
  ]);
  expect(changed(...items.slice(0, 2), plane)).toHaveLength(1);
  // A new board outline gives null instead of boxes.
  expect(changed(...items, plane, '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))')).toBeNull();
});
