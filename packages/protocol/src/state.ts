// What the hub and every client know of projects and chats: the log's events folded, from `emptyState` on. A state is
// never changed in place, so whoever holds one holds a snapshot; `fold` builds the next, sharing what did not change.
// Look up ids that come from outside with `entryOf`: a plain index finds `constructor` in every map.
import { type BriefCounts, emptyCounts } from "./brief.js";
import type { Lag } from "./clock.js";
import { Copies } from "./copies.js";
import type {
  Author,
  BeforeAfter,
  ChangeOp,
  CommentAnchor,
  DocSource,
  DraftOutcome,
  EarlierTry,
  EventFields,
  FabOutput,
  FileChange,
  LeftApart,
  MessageContext,
  NewNames,
  NoticeTone,
  OverKicad,
  PartCheck,
  PcbStep,
  PointTarget,
  RfCard,
  Step,
  StepItems,
  SwapView,
  ThermalRun,
  ThreadAnchor,
  ThreadMode,
  TurnStatus,
  TurnUsage,
  UsageLimitHit,
} from "./events.js";
import type { LayoutSummary } from "./layout.js";
import { unique } from "./lists.js";
import type { TodoItem } from "./progress.js";
import type { SimRunSummary } from "./wire/sim.js";

export type {
  Author,
  BoardCheckCounts,
  CommentAnchor,
  FabOutput,
  FileChange,
  LeftApart,
  MessageContext,
  OthersFile,
  OverKicad,
  PartApart,
  PointTarget,
  Step,
  ThreadAnchor,
  ThreadMode,
  TurnUsage,
  UsageLimitHit,
} from "./events.js";

/** Records by id, in the order in which they came. */
export type ById<T> = Readonly<Record<string, T>>;

export interface HubState {
  /** The last event folded; 0 for none. */
  seq: number;
  /** Absent: the computer's clock was never set back. */
  lags?: readonly Lag[];
  projects: ById<ProjectState>;
  /** Every chat there ever was: they outlive their projects. */
  threads: ById<ThreadState>;
}

export interface ProjectState {
  id: string;
  name: string;
  /** The folder's absolute path. */
  root: string;
  /** Tells the folder from every other one, wherever it is moved on its disk. Absent: the disk doesn't say. */
  folder?: string;
  /** Where older versions have it in the person's repository, the latest first. */
  formerly?: readonly string[];
  checkpoints: readonly CheckpointRecord[];
  /** Every restore, Undo and Redo, and every approval that wrote only some of its files, oldest first. */
  restores: readonly RestoreRecord[];
  comments: readonly CommentRecord[];
  /** The design's git tree as last known. */
  tree: string | null;
  /** A version that has this tree, and the one before its last change, whoever made that. Null or absent: not known. */
  version?: string | null;
  previous?: string | null;
  /** The last failure to record the design's history, until it works again. */
  historyError: HistoryError | null;
  brief?: BriefCard;
  layout?: LayoutCard;
  sim?: SimCard;
  panel?: PanelRecord;
  /** The order files that were written last. */
  ordered?: { target: FabOutput["target"]; at: number };
  /** Done outside any chat. */
  swaps?: readonly ProjectSwap[];
  applies?: readonly ProjectApply[];
  /** The latest changes made outside Vesk. */
  outside?: readonly ProjectOutside[];
  /** When the last of those was made that are no longer among them. */
  outsideGone?: number;
  cutOff?: readonly ProjectCutOff[];
  overKicad?: readonly OverKicad[];
  /** What restores have left apart, and still is. */
  apart?: readonly LeftApart[];
  /**
   * What parts and nets were called anew, the latest times, when the schematic was saved so, and when the documents
   * followed; an older hub didn't keep that.
   */
  renumbered?: readonly (NewNames & { savedAt: number; at?: number })[];
}

export interface HistoryError {
  error: string;
  /** Null: the project's own history. */
  threadId: string | null;
  at: number;
}

export interface CheckpointRecord {
  id: string;
  name: string;
  commit: string;
  /** The design's. */
  tree?: string | null;
  at: number;
  /** Heads of the documents' histories at that time. */
  brief?: string | null;
  layout?: string | null;
}

