// The parts that a schematic keeps off the board. KiCad's netlist leaves them out, but it simulates them.

import { join } from "node:path";
import { instancesOf } from "@gavrovesk/protocol/kicad/compare";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { atoms, child, children, parseSexpr, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";
import { groupBy } from "@gavrovesk/protocol/lists";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import { readOrNull } from "../files.js";
import { offThread } from "../threads.js";
import { readHierarchy } from "./project.js";

/** All parts of a schematic but those with a `known` reference. */
export async function partsBeside(root: string, sch: string, known: ReadonlySet<string>): Promise<NetlistPart[]> {
  const parts = await offThread(import.meta.url, readPartsBeside, [root, sch, known]);
  // Records that come from a thread have a prototype again.
  for (const { fields } of parts) Object.setPrototypeOf(fields, null);
  return parts;
}

/** Threads call it. */
export async function readPartsBeside(root: string, sch: string, known: ReadonlySet<string>): Promise<NetlistPart[]> {
  const { uses } = await readHierarchy(root, sch);
  const unfitted = new Set<string>();
  // A path joins its parent sheet's path and its own id, so cutting "/a/b" at the last slash gives
  // "/a". Once "/a" is marked, "/a/b" is too, and then "/a/b/c", provided that `uses` lists
  // parents before children.
  for (const { uuidPath, sheet } of uses)
    if (unfitted.has(uuidPath.slice(0, uuidPath.lastIndexOf("/"))) || (sheet && isUnfitted(sheet.form)))
      unfitted.add(uuidPath);
  const parts = new Map<string, NetlistPart>();
  for (const [file, pages] of groupBy(uses, ({ file }) => file)) {
    // One file can be drawn at several sheet paths, so it is parsed once and its symbols'
    // instances are matched against all of them.
    const paths = new Set(pages.map(({ uuidPath }) => uuidPath));
    const form = file === "" ? undefined : parseSexpr((await readOrNull(join(root, file)))?.toString("utf8") ?? "");
    for (const symbol of form ? children(form, "symbol") : [])
      for (const use of instancesOf(symbol)) {
        const [[path = ""], [ref = ""]] = [atoms(use), atoms(child(use, "reference"))];
        // An instance at a path outside this hierarchy is skipped. Units of one part share a
        // reference, so the first one met supplies the value, fields and fitting.
        if (!paths.has(path) || known.has(ref) || parts.has(ref) || ref.startsWith("#")) continue;
        parts.set(ref, partOf(symbol, ref, file, unfitted.has(path)));
      }
  }
  return [...parts.values()];
}

/**
 * Without a `dnp` entry this is undefined, which counts as fitted.
 */
const isUnfitted = (item: SexprList) => atoms(child(item, "dnp"))[0] === "yes";

function partOf(symbol: SexprList, ref: string, sheet: string, isSheetUnfitted: boolean): NetlistPart {
  // Reference is taken out because `ref` comes from the instance: a symbol on a reused sheet has
  // one for each path.
  const {
    Reference: _,
    Value = "",
    Footprint = "",
    ...rest
  } = Object.fromEntries(
    children(symbol, "property")
      .map(atoms)
      .map(([name = "", text = ""]) => [name, text]),
  );
  const fields = Object.fromEntries(Object.entries(rest).filter(([, text]) => text !== "" && text !== "~"));
  const [lib] = atoms(child(symbol, "lib_id"));
  const part: NetlistPart = { ref, value: Value, footprint: Footprint, sheet, fields };
  if (lib) part.lib = lib;
  // Either the symbol's own mark or one on a sheet above it is enough.
  return Object.assign(part, unfittedBy(isSheetUnfitted || isUnfitted(symbol), Value, fields));
}
