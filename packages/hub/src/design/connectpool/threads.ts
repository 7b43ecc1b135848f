// Runs the searches of the router, which take from seconds to many minutes, each in a thread of its own that ends with it.

import { setImmediate } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import type { BoardFile } from "@gavrovesk/kicad/board";
import type { ClearanceRules, ConnectResult, ConnectSpec } from "@gavrovesk/kicad/route";
import type { RouteStepResult, RouteStepSpec } from "@gavrovesk/kicad/steproute";
import type { ConnectJob, ConnectReply } from "../connect-worker.js";

const PROGRAM = new URL("../connect-worker.js", import.meta.url);

const SEARCH_MS = 5_000;
/** What a thread gets to start, read the board and answer once its search has stopped itself. */
const AROUND_SEARCH_MS = 10_000;
const STEP_MS = 15 * 60_000;

/** Searches one connection. Fails with a sentence when the search breaks, and with "the run was stopped." on the signal. */
export function connectOffLoop(
  board: BoardFile,
  spec: ConnectSpec,
  rules: ClearanceRules,
  signal?: AbortSignal,
): Promise<ConnectResult> {
  return inThread({ ...jobBoard(board, rules), spec }, signal, {
    limit: (spec.timeLimit ?? SEARCH_MS) + AROUND_SEARCH_MS,
    late: `connect ${spec.net}: the search did not answer in time.`,
    silent: `connect ${spec.net}: the search ended without an answer`,
  }) as Promise<ConnectResult>;
}

/** Draws a routing step. Fails as `connectOffLoop` does. */
export function routeOffLoop(
  board: BoardFile,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  limit = STEP_MS,
  signal?: AbortSignal,
): Promise<RouteStepResult> {
  return inThread({ kind: "route", ...jobBoard(board, rules), spec }, signal, {
    limit,
    late: `route_step: the router did not answer in ${Math.round(limit / 60_000)} minutes.`,
    silent: "route_step: the router ended without an answer",
  }) as Promise<RouteStepResult>;
}

/** The board as its text, and the rules as a table: neither a tree nor a function crosses into a thread. */
function jobBoard(board: BoardFile, rules: ClearanceRules) {
  const { edge, holeToHole } = rules;
  return {
    file: board.file,
    text: board.text,
    clearances: new Map(board.netNames().map((net) => [net, rules.clearance(net)])),
    clearance: rules.clearance(null),
    edge,
    ...(holeToHole !== undefined && { holeToHole }),
  };
}

/** What is copied into a thread at once, in characters; some 50 ms for the sender. */
const PIECE = 4_000_000;

async function send(worker: Worker, job: ConnectJob): Promise<void> {
  let at = 0;
  for (; job.text.length - at > PIECE; at += PIECE) {
    worker.postMessage(job.text.slice(at, at + PIECE));
    await setImmediate();
  }
  worker.postMessage({ ...job, text: job.text.slice(at) });
}

function inThread(
  job: ConnectJob,
  signal: AbortSignal | undefined,
  { limit, late, silent }: { limit: number; late: string; silent: string },
): Promise<ConnectResult | RouteStepResult> {
  const stopped = () => new Error("the run was stopped.");
  if (signal?.aborted) return Promise.reject(stopped());
  const worker = new Worker(PROGRAM);
  let timer: NodeJS.Timeout | undefined;
  let stop: (() => void) | undefined;
  return new Promise<ConnectResult | RouteStepResult>((resolve, reject) => {
    worker.once("message", (reply: ConnectReply) =>
      reply.ok ? resolve(reply.result) : reject(new Error(reply.error)),
    );
    worker.once("error", reject);
    worker.once("exit", (code) => reject(new Error(`${silent} (exit ${code}).`)));
    timer = setTimeout(() => reject(new Error(late)), limit);
    stop = () => reject(stopped());
    signal?.addEventListener("abort", stop, { once: true });
    send(worker, job).catch(reject);
  }).finally(() => {
    clearTimeout(timer);
    if (stop) signal?.removeEventListener("abort", stop);
    void worker.terminate();
  });
}
