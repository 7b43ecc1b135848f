// The room that we give texts and shapes on copper, held to KiCad's own outlines of them.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { BoardFile, shapeDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { obstacles } from "@gavrovesk/kicad/route";
import type { Point } from "@gavrovesk/protocol/point";
import { expect, test } from "vitest";
import { emptyBoard, pcbnew, scratch } from "../../../testing/kicad.js";

const OUTLINES = `
board = pcbnew.LoadBoard(sys.argv[1])
found = []
# KiCad 10's lists can't be iterated
each = lambda items: [items[i] for i in range(len(items))]
for item in each(board.Drawings()) + [item for part in each(board.Footprints()) for item in each(part.GraphicalItems())]:
    shape = pcbnew.SHAPE_POLY_SET()
    item = item.Cast()
    if isinstance(item, pcbnew.PCB_TEXT): item.TransformTextToPolySet(shape, 0, 2000, pcbnew.ERROR_INSIDE)
    else: item.TransformShapeToPolygon(shape, item.GetLayer(), 0, 2000, pcbnew.ERROR_INSIDE)
    found.append([[shape.CVertex(i).x / 1e6, shape.CVertex(i).y / 1e6] for i in range(shape.TotalVertices())])
print(json.dumps(found))
`;

test("every stroke of a text or shape lies within its obstacle, which is not much larger", () => {
  const effects = (justify: string, font = "") =>
    `(effects (font (size 2 1.5) (thickness 0.3) ${font}) ${justify && `(justify ${justify})`})`;
  const drawn: ((x: number) => string)[] = [];
  for (const text of ["1=>>", "Wm@|(jy)", "V_02", "R4", "~{CS} A", "REV 2\\nA\\nlong line", "EN\\n"])
    for (const justify of ["", "left bottom", "right top mirror"])
      for (const angle of [0, 120])
        drawn.push(
          (x) =>
            `(gr_text "${text}" (at ${x} 50 ${angle}) (layer "F.Cu") ${effects(justify, angle ? "(italic yes)" : "")})`,
          (x) => `(footprint "L:P" (layer "F.Cu") (at ${x} 50 30)
            (fp_text user "${text}" (at 2 1 ${angle}) (layer "F.Cu") ${effects(justify)}))`,
        );
  drawn.push(
    (x) => `(gr_text "KNOCK" (at ${x} 50 0) (layer "F.Cu" knockout) ${effects("")})`,
    (x) => `(gr_circle (center ${x} 50) (end ${x} 53) (stroke (width 0.5) (type solid)) (fill no) (layer "F.Cu"))`,
  );
  const file = join(scratch("drawings"), "drawn.kicad_pcb");
  const items = drawn.map((at, i) => at(40 * i - 1600));
  writeFileSync(file, `${emptyBoard().trimEnd().slice(0, -1)}${items.join("\n")})`);

  const ours = obstacles(new BoardFile(file, readFileSync(file, "utf8")));
  const outlines: Point[][] = JSON.parse(pcbnew(OUTLINES, file).trim().split("\n").at(-1)!);
  expect(outlines).toHaveLength(drawn.length);
  for (const points of outlines) {
    const box = boxOf(points);
    const [obstacle] = ours.near(box, "F.Cu");
    const item = items[Math.round((box.x1 + box.x2) / 80) + 40];
    expect(Math.max(...points.map((point) => shapeDistance(obstacle!.shape, point))), item).toBeLessThan(0.01);
    const over = / 120\)|knockout/.test(item!) ? 2 : 0.3;
    for (const [side, most] of Object.entries({ x1: 2, x2: 2, y1: over, y2: over }))
      expect(Math.abs(obstacle!.box[side as "x1"] - box[side as "x1"]), item).toBeLessThan(most);
  }
});
