// The parts that an Undo takes out of the schematic and leaves on the board, where somebody else has placed them.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { FileWrite } from "../../design/write.js";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { offThread } from "../../threads.js";
import { itemChanges } from "../texts.js";
import type { DesignChange } from "../types.js";

const NO_SHEET = "(kicad_sch)";

/** Their references, once the writes are made; asked before. */
export async function strandedParts(hub: Hub, projectId: string, writes: readonly FileWrite[]): Promise<string[]> {
  const found = await hub.designOrNull(projectId);
  const pcb = found?.design.pcb;
  if (!found || !pcb) return [];
  const now = (path: string) => readTextOrNull(join(found.root, path));
  const textOf = ({ data }: FileWrite) => data && Buffer.from(data as string).toString();
  const changes: DesignChange[] = [];
  for (const write of writes.filter(({ path }) => path.endsWith(".kicad_sch")))
    changes.push(...((await itemChanges("sch", (await now(write.path)) ?? NO_SHEET, textOf(write) || NO_SHEET)) ?? []));
  const added = new Set(changes.map((change) => (change.type === "added" ? change.after.ref : undefined)));
  const gone = changes.flatMap((change) =>
    change.type === "removed" && change.before.ref && !added.has(change.before.ref) ? [change.before.key] : [],
  );
  const write = writes.find(({ path }) => path === pcb);
  const board = write ? textOf(write) : await now(pcb);
  // To read a large board takes seconds.
  const there = gone.filter((symbol) => board?.includes(`/${symbol}"`));
  return board && there.length > 0 ? offThread(import.meta.url, partsOf, [pcb, board, there]) : [];
}

/** The parts of a board that belong to these symbols. Threads call it. */
export const partsOf = (file: string, text: string, symbols: readonly string[]): string[] =>
  new BoardFile(file, text)
    .footprints()
    .filter(({ path }) => symbols.includes(path?.split("/").at(-1) ?? ""))
    .map(({ reference }) => reference);
