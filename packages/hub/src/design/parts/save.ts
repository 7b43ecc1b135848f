// Works out the writes that put a made part into a project's own library. The library and its tables lie beside the
// main design's .kicad_pro, the only place where KiCad looks. Whatever else their files hold stays byte for byte.

import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { atomsOf, childrenOf, firstOf, parseCst } from "@gavrovesk/kicad/cst";
import { format, type KicadExpr } from "@gavrovesk/kicad/format";
import { footprintId, footprintText, symbolForm, symbolLibrary } from "@gavrovesk/kicad/part";
import { type FormatKind, type Syntax, syntaxOf } from "@gavrovesk/kicad/versions";
import { readOrNull, sha256 } from "../../files.js";
import { discoverDesigns, inProject } from "../../kicad/designs.js";
import { readStart } from "../../kicad/settings.js";
import { libraryFolder } from "../../library/tables.js";
import type { LibraryWrites, MadePart } from "../types.js";
import type { FileWrite } from "../write.js";

export interface PartSyntax {
  symbols: Syntax;
  footprints: Syntax;
}

/** A project's name as that of a library. */
export const libraryName = (project: string): string =>
  project.replace(/[^\w-]+/g, "_").replace(/^_+|_+$/g, "") || "Project";

/**
 * The name of a project's own parts library: that of its KiCad project. Where this was made after its folder was
 * opened, the library may already be there under the project's first name.
 */
export async function ownLibrary(root: string, project: string): Promise<string> {
  const [main] = await discoverDesigns(root);
  const there = await readdir(await libraryFolder(root));
  const names = [...(main ? [basename(main.pro, ".kicad_pro")] : []), project].map(libraryName);
  return names.find((name) => there.includes(`${name}.kicad_sym`)) ?? names[0]!;
}

/** The KiCad syntax of a project's new parts: that of the files they go into, else that of its design. */
export async function projectSyntax(root: string, library: string): Promise<PartSyntax> {
  const [main] = await discoverDesigns(root);
  const board = main?.pcb ? await syntaxIn("board", join(root, main.pcb)) : null;
  const project = (main?.sch ? await syntaxIn("schematic", join(root, main.sch)) : null) ?? board ?? 9;
  const symbols = await syntaxIn("symbols", join(await libraryFolder(root), `${library}.kicad_sym`));
  return { symbols: symbols ?? project, footprints: board ?? project };
}

async function syntaxIn(kind: FormatKind, file: string): Promise<Syntax | null> {
  const version = /\(version (\d+)\)/.exec(await readStart(file, 512).catch(() => ""))?.[1];
  return version === undefined ? null : syntaxOf(kind, Number(version));
}

/** A file of the project as it was read; `path` is relative to the root. */
interface Read {
  path: string;
  old: Buffer | null;
}

/** Writes nothing. */
export async function savePlan(root: string, { spec, library }: MadePart, overwrite = false): Promise<LibraryWrites> {
  const folder = await libraryFolder(root);
  const syntax = await projectSyntax(root, library);
  const read = async (...names: string[]): Promise<Read> => {
    const file = join(folder, ...names);
    return { path: inProject(root, file), old: await readOrNull(file) };
  };
  const symbols = await read(`${library}.kicad_sym`);
  const form = symbolForm(spec, library, syntax.symbols);
  const writes = [
    replacing(symbols, withSymbol(symbols, spec.name, form, syntax.symbols, overwrite)),
    ...withTable(await read("sym-lib-table"), "sym", library),
  ];
  if (typeof spec.footprint !== "string") {
    const file = await read(`${library}.pretty`, `${spec.footprint.name}.kicad_mod`);
    if (file.old && !overwrite) throw new Error(`${file.path} already exists. Save with overwrite to replace it.`);
    writes.push(
      replacing(file, footprintText(spec.footprint, syntax.footprints)),
      ...withTable(await read("fp-lib-table"), "fp", library),
    );
  }
  return { writes, symbol: `${library}:${spec.name}`, footprint: footprintId(spec, library) };
}

/** KiCad keeps a library's symbols in the order of their names. */
function withSymbol({ path, old }: Read, name: string, form: KicadExpr, syntax: Syntax, overwrite: boolean): string {
  if (!old) return symbolLibrary([form], syntax);
  const library = parseCst(old.toString("utf8"));
  if (library.name !== "kicad_symbol_lib") throw new Error(`${path} is not a symbol library.`);
  const symbols = childrenOf(library, "symbol");
  const eol = lineEnding(old);
  const text = format(form, 1).replaceAll("\n", eol);

  const same = symbols.find((symbol) => atomsOf(symbol)[0] === name);
  if (same && !overwrite)
    throw new Error(`${path} already has a symbol named ${name}. Save with overwrite to replace it.`);
  if (same) return before(old, same.start) + text + from(old, same.end);

  const next = symbols.find((symbol) => (atomsOf(symbol)[0] ?? "") > name);
  let at = next?.start ?? library.end - 1;
  // Ahead of its indentation, but never into whatever else stands on its line.
  if (next) while (old[at - 1] === 0x09 || old[at - 1] === 0x20) at--;
  return `${before(old, at)}\t${text}${eol}${from(old, at)}`;
}

/** No write when the table has the library already. */
function withTable(file: Read, kind: "sym" | "fp", library: string): FileWrite[] {
  const { path, old } = file;
  const uri = `\${KIPRJMOD}/${library}.${kind === "sym" ? "kicad_sym" : "pretty"}`;
  const row = `  (lib (name "${library}")(type "KiCad")(uri "${uri}")(options "")(descr "Parts made with Vesk"))`;
  if (!old) return [replacing(file, `(${kind}_lib_table\n  (version 7)\n${row}\n)\n`)];

  const table = parseCst(old.toString("utf8"));
  const known = childrenOf(table, "lib").find((lib) => firstOf(lib, "name") === library);
  if (known && firstOf(known, "uri") === uri) return [];
  if (known)
    throw new Error(
      `${path} already has a library named ${library} (${firstOf(known, "uri") ?? ""}). Rename or remove that entry, then save again.`,
    );
  const eol = lineEnding(old);
  return [replacing(file, before(old, table.end - 1).trimEnd() + eol + row + eol + from(old, table.end - 1))];
}

const replacing = ({ path, old }: Read, data: string): FileWrite => ({ path, data, expect: old && sha256(old) });

const lineEnding = (file: Buffer): string => (file.includes("\r\n") ? "\r\n" : "\n");

// A tree's offsets count bytes.
const before = (file: Buffer, at: number): string => file.toString("utf8", 0, at);
const from = (file: Buffer, at: number): string => file.toString("utf8", at);
