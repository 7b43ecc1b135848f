// Lays out the core of a converter: the parts round which its switched current runs, then the small ones that its other pins
// need beside them. They find their places round the IC together, before anything else takes room there, and are then put
// into their region as one piece.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { sum } from "@gavrovesk/protocol/lists";
import { offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type Blocker, boxTaken, clearPlaces, extents, ROTATIONS, turn } from "../slots.js";
import type { HotLoop, Link } from "./hotloop.js";
import type { Spot } from "./trial.js";

const EVERYWHERE: Box = { x1: -1e6, y1: -1e6, x2: 1e6, y2: 1e6 };
/** Between the core's courtyards: the least that a place beside a pin may have. */
export const CORE_GAP = 0.2;
const STEP = 0.1;

export interface Core {
  /** The IC's is where it stands. */
  spots: Map<string, Spot>;
  /** Round all of it. */
  box: Box;
}

interface Piece {
  part: FootprintInfo;
  box: Box;
}

/** A small part that belongs beside one of the IC's pins. */
export interface Small {
  ref: string;
  pin: string;
  /** Whether it keeps away from the switch node. */
  quiet: boolean;
}

/** What draws some of a part's pads to the nearest of some points. */
interface Tie {
  pads: readonly string[];
  to: readonly Point[];
  weight: number;
}

/** For what a small part has to do with other pins than its own: it turns the part, and hardly moves it. */
const SIDE_TIE = 0.25;

/**
 * Where the loop's other parts go round the IC as it stands, for the shortest hot loop and switch node, and then the small
 * parts, but for those that find no place. Only what `beside` holds is in their way, and `room` bounds them. Null where a
 * part of the loop finds no place.
 */
