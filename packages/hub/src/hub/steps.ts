// The versions of the design that a chat records: at the start and end of each turn, and after each tool call.

import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isUnnamed } from "@gavrovesk/kicad/ops/nets";
import { wasBehindSince } from "@gavrovesk/protocol/clock";
import { filesOfTurn, lackingFiles, ownSteps, recordedText, turnPlace, undoneBy } from "@gavrovesk/protocol/documents";
import type { BoardCheckCounts, OthersFile } from "@gavrovesk/protocol/events";
import { type Design, fullListsText } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { DELETED, namesSince } from "@gavrovesk/protocol/newnames";
import { veskToolName } from "@gavrovesk/protocol/progress";
import { CHANGED_OUTSIDE, HUB_RESTARTED } from "@gavrovesk/protocol/recorded";
import {
  type DesignTurnCounts,
  entryOf,
  type ProjectState,
  type Step,
  type ThreadItemOf,
  type ThreadState,
} from "@gavrovesk/protocol/state";
import { firstFew, joined, messageOf } from "@gavrovesk/protocol/text";
import { boardCounts } from "../design/counts.js";
import { isDesignFile } from "../design/gate.js";
import type { EditorBoard, HeldNow } from "../design/types.js";
import type { FileWrite } from "../design/write.js";
import { readFile } from "../files.js";
import { type Beside, type Sources, threadChain } from "../history.js";
import type { Hub } from "../hub.js";
import { drcProblems } from "../kicad/checks.js";
import { listSchematics } from "../kicad/designs.js";
import { threadHarness } from "./agents.js";
import { commitOrKeep, logFailure, quiet, requireProject, requireThread } from "./core.js";
import { versionDrc } from "./edits/faults.js";
import { knownDrc } from "./edits/follow.js";
import { noteEdit } from "./edits/noted.js";
import { AS_HELD, throughKicad } from "./held/editor.js";
import { allHeld } from "./held/files.js";
import { asHeard, knownOf, missedSince } from "./known.js";
import { recordTold, tellMeanwhile } from "./outside.js";
import { isRewritten } from "./rewritten.js";
import { itemChanges } from "./texts.js";
import type { DesignChanges, KicadOutcome, OwnStep, SheetChanges, ThroughKicad } from "./types.js";
import { dropNote, notingWrites } from "./underway.js";
import type { Wrote } from "./writers.js";

// Recording

/**
 * Records the design as the chat's next version; null when nothing changed or it failed (which is reported).
 * @param written of what Vesk has just written for the chat between its turns: the version before, and the files
 */
