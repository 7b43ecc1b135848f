// Takes a change of parts' fields and flags out of a board that has changed further since. A schematic edit changes no more
// on a board, and nothing else there depends on it: a part's place and its copper are another matter.
import { atomsOf, type CstList, type CstNode, childrenOf, firstOf, glance, parseCst, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";

/**
 * The board `text` without the change that led from `before` to `after`. Null when that changed more than fields and
 * flags, or when one of its parts has changed since.
 */
export function withoutFieldChange(text: string, before: string, after: string): string | null {
  const [old, made] = [parseCst(before).items, parseCst(after).items];
  if (old.length !== made.length) return null;
  const now = new Map(childrenOf(parseCst(text), "footprint").map((footprint) => [uuidOf(footprint), footprint]));
  const edit = new TextEdit(text);
  for (const [i, is] of made.entries()) {
    const was = old[i]!;
    const [oldText, newText] = [textOf(before, was), textOf(after, is)];
    if (oldText === newText) continue;
    if (!isFootprint(was) || !isFootprint(is) || kept(before, was) !== kept(after, is)) return null;
    const part = now.get(uuidOf(is));
    if (!part || textOf(text, part) !== newText) return null;
    edit.replace(part, oldText);
  }
  return edit.apply();
}

const isFootprint = (node: CstNode): node is CstList => node.kind === "list" && node.name === "footprint";

const uuidOf = (footprint: CstList) => firstOf(glance(footprint), "uuid");

/** A footprint's text without its fields and flags. */
const kept = (text: string, footprint: CstList): string =>
  glance(footprint)
    .items.filter((item) => item.kind === "atom" || !(item.name === "attr" || isField(item)))
    .map((item) => textOf(text, item))
    .join("\n");

const isField = (item: CstList) => item.name === "property" && atomsOf(item)[0] !== "Reference";
