// Tells of chips that hang on their supply by a long way (LW-601): a rail may run on from part to part and come last to
// one that stands near its regulator, or have to go round a line that it can't cross. The router's answer tells the
// same of what it drew: it joins first what is nearest.

import type { BoardFile, PadInfo } from "@gavrovesk/kicad/board";
import { netRoute, piecesBetween, trackWays } from "@gavrovesk/kicad/netpath";
import { removalsOf, ripUpSet } from "@gavrovesk/kicad/route";
import { COPPER_DEFAULT } from "@gavrovesk/kicad/stackup";
import { pours } from "@gavrovesk/kicad/zones";
import { type Advice, toAgent } from "@gavrovesk/protocol/advice";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { round2 } from "@gavrovesk/protocol/rounding";
import { firstFew } from "@gavrovesk/protocol/text";
import { railVolts } from "../../classify/names.js";
import { bringsIn, capsOn, loadsOn, outletsOn, type RowOf } from "../../padvias.js";
import { isFerrite, isInductor } from "../../roles/parts.js";
import { type BoardPad, copperByNet, padName, padsByNet } from "../survey.js";
import type { Verdicts } from "../verdicts.js";
import { removing } from "../words.js";
import type { Routed } from "./nets.js";
import { MOST_LOST, RESISTIVITY } from "./sizes.js";

/** So many times as far as they lie apart a track may lead from a regulator to a chip before it is told. */
const ROUND = 2;
const SHOWN = 3;
/** From a filter to its chip, or from a capacitor to what it smooths, it may be so many mm longer than that. */
const ASIDE = 8;

export const isFarRound = (length: number, apart: number): boolean => length > mostRound(apart);

/** What a way between two pads may be long at the most, by how far they are apart. */
export const mostRound = (apart: number): number => ROUND * apart + ASIDE;

export function farFed(out: Verdicts, { board, nets, rows }: Routed) {
  const names = nets.map(({ name }) => name);
  const { lossy, far } = farPins(board, names, (each) => rows.get(each));
  // Nobody knows which chip takes how much: that is no reason to take the net's copper off.
  for (const { net, at, text } of lossy) out.hit("LW-601", net, text, { about: "way", severity: "info", at });
  for (const { net, pin, at, text, call } of far)
    out.hit("LW-601", net, text, { about: `way to ${pin}`, severity: "info", at, call });
  for (const { net, at, text, call } of filteredFar(board, names, (each) => rows.get(each)))
    out.hit("LW-601", net, text, { about: "filter", at, call });
}

interface FarFed extends Advice {
  net: string;
  /** The pin that loses the most, or that its filter is far from. */
  at: Point;
}

/** Those of these nets that lose much of their voltage on such ways. A poured one has none. */
function farFedOn(board: BoardFile, nets: readonly string[], rowOf: RowOf): (FarFed & { pins: string[] })[] {
  const poured = new Set(pours(board).map(({ net }) => net));
  return nets.flatMap((net) => {
    const [amps, volts] = [rowOf(net)?.current ?? 0, railVolts(net) ?? 0];
    const outlets = amps * volts > 0 && !poured.has(net) ? outletsOn(board, net, rowOf) : [];
    if (outlets.length === 0) return [];
    const wayOf = trackWays(board, net);
    const far = loadsOn(board, net).flatMap((pads) => {
      const ways = pads.flatMap((to) => {
        const own = outlets.flatMap((from) => {
          const length = from.part === to.part ? null : wayOf(padName(from), padName(to));
          return length === null ? [] : { from, to, length, apart: distance(from.at, to.at) };
        });
        return greatest(own, ({ length }) => -length) ?? [];
      });
      // All that a chip takes may come by its best way, and by each other no more than that pin's share.
      const best = greatest(ways, ({ length }) => -length);
      return ways
        .map((way) => ({ ...way, taken: way === best ? amps : amps / pads.length }))
        .filter(({ length, apart }) => length >= ROUND * apart);
    });
    const losses = far.map((way) => {
      const ends: [string, string] = [padName(way.from), padName(way.to)];
      return { ...way, ends, lost: way.taken * ohmsOf(board, net, ends) };
    });
    const told = losses.filter(({ lost }) => lost >= MOST_LOST * volts).sort((one, other) => other.lost - one.lost);
    const [worst] = told;
    if (!worst) return [];
    const [from] = worst.ends;
    const ways = told.flatMap(({ ends, length, apart }) =>
      ends[0] === from ? `${Math.round(length)} mm to ${ends[1]}, ${Math.round(apart)} mm off` : [],
    );
    return {
      ...{ net, at: worst.to.at, pins: told.map(({ ends: [, pin] }) => pin) },
      text: `${net} runs on from part to part: its tracks from ${from} are ${firstFew(ways, SHOWN, "; ")}. At its ${amps} A up to ${round2(worst.lost)} V of ${volts} V are lost on the way. Where one of these takes most of that, join it first.`,
      call: joining(
        board,
        worst.from,
        worst.to,
        told.map(({ to }) => to),
      ),
    };
  });
}

