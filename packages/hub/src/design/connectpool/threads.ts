// Runs the searches of the router, which take from seconds to many minutes, each in a thread of its own. One step asks
// for many, one after another, so the thread of the last serves the next.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { ClearanceRules, ConnectResult } from "@gavrovesk/kicad/route";
import type { ConnectRoundSpec, Freed, RouteStepResult, RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { type CallOptions, offThread, SpareThread, tellHub } from "../../threads.js";
import { CONNECT_WORKER, type ConnectJob, searchBoard } from "../connect-worker.js";

/** For one search. A connection takes two where its track is to go round something. */
const SEARCH_MS = 5_000;
/** What a thread gets to start, read the board and answer once its searches have stopped themselves. */
const AROUND_SEARCH_MS = 10_000;
const STEP_MS = 15 * 60_000;

const spare = new SpareThread(CONNECT_WORKER);

/**
 * Searches one connection. Fails with a sentence when the search breaks, and with "the run was stopped." on the signal.
 */
export function connectOffLoop(
  board: BoardFile,
  spec: ConnectRoundSpec,
  rules: ClearanceRules,
  signal?: AbortSignal,
): Promise<ConnectResult> {
  return search(
    board,
    { ...jobBoard(board, rules), spec },
    {
      signal,
      limit: {
        ms: 2 * (spec.timeLimit ?? SEARCH_MS) + AROUND_SEARCH_MS,
        late: `connect ${spec.net}: the search did not answer in time.`,
      },
      silent: `connect ${spec.net}: the search ended without an answer`,
    },
  ) as Promise<ConnectResult>;
}

/** Draws a routing step. Fails as `connectOffLoop` does. `onMade` hears how many of its connections have a way. */
export function routeOffLoop(
  board: BoardFile,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  signal?: AbortSignal,
  onMade?: (made: number, of: number) => void,
): Promise<RouteStepResult> {
  return search(
    board,
    { kind: "route", ...jobBoard(board, rules), spec },
    {
      signal,
      limit: { ms: STEP_MS, late: "route_step: the router did not answer in 15 minutes." },
      silent: "route_step: the router ended without an answer",
    },
    onMade,
  ) as Promise<RouteStepResult>;
}

/** Finds which of some nets take the room of what a step still lacks. */
export function freedOffLoop(
  board: BoardFile,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  others: readonly string[],
  signal?: AbortSignal,
): Promise<Freed[]> {
  return search(
    board,
    { kind: "freed", ...jobBoard(board, rules), spec, others },
    {
      signal,
      limit: { ms: STEP_MS, late: "the search for what takes the room did not answer in time." },
      silent: "the search for what takes the room ended without an answer",
    },
  ) as Promise<Freed[]>;
}

/** The rules as a table: no function crosses into a thread. */
function jobBoard(board: BoardFile, rules: ClearanceRules) {
  const { clearance: _, coupled, ...distances } = rules;
  const names = board.netNames();
  return {
    file: board.file,
    clearances: new Map(names.map((net) => [net, rules.clearance(net)])),
    pairs: new Map(names.map((net) => [net, coupled?.(net)])),
    clearance: rules.clearance(null),
    ...distances,
  };
}

async function search(
  board: BoardFile,
  job: ConnectJob,
  options: CallOptions,
  onMade?: (made: number, of: number) => void,
) {
  const args: Parameters<typeof searchBoard> = [job, board.text, onMade && tellHub(onMade)];
  const reply = await offThread(CONNECT_WORKER, searchBoard, args, { ...options, spare });
  if (!reply.ok) throw new Error(reply.error);
  return reply.result;
}
