// What feed checks, antenna analyses and tunings share: how a mesh is sized before it is solved, how a job is told in
// words, and what a result says of its jobs.

import { mkdir, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { countOf } from "@gavrovesk/protocol/json";
import { labelled, lowerFirst } from "@gavrovesk/protocol/text";
import type { EmStatus, SolvedMesh } from "@gavrovesk/protocol/wire/em";
import { readJsonOrNull, replaceWith } from "../files.js";
import { keptField } from "./field.js";
import {
  type EmEnv,
  type EmEvent,
  type EmJobAnswer,
  failedAs,
  type JobModel,
  jobKey,
  type RunnableModel,
  runEmJob,
} from "./job.js";
import { count, fileSafe, GB, gigabytes } from "./numbers.js";
import { touchstone } from "./response.js";
import { COMPILING, type EmTrack } from "./track.js";

interface Solver {
  env: EmEnv;
  runsDir: string;
  limitBytes: number;
}

export interface CheckContext extends Solver {
  track: EmTrack;
  /** Hears what the check is at, in words. */
  onStage(stage: string): void;
  signal?: AbortSignal | undefined;
}

export interface PlanOptions extends Omit<Solver, "env"> {
  /** Without a solver there is no estimate of an antenna. */
  env: EmEnv | null;
  install: EmStatus;
  /** Runs a quick mesh when the machine allows, or not at all. One of the same key that is under way is joined. */
  slot(key: string, mesh: (signal: AbortSignal) => Promise<unknown>): Promise<unknown>;
  /** Only a quick mesh that is kept counts; the solver is not started. */
  cachedOnly?: boolean | undefined;
}

/** What a solve needs at its peak, in GB: `base`, and `perKtet` for each thousand tetrahedra. */
export interface MemoryLine {
  base: number;
  perKtet: number;
}

const QUICK_MESH_MS = 180_000;

/** How long an agent's call waits for the solver: the agent gives up after a minute. */
export const patienceMs = (): number => Number(process.env.GAVROVESK_EM_WAIT_MS) || 50_000;

export const neededGb = ({ base, perKtet }: MemoryLine, tets: number): number => base + (perKtet * tets) / 1000;

export const maxTetsFor = (limitBytes: number, { base, perKtet }: MemoryLine): number =>
  Math.max(1000, Math.floor(((limitBytes / GB - base) / perKtet) * 1000));

/**
 * The refusal of a model whose mesh has more tetrahedra than fit in memory, even with the least for what it `holds`.
 */
export const tooLarge = (
  subject: string,
  holds: string,
  { least, most, wayOut, how = "over" }: { least: number; most: number; wayOut?: string; how?: "over" | "about" },
): Error =>
  Object.assign(
    new Error(
      `The model of ${subject} is too large to solve: ${holds} would take ${how} ${count(least)} tetrahedra, and ${count(most)} fit in Vesk's memory limit for a solve.${labelled(" ", wayOut)}`,
    ),
    { code: TOO_LARGE },
  );

const TOO_LARGE = "too-large";

/** By its code, where it comes from a thread. */
export const isTooLarge = (error: unknown): error is Error =>
  failedAs(error, TOO_LARGE) || (error instanceof Error && (error as NodeJS.ErrnoException).code === TOO_LARGE);

/**
 * A job that stops after meshing when its solve would not fit in the memory limit, or at once when not even the least
 * of its mesh would fit in what is free.
 */
export function solveWithin<Model extends JobModel>(
  model: Model,
  { env, runsDir, limitBytes, signal }: CheckContext,
  line: MemoryLine,
  onEvent: (event: EmEvent) => void,
  leastTets = 0,
) {
  const tets = { maxTets: maxTetsFor(limitBytes, line), leastTets };
  const memory = { limitBytes, ...tets, gbBase: line.base, gbPerKtet: line.perKtet };
  return runEmJob(env, runsDir, model, { ...memory, signal, onEvent });
}

// Quick meshes

/** How many tetrahedra a model's mesh has; 0 when that can't be had now. */
export async function meshSize(model: RunnableModel, options: PlanOptions): Promise<number> {
  const { env, runsDir, limitBytes } = options;
  if (!env) return 0;
  const kept = await keptTets(env, runsDir, model);
  if (kept > 0 || options.cachedOnly) return kept;
  let tets = 0;
  await options.slot(estimateFile(env, runsDir, model), async (signal) => {
    // With room for one tetrahedron the runner meshes, says how many there are, and stops.
    const job = { limitBytes, maxTets: 1, timeoutMs: QUICK_MESH_MS, signal };
    await runEmJob(env, runsDir, estimateOf(model), job).catch((error: unknown) => {
      if (!failedAs(error, "too-large")) throw error;
      tets = countOf(error.detail.tets);
    });
    await keepTets(env, runsDir, model, tets);
  });
  // Another plan may have made it.
  return tets || keptTets(env, runsDir, model);
}

export const keptTets = async (env: EmEnv, runsDir: string, model: RunnableModel): Promise<number> =>
  countOf((await readJsonOrNull(estimateFile(env, runsDir, model)))?.tets);

/** A size that could not be kept is meshed again next time. */
export async function keepTets(env: EmEnv, runsDir: string, model: RunnableModel, tets: number): Promise<void> {
  const file = estimateFile(env, runsDir, model);
  await mkdir(dirname(file), { recursive: true }).catch(() => {});
  await writeFile(file, JSON.stringify({ tets })).catch(() => {});
}

export const estimateFile = (env: EmEnv, runsDir: string, model: RunnableModel): string =>
  join(runsDir, jobKey(env, estimateOf(model)), "estimate.json");

const estimateOf = (model: RunnableModel): JobModel => ({ ...model, purpose: "estimate" });

// Words

/** Hears a job's events for `follow`, and tells its stages under a label. */
export const told =
  (label: string, { onStage }: CheckContext, follow: (event: EmEvent) => void) =>
  (event: EmEvent): void => {
    follow(event);
    const words = stageWords(event);
    if (words) onStage(`${label}: ${words}`);
  };

/** For a job that is one of many within a step: only its memory shows, and that the solver compiles itself. */
export function memoryOnly({ track }: CheckContext, step: string): (event: EmEvent) => void {
  const follow = track.events({ mesh: step });
  return (event) => {
    if (event.event === "memory" || event.event === "exit" || event.stage === "compile") follow(event);
  };
}

const STAGES = new Map<unknown, string>([
  ["mesh", "meshing"],
  ["mode", "port mode"],
  ["compile", COMPILING],
  ["farfield", "far field"],
]);

function stageWords({ event, stage, tets, done, of }: EmEvent): string | undefined {
  if (event === "again") return "second try, on another mesh";
  if (event === "mesh") return `${count(countOf(tets))} tetrahedra`;
  if (event === "progress") return `frequency ${Math.min(countOf(done) + 1, countOf(of))} of ${of}`;
  return event === "stage" ? STAGES.get(stage) : undefined;
}

/** Notes have no full stop of their own. */
export const withoutStop = (text: string): string => text.replace(/\.\s*$/, "");

export const jobNotes = (label: string, notes: readonly string[]): string[] =>
  notes.map((note) => `${label}: ${withoutStop(lowerFirst(note))}`);

// Results

export const meshRecord = (model: RunnableModel, { result, peak }: EmJobAnswer): SolvedMesh => ({
  tets: result.mesh.tets,
  signal: model.mesh.signal,
  seconds: result.seconds,
  peakGb: gigabytes(peak),
});

/** What a result takes from the job that it reports. Writes the Touchstone file into that job's folder. */
export async function reported(
  job: EmJobAnswer,
  { env }: CheckContext,
  file: { name: string; fallback: string; title: string; setting?: string },
) {
  const { freq, S, mesh } = job.result;
  const [ohms, emerge] = [job.result.ohms[0] ?? 50, job.result.emerge ?? env.version];
  const path = join(job.dir, `${fileSafe(file.name) || file.fallback}.s${S.length}p`);
  const how = `EMerge ${emerge}; ${mesh.tets} tetrahedra; copper as perfect conductor sheets, no solder mask`;
  const text = touchstone(freq, S, ohms, [file.title, `${how}${file.setting ?? ""}`]);
  const written = await replaceWith(path, (temporary) => writeFile(temporary, text)).then(
    () => path,
    // a full disk, or a name that is too long: the result stands without its file
    () => null,
  );
  return { id: basename(job.dir), ohms, emerge, touchstone: written, field: keptField(job) };
}