export function coreOf(
  board: BoardFile,
  loop: HotLoop,
  small: readonly Small[],
  beside: readonly Blocker[] = [],
  room: Box = EVERYWHERE,
): Core | null {
  const pieces = new Map<string, Piece>();
  for (const ref of [...loop.refs, ...small.map((each) => each.ref)]) {
    const part = board.footprint(ref);
    const box = part && boxTaken(board, part);
    if (box && part.side === board.footprint(loop.ic)?.side) pieces.set(ref, { part, box });
    else if (loop.refs.has(ref)) return null;
  }
  const ic = pieces.get(loop.ic)!;
  const own = extents(board, [ic.part]).map(({ box }) => ({ box, gap: CORE_GAP }));
  const links = [...loop.loop, loop.coil, ...(loop.ground ? [loop.ground] : [])];
  const padsAt = (ref: string, pads: readonly string[], { at, rotation }: Spot) => {
    const { part } = pieces.get(ref)!;
    return part.pads
      .filter(({ number }) => pads.includes(number))
      .map((pad): Point => {
        const [x, y] = turn(offset(part.at, pad.at), rotation - part.angle);
        return [at[0] + x, at[1] + y];
      });
  };

  /** The best place for one part beside those that have theirs. */
  const place = (ref: string, placed: Map<string, Spot>, ties: readonly Tie[], isFit = (_: Point) => true): boolean => {
    const { part, box } = pieces.get(ref)!;
    const others = [...placed].filter(([other]) => other !== loop.ic);
    const blockers = [
      ...own,
      ...beside,
      ...others.map(([other, spot]) => ({ box: boxAt(pieces.get(other)!, spot), gap: CORE_GAP })),
    ];
    const reach = Math.max(box.x2 - box.x1, box.y2 - box.y1) + 1;
    const around = grow(boxOf(own.flatMap((each) => boxCorners(each.box))), reach);
    let best: (Spot & { cost: number }) | undefined;
    for (const rotation of ROTATIONS) {
      const turned = boxAt({ part, box }, { at: [0, 0], rotation });
      const [middleX, middleY] = centreOf(turned);
      const drawn = ties.map((tie) => ({ ...tie, from: padsAt(ref, tie.pads, { at: [0, 0], rotation }) }));
      for (const at of clearPlaces(turned, common(around, room), STEP, blockers)) {
        let cost = 0;
        for (const { from, to, weight } of drawn) {
          cost += weight * gapBetween(from, at, to);
          if (best && cost >= best.cost) break;
        }
        if ((!best || cost < best.cost) && isFit([at[0] + middleX, at[1] + middleY])) best = { at, rotation, cost };
      }
    }
    if (best) placed.set(ref, { at: best.at, rotation: best.rotation });
    return best !== undefined;
  };

  const placeOfLoop = (ref: string, placed: Map<string, Spot>): boolean => {
    placed.delete(ref);
    const ties = links.flatMap(({ from, to }): Tie[] => {
      const [mine, other] = from.ref === ref ? [from, to] : [to, from];
      const spot = mine.ref === ref && placed.get(other.ref);
      return spot ? [{ pads: mine.pads, to: padsAt(other.ref, other.pads, spot), weight: 1 }] : [];
    });
    return place(ref, placed, ties);
  };

  const placeSmall = ({ ref, pin, quiet }: Small, placed: Map<string, Spot>): void => {
    const { part } = pieces.get(ref)!;
    const served = ic.part.pads.find(({ number }) => number === pin);
    const ties = part.pads.flatMap(({ number, net }): Tie[] => {
      if (net === undefined) return [];
      if (net === served?.net) return [{ pads: [number], to: [served.at], weight: 1 }];
      const to = [...placed].flatMap(([other, spot]) => {
        const pads = pieces.get(other)!.part.pads.flatMap((pad) => (pad.net === net ? pad.number : []));
        return padsAt(other, pads, spot);
      });
      return to.length > 0 ? [{ pads: [number], to, weight: SIDE_TIE }] : [];
    });
    const node = padsAt(loop.ic, loop.coil.from.pads, placed.get(loop.ic)!);
    const least = served && quiet ? gapBetween([served.at], [0, 0], node) : 0;
    place(ref, placed, ties, (middle) => gapBetween([middle], [0, 0], node) >= least);
  };

  let shortest: { spots: Map<string, Spot>; length: number } | undefined;
  for (const order of orders([...loop.refs].filter((ref) => ref !== loop.ic))) {
    const spots = new Map([[loop.ic, { at: ic.part.at, rotation: ic.part.angle }]]);
    // In the second round the first parts see where the last ones have gone.
    if (![...order, ...order].every((ref) => placeOfLoop(ref, spots))) continue;
    const lengthOf = ({ from, to }: Link) =>
      gapBetween(
        padsAt(from.ref, from.pads, spots.get(from.ref)!),
        [0, 0],
        padsAt(to.ref, to.pads, spots.get(to.ref)!),
      );
    const length = sum(links.map(lengthOf));
    if (!shortest || length < shortest.length) shortest = { spots, length };
  }
  if (!shortest) return null;
  for (const each of small) if (pieces.has(each.ref)) placeSmall(each, shortest.spots);
  const boxes = [...shortest.spots].map(([ref, spot]) => boxAt(pieces.get(ref)!, spot));
  return { spots: shortest.spots, box: boxOf(boxes.flatMap(boxCorners)) };
}

/** The core with its IC at another place and turn. */
export function movedCore({ spots }: Core, ic: FootprintInfo, spot: Spot): Map<string, Spot> {
  const by = spot.rotation - ic.angle;
  return new Map(
    [...spots].map(([ref, { at, rotation }]) => {
      const [x, y] = turn(offset(ic.at, at), by);
      return [ref, { at: [round3(spot.at[0] + x), round3(spot.at[1] + y)], rotation: (rotation + by + 720) % 360 }];
    }),
  );
}

const orders = (refs: readonly string[]): string[][] =>
  refs.length === 0
    ? [[]]
    : refs.flatMap((ref) => orders(refs.filter((other) => other !== ref)).map((rest) => [ref, ...rest]));

function boxAt({ part, box }: Piece, { at, rotation }: Spot): Box {
  const corners = boxCorners(box).map((corner) => turn(offset(part.at, corner), rotation - part.angle));
  return boxOf(corners.map(([x, y]): Point => [at[0] + x, at[1] + y]));
}

const common = (a: Box, b: Box): Box => ({
  x1: Math.max(a.x1, b.x1),
  y1: Math.max(a.y1, b.y1),
  x2: Math.min(a.x2, b.x2),
  y2: Math.min(a.y2, b.y2),
});

/** The least distance between points, the first ones moved. */
function gapBetween(from: readonly Point[], [dx, dy]: Point, to: readonly Point[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (const [x, y] of from)
    for (const [u, v] of to) {
      const [across, down] = [x + dx - u, y + dy - v];
      least = Math.min(least, across * across + down * down);
    }
  return Math.sqrt(least);
}