export async function snapshot(
  hub: Hub,
  threadId: string,
  toolId: string | null,
  byTool = false,
  written?: Beside,
): Promise<Step | null> {
  const thread = entryOf(hub.state.threads, threadId);
  const project = thread && entryOf(hub.state.projects, thread.projectId);
  if (!project) return null;
  const { projectId, mode } = thread;
  if (byTool && quiet(hub, thread)) return null;
  let captured: Step | null;
  let wrote: Wrote;
  try {
    const history = hub.history(projectId);
    const capture = (sources: Sources) => history.capture(threadChain(threadId), toolId, undefined, sources);
    // Between its turns nobody would tell what the version has from others.
    const told = async () => ({ version: await recordTold(hub, projectId), but: [] });
    const beside = runningRecord(hub, threadId) ? undefined : (written ?? (await told()));
    ({ step: captured, wrote } = await hub.writers.record(threadId, project.root, capture, beside));
  } catch (error) {
    console.error(`Recording the design for chat ${threadId} failed:`, error);
    const message = messageOf(error);
    if (hub.historyErrors.get(threadId) !== message) {
      hub.historyErrors.set(threadId, message);
      hub.commit({ type: "HistoryFailed", projectId, threadId, error: message.slice(0, 2000) });
    }
    return null;
  }
  hub.historyErrors.delete(threadId);
  if (!captured) {
    const told = entryOf(hub.state.projects, projectId)?.historyError;
    if (told?.threadId === threadId) hub.commit({ type: "HistoryWorks", projectId });
    return null;
  }
  const rest = captured.files.filter(({ path }) => wrote(path) !== "all");
  const open = () => allHeld(hub, projectId);
  const others = await hub.writers.others(threadId, project.root, rest, open, (path) => wrote(path) === "some");
  // Between turns all is somebody else's but what an approval wrote, and may be a whole library.
  const step = withOthers(captured, runningRecord(hub, threadId) ? others : others.filter(({ too }) => too));
  commitOrKeep(hub, { type: "StepRecorded", threadId, step });
  await tellMeanwhile(hub, projectId, step);
  // An Agent chat may write them, but what the person saves meanwhile is not its own.
  const byOthers = others.filter(({ by, too }) => (mode === "direct" ? !too : by !== null)).map(({ path }) => path);
  const told = mode === "direct" ? toldUnchecked(thread) : [];
  const files = step.files
    .map(({ path }) => path)
    .filter((path) => isDesignFile(path) && !byOthers.includes(path) && !told.includes(path));
  if (byTool && files.length > 0)
    hub.commit({ type: "GateNotice", threadId, kind: "outside", text: CHANGED_OUTSIDE[mode], files });
  return step;
}

/** The files of which a turn has said that its agent wrote them by itself: it may do so with each of its calls. */
function toldUnchecked({ items }: ThreadState): readonly string[] {
  const turn = items.slice(items.findLastIndex(({ kind }) => kind === "turn-end") + 1);
  return turn.flatMap((item) => (item.kind === "notice" && item.text === CHANGED_OUTSIDE.direct ? item.files : []));
}

/**
 * Tries again for an idle chat whose version could not be recorded: it may not be used again, and others can be undone.
 */
export async function recordFailed(hub: Hub, projectId: string): Promise<void> {
  const threadId = requireProject(hub, projectId).historyError?.threadId;
  if (threadId && entryOf(hub.state.threads, threadId)?.runningTurn === null) await snapshot(hub, threadId, null);
}

/**
 * Records what others did while an agent thinks, for programs that write without asking first: nobody can look just
 * before they do, and a save of the person's would pass for the agent's.
 */
export async function recordBetweenCalls(hub: Hub, projectId: string): Promise<void> {
  for (const { id } of betweenCalls(hub, projectId))
    if (threadHarness(hub, id)?.driver === "acp") await snapshot(hub, id, null);
}

/** The chats at work of which no call is under way: the version at its end tells what the call wrote. */
const betweenCalls = (hub: Hub, projectId: string): ThreadState[] =>
  Object.values(hub.state.threads).filter(
    (thread) =>
      thread.projectId === projectId &&
      runningRecord(hub, thread.id) &&
      !thread.items.some((item) => item.kind === "tool" && item.state === "running"),
  );

const withOthers = (step: Step, others: readonly OthersFile[]): Step =>
  others.length > 0 ? { ...step, others } : step;

/** Records what a design tool wrote for a chat as the chat's own version; answers its first 7 digits. */
export async function ownStep(hub: Hub, threadId: string): Promise<string | undefined> {
  const step = await writtenStep(hub, threadId);
  if (!step) return undefined;
  rememberOwn(hub, threadId, step);
  return step.commit.slice(0, 7);
}

/** Records what a design tool wrote for a chat, which needs no note from then on. */
export async function writtenStep(hub: Hub, threadId: string): Promise<Step | null> {
  try {
    return await snapshot(hub, threadId, writingCall(hub, threadId), false, await lastOf(hub, threadId));
  } finally {
    await dropNote(hub, threadId);
  }
}

