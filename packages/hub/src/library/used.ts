// What earlier projects tell of their parts: which were placed, and the copies of their symbols and footprints.

import { createHash } from "node:crypto";
import { type Dirent, readdirSync } from "node:fs";
import { join } from "node:path";
import { BoardFile, type FootprintInfo } from "@gavrovesk/kicad/board";
import { atomsOf, type CstList, child, childrenOf, glance, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { turnFootprint } from "@gavrovesk/kicad/footprint";
import { format, type KicadExpr, toForm } from "@gavrovesk/kicad/format";
import { mapLists } from "@gavrovesk/kicad/formvalues";
import { embeddedName, firstAtom, instanceRefs, properties } from "@gavrovesk/kicad/schematic";
import { LCSC_FIELDS, MPN_FIELDS } from "@gavrovesk/protocol/fabs";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { UsedHit } from "@gavrovesk/protocol/wire/library";
import { canonical, relativeIn } from "../paths.js";
import { said } from "./scan.js";

export type UsedPart = Omit<UsedHit, "uses" | "matchedBy"> & { refs: string[] };

export interface UsedSymbolText {
  libId: string;
  hash: string;
  text: string;
}

export interface UsedFootprint {
  fpid: string;
  refs: string[];
  hash: string;
  text: string;
}

/** Parts with the same key are one. */
export const partKey = (part: Pick<UsedHit, "libId" | "value" | "footprint" | "lcsc" | "mpn">): string =>
  JSON.stringify([part.libId, part.value, part.footprint, part.lcsc, part.mpn]);

const hashOf = (text: string): string => createHash("sha1").update(text).digest("hex").slice(0, 20);

/** The parts of one sheet, and the symbols that it draws them from. Throws for a text that does not parse. */
export function scanSchematicUse(sheet: string): { parts: UsedPart[]; symbols: UsedSymbolText[] } {
  const root = parseCst(sheet);
  const library = child(root, "lib_symbols");
  const embedded = new Map(
    (library ? childrenOf(library, "symbol") : []).map((symbol) => {
      const text = textOf(sheet, symbol);
      return [atomsOf(symbol)[0] ?? "", { hash: hashOf(text), text }];
    }),
  );
  const parts = new Map<string, UsedPart>();
  const symbols = new Map<string, UsedSymbolText>();
  for (const placed of childrenOf(root, "symbol")) {
    const part = placedPart(placed);
    if (!part) continue;
    const copy = embedded.get(embeddedName(placed));
    if (copy) symbols.set(copy.hash, { libId: part.libId, ...copy });
    const first = parts.get(partKey(part));
    if (first) first.refs.push(...part.refs);
    else parts.set(partKey(part), { ...part, symbolHash: copy?.hash ?? null });
  }
  return {
    parts: [...parts.values()].map((part) => ({ ...part, refs: [...new Set(part.refs)].sort(naturalOrder) })),
    symbols: [...symbols.values()],
  };
}

/** Null for power symbols and the like. */
function placedPart(placed: CstList): Omit<UsedPart, "symbolHash"> | null {
  const libId = firstAtom(placed, "lib_id");
  const fields = properties(placed);
  const own = fields.get("Reference") ?? "";
  if (libId === "" || libId.startsWith("power:") || own.startsWith("#")) return null;
  const refs = instanceRefs(placed).flatMap(({ reference }) => reference || []);
  const first = (names: RegExp) => [...fields].find(([name, value]) => names.test(name) && said(value))?.[1] ?? "";
  return {
    libId,
    value: said(fields.get("Value")),
    footprint: said(fields.get("Footprint")),
    lcsc: first(LCSC_FIELDS),
    mpn: first(MPN_FIELDS),
    datasheet: said(fields.get("Datasheet")),
    refs: refs.length > 0 || own === "" ? refs : [own],
  };
}

/** The different footprints of a board. Throws for a text that is no board. */
export function scanBoardUse(text: string): UsedFootprint[] {
  const board = new BoardFile("The file", text);
  const shapes = new Map<string, UsedFootprint>();
  for (const footprint of board.footprints()) {
    const fpid = atomsOf(footprint.node)[0];
    if (!fpid || footprint.node.name !== "footprint") continue;
    const shape = normalizeFootprint(board, footprint);
    const hash = hashOf(shape);
    if (!shapes.has(hash)) shapes.set(hash, { fpid, refs: [], hash, text: shape });
    if (footprint.reference) shapes.get(hash)!.refs.push(footprint.reference);
  }
  return [...shapes.values()];
}

const OF_THE_BOARD = new Set(["at", "path", "sheetname", "sheetfile", "net", "locked", "property"]);

/**
 * A board's footprint as a library would hold it, so that it reads alike on two boards. It is turned back first: a
 * board adds the footprint's angle to each pad's.
 */
export function normalizeFootprint(board: BoardFile, { node, at, angle, side }: FootprintInfo): string {
  const turned = turnFootprint(
    toForm(board.text, glance(node)),
    { at, angle, side },
    { at: [0, 0], angle: 0, side: "front" },
    { kicad: board.syntax, layers: board.layers },
  );
  return format(anonymous(mapLists(turned, (list) => (OF_THE_BOARD.has(list.name) ? [] : list))));
}

/** Without uuids and its pads' nets. */
export const anonymous = (form: KicadExpr): KicadExpr =>
  mapLists(form, (list) =>
    list.name === "uuid" || list.name === "tstamp" || (list.name === "net" && form.name === "pad")
      ? []
      : anonymous(list),
  );

// Where they are

const NO_DESIGNS = /^\.|-backups$|^(?:production|gerbers?|node_modules)$/i;
const DESIGN_FILE = /^(?!_autosave|~).*\.kicad_(?:sch|pcb)$/;

/** The schematics and boards in a folder and its direct subfolders. */
export function designFiles(folder: string): string[] {
  const below = entriesOf(folder).filter((entry) => entry.isDirectory() && !NO_DESIGNS.test(entry.name));
  return [folder, ...below.map(({ name }) => join(folder, name))].flatMap((dir) =>
    entriesOf(dir).flatMap((entry) =>
      !entry.isDirectory() && DESIGN_FILE.test(entry.name) ? join(dir, entry.name) : [],
    ),
  );
}

/** These folders and the projects in KiCad's documents folder, each once, by their real paths. */
export function projectFolders(folders: readonly string[], documents: string): string[] {
  const kept = entriesOf(documents)
    .filter((entry) => entry.isDirectory() && !/^\.|^\d+\.\d+$/.test(entry.name))
    .map(({ name }) => join(documents, name))
    .filter((dir) => entriesOf(dir).some(({ name }) => name.endsWith(".kicad_pro")));
  const all = [...folders, ...kept].map(canonical);
  return all.filter((dir, i) => all.findIndex((other) => relativeIn(other, dir) === "") === i);
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    // gone, or not ours to read
    return [];
  }
}
