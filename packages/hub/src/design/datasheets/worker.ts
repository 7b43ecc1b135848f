// Slow work on PDFs and pictures is done away from the hub's event loop: each job in a worker thread of its own, which
// is ended with it.

import { type Job, named, offThread } from "../../threads.js";
import type { readPdf, renderPage } from "../pdf/document.js";
import type { drawPicture, PictureJob } from "../pdf.js";

const PICTURE = new URL("../pdf.js", import.meta.url).href;
const DOCUMENT = new URL("../pdf/document.js", import.meta.url).href;

/** Answers a PNG in base64. */
export const pictureInWorker = (job: PictureJob) => inWorker(PICTURE, named<typeof drawPicture>("drawPicture"), [job]);

export const readInWorker = (file: string) => inWorker(DOCUMENT, named<typeof readPdf>("readPdf"), [file]);

export const renderInWorker = (...args: Parameters<typeof renderPage>) =>
  inWorker(DOCUMENT, named<typeof renderPage>("renderPage"), args);

/** A large PDF takes hundreds of megabytes. */
const MOST_WORKERS = 3;
let working = 0;
const waiting: (() => void)[] = [];

async function inWorker<Args extends unknown[], Answer>(module: string, job: Job<Args, Answer>, args: Args) {
  if (working < MOST_WORKERS) working++;
  else await new Promise<void>((start) => waiting.push(start));
  try {
    return await offThread(module, job, args, {
      // The drawing library would else load every font of the system; the worker registers the one that it needs.
      env: { DISABLE_SYSTEM_FONTS_LOAD: "1" },
      limit: { ms: 120_000, late: "Reading the PDF took too long." },
      silent: "The PDF reader stopped",
    });
  } finally {
    const next = waiting.shift();
    if (next) next();
    else working--;
  }
}