/** Between its turns, a chat's last version is the one from just before the write. */
async function lastOf(hub: Hub, threadId: string): Promise<Beside | undefined> {
  if (runningRecord(hub, threadId)) return undefined;
  const { projectId } = requireThread(hub, threadId);
  return { version: await hub.history(projectId).head(threadChain(threadId)), but: [] };
}

/**
 * The call of a design tool that writes now, or null. The tool server does not learn the agent's id of a call; calls
 * write in the order in which they began.
 */
export const writingCall = (hub: Hub, threadId: string): string | null =>
  entryOf(hub.state.threads, threadId)
    ?.items.filter((item) => item.kind === "tool")
    .find(({ state, name, input }) => state === "running" && veskToolName(name, input))?.id ?? null;

/**
 * Makes a version one that the agent's own restore may go back over; but not one that also holds what somebody else
 * saved while the tool was at work, which that restore would lose.
 */
export function rememberOwn(hub: Hub, threadId: string, { commit, others }: Step, about: OwnStep = {}): void {
  if (others) return;
  const own = hub.ownSteps.get(threadId) ?? new Map();
  hub.ownSteps.set(threadId, own.set(commit, about));
}

/**
 * Records what happened before a write for a chat as a step of its own. Answers the sentence that refuses the write, or
 * null.
 */
export async function beforeWrite(hub: Hub, threadId: string): Promise<string | null> {
  const full = await noRoom(hub);
  if (full !== null) return full;
  const found = await snapshot(hub, threadId, null);
  // In the next version of another chat at work, what the person saved would pass for a part of what is written now.
  if (found?.others?.some(({ by }) => by === null))
    for (const { id } of betweenCalls(hub, requireThread(hub, threadId).projectId))
      if (id !== threadId) await snapshot(hub, id, null);
  const failure = hub.historyErrors.get(threadId);
  return failure === undefined ? null : `Not done: Undo is not recording (${failure}). Nothing was written.`;
}

/** A change that the log can't take would be written, and then reported as failed. */
const noRoom = (hub: Hub): Promise<string | null> =>
  hub.opts.store.requireRoom().then(
    () => null,
    (error) => `Not done: Vesk can’t record it in its own folder (${messageOf(error)}). Nothing was written.`,
  );

/**
 * Runs a change of the project folder for a chat, or for the person, through KiCad's board editor if that holds the
 * board. `wrote` names the files that the change wrote.
 */
export async function changeThroughKicad<Result>(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  held: readonly string[],
  run: ThroughKicad<Result>,
  wrote: (result: Result) => readonly string[],
): Promise<KicadOutcome<Result>> {
  const { root } = requireProject(hub, projectId);
  const pcb = (await hub.designOrNull(projectId))?.design.pcb;
  let found: string | null = null;
  // A change is at work for seconds, and reads some files late. What others saved meanwhile is recorded
  // apart, or it would pass for the change's own and go with its Undo; and before KiCad is asked, which may
  // open a file while that goes on.
  const recordedFirst =
    (heldNow: HeldNow): HeldNow =>
    async (files) => {
      found = await recordBefore(hub, projectId, threadId);
      return heldNow(files);
    };
  // What was written keeps its note until the chat's version of it is told.
  let isWritten = false;
  try {
    const outcome = await hub.writers.noting(threadId, root, () =>
      throughKicad(
        hub,
        projectId,
        held,
        (beyond, heldNow, board) =>
          withEditNoted(hub, threadId, root, board && pcb ? { pcb, board } : null, () =>
            run(beyond, recordedFirst(heldNow), board),
          ),
        (result) => wrote(result).some((path) => path === pcb),
      ),
    );
    isWritten = wrote(outcome.result).length > 0;
    return { ...outcome, kept: outcome.kept ?? found };
  } finally {
    if (threadId !== null && !isWritten) await dropNote(hub, threadId);
  }
}

