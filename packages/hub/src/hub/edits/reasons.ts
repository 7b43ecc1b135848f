// Which parts were placed for a reason. It is told with the operation, so the board steps know it, not the layout plan.

import type { PcbStep } from "@gavrovesk/protocol/events";
import { movedPart } from "@gavrovesk/protocol/recorded";
import type { ThreadItemOf, ThreadState } from "@gavrovesk/protocol/state";

type StepOps = PcbStep["ops"];

/** The operations that made a project's board what it is for a chat, the oldest first. */
export function boardHistory(
  threads: readonly ThreadState[],
  { projectId, threadId }: { projectId: string; threadId: string | null },
): StepOps {
  const isOn = ({ inDraft, closed, ...step }: ThreadItemOf<"pcb-step">, by: string) =>
    step.projectId === projectId && (!inDraft || (closed ? closed === "approved" : by === threadId));
  return threads
    .flatMap(({ id, items }) => items.flatMap((item) => (item.kind === "pcb-step" && isOn(item, id) ? item : [])))
    .sort((a, b) => a.at - b.at)
    .flatMap(({ ops }) => ops);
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
