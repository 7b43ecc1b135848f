// Which model and effort each agent program uses: the check of the person's settings, and the choice for one chat turn.
// Settings are plain JSON, keyed by agent ids that people write, so they are looked up as own properties only.

import { isRecord } from "./json.js";
import { THREAD_MODES, type ThreadMode } from "./state.js";

export const MODES = THREAD_MODES;
export type Mode = ThreadMode;

/** What to pass to an agent program; what is absent is left to it. */
export interface ModelChoice {
  model?: string;
  effort?: string;
}

export interface AgentEntry {
  /** The agent is left out of lists. */
  hidden?: true;
  modes?: Partial<Record<Mode, ModelChoice>>;
  /** For turns of layout work. */
  layout?: ModelChoice;
}

/** A model as one agent program runs it and one provider serves it. */
export interface ModelRef {
  provider: string;
  agent: string;
  model: string;
}

/** What a new chat can start in: an agent program with one of its models, or alone where it lists none. */
export interface ChatStart {
  agent: string;
  /** Null: the program chooses. */
  model: ModelRef | null;
  /** The model's name, or the program's. */
  label: string;
  /** The name of the model's provider. */
  group?: string;
  /** The program ran with it last, or starts with it by itself. */
  current?: true;
  /** The program is signed out, or doesn't work. */
  unready?: true;
}

/** A model, or an agent program alone where it lists none. */
export type DefaultStart = ModelRef | { agent: string; model?: undefined };

export interface AgentSettings {
  agents: Record<string, AgentEntry>;
  /** What the person has new chats of a mode start in. */
  defaults?: Partial<Record<Mode, DefaultStart>>;
}

/** What is read here of an agent program. */
export interface ChoosingAgent {
  id: string;
  model?: string | undefined;
  /** From the agent's template. */
  defaults?: Partial<Record<Mode | "layout", ModelChoice>> | undefined;
}

export const emptySettings = (): AgentSettings => ({ agents: {} });

/** Whether a model or effort name may be passed to an agent program as one command-line argument. */
export const isChoiceValue = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9._:/@[\]-]{0,199}$/.test(value);

const isRefId = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9:._-]{0,80}$/.test(value);

/** True, or what is wrong with it. */
export function isModelRef(value: unknown): true | string {
  if (!isRecord(value)) return "not a model";
  if (!isRefId(value.provider)) return '"provider" is not a provider id';
  if (!isRefId(value.agent)) return '"agent" is not an agent id';
  return isChoiceValue(value.model) || '"model" is not a model name';
}

type Fields = Readonly<Record<string, unknown>>;

const isMode = (value: string): value is Mode => (MODES as readonly string[]).includes(value);

class Fault extends Error {}

/** The settings with only what belongs there, or the first fault found in them. */
export function readAgentSettings(raw: unknown): AgentSettings | string {
  try {
    return checkedSettings(raw);
  } catch (error) {
    if (error instanceof Fault) return error.message;
    throw error;
  }
}

function checkedSettings(raw: unknown): AgentSettings {
  if (!isRecord(raw)) throw new Fault("not an object");
  const agents = raw.agents ?? {};
  if (!isRecord(agents)) throw new Fault('"agents" is not an object');
  const entries = Object.entries(agents).map(([id, entry]) => [id, checkedEntry(`agent "${id}"`, entry)] as const);
  const settings: AgentSettings = { agents: Object.fromEntries(entries) };
  if (raw.defaults !== undefined) settings.defaults = checkedDefaults(raw.defaults);
  return settings;
}

function checkedEntry(agent: string, raw: unknown): AgentEntry {
  if (!isRecord(raw)) throw new Fault(`${agent} is not an object`);
  const { hidden, modes, layout } = raw;
  const entry: AgentEntry = {};
  if (hidden !== undefined && typeof hidden !== "boolean") throw new Fault(`${agent}: "hidden" is not true or false`);
  if (hidden) entry.hidden = true;
  if (modes !== undefined) {
    if (!isRecord(modes)) throw new Fault(`${agent}: "modes" is not an object`);
    entry.modes = {};
    for (const [mode, choice] of Object.entries(modes)) {
      if (!isMode(mode)) throw new Fault(`${agent}: no mode "${mode}"`);
      if (!isRecord(choice)) throw new Fault(`${agent}, ${mode}: not an object`);
      entry.modes[mode] = checkedChoice(`${agent}, ${mode}`, choice);
    }
  }
  if (layout !== undefined && layout !== null) {
    if (!isRecord(layout)) throw new Fault(`${agent}: "layout" is not an object`);
    entry.layout = checkedChoice(`${agent}, layout`, layout);
  }
  return entry;
}

function checkedChoice(place: string, raw: Fields): ModelChoice {
  const choice: ModelChoice = {};
  for (const key of ["model", "effort"] as const) {
    const value = raw[key] ?? "";
    if (value === "") continue;
    if (!isChoiceValue(value)) throw new Fault(`${place}: "${key}" is not a model name`);
    choice[key] = value;
  }
  return choice;
}

