// Turns a board's geometry into finite volumes: one node for each cell and copper layer, joined along the layers,
// through the dielectrics and down the barrels. Geometry comes in mm; everything made here is in SI units.

import type { ThermalGrid } from "@gavrovesk/protocol/thermal";
import { blocksOf, type CoarseBlocks } from "./coarse.js";
import {
  boxOfPolygons,
  cellAt,
  conductedAlong,
  coverage,
  gridOver,
  type Polygon,
  perimeter,
  windowOf,
} from "./grid.js";
import { type HeatSource, PLATING, type ThermalInput } from "./input.js";
import { type ThermalSystem, vector } from "./system.js";

export interface ThermalModel {
  grid: ThermalGrid;
  layers: number;
  system: ThermalSystem;
  /** The diagonal of conduction alone, to which each pass adds the air. */
  diag0: Float64Array;
  b: Float64Array;
  /** 1 for each cell that is on the board, and how many these are. */
  active: Uint8Array;
  cells: number;
  /** Of one cell. */
  area: number;
  boardArea: number;
  boardPerimeter: number;
  /** What a fan's air passes along. */
  flowLength: number;
  sources: PlacedSource[];
  blocks: CoarseBlocks | null;
}

export interface PlacedSource {
  id: string;
  layer: number;
  nodes: Int32Array;
  /** Into each of the nodes, and into all. */
  watts: Float64Array;
  total: number;
}

const MM = 0.001;
const K_COPPER = 385;
const FR4 = { kz: 0.3, kxy: 0.8 };

type Cells = Pick<ThermalModel, "grid" | "active" | "area" | "system">;
type Gap = { thickness: number; kz: number; kxy: number };

/** A copper layer; where it has no copper, the dielectrics beside it fill it. */
interface Sheet {
  thickness: number;
  /** Each cell's conductivity across the layer. */
  across: Float64Array;
}

export function buildModel(input: ThermalInput): ThermalModel {
  const { outline, dielectrics, kCopper = K_COPPER } = input;
  const layers = input.layers.length;
  if (layers < 1) throw new Error("No copper layers");
  if (dielectrics.length !== layers - 1)
    throw new Error(`${layers} copper layers need ${layers - 1} dielectrics, not ${dielectrics.length}`);

  const grid = gridOver(outline, layers, input.cell, input.maxUnknowns);
  const { nx, ny } = grid;
  const active = Uint8Array.from(coverage(outline, grid), (share) => Number(share >= 0.5));
  const cells = active.reduce((count, isOn) => count + isOn, 0);
  if (cells === 0) throw new Error("No cell of the grid is on the board");
  const area = (grid.cell * MM) ** 2;
  const size = { nx, nxy: nx * ny, n: nx * ny * layers };
  const system = { ...size, diag: vector(size), ax: vector(size), ay: vector(size), az: vector(size) };
  const board = { grid, active, area, system };

  const gaps = dielectrics.map(({ thickness, kz = FR4.kz, kxy = FR4.kxy }) => ({ thickness: thickness * MM, kz, kxy }));
  const sheets = input.layers.map(({ thickness, copper }, l) =>
    joinAlong(board, l, copper, thickness * MM, gaps.slice(Math.max(0, l - 1), l + 1), kCopper),
  );
  for (const [l, gap] of gaps.entries()) joinAcross(board, l, [sheets[l]!, gap, sheets[l + 1]!], input.vias, kCopper);

  const b = vector(size);
  const sources = input.sources.map((source) => {
    if (!(source.layer >= 0 && source.layer < layers)) throw new Error(`${source.id}: no layer ${source.layer}`);
    return placeSource(board, source);
  });
  for (const { nodes, watts } of sources) for (const [i, p] of nodes.entries()) b[p]! += watts[i]!;

  return {
    ...board,
    layers,
    diag0: conduction(board),
    b,
    cells,
    boardArea: cells * area,
    boardPerimeter: perimeter(outline) * MM,
    flowLength: Math.max(nx, ny) * grid.cell * MM,
    sources,
    blocks: blocksOf(nx, ny, layers, active, cells),
  };
}

/**
 * Joins a layer's cells along it. A gap between a pad and the pour beside it is mostly narrower than a cell, and holds
 * back far more heat than a cell with that much less copper would: so each strip of a cell conducts through its copper
 * and its gaps one after the other.
 */
