// The environment that the hub and everything it starts inherit. A program started from an icon gets a bare search
// path, without what the person's shell adds, and inside an AppImage one that leads into a mount which vanishes.

import { homedir, userInfo } from "node:os";
import { join, posix, win32 } from "node:path";
import { type Env, pathOf, withPath } from "@gavrovesk/hub/env";
import { readObject } from "@gavrovesk/hub/files";
import { run } from "@gavrovesk/hub/run";
import { defaultsDir } from "@gavrovesk/hub/shipped/data";
import { isText, listOf, recordOf } from "@gavrovesk/protocol/json";

/** Parts the path from whatever the shell's start-up files print. */
const MARKER = "__VESK_PATH__";
const SHELL_MS = 4000;

const APPIMAGE_VARS = ["APPDIR", "APPIMAGE", "ARGV0", "OWD"];
const APPIMAGE_LISTS = [
  "LD_LIBRARY_PATH",
  "PYTHONPATH",
  "PYTHONHOME",
  "PERLLIB",
  "XDG_DATA_DIRS",
  "GSETTINGS_SCHEMA_DIR",
  "QT_PLUGIN_PATH",
  "GST_PLUGIN_PATH",
  "GST_PLUGIN_SYSTEM_PATH",
  "GST_PLUGIN_SYSTEM_PATH_1_0",
  "GTK_PATH",
  "GDK_PIXBUF_MODULE_FILE",
  "GIO_EXTRA_MODULES",
];

/**
 * The login shell's search path, then the present one, then the folders where agent programs and tools get installed.
 */
export async function userPath(env: Env = process.env): Promise<string> {
  const windows = process.platform === "win32";
  const delimiter = windows ? ";" : ":";
  const known = knownFolders(process.platform, env, homedir(), agentFolders(defaultsDir(env)));
  const ofShell = windows ? "" : await shellPath(env);
  const folders = [...ofShell.split(delimiter), ...pathOf(env).split(delimiter), ...known];
  return [...new Set(folders.filter((folder) => folder !== ""))].join(delimiter);
}

async function shellPath(env: Env): Promise<string> {
  const { error, stdout } = await run(loginShell(env, accountShell()), ["-ilc", `printf "${MARKER}%s" "$PATH"`], {
    env: { ...childEnv(env, pathOf(env)), TERM: "dumb" },
    timeoutMs: SHELL_MS,
  });
  const at = stdout.indexOf(MARKER);
  return error || at < 0 ? "" : stdout.slice(at + MARKER.length).trim();
}

export const loginShell = (env: Env, ofAccount: string | null): string => env.SHELL || ofAccount || "/bin/sh";

function accountShell(): string | null {
  try {
    return userInfo().shell;
  } catch {
    return null; // a user that the system's database doesn't know
  }
}

export function knownFolders(system: NodeJS.Platform, env: Env, home: string, agents: readonly string[]): string[] {
  const { join } = system === "win32" ? win32 : posix;
  const own = [".local/bin", ...agents, ".bun/bin"].map((folder) => join(home, ...folder.split("/")));
  const further =
    system === "win32"
      ? [
          join(env.APPDATA || join(home, "AppData", "Roaming"), "npm"),
          join(env.LOCALAPPDATA || join(home, "AppData", "Local"), "Programs"),
          join(home, "scoop", "shims"),
          join(env.ProgramFiles || "C:\\Program Files", "Git", "cmd"),
        ]
      : system === "linux"
        ? [
            join(home, ".npm-global/bin"),
            "/home/linuxbrew/.linuxbrew/bin",
            join(home, ".linuxbrew/bin"),
            "/snap/bin",
            "/usr/local/bin",
          ]
        : ["/opt/homebrew/bin", "/usr/local/bin"];
  return [...new Set(own), ...further];
}

/** Where the agent programs of the defaults install themselves, below the home folder. */
export function agentFolders(defaults: string): string[] {
  const agents = listOf(readObject(join(defaults, "agents.json"))?.agents);
  const folders = agents.flatMap((agent) => listOf(recordOf(agent).paths).filter(isText));
  return [...new Set(folders.filter((folder) => !folder.includes("..")))];
}

export function childEnv(base: Env, path: string, system: NodeJS.Platform = process.platform): Env {
  const env = withPath(base, path, system);
  // Left by a KiCad whose toolbar button started us; they name that one editor.
  for (const name of Object.keys(env)) if (name.toUpperCase().startsWith("KICAD_API_")) delete env[name];
  if (system !== "linux" || !(base.APPDIR || base.APPIMAGE)) return env;

  const mount = base.APPDIR?.replace(/\/+$/, "");
  const outside = (entry: string) => entry !== "" && !(mount && `${entry}/`.startsWith(`${mount}/`));
  for (const name of APPIMAGE_VARS) delete env[name];
  for (const name of [...APPIMAGE_LISTS, "PATH"]) {
    const kept = env[name]?.split(":").filter(outside).join(":");
    if (kept) env[name] = kept;
    else delete env[name];
  }
  return env;
}