/** Runs a change and notes on disk what it is about to write, if it is one of a chat's running turn. */
function withEditNoted<T>(
  hub: Hub,
  threadId: string | null,
  project: string,
  open: { pcb: string; board: EditorBoard } | null,
  run: () => Promise<T>,
): Promise<T> {
  if (threadId === null || !runningRecord(hub, threadId)) return run();
  const note = async (writes: readonly FileWrite[]) => {
    const unsaved = open && writes.some(({ path }) => path === open.pcb) && (await open.board.keep()) !== null;
    await noteEdit(hub, threadId, writingCall(hub, threadId), writes, unsaved ? [open.pcb] : []);
  };
  return notingWrites(project, note, run);
}

/** Records the design just before a write, and answers the version for the person, whose changes belong to no chat. */
async function recordBefore(hub: Hub, projectId: string, threadId: string | null): Promise<string | null> {
  if (threadId !== null) {
    const refusal = await beforeWrite(hub, threadId);
    if (refusal !== null) throw new Error(refusal);
    return null;
  }
  const full = await noRoom(hub);
  if (full !== null) throw new Error(full);
  return recordTold(hub, projectId).catch((error) => {
    logFailure("Recording the design before a change")(error);
    return null;
  });
}

// The board as KiCad held it

/**
 * Puts the board that KiCad's editor held before a change, as the version `kept` has it, into the chat's history. A
 * turn that begins with that change starts from this board, so that its Undo keeps the person's unsaved work.
 * @param files what the change wrote
 */
export async function keepUnsaved(
  hub: Hub,
  projectId: string,
  threadId: string,
  kept: string,
  files: readonly string[],
): Promise<void> {
  const first = firstStep(hub, threadId);
  await keptStep(hub, projectId, threadId, kept, files);
  if (first) await turnStartsAt(hub, projectId, threadId, kept);
}

/**
 * Records the design as it was before a change, with the board as KiCad's editor held it, as a version of the chat. The
 * files that the change wrote are taken from the version `kept`: the change itself is the chat's next version. Never
 * fails.
 */
export async function keptStep(
  hub: Hub,
  projectId: string,
  threadId: string,
  kept: string,
  files: readonly string[],
): Promise<void> {
  try {
    const history = hub.history(projectId);
    const there = await history.tree(kept);
    const before = files.map(async (path) => ({ path, data: there.has(path) ? await history.read(kept, path) : null }));
    const step = await history.capture(threadChain(threadId), null, AS_HELD, { given: await Promise.all(before) });
    if (!step) return;
    const isKept = ({ path }: { path: string }) => files.includes(path);
    const rest = step.files.filter((file) => !isKept(file));
    const { root } = requireProject(hub, projectId);
    const others = rest.length > 0 ? await hub.writers.others(threadId, root, rest, () => allHeld(hub, projectId)) : [];
    const theirs = step.files.filter(isKept).map(({ path }) => ({ path, by: null }));
    const told = withOthers(step, [...theirs, ...others]);
    hub.commit({ type: "StepRecorded", threadId, step: told });
    const isBoard = (path: string) => path.endsWith(".kicad_pcb");
    await tellMeanwhile(hub, projectId, told, files.filter(isBoard));
  } catch (error) {
    console.error(`Keeping the board from KiCad for chat ${threadId} failed:`, error);
  }
}

/** Makes a version the base of the chat's running turn. */
export async function turnStartsAt(hub: Hub, projectId: string, threadId: string, kept: string): Promise<void> {
  const tree = await hub
    .history(projectId)
    .treeOf(kept)
    .catch(() => null);
  const turnId = entryOf(hub.state.threads, threadId)?.runningTurn ?? null;
  if (turnId !== null && runningRecord(hub, threadId))
    hub.commit({ type: "TurnBaseRecorded", threadId, turnId, commit: kept, tree });
}

/** Whether the running turn has recorded its base and nothing since. */
export const firstStep = (hub: Hub, threadId: string): boolean => runningRecord(hub, threadId)?.steps.length === 0;

