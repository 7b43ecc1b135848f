// Takes a change out of a sheet that others have worked on since, item by item: symbols, wires and labels keep their
// uuids. What is connected then follows from all that is left, so KiCad has to read it.
import { atomsOf, type CstList, childrenOf, parseCst, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { toForm } from "../format.js";
import { embeddedName, SheetFile, TYPE_ORDER, uuidOf } from "../schematic.js";
import { insertLibSymbol, insertTopLevel } from "../sheetitems.js";

/**
 * The sheet `text` without the change that led from `before` to `after`; null when one of that change's items is neither
 * as it left it nor as it was before.
 */
export function withoutItemChange(text: string, before: string, after: string): string | null {
  const texts = [text, before, after];
  if (texts.some((each) => parseCst(each).name !== "kicad_sch")) return null;
  const [now, old, made] = texts.map((each) => new SheetFile("the sheet", each)) as [SheetFile, SheetFile, SheetFile];
  if (old.version !== now.version || made.version !== now.version) return null;
  const [here, was, is] = [now, old, made].map(itemsOf) as [Items, Items, Items];

  const edit = new TextEdit(text);
  const back: CstList[] = [];
  for (const key of new Set([...was.keys(), ...is.keys()])) {
    const [left, first, second] = [here.get(key), was.get(key), is.get(key)];
    if (first?.text === second?.text || left?.text === first?.text) continue;
    if (left?.text !== second?.text) return null;
    if (left && first) edit.replace(left.node, first.text);
    else if (left) edit.remove(left.node);
    else back.push(first!.node);
  }
  const rank = ({ name }: CstList) => TYPE_ORDER.indexOf(name);
  if (back.some((node) => rank(node) === -1)) return null;
  // Several may go to one place, where they stay in this order.
  back.sort((a, b) => rank(a) - rank(b) || (uuidOf(a) < uuidOf(b) ? -1 : 1));
  for (const node of back) insertTopLevel(now, edit, toForm(old.text, node), node.name, uuidOf(node));
  return withLibrary(new SheetFile(now.file, edit.apply()), old, made);
}

/** The sheet with the library symbols that its parts need, as the change found them, and without those that it brought. */
function withLibrary(sheet: SheetFile, old: SheetFile, made: SheetFile): string | null {
  const edit = new TextEdit(sheet.text);
  const used = new Set(sheet.symbols().map(embeddedName));
  const [here, was, is] = [sheet, old, made].map(libraryOf) as [Items, Items, Items];
  for (const name of new Set([...here.keys(), ...used])) {
    const [left, first, second] = [here.get(name), was.get(name), is.get(name)];
    if (!left) {
      if (!first) return null;
      insertLibSymbol(sheet, edit, toForm(old.text, first.node));
    } else if (first?.text === second?.text || left.text === first?.text) continue;
    else if (left.text !== second?.text) return null;
    else if (first) edit.replace(left.node, first.text);
    else if (!used.has(name)) edit.remove(left.node);
  }
  return edit.apply();
}

type Items = ReadonlyMap<string, { text: string; node: CstList }>;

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
