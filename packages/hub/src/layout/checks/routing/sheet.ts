// The copper of one net as a net of resistors: square cells, which are lumped into blocks where the copper is wide,
// joined by vias and pads in holes. It tells how a current divides between narrow ways. Lengths are mm.

import type { NetItem, PadItem, ViaItem } from "@gavrovesk/kicad/connectivity";
import { padRings } from "@gavrovesk/kicad/em";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { once } from "@gavrovesk/kicad/util";
import { areaOf, boxCorners } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { ThermalGrid } from "@gavrovesk/protocol/thermal";
import { cellAt, coverage, gridOver, type Polygon, windowOf } from "@gavrovesk/thermal/grid";

/**
 * The narrowest pours have one of these across them, and the slit that a track of another net
 * makes has one without copper.
 */
export const CELL = 0.2;
/** More cells in all layers take too long. */
const MOST = 1.5e6;
/** A cell with less of a pour counts as having none, or it would join what a slit parts. */
const LEAST = 0.3;
/** How many lines through each row of cells tell how much copper these have. */
const LINES = 4;
/** By how much the cells may mistake where the copper's edge is. */
const ROUGH = CELL / 4;
/** How far the copper round a pad may consist of narrow spokes. */
const SPOKES = 1;

export interface Layer {
  name: string;
  thickness: number;
}

export interface Sheets {
  grid: ThermalGrid;
  layers: readonly Layer[];
  /** The share of each cell that is copper, one layer after the other. */
  copper: Float32Array;
  /** Each cell's node: wide copper in one block is one, a cell of narrow copper by itself. -1 without copper. */
  nodes: Int32Array;
  count: number;
  /** The first so many nodes are blocks. */
  blocks: number;
  /** The cells in which vias or pads lead to the other layers. */
  holes: ReadonlySet<number>;
}

/**
 * `width` is how wide copper is to be to count as wide; that round the `ends` does in any case. Null
 * where there are too many cells.
 */
export function sheetsOf(
  items: readonly NetItem[],
  layers: readonly Layer[],
  ends: readonly NetItem[],
  width: number,
): Sheets | null {
  const box = boxOf(items.flatMap((item) => boxCorners(item.box)));
  if (areaOf(box) * layers.length > MOST * CELL ** 2) return null;
  const grid = gridOver([[boxCorners(box)]], layers.length, CELL);
  const size = grid.nx * grid.ny;
  const copper = new Float32Array(size * layers.length);
  const wide = new Uint8Array(copper.length);
  for (const [l, { name }] of layers.entries()) {
    const covered = (some: readonly NetItem[]) => {
      const rings = some.flatMap((item) => (item.layers.has(name) ? ringsOf(item) : []));
      return coverage(rings, grid, undefined, LINES);
    };
    const drawn = covered(items.filter(({ kind }) => kind !== "fill"));
    const own = covered(items).map((share, c) => (share >= LEAST ? share : drawn[c]! > 0 ? LEAST : 0));
    const inside = distances(grid, own, (share) => share === 0, 1);
    // The middle of an empty cell is half a cell beyond the copper's edge.
    const toWide = distances(grid, inside, (far) => far * CELL >= (width + CELL) / 2 + ROUGH);
    const toPad = distances(grid, covered(ends), (share) => share > 0);
    for (let c = 0; c < size; c++) {
      copper[l * size + c] = own[c]!;
      const isWide = toWide[c]! * CELL <= width / 2 || toPad[c]! * CELL <= SPOKES;
      wide[l * size + c] = Number(own[c]! > 0 && isWide);
    }
  }
  const holes = new Set(items.filter(isHole).flatMap(({ at }) => cellAt(grid, at) ?? []));
  return { grid, layers, copper, holes, ...nodesOf(grid, copper, wide) };
}

/** Whether it leads to other layers. */
export const isHole = (item: NetItem): item is PadItem | ViaItem =>
  item.kind === "via" || (item.kind === "pad" && item.layers.size > 1);

export const ringsOf = once((item: NetItem): readonly Polygon[] =>
  item.kind === "fill" ? [[item.poly]] : padRings(item.shape).map((ring) => [ring]),
);

/**
 * How far each cell is from the nearest one of some, in cells, to 8%; `edge` is how far the
 * outermost are from one outside.
 */
