// Finds the few items of a large board that matter by looking into its text, before reading what any item holds.
import { isDelimiter } from "@gavrovesk/protocol/kicad/lists";
import { type CstList, textOf } from "../cst.js";
import { quote } from "../format.js";
import type { BoardFile } from "./model.js";

/**
 * Whether a list's text holds one of these texts. KiCad quotes every name, but also reads the bare ones that people and
 * scripts write.
 */
export function mentions(text: string, list: CstList, wanted: Iterable<string>): boolean {
  const own = textOf(text, list);
  for (const name of wanted) {
    // What is missing reads as empty.
    if (name === "") return true;
    const written = quote(name).slice(1, -1);
    for (let at = own.indexOf(written); at >= 0; at = own.indexOf(written, at + 1))
      if (isDelimiter(own.charCodeAt(at - 1)) && isDelimiter(own.charCodeAt(at + written.length))) return true;
  }
  return false;
}

/** Canonical layer names together with the board's own names for these layers. */
export function writtenLayers(board: BoardFile, layers: ReadonlySet<string>): Set<string> {
  const written = new Set(layers);
  for (const [own, canonical] of board.layerNames) if (layers.has(canonical)) written.add(own);
  return written;
}
