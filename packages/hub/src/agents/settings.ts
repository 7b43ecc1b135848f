// What the person chose for each agent (`settings.json` in the hub's home) and what the agent programs last offered
// (`agent-options.json`), so that models can be named before a program has run. The offers are only a cache.

import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type AgentSettings, emptySettings, readAgentSettings } from "@gavrovesk/protocol/agents";
import { isRecord, isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { reasonOf } from "@gavrovesk/protocol/text";
import type { AgentOffer, AgentOption, AgentSettingsState } from "@gavrovesk/protocol/wire/agents";
import type { Harness } from "../drivers/types.js";
import { isMissing, writePrivate } from "../files.js";
import { textValues } from "./templates.js";

export class AgentSettingsStore {
  private settings = emptySettings();
  private problem: string | null = null;
  private readonly offered = new Map<string, AgentOffer>();
  private readonly listeners = new Set<(state: AgentSettingsState) => void>();

  /** Without a home folder everything lives in memory only. */
  constructor(
    private readonly home: string | null,
    private readonly harnessesProblem: string | null = null,
  ) {
    if (home === null) return;
    try {
      const read = readAgentSettings(JSON.parse(readFileSync(join(home, "settings.json"), "utf8")));
      if (isText(read)) this.problem = read;
      else this.settings = read;
    } catch (error) {
      if (!isMissing(error)) this.problem = reasonOf(error);
    }
    try {
      const file = join(home, "agent-options.json");
      if (existsSync(file)) this.offered = offersOf(JSON.parse(readFileSync(file, "utf8")));
    } catch {
      // the programs offer them again
    }
  }

  get(): AgentSettings {
    return this.settings;
  }

  state(): AgentSettingsState {
    const { settings, problem, harnessesProblem } = this;
    return { settings, problem, harnessesProblem, offered: Object.fromEntries(this.offered) };
  }

  /** Answers how to stop listening. */
  onChange(listener: (state: AgentSettingsState) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Replaces the settings whole, or throws and leaves them. */
  write(raw: unknown, harnesses: readonly Harness[]): AgentSettingsState {
    const settings = readAgentSettings(raw);
    const fault = isText(settings) ? settings : unknownEffort(settings, harnesses);
    if (isText(settings) || fault !== null) throw new Error(`Settings not saved: ${fault}.`);
    if (this.home !== null) writePrivate(join(this.home, "settings.json"), settings);
    this.settings = settings;
    this.problem = null;
    return this.emit();
  }

  /** Keeps what an agent program offers. */
  offer(agent: string, options: AgentOption[], version: string | null): void {
    const known = this.offered.get(agent);
    if (known?.version === version && JSON.stringify(known.options) === JSON.stringify(options)) return;
    const resolved = known?.resolved;
    this.keep(agent, { options, version, at: Date.now(), ...(resolved && { resolved }) });
  }

  /** Keeps which model an alias turned out to be. */
  resolve(agent: string, alias: string, model: string): void {
    const known = this.offered.get(agent) ?? { options: [], version: null, at: Date.now() };
    const resolved = new Map(Object.entries(known.resolved ?? {}));
    if (resolved.get(alias) === model) return;
    this.keep(agent, { ...known, resolved: Object.fromEntries(resolved.set(alias, model)) });
  }

  /** The agent runs another program from now on. */
  forget(agent: string): void {
    if (this.offered.delete(agent)) this.saveOffers();
  }

  private keep(agent: string, offer: AgentOffer): void {
    this.offered.set(agent, offer);
    this.saveOffers();
  }

  private saveOffers(): void {
    try {
      if (this.home !== null) writePrivate(join(this.home, "agent-options.json"), Object.fromEntries(this.offered));
    } catch {
      // only a cache
    }
    this.emit();
  }

  private emit(): AgentSettingsState {
    const state = this.state();
    for (const listener of this.listeners) listener(state);
    return state;
  }
}

/** An effort that a mode asks for and the agent's program doesn't know. */
function unknownEffort(settings: AgentSettings, harnesses: readonly Harness[]): string | null {
  for (const [id, { modes }] of Object.entries(settings.agents)) {
    const harness = harnesses.find((each) => each.id === id);
    if (!harness?.efforts?.length) continue;
    for (const [mode, { effort }] of Object.entries(modes ?? {}))
      if (effort !== undefined && !harness.efforts.some(({ value }) => value === effort))
        return `${harness.label} has no effort “${effort}” (${mode})`;
  }
  return null;
}

/** What is usable in a parsed `agent-options.json`. */
export function offersOf(raw: unknown): Map<string, AgentOffer> {
  const offers = new Map<string, AgentOffer>();
  for (const [agent, offer] of Object.entries(recordOf(raw))) {
    const { options, version, at, resolved } = recordOf(offer);
    if (!Array.isArray(options) || typeof at !== "number") continue;
    const models = textValues(resolved);
    offers.set(agent, {
      options: options.filter(isOption),
      version: isText(version) ? version : null,
      at,
      ...(Object.keys(models).length > 0 && { resolved: models }),
    });
  }
  return offers;
}

function isOption(raw: unknown): raw is AgentOption {
  const { id, name, category, current, values } = recordOf(raw);
  return (
    [id, name, current].every(isText) &&
    (category === "model" || category === "thought_level") &&
    Array.isArray(values) &&
    listOf(values).every((choice) => isRecord(choice) && isText(choice.value) && isText(choice.name))
  );
}
