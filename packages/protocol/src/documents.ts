// How the state follows a project's documents (the Brief, the layout plan, the simulation setups), its panel builds and
// order files; and whether what a chat turn did to the design still stands.
import { Copies } from "./copies.js";
import {
  type Change,
  foundNothing,
  type Held,
  lackingIn,
  overKicad,
  restoresInEffect,
  SOME,
  type Standing,
  sinceSecond,
  type TakenOut,
  type Tale,
  TOLD_APART,
  taleOf,
} from "./documents/standing.js";
import type { ChangeOp, DocChange, DocSource, FabOutput, HubEvent } from "./events.js";
import {
  type BriefCard,
  type ById,
  type DocTurn,
  entryOf,
  type FabBuild,
  type HubState,
  type LayoutCard,
  noBrief,
  noLayout,
  noSim,
  type OverKicad,
  ownFiles,
  type PartApart,
  type ProjectApply,
  type ProjectOutside,
  type ProjectState,
  type ProjectSwap,
  type RemovedSetup,
  type RestoreRecord,
  type SimCard,
  type Step,
  type ThreadItem,
  type ThreadItemOf,
  type ThreadState,
  type TurnChange,
  type TurnRecord,
  updateProject,
  updateThread,
} from "./state.js";
import { plural } from "./text.js";

export { overKicad, restoresInEffect, TOLD_APART } from "./documents/standing.js";

/** Revisions that a card keeps, and changes that each of them tells. */
const MAX_LOG = 100;
const MAX_LABELS = 40;
/** Removed setups that can be brought back: each keeps its results on the disk. */
const MAX_REMOVED = 20;

interface Cards {
  brief: BriefCard;
  layout: LayoutCard;
  sim: SimCard;
}

/** What tells the documents apart. */
const DOCUMENTS: {
  readonly [Kind in keyof Cards]: {
    start: (at: number) => Cards[Kind];
    turns: "briefTurns" | "layoutTurns" | "simTurns";
    words: (change: DocChange) => string;
    /** Sources of revisions that the hub did not write itself. */
    foreign: readonly DocSource[];
  };
} = {
  brief: { start: noBrief, turns: "briefTurns", words: changeWords, foreign: ["outside", "migrate"] },
  layout: { start: noLayout, turns: "layoutTurns", words: layoutChangeWords, foreign: ["outside"] },
  sim: { start: noSim, turns: "simTurns", words: simWords, foreign: ["outside"] },
};

export function foldBrief(state: HubState, event: HubEvent<"BriefChanged">, copies = new Copies()): HubState {
  return foldRevision(state, event, "brief", { counts: event.counts }, copies);
}

export function foldLayout(state: HubState, event: HubEvent<"LayoutChanged">, copies = new Copies()): HubState {
  return foldRevision(state, event, "layout", { summary: event.summary }, copies);
}

export function foldSim(state: HubState, event: HubEvent<"SimChanged">, copies = new Copies()): HubState {
  const removed = removedAfter(entryOf(state.projects, event.projectId)?.sim?.removed, event);
  return foldRevision(state, event, "sim", { removed }, copies);
}

function removedAfter(
  known: readonly RemovedSetup[] = [],
  { changes, before, at, by }: HubEvent<"SimChanged">,
): readonly RemovedSetup[] {
  const removed = changes.flatMap(({ id, op, label: name }) =>
    op === "removed" && before ? { id, name, before, at, by } : [],
  );
  const others = known.filter(({ id }) => changes.every((change) => change.id !== id));
  return [...others, ...removed].slice(-MAX_REMOVED);
}

/** Changes a document's card; its first event makes the card. */
export function updateCard<Kind extends keyof Cards>(
  state: HubState,
  event: { projectId: string; at: number },
  kind: Kind,
  change: (card: Cards[Kind]) => Cards[Kind],
  copies = new Copies(),
): HubState {
  return updateProject(
    state,
    event.projectId,
    (project) => {
      const card = (project[kind] as Cards[Kind] | undefined) ?? DOCUMENTS[kind].start(event.at);
      return { ...project, [kind]: change(card) };
    },
    copies,
  );
}

type Revision = HubEvent<"BriefChanged" | "LayoutChanged" | "SimChanged">;

