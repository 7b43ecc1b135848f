// One schematic sheet as it is drawn, for an agent that is about to place something on it.

import { stat } from "node:fs/promises";
import { join, posix } from "node:path";
import { atomsOf, type CstList, child, childrenOf } from "@gavrovesk/kicad/cst";
import {
  firstAtom,
  ownRefs,
  paperOf,
  pieces,
  pointAt,
  properties,
  SchematicProject,
  type SheetFile,
  type SheetPoint,
  symbolPins,
  unitAndStyle,
  wirePoints,
} from "@gavrovesk/kicad/schematic";
import { boxAround, fieldBoxes, labelBox, textBox } from "@gavrovesk/kicad/sheettexts";
import { bodyBox } from "@gavrovesk/kicad/swap";
import { addPoint, type Box, emptyBox } from "@gavrovesk/protocol/box";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import { round2, round4 } from "@gavrovesk/protocol/rounding";
import { joined, labelled } from "@gavrovesk/protocol/text";
import { z } from "zod";
import { sheetCalled } from "../../design/sheets.js";
import { readFile } from "../../files.js";
import { allSchematics, unusedSheets } from "../../kicad/designs.js";
import { mayHoldSheets, projectVars, readProject } from "../../kicad/project.js";
import { offThread } from "../../threads.js";
import { fail, lines, text } from "../answers.js";
import { designOf, table, valueAsFitted } from "../design.js";
import { READS, tool } from "../registry.js";
import { freeAreas } from "../sheetroom.js";

/** A thread takes longer to start than a schematic of this size takes to read. */
const LARGE = 4 << 20;

export const sheetGet = tool(
  "sheet_get",
  {
    title: "Sheet layout",
    description:
      "One schematic sheet: its paper size, the parts on it with position and rotation, its labels, and the largest free areas for new parts. All in millimetres with y growing downward, on a 1.27 mm grid; place parts on multiples of 2.54.",
    inputSchema: z.object({
      sheet: z.string().optional().describe("Sheet file or name; the root sheet when omitted"),
    }),
    annotations: READS,
  },
  async (chat, { sheet }) => {
    const { root, design } = await designOf(chat);
    const files = await allSchematics(root, design);
    const called = sheet ? await sheetCalled(root, design, files, sheet) : { file: design.sch };
    if (!called) return fail(`No sheet ${sheet}. Sheets: ${files.join(", ")}`);
    if (typeof called === "string") return fail(called);
    const { file } = called;
    if (file === null) return fail("This design has no schematic.");
    const sizes = await Promise.all(files.map(async (each) => (await stat(join(root, each))).size));
    const large = sizes.reduce((sum, size) => sum + size, 0) > LARGE;
    const asked: Parameters<typeof readSheet> = [root, files, design, file];
    return text(await (large ? offThread(import.meta.url, readSheet, asked) : readSheet(...asked)));
  },
);

/** Describes one of a project's sheet files. Threads call it. */
export async function readSheet(root: string, files: readonly string[], design: Design, file: string): Promise<string> {
  const { pro, sch } = design;
  const read = async (each: string): Promise<[string, string][]> => {
    const data = await readFile(join(root, each));
    return each === file || each === sch || mayHoldSheets(data) ? [[each, data.toString("utf8")]] : [];
  };
  const texts = new Map((await Promise.all(files.map(read))).flat());
  const variables = projectVars(await readProject(root, pro), pro);
  const project = new SchematicProject(posix.basename(pro, ".kicad_pro"), sch ?? file, texts, variables);
  const [unused] = await unusedSheets(root, design, [file]);
  return describeSheet(project.sheet(file), files, project.instancePaths(file), unused !== undefined);
}

