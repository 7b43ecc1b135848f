// What the hub's topics hand one another and their callers. A file without code, so that anybody can start against it.

import type { FailedConnection } from "@gavrovesk/kicad/steproute";
import type {
  Author,
  EventBody,
  MessageContext,
  StagedChecks,
  ThreadMode,
  TurnStatus,
} from "@gavrovesk/protocol/events";
import type { CompareItem } from "@gavrovesk/protocol/kicad/compare";
import type { LayoutRecord } from "@gavrovesk/protocol/layout/document";
import type { Point } from "@gavrovesk/protocol/point";
import type { ReloadOutcome } from "@gavrovesk/protocol/recorded";
import type { DraftState } from "@gavrovesk/protocol/state";
import type { HubMessage, ParamsOf } from "@gavrovesk/protocol/wire";
import type { Refused } from "@gavrovesk/protocol/wire/design";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import type { Auth } from "../auth.js";
import type { EditorBoard, HeldNow, NewFile, PcbEditDone, PcbOp, SchEditDone, SheetOp } from "../design/types.js";
import type { Driver, DriverFactory, Harness } from "../drivers/types.js";
import type { Env } from "../env.js";
import type { Register } from "../kicad/register.js";
import type { BoardSide } from "../layout/model.js";
import type { EventStore } from "../store.js";
import type { UsageOptions } from "../usage.js";
import type { UnderWay, Written } from "./underway.js";

export interface HubOptions {
  store: EventStore;
  /** Agents to start from instead of agents.json, unless empty. */
  harnesses: readonly Harness[];
  /** The machine's KiCads; without them, what needs KiCad is refused or left out. */
  kicads?: Register | undefined;
  /** The hub's own loopback address, asked at each use. */
  baseUrl?: () => string;
  /** The folder of the 3D models; previews and plots lie beside it. */
  cacheDir?: string;
  auth?: Auth;
  /** A folder that only this user may read. */
  privateDir?: string;
  /** The hub's home; without it nothing outlives the process but the event log. */
  dataDir?: string;
  /** Where running KiCads may answer; without it the hub finds none. */
  kicadSockets?: () => Promise<string[]>;

  // For embedders and tests
  drivers?: Readonly<Record<string, DriverFactory>>;
  /** False: no project folder is watched. */
  watch?: boolean;
  /** False: the library is not indexed at the start. */
  library?: boolean;
  /**
   * "projects": only the projects' own libraries and boards are indexed. Else GAVROVESK_LIBRARY_SCOPE, else "machine".
   */
  libraryScope?: "machine" | "projects";
  usage?: Partial<UsageOptions>;
  /** False: agents get no design tools. */
  mcp?: boolean;
  kicadPluginsDir?: string;
  /** Whether a KiCad editor runs, whenever it was started. */
  kicadRunning?: () => Promise<boolean>;
  /** How long KiCad may take to reload a board. */
  kicadReloadMs?: number;
  /** How long a message waits for the checks of a board that was saved meanwhile. */
  checksMs?: number;
  /** From how many characters on a board counts as too large for KiCad's DRC of all of it; 20 million unless given. */
  largeFrom?: number;
  /** How long an agent's hand edit waits until what happened before it is recorded; 20 s unless given. */
  beforeHandEditMs?: number;
  /** How often changes that wait for KiCad are tried; 0 for never. 3000 unless given. */
  heldPollMs?: number;
  /** How long an agent program may idle before it is ended; 10 minutes unless given. */
  agentIdleMs?: number;
  /** False: 3D models are made only when somebody looks. */
  prebuild3d?: boolean;
  /** The environment in which agent programs' own configuration is found. */
  endpointsEnv?: Env;
}

export type HubListener = (message: HubMessage) => void;

/** The change that a project's section is held by. */
export interface SectionHolder {
  what: string;
  since: number;
}

// Chats and turns

/** What is chosen of a new chat. Without an agent or a model, its mode's usual one. */
export type NewChat = Omit<ParamsOf<"thread.create">, "projectId">;

/** An event of one chat. */
export type ChatEventBody = Extract<EventBody, { threadId: string }>;