function foldRevision<Kind extends keyof Cards>(
  state: HubState,
  event: Revision,
  kind: Kind,
  progress: Partial<Cards[Kind]>,
  copies: Copies,
): HubState {
  const { words, foreign, turns } = DOCUMENTS[kind];
  const { rev, at, by, threadId, source, before, after, changes } = event;
  const ours = !foreign.includes(source);
  const found = source === "outside" && before !== null && changes.length > 0;
  const told = changes.slice(0, MAX_LABELS);
  const entry = {
    ...{ rev, at, by, threadId, source, after, labels: told.map(words) },
    ...(event.undo?.redo && { redo: true as const }),
    ...(kind === "brief" && { items: told.map(({ label }) => label) }),
  };
  // What came from an older brief.md is recorded together with the change that follows.
  const log = entryOf(state.projects, event.projectId)?.[kind]?.log ?? [];
  const since = log.findLast((earlier) => earlier.source !== "migrate")?.at ?? 0;
  const next = updateCard(
    state,
    event,
    kind,
    (card) => ({
      ...card,
      ...progress,
      rev,
      head: after ?? card.head,
      at,
      invalid: null,
      mdEdited: ours ? null : card.mdEdited,
      outside: found ? { rev, before, at } : ours ? null : card.outside,
      log: [...card.log, entry].slice(-MAX_LOG),
    }),
    copies,
  );

  const inTurn = (
    turn: { threadId: string; turnId: string },
    change: (known: DocTurn | undefined) => DocTurn | undefined,
  ) =>
    updateThread(
      next,
      turn.threadId,
      at,
      (thread) => {
        const changed = change(entryOf(thread[turns], turn.turnId));
        return changed ? { ...thread, [turns]: copies.with(thread[turns], turn.turnId, changed) } : thread;
      },
      copies,
    );

  const turn = threadId && event.turnId ? { threadId, turnId: event.turnId } : null;
  if (source === "edit" && turn)
    return withCallMade(
      inTurn(turn, (known) => editedTurn(known, event, since)),
      event,
      copies,
    );
  if (source === "undo" && event.undo) {
    const undone = !event.undo.redo;
    return placeTurns(
      inTurn(event.undo, (known) => known && { ...known, undone }),
      event,
      turns,
      copies,
    );
  }
  if (source === "accept" && turn && kind === "brief")
    return inTurn(turn, (known) => known && { ...known, accepted: true });
  return placeTurns(next, event, turns, copies);
}

/** The turn may have been cut off before this was told, which took the call for one that did nothing. */
function withCallMade(state: HubState, { threadId, turnId, toolId, at }: Revision, copies: Copies): HubState {
  if (threadId === null || toolId === undefined) return state;
  return updateThread(
    state,
    threadId,
    at,
    (thread) => {
      const timeline = copies.timeline(thread.items);
      if (thread.runningTurn === turnId) timeline.toolMade(toolId);
      else timeline.endTools(toolId, true);
      return { ...thread, items: timeline.items };
    },
    copies,
  );
}

/** That is no news from those chats. */
function placeTurns(
  state: HubState,
  { turns: places = [] }: Revision,
  kind: (typeof DOCUMENTS)[keyof Cards]["turns"],
  copies: Copies,
): HubState {
  let { threads } = state;
  for (const { threadId, turnId, ...place } of places) {
    const thread = entryOf(threads, threadId);
    const turn = entryOf(thread?.[kind], turnId);
    if (!thread || !turn) continue;
    const { part: _, ...known } = turn;
    const changed = copies.with(thread[kind], turnId, { ...known, ...place });
    threads = copies.with(threads, threadId, { ...thread, [kind]: changed });
  }
  return threads === state.threads ? state : { ...state, threads };
}

function editedTurn(known: DocTurn | undefined, event: Revision, since: number): DocTurn {
  const turn = known ?? { items: {}, undone: false, accepted: false };
  const items = mergeChanges(turn.items, event.changes, event.before, event.after, since);
  if (event.type !== "BriefChanged") return { ...turn, items };
  const touched = new Set(event.changes.map((change) => change.id));
  const questions = [...(turn.questions ?? []).filter((id) => !touched.has(id)), ...(event.personQuestions ?? [])];
  return questions.length > 0 || turn.questions ? { ...turn, items, questions } : { ...turn, items };
}

/**
 * Adds one more revision to what a turn changed in a document, so that each item tells its way from before the turn's
 * first change to after its latest.
 */
export function mergeChanges(
  items: ById<TurnChange>,
  changes: readonly DocChange[],
  before: string | null,
  after: string | null,
  since = 0,
): ById<TurnChange> {
  const merged = new Map(Object.entries(items));
  for (const { kind, id, op, label } of changes) {
    const key = `${kind}:${id}`;
    const had = merged.get(key);
    if (!had) merged.set(key, { kind, id, op, label, from: before, to: after, since });
    else if (had.op === "added" && op === "removed") merged.delete(key);
    else {
      const now = { op: mergedOp(had.op, op), label: op === "removed" ? had.label : label, to: after, since };
      merged.set(key, { ...had, ...now });
    }
  }
  return Object.fromEntries(merged);
}

