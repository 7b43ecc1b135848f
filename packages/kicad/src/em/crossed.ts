// The area round an antenna that its footprint's drawing crosses out. KiCad's library means "no copper here" by that,
// and neither its zones nor its checks take notice.

import { distance, type Point } from "@gavrovesk/protocol/point";
import { percent } from "@gavrovesk/protocol/text";
import { type BoardFile, type FootprintInfo, onBoard } from "../board.js";
import { child, glance } from "../cst.js";
import { xy } from "../geometry.js";
import { pointIn, type Ring } from "../polyclip.js";
import { type EmShape, fmt } from "./model.js";
import { drawings, ringGap, shapeGap } from "./region.js";

const DRAWN_ON = new Set(["Dwgs.User"]);
/** In mm. */
const SAME = 1e-3;
/** In mm: at the area's very edge, where a feed comes in, the drawing wants no distance. */
const LEAST = 0.01;
/**
 * The share of the distance needed that may be missing: ground at 4 mm in place of 5 loads an
 * open end by a few percent more.
 */
export const SLACK = 0.25;

/** Whether other copper keeps as far from the antenna's as an area's rim, inside that. */
export function clearanceNote(ref: string, area: Ring, antenna: readonly Ring[], others: readonly EmShape[]): string {
  const found = antenna
    .flat()
    .filter((at) => pointIn(at, area))
    .map((at) => {
      const wanted = ringGap(at, area);
      const close = others.filter((shape) => shapeGap(at, shape) < wanted * (1 - SLACK));
      return { at, wanted, close, gap: Math.min(...close.map((shape) => shapeGap(at, shape))) };
    })
    .filter(({ wanted, close }) => wanted >= LEAST && close.length > 0);
  if (found.length === 0) return `Other copper keeps as far from ${ref}'s as that needs, to within ${percent(SLACK)}`;
  const { at, wanted, close, gap } = found.reduce((a, b) => (b.gap / b.wanted < a.gap / a.wanted ? b : a));
  const layers = [...new Set(close.map(({ layer }) => layer))].join(" and ");
  return `Copper on ${layers} comes within ${fmt(gap)} mm of ${ref}'s at ${at.map(fmt).join(", ")}, where that needs ${fmt(wanted)} mm free: this detunes the antenna`;
}

/** Null when nothing is. Two of the drawing's lines are its diagonals: they share their middle. */
export function crossedOut(board: BoardFile, { node, at, angle }: FootprintInfo): Ring | null {
  const lines = drawings(board, glance(node), DRAWN_ON)
    .filter(({ item }) => item.name === "fp_line")
    .map(({ item }) => ["start", "end"].map((end) => onBoard(at, angle, xy(child(item, end)))) as [Point, Point]);
  for (const [i, [a, b]] of lines.entries()) {
    for (const [c, d] of lines.slice(i + 1))
      if (distance([a[0] + b[0], a[1] + b[1]], [c[0] + d[0], c[1] + d[1]]) < SAME) return [a, c, b, d];
  }
  return null;
}
