// The person may have a change written though KiCad holds its files. KiCad then still has them as they were, and its
// next save takes the change back there, while the other files keep it: that must not go on being told as done.

import { join } from "node:path";
import { isOverUndone, madeOver, originsOf } from "@gavrovesk/protocol/documents";
import type { FileChange, OverKicad } from "@gavrovesk/protocol/state";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject } from "../core.js";
import { heldBeyondKicad } from "../held.js";
import { hasSomeAgain, holdsChange } from "../texts.js";
import { overBetween } from "../underway.js";
import { chatsOf } from "../writers.js";
import { kicadHolds } from "./files.js";

/** @param open the files of the change that KiCad has open */
export function tellOverKicad(
  hub: Hub,
  projectId: string,
  { before, after }: { before: string | null; after: string | null },
  open: readonly string[],
): void {
  if (!before || !after || open.length === 0) return;
  try {
    hub.commit({ type: "WrittenOverKicad", projectId, before, after, open, lost: [] });
  } catch (error) {
    // the change itself is made
    logFailure("Telling a change that was written over KiCad's open files")(error);
  }
}

/**
 * The same for a change that was cut off once it was written: what KiCad had open then, it still has as it was, or has
 * saved so by now. A save that holds some of the change was made by somebody who had it before them.
 */
export async function tellCutOff(
  hub: Hub,
  projectId: string,
  change: { before: string | null; after: string | null },
  writes: readonly { path: string }[],
  saved: readonly string[] = [],
): Promise<void> {
  const held = await heldBeyondKicad(hub, projectId);
  const open: string[] = [];
  for (const { path } of writes)
    if (saved.includes(path) ? !(await isBasedOn(hub, projectId, path, change)) : held.includes(path)) open.push(path);
  tellOverKicad(hub, projectId, change, open);
  if (saved.length > 0) await followOverKicad(hub, projectId);
}

async function isBasedOn(
  hub: Hub,
  projectId: string,
  path: string,
  { before, after }: { before: string | null; after: string | null },
): Promise<boolean> {
  if (!before || !after) return false;
  const [now, was, made] = await textsOf(hub, projectId, path, { before, after });
  const over = now !== null && made !== null && (await overBetween(path, now, was, made));
  return over ? over.isEdited : false;
}

/** Looks whether KiCad has saved such files since. */
export async function followOverKicad(hub: Hub, projectId: string): Promise<void> {
  const project = requireProject(hub, projectId);
  const taken: string[] = [];
  for (const change of project.overKicad ?? []) {
    const { before, after, back = [] } = change;
    const made = madeBy(hub, projectId, change);
    // Its Redo may write it over the same open file.
    if (isOverUndone(project, change, made)) continue;
    // Asked first: KiCad may save a file and close it at once.
    const held = await kicadHolds(hub, projectId, change.open);
    const open: string[] = [];
    const lost = [...change.lost];
    const bare = [...(change.bare ?? [])];
    const anew = [...(change.anew ?? [])];
    for (const path of change.lost)
      if (!anew.includes(path) && !back.includes(path) && (await isMadeAnew(hub, projectId, path, change)))
        anew.push(path);
    for (const path of change.open) {
      // What Vesk wrote there since is no save of KiCad's.
      const [ours] = await hub.writers.asWritten(project.root, [path]);
      const found = ours ? "as written" : await holds(hub, projectId, path, change);
      if (found === "nothing") {
        lost.push(path);
        if (!(await hasSome(hub, projectId, path, change))) bare.push(path);
      } else if (found === "as written" && held.includes(path)) open.push(path);
    }
    if (String([open, lost, anew]) === String([change.open, change.lost, change.anew ?? []])) continue;
    taken.push(...lost.filter((path) => !change.lost.includes(path)));
    const isGone = made?.files.every(({ path }) => lost.includes(path));
    const more = {
      ...(bare.length > 0 && { bare }),
      ...(anew.length > 0 && { anew }),
      ...(back.length > 0 && { back }),
      ...(isGone && { gone: true as const }),
    };
    hub.commit({ type: "WrittenOverKicad", projectId, before, after, open, lost, ...more });
  }
  if (taken.length > 0) await followSave(hub, projectId, taken);
}

