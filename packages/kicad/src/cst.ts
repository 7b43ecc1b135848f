// Reads a KiCad file (board, schematic, library) into a tree whose nodes remember where they stand in the text, so that
// edits can splice the text and leave every other byte alone. Offsets count bytes of the UTF-8 text, not characters:
// take a node's text with `textOf`, never with `slice`.
//
// Boards grow to many megabytes of which a reader mostly wants a few items. So `parseCst` only checks the whole text
// and notes where its longer lists end; what lies inside a list is read when its `items` are first asked for. And the
// tree of a text that `TextEdit` has just made takes over the untouched items of the tree before.
import { ListFault } from "@gavrovesk/protocol/kicad/lists";
import { LazyList, reread, sliceIn } from "./cst/lists.js";
import { changeOf, editedTree, Pieces, piecesOf, rememberTree } from "./cst/pieces.js";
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
  // Whoever edits a text reads the result, and hands it on to others who read it again.
  const edited = editedTree(text);
  if (edited !== undefined) return edited;
  try {
    const made = changeOf(text);
    const changed = made && reread(made.change.old, made.change.splices, made.pieces);
    if (made && changed) {
      rememberTree(text, changed, made.pieces);
      return changed;
    }
    const root = LazyList.read(text);
    rememberTree(text, root, Pieces.of(root.source.bytes));
    return root;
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

/** The first atom of a list's child list of that name: the name in (layer "F.Cu"), for instance. */
export function firstOf(list: CstList, name: string): string | undefined {
  return atomsOf(child(list, name))[0];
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
  const { start, end } = node;
  return node.kind === "list" ? sliceIn(text, node, start, end) : piecesOf(text).slice(start, end);
}

/**
 * The same list, read afresh: what is built inside it is not kept with the tree. For one look at each of very many
 * items, where keeping all they hold would cost more than reading it again.
 */
export function glance(list: CstList): CstList {
  return list instanceof LazyList ? list.moved(0) : list;
}

/** What `walk` gives of that name, found in the text without building what lies between. */
export function listsNamed(list: CstList, name: string): CstList[] {
  if (list instanceof LazyList) return list.find(name);
  const inside = list.items.flatMap((item) => (item.kind === "list" ? listsNamed(item, name) : []));
  return list.name === name ? [list, ...inside] : inside;
}

/**
 * A reader of single lists that reads each once, also where the trees of edited texts have it elsewhere. So its results
 * hold no nodes, which know their places.
 */
export function readOnce<T extends object>(read: (list: CstList) => T): (list: CstList) => T {
  const known = new WeakMap<CstList, T>();
  return (list) => {
    const same = list instanceof LazyList ? list.origin : list;
    let result = known.get(same);
    if (result === undefined) known.set(same, (result = read(list)));
    return result;
  };
}
