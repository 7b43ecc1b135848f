// The panes of the settings dialog in the order of its list, each fetched when first shown.

import type { AgentSettings } from "@gavrovesk/protocol/agents";
import type { HarnessInfo } from "@gavrovesk/protocol/wire/agents";
import type { ComponentType } from "react";
import { gavroveskDesktop } from "../client.js";
import { hasAppIcons, lazyView } from "../kit.js";
import type { Connections } from "./connections.js";

export type SettingsPane =
  "general" | "setup" | "providers" | "agents" | "appearance" | "remote" | "licences" | "about";

export interface PaneEntry {
  id: SettingsPane;
  label: string;
  View: ComponentType<SettingsPaneProps>;
  /** `device`: the page is a paired device's. Without it the pane is always offered. */
  when?(device: boolean): boolean;
}

export const SETTINGS_PANES: readonly PaneEntry[] = [
  {
    id: "general",
    label: "General",
    View: lazyView(() => import("./general/GeneralPane.js"), "GeneralPane"),
    when: () => gavroveskDesktop?.desktopSettings !== undefined,
  },
  { id: "setup", label: "Setup", View: lazyView(() => import("./setup/SetupPane.js"), "SetupPane") },
  {
    id: "providers",
    label: "Providers",
    View: lazyView(() => import("./providers/ProvidersPane.js"), "ProvidersPane"),
  },
  { id: "agents", label: "Agents", View: lazyView(() => import("./agents/AgentsPane.js"), "AgentsPane") },
  {
    id: "appearance",
    label: "Appearance",
    View: lazyView(() => import("./general/GeneralPane.js"), "AppearancePane"),
    when: () => hasAppIcons,
  },
  {
    id: "remote",
    label: "Remote",
    View: lazyView(() => import("./remote/RemotePane.js"), "RemotePane"),
    when: (device) => !device,
  },
  { id: "licences", label: "Licenses", View: lazyView(() => import("./licences/LicencesPane.js"), "LicencesPane") },
  { id: "about", label: "About", View: lazyView(() => import("./about/AboutPane.js"), "AboutPane") },
];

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
  /** Takes the whole record, also what no pane shows. */
  onSave(settings: AgentSettings): void;
  connections: Connections;
  onPane(pane: SettingsPane): void;
}