/** With a Redo or an older version, KiCad's save takes back what that had brought back. */
async function followSave(hub: Hub, projectId: string, taken: readonly string[]): Promise<void> {
  const project = requireProject(hub, projectId);
  for (const change of project.overKicad ?? []) {
    if (isOverUndone(project, change, madeBy(hub, projectId, change))) continue;
    const back: string[] = [];
    for (const path of change.back ?? [])
      if (!taken.includes(path) || (await holds(hub, projectId, path, change)) !== "nothing") back.push(path);
    if (back.length < (change.back ?? []).length) hub.commit({ type: "WrittenOverKicad", projectId, ...change, back });
  }
}

/** After an Undo, a Redo or an older version: what KiCad's save had taken back may be there again, or gone once more. */
export async function followRestore(
  hub: Hub,
  { projectId, before: from }: { projectId: string; before: string | null },
  files: readonly FileChange[],
): Promise<void> {
  const project = requireProject(hub, projectId);
  const { overKicad = [], restores } = project;
  if (overKicad.length === 0) return;
  const origins = originsOf(project, hub.state.threads);
  let first = restores.at(-1)!;
  for (let earlier = origins.get(first)?.earlier; earlier; earlier = origins.get(first)?.earlier) first = earlier;
  // Another change may have made the same.
  const isAbout = ({ before, after }: OverKicad) =>
    first.undid === undefined || (first.to === before && first.undid === after);
  for (const change of overKicad.filter(isAbout)) {
    const written = change.lost.filter((lost) => files.some(({ path }) => path === lost));
    // After its own Undo nobody asks what KiCad had taken back.
    if (!from || written.length === 0 || isOverUndone(project, change, madeBy(hub, projectId, change))) continue;
    const back = new Set(change.back);
    // Who takes an older version back has again what somebody had made anew before it.
    const isAnew = (path: string) => restores.at(-1)!.undid !== undefined && change.anew?.includes(path);
    for (const path of written) {
      const [had, has] = [await holds(hub, projectId, path, change, from), await holds(hub, projectId, path, change)];
      if (has === "nothing") back.delete(path);
      else if (had === "nothing" && !isAnew(path)) back.add(path);
    }
    if (String([...back]) === String(change.back ?? [])) continue;
    hub.commit({ type: "WrittenOverKicad", projectId, ...change, back: [...back] });
  }
}

const madeBy = (hub: Hub, projectId: string, change: OverKicad) =>
  madeOver(requireProject(hub, projectId), chatsOf(hub, projectId), change);

/** Nobody who makes a change anew makes all of it alike: a part that is put on the board again has another uuid. */
const isMadeAnew = async (hub: Hub, projectId: string, path: string, change: OverKicad): Promise<boolean> =>
  (await holds(hub, projectId, path, change)) !== "nothing" ||
  (change.bare?.includes(path) === true && (await hasSome(hub, projectId, path, change)));

async function hasSome(hub: Hub, projectId: string, path: string, change: OverKicad): Promise<boolean> {
  const [now, was, made] = await textsOf(hub, projectId, path, change);
  return now !== null && was !== null && made !== null && hasSomeAgain(path, now, was, made);
}

/**
 * Whether a file still holds a change; "nothing" also where it lacks only some of it.
 * @param version in place of the file as it is now
 */
async function holds(
  hub: Hub,
  projectId: string,
  path: string,
  change: OverKicad,
  version?: string,
): Promise<"as written" | "saved since" | "nothing"> {
  const [now, was, made] = await textsOf(hub, projectId, path, change, version);
  if (now === made) return "as written";
  if (now === was) return "nothing";
  if (now === null || made === null || was === null) return "saved since";
  return (await holdsChange(path, now, was, made)) === false ? "nothing" : "saved since";
}

/** A file as it is, before a change and as that left it. */
function textsOf(
  hub: Hub,
  projectId: string,
  path: string,
  { before, after }: { before: string; after: string },
  version?: string,
): Promise<[now: string | null, was: string | null, made: string | null]> {
  const at = (version: string) =>
    hub
      .history(projectId)
      .read(version, path)
      .then(String, () => null);
  const now = version ? at(version) : readTextOrNull(join(requireProject(hub, projectId).root, path));
  return Promise.all([now, at(before), at(after)]);
}
