// Parts that come back on a sheet which stands in the design once more since. They know nothing of that use.

import { withAllUses } from "@gavrovesk/kicad/pcbsync";
import { SheetFile, uuidOf } from "@gavrovesk/kicad/schematic";
import { type DesignCopy, designSheets, readSheets } from "../../design/sheets.js";
import type { FileWrite } from "../../design/write.js";
import type { Hub } from "../../hub.js";
import { inThread } from "../thread.js";

/** Gives the parts that some writes bring back on sheets a reference in every use of these. */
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
  return written.map(([path]) => {
    const sheet = project.sheet(path);
    const back = sheet.symbols().filter((symbol) => !known.has(uuidOf(symbol)));
    return withAllUses(sheet, back, project.instancePaths(path), used);
  });
}
