// What the formats of the project's documents share: reading a file or a list of operations against its shape, and the
// sentences for what does not fit. People mend these files by hand, so a fault names its field or its line.

import { NEWER_FORMAT, NOT_JSON } from "@gavrovesk/protocol/brief";
import type { Author } from "@gavrovesk/protocol/events";
import { isRecord } from "@gavrovesk/protocol/json";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { joined } from "@gavrovesk/protocol/text";
import type { DocEditResult } from "@gavrovesk/protocol/wire/documents";
import { z } from "zod";
import { jsonErrorLine } from "./jsonline.js";
import type { Invalid } from "./types.js";

export { jsonErrorLine };

/** Reads a file of format 1, with its shape's defaults filled in. Never throws. */
export function parseDocument<D>(text: string, shape: z.ZodType<D>): { ok: true; doc: D } | ({ ok: false } & Invalid) {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return { ok: false, error: NOT_JSON, line: jsonErrorLine(text) };
  }
  if (isRecord(value) && typeof value.format === "number" && value.format > 1)
    return { ok: false, error: NEWER_FORMAT, line: null };
  const read = shape.safeParse(value, PLAINLY);
  return read.success
    ? { ok: true, doc: read.data }
    : { ok: false, error: issueText(read.error.issues[0]!, value), line: null };
}

type RefusedOps = DocEditResult<never> & { ok: false };

/** A client's list of operations, or the first three faults of its shape. */
export function parseOpList<Op>(list: z.ZodType<Op[]>, ops: unknown): Op[] | RefusedOps {
  const read = list.safeParse(ops, PLAINLY);
  if (read.success) return read.data;
  const errors = read.error.issues.slice(0, 3).map(({ path: [i, ...path], ...issue }) => {
    const op = i === undefined ? ops : fieldOf(ops, i);
    const where = i === undefined ? "ops" : `ops[${String(i)}]`;
    return { where: where + (path.length > 0 ? "." : ": "), text: issueText({ ...issue, path }, op) };
  });
  return { ok: false, errors, conflicts: [] };
}

/** One fault with its path: "functions[0].qty: at least 1". `input` is the whole value that was checked. */
export function issueText(issue: z.core.$ZodIssue, input: unknown): string {
  const path = issue.path.map((step, i) =>
    typeof step === "number" ? `[${step}]` : `${i > 0 ? "." : ""}${String(step)}`,
  );
  const phrase = phraseOf(issue, issue.path.reduce(fieldOf, input));
  return path.length > 0 ? `${path.join("")}: ${phrase}` : phrase;
}

/** One fault with a dotted path: "benches.0.name: missing". `whole` names the value itself. */
export const dottedIssueText = (issue: z.core.$ZodIssue, input: unknown, whole: string): string =>
  `${issue.path.join(".") || whole}: ${phraseOf(issue, issue.path.reduce(fieldOf, input))}`;

export const fieldOf = (value: unknown, step: PropertyKey): unknown =>
  typeof value === "object" && value !== null && Object.hasOwn(value, step) ? Reflect.get(value, step) : undefined;

const TYPE_WORDS: Readonly<Record<string, string>> = { int: "whole number", tuple: "array", record: "object" };

function phraseOf(issue: z.core.$ZodIssue, value: unknown): string {
  switch (issue.code) {
    case "invalid_value":
      return issue.values.length === 1
        ? `expected ${JSON.stringify(issue.values[0])}`
        : `expected one of ${issue.values.join(", ")}`;
    case "invalid_type":
      return value === undefined ? "missing" : `expected ${TYPE_WORDS[issue.expected] ?? issue.expected}`;
    case "too_big":
      return `${issue.inclusive === false ? "less than" : "at most"} ${issue.maximum}${unitOf(issue.origin)}`;
    case "too_small":
      return `${issue.inclusive === false ? "more than" : "at least"} ${issue.minimum}${unitOf(issue.origin)}`;
    case "unrecognized_keys":
      return `unknown ${issue.keys.length === 1 ? "field" : "fields"} ${issue.keys.join(", ")}`;
    default:
      return issue.message;
  }
}

/**
 * Words for the faults of which zod speaks in its own. For every parse whose faults somebody reads; what a schema says
 * itself goes before them.
 */
