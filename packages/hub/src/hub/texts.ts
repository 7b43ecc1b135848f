// What the hub reads in KiCad's texts while agents and clients wait: in a thread of its own when the text is large.

import { readFile, stat } from "node:fs/promises";
import { parseCst } from "@gavrovesk/kicad/cst";
import { compareTexts, type ItemChange, type TextKind } from "@gavrovesk/protocol/kicad/compare";
import { offThread } from "../offthread.js";
import { messageOf } from "./core.js";

/** A thread takes longer to start than a text of this length takes to read. */
const LARGE = 1 << 20;

/** What changed from one text to another, item by item; null when one of them can't be read. */
export async function itemChanges(kind: TextKind, before: string, after: string): Promise<ItemChange[] | null> {
  const changes =
    before.length + after.length > LARGE
      ? await offThread<ItemChange[] | undefined>(import.meta.url, "compare", [kind, before, after])
      : compareTexts(kind, before, after);
  return changes ?? null;
}

export const compare = compareTexts;

/** Why KiCad could not read a file; null when it could, and when the file is gone. */
export async function fileFault(file: string): Promise<string | null> {
  const found = await stat(file).catch(() => null);
  if (!found?.isFile()) return null;
  return found.size > LARGE ? offThread(import.meta.url, "faultOf", [file]) : faultOf(file);
}

export async function faultOf(file: string): Promise<string | null> {
  const text = await readFile(file, "utf8").catch(() => null);
  if (text === null) return null;
  try {
    parseCst(text);
    return null;
  } catch (error) {
    return messageOf(error);
  }
}
