// Cuts what was measured along a track into runs that are alike.

/** Neighbours with the same key, in their order. An item whose key is null stands alone. */
export function runsBy<Item>(items: readonly Item[], keyOf: (item: Item) => string | null): Item[][] {
  const runs: Item[][] = [];
  let before: string | null = null;
  for (const item of items) {
    const key = keyOf(item);
    if (key !== null && key === before) runs.at(-1)!.push(item);
    else runs.push([item]);
    before = key;
  }
  return runs;
}

/** KiCad's coordinates are whole nanometres, so a gap beside a slanted track wavers by a few of them. In mm. */
const WAVER = 0.00001;

/** The nearest count of steps. Usual gaps such as 0.127 mm lie just between two, and must always fall the same way. */
export const inSteps = (mm: number | null, step: number): number | null =>
  mm === null ? null : Math.round((mm + WAVER) / step);
