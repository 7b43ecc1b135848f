// Which model a chat's next turn goes out with, which ones its menu offers, and what they are called.

import {
  type AgentSettings,
  type ChatStart,
  emptySettings,
  type Mode,
  type ModelChoice,
  modeChoice,
  startKey,
  turnChoice,
} from "@gavrovesk/protocol/agents";
import { entryOf, type ThreadState } from "@gavrovesk/protocol/state";
import type { AgentSettingsState, Choice, HarnessInfo, ProvidersState } from "@gavrovesk/protocol/wire/agents";
import { capitalize } from "./text.js";

type Agents = AgentSettingsState | null;

export interface ModelWish {
  mode: Mode;
  /** The chat's own model. */
  pin?: string | null;
  /** The turn does layout work. */
  layout?: boolean;
}

/** Null where there is nothing to choose. `modeModel` is what the chat gets without a pin. */
export function modelMenu(harness: HarnessInfo, agents: Agents, { mode, pin, layout = false }: ModelWish) {
  const settings = agents?.settings ?? emptySettings();
  const modeModel = turnChoice({ mode, layout, harness, settings }).model ?? offered(harness, agents, "model")?.current;
  const options = modelOptions(harness, agents);
  if (options.length === 0 && !pin) return null;
  const value = pin || modeModel || "";
  if (!options.some((option) => option.value === value)) {
    options.unshift({ value, label: value ? modelDisplayName(harness, agents, value) : "Default" });
  }
  return { value, options, modeModel };
}

export function modelOptions(harness: HarnessInfo, agents: Agents): Choice[] {
  const values = offered(harness, agents, "model")?.values;
  if (values?.length) return values.map(({ value, name }) => ({ value, label: name }));
  return (harness.models ?? []).map(({ value }) => ({ value, label: modelDisplayName(harness, agents, value) }));
}

export function effortOptions(harness: HarnessInfo, agents: Agents): Choice[] {
  if (harness.efforts?.length) return harness.efforts;
  return offered(harness, agents, "thought_level")?.values.map(({ value, name }) => ({ value, label: name })) ?? [];
}

/** An alias is called after the model that it last stood for. */
export function modelDisplayName(harness: HarnessInfo, agents: Agents, id: string): string {
  const named = offered(harness, agents, "model")?.values.find(({ value }) => value === id);
  if (named) return named.name;
  const { base } = splitVariant(id, harness);
  const resolved = entryOf(entryOf(agents?.offered, harness.id)?.resolved, base);
  return harnessModelLabel(resolved ? resolved + id.slice(base.length) : id, harness) || id;
}

export function harnessModelLabel(id: string | null | undefined, harness?: HarnessInfo | null): string | null {
  if (!id) return null;
  const { base, variant } = splitVariant(id, harness);
  const label = harness?.models?.find(({ value }) => value === base)?.label ?? labelByPattern(base, harness?.modelIds);
  return label === null ? id : label + variant;
}

export function chatModelLabel(
  harness: HarnessInfo | undefined,
  agents: Agents,
  wish: ModelWish,
  last?: string | null,
) {
  const value = harness && modelMenu(harness, agents, wish)?.value;
  return harness && value
    ? modelDisplayName(harness, agents, value)
    : (harnessModelLabel(last, harness) ?? harness?.label ?? null);
}

export function threadModelLabel(thread: ThreadState, harnesses: readonly HarnessInfo[], agents: Agents) {
  const wish = { mode: thread.mode, pin: thread.model, layout: hasLayoutTurns(thread) };
  return chatModelLabel(
    harnesses.find(({ id }) => id === thread.harness),
    agents,
    wish,
    thread.usage.last?.model,
  );
}

export const hasLayoutTurns = (thread: ThreadState): boolean => Object.keys(thread.layoutTurns ?? {}).length > 0;

export const agentHidden = (settings: AgentSettings | undefined, id: string): boolean =>
  entryOf(settings?.agents, id)?.hidden === true;

// New chats

const NO_STARTS: readonly ChatStart[] = [];

export const startsOf = (providers: ProvidersState | null): readonly ChatStart[] => providers?.starts ?? NO_STARTS;

/** As options of a menu, by `startKey`. */
export const startOptions = (starts: readonly ChatStart[]) =>
  starts.map((start) => ({ value: startKey(start), label: start.label, group: start.group }));

/** How a new chat is asked for. */
export const chatIn = ({ agent, model }: ChatStart) => (model ? { providerModel: model } : { harness: agent });

// Changing the settings: each answers a changed copy

export function modeModelChoice(settings: AgentSettings, harness: HarnessInfo, mode: Mode) {
  const { model = "", effort = "" } = modeChoice(settings, harness, mode);
  return { model, effort };
}

/** An empty value takes the choice out; what the change leaves out stays. */
export function setModeModel(
  settings: AgentSettings,
  harness: HarnessInfo,
  mode: Mode,
  change: ModelChoice,
): AgentSettings {
  const { model, effort } = modeModelChoice(settings, harness, mode);
  const wanted = { model: change.model ?? model, effort: change.effort ?? effort };
  const choice = Object.fromEntries(Object.entries(wanted).filter(([, value]) => value !== ""));
  const entry = entryOf(settings.agents, harness.id);
  return {
    ...settings,
    agents: { ...settings.agents, [harness.id]: { ...entry, modes: { ...entry?.modes, [mode]: choice } } },
  };
}

export function setAgentHidden(settings: AgentSettings, id: string, hidden: boolean): AgentSettings {
  const { hidden: _was, ...entry } = entryOf(settings.agents, id) ?? {};
  return { ...settings, agents: { ...settings.agents, [id]: hidden ? { ...entry, hidden } : entry } };
}

/** The options after an empty choice, and before the current value where they lack it. */
export function withDefaultOption(
  options: readonly Choice[],
  current: string,
  label = "Agent’s default",
  harness?: HarnessInfo | null,
): Choice[] {
  const lacking = current !== "" && !options.some(({ value }) => value === current);
  const kept = lacking ? [{ value: current, label: harnessModelLabel(current, harness) ?? current }] : [];
  return [{ value: "", label }, ...options, ...kept];
}

function offered(harness: HarnessInfo, agents: Agents, category: string) {
  return entryOf(agents?.offered, harness.id)?.options.find((option) => option.category === category);
}

function splitVariant(id: string, harness?: HarnessInfo | null): { base: string; variant: string } {
  const found = harness?.modelVariants?.find(({ suffix }) => id.toLowerCase().endsWith(suffix.toLowerCase()));
  return { base: id.slice(0, id.length - (found?.suffix.length ?? 0)), variant: found?.label ?? "" };
}

/** In the label, "{1}" is a group of the pattern, "{.2}" one after a full stop, and "{1|cap}" one with a capital. */
function labelByPattern(id: string, pattern: HarnessInfo["modelIds"]): string | null {
  let groups: RegExpExecArray | null;
  try {
    groups = pattern ? new RegExp(pattern.regex, "i").exec(id) : null;
  } catch {
    // People edit the templates: a pattern that does not compile matches nothing.
    return null;
  }
  if (!pattern || !groups) return null;
  return pattern.label.replace(/\{(\.?)(\d)(\|cap)?\}/g, (_, dot, at, cap) => {
    const group = groups[Number(at)];
    return group ? dot + (cap ? capitalize(group) : group) : "";
  });
}
