// The netlist that one checked edit had KiCad export of its result is the next one's netlist before, so the last few are
// kept by the content that they were made of.

import { createHash } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import { plainOrder } from "@gavrovesk/protocol/order";
import { readOrNull } from "../files.js";
import { type Kicad, keyOf } from "../kicad/register.js";
import { type DesignCopy, designSheets, exportNetlist, type NetlistExport, netlistOf, readLarge } from "./sheets.js";

/** An Undo compares so many versions. The netlist of a large design has some megabytes. */
const KEPT = 8;

const netlists = new Map<string, Buffer>();

/** As `exportNetlist` of a copy's root sheet, without running KiCad for files that it has exported before. */
export async function keptNetlist(kicad: Kicad, copy: DesignCopy, name: string): Promise<NetlistExport> {
  const key = await copyKey(kicad, copy);
  const known = netlists.get(key);
  if (known) {
    const file = join(copy.folder, name);
    await writeFile(file, known);
    keep(key, known);
    return { file, said: "", failed: false };
  }
  const exported = await exportNetlist(kicad, copy.folder, copy.design.sch!, name);
  const bytes = exported.failed ? null : await readOrNull(exported.file);
  if (bytes) keep(key, bytes);
  return exported;
}

/** As `netlistOf` of a design's root sheet, without running KiCad for files that it has exported before. */
export async function netlistIn(kicad: Kicad, folder: string, design: Design, sch: string): Promise<Netlist> {
  const sheets = await designSheets(folder, design, sch);
  // What lies outside the folder is no part of the key.
  if ("error" in sheets) return netlistOf(kicad, folder, sch);
  return readLarge(await keptNetlist(kicad, { folder, design, sheets }, "vesk-check.net"));
}

function keep(key: string, netlist: Buffer): void {
  netlists.delete(key);
  netlists.set(key, netlist);
  for (const oldest of [...netlists.keys()].slice(0, -KEPT)) netlists.delete(oldest);
}

async function copyKey(kicad: Kicad, { folder, design, sheets }: DesignCopy): Promise<string> {
  const hash = createHash("sha256").update(`${keyOf(kicad)}\0${design.sch}\0`);
  for (const file of [design.pro, ...sheets.toSorted(plainOrder)]) {
    const bytes = await readOrNull(join(folder, file));
    hash.update(`${file}\0${bytes?.length ?? -1}\0`).update(bytes ?? "");
  }
  return hash.digest("hex");
}
