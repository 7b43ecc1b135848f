// The hierarchy of a schematic as KiCad builds it: which file each sheet symbol draws, and every use of every file. The
// callers read the symbols, from files or from texts at hand. KiCad 9 and KiCad 10 find a symbol's file name by
// different rules; both are told here, and the uses are those of KiCad 10.

import { EditError } from "./errors.js";

/** A field of a sheet symbol. Old formats number them; `id` is NaN where there is no number. */
export interface SheetField {
  key: string;
  value: string;
  id: number;
}

export interface SheetNames {
  name: string;
  /** The file names that KiCad 10 and KiCad 9 read, as written; "" for none. */
  file10: string;
  file9: string;
}

/** What a sheet symbol's fields say, in a file of this format version. */
export function sheetNames(version: number, fields: readonly SheetField[]): SheetNames {
  const old = Number.isFinite(version) && version <= 20200310;
  const called = (...keys: string[]) => fields.find(({ key }) => keys.includes(key.toLowerCase()))?.value;
  const name = old ? fields[0]?.value : called("sheetname", "sheet name");
  const file10 = old ? fields[1]?.value : called("sheetfile", "sheet file");

  // KiCad 9 numbers the fields and takes the first two
  const numbered = new Map<number, string>();
  for (const [i, { key, value, id }] of fields.entries()) {
    let number = old ? Math.min(i, 1) : fieldNumber(key);
    if (!old && Number.isInteger(id) && id >= 2) number = id;
    while (numbered.has(number)) number++;
    numbered.set(number, value);
  }
  const ordered = [...numbered].sort(([a], [b]) => a - b).map(([, value]) => value);
  const slashes = (path = "") => path.replaceAll("\\", "/");
  return { name: name ?? ordered[0] ?? "", file10: slashes(file10), file9: slashes(ordered[1]) };
}

function fieldNumber(key: string): number {
  if (key === "Sheetname" || key.toLowerCase() === "sheet name") return 0;
  if (key === "Sheetfile" || key.toLowerCase() === "sheet file") return 1;
  return 2;
}

/** A text with the project's text variables filled in; unknown ones stay as written. */
export const withVariables = (text: string, variables: ReadonlyMap<string, string>): string =>
  text.replace(/\$\{([^}]*)\}/g, (written, name: string) => variables.get(name) ?? written);

/** The project path of the sheet file that `parent` names `file`; one that begins at the file system's root stays. */
export function childFile(parent: string, file: string): string {
  if (/^(?:[A-Za-z]:)?\//.test(file)) return file;
  const path: string[] = [];
  for (const part of [...parent.split("/").slice(0, -1), ...file.split("/")])
    if (part === ".." && path.length > 0 && path.at(-1) !== "..") path.pop();
    else if (part !== "" && part !== ".") path.push(part);
  return path.join("/");
}

/** A sheet symbol and the project path of the file that it draws, "" for none. */
export interface DrawnSheet {
  uuid: string;
  name: string;
  file: string;
}

/** One use of a sheet file: a page of the schematic. */
export interface SheetUse<Sheet> {
  /** "" for an empty page: that of a sheet symbol without a file. */
  file: string;
  /** The names from the root down, "/Power/Buck/"; "/" for the root. */
  path: string;
  /** The uuids from the root down, by which a symbol tells its uses apart. */
  uuidPath: string;
  /** The symbol that draws it; null for the root. */
  sheet: Sheet | null;
}

const MAX_USES = 10_000;

/** Every use of every sheet file, each before those below it. */
export function sheetUses<Sheet extends DrawnSheet>(
  root: { file: string; uuid: string },
  sheetsIn: (file: string) => readonly Sheet[],
): SheetUse<Sheet>[] {
  const uses: SheetUse<Sheet>[] = [];
  const visit = (use: SheetUse<Sheet>, above: readonly string[]) => {
    if (uses.push(use) > MAX_USES) throw new EditError(`The schematic has more than ${MAX_USES} sheets.`);
    const drawnIn = [...above, use.file];
    for (const sheet of sheetsIn(use.file)) {
      const { uuid, name, file } = sheet;
      // KiCad draws nothing for a sheet that names a file it is drawn in
      if (drawnIn.includes(file)) continue;
      visit({ file, path: `${use.path}${name}/`, uuidPath: `${use.uuidPath}/${uuid}`, sheet }, drawnIn);
    }
  };
  visit({ file: root.file, path: "/", uuidPath: `/${root.uuid}`, sheet: null }, []);
  return uses;
}
