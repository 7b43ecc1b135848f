// Where a board's parts lie, told without holding the board: read once for each state of its file.

import { stat } from "node:fs/promises";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, child, childrenOf, glance } from "@gavrovesk/kicad/cst";
import { firstAtom, properties } from "@gavrovesk/kicad/schematic";
import { readFile } from "../files.js";
import { offThread } from "../threads.js";

export interface PartPlace {
  side: "top" | "bottom";
  /** In mm. */
  x: number;
  y: number;
  /** In degrees. */
  rotation: number;
}

/** A thread takes longer to start than a board of this size takes to read. */
const LARGE = 1 << 20;
const BOARDS_KEPT = 20;
const boards = new Map<string, { stamp: string; places: Promise<Map<string, PartPlace>> }>();

/** Each part's place by its reference; fails when the board can't be read. */
export async function placesOn(root: string, pcb: string): Promise<Map<string, PartPlace>> {
  const file = join(root, pcb);
  const { ino, size, mtimeMs, ctimeMs } = await stat(file);
  const stamp = [ino, size, mtimeMs, ctimeMs].join(" ");
  const known = boards.get(file);
  if (known?.stamp === stamp) return known.places;
  const places = size > LARGE ? offThread(import.meta.url, readPlaces, [file]) : readPlaces(file);
  boards.delete(file);
  boards.set(file, { stamp, places });
  places.catch(() => boards.delete(file));
  for (const oldest of boards.keys()) {
    if (boards.size <= BOARDS_KEPT) break;
    boards.delete(oldest);
  }
  return places;
}

/** Threads call it. */
export async function readPlaces(file: string): Promise<Map<string, PartPlace>> {
  const board = new BoardFile(file, await readFile(file, "utf8"));
  const places = new Map<string, PartPlace>();
  for (const item of childrenOf(board.root, "footprint")) {
    const footprint = glance(item);
    const ref = properties(footprint).get("Reference") ?? "";
    if (places.has(ref)) continue;
    const [x = 0, y = 0, rotation = 0] = atomsOf(child(footprint, "at")).map(Number);
    places.set(ref, { side: board.layer(firstAtom(footprint, "layer")) === "B.Cu" ? "bottom" : "top", x, y, rotation });
  }
  return places;
}
