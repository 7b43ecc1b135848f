// Tells what the way on to the end of a connection costs from each cell, seen from that end and without its
// bends. What lies straight ahead misleads a search where others' tracks stand: it looks at nearly every cell,
// and at each in every direction.

import type { Grid } from "../route/grid.js";
import { Heap } from "../route/heap.js";
import { cellsIn, DIRS } from "../route/points.js";
import { type Goal, NO_DIRECTION, octile, type Steps, type Surroundings } from "../route/search.js";

export interface Field {
  grid: Grid;
  /** By layer, as all that follow. */
  steps: readonly Steps[];
  around: readonly Surroundings[];
  /** Where the costs are noted: to make room for them takes long. */
  costs: () => Costs;
  /** What a step in each direction costs. */
  stepCosts: readonly (readonly number[])[];
  /** How much longer one into a cell counts. Cells go by their numbers. */
  longer: (layer: number, cell: number) => number;
  /** Whether the connection may end there. */
  endsOn: readonly boolean[];
  /** What a change of layer costs at a cell; null where none may be. */
  change: (cell: number) => number | null;
  /** And anywhere at least. */
  leastChange: number;
}

interface Costs {
  /** By cell and layer; infinite where no way on is known. */
  known: Float64Array;
  isSettled: Uint8Array;
  /** The first and the last that are noted. */
  noted: [number, number];
}

/** Makes room for them once it is asked for, and again each time as new. */
export function costsOf(grid: Grid, layers: number): () => Costs {
  let made: Costs | undefined;
  const size = grid.size * layers;
  return () => {
    if (made) {
      const { known, isSettled, noted } = made;
      known.fill(Number.POSITIVE_INFINITY, noted[0], noted[1] + 1);
      isSettled.fill(0, noted[0], noted[1] + 1);
      made = { known, isSettled, noted: [size, 0] };
    } else {
      const known = new Float64Array(size).fill(Number.POSITIVE_INFINITY);
      made = { known, isSettled: new Uint8Array(size), noted: [size, 0] };
    }
    return made;
  };
}

export interface Onward {
  /** The least cost from a cell on a layer; null where no way leads to the end, or none was found. */
  from: ((i: number, j: number, layer: number) => number) | null;
  /** How many cells it looked at. */
  cells: number;
}

/** Looks at no more cells than `most`; `haste` is the search's. */
export function costOnward(
  { grid, steps, around, costs, stepCosts, longer, endsOn, change, leastChange }: Field,
  goal: Goal,
  haste: number,
  most: number,
): Onward {
  const layers = steps.length;
  const { known, isSettled, noted } = costs();
  const open = new Heap();
  let cells = 0;
  const toStart = haste * grid.pitch;
  const enter = (place: number, i: number, j: number, cost: number) => {
    known[place] = cost;
    if (place < noted[0]) noted[0] = place;
    if (place > noted[1]) noted[1] = place;
    open.push(cost + toStart * octile(i, j), place);
  };
  const strides = grid.strides().map((stride) => stride * layers);
  for (const [i, j] of cellsIn(goal.box, grid.point(0, 0), grid.pitch))
    for (const [layer, step] of steps.entries())
      if (endsOn[layer] && step.isFree(i, j) && goal.join(grid.point(i, j), NO_DIRECTION, around[layer]!))
        enter(grid.number(i, j) * layers + layer, i, j, 0);
  while (open.size > 0) {
    const place = open.pop();
    if (isSettled[place]) continue;
    isSettled[place] = 1;
    if (++cells > most) break;
    const cost = known[place]!;
    const layer = place % layers;
    const cell = (place - layer) / layers;
    const j = grid.row(cell);
    const i = grid.column(cell, j);
    if (Math.abs(i) <= 1 && Math.abs(j) <= 1) {
      // The search goes elsewhere only where its way is barred here.
      const from = (i: number, j: number, layer: number) => {
        const place = grid.number(i, j) * layers + layer;
        return isSettled[place] ? known[place]! : cost + octile(i, j) * grid.pitch;
      };
      return { from, cells };
    }
    const each = 1 + longer(layer, cell);
    const step = steps[layer]!;
    const lengths = stepCosts[layer]!;
    for (let next = 0; next < 8; next++) {
      const near = place + strides[next]!;
      const total = cost + each * lengths[next]!;
      // Most are known for no dearer: that is seen sooner than whether the step is clear.
      if (known[near]! <= total || !step.may(cell, next)) continue;
      const by = DIRS[next]!;
      enter(near, i + by[0], j + by[1], total);
    }
    for (let other = 0; other < layers; other++) {
      const there = place - layer + other;
      if (other === layer || known[there]! <= cost + leastChange || !steps[other]!.isFreeAt(cell)) continue;
      const more = change(cell);
      if (more === null) break;
      if (known[there]! > cost + more) enter(there, i, j, cost + more);
    }
  }
  return { from: null, cells };
}
