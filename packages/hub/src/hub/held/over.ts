// The person may have a change written though KiCad holds its files. KiCad then still has them as they were, and its next
// save takes the change back there, while the other files keep it: that must not go on being told as done.

import { join } from "node:path";
import { undoneBy } from "@gavrovesk/protocol/documents";
import type { OverKicad } from "@gavrovesk/protocol/state";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject } from "../core.js";
import { heldBeyondKicad } from "../held.js";
import { holdsChange } from "../texts.js";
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
 * The same for a change that was cut off once it was written: what KiCad had open then, it still has as it was, or has saved
 * so by now.
 */
export async function tellCutOff(
  hub: Hub,
  projectId: string,
  change: { before: string | null; after: string | null },
  writes: readonly { path: string }[],
  saved: readonly string[] = [],
): Promise<void> {
  const open = [...(await heldBeyondKicad(hub, projectId)), ...saved];
  tellOverKicad(
    hub,
    projectId,
    change,
    writes.map(({ path }) => path).filter((path) => open.includes(path)),
  );
  if (saved.length > 0) await followOverKicad(hub, projectId);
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
  { before, after }: OverKicad,
): Promise<"as written" | "saved since" | "nothing"> {
  const at = (version: string) =>
    hub
      .history(projectId)
      .read(version, path)
      .then(String, () => null);
  const now = await readTextOrNull(join(requireProject(hub, projectId).root, path));
  const made = await at(after);
  if (now === made) return "as written";
  const was = await at(before);
  if (now === was) return "nothing";
  if (now === null || made === null || was === null) return "saved since";
  return (await holdsChange(path, now, was, made)) === false ? "nothing" : "saved since";
}
