// The Brief's items, whatever their kind: their content, how two Briefs differ, and putting one in its place.

import { briefLabel } from "@gavrovesk/protocol/brief";
import {
  type Brief,
  type BriefItem,
  type BriefItems,
  type BriefKind,
  type BriefSummary,
  itemsOf,
  type ListKind,
  statusOf,
} from "@gavrovesk/protocol/brief/document";
import type { DocChange } from "@gavrovesk/protocol/events";
import { authorOf, byIdNumber, OUTSIDE, pick } from "../../docstore/format.js";

export const PREFIX = { requirement: "REQ", question: "Q", decision: "DEC", candidate: "CAND" } as const;

export type NumberedKind = keyof typeof PREFIX;

export const NUMBERED = Object.entries(PREFIX) as [NumberedKind, keyof Brief["next"]][];

export const isNumbered = (kind: string): kind is NumberedKind => Object.hasOwn(PREFIX, kind);

/** The field of the Brief that lists a kind. */
export const listOf = <Kind extends ListKind>(kind: Kind) => `${kind}s` as const;

/** Functions, diagrams and notes keep the order that they were given. */
export function sortNumbered(brief: Brief): void {
  for (const [kind] of NUMBERED) brief[listOf(kind)].sort(byIdNumber);
}

const CONTENT: { [Kind in BriefKind]: (item: BriefItems[Kind]) => Omit<BriefItems[Kind], "rev" | "at" | "by"> } = {
  summary: (item) => pick(item, "title", "text"),
  requirement: (item) => ({
    ...pick(item, "id", "text", "category", "priority", "status", "verify", "note"),
    links: [...item.links],
  }),
  function: (item) => ({
    ...pick(item, "id", "name", "group", "qty"),
    needs: item.needs.map((need) => pick(need, "param", "op", "min", "max", "unit", "text")),
    requirements: [...item.requirements],
    refs: [...item.refs],
    note: item.note,
  }),
  candidate: (item) => ({
    ...pick(item, "id", "function", "mpn", "manufacturer", "package", "description", "value"),
    specs: item.specs.map((spec) => pick(spec, "param", "min", "typ", "max", "unit", "text", "page")),
    ...pick(item, "symbol", "footprint", "part", "datasheet", "lcsc"),
    reported: item.reported && pick(item.reported, "jlc", "price", "stock", "url", "date"),
    found: pick(item.found, "via", "url", "date"),
    ...pick(item, "status", "recommended", "rationale", "notes"),
    decidedBy: item.decidedBy && authorOf(item.decidedBy),
  }),
  diagram: (item) => pick(item, "id", "title", "kind", "mermaid", "caption"),
  decision: (item) => ({
    ...pick(item, "id", "title", "decision"),
    steps: [...item.steps],
    ...pick(item, "rationale", "alternatives", "status"),
    links: [...item.links],
  }),
  question: (item) => ({
    ...pick(item, "id", "text"),
    context: [...item.context],
    options: item.options.map((option) => pick(option, "id", "text")),
    ...pick(item, "for", "status", "answer"),
    answeredBy: item.answeredBy && authorOf(item.answeredBy),
    links: [...item.links],
  }),
  note: (item) => pick(item, "id", "title", "text"),
};

/** An item's own fields in the file's order, without who changed it and when. */
export const contentOf = (kind: string, item: BriefItem): object => CONTENT[kind as BriefKind](item as never);

export const sameContent = (kind: string, a: BriefItem, b: BriefItem): boolean =>
  // Nearly all items of a changed Brief are plain copies, which is told several times quicker.
  JSON.stringify(a) === JSON.stringify(b) || JSON.stringify(contentOf(kind, a)) === JSON.stringify(contentOf(kind, b));

export function changeOf(
  kind: string,
  id: string,
  before: BriefItem | null,
  after: BriefItem | null,
): DocChange | null {
  if (!after) return before && { kind, id, op: "removed", label: briefLabel(kind, before) };
  if (before && sameContent(kind, before, after)) return null;
  const label = briefLabel(kind, after);
  if (!before) return { kind, id, op: "added", label };
  const change: DocChange = { kind, id, op: "changed", label };
  if (kind === "summary") {
    const [had, has] = [before, after].map((item) => (item as BriefSummary).text !== "");
    return had === has ? change : { ...change, status: has ? "added" : "removed" };
  }
  const [was, now] = [statusOf(kind, before), statusOf(kind, after)];
  if (now === null || now === was) return change;
  // Who takes a choice back does not recommend the part by that.
  const status = was === "chosen" && now === "recommended" ? "candidate" : now;
  return { ...change, status, ...(itself(kind, before) !== itself(kind, after) && { edited: true }) };
}

/** What comes with a decision about an item. */
const DECIDED = { status: 0, answer: 0, answeredBy: 0, recommended: 0, rationale: 0, notes: 0, decidedBy: 0 };

/** The item apart from any decision about it. */
const itself = (kind: string, item: BriefItem): string => JSON.stringify({ ...contentOf(kind, item), ...DECIDED });

/** In the order of `to`, removals last. Another place in its list is a change only for the ids in `moved`. */
export function diffBriefs(from: Brief, to: Brief, moved: ReadonlySet<string> = new Set()): DocChange[] {
  const left = new Map(itemsOf(from).map((entry) => [`${entry.kind} ${entry.id}`, entry]));
  const changes: (DocChange | null)[] = [];
  for (const { kind, id, item } of itemsOf(to)) {
    const change = changeOf(kind, id, left.get(`${kind} ${id}`)?.item ?? null, item);
    left.delete(`${kind} ${id}`);
    const elsewhere = moved.has(id) && kind !== "summary" && placeOf(from, kind, id) !== placeOf(to, kind, id);
    changes.push(change ?? (elsewhere ? { kind, id, op: "changed", label: briefLabel(kind, item) } : null));
  }
  for (const { kind, id, item } of left.values()) changes.push(changeOf(kind, id, item, null));
  return changes.filter((change) => change !== null);
}

const placeOf = (brief: Brief, kind: ListKind, id: string) => brief[listOf(kind)].findIndex((item) => item.id === id);

/** Sets an item to a copy of the value, or removes it. */
export function put(brief: Brief, kind: string, id: string, value: BriefItem | null): void {
  const copy = structuredClone(value);
  if (kind === "summary") {
    brief.summary = (copy as BriefSummary | null) ?? { title: null, text: "", rev: 0, at: 0, by: OUTSIDE };
    return;
  }
  const list: BriefItem[] = brief[listOf(kind as ListKind)];
  const place = placeOf(brief, kind as ListKind, id);
  if (place >= 0) list.splice(place, 1, ...(copy ? [copy] : []));
  else if (copy) {
    list.push(copy);
    sortNumbered(brief);
  }
}

/**
 * Stamps an item as changed in the file. A choice or an answer that a file claims for the person is not the person's.
 */
export function markOutside(item: BriefItem, { rev, at }: { rev: number; at: number }): void {
  Object.assign(item, { rev, at, by: OUTSIDE });
  if ("decidedBy" in item) item.decidedBy &&= OUTSIDE;
  if ("answeredBy" in item) item.answeredBy &&= OUTSIDE;
}

/** The local date, as "2026-03-09". */
export function todayOf(at: number): string {
  const day = new Date(at);
  const two = (n: number) => String(n).padStart(2, "0");
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
}
