// The program of the thread that searches the ways of tracks: one job in, one answer out. Searches take up to minutes, so
// none runs on the hub's event loop. Whoever starts the thread ends it. The text of a large board may come in pieces ahead
// of its job, since copying it whole would hold up the sender.
import { parentPort } from "node:worker_threads";
import { BoardFile } from "@gavrovesk/kicad/board";
import {
  type ClearanceRules,
  type ConnectResult,
  type ConnectSpec,
  connectPath,
  obstacles,
} from "@gavrovesk/kicad/route";
import { type RouteStepResult, type RouteStepSpec, routeStep } from "@gavrovesk/kicad/steproute";

interface JobBoard {
  /** How messages name the board. */
  file: string;
  text: string;
  /** What each net of the board keeps, in mm. Rules are functions and can't cross into a thread. */
  clearances: ReadonlyMap<string, number>;
  /** What copper without a net keeps, and a net that the table lacks. */
  clearance: number;
  edge: number;
  holeToHole?: number;
}

/** One connection, or a whole step of the routing plan. */
export type ConnectJob = JobBoard & ({ kind?: undefined; spec: ConnectSpec } | { kind: "route"; spec: RouteStepSpec });

/** A search that finds no way is an answer, too; a job that breaks is none. */
export type ConnectReply = { ok: true; result: ConnectResult | RouteStepResult } | { ok: false; error: string };

const pieces: string[] = [];
parentPort?.on("message", (message: string | ConnectJob) => {
  if (typeof message === "string") pieces.push(message);
  else parentPort?.postMessage(answer({ ...message, text: pieces.join("") + message.text }));
});

function answer(job: ConnectJob): ConnectReply {
  try {
    const board = new BoardFile(job.file, job.text);
    const rules = rulesOf(job);
    const result =
      job.kind === "route" ? routeStep(board, job.spec, rules) : connectPath(board, obstacles(board), job.spec, rules);
    return { ok: true, result };
  } catch (error) {
    return { ok: false, error: (error instanceof Error && error.message) || String(error) };
  }
}

const rulesOf = ({ clearances, clearance, edge, holeToHole }: ConnectJob): ClearanceRules => ({
  clearance: (net) => (net === null ? undefined : clearances.get(net)) ?? clearance,
  edge,
  ...(holeToHole !== undefined && { holeToHole }),
});
