// Every kind of event in the hub's log, the one definition for those who write them and those who read them. A field
// marked optional is left out when it does not apply, never written as null; "or null" fields are always there. The
// log keeps events as JSON, so they hold only what JSON keeps. Logs live for years: add types and optional fields, but
// never rename or drop one.
import type { BriefCounts } from "./brief.js";
import type { LayoutSummary } from "./layout.js";
import type { TodoItem } from "./progress.js";
import type { RfStatus } from "./sim.js";
import type { SimRunSummary } from "./wire/sim.js";
import type { ThermalResult } from "./wire/thermal.js";

/** One record of the log. */
export type HubEvent<Type extends EventType = EventType> = EventBody<Type> & {
  /** The place in the log: 1, 2, 3 … */
  seq: number;
  /** When it was appended, in ms since the epoch. What the log has later is never earlier. */
  at: number;
  /** By how much the computer's clock was behind that: it had been set back. */
  behind?: number;
};

/** An event as its writer hands it over; the log adds `seq` and `at`. */
export type EventBody<Type extends EventType = EventType> = {
  [T in Type]: { type: T } & EventFields[T];
}[Type];

export type EventType = keyof EventFields;

/**
 * The fields of each type. Ids of projects, chats (`threadId`), turns, messages, comments and checkpoints are the
 * hub's own; commits and trees are git object names of the design history; paths are relative to the project folder.
 */
export interface EventFields {
  // Projects
  ProjectAdded: {
    projectId: string;
    name: string;
    /** Absolute. */
    root: string;
    /** Tells this very folder from every other one, wherever it is moved on its disk. */
    folder?: string;
  };
  /** Its files stay, and so do its chats. */
  ProjectRemoved: { projectId: string };
  ProjectMoved: {
    projectId: string;
    root: string;
    folder?: string;
    /** Where in the person's repository the versions up to now have it, with a slash at the end. */
    from?: string;
  };

  // Chats
  ThreadCreated: {
    threadId: string;
    projectId: string;
    title: string;
    /** The id of the agent program. */
    harness: string;
    /** Its name, for when it is removed. */
    agentName?: string;
    mode: ThreadMode;
    anchor?: ThreadAnchor;
  };
  ThreadRenamed: { threadId: string; title: string };
  ThreadModeSet: { threadId: string; mode: ThreadMode };
  ThreadModelSet: { threadId: string /** Null: the mode's default. */; model: string | null };
  SessionBound: { threadId: string; sessionId: string };

  // Messages and turns
  MessageQueued: {
    threadId: string;
    messageId: string;
    text: string;
    context?: MessageContext;
    /** The mode to switch to when it is sent. */
    mode?: ThreadMode;
    /** Shown instead of the text. */
    label?: string;
  };
  /** `sent` is false for a message that was withdrawn. */
  MessageUnqueued: { threadId: string; messageId: string; sent: boolean };
  QueueHeld: { threadId: string };
  MessageAdded: { threadId: string; messageId: string; text: string } & (
    | {
        role: "user";
        context?: MessageContext;
        /** The chat's mode when the message was sent. */
        mode: ThreadMode;
        /** The next-steps card that this message starts. */
        starts?: string;
        /** Shown instead of the text. */
        label?: string;
      }
    | { role: "assistant"; context?: never; mode?: never; starts?: never; label?: never }
  );
  TurnStarted: { threadId: string; turnId: string };
  /** What the turn starts from. A later one for the same turn replaces it. */
  TurnBaseRecorded: { threadId: string; turnId: string; commit: string | null; tree: string | null };
  TurnEnded: {
    threadId: string;
    turnId: string;
    status: TurnStatus;
    error?: string;
    limit?: UsageLimitHit;
    /** Of a turn that a hub left running: when that last had news of it. The next hub may start much later. */
    heardAt?: number;
    /** The agent never got the turn's message, nor what was told with it. */
    unsent?: true;
  };