function runningRecord(hub: Hub, threadId: string) {
  const thread = entryOf(hub.state.threads, threadId);
  return thread && thread.runningTurn !== null ? entryOf(thread.turns, thread.runningTurn) : undefined;
}

// What changed

/** The person's message goes on without the checks of a board that takes them longer. */
const CHECKS_MS = 3000;

/**
 * The line that tells an agent what its last turn did to the design if that was cut off, or null: it may have heard of
 * no end of its last call, or of a failure. The message to resume that turn says it already.
 */
export function doneWhenCutOff(hub: Hub, thread: ThreadState, message: string): string | null {
  const project = entryOf(hub.state.projects, thread.projectId);
  const end = thread.items.findLast((item) => item.kind === "turn-end");
  if (!project || !end || end.status === "completed") return null;
  if (turnPlace(project, thread, end.turnId, end.at)?.place === "undone") return null;
  const done = recordedText(ownSteps(thread, end.turnId).length, filesOfTurn(thread, end.turnId));
  return done === null || message.includes(done) ? null : `Your last turn was cut off. ${done}`;
}

/** The lines that tell an agent what became of its staged changes since its last turn: it takes them for done. */
export function stagedSince(hub: Hub, { projectId, items }: ThreadState): string[] {
  const project = entryOf(hub.state.projects, projectId);
  const since = items.slice(items.findLastIndex((item) => item.kind === "turn-end") + 1);
  return since
    .filter((item) => item.kind === "draft")
    .map((closed) => {
      const { outcome, files, beside = [], before, step, at, left = [], already, fullLists } = closed;
      if (already !== undefined)
        return "Nothing of your staged changes was left to apply: the design is already as they would make it.";
      const paths = someFiles([...files.map(({ path }) => path), ...beside]);
      const told = `Your staged changes to ${paths} were ${outcome}`;
      if (left.length > 0) return `${told}, but ${someFiles(left)} may still hold some of them.`;
      if (outcome !== "approved") return `${told}: they are not in the design.`;
      const undone = project && before && step && undoneBy(project, before, step, at);
      if (undone && !undone.gone)
        return undone.part
          ? `${told}, then undone in part: some of them are still in the design.`
          : `${told}, then undone: they are not in the design.`;
      const lacking = project ? lackingFiles(project, closed) : [];
      if (lacking.length === 0)
        return joined([`${told}: they are in the design.`, fullLists && fullListsText(fullLists)], " ");
      const where = lacking.length < files.length ? ` in ${someFiles(lacking)}` : ": they are not in the design";
      return `${told}, then KiCad’s save took them back${where}.`;
    });
}

/** Those of one annotation that an agent is told: of hundreds it reads the rest when it needs them. */
const NAMES_TOLD = 60;

/**
 * The line that tells an agent which parts and nets have other names since a time, or null: it goes on from what it has
 * read, and the "R7" of that may be another part by now.
 */
export function namedAnewSince(project: Pick<ProjectState, "renumbered">, since: number): string | null {
  const { parts, nets } = namesSince(project, since);
  const told = [...parts, ...nets.filter(([was]) => !isUnnamed(was))].map(([was, is]) =>
    DELETED.test(is) ? `the earlier ${was} is gone` : `${was} is ${is} now`,
  );
  if (told.length === 0) return null;
  return `Parts or nets have other names since your last message: ${firstFew(told, NAMES_TOLD, ", ")}.`;
}

