// Takes a change out of a sheet that others have worked on since, item by item: symbols, wires and labels keep their
// uuids. What is connected then follows from all that is left, so KiCad has to read it.
import { atomsOf, type CstList, childrenOf, parseCst, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { toForm } from "../format.js";
import { embeddedName, SheetFile, TYPE_ORDER, uuidOf } from "../schematic.js";
import { insertLibSymbol } from "../sheetitems.js";
import { withItems, withWiresApart } from "./joined.js";
import { partWithoutFieldChange } from "./takeback.js";
import { sameWords, withUsesSince } from "./uses.js";

export interface SheetWithout {
  text: string;
  /** Connections come back, and others have drawn some since. */
  beside: boolean;
}

const CONNECTS = /^(?:wire|(?:global_|hierarchical_)?label|symbol) /;

/**
 * The sheet `text` without the change that led from `before` to `after`; null when one of that change's items is
 * neither as it left it nor as it was before, but for the uses of the sheet that came or went since, or when others
 * took off what it drew in place of what would come back.
 * @param kept the items, by their uuids, that stay as they are
 */
export function withoutItemChange(
  text: string,
  before: string,
  after: string,
  kept: readonly string[] = [],
): SheetWithout | null {
  const texts = [text, before, after];
  if (texts.some((each) => parseCst(each).name !== "kicad_sch")) return null;
  const [saved, old, made] = texts.map((each) => new SheetFile("the sheet", each)) as [SheetFile, SheetFile, SheetFile];
  if (old.version !== saved.version || made.version !== saved.version) return null;
  const now = withWiresApart(saved, old, made);
  const [here, was, is] = [now, old, made].map(itemsOf) as [Items, Items, Items];

  const edit = new TextEdit(now.text);
  const back: CstList[] = [];
  const returned: string[] = [];
  for (const key of new Set([...was.keys(), ...is.keys()])) {
    const [left, first, second] = [here.get(key), was.get(key), is.get(key)];
    if (same(first, second) || same(left, first) || kept.includes(uuidOf((first ?? second)!.node))) continue;
    const isLeft = same(left, second);
    const taken = isLeft ? (first?.text ?? "") : left && second && withOthers(left.text, first?.text, second.text);
    if (taken === null || taken === undefined) return null;
    if (left && taken) edit.replace(left.node, taken);
    else if (left) edit.remove(left.node);
    else {
      back.push(first!.node);
      returned.push(key);
    }
  }
  if (back.some(({ name }) => !TYPE_ORDER.includes(name)) || (back.length > 0 && isReplaced(here, was, is)))
    return null;
  // What comes back may go beside what has just gone.
  const rest = new SheetFile(now.file, edit.apply());
  const left = withLibrary(withItems(rest, old, back), old, made);
  const drawn = [...here.keys()].filter((key) => !was.has(key) && !is.has(key));
  const beside = [returned, drawn].every((keys) => keys.some((key) => CONNECTS.test(key)));
  return left === null ? null : { text: left, beside };
}

/**
 * An item as it was before a change, but with what others have done to it since; null where these can't be told apart.
 */
const withOthers = (text: string, before: string | undefined, after: string): string | null =>
  withUsesSince(text, before, after) ?? (before === undefined ? null : partWithoutFieldChange(text, before, after));

/** Whether others have since taken off something that a change had added: they may have put their own in its place. */
export const isReplaced = (here: Keys, was: Keys, is: Keys): boolean =>
  [...is.keys()].some((key) => !was.has(key) && !here.has(key));

type Keys = ReadonlyMap<string, unknown>;

/**
 * The sheet with the library symbols that its parts need, as the change found them, and without those that it brought.
 */
function withLibrary(sheet: SheetFile, old: SheetFile, made: SheetFile): string | null {
  const edit = new TextEdit(sheet.text);
  const used = new Set(sheet.symbols().map(embeddedName));
  const [here, was, is] = [sheet, old, made].map(libraryOf) as [Items, Items, Items];
  const back: CstList[] = [];
  for (const name of new Set([...here.keys(), ...[...used].sort()])) {
    const [left, first, second] = [here.get(name), was.get(name), is.get(name)];
    if (!left) {
      if (!first) return null;
      back.push(first.node);
    } else if (same(first, second) || same(left, first)) continue;
    else if (!same(left, second)) return null;
    else if (first) edit.replace(left.node, first.text);
    else if (!used.has(name)) edit.remove(left.node);
  }
  const rest = new SheetFile(sheet.file, edit.apply());
  const insert = new TextEdit(rest.text);
  for (const node of back) insertLibSymbol(rest, insert, toForm(old.text, node));
  return insert.apply();
}

interface Item {
  text: string;
  node: CstList;
}

type Items = ReadonlyMap<string, Item>;

const same = (a: Item | undefined, b: Item | undefined): boolean =>
  a === b || (!!a && !!b && sameWords(a.text, b.text));

/** All but the embedded library symbols. Items without a uuid go by their kind and place. */
function itemsOf({ root, text }: SheetFile): Items {
  const counts = new Map<string, number>();
  const lists = root.items.filter((item): item is CstList => item.kind === "list" && item.name !== "lib_symbols");
  return new Map(
    lists.map((node) => {
      const id = `${node.name} ${uuidOf(node)}`;
      const count = counts.get(id) ?? 0;
      counts.set(id, count + 1);
      return [`${id} ${count}`, { text: textOf(text, node), node }];
    }),
  );
}

const libraryOf = ({ libSymbols, text }: SheetFile): Items =>
  new Map(
    (libSymbols ? childrenOf(libSymbols, "symbol") : []).map((node) => [
      atomsOf(node)[0] ?? "",
      { text: textOf(text, node), node },
    ]),
  );
