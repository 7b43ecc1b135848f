// How far the texts of a sheet reach: those of labels, of parts' fields, and free ones. KiCad's letters differ in
// width, so a length is about right.

import { addPoint, type Box, emptyBox } from "@gavrovesk/protocol/box";
import { atomsOf, type CstList, child, childrenOf } from "./cst.js";
import { angleAt, fieldAtoms, orientation, pointAt, properties, type SheetPoint } from "./schematic.js";

export const fieldBoxes = (item: CstList): Box[] => shownFields(item).map(({ box }) => box);

/** The shown fields of a placed item, and how far they reach. A symbol's turn and mirror with it. */
export function shownFields(item: CstList): { field: CstList; box: Box }[] {
  const turn = angleAt(item);
  const mirror = atomsOf(child(item, "mirror"))[0];
  const fields = new Map([...properties(item)].map(([name, value]) => [name.toLowerCase(), value]));
  return childrenOf(item, "property").flatMap((field) => {
    const written = fieldAtoms(field)[1]?.value ?? "";
    const value = written.replace(/\$\{([^}]*)\}/g, (all, name: string) => fields.get(name.toLowerCase()) ?? all);
    // The pages on which a label is used too are in no single file.
    if (isHidden(field) || value === "" || value === "~" || value.includes("{INTERSHEET_REFS}")) return [];
    if (item.name !== "symbol") return { field, box: textBox(field, value) };
    const at = pointAt(field);
    const place = orientation(at, turn, mirror);
    const { x1, y1, x2, y2 } = textBox(field, value);
    const corners = [x1, x2].flatMap((x) => [y1, y2].map((y) => place({ x: x - at.x, y: at.y - y })));
    return { field, box: boxAround(corners) };
  });
}

/**
 * Whether a text is hidden, or a symbol's pin numbers. KiCad has written `hide` there and in the
 * effects, as a word and as a list.
 */
export const isHidden = (text: CstList): boolean =>
  [text, child(text, "effects")].some((list) => {
    const hide = list && child(list, "hide");
    if (hide) return atomsOf(hide)[0] !== "no";
    return list?.items.some((item) => item.kind === "atom" && !item.quoted && item.value === "hide");
  });

/** About where a text reaches, whose letters are as wide as capitals. KiCad centres it unless it is justified. */
export function textBox(text: CstList, written = atomsOf(text)[0] ?? ""): Box {
  const { x, y } = pointAt(text);
  const effects = child(text, "effects") ?? text;
  const [size = 1.27] = atomsOf(child(child(effects, "font") ?? effects, "size")).map(Number);
  const rows = written.split("\n");
  const [long, high] = [Math.max(...rows.map((row) => row.length)) * size, (rows.length * 1.7 - 0.7) * size];
  const justify = atomsOf(child(effects, "justify"));
  const share = (first: string, last: string) => (justify.includes(first) ? 0 : justify.includes(last) ? 1 : 0.5);
  const [along, below] = [-share("left", "right") * long, -share("top", "bottom") * high];
  // It is read from the bottom where it doesn't lie flat.
  return isFlat(text)
    ? { x1: x + along, y1: y + below, x2: x + along + long, y2: y + below + high }
    : { x1: x + below, y1: y - along - long, x2: x + below + high, y2: y - along };
}

const isFlat = (text: CstList): boolean => angleAt(text) % 180 === 0;

/** How much further than its text a label reaches above and below, in mm at the usual size. */
const AROUND = new Map([
  // it stands on its wire, with a gap
  ["label", [0.7, -0.58]],
  // it has a frame
  ["global_label", [0.6, 0.6]],
]);

/** About where a label reaches. The flags of those that lead to other sheets are about two letters long. */
export function labelBox(label: CstList): Box {
  const [above = 0, below = 0] = AROUND.get(label.name) ?? [];
  const { x1, y1, x2, y2 } = textBox(label, `${atomsOf(label)[0] ?? ""}${label.name === "label" ? "" : "  "}`);
  return isFlat(label) ? { x1, y1: y1 - above, x2, y2: y2 + below } : { x1: x1 - above, y1, x2: x2 + below, y2 };
}

export function boxAround(points: Iterable<SheetPoint>): Box {
  const box = emptyBox();
  for (const { x, y } of points) addPoint(box, x, y);
  return box;
}
