// Checks a saved panel that somebody went on with: what its build was checked for may no longer hold.

import { mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { fillZones } from "../design/refill.js";
import { fabThread } from "../fab/thread.js";
import { copyFile } from "../files.js";
import { DRC_REPORT } from "../kicad/export.js";
import { copyBeside } from "../kicad/pcbnew.js";
import { type Kicad, majorOf } from "../kicad/register.js";
import { kicadEnv } from "../kicad/settings.js";
import { MB, run } from "../run.js";
import { named } from "../threads.js";
import type { copyUncut, judgeEdited } from "./jobs.js";

const JOBS = import.meta.resolve("./jobs.js");
const DRC_MS = 600_000;

export interface Recheck {
  panel: string;
  /** The board that it is made of: what is wrong with that is no fault of the panel's. */
  board: string;
  /** The references of the board's assembled parts. */
  fitted: readonly string[];
  kicad: Kicad;
  /** The settings folder for KiCad's Python. */
  configHome: string;
  /** A folder to work in. */
  scratch: string;
}

export async function recheckPanel({ panel, board, fitted, scratch, ...by }: Recheck) {
  const [ofPanel, ofBoard] = [join(scratch, "edited"), join(scratch, "single")];
  for (const [file, folder] of [[panel, ofPanel] as const, [board, ofBoard] as const]) {
    await mkdir(folder);
    await copyBeside(file, folder);
  }
  const copy = join(ofPanel, basename(panel));
  await fabThread.call(JOBS, named<typeof copyUncut>("copyUncut"), [panel, copy]);
  const single = join(ofBoard, basename(board));
  await copyFile(board, single);
  const reports = await Promise.all([drc(ofPanel, basename(panel), by), drc(ofBoard, basename(board), by)]);
  return fabThread.call(JOBS, named<typeof judgeEdited>("judgeEdited"), [copy, single, reports, [...fitted]]);
}

/** Answers where the report is, if KiCad could fill the zones and check the board. */
async function drc(folder: string, pcb: string, { kicad, configHome }: Pick<Recheck, "kicad" | "configHome">) {
  const major = majorOf(kicad);
  const report = join(folder, "drc.json");
  const failure = await fillZones({ folder, pcb, major, kicad, pcbnew: kicad, configHome, report });
  if (failure === null && major < 10) {
    const args = ["pcb", "drc", ...DRC_REPORT, "-o", report, pcb];
    await run(kicad.cli, args, { cwd: folder, env: await kicadEnv(kicad), timeoutMs: DRC_MS, maxBuffer: MB });
  }
  return report;
}
