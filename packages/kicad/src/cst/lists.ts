// The lists of a tree, whose insides are read from the checked text when they are first asked for, and the tree of a
// changed text, which takes over what the change did not touch.
import { byteLength } from "@gavrovesk/protocol/kicad/bytes";
import { atomValue, CheckedText, ListFault, skipBlank, tokenEnd } from "@gavrovesk/protocol/kicad/lists";
import type { CstList, CstNode } from "../cst.js";
import { type Pieces, piecesOf, type Splice } from "./pieces.js";

export class LazyList implements CstList {
  readonly kind = "list";
  readonly #source: CheckedText;
  readonly #number: number;
  readonly #afterName: number;
  /** How many bytes further on the list stands in its tree's text than in the source. */
  readonly #shift: number;
  /** The list that this one is a moved copy of, the same for all copies; itself for the first. */
  readonly origin: LazyList;
  #items: CstNode[] | undefined;

  private constructor(
    readonly start: number,
    readonly end: number,
    readonly name: string,
    source: CheckedText,
    number: number,
    afterName: number,
    shift: number,
    origin?: LazyList,
  ) {
    this.origin = origin ?? this;
    this.#source = source;
    this.#number = number;
    this.#afterName = afterName;
    this.#shift = shift;
  }

  /** The list from one string index to another; `number` is the source's for it. */
  static at(source: CheckedText, number: number, from: number, to: number, shift: number): LazyList {
    const { text, bytes } = source;
    const first = skipBlank(text, from + 1);
    const afterName = tokenEnd(text, first);
    const name = text.slice(first, afterName);
    return new LazyList(bytes.byteOf(from) + shift, bytes.byteOf(to) + shift, name, source, number, afterName, shift);
  }

  /** The top-level list of a text; throws a `ListFault`. */
  static read(text: string, shift = 0): LazyList {
    const source = new CheckedText(text);
    return LazyList.at(source, 0, source.starts[0]!, source.ends[0]!, shift);
  }

  get source(): CheckedText {
    return this.#source;
  }

  get items(): readonly CstNode[] {
    if (this.#items !== undefined) return this.#items;
    const items: CstNode[] = [];
    const source = this.#source;
    const shift = this.#shift;
    const { text, bytes } = source;
    source.readInside(this.#number, this.#afterName, {
      list: (number, from, to) => items.push(LazyList.at(source, number, from, to, shift)),
      atom: (from, to, quoted) =>
        items.push({
          kind: "atom",
          start: bytes.byteOf(from) + shift,
          end: bytes.byteOf(to) + shift,
          value: atomValue(text, from, to, quoted),
          quoted,
        }),
    });
    this.#items = items;
    return items;
  }

  /** The same list, unread, as it stands in a text where it starts so many bytes further on. */
  moved(by: number): LazyList {
    const { start, end, name } = this;
    const shift = this.#shift + by;
    return new LazyList(start + by, end + by, name, this.#source, this.#number, this.#afterName, shift, this.origin);
  }

  /** The text between two byte offsets inside the list. */
  slice(start: number, end: number): string {
    const { text, bytes } = this.#source;
    return text.slice(bytes.indexOf(start - this.#shift), bytes.indexOf(end - this.#shift));
  }

  find(name: string): LazyList[] {
    const source = this.#source;
    const { bytes } = source;
    const shift = this.#shift;
    const found: LazyList[] = [];
    source.find(name, bytes.indexOf(this.start - shift), bytes.indexOf(this.end - shift), (from, to) =>
      found.push(LazyList.at(source, -1, from, to, shift)),
    );
    return found;
  }
}

/**
 * A stretch of a list's text. The list itself knows it without a look into the whole text, unless it is the outermost.
 */
export function sliceIn(text: string, list: CstList, start: number, end: number): string {
  return list instanceof LazyList ? list.slice(start, end) : piecesOf(text).slice(start, end);
}

/**
 * The tree of a text that splices made from another: only the places between untouched items are read. Nothing when the
 * change is not of that kind, or leaves a text that is not well-formed; then the whole must be read.
 */
export function reread(old: CstList, splices: readonly Splice[], text: Pieces): CstList | undefined {
  const inside = old.items;
  const first = inside[0];
  const last = splices[splices.length - 1];
  if (first === undefined || last === undefined) return undefined;
  if (splices[0]!.start < first.start || last.end >= old.end) return undefined;
  // New text right after the list's name would lengthen it.
  if (text.slice(first.start - 1, first.start).trim() !== "") return undefined;

  const items: CstNode[] = [];
  let next = 0;
  /** Everything up to here, in the old text, is done; `shift` is how much further on the new text is. */
  let done = first.start;
  let shift = 0;
  const keep = (item: CstNode) => {
    items.push(shift === 0 ? item : movedBy(item, shift));
    done = item.end;
  };

  for (let k = 0; k < splices.length; ) {
    while (next < inside.length && isBefore(inside[next]!, splices[k]!)) keep(inside[next++]!);
    const from = done + shift;
    do {
      const splice = splices[k++]!;
      while (next < inside.length && !isAfter(inside[next]!, splice)) next++;
      done = inside[next]?.start ?? old.end - 1;
      shift += byteLength(splice.text) - (splice.end - splice.start);
    } while (k < splices.length && splices[k]!.start <= done);
    const fresh = readItems(text.slice(from, done + shift), from);
    if (fresh === undefined) return undefined;
    items.push(...fresh);
  }
  while (next < inside.length) keep(inside[next++]!);
  return { kind: "list", start: old.start, end: old.end + shift, name: old.name, items };
}

const WRAP = "(_ ";

/** The items that a stretch of text holds which starts at that byte; nothing when it is not well-formed in itself. */
function readItems(text: string, start: number): readonly CstNode[] | undefined {
  try {
    return LazyList.read(`${WRAP}${text})`, start - WRAP.length).items;
  } catch (error) {
    if (error instanceof ListFault) return undefined;
    throw error;
  }
}

// Two atoms may grow together when only a splice parts them, so an atom that a splice touches is read again.

function isBefore(item: CstNode, splice: Splice): boolean {
  return item.kind === "list" ? item.end <= splice.start : item.end < splice.start;
}

function isAfter(item: CstNode, splice: Splice): boolean {
  return item.kind === "list" ? item.start >= splice.end : item.start > splice.end;
}

function movedBy(item: CstNode, bytes: number): CstNode {
  if (item instanceof LazyList) return item.moved(bytes);
  return { ...item, start: item.start + bytes, end: item.end + bytes };
}
