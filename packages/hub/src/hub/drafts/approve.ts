// The approval of a draft: the person reviewed a change, and exactly that change goes into the design or nothing does.
// When the design moved since, the draft is brought onto it first, and what the result does in KiCad's netlist must be
// what was reviewed; else the person reviews the result.

import { rename } from "node:fs/promises";
import { CodedError } from "@gavrovesk/protocol/failure";
import {
  changedSinceReview,
  changedSinceStaging,
  HELD_MEANWHILE,
  STAGED_MEANWHILE,
  UNSAVED_IN_KICAD,
  UNSAVED_SINCE_STAGING,
} from "@gavrovesk/protocol/recorded";
import type { DraftState } from "@gavrovesk/protocol/state";
import type { Approval } from "@gavrovesk/protocol/wire/chats";
import { addFiles } from "../../design/further.js";
import { planRestore, type RestoreOptions, type RestorePlan } from "../../design/restore.js";
import type { EditorBoard } from "../../design/types.js";
import { type FileWrite, inside, PartialWriteError, writeFiles } from "../../design/write.js";
import { projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import {
  attended,
  busyText,
  exclusive,
  logFailure,
  lostMeanwhile,
  requireProject,
  requireThread,
  runningChats,
} from "../core.js";
import { followBoard } from "../edits/follow.js";
import { kicadHolds } from "../held/files.js";
import { tellOverKicad } from "../held/over.js";
import { heldBeforeWriting, heldBeyondKicad } from "../held.js";
import { recordTold, tellKept } from "../outside.js";
import { filesOf } from "../restore.js";
import { followModels, keepModels } from "../spicemodels.js";
import { changeThroughKicad } from "../steps.js";
import type { DraftMeta } from "../types.js";
import { underWay } from "../underway.js";
import { presentFolder } from "./folder.js";
import { closeApproved, closeEmpty, closeMade, settleApproval, tellChecked } from "./interrupted.js";
import { leftInDesign } from "./left.js";
import { clashesIn, isMade, madeBy } from "./meanwhile.js";
import { furtherFiles, readDraftMeta, stagedTargets, targetClashes, writeDraftMeta } from "./meta.js";
import { type Carried, carryOnto, notAsStaged } from "./onto.js";
import { asksForReview, rebaseDraft, replayDraft, waitsForReview } from "./redo.js";

export interface ApprovalOptions {
  /** Write files even while KiCad holds them. */
  force?: boolean;
  /** The draft that the person reviewed. */
  head?: string;
  /** By itself, since nothing seems to be in the way any more: writes nothing about which the person was asked. */
  unasked?: boolean;
  /**
   * The answer was lost: approves nothing, but tells what was approved after so many drafts of the chat had been
   * closed.
   */
  known?: number;
}

type Refusal = Extract<Approval, { ok: false }>;

export async function approveDraft(hub: Hub, threadId: string, options: ApprovalOptions = {}): Promise<Approval> {
  const { projectId } = requireThread(hub, threadId);
  const before = closedDrafts(hub, threadId).length;
  const run = () => approve(hub, threadId, before, options);
  // The person may be about to approve the same ones, and is told what that waits for.
  if (options.unasked) return exclusive(hub, projectId, run, "an automatic try to apply staged changes");
  return attended(hub, projectId, run, "an approval of staged changes");
}

/** @param before how many drafts of the chat had been closed when this was asked for */
async function approve(hub: Hub, threadId: string, before: number, options: ApprovalOptions): Promise<Approval> {
  const done = await settleApproval(hub, threadId);
  if (done) return done;
  if (options.known !== undefined) {
    const approved = approvedSince(hub, threadId, options.known);
    if (approved) return approved;
    throw lostMeanwhile(requireThread(hub, threadId).draft?.held ? "Not applied" : "Not approved");
  }
  const { projectId, draft, runningTurn } = requireThread(hub, threadId);
  if (!draft) {
    // While this waited for its turn, they went in by themselves, or from another page.
    const approved = approvedSince(hub, threadId, before);
    if (approved) return approved;
    throw new Error("This chat has no staged changes.");
  }
  if (runningTurn !== null)
    throw new CodedError("chat-running", "This chat is running. Stop it or wait for it to finish before approving.");
  if (options.head !== undefined && options.head !== draft.head && !(await isAsReviewed(hub, threadId, options.head)))
    return { ok: false, again: draft.held ? HELD_MEANWHILE : STAGED_MEANWHILE };
  // Its next version would take these changes for its own.
  const running = runningChats(hub, projectId, { recorded: true });
  const isNext = running.length > 0 && (await waitsForChats(hub, projectId, draft));
  const after = isNext ? " These changes then go in by themselves." : "";
  const busy = busyText(running, (them) => `Stop ${them} or wait for ${them} to finish before approving.${after}`);
  if (busy !== null) throw new CodedError("chat-running", busy);
  await presentFolder(hub, requireThread(hub, threadId));
  await leftInDesign(hub, threadId);

  const held = await heldBeforeWriting(hub, projectId);
  const { result, kicad, reload } = await changeThroughKicad<Approval>(
    hub,
    projectId,
    threadId,
    held,
    (beyond, _heldNow, board) => {
      const viaKicad = held.filter((file) => !beyond.includes(file));
      return approveNow(hub, threadId, options, viaKicad, board);
    },
    (answer) => (answer.ok ? answer.files.map(({ path }) => path) : []),
  );
  return result.ok && kicad !== null ? { ...result, kicad, reload } : result;
}

/**
 * Whether changes that wait are still what the person reviewed under another head: they were only made again meanwhile,
 * on what others had changed elsewhere.
 */
async function isAsReviewed(hub: Hub, threadId: string, head: string): Promise<boolean> {
  const { projectId, draft } = requireThread(hub, threadId);
  const { asked } = await readDraftMeta(hub, threadId);
  if (!draft?.base || !asked?.heads.includes(head) || draft.held?.blocked !== asked.why) return false;
  return (await notAsMade(hub, projectId, draft, asked)).differing.length === 0;
}

/** As `notAsStaged`, for a draft that was made before as these versions tell. */
async function notAsMade(
  hub: Hub,
  projectId: string,
  draft: DraftState,
  { base, head }: Pick<DraftState, "base" | "head">,
): ReturnType<typeof notAsStaged> {
  const history = hub.history(projectId);
  const made = { ...draft, base, head, files: await history.diff(base, head) };
  const moved = (await history.diff(base, draft.base!)).map(({ path }) => path);
  const shared = moved.filter((path) => made.files.some((file) => file.path === path));
  const clashes = await clashesIn(hub, projectId, shared, [base, head, draft.base]);
  const now = { version: draft.base!, target: draft.head, replayed: true };
  return notAsStaged(hub, projectId, made, clashes, moved, now);
}

/**
 * Where the person was asked to review changes that wait, and the chat has gone on with them: tells what is still
 * otherwise than it made them. It may have put right what was in the way.
 */
async function tellWhatIsLeft(hub: Hub, threadId: string): Promise<void> {
  const { projectId, draft } = requireThread(hub, threadId);
  const blocked = draft?.held?.blocked;
  const { targets, ...meta } = await readDraftMeta(hub, threadId);
  if (!blocked || !asksForReview(blocked) || !draft.base || meta.made?.head !== null) return;
  const { base } = meta.made;
  const again = await replayDraft(hub, threadId, base);
  // What was made on the design as it is now may not go onto the earlier one.
  if (!again.ok || again.head === null) return;
  const made = { base, head: again.head };
  const { differing, where } = await notAsMade(hub, projectId, draft, made);
  const lines = [...differing, ...(await targetClashes(requireProject(hub, projectId).root, meta))];
  await writeDraftMeta(hub, threadId, { ...meta, ...(targets !== undefined && { targets }), made });
  const reason = lines.length > 0 ? changedSinceStaging(lines) : null;
  if (reason !== blocked) hub.commit({ type: "DraftBlocked", threadId, reason, where });
}

/** Whether changes go in by themselves, and only running chats keep them out. */
async function waitsForChats(hub: Hub, projectId: string, { files, held }: DraftState): Promise<boolean> {
  if (held?.blocked !== null || held.asked) return false;
  const open = await heldBeyondKicad(hub, projectId);
  return !files.some(({ path }) => open.includes(path));
}

export const closedDrafts = (hub: Hub, threadId: string) =>
  requireThread(hub, threadId).items.filter((item) => item.kind === "draft");

/** What was approved after so many drafts of the chat had been closed. */
function approvedSince(hub: Hub, threadId: string, known: number): Approval | null {
  const closed = closedDrafts(hub, threadId).slice(known);
  const approved = closed.find(({ outcome, already }) => outcome === "approved" || already !== undefined);
  if (!approved) return null;
  const { files, before, step: after, already, fullLists } = approved;
  const told = { ...(already !== undefined && { already }), ...(fullLists && { fullLists }) };
  return { ok: true, files, before, after, replayed: false, ...told };
}

/**
 * The approval itself, for a caller that holds the project's section; `viaKicad` are files that KiCad reloads after.
 */
export async function approveNow(
  hub: Hub,
  threadId: string,
  options: ApprovalOptions,
  viaKicad: readonly string[],
  board: EditorBoard | null = null,
): Promise<Approval> {
  const { projectId, draft } = requireThread(hub, threadId);
  const { root } = requireProject(hub, projectId);
  const empty = await closeEmpty(hub, threadId);
  if (empty) return empty;
  const calledOff = () => options.unasked && hub.discarding.has(threadId);
  if (calledOff()) return { ok: false, again: STAGED_MEANWHILE };
  const history = hub.history(projectId);
  let before = await recordTold(hub, projectId);
  if (options.unasked) await tellWhatIsLeft(hub, threadId);
  if (options.unasked && (await waitsForReview(hub, threadId, before))) return { ok: false, again: STAGED_MEANWHILE };
  let prepared = await prepare(hub, threadId, before);
  if ("made" in prepared) return endMade(hub, threadId, prepared.made);
  if (!prepared.ok) return prepared;

  const pcb = board && ((await hub.designOrNull(projectId))?.design.pcb ?? null);
  const writesBoard = ({ plan }: Prepared) => plan.files.some(({ path }) => path === pcb);
  if (board && pcb !== null && writesBoard(prepared)) {
    const { unsaved, expect } = await board.read();
    const kept = unsaved ? await board.keep(before) : null;
    if (kept !== null) {
      prepared = await prepare(hub, threadId, kept, { path: pcb, expect });
      if ("made" in prepared) return { ok: false, unsaved: unsavedText(hub, threadId), where: [pcb] };
      if (!prepared.ok) return prepared;
      if (writesBoard(prepared)) before = kept;
    }
  }

  const { plan, target, replayed, fullLists, checked } = prepared;
  const touched = [...plan.writes.map(({ path }) => path), ...plan.renames.map((renamed) => renamed.to)];
  const held = (await kicadHolds(hub, projectId, touched)).filter((file) => !viaKicad.includes(file));
  const isPersons = options.unasked && draft?.held?.asked;
  if (isPersons || (held.length > 0 && !options.force)) return { ok: false, openInKicad: held };

  const writes = [...plan.writes];
  const meta = await readDraftMeta(hub, threadId);
  const refusal = await addFurther(hub, projectId, meta, touched, writes);
  if (refusal) return refusal;
  if (calledOff()) return { ok: false, again: STAGED_MEANWHILE };

  const unsure = fullLists.length > 0 && { fullLists };
  const approving = { ...(await underWay(before, plan, writes)), target, ...unsure, ...(checked && { checked }) };
  await writeDraftMeta(hub, threadId, { ...meta, approving });
  try {
    await writeFiles(root, writes);
  } catch (error) {
    if (!(error instanceof PartialWriteError)) await writeDraftMeta(hub, threadId, meta);
    else {
      const beside = { version: before, but: error.paths };
      const step = await history
        .capture(projectChain(projectId), null, `unfinished approval of ${draft?.head}`, { beside })
        .catch(() => null);
      hub.commit({
        type: "DesignRestored",
        projectId,
        to: target,
        before,
        after: step?.commit ?? before,
        files: filesOf(plan, error.paths),
        threadId,
        undo: false,
      });
    }
    throw error;
  }
  for (const { from, to } of plan.renames) await rename(inside(root, from), inside(root, to)).catch(() => {});

  if (before !== null) await tellKept(hub, projectId, before);
  const closed = await closeApproved(hub, threadId, approving);
  tellOverKicad(hub, projectId, closed, held);
  const further = furtherFiles(meta);
  if (further.length > 0) await followModels(hub, { projectId, before: closed.before }, closed.after, further);
  if (touched.some((path) => path.endsWith(".kicad_pcb")))
    await followBoard(hub, projectId).catch(logFailure("Following an approved board in its routing steps"));
  return { ...closed, replayed };
}

/** Ends changes that wait for KiCad where others have made them all meanwhile: nothing is left for which to wait. */
export async function endIfMade(hub: Hub, threadId: string): Promise<void> {
  const { projectId } = requireThread(hub, threadId);
  const end = async () => {
    // One that was cut off once all was written made them itself.
    if (await settleApproval(hub, threadId)) return;
    const { draft, runningTurn } = requireThread(hub, threadId);
    const paths = draft?.files.map(({ path }) => path) ?? [];
    // What was written over KiCad's open file may go with its next save.
    const { overKicad = [] } = requireProject(hub, projectId);
    if (!draft || runningTurn !== null || overKicad.some(({ open }) => open.some((path) => paths.includes(path))))
      return;
    const version = await recordTold(hub, projectId);
    if (version === null || !(await isMade(hub, projectId, paths, [draft.base, draft.head, version]))) return;
    // Older impedance targets must not go in over newer ones by themselves.
    const clashes = await targetClashes(requireProject(hub, projectId).root, await readDraftMeta(hub, threadId));
    if (clashes.length === 0) await endMade(hub, threadId, version);
  };
  await hub.exclusive(projectId, end, "a look at changes that wait for KiCad");
}

/** Adds the writes of what was staged beside the design, except those that are among the design's own. */
async function addFurther(
  hub: Hub,
  projectId: string,
  meta: DraftMeta,
  touched: readonly string[],
  writes: FileWrite[],
): Promise<Refusal | null> {
  const { root } = requireProject(hub, projectId);
  const further = furtherFiles(meta).filter(({ path }) => !touched.includes(path));
  // Targets are written last. Where they can't be read, this fails while nothing is written yet.
  await stagedTargets(root, meta);
  const conflict = await addFiles(root, further, writes);
  if (conflict !== null) return { ok: false, conflict: `${conflict} Move or rename that file, then try again.` };
  const added = further.filter(({ path }) => writes.some((write) => write.path === path));
  await keepModels(hub, projectId, added);
  return null;
}

/** Others have made all that was staged in the design, so that at most the files beside it are left to write. */
async function endMade(hub: Hub, threadId: string, version: string): Promise<Approval> {
  const { projectId, draft } = requireThread(hub, threadId);
  const { base, head, files } = draft!;
  const { root } = requireProject(hub, projectId);
  const writes: FileWrite[] = [];
  const refusal = await addFurther(hub, projectId, await readDraftMeta(hub, threadId), [], writes);
  if (refusal) return refusal;
  await writeFiles(root, writes);
  const paths = files.map(({ path }) => path);
  const already = await madeBy(hub, projectId, paths, [base, head, version]);
  return { ...(await closeMade(hub, threadId, already)), replayed: false };
}

const unsavedText = (hub: Hub, threadId: string): string =>
  requireThread(hub, threadId).draft!.held ? UNSAVED_SINCE_STAGING : UNSAVED_IN_KICAD;

interface Prepared extends Pick<Carried, "target" | "replayed" | "fullLists" | "checked"> {
  ok: true;
  plan: RestorePlan;
}

/**
 * How the draft goes into a version of the design; `made` is that version where it has all of the draft. `held` tells
 * that its board is the one in KiCad's memory.
 */
async function prepare(
  hub: Hub,
  threadId: string,
  version: string | null,
  held?: RestoreOptions["held"],
): Promise<Prepared | Refusal | { made: string }> {
  const { projectId, draft } = requireThread(hub, threadId);
  const { root } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const targets = await targetClashes(root, await readDraftMeta(hub, threadId));
  const carried = await carryOnto(hub, threadId, version);
  const askAgain = async (on: string, differing: string[], where: string[]): Promise<Refusal> => {
    await rebaseDraft(hub, threadId, version, on);
    if ("checked" in carried && carried.checked) tellChecked(hub, threadId, carried.checked);
    const again = (draft!.held ? changedSinceStaging : changedSinceReview)(differing);
    // What waits is another change now, which must not go in by itself, whoever asked for this one.
    hub.commit({ type: "DraftBlocked", threadId, reason: again, where });
    return { ok: false, again, where };
  };
  if ("made" in carried) return targets.length > 0 ? askAgain(carried.made, targets, []) : carried;
  if (!carried.ok) return carried;

  const { target, replayed, fullLists, checked, where } = carried;
  if (carried.differing.length > 0 && held)
    return { ok: false, unsaved: unsavedText(hub, threadId), where: [held.path] };
  const differing = [...carried.differing, ...targets];
  if (differing.length > 0) return askAgain(target, differing, where);

  const plan = await planRestore(history, root, version ?? (await history.emptyTree()), target, {
    chain: projectChain(projectId),
    approval: true,
    ...(!carried.moved && { only: new Set(draft!.files.map(({ path }) => path)) }),
    ...(held && { held }),
  });
  return { ok: true, plan, target, replayed, fullLists, checked };
}