/** A chat's agent program and what it works on. */
export interface LiveDriver {
  driver: Driver;
  /** The turn whose message the agent has. */
  turnId: string | null;
  /** Tool calls after which the hook has recorded the design already. */
  hooked: Set<string>;
  /** Settles once the version after each call that has ended is told: a turn has no other after its end. */
  recorded: Promise<unknown>;
  /** What the running turn was sent with; null leaves it to the program. */
  model: string | null;
  /** Program, arguments, environment and folder, to be held against what the chat would be started with now. */
  startedWith: string;
  /** Ends the program when it has said nothing for a while. */
  idle: NodeJS.Timeout;
  /** Set once the program was told to end; settles when nothing of it runs any more. */
  ending?: Promise<void>;
}

export interface SendOptions {
  /** For the turn that the message starts. */
  mode?: ThreadMode | undefined;
  /** The next-steps card whose Start sends the message. */
  starts?: string | undefined;
  /** Shown in place of the text. */
  label?: string | undefined;
}

export interface TurnEnd {
  status: TurnStatus;
  /** The agent's plan is used up. */
  limit?: boolean;
  /** The turn failed before its message went out. */
  unstarted?: boolean;
}

/** What the agent is told before the person's own words. */
export interface TurnContext {
  mode: ThreadMode;
  /** The mode of the person's message before. */
  previous?: ThreadMode | undefined;
  context?: MessageContext | undefined;
  /** What others changed in the Brief since. */
  news: readonly string[];
  /** What became of the chat's staged changes, and what changed in the design outside the chat. */
  outside?: readonly string[];
}

// The gate

/** A hand edit that the chat's mode forbids: the sentence for the agent and the one for the person. */
export interface GateRefusal {
  reason: string;
  notice: string;
}

/** The answer to an agent program's hook. */
export type HookAnswer =
  | {
      hookSpecificOutput: {
        hookEventName: "PreToolUse";
        permissionDecision: "deny";
        permissionDecisionReason: string;
      };
    }
  | { decision: "block"; reason: string };

// Steps

/** What a version that a design tool made for a chat was. */
export interface OwnStep {
  /** It made the KiCad project, which the agent's own restore never takes away. */
  project?: true;
}

/** An item of a board or schematic without its list in the text, which would hold on to the whole text. */
export interface ChangedItem extends Omit<CompareItem, "form"> {
  /** Where a part stands, which its box seldom has its middle at. */
  at?: Point;
}

export type DesignChange =
  | { type: "added"; after: ChangedItem }
  | { type: "changed"; before: ChangedItem; after: ChangedItem; detail: string }
  | { type: "removed"; before: ChangedItem };

export type DesignChanges =
  | {
      from: string;
      /** Empty when equal, null when either side is missing or unreadable. */
      board: readonly DesignChange[] | null;
      sheets: readonly SheetChanges[];
    }
  | { error: string };

export interface SheetChanges {
  file: string;
  /** Null when either side is missing or unreadable. */
  changes: readonly DesignChange[] | null;
  /** It was deleted. */
  gone?: true;
}

/** A schematic edit as it is asked for. */
export interface SchEdit {
  /** Null: the person makes it. */
  threadId: string | null;
  /** A sheet's file or name; the root sheet unless given. */
  sheet?: string | null;
  ops: readonly SheetOp[];
  /** Further files that the same step writes. */
  files?: readonly NewFile[];
}

/** A schematic or board step: the pipeline's answer, and the first digits of the version recorded for the chat. */
export type SchOutcome = (SchEditDone & { saved?: string }) | Refused;
export type PcbOutcome = (PcbEditDone & { saved?: string; keep?: readonly string[] }) | Refused;

/** A step, and the version that kept KiCad's unsaved board just before it. */
export interface Kept<Outcome> {
  outcome: Outcome;
  kept: string | null;
}

export interface RoutableCheck {
  key: string;
  job: Promise<Routable>;
  stop: AbortController;
  threadId: string | null;
}

export interface Routable {
  layers: readonly string[];
  total: number;
  drawn: number;
  failed: readonly FailedConnection[];
}

/** Where a part is to fit: on which side of the board, and nearest to which pin. */
export interface FitWhere {
  side?: BoardSide | null | undefined;
  near?: string | null;
}

// Comments

export interface CommentAnswer {
  resolved: boolean;
  by: Author;
  note?: string | null;
}

// Restore

