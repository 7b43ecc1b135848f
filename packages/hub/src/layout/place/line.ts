// Lays out what stands in a radio's line: in a row straight out of its chip, a balun or the parts of a match one behind
// the other, so that the line runs through all of them to the antenna without a bend.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners } from "@gavrovesk/protocol/box";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { isCrystal } from "../classify/names.js";
import { type EdgeSide, OUTWARDS, overlaps } from "../floorplan/boxes.js";
import { isLink, matchParts } from "../roles/match.js";
import { isCap } from "../roles/parts.js";
import { isSupply, type NetTopology, netsOf, partIs } from "../roles/topology.js";
import { boxTaken, padBox, ROTATIONS, sideOfPad } from "../slots.js";
import { CORE_GAP, type Standing, standingAt, type Turned, turnedPiece } from "./laying.js";

export interface LineRow {
  /** From the chip on. */
  parts: Map<string, Standing>;
  /** Round all of it, but for the chip. */
  box: Box;
  /** The chip's pins that it begins at. */
  pins: string[];
  /** Where it ends, towards the antenna. */
  end: { net: string; at: Point };
}

/** A line on its way, and how far aside of the chip's middle it runs. */
interface Way {
  net: string;
  aside: number;
}

type Pad = FootprintInfo["pads"][number];

/** A crystal's pin, and those between it and the line's, the nearest to it first. */
interface Hemmed {
  clock: Pad;
  pads: Pad[];
  /** On which side of the line they are. */
  towards: number;
}

/** What stands beside the row keeps only so far off it, in mm: every tenth counts for the lines of the next pins. */
const CLOSE = 0.05;
/**
 * From the middle of a line straight out of its pin to a courtyard beside it, in mm: that
 * keeps some room round its pads.
 */
const PASSING = 0.15;
/** What a crystal's two lines need in front of its chip to turn aside there, beyond what is free anyway, in mm. */
const TURNING = 0.4;
/** What turning a part may add to its box, in mm. */
const ROUNDING = 1e-4;
/** How much more a crystal's line needs its way than another one. */
const CLOCK = 4;

/** How a row may stand else. */
export interface RowForm {
  /** What leads to ground is on the other side. */
  other?: boolean;
  /** It stands beside the parts in the line, not between them: the row is half as long then. */
  short?: boolean;
}

/** A row's forms, the best first. */
export const ROW_FORMS: readonly RowForm[] = [{}, { other: true }, { short: true }, { other: true, short: true }];

/**
 * The row of the parts that may be `placed`, in front of the chip as it lies; null for a chip without any. Those that
 * lead to ground stand on the side that fewer of the chip's lines need, unless its form says otherwise.
 */
export function lineRow(
  board: BoardFile,
  t: NetTopology,
  ic: string,
  placed: (ref: string) => boolean,
  form: RowForm = {},
): LineRow | null {
  const chip = board.footprint(ic);
  const match = matchParts(t);
  const left = new Set([...match.keys()].filter((ref) => placed(ref) && board.footprint(ref)));
  const pins = unique([...match].flatMap(([ref, pin]) => (left.has(ref) && pin.ref === ic ? pin.pin : [])));
  const heads = pins.flatMap((pin) => chip?.pads.find(({ number }) => number === pin) ?? []);
  const [side, ...sides] = new Set(heads.map((pad) => sideOfPad(chip!, pad)));
  if (!chip || !side || sides.length > 0 || heads.length > 2 || chip.angle % 90 !== 0) return null;
  const row = new Row(board, t, chip, side, heads, left);
  const end = row.standLine(form);
  if (row.parts.size === 0) return null;
  row.standBeside(placed);
  const box = boxOf([...row.parts.values()].flatMap((part) => boxCorners(part.box)));
  return { parts: row.parts, box, pins, end };
}

/**
 * Of a row with two matches, the chip's and the antenna's, the parts of the latter, each with the net that leads to
 * the antenna. Between them the line has its own impedance and may be of any length: there, each match has a part in
 * the line and one to ground. A link matches no chip: it keeps the place for what the antenna will need, also where
 * it stands alone in the line.
 */