function joinAlong(
  { grid, active, system: { nx, nxy, ax, ay } }: Cells,
  layer: number,
  polygons: readonly Polygon[],
  thickness: number,
  beside: readonly Gap[],
  kCopper: number,
): Sheet {
  const total = (of: (gap: Gap) => number) => beside.reduce((sum, gap) => sum + of(gap), 0);
  const fillXY = total(({ kxy }) => kxy / beside.length);
  const fillZ = total(({ kz }) => kz / beside.length);
  // The conductance of a square in W/K, with half of each dielectric beside the layer.
  const shareXY = total((gap) => (gap.kxy * gap.thickness) / 2);
  const [copper, bare] = [thickness * kCopper + shareXY, thickness * fillXY + shareXY];
  const conducts = (share: number) => (share > 1 - 1e-9 ? copper : 1 / (share / copper + (1 - share) / bare));

  const first = nxy + layer * nxy;
  const { x0, y0, ny } = grid;
  const { joined: rows, covered } = conductedAlong(polygons, grid, conducts);
  const turned = { ...grid, x0: y0, y0: x0, nx: ny, ny: nx };
  const { joined: columns } = conductedAlong(polygons, turned, conducts, true);
  for (let c = 0; c < nxy; c++) {
    if (!active[c]) continue;
    const [ix, iy] = [c % nx, Math.floor(c / nx)];
    if (ix + 1 < nx && active[c + 1]) ax[first + c] = rows[c]!;
    if (iy + 1 < ny && active[c + nx]) ay[first + c] = columns[ix * ny + iy]!;
  }
  return { thickness, across: covered.map((share) => share * kCopper + (1 - share) * fillZ) };
}

/** From a layer to the next: down the barrels, and through what their holes leave of the dielectric. */
function joinAcross(
  { grid, active, area, system: { nxy, az } }: Cells,
  layer: number,
  [upper, gap, lower]: [Sheet, Gap, Sheet],
  vias: ThermalInput["vias"],
  kCopper: number,
): void {
  const first = nxy + layer * nxy;
  const length = gap.thickness + upper.thickness / 2 + lower.thickness / 2;
  const holes = new Float64Array(nxy);
  for (const { at, drill, plating = PLATING, from, to } of vias) {
    const c = cellAt(grid, at);
    if (c === null || !active[c] || layer < Math.min(from, to) || layer >= Math.max(from, to)) continue;
    const wall = Math.min(plating, drill / 2) * MM;
    az[first + c]! += (kCopper * Math.PI * wall * (drill * MM - wall)) / length;
    holes[c]! += (Math.PI * (drill * MM) ** 2) / 4;
  }
  if (!(gap.kz > 0)) return;
  for (let c = 0; c < nxy; c++) {
    if (!active[c]) continue;
    const resistance =
      upper.thickness / 2 / upper.across[c]! + gap.thickness / gap.kz + lower.thickness / 2 / lower.across[c]!;
    az[first + c]! += Math.max(0, area - holes[c]!) / resistance;
  }
}

/** A node off the board gets 1, which keeps its rise at 0. */
function conduction({ active, system }: Cells): Float64Array {
  const { nx, nxy, n, ax, ay, az } = system;
  const diag = vector(system);
  for (let p = nxy; p < nxy + n; p++)
    diag[p] = active[p % nxy] ? ax[p]! + ax[p - 1]! + ay[p]! + ay[p - nx]! + az[p]! + az[p - nxy]! : 1;
  return diag;
}

/** The share of a pad that lies wholly off the board goes to the others. */
function placeSource(board: Cells, { id, layer, watts, pads }: HeatSource): PlacedSource {
  const placed = pads
    .map(({ shape, weight }) => {
      const cells = cellsUnder(board, shape);
      const area = cells.reduce((sum, { share }) => sum + share, 0);
      return { cells, area, weight: weight ?? area };
    })
    .filter(({ area, weight }) => area > 0 && weight > 0 && watts !== 0);
  const weights = placed.reduce((sum, { weight }) => sum + weight, 0);
  const heat = new Map<number, number>();
  for (const { cells, area, weight } of placed) {
    for (const { c, share } of cells) {
      const p = (layer + 1) * board.system.nxy + c;
      heat.set(p, (heat.get(p) ?? 0) + (watts * weight * share) / (weights * area));
    }
  }
  const each = Float64Array.from(heat.values());
  return { id, layer, nodes: Int32Array.from(heat.keys()), watts: each, total: each.reduce((sum, w) => sum + w, 0) };
}

function cellsUnder({ grid, active }: Cells, shape: Polygon): { c: number; share: number }[] {
  const window = windowOf(grid, boxOfPolygons([shape]));
  if (!window) return [];
  return [...coverage([shape], grid, window)].flatMap((share, i) => {
    const c = (window.iy0 + Math.floor(i / window.nx)) * grid.nx + window.ix0 + (i % window.nx);
    return share > 0 && active[c] ? { c, share } : [];
  });
}
