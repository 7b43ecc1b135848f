// The agents, their settings, and the providers of their models.

import { recordOf } from "@gavrovesk/protocol/json";
import type { AgentRecord, AgentsState } from "../agents/store.js";
import type { Hub } from "../hub.js";
import { maybeText, type Params, text } from "./params.js";

/** The agents as clients see them: an agent's environment holds the person's keys and stays on this computer. */
export const withoutEnv = (state: AgentsState): AgentsState => ({
  ...state,
  agents: state.agents.map(({ env, ...agent }): AgentRecord => agent),
});

export function agentHandlers(hub: Hub) {
  return {
    "settings.read": () => hub.agentSettings(),
    "settings.write": ({ settings }: Params) => hub.writeAgentSettings(settings),
    "agents.connections": async (params: Params) => {
      const connections = await hub.agentConnections().connections(recordOf(params).refresh === true);
      hub.noteAgentModels(connections);
      return { connections };
    },
    "agents.signIn": async ({ harness }: Params) => {
      await hub.agentConnections().signIn(text(harness));
      return { started: true };
    },
    "agents.list": () => withoutEnv(hub.agentsState()),
    "agents.add": ({ template, custom }: Params) =>
      withoutEnv(hub.addAgent({ ...(template !== undefined && { template }), ...(custom && { custom }) })),
    "agents.update": ({ id, patch }: Params) => withoutEnv(hub.updateAgent(text(id), patch ?? {})),
    "agents.remove": ({ id }: Params) => withoutEnv(hub.removeAgent(text(id))),
    "agents.addProvider": ({ agent, provider }: Params) => hub.addProvider(text(agent), provider),

    "providers.list": (params: Params) => hub.providers().list(recordOf(params).refresh === true),
    "providers.connect": ({ id, agent }: Params) => hub.providers().connect(text(id), maybeText(agent)),
    "providers.remove": ({ id }: Params) => hub.providers().remove(text(id)),
    "providers.setModels": ({ id, models }: Params) => hub.providers().setModels(text(id), models),
  };
}
