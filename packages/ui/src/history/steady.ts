import { type PointerEvent as ReactPointerEvent, useRef, useState } from "react";
import { useOnChange } from "../kit.js";

/**
 * Rows whose buttons add others on top. These wait until the pointer that pressed a button has left the list: they would push
 * another row's button under it, and the next click would hit that.
 */
export function useSteadyRows<Row extends { id: string }>(all: readonly Row[]) {
  const list = useRef<HTMLUListElement>(null);
  const [known, setKnown] = useState<ReadonlySet<string> | null>(null);
  const showAll = () => setKnown(null);
  useOnChange(known, () => {
    if (!known) return;
    // A finger leaves with every tap.
    const elsewhere = ({ target }: PointerEvent) => list.current?.contains(target as Node) || showAll();
    window.addEventListener("pointerdown", elsewhere, true);
    return () => window.removeEventListener("pointerdown", elsewhere, true);
  });
  return {
    rows: known ? all.filter(({ id }) => known.has(id)) : all,
    hold: () => setKnown((now) => now ?? new Set(all.map(({ id }) => id))),
    showAll,
    list: {
      ref: list,
      onPointerLeave: ({ pointerType }: ReactPointerEvent) => void (pointerType === "touch" || showAll()),
    },
  };
}
