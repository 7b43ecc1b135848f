// Which parts were placed for a reason, and which for a pin. It is told with the operation, so the board steps
// know it, not the layout plan.

import type { PcbStep } from "@gavrovesk/protocol/events";
import { movedPart } from "@gavrovesk/protocol/recorded";
import type { ThreadState } from "@gavrovesk/protocol/state";
import type { PartAtPin, PlacedPart } from "../../layout/reasoned.js";

type StepOps = PcbStep["ops"];

/**
 * Where parts were put for a reason, unless they were put there without one later. Steps that were undone, or staged
 * and never applied, are among them: their parts stand elsewhere.
 */
export function reasonedPlaces(threads: readonly ThreadState[], projectId: string): PlacedPart[] {
  const places = new Map<string, PlacedPart | null>();
  for (const op of opsIn(threads, projectId)) {
    const ref = movedPart(op);
    if (ref !== undefined && op.at) places.set(`${ref} ${op.at.join(" ")}`, isMeant(op) ? { ref, at: op.at } : null);
  }
  return [...places.values()].filter((place) => place !== null);
}

/** In their order, those of steps that were undone, or staged and never applied, among them. */
const opsIn = (threads: readonly ThreadState[], projectId: string): StepOps =>
  threads
    .flatMap(({ items }) => items.flatMap((item) => (item.kind === "pcb-step" ? item : [])))
    .filter((step) => step.projectId === projectId)
    .sort((a, b) => a.at - b.at)
    .flatMap(({ ops }) => ops);

/** The parts that somebody put beside a pin, the latest last. */
export const partsAtPins = (threads: readonly ThreadState[], projectId: string): PartAtPin[] =>
  atPins(opsIn(threads, projectId));

export const atPins = (ops: StepOps): PartAtPin[] =>
  ops.flatMap((op) => {
    const ref = movedPart(op);
    return ref !== undefined && op.serves !== undefined ? { ref, pin: op.serves, at: op.at } : [];
  });

/** The parts whose last move had a reason. */
export function reasonedParts(ops: StepOps): string[] {
  const last = new Map<string, StepOps[number]>();
  for (const op of ops) {
    const ref = movedPart(op);
    if (ref !== undefined) last.set(ref, op);
  }
  return [...last].flatMap(([ref, op]) => (isMeant(op) ? ref : []));
}

/** A side of the board is a reason by itself: whoever uses the part comes from there. */
const isMeant = ({ op, reason }: StepOps[number]): boolean => Boolean(reason) || op === "edge";
