// What the agents' programs say of themselves, kept while the settings are open.

import type { AgentConnection } from "@gavrovesk/protocol/wire/agents";
import { useState } from "react";
import { useAsk, useCan, useClient, useSnapshot } from "../client.js";
import { useOnChange } from "../kit.js";
import { useRequests } from "./requests.js";

export interface Connections {
  of(agent: string): AgentConnection | undefined;
  checking: boolean;
  check(): void;
  signIn(agent: string): void;
  /** Where to finish the sign-in that is awaited. */
  awaited(agent: string): string | undefined;
}

/** How long after its start a sign-in in the browser is likely to be done. */
const SIGN_IN_MS = 4000;

export function useConnections(): Connections {
  const client = useClient();
  const can = useCan();
  const checks = useRequests();
  const { act } = useRequests();
  const [list, setList] = useState<AgentConnection[]>([]);
  const ask = (refresh: boolean) => async () =>
    setList((await client.request("agents.connections", { refresh })).connections);

  // An agent that was added or installed meanwhile has not been asked yet. The providers are listed anew when the hub
  // has learned of a sign-in or sign-out elsewhere, or a chat has.
  const known = useSnapshot(
    ({ agentList, system, providers }) =>
      `${[agentList?.agents.map(({ id }) => id), system?.busy, providers?.checkedAt, providers?.providers.map(({ connected }) => connected)]}`,
  );
  useOnChange(known, () => checks.load(ask(false)));
  const rows = useSnapshot(({ system }) => system?.rows);
  const { agents = [] } = useAsk("agents.list", {}, { version: known }).answer ?? {};

  return {
    of(agent) {
      const found = list.find(({ harness }) => harness === agent);
      // A sign-in shows on the hub's computer, which a paired device does not see.
      return found && { ...found, canSignIn: found.canSignIn && can("agents.signIn") };
    },
    checking: checks.busy,
    check: () => checks.act(ask(true)),
    signIn: (harness) =>
      act(async () => {
        await client.request("agents.signIn", { harness });
        setTimeout(() => checks.load(ask(true)), SIGN_IN_MS);
      }),
    awaited(agent) {
      const added = agents.find(({ id }) => id === agent);
      // An agent that is not added yet has its template's id.
      const template = added ? added.template : agent;
      return rows?.find(({ id, signingIn }) => signingIn && id === `agent:${template}`)?.state;
    },
  };
}
