// Follows one EM check through its jobs, and tells its run what step it is at, how long it will take and how much
// memory it uses. Steps are what the person sees; parts are stretches of time, each with an expected length.

import type { RunHandle } from "../sim/runs.js";
import type { EmEvent } from "./job.js";

export const EM_STEPS = {
  feed: [
    ["model", "Model"],
    ["lines", "Lines"],
    ["mesh", "Mesh"],
    ["solve", "Solve"],
    ["refine", "Refine"],
    ["done", "Done"],
  ],
  antenna: [
    ["model", "Model"],
    ["mesh", "Mesh"],
    ["solve", "Solve"],
    ["farfield", "Far field"],
    ["refine", "Refine"],
    ["done", "Done"],
  ],
  tune: [
    ["model", "Model"],
    ["search", "Search"],
    ["confirm", "Confirm"],
    ["done", "Done"],
  ],
} as const;

/** The steps that a job's stages show as; each that is left out is the one before it. */
export interface JobSteps {
  mesh: string;
  solve?: string;
  farfield?: string;
}

const SECOND_TRY = "second try";

export const COMPILING = "the solver compiles itself, once on this machine: about five minutes";

type Handle = Pick<RunHandle, "step" | "keep" | "detail" | "meter">;

/** In seconds. */
interface Part {
  expected: number | null;
  start?: number;
  end?: number;
}

export const tetsText = (tets: number): string =>
  tets >= 1000 ? `${Math.round(tets / 1000)} k tets` : `${Math.round(tets)} tets`;

export class EmTrack {
  readonly #handle: Handle | null;
  readonly #now: () => number;
  readonly #parts = new Map<string, Part>();
  #part: Part | undefined;
  #step: string | undefined;
  #sweep: { start: number; done: number; of: number } | undefined;
  /** The solver's first sweep on a machine: nobody can tell how long that takes. */
  #compiles = false;
  #memory: { now: number; limit: number } | undefined;

  constructor(handle: Handle | null = null, clock = Date.now) {
    this.#handle = handle;
    this.#now = () => clock() / 1000;
  }

  /** Null where there is nothing to go by. */
  expect(parts: readonly (readonly [id: string, seconds: number | null])[]): void {
    for (const [id, expected] of parts) {
      const part = this.#parts.get(id);
      if (!part) this.#parts.set(id, { expected });
      else if (part.end === undefined) part.expected = expected;
    }
    this.tell(false);
  }

  part(id: string): void {
    const part = this.#parts.get(id) ?? { expected: 0 };
    if (part === this.#part) return;
    if (this.#part) this.#part.end ??= this.#now();
    this.#parts.set(id, part);
    this.#compiles = false;
    this.#part = part;
    part.start = this.#now();
    this.#sweep = undefined;
  }

  step(id: string, detail?: string): void {
    this.tell(false);
    if (id !== this.#step) this.#handle?.step(id, detail);
    else if (detail !== undefined) this.#handle?.detail(detail);
    this.#step = id;
  }

  detail(detail: string): void {
    this.tell(false);
    this.#handle?.detail(detail);
  }

  /** What the step shows once it is done. */
  keep(id: string, detail: string): void {
    this.#handle?.keep(id, detail);
  }

  /** Hears one job's events. A job that is tried again begins anew, and its steps say so. */
  events({ mesh, solve = mesh, farfield = solve }: JobSteps, onTets?: (tets: number) => void) {
    let isAgain = false;
    return ({ event, stage, now, limit, tets, points, done, of }: EmEvent): void => {
      if (event === "memory" && typeof now === "number" && typeof limit === "number") {
        this.#memory = { now, limit };
        this.tell(true);
      } else if (event === "mesh" && typeof tets === "number") {
        onTets?.(tets);
        this.step(mesh, tetsText(tets));
        this.keep(mesh, tetsText(tets));
      } else if (event === "progress" && stage === "solve") {
        if (!(typeof done === "number" && typeof of === "number" && of > 0)) return;
        this.#sweep = { start: (!this.#compiles && this.#sweep?.start) || this.#now(), done, of };
        this.#compiles = false;
        const figure = `${Math.min(done + 1, of)}/${of}`;
        this.step(solve, isAgain ? `${figure}, ${SECOND_TRY}` : figure);
        if (solve !== mesh) this.keep(solve, figure);
      } else if (event === "stage" && stage === "solve") {
        this.#sweep = { start: this.#now(), done: 0, of: typeof points === "number" && points > 0 ? points : 0 };
        this.step(solve);
      } else if (event === "stage" && stage === "compile") {
        this.#compiles = true;
        this.step(solve, COMPILING);
      } else if (event === "exit") this.#compiles = false;
      else if (event === "again") isAgain = true;
      else if (event === "stage" && stage === "mesh") this.step(mesh, isAgain ? SECOND_TRY : undefined);
      else if (event === "stage" && stage === "farfield") this.step(farfield);
    };
  }

  /** The seconds left; null while any part still to come has no expectation. */
  eta(): number | null {
    if (this.#parts.size === 0 || this.#compiles) return null;
    const pace = this.#pace();
    let left = 0;
    for (const part of this.#parts.values()) {
      if (part.end !== undefined) continue;
      if (part.expected === null) return null;
      left += part === this.#part ? this.#leftOfPart(part.expected * pace, part.start!) : part.expected * pace;
    }
    return Math.round(left);
  }

  reading(): { eta?: number; memory?: { now: number; limit: number } } {
    const eta = this.eta();
    return { ...(eta !== null && { eta }), ...(this.#memory && { memory: this.#memory }) };
  }

  tell(now: boolean): void {
    this.#handle?.meter(this.reading(), now);
  }

  /**
   * How much slower than expected this machine is, by the parts that ended and the sweep under way. Short parts, and
   * those answered from kept results, say nothing.
   */
  #pace(): number {
    let [took, expectedInAll] = [0, 0];
    const sweepLeft = this.#leftOfSweep();
    for (const part of this.#parts.values()) {
      const { expected, start = 0 } = part;
      const end = part.end ?? (part === this.#part && sweepLeft !== null ? this.#now() + sweepLeft : undefined);
      if (end === undefined || expected === null || expected < 5 || end - start < expected / 5) continue;
      took += end - start;
      expectedInAll += expected;
    }
    return expectedInAll > 0 ? Math.min(Math.max(took / expectedInAll, 0.5), 3) : 1;
  }

  #leftOfPart(expected: number, start: number): number {
    return this.#leftOfSweep() ?? Math.max(expected - (this.#now() - start), expected / 10);
  }

  /** One frequency more counts as long as it was expected: the first few alone make the time left jump. */
  #leftOfSweep(): number | null {
    const sweep = this.#sweep;
    if (!sweep || sweep.done === 0 || sweep.done >= sweep.of) return null;
    const [took, expected] = [this.#now() - sweep.start, this.#part?.expected];
    const each = expected ? (took + expected / sweep.of) / (sweep.done + 1) : took / sweep.done;
    return each * (sweep.of - sweep.done);
  }
}
