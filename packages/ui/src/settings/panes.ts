// The panes of the settings dialog, fetched when first shown. A pane that is not listed is not offered. A row reads:
//
//     remote: lazyView(() => import("./remote/RemotePane.js"), "RemotePane"),

import type { AgentSettings } from "@gavrovesk/protocol/agents";
import type { HarnessInfo } from "@gavrovesk/protocol/wire/agents";
import type { ComponentType } from "react";

export type SettingsPane =
  "general" | "setup" | "providers" | "agents" | "appearance" | "remote" | "licences" | "about";

export const SETTINGS_PANES: Partial<Record<SettingsPane, ComponentType<SettingsPaneProps>>> = {};

/** The hub's settings states come from `useSnapshot`. */
export interface SettingsDialogProps {
  harnesses: readonly HarnessInfo[];
  /** Null: the dialog's own choice. */
  pane: SettingsPane | null;
  onClose(): void;
}

export interface SettingsPaneProps {
  harnesses: readonly HarnessInfo[];
  /** Those being written, else the hub's. */
  settings: AgentSettings;
  onSave(settings: AgentSettings): void;
  /** Sets or clears the dialog's one error line. */
  onError(text: string | null): void;
  onPane(pane: SettingsPane): void;
}
