// Tells of converters that measure their output elsewhere (LW-601): a feedback pin or its divider that
// hangs on the rail beside a load regulates what the tracks and the load leave there. The router's answer
// tells the same of what it drew.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import { pours } from "@gavrovesk/kicad/zones";
import type { Advice } from "@gavrovesk/protocol/advice";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { padCurrents, type RowOf } from "../../padvias.js";
import { isFeedback, tapsOn } from "../../taps.js";
import { type BoardPad, padName, padsByNet } from "../survey.js";
import type { Verdicts } from "../verdicts.js";
import { removing } from "../words.js";
import type { Routed } from "./nets.js";

/**
 * The way may be so many times as long as they lie apart, and so many mm: it leads round the
 * chip, and off its switch node.
 */
const ROUND = 2;
const ASIDE = 5;

export function sensed(out: Verdicts, { board, nets, rows }: Routed) {
  const names = nets.map(({ name }) => name);
  for (const { net, pad, at, text, call } of sensedFar(board, names, (each) => rows.get(each)))
    out.hit("LW-601", net, text, { about: `sensed by ${pad}`, at, call });
}

interface Sensed extends Advice {
  net: string;
  pad: string;
  at: Point;
}

/** The pads that measure these nets far along the tracks from their converters' outputs. A poured one has no ways. */
export function sensedFar(board: BoardFile, nets: readonly string[], rowOf: RowOf): Sensed[] {
  const measured = nets.filter((net) => padsByNet(board).has(net));
  const taps = tapsOn(board, measured, (net) => rowOf(net)?.kind ?? null, padCurrents(board, rowOf));
  const poured = new Set(pours(board).map(({ net }) => net));
  return measured.flatMap((net) => {
    const pads = padsByNet(board).get(net)!;
    // Others measure a current, across a shunt.
    const isVoltage = (pad: BoardPad) => !isIc(pad.part.reference) || isFeedback(pad);
    const sensing = poured.has(net) ? [] : pads.filter((pad) => taps.get(padName(pad))?.length && isVoltage(pad));
    if (sensing.length === 0) return [];
    const wayOf = trackWays(board, net);
    return sensing.flatMap((pad): Sensed[] => {
      const name = padName(pad);
      const ways = pads.flatMap((other) => {
        const length = padName(other) === name ? null : wayOf(name, padName(other));
        return length === null ? [] : { to: padName(other), length, apart: distance(pad.at, other.at) };
      });
      const outputs = ways.filter(({ to }) => taps.get(name)!.includes(to) && !taps.has(to));
      const way = greatest(outputs, ({ length }) => -length);
      const near = greatest(outputs, ({ apart }) => -apart);
      if (!way || !near || way.length <= ROUND * near.apart + ASIDE) return [];
      const next = greatest(ways, ({ length }) => -length)!;
      return [
        {
          ...{ net, pad: name, at: pad.at },
          text: `${name}, by which a converter measures ${net}, hangs on ${next.to}, ${Math.round(way.length)} mm of track from the output at ${way.to}, which is ${Math.round(way.apart)} mm off: it regulates what the loads leave there. Join it at the output by a track of its own.`,
          call: `pcb_edit with ${removing(net, [name, next.to])}, route_step {nets: ["${net}"], first: ["${near.to}", "${name}"]}, in this order`,
        },
      ];
    });
  });
}
