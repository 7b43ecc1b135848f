// How far a board's last fills end from its edge. Threads call it.

import { basename } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { drawingsOn } from "@gavrovesk/kicad/route/drawings";
import { readFile } from "../../files.js";
import { nearestPour } from "../../layout/checks/rim.js";
import { outlineOf } from "../../layout/checks/survey.js";

/** Zones that end farther from the edge are drawn so. */
const DRAWN = 1;
/** Fills that come so near were meant to reach the edge. */
const AT_EDGE = 0.1;

/** By so much KiCad's own fill of a rounded edge may come nearer than it was told to. */
const ROUGHNESS = 0.002;

/** The rule of a board that had none. */
const UNSET = 0.01;

/**
 * In mm; null where the edge is not what holds them, or where somebody set the project's `rule`. Filled with this gap, a
 * board must have the same one again: each fill goes by the one before, and so their planes would creep to the edge.
 */
export async function lastGap(file: string, rule: number): Promise<number | null> {
  const board = new BoardFile(basename(file), String(await readFile(file)));
  if (rule > UNSET && !isLineWidth(board, rule)) return null;
  // The chords of an arc lie nearer to the fill than the arc itself, but for their ends.
  const edge = outlineOf(board).chords.map(({ a, b, arc }) => ({ a, b: arc ? a : b }));
  const nearest = nearestPour(board, DRAWN, edge);
  if (!nearest || nearest.gap <= AT_EDGE) return null;
  const gap = Math.floor((nearest.gap + ROUGHNESS) * 100) / 100;
  return gap > rule ? gap : null;
}

/** KiCad gives an older board half its edge line's width as the rule. */
const isLineWidth = (board: BoardFile, rule: number): boolean =>
  drawingsOn(board, null, ["Edge.Cuts"]).some(({ shape }) =>
    shape.parts.some(({ radius }) => Math.abs(radius - rule) < 1e-4),
  );
