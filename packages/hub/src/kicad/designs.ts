// Finds the KiCad designs in a project's folder and the schematic files of one. Designs are found, never declared; only
// which one comes first stands in .gavrovesk/project.json: the one that the person opened.

import type { Dirent } from "node:fs";
import { mkdir, readdir, rm, stat } from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { FORMATS } from "@gavrovesk/kicad/versions";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { liesOutside } from "@gavrovesk/protocol/kicad/sheets";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { hideFromGit } from "../design/write/trash.js";
import { isFile, nullIfMissing, readTextOrNull, replaceFile, statOrNull } from "../files.js";
import { canonical, relativeIn, samePath } from "../paths.js";
import { hierarchyFiles, projectSheets, readProject, tellsSheets, topLevelSheets } from "./project.js";
import { readStart } from "./settings.js";

export type { Design };

const MAX_DEPTH = 4;

/** Folders that are never searched: hidden ones, installed packages, KiCad's backups. */
export const SKIP_DIR = /^\.|^node_modules$|-backups$/;

/** The designs of a project: the chosen one first, panels of other boards last. */
export async function discoverDesigns(root: string): Promise<Design[]> {
  const chosen = await chosenProject(root);
  const files = await findPro(root);
  const designs = await Promise.all(
    files.map(async (pro) => {
      const design = await designAt(root, pro);
      const panel = design.sch === null && design.pcb !== null && (await isPanel(join(root, design.pcb)));
      return { pro, design, panel };
    }),
  );
  const ordered = [...designs.filter(({ panel }) => !panel), ...designs.filter(({ panel }) => panel)];
  if (chosen === null) return ordered.map(({ design }) => design);
  const first = ordered.find(({ pro }) => pro === chosen)?.design ?? (await designAt(root, chosen));
  return [first, ...ordered.filter(({ pro }) => pro !== chosen).map(({ design }) => design)];
}

/**
 * The schematic files of a design in the project, the design's own first: those in its folder and below, and those that
 * its sheets draw from elsewhere. Those of another project there are left out, unless this design draws them too: who
 * picked one here would change this design's part of the same reference.
 */
export async function listSchematics(root: string, design: Design): Promise<string[]> {
  return (await allSchematics(root, design)).filter((file) => !liesOutside(file));
}

/**
 * The same with those that it draws from outside the project's folder. KiCad reads them, but no version here has them.
 */
export async function allSchematics(root: string, design: Design): Promise<string[]> {
  const found: string[] = [];
  const walk = async (folder: string, depth: number): Promise<void> => {
    for (const entry of await entriesOf(folder, depth === 0)) {
      const path = join(folder, entry.name);
      if (entry.isFile() && entry.name.endsWith(".kicad_sch")) found.push(inProject(root, path));
      else if (entry.isDirectory() && depth < MAX_DEPTH && !SKIP_DIR.test(entry.name)) await walk(path, depth + 1);
    }
  };
  const { pro, sch } = design;
  await walk(dirname(join(root, pro)), 0);
  const drawn = sch === null ? new Set<string>() : await projectSheets(root, pro, sch);
  const others = await sheetsOfOthers(root, pro, found);
  const own = found.filter((file) => drawn.has(file) || !others.has(file));
  const away = [...drawn].filter((file) => !found.includes(file));
  // where the disk ignores letter case, a sheet may name a listed file by another spelling
  const isListed = (path: string) => found.some((file) => samePath(join(root, file), path));
  own.push(...away.filter((file) => isFile(join(root, file)) && !isListed(join(root, file))));
  const order = (file: string) => (file === sch ? 0 : liesOutside(file) ? 2 : 1);
  return own.sort((a, b) => order(a) - order(b) || naturalOrder(a, b));
}

/**
 * Those of some schematic files that no sheet of the design draws: an earlier draft, or one that was copied along. Its
 * parts may have the references of others that the design has.
 */
export async function unusedSheets(root: string, { pro, sch }: Design, files: readonly string[]): Promise<string[]> {
  if (sch === null) return [];
  const drawn = await projectSheets(root, pro, sch);
  // Below a sheet that can't be read there may be any.
  const isKnown = await Promise.all([...drawn].map((file) => tellsSheets(join(root, file))));
  return isKnown.includes(false) ? [] : without(root, files, drawn);
}

/**
 * Those that hang on a further top-level sheet. KiCad 10's editor has them in the schematic, but its kicad-cli (10.0.6)
 * reads the root sheet alone, so its netlist and checks lack them.
 */