/** The line that tells an agent what others changed in the design that it can't know of, or null. */
export async function changedOutside(hub: Hub, thread: ThreadState): Promise<string | null> {
  const known = knownOf(thread);
  const project = entryOf(hub.state.projects, thread.projectId);
  // The message goes on also when the folder can't be read.
  const found = known && project && (await hub.designOrNull(project.id).catch(() => null));
  if (!found) return null;
  const { root, design } = found;
  const { end, version: last, meanwhile } = known;
  const goneFrom = (version: string) => goneSince(hub, project.id, root, version).catch(() => []);
  const gone = last ? (await goneFrom(last)).filter((file) => !meanwhile.has(file)) : [];
  for (const version of unique([...meanwhile.values()]))
    if (version) gone.push(...(await goneFrom(version)).filter((file) => meanwhile.get(file) === version));
  const changed = gone.filter((file) => approvedAt(thread, file) <= end.at).map((file) => `${file} (deleted)`);
  for (const file of await drawnFiles(root, design)) {
    const before = meanwhile.get(file);
    if (before !== undefined) {
      // It may be as it was by now.
      if (before === null || (await differs(hub, project.id, before, file))) changed.push(file);
      continue;
    }
    const found = await stat(join(root, file)).catch(() => null);
    const approved = approvedAt(thread, file);
    // A file that was taken back to what it held, as after a kill, has a new time.
    const isLater =
      found !== null &&
      found.mtimeMs > Math.max(known.at, approved) &&
      (last === null || (await differs(hub, project.id, last, file)));
    if (isLater || (approved <= end.at && (await changedInGap(hub, thread, end, file)))) changed.push(file);
  }
  if (changed.length === 0) return null;
  const checks = design.pcb !== null && changed.includes(design.pcb) ? boardChecks(hub, project.id) : null;
  const now = await Promise.race([checks, wait(hub.opts.checksMs ?? CHECKS_MS, null, { ref: false })]);
  const counts = now ? countsText(lastSeen(project, thread), now) : "";
  return `Design changed outside this chat since your last message: ${someFiles(changed)}.${counts}`;
}

/**
 * Whether others changed a file after a turn was cut off and before its end, which only the next hub told; or after a
 * turn where the computer's clock was set back, so that the file's time doesn't tell.
 */
async function changedInGap(
  hub: Hub,
  { projectId, turns }: ThreadState,
  { turnId, error, at }: ThreadItemOf<"turn-end">,
  file: string,
): Promise<boolean> {
  const isUntold = error === HUB_RESTARTED || hub.opts.store.behind > 0 || wasBehindSince(at, hub.state.lags);
  const turn = isUntold ? entryOf(turns, turnId) : undefined;
  const last = turn?.steps.at(-1) ?? turn?.base;
  return last ? differs(hub, projectId, last, file) : false;
}

/** Whether a file is there and is not as a version has it, but for what KiCad writes anew by itself. */
async function differs(hub: Hub, projectId: string, version: string, file: string): Promise<boolean> {
  const history = hub.history(projectId);
  const was = await history.read(version, file).catch(() => null);
  const now = await readFile(join(history.root, file)).catch(() => null);
  if (now === null || was === null) return now !== null;
  return (
    !was.equals(now) &&
    !(await isRewritten(
      file,
      async () => was,
      async () => now,
    ))
  );
}

/** When the chat's own changes of a file last went into the design by an approval. */
const approvedAt = ({ items }: ThreadState, file: string): number =>
  items.findLast(
    (item) => item.kind === "draft" && item.outcome === "approved" && item.files.some(({ path }) => path === file),
  )?.at ?? 0;

/** The design's board and sheets. */
export async function drawnFiles(root: string, design: Design): Promise<string[]> {
  const sheets = await listSchematics(root, design).catch(() => []);
  return design.pcb === null ? sheets : [design.pcb, ...sheets];
}

/** The boards and sheets of a version that a folder of the project no longer has. */
export async function goneSince(hub: Hub, projectId: string, root: string, version: string): Promise<string[]> {
  const files = [...(await hub.history(projectId).tree(version)).keys()];
  return files.filter((file) => /\.kicad_(pcb|sch)$/.test(file) && !existsSync(join(root, file)));
}

/** The board that a change of a chat's is made on. */
interface BoardBefore {
  /** What KiCad had found on it when the change began, where that is known. */
  before: BoardCheckCounts | null;
  /** How many versions the chat had by then. */
  since: number;
  /** Where the board is, if not in the project's folder. */
  root?: string;
}

