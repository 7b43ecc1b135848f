// Tells what a step's ways cost: those of its own nets may cut planes. Others that made room are as whole as
// before, but may have longer tracks, or more of them in planes, or have lost a short way between neighbouring
// pads that somebody asked for.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { trackWays } from "@gavrovesk/kicad/netpath";
import type { CopperItem } from "@gavrovesk/kicad/route";
import { LONG_CUT, type RoutedConnection, type RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, lineLength } from "@gavrovesk/protocol/point";
import { firstFew } from "@gavrovesk/protocol/text";
import { givingOn, joining } from "../../layout/checks/routing/farfed.js";
import { lengthInPlane } from "../../layout/checks/routing/planes.js";
import { type BoardPad, copperByNet, padName, padsByNet } from "../../layout/checks/survey.js";
import { loadsOn, type RowOf } from "../../layout/padvias.js";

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
    const told = (where: string, lengthOf: (board: BoardFile, item: CopperItem) => number) => {
      const [was, is] = [before, after].map((board) => {
        const own = (copperByNet(board).get(net) ?? []).filter(({ kind }) => kind !== "via");
        return sum(own.map((item) => lengthOf(board, item)));
      }) as [number, number];
      return is > was + MORE ? `${where}${Math.round(was)} → ${Math.round(is)} mm` : [];
    };
    const planes = [...dear.keys()].map((plane) =>
      told(`in the plane on ${plane} `, (board, { layers, points }) =>
        layers[0] === plane ? lengthInPlane(board, plane, points) : 0,
      ),
    );
    const all = [told("", (_, { points }) => lineLength(points)), ...planes].flat();
    return all.length > 0 ? `${net} ${all.join(", ")}` : [];
  });
  const paid = more.length > 0 ? ` Longer now: ${more.join("; ")}.` : "";
  return `Tracks of ${moved.join(", ")} made room and were drawn again.${paid}`;
}

/** Tells which of the step's nets do so; null for none, and where there is no layer but for planes. */
export function cutNote(
  board: BoardFile,
  routed: readonly Pick<RoutedConnection, "net" | "path">[],
  { nets, layers, dear = new Map() }: Pick<RouteStepSpec, "nets" | "layers" | "dear">,
): string | null {
  if (layers.every((layer) => dear.has(layer))) return null;
  const cuts = nets.flatMap((net) => {
    const legs = routed.flatMap((route) => (route.net === net ? route.path : []));
    return [...dear.keys()].flatMap((plane) => {
      const length = sum(
        legs.map((leg) => ("via" in leg || leg.layer !== plane ? 0 : lengthInPlane(board, plane, leg.points))),
      );
      return length >= LONG_CUT ? { text: `${net} ${Math.round(length)} mm on ${plane}`, length } : [];
    });
  });
  if (cuts.length === 0) return null;
  const texts = cuts.sort((one, other) => other.length - one.length).map(({ text }) => text);
  return `These cut planes over a long way, as no better one was found: ${firstFew(texts, SHOWN, "; ")}.`;
}

/**
 * Tells which ways between pads of some nets are longer than they were: from each pad to the nearest ones, and from a
 * chip's supply pins to where their current comes from, and to their capacitors, however far off these are. Of nets that
 * are `drawn` again since somebody asked for it only the latter. What has moved since is no longer joined as it was.
 */
export function longerNote(
  before: BoardFile,
  after: BoardFile,
  nets: readonly string[],
  rowOf: RowOf,
  drawn: readonly string[] = [],
): string | null {
  const standing = new Set([...padsByNet(after).values()].flat().map(placeOf));
  const ways = unique([...nets, ...drawn]).flatMap((net) => {
    const pads = (padsByNet(before).get(net) ?? []).filter((pad) => standing.has(placeOf(pad)));
    const beside = nets.includes(net) ? besideEach(pads) : [];
    const pins = isGround(net) ? [] : among(loadsOn(before, net).flat(), pads);
    // A large ground has a hundred thousand tracks to read.
    if (beside.length + pins.length === 0) return [];
    const giving = pins.length > 0 ? Object.values(givingOn(before, net, rowOf)) : [];
    const [was, is] = [before, after].map((board): WayOf => {
      const lengthOf = trackWays(board, net, copperByNet(board).get(net));
      return (from, to) => lengthOf(padName(from), padName(to)) ?? Number.POSITIVE_INFINITY;
    }) as [WayOf, WayOf];
    const all = [
      ...beside.map((ends): Way => ({ ends, had: was(...ends), has: is(...ends) })),
      ...giving.flatMap((some) => feeding(pins, among(some, pads), was, is)),
    ];
    return all.flatMap(({ ends, had, has }) => {
      if (!Number.isFinite(has) || has <= LONGER * had + ROUND) return [];
      const between = ends.map(padName).sort().join(" – ");
      return { text: `${net} ${between} ${Math.round(had)} → ${Math.round(has)} mm`, by: has - had, ends };
    });
  });
  const [worst] = ways.sort((one, other) => other.by - one.by);
  if (!worst) return null;
  const texts = unique(ways.map(({ text }) => text));
  return `Longer now between pads of these: ${firstFew(texts, SHOWN, "; ")}. Where one has to be short, join it anew, as here the first: ${joining(after, ...worst.ends)}.`;
}

/** In mm; infinite where no tracks lead there. */
type WayOf = (from: BoardPad, to: BoardPad) => number;

interface Way {
  ends: readonly [BoardPad, BoardPad];
  had: number;
  has: number;
}

const placeOf = (pad: BoardPad): string => [padName(pad), ...pad.at.map((mm) => mm.toFixed(3))].join(" ");

const among = (some: readonly BoardPad[], pads: readonly BoardPad[]) => some.filter((pad) => pads.includes(pad));

/** Of each pin the way to the pad that gave it its current, and the shortest one to any such pad now. */
const feeding = (pins: readonly BoardPad[], giving: readonly BoardPad[], was: WayOf, is: WayOf): Way[] =>
  pins.flatMap((pin) => {
    const others = giving.filter(({ part }) => part !== pin.part);
    const from = greatest(others, (each) => -was(each, pin));
    const has = Math.min(...others.map((each) => is(each, pin)));
    return from ? { ends: [from, pin] as const, had: was(from, pin), has } : [];
  });

/** Each pad with those that stand nearest to it. */
const besideEach = (pads: readonly BoardPad[]): [BoardPad, BoardPad][] =>
  pads.flatMap((pad) =>
    pads
      .filter((other) => padName(other) !== padName(pad))
      .sort((one, other) => distance(one.at, pad.at) - distance(other.at, pad.at))
      .slice(0, NEAREST)
      .map((other): [BoardPad, BoardPad] => [pad, other]),
  );
