// The person's own models and endpoints, which both the Agents and the Providers pane take. Neither has a field for a
// key: that is given to the agent program itself, by its own sign-in command.

import { isChoiceValue } from "@gavrovesk/protocol/agents";
import type { Choice, ProviderEndpoint } from "@gavrovesk/protocol/wire/agents";
import { type ReactNode, useState } from "react";
import { useClient } from "../client.js";
import { Icon } from "../kit.js";
import { CommandCopy, Fields, SmallButton, TextInput, useTypedFields } from "./controls.js";
import { useRequests } from "./requests.js";

/**
 * Small parts for entering model ids, taking them away again and adding an endpoint. ModelIdField
 * hands a trimmed id up through onAdd and ModelTokens hands up the list that is left, so storing
 * either is the caller's work. EndpointForm asks the hub itself: endpointOf turns its three texts
 * into a ProviderEndpoint, and once the hub has answered, the form gives way to the sign-in
 * command.
 */
export function ModelIdField({ onAdd }: { onAdd(id: string): void }) {
  const [text, setText] = useState("");
  const id = text.trim();
  // Decides whether Add can be pressed. An empty field disables the button too, but is not marked
  // invalid.
  const usable: boolean = isChoiceValue(id);
  const add = () => {
    onAdd(id);
    setText("");
  };
  return (
    <Fields onSubmit={add}>
      <TextInput label="Model id" autoFocus value={text} aria-invalid={id !== "" && !usable} onChange={setText} />
      <SmallButton type="submit" disabled={!usable}>
        Add
      </SmallButton>
    </Fields>
  );
}

/**
 * The clicked model is left out by object identity, and the rest go to onChange as a new array in
 * the same order. The value is the React key, so it must be unique within models.
 */
export function ModelTokens({ models, onChange }: { models: readonly Choice[]; onChange(left: Choice[]): void }) {
  if (models.length === 0) return null;
  return (
    <div className="wrap tokens">
      {models.map((model) => (
        <span key={model.value} className="token">
          <span className="cut">{model.label}</span>
          <button
            type="button"
            aria-label={`Remove ${model.label}`}
            onClick={() => onChange(models.filter((other) => other !== model))}
          >
            <Icon c="close" size={11} />
          </button>
        </span>
      ))}
    </div>
  );
}

export interface EndpointFormProps {
  /** The agent in whose configuration it is kept. */
  agent: string;
  nameLabel: string;
  autoFocus?: boolean;
  onAdded?(): void;
  /** Stands after the command, once the endpoint is added. */
  children?: ReactNode;
}

export function EndpointForm({ agent, nameLabel, autoFocus, onAdded, children }: EndpointFormProps) {
  const client = useClient();
  const { act, busy } = useRequests();
  const { typed, field, done } = useTypedFields(`endpoint of ${agent}`, NO_ENDPOINT);
  const [signIn, setSignIn] = useState<string | null>(null);
  if (signIn !== null) {
    return (
      <div className="row">
        Key:
        <CommandCopy text={signIn} />
        {children}
      </div>
    );
  }
  const provider = endpointOf(typed);
  const add = () =>
    act(async () => {
      // The steps after the request run only if it succeeds. A failure goes to act, and the form
      // stays with what was typed.
      setSignIn((await client.request("agents.addProvider", { agent, provider: provider! })).signIn);
      done();
      onAdded?.();
    });
  return (
    <Fields onSubmit={add}>
      <TextInput label={nameLabel} autoFocus={autoFocus} {...field("name")} />
      <TextInput label="Base address" placeholder="https://…/v1" {...field("address")} />
      <TextInput label="Models" {...field("models")} />
      <SmallButton type="submit" disabled={!provider || busy}>
        Add
      </SmallButton>
    </Fields>
  );
}

const NO_ENDPOINT = { name: "", address: "", models: "" };

/** Null while the fields don't make one. */
function endpointOf({ name, address, models: modelsText }: typeof NO_ENDPOINT): ProviderEndpoint | null {
  // "My Server (EU)" becomes "my-server-eu-" and then "my-server-eu". A run of other characters is
  // already a single dash, so cutting one at each end is enough. A name without a Latin letter or
  // digit gives an empty id, and so no endpoint.
  const id = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  const baseURL = address.trim();
  // Commas, spaces and line breaks all separate: "a, b c" gives three ids. The filter drops the
  // empty pieces that separators at either end leave.
  const models = modelsText.split(/[\s,]+/).filter(Boolean);
  return id && /^https?:\/\//.test(baseURL) && models.length > 0 ? { id, name: name.trim(), baseURL, models } : null;
}
