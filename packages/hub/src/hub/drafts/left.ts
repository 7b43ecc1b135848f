// What an approval that was cut off has left in files that somebody has saved since. Made again, the draft would clash with
// its own half, so that is taken out of them, and the rest of the save stays.

import { TOLD_APART } from "@gavrovesk/protocol/documents";
import { unique } from "@gavrovesk/protocol/lists";
import { writeFiles } from "../../design/write.js";
import { projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject, requireThread, treeAsFound } from "../core.js";
import { kicadHolds } from "../held/files.js";
import { tellFound } from "../outside.js";
import { finishBoard } from "../restore/board.js";
import { faultAfter } from "../restore/fault.js";
import { type FileWithout, fileWithout, isStuck } from "../restore/without.js";
import type { LeftPart } from "../types.js";
import { hashesOf } from "../underway.js";
import { readDraftMeta, writeDraftMeta } from "./meta.js";

/**
 * For a caller that holds the project's section: takes out what it can. Answers the files that may hold a part of the draft
 * all the same, by their names on disk.
 */
export async function leftInDesign(hub: Hub, threadId: string): Promise<string[]> {
  const { projectId } = requireThread(hub, threadId);
  const { left: parts = [], ...meta } = await readDraftMeta(hub, threadId);
  if (parts.length === 0) return [];
  const paths = unique(parts.map(({ path }) => path));
  // The project's disk may be away.
  const recorded = await hub
    .history(projectId)
    .existing()
    .catch(() => null);
  if (!recorded) return paths;
  const left: LeftPart[] = [];
  for (const part of parts) left.push(...(await restOf(hub, projectId, part)));
  await writeDraftMeta(hub, threadId, { ...meta, ...(left.length > 0 && { left }) });
  // The rest of what was saved is the person's.
  await tellFound(hub, projectId).catch(logFailure("Telling what was saved outside"));
  return unique(left.map(({ path }) => path));
}

/** Takes a part out of its file, and answers it if it may still be there. */
async function restOf(hub: Hub, projectId: string, part: LeftPart): Promise<LeftPart[]> {
  const { path, was, is } = part;
  // What KiCad has open, it saves again.
  const isOpen = async () => (await kicadHolds(hub, projectId, [path])).length > 0;
  if (await isOpen()) return [part];
  try {
    // Tried once: later, somebody may have made the same change.
    if (!(await takeOut(hub, projectId, part))) return [{ path, was, is }];
  } catch (error) {
    logFailure(`Taking a part of staged changes out of ${path}`)(error);
    return [part];
  }
  return (await isOpen()) ? [part] : [];
}

/** Answers whether the file holds nothing of the part any more. */
async function takeOut(hub: Hub, projectId: string, part: LeftPart): Promise<boolean> {
  const { path, was, from, to } = part;
  const { root } = requireProject(hub, projectId);
  const [now] = await hashesOf(root, [part]);
  if (now === was) return true;
  if (!from || !to || !TOLD_APART.test(path)) return false;
  const without = await fileWithout(hub, projectId, path, [{ from, to, files: [path] }], null);
  if (!without || isStuck(without)) return false;
  const { write, isNew } = without;
  if (!write) return true;
  // What the person saved can be gone back to.
  await treeAsFound(hub, projectId);
  if (isNew && !(await isSound(hub, projectId, { path, from, to }, without))) return false;
  await writeFiles(root, [write]);
  return true;
}

/** Whether KiCad finds no fault with a board or sheet that nobody has seen. */
async function isSound(
  hub: Hub,
  projectId: string,
  { path, from, to }: { path: string; from: string; to: string },
  { write, anew, beside = false }: FileWithout,
): Promise<boolean> {
  const history = hub.history(projectId);
  const version = (await history.head(projectChain(projectId)))!;
  if (path.endsWith(".kicad_pcb")) {
    if (anew.length > 0) return false;
    const { flaw, fullLists } = await finishBoard(hub, projectId, { version, from: [from] }, [write!], write!);
    return flaw === null && fullLists.length === 0;
  }
  const made = { path, data: await history.read(to, path) };
  const parts = [{ from: { version: from, writes: [] }, to: { version: from, writes: [made] } }];
  return (await faultAfter(hub, projectId, version, from, [write!], { parts, beside })) === null;
}
