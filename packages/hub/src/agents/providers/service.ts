// The providers as people see and change them: the list is put together from what the agent programs last said, and is
// never stored. Only the model ids that the person added are kept, in `providers.json` in the hub's home.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import {
  type AgentSettings,
  type ChatStart,
  emptySettings,
  isChoiceValue,
  type ModelRef,
} from "@gavrovesk/protocol/agents";
import { filled, isRecord, isText, recordOf } from "@gavrovesk/protocol/json";
import { entryOf } from "@gavrovesk/protocol/state";
import { reasonOf } from "@gavrovesk/protocol/text";
import type {
  AgentConnection,
  AgentOffer,
  AgentRecord,
  AgentTemplate,
  ProvidersState,
} from "@gavrovesk/protocol/wire/agents";
import { type Env, onPath } from "../../env.js";
import { isMissing, writePrivate } from "../../files.js";
import type { AgentCredential } from "../answers.js";
import { readEndpoints, removeEndpoint } from "../endpoints.js";
import type { AgentConnections } from "../probes.js";
import { signInLine, templateById, templateFor } from "../templates.js";
import { agentsServing, buildProviders, type ProviderRouting, type ProviderSource } from "./build.js";
import { providerCatalog, providerLabel } from "./labels.js";
import { reachOf } from "./reach.js";

export interface ProviderServiceDeps {
  connections: () => AgentConnections;
  /** What a program said of itself, with what chats have found out since. */
  asHeard?: (connection: AgentConnection) => AgentConnection;
  agents: () => readonly AgentRecord[];
  /** By agent id. */
  offered: () => Readonly<Record<string, AgentOffer>>;
  settings?: () => AgentSettings;
  /** Adds an agent from a template; answers its id. */
  addAgent?: (template: string) => string;
  installed?: (command: string) => boolean;
  /** The environment in which agent programs' own configuration is found. */
  endpointsEnv?: Env;
  /** The hub's home; without it the person's model ids live in memory only. */
  dir: string | null;
}

type ModelIds = ReadonlyMap<string, readonly string[]>;

export class ProviderService {
  /** Why `providers.json` can't be used. */
  problem: string | null = null;

  private custom: ModelIds = new Map();
  private probe:
    | { connections: readonly AgentConnection[]; credentials: ReadonlyMap<string, readonly AgentCredential[]> }
    | undefined;
  private routing: ProviderRouting | undefined;
  /** What the listeners know. */
  private told = "";
  private readonly listeners = new Set<(state: ProvidersState) => void>();

  constructor(private readonly deps: ProviderServiceDeps) {
    if (deps.dir === null) return;
    try {
      this.custom = readCustom(JSON.parse(readFileSync(join(deps.dir, "providers.json"), "utf8")));
    } catch (error) {
      if (!isMissing(error)) this.problem = unstopped(reasonOf(error));
    }
  }