  // What the agent does
  ToolStarted: {
    threadId: string;
    toolId: string;
    name: string;
    /** Compacted, since the whole log is read at every start. */
    input: unknown;
    /** What the call does, for the person. */
    doing: string | null;
  };
  ToolEnded: {
    threadId: string;
    toolId: string;
    ok: boolean;
    /** Why it was not done. */
    reason?: string;
    /** An edit that found nothing to change. */
    idle?: true;
  };
  UsageRecorded: { threadId: string; turnId: string; usage: TurnUsage };
  TodosUpdated: { threadId: string; turnId: string | null; items: readonly TodoItem[] };
  AgentPointed: { threadId: string; targets: readonly PointTarget[]; caption: string | null };
  NextStepsProposed: {
    threadId: string;
    turnId: string | null;
    summary: string;
    steps: readonly string[];
    assumptions: readonly string[];
    /** The mode proposed for the work. */
    mode: ThreadMode;
    /** What the Brief still leaves open. */
    blockers: readonly string[];
  };
  /** Design files changed outside the chat's rights ("outside"), or a tool call was blocked ("refused"). */
  GateNotice: {
    threadId: string;
    kind: NoticeTone;
    text: string;
    files: readonly string[];
    /** Of a change that was cut off: when `ChangeCutOff` told it. */
    cutOff?: number;
  };

  // Design history
  StepRecorded: {
    threadId: string;
    step: Step;
    /** Only of older hubs, after a chat's own restore; now `BoardChecked` has them. */
    counts?: BoardCheckCounts;
    /** The turn that made it, when it is told after that turn's end. */
    turnId?: string;
  };
  HistoryFailed: { projectId: string /** Null: the project's own history. */; threadId: string | null; error: string };
  /** It records again, and found nothing new; else the step tells that. */
  HistoryWorks: { projectId: string };
  DesignObserved: {
    projectId: string;
    tree: string;
    /** A version that has it. */
    commit?: string;
    /** What was done outside Vesk since a version; no files once all of it is taken back. */
    outside?: {
      before: string;
      files: readonly string[];
      /** When it was saved, if that was before the hub's start, or while a chat was at work. */
      at?: number;
      /** Chats that may have written it by hand, as the hub was stopped in the middle of their turns. */
      maybe?: readonly string[];
      /** The versions that a restore led to, where some of that was taken back, or chats' changes, where all was. */
      tookBack?: readonly string[];
      /** Those of them of which no file has anything left. */
      tookAll?: readonly string[];
    };
  };
  /** Told anew whenever it has changed; both lists are empty once nothing is left to say. */
  WrittenOverKicad: { projectId: string } & OverKicad;
  /** A restore has left board and schematic apart. Told anew whenever less of it is so, with no parts in the end. */
  BoardLeftApart: { projectId: string } & LeftApart;
  DesignRestored: {
    projectId: string;
    to: string;
    /** When `to` was recorded; left out for an Undo or Redo of one change. */
    toAt?: number;
    before: string | null;
    /** Null when the result could not be recorded. */
    after: string | null;
    files: readonly FileChange[];
    threadId: string | null;
    /** Both trees are left out when an approval wrote only some of its files. */
    beforeTree?: string | null;
    afterTree?: string | null;
    undo: boolean;
    /** The version that the undone or redone change had made, and when that was recorded. */
    undid?: string;
    undidAt?: number;
    /** The files in which that change was left as it is, since it can't be told from what others did. */
    kept?: readonly string[];
    /** What of it was left as it is in other files, since others changed the same. */
    items?: readonly string[];
    /** The same by uuids, with all that stayed along: wires and tracks share their names. Older logs lack it. */
    uuids?: readonly string[];
    /**
     * Where an older version of the whole design is taken back: the changes that had any of what was left, by
     * the versions that they led to.
     */
    leftOf?: readonly string[];
    /** Those of them of which it moved nothing at all. */
    unmoved?: readonly string[];
    /** Steps of changes that were about nothing but parts which such restores have left, and all of these parts. */
    about?: readonly StepItems[];
    /**
     * The parts that it left with fields, flags or nets on the board which a sync had carried there, as others drew
     * them.
     */
    followed?: readonly string[];
    /** What it brought back is in the design again, but under newer changes: no file was changed. */
    covered?: true;
    tried?: EarlierTry;
  };
  CheckpointCreated: {
    projectId: string;
    checkpointId: string;
    name: string;
    commit: string;
    tree?: string | null;
    /** Heads of the documents' own histories. */
    brief: string | null;
    layout: string | null;
  };
  CheckpointRemoved: { projectId: string; checkpointId: string };

