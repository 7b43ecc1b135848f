// Puts a finished check into the chat that asked for it.

import type { AntennaRequest, AntennaResult, FeedRequest, FeedResult } from "@gavrovesk/protocol/wire/em";
import { logFailure } from "../hub/core.js";
import type { Hub } from "../hub.js";
import { setupFor, subjectOf } from "../sim/rf.js";
import { emCard } from "./card.js";
import { rfSetups } from "./wiring.js";

/** Never fails: the agent gets its answer also without the card. */
export async function emRan(
  hub: Hub,
  projectId: string,
  threadId: string,
  request: FeedRequest | AntennaRequest,
  result: FeedResult | AntennaResult,
): Promise<void> {
  const setupId = setupFor(await rfSetups(hub, projectId), subjectOf(request));
  try {
    hub.commit({ type: "EmRan", projectId, threadId, turnId: hub.liveTurn(threadId), setupId, card: emCard(result) });
  } catch (error) {
    logFailure("Recording an EM check")(error);
  }
}
