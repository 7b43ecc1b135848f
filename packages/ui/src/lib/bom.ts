// A bill of materials as people read it: equal parts on one line, and what changed between two.

import type { BomRow } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";

/** What an agent is asked for parts that nobody could buy. */
export const FIND_MPNS = { label: "Find MPNs", text: "Find manufacturer part numbers for the selected parts" };

/** The same for parts that have an MPN, where the fab buys by a distributor's number. */
export const FIND_NUMBERS = {
  label: "Find order numbers",
  text: "Find the distributor part numbers by which the profile’s fab buys the selected parts",
};

type Row = Pick<BomRow, "ref" | "value" | "footprint" | "mpn" | "dnp">;

export type BomLine = Omit<Row, "ref"> & { refs: string[] };

export interface BomChange {
  kind: "added" | "changed" | "removed";
  ref: string;
  detail: string;
}

/** The lines stand in the order of their first references. */
export function groupBom(rows: readonly Row[]): BomLine[] {
  const lines = new Map<string, BomLine>();
  for (const { ref, value, footprint, mpn, dnp } of rows.toSorted((a, b) => naturalOrder(a.ref, b.ref))) {
    const key = JSON.stringify([value, footprint, mpn, dnp]);
    if (!lines.get(key)?.refs.push(ref)) lines.set(key, { refs: [ref], value, footprint, mpn, dnp });
  }
  return [...lines.values()];
}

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
