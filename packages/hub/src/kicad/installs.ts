// Every KiCad on this machine with the Python that it runs on. Each major version has its own `pcbnew` module, which only
// its own Python imports.

import { existsSync, realpathSync } from "node:fs";
import { posix, win32 } from "node:path";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { findCommand } from "../env.js";
import { installedKicads, kicadCliVersion } from "./cli.js";

export interface KicadPrograms {
  /** The kicad-cli, links resolved. */
  cli: string;
  /** The folder of KiCad's programs. */
  bin: string;
  python: string;
}

export interface KicadInstall extends KicadPrograms {
  /** "10.0.7" */
  version: string;
  major: number;
}

/** Every KiCad that answers and has a Python, the newest first. */
export async function kicadInstalls(): Promise<KicadInstall[]> {
  const named = process.env.GAVROVESK_KICAD_CLI;
  const candidates = [...(named ? [named] : []), ...(await installedKicads()).map(({ cli }) => cli)];
  const found = new Map<string, KicadInstall>();
  for (const candidate of candidates) {
    const command = findCommand(candidate);
    if (command === null) continue;
    const programs = installAt(command);
    // Linux distributions build KiCad for the system's own Python.
    if (process.platform === "linux" && !existsSync(programs.python)) programs.python = "/usr/bin/python3";
    if (found.has(programs.cli) || !existsSync(programs.python)) continue;
    const version = await kicadCliVersion(programs.cli);
    if (version !== null) found.set(programs.cli, { ...programs, version, major: Number.parseInt(version, 10) });
  }
  return [...found.values()].sort((a, b) => naturalOrder(b.version, a.version));
}

/** The install of that major version, else the newest. */
export const kicadFor = (installs: readonly KicadInstall[], major: number): KicadInstall | null =>
  installs.find((install) => install.major === major) ?? installs[0] ?? null;

/** The programs of the install that a path to a kicad-cli leads to. */
export function installAt(cli: string, platform: NodeJS.Platform = process.platform): KicadPrograms {
  try {
    return installOf(realpathSync(cli), platform);
  } catch {
    return installOf(cli, platform);
  }
}

/** The programs beside a kicad-cli, as each system lays them out. */
export function installOf(cli: string, platform: NodeJS.Platform = process.platform): KicadPrograms {
  const { dirname, join } = platform === "win32" ? win32 : posix;
  const bin = dirname(cli);
  const inBundle = /[\\/]Contents[\\/]MacOS$/.test(bin);
  const python = inBundle
    ? join(dirname(bin), "Frameworks/Python.framework/Versions/Current/bin/python3")
    : join(bin, platform === "win32" ? "python.exe" : "python3");
  return { cli, bin, python };
}
