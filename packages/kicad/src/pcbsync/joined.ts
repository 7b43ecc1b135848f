// KiCad tidies a sheet up when it saves that: wires that lie in one line become one, which keeps the uuid of one of
// them, and junctions go at which nothing branches off any more.
import { type CstList, child, childrenOf, textOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { toForm } from "../format.js";
import { key, pointAt, SheetFile, type SheetPoint, uuidOf, wirePoints } from "../schematic.js";
import { insertTopLevel, onSegment } from "../sheetitems.js";

/**
 * The sheet as the change from `old` to `made` left it, where KiCad has only tidied up what that drew, or what joins
 * the things that it took off.
 */
export function withWiresApart(now: SheetFile, old: SheetFile, made: SheetFile): SheetFile {
  const [here, was, is] = [now, old, made].map(linksOf) as [Links, Links, Links];
  const gone = [...is.values()].filter((item) => !here.has(uuidOf(item)));
  if (gone.length === 0) return now;
  const lost = placesLost(old, made);
  const isDrawn = (item: CstList) => {
    const before = was.get(uuidOf(item));
    return !before || textOf(old.text, before) !== textOf(made.text, item);
  };
  const edit = new TextEdit(now.text);
  const back = gone.filter(
    (item) =>
      item.name === "junction" && (isDrawn(item) || lost.has(key(pointAt(item)))) && branchesAt(now, pointAt(item)) < 3,
  );
  for (const [id, joined] of here) {
    const own = is.get(id);
    if (!own || joined.name !== "wire" || strokeOf(now, joined) !== strokeOf(made, own)) continue;
    const others = gone.filter((item) => item.name === "wire" && isWithin(item, joined));
    const parts = [own, ...others];
    const matters = (wire: CstList) => isDrawn(wire) || wirePoints(wire).some((point) => lost.has(key(point)));
    if (others.length === 0 || !isWithin(own, joined) || !isCovered(joined, parts) || !parts.some(matters)) continue;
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
  const edit = new TextEdit(sheet.text);
  const added = items.map((node) => ({ form: toForm(from.text, node), uuid: uuidOf(node) }));
  insertTopLevel(sheet, edit, added);
  return new SheetFile(sheet.file, edit.apply());
}

/** Wires and junctions by their uuids. */
type Links = ReadonlyMap<string, CstList>;

const linksOf = ({ root }: SheetFile): Links =>
  new Map(["wire", "junction"].flatMap((kind) => childrenOf(root, kind).map((item) => [uuidOf(item), item] as const)));

/** Where a change took something off that was connected there. */
function placesLost(old: SheetFile, made: SheetFile): ReadonlySet<string> {
  const left = made.connectionPoints();
  const places = [...old.connectionPoints()].filter(([place, items]) => items.length > (left.get(place)?.length ?? 0));
  return new Set(places.map(([place]) => place));
}

/** How many ways lead from a point: along wires, and into pins. */
function branchesAt(sheet: SheetFile, point: SheetPoint): number {
  const place = key(point);
  const ends = sheet.connectionPoints().get(place) ?? [];
  const isPassed = ([a, b]: [SheetPoint, SheetPoint]) => key(a) !== place && key(b) !== place && onSegment(point, a, b);
  return (
    ends.filter((what) => /^(?:wire$|(?:sheet )?pin )/.test(what)).length + 2 * sheet.segments().filter(isPassed).length
  );
}

function strokeOf({ text }: SheetFile, wire: CstList): string {
  const stroke = child(wire, "stroke");
  return stroke ? textOf(text, stroke) : "";
}

function isWithin(wire: CstList, other: CstList): boolean {
  const [a, b] = wirePoints(other);
  return !!a && !!b && wirePoints(wire).every((point) => onSegment(point, a, b));
}

/** Whether some wires that lie within another leave no gap in it. */
function isCovered(wire: CstList, by: readonly CstList[]): boolean {
  const [start, end] = wirePoints(wire) as [SheetPoint, SheetPoint];
  const near = 1e-6;
  const along = ({ x, y }: SheetPoint) => Math.hypot(x - start.x, y - start.y);
  const spans = by.map((each) => wirePoints(each).map(along)).map((ends) => [Math.min(...ends), Math.max(...ends)]);
  let reach = 0;
  for (const [from, to] of spans.sort(([a], [b]) => a! - b!)) if (from! <= reach + near) reach = Math.max(reach, to!);
  return reach >= along(end) - near;
}
