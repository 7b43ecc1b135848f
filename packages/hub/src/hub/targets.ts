// The impedance targets that net classes bring into the project. No version of the design holds them, so what a change
// did to them is kept by the version that it made, and its Undo and Redo take just that out.

import { join } from "node:path";
import type { EventBody } from "@gavrovesk/protocol/events";
import { writeFiles } from "../design/write.js";
import { readTextOrNull } from "../files.js";
import { targetsChain } from "../history.js";
import type { Hub } from "../hub.js";
import { IMPEDANCE_JSON, type TargetsChange, withTargets } from "../layout/netclasses.js";
import { logFailure, requireProject } from "./core.js";
import { timesOf } from "./restore/order.js";
import { changeBetween } from "./writers.js";

export const readTargets = (root: string): Promise<string | null> => readTextOrNull(join(root, IMPEDANCE_JSON));

/**
 * Keeps what the change that made a version did to the targets. Never fails: that must keep nobody from changing them.
 */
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
 * Takes out of the targets what the change that is undone, or done again, did to them, as far as it is still there.
 * With an older version of the whole design they are again as they were then, as far as that is known. Answers whether
 * there was anything. Never fails: the design is as asked for by then.
 */
export const followTargets = (hub: Hub, restoring: Restoring, after: string | null): Promise<boolean> =>
  follow(hub, restoring, after).catch((error) => {
    logFailure("Taking back a change of the impedance targets")(error);
    return false;
  });

async function follow(hub: Hub, restoring: Restoring, after: string | null): Promise<boolean> {
  const { projectId, undid, before, kept = [] } = restoring;
  // They belong to the net classes.
  if (kept.some((path) => path.endsWith(".kicad_pro"))) return false;
  const { root } = requireProject(hub, projectId);
  const now = await readTargets(root);
  const text = undid === undefined ? await targetsAt(hub, restoring, now) : await without(hub, restoring, undid, now);
  if (text === now) return false;
  if (after !== null && after !== before) await keepTargets(hub, projectId, after, { was: now, is: text });
  await writeFiles(root, [{ path: IMPEDANCE_JSON, data: text }]);
  return true;
}

async function without(hub: Hub, { projectId, to }: Restoring, undid: string, now: string | null) {
  let text = now;
  for (const step of changeBetween(hub, projectId, to, undid)?.steps.toReversed() ?? []) {
    const change = await keptTargets(hub, projectId, step.to);
    if (change) text = withTargets(text, { was: change.is, is: change.was }, true);
  }
  return text;
}

/** The targets as the first change after a version found them. */
async function targetsAt(hub: Hub, { projectId, to }: Restoring, now: string | null): Promise<string | null> {
  const history = hub.history(projectId);
  const { restores } = requireProject(hub, projectId);
  const restored = restores.flatMap(({ after, at }) => (after ? [[after, at] as const] : []));
  const times = new Map([...timesOf(hub, projectId), ...restored]);
  const start = times.get(to) ?? (await history.commitInfo(to))?.at ?? 0;
  // Other projects may have theirs in the same repository.
  const changes = (await history.chainIds("targets")).map((version) => ({ version, at: times.get(version) ?? -1 }));
  const later = changes.filter(({ version, at }) => version !== to && at >= start);
  for (const { version, at } of later.sort((a, b) => a.at - b.at)) {
    // Git knows whole seconds: the same net classes tell that the change had been made.
    const isClose = at < start + 1000;
    if (isClose && !(await history.diffRaw(version, to)).some(({ path }) => path.endsWith(".kicad_pro"))) continue;
    return (await keptTargets(hub, projectId, version))!.was;
  }
  return now;
}
