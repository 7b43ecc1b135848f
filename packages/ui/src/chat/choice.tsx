// The controls beside the send button: the agent program, the mode and the model, of the chat or of the one to be made.

import type { ModelRef } from "@gavrovesk/protocol/agents";
import type { ThreadMode } from "@gavrovesk/protocol/state";
import type { ProviderEntry } from "@gavrovesk/protocol/wire/agents";
import { useState } from "react";
import { useSnapshot } from "../client.js";
import { Select, useKeyedState } from "../kit.js";
import {
  availableHarnesses,
  defaultProviderModel,
  hasLayoutTurns,
  modelMenu,
  parseProviderModelRef,
  providerModelOptions,
  providerModelRef,
} from "../lib/models.js";
import { readStored, writeStored } from "../lib/storage.js";
import type { AgentPaneProps, NewChat } from "./inputs.js";
import { ModeSwitch, useQueuedModes } from "./modes.js";

/** The program that was chosen last for a new chat. */
export const HARNESS_KEY = "gavrovesk.harness";

const NO_PROVIDERS: readonly ProviderEntry[] = [];

export const useProviders = () => useSnapshot((snapshot) => snapshot.providers?.providers ?? NO_PROVIDERS);

export function useChatChoice({
  thread,
  threads,
  harnesses,
  stage,
  startMode,
  onStartMode,
  onMode,
  onModel,
}: AgentPaneProps) {
  const agents = useSnapshot((snapshot) => snapshot.agents);
  const providers = useProviders();
  const [chosen, setChosen] = useState(() => readStored(HARNESS_KEY));
  const [asked, setAsked] = useKeyedState<{ mode?: ThreadMode; title?: string }>(thread?.id, {});
  const [newPin, setNewPin] = useKeyedState<{ harness: string; model: string } | null>(thread?.id, null);
  const [picked, setPicked] = useState<ModelRef | null>(null);
  const { modes, queue } = useQueuedModes(threads, onMode);

  const available = availableHarnesses(harnesses, agents);
  const harness = thread
    ? harnesses.find(({ id }) => id === thread.harness)
    : (available.find(({ id }) => id === chosen) ?? available[0]);
  const mode = thread?.mode ?? asked.mode ?? startMode;
  const queued = thread ? modes.get(thread.id) : undefined;
  const pin = thread ? thread.model : newPin && newPin.harness === harness?.id ? newPin.model : null;
  const layout = stage.trim().toLowerCase() === "layout" || (thread !== null && hasLayoutTurns(thread));
  const menu = harness && modelMenu(harness, agents, { mode: queued ?? mode, pin, layout });

  // Where providers are connected, a new chat takes one of their models, which brings its program along.
  const providerOptions = thread ? [] : providerModelOptions(providers);
  const standard = defaultProviderModel(agents?.settings, mode, providers);
  const providerModel = providerOptions.length > 0 ? (picked ?? standard) : null;

  const changeMode = (next: ThreadMode) => {
    if (thread) return queue(thread.id, next === thread.mode ? null : next);
    setAsked({ title: asked.title });
    onStartMode(next);
  };
  const changeModel = (value: string) => {
    const model = value && value !== menu?.modeModel ? value : null;
    if (thread) onModel(model);
    else setNewPin(model && harness ? { harness: harness.id, model } : null);
  };
  const changeHarness = (id: string) => {
    setChosen(id);
    writeStored(HARNESS_KEY, id);
  };
  const changeProviderModel = (value: string) =>
    setPicked(standard && value === providerModelRef(standard) ? null : parseProviderModelRef(value));

  const controls = (
    <>
      {!thread && !providerModel && harness && available.length > 1 && (
        <Select
          quiet
          label="Agent"
          value={harness.id}
          options={available.map(({ id, label }) => ({ value: id, label }))}
          onChange={changeHarness}
        />
      )}
      <ModeSwitch
        mode={mode}
        queued={queued}
        staged={Boolean(thread?.draft)}
        harness={providerModel ? harnesses.find(({ id }) => id === providerModel.agent) : harness}
        onChange={changeMode}
      />
      {providerModel ? (
        <Select
          quiet
          label="Model"
          value={providerModelRef(providerModel)}
          options={providerOptions}
          onChange={changeProviderModel}
        />
      ) : (
        menu && <Select quiet label="Model" value={menu.value} options={menu.options} onChange={changeModel} />
      )}
    </>
  );

  const start = providerModel ? { providerModel } : harness && { harness: harness.id, model: pin ?? undefined };
  const newChat: Omit<NewChat, "text"> | undefined = start && { mode, title: asked.title, ...start };
  /** A message that is queued takes the waiting switch with it. */
  const takeQueuedMode = () => {
    if (!thread?.runningTurn) return undefined;
    queue(thread.id, null);
    return queued;
  };
  return { harness, controls, newChat, setAsked, takeQueuedMode, queue };
}