export interface RestoreRecord {
  /** The version that the design was put back to. */
  to: string;
  /**
   * When that was recorded, to the second but not before a restore or a chat's step it has; only for the whole design.
   */
  toAt?: number;
  /** The design just before, and after; null when it could not be recorded. */
  before: string | null;
  after: string | null;
  files: readonly FileChange[];
  threadId: string | null;
  at: number;
  /** The trees of `before` and `after`, where known. */
  beforeTree: string | null;
  afterTree: string | null;
  /** An Undo; a Redo has `undid` alone, and what puts the whole design back has neither. */
  undo: boolean;
  /** For an Undo or Redo of one change: the version that the change had made, starting from `to`. */
  undid?: string;
  /** When that was recorded, to the second. */
  undidAt?: number;
  /** The files in which that change was left as it is. */
  kept?: readonly string[];
  /** What of it was left as it is in others. */
  items?: readonly string[];
  /** The same by uuids, with all that stayed along. */
  uuids?: readonly string[];
  /** The changes that had any of what was left, by the versions that they led to; without it, each of them may have. */
  leftOf?: readonly string[];
  /** Those of them that were left as they were. */
  unmoved?: readonly string[];
  /** Steps of changes that were about nothing but what such restores have left. */
  about?: readonly StepItems[];
  /** The parts whose fields, flags or nets it left on the board as others had drawn them. */
  followed?: readonly string[];
  /** What it brought back is in the design again, but under newer changes: no file was changed. */
  covered?: true;
  tried?: EarlierTry;
}

export interface CommentRecord {
  id: string;
  anchor: CommentAnchor;
  text: string;
  author: Author;
  at: number;
  /** The chat whose pending changes it is about. */
  draft: string | null;
  /** Null while open. */
  resolved: { by: Author; note: string | null; at: number; draft: string | null } | null;
}

export interface PanelRecord {
  /** The latest build. */
  build: string;
  /** The build that is saved as the project's panel. */
  saved: string | null;
  at: number;
}

export interface ProjectSwap {
  ref: string;
  /** All that were replaced with it, itself included. */
  refs?: readonly string[];
  /** What is new of its symbol and its value. */
  to: string;
  before: string;
  after?: string;
  files: readonly string[];
  at: number;
}

export interface ProjectApply {
  label: string;
  before: string;
  after?: string;
  files: readonly string[];
  at: number;
}

/** What was saved in KiCad or another program within a short time. */
export interface ProjectOutside {
  before: string;
  after: string;
  files: readonly string[];
  /** Of the first save. */
  at: number;
  /** Of the design after it. */
  tree?: string;
  /** Chats that may have written it by hand, as the hub was stopped in the middle of their turns. */
  maybe?: readonly string[];
  /** The versions that a restore led to, where some of that was taken back, or chats' changes, where all was. */
  tookBack?: readonly string[];
  /** Those of them of which no file has anything left. */
  tookAll?: readonly string[];
}

/** A change of which these files may hold a part. */
export interface ProjectCutOff {
  before: string | null;
  files: readonly string[];
  /** The chat whose edit it was. */
  threadId?: string;
  /** By what the same change is known when it is made again. */
  again?: string;
  at: number;
}

/**
 * The files that a chat wrote in some of its steps, which an Undo takes back, each once. Those that it may not have
 * written count only where there are no others.
 */
export function ownFiles(steps: readonly Step[]): string[] {
  const wrote = (...too: unknown[]) =>
    steps.flatMap(({ files, others = [] }) =>
      files
        .map(({ path }) => path)
        .filter((path) => others.every((other) => other.path !== path || too.includes(other.too))),
    );
  const surely = wrote(true);
  return unique(surely.length > 0 ? surely : wrote(true, "maybe"));
}

/** What the state knows of a project's document, whichever it is. */
export interface DocCard {
  rev: number;
  /** The head of the document's history. */
  head: string | null;
  /** When the card was made or last changed revision. */
  at: number;
  /** Set while the file cannot be read; the card keeps its last good revision. */
  invalid: { error: string; line: number | null; at: number } | null;
  /** Somebody edited the Markdown export; `commit` kept that text. */
  mdEdited: { commit: string | null; at: number } | null;
  /** The latest revision found on disk that the hub has not written over yet; `before` is the head before it. */
  outside: { rev: number; before: string; at: number } | null;
  /** The latest 100 revisions, oldest first. */
  log: readonly DocLogEntry[];
}

