// What the hub is at.

import type { HubStatus } from "@gavrovesk/protocol/wire/chats";
import { state } from "./state.js";

const ANSWER_MS = 2000;

/** Null while the hub is busy or being restarted; what it was at then stays as it was. */
export async function lookAtHub(): Promise<HubStatus | null> {
  try {
    const response = await fetch(`${state.hubUrl}/api/status`, {
      headers: { authorization: `Bearer ${state.token}` },
      signal: AbortSignal.timeout(ANSWER_MS),
    });
    if (!response.ok) return null;
    const status = (await response.json()) as HubStatus;
    Object.assign(state, { running: status.running, tasks: status.tasks ?? [] });
    return status;
  } catch {
    return null;
  }
}
