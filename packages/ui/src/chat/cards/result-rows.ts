// What a turn changed in the project's documents, as the rows of its result cards.

import { LAYOUT_KINDS } from "@gavrovesk/protocol/layout/document";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { TurnChange } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import type { BriefMap } from "../../lib/design-index.js";

export interface ResultRow {
  kind: string;
  /** Empty for an item that is not known by its id. */
  id: string;
  title: string;
  status: string | null;
  /** It waits for the person's decision. */
  covered?: boolean;
}

const BRIEF_KIND_ORDER = ["summary", "requirement", "diagram", "function", "candidate", "decision", "question", "note"];

export function turnResultRows(changes: readonly TurnChange[], brief: BriefMap | null): ResultRow[] {
  const rows = changes.map(({ kind, id, op, label }): ResultRow => {
    const entry = brief?.get(id);
    const status = op === "removed" ? op : (entry?.status ?? null);
    if (kind === "summary") return { kind, id: "", title: "Summary", status };
    const covered = status === (kind === "candidate" ? "recommended" : "proposed");
    return { kind, id, title: stripIdPrefix(id, entry?.label ?? label), status, covered };
  });
  return sortResultRows(rows, BRIEF_KIND_ORDER);
}

/** Those of some questions that nobody has answered or dropped since; all of them until the Brief is known. */
export const openQuestions = (ids: readonly string[], brief: BriefMap | null): string[] =>
  ids.filter((id) => !brief || brief.get(id)?.status === "open");

export function layoutResultRows(changes: readonly TurnChange[]): ResultRow[] {
  const rows = changes.map(({ kind, id, op, label }) => ({
    kind,
    id: label.startsWith(`${id} `) ? id : "",
    title: stripIdPrefix(id, label),
    status: op === "removed" ? op : null,
  }));
  return sortResultRows(rows, LAYOUT_KINDS);
}

export function simResultRows(changes: readonly TurnChange[]): ResultRow[] {
  const rows = changes.map(({ id, op, label }) => ({ kind: "bench", id, title: stripIdPrefix(id, label), status: op }));
  return sortResultRows(rows, []);
}

/** The kinds whose noun is not their name, or whose plural is not that with an "s". */
const KIND_WORDS = new Map<string, [one: string, many?: string]>([
  ["class", ["class", "classes"]],
  ["layers", ["layer plan"]],
  ["edge", ["edge item"]],
]);

/** "summary, 3 requirements, 1 note". */
export function kindCounts(rows: readonly ResultRow[]): string {
  const count = (kind: string) =>
    plural(rows.filter((row) => row.kind === kind).length, ...(KIND_WORDS.get(kind) ?? [kind]));
  return [...new Set(rows.map(({ kind }) => kind))].map((kind) => (kind === "summary" ? kind : count(kind))).join(", ");
}

function sortResultRows(rows: ResultRow[], order: readonly string[]): ResultRow[] {
  const rank = ({ covered, kind }: ResultRow) => (covered ? 0 : order.length + 1) + order.indexOf(kind);
  return rows.sort((a, b) => rank(a) - rank(b) || naturalOrder(a.id, b.id));
}

const stripIdPrefix = (id: string, label: string): string =>
  (label.startsWith(`${id} `) && label.slice(id.length).trim()) || label;
