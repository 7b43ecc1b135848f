// Puts together which providers there are, from what each agent program says of itself: each provider once, with the
// models of all the programs that reach it, and the program that runs each model.

import type { ChatStart } from "@gavrovesk/protocol/agents";
import { entryOf } from "@gavrovesk/protocol/state";
import type {
  AgentConnection,
  AgentOffer,
  AgentRecord,
  AgentTemplate,
  Choice,
  ProviderEntry,
  ProvidersState,
} from "@gavrovesk/protocol/wire/agents";
import { type AgentCredential, ruleLabel, statusOf, withoutVariant } from "../answers.js";
import type { EndpointEntry } from "../endpoints.js";
import { modelVariants, templateById, templateFor } from "../templates.js";
import { isKnownProvider, modelLabel, providerCatalog, providerLabel } from "./labels.js";
import { type ProviderReach, reachOf } from "./reach.js";

/**
 * One model as a provider shows it. Listed models, those added to an agent and those added to a
 * provider take this same shape, so `shownModels` can merge them.
 */
export interface ServedModel {
  /** What the agent program is given. */
  value: string;
  label: string;
  /** The agent that runs it. */
  agent: string;
  /** The same for one model met through two agents. */
  key: string;
  /** The person added it. */
  custom: boolean;
}

/** What one agent contributes to one provider. */
export interface ProviderSource {
  agent: string;
  template: string | null;
  /** The program serves this provider alone, reaches it among many, or has models of its own. */
  role: "serves" | "routes" | "own";
  /**
   * A provider id. A program with models of its own gets one made from its agent id by
   * `ownProvider`, so nothing else joins that group.
   */
  provider: string;
  /**
   * Decided differently by role: a serving program by its sign-in, a routing one by having models
   * listed, one with its own models by not being known as signed out. Only connected sources give
   * a provider its models.
   */
  connected: boolean;
  via: string | null;
  models: ServedModel[];
  /** The arguments that sign the program out. */
  signOut: string[] | null;
  /** The person's own endpoint. */
  endpoint: string | null;
  /**
   * A name that goes before the one in the label table: the endpoint's name or the agent's label.
   * Null leaves the naming to `providerLabel`.
   */
  label: string | null;
}

export interface ProviderRouting {
  state: ProvidersState;
  /** The models shown, by provider. */
  served: ReadonlyMap<string, readonly ServedModel[]>;
  /**
   * By provider, with the unconnected sources too, since signing in and removing need them.
   */
  sources: ReadonlyMap<string, readonly ProviderSource[]>;
}

export interface ProviderInputs {
  agents: readonly AgentRecord[];
  connections: readonly AgentConnection[];
  /** By agent id, as are the next two. */
  credentials: ReadonlyMap<string, readonly AgentCredential[]>;
  offered: Readonly<Record<string, AgentOffer>>;
  endpoints: ReadonlyMap<string, readonly EndpointEntry[]>;
  /** The model ids that the person added, by provider. */
  custom: ReadonlyMap<string, readonly string[]>;
  /** Whether new chats are not to start in an agent. */
  hidden: (agent: string) => boolean;
  /** Whether there is an agent's program, for one that has not answered yet. */
  installed: (agent: AgentRecord) => boolean;
  /**
   * The least value that `checkedAt` can take. It is also the whole answer when there are no
   * connections.
   */
  at: number;
}

/** One agent with all that is known of it. */
interface Known {
  agent: AgentRecord;
  template: AgentTemplate | null;
  reach: ProviderReach;
  connection: AgentConnection;
  offer: AgentOffer | undefined;
  credentials: readonly AgentCredential[];
  endpoints: readonly EndpointEntry[];
}

/**
 * Groups the sources of the installed agents by provider, picks a primary source for each group,
 * and derives the entry, the shown models and the chat starts from that. Nothing is kept between
 * calls.
 */
