// The application's menu. Nearly every item is a command that the page carries out.

import type { DesktopCommand } from "@gavrovesk/protocol/desktop";
import { STAGES } from "@gavrovesk/protocol/stages";
import { app, Menu, type MenuItemConstructorOptions } from "electron";
import { disconnect } from "./client.js";
import { appIconFile } from "./icon.js";
import { askToQuit } from "./quit.js";
import { NAME, state } from "./state.js";
import { checkForUpdates } from "./updates.js";
import { command } from "./window.js";

type Item = MenuItemConstructorOptions;

const MAC = process.platform === "darwin";
const SEPARATOR: Item = { type: "separator" };

/**
 * An item that passes a command to the page. Without a key the accelerator is undefined and the
 * item has no shortcut; "N" gives CmdOrCtrl+N.
 */
const sends = (label: string, name: DesktopCommand, key?: string, argument?: string): Item => ({
  label,
  accelerator: key && `CmdOrCtrl+${key}`,
  click: () => command(name, argument),
});

/** Electron's own role would ask about what ran at the last look at the hub. */
const quits = (label: string): Item => ({ label, accelerator: "CmdOrCtrl+Q", click: () => void askToQuit() });

/**
 * An empty list spreads to nothing, so an unwanted item leaves no gap in the template.
 */
const when = (wanted: boolean, ...items: Item[]) => (wanted ? items : []);
const roles = (...names: NonNullable<Item["role"]>[]): Item[] => names.map((role) => ({ role }));

/**
 * SETTINGS and UPDATES are shared because their place depends on the system: the application menu
 * on macOS, File and Help elsewhere.
 */
const SETTINGS = sends("Settings…", "settings", ",");
/**
 * The arrow keeps the click's own arguments out of checkForUpdates, whose parameter then defaults
 * to true: the person asked, so the outcome is shown in a box.
 */
const UPDATES: Item = { label: "Check for Updates…", click: () => checkForUpdates() };

/**
 * Takes the chosen icon and state.remote as they are at the call. The menu and the About panel
 * don't follow a later change until this runs again.
 */
export function buildMenu(): void {
  app.setAboutPanelOptions({ applicationName: NAME, applicationVersion: app.getVersion(), iconPath: appIconFile() });
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      ...when(MAC, { label: NAME, submenu: applicationItems() }),
      { label: "File", submenu: fileItems() },
      { role: "editMenu" },
      { label: "View", submenu: viewItems() },
      // On Linux Ctrl+. opens the input method's emoji picker.
      { label: "Agent", submenu: [sends("Stop", "stop", process.platform === "linux" ? undefined : ".")] },
      // Electron's own has a "Zoom" everywhere, which only macOS knows.
      MAC ? { role: "windowMenu" } : { label: "Window", submenu: roles("minimize", "close") },
      { label: "Help", ...(MAC && { role: "help" }), submenu: helpItems() },
    ]),
  );
}

const applicationItems = (): Item[] => [
  { role: "about", label: `About ${NAME}` },
  UPDATES,
  SEPARATOR,
  SETTINGS,
  SEPARATOR,
  { role: "services" },
  SEPARATOR,
  { role: "hide", label: `Hide ${NAME}` },
  ...roles("hideOthers", "unhide"),
  SEPARATOR,
  quits(`Quit ${NAME}`),
];

/**
 * A client of another computer gets Disconnect in place of the items that open or show files here
 * and the one that connects. The choice is made when the menu is built, which is why this is a
 * function.
 */
const fileItems = (): Item[] => [
  sends("New chat", "new-chat", "N"),
  sends("Open folder…", "open-folder", "O"),
  sends("Project info", "project-info", "I"),
  SEPARATOR,
  ...(state.remote
    ? [{ label: `Disconnect from ${state.remote.hub}`, click: disconnect }]
    : [
        sends("Open in KiCad", "open-in-kicad", "Shift+K"),
        sends(MAC ? "Show in Finder" : "Show in folder", "reveal", "Shift+R"),
        SEPARATOR,
        sends("Connect to computer…", "connect-computer"),
      ]),
  SEPARATOR,
  ...when(!MAC, SETTINGS, SEPARATOR),
  MAC ? { role: "close" } : quits(process.platform === "win32" ? "Exit" : "Quit"),
];

/**
 * The index starts at 0, so the first stage gets CmdOrCtrl+1 and sends its id along as the
 * argument. This works up to the ninth: "10" is no key.
 */
const viewItems = (): Item[] => [
  ...STAGES.map(({ id, label }, i) => sends(label, "stage", `${i + 1}`, id)),
  SEPARATOR,
  sends("Chats", "chats", "Shift+C"),
  SEPARATOR,
  ...roles("reload", "toggleDevTools"),
  SEPARATOR,
  ...roles("resetZoom", "zoomIn", "zoomOut"),
  SEPARATOR,
  { role: "togglefullscreen" },
];

/**
 * On macOS the update check and About stand in the application menu, so they are left out here.
 */
const helpItems = (): Item[] => [
  sends("Send Feedback…", "feedback"),
  SEPARATOR,
  ...when(!MAC, UPDATES, { label: `About ${NAME}`, click: () => app.showAboutPanel() }),
  sends("Licenses", "licences"),
];
