// What all outside programs share: the search path, the file that a command runs, how a program is started, and how it
// is ended with everything it started. Each function takes the operating system last and then keeps to its rules
// exactly, so that the Windows rules can be tried anywhere.

import { type ChildProcess, execFile, type SpawnOptions, spawn } from "node:child_process";
import { accessSync, constants, lstatSync } from "node:fs";
import { join, win32 } from "node:path";
import { promisify } from "node:util";
import { isFile } from "./files.js";

export type Env = Record<string, string | undefined>;

/** What is really started for a command. */
export interface Launch {
  file: string;
  args: string[];
  /** The arguments are quoted for the Windows command interpreter already and must reach it as they are. */
  verbatim: boolean;
}

/** Starts a command, without a window. Throws, before anything starts, for an argument that can't be passed. */
export function spawnCommand(command: string, args: readonly string[], options: SpawnOptions = {}): ChildProcess {
  const started = launch(command, args, options.env ?? process.env);
  return spawn(started.file, started.args, {
    ...options,
    windowsHide: true,
    ...(started.verbatim && { windowsVerbatimArguments: true }),
  });
}

/** Windows can't start a .cmd or .bat file by itself: its command interpreter does. */
export function launch(
  command: string,
  args: readonly string[],
  env: Env = process.env,
  system: NodeJS.Platform = process.platform,
): Launch {
  const file = findCommand(command, env, system) ?? command;
  if (system !== "win32" || !/\.(cmd|bat)$/i.test(file)) return { file, args: [...args], verbatim: false };
  const line = [file, ...args].map(cmdQuote).join(" ");
  return { file: env.ComSpec || env.COMSPEC || "cmd.exe", args: ["/d", "/s", "/c", `"${line}"`], verbatim: true };
}

