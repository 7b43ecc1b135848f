// A bill of materials as people read it: equal parts on one line, and what changed between two.

import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { BomRow } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { isNamed, readsAlike, varies } from "@gavrovesk/protocol/partvalue";
import { firstFew } from "@gavrovesk/protocol/text";
import { libName } from "./text.js";

/** What an agent is asked for parts that nobody could buy. */
export const FIND_MPNS = { label: "Find MPNs", text: "Find manufacturer part numbers for the selected parts" };

/** The same for parts that have an MPN, where the fab buys by a distributor's number. */
export const FIND_NUMBERS = {
  label: "Find order numbers",
  text: "Find the distributor part numbers by which the profile’s fab buys the selected parts",
};

/** What it is for a part not to be sourced. */
export const NOT_SOURCED = "Without a part number; once a fab is chosen, without the one by which it buys";

type Row = Pick<BomRow, "ref" | "value" | "footprint" | "symbol" | "mpn" | "dnp">;

type BoughtRow = Row & Pick<BomRow, "suppliers">;

export type BomLine = Omit<BoughtRow, "ref"> & { refs: string[] };

export interface BomChange {
  kind: "added" | "changed" | "removed";
  ref: string;
  detail: string;
}

export function groupBom(rows: readonly BoughtRow[]): BomLine[] {
  return byPart(rows, ({ suppliers }) => suppliers).map((parts) => {
    const { footprint, mpn, dnp, suppliers } = parts[0]!;
    return { refs: parts.map(({ ref }) => ref), value: valuesOf(parts), footprint, mpn, dnp, suppliers };
  });
}

/**
 * The rows of each line, as the fab buys them, in the order of their first references. `numbers` gives the further
 * numbers that like parts share.
 */
export function byPart<Of extends Row>(rows: readonly Of[], numbers: (row: Of) => object = () => ({})): Of[][] {
  const lines = new Map<string, Of[][]>();
  const all: Of[][] = [];
  for (const row of rows.toSorted((a, b) => naturalOrder(a.ref, b.ref))) {
    const { footprint, mpn, dnp } = row;
    const others = numbers(row);
    const isNumbered = mpn !== "" || Object.keys(others).length > 0;
    const kind = isNumbered ? "" : kindOf(row);
    const key = JSON.stringify([footprint, mpn, dnp, others, kind]);
    const alike = lines.get(key) ?? [];
    lines.set(key, alike);
    const line = alike.find(([first]) => first!.value === row.value || (isNumbered && isOnePart(first!, row)));
    if (line) line.push(row);
    else {
      alike.push([row]);
      all.push(alike.at(-1)!);
    }
  }
  return all;
}

/** What tells a thermistor of 10k from a resistor, as long as it has no number: its reference, or R9's symbol. */
export const kindOf = ({ ref, symbol = "" }: Pick<Row, "ref" | "symbol">): string =>
  varies(symbol) ? "varies" : prefixOf(ref);

/**
 * Whether two parts of one number are drawn as one, too: "100n" and "0.1uF", or terminal blocks
 * that are called TC1 and TC2.
 */
const isOnePart = (a: Row, b: Row) =>
  [a, b].every(({ ref, footprint }) => isNamed(ref, footprint)) || readsAlike(a.value, b.value);

export const valuesOf = (parts: readonly Pick<Row, "value">[]): string =>
  unique(parts.map(({ value }) => value)).join(", ");

/** How a line is called where the agent is told of it. */
export const bomLineLabel = ({ refs, value, footprint }: Pick<BomLine, "refs" | "value" | "footprint">): string =>
  `${firstFew(refs, 4, ", ")} (${value}, ${libName(footprint)})`;

export function bomDiff(before: readonly Row[], after: readonly Row[]): BomChange[] {
  const older = new Map(before.map((row) => [row.ref, row]));
  const newer = new Map(after.map((row) => [row.ref, row]));
  const whole = (kind: BomChange["kind"], { ref, value, footprint }: Row) => ({
    kind,
    ref,
    detail: `${value} ${footprint}`.trim(),
  });
  const changes: BomChange[] = [];
  for (const [ref, row] of newer) {
    const old = older.get(ref);
    const detail = old && differences(old, row);
    if (!old) changes.push(whole("added", row));
    else if (detail) changes.push({ kind: "changed", ref, detail });
  }
  for (const [ref, row] of older) if (!newer.has(ref)) changes.push(whole("removed", row));
  return changes.sort((a, b) => naturalOrder(a.ref, b.ref));
}

function differences(old: Row, now: Row): string {
  const texts = (["value", "footprint", "mpn"] as const)
    .filter((field) => old[field] !== now[field])
    .map((field) => `${field} ${old[field] || "—"} → ${now[field] || "—"}`);
  if (old.dnp !== now.dnp) texts.push(now.dnp ? "now DNP" : "now fitted");
  return texts.join(", ");
}
