// The bill of materials as KiCad exports it, one row for each reference.

import { join } from "node:path";
import { DISTRIBUTORS } from "@gavrovesk/protocol/fabs";
import type { BomRow } from "@gavrovesk/protocol/kicad/reports";
import { exportText } from "./export.js";
import type { Kicad } from "./register.js";

export type { BomRow };

const BASE_FIELDS = [
  "Reference",
  "Value",
  "Footprint",
  "MPN",
  "Manufacturer Part Number",
  "Manufacturer",
  // biome-ignore lint/suspicious/noTemplateCurlyInString: KiCad's own variable, "do not populate"
  "${DNP}",
];
const BOM_FIELDS = [...BASE_FIELDS, ...DISTRIBUTORS.flatMap(({ fields }) => fields)];

/** The rows in KiCad's order; fails with a sentence when KiCad writes none. */
export async function exportBom(kicad: Kicad, root: string, sch: string): Promise<BomRow[]> {
  const args = ["sch", "export", "bom"];
  args.push("--fields", BOM_FIELDS.join(","), "--labels", BOM_FIELDS.map((_, i) => `f${i}`).join(","));
  args.push("--group-by", "", "--ref-range-delimiter", "");
  const text = await exportText({ kicad, what: "BOM export", prefix: "gavrovesk-bom-", args, file: join(root, sch) });
  // KiCad says nothing of a full disk
  if (!text.endsWith("\n")) throw new Error("BOM export failed: it lacks its end, as on a full disk.");
  return parseCsv(text).slice(1).map(bomRow);
}

function bomRow(cells: string[]): BomRow {
  const [ref = "", value = "", footprint = "", mpn = "", otherMpn = "", manufacturer = "", dnp = ""] = cells;
  const suppliers: Record<string, string> = {};
  let column = BASE_FIELDS.length;
  for (const { id, fields } of DISTRIBUTORS) {
    const number = cells.slice(column, column + fields.length).find((cell) => cell !== "" && cell !== "~");
    if (number !== undefined) suppliers[id] = number;
    column += fields.length;
  }
  return { ref, value, footprint, mpn: mpn || otherMpn, manufacturer, dnp: dnp !== "", suppliers };
}

/** Reads the CSV files that kicad-cli writes; rows without any text vanish. */
export function parseCsv(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let field = "";
  let quoted = false;
  const endField = () => {
    row.push(field);
    field = "";
  };
  const endRow = () => {
    endField();
    if (row.some((cell) => cell !== "")) rows.push(row);
    row = [];
  };
  for (let i = 0; i < text.length; i++) {
    const c = text[i]!;
    if (quoted) {
      if (c !== '"') field += c;
      else if (text[i + 1] === '"') field += text[i++];
      else quoted = false;
    } else if (c === '"') quoted = true;
    else if (c === ",") endField();
    else if (c === "\n" || c === "\r")
      endRow(); // the second half of CR LF ends an empty row, which vanishes
    else field += c;
  }
  endRow();
  return rows;
}
