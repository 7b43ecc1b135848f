// Where KiCad keeps the person's documents, settings, and data for each version (plugins, templates, downloaded
// libraries), unless it is a Flatpak.

import { execFileSync } from "node:child_process";
import { homedir } from "node:os";
import { join } from "node:path";
import type { Env } from "../env.js";
import { readFileSync } from "../files.js";

/** What the folder operations read of a machine. */
export interface DocLookups {
  platform: NodeJS.Platform;
  env: Env;
  home: string;
  readText: (file: string) => string | null;
  /** What Windows says is the Documents folder. */
  windowsDocuments: () => string | null;
}

/** This machine, or the same with another home folder. */
export function realDocs(home = homedir()): DocLookups {
  return {
    platform: process.platform,
    env: process.env,
    home,
    readText: (file) => {
      try {
        return readFileSync(file, "utf8");
      } catch {
        return null;
      }
    },
    windowsDocuments: home === homedir() ? askWindowsDocuments : () => null,
  };
}

/** KiCad's documents folder: projects, and on macOS and Windows the data of each version. */
export function kicadDocuments(docs = realDocs()): string {
  return docs.env.KICAD_DOCUMENTS_HOME || join(userDocuments(docs), "KiCad");
}

/** The folder that holds one data folder per settings version ("9.0"). */
export function kicadDataHome(docs = realDocs()): string {
  const { env, home, platform } = docs;
  if (env.KICAD_DOCUMENTS_HOME) return env.KICAD_DOCUMENTS_HOME;
  return platform === "linux" ? join(env.XDG_DATA_HOME || join(home, ".local/share"), "kicad") : kicadDocuments(docs);
}

/** The folder that holds one settings folder per version. */
export function kicadSettingsHome({ env, home, platform }: Pick<DocLookups, "env" | "home" | "platform">): string {
  if (env.KICAD_CONFIG_HOME) return env.KICAD_CONFIG_HOME;
  if (platform === "darwin") return join(home, "Library/Preferences/kicad");
  if (platform === "win32") return join(env.APPDATA ?? join(home, "AppData/Roaming"), "kicad");
  return join(env.XDG_CONFIG_HOME || join(home, ".config"), "kicad");
}

function userDocuments(docs: DocLookups): string {
  const named =
    docs.platform === "win32" ? docs.windowsDocuments() : docs.platform === "linux" ? xdgDocuments(docs) : null;
  return named ?? join(docs.home, "Documents");
}

function xdgDocuments({ env, home, readText }: DocLookups): string | null {
  if (env.XDG_DOCUMENTS_DIR) return env.XDG_DOCUMENTS_DIR;
  const dirs = readText(join(env.XDG_CONFIG_HOME || join(home, ".config"), "user-dirs.dirs"));
  const value = dirs && /^[ \t]*XDG_DOCUMENTS_DIR[ \t]*=[ \t]*"?([^"\r\n]*)/m.exec(dirs)?.[1];
  return value ? value.replace(/^\$HOME(?=\/|$)/, () => home) : null;
}

let windowsDocuments: string | null | undefined;

/** Asks once; this holds the hub, for 10 seconds per program at the worst. */
function askWindowsDocuments(): string | null {
  if (windowsDocuments === undefined) windowsDocuments = registryDocuments() ?? shellDocuments();
  return windowsDocuments;
}

const ask = (program: string, args: string[]) =>
  execFileSync(program, args, {
    encoding: "utf8",
    timeout: 10_000,
    windowsHide: true,
    stdio: ["ignore", "pipe", "ignore"],
  });

function registryDocuments(): string | null {
  const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";
  try {
    const value = parseRegPersonal(ask("reg", ["query", key, "/v", "Personal"]));
    const folder = value === null ? null : expandWindowsVars(value, process.env);
    return folder?.includes("%") ? null : folder;
  } catch {
    return null;
  }
}

function shellDocuments(): string | null {
  const script = "[Console]::OutputEncoding=[Text.Encoding]::UTF8; [Environment]::GetFolderPath('MyDocuments')";
  try {
    return ask("powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", script]).trim() || null;
  } catch {
    return null;
  }
}

export function parseRegPersonal(output: string): string | null {
  return /^[ \t]*Personal[ \t]+REG_(?:EXPAND_)?SZ[ \t]+(.*\S)/im.exec(output)?.[1] ?? null;
}

/** Replaces each %NAME%; a name that is not set stays as written. */
export function expandWindowsVars(text: string, env: Env): string {
  return text.replace(/%([^%]+)%/g, (written, name: string) => {
    const key = Object.keys(env).find((other) => other.toUpperCase() === name.toUpperCase());
    return (key !== undefined && env[key]) || written;
  });
}
