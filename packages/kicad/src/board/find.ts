// Finds the few items of a large board that matter by looking into its text, before reading what any item holds.
import { type CstList, textOf } from "../cst.js";
import { quote } from "../format.js";
import type { BoardFile } from "./model.js";

/** Whether a list's text holds one of these texts as a quoted string, as KiCad writes every name. */
export function mentions(text: string, list: CstList, wanted: Iterable<string>): boolean {
  const own = textOf(text, list);
  for (const name of wanted) if (own.includes(quote(name))) return true;
  return false;
}

/** Canonical layer names together with the board's own names for these layers. */
export function writtenLayers(board: BoardFile, layers: ReadonlySet<string>): Set<string> {
  const written = new Set(layers);
  for (const [own, canonical] of board.layerNames) if (layers.has(canonical)) written.add(own);
  return written;
}