  // Design edits
  DesignEdited: {
    projectId: string;
    threadId: string | null;
    files: readonly string[];
    summary: readonly string[];
    /** KiCad checked the board in this step. */
    checked?: boolean;
    counts?: BoardCheckCounts;
    /** The turn that made it, when it is told after that turn's end. */
    turnId?: string;
  };
  /** An edit was cut off and taken back before any version had it; `changes`: how many the turn has made without it. */
  EditTakenBack: { threadId: string; turnId: string; changes: number };
  /** KiCad checked the board that the chat's edits left. Null before that, and for good where its checks fail. */
  BoardChecked: { threadId: string; counts: BoardCheckCounts | null };
  PcbEdited: PcbStep & { threadId: string | null; counts?: BoardCheckCounts };
  /** Outside any chat. */
  DesignApplied: {
    projectId: string;
    source: ApplySource;
    label: string;
    files: readonly string[];
    summary: readonly string[];
    before: string;
    after?: string;
  };
  /** These files may hold a part of it. */
  ChangeCutOff: {
    projectId: string;
    before: string | null;
    files: readonly string[];
    /** The chat whose edit it was; left out for a change outside any chat. */
    threadId?: string;
    /** By what the same change is known when it is made again. */
    again?: string;
  };
  /** They don't any more; `cutOff`: when that was told. */
  ChangeMended: { projectId: string; cutOff: number };
  PartMade: {
    projectId: string;
    threadId: string;
    partId: string;
    name: string;
    footprint: string;
    checks: readonly PartCheck[];
    summary: readonly string[];
  };
  PartSaved: {
    projectId: string;
    threadId: string;
    partId: string;
    /** Library ids, as in `Device:R`. */
    symbol: string;
    footprint: string;
    inDraft: boolean;
  };
  PartSwapped: {
    projectId: string;
    threadId: string | null;
    swap: SwapView;
    files: readonly string[];
    inDraft: boolean;
    counts?: BoardCheckCounts;
    /** The versions around it; only for a swap outside any chat. */
    before?: string;
    after?: string;
  };

  // Drafts: a chat's pending changes
  DraftChanged: {
    threadId: string;
    base: string | null;
    head: string;
    /** From `base` to `head`. */
    files: readonly FileChange[];
    /** The other files that approving them writes: the history does not record these. */
    beside?: readonly string[];
    /** What they do to the impedance targets, which no version holds: "usb 90 Ω → 85 Ω". */
    targets?: readonly string[];
    /** Every change so far, oldest first. */
    summary: readonly string[];
    /** The files that KiCad holds open; only for a chat that writes directly and waits for them. */
    held?: readonly string[];
    /** The agent's call that made the latest change. */
    toolId?: string;
  };
  DraftNoted: { threadId: string; note: string };
  /** `reason`: null once nothing is in the way any more; `where`: the files that it is in. */
  DraftBlocked: { threadId: string; reason: string | null; where?: readonly string[] };
  /** KiCad checked staged changes on a board that others have changed since these were staged. */
  DraftChecked: { threadId: string } & StagedChecks;
  DraftClosed: {
    threadId: string;
    outcome: DraftOutcome;
    files: readonly FileChange[];
    before: string | null;
    step: string | null;
    held?: true;
    /** The files that may hold a part of what was discarded: they were saved after an approval that was cut off. */
    left?: readonly string[];
    /**
     * Nothing was left to write, as others had made all of it: who, in words for the person; empty where nothing tells,
     * and where the chat had taken all of it back.
     */
    already?: string;
    /** The types of DRC faults of which it may have added some: KiCad's list of them was full. */
    fullLists?: readonly string[];
  };

  // Comments
  CommentAdded: {
    projectId: string;
    commentId: string;
    anchor: CommentAnchor;
    text: string;
    author: Author;
    /** The chat whose pending changes it is about. */
    draft: string | null;
  };
  /** `resolved` is false when the comment is opened again. */
  CommentResolved: {
    projectId: string;
    commentId: string;
    resolved: boolean;
    by: Author;
    note: string | null;
    draft: string | null;
  };
  CommentRemoved: { projectId: string; commentId: string };

  /**
   * KiCad annotated the schematic anew, nets got other names, or that was undone: whatever
   * names parts and nets follows.
   */
  PartsRenumbered: {
    projectId: string;
    /** When the schematic was saved: documents from before have the old names. */
    savedAt: number;
  } & NewNames;

