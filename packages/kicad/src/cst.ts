/**
 * Reads a KiCad file (board, schematic, library) into a tree whose nodes remember where they stand in the text, so that
 * edits can splice the text and leave every other byte alone. Offsets count bytes of the UTF-8 text, not characters:
 * take a node's text with `textOf`, never with `slice`.
 *
 * Boards grow to many megabytes of which a reader mostly wants a few items. So `parseCst` only checks the whole text
 * and notes where its longer lists end; what lies inside a list is read when its `items` are first asked for.
 */

import { type ByteMap, byteMap, sliceBytes } from "@gavrovesk/protocol/kicad/bytes";
import { isDelimiter, stringEnd, unquoted } from "@gavrovesk/protocol/kicad/sexpr";
import { KicadSyntaxError } from "./errors.js";

/** One bracketed list. A tree is never changed: a changed text is parsed again. */
export interface CstList {
  readonly kind: "list";
  /** The byte offset of the opening bracket. */
  readonly start: number;
  /** The byte offset one past the closing bracket. */
  readonly end: number;
  /** The first token; empty when the list begins with a quoted string or another list. */
  readonly name: string;
  /** What follows the name. */
  readonly items: readonly CstNode[];
}

/** One token. */
export interface CstAtom {
  readonly kind: "atom";
  readonly start: number;
  readonly end: number;
  /** The token's text, without quotes and escapes. */
  readonly value: string;
  readonly quoted: boolean;
}

export type CstNode = CstList | CstAtom;

/** The tree of a whole file; throws `KicadSyntaxError`. */
export function parseCst(text: string): CstList {
  return new LazyList(new Source(text), 0);
}

/** The first list of that name among a list's items. */
export function child(list: CstList, name: string): CstList | undefined {
  for (const item of list.items) if (item.kind === "list" && item.name === name) return item;
  return undefined;
}

/** Every list of that name among a list's items. */
export function childrenOf(list: CstList, name: string): CstList[] {
  const found: CstList[] = [];
  for (const item of list.items) if (item.kind === "list" && item.name === name) found.push(item);
  return found;
}

/** The values of a list's atoms; none for an absent list. */
export function atomsOf(list: CstList | undefined): string[] {
  const values: string[] = [];
  if (list !== undefined) for (const item of list.items) if (item.kind === "atom") values.push(item.value);
  return values;
}

/** Every list at or under a list, depth first, in text order. On a whole board this builds millions of nodes. */
export function* walk(list: CstList): Generator<CstList, void, undefined> {
  const stack: CstNode[] = [list];
  for (let node = stack.pop(); node !== undefined; node = stack.pop()) {
    if (node.kind === "atom") continue;
    yield node;
    const items = node.items;
    for (let i = items.length - 1; i >= 0; i--) stack.push(items[i]!);
  }
}

/** A node's text, exactly as it stands in the text it was parsed from. */
export function textOf(text: string, node: CstNode): string {
  return sliceBytes(text, node.start, node.end);
}

/**
 * The same list, read afresh: what is built inside it is not kept with the tree. For one look at each of very many
 * items, where keeping all they hold would cost more than reading it again.
 */
export function glance(list: CstList): CstList {
  return list instanceof LazyList ? list.copy() : list;
}

const QUOTE = 34;
const OPEN = 40;
const CLOSE = 41;

/** Lists of at least this many characters are noted; shorter ones are quickly passed over. */
const LONG = 128;

/**
 * A checked text and its long lists in the order in which they open, the top-level list first. Lists directly inside
 * the top-level list are noted whatever their length.
 */
class Source {
  readonly bytes: ByteMap;
  /** Where each noted list starts and ends, as string indices. */
  starts = new Int32Array(64);
  ends = new Int32Array(64);
  /** The number of the first noted list after each one that does not lie inside it. */
  next = new Int32Array(64);

  constructor(readonly text: string) {
    this.bytes = byteMap(text);
    let i = skipBlank(text, 0);
    if (i === text.length) throw new KicadSyntaxError("no list", 0);
    if (text.charCodeAt(i) !== OPEN) throw this.outside(i);
    i = skipBlank(text, this.check(i));
    if (i < text.length) throw this.outside(i);
  }

