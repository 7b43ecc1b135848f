// What references the parts of a design have, by the symbols and footprints themselves. KiCad's netlist can't tell
// which several parts share: it makes one part of all units with one reference.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { firstOf } from "@gavrovesk/kicad/cst";
import { instanceRefs, type SchematicProject } from "@gavrovesk/kicad/schematic";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";
import { designSheets, readSheets } from "../design/sheets.js";
import { nullIfMissing, readHashed } from "../files.js";
import { inThread } from "./thread.js";

/** None for sheets that we can't read. */
export async function usedTwice(root: string, design: Design): Promise<string[]> {
  const seen = new Set<string>();
  const twice = new Set<string>();
  for (const { reference, unit } of await usesOf(root, design)) {
    const key = `${reference}\n${unit}`;
    if (seen.has(key)) twice.add(reference);
    seen.add(key);
  }
  return [...twice];
}

export const referencesIn = async (root: string, design: Design): Promise<Set<string>> =>
  new Set((await usesOf(root, design)).map(({ reference }) => reference));

/**
 * The parts that KiCad has annotated anew since an earlier folder's schematic: what each was called there, and is now.
 */
export async function renumbered(earlier: string, root: string, design: Design): Promise<Map<string, string>> {
  return movedIn(await Promise.all([usesOf(earlier, design), usesOf(root, design)]));
}

/** The same on the board: KiCad can annotate either first. */
export async function renumberedOnBoard(earlier: string, root: string, { pcb }: Design): Promise<Map<string, string>> {
  if (pcb === null) return new Map();
  const read = (folder: string) => inThread(import.meta.url, readFootprints, [join(folder, pcb)]);
  return movedIn(await Promise.all([read(earlier), read(root)]));
}

type Named = Pick<Use, "id" | "reference">;

function movedIn([then, now]: readonly [readonly Named[], readonly Named[]]): Map<string, string> {
  const known = new Map(now.map(({ id, reference }) => [id, reference]));
  const moved = new Map<string, string>();
  for (const [ref, uses] of groupBy(then, ({ reference }) => reference)) {
    // The first number that a part gets is no other one.
    const refs = ref.endsWith("?") ? [] : uses.flatMap(({ id }) => known.get(id) ?? []);
    if (refs.length > 0 && !refs.includes(ref)) moved.set(ref, refs[0]!);
  }
  return moved;
}

/** Threads call it. */
export async function readFootprints(file: string): Promise<Named[]> {
  const read = await readHashed(file).catch(nullIfMissing);
  const footprints = read ? new BoardFile(file, read.text).footprints() : [];
  return footprints.flatMap(({ uuid: id, reference }) => (reference === "" ? [] : { id, reference }));
}

interface Use {
  /** The symbol, and the sheet's use that it is of. */
  id: string;
  reference: string;
  unit: number;
}

async function usesOf(root: string, design: Design): Promise<Use[]> {
  const sheets = design.sch === null ? [] : await designSheets(root, design, design.sch);
  return "error" in sheets ? [] : inThread(import.meta.url, readUses, [root, design, sheets]);
}

/** Threads call it. */
export async function readUses(folder: string, design: Design, sheets: readonly string[]): Promise<Use[]> {
  const read = await readSheets({ folder, design, sheets }).catch(() => null); // KiCad may read what we can't
  return read ? usesIn(read.project) : [];
}

const usesIn = (project: SchematicProject): Use[] =>
  [...project.sheets.values()].flatMap((sheet) => {
    const paths = new Set(project.instancePaths(sheet.file));
    return sheet.symbols().flatMap((symbol) =>
      instanceRefs(symbol).flatMap(({ path, reference, unit }) => {
        // power symbols share theirs
        const isPart = paths.has(path) && reference !== "" && !reference.startsWith("#");
        return isPart ? { id: `${path}/${firstOf(symbol, "uuid")}`, reference, unit } : [];
      }),
    );
  });
