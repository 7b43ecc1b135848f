// The largest rectangle of a region that nothing stands in.

import { areaOf, type Box } from "@gavrovesk/protocol/box";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import type { Blocker } from "../slots.js";

/** Null where the region is full. */
export function freeRoom(region: Box, blockers: readonly Blocker[]): Box | null {
  const taken = blockers.flatMap(({ box: { x1, y1, x2, y2 }, gap }) => {
    const box = { x1: x1 - gap, y1: y1 - gap, x2: x2 + gap, y2: y2 + gap };
    // Strict comparisons: what merely touches the region's side takes nothing from it.
    return box.x1 < region.x2 && box.x2 > region.x1 && box.y1 < region.y2 && box.y2 > region.y1 ? box : [];
  });
  const inside = (x: number) => Math.min(region.x2, Math.max(region.x1, x));
  // The largest free rectangle can be widened until its sides meet a blocker or the region, so
  // only these x need trying.
  const xs = unique([region.x1, region.x2, ...taken.flatMap(({ x1, x2 }) => [inside(x1), inside(x2)])]);
  xs.sort((a, b) => a - b);
  const rooms = xs.flatMap((x1, i) =>
    xs.slice(i + 1).flatMap((x2) => {
      const column = taken.filter((box) => box.x1 < x2 && box.x2 > x1).sort((a, b) => a.y1 - b.y1);
      let y1 = region.y1;
      const free: Box[] = [];
      // The empty box at the region's end closes the last gap.
      for (const box of [...column, { y1: region.y2, y2: region.y2 }]) {
        if (box.y1 > y1) free.push({ x1, y1, x2, y2: box.y1 });
        // A box may end before an earlier one does: after 0 to 10, one from 2 to 5 leaves y1 at
        // 10.
        y1 = Math.max(y1, box.y2);
      }
      return free;
    }),
  );
  return greatest(rooms, areaOf) ?? null;
}
