// Keeps the barrier between two grounds that nothing joins, as round a bus transceiver with a supply of its own: what
// crosses it straddles one line, each pad towards its own ground, and every other part stands on its ground's side.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import type { Box } from "@gavrovesk/protocol/box";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { partsOf } from "../checks/survey.js";
import { type Barrier, barrierAt, between, ends, isAcross, isIsolator, sidesOf } from "../isolators.js";
import { groundSides } from "../roles/sides.js";
import type { NetTopology } from "../roles/topology.js";
import { rule } from "../rules.js";
import {
  bestSpot,
  type OffCopper,
  type PartSpot,
  type Pull,
  ROTATIONS,
  SPOT_GRID,
  type SpotOptions,
} from "../slots.js";
import { areaOfPart, boxOfPart, type Spot, withPart } from "./trial.js";

/** How a block's parts keep to a barrier. */
export interface Isolation {
  /** Where the parts go that cross it. */
  spots: ReadonlyMap<string, Spot>;
  /** What a part's own side has of a room: up to the barrier, or beside an isolator up to its pads. */
  roomFor(ref: string, room: Box, beside?: string): Box;
}

interface Site {
  board: BoardFile;
  t: NetTopology;
  refs: readonly string[];
  /** Those of the parts that are left where the board has them. */
  staying: ReadonlySet<string>;
  region: Box;
  offCopper: OffCopper | undefined;
  /** Where a part's lines draw it. */
  pulls(ref: string): Pull[];
}

/**
 * The barrier runs where its widest isolator stands, or would come to stand: at the region's end, else on the board that
 * `tried` answers. The others line up with that. Null for a block without any.
 */
export function isolationOf(site: Site, tried: () => BoardFile): Isolation | null {
  const { t, staying, region, offCopper } = site;
  const sides = groundSides(t);
  const across = site.refs.filter((ref) => partsOf(site.board).has(ref) && isAcross(t, ref, sides));
  const gapOf = (ref: string) => {
    const { from, to } = barrierAt(partsOf(site.board).get(ref)!, sides) ?? { from: 0, to: 0 };
    return to - from;
  };
  const isolators = across.filter((ref) => isIsolator(t, ref, sides));
  const standing = isolators.filter((ref) => staying.has(ref) && boxHolds(region, partsOf(site.board).get(ref)!.at));
  const first = greatest(standing.length > 0 ? standing : isolators, gapOf);
  if (first === undefined) return null;
  const edge = staying.has(first) ? null : spotAtEdge(site, first, sides);
  const begun = edge ? withPart(site.board, first, edge) : staying.has(first) ? site.board : tried();
  const made = partsOf(begun).get(first)!;
  const barrier = barrierAt(made, sides);
  if (!barrier) return null;

  const spots = new Map<string, Spot>();
  const strips = new Map<string | undefined, Barrier | null>();
  let board = site.board;
  const put = (ref: string, spot: Spot) => {
    spots.set(ref, spot);
    board = withPart(board, ref, spot);
    strips.set(ref, barrierAt(partsOf(board).get(ref)!, sides));
  };
  if (!staying.has(first)) put(first, { at: made.at, rotation: made.angle });
  const others = across.filter((ref) => ref !== first && !staying.has(ref));
  for (const ref of others.toSorted((a, b) => areaOfPart(board, b) - areaOfPart(board, a))) {
    const ignore = new Set(site.refs.filter((each) => !staying.has(each) && !spots.has(each)));
    const spot = spotAstride(board, ref, { barrier, sides, near: made.at, region, options: { ignore, offCopper } });
    if (spot) put(ref, spot);
  }
  return {
    spots,
    roomFor(ref, room, beside) {
      const [side, ...more] = sidesOf(t, ref, sides);
      if (side === undefined || more.length > 0 || !barrier.sides.includes(side)) return room;
      const [low, high] = ends(room, barrier.axis);
      const { from, to } = strips.get(beside) ?? barrier;
      const own = side === barrier.sides[0] ? ([low, from] as const) : ([to, high] as const);
      return own[0] < own[1] ? between(room, barrier.axis, own) : room;
    },
  };
}

/** How much the lines on its own side draw an isolator against those that lead across the barrier. */
const OWN_SIDE = 0.1;

/**
 * Where an isolator goes in a region whose other parts are all on one ground, as a flyback's transformer in its
 * converter's: at the end towards the region that it leads to. Null in any other.
 */
function spotAtEdge(site: Site, ref: string, sides: ReadonlyMap<string, string>): PartSpot | null {
  const { board, t, refs, staying, region, offCopper, pulls } = site;
  const [own, ...more] = unique(refs.flatMap((each) => (isAcross(t, each, sides) ? [] : sidesOf(t, each, sides))));
  if (own === undefined || more.length > 0) return null;
  const isOwn = ({ pin }: Pull) => sides.get(t.pinsOf.get(ref)!.get(pin)!.net) === own;
  const drawn = pulls(ref);
  if (drawn.every(isOwn)) return null;
  const ignore = new Set(refs.filter((each) => !staying.has(each)));
  const weighed = drawn.map((pull) => (isOwn(pull) ? { ...pull, w: OWN_SIDE * pull.w } : pull));
  return bestSpot(board, ref, region, weighed, { ignore, offCopper });
}

/** What a part is lined up with. */
interface Line {
  barrier: Barrier;
  sides: ReadonlyMap<string, string>;
  near: Point;
  region: Box;
  options: Pick<SpotOptions, "ignore" | "offCopper">;
}

/** The place nearest to a point at which a part has its own strip in the barrier's middle, each ground on its side. */
function spotAstride(board: BoardFile, ref: string, { barrier, sides, near, region, options }: Line): PartSpot | null {
  const channel = { gap: rule("LW-517").params.channel, own: new Set<string>() };
  const found = ROTATIONS.flatMap((rotation) => {
    const turned = withPart(board, ref, { at: near, rotation });
    const own = barrierAt(partsOf(turned).get(ref)!, sides);
    if (own?.axis !== barrier.axis || own.sides[0] !== barrier.sides[0]) return [];
    const by = (barrier.from + barrier.to - own.from - own.to) / 2;
    const [low, high] = ends(boxOfPart(turned, ref)!, own.axis);
    const room = between(region, own.axis, [low + by - SPOT_GRID / 2, high + by + SPOT_GRID / 2]);
    const pulls = [{ pin: partsOf(turned).get(ref)!.pads[0]!.number, to: near, w: 1 }];
    return bestSpot(board, ref, room, pulls, { ...options, rotation, channel }) ?? [];
  });
  return greatest(found, ({ distance }) => -distance) ?? null;
}