function distances(
  { nx, ny }: ThermalGrid,
  values: ArrayLike<number>,
  isOne: (value: number) => boolean,
  edge = Number.POSITIVE_INFINITY,
): Float32Array {
  // With a border round it, no cell lacks a neighbour.
  const across = nx + 2;
  const far = new Float32Array(across * (ny + 2)).fill(edge - 1);
  const start = (y: number) => (y + 1) * across + 1;
  for (let y = 0; y < ny; y++)
    for (let x = 0; x < nx; x++) far[start(y) + x] = isOne(values[y * nx + x]!) ? 0 : Number.POSITIVE_INFINITY;
  const near = (p: number, way: 1 | -1) => {
    const straight = Math.min(far[p - way]!, far[p - way * across]!) + 1;
    const aslant = Math.min(far[p - way * (across - 1)]!, far[p - way * (across + 1)]!) + Math.SQRT2;
    far[p] = Math.min(far[p]!, straight, aslant);
  };
  for (let y = 0; y < ny; y++) for (let x = 0; x < nx; x++) near(start(y) + x, 1);
  for (let y = ny - 1; y >= 0; y--) for (let x = nx - 1; x >= 0; x--) near(start(y) + x, -1);
  const found = new Float32Array(nx * ny);
  for (let y = 0; y < ny; y++) found.set(far.subarray(start(y), start(y) + nx), y * nx);
  return found;
}

/** The side of a block, in cells. */
const BLOCK = 8;

function nodesOf({ nx, ny }: ThermalGrid, copper: Float32Array, wide: Uint8Array) {
  const size = nx * ny;
  const nodes = new Int32Array(copper.length).fill(-1);
  const blockOf = (c: number) => Math.floor(c / nx / BLOCK) * nx + Math.floor((c % nx) / BLOCK);
  let count = 0;
  for (let first = 0; first < wide.length; first++) {
    if (!wide[first] || nodes[first]! >= 0) continue;
    const block = blockOf(first % size);
    const queue = [first];
    nodes[first] = count;
    const visit = (p: number) => {
      if (!wide[p] || nodes[p]! >= 0 || blockOf(p % size) !== block) return;
      nodes[p] = count;
      queue.push(p);
    };
    for (const p of queue) {
      const c = p % size;
      if (c % nx > 0) visit(p - 1);
      if ((c + 1) % nx > 0) visit(p + 1);
      if (c >= nx) visit(p - nx);
      if (c + nx < size) visit(p + nx);
    }
    count++;
  }
  const blocks = count;
  for (let p = 0; p < nodes.length; p++) if (copper[p]! > 0 && nodes[p]! < 0) nodes[p] = count++;
  return { nodes, count, blocks };
}

/** The node that holds a pad. */
export function nodeOf({ grid, layers, nodes }: Sheets, pad: NetItem): number | undefined {
  const first = layers.findIndex(({ name }) => pad.layers.has(name)) * grid.nx * grid.ny;
  const window = windowOf(grid, pad.box)!;
  const cells = [...coverage(ringsOf(pad), grid, window, LINES)].flatMap((share, i) => {
    const cell = (window.iy0 + Math.floor(i / window.nx)) * grid.nx + window.ix0 + (i % window.nx);
    return share > 0 && nodes[first + cell]! >= 0 ? nodes[first + cell]! : [];
  });
  return cells[0];
}

export const middleOf = ({ x0, y0, nx }: ThermalGrid, cell: number): Point => [
  x0 + ((cell % nx) + 0.5) * CELL,
  y0 + (Math.floor(cell / nx) + 0.5) * CELL,
];

/** What flows in a cell of a layer, in A for each mm across, by its direction: nothing amid wide copper. */
export type Flow = (layer: number, cell: number) => Point;

/** Much better than copper between cells. */
const WIRE = 1;

/**
 * `ends` are the nodes by which each part is joined to the copper, and what comes in there, in A; all add up to 0.
 * Between its nodes a part, or the cable that is plugged into it, leads on. Null where no copper joins these.
 */
export function spread(sheets: Sheets, ends: readonly { nodes: readonly number[]; amps: number }[]): Flow | null {
  const { grid, layers, nodes, count } = sheets;
  const { nx, ny } = grid;
  const size = nx * ny;
  const between = conductanceIn(sheets);
  const links = linksIn(sheets, between);
  const into = new Map<number, number>();
  for (const { nodes: own, amps } of ends) {
    into.set(own[0]!, (into.get(own[0]!) ?? 0) + amps);
    for (const node of own.slice(1)) if (node !== own[0]) link(links, own[0]!, node, WIRE);
  }
  const volts = areJoined(count, links, [...into.keys()]) ? voltsIn(count, links, into) : null;
  if (!volts) return null;
  return (l, c) => {
    const [p, thickness] = [l * size + c, layers[l]!.thickness];
    const amps = (from: number, to: number) => {
      const conductance = between(from, to, thickness);
      return conductance > 0 ? conductance * (volts[nodes[from]!]! - volts[nodes[to]!]!) : 0;
    };
    const x = (c % nx > 0 ? amps(p - 1, p) : 0) + ((c + 1) % nx > 0 ? amps(p, p + 1) : 0);
    const y = (c >= nx ? amps(p - nx, p) : 0) + (c + nx < size ? amps(p, p + nx) : 0);
    return [x / 2 / CELL, y / 2 / CELL];
  };
}

