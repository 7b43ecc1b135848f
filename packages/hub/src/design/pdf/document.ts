// Reads a PDF's text and draws its pages. Runs in the datasheet worker only: the reader is slow to load, and a PDF from
// a stranger may keep it busy for ever.

import { writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { basename, dirname, join } from "node:path";
import { isText, recordOf } from "@gavrovesk/protocol/json";
import { createCanvas } from "@napi-rs/canvas";
import {
  getDocument,
  type PDFDocumentProxy,
  type PDFPageProxy,
  Util,
  VerbosityLevel,
} from "pdfjs-dist/legacy/build/pdf.mjs";
import { readFile, replaceWith } from "../../files.js";
import { systemSans } from "../pdf.js";
import { layout, type TextRun } from "./layout.js";

export async function readPdf(file: string): Promise<{ title: string | null; pages: number; text: string[] }> {
  return opened(file, async (pdf) => {
    // Broken information and broken pages leave the rest readable.
    const { Title } = recordOf((await pdf.getMetadata().catch(() => null))?.info);
    const title = (isText(Title) ? Title : "").split(/[\r\n]+/).find((line) => line.trim());
    const text: string[] = [];
    for (let page = 1; page <= pdf.numPages; page++)
      text.push(
        await pdf
          .getPage(page)
          .then(pageText)
          .catch(() => ""),
      );
    return { title: title?.trim() ?? null, pages: pdf.numPages, text };
  });
}

async function pageText(page: PDFPageProxy): Promise<string> {
  const view = page.getViewport({ scale: 1 });
  const { items } = await page.getTextContent({ disableNormalization: true });
  page.cleanup();
  const runs = items.flatMap((item): TextRun[] => {
    if (!("str" in item)) return [];
    const [a, b, c, d, x, y] = Util.transform(view.transform, item.transform);
    const quarters = Math.round(Math.atan2(b, a) / (Math.PI / 2));
    return [{ s: item.str, x, y, w: item.width, h: Math.hypot(c, d) || 1, angle: ((quarters + 4) % 4) * 90 }];
  });
  return layout(runs);
}

/** An A0 page at 110 dpi has some 19 million. */
const MAX_PIXELS = 2 ** 25;

/** Writes one page, counted from 1, as a PNG. */
export function renderPage(file: string, number: number, dpi: number, out: string): Promise<void> {
  return opened(file, async (pdf) => {
    const page = await pdf.getPage(number);
    const { width, height } = page.getViewport({ scale: dpi / 72 });
    const viewport = page.getViewport({ scale: (dpi / 72) * Math.min(1, Math.sqrt(MAX_PIXELS / (width * height))) });
    const pixels = (length: number) => Math.max(1, Math.ceil(length - 1e-6));
    const canvas = createCanvas(pixels(viewport.width), pixels(viewport.height));
    await page.render({ canvas: canvas as never, viewport, background: "#ffffff" }).promise;
    await replaceWith(out, (temporary) => writeFile(temporary, canvas.toBuffer("image/png")));
  });
}

async function opened<T>(file: string, use: (pdf: PDFDocumentProxy) => Promise<T>): Promise<T> {
  const loading = getDocument({
    data: new Uint8Array(await readFile(file)),
    BinaryDataFactory: DataFiles,
    verbosity: VerbosityLevel.ERRORS,
    isEvalSupported: false,
  });
  try {
    return await use(await loading.promise);
  } finally {
    await loading.destroy();
  }
}

const READER = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
const FOLDERS = { cMapUrl: "cmaps", standardFontDataUrl: "standard_fonts", wasmUrl: "wasm" };

/** Gives the reader its character maps, fonts and image decoders. For its sans faces it gets the system's. */
class DataFiles {
  async fetch({ kind, filename }: { kind: keyof typeof FOLDERS; filename: string }): Promise<Uint8Array> {
    const style = /^LiberationSans-(Regular|Bold|Italic|BoldItalic)\.ttf$/.exec(filename)?.[1];
    const file = style
      ? await systemSans(style as Parameters<typeof systemSans>[0])
      : join(READER, FOLDERS[kind], basename(filename));
    if (file === null) throw new Error(`No font for ${filename}`);
    return new Uint8Array(await readFile(file));
  }
}
