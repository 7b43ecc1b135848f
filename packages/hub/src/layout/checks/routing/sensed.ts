// Tells of converters that measure their output elsewhere (LW-601): a feedback pin or its divider that
// hangs on the rail beside a load regulates what the tracks and the load leave there. One with tracks of its own that
// lead far round only picks up noise. The router's answer tells the same of what it drew.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { piecesBetween } from "@gavrovesk/kicad/netpath";
import { copperItems } from "@gavrovesk/kicad/route";
import { pours } from "@gavrovesk/kicad/zones";
import type { Advice } from "@gavrovesk/protocol/advice";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { padCurrents, type RowOf } from "../../padvias.js";
import { isCap, toldOf } from "../../roles/parts.js";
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
  for (const { net, pad, at, text, call, severity } of sensedFar(board, names, (each) => rows.get(each)))
    out.hit("LW-601", net, text, { about: `sensed by ${pad}`, at, call, ...(severity && { severity }) });
}

interface Sensed extends Advice {
  net: string;
  pad: string;
  at: Point;
  severity?: "info";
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
    const wayOf = piecesBetween(board, net, copperItems(board));
    const loads = pads.filter((pad) => !taps.has(padName(pad)) && !isCap(toldOf(pad.part))).map(padName);
    return sensing.flatMap((pad): Sensed[] => {
      const name = padName(pad);
      const ways = pads.flatMap((other) => {
        const pieces = padName(other) === name ? null : wayOf(name, padName(other));
        const length = sum((pieces ?? []).map((piece) => piece.length));
        return pieces ? { to: padName(other), pieces, length, apart: distance(pad.at, other.at) } : [];
      });
      const outputs = ways.filter(({ to }) => taps.get(name)!.includes(to) && !taps.has(to));
      const way = greatest(outputs, ({ length }) => -length);
      const near = greatest(outputs, ({ apart }) => -apart);
      if (!way || !near || way.length <= ROUND * near.apart + ASIDE) return [];
      const next = greatest(ways, ({ length }) => -length)!;
      const [long, off] = [way.length, way.apart].map(Math.round);
      const isShared = loads.some((load) => wayOf(way.to, load)?.some((piece) => way.pieces.includes(piece)));
      const found = isShared
        ? `hangs on ${next.to}, ${long} mm of track from the output at ${way.to}, which is ${off} mm off: it regulates what the loads leave there. Join it at the output by a track of its own.`
        : `has tracks of its own to the output at ${way.to}, but ${long} mm of them for ${off}: so long a line picks up noise. Draw a shorter one by hand, or before the other lines.`;
      return [
        {
          ...{ net, pad: name, at: pad.at },
          text: `${name}, by which a converter measures ${net}, ${found}`,
          // Drawn anew, one that goes round others' lines comes back as it was.
          ...(!isShared && { severity: "info" as const }),
          call: isShared
            ? `pcb_edit with ${removing(net, [name, next.to])}, route_step {nets: ["${net}"], first: ["${near.to}", "${name}"]}, in this order`
            : undefined,
        },
      ];
    });
  });
}
