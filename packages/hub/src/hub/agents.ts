// The agents as the hub's chats use them: which program runs a chat with which model, what the programs say of
// themselves, and the providers that their models come from.

import { isChoiceValue, turnChoice } from "@gavrovesk/protocol/agents";
import { entryOf, type ThreadState } from "@gavrovesk/protocol/state";
import { capitalize } from "@gavrovesk/protocol/text";
import type {
  AgentConnection,
  AgentNaming,
  AgentOption,
  AgentSettingsState,
  AgentsState,
  HarnessInfo,
} from "@gavrovesk/protocol/wire/agents";
import { addEndpoint } from "../agents/endpoints.js";
import { AgentConnections, hasOwnEnv, signInsDiffer } from "../agents/probes.js";
import { ProviderService, reachOf } from "../agents/providers.js";
import type { AgentStore } from "../agents/store.js";
import { signInLine, templateFor } from "../agents/templates.js";
import { agentVersion, blocksOnFailure } from "../drivers/stream-json.js";
import type { Harness, TurnOptions } from "../drivers/types.js";
import { onPath } from "../env.js";
import type { Hub } from "../hub.js";
import { factory, logFailure, push, requireThread } from "./core.js";

/** How models, efforts and usage windows are called, passed on to the UI as it is. */
const NAMING_KEYS = [
  "models",
  "modelVariants",
  "modelIds",
  "keepAliases",
  "efforts",
  "defaults",
  "usageWindows",
  "provider",
] as const satisfies readonly (keyof AgentNaming)[];

type Naming = Pick<AgentNaming, (typeof NAMING_KEYS)[number]>;

export function namingFields(harness: AgentNaming): Naming {
  return Object.fromEntries(NAMING_KEYS.flatMap((key) => (harness[key] === undefined ? [] : [[key, harness[key]]])));
}

const harnessOf = (hub: Hub, id: string | undefined): Harness | undefined =>
  hub.harnesses().find((harness) => harness.id === id);

export const threadHarness = (hub: Hub, threadId: string): Harness | undefined =>
  harnessOf(hub, entryOf(hub.state.threads, threadId)?.harness);

/** Also of an agent that was removed. */
export const agentName = (hub: Hub, { harness, agentName }: ThreadState): string =>
  harnessOf(hub, harness)?.label ?? agentName ?? capitalize(harness);

// The programs

export function addAgent(hub: Hub, input: Parameters<AgentStore["add"]>[0]): AgentsState {
  const state = hub.agents.add(input);
  const { id, template } = state.agents.at(-1)!;
  // An agent of this name that was removed may have run another program.
  if (template === null) hub.agentStore.forget(id);
  const { agents, ...settings } = hub.agentStore.get();
  const { hidden, ...entry } = entryOf(agents, id) ?? {};
  if (hidden) hub.writeAgentSettings({ ...settings, agents: { ...agents, [id]: entry } });
  return state;
}

export function updateAgent(hub: Hub, id: string, patch: Parameters<AgentStore["update"]>[1]): AgentsState {
  const state = hub.agents.update(id, patch);
  if (patch.command !== undefined || patch.args !== undefined) {
    hub.agentStore.forget(id);
    hub.refusing.delete(id);
    hub.refusedAgents.delete(`own:${id}`);
  }
  return state;
}

export const listHarnesses = (hub: Hub): Promise<HarnessInfo[]> =>
  Promise.all(
    hub.harnesses().map(async (harness) => {
      const { id, label, driver, refusesFrom, model } = harness;
      const available = factory(hub, harness) !== undefined && onPath(harness.command);
      const version = available && driver === "stream-json" ? await agentVersion(harness.command, harness.env) : null;
      const refuses = version === null || blocksOnFailure(version, refusesFrom);
      if (version !== null) hub.refusing.set(id, refuses);
      return {
        ...namingFields(harness),
        id,
        label,
        driver,
        available,
        gate: harness.gate ?? (driver === "stream-json" ? "refuses" : "flags"),
        ...(!refuses && {
          gateNote: `${label} ${version}: edits are not blocked while Vesk is unreachable. Update to ${refusesFrom} or later.`,
        }),
        ...(model !== undefined && { model }),
        ...(version !== null && { version }),
      };
    }),
  );

