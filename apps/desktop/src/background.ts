// Whether the application stays when its window closes, and whether it starts at login.

import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { Env } from "@gavrovesk/hub/env";
import { readObject, replacePrivate } from "@gavrovesk/hub/files";
import { ENTRY_NAME, entryText } from "./entry.js";

export interface Settings {
  keepRunning: boolean;
  openAtLogin: boolean;
  /** The person has been told once that the application keeps running. */
  toldBackground: boolean;
}

/**
 * These stand in key by key for whatever a settings file lacks, so a new setting needs its default
 * here.
 */
export const DEFAULTS: Readonly<Settings> = { keepRunning: true, openAtLogin: false, toldBackground: false };
/**
 * setLoginFile puts this word into the command run at login, and startedInBackground finds it in
 * the arguments of that run.
 */
export const BACKGROUND_FLAG = "--background";
const AGENT_LABEL = "com.gavrovesk.vesk.login";

export const trayPlace = process.platform === "darwin" ? "menu bar" : "system tray";

export const startedInBackground = (): boolean => process.argv.includes(BACKGROUND_FLAG);

/**
 * Judges each flag by itself, so one bad value doesn't cost the others: `{"keepRunning": "no",
 * "openAtLogin": true}` gives true for both, the first from DEFAULTS, and toldBackground false.
 */
export function loadSettings(file: string): Settings {
  const saved = readObject(file) ?? {};
  const flag = (key: keyof Settings) => (typeof saved[key] === "boolean" ? saved[key] : DEFAULTS[key]);
  return { keepRunning: flag("keepRunning"), openAtLogin: flag("openAtLogin"), toldBackground: flag("toldBackground") };
}

export function saveSettings(file: string, settings: Settings): void {
  mkdirSync(dirname(file), { recursive: true });
  replacePrivate(file, `${JSON.stringify(settings, null, 2)}\n`);
}

/**
 * Writes or deletes the file by which macOS and Linux start a program at login.
 * @param command the program, and the arguments that make it this application
 */
export function setLoginFile(
  on: boolean,
  command: readonly string[],
  system: NodeJS.Platform = process.platform,
  env: Env = process.env,
  home = homedir(),
): void {
  // Both are worked out even for a removal, which then uses only the path. An empty
  // XDG_CONFIG_HOME counts as unset because of `||`.
  const [file, text] =
    system === "darwin"
      ? [join(home, "Library", "LaunchAgents", `${AGENT_LABEL}.plist`), launchAgent(command)]
      : [
          join(env.XDG_CONFIG_HOME || join(home, ".config"), "autostart", ENTRY_NAME),
          entryText(command, BACKGROUND_FLAG, ["X-GNOME-Autostart-enabled=true"]),
        ];
  if (on) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  } else rmSync(file, { force: true });
}

function launchAgent(command: readonly string[]): string {
  // The ampersand must go first: after the others, `<` would already be `&lt;` and end as
  // `&amp;lt;`.
  const xml = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  // Every word of the command gets a string of its own, so a path with spaces stays one argument
  // without quotes.
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key><string>${AGENT_LABEL}</string>
  <key>ProgramArguments</key>
  <array>${[...command, BACKGROUND_FLAG].map((word) => `<string>${xml(word)}</string>`).join("")}</array>
  <key>RunAtLoad</key><true/>
  <key>ProcessType</key><string>Interactive</string>
</dict>
</plist>
`;
}
