// The agent programs that the workbench offers, and the providers of their models, as the defaults file describes them.
// A template's launch is checked when the file is read; every other section is checked by whoever reads it, and counts
// as absent when it has another shape.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { filled, isRecord, isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { reasonOf } from "@gavrovesk/protocol/text";
import type { AgentNaming, AgentTemplate, CatalogEntry, Choice, DriverName } from "@gavrovesk/protocol/wire/agents";
import { type Env, findCommand, terminalLine } from "../env.js";
import { defaultsDir } from "../shipped/data.js";

export interface AgentDefaults {
  version: number;
  names: string[];
  /** Other names for the drivers, as lists of agents may have them. */
  driverAliases: ReadonlyMap<string, DriverName>;
  offered: string[];
  /** How words of model ids are written in labels. */
  modelWords: ReadonlyMap<string, string>;
  providerLabels: ReadonlyMap<string, string>;
  agents: AgentTemplate[];
  providers: CatalogEntry[];
}

export interface DefaultsRead {
  dir: string;
  defaults: AgentDefaults;
  /** Why the file is not used. */
  problem: string | null;
}

const NONE: AgentDefaults = {
  version: 1,
  names: [],
  driverAliases: new Map(),
  offered: [],
  modelWords: new Map(),
  providerLabels: new Map(),
  agents: [],
  providers: [],
};

let lastRead: DefaultsRead | undefined;

/** The defaults of an environment. Each folder is read once, and a missing or broken file offers nothing. */
export function loadDefaults(env: Env = process.env): DefaultsRead {
  const dir = defaultsDir(env);
  if (lastRead?.dir === dir) return lastRead;
  const file = join(dir, "agents.json");
  try {
    lastRead = { dir, defaults: parse(JSON.parse(readFileSync(file, "utf8"))), problem: null };
  } catch (error) {
    lastRead = { dir, defaults: NONE, problem: `${file}: ${reasonOf(error)}` };
  }
  return lastRead;
}

/** Throws for the first fault: one faulty template refuses the whole file. */
export function parse(raw: unknown): AgentDefaults {
  if (!isRecord(raw)) throw new Error("not an object");
  const aliases = Object.entries(recordOf(raw.driverAliases));
  const driverAliases = new Map(aliases.filter((entry): entry is [string, DriverName] => isDriver(entry[1])));
  if (!Array.isArray(raw.agents)) throw new Error('"agents" is not a list');
  return {
    version: typeof raw.version === "number" ? raw.version : 1,
    names: textsOf(raw.names),
    driverAliases,
    offered: textsOf(raw.offered),
    modelWords: new Map(Object.entries(textValues(raw.modelWords))),
    providerLabels: new Map(Object.entries(textValues(raw.providerLabels))),
    agents: raw.agents.map((entry, index) => checkedTemplate(entry, `agents[${index}]`, driverAliases)),
    providers: listOf(raw.providers).flatMap(catalogEntry),
  };
}

function checkedTemplate(raw: unknown, where: string, aliases: AgentDefaults["driverAliases"]): AgentTemplate {
  if (!isRecord(raw)) throw new Error(`${where} is not an object`);
  const text = (field: string): string => {
    const value = filled(raw[field]);
    if (value === undefined) throw new Error(`${where}: ${field} is missing`);
    return value;
  };
  const [id, label, command] = [text("id"), text("label"), text("command")];
  const driver = knownDriver(raw.driver, aliases);
  if (!driver) throw new Error(`${where}: driver is neither stream-json nor acp`);
  const { args, install } = raw;
  if (!isTexts(args)) throw new Error(`${where}: args is not a list of strings`);
  if (!isRecord(install) || !isText(install.url)) throw new Error(`${where}: install needs a url`);
  return { ...raw, id, label, command, driver, args, install: { ...install, url: install.url } } as AgentTemplate;
}

