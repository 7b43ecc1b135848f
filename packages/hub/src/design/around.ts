// How KiCad judges a change of a very large board, whose DRC can take more than the ten minutes that it gets: it fills
// and checks an excerpt, what lies around the change. Of the whole board it only tells what it finds in seconds.

import { cp } from "node:fs/promises";
import { join } from "node:path";
import type { Box } from "@gavrovesk/protocol/box";
import type { CheckReport, Design } from "@gavrovesk/protocol/kicad/reports";
import { keepDrcReport, noteFilled, runDrcCheck } from "../kicad/checks.js";
import { narrowDrc } from "../kicad/narrowed.js";
import type { Kicad } from "../kicad/register.js";
import { inScratchFolder } from "../kicad/scratch.js";
import { askHub, named, offThread } from "../threads.js";
import type { fillExcerpt } from "./around/excerpt.js";
import { fillZones } from "./refill.js";

const EXCERPT = new URL("./around/excerpt.js", import.meta.url).href;

export interface Around {
  design: Design;
  kicad: Kicad;
  /** Whose Python fills the zones of a KiCad 9 board. */
  pcbnew: Kicad | null;
  /** The KiCad that the board is from. */
  major: number;
  configHome: string;
  boxes: readonly Box[];
}

/** What KiCad finds on tracks that are cut off, or whose other end lies beyond. */
const OF_CUTS = /_dangling$|^(?:length|skew)_out_of_range$|^diff_pair_uncoupled/;

/** DRC of some places of the board in a folder, which is cut down to them, without the schematic. */
export async function checkExcerpt(folder: string, { boxes, ...around }: Around, signal?: AbortSignal) {
  const { kicad, pcbnew, major, configHome } = around;
  const design = { ...around.design, sch: null };
  const hub = {
    fillZones: (job: Parameters<typeof fillZones>[0]) => fillZones(job, signal),
    keepReport: (copy: string, report: string) => keepDrcReport(copy, design, kicad, report),
    noteFilled: (copy: string) => noteFilled(copy, design, [kicad, pcbnew]),
  };
  const excerpt = { folder, boxes, pcb: design.pcb!, major, kicad, pcbnew, configHome, parity: false };
  const fault = await offThread(EXCERPT, named<typeof fillExcerpt>("fillExcerpt"), [excerpt, askHub(hub)]);
  const report: CheckReport =
    fault === null
      ? await runDrcCheck(folder, design, kicad)
      : { findings: [], problems: [{ check: "drc", text: `KiCad could not fill the zones: ${fault}.` }] };
  return { ...report, findings: report.findings.filter(({ type }) => !OF_CUTS.test(type)) };
}

/** What KiCad's DRC finds on 70 MB in half a minute: the distances between items take it most of its time. */
const QUICK = `unconnected_items track_dangling via_dangling length_out_of_range skew_out_of_range
  diff_pair_uncoupled_length_too_long duplicate_footprints extra_footprint missing_footprint net_conflict
  footprint_symbol_mismatch footprint_symbol_field_mismatch footprint_filters_mismatch`.split(/\s+/);

/**
 * The same with the open connections, loose ends, lengths and differences from the schematic of the whole board. Leaves
 * the folder as it is.
 */
export async function checkAround(folder: string, around: Around, signal?: AbortSignal): Promise<CheckReport> {
  const { design, kicad } = around;
  return inScratchFolder(kicad, "gavrovesk-around-", async (scratch) => {
    const [near, whole] = [join(scratch, "near"), join(scratch, "whole")];
    for (const copy of [near, whole]) await cp(folder, copy, { recursive: true, verbatimSymlinks: true });
    await narrowDrc(join(whole, design.pcb!), QUICK);
    const [part, all] = await Promise.all([checkExcerpt(near, around, signal), runDrcCheck(whole, design, kicad)]);
    const quick = all.findings.filter(({ source, type }) => source !== "drc" || QUICK.includes(type));
    const measured = part.findings.filter(({ source }) => source === "drc");
    return { findings: [...measured, ...quick], problems: [...part.problems, ...all.problems] };
  });
}
