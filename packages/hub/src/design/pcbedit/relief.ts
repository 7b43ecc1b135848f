// Finds the pads that KiCad calls starved: tracks beside them have left their thermal relief too few spokes into the pour.

import { join } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import type { StarvedPad } from "@gavrovesk/kicad/steproute";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { isLive, problemTexts } from "@gavrovesk/protocol/kicad/reports";
import { drcProblems } from "../../kicad/checks.js";
import { inScratchFolder } from "../../kicad/scratch.js";
import { hasFills } from "../refill.js";
import { replaceFile } from "../sheets.js";
import { freshFindings, itemNet } from "./findings.js";
import type { EditJob, HubCalls } from "./job.js";

export interface Starved {
  pads: StarvedPad[];
  /** Why nobody knows of any, where KiCad's check did not run. */
  unknown: string | null;
}

/** Those of some nets, and of any other net those that the design on disk has not. */
export async function starvedPads(
  { design, kicad }: EditJob,
  board: BoardFile,
  nets: readonly string[],
  hub: HubCalls,
): Promise<Starved> {
  if (!hasFills(board.text)) return { pads: [], unknown: null };
  const report = await inScratchFolder(kicad, "gavrovesk-relief-", async (scratch) => {
    const folder = join(scratch, "design", "routed");
    await hub.copyDesign(folder, scratch);
    await replaceFile(join(folder, design.pcb!), board.text);
    return hub.check(folder);
  });
  const problems = drcProblems(report);
  if (problems.length > 0) return { pads: [], unknown: problemTexts(problems) };
  const starved = report.findings.filter((finding) => finding.type === "starved_thermal" && isLive(finding));
  if (starved.length === 0) return { pads: [], unknown: null };
  const fresh = new Set(freshFindings((await hub.check(null)).findings, starved));
  const names = new Map(board.netNames().map((name) => [unescapeNet(name), name]));
  const pads = starved.flatMap((finding): StarvedPad[] => {
    const pad = finding.items.at(-1);
    const net = names.get((pad && itemNet(pad)) ?? "");
    const layer = /\(layer ([^;]+);/.exec(finding.description)?.[1];
    if (!pad || pad.x === null || pad.y === null || net === undefined || layer === undefined) return [];
    return fresh.has(finding) || nets.includes(net) ? [{ net, at: [pad.x, pad.y], layer: board.layer(layer) }] : [];
  });
  return { pads, unknown: null };
}