function catalogEntry(raw: unknown): CatalogEntry[] {
  const { id, label, routes, endpoint, custom } = recordOf(raw);
  if (!isText(id) || !isText(label) || !Array.isArray(routes)) return [];
  const kept = routes.map(recordOf).flatMap(({ agent, via }) => (isText(agent) && isText(via) ? [{ agent, via }] : []));
  return [{ id, label, routes: kept, ...(endpoint === true && { endpoint }), ...(custom === true && { custom }) }];
}

const isDriver = (value: unknown): value is DriverName => value === "stream-json" || value === "acp";

const knownDriver = (value: unknown, aliases: AgentDefaults["driverAliases"]): DriverName | null =>
  isDriver(value) ? value : (isText(value) && aliases.get(value)) || null;

/** The driver of a name, be it another name for it. */
export const driverOf = (value: unknown): DriverName | null =>
  knownDriver(value, loadDefaults().defaults.driverAliases);

export const templateById = (id: string): AgentTemplate | undefined =>
  AGENT_TEMPLATES.find((template) => template.id === id);

/** An agent's template: the one with its id, the one it was made from, or the first that runs the same program. */
export function templateFor(agent: { id: string; command: string; template?: string | null }): AgentTemplate | null {
  const program = agent.command
    .replace(/^.*[\\/]/, "")
    .replace(/\.(exe|cmd|bat)$/i, "")
    .toLowerCase();
  return (
    templateById(agent.id) ??
    (agent.template ? templateById(agent.template) : undefined) ??
    AGENT_TEMPLATES.find(({ command }) => command.toLowerCase() === program) ??
    null
  );
}

/** The first version of Node that an agent's program runs on, where that is known. */
export const neededNode = (agent: Parameters<typeof templateFor>[0]): string | undefined =>
  filled(templateFor(agent)?.install.node);

/** The command line that signs an agent's program in, as it runs in the person's terminal. */
export function signInLine(
  template: AgentTemplate | null | undefined,
  command = template?.command ?? "",
): string | null {
  const line = filled(template?.signIn);
  return line === undefined ? null : terminalLine(line, findCommand(command));
}

/**
 * The folders below a home folder where installers put the agent programs. The first program to be installed makes its
 * folder, while the hub runs.
 */
export function agentBins(home: string): string[] {
  const folders = AGENT_TEMPLATES.flatMap(({ install, paths }) => [...textsOf(install.bin), ...textsOf(paths)]);
  return [...new Set(folders)].map((folder) => join(home, ...folder.split("/")));
}

const isChoices = (value: unknown): value is Choice[] => isListOf(value, "value", "label");

/** What a template says of its program's names, and the shape that each must have. */
const NAMING: Record<keyof AgentNaming, (value: unknown) => boolean> = {
  models: isChoices,
  modelVariants: (value) => isListOf(value, "suffix", "label"),
  modelIds: (value) => isListOf([value], "regex", "label"),
  keepAliases: isTexts,
  efforts: isChoices,
  defaults: (value) => isRecord(value) && Object.values(value).every(isRecord),
  usageWindows: isRecord,
  provider: isText,
  refusesFrom: isText,
  onDemand: isRecord,
  trust: (value) => value === "gemini",
};

/** The naming fields among those of a template or an agent. */
export function naming(from: object): AgentNaming {
  const fields = Object.entries(from).filter(
    ([field, value]) => Object.hasOwn(NAMING, field) && NAMING[field as keyof AgentNaming](value),
  );
  return Object.fromEntries(fields);
}

export const modelVariants = (template: AgentTemplate | null) => naming(template ?? {}).modelVariants ?? [];

function isListOf(value: unknown, ...fields: string[]): boolean {
  return Array.isArray(value) && value.every((item) => isRecord(item) && fields.every((field) => isText(item[field])));
}

export function isTexts(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText);
}

const textsOf = (value: unknown): string[] => listOf(value).filter(isText);

/** The fields of an object that are text. */
export const textValues = (value: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries(recordOf(value)).filter((entry): entry is [string, string] => isText(entry[1])));

/** Fixed until the hub starts again. Stands last: reading needs what is above. */
export const AGENT_TEMPLATES: readonly AgentTemplate[] = loadDefaults().defaults.agents;
