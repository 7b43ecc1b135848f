// What only the UI needs to know of a chat's turns: how one ended, how to resume it, and whether it has stalled.

import {
  filesOfTurn,
  ownSteps,
  type Redo,
  recordedText,
  stepsOfTurn,
  turnPlace,
  type Undone,
  undoneBy,
} from "@gavrovesk/protocol/documents";
import type { BeforeAfter } from "@gavrovesk/protocol/events";
import { isLimitText, type TodoItem } from "@gavrovesk/protocol/progress";
import { HUB_RESTARTED } from "@gavrovesk/protocol/recorded";
import {
  type DesignTurnCounts,
  type DraftState,
  entryOf,
  type ProjectState,
  type SavedInLibrary,
  type Step,
  type ThreadItem,
  type ThreadItemOf,
  type ThreadMode,
  type ThreadState,
} from "@gavrovesk/protocol/state";
import { clip, clipLine, oneLine } from "@gavrovesk/protocol/text";
import { onClock, timeText } from "./time.js";
import { editedFile } from "./tool-calls.js";

export const MODE_LABELS: Record<ThreadMode, string> = { plan: "Plan", review: "Staged", direct: "Agent" };

/** What the button of staged changes says; `held` are those that wait for KiCad. */
export const approveVerb = ({ held }: Pick<DraftState, "held">) => (held ? "Apply" : "Approve");

/** Whether they go in by themselves, once KiCad lets go of their files and no chat runs. */
export const goesInAlone = ({ held }: Pick<DraftState, "held">): boolean => held?.blocked === null && !held.asked;

/** Those of the changed files that KiCad has open; `open` is all that it has, null while that can't be told. */
export function openInKicad({ files, held }: DraftState, open: readonly string[] | null): string[] {
  const all = open ?? held?.files ?? [];
  return files.map(({ path }) => path).filter((path) => all.includes(path));
}

/** What is said of staged changes of which others had made all; `by`: who, where that is known. */
export const MADE_ALREADY = {
  title: "Nothing was left to apply",
  by: (by: string) => by && `Already made by ${by}`,
};

/** What Redo brings back of a change that was taken out of the design. */
export const redoneWords = (redo: Redo | null | undefined, change = "this reply’s changes"): string =>
  redo?.more ? "all that the restore removed" : change;

/** What the button for that is called. */
export const redoVerb = (redo: Redo | null | undefined): "Redo" | "Redo all" => (redo?.more ? "Redo all" : "Redo");

export const revertedWord = ({ part }: { part?: true }): string => (part ? "Partly reverted" : "Reverted");

/**
 * A turn's design changes by what takes them back: its own Undo, or that of its staged changes, which went in apart or
 * still wait.
 */
export function changesOf({ changes, unstaged, approved = 0 }: DesignTurnCounts): { own: number; staged: number } {
  const staged = unstaged === undefined ? approved : changes - (unstaged?.changes ?? 0);
  return { own: changes - staged, staged };
}

/** How many changes the chat's last turn made in the design itself, and how many the chat has staged, in any turn. */
export function changesBy(
  { designTurns = {} }: ThreadState,
  { turnId, undone, steps }: Pick<ResumeState, "turnId" | "undone" | "steps">,
): { made: number; staged: number } {
  const waiting = ({ changes, unstaged }: DesignTurnCounts) =>
    unstaged === undefined ? 0 : changes - (unstaged?.changes ?? 0);
  const turn = entryOf(designTurns, turnId);
  const made = turn ? (undone ? changesOf(turn).own : turn.changes - waiting(turn)) : steps;
  return { made, staged: Object.values(designTurns).reduce((sum, each) => sum + waiting(each), 0) };
}

/** What took the approval of the changes that an item tells of as staged back out of the design, or null. */
export function approvalUndone(project: ProjectState, { items }: ThreadState, item: ThreadItem): Undone | null {
  const closed = items.slice(items.indexOf(item)).find((later) => later.kind === "draft");
  return closed?.before && closed.step ? undoneBy(project, closed.before, closed.step, closed.at) : null;
}

/**
 * Whether an edit is wholly out of the design again, by an Undo or a restore of the person's, or as the agent went
 * back.
 * @param made the version that it made, where that is known
 */