  // Documents: the Brief, the layout plan and the simulation setups
  BriefChanged: DocRevision & {
    counts: BriefCounts;
    /** Of the questions that this revision changed, those that the person has yet to answer. */
    personQuestions: readonly string[];
  };
  BriefUnreadable: DocUnreadable;
  BriefMarkdownEdited: DocMarkdownEdited;
  LayoutChanged: DocRevision & { summary: LayoutSummary };
  LayoutUnreadable: DocUnreadable;
  LayoutMarkdownEdited: DocMarkdownEdited;
  /** Changes nothing. It is never written, and a stored log may hold it. */
  LayoutPhaseProposed: Record<never, never>;
  SimChanged: DocRevision;
  SimUnreadable: DocUnreadable;
  SimMarkdownEdited: DocMarkdownEdited;

  // Analyses and fabrication
  SimRan: {
    projectId: string;
    threadId: string | null;
    turnId: string | null;
    benchId: string;
    benchName: string;
    run: SimRunSummary;
    /** It is not the last one: a run that began later has ended before it, or the draft that it ran on is closed. */
    overtaken?: true;
    /** It ran on the chat's draft, whose last run it is, and the project's stays. */
    drafted?: true;
  };
  ThermalRan: { projectId: string; threadId: string; turnId: string | null; run: ThermalRun };
  EmRan: {
    projectId: string;
    threadId: string;
    turnId: string | null;
    /** The RF setup that asked for it. */
    setupId: string | null;
    card: RfCard;
  };
  PanelBuilt: {
    projectId: string;
    threadId: string | null;
    buildId: string;
    ok: boolean;
    boards: number;
    errors: number;
    warnings: number;
    infos: number;
    /** mm. */
    width?: number;
    height?: number;
    /** There is a picture of it. */
    preview: boolean;
  };
  PanelSaved: { projectId: string; threadId: string | null; buildId: string; files: readonly string[] };
  FabOutputsWritten: FabOutput & {
    projectId: string;
    threadId: string | null;
    /** The panel's build; null for the board. */
    buildId: string | null;
  };
}

// Chats

/** What a chat may do with the design; see `THREAD_MODES`. */
export type ThreadMode = "plan" | "review" | "direct";

/** What a side chat is about: one part by its reference, or one net by its name. */
export type ThreadAnchor = { ref: string } | { net: string };

/** Where the person was when writing a message. */
export interface MessageContext {
  stage: string;
  selection: readonly string[];
}

export type TurnStatus = "completed" | "failed" | "interrupted";

export interface UsageLimitHit {
  resetsAt: number | null;
  /** Which of the plan's usage windows is used up. */
  window: string | null;
}

export interface TurnUsage {
  /** Tokens. */
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  /** US dollars as the agent reports them: some agents add up the whole session. */
  costUsd: number | null;
  /** Of several models, the one that wrote the most. */
  model: string | null;
  /** Tokens in the context window, and how many it takes. */
  context: number | null;
  contextWindow: number | null;
}

export type NoticeTone = "outside" | "refused";

/** Something that the agent shows the person. */
export type PointTarget = { kind: "part"; ref: string; pin?: string } | { kind: "net"; name: string };

export type DraftOutcome = "approved" | "discarded";

/** Who made a change; "outside" stands for a change found on disk that the hub did not make. */
export type Author = { kind: "person" } | { kind: "agent"; threadId: string } | { kind: "outside" };

/**
 * What parts are called since they were annotated anew, and the nets that KiCad names after
 * them: each from what to what.
 */
export interface NewNames {
  parts: readonly (readonly [was: string, is: string])[];
  nets: readonly (readonly [was: string, is: string])[];
}

/** What a comment is pinned to: at least a part, a net or a place on a design file. */
export interface CommentAnchor {
  /** A part's reference, and perhaps one of its pins. */
  ref?: string;
  pin?: string;
  /** A net, and perhaps the part pin through which it was picked, as in `U1.4`. */
  net?: string;
  via?: string;
  /** A design file, and perhaps a place on it. */
  file?: string;
  at?: { x: number; y: number };
}

// Design

export interface FileChange {
  /** Added, modified or deleted. */
  status: "A" | "M" | "D";
  path: string;
}

/** A recorded version of the design. */
export interface Step {
  commit: string;
  /** Null for the first. */
  parent: string | null;
  /** The agent's tool call after which it was recorded. */
  toolId: string | null;
  /** What changed since `parent`. */
  files: readonly FileChange[];
  tree: string;
  /**
   * Those of the files that somebody else than the chat wrote. Absent for none, and in logs from before this was told.
   */
  others?: readonly OthersFile[];
  /** When it was recorded, as the log tells it: git counts in whole seconds. */
  at?: number;
}

