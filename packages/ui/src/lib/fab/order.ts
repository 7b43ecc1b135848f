// The words for order files: which parts they leave off, where a rotation came from, and what is still to do.

import type { OrderFilesResult } from "@gavrovesk/protocol/wire/fab";

export const LEAVE_OFF_WORDS: ReadonlyMap<string, string> = new Map([
  ["on the leave-off list", "Leave-off"],
  ["DNP", "DNP"],
  ["excluded from BOM and placement", "Excluded"],
  ["excluded from the BOM", "No BOM"],
  ["excluded from placement files", "No placement"],
  ["board only", "Board only"],
  ["on no board copy", "Not on copy"],
]);

export const leaveOffWord = (why: string): string =>
  LEAVE_OFF_WORDS.get(why) ?? why.replace(/^no (.+?)(?: number)?$/, "No $1");

/** In the order in which the reasons are first met. */
export function leftOffByReason(leftOff: OrderFilesResult["leftOff"]): [why: string, refs: string[]][] {
  const reasons = new Map<string, string[]>();
  for (const { ref, why } of leftOff) if (!reasons.get(why)?.push(ref)) reasons.set(why, [ref]);
  return [...reasons];
}

export function rotationSourceWord(from: string): string {
  if (from.startsWith(".gavrovesk")) return "Project";
  if (from.includes(" table (KiCad ")) return "Plugin";
  return from.startsWith("asked") ? "Asked" : "Part field";
}

/** The hub's sentences also tell agents which tool to call. */
export const dropToolNames = (text: string): string => text.replace(/, or [a-z]+(?:_[a-z]+)+/g, "");
