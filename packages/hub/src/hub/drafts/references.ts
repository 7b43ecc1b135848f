// Finds the references that several parts of a schematic have. KiCad's netlist can't tell: it makes one part of all units
// with one reference.

import { instanceRefs, type SchematicProject } from "@gavrovesk/kicad/schematic";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { designSheets, readSheets } from "../../design/sheets.js";
import { offThread } from "../../threads.js";

/** None for sheets that we can't read. */
export async function usedTwice(root: string, design: Design): Promise<string[]> {
  const sheets = design.sch === null ? [] : await designSheets(root, design, design.sch);
  return "error" in sheets ? [] : offThread(import.meta.url, readTwice, [root, design, sheets]);
}

/** Threads call it. */
export async function readTwice(folder: string, design: Design, sheets: readonly string[]): Promise<string[]> {
  const read = await readSheets({ folder, design, sheets }).catch(() => null); // KiCad may read what we can't
  return read ? twiceIn(read.project) : [];
}

function twiceIn(project: SchematicProject): string[] {
  const seen = new Set<string>();
  const twice = new Set<string>();
  for (const sheet of project.sheets.values()) {
    const paths = new Set(project.instancePaths(sheet.file));
    for (const { path, reference, unit } of sheet.symbols().flatMap(instanceRefs)) {
      // power symbols share theirs
      if (!paths.has(path) || reference === "" || reference.startsWith("#")) continue;
      const key = `${reference}\n${unit}`;
      if (seen.has(key)) twice.add(reference);
      seen.add(key);
    }
  }
  return [...twice];
}
