// Looks for a newer version, downloads it, and installs it when the application quits. Only a check that the
// person asked for shows a box.

import { join } from "node:path";
import { readObject } from "@gavrovesk/hub/files";
import { defaultsDir } from "@gavrovesk/hub/shipped/data";
import { isEndpoint } from "@gavrovesk/hub/usage";
import { app, dialog } from "electron";
import type { AppUpdater } from "electron-updater";
import { notify } from "./notify.js";
import { lookOnceMore, mayQuit } from "./quit.js";
import { followOwnFile } from "./settings.js";
import { NAME, state } from "./state.js";
import { mayLeavePage } from "./window.js";

const FIRST_CHECK_MS = 60_000;
const CHECK_EVERY = 21_600_000;

let updater: Promise<AppUpdater> | undefined;
let onReady: (version: string) => void = () => {};
/** The version that is downloaded. */
let ready: string | null = null;
/** The person asked for the check under way. */
let manual = false;

export function startUpdates(listener: (version: string) => void): void {
  onReady = listener;
  if (!installed() || !endpoint()) return;
  setTimeout(() => checkForUpdates(false), FIRST_CHECK_MS);
  setInterval(() => checkForUpdates(false), CHECK_EVERY);
}

export function checkForUpdates(asked = true): void {
  const address = endpoint();
  if (!address) box("This build has nowhere to look for updates.");
  else if (!installed())
    box(`Updates come with the app from ${new URL(address).hostname}`, "This copy wasn’t installed from there.");
  else if (ready === null) {
    manual ||= asked;
    updater ??= makeUpdater(address);
    // Failures arrive as the updater's "error" event, too; the download fails apart from the check.
    updater.then(async (made) => (await made.checkForUpdates())?.downloadPromise).catch(() => {});
  } else if (asked) box(`${NAME} ${ready} is ready`, "Restart to update.");
}

export async function restartToUpdate(): Promise<void> {
  // On macOS the installer starts only when the window has closed, and that may be a while after the click: the window
  // asks then. Elsewhere it starts before the application quits, so the page is asked here.
  const asksLater = process.platform === "darwin";
  if (ready === null || !(asksLater || (await mayLeavePage()))) return;
  await lookOnceMore();
  if (!mayQuit()) return;
  state.leaving = !asksLater;
  // An install that fails leaves the application running.
  (await updater)
    ?.once("error", () => {
      state.quitting = state.leaving = false;
    })
    .quitAndInstall();
}

async function makeUpdater(address: string): Promise<AppUpdater> {
  const { autoUpdater } = (await import("electron-updater")).default;
  const system = process.platform === "darwin" ? "mac" : process.platform === "win32" ? "win" : "linux";
  const url = `${address.replace(/\/+$/, "")}/updates/${system}`;
  autoUpdater.logger = null;
  autoUpdater.autoDownload = true;
  autoUpdater.autoInstallOnAppQuit = true;
  autoUpdater.setFeedURL({ provider: "generic", url, useMultipleRangeRequest: false });
  autoUpdater.on("update-not-available", () =>
    outcome(`${NAME} is up to date`, `Version ${app.getVersion()} is the newest.`),
  );
  autoUpdater.on("update-available", ({ version }) =>
    outcome(`Downloading ${NAME} ${version}`, "You’ll be asked to restart when it’s ready."),
  );
  autoUpdater.on("error", () =>
    outcome("Couldn’t check for updates", "Check your connection and try again.", "warning"),
  );
  // An AppImage has its version in its name.
  autoUpdater.on("appimage-filename-updated", followOwnFile);
  autoUpdater.on("update-downloaded", ({ version }) => {
    ready = version;
    onReady(version);
    notify(`${NAME} ${version} is ready`, "Restart to update.", restartToUpdate);
  });
  return autoUpdater;
}

function endpoint(): string | null {
  const given = readObject(join(defaultsDir(), "updates.json"))?.endpoint;
  return isEndpoint(given) && URL.canParse(given) ? given : null;
}

/** On Linux the updater can only replace an AppImage, and says nothing anywhere else. */
const installed = () => app.isPackaged && (process.platform !== "linux" || Boolean(process.env.APPIMAGE));

function outcome(...shown: Parameters<typeof box>): void {
  if (manual) box(...shown);
  manual = false;
}

function box(message: string, detail?: string, type: "info" | "warning" = "info"): void {
  void dialog.showMessageBox({ type, message, detail });
}
