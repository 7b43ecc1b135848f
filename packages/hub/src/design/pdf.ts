// Draws pictures with the 2D drawing library. Runs in the datasheet worker only: the library is slow to load, and it
// draws on the thread that calls it.

import { win32 } from "node:path";
import { createCanvas, GlobalFonts, loadImage } from "@napi-rs/canvas";
import { run } from "../run.js";

/** In pixels. */
export type PictureLine = [x1: number, y1: number, x2: number, y2: number];

export interface PictureMark {
  text: string;
  /** The text's centre, in pixels. */
  x: number;
  y: number;
  /** Such as "#0b3d91". */
  color: string;
}

export interface PictureJob {
  svg: string;
  width: number;
  height: number;
  lines: PictureLine[];
  marks: PictureMark[];
}

/** An SVG on white with lines and labels over it, as a PNG in base64. */
export async function drawPicture({ svg, width, height, lines, marks }: PictureJob): Promise<string> {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext("2d");
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, width, height);
  context.drawImage(await loadImage(Buffer.from(svg)), 0, 0, width, height);

  context.lineWidth = 1;
  context.strokeStyle = "rgba(0, 0, 0, 0.15)";
  for (const [x1, y1, x2, y2] of lines) {
    context.beginPath();
    context.moveTo(x1, y1);
    context.lineTo(x2, y2);
    context.stroke();
  }

  const face = await systemSans("Regular");
  if (face !== null && GlobalFonts.registerFromPath(face, "Labels")) {
    context.font = "13px Labels";
    context.textAlign = "center";
    context.textBaseline = "middle";
    context.lineWidth = 3;
    context.strokeStyle = "rgba(255, 255, 255, 0.9)";
    for (const { text, x, y, color } of marks) {
      context.strokeText(text, x, y);
      context.fillStyle = color;
      context.fillText(text, x, y);
    }
  }
  return canvas.toBuffer("image/png").toString("base64");
}

/** How each system names the faces of its sans font: the ends of file names, and fontconfig's style. */
const STYLES = {
  Regular: { mac: "", windows: "", fontconfig: "Regular" },
  Bold: { mac: " Bold", windows: "bd", fontconfig: "Bold" },
  Italic: { mac: " Italic", windows: "i", fontconfig: "Italic" },
  BoldItalic: { mac: " Bold Italic", windows: "bi", fontconfig: "Bold Italic" },
} as const;

/** The font file of the system's Arial, or of what stands in for it. */
export async function systemSans(style: keyof typeof STYLES): Promise<string | null> {
  const { mac, windows, fontconfig } = STYLES[style];
  if (process.platform === "darwin") return `/System/Library/Fonts/Supplemental/Arial${mac}.ttf`;
  if (process.platform === "win32") {
    const system = process.env.SystemRoot || process.env.windir || "C:\\Windows";
    return win32.join(system, "Fonts", `arial${windows}.ttf`);
  }
  const found = await run("fc-match", ["-f", "%{file}", `Arial:style=${fontconfig}`], { timeoutMs: 10_000 });
  return (!found.error && found.stdout.trim()) || null;
}
