// Whether tracks (LW-601) and vias (LW-608) carry their class's current.

import type { BoardFile } from "@gavrovesk/kicad/board";
import {
  filledArea,
  islandsOf,
  isPour,
  itemsByNet,
  type NetItem,
  type TrackItem,
  touch,
} from "@gavrovesk/kicad/connectivity";
import { throughPads } from "@gavrovesk/kicad/steproute/open";
import { greatest, groupBy, sum } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { ipcWidth, viaCurrent } from "../../ipc.js";
import { padCurrents, padLimits } from "../../padvias.js";
import { rule } from "../../rules.js";
import { boardStack } from "../../stack.js";
import { lightTaps, tapsOn } from "../../taps.js";
import type { Verdicts } from "../verdicts.js";
import { figure, mm, spot } from "../words.js";
import { neckTest, type Routed, type Seg, type Via } from "./nets.js";

const OUNCE_MM = 0.035;
/** The cautious rise, in °C, whose width is noted. */
const COOL = 10;

export function widths(out: Verdicts, { board, nets, rows, layers, deltaT }: Routed) {
  const plies = boardStack(board).plies.filter(({ type }) => type === "copper");
  const widthFor = (amps: number, rise: number, layer: string) => {
    const isOuter = layer === "F.Cu" || layer === "B.Cu";
    const thickness = plies[layers.indexOf(layer)]?.thickness;
    return ipcWidth(amps, rise, isOuter ? "outer" : "inner", thickness ? thickness / OUNCE_MM : isOuter ? 1 : 0.5);
  };
  const { converter } = rule("LW-601").params;
  for (const net of nets) {
    const { name, row } = net;
    const amps = row?.current;
    if (!amps) continue;
    const isNeck = neckTest(board, net);
    const segs = net.segs.filter((seg) => !isNeck(seg));
    const isConverter = row.kind === "switching";
    const needed = (layer: string, flow: number) =>
      Math.max(widthFor(flow, deltaT, layer), isConverter ? flow * converter : 0);
    const isNarrow = ({ width, layer }: Pick<Seg, "width" | "layer">) => width < needed(layer, amps) - 1e-6;
    const isAnyNarrow = segs.some(isNarrow);
    const idle = isAnyNarrow ? idleTracks(board, name, rows, isNarrow) : new Set();
    const branches = isAnyNarrow ? branchCurrents(board, name, rows, isNarrow) : new Map<string, number>();
    const flowIn = ({ a, b, layer }: Seg) => Math.min(amps, branches.get(placeOf(a, b, layer)) ?? amps);
    const need = (seg: Seg) => needed(seg.layer, flowIn(seg));
    const carrying = segs.filter(({ a, b, layer }) => !idle.has(placeOf(a, b, layer)));
    const narrow = carrying.filter((seg) => seg.width < need(seg) - 1e-6);
    const worst = greatest(narrow, (seg) => need(seg) / seg.width);
    const seg = worst ?? carrying.find((each) => each.width < widthFor(flowIn(each), COOL, each.layer) - 1e-6);
    if (!seg) continue;
    const flow = flowIn(seg);
    const remark = isConverter ? ` (or ${converter} mm per ampere on a converter path)` : "";
    const reason = worst
      ? `IPC-2221 needs ${mm(need(seg))} at ${deltaT} °C${remark}`
      : `the ${COOL} °C width is ${mm(widthFor(flow, COOL, seg.layer))}`;
    const text = `${name}: ${mm(seg.width, 3)} on ${seg.layer} at ${spot(seg.a)} carries ${figure(flow, 3)} A; ${reason}.`;
    out.hit("LW-601", name, text, {
      at: seg.a,
      severity: worst ? "warning" : "info",
      missed: [seg.width, need(seg)],
    });
  }
}

const placeOf = (a: Point, b: Point, layer: string) => [...a, ...b, layer].join(" ");

const placeOfTrack = ({ points, layers }: TrackItem) => placeOf(points[0]!, points.at(-1)!, [...layers][0]!);

const segOf = ({ width, layers }: TrackItem) => ({ width, layer: [...layers][0]! });

