// What the lines between pads say of a place: how long a part's own would be there, and which others it would bar.

import type { FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { isCrystal } from "../classify/names.js";
import { cuts, OUTWARDS } from "../floorplan/boxes.js";
import { isCoil, toldOf } from "../roles/parts.js";
import { acrossFeeds, type End, facing, feedsBeside, linesBeside } from "./feeds.js";
import { isWithin, movedBox, nearest, type Parts, SLACK, sideOfPad } from "./taken.js";

/** How far from its pin a part may go, in mm. */
export const RADIUS = 12;
/** A net with more pads than this, a rail, says nothing about where a part should be. */
export const TIE_PADS = 4;
const TIE_WEIGHT = 2;
/** For a pad on a rail or on ground, towards the same net's pad on the part that is served. */
const RETURN_WEIGHT = 0.5;
/** What it costs to stand in the line between two pads, if that is shorter than `LINK`, in mm. */
export const CUT = 1.5;
export const LINK = 20;
/** The same for a part with two lines to its chip, as a crystal has: they must be short, and others go round it. */
const CUT_BY_PAIR = 0.5;
/** What a line costs that leads over another pad of one of its own two parts, in mm. */
const BEHIND = 3;
/** The most that a way round a part's own pads counts for, in mm. */
const MOST_ROUND = 6;
/** What it costs when a part's own lines cross, in mm: one of them has to leave the layer. */
const TWISTED = 5;
/** A crystal's lines count so often: they can't go round, nor to the other side. */
const CLOCK = 2;
/**
 * So often counts a pad in front of a pin whose neighbours are at most `FINE` away, in mm: between
 * theirs, its line can't swerve.
 */
const HEMMED = 1.5;
const FINE = 0.65;
/** What a chip's turn may add to a pitch, in mm. */
const ROUNDING = 1e-4;
/** What a track needs beside its middle, of the usual width and clearance, in mm. */
const TRACK = 0.3;

/** The pin that a part is placed beside, and the part that has it. */
export interface Served {
  owner: FootprintInfo;
  pad: PadInfo;
}

interface Link {
  a: Point;
  b: Point;
  /** How often it counts. */
  weight?: number;
  /** The same where a pad stands in its way: a track that crosses it can go round. */
  walled?: number;
}

/** From one of a part's pads to where it leads. */
interface Tie {
  from: Point;
  to: Point;
  weight: number;
  net: string | undefined;
}

/** Whether a part has its place by now, with a pad there on the board. */
export type Stands = (other: FootprintInfo, at?: Point) => boolean;

/**
 * What a part's lines cost at a turn and a place: all but that to its pin by their length; and, in a block, what
 * they bar and cross among others.
 */
export function lineCosts(
  parts: Parts,
  served: Served,
  part: FootprintInfo,
  own: PadInfo,
  stands: Stands,
  isInBlock: boolean,
  feeds?: readonly string[],
  across?: Tie,
) {
  const { owner, pad: pin } = served;
  const fed = feedsBeside(parts, part, feeds, stands);
  // A rail doesn't come from across a feed, where its nearest pad may be; ground is everywhere.
  const comesFrom = ({ net, at }: PadInfo) =>
    !fed || isGround(net ?? "") || acrossFeeds(fed, [{ a: pin.at, b: at }], []) === 0;
  let ties: Tie[] = across
    ? [across]
    : [...tiesOf(parts, part, own, pin.at, stands), ...returnsOf(parts, served, part, own, comesFrom)];
  if (ties.length === 0) ties = railTieOf(parts, part, own, pin.at, stands, comesFrom);
  const isLine = ({ at, net }: PadInfo) =>
    !isGround(net ?? "") && ties.some(({ to, weight }) => to === at && weight > RETURN_WEIGHT);
  const led = ties.flatMap(({ to, weight }) => (weight > RETURN_WEIGHT ? leadingTo(parts, owner, to) : []));
  const isPair = owner.pads.some(isLine);
  const cut = isPair ? CUT_BY_PAIR : CUT;
  const ways = isInBlock ? waysOutOf(parts, part, owner, stands, isPair ? 1 : HEMMED) : [];
  const links = isInBlock ? [...linksOf(parts, part, stands), ...ways] : [];
  const near = links.filter(({ a }) => distance(a, pin.at) < RADIUS);
  const beside = isInBlock ? padsRound(parts, served, part, stands) : [];
  const radio = isInBlock ? linesBeside(parts, part, feeds, stands) : [];
  const endAt = (to: Point): End => {
    const other = parts.footprints.find(({ pads }) => pads.some(({ at }) => at === to))!;
    return { part: other, pad: other.pads.find(({ at }) => at === to)! };
  };
  const arrivals = new Map(radio.length > 0 ? [pin.at, ...ties.map(({ to }) => to)].map((to) => [to, endAt(to)]) : []);
  return (turned: (point: Point) => Point) => {
    const drawn = [{ from: turned(own.at), to: pin.at, weight: TIE_WEIGHT, net: own.net }];
    const tied = ties.map((tie) => ({ ...tie, from: turned(tie.from) }));
    drawn.push(...tied.filter(({ weight }) => weight > RETURN_WEIGHT));
    const pads = part.pads.map((pad) => boxOf(boxCorners(pad.box).map(turned)));
    const all = boxOf(pads.flatMap(boxCorners));
    const linesAt = (at: Point) =>
      drawn.map(({ from, to, net }) => ({ a: to, b: [at[0] + from[0], at[1] + from[1]] as Point, net }));
    return {
      lines: ([x, y]: Point) =>
        tied.reduce((total, { from, to, weight }) => total + weight * distance([x + from[0], y + from[1]], to), 0),
      crossings: (at: Point) => {
        if (!isInBlock) return 0;
        const lines = linesAt(at);
        const barred = near.map((link) => barring(link, lines[0]!, movedBox(all, at)));
        const here = pads.map((pad) => movedBox(pad, at));
        const over = lines.filter((line) => here.some((pad) => leadsOver(line, pad)));
        const round = isCrystal(part.reference) ? lines.map((line) => TIE_WEIGHT * wayRound(line, here)) : [];
        const past = lines.map((line) =>
          Math.max(0, ...beside.map(({ box, net, cost }) => (net !== line.net && cuts(line, box) ? cost : 0))),
        );
        const crossed = lines.filter((line, i) =>
          [...led, ...lines.slice(0, i)].some(({ a, b }) => segmentsCross(line.a, line.b, a, b)),
        );
        const arriving = radio.length > 0 ? lines.map(({ a, b }) => ({ a: facing(arrivals.get(a)!, b), b })) : [];
        const twisted = radio.filter(({ a, b }) => arriving.some((line) => segmentsCross(line.a, line.b, a, b)));
        return (
          cut * sum(barred) +
          BEHIND * over.length +
          sum(round) +
          sum(past) +
          TWISTED * (crossed.length + twisted.length)
        );
      },
      /** Whether a feed is in the way. */
      isAcross: (at: Point) =>
        fed !== null &&
        acrossFeeds(
          fed,
          linesAt(at),
          pads.map((pad) => movedBox(pad, at)),
        ) > 0,
    };
  };
}

/** The pads of other parts round a pin, but for its own chip's, which a line leaves behind. */
function padsRound(
  { footprints }: Parts,
  { owner, pad: pin }: Served,
  part: FootprintInfo,
  stands: (other: FootprintInfo) => boolean,
) {
  const isBeside = (other: FootprintInfo) => (other === owner ? other.pads.length <= FEW_PADS : stands(other));
  const others = footprints.filter((other) => other !== part && isBeside(other));
  return others.flatMap((other) =>
    other.pads.flatMap((pad) =>
      distance(pad.at, pin.at) < RADIUS ? { net: pad.net, box: pad.box, cost: other === owner ? BEHIND : CUT } : [],
    ),
  );
}

/** The chip's pads that stand between one of its pins and a place beside it: a track there has to go round them. */
export function padsBefore({ owner, pad: pin }: Served, to: Point): PadInfo[] {
  const [x, y] = OUTWARDS[sideOfPad(owner, pin)];
  const { x1, y1, x2, y2 } = grow(pin.box, TRACK);
  // It leaves the chip between the pin's neighbours.
  const from: Point = [pin.at[0] + (x * (x2 - x1)) / 2, pin.at[1] + (y * (y2 - y1)) / 2];
  const isBefore = (pad: PadInfo) => cuts({ a: from, b: to }, grow(pad.box, TRACK - SLACK));
  return owner.pads.filter((pad) => pad.number !== "" && pad.net !== pin.net && isBefore(pad));
}

/** Whether a line passes one of its part's pads on its way to another one. */
const leadsOver = (line: Link, pad: Box): boolean => !isWithin(pad, line.b) && cuts(line, pad);

/**
 * By how much a track is longer than a line, in mm, since it keeps off its part's other pads: it passes between them
 * where there is room, else round them.
 */
function wayRound({ a, b }: Link, pads: readonly Box[]): number {
  const barred = pads.flatMap((pad) => (isWithin(pad, b) ? [] : grow(pad, TRACK)));
  const isOpen = (from: Point, to: Point) => !barred.some((box) => cuts({ a: from, b: to }, box));
  if (isOpen(a, b)) return 0;
  const straight = distance(a, b);
  const corners = barred.flatMap(boxCorners).filter((corner) => !barred.some((box) => isWithin(box, corner)));
  const lengths = new Map([[a, 0], ...corners.map((corner): [Point, number] => [corner, Number.POSITIVE_INFINITY])]);
  lengths.set(b, straight + MOST_ROUND);
  // Dijkstra's method; the line's end is always reached.
  for (;;) {
    const [from, length] = greatest(lengths, ([, length]) => -length)!;
    if (from === b) return length - straight;
    lengths.delete(from);
    for (const [to, known] of lengths) {
      const through = length + distance(from, to);
      if (through < known && isOpen(from, to)) lengths.set(to, through);
    }
  }
}

/** Whether a part's pads stand in the way of a line; one along the grid can't swerve, so its track needs room there. */
export function stoodIn({ a, b }: Link, { x1, y1, x2, y2 }: Box): boolean {
  const [upright, level] = [0, 1].map((axis) => (a[axis] === b[axis] ? TRACK : 0)) as Point;
  return cuts({ a, b }, { x1: x1 - upright, y1: y1 - level, x2: x2 + upright, y2: y2 + level });
}

/** How often a line counts that a part's pads stand in the way of, or that its own line crosses. */
function barring(link: Link, own: Link, pads: Box): number {
  const { a, b, weight = 1, walled = weight } = link;
  if (stoodIn(link, pads)) return walled;
  return segmentsCross(a, b, own.a, own.b) ? weight : 0;
}

/** The nets of crystals, with the ground and the rails among them. */
const clockNets = (footprints: readonly FootprintInfo[]): ReadonlySet<string | undefined> =>
  netsOfThose(footprints, ({ reference }) => isCrystal(reference));

const netsOfThose = (footprints: readonly FootprintInfo[], is: (part: FootprintInfo) => boolean) =>
  new Set(footprints.flatMap((part) => (is(part) ? part.pads.map(({ net }) => net) : [])));

/** The straight lines between the pads of small nets that have their places, but for the part's own nets. */
export function linksOf({ footprints }: Parts, part: FootprintInfo, stands: (other: FootprintInfo) => boolean): Link[] {
  const own = new Set(part.pads.map(({ net }) => net));
  const placed = footprints.filter((other) => other !== part && stands(other));
  const pads = placed.flatMap(({ reference: ref, pads }) =>
    pads.flatMap(({ net, at }) => (net !== undefined && !own.has(net) ? { ref, net, at } : [])),
  );
  const clocks = clockNets(footprints);
  // A jack that is plugged in either way round has each line twice, and so has what protects it.
  return [...groupBy(pads, ({ net }) => net)].flatMap(([net, on]) =>
    unique(on.map(({ ref }) => ref)).length > TIE_PADS
      ? []
      : on.flatMap(({ at }, i) => {
          const to = nearest(
            at,
            on.slice(0, i).map((other) => other.at),
          );
          return to && distance(at, to) < LINK ? { a: at, b: to, weight: clocks.has(net) ? CLOCK : 1 } : [];
        }),
  );
}

/** So many a bus has, or a chip's own filtered supply; a rail for the whole board has more. */
const WAY_PADS = 8;
/**
 * How far a line needs the board in front of its chip, from the pin's middle, in mm. A capacitor that stands behind
 * that is still as near to its pin as the layout rules ask.
 */
const WAY_OUT = 2.4;
/** The same where it leads to a coil, which stands there. */
const TO_COIL = 4;
/** How far out of a chip lines at a fine pitch have spread, with room for others' vias among them, in mm. */
const SPREAD = 8;
/** A part with more pads is a chip or a connector, whose lines need their ways out. */
const FEW_PADS = 4;
const MANY = 8;

/**
 * The lines straight out of a chip's pins on small nets, wherever those go, but for the part's own nets; and those out
 * of the other chips that have their places.
 */
function waysOutOf(
  { footprints }: Parts,
  part: FootprintInfo,
  served: FootprintInfo | null,
  stands: (other: FootprintInfo) => boolean,
  hemmed: number,
  reach = WAY_OUT,
): Link[] {
  const own = new Set(part.pads.map(({ net }) => net));
  const onNet = groupBy(
    footprints.flatMap(({ pads }) => pads),
    ({ net }) => net,
  );
  const isLine = ({ net }: PadInfo) => {
    const count = onNet.get(net)!.length;
    return net !== undefined && !own.has(net) && count >= 2 && count <= WAY_PADS;
  };
  const clocks = clockNets(footprints);
  // The coil of a chip's own converter has its place right there.
  const coils = netsOfThose(footprints, (each) => isCoil(toldOf(each)));
  const hasCoil = ({ net }: PadInfo) => coils.has(net) && onNet.get(net)!.length === 2;
  return footprints
    .filter((chip) => chip === served || (chip !== part && chip.pads.length > FEW_PADS && stands(chip)))
    .flatMap((chip) => {
      const usual = { weight: 1, walled: isFine(chip) ? hemmed : 1 };
      return chip.pads.filter(isLine).map((pad) => ({
        a: pad.at,
        b: outOf(chip, pad, hasCoil(pad) ? Math.max(reach, TO_COIL) : reach),
        ...(clocks.has(pad.net) || hasCoil(pad) ? { weight: CLOCK } : usual),
      }));
    });
}

/** Whether a chip's pins are so close together that a line between two others can't swerve. */
export const isFine = ({ pads }: FootprintInfo): boolean =>
  pads.some(({ number, at }, i) => {
    // The vias in a thermal pad are pads with its number.
    const last = pads[i - 1];
    return last && last.number !== number && distance(at, last.at) < FINE + ROUNDING;
  });

/** Whether a chip has so many such pins that their lines need room on all its sides: an antenna switch has few. */
export const isManyPinned = (part: FootprintInfo): boolean => part.pads.length > MANY && isFine(part);

/** The end of the straight way out of a chip from one of its pins. */
function outOf(chip: FootprintInfo, pad: PadInfo, reach = WAY_OUT): Point {
  const [x, y] = OUTWARDS[sideOfPad(chip, pad)];
  return [pad.at[0] + x * reach, pad.at[1] + y * reach];
}

/**
 * The lines straight out of the chips with pins at a fine pitch, as far as they need to spread: what need not be
 * near any pin keeps out of them.
 */
export const spreadingLines = (parts: Parts, part: FootprintInfo, stands: (chip: FootprintInfo) => boolean): Link[] =>
  waysOutOf(parts, part, null, (chip) => stands(chip) && isFine(chip), 1, SPREAD);

/**
 * In front of the pins of the chips that have their places: their lines lead out there, and
 * their small parts stand there.
 */
export const roomAtPins = ({ footprints }: Parts, stands: (chip: FootprintInfo) => boolean): Box[] =>
  footprints
    .filter((chip) => isIc(chip.reference) && chip.pads.length > FEW_PADS && stands(chip))
    .flatMap((chip) => chip.pads.map((pad) => boxOf([...boxCorners(pad.box), outOf(chip, pad)])));

/**
 * The first half of a line that begins at a chip and runs to one end of a part with two, as a crystal's through a coil.
 */
function leadingTo({ footprints }: Parts, chip: FootprintInfo, end: Point): Link[] {
  const through = footprints.find(({ pads }) => pads.length === 2 && pads.some(({ at }) => at === end));
  const other = through?.pads.find(({ at }) => at !== end);
  if (!other || isGround(other.net ?? "")) return [];
  const pins = chip.pads.flatMap(({ net, at }) => (net !== undefined && net === other.net ? [at] : []));
  return pins.length === 1 ? [{ a: pins[0]!, b: other.at }] : [];
}

/** Where the other end of a part between two pins of a chip goes: it counts as much as the first. */
export function tieAcross({ owner, pad: pin }: Served, { pads }: FootprintInfo): Tie | undefined {
  const other = pads.find(({ net }) => net !== pin.net);
  const ends = owner.pads.flatMap(({ net, at }) => (net !== undefined && net === other?.net ? [at] : []));
  const to = nearest(pin.at, ends);
  return other && to && { from: other.at, to, weight: 1, net: other.net };
}

/** Where a part's other pads go: each on a small net to the net's pad nearest the pin. */
function tiesOf({ footprints }: Parts, part: FootprintInfo, own: object, pin: Point, stands: Stands) {
  return part.pads.flatMap((pad) => {
    if (pad === own || pad.net === undefined) return [];
    const onNet = (footprint: FootprintInfo) => footprint.pads.filter(({ net }) => net === pad.net);
    const others = footprints.filter((footprint) => footprint !== part);
    if (others.flatMap(onNet).length + onNet(part).length > TIE_PADS) return [];
    const to = nearest(
      pin,
      others.flatMap((other) => onNet(other).flatMap(({ at }) => (stands(other, at) ? [at] : []))),
    );
    return to ? { from: pad.at, to, weight: TIE_WEIGHT, net: pad.net } : [];
  });
}

/**
 * Where the other pad of a part with two goes: to its net's on the part that it serves. A pull-up or a pull-down is in
 * no hurry to its rail, and stands on end beside its pin, so that the next pins keep their ways out.
 */
function returnsOf(
  { footprints }: Parts,
  { owner, pad: pin }: Served,
  part: FootprintInfo,
  own: object,
  comesFrom: (pad: PadInfo) => boolean,
) {
  const other = part.pads.find((pad) => pad !== own);
  if (part.pads.length !== 2 || other?.net === undefined || other.net === pin.net) return [];
  const there = (of: FootprintInfo) => of.pads.filter(({ net }) => net === other.net);
  const isPull = /^R\d/.test(part.reference) && footprints.flatMap(there).length > TIE_PADS;
  const ends = there(owner).flatMap((pad) => (comesFrom(pad) ? [pad.at] : []));
  const to = isPull ? outOf(owner, pin) : nearest(pin.at, ends);
  return to ? [{ from: other.at, to, weight: RETURN_WEIGHT, net: other.net }] : [];
}

/**
 * A part with two pads that nothing else turns, such as a diode in a supply, faces with its other
 * pad where that rail goes on.
 */
function railTieOf(
  { footprints }: Parts,
  part: FootprintInfo,
  own: object,
  pin: Point,
  stands: Stands,
  comesFrom: (pad: PadInfo) => boolean,
) {
  const other = part.pads.find((pad) => pad !== own);
  if (part.pads.length !== 2 || other?.net === undefined) return [];
  const there = footprints.flatMap((footprint) =>
    footprint === part
      ? []
      : footprint.pads.filter((pad) => pad.net === other.net && stands(footprint, pad.at) && comesFrom(pad)),
  );
  const to = nearest(
    pin,
    there.map(({ at }) => at),
  );
  return to ? [{ from: other.at, to, weight: RETURN_WEIGHT, net: other.net }] : [];
}
