// One provider: whether it is connected, its models, and the person's own ids among them.

import type { ProviderEntry } from "@gavrovesk/protocol/wire/agents";
import { useState } from "react";
import { type MenuItem, MoreMenu } from "../../kit.js";
import { CommandCopy, Dot, RemoveQuestion, RowBox, SmallButton, TextInput } from "../controls.js";
import { ModelIdField, ModelTokens } from "../models.js";
import { providerWords } from "./words.js";

/**
 * Draws a provider as a list row with its state, a way to connect it and a menu that opens a box
 * beneath. One state says which box is open, so there is at most one. The models box keeps the
 * listed models apart from the person's own ids, and each edit sends the full set of own ids up.
 * Nothing here asks the hub: connecting, saving and removing go through the callbacks.
 */
export interface ProviderRowProps {
  provider: ProviderEntry;
  /** Where to finish the sign-in that connects it. */
  awaited: string | null | undefined;
  /** What an earlier Connect answered. */
  command: string | null | undefined;
  onConnect(): void;
  /** The person's own ids. */
  onModels(ids: string[]): void;
  onRemove(): void;
}

export function ProviderRow({ provider, awaited, command, onConnect, onModels, onRemove }: ProviderRowProps) {
  const { label, connected, connect, via } = provider;
  const [box, setBox] = useState<"models" | "remove" | null>(null);
  const close = () => setBox(null);
  // Choosing Models again closes its box, and choosing either item while the other's box is open
  // swaps them.
  const menu: MenuItem[] = [
    { label: "Models", run: () => setBox(box === "models" ? null : "models") },
    ...(provider.removable ? [{ label: "Remove", danger: true, run: () => setBox("remove") }] : []),
  ];
  // The question closes before the request starts, so it does not stay open if the removal fails.
  const remove = () => {
    close();
    onRemove();
  };
  return (
    <li>
      <div className="setup-row">
        {provider.untold ? (
          <Dot tone="faint" label="Installed" />
        ) : (
          <Dot tone={connected && "ok"} label={connected ? "Connected" : "Not connected"} />
        )}
        <strong>{label}</strong>
        <span className="cut" title={via ?? undefined}>
          {awaited ?? providerWords(provider)}
        </span>
        <div className="end">
          {!connected &&
            connect &&
            (command ? <CommandCopy text={command} /> : <SmallButton onClick={onConnect}>Connect</SmallButton>)}
          <MoreMenu fleeting items={menu} />
        </div>
      </div>
      {box === "models" && (
        <RowBox onClose={close}>
          <ProviderModelsEditor models={provider.models} onModels={onModels} />
        </RowBox>
      )}
      {box === "remove" && <RemoveQuestion label={label} onRemove={remove} onClose={close} />}
    </li>
  );
}

const SEARCH_FROM = 9;
/**
 * Applied after the search. Of 500 listed models the first 200 are drawn, but typing searches all
 * 500, so the later ones can still be reached.
 */
const MOST_SHOWN = 200;

/**
 * onModels takes the complete set of own ids, so adding one sends the existing ones along. The Set
 * keeps an id from being entered twice: with a and b present, adding b sends a, b and adding c
 * sends a, b, c.
 */
function ProviderModelsEditor({
  models,
  onModels,
}: Pick<ProviderEntry, "models"> & Pick<ProviderRowProps, "onModels">) {
  const [search, setSearch] = useState("");
  const listed = models.filter(({ custom }) => !custom);
  const own = models.filter(({ custom }) => custom).map(({ value }) => value);
  // Compares labels, not ids, and ignores case. An empty search matches every listed model.
  const found = listed.filter(({ label }) => label.toLowerCase().includes(search.toLowerCase()));
  return (
    <>
      {listed.length >= SEARCH_FROM && <TextInput label="Search" value={search} onChange={setSearch} />}
      {found.length > 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        <ul className="model-list scroll small muted" tabIndex={0} aria-label="Listed models">
          {found.slice(0, MOST_SHOWN).map(({ value, label }) => (
            <li key={value} className="cut" title={value}>
              {label}
            </li>
          ))}
        </ul>
      )}
      <ModelTokens
        models={own.map((value) => ({ value, label: value }))}
        onChange={(left) => onModels(left.map(({ value }) => value))}
      />
      <ModelIdField onAdd={(id) => onModels([...new Set([...own, id])])} />
    </>
  );
}
