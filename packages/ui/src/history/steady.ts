import { type PointerEvent, useState } from "react";

/**
 * Rows that hold still while the pointer is on their list: others come on top, and would push another row's button
 * under it. Those wait until it leaves, and are to be told meanwhile. What the rows say goes on changing.
 */
export function useSteadyRows<Row extends { id: string }>(all: readonly Row[]) {
  const [held, setHeld] = useState<readonly string[] | null>(null);
  const showAll = () => setHeld(null);
  const now = new Map(all.map((row) => [row.id, row]));
  return {
    rows: held?.flatMap((id) => now.get(id) ?? []) ?? all,
    waiting: held ? all.filter(({ id }) => !held.includes(id)) : [],
    showAll,
    list: {
      // A finger is on no row before it taps.
      onPointerMove: ({ pointerType }: PointerEvent) =>
        pointerType !== "touch" && setHeld((ids) => ids ?? all.map(({ id }) => id)),
      onPointerLeave: showAll,
    },
  };
}
