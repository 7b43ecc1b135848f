// What runs in the thread that searches the ways of tracks: one job in, one answer out. Searches take up to minutes, so
// none runs on the hub's event loop.

import { BoardFile } from "@gavrovesk/kicad/board";
import { type ClearanceRules, type ConnectResult, type Coupled, obstacles } from "@gavrovesk/kicad/route";
import {
  type ConnectRoundSpec,
  connectRound,
  type Freed,
  freedBy,
  type RouteStepResult,
  type RouteStepSpec,
  routeStep,
} from "@gavrovesk/kicad/steproute";

interface JobBoard extends Omit<ClearanceRules, "clearance" | "coupled"> {
  /** How messages name the board. */
  file: string;
  /** What each net of the board keeps, in mm. Rules are functions and can't cross into a thread. */
  clearances: ReadonlyMap<string, number>;
  pairs?: ReadonlyMap<string, Coupled | undefined>;
  /** What copper without a net keeps, and a net that the table lacks. */
  clearance: number;
}

/** One connection, a whole step of the routing plan, or which of some nets take the room of what a step lacks. */
export type ConnectJob = JobBoard &
  (
    | { kind?: undefined; spec: ConnectRoundSpec }
    | { kind: "route"; spec: RouteStepSpec }
    | { kind: "freed"; spec: RouteStepSpec; others: readonly string[] }
  );

/** A search that finds no way is an answer, too; a job that breaks is none. */
export type ConnectReply =
  { ok: true; result: ConnectResult | RouteStepResult | Freed[] } | { ok: false; error: string };

export const CONNECT_WORKER = import.meta.url;

/** The board's text is an argument of its own, so that a large one crosses into the thread in pieces. */
export function searchBoard(job: ConnectJob, text: string, onMade?: (made: number, of: number) => void): ConnectReply {
  try {
    const board = new BoardFile(job.file, text);
    const rules = rulesOf(job);
    if (job.kind === "route") return { ok: true, result: routeStep(board, job.spec, rules, onMade) };
    if (job.kind === "freed") return { ok: true, result: freedBy(board, job.spec, rules, job.others) };
    return { ok: true, result: connectRound(board, obstacles(board), job.spec, rules) };
  } catch (error) {
    return { ok: false, error: (error instanceof Error && error.message) || String(error) };
  }
}

const rulesOf = ({ clearances, pairs, clearance, edge, holeToHole, hole }: ConnectJob): ClearanceRules => ({
  clearance: (net) => (net === null ? undefined : clearances.get(net)) ?? clearance,
  coupled: (net) => pairs?.get(net),
  edge,
  ...(holeToHole !== undefined && { holeToHole }),
  ...(hole !== undefined && { hole }),
});
