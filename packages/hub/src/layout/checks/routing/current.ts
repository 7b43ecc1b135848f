// Whether tracks (LW-601) and vias (LW-608) carry their class's current.

import type { BoardFile } from "@gavrovesk/kicad/board";
import {
  islandsOf,
  isPour,
  itemsByNet,
  type NetItem,
  type PadItem,
  type TrackItem,
  touch,
} from "@gavrovesk/kicad/connectivity";
import { SpatialIndex } from "@gavrovesk/kicad/spatial";
import { refOf } from "@gavrovesk/kicad/steproute";
import { throughPads } from "@gavrovesk/kicad/steproute/open";
import { isGround, lastSegment } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, lineLength, type Point } from "@gavrovesk/protocol/point";
import { PLATING } from "@gavrovesk/thermal/input";
import { COOL, MOST_PER_VIA, viaCurrent } from "../../ipc.js";
import { drivenReturns, isEnd, isOpenLink, padLimits, passedOnTo, switchedLoads } from "../../padvias.js";
import { leftToOthers, type Unaccounted, unaccounted } from "../../recorded.js";
import { rule } from "../../rules.js";
import { holding, isCoolNeck, type NeckPad } from "../../shortnecks.js";
import { type BoardPad, padName, padsByNet } from "../survey.js";
import { tellOnce, type Verdicts } from "../verdicts.js";
import { figure, mm, some, spot } from "../words.js";
import { currentsOf, drawsOn, limitsOn, returnsOn, sourcesOn, surelyFeeding } from "./feed.js";
import { flowsThrough, padsIn, type Terminals, type Through, throughAround, type WeakPlace } from "./flow.js";
import { padCopper } from "./lands.js";
import { neckTest, type Routed, type RoutedNet, runsOf, type Seg, type Via } from "./nets.js";
import { heightOf, STRONG, thicknessOn, widthsFor } from "./sizes.js";

/** A track of no length conducts no better than one of so many mm. */
const SHORTEST = 0.01;