function checkedDefaults(raw: unknown): NonNullable<AgentSettings["defaults"]> {
  if (!isRecord(raw)) throw new Fault('"defaults" is not an object');
  const defaults: AgentSettings["defaults"] = {};
  for (const [mode, ref] of Object.entries(raw)) {
    if (!isMode(mode)) throw new Fault(`defaults: no mode "${mode}"`);
    if (ref === null) continue;
    if (isRecord(ref) && isRefId(ref.agent) && ref.provider === undefined && ref.model === undefined) {
      defaults[mode] = { agent: ref.agent };
      continue;
    }
    const fault = isModelRef(ref);
    if (fault !== true) throw new Fault(`defaults, ${mode}: ${fault}`);
    const { provider, agent, model } = ref as ModelRef;
    defaults[mode] = { provider, agent, model };
  }
  return defaults;
}

const entryOf = (settings: AgentSettings, agent: ChoosingAgent): AgentEntry | undefined =>
  Object.hasOwn(settings.agents, agent.id) ? settings.agents[agent.id] : undefined;

/** The settings' choice for a mode, even an empty one, before that of the agent's template. */
export const modeChoice = (settings: AgentSettings, agent: ChoosingAgent, mode: Mode): ModelChoice =>
  entryOf(settings, agent)?.modes?.[mode] ?? agent.defaults?.[mode] ?? {};

export const layoutChoice = (settings: AgentSettings, agent: ChoosingAgent): ModelChoice | undefined =>
  entryOf(settings, agent)?.layout ?? agent.defaults?.layout;

/** By which a pick is found again in a list that has changed. */
export const startKey = ({ agent, model }: ChatStart): string =>
  model ? `${model.provider} ${model.model}` : aloneKey(agent);

const aloneKey = (agent: string): string => `agent ${agent}`;

/** What decides in which of the offered starts a new chat begins. */
export interface StartWishes {
  mode: Mode;
  settings?: AgentSettings | undefined;
  /** They may have a usual model for the mode. */
  agents: readonly ChoosingAgent[];
}

/** The default that the person set for the mode, if it is offered. */
export function defaultStart(starts: readonly ChatStart[], wishes: StartWishes): ChatStart | undefined {
  const usual = wishes.settings?.defaults?.[wishes.mode];
  if (usual && usual.model === undefined) return startIn(starts, usual.agent, wishes);
  return withModel(starts, usual);
}

const withModel = (starts: readonly ChatStart[], usual: DefaultStart | undefined): ChatStart | undefined =>
  usual?.model === undefined
    ? undefined
    : starts.find(({ model }) => model?.provider === usual.provider && model.model === usual.model);

/** An agent's start with the mode's default or its own usual model for the mode, or else with that of its program. */
function startIn(
  starts: readonly ChatStart[],
  agent: string | null | undefined,
  { mode, settings = emptySettings(), agents }: StartWishes,
): ChatStart | undefined {
  const own = starts.filter((start) => start.agent === agent);
  const known = agents.find(({ id }) => id === agent);
  const usual = known && modeChoice(settings, known, mode).model;
  return (
    withModel(own, settings.defaults?.[mode]) ??
    own.find(({ model }) => model?.model === usual) ??
    own.find(({ current }) => current) ??
    own[0]
  );
}

/**
 * What a new chat starts in: the pick, the mode's default or the program chosen last, each only if it is in the list,
 * or else the list's first program. A program that isn't ready is taken unasked only when there is no other.
 */
export function chooseStart(
  starts: readonly ChatStart[],
  wishes: StartWishes & {
    /** A `startKey`. */
    picked?: string | null;
    /** The agent chosen last. */
    last?: string | null;
  },
): ChatStart | undefined {
  const ready = starts.filter(({ unready }) => !unready);
  const unasked = ready.length > 0 ? ready : starts;
  // A program that was picked alone may have listed its models since.
  const pickedAlone = starts.find(({ agent }) => aloneKey(agent) === wishes.picked)?.agent;
  return (
    starts.find((start) => startKey(start) === wishes.picked) ??
    startIn(starts, pickedAlone, wishes) ??
    defaultStart(ready, wishes) ??
    startIn(unasked, wishes.last, wishes) ??
    startIn(unasked, unasked[0]?.agent, wishes)
  );
}

export interface TurnChoice {
  /** Absent: the agent program's own default. */
  model?: string | undefined;
  effort?: string | undefined;
  /** Where the model comes from: pinned to the chat, layout work, the chat's mode, the agent's record, or the agent. */
  source: "chat" | "layout" | "mode" | "harness" | "agent";
}

/** The model and effort that one chat turn goes out with. */
export function turnChoice(turn: {
  /** The model pinned to the chat. */
  pin?: string | null | undefined;
  mode: Mode;
  /** Whether the turn does layout work. */
  layout: boolean;
  harness: ChoosingAgent;
  settings: AgentSettings;
}): TurnChoice {
  const { pin, mode, harness, settings } = turn;
  const { model, effort } = modeChoice(settings, harness, mode);
  if (pin) return { model: pin, effort, source: "chat" };
  const layout = turn.layout ? layoutChoice(settings, harness) : undefined;
  if (layout?.model) return { model: layout.model, effort: layout.effort ?? effort, source: "layout" };
  const start = settings.defaults?.[mode];
  if (start?.model && start.agent === harness.id) return { model: start.model, effort, source: "mode" };
  if (model) return { model, effort, source: "mode" };
  if (harness.model) return { model: harness.model, effort, source: "harness" };
  return { model: undefined, effort, source: "agent" };
}
