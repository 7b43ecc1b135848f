// Where the chats' models come from, and with which of them new chats start.

import type { ProvidersState } from "@gavrovesk/protocol/wire/agents";
import { useState } from "react";
import { useAsk, useClient, useSnapshot } from "../../client.js";
import { useOnChange } from "../../kit.js";
import { startsOf } from "../../lib/models.js";
import { AddBox, CommandCopy, ListTools, None, Section, SmallButton } from "../controls.js";
import { EndpointForm } from "../models.js";
import type { SettingsPaneProps } from "../panes.js";
import { useRequests } from "../requests.js";
import { DefaultModels } from "./DefaultModels.js";
import { ProviderRow } from "./ProviderRow.js";
import { agentLabel, providerGroups } from "./words.js";

/** How long after its start a sign-in in the browser is likely to be done. */
const SIGN_IN_MS = 5000;

/**
 * Reads the providers into the shared snapshot and draws from there, grouped by agent. Changing
 * models and removing a provider put the hub's answer into the same place, so the rows, the
 * catalogue and the default models follow together.
 */
export function ProvidersPane(props: SettingsPaneProps) {
  const client = useClient();
  const state = useSnapshot((snapshot) => snapshot.providers);
  const { templates = [] } = useAsk("agents.list", {}).answer ?? {};
  /** An agent that is not added yet has its template's id. */
  const agents = [...props.harnesses, ...templates];
  // Kept apart from the act below so that its busy flag tells only of reading the list. Connecting
  // or editing a provider does not show as checking.
  const lists = useRequests();
  const { act } = useRequests();
  const [adding, setAdding] = useState(false);
  /** By provider: the command that connects it, as the hub answered. */
  const [commands, setCommands] = useState<ReadonlyMap<string, string | null>>(new Map());

  // Gives a job and does not start it. The request then begins inside load or act, which catch its
  // failure, and load can run it again once the hub is back.
  const list = (refresh: boolean) => async () =>
    client.set({ providers: await client.request("providers.list", { refresh }) });
  useOnChange(null, () => lists.load(list(false)));
  // Takes a request already under way, whose answer is the whole new state, so nothing is patched
  // here.
  const change = (answer: Promise<ProvidersState>) => act(async () => client.set({ providers: await answer }));
  const connect = (id: string, agent?: string) =>
    act(async () => {
      const { started, command } = await client.request("providers.connect", { id, agent });
      // A started sign-in finishes outside this page, so the list is read anew after the delay.
      // That is load and not act, because its success must not clear an error the person has yet
      // to read.
      if (started) setTimeout(() => lists.load(list(true)), SIGN_IN_MS);
      // React redraws only for a new Map, hence the copy. Building on the known one keeps the
      // commands of other providers when two answers arrive close together. A null command leaves
      // the Connect button in place.
      setCommands((known) => new Map(known).set(id, command));
    });

  // True before the first answer as well as for an empty list. Whether the list is being read then
  // decides between "Checking…" and the empty note.
  const none = !state?.providers.length;
  // A provider that is listed but not connected is still offered under Add.
  const connected = (id: string) => state?.providers.some((provider) => provider.id === id && provider.connected);
  // The agent on the first route of the catalogue's custom entry keeps new endpoints. Without such
  // an entry or route, the endpoint form is not shown.
  const keeper = state?.catalog.find(({ custom }) => custom)?.routes[0]?.agent;
  return (
    <>
      <ListTools
        about="Where the agents’ models come from."
        checking={lists.busy}
        onCheck={() => lists.act(list(true))}
        adding={adding}
        onAdd={setAdding}
      />
      {none && lists.busy && <p className="faint">Checking…</p>}
      {adding && state && (
        <AddBox title="Add a provider" onClose={() => setAdding(false)}>
          {state.catalog
            .filter(({ id, custom }) => !custom && !connected(id))
            .map(({ id, label, routes }) => (
              <div key={id} className="setup-row">
                <strong>{label}</strong>
                <div className="end">
                  {commands.get(id) ? (
                    <CommandCopy text={commands.get(id)!} />
                  ) : (
                    routes.map(({ agent, via }) => (
                      <SmallButton key={agent} title={via} onClick={() => connect(id, agent)}>
                        {agentLabel(agent, agents)}
                      </SmallButton>
                    ))
                  )}
                </div>
              </div>
            ))}
          {keeper && (
            <div className="card-body">
              <EndpointForm agent={keeper} nameLabel="Endpoint name" onAdded={() => lists.load(list(true))} />
            </div>
          )}
        </AddBox>
      )}
      {none && !lists.busy && !adding && <None />}
      {providerGroups(state?.providers ?? [], agents).map(({ key, label, providers }) => (
        <Section key={key} label={label}>
          <ul className="card rows">
            {providers.map(({ id, ...provider }) => (
              <ProviderRow
                key={id}
                provider={{ id, ...provider }}
                awaited={provider.connect && props.connections.awaited(provider.connect.agent)}
                command={commands.get(id)}
                onConnect={() => connect(id)}
                onModels={(models) => change(client.request("providers.setModels", { id, models }))}
                onRemove={() => change(client.request("providers.remove", { id }))}
              />
            ))}
          </ul>
        </Section>
      ))}
      <DefaultModels {...props} starts={startsOf(state)} />
    </>
  );
}
