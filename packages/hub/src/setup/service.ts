// The service behind Settings › Setup: it keeps what was last found on the machine, runs one install at a time, and
// tells every change. An install that fails does not fail its request: the failure stays on its row until the next try.

import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { messageOf } from "@gavrovesk/protocol/text";
import type { AgentConnection, AgentRecord } from "@gavrovesk/protocol/wire/agents";
import type { InstallEntry, SetupState } from "@gavrovesk/protocol/wire/system";
import { signInsDiffer } from "../agents/probes.js";
import { emHome } from "../em/install.js";
import { findCommand } from "../env.js";
import { logFailure } from "../hub/core.js";
import { keyOf, nameOf } from "../kicad/register.js";
import { fromHome } from "../paths.js";
import { keepEnd } from "../run.js";
import { BUILD, VERSION } from "../shipped/version.js";
import { readChoices, writeChoices } from "./choices.js";
import { changesOf, gather, type Lookout, or, readOsRelease, type SetupFacts } from "./facts.js";
import { LiveLinkRefused } from "./livelink.js";
import {
  emEntry,
  type InstallContext,
  type Installed,
  kikitEntry,
  type Machine,
  type Operation,
  operationFor,
  type SetupHost,
} from "./operations.js";
import { realInstallers, realProbes, type SetupInstallers, type SetupProbes, templateConnections } from "./probes.js";
import { type InstallProgress, progressIn } from "./progress.js";
import { readInstalls, recordInstall } from "./record.js";
import { type OwnAgent, type RowFailure, setupState } from "./rows.js";

export interface SystemServiceOptions extends SetupHost, Pick<Lookout, "home" | "kicads"> {
  onChange(state: SetupState): void;
  /** The agents that the person has added. */
  agents?(): readonly AgentRecord[];
  /** The templates of those that a chat last found signed out. Read, and changed: a sign-in that begins ends that. */
  refused?: Set<string>;
  /** In place of single real ones. */
  probes?: Partial<SetupProbes>;

  /** Told what the agents' programs said of themselves. */
  onAgents?(connections: readonly AgentConnection[]): void;

  // For embedders and tests
  installers?: Partial<SetupInstallers>;
  version?: string;
  /** Read, and changed: an install puts its folders on this PATH. */
  env?: Machine["env"];
  platform?: NodeJS.Platform;
  arch?: string;
  osRelease?(): string;
  emDir?(): string;
  userHome?: string;
  signInPoll?: { everyMs: number; forMs: number };
}

interface InstallJob {
  /** Its row's. */
  id: string;
  operation: Operation;
  cancel: AbortController;
  progress: InstallProgress | null;
  detail: string | null;
  /** The end of its output, from which the progress is read when it is told. */
  out: string;
}

const KEPT_CHARACTERS = 20_000;
/** The least time between two notices of an install's progress. */
const NOTICE_MS = 250;

export class SystemService {
  readonly #options: SystemServiceOptions;
  readonly #machine: Machine;
  #facts: SetupFacts | null = null;
  #checkedAt = 0;
  /** The look under way, which all who ask meanwhile share. */
  #inflight: Promise<SetupFacts> | null = null;
  /** The one slot: taken when a request is accepted, and free once the look after its install has ended. */
  #job: InstallJob | null = null;
  /** By row. */
  readonly #errors = new Map<string, RowFailure>();
  /** By agent: the timer that asks whether it has signed in. */
  readonly #watches = new Map<string, NodeJS.Timeout>();
  #emitTimer: NodeJS.Timeout | undefined;

