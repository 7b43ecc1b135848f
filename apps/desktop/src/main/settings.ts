// Settings › General, and what follows from it when the last window closes.

import type { DesktopSettings } from "@gavrovesk/protocol/desktop";
import { app } from "electron";
import { BACKGROUND_FLAG, DEFAULTS, loadSettings, saveSettings, setLoginFile, trayPlace } from "../background.js";
import { notify } from "./notify.js";
import { askToQuit } from "./quit.js";
import { NAME, ownCommand, snapshot, state, userFile } from "./state.js";
import { lookAtHub } from "./status.js";

let settings = { ...DEFAULTS };

const file = () => userFile("desktop.json");

export function readSettings(): void {
  settings = loadSettings(file());
}

export const generalState = (): DesktopSettings => ({
  keepRunning: settings.keepRunning,
  openAtLogin: settings.openAtLogin,
  place: trayPlace,
});

export function setDesktopSetting(key: unknown, value: unknown): DesktopSettings | null {
  if (typeof value !== "boolean" || (key !== "keepRunning" && key !== "openAtLogin")) return null;
  if (key === "openAtLogin") setOpenAtLogin(value);
  settings[key] = value;
  saveSettings(file(), settings);
  return generalState();
}

function setOpenAtLogin(on: boolean): void {
  const [path, ...args] = ownCommand();
  if (process.platform === "win32")
    app.setLoginItemSettings({ openAtLogin: on, path, args: [...args, BACKGROUND_FLAG] });
  else setLoginFile(on, [path, ...args]);
}

/** An update may have given the application's file another name: the system goes on starting it at login. */
export function followOwnFile(path: string): void {
  if (settings.openAtLogin) setLoginFile(true, [path]);
}

export function lastWindowClosed(): void {
  if (snapshot) app.quit();
  else if (!settings.keepRunning) void askToQuit();
  else if (!settings.toldBackground) void tellOfBackground();
}

async function tellOfBackground(): Promise<void> {
  // Another computer's client has no hub that a phone could reach.
  const status = state.remote ? null : await lookAtHub();
  const why = status?.remote?.on ? " so your phone can reach it" : "";
  if (!notify(NAME, `${NAME} is still running in the ${trayPlace}${why}.`)) return;
  settings.toldBackground = true;
  try {
    saveSettings(file(), settings);
  } catch {
    // a full disk: the person is told once more
  }
}
