// One model solved once, in a folder that is named by all that decides the answer. A folder with a `result.json`
// answers at once; one without is solved again. The caller runs one job at a time.

import { mkdir, rm, utimes, writeFile } from "node:fs/promises";
import { availableParallelism, totalmem } from "node:os";
import { join } from "node:path";
import { countOf, filled, isText, listOf } from "@gavrovesk/protocol/json";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { readJsonOrNull, renameRetry, sha256 } from "../../files.js";
import { stripAnsi } from "../../run.js";
import { count, GB, secondsSince } from "../numbers.js";
import { EM_RUNNER_VERSION } from "../scripts.js";
import { type Ended, JOB_FILES, supervise } from "./process.js";
import { whileInUse } from "./prune.js";
import {
  type EmEnv,
  type EmEvent,
  type EmJobAnswer,
  EmRunError,
  type JobModel,
  type LineModel,
  type LineResult,
  type SweepResult,
  stopped,
} from "./types.js";

/** None of them is in the job's key. */
export interface JobOptions {
  limitBytes: number;
  maxTets?: number;
  /** What the mesh will have at least: with too little memory free for that, nothing is drawn. */
  leastTets?: number;
  /** The memory that a solve needs: so many GB, and so many for each thousand tetrahedra. */
  gbBase?: number;
  gbPerKtet?: number;
  checkAvailable?: boolean;
  threads?: number;
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
  onEvent?: ((event: EmEvent) => void) | undefined;
}

const TIMEOUT_MS = 20 * 60_000;
/** The runner's exit code. */
const NO_FIELD = 8;

export function runEmJob<Model extends JobModel>(
  env: EmEnv,
  runsDir: string,
  model: Model,
  options: JobOptions,
): Promise<EmJobAnswer<Model extends LineModel ? LineResult : SweepResult>> {
  const dir = join(runsDir, jobKey(env, model));
  return whileInUse(dir, async () => (await kept(dir)) ?? solve(env, dir, model, options)) as never;
}

export const jobKey = (env: Pick<EmEnv, "version">, model: JobModel, extra: unknown = null): string =>
  sha256(JSON.stringify({ runner: EM_RUNNER_VERSION, emerge: env.version, model: asSolved(model), extra })).slice(
    0,
    24,
  );

/**
 * What a solve goes by: not the counts, which are also of copper outside the model, nor the nanometres
 * by which KiCad's fills vary.
 */
export function asSolved(model: JobModel) {
  const inMicrometres = (ring: readonly Point[]) => ring.map(([x, y]): Point => [round3(x), round3(y)]);
  const copper = "copper" in model && {
    copper: model.copper.map((shape) => ({
      ...shape,
      outer: inMicrometres(shape.outer),
      holes: shape.holes.map(inMicrometres),
    })),
  };
  return { ...model, ...copper, stats: undefined };
}

/** The memory that one solve may take. */
export function emLimitBytes(machine = totalmem()): number {
  const asked = Number(process.env.GAVROVESK_EM_MAX_GB);
  if (Number.isFinite(asked) && asked > 0) return Math.round(asked * GB);
  return Math.round(Math.min(Math.max(0.4 * machine, 2 * GB), 8 * GB));
}

async function kept(dir: string): Promise<EmJobAnswer<unknown> | null> {
  const result = await readJsonOrNull(join(dir, "result.json"));
  if (!result) return null;
  const { peak, notes } = (await readJsonOrNull(join(dir, "run.json"))) ?? {};
  // A folder whose time can't be set is only pruned sooner.
  await utimes(dir, new Date(), new Date()).catch(() => {});
  return { result, dir, peak: countOf(peak), cached: true, notes: listOf(notes).filter(isText) };
}

