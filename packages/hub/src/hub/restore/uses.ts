// References of the symbols that come back: their sheet may stand in the design once more since, of which they know nothing,
// and others may have been given the numbers of power symbols.

import { type CstList, textOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { quote } from "@gavrovesk/kicad/format";
import { nextRef } from "@gavrovesk/kicad/ops/numbering";
import { withAllUses } from "@gavrovesk/kicad/pcbsync";
import { instanceRefs, type SchematicProject, SheetFile, uuidOf } from "@gavrovesk/kicad/schematic";
import { unique } from "@gavrovesk/protocol/lists";
import { type DesignCopy, designSheets, readSheets } from "../../design/sheets.js";
import type { FileWrite } from "../../design/write.js";
import type { Hub } from "../../hub.js";
import { inThread } from "../thread.js";

/**
 * Gives the parts that some writes bring back on sheets a reference in every use of these, and power symbols one of their own:
 * KiCad takes a schematic for one that is not annotated where two share theirs.
 */
export async function numberReturned(hub: Hub, projectId: string, writes: readonly FileWrite[]): Promise<void> {
  const found = await hub.designOrNull(projectId);
  if (!found?.design.sch) return;
  const { root: folder, design } = found;
  const sheets = await designSheets(folder, design, found.design.sch);
  if ("error" in sheets) return;
  const drawn = writes.filter(({ path, data }) => sheets.includes(path) && data !== null);
  const texts = drawn.map(({ path, data }): Written => [path, Buffer.from(data as string).toString()]);
  const numbered = await inThread(import.meta.url, withReturned, [{ folder, design, sheets }, texts]);
  for (const [i, text] of numbered.entries()) if (text !== texts[i]![1]) drawn[i]!.data = text;
}

type Written = [path: string, text: string];

/** Threads call it. */
export async function withReturned(copy: DesignCopy, written: readonly Written[]): Promise<string[]> {
  const { project } = await readSheets(copy);
  const known = new Set([...project.sheets.values()].flatMap((sheet) => sheet.symbols().map(uuidOf)));
  for (const [path, text] of written) project.sheets.set(path, new SheetFile(path, text));
  const used = project.usedRefs();
  const backOn = (sheet: SheetFile) => sheet.symbols().filter((symbol) => !known.has(uuidOf(symbol)));
  const taken = suppliesOf(project, (symbol) => known.has(uuidOf(symbol)));
  return written.map(([path]) => {
    const edit = new TextEdit(project.sheet(path).text);
    for (const symbol of backOn(project.sheet(path))) {
      const text = textOf(edit.text, symbol);
      const apart = unique(instanceRefs(symbol).map(({ reference }) => reference)).reduce(
        (now, ref) => (taken.has(ref) ? now.replaceAll(quote(ref), quote(nextRef("#PWR", used))) : now),
        text,
      );
      if (apart !== text) edit.replace(symbol, apart);
    }
    const sheet = new SheetFile(path, edit.apply());
    return withAllUses(sheet, backOn(sheet), project.instancePaths(path), used);
  });
}

/** The references of power symbols. */
const suppliesOf = (project: SchematicProject, isMeant: (symbol: CstList) => boolean): Set<string> =>
  new Set(
    [...project.sheets.values()].flatMap((sheet) =>
      sheet
        .symbols()
        .filter(isMeant)
        .flatMap((symbol) =>
          instanceRefs(symbol).flatMap(({ reference }) => (reference.startsWith("#PWR") ? reference : [])),
        ),
    ),
  );
