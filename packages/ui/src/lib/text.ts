// Short texts that many views share. `plural` is the protocol's.

import type { FileChange } from "@gavrovesk/protocol/events";
import { capitalize, lastPart } from "@gavrovesk/protocol/text";

export { messageOf as errorText } from "@gavrovesk/protocol/text";

export const GIT_STATUS_WORDS: Readonly<Record<FileChange["status"], string>> = {
  A: "Added",
  M: "Modified",
  D: "Deleted",
};

/** A short age: "now", "5m", "3h", "2d", and from a week on the date. Times are in milliseconds. */
export function relativeTime(at: number, now = Date.now()): string {
  const seconds = (now - at) / 1000;
  if (seconds < 45) return "now";
  if (seconds < 3600) return `${Math.round(seconds / 60)}m`;
  if (seconds < 86_400) return `${Math.round(seconds / 3600)}h`;
  if (seconds < 604_800) return `${Math.round(seconds / 86_400)}d`;
  return new Date(at).toLocaleDateString(undefined, { month: "short", day: "numeric" });
}

/** The time of day, after the date unless that is today. */
export function dateTimeText(at: number, seconds = true): string {
  const date = new Date(at);
  const time = date.toLocaleTimeString(undefined, {
    hour: "numeric",
    minute: "2-digit",
    ...(seconds && { second: "2-digit" }),
  });
  if (date.toDateString() === new Date().toDateString()) return time;
  return `${date.toLocaleDateString(undefined, { dateStyle: "medium" })} ${time}`;
}

export { capitalize };

export const sheetLabel = (path: string): string => lastPart(path).replace(/\.kicad_sch$/, "");

/** A symbol's or a footprint's name without its library. */
export const libName = (id: string | null | undefined): string => id?.split(":").at(-1) ?? "";

/** The words of a typed list, each once. */
export const splitLinks = (text: string): string[] => [...new Set(text.split(/[\s,;]+/).filter(Boolean))];

export function svgDataUrl(svg: string): string {
  const bytes = Array.from(new TextEncoder().encode(svg), (byte) => String.fromCharCode(byte));
  return `data:image/svg+xml;base64,${btoa(bytes.join(""))}`;
}

// The hub tells in a sentence what happened in KiCad's board editor, or why changes were not approved.

const RELOADED = "Reloaded in the KiCad board editor";
const SAVED_OVER = /saved its (?:own )?board\b.*over this change/s;

/** For a step in the chat; null when there is nothing to warn of. */
export function kicadReloadNote(message: string): { label: string; detail: string } | null {
  if (message.trim() === "" || message.startsWith(RELOADED)) return null;
  return { label: SAVED_OVER.test(message) ? "KiCad saved over" : "KiCad not reloaded", detail: message };
}

/** For the toast of an approval or a restore. */
export function reloadLabel(message: string): string | null {
  if (message.startsWith(RELOADED)) return null;
  return SAVED_OVER.test(message) ? "KiCad overwrote change" : "Not reloaded in KiCad · Revert before saving";
}

export function draftConflictLabel(message: string) {
  if (/unsaved changes/i.test(message)) return "Unsaved board in KiCad";
  return /review them again/i.test(message) ? "Changed since review" : "Conflict";
}

/** The lines that apply, for a tooltip. */
export const linesOf = (...lines: (string | false | 0 | null | undefined)[]): string =>
  lines.filter(Boolean).join("\n");
