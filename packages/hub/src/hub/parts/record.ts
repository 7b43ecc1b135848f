// How a change that the person makes outside any chat is recorded: on the project's own chain.

import { entryOf } from "@gavrovesk/protocol/state";
import { type Beside, type GivenFile, projectChain, type Sources, type Step } from "../../history.js";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";

export interface PersonsVersion {
  after: string | null;
  afterTree: string | null;
}

/**
 * Records what the hub has just written for the person; what somebody has saved over that or
 * beside it is left to be told.
 * @param beside the version before, and the files that were written
 * @param settled of a change that was cut off: what it wrote into files that somebody has saved since
 */
export async function recordWritten(
  hub: Hub,
  projectId: string,
  message: string,
  beside?: Beside,
  settled?: readonly GivenFile[],
): Promise<Step | null> {
  const capture = (sources: Sources) => hub.history(projectId).capture(projectChain(projectId), null, message, sources);
  if (settled) return capture({ beside, given: settled });
  return (await hub.writers.record(null, requireProject(hub, projectId).root, capture, beside)).step;
}

/** The same, and tells the version as the newest; with no message takes what is recorded already. */
export async function recordForPerson(
  hub: Hub,
  projectId: string,
  message: string | null,
  beside?: Beside,
  settled?: readonly GivenFile[],
): Promise<PersonsVersion> {
  const history = hub.history(projectId);
  const chain = projectChain(projectId);
  const step = message === null ? null : await recordWritten(hub, projectId, message, beside, settled);
  const after = step?.commit ?? (await history.head(chain));
  const afterTree = step?.tree ?? (await history.treeOf(after).catch(() => null));
  if (afterTree !== null && afterTree !== entryOf(hub.state.projects, projectId)?.tree)
    hub.commit({ type: "DesignObserved", projectId, tree: afterTree, ...(after && { commit: after }) });
  return { after, afterTree };
}
