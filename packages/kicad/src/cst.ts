/**
 * Reads a KiCad file (board, schematic, library) into a tree whose nodes remember where they stand in the text, so that
 * edits can splice the text and leave every other byte alone. Offsets count bytes of the UTF-8 text, not characters:
 * take a node's text with `textOf`, never with `slice`.
 */

import { byteMap, sliceBytes } from "@gavrovesk/protocol/kicad/bytes";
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
  const map = byteMap(text);
  const at = (index: number) => map.byteOf(index);
  type Open = { kind: "list"; start: number; end: number; name: string; items: CstNode[] };
  const stack: Open[] = [];
  let root: Open | undefined;
  const length = text.length;
  let i = 0;
  while (i < length) {
    const code = text.charCodeAt(i);
    if (code <= 32) {
      i++;
    } else if (code === OPEN) {
      const parent = stack[stack.length - 1];
      if (parent === undefined && root !== undefined) throw new KicadSyntaxError("a second top-level list", at(i));
      const start = at(i++);
      while (text.charCodeAt(i) <= 32) i++;
      const from = i;
      i = tokenEnd(text, i);
      const list: Open = { kind: "list", start, end: 0, name: text.slice(from, i), items: [] };
      if (parent === undefined) root = list;
      else parent.items.push(list);
      stack.push(list);
    } else if (code === CLOSE) {
      const list = stack.pop();
      if (list === undefined) throw new KicadSyntaxError("an unmatched )", at(i));
      list.end = at(++i);
    } else {
      const parent = stack[stack.length - 1];
      if (parent === undefined) throw new KicadSyntaxError("text outside the top-level list", at(i));
      const from = i;
      const quoted = code === QUOTE;
      i = quoted ? stringEnd(text, i) : tokenEnd(text, i);
      if (i < 0) throw new KicadSyntaxError("an unterminated string", at(from));
      const value = quoted ? unquoted(text.slice(from + 1, i - 1)) : text.slice(from, i);
      parent.items.push({ kind: "atom", start: at(from), end: at(i), value, quoted });
    }
  }
  const open = stack[stack.length - 1];
  if (open !== undefined) throw new KicadSyntaxError("an unclosed list", open.start);
  if (root === undefined) throw new KicadSyntaxError("no list", 0);
  return root;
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

/** Every list at or under a list, depth first, in text order. */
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

const QUOTE = 34;
const OPEN = 40;
const CLOSE = 41;

/** The index of the first delimiter at or after `i`. */
function tokenEnd(text: string, i: number): number {
  while (i < text.length && !isDelimiter(text.charCodeAt(i))) i++;
  return i;
}
