// Slow work on PDFs and pictures is done away from the hub's event loop: each job in a worker thread of its own, which
// is ended with it.

import { named, offThread } from "../threads.js";
import type { drawPicture, PictureJob } from "./pdf.js";

export type DatasheetJob = PictureJob;

const PDF = new URL("./pdf.js", import.meta.url).href;

/** Runs one job and answers its result. */
export function inWorker(job: DatasheetJob): Promise<string> {
  return offThread(PDF, named<typeof drawPicture>("drawPicture"), [job], {
    // The drawing library would else load every font of the system; the worker registers the one that it needs.
    env: { DISABLE_SYSTEM_FONTS_LOAD: "1" },
    limit: { ms: 120_000, late: "Reading the PDF took too long." },
    silent: "The PDF reader stopped",
  });
}
