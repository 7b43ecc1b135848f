// An Undo or Redo after something older was undone or done again. What a change replaced may be gone by then, and must
// not come back with its Undo; or it is there again, and has to. So the changes that stand are laid over an older
// version, one after the other: once as the design is, and once as the Undo is to leave it.

import { type Course, coursesOf, type HeldPart, restoresInEffect, TOLD_APART } from "@gavrovesk/protocol/documents";
import { labelOnNet } from "@gavrovesk/protocol/kicad/compare";
import { unique } from "@gavrovesk/protocol/lists";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { nameNow } from "../namethen.js";
import { changeBetween } from "../writers.js";
import { namesIn } from "./clash.js";
import { type Change, isSame, madeBy, originOf, takesBack, timing, undoneIn } from "./order.js";
import { changedItems, itemsChanged } from "./without.js";

export type Steps = readonly PartStep[];

export interface PartStep {
  from: string | null;
  to: string;
  files: readonly string[];
  /** The items, by their uuids, in which it stays; of a step that is laid over a version, those that it leaves. */
  kept?: readonly string[];
}

/** What is laid over a version for the design without a change, and with it; the oldest step comes first. */
export interface Reordered {
  version: string;
  without: Steps;
  with: Steps;
  /** All that the change is about; an Undo of it may have had nothing to do in some. */
  files: readonly string[];
  /** To take it out only brings something back. */
  comesBack: boolean;
}

/** What a step did in one of its files. */
interface FileStep {
  from: string | null;
  to: string;
  path: string;
  at: number;
  course: Course;
}

/** How a change comes to be taken out; null where nothing older that has to do with it was undone or done again since. */
export async function reordered(hub: Hub, projectId: string, asked: Change): Promise<Reordered | null> {
  const project = requireProject(hub, projectId);
  const restores = restoresInEffect(project);
  const madeAt = timing(hub, projectId);
  const taken = restores.findLastIndex((restore) => madeBy(restore, asked));
  const end = restores[taken]?.at ?? (await madeAt(asked.after));
  const countAt = (at: number) => restores.filter((restore) => restore.at < at).length;
  const since = taken < 0 ? countAt(end) : taken + 1;
  const now = restores.length;
  const isOwn = ({ before, after }: Course) => isSame({ to: before, after }, asked);
  if (since === now) return null;
  // An older version that has been taken back has no part in what became of its changes since.
  const isOver = taken >= 0 && restores.slice(since).some((restore) => takesBack(restore, restores[taken]!));
  const courses = coursesOf(project, hub.state.threads, { to: asked.to, undid: asked.after });
  if (!isOver && !courses.some((course) => !isOwn(course) && course.hasMoved(since, now))) return null;

  const stepsOf = async (courses: readonly Course[]): Promise<FileStep[]> => {
    const steps: FileStep[] = [];
    for (const course of courses)
      for (const { from, to, files } of changeBetween(hub, projectId, course.before, course.after)?.steps ?? [])
        for (const path of files.filter((path) => TOLD_APART.test(path)))
          steps.push({ from, to, path, at: await madeAt(to), course });
    return steps.sort((a, b) => a.at - b.at);
  };
  // Of thousands of changes, few have ever been undone.
  const counts = [...restores.keys(), now];
  const steps = await stepsOf(courses.filter(({ hasMoved }) => counts.some((count) => hasMoved(count, count + 1))));
  const held = (step: FileStep, count: number) =>
    step.course.held(count, step.to, (file) => nameNow(hub, projectId, file) === step.path);
  const differs = (step: FileStep, one: number, other: number) =>
    JSON.stringify(held(step, one)) !== JSON.stringify(held(step, other));

  const moving = steps.filter((step) => differs(step, now, now + 1));
  const first = moving[0];
  if (!first) return isOver ? { version: asked.after, without: [], with: [], files: [], comesBack: false } : null;
  const comesBack = !moving.some(({ course }) => course.hasLost(now, now + 1));
  const files = unique(moving.map(({ path }) => path));
  const itemsOf = async (steps: readonly FileStep[]) => {
    const each = steps.map(({ from, to, path }) => ({ from, to, files: [path] }));
    return (await itemsChanged(hub, projectId, each)).ids;
  };
  let items: ReadonlySet<string> | undefined;
  const mattering = new Map<Course, boolean>();
  /** Whether its change did something to what is going to change. */
  const matters = async ({ course, path }: FileStep): Promise<boolean> => {
    if (!files.includes(path)) return false;
    // What comes back may hang together with more than its own items, such as by a net.
    if (comesBack) return true;
    const known = mattering.get(course);
    if (known !== undefined) return known;
    const own = steps.filter((step) => step.course === course && files.includes(step.path));
    items ??= await itemsOf(moving);
    const isIt =
      own.some((step) => step.path.endsWith(".kicad_pro") || moving.includes(step)) ||
      [...(await itemsOf(own))].some((id) => items!.has(id));
    mattering.set(course, isIt);
    return isIt;
  };
  const someMatter = async (some: readonly FileStep[]) => {
    for (const step of some) if (await matters(step)) return true;
    return false;
  };
  if (!(await someMatter(steps.filter((step) => !isOwn(step.course) && step.at <= end && differs(step, since, now)))))
    return null;

  // The newest version in which all that is older stood as it does now.
  let start = first;
  for (const step of steps.slice(0, steps.indexOf(first)).reverse())
    if (differs(step, countAt(start.at), now) && (await matters(step))) start = step;
  if (start.from === null) return null;
  // What comes back under a newer change that stands changes nothing in the file.
  const last = Math.max(moving.at(-1)!.at, comesBack ? end : 0);
  const laid = (await stepsOf(courses.filter(({ at }) => at >= start.at))).filter(
    ({ at, path }) => at >= start.at && at <= last && files.includes(path),
  );
  const standing = async (count: number): Promise<Steps | null> => {
    const some: PartStep[] = [];
    for (const step of laid) {
      const part = held(step, count);
      const made = part && (await partOf(hub, projectId, step, part));
      if (!made) return null;
      some.push(...made);
    }
    return some;
  };
  const [more, less] = [await standing(now), await standing(now + 1)];
  return more && less && { version: start.from, without: less, with: more, files, comesBack };
}

