// Settings › General, and what follows from it when the last window closes.

import type { DesktopSettings } from "@gavrovesk/protocol/desktop";
import { app } from "electron";
import { BACKGROUND_FLAG, DEFAULTS, loadSettings, saveSettings, setLoginFile, trayPlace } from "../background.js";
import { notify } from "./notify.js";
import { askToQuit } from "./quit.js";
import { NAME, ownCommand, snapshot, userFile } from "./state.js";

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
  else if (!settings.toldBackground) tellOfBackground();
}

function tellOfBackground(): void {
  if (!notify(NAME, `${NAME} is still running in the ${trayPlace} so your phone can reach it.`)) return;
  settings.toldBackground = true;
  try {
    saveSettings(file(), settings);
  } catch {
    // a full disk: the person is told once more
  }
}
