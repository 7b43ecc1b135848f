// Reads a KiCad project file, and a schematic's files for its hierarchy, the way KiCad reads them.

import { readdir } from "node:fs/promises";
import { basename, isAbsolute, join, posix, relative, sep } from "node:path";
import {
  childFile,
  type DrawnSheet,
  type SheetNames,
  type SheetUse,
  sheetNames,
  sheetUses,
  withVariables,
} from "@gavrovesk/kicad/hierarchy";
import { atoms, child, children, parseSexpr, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";
import { isMissing, readFile, readOrNull, readTextOrNull, unlessUnchanged } from "../files.js";

/** The file with the board's own design rules, which a project need not have. */
export const rulesFile = (pro: string): string => pro.replace(/\.kicad_pro$/, ".kicad_dru");

/** The board's own design rules as they are written; empty without any. Only KiCad's DRC applies them. */
export const customRules = async (root: string, pro: string): Promise<string> =>
  (await readTextOrNull(join(root, rulesFile(pro))))?.trim() ?? "";

/** A project file's JSON, "missing" when there is none, or "unreadable". */
export type ProjectFile = Record<string, unknown> | "missing" | "unreadable";

const PROJECTS_KEPT = 20;

const projectJson = unlessUnchanged(PROJECTS_KEPT, async (file) =>
  withoutComments((await readFile(file, "utf8")).replace(/^\uFEFF/, "")),
);

export async function readProject(root: string, pro: string): Promise<ProjectFile> {
  let json: string;
  try {
    json = await projectJson(join(root, pro));
  } catch (error) {
    return isMissing(error) ? "missing" : "unreadable";
  }
  try {
    const project: unknown = JSON.parse(json);
    return typeof project === "object" && project !== null ? (project as Record<string, unknown>) : "unreadable";
  } catch {
    return "unreadable";
  }
}

/** KiCad allows comments in its project files. Those inside strings are none. */
export function withoutComments(text: string): string {
  return text.replace(
    /("(?:[^"\\]|\\.)*(?:"|\\?$))|\/\/[^\r\n]*|\/\*.*?(\*\/|$)/gs,
    (_, string?: string, end?: string) => (string !== undefined ? string : end === "*/" ? " " : ""),
  );
}

/** A project's text variables. */
export function projectVars(project: ProjectFile, pro: string): Map<string, string> {
  const variables = new Map<string, string>();
  if (typeof project === "object")
    for (const [name, value] of Object.entries(project.text_variables ?? {}))
      if (typeof value === "string") variables.set(name, value);
  return variables.set("PROJECTNAME", basename(pro, ".kicad_pro"));
}

/** The members of the buses to which a project gives short names. */
export function projectBusAliases(project: ProjectFile): Map<string, string[]> {
  const { bus_aliases: aliases } =
    (typeof project === "object" && (project.schematic as Record<string, unknown>)) || {};
  return new Map(
    Object.entries(aliases ?? {}).flatMap(([name, members]) =>
      Array.isArray(members) ? [[name, members.filter((member) => typeof member === "string")] as const] : [],
    ),
  );
}

/** Reads a file of a project by its path there; null for one that is missing. */
export type ReadSheet = (file: string) => Promise<Buffer | null>;

const readerIn =
  (root: string): ReadSheet =>
  (file) =>
    readOrNull(join(root, file));

interface Sheet extends DrawnSheet {
  form: SexprList;
}

/** A schematic file as far as the hierarchy goes. Without further sheets only the root is parsed. */
interface SheetText {
  form: SexprList | undefined;
  sheets: Sheet[];
}

export interface Hierarchy {
  /** The root sheet. */
  top: SexprList | undefined;
  uses: SheetUse<Sheet>[];
}

/**
 * Reads every file of a schematic once, as KiCad 10 loads them, and tells `each` what it read.
 * @param withTop whether anybody asks for the root sheet's tree or uuid: without, one that
 * draws no others is not parsed
 */
export async function readHierarchy(
  root: string,
  sch: string,
  each: (file: string, data: Buffer) => void = () => {},
  withTop = true,
  readSheet = readerIn(root),
): Promise<Hierarchy> {
  const read = async (file: string) => {
    const data = await readSheet(file);
    if (data) each(file, data);
    return data;
  };
  const textOf = sheetReader({
    root,
    pro: sch.replace(/\.kicad_sch$/, ".kicad_pro"),
    read,
    ...(withTop && { top: sch }),
  });
  const texts = new Map([[sch, await textOf(sch)]]);
  for (const { sheets } of texts.values())
    for (const { file } of sheets) if (file !== "" && !texts.has(file)) texts.set(file, await textOf(file));
  const { form } = texts.get(sch)!;
  const uuid = atoms(form && child(form, "uuid"))[0] ?? "";
  return { top: form, uses: sheetUses({ file: sch, uuid }, (file) => texts.get(file)?.sheets ?? []) };
}

/** The file drawn at each sheet path: "/", "/Power/", "/Power/Buck/". */
export async function sheetFiles(
  root: string,
  sch: string,
  each?: (file: string, data: Buffer) => void,
  read?: ReadSheet,
): Promise<Map<string, string>> {
  const { uses } = await readHierarchy(root, sch, each, false, read);
  return new Map(uses.flatMap(({ path, file }) => (file === "" ? [] : [[path, file]])));
}

/**
 * Every file of the hierarchies below some sheets, by either KiCad's reading, with those sheets. What lies below a file
 * that can't be read is left out.
 */
export async function hierarchyFiles(
  root: string,
  sheets: Iterable<string>,
  pro: string,
  project?: ProjectFile,
  readSheet?: ReadSheet,
): Promise<Set<string>> {
  const namesOn = async (file: string) =>
    readSheet ? namesDrawn(await readSheet(file)) : knownNamesDrawn(join(root, file));
  const locate = locator(root, pro, project);
  const files = new Set(sheets);
  // a set gives what is added to it while it is walked
  for (const file of files)
    for (const names of await namesOn(file).catch(() => []))
      for (const drawn of await locate(file, names)) files.add(drawn);
  return files;
}

/** More than a large design's sheets. */
const SHEETS_KEPT = 1000;

const knownNamesDrawn = unlessUnchanged(SHEETS_KEPT, async (file) => namesDrawn(await readOrNull(file)));

/** Whether it can be told what a file draws. KiCad also reads one with more behind its end, as a shell may leave it. */
export const tellsSheets = unlessUnchanged(SHEETS_KEPT, async (file) => {
  const data = await readOrNull(file);
  return !data || !mayHoldSheets(data) || parseSexpr(data.toString("utf8")) !== undefined;
});

/** What the sheet symbols of a file draw. */
function namesDrawn(data: Buffer | null): SheetNames[] {
  const form = data && mayHoldSheets(data) ? parseSexpr(data.toString("utf8")) : undefined;
  return form ? children(form, "sheet").map((sheet) => namesOf(sheet, versionOf(form))) : [];
}

const versionOf = (form: SexprList): number => Number(atoms(child(form, "version"))[0]);

/**
 * The sheets at the top of a project's schematic. KiCad 10 loads and saves all of them, but locks only the root sheet,
 * and takes each from the project's own folder by its file name.
 */
export async function topLevelSheets(root: string, pro: string, project: ProjectFile): Promise<string[]> {
  const folder = posix.dirname(pro);
  if (project === "unreadable") {
    const names = await readdir(join(root, folder)).catch(() => []);
    return names.filter((name) => name.endsWith(".kicad_sch")).map((name) => posix.join(folder, name));
  }
  if (project === "missing") return [];
  const sheets = (project.schematic as { top_level_sheets?: unknown } | undefined)?.top_level_sheets;
  return (Array.isArray(sheets) ? sheets : []).flatMap((sheet: { filename?: unknown } | null) =>
    typeof sheet?.filename === "string" ? [posix.join(folder, sheet.filename.split(/[\\/]/).at(-1)!)] : [],
  );
}

interface SheetReading {
  root: string;
  pro: string;
  read: ReadSheet;
  /** The root sheet. */
  top?: string;
}

/** Every sheet of a project's schematic, whichever KiCad reads it. */
export async function projectSheets(root: string, pro: string, sch: string, read?: ReadSheet): Promise<Set<string>> {
  const project = await readProject(root, pro);
  return hierarchyFiles(root, [sch, ...(await topLevelSheets(root, pro, project))], pro, project, read);
}

/** Reads schematic files of a project for the sheets on them. */
function sheetReader({ root, pro, read, top }: SheetReading): (file: string) => Promise<SheetText> {
  const locate = locator(root, pro);
  return async (file) => {
    const data = await read(file);
    const form = data && (file === top || mayHoldSheets(data)) ? parseSexpr(data.toString("utf8")) : undefined;
    const sheets = (form ? children(form, "sheet") : []).map(async (sheet): Promise<Sheet> => {
      const names = namesOf(sheet, versionOf(form!));
      const [drawn = ""] = await locate(file, names);
      return { uuid: atoms(child(sheet, "uuid"))[0] ?? "", name: names.name, file: drawn, form: sheet };
    });
    return { form, sheets: await Promise.all(sheets) };
  };
}

/**
 * Tells which files a sheet symbol on `file` draws: the one that KiCad 10 loads, then the one that
 * KiCad 9 loads if that is another.
 * @param project the project file, if it is read already
 */
function locator(root: string, pro: string, project?: ProjectFile) {
  let variables: Promise<Map<string, string>> | undefined;
  const expand = async (name: string) => {
    if (!name.includes("${")) return name;
    variables ??= Promise.resolve(project ?? readProject(root, pro)).then((found) => projectVars(found, pro));
    return withVariables(name, await variables);
  };
  return async (file: string, { file10, file9 }: SheetNames): Promise<string[]> => {
    const names = [await expand(file10), file9].filter((each) => each !== "");
    const paths = names.map((name) => childFile(file, name));
    return [...new Set(paths.map((path) => (isAbsolute(path) ? relative(root, path).split(sep).join("/") : path)))];
  };
}

/**
 * Most sheets hold no further ones, and to decode a large design's takes many times as long as to search their bytes.
 */
export function mayHoldSheets(data: Buffer): boolean {
  for (let at = data.indexOf("sheet", 1); at >= 0; at = data.indexOf("sheet", at + 1))
    if (/^[\s(]sheet[\s()]/.test(data.toString("latin1", at - 1, at + 6))) return true;
  return false;
}

/** What a sheet symbol is called and draws; `version` is that of its file's format. */
export function namesOf(sheet: SexprList, version = Number.NaN): SheetNames {
  const fields = children(sheet, "property").map((property) => {
    const [key = "", value = ""] = atoms(property);
    return { key, value, id: Number(atoms(child(property, "id"))[0]) };
  });
  return sheetNames(version, fields);
}
