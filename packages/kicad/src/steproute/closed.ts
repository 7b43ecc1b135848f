// Sees early that no way leads to the end of a connection. The search itself looks at every cell on its own side of what is
// in the way, in each direction that leads into it, before it gives up.

import { Heap } from "../route/heap.js";
import { cellsIn, DIRS } from "../route/points.js";
import { type Goal, type Grid, NO_DIRECTION, type Steps, type Surroundings } from "../route/search.js";

interface Cells {
  grid: Grid;
  /** By layer, as the next two. */
  steps: readonly Steps[];
  around: readonly Surroundings[];
  viaOk: (i: number, j: number) => boolean;
}

/** Whether nothing leads from the cells beside an end to the start. `endsOn` tells the end's layers. */
export function isClosedOff(
  { grid, steps, around, viaOk }: Cells,
  goal: Goal,
  endsOn: readonly boolean[],
  mayChangeLayer: boolean,
): boolean {
  const layers = steps.length;
  const seen = new Uint8Array(grid.size * layers);
  const open = new Heap();
  const enter = (i: number, j: number, layer: number) => {
    const place = grid.number(i, j) * layers + layer;
    if (seen[place]) return;
    seen[place] = 1;
    // Where there is a way, it is found soon.
    open.push(Math.hypot(i, j), place);
  };
  for (const [i, j] of cellsIn(goal.box, grid.point(0, 0), grid.pitch))
    for (const [layer, step] of steps.entries())
      if (endsOn[layer] && step.isFree(i, j) && goal.join(grid.point(i, j), NO_DIRECTION, around[layer]!))
        enter(i, j, layer);
  while (open.size > 0) {
    const place = open.pop();
    const layer = place % layers;
    const [i, j] = grid.cell((place - layer) / layers);
    if (Math.abs(i) <= 1 && Math.abs(j) <= 1) return false;
    for (const [next, [dx, dy]] of DIRS.entries()) if (steps[layer]!.may(i, j, next)) enter(i + dx, j + dy, layer);
    if (!mayChangeLayer || !viaOk(i, j)) continue;
    for (const [other, step] of steps.entries()) if (step.isFree(i, j)) enter(i, j, other);
  }
  return true;
}
