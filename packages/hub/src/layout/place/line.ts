// Lays out what stands in a radio's line: in a row straight out of its chip, a balun or the parts of a match one behind the
// other, so that the line runs through all of them to the antenna without a bend.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners } from "@gavrovesk/protocol/box";
import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { isCrystal } from "../classify/names.js";
import { nearestSide, OUTWARDS } from "../floorplan/boxes.js";
import { matchParts } from "../roles/match.js";
import type { NetTopology } from "../roles.js";
import { boxTaken, padBox, padExtent, ROTATIONS } from "../slots.js";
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

/** Beside the row, where every tenth counts for the lines of the next pins. */
const CLOSE = 0.05;
const GROUND_PINS = 1;
const CLOCK_PINS = 4;

/**
 * The row of the parts that may be `placed`, in front of the chip as it lies; null for a chip without any. Those that lead to
 * ground stand on the side that fewer of the chip's lines need, or on the other one.
 */
export function lineRow(
  board: BoardFile,
  t: NetTopology,
  ic: string,
  placed: (ref: string) => boolean,
  other = false,
): LineRow | null {
  const chip = board.footprint(ic);
  const taken = chip && boxTaken(board, chip);
  const match = matchParts(t);
  const left = new Set([...match.keys()].filter((ref) => placed(ref) && board.footprint(ref)));
  const pins = [...new Set([...match].flatMap(([ref, pin]) => (left.has(ref) && pin.ref === ic ? pin.pin : [])))];
  const heads = pins.flatMap((pin) => chip?.pads.find(({ number }) => number === pin) ?? []);
  const [side, ...sides] = new Set(heads.map((pad) => nearestSide(padExtent(pad), padBox(chip!))));
  if (!chip || !taken || !side || sides.length > 0 || heads.length > 2 || chip.angle % 90 !== 0) return null;

  const out = OUTWARDS[side];
  const along = ([x, y]: Point) => x * out[0] + y * out[1];
  const across = ([x, y]: Point) => y * out[0] - x * out[1];
  const pointAt = (far: number, aside: number): Point => [far * out[0] - aside * out[1], far * out[1] + aside * out[0]];
  const farthest = (box: Box) => Math.max(...boxCorners(box).map(along));
  const parts = new Map<string, Standing>();
  const front = farthest(taken) + CORE_GAP;
  let far = front;
  let ways: Way[] = heads.map((pad) => ({ net: pad.net!, aside: across(pad.at) }));

  const turnedFor = (ref: string, score: (turned: Turned) => number): Turned => {
    const part = board.footprint(ref)!;
    return greatest(
      ROTATIONS.map((rotation) => turnedPiece({ part, box: boxTaken(board, part) ?? padBox(part) }, rotation)),
      score,
    )!;
  };
  /** Stands a part behind the ones before it, with some point of it on the line. */
  const stand = (ref: string, turned: Turned, on: number, aside: number) => {
    const near = Math.min(...boxCorners(turned.box).map(along));
    parts.set(ref, standingAt(pointAt(far - near, aside - on), turned));
    left.delete(ref);
  };
  const goOn = (refs: readonly string[]) => {
    far = Math.max(...refs.map((ref) => farthest(parts.get(ref)!.box))) + CORE_GAP;
  };
  const padOn = ({ pads }: Turned, net: string) => pads.find((pad) => pad.net === net)!.at;
  const netsOf = (ref: string) => [...new Set(board.footprint(ref)!.pads.flatMap(({ net }) => net ?? []))];
  const on = (net: string) => [...left].filter((ref) => netsOf(ref).includes(net));
  const beyond = (ref: string, net: string) => netsOf(ref).find((next) => next !== net && !t.isGround(next));

  const crowd = sum(chip.pads.map((pad) => crowding(t, pad, across(pad.at) - ways[0]!.aside)));
  const free = (crowd > 0 ? -1 : 1) * (other ? -1 : 1);
  const standShunts = ({ net, aside }: Way) => {
    for (const ref of on(net).filter((each) => beyond(each, net) === undefined)) {
      const ground = netsOf(ref).find(t.isGround)!;
      const turned = turnedFor(ref, (each) => free * (across(padOn(each, ground)) - across(padOn(each, net))));
      stand(ref, turned, across(padOn(turned, net)), aside);
      goOn([ref]);
    }
  };
  const inLine = ({ net }: Way) => on(net).find((ref) => netsOf(ref).length === 2 && beyond(ref, net) !== undefined);
  const facing = (ref: string, from: readonly string[], to: string) =>
    turnedFor(ref, (each) => along(padOn(each, to)) - sum(from.map((net) => along(padOn(each, net)))) / from.length);

  for (;;) {
    if (ways.length === 1) standShunts(ways[0]!);
    const next = ways.map(inLine);
    if (next.every((ref) => ref !== undefined)) {
      const turned = next.map((ref, i) => facing(ref, [ways[i]!.net], beyond(ref, ways[i]!.net)!));
      const asides = apart(
        ways,
        turned.map(({ box }) => extentOf(boxCorners(box).map(across))),
      );
      const passed = ways.map(({ net }, i) => ({ net: beyond(next[i]!, net)!, aside: asides[i]! }));
      for (const [i, ref] of next.entries())
        stand(ref, turned[i]!, across(padOn(turned[i]!, ways[i]!.net)), asides[i]!);
      goOn(next);
      ways = passed;
      continue;
    }
    const balanced = ways.map(({ net }) => net);
    const balun = on(balanced[0]!).find((ref) => {
      const nets = netsOf(ref);
      return nets.length > 2 && balanced.every((net) => nets.includes(net));
    });
    const line = balun && netsOf(balun).find((net) => !t.isGround(net) && !balanced.includes(net));
    if (!balun || !line) break;
    const turned = facing(balun, balanced, line);
    const middle = (points: readonly number[]) => sum(points) / points.length;
    const [at, aside] = [
      middle(balanced.map((net) => across(padOn(turned, net)))),
      middle(ways.map((way) => way.aside)),
    ];
    stand(balun, turned, at, aside);
    goOn([balun]);
    ways = [{ net: line, aside: aside - at + across(padOn(turned, line)) }];
  }
  if (parts.size === 0) return null;
  const end = { net: ways[0]!.net, at: pointAt(far, ways[0]!.aside) };

  // A pin between the line and the crystal's has no way round them, so its own capacitor stands beside the row.
  const beside = chip.pads.filter(
    (pad) => pad.net && !t.isGround(pad.net) && nearestSide(padExtent(pad), padBox(chip)) === side,
  );
  const from = across(heads[0]!.at);
  const clock = beside.find(({ net }) => t.on(net!).some(({ ref }) => isCrystal(ref)));
  const towards = clock ? Math.sign(across(clock.at) - from) : 0;
  const away = (pad: { at: Point }) => towards * (across(pad.at) - from);
  const hemmed = clock ? beside.filter((pad) => away(pad) > 0 && away(pad) < away(clock)) : [];
  const reach = (box: Box, sign: number) => sign * Math.max(...boxCorners(box).map((each) => sign * across(each)));
  const limit = towards * Math.max(...[...parts.values()].map(({ box }) => towards * reach(box, towards)));
  far = front;
  for (const { net } of hemmed.sort((a, b) => away(a) - away(b))) {
    const [cap, ...others] = t.on(net!).filter(({ ref }) => ref !== ic);
    if (!cap || others.length > 0 || prefixOf(cap.ref) !== "C" || !placed(cap.ref) || !board.footprint(cap.ref))
      continue;
    const ground = netsOf(cap.ref).find(t.isGround);
    if (ground === undefined) continue;
    const turned = facing(cap.ref, [net!], ground);
    stand(cap.ref, turned, reach(turned.box, -towards), limit + towards * CLOSE);
    goOn([cap.ref]);
  }
  const box = boxOf([...parts.values()].flatMap((part) => boxCorners(part.box)));
  return { parts, box, pins, end };
}

/** How much of a chip's pin the ways beside its line need: nothing if it leads nowhere, and most if it is a crystal's. */
function crowding(t: NetTopology, { net }: FootprintInfo["pads"][number], aside: number): number {
  const others = net === undefined || aside === 0 ? [] : t.on(net);
  if (others.length < 2) return 0;
  const weight = others.some(({ ref }) => isCrystal(ref)) ? CLOCK_PINS : GROUND_PINS;
  return t.isGround(net!) ? 0 : weight / aside;
}

const extentOf = (values: readonly number[]) => Math.max(...values) - Math.min(...values);

/** Where two parts stand beside each other that are wider than their lines are apart. */
function apart(ways: readonly Way[], widths: readonly number[]): number[] {
  const asides = ways.map(({ aside }) => aside);
  const [a, b] = asides;
  if (a === undefined || b === undefined) return asides;
  const lacking = Math.max(0, sum(widths) / 2 + CORE_GAP - Math.abs(a - b)) / 2;
  return a < b ? [a - lacking, b + lacking] : [a + lacking, b - lacking];
}
