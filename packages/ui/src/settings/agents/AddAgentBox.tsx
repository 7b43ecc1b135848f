// Adds an agent: a known program, installed here where the hub can, or the person's own command.

import type { ParamsOf } from "@gavrovesk/protocol/wire";
import type { AgentTemplate } from "@gavrovesk/protocol/wire/agents";
import { useAsk, useClient, useSnapshot } from "../../client.js";
import { useOnChange } from "../../kit.js";
import { AddBox, Fields, SmallButton, TextInput, useTypedFields } from "../controls.js";
import { useRequests } from "../requests.js";
import { SetupRowButton } from "../setup/SetupRowView.js";

/**
 * Offers a row for each template and a form for a command of one's own; both end in onAdd, with a
 * template's id or a custom program. Whether a template's program is there is read from the system
 * status in the snapshot, and an action on a row replaces that status with its answer.
 */
export interface AddAgentBoxProps {
  /** Those from which no agent is made yet. */
  templates: readonly AgentTemplate[];
  /** Answers whether it was added. */
  onAdd(agent: ParamsOf<"agents.add">): Promise<boolean>;
  onClose(): void;
}

export function AddAgentBox({ templates, onAdd, onClose }: AddAgentBoxProps) {
  const client = useClient();
  const system = useSnapshot((snapshot) => snapshot.system);
  // The parameters are {} only while the snapshot has no status, and false once it has one.
  const { answer } = useAsk("system.status", !system && {});
  // The rows read the snapshot and not this answer, so it has to be copied there. The test keeps
  // an undefined answer from overwriting a status.
  useOnChange(answer, () => answer && client.set({ system: answer }));
  const { act } = useRequests();
  const onAct = (item: string) => (action: string) =>
    act(async () => client.set({ system: await client.request("system.act", { item, action }) }));

  return (
    <AddBox title="Add a program" onClose={onClose}>
      {templates.map(({ id, label }) => {
        const row = system?.rows.find((row) => row.id === `agent:${id}`);
        // Without a matching row nothing counts as lacking, and only Add is shown. Add is there in
        // either case, so an agent can be made before its program is installed.
        const lacking = row?.dot === "absent" || row?.dot === "running";
        return (
          <div key={id} className="setup-row">
            <strong>{label}</strong>
            {/* An install that failed says so in the row's words, too. */}
            <span className="cut" title={row?.title}>
              {lacking && row.state}
            </span>
            <div className="end">
              {lacking && <SetupRowButton row={row} busy={system?.busy ?? null} onAct={onAct(row.id)} />}
              <SmallButton onClick={() => onAdd({ template: id })}>Add</SmallButton>
            </div>
          </div>
        );
      })}
      <OwnProgram onAdd={onAdd} />
    </AddBox>
  );
}

const NO_PROGRAM = { name: "", command: "", args: "" };

function OwnProgram({ onAdd }: Pick<AddAgentBoxProps, "onAdd">) {
  const { typed, field, done } = useTypedFields("own program", NO_PROGRAM);
  // Arguments are split at white space, and the empty pieces at the edges are dropped: " --fast  x
  // " gives ["--fast", "x"], and an empty field gives [].
  const custom = {
    label: typed.name.trim(),
    command: typed.command.trim(),
    args: typed.args.split(/\s+/).filter(Boolean),
  };
  // The fields are cleared only after onAdd has answered true, so a refused command can be
  // corrected without typing it again.
  return (
    <div className="card-body">
      <Fields onSubmit={async () => (await onAdd({ custom })) && done()}>
        <TextInput label="Name" {...field("name")} />
        <TextInput label="Command" {...field("command")} />
        <TextInput label="Arguments" {...field("args")} />
        <SmallButton type="submit" disabled={!custom.label || !custom.command}>
          Add
        </SmallButton>
      </Fields>
    </div>
  );
}