export interface BriefCard extends DocCard {
  counts: BriefCounts;
}

export interface LayoutCard extends DocCard {
  summary: LayoutSummary;
}

export interface SimCard extends DocCard {
  /** The last run of each circuit bench. */
  runs: ById<SimRunSummary>;
  /** The latest setups that were removed and are still gone, the last one at the end. */
  removed?: readonly RemovedSetup[];
}

export interface RemovedSetup {
  id: string;
  name: string;
  /** The document's version that still has it. */
  before: string;
  at: number;
  by: Author;
}

export interface DocLogEntry {
  rev: number;
  at: number;
  by: Author;
  threadId: string | null;
  source: DocSource;
  /** Of "undo": that was a Redo. */
  redo?: true;
  after: string | null;
  /** The first 40 changes in words. */
  labels: readonly string[];
  /** The Brief's items that they are about, each on one line as it read then. */
  items?: readonly string[];
}

export interface ThreadState {
  id: string;
  projectId: string;
  title: string;
  /** The id of the agent program. */
  harness: string;
  /** Its name when the chat began. */
  agentName?: string;
  sessionId: string | null;
  /** Null when idle. */
  runningTurn: string | null;
  runningSince?: number | null;
  mode: ThreadMode;
  /** Null or absent: the mode's default. */
  model?: string | null;
  anchor?: ThreadAnchor;
  /** Pending changes. */
  draft: DraftState | null;
  /** The timeline, oldest first. */
  items: readonly ThreadItem[];
  /** Every version of the design recorded for this chat. */
  steps: readonly Step[];
  turns: ById<TurnRecord>;
  usage: UsageTotals;
  createdAt: number;
  /** The latest event that named this chat. */
  updatedAt: number;
  /** Waiting for the running turn, oldest first. */
  queued?: readonly QueuedMessage[];
  /** By turn: what it changed in the design and in the documents. */
  designTurns?: ById<DesignTurnCounts>;
  briefTurns?: ById<DocTurn>;
  layoutTurns?: ById<DocTurn>;
  simTurns?: ById<DocTurn>;
  /** The agent's to-do list now, and the last one of each turn. */
  todos?: { items: readonly TodoItem[]; turnId: string | null; at: number };
  todoTurns?: ById<readonly TodoItem[]>;
}

export interface QueuedMessage {
  id: string;
  text: string;
  context?: MessageContext;
  /** The mode to switch to when it is sent. */
  mode?: ThreadMode;
  /** Shown instead of the text. */
  label?: string;
  /** Kept back until the person sends it. */
  held: boolean;
  at: number;
}

export interface TurnRecord {
  /** The version that the turn started from, and its tree if that was told. */
  base: string | null;
  baseTree?: string | null;
  /** The versions that the turn recorded, in order. */
  steps: readonly string[];
}

export interface DraftState {
  base: string | null;
  head: string;
  /** From `base` to `head`. */
  files: readonly FileChange[];
  /** The other files that approving them writes, which the history does not record. */
  beside?: readonly string[];
  /** What they do to the impedance targets, which no version holds. */
  targets?: readonly string[];
  /** What each change did, oldest first. */
  summary: readonly string[];
  /** The agent's description. */
  note: string | null;
  at: number;
  /** The last run on them of each circuit bench. */
  runs?: ById<SimRunSummary>;
  /** Why the person has to review them again, since others have changed the design. */
  differs?: string | null;
  /** Only while the changes of a chat that writes directly wait for KiCad. */
  held?: {
    /** What KiCad holds open. */
    files: readonly string[];
    /** What is in the way, and in which files, as far as that is known. */
    blocked: string | null;
    where?: readonly string[];
    /** Others had changed the design, and the person was asked about it: only the person applies them now. */
    asked?: true;
  };
}

