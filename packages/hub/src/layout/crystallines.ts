// The lines of crystals, which tracks on the next layer go round.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import type { QuietLines, RoutedConnection } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { segmentsCross } from "@gavrovesk/protocol/point";
import type { CopperSettings } from "../design/copper/types.js";
import { copperOf, lengthWhere } from "./checks/routing/nets.js";
import { planesOf, referenceLayers } from "./checks/routing/planes.js";
import { padsByNet } from "./checks/survey.js";
import { isCrystal } from "./classify/names.js";
import { isRes, toldOf } from "./roles/parts.js";

/** Null where there are none. A line goes on behind a resistor in it. */
export function crystalLines(board: BoardFile, { geometry }: Pick<CopperSettings, "geometry">): QuietLines | null {
  const kindOf = (net: string) => geometry(net).kind;
  const isLine = (net: string | undefined): net is string => net !== undefined && kindOf(net) === "clock";
  const crystals = board.footprints().filter(({ reference }) => isCrystal(reference));
  const lines = new Set(crystals.flatMap(({ pads }) => pads.flatMap(({ net }) => (isLine(net) ? net : []))));
  // Nets that are met on the way are walked too.
  for (const line of lines)
    for (const { part } of padsByNet(board).get(line) ?? [])
      if (part.pads.length === 2 && isRes(toldOf(part)))
        for (const { net } of part.pads) if (isLine(net)) lines.add(net);
  if (lines.size === 0) return null;
  const also = board.netNames().filter((net) => isGround(net) || kindOf(net) === "ground");
  const layers = copperLayers(board.layers.copper);
  return { nets: [...lines], also, next: new Map(layers.map((layer) => [layer, referenceLayers(layers, layer)])) };
}

/** Tells which others a way crosses on the next layer where one of the two is such a line. */
export function acrossCrystalLines(
  board: BoardFile,
  settings: Pick<CopperSettings, "geometry">,
): (way: Pick<RoutedConnection, "net" | "path">) => string[] {
  const lines = crystalLines(board, settings);
  if (!lines) return () => [];
  const mayPass = (net: string | null) => net === null || lines.also.includes(net);
  const isLine = (net: string | null) => net !== null && lines.nets.includes(net);
  const tracks = copperItems(board).filter(({ kind, net }) => kind !== "via" && !mayPass(net));
  const ofLines = tracks.filter(({ net }) => isLine(net));
  return ({ net, path }) => {
    if (mayPass(net)) return [];
    const others = isLine(net) ? tracks.filter((track) => !isLine(track.net)) : ofLines;
    const legs = path.flatMap((leg) => ("via" in leg ? [] : leg));
    const met = others.filter(({ layers: [layer], points }) =>
      legs.some(
        (leg) =>
          lines.next.get(leg.layer)?.includes(layer!) &&
          leg.points.slice(1).some((to, i) => segmentsCross(leg.points[i]!, to, points[0]!, points.at(-1)!)),
      ),
    );
    return sortedNames(unique(met.map((track) => track.net!)));
  };
}

/** In mm, how much of each such line has lost the ground next to it from one board to another. */
export function groundLost(
  before: BoardFile,
  after: BoardFile,
  settings: Pick<CopperSettings, "geometry">,
): ReadonlyMap<string, number> {
  const lines = crystalLines(after, settings);
  const bareOn = (board: BoardFile) => {
    const groundOn = planesOf(board, isGround);
    return (net: string) =>
      sum(
        copperOf(board, net).segs.map((seg) => {
          const next = lines!.next.get(seg.layer) ?? [];
          return lengthWhere(seg, (at) => !next.some((layer) => groundOn(layer)?.holds(at)));
        }),
      );
  };
  const [was, is] = [before, after].map(bareOn) as [(net: string) => number, (net: string) => number];
  return new Map(lines?.nets.map((net) => [net, is(net) - was(net)]));
}
