// Opens a terminal window on the person's desktop, for agent programs that sign in nowhere else. The window runs the
// command and then leaves the person at their own shell.

import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { type Env, findCommand, hasScreen, quoteWords } from "../env.js";

export interface TerminalLaunch {
  file: string;
  args: string[];
  /** A file to write first. */
  script?: { path: string; text: string };
  /** The arguments are quoted for the Windows command interpreter already. */
  verbatim?: boolean;
}

type Finder = (program: string) => string | null;

/** In the order in which they are tried, with what each wants before the command. */
export const LINUX_TERMINALS: ReadonlyMap<string, readonly string[]> = new Map([
  ["x-terminal-emulator", ["-e"]],
  ["xdg-terminal-exec", []],
  ["gnome-terminal", ["--"]],
  ["ptyxis", ["--"]],
  ["konsole", ["-e"]],
  ["xfce4-terminal", ["-x"]],
  ["kitty", []],
  ["alacritty", ["-e"]],
  ["ghostty", ["-e"]],
  ["foot", []],
  ["wezterm", ["start", "--"]],
]);

/** The last line of a `.command` file, which keeps its window open. */
export const LOGIN_SHELL = `exec "\${SHELL:-/bin/zsh}" -l`;

/** False when there is no terminal to open. The hub neither waits for the window nor ends it. */
export async function openTerminal(
  command: readonly string[],
  folder: string,
  platform: NodeJS.Platform = process.platform,
  env: Env = process.env,
): Promise<boolean> {
  const launcher = join(folder, `vesk-${process.pid}-${Date.now()}.command`);
  const launch = terminalLaunch(platform, command, (program) => findCommand(program, env, platform), env, launcher);
  if (!launch) return false;
  if (launch.script) {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(launch.script.path, launch.script.text, { mode: 0o700 });
  }
  const windowsVerbatimArguments = launch.verbatim ?? false;
  const child = spawn(launch.file, launch.args, { detached: true, stdio: "ignore", env, windowsVerbatimArguments });
  await once(child, "spawn");
  child.unref();
  return true;
}

export const hasTerminal = (platform: NodeJS.Platform = process.platform, env: Env = process.env): boolean =>
  terminalLaunch(platform, ["true"], (program) => findCommand(program, env, platform), env, "/dev/null") !== null;

export function terminalLaunch(
  platform: NodeJS.Platform,
  command: readonly string[],
  find: Finder,
  env: Env,
  launcher: string,
): TerminalLaunch | null {
  if (command.length === 0) return null;
  if (platform === "win32") return onWindows(command, find, env);
  if (platform !== "darwin") return onLinux(command, find, env);
  const text = `#!/bin/sh\n${quoteWords(command)}\n${LOGIN_SHELL}\n`;
  return { file: "/usr/bin/open", args: ["-a", "Terminal", launcher], script: { path: launcher, text } };
}

function onWindows(command: readonly string[], find: Finder, env: Env): TerminalLaunch {
  const words = command.map(winArg);
  // Windows Terminal splits its line at ";", and drops the quotes that keep cmd.exe from splitting a folder "R&D".
  const plain = words.every((word, i) => word === command[i]);
  const wt = plain && find("wt");
  if (wt) return { file: wt, args: ["new-tab", "cmd.exe", "/k", ...command] };
  // /k strips a quote that comes first.
  const line = ['start "Vesk" cmd.exe /k', ...(plain ? [] : ["call"]), ...words].join(" ");
  return { file: env.ComSpec || env.COMSPEC || "cmd.exe", args: ["/d", "/c", line], verbatim: true };
}

function onLinux(command: readonly string[], find: Finder, env: Env): TerminalLaunch | null {
  if (!hasScreen("linux", env)) return null;
  const chosen = env.TERMINAL?.trim();
  for (const name of [...(chosen ? [chosen] : []), ...LINUX_TERMINALS.keys()]) {
    const file = find(name);
    if (file) return { file, args: [...(LINUX_TERMINALS.get(basename(name)) ?? ["-e"]), ...thenShell(command)] };
  }
  return null;
}

export const thenShell = (command: readonly string[]): string[] => [
  "/bin/sh",
  "-c",
  `"$0" "$@"; exec "\${SHELL:-/bin/sh}"`,
  ...command,
];

/** One word for the Windows command interpreter, which would expand `%VAR%` even between quotes. */
export function winArg(word: string): string {
  if (/["%\r\n\0]/.test(word)) throw new Error(`Cannot pass ${JSON.stringify(word)} to cmd.exe.`);
  return word === "" || /[\s&|<>^();]/.test(word) ? `"${word}"` : word;
}