export function widths(out: Verdicts, routed: Routed) {
  const { board, layout, nets, deltaT } = routed;
  const { converter } = rule("LW-601").params;
  for (const own of nets) {
    const net = withReturns(routed, own);
    const { name, row, pads } = net;
    const all = row?.current;
    if (!all) continue;
    const needed = widthsFor(routed, row);
    const isBelow = ({ width, layer }: Seg, amps: number, rise: number) => isNarrow(width, needed(layer, amps, rise));
    const isAnyBelow = (some: readonly Seg[]) =>
      some.some((seg) => isBelow(seg, all, COOL) || isBelow(seg, all, deltaT));
    if (!isAnyBelow(net.segs)) continue;
    // What runs on past a capacitor or a clamp has no neck there.
    const idle = [...limitsOn(routed, name)].flatMap(([pad, amps]) => (amps === 0 ? pad : []));
    const isNeck = neckTest(board, net, new Set(idle));
    const below = net.segs.filter((seg) => isAnyBelow([seg]));
    const cool = coolNecks(board, name, below, all);
    const segs = net.segs.filter((seg) => !isNeck(seg) && !cool.has(placeOf(seg.a, seg.b, seg.layer)));
    if (!isAnyBelow(segs)) continue;
    const flowOf = flowsIn(routed, net, coolWidths(routed, net));
    const carrying = segs.map((seg) => ({ ...seg, ...flowOf(seg) }));
    const narrow = carrying
      .filter((seg) => isBelow(seg, seg.sure, deltaT))
      .map((seg) => ({ ...seg, need: needed(seg.layer, seg.sure, deltaT), name: nearestPad(pads, [seg.a, seg.b]) }))
      .sort((one, other) => other.need / other.width - one.need / one.width);
    const warm = carrying.find((seg) => isBelow(seg, seg.sure, COOL));
    // Where it comes in by several at once, one of them gives as large a share as any.
    const { sources } = terminalsOf(routed, name, all);
    const anyway = weakAnyway(sources, carrying, (seg, amps) => isBelow(seg, amps, deltaT));
    // It may divide right at the part that it comes from: what flows in the wide tracks tells it, too.
    const bearing = carrying.filter(({ most }) => most > 0);
    const shared = sharedOn(routed, net).filter(({ amps }) => bearing.some((seg) => isBelow(seg, amps, deltaT)));
    const widest = Math.max(...net.segs.map(({ width }) => width));
    const anyFlow = shared.length > 0 ? flowsIn(routed, net, () => 2 * widest) : flowOf;
    const untold = shared.find(({ amps }) => segs.every((seg) => anyFlow(seg).most < amps));
    const unsure = greatest(
      carrying.filter((seg) => isBelow(seg, seg.most, deltaT)),
      ({ width, layer, most }) => needed(layer, most, deltaT) / width,
    );
    const once = onceFitted(routed, net);
    const text = ({ a, width, layer, sure }: (typeof carrying)[number], reason: string) =>
      `${name}: ${mm(width, 3)} on ${layer} at ${spot(a)} carries ${figure(sure, 3)} A${once}; ${reason}.`;
    if (narrow.length > 0) {
      const remark = row.kind === "switching" ? ` (or ${converter} mm per ampere on a converter path)` : "";
      tellOnce(
        out,
        layout,
        ["LW-601", name],
        narrow.map((seg) => ({ ...seg, at: seg.a, off: seg.need / seg.width })),
        ([worst]) => text(worst!, `IPC-2221 needs ${mm(worst!.need)} for a rise of ${deltaT} °C${remark}`),
        ([worst]) => ({ severity: "warning", missed: [worst!.width, worst!.need] }),
      );
    } else if (net !== own) {
      // Of a current that nobody recorded, only what surely flows is told.
    } else if (anyway) {
      const { a, width, layer } = anyway;
      const reason = `IPC-2221 needs ${mm(needed(layer, anyway.from?.[0] ?? all, deltaT))} for a rise of ${deltaT} °C`;
      const way = `whichever of ${some(partsOf(sources), SHOWN)} its ${figure(all)} A come in by, a track there is too narrow`;
      const text = `${name}: ${way}, such as ${mm(width, 3)} on ${layer} at ${spot(a)}: ${reason}.`;
      out.hit("LW-601", name, text, { names: ["anyway"], at: a });
    } else if (untold) {
      const { pads: ends, amps } = untold;
      const parts = sortedNames(ends.map(refOf));
      const { a, width, layer } = bearing.find((seg) => isBelow(seg, amps, deltaT))!;
      // Through one of them flows as much as through the others, or more.
      const isSure = segs.every((seg) => isBelow(seg, amps / parts.length, deltaT));
      const flow = `through which of ${some(parts, SHOWN)} ${figure(amps, 3)} of its ${figure(all)} A flow is not known`;
      const reason = `IPC-2221 needs ${mm(needed(layer, amps, deltaT))} for a rise of ${deltaT} °C`;
      out.hit(
        "LW-601",
        name,
        `${name}: ${flow}; ${mm(width, 3)} on ${layer} at ${spot(a)} may carry them, and ${reason}. If the parts take less, correct the current.`,
        { names: ["untold"], at: a, severity: isSure ? "warning" : "info" },
      );
    } else if (unsure) {
      const { a, width, layer } = unsure;
      const carried = ampsFor((amps) => !isBelow(unsure, amps, deltaT), all);
      const isPlace = (item: NetItem) => item.kind === "track" && keyOf(item) === placeOf(a, unsure.b, layer);
      const text = unknownBehind(
        routed,
        net,
        isPlace,
        `${mm(width, 3)} on ${layer} at ${spot(a)} can carry ${figure(carried)} A`,
      );
      out.hit("LW-601", name, text, { names: ["unsure"], at: a, severity: "info" });
    } else if (warm) {
      const reason = `the width for a rise of ${COOL} °C is ${mm(needed(warm.layer, warm.sure, COOL))}`;
      out.hit("LW-601", name, text(warm, reason), { names: ["warm"], at: warm.a, severity: "info" });
    }
  }
}

/** The places of those narrow pieces that make a short neck between a pad and wide copper. */
function coolNecks(board: BoardFile, net: string, narrow: readonly Seg[], amps: number): Set<string> {
  // Ground has thousands of both.
  const pads = new SpatialIndex<NeckPad>();
  for (const pad of padCopper(board).get(net) ?? []) pads.add(pad, pad.box, pad.layers);
  const necks = [...groupBy(narrow, ({ layer }) => layer)].flatMap(([layer, segs]) => {
    const isOnPad = (at: Point) => pads.near(at, 0, layer).some(holding(at));
    // What leaves a pad on its other side is a neck of its own.
    const runs = runsOf(segs).flatMap((run) => cutWhere(run, ({ a }) => isOnPad(a)));
    return runs.filter((run) => {
      const points = [run[0]!.a, ...run.map(({ b }) => b)];
      const width = Math.min(...run.map((seg) => seg.width));
      const own = [points[0]!, points.at(-1)!].flatMap((at) => pads.near(at, 0, layer));
      return isCoolNeck(board, { net, layer, points, width }, own, amps);
    });
  });
  return new Set(necks.flat().flatMap(({ a, b, layer }) => [placeOf(a, b, layer), placeOf(b, a, layer)]));
}

