// How narrow a net's pours are where its current flows (LW-601). Most lead round a narrow place, so what flows through
// one is worked out from how the current divides; and the copper at both ends of a short one keeps it cool.

import { shapeDistance } from "@gavrovesk/kicad/board";
import { isPour, itemsByNet, type NetItem } from "@gavrovesk/kicad/connectivity";
import { copperItems, entersPolygon } from "@gavrovesk/kicad/route";
import { fillHolds, SpatialIndex } from "@gavrovesk/kicad/spatial";
import { refOf } from "@gavrovesk/kicad/steproute";
import { pours } from "@gavrovesk/kicad/zones";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { greatest, groupBy, sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { cellAt } from "@gavrovesk/thermal/grid";
import type { Verdicts } from "../verdicts.js";
import { figure, mm, spot } from "../words.js";
import { feedOf } from "./feed.js";
import type { Routed } from "./nets.js";
import { CELL, type Flow, isHole, middleOf, nodeOf, type Sheets, sheetsOf, spread } from "./sheet.js";
import { coolLength, STRONG, thicknessOn, widthsFor } from "./sizes.js";

interface Neck {
  layer: string;
  /** Its worst place. */
  at: Point;
  /** In mm, and how wide it ought to be for what flows there. */
  width: number;
  needed: number;
  amps: number;
  /** For how long it is too narrow, in mm. */
  length: number;
  /** What flows all along it, in A for each mm across. */
  density: number;
}

/** Only of the whole board: it takes too long after every edit. */
export function pourNecks(out: Verdicts, routed: Routed) {
  const { board, rows, only, deltaT } = routed;
  if (only) return;
  const thickness = thicknessOn(routed);
  const filled = pours(board).flatMap(({ net, fills }) =>
    fills.size > 0 && (isGround(net) || rows.has(net)) ? net : [],
  );
  const measured = new Set<string>();
  const carried: string[] = [];
  for (const name of sortedNames(filled)) {
    const feed = feedOf(routed, name);
    if (!feed || feed.all < STRONG) continue;
    const necks = necksOf(routed, name, feed.pads, feed.all);
    if (!necks) continue;
    measured.add(name);
    const [warm, cool] = [true, false].map((isWarm) =>
      greatest(
        necks.filter((neck) => neck.length > coolLength(neck.density, thickness(neck.layer), deltaT) === isWarm),
        ({ needed, width }) => needed / width,
      ),
    );
    if (warm) {
      const { at, layer, width, length, amps, needed } = warm;
      const text = `${name}: its pour on ${layer} is too narrow for ${Math.round(length)} mm at ${spot(at)}: ${mm(width)} there carry ${figure(amps, 1)} A; IPC-2221 needs ${mm(needed)} for a rise of ${deltaT} °C.`;
      out.hit("LW-601", name, text, { about: "pour", at, missed: [width, needed] });
      continue;
    }
    const narrow =
      cool &&
      `, ${figure(cool.amps, 1)} A of it through ${mm(cool.width)} at ${spot(cool.at)} on ${cool.layer}, which is so short that it stays cool`;
    carried.push(`${name} ${figure(feed.all, 1)} A${narrow ?? ""}`);
  }
  if (carried.length > 0) out.fact("Pours carry", carried.join("; "));
  const left = cutPours(routed).filter((name) => !measured.has(name));
  const told = left.map((name) => `${name} (${figure(rows.get(name)!.current!, 3)} A)`);
  if (told.length > 0)
    out.fact(
      "Not measured",
      `how narrow other nets’ tracks leave the pours of ${told.join(", ")}: these are too large, or it isn’t clear between which parts their current flows`,
    );
}

/** The supplies whose pours are cut by tracks of other nets. */
function cutPours({ board, rows }: Routed): string[] {
  const tracks = copperItems(board).filter(({ kind }) => kind !== "via");
  const cut = pours(board).filter(
    (pour) =>
      !isGround(pour.net) &&
      (rows.get(pour.net)?.current ?? 0) >= STRONG &&
      tracks.some(
        (item) =>
          item.net !== pour.net &&
          pour.fills.has(item.layers[0]!) &&
          pour.outline.some((polygon) => entersPolygon(item, polygon)),
      ),
  );
  return unique(cut.map(({ net }) => net));
}

/** A width that misses less than this share is left alone: what flows there is worked out to about a tenth. */
const SLIGHT = 0.2;

/** Where a net's pours are too narrow for what flows there; null where that can't be worked out. */
function necksOf(routed: Routed, net: string, feed: ReadonlyMap<string, number>, all: number): Neck[] | null {
  const { board, deltaT } = routed;
  const [thickness, widthOn] = [thicknessOn(routed), widthsFor(routed, { kind: "power" })];
  const needed = (layer: string, amps: number) => widthOn(layer, amps, deltaT);
  const items = itemsByNet(board, new Set([net])).get(net) ?? [];
  const layers = routed.layers.flatMap((name) =>
    items.some((item) => item.layers.has(name) && !isHole(item)) ? { name, thickness: thickness(name) } : [],
  );
  const ends = items.filter(({ kind, id }) => kind === "pad" && feed.get(id));
  const sheets = sheetsOf(items, layers, ends, Math.max(...layers.map(({ name }) => needed(name, all))));
  if (!sheets) return null;
  const byPart = [...groupBy(ends, ({ id }) => refOf(id)).values()].map((pads) => ({
    nodes: pads.flatMap((pad) => nodeOf(sheets, pad) ?? []),
    amps: sum(pads.map(({ id }) => feed.get(id)!)),
  }));
  if (byPart.some(({ nodes }) => nodes.length === 0)) return null;
  const flow = spread(sheets, byPart);
  return flow && narrowPlaces(sheets, flow, copperOf(items), needed, all);
}

/** What a place on a layer is made of. Tracks and pads are judged by themselves. */
type Copper = (at: Point, layer: string) => "pour" | "track" | null;

function copperOf(items: readonly NetItem[]): Copper {
  const [fills, others] = [new SpatialIndex<NetItem>(), new SpatialIndex<NetItem>()];
  for (const item of items) (isPour(item) ? fills : others).add(item, item.box, item.layers);
  const holds = (item: NetItem, at: Point) =>
    item.kind === "fill" ? fillHolds(item.poly, at) : shapeDistance(item.shape, at) <= 0;
  return (at, layer) => {
    if (others.some(at, layer, (item) => holds(item, at))) return "track";
    return fills.some(at, layer, (item) => holds(item, at)) ? "pour" : null;
  };
}

/** Between the places at which a neck's copper is looked for, in mm. */
const STEP = 0.02;
/** Necks are told apart from so far on, in mm. */
const APART = 1;
/** A neck is followed so far each way, in mm. */
const LONGEST = 50;

function narrowPlaces(
  { layers, grid }: Sheets,
  flow: Flow,
  copper: Copper,
  needed: (layer: string, amps: number) => number,
  all: number,
): Neck[] {
  const hot = layers.flatMap(({ name }, l) => {
    // The less flows through copper, the more for its width it may carry.
    const least = (1 - SLIGHT) * (all / needed(name, all));
    const cells = Array.from({ length: grid.nx * grid.ny }, (_, c) => ({ l, c, density: Math.hypot(...flow(l, c)) }));
    return cells.filter(({ density }) => density > least);
  });
  const seen: { l: number; at: Point; round: number }[] = [];
  const sectionAt = (l: number, at: Point) => {
    const layer = layers[l]!.name;
    if (copper(at, layer) !== "pour") return null;
    const isCopper = (place: Point) => copper(place, layer) !== null;
    const flowAt = (place: Point): Point => {
      const cell = cellAt(grid, place);
      return cell === null ? [0, 0] : flow(l, cell);
    };
    const section = across(at, isCopper, flowAt, needed(layer, all));
    seen.push({ l, at, round: Math.max(APART, section.width) });
    const wanted = needed(layer, section.amps);
    return section.width < (1 - SLIGHT) * wanted ? { ...section, at, needed: wanted } : null;
  };
  return hot
    .sort((one, other) => other.density - one.density)
    .flatMap(({ l, c }): Neck | [] => {
      const middle = middleOf(grid, c);
      const isSeen = seen.some((each) => each.l === l && distance(each.at, middle) < each.round);
      const first = isSeen ? null : sectionAt(l, middle);
      if (!first) return [];
      const onward = (way: number) => {
        const found = [first];
        for (const { at, along } of found) {
          const next = sectionAt(l, [at[0] + along[0] * way, at[1] + along[1] * way]);
          if (next && found.length * CELL < LONGEST) found.push(next);
        }
        return found.slice(1);
      };
      const sections = [first, ...onward(CELL), ...onward(-CELL)];
      const worst = greatest(sections, ({ needed, width }) => needed / width)!;
      const heat = sum(sections.map(({ amps, width }) => (amps / width) ** 2)) / sections.length;
      return { ...worst, layer: layers[l]!.name, length: sections.length * CELL, density: Math.sqrt(heat) };
    });
}

/** The copper across the current at a place, up to `most` on each side, and what flows through it. */
function across(at: Point, isCopper: (at: Point) => boolean, flowAt: (at: Point) => Point, most: number) {
  const [x, y] = flowAt(at);
  const along: Point = [x / Math.hypot(x, y), y / Math.hypot(x, y)];
  let [width, amps] = [0, 0];
  for (const side of [STEP, -STEP]) {
    const beside = (steps: number): Point => [at[0] - along[1] * steps * side, at[1] + along[0] * steps * side];
    let steps = 0;
    while (steps * STEP < most && isCopper(beside(steps + 0.5))) steps++;
    width += steps * STEP;
    // The cells at its edge hold some of the current, too.
    for (let i = 0; i < steps + CELL / STEP; i++) {
      const [dx, dy] = flowAt(beside(i + 0.5));
      amps += Math.abs(dx * along[0] + dy * along[1]) * STEP;
    }
  }
  return { width, amps, along };
}
