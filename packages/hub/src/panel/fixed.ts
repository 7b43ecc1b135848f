// The tabs of a fixed number for each edge. KiKit spreads them evenly, whatever lies there, and lets their mouse bites
// follow the outline: round a corner, or into a notch.

import { shapeDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Ring, signedArea } from "@gavrovesk/kicad/polyclip";
import { offsetLine, placesOn } from "@gavrovesk/kicad/route";
import { boxesMeet, grow } from "@gavrovesk/protocol/box";
import { distance, lineLength, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { PanelSettings, PlacedTab } from "@gavrovesk/protocol/wire/panel";
import { edgeLinks, turned } from "./edges.js";
import { EDGES, type Edge, type PanelFacts, type RimItem, runsAcross } from "./facts.js";

export function fixedTabs({ width, height }: PanelFacts, settings: PanelSettings): PlacedTab[] {
  const { role } = edgeLinks(settings);
  const { width: wide } = settings.tabs;
  return EDGES.filter((edge) => role[edge] !== "open").flatMap((edge) => {
    const length = runsAcross(edge) ? width : height;
    const count = length < wide ? 0 : Math.min(fixedCount(settings), 1 + Math.floor(length / wide));
    return Array.from({ length: count }, (_, i) => {
      return { edge, at: round3(length * ((i + 1) / (count + 1) - 0.5)) + 0, width: wide };
    });
  });
}

export const fixedCount = ({ tabs }: PanelSettings): number => tabs.count || 2;

/** What the mouse bites of a tab are drilled into, or what copper lies nearer to them than the clearance. */
export function bittenBy(facts: PanelFacts, settings: PanelSettings, tab: PlacedTab, clearance: number): RimItem[] {
  const places = bitePlaces(facts, settings, tab);
  const radius = settings.cuts.drill / 2;
  const reach = grow(boxOf(places), radius + clearance);
  return facts.rim.filter(({ kind, box, shape }) => {
    const least = radius + (kind === "copper" ? clearance : 0);
    return boxesMeet(reach, box) && places.some((at) => shapeDistance(shape, at) < least);
  });
}

/** The quarter turns that bring an edge to the top. */
const TO_TOP: Record<Edge, number> = { top: 0, right: 90, bottom: 180, left: 270 };

/** Whether a tab's mouse bites, given in their order, turn a corner: it can't be broken off along a line. */
export function isBent(places: readonly Point[]): boolean {
  const ways = places.slice(1).map(([x, y], i) => Math.atan2(y - places[i]![1], x - places[i]![0]));
  return ways.some((way) => Math.cos(way - ways[0]!) < COS_BENT);
}

/** Bites that turn by more than 75° follow a corner or a step, and no arc or blunt corner. */
const COS_BENT = Math.cos((75 * Math.PI) / 180);

/** The middles of a tab's mouse bites: evenly spread from end to end, as near to each other as the pitch allows. */
export function bitePlaces(
  { outline, centre }: PanelFacts,
  { cuts }: PanelSettings,
  { edge, at, width }: PlacedTab,
): Point[] {
  const turn = TO_TOP[edge];
  const ring = outline
    .toSorted((a, b) => Math.abs(signedArea(b)) - Math.abs(signedArea(a)))[0]
    ?.map(([x, y]) => turned([x - centre[0], y - centre[1]], turn));
  const middle = turn < 180 ? at : -at;
  const met = ring && facing(ring, middle - width / 2, middle + width / 2);
  if (!met) return [];
  const line = offsetLine(
    prolonged(prolonged(met, cuts.prolong), cuts.prolong),
    -Math.sign(signedArea(ring)) * cuts.offset,
  );
  const length = lineLength(line);
  const gaps = Math.max(1, Math.floor(length / cuts.pitch));
  return [...placesOn(line, length / gaps).slice(0, gaps), line.at(-1)!].map((place) => {
    const [x, y] = turned(place, (360 - turn) % 360);
    return [x + centre[0], y + centre[1]];
  });
}

/** A line from its other end, and so much longer there. */
function prolonged(line: readonly Point[], by: number): Point[] {
  const [[x, y], [fromX, fromY]] = [line.at(-1)!, line.at(-2)!];
  const part = by / Math.hypot(x - fromX, y - fromY);
  return [[x + part * (x - fromX), y + part * (y - fromY)], ...line.toReversed()];
}

/** The piece of a ring that is seen from above between two places, as the ring runs. */
function facing(ring: Ring, from: number, to: number): Point[] | null {
  const [start, end] = [from, to].map((x) => {
    const met = ring.flatMap(([ax, ay], i) => {
      const [bx, by] = ring[(i + 1) % ring.length]!;
      const part = (x - ax) / (bx - ax);
      return part >= 0 && part <= 1 ? [{ i, at: [x, ay + part * (by - ay)] as Point }] : [];
    });
    return met.sort((a, b) => a.at[1] - b.at[1])[0];
  });
  if (!start || !end) return null;
  const piece = (a: typeof start, b: typeof start) => {
    const isWhole = b.i < a.i || (b.i === a.i && distance(ring[a.i]!, b.at) < distance(ring[a.i]!, a.at));
    const corners = Array.from({ length: b.i - a.i + (isWhole ? ring.length : 0) }, (_, k) => k + a.i + 1);
    return [a.at, ...corners.map((i) => ring[i % ring.length]!), b.at].filter(
      (point, i, all) => i === 0 || distance(point, all[i - 1]!) > 0,
    );
  };
  const ways = [piece(start, end), piece(end, start)];
  return ways.sort((a, b) => lineLength(a) - lineLength(b))[0]!;
}
