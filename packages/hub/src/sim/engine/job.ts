// What the hub and a sim worker say to one another.

export interface SimJob {
  lib: string;
  codemodels: readonly string[];
  /** ngspice's compatibility mode, such as "ltpsa". */
  behavior: string | null;
  deck: string;
  vectors: readonly string[];
  /** Every vector of the result, in place of `vectors`. */
  all: boolean;
  noise: boolean;
  /**
   * How ngspice finds an operating point, as its `optran` takes it: whether by each of its three searches, and where
   * these fail, in which steps and for how long the circuit is left to settle instead. "1 1 1 0 0" lets the run fail then.
   * Absent: all searches, then 10 µs.
   */
  settle?: string;
}

export interface Done<Vector> {
  type: "done";
  ok: boolean;
  error: string | null;
  /** What ngspice could not read in the circuit. */
  unread?: string;
  /** ngspice read the circuit and then could not simulate it: why. */
  stopped?: string;
  /** ngspice found no operating point, and took what the circuit had come to for one. */
  unfound?: boolean;
  version: string | null;
  plot: string | null;
  /** The x axis; an operating point has none. */
  scale: Vector | null;
  vectors: Vector[];
  missing: string[];
  /** ngspice's last lines, each beginning "stdout" or "stderr". */
  output: string[];
}

/**
 * The values come in a file of the run's folder, since 400 MB in a message would hold the hub for seconds. Offsets
 * count doubles; the imaginary parts follow the real ones.
 */
export interface FiledVector {
  name: string;
  offset: number;
  length: number;
  complex: boolean;
}

/** What ngspice says when it goes on without an operating point, from what the circuit has come to after a while. */
export const GAVE_UP = /Transient op started/i;

export const VALUES_FILE = "values.bin";

export type SimReply = { type: "progress"; text: string } | Done<FiledVector>;

export const failure = (job: SimJob, error: string): Done<never> => ({
  type: "done",
  ok: false,
  error,
  version: null,
  plot: null,
  scale: null,
  vectors: [],
  missing: [...job.vectors],
  output: [],
});
