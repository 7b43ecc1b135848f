// Lays a draft over what others have done to the same files meanwhile, where the two don't touch each other: one has
// drawn tracks, say, and another has given a part its number. To make the draft's edits again there takes KiCad as long
// as they took at first.

import type { StagedChecks } from "@gavrovesk/protocol/events";
import type { DraftState } from "@gavrovesk/protocol/state";
import type { FileWrite } from "../../design/write.js";
import type { Hub } from "../../hub.js";
import { requireThread } from "../core.js";
import { partedSince } from "../restore/apart.js";
import { finishBoard } from "../restore/board.js";
import { readAlike } from "../restore/format.js";
import { numberReturned } from "../restore/uses.js";
import { changesMeet, withoutChange } from "../texts.js";
import type { DraftMeta } from "../types.js";
import { changeOf } from "./effect.js";
import { readDraftMeta } from "./meta.js";
import { overlay, stagedWrites } from "./redo.js";

/**
 * The draft of a chat on a version in which others have changed the `shared` ones of its files. Null where its edits
 * have to be made again.
 * @param moved all files that others have changed
 */
export async function mergeDraft(
  hub: Hub,
  threadId: string,
  version: string,
  shared: readonly string[],
  moved: readonly string[],
): Promise<{ head: string; fullLists: readonly string[]; checked: StagedChecks | null } | null> {
  const { projectId, draft } = requireThread(hub, threadId);
  const meta = await readDraftMeta(hub, threadId);
  const design = (await hub.kicad()) && (await hub.designOrNull(projectId))?.design;
  if (!design || !draft?.base || !meta.replayable || meta.left) return null;
  const { base, head } = draft;

  const rest = draft.files.map(({ path }) => path).filter((path) => !shared.includes(path));
  // Of staged net classes a board has only its fills, and nobody has checked by them what others have drawn.
  const bringsRules = rest.some((path) => /\.kicad_(?:pro|dru)$/.test(path));
  const merged: FileWrite[] = [];
  let beside = false;
  for (const path of shared) {
    const kind = path === design.pcb ? "pcb" : path.endsWith(".kicad_sch") ? "sch" : null;
    const [was, staged, now] = kind ? await readAlike(hub, projectId, [base, head, version], path) : [];
    if (!kind || !was || !staged || !now || (await changesMeet(kind, was, staged, now))) return null;
    // To do a change again is to take out what led back from it.
    const left = await withoutChange(kind, now, staged, was, false, [], true);
    if (!left || left.anew?.length) return null;
    beside ||= left.beside ?? false;
    if (left.text !== now || (kind === "pcb" && bringsRules)) merged.push({ path, data: left.text });
  }
  if (beside && (await isDrawnTwice(hub, projectId, draft, version))) return null;
  await numberReturned(hub, projectId, merged);
  const writes = [...merged, ...(await stagedWrites(hub, projectId, head, rest))];
  // Others have made it all: that is told otherwise.
  if (writes.length === 0) return null;

  let fullLists: readonly string[] = [];
  let checked: StagedChecks | null = null;
  const board = merged.find(({ path }) => path === design.pcb);
  if (board) {
    const { flaw, ...finished } = await finishBoard(hub, projectId, { version, from: [head] }, writes, board);
    if (flaw) return null;
    // Whoever draws on a board leaves connections open on it.
    fullLists = finished.fullLists.filter((type) => type !== "unconnected_items");
    const { counts } = finished;
    const isOne = meta.edits.filter(({ kind }) => kind === "pcb" || kind === "swap").length === 1;
    checked = { counts, steps: counts && isOne ? [{ open: counts.open }] : [] };
  }
  const made = await overlay(hub, projectId, threadId, version, writes);
  if (made === null) return null;
  const isBehind = bringsSchematic(meta) && moved.some((path) => path.endsWith(".kicad_sch"));
  if (isBehind && (await partedSince(hub, projectId, head, made)).length > 0) return null;
  return { head: made, fullLists, checked };
}

/** Whether others have made a connection, too, that was staged: both would be drawn. */
async function isDrawnTwice(
  hub: Hub,
  projectId: string,
  { base, head }: Pick<DraftState, "base" | "head">,
  version: string,
): Promise<boolean> {
  const [mine, theirs] = await Promise.all([head, version].map((to) => changeOf(hub, projectId, base, to)));
  return !mine || !theirs || [...mine.lines].some((line) => theirs.lines.has(line));
}

/** An update of the board from the schematic brings what others have drawn there since, too. */
const bringsSchematic = ({ edits }: DraftMeta): boolean =>
  edits.some((edit) => edit.kind === "pcb" && edit.ops.some(({ op }) => op === "sync"));
