// The solver as the service offers it: its state, and one install at a time. Only the person's own install records
// their consent; an agent's needs it.

import { messageOf } from "@gavrovesk/protocol/text";
import type { EmStatus } from "@gavrovesk/protocol/wire/em";
import { findEm, type InstallOptions, installEm } from "./install.js";
import type { EmEnv } from "./job.js";
import { prepareEm } from "./prepare.js";

export interface Consent {
  given(): boolean;
  record(): void;
}

export class EmMissing extends Error {
  constructor(readonly status: EmStatus) {
    const { state, version, download, size, error } = status;
    super(
      state === "missing"
        ? `The EM solver (EMerge ${version}) is not installed: ${download}, ${size} on disk, into Vesk's own folder.`
        : `The EM solver cannot run on this machine: ${error}`,
    );
  }
}

export class EmConsent extends Error {
  constructor(readonly status: EmStatus) {
    super(
      `The EM solver (EMerge ${status.version}) is not installed, and Vesk installs it only when the person agrees: ask them to install it from Simulate (Install EMerge; ${status.size} on disk, into Vesk's own folder), then call again.`,
    );
  }
}

type Progress = (words: string) => void;

export class EmSolver {
  #installing: Promise<EmEnv | null> | null = null;
  #installError: string | null = null;
  #preparing: { job: Promise<void>; stop: AbortController } | null = null;

  constructor(
    private readonly dataDir: string,
    private readonly host: { consent: Consent; installEnded(): void },
    /** Has solves wait for each other. */
    private readonly inTurn: (work: () => Promise<void>) => Promise<void>,
  ) {}

  async find(): Promise<{ status: EmStatus; env: EmEnv | null }> {
    const { status, env } = await findEm(this.dataDir);
    if (this.#preparing && env) return { status: { ...status, preparing: true }, env };
    if (status.state !== "missing") return { status, env };
    if (this.#installing) return { status: { ...status, state: "installing" }, env };
    return { status: this.#installError ? { ...status, state: "error", error: this.#installError } : status, env };
  }

  async need(): Promise<EmEnv> {
    const { status, env } = await findEm(this.dataDir);
    if (!env) throw new EmMissing(status);
    return env;
  }

  /** Ends with the solver prepared; once that has begun, the solver can be used, and a stop leaves it as it is. */
  async install(onProgress?: Progress, signal?: AbortSignal): Promise<EmStatus> {
    try {
      this.host.consent.record();
    } catch (error) {
      console.error("Recording the consent to install EMerge failed:", error);
    }
    const options = { onProgress, signal };
    const env = await this.#installNow(options);
    if (env) await this.#prepare(env, options);
    return (await this.find()).status;
  }

  get isInstalling(): boolean {
    return this.#installing !== null || this.#preparing !== null;
  }

  stopPreparing(): void {
    this.#preparing?.stop.abort();
  }

  /** The agent's check follows at once, and prepares what it needs. */
  async installForAgent(onProgress?: Progress): Promise<EmStatus> {
    const { status } = await findEm(this.dataDir);
    if (status.state !== "missing") return status;
    if (!this.#installing && !this.host.consent.given()) throw new EmConsent(status);
    await this.#installNow({ onProgress });
    return (await this.find()).status;
  }

  /** Joins a preparation that is under way; whoever stops it does so for all. */
  #prepare(env: EmEnv, { onProgress, signal }: InstallOptions): Promise<void> {
    onProgress?.("Preparing the solver, about 5 minutes, once");
    this.#preparing ??= this.#startPreparing(env);
    const { job, stop } = this.#preparing;
    if (signal?.aborted) stop.abort();
    else signal?.addEventListener("abort", () => stop.abort(), { once: true });
    return job;
  }

  #startPreparing(env: EmEnv) {
    const stop = new AbortController();
    const job = this.inTurn(() => prepareEm(env, this.dataDir, stop.signal)).finally(() => {
      this.#preparing = null;
    });
    return { job, stop };
  }

  /** Joins an install that is under way. Null: nothing was installed. */
  #installNow(options: InstallOptions): Promise<EmEnv | null> {
    this.#installing ??= this.#install(options).finally(() => {
      this.#installing = null;
      this.host.installEnded();
    });
    return this.#installing;
  }

  async #install(options: InstallOptions): Promise<EmEnv | null> {
    if ((await findEm(this.dataDir)).status.state !== "missing") return null;
    try {
      const env = await installEm(this.dataDir, options);
      this.#installError = null;
      return env;
    } catch (error) {
      this.#installError = options.signal?.aborted ? null : messageOf(error);
      return null;
    }
  }
}