/** Whether the agent's program refuses a tool call when the hub can't answer its hook. */
export async function refusesUnanswered(hub: Hub, harnessId: string): Promise<boolean> {
  const harness = harnessOf(hub, harnessId);
  if (harness?.driver !== "stream-json") return false;
  if (!hub.refusing.has(harnessId)) {
    const version = await agentVersion(harness.command, harness.env);
    hub.refusing.set(harnessId, version !== null && blocksOnFailure(version, harness.refusesFrom));
  }
  return hub.refusing.get(harnessId)!;
}

export const onDemand = (hub: Hub, threadId: string): Record<string, unknown> | null =>
  threadHarness(hub, threadId)?.onDemand ?? null;

// Models

/** What the chat's next turn goes out with. */
export function turnOptions(hub: Hub, threadId: string, stage?: string): TurnOptions {
  const thread = entryOf(hub.state.threads, threadId);
  const harness = threadHarness(hub, threadId);
  if (!thread || !harness) return { model: null, effort: null };
  const layout = stage?.trim().toLowerCase() === "layout" || Object.keys(thread.layoutTurns ?? {}).length > 0;
  const { model, effort } = turnChoice({
    pin: thread.model,
    mode: thread.mode,
    layout,
    harness,
    settings: hub.agentStore.get(),
  });
  return { model: model ?? null, effort: effort ?? null };
}

/** Pins the model of the chat's next turns; null or blank text gives it back to the chat's mode. */
export function setThreadModel(hub: Hub, threadId: string, value: unknown): void {
  const thread = requireThread(hub, threadId);
  const model = typeof value === "string" ? value.trim() || null : value;
  if (model !== null && !isChoiceValue(model)) throw new Error(`Not a model name: ${value}.`);
  const served = model === null ? [] : hub.providers().servedBy(model);
  if (served.length > 0 && !served.some(({ agent }) => agent === thread.harness)) {
    throw new Error(`This chat runs in ${agentName(hub, thread)}; start a new chat for ${served[0]!.label}'s models.`);
  }
  if (model !== (thread.model ?? null)) hub.commit({ type: "ThreadModelSet", threadId, model });
}

/** Keeps which model an alias turned out to be, once a turn sent with it reports what it ran on. */
export function noteResolved(hub: Hub, threadId: string, sent: string | null, real: string | null | undefined): void {
  const harness = threadHarness(hub, threadId);
  if (!sent || !real || harness?.driver !== "stream-json") return;
  const variant = harness.modelVariants?.find(({ suffix }) => sent.toLowerCase().endsWith(suffix.toLowerCase()));
  const alias = variant ? sent.slice(0, sent.length - variant.suffix.length) : sent;
  if (/^[a-z]+$/.test(alias) && !harness.keepAliases?.includes(alias)) hub.agentStore.resolve(harness.id, alias, real);
}

/** Keeps the models that the programs listed, and has the providers listed anew. */
export function noteAgentModels(hub: Hub, connections: readonly AgentConnection[]): void {
  for (const { harness: id, models, version, resolved } of connections) {
    if (harnessOf(hub, id)?.driver !== "stream-json" || models.length === 0) continue;
    const offered = modelOption(entryOf(hub.agentStore.state().offered, id)?.options);
    const option: AgentOption = {
      id: "model",
      name: "Model",
      category: "model",
      current: offered?.current ?? models[0]!.value,
      values: models.map(({ value, label }) => ({ value, name: label })),
    };
    hub.agentStore.offer(id, [option], version);
    for (const [alias, model] of Object.entries(resolved ?? {})) hub.agentStore.resolve(id, alias, model);
  }
  hub.providers().list().catch(logFailure("Listing the providers"));
}

/** Setup asks the same programs by itself: what it learns of a sign-in or sign-out has them asked again here. */
export async function agentsSeen(hub: Hub, connections: readonly AgentConnection[]): Promise<void> {
  if (signInsDiffer(hub.connectionsProbe?.said ?? [], connections)) await discoverAgents(hub);
  // A sign-in that has begun ends what a chat was told.
  else hub.providerService?.rebuild();
}

/**
 * Whose sign-in an agent uses: its template's, as Setup tells of it, or its own, where the person gave it variables or
 * there is no template.
 */
const accountOf = (agent: Harness): string => {
  const template = hasOwnEnv(agent) ? null : templateFor(agent);
  return template?.id ?? `own:${agent.id}`;
};

