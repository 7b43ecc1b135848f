// The last netlists that KiCad exported of scratch copies, by the content that they were made of. An edit
// has KiCad export what it is about to write: that is the next one's netlist before, and what whoever
// reads the design then asks for.

import { createHash } from "node:crypto";
import { join } from "node:path";
import { plainOrder } from "@gavrovesk/protocol/order";
import { isWholeSexpr } from "../files/whole.js";
import { readOrNull } from "../files.js";
import { remember } from "../remember.js";
import { projectSheets, type ReadSheet } from "./project.js";
import { type Kicad, keyOf } from "./register.js";

/** An Undo compares so many versions. The netlist of a large design has some megabytes. */
const KEPT = 8;

const netlists = new Map<string, Buffer>();

/**
 * For these, KiCad writes its folder or the day into a part's fields; "@{" begins a formula, which may ask for the day.
 */
const PASSING = ["{FILEPATH}", "{CURRENT_DATE}", "@{"];

/** The files that decide the netlist of a root sheet, whose project has its name. */
export async function netlistFiles(root: string, sch: string, read?: ReadSheet): Promise<string[]> {
  const pro = sch.replace(/\.kicad_sch$/, ".kicad_pro");
  return [pro, ...[...(await projectSheets(root, pro, sch, read))].sort(plainOrder)];
}

/** A hash of all that decides it. */
export async function netlistKey(
  kicad: Kicad,
  root: string,
  sch: string,
  files: readonly string[],
  read: ReadSheet = (file) => readOrNull(join(root, file)),
): Promise<string> {
  const hash = createHash("sha256").update(`${keyOf(kicad)}\0${sch}\0`);
  for (const file of files) {
    const bytes = await read(file);
    hash.update(`${file}\0${bytes?.length ?? -1}\0`).update(bytes ?? "");
    // such a netlist serves its own scratch copy only
    if (PASSING.some((text) => bytes?.includes(text))) hash.update(`${root}\0`);
  }
  return hash.digest("hex");
}

export function knownNetlist(key: string): Buffer | undefined {
  const known = netlists.get(key);
  if (known) remember(netlists, key, known, KEPT);
  return known;
}

/**
 * Only for files that nobody else can have changed while KiCad read them. On a full disk KiCad writes half a
 * netlist, and ends as if it were whole (seen in 9.0.2 and 10.0.6): that is not kept, or it would be all
 * there is once there is room.
 */
export function keepNetlist(key: string, netlist: Buffer): void {
  if (isWholeSexpr(netlist)) remember(netlists, key, netlist, KEPT);
}