export function editUndone(
  project: ProjectState,
  thread: ThreadState,
  edit: ThreadItemOf<"swap" | "pcb-step">,
  made: Step | undefined,
): boolean {
  const { items, turns, runningTurn } = thread;
  if (!edit.inDraft && edit.closed) return true;
  if (edit.inDraft) {
    const undone = approvalUndone(project, thread, edit);
    return undone !== null && !undone.part;
  }
  const end = items.slice(items.indexOf(edit)).find((item) => item.kind === "turn-end");
  const place = end && turnPlace(project, thread, end.turnId, end.at);
  if (place?.place === "undone" && !place.part) return true;
  const turnId = end?.turnId ?? runningTurn ?? "";
  const steps = stepsOfTurn(thread, turnId);
  const at = made ? steps.indexOf(made) : -1;
  const earlier = [entryOf(turns, turnId)?.baseTree, ...steps.slice(0, Math.max(0, at)).map(({ tree }) => tree)];
  return at >= 0 && steps.slice(at + 1).some(({ tree }) => earlier.includes(tree));
}

/**
 * Whether a part that was saved to the library is out of it again, by the Undo of its approval or reply or a restore.
 */
export function saveUndone(project: ProjectState, thread: ThreadState, { made }: SavedInLibrary): boolean {
  if (!made) return false;
  const { before, after, at } = made;
  const isOut = (undone: { part?: true } | null) => undone !== null && !undone.part;
  if (isOut(undoneBy(project, before, after, at))) return true;
  const ends = thread.items.filter((item) => item.kind === "turn-end");
  const end = ends.find(({ turnId }) => entryOf(thread.turns, turnId)?.steps.includes(after));
  const place = end && turnPlace(project, thread, end.turnId, end.at);
  return place?.place === "undone" && isOut(place);
}

/** How many faults a reply has added to the board and left there; below zero where it took some away. */
export function addedFaults([before, after]: BeforeAfter, others = 0): number {
  const all = after - before;
  const own = all - others;
  // What others have mended meanwhile may be what the reply had added.
  return own > 0 ? Math.max(0, Math.min(own, all)) : own;
}

/** Whether the board had as many faults ever since a reply, by what the chat's later ones found. */
export function keptFaults({ items, designTurns }: ThreadState, turnId: string, kind: "drc" | "open"): boolean {
  const left = entryOf(designTurns, turnId)?.[kind]?.[1] ?? 0;
  const turns = items.flatMap((item) => (item.kind === "turn-end" ? item.turnId : []));
  const later = turns.slice(turns.indexOf(turnId) + 1).flatMap((id) => entryOf(designTurns, id)?.[kind] ?? []);
  return later.every((count) => count >= left);
}

/**
 * Whether the board had no connection left to make at the end of a reply since an edit, or of its own; `edit.inDraft`:
 * the board with the chat's staged changes.
 */
export function routedSince(project: ProjectState, thread: ThreadState, edit: ThreadItemOf<"swap">): boolean {
  return thread.items.slice(thread.items.indexOf(edit)).some((item) => {
    const counts = item.kind === "turn-end" && entryOf(thread.designTurns, item.turnId);
    if (!counts || counts.stale || counts.open?.[1] !== 0) return false;
    const isStaged = counts.wasStaged || changesOf(counts).staged > 0;
    return isStaged === edit.inDraft && turnPlace(project, thread, item.turnId, item.at)?.place !== "undone";
  });
}

/** The turns whose changes went in with one approval, whose Undo takes them all back. */
export function approvedTurns({ items, designTurns }: ThreadState, approval: ThreadItemOf<"draft">): string[] {
  const earlier = items.slice(0, items.indexOf(approval));
  const since = earlier.slice(earlier.findLastIndex(({ kind }) => kind === "draft") + 1);
  const turns = since.flatMap((item) => (item.kind === "turn-end" ? item.turnId : []));
  return turns.filter((turnId) => entryOf(designTurns, turnId)?.approved);
}

/** What a turn did beside the design, which stays when its design changes are undone. */
export interface Beside {
  /** It changed the Brief, the layout plan or the simulation setups. */
  documents: boolean;
  /** Files of the project that the agent wrote and the design's history does not hold. */
  files: readonly string[];
}

/** The design's own files; the workbench's follow the documents. */
const HELD = /\.kicad_\w+$|\.ste?p$|(?:^|\/)(?:sym|fp)-lib-table$|^\.gavrovesk\//i;

export function besideDesign({ root }: ProjectState, thread: ThreadState, turnId: string): Beside {
  const { items, briefTurns, layoutTurns, simTurns } = thread;
  const end = items.findIndex((item) => item.kind === "turn-end" && item.turnId === turnId);
  const start = items.findLastIndex((item, i) => item.kind === "turn-end" && i < end);
  const written = items.slice(start + 1, end).flatMap((item) => {
    const file = item.kind === "tool" && item.state === "ok" ? editedFile(item)?.replaceAll("\\", "/") : undefined;
    return file === undefined ? [] : (pathIn(root.replaceAll("\\", "/"), file) ?? []);
  });
  return {
    documents: [briefTurns, layoutTurns, simTurns].some((turns) => entryOf(turns, turnId)?.undone === false),
    files: [...new Set(written)].filter((file) => !HELD.test(file)),
  };
}

