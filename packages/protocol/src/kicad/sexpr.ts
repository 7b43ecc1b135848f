// A plain reader of KiCad's bracketed texts for code that only looks: quoted and bare tokens read the same, and a text
// that is not well-formed reads as absent. Code that edits files uses the tree of @gavrovesk/kicad/cst instead.
import { atomValue, CheckedText, ListFault, skipBlank, tokenEnd } from "./lists.js";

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
  try {
    const source = new CheckedText(text);
    return new LazyList(source, 0, source.starts[0]!, source.ends[0]!);
  } catch (error) {
    if (error instanceof ListFault) return undefined;
    throw error;
  }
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

/**
 * The same list, as yet unread. A list keeps what was read of it, so whoever goes through all of a large board reads
 * each item from such a copy, and holds one item's tree at a time and not gigabytes.
 */
export function unread(list: SexprList): SexprList {
  return list instanceof LazyList ? list.copy() : list;
}

/**
 * The coordinates of a `pts` list as x, y, x, y …, read without a list being made for each point: a zone has a million.
 * Absent when it holds more than plain `xy` lists, such as an arc.
 */
export function plainPoints(pts: SexprList): number[] | undefined {
  return pts instanceof LazyList ? pts.points() : undefined;
}

const XY = /\s*\(xy (-?[\d.]+) (-?[\d.]+)\)/y;

class LazyList implements SexprList {
  readonly name: string;
  readonly start: number;
  readonly end: number;
  readonly #source: CheckedText;
  readonly #number: number;
  readonly #from: number;
  readonly #afterName: number;
  readonly #to: number;
  #items: SexprItem[] | undefined;

  constructor(source: CheckedText, number: number, from: number, to: number) {
    const { text, bytes } = source;
    const first = skipBlank(text, from + 1);
    this.#afterName = tokenEnd(text, first);
    this.name = text.slice(first, this.#afterName);
    this.start = bytes.byteOf(from);
    this.end = bytes.byteOf(to);
    this.#source = source;
    this.#number = number;
    this.#from = from;
    this.#to = to;
  }

  copy(): LazyList {
    return new LazyList(this.#source, this.#number, this.#from, this.#to);
  }

  points(): number[] | undefined {
    const { text } = this.#source;
    const points: number[] = [];
    let read = (XY.lastIndex = this.#afterName);
    for (let found = XY.exec(text); found; found = XY.exec(text)) {
      points.push(Number(found[1]) || 0, Number(found[2]) || 0);
      read = XY.lastIndex;
    }
    return skipBlank(text, read) === this.#to - 1 ? points : undefined;
  }

  get items(): readonly SexprItem[] {
    if (this.#items !== undefined) return this.#items;
    const items: SexprItem[] = [];
    const source = this.#source;
    source.readInside(this.#number, this.#afterName, {
      list: (number, from, to) => items.push(new LazyList(source, number, from, to)),
      atom: (from, to, quoted) => items.push(atomValue(source.text, from, to, quoted)),
    });
    this.#items = items;
    return items;
  }
}