  /** Answers how to stop listening. */
  onChange(listener: (state: ProvidersState) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Asks the agent programs, or takes what they said lately. */
  async list(refresh = false): Promise<ProvidersState> {
    const prober = this.deps.connections();
    const connections = await prober.connections(refresh);
    this.probe = { connections, credentials: prober.credentials() };
    return this.rebuild();
  }

  /** Puts the list together again from what the programs last said. Until they have, it has no providers. */
  rebuild(): ProvidersState {
    const { deps } = this;
    const agents = deps.agents();
    const endpoints = agents.flatMap((agent) => {
      const config = reachOf(templateFor(agent)).endpoints;
      return config ? [[agent.id, readEndpoints(config, deps.endpointsEnv)] as const] : [];
    });
    const { connections = [], credentials = new Map() } = this.probe ?? {};
    this.routing = buildProviders({
      connections: connections.map(deps.asHeard ?? ((connection) => connection)),
      credentials,
      agents,
      offered: deps.offered(),
      endpoints: new Map(endpoints),
      custom: this.custom,
      hidden: this.hidden,
      installed: this.isInstalled,
      at: 0,
    });
    const { state } = this.routing;
    const text = JSON.stringify({ ...state, checkedAt: 0 });
    if (text !== this.told) {
      this.told = text;
      for (const listener of this.listeners) listener(state);
    }
    return state;
  }

  current(): ProvidersState {
    return this.routing?.state ?? this.rebuild();
  }

  /** What a new chat can start in. */
  starts(): readonly ChatStart[] {
    return this.current().starts;
  }

  /** The agent that runs a model: the one that it is offered with, else one that is offered at all. */
  agentFor({ provider, agent, model }: ModelRef): string {
    const offered = this.starts().find((start) => start.model?.provider === provider && start.model.model === model);
    const serving = this.routing ? agentsServing(this.routing, provider, model) : [];
    return offered?.agent ?? serving.find((id) => !this.hidden(id)) ?? serving[0] ?? agent;
  }

  /** Every agent that runs a model, whatever provider it comes from. */
  servedBy(model: string): { provider: string; label: string; agent: string }[] {
    const { routing } = this;
    if (!routing) return [];
    return routing.state.providers.flatMap(({ id: provider, label }) =>
      agentsServing(routing, provider, model).map((agent) => ({ provider, label, agent })),
    );
  }

  /** Starts a provider's sign-in, or answers the command line that the person runs for it. */
  async connect(id: string, agentId?: string): Promise<{ started: boolean; command: string | null }> {
    const { state, sources } = await this.built();
    const entry = providerCatalog().find((each) => each.id === id);
    const shown = state.providers.find((each) => each.id === id);
    const label = shown?.label ?? entry?.label;
    if (label === undefined) throw new Error(`No provider “${id}”.`);
    if (entry?.endpoint && !shown) {
      const keeper = entry.custom && entry.routes[0] ? templateById(entry.routes[0].agent) : undefined;
      return { started: false, command: signInLine(keeper) };
    }

    const ways = entry
      ? entry.routes.map(({ agent }) => agent)
      : (sources.get(id) ?? []).map(({ template }) => template ?? "");
    const candidates = [...new Set(ways)].flatMap((way) => templateById(way) ?? []);
    const template = this.chosen(candidates, label, agentId);
    const agent =
      this.deps.agents().find((each) => each.id === agentId)?.id ?? this.agentOf(template) ?? this.add(template);
    const command = signInLine(template, this.deps.agents().find(({ id }) => id === agent)?.command);
    const connections = this.deps.connections();
    if (command === null || !connections.browserSignIn(template)) return { started: false, command };
    await connections.signIn(agent);
    return { started: true, command };
  }

  /** Signs the provider's programs out and removes its endpoints, as far as that goes. */
  async remove(id: string): Promise<ProvidersState> {
    const { state, sources } = await this.built();
    const all = sources.get(id) ?? [];
    const label = state.providers.find((each) => each.id === id)?.label ?? providerLabel(id);
    const removable = all.filter(({ signOut, endpoint }) => signOut !== null || endpoint !== null);
    if (removable.length === 0)
      throw new Error(all.length > 0 ? `${label} can't be removed here.` : `No provider “${id}”.`);
    const failures: string[] = [];
    for (const source of removable) {
      try {
        if (source.endpoint !== null) this.removeEndpoint(source, source.endpoint);
        else await this.deps.connections().signOut(source.agent, source.signOut!);
      } catch (error) {
        failures.push(unstopped(reasonOf(error)));
      }
    }
    this.deps.connections().invalidate();
    const left = await this.list();
    if (failures.length > 0) throw new Error(`${failures.join(". ")}.`);
    return left;
  }

  /** Replaces the model ids that the person added to a provider. */
  setModels(id: string, models: unknown): ProvidersState {
    if (!Array.isArray(models)) throw new Error("Models: a list of model ids.");
    const given = models.map((model) => (isText(model) ? model.trim() : model)).filter((model) => model !== "");
    const ids = [...new Set(given)].map((model) => {
      if (!isChoiceValue(model)) throw new Error(`Not a model name: ${model}.`);
      return model;
    });
    const known =
      this.current().providers.some((each) => each.id === id) ||
      providerCatalog().some((entry) => entry.id === id && !entry.endpoint);
    if (!known) throw new Error(`No provider “${id}”.`);
    if (this.problem !== null) throw new Error(`providers.json can't be read (${this.problem}); nothing was changed.`);
    this.saveCustom(id, ids);
    return this.rebuild();
  }

  private async built(): Promise<ProviderRouting> {
    if (!this.probe) await this.list();
    return this.routing!;
  }

  /** The template whose program connects a provider: that of the given agent or template, or the handiest. */
  private chosen(candidates: readonly AgentTemplate[], label: string, given: string | undefined): AgentTemplate {
    if (given !== undefined) {
      const agent = this.deps.agents().find(({ id }) => id === given);
      const template = agent ? templateFor(agent) : templateById(given);
      if (template && candidates.includes(template)) return template;
      throw new Error(`${label} isn't reached through ${agent?.label ?? template?.label ?? given}.`);
    }
    const signing = candidates.filter(({ signIn }) => filled(signIn) !== undefined);
    const handy = signing.find((template) => this.agentOf(template) !== undefined || this.isInstalled(template));
    const template = handy ?? signing[0] ?? candidates[0];
    if (!template) throw new Error(`${label} can't be connected here.`);
    return template;
  }

  private agentOf = (template: AgentTemplate): string | undefined =>
    this.deps.agents().find((agent) => templateFor(agent)?.id === template.id)?.id;

  private hidden = (agent: string): boolean =>
    entryOf((this.deps.settings?.() ?? emptySettings()).agents, agent)?.hidden === true;

  private isInstalled = ({ command }: Pick<AgentTemplate, "command">): boolean =>
    (this.deps.installed ?? onPath)(command);

  private add(template: AgentTemplate): string {
    const { id, label, install } = template;
    if (!this.isInstalled(template)) {
      const command = filled(install.command);
      throw new Error(`${label} isn't installed${command === undefined ? "" : `: ${command}`}.`);
    }
    if (!this.deps.addAgent) throw new Error(`${label} isn't one of the agents.`);
    return this.deps.addAgent(id);
  }

  private removeEndpoint({ agent: id, provider }: ProviderSource, endpoint: string): void {
    const agent = this.deps.agents().find((each) => each.id === id);
    const label = agent?.label ?? id;
    const config = agent && reachOf(templateFor(agent)).endpoints;
    if (!config) throw new Error(`${label} keeps no endpoints Vesk can change`);
    removeEndpoint(config, label, endpoint, this.deps.endpointsEnv);
    if (this.custom.has(provider)) this.saveCustom(provider, []);
  }

  private saveCustom(provider: string, ids: readonly string[]): void {
    const custom = new Map(this.custom);
    if (ids.length > 0) custom.set(provider, ids);
    else custom.delete(provider);
    const { dir } = this.deps;
    try {
      if (dir !== null) writePrivate(join(dir, "providers.json"), { models: Object.fromEntries(custom) });
    } catch (error) {
      throw new Error(`Models not saved: ${reasonOf(error)}.`);
    }
    this.custom = custom;
  }
}

function readCustom(raw: unknown): ModelIds {
  const { models } = recordOf(raw);
  if (!isRecord(models)) throw new Error('"models" is not an object');
  const lists = Object.entries(models).map(([id, ids]) => {
    if (!Array.isArray(ids) || !ids.every(isChoiceValue)) throw new Error(`"${id}" is not a list of model names`);
    return [id, ids] as const;
  });
  return new Map(lists.filter(([, ids]) => ids.length > 0));
}

const unstopped = (sentence: string): string => sentence.replace(/\.$/, "");