/** The pieces of a list, each of whose others begins with an item of that kind. */
function cutWhere<Item>(items: readonly Item[], isFirst: (item: Item) => boolean): Item[][] {
  const pieces: Item[][] = [];
  for (const item of items) {
    if (pieces.length === 0 || isFirst(item)) pieces.push([]);
    pieces.at(-1)!.push(item);
  }
  return pieces;
}

/**
 * A ground for which no current is recorded, with the most that one part surely returns by it. While it is not joined,
 * nobody knows by which tracks.
 */
function withReturns(routed: Routed, net: RoutedNet): RoutedNet {
  const { name, row } = net;
  if (!row || row.current || !isGround(name)) return net;
  const known = currentsOf(routed).filter((each) => each.net === name);
  const byPart = [...groupBy(known, ({ pad }) => refOf(pad)).values()].map((own) => sum(own.map(({ amps }) => amps)));
  const current = Math.max(0, ...byPart, ...returnsOn(routed, name).map(({ amps }) => amps));
  if (current < STRONG) return net;
  const pieces = islandsOf(itemsByNet(routed.board, new Set([name])).get(name) ?? []);
  return pieces.filter((piece) => padsIn(piece).length > 0).length === 1 ? { ...net, row: { ...row, current } } : net;
}

const SHOWN = 6;

type Sources = Terminals["sources"];

const partsOf = (sources: Sources): string[] =>
  sortedNames(unique(sources.flatMap((source) => [...source.keys()].map(refOf))));

/**
 * A place that is too weak if a supply comes in by the first of several terminals, where there is one for each of the
 * others, too: nobody knows by which it does, and yet that it is.
 */
function weakAnyway<Place extends Pick<Through, "sure" | "from">>(
  sources: Sources,
  places: readonly Place[],
  isWeak: (place: Place, amps: number) => boolean,
): Place | undefined {
  const weak = sources.map((_, i) =>
    places.find((place) => isWeak(place, (place.from?.[i] ?? place.sure) / sources.length)),
  );
  return sources.length > 1 && weak.every((place) => place) ? weak[0] : undefined;
}

/** What of a net's current flows through some of its parts, and nobody knows through which. */
const sharedOn = (routed: Routed, { name, row }: RoutedNet): readonly Unaccounted[] =>
  isGround(name)
    ? []
    : terminalsOf(routed, name, row!.current!).shared.filter(
        ({ pads, amps }) => amps >= STRONG && unique(pads.map(refOf)).length > 1,
      );

/** " once R7 is fitted", where nothing flows before, as a supply has no other way on. */
function onceFitted(routed: Routed, { name, row }: RoutedNet): string {
  if (isGround(name) || !row?.current) return "";
  const ways = terminalsOf(routed, name, row.current).shared.flatMap(({ pads }) => pads);
  const parts = (padsByNet(routed.board).get(name) ?? []).flatMap((pad) =>
    ways.includes(padName(pad)) ? pad.part : [],
  );
  if (parts.length === 0 || !parts.every(isOpenLink)) return "";
  const refs = sortedNames(unique(parts.map(({ reference }) => reference)));
  return ` once ${some(refs, SHOWN)} ${refs.length === 1 ? "is" : "are"} fitted`;
}

/** Says of which grounds nobody knows where most of their current comes in. */
export function unknownReturns(out: Verdicts, routed: Routed) {
  const told = routed.nets.flatMap(({ name, row }) => {
    if (!isGround(name) || !row?.current) return [];
    return terminalsOf(routed, name, row.current).shared.flatMap(({ pads, amps }) => {
      const parts = sortedNames(pads.map(refOf));
      if (amps < STRONG || parts.length < 2) return [];
      return `through which of ${some(parts, SHOWN)} ${figure(amps, 3)} A of ${name} flow`;
    });
  });
  if (told.length > 0)
    out.fact(
      "Not measured",
      `${told.join("; ")}: LW-601 and LW-608 tell it once the currents of their other nets are recorded`,
    );
}

/** Widths are told to 0.01 mm: nothing is narrow by less than that shows. */
export const isNarrow = (width: number, needed: number) => width <= needed - 0.005;

const placeOf = (a: Point, b: Point, layer: string) => [...a, ...b, layer].join(" ");

const keyOf = ({ points, layers }: TrackItem) => placeOf(points[0]!, points.at(-1)!, [...layers][0]!);

/** The most that still fits, in A. */
function ampsFor(fits: (amps: number) => boolean, all: number): number {
  let [low, high] = [0, all];
  for (let i = 0; i < 20; i++) {
    const middle = (low + high) / 2;
    if (fits(middle)) low = middle;
    else high = middle;
  }
  return low;
}

