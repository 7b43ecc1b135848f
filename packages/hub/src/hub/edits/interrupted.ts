// A design edit of a chat that a kill cut off. The turn's end, which the next start tells first, has it as not done. So
// once all its files are written it still becomes that turn's, with an Undo, and one that is half written is taken
// back.

import type { EventBody, OthersFile } from "@gavrovesk/protocol/events";
import { entryOf, ownFiles, type ThreadState } from "@gavrovesk/protocol/state";
import { ConflictError, writeFiles } from "../../design/write.js";
import { threadChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { IMPEDANCE_JSON } from "../../layout/netclasses.js";
import { requireProject, requireThread } from "../core.js";
import { takeHalvesOut } from "../restore/halves.js";
import { keepTargets, readTargets } from "../targets.js";
import { besideOf, dropNote, readNote, type SavedOver, savedOver, settledAlone, type Written } from "../underway.js";
import { chatsOf } from "../writers.js";
import { type EditNote, editsOf } from "./noted.js";

const LEFT_IN_DESIGN = "A change was cut off. These files may still hold what it did there:";

/**
 * For a caller that holds the project's section: records an edit that was cut off once it was written, or takes back
 * one that is half written. What somebody has saved since stays, and is told as theirs.
 */
export async function settleEdit(hub: Hub, threadId: string): Promise<void> {
  const note = await readNote<EditNote>(hub, threadId);
  if (!note) return;
  try {
    const thread = requireThread(hub, threadId);
    const { projectId } = thread;
    const tellLeft = (left: readonly Written[]) => {
      if (left.length > 0) tellPartly(hub, { projectId, threadId, before: note.before }, threadId, left);
    };
    const isLeft = (error: unknown) => {
      tellLeft(note.writes);
      throw error;
    };
    if (isTold(thread, note)) return;
    // An earlier start may have failed before it came to this.
    if (hasGoneOn(thread, note)) tellLeft(note.writes);
    else tellLeft(await settleNoted(hub, thread, note).catch(isLeft));
  } finally {
    // Tried once: later, others may have gone on from what is there.
    await dropNote(hub, threadId);
  }
}

type CutOff = Omit<EventBody<"ChangeCutOff">, "type" | "files">;

/** Tells, also in a chat, which files may still hold a part of a change. Answers when that was told. */
export function tellPartly(hub: Hub, change: CutOff, chat: string | undefined, left: readonly Written[]): number {
  const files = left.map(({ path }) => path);
  const { at: cutOff } = hub.commit({ type: "ChangeCutOff", ...change, files });
  if (chat !== undefined)
    hub.commit({ type: "GateNotice", threadId: chat, kind: "outside", text: LEFT_IN_DESIGN, files, cutOff });
  return cutOff;
}

/** The same of a change outside any chat, if there are such files: in History, and in the chat that was used last. */
export function tellParts(hub: Hub, change: CutOff, left: readonly Written[]): void {
  const [chat] = chatsOf(hub, change.projectId).sort((a, b) => b.updatedAt - a.updatedAt);
  if (left.length > 0) tellPartly(hub, change, chat?.id, left);
}

/** Whether a later turn has begun to work; one that was just started waits for this. */
const hasGoneOn = ({ turns }: ThreadState, { turnId }: EditNote): boolean => Object.keys(turns).at(-1) !== turnId;

/** Whether the turn has a later version with work of its own. */
function isTold({ turns, steps }: ThreadState, { turnId, before }: EditNote): boolean {
  const versions = entryOf(turns, turnId)?.steps ?? [];
  const later = versions.slice(versions.indexOf(before ?? "") + 1);
  return ownFiles(steps.filter(({ commit }) => later.includes(commit))).length > 0;
}

/** Takes the edit back or tells it. Answers the files that may hold a part of it all the same. */
async function settleNoted(hub: Hub, thread: ThreadState, note: EditNote): Promise<readonly Written[]> {
  const { projectId, id: threadId } = thread;
  const { made, left: found } = await settledAlone(hub, projectId, threadId, note);
  const isBack = made === null && (await giveTargetsBack(hub, projectId, note));
  const left = found.filter(({ path }) => !isBack || path !== IMPEDANCE_JSON);
  if (made === null) {
    const { still, halves } = await takeHalvesOut(hub, projectId, threadId, note, left);
    // Its call goes on being told as one that was stopped.
    if (halves.length > 0) await tellEdit(hub, thread, { ...note, writes: still, toolId: null }, [], halves);
    // It may have been told as made before somebody saved over it.
    else hub.commit({ type: "EditTakenBack", threadId, turnId: note.turnId, changes: note.edits });
    return still;
  }
  const saved: SavedOver[] = [];
  for (const { path } of left) {
    const found = await savedOver(hub, projectId, threadId, note, path);
    if (found) saved.push(found);
  }
  const isKnown = ({ path }: Written) => saved.some((file) => file.path === path && file.isEdited);
  if (made.length > 0 || left.some(isKnown)) await tellEdit(hub, thread, note, made, saved);
  return left.filter((file) => !isKnown(file));
}

/** The same for the impedance targets, which no version holds. Answers whether they are as before. */
async function giveTargetsBack(hub: Hub, projectId: string, { writes, targets }: EditNote): Promise<boolean> {
  const made = writes.find(({ path }) => path === IMPEDANCE_JSON);
  if (!made || targets === undefined) return false;
  try {
    const write = { path: IMPEDANCE_JSON, data: targets, expect: made.is };
    await writeFiles(requireProject(hub, projectId).root, [write]);
    return true;
  } catch (error) {
    // Not written yet, or changed since.
    if (error instanceof ConflictError) return false;
    throw error;
  }
}

/**
 * Records the edit as its turn's, without what others saved since, as far as the two can be told apart.
 * @param made the files that are still as the edit wrote them
 */
async function tellEdit(
  hub: Hub,
  { id: threadId, projectId, steps }: ThreadState,
  { before, writes, turnId, toolId, shared, edits, targets }: EditNote,
  made: readonly string[],
  saved: readonly SavedOver[],
): Promise<void> {
  const history = hub.history(projectId);
  const chain = threadChain(threadId);
  const head = await history.head(chain);
  // The hub may have been killed between recording the version and telling it.
  if (head !== null && head !== before && !steps.some(({ commit }) => commit === head))
    await history.retract(chain, head);
  const step = await history.capture(chain, toolId, undefined, { beside: besideOf(before, writes), given: saved });
  if (!step) return;
  if (targets !== undefined && made.includes(IMPEDANCE_JSON)) {
    const is = await readTargets(requireProject(hub, projectId).root);
    await keepTargets(hub, projectId, step.commit, { was: targets, is });
  }
  const own = [...made, ...saved.filter(({ isEdited }) => isEdited).map(({ path }) => path)];
  const theirs = step.files
    .filter(({ path }) => !own.includes(path) || shared.includes(path))
    .map(({ path }): OthersFile => {
      const too = own.includes(path) || (writes.some((write) => write.path === path) && "maybe");
      return { path, by: null, ...(too && { too }) };
    });
  if (editsOf(hub, threadId, turnId) === edits)
    hub.commit({ type: "DesignEdited", projectId, threadId, turnId, files: own, summary: [] });
  hub.commit({
    type: "StepRecorded",
    threadId,
    turnId,
    step: { ...step, ...(theirs.length > 0 && { others: theirs }) },
  });
}
