// How providers are grouped and described.

import { capitalize, joined } from "@gavrovesk/protocol/text";
import type { HarnessInfo, ProviderEntry } from "@gavrovesk/protocol/wire/agents";

/**
 * Turns provider entries into what the list shows: groups under an agent's label, and a short line
 * of words for each row.
 */
type Agents = readonly Pick<HarnessInfo, "id" | "label">[];

/** By the agent that serves them, or that would; the connected ones first. */
export function providerGroups(providers: readonly ProviderEntry[], agents: Agents) {
  const keyOf = ({ agent, connect }: ProviderEntry) => agent ?? connect?.agent ?? "";
  const sorted = [...providers].sort((a, b) => Number(b.connected) - Number(a.connected));
  return [...new Set(sorted.map(keyOf))].map((key) => ({
    key,
    label: key ? agentLabel(key, agents) : "Other",
    providers: sorted.filter((provider) => keyOf(provider) === key),
  }));
}

export const agentLabel = (id: string, agents: Agents): string =>
  agents.find((agent) => agent.id === id)?.label ?? capitalize(id);

/**
 * Up to three listed models are named, while four read "4 models". The person's own ids are not
 * counted, and a provider that is not connected shows no models.
 */
export function providerWords({ via, connected, models }: ProviderEntry): string {
  const listed = connected ? models.filter(({ custom }) => !custom).map(({ label }) => label) : [];
  return joined([via && endpointHost(via), listed.length > 3 ? `${listed.length} models` : listed.join(", ")], " · ");
}

/**
 * Drops the scheme, then a closing version such as /v1 or /v1/, then a lone closing slash. A port
 * or another path stays.
 */
const endpointHost = (via: string) =>
  via
    .replace(/^https?:\/\//, "")
    .replace(/\/v\d+\/?$/, "")
    .replace(/\/$/, "");
