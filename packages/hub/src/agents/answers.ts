// What agent programs answer when they are asked about themselves, read by the rules of their templates. The rules are
// data: a broken pattern matches nothing, and a section of another shape counts as absent.

import { isRecord, isText, type Json, listOf, recordOf } from "@gavrovesk/protocol/json";
import { capitalize } from "@gavrovesk/protocol/text";
import type { AgentNaming, AgentTemplate, Choice } from "@gavrovesk/protocol/wire/agents";
import { stripAnsi } from "../run.js";
import { isTexts, textValues } from "./templates.js";

type Variants = NonNullable<AgentNaming["modelVariants"]>;

/** How a template's program is asked for its sign-in state and its models. */
export interface StatusSpec {
  check?: Json & { args: string[] };
  models?: Json & { args?: string[] };
  /** The arguments with which the program signs in by opening the browser itself. */
  signIn?: string[];
}

export interface LabelRule {
  /** Patterns by field; the rule holds when all match. */
  when?: Json;
  label: string;
}

/** A credential that an agent program holds; never its key. */
export interface AgentCredential {
  name: string;
  type: string | null;
}

export interface SignInState {
  /** Null: not known. */
  signedIn: boolean | null;
  /** Through what, in words. */
  via: string | null;
}

const UNKNOWN: SignInState = { signedIn: null, via: null };

export function statusOf(template: AgentTemplate | null | undefined): StatusSpec {
  const { check, models, signIn } = recordOf(template?.status);
  return {
    ...(isRecord(check) && isTexts(check.args) && { check: { ...check, args: check.args } }),
    ...(isRecord(models) &&
      (models.args === undefined || isTexts(models.args)) && { models: models as StatusSpec["models"] }),
    ...(isTexts(signIn) && { signIn }),
  };
}

/** An answer short enough to be shown as an error. */
export const short = (text: string): string => stripAnsi(text).replace(/\s+/g, " ").trim().slice(0, 120) || "no answer";

export const parseVersion = (text: string): string | null =>
  /\d+\.\d+\.\d+(?:[-+][\w.]+)?/.exec(stripAnsi(text))?.[0] ?? null;

const NEVER = /(?!)/;

function pattern(source: unknown, flags = "i"): RegExp {
  if (!isText(source) || source === "") return NEVER;
  try {
    return new RegExp(source, flags);
  } catch {
    return NEVER;
  }
}

/** What a dotted path leads to. */
function field(value: unknown, path: string): unknown {
  return path
    .split(".")
    .reduce<unknown>((at, name) => (isRecord(at) && Object.hasOwn(at, name) ? at[name] : undefined), value);
}

function fieldText(value: unknown, path: string): string {
  const found = field(value, path);
  return isText(found) || typeof found === "number" ? String(found) : "";
}

export const labelRules = (raw: unknown): LabelRule[] =>
  listOf(raw).filter((rule): rule is Json & LabelRule => isRecord(rule) && isText(rule.label));

/** The label of the first rule that holds. Fields are read from an object, by dotted paths, or asked for. */
export function ruleLabel(rules: readonly LabelRule[], fields: Json | ((name: string) => string)): string | null {
  const text = typeof fields === "function" ? fields : (name: string) => fieldText(fields, name);
  const rule = rules.find(({ when }) =>
    Object.entries(recordOf(when)).every(([name, source]) => pattern(source).test(text(name))),
  );
  if (!rule) return null;
  return rule.label.replace(/\{([\w.]+)(\|cap)?\}/g, (_, name: string, cap?: string) =>
    cap ? capitalize(text(name).toLowerCase()) : text(name),
  );
}

/** A sign-in check that answers JSON, perhaps after other words. */
export function readJson(output: string, raw: unknown): SignInState {
  const { signedIn: path, via } = recordOf(raw);
  const text = stripAnsi(output);
  let answer: unknown;
  try {
    answer = JSON.parse(text.slice(Math.max(0, text.indexOf("{"))));
  } catch {
    return UNKNOWN;
  }
  const signedIn = isText(path) ? field(answer, path) : undefined;
  if (typeof signedIn !== "boolean") return UNKNOWN;
  const said = (name: string) => fieldText(answer, name).toLowerCase();
  return { signedIn, via: signedIn ? ruleLabel(labelRules(via), said) : null };
}

/** A sign-in check that answers in words. */
export function readText(output: string, raw: unknown): SignInState {
  const { signedOut, signedIn, say } = recordOf(raw);
  const text = stripAnsi(output);
  if (pattern(signedOut).test(text)) return { signedIn: false, via: null };
  const match = pattern(signedIn, "im").exec(text);
  if (!match) return UNKNOWN;
  const via = match[1]?.trim() ?? "";
  const words = textValues(say);
  return { signedIn: true, via: (Object.hasOwn(words, via) ? words[via] : via) || null };
}

