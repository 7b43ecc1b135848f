// Netlists of scratch copies, for which KiCad runs only where it has not exported the same before.

import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import { readOrNull } from "../files.js";
import { keepNetlist, knownNetlist, netlistFiles, netlistKey } from "../kicad/keptnetlists.js";
import type { Kicad } from "../kicad/register.js";
import { type DesignCopy, designSheets, exportNetlist, type NetlistExport, netlistOf, readLarge } from "./sheets.js";

/** As `exportNetlist` of a copy's root sheet, without running KiCad for files that it has exported before. */
export async function keptNetlist(
  kicad: Kicad,
  { folder, design }: Pick<DesignCopy, "folder" | "design">,
  name: string,
): Promise<NetlistExport> {
  const sch = design.sch!;
  const key = await netlistKey(kicad, folder, sch, await netlistFiles(folder, sch));
  const known = knownNetlist(key);
  if (known) {
    const file = join(folder, name);
    await writeFile(file, known);
    return { file, said: "", failed: false };
  }
  const exported = await exportNetlist(kicad, folder, sch, name);
  const bytes = exported.failed ? null : await readOrNull(exported.file);
  if (bytes) keepNetlist(key, bytes);
  return exported;
}

/** As `netlistOf` of a design's root sheet, without running KiCad for files that it has exported before. */
export async function netlistIn(kicad: Kicad, folder: string, design: Design, sch: string): Promise<Netlist> {
  const sheets = await designSheets(folder, design, sch);
  // What lies outside the folder is no part of the key.
  if ("error" in sheets) return netlistOf(kicad, folder, sch);
  return readLarge(await keptNetlist(kicad, { folder, design }, "vesk-check.net"));
}
