// Reads a KiCad file (board, schematic, library) into a tree whose nodes remember where they stand in the text, so that
// edits can splice the text and leave every other byte alone. Offsets count bytes of the UTF-8 text, not characters:
// take a node's text with `textOf`, never with `slice`.
//
// Boards grow to many megabytes of which a reader mostly wants a few items. So `parseCst` only checks the whole text
// and notes where its longer lists end; what lies inside a list is read when its `items` are first asked for.
import { sliceBytes } from "@gavrovesk/protocol/kicad/bytes";
import { atomValue, CheckedText, ListFault, skipBlank, tokenEnd } from "@gavrovesk/protocol/kicad/lists";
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
  try {
    const source = new CheckedText(text);
    return new LazyList(source, 0, source.starts[0]!, source.ends[0]!);
  } catch (error) {
    throw error instanceof ListFault ? new KicadSyntaxError(error.what, error.offset) : error;
  }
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
  return list instanceof LazyList ? list.afresh() : list;
}

/** What `walk` gives of that name, found in the text without building what lies between. */
export function listsNamed(list: CstList, name: string): CstList[] {
  return list instanceof LazyList ? list.find(name) : [...walk(list)].filter((found) => found.name === name);
}

class LazyList implements CstList {
  readonly kind = "list";
  readonly start: number;
  readonly end: number;
  readonly name: string;
  readonly #source: CheckedText;
  readonly #number: number;
  readonly #afterName: number;
  #items: CstNode[] | undefined;

  constructor(source: CheckedText, number: number, from: number, to: number) {
    const { text, bytes } = source;
    const first = skipBlank(text, from + 1);
    this.#afterName = tokenEnd(text, first);
    this.start = bytes.byteOf(from);
    this.end = bytes.byteOf(to);
    this.name = text.slice(first, this.#afterName);
    this.#source = source;
    this.#number = number;
  }

  get items(): readonly CstNode[] {
    if (this.#items !== undefined) return this.#items;
    const items: CstNode[] = [];
    const source = this.#source;
    const { text, bytes } = source;
    source.readInside(this.#number, this.#afterName, {
      list: (number, from, to) => items.push(new LazyList(source, number, from, to)),
      atom: (from, to, quoted) =>
        items.push({
          kind: "atom",
          start: bytes.byteOf(from),
          end: bytes.byteOf(to),
          value: atomValue(text, from, to, quoted),
          quoted,
        }),
    });
    this.#items = items;
    return items;
  }

  afresh(): LazyList {
    const { bytes } = this.#source;
    return new LazyList(this.#source, this.#number, bytes.indexOf(this.start), bytes.indexOf(this.end));
  }

  find(name: string): LazyList[] {
    const source = this.#source;
    const { bytes } = source;
    const found: LazyList[] = [];
    source.find(name, bytes.indexOf(this.start), bytes.indexOf(this.end), (from, to) =>
      found.push(new LazyList(source, -1, from, to)),
    );
    return found;
  }
}
