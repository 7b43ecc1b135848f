/*
 * Checks against KiCad itself that unfracture keeps the area of the copper. One run of pcbnew
 * fills the largest demo boards under 2 MB that have filled zones and saves them to a scratch
 * directory. For each fill read back, the outline less its holes must have the area of the
 * fractured polygon.
 */
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { polygonArea } from "@gavrovesk/kicad/geometry";
import { signedArea, unfracture } from "@gavrovesk/kicad/polyclip";
import { zones } from "@gavrovesk/kicad/zones";
import { expect, test } from "vitest";
import { demoBoards, pcbnew, rounds, scratch } from "../../../testing/kicad.js";

test("fills that KiCad has just made lose no copper when their holes are taken out", () => {
  const dir = scratch("fills");
  const boards = demoBoards()
    .filter((file) => statSync(file).size < 2e6 && /\(filled_polygon/.test(readFileSync(file, "utf8")))
    .sort((a, b) => statSync(b).size - statSync(a).size)
    .slice(0, rounds(4));
  const filled = boards.map((_, i) => join(dir, `${i}.kicad_pcb`));
  const script = `
files = sys.argv[1:]
for file, filled in zip(files[::2], files[1::2]):
    board = pcbnew.LoadBoard(file)
    pcbnew.ZONE_FILLER(board).Fill(board.Zones())
    pcbnew.SaveBoard(filled, board, True)
`;
  pcbnew(script, ...boards.flatMap((file, i) => [file, filled[i]!]));
  let fills = 0;
  let holes = 0;
  for (const file of filled) {
    for (const zone of zones(new BoardFile(file, readFileSync(file, "utf8")))) {
      for (const fill of [...zone.fills.values()].flat()) {
        const copper = unfracture(fill);
        // Absolute values make the sum independent of which way each ring runs.
        const cut = copper.holes.reduce((sum, hole) => sum + Math.abs(signedArea(hole)), 0);
        expect(Math.abs(signedArea(copper.outer)) - cut, file).toBeCloseTo(polygonArea(fill), 6);
        fills++;
        holes += copper.holes.length;
      }
    }
  }
  // These bounds fail a run that met hardly any fills or holes and so proved nothing.
  expect(fills).toBeGreaterThan(3);
  expect(holes).toBeGreaterThan(100);
});
