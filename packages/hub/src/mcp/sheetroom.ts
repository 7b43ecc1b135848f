// Where a sheet has room for new parts: what its drawing covers, with its texts, and the largest free rectangles.

import { atomsOf, type CstList, child, childrenOf } from "@gavrovesk/kicad/cst";
import { fieldAtoms, orientation, pointAt, properties, type SheetPoint } from "@gavrovesk/kicad/schematic";
import { addPoint, type Box, emptyBox } from "@gavrovesk/protocol/box";

const MARGIN = 12.7;
const GRID = 2.54;
/** What new parts keep from the drawing. */
const APART = 2.54;
/** What a small part takes with a label at each end. */
const LEAST = { short: 12.7, long: 25.4 };
const AREAS = 3;
/** What KiCad's title block takes of the lower right corner, margin included. */
const TITLE = { width: 120, height: 45 };

/** The largest free rectangles, inside the drawing too, none within another. */
export function freeAreas(drawn: readonly Box[], width: number, height: number): string {
  const [across, down] = [width, height].map((side) => Math.floor((side - 2 * MARGIN) / GRID)) as [number, number];
  const origin = Math.ceil(MARGIN / GRID) * GRID;
  const taken = Array.from({ length: down }, () => new Uint8Array(across));
  const cell = (mm: number) => (mm - origin) / GRID;
  const fill = ({ x1, y1, x2, y2 }: Box, apart = APART) => {
    for (let y = Math.max(0, Math.floor(cell(y1 - apart))); y < Math.min(down, Math.ceil(cell(y2 + apart))); y++)
      taken[y]!.fill(1, Math.max(0, Math.floor(cell(x1 - apart))), Math.max(0, Math.ceil(cell(x2 + apart))));
  };
  for (const box of drawn) fill(box);
  fill({ x1: width - TITLE.width, y1: height - TITLE.height, x2: width, y2: height }, 0);

  const found: string[] = [];
  while (found.length < AREAS) {
    const area = largestFree(taken);
    if (!area) break;
    const [x1 = 0, x2 = 0, y1 = 0, y2 = 0] = [area.x1, area.x2, area.y1, area.y2].map((at) => origin + at * GRID);
    found.push(`x ${x1.toFixed(2)}–${x2.toFixed(2)}, y ${y1.toFixed(2)}–${y2.toFixed(2)}`);
    fill({ x1, y1, x2, y2 }, 0);
  }
  return found.length > 0
    ? `Free areas for new parts with their labels, the largest first: ${found.join("; ")}.`
    : `No free area of ${LEAST.long} × ${LEAST.short} mm for new parts: move parts together, or use another sheet.`;
}

/** The largest rectangle of free cells that takes a part: for each row the free height above it, as in a histogram. */
function largestFree(taken: readonly Uint8Array[]): Box | null {
  const heights = new Uint16Array((taken[0]?.length ?? 0) + 1);
  const [short, long] = [LEAST.short, LEAST.long].map((side) => Math.round(side / GRID)) as [number, number];
  let best: Box | null = null;
  let most = 0;
  for (const [y, row] of taken.entries()) {
    const open: number[] = [];
    for (let x = 0; x < heights.length; x++) {
      if (x < row.length) heights[x] = row[x] ? 0 : heights[x]! + 1;
      while (open.length > 0 && heights[open.at(-1)!]! >= heights[x]!) {
        const height = heights[open.pop()!]!;
        const from = open.length > 0 ? open.at(-1)! + 1 : 0;
        const [less, more] = [Math.min(height, x - from), Math.max(height, x - from)];
        // a long strip takes few parts
        const worth = less * (less + more);
        if (less < short || more < long || worth <= most) continue;
        most = worth;
        best = { x1: from, x2: x, y1: y + 1 - height, y2: y + 1 };
      }
      open.push(x);
    }
  }
  return best;
}

/** The shown fields of a placed item. A symbol's turn and mirror with it. */
export function fieldBoxes(item: CstList): Box[] {
  const turn = Number(atomsOf(child(item, "at"))[2] ?? 0);
  const mirror = atomsOf(child(item, "mirror"))[0];
  const fields = new Map([...properties(item)].map(([name, value]) => [name.toLowerCase(), value]));
  return childrenOf(item, "property").flatMap((field) => {
    const written = fieldAtoms(field)[1]?.value ?? "";
    const value = written.replace(/\$\{([^}]*)\}/g, (all, name: string) => fields.get(name.toLowerCase()) ?? all);
    // The pages on which a label is used too are in no single file.
    if (isHidden(field) || value === "" || value === "~" || value.includes("{INTERSHEET_REFS}")) return [];
    if (item.name !== "symbol") return textBox(field, value);
    const at = pointAt(field);
    const place = orientation(at, turn, mirror);
    const { x1, y1, x2, y2 } = textBox(field, value);
    return boxAround([x1, x2].flatMap((x) => [y1, y2].map((y) => place({ x: x - at.x, y: at.y - y }))));
  });
}

/** KiCad has written `hide` in the text's form and in its effects, as a word and as a list. */
const isHidden = (text: CstList): boolean =>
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
  const [long, high] = [Math.max(...rows.map((row) => row.length)) * size, rows.length * size * 1.7];
  const justify = atomsOf(child(effects, "justify"));
  const share = (first: string, last: string) => (justify.includes(first) ? 0 : justify.includes(last) ? 1 : 0.5);
  const [along, below] = [-share("left", "right") * long, -share("top", "bottom") * high];
  // It is read from the bottom where it doesn't lie flat.
  const isFlat = Number(atomsOf(child(text, "at"))[2] ?? 0) % 180 === 0;
  return isFlat
    ? { x1: x + along, y1: y + below, x2: x + along + long, y2: y + below + high }
    : { x1: x + below, y1: y - along - long, x2: x + below + high, y2: y - along };
}

export function boxAround(points: Iterable<SheetPoint>): Box {
  const box = emptyBox();
  for (const { x, y } of points) addPoint(box, x, y);
  return box;
}
