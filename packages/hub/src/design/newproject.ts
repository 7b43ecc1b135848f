// Makes the files of a new KiCad project, and has KiCad load them before anybody gets them. Writes
// nothing but a scratch folder.

import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { newBoard, newProject, newSchematic } from "@gavrovesk/kicad/newproject";
import { type Kicad, majorOf } from "../kicad/register.js";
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
  const { kicad: used, installed, title, date, layers = 2 } = input;
  // A major number of 0 or NaN counts as 9.
  const inUse = majorOf(used) || 9;
  const newest = Math.max(9, ...installed.map(majorOf));
  // Without a requested format, the lower of the newest major and the one in use decides: 10
  // installed but 9 in use gives min(10, 9) = 9. Whatever is 10 or above then becomes 10, the rest
  // 9.
  const format = (input.format ?? Math.min(newest, inUse)) >= 10 ? 10 : 9;
  if (format > inUse)
    throw new Error(
      `Vesk reads designs with KiCad ${used.version || inUse}’s kicad-cli, which can’t open KiCad ${format} files. Create the project in KiCad ${inUse}’s format (kicad: ${inUse}).`,
    );

  // The files must load in the format's own KiCad and in the one in use. Format 9 with 10 in use
  // and both installed gives two checkers; where no installation matches the format, the one in
  // use checks alone.
  const own = installed.find((kicad) => majorOf(kicad) === format) ?? used;
  const checkers = own.id === used.id ? [own] : [own, used];
  const options = { format, title, date, layers, uuid: randomUUID() } as const;
  const files = [
    { path: `${name}.kicad_pro`, data: newProject(name, options) },
    { path: `${name}.kicad_sch`, data: newSchematic(options) },
    { path: `${name}.kicad_pcb`, data: newBoard(options) },
  ];
  // The first failure rejects the whole call, so the files are returned only once each checker has
  // loaded them.
  for (const kicad of checkers)
    await inScratchFolder(kicad, "gavrovesk-new-", (folder) => load(folder, name, files, kicad));
  return { name, format, layers, title, files, checkedWith: checkers.map((kicad) => kicad.version) };
}

async function load(folder: string, name: string, files: readonly NewFile[], kicad: Kicad): Promise<void> {
  for (const { path, data } of files) await writeFile(join(folder, path), data);
  // The exports only make KiCad parse the files; what they put out is not read. The arguments are
  // split at spaces, so the file name, which may hold spaces, is kept apart from them.
  const exports = [
    ["schematic", "sch export netlist --format kicadsexpr -o vesk-check.net", `${name}.kicad_sch`],
    ["board", "pcb export pos -o vesk-check.pos", `${name}.kicad_pcb`],
  ] as const;
  const env = await kicadEnv(kicad);
  for (const [what, args, file] of exports) {
    const { error, stderr } = await run(kicad.cli, [...args.split(" "), file], {
      cwd: folder,
      env,
      timeoutMs: 120_000,
    });
    if (error)
      throw new Error(
        `KiCad ${kicad.version}’s kicad-cli could not load the new ${what} (${complaint(stderr) ?? error.message}). Nothing was written.`,
      );
  }
}

/**
 * Takes the last line that is neither blank nor about fonts. Without one, the caller falls back to
 * the error's own message.
 */
const complaint = (stderr: string): string | undefined =>
  stderr
    .split("\n")
    .map((line) => line.trim())
    .findLast((line) => line !== "" && !/^Fontconfig|^Font '.*' not found/.test(line));

/**
 * Matches in either case and also ahead of a dot: “Con.v2” is refused, “console” passes.
 */
const RESERVED = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** The name as every file system takes it, Windows' own included, or null. */
export function projectFileName(name: string): string | null {
  // Outer spaces are dropped, not refused: “ amp ” becomes “amp”.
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