export async function unreadSheets(root: string, { pro, sch }: Design, files: readonly string[]): Promise<string[]> {
  const project = await readProject(root, pro);
  if (sch === null || project === "unreadable") return [];
  const further = await hierarchyFiles(root, await topLevelSheets(root, pro, project), pro, project);
  const unread = without(root, [...further], await hierarchyFiles(root, [sch], pro, project));
  return files.filter((file) => unread.includes(file));
}

/** The disk may ignore letter case, and a sheet name a file by another spelling. */
function without(root: string, files: readonly string[], others: ReadonlySet<string>): string[] {
  const isOther = (file: string) => [...others].some((other) => samePath(join(root, other), join(root, file)));
  return files.filter((file) => !others.has(file) && !isOther(file));
}

/** The design's board while its references are texts, as up to KiCad 7. We read them as KiCad 8 and later save them. */
export async function oldBoard(root: string, { pcb }: Design): Promise<string | null> {
  return pcb !== null && (await isOlder(root, pcb, FORMATS.board[8])) ? pcb : null;
}

/** Those of the design's schematic files that KiCad 7 or earlier saved: we only read them. */
export async function oldSheets(root: string, design: Design, files: readonly string[]): Promise<string[]> {
  const areOld = await Promise.all(files.map((file) => isOlder(root, file, FORMATS.schematic[8])));
  const old = files.filter((_, i) => areOld[i]);
  const unused = old.length > 0 ? await unusedSheets(root, design, old) : [];
  return old.filter((file) => !unused.includes(file));
}

async function isOlder(root: string, file: string, format: number): Promise<boolean> {
  const start = await readStart(join(root, file), 512).catch(() => "");
  const version = /\(version (\d+)\)/.exec(start)?.[1];
  return version !== undefined && Number(version) < format;
}

/** The schematic files that other projects use. A project's root sheet has its name. */
async function sheetsOfOthers(root: string, pro: string, files: readonly string[]): Promise<Set<string>> {
  const others = new Set<string>();
  for (const file of files) {
    const project = file.replace(/\.kicad_sch$/, ".kicad_pro");
    if (project !== pro && (await statOrNull(join(root, project)))?.isFile())
      for (const sheet of await projectSheets(root, project, file)) others.add(sheet);
  }
  return others;
}

/** A path below the project's root, relative to it, with "/" between folders. */
export function inProject(root: string, path: string): string {
  return relative(root, path).split(sep).join("/");
}

/** What a project's folder gets by being opened. */
const OPENED: ReadonlySet<string> = new Set(["history.git", "project.json", ".gitignore"]);

/**
 * Has the design come first whose project file the person opened. The Brief and the plans are the folder's, so it is
 * refused once the folder `isOpen` or holds any. A history alone is no hindrance: it begins when a folder is opened.
 */
export async function chooseProject(root: string, pro: string, isOpen: boolean): Promise<void> {
  const designs = await discoverDesigns(root);
  const [main] = designs;
  if (!main || main.pro === pro || !designs.some((design) => design.pro === pro)) return;
  if (isOpen || (await holdsDocuments(root)))
    throw new Error(
      `This folder’s Brief, plans and history belong to ${main.pro}. To work on ${pro}, copy its files to a folder of its own, and open that.`,
    );
  await choose(root, pro);
}

async function holdsDocuments(root: string): Promise<boolean> {
  const held = await readdir(join(root, ".gavrovesk")).catch(nullIfMissing);
  return held?.some((name) => !OPENED.has(name)) ?? false;
}

/**
 * Keeps the design first that the open project is named after, else the one that comes first now: a copy saved beside
 * it may come before it by its name, and would be taken for the design. Where the chosen one is missing, it may be back
 * soon, as after another branch was checked out: none takes its place for good but itself under another name.
 * @param nameBefore what a project file was called until the design was last changed
 */
export async function keepFirst(
  root: string,
  name: string,
  nameBefore: (pro: string) => Promise<string>,
): Promise<void> {
  if ((await chosenProject(root)) !== null) return;
  const designs = await discoverDesigns(root);
  let first = designs.find(({ pro }) => basename(pro, ".kicad_pro") === name);
  if (!first && !isFile(choiceIn(root))) first = designs[0];
  const missing = first ? null : await choiceNamed(root);
  for (const design of designs) if (!first && (await nameBefore(design.pro)) === missing) first = design;
  if (first) await choose(root, first.pro, !(await holdsDocuments(root)));
}

