// The shapes of the Brief's operations. Unlike the file's, they refuse a field that they do not know: its sender meant
// something by it.

import {
  CANDIDATE_STATUSES,
  DECISION_STATUSES,
  DIAGRAM_KINDS,
  FOUND_VIA,
  PRIORITIES,
  QUESTION_STATUSES,
  REQUIREMENT_CATEGORIES,
  REQUIREMENT_STATUSES,
} from "@gavrovesk/protocol/brief";
import { LIMITS, TIERS } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { z } from "zod";
import { parseOpList, record, textUpTo as text } from "../../docstore/format.js";

/** A text that null clears. */
const clearable = (max: number) => text(max).nullable();
const list = <Shape extends z.ZodType>(shape: Shape, max: number) => z.array(shape).max(max);
/**
 * Null is a value that the sender may give, and differs from leaving the field out.
 */
const number = z.number().nullable();
const links = list(text(80), LIMITS.links);
/**
 * Only the length is tested. Whether such an item exists is found out when the operation is
 * applied to a Brief.
 */
const numberedId = text(20);
/**
 * The same 40 characters to which legacy.ts cuts the ids that it makes from headings.
 */
const slug = text(40);

/**
 * Builds one operation: its `op` tells the kinds apart, and `base` may come with each of them.
 * `applyOps` keeps the base of an operation whose item existed already and gives it to the check
 * for conflicts.
 */
const op = <Kind extends string, Required extends z.ZodRawShape, Optional extends z.ZodRawShape>(
  kind: Kind,
  required: Required,
  optional: Optional,
) => record({ op: z.literal(kind), ...required }, { ...optional, base: z.number().int().min(0) });

/**
 * The `op` in here is the comparison that the need asks for and has nothing to do with the
 * operation's own `op`.
 */
const need = record(
  { param: text(30) },
  {
    op: z.enum(["covers", ">=", "<="]).nullable(),
    min: number,
    max: number,
    unit: clearable(10),
    text: clearable(120),
  },
);

const spec = record(
  { param: text(30) },
  {
    min: number,
    typ: number,
    max: number,
    unit: clearable(10),
    text: clearable(120),
    page: z.number().int().min(1).nullable(),
  },
);

const { requirement, candidate, decision, question } = LIMITS;

/**
 * One shape serves both adding and editing, so fields that only a new item needs are optional here
 * and asked for when the operation runs: `candidate` refuses a new part without function or mpn.
 * Named kinds must bring their id; numbered ones may leave it out, since a new item is given its
 * number. There is no `decidedBy` or `answeredBy`, because a sender does not say who decided: that
 * comes from the context of the change.
 */
export const OP_SCHEMAS = {
  summary: op("summary", {}, { title: clearable(LIMITS.title), text: text(LIMITS.prose) }),
  requirement: op(
    "requirement",
    {},
    {
      id: numberedId,
      text: text(requirement.text),
      category: z.enum(REQUIREMENT_CATEGORIES),
      priority: z.enum(PRIORITIES),
      status: z.enum(REQUIREMENT_STATUSES),
      verify: clearable(requirement.verify),
      note: clearable(requirement.note),
      links,
    },
  ),
  function: op(
    "function",
    { id: slug },
    {
      name: text(LIMITS.function.name),
      group: clearable(40),
      qty: z.number().int().min(1).max(999),
      needs: list(need, LIMITS.function.needs),
      requirements: links,
      refs: links,
      note: clearable(LIMITS.function.note),
    },
  ),
  candidate: op(
    "candidate",
    {},
    {
      id: numberedId,
      function: slug,
      mpn: text(80),
      manufacturer: clearable(80),
      package: clearable(80),
      description: clearable(200),
      value: clearable(80),
      specs: list(spec, candidate.specs),
      symbol: clearable(200),
      footprint: clearable(200),
      part: clearable(80),
      datasheet: clearable(500),
      lcsc: clearable(20),
      reported: record(
        { date: text(10) },
        { jlc: z.enum(TIERS).nullable(), price: clearable(60), stock: clearable(60), url: clearable(500) },
      ).nullable(),
      found: record({ via: z.enum(FOUND_VIA) }, { url: clearable(500), date: text(10) }),
      status: z.enum(CANDIDATE_STATUSES),
      recommended: z.boolean(),
      rationale: clearable(candidate.rationale),
      notes: clearable(candidate.notes),
    },
  ),
  diagram: op(
    "diagram",
    { id: slug },
    {
      title: text(LIMITS.title),
      kind: z.enum(DIAGRAM_KINDS),
      mermaid: text(LIMITS.diagram.mermaid),
      caption: clearable(500),
    },
  ),
  decision: op(
    "decision",
    {},
    {
      id: numberedId,
      title: text(decision.title),
      decision: text(decision.decision),
      steps: list(text(decision.step), decision.steps).nullable(),
      rationale: z.union([text(decision.rationale), list(text(500), 20)]).nullable(),
      alternatives: clearable(decision.alternatives),
      status: z.enum(DECISION_STATUSES),
      links,
    },
  ),
  question: op(
    "question",
    {},
    {
      id: numberedId,
      text: text(question.text),
      context: list(text(question.fact), question.context).nullable(),
      options: list(
        z.union([text(question.option), record({ text: text(question.option) }, { id: text(20) })]),
        question.options,
      ).nullable(),
      for: z.enum(["person", "agent"]),
      status: z.enum(QUESTION_STATUSES),
      answer: clearable(question.answer),
      links,
    },
  ),
  note: op("note", { id: slug }, { title: text(LIMITS.title), text: text(LIMITS.prose) }),
  move: op("move", { id: slug, after: slug.nullable() }, {}),
  remove: op("remove", { id: slug }, {}),
};

/**
 * Zod's types want a union with at least one member, which `Object.values` cannot promise. Naming
 * the summary's shape apart gives the list a certain first member.
 */
const { summary, ...others } = OP_SCHEMAS;

/**
 * The union picks the shape by `op`, so a faulty operation is reported against its own kind and
 * not against all of them. An empty list is refused, as is one longer than the limit that
 * `applyOps` also tests.
 */
export const opsSchema: z.ZodType<BriefOp[]> = list(
  z.discriminatedUnion("op", [summary, ...Object.values(others)]),
  LIMITS.ops,
).min(1);

/** The person's list of operations. */
export const parseOps = (input: unknown) => parseOpList<BriefOp>(opsSchema, input);
