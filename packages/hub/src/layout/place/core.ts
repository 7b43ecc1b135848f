// Lays out the core of a converter: the parts round which its switched current runs, then the small ones that its other
// pins need beside them. They find their places round the IC together, before anything else takes room there, and are
// then put into their region as one piece.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import type { Box } from "@gavrovesk/protocol/box";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { overlaps } from "../floorplan/boxes.js";
import { rule } from "../rules.js";
import { type Blocker, boxPrinted, boxTaken, extents, marksBeyond, turn } from "../slots.js";
import type { HotLoop, Link } from "./hotloop.js";
import { CORE_GAP, endsOf, laidOut, type Piece, type Standing, type Tie } from "./laying.js";
import type { Spot } from "./trial.js";

export interface Core {
  /** The IC's is where it stands. */
  spots: Map<string, Spot>;
  /** Round all of it. */
  box: Box;
  /** The hot loop and the way to the coil, in mm. */
  length: number;
}

/** What bounds a core: where its IC stays, the region and what stands in it; else how large it may be. */
export interface Bounds {
  beside?: readonly Blocker[];
  room?: Box;
  fits?(box: Box): boolean;
}

/** A small part that belongs beside one of the IC's pins. */
export interface Small {
  ref: string;
  pin: string;
  /** Whether it keeps away from the switch node. */
  quiet: boolean;
  /** Whether it comes after the larger parts: no current to speak of runs there. */
  last?: boolean;
  /** How far from its pin it may be, in mm. */
  most?: number;
}

/**
 * What a mm from the switch pin to a diode counts, beside one of the rest of the hot loop or one to the coil: that
 * carries a steady current, so it can stand behind the diode.
 */
const AT_NODE = 1.5;
/**
 * What one to a small part's pin, to a further capacitor or between the IC's ground and a loop that passes it by
 * counts.
 */
const BESIDE = 0.5;
/** What it may cost that none of the parts covers what the IC has printed beyond its courtyard. */
const FOR_MARK = 1;
/** What one between their pads on ground counts, or to another pin than a small part's own: it turns the part. */
const ASIDE = 0.1;

/**
 * Where the loop's other parts go round the IC as it stands, for the shortest hot loop and switch node, with the small
 * parts and the other capacitors, but for those that find no place. Null where a part of the loop finds none.
 */
