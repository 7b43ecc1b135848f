// Tells what the way on to the end of a connection costs from each cell, seen from that end and without its bends. What lies
// straight ahead misleads a search where others' tracks stand: it looks at nearly every cell, and at each in every direction.

import type { Grid } from "../route/grid.js";
import { Heap } from "../route/heap.js";
import { cellsIn, DIRS } from "../route/points.js";
import { type Goal, NO_DIRECTION, octile, type Steps, type Surroundings } from "../route/search.js";

export interface Field {
  grid: Grid;
  /** By layer, as all that follow. */
  steps: readonly Steps[];
  around: readonly Surroundings[];
  /** Where the costs are noted, those of the last time among them: to make room for them takes long. */
  costs: () => Costs;
  /** What a step in each direction costs. */
  stepCosts: readonly (readonly number[])[];
  /** How much longer one into a cell counts. */
  longer: (layer: number, i: number, j: number) => number;
  /** Whether the connection may end there. */
  endsOn: readonly boolean[];
  /** What a change of layer costs at a cell; null where none may be. */
  change: (i: number, j: number) => number | null;
  /** And anywhere at least. */
  leastChange: number;
}

interface Costs {
  /** By cell and layer. Good only where `reached` tells that one is. */
  known: Float64Array;
  reached: Uint8Array;
}

/** Makes room for them once it is asked for. */
export function costsOf(grid: Grid, layers: number): () => Costs {
  let made: Costs | undefined;
  const size = grid.size * layers;
  return () => {
    made ??= { known: new Float64Array(size), reached: new Uint8Array(size) };
    return made;
  };
}

export interface Onward {
  /** The least cost from a cell on a layer; null where no way leads to the end, or none was found. */
  from: ((i: number, j: number, layer: number) => number) | null;
  /** How many cells it looked at. */
  cells: number;
}

const UNKNOWN = 0;
const REACHED = 1;
const SETTLED = 2;

/** Looks at no more cells than `most`; `haste` is the search's. */
export function costOnward(
  { grid, steps, around, costs, stepCosts, longer, endsOn, change, leastChange }: Field,
  goal: Goal,
  haste: number,
  most: number,
): Onward {
  const layers = steps.length;
  const { known, reached } = costs();
  reached.fill(UNKNOWN);
  const open = new Heap();
  let cells = 0;
  const toStart = haste * grid.pitch;
  const isKnownFor = (place: number, cost: number) => reached[place] !== UNKNOWN && known[place]! <= cost;
  const enter = (place: number, i: number, j: number, cost: number) => {
    known[place] = cost;
    reached[place] ||= REACHED;
    open.push(cost + toStart * octile(i, j), place);
  };
  const strides = DIRS.map(([i, j]) => (grid.number(i, j) - grid.number(0, 0)) * layers);
  for (const [i, j] of cellsIn(goal.box, grid.point(0, 0), grid.pitch))
    for (const [layer, step] of steps.entries())
      if (endsOn[layer] && step.isFree(i, j) && goal.join(grid.point(i, j), NO_DIRECTION, around[layer]!))
        enter(grid.number(i, j) * layers + layer, i, j, 0);
  while (open.size > 0) {
    const place = open.pop();
    if (reached[place] === SETTLED) continue;
    reached[place] = SETTLED;
    if (++cells > most) break;
    const cost = known[place]!;
    const layer = place % layers;
    const [i, j] = grid.cell((place - layer) / layers);
    if (Math.abs(i) <= 1 && Math.abs(j) <= 1) {
      // The search goes elsewhere only where its way is barred here.
      const from = (i: number, j: number, layer: number) => {
        const place = grid.number(i, j) * layers + layer;
        return reached[place] === SETTLED ? known[place]! : cost + octile(i, j) * grid.pitch;
      };
      return { from, cells };
    }
    const each = 1 + longer(layer, i, j);
    const step = steps[layer]!;
    for (let next = 0; next < 8; next++) {
      const near = place + strides[next]!;
      const total = cost + each * stepCosts[layer]![next]!;
      if (isKnownFor(near, total) || !step.may(i, j, next)) continue;
      const [di, dj] = DIRS[next]!;
      enter(near, i + di, j + dj, total);
    }
    for (let other = 0; other < layers; other++) {
      // Most are known for no dearer: that is seen sooner than whether a via fits.
      if (other === layer || isKnownFor(place - layer + other, cost + leastChange) || !steps[other]!.isFree(i, j))
        continue;
      const more = change(i, j);
      if (more === null) break;
      if (!isKnownFor(place - layer + other, cost + more)) enter(place - layer + other, i, j, cost + more);
    }
  }
  return { from: null, cells };
}
