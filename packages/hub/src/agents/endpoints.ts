// Model endpoints that the person adds to an agent program, in the program's own configuration file (JSON with
// comments). The hub never reads or writes a key: the program's own sign-in does that. Whatever else the file holds
// stays, and the file as it was is kept beside it.

import { existsSync, mkdirSync, readFileSync, realpathSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";
import { filled, isRecord, isText, type Json, recordOf } from "@gavrovesk/protocol/json";
import { reasonOf } from "@gavrovesk/protocol/text";
import type { ProviderEndpoint } from "@gavrovesk/protocol/wire/agents";
import type { Env } from "../env.js";
import { replaceJson } from "../files.js";
import { isTexts } from "./templates.js";

/** Where an agent program keeps its endpoints, and how it writes them. */
export interface EndpointsConfig {
  /** The folder `name`, in `under` of the home folder or in what the variable `env` holds. */
  dir: { under: string; name: string; env?: string };
  /** The file's possible names, the first being that of a new file. */
  files: string[];
  /** The key of the providers in the configuration. */
  map: string;
  /** Written into each entry as `npm`. */
  package: string;
  /** The `$schema` of a new file. */
  schema?: string;
  /** Providers that count as the person's own endpoints even when the catalog knows them. */
  local?: string[];
}

/** An endpoint as the configuration file has it. */
export interface EndpointEntry {
  id: string;
  name: string | null;
  npm: string | null;
  /** Without anything that could carry a key. */
  baseURL: string;
  models: string[];
}

export function endpointsConfig(raw: unknown): EndpointsConfig | null {
  const { dir, files, map, package: adapter, schema, local } = recordOf(raw);
  const { under, name, env } = recordOf(dir);
  if (!isText(under) || !isText(name) || !isTexts(files) || files.length === 0 || !isText(map) || !isText(adapter))
    return null;
  return {
    dir: { under, name, ...(isText(env) && { env }) },
    files,
    map,
    package: adapter,
    ...(isText(schema) && { schema }),
    ...(isTexts(local) && { local }),
  };
}

/** Writes the person's endpoint into the program's configuration; answers the file. */
export function addEndpoint(
  config: EndpointsConfig,
  agentLabel: string,
  input: unknown,
  env: Env = process.env,
): { configFile: string } {
  const endpoint = checkProvider(input, agentLabel);
  const at = configFile(config, env);
  const { content, providers = {} } = readConfig(config, at);
  const earlier = recordOf(Object.hasOwn(providers, endpoint.id) ? providers[endpoint.id] : undefined);
  const known = recordOf(earlier.models);
  const models = endpoint.models.map((id) => [id, { ...recordOf(Object.hasOwn(known, id) && known[id]), name: id }]);
  const entry = {
    ...earlier,
    npm: config.package,
    name: endpoint.name,
    options: { ...recordOf(earlier.options), baseURL: endpoint.baseURL },
    models: { ...known, ...Object.fromEntries(models) },
  };
  writeConfig(at, { ...content, [config.map]: { ...providers, [endpoint.id]: entry } });
  return { configFile: at.file };
}

/** The endpoints in the program's configuration; none when it can't be read. */
export function readEndpoints(config: EndpointsConfig, env: Env = process.env): EndpointEntry[] {
  const at = configFile(config, env);
  if (!at.existed) return [];
  try {
    return Object.entries(readConfig(config, at).providers ?? {}).flatMap(([id, entry]) => {
      const { name, npm, options, models } = recordOf(entry);
      const baseURL = shownURL(recordOf(options).baseURL);
      if (baseURL === null) return [];
      const label = isText(name) ? name.trim() : "";
      return [
        { id, name: label || null, npm: isText(npm) ? npm : null, baseURL, models: Object.keys(recordOf(models)) },
      ];
    });
  } catch {
    return [];
  }
}

export function removeEndpoint(
  config: EndpointsConfig,
  agentLabel: string,
  id: string,
  env: Env = process.env,
): { configFile: string } {
  const at = configFile(config, env);
  if (!at.existed) throw new Error(`${agentLabel} has no config at ${at.file}; nothing was changed.`);
  const { content, providers } = readConfig(config, at);
  if (!providers || !Object.hasOwn(providers, id))
    throw new Error(`${at.file} has no provider “${id}”; nothing was changed.`);
  const rest = Object.entries(providers).filter(([other]) => other !== id);
  writeConfig(at, { ...content, [config.map]: Object.fromEntries(rest) });
  return { configFile: at.file };
}

export function checkProvider(input: unknown, agentLabel: string): ProviderEndpoint {
  if (!isRecord(input)) throw new Error("Provider: not an object.");
  const { id, name, baseURL, models } = input;
  if (!isText(id) || !/^[a-z0-9-]+$/.test(id))
    throw new Error("Provider id: lowercase letters, digits and dashes only.");
  if (!isText(name) || name.trim() === "") throw new Error("Provider name: required.");
  if (!isText(baseURL)) throw new Error("Provider URL: required.");
  const url = webAddress(baseURL);
  if (!url) throw new Error("Provider URL: not a web address.");
  if (!isWeb(url)) throw new Error("Provider URL: must start with http:// or https://.");
  if (url.username || url.password)
    throw new Error(`Provider URL: no credentials in the address; add the key with ${agentLabel}.`);
  if (!Array.isArray(models) || models.length === 0) throw new Error("Provider models: at least one.");
  const ids = models.map((model) => (isText(model) ? model.trim() : ""));
  if (ids.some((model) => !/^\S+$/.test(model))) throw new Error("Provider models: names without spaces.");
  return { id, name: name.trim(), baseURL: baseURL.trim(), models: [...new Set(ids)] };
}

interface ConfigFile {
  dir: string;
  file: string;
  existed: boolean;
}

/** The first of the possible files that exists, or the one to make. */
function configFile({ dir: { under, name, env: variable }, files }: EndpointsConfig, env: Env): ConfigFile {
  const given = (variable !== undefined && env[variable]) || "";
  const home = env.HOME || env.USERPROFILE || homedir();
  const dir = isAbsolute(given) ? join(given, name) : join(home, ...under.split("/"), name);
  const found = files.map((file) => join(dir, file)).find((file) => existsSync(file));
  return { dir, file: found ?? join(dir, files[0]!), existed: found !== undefined };
}

export function readConfig(
  { map, schema }: EndpointsConfig,
  { file, existed }: ConfigFile,
): { content: Json; providers?: Json } {
  let content: unknown = schema === undefined ? {} : { $schema: schema };
  if (existed) {
    try {
      content = parseJsonc(readFileSync(file, "utf8"));
    } catch (error) {
      throw new Error(`${file} could not be read (${reasonOf(error)}); nothing was changed.`);
    }
  }
  if (!isRecord(content)) throw new Error(`${file} is not an object; nothing was changed.`);
  const providers = Object.hasOwn(content, map) ? content[map] : undefined;
  if (providers === undefined) return { content };
  if (!isRecord(providers)) throw new Error(`${file}: "${map}" is not an object; nothing was changed.`);
  return { content, providers };
}

export function writeConfig({ dir, file, existed }: ConfigFile, content: Json): void {
  mkdirSync(dir, { recursive: true });
  if (!existed) {
    replaceJson(file, content);
    return;
  }
  // people link their configuration from elsewhere, and it may hold keys
  const real = realpathSync(file);
  const mode = statSync(real).mode & 0o777;
  writeFileSync(`${file}.bak-${new Date().toISOString().replace(/[:.]/g, "-")}`, readFileSync(file), { mode });
  replaceJson(real, content, mode);
}

/** JSON with comments and trailing commas. */
export function parseJsonc(text: string): unknown {
  const plain = text
    .replace(/("(?:\\[\s\S]|[^"\\])*")|\/\/[^\r\n]*|\/\*[\s\S]*?(?:\*\/|$)/g, (_, string?: string) => string ?? "")
    .replace(/("(?:\\[\s\S]|[^"\\])*")|,(?=\s*[}\]])/g, (_, string?: string) => string ?? "");
  return JSON.parse(plain);
}

/** A user name, a query or a fragment could carry a key. */
function shownURL(address: unknown): string | null {
  const url = webAddress(filled(address) ?? "");
  return url && isWeb(url) ? `${url.protocol}//${url.host}${url.pathname === "/" ? "" : url.pathname}` : null;
}

const webAddress = (text: string): URL | null => (URL.canParse(text) ? new URL(text) : null);

const isWeb = ({ protocol }: URL): boolean => protocol === "http:" || protocol === "https:";