/**
 * How an agent joins a pin directly to a pad that its tracks lead far round to. Its chip's other pins that are `far` come
 * along, and so do the capacitors beside them; the rest of the supply stays.
 */
export function joining(board: BoardFile, from: BoardPad, to: BoardPad, far: readonly BoardPad[] = [to]): string {
  const net = to.net!;
  const wayOf = trackWays(board, net, copperByNet(board).get(net));
  const wayTo = (pad: BoardPad) => wayOf(padName(from), padName(pad)) ?? Number.POSITIVE_INFINITY;
  const own = capsBeside(board, net, wayOf);
  const together = far.filter(({ part }) => part === to.part);
  const link = linkFrom(board, from, unique([...together, ...together.flatMap((pin) => own(pin, from))]));
  const end = greatest([to, ...own(to, from)], (pad) => -wayTo(pad))!;
  return `pcb_edit with ${removing(net, link)}, route_step {nets: ["${net}"], first: ["${padName(from)}", "${padName(end)}"]}, in this order`;
}

/**
 * Finds the capacitor that a pin takes its current from, nearer to it than to the pad that feeds both: cut off from that
 * one, the pin would have a long way to it, and the next advice would be to join the two again.
 */
function capsBeside(board: BoardFile, net: string, wayOf: (from: string, to: string) => number | null) {
  const caps = isGround(net) ? [] : capsOn(board, net);
  return (pin: BoardPad, from: BoardPad): BoardPad[] => {
    const cap = greatest(caps, ({ at }) => -distance(at, pin.at));
    if (!cap || [from.part, pin.part].includes(cap.part)) return [];
    const [apart, length] = [distance(cap.at, pin.at), wayOf(padName(cap), padName(pin))];
    return length !== null && !isFarRound(length, apart) && apart < distance(cap.at, from.at) ? [cap] : [];
  };
}

/**
 * What helps where a pin's tracks lead far round to a pad beside it. An antenna's line that runs between the two may not
 * be crossed, on no layer.
 */
export function shortened(
  board: BoardFile,
  rowOf: RowOf,
  from: BoardPad,
  to: BoardPad,
  far?: readonly BoardPad[],
): Advice {
  const [line] =
    [...copperByNet(board)].find(
      ([net, items]) =>
        rowOf(net)?.kind === "rf" &&
        items.some(({ kind, points }) =>
          points.some((at, i) => kind !== "via" && i > 0 && segmentsCross(points[i - 1]!, at, from.at, to.at)),
        ),
    ) ?? [];
  if (line === undefined)
    return {
      text: "join them directly, or move parts where that finds no shorter way.",
      call: joining(board, from, to, far),
    };
  return {
    text: `${line} runs between them, which nothing may cross. Stand a capacitor on ${padName(to)}'s side of it.`,
  };
}

/** How much longer a way may be over a pad that it passes, in mm. */
const PASSING = 0.5;

/**
 * Between which two pads the tracks that lead from one of a net come to some others of it: `remove_copper` takes them
 * off there.
 */
export function linkFrom(board: BoardFile, from: BoardPad, own: readonly BoardPad[]): [own: string, next: string] {
  const net = from.net!;
  const lengthOf = trackWays(board, net, copperByNet(board).get(net));
  const start = padName(from);
  const wayOf = (one: string, other: string) =>
    one === other ? 0 : (lengthOf(one, other) ?? Number.POSITIVE_INFINITY);
  const names = own.map(padName);
  const others = unique((padsByNet(board).get(net) ?? []).map(padName)).filter((name) => !names.includes(name));
  const ways = names.flatMap((to) =>
    others
      .filter((over) => wayOf(start, over) + wayOf(over, to) <= wayOf(start, to) + PASSING)
      .map((over) => ({ ends: [to, over] as [string, string], length: wayOf(over, to) })),
  );
  const { ends } = greatest(ways, ({ length }) => -length)!;
  if (ripUpSet(board, [net], { between: ends }).length > 0) return ends;
  // The way may touch a pad by its rim alone, and others branch off beside it.
  const last = greatest(names, (to) => -wayOf(start, to))!;
  for (const { item } of piecesBetween(board, net, copperByNet(board).get(net)!)(last, start) ?? []) {
    const [removal] = removalsOf(board, [item]).removals;
    if (removal) return removal.between;
  }
  return ends;
}

/** The pads from which a supply's pins get their current: where it comes from, and its capacitors at once. */
export function givingOn(board: BoardFile, net: string, rowOf: RowOf): Record<"sources" | "caps", BoardPad[]> {
  const outlets = outletsOn(board, net, rowOf);
  const entries = () => (padsByNet(board).get(net) ?? []).filter(({ part }) => bringsIn(board, part, net, rowOf));
  return { sources: outlets.length > 0 ? outlets : entries(), caps: capsOn(board, net) };
}