/** The narrow tracks of a supply that lead to nothing but what measures it, pulls up a line or tells a chip of it. */
function idleTracks(
  board: BoardFile,
  net: string,
  rows: Routed["rows"],
  isNarrow: (seg: Pick<Seg, "width" | "layer">) => boolean,
): Set<string> {
  const currents = padCurrents(board, (each) => rows.get(each));
  const taps = tapsOn(board, [net], (each) => rows.get(each)?.kind ?? null, currents);
  const light = new Set(lightTaps(board, taps).map(({ pad }) => pad));
  if (light.size === 0) return new Set();
  const items = itemsByNet(board, new Set([net])).get(net) ?? [];
  const isThin = (item: NetItem) => item.kind === "track" && isNarrow(segOf(item));
  const pieces = islandsOf(items.filter((item) => !isThin(item)));
  const isLoad = (item: NetItem) => isPour(item) || (item.kind === "pad" && !light.has(item.id));
  const loads = pieces.filter((piece) => piece.some(isLoad));
  // A thin track goes on below from its via.
  const vias = pieces.filter((piece) => piece.every(({ kind }) => kind === "via"));
  const others = pieces.filter((piece) => !vias.includes(piece));
  const ways = islandsOf([...items.filter(isThin), ...vias.flat()]).map((way) => ({
    way,
    ends: others.filter((piece) => piece.some((item) => way.some((own) => touch(own, item)))),
  }));
  const carrying = betweenLoads(ways, new Set(loads));
  return new Set(
    ways.flatMap((each) =>
      carrying.has(each) ? [] : each.way.flatMap((item) => (item.kind === "track" ? placeOfTrack(item) : [])),
    ),
  );
}

/**
 * What the narrow tracks that hang on a net's pour carry at most, by their places: no more than flows through the pads there.
 * What runs on through them from pour to pour has the pour beside them.
 */
function branchCurrents(
  board: BoardFile,
  net: string,
  rows: Routed["rows"],
  isNarrow: (seg: Pick<Seg, "width" | "layer">) => boolean,
): Map<string, number> {
  const items = itemsByNet(board, new Set([net])).get(net) ?? [];
  if (!items.some(isPour)) return new Map();
  const isThin = (item: NetItem) => item.kind === "track" && isNarrow(segOf(item));
  const trunk = new Set(greatest(islandsOf(items.filter((item) => !isThin(item))), filledArea));
  const limits = limitsOn(board, net, rows);
  return new Map(
    islandsOf(items.filter((item) => !trunk.has(item))).flatMap((branch) => {
      const amps = throughAll(branch, limits);
      return branch.flatMap((item) => (item.kind === "track" ? [[placeOfTrack(item), amps] as const] : []));
    }),
  );
}

const limitsOn = (board: BoardFile, net: string, rows: Routed["rows"]) => {
  const rowOf = (each: string) => rows.get(each);
  return padLimits(board, net, rowOf, padCurrents(board, rowOf));
};

/** What flows at most through the pads among some copper, in A. */
const throughAll = (items: readonly NetItem[], limits: ReadonlyMap<string, number>): number =>
  sum(items.map(({ kind, id }) => (kind === "pad" ? (limits.get(id) ?? Number.POSITIVE_INFINITY) : 0)));

/** The ways on which a current can run from load to load, be it through wider pieces: those that are left without dead ends. */
function betweenLoads<W extends { ends: NetItem[][] }>(ways: readonly W[], loads: ReadonlySet<NetItem[]>): Set<W> {
  const left = new Set(ways);
  for (let before = 0; before !== left.size; ) {
    before = left.size;
    const met = groupBy(
      [...left].flatMap(({ ends }) => ends),
      (end) => end,
    );
    const leadsOn = (end: NetItem[]) => loads.has(end) || met.get(end)!.length > 1;
    for (const way of left) if (way.ends.filter(leadsOn).length < 2) left.delete(way);
  }
  return left;
}

export function viaCurrents(out: Verdicts, { board, nets, rows }: Routed) {
  const carrying = nets.flatMap(({ name, row, vias }) =>
    row?.current && vias.length > 0 ? { name, vias, all: row.current } : [],
  );
  if (carrying.length === 0) return;
  const currents = new Map(padCurrents(board, (net) => rows.get(net)).map(({ pad, amps }) => [pad, amps]));
  const items = itemsByNet(board, new Set(carrying.map(({ name }) => name)));
  for (const { name, vias, all } of carrying) {
    const pieces = piecesOf(items.get(name) ?? []);
    const drops = dropsOf(pieces, vias, currents).map((drop) => ({
      ...drop,
      needed: (amps: string) => `${amps} A flow there between the pads and their plane`,
    }));
    const others = vias.filter((via) => !drops.some(({ group }) => group.includes(via)));
    const stitching = stitchingIn(pieces, others);
    const areas = stitching.size > 0 ? areasOf(pieces, stitching, limitsOn(board, name, rows)) : [];
    const changes = viaGroups(others, rule("LW-608").params.parallel)
      .filter((group) => !group.every((via) => stitching.has(via)))
      .map((group) => ({
        group,
        amps: all,
        needed: () => `the net carries ${all} A through each layer change`,
      }));
    const groups = [...drops, ...areas, ...changes].map(({ group, amps, needed }) => ({
      group,
      needed,
      amps: Math.min(amps, all),
      capacity: sum(group.map(({ drill }) => viaCurrent(drill))),
      at: group.map(({ at }) => at).sort((a, b) => a[0] - b[0] || a[1] - b[1])[0]!,
    }));
    const short = groups
      .filter(({ capacity, amps }) => capacity < amps - 1e-9)
      .sort((a, b) => a.capacity - b.capacity || a.at[0] - b.at[0] || a.at[1] - b.at[1]);
    if (short.length === 0) continue;
    const { group, amps, capacity, at, needed } = short[0]!;
    const isArea = areas.some((area) => area.group === group);
    const what =
      group.length === 1
        ? `the via at ${spot(at)} carries`
        : isArea
          ? `${group.length} vias together, the first at ${spot(at)}, carry`
          : `the ${group.length} vias side by side at ${spot(at)} carry`;
    const count = short.length > 1 ? `, ${short.length} of its ${groups.length} short` : "";
    const each = viaCurrent(group[0]!.drill);
    const advice =
      each > 0
        ? `Add ${Math.ceil((amps - capacity) / each - 1e-9)} or more beside it, or a larger drill.`
        : "A drill under 0.15 mm (6 mil, the table's smallest) is credited none: use 0.15 mm or more.";
    out.hit(
      "LW-608",
      name,
      `${name}: ${what} ${figure(capacity)} A at 10 °C rise (by drill, TI SLVA959B Table 3-1); ${needed(figure(amps))}${count}. ${advice}`,
      { at, missed: [capacity, amps] },
    );
  }
}

