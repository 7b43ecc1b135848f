// One agent: whether its program is there and signed in, and what can be changed of it.

import { filled } from "@gavrovesk/protocol/json";
import { NOT_WORKING } from "@gavrovesk/protocol/setup";
import { joined } from "@gavrovesk/protocol/text";
import type { AgentConnection, AgentRecord, AgentTemplate, Choice } from "@gavrovesk/protocol/wire/agents";
import { useState } from "react";
import { type MenuItem, MoreMenu } from "../../kit.js";
import { CommandCopy, Dot, RemoveQuestion, RowBox, SmallButton } from "../controls.js";
import { EndpointForm, ModelIdField, ModelTokens } from "../models.js";

/**
 * Draws an agent's state in one line, with the tools to change it and at most one box open below.
 * The state is put together from whether the command is found and what the connection reports; the
 * dot, the words and the offered command or sign-in button follow from that. Hiding, sign-in,
 * models and removal go out through the callbacks, and their result comes back as new props.
 */
export interface AgentRowProps {
  agent: AgentRecord;
  template: AgentTemplate | undefined;
  /** Its command is found. */
  available: boolean;
  connection: AgentConnection | undefined;
  /** Where to finish its sign-in. */
  awaited: string | undefined;
  /** It is not offered to new chats. */
  hidden: boolean;
  /** It is the only one that is offered. */
  lastShown: boolean;
  onHide(hidden: boolean): void;
  onSignIn(): void;
  onModels(models: Choice[]): void;
  onRemove(): void;
}

export function AgentRow(props: AgentRowProps) {
  const { agent, template, connection, hidden, onModels } = props;
  const [box, setBox] = useState<"model" | "provider" | "remove" | null>(null);
  const close = () => setBox(null);
  const models = agent.models ?? [];
  // Either source is enough: the connection may report a program whose command was not found.
  const installed = props.available || connection?.installed;
  // Only a plain false means signed out. Null or undefined says nothing about the sign-in and must
  // not bring up a warning.
  const signedOut = installed && connection?.signedIn === false;
  // A program that is not installed offers its template's install command. One that is signed out
  // offers a sign-in command only where no sign-in button can be shown, as on a device without
  // that right.
  const command = installed
    ? signedOut && !connection.canSignIn && connection.signInCommand
    : filled(template?.install.command);
  const broken = connection?.broken && `${NOT_WORKING} · ${connection.broken}`;
  // While signed out, the place to finish the sign-in stands where the kind of connection
  // otherwise would.
  const state = installed
    ? [broken, connection?.version, signedOut ? props.awaited : connection?.via]
    : ["Not installed"];
  const words = joined([...state, hidden && "Not for new chats"], " · ");

  // The tick is the opposite of hidden, so a click passes on the reversed value. The only agent
  // still offered cannot be switched off, which leaves new chats something to run in.
  const menu: MenuItem[] = [
    { label: "New chats", checked: !hidden, disabled: props.lastShown, run: () => props.onHide(!hidden) },
    { label: "Add model", run: () => setBox("model") },
    ...(template?.endpoints === true ? [{ label: "Add endpoint", run: () => setBox("provider") }] : []),
    { label: "Remove", danger: true, run: () => setBox("remove") },
  ];
  const addModel = (value: string) => {
    // A value that is there already moves to the end instead of appearing twice: a, b with a added
    // gives b, a.
    onModels([...models.filter((model) => model.value !== value), { value, label: value }]);
    close();
  };

  return (
    <li>
      <div className="setup-row">
        <Dot {...(broken ? { tone: "warn", label: NOT_WORKING } : dotOf(installed, connection?.signedIn))} />
        <strong className={installed ? undefined : "muted"}>{agent.label}</strong>
        <span className={broken ? "reason" : "cut"}>{words}</span>
        <div className="end">
          {command && <CommandCopy text={command} />}
          {signedOut && connection.canSignIn && <SmallButton onClick={props.onSignIn}>Sign in</SmallButton>}
          <MoreMenu fleeting items={menu} />
        </div>
      </div>
      <ModelTokens models={models} onChange={onModels} />
      {box === "model" && (
        <RowBox onClose={close}>
          <ModelIdField onAdd={addModel} />
        </RowBox>
      )}
      {box === "provider" && (
        <RowBox onClose={close}>
          <EndpointForm agent={agent.id} nameLabel="Name" autoFocus>
            <SmallButton onClick={close}>Done</SmallButton>
          </EndpointForm>
        </RowBox>
      )}
      {box === "remove" && <RemoveQuestion label={agent.label} onRemove={props.onRemove} onClose={close} />}
    </li>
  );
}

/**
 * The cases go from worst to best, and an unknown sign-in ends as "Installed". The caller handles
 * a broken program before it comes here.
 */
function dotOf(installed: boolean | undefined, signedIn: boolean | null | undefined): Parameters<typeof Dot>[0] {
  if (!installed) return { label: "Not installed" };
  if (signedIn === false) return { tone: "warn", label: "Signed out" };
  return signedIn ? { tone: "ok", label: "Signed in" } : { tone: "faint", label: "Installed" };
}
