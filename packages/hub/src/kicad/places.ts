// Where a board's parts lie, told without holding the board: read once for each state of its file.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, type CstList, child, childrenOf, glance } from "@gavrovesk/kicad/cst";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { firstAtom, properties } from "@gavrovesk/kicad/schematic";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { readFile, statOrNull, unlessUnchanged } from "../files.js";
import { offThread } from "../threads.js";

export interface PartPlace {
  side: "top" | "bottom";
  /** In mm. */
  x: number;
  y: number;
  /** In degrees. */
  rotation: number;
  /** It lies off the board, as a new part does that waits for its place. */
  outside: boolean;
  /** As the board has them, which may be behind the schematic. */
  value: string;
  footprint: string;
  dnp: boolean;
  /** By pad number. */
  nets: ReadonlyMap<string, string>;
}

/** A thread takes longer to start than a board of this size takes to read. */
const LARGE = 1 << 20;
const BOARDS_KEPT = 20;

const placesIn = unlessUnchanged(BOARDS_KEPT, async (file) => {
  const size = (await statOrNull(file))?.size ?? 0;
  return size > LARGE ? offThread(import.meta.url, readPlaces, [file]) : readPlaces(file);
});

/** Each part's place by its reference; fails when the board can't be read. */
export const placesOn = (root: string, pcb: string): Promise<Map<string, PartPlace>> => placesIn(join(root, pcb));

/** Threads call it. */
export async function readPlaces(file: string): Promise<Map<string, PartPlace>> {
  const board = new BoardFile(file, await readFile(file, "utf8"));
  const places = new Map<string, PartPlace>();
  const { box } = boardOutline(board);
  for (const item of childrenOf(board.root, "footprint")) {
    const footprint = glance(item);
    const fields = properties(footprint);
    const ref = fields.get("Reference") ?? "";
    if (places.has(ref)) continue;
    const [x = 0, y = 0, rotation = 0] = atomsOf(child(footprint, "at")).map(Number);
    const side = board.layer(firstAtom(footprint, "layer")) === "B.Cu" ? "bottom" : "top";
    places.set(ref, {
      ...{ side, x, y, rotation, outside: box !== null && !boxHolds(box, [x, y]) },
      ...{ value: fields.get("Value") ?? "", footprint: atomsOf(footprint)[0] ?? "" },
      dnp: atomsOf(child(footprint, "attr")).includes("dnp"),
      nets: new Map(childrenOf(footprint, "pad").map((pad) => [atomsOf(pad)[0] ?? "", netOf(glance(pad))])),
    });
  }
  return places;
}

/** KiCad 9 writes a number before the name. */
const netOf = (pad: CstList): string => unescapeNet(atomsOf(child(pad, "net")).at(-1) ?? "");