/** Says of a weak place what nobody knows of the parts behind it, and which current would tell. */
export function unknownBehind(
  routed: Routed,
  { name, row }: RoutedNet,
  isPlace: (item: NetItem) => boolean,
  carried: string,
): string {
  const { board, rows } = routed;
  const { limits, sources } = terminalsOf(routed, name, row!.current!);
  const items = itemsByNet(board, new Set([name])).get(name) ?? [];
  const place = items.filter(isPlace);
  const sides = islandsOf(items.filter((item) => !place.includes(item)))
    .filter((side) => place.some((own) => side.some((item) => touch(own, item))))
    .map(padsIn);
  const fed = sides.filter((pads) => !pads.some(({ id }) => sources.some((source) => source.has(id))));
  const behind = fed.flat().filter(({ id }) => !limits.has(id));
  const refs = sortedNames(unique(behind.map(({ id }) => refOf(id))));
  const parts = (padsByNet(board).get(name) ?? []).flatMap(({ part }) => (refs.includes(part.reference) ? part : []));
  const next = unique(parts.flatMap((part) => passedOnTo(routed.board, part, name))).filter(
    (net) => !rows.get(net)?.current,
  );
  const entries = sides.map((pads) => partsOf(sources.filter((source) => pads.some(({ id }) => source.has(id)))));
  const terminals = greatest(
    entries.filter((own) => own.length > 0 && own.length < sources.length),
    (own) => -own.length,
  );
  const [taken, whether] =
    refs.length === 0
      ? terminals
        ? [`flows by ${some(terminals, SHOWN)}`, "it is"]
        : ["flows there", "it is"]
      : refs.length === 1
        ? [`${refs[0]} takes there`, "it takes"]
        : [`${some(refs, SHOWN)} take there`, "they take"];
  const advice =
    next.length > 0
      ? `Record the current of ${some(sortedNames(next), SHOWN)} in the net classes.`
      : `Find out whether ${whether} more.`;
  return `${name}: how much of its ${figure(row!.current!)} A ${taken} is not known; ${carried}. ${advice}`;
}

interface Weak extends WeakPlace {
  /** By which it is known: a track's place, or vias side by side. */
  key: string | readonly Via[];
}

type WidthOn = (layer: string) => number;

/** How wide a net's tracks are at least if all of its current is to leave them cool. */
function coolWidths(routed: Routed, { row }: RoutedNet): WidthOn {
  const needed = widthsFor(routed, row!);
  const rise = Math.min(COOL, routed.deltaT);
  return (layer) => needed(layer, row!.current!, rise);
}

/**
 * Tells what flows through those of a net's tracks that are narrower than that, and all of its
 * current for others.
 */
export function flowsIn(routed: Routed, net: RoutedNet, least: WidthOn): (seg: Seg) => Through {
  const flows = weakFlows(routed, net, waysOf(routed, net), least);
  const all = net.row!.current!;
  return ({ a, b, layer }) => flows.get(placeOf(a, b, layer)) ?? { most: all, sure: all };
}

/**
 * What flows at most through each of a net's tracks that is narrower than that, and through its vias where these are
 * too few for all of its current. Both may lie on one way.
 */
function weakFlows(routed: Routed, { name, row }: RoutedNet, { items, changes }: NetWays, leastOn: WidthOn) {
  const all = row!.current!;
  const thickness = thicknessOn(routed);
  const height = heightOf(routed.board);
  const tracks = items.flatMap((item): Weak[] => {
    if (item.kind !== "track") return [];
    const layer = [...item.layers][0]!;
    const least = leastOn(layer);
    if (!isNarrow(item.width, least)) return [];
    const key = keyOf(item);
    const conductance = (item.width * thickness(layer)) / Math.max(SHORTEST, lineLength(item.points));
    return [{ key, items: [item], capacity: (all * item.width) / least, conductance }];
  });
  const holes = items.filter((item) => item.kind === "via");
  const vias = changes.map((group): Weak => {
    const own = holes.filter((via) => group.some(({ at }) => distance(via.at, at) === 0));
    const walls = sum(group.map(({ drill }) => Math.PI * drill * PLATING));
    return { key: group, items: own, capacity: capacityOf(group), conductance: walls / height };
  });
  const weak = [...tracks, ...vias.filter(({ capacity }) => capacity < all - 1e-9)];
  const terminals = terminalsOf(routed, name, all);
  const flows = flowsThrough(items, weak, terminals, all);
  const known = isGround(name) ? knownReturns(routed, name, terminals) : knownDraws(routed, name, terminals);
  const surely = known === terminals ? flows : flowsThrough(items, weak, known, all);
  // A ground's chips may return less than they could. By a diode across a load, its current goes round on top.
  const bound = isGround(name) ? Math.min : Math.max;
  return new Map(
    weak.map((place) => {
      const flow = flows.get(place)!;
      const { sure, from } = surely.get(place)!;
      const each = flow.from?.map((amps, i) => bound(amps, from?.[i] ?? amps));
      return [place.key, { ...flow, sure: bound(flow.sure, sure), ...(each && { from: each }) }];
    }),
  );
}

