/**
 * A plain reader of KiCad's bracketed texts for code that only looks: quoted and bare tokens read the same, and a text
 * that is not well-formed reads as absent. Code that edits files uses the tree of `@gavrovesk/kicad/cst` instead.
 */

import { byteMap } from "./bytes.js";

/** One bracketed list. */
export interface SexprList {
  /** The first token; empty when the list begins with a quoted string or another list. */
  readonly name: string;
  /** What follows the name: texts without quotes and escapes, and lists. */
  readonly items: readonly SexprItem[];
  /** The byte offset of the opening bracket. */
  readonly start: number;
  /** The byte offset one past the closing bracket. */
  readonly end: number;
}

export type SexprItem = string | SexprList;

/** The one list that a text holds, or nothing when the text is not exactly one well-formed list. */
export function parseSexpr(text: string): SexprList | undefined {
  type Open = { name: string; items: SexprItem[]; start: number; end: number };
  const map = byteMap(text);
  const stack: Open[] = [];
  let top: Open | undefined;
  let root: Open | undefined;
  const length = text.length;
  let i = 0;
  while (i < length) {
    const code = text.charCodeAt(i);
    if (code <= 32) {
      i++;
    } else if (code === OPEN) {
      if (top === undefined && root !== undefined) return undefined;
      const start = map.byteOf(i++);
      while (text.charCodeAt(i) <= 32) i++;
      const from = i;
      while (i < length && !isDelimiter(text.charCodeAt(i))) i++;
      const list: Open = { name: text.slice(from, i), items: [], start, end: 0 };
      if (top === undefined) root = list;
      else top.items.push(list);
      stack.push(list);
      top = list;
    } else if (code === CLOSE) {
      if (top === undefined) return undefined;
      top.end = map.byteOf(++i);
      stack.pop();
      top = stack[stack.length - 1];
    } else if (top === undefined) {
      return undefined;
    } else if (code === QUOTE) {
      const end = stringEnd(text, i);
      if (end < 0) return undefined;
      top.items.push(unquoted(text.slice(i + 1, end - 1)));
      i = end;
    } else {
      const from = i;
      while (i < length && !isDelimiter(text.charCodeAt(i))) i++;
      top.items.push(text.slice(from, i));
    }
  }
  return top === undefined ? root : undefined;
}

export function isList(item: SexprItem): item is SexprList {
  return typeof item !== "string";
}

/** The first list of that name among a list's items. */
export function child(list: SexprList, name: string): SexprList | undefined {
  for (const item of list.items) if (isList(item) && item.name === name) return item;
  return undefined;
}

/** Every list of that name among a list's items. */
export function children(list: SexprList, name: string): SexprList[] {
  return list.items.filter((item): item is SexprList => isList(item) && item.name === name);
}

/** The atoms of a list; none for an absent list. */
export function atoms(list: SexprList | undefined): string[] {
  return list === undefined ? [] : list.items.filter((item): item is string => !isList(item));
}

/** An atom as a number: the fallback when it is absent or no finite decimal number, 0 when it is empty. */
export function num(atom: string | undefined, fallback = 0): number {
  if (atom === "") return 0;
  if (atom === undefined || !/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(atom)) return fallback;
  const value = Number(atom);
  return Number.isFinite(value) ? value : fallback;
}

/** Whether a character code ends a bare token: white space (every code up to 32), a bracket or a double quote. */
export function isDelimiter(code: number): boolean {
  return code <= 32 || code === OPEN || code === CLOSE || code === QUOTE;
}

/** The index past the closing quote of the string that opens at `start`, or -1 when the text ends before it. */
export function stringEnd(text: string, start: number): number {
  for (let i = start + 1; i < text.length; i++) {
    const code = text.charCodeAt(i);
    if (code === QUOTE) return i + 1;
    if (code === BACKSLASH) i++;
  }
  return -1;
}

/** What stands between the quotes of a string, with its escapes undone. */
export function unquoted(raw: string): string {
  if (!raw.includes("\\")) return raw;
  return raw.replace(/\\(.)/gs, (_, c: string) => (c === "n" ? "\n" : c === "t" ? "\t" : c === "r" ? "\r" : c));
}

const QUOTE = 34;
const OPEN = 40;
const CLOSE = 41;
const BACKSLASH = 92;
