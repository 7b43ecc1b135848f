import type { SchEditDone } from "../../design/types.js";
import { draftChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireThread } from "../core.js";
import { watchHeld } from "../held.js";
import { writingCall } from "../steps.js";
import type { DraftEdit, DraftFolder, SchEdit } from "../types.js";
import { dropFailed, tellDraft } from "./folder.js";
import { readDraftMeta, writeDraftMeta } from "./meta.js";

/** Records a change that was made in the draft folder, which is without it if that fails. */
export async function draftChanged(
  hub: Hub,
  threadId: string,
  draft: DraftFolder,
  edit: DraftEdit,
  summary: readonly string[],
): Promise<void> {
  try {
    await record(hub, threadId, draft, edit, summary);
  } catch (error) {
    await dropFailed(hub, threadId).catch(logFailure("Taking a failed edit out of the staged changes"));
    throw error;
  }
  watchHeld(hub);
}

async function record(
  hub: Hub,
  threadId: string,
  { dir }: DraftFolder,
  edit: DraftEdit,
  summary: readonly string[],
): Promise<void> {
  // What the person has been asked to review is what the chat goes on with, and it may put right what was in the way.
  const { made, asked: _asked, ...earlier } = await readDraftMeta(hub, threadId);
  const { projectId, draft } = requireThread(hub, threadId);
  const meta = {
    ...earlier,
    edits: [...earlier.edits, edit],
    ...(made && { made: { ...made, head: null } }),
    ...(draft && { after: draft.at }),
  };
  await writeDraftMeta(hub, threadId, meta);
  const history = hub.history(projectId);
  const chain = draftChain(threadId);
  await history.capture(chain, null, `draft: ${summary.join("; ").slice(0, 200)}`, { workTree: dir });
  const head = await history.head(chain);
  if (head === null) return;
  await tellDraft(hub, threadId, meta, head, summary, writingCall(hub, threadId));
}

/** The same for a schematic edit. */
export async function draftEdited(
  hub: Hub,
  threadId: string,
  draft: DraftFolder,
  { sheet = null, ops, files = [] }: Omit<SchEdit, "threadId">,
  { placed, summary }: SchEditDone,
): Promise<void> {
  // Other bytes than a Buffer's don't come back from JSON.
  const kept = files.map(({ path, data }) => ({ path, data: typeof data === "string" ? data : Buffer.from(data) }));
  const edit: DraftEdit = {
    kind: "sch",
    sheet,
    ops,
    placed: placed.map(({ refs }) => refs),
    ...(kept.length > 0 && { files: kept }),
  };
  await draftChanged(hub, threadId, draft, edit, summary);
}
