// What the versions of a change would be with just the older changes that stand now. What it replaced may have been
// undone since, and must not come back with its Undo; or it was done again, and has to.

import { placesSince, restoresInEffect } from "@gavrovesk/protocol/documents";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { changeBetween } from "../writers.js";
import { movedItems } from "./gone.js";
import { type Change, isSame, madeBy, timing } from "./order.js";
import type { PartStep, Reordered, Steps } from "./reordered.js";
import { itemsChanged } from "./without.js";

interface TimedStep extends PartStep {
  at: number;
}

/**
 * How a change is taken out of the design that is no Undo or restore itself. Null where nothing older that changed the
 * same items was undone or done again since.
 * @param asked the change as its last Redo brought it back, or the same
 * @param files those that it is about
 */
export async function withStanding(
  hub: Hub,
  projectId: string,
  asked: Change,
  change: Change,
  files: readonly string[],
): Promise<Reordered | null> {
  const since = await movedSince(hub, projectId, change, asked, files);
  if (since.length === 0) return null;
  const others = isSame(asked, change) ? since : await movedSince(hub, projectId, change, change, files);
  const own = await timed(hub, projectId, changeBetween(hub, projectId, change.to, change.after)?.steps ?? []);
  // Once all is out that has to be, what was done again finds what it had been made on.
  const back = inOrder(others.filter(({ isBack }) => isBack)).reverse();
  return {
    version: change.after,
    without: [...back, ...inOrder([...others, ...own])],
    with: [...back, ...inOrder(others)],
    files,
  };
}

interface Moved extends TimedStep {
  isBack: boolean;
}

/** The steps of other changes, no later than a version of the change, that were undone or done again since that. */
async function movedSince(
  hub: Hub,
  projectId: string,
  change: Change,
  since: Change,
  files: readonly string[],
): Promise<Moved[]> {
  const project = requireProject(hub, projectId);
  const restores = restoresInEffect(project);
  const redo = restores.findIndex((restore) => madeBy(restore, since));
  const end = restores[redo]?.at ?? (await timing(hub, projectId)(since.after));
  const count = redo < 0 ? restores.filter(({ at }) => at < end).length : redo + 1;
  const found: Moved[] = [];
  const itemsOf = async (steps: Steps) => (await itemsChanged(hub, projectId, steps)).ids;
  let items: ReadonlySet<string> | undefined;
  for (const { before: to, after, was, is } of placesSince(project, hub.state.threads, restores, count)) {
    const other = { to, after };
    if (isSame(other, change)) continue;
    const made = await timed(hub, projectId, changeBetween(hub, projectId, to, after)?.steps ?? []);
    // A design that began with a change has nothing that this could be made on again.
    const steps = made.filter(
      (step) => step.from !== null && step.at <= end && step.files.some((path) => files.includes(path)),
    );
    if (steps.length === 0) continue;
    items ??= await itemsOf(changeBetween(hub, projectId, change.to, change.after)?.steps ?? []);
    const ids = await itemsOf(steps);
    if (![...ids].some((id) => items!.has(id))) continue;
    if (was !== "partly" && is !== "partly") {
      found.push(...steps.map((step) => besideOf(step, is === "in")));
      continue;
    }
    const { out, back } = await movedItems(hub, projectId, other, restores[count]);
    for (const moved of [out, back]) {
      const kept = [...ids].filter((id) => !moved.has(id));
      if (moved.size > 0) found.push(...steps.map((step) => besideOf({ ...step, kept }, moved === back)));
    }
  }
  return found;
}

/** To take out what led back is to do it again. */
const besideOf = (step: TimedStep, isBack: boolean): Moved => ({
  ...step,
  ...(isBack && { from: step.to, to: step.from! }),
  isBeside: true,
  isBack,
});

async function timed(hub: Hub, projectId: string, steps: Steps): Promise<TimedStep[]> {
  const madeAt = timing(hub, projectId);
  return Promise.all(steps.map(async (step) => ({ ...step, at: await madeAt(step.to) })));
}

const inOrder = <Step extends TimedStep>(steps: readonly Step[]): Step[] => [...steps].sort((a, b) => a.at - b.at);
