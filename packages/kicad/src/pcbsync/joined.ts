// KiCad joins wires that lie in one line when it saves a sheet: one of them reaches over all, and the others are gone.
import { type CstList, child, childrenOf, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { toForm } from "../format.js";
import { SheetFile, TYPE_ORDER, uuidOf, wirePoints } from "../schematic.js";
import { insertTopLevel, onSegment } from "../sheetitems.js";

/** The sheet with the wires that the change from `old` to `made` drew as it left them, where KiCad has only joined them. */
export function withWiresApart(now: SheetFile, old: SheetFile, made: SheetFile): SheetFile {
  const [here, was, is] = [now, old, made].map(wiresOf) as [Wires, Wires, Wires];
  const gone = [...is.values()].filter((wire) => !here.has(uuidOf(wire)));
  const isDrawn = (wire: CstList) => {
    const before = was.get(uuidOf(wire));
    return !before || textOf(old.text, before) !== textOf(made.text, wire);
  };
  const edit = new TextEdit(now.text);
  const back: CstList[] = [];
  for (const [id, joined] of here) {
    const own = is.get(id);
    if (!own || strokeOf(now, joined) !== strokeOf(made, own)) continue;
    const others = gone.filter((wire) => isWithin(wire, joined));
    const parts = [own, ...others];
    const isWhole = Math.abs(lengthOf(joined) - parts.reduce((sum, wire) => sum + lengthOf(wire), 0)) < 1e-6;
    if (others.length === 0 || !isWithin(own, joined) || !isWhole || !parts.some(isDrawn)) continue;
    edit.replace(joined, textOf(made.text, own));
    back.push(...others);
  }
  return back.length > 0 ? withItems(new SheetFile(now.file, edit.apply()), made, back) : now;
}

/** The same of a sheet's texts. */
export function wiresApart(now: string, old: string, made: string): string {
  const sheet = (text: string) => new SheetFile("the sheet", text);
  return withWiresApart(sheet(now), sheet(old), sheet(made)).text;
}

/** The sheet with some items of another as well, each where KiCad would save it. */
export function withItems(sheet: SheetFile, from: SheetFile, items: readonly CstList[]): SheetFile {
  const rank = ({ name }: CstList) => TYPE_ORDER.indexOf(name);
  const edit = new TextEdit(sheet.text);
  // Several may go to one place, where they stay in this order.
  for (const node of items.toSorted((a, b) => rank(a) - rank(b) || (uuidOf(a) < uuidOf(b) ? -1 : 1)))
    insertTopLevel(sheet, edit, toForm(from.text, node), node.name, uuidOf(node));
  return new SheetFile(sheet.file, edit.apply());
}

type Wires = ReadonlyMap<string, CstList>;

const wiresOf = ({ root }: SheetFile): Wires => new Map(childrenOf(root, "wire").map((wire) => [uuidOf(wire), wire]));

function strokeOf({ text }: SheetFile, wire: CstList): string {
  const stroke = child(wire, "stroke");
  return stroke ? textOf(text, stroke) : "";
}

function isWithin(wire: CstList, other: CstList): boolean {
  const [a, b] = wirePoints(other);
  return !!a && !!b && wirePoints(wire).every((point) => onSegment(point, a, b));
}

function lengthOf(wire: CstList): number {
  const [a, b] = wirePoints(wire);
  return a && b ? Math.hypot(b.x - a.x, b.y - a.y) : 0;
}
