// brief.json, format 1. Fields stand here in the file's order, which is also the order in which faults are found.
// Fields that the format does not know are dropped.

import {
  CANDIDATE_STATUSES,
  DECISION_STATUSES,
  DIAGRAM_KINDS,
  FOUND_VIA,
  isBriefSlug,
  PRIORITIES,
  QUESTION_STATUSES,
  REQUIREMENT_CATEGORIES,
  REQUIREMENT_STATUSES,
  type ReadError,
} from "@gavrovesk/protocol/brief";
import { type Brief, type BriefItem, type BriefKind, LISTS, TIERS } from "@gavrovesk/protocol/brief/document";
import { z } from "zod";
import {
  authorOf,
  authorShape,
  byIdNumber,
  counterAbove,
  listOrEmpty,
  META_SHAPE,
  numberedFault,
  orNull,
  parseDocument,
} from "../../docstore/format.js";
import { contentOf, isNumbered, listOf, NUMBERED, sortNumbered } from "./items.js";

export const BRIEF_JSON = ".gavrovesk/brief.json";
export const BRIEF_MD = ".gavrovesk/brief.md";

const text = z.string();
const maybeText = orNull(text);
const maybeNumber = orNull(z.number());
const texts = listOrEmpty(text);
const counter = z.number().int().min(1);
/**
 * The fields that every listed item shares are put around its own: the id first, the record of its
 * last change at the end.
 */
const items = <Fields extends z.ZodRawShape>(fields: Fields) =>
  listOrEmpty(z.object({ id: text, ...fields, ...META_SHAPE }));

/**
 * The type annotation makes the compiler hold this shape against the protocol's Brief. `prefault`
 * puts its value through the inner schema, so an absent summary, taken as {}, still gets its text
 * and its other defaults; a plain `default` would hand the {} out as it is.
 */
const FILE: z.ZodType<Brief> = z.object({
  format: z.literal(1),
  rev: META_SHAPE.rev,
  next: z.object({ REQ: counter, Q: counter, DEC: counter, CAND: counter }).prefault({ REQ: 1, Q: 1, DEC: 1, CAND: 1 }),
  summary: z.object({ title: maybeText, text: text.default(""), ...META_SHAPE }).prefault({}),
  requirements: items({
    text,
    category: z.enum(REQUIREMENT_CATEGORIES).default("other"),
    priority: z.enum(PRIORITIES).default("should"),
    status: z.enum(REQUIREMENT_STATUSES).default("proposed"),
    verify: maybeText,
    note: maybeText,
    links: texts,
  }),
  functions: items({
    name: text,
    group: maybeText,
    qty: counter.default(1),
    needs: listOrEmpty(
      z.object({
        param: text,
        op: orNull(z.enum(["covers", ">=", "<="])),
        min: maybeNumber,
        max: maybeNumber,
        unit: maybeText,
        text: maybeText,
      }),
    ),
    requirements: texts,
    refs: texts,
    note: maybeText,
  }),
  candidates: items({
    function: text,
    mpn: text,
    manufacturer: maybeText,
    package: maybeText,
    description: maybeText,
    value: maybeText,
    specs: listOrEmpty(
      z.object({
        param: text,
        min: maybeNumber,
        typ: maybeNumber,
        max: maybeNumber,
        unit: maybeText,
        text: maybeText,
        page: orNull(z.number().int()),
      }),
    ),
    symbol: maybeText,
    footprint: maybeText,
    part: maybeText,
    datasheet: maybeText,
    lcsc: maybeText,
    reported: orNull(
      z.object({ jlc: orNull(z.enum(TIERS)), price: maybeText, stock: maybeText, url: maybeText, date: text }),
    ),
    found: z.object({ via: z.enum(FOUND_VIA), url: maybeText, date: text }),
    status: z.enum(CANDIDATE_STATUSES).default("candidate"),
    recommended: z.boolean().default(false),
    rationale: maybeText,
    notes: maybeText,
    decidedBy: orNull(authorShape),
  }),
  diagrams: items({ title: text, kind: z.enum(DIAGRAM_KINDS).default("other"), mermaid: text, caption: maybeText }),
  decisions: items({
    title: text,
    decision: text,
    steps: texts,
    rationale: maybeText,
    alternatives: maybeText,
    status: z.enum(DECISION_STATUSES).default("proposed"),
    links: texts,
  }),
  questions: items({
    text,
    context: texts,
    options: listOrEmpty(z.object({ id: text, text })),
    for: z.enum(["person", "agent"]).default("person"),
    status: z.enum(QUESTION_STATUSES).default("open"),
    answer: maybeText,
    answeredBy: orNull(authorShape),
    links: texts,
  }),
  notes: items({ title: text, text: text.default("") }),
});

