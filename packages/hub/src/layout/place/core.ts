// Lays out the core of a converter: the parts round which its switched current runs, then the small ones that its other pins
// need beside them. They find their places round the IC together, before anything else takes room there, and are then put
// into their region as one piece.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners, centreOf, commonBox, grow } from "@gavrovesk/protocol/box";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { cuts } from "../floorplan/boxes.js";
import { type Blocker, boxTaken, clearPlaces, extents, movedBox, padExtent, ROTATIONS, turn } from "../slots.js";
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
  /** Of a track that has to find its way between the pads of other nets. */
  net?: string | null;
}

interface PadBox {
  net: string | undefined;
  box: Box;
}

/** For what a small part has to do with other pins than its own: it turns the part, and hardly moves it. */
const SIDE_TIE = 0.25;
/** What another net's pad on a track's straight way costs, in mm. */
const DETOUR = 3;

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
  const further = loop.further.map(({ ref }) => ref);
  const outputs = loop.outputs.map(({ ref }) => ref);
  for (const ref of [...loop.refs, ...further, ...outputs, ...small.map((each) => each.ref)]) {
    const part = board.footprint(ref);
    const box = part && boxTaken(board, part);
    if (box && part.side === board.footprint(loop.ic)?.side) pieces.set(ref, { part, box });
    else if (loop.refs.has(ref)) return null;
  }
  const own = extents(board, [pieces.get(loop.ic)!.part]).map(({ box }) => ({ box, gap: CORE_GAP }));
  const laid = orders([...loop.refs].filter((ref) => ref !== loop.ic)).flatMap((each) => {
    const order = each.flatMap((ref) =>
      ref === loop.capacitor ? [ref, ...further.filter((cap) => pieces.has(cap))] : ref,
    );
    const laying = new Laying(pieces, loop, own, beside, room);
    // In the second round the first parts see where the last ones have gone.
    return [...order, ...order].every((ref) => laying.placeOfLoop(ref) || !loop.refs.has(ref)) ? laying : [];
  });
  const shortest = greatest(laid, (laying) => -laying.length());
  // The small parts have the first choice of what is left, now that the loop has left the further capacitors their room.
  for (const { ref } of loop.further) shortest?.takeOff(ref);
  for (const each of small) if (pieces.has(each.ref)) shortest?.placeSmall(each);
  for (const { ref } of loop.further) if (pieces.has(ref)) shortest?.placeOfLoop(ref);
  for (const { ref, links } of loop.outputs) if (pieces.has(ref)) shortest?.placeTied(ref, links);
  return shortest?.core() ?? null;
}

class Laying {
  readonly #spots: Map<string, Spot>;
  readonly #ic: FootprintInfo;
  readonly #links: Link[];

  constructor(
    private readonly pieces: ReadonlyMap<string, Piece>,
    private readonly loop: HotLoop,
    private readonly own: readonly Blocker[],
    private readonly beside: readonly Blocker[],
    private readonly room: Box,
  ) {
    this.#ic = pieces.get(loop.ic)!.part;
    this.#spots = new Map([[loop.ic, { at: this.#ic.at, rotation: this.#ic.angle }]]);
    const further = loop.further.filter(({ ref }) => pieces.has(ref)).flatMap(({ links }) => links);
    this.#links = [...loop.loop, loop.coil, ...(loop.ground ? [loop.ground] : []), ...further];
  }