/** The part of a step that stands; null where that can't be told. */
async function partOf(
  hub: Hub,
  projectId: string,
  { from, to, path, course }: FileStep,
  { isIn, but }: HeldPart,
): Promise<PartStep[] | null> {
  const step = { from, to, files: [path] };
  if (but.length === 0) return isIn ? [step] : [];
  // Settings have no such names.
  if (path.endsWith(".kicad_pro")) return null;
  const all = await changedItems(hub, projectId, [step]);
  const moved = await movedWithout(hub, projectId, path, course, but);
  const isBut = (item: (typeof all)[number]) => {
    const refs = item.refs ?? (item.ref === undefined ? [] : [item.ref]);
    const names = [...namesIn([{ key: item.key, name: labelOnNet(item), parts: [] }]), ...refs];
    return names.some((name) => but.includes(name)) || (moved !== null && !moved.has(item.key));
  };
  const kept = unique(all.filter((item) => isBut(item) === isIn).map(({ key }) => key));
  if (kept.length === 0) return [step];
  return kept.length === new Set(all.map(({ key }) => key)).size ? [] : [{ ...step, kept }];
}

/**
 * The items, by their uuids, that the last Undo or Redo of a change moved in a file without some parts. What it left of
 * wires, labels and tracks, which have no names, goes with these.
 */
async function movedWithout(
  hub: Hub,
  projectId: string,
  path: string,
  { before, after }: Course,
  parts: readonly string[],
): Promise<ReadonlySet<string> | null> {
  const restores = restoresInEffect(requireProject(hub, projectId));
  const isAbout = (restore: RestoreRecord) =>
    restore.leftOf?.includes(after) ||
    (restore.undid !== undefined && isSame(originOf(undoneIn(restore), restores), { to: before, after }));
  const last = restores.findLast((made) => made.items?.some((name) => parts.includes(name)) && isAbout(made));
  if (!last?.before || !last.after) return null;
  return (await itemsChanged(hub, projectId, [{ from: last.before, to: last.after, files: [path] }])).ids;
}
