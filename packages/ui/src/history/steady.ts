import { type PointerEvent as ReactPointerEvent, useRef, useState } from "react";
import { useOnChange } from "../kit.js";

/** A pointer that has rested for so long is not on its way to the next button. */
const RESTED_MS = 3000;

/**
 * Rows whose buttons add others on top. These wait until the pointer that pressed a button has left the list or come to rest:
 * they would push another row's button under it, and the next click would hit that.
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
  const waits = known !== null && all.some(({ id }) => !known.has(id));
  useOnChange(waits, () => {
    if (!waits) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const rest = () => {
      clearTimeout(timer);
      timer = setTimeout(showAll, RESTED_MS);
    };
    rest();
    window.addEventListener("pointermove", rest);
    return () => {
      clearTimeout(timer);
      window.removeEventListener("pointermove", rest);
    };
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
