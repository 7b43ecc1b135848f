// Which chips get their supply by a long way round. The router joins a net's nearest pads first, so that a far load may hang
// behind all the others, though its regulator is near.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { CopperSettings } from "../design/copper/types.js";
import { CARRYING } from "./blocks/block.js";
import { type BoardPad, padsByNet } from "./checks/survey.js";
import { isOutput } from "./taps.js";

/** Such a way is so many times as long as the straight one, and so much longer, in mm. */
const ROUND = 2;
const LONGER = 25;

/** Tells of the longest such way on each of some nets; null for none. */
export function feedsNote(
  board: BoardFile,
  nets: readonly string[],
  { geometry }: Pick<CopperSettings, "geometry">,
): string | null {
  const kindOf = (net: string) => geometry(net).kind;
  const name = ({ part, number }: BoardPad) => `${part.reference}.${number}`;
  const far = nets.flatMap((net) => {
    if (!CARRYING.includes(kindOf(net) ?? "signal")) return [];
    const pads = padsByNet(board).get(net) ?? [];
    const source = pads.find(({ part, pintype }) => pintype === "power_out" || isOutput(part, kindOf));
    if (!source) return [];
    const wayTo = trackWays(board, net);
    const loads = pads.flatMap((pad) => {
      if (!isIc(pad.part.reference) || pad.pintype !== "power_in" || pad.part === source.part) return [];
      const [way, straight] = [wayTo(name(source), name(pad)) ?? 0, distance(source.at, pad.at)];
      return way > ROUND * straight && way > straight + LONGER ? { pad: name(pad), way, straight } : [];
    });
    const worst = greatest(loads, ({ way }) => way);
    return worst ? { net, from: name(source), ...worst } : [];
  });
  if (far.length === 0) return null;
  const ways = far.map(
    ({ net, from, pad, way, straight }) =>
      `${pad} gets ${net} by ${Math.round(way)} mm of track, though ${from} is ${Math.round(straight)} mm away`,
  );
  return `The nearest pads are joined first, so that some loads hang behind others: ${ways.join("; ")}. Where that is too far for a load’s current, remove the net’s copper, lead a track of your own to it first, and call route_step again.`;
}
