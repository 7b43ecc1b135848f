// A picture of an area of a board, for agents to look at: KiCad plots the board, the plot is cut to the area, and a
// grid in millimetres and the parts' references are drawn over it.

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { listsNamed } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { round3 } from "@gavrovesk/protocol/rounding";
import { pictureInWorker } from "../design/datasheets/worker.js";
import type { PictureLine, PictureMark } from "../design/pdf.js";
import { readFile } from "../files.js";
import { MB, run } from "../run.js";
import { type BoardPlace, boardThread } from "../threads/boardthread.js";
import type { Kicad } from "./register.js";
import { inScratchFolder } from "./scratch.js";
import { cliFailure, kicadEnv } from "./settings.js";

/** In board millimetres, y downward; (x1, y1) is the top left corner. */
export interface PictureBox {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

export interface PictureInput {
  kicad: Kicad;
  board: BoardPlace;
  /** The layers to plot, in order. */
  layers: readonly string[];
  box: PictureBox;
  /** Whether zone fills are drawn. */
  fills: boolean;
}

/** In pixels. */
export const MAX_SIDE = 1200;
export const MAX_PX_PER_MM = 100;

const GRID_STEPS = [0.5, 1, 2, 5, 10, 20, 50, 100];
const GRID_COLOR = "#555555";
const FRONT_COLOR = "#000000";
const BACK_COLOR = "#0b3d91";

/** A grid label or a part's reference, centred on its point. */
export type GridMark = PictureMark;

/** Answers a PNG as base64 text. */
export async function boardPicture(input: PictureInput): Promise<{ png: string; pxPerMm: number }> {
  const { kicad, board, layers, box, fills } = input;
  const w = box.x2 - box.x1;
  const h = box.y2 - box.y1;
  if (!(w > 0 && h > 0)) throw new Error("The area has no size.");
  const px = Math.min(MAX_SIDE / w, MAX_SIDE / h, MAX_PX_PER_MM);
  const width = Math.max(1, Math.round(w * px));
  const height = Math.max(1, Math.round(h * px));

  const { plot, parts } = await inScratchFolder(kicad, "gavrovesk-picture-", async (folder) => {
    const file = join(folder, "board.kicad_pcb");
    const svg = join(folder, "board.svg");
    const parts = await boardThread.ask(board, import.meta.url, writeForPlot, [file, fills, box]);
    const options = ["--mode-single", "--exclude-drawing-sheet", "--layers", layers.join(","), "-o", svg];
    const { error, stderr } = await run(kicad.cli, ["pcb", "export", "svg", ...options, file], {
      cwd: folder,
      env: await kicadEnv(kicad),
      timeoutMs: 60_000,
      maxBuffer: 8 * MB,
    });
    const plotted = await readFile(svg, "utf8").catch(() => null);
    if (plotted === null)
      throw new Error(await cliFailure("The board picture", stderr || (error?.message ?? ""), file, kicad));
    return { plot: plotted, parts };
  });

  const { lines, marks } = grid(box, px, height, width);
  for (const { ref, x, y, back } of parts)
    marks.push({ text: ref, x: (x - box.x1) * px, y: (y - box.y1) * px, color: back ? BACK_COLOR : FRONT_COLOR });
  const svg = cropped(plot, box, width, height);
  return { png: await pictureInWorker({ svg, width, height, lines, marks }), pxPerMm: px };
}

interface PicturePart {
  ref: string;
  x: number;
  y: number;
  back: boolean;
}

/** Writes the board for KiCad to plot, and answers the parts in the box. The board's thread calls it. */
export function writeForPlot(board: BoardFile, file: string, fills: boolean, box: PictureBox): PicturePart[] {
  writeFileSync(file, fills ? board.text : withoutFills(board));
  return board.footprints().flatMap(({ reference: ref, at: [x, y], side }) => {
    const isShown = ref !== "" && x >= box.x1 && x <= box.x2 && y >= box.y1 && y <= box.y2;
    return isShown ? { ref, x, y, back: side === "back" } : [];
  });
}

/** KiCad's plot of the whole page, showing only the box, at so many pixels. */
export function cropped(svg: string, box: PictureBox, width: number, height: number): string {
  const tag = /<svg\s[^>]*>/.exec(svg)?.[0] ?? "";
  const page = /\swidth\s*=\s*["']\s*([\d.]+)\s*(mm|cm)\s*["']/.exec(tag);
  const view = /\sviewBox\s*=\s*["']([^"']*)["']/
    .exec(tag)?.[1]
    ?.trim()
    .split(/[\s,]+/)
    .map(Number);
  const pageWidth = page ? Number(page[1]) * (page[2] === "cm" ? 10 : 1) : 0;
  if (!(pageWidth > 0) || view?.length !== 4 || !view.every(Number.isFinite))
    throw new Error("KiCad's plot has no size to cut it by.");
  const [x, y, viewWidth] = view as [number, number, number, number];
  const perMm = viewWidth / pageWidth;
  const shown = [x + box.x1 * perMm, y + box.y1 * perMm, (box.x2 - box.x1) * perMm, (box.y2 - box.y1) * perMm];
  const set = (text: string, name: string, value: string | number) =>
    text.replace(new RegExp(`(\\s${name}\\s*=\\s*)(?:"[^"]*"|'[^']*')`), `$1"${value}"`);
  const cut = set(set(set(tag, "width", width), "height", height), "viewBox", shown.map(round3).join(" "));
  return svg.replace(tag, () => cut);
}

/** Lines at round millimetres with their labels, for a picture of the box at so many pixels a millimetre. */
export function grid(
  box: PictureBox,
  px: number,
  height: number,
  width: number,
): { lines: PictureLine[]; marks: GridMark[] } {
  const longer = Math.max(box.x2 - box.x1, box.y2 - box.y1);
  const step = GRID_STEPS.find((each) => longer / each <= 12) ?? 200;
  const lines: PictureLine[] = [];
  const marks: GridMark[] = [];
  for (let i = Math.ceil(box.x1 / step); i * step <= box.x2; i++) {
    const x = (i * step - box.x1) * px;
    lines.push([x, 0, x, height]);
    marks.push({ text: `${round3(i * step)}`, x, y: 10, color: GRID_COLOR });
  }
  for (let i = Math.ceil(box.y1 / step); i * step <= box.y2; i++) {
    const y = (i * step - box.y1) * px;
    lines.push([0, y, width, y]);
    marks.push({ text: `${round3(i * step)}`, x: 20, y, color: GRID_COLOR });
  }
  return { lines, marks };
}

/** The board's text without what its zones are filled with, so that a pour hides nothing. */
export function withoutFills(board: BoardFile): string {
  const edit = new TextEdit(board.text);
  for (const fill of listsNamed(board.root, "filled_polygon")) edit.remove(fill);
  return edit.apply();
}
