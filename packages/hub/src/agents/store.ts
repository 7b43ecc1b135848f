// The person's own agents: the programs that chats can run. They are kept in `agents.json` in the hub's home; the first
// start takes them from the templates whose programs are installed.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isChoiceValue } from "@gavrovesk/protocol/agents";
import { isRecord, isText, recordOf } from "@gavrovesk/protocol/json";
import { reasonOf } from "@gavrovesk/protocol/text";
import type { AgentNaming, AgentRecord, AgentsState, AgentTemplate, Choice } from "@gavrovesk/protocol/wire/agents";
import type { Harness } from "../drivers/types.js";
import { onPath } from "../env.js";
import { isMissing, writePrivate } from "../files.js";
import { AGENT_TEMPLATES, driverOf, isTexts, naming, templateById, textValues } from "./templates.js";

/** As clients send it: a template's id, or the person's own command. */
export interface NewAgent {
  /**
   * Wins over `custom` when both are sent; null counts as not sent.
   */
  template?: unknown;
  custom?: unknown;
}

/** As clients send it. */
export interface AgentPatch {
  /**
   * A field left out keeps its present value.
   */
  label?: unknown;
  command?: unknown;
  args?: unknown;
  /**
   * Replaces the added models as a whole; an empty list takes them away.
   */
  models?: unknown;
}

/**
 * Holds the list as a value that is replaced, not edited: `add`, `update` and `remove` build a new
 * array and hand it to `commit`, which saves it, swaps it in and tells the listeners.
 */
export class AgentStore {
  /** Why `harnesses.json` was not taken over. */
  harnessesProblem: string | null = null;

  private agents: readonly AgentRecord[] = [];
  /**
   * Set when `agents.json` exists but can't be used; the next successful `commit` overwrites that
   * file and clears this.
   */
  private problem: string | null = null;
  private readonly listeners = new Set<(state: AgentsState) => void>();
  /** What an embedder gave instead of the file, by id. */
  private readonly given: Map<string, Harness>;

  /** Without a home folder the list lives in memory only. */
  constructor(
    private readonly home: string | null,
    initial: readonly Harness[] = [],
    private readonly installed: (command: string) => boolean = onPath,
  ) {
    this.given = new Map(initial.map((harness) => [harness.id, harness]));
    // An embedder's list takes precedence, and `agents.json` is then not read. With neither a list
    // nor a home the store starts empty, without looking for installed programs.
    if (initial.length > 0) this.agents = initial.map(recordOfHarness);
    else if (home !== null) this.agents = this.read(home);
  }

  state(): AgentsState {
    return { agents: this.agents, templates: AGENT_TEMPLATES, problem: this.problem };
  }

  harnesses(): Harness[] {
    // For an agent that came from an embedder, label, command, args and env follow the record, so
    // edits take effect. Driver, model and naming come from the given harness, because the record
    // can't hold them faithfully: `recordOfHarness` turns a driver it doesn't know into "acp".
    return this.agents.map((agent) => {
      const given = this.given.get(agent.id);
      if (!given) return harnessOf(agent);
      const { driver, model } = given;
      return { ...harnessOf(agent), ...naming(given), driver, ...(model !== undefined && { model }) };
    });
  }

  has(id: string): boolean {
    return this.agents.some((agent) => agent.id === id);
  }