async function solve(env: EmEnv, dir: string, model: JobModel, options: JobOptions): Promise<EmJobAnswer<unknown>> {
  const {
    maxTets,
    leastTets = 0,
    gbBase = 0.35,
    gbPerKtet = 0.1,
    checkAvailable = true,
    timeoutMs = TIMEOUT_MS,
  } = options;
  const { threads = Math.min(Math.max(availableParallelism() - 2, 1), 4) } = options;
  const partial = join(dir, JOB_FILES.partial);
  await mkdir(dir, { recursive: true });
  await writeFile(join(dir, JOB_FILES.model), JSON.stringify(model));
  await rm(partial, { force: true });
  const attempt = async (more: { algorithm?: string }) => {
    const told = { threads, maxTets, leastTets, gbBase, gbPerKtet, checkAvailable, ...more };
    await writeFile(join(dir, JOB_FILES.options), JSON.stringify(told));
    return supervise(env, dir, { ...options, threads, timeoutMs });
  };

  const began = Date.now();
  let ended = await attempt({});
  // gmsh's parallel mesher crashes now and then, and now and then a mesh can't be solved: the plain mesher mends both.
  if (diedMeshing(ended) || ended.code === NO_FIELD) {
    options.onEvent?.({ event: "again" });
    ended = await attempt({ algorithm: "DELAUNAY" });
  }
  const peak = ended.events.reduce((most, event) => Math.max(most, countOf(event.peak)), 0);
  const notes = messages(ended, "note").map((note) => note.trim().slice(0, 400));
  const record = { peak, seconds: secondsSince(began), code: ended.code, stopped: ended.stopped };
  const at = new Date().toISOString();
  await writeFile(join(dir, "run.json"), JSON.stringify({ ...record, at, ...(notes.length > 0 && { notes }) }));

  const failure = failureOf(ended, peak, options.limitBytes, timeoutMs);
  if (failure) throw failure;
  const result = await readJsonOrNull(partial);
  if (!result) throw new EmRunError("failed", "The solver finished without a result.");
  await renameRetry(partial, join(dir, "result.json"));
  return { result, dir, peak, cached: false, notes };
}

function diedMeshing({ code, stopped, events }: Ended): boolean {
  const last = events.findLast(({ event }) => event === "stage" || event === "mesh");
  return code !== 0 && stopped === null && last?.stage === "mesh";
}

export function meshTooLarge({ tets, limit, need }: { tets: number; limit: number; need: number }): EmRunError {
  const message = `The mesh has ${count(tets)} tetrahedra, more than the ${count(limit)} that fit in Vesk's memory limit for a solve (it would need about ${gb(need)}).`;
  return new EmRunError("too-large", message, { tets, limit, need });
}

const gb = (bytes: unknown) => `${(countOf(bytes) / GB).toFixed(1)} GB`;

/** The lines and the reason for a stop decide; the exit code only says that something went wrong. */
function failureOf(ended: Ended, peak: number, limit: number, timeoutMs: number): EmRunError | null {
  const { code, events } = ended;
  if (ended.stopped === "memory") {
    const message = `The solve was stopped at ${gb(limit)} of memory (Vesk's limit for a solve).`;
    return new EmRunError("memory", message, { peak, limit });
  }
  if (ended.stopped === "cancelled") return stopped();
  if (ended.stopped === "timeout")
    return new EmRunError(
      "timeout",
      `The solver got no further for ${Math.round(timeoutMs / 60_000)} minutes and was stopped.`,
    );
  const large = events.find(({ event }) => event === "too-large");
  if (large) return meshTooLarge({ tets: countOf(large.tets), limit: countOf(large.limit), need: countOf(large.need) });
  const low = events.find(({ event }) => event === "low-memory");
  if (low) {
    const message = `The solve needs about ${gb(low.need)} of memory and ${gb(low.available)} is free now. Close other programs and try again.`;
    return new EmRunError("low-memory", message, low);
  }
  if (code === 0) return null;
  const lines = stripAnsi(ended.tail)
    .split("\n")
    .flatMap((line) => line.trim() || []);
  const said = lines.length > 0 ? `: ${lines.slice(-3).join(" ").slice(0, 600)}` : ".";
  return new EmRunError("failed", messages(ended, "error").at(-1) ?? `The solver stopped (exit ${code})${said}`, {
    code,
  });
}

const messages = ({ events }: Ended, name: string): string[] =>
  events.flatMap(({ event, message }) => (event === name && filled(message)) || []);
