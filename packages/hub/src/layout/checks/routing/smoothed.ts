// Tells of capacitors that stand beside a regulator's output or a converter's input and are led far round to it
// (LW-601). The router's answer tells the same of what it drew: an earlier line may run between the two.

import { type BoardFile, sideLayer } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import { pours } from "@gavrovesk/kicad/zones";
import type { Advice } from "@gavrovesk/protocol/advice";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { capsOn, loadsOn, outletsOn, type RowOf } from "../../padvias.js";
import { farads, isInductor, toldOf } from "../../roles/parts.js";
import { rule } from "../../rules.js";
import { padsBefore } from "../../slots.js";
import { pinGap } from "../copper.js";
import { type BoardPad, copperByNet, padName, padsByNet } from "../survey.js";
import type { Verdicts } from "../verdicts.js";
import { removing, tenths } from "../words.js";
import { isFarRound, linkFrom } from "./farfed.js";
import type { Routed } from "./nets.js";

export function smoothed(out: Verdicts, { board, nets, rows }: Routed) {
  const names = nets.map(({ name }) => name);
  for (const { net, cap, at, text, call } of smoothedFar(board, names, (each) => rows.get(each)))
    out.hit("LW-601", net, text, { about: `smoothed by ${cap}`, at, call });
}

interface Smoothed extends Advice {
  net: string;
  cap: string;
  at: Point;
}

/** What a track of a converter's switched current may be longer than twice the way between two pads' copper, in mm. */
const ASIDE = 5;

/** Whether a track where a converter's current is switched goes round, by its length and how far the pads are apart. */
export const isHotRound = (length: number, apart: number): boolean => length > 2 * apart + ASIDE;

/**
 * The capacitors of these nets that are of no use to the regulator or converter beside them. A pour joins them by
 * itself.
 */
export function smoothedFar(board: BoardFile, nets: readonly string[], rowOf: RowOf): Smoothed[] {
  const poured = new Set(pours(board).map(({ net }) => net));
  const isConverter = ({ part }: BoardPad) => part.pads.some(({ net }) => rowOf(net ?? "")?.kind === "switching");
  const gap = padGap(board);
  return nets.flatMap((net) => {
    if (rowOf(net)?.kind !== "power" || poured.has(net)) return [];
    const loads = loadsOn(board, net).flat();
    const pads = padsByNet(board).get(net) ?? [];
    // A boost converter's output comes through a diode; the one that feeds its gate driver leads the other way.
    const diodes = pads.filter((pad) => prefixOf(pad.part.reference) === "D" && /^K/i.test(pad.pinfunction ?? ""));
    const ends = [...outletsOn(board, net, rowOf), ...[...loads, ...diodes].filter(isConverter)];
    if (ends.length === 0) return [];
    const wayOf = trackWays(board, net, copperByNet(board).get(net));
    const beside = capsOn(board, net).flatMap((cap) => {
      const end = greatest([...ends, ...loads], (pad) => -gap(pad, cap))!;
      const apart = gap(end, cap);
      return ends.includes(end) && apart <= rule("LW-505").params.warn ? { cap, end, apart } : [];
    });
    // Behind its coil, a converter's current is steady; elsewhere the smallest capacitor takes the edges.
    const behindCoils = pads.flatMap(({ part }) => (isInductor(toldOf(part)) ? part.pads.map((pad) => pad.net) : []));
    const nodes = new Set(behindCoils.filter((each) => each !== net));
    const switched = beside.filter(({ end }) => isConverter(end) && !end.part.pads.some((pad) => nodes.has(pad.net)));
    const hot = [...groupBy(switched, ({ end }) => end.part).values()].map((own) => {
      const nearestFirst = own.toSorted((one, other) => one.apart - other.apart);
      return greatest(nearestFirst, ({ cap }) => -(farads(cap.part.value) ?? 1));
    });
    return beside.flatMap((each): Smoothed[] => {
      const { cap, end, apart } = each;
      const length = wayOf(padName(end), padName(cap));
      const isRound =
        length !== null &&
        (isFarRound(length, distance(end.at, cap.at)) || (hot.includes(each) && isHotRound(length, apart)));
      if (!isRound) return [];
      const advice = movedOpen(board, end, cap, length) ?? joinedFirst(board, end, cap, length);
      return [{ ...{ net, cap: cap.part.reference, at: cap.at }, ...advice }];
    });
  });
}

const pinOf = ({ part, number }: BoardPad) => ({ ref: part.reference, pin: number });

/** Tells how far the copper of two pads is apart, in mm. */
export const padGap = (board: BoardFile) => {
  const gapOf = pinGap(board);
  return (one: BoardPad, other: BoardPad) => gapOf(pinOf(one), pinOf(other));
};

/** What to say of a capacitor that the chip's own pads part from its pin: no order of the lines mends that. */
function movedOpen(board: BoardFile, end: BoardPad, own: BoardPad, length: number): Advice | null {
  const pads = linesBetween(board, end, own).length === 0 ? padsBefore({ owner: end.part, pad: end }, own.at) : [];
  if (pads.length === 0) return null;
  const [from, to, ref] = [padName(end), padName(own), own.part.reference];
  const round = unique(pads.map((pad) => padName({ ...pad, part: end.part }))).join(", ");
  return {
    text: `${ledRound(board, end, own, length)}, round ${round}: move ${ref} to where nothing bars its way to that pin.`,
    call: `pcb_edit with place_near {ref: "${ref}", anchor: "${from}", tracks: "remove"}, route_step {nets: ["${own.net}"], first: ["${from}", "${to}"]}, in this order`,
  };
}

/** What to say of a part whose tracks lead that far round to the pad that it serves: other lines came first. */
export function joinedFirst(board: BoardFile, end: BoardPad, own: BoardPad, length: number): Advice {
  const net = own.net!;
  const [from, to] = [padName(end), padName(own)];
  const lines = linesBetween(board, end, own);
  const removed = [
    removing(net, linkFrom(board, end, [own])),
    ...lines.map((line) => `remove_copper {net: "${line}"}`),
  ].join(", ");
  const drawn = [net, ...lines].map((each) => `"${each}"`).join(", ");
  return {
    text: `${ledRound(board, end, own, length)}: join them directly, before the other lines.`,
    call: `pcb_edit with ${removed}, route_step {nets: [${drawn}], first: ["${from}", "${to}"]}, cleanup {net: "${net}"}, in this order`,
  };
}

export function ledRound(board: BoardFile, end: BoardPad, own: BoardPad, length: number): string {
  const lines = linesBetween(board, end, own);
  const round = lines.length > 0 ? `, round ${lines.join(", ")}` : "";
  return `${own.part.reference} is ${tenths(padGap(board)(end, own))} from ${padName(end)}, but the tracks of ${own.net} between them are ${tenths(length)} long${round}`;
}

/** The other nets, but for grounds, whose tracks cross the straight way between two pads on the second one's side. */
export function linesBetween(board: BoardFile, from: BoardPad, to: BoardPad): string[] {
  const layer = sideLayer(to.part.side);
  const crosses = (points: readonly Point[]) =>
    points.slice(1).some((point, i) => segmentsCross(points[i]!, point, from.at, to.at));
  return sortedNames(
    [...copperByNet(board)].flatMap(([net, items]) =>
      net !== "" &&
      net !== to.net &&
      !isGround(net) &&
      items.some(({ layers, points }) => layers[0] === layer && crosses(points))
        ? net
        : [],
    ),
  );
}
