// An approval that was cut off while it wrote, by a kill or a full disk. Half of it may be in the design
// while the draft is still open, and approved once more it would go in twice. So draft.json tells what is
// being written, from before the first file until the draft is closed, and whatever comes next first finishes
// the approval or takes it back.

import type { DraftOutcome, StagedChecks } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import type { Approval } from "@gavrovesk/protocol/wire/chats";
import { writeFiles } from "../../design/write.js";
import { threadChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { IMPEDANCE_JSON } from "../../layout/netclasses.js";
import { logFailure, requireProject, requireThread } from "../core.js";
import { kicadHolds } from "../held/files.js";
import { tellCutOff } from "../held/over.js";
import { snapshot } from "../steps.js";
import { keepTargets } from "../targets.js";
import type { DraftMeta } from "../types.js";
import { besideOf, hashesOf, takeBack } from "../underway.js";
import { dropDraft, furtherFiles, readDraftMeta, stagedTargets, writeDraftMeta } from "./meta.js";

type Approved = Extract<Approval, { ok: true }>;

/** Tells that the draft's changes are in the design, and removes the draft. */
export async function closeApproved(
  hub: Hub,
  threadId: string,
  { before, files, writes, fullLists, checked }: NonNullable<DraftMeta["approving"]>,
): Promise<Omit<Approved, "replayed">> {
  const { projectId } = requireThread(hub, threadId);
  const step = await snapshot(hub, threadId, null, false, besideOf(before, writes));
  // The version may have been recorded just before the hub was killed.
  const recorded = step === null && !hub.historyErrors.has(threadId);
  const after = recorded ? await hub.history(projectId).head(threadChain(threadId)) : (step?.commit ?? null);
  if (checked) tellChecked(hub, threadId, checked);
  return close(hub, threadId, { files, before, after, ...(fullLists && { fullLists }) });
}

/** The chat's cards have told of the changes as they were staged. */
export function tellChecked(hub: Hub, threadId: string, { counts, steps }: StagedChecks): void {
  const staged = requireThread(hub, threadId).items.filter(
    (item) => item.kind === "pcb-step" && item.inDraft && !item.closed,
  );
  hub.commit({ type: "DraftChecked", threadId, counts, steps: steps.length === staged.length ? steps : [] });
}

/** The same where others had made them all. */
export const closeMade = (hub: Hub, threadId: string, already: string): Promise<Omit<Approved, "replayed">> =>
  close(hub, threadId, { files: [], before: null, after: null, already });

/**
 * The same where the chat has taken all of it back itself, so that its cards must not say "Applied". Null while it is
 * at work, or there is something to apply.
 */
export async function closeEmpty(hub: Hub, threadId: string): Promise<Approved | null> {
  const thread = entryOf(hub.state.threads, threadId);
  if (thread?.draft?.files.length !== 0 || thread.runningTurn !== null) return null;
  const meta = await readDraftMeta(hub, threadId);
  if (meta.left || meta.approving || furtherFiles(meta).length > 0) return null;
  if ((await stagedTargets(requireProject(hub, thread.projectId).root, meta)) !== null) return null;
  const nothing = { files: [], before: null, after: null, already: "" };
  return { ...(await close(hub, threadId, nothing, "discarded")), replayed: false };
}

async function close(
  hub: Hub,
  threadId: string,
  closed: Omit<Approved, "ok" | "replayed">,
  outcome: DraftOutcome = "approved",
): Promise<Omit<Approved, "replayed">> {
  const { draft } = requireThread(hub, threadId);
  const { after: step, ...told } = closed;
  await keepRuns(hub, threadId);
  if (outcome === "approved")
    await writeTargets(hub, threadId, closed.files.length > 0 ? step : null).catch(
      logFailure("Writing the impedance targets of approved net classes"),
    );
  hub.commit({ type: "DraftClosed", threadId, outcome, ...told, step, ...(draft?.held && { held: true }) });
  // The changes are in: what is left of the draft must not make that look like a failure.
  await dropDraft(hub, threadId).catch(logFailure("Removing an approved draft"));
  return { ok: true, ...closed };
}

/**
 * Only once the net classes are in: the history could not take the targets back with an approval that is cut off.
 * @param version the one that the approval made, by which an Undo finds them; null where it
 * changed nothing that versions hold
 */
async function writeTargets(hub: Hub, threadId: string, version: string | null): Promise<void> {
  const { projectId } = requireThread(hub, threadId);
  const { root } = requireProject(hub, projectId);
  const change = await stagedTargets(root, await readDraftMeta(hub, threadId));
  if (!change) return;
  if (version !== null) await keepTargets(hub, projectId, version, change);
  await writeFiles(root, [{ path: IMPEDANCE_JSON, data: change.is }]);
}

/** Before a draft closes: bench runs on it become the project's own where they ran on what is now its schematic. */
export async function keepRuns(hub: Hub, threadId: string): Promise<void> {
  const { draft, projectId } = requireThread(hub, threadId);
  const runs = Object.values(draft?.runs ?? {});
  const adopt = async () => (await hub.sim()).adopt(projectId, runs);
  if (runs.length > 0) await adopt().catch(logFailure("Keeping the bench runs on staged changes"));
}

/**
 * For a caller that holds the project's section. When all files of an approval that was cut off are written, the draft
 * is closed as approved, which is answered. Else those that are written become again what they were, and the draft
 * stays. What somebody has saved since is left to `leftInDesign`.
 */
export async function settleApproval(hub: Hub, threadId: string): Promise<Approved | null> {
  const thread = entryOf(hub.state.threads, threadId);
  if (!thread?.draft) return null;
  const { approving, ...meta } = await readDraftMeta(hub, threadId);
  if (!approving) return null;
  const { root } = requireProject(hub, thread.projectId);
  const { writes } = approving;
  const found = await hashesOf(root, writes);
  if (writes.every(({ is }, i) => found[i] === is)) {
    const closed = await closeApproved(hub, threadId, approving);
    await tellCutOff(hub, thread.projectId, closed, writes);
    return { ...closed, replayed: false };
  }

  const back = await takeBack(hub, thread.projectId, approving, found);
  // KiCad may save again what it has open.
  const open = await kicadHolds(hub, thread.projectId, back);
  const { before: from, target: to } = approving;
  const left = writes
    .filter(({ path, was, is }, i) => open.includes(path) || (found[i] !== is && found[i] !== was))
    .map((file) => ({ ...file, from, to }));
  await writeDraftMeta(hub, threadId, { ...meta, left: [...(meta.left ?? []), ...left] });
  return null;
}
