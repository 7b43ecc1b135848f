// The worker thread that `inWorker` starts: one job in, one reply out.

import { parentPort } from "node:worker_threads";
import { drawPicture, type PictureJob } from "./pdf.js";

export type DatasheetJob = PictureJob;

export type DatasheetReply = { ok: true; result: string } | { ok: false; error: string };

parentPort?.once("message", async (job: DatasheetJob) => {
  let reply: DatasheetReply;
  try {
    reply = { ok: true, result: await drawPicture(job) };
  } catch (error) {
    reply = { ok: false, error: error instanceof Error ? error.message : String(error) };
  }
  parentPort?.postMessage(reply);
});
