// The hub's command line.

import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { VERSION } from "../shipped/version.js";

/**
 * Options are padded to 13 characters, so every description starts in the same column, as long as
 * no option is longer than that.
 */
export const USAGE = [
  "Usage: gavrovesk [--port N] [--home DIR] [--ui DIR] [--open]",
  "",
  ...[
    ["--port N", "Port on 127.0.0.1 (default 3870, or GAVROVESK_PORT; 0 picks a free one)"],
    ["--home DIR", "Where the hub keeps its log, sign-in secret and caches (default ~/.gavrovesk, or GAVROVESK_HOME)"],
    ["--ui DIR", "The built UI to serve (default packages/ui/dist)"],
    ["--open", "Also open Vesk in the browser, signed in (starting the hub first if it isn't running)"],
    ["--help", "Show this help"],
    ["--version", "Show the version"],
  ].map(([option, what]) => `  ${option!.padEnd(13)}${what}`),
].join("\n");

export interface Options {
  port: number;
  home: string;
  /** The folder of the built UI where one was given. */
  ui: string | null;
  open: boolean;
}

/** Reads the command line. Ends the process after `--help` and `--version`, and with status 2 when it can't be read. */
export function options(): Options {
  const { port, home, ui, open, help, version } = parsed();
  // This comes before the port is checked, so `--help --port x` still prints the help. With both
  // flags the help wins.
  if (help || version) {
    console.log(help ? USAGE : VERSION);
    process.exit(0);
  }
  // An empty GAVROVESK_PORT counts as unset, but `--port ""` is kept by `??` and then refused.
  const named = port ?? (process.env.GAVROVESK_PORT || "3870");
  // Digits alone get through, so "-1", "1e3" and "80.5" are refused before `Number` could accept
  // them; 0 and 65535 both pass.
  if (!/^\d+$/.test(named) || Number(named) > 65535)
    refuse(`--port must be a port number from 0 to 65535 (got "${named}").`);
  return {
    port: Number(named),
    home: resolve(home ?? (process.env.GAVROVESK_HOME || join(homedir(), ".gavrovesk"))),
    ui: ui === undefined ? null : resolve(ui),
    open: open === true,
  };
}

/**
 * `parseArgs` is strict by default: an unknown option, a missing value or a stray word throws, and
 * ends in `refuse`.
 */
function parsed() {
  try {
    return parseArgs({
      options: {
        port: { type: "string" },
        home: { type: "string" },
        ui: { type: "string" },
        open: { type: "boolean" },
        help: { type: "boolean", short: "h" },
        version: { type: "boolean" },
      },
    }).values;
  } catch (error) {
    return refuse((error as Error).message);
  }
}

/**
 * Returns `never`, so callers need no value for the failed case.
 */
function refuse(problem: string): never {
  console.error(`${problem}\n\n${USAGE}`);
  process.exit(2);
}