/** What of a net's copper is joined without vias. */
interface Piece {
  pads: NetItem[];
  isPlane: boolean;
  /** The vias that meet it. */
  through: NetItem[];
}

function piecesOf(items: readonly NetItem[]): Piece[] {
  const holes = items.filter((item) => item.kind === "via");
  return islandsOf(items.filter(({ kind }) => kind !== "via")).map((piece) => ({
    pads: piece.filter((item) => item.kind === "pad"),
    isPlane: piece.some(isPour),
    through: holes.filter((via) => piece.some((item) => touch(via, item))),
  }));
}

const viasAt = (vias: readonly Via[], through: readonly NetItem[]): Via[] =>
  vias.filter(({ at }) => through.some((via) => via.kind === "via" && distance(via.at, at) === 0));

/** The vias that lead pads to a plane of their net, and what flows between these: little for a capacitor. */
function dropsOf(pieces: readonly Piece[], vias: readonly Via[], currents: ReadonlyMap<string, number>) {
  const dropping = new Set(pieces.flatMap(({ isPlane, through }) => (isPlane ? through : [])));
  return pieces
    .filter(({ pads, isPlane, through }) => !isPlane && pads.length > 0 && through.length > 0)
    .filter(({ through }) => through.every((via) => dropping.has(via)))
    .map(({ pads, through }) => ({ group: viasAt(vias, through), amps: throughPads(pads, currents) }));
}

/** The vias that meet nothing but poured areas: the current from one to the other is spread over them. */
function stitchingIn(pieces: readonly Piece[], vias: readonly Via[]): Set<Via> {
  const [areas, tracks] = [true, false].map((isPlane) =>
    pieces.flatMap((piece) => (piece.isPlane === isPlane ? piece.through : [])),
  );
  const others = new Set(viasAt(vias, tracks!));
  return new Set(viasAt(vias, areas!).filter((via) => !others.has(via)));
}

/** Those that lead from each area to others, and what flows there at most: what comes in by the pads on either side. */
function areasOf(pieces: readonly Piece[], stitching: ReadonlySet<Via>, limits: ReadonlyMap<string, number>) {
  const areas = pieces
    .filter(({ isPlane }) => isPlane)
    .map((piece) => ({ piece, vias: viasAt([...stitching], piece.through) }));
  const groups = areas.flatMap(({ piece, vias }) => {
    const group = vias.filter((via) => areas.some((other) => other.piece !== piece && other.vias.includes(via)));
    const beyond = pieces.flatMap((other) => (other === piece ? [] : other.pads));
    const amps = Math.min(throughAll(piece.pads, limits), throughAll(beyond, limits));
    const needed = (flow: string) => `${flow} A flow there between its areas`;
    return group.length > 0 ? { group, amps, needed } : [];
  });
  // Two areas have the same vias between them.
  const isSame = (one: readonly Via[], other: readonly Via[]) =>
    one.length === other.length && one.every((via) => other.includes(via));
  return groups.filter(({ group }, i) => !groups.slice(0, i).some((earlier) => isSame(earlier.group, group)));
}

/** The vias that stand side by side: each within `reach` mm of another of its group. */
function viaGroups(vias: readonly Via[], reach: number): Via[][] {
  const left = new Set(vias);
  const groups: Via[][] = [];
  for (const first of left) {
    left.delete(first);
    const group = [first];
    for (const member of group)
      for (const via of left) if (distance(via.at, member.at) <= reach + 1e-9 && left.delete(via)) group.push(via);
    groups.push(group);
  }
  return groups;
}
