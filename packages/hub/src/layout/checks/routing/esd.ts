// Whether an interface's line runs through the pad of its ESD part or only branches off to it, and whether it changes
// layer before that part (LW-610).

import { type BoardFile, expandLayers, segmentDistance } from "@gavrovesk/kicad/board";
import { fabAttributes } from "@gavrovesk/kicad/geometry";
import { netCopper } from "@gavrovesk/kicad/netpath";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { isSupply } from "../../acrossparts.js";
import { guardedLine, isLine, nearestTo } from "../../guarded.js";
import { isTestPoint, toldOf } from "../../roles/parts.js";
import { rule } from "../../rules.js";
import { turn } from "../../slots.js";
import { type BoardPad, copperByNet } from "../survey.js";
import { tellOnce, type Verdicts } from "../verdicts.js";
import { mm } from "../words.js";
import { endKey, type Routed, type RoutedNet, type Seg, type Via } from "./nets.js";

/** In mm. */
const TOUCH = 1e-4;

export function esdInLine(out: Verdicts, { board, layout, nets }: Routed) {
  const aside: { name: string; at: Point; text: string; off: number }[] = [];
  const before: { name: string; at: Point; text: string }[] = [];
  const empty: { name: string; at: Point; text: string }[] = [];
  const { branch } = rule("LW-610").params;
  for (const net of nets) {
    const { name, row, vias, pads } = net;
    if (!isLine(row?.kind)) continue;
    const { guards, others, entries } = guardedLine(pads);
    if (others.length === 0) continue;
    const copper = { ...net, segs: cutAtPads(board, name) };
    // Their places are judged all the same: somebody may fit them yet.
    const [entry] = entries;
    if (entry && guards.every(({ part }) => fabAttributes(part).dnp)) {
      const refs = unique(guards.map(({ part }) => part.reference));
      const text = `${name}: no ESD part is fitted behind ${entry.part.reference} (not populated: ${refs.join(", ")})`;
      empty.push({ name, at: guards[0]!.at, text });
    }
    const ends = endsOf(board, name, others);
    const met = entries.map((connector) => {
      const near = nearestTo(connector, guards);
      const found = near.flatMap((esd) => {
        const way = wayPast(copper, esd, ends, connector);
        return way ? { ...way, esd } : [];
      });
      return { from: connector.part.reference, guard: near[0]!.part.reference, found };
    });
    const ways = met.map(({ from, guard, found }) => {
      // A connector with an ESD part of its own isn't guarded by the one behind the next connector.
      const own = found.filter(({ esd }) => met.every((other) => metAt(found, esd) <= metAt(other.found, esd)));
      const judged = own.length > 0 ? own : found;
      // A surge meets the first pad on the line before the ESD part's others.
      const inLine = judged.filter(({ length }) => length <= branch);
      const way = greatest(inLine, ({ met }) => -met) ?? greatest(judged, ({ length }) => -length);
      return { from, guard, way };
    });
    for (const { from, guard, way } of ways)
      if (!way) out.skip("LW-610", `${name}: no tracks join ${from}, ${guard} and the line's end yet.`);
    const led = ways.flatMap(({ from, way }) => (way ? { ...way, from, guard: way.esd.part.reference } : []));
    const worst = greatest(led, ({ length }) => length);
    if (!worst) continue;
    if (worst.length > branch) {
      const { length, from, to, guard, esd } = worst;
      const text = `${name}: ${guard} is on a ${mm(length)} branch off the line from ${from} to ${to}`;
      aside.push({ name, at: esd.at, text, off: length });
      continue;
    }
    const changing = led.map(({ from, guard, changes }) => {
      const passed = vias.filter(({ at, size }) => changes.some((point) => distance(point, at) <= size / 2));
      return { passed, text: `${name}: ${plural(passed.length, "via")} between ${from} and ${guard}` };
    });
    const { passed, text } = greatest(changing, ({ passed }) => passed.length)!;
    if (passed[0]) before.push({ name, at: passed[0].at, text });
  }
  aside.sort((a, b) => b.off - a.off);
  const rest = `ESD parts sit on the line (a branch of ${branch} mm or less).`;
  tellOnce(out, layout, ["LW-610", "branches"], aside, (all) => `${withMore(all)}; ${rest}`);
  const info = () => ({ severity: "info" as const });
  tellOnce(out, layout, ["LW-610", "unfitted"], empty, (all) => `${withMore(all)}.`, info);
  tellOnce(
    out,
    layout,
    ["LW-610", "vias"],
    before,
    (all) => `${withMore(all)}; a surge should meet the ESD part first.`,
  );
}

