// The solves of one tuning: the antenna with its arm changed, on either mesh, and how they show while they run.

import { rounded } from "@gavrovesk/protocol/rounding";
import type { EmResponse, TuneRequest, TuneSolve } from "@gavrovesk/protocol/wire/em";
import { bandOf, bandwidthOf, resonanceOf, s11Of } from "../antenna/read.js";
import { antennaSeconds, FINE_RATIO, solveAntenna } from "../antenna/solve.js";
import type { SavedBoard } from "../board.js";
import { type CheckContext, jobNotes, memoryOnly, told } from "../check.js";
import type { EmEvent, EmJobAnswer, RunnableAntenna } from "../job.js";
import { finer, runnable } from "../models.js";
import { gigabytes } from "../numbers.js";
import { centreOf } from "../requests.js";
import type { TunePoint } from "./search.js";

/**
 * One solve in the forms its users need: `point` for the search, `solve` for the answer on the
 * wire, and the job with its whole curve.
 */
export interface Solved {
  job: EmJobAnswer;
  curve: EmResponse;
  solve: TuneSolve;
  point: TunePoint;
}

type Mesh = TuneSolve["mesh"];

/** The most solves: on each mesh, and in all. */
export const TUNE_SOLVES = { coarser: 5, finer: 3, total: 6 } as const;

/**
 * Runs and remembers the solves of one tuning and keeps the progress estimate in step with them.
 * Await one `solve` before starting the next: its number and the check for a repeat both rest on
 * `all`, which grows only once a solve has ended.
 */
export class ArmSolves {
  readonly all: Solved[] = [];
  readonly notes = new Set<string>();
  /** How many solves each mesh will come to: mostly few. */
  readonly #planned: Record<Mesh, number> = { coarser: 3, finer: 1 };
  /**
   * Size of the coarser mesh, from an earlier solve until a new one reports its own. At 0 no time
   * can be estimated. The finer mesh's size is derived from it.
   */
  #tets: number;

  constructor(
    private readonly board: SavedBoard,
    private readonly request: TuneRequest,
    private readonly drawn: RunnableAntenna,
    private readonly context: CheckContext,
    keptTets: number,
    private readonly isOpen: boolean,
  ) {
    // Must come before `#expect`, which reads it.
    this.#tets = keptTets;
    this.#expect();
  }

  /** Once for each length and mesh. `rate` is the memory that the coarser mesh was measured to take. */
  async solve(by: number, mesh: Mesh, rate: number | null = null): Promise<Solved> {
    // Exact equality works for lengths that went through `snap`, which rounds them to steps of
    // 0.01 mm. A repeat returns here, before it takes a number or touches the plan.
    const before = this.on(mesh).find(({ point }) => point.by === by);
    if (before) return before;
    const { context, request } = this;
    const n = this.all.length + 1;
    // The plan grows only when it is exceeded: a third coarser solve leaves it at 3, a fourth
    // makes it 4.
    this.#planned[mesh] = Math.max(this.#planned[mesh], this.on(mesh).length + 1);
    this.#expect();
    const model = runnable(await this.board.ask("antennaModel", request, by));
    // This name must match one that `#expect` lists, such as "coarser2".
    context.track.part(`${mesh}${this.on(mesh).length + 1}`);
    if (mesh === "coarser") context.track.step("search", `${n}/${TUNE_SOLVES.coarser}`);
    else context.track.step("confirm");
    const label = `Tuning, solve ${n} (${mesh} mesh, arm ${by < 0 ? "" : "+"}${rounded(by, 2)} mm)`;
    const onEvent = told(label, context, this.#follower(mesh));
    const job = await solveAntenna(mesh === "finer" ? finer(model) : model, context, onEvent, rate);
    for (const note of jobNotes(`Solve ${n}`, job.notes)) this.notes.add(note);
    const solved = read(job, request, { by, length: model.arm!.length, mesh }, this.isOpen);
    this.all.push(solved);
    return solved;
  }

  on(mesh: Mesh): Solved[] {
    return this.all.filter(({ solve }) => solve.mesh === mesh);
  }

  /** No more solves will come on this mesh. */
  finish(mesh: Mesh): void {
    // Lowers the plan to what was really solved: if 2 of 3 planned solves sufficed, the third
    // part's time drops to 0.
    this.#planned[mesh] = this.on(mesh).length;
    this.#expect();
  }

  /**
   * Only the coarser mesh's size is taken over. The finer one's would be multiplied by FINE_RATIO
   * once more in `#expect`.
   */
  #follower(mesh: Mesh): (event: EmEvent) => void {
    if (mesh === "finer") return this.context.track.events({ mesh: "confirm" });
    const follow = memoryOnly(this.context, "search");
    return (event) => {
      follow(event);
      if (event.event !== "mesh" || typeof event.tets !== "number") return;
      this.#tets = event.tets;
      this.#expect();
    };
  }

  /**
   * Lists every part that could come, 5 coarser and 3 finer, and gives those not planned 0
   * seconds. At the start that leaves time for coarser1 to coarser3 and finer1. A planned part
   * whose mesh size is unknown gets null, not 0.
   */
  #expect(): void {
    const { coarser, finer } = this.#planned;
    const parts = (mesh: Mesh, planned: number, tets: number) =>
      Array.from({ length: TUNE_SOLVES[mesh] }, (_, i) => {
        const seconds = tets > 0 ? antennaSeconds(this.drawn, tets) : null;
        return [`${mesh}${i + 1}`, i < planned ? seconds : 0] as const;
      });
    // The total caps the finer solves: with 5 coarser ones planned, at most 1 finer solve is
    // expected.
    this.context.track.expect([
      ...parts("coarser", coarser, this.#tets),
      ...parts("finer", Math.min(finer, TUNE_SOLVES.total - coarser), Math.round(this.#tets * FINE_RATIO)),
    ]);
  }
}

/** A band is met by centring the −10 dB window on it, which need not lie evenly round the resonance. */
function read(
  job: EmJobAnswer,
  { target, band }: TuneRequest,
  arm: Pick<TuneSolve, "by" | "length" | "mesh">,
  isOpen: boolean,
): Solved {
  const curve = s11Of(job.result);
  const { f, s11, edge, reactive, i } = resonanceOf(curve, isOpen);
  const bandwidth = bandwidthOf(curve, i);
  // Without a closed window there is no centre to aim with, so a band then falls back to the
  // resonance, and its point carries no slack.
  const window = target.kind === "band" && bandwidth && !bandwidth.open ? bandwidth : null;
  const value = window ? Math.round(centreOf(window)) : f;
  // Half of what the window has to spare: 100 MHz over a band of 83.5 MHz may sit 8.25 MHz off
  // centre. It is negative when the window is narrower than the band, which no shift can make up
  // for.
  const slack = window && { slack: (window.stop - window.start - (band.stop - band.start)) / 2 };
  const solve: TuneSolve = {
    ...arm,
    resonance: f,
    ...(reactive && { reactive }),
    s11,
    edge,
    bandwidth,
    band: bandOf(curve, band).s11,
    value,
    tets: job.result.mesh.tets,
    seconds: job.cached ? 0 : job.result.seconds,
    peakGb: gigabytes(job.peak),
    cached: job.cached,
  };
  return { job, curve, solve, point: { by: arm.by, value, edge, ...slack } };
}
