// What goes into one solve and what comes out of it. The files' other side is data/em/runner.py.

import type { EM_SCHEMA, EmAntennaModel, EmFeedModel, EmPly } from "@gavrovesk/kicad/em";
import type { FailureCode } from "@gavrovesk/protocol/failure";
import type { Json } from "@gavrovesk/protocol/json";
import type { ComplexPair, EmFieldGrid, FarField, PatternCut } from "@gavrovesk/protocol/wire/em";

/** The solver to run with. */
export interface EmEnv {
  python: string;
  /** Holds the scripts. */
  dir: string;
  source: "vesk" | "env";
  version: string;
  /** The Python that our own install's environment was made from. */
  base?: string;
}

type ForPeople = "notes" | "left" | "leftOut";

export type RunnableFeed = Omit<EmFeedModel, ForPeople>;
export type RunnableAntenna = Omit<EmAntennaModel, ForPeople>;
export type RunnableModel = RunnableFeed | RunnableAntenna;

/** A short piece of one cross-section of a feed. In mm; `mesh` and `port` are mesh sizes. */
export interface LineModel {
  schema: typeof EM_SCHEMA;
  kind: "line";
  w: number;
  g: number | null;
  side: number;
  length: number;
  air: number;
  f: number;
  mesh: number;
  port: number;
  plies: EmPly[];
}

export type JobModel = (RunnableModel & { purpose?: "estimate" }) | LineModel;

export interface EmResult {
  mesh: { tets: number; nodes: number; edges: number; tris: number };
  emerge: string | null;
  seconds: number;
}

export interface LineResult extends EmResult {
  z0: number;
  eeff: number | null;
}

/** By the port that receives, the port that is driven, and the frequency. */
export type SMatrix = ComplexPair[][][];

export interface SweepResult extends EmResult {
  freq: number[];
  S: SMatrix;
  /** Along a curve that is fitted through the solved points. */
  dense: { f: number[]; S: SMatrix } | null;
  ohms: number[];
  /** Of a feed: the largest share of its power that comes out of no port, and what the dielectrics take of that. */
  lost?: { f: number; share: number; inPlies: number };
  /** Its file is named relative to the job's folder. */
  field: (EmFieldGrid & { seconds: number }) | null;
  farfield?: Omit<FarField, "cuts"> & { planes: PatternCut[] };
}

export interface EmJobAnswer<Result = SweepResult> {
  result: Result;
  /** Its name is the job's id. */
  dir: string;
  /** In bytes; 0 when it was not measured. */
  peak: number;
  cached: boolean;
  notes: string[];
}

export type EmEvent = Json & { event: string };

export type EmFailure = "memory" | "cancelled" | "timeout" | "too-large" | "low-memory" | "failed";

export class EmRunError extends Error {
  constructor(
    readonly kind: EmFailure,
    message: string,
    readonly detail: Json = {},
  ) {
    super(message);
  }
}

/** It has the code by which a client knows the person's own Stop. */
export const stopped = (): EmRunError =>
  Object.assign(new EmRunError("cancelled", "Stopped"), { code: "stopped" satisfies FailureCode });

export const failedAs = (error: unknown, ...kinds: EmFailure[]): error is EmRunError =>
  error instanceof EmRunError && kinds.includes(error.kind);
