// Whether one of KiCad's files is there whole: some programs write theirs in place, so that a reader may meet half of one.

import { CheckedText, ListFault } from "@gavrovesk/protocol/kicad/lists";

/** Whether a text, or its UTF-8 bytes, is exactly one whole list with nothing but blanks around it. */
export function isWholeSexpr(text: string | Buffer): boolean {
  try {
    // Brackets and quotes are the same in Latin-1, which is read the fastest.
    new CheckedText(typeof text === "string" ? text : text.toString("latin1"));
    return true;
  } catch (error) {
    if (error instanceof ListFault) return false;
    throw error;
  }
}
