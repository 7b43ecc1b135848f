// Taking the design back to an earlier version, or one change out of it; checkpoints; and new revision folders.

import { existsSync } from "node:fs";
import { cp, mkdir, rename, rm, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { BoardCheckCounts, FileChange } from "@gavrovesk/protocol/events";
import { CodedError, failureCode } from "@gavrovesk/protocol/failure";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import { entryOf, type ProjectState, type ThreadState } from "@gavrovesk/protocol/state";
import { firstFew, joined, messageOf } from "@gavrovesk/protocol/text";
import type { RestoreResult } from "@gavrovesk/protocol/wire/design";
import { refused } from "../design/refused.js";
import { CHANGED_MEANWHILE, EDITED_MEANWHILE, planRestore, type RestorePlan } from "../design/restore.js";
import type { EditorBoard } from "../design/types.js";
import { ConflictError, type FileWrite, inside, PartialWriteError, writeFiles } from "../design/write.js";
import { copyFile, readOrNull } from "../files.js";
import { briefChain, isCommitId, layoutChain, projectChain } from "../history.js";
import type { Hub } from "../hub.js";
import { itemsOf } from "../layout/model.js";
import { IMPEDANCE_JSON } from "../layout/netclasses.js";
import {
  attended,
  busyText,
  logFailure,
  lostMeanwhile,
  requireProject,
  requireThread,
  runningChats,
  shortId,
} from "./core.js";
import { faultsText } from "./edits/faults.js";
import { followFor } from "./edits/follow.js";
import { triedBefore } from "./edits/mended.js";
import { mayWrite, PLAN_REFUSALS, PLAN_WRITES } from "./gate.js";
import { kicadHolds } from "./held/files.js";
import { tellOverKicad } from "./held/over.js";
import { heldBeforeWriting, waitingFor } from "./held.js";
import { pathThen } from "./namethen.js";
import { recordTold, tellSaved } from "./outside.js";
import { recordWritten } from "./parts/record.js";
import { errorsAgain, errorsLeft } from "./restore/again.js";
import { bringAlong } from "./restore/along.js";
import { partsLeftApart } from "./restore/apart.js";
import { type Finished, finishBoard } from "./restore/board.js";
import { connectedBy, undoFirst } from "./restore/clash.js";
import { connectedLater, faultAfter } from "./restore/fault.js";
import { keepFollowed, type Made } from "./restore/followed.js";
import {
  compareRestored,
  type Restoring,
  settleRestore,
  tellRestored,
  UnrecordedRestore,
  Untold,
  withNote,
} from "./restore/interrupted.js";
import { namedFiles } from "./restore/named.js";
import { Blocking, changeOnly, type Leaving, NOTHING, refusalOf, type TakenOut } from "./restore/onechange.js";
import { asRedone } from "./restore/order.js";
import { strandedParts } from "./restore/stranded.js";
import { numberReturned } from "./restore/uses.js";
import { changesLeft, stepsOfParts } from "./restore/without.js";
import { followModels } from "./spicemodels.js";
import {
  changeThroughKicad,
  countBoard,
  knownCounts,
  rememberOwn,
  someFiles,
  versionIn,
  writtenStep,
} from "./steps.js";
import { followTargets } from "./targets.js";
import type { KicadOutcome, OwnRestoreResult, RestoreRequest } from "./types.js";
import { underWay } from "./underway.js";
import { afterRestore, approvalsIn, chatsOf } from "./writers.js";

// By the person

/** The person's restore, Undo or Redo. */
export async function restore(
  hub: Hub,
  projectId: string,
  to: string,
  request: RestoreRequest = {},
): Promise<RestoreResult> {
  requireProject(hub, projectId);
  const named = request.after === undefined ? [to] : [to, request.after];
  if (!named.every(isCommitId)) throw new Error("Invalid version ID.");
  // A chat's call may hold the project for many minutes, and this would be refused after them all the same.
  if (request.known === undefined) requireIdleChats(hub, projectId, request);
  return attended(
    hub,
    projectId,
    async () => {
      if (request.known !== undefined) return madeSince(hub, projectId, to, request.known, request);
      requireIdleChats(hub, projectId, request);
      // The note of one that is still untold would give way to this one's.
      await settleRestore(hub, projectId).catch(logFailure("Telling an earlier restore"));
      await tellSaved(hub, projectId);
      const history = hub.history(projectId);
      for (const version of named)
        if (!(await history.has(version))) throw new Error("Version not found in this project’s history.");
      // what a change left may not have been recorded until now
      if (request.undo && request.after === undefined) await recordTold(hub, projectId);
      const after = request.after ?? (request.undo ? await changeFrom(hub, projectId, to) : undefined);
      if (after === null) throw new Error("Not undone. The history does not tell what this changed.");
      const asked = request.after;
      const change = asked === undefined ? { to, after } : await asRedone(hub, projectId, { to, after: asked });
      const attempt = ({ to, after }: { to: string; after: string | undefined }) =>
        restoreThroughKicad(hub, projectId, to, { ...request, after }).catch((error) => {
          throw after === undefined ? error : metSave(error, request);
        });
      const { restores } = requireProject(hub, projectId);
      const isRestore = restores.some(({ before, after }) => before === to && after === asked);
      const { result, kicad, reload } = await attempt(change).catch((error) => {
        // What an earlier Undo had left of the change may have to stay: the Redo alone can be taken back all the same.
        const isInTheWay = ["changed-since", "partly"].includes(failureCode(error) ?? "");
        if (!isRestore || change.after === asked || !isInTheWay) throw error;
        return attempt({ to, after: asked }).catch(() => {
          throw error;
        });
      });
      if (!result.ok) return result;
      await compareRestored(hub, projectId, result);
      const { errors, gone } = await errorsAgain(hub, projectId, result);
      const isAsIn = async (version: string) =>
        (await history.treeOf(version)) === (await history.treeOf(result.after ?? null));
      const hadErrors = errors.length > 0 && ((await isAsIn(to)) || (await isAsIn(change.to)));
      return {
        ...result,
        ...(errors.length > 0 && { errors, ...(gone > 0 && { gone }) }),
        ...(hadErrors && { hadErrors }),
        ...(kicad !== null && { kicad, reload }),
      };
    },
    request.undo ? "an Undo" : request.after === undefined ? "a restore" : "a Redo",
  );
}

/** What a save in KiCad, or by another program, has left to do where it met an Undo or Redo. */
function metSave(error: unknown, request: RestoreRequest): unknown {
  if (!(error instanceof ConflictError)) return error;
  const { paths, reason } = error;
  const again = `${refusalOf(request)}, try again.`;
  if (reason === CHANGED_MEANWHILE) return new ConflictError(paths, `${again} Saved meanwhile`);
  return reason === EDITED_MEANWHILE ? new ConflictError(paths, `${again} Changed in KiCad meanwhile`) : error;
}

function requireIdleChats(hub: Hub, projectId: string, { undo = false, after }: RestoreRequest): void {
  const running = runningChats(hub, projectId, { recorded: true });
  const doing = undo ? "undoing" : after === undefined ? "restoring" : "redoing";
  const busy = busyText(running, (them) => `Stop ${them} before ${doing}.`);
  if (busy !== null) throw new CodedError("chat-running", busy);
}

/** What became of a restore whose answer did not reach the page. */
async function madeSince(
  hub: Hub,
  projectId: string,
  to: string,
  known: number,
  { undo = false, after }: RestoreRequest,
): Promise<RestoreResult> {
  await settleRestore(hub, projectId);
  const { restores } = requireProject(hub, projectId);
  const change = after === undefined ? { to } : await asRedone(hub, projectId, { to, after }, restores.slice(0, known));
  const made = restores.slice(known).find((restore) => [to, change.to].includes(restore.to) && restore.undo === undo);
  if (made) return { ok: true, files: made.files, before: made.before, after: made.after };
  throw lostMeanwhile(undo || after !== undefined ? refusalOf({ undo }) : "Not restored");
}

async function restoreThroughKicad(
  hub: Hub,
  projectId: string,
  to: string,
  request: RestoreRequest,
): Promise<KicadOutcome<RestoreResult>> {
  const all = await heldBeforeWriting(hub, projectId);
  let unrecorded: UnrecordedRestore | null = null;
  const outcome = await changeThroughKicad(
    hub,
    projectId,
    request.step ? (request.threadId ?? null) : null,
    all,
    async (held, _heldNow, board): Promise<RestoreResult> => {
      const viaKicad = all.filter((file) => !held.includes(file));
      try {
        return await restoreNow(hub, projectId, { to, request, viaKicad, board });
      } catch (error) {
        if (!(error instanceof UnrecordedRestore)) throw error;
        // The files are written, so KiCad has to reload the board all the same.
        unrecorded = error;
        return { ok: true, files: error.files, before: null, after: null };
      }
    },
    (result) => (result.ok ? result.files.map(({ path }) => path) : []),
  );
  if (unrecorded) throw unrecorded;
  return outcome;
}

/** The version that the recorded change starting at `before` made, or null. */
export async function changeFrom(hub: Hub, projectId: string, before: string): Promise<string | null> {
  const { applies = [], swaps = [], restores } = requireProject(hub, projectId);
  const approvals = approvalsIn(hub, projectId).map(({ before, step: after }) => ({ before, after }));
  const change = [...applies, ...swaps, ...approvals].findLast((made) => made.before === before);
  // A stored record may not name the version after.
  if (change) return change.after ?? hub.history(projectId).nextOn(projectChain(projectId), before);
  const restored = restores.findLast((made) => made.before === before && made.after !== before);
  if (restored) return afterRestore(restored);
  const turns = chatsOf(hub, projectId).flatMap((chat) => Object.values(chat.turns));
  return turns.findLast(({ base, steps }) => base === before && steps.length > 0)?.steps.at(-1) ?? null;
}

// The restore itself

interface Asked {
  to: string;
  request: RestoreRequest;
  /** The files that KiCad reloads after. */
  viaKicad: readonly string[];
  board: EditorBoard | null;
}

/**
 * For a caller that holds the project's section. A refusal says whether the rest of a change can be taken out, which is
 * tried, and what else there is to do.
 */
async function restoreNow(hub: Hub, projectId: string, asked: Asked): Promise<RestoreResult> {
  const { partly, after, undo, step } = asked.request;
  const attempt = (leaving: Leaving, isTrial = false) => restoreLeaving(hub, projectId, asked, leaving, isTrial);
  try {
    return await attempt(NOTHING);
  } catch (error) {
    // What KiCad finds wrong with a design, it would find again.
    if (after === undefined || step || !(error instanceof Blocking)) throw error;
    const { items, way } = error;
    const told = joined([messageOf(error), way], ". ");
    for (const leaving of [...(items.length > 0 ? [{ items, files: false }] : []), { items: [], files: true }]) {
      const rest = await attempt(leaving, !partly).catch((reason) => {
        // The person may want that all the same, and is asked once it is the rest that is to go.
        if (failureCode(reason) === "faults") throw partly ? reason : new CodedError("partly", told);
        if (partly && failureCode(reason) !== "changed-since") throw reason;
        return null;
      });
      if (!rest || (rest.ok && rest.files.length === 0)) continue;
      if (partly || !rest.ok) return rest;
      const alone = someFiles(rest.files.map(({ path }) => path));
      const only = leaving.files ? `. Only ${alone} can be ${undo ? "undone" : "redone"} without that` : "";
      throw new CodedError("partly", `${messageOf(error)}${only}`);
    }
    throw new CodedError("changed-since", told);
  }
}

/** @param isTrial writes nothing, and asks nobody to close KiCad */
async function restoreLeaving(
  hub: Hub,
  projectId: string,
  asked: Asked,
  leaving: Leaving,
  isTrial: boolean,
): Promise<RestoreResult> {
  const { to, request, viaKicad, board } = asked;
  const planned = await planLeaving(hub, projectId, asked, leaving);
  const { plan, change, taken } = planned;
  let { before } = planned;
  if (plan.writes.length === 0 && plan.renames.length === 0) {
    const told =
      !isTrial && change?.isOver && before
        ? await tellNothingLeft(hub, projectId, to, before, request, change.covered)
        : null;
    return { ok: true, files: [], before, after: before, ...told, ...leftBy(change) };
  }

  const mayWrite = async (pcb: string) => {
    if ((await kicadHolds(hub, projectId, [pcb])).length === 0) return true;
    return viaKicad.includes(pcb) && board !== null && !(await board.read()).unsaved;
  };
  const along = taken ? await followSchematic(hub, projectId, plan, taken, mayWrite) : NOT_ALONG;
  // Others have gone on with all that could have been taken out alone.
  if (taken?.isPart && plan.writes.length === 0 && plan.renames.length === 0)
    return { ok: true, files: [], before, after: before, ...leftBy(change) };
  const heldNow = async () => {
    const touched = [...plan.writes.map(({ path }) => path), ...plan.renames.map((renamed) => renamed.to)];
    return (await kicadHolds(hub, projectId, touched)).filter((file) => !viaKicad.includes(file));
  };
  const held = await heldNow();
  if (held.length > 0 && !request.force && !isTrial) return { ok: false, openInKicad: held };
  const { fullLists, opened: loose, isPart } = await judge(hub, projectId, to, request, planned, along);
  if (isTrial) return { ok: true, files: plan.files, before, after: before };

  const open = board && plan.files.find(({ path }) => viaKicad.includes(path))?.path;
  if (open) before = (await board.keep(before)) ?? before;
  const restoring = await restoringOf(hub, projectId, to, request, change, before, along.followed);
  const note = { ...(await underWay(before, plan, plan.writes)), restoring };
  const stranded = taken
    ? await strandedParts(hub, projectId, plan.writes).catch(() => []) // it must keep nobody from going back
    : [];
  // All that takes seconds, in which the person may have gone on in KiCad.
  if (open && !(await board.holds())) throw new ConflictError([open], EDITED_MEANWHILE);
  const opened = await heldNow();
  if (opened.length > 0 && !request.force) return { ok: false, openInKicad: opened };

  const write = () => writeAndTell(hub, plan, restoring, request.step ?? false);
  const after = await (request.step ? write() : withNote(hub, note, plan.writes, write));
  tellOverKicad(hub, projectId, { before, after }, opened);
  // A chat's own restore is followed once KiCad has checked the board.
  if (!request.step && plan.files.some(({ path }) => path.endsWith(".kicad_pcb")))
    await followFor(hub, projectId, null);
  return {
    ok: true,
    files: plan.files,
    before,
    after,
    ...leftBy(change, plan.files),
    ...(along.followed.length > 0 && { followed: along.followed }),
    ...(stranded.length > 0 && { stranded }),
    ...(fullLists.length > 0 && { fullLists }),
    ...(loose.length > 0 && { opened: loose }),
    ...(isPart && { isPart }),
  };
}

interface Planned {
  plan: RestorePlan;
  /** The design as it is. */
  before: string | null;
  /** What is taken out, unless the whole design goes back. */
  change: TakenOut | null;
  /** That change where KiCad is to judge what is left: an agent's own restore only takes back its latest steps. */
  taken: (Made & Pick<TakenOut, "redrawn">) | null;
}

async function planLeaving(
  hub: Hub,
  projectId: string,
  { to, request, viaKicad, board }: Asked,
  leaving: Leaving,
): Promise<Planned> {
  const { root } = requireProject(hub, projectId);
  const { after, step } = request;
  const history = hub.history(projectId);
  const chain = projectChain(projectId);
  const before = await recordTold(hub, projectId);
  const asked = { ...request, to, after: after!, before };
  const change = after === undefined ? null : await changeOnly(hub, projectId, asked, viaKicad, board, leaving);
  // What was saved since in a mixed file is in its new text, and would pass for this change's own.
  const mixed = change?.mixed.map(({ path }) => path) ?? [];
  const saved = mixed.length > 0 ? await history.capture(chain, null, "before restore") : null;
  const late = mixed.filter((mine) => saved?.files.some(({ path }) => path === mine));
  if (late.length > 0) throw new ConflictError(late, CHANGED_MEANWHILE);
  const base = before ?? (await history.emptyTree());
  const only = change && { only: change.files, renamed: hub.renamed.get(projectId) };
  const plan = await planRestore(history, root, base, to, { chain, ...only });
  for (const write of change?.mixed ?? []) {
    plan.writes.push(write);
    plan.files.push({ status: "M", path: write.path });
  }
  if (!change || !before || step) return { plan, before, change, taken: null };
  const { alone, keys, redrawn } = change;
  const taken = { to, after: after!, version: before, alone, isPart: keys.length > 0, redrawn };
  return { plan, before, change, taken };
}

/** How a plan has the board follow the schematic that it leaves. */
interface Along {
  /** The parts whose fields, flags or nets stay on the board, as the schematic has them. */
  followed: readonly string[];
  /** The board's write, if KiCad has yet to judge that for it. */
  brought: FileWrite | null;
  /** The plan had left the board alone. */
  isExtra: boolean;
}

const NOT_ALONG: Along = { followed: [], brought: null, isExtra: false };

/** Whatever fails here must keep nobody from going back. */
async function followSchematic(
  hub: Hub,
  projectId: string,
  plan: RestorePlan,
  taken: NonNullable<Planned["taken"]>,
  mayWrite: (pcb: string) => Promise<boolean>,
): Promise<Along> {
  const followed = await keepFollowed(hub, projectId, plan, taken).catch((error) => {
    logFailure("Keeping the board’s values as the schematic’s")(error);
    return [];
  });
  if (plan.writes.some(({ path }) => path.endsWith(".kicad_sch")))
    await numberReturned(hub, projectId, plan.writes).catch(logFailure("Numbering the parts that an Undo brings back"));
  const isExtra = !plan.writes.some(({ path }) => path.endsWith(".kicad_pcb"));
  const brought = await bringAlong(hub, projectId, plan, taken, mayWrite).catch((error) => {
    logFailure("Having the board follow the schematic that an Undo leaves")(error);
    return { write: null, kept: [] };
  });
  return { followed: sortedNames(new Set([...followed, ...brought.kept])), brought: brought.write, isExtra };
}

/**
 * Has KiCad judge the schematic and the board that a plan leaves, and fill the board. Fails for what speaks against
 * them, unless the person wants them so.
 */
async function judge(
  hub: Hub,
  projectId: string,
  to: string,
  request: RestoreRequest,
  { plan, before, change, taken }: Planned,
  { brought, isExtra }: Along,
): Promise<Omit<Finished, "flaw">> {
  const made = plan.writes.find((write) => write === change?.made) ?? brought;
  const stop = new AbortController();
  const from = [to, ...(change?.begun ?? [])];
  const finishing =
    made && before ? finishBoard(hub, projectId, { version: before, from }, plan.writes, made, stop.signal) : null;
  finishing?.catch(() => {}); // it is waited for below, unless nobody needs it any more
  const left = taken?.redrawn && !request.withFaults ? { version: taken.version, writes: plan.writes } : null;
  const erring =
    left && errorsLeft(hub, projectId, to, left).catch(logFailure("Checking the schematic that an Undo leaves"));
  const fault = taken && (await faultAfter(hub, projectId, taken.version, to, plan.writes, taken.redrawn));
  if (fault?.mayStay === false) {
    stop.abort();
    throw new CodedError("changed-since", `${refusalOf(request)}. ${fault.text}`);
  }
  let finished = await finishing;
  if (brought && isExtra && finished?.flaw) {
    // Tracks lead where the schematic joins nothing any more: the board stays as it is, and that it differs is told.
    plan.writes = plan.writes.filter((write) => write !== brought);
    plan.files = plan.files.filter(({ path }) => path !== brought.path);
    finished = null;
  }
  const nets = change?.anew ?? [];
  const anew = nets.length > 0 && {
    ...connectedLater(nets),
    words: nets.map((net) => `(net ${JSON.stringify(net)})`),
  };
  const flaw = finished && (finished.flaw ?? (anew || null));
  const errors = (await erring) || [];
  const erc = errors.length > 0 && `The schematic would have ${faultsText(errors, "ERC error")}`;
  const isWanted = request.withFaults && flaw?.mayStay !== false;
  if ((fault || erc || flaw) && !isWanted) {
    const ours = { to, after: request.after!, own: change!.own };
    const hint = flaw ? await undoFirst(hub, projectId, made!.path, ours, before!, flaw.words) : "";
    const by = fault?.later ? await connectedBy(hub, projectId, fault.later, ours.after, before!) : "";
    const code = flaw?.mayStay === false ? "changed-since" : "faults";
    throw new CodedError(
      code,
      `${refusalOf(request)}. ${joined([fault && fault.text + by, erc, flaw?.text], ". ")}${hint}`,
    );
  }
  return finished ?? { fullLists: [], opened: [], counts: null, isPart: false };
}

/** @param followed as `Along` has it */
async function restoringOf(
  hub: Hub,
  projectId: string,
  to: string,
  { after: undid, undo = false, step, threadId = null }: RestoreRequest,
  change: TakenOut | null,
  before: string | null,
  followed: readonly string[],
): Promise<Restoring> {
  const beforeTree = await hub
    .history(projectId)
    .treeOf(before)
    .catch(() => null);
  const toAt = change ? undefined : await recordedAt(hub, projectId, to);
  const undidAt = await madeAt(hub, projectId, undid);
  const tried = triedBefore(requireProject(hub, projectId), { to, undid });
  const isInPart = change && !step && (change.kept.length > 0 || change.items.length > 0);
  const kept = change?.kept.map((path) => pathThen(hub, projectId, undid!, path)) ?? [];
  const leftOf = isInPart
    ? await changesLeft(hub, projectId, { to, after: undid! }, change).catch((error) => {
        logFailure("Finding whose changes an Undo leaves")(error);
        return undefined; // all of them may be
      })
    : undefined;
  const about =
    isInPart && change.items.length > 0
      ? await stepsOfParts(hub, projectId, { to, after: undid! }, change).catch((error) => {
          logFailure("Finding what the changes that an Undo leaves in part are about")(error);
          return [];
        })
      : [];
  return {
    type: "DesignRestored",
    projectId,
    to,
    ...(toAt && { toAt }),
    before,
    threadId,
    beforeTree,
    undo,
    ...(undid !== undefined && { undid }),
    ...(undidAt && { undidAt }),
    ...(kept.length > 0 && { kept: await Promise.all(kept) }),
    ...(change && change.items.length > 0 && { items: change.items, uuids: change.keys }),
    ...leftOf,
    ...(about.length > 0 && { about }),
    ...(followed.length > 0 && { followed }),
    ...(tried && { tried }),
  };
}

/**
 * Tells that nothing of a change was left in the design to take out, or to bring back: its card would go on
 * offering that. Its impedance targets, which no version holds, may still have been there. Answers the
 * version after, and their file then.
 */
async function tellNothingLeft(
  hub: Hub,
  projectId: string,
  to: string,
  before: string,
  { threadId = null, undo = false, after: undid }: RestoreRequest,
  covered: boolean,
): Promise<{ after: string; files: FileChange[] }> {
  const beside = { version: before, but: [] };
  const mark = hub.history(projectId).mark(projectChain(projectId), `restore to ${to}`, { beside });
  const { commit: after, tree } = await mark;
  const trees = { beforeTree: tree, afterTree: tree };
  const tried = triedBefore(requireProject(hub, projectId), { to, undid });
  const undidAt = await madeAt(hub, projectId, undid);
  const change = {
    projectId,
    to,
    before,
    ...(undid !== undefined && { undid }),
    ...(undidAt && { undidAt }),
    ...(covered && ({ covered } as const)),
    ...(tried && { tried }),
  };
  const files: FileChange[] = (await followTargets(hub, change, after)) ? [{ status: "M", path: IMPEDANCE_JSON }] : [];
  hub.commit({ type: "DesignRestored", ...change, after, files, threadId, undo, ...trees });
  return { after, files };
}

const madeAt = async (hub: Hub, projectId: string, version: string | undefined): Promise<number | undefined> =>
  version === undefined ? undefined : (await hub.history(projectId).commitInfo(version))?.at;

/** @param written the files of the Undo, among them a board that has only followed the schematic */
function leftBy(
  change: TakenOut | null,
  written: readonly FileChange[] = [],
): Pick<Extract<RestoreResult, { ok: true }>, "left" | "unsure" | "items"> {
  if (!change) return {};
  const { kept, items } = change;
  const isLeft = (path: string) => !written.some((file) => file.path === path);
  const left = [...change.left.filter(isLeft), ...kept];
  const unsure = change.unsure.filter(isLeft);
  return {
    ...(left.length > 0 && { left }),
    ...(unsure.length > 0 && { unsure }),
    ...(items.length > 0 && { items }),
  };
}

/**
 * The history knows whole seconds, and the log when it was told of a chat's step. Any other version is no older
 * than the last step or restore of its second that it came after. It need not descend from that, but then the
 * next one is the same design.
 */
async function recordedAt(hub: Hub, projectId: string, version: string): Promise<number | undefined> {
  const steps = chatsOf(hub, projectId).flatMap((chat) => chat.steps);
  const told = steps.find(({ commit }) => commit === version)?.at;
  if (told !== undefined) return told;
  const history = hub.history(projectId);
  const second = (await history.commitInfo(version))?.at;
  if (second === undefined) return undefined;
  const tree = await history.treeOf(version).catch(() => null);
  const restores = requireProject(hub, projectId).restores.map((made) => ({
    commit: made.after,
    tree: made.afterTree,
    at: made.at,
  }));
  let last = second;
  for (const { commit, tree: made, at = 0 } of [...steps, ...restores]) {
    if (!commit || at <= last || at >= second + 1000) continue;
    if ((tree !== null && tree === made) || (await history.follows(version, commit))) last = at;
  }
  return last;
}

/** Answers the version after; `isStep` is an agent's own restore, which its next version tells. */
async function writeAndTell(
  hub: Hub,
  plan: RestorePlan,
  restoring: Restoring,
  isStep: boolean,
): Promise<string | null> {
  const { projectId, to, before } = restoring;
  const { root } = requireProject(hub, projectId);
  const record = (as: string, but: readonly string[]) => recordWritten(hub, projectId, as, { version: before, but });
  const tell = async (after: string | null, files: readonly FileChange[]) =>
    isStep || (await tellRestored(hub, restoring, after, files));
  try {
    await writeFiles(root, plan.writes);
  } catch (error) {
    if (error instanceof PartialWriteError) {
      const step = await record(`unfinished restore to ${to}`, error.paths).catch(() => null);
      await tell(step?.commit ?? before, filesOf(plan, error.paths)).catch((untold) => {
        logFailure("Telling a restore that was written in part")(untold);
        throw new Untold(error);
      });
    }
    if (error instanceof ConflictError && error.changed) throw new ConflictError(error.paths, CHANGED_MEANWHILE);
    throw error;
  }
  await removeLibraries(root, plan.writes);
  let after: string | null;
  try {
    for (const { from, to: name } of plan.renames) await rename(inside(root, from), inside(root, name)).catch(() => {});
    const written = plan.writes.map(({ path }) => path);
    after = (await record(`restore to ${to}`, written))?.commit ?? before;
  } catch (error) {
    await tell(null, plan.files);
    throw new UnrecordedRestore(error, plan.files);
  }
  await tell(after, plan.files);
  return after;
}

/**
 * A footprint library that lost its last footprint goes, if the table of libraries changed,
 * too; else it is still in use.
 */
async function removeLibraries(root: string, writes: readonly FileWrite[]): Promise<void> {
  if (!writes.some(({ path }) => path.endsWith("fp-lib-table"))) return;
  const gone = writes.filter(({ path, data }) => data === null && /\.pretty\/[^/]+$/.test(path));
  const folders = unique(gone.map(({ path }) => dirname(inside(root, path))));
  // Any of them may hold other files.
  await Promise.allSettled(folders.map((folder) => rmdir(folder)));
}

/** Those of a plan's files that were to be written under these names. */
export const filesOf = ({ files, writes }: RestorePlan, names: readonly string[]): FileChange[] =>
  files.filter((_, i) => names.includes(writes[i]!.path));

// By an agent

/** An agent takes back its own steps of the running turn. */
export async function restoreOwn(hub: Hub, threadId: string, to: string): Promise<OwnRestoreResult> {
  const { mode, projectId, runningTurn } = requireThread(hub, threadId);
  if (mode === "plan") return refused(PLAN_REFUSALS.edit);
  if (mode !== "direct") return refused("Not done: a Staged chat works on its changes, so it has nothing to restore.");
  return hub.exclusive(
    projectId,
    async () => {
      const refusal = await mayWrite(hub, threadId, runningTurn);
      return refusal === null ? restoreTurn(hub, requireThread(hub, threadId), to) : refused(refusal);
    },
    "a chat’s own restore",
  );
}

async function restoreTurn(hub: Hub, thread: ThreadState, to: string): Promise<OwnRestoreResult> {
  const { id: threadId, projectId, runningTurn, turns, draft } = thread;
  if (draft) {
    const held = await waitingFor(hub, thread);
    const what = held?.blocked || held?.asked ? "the person" : held?.open.length === 0 ? "the turn’s end" : "KiCad";
    return refused(`Not done: changes are waiting for ${what}, so nothing can be restored until they land.`);
  }
  const other = Object.values(hub.state.threads).find(
    (chat) => chat.projectId === projectId && chat.id !== threadId && chat.runningTurn !== null,
  );
  if (other) return refused(`Not done: chat “${other.title}” is running on this project.`);
  const turn = runningTurn === null ? undefined : entryOf(turns, runningTurn);
  if (!turn?.base) return refused("Not done: restore works within a running turn.");

  const versions = [turn.base, ...turn.steps];
  const target = to === "start" ? turn.base : versionIn(versions, to);
  if (target === undefined)
    return refused(
      `Not done: ${to} is not a version of this turn. Each write says the version it made; the person can go back to earlier ones in History.`,
    );
  const at = versions.indexOf(target);
  const own = hub.ownSteps.get(threadId);
  const later = versions.slice(at + 1);
  const made = later.find((version) => own?.get(version)?.project);
  if (made !== undefined)
    return refused(
      `Not done: the KiCad project was made after that, and a restore keeps it. As v${made.slice(0, 7)} it is new and empty.`,
    );
  const foreign = later.filter((version) => !own?.has(version));
  if (foreign.length > 0)
    return refused(`Not done: ${changedAfter(hub, thread, foreign)}, and restoring would lose that.`);

  const before = await knownCounts(hub, projectId);
  const last = later.at(-1);
  if (last === undefined)
    return {
      ok: true,
      saved: target.slice(0, 7),
      isSame: true,
      facts: ["Already at that version.", ...countsNow(before)],
    };

  let outcome: KicadOutcome<RestoreResult>;
  try {
    outcome = await restoreThroughKicad(hub, projectId, target, { after: last, step: true, threadId });
  } catch (error) {
    return refused(messageOf(error));
  }
  const { result, kicad } = outcome;
  if (!result.ok)
    return refused(`Not done: KiCad holds ${result.openInKicad.join(", ")} and can't reload it. Nothing was written.`);
  hub.walk().forget(projectId);
  const step = await writtenStep(hub, threadId);
  if (step) rememberOwn(hub, threadId, step);
  await followTargets(hub, { projectId, to: target, undid: last, before: result.before }, step?.commit ?? null);
  await followModels(hub, { projectId, before: result.before }, step?.commit ?? null);
  const isBoardBack = result.files.some(({ path }) => path.endsWith(".kicad_pcb"));
  const since = thread.steps.length;
  const counts = isBoardBack ? await countBoard(hub, projectId, threadId, { before, since }) : before;
  if (isBoardBack) await followFor(hub, projectId, threadId);
  const facts = [...(at === 0 ? ["Back at the start of this turn."] : []), ...countsNow(counts)];
  const apart = await partsLeftApart(hub, projectId, result).catch((error) => {
    logFailure("Comparing board and schematic after a chat's own restore")(error);
    return [];
  });
  const differing = apart.map(({ ref, how }) => `${ref} (${how.join("; ")})`);
  const told = differing.length > 0 ? [`Board and schematic now differ in ${firstFew(differing, 8, ", ")}`] : [];
  // The version that a turn started from is as old as the last change before it.
  const then = at === 0 ? thread.runningSince : thread.steps.find(({ commit }) => commit === target)?.at;
  const planned = await plannedSince(hub, projectId, then).catch((error) => {
    logFailure("Comparing the layout plan after a chat's own restore")(error);
    return [];
  });
  if (planned.length > 0)
    told.push(
      `The layout plan stays as it is, also what was recorded since that version: ${firstFew(planned, 12, ", ")}. Record anew what was for the design that is gone.`,
    );
  return {
    ok: true,
    saved: step?.commit.slice(0, 7),
    facts: [...facts, ...told, ...(kicad === null ? [] : [kicad])],
  };
}

/** The items of the layout plan that were recorded after some time, for the design as it became then. */
async function plannedSince(hub: Hub, projectId: string, then: number | null = null): Promise<string[]> {
  if (then === null) return [];
  const { layout } = await (await hub.layout()).peek(projectId);
  // How far a routing step is follows the board.
  const kept = itemsOf(layout).filter(({ kind }) => kind !== "step" && kind !== "decision");
  return kept.filter(({ item }) => item.at > then).map(({ id }) => id);
}

/** Who made versions of a turn that are not its agent's own: another chat, where that is all they hold. */
function changedAfter(hub: Hub, { steps }: ThreadState, versions: readonly string[]): string {
  const makers = versions.flatMap((version): (string | null)[] => {
    const { others } = steps.find(({ commit }) => commit === version) ?? {};
    return others?.map(({ by }) => by) ?? [null];
  });
  const chats = unique(makers.map((by) => by && entryOf(hub.state.threads, by)?.title));
  return chats.every((title) => typeof title === "string")
    ? `${chats.map((title) => `chat “${title}”`).join(" and ")} changed the design after that version`
    : "the design changed after that version by something other than Vesk’s edits (a save in KiCad, say)";
}

/** Of the board as it is now: what a version's own step had found was told against the version before it. */
const countsNow = (counts: BoardCheckCounts | null): string[] =>
  counts ? [`DRC errors ${counts.drc[1]}, opens ${counts.open[1]}`] : [];

// Checkpoints

/** Names a version; without one, the design as it is now. */
export async function createCheckpoint(
  hub: Hub,
  projectId: string,
  name: string,
  commit: string | null = null,
): Promise<{ checkpointId: string; commit: string }> {
  requireProject(hub, projectId);
  return hub.exclusive(
    projectId,
    async () => {
      const history = hub.history(projectId);
      const chain = projectChain(projectId);
      if (commit === null) {
        await tellSaved(hub, projectId);
        await history.capture(chain, null, `checkpoint: ${name}`);
      }
      const version = commit ?? (await history.head(chain));
      if (version === null || !(await history.has(version))) throw new Error("No design files to save.");
      const checkpointId = shortId();
      await history.setCheckpoint(checkpointId, version);
      hub.commit({
        type: "CheckpointCreated",
        projectId,
        checkpointId,
        name: name.trim().slice(0, 80) || "Checkpoint",
        commit: version,
        tree: await history.treeOf(version),
        brief: await history.head(briefChain(projectId)),
        layout: await history.head(layoutChain(projectId)),
      });
      return { checkpointId, commit: version };
    },
    "a checkpoint",
  );
}

export async function removeCheckpoint(hub: Hub, projectId: string, checkpointId: string): Promise<void> {
  const { checkpoints } = requireProject(hub, projectId);
  if (!checkpoints.some(({ id }) => id === checkpointId)) throw new Error("Checkpoint not found.");
  await hub.history(projectId).setCheckpoint(checkpointId, null);
  hub.commit({ type: "CheckpointRemoved", projectId, checkpointId });
}

// Revisions

/**
 * What comes along as it is now: which design comes first, how the board is ordered and panelized, and the impedances
 * that its net classes are for.
 */
const FOLLOWING = ["project", "fab", "panel", "impedance"].map((name) => `.gavrovesk/${name}.json`);

const FOLDER_NAME = /^[A-Za-z0-9][A-Za-z0-9 ._()+-]{0,79}$/;

/** Makes a new folder beside the project from a version, and opens it as a project. */
export async function forkRevision(
  hub: Hub,
  projectId: string,
  commit: string,
  folder: string,
): Promise<{ projectId: string; root: string }> {
  const project = requireProject(hub, projectId);
  if (!FOLDER_NAME.test(folder) || folder.includes(".."))
    throw new Error("Invalid folder name: use letters, digits, spaces and . _ - ( ) + only.");
  const root = join(dirname(project.root), folder);
  const taken = () => new Error(`${root} already exists.`);
  if (existsSync(root)) throw taken();
  const history = hub.history(projectId);
  if (!(await history.has(commit))) throw new Error("Version not found in this project’s history.");

  const version = await history.checkout(commit);
  // It gets its name once it is whole.
  const made = join(dirname(root), `.${folder}-${shortId()}`);
  try {
    await mkdir(made);
    await cp(version.root, made, { recursive: true, verbatimSymlinks: true });
    for (const file of await namedFiles(project.root, version.root)) {
      await mkdir(dirname(join(made, file)), { recursive: true });
      await copyFile(join(project.root, file), join(made, file), "wx");
    }
    const documents = await documentsOf(hub, project, commit);
    await writeFiles(
      made,
      documents.map((document) => ({ ...document, expect: null })),
    );
    await rename(made, root).catch((error) => {
      throw existsSync(root) ? taken() : error;
    });
  } finally {
    await Promise.all([version.dir, made].map((dir) => rm(dir, { recursive: true, force: true })));
  }
  return { projectId: await hub.addProject(root), root };
}

/** The project's documents as a checkpoint of the version keeps them, else as they are now. */
async function documentsOf(
  hub: Hub,
  project: ProjectState,
  commit: string,
): Promise<{ path: string; data: Uint8Array | string }[]> {
  const { id, root } = project;
  const kept = new Map<string, Uint8Array | string>();
  const checkpoints = project.checkpoints.filter((checkpoint) => checkpoint.commit === commit).reverse();
  const briefAt = checkpoints.find((checkpoint) => checkpoint.brief)?.brief;
  const layoutAt = checkpoints.find((checkpoint) => checkpoint.layout)?.layout;
  const briefFiles = briefAt && (await (await hub.brief()).filesAt(id, briefAt));
  const layoutFiles = layoutAt && (await (await hub.layout()).filesAt(id, layoutAt));
  for (const [path, data] of [...(briefFiles || []), ...(layoutFiles || [])]) kept.set(path, data);
  const documents: { path: string; data: Uint8Array | string }[] = [];
  for (const path of [...PLAN_WRITES, ...FOLLOWING]) {
    const data = kept.get(path) ?? (await readOrNull(join(root, path)));
    if (data !== null) documents.push({ path, data });
  }
  return documents;
}
