// What every worker thread runs: it takes jobs from its `Thread`, one at a time, until it is ended.

import { getHeapStatistics } from "node:v8";
import { parentPort, workerData } from "node:worker_threads";
import {
  errorOf,
  type FromThread,
  failureOf,
  handedOver,
  type JobMessage,
  type Outcome,
  type ToThread,
} from "./crossing.js";

const port = parentPort!;
const send = (message: FromThread, moved?: readonly ArrayBuffer[]) => port.postMessage(message, moved);

const pieces = new Map<number, string[]>();
let running: { job: number; signals: Map<number, AbortController> } | undefined;
const questions = new Map<number, (outcome: Outcome) => void>();
let asked = 0;

port.on("message", (message: ToThread) => {
  switch (message.kind) {
    case "job":
      return run(message);
    case "piece":
      return pieces.set(message.arg, [...(pieces.get(message.arg) ?? []), message.text]);
    case "abort":
      return running?.job === message.job && running.signals.get(message.arg)?.abort();
    case "answer":
      questions.get(message.question)?.(message);
      return questions.delete(message.question);
  }
});

// A module that can't be loaded fails the job that needs it.
for (const module of workerData as string[]) import(module).catch(() => {});

async function run(message: JobMessage): Promise<void> {
  const { job, module, name } = message;
  running = { job, signals: new Map() };
  try {
    const args = message.args.map((_, arg) => argument(message, arg));
    pieces.clear();
    const call: unknown = (await import(module))[name];
    if (typeof call !== "function") throw new TypeError(`${module} exports no function ${name}.`);
    const value = await call(...args);
    send({ kind: "done", job, value, tidy: isTidy() }, handedOver.get(value));
  } catch (error) {
    send({ kind: "done", job, failure: failureOf(error) });
  }
}

/** More than a middling board takes. */
const LARGE_HEAP = 128 << 20;

/** Whether the job has left nothing behind: no question whose answer would set it to work again, and no large heap. */
const isTidy = () => questions.size === 0 && getHeapStatistics().total_heap_size < LARGE_HEAP;

function argument({ job, args, crossings }: JobMessage, arg: number): unknown {
  switch (crossings[arg]) {
    case "pieces":
      return pieces.get(arg)!.join("");
    case "tell":
      return (...told: unknown[]) => send({ kind: "tell", job, arg, args: told });
    case "ask":
      return Object.fromEntries((args[arg] as string[]).map((name) => [name, asking(job, arg, name)]));
    case "signal": {
      const stop = new AbortController();
      if (args[arg]) stop.abort();
      running!.signals.set(arg, stop);
      return stop.signal;
    }
    default:
      return args[arg];
  }
}

const asking =
  (job: number, arg: number, name: string) =>
  (...args: unknown[]) =>
    new Promise((resolve, reject) => {
      const question = ++asked;
      send({ kind: "ask", job, question, arg, name, args });
      questions.set(question, ({ value, failure }) => (failure ? reject(errorOf(failure)) : resolve(value)));
    });