/** What a chat finds out of its program's sign-in, as some can't be asked. */
export function signInHeard(hub: Hub, harness: string, isSignedIn: boolean): void {
  const agent = harnessOf(hub, harness);
  if (!agent || hub.refusedAgents.has(accountOf(agent)) !== isSignedIn) return;
  if (isSignedIn) hub.refusedAgents.delete(accountOf(agent));
  else hub.refusedAgents.add(accountOf(agent));
  hub.services.system.made?.agentsChanged();
  hub.providerService?.rebuild();
}

/** What a program says of itself, and where it can't tell of its sign-in, what its last chat found out. */
export function asHeard(hub: Hub, connection: AgentConnection): AgentConnection {
  const agent = harnessOf(hub, connection.harness);
  const isRefused = connection.signedIn === null && agent && hub.refusedAgents.has(accountOf(agent));
  return isRefused ? { ...connection, signedIn: false } : connection;
}

const modelOption = (options: readonly AgentOption[] | undefined): AgentOption | undefined =>
  options?.find(({ category }) => category === "model");

/** Asks every agent program about itself, at the hub's start. */
export async function discoverAgents(hub: Hub): Promise<void> {
  try {
    hub.noteAgentModels(await hub.agentConnections().connections(true));
  } catch {
    // the person sees what is wrong when the agents are listed
  }
}

export const agentConnections = (hub: Hub): AgentConnections =>
  (hub.connectionsProbe ??= new AgentConnections(() => hub.harnesses(), {
    answered: (connections) => void hub.services.system.made?.agentsSeen(connections),
    signingIn(agent) {
      hub.refusedAgents.delete(accountOf(agent));
      const template = templateFor(agent);
      const waiting = template && hub.system().then((system) => system.awaitSignIn(template.id));
      waiting?.catch(logFailure(`Waiting for the sign-in of ${agent.label}`));
    },
  }));

// Settings and providers

/** The settings as clients see them, with each agent's own models among those that it offers. */
export function agentSettings(hub: Hub): AgentSettingsState {
  const state = hub.agentStore.state();
  const offered = { ...state.offered };
  for (const agent of hub.agents.state().agents) {
    if (!agent.models?.length) continue;
    const offer = entryOf(offered, agent.id);
    const option = modelOption(offer?.options);
    const values = option
      ? [...option.values]
      : (harnessOf(hub, agent.id)?.models ?? []).map(({ value, label }) => ({ value, name: label }));
    for (const { value, label } of agent.models)
      if (!values.some((known) => known.value === value)) values.push({ value, name: label });
    offered[agent.id] = {
      ...(offer ?? { version: null, at: 0 }),
      options: [
        ...(offer?.options ?? []).filter((other) => other !== option),
        { id: "model", name: "Model", current: "", ...option, category: "model", values },
      ],
    };
  }
  return { ...state, harnessesProblem: hub.agents.harnessesProblem, offered };
}

/** Tells clients of changed agents or settings, and has the providers built from them. */
export function settingsChanged(hub: Hub): void {
  push(hub, { kind: "settings", state: hub.agentSettings() });
  hub.providerService?.rebuild();
}

export function providers(hub: Hub): ProviderService {
  if (hub.providerService) return hub.providerService;
  const service = new ProviderService({
    connections: () => hub.agentConnections(),
    asHeard: (connection) => asHeard(hub, connection),
    agents: () => hub.agents.state().agents,
    offered: () => hub.agentStore.state().offered,
    settings: () => hub.agentStore.get(),
    addAgent: (template) => addAgent(hub, { template }).agents.at(-1)!.id,
    dir: hub.opts.dataDir ?? null,
    ...(hub.opts.endpointsEnv && { endpointsEnv: hub.opts.endpointsEnv }),
  });
  service.onChange((state) => push(hub, { kind: "providers", state }));
  hub.providerService = service;
  return service;
}

/** Writes the person's own model endpoint into the configuration of an agent program that keeps such. */
export function addProvider(hub: Hub, agentId: string, provider: unknown): { configFile: string; signIn: string } {
  const agent = hub.agents.state().agents.find(({ id }) => id === agentId);
  if (!agent) throw new Error(`No agent “${agentId}”.`);
  const template = templateFor(agent);
  const config = template?.endpoints === true && reachOf(template).endpoints;
  if (!config) throw new Error(`${agent.label} keeps no endpoints; add them to an agent that does.`);
  return {
    ...addEndpoint(config, agent.label, provider, hub.opts.endpointsEnv),
    signIn: signInLine(template, agent.command) ?? "",
  };
}
