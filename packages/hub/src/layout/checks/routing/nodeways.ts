// Tells of switch nodes that are led far round, or over another layer, to a converter's coil, diode or bootstrap
// capacitor (LW-601). The router's answer tells the same of what it drew: the placement check measures from pad to pad,
// and whatever stands between the pads makes the track as long as it likes.

import { type BoardFile, expandLayers, isCopper, sideLayer } from "@gavrovesk/kicad/board";
import { piecesBetween } from "@gavrovesk/kicad/netpath";
import { pours } from "@gavrovesk/kicad/zones";
import type { Advice } from "@gavrovesk/protocol/advice";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import type { RowOf } from "../../padvias.js";
import { copperByNet, padName, padsByNet } from "../survey.js";
import type { Verdicts } from "../verdicts.js";
import { tenths } from "../words.js";
import type { Routed } from "./nets.js";
import { isHotRound, padGap } from "./smoothed.js";

export function nodeWays(out: Verdicts, { board, nets, rows }: Routed) {
  const names = nets.map(({ name }) => name);
  for (const { net, pad, at, text, call } of nodesLedFar(board, names, (each) => rows.get(each)))
    out.hit("LW-601", net, text, { about: `switch node to ${pad}`, at, call });
}

interface LedFar extends Advice {
  net: string;
  pad: string;
  at: Point;
}

/** A pour joins the pads by itself, and where a part is on the other side, or goes through the board, layers change. */
export function nodesLedFar(board: BoardFile, nets: readonly string[], rowOf: RowOf): LedFar[] {
  const poured = new Set(pours(board).map(({ net }) => net));
  const gap = padGap(board);
  return nets.flatMap((net) => {
    if (rowOf(net)?.kind !== "switching" || poured.has(net)) return [];
    const pads = padsByNet(board).get(net) ?? [];
    const switches = pads.filter(({ part }) => isIc(part.reference) || prefixOf(part.reference) === "Q");
    if (switches.length === 0) return [];
    const piecesOf = piecesBetween(board, net, copperByNet(board).get(net) ?? []);
    return pads.flatMap((to): LedFar[] => {
      if (!["C", "D", "L"].includes(prefixOf(to.part.reference))) return [];
      const from = greatest(switches, (pad) => -gap(pad, to))!;
      const pieces = piecesOf(padName(from), padName(to));
      if (!pieces) return [];
      const told = { net, pad: padName(to), at: to.at };
      const [apart, length] = [gap(from, to), sum(pieces.map((piece) => piece.length))];
      const ref = to.part.reference;
      const ends = `${padName(from)} to ${padName(to)}`;
      if (isHotRound(length, apart)) {
        const found = `The switch node ${net} has ${tenths(length)} of track from ${ends}, which are ${tenths(apart)} apart, and radiates by all of it`;
        return [
          {
            ...told,
            text: `${found}: move ${ref} to where nothing bars its way to that pin, and draw it again.`,
            call: `pcb_edit with remove_copper {net: "${net}"}, place_near {ref: "${ref}", anchor: "${padName(from)}", side, tracks: "remove"}, route_step {nets: ["${net}"]}, in this order`,
          },
        ];
      }
      const own = sideLayer(to.part.side);
      const off = pieces.filter(({ layer }) => layer !== own);
      const isReached = [from, to].every(({ layers }) => expandLayers(layers).filter(isCopper).join() === own);
      if (off.length === 0 || !isReached) return [];
      const layers = unique(off.map(({ layer }) => layer)).join(" and ");
      return [
        {
          ...told,
          text: `The switch node ${net} changes the layer from ${ends}, with ${tenths(sum(off.map((piece) => piece.length)))} on ${layers}, where it couples into a plane and what runs there: move what stands between the two, and draw it on ${own} alone.`,
          call: `pcb_edit with remove_copper {net: "${net}"}, route_step {nets: ["${net}"], layers: ["${own}"]}, in this order, whose answer names what is in the way`,
        },
      ];
    });
  });
}
