// The machine's one queue of EM work: checks, the quick meshes of plans, and the pruning of job folders. No two solvers
// ever run side by side. A project has one check at most, waiting or running, which an equal request joins.

import { lowerFirst, messageOf } from "@gavrovesk/protocol/text";
import type { EmProjectStatus } from "@gavrovesk/protocol/wire/em";
import type { AntennaAnalysis, RunProgress } from "@gavrovesk/protocol/wire/runs";
import { type RunHandle, RunInTheWay, Runs, type TellRun } from "../sim/runs.js";
import { outside } from "../threads/thread.js";
import { within } from "../within.js";
import { type CheckContext, type PlanOptions, withoutStop } from "./check.js";
import { stopped } from "./job.js";
import { EM_STEPS, EmTrack } from "./track.js";

/** For whom a check runs. */
export interface RunFor {
  setupId?: string | undefined;
  analysis?: AntennaAnalysis;
  /** Its progress stays open until this has settled too. */
  hold?: Promise<unknown>;
  /** It takes the answer of an equal check that its caller left running, also when the board has changed since. */
  claims?: boolean | undefined;
}

export interface QueuedCheck<Result> extends RunFor {
  key: string;
  /** The net or the antenna. */
  label: string;
  kind: keyof typeof EM_STEPS;
  /** Finds its setup, when it was started without one. */
  findSetup(): Promise<string | null>;
  work(turn: Pick<CheckContext, "track" | "onStage" | "signal">): Promise<Result>;
}

interface RunningCheck {
  key: string;
  net: string;
  stage: string;
  /** Until its turn comes. */
  waits: boolean;
  since: number;
  abort: AbortController;
  job: Promise<unknown>;
  followers: Set<(stage: string) => void>;
  handle: RunHandle;
}

interface Estimate {
  projectId: string;
  abort: AbortController;
  /** Why it failed. */
  failure: Promise<string | null>;
}

const CHECK_RUNS = "a check is running";

export class EmQueue {
  readonly #runs: Runs;
  readonly #afterCheck: () => void;
  /** Settles when all that was queued so far has. */
  #chain: Promise<unknown> = Promise.resolve();
  /** By project. */
  readonly #running = new Map<string, RunningCheck>();
  /** By project: the last check that its caller left running. */
  readonly #left = new Map<string, Pick<RunningCheck, "key" | "job">>();
  /** The quick meshes that are being made, by their keys. */
  readonly #estimating = new Map<string, Estimate>();
  #preparing = false;

  constructor(tell: TellRun, afterCheck: () => void) {
    this.#runs = new Runs(tell);
    this.#afterCheck = afterCheck;
  }

