// The bill of materials as KiCad exports it, one row for each reference.

import { join } from "node:path";
import { DISTRIBUTORS, distributorPart, makerOf, mpnOf } from "@gavrovesk/protocol/fabs";
import type { BomRow } from "@gavrovesk/protocol/kicad/reports";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import { exportText } from "./export.js";
import type { Kicad } from "./register.js";

export type { BomRow };

/** KiCad's own variables; DNP is "do not populate". "*" stands for all other fields, by their names. */
// biome-ignore lint/suspicious/noTemplateCurlyInString: KiCad's own variables
const BOM_FIELDS = ["Reference", "Value", "Footprint", "${DNP}", "${SYMBOL_NAME}", "*"];

/** The rows in KiCad's order; fails with a sentence when KiCad writes none. */
export async function exportBom(kicad: Kicad, root: string, sch: string): Promise<BomRow[]> {
  const [names = [], ...rows] = await exported(kicad, root, sch);
  // KiCad gives the text of a field "DNP" for its variable, such as "No".
  const fitted = names.includes("DNP")
    ? new Set((await exported(kicad, root, sch, "--exclude-dnp")).map(([ref]) => ref))
    : null;
  return rows.map(([ref = "", value = "", footprint = "", variable = "", symbol = "", ...cells]) => {
    const fields = new Map(cells.map((cell, i) => [names[i + BOM_FIELDS.length - 1] ?? "", cell]));
    const suppliers = Object.fromEntries(
      DISTRIBUTORS.flatMap(({ id }) => {
        const number = distributorPart(fields, id);
        return number === "" ? [] : [[id, number]];
      }),
    );
    const { dnp = false } = unfittedBy(fitted ? !fitted.has(ref) : variable !== "", value, fields);
    return { ref, value, footprint, symbol, mpn: mpnOf(fields), manufacturer: makerOf(fields), dnp, suppliers };
  });
}

/** The names of the columns, and the rows. */
async function exported(kicad: Kicad, root: string, sch: string, ...more: string[]): Promise<string[][]> {
  const args = ["sch", "export", "bom", ...more];
  args.push("--fields", BOM_FIELDS.join(","), "--labels", BOM_FIELDS.join(","));
  args.push("--group-by", "", "--ref-range-delimiter", "");
  const text = await exportText({ kicad, what: "BOM export", prefix: "gavrovesk-bom-", args, file: join(root, sch) });
  // KiCad says nothing of a full disk
  if (!text.endsWith("\n")) throw new Error("BOM export failed: it lacks its end, as on a full disk.");
  return parseCsv(text);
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
