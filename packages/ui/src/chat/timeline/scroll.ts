// Keeps a timeline at its end until the person scrolls up.

import { useLayoutEffect, useRef, useState } from "react";
import { useStable } from "../../kit.js";

const AT_END_PX = 2;
const NEAR_END_PX = 48;
/** Of the rows, at least this much stays in sight above the spacer. */
const KEPT_PX = 80;

/** `view` scrolls; it holds `rows` and, below them, `spacer`. */
export function useStickToEnd() {
  const view = useRef<HTMLElement>(null);
  const rows = useRef<HTMLDivElement>(null);
  const spacer = useRef<HTMLDivElement>(null);
  const [sticking, setSticking] = useState(true);
  const last = useRef({ stick: true, top: 0 }).current;

  const toEnd = useStable(() => {
    if (!view.current) return;
    view.current.scrollTop = view.current.scrollHeight;
    last.top = view.current.scrollTop;
    setSticking((last.stick = true));
  });

  const onScroll = () => {
    const { scrollHeight, scrollTop, clientHeight } = view.current!;
    const distance = scrollHeight - scrollTop - clientHeight;
    last.stick = distance <= AT_END_PX || (scrollTop >= last.top && (last.stick || distance <= NEAR_END_PX));
    last.top = scrollTop;
    setSticking(last.stick);
  };

  // When rows shrink or the dock goes, the spacer takes up the room, so that what the person reads does not jump.
  useLayoutEffect(() => {
    let known: { view: number; rows: number; width: number } | null = null;
    let room = 0;
    const observer = new ResizeObserver(() => {
      if (!view.current || !rows.current || !spacer.current) return;
      const now = { view: view.current.clientHeight, rows: rows.current.offsetHeight, width: view.current.offsetWidth };
      if (last.stick && known) {
        const wanted = room + (now.view - known.view) - (now.rows - known.rows);
        // At another width every line has moved anyway.
        room = now.width === known.width ? Math.max(0, Math.min(now.view - KEPT_PX, wanted)) : 0;
        spacer.current.style.height = `${room}px`;
      }
      known = now;
      if (last.stick) toEnd();
    });
    observer.observe(view.current!);
    observer.observe(rows.current!);
    return () => observer.disconnect();
  }, [last, toEnd]);

  return { view, rows, spacer, sticking, toEnd, onScroll };
}
