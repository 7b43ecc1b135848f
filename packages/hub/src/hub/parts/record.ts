// How a change that the person makes outside any chat is recorded: on the project's own chain.

import { entryOf } from "@gavrovesk/protocol/state";
import { type GivenFile, projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";

export interface PersonsVersion {
  after: string | null;
  afterTree: string | null;
}

/** Records the design as it is now, or with no message takes what is recorded already. */
export async function recordForPerson(
  hub: Hub,
  projectId: string,
  message: string | null,
  given?: readonly GivenFile[],
): Promise<PersonsVersion> {
  const history = hub.history(projectId);
  const chain = projectChain(projectId);
  const step = message === null ? null : await history.capture(chain, null, message, undefined, given);
  const after = step?.commit ?? (await history.head(chain));
  const afterTree = step?.tree ?? (await history.treeOf(after).catch(() => null));
  if (afterTree !== null && afterTree !== entryOf(hub.state.projects, projectId)?.tree)
    hub.commit({ type: "DesignObserved", projectId, tree: afterTree, ...(after && { commit: after }) });
  return { after, afterTree };
}