function mergedOp(had: ChangeOp, op: ChangeOp): ChangeOp {
  if (had === "added" && op === "changed") return "added";
  if (had === "removed" && op === "added") return "changed";
  return op;
}

/** The statuses that aren't what somebody did, as who did it follows the words: "Q-1 open by the person". */
const STATUS_WORDS = new Map([
  // As the Brief shows it: the person dismissed it, or another took its place.
  ["superseded", "dropped"],
  ["proposed", "back to proposed"],
  ["candidate", "back to candidate"],
  ["open", "opened again"],
]);

/** A change to the Brief in words: "REQ-2 added", "DEC-1 accepted", "REQ-1 edited, back to proposed". */
export function changeWords({ id, op, status, edited }: DocChange): string {
  const now = status && (STATUS_WORDS.get(status) ?? status);
  const verbs = op === "changed" ? [(edited || !now) && "edited", now] : [op];
  return `${id === "summary" ? "Summary" : id} ${verbs.filter(Boolean).join(", ")}`;
}

export function layoutChangeWords({ id, op, waives }: DocChange): string {
  if (waives) return `${waives} ${op === "added" ? "waived" : `waiver ${op === "changed" ? "edited" : op}`}`;
  return `${id} ${op === "changed" ? "edited" : op}`;
}

export function simWords({ id, label, op }: DocChange): string {
  return `${id} ${label} ${op}`;
}

/** Shows panel builds and order files in the chats, once the project's own panel record is up to date. */
export function foldFabCard(
  state: HubState,
  event: HubEvent<"PanelBuilt" | "PanelSaved" | "FabOutputsWritten">,
  copies = new Copies(),
): HubState {
  if (event.type === "PanelSaved") return savePanelCards(state, event, copies);
  if (!event.threadId) return state;
  const savedPanel = entryOf(state.projects, event.projectId)?.panel?.saved;
  return updateThread(
    state,
    event.threadId,
    event.at,
    (thread) => {
      const timeline = copies.timeline(thread.items);
      const { items } = timeline;
      const addCard = (build: FabBuild | null, outputs: FabOutput[]) => {
        const saved = build && build.id === savedPanel ? [] : null;
        timeline.add({ kind: "fab", id: `fab-${event.seq}`, build, saved, outputs, at: event.at });
      };

      if (event.type === "PanelBuilt") {
        const build = panelBuild(event);
        const last = items.at(-1);
        if (last?.kind === "fab" && last.build?.id === build.id) items[items.length - 1] = { ...last, build };
        else addCard(build, []);
      } else {
        const output = fabOutput(event);
        const buildId = event.target === "panel" ? (event.buildId ?? null) : null;
        const joins = event.target === "board" || buildId !== null;
        const place = joins ? timeline.findLast("fab", (card) => (card.build?.id ?? null) === buildId) : -1;
        const card = items[place];
        if (card?.kind === "fab") {
          const others = card.outputs.filter((old) => old.target !== output.target || old.folder !== output.folder);
          items[place] = { ...card, outputs: [...others, output] };
        } else addCard(buildId === null ? null : unseenBuild(buildId), [output]);
      }
      return { ...thread, items };
    },
    copies,
  );
}

/** A saved panel marks its build's cards in all chats of the project. That is no news from those chats. */
function savePanelCards(state: HubState, event: HubEvent<"PanelSaved">, copies: Copies): HubState {
  let { threads } = state;
  for (const thread of Object.values(threads)) {
    if (thread.projectId !== event.projectId) continue;
    if (!thread.items.some((item) => item.kind === "fab" && item.build?.id === event.buildId)) continue;
    const timeline = copies.timeline(thread.items);
    timeline.change("fab", (card) => (card.build?.id === event.buildId ? { ...card, saved: event.files } : card));
    threads = copies.with(threads, thread.id, { ...thread, items: timeline.items });
  }
  return threads === state.threads ? state : { ...state, threads };
}

const panelBuild = (event: HubEvent<"PanelBuilt">): FabBuild => ({
  id: event.buildId,
  ok: event.ok,
  boards: event.boards,
  width: event.width ?? null,
  height: event.height ?? null,
  errors: event.errors,
  warnings: event.warnings,
  infos: event.infos ?? null,
  preview: event.preview ?? event.ok,
});

/** The build of order files whose making this chat did not see. */
const unseenBuild = (id: string): FabBuild => ({
  id,
  ok: true,
  boards: null,
  width: null,
  height: null,
  errors: null,
  warnings: null,
  infos: null,
  preview: true,
});

