/*
 * Matches the rows of two bills of materials by reference: one only in the later is added, one
 * only in the earlier is removed, and one in both counts as changed only where value, footprint,
 * mpn or dnp differ.
 */
import type { BomRow } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";

type Row = Pick<BomRow, "ref" | "value" | "footprint" | "mpn" | "dnp">;

export interface BomChange {
  ref: string;
  kind: "added" | "changed" | "removed";
  detail: string;
}

/** What became of each reference between two bills of materials, in the references' natural order. */
export function bomDiff(before: readonly Row[], after: readonly Row[]): BomChange[] {
  // Where a reference repeats in `before`, its last row is the one compared.
  const older = new Map(before.map((row) => [row.ref, row]));
  const kept = new Set(after.map((row) => row.ref));
  const whole = (kind: BomChange["kind"], { ref, value, footprint }: Row): BomChange => ({
    ref,
    kind,
    detail: `${value} ${footprint}`.trim(),
  });
  const changes = after.flatMap((row): BomChange[] => {
    const old = older.get(row.ref);
    if (!old) return [whole("added", row)];
    const detail = differences(old, row).join(", ");
    // An empty detail means that no compared field differs, so the row yields no entry.
    return detail ? [{ ref: row.ref, kind: "changed", detail }] : [];
  });
  const removed = before.filter((row) => !kept.has(row.ref)).map((row) => whole("removed", row));
  return [...changes, ...removed].sort((a, b) => naturalOrder(a.ref, b.ref));
}

function differences(old: Row, now: Row): string[] {
  // An mpn that goes from empty to "X1" reads "mpn — → X1".
  const texts = (["value", "footprint", "mpn"] as const)
    .filter((field) => old[field] !== now[field])
    .map((field) => `${field} ${old[field] || "—"} → ${now[field] || "—"}`);
  return old.dnp === now.dnp ? texts : [...texts, now.dnp ? "now DNP" : "now fitted"];
}
