import { type MouseEvent, type PointerEvent as ReactPointerEvent, useRef, useState } from "react";
import { useOnChange } from "../kit.js";

/** A pointer that has rested for so long is not on its way to the next button. */
const RESTED_MS = 3000;
/** A click may jog the pointer so far, in pixels. */
const JOG = 5;

/**
 * Rows whose buttons add others on top. These wait until the pointer that pressed a button has left the list or come to rest:
 * they would push another row's button under it, and the next click would hit that. Where they have done so to a resting
 * pointer, its next click does nothing.
 */
export function useSteadyRows<Row extends { id: string }>(all: readonly Row[]) {
  const list = useRef<HTMLUListElement>(null);
  const [known, setKnown] = useState<ReadonlySet<string> | null>(null);
  /** What lay under the resting pointer before the rows moved, and how far that has gone since. */
  const rested = useRef<{ on: Element | null; gone: number } | null>(null);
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
      timer = setTimeout(() => {
        rested.current = { on: list.current?.querySelector("button:hover") ?? null, gone: 0 };
        showAll();
      }, RESTED_MS);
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
      onPointerMove: ({ movementX, movementY }: ReactPointerEvent) => {
        if (!rested.current) return;
        rested.current.gone += Math.hypot(movementX, movementY);
        if (rested.current.gone > JOG) rested.current = null;
      },
      onClickCapture: (event: MouseEvent) => {
        const before = rested.current;
        rested.current = null;
        const isOther = before && (event.target as Element).closest("button") !== before.on;
        if (isOther && event.detail > 0) event.stopPropagation();
      },
      onPointerLeave: ({ pointerType }: ReactPointerEvent) => void (pointerType === "touch" || showAll()),
    },
  };
}