const fabOutput = ({
  target,
  folder,
  files,
  preview,
  errors,
  warnings,
  infos,
}: HubEvent<"FabOutputsWritten">): FabOutput => ({
  target,
  folder,
  files,
  preview,
  errors: errors ?? null,
  warnings: warnings ?? null,
  infos: infos ?? null,
});

/** The version that a Redo goes back to, and the one that it takes out. */
export interface Redo {
  commit: string;
  after: string | null;
  /** What it takes back removed more than the one change, and all of that comes back. */
  more?: true;
}

/** Where a restore has left board and schematic apart, and they still are; `after` is the version that it led to. */
export const leftApart = ({ apart }: ProjectState, after: string | null | undefined): readonly PartApart[] =>
  apart?.find((left) => left.after === after)?.parts ?? [];

export interface Undone extends Pick<TurnPlace, "redo" | "part"> {
  /** By KiCad's save, and not by a restore that could be taken back. */
  gone?: true;
}

/**
 * Whether the change from `before` to `after` was taken out of the design, by its Undo, with all since an
 * older version or by KiCad's save.
 * @param at when it was made
 */
export function undoneBy(project: ProjectState, before: string, after: string, at = 0): Undone | null {
  if (overKicad(project, after)?.gone) return { redo: null, gone: true };
  const change = changeFrom(project, before, after, at);
  const { held, out } = standing(project, change);
  return out.length > 0 ? { redo: redoOf(project, out, change), ...(held !== 0n && { part: true }) } : null;
}

/** Staged changes that were approved. */
export type Approval = Pick<ThreadItemOf<"draft">, "before" | "step" | "files" | "at">;

export const approvalsOf = (threads: readonly ThreadState[]): ThreadItemOf<"draft">[] =>
  threads.flatMap(
    ({ items }) =>
      items.filter(
        (item) => item.kind === "draft" && item.outcome === "approved" && item.already === undefined,
      ) as ThreadItemOf<"draft">[],
  );

/** The restore or approval that was written over files which KiCad had open. */
export const madeOver = (
  { restores }: ProjectState,
  threads: readonly ThreadState[],
  { after }: Pick<OverKicad, "after">,
): RestoreRecord | ThreadItemOf<"draft"> | undefined =>
  restores.find((restore) => restore.after === after) ?? approvalsOf(threads).find(({ step }) => step === after);

/** Whether it was undone since. What KiCad has open of it isn't followed any more then. */
export function isOverUndone(
  project: ProjectState,
  { before, after }: Pick<OverKicad, "before" | "after">,
  made: { at: number } | undefined,
): boolean {
  const undone = undoneBy(project, before, after, made && made.at + 1);
  return undone !== null && !undone.gone;
}

/** The files that KiCad has open as they were before a change: its next save there would take that back. */
export const behindInKicad = (project: ProjectState, threads: readonly ThreadState[]): string[] =>
  (project.overKicad ?? []).flatMap((change) =>
    change.open.length > 0 && !isOverUndone(project, change, madeOver(project, threads, change)) ? change.open : [],
  );

/** The files in which KiCad's save took back an approval that is in the design, or what had brought it back there. */
export const lostFiles = (project: ProjectState, approval: Approval): string[] =>
  lossesOf(project, approval, ({ lost }) => lost);

/** Those of them in which nobody has made it anew. */
export const lackingFiles = (project: ProjectState, approval: Approval): string[] =>
  lossesOf(project, approval, lackingIn);

function lossesOf(
  project: ProjectState,
  { before, step, files, at }: Approval,
  pathsIn: (over: OverKicad) => readonly string[],
): string[] {
  if (!before || !step || !project.overKicad?.length) return [];
  const { after } = taleOf(project, changeFrom(project, before, step, at));
  const back = restoresInEffect(project).filter((_, place) => (after(place + 1) & ~after(place)) !== 0n);
  const lost = new Set(
    [step, ...back.map((restore) => restore.after)].flatMap((version) => {
      const over = overKicad(project, version);
      return over ? pathsIn(over) : [];
    }),
  );
  return files.map(({ path }) => path).filter((path) => lost.has(path));
}

function changeFrom({ outside = [] }: ProjectState, before: string, after: string, at: number): Change {
  const versions = new Map([
    [after, 3n],
    [before, 0n],
  ]);
  // A chat's versions may have a save, too, from before it was told.
  const saved = outside.find((save) => save.after === after)?.tree;
  if (saved) versions.set(saved, 3n);
  return {
    before,
    after,
    at,
    versions,
    since: sinceSecond(at, 3n),
    inFiles: SOME,
    inStep: (version) => (version === after ? 3n : 0n),
  };
}

