// Finds the pages of a datasheet that hold its usual sections, or some words.

import { escapeRegExp } from "@gavrovesk/protocol/text";

export interface DatasheetSection {
  section: string;
  /** From 1. */
  pages: readonly number[];
}

export interface DatasheetHit {
  page: number;
  hits: number;
  /** The lines around the first word. */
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
  return Object.entries(SECTIONS).flatMap(([section, wording]) => {
    const pages = pageText.flatMap((text, i) => (wording.test(text) ? i + 1 : [])).slice(0, 8);
    return pages.length > 0 ? { section, pages } : [];
  });
}

/**
 * The pages that hold every word, the best first. As `tokens`, for part numbers, words are not found inside longer
 * ones, and none counts that is so short that any page may hold it.
 */
export function findPages(pageText: readonly string[], query: string, limit = 5, tokens = false): DatasheetHit[] {
  const words = query
    .toLowerCase()
    .split(/\s+/)
    .filter((word) => word.length >= (tokens ? 4 : 2));
  if (words.length === 0) return [];
  const patterns = words
    .map(escapeRegExp)
    .map((word) => new RegExp(tokens ? `(?<![a-z0-9])${word}(?![a-z0-9])` : word, "g"));
  const found = pageText.flatMap((text, i) => {
    const lower = text.toLowerCase();
    const counts = patterns.map((pattern) => lower.match(pattern)?.length ?? 0);
    return counts.includes(0) ? [] : { page: i + 1, hits: counts.reduce((sum, count) => sum + count) };
  });
  return found
    .sort((a, b) => b.hits - a.hits)
    .slice(0, limit)
    .map((hit) => ({ ...hit, snippet: around(pageText[hit.page - 1]!, words[0]!) }));
}

function around(text: string, word: string): string {
  const lines = text.split("\n");
  const at = lines.findIndex((line) => line.toLowerCase().includes(word));
  return lines
    .slice(Math.max(0, at - 2), at + 4)
    .map((line) => line.trimEnd())
    .filter(Boolean)
    .join("\n");
}
