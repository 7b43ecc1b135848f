// A tool's input as agents are told it, also when they leave something out. Google's models take a choice only among
// texts: on the way to them OpenCode 1.19 turns a choice of numbers into one of texts, which the tool would refuse, and
// passes a lone `true` on as it is. So such choices are told in words. What a call may hold stays as it is.

import { isRecord, isText, type Json } from "@gavrovesk/protocol/json";
import type { z } from "zod";
import { fieldOf, issueText } from "../docstore/format.js";

type Standard = z.ZodType["~standard"];

export function asListed({ "~standard": standard }: z.ZodType): { "~standard": Standard } {
  const input: Standard["jsonSchema"]["input"] = (options) => inWords(standard.jsonSchema.input(options)) as Json;
  const validate: Standard["validate"] = async (value) => {
    const read = await standard.validate(value);
    return read.issues ? { issues: read.issues.map((issue) => namingMissing(issue as z.core.$ZodIssue, value)) } : read;
  };
  return { "~standard": { ...standard, validate, jsonSchema: { ...standard.jsonSchema, input } } };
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
