// Reads a KiCad project file and the sheets of a schematic the way KiCad reads them. KiCad 9 and KiCad 10 can load
// different files for one sheet symbol, since they find its file name by different rules; both are told here.

import { readFile } from "node:fs/promises";
import { basename, isAbsolute, join, posix, relative, sep } from "node:path";
import { atoms, child, children, parseSexpr, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";

/** A project file's JSON, "missing" when there is none, or "unreadable". */
export type ProjectFile = Record<string, unknown> | "missing" | "unreadable";

export async function readProject(root: string, pro: string): Promise<ProjectFile> {
  let text: string;
  try {
    text = await readFile(join(root, pro), "utf8");
  } catch (error) {
    return /^(?:ENOENT|ENOTDIR)$/.test((error as NodeJS.ErrnoException).code ?? "") ? "missing" : "unreadable";
  }
  try {
    const project: unknown = JSON.parse(withoutComments(text.replace(/^\uFEFF/, "")));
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

/** The file drawn at each sheet path: "/", "/Power/", "/Power/Buck/". */
export async function sheetFiles(root: string, sch: string): Promise<Map<string, string>> {
  const sheetsIn = sheetReader(root, sch.replace(/\.kicad_sch$/, ".kicad_pro"));
  const files = new Map([["/", sch]]);
  const walk = async (path: string, chain: string[]) => {
    if (chain.length > MAX_NESTED) return;
    for (const {
      name,
      files: [file],
    } of await sheetsIn(chain.at(-1)!)) {
      // KiCad leaves out a sheet that names a file it is drawn in
      if (file === undefined || chain.includes(file)) continue;
      files.set(`${path}${name}/`, file);
      await walk(`${path}${name}/`, [...chain, file]);
    }
  };
  await walk("/", [sch]);
  return files;
}

const MAX_NESTED = 12;

/** Every file of the hierarchies below some sheets, by either KiCad's reading, with those sheets. */
export async function hierarchyFiles(
  root: string,
  sheets: Iterable<string>,
  pro: string,
  project?: ProjectFile,
): Promise<Set<string>> {
  const sheetsIn = sheetReader(root, pro, project);
  const files = new Set(sheets);
  // a set gives what is added to it while it is walked
  for (const file of files) for (const sheet of await sheetsIn(file)) for (const drawn of sheet.files) files.add(drawn);
  return files;
}

interface Sheet {
  name: string;
  /** The file that KiCad 10 loads, then the one that KiCad 9 loads if that is another. */
  files: string[];
}

/** Reads the sheets of a project's schematic files, each file once. */
function sheetReader(root: string, pro: string, project?: ProjectFile): (file: string) => Promise<Sheet[]> {
  let variables: Promise<Map<string, string>> | undefined;
  const expand = async (name: string) => {
    if (!name.includes("${")) return name;
    variables ??= Promise.resolve(project ?? readProject(root, pro)).then((read) => projectVars(read, pro));
    const known = await variables;
    return name.replace(/\$\{([^}]*)\}/g, (written, variable: string) => known.get(variable) ?? written);
  };
  const read = async (file: string): Promise<Sheet[]> => {
    const data = await readFile(join(root, file)).catch(() => null);
    const schematic = data && mayHoldSheets(data) && parseSexpr(data.toString("utf8"));
    if (!schematic) return [];
    const located = (name: string) =>
      isAbsolute(name) ? relative(root, name).split(sep).join("/") : posix.join(posix.dirname(file), name);
    return Promise.all(
      sheetsOf(schematic).map(async ({ name, file10, file9 }) => {
        const names = [await expand(file10), file9].filter((each) => each !== "");
        return { name, files: [...new Set(names.map(located))] };
      }),
    );
  };
  const known = new Map<string, Promise<Sheet[]>>();
  return (file) => {
    let sheets = known.get(file);
    if (!sheets) known.set(file, (sheets = read(file)));
    return sheets;
  };
}

/** Most sheets hold no further ones, and to decode a large design's takes many times as long as to search their bytes. */
function mayHoldSheets(data: Buffer): boolean {
  for (let at = data.indexOf("sheet", 1); at >= 0; at = data.indexOf("sheet", at + 1))
    if (/^[\s(]sheet[\s()]/.test(data.toString("latin1", at - 1, at + 6))) return true;
  return false;
}

/** The sheet symbols of a schematic, with the file names that KiCad 10 and KiCad 9 read, "" for none. */
export function sheetsOf(schematic: SexprList): { name: string; file10: string; file9: string }[] {
  const version = Number(atoms(child(schematic, "version"))[0]);
  const old = Number.isFinite(version) && version <= 20200310;
  return children(schematic, "sheet").map((sheet) => {
    const properties = children(sheet, "property").map((property) => {
      const [key = "", value = ""] = atoms(property);
      return { key, value, id: Number(atoms(child(property, "id"))[0]) };
    });
    const called = (...keys: string[]) => properties.find(({ key }) => keys.includes(key.toLowerCase()))?.value;
    const name = old ? properties[0]?.value : called("sheetname", "sheet name");
    const file10 = old ? properties[1]?.value : called("sheetfile", "sheet file");

    // KiCad 9 numbers the fields and takes the first two
    const numbered = new Map<number, string>();
    for (const [i, { key, value, id }] of properties.entries()) {
      let number = old ? Math.min(i, 1) : fieldNumber(key);
      if (!old && Number.isInteger(id) && id >= 2) number = id;
      while (numbered.has(number)) number++;
      numbered.set(number, value);
    }
    const ordered = [...numbered].sort(([a], [b]) => a - b).map(([, value]) => value);
    const slashes = (path = "") => path.replaceAll("\\", "/");
    return { name: name ?? ordered[0] ?? "", file10: slashes(file10), file9: slashes(ordered[1]) };
  });
}

function fieldNumber(key: string): number {
  if (key === "Sheetname" || key.toLowerCase() === "sheet name") return 0;
  if (key === "Sheetfile" || key.toLowerCase() === "sheet file") return 1;
  return 2;
}
