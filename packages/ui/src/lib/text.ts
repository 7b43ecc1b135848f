// Short texts that many views share. `plural` is the protocol's.

import type { FileChange } from "@gavrovesk/protocol/events";
import { type DraftBlock, type ReloadOutcome, readReload } from "@gavrovesk/protocol/recorded";
import { capitalize } from "@gavrovesk/protocol/text";
import type { Refusal } from "@gavrovesk/protocol/wire/documents";
import { dayText, onClock, timeNow, timeOfDay } from "./time.js";

export { messageOf as errorText } from "@gavrovesk/protocol/text";

export const GIT_STATUS_WORDS: Readonly<Record<FileChange["status"], string>> = {
  A: "Added",
  M: "Modified",
  D: "Deleted",
};

/** Asks before a download. The hub calls its size "about 60 MB". */
export const installLabel = (program: string, size: string): string =>
  `Install ${program} · ${size.replace(/^about\s+/i, "")}`;

/** Why an edit of a document was refused. */
export const refusalText = (...refusals: readonly Refusal[]): string =>
  refusals.map(({ text }) => capitalize(text)).join(" ");

/** The short age of something in the log: "now", "5m", "3h", "2d", and from a week on the date. */
export function relativeTime(done: number, now = timeNow()): string {
  const at = onClock(done);
  const seconds = (now - at) / 1000;
  if (seconds < 45) return "now";
  if (seconds < 3600) return `${Math.round(seconds / 60)}m`;
  if (seconds < 86_400) return `${Math.round(seconds / 3600)}h`;
  if (seconds < 604_800) return `${Math.round(seconds / 86_400)}d`;
  return dayText(at, now);
}

/** The time of day, after the date unless that is today. */
export function dateTimeText(at: number, seconds = false): string {
  const date = new Date(at);
  const time = seconds ? date.toLocaleTimeString() : timeOfDay(date);
  if (date.toDateString() === new Date(timeNow()).toDateString()) return time;
  return `${date.toLocaleDateString(undefined, { dateStyle: "medium" })} ${time}`;
}

export { capitalize };

/** A symbol's or a footprint's name without its library. */
export const libName = (id: string | null | undefined): string => id?.split(":").at(-1) ?? "";

/** The words of a typed list, each once. */
export const splitLinks = (text: string): string[] => [...new Set(text.split(/[\s,;]+/).filter(Boolean))];

export function svgDataUrl(svg: string): string {
  const bytes = Array.from(new TextEncoder().encode(svg), (byte) => String.fromCharCode(byte));
  return `data:image/svg+xml;base64,${btoa(bytes.join(""))}`;
}

// What became of a change in KiCad's board editor, and why staged changes were not applied

const RELOAD_NOTES: Record<ReloadOutcome, string | null> = {
  shown: null,
  "saved-over": "KiCad saved over",
  "not-shown": "KiCad not reloaded",
};

/**
 * For a step in the chat; null when there is nothing to warn of.
 * @param reopened KiCad has closed the board since, and reads the file when it opens it again
 */
export function reloadNote(sentence: string | null | undefined, reopened = false): string | null {
  const reload = sentence?.trim() ? readReload(sentence) : null;
  return reload && !(reopened && reload === "not-shown") ? RELOAD_NOTES[reload] : null;
}

/** For the toast of an approval or a restore. */
export const RELOAD_LABELS: Record<ReloadOutcome, string | null> = {
  shown: null,
  "saved-over": "KiCad overwrote change",
  "not-shown": "Not reloaded in KiCad · Revert before saving",
};

export const BLOCK_LABELS: Record<DraftBlock, string> = {
  unsaved: "Unsaved board in KiCad",
  changed: "Changed since review",
  unreviewed: "Changed meanwhile",
  conflict: "Conflict",
};

/** The lines that apply, for a tooltip. */
export const linesOf = (...lines: (string | false | 0 | null | undefined)[]): string =>
  lines.filter(Boolean).join("\n");