export const PLAINLY: z.core.ParseContext<z.core.$ZodIssue> = {
  error: (issue) => {
    if (issue.code === "not_multiple_of") return `expected a multiple of ${issue.divisor}`;
    if (issue.code === "invalid_format") return `expected the form ${issue.pattern ?? issue.format}`;
    if (issue.code === "unrecognized_keys" && issue.inst instanceof z.ZodObject)
      return `unknown ${issue.keys.join(", ")}; takes ${Object.keys(issue.inst.shape).join(", ")}`;
    if (issue.code !== "invalid_union") return undefined;
    if (Array.isArray(issue.options)) return `expected one of ${issue.options.join(", ")}`;
    return choiceText(issue.errors ?? [], issue.input);
  },
};

/** What doesn't fit a choice between shapes: the faults of the one that was meant, or of all that may have been. */
function choiceText(shapes: readonly z.core.$ZodIssue[][], input: unknown): string {
  /** Endless for a value of another kind, else the fields that the shape doesn't have, or has and the value lacks. */
  const strangeness = ({ code, path, ...issue }: z.core.$ZodIssue) => {
    if (path.length === 0 && (code === "invalid_type" || code === "invalid_value")) return Number.POSITIVE_INFINITY;
    if ("keys" in issue && path.length === 0) return issue.keys.length;
    return path.length === 1 && fieldOf(input, path[0]!) === undefined ? 1 : 0;
  };
  const known = shapes.map((issues) => ({ issues, strange: sum(issues.map(strangeness)) }));
  const least = Math.min(...known.map(({ strange }) => strange));
  const texts = known
    .filter(({ strange }) => strange === least)
    .map(({ issues }) =>
      issues
        .map((issue) => joined([issue.path.join("."), phraseOf(issue, issue.path.reduce(fieldOf, input))], ": "))
        .join("; "),
    );
  return unique(texts).join(", or ");
}

const unitOf = (origin: string) => (origin === "string" ? " characters" : origin === "array" ? " items" : "");

/** A text of at most so many UTF-16 code units, as every limit here is meant; zod's own counts code points. */
export const textUpTo = (maximum: number) =>
  z
    .string()
    .max(maximum)
    .check(({ value, issues }) => {
      if (issues.length === 0 && value.length > maximum)
        issues.push({ code: "too_big", origin: "string", maximum, input: value });
    });

/** A record with some fields that must be given, and some that may be. Any other is a fault. */
export const record = <Required extends z.ZodRawShape, Optional extends z.ZodRawShape>(
  required: Required,
  optional: Optional,
) => z.strictObject({ ...required, ...z.object(optional).partial().shape });

/** These fields of a record, in this order. */
export function pick<T extends object, Key extends keyof T>(from: T, ...keys: Key[]): Pick<T, Key> {
  const picked = {} as Pick<T, Key>;
  for (const key of keys) picked[key] = from[key];
  return picked;
}

// Authors, and what every item carries

/** Whoever changed a document other than through the product. */
export const OUTSIDE: Author = { kind: "outside" };

export const authorShape: z.ZodType<Author> = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("person") }),
  z.object({ kind: z.literal("agent"), threadId: z.string() }),
  z.object({ kind: z.literal("outside") }),
]);

/** An author as it is written, without any other field. */
export const authorOf = (by: Author): Author =>
  by.kind === "agent" ? { kind: by.kind, threadId: by.threadId } : { kind: by.kind };

/** The last three fields of every item's shape. */
export const META_SHAPE = {
  rev: z.number().int().min(0).default(0),
  at: z.number().default(0),
  by: authorShape.default(OUTSIDE),
};

/** A field that may be null, and is when the file leaves it out. */
export const orNull = <Shape extends z.ZodType>(shape: Shape) => shape.nullable().default(null);

/** A list that is empty when the file leaves it out. */
export const listOrEmpty = <Shape extends z.ZodType>(shape: Shape) => z.array(shape).default(() => []);

// Numbered ids, such as "REQ-12"

type Numbered = readonly { id: string }[];

export const idNumber = (id: string): number => Number(id.slice(id.indexOf("-") + 1));

export const byIdNumber = (a: { id: string }, b: { id: string }): number => idNumber(a.id) - idNumber(b.id);

/** The first id of a list that is not the prefix's, or stands twice. */
export function numberedFault(list: string, prefix: string, items: Numbered): string | null {
  const form = new RegExp(`^${prefix}-[1-9][0-9]*$`);
  const seen = new Set<string>();
  for (const [i, { id }] of items.entries()) {
    if (!form.test(id)) return `${list}[${i}].id: expected ${prefix}-n`;
    if (seen.has(id)) return `${list}[${i}].id: ${id} appears twice`;
    seen.add(id);
  }
  return null;
}

/** A counter, raised above every number in use. */
export const counterAbove = (counter: number, items: Numbered): number =>
  items.reduce((next, { id }) => Math.max(next, idNumber(id) + 1), counter);