/** A supply's terminals with what its switched loads surely take. */
function knownDraws({ board, rows }: Routed, supply: string, terminals: Terminals): Terminals {
  const loads = switchedLoads(board, supply, (net) => rows.get(net));
  if (loads.size === 0) return terminals;
  const { limits, draws } = terminals;
  return { ...terminals, limits: new Map([...limits, ...loads]), draws: new Map([...draws, ...loads]) };
}

/**
 * A ground's terminals with none of what its chips may bring there, but nobody knows; nor of what returns by a
 * chip's or a connector's pins on an analog ground, where it has others for its supplies.
 */
function knownReturns(routed: Routed, ground: string, terminals: Terminals): Terminals {
  const known = new Set(currentsOf(routed).flatMap(({ pad, net }) => (net === ground ? pad : [])));
  const isBeside = (part: BoardPad["part"]) =>
    ANALOG_GROUND.test(lastSegment(ground)) &&
    (isEnd(part) || isIc(part.reference)) &&
    part.pads.some(({ net = "" }) => isGround(net) && !ANALOG_GROUND.test(lastSegment(net)));
  const unsure = new Set(
    (padsByNet(routed.board).get(ground) ?? []).flatMap((pad) =>
      isBeside(pad.part) || (isIc(pad.part.reference) && !known.has(padName(pad))) ? padName(pad) : [],
    ),
  );
  const limits = [...terminals.limits].map(([pad, amps]) => [pad, unsure.has(pad) ? 0 : amps] as const);
  return { ...terminals, limits: new Map(limits) };
}

const ANALOG_GROUND = /^(?:AGND\d*|GND_?A|AVSS|VSSA)$/i;

/** By which a via that is credited no current is the worse the more flows there, in A. */
const LEAST_CAPACITY = 0.01;

const capacityOf = (vias: readonly Via[]) => sum(vias.map(({ drill }) => viaCurrent(drill)));

export function terminalsOf(routed: Routed, net: string, all: number): Terminals {
  const { board, rows } = routed;
  const limits = limitsOn(routed, net);
  const rowOf = (each: string) => rows.get(each);
  if (!isGround(net)) {
    // A converter's switch, coil and diode take turns at carrying all of it.
    const sources = rowOf(net)?.kind === "switching" ? [] : sourcesOn(routed, net, limits);
    const draws = drawsOn(routed, net, sources, limits);
    const certain = surelyFeeding(routed, net, sources);
    return { limits, shared: unaccounted(board, net, rowOf, limits), sources, certain, draws };
  }
  // Most parts hang on the ground, and few bring it much.
  const returned = returnsOn(routed, net);
  const pads = (padsByNet(board).get(net) ?? []).map(padName);
  return {
    limits: new Map(pads.map((pad) => [pad, limits.get(pad) ?? 0])),
    shared: leftToOthers(board, net, all, limits, returned),
    sources: [],
    certain: [],
    draws: new Map(),
  };
}

/** Vias, and what surely flows through them, as LW-608 tells it. */
interface ViaFlow extends Current, Pick<Through, "from"> {
  /** What flows there at most, in A. */
  most: number;
  needed: (amps: string) => string;
  isArea?: boolean;
}