/** Of the copper from the middle of one cell to that of the next; 0 within a node. */
type Conductance = (cell: number, next: number, thickness: number) => number;

const conductanceIn =
  ({ copper, nodes, blocks }: Sheets): Conductance =>
  (p, q, thickness) => {
    const [one, other] = [copper[p]!, copper[q]!];
    if (one === 0 || other === 0 || nodes[p] === nodes[q]) return 0;
    const length = nodes[p]! < blocks && nodes[q]! < blocks ? BLOCK : 1;
    return (2 * thickness * one * other) / (one + other) / length;
  };

/** Resistors between nodes. */
interface Links {
  from: number[];
  to: number[];
  conductance: number[];
}

function link(links: Links, from: number, to: number, conductance: number): void {
  links.from.push(from);
  links.to.push(to);
  links.conductance.push(conductance);
}

function linksIn({ grid: { nx, ny }, layers, copper, nodes, holes }: Sheets, between: Conductance): Links {
  const size = nx * ny;
  const links: Links = { from: [], to: [], conductance: [] };
  const join = (p: number, q: number, thickness: number) => {
    const conductance = between(p, q, thickness);
    if (conductance > 0) link(links, nodes[p]!, nodes[q]!, conductance);
  };
  for (const [l, { thickness }] of layers.entries()) {
    for (let c = 0; c < size; c++) {
      if ((c + 1) % nx > 0) join(l * size + c, l * size + c + 1, thickness);
      if (c + nx < size) join(l * size + c, l * size + c + nx, thickness);
    }
  }
  // Whether vias carry what flows in them is judged by itself.
  for (const c of holes) {
    const met = layers.flatMap(({ thickness }, l) => (copper[l * size + c]! > 0 ? { p: l * size + c, thickness } : []));
    for (const [i, { p, thickness }] of met.slice(1).entries()) join(met[i]!.p, p, thickness);
  }
  return links;
}

function areJoined(count: number, { from, to }: Links, some: readonly number[]): boolean {
  const parent = Int32Array.from({ length: count }, (_, i) => i);
  const rootOf = (node: number) => {
    let root = node;
    while (parent[root] !== root) root = parent[root] = parent[parent[root]!]!;
    return root;
  };
  for (const [i, node] of from.entries()) parent[rootOf(node)] = rootOf(to[i]!);
  return some.every((node) => rootOf(node) === rootOf(some[0]!));
}

const ROUNDS = 3000;
/** The share of the current that may be missing at a node. */
const EXACT = 1e-3;

/** By conjugate gradients, each node weighed by its own conductance. */
function voltsIn(
  count: number,
  { from, to, conductance }: Links,
  into: ReadonlyMap<number, number>,
): Float64Array | null {
  const vector = () => new Float64Array(count);
  const [volts, missing, way, through, own] = [vector(), vector(), vector(), vector(), vector()];
  for (const [i, each] of conductance.entries()) {
    own[from[i]!]! += each;
    own[to[i]!]! += each;
  }
  for (const [node, amps] of into) missing[node] = amps;
  const enough = EXACT * Math.max(...[...into.values()].map(Math.abs));
  let before = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round++) {
    if (missing.every((amps) => Math.abs(amps) < enough)) return volts;
    let left = 0;
    for (let i = 0; i < count; i++) if (own[i]! > 0) left += missing[i]! ** 2 / own[i]!;
    for (let i = 0; i < count; i++) if (own[i]! > 0) way[i] = missing[i]! / own[i]! + (left / before) * way[i]!;
    before = left;
    through.fill(0);
    let along = 0;
    for (let i = 0; i < from.length; i++) {
      const drop = way[from[i]!]! - way[to[i]!]!;
      through[from[i]!]! += conductance[i]! * drop;
      through[to[i]!]! -= conductance[i]! * drop;
      along += conductance[i]! * drop ** 2;
    }
    for (let i = 0; i < count; i++) {
      volts[i]! += (left / along) * way[i]!;
      missing[i]! -= (left / along) * through[i]!;
    }
  }
  return null;
}
