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

export interface Onward {
  /** The least cost from a cell on a layer; null where no way leads to the end, or none was found. */
  from: ((i: number, j: number, layer: number) => number) | null;
  /** How many cells it looked at. */
  cells: number;
}

/** Looks at no more cells than `most`; `haste` is the search's. */
export function costOnward(
  { grid, steps, around, stepCosts, longer, endsOn, change, leastChange }: Field,
  goal: Goal,
  haste: number,
  most: number,
): Onward {
  const layers = steps.length;
  const known = new Float64Array(grid.size * layers).fill(Number.POSITIVE_INFINITY);
  const settled = new Uint8Array(grid.size * layers);
  const open = new Heap();
  let cells = 0;
  const toStart = (i: number, j: number) => haste * grid.pitch * octile(i, j);
  const enter = (i: number, j: number, layer: number, cost: number) => {
    const place = grid.number(i, j) * layers + layer;
    if (known[place]! <= cost) return;
    known[place] = cost;
    open.push(cost + toStart(i, j), place);
  };
  for (const [i, j] of cellsIn(goal.box, grid.point(0, 0), grid.pitch))
    for (const [layer, step] of steps.entries())
      if (endsOn[layer] && step.isFree(i, j) && goal.join(grid.point(i, j), NO_DIRECTION, around[layer]!))
        enter(i, j, layer, 0);
  while (open.size > 0) {
    const place = open.pop();
    if (settled[place]) continue;
    settled[place] = 1;
    if (++cells > most) break;
    const cost = known[place]!;
    const layer = place % layers;
    const [i, j] = grid.cell((place - layer) / layers);
    if (Math.abs(i) <= 1 && Math.abs(j) <= 1) {
      // The search goes elsewhere only where its way is barred here.
      const from = (i: number, j: number, layer: number) => {
        const place = grid.number(i, j) * layers + layer;
        return settled[place] ? known[place]! : cost + octile(i, j) * grid.pitch;
      };
      return { from, cells };
    }
    const each = 1 + longer(layer, i, j);
    for (let next = 0; next < 8; next++) {
      const step = DIRS[next]!;
      const [i2, j2] = [i + step[0], j + step[1]];
      const total = cost + each * stepCosts[layer]![next]!;
      if (known[grid.number(i2, j2) * layers + layer]! <= total || !steps[layer]!.may(i, j, next)) continue;
      enter(i2, j2, layer, total);
    }
    for (let other = 0; other < layers; other++) {
      // Most are known for no dearer: that is seen sooner than whether a via fits.
      if (other === layer || known[place - layer + other]! <= cost + leastChange || !steps[other]!.isFree(i, j))
        continue;
      const more = change(i, j);
      if (more === null) break;
      enter(i, j, other, cost + more);
    }
  }
  return { from: null, cells };
}