  /** Answers how to stop listening. */
  onChange(listener: (state: AgentsState) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  add({ template, custom }: NewAgent): AgentsState {
    const agent = this.newAgent(template, custom);
    return this.commit([...this.agents, agent]);
  }

  update(id: string, patch: AgentPatch): AgentsState {
    const agent = this.find(id);
    const { label, command, args, models } = recordOf(patch);
    // Works on a copy, so a bad field or a failed save leaves the current record as it was.
    const changed: AgentRecord = { ...agent };
    if (label !== undefined) changed.label = required(label, "a name");
    if (command !== undefined) changed.command = required(command, "a command");
    if (args !== undefined) changed.args = argsOf(args);
    if (models !== undefined) {
      const checked = modelsOf(models);
      // An empty list drops the field, the same form that `checkedAgent` gives a record without
      // models.
      if (checked.length > 0) changed.models = checked;
      else delete changed.models;
    }
    // Comparing by identity works because `find` returns the very object that stands in this list.
    return this.commit(this.agents.map((other) => (other === agent ? changed : other)));
  }

  remove(id: string): AgentsState {
    const agent = this.find(id);
    const state = this.commit(this.agents.filter((other) => other !== agent));
    // Comes after the commit, so a failed save keeps the embedder's harness. Without it, a later
    // agent with the same id would take over the old driver and model.
    this.given.delete(id);
    return state;
  }

  private find(id: string): AgentRecord {
    const agent = this.agents.find((other) => other.id === id);
    if (!agent) throw new Error(`No agent “${id}”.`);
    return agent;
  }

  private newAgent(template: unknown, custom: unknown): AgentRecord {
    if (template !== undefined && template !== null) {
      const found = templateById(String(template));
      if (!found) throw new Error(`No agent template “${template}”.`);
      return fromTemplate(found, this.uniqueId(found.id));
    }
    if (!isRecord(custom)) throw new Error("Agent: choose a template or give a command.");
    const label = required(custom.label, "a name");
    const command = required(custom.command, "a command");
    const args = custom.args === undefined ? [] : argsOf(custom.args);
    // The person's own command is run with the acp driver; a client has no say in that here.
    return { id: this.uniqueId(slug(label)), template: null, label, driver: "acp", command, args };
  }

  private uniqueId(wanted: string): string {
    let id = wanted;
    // Counts up from 2 until an id is free: with `helper` and `helper-2` taken, the answer is
    // `helper-3`. A slug has at most 30 characters, which leaves room for the suffix within the 41
    // that `checkedAgent` accepts.
    for (let n = 2; this.has(id); n++) id = `${wanted}-${n}`;
    return id;
  }

  /** Nothing has changed when the list can't be written. */
  private commit(agents: readonly AgentRecord[]): AgentsState {
    // Saving comes first, so that memory never runs ahead of the file. Listeners run last and
    // synchronously, and already see the new list through `state()`.
    try {
      this.save(agents);
    } catch (error) {
      throw new Error(`Agents not saved: ${reasonOf(error)}.`);
    }
    this.agents = agents;
    this.problem = null;
    const state = this.state();
    for (const listener of this.listeners) listener(state);
    return state;
  }

  private save(agents: readonly AgentRecord[]): void {
    if (this.home !== null) writePrivate(join(this.home, "agents.json"), agents);
  }

  /** The list at the hub's start. A file that can't be used stays as it is until the person changes the list. */
  private read(home: string): readonly AgentRecord[] {
    // Text is a fault, null means no file. An empty array is truthy and so is returned as it is:
    // someone who removed all agents doesn't get the templates back at the next start.
    const kept = readList(join(home, "agents.json"), readAgents);
    if (isText(kept)) this.problem = kept;
    else if (kept) return kept;

    // A function, since looking for installed programs is needed only where no list could be read.
    const seeded = () =>
      AGENT_TEMPLATES.filter(({ command }) => this.installed(command)).map((template) => fromTemplate(template));
    // Returns without saving, as a save would overwrite the file that the person may still want to
    // repair.
    if (this.problem !== null) return seeded();

    // What `migrate` makes goes through the same checks as `agents.json`, so a bad or repeated id
    // there refuses the whole takeover.
    const others = readList(join(home, "harnesses.json"), (raw) => {
      const migrated = migrate(raw);
      return isText(migrated) ? migrated : readAgents(migrated);
    });
    if (isText(others)) this.harnessesProblem = others;
    const agents = others && !isText(others) ? others : seeded();
    // Once saved, this list is what the next start reads, and `harnesses.json` is no longer looked
    // at. An empty list isn't written, so the next start tries again.
    if (agents.length > 0) this.save(agents);
    return agents;
  }
}

/** The agents in a file, why it can't be used, or null when there is none. */
function readList(file: string, read: (raw: unknown) => AgentRecord[] | string): AgentRecord[] | string | null {
  try {
    // Reading, parsing and checking share one `try`, so broken JSON comes back as a reason, just
    // as an unreadable file does.
    return read(JSON.parse(readFileSync(file, "utf8")));
  } catch (error) {
    return isMissing(error) ? null : reasonOf(error);
  }
}

/** The checked list of `agents.json`, or the first fault in it. */
export function readAgents(raw: unknown): AgentRecord[] | string {
  if (!Array.isArray(raw)) return "not a list of agents";
  const ids = new Set<string>();
  try {
    // `ids` fills up while the list is walked, so the second of two equal ids is the one reported.
    // Positions count from 1: a fault in the first entry names "agent 1".
    return raw.map((entry, index) => {
      const agent = checkedAgent(entry, `agent ${index + 1}`, ids);
      ids.add(agent.id);
      return agent;
    });
  } catch (error) {
    return reasonOf(error);
  }
}

function checkedAgent(raw: unknown, where: string, taken: ReadonlySet<string>): AgentRecord {
  const fault = (what: string) => new Error(`${where}${what}`);
  if (!isRecord(raw)) throw fault(" is not an object");
  const { id, label, command, args, template, gate, env, models } = raw;
  // One to 41 characters: lower-case letters, digits and dashes, not starting with a dash.
  if (!isText(id) || !/^[a-z0-9][a-z0-9-]{0,40}$/.test(id)) throw fault(": bad id");
  if (taken.has(id)) throw fault(`: id "${id}" is used twice`);
  if (!saysSomething(label)) throw fault(": no label");
  // Accepts other names for a driver too; the record then carries the plain one.
  const driver = driverOf(raw.driver);
  if (!driver) throw fault(": driver is neither stream-json nor acp");
  if (!saysSomething(command)) throw fault(": no command");
  if (!isTexts(args)) throw fault(': "args" is not a list of text');
  // The field has to be there: null stands for an agent without a template, while a missing field
  // is a fault.
  if (template !== null && !isText(template)) throw fault(': "template" is not text');
  if (gate !== undefined && !isGate(gate)) throw fault(": bad gate");
  if (env !== undefined && !(isRecord(env) && Object.values(env).every(isText)))
    throw fault(': "env" is not text values');
  const added = models === undefined ? [] : readModels(models, where);
  // Built field by field, so unknown fields in the file are dropped and don't survive the next
  // save.
  return {
    id,
    template,
    label: label.trim(),
    driver,
    command: command.trim(),
    args,
    ...(env !== undefined && { env: textValues(env) }),
    ...(added.length > 0 && { models: added }),
    ...(gate !== undefined && { gate }),
  };
}

/** Models that the person added; throws for the first fault. */
export function readModels(raw: unknown, where: string): Choice[] {
  // `where` opens the message: "agent 2" for an entry of the file, "Agent" for a client's change.
  if (!Array.isArray(raw)) throw new Error(`${where}: "models" is not a list`);
  return raw.map(recordOf).map(({ value, label }) => {
    if (!isChoiceValue(value)) throw new Error(`${where}: a model name can't be used`);
    if (!saysSomething(label)) throw new Error(`${where}: a model needs a label`);
    return { value, label: label.trim() };
  });
}

/** The agents of a `harnesses.json`, which is read when there is no `agents.json`, or why they can't be taken over. */
export function migrate(raw: unknown): AgentRecord[] | string {
  if (!Array.isArray(raw) || raw.length === 0) return "not a list of harnesses";
  const agents: AgentRecord[] = [];
  for (const [index, entry] of raw.entries()) {
    const { id, label, driver, command, args, env, gate } = recordOf(entry);
    // A missing field refuses the whole file, whereas an entry with an unknown driver is just left
    // out.
    if (!isText(id) || !isText(label) || !isText(driver) || !isText(command))
      return `entry ${index + 1} needs id, label, driver and command`;
    const known = driverOf(driver);
    if (!known) continue;
    agents.push({
      id,
      template: templateById(id)?.id ?? null,
      label,
      driver: known,
      command,
      args: isTexts(args) ? args : [],
      ...(isRecord(env) && { env: textValues(env) }),
      ...(isGate(gate) && { gate }),
    });
  }
  return agents;
}

/** How the program of a template names its models, efforts and the rest. */
export const namingOf = (template: string | null): AgentNaming =>
  naming((template !== null && templateById(template)) || {});

/** An agent as a driver starts it. */
export function harnessOf(agent: AgentRecord): Harness {
  const { id, template, label, driver, command, args, gate } = agent;
  // The agent's own values win over the template's. Variables that the agent doesn't set still
  // come from the template as it is now, even if the agent was made earlier.
  const env = { ...textValues(template !== null && templateById(template)?.env), ...agent.env };
  return {
    ...namingOf(template),
    id,
    label,
    driver,
    command,
    args,
    ...(Object.keys(env).length > 0 && { env }),
    ...(gate !== undefined && { gate }),
  };
}

/**
 * `add` passes an id made unique, while `template` keeps the template's own id, by which naming
 * and env are later found. The args are copied so that the record doesn't share the template's
 * array.
 */
export function fromTemplate(template: AgentTemplate, id = template.id): AgentRecord {
  const { label, driver, command, args, env, gate } = template;
  return {
    id,
    template: template.id,
    label,
    driver,
    command,
    args: [...args],
    ...(isRecord(env) && { env: textValues(env) }),
    ...(isGate(gate) && { gate }),
  };
}

function recordOfHarness({ id, label, driver, command, args, env, gate }: Harness): AgentRecord {
  return {
    id,
    template: templateById(id)?.id ?? null,
    label,
    driver: driverOf(driver) ?? "acp",
    command,
    args: args ?? [],
    ...(env && { env }),
    ...(gate && { gate }),
  };
}

const isGate = (value: unknown): value is "refuses" | "flags" => value === "refuses" || value === "flags";

const saysSomething = (value: unknown): value is string => isText(value) && value.trim() !== "";

function required(value: unknown, what: string): string {
  if (!saysSomething(value)) throw new Error(`Agent: ${what} is required.`);
  return value.trim();
}

function argsOf(value: unknown): string[] {
  if (!isTexts(value)) throw new Error("Agent: arguments are a list of text.");
  return value;
}

/**
 * Adds the full stop that messages to clients end with; `readModels` leaves it out.
 */
function modelsOf(value: unknown): Choice[] {
  try {
    return readModels(value, "Agent");
  } catch (error) {
    throw new Error(`${reasonOf(error)}.`);
  }
}

/**
 * "My Agent (v2)" becomes `my-agent-v2-` and, without the dash at its end, `my-agent-v2`. A label
 * without a Latin letter or digit leaves nothing, and the id is then `agent`. The cut to 30 comes
 * last, so an id may end in a dash, which the id check allows.
 */
const slug = (label: string): string =>
  label
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, 30) || "agent";