export function viaCurrents(out: Verdicts, routed: Routed) {
  const { layout, nets } = routed;
  for (const net of nets) {
    const { name, row, vias, pads } = net;
    if (vias.length === 0) continue;
    const groups = row?.current ? viaFlows(routed, net, row.current) : isGround(name) ? returnFlows(routed, net) : [];
    const held = groups.map((each) => ({
      ...each,
      capacity: capacityOf(each.group),
      at: each.group.map(({ at }) => at).sort((a, b) => a[0] - b[0] || a[1] - b[1])[0]!,
      name: nearestPad(
        pads,
        each.group.map(({ at }) => at),
      ),
    }));
    const short = held
      .filter(({ capacity, amps }) => capacity < amps - 1e-9)
      .map((each) => ({ ...each, off: each.amps / Math.max(LEAST_CAPACITY, each.capacity) }))
      .sort((a, b) => a.capacity - b.capacity || a.at[0] - b.at[0] || a.at[1] - b.at[1]);
    const unsure = greatest(held, ({ capacity, most }) => most - capacity);
    const sources = row?.current ? terminalsOf(routed, name, row.current).sources : [];
    const places = held.map((each) => ({ ...each, sure: each.amps }));
    const anyway = weakAnyway(sources, places, ({ capacity }, amps) => capacity < amps - 1e-9);
    if (short.length === 0 && anyway) {
      const { at, capacity } = anyway;
      const way = `whichever of ${some(partsOf(sources), SHOWN)} its ${figure(row!.current!)} A come in by`;
      const text = `${name}: ${way}, vias there are too few, such as at ${spot(at)}: they can carry ${figure(capacity)} A.`;
      out.hit("LW-608", name, text, { names: ["anyway"], at });
    } else if (short.length === 0 && unsure && unsure.capacity < unsure.most - 1e-9) {
      const { at, group, capacity } = unsure;
      const isPlace = (item: NetItem) => item.kind === "via" && group.some((via) => distance(via.at, item.at) === 0);
      const what = group.length === 1 ? "the via" : `the ${group.length} vias`;
      const carried =
        capacity > 0 ? `can carry ${figure(capacity)} A` : `${group.length === 1 ? "is" : "are"} credited none`;
      const text = unknownBehind(routed, net, isPlace, `${what} at ${spot(at)} ${carried}`);
      out.hit("LW-608", name, text, { names: ["unsure"], at, severity: "info" });
    }
    const once = short.length > 0 ? onceFitted(routed, net) : "";
    tellOnce(
      out,
      layout,
      ["LW-608", name],
      short,
      (left) => {
        const { group, amps, capacity, at, needed, isArea } = left[0]!;
        const what =
          group.length === 1
            ? `the via at ${spot(at)} carries`
            : isArea
              ? `${group.length} vias together, the first at ${spot(at)}, carry`
              : `the ${group.length} vias side by side at ${spot(at)} carry`;
        const count = left.length > 1 ? `, ${left.length} of its ${groups.length} short` : "";
        const each = viaCurrent(group[0]!.drill);
        const isEnough = group.length * MOST_PER_VIA.amps >= amps - 1e-9;
        const isLargest = group[0]!.drill > MOST_PER_VIA.drill + 1e-9;
        const larger = isLargest
          ? `: a drill over ${mm(MOST_PER_VIA.drill)} (the table's largest) is credited no more`
          : isEnough
            ? ", or a larger drill"
            : "";
        const advice =
          each > 0
            ? `Add ${Math.ceil((amps - capacity) / each - 1e-9)} or more beside it${larger}.`
            : "A drill under 0.15 mm (6 mil, the table's smallest) is credited none: use 0.15 mm or more.";
        return `${name}: ${what} ${figure(capacity)} A at 10 °C rise (by drill, TI SLVA959B Table 3-1); ${needed(figure(amps, 2, Number(figure(capacity))))}${once}${count}. ${advice}`;
      },
      ([{ capacity, amps } = short[0]!]) => ({ missed: [capacity, amps] }),
    );
  }
}

/**
 * What flows through the vias of a net that carries so much. A ground's current has many ways: what flows between these
 * is told once all that bring it are joined, and of most parts only how much may flow.
 */
function viaFlows(routed: Routed, net: RoutedNet, all: number): ViaFlow[] {
  const ways = waysOf(routed, net);
  const { pieces, drops, stitching, changes } = ways;
  const terminals = terminalsOf(routed, net.name, all);
  const isReturning = isGround(net.name);
  const known = isReturning ? knownReturns(routed, net.name, terminals) : terminals;
  const surely = isReturning ? sureReturns(routed, net.name).map(({ ref }) => ref) : [];
  const flowing = (isSure: boolean) => (isReturning && !isSure ? "may flow" : "flow");
  const { sources, draws } = terminals;
  const led = drops.map(({ group, pads, amps }) => {
    const most = Math.min(all, amps);
    const from = sources.map((source) => Math.min(most, throughPads(pads, new Map([...draws, ...source]))));
    const isSure = pads.some(({ id }) => surely.includes(refOf(id)));
    const needed = (flow: string) => `${flow} A ${flowing(isSure)} there between the pads and their plane`;
    return { group, amps: Math.min(most, ...from), most, from, needed };
  });
  if (isReturning && !isAllJoined(ways, terminals)) return led;
  const areas = stitching.size > 0 ? areasOf(pieces, stitching, { terminals, known }, all) : [];
  const isAnyShort = changes.some((group) => capacityOf(group) < all - 1e-9);
  const flows = isAnyShort ? weakFlows(routed, net, ways, coolWidths(routed, net)) : new Map<unknown, Through>();
  return [
    ...led,
    ...areas.map((area) => ({
      ...area,
      needed: (flow: string) => `${flow} A ${flowing(area.amps >= all)} there between its areas`,
      isArea: true,
    })),
    ...changes.map((group) => {
      const { most, sure, from } = flows.get(group) ?? { most: all, sure: all };
      const needed = (flow: string) =>
        sure < all ? `${flow} A ${flowing(false)} there` : `the net carries ${all} A through each layer change`;
      return { group, amps: sure, most, ...(from && { from }), needed };
    }),
  ];
}

