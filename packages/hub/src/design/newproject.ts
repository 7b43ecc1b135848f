// Makes the files of a new KiCad project, and has KiCad load them before anybody gets them. Writes nothing but a scratch
// folder.

import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { newBoard, newProject, newSchematic } from "@gavrovesk/kicad/newproject";
import { findCommand } from "../env.js";
import { type InstalledKicad, installedKicads, kicadCliVersion } from "../kicad/cli.js";
import { inScratchFolder } from "../kicad/scratch.js";
import { kicadEnv } from "../kicad/settings.js";
import { run } from "../run.js";
import type { NewFile, NewProject, NewProjectInput } from "./types.js";

/** Fails with a sentence for the agent. */
export async function makeNewProject(input: NewProjectInput): Promise<NewProject> {
  const name = projectFileName(input.name);
  if (name === null)
    throw new Error(
      `“${input.name}” can’t be a project file name. Give a name without / \\ : * ? " < > |, that doesn’t start with a dot, end with a dot or space, or be a name Windows reserves (CON, PRN, AUX, NUL, COM1–9, LPT1–9).`,
    );
  const { cli, title, date, layers = 2 } = input;
  const version = await kicadCliVersion(cli);
  const inUse = majorOf(version);
  const installed = await installedKicads();
  const newest = Math.max(9, ...installed.map((kicad) => majorOf(kicad.version)));
  const format = (input.kicad ?? Math.min(newest, inUse)) >= 10 ? 10 : 9;
  if (format > inUse)
    throw new Error(
      `Vesk reads designs with KiCad ${version ?? inUse}’s kicad-cli, which can’t open KiCad ${format} files. Create the project in KiCad ${inUse}’s format (kicad: ${inUse}).`,
    );

  const used: InstalledKicad = { cli, version: version ?? String(inUse) };
  const own = installed.find((kicad) => majorOf(kicad.version) === format) ?? used;
  const checkers = findCommand(own.cli) === findCommand(cli) ? [own] : [own, used];
  const options = { format, title, date, layers, uuid: randomUUID() } as const;
  const files = [
    { path: `${name}.kicad_pro`, data: newProject(name, options) },
    { path: `${name}.kicad_sch`, data: newSchematic(options) },
    { path: `${name}.kicad_pcb`, data: newBoard(options) },
  ];
  await inScratchFolder("gavrovesk-new-", (folder) => load(folder, name, files, checkers));
  return { name, format, layers, title, files, checkedWith: checkers.map((kicad) => kicad.version) };
}

/** KiCad 9 where the version can't be told. */
const majorOf = (version: string | null): number => Number.parseInt(version ?? "", 10) || 9;

async function load(
  folder: string,
  name: string,
  files: readonly NewFile[],
  checkers: readonly InstalledKicad[],
): Promise<void> {
  for (const { path, data } of files) await writeFile(join(folder, path), data);
  const exports = [
    ["schematic", "sch export netlist --format kicadsexpr -o vesk-check.net", `${name}.kicad_sch`],
    ["board", "pcb export pos -o vesk-check.pos", `${name}.kicad_pcb`],
  ] as const;
  for (const { cli, version } of checkers) {
    const env = await kicadEnv(cli);
    for (const [what, args, file] of exports) {
      const { error, stderr } = await run(cli, [...args.split(" "), file], { cwd: folder, env, timeoutMs: 120_000 });
      if (error)
        throw new Error(
          `KiCad ${version}’s kicad-cli could not load the new ${what} (${complaint(stderr) ?? error.message}). Nothing was written.`,
        );
    }
  }
}

const complaint = (stderr: string): string | undefined =>
  stderr
    .split("\n")
    .map((line) => line.trim())
    .findLast((line) => line !== "" && !/^Fontconfig|^Font '.*' not found/.test(line));

const RESERVED = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** The name as every file system takes it, Windows' own included, or null. */
export function projectFileName(name: string): string | null {
  const trimmed = name.trim();
  const usable =
    trimmed !== "" &&
    trimmed.length <= 80 &&
    !trimmed.startsWith(".") &&
    !trimmed.endsWith(".") &&
    !RESERVED.test(trimmed) &&
    !/[/\\:*?"<>|\x00-\x1f]/.test(trimmed);
  return usable ? trimmed : null;
}
