// The Fab stage does one thing at a time, in the order asked. Leaving a field saves it, so a click on Write or Build often
// comes while a save is under way. If that save is refused they must not run: they would order what the person just
// meant to change.

import { type Refusal, readRefusal } from "@gavrovesk/protocol/panel";
import { messageOf } from "@gavrovesk/protocol/text";
import { useEffect, useRef, useState } from "react";
import { useStable } from "../../kit.js";

export type BusyLabel = "Saving" | "Building" | "Installing" | "Writing";

/** Settles when the operation has had its turn, and never fails. `relabel` also starts the seconds anew. */
export type Run = (
  label: BusyLabel,
  operation: (relabel: (label: BusyLabel) => void) => Promise<unknown>,
) => Promise<void>;

export interface Work {
  run: Run;
  busy: { label: BusyLabel; since: number } | null;
  /** More than saving is under way, or waits. */
  locked: boolean;
  refusal: Refusal | null;
}

export function useWork(afterEach: () => void): Work {
  const [busy, setBusy] = useState<Work["busy"]>(null);
  const [locks, setLocks] = useState(0);
  const [refusal, setRefusal] = useState<Refusal | null>(null);
  const [queue] = useState({ last: Promise.resolve(), refusals: 0 });
  const pressed = useButtonPress(() => queue.refusals);

  const run: Run = useStable((label, operation) => {
    const press = pressed.current;
    const seen = press?.refusals ?? queue.refusals;
    const lock = label === "Saving" ? 0 : 1;
    const relabel = (next: BusyLabel) => setBusy({ label: next, since: Date.now() });
    setLocks((count) => count + lock);
    queue.last = queue.last.then(async () => {
      await press?.ended;
      const refusedMeanwhile = queue.refusals > seen;
      try {
        if (refusedMeanwhile && label !== "Saving") return;
        if (!refusedMeanwhile) setRefusal(null);
        relabel(label);
        await operation(relabel);
      } catch (failure) {
        queue.refusals++;
        setRefusal(readRefusal(messageOf(failure)));
      } finally {
        setBusy(null);
        setLocks((count) => count - lock);
        afterEach();
      }
    });
    return queue.last;
  });
  return { run, busy, locked: locks > 0, refusal };
}

const RELEASES = ["pointerup", "pointercancel"] as const;

/**
 * The press of a button that is under way. The press leaves a field and only the release clicks, so the field's save waits
 * for both: a notice that came or went in between would move the button from under the pointer.
 */
function useButtonPress(refusals: () => number) {
  const press = useRef<{ refusals: number; ended: Promise<void> } | null>(null);
  const begin = useStable(({ button, target }: PointerEvent) => {
    if (button !== 0 || !(target instanceof Element && target.closest("button"))) return;
    const ended = new Promise<void>((resolve) => {
      const release = () => {
        for (const type of RELEASES) removeEventListener(type, release, true);
        // The click follows in the same task.
        setTimeout(() => {
          if (press.current?.ended === ended) press.current = null;
          resolve();
        });
      };
      for (const type of RELEASES) addEventListener(type, release, true);
    });
    press.current = { refusals: refusals(), ended };
  });
  useEffect(() => {
    addEventListener("pointerdown", begin, true);
    return () => removeEventListener("pointerdown", begin, true);
  }, [begin]);
  return press;
}
