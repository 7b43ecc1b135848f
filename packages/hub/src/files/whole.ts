// Whether one of KiCad's files is there whole: some programs write theirs in place, so that a
// reader may meet half of one.

import { CheckedText, ListFault } from "@gavrovesk/protocol/kicad/lists";
import { openFile } from "./plain.js";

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

/** The same of a board or a sheet: KiCad's end with a bracket on a line of its own, which makes it quick to tell. */
export const isSaved = (data: Buffer): boolean =>
  /\n\)\s*$/.test(data.toString("latin1", Math.max(0, data.length - 8))) || isWholeSexpr(data);

/** The last words of what KiCad exports, by the endings of the files' names. Those of Gerbers are many. */
const ENDS: Readonly<Record<string, string>> = { pdf: "%%EOF", drl: "M30", gbrjob: "}" };
const GERBER_END = "M02*";

/**
 * Whether a file that KiCad exported has its end. On a full disk KiCad leaves a part of it, and most often ends as if
 * that were all (seen in 9.0.2 and 10.0.6).
 */
export async function isWholeExport(path: string): Promise<boolean> {
  const { handle, found } = await openFile(path, Number.POSITIVE_INFINITY);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(16), 0, 16, Math.max(0, found.size - 16));
    const end = ENDS[path.split(".").at(-1)!] ?? GERBER_END;
    return buffer.toString("latin1", 0, bytesRead).trimEnd().endsWith(end);
  } finally {
    await handle.close();
  }
}