/** A file's path in a folder, null outside it; agents give it whole or from there on. */
function pathIn(folder: string, file: string): string | null {
  if (file.startsWith(`${folder}/`)) return file.slice(folder.length + 1);
  return /^(?:\/|~|[a-z]:|\.\.\/)/i.test(file) ? null : file.replace(/^\.\//, "");
}

/** What is said of a turn whose design changes were undone: the rest of its work is told apart. */
export function undoneText(undone: { part?: true }, { documents, files }: Beside): string {
  const word = revertedWord(undone);
  const stays = files.length > 0 && (files.length === 1 ? `${files[0]} stays` : `${files.length} other files stay`);
  return [documents || stays ? `Design ${word.toLowerCase()}` : word, stays].filter(Boolean).join(", ");
}

export type TurnEnding =
  /** `resets` is the agent's own wording of the time, where `resetsAt` is not known; `said` all that it said. */
  | { kind: "limit"; resetsAt: number | null; resets: string | null; window: string | null; said: string | null }
  | { kind: "completed" | "restart" | "stopped" }
  | { kind: "failed"; error: string };

/** How a turn ended, in a word. */
export const ENDING_TAGS: Record<TurnEnding["kind"], string> = {
  limit: "Usage limit",
  stopped: "Stopped",
  restart: "Interrupted",
  failed: "Failed",
  completed: "Open tasks",
};

export function turnEnding({ status, error, limit }: ThreadItemOf<"turn-end">): TurnEnding {
  const limited = (known: number | null, window: string | null): TurnEnding => {
    const seconds = /usage limit reached\|(\d{9,})/i.exec(error ?? "")?.[1];
    const resetsAt = known ?? (seconds ? Number(seconds) * 1000 : null);
    return {
      kind: "limit",
      resetsAt,
      resets: resetsAt === null ? resetText(error) : null,
      window,
      said: error || null,
    };
  };
  if (limit) return limited(limit.resetsAt, limit.window);
  if (status === "completed") return { kind: "completed" };
  if (status === "interrupted") return { kind: error === HUB_RESTARTED ? "restart" : "stopped" };
  return error && isLimitText(error) ? limited(null, null) : { kind: "failed", error: error || "failed" };
}

/** The time that a limit message quotes: "5pm" of "… · resets at 5pm." */
export function resetText(text: string | null | undefined): string | null {
  const quoted = /\bresets?\s+(?:at\s+)?([^·|\n]*)/i.exec(text ?? "")?.[1] ?? "";
  return oneLine(quoted).replace(/[. ]+$/, "") || null;
}

/** Until when the usage limit lasts, else what the agent said of it: “… try again in 3 days”, after a link or two. */
export function limitText({ resetsAt, resets, said }: Extract<TurnEnding, { kind: "limit" }>, now: number): string {
  if (resetsAt !== null) return `${resetsAt <= now ? "reset" : "resets"} ${timeText(resetsAt, now)}`;
  return resets ? `resets ${resets}` : clipLine(said ?? "", 240).replace(/\.$/, "");
}

export interface ResumeState {
  /** The chat's last turn. */
  turnId: string;
  ending: TurnEnding;
  /** When it ended; of a turn that the hub's end broke off, when it was last heard of. */
  at: number;
  /** The person's message that the work answers. */
  request: string | null;
  done: TodoItem[];
  /** In progress, then pending. */
  open: TodoItem[];
  /** The design steps in which that turn wrote something, and their files; none once it is undone. */
  steps: number;
  files: string[];
  undone: keyof typeof UNDONE | null;
  /** The files of the chat's pending changes. */
  draft: string[];
  /** How many Brief items the turn changed. */
  brief: number;
}

const UNDONE = {
  wholly: "undone: the design is as it was before it",
  /** And the design was edited since. */
  edited: "undone",
  partly: "undone in part",
};

function undoneNow(
  project: ProjectState,
  thread: ThreadState,
  { turnId, at }: ThreadItemOf<"turn-end">,
): ResumeState["undone"] {
  const place = turnPlace(project, thread, turnId, at);
  if (place?.place !== "undone") return null;
  if (place.part) return "partly";
  return project.tree === entryOf(thread.turns, turnId)?.baseTree ? "wholly" : "edited";
}

const RESUME_HEAD = "Resume the work";

/** The label of the message that has the agent make refused changes again. */
export const REDO_LABEL = "Redo";

/**
 * False for a message that only has the agent go on with the request before. One to resume is known by its text: the
 * person may have edited it, and then it has no label.
 */
export const isRequest = ({ role, text, label }: ThreadItemOf<"message">): boolean =>
  role === "user" && label !== REDO_LABEL && !text.startsWith(RESUME_HEAD);

/** Null while a turn runs, and before the first has ended. */
export function resumeState(thread: ThreadState, project?: ProjectState | null): ResumeState | null {
  const { items, todos } = thread;
  const end = thread.runningTurn ? undefined : items.findLast((item) => item.kind === "turn-end");
  if (!end) return null;
  const { turnId, at, heardAt = at } = end;

  const requestBefore = (item: ThreadItem) =>
    items
      .slice(0, items.lastIndexOf(item))
      .filter((said) => said.kind === "message")
      .findLast(isRequest);
  const own = requestBefore(end);
  // A list that is left from an earlier turn belongs to that turn's request, and not to a new one that was stopped.
  const listEnd = todos && items.findLast((item) => item.kind === "turn-end" && item.turnId === todos.turnId);
  const listRequest = requestBefore(listEnd ?? end);
  const isLeft = todos?.items.some((todo) => todo.status !== "completed");
  const counts = todos && (todos.turnId === turnId || (isLeft && (end.status === "completed" || listRequest === own)));
  const having = (status: string) => (counts ? todos.items.filter((todo) => todo.status === status) : []);
  const request = counts ? listRequest : own;

  const undone = project ? undoneNow(project, thread, end) : null;
  return {
    turnId,
    ending: turnEnding(end),
    at: heardAt,
    request: request?.text ?? null,
    done: having("completed"),
    open: [...having("in_progress"), ...having("pending")],
    steps: undone ? 0 : ownSteps(thread, turnId).length,
    files: undone ? [] : filesOfTurn(thread, turnId),
    undone,
    draft: [...(thread.draft?.files.map((file) => file.path) ?? []), ...(thread.draft?.beside ?? [])],
    brief: Object.keys(entryOf(thread.briefTurns, turnId)?.items ?? {}).length,
  };
}

const ENDING_WORDS = { limit: "the usage limit was reached", stopped: "it was stopped", restart: "Vesk restarted" };

/** The message with which the agent takes the work up again. */
export function resumePrompt({ ending, request, done, open, steps, files, undone, draft }: ResumeState): string {
  const list = (head: string, todos: TodoItem[]) =>
    todos.length > 0 && `${head}: ${joinList(todos.map((todo) => todo.text))}.`;
  const having = (status: string) => open.filter((todo) => todo.status === status);
  const lines = [
    RESUME_HEAD + whyText(ending),
    request && `Request: ${clip(oneLine(request), 500)}`,
    list(undone ? "Done before the undo" : "Done", done),
    list("In progress", having("in_progress")),
    list("Open", having("pending")),
    recordedText(steps, files),
    undone && `That turn’s design changes were ${UNDONE[undone]}.`,
    draft.length > 0 && `Pending changes: ${draft.join(", ")}.`,
    `Check the design as it is now, then continue${open.length > 0 ? " with the open tasks" : ""}.`,
  ];
  return lines.filter(Boolean).join("\n");
}

function whyText(ending: TurnEnding): string {
  if (ending.kind === "completed") return ": the open tasks.";
  const why = ending.kind === "failed" ? `it failed (${clip(oneLine(ending.error), 200)})` : ENDING_WORDS[ending.kind];
  return ` that stopped: ${why}.`;
}

export function joinList(texts: readonly string[], limit = 20): string {
  const rest = texts.length - limit;
  return [...texts.slice(0, limit), ...(rest > 0 ? [`and ${rest} more`] : [])].join("; ");
}

const STALLED_MS = 120_000;

/** `heardAt` is 0 for a chat that was never heard from. A tool that runs may be silent as long as it likes. */
export function stallState(thread: ThreadState, heardAt: number, now: number): { quiet: number; stalled: boolean } {
  const quiet = Math.max(0, now - Math.max(onClock(thread.updatedAt), heardAt));
  const stalled = quiet >= STALLED_MS && !thread.items.some((item) => item.kind === "tool" && item.state === "running");
  return { quiet, stalled };
}

export function todoCounts(todos: readonly TodoItem[]): { done: number; total: number; current: TodoItem | null } {
  return {
    done: todos.filter((todo) => todo.status === "completed").length,
    total: todos.length,
    current: todos.find((todo) => todo.status === "in_progress") ?? null,
  };
}
