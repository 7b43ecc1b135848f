// Which parts were placed for a reason, and which for a pin. It is told with the operation, so the board steps
// know it, not the layout plan.

import type { PcbStep } from "@gavrovesk/protocol/events";
import { movedPart } from "@gavrovesk/protocol/recorded";
import type { ProjectState, ThreadState } from "@gavrovesk/protocol/state";
import { withNewNames } from "../../docstore/newnames.js";
import type { PartAtPin, PlacedPart } from "../../layout/reasoned.js";

type StepOps = PcbStep["ops"];

/**
 * Where parts were put for a reason, unless they were put there without one later. Steps that were undone, or staged
 * and never applied, are among them: their parts stand elsewhere.
 */
export function reasonedPlaces(threads: readonly ThreadState[], project: Project): PlacedPart[] {
  const places = new Map<string, PlacedPart | null>();
  for (const op of opsIn(threads, project)) {
    const ref = movedPart(op);
    if (ref !== undefined && op.at) places.set(`${ref} ${op.at.join(" ")}`, isMeant(op) ? { ref, at: op.at } : null);
  }
  return [...places.values()].filter((place) => place !== null);
}

type Project = Pick<ProjectState, "id" | "renumbered">;

/**
 * In their order, those of steps that were undone, or staged and never applied, among them. KiCad may have annotated
 * their parts anew since: they are called as they are now.
 */
function opsIn(threads: readonly ThreadState[], { id, renumbered = [] }: Project): StepOps {
  const steps = threads
    .flatMap(({ items }) => items.flatMap((item) => (item.kind === "pcb-step" ? item : [])))
    .filter(({ projectId }) => projectId === id)
    .sort((a, b) => a.at - b.at);
  let ops: StepOps = [];
  let next = 0;
  for (const { parts, savedAt, at = savedAt } of renumbered) {
    if (parts.length === 0) continue;
    const end = steps.findLastIndex((step) => step.at < at) + 1;
    ops = withNewNames([...ops, ...opsOf(steps.slice(next, end))], { parts, nets: [] });
    next = Math.max(next, end);
  }
  return [...ops, ...opsOf(steps.slice(next))];
}

const opsOf = (steps: readonly PcbStep[]): StepOps => steps.flatMap(({ ops }) => ops);

/** The parts that somebody put beside a pin, the latest last. */
export const partsAtPins = (threads: readonly ThreadState[], project: Project): PartAtPin[] =>
  atPins(opsIn(threads, project));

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
