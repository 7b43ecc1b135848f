// Changing one net of the connection plan, which agents write too, and the plan's words.

import { changedList } from "@gavrovesk/protocol/lists";
import type { ConnectionPlan, PlannedNet, PlanStatus } from "@gavrovesk/protocol/wire/library";

/**
 * The plan with one net added (`was` is null), replaced, or removed (`now` is null). `was` is the net as it was loaded:
 * an agent may have moved or changed it since, so it is looked for by its content, then by its name. What
 * the agent changed in it stays, unless the person changed the very same thing.
 */
export function withNet(plan: ConnectionPlan, was: PlannedNet | null, now: PlannedNet | null): ConnectionPlan {
  if (!was) return now ? { ...plan, nets: [...plan.nets, now] } : plan;
  const at = indexOfNet(plan.nets, was);
  if (at < 0 && now) throw new Error(`${was.name} is no longer in the plan.`);
  if (at < 0) return plan;
  return { ...plan, nets: now ? plan.nets.with(at, merged(was, now, plan.nets[at]!)) : plan.nets.toSpliced(at, 1) };
}

function merged(was: PlannedNet, mine: PlannedNet, theirs: PlannedNet): PlannedNet {
  const pins = changedList(was.pins, mine.pins, theirs.pins);
  return { name: mine.name, pins, note: mine.note === was.note ? theirs.note : mine.note };
}

export function indexOfNet(nets: readonly PlannedNet[], net: PlannedNet): number {
  const namesakes = nets.filter(({ name }) => name === net.name);
  const same = namesakes.find(({ pins, note }) => pins.join() === net.pins.join() && note === net.note);
  const found = same ?? (namesakes.length === 1 ? namesakes[0] : undefined);
  return found ? nets.indexOf(found) : -1;
}

export const PLAN_STATE_LABELS = { done: "Done", joined: "Name differs", partial: "Partial", todo: "To do" };

/** What to ask the agent for; null when all is done. */
export function planPrompt({ nets, parts }: PlanStatus): string | null {
  const names = nets.flatMap(({ name, state }) => (state === "done" ? [] : name)).join(", ");
  const refs = parts.flatMap(({ ref, placed }) => (placed ? [] : ref)).join(", ");
  if (names) {
    return `Complete the unfinished planned nets (connections_get lists them): ${names}. Place missing parts, edit with sch_edit and summarize the changes.`;
  }
  if (!refs) return null;
  return `Place the planned parts not yet in the schematic (connections_get lists them): ${refs}. Use the Brief’s place operation for each linked candidate (brief_get {id}).`;
}
