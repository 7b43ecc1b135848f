// The methods that clients call over their WebSocket. Almost all only pick their parameters and pass them on to the hub
// or one of its services, and answer what that answers. Who may call which stands in the protocol's access table.

import { METHOD_ACCESS, type Method } from "@gavrovesk/protocol/access";
import { isRecord, recordOf } from "@gavrovesk/protocol/json";
import type { Methods } from "@gavrovesk/protocol/wire";
import { agentHandlers } from "./handlers/agents.js";
import { chatHandlers } from "./handlers/chats.js";
import { designHandlers } from "./handlers/design.js";
import { machineHandlers } from "./handlers/machine.js";
import { asSent, type HandlersOf } from "./handlers/params.js";
import { partHandlers } from "./handlers/parts.js";
import { projectHandlers } from "./handlers/projects.js";
import { serviceHandlers } from "./hub/wirings.js";
import type { Hub } from "./hub.js";

export { withoutEnv } from "./handlers/agents.js";

/** By method. `client` tells one client's requests from another's. */
export type Handlers = ReadonlyMap<string, (params: unknown, client: object) => Promise<unknown>>;

export function handlers(hub: Hub): Handlers {
  const table: HandlersOf<Methods> = {
    ...projectHandlers(hub),
    ...designHandlers(hub),
    ...partHandlers(hub),
    ...chatHandlers(hub),
    ...agentHandlers(hub),
    ...machineHandlers(hub),
    ...serviceHandlers(hub),
  };
  const answer = (method: Method) => async (params: unknown, client: object) => {
    // A handler that names no parameters, or gives them a default, does without.
    if (table[method].length > 0 && !isRecord(params)) throw new Error(`${method} needs its parameters, as an object.`);
    return table[method](asSent<never>(recordOf(params)), client);
  };
  return new Map((Object.keys(METHOD_ACCESS) as Method[]).map((method) => [method, answer(method)]));
}
