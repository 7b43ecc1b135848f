// A tool's input as agents are told it, also when they leave something out. Google's models take a choice only among
// texts: on the way to them OpenCode 1.19 turns a choice of numbers into one of texts, which the tool would refuse, and
// passes a lone `true` on as it is. So such choices are told in words. What a call may hold stays as it is.

import { isRecord, isText, type Json } from "@gavrovesk/protocol/json";
import { z } from "zod";
import { fieldOf, issueText } from "../docstore/format.js";

type Standard = z.ZodType["~standard"];

export function asListed(schema: z.ZodType): { "~standard": Standard } {
  const { "~standard": standard } = schema;
  const fields = schema instanceof z.ZodObject ? schema.shape : {};
  const input: Standard["jsonSchema"]["input"] = (options) => inWords(standard.jsonSchema.input(options)) as Json;
  const validate: Standard["validate"] = async (value) => {
    const read = await standard.validate(value);
    if (!isRecord(value)) return read;
    const strange = Object.keys(value).filter((key) => !Object.hasOwn(fields, key));
    if (!read.issues) {
      if (strange.length > 0) ignored.set(read.value as object, { strange, fields: Object.keys(fields) });
      return read;
    }
    const renamed = await standard.validate(withMissing(fields, value, strange));
    if (!renamed.issues) return renamed;
    const unknown = strange.map((key) => ({ path: [key], message: "not a field of this tool" }));
    return { issues: [...read.issues.map((issue) => namingMissing(issue as z.core.$ZodIssue, value)), ...unknown] };
  };
  return { "~standard": { ...standard, validate, jsonSchema: { ...standard.jsonSchema, input } } };
}

/** By the input that a tool gets: the fields that its agent gave in vain, and those that there are. */
const ignored = new WeakMap<object, { strange: string[]; fields: string[] }>();

/** Says which fields of a call did nothing: their answer may be to another question than the one that was meant. */
export function ignoredText(input: unknown): string | null {
  const found = isRecord(input) && ignored.get(input);
  if (!found) return null;
  const { strange, fields } = found;
  return `Ignored: ${strange.join(", ")}. This tool takes ${fields.join(", ") || "no input"}.`;
}

/** Agents call a bench, a case or a part as the neighbouring tools do: a lone strange field is then the missing one. */
function withMissing(fields: z.core.$ZodShape, value: Record<string, unknown>, strange: readonly string[]) {
  const missing = Object.keys(fields).filter(
    (key) => value[key] === undefined && !z.safeParse(fields[key]!, undefined).success,
  );
  if (missing.length !== 1 || strange.length !== 1) return value;
  const { [strange[0]!]: given, ...rest } = value;
  return { ...rest, [missing[0]!]: given };
}

/** Of a field that was not given, zod says only what it should have been. */
function namingMissing(issue: z.core.$ZodIssue, input: unknown): z.core.$ZodIssue {
  if (issue.path.reduce(fieldOf, input) !== undefined) return issue;
  const wanted = issueText({ ...issue, path: [] }, undefined);
  return { ...issue, message: ["missing", "Invalid input"].includes(wanted) ? "missing" : `missing, ${wanted}` };
}

function inWords(part: unknown): unknown {
  if (Array.isArray(part)) return part.map(inWords);
  if (!isRecord(part)) return part;
  const { enum: several, const: one, description, ...rest } = part;
  if (part.type !== "number" && part.type !== "boolean")
    return Object.fromEntries(Object.entries(part).map(([key, value]) => [key, inWords(value)]));
  if (several === undefined && one === undefined) return part;
  const choice = Array.isArray(several) ? `One of ${several.join(", ")}` : `Only ${one}`;
  return { ...rest, description: isText(description) ? `${description.replace(/\.$/, "")}. ${choice}` : choice };
}
