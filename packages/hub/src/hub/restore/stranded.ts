// The parts that an Undo takes out of the schematic and leaves on the board, where somebody else has placed them.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { FileWrite } from "../../design/write.js";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { listSchematics } from "../../kicad/designs.js";
import { itemChanges } from "../texts.js";
import { inThread } from "../thread.js";

const NO_SHEET = "(kicad_sch)";

/** Their references, once the writes are made; asked before. */
export async function strandedParts(hub: Hub, projectId: string, writes: readonly FileWrite[]): Promise<string[]> {
  const found = await hub.designOrNull(projectId);
  const pcb = found?.design.pcb;
  if (!found || !pcb) return [];
  const now = (path: string) => readTextOrNull(join(found.root, path));
  const after = (path: string) => textAfter(found.root, writes, path);
  const written = writes.map(({ path }) => path).filter((path) => path.endsWith(".kicad_sch"));
  const gone: string[] = [];
  for (const sheet of written) {
    const changes = await itemChanges("sch", (await now(sheet)) ?? NO_SHEET, (await after(sheet)) || NO_SHEET);
    for (const change of changes ?? [])
      if (change.type === "removed" && change.before.ref) gone.push(change.before.key);
  }
  const board = await after(pcb);
  // To read a large board takes seconds.
  const there = gone.filter((symbol) => board?.includes(`/${symbol}"`));
  if (!board || there.length === 0) return [];
  let parts = await inThread(import.meta.url, partsOf, [pcb, board, there]);
  // A part may be drawn anew, or have other units, on any sheet.
  for (const sheet of new Set([...written, ...(await listSchematics(found.root, found.design))])) {
    const text = (await after(sheet)) ?? "";
    parts = parts.filter((ref) => !text.includes(`"Reference" "${ref}"`) && !text.includes(`(reference "${ref}")`));
  }
  return parts;
}

/** A file's text once the writes are made; null for none. */
export async function textAfter(root: string, writes: readonly FileWrite[], path: string): Promise<string | null> {
  const write = writes.find((write) => write.path === path);
  if (!write) return readTextOrNull(join(root, path));
  return write.data === null ? null : Buffer.from(write.data as string).toString();
}

/** The parts of a board that belong to these symbols. Threads call it. */
export const partsOf = (file: string, text: string, symbols: readonly string[]): string[] =>
  new BoardFile(file, text)
    .footprints()
    .filter(({ path }) => symbols.includes(path?.split("/").at(-1) ?? ""))
    .map(({ reference }) => reference);