/**
 * Parses the smallest file that is valid, so the defaults above are the one definition of an empty
 * Brief. A new top-level field therefore needs a default, or this throws.
 */
export const emptyBrief = (): Brief => FILE.parse({ format: 1 });

/** Never throws. */
export function parseBrief(json: string): { ok: true; brief: Brief } | ({ ok: false } & ReadError) {
  const read = parseDocument(json, FILE);
  if (!read.ok) return read;
  const brief = read.doc;
  // The ids are checked before the counters and the sorting, since both work with the numbers in
  // them.
  const error = checkIds(brief);
  if (error !== null) return { ok: false, error, line: null };
  // A file edited by hand can hold an item whose number its counter has not reached. Each counter
  // is worked out from its stored value and its list together, so that the next new item does not
  // get a number already in use.
  for (const [kind, prefix] of NUMBERED) brief.next[prefix] = counterAbove(brief.next[prefix], brief[listOf(kind)]);
  sortNumbered(brief);
  return { ok: true, brief };
}

/** The first fault among the ids, or null. Functions, diagrams and notes share theirs. */
export function checkIds(brief: Brief): string | null {
  for (const [kind, prefix] of NUMBERED) {
    const fault = numberedFault(listOf(kind), prefix, brief[listOf(kind)]);
    if (fault !== null) return fault;
  }
  // One set serves all three lists, so a function and a note cannot both be "power". Operations
  // such as `move` and `remove` name an item by its id alone and could not tell the two apart.
  const slugs = new Set<string>();
  for (const list of ["functions", "diagrams", "notes"] as const)
    for (const [i, { id }] of brief[list].entries()) {
      if (!isBriefSlug(id)) return `${list}[${i}].id: expected a snake_case id`;
      if (slugs.has(id)) return `${list}[${i}].id: ${id} appears twice`;
      slugs.add(id);
    }
  const functions = new Set(brief.functions.map(({ id }) => id));
  // Each candidate must belong to a listed function. This comes last, when the functions' own ids
  // are known to be well formed and unique.
  const stray = brief.candidates.findIndex((candidate) => !functions.has(candidate.function));
  return stray < 0 ? null : `candidates[${stray}].function: no function ${brief.candidates[stray]!.function}`;
}

/**
 * Writes fields in a fixed order, whatever order the objects in memory have, so that equal Briefs
 * give equal text. `contentOf` names the fields of each kind, and one that it leaves out is not
 * saved.
 */
export function serializeBrief(brief: Brief): string {
  const written = (kind: BriefKind, item: BriefItem) => ({
    ...contentOf(kind, item),
    rev: item.rev,
    at: item.at,
    by: authorOf(item.by),
  });
  // Taken apart and put together again to fix the order of the counters in the file.
  const { REQ, Q, DEC, CAND } = brief.next;
  const lists = LISTS.map(([kind, list]) => {
    // Sorts a copy, so that writing does not alter the Brief it was given. Functions, diagrams and
    // notes are written as they stand, since their order is the person's to set.
    const sorted = isNumbered(kind) ? [...brief[list]].sort(byIdNumber) : brief[list];
    return [list, sorted.map((item) => written(kind, item))];
  });
  const head = { format: 1, rev: brief.rev, next: { REQ, Q, DEC, CAND }, summary: written("summary", brief.summary) };
  return `${JSON.stringify({ ...head, ...Object.fromEntries(lists) }, null, 2)}\n`;
}