  /** Nothing is awaited before the check is registered, or two requests at once would both start one. */
  check<Result>(projectId: string, check: QueuedCheck<Result>): Promise<Result> {
    const { key, label, kind, setupId, analysis, hold, claims } = check;
    const other = this.#running.get(projectId);
    const left = this.#left.get(projectId);
    if (claims && left?.key === key) {
      this.#left.delete(projectId);
      if (other?.key !== key) return left.job as Promise<Result>;
    }
    if (other?.key === key) {
      this.#attach(other.handle, setupId);
      return other.job as Promise<Result>;
    }
    if (other)
      return Promise.reject(new RunInTheWay(`A check of ${other.net} is running for this project`, "cancel it first"));

    const handle = this.#runs.start(projectId, "rf", setupId ?? "", EM_STEPS[kind], kind === "tune" ? kind : analysis);
    // Setups that can't be read leave the check without one.
    if (!setupId)
      check.findSetup().then(
        (found) => this.#attach(handle, found),
        () => {},
      );
    // It makes its own mesh, and would wait for theirs.
    for (const estimate of this.#estimating.values()) estimate.abort.abort(CHECK_RUNS);
    const abort = new AbortController();
    const onStage = (stage: string) => {
      running.stage = stage;
      for (const follower of running.followers) follower(stage);
    };
    const job = this.inTurn(() => {
      if (abort.signal.aborted) throw stopped();
      running.waits = false;
      onStage("Reading the board");
      return check.work({ track: new EmTrack(handle), onStage, signal: abort.signal });
    }).finally(() => {
      this.#running.delete(projectId);
      this.#afterCheck();
    });
    const stage = this.#standsBefore();
    // Its first step shows as active from the start, and drops this once it really begins.
    handle.detail(stage);
    const running: RunningCheck = {
      key,
      net: label,
      stage,
      waits: true,
      since: Date.now(),
      abort,
      job,
      followers: new Set(),
      handle,
    };
    this.#running.set(projectId, running);
    // This also handles the failure of a check that nobody waits for any more.
    (hold ? job.then(() => hold) : job).then(
      () => handle.end(true),
      () => handle.end(false),
    );
    return job;
  }

  /**
   * Where one plan's quick meshes run. They never wait behind a check, which takes minutes, and the plan waits only so
   * long for all of them while they go on. `why` then says why it has no estimate.
   */
  estimates(projectId: string, waitMs: number): { slot: PlanOptions["slot"]; why: string | null } {
    const until = Date.now() + waitMs;
    const plan: ReturnType<EmQueue["estimates"]> = {
      why: null,
      slot: async (key, mesh) => {
        if (this.#running.size > 0) plan.why = CHECK_RUNS;
        else if (this.#preparing) plan.why = "the solver is being prepared, ask again in a few minutes";
        if (plan.why) return;
        plan.why = "the mesh is still being made, ask again in a minute";
        const { failure } = this.#estimating.get(key) ?? this.#estimate(projectId, key, mesh);
        await within(
          failure.then((why) => {
            plan.why = why;
          }),
          Math.max(0, until - Date.now()),
        );
      },
    };
    return plan;
  }

  #estimate(projectId: string, key: string, mesh: (signal: AbortSignal) => Promise<unknown>): Estimate {
    const abort = new AbortController();
    const { signal } = abort;
    const failure = this.inTurn(async () => signal.aborted || mesh(signal))
      .then(
        () => null,
        (error: unknown) => withoutStop(lowerFirst(messageOf(error))),
      )
      .then((why): string | null => {
        this.#estimating.delete(key);
        return signal.aborted ? signal.reason : why;
      });
    const estimate = { projectId, abort, failure };
    this.#estimating.set(key, estimate);
    return estimate;
  }

  /** Solves that only prepare the solver. They take minutes, and what waits behind them says so. */
  async prepare(work: () => Promise<void>): Promise<void> {
    this.#preparing = true;
    await this.inTurn(work).finally(() => {
      this.#preparing = false;
    });
  }

  /** Outside the tool call that asked for it, which it may outlive. */
  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const job = outside(() => this.#chain.then(work));
    // A failure is its caller's, and stops nothing else.
    this.#chain = job.catch(() => {});
    return job;
  }

  /** Tells the stage of the project's check now and at each change; answers how to stop that. */
  follow(projectId: string, follower: (stage: string) => void): () => void {
    const running = this.#running.get(projectId);
    running?.followers.add(follower);
    if (running) follower(running.stage);
    return () => running?.followers.delete(follower);
  }

  /** The caller of the project's check no longer waits for it, and will ask again. */
  leave(projectId: string): void {
    const running = this.#running.get(projectId);
    if (running) this.#left.set(projectId, running);
  }

  running(projectId: string): EmProjectStatus["running"] {
    const running = this.#running.get(projectId);
    if (!running) return null;
    const { net, stage, since, waits } = running;
    const setupId = this.runningSetup(projectId);
    return { net, ...(setupId && { setupId }), stage, since, ...(waits && { waits }) };
  }

  /** The stage of a check whose turn has not come yet. */
  waiting(projectId: string): string | null {
    const running = this.#running.get(projectId);
    return running?.waits ? running.stage : null;
  }

  /** Empty for a check without a setup, null without a check. */
  runningSetup(projectId: string): string | null {
    const running = this.#running.get(projectId);
    return running ? (this.#runs.get(running.handle.runId)?.setupId ?? "") : null;
  }

  progress(projectId: string): RunProgress[] {
    return this.#runs.list(projectId);
  }

  /** A check that waits fails when its turn comes. */
  cancel(projectId: string): void {
    this.#running.get(projectId)?.abort.abort();
    for (const estimate of this.#estimating.values())
      if (estimate.projectId === projectId) estimate.abort.abort("it was stopped");
  }

  close(): void {
    for (const { abort } of [...this.#running.values(), ...this.#estimating.values()]) abort.abort();
  }

  /** What stands before a check that is queued now. */
  #standsBefore(): string {
    if (this.#running.size > 0) return "Waiting for another check to finish";
    if (this.#preparing) return "Waiting for the solver to be prepared, about 5 minutes, once";
    return this.#estimating.size > 0 ? "Waiting for a plan's mesh to finish" : "Reading the board";
  }

  #attach(handle: RunHandle, setupId: string | null | undefined): void {
    if (setupId && this.#runs.get(handle.runId)?.setupId === "") handle.setup(setupId);
  }
}
