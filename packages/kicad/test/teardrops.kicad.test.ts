/*
 * Turns teardrops on for the pads and vias of a demo board through pcbnew, then counts what
 * lackingTeardrops reports before and after KiCad refills the zones.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { lackingTeardrops } from "@gavrovesk/kicad/teardrops";
import { expect, test } from "vitest";
import { DEMOS, kicadCli, kicadMajor, pcbnew, scratch } from "../../../testing/kicad.js";

test("no pad or via lacks a teardrop of which KiCad makes none", () => {
  const board = join(scratch("teardrops"), "board.kicad_pcb");
  pcbnew(
    `
board = pcbnew.LoadBoard(sys.argv[1])
vias = [t for t in (board.Tracks()[i] for i in range(len(board.Tracks()))) if t.GetClass() == "PCB_VIA"]
for item in [*(p for f in board.GetFootprints() for p in f.Pads()), *vias]:
  item.SetTeardropsEnabled(True)
pcbnew.SaveBoard(sys.argv[2], board)
`,
    join(DEMOS, "pic_programmer/pic_programmer.kicad_pcb"),
    board,
  );
  const lacking = () => lackingTeardrops(new BoardFile("", readFileSync(board, "utf8"))).length;
  expect(lacking()).toBeGreaterThan(100);
  if (kicadMajor() < 10) return; // its board editor alone makes them
  // Run for its side effect: it saves the refilled board over the same file, which `lacking` reads
  // anew at each call, so the second count sees what KiCad made.
  kicadCli("pcb", "drc", "--refill-zones", "--save-board", "-o", join(board, "../drc.rpt"), board);
  expect(lacking()).toBe(0);
});
