// Which parts were placed for a reason. It is told with the operation, so the board steps know it, not the layout plan.

import type { PcbStep } from "@gavrovesk/protocol/events";
import { movedPart } from "@gavrovesk/protocol/recorded";
import type { ThreadState } from "@gavrovesk/protocol/state";
import type { PlacedPart } from "../../layout/reasoned.js";

type StepOps = PcbStep["ops"];

/**
 * Where parts were put for a reason, unless they were put there without one later. Steps that were undone, or staged and never
 * applied, are among them: their parts stand elsewhere.
 */
export function reasonedPlaces(threads: readonly ThreadState[], projectId: string): PlacedPart[] {
  const steps = threads
    .flatMap(({ items }) => items.flatMap((item) => (item.kind === "pcb-step" ? item : [])))
    .filter((step) => step.projectId === projectId)
    .sort((a, b) => a.at - b.at);
  const places = new Map<string, PlacedPart | null>();
  for (const op of steps.flatMap(({ ops }) => ops)) {
    const ref = movedPart(op);
    if (ref !== undefined && op.at) places.set(`${ref} ${op.at.join(" ")}`, op.reason ? { ref, at: op.at } : null);
  }
  return [...places.values()].filter((place) => place !== null);
}

/** The parts whose last move had a reason. */
export function reasonedParts(ops: StepOps): string[] {
  const reasons = new Map<string, string | undefined>();
  for (const op of ops) {
    const ref = movedPart(op);
    if (ref !== undefined) reasons.set(ref, op.reason);
  }
  return [...reasons].flatMap(([ref, reason]) => (reason ? ref : []));
}