  constructor(options: SystemServiceOptions) {
    const { home, platform = process.platform } = options;
    const connections = templateConnections();
    const probes = { ...realProbes(home, connections, platform), ...options.probes };
    this.#options = options;
    this.#machine = {
      env: process.env,
      arch: process.arch,
      osRelease: readOsRelease,
      emDir: () => emHome(home),
      userHome: homedir(),
      ...options,
      platform,
      probes,
      installers: { ...realInstallers(home, connections, probes.kicadRunning), ...options.installers },
    };
    options.setNgspice(readChoices(home).ngspice ?? null);
  }

  /**
   * Without `refresh` it asks only whether KiCad runs, so that a client may poll it while it waits for KiCad's end, and
   * for what the person may change in KiCad's own settings. It looks anew once KiCad itself is another, git is there, or
   * the RF solver was installed from elsewhere, or was not.
   */
  async status(refresh = false): Promise<SetupState> {
    // What kept it from being turned on or off may be done by now.
    if (refresh) this.#errors.delete("link");
    if (refresh || !this.#facts || (await this.#outdated(this.#facts))) await this.#look(refresh);
    else {
      const kicadRunning = await or(this.#facts.kicadRunning, this.#machine.probes.kicadRunning);
      const changes = await changesOf(this.#machine.probes, this.#facts.kicad);
      // KiCad has ended, or written the settings that it had not made yet.
      if ((this.#facts.kicadRunning && !kicadRunning) || changes.api !== this.#facts.api) this.#errors.delete("link");
      this.#facts = { ...this.#facts, kicadRunning, ...changes };
    }
    return this.state();
  }

  /** Others have asked the same programs: what they learned of a sign-in or sign-out has them asked again here. */
  async agentsSeen(connections: readonly AgentConnection[]): Promise<void> {
    if (!this.#facts || !signInsDiffer(this.#facts.agents, connections)) return;
    const agents = await or(this.#facts.agents, () => this.#machine.probes.agents(true));
    this.#facts = { ...this.#facts, agents };
    this.#emit();
  }

  /** What a row said of the old one's settings is no longer so. */
  async kicadChanged(): Promise<void> {
    for (const row of ["kicad", "link", "plugin"]) this.#errors.delete(row);
    if (!this.#facts) return;
    await this.status();
    this.#emit();
  }

  /** An install of it from Simulate, or for an agent, has ended. */
  async solverChanged(): Promise<void> {
    if (!this.#facts || this.#job?.id === "em") return;
    await this.status();
    this.#emit();
  }

  /** The person's own programs have changed. */
  agentsChanged(): void {
    this.#emit();
  }

  /** Whether something is being installed or removed. */
  get isBusy(): boolean {
    return this.#job !== null && this.#job.operation.shown !== false;
  }

  state(): SetupState {
    if (!this.#facts) throw new Error("Setup has not looked yet.");
    const job = this.isBusy ? this.#job : null;
    if (job) job.progress = progressIn(job.out) ?? job.progress;
    const live = {
      busy: job?.id ?? null,
      progress: job?.progress ?? null,
      detail: job?.detail ?? null,
      words: job?.operation.words ?? null,
      errors: this.#errors,
      ownAgents: this.#ownAgents(),
      signingIn: new Set(this.#watches.keys()),
      refused: this.#options.refused ?? new Set(),
    };
    const versions = { vesk: this.#options.version ?? VERSION, build: BUILD, node: process.version };
    return setupState(this.#facts, live, versions, this.#checkedAt);
  }

  /** The record, and then what lies in the hub's own folders without an entry in it. */
  async installs(): Promise<InstallEntry[]> {
    const { em, kikits } = await this.#known();
    const all = readInstalls(this.#machine.home);
    const own = [
      ...(em.state === "ready" && em.source === "vesk" ? [emEntry(em.version)] : []),
      ...kikits.flatMap(({ kicad, version, where }) =>
        where === "vesk" && version ? [kikitEntry(kicad.major, version)] : [],
      ),
    ];
    for (const entry of own) if (!all.some(({ id }) => id === entry.id)) all.push({ ...entry, date: "" });
    return all;
  }

  /** Does what a row's button or menu asks. An install answers when it has ended. */
  async act(item: string, action: string, value = ""): Promise<SetupState> {
    if (action === "cancel") {
      if (this.#job?.id === item) this.#job.cancel.abort();
      return this.status();
    }
    if (item.startsWith("agent:") && action === "sign-in") {
      await this.#signIn(item.slice("agent:".length));
      return this.status();
    }
    if (item === "kicad" && (action === "choose" || action === "path")) {
      await this.#chooseKicad(fromHome(value.trim()));
      await this.#lookAnew();
    } else if (item === "spice" && action === "path") {
      this.#chooseNgspice(fromHome(value.trim()));
      await this.#lookAnew();
    } else {
      if (this.#job) throw new Error("Another install is running. Wait for it, or cancel it.");
      const operation = operationFor(item, action);
      if (!operation) throw new Error(`Nothing to ${action} on ${item}.`);
      await this.#run(item, operation);
    }
    return this.state();
  }

  /** A row's last failure in full. */
  failure(id: string): string | null {
    return this.#errors.get(id)?.detail ?? null;
  }

  close(): void {
    for (const id of this.#watches.keys()) this.#unwatch(id);
    this.#job?.cancel.abort();
  }

  // Looking

  #look(refresh: boolean): Promise<SetupFacts> {
    this.#inflight ??= gather(this.#machine, refresh)
      .then((facts) => {
        this.#checkedAt = Date.now();
        this.#options.onAgents?.(facts.agents);
        return (this.#facts = facts);
      })
      .finally(() => (this.#inflight = null));
    return this.#inflight;
  }

  /** After a change. A look that began before it would show the machine as it was, so it is not joined. */
  async #lookAnew(): Promise<void> {
    await Promise.allSettled([this.#inflight]);
    await this.#look(true);
  }

  async #outdated({ kicad, git, em }: SetupFacts): Promise<boolean> {
    const now = await this.#machine.kicads.current();
    if ((now && keyOf(now)) !== (kicad && keyOf(kicad))) return true;
    if ((await or(em, this.#machine.probes.emStatus)).state !== em.state) return true;
    return !git.ok && (await or(git, this.#machine.probes.git)).ok;
  }

  #ownAgents(): OwnAgent[] {
    return (this.#options.agents?.() ?? [])
      .filter(({ template }) => template === null)
      .map(({ id, label, command }) => ({ id, label, command, path: findCommand(command, this.#machine.env) }));
  }

  async #known(): Promise<SetupFacts> {
    return this.#facts ?? this.#look(false);
  }

  // Installing

  /** Takes the slot before it first waits, so that two requests of one tick can't both start. Never fails. */
  async #run(id: string, operation: Operation): Promise<void> {
    const job: InstallJob = { id, operation, cancel: new AbortController(), progress: null, detail: null, out: "" };
    const { signal } = job.cancel;
    this.#job = job;
    this.#errors.delete(id);
    try {
      const facts = await this.#known();
      this.#emit();
      signal.throwIfAborted();
      const installed = await operation.run(this.#contextOf(job, facts));
      if (installed && !signal.aborted) this.#record(installed);
    } catch (error) {
      if (!signal.aborted) this.#errors.set(id, failureOf(error, operation));
    }
    if (operation.shown === false) {
      // Nothing shows that a short one still looks, so it must not refuse the next. What it did shows before that.
      this.#job = null;
      const changes = await changesOf(this.#machine.probes, this.#facts?.kicad ?? null);
      if (this.#facts) this.#facts = { ...this.#facts, ...changes };
      this.#emit();
    }
    await this.#lookAnew().catch(logFailure("Looking at this computer"));
    if (this.#job === job) this.#job = null;
    this.#emit();
  }

  #contextOf(job: InstallJob, facts: SetupFacts): InstallContext {
    return {
      ...this.#machine,
      facts,
      signal: job.cancel.signal,
      progress: (progress, detail) => {
        job.progress = progress;
        job.out = "";
        job.detail = detail ?? job.detail;
        this.#emitSoon();
      },
      output: (text) => {
        job.out = keepEnd(job.out, text, KEPT_CHARACTERS);
        this.#emitSoon();
      },
    };
  }

  /** What is installed works all the same when it can't be recorded. */
  #record(installed: Installed): void {
    try {
      recordInstall(this.#machine.home, { ...installed, date: new Date().toISOString() });
    } catch (error) {
      logFailure(`Recording the install of ${installed.name}`)(error);
    }
  }

  // Choosing

  /** The empty value: the newest that is found. */
  async #chooseKicad(value: string): Promise<void> {
    const { home, kicads } = this.#machine;
    // It may have been installed since it last gave no answer.
    await kicads.refresh();
    const kicad = value === "" ? null : await kicads.named(value);
    if (kicad?.version === "") throw new Error(`${value} is not a working kicad-cli.`);
    writeChoices(home, { ...readChoices(home), kicadCli: kicad ? nameOf(kicad) : undefined });
  }

  #chooseNgspice(value: string): void {
    const { home, setNgspice } = this.#machine;
    if (value !== "" && !existsSync(value)) throw new Error(`${value} does not exist.`);
    writeChoices(home, { ...readChoices(home), ngspice: value || undefined });
    setNgspice(value || null);
  }

  // Signing in

  async #signIn(id: string): Promise<void> {
    await this.#machine.installers.signIn(id);
    this.awaitSignIn(id);
  }

  /** A sign-in happens in a browser or a terminal, so the agent is asked for a while whether it is done. */
  awaitSignIn(id: string): void {
    const { everyMs, forMs } = this.#options.signInPoll ?? { everyMs: 4000, forMs: 180_000 };
    this.#unwatch(id);
    this.#options.refused?.delete(id);
    const end = Date.now() + forMs;
    const ask = async () => {
      if (Date.now() >= end) this.#unwatch(id);
      const answer = await or(null, () => this.#machine.probes.agentOne(id));
      if (answer?.signedIn && this.#watches.get(id) === timer) this.#unwatch(id);
      if (answer) this.#options.onAgents?.([answer]);
      if (answer && this.#facts) {
        const others = this.#facts.agents.filter(({ harness }) => harness !== id);
        this.#facts = { ...this.#facts, agents: [...others, answer] };
      }
      this.#emit();
    };
    const timer = setInterval(ask, everyMs).unref();
    this.#watches.set(id, timer);
    this.#emit();
  }

  #unwatch(id: string): void {
    clearInterval(this.#watches.get(id));
    this.#watches.delete(id);
  }

  // Telling

  #emit(): void {
    clearTimeout(this.#emitTimer);
    this.#emitTimer = undefined;
    if (this.#facts) this.#options.onChange(this.state());
  }

  #emitSoon(): void {
    this.#emitTimer ??= setTimeout(() => this.#emit(), NOTICE_MS);
  }
}

function failureOf(error: unknown, { failed }: Operation): RowFailure {
  const short = error instanceof LiveLinkRefused ? error.short : (failed ?? "Install failed");
  return { short, detail: messageOf(error).trim(), ...(failed && { always: true }) };
}
