// Stands equal parts in a row at the connector whose heavy lines they carry, as relays stand behind their terminal: in
// the order of its pins, each where its nearest line runs straight, and with room for the tracks in between.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import type { Box } from "@gavrovesk/protocol/box";
import { sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { ROTATIONS } from "../slots.js";
import { turnedPiece } from "./laying.js";
import type { Spot } from "./trial.js";

/** A line from a part's pad to one of the connector's. */
export interface RowLine {
  pad: string;
  to: FootprintInfo["pads"][number];
  /** What a track of the line takes beside it, with its clearances, in mm. */
  room: number;
}

export interface RowPart {
  part: FootprintInfo;
  /** What it takes up where it lies now. */
  box: Box;
  lines: readonly RowLine[];
}

/** Between the courtyards, in mm. */
const GAP = 0.3;
/** Pads whose depths differ by no more are as near to the connector, in mm. */
const LEVEL = 0.5;

/**
 * The places of a row in a region, behind a connector that takes up a box: with the heavy pads at the front if they fit
 * side by side so, else turned. Null where they don't fit at all.
 */
export function rowBehind(parts: readonly RowPart[], connector: Box, region: Box): Map<string, Spot> | null {
  const axes = axesOf(parts, connector, region);
  const turns = ROTATIONS.map((rotation) => parts.map((each) => standing(each, rotation, axes)));
  const found = turns.sort((a, b) => a[0]!.behind - b[0]!.behind).flatMap((turn) => inRow(turn, axes) ?? []);
  return found[0] ?? null;
}

interface Axes {
  /** The one that the row runs along. */
  along: 0 | 1;
  /** The reach of a box away from the connector, whichever way that is. */
  depths(box: Box): Point;
  /** What turns such a depth into a place. */
  into: 1 | -1;
  region: Box;
  /** Where the connector ends. */
  back: number;
}

const ends = (box: Box, axis: 0 | 1): Point => (axis === 0 ? [box.x1, box.x2] : [box.y1, box.y2]);

function axesOf(parts: readonly RowPart[], connector: Box, region: Box): Axes {
  const pins = parts.flatMap(({ lines }) => lines.map(({ to }) => to.at));
  const spread = (axis: 0 | 1) => Math.max(...pins.map((at) => at[axis])) - Math.min(...pins.map((at) => at[axis]));
  const along = spread(0) >= spread(1) ? 0 : 1;
  const across = along === 0 ? 1 : 0;
  const into = sum(ends(region, across)) >= sum(ends(connector, across)) ? 1 : -1;
  const depths = (box: Box): Point => {
    const [low, high] = ends(box, across);
    return into > 0 ? [low, high] : [-high, -low];
  };
  return { along, depths, into, region, back: depths(connector)[1] };
}

/** A part at an angle: how far in it stands, and where along the row it would like to. */
function standing({ part, box, lines }: RowPart, rotation: number, { along, depths, region, back }: Axes) {
  const turned = turnedPiece({ part, box }, rotation);
  const pads = lines.map(({ pad }) => turned.pads.find(({ number }) => number === pad)!);
  const fronts = pads.map((pad) => depths(pad.box)[0]);
  const front = Math.min(...fronts);
  const straight = pads.flatMap((pad, i) =>
    fronts[i]! <= front + LEVEL ? lines[i]!.to.at[along] - pad.at[along] : [],
  );
  const [near, far] = depths(turned.box);
  const least = Math.max(depths(region)[0], back + GAP) - near;
  const most = depths(region)[1] - far;
  const wished = Math.max(least, ...lines.map(({ to, room }) => depths(to.box)[1] + room - front));
  return {
    ref: part.reference,
    rotation,
    sides: ends(turned.box, along),
    wish: sum(straight) / straight.length,
    /** How far behind its front edge its heavy pads lie. */
    behind: sum(fronts.map((each) => each - near)),
    depth: least <= most ? Math.min(wished, most) : null,
  };
}

/** Side by side in the order of their wishes, each as near to its own as the others let it. */
function inRow(parts: ReturnType<typeof standing>[], { along, into, region }: Axes): Map<string, Spot> | null {
  const row = parts.toSorted((a, b) => a.wish - b.wish);
  const [low, high] = ends(region, along);
  const places: number[] = [];
  let from = low;
  for (const { wish, sides } of row) {
    places.push(Math.max(wish, from - sides[0]));
    from = places.at(-1)! + sides[1] + GAP;
  }
  let to = high;
  for (const [i, { sides }] of [...row.entries()].reverse()) {
    places[i] = Math.min(places[i]!, to - sides[1]);
    to = places[i]! + sides[0] - GAP;
  }
  if (to + GAP < low || row.some(({ depth }) => depth === null)) return null;
  return new Map(
    row.map(({ ref, rotation, depth }, i) => {
      const [place, deep] = [round3(places[i]!), round3(into * depth!)];
      return [ref, { at: along === 0 ? [place, deep] : [deep, place], rotation }];
    }),
  );
}