const choiceIn = (root: string): string => join(root, ".gavrovesk/project.json");

const HIDDEN = ["/.gitignore", "/project.json"];

/** @param isHidden the person has neither chosen it nor written anything: looking at a repository doesn't change it */
async function choose(root: string, pro: string, isHidden = false): Promise<void> {
  const kept = join(root, ".gavrovesk");
  await mkdir(kept, { recursive: true });
  if (isHidden) await hideFromGit(kept, HIDDEN);
  else await showChoice(root);
  replaceFile(choiceIn(root), `${JSON.stringify({ project: pro })}\n`);
}

/** Lets the choice go into the person's git with their documents: a clone would show those beside another design. */
export async function showChoice(root: string): Promise<void> {
  const ignored = join(root, ".gavrovesk/.gitignore");
  if ((await readTextOrNull(ignored)) === `${HIDDEN.join("\n")}\n`) await rm(ignored, { force: true });
}

/**
 * The project file that .gavrovesk/project.json names. That file travels with a downloaded project, so a design outside
 * the project's folder is not taken.
 */
async function chosenProject(root: string): Promise<string | null> {
  const project = await choiceNamed(root);
  if (project === null) return null;
  try {
    const file = resolve(root, project);
    const inside = relativeIn(resolve(root), file) !== null && relativeIn(canonical(root), canonical(file)) !== null;
    return inside && (await stat(file)).isFile() ? file : null;
  } catch {
    return null;
  }
}

async function choiceNamed(root: string): Promise<string | null> {
  const text = await readTextOrNull(choiceIn(root));
  try {
    const { project } = JSON.parse(text ?? "{}");
    return typeof project === "string" && project.endsWith(".kicad_pro") ? project : null;
  } catch {
    return null; // edited by hand
  }
}

/** The project files at the shallowest depth that has any. */
const findPro = (root: string): Promise<string[]> => findNearest(root, async (path) => path.endsWith(".kicad_pro"));

/** The same of boards and schematics, for a folder without a project file; those of KiCad 5 and earlier come first. */
export async function looseFiles(root: string): Promise<string[]> {
  // Other programs have ".sch" files, too.
  const isOld = async (path: string) =>
    path.endsWith(".sch") && (await readStart(path, 8).catch(() => "")) === "EESchema";
  const isLoose = async (path: string) => /\.kicad_(?:pcb|sch)$/.test(path) || isOld(path);
  const files = await findNearest(root, isLoose);
  const order = (file: string) => (file.endsWith(".sch") ? 0 : 1);
  return files.sort((a, b) => order(a) - order(b)).map((path) => inProject(root, path));
}

async function findNearest(root: string, isWanted: (path: string) => Promise<boolean>): Promise<string[]> {
  let folders = [resolve(root)];
  for (let depth = 0; depth <= MAX_DEPTH && folders.length > 0; depth++) {
    const found: string[] = [];
    const next: string[] = [];
    for (const folder of folders)
      for (const entry of await entriesOf(folder, depth === 0)) {
        const path = join(folder, entry.name);
        if (entry.isFile() && (await isWanted(path))) found.push(path);
        else if (entry.isDirectory() && !SKIP_DIR.test(entry.name)) next.push(path);
      }
    if (found.length > 0) return found.sort();
    folders = next;
  }
  return [];
}

async function designAt(root: string, pro: string): Promise<Design> {
  const stem = pro.slice(0, -".kicad_pro".length);
  const beside = async (ending: string) =>
    (await statOrNull(stem + ending))?.isFile() ? inProject(root, stem + ending) : null;
  const [pcb, sch] = await Promise.all([beside(".kicad_pcb"), beside(".kicad_sch")]);
  return { pro: inProject(root, pro), pcb, sch };
}

/** Whether KiKit made a board: it numbers the nets of each board on a panel, "Board_0-GND". */
async function isPanel(board: string): Promise<boolean> {
  return /\(net (?:\d+ )?"Board_\d+-/.test(await readStart(board, 262_144).catch(() => ""));
}

/** A folder below the first that can't be read belongs to somebody else. */
async function entriesOf(folder: string, first: boolean): Promise<Dirent[]> {
  const entries = readdir(folder, { withFileTypes: true });
  return (await entries.catch(first ? nullIfMissing : () => null)) ?? [];
}
