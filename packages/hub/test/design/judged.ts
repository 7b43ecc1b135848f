// A demo board that KiCad judges after each change of its text.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { copperSettings } from "@gavrovesk/hub/design/pcbedit/settings";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { copyOf, pcbnew } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

const FILL = `
board = pcbnew.LoadBoard(sys.argv[1])
pcbnew.ZONE_FILLER(board).Fill(board.Zones())
pcbnew.SaveBoard(sys.argv[1], board)`;

export async function judgedDemo(demo: string, stem = demo) {
  const root = copyOf(demo);
  const pcb = `${stem}.kicad_pcb`;
  const file = join(root, pcb);
  const start = new BoardFile(pcb, readFileSync(file, "utf8"));
  const project = readFileSync(join(root, `${stem}.kicad_pro`), "utf8");
  /** Saves a board's text and answers what KiCad finds on it once its zones are filled. */
  const judge = async (text: string): Promise<Finding[]> => {
    writeFileSync(file, text);
    pcbnew(FILL, file);
    const { findings, problems } = await runChecks(root, { pro: `${stem}.kicad_pro`, pcb, sch: null }, KICAD);
    if (problems.length > 0) throw new Error(problems.join(" "));
    return findings;
  };
  return { root, pcb, start, settings: copperSettings(emptyLayout(), project), judge, before: await judge(start.text) };
}
