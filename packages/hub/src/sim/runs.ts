// The progress of the analyses under way, told to the clients: a change of step at once, changing figures a few times a
// second. Nothing of a run is kept once it has ended.

import { randomUUID } from "node:crypto";
import type { AntennaAnalysis, RunKind, RunProgress, RunStep } from "@gavrovesk/protocol/wire/runs";

const EVERY_MS = 250;

/** The progress is a copy, and null once the run has ended. */
export type TellRun = (projectId: string, runId: string, progress: RunProgress | null) => void;

/** Another analysis of the project is under way. Only the person can stop it, so an agent is told just what runs. */
export class RunInTheWay extends Error {
  readonly running: string;

  constructor(running: string, wayOut: string) {
    super(`${running}; ${wayOut}.`);
    this.running = running;
  }
}

export type RunSteps = readonly (readonly [id: string, label: string])[];

export class Runs {
  readonly #tell: TellRun;
  readonly #live = new Map<string, RunProgress>();

  constructor(tell: TellRun) {
    this.#tell = tell;
  }

  start(projectId: string, kind: RunKind, setupId: string, steps: RunSteps, analysis?: AntennaAnalysis): RunHandle {
    const progress: RunProgress = {
      runId: randomUUID().slice(0, 12),
      projectId,
      kind,
      setupId,
      ...(analysis && { analysis }),
      steps: steps.map(([id, label], i) => ({ id, label, state: i === 0 ? "active" : "todo" })),
      since: Date.now(),
    };
    return new RunHandle(progress, this.#live, this.#tell);
  }

  list(projectId: string): RunProgress[] {
    return structuredClone([...this.#live.values()].filter((run) => run.projectId === projectId));
  }

  get(runId: string): RunProgress | null {
    return structuredClone(this.#live.get(runId) ?? null);
  }

  /** The setup's first run. It is the live record: only read it. */
  of(projectId: string, setupId: string): RunProgress | null {
    return [...this.#live.values()].find((run) => run.projectId === projectId && run.setupId === setupId) ?? null;
  }
}

/** One run, from `Runs.start` to `end`; after that it tells nothing. */
export class RunHandle {
  readonly runId: string;
  readonly #run: RunProgress;
  readonly #live: Map<string, RunProgress>;
  readonly #tell: TellRun;
  readonly #kept = new Map<string, string>();
  #toldAt = 0;
  #pending: NodeJS.Timeout | undefined;

  constructor(run: RunProgress, live: Map<string, RunProgress>, tell: TellRun) {
    this.runId = run.runId;
    this.#run = run;
    this.#live = live;
    this.#tell = tell;
    live.set(run.runId, run);
    this.#say();
  }

  /** Every step before it is done, and every step after it is to do again. */
  step(id: string, detail?: string): void {
    const active = this.#run.steps.findIndex((step) => step.id === id);
    if (active < 0) return;
    this.#run.steps = this.#run.steps.map((step, i) =>
      i < active ? this.#done(step) : i === active ? inState(step, "active", detail) : inState(step, "todo"),
    );
    this.#say();
  }

  /** A detail that the step shows once it is done. */
  keep(id: string, detail: string): void {
    this.#kept.set(id, detail);
    this.#show(
      this.#run.steps.find((step) => step.id === id && step.state === "done"),
      detail,
    );
  }

  /** The active step's. */
  detail(text: string): void {
    this.#show(this.#active(), text);
  }

  /** The estimate goes when none is given; the memory stays. */
  meter({ eta, memory }: { eta?: number | undefined; memory?: RunProgress["memory"] }, tell = false): void {
    if (eta === undefined) delete this.#run.eta;
    else this.#run.eta = Math.max(0, Math.round(eta));
    if (memory) this.#run.memory = { ...memory };
    if (tell) this.#saySoon();
  }

  setup(setupId: string): void {
    if (this.#run.setupId === setupId) return;
    this.#run.setupId = setupId;
    this.#say();
  }

  end(ok: boolean): void {
    if (!this.#live.has(this.runId)) return;
    const active = this.#active();
    if (ok) this.#run.steps = this.#run.steps.map((step) => this.#done(step));
    else if (active) active.state = "failed";
    this.#say();
    this.#live.delete(this.runId);
    this.#tell(this.#run.projectId, this.runId, null);
  }

  #active(): RunStep | undefined {
    return this.#run.steps.find(({ state }) => state === "active");
  }

  #done(step: RunStep): RunStep {
    return inState(step, "done", this.#kept.get(step.id));
  }

  #show(step: RunStep | undefined, detail: string): void {
    if (!step || step.detail === detail) return;
    step.detail = detail;
    this.#saySoon();
  }

  #saySoon(): void {
    const wait = this.#toldAt + EVERY_MS - Date.now();
    if (wait <= 0) this.#say();
    else this.#pending ??= setTimeout(() => this.#say(), Math.min(wait, EVERY_MS)).unref();
  }

  #say(): void {
    clearTimeout(this.#pending);
    this.#pending = undefined;
    if (!this.#live.has(this.runId)) return;
    this.#toldAt = Date.now();
    this.#tell(this.#run.projectId, this.runId, structuredClone(this.#run));
  }
}

const inState = ({ id, label }: RunStep, state: RunStep["state"], detail?: string): RunStep => ({
  id,
  label,
  state,
  ...(detail !== undefined && { detail }),
});