/** What an Undo or a Redo is about. */
export interface Origin {
  /** The earlier restore that it takes back. */
  earlier: RestoreRecord | undefined;
  /** What the first of such a row of restores took out of the design. */
  made: Made | undefined;
}

export interface Made {
  at: number;
  /** What was done outside the chats. */
  change?: ProjectApply | ProjectOutside | ProjectSwap;
}

export interface Origins {
  get(restore: RestoreRecord): Origin | undefined;
  /** Of all that is known to have changed the design, but for restores. */
  tales(): readonly Tale[];
}

export function originsOf(project: ProjectState, threads: ById<ThreadState>): Origins {
  const origins = new Map<RestoreRecord, Origin>();
  const byVersions = new Map<string, RestoreRecord>();
  for (const restore of project.restores) {
    const { to, undid, before, after } = restore;
    const earlier = undid === undefined ? undefined : byVersions.get(`${to} ${undid}`);
    const made = earlier ? origins.get(earlier)!.made : madeFirst(project, threads, restore);
    origins.set(restore, { earlier, made });
    byVersions.set(`${before} ${after}`, restore);
  }
  let tales: readonly Tale[] | undefined;
  return {
    get: (restore) => origins.get(restore),
    tales: () => (tales ??= changesOf(project, threads).map((change) => taleOf(project, change))),
  };
}

function changesOf(project: ProjectState, threads: ById<ThreadState>): Change[] {
  const { id, applies = [], swaps = [], outside = [] } = project;
  const byChats = Object.values(threads)
    .filter(({ projectId }) => projectId === id)
    .flatMap((chat) =>
      chat.items.flatMap((item): (Change | null)[] => {
        if (item.kind === "turn-end") return [changeOfTurn(chat, item.turnId, item.at)];
        return item.kind === "draft" && item.before && item.step
          ? [changeFrom(project, item.before, item.step, item.at)]
          : [];
      }),
    );
  const others = [...applies, ...swaps, ...outside].map(
    ({ before, after, at }) => before && after && changeFrom(project, before, after, at),
  );
  return [...byChats, ...others].filter((change) => typeof change === "object" && change !== null);
}

/** The changes that a restore took out of the design, or brought back, by the versions before and after them. */
export const changesMovedBy = (
  project: ProjectState,
  threads: ById<ThreadState>,
  restore: RestoreRecord,
): Pick<Change, "before" | "after">[] =>
  changesOf(project, threads).filter((change) => taleOf(project, change).isLeft(restore) !== null);

/** How a change has fared in the design. */
export interface Course extends Pick<Change, "before" | "after" | "at"> {
  /**
   * What of one of its steps the design held in a file after so many restores; null where that can't be told.
   * @param isIt tells the file by its name in the log
   */
  held(count: number, version: string, isIt: (file: string) => boolean): HeldPart | null;
  /** Whether the design held any of it after so many restores. */
  isIn(count: number): boolean;
  /** Whether the design held another part of it after so many restores than after others. */
  hasMoved(one: number, other: number): boolean;
  /** Whether it lacked a part after the others that it held after the first. */
  hasLost(one: number, other: number): boolean;
  /** The same with other names for the items that some restores left alone. */
  named(items: ReadonlyMap<RestoreRecord, readonly string[]>): Course;
}

export interface HeldPart {
  isIn: boolean;
  /** The items, by their names, for which it is the other way round. */
  but: readonly string[];
}

/**
 * How all changes have fared.
 * @param undoing what is about to be taken back: it counts as one more restore
 */
export function coursesOf(
  project: ProjectState,
  threads: ById<ThreadState>,
  undoing: Pick<RestoreRecord, "to" | "undid">,
): Course[] {
  const unmade = {
    before: null,
    after: null,
    beforeTree: null,
    afterTree: null,
    threadId: null,
    files: [],
    undo: true,
  };
  const restores = [...project.restores, { ...unmade, ...undoing, at: Number.POSITIVE_INFINITY }];
  return changesOf(project, threads).map((change) => courseOf({ ...project, restores }, change));
}

