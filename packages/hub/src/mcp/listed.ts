// A tool's input as agents are told it, also when they leave something out. Google's models take a choice only among
// texts: on the way to them OpenCode 1.19 turns a choice of numbers into one of texts, which the tool would refuse, and
// passes a lone `true` on as it is. So such choices are told in words. What a call may hold stays as it is.

import { isRecord, isText, type Json } from "@gavrovesk/protocol/json";
import { clip, joined } from "@gavrovesk/protocol/text";
import { z } from "zod";
import { fieldOf, issueText, PLAINLY } from "../docstore/format.js";

type Standard = z.ZodType["~standard"];

export function asListed(schema: z.ZodType): { "~standard": Standard } {
  const { "~standard": standard } = schema;
  const fields = schema instanceof z.ZodObject ? schema.shape : {};
  const input: Standard["jsonSchema"]["input"] = (options) => inWords(standard.jsonSchema.input(options)) as Json;
  const validate: Standard["validate"] = async (value) => {
    const read = await parsed(schema, value);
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
      const renamed = await parsed(schema, { ...rest, [missing[0]!]: given });
      if (!renamed.issues) {
        notes.set(renamed.value as object, `Took the field "${strange[0]}" for "${missing[0]}".`);
        return renamed;
      }
    }
    const faults = [...read.issues.map(({ message }) => message), ...strange.map((key) => `${key}: ${NO_FIELD}`)];
    // Several would be joined by commas, as the choices in them are.
    return { issues: [{ message: faults.join("; ") }] };
  };
  return { "~standard": { ...standard, validate, jsonSchema: { ...standard.jsonSchema, input } } };
}

/** By the input that a tool gets. */
const notes = new WeakMap<object, string>();

/**
 * Says which fields of a call did nothing, or were taken for another: the answer may be to another question
 * than the one that was meant.
 */
export const strangeText = (input: unknown): string | null => (isRecord(input) && notes.get(input)) || null;

const missingIn = (fields: z.core.$ZodShape, value: Record<string, unknown>): string[] =>
  Object.keys(fields).filter((key) => value[key] === undefined && !z.safeParse(fields[key]!, undefined).success);

const NO_FIELD = "not a field of this tool";

async function parsed(schema: z.ZodType, value: unknown): Promise<Awaited<ReturnType<Standard["validate"]>>> {
  const { data, error } = await schema.safeParseAsync(value, PLAINLY);
  if (!error) return { value: data };
  // A text in place of a list is counted as one, too.
  const strange = new Set(error.issues.flatMap(({ code, path }) => (code === "invalid_type" ? path.join(".") : [])));
  const inside = error.issues.filter(({ code, path }) =>
    code === "unrecognized_keys" ? path.length > 0 : code === "invalid_type" || !strange.has(path.join(".")),
  );
  return {
    issues: inside.map((issue) => ({
      message: joined([issue.path.join("."), wrongText(issue, value, fieldsAt(schema, issue.path))], ": "),
    })),
  };
}

/** What an object must have that belongs there; none where another value does, or one of several. */
function fieldsAt(schema: z.core.$ZodType, path: readonly PropertyKey[]): string[] {
  if (schema instanceof z.ZodOptional || schema instanceof z.ZodNullable) return fieldsAt(schema.unwrap(), path);
  const [step, ...rest] = path;
  if (schema instanceof z.ZodArray && step !== undefined) return fieldsAt(schema.element, rest);
  if (!(schema instanceof z.ZodObject)) return [];
  const field = step === undefined ? undefined : schema.shape[String(step)];
  return step === undefined ? missingIn(schema.shape, {}) : field ? fieldsAt(field, rest) : [];
}

/** What is allowed, and what was given: "at most 10, not 14". */
function wrongText(issue: z.core.$ZodIssue, input: unknown, fields: readonly string[]): string {
  if (issue.code === "unrecognized_keys") return issue.message;
  const value = issue.path.reduce(fieldOf, input);
  const wanted = issueText({ ...issue, path: [] }, value);
  if (value === undefined) return wanted === "missing" ? wanted : `missing, ${wanted}`;
  const given = givenText(issue, value);
  const shape = issue.code === "invalid_type" && fields.length > 0 && `{${fields.join(", ")}}`;
  return joined([joined([wanted, shape], " "), given === null ? null : `not ${given}`], ", ");
}

const GIVEN_LENGTH = 40;

/** Null where what is wrong lies deeper in it, or is said already. */
function givenText({ code, ...issue }: z.core.$ZodIssue, value: unknown): string | null {
  if ("origin" in issue && (isText(value) || Array.isArray(value))) return `${value.length}`;
  if (isText(value)) return JSON.stringify(clip(value, GIVEN_LENGTH));
  if (typeof value !== "object" || value === null) return String(value);
  if (code !== "invalid_type") return null;
  return Array.isArray(value) ? "a list" : "an object";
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