/** Whether all pads that may bring a net its current are joined. */
function isAllJoined({ items }: NetWays, { limits }: Terminals): boolean {
  const bringing = padsIn(items).filter(({ id }) => limits.get(id) !== 0);
  return islandsOf(items).some((island) => bringing.every((pad) => island.includes(pad)));
}

/** What surely comes back to a ground by terminals and transistors, and by chips that lead it to loads. */
const sureReturns = (routed: Routed, ground: string) => [
  ...returnsOn(routed, ground).map((each) => ({ ...each, pads: undefined })),
  ...drivenReturns(routed.board, ground, (net) => routed.rows.get(net), currentsOf(routed)),
];

/**
 * What surely comes back through the vias of a ground, though nobody has recorded a current for it: by those of each
 * piece of its copper all that one part brings there, but for what the piece's other pads may take, and those that
 * nothing joins yet: in the midst of routing, what returns by a terminal may still come from these.
 */
function returnFlows(routed: Routed, { name, vias, pads }: RoutedNet): ViaFlow[] {
  const { board, rows } = routed;
  const rowOf = (net: string) => rows.get(net);
  const returned = sureReturns(routed, name);
  if (returned.length === 0) return [];
  const limits = padLimits(board, name, rowOf, []);
  const items = itemsByNet(board, new Set([name])).get(name) ?? [];
  const joined = islandsOf(items).map(padsIn);
  const flows = piecesOf(items).flatMap((piece): ViaFlow[] => {
    const group = viasAt(vias, piece.through);
    const reached = joined.find((own) => own.includes(piece.pads[0]!)) ?? [];
    const beyond = new Set(reached.filter((pad) => !piece.pads.includes(pad)));
    const taking = padsIn(items).filter((pad) => !beyond.has(pad));
    const own = returned.flatMap(({ ref, from, amps, pads: by }) => {
      const others = taking.filter(({ id }) => refOf(id) !== ref);
      const isBy = (pad: string) => refOf(pad) === ref && (by?.has(pad) ?? true);
      const count = piece.pads.filter(({ id }) => isBy(id)).length;
      // Nobody knows how its current divides between several pieces.
      if (count === 0 || count < pads.filter((pad) => isBy(padName(pad))).length) return [];
      const needed = (flow: string) => `${flow} A flow there, as ${ref} returns ${figure(amps, 3)} A from ${from}`;
      const sure = amps - sum(others.map(({ id }) => limits.get(id) ?? Number.POSITIVE_INFINITY));
      return { group, amps: sure, most: sure, needed };
    });
    const most = greatest(own, ({ amps }) => amps);
    return most && most.amps > 0 && group.length > 0 ? [most] : [];
  });
  return eachOnce(flows);
}

/** By which a place of a net is known when its copper has been drawn anew. */
const nearestPad = (pads: readonly BoardPad[], places: readonly Point[]): string => {
  const nearest = greatest(pads, ({ at }) => -Math.min(...places.map((place) => distance(place, at))));
  return nearest ? padName(nearest) : "copper";
};

interface Current {
  group: Via[];
  amps: number;
}

interface NetWays {
  items: readonly NetItem[];
  pieces: readonly Piece[];
  /** The vias that lead pads to a plane. */
  drops: readonly (Current & Pick<Piece, "pads">)[];
  /** Those between planes. */
  stitching: ReadonlySet<Via>;
  /** Those by which tracks change their layer, side by side. */
  changes: readonly Via[][];
}

