// Slow work on PDFs and pictures is done away from the hub's event loop: each job in a worker thread of its own, which
// is ended with it.

import { Worker } from "node:worker_threads";
import type { DatasheetJob, DatasheetReply } from "./datasheet-worker.js";

const TIMEOUT_MS = 120_000;

/** Runs one job and answers its result. */
export function inWorker(job: DatasheetJob): Promise<string> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(new URL("./datasheet-worker.js", import.meta.url), {
      // The drawing library would else load every font of the system; the worker registers the one that it needs.
      env: { ...process.env, DISABLE_SYSTEM_FONTS_LOAD: "1" },
    });
    const settle = (act: () => void) => {
      clearTimeout(timer);
      worker.terminate();
      act();
    };
    const timer = setTimeout(() => settle(() => reject(new Error("Reading the PDF took too long."))), TIMEOUT_MS);
    worker.once("message", (reply: DatasheetReply) =>
      settle(() => (reply.ok ? resolve(reply.result) : reject(new Error(reply.error)))),
    );
    worker.once("error", (error) => settle(() => reject(error)));
    worker.once("exit", (code) => settle(() => reject(new Error(`The PDF reader stopped (exit ${code}).`))));
    worker.postMessage(job);
  });
}