/** Both kinds of pins that are far from what gives them their current, each told once. */
export function farPins(board: BoardFile, nets: readonly string[], rowOf: RowOf) {
  const lossy = farFedOn(board, nets, rowOf);
  const told = new Set(lossy.flatMap(({ pins }) => pins));
  return { lossy, far: pinsFar(board, nets, rowOf).filter(({ pin }) => !told.has(pin)) };
}

interface FarPin extends FarFed {
  pin: string;
  /** What is so, without what to do. */
  found: string;
}

/**
 * What a routing step's answer says of a pin that is still far from its supply. One that the call has joined first got
 * the best way there was: the same call again would draw the same.
 */
export const farPinNote = (far: FarPin, first: readonly string[] = []): string =>
  first.includes(far.pin) ? `${far.found}; no better way was found: move parts to give it one.` : toAgent(far);

/**
 * The chips with a pin that stands near a capacitor or the source of its supply, and whose tracks lead far round to all
 * of these.
 */
function pinsFar(board: BoardFile, nets: readonly string[], rowOf: RowOf): FarPin[] {
  const poured = new Set(pours(board).map(({ net }) => net));
  return nets.flatMap((net) => {
    if (rowOf(net)?.kind !== "power" || poured.has(net)) return [];
    const { sources, caps } = givingOn(board, net, rowOf);
    const wayOf = trackWays(board, net, copperByNet(board).get(net));
    return loadsOn(board, net).flatMap((pins) => {
      const far = pins.flatMap((to) => {
        const ways = [...sources, ...caps].flatMap((from) => {
          const length = from.part === to.part ? null : wayOf(padName(from), padName(to));
          return length === null ? [] : { from, to, length, apart: distance(from.at, to.at) };
        });
        const [nearest, shortest] = [greatest(ways, ({ apart }) => -apart), greatest(ways, ({ length }) => -length)];
        return nearest && isFarRound(shortest!.length, nearest.apart) ? { ...nearest, length: shortest!.length } : [];
      });
      const worst = greatest(far, ({ length }) => length);
      if (!worst) return [];
      const { from, to, length, apart } = worst;
      const pin = padName(to);
      const found = `${pin} takes ${net} over ${Math.round(length)} mm of track from the nearest capacitor or source along it, though ${padName(from)} is ${Math.round(apart)} mm off`;
      const pads = far.map((way) => way.to);
      const { text, call } = shortened(board, rowOf, from, to, pads);
      return { ...{ net, pin, at: to.at, found }, text: `${found}: ${text}`, call };
    });
  });
}

/**
 * Those of these nets that a coil or a bead filters for a chip beside it, and whose tracks
 * lead far round between the two.
 */
export function filteredFar(board: BoardFile, nets: readonly string[], rowOf: RowOf): FarFed[] {
  const poured = new Set(pours(board).map(({ net }) => net));
  const isSupply = (net: string) => rowOf(net)?.kind === "power";
  const padsOn = (net: string) => padsByNet(board).get(net) ?? [];
  return nets.flatMap((net) => {
    if (!isSupply(net) || poured.has(net)) return [];
    // What it filters feeds more than this chip.
    const isBefore = ({ net: other = net }: PadInfo) =>
      other !== net && isSupply(other) && padsOn(other).length > padsOn(net).length;
    const filters = padsOn(net).filter(({ part: { reference: ref, value, libId, pads } }) => {
      const told = { ref, value, footprint: libId };
      return (isInductor(told) || isFerrite(told)) && pads.some(isBefore);
    });
    const pins = loadsOn(board, net).flat();
    if (filters.length === 0 || pins.length === 0) return [];
    const wayOf = trackWays(board, net);
    return filters.flatMap((from): FarFed[] => {
      const to = greatest(pins, (pin) => -distance(pin.at, from.at))!;
      const [apart, length] = [distance(to.at, from.at), wayOf(padName(from), padName(to))];
      if (length === null || !isFarRound(length, apart)) return [];
      const ref = from.part.reference;
      const both = [net, from.part.pads.find(isBefore)!.net].map((each) => `"${each}"`).join(", ");
      return [
        {
          ...{ net, at: to.at },
          text: `${net} goes far round: its tracks are ${Math.round(length)} mm from ${padName(from)} to ${padName(to)}, ${Math.round(apart)} mm off. Move ${ref} to where nothing bars its way to that pin, with the capacitors beside it.`,
          call: `pcb_edit with remove_copper {net: "${net}"}, place_near {ref: "${ref}", anchor: "${padName(to)}", side, tracks: "remove"}, route_step {nets: [${both}]}, in this order`,
        },
      ];
    });
  });
}

const ohmsOf = (board: BoardFile, net: string, ends: [string, string]): number =>
  sum(
    netRoute(board, net, { ends }).path.map(({ length, width }) => (RESISTIVITY * length) / (width * COPPER_DEFAULT)),
  );
