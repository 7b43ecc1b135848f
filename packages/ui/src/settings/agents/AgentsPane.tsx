// The agent programs that chats may run in.

import type { AgentsState } from "@gavrovesk/protocol/wire/agents";
import { useState } from "react";
import { useClient, useSnapshot } from "../../client.js";
import { Notice, useOnChange } from "../../kit.js";
import { agentHidden, setAgentHidden } from "../../lib/models.js";
import { ListTools, None } from "../controls.js";
import type { SettingsPaneProps } from "../panes.js";
import { useRequests } from "../requests.js";
import { AddAgentBox } from "./AddAgentBox.js";
import { AgentRow } from "./AgentRow.js";

/**
 * Lists the agents and opens the box that adds one. The list is kept in the snapshot: it is loaded
 * on opening and replaced by the answer to each addition, change of models or removal. Whether new
 * chats offer an agent is not part of it but of the agents' settings, which go out through onSave.
 * Availability and connection are matched to a row by the agent's id.
 */
export function AgentsPane({ harnesses, settings, onSave, connections }: SettingsPaneProps) {
  const client = useClient();
  // This is undefined until the first answer, and then neither the box nor "None" is drawn, so a
  // list still loading does not look empty.
  const list = useSnapshot((snapshot) => snapshot.agentList);
  const { load, act } = useRequests();
  const [adding, setAdding] = useState(false);
  useOnChange(null, () => load(async () => client.set({ agentList: await client.request("agents.list", {}) })));
  // The request is already under way when it is passed in. It is awaited inside act so that a
  // failure surfaces there.
  const change = (answer: Promise<AgentsState>) => act(async () => client.set({ agentList: await answer }));
  // Hidden agents and those without a program do not count. With A shown, B hidden and C not
  // found, only A is left, and its row may not hide it.
  const offered = harnesses.filter(({ id, available }) => available && !agentHidden(settings, id));

  return (
    <>
      <ListTools
        about="The programs that chats run in."
        checking={connections.checking}
        onCheck={connections.check}
        adding={adding}
        onAdd={setAdding}
      />
      {list?.problem && <Notice tone="warn" text={`agents.json: ${list.problem}`} title={list.problem} />}
      {adding && list && (
        <AddAgentBox
          templates={list.templates.filter(({ id }) => !list.agents.some(({ template }) => template === id))}
          onAdd={async (agent) => {
            const added = await change(client.request("agents.add", agent));
            // After a failure the box stays open with what was typed. The result is also passed
            // on, since the form for an own program clears itself by it.
            if (added) setAdding(false);
            return added;
          }}
          onClose={() => setAdding(false)}
        />
      )}
      {list?.agents.length === 0 && !adding && <None />}
      {list && list.agents.length > 0 && (
        <ul className="card rows">
          {list.agents.map(({ id, ...agent }) => (
            <AgentRow
              key={id}
              agent={{ id, ...agent }}
              template={list.templates.find((template) => template.id === agent.template)}
              available={harnesses.some((harness) => harness.id === id && harness.available)}
              connection={connections.of(id)}
              awaited={connections.awaited(id)}
              hidden={agentHidden(settings, id)}
              lastShown={offered.length === 1 && offered[0]!.id === id}
              onHide={(hidden) => onSave(setAgentHidden(settings, id, hidden))}
              onSignIn={() => connections.signIn(id)}
              onModels={(models) => change(client.request("agents.update", { id, patch: { models } }))}
              onRemove={() => change(client.request("agents.remove", { id }))}
            />
          ))}
        </ul>
      )}
    </>
  );
}
