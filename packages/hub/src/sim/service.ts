// The service behind the Simulate stage. It keeps the project's setups and runs circuit benches itself; an RF setup's
// work goes to the EM service (`rf`), a thermal case's to the thermal service.

import { resolve } from "node:path";
import type { EventBody } from "@gavrovesk/protocol/events";
import type { BoardOverlay } from "@gavrovesk/protocol/overlay";
import type { PlotSpec } from "@gavrovesk/protocol/plot";
import { benchCanRun, hasSource, mayBeAntenna, noAntennaText } from "@gavrovesk/protocol/sim";
import { type Bench, kindOf, type Setup, type SimDocument } from "@gavrovesk/protocol/sim/document";
import { runOutcome } from "@gavrovesk/protocol/sim/outcome";
import { entryOf, type RemovedSetup } from "@gavrovesk/protocol/state";
import { messageOf } from "@gavrovesk/protocol/text";
import type { AntennaAnalysis, RunProgress } from "@gavrovesk/protocol/wire/runs";
import type {
  JudgedAnalysis,
  ModelHealth,
  Outlived,
  SetupOutcome,
  SetupRan,
  SimEditResult,
  SimRead,
  SimRunSummary,
  SimSetupRow,
  UncheckedNeed,
  UnrunAnalysis,
} from "@gavrovesk/protocol/wire/sim";
import { conflictOf } from "../docstore/ops.js";
import { ifKnown } from "../docstore/service.js";
import { type ChangeContext, DocumentStore } from "../docstore.js";
import { namesIn } from "../files.js";
import { logFailure } from "../hub/core.js";
import { offThread } from "../threads.js";
import { within } from "../within.js";
import { withBeads } from "./bead.js";
import { whyInVain } from "./bench/lacks.js";
import { type BenchPower, benchPower } from "./bench/power.js";
import { resolve as resolveBench } from "./bench/resolve.js";
import type { Rig } from "./bench/rig.js";
import { benchReads, capped, failureSummary, type RunOptions, runBench } from "./bench/run.js";
import { RunCache } from "./cache.js";
import { behavior, type CircuitEntry, Circuits, type SimDesign, schematicSha, simDesign } from "./design.js";
import { withDrawnValues } from "./drawnvalue.js";
import { Engine } from "./engine.js";
import { isMarked, noteGiven, outlivedIn, type Subjects } from "./given.js";
import { modelHealth } from "./health.js";
import type { SimServiceHost } from "./host.js";
import { applySimOps, diffSim, SIM_SPEC } from "./model.js";
import { asDrawn, type ModelledDesign, modelFiles, withoutUnchosen } from "./models.js";
import { plotOf } from "./plot.js";
import { RfSetups } from "./rfsetups.js";
import { benchRow, changedSince, judgedBench, judgedThermal, thermalRow, withOutlived } from "./rows.js";
import { type RunSteps, Runs } from "./runs.js";
import { isAsIn, modelsNow, type SourcesNow, schematicFor } from "./sources.js";
import { addModel, type ModelAdded, type ModelRequest } from "./vendor.js";

const STEPS: RunSteps = [
  ["netlist", "Netlist"],
  ["solve", "Solve"],
  ["done", "Done"],
];
/**
 * A list of setups waits so long for what a bench takes from a changed schematic; the run
 * counts as out of date until then.
 */
const READS_MS = 20_000;
/** KiCad's export may fail for a reason that passes, such as a busy machine. */
const FAILED_KEPT_MS = 60_000;
const MODELS = new URL("./models.js", import.meta.url).href;

/** A bench's run; the person's has no chat. */
interface UnderWay {
  projectId: string;
  benchId: string;
  threadId: string | null;
  stop: AbortController;
}

/** A chat, and where it reads the design: its draft, while it has one. */
export interface InChat {
  threadId: string;
  root: string;
}

interface LastRun {
  began: number;
  /** Of a draft's: what began before its approval on the same schematic is no older. */
  adoptedOn?: string;
}

/** A run that an agent could not wait for, and what it is of. */
interface LeftRun {
  rev: number;
  schematic: string | null;
  onProgress: RunOptions["onProgress"];
  stop: AbortController;
  run: Promise<SimRunSummary>;
}

