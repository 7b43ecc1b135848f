// Hashes of all that KiCad reads for a check or to fill a board's zones: while one is the same, so is the result.

import { createHash, type Hash } from "node:crypto";
import { readdir, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { plainOrder } from "@gavrovesk/protocol/order";
import { knownHash, sha256 } from "../../files.js";
import { expandVars, kicadVariables, readLibTables } from "../../library/tables/read.js";
import { relativeIn } from "../../paths.js";
import { drawingSheet } from "../drawingsheet.js";
import { projectSheets, projectVars, readProject, rulesFile } from "../project.js";
import { type Kicad, keyOf } from "../register.js";
import { isNamed, namedBy, trimmedTables } from "../trimmed.js";
import { ignoredTypes } from "./ignored.js";

export async function ercKey(root: string, design: Design, kicad: Kicad): Promise<string> {
  const sheets = await sheetsOfDesign(root, design);
  return checkKey("erc+supplies", root, design, kicad, sheets, sheets);
}

export async function drcKey(root: string, design: Design, kicad: Kicad): Promise<string> {
  const board = design.pcb ?? "";
  const files = [board, rulesFile(design.pro), ...(await sheetsOfDesign(root, design))];
  const kind = design.sch === null ? "drc+tracks+edges" : "drc+tracks+edges+parity+values";
  return checkKey(
    (await ignoredTypes(root, design)).length > 0 ? `${kind}+ignored` : kind,
    root,
    design,
    kicad,
    files,
    [board],
  );
}

/** One of them fills the zones: which, the board's version tells. */
export type Fillers = readonly (Kicad | null)[];

export async function filledKey(root: string, { pcb, pro }: Design, fillers: Fillers): Promise<string> {
  const hash = createHash("sha256").update(fillers.map((kicad) => kicad && keyOf(kicad)).join("\0"));
  for (const file of [pcb ?? "", pro, rulesFile(pro)]) await addNamed(hash, file, join(root, file));
  return hash.digest("hex");
}

/**
 * A hash of what a design's checks read beside its own files: the libraries and models that it
 * names, and its drawing sheet.
 */
export async function librariesSha(root: string, design: Design, kicad: Kicad): Promise<string> {
  const files = [...(await sheetsOfDesign(root, design)), ...(design.pcb === null ? [] : [design.pcb])];
  const hash = createHash("sha256");
  const naming = files.map((file) => resolve(root, file));
  const folder = dirname(join(root, design.pro));
  await addLibraries(hash, root, folder, kicad, naming);
  await addSpiceModels(hash, folder, kicad, naming);
  await addDrawingSheet(hash, root, design.pro, kicad);
  return hash.digest("hex");
}

export const sheetsOfDesign = async (root: string, { pro, sch }: Design): Promise<string[]> =>
  sch === null ? [] : [...(await projectSheets(root, pro, sch))];

/** `checked` are the files that name the libraries for the check. */
async function checkKey(
  kind: string,
  root: string,
  { pro }: Design,
  kicad: Kicad,
  files: readonly string[],
  checked: readonly string[],
): Promise<string> {
  const naming = checked.map((file) => resolve(root, file));
  const tables = await trimmedTables(kicad, naming);
  const hash = createHash("sha256").update([kind, keyOf(kicad), ...tables.values(), ""].join("\0"));
  for (const file of [...new Set([pro, ...files])].sort(plainOrder)) await addNamed(hash, file, join(root, file));
  const folder = dirname(join(root, pro));
  await addLibraries(hash, root, folder, kicad, naming);
  if (kind.startsWith("erc")) await addSpiceModels(hash, folder, kicad, naming);
  else await addDrawingSheet(hash, root, pro, kicad);
  return hash.digest("hex");
}

/** What KiCad itself fills in on a board's drawing sheet. */
const FILLED_IN =
  /^(?:TITLE|COMPANY|REVISION|ISSUE_DATE|COMMENT[1-9]|PAPER|FILE(?:NAME|PATH)|SHEET(?:NAME|PATH)|##?|KICAD_VERSION|LAYER|PROJECTNAME|CURRENT_DATE)$/;

/**
 * Adds the text variables on the board's drawing sheet that nothing fills in: DRC tells of them, and of nothing else
 * there. Many a scratch copy lacks the sheet itself.
 */
async function addDrawingSheet(hash: Hash, root: string, pro: string, kicad: Kicad): Promise<void> {
  const project = await readProject(root, pro);
  const text = await drawingSheet(kicad, root, pro, project, "pcbnew");
  const own = projectVars(project, pro);
  for (const [, name = ""] of text.matchAll(/\$\{([^}]*)\}/g))
    if (!own.has(name) && !FILLED_IN.test(name)) hash.update(`${name}\0`);
}

/** KiCad's electrical check reads them, too, where a project's severities ask for that. */
async function addSpiceModels(hash: Hash, folder: string, kicad: Kicad, sheets: readonly string[]): Promise<void> {
  const [{ spice }, variables] = await Promise.all([namedBy(sheets), kicadVariables(kicad, folder)]);
  for (const model of spice) await addNamed(hash, model, resolve(folder, expandVars(model, variables) ?? ""));
}

const EMPTY = sha256("");

/** A file that can't be read weighs the same as an empty one. */
const weighed = async (name: string, file: string): Promise<string> =>
  `${name}\0${await knownHash(file).catch(() => EMPTY)}\0`;

async function addNamed(hash: Hash, name: string, file: string): Promise<void> {
  hash.update(await weighed(name, file));
}

/** So many of a library's files are read at once. */
const AT_ONCE = 16;

/**
 * Adds what KiCad finds in the libraries that these files name. Those in the project count by their content, since a
 * scratch copy may have them anew; others, which may be large, by their files' times; KiCad's own, which only a package
 * changes, by that of each as a whole.
 */
async function addLibraries(
  hash: Hash,
  root: string,
  folder: string,
  kicad: Kicad,
  naming: readonly string[],
): Promise<void> {
  const used = await namedBy(naming);
  const { symbols, footprints } = kicad.stock ?? {};
  const isStock = (path: string) => [symbols, footprints].some((stock) => stock && relativeIn(stock, path) !== null);
  const named = await readLibTables(kicad, folder, true, ({ kind, nickname }) =>
    isNamed(used[kind === "symbol" ? "sym" : "fp"], nickname),
  );
  for (const { kind, nickname, uri, path, type, status } of named) {
    hash.update([kind, nickname, uri, type, status, ""].join("\0"));
    if (path === null || status === "disabled") continue;
    // a symbol library is one file
    const names = isStock(path) ? [""] : (await readdir(path).catch(() => [""])).sort(plainOrder);
    const look = async (name: string) => {
      const file = join(path, name);
      if (relativeIn(root, path) !== null) return weighed(name, file);
      const found = await stat(file).catch(() => null);
      return `${name}\0${found?.size}\0${found?.mtimeMs}\0`;
    };
    for (let at = 0; at < names.length; at += AT_ONCE)
      hash.update((await Promise.all(names.slice(at, at + AT_ONCE).map(look))).join(""));
  }
}
