// The agents, their settings, and the providers of their models.

import { recordOf } from "@gavrovesk/protocol/json";
import type { AgentMethods, AgentRecord, AgentsState } from "@gavrovesk/protocol/wire/agents";
import { asHeard } from "../hub/agents.js";
import type { Hub } from "../hub.js";
import { type HandlersOf, maybeText, text } from "./params.js";

/** The agents as clients see them: an agent's environment holds the person's keys and stays on this computer. */
export const withoutEnv = (state: AgentsState): AgentsState => ({
  ...state,
  agents: state.agents.map(({ env, ...agent }): AgentRecord => agent),
});

/**
 * The two handlers with "= {}" can be called without parameters, since a parameter with a default
 * does not count in a function's length, which is what the method table tests. The list, add,
 * update and remove answers pass through withoutEnv; another answer that carries the agents' state
 * has to do so too.
 */
export function agentHandlers(hub: Hub): HandlersOf<AgentMethods> {
  return {
    "settings.read": () => hub.agentSettings(),
    "settings.write": ({ settings }) => hub.writeAgentSettings(settings),
    "agents.connections": async ({ refresh } = {}) => {
      // Just the boolean true asks for a refresh: 1 or "true" counts as no.
      const connections = await hub.agentConnections().connections(refresh === true);
      // The hub is given the connections as they came; the client's answer is made from them
      // afterwards, through asHeard.
      hub.noteAgentModels(connections);
      return { connections: connections.map((connection) => asHeard(hub, connection)) };
    },
    "agents.signIn": async ({ harness }) => {
      // Waited for, so a sign-in that fails reaches the client as an error and not as started.
      await hub.agentConnections().signIn(text(harness));
      return { started: true };
    },
    "agents.list": () => withoutEnv(hub.agentsState()),
    "agents.add": ({ template, custom }) =>
      withoutEnv(hub.addAgent({ ...(template !== undefined && { template }), ...(Boolean(custom) && { custom }) })),
    "agents.update": ({ id, patch }) => withoutEnv(hub.updateAgent(text(id), recordOf(patch))),
    "agents.remove": ({ id }) => withoutEnv(hub.removeAgent(text(id))),
    "agents.addProvider": ({ agent, provider }) => hub.addProvider(text(agent), provider),

    "providers.list": ({ refresh } = {}) => hub.providers().list(refresh === true),
    "providers.connect": ({ id, agent }) => hub.providers().connect(text(id), maybeText(agent)),
    "providers.remove": ({ id }) => hub.providers().remove(text(id)),
    "providers.setModels": ({ id, models }) => hub.providers().setModels(text(id), models),
  };
}