interface Reads {
  /** The schematic and the bench's revision. */
  of: string;
  reads: Promise<string | null>;
  failedAt?: number;
}

export class SimService {
  readonly store: DocumentStore<SimDocument, Setup>;
  /** Benches, and the thermal service's solves. */
  readonly runs: Runs;
  readonly engine: Engine;
  readonly cache: RunCache;
  readonly rf: RfSetups;
  readonly #host: SimServiceHost;
  readonly #circuits: Circuits;
  readonly #underWay = new Set<UnderWay>();
  /** How many runs have begun; and by bench, of a project or a draft, the place among them of the last one. */
  #begun = 0;
  readonly #last = new Map<string, LastRun>();
  /** By chat, folder and bench. */
  readonly #left = new Map<string, LeftRun>();
  /** By project, folder and bench: what it takes from the schematic, for the one that was asked about last. */
  readonly #reads = new Map<string, Reads>();
  readonly #closing = new AbortController();

  constructor(host: SimServiceHost) {
    this.#host = host;
    this.store = new DocumentStore({ ...host, commit: (body) => this.#commitChange(body) }, SIM_SPEC);
    this.runs = new Runs(host.run);
    this.engine = new Engine(host.kicad);
    this.cache = new RunCache(host.cacheDir, host.cacheBytes);
    this.rf = new RfSetups({ read: async (projectId) => (await this.read(projectId)).doc, em: host.em });
    this.#circuits = new Circuits(host);
  }

  close(): void {
    this.#closing.abort();
    this.store.close();
  }

  // The document

  async read(projectId: string): Promise<SimRead> {
    const { doc, invalid, missing } = await this.store.read(projectId);
    return { doc, invalid, missing };
  }

  async bench(projectId: string, id: string): Promise<Bench> {
    const { doc, invalid } = await this.read(projectId);
    if (invalid) throw new Error(SIM_SPEC.unreadableText(invalid));
    const bench = doc.benches.find((one) => one.id === id);
    if (bench) return bench;
    const others = doc.benches.map((one) => `${one.id} ${one.name}`).join(", ");
    throw new Error(`No bench ${id}. ${others ? `Benches: ${others}.` : "The project has none yet."}`);
  }

  /** Why a sweep of this part would change nothing in a bench; null if it would. `root` is a chat's draft. */
  async whyUnswept(projectId: string, id: string, target: string, root?: string): Promise<string | null> {
    if (target === "temp") return null;
    await this.#host.settled(projectId);
    const bench = await this.bench(projectId, id);
    const { elements } = resolveBench(await this.#rig(await simDesign(this.#host, projectId, root)), bench, {});
    return whyInVain(elements, target);
  }

  /** `root` is a chat's draft, whose parts an agent's watts are for. */
  async edit(
    projectId: string,
    ops: readonly unknown[],
    context: ChangeContext,
    root?: string,
  ): Promise<SimEditResult> {
    const refuse = (text: string): SimEditResult => ({ ok: false, error: { text } });
    const { by } = context;
    const seen = by.kind === "agent" ? this.store.seenOf(by.threadId) : undefined;
    const outcome = await this.store.change<SimEditResult, SimEditResult>(
      projectId,
      context,
      refuse,
      async (from, rev, at) => {
        const applied = applySimOps(from, ops, { rev, at, by });
        if (!applied.ok) return { ok: false, refusal: applied };
        const { doc, added, changed } = applied;
        const given = [...doc.benches, ...doc.thermal].filter(isMarked);
        const subjects = await this.#subjects(projectId, given, root);
        for (const setup of given) noteGiven(setup, subjects);
        const bases = new Map(changed.map((id) => [id, undefined]));
        const conflicts = diffSim(from, doc).flatMap(
          (change) => conflictOf(SIM_SPEC.find(from, change.id)?.item, change, bases, { by, seen }) ?? [],
        );
        if (conflicts.length > 0)
          return { ok: false, refusal: { ok: false, error: { text: "Nothing saved." }, conflicts } };
        const other = await this.#noAntenna(projectId, from, doc);
        if (other !== undefined) return { ok: false, refusal: refuse(noAntennaText(other)) };
        const result = (saved: number) => ({ ok: true as const, rev: saved, added, changed });
        return { ok: true, doc: { ...doc, rev }, changes: diffSim(from, doc), result };
      },
    );
    if (by.kind === "agent" && outcome.ok)
      this.saw(
        by.threadId,
        [...outcome.added, ...outcome.changed].map((id) => ({ id, rev: outcome.rev })),
      );
    return outcome;
  }

  /** Notes that a chat has read these setups: it may change them until somebody else does. */
  saw(threadId: string, setups: Iterable<{ id: string; rev: number }>): void {
    this.store.saw(threadId, setups);
  }

  /** A part that an edit takes for an antenna, though all that is known of it says that it is none. */
  async #noAntenna(projectId: string, from: SimDocument, to: SimDocument): Promise<string | undefined> {
    const known = new Set(from.rf.map(({ footprint }) => footprint));
    const odd = to.rf.flatMap(({ kind, footprint: ref }) =>
      kind === "antenna" && ref && !known.has(ref) && !mayBeAntenna({ ref }) ? ref : [],
    );
    if (odd.length === 0) return undefined;
    const read = async () => {
      const { root, design } = await simDesign(this.#host, projectId);
      return design.sch === null ? [] : (await this.#host.netlist(root, design.sch)).parts;
    };
    const parts = await read().catch(() => []); // without KiCad, its analysis is refused
    return parts.find((part) => odd.includes(part.ref) && !mayBeAntenna(part))?.ref;
  }

  /** Brings a removed setup back under its old id, as it was, and with the results that it had. */
  async restore(projectId: string, id: string): Promise<{ rev: number }> {
    const { doc, invalid } = await this.read(projectId);
    if (invalid) throw new Error(SIM_SPEC.unreadableText(invalid));
    if (SIM_SPEC.find(doc, id)) return { rev: doc.rev };
    const missing = `${id} can’t be brought back any more.`;
    const removed = this.#removed(projectId).find((one) => one.id === id);
    if (!removed) throw new Error(missing);
    const onlyIt = (next: SimDocument, now: SimDocument) => {
      const found = SIM_SPEC.find(next, id);
      if (!found) throw new Error(missing);
      Object.assign(next, structuredClone(now));
      SIM_SPEC.put(next, found.kind, id, found.item);
    };
    return this.store.restore(projectId, removed.before, onlyIt, missing);
  }

  #removed(projectId: string): readonly RemovedSetup[] {
    return entryOf(this.#host.state().projects, projectId)?.sim?.removed ?? [];
  }

  // Models

  /** `root` is a chat's draft; without it the project is read. */
  async health(projectId: string, root?: string): Promise<ModelHealth> {
    const where = await simDesign(this.#host, projectId, root);
    const entry = await this.#circuits.of(where);
    return modelHealth(await modelled(entry, where));
  }

  /** `root` is asked anew after the edit, with which a Staged chat's draft may begin. */
  addModel(
    projectId: string,
    threadId: string | null,
    request: ModelRequest,
    root: () => Promise<string>,
  ): Promise<ModelAdded> {
    return addModel(
      {
        design: async () => simDesign(this.#host, projectId, await root()),
        netlist: this.#host.netlist,
        kept: (path) => this.#host.keptModel(projectId, path),
        install: () => this.engine.install(),
        edit: (sheet, ops, files) => this.#host.editFields(projectId, threadId, sheet, ops, files),
        health: async () => (await this.health(projectId, await root())).rows,
      },
      request,
    );
  }

  // Benches

  /** Fails only when the bench or the design can't be had; a run that fails is a summary. */
  async run(
    projectId: string,
    benchId: string,
    context: ChangeContext,
    options: RunOptions & { root?: string } = {},
  ): Promise<SimRunSummary> {
    const stop = new AbortController();
    const own: UnderWay = { projectId, benchId, threadId: context.threadId, stop };
    this.#underWay.add(own);
    const signal = options.signal ? AbortSignal.any([options.signal, stop.signal]) : stop.signal;
    return this.#run(projectId, benchId, context, { ...options, signal }).finally(() => this.#underWay.delete(own));
  }

  /**
   * An agent's run, or null when it takes longer than the agent can wait. Asked again, it is the same run that answers,
   * also one that has ended since: a value that reached its time limit would only reach it once more.
   */
  async runWithin(
    ms: number,
    projectId: string,
    benchId: string,
    context: ChangeContext,
    options: RunOptions & { root: string },
  ): Promise<SimRunSummary | null> {
    await this.#host.settled(projectId);
    const { rev } = await this.bench(projectId, benchId);
    const { schematic, models } = await this.sourcesNow(projectId, options.root);
    const key = [projectId, benchId, context.threadId, options.root].join("\n");
    const before = this.#left.get(key);
    this.#left.delete(key);
    const isSame = before?.rev === rev && before.schematic === schematic;
    // Its result would take the place of the new one's, and other benches wait for its slot.
    if (!isSame) before?.stop.abort();
    const stop = new AbortController();
    const onProgress = (text: string) => left.onProgress?.(text);
    const begin = () => this.run(projectId, benchId, context, { ...options, onProgress, signal: stop.signal });
    const left: LeftRun = isSame ? before : { rev, schematic, onProgress: undefined, stop, run: begin() };
    left.onProgress = options.onProgress;
    const done = await within(left.run, ms);
    if (!done) this.#left.set(key, left);
    else if (isSame && (await models(done.models)) !== (done.models?.sha ?? null))
      return this.runWithin(ms, projectId, benchId, context, options);
    return done;
  }

  async #run(
    projectId: string,
    benchId: string,
    { threadId, turnId }: ChangeContext,
    options: RunOptions & { root?: string },
  ): Promise<SimRunSummary> {
    const began = ++this.#begun;
    const draftsBefore = this.#closedDrafts(threadId);
    await this.#host.settled(projectId);
    const bench = await this.bench(projectId, benchId);
    const signal = this.#untilClosed(options.signal);
    const progress = this.runs.start(projectId, "circuit", benchId, STEPS);
    const onProgress = (text: string) => {
      options.onProgress?.(text);
      const percent = /(\d+(?:\.\d+)?)\s*%/.exec(text)?.[1];
      if (percent && !bench.sweep) progress.detail(`${Math.round(Number(percent))}%`);
    };
    let ok = false;
    try {
      const where = await simDesign(this.#host, projectId, options.root);
      const started = Date.now();
      const summary = await this.#rig(where)
        .then((rig) => runBench(rig, bench, this.engine.name, { signal, onProgress }, progress))
        .catch(async (error) => {
          const { schematic } = await this.sourcesNow(projectId, options.root);
          return failureSummary(bench, this.engine.name, Date.now(), messageOf(error), schematic);
        });
      summary.ms = Date.now() - started;
      // As all analyses: by the log's clock.
      summary.at = this.store.now();
      ok = summary.ok;
      // A run that was stopped leaves the last one standing.
      if ((ok ? this.#closing.signal : signal).aborted) return summary;
      const ran = { projectId, threadId, turnId, benchId, benchName: bench.name, run: capped(summary) };
      const drafted = where.places.draft !== undefined;
      const closed = drafted && this.#closedDrafts(threadId) > draftsBefore;
      const overtaken = closed || !this.#becomesLast([projectId, drafted && threadId, benchId], began, summary);
      this.#host.commit({ type: "SimRan", ...ran, ...(drafted && { drafted }), ...(overtaken && { overtaken }) });
      if (closed)
        await this.adopt(projectId, [ran.run]).catch(logFailure("Keeping the bench run on staged changes that closed"));
      return summary;
    } finally {
      progress.end(ok);
    }
  }

  /** Makes a run the bench's last, unless one that began later has ended already. */
  #becomesLast(bench: readonly unknown[], began: number, { schematicSha }: SimRunSummary): boolean {
    const key = bench.join("\n");
    const last = this.#last.get(key);
    if (last && began < last.began) return last.adoptedOn !== undefined && last.adoptedOn === schematicSha;
    this.#last.set(key, { began });
    return true;
  }

  #closedDrafts(threadId: string | null): number {
    const chat = entryOf(this.#host.state().threads, threadId ?? "");
    return chat?.items.filter(({ kind }) => kind === "draft").length ?? 0;
  }

  /**
   * Runs on staged changes that have closed are the project's own if they would read the same in its schematic: others
   * may have changed the rest of it meanwhile.
   */
  async adopt(projectId: string, runs: readonly SimRunSummary[]): Promise<void> {
    const [{ doc }, sources] = await Promise.all([this.read(projectId), this.sourcesNow(projectId)]);
    const holds = async (run: SimRunSummary) =>
      !!run.schematicSha && (await schematicFor(run.benchId, run, sources)) === run.schematicSha;
    for (const run of runs) {
      const { benchId } = run;
      const bench = doc.benches.find(({ id }) => id === benchId);
      if (!bench || !(await holds(run))) continue;
      const last = this.lastRun(projectId, benchId);
      if (last && (await holds(last)) && beganAt(last) >= beganAt(run)) continue;
      this.#last.set([projectId, false, benchId].join("\n"), { began: ++this.#begun, adoptedOn: sources.schematic! });
      const ran = { projectId, threadId: null, turnId: null, benchId, benchName: bench.name, run };
      this.#host.commit({ type: "SimRan", ...ran });
    }
  }

  /** The person's run, which takes the place of their earlier one of this bench. */
  start(projectId: string, benchId: string, context: ChangeContext): Promise<SimRunSummary> {
    this.#stop(projectId, benchId, ({ threadId }) => threadId === null);
    return this.run(projectId, benchId, context);
  }

  /** Whoever started it: the person sees one run of the bench. */
  cancel(projectId: string, benchId: string): void {
    this.#stop(projectId, benchId, () => true);
  }

  #stop(projectId: string, benchId: string, which: (run: UnderWay) => boolean): void {
    for (const run of this.#underWay)
      if (run.projectId === projectId && run.benchId === benchId && which(run)) run.stop.abort();
  }

  /** In a chat, the run on its draft counts before the project's. */
  lastRun(projectId: string, benchId: string, chat?: InChat): SimRunSummary | undefined {
    const { projects, threads } = this.#host.state();
    const drafted = entryOf(entryOf(threads, chat?.threadId ?? "")?.draft?.runs, benchId);
    return drafted ?? entryOf(entryOf(projects, projectId)?.sim?.runs, benchId);
  }

  async benchPower(projectId: string, benchId: string, options: { signal?: AbortSignal } = {}): Promise<BenchPower> {
    const bench = await this.bench(projectId, benchId);
    const rig = await this.#rig(await simDesign(this.#host, projectId));
    return benchPower(rig, bench, this.#untilClosed(options.signal));
  }

  /** `root` is a chat's draft; without it the project is read. */
  async sourcesNow(projectId: string, root?: string): Promise<SourcesNow> {
    const where = await simDesign(this.#host, projectId, root).catch(() => null);
    const schematic = where && (await schematicSha(where.root, where.design).catch(() => null));
    const models: SourcesNow["models"] = async (used) => {
      if (!where || !used) return null;
      this.#host.follow(
        projectId,
        used.files.map((file) => resolve(where.places.base, file)),
      );
      return modelsNow(used, where.places);
    };
    const reads: SourcesNow["reads"] = async (benchId, used) => {
      if (!where || !schematic) return null;
      const made = [schematic, used && (await modelsNow(used, where.places))].join(" ");
      return within(this.#readsNow(projectId, benchId, where, made), READS_MS);
    };
    return { schematic, models, reads };
  }

  /**
   * Has KiCad export the circuit, once for each state of what it is made of: the schematic, and the models, which may
   * also be put back as they were. Null where that fails, which is tried again later.
   */
  async #readsNow(projectId: string, benchId: string, where: SimDesign, made: string): Promise<string | null> {
    const bench = (await this.read(projectId)).doc.benches.find(({ id }) => id === benchId);
    if (!bench) return null;
    const key = [projectId, where.root, benchId].join("\n");
    const of = `${made} ${bench.rev}`;
    const known = this.#reads.get(key);
    // The computer's clock may have been set back since.
    const isOver = known?.failedAt && Math.abs(Date.now() - known.failedAt) >= FAILED_KEPT_MS;
    if (known?.of === of && !isOver) return known.reads;
    const reads = this.#rig(where)
      .then((rig) => benchReads(rig, bench))
      .catch((error) => {
        logFailure(`Reading what ${benchId} takes from the schematic`)(error);
        entry.failedAt = Date.now();
        return null;
      });
    const entry: Reads = { of, reads };
    this.#reads.set(key, entry);
    return reads;
  }

  /** What each bench's last run came to, held against the bench, the schematic and the models as they are now. */
  async outcomes(projectId: string, benches: readonly Bench[], chat?: InChat): Promise<Map<string, SetupOutcome>> {
    const runs = benches.flatMap((bench) => {
      const run = this.lastRun(projectId, bench.id, chat);
      return run ? [{ bench, run }] : [];
    });
    if (runs.length === 0) return new Map();
    const sources = await this.sourcesNow(projectId, chat?.root);
    const outlived = await this.outlived(projectId, benches);
    const judged = runs.map(async ({ bench, run }): Promise<[string, SetupOutcome]> => {
      const isAsRun = isAsIn(bench, run.benchRev, run.benchSha);
      const schematic = isAsRun ? await schematicFor(bench.id, run, sources) : sources.schematic;
      const now = { schematic, models: await sources.models(run.models) };
      const outcome = runOutcome(run, changedSince(bench, run, now));
      return [bench.id, withOutlived(outcome, "need", outlived.get(bench.id))];
    });
    return new Map(await Promise.all(judged));
  }

  async outcome(projectId: string, benchId: string, chat?: InChat): Promise<SetupOutcome | null> {
    const bench = await this.bench(projectId, benchId);
    return (await this.outcomes(projectId, [bench], chat)).get(benchId) ?? null;
  }

  // Setups of any kind

  /** What was given in these setups for something else than there is now. */
  async outlived(projectId: string, setups: readonly Setup[], root?: string): Promise<Map<string, Outlived[]>> {
    const subjects = await this.#subjects(projectId, setups, root);
    return new Map(setups.map((setup) => [setup.id, outlivedIn(setup, subjects)]));
  }

  /** Only what the setups ask for is read. */
  async #subjects(projectId: string, setups: readonly Setup[], root?: string): Promise<Subjects> {
    const hasNeeds = setups.some((setup) => "checks" in setup && setup.checks.some(({ requirement }) => requirement));
    const hasParts = setups.some((setup) => "power" in setup && setup.power.length > 0);
    const readParts = async () => {
      const { root: from, design } = await simDesign(this.#host, projectId, root);
      return design.sch === null ? null : (await this.#host.netlist(from, design.sch)).parts;
    };
    const [needs, parts] = await Promise.all([
      hasNeeds ? ifKnown(() => this.#host.requirements(projectId)) : null,
      hasParts ? ifKnown(readParts) : null,
    ]);
    return {
      need(id) {
        const need = needs?.find((one) => one.id === id && one.status !== "dropped");
        return needs ? (need?.text ?? null) : undefined;
      },
      part: (ref) => parts?.find((one) => one.ref === ref),
    };
  }

  async list(projectId: string): Promise<SimSetupRow[]> {
    const { benches, rf, thermal } = (await this.read(projectId)).doc;
    const results = async () => (await this.#host.thermal()).results(projectId);
    const [ran, rfRows, solved, outlived] = await Promise.all([
      this.outcomes(projectId, benches),
      this.rf.rows(projectId, { rf }),
      thermal.length > 0 ? results().catch(() => null) : null,
      this.outlived(projectId, thermal),
    ]);
    const live = ({ id }: Setup) => this.runs.of(projectId, id);
    return [
      ...benches.map((bench) => benchRow(bench, ran.get(bench.id) ?? null, live(bench))),
      ...rfRows,
      ...thermal.map((setup) => thermalRow(setup, live(setup), solved?.get(setup.id), outlived.get(setup.id))),
    ];
  }

  /** What every analysis came to last. An RF check without a setup goes with the part or the net that it was of. */
  async judged(projectId: string): Promise<JudgedAnalysis[]> {
    const { benches, rf, thermal } = (await this.read(projectId)).doc;
    const [ran, checked, solved, outlived] = await Promise.all([
      this.outcomes(projectId, benches),
      this.rf.judged(projectId, { rf }),
      thermal.length > 0 ? (await this.#host.thermal()).results(projectId) : null,
      this.outlived(projectId, thermal),
    ]);
    const isAlone = ({ setupId, last }: JudgedAnalysis) => setupId === null && last.status === "stale";
    const names = checked.some(isAlone) ? await this.#host.names(projectId).catch(() => null) : null;
    return [
      ...benches.flatMap((bench) => {
        const [run, last] = [this.lastRun(projectId, bench.id), ran.get(bench.id)];
        return run && last ? judgedBench(bench, run, last) : [];
      }),
      ...checked.filter((one) => !isAlone(one) || names === null || names.has(one.name)),
      ...thermal.flatMap((setup) => {
        const last = solved?.get(setup.id);
        return last ? judgedThermal(setup, last, outlived.get(setup.id)) : [];
      }),
    ];
  }

  /**
   * The setups whose question nothing has answered yet. One that can't run yet asks none: a
   * click on a net's Plot makes it.
   */
  async unrun(projectId: string): Promise<UnrunAnalysis[]> {
    const { benches, rf, thermal } = (await this.read(projectId)).doc;
    const unrun = benches.filter(({ id }) => !this.lastRun(projectId, id));
    // Sources of the schematic drive a bench, too. Where it can't be read, a bench counts as one that can run.
    const health = unrun.every(hasSource) ? null : await this.health(projectId).catch(() => null);
    const solved = thermal.length > 0 ? await (await this.#host.thermal()).results(projectId) : null;
    const cases = thermal.filter(({ id, bench, power }) => !solved?.has(id) && (bench !== null || power.length > 0));
    return [
      ...unrun
        .filter((bench) => benchCanRun(bench, health))
        .map(({ id, name }) => ({ kind: "bench" as const, setupId: id, name })),
      ...(await this.rf.unrun(projectId, { rf })),
      ...cases.map(({ id, name }) => ({ kind: "thermal" as const, setupId: id, name })),
    ];
  }

  async unchecked(projectId: string): Promise<UncheckedNeed[]> {
    const [{ doc }, needs] = await Promise.all([this.read(projectId), this.#host.requirements(projectId)]);
    const checked = new Set(doc.benches.flatMap(({ checks }) => checks.map(({ requirement }) => requirement)));
    return needs.flatMap(({ id, text, status }) => (status === "dropped" || checked.has(id) ? [] : { id, text }));
  }

  running(projectId: string): RunProgress[] {
    return [...this.runs.list(projectId), ...this.#host.emRuns(projectId)];
  }

  async runSetup(
    projectId: string,
    setupId: string,
    context: ChangeContext,
    analysis?: AntennaAnalysis,
  ): Promise<SetupRan> {
    const kind = analysis ? "rf" : kindOf(setupId);
    if (kind === "bench") return { kind, setupId, run: await this.start(projectId, setupId, context) };
    if (kind !== "thermal") return this.rf.run(projectId, setupId, analysis);
    if (!(await this.#hasCase(projectId, setupId))) throw new Error(`No ${setupId}.`);
    return { kind, setupId, result: await (await this.#host.thermal()).run(projectId, setupId, context) };
  }

  async cancelSetup(projectId: string, setupId: string): Promise<void> {
    const kind = kindOf(setupId);
    if (kind === "rf") await this.rf.cancel(projectId, setupId);
    else if (kind === "thermal") (await this.#host.thermal()).cancelCase(projectId, setupId);
    else this.cancel(projectId, setupId);
  }

  /** @param runId a bench's run that a chat tells of; without it, the last one */
  async plot(projectId: string, setupId: string, runId: string | null = null): Promise<PlotSpec | null> {
    if (kindOf(setupId) === "rf") return this.rf.plot(projectId, setupId);
    const shown = runId === null ? this.lastRun(projectId, setupId) : this.#toldRun(projectId, runId);
    if (!shown) return null;
    const { sweep } = shown;
    const points = sweep
      ? sweep.points.map(({ run, ok, value }) => ({ id: run, ok, label: `${sweep.target}=${value}` }))
      : [{ id: shown.id, ok: shown.ok, label: null }];
    const runs = [];
    for (const { id, label } of points.filter(({ ok }) => ok)) {
      const run = await this.cache.kept(id).catch(() => null); // pruned since
      if (run) runs.push({ label, run });
    }
    const bench = (await this.read(projectId)).doc.benches.find(({ id }) => id === setupId);
    return plotOf(shown.analysis, runs, bench?.name ?? setupId);
  }

  #toldRun(projectId: string, runId: string): SimRunSummary | undefined {
    const chats = Object.values(this.#host.state().threads).filter((chat) => chat.projectId === projectId);
    const runs = chats.flatMap(({ items }) => items.flatMap((item) => (item.kind === "sim" ? item.run : [])));
    return runs.find(({ id }) => id === runId);
  }

  async overlay(
    projectId: string,
    setupId: string,
    layer: string | null,
    view: "field" | null,
  ): Promise<BoardOverlay | null> {
    if (kindOf(setupId) === "rf") return this.rf.overlay(projectId, setupId, view);
    if (view !== null || !(await this.#hasCase(projectId, setupId))) return null;
    return (await this.#host.thermal()).overlay(projectId, setupId, layer).catch(() => null); // an unreadable board
  }

  async #hasCase(projectId: string, caseId: string): Promise<boolean> {
    return (await this.read(projectId)).doc.thermal.some(({ id }) => id === caseId);
  }

  async #rig(where: SimDesign): Promise<Rig> {
    const install = await this.engine.install();
    const entry = await this.#circuits.of(where);
    return {
      ...(await modelled(entry, where)),
      install,
      places: where.places,
      behavior: await behavior(where),
      cache: this.cache,
    };
  }

  #untilClosed(signal?: AbortSignal): AbortSignal {
    return AbortSignal.any([this.#closing.signal, ...(signal ? [signal] : [])]);
  }

  /** A removed setup's results go once it can't be brought back any more. */
  #commitChange(body: EventBody): void {
    if (body.type !== "SimChanged") {
      this.#host.commit(body);
      return;
    }
    const { projectId, changes } = body;
    const gone = new Set(this.#removed(projectId).map(({ id }) => id));
    this.#host.commit(body);
    for (const { op, id } of changes)
      if (op === "removed") gone.add(id);
      else gone.delete(id);
    for (const { id } of this.#removed(projectId)) gone.delete(id);
    for (const id of gone) this.#forget(projectId, id).catch(logFailure(`Removing ${id}’s results`));

    const cancel = async (id: string) => (await this.#host.thermal()).cancelCase(projectId, id);
    for (const { op, kind, id } of changes)
      if (op === "removed" && kind === "thermal") cancel(id).catch(logFailure(`Stopping ${id}`));
  }

  async #forget(projectId: string, id: string): Promise<void> {
    const kind = kindOf(id);
    if (kind === "rf") await this.rf.forget(projectId, id);
    if (kind === "thermal") await (await this.#host.thermal()).forget(projectId, id);
  }
}

const beganAt = ({ at, ms }: SimRunSummary): number => at - ms;

/** Read anew each time: a model may have changed, or one that it includes. */
async function modelled(entry: CircuitEntry, { places }: SimDesign): Promise<CircuitEntry & ModelledDesign> {
  const { includes } = entry.circuit;
  const files = includes.length > 0 ? await offThread(MODELS, modelFiles, [includes, places]) : [];
  const design = { ...entry, files, beside: await namesIn(places.base) };
  const { netlist } = design;
  const circuit = withDrawnValues(asDrawn(withoutUnchosen(design), netlist), netlist);
  return { ...design, circuit: withBeads(circuit, netlist) };
}
