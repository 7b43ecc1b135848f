// Order files as a fab reads them: unpacked by Python, and drawn by a Gerber reader that is neither ours nor KiCad's.

import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import parser from "gerber-parser";
import plotter from "gerber-plotter";
import { scratch, tool } from "../../../../testing/kicad.js";

type Point = [number, number];

export interface Drawn {
  name: string;
  /** Flashes, with the diameter of the round ones. A drill file's are its holes. */
  flashes: { at: Point; size: number }[];
  /** A drill file's are its slots. */
  strokes: { from: Point; to: Point; size: number }[];
  /** The corners of each filled region. */
  regions: Point[][];
}

export async function readZip(file: string): Promise<Drawn[]> {
  const folder = scratch("unzipped");
  tool("python3", ["-m", "zipfile", "-e", file, folder]);
  const names = readdirSync(folder).filter((name) => !name.endsWith(".gbrjob"));
  return Promise.all(names.map((name) => draw(name, readFileSync(join(folder, name), "utf8"))));
}

async function draw(name: string, text: string): Promise<Drawn> {
  const drawn: Drawn = { name, flashes: [], strokes: [], regions: [] };
  const diameters = new Map<string, number>();
  const reader = parser({ filetype: name.endsWith(".drl") ? "drill" : "gerber" });
  const shapes = reader.pipe(plotter({}));
  reader.end(text);
  await new Promise((resolve, reject) => {
    reader.on("error", reject);
    shapes.on("error", reject).on("end", resolve);
    shapes.on("data", ({ type, tool, shape, x, y, width, path }) => {
      if (type === "shape") diameters.set(tool, 2 * shape[0].r);
      if (type === "pad") drawn.flashes.push({ at: [x, y], size: diameters.get(tool)! });
      if (type === "fill") drawn.regions.push(path.map(({ end }: { end: Point }) => end));
      if (type === "stroke")
        for (const { start, end } of path) drawn.strokes.push({ from: start, to: end, size: width });
    });
  });
  return drawn;
}

export const areaOf = (corners: Point[]): number =>
  Math.abs(corners.reduce((sum, [x, y], i) => sum + x * corners.at(i - 1)![1] - y * corners.at(i - 1)![0], 0)) / 2;
