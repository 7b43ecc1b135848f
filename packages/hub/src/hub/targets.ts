// The impedance targets that net classes bring into the project. No version of the design holds them, so what a change did
// to them is kept by the version that it made, and its Undo and Redo take just that out.

import { join } from "node:path";
import type { EventBody } from "@gavrovesk/protocol/events";
import { writeFiles } from "../design/write.js";
import { readTextOrNull } from "../files.js";
import { targetsChain } from "../history.js";
import type { Hub } from "../hub.js";
import { IMPEDANCE_JSON, type TargetsChange, withTargets } from "../layout/netclasses.js";
import { logFailure, requireProject } from "./core.js";
import { changeBetween } from "./writers.js";

export const readTargets = (root: string): Promise<string | null> => readTextOrNull(join(root, IMPEDANCE_JSON));

/** Keeps what the change that made a version did to the targets. Never fails: that must keep nobody from changing them. */
export async function keepTargets(
  hub: Hub,
  projectId: string,
  version: string,
  { was, is }: TargetsChange,
): Promise<void> {
  const files = Object.entries({ was, is }).flatMap(([name, data]) => (data === null ? [] : { name, data }));
  const keep = async () => {
    const history = hub.history(projectId);
    const commit = await history.documentCommit(files, null, "impedance targets before and after");
    await history.advance(targetsChain(version), commit, null);
  };
  if (was !== is) await keep().catch(logFailure("Keeping a change of the impedance targets"));
}

async function keptTargets(hub: Hub, projectId: string, version: string): Promise<TargetsChange | null> {
  const history = hub.history(projectId);
  const commit = await history.head(targetsChain(version));
  if (commit === null) return null;
  const text = async (name: string) => (await history.documentFile(commit, name))?.toString() ?? null;
  return { was: await text("was"), is: await text("is") };
}

type Restoring = Pick<EventBody<"DesignRestored">, "projectId" | "to" | "undid" | "before" | "kept">;

/**
 * Takes out of the targets what the change that is undone, or done again, did to them, as far as it is still there. Answers
 * whether there was anything. Never fails: the design is as asked for by then.
 */
export const followTargets = (hub: Hub, restoring: Restoring, after: string | null): Promise<boolean> =>
  follow(hub, restoring, after).catch((error) => {
    logFailure("Taking back a change of the impedance targets")(error);
    return false;
  });

async function follow(
  hub: Hub,
  { projectId, to, undid, before, kept = [] }: Restoring,
  after: string | null,
): Promise<boolean> {
  // They belong to the net classes.
  if (undid === undefined || kept.some((path) => path.endsWith(".kicad_pro"))) return false;
  const { root } = requireProject(hub, projectId);
  const now = await readTargets(root);
  let text = now;
  for (const step of changeBetween(hub, projectId, to, undid)?.steps.toReversed() ?? []) {
    const change = await keptTargets(hub, projectId, step.to);
    if (change) text = withTargets(text, { was: change.is, is: change.was }, true);
  }
  if (text === now) return false;
  if (after !== null && after !== before) await keepTargets(hub, projectId, after, { was: now, is: text });
  await writeFiles(root, [{ path: IMPEDANCE_JSON, data: text }]);
  return true;
}