/** The items of a list, one a line. */
export function readList(output: string, raw: unknown): string[] {
  const item = pattern(recordOf(raw).item, "");
  const items = stripAnsi(output)
    .split(/\r?\n/)
    .map((line) => item.exec(line))
    .map((match) => (match?.[1] ?? match?.[0] ?? "").trim());
  return [...new Set(items)].filter((text) => text !== "");
}

export function readCredentials(items: readonly string[], raw: unknown): AgentCredential[] {
  const { split, env, kinds } = recordOf(raw);
  const [parts, fromEnv] = [pattern(split, ""), pattern(env, "")];
  const known = new Set(listOf(kinds).map((kind) => String(kind).toLowerCase()));
  const credentials = new Map<string, AgentCredential>();
  for (const item of items) {
    const [, name = "", kind = ""] = parts.exec(item) ?? [];
    const type = known.has(kind.toLowerCase()) ? kind.toLowerCase() : fromEnv.test(kind) ? "env" : null;
    const credential = type === null || name === "" ? { name: item, type: null } : { name, type };
    if (!credentials.has(credential.name)) credentials.set(credential.name, credential);
  }
  return [...credentials.values()];
}

/** What a program says when it is started with one of its model aliases. */
export interface ProbeAnswer {
  /** The full model id. */
  id: string | null;
  name: string | null;
  aliases: string[];
}

export function readProbe(output: string, raw: unknown): ProbeAnswer {
  const spec = recordOf(raw);
  const found = new Map<"id" | "text", string>();
  for (const line of stripAnsi(output).split("\n")) {
    if (!/^\s*\{/.test(line)) continue;
    let message: unknown;
    try {
      message = JSON.parse(line);
    } catch {
      continue;
    }
    for (const what of ["id", "text"] as const) {
      const { line: fields, field: name } = recordOf(spec[what]);
      const value = isText(name) ? recordOf(message)[name] : undefined;
      const picked = isRecord(fields) && Object.entries(fields).every(([key, text]) => recordOf(message)[key] === text);
      if (picked && isText(value)) found.set(what, value);
    }
  }
  const said = found.get("text") ?? "";
  const alias = pattern(spec.alias);
  return {
    id: found.get("id") ?? null,
    name: pattern(spec.name, "").exec(said)?.[1] ?? null,
    aliases: (pattern(spec.aliases).exec(said)?.[1] ?? "")
      .split(",")
      .map((text) => text.trim())
      .filter((text) => text !== "" && alias.test(text)),
  };
}

/** How many programs are started at once to ask for one agent's models. */
const AT_ONCE = 4;

/**
 * Asks a program that lists no models but tells which one it runs on: once for its aliases, then with each of them.
 * `resolved` has the full model id by alias, less the alias's variant.
 */
export async function probeModels(
  ask: (args: string[]) => Promise<string>,
  raw: unknown,
  variants: Variants,
): Promise<{ models: Choice[]; resolved: Record<string, string> }> {
  const { args, first, skip } = recordOf(raw);
  const models: Choice[] = [];
  const resolved = new Map<string, string>();
  if (!isTexts(args) || !isText(first)) return { models, resolved: {} };
  const answerOf = async (alias: string) =>
    readProbe(await ask(args.map((arg) => arg.replace("{alias}", () => alias))), raw);
  const start = await answerOf(first);
  const aliases = start.aliases.filter((alias) => !listOf(skip).includes(withoutVariant(alias, variants)));
  for (let at = 0; at < aliases.length; at += AT_ONCE) {
    const batch = aliases.slice(at, at + AT_ONCE);
    const answers = await Promise.all(batch.map((alias) => (alias === first ? start : answerOf(alias))));
    for (const [index, { id, name }] of answers.entries()) {
      if (id === null || name === null) continue;
      const alias = batch[index]!;
      const variant = variants.find(({ suffix }) => alias.endsWith(suffix))?.label ?? "";
      const told = name.toLowerCase().includes(variant.replace(/[()\s]/g, "").toLowerCase());
      models.push({ value: alias, label: told ? name : `${name}${variant}` });
      resolved.set(withoutVariant(alias, variants), id);
    }
  }
  return { models, resolved: Object.fromEntries(resolved) };
}

export const withoutVariant = (alias: string, variants: Variants): string =>
  variants.reduce(
    (text, { suffix }) => (suffix && text.endsWith(suffix) ? text.slice(0, -suffix.length) : text),
    alias,
  );
