// Why one change can't be taken out of a design that others went on with, though each file could get back what it held.

import { dirname, join } from "node:path";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { designSheets } from "../../design/sheets.js";
import type { FileWrite } from "../../design/write.js";
import { isFile } from "../../files.js";
import type { Hub } from "../../hub.js";
import type { Kicad } from "../../kicad/register.js";
import { designLibraries } from "../../library/tables.js";
import { logFailure } from "../core.js";
import { drawnIn, inVersion, newlyTwice } from "../drafts/effect.js";
import { someFiles } from "../steps.js";

/**
 * What would be wrong with the schematic of a version after some writes, as the end of a sentence; null for nothing, or
 * when KiCad can't tell.
 * @param to the version that the writes are from
 */
export async function faultAfter(
  hub: Hub,
  projectId: string,
  version: string,
  to: string,
  writes: readonly FileWrite[],
): Promise<string | null> {
  if (!writes.some(({ path }) => /\.kicad_(?:sch|sym|mod)$|-lib-table$/.test(path))) return null;
  const rest = (await hub.history(projectId).diffRaw(to, version)).filter(
    ({ path }) => !writes.some((write) => write.path === path),
  );
  if (!rest.some(({ path }) => path.endsWith(".kicad_sch"))) return null;
  const kicad = await hub.kicad();
  const design = (await hub.designOrNull(projectId))?.design;
  if (!kicad || !design?.sch) return null;
  return inVersion(hub, projectId, version, [], (now) =>
    inVersion(hub, projectId, version, writes, (then) => faultBetween(kicad, design, now, then)),
  ).catch((error) => {
    // It must keep nobody from going back.
    logFailure("Checking the schematic that an Undo or Redo leaves")(error);
    return null;
  });
}

/** What is wrong with the design in one folder and not in another. */
async function faultBetween(kicad: Kicad, design: Design, now: string, then: string): Promise<string | null> {
  const [before, after] = await Promise.all([drawnIn(kicad, now, design), drawnIn(kicad, then, design)]);
  const twice = newlyTwice(before, after);
  if (twice.length > 0) return `${someFiles(twice)} would be used twice`;
  const sheets = design.sch === null ? [] : await designSheets(then, design, design.sch);
  // KiCad says nothing of a sheet that it doesn't find.
  const isGone = (file: string) => file !== design.sch && isFile(join(now, file)) && !isFile(join(then, file));
  const gone = "error" in sheets ? [] : sheets.filter(isGone);
  if (gone.length > 0) return `The schematic still uses ${someFiles(gone)}`;

  const [had, has] = await Promise.all(
    [now, then].map((root) => designLibraries(dirname(join(root, design.pro)), kicad, null)),
  );
  // The installed libraries stay as they are, and are large.
  const isOwn = (kind: "symbol" | "footprint", id: string) => had!.entry(kind, id)?.scope === "project";
  for (const { ref, lib = "", footprint } of after.parts) {
    if (isOwn("symbol", lib) && (await had!.hasSymbol(lib)) && !(await has!.hasSymbol(lib)))
      return `${ref} still uses ${lib}`;
    if (isOwn("footprint", footprint) && (await had!.footprint(footprint)) && !(await has!.footprint(footprint)))
      return `${ref} still uses ${footprint}`;
  }
  return null;
}
