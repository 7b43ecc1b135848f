// One schematic sheet as it is drawn, for an agent that is about to place something on it.

import { readFile, stat } from "node:fs/promises";
import { join, posix } from "node:path";
import { atomsOf, type CstList, child, childrenOf } from "@gavrovesk/kicad/cst";
import {
  firstAtom,
  ownRefs,
  pointAt,
  properties,
  SchematicProject,
  type SheetFile,
  type SheetPoint,
  symbolPins,
  wirePoints,
} from "@gavrovesk/kicad/schematic";
import { addPoint, type Box, emptyBox } from "@gavrovesk/protocol/box";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { round4 } from "@gavrovesk/protocol/rounding";
import { z } from "zod";
import { listSchematics } from "../../kicad/designs.js";
import { mayHoldSheets, projectVars, readProject } from "../../kicad/project.js";
import { offThread } from "../../threads.js";
import { fail, lines, text } from "../answers.js";
import { designOf, sheetName, table } from "../design.js";
import { PAPER } from "../paper.js";
import { READS, tool } from "../registry.js";

/** A thread takes longer to start than a schematic of this size takes to read. */
const LARGE = 4 << 20;

export const sheetGet = tool(
  "sheet_get",
  {
    title: "Sheet layout",
    description:
      "One schematic sheet: its paper size, the parts on it with position and rotation, its labels, and a free area for new parts. All in millimetres with y growing downward, on a 1.27 mm grid; place parts on multiples of 2.54.",
    inputSchema: z.object({
      sheet: z.string().optional().describe("Sheet file or name; the root sheet when omitted"),
    }),
    annotations: READS,
  },
  async (chat, { sheet }) => {
    const { root, design } = await designOf(chat);
    const files = await listSchematics(root, design);
    const named = (file: string) => file === sheet || posix.basename(file, ".kicad_sch") === sheet;
    const file = sheet ? files.find(named) : design.sch;
    if (file === undefined) return fail(`No sheet ${sheet}. Sheets: ${files.join(", ")}`);
    if (file === null) return fail("This design has no schematic.");
    const sizes = await Promise.all(files.map(async (each) => (await stat(join(root, each))).size));
    const large = sizes.reduce((sum, size) => sum + size, 0) > LARGE;
    const asked: Parameters<typeof readSheet> = [root, files, design, file];
    return text(await (large ? offThread(import.meta.url, readSheet, asked) : readSheet(...asked)));
  },
);

/** Describes one of a project's sheet files. Threads call it. */
export async function readSheet(
  root: string,
  files: readonly string[],
  { pro, sch }: Design,
  file: string,
): Promise<string> {
  const read = async (each: string): Promise<[string, string][]> => {
    const data = await readFile(join(root, each));
    return each === file || each === sch || mayHoldSheets(data) ? [[each, data.toString("utf8")]] : [];
  };
  const texts = new Map((await Promise.all(files.map(read))).flat());
  const variables = projectVars(await readProject(root, pro), pro);
  const project = new SchematicProject(posix.basename(pro, ".kicad_pro"), sch ?? file, texts, variables);
  return describeSheet(project.sheet(file), files, project.instancePaths(file));
}

/** @param paths the sheet's uses in this project; its symbols also carry the references they have in others */
export function describeSheet(sheet: SheetFile, files: readonly string[], paths: readonly string[]): string {
  const { root } = sheet;
  const [size = "A4"] = atomsOf(child(root, "paper"));
  const [width, height] = paperOf(root);

  const extent = emptyBox();
  const cover = ({ x, y }: SheetPoint) => addPoint(extent, x, y);
  const parts: string[][] = [];
  for (const symbol of sheet.symbols()) {
    const at = pointAt(symbol);
    cover(at);
    const library = sheet.placedLib(symbol);
    if (library) for (const pin of symbolPins(symbol, library)) cover(pin.at);
    const id = firstAtom(symbol, "lib_id");
    if (id.startsWith("power:")) continue;
    const refs = [...new Set(ownRefs(symbol, paths))].join(" / ");
    const rotation = atomsOf(child(symbol, "at"))[2] ?? "0";
    parts.push([refs || "?", properties(symbol).get("Value") ?? "", id, spot(at), rotation]);
  }
  const labels = LABELS.flatMap(([kind, note]) =>
    childrenOf(root, kind).map((label) => {
      cover(pointAt(label));
      return `${atomsOf(label)[0] ?? ""}${note} at ${spot(pointAt(label))}`;
    }),
  );
  for (const kind of ["wire", "bus"]) for (const wire of childrenOf(root, kind)) wirePoints(wire).forEach(cover);
  for (const kind of ["sheet", "text_box"]) for (const box of childrenOf(root, kind)) cornersOf(box).forEach(cover);
  for (const image of childrenOf(root, "image")) imageCorners(image).forEach(cover);
  const flags = childrenOf(root, "no_connect").map((flag) => spot(pointAt(flag)));

  const { x1, y1, x2, y2 } = extent;
  const names = files.map(sheetName).join(", ");
  return lines([
    `# ${sheet.file}`,
    `Paper ${size}: ${width} × ${height} mm. Sheets in the project: ${names}`,
    x1 > x2 ? "Empty sheet." : `Drawing spans x ${x1}–${x2}, y ${y1}–${y2}.`,
    `Free area for new parts: ${freeArea(extent, width, height)}.`,
    parts.length > 0 ? table(["Ref", "Value", "Symbol", "At (x, y)", "Rotation"], parts) : "No parts yet.",
    labels.length > 0 ? `\nLabels: ${first80(labels)}` : "",
    flags.length > 0 ? `\nNo-connect flags at: ${first80(flags)}` : "",
  ]);
}

