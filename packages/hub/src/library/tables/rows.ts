// The rows of one library table as they are written. KiCad's own two have 370 rows, and every check of a design reads
// them several times, so the last tables are kept by their texts.

import { atomsOf, type CstList, child, childrenOf, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { KicadSyntaxError } from "@gavrovesk/kicad/errors";
import { remember } from "../../remember.js";

export interface TableRow {
  nickname: string;
  type: string;
  uri: string;
  descr: string;
  isDisabled: boolean;
  /** The whole row. */
  text: string;
}

const KEPT = 20;
const known = new Map<string, readonly TableRow[] | null>();

/** Null for a text that is no table. */
export function tableRows(text: string): readonly TableRow[] | null {
  const kept = known.get(text);
  const rows = kept === undefined ? readRows(text) : kept;
  remember(known, text, rows, KEPT);
  return rows;
}

function readRows(text: string): TableRow[] | null {
  let table: CstList;
  try {
    table = parseCst(text);
  } catch (error) {
    if (error instanceof KicadSyntaxError) return null;
    throw error;
  }
  return childrenOf(table, "lib").map((row) => {
    const value = (name: string) => atomsOf(child(row, name))[0] ?? "";
    return {
      nickname: value("name"),
      type: value("type"),
      uri: value("uri"),
      descr: value("descr"),
      isDisabled: child(row, "disabled") !== undefined,
      text: textOf(text, row),
    };
  });
}