/** Quotes an argument for the Windows command interpreter, which would expand `%VAR%` even between quotes. */
export function cmdQuote(arg: string): string {
  if (/[%"\r\n\0]/.test(arg)) throw new Error(`Cannot pass ${JSON.stringify(arg)} to a .cmd program.`);
  const closing = /\\*$/.exec(arg)![0];
  return `"${arg}${closing}"`;
}

/** A text as one word for sh. */
export const shQuote = (word: string): string => `'${word.replaceAll("'", "'\\''")}'`;

/** Words as one sh text that reads as just these words. */
export const quoteWords = (words: readonly string[]): string => words.map(shQuote).join(" ");

/** The search path of an environment; Windows may spell its name `Path`. */
export function pathOf(env: Env = process.env, system: NodeJS.Platform = process.platform): string {
  if (system !== "win32") return env.PATH ?? "";
  const name = Object.keys(env).find((key) => isPathName(key, system));
  return (name !== undefined && env[name]) || "";
}

/** The environment with another search path, and only one, however Windows spelt the old one's name. */
export function withPath(env: Env, value: string, system: NodeJS.Platform = process.platform): Env {
  const others = Object.entries(env).filter(([name]) => !isPathName(name, system));
  return { ...Object.fromEntries(others), PATH: value };
}

/**
 * For programs that read texts by the locale. A hub that was started without one, or with one that isn't installed, has
 * them lose a "µ": KiCad then leaves a part of "100µF" out of its circuit.
 */
export const inUtf8 = (env: Env, system: NodeJS.Platform = process.platform): Env =>
  system === "linux" ? { ...env, LC_ALL: "C.UTF-8" } : env;

/** The environment with folders ahead of its search path. */
export function pathWith(env: Env, folders: readonly string[], system: NodeJS.Platform = process.platform): Env {
  const current = pathOf(env, system) || (system === "win32" ? "" : "/usr/bin:/bin");
  const value = [...folders, current].filter((piece) => piece !== "").join(separator(system));
  return withPath(env, value, system);
}

/** Puts folders ahead of the search path, in place; answers those that were not on it. */
export function prependPath(
  folders: readonly string[],
  env: Env = process.env,
  system: NodeJS.Platform = process.platform,
): string[] {
  return addToPath(folders, env, system, "front");
}

/** Puts folders at the end of the search path, in place; answers those that were not on it. */
export function appendPath(
  folders: readonly string[],
  env: Env = process.env,
  system: NodeJS.Platform = process.platform,
): string[] {
  return addToPath(folders, env, system, "end");
}

/** By environment: the folders that only Vesk put on its search path. The person's terminal may not search them. */
const ownFolders = new WeakMap<Env, Set<string>>();

export function addToPath(
  folders: readonly string[],
  env: Env,
  system: NodeJS.Platform,
  place: "front" | "end",
): string[] {
  const windows = system === "win32";
  const same = (folder: string) => (windows ? folder.toLowerCase() : folder);
  const current = pathOf(env, system)
    .split(separator(system))
    .filter((folder) => folder !== "");
  const known = new Set(current.map(same));
  const added = [...new Set(folders)].filter((folder) => folder !== "" && !known.has(same(folder)));
  if (added.length === 0) return [];
  ownFolders.set(env, new Set([...(ownFolders.get(env) ?? []), ...added]));
  const name = windows ? (Object.keys(env).find((key) => isPathName(key, system)) ?? "Path") : "PATH";
  env[name] = (place === "front" ? [...added, ...current] : [...current, ...added]).join(separator(system));
  return added;
}

const separator = (system: NodeJS.Platform) => (system === "win32" ? ";" : ":");

const isPathName = (name: string, system: NodeJS.Platform) =>
  (system === "win32" ? name.toUpperCase() : name) === "PATH";

/** The full path of the file that a command runs, or null. */
export function findCommand(
  command: string,
  env: Env = process.env,
  system: NodeJS.Platform = process.platform,
): string | null {
  if (command === "") return null;
  const windows = system === "win32";
  const extensions = windows
    ? (env.PATHEXT || env.Pathext || ".COM;.EXE;.BAT;.CMD").split(";").filter((ext) => ext !== "")
    : [];
  const bases = (windows ? /[\\/]/ : /\//).test(command)
    ? [command]
    : pathOf(env, system)
        .split(separator(system))
        .filter((folder) => folder !== "")
        .map((folder) => join(windows ? folder.replace(/^"(.*)"$/, "$1") : folder, command));
  for (const base of bases) {
    if (!windows) {
      if (isFile(base) && isExecutable(base)) return base;
      continue;
    }
    const complete = extensions.some((ext) => base.toLowerCase().endsWith(ext.toLowerCase()));
    for (const file of complete ? [base, ...extensions.map((ext) => base + ext)] : extensions.map((ext) => base + ext))
      if (isWindowsProgram(file)) return file;
  }
  return null;
}

/**
 * A program's command line for the person's terminal: with the program's path where its name alone would not find it
 * there. On Windows that terminal is PowerShell's.
 */
export function terminalLine(
  line: string,
  path: string | null,
  env: Env = process.env,
  system: NodeJS.Platform = process.platform,
): string {
  const [command = "", ...args] = line.trim().split(/\s+/);
  const folders = pathOf(env, system)
    .split(separator(system))
    .filter((folder) => !ownFolders.get(env)?.has(folder));
  const theirs = withPath(env, folders.join(separator(system)), system);
  if (path === null || findCommand(command, theirs, system) === path) return line;
  const isPlain = system === "win32" ? /^[\p{L}\d:\\/._-]+$/u : /^[\p{L}\d/._+-]+$/u;
  const program = system === "win32" ? `& '${path.replaceAll("'", "''")}'` : shQuote(path);
  return [isPlain.test(path) ? path : program, ...args].join(" ");
}

/** Whether a command is found on the hub's own search path. */
export function onPath(command: string): boolean {
  return findCommand(command) !== null;
}

/**
 * Ends a child with everything it started. Elsewhere than on Windows this needs `group` and a child that was started
 * as the leader of its own process group; without `group` only the child gets the signal. Never throws.
 */
export function killTree(
  child: ChildProcess,
  signal: NodeJS.Signals = "SIGTERM",
  group = false,
  system: NodeJS.Platform = process.platform,
): void {
  // A child that never started has no pid, and Node 20's `child.kill` then signals process 0: our own whole group.
  if (child.pid === undefined) return;
  try {
    if (system === "win32") {
      const killer = spawn("taskkill", ["/T", "/F", "/PID", String(child.pid)], { stdio: "ignore", windowsHide: true });
      killer.on("error", () => child.kill(signal));
    } else if (group) process.kill(-child.pid, signal);
    else child.kill(signal);
  } catch {
    // it had ended already
  }
}

/** Whether a process exists, be it another user's. */
export function alive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

/** Whether a program can show a window: on Linux a service, or a hub that was started over SSH, has no screen. */
export const hasScreen = (system: NodeJS.Platform = process.platform, env: Env = process.env): boolean =>
  ["darwin", "win32"].includes(system) || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);

/**
 * Whether the hub's home lies outside the user's profile on Windows. File modes protect nothing there: who may read a
 * folder follows from where it lies.
 */
export function homeNeedsWarning(home: string, profile: string, system: NodeJS.Platform = process.platform): boolean {
  if (system !== "win32") return false;
  const way = win32.relative(win32.resolve(profile), win32.resolve(home));
  return way === ".." || way.startsWith("..\\") || win32.isAbsolute(way);
}

/**
 * Arguments for icacls that leave a folder to one user, SYSTEM and the administrators. They are named by identifiers,
 * since their names differ with the language of Windows.
 */
export function privateAclArgs(folder: string, user: string): string[] {
  const grants = [user, "S-1-5-18", "S-1-5-32-544"].flatMap((id) => ["/grant:r", `*${id}:(OI)(CI)F`]);
  return [folder, "/inheritance:r", ...grants];
}

/** Makes a folder this Windows user's alone; answers whether that was done. */
export async function makeHomePrivate(home: string): Promise<boolean> {
  const options = { timeout: 15_000, windowsHide: true };
  try {
    const { stdout } = await promisify(execFile)("whoami", ["/user", "/fo", "csv", "/nh"], options);
    const user = /"(S-1-[\d-]+)"/.exec(stdout)?.[1];
    if (user === undefined) return false;
    await promisify(execFile)("icacls", privateAclArgs(home, user), options);
    return true;
  } catch {
    return false;
  }
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * A regular file, or an app execution alias: a link in a WindowsApps folder that can't be followed and yet runs.
 * The python aliases there only open the Store.
 */
function isWindowsProgram(path: string): boolean {
  const alias = /[\\/]WindowsApps[\\/]([^\\/]+)$/i.exec(path)?.[1];
  if (alias !== undefined && /^python3?(\.exe)?$/i.test(alias)) return false;
  if (isFile(path)) return true;
  try {
    return alias !== undefined && lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}
