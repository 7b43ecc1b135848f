// The BOM and the placement list as CSV text.

import type { Fab } from "../registry.js";
import type { BomLine, PlacementRow } from "./parts.js";

export function bomCsv(bom: readonly BomLine[], fab: Fab): string {
  const rows = bom.map((line) => {
    const { comment, designators } = line;
    // Two or more joined designators hold a comma, so `cell` quotes them: R1 and R2 give "R1,R2"
    // with quantity 2.
    return { ...line, value: comment, designators: designators.join(","), quantity: String(designators.length) };
  });
  return csv(fab.outputs.bom.columns, rows);
}

export function cplCsv(cpl: readonly PlacementRow[], fab: Fab): string {
  const { columns, layer: sides } = fab.outputs.cpl;
  const rows = cpl.map((row) => {
    const layer = row.layer === "Top" ? sides.top : sides.bottom;
    // Coordinates get four decimals, 1.5 as 1.5000, while the rotation stays short: 90.
    return { ...row, x: row.x.toFixed(4), y: row.y.toFixed(4), layer, rotation: String(row.rotation) };
  });
  return csv(columns, rows);
}

/**
 * `Kind` is inferred from the columns alone, so rows that lack a key that a column may name don't
 * compile.
 */
function csv<Kind extends string>(
  columns: readonly { header: string; value: Kind }[],
  rows: Record<NoInfer<Kind>, string>[],
) {
  const table = [columns.map(({ header }) => header), ...rows.map((row) => columns.map(({ value }) => row[value]))];
  return table.map((cells) => `${cells.map(cell).join(",")}\n`).join("");
}

function cell(value: string): string {
  const text = value.replaceAll("\r", "");
  // Inner quotes are doubled, or they would end the cell early: 5" becomes "5""".
  return /[",\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