/** The tracks of a net, cut where they run on through a pad: a line meets its ESD part there too. */
const cutAtPads = (board: BoardFile, name: string): Seg[] =>
  netCopper(board, copperByNet(board).get(name) ?? [], name).pieces.map(({ item, pts, length, width, layer }) => ({
    ...{ a: pts[0]!, b: pts.at(-1)!, length, width, layer },
    isArc: item.kind === "arc",
  }));

/** How far from a connector the line meets an ESD part, by the ways found to its pads. */
const metAt = (found: readonly { esd: BoardPad; met: number }[], { part }: BoardPad): number =>
  Math.min(...found.flatMap(({ esd, met }) => (esd.part === part ? met : [])));

/**
 * What a surge must not reach before the ESD part: the line's chips, or where it has none, the parts by which it leads on
 * to them. Pull-ups, terminators and test points come to no harm.
 */
function endsOf(board: BoardFile, name: string, others: readonly BoardPad[]): readonly BoardPad[] {
  const leadsTo = (net: string | undefined) => !!net && net !== name && !isGround(net) && !isSupply(board, net);
  const behind = others.filter(({ part }) => !isTestPoint(toldOf(part)));
  const chips = behind.filter(({ part }) => isIc(part.reference));
  const onwards = behind.filter(({ part }) => part.pads.some(({ net }) => leadsTo(net)));
  return [chips, onwards, behind].find((pads) => pads.length > 0) ?? others;
}

function withMore([first, ...others]: readonly { name: string; text: string }[]): string {
  const names = others.map(({ name }) => name);
  return `${first!.text}${names.length > 0 ? `, and ${names.length} more (${firstFew(names, 6, ", ")})` : ""}`;
}

/** A place where tracks end, on whichever layer, or a via is. */
interface Node {
  at: Point;
  /** How far their copper reaches there. */
  tips: { layer: string; radius: number }[];
  /** Tracks have a `layer`; what joins the nodes within a pad has none. */
  edges: { to: Node; length: number; layer?: string }[];
}

/**
 * How long the branch to the ESD pad is, off the way between the connector and the end that it guards least, how far the
 * pad is from the connector (`met`), and where the way to it changes layer.
 */
function wayPast({ segs, vias, pads }: RoutedNet, esd: BoardPad, ends: readonly BoardPad[], connector: BoardPad) {
  const nodes = graphOf(segs, vias);
  const least = Math.max(0.01, ...segs.map(({ width }) => width / 2));
  const nodesIn = ({ at: [x, y], size, angle, layers }: BoardPad) => {
    const sides = expandLayers(layers);
    return nodes.filter(({ at, tips }) => {
      const own = tips.filter(({ layer }) => sides.includes(layer));
      if (own.length === 0) return false;
      const reach = Math.max(least, ...own.map(({ radius }) => radius - TOUCH));
      return turn([at[0] - x, at[1] - y], -angle).every((off, axis) => Math.abs(off) <= size[axis]! / 2 + reach);
    });
  };
  // Copper within one pad is one place. The line may run on from another pad of its connector, as from a USB-C one's.
  for (const inside of pads.map(nodesIn))
    for (const node of inside) node.edges.push(...inside.map((to) => ({ to, length: 0 })));
  const [guarded, entry] = [nodesIn(esd), nodesIn(connector)];
  const goals = ends.flatMap((pad) => nodesIn(pad).map((node) => ({ node, to: pad.part.reference })));

  const fromEntry = shortestWays(entry);
  const fromEsd = shortestWays(guarded);
  const branches = [...groupBy(goals, ({ to }) => to).values()].flatMap((own) => {
    const reached = own.filter(({ node }) => fromEntry.has(node));
    const goal = greatest(reached, ({ node }) => -fromEntry.get(node)!.length);
    let length = Number.POSITIVE_INFINITY;
    for (let node: Node | undefined = goal?.node; node; node = fromEntry.get(node)!.from)
      length = Math.min(length, fromEsd.get(node)?.length ?? length);
    return goal && Number.isFinite(length) ? { length, to: goal.to } : [];
  });
  const worst = greatest(branches, ({ length }) => length);
  if (!worst) return null;
  const met = Math.min(...guarded.map((node) => fromEntry.get(node)?.length ?? Number.POSITIVE_INFINITY));
  return { ...worst, met, changes: layerChanges(fromEntry, connector, guarded, esd) };
}