export interface UsageTotals {
  /** Reports folded. */
  turns: number;
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  /** US dollars over the turns whose cost is known; null until the first. */
  costUsd: number | null;
  /** The agent's last own figure, from which the next turn's cost is counted. */
  reported: number | null;
  /** The latest report, with that turn's own cost. */
  last: TurnUsage | null;
}

export interface DesignTurnCounts {
  changes: number;
  /** A board file changed. */
  board: boolean;
  /** Before the turn's first checked step, and after its latest: DRC errors, and connections not yet made. */
  drc: BeforeAfter | null;
  open: BeforeAfter | null;
  /** The board changed after the last check. */
  stale: boolean;
  /**
   * What others added to these counts between the turn's checks; `since`: they changed the
   * board after the last one, too.
   */
  others?: { drc: number; open: number; since: boolean };
  /** While some of the changes are staged: what there was before them, null for nothing. */
  unstaged?: DesignTurnCounts | null;
  /** They were checked as staged changes, which were approved since: the design may have gone on meanwhile. */
  wasStaged?: true;
  /** How many of the changes went in by that approval, which has an Undo of its own. */
  approved?: number;
}

export interface DocTurn {
  /** By the item's kind and id, joined by a colon. */
  items: ById<TurnChange>;
  /** The turn's changes to this document are undone, by an undo or a restore; `part`: only some of them. */
  undone: boolean;
  part?: true;
  /** The person accepted the turn's proposals. */
  accepted: boolean;
  /** Open questions that the turn put to the person; Brief only. */
  questions?: readonly string[];
}

export interface TurnChange {
  kind: string;
  id: string;
  op: ChangeOp;
  label: string;
  /** The document before the turn first changed the item, and after its latest change to it. */
  from: string | null;
  to: string | null;
  /** When the revision before that latest change was made; 0 for none. */
  since: number;
}

/** One entry of a chat's timeline. Where the id is made here, it is a word and the event's `seq`, as in `sim-57`. */
export type ThreadItem =
  | {
      kind: "message";
      id: string;
      role: "user" | "assistant";
      text: string;
      context?: MessageContext;
      mode?: ThreadMode;
      /** Shown instead of the text. */
      label?: string;
      at: number;
    }
  | {
      kind: "tool";
      /** The agent's own, which it may use again. */
      id: string;
      name: string;
      input: unknown;
      state: "running" | "ok" | "error" | "stopped";
      doing?: string;
      /** Why it failed. */
      reason?: string;
      /** An edit that found nothing to change. */
      idle?: true;
      /** What it changed was recorded or staged while it ran: it did what it says, even if nobody hears of its end. */
      made?: true;
      at: number;
    }
  | {
      kind: "turn-end";
      turnId: string;
      status: TurnStatus;
      error?: string;
      limit?: UsageLimitHit;
      /** As in the event. */
      heardAt?: number;
      unsent?: true;
      at: number;
    }
  | {
      kind: "notice";
      tone: NoticeTone;
      text: string;
      files: readonly string[];
      /** It holds as long as the project's `cutOff` has the change that was told then. */
      cutOff?: number;
      at: number;
    }
  | {
      kind: "draft";
      outcome: DraftOutcome;
      files: readonly FileChange[];
      beside?: readonly string[];
      before: string | null;
      step: string | null;
      held?: true;
      left?: readonly string[];
      already?: string;
      fullLists?: readonly string[];
      at: number;
    }
  | {
      kind: "part";
      partId: string;
      name: string;
      footprint: string;
      checks: readonly PartCheck[];
      summary: readonly string[];
      saved: SavedInLibrary | null;
      at: number;
    }
  | {
      kind: "swap";
      swap: SwapView;
      files: readonly string[];
      inDraft: boolean;
      /** The version before it, unless it went into a draft. */
      before?: string;
      /** What became of the draft that it was part of. */
      closed?: DraftOutcome;
      at: number;
    }
  | { kind: "pointer"; targets: readonly PointTarget[]; caption: string | null; at: number }
  | (Omit<EventFields["NextStepsProposed"], "threadId"> & {
      kind: "next-steps";
      id: string;
      /** The mode in which the person started the work. */
      started: ThreadMode | null;
      at: number;
    })
  | {
      kind: "sim";
      id: string;
      turnId: string | null;
      projectId: string;
      benchId: string;
      benchName: string;
      run: SimRunSummary;
      at: number;
    }
  | { kind: "thermal"; id: string; turnId: string | null; projectId: string; run: ThermalRun; at: number }
  | {
      kind: "rf";
      id: string;
      turnId: string | null;
      projectId: string;
      setupId: string | null;
      card: RfCard;
      at: number;
    }
  | (PcbStep & {
      kind: "pcb-step";
      id: string;
      /** Connections not yet made, where KiCad checked the whole board. */
      open?: BeforeAfter;
      /** What became of the draft that it was part of, or that it was cut off and taken back. */
      closed?: DraftOutcome;
      at: number;
    })
  | {
      kind: "fab";
      id: string;
      /** Null: order files of the board alone. */
      build: FabBuild | null;
      /** The panel's files once this build is saved; empty when it was the saved one from the start. */
      saved: readonly string[] | null;
      outputs: readonly FabOutput[];
      at: number;
    };