  core(): Core {
    const boxes = [...this.#spots].map(([ref, spot]) => boxAt(this.pieces.get(ref)!, spot));
    return { spots: this.#spots, box: boxOf(boxes.flatMap(boxCorners)) };
  }

  /** Of the hot loop and the switch node. */
  length(): number {
    const pads = this.#padBoxes();
    return sum(
      this.#links.map(({ from, to, net }) => {
        const [starts, ends] = [this.#placedPads(from), this.#placedPads(to)];
        return gapBetween(starts, [0, 0], ends) + detours(net, starts, [0, 0], ends, pads);
      }),
    );
  }

  takeOff(ref: string): void {
    this.#spots.delete(ref);
  }

  #padBoxes(): PadBox[] {
    return [...this.#spots].flatMap(([ref, spot]) => padBoxesAt(this.pieces.get(ref)!, spot));
  }

  placeOfLoop(ref: string): boolean {
    this.#spots.delete(ref);
    return this.placeTied(ref, this.#links);
  }

  placeTied(ref: string, links: readonly Link[]): boolean {
    const ties = links.flatMap(({ from, to, net }): Tie[] => {
      const [mine, other] = from.ref === ref ? [from, to] : [to, from];
      const isTied = mine.ref === ref && this.#spots.has(other.ref);
      return isTied ? [{ pads: mine.pads, to: this.#placedPads(other), weight: 1, net }] : [];
    });
    return this.#place(ref, ties);
  }

  placeSmall({ ref, pin, quiet }: Small): void {
    const served = this.#ic.pads.find(({ number }) => number === pin);
    const ties = this.pieces.get(ref)!.part.pads.flatMap(({ number, net }): Tie[] => {
      if (net === undefined) return [];
      if (net === served?.net) return [{ pads: [number], to: [served.at], weight: 1 }];
      const to = [...this.#spots.keys()].flatMap((other) => {
        const joined = this.pieces.get(other)!.part.pads.filter((pad) => pad.net === net);
        return this.#placedPads({ ref: other, pads: joined.map((pad) => pad.number) });
      });
      return to.length > 0 ? [{ pads: [number], to, weight: SIDE_TIE }] : [];
    });
    const node = this.#placedPads(this.loop.coil.from);
    const least = served && quiet ? gapBetween([served.at], [0, 0], node) : 0;
    this.#place(ref, ties, (middle) => gapBetween([middle], [0, 0], node) >= least);
  }

  /** Gives one part the best place beside those that have theirs, if there is any whose middle is fit. */
  #place(ref: string, ties: readonly Tie[], isFit = (_middle: Point) => true): boolean {
    const piece = this.pieces.get(ref)!;
    const others = [...this.#spots].filter(([other]) => other !== this.loop.ic);
    const blockers = [
      ...this.own,
      ...this.beside,
      ...others.map(([other, spot]) => ({ box: boxAt(this.pieces.get(other)!, spot), gap: CORE_GAP })),
    ];
    const reach = Math.max(piece.box.x2 - piece.box.x1, piece.box.y2 - piece.box.y1) + 1;
    const around = commonBox(grow(boxOf(this.own.flatMap(({ box }) => boxCorners(box))), reach), this.room);
    const pads = this.#padBoxes();
    let best: (Spot & { cost: number }) | undefined;
    for (const rotation of ROTATIONS) {
      const turned = boxAt(piece, { at: [0, 0], rotation });
      const own = padBoxesAt(piece, { at: [0, 0], rotation });
      const [middleX, middleY] = centreOf(turned);
      const drawn = ties.map((tie) => ({ ...tie, from: padsAt(piece, tie.pads, { at: [0, 0], rotation }) }));
      for (const at of clearPlaces(turned, around, STEP, blockers)) {
        let cost = 0;
        for (const { from, to, weight } of drawn) {
          cost += weight * gapBetween(from, at, to);
          if (best && cost >= best.cost) break;
        }
        if (best && cost >= best.cost) continue;
        const all = [...pads, ...own.map(({ net, box }) => ({ net, box: movedBox(box, at) }))];
        for (const { from, to, net } of drawn) cost += detours(net, from, at, to, all);
        if ((!best || cost < best.cost) && isFit([at[0] + middleX, at[1] + middleY])) best = { at, rotation, cost };
      }
    }
    if (best) this.#spots.set(ref, { at: best.at, rotation: best.rotation });
    return best !== undefined;
  }

  #placedPads({ ref, pads }: Link["from"]): Point[] {
    return padsAt(this.pieces.get(ref)!, pads, this.#spots.get(ref)!);
  }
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

const padsAt = ({ part }: Piece, pads: readonly string[], { at, rotation }: Spot): Point[] =>
  part.pads
    .filter(({ number }) => pads.includes(number))
    .map((pad) => {
      const [x, y] = turn(offset(part.at, pad.at), rotation - part.angle);
      return [at[0] + x, at[1] + y];
    });

function boxAt({ part, box }: Piece, { at, rotation }: Spot): Box {
  const corners = boxCorners(box).map((corner) => turn(offset(part.at, corner), rotation - part.angle));
  return boxOf(corners.map(([x, y]): Point => [at[0] + x, at[1] + y]));
}

const padBoxesAt = ({ part }: Piece, { at, rotation }: Spot): PadBox[] =>
  part.pads.map((pad) => {
    const corners = boxCorners(padExtent(pad)).map((corner) => turn(offset(part.at, corner), rotation - part.angle));
    return { net: pad.net, box: movedBox(boxOf(corners), at) };
  });

/** What it costs a track that other nets' pads lie between the nearest two of some points, the first ones moved. */
function detours(
  net: Tie["net"],
  from: readonly Point[],
  [dx, dy]: Point,
  to: readonly Point[],
  pads: readonly PadBox[],
): number {
  if (!net) return 0;
  const ways = from.flatMap(([x, y]) => to.map((b) => ({ a: [x + dx, y + dy] as Point, b })));
  const way = greatest(ways, ({ a, b }) => -distance(a, b));
  return way ? DETOUR * pads.filter((pad) => pad.net !== net && cuts(way, pad.box)).length : 0;
}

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
