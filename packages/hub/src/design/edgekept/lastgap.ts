// How far a board's last fills end from its edge. Threads call it.

import { basename } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { readFile } from "../../files.js";
import { nearestPour } from "../../layout/checks/rim.js";

/** Zones that end farther from the edge are drawn so. */
const DRAWN = 1;
/** Fills that come so near were meant to reach the edge. */
const AT_EDGE = 0.1;

/** In mm; null where the edge is not what holds them. */
export async function lastGap(file: string): Promise<number | null> {
  const nearest = nearestPour(new BoardFile(basename(file), String(await readFile(file))), DRAWN);
  return nearest && nearest.gap > AT_EDGE ? Math.floor(nearest.gap * 100) / 100 : null;
}
