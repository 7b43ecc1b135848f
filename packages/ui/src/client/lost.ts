// What a view says of a request that the lost connection cut off, once the hub is back.

import { failureCode } from "@gavrovesk/protocol/failure";
import { NotSentError } from "./HubClient.js";

/** Nobody knows what became of a request without an answer. */
export const CONNECTED_AGAIN = {
  answer: "Connected again. Check whether your last action was done.",
  request: "Connected again. Your last action was not completed.",
};

export type Lost = keyof typeof CONNECTED_AGAIN;

/** What of a failed request did not come through; null when it failed for another reason. */
export const lostIn = (failure: unknown): Lost | null => {
  if (failureCode(failure) !== "disconnected") return null;
  return failure instanceof NotSentError ? "request" : "answer";
};
