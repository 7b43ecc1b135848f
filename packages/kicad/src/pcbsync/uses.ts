// A sheet that stands several times in the design names each of its parts once for every use. Whoever adds a use writes
// into all symbols of the sheet, which says nothing of what these are.

import { withoutIds } from "@gavrovesk/protocol/kicad/compare";
import { type CstList, child, childrenOf, firstOf, parseCst, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { quote, toForm } from "../format.js";
import { refLike } from "../ops/numbering.js";
import { fieldAtoms, fieldName, refAt, type SheetFile } from "../schematic.js";

/** Whether two items say the same: another program may have written "1.270" where KiCad then saves "1.27". */
export const sameWords = (one: string, other: string): boolean => one === other || wordsOf(one) === wordsOf(other);

const wordsOf = (text: string): string =>
  (withoutIds(text).match(/"(?:[^"\\]|\\.)*"|[()]|[^\s()"]+/g) ?? [])
    .map((word) => (/^-?\d+\.\d+$/.test(word) ? String(Number(word)) : word))
    .join(" ");

/**
 * An item of a sheet as it was before a change, but with the uses of the sheet that came since and without those that
 * went; "" for one that the change had added. Null when others have changed more of it since, or the same use.
 * @param text the item as it is now
 */
export function withUsesSince(text: string, before: string | undefined, after: string): string | null {
  const [now, made] = [itemIn(text), itemIn(after)];
  const old = before === undefined ? null : itemIn(before);
  if (!now || !made || (before !== undefined && !old) || !sameWords(now.rest, made.rest)) return null;
  const edit = new TextEdit(text);
  for (const key of new Set([...made.uses.keys(), ...(old?.uses.keys() ?? [])])) {
    const [left, first, second] = [now, old, made].map((item) => item?.uses.get(key));
    const isSame = (one: Use | undefined, other: Use | undefined) =>
      one === other || (!!one && !!other && sameWords(one.text, other.text));
    if (isSame(first, second) || isSame(left, first) || (!left && second)) continue;
    if (!isSame(left, second)) return null;
    if (left && first) edit.replace(left.node, first.text);
    else if (left) edit.remove(left.node);
    else if (!first || !addUse(edit, now, first)) return null;
  }
  if (before === undefined || !old) return "";
  const isRenamed = old.reference?.value !== made.reference?.value;
  if (isRenamed && now.reference?.value !== made.reference?.value) return null;
  const back = new TextEdit(before);
  const merged = edit.apply();
  back.replace(old.instances, textOf(merged, child(parseCst(merged), "instances")!));
  if (!isRenamed && old.reference && now.reference) back.replace(old.reference, quote(now.reference.value));
  return back.apply();
}

interface Use {
  project: string;
  path: string;
  text: string;
  node: CstList;
  /** The text of the whole item. */
  item: string;
}

/** A symbol, or a sheet on a sheet; null for what has no uses of its own. */
function itemIn(text: string) {
  const item = parseCst(text);
  const instances = child(item, "instances");
  if (!instances) return null;
  const reference = referenceOf(item);
  const uses = new Map(
    childrenOf(instances, "project").flatMap((project) => {
      const name = nameOf(project);
      return childrenOf(project, "path").map((node): [string, Use] => {
        const path = nameOf(node);
        return [`${name} ${path}`, { project: name, path, text: textOf(text, node), node, item: text }];
      });
    }),
  );
  const rest = new TextEdit(text);
  rest.remove(instances);
  if (reference) rest.replace(reference, '""');
  return { instances, reference, uses, rest: rest.apply() };
}

/** The text of the Reference field, which is that of one use. */
function referenceOf(item: CstList) {
  const field = childrenOf(item, "property").find((property) => fieldName(property) === "Reference");
  return field && fieldAtoms(field)[1];
}

/**
 * A sheet whose symbols have the Reference fields of another text of it. KiCad writes there what the part is called in
 * the sheet's first use, which it doesn't know where it reads the sheet by itself.
 */
export function withReferencesOf(other: string, text: string): string {
  const references = new Map(
    childrenOf(parseCst(other), "symbol").map((symbol) => [firstOf(symbol, "uuid"), referenceOf(symbol)?.value]),
  );
  const edit = new TextEdit(text);
  for (const symbol of childrenOf(parseCst(text), "symbol")) {
    const [is, was] = [referenceOf(symbol), references.get(firstOf(symbol, "uuid"))];
    if (is && was !== undefined && is.value !== was) edit.replace(is, quote(was));
  }
  return edit.apply();
}

const nameOf = (list: CstList): string => {
  const [first] = list.items;
  return first?.kind === "atom" ? first.value : "";
};

/**
 * The sheet, with a reference for each of these symbols in every use of it: without one, KiCad gives the part that of
 * another use. Numbers follow those of the sheet's other parts.
 * @param paths the sheet's uses
 * @param used gains every reference given
 */
export function withAllUses(
  sheet: SheetFile,
  symbols: readonly CstList[],
  paths: readonly string[],
  used: Set<string>,
): string {
  const edit = new TextEdit(sheet.text);
  // The units of a part share them.
  const given = new Map<string, string>();
  for (const symbol of symbols) {
    const text = textOf(sheet.text, symbol);
    const item = itemIn(text);
    const uses = [...(item?.uses.values() ?? [])];
    const like = uses.findLast(({ path }) => paths.includes(path));
    if (!item || !like) continue;
    const reference = refAt(symbol, like.path);
    const more = new TextEdit(text);
    for (const path of paths.filter((path) => !uses.some((use) => use.path === path))) {
      const part = `${reference} ${path}`;
      const another = given.get(part) ?? refLike(sheet, reference, like.path, path, used);
      given.set(part, another);
      const use = like.text.replace(quote(like.path), quote(path)).replace(quote(reference), quote(another));
      addUse(more, item, { ...like, path, text: use, node: parseCst(use), item: use });
    }
    if (more.changed) edit.replace(symbol, more.apply());
  }
  return edit.apply();
}

/** Among the other uses in the project, by their paths as KiCad has them. */
function addUse(edit: TextEdit, { uses }: NonNullable<ReturnType<typeof itemIn>>, { project, path, node, item }: Use) {
  const others = [...uses.values()].filter((use) => use.project === project);
  const next = others.find((use) => use.path > path);
  const form = toForm(item, node);
  if (next) edit.insertBefore(next.node, form);
  else if (others.length > 0) edit.insertAfter(others.at(-1)!.node, form);
  return others.length > 0;
}
