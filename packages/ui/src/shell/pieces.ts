// The views that the shell places but that belong to other folders, fetched when first shown, and their inputs.

import type { ById, DocLogEntry, ProjectState, ThreadState } from "@gavrovesk/protocol/state";
import type { SetupRow } from "@gavrovesk/protocol/wire/system";
import type { ReactNode } from "react";
import type { DesignVersion } from "../history/entries.js";
import { lazyView } from "../kit.js";
import type { HistoryActions } from "./actions.js";

export const PIECES = {
  PartInspectorView: lazyView(() => import("../parts/PartInspectorView.js"), "PartInspectorView"),
  NetInspectorView: lazyView(() => import("../parts/NetInspectorView.js"), "NetInspectorView"),
  HistoryPanel: lazyView(() => import("../history/HistoryPanel.js"), "HistoryPanel"),
  SettingsDialog: lazyView(() => import("../settings/SettingsDialog.js"), "SettingsDialog"),
  SetupRowView: lazyView(() => import("../settings/setup/SetupRowView.js"), "SetupRowView"),
  StackupPanel: lazyView(() => import("../analysis/stackup.js"), "StackupPanel"),
};

interface InspectorViewProps {
  project: ProjectState;
  /** The side chat about this item, once the person has asked about it. */
  chat: ReactNode;
  onAskAbout(label: string, text: string): void;
  /** `probe` is "V(net)" or "I(ref)". */
  onPlot(probe: string): void;
  onShowInKicad?(): void;
}

export interface PartInspectorProps extends InspectorViewProps {
  partRef: string;
  /** Of all sheets and the board. */
  version: string;
  /** `before` is the version to which Undo goes back. */
  onReplaced(text: string, before?: string | null): void;
}

export interface NetInspectorProps extends InspectorViewProps {
  name: string;
}

/** What a stage adds to the History panel's inputs. */
export interface HistoryExtra {
  /** The group shown first. */
  group?: "all" | "design" | "brief" | "layout";
  /** On the design stage: the id of the version that shows, and how to show another (null: the files on disk). */
  shown?: string;
  onShow?(version: DesignVersion | null): void;
  /**
   * On the Brief stage: the commit of the revision that shows, how to show another, and what to do once one is
   * restored.
   */
  briefShown?: string | null;
  onBrief?(revision: DocLogEntry): void;
  onBriefRestored?(): void;
}

export interface HistoryPanelProps extends HistoryExtra {
  project: ProjectState;
  threads: ById<ThreadState>;
  actions: HistoryActions;
}

export interface StackupPanelProps {
  projectId: string;
  version: string;
  onOpenKicad?(): void;
}

export interface SetupRowProps {
  row: SetupRow;
  /** The id of the row whose install runs. */
  busy: string | null;
  onAct(action: string, value?: string): void;
  /** A further control, after the row's own. */
  children?: ReactNode;
}
