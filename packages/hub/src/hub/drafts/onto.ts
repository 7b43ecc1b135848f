// Carries a chat's staged changes onto a version of the design, which others may have changed since, and tells what they
// do there otherwise than where they were staged. Nothing is written but versions: whoever approves goes by this, and who
// only looks sees the same.

import type { StagedChecks } from "@gavrovesk/protocol/events";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import type { DraftState } from "@gavrovesk/protocol/state";
import type { DraftPreview } from "@gavrovesk/protocol/wire/chats";
import { projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { requireThread, treeAsFound } from "../core.js";
import { faultsText } from "../edits/faults.js";
import type { NetlistEffect } from "../types.js";
import { ledAstray } from "./astray.js";
import { changeOf } from "./effect.js";
import {
  type Clashes,
  changedMeanwhile,
  clashesIn,
  clashLines,
  differences,
  faultsByRules,
  isMade,
  newRules,
  overridden,
  takenOff,
} from "./meanwhile.js";
import { mergeDraft } from "./merge.js";
import { overlayDraft, replayDraft } from "./redo.js";
import { takenIn } from "./taken.js";

/** The staged changes as they would go into the design as it is now. Fails where they can't. */
export async function previewDraft(hub: Hub, threadId: string): Promise<DraftPreview> {
  const { projectId, draft } = requireThread(hub, threadId);
  if (!draft) throw new Error("This chat has no staged changes.");
  const look = async () => {
    await treeAsFound(hub, projectId);
    return hub.history(projectId).head(projectChain(projectId));
  };
  const version = await hub.exclusive(projectId, look, "a look at the design");
  const carried = await carryOnto(hub, threadId, version);
  if ("made" in carried) return { staged: draft.head, base: carried.made, head: carried.made };
  if (!carried.ok) throw new Error(carried.conflict);
  return { staged: draft.head, base: carried.moved ? version : draft.base, head: carried.target };
}

export interface Carried {
  ok: true;
  /** The version with the changes. */
  target: string;
  /** Whether others have changed anything since they were staged. */
  moved: boolean;
  /** The draft's edits were made again. */
  replayed: boolean;
  /** As in `Approval`. */
  fullLists: readonly string[];
  /** Where its board is not as it was staged. */
  checked: StagedChecks | null;
  /** What they do otherwise there, and in which files. */
  differing: string[];
  where: string[];
}

/** `made` is the version where it has all of the draft. */
export async function carryOnto(
  hub: Hub,
  threadId: string,
  version: string | null,
): Promise<Carried | { ok: false; conflict: string; where?: string[] } | { made: string }> {
  const { projectId, draft } = requireThread(hub, threadId);
  const { base, head, files } = draft!;
  const mine = new Set(files.map(({ path }) => path));
  const theirs = version === null ? [] : await hub.history(projectId).diff(base, version);
  const moved = theirs.map(({ path }) => path);
  const shared = moved.filter((path) => mine.has(path));
  // By these nobody has checked the staged board.
  const rules = shared.length === 0 ? await newRules(hub, projectId, mine, moved, [base, version]) : [];
  const replayed = shared.length + rules.length > 0;
  // Made again, some edits would fail then, and a part that both turned over would be turned back.
  const isIn = version !== null && shared.length === mine.size;
  if (isIn && (await isMade(hub, projectId, shared, [base, head, version]))) return { made: version };
  const clashes = await clashesIn(hub, projectId, shared, [base, head, version]);
  const compare = (target: string) =>
    notAsStaged(hub, projectId, draft!, clashes, moved, { version: version!, target, replayed });
  let checked: StagedChecks | null = null;
  let target = head;
  let fullLists: readonly string[] = [];
  let result: Awaited<ReturnType<typeof notAsStaged>> = { differing: [], where: [], fullLists: [] };
  const isApart = replayed && version !== null && clashes.size + rules.length === 0;
  const merged = isApart ? await mergeDraft(hub, threadId, version, shared, moved) : null;
  if (merged) {
    ({ head: target, fullLists, checked } = merged);
    result = await compare(target);
  }
  // Made again, it may come out as staged all the same, or tell why it can't.
  if (replayed && (!merged || result.differing.length > 0)) {
    const again = await replayDraft(hub, threadId, version);
    if (!again.ok) {
      const changed = await changedMeanwhile(hub, projectId, clashes, shared, [base, version]);
      const where = clashes.size > 0 ? [...clashes.keys()] : [...shared, ...rules];
      return { ok: false, conflict: `${changed}${again.why}`, ...(!again.unjudged && { where }) };
    }
    // The rest of what others have made alike: a value may have been set on the sheet and not on the board.
    const rest = again.head === null ? [...mine].filter((path) => !shared.includes(path)) : [];
    if (again.head === null && rest.length === 0) return { made: version! };
    ({ fullLists } = again);
    checked = again.head === null ? null : again.checked;
    target = again.head ?? (await overlayDraft(hub, projectId, threadId, version, head, rest));
    if (version !== null) result = await compare(target);
    const broken = brokenRules(again.byRules);
    const boards = shared.filter((path) => broken.length > 0 && path.endsWith(".kicad_pcb"));
    result = { ...result, differing: [...result.differing, ...broken], where: unique([...result.where, ...boards]) };
  } else if (!replayed && theirs.length > 0) {
    target = await overlayDraft(hub, projectId, threadId, version, head, [...mine]);
    if (version !== null) result = await compare(target);
  }
  const { differing, where } = result;
  fullLists = [...fullLists, ...result.fullLists];
  return { ok: true, target, moved: theirs.length > 0, replayed, fullLists, checked, differing, where };
}

/**
 * What a draft does otherwise in a version of the design, of which it makes the target, than where it was staged;
 * and the files that this is in.
 * @param moved the files that others have changed since
 */
export async function notAsStaged(
  hub: Hub,
  projectId: string,
  draft: DraftState,
  clashes: Clashes,
  moved: readonly string[],
  { version, target, replayed }: Pick<Carried, "target" | "replayed"> & { version: string },
): Promise<{ differing: string[]; where: string[]; fullLists: readonly string[] }> {
  const { base, head, files, held } = draft;
  const [reviewed, result] = await Promise.all([
    changeOf(hub, projectId, base, head),
    changeOf(hub, projectId, version, target),
  ]);
  const staged = reviewed && result && (await notDoneAlike(hub, projectId, reviewed, result, [base, version]));
  const redrawn = staged && result ? differences(staged, result, held ? "staged" : "reviewed") : [];
  const sheets = moved.filter((path) => path.endsWith(".kicad_sch"));
  const board = files.find(({ status, path }) => status === "M" && path.endsWith(".kicad_pcb"))?.path;
  const versions = [base!, head, version] as const;
  const astray = board && sheets.length > 0 ? await ledAstray(hub, projectId, board, versions) : [];
  const lost = board && moved.includes(board) ? await takenOff(hub, projectId, board, [...versions, target]) : [];
  const taken =
    board && replayed ? await takenIn(hub, projectId, board, [...versions, target], held !== undefined) : [];
  // KiCad has judged what was made again.
  const byRules = replayed ? null : await faultsByRules(hub, projectId, draft, moved, [version, target]);
  const { faults = [], full = [] } = byRules ?? {};
  const theirs = await overridden(hub, projectId, clashes, [base!, version]);
  const broken = brokenRules(faults);
  return {
    differing: [...redrawn, ...astray, ...lost, ...taken, ...broken, ...clashLines(clashes, redrawn), ...theirs],
    where: unique([
      ...(redrawn.length + astray.length > 0 ? sheets : []),
      ...(astray.length + lost.length + taken.length > 0 ? [board!] : []),
      ...(faults.length > 0 ? moved.filter((path) => path.endsWith(".kicad_pcb")) : []),
      ...clashes.keys(),
    ]),
    fullLists: full,
  };
}

const brokenRules = (faults: readonly Finding[]): string[] =>
  faults.length > 0 ? [`by the staged design rules, the board has ${faultsText(faults)}`] : [];

/** What was staged, without what others have done alike meanwhile: there is nothing left of it to do, nor to review. */
async function notDoneAlike(
  hub: Hub,
  projectId: string,
  staged: NetlistEffect,
  result: NetlistEffect,
  [base, version]: readonly [string | null, string | null],
): Promise<NetlistEffect> {
  const missing = [...staged.lines].filter((line) => !result.lines.has(line));
  const theirs = missing.length > 0 && version !== null ? await changeOf(hub, projectId, base, version) : null;
  const done = new Set(missing.filter((line) => theirs?.lines.has(line)));
  return { ...staged, lines: new Set([...staged.lines].filter((line) => !done.has(line))) };
}
