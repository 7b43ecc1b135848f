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
      const takes = Object.keys(fields).join(", ") || "no input";
      if (strange.length > 0)
        notes.set(read.value as object, `Ignored: ${strange.join(", ")}. This tool takes ${takes}.`);
      return read;
    }
    const missing = missingIn(fields, value);
    if (missing.length === 1 && strange.length === 1) {
      // Agents call a bench, a case or a part as the neighbouring tools do.
      const { [strange[0]!]: given, ...rest } = value;
      const renamed = await standard.validate({ ...rest, [missing[0]!]: given });
      if (!renamed.issues) {
        notes.set(renamed.value as object, `Took ${strange[0]} as ${missing[0]}.`);
        return renamed;
      }
    }
    const unknown = strange.map((key) => ({ path: [key], message: "not a field of this tool" }));
    return { issues: [...read.issues.map((issue) => namingMissing(issue as z.core.$ZodIssue, value)), ...unknown] };
  };
  return { "~standard": { ...standard, validate, jsonSchema: { ...standard.jsonSchema, input } } };
}

/** By the input that a tool gets. */
const notes = new WeakMap<object, string>();

/**
 * Says which fields of a call did nothing, or were taken for another: the answer may be to another question than the one
 * that was meant.
 */
export const strangeText = (input: unknown): string | null => (isRecord(input) && notes.get(input)) || null;

const missingIn = (fields: z.core.$ZodShape, value: Record<string, unknown>): string[] =>
  Object.keys(fields).filter((key) => value[key] === undefined && !z.safeParse(fields[key]!, undefined).success);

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