export interface SavedInLibrary {
  symbol: string;
  footprint: string;
  inDraft: boolean;
  /** The versions around it, once it is in the design. */
  made?: { before: string; after: string; at: number };
}

export type ThreadItemOf<Kind extends ThreadItem["kind"]> = Extract<ThreadItem, { kind: Kind }>;

/** A panel's build. What is not known is null. */
export interface FabBuild {
  id: string;
  ok: boolean;
  boards: number | null;
  /** mm. */
  width: number | null;
  height: number | null;
  errors: number | null;
  warnings: number | null;
  infos: number | null;
  /** There is a picture of it. */
  preview: boolean;
}

/**
 * From the least to the most write access: "plan" only reads the design, in "review" changes go to a draft that the
 * person approves, in "direct" they apply at once and can be undone.
 */
export const THREAD_MODES = ["plan", "review", "direct"] as const satisfies readonly ThreadMode[];

export const isThreadMode = (value: unknown): value is ThreadMode =>
  (THREAD_MODES as readonly unknown[]).includes(value);

export function isThreadAnchor(value: unknown): value is ThreadAnchor {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
  const [field, ...more] = Object.entries(value);
  if (!field || more.length > 0) return false;
  const [name, text] = field;
  return (name === "ref" || name === "net") && typeof text === "string" && text.trim() !== "" && text.length <= 200;
}

export const emptyState = (): HubState => ({ seq: 0, projects: {}, threads: {} });

export const noUsage = (): UsageTotals => ({
  turns: 0,
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  costUsd: null,
  reported: null,
  last: null,
});

export const noBrief = (at: number): BriefCard => ({ ...noDocument(at), counts: emptyCounts() });

export const noLayout = (at: number): LayoutCard => ({
  ...noDocument(at),
  summary: { active: null, steps: { done: 0, total: 0 } },
});

export const noSim = (at: number): SimCard => ({ ...noDocument(at), runs: {} });

const noDocument = (at: number): DocCard => ({
  rev: 0,
  head: null,
  at,
  invalid: null,
  mdEdited: null,
  outside: null,
  log: [],
});

/** The entry of an id that may come from anywhere: a list of one id would pass for that id, but is equal to none. */
export const entryOf = <T>(map: ById<T> | undefined, id: string): T | undefined =>
  map && typeof id === "string" && Object.hasOwn(map, id) ? map[id] : undefined;

/** Replaces one chat and notes the time; a chat that does not exist is not made. */
export function updateThread(
  state: HubState,
  threadId: string,
  at: number,
  change: (thread: ThreadState) => ThreadState,
  copies = new Copies(),
): HubState {
  const thread = entryOf(state.threads, threadId);
  if (!thread) return state;
  return { ...state, threads: copies.with(state.threads, threadId, { ...change(thread), updatedAt: at }) };
}

/** Replaces one project; a project that does not exist is not made. */
export function updateProject(
  state: HubState,
  projectId: string,
  change: (project: ProjectState) => ProjectState,
  copies = new Copies(),
): HubState {
  const project = entryOf(state.projects, projectId);
  if (!project) return state;
  return { ...state, projects: copies.with(state.projects, projectId, change(project)) };
}
