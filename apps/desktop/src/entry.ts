// The .desktop files by which a Linux desktop starts the application: at login, and for a `gavrovesk:` link, which is
// how KiCad's button reaches it. Electron only names the second one; nobody else writes it.

import { copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { Env } from "@gavrovesk/hub/env";
import { readTextOrNull } from "@gavrovesk/hub/files";
import { run } from "@gavrovesk/hub/run";

/** Electron must know it too: by this name desktops tell whose a window is. */
export const ENTRY_NAME = "gavro-vesk.desktop";

const SCHEME = "x-scheme-handler/gavrovesk";

/** @param then what follows the command: an option, or "%u" for the link */
export function entryText(command: readonly string[], then: string, more: readonly string[]): string {
  const exec = `${command.map(quoted).join(" ")} ${then}`;
  return `${["[Desktop Entry]", "Type=Application", "Name=Gavro Vesk", `Exec=${exec}`, ...more].join("\n")}\n`;
}

/** Only where it must be: without a desktop environment `xdg-open` reads the file itself, and knows no quotes. */
function quoted(word: string): string {
  if (/^[\w@+=:,./-]+$/.test(word)) return word;
  // The quotes' own escapes, and then those that every text in such a file has.
  return `"${word
    .replace(/["\\`$]/g, "\\$&")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%")}"`;
}

/**
 * Has the desktop hand over `gavrovesk:` links to this command.
 * @param icon a picture that is copied: an AppImage's own files are gone once it ends
 */
export async function takeLinks(
  command: readonly string[],
  icon: string,
  env: Env = process.env,
  home = homedir(),
): Promise<void> {
  const data = env.XDG_DATA_HOME || join(home, ".local", "share");
  const file = join(data, "applications", ENTRY_NAME);
  const picture = join(data, "icons", "gavro-vesk.png");
  const text = entryText(command, "%u", [`Icon=${picture}`, `MimeType=${SCHEME};`, "NoDisplay=true"]);
  if ((await readTextOrNull(file)) !== text) {
    for (const path of [file, picture]) mkdirSync(dirname(path), { recursive: true });
    copyFileSync(icon, picture);
    writeFileSync(file, text);
  }
  const { error, stderr } = await run("xdg-mime", ["default", ENTRY_NAME, SCHEME], { timeoutMs: 30_000 });
  if (error) throw new Error(stderr.trim() || error.message);
}
