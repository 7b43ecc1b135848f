// Finds the sheets that are drawn more than once, and matches their parts by the symbols' ids, which all copies share.

import { groupBy, sortedNames } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { NetTopology } from "../roles.js";
import type { BoardBlock } from "./block.js";
import { freeSlug } from "./names.js";

export interface SheetCopies {
  id: string;
  file: string;
  blocks: string[];
  /** For each symbol, its reference in each copy. */
  rows: (string | null)[][];
  anchors: (string | null)[];
}

export function sheetCopies(blocks: readonly BoardBlock[], { parts }: NetTopology): SheetCopies[] {
  const byFile = groupBy(blocks, ({ sheet, refs }) => (sheet && parts.get(refs[0]!)!.sheetFile) || "");
  const ids = new Set<string>();
  return sortedNames(byFile.keys()).flatMap((file) => {
    const copies = byFile.get(file)!;
    if (file === "" || copies.length < 2) return [];
    const bySymbol = new Map<string, (string | null)[]>();
    for (const [i, { refs }] of copies.entries()) {
      for (const ref of refs) {
        const { path = "", unitPaths = [] } = parts.get(ref)!;
        // KiCad names the units of one part in no fixed order, so the least of their ids stands for it.
        const [key] = [path, ...unitPaths].flatMap((each) => each.split("/").findLast(Boolean) ?? []).sort();
        if (key !== undefined)
          bySymbol.set(key, (bySymbol.get(key) ?? copies.map((): string | null => null)).with(i, ref));
      }
    }
    const rows = [...bySymbol.values()].sort((a, b) => naturalOrder(a.find(Boolean)!, b.find(Boolean)!));
    return {
      id: freeSlug(file.replace(/\.kicad_sch$/, ""), ids),
      file,
      blocks: copies.map(({ id }) => id),
      rows,
      anchors: rows.find(([first]) => first && first === copies[0]!.anchor) ?? copies.map(({ anchor }) => anchor),
    };
  });
}