/**
 * Counts for a chat's reply what its change has left to do on the board. Last of all, as KiCad's checks take seconds,
 * and a hub that ended meanwhile would leave the change with nobody's name. What others saved just before the change
 * was written, or since, is in versions of its own: the change is then judged by those that it led from and to.
 */
export async function countBoard(
  hub: Hub,
  projectId: string,
  threadId: string,
  { before, since, root }: BoardBefore,
): Promise<BoardCheckCounts | null> {
  // The reply's last figure is an earlier board's, and may stay its last.
  hub.commit({ type: "BoardChecked", threadId, counts: null });
  const turn = countedTurn(hub, threadId);
  const steps = requireThread(hub, threadId).steps.slice(since);
  const made = steps.pop();
  const isOthers = steps.some(({ others = [] }) => others.some(({ path }) => path.endsWith(".kicad_pcb")));
  const [was, found] = await Promise.all([
    made && isOthers ? versionCounts(hub, projectId, made.parent) : before,
    boardChecks(hub, projectId, root),
  ]);
  const now =
    found && made && (await savedOver(hub, projectId, threadId))
      ? await versionCounts(hub, projectId, made.commit)
      : found;
  // Where nobody waited for it, the board may have changed since, and the reply have ended.
  if (!now || hub.closed || countedTurn(hub, threadId) !== turn) return null;
  const start = was ?? now;
  const counts: BoardCheckCounts = { drc: [start.drc[1], now.drc[1]], open: [start.open[1], now.open[1]] };
  hub.commit({ type: "BoardChecked", threadId, counts });
  return counts;
}

/** Whether somebody has saved the project's board since a chat wrote it. */
async function savedOver(hub: Hub, projectId: string, threadId: string): Promise<boolean> {
  const found = await hub.designOrNull(projectId);
  if (!found?.design.pcb) return false;
  const by = await hub.writers.lastOf(found.root, found.design.pcb);
  return by !== undefined && by !== threadId;
}

/**
 * Counts a chat's reply anew at its end where others have changed the board since its last check: they may have mended
 * what it had left to do. Nobody waits for KiCad then: what is not known is not told.
 */
export async function countAtEnd(hub: Hub, threadId: string): Promise<void> {
  const turn = countedTurn(hub, threadId);
  if (!turn?.others?.since || turn.unstaged !== undefined) return;
  const counts = await knownCounts(hub, requireThread(hub, threadId).projectId);
  hub.commit({ type: "BoardChecked", threadId, counts });
}

/** What is counted for a chat's running reply: another object with each change. */
function countedTurn(hub: Hub, threadId: string): DesignTurnCounts | undefined {
  const thread = entryOf(hub.state.threads, threadId);
  return thread && entryOf(thread.designTurns, thread.runningTurn ?? "");
}

/**
 * What KiCad's checks find on the project's board as it is, or on that in a draft's folder, as the counts of
 * a step that changes nothing.
 */
export async function boardChecks(hub: Hub, projectId: string, root?: string): Promise<BoardCheckCounts | null> {
  const read = async () => (await hub.walk().facts(projectId, root)).checks;
  const checks = await read().catch(() => null);
  // A DRC that did not run has found nothing, which says nothing of the board.
  if (!checks || drcProblems(checks).length > 0) return null;
  return boardCounts(checks.findings, checks.findings);
}

/** The same without running them: null unless they have run on this very board. */
export async function knownCounts(hub: Hub, projectId: string, root?: string): Promise<BoardCheckCounts | null> {
  const found = await hub.designOrNull(projectId).catch(() => null);
  const findings = found && (await knownDrc(hub, projectId, { ...found, ...(root && { root }) }).catch(() => null));
  return findings && boardCounts(findings, findings);
}