/** A part of which the board and the schematic don't say the same. */
export interface PartApart {
  ref: string;
  /** What each of them says, such as "Value: 3k on the board, 2k in the schematic"; no more than a few. */
  how: readonly string[];
}

export interface LeftApart {
  /** The version that the restore led to. */
  after: string;
  parts: readonly PartApart[];
}

/** A change that was written though KiCad had files of it open. Its next save there takes the change back. */
export interface OverKicad {
  /** The versions of the design that the change led between. */
  before: string;
  after: string;
  /** The files that KiCad still has as they were. */
  open: readonly string[];
  /** Those in which KiCad's save took the change back. */
  lost: readonly string[];
  /** Of these, the ones that had nothing left of the change: what they have of it later, somebody made anew. */
  bare?: readonly string[];
  /**
   * Of `lost`, the ones that somebody has changed so anew: that is another change, whose Undo leaves nothing of this.
   */
  anew?: readonly string[];
  /** Of `lost`, the ones that have the change again since a Redo or an older version brought it back there. */
  back?: readonly string[];
  /** KiCad's saves left no file of the change. */
  gone?: true;
}

/** All that one step of a change was about. */
export interface StepItems {
  /** The version that it led to. */
  version: string;
  /** Its parts, by their references. */
  items: readonly string[];
}

/** The same Undo or Redo, cut off before: what it had done in some files is there since, and in no later record. */
export interface EarlierTry {
  /** The design before it. */
  before: string;
  files: readonly string[];
  /** When it was told as cut off. */
  at: number;
}

export interface OthersFile {
  path: string;
  /** The other chat; null: the person, in KiCad or elsewhere. */
  by: string | null;
  /** The chat wrote it as well, or may have: a command of its only mentions the file. */
  too?: true | "maybe";
  /**
   * They may not have written it: KiCad had it open meanwhile, a command took long, one of the other chat mentions it,
   * or the design could not be recorded before the chat wrote.
   */
  unsure?: true;
}

export type BeforeAfter = readonly [before: number, after: number];

export interface BoardCheckCounts {
  /** DRC errors. */
  drc: BeforeAfter;
  /** Connections not yet made. */
  open: BeforeAfter;
}

/** What staged changes do to the board into which they go. */
export interface StagedChecks {
  /** Of all of them together; null where KiCad did not check the whole board. */
  counts: BoardCheckCounts | null;
  /** What each of the board steps among them does, in their order; empty where that is not known. */
  steps: readonly { drc?: PcbStep["drc"]; open?: BeforeAfter }[];
}

/** A part's position on the board in mm, and its angle. */
export type PartPlace = readonly [x: number, y: number, angle: number];

/** One step of board edits. */
export interface PcbStep {
  projectId: string;
  turnId: string | null;
  inDraft: boolean;
  ops: readonly {
    op: string;
    /** In a few words. */
    target: string;
    /** Why a part was put there. */
    reason?: string;
    /** The pin that somebody put it beside, as REF.PIN. */
    serves?: string;
    /** Where a part that it moved stands after the step. */
    at?: PartPlace;
  }[];
  /** KiCad read the written board back and confirmed it. */
  readback: boolean;
  /** New findings as sentences, and how many went away; null when KiCad did not check. */
  drc: { added: readonly string[]; fixed: number } | null;
  summary: readonly string[];
  /** What KiCad's board editor did. */
  kicad: string | null;
  /** The step of the layout plan that the edit served. */
  step: RoutingStepFacts | null;
}

export interface RoutingStepFacts {
  id: string;
  title: string;
  kind: string;
  state: "done" | "active";
  unconnected: BeforeAfter;
  /** What was routed: counts, and the copper layers used. */
  segments: number;
  vias: number;
  layers: readonly string[];
  /** Lines on the impedance measured. */
  impedance: readonly string[];
}

/** The kept result of an antenna's tuning, matching or keepout search that a design change came from. */
export interface ApplySource {
  kind: "tune" | "match" | "keepout";
  /** The antenna: a footprint's reference or a net. */
  id: string;
  /** Which matching network, from 0, the best first. */
  choice?: number;
  setupId?: string;
}

export interface PartCheck {
  level: "error" | "warning" | "info";
  text: string;
}

