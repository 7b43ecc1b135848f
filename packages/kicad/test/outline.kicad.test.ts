/*
 * Checks how drawn edge lines become closed rings, first on small outlines with known areas and
 * loose ends, then against the areas that KiCad computes. Board text is built or read here,
 * parsed, and turned into rings. For whole boards the ring areas are summed with holes counted
 * negative, and the copy given to KiCad holds the same text that was measured, so both judge one
 * drawing.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { BoardFile, insidePolygon } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf, polygonArea } from "@gavrovesk/kicad/geometry";
import { looseEnds, outlineRings } from "@gavrovesk/kicad/outline";
import type { Point } from "@gavrovesk/protocol/point";
import { expect, test } from "vitest";
import { demoBoards, outlineAreas, scratch } from "../../../testing/kicad.js";

const line = (...[x1, y1, x2, y2]: number[]) => `(gr_line (start ${x1} ${y1}) (end ${x2} ${y2}) (layer "Edge.Cuts"))`;
const hole = (x: number, y: number) =>
  `(gr_rect (start ${x - 1} ${y - 1}) (end ${x + 1} ${y + 1}) (stroke (width 0.05) (type solid)) (layer "Edge.Cuts"))`;
/** A right triangle of 100 mm², its last side ending so far from its first corner. */
const triangle = (gap: number) => [line(0, 0, 20, 0), line(0, 10, 20, 0), line(0, 10, 0, gap)];

const ringsOf = (text: string) => outlineRings(new BoardFile("board.kicad_pcb", text));
const depthOf = (point: Point, rings: Point[][]) => rings.filter((ring) => insidePolygon(point, ring)).length;

function areaOf(rings: Point[][]): number {
  // The ring itself is left out of the count, as its first point lies on its own border. An odd
  // number of rings around it means a hole: a triangle of 100 with a square of 4 inside gives 96.
  // `toSpliced` copies, so `rings` stays whole for the next turn.
  const isHole = (ring: Point[]) => depthOf(ring[0]!, rings.toSpliced(rings.indexOf(ring), 1)) % 2 === 1;
  return rings.reduce((sum, ring) => sum + (isHole(ring) ? -1 : 1) * polygonArea(ring), 0);
}

/** Of the triangle with a gap that KiCad leaves open. */
const ENDS = [
  [0, 0],
  [0, 0.02],
];

// With the gap left open the area is that of the box, 20 × 10 = 200. The short line splits the gap
// of 0.02 into two of 0.008, and both close.
test.each<[string, string[], number[] | undefined, number[][]?]>([
  ["a gap that KiCad closes", [...triangle(0.01), hole(3, 3)], [100, 4]],
  ["a wider gap leaves the box", triangle(0.02), [200], ENDS],
  ["an open outline keeps its cut-out", [...triangle(0.02), hole(3, 3)], [200, 4], ENDS],
  ["a stray line", [line(30, 30, 40, 45), ...triangle(0)], [100]],
  ["a stray line from a corner", [line(20, 0, 30, 5), ...triangle(0)], [100]],
  ["a line shorter than the gaps beside it", [...triangle(0.02), line(0, 0.008, 0, 0.012)], [100]],
  ["nothing drawn", [], undefined],
])("the outline's rings and loose ends: %s", (_, items, areas, ends = []) => {
  const text = `(kicad_pcb (version 20241229) ${items.join(" ")})`;
  expect(ringsOf(text)?.map(polygonArea)).toEqual(areas);
  expect(looseEnds(boardOutline(new BoardFile("board.kicad_pcb", text)).chords).sort()).toEqual(ends);
});

test("the rings hold the area that KiCad finds on its demos, with a cut-out added", () => {
  const dir = scratch();
  const boards = demoBoards().flatMap((file, i) => {
    const text = readFileSync(file, "utf8");
    const rings = text.length < 2e6 && ringsOf(text);
    if (!rings) return [];
    const { x1, y1, x2, y2 } = boxOf(rings.flat());
    // The square goes in before the last parenthesis, so it becomes an item of the board itself.
    const cut = text.replace(/\)\s*$/, `${hole((x1 + x2) / 2, (y1 + y2) / 2)})`);
    const copy = join(dir, `${i}-${basename(file)}`);
    writeFileSync(copy, cut);
    return { copy, area: areaOf(ringsOf(cut)!) };
  });
  expect(boards.length).toBeGreaterThan(5);
  // Rounded as KiCad 5 and earlier wrote arcs: by centre, start and angle.
  const older = join(dir, "older.kicad_pcb");
  // Each string closes the parenthesis of the start and leaves that of the angle to the template.
  // Two half circles of radius 4 at the ends of a 20 × 8 rectangle give about 210.27 mm².
  const corners = ["0 0) (end 0 -4) (angle -180", "20 0) (end 20 4) (angle -180"];
  const arcs = corners.map((corner) => `(gr_arc (start ${corner}) (layer Edge.Cuts) (width 0.1))`);
  const sides = [-4, 4].map((y) => `(gr_line (start 0 ${y}) (end 20 ${y}) (layer Edge.Cuts) (width 0.1))`);
  writeFileSync(
    older,
    `(kicad_pcb (version 4) (host pcbnew 4.0.6) (layers (0 F.Cu signal) (31 B.Cu signal) (44 Edge.Cuts user)) ${[...arcs, ...sides].join(" ")})`,
  );
  boards.push({ copy: older, area: areaOf(ringsOf(readFileSync(older, "utf8"))!) });
  const judged = outlineAreas(boards.map(({ copy }) => copy));
  for (const [i, { copy, area }] of boards.entries())
    expect(Math.abs(area / judged[i]!.board - 1), copy).toBeLessThan(0.001);
});