function courseOf(project: ProjectState, change: Change): Course {
  const { after, names, itemsOf } = taleOf(project, change);
  return {
    before: change.before,
    after: change.after,
    at: change.at,
    held(count, version, isIt) {
      const [all, whole, parts] = [after(count), after(0), change.inStep(version, isIt)];
      const own = names.filter((name) => (whole & itemsOf([name], parts)) !== 0n);
      const there = own.filter((name) => (all & itemsOf([name], parts)) !== 0n);
      const rest = whole & parts;
      const isIn = rest === 0n ? own.length > 0 && there.length === own.length : (all & rest) !== 0n;
      if (isIn && (all & rest) !== rest) return null;
      return { isIn, but: own.filter((name) => there.includes(name) !== isIn) };
    },
    isIn: (count) => after(count) !== 0n,
    hasMoved: (one, other) => after(one) !== after(other),
    hasLost: (one, other) => (after(one) & ~after(other)) !== 0n,
    named(items) {
      const restores = project.restores.map((made) => (items.has(made) ? { ...made, items: items.get(made)! } : made));
      return courseOf({ ...project, restores }, change);
    },
  };
}

/** Whether nothing is left in the design of what a restore did: what it took out is back, or the other way round. */
export function isTakenBack(project: ProjectState, origins: Origins, restore: RestoreRecord): boolean {
  const { before, after, beforeTree, afterTree, to, undid, files, at } = restore;
  if (!before || !after) return false;
  if (overKicad(project, after)?.gone) return true;
  if (project.tree !== null && project.tree === beforeTree) return true;
  if (isIdle(project, restore)) return true;
  if (undid || files.every(({ path }) => TOLD_APART.test(path))) {
    const left = origins.tales().flatMap((tale) => tale.isLeft(restore) ?? []);
    if (left.length > 0) return !left.includes(true);
  }
  if (project.tree !== null && project.tree === afterTree) return false;
  if (!undid) return isWrittenBack(project, origins, restore);
  // Each Redo and the next Undo have versions of their own, but are about the one change that was made first.
  const { earlier, made } = origins.get(restore)!;
  return earlier ? !isTakenBack(project, origins, earlier) : undoneBy(project, to, undid, made?.at ?? at) === null;
}

/**
 * Whether the files of an older version of the whole design have all been changed back: by every restore since that
 * wrote one of them, but for those about what was made later still. The same version may have been put back again.
 */
function isWrittenBack(project: ProjectState, origins: Origins, restore: RestoreRecord): boolean {
  const restores = restoresInEffect(project);
  const all = restore.files.map(({ path }) => path).filter((path) => !TOLD_APART.test(path));
  if (all.length === 0) return isLedBack(project, restore);
  let left = new Set(all);
  const last = restores.findLastIndex(({ to, undid }) => !undid && to === restore.to);
  for (const later of restores.slice(last + 1)) {
    if ((origins.get(later)!.made?.at ?? 0) > restore.at) continue;
    const written = new Set(later.files.map(({ path }) => path));
    left = new Set(all.filter((path) => left.has(path) !== written.has(path)));
  }
  return left.size === 0;
}

/**
 * The same where a later restore may have written each of the files for another change: what
 * it took out is a change, too.
 */
function isLedBack(project: ProjectState, { to, before, beforeTree, afterTree, at }: RestoreRecord): boolean {
  const versions = new Map([[to, 0n]]);
  if (afterTree) versions.set(afterTree, 0n);
  for (const version of [before, beforeTree]) if (version) versions.set(version, 1n);
  const since = sinceSecond(at, 1n);
  return (
    standing(project, { before: to, after: before!, at, versions, since, inFiles: SOME, inStep: () => 0n }).out
      .length === 0
  );
}

/** What an Undo was the first to take out of the design. */
function madeFirst(
  project: ProjectState,
  threads: ById<ThreadState>,
  { to, undid, threadId }: RestoreRecord,
): Made | undefined {
  if (undid === undefined) return undefined;
  const chat = entryOf(threads, threadId ?? "");
  for (const item of chat?.items ?? []) {
    const turn = item.kind === "turn-end" ? entryOf(chat!.turns, item.turnId) : undefined;
    if (item.kind !== "turn-end" || turn?.base !== to || turn.steps.at(-1) !== undid) continue;
    return { at: item.at };
  }
  const approvals = chat?.items.filter((item) => item.kind === "draft") ?? [];
  const isIt = ({ before, after }: NonNullable<Made["change"]>) => before === to && after === undid;
  const change = project.applies?.find(isIt) ?? project.swaps?.find(isIt) ?? project.outside?.find(isIt);
  const made = change ?? approvals.find(({ before }) => before === to);
  return made && { at: made.at, ...(change && { change }) };
}

/** Only a restore changes it: whoever goes on with the design meanwhile does so with what it holds of the change. */
const standing = (project: ProjectState, change: Change): Standing => taleOf(project, change).now;

