// How far a board's last fills end from its edge. Threads call it.

import { basename } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { readFile } from "../../files.js";
import { nearestPour } from "../../layout/checks/rim.js";
import { outlineOf } from "../../layout/checks/survey.js";

/** Zones that end farther from the edge are drawn so. */
const DRAWN = 1;
/** Fills that come so near were meant to reach the edge. */
const AT_EDGE = 0.1;

/** By so much KiCad's own fill of a rounded edge may come nearer than it was told to. */
const ROUGHNESS = 0.002;

/**
 * In mm; null where the edge is not what holds them. Filled with this gap, a board must have the same one again: each
 * fill goes by the one before, and so their planes would creep to the edge.
 */
export async function lastGap(file: string): Promise<number | null> {
  const board = new BoardFile(basename(file), String(await readFile(file)));
  // The chords of an arc lie nearer to the fill than the arc itself, but for their ends.
  const edge = outlineOf(board).chords.map(({ a, b, arc }) => ({ a, b: arc ? a : b }));
  const nearest = nearestPour(board, DRAWN, edge);
  return nearest && nearest.gap > AT_EDGE ? Math.floor((nearest.gap + ROUGHNESS) * 100) / 100 : null;
}
