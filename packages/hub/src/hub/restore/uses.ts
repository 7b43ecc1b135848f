// References of the symbols that come back: their sheet may stand in the design once more since, of which they know
// nothing, and others may have been given the numbers of power symbols.

import { join } from "node:path";
import { type CstList, textOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { quote } from "@gavrovesk/kicad/format";
import { nextRef } from "@gavrovesk/kicad/ops/numbering";
import { withAllUses } from "@gavrovesk/kicad/pcbsync";
import { instanceRefs, type SchematicProject, SheetFile, uuidOf } from "@gavrovesk/kicad/schematic";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { designSheets, readSheets } from "../../design/sheets.js";
import type { FileWrite } from "../../design/write.js";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { inThread } from "../thread.js";

/**
 * Gives the parts that some writes bring back on sheets a reference in every use of these, and power symbols one of
 * their own: KiCad takes a schematic for one that is not annotated where two share theirs.
 */
export async function numberReturned(hub: Hub, projectId: string, writes: readonly FileWrite[]): Promise<void> {
  const found = await hub.designOrNull(projectId);
  if (!found?.design.sch) return;
  const drawn = writes.filter(({ path, data }) => path.endsWith(".kicad_sch") && data !== null);
  const texts = drawn.map(({ path, data }): Written => [path, Buffer.from(data as string).toString()]);
  const numbered = await inThread(import.meta.url, withReturned, [found.root, found.design, texts]);
  for (const [path, text] of numbered) drawn.find((write) => write.path === path)!.data = text;
}

type Written = [path: string, text: string];

/** Answers the sheets that are to be written otherwise. Threads call it. */
export async function withReturned(folder: string, design: Design, texts: readonly Written[]): Promise<Written[]> {
  // To read all sheets of a large design takes a second, and most changes bring no symbol back.
  const mayReturn = await Promise.all(texts.map(([path, text]) => hasMore(text, join(folder, path))));
  const sheets = mayReturn.includes(true) ? await designSheets(folder, design, design.sch!) : [];
  if ("error" in sheets) return [];
  const written = texts.filter(([path]) => sheets.includes(path));
  if (written.length === 0) return [];
  const { project } = await readSheets({ folder, design, sheets });
  const known = new Set([...project.sheets.values()].flatMap((sheet) => sheet.symbols().map(uuidOf)));
  for (const [path, text] of written) project.sheets.set(path, new SheetFile(path, text));
  const used = project.usedRefs();
  const backOn = (sheet: SheetFile) => sheet.symbols().filter((symbol) => !known.has(uuidOf(symbol)));
  const taken = suppliesOf(project, (symbol) => known.has(uuidOf(symbol)));
  return written.flatMap(([path, text]): Written[] => {
    const edit = new TextEdit(project.sheet(path).text);
    for (const symbol of backOn(project.sheet(path))) {
      const had = textOf(edit.text, symbol);
      const apart = unique(instanceRefs(symbol).map(({ reference }) => reference)).reduce(
        (now, ref) => (taken.has(ref) ? now.replaceAll(quote(ref), quote(nextRef("#PWR", used))) : now),
        had,
      );
      if (apart !== had) edit.replace(symbol, apart);
    }
    const sheet = new SheetFile(path, edit.apply());
    const numbered = withAllUses(sheet, backOn(sheet), project.instancePaths(path), used);
    return numbered === text ? [] : [[path, numbered]];
  });
}

/** Whether a sheet's text has symbols that its file lacks. */
async function hasMore(text: string, file: string): Promise<boolean> {
  const [there, then] = [(await readTextOrNull(file)) ?? "(kicad_sch)", text].map((sheet) =>
    new SheetFile(file, sheet).symbols().map(uuidOf),
  );
  const known = new Set(there);
  return then!.some((id) => !known.has(id));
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