export function antennasMatch(t: NetTopology, { parts, end }: LineRow): Map<string, string> {
  const left = [...parts.keys()].reverse();
  const match = new Map<string, string>();
  let isPastLink = false;
  for (let net: string | undefined = end.net; net !== undefined; ) {
    const on = left.filter((ref) => !match.has(ref) && netsOf(t, ref).includes(net!));
    const shunts = on.filter((ref) => netsOf(t, ref).some(t.isGround));
    const series = on.find((ref) => !shunts.includes(ref));
    const empty = shunts.find((ref) => t.parts.get(ref)!.dnp);
    const isBetween = net !== end.net && series !== undefined && shunts.length > 1;
    const own = isBetween ? (empty ?? shunts[0]) : empty;
    if (isBetween || isPastLink) {
      if (own) match.set(own, net);
      return match.size > 1 ? match : new Map();
    }
    for (const shunt of shunts) match.set(shunt, net);
    if (series) match.set(series, net);
    isPastLink = series !== undefined && isLink(t.parts.get(series)!);
    net = series && netsOf(t, series).find((each) => each !== net);
  }
  return new Map();
}

class Row {
  readonly parts = new Map<string, Standing>();
  readonly #out: Point;
  readonly #front: number;
  /** How far out the next part begins. */
  #far: number;
  #ways: Way[];
  readonly #hemmed: Hemmed | null;

  constructor(
    private readonly board: BoardFile,
    private readonly t: NetTopology,
    private readonly chip: FootprintInfo,
    private readonly side: EdgeSide,
    heads: readonly Pad[],
    private readonly left: Set<string>,
  ) {
    this.#out = OUTWARDS[side];
    this.#front = this.#farthest(boxTaken(board, chip) ?? padBox(chip)) + CORE_GAP;
    this.#far = this.#front;
    this.#ways = heads.map((pad) => ({ net: pad.net ?? "", aside: this.#across(pad.at) }));
    this.#hemmed = this.#hemmedBeside(heads[0]!);
  }