export interface RestoreRequest {
  /** Write even files that KiCad holds. */
  force?: boolean | undefined;
  threadId?: string | null | undefined;
  /** It takes back a change, rather than bringing back a saved version. */
  undo?: boolean | undefined;
  /** Take out one change: the one that led from the version to this one. */
  after?: string | undefined;
  /** Leave the change in what others changed as well. */
  partly?: boolean | undefined;
  /** Leave also what KiCad finds fault with, but nothing that it can't read. */
  withFaults?: boolean | undefined;
  /** An agent's own restore: recorded as a step of its chat. */
  step?: boolean | undefined;
  /** Only answers what became of this very request, made when there were so many restores. */
  known?: number | undefined;
}

/** `isSame`: the design was at that version, so nothing was restored. */
export type OwnRestoreResult =
  { ok: true; saved: string | undefined; isSame?: true; facts: readonly string[] } | { ok: false; error: string };

// Drafts

/** One change made in a draft, with what it takes to make it again on another version. */
export type DraftEdit =
  | {
      kind: "sch";
      sheet: string | null;
      ops: readonly SheetOp[];
      /** The references that each placed part got. */
      placed: readonly (readonly string[])[];
      files?: readonly NewFile[];
    }
  | {
      kind: "pcb";
      ops: readonly PcbOp[];
      /** What nets were drawn by then; drafts of earlier hubs lack it. */
      layout?: Pick<LayoutRecord, "classes" | "layers">;
      /** The impedance targets that net classes found, null for no such file; drafts of earlier hubs lack it. */
      targets?: string | null;
    }
  | { kind: "swap"; request: PartSwapRequest }
  | { kind: "part"; partId: string; overwrite: boolean };

/** draft.json, beside a draft's files. */
export interface DraftMeta {
  base: string | null;
  edits: DraftEdit[];
  /** Whether `edits` holds everything that was changed. */
  replayable: boolean;
  /** The draft's `at` before the last edit, which has not been told while the draft still has it. */
  after?: number;
  /** The files for which a chat that writes directly waits until KiCad lets go of them. */
  held?: readonly string[];
  /**
   * The impedance targets, null for no such file, on which the staged ones were last put to the
   * person; else the edits tell.
   */
  targets?: string | null;
  /**
   * What the chat made of them, while the person has to review them on what others had changed; a null head where the
   * chat has gone on since, and its edits tell.
   */
  made?: Pick<DraftState, "base"> & { head: string | null };
  /**
   * What the person was asked to review last, and why, while that was looked at again by itself. The page may still
   * show it, by one of these heads.
   */
  asked?: Pick<DraftState, "base" | "head"> & { why: string; heads: readonly string[] };
  /** While an approval writes; `target` is the version that it writes, and `fullLists` are as in `DraftClosed`. */
  approving?: UnderWay & { target?: string; fullLists?: readonly string[]; checked?: StagedChecks };
  /** Of an approval that was cut off. */
  left?: readonly LeftPart[];
}

/**
 * A file in which a part of a change may live on, and the versions that the change led between, where they are known.
 */
export interface LeftPart extends Written {
  from?: string | null;
  to?: string;
  /** When it was told, as `ChangeMended` has it. */
  cutOff?: number | undefined;
}

export interface DraftFolder {
  dir: string;
  /** The project's folder in it. */
  root: string;
}

/** What going from one version to another does in KiCad's netlist. */
export interface NetlistEffect {
  lines: ReadonlySet<string>;
  /** References that more than one part has afterwards. */
  duplicates: readonly string[];
}

// KiCad's editors

/** A change that may go through KiCad's board editor. */
export type ThroughKicad<Result> = (
  /** The design files that KiCad holds and can't be made to reload. */
  held: readonly string[],
  heldNow: HeldNow,
  /** Null when KiCad's board editor does not hold the board. */
  board: EditorBoard | null,
) => Promise<Result>;

export interface KicadOutcome<Result> {
  result: Result;
  /** What happened in KiCad, in a sentence. */
  kicad: string | null;
  /** The same for a client to decide by; only beside a sentence. */
  reload?: ReloadOutcome;
  /**
   * The version that kept KiCad's unsaved board just before the change; for the person's any version just before it.
   */
  kept: string | null;
}

/** KiCad's copy of a board against its file: the same, with work of its own, or in conflict with a change of ours. */
export type KicadBoardState = "nothing" | "work" | "conflict";

// Parts

export interface MadeFiles {
  symbol: { id: string; text: string } | null;
  footprint: { id: string; text: string | null };
}
