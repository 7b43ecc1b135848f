// Tells what a step's ways cost: those of its own nets may cut planes. Others that made room are as whole as
// before, but may have longer tracks, or more of them in planes, or have lost a short way between neighbouring
// pads that somebody asked for.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import { copperItems, padsOf } from "@gavrovesk/kicad/route";
import { lengthOn, type RoutedConnection, type RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { sum } from "@gavrovesk/protocol/lists";
import { distance, lineLength } from "@gavrovesk/protocol/point";
import { firstFew } from "@gavrovesk/protocol/text";
import { copperByNet } from "../../layout/checks/survey.js";

/** So many times as long, and so many mm, a way may be before it is told. */
export const LONGER = 1.5;
export const ROUND = 5;
/** To how many of the pads nearest to it each pad's ways are compared. */
const NEAREST = 3;
const SHOWN = 6;

/** So much more track is told, in mm. */
const MORE = 2;

/** Says of which nets tracks made room, and for those that a step didn't name how much more track they have since. */
export function roomNote(
  before: BoardFile,
  after: BoardFile,
  moved: readonly string[],
  { nets, dear = new Map() }: Pick<RouteStepSpec, "nets" | "dear">,
): string {
  const more = moved.flatMap((net) => {
    if (nets.includes(net)) return [];
    const told = (where: string, isOn: (layer: string) => boolean) => {
      const [was, is] = [before, after].map((board) => {
        const own = (copperByNet(board).get(net) ?? []).filter(
          ({ kind, layers }) => kind !== "via" && isOn(layers[0]!),
        );
        return sum(own.map(({ points }) => lineLength(points)));
      }) as [number, number];
      return is > was + MORE ? `${where}${Math.round(was)} → ${Math.round(is)} mm` : [];
    };
    const planes = [...dear.keys()].map((plane) => told(`in the plane on ${plane} `, (layer) => layer === plane));
    const all = [told("", () => true), ...planes].flat();
    return all.length > 0 ? `${net} ${all.join(", ")}` : [];
  });
  const paid = more.length > 0 ? ` Longer now: ${more.join("; ")}.` : "";
  return `Tracks of ${moved.join(", ")} made room and were drawn again.${paid}`;
}

/** From so much track in a plane on, a net cuts it over a long way, in mm. */
const LONG_CUT = 15;

/** Tells which of the step's nets do so; null for none, and where there is no layer but for planes. */
export function cutNote(
  routed: readonly Pick<RoutedConnection, "net" | "path">[],
  { nets, layers, dear = new Map() }: Pick<RouteStepSpec, "nets" | "layers" | "dear">,
): string | null {
  if (layers.every((layer) => dear.has(layer))) return null;
  const cuts = nets.flatMap((net) => {
    const own = routed.filter((route) => route.net === net);
    return [...dear.keys()].flatMap((plane) => {
      const length = sum(own.map((route) => lengthOn(route, (layer) => layer === plane)));
      return length >= LONG_CUT ? { text: `${net} ${Math.round(length)} mm on ${plane}`, length } : [];
    });
  });
  if (cuts.length === 0) return null;
  const texts = cuts.sort((one, other) => other.length - one.length).map(({ text }) => text);
  return `These cut planes over a long way, as no better one was found: ${firstFew(texts, SHOWN, "; ")}.`;
}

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
