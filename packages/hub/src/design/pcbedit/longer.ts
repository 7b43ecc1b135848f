// Tells which ways between neighbouring pads of some nets are much longer than they were: what makes room for another net may
// lose a short way that somebody asked for, and its net is as whole as before.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import { copperItems, padsOf } from "@gavrovesk/kicad/route";
import { distance } from "@gavrovesk/protocol/point";
import { firstFew } from "@gavrovesk/protocol/text";

/** So many times as long, and so many mm, a way may be before it is told. */
export const LONGER = 1.5;
export const ROUND = 5;
/** To how many of the pads nearest to it each pad's ways are compared. */
const NEAREST = 3;
const SHOWN = 6;

export function longerNote(before: BoardFile, after: BoardFile, nets: readonly string[]): string | null {
  const [had, has] = [copperItems(before), copperItems(after)];
  const ways = nets.flatMap((net) => {
    const pads = padsOf(before).filter((pad) => pad.net === net);
    const [was, is] = [trackWays(before, net, had), trackWays(after, net, has)];
    const pairs = new Map<string, [string, string]>();
    for (const pad of pads) {
      const near = pads
        .filter((other) => other !== pad)
        .sort((one, other) => distance(one.at, pad.at) - distance(other.at, pad.at));
      for (const other of near.slice(0, NEAREST)) {
        const ends = [pad, other].map(({ ref, number }) => `${ref}.${number}`).sort() as [string, string];
        if (ends[0] !== ends[1]) pairs.set(ends.join(" "), ends);
      }
    }
    return [...pairs.values()].flatMap((ends) => {
      const [then, now] = [was(...ends), is(...ends)];
      const isLonger = then !== null && now !== null && now > LONGER * then + ROUND;
      return isLonger
        ? { text: `${net} ${ends.join(" – ")} ${Math.round(then)} → ${Math.round(now)} mm`, by: now - then }
        : [];
    });
  });
  if (ways.length === 0) return null;
  const texts = ways.sort((one, other) => other.by - one.by).map(({ text }) => text);
  return `Longer now between pads of these: ${firstFew(texts, SHOWN, "; ")}. Where one has to be short, draw it again alone: remove_copper {net, between: [pad, pad]}, route_step {nets: [net], first: [pad, pad]}.`;
}
