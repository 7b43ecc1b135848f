// What changes in the design without Vesk: the person saves in KiCad, or git checks something out. While a chat is at work
// its own versions tell that; at other times it is a change of its own, which can be undone like any other.

import { existsSync } from "node:fs";
import { join } from "node:path";
import type { FileChange } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import { readFile } from "../files.js";
import { projectChain } from "../history.js";
import type { Hub } from "../hub.js";
import { logFailure, requireProject, runningChats, treeAsFound } from "./core.js";

/** Saves within this time of the first are one change: a sheet and then its board, or somebody who saves all the time. */
const ONE_CHANGE_MS = 2 * 60_000;

/** Records the design as found on disk, and tells what is new in it. For a caller that holds the project's section. */
export async function tellFound(hub: Hub, projectId: string): Promise<void> {
  const history = hub.history(projectId);
  const head = () => history.head(projectChain(projectId)).catch(() => null);
  const found = await treeAsFound(hub, projectId).catch(() => null);
  const commit = await head();
  const tree = found ?? (await history.treeOf(commit).catch(() => null));
  // The tree lets a chat's Undo know that the design moved on since its turn.
  if (!tree || tree === entryOf(hub.state.projects, projectId)?.tree) return;
  // The person may have deleted the history that had the version before.
  const outside = found && commit ? await changedSince(hub, projectId, commit).catch(() => null) : null;
  hub.commit({
    type: "DesignObserved",
    projectId,
    tree,
    ...(commit && { commit }),
    ...(outside && { outside }),
  });
}

/** The same just before Vesk changes the design: what was saved a moment ago would never be told. Never fails. */
export async function tellSaved(hub: Hub, projectId: string): Promise<void> {
  if (hub.observing.has(projectId)) await tellFound(hub, projectId).catch(logFailure("Telling what was saved outside"));
}

/** What was changed outside Vesk up to a version, and the version before that; null for nothing that needs telling. */
async function changedSince(
  hub: Hub,
  projectId: string,
  now: string,
): Promise<{ before: string; files: string[] } | null> {
  const { root, version, outside = [] } = requireProject(hub, projectId);
  if (!version || runningChats(hub, projectId, { recorded: true }).length > 0) return null;
  const last = outside.at(-1);
  const goesOn = last?.after === version && Date.now() - last.at < ONE_CHANGE_MS;
  const before = goesOn ? last.before : version;
  const changed = await hub.history(projectId).diff(before, now);
  const ours = await hub.writers.asWritten(root, changed);
  const files: string[] = [];
  for (const change of changed)
    if (!ours.includes(change) && (await isChange(hub, projectId, before, change))) files.push(change.path);
  return files.length > 0 || goesOn ? { before, files } : null;
}

/** Whether a file was changed, and not only written anew by KiCad or kept out of the history from now on. */
async function isChange(hub: Hub, projectId: string, before: string, { status, path }: FileChange): Promise<boolean> {
  const file = join(requireProject(hub, projectId).root, path);
  if (status === "D") return !existsSync(file);
  const isAnew = status === "M" && REWRITTEN.find(([name]) => name.test(path))?.[1];
  if (!isAnew) return true;
  const now = await readFile(file).catch(() => null);
  return now === null || !isAnew(await hub.history(projectId).read(before, path), now);
}

/** By a file's name: whether KiCad's own writing alone makes the difference. */
const REWRITTEN: readonly [RegExp, (was: Buffer, now: Buffer) => boolean][] = [
  [/\.kicad_pcb$/, isReplotted],
  [/\.kicad_pro$/, isCompleted],
];

/** Its board editor also saves a board that nobody has changed, and each KiCad notes other settings for plots there. */
function isReplotted(was: Buffer, now: Buffer): boolean {
  const [older, newer] = [besidePlots(was), besidePlots(now)];
  return older.every((part, i) => part.equals(newer[i]!));
}

function besidePlots(board: Buffer): [before: Buffer, after: Buffer] {
  const start = board.indexOf("\n\t\t(pcbplotparams");
  const end = start < 0 ? -1 : board.indexOf("\n\t\t)", start);
  return end < 0 ? [board, Buffer.alloc(0)] : [board.subarray(0, start), board.subarray(end)];
}

/** KiCad completes the settings of a project that is only looked at, and notes there where files were last exported to. */
function isCompleted(was: Buffer, now: Buffer): boolean {
  try {
    return holdsAll(JSON.parse(String(was)), JSON.parse(String(now)));
  } catch {
    return false; // somebody's own hand left comments or half a file
  }
}

/** KiCad's own notes in a project file. */
const NOTES = ["last_paths", "meta"];
/** Settings whose members the person names. */
const NAMED = ["bus_aliases", "net_colors", "netclass_assignments", "text_variables"];

function holdsAll(was: unknown, now: unknown, name = ""): boolean {
  if (typeof was !== "object" || typeof now !== "object" || !was || !now) return was === now;
  const [old, entries] = [Object.entries(was), Object.entries(now)];
  const isFixed = Array.isArray(was) || NAMED.includes(name);
  if (Array.isArray(was) !== Array.isArray(now) || (isFixed && old.length !== entries.length)) return false;
  // It sorts the net classes.
  if (Array.isArray(was)) return old.every(([, value]) => entries.some(([, other]) => holdsAll(value, other)));
  const all = new Map(entries);
  return old.every(([key, value]) => NOTES.includes(key) || (all.has(key) && holdsAll(value, all.get(key), key)));
}
