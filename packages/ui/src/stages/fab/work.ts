// The Fab stage does one thing at a time, in the order asked. Leaving a field saves it, so a click on Write or Build often
// comes while a save is under way. If that save is refused they must not run: they would order what the person just
// meant to change.

import { type Refusal, readRefusal } from "@gavrovesk/protocol/panel";
import { messageOf } from "@gavrovesk/protocol/text";
import { useEffect, useState } from "react";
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

const GESTURES = ["pointerdown", "keydown", "click"] as const;

export function useWork(afterEach: () => void): Work {
  const [busy, setBusy] = useState<Work["busy"]>(null);
  const [locks, setLocks] = useState(0);
  const [refusal, setRefusal] = useState<Refusal | null>(null);
  const [queue] = useState({ last: Promise.resolve(), refusals: 0, seen: 0 });

  // The press leaves the field and only the release clicks, so a quick refusal falls between the two. What counts as seen
  // is what was there at the press. The window hears of an event after the page's own handlers have.
  useEffect(() => {
    const see = () => {
      queue.seen = queue.refusals;
    };
    for (const gesture of GESTURES) addEventListener(gesture, see);
    return () => {
      for (const gesture of GESTURES) removeEventListener(gesture, see);
    };
  }, [queue]);

  const run: Run = useStable((label, operation) => {
    const { seen } = queue;
    const lock = label === "Saving" ? 0 : 1;
    const relabel = (next: BusyLabel) => setBusy({ label: next, since: Date.now() });
    setLocks((count) => count + lock);
    queue.last = queue.last.then(async () => {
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