/** A part's replacement by another symbol or footprint, told for the person. */
export interface SwapView {
  /** The part's reference, and those of all that change: its copies on repeated sheets, and parts alike. */
  ref: string;
  refs: readonly string[];
  /** The old and the new symbol's library id. */
  from: string;
  to: string;
  pins: readonly {
    /** The old pin's number; null for a new pin that takes no old one's place. */
    from: string | null;
    fromName: string;
    to: readonly string[];
    toName: string;
    net: string | null;
    /** The rule that paired them. */
    by: string | null;
  }[];
  newPins: readonly { number: string; name: string; type: string }[];
  fields: readonly { name: string; from: string | null; to: string | null }[];
  /** Fields that go on showing the old value on the sheet. */
  stillShown?: readonly { name: string; text: string }[];
  footprint: { from: string | null; to: string | null };
  /** Lines on what changes on the board. */
  board: {
    footprints: readonly string[];
    padNets: readonly string[];
    unconnected: readonly string[];
    drc: readonly string[];
    notes: readonly string[];
  } | null;
  errors: readonly string[];
  /** No pin map mends an error. */
  impossible?: true;
  /** Those of the errors that are about the pin map. */
  pinErrors?: readonly string[];
  /** An error is about an old pin whose connection no new pin takes. */
  unmapped?: true;
  warnings: readonly string[];
  /** New findings in the schematic. */
  erc?: readonly string[];
}

// Documents

export interface DocRevision {
  projectId: string;
  threadId: string | null;
  turnId: string | null;
  by: Author;
  source: DocSource;
  rev: number;
  /** The document history's head before this revision, and the revision's own commit if it could be recorded. */
  before: string | null;
  after: string | null;
  changes: readonly DocChange[];
  /** How many more changes the list leaves out. */
  more: number;
  /** The agent's call that made it. */
  toolId?: string;
  /** The chat turn whose changes were undone or redone. */
  undo?: { threadId: string; turnId: string; redo: boolean };
  /** The chats' turns of whose changes an undo or a restore took some out or brought some back. */
  turns?: readonly DocTurnPlace[];
}

/** Whether the document still holds what a chat's turn changed in it. */
export interface DocTurnPlace {
  threadId: string;
  turnId: string;
  undone: boolean;
  /** Some of the changes are still in it. */
  part?: true;
}

/**
 * Where a document's revision came from: an edit by an agent or the person, the board's progress (layout plan), a
 * change found on disk, a brief.md written by hand (Brief), an undo or redo of a turn, the person's acceptance of a
 * turn's proposals (Brief), a saved version, or parts that were annotated anew.
 */
export type DocSource = "edit" | "board" | "outside" | "migrate" | "undo" | "accept" | "restore" | "renumbered";

export interface DocChange {
  /** The item's kind and id; the id is "summary" for the Brief's summary. */
  kind: string;
  id: string;
  op: ChangeOp;
  /** The item on one line. */
  label: string;
  /** The item's new status, when a change to the Brief altered it. Of the summary: whether its text came or went. */
  status?: string;
  /** With a status: more of the item changed than that, such as an agreed requirement's text. */
  edited?: true;
  /** Of a waiver, what it waives, as Review names that: "LW-704 /RF". */
  waives?: string;
}

export type ChangeOp = "added" | "changed" | "removed";

export interface DocUnreadable {
  projectId: string;
  error: string;
  line: number | null;
}

export interface DocMarkdownEdited {
  projectId: string;
  /** The version that kept the edited text. */
  commit: string | null;
}

// Analyses and fabrication. Runs are recorded with more than these fields: declared here is what hub and UI both read.

export interface ThermalRun {
  caseId: string;
  caseName: string;
  /** With its hottest parts only; null when it failed. */
  result: ThermalResult | null;
  error: string | null;
}

/** What a chat shows of a feed's or an antenna's field solution. */
export interface RfCard {
  kind: "feed" | "antenna";
  /** The feed's net, or the antenna's name. */
  subject: string;
  /** The result's id. */
  result: string;
  status: RfStatus;
  verdict: string;
  figures: readonly { label: string; value: string }[];
}

/** Order files that were written. */
export interface FabOutput {
  target: "board" | "panel";
  folder: string;
  files: readonly string[];
  /** They lie outside the project. */
  preview: boolean;
  /** Findings, where known. */
  errors: number | null;
  warnings: number | null;
  infos: number | null;
}
