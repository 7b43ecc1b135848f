// The icon in the tray or the menu bar, which shows that the application runs and what its agents do.

import { plural } from "@gavrovesk/protocol/text";
import type { HubStatus } from "@gavrovesk/protocol/wire/chats";
import { Menu, type MenuItemConstructorOptions, Tray } from "electron";
import { NAME, ownFile } from "./state.js";

export interface TrayActions {
  open(): void;
  /** Absent in another computer's client. */
  openInBrowser?(): void;
  settings(): void;
  checkForUpdates(): void;
  restartToUpdate(): void;
  quit(): void;
}

export interface TrayState {
  agents: number;
  remote?: HubStatus["remote"];
  clientOf?: string;
  /** The version that is ready to be installed. */
  update?: string;
}

// macOS tints a picture whose name ends in "Template".
const PICTURES: Partial<Record<NodeJS.Platform, string>> = { darwin: "trayTemplate.png", win32: "tray.png" };
const SEPARATOR = { type: "separator" } as const;

export class MenuBar {
  readonly #tray = new Tray(ownFile(`app-icons/${PICTURES[process.platform] ?? "tray@2x.png"}`));
  readonly #actions: TrayActions;
  #state: TrayState = { agents: 0 };
  #shown = "";

  constructor(actions: TrayActions) {
    this.#actions = actions;
    this.#tray.setToolTip(NAME);
    if (process.platform === "win32") this.#tray.on("click", () => actions.open());
  }

  set(patch: Partial<TrayState>): void {
    this.#state = { ...this.#state, ...patch };
    this.render();
  }

  /** Only when something reads differently: a new menu closes the one that the person has open. */
  render(): void {
    const items = this.#items();
    const labels = JSON.stringify(items.map(({ label, type }) => label ?? type));
    if (labels === this.#shown) return;
    this.#shown = labels;
    this.#tray.setContextMenu(Menu.buildFromTemplate(items));
  }

  #items(): MenuItemConstructorOptions[] {
    const { agents, remote, clientOf, update } = this.#state;
    const { open, openInBrowser, settings, checkForUpdates, restartToUpdate, quit } = this.#actions;
    const item = (label: string, act: () => void) => ({ label, click: () => act() });
    const facts = [
      `${NAME} is running`,
      clientOf !== undefined && `Connected to ${clientOf}`,
      agents > 0 && `Agents: ${agents} working`,
      remote !== undefined && `Remote: ${remote.on ? `${plural(remote.connected, "device")} connected` : "Off"}`,
    ];
    return [
      ...facts.flatMap((label) => (label ? [{ label, enabled: false }] : [])),
      SEPARATOR,
      item(`Open ${NAME}`, open),
      ...(openInBrowser ? [item("Open in Browser", openInBrowser)] : []),
      item("Settings…", settings),
      SEPARATOR,
      update ? item(`Restart to Update to ${update}`, restartToUpdate) : item("Check for Updates…", checkForUpdates),
      SEPARATOR,
      item(`Quit ${NAME}`, quit),
    ];
  }
}
