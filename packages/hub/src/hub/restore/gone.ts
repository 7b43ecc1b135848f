// In which of its items a change is no longer in the design, where Undos, Redos and older versions
// have moved it piece by piece.

import { isNumbered } from "@gavrovesk/kicad/util";
import { type Course, coursesOf, type HeldPart, restoresInEffect } from "@gavrovesk/protocol/documents";
import { unique } from "@gavrovesk/protocol/lists";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { nameNow } from "../namethen.js";
import { changeBetween } from "../writers.js";
import { type Change, isInPart, isSame, madeBy } from "./order.js";
import { changedItems, itemsChanged } from "./without.js";

/** What a step of a change did in one of its files. */
export interface FileStep {
  from: string | null;
  to: string;
  path: string;
  course: Course;
}

/** All items of a step, by their uuids, and those of them that are out of the design. */
interface ItemsOut {
  all: readonly string[];
  out: readonly string[];
}

/**
 * The items, by their uuids, in which a change has been taken back since, and not in others: what has become of them is
 * no part of it. The change may be an Undo or a restore itself.
 */
export async function takenOutBefore(hub: Hub, projectId: string, asked: Change): Promise<string[]> {
  const project = requireProject(hub, projectId);
  const restores = restoresInEffect(project);
  const place = restores.findLastIndex((made) => madeBy(made, asked));
  // Otherwise it is in the design with all its items, or with none.
  if (!restores.slice(place + 1).some(isInPart)) return [];

  const now = restores.length;
  const courses = coursesOf(project, hub.state.threads, { to: asked.to, undid: asked.after });
  const isOwn = ({ before, after, hasMoved }: Course) =>
    place < 0 ? isSame({ to: before, after }, asked) : hasMoved(place, place + 1);
  const steps = courses.filter(isOwn).flatMap((course) =>
    fileSteps(hub, projectId, course).flatMap((step) => {
      const [part, next] = [heldOf(hub, projectId, step, now), heldOf(hub, projectId, step, now + 1)];
      return part && next ? { step, part, next } : [];
    }),
  );
  // To compare the items of a large board takes long.
  if (steps.every(({ part, next }) => part.isIn !== next.isIn && part.but.length + next.but.length === 0)) return [];

  const [gone, moving] = [new Set<string>(), new Set<string>()];
  for (const { step, part, next } of steps) {
    const { all, out } = await itemsOut(hub, projectId, step, part, now);
    const { out: then } = await itemsOut(hub, projectId, step, next, now + 1);
    for (const id of all) (out.includes(id) === then.includes(id) ? gone : moving).add(id);
  }
  return [...gone].filter((id) => !moving.has(id));
}

export const fileSteps = (hub: Hub, projectId: string, course: Course): FileStep[] =>
  (changeBetween(hub, projectId, course.before, course.after)?.steps ?? []).flatMap(({ from, to, files }) =>
    files.map((path) => ({ from, to, path, course })),
  );

/** What of a step the design held after so many restores; null where that can't be told. */
export const heldOf = (hub: Hub, projectId: string, { to, path, course }: FileStep, count: number): HeldPart | null =>
  course.held(count, to, (file) => nameNow(hub, projectId, file) === path);

/** The same by items. */
export async function itemsOut(
  hub: Hub,
  projectId: string,
  step: FileStep,
  part: HeldPart,
  count: number,
): Promise<ItemsOut> {
  const { from, to, path, course } = step;
  const items = await changedItems(hub, projectId, [{ from, to, files: [path] }]);
  const all = unique(items.map(({ key }) => key));
  if (part.but.length === 0) return { all, out: part.isIn ? [] : all };
  const left = new Map<RestoreRecord, readonly string[]>();
  for (const [place, restore] of restoresInEffect(requireProject(hub, projectId)).entries()) {
    const { before, after, items: names, uuids } = restore;
    if (!names) continue;
    const made =
      before && after && course.hasMoved(place, place + 1) ? [{ from: before, to: after, files: [path] }] : [];
    const { ids } = await itemsChanged(hub, projectId, made);
    const isNamed = (ref: string) => isNumbered(ref) && !ref.startsWith("#") && names.includes(ref);
    // Older logs have only names, which wires, labels and tracks share: what a restore left is as it was. So is a
    // footprint whose reference stays clear of a part that was left.
    const isLeft = ({ key, ref, refs = ref === undefined ? [] : [ref] }: (typeof items)[number]) =>
      uuids && !(path.endsWith(".kicad_pcb") && ref !== undefined)
        ? uuids.includes(key)
        : !ids.has(key) || refs.some(isNamed);
    left.set(restore, unique(items.filter(isLeft).map(({ key }) => key)));
  }
  const { isIn, but } = heldOf(hub, projectId, { ...step, course: course.named(left) }, count) ?? part;
  return { all, out: all.filter((key) => but.includes(key) === isIn) };
}
