// The person may have a change written though KiCad holds its files. KiCad then still has them as they were, and its
// next save takes the change back there, while the other files keep it: that must not go on being told as done.

import { join } from "node:path";
import { undoneBy } from "@gavrovesk/protocol/documents";
import type { OverKicad } from "@gavrovesk/protocol/state";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject } from "../core.js";
import { heldBeyondKicad } from "../held.js";
import { holdsChange } from "../texts.js";
import { overBetween } from "../underway.js";
import { approvalsIn } from "../writers.js";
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
  for (const change of project.overKicad ?? []) {
    const { before, after } = change;
    const made =
      project.restores.find((restore) => restore.after === after) ??
      approvalsIn(hub, projectId).find(({ step }) => step === after);
    // Its Redo may write it over the same open file.
    const undone = undoneBy(project, before, after, made && made.at + 1);
    if (undone && !undone.gone) continue;
    // Asked first: KiCad may save a file and close it at once.
    const held = await kicadHolds(hub, projectId, change.open);
    const open: string[] = [];
    const lost = [...change.lost];
    const anew = [...(change.anew ?? [])];
    for (const path of change.lost)
      if (!anew.includes(path) && (await holds(hub, projectId, path, change)) !== "nothing") anew.push(path);
    for (const path of change.open) {
      // What Vesk wrote there since is no save of KiCad's.
      const [ours] = await hub.writers.asWritten(project.root, [path]);
      const found = ours ? "as written" : await holds(hub, projectId, path, change);
      if (found === "nothing") lost.push(path);
      else if (found === "as written" && held.includes(path)) open.push(path);
    }
    if (String([open, lost, anew]) === String([change.open, change.lost, change.anew ?? []])) continue;
    const isGone = made?.files.every(({ path }) => lost.includes(path));
    const more = { ...(anew.length > 0 && { anew }), ...(isGone && { gone: true as const }) };
    hub.commit({ type: "WrittenOverKicad", projectId, before, after, open, lost, ...more });
  }
}

/** Whether a file still holds a change; "nothing" also where it lacks only some of it. */
async function holds(
  hub: Hub,
  projectId: string,
  path: string,
  change: OverKicad,
): Promise<"as written" | "saved since" | "nothing"> {
  const [now, was, made] = await textsOf(hub, projectId, path, change);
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
): Promise<[now: string | null, was: string | null, made: string | null]> {
  const at = (version: string) =>
    hub
      .history(projectId)
      .read(version, path)
      .then(String, () => null);
  return Promise.all([readTextOrNull(join(requireProject(hub, projectId).root, path)), at(before), at(after)]);
}
