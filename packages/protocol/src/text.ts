// Small text functions for lines that people read. Lengths are UTF-16 code units.

import { round2 } from "./rounding.js";

/** Every run of white space becomes one blank; blanks at both ends go. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** Cuts a text to at most n units, the last of them an ellipsis. */
export function clip(text: string, n: number): string {
  return text.length > n ? `${text.slice(0, n - 1)}…` : text;
}

/** One line of at most n units. Unlike `clip`, no blank or dot between two pieces is left before the ellipsis. */
export function clipLine(text: string, n: number): string {
  const line = oneLine(text);
  return line.length > n ? `${line.slice(0, n - 1).replace(/[\s·]+$/, "")}…` : line;
}

/** Keeps both ends, such as a file's kind. */
export const clipMiddle = (text: string, n: number): string =>
  text.length > n ? `${text.slice(0, Math.ceil((n - 1) / 2))}…${text.slice(-Math.floor((n - 1) / 2))}` : text;

/** A count with its word: "1 net", "2 nets". */
export function plural(count: number, one: string, many = `${one}s`): string {
  return `${count} ${count === 1 ? one : many}`;
}

/** As Node, git (two ways) and SQLite say it: "ENOSPC: no space left on device, write". */
const DISK_FULL = /no space left on device|out of diskspace|disk quota exceeded|database or disk is full/i;

/** What a failure says, whatever was thrown. */
export function messageOf(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error);
  return DISK_FULL.test(message) ? "The disk is full" : message;
}

/** Why something failed, on one line. */
export const reasonOf = (error: unknown): string => messageOf(error).replace(/\s+/g, " ");

export const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

export const lowerFirst = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1);

/** A piece of a text, or nothing to say. */
export type Piece = string | false | null | undefined;

/** The pieces that say something. */
export const joined = (pieces: readonly Piece[], between: string): string => pieces.filter(Boolean).join(between);

/** A text behind its label; nothing without a text. */
export const labelled = (label: string, text: Piece): string => (text ? `${label}${text}` : "");

/** A list behind its label; nothing for an empty one. */
export const listed = (label: string, entries: readonly string[], between = ", "): string =>
  labelled(label, entries.join(between));

/** " (text)", to follow other words; nothing without a text. */
export const bracketed = (text: Piece): string => (text ? ` (${text})` : "");

/** "R1, R2 and R3". */
export function allOf(names: readonly (string | number)[]): string {
  const texts = names.map(String);
  return joined([texts.slice(0, -1).join(", "), texts.at(-1)], " and ");
}

/** The first entries, and how many more there are: "a, b +3". */
export const firstFew = (entries: readonly string[], most: number, between: string, beforeRest = " "): string =>
  `${entries.slice(0, most).join(between)}${entries.length > most ? `${beforeRest}+${entries.length - most}` : ""}`;

/**
 * Which of a thing's texts holds a query, in any case of letters. It is the number of texts for one whose words lie in
 * several of them ("100nF 0805"), and -1 for one that isn't there.
 */
export function placeOfQuery(query: string, texts: readonly string[]): number {
  const wanted = query.trim().toLowerCase();
  const lower = texts.map((text) => text.toLowerCase());
  const at = lower.findIndex((text) => text.includes(wanted));
  const isSpread = at < 0 && wanted.split(/\s+/).every((word) => lower.some((text) => text.includes(word)));
  return isSpread ? texts.length : at;
}

/** A pattern that matches just this text. */
export const escapeRegExp = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");

/** Matches whole texts, letter case aside: "*" stands for any run of characters, "?" for one. */
export function wildcards(glob: string): RegExp {
  const pieces = glob.split(/\*+/).map((piece) => piece.replace(/[^?]+/g, escapeRegExp).replaceAll("?", "."));
  const last = pieces.length > 1 ? `.*${pieces.pop()}` : "";
  const [first, ...between] = pieces;
  // What lies between two stars is taken where it first comes and never looked for again, which could take for ever.
  const found = between.map((piece, i) => `(?=(.*?${piece}))\\${i + 1}`);
  return new RegExp(`^${first}${found.join("")}${last}$`, "iu");
}

/** A time in a sentence of the hub's. How it is written, only the page of whoever reads it can tell. */
export const timeMark = (at: number): string => new Date(at).toISOString();

/** A sentence of the hub's with its times written out. */
export const withTimes = (text: string, written: (at: number) => string): string =>
  text.replace(/\b\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z/g, (time) => written(Date.parse(time)));

/** What follows the last slash: a file's name, or a net's name without its sheet. */
export const lastPart = (path: string): string => path.slice(path.lastIndexOf("/") + 1);

/** A share of 1 in whole per cent: "45%". */
export const percent = (share: number): string => `${Math.round(share * 100)}%`;

/** A tolerance as a share of 1, with the decimals that it was set with: "±7.5%". */
export const toleranceText = (share: number): string => `±${round2(share * 100)}%`;

/** How many texts such a reader knows before it begins anew: a service reads one design after another. */
const MOST_KNOWN = 50_000;

/** A reader that looks at each text once, for what is asked of the same few names over and over. */
export function onceByText<T>(read: (text: string) => T): (text: string) => T {
  const known = new Map<string, { result: T }>();
  return (text) => {
    let entry = known.get(text);
    if (entry === undefined) {
      if (known.size >= MOST_KNOWN) known.clear();
      entry = { result: read(text) };
      known.set(text, entry);
    }
    return entry.result;
  };
}
