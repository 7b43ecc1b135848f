// What a change that was cut off has left in a file that somebody has saved since. It is taken out of it, and the rest
// of the save stays; where it can't be, it is told from what the person did.

import { TOLD_APART } from "@gavrovesk/protocol/documents";
import { writeFiles } from "../../design/write.js";
import { projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject, treeAsFound } from "../core.js";
import { kicadHolds } from "../held/files.js";
import type { LeftPart } from "../types.js";
import { hashesOf, type SavedOver, savedOver, type UnderWay, type Written } from "../underway.js";
import { finishBoard } from "./board.js";
import { faultAfter } from "./fault.js";
import { type FileWithout, fileWithout, isStuck } from "./without.js";

/**
 * Takes the half of a change of the person's own out of the files. Answers those that may hold a part of it all the
 * same: in the versions from then on, that is there before what the person saved.
 * @param id of the note
 * @param left the files that may hold a part
 */
export async function outOfSaves(
  hub: Hub,
  projectId: string,
  id: string,
  note: UnderWay,
  left: readonly Written[],
): Promise<readonly Written[]> {
  const { still, halves } = await takeHalvesOut(hub, projectId, id, note, left);
  if (halves.length > 0)
    hub.commit({ type: "DesignObserved", projectId, ...(await recordHalves(hub, projectId, note.before!, halves)) });
  return still;
}

/** The same of anybody's change, for a caller that tells the halves that stay. */
export async function takeHalvesOut(
  hub: Hub,
  projectId: string,
  id: string,
  note: UnderWay,
  left: readonly Written[],
): Promise<{ still: readonly Written[]; halves: readonly SavedOver[] }> {
  const { before } = note;
  const halves: SavedOver[] = [];
  for (const { path } of before === null ? [] : left) {
    const half = await savedOver(hub, projectId, id, note, path);
    if (half?.isEdited) halves.push(half);
  }
  if (before === null || halves.length === 0) return { still: left, halves };
  const { commit: to } = await recordHalves(hub, projectId, before, halves);
  const still: Written[] = [];
  for (const file of left) {
    const isHalf = halves.some(({ path }) => path === file.path);
    const rest = isHalf ? await restOf(hub, projectId, { ...file, from: before, to }) : [file];
    if (rest.length > 0) still.push(file);
  }
  return { still, halves: halves.filter(({ path }) => still.some((file) => file.path === path)) };
}

/** Records the design as it was before a change, but with what that left in some files. */
export async function recordHalves(
  hub: Hub,
  projectId: string,
  before: string,
  halves: readonly SavedOver[],
): Promise<{ commit: string; tree: string }> {
  const history = hub.history(projectId);
  const chain = projectChain(projectId);
  const sources = { beside: { version: before, but: [] }, given: halves };
  const step = await history.capture(chain, null, "left of a change that was cut off", sources);
  const commit = step?.commit ?? (await history.head(chain))!;
  return { commit, tree: step?.tree ?? (await history.treeOf(commit))! };
}

/** Takes a part out of its file, and answers it if it may still be there. */
export async function restOf(hub: Hub, projectId: string, part: LeftPart): Promise<LeftPart[]> {
  const { path, was, is } = part;
  // What KiCad has open, it saves again.
  const isOpen = async () => (await kicadHolds(hub, projectId, [path])).length > 0;
  if (await isOpen()) return [part];
  try {
    // Tried once: later, somebody may have made the same change.
    if (!(await takeOut(hub, projectId, part))) return [{ path, was, is }];
  } catch (error) {
    logFailure(`Taking what a change had left out of ${path}`)(error);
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
  const without = await fileWithout(hub, projectId, path, [{ from, to, files: [path] }], null, { leavesTheirs: true });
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
