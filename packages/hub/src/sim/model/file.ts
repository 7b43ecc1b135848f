// sim.json as a file: reading it, writing it, and what differs between two of its revisions.

import { isDeepStrictEqual } from "node:util";
import { NEWER_FORMAT, NOT_JSON } from "@gavrovesk/protocol/brief";
import type { DocChange } from "@gavrovesk/protocol/events";
import { recordOf } from "@gavrovesk/protocol/json";
import { PREFIX, SETUP_KINDS, type Setup, type SetupKind, type SimDocument } from "@gavrovesk/protocol/sim/document";
import { byIdNumber, counterAbove, dottedIssueText, PLAINLY } from "../../docstore/format.js";
import type { Invalid } from "../../docstore/types.js";
import { benchSchema, fileSchema, rfSchema, thermalSchema } from "./schema.js";

/**
 * Each call builds a new object with lists of its own, since the functions here sort and fill a
 * document in place. A counter holds the number that the next setup added takes.
 */
export const emptySim = (): SimDocument => ({
  rev: 0,
  next: { SB: 1, RF: 1, TH: 1 },
  benches: [],
  rf: [],
  thermal: [],
});

/** The document's own list. */
export const setupsOf = (doc: SimDocument, kind: SetupKind): Setup[] => (kind === "bench" ? doc.benches : doc[kind]);

export function parseSim(text: string): { ok: true; doc: SimDocument } | ({ ok: false } & Invalid) {
  const refused = (error: string) => ({ ok: false as const, error, line: null });
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return refused(NOT_JSON);
  }
  const { format } = recordOf(value);
  // Asked before the schema is, so that a file of format 3 is refused as newer and not for a fault
  // in its shape.
  if (typeof format === "number" && format > 2) return refused(NEWER_FORMAT);
  const read = fileSchema.safeParse(value, PLAINLY);
  if (!read.success) return refused(dottedIssueText(read.error.issues[0]!, value, "file"));

  // The format is dropped here, because serializeSim chooses it again from what the document
  // holds.
  const { format: _format, ...doc } = read.data;
  for (const kind of SETUP_KINDS) {
    const items = setupsOf(doc, kind);
    // An item is a repeat when the first item with its id stands before it: in SB-1, SB-2, SB-1
    // the third finds index 0, below its own 2.
    const twice = items.find(({ id }, i) => items.findIndex((other) => other.id === id) < i);
    if (twice) return refused(`${twice.id} appears twice`);
    // Adding a setup takes its id straight from this counter and looks for no clash, so the items
    // have a say in it beside the stored number.
    doc.next[PREFIX[kind]] = counterAbove(doc.next[PREFIX[kind]], items);
  }
  sortSim(doc);
  return { ok: true, doc };
}

/** Format 1, which knows benches only, for as long as the document has never held anything else. */
export function serializeSim({ rev, next: { SB, RF, TH }, ...doc }: SimDocument): string {
  const benches = written(doc.benches, benchSchema.shape);
  const rf = written(doc.rf, rfSchema.shape);
  const thermal = written(doc.thermal, thermalSchema.shape);
  // The counters matter as much as the lists. Once RF-1 was added and removed, the list is empty
  // but RF stands at 2, so format 2 keeps the number from being given out again.
  const file =
    rf.length === 0 && thermal.length === 0 && RF === 1 && TH === 1
      ? { format: 1, rev, next: { SB }, benches }
      : { format: 2, rev, next: { SB, RF, TH }, benches, rf, thermal };
  return `${JSON.stringify(file, null, 2)}\n`;
}

export function diffSim(before: SimDocument, after: SimDocument): DocChange[] {
  return SETUP_KINDS.flatMap((kind) => {
    const change = (op: DocChange["op"], { id, name }: Setup): DocChange => ({ kind, id, op, label: name });
    const earlier = new Map(setupsOf(before, kind).map((item) => [item.id, item]));
    const changes = setupsOf(after, kind).flatMap((item) => {
      const old = earlier.get(item.id);
      // Whatever is matched leaves the map, so what remains after the pass is what `after` no
      // longer has.
      earlier.delete(item.id);
      return old && sameContent(old, item) ? [] : [change(old ? "changed" : "added", item)];
    });
    return [...changes, ...[...earlier.values()].map((item) => change("removed", item))];
  });
}

export function sortSim(doc: SimDocument): void {
  for (const kind of SETUP_KINDS) setupsOf(doc, kind).sort(byIdNumber);
}

/**
 * Who wrote an item, when and at which revision does not count as a difference.
 */
export const sameContent = (a: Setup, b: Setup): boolean => isDeepStrictEqual(contentOf(a), contentOf(b));

export const contentOf = <Item extends Setup>({ id: _id, rev: _rev, at: _at, by: _by, ...content }: Item) => content;

/** By number, each with its fields in the order of its shape. */
const written = (items: readonly Setup[], shape: object) =>
  items
    .toSorted(byIdNumber)
    .map((item) => Object.fromEntries(Object.keys(shape).map((key) => [key, Reflect.get(item, key)])));
