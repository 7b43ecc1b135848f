// The paper, and KiCad's standard drawing sheet on it: the frame with its grid references, and the title block.

import type { Box } from "@gavrovesk/protocol/box";
import { PAPER } from "@gavrovesk/protocol/kicad/paper";
import { children } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, numberAt, part, wordAt, wordOf } from "./forms.js";
import { closed, rectangle } from "./geometry.js";
import { colored, line, type Pen, write } from "./layer.js";
import { shownText, type Variables } from "./text/markup.js";

/** No paper is larger, in mm. */
const LARGEST = 3048;

export function pageOf(root: Form): Box {
  const paper = part(root, "paper");
  const own = (index: number, usual: number) => Math.max(25, Math.min(LARGEST, numberAt(paper, index, usual)));
  const [long = own(1, 297), short = own(2, 210)] = PAPER.get(wordAt(paper, 0)) ?? [];
  const [x2, y2] = paper?.items.includes("portrait") ? [short, long] : [long, short];
  return { x1: 0, y1: 0, x2, y2 };
}

/** Where a sheet stands in its schematic. */
export interface SheetPlace {
  /** "/" for the root, else the names from there down: "/Power/". */
  path: string;
  /** The uuids from the root down, by which a symbol tells its uses apart; "" where they are not known. */
  uuidPath: string;
  /** Of its page. */
  number: string;
  /** Of all pages. */
  count: number;
  /** The project's text variables. */
  variables?: readonly (readonly [name: string, value: string])[];
}

/** As KiCad shows a sheet that is opened by itself. */
export const ALONE: SheetPlace = { path: "/", uuidPath: "", number: "1", count: 1 };

/**
 * A file's variables: its title block's, and the project's, which a board has as KiCad last copied them.
 */
export function fileVariables(
  root: Form,
  fileName: string,
  { path, number, count, variables = [] }: SheetPlace,
): Variables {
  const block = part(root, "title_block");
  const copied = children(root, "property").map((property) => [wordAt(property, 0), wordAt(property, 1)] as const);
  const project = new Map([...variables, ...copied]);
  // A title may itself be the project's variable of that name.
  const filled = (text: string) => shownText(text, (name) => project.get(name));
  const values = new Map([
    ...project,
    ["TITLE", filled(wordOf(block, "title"))],
    ["ISSUE_DATE", filled(wordOf(block, "date"))],
    ["REVISION", filled(wordOf(block, "rev"))],
    ["COMPANY", filled(wordOf(block, "company"))],
    ["PAPER", wordOf(root, "paper")],
    ["FILENAME", fileName],
    ["SHEETPATH", path],
    ["#", number],
    ["##", String(count)],
  ]);
  for (let i = 1; i <= 9; i++) values.set(`COMMENT${i}`, "");
  for (const comment of block ? children(block, "comment") : [])
    values.set(`COMMENT${wordAt(comment, 0)}`, filled(wordAt(comment, 1)));
  for (const [name, value] of copied) values.set(name, value);
  return (name) => values.get(name);
}

const MARGIN = 10;
const PEN = 0.15;
const GRID = 50;

// The title block is measured from the frame's lower right corner, leftwards and upwards.
const RULES = [
  closed(rectangle(110, 34, 2, 2)),
  ...[5.5, 8.5, 12.5, 18.5].map((y) => [110, y, 2, y]),
  [90, 8.5, 90, 5.5],
  [26, 8.5, 26, 2],
];

const ENTRIES: [label: string, variables: string, x: number, y: number, style?: "bold" | "title"][] = [
  ["KiCad E.D.A.", "", 109, 4.1],
  ["Id: ", "#/##", 24, 4.1],
  ["Size: ", "PAPER", 109, 6.9],
  ["Date: ", "ISSUE_DATE", 87, 6.9],
  ["Rev: ", "REVISION", 24, 6.9, "bold"],
  ["Title: ", "TITLE", 109, 10.7, "title"],
  ["File: ", "FILENAME", 109, 14.3],
  ["Sheet: ", "SHEETPATH", 109, 17],
  ["", "COMPANY", 109, 20, "bold"],
  ["", "COMMENT1", 109, 23],
  ["", "COMMENT2", 109, 26],
  ["", "COMMENT3", 109, 29],
  ["", "COMMENT4", 109, 32],
];

export function paintDrawingSheet(pen: Pen, page: Box, variables: Variables, edgeColor: string): void {
  const [right, bottom] = [page.x2 - MARGIN, page.y2 - MARGIN];
  const put = (text: string, x: number, y: number, size: number, alignX: number, style?: string) => {
    const thickness = style ? size / 5 : PEN;
    const italic = style === "title";
    write(pen, { text, x, y, angle: 0, width: size, height: size, thickness, alignX, alignY: 0.5, italic });
  };
  line(colored(pen, edgeColor), closed(rectangle(0, 0, page.x2, page.y2)), 0);
  for (const inset of [0, 2])
    line(pen, closed(rectangle(MARGIN + inset, MARGIN + inset, right - inset, bottom - inset)), PEN);
  for (let i = 0, x = MARGIN; x < right; i++, x += GRID)
    for (const y of [MARGIN, bottom - 2]) {
      if (i > 0) line(pen, [x, y, x, y + 2], PEN);
      if (x + GRID / 2 < right) put(String(i + 1), x + GRID / 2, y + 1, 1.3, 0);
    }
  for (let i = 0, y = MARGIN; y < bottom; i++, y += GRID)
    for (const x of [MARGIN, right - 2]) {
      if (i > 0) line(pen, [x, y, x + 2, y], PEN);
      if (y + GRID / 2 < bottom) put(String.fromCharCode(65 + (i % 26)), x + 1, y + GRID / 2, 1.3, 0.5);
    }
  for (const rule of RULES) line({ ...pen, at: [-1, 0, 0, -1, right, bottom] }, rule, PEN);
  for (const [label, names, x, y, style] of ENTRIES) {
    const written = names.split("/").map((name) => variables(name) ?? "");
    put(label + shownText(written.join("/"), variables), right - x, bottom - y, style === "title" ? 2 : 1.5, 0, style);
  }
}