/**
 * What brings back the part that was taken out last.
 * @param mixed others changed the design while the change was made
 */
function redoOf(project: ProjectState, out: readonly TakenOut[], change: Change, mixed = false): Redo | null {
  for (const { by } of out.toReversed()) {
    const redo = redoOfOne(project, by, change, mixed);
    if (redo) return redo;
  }
  return null;
}

function redoOfOne(project: ProjectState, restore: RestoreRecord, change: Change, mixed: boolean): Redo | null {
  const { restores } = project;
  const { to, before, after, undid, beforeTree, afterTree } = restore;
  if (!before || !after) return null;
  if (isIdle(project, restore)) return null;
  if (foundNothing(restore)) {
    const isThere = ({ files }: RestoreRecord) => change.inFiles(files.map(({ path }) => path)) !== 0n;
    const since = restores.slice(restores.indexOf(restore) + 1);
    if (!uncovering(restores, restore).some(isThere) || since.some(({ undid }) => !undid)) return null;
  }
  const fromEnd = beforeTree ? beforeTree === change.afterTree : before === change.after;
  const toStart = to === change.before || afterTree === change.beforeTree;
  const more = !undid && (mixed || !fromEnd || !toStart);
  return { commit: before, after, ...(more && { more }) };
}

/** Whether to take a restore back had nothing to do in the design as it is, and would have nothing again. */
const isIdle = ({ restores, tree }: ProjectState, { before, after }: RestoreRecord): boolean =>
  restores.some((back) => foundNothing(back) && back.to === before && back.undid === after && back.afterTree === tree);

/**
 * The restores since an Undo that found nothing to do, after which there may be something: others had changed the same
 * since the change was made, and that may be undone now.
 */
function uncovering(restores: readonly RestoreRecord[], idle: RestoreRecord): RestoreRecord[] {
  const madeAt = (restore: RestoreRecord): number | undefined => {
    const { to, undid, undidAt } = restore;
    const before = restores.slice(0, restores.indexOf(restore));
    const earlier = before.find((one) => one.undid && one.before === to && one.after === undid);
    return earlier ? madeAt(earlier) : undidAt;
  };
  const from = madeAt(idle) ?? 0;
  // Versions are known to the second.
  const isBetween = (at = from) => at + 1000 > from && at <= idle.at;
  return restores.slice(restores.indexOf(idle) + 1).filter((later) => !later.undid || isBetween(madeAt(later)));
}

export function stepsOfTurn({ turns, steps }: ThreadState, turnId: string): Step[] {
  const commits = new Set(entryOf(turns, turnId)?.steps);
  return steps.filter(({ commit }) => commits.has(commit));
}

/** The files that a turn wrote, each once. */
export const filesOfTurn = (thread: ThreadState, turnId: string): string[] => ownFiles(stepsOfTurn(thread, turnId));

/** The steps of a turn in which its chat wrote something: others are what somebody else saved meanwhile. */
export const ownSteps = (thread: ThreadState, turnId: string): Step[] =>
  stepsOfTurn(thread, turnId).filter((step) => ownFiles([step]).length > 0);

/** What an agent is told of a turn that was cut off; null where that did nothing to the design. */
export function recordedText(steps: number, files: readonly string[]): string | null {
  const touched = files.length > 0 ? ` (${files.join(", ")})` : "";
  return steps > 0 ? `Recorded in that turn: ${plural(steps, "design step")}${touched}.` : null;
}

export interface TurnPlace {
  place: "in-place" | "undone";
  /** A part of it is in the design, as in the version from the middle of the turn that was restored. */
  part?: true;
  redo: Redo | null;
}

/**
 * Whether the design still holds what an ended turn did to it; null for a turn that recorded nothing. `endedAt` is the
 * time of its "turn-end" item.
 */
export function turnPlace(
  project: ProjectState,
  thread: ThreadState,
  turnId: string,
  endedAt: number,
): TurnPlace | null {
  const change = changeOfTurn(thread, turnId, endedAt);
  if (!change) return null;
  const { held, out } = standing(project, change);
  // The agent may have gone back itself.
  const isOver = (change.beforeTree && change.beforeTree === change.afterTree) || isSavedOver(project, change);
  if (out.length === 0) return { place: isOver ? "undone" : "in-place", redo: null };
  const mixed = stepsOfTurn(thread, turnId).some(({ others }) => others);
  return { place: "undone", redo: redoOf(project, out, change, mixed), ...(held !== 0n && { part: true }) };
}

