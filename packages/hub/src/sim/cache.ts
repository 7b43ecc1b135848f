// The run cache: what each successful run gave, in a folder named by a hash of the exact job. The same deck is answered
// from disk, and two requests for it while it runs share one run. Every value that is read later comes from here.

import { readdir, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import { messageOf } from "@gavrovesk/protocol/text";
import type { RunVectors } from "@gavrovesk/protocol/wire/sim";
import { readFile, sha256 } from "../files.js";
import { offThread } from "../threads.js";
import { INDEX_FILE, keep, type RunIndex, type Wanted } from "./cache/keep.js";
import { drawRun, type KeptRun, MANY_VALUES, measureRun, type RunSamples, samplesOf } from "./cache/read.js";
import { Slots } from "./cache/slots.js";
import { GAVE_UP, type SimJob } from "./engine/job.js";
import { CANCELLED, type EngineOptions, type EngineReply } from "./engine/run.js";
import { runFromPoint } from "./engine/start.js";

const SLOTS = 2;
const MAX_RUNS = 120;
const CACHE_BYTES = 2 ** 30;
const DRAWN = { usual: 4000, least: 16, most: 200_000 };
const READER = new URL("./cache/read.js", import.meta.url).href;

/**
 * The time limit is no part of it. The probes are, since they are what is kept: V(a,b) needs the same deck as V(a) and
 * V(b) together.
 */
export function runId(
  { lib, codemodels, behavior, deck, vectors, all, noise, settle }: SimJob,
  wanted: Wanted,
): string {
  const job = { lib, codemodels: codemodels.length, behavior, deck, vectors, all, noise, settle };
  const { probes, names, input, supplies, undriven } = wanted;
  return shortHash(JSON.stringify({ job, probes, names: [...names], input, supplies, undriven }));
}

export const shortHash = (text: string): string => sha256(text).slice(0, 24);

interface UnderWay {
  index: Promise<RunIndex>;
  /** Of everybody who waits for it. */
  listeners: Set<EngineOptions>;
}

export class RunCache {
  readonly #dir: string;
  readonly #limit: number;
  readonly #slots = new Slots(SLOTS);
  readonly #underWay = new Map<string, UnderWay>();

  constructor(dir: string, limit = CACHE_BYTES) {
    this.#dir = dir;
    this.#limit = limit;
  }

  /** In its turn, and not kept. */
  runUncached(job: SimJob, options: EngineOptions): Promise<EngineReply> {
    return this.#slots.run(() => runFromPoint(job, options), options.signal);
  }

  /** A run that fails in ngspice is an index that is not ok. */
  async cachedOrRun(id: string, job: SimJob, wanted: Wanted, options: EngineOptions): Promise<RunIndex> {
    for (let joined = this.#underWay.get(id); joined; joined = this.#underWay.get(id)) {
      const index = await waitFor(joined, options);
      // Whoever started it has stopped it, but this caller still wants it.
      if (index) return index;
    }
    const listeners = new Set([options]);
    const onProgress = (text: string) => {
      for (const listener of listeners) listener.onProgress?.(text);
    };
    const index = this.#obtain(id, job, wanted, { ...options, onProgress }).finally(() => this.#underWay.delete(id));
    this.#underWay.set(id, { index, listeners });
    return index;
  }

  measures(id: string, index: RunIndex, { analysis, measures, checks }: Bench): ReturnType<typeof measureRun> {
    const run = { id, folder: join(this.#dir, id), index };
    const bench = { analysis, measures, checks };
    const many = (index.x?.length ?? 1) * measures.length > MANY_VALUES;
    return many ? offThread(READER, measureRun, [run, bench]) : measureRun(run, bench);
  }

  /** Fails when the run has been pruned. */
  async kept(id: string): Promise<KeptRun> {
    if (!/^[0-9a-f]{8,64}$/.test(id)) throw new Error("No such run.");
    const folder = join(this.#dir, id);
    const index = await indexIn(folder);
    if (!index) throw new Error("That run is not in Vesk’s cache any more: run the bench again.");
    return { id, folder, index };
  }

  async samples(id: string, probes?: readonly string[]): Promise<RunSamples> {
    return samplesOf(await this.kept(id), probes);
  }

  async vectors(id: string, options: { probes?: readonly string[]; points?: number } = {}): Promise<RunVectors> {
    const { probes = [], points = DRAWN.usual } = options;
    const run = await this.kept(id);
    const limit = Math.min(Math.max(points, DRAWN.least), DRAWN.most);
    const many = (run.index.x?.length ?? 1) * run.index.series.length > MANY_VALUES;
    return many ? offThread(READER, drawRun, [run, probes, limit]) : drawRun(run, probes, limit);
  }

  /** Removes the runs that were used longest ago; the newest always stays. Never fails. */
  async prune(): Promise<void> {
    const names = await readdir(this.#dir).catch(() => []);
    const runs = await Promise.all(names.map((name) => usage(join(this.#dir, name))));
    let total = 0;
    for (const [i, { folder, size }] of runs.sort((a, b) => b.usedAt - a.usedAt).entries()) {
      total += size;
      if (i > 0 && (i >= MAX_RUNS || total > this.#limit))
        await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  }

  async #obtain(id: string, job: SimJob, wanted: Wanted, options: EngineOptions): Promise<RunIndex> {
    const folder = join(this.#dir, id);
    const kept = await indexIn(folder);
    if (kept && !isUnsearched(kept)) {
      await utimes(folder, new Date(), new Date()).catch(() => {});
      return { ...kept, cached: true };
    }
    const index = await this.#slots.run(
      async () => keep(folder, await runFromPoint(job, options), wanted),
      options.signal,
    );
    if (index.ok) void this.prune();
    return index;
  }
}

/** Kept before it was told whether ngspice had found an operating point. */
const isUnsearched = ({ unfound, output }: RunIndex): boolean =>
  unfound === undefined && output.some((line) => GAVE_UP.test(line));

/** Null when the run was stopped by another. Fails when this caller's own signal fires. */
function waitFor({ index, listeners }: UnderWay, options: EngineOptions): Promise<RunIndex | null> {
  const { signal } = options;
  let leave = () => {};
  listeners.add(options);
  return new Promise<RunIndex | null>((resolve, reject) => {
    leave = () => reject(new Error(CANCELLED));
    if (signal?.aborted) leave();
    signal?.addEventListener("abort", leave);
    index.then(
      (done) => resolve(done.error === CANCELLED ? null : done),
      (error) => (messageOf(error) === CANCELLED ? resolve(null) : reject(error)),
    );
  }).finally(() => {
    listeners.delete(options);
    signal?.removeEventListener("abort", leave);
  });
}

async function indexIn(folder: string): Promise<RunIndex | null> {
  try {
    const index: RunIndex = JSON.parse(await readFile(join(folder, INDEX_FILE), "utf8"));
    return index.ok === true ? index : null;
  } catch {
    return null; // not kept, or cut short
  }
}

async function usage(folder: string): Promise<{ folder: string; usedAt: number; size: number }> {
  const look = (path: string) => stat(path).catch(() => null);
  const files = await Promise.all((await readdir(folder).catch(() => [])).map((name) => look(join(folder, name))));
  const size = files.reduce((sum, file) => sum + (file?.size ?? 0), 0);
  return { folder, usedAt: (await look(folder))?.mtimeMs ?? 0, size };
}
