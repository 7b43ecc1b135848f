// Finds the pages of a datasheet that hold its usual sections, or some words.

import { greatest } from "@gavrovesk/protocol/lists";
import { escapeRegExp } from "@gavrovesk/protocol/text";

export interface DatasheetSection {
  section: string;
  /** From 1. */
  pages: readonly number[];
}

export interface DatasheetHit {
  page: number;
  hits: number;
  /** The lines around the one with the most words. Empty for all but the best few pages. */
  snippet: string;
}

const SECTIONS = {
  "pin configuration and functions":
    /pin (?:configuration|description|assignment|function|out)|pinout|terminal (?:configuration|functions)/i,
  "package and land pattern":
    /(?:recommended|suggested) (?:land|pcb|pad)|land pattern|footprint|package (?:outline|dimensions|drawing|information)|mechanical (?:data|drawing)/i,
  "absolute maximum ratings": /absolute maximum/i,
  "electrical characteristics": /electrical characteristics/i,
  "typical application": /typical application|application (?:circuit|information)|reference design/i,
  "layout guidelines": /layout (?:guidelines|example|recommendations)/i,
  "ordering information": /(?:ordering|orderable) information|part number|marking/i,
};

export function sectionsOf(pageText: readonly string[]): DatasheetSection[] {
  const typed = pageText.map(asTyped);
  return Object.entries(SECTIONS).flatMap(([section, wording]) => {
    const pages = typed.flatMap((text, i) => (wording.test(text) ? i + 1 : []));
    return pages.length > 0 ? { section, pages } : [];
  });
}

/** In small letters; ligatures, blanks, dashes and units as a keyboard has them. */
const asTyped = (text: string): string =>
  text
    .replace(/[\u00a0\u2000-\u200a\u202f\u2126\ufb00-\ufb06]/g, (character) => character.normalize("NFKC"))
    .replace(/[\u2010-\u2015\u2212]/g, "-")
    .replace(/[µμ]/g, "u")
    .toLowerCase();

/**
 * The pages that hold every word, the best first. As `tokens`, for part numbers, words are not found inside longer
 * ones, and none counts that is so short that any page may hold it.
 */
export function findPages(pageText: readonly string[], query: string, tokens = false): DatasheetHit[] {
  const words = asTyped(query)
    .split(/[\s"“”]+/)
    .filter((word) => word.length >= (tokens ? 4 : 1));
  if (words.length === 0) return [];
  const patterns = words.map(
    (word) => new RegExp(tokens ? `(?<![a-z0-9])${escapeRegExp(word)}(?![a-z0-9])` : loose(word), "g"),
  );
  const found = pageText.flatMap((text, i) => {
    const typed = asTyped(text);
    const counts = patterns.map((pattern) => typed.match(pattern)?.length ?? 0);
    return counts.includes(0) ? [] : { page: i + 1, hits: counts.reduce((sum, count) => sum + count) };
  });
  return found
    .sort((a, b) => b.hits - a.hits)
    .map((hit, i) => ({ ...hit, snippet: i < SHOWN ? around(pageText[hit.page - 1]!, patterns) : "" }));
}

const SHOWN = 5;

/** "3.3V" is "3.3 V", too. A single letter or digit counts alone only. */
function loose(word: string): string {
  if (/^[a-z]$/.test(word)) return `(?<![a-z])${word}(?![a-z])`;
  if (/^\d$/.test(word)) return `(?<![\\d.])${word}(?!\\.?\\d)`;
  return escapeRegExp(word).replace(/(?<=\d)(?=[a-zω°%])/g, " *");
}

function around(text: string, patterns: readonly RegExp[]): string {
  const lines = text.split("\n");
  const wordsIn = (line: string) => patterns.filter((pattern) => asTyped(line).search(pattern) >= 0).length;
  const at = greatest(lines.keys(), (i) => wordsIn(lines[i]!)) ?? 0;
  return lines
    .slice(Math.max(0, at - 2), at + 4)
    .map((line) => line.trimEnd())
    .filter(Boolean)
    .join("\n");
}
