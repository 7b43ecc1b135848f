// How thin a track of a net with a heavy current may be: a branch of it to an indicator, a divider or a small converter
// is as wide as LW-601 wants it for what can flow there. Where nobody knows that, the class's width holds.

import { type BoardFile, segmentDistance } from "@gavrovesk/kicad/board";
import { islandsOf, itemsByNet, type NetItem, type PadItem, touch } from "@gavrovesk/kicad/connectivity";
import { type NetSize, refOf } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { greatest, groupBy, sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { BoardPlan } from "../../boardplan.js";
import { CARRYING, widthForKind } from "../../ipc.js";
import { padName, padsByNet } from "../survey.js";
import { figure, mm } from "../words.js";
import { isNarrow, terminalsOf, unknownBehind } from "./current.js";
import { padsIn, type Terminals } from "./flow.js";
import { type Routed, routedOf } from "./nets.js";
import { widthsFor } from "./sizes.js";

/** A track that was asked for thinner than its class. */
export interface Branch {
  net: string;
  width: number;
  /** Whether it leads to what takes next to nothing: then it may be thin unless something else hangs there, too. */
  isTap?: boolean;
  segments: readonly { layer: string; from: Point; to: Point; width: number }[];
}

/**
 * Why a track is too thin for what can flow through it, on the board with all that an edit has drawn; null where it may
 * be so thin.
 */
export function branchFault(
  board: BoardFile,
  layout: BoardPlan,
  { net, width, isTap = false, segments }: Branch,
): string | null {
  const routed = routedOf({ board, layout, nets: new Set([net]), deltaT: layout.settings.deltaT });
  const [own] = routed.nets;
  // It may be gone again.
  if (!own) return null;
  const all = own.row?.current;
  if (!all && isTap) return null;
  if (!all)
    return `How much ${net} carries is not recorded: with its current (layout_edit class), a branch may be thinner.`;
  // By the ground comes back what every part takes, and by whichever way.
  if (isGround(net)) return "";
  const items = itemsByNet(board, new Set([net])).get(net) ?? [];
  const isOwn = trackTest(segments);
  const track = items.filter(isOwn);
  if (track.length === 0) return null;
  const sides = islandsOf(items.filter((item) => !track.includes(item)))
    .filter((side) => side.some((item) => track.some((piece) => touch(piece, item))))
    .map(padsIn);
  const isOpen = sides.filter((pads) => pads.length > 0).length < 2;
  if (isOpen && isTap) return null;
  if (isOpen)
    return "What flows there is known once it leads to a pad that nothing else joins: draw the whole branch in one call.";
  const terminals = terminalsOf(routed, net, all);
  const amps = mostBetween(sides, mostAt(routed, net, terminals, all), all);
  if (amps >= all - 1e-9) {
    const fed = sides.filter((pads) => !pads.some(({ id }) => terminals.sources.some((source) => source.has(id))));
    const isUnknown = fed.flat().some(({ id }) => !terminals.limits.has(id));
    return isUnknown
      ? unknownBehind(routed, own, isOwn, "until that is, the class’s width holds")
      : `All of its ${figure(all)} A may flow there.`;
  }
  const needed = widthsFor(routed, own.row!);
  // Before a narrow pad it may be less.
  const whole = segments.filter((segment) => segment.width >= width - SAME);
  const missed = whole.flatMap(({ layer }) => {
    const least = needed(layer, amps, routed.deltaT);
    return isNarrow(width, least) ? { layer, least } : [];
  });
  const worst = greatest(missed, ({ least }) => least);
  return worst
    ? `Up to ${figure(amps, 3)} A may flow there, which take ${mm(Math.ceil(worst.least * 20) / 20)} on ${worst.layer}.`
    : null;
}

/** Such steps a branch's current is rounded up to, in A. */
const STEPS = [0.25, 0.5, 1, 1.5, 2, 3, 4, 5, 7, 10, 15, 20, 30];

/**
 * By net, what can flow through its pads, and how wide the router draws its branches for that on some layers; nothing of
 * those of which nobody knows. None is as thin as `floor`: what is as narrow as a signal's track only leads to taps.
 */
export function branchesOn(
  board: BoardFile,
  layout: BoardPlan,
  nets: readonly string[],
  layers: readonly string[],
  floor: number,
): ReadonlyMap<string, NonNullable<NetSize["branches"]>> {
  const { deltaT } = layout.settings;
  const rows = layout.classes.filter(
    ({ kind, current, width }) => current && CARRYING.includes(kind) && (width ?? 0) > floor,
  );
  const heavy = rows.flatMap((row) =>
    row.nets.flatMap((net) => (nets.includes(net) && !isGround(net) ? { net, row } : [])),
  );
  if (heavy.length === 0) return new Map();
  const routed = routedOf({ board, layout, nets: new Set(heavy.map(({ net }) => net)), deltaT });
  return new Map(
    heavy.map(({ net, row }) => {
      const all = row.current!;
      const ampsOf = mostAt(routed, net, terminalsOf(routed, net, all), all);
      const needed = widthsFor(routed, row);
      const widths = STEPS.filter((amps) => amps < all).map((amps) => {
        const most = Math.max(
          widthForKind(row.kind, amps, deltaT, floor),
          ...layers.map((on) => needed(on, amps, deltaT)),
        );
        return { amps, width: round3(Math.ceil(most * 20 - 1e-6) / 20) };
      });
      const pads = (padsByNet(board).get(net) ?? []).map(padName);
      return [net, { amps: new Map(pads.map((pad) => [pad, ampsOf(pad)])), widths }];
    }),
  );
}

/**
 * What can flow between the sides of a track, in A: no more than all but one of them take or give. All of a part's
 * current may flow by any of its pads, as the others may not be joined yet.
 */
function mostBetween(sides: readonly (readonly PadItem[])[], ampsOf: (pad: string) => number, all: number): number {
  const taken = sides.map((side) => {
    const byPart = groupBy(side, ({ id }) => refOf(id));
    return sum([...byPart.values()].map((pads) => Math.max(...pads.map(({ id }) => ampsOf(id)))));
  });
  return Math.min(all, sum(taken) - Math.max(...taken));
}

/** What can flow through each pad of a net, with what nobody knows which part takes. */
function mostAt({ board }: Routed, net: string, { limits, shared }: Terminals, all: number): (pad: string) => number {
  const own = (pad: string) =>
    Math.min(all, (limits.get(pad) ?? all) + sum(shared.map(({ pads, amps }) => (pads.includes(pad) ? amps : 0))));
  const byPart = groupBy((padsByNet(board).get(net) ?? []).map(padName), refOf);
  const ofPart = new Map([...byPart].map(([ref, pads]) => [ref, Math.min(all, sum(pads.map(own)))]));
  return (pad) => (own(pad) > 0 ? ofPart.get(refOf(pad))! : 0);
}

/** Tells the tracks that lie where some segments were drawn: a later operation may have merged or cut them. */
function trackTest(segments: Branch["segments"]): (item: NetItem) => boolean {
  const isOn = (at: Point, from: Point, to: Point) => segmentDistance(at, from, to) < SAME;
  return (item) => {
    if (item.kind !== "track") return false;
    const [a, b] = [item.points[0]!, item.points.at(-1)!];
    return segments.some(({ layer, from, to, width }) => {
      if (!item.layers.has(layer) || Math.abs(item.width - width) > SAME) return false;
      return (isOn(a, from, to) && isOn(b, from, to)) || (isOn(from, a, b) && isOn(to, a, b));
    });
  };
}

/** In mm. */
const SAME = 1e-3;
