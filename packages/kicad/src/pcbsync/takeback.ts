// Takes a change of parts' fields and flags out of a board or a sheet that has changed further since. Nothing else there
// depends on these: a part's place, its copper and its wires are another matter.
import { atomsOf, type CstList, type CstNode, firstOf, glance, parseCst, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";

/**
 * The `text` without the change that led from `before` to `after`. Null when that changed more than fields and
 * flags, or when one of its parts has changed since.
 */
export function withoutFieldChange(text: string, before: string, after: string): string | null {
  const [old, made] = [parseCst(before).items, parseCst(after).items];
  if (old.length !== made.length) return null;
  const now = new Map(
    parseCst(text)
      .items.filter(isPart)
      .map((part) => [uuidOf(part), part]),
  );
  const edit = new TextEdit(text);
  for (const [i, is] of made.entries()) {
    const was = old[i]!;
    const [oldText, newText] = [textOf(before, was), textOf(after, is)];
    if (oldText === newText) continue;
    if (!isPart(was) || !isPart(is) || kept(before, was) !== kept(after, is)) return null;
    const part = now.get(uuidOf(is));
    if (!part || textOf(text, part) !== newText) return null;
    edit.replace(part, oldText);
  }
  return edit.apply();
}

/** A footprint of a board, or a symbol of a sheet. */
const isPart = (node: CstNode): node is CstList =>
  node.kind === "list" && (node.name === "footprint" || node.name === "symbol");

const uuidOf = (part: CstList) => firstOf(glance(part), "uuid");

const FLAGS = new Set(["attr", "dnp", "exclude_from_sim", "in_bom", "on_board"]);

/** A part's text without its fields and flags. */
const kept = (text: string, part: CstList): string =>
  glance(part)
    .items.filter((item) => item.kind === "atom" || !(FLAGS.has(item.name) || isField(item)))
    .map((item) => textOf(text, item))
    .join("\n");

const isField = (item: CstList) => item.name === "property" && atomsOf(item)[0] !== "Reference";