async function versionCounts(hub: Hub, projectId: string, version: string | null): Promise<BoardCheckCounts | null> {
  const checks = await versionDrc(hub, projectId, version).catch(logFailure("Checking the board of a version"));
  return checks && drcProblems(checks).length === 0 ? boardCounts(checks.findings, checks.findings) : null;
}

/** The counts with which the chat's latest design change left the board, if they still tell of the design. */
function lastSeen(project: ProjectState, thread: ThreadState): BoardCheckCounts | null {
  for (const item of thread.items.toReversed()) {
    const all = item.kind === "turn-end" ? entryOf(thread.designTurns ?? {}, item.turnId) : undefined;
    const row = all?.unstaged === undefined ? all : all.unstaged;
    if (item.kind !== "turn-end" || !row || row.changes === 0) continue;
    const undone = turnPlace(project, thread, item.turnId, item.at)?.place === "undone";
    return undone || row.stale || !row.drc || !row.open ? null : { drc: row.drc, open: row.open };
  }
  return null;
}

function countsText(seen: BoardCheckCounts | null, now: BoardCheckCounts): string {
  const [drc, open] = [now.drc[1], now.open[1]];
  if (!seen) return ` DRC errors ${drc}, opens ${open}.`;
  return ` DRC errors ${seen.drc[1]}→${drc}, opens ${seen.open[1]}→${open}.`;
}

/**
 * What changed, item by item, since a version of the chat. A draft lacks what others saved since it began, which would
 * read as taken back: it is compared with no later version than the one that it began from.
 */
export async function designChanges(hub: Hub, threadId: string, since?: string): Promise<DesignChanges> {
  const thread = requireThread(hub, threadId);
  const { projectId } = thread;
  const root = await hub.workingRoot(threadId);
  const history = hub.history(projectId);
  const versions = Object.values(thread.turns).flatMap(({ base, steps }) => (base ? [base, ...steps] : steps));
  const asked =
    since === undefined
      ? (missedSince(asHeard(thread)) ?? (await history.head(threadChain(threadId)).catch(() => null)))
      : versionIn(versions, since);
  if (!asked)
    return {
      error: since === undefined ? "Nothing recorded yet to compare with." : `No version ${since} in this chat.`,
    };
  const begun = thread.draft?.base;
  const from = begun && !(await history.follows(begun, asked)) ? begun : asked;

  const { design } = await hub.design(projectId);
  const texts = (file: string) =>
    Promise.all([
      history.read(from, file).then(String, () => null),
      readFile(join(root, file), "utf8").catch(() => null),
    ]);
  const compare = async (kind: "pcb" | "sch", [before, after]: readonly [string | null, string | null]) => {
    if (after === null) return null;
    // All of a file that is new was added.
    return before === after ? [] : itemChanges(kind, before ?? `(kicad_${kind})`, after);
  };
  const board = design.pcb === null ? null : await compare("pcb", await texts(design.pcb));
  const gone = (await goneSince(hub, projectId, root, from)).filter((file) => file.endsWith("sch"));
  const sheets: SheetChanges[] = gone.map((file) => ({ file, changes: null, gone: true }));
  for (const file of await listSchematics(root, design).catch(() => [])) {
    const both = await texts(file);
    const changes = both[0] === both[1] ? [] : await compare("sch", both);
    if (both[0] === null || changes?.length !== 0) sheets.push({ file, changes });
  }
  return { from, board, sheets };
}

/** The version that an agent names, as "v" and its first digits or without the "v". */
export function versionIn(versions: readonly string[], named: string): string | undefined {
  const digits = named.replace(/^v/, "");
  return digits === "" ? undefined : versions.find((version) => version.startsWith(digits));
}

/** A list of files in a sentence. */
export function someFiles(files: readonly string[]): string {
  if (files.length <= 2) return files.join(" and ");
  return `${files.slice(0, 2).join(", ")} and ${files.length - 2} more`;
}
