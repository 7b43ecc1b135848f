// What the project's documents (the Brief, the layout plan, the simulation setups) answer alike.

import type { Author, DocChange } from "../events.js";

/** Who last changed an item, in which revision, and when. */
export interface ItemMeta {
  rev: number;
  at: number;
  by: Author;
}

/** A change to an item that somebody else changed since its sender read it. */
export interface DocConflict<Item = unknown> {
  kind: string;
  id: string;
  /** The item as the document holds it now, with its author and revision beside it. */
  current: Item;
  by: Author;
  rev: number;
}

/**
 * Why an operation was refused. An agent sends many at once and is told which one it is by what stands before the text,
 * such as "ops[2] (step RS-2): ". The person has sent only one.
 */
export interface Refusal {
  where?: string;
  text: string;
}

export const refusalToAgent = ({ where = "", text }: Refusal): string => where + text;

export type DocEditResult<Item = unknown> =
  | {
      ok: true;
      /** The revision saved, or the current one when nothing changed. */
      rev: number;
      /** For each operation, the item that it touched. */
      ids: (string | null)[];
      changes: DocChange[];
      warnings: string[];
      notes: string[];
    }
  | { ok: false; errors: Refusal[]; conflicts: DocConflict<Item>[] };

export interface Skipped {
  id: string;
  why: string;
}

export interface TurnUndone {
  rev: number;
  /** Items put back. */
  reverted: string[];
  skipped: Skipped[];
}

export interface TurnAccepted {
  rev: number;
  accepted: string[];
  skipped: string[];
}