/** Whether a save outside, by a KiCad that still had the design as it was before, has taken all of a change back. */
const isSavedOver = (project: ProjectState, { beforeTree, at }: Change): boolean =>
  (project.outside ?? []).some(
    (save) =>
      save.tree !== undefined &&
      save.tree === beforeTree &&
      save.at >= at &&
      !undoneBy(project, save.before, save.after, save.at),
  );

function changeOfTurn(thread: ThreadState, turnId: string, endedAt: number): Change | null {
  const turn = entryOf(thread.turns, turnId);
  const end = turn?.steps.at(-1);
  const steps = stepsOfTurn(thread, turnId);
  if (!turn?.base || !end || ownFiles(steps).length === 0) return null;
  return {
    before: turn.base,
    after: end,
    at: endedAt,
    beforeTree: turn.baseTree,
    afterTree: steps.find(({ commit }) => commit === end)?.tree,
    ...heldByVersion(turn, steps),
  };
}

/** Whose changes went out of the design, or came back into it: chats', and the person's own. */
export interface Moved {
  chats: ThreadState[];
  person: boolean;
}

/** How much of a change is in the design: none, some or all of it. */
const heldOf = (undone: Pick<Undone, "part"> | null): number => (undone === null ? 2 : undone.part ? 1 : 0);

export function movedBy(
  project: ProjectState,
  chats: readonly ThreadState[],
  restore: RestoreRecord,
): { out: Moved; back: Moved } {
  const around = aroundRestore(project, restore);
  const inDesign = (then: ProjectState, chat: ThreadState, item: ThreadItem): number => {
    const reply = item.kind === "turn-end" ? turnPlace(then, chat, item.turnId, item.at) : null;
    const approved = item.kind === "draft" && item.before && item.step ? item : null;
    if (approved) return heldOf(undoneBy(then, approved.before!, approved.step!, approved.at));
    return heldOf(reply?.place === "undone" ? reply : null);
  };
  const isMade = ({ at }: { at: number }) => at <= restore.at;
  const { applies = [], swaps = [], outside = [] } = project;
  const persons = [...applies, ...swaps, ...outside].filter(isMade).flatMap(({ before, after, at }) => {
    const [was, is] = after ? around.map((then) => heldOf(undoneBy(then, before, after, at))) : [];
    return was === undefined ? [] : [is! - was];
  });
  const ofChats = chats.map((chat) => ({
    chat,
    steps: chat.items.filter(isMade).map((item) => inDesign(around[1], chat, item) - inDesign(around[0], chat, item)),
  }));
  const moved = (isSo: (step: number) => boolean): Moved => ({
    chats: ofChats.flatMap(({ chat, steps }) => (steps.some(isSo) ? chat : [])),
    person: persons.some(isSo),
  });
  return { out: moved((step) => step < 0), back: moved((step) => step > 0) };
}

/** The project just before a restore and just after it. */
function aroundRestore(project: ProjectState, restore: RestoreRecord): [before: ProjectState, after: ProjectState] {
  const place = project.restores.indexOf(restore);
  const until = (end: number) => ({ ...project, tree: null, restores: project.restores.slice(0, end) });
  return [until(place), until(place + 1)];
}

function heldByVersion(
  { base, baseTree }: TurnRecord,
  steps: readonly Step[],
): Pick<Change, "versions" | "since" | "inFiles" | "inStep"> {
  const versions = new Map<string, Held>();
  for (const version of [base, baseTree]) if (version) versions.set(version, 0n);
  const since: { at: number; held: Held }[] = [];
  const byFile = new Map<string, Held>();
  const byStep: { commit: string; file: string; part: Held }[] = [];
  let held = 0n;
  let next = 1n;
  for (const step of steps) {
    // What others did meanwhile is no part of the turn's work.
    for (const file of ownFiles([step])) {
      byFile.set(file, (byFile.get(file) ?? 0n) | next);
      byStep.push({ commit: step.commit, file, part: next });
      held |= next;
      next <<= 1n;
    }
    // An agent may go back to an earlier version itself, and on from there.
    held = versions.get(step.tree) ?? held;
    versions.set(step.tree, held).set(step.commit, held);
    since.push({ at: step.at ?? 0, held });
  }
  // What the agent took back itself is nothing that could be undone.
  const made = held;
  for (const [version, held] of versions) versions.set(version, held & made);
  for (const version of since) version.held &= made;
  const inFiles = (files: readonly string[]) => files.reduce((all, file) => all | (byFile.get(file) ?? 0n), 0n) & made;
  const inStep: Change["inStep"] = (version, isIt) =>
    byStep.reduce((all, { commit, file, part }) => (commit === version && isIt(file) ? all | part : all), 0n) & made;
  return { versions, since, inFiles, inStep };
}
