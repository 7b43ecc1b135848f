// What the shell hands each stage (shell/StageArea.tsx). The client, the snapshot's fields, file versions and the
// design index are not among it: a stage takes those from `useClient`, `useSnapshot`, `useFileKey` and `useDesign`. A
// stage is made anew for each project. A `version` is a change key for `useAsk`.

import type { ById, ProjectState, ThreadState } from "@gavrovesk/protocol/state";
import type { ResultOf } from "@gavrovesk/protocol/wire";
import type { Dispatch, ReactNode, SetStateAction } from "react";
import type { IsWaived, TrackPlace } from "../lib/impedance/lines.js";
import type { DesignViewState } from "../lib/view-state.js";
import type { RfApi } from "../shell/analysis.js";
import type { Attachment } from "../shell/attachments.js";
import type { HistoryExtra } from "../shell/pieces.js";
import type { CheckGroup, ReviewSources } from "./review/groups.js";
import type { ReviewState, ReviewTarget } from "./review/state.js";
import type { Failable } from "./StageError.js";

export type DesignInfo = ResultOf<"project.designs">;
export type KicadLive = ResultOf<"kicad.openFiles">["live"];

export interface StageProps {
  project: ProjectState;
  /** Makes the body of the drawer's History tab. */
  historyPanel(extra?: HistoryExtra): ReactNode;
  /** Hands a text to the agent pane; with a `label`, as instructions behind that label. */
  onAsk(text: string, label?: string): void;
}

/** Of the stages whose drawer shows the inspector of a part or net. */
export interface InspectorProps {
  /** The inspector; null while nothing is inspected. */
  aside: ReactNode;
  onCloseAside(): void;
}

export interface BriefStageProps extends StageProps, InspectorProps {
  threads: ById<ThreadState>;
  version: string;
  marked: readonly string[];
  /** A Plan chat of the project is running. */
  planRunning: boolean;
  canReveal: boolean;
  onNewPlanChat(): void;
  /** To a revision, null for the last valid one; answers whether that went well. */
  onRestore(commit: string | null): Promise<boolean>;
  /** Tells which item is open. */
  onItem(id: string | null): void;
}

/** A line of the bill of materials that goes with the next message. */
export interface SelectedLine {
  key: string;
  label: string;
  refs: readonly string[];
}

export interface PartsStageProps extends StageProps, InspectorProps {
  /** Of all sheets. */
  version: string;
  briefVersion: string;
  /** The keys of the lines that are attached to the chat. */
  selected: readonly string[];
  /** The part in the inspector. */
  inspected: string | null;
  onSelect(lines: readonly SelectedLine[]): void;
  /** `isAttached`: with the line that it is on. */
  onInspect(ref: string, isAttached: boolean): void;
  /** Tells how many lines have gaps in the libraries. */
  onGaps(count: number): void;
}

export interface NetsStageProps extends StageProps, InspectorProps {
  /** Of all sheets and the planned connections. */
  version: string;
  /** The inspected net. */
  selected: string | null;
  /** The attached nets, and the inspected one. */
  attached: readonly string[];
  /** Tells why it could not be read. */
  netlist: Failable;
  onOpen(name: string, shift: boolean): void;
}

export interface PickedItem {
  label: string;
  ref?: string;
  uuid?: string;
  file?: string;
  /** Of a track or a via. */
  net?: string;
  /** Where a track was clicked. */
  place?: TrackPlace;
}

export interface DesignStageProps extends StageProps, InspectorProps {
  kind: "sch" | "pcb";
  /** It has at least one design. */
  info: DesignInfo;
  /** The chat whose steps and staged changes the view may show. */
  thread: ThreadState | null;
  /** The project's chats. */
  threads: readonly ThreadState[];
  view: DesignViewState;
  setView: Dispatch<SetStateAction<DesignViewState>>;
  /** The attachments that have a `ref` or a `uuid`. */
  picked: readonly Attachment[];
  /** To highlight. */
  nets: readonly string[];
  onPick(item: PickedItem, shift: boolean): void;
  /** The files that KiCad holds open. */
  openInKicad: readonly string[];
  onOpenInKicad?(file: string): void;
  kicadLive: KicadLive;
  followKicad: boolean;
  onFollowKicad(on: boolean): void;
  rf: RfApi;
  isWaived: IsWaived;
  /** Of all that the layout rules and the analyses read. */
  layoutVersion: string;
  simVersion: string;
  // On Layout only
  stackup?(): ReactNode;
}

export interface SimulateStageProps extends StageProps, InspectorProps {
  version: string;
  /** Tells which circuit bench is picked. */
  onPick(benchId: string | null): void;
  /** Tells which setup the person has removed. */
  onRemoved(setupId: string): void;
  pcb: string | null;
  pcbVersion: string;
  rf: RfApi;
  /** With a board. */
  stackup?(): ReactNode;
}

export interface FabStageProps extends StageProps {
  version: string;
  pcbVersion: string;
  sheetsVersion: string;
  /** Of what the design's checks and analyses are known to have found. */
  findingsVersion: number;
  /** An Agent chat of the project is running. */
  chatRunning: boolean;
  canInstall: boolean;
  stackup(): ReactNode;
}

export interface ReviewStageProps extends StageProps {
  /** The current chat's first step. */
  baseCommit: string | null;
  checks: ReviewState["checks"];
  /** The hub has not yet told what it knows of the checks. */
  asking: boolean;
  groups: readonly CheckGroup[];
  wrongNumbers: ReviewSources["wrongNumbers"];
  analyses: ResultOf<"sim.judged"> | null;
  /** Of all that ERC and DRC read. */
  designVersion: string;
  onOpen(target: ReviewTarget): void;
}
