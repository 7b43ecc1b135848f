// The ways out that the pins of fine-pitch parts still need. A track of another net that runs
// past them would close them in.

import { type Box, boxCorners, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, copperLayers, shapeDistance } from "../board.js";
import { boxOf } from "../geometry.js";
import { copperItems } from "../route/copper.js";
import type { ClearanceRules, Obstacles } from "../route/obstacles.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import { boxHolds } from "../spatial.js";
import { liesInwards } from "./open.js";
import { CORRIDORS, crossedBy, route, sizeOf } from "./search.js";
import type { FilledArea, RoutedConnection, RouteStepSpec, SearchResult, StepConnection } from "./types.js";

/** Between pins that are this near to each other no other way leads out, in mm. */
const FINE = 0.65;
/** By how much a turn of the part may move its pins apart, in mm. */
const ROUNDING = 1e-4;
/** Those of smaller parts have ways out on several sides, but for the middle ones of a radio's switch. */
const LEAST_PINS = 5;
/** How far out such a way is kept, in mm: there is room for a via then. */
const REACH = 1.5;
/** How many times its length a track of another net counts there: nothing gets out past it. */
export const COST = 8;
/** How far a pin may stand out of its row, in mm. */
const IN_ROW = 0.3;

/** Those of pins that have no track on them yet. */
export const escapes = (board: BoardFile): FilledArea[] => escapesOf(board, isFine);

/**
 * The room on the other layers for the vias of such ways, where a later step leads them to other parts: a supply below
 * a row of pins shuts them in as much as one in front of it.
 */
export function viaRooms(
  board: BoardFile,
  waysOut: readonly FilledArea[],
  { nets, layers }: RouteStepSpec,
): FilledArea[] {
  if (waysOut.length === 0) return [];
  const padsOn = groupBy(padsOf(board), ({ net }) => net);
  const leadsOff = (net: string) => !nets.includes(net) && unique(padsOn.get(net)!.map(({ ref }) => ref)).length > 1;
  const later = new Set(unique(waysOut.map(({ net }) => net)).filter(leadsOff));
  return waysOut.flatMap(({ net, polygon, box, layer }) => {
    const others = later.has(net) ? layers.filter((other) => other !== layer) : [];
    return others.map((other) => ({ net, polygon, box, layer: other, cost: COST }));
  });
}

/** Whether a via right before one of these pins would leave no track's room between the two. */
export function shutsPin(
  board: BoardFile,
  net: string,
  room: { size: number; width: number; clearance: number },
): (at: Point) => boolean {
  const { size, width, clearance } = room;
  const reach = size / 2 + width + 2 * clearance;
  const pins = barePins(board, isFine).filter(({ pin }) => pin.net !== net);
  return (at) => pins.some(({ pin, way }) => boxHolds(grow(way, size / 2), at) && shapeDistance(pin.shape, at) < reach);
}

/** The same of the parts whose pads are told to count. */
export const escapesOf = (board: BoardFile, counts: (pads: readonly BoardPad[]) => boolean): FilledArea[] =>
  barePins(board, counts).flatMap(({ pin: { net, layers }, way }) => {
    const room = { net: net!, polygon: boxCorners(way), box: way, cost: COST, isWayOut: true };
    return layers.map((layer) => ({ ...room, layer }));
  });

/** Those pins with the room before them. */
function barePins(board: BoardFile, counts: (pads: readonly BoardPad[]) => boolean): { pin: BoardPad; way: Box }[] {
  const pads = padsOf(board);
  const parts = [...groupBy(pads, ({ ref }) => ref).values()].filter(counts);
  if (parts.length === 0) return [];
  const isBare = bareOn(board);
  const padsOn = groupBy(pads, ({ net }) => net);
  return parts.flatMap((pins) => {
    const rows = boxOf(pins.map(({ at }) => at));
    return pins.flatMap((pin) => {
      const { net } = pin;
      const way = net === null ? null : wayOut(pin, rows);
      if (!way || padsOn.get(net)!.length === 1 || !isBare(pin)) return [];
      // Its own exposed pad leads it to its plane.
      return pins.some((other) => other.net === net && liesInwards(pin, other)) ? [] : { pin, way };
    });
  });
}

/** Tells the pads on which no track of their net ends. */
export function bareOn(board: BoardFile): (pad: Pick<BoardPad, "net" | "shape">) => boolean {
  const ends = groupBy(copperItems(board), ({ net }) => net);
  return ({ net, shape }) =>
    !(ends.get(net) ?? []).some(({ points }) => points.some((point) => shapeDistance(shape, point) === 0));
}

/**
 * How wide the track out of a pin is at most, of the pin's own width: a supply's is as wide as most that its pin
 * allows.
 */
const OF_PIN = 2 / 3;
/** So far round a pin a via may lead it out, in states of the search. */
export const LOOK = 5000;

/** The ways out of other nets' pins that some tracks cross. */
export const waysOutCrossed = (
  tracks: readonly Pick<RoutedConnection, "net" | "path">[],
  { areas = [] }: Pick<RouteStepSpec, "areas">,
): FilledArea[] => {
  const waysOut = areas.filter(({ isWayOut }) => isWayOut);
  return waysOut.length === 0 ? [] : unique(tracks.flatMap(({ net, path }) => crossedBy(net, path, waysOut)));
};

/** What would lead out the pins to which some ways out belong: a via to any other layer. */
export function dropsBy(
  board: BoardFile,
  waysOut: readonly FilledArea[],
  spec: RouteStepSpec,
  outline: Box,
): StepConnection[] {
  const layers = copperLayers(board.layers.copper);
  return waysOut.flatMap(({ net, layer, box }) => {
    const plane = layers.flatMap((other) => (other === layer ? [] : { layer: other, polygon: boxCorners(outline) }));
    return padsOf(board).flatMap(({ ref, number, ...pin }) => {
      if (pin.net !== net || !pin.layers.includes(layer) || !boxesMeet(pin.box, box)) return [];
      const width = Math.max(sizeOf(spec, net).width, OF_PIN * pin.narrow);
      return { net, a: { name: `${ref}.${number}`, ...pin }, length: 0, width, plane };
    });
  });
}

/** The way that a pin would take by itself, whatever it cuts: none for one that is shut in. */
export function wayOf(
  board: BoardFile,
  around: Obstacles,
  out: StepConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box,
): SearchResult {
  const layers = copperLayers(board.layers.copper);
  const any = { ...spec, layers, viaBudget: null, budget: LOOK, areas: [], returns: [] };
  return route(around, out, any, rules, outline, out.plane, CORRIDORS.slice(0, 1));
}

const isFine = (pads: readonly BoardPad[]): boolean =>
  pads.length >= LEAST_PINS && pads.some(({ at }, i) => i > 0 && distance(at, pads[i - 1]!.at) < FINE + ROUNDING);

/** The room in front of a pin, away from its part; null for one that stands in no outer row. */
function wayOut({ at: [x, y], box, narrow }: BoardPad, { x1, y1, x2, y2 }: Box): Box | null {
  const isAt = (place: number, row: number) => Math.abs(place - row) <= IN_ROW;
  const room = (from: Point, to: Point) => grow(boxOf([from, to]), narrow);
  if (isAt(x, x1)) return room([box.x1 - REACH, y], [box.x1, y]);
  if (isAt(x, x2)) return room([box.x2, y], [box.x2 + REACH, y]);
  if (isAt(y, y1)) return room([x, box.y1 - REACH], [x, box.y1]);
  return isAt(y, y2) ? room([x, box.y2], [x, box.y2 + REACH]) : null;
}
