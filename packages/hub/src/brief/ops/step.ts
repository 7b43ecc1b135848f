// What every kind of operation works with, and the checks that they share. The order of an operation's checks decides
// which reason its sender reads.

import { isBriefSlug } from "@gavrovesk/protocol/brief";
import {
  type Brief,
  type BriefItem,
  type BriefItems,
  findItem,
  LIMITS,
  type ListKind,
} from "@gavrovesk/protocol/brief/document";
import type { Author } from "@gavrovesk/protocol/events";
import type { ItemMeta } from "@gavrovesk/protocol/wire/documents";
import { clean, OpError, refuse, shortLines } from "../../docstore/ops.js";
import { listOf, type NumberedKind, PREFIX } from "../model.js";

export interface BriefEditContext {
  by: Author;
  /** The revision that this change makes, its time, and that time's local date. */
  rev: number;
  at: number;
  today: string;
  /** For an agent: the revision at which its chat last read each item. */
  seen?: ReadonlyMap<string, number> | undefined;
  /** The design's part references and net names, when they are known. */
  names?: ReadonlySet<string> | null;
  /** For an agent: the design tools, which its questions and decisions may not name. */
  tools?: ReadonlySet<string> | undefined;
}

/** The copy that a list of operations works on, and what they have to tell. */
export interface Step {
  brief: Brief;
  context: BriefEditContext;
  agent: boolean;
  /** How a refusal names the running operation. */
  label: string;
  /** The links that were set, each with the item that holds it. */
  links: { id: string; link: string }[];
  warnings: string[];
  notes: string[];
}

export function refuseAll([first, ...more]: readonly string[]): void {
  if (first !== undefined) throw new OpError(first, ...more);
}

// Ids

const itemsOfKind = <Kind extends ListKind>(brief: Brief, kind: Kind) =>
  brief[listOf<ListKind>(kind)] as unknown as (BriefItems[Kind] & { id: string })[];

/** The item that an operation names; null when it names none, and so adds one. */
export function numbered<Kind extends NumberedKind>(
  step: Step,
  kind: Kind,
  id: string | undefined,
): BriefItems[Kind] | null {
  if (id === undefined) return null;
  step.label = `${kind} ${id}`;
  const item = itemsOfKind(step.brief, kind).find((item) => item.id === id);
  if (item) return item;
  const next = nextId(step.brief, kind);
  const linking = ` Links in the same call may already name them: add the ${kind} first, then link ${next} from a later operation.`;
  return refuse(
    `No ${id}. To add a ${kind}, omit id: new ${kind}s are numbered in order as they are made (from ${next}), and the answer gives each id.${kind === "candidate" ? "" : linking}`,
  );
}

const nextId = (brief: Brief, kind: NumberedKind) => `${PREFIX[kind]}-${brief.next[PREFIX[kind]]}`;

export function newId(step: Step, kind: NumberedKind): string {
  checkRoom(step, kind);
  const id = nextId(step.brief, kind);
  step.brief.next[PREFIX[kind] as keyof Brief["next"]]++;
  step.label = `${kind} ${id}`;
  return id;
}

export function checkRoom({ brief }: Step, kind: ListKind): void {
  const list = listOf(kind);
  if (brief[list].length >= LIMITS.items[list]) refuse(`the Brief holds at most ${LIMITS.items[list]} ${list}.`);
}

const SLUG_EXAMPLES = { function: "buck_3v3", diagram: "blocks, power", note: "environment" } as const;

/** The function, diagram or note of that id; null when there is none yet. */
export function slugged<Kind extends keyof typeof SLUG_EXAMPLES>(
  step: Step,
  kind: Kind,
  id: string,
): BriefItems[Kind] | null {
  step.label = `${kind} ${id}`;
  if (!isBriefSlug(id))
    refuse(`"${id}" is not a ${kind} id: snake_case, starting with a letter (${SLUG_EXAMPLES[kind]}).`);
  return itemsOfKind(step.brief, kind).find((item) => item.id === id) ?? null;
}

export function checkFree({ brief }: Step, id: string): void {
  const holder = findItem(brief, id);
  if (holder) refuse(`${id} is already a ${holder.kind} id. Use another id.`);
}

export const metaOf = ({ context: { rev, at, by } }: Step): ItemMeta => ({ rev, at, by });

// Values

export const finite = (value: number | null | undefined): number | null => (Number.isFinite(value) ? value! : null);

/** Sets a text that may not be empty. `kind` is given where removing the item is what its sender may have meant. */
export function setFilled<Field extends string>(
  item: Record<NoInfer<Field>, string>,
  op: Partial<Record<NoInfer<Field>, string>>,
  field: Field,
  kind?: ListKind,
): void {
  if (op[field] === undefined) return;
  item[field] = clean(op[field]) ?? refuse(`${field} cannot be empty${kind ? `; remove the ${kind} instead` : ""}.`);
}

/** The links as they are stored; they are checked once all operations have run. */
export function keepLinks(step: Step, id: string, given: readonly string[] = []): string[] {
  if (given.length > LIMITS.links) refuse(`at most ${LIMITS.links} links.`);
  const links = [...new Set(shortLines(given))];
  step.links.push(...links.map((link) => ({ id, link })));
  return links;
}

/** A function's links are the requirements that it serves. */
export const linksOf = (item: BriefItem): string[] =>
  "links" in item ? item.links : "requirements" in item ? item.requirements : [];

/** Remembers some fields, and tells later which of them have changed, as "text, priority". */
export function watchFields<Item>(item: Item, fields: readonly (keyof Item & string)[]): () => string {
  const before = fields.map((field) => JSON.stringify(item[field]));
  return () => fields.filter((field, i) => JSON.stringify(item[field]) !== before[i]).join(", ");
}