  /** All that stands in the line; answers where it ends. */
  standLine({ other = false, short = false }: RowForm): LineRow["end"] {
    const free = this.#freeSide() * (other ? -1 : 1);
    const nets = new Set<string>();
    do {
      if (this.#ways.length > 1) continue;
      nets.add(this.#ways[0]!.net);
      if (!short) this.#standShunts(this.#ways[0]!, free);
    } while (this.#standSeries() || this.#standBalun());
    if (short) for (const net of nets) this.#standAside(net, free);
    const [{ net, aside }] = this.#ways as [Way];
    return { net, at: this.#pointAt(this.#far, aside) };
  }

  /** A pin between the line and the crystal's has no way round them, so its own capacitor stands beside the row. */
  standBeside(placed: (ref: string) => boolean): void {
    const { t, chip } = this;
    if (!this.#hemmed) return;
    const { clock, towards } = this.#hemmed;
    const reach = (box: Box, sign: number) => sign * Math.max(...boxCorners(box).map((at) => sign * this.#across(at)));
    const limit = towards * Math.max(...[...this.parts.values()].map(({ box }) => towards * reach(box, towards)));
    const hemmed = this.#hemmed.pads.flatMap((pad) => {
      const net = pad.net!;
      const [cap, ...others] = t.on(net).filter(({ ref }) => ref !== chip.reference);
      const isOwn = cap && others.length === 0 && partIs(t, cap.ref, isCap) && placed(cap.ref);
      const ground = isOwn && this.board.footprint(cap.ref) && this.#groundOf(cap.ref, net);
      return ground ? { ref: cap.ref, pad, turned: this.#facing(cap.ref, [net], ground) } : [];
    });
    this.#far = this.#front;
    // The nearest to the crystal stands first: its line can give way there, and the others run straight out past it.
    for (const [i, { ref, turned }] of hemmed.entries()) {
      const ways = hemmed.slice(i + 1).map(({ pad }) => towards * this.#across(pad.at) + PASSING);
      const free = Math.max(towards * limit + CLOSE, ...ways);
      const [from, to] = [-towards, towards].map((sign) => towards * reach(turned.box, sign)) as Point;
      // Where pins are closer together than it is wide, it stands before the crystal's.
      if (i === 0 && free + to - from + PASSING > towards * this.#across(clock.at)) this.#far += TURNING;
      this.#stand(ref, turned, reach(turned.box, -towards), towards * free);
      this.#goOn([ref]);
    }
  }

  #hemmedBeside(head: Pad): Hemmed | null {
    const { t, chip } = this;
    const lines = chip.pads
      .filter(({ net }) => net && !t.isGround(net))
      .filter((pad) => sideOfPad(chip, pad) === this.side);
    const clock = lines.find(({ net }) => t.on(net!).some(({ ref }) => isCrystal(ref)));
    if (!clock) return null;
    const towards = Math.sign(this.#across(clock.at) - this.#across(head.at));
    const away = (pad: Pad) => towards * (this.#across(pad.at) - this.#across(head.at));
    const pads = lines.filter((pad) => t.on(pad.net!).length > 1 && away(pad) > 0 && away(pad) < away(clock));
    return { clock, towards, pads: pads.sort((a, b) => away(b) - away(a)) };
  }

  /** Which way aside fewer of the lines on that side of the chip need. */
  #freeSide(): number {
    const { t, chip, side } = this;
    const crowding = ({ net, at }: Pad) => {
      const aside = this.#across(at) - this.#ways[0]!.aside;
      const on = net === undefined || t.isGround(net) || aside === 0 ? [] : t.on(net);
      return on.length < 2 ? 0 : (on.some(({ ref }) => isCrystal(ref)) ? CLOCK : 1) / aside;
    };
    return sum(chip.pads.filter((pad) => sideOfPad(chip, pad) === side).map(crowding)) > 0 ? -1 : 1;
  }

  /** What leads from the line to ground. */
  #standShunts({ net, aside }: Way, free: number): void {
    for (const ref of this.#on(net)) {
      const ground = this.#beyond(ref, net) === undefined && this.#groundOf(ref, net);
      if (!ground) continue;
      const reach = (each: Turned) => free * (this.#across(padOn(each, ground)) - this.#across(padOn(each, net)));
      const turned = this.#turned(ref, reach);
      this.#stand(ref, turned, this.#across(padOn(turned, net)), aside);
      this.#goOn([ref]);
    }
  }

  /**
   * What leads from the line to ground, each beside the pad in the line that it hangs on; where that is taken, across
   * the line from there, unless it would shut in the pins that have no way round.
   */
  #standAside(net: string, free: number): void {
    const lead = [...this.parts.values()].find(({ pads }) => pads.some((pad) => pad.net === net));
    for (const ref of lead ? this.#on(net) : []) {
      const ground = this.#beyond(ref, net) === undefined && this.#groundOf(ref, net);
      if (!ground) continue;
      const outwards = (sign: number) => (each: Turned) =>
        sign * (this.#across(padOn(each, ground)) - this.#across(padOn(each, net)));
      const places = [free, -free].map((sign) => this.#besideLead(this.#turned(ref, outwards(sign)), lead!, net, sign));
      const slip = (part: Standing) => Math.abs(this.#along(padOn(part, net)) - this.#along(padOn(lead!, net)));
      const [first, second] = places as [Standing, Standing];
      const isOpen = !this.#hemmed?.pads.length || this.#hemmed.towards === free;
      this.parts.set(ref, isOpen && slip(second) < slip(first) - CORE_GAP ? second : first);
      this.left.delete(ref);
    }
  }

  /** A part beside another one's pad, as little farther out as the chip and the parts there ask. */
  #besideLead(turned: Turned, lead: Standing, net: string, sign: number): Standing {
    const reach = (box: Box, way: number) => way * Math.max(...boxCorners(box).map((at) => way * this.#across(at)));
    const aside = reach(lead.box, sign) + sign * CORE_GAP - reach(turned.box, -sign);
    const near = Math.min(...boxCorners(turned.box).map((at) => this.#along(at)));
    const beginning = Math.max(this.#front, this.#along(padOn(lead, net)) - this.#along(padOn(turned, net)) + near);
    const standing = (from: number) => standingAt(this.#pointAt(from - near, aside), turned);
    const others = [...this.parts.values()].filter((other) => other !== lead);
    const starts = [beginning, ...others.map(({ box }) => this.#farthest(box) + CORE_GAP)].sort((a, b) => a - b);
    const isClear = ({ box }: Standing) => !others.some((other) => overlaps(box, other.box, CORE_GAP - ROUNDING));
    return starts.flatMap((from) => (from < beginning ? [] : standing(from))).find(isClear)!; // behind all others it is
  }

  /** The next part in each line, two side by side; false where one has none. */
  #standSeries(): boolean {
    const ways = this.#ways;
    // What leads back to another pin of the chip is no way to the antenna.
    const before = [...ways, ...this.chip.pads].map(({ net }) => net);
    const next = ways.flatMap(({ net, aside }) => {
      const leadsOn = (to: string | undefined) => to !== undefined && !before.includes(to);
      const ref = this.#on(net).find((each) => this.#netsOf(each).length === 2 && leadsOn(this.#beyond(each, net)));
      const to = ref && this.#beyond(ref, net);
      return to ? { ref, net, to, aside, turned: this.#facing(ref, [net], to) } : [];
    });
    if (next.length < ways.length) return false;
    const widthOf = ({ turned: { box } }: { turned: Turned }) => {
      const across = boxCorners(box).map((at) => this.#across(at));
      return Math.max(...across) - Math.min(...across);
    };
    const asides = apart(ways, next.map(widthOf));
    for (const [i, { ref, net, turned }] of next.entries())
      this.#stand(ref, turned, this.#across(padOn(turned, net)), asides[i]!);
    this.#goOn(next.map(({ ref }) => ref));
    this.#ways = next.map(({ to }, i) => ({ net: to, aside: asides[i]! }));
    return true;
  }

  /** What the lines run into, to go on as one. */
  #standBalun(): boolean {
    const nets = this.#ways.map(({ net }) => net);
    const ref = this.#on(nets[0]!).find((each) => nets.every((net) => this.#netsOf(each).includes(net)));
    const isLine = (net: string) => !this.t.isGround(net) && !isSupply(this.t, net) && !net.startsWith("unconnected-(");
    const line = ref && this.#netsOf(ref).find((net) => isLine(net) && !nets.includes(net));
    if (!line) return false;
    const turned = this.#facing(ref, nets, line);
    const middle = sum(nets.map((net) => this.#across(padOn(turned, net)))) / nets.length;
    const aside = sum(this.#ways.map((way) => way.aside)) / nets.length;
    this.#stand(ref, turned, middle, aside);
    this.#goOn([ref]);
    this.#ways = [{ net: line, aside: aside - middle + this.#across(padOn(turned, line)) }];
    return true;
  }

  /** Stands a part behind the ones before it, with some point of it so far aside. */
  #stand(ref: string, turned: Turned, point: number, aside: number): void {
    const near = Math.min(...boxCorners(turned.box).map((at) => this.#along(at)));
    this.parts.set(ref, standingAt(this.#pointAt(this.#far - near, aside - point), turned));
    this.left.delete(ref);
  }

  #goOn(refs: readonly string[]): void {
    this.#far = Math.max(...refs.map((ref) => this.#farthest(this.parts.get(ref)!.box))) + CORE_GAP;
  }

  /** A part with its pad on a net farther out than those on others. */
  #facing(ref: string, from: readonly string[], to: string): Turned {
    const alongOf = (turned: Turned, net: string) => this.#along(padOn(turned, net));
    return this.#turned(ref, (each) => alongOf(each, to) - sum(from.map((net) => alongOf(each, net))) / from.length);
  }

  #turned(ref: string, score: (turned: Turned) => number): Turned {
    const part = this.board.footprint(ref)!;
    const box = boxTaken(this.board, part) ?? padBox(part);
    return greatest(
      ROTATIONS.map((rotation) => turnedPiece({ part, box }, rotation)),
      score,
    )!;
  }

  #on(net: string): string[] {
    return [...this.left].filter((ref) => this.#netsOf(ref).includes(net));
  }

  #netsOf(ref: string): string[] {
    return unique(this.board.footprint(ref)!.pads.flatMap(({ net }) => net ?? []));
  }

  #beyond(ref: string, net: string): string | undefined {
    return this.#netsOf(ref).find((next) => next !== net && !this.t.isGround(next));
  }

  #groundOf(ref: string, from: string): string | undefined {
    const nets = this.#netsOf(ref);
    return nets.includes(from) ? nets.find((net) => this.t.isGround(net)) : undefined;
  }

  #along([x, y]: Point): number {
    return x * this.#out[0] + y * this.#out[1];
  }

  #across([x, y]: Point): number {
    return y * this.#out[0] - x * this.#out[1];
  }

  #pointAt(far: number, aside: number): Point {
    const [x, y] = this.#out;
    return [far * x - aside * y, far * y + aside * x];
  }

  #farthest(box: Box): number {
    return Math.max(...boxCorners(box).map((at) => this.#along(at)));
  }
}

const padOn = ({ pads }: Pick<Turned, "pads">, net: string): Point => pads.find((pad) => pad.net === net)!.at;

/** Where two parts stand beside each other that are wider than their lines are apart. */
function apart(ways: readonly Way[], widths: readonly number[]): number[] {
  const asides = ways.map(({ aside }) => aside);
  const [a, b] = asides;
  if (a === undefined || b === undefined) return asides;
  const lacking = Math.max(0, sum(widths) / 2 + CORE_GAP - Math.abs(a - b)) / 2;
  return a < b ? [a - lacking, b + lacking] : [a + lacking, b - lacking];
}