export function buildProviders(inputs: ProviderInputs): ProviderRouting {
  const free = new Set<string>();
  const groups = new Map<string, ProviderSource[]>();
  for (const agent of inputs.agents) {
    const connection = inputs.connections.find(({ harness }) => harness === agent.id);
    // An agent without a connection yet, or without its program, gives no source. It can still
    // appear in `starts`, through `installed`.
    if (!connection?.installed) continue;
    const template = templateFor(agent);
    const reach = reachOf(template);
    const offer = entryOf(inputs.offered, agent.id);
    const credentials = inputs.credentials.get(agent.id) ?? [];
    const endpoints = inputs.endpoints.get(agent.id) ?? [];
    if (reach.routes && reach.free) free.add(reach.free.provider);
    for (const source of sourcesOf({ agent, template, reach, connection, offer, credentials, endpoints }))
      groups.set(source.provider, [...(groups.get(source.provider) ?? []), source]);
  }

  const served = new Map<string, ServedModel[]>();
  const entries = [...groups].map(([id, sources]) => {
    const primary = primaryOf(sources);
    const models = shownModels(id, sources, primary, inputs.custom.get(id) ?? []);
    served.set(id, models);
    return providerEntry(id, sources, primary, models, inputs.connections);
  });

  const catalog = providerCatalog();
  // Catalog order comes first, then providers outside the catalog that a program reaches without a
  // sign-in, then the others. With 10 catalog entries these get 0 to 9, 10 and 11.
  const rank = ({ id }: ProviderEntry): number => {
    const place = catalog.findIndex((entry) => entry.id === id);
    if (place >= 0) return place;
    return catalog.length + (free.has(id) ? 0 : 1);
  };
  // Connected providers come before the rest whatever their rank. The sort is stable, so equal
  // ranks keep the order in which the agents brought them up.
  const providers = entries.sort((a, b) => Number(b.connected) - Number(a.connected) || rank(a) - rank(b));
  // A catalog entry drops out once its provider is in a group, except a custom one, which stays on
  // offer. `endpoint` is taken off before the entry goes into the state.
  const rest = catalog.filter(({ id, custom }) => custom || !groups.has(id)).map(({ endpoint: _, ...entry }) => entry);
  const checkedAt = Math.max(inputs.at, ...inputs.connections.map((connection) => connection.checkedAt));
  const starts = startsOf(inputs, providers, groups);
  return { state: { providers, catalog: rest, starts, checkedAt }, served, sources: groups };
}

/**
 * The models of the agents that are offered, by provider, then agents that run none of these, then those that are not ready.
 */
function startsOf(
  { agents, connections, offered, custom, hidden, installed }: ProviderInputs,
  providers: readonly ProviderEntry[],
  groups: ReadonlyMap<string, readonly ProviderSource[]>,
): ChatStart[] {
  // The primary is picked again without the hidden agents, so a model moves to another agent
  // instead of vanishing. If a hidden agent serves a provider that a second one routes to, the
  // second one's models are listed here. The lookup in `groups` can't miss, because the providers
  // were made from its keys.
  const models = providers.flatMap(({ id: provider, label: group }) => {
    const sources = groups.get(provider)!.filter(({ agent }) => !hidden(agent));
    return shownModels(provider, sources, primaryOf(sources), custom.get(provider) ?? []).map(
      ({ agent, value, label }): ChatStart => ({
        agent,
        model: { provider, agent, model: value },
        label,
        group,
        ...(modelOption(entryOf(offered, agent))?.current === value && { current: true }),
      }),
    );
  });
  const running = new Set(models.map(({ agent }) => agent));
  const alone = agents.flatMap((agent): ChatStart[] => {
    const { id, label } = agent;
    const connection = connections.find(({ harness }) => harness === id);
    // What the connection says of the program counts first; `installed` is asked only while there
    // is no connection to tell.
    if (running.has(id) || hidden(id) || !(connection?.installed ?? installed(agent))) return [];
    // A broken program is reported as such even when it is also signed out. An unknown sign-in is
    // no trouble, so that agent counts as ready.
    const trouble = connection?.broken ? "not working" : connection?.signedIn === false && "signed out";
    return trouble
      ? [{ agent: id, model: null, label: `${label} · ${trouble}`, unready: true }]
      : [{ agent: id, model: null, label }];
  });
  return [...models, ...alone.sort((a, b) => Number(a.unready ?? false) - Number(b.unready ?? false))];
}

