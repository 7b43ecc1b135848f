// The board that is left when a change is taken out of one on which others have worked since. Nobody has seen it yet,
// so KiCad fills its zones and checks it before it is written.

import { join } from "node:path";
import { type CheckReport, openedText, partIn } from "@gavrovesk/protocol/kicad/reports";
import { joined } from "@gavrovesk/protocol/text";
import type { endBoard } from "../../design/boardend.js";
import { listsFullOpens, openCounts } from "../../design/pcbedit/findings.js";
import { type FillJob, fillZones } from "../../design/refill.js";
import type { FileWrite } from "../../design/write.js";
import { readFile } from "../../files.js";
import type { Hub } from "../../hub.js";
import { drcProblems, keepDrcReport, noteFilled } from "../../kicad/checks.js";
import { majorOf } from "../../kicad/register.js";
import { askHub, named } from "../../threads.js";
import { inVersion } from "../drafts/effect.js";
import {
  type BoardFaults,
  beyond,
  boardDrc,
  checksKicad,
  faultsBetween,
  faultsText,
  versionDrc,
} from "../edits/faults.js";
import { configHome } from "../edits.js";
import { inThread } from "../thread.js";
import type { Fault } from "./fault.js";

const END = new URL("../../design/boardend.js", import.meta.url).href;

/** What speaks against a board that an Undo would leave. */
export interface Flaw extends Fault {
  /** What stands in the items that it is about. */
  words: readonly string[];
}

export interface Finished {
  flaw: Flaw | null;
  /** The types of DRC findings of which there may be more new ones, since KiCad's list of them was full. */
  fullLists: readonly string[];
  /** The net of each connection that is open then, and was not before, nor when the change began. */
  opened: readonly string[];
}

/**
 * Gives one of the writes, a board, its fills. Answers what speaks against the result.
 * @param version the design that the writes go into
 * @param from the version that the change began from and those of its parts, whose own faults may come back
 * @param signal ends the work, which then fails
 */
export async function finishBoard(
  hub: Hub,
  projectId: string,
  { version, from }: { version: string; from: readonly string[] },
  writes: readonly FileWrite[],
  board: FileWrite,
  signal?: AbortSignal,
): Promise<Finished> {
  const { path: pcb } = board;
  const kicad = await checksKicad(hub, projectId);
  const found = await hub.design(projectId);
  const design = { ...found.design, sch: null };
  const major = Number((await hub.walk().format(projectId)).kicad ?? majorOf(kicad));
  /** @param data the board, unless it is the version's own */
  const filled = (writes: readonly FileWrite[], data?: FileWrite["data"]) =>
    inVersion(hub, projectId, version, writes, async (folder) => {
      const pcbnew = await hub.kicadFor(major);
      const end = await inThread(END, named<typeof endBoard>("endBoard"), [
        {
          folder,
          pcb,
          text: data ? String(data) : await readFile(join(folder, pcb), "utf8"),
          major,
          kicad,
          pcbnew,
          configHome: configHome(hub),
          parity: false,
          refill: true,
        },
        askHub({
          fillZones: (job: FillJob) => fillZones(job, signal),
          keepReport: (folder: string, report: string) => keepDrcReport(folder, design, kicad, report),
          noteFilled: (folder: string) => noteFilled(folder, design, [kicad, pcbnew]),
        }),
      ]);
      signal?.throwIfAborted();
      return { ...end, report: await boardDrc(folder, design, kicad) };
    });
  const [made, now] = await Promise.all([filled(writes, board.data), versionDrc(hub, projectId, version)]);
  if (made.fault !== undefined) return unjudged(`KiCad could not fill the zones of ${pcb}: ${made.fault}`);
  if (drcProblems(made.report).length > 0) return unjudged(`KiCad could not check ${pcb}`);
  board.data = made.bytes;
  // A footprint that comes back has pads of its own, with which the same may be wrong as with those that go.
  const going = faultsBetween(made.report.findings, now.findings).faults.filter(({ items }) =>
    items.some((item) => partIn(item) && item.uuid && !made.text.includes(item.uuid)),
  );
  const all = beyond(faultsBetween(now.findings, made.report.findings), { faults: going, full: [] });
  // One that has been there all the time vouches for no other: vias of a net read all alike.
  const kept = made.report.findings.filter((finding) => !all.faults.includes(finding));
  let known: BoardFaults = { faults: [], full: [] };
  let added = all;
  for (const start of from) {
    if (added.faults.length === 0) break;
    const was = await versionDrc(hub, projectId, start);
    const more = beyond(faultsBetween(kept, was.findings), known);
    known = { faults: [...known.faults, ...more.faults], full: [...known.full, ...more.full] };
    added = beyond(all, known);
  }
  if (added.faults.length > 0) {
    // What others have moved without filling the zones anew is as wrong without this change's going.
    const { fault, report } = await filled([]);
    if (fault === undefined) added = beyond(added, faultsBetween(now.findings, report.findings));
  }
  const { faults } = added;
  let opened = openedBeyond([now], made.report);
  if (opened?.length) opened = openedBeyond([now, await versionDrc(hub, projectId, from[0]!)], made.report);
  const told = { fullLists: opened ? added.full : [...added.full, "unconnected_items"], opened: opened ?? [] };
  if (faults.length === 0) return { flaw: null, ...told };
  const words = faults.flatMap(({ items }) => items.flatMap(({ uuid }) => uuid ?? []));
  const text = joined(
    [`${pcb} would have ${faultsText(faults)}`, told.opened.length > 0 && openedText(told.opened)],
    "; ",
  );
  return { flaw: { text, mayStay: true, words }, ...told };
}

/** The net of each connection that a board has open beyond what any of these had; null when a list of them was full. */
function openedBeyond(earlier: readonly CheckReport[], report: CheckReport): string[] | null {
  if ([...earlier, report].some(({ findings }) => listsFullOpens(findings))) return null;
  const known = earlier.map(({ findings }) => openCounts(findings));
  return [...openCounts(report.findings)].flatMap(([net, open]) => {
    const had = Math.max(...known.map((counts) => counts.get(net) ?? 0));
    return Array<string>(Math.max(0, open - had)).fill(net);
  });
}

const unjudged = (text: string): Finished => ({ flaw: { text, mayStay: false, words: [] }, fullLists: [], opened: [] });
