import { type ReactNode, useEffect, useRef } from "react";
import { useKeyedState } from "./hooks.js";

const BATCH = 40;

/**
 * For a list that may have thousands of rows: the first ones, and further ones whenever `more`, which belongs right
 * below them, comes into sight. A new `key` starts again with the first ones.
 */
export function useGrowingList<Row>(all: readonly Row[], key?: unknown): { rows: readonly Row[]; more: ReactNode } {
  const [count, setCount] = useKeyedState(key, BATCH);
  const more = count < all.length && <More key={count} onSeen={() => setCount(count + Math.max(BATCH, count >> 1))} />;
  return { rows: all.slice(0, count), more };
}

function More({ onSeen }: { onSeen(): void }) {
  const mark = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => entries.some((entry) => entry.isIntersecting) && onSeen());
    observer.observe(mark.current!);
    return () => observer.disconnect();
  }, [onSeen]);
  return <div ref={mark} className="more-rows" />;
}