/** The agents that run a model, the one that its provider shows it for first. */
export function agentsServing({ served, sources }: ProviderRouting, provider: string, model: string): string[] {
  // Missing when the provider shows the model under another value. The exact match over the
  // connected sources below can still find an agent then.
  const shown = served.get(provider)?.find(({ value }) => value === model);
  const others = (sources.get(provider) ?? []).filter(
    ({ connected, models }) => connected && models.some(({ value }) => value === model),
  );
  // The set drops the second mention of the agent that is both shown and among the sources.
  return [...new Set([...(shown ? [shown.agent] : []), ...others.map(({ agent }) => agent)])];
}

/**
 * Serving goes before routing when a template declares both. A serving or own-model program gives
 * exactly one source, a routing one gives one for each provider it names or has an endpoint for.
 */
function sourcesOf(known: Known): ProviderSource[] {
  const { agent, reach } = known;
  const sources =
    reach.serves !== undefined ? [served(known, reach.serves)] : reach.routes ? routed(known) : [own(known)];
  // Models added to the agent itself join a source that already exists. `connected` was settled
  // before, so they don't make a provider connected.
  for (const { value, label } of agent.models ?? []) {
    const provider = reach.serves ?? (reach.routes ? providerOf(value) : ownProvider(agent));
    const source = sources.find((each) => each.provider === provider);
    // A routing agent's "acme/x" is left out when it has no "acme" source, and so is a value
    // without a slash, whose provider is null.
    if (!source || source.models.some((model) => model.value === value)) continue;
    const key = (reach.routes && reach.serves === undefined ? nameOf(value) : value).toLowerCase();
    source.models.push({ value, label, agent: agent.id, key, custom: true });
  }
  return sources;
}

function served(known: Known, provider: string): ProviderSource {
  const { agent, template, reach, connection, offer } = known;
  const listed = listedModels(known);
  const { signedIn, via } = connection;
  // Without a word on the sign-in, listed models count as proof of it, but only where the template
  // has no status check that could have told.
  const connected = signedIn ?? (!statusOf(template).check && listed.length > 0);
  const words = reach.via ? ruleLabel(reach.via, { via: (via ?? "").toLowerCase() }) : via;
  // Later entries win, so what the connection resolved replaces what the offer resolved for the
  // same alias.
  const resolved = new Map(Object.entries({ ...offer?.resolved, ...connection.resolved }));
  return {
    agent: agent.id,
    template: template?.id ?? null,
    role: "serves",
    provider,
    connected,
    via: connected ? words : null,
    models: listed.map(({ value, label }) => ({
      value,
      label: label !== "" && label !== value ? label : modelLabel(value),
      agent: agent.id,
      key: keyOf(value, template, resolved),
      custom: false,
    })),
    signOut: (connected && reach.signOut) || null,
    endpoint: null,
    label: null,
  };
}

/** What a program serves is the same model under two aliases when both turned out to be the same full id. */
function keyOf(alias: string, template: AgentTemplate | null, resolved: ReadonlyMap<string, string>): string {
  const variants = modelVariants(template);
  // The suffix goes back onto the full id below, so a variant and its plain model keep different
  // keys although both resolve through the same alias. An alias that was not resolved is keyed by
  // its own name.
  const suffix = variants.find((variant) => alias.toLowerCase().endsWith(variant.suffix.toLowerCase()))?.suffix ?? "";
  const full = resolved.get(withoutVariant(alias, variants));
  return (full === undefined ? nameOf(alias) : `${withoutVariant(full, variants)}${suffix}`).toLowerCase();
}

/**
 * Groups the listed models by the provider in front of the slash and joins the person's endpoints
 * to them. Models without a provider in their value are passed over.
 */