/** @param paths the sheet's uses in this project; its symbols also carry the references they have in others */
export function describeSheet(
  sheet: SheetFile,
  files: readonly string[],
  paths: readonly string[],
  unused = false,
): string {
  const { root } = sheet;
  const [size = "A4"] = atomsOf(child(root, "paper"));
  const [width, height] = paperOf(root);

  const drawn: Box[] = [];
  const cover = (...points: readonly SheetPoint[]) => drawn.push(boxAround(points));
  /** Bodies and the texts of parts and labels, which reach past the points that they are placed and joined by. */
  const beside = ["symbol", "sheet", ...LABELS.map(([kind]) => kind)].flatMap((kind) =>
    childrenOf(root, kind).flatMap(fieldBoxes),
  );
  const parts: string[][] = [];
  for (const symbol of sheet.symbols()) {
    const at = pointAt(symbol);
    const library = sheet.placedLib(symbol);
    cover(at, ...(library ? symbolPins(symbol, library).map((pin) => pin.at) : []));
    const body = library && bodyBox(symbol, library);
    if (body) beside.push({ x1: body.x0, y1: body.y0, x2: body.x1, y2: body.y1 });
    const id = firstAtom(symbol, "lib_id");
    if (id.startsWith("power:") || (library && child(library, "power"))) continue;
    const refs = [...new Set(ownRefs(symbol, paths))].join(" / ");
    const hasUnits = library && childrenOf(library, "symbol").some((drawing) => (unitAndStyle(drawing)?.[0] ?? 0) > 1);
    const unit = hasUnits ? ` unit ${firstAtom(symbol, "unit") || 1}` : "";
    const rotation = joined(
      [atomsOf(child(symbol, "at"))[2] ?? "0", labelled("mirror ", firstAtom(symbol, "mirror"))],
      ", ",
    );
    const fields = properties(symbol);
    const drawn = fields.get("Value") ?? "";
    const value = valueAsFitted({ value: drawn, ...unfittedBy(firstAtom(symbol, "dnp") === "yes", drawn, fields) });
    parts.push([(refs || "?") + unit, value, id, spot(at), rotation]);
  }
  const labels = LABELS.flatMap(([kind, note]) =>
    childrenOf(root, kind).map((label) => {
      cover(pointAt(label));
      beside.push(labelBox(label));
      return `${atomsOf(label)[0] ?? ""}${note} at ${spot(pointAt(label))}`;
    }),
  );
  for (const kind of ["wire", "bus", "polyline", "bezier"])
    for (const line of childrenOf(root, kind)) for (const piece of pieces(wirePoints(line))) cover(...piece);
  for (const kind of ["sheet", "text_box", "table_cell"])
    for (const box of childrenOf(root, kind)) cover(...cornersOf(box));
  for (const text of childrenOf(root, "text")) drawn.push(textBox(text));
  for (const frame of childrenOf(root, "rectangle")) for (const side of frameSides(frame)) cover(...side);
  for (const image of childrenOf(root, "image")) cover(...imageCorners(image));
  const sheets = sheet
    .sheets()
    .flatMap(({ name, file, node }) => (file ? `${name} (${file}) at ${spot(pointAt(node))}` : []));
  const flags = childrenOf(root, "no_connect").map((flag) => spot(pointAt(flag)));

  const { x1, y1, x2, y2 } = around(drawn);
  const names = sheetLabels(files).join(", ");
  return lines([
    `# ${sheet.file}`,
    unused ? "No sheet of the design draws this file: parts of the same reference in the design are others." : "",
    `Paper ${size}: ${width} × ${height} mm. Sheets in the project: ${names}`,
    x1 > x2 ? "Empty sheet." : `Drawing spans x ${round2(x1)}–${round2(x2)}, y ${round2(y1)}–${round2(y2)}.`,
    freeAreas([...drawn, ...beside], width, height),
    parts.length > 0 ? table(["Ref", "Value", "Symbol", "At (x, y)", "Rotation"], parts) : "No parts yet.",
    sheets.length > 0 ? `\nSheets on it: ${first80(sheets)}` : "",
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

const around = (boxes: readonly Box[]): Box => {
  const all = emptyBox();
  for (const { x1, y1, x2, y2 } of boxes) {
    addPoint(all, x1, y1);
    addPoint(all, x2, y2);
  }
  return all;
};

/** A frame around a block leaves room inside it. */
function frameSides(frame: CstList): [SheetPoint, SheetPoint][] {
  const [[x1 = 0, y1 = 0], [x2 = 0, y2 = 0]] = [child(frame, "start"), child(frame, "end")].map((end) =>
    atomsOf(end).map(Number),
  ) as [number[], number[]];
  const corners = [
    { x: x1, y: y1 },
    { x: x2, y: y1 },
    { x: x2, y: y2 },
    { x: x1, y: y2 },
    { x: x1, y: y1 },
  ];
  return pieces(corners);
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
