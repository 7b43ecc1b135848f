// The program of a board edit's thread.

import { parentPort, workerData } from "node:worker_threads";
import type { FromThread, HubCalls, ToThread } from "./job.js";
import { drawStep } from "./routing.js";
import { runEdit } from "./run.js";

const JOBS = { runEdit, drawStep };

/** What the thread does, and ends with. */
export type EditJobs = typeof JOBS;

const port = parentPort!;
const tell = (message: FromThread, moved: readonly ArrayBuffer[] = []) => port.postMessage(message, moved);

const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
let asked = 0;
const ask = (call: keyof HubCalls, args: unknown[]) =>
  new Promise((resolve, reject) => {
    waiting.set(++asked, { resolve, reject });
    tell({ ask: asked, call, args });
  });
const hub = new Proxy({} as HubCalls, {
  get:
    (_, call) =>
    (...args: unknown[]) =>
      ask(call as keyof HubCalls, args),
});

const stop = new AbortController();
port.on("message", (message: ToThread) => {
  if ("stop" in message) return stop.abort();
  const question = waiting.get(message.answer);
  waiting.delete(message.answer);
  if (message.failed === undefined) question?.resolve(message.value);
  else question?.reject(new Error(message.failed));
});

try {
  const { name, job } = workerData as { name: keyof EditJobs; job: never };
  const done = await JOBS[name](job, hub, stop.signal);
  const writes = "writes" in done ? done.writes : [];
  const moved = writes.flatMap(({ data }) => (data instanceof Uint8Array ? (data.buffer as ArrayBuffer) : []));
  tell({ done }, moved);
} catch (error) {
  tell({ failed: (error as Error).message });
}
port.close();