function routed(known: Known): ProviderSource[] {
  const { agent, template, reach, credentials } = known;
  const groups = new Map<string, Choice[]>();
  for (const model of listedModels(known)) {
    const provider = providerOf(model.value);
    if (provider !== null) groups.set(provider, [...(groups.get(provider) ?? []), model]);
  }
  const endpoints = new Map<string, EndpointEntry>();
  for (const endpoint of known.endpoints) {
    const { id, npm } = endpoint;
    // An endpoint under a known provider's id counts only if it uses the template's package or the
    // template lists the id as local. Ids that are not known count regardless.
    if (npm === reach.endpoints?.package || !isKnownProvider(id) || reach.endpoints?.local?.includes(id))
      endpoints.set(id, endpoint);
  }
  // The union keeps an endpoint that has no models yet. It becomes an unconnected source, which
  // can still be removed.
  return [...new Set([...groups.keys(), ...endpoints.keys()])].map((provider) => {
    const models = groups.get(provider) ?? [];
    const endpoint = endpoints.get(provider);
    const name = endpoint?.name ?? providerLabel(provider);
    const names = [provider, name].map(bare);
    // Credentials carry a name, not an id, so both the provider's id and its label are tried,
    // without case and punctuation.
    const credential = credentials.find((held) => names.includes(bare(held.name)));
    const free = reach.free?.provider === provider ? reach.free.label : null;
    // Endpoints are removed through their own id instead, and a key from the environment is not
    // the program's to forget.
    const signOut = !endpoint && credential && credential.type !== "env" && reach.signOut;
    // The id goes into the arguments through a function, so a `$` in it is taken literally.
    return {
      agent: agent.id,
      template: template?.id ?? null,
      role: "routes",
      provider,
      connected: models.length > 0,
      via: endpoint?.baseURL ?? (credential ? credentialWords(credential, name) : free),
      models: models.map(({ value }) => ({
        value,
        label: modelLabel(value),
        agent: agent.id,
        key: nameOf(value).toLowerCase(),
        custom: false,
      })),
      signOut: signOut ? signOut.map((arg) => arg.replace("{provider}", () => provider)) : null,
      endpoint: endpoint?.id ?? null,
      label: endpoint?.name ?? null,
    };
  });
}

function credentialWords({ type }: AgentCredential, provider: string): string {
  if (type === "api") return "API key";
  if (type === "oauth") return `${provider} account`;
  return type === "env" ? "API key (environment)" : "Sign-in";
}

/**
 * An unknown sign-in counts as connected here, and `providerEntry` then marks the entry `untold`.
 * Only an explicit false disconnects it.
 */
function own({ agent, template, connection, offer }: Known): ProviderSource {
  return {
    agent: agent.id,
    template: template?.id ?? null,
    role: "own",
    provider: ownProvider(agent),
    connected: connection.signedIn !== false,
    via: connection.via,
    models: offeredModels(offer).map(({ value, label }) => ({
      value,
      label: label || modelLabel(value),
      agent: agent.id,
      key: value.toLowerCase(),
      custom: false,
    })),
    signOut: null,
    endpoint: null,
    label: agent.label,
  };
}

const ownProvider = (agent: AgentRecord): string => `agent:${agent.id}`;

/**
 * What the program listed when asked goes before the model option in its offer, which fills in
 * only for an empty list.
 */
const listedModels = ({ connection, offer }: Known): readonly Choice[] =>
  connection.models.length > 0 ? connection.models : offeredModels(offer);

const offeredModels = (offer: AgentOffer | undefined): Choice[] =>
  (modelOption(offer)?.values ?? []).map(({ value, name }) => ({ value, label: name }));

const modelOption = (offer: AgentOffer | undefined) => offer?.options.find(({ category }) => category === "model");

/** The provider that a routing program's model names. */
const providerOf = (model: string): string | null => /^([^/]+)\//.exec(model)?.[1] ?? null;

