// The fields of a placed part that repeat its value. Many designs print one of them on the sheet in place of the value,
// which is then a maker's number: with another value they would go on showing the old one.

import { isSourcingField } from "@gavrovesk/protocol/fabs";
import { followingText } from "@gavrovesk/protocol/partvalue";
import type { CstList } from "./cst.js";
import { fieldName, properties } from "./schematic.js";
import { shownFields } from "./sheettexts.js";

export interface ValueText {
  name: string;
  from: string;
  /** Null where it can't be told, and the sheet goes on showing the old text. */
  to: string | null;
}

const OTHERS = new Set(["Reference", "Value", "Footprint", "Datasheet"]);

/** What such fields say once the part has a new value. */
export function valueTexts(sym: CstList, value: string): ValueText[] {
  const own = properties(sym);
  const shown = new Set(shownFields(sym).map(({ field }) => fieldName(field)));
  return [...own].flatMap(([name, from]) => {
    if (OTHERS.has(name) || isSourcingField(name)) return [];
    const to = followingText(from, own.get("Value") ?? "", value, own.get("Reference"));
    // Of what isn't shown, only an amount with its unit or prefix is surely the value: not a count
    // of pins, or a library's name.
    const isSure = shown.has(name) || (to && /^\d.*[^\d.,]/.test(from.trim()));
    return to === undefined || !isSure ? [] : [{ name, from, to }];
  });
}
