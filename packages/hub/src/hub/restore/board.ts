// The board that is left when a change is taken out of one on which others have worked since. Nobody has seen it yet,
// so KiCad fills its zones and checks it before it is written.

import { join } from "node:path";
import type { Box } from "@gavrovesk/protocol/box";
import type { BoardCheckCounts } from "@gavrovesk/protocol/events";
import { type CheckReport, lookedAround, openedText, partIn } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { joined } from "@gavrovesk/protocol/text";
import type { placesBetween } from "../../design/around/excerpt.js";
import { LARGE } from "../../design/around/large.js";
import { checkAround } from "../../design/around.js";
import type { endBoard } from "../../design/boardend.js";
import { boardCounts } from "../../design/counts.js";
import { listsFullOpens, openCounts } from "../../design/pcbedit/findings.js";
import { type FillJob, fillZones } from "../../design/refill.js";
import type { FileWrite } from "../../design/write.js";
import { exists, readFile } from "../../files.js";
import type { Hub } from "../../hub.js";
import { drcProblems, keepDrcReport, keepPart, noteFilled } from "../../kicad/checks.js";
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
import { isRewritten } from "../rewritten.js";
import { inThread } from "../thread.js";
import type { Fault } from "./fault.js";

const END = new URL("../../design/boardend.js", import.meta.url).href;
const EXCERPT = new URL("../../design/around/excerpt.js", import.meta.url).href;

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
  /** Of the board before and then; null where KiCad did not check all of both. */
  counts: BoardCheckCounts | null;
  /** Whether KiCad's DRC has looked only around the change, as it does on a large board. */
  isPart: boolean;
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
  const pcbnew = await hub.kicadFor(major);
  // One that can't be read is looked at as a whole.
  const boxes = await placesIn(hub, projectId, version, writes, board).catch(() => null);
  const isPart = boxes !== null;
  const drcIn = async (root: string) =>
    boxes && (await exists(join(root, pcb)))
      ? checkAround(root, { design, kicad, pcbnew, major, configHome: configHome(hub), boxes }, signal)
      : boardDrc(root, design, kicad);
  const drcOf = (version: string) =>
    boxes ? inVersion(hub, projectId, version, [], drcIn) : versionDrc(hub, projectId, version);
  const standing = await statesOf(hub, projectId, unique([version, ...from]), writes, pcb);
  /** @param data the board, unless it is the version's own */
  const filled = (writes: readonly FileWrite[], data?: FileWrite["data"]) =>
    inVersion(hub, projectId, version, writes, async (folder) => {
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
          ...(data && { standing }),
          isChecked: !isPart,
        },
        askHub({
          fillZones: (job: FillJob) => fillZones(job, signal),
          keepReport: (folder: string, report: string) => keepDrcReport(folder, design, kicad, report),
          noteFilled: (folder: string) => noteFilled(folder, design, [kicad, pcbnew]),
        }),
      ]);
      signal?.throwIfAborted();
      const report = await drcIn(folder);
      if (isPart && data) await keepPart(folder, found.design, kicad, report, lookedAround("what was undone"));
      return { ...end, report };
    });
  const [made, now] = await Promise.all([filled(writes, board.data), drcOf(version)]);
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
    const was = await drcOf(start);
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
  if (opened?.length) opened = openedBeyond([now, await drcOf(from[0]!)], made.report);
  const told = {
    fullLists: opened ? added.full : [...added.full, "unconnected_items"],
    opened: opened ?? [],
    counts: isPart || drcProblems(now).length > 0 ? null : boardCounts(now.findings, made.report.findings),
    isPart,
  };
  if (faults.length === 0) return { flaw: null, ...told };
  const words = faults.flatMap(({ items }) => items.flatMap(({ uuid }) => uuid ?? []));
  const text = joined(
    [`${pcb} would have ${faultsText(faults)}`, told.opened.length > 0 && openedText(told.opened)],
    "; ",
  );
  return { flaw: { text, mayStay: true, words }, ...told };
}

/**
 * Where a board that is to be written differs from a version's, if it is so large that KiCad looks only there. Null for
 * all of it.
 */
async function placesIn(
  hub: Hub,
  projectId: string,
  version: string,
  writes: readonly FileWrite[],
  { path, data }: FileWrite,
): Promise<Box[] | null> {
  const { largeFrom = LARGE } = hub.opts;
  if (!data || data.length < largeFrom || writes.some((write) => /\.kicad_(?:pro|dru)$/.test(write.path))) return null;
  const was = await hub.history(projectId).read(version, path);
  return inThread(EXCERPT, named<typeof placesBetween>("placesBetween"), [String(was), String(data), largeFrom]);
}

/** A board in some versions, as far as the rules by which KiCad fills it were those that the writes leave. */
async function statesOf(
  hub: Hub,
  projectId: string,
  versions: readonly string[],
  writes: readonly FileWrite[],
  pcb: string,
): Promise<string[]> {
  const history = hub.history(projectId);
  const [pro, rules] = ["pro", "dru"].map((ending) => pcb.replace(/pcb$/, ending)) as [string, string];
  const read = (version: string, path: string) => history.read(version, path).catch(() => Buffer.alloc(0));
  const left = async (path: string) => {
    const write = writes.find((write) => write.path === path);
    return write ? Buffer.from(write.data ?? "") : read(versions[0]!, path);
  };
  // The design's own rules may go by anything on the board.
  if ((await left(rules)).length > 0) return [];
  const settings = await left(pro);
  const states = versions.map(async (version) => {
    const own = await read(version, pro);
    const isSame =
      own.equals(settings) ||
      (await isRewritten(
        pro,
        async () => own,
        async () => settings,
      ));
    return isSame && (await read(version, rules)).length === 0 ? String(await read(version, pcb)) : "";
  });
  return (await Promise.all(states)).filter((text) => text !== "");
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

const unjudged = (text: string): Finished => ({
  flaw: { text, mayStay: false, words: [] },
  fullLists: [],
  opened: [],
  counts: null,
  isPart: false,
});
