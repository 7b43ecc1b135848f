// The fields of a placed part that repeat its value. Many designs print one of them on the sheet in place of the value,
// which is then a maker's number: with another value they would go on showing the old one.

import { isSourcingField } from "@gavrovesk/protocol/fabs";
import { followingText, isNamed } from "@gavrovesk/protocol/partvalue";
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

/** As "TL072CD" is, and neither "Bass" nor "4017". */
const PART_NAME = /^(?=.*[a-z])(?=.*\d).{5,}$/i;

/** Fields of a symbol, footprint or model, which the part keeps with another value. */
const OF_DRAWINGS = /lib|symbol|footprint|package|model|^(?:sim|spice)[._]/i;

/** What such fields say once the part has a new value. */
export function valueTexts(sym: CstList, value: string): ValueText[] {
  const own = properties(sym);
  const shown = new Set(shownFields(sym).map(({ field }) => fieldName(field)));
  const isOtherPart =
    !isNamed(own.get("Reference") ?? "", own.get("Footprint")) &&
    [own.get("Value") ?? "", value].every((name) => PART_NAME.test(name));
  return [...own].flatMap(([name, from]) => {
    if (OTHERS.has(name) || isSourcingField(name)) return [];
    const to = followingText(from, own.get("Value") ?? "", value, own.get("Reference"));
    // Of what isn't shown, only an amount with its unit or prefix is surely the value, or the part's name: not a count
    // of pins, or a library's name.
    const isSure =
      shown.has(name) || (to && (/^\d.*[^\d.,]/.test(from.trim()) || (isOtherPart && !OF_DRAWINGS.test(name))));
    return to === undefined || !isSure ? [] : [{ name, from, to }];
  });
}