/** Where the nearest way from one pad to the nodes of another changes layer, at the pads too. */
function layerChanges(ways: ReadonlyMap<Node, Way>, from: BoardPad, ends: readonly Node[], to: BoardPad): Point[] {
  const changes: Point[] = [];
  let node = greatest(ends, (each) => -(ways.get(each)?.length ?? Number.POSITIVE_INFINITY))!;
  let layers = expandLayers(to.layers);
  for (let way = ways.get(node); way?.from; way = ways.get(node)) {
    if (way.layer !== undefined) {
      if (!layers.includes(way.layer)) changes.push(node.at);
      layers = [way.layer];
    }
    node = way.from;
  }
  if (!expandLayers(from.layers).some((layer) => layers.includes(layer))) changes.push(node.at);
  return changes;
}

/**
 * A straight track is cut wherever another one ends or a via is on it, or beside it on its copper; an arc joins just its
 * ends.
 */
function graphOf(segs: readonly Seg[], vias: readonly Via[]): Node[] {
  const byKey = new Map<string, Node>();
  const reach = (at: Point, layers: readonly string[], width: number) => {
    const node = byKey.get(endKey(at)) ?? { at, tips: [], edges: [] };
    node.tips.push(...layers.map((layer) => ({ layer, radius: width / 2 })));
    byKey.set(endKey(at), node);
  };
  for (const { a, b, width, layer } of segs) for (const at of [a, b]) reach(at, [layer], width);
  for (const { at, size, layers } of vias) reach(at, layers, size);
  const nodes = [...byKey.values()];
  for (const { a, b, width, layer, isArc } of segs) {
    const isOn = ({ at, tips }: Node) => {
      const off = isArc ? Math.min(distance(at, a), distance(at, b)) : segmentDistance(at, a, b);
      return off <= 2 * TOUCH || tips.some((tip) => tip.layer === layer && off < tip.radius + width / 2 - TOUCH);
    };
    // What lies beside the track lengthens no way along it.
    const whole = distance(a, b);
    const along = ({ at }: Node) =>
      whole > 0 ? Math.min(Math.max(dot(offset(a, at), offset(a, b)) / whole, 0), whole) : 0;
    const on = nodes.filter(isOn).sort((p, q) => along(p) - along(q));
    for (const [i, to] of on.slice(1).entries()) {
      const from = on[i]!;
      const length = along(to) - along(from);
      from.edges.push({ to, length, layer });
      to.edges.push({ to: from, length, layer });
    }
  }
  return nodes;
}

/** How far it is to a node, and by what the way comes there. */
interface Way {
  length: number;
  from?: Node;
  layer?: string;
}

/** Dijkstra's method, from several nodes at once. */
function shortestWays(starts: readonly Node[]): Map<Node, Way> {
  const ways = new Map<Node, Way>(starts.map((node) => [node, { length: 0 }]));
  const open = new Set(starts);
  while (open.size > 0) {
    const from = greatest(open, (node) => -ways.get(node)!.length)!;
    open.delete(from);
    for (const edge of from.edges) {
      const length = ways.get(from)!.length + edge.length;
      if (length >= (ways.get(edge.to)?.length ?? Number.POSITIVE_INFINITY) - 1e-9) continue;
      ways.set(edge.to, { length, from, ...(edge.layer !== undefined && { layer: edge.layer }) });
      open.add(edge.to);
    }
  }
  return ways;
}