/** A model's name without its provider. */
const nameOf = (model: string): string => model.slice(model.indexOf("/") + 1);

/**
 * For comparing names loosely: "Acme-AI" and "acme ai" both become "acmeai".
 */
const bare = (name: string): string => name.toLowerCase().replace(/[^a-z0-9]/g, "");

/**
 * The source that speaks for a provider: one that serves it, else one that routes to it, else the
 * first connected. Ties go to the earlier agent. Undefined means that the provider is not
 * connected.
 */
function primaryOf(sources: readonly ProviderSource[]): ProviderSource | undefined {
  const connected = sources.filter((source) => source.connected);
  return (
    connected.find(({ role }) => role === "serves") ?? connected.find(({ role }) => role === "routes") ?? connected[0]
  );
}

function shownModels(
  provider: string,
  sources: readonly ProviderSource[],
  primary: ProviderSource | undefined,
  added: readonly string[],
): ServedModel[] {
  if (!primary) return [];
  const connected = sources.filter((source) => source.connected);
  const models = new Map<string, ServedModel>();
  const keys = new Set<string>();
  // The primary goes first, so its version of a model wins over the same model elsewhere.
  for (const { models: offered } of [primary, ...connected.filter((source) => source !== primary)])
    for (const model of offered) {
      // If the primary lists "some-model" and a router "acme/some-model", both have the key
      // "some-model" and the router's is dropped. One that the person added is dropped only for an
      // equal value.
      if (models.has(model.value) || (!model.custom && keys.has(model.key))) continue;
      models.set(model.value, model);
      keys.add(model.key);
    }
  const prefix = `${provider}/`;
  for (const id of added) {
    const named = id.startsWith(prefix);
    // An id that names the provider goes to a connected router, which expects that form, even if
    // the primary is a serving program.
    const source = (named && connected.find(({ role }) => role === "routes")) || primary;
    // For the provider "acme" with a routing primary, "x-1" becomes "acme/x-1". A serving primary
    // is given "x-1" unchanged.
    const value = source.role === "routes" && !named ? `${prefix}${id}` : id;
    if (models.has(value)) continue;
    const key = nameOf(value).toLowerCase();
    models.set(value, { value, label: modelLabel(value), agent: source.agent, key, custom: true });
  }
  return [...models.values()];
}

function providerEntry(
  id: string,
  sources: readonly ProviderSource[],
  primary: ProviderSource | undefined,
  models: readonly ServedModel[],
  connections: readonly AgentConnection[],
): ProviderEntry {
  // Without a primary there is no connection to find, and `signedIn` stays undefined, which is not
  // the null that `untold` asks for.
  const { signedIn } = connections.find(({ harness }) => harness === primary?.agent) ?? {};
  return {
    id,
    label: sources.find(({ label }) => label !== null)?.label ?? providerLabel(id),
    connected: primary !== undefined,
    ...(primary?.role === "own" && signedIn === null && { untold: true }),
    via: primary?.via ?? null,
    agent: primary?.agent ?? null,
    models: models.map(({ value, label, custom }) => ({ value, label, ...(custom && { custom }) })),
    connect: primary ? null : connectOf(sources, connections),
    removable: sources.some(({ signOut, endpoint }) => signOut !== null || endpoint !== null),
  };
}

/**
 * How to sign in to a provider that is not connected. Sources whose connection has no sign-in
 * command offer no way; a serving program's way is preferred, then the first in agent order, and
 * null if there is none.
 */
function connectOf(
  sources: readonly ProviderSource[],
  connections: readonly AgentConnection[],
): ProviderEntry["connect"] {
  const ways = sources.flatMap(({ agent, template: id, role }) => {
    const template = id === null ? null : (templateById(id) ?? null);
    const command = connections.find(({ harness }) => harness === agent)?.signInCommand;
    return command ? [{ role, way: { agent, command, canStart: statusOf(template).signIn !== undefined } }] : [];
  });
  return (ways.find(({ role }) => role === "serves") ?? ways[0])?.way ?? null;
}