const LABELS = [
  ["label", ""],
  ["global_label", " (global)"],
  ["hierarchical_label", " (hierarchical)"],
] as const;

const spot = ({ x, y }: SheetPoint): string => `${x}, ${y}`;

const first80 = (all: readonly string[]): string =>
  all.slice(0, 80).join("; ") + (all.length > 80 ? ` …+${all.length - 80}` : "");

function paperOf(root: CstList): readonly [width: number, height: number] {
  const [name = "A4", ...more] = atomsOf(child(root, "paper"));
  const [width, height] = name === "User" ? ([Number(more[0]), Number(more[1])] as const) : (PAPER.get(name) ?? A4);
  return more.includes("portrait") ? [height, width] : [width, height];
}

const A4 = [297, 210] as const;

const MARGIN = 12.7;
const GRID = 2.54;
/** What new parts keep from the drawing. */
const APART = 15;

function freeArea({ x1, x2, y2 }: Box, width: number, height: number): string {
  if (x1 > x2) return `the whole sheet inside a ${MARGIN} mm margin`;
  const snap = (mm: number) => Math.round(mm / GRID) * GRID;
  const area = (left: number, right: number, top: number, bottom: number) =>
    `x ${left.toFixed(2)}–${right.toFixed(2)}, y ${top.toFixed(2)}–${bottom.toFixed(2)}`;
  const [left, right] = [snap(x2 + APART), snap(width - MARGIN)];
  const [top, bottom] = [snap(y2 + APART), snap(height - MARGIN)];
  if (right - left >= 40) return `${area(left, right, snap(MARGIN), bottom)} (right of the drawing)`;
  if (bottom - top >= 30) return `${area(snap(MARGIN), right, top, bottom)} (below the drawing)`;
  return "little: the drawing fills the sheet; consider a new sheet or a larger paper size";
}

/** The corners of what has its place at one of them. */
function cornersOf(box: CstList): SheetPoint[] {
  const { x, y } = pointAt(box);
  const [width = 0, height = 0] = atomsOf(child(box, "size")).map(Number);
  return [
    { x, y },
    { x: round4(x + width), y: round4(y + height) },
  ];
}

/** The corners of a picture, whose place is its middle. KiCad takes its size from the PNG's own resolution. */
function imageCorners(image: CstList): SheetPoint[] {
  const { x, y } = pointAt(image);
  const scale = Number(firstAtom(image, "scale") || 1);
  const png = Buffer.from(atomsOf(child(image, "data")).slice(0, 8).join(""), "base64");
  if (png.toString("latin1", 12, 16) !== "IHDR") return [{ x, y }];
  const density = png.indexOf("pHYs");
  const perMetre = density > 0 && density + 8 <= png.length ? png.readUInt32BE(density + 4) : 0;
  const perInch = Math.round(perMetre * 0.0254) || 300;
  const half = (pixels: number) => (pixels / perInch) * 12.7 * scale;
  const [dx, dy] = [half(png.readUInt32BE(16)), half(png.readUInt32BE(20))];
  return [
    { x: round4(x - dx), y: round4(y - dy) },
    { x: round4(x + dx), y: round4(y + dy) },
  ];
}