  /** Checks the list that opens at `first`, notes the long ones in it and gives its end. */
  private check(first: number): number {
    const { text } = this;
    const { length } = text;
    let { starts, ends, next } = this;
    let count = 0;
    /** The numbers of the open lists. A short list's number is given out again once it is closed. */
    const open: number[] = [];
    for (let i = first; i < length; i++) {
      const code = text.charCodeAt(i);
      if (code > CLOSE || code < QUOTE) continue;
      if (code === OPEN) {
        if (count === starts.length) {
          this.grow();
          ({ starts, ends, next } = this);
        }
        starts[count] = i;
        open.push(count++);
      } else if (code === CLOSE) {
        const list = open.pop()!;
        if (i - starts[list]! >= LONG) {
          ends[list] = i + 1;
          next[list] = count;
        } else if (open.length < 2) {
          ends[list] = i + 1;
          next[list] = count = list + 1;
        } else count = list;
        if (open.length === 0) return i + 1;
      } else if (code === QUOTE) {
        const end = stringEnd(text, i);
        if (end < 0) throw this.fault("an unterminated string", i);
        i = end - 1;
      }
    }
    throw this.fault("an unclosed list", starts[open[open.length - 1]!]!);
  }

  private grow(): void {
    for (const key of ["starts", "ends", "next"] as const) {
      const larger = new Int32Array(this[key].length * 2);
      larger.set(this[key]);
      this[key] = larger;
    }
  }

  private outside(i: number): KicadSyntaxError {
    const code = this.text.charCodeAt(i);
    if (code === OPEN) return this.fault("a second top-level list", i);
    return this.fault(code === CLOSE ? "an unmatched )" : "text outside the top-level list", i);
  }

  private fault(what: string, i: number): KicadSyntaxError {
    return new KicadSyntaxError(what, this.bytes.byteOf(i));
  }
}

class LazyList implements CstList {
  readonly kind = "list";
  readonly start: number;
  readonly end: number;
  readonly name: string;
  private inside: CstNode[] | undefined;

  /** The list with that number in the source, or a short one that runs from `from` to `to`. */
  constructor(
    private readonly source: Source,
    private readonly number: number,
    from = source.starts[number]!,
    to = source.ends[number]!,
  ) {
    const { text, bytes } = source;
    this.start = bytes.byteOf(from);
    this.end = bytes.byteOf(to);
    const first = skipBlank(text, from + 1);
    this.name = text.slice(first, tokenEnd(text, first));
  }

  copy(): LazyList {
    const { source, number } = this;
    if (number >= 0) return new LazyList(source, number);
    return new LazyList(source, number, source.bytes.indexOf(this.start), source.bytes.indexOf(this.end));
  }

  get items(): readonly CstNode[] {
    this.inside ??= this.read();
    return this.inside;
  }

  private read(): CstNode[] {
    const { source, number } = this;
    const { text, bytes } = source;
    const items: CstNode[] = [];
    // The noted lists inside this one follow it. A short list has none.
    let noted = number + 1;
    const notedEnd = number < 0 ? 0 : source.next[number]!;
    let i = skipBlank(text, bytes.indexOf(this.start) + 1) + this.name.length;
    for (;;) {
      const code = text.charCodeAt(i);
      if (code <= 32) {
        i++;
      } else if (code === CLOSE) {
        return items;
      } else if (code === OPEN) {
        if (noted < notedEnd && source.starts[noted] === i) {
          items.push(new LazyList(source, noted));
          i = source.ends[noted]!;
          noted = source.next[noted]!;
        } else {
          const end = listEnd(text, i);
          items.push(new LazyList(source, -1, i, end));
          i = end;
        }
      } else {
        const quoted = code === QUOTE;
        const end = quoted ? stringEnd(text, i) : tokenEnd(text, i);
        const value = quoted ? unquoted(text.slice(i + 1, end - 1)) : text.slice(i, end);
        items.push({ kind: "atom", start: bytes.byteOf(i), end: bytes.byteOf(end), value, quoted });
        i = end;
      }
    }
  }
}

function skipBlank(text: string, i: number): number {
  while (text.charCodeAt(i) <= 32) i++;
  return i;
}

/** The index of the first delimiter at or after `i`. */
function tokenEnd(text: string, i: number): number {
  while (i < text.length && !isDelimiter(text.charCodeAt(i))) i++;
  return i;
}

/** The index past the closing bracket of the list that opens at `i`, in a checked text. */
function listEnd(text: string, i: number): number {
  for (let depth = 0; ; i++) {
    const code = text.charCodeAt(i);
    if (code > CLOSE || code < QUOTE) continue;
    if (code === OPEN) depth++;
    else if (code === CLOSE) {
      if (--depth === 0) return i + 1;
    } else if (code === QUOTE) i = stringEnd(text, i) - 1;
  }
}