export function coreOf(
  board: BoardFile,
  loop: HotLoop,
  small: readonly Small[],
  { beside = [], room, fits }: Bounds,
): Core | null {
  const ic = board.footprint(loop.ic)!;
  const padAt = ({ ref, pads }: Link["from"]): Point[] =>
    (board.footprint(ref)?.pads ?? []).flatMap(({ number, at }) => (pads.includes(number) ? [at] : []));
  const sides = [loop, loop.second ?? []].flat();
  const node = sides.flatMap(({ coil }) => padAt(coil.from));
  const nodes = sides.flatMap(({ coil }) =>
    (board.footprint(coil.from.ref)?.pads ?? []).flatMap(
      (pad) => (coil.from.pads.includes(pad.number) && pad.net) || [],
    ),
  );
  const pieces: Piece[] = [];
  const add = (ref: string, isNeeded: boolean, quietAt?: Point) => {
    // One capacitor may serve several pins.
    if (pieces.some(({ part }) => part.reference === ref)) return true;
    const part = board.footprint(ref);
    const box = part && (ref === loop.ic ? boxTaken(board, part) : boxPrinted(board, part, CORE_GAP));
    if (!box || part.side !== ic.side) return !isNeeded;
    const least = quietAt && Math.min(...node.map((at) => distance(at, quietAt)));
    pieces.push({ part, box, isNeeded, ...(least && { away: { from: node, least } }) });
    return true;
  };
  const others = [...loop.refs].filter((ref) => ref !== loop.ic);
  if (![loop.ic, ...others].every((ref) => add(ref, true))) return null;
  const addSmall = ({ ref, pin, quiet }: Small) =>
    add(ref, false, quiet ? padAt({ ref: loop.ic, pads: [pin] })[0] : undefined);
  for (const each of small) if (!each.last) addSmall(each);
  for (const { ref } of loop.smoothing) add(ref, false);
  for (const each of small) addSmall(each);

  const tied = (weight: number, ...links: Link[]) =>
    links.map(({ from, to, or, net, way }): Tie => ({ from, to: or ? [to, or] : [to], weight, net, way }));
  const within = (most: number, weight: number, link: Link) => tied(weight, link).map((tie) => ({ ...tie, most }));
  const { diode, inductor } = rule("LW-506").params;
  const isAtNode = ({ net }: Link) => net !== null && net === loop.coil.net;
  const ties = [
    ...sides.flatMap((side) => [
      ...side.loop.flatMap((link) => (isAtNode(link) ? within(diode, AT_NODE, link) : tied(1, link))),
      ...within(inductor, 1, side.coil),
    ]),
    ...tied(BESIDE, ...[loop.ground ?? [], loop.driven ?? []].flat()),
    ...loop.smoothing.flatMap(({ rail, ground }) => [
      ...rail.flatMap((link) => tied(link.way ? 1 : BESIDE, link)),
      ...tied(ASIDE, ground),
    ]),
    ...small.flatMap((each) =>
      tiesOf(
        each,
        ic,
        pieces.map(({ part }) => part),
        nodes,
      ),
    ),
  ];
  const standing = [...extents(board, [ic]).map(({ box }) => ({ box, gap: CORE_GAP })), ...beside];
  const laidOff = (marks: readonly Box[]) => {
    const blockers = [...standing, ...marks.map((box) => ({ box, gap: CORE_GAP / 2 }))];
    const site = { blockers, ...(room && { room }), ...(fits && { fits }) };
    const laid = laidOut(pieces, ties, site);
    if (!laid || laid.tooFar === 0) return laid;
    // What takes its place first stands best.
    const bound = new Set(small.flatMap(({ ref, most }) => (loop.driven && most !== undefined ? ref : [])));
    const firsts = [
      (ref: string) => ref === loop.coil.to.ref,
      ...(bound.size > 0 ? [(ref: string) => bound.has(ref)] : []),
    ];
    const others = firsts.flatMap((isFirst) => {
      const first = pieces.filter(({ part }) => isFirst(part.reference));
      return laidOut(unique([...pieces.slice(0, 1), ...first, ...pieces]), ties, site) ?? [];
    });
    return greatest([laid, ...others], ({ cost }) => -cost)!;
  };
  let laid = laidOff([]);
  if (!laid) return null;
  const marks = marksBeyond(board, ic);
  const isOnMark = ([ref, { box }]: [string, Standing]) =>
    ref !== loop.ic && marks.some((mark) => overlaps(mark, box, CORE_GAP / 2));
  if ([...laid.parts].some(isOnMark)) {
    const other = laidOff(marks);
    if (other && other.cost < laid.cost + FOR_MARK) laid = other;
  }
  const { parts, box } = laid;
  const lengthOf = (tie: Tie) => {
    const ends = endsOf(tie, parts);
    return ends ? distance(...ends) : 0;
  };
  const length = sum(tied(1, ...sides.flatMap((side) => [...side.loop, side.coil])).map(lengthOf));
  return { spots: new Map([...parts].map(([ref, { spot }]) => [ref, spot])), box, length };
}

/**
 * Draws a small part to its pin, and its other pads a little to where their nets are; one on a switch node more, and
 * past no pad, or its track would find its way between the IC's pins, beside its feedback.
 */
function tiesOf(
  { ref, pin, most }: Small,
  ic: FootprintInfo,
  parts: readonly FootprintInfo[],
  nodes: readonly string[],
): Tie[] {
  const served = ic.pads.find(({ number }) => number === pin);
  const own = parts.find(({ reference }) => reference === ref);
  const off = own?.pads.some(({ net }) => nodes.includes(net ?? "")) ? [] : nodes;
  return (own?.pads ?? []).flatMap(({ number, net }): Tie[] => {
    if (net === undefined) return [];
    const from = { ref, pads: [number] };
    if (net === served?.net && !nodes.includes(net))
      return [{ from, to: [{ ref: ic.reference, pads: [pin] }], weight: BESIDE, most, way: net, off }];
    const to = parts.flatMap((part) => {
      const pads = part === own ? [] : part.pads.flatMap((pad) => (pad.net === net ? [pad.number] : []));
      return pads.length > 0 ? [{ ref: part.reference, pads }] : [];
    });
    if (to.length === 0) return [];
    return [{ from, to, ...(nodes.includes(net) ? { weight: BESIDE, net } : { weight: ASIDE }) }];
  });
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
