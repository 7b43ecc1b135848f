// The solder-mask colour that the person chose for the application's icon. The installed icon stays black.

import { writeFileSync } from "node:fs";
import { readObject } from "@gavrovesk/hub/files";
import type { AppIcons } from "@gavrovesk/protocol/desktop";
import { app, BrowserWindow, nativeImage } from "electron";
import { ownFile, userFile } from "./state.js";

const APP_ICONS = [
  { id: "black", label: "Black" },
  { id: "green", label: "Green" },
  { id: "purple", label: "Purple" },
];

/**
 * Holds one of the ids in APP_ICONS at all times, since both places that assign it go through
 * known().
 */
let appIcon = "black";

/**
 * Gives undefined for anything not listed, so what comes from the page or the file becomes part of
 * a path only after it matched an id.
 */
const known = (wanted: unknown) => APP_ICONS.find(({ id }) => id === wanted)?.id;

export const appIconFile = (id = appIcon): string => ownFile(`app-icons/${id}.png`);

export function loadAppIcon(): void {
  appIcon = known(readObject(userFile("app-icon.json"))?.id) ?? appIcon;
}

export function applyAppIcon(): void {
  // A missing or unreadable picture gives an empty image rather than an error; leaving here keeps
  // the icon that is showing.
  const picture = nativeImage.createFromPath(appIconFile());
  if (picture.isEmpty()) return;
  // Elsewhere than on macOS the icon belongs to each window, so this reaches only the windows open
  // now.
  if (process.platform === "darwin") app.dock?.setIcon(picture);
  else for (const window of BrowserWindow.getAllWindows()) window.setIcon(picture);
}

export function appIcons(): AppIcons {
  const image = (id: string) =>
    nativeImage.createFromPath(appIconFile(id)).resize({ width: 96, height: 96 }).toDataURL();
  return { current: appIcon, options: APP_ICONS.map((icon) => ({ ...icon, image: image(icon.id) })) };
}

export function setAppIcon(wanted: unknown): boolean {
  const id = known(wanted);
  if (!id) return false;
  // The choice shows before it is written: if the write throws, it holds for this run only.
  appIcon = id;
  applyAppIcon();
  writeFileSync(userFile("app-icon.json"), JSON.stringify({ id }));
  return true;
}
