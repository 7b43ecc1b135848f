// An Undo or Redo after something older was undone or done again. What a change replaced may be gone by then, and must
// not come back with its Undo; or it is there again, and has to. So the changes that stand are laid over an older
// version, one after the other: once as the design is, and once as the Undo is to leave it.

import { type Course, coursesOf, type HeldPart, restoresInEffect, TOLD_APART } from "@gavrovesk/protocol/documents";
import { unique } from "@gavrovesk/protocol/lists";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { type FileStep, fileSteps, heldOf, itemsOut } from "./gone.js";
import { type Change, isSame, madeBy, takesBack, timing } from "./order.js";
import { itemsChanged } from "./without.js";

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

interface TimedStep extends FileStep {
  at: number;
}

/** How a change comes to be taken out; null where nothing older that concerns it was undone or done again since. */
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
  /** Whether all is as it was then, and is to be as before that. */
  const isAsThen = (hasMoved: Course["hasMoved"]) => !hasMoved(since, now) && (taken < 0 || !hasMoved(taken, now + 1));
  if (!isOver && courses.every((course) => isOwn(course) || isAsThen(course.hasMoved))) return null;

  const stepsOf = async (courses: readonly Course[]): Promise<TimedStep[]> => {
    const steps: TimedStep[] = [];
    for (const step of courses.flatMap((course) => fileSteps(hub, projectId, course)))
      if (TOLD_APART.test(step.path)) steps.push({ ...step, at: await madeAt(step.to) });
    return steps.sort((a, b) => a.at - b.at);
  };
  // Of thousands of changes, few have ever been undone.
  const counts = [...restores.keys(), now];
  const steps = await stepsOf(courses.filter(({ hasMoved }) => counts.some((count) => hasMoved(count, count + 1))));
  const held = (step: FileStep, count: number) => heldOf(hub, projectId, step, count);
  const differs = (step: FileStep, one: number, other: number) =>
    JSON.stringify(held(step, one)) !== JSON.stringify(held(step, other));

  /** Whether it is to go or to come back: what is told to do so by name may be in other steps of its change. */
  const isMoving = async (step: FileStep) => {
    if (!differs(step, now, now + 1)) return false;
    const outAfter = async (count: number) => {
      const part = held(step, count);
      return part && (await itemsOut(hub, projectId, step, part, count)).out;
    };
    const isInPart = [now, now + 1].some((count) => held(step, count)?.but.length);
    if (!isInPart || step.path.endsWith(".kicad_pro")) return true;
    const [was, is] = [await outAfter(now), await outAfter(now + 1)];
    return !was || !is || was.length !== is.length || was.some((id) => !is.includes(id));
  };
  const moving: TimedStep[] = [];
  for (const step of steps) if (await isMoving(step)) moving.push(step);
  const first = moving[0];
  if (!first) return isOver ? { version: asked.after, without: [], with: [], files: [], comesBack: false } : null;
  const comesBack = !moving.some(({ course }) => course.hasLost(now, now + 1));
  const files = unique(moving.map(({ path }) => path));
  const itemsOf = async (steps: readonly TimedStep[]) => {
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
  const someMatter = async (some: readonly TimedStep[]) => {
    for (const step of some) if (await matters(step)) return true;
    return false;
  };
  const others = steps.filter(({ course, at }) => !isOwn(course) && at <= end);
  const changed = others.filter((step) => !isAsThen((one, other) => differs(step, one, other)));
  /** Whether to reverse the restore would move it, too, though it is to stay. */
  const isMovedAlong = (step: FileStep) => differs(step, taken, taken + 1) && differs(step, taken, now + 1);
  if (!(taken >= 0 && changed.some(isMovedAlong)) && !(await someMatter(changed))) return null;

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
      const made = part && (await partOf(hub, projectId, step, part, count));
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
  step: FileStep,
  part: HeldPart,
  count: number,
): Promise<PartStep[] | null> {
  const { from, to, path } = step;
  const whole = { from, to, files: [path] };
  if (part.but.length === 0) return part.isIn ? [whole] : [];
  // Settings have no such names.
  if (path.endsWith(".kicad_pro")) return null;
  const { all, out } = await itemsOut(hub, projectId, step, part, count);
  if (out.length === 0) return [whole];
  return out.length === all.length ? [] : [{ ...whole, kept: out }];
}
