// Parts that KiCad leaves out of its netlist as their sheet has no drawing of them: an old project may have come without
// one of its libraries.

import { firstAtom, instanceRefs, properties, SheetFile, sheetId } from "@gavrovesk/kicad/schematic";
import type { Netlist, UndrawnPart } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { sheetFiles } from "./project.js";

const LIBRARY_SYMBOL = /\(symbol\s+"((?:[^"\\]|\\.)*)"/g;
const PLACED_SYMBOL = /\(symbol\s+\((?:lib_name|lib_id)\s+"((?:[^"\\]|\\.)*)"/g;

/** Those of a design whose netlist was read without its sheets. */
export async function undrawnParts(root: string, sch: string, netlist: Netlist): Promise<UndrawnPart[]> {
  const undrawn = new UndrawnParts();
  await sheetFiles(root, sch, (file, data) => undrawn.note(file, data.toString(), file === sch));
  return undrawn.notIn(netlist);
}

export class UndrawnParts {
  #root = "";
  readonly #found = new Map<string, UndrawnPart>();

  /** The root sheet comes first. */
  note(file: string, text: string, isRoot: boolean): void {
    if (isRoot) this.#root = `/${sheetId(text) ?? ""}`;
    const drawn = new Set(Array.from(text.matchAll(LIBRARY_SYMBOL), ([, name]) => name));
    // Nearly always that tells it without the sheet's being parsed.
    if (Array.from(text.matchAll(PLACED_SYMBOL)).every(([, name]) => drawn.has(name))) return;
    for (const placed of new SheetFile(file, text).undrawn()) {
      const uses = instanceRefs(placed).filter(({ path }) => path.startsWith(this.#root));
      const refs =
        uses.length > 0 ? uses.map(({ reference }) => reference) : [properties(placed).get("Reference") ?? ""];
      for (const ref of refs) this.#found.set(ref, { ref, lib: firstAtom(placed, "lib_id") });
    }
  }

  /** Those that KiCad's netlist lacks, without power symbols. */
  notIn({ parts }: Netlist): UndrawnPart[] {
    const known = new Set(parts.map(({ ref }) => ref));
    const lacking = [...this.#found.values()].filter(({ ref }) => ref && !ref.startsWith("#") && !known.has(ref));
    return lacking.sort((a, b) => naturalOrder(a.ref, b.ref));
  }
}
