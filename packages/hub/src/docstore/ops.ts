// What the operations on the project's documents share: how one is refused, how its values are taken, and when it
// conflicts with somebody else's change.

import type { Author, DocChange } from "@gavrovesk/protocol/events";
import type { DocConflict } from "@gavrovesk/protocol/wire/documents";
import type { DocItem } from "./types.js";

/** An operation is refused. */
export class OpError extends Error {
  override name = "OpError";
  readonly more: readonly string[];

  constructor(reason: string, ...more: string[]) {
    super(reason);
    this.more = more;
  }
}

export function refuse(reason: string): never {
  throw new OpError(reason);
}

export interface Touched {
  id: string;
  /** Before the operation ran. */
  existed: boolean;
}

export function checkLengths<Op>(op: Op, limits: { [Field in keyof Op]?: number }): void {
  for (const [field, limit] of Object.entries(limits) as [keyof Op & string, number][]) {
    const value = op[field];
    if (typeof value === "string" && value.length > limit) refuse(`${field} is longer than ${limit} characters.`);
  }
}

/** Trimmed; null when nothing is left. */
export const clean = (text: string | null | undefined): string | null => text?.trim() || null;

/** Trimmed, without the empty ones. */
export const shortLines = (lines: readonly string[] | null | undefined): string[] =>
  (lines ?? []).map((line) => line.trim()).filter((line) => line !== "");

/** Sets those of the fields that the operation gives. */
export function setGiven<Item, Field extends keyof Item>(
  item: Item,
  op: Partial<Pick<Item, Field>>,
  ...fields: Field[]
): void {
  for (const field of fields) if (op[field] !== undefined) item[field] = op[field];
}

/** The same for texts that may be null, cleaned. */
export function setCleaned<Field extends string>(
  item: Record<NoInfer<Field>, string | null>,
  op: Partial<Record<NoInfer<Field>, string | null>>,
  ...fields: Field[]
): void {
  for (const field of fields) if (op[field] !== undefined) item[field] = clean(op[field]);
}

/**
 * Only an item that an operation named can conflict, and only once a revision has stamped it. `current` is the item
 * before the change; `bases` holds the items named, each with the revision that the person's screen showed.
 */
export function conflictOf<Item extends DocItem>(
  current: Item | undefined,
  { kind, id, op }: DocChange,
  bases: ReadonlyMap<string, number | undefined>,
  { by: sender, seen }: { by: Author; seen?: ReadonlyMap<string, number> | undefined },
): DocConflict<Item> | null {
  if (op === "added" || !bases.has(id) || !current || current.rev === 0) return null;
  const { by, rev } = current;
  const stale =
    sender.kind === "agent"
      ? !(by.kind === "agent" && by.threadId === sender.threadId) && (seen?.get(id) ?? -1) < rev
      : (bases.get(id) ?? rev) < rev;
  return stale ? { kind, id, current, by, rev } : null;
}
