// Which providers an agent program reaches, as its template says.

import { filled, isRecord, isText, recordOf } from "@gavrovesk/protocol/json";
import type { AgentTemplate } from "@gavrovesk/protocol/wire/agents";
import { type LabelRule, labelRules } from "../answers.js";
import { type EndpointsConfig, endpointsConfig } from "../endpoints.js";
import { isTexts } from "../templates.js";

export interface ProviderReach {
  /** The one provider whose models the program serves. */
  serves?: string;
  /** Through what the program is signed in, worded for people. */
  via?: LabelRule[];
  /** The arguments that sign the program out; `{provider}` stands for a provider's id. */
  signOut?: string[];
  /** The program reaches many providers and names each model "provider/model". */
  routes?: true;
  /** A provider that it reaches without a sign-in. */
  free?: { provider: string; label: string };
  endpoints?: EndpointsConfig;
}

export function reachOf(template: AgentTemplate | null | undefined): ProviderReach {
  const { serves, via, signOut, routes, free, endpoints } = recordOf(template?.providers);
  const { provider, label } = recordOf(free);
  const config = endpointsConfig(endpoints);
  return {
    ...(filled(serves) !== undefined && { serves: serves as string }),
    ...(Array.isArray(via) && { via: labelRules(via) }),
    ...(isTexts(signOut) && { signOut }),
    ...(routes === true && { routes }),
    ...(isRecord(free) && isText(provider) && isText(label) && { free: { provider, label } }),
    ...(config && { endpoints: config }),
  };
}
