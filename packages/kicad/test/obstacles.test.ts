import { editItems } from "@gavrovesk/kicad/pcbops";
import { clearanceHits, isExposed, obstacles, outlinePolygon } from "@gavrovesk/kicad/route";
import { expect, test } from "vitest";
import { boardOf, part } from "./copper.js";

const holding = (...items: string[]) => part("J1", "0 0", ["A", "0 0"]).replace(/\)$/, `${items.join(" ")})`);
const pad = (kind: string) => part("J1", "0 0", ["B", "0 0", 1, kind]);
const line = (more: string) => `line (start 0 0) (end 3 0) (stroke (width 1)) (layer "F.Cu") ${more}`;

// A track of the net A passes 0.1 mm beside what is 1 mm wide.
test.each([
  ["a pad", pad('smd rect (layers "F.Cu")'), 0.2],
  ["a pad's own clearance", pad('smd rect (layers "F.Cu") (clearance 1.5)'), 1.5],
  ["a pad's mask margin", pad('smd rect (layers "F.Cu" "F.Mask") (solder_mask_margin 0.6)'), 0.6],
  ["an unplated hole", pad('np_thru_hole circle (drill 1) (layers "*.Cu")'), 0.3],
  ["an unplated slot", pad('np_thru_hole oval (drill oval 3 1) (layers "*.Mask")'), 0.5],
  ["a shape of no net", `(gr_${line("")})`, 0.2],
  ["a shape of the same net", `(gr_${line('(net "A")')})`, undefined],
  ["a footprint's shape on a pad of the net", holding(`(fp_${line("")})`), undefined],
  ["a footprint's shape apart from it", holding(`(fp_${line("").replace("start 0", "start 2")})`), 0.2],
])("what a track needs from %s", (_, item, need) => {
  const track = { kind: "segment", net: "A", layer: "F.Cu", width: 0.2 } as const;
  const rules = { clearance: () => 0.2, hole: 0.3, edge: 0.5 };
  const hits = clearanceHits(obstacles(boardOf(item)), [{ ...track, from: [-5, 0.7], to: [5, 0.7] }], rules);
  expect(hits.map((hit) => hit.need)).toEqual(need === undefined ? [] : [need]);
});

test("an edge that a footprint draws around the parts is the board's; its cut-out is not", () => {
  const edge = (corner: number) => holding(`(fp_rect (start ${corner} ${corner}) (end 9 9) (layer "Edge.Cuts"))`);
  const draw = (item: string) => editItems(boardOf(item), [{ op: "outline", shape: "rect", size: [40, 40] }]);
  expect(outlinePolygon(boardOf(edge(-9)))).toHaveLength(4);
  expect(() => draw(edge(-9))).toThrow("is drawn in the footprint J1");
  expect(outlinePolygon(boardOf(edge(5)))).toBeNull();
  expect(draw(edge(5)).copper).toBe(true);
});

test("the large pad under a chip is told by all its copper where it is drawn", () => {
  const slug = 'smd custom (layers "F.Cu") (primitives (gr_rect (start -2 -2) (end 2 2) (width 0) (fill yes)))';
  const pins = ["-3 -1", "-3 1", "3 -1", "3 1"].map((at): [string, string] => ["A", at]);
  const chip = boardOf(part("U1", "0 0", ["GND", "0 0", 0.5, slug], ...pins)).footprint("U1")!;
  expect(chip.pads.map((pad) => isExposed(pad, chip))).toEqual([true, false, false, false, false]);
});
