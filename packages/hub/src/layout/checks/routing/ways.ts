// How far it is by a net's copper, on one layer or through vias on all: what stands beside a pad may be parted from it
// by a track of another net.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { islandsByNet, itemsByNet, type NetItem } from "@gavrovesk/kicad/connectivity";
import { Heap } from "@gavrovesk/kicad/route";
import { SpatialIndex } from "@gavrovesk/kicad/spatial";
import { once } from "@gavrovesk/kicad/util";
import { boxCorners, grow } from "@gavrovesk/protocol/box";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { ThermalGrid } from "@gavrovesk/protocol/thermal";
import { cellAt, coverage, gridOver } from "@gavrovesk/thermal/grid";
import { isHole, ringsOf } from "./sheet.js";

/** In mm: slits between copper are wider, and so are a pour's necks. */
const CELL = 0.1;
/** A track that is fewer cells wide may lie across them so that none is half copper. */
const ACROSS = 2;
/** No maker draws a track of twice this. */
const LEAST = 0.025;
/** The share of a cell that is copper where a way leads. */
const SOLID = 0.5;
const LINES = 4;

/**
 * The ways from the pad of a net that stands at a place to the middles of other pads and vias, the nearest first, in mm
 * to about a twelfth. They keep to the pad's own layer, unless they may lead through vias and drilled pads.
 */
export type CopperWays = (
  from: Point,
  within: number,
  isEnd?: (item: NetItem) => boolean,
  mayChangeLayer?: boolean,
) => Iterable<number>;

const known = once((_: BoardFile) => new Map<string, CopperWays>());

/** Without `isEnd` the ways lead to what joins other layers. */
export function copperWays(board: BoardFile, net: string): CopperWays {
  const ways = known(board).get(net) ?? waysOn(board, net);
  known(board).set(net, ways);
  return ways;
}

function waysOn(board: BoardFile, net: string): CopperWays {
  const index = new SpatialIndex<NetItem>();
  for (const item of itemsByNet(board, new Set([net])).get(net) ?? []) index.add(item, item.box, item.layers);
  return function* (from, within, isEnd = isHole, mayChangeLayer = false) {
    // On the other side another pad of the net may reach over the same place.
    const pads = index.query(around(from, CELL), null).flatMap((item) => (item.kind === "pad" ? item : []));
    const [own] = greatest(pads, ({ at }) => -distance(at, from))?.layers ?? [];
    if (own === undefined) return;
    const box = around(from, within);
    const near = index.query(box, mayChangeLayer ? null : own);
    const widths = near.flatMap((item) => (item.kind === "track" ? item.width : []));
    const grid = gridOver([[boxCorners(box)]], 1, Math.min(CELL, Math.max(LEAST, Math.min(...widths) / ACROSS)));
    const layers = mayChangeLayer ? unique([own, ...near.flatMap((item) => [...item.layers])]) : [own];
    // The layers lie one below the other in one grid, with a bare row between them.
    const size = grid.nx * (grid.ny + 1);
    const cellsOf = (item: NetItem) => {
      const cell = "at" in item ? cellAt(grid, item.at) : null;
      return cell === null ? [] : layers.flatMap((layer, i) => (item.layers.has(layer) ? i * size + cell : []));
    };
    const ends = new Map<number, number>();
    for (const cell of near.filter(isEnd).flatMap(cellsOf)) ends.set(cell, (ends.get(cell) ?? 0) + 1);
    if (ends.size === 0) return;
    const holes = new Map(
      mayChangeLayer ? near.filter(isHole).flatMap((hole) => cellsOf(hole).map((cell, _, all) => [cell, all])) : [],
    );
    const copper = new Float64Array(size * layers.length);
    for (const [i, layer] of layers.entries()) {
      const there = near.filter((item) => item.layers.has(layer));
      copper.set(coverage(there.flatMap(ringsOf), grid, undefined, LINES), i * size);
    }
    yield* waysIn(grid, copper, cellAt(grid, from)!, within, ends, holes);
  };
}

const around = ([x, y]: Point, by: number) => grow({ x1: x, y1: y, x2: x, y2: y }, by);

/** Mostly a via stands right beside its pad, in mm. */
const BESIDE = 2;

const toOtherLayers = once((_: CopperWays) => new Map<string, number>());

/** The shortest way; infinite where none within so many mm leads to an end. */
export function shortestWay(ways: CopperWays, ...[from, within, ...which]: Parameters<CopperWays>): number {
  if (which.length > 0) return searchedWay(ways, from, within, ...which);
  // Several checks and the overlay ask for the same.
  const known = toOtherLayers(ways);
  const asked = `${from} ${within}`;
  const way = known.get(asked) ?? searchedWay(ways, from, within);
  known.set(asked, way);
  return way;
}

function searchedWay(ways: CopperWays, ...[from, within, ...which]: Parameters<CopperWays>): number {
  for (let reach = BESIDE; ; reach *= 2) {
    for (const way of ways(from, Math.min(reach, within), ...which)) return way;
    if (reach >= within) return Number.POSITIVE_INFINITY;
  }
}

/** Tells the pads of a net, as REF.PIN, that a track, a via or a pour has reached. */
export const drawnPads = once((board: BoardFile): ((net: string, pad: string) => boolean) => {
  const drawn = new Map<string, ReadonlySet<string>>();
  return (net, pad) => {
    const islands = drawn.has(net) ? [] : (islandsByNet(board, [net]).get(net) ?? []);
    const led = islands.filter((items) => items.some(({ kind }) => kind !== "pad")).flat();
    const own = drawn.get(net) ?? new Set(led.map(({ id }) => id));
    drawn.set(net, own);
    return own.has(pad);
  };
});

/**
 * The ways over a grid's cells of copper from one of them to those that hold ends, one for each end. A hole joins its
 * cells.
 */
function* waysIn(
  { nx, cell: size }: ThermalGrid,
  copper: ArrayLike<number>,
  from: number,
  within: number,
  ends: ReadonlyMap<number, number>,
  holes: ReadonlyMap<number, readonly number[]>,
): Generator<number> {
  const far = new Float64Array(copper.length).fill(Number.POSITIVE_INFINITY);
  const done = new Uint8Array(copper.length);
  const open = new Heap();
  const reach = (cell: number, length: number) => {
    if (length >= far[cell]! || length > within) return;
    far[cell] = length;
    open.push(length, cell);
  };
  const isSolid = (cell: number) => copper[cell]! >= SOLID;
  reach(from, 0);
  while (open.size > 0) {
    const cell = open.pop();
    if (done[cell]) continue;
    done[cell] = 1;
    for (let left = ends.get(cell) ?? 0; left > 0; left--) yield far[cell]!;
    for (const other of holes.get(cell) ?? []) if (isSolid(other)) reach(other, far[cell]!);
    for (let dx = -1; dx <= 1; dx++) {
      const x = (cell % nx) + dx;
      if (x < 0 || x >= nx || !isSolid(cell + dx)) continue;
      for (let dy = -1; dy <= 1; dy++) {
        // Past a corner where two cells meet there has to be copper beside it.
        const next = cell + dx + dy * nx;
        if (isSolid(cell + dy * nx) && isSolid(next)) reach(next, far[cell]! + (dx && dy ? size * Math.SQRT2 : size));
      }
    }
  }
}
