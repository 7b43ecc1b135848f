// What all outside programs share: the search path, the file that a command runs, and how a program is ended with
// everything it started. Each function takes the operating system last and then keeps to its rules exactly, so that
// the Windows rules can be tried anywhere.

import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants, lstatSync, statSync } from "node:fs";
import { join } from "node:path";

export type Env = Record<string, string | undefined>;

/** The search path of an environment; Windows may spell its name `Path`. */
export function pathOf(env: Env = process.env, system: NodeJS.Platform = process.platform): string {
  if (system !== "win32") return env.PATH ?? "";
  const name = Object.keys(env).find((key) => key.toUpperCase() === "PATH");
  return (name !== undefined && env[name]) || "";
}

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
        .split(windows ? ";" : ":")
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
  try {
    if (system === "win32" && child.pid !== undefined) {
      const killer = spawn("taskkill", ["/T", "/F", "/PID", String(child.pid)], { stdio: "ignore", windowsHide: true });
      killer.on("error", () => child.kill(signal));
    } else if (group && child.pid !== undefined) process.kill(-child.pid, signal);
    else child.kill(signal);
  } catch {
    // it had ended already
  }
}

function isFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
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
  try {
    if (isFile(path)) return true;
  } catch {
    // an alias can't be followed
  }
  try {
    return alias !== undefined && lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}
