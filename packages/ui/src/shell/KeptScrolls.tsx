// Brings a stage's lists back to where the person had scrolled them. It stands before the stage, in the same parent: so
// it goes while the lists are still there to be read.

import { useLayoutEffect } from "react";
import type { Desk } from "../desk.js";
import type { StageId } from "../stages/list.js";

/** For lists whose contents are still being loaded. */
const PATIENCE_MS = 3000;
const HANDS = ["wheel", "pointerdown", "keydown"] as const;

export function KeptScrolls({ desk, stage }: { desk: Desk; stage: StageId }) {
  useLayoutEffect(() => {
    const kept = desk.own(`${stage} scrolls`, () => new Map<string, number>());
    const area = document.querySelector("main.stage")!;
    const left = new Map(kept);
    const reached = new Map<Element, number>();
    const restore = () => {
      for (const [name, list] of scrollAreas(area)) {
        const top = left.get(name);
        if (top === undefined) continue;
        // Something else has scrolled it back since, such as to an item that was asked for.
        const moved = list.scrollTop < (reached.get(list) ?? 0);
        if (!moved) list.scrollTop = top;
        reached.set(list, list.scrollTop);
        // A long list grows as it is scrolled.
        if (moved || Math.abs(list.scrollTop - top) <= 1) left.delete(name);
      }
      if (left.size === 0) stop();
    };
    const changes = new MutationObserver(restore);
    const stop = () => {
      changes.disconnect();
      clearTimeout(timer);
      for (const type of HANDS) removeEventListener(type, stop, true);
    };
    const timer = setTimeout(stop, PATIENCE_MS);
    for (const type of HANDS) addEventListener(type, stop, true);
    changes.observe(area, { childList: true, subtree: true });
    restore();
    return () => {
      stop();
      kept.clear();
      // Somebody who only passed by has not seen them yet.
      for (const [name, top] of left) kept.set(name, top);
      for (const [name, list] of scrollAreas(area)) if (list.scrollTop > 0) kept.set(name, list.scrollTop);
    };
  }, [desk, stage]);
  return null;
}

function scrollAreas(area: Element): [name: string, list: Element][] {
  const seen = new Map<string, number>();
  return [...area.querySelectorAll(".scroll")].map((list) => {
    const count = seen.get(list.className) ?? 0;
    seen.set(list.className, count + 1);
    return [`${list.className} ${count}`, list];
  });
}