function waysOf(routed: Routed, { name, vias }: RoutedNet): NetWays {
  const currents = new Map(currentsOf(routed).map(({ pad, amps }) => [pad, amps]));
  const items = itemsByNet(routed.board, new Set([name])).get(name) ?? [];
  const pieces = piecesOf(items);
  const drops = dropsOf(pieces, vias, currents);
  const others = vias.filter((via) => !drops.some(({ group }) => group.includes(via)));
  const stitching = stitchingIn(pieces, others);
  const ends = new Map<string, Piece[]>();
  for (const piece of pieces)
    for (const place of unique(piece.through.flatMap(placeOfVia))) ends.set(place, [...(ends.get(place) ?? []), piece]);
  const isParallel = (one: Via, other: Via) => {
    const [own = [], theirs = []] = [one, other].map(({ at }) => ends.get(String(at)));
    return Math.min(own.length, theirs.length) < 2 || own.filter((piece) => theirs.includes(piece)).length > 1;
  };
  const groups = viaGroups(others, rule("LW-608").params.parallel, isParallel);
  return {
    items,
    pieces,
    drops,
    stitching,
    changes: groups.filter((group) => !group.every((via) => stitching.has(via))),
  };
}

/** What of a net's copper is joined without vias. */
interface Piece {
  pads: PadItem[];
  isPlane: boolean;
  /** The vias that meet it. */
  through: NetItem[];
}

function piecesOf(items: readonly NetItem[]): Piece[] {
  const holes = items.filter((item) => item.kind === "via");
  return islandsOf(items.filter(({ kind }) => kind !== "via")).map((piece) => ({
    pads: padsIn(piece),
    isPlane: piece.some(isPour),
    through: holes.filter((via) => piece.some((item) => touch(via, item))),
  }));
}

function viasAt(vias: readonly Via[], through: readonly NetItem[]): Via[] {
  const places = new Set(through.flatMap(placeOfVia));
  return vias.filter(({ at }) => places.has(String(at)));
}

const placeOfVia = (item: NetItem): string | [] => (item.kind === "via" ? String(item.at) : []);

/** The vias that lead pads to a plane of their net, and what flows between these: little for a capacitor. */
function dropsOf(pieces: readonly Piece[], vias: readonly Via[], currents: ReadonlyMap<string, number>) {
  const dropping = new Set(pieces.flatMap(({ isPlane, through }) => (isPlane ? through : [])));
  return pieces
    .filter(({ pads, isPlane, through }) => !isPlane && pads.length > 0 && through.length > 0)
    .filter(({ through }) => through.every((via) => dropping.has(via)))
    .map(({ pads, through }) => ({ group: viasAt(vias, through), pads, amps: throughPads(pads, currents) }));
}

/** The vias that meet nothing but poured areas: the current from one to the other is spread over them. */
function stitchingIn(pieces: readonly Piece[], vias: readonly Via[]): Set<Via> {
  const [areas, tracks] = [true, false].map((isPlane) =>
    pieces.flatMap((piece) => (piece.isPlane === isPlane ? piece.through : [])),
  );
  const others = new Set(viasAt(vias, tracks!));
  return new Set(viasAt(vias, areas!).filter((via) => !others.has(via)));
}

/** Those that lead from each area to others, and what flows there: what comes in by the pads on either side. */
function areasOf(
  pieces: readonly Piece[],
  stitching: ReadonlySet<Via>,
  { terminals, known }: Record<"terminals" | "known", Terminals>,
  all: number,
) {
  const areas = pieces
    .filter(({ isPlane }) => isPlane)
    .map((piece) => ({ piece, vias: viasAt([...stitching], piece.through) }));
  const groups = areas.flatMap(({ piece, vias }) => {
    const group = vias.filter((via) => areas.some((other) => other.piece !== piece && other.vias.includes(via)));
    const beyond = pieces.flatMap((other) => (other === piece ? [] : other.pads));
    const { most, sure, from = [] } = throughAround(piece.pads, beyond, terminals, all);
    const amps = Math.min(sure, throughAround(piece.pads, beyond, known, all).sure);
    return group.length > 0 ? { group, amps, most, from } : [];
  });
  return eachOnce(groups);
}

/** Two areas have the same vias between them. */
const eachOnce = <T extends Current>(flows: readonly T[]): T[] => {
  const isSame = (one: readonly Via[], other: readonly Via[]) =>
    one.length === other.length && one.every((via) => other.includes(via));
  return flows.filter(({ group }, i) => !flows.slice(0, i).some((earlier) => isSame(earlier.group, group)));
};

/**
 * The vias that stand side by side: each within `reach` mm of another of its group, and leading to the same copper. By
 * the two of a bridge over another track, the current goes down and comes up again.
 */
function viaGroups(vias: readonly Via[], reach: number, isParallel: (one: Via, other: Via) => boolean): Via[][] {
  const left = new Set(vias);
  const groups: Via[][] = [];
  for (const first of left) {
    left.delete(first);
    const group = [first];
    for (const member of group)
      for (const via of left)
        if (distance(via.at, member.at) <= reach + 1e-9 && isParallel(via, member) && left.delete(via)) group.push(via);
    groups.push(group);
  }
  return groups;
}
