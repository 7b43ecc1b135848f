// Solves a project's thermal cases on its board as saved, and answers their latest results. One solve runs at a time on
// the machine; a project has one at most, which a second request for the same case joins.

import { join } from "node:path";
import type { Box } from "@gavrovesk/protocol/box";
import type { BoardOverlay } from "@gavrovesk/protocol/overlay";
import { messageOf } from "@gavrovesk/protocol/text";
import type { JudgedThermal, LatestThermal, ThermalResult } from "@gavrovesk/protocol/wire/thermal";
import { asOfNow, type BoardNow, boardNow } from "../design/drawn.js";
import type { ChangeContext } from "../docstore.js";
import { remember } from "../remember.js";
import { RunInTheWay } from "../sim/runs.js";
import { schematicFor } from "../sim/sources.js";
import { named, offThread } from "../threads.js";
import type { readBoard, SavedBoard } from "./board.js";
import type { ThermalCase, ThermalProgress, ThermalServiceHost } from "./host.js";
import { casePower } from "./power.js";
import { capped, resultOf, thermalOverlay, thermalStale } from "./result.js";
import { StoppedError, solveInWorker, thermalEta } from "./run.js";
import { thermalStack } from "./stack.js";
import * as store from "./store.js";
import { stillTaken } from "./taken.js";

const STEPS: [id: string, label: string][] = [
  ["model", "Model"],
  ["solve", "Solve"],
  ["done", "Done"],
];
const BOARD_READER = new URL("./board.js", import.meta.url).href;
const FRAMES_KEPT = 8;

export class ThermalService {
  readonly #host: ThermalServiceHost;
  /** Settles when every solve started so far has. */
  #chain: Promise<unknown> = Promise.resolve();
  /** By project. */
  readonly #running = new Map<string, { caseId: string; stop: AbortController; solve: Promise<ThermalResult> }>();
  /** The outlines' boxes, by the board's hash. */
  readonly #frames = new Map<string, Box | null>();
  /** By project and case: whether the board that was asked about last has what the case's solve took. */
  readonly #taken = new Map<string, { of: string; isSame: Promise<boolean> }>();

  constructor(host: ThermalServiceHost) {
    this.#host = host;
  }

  /** Nothing is awaited before the solve is registered, or two requests at once would both start one. */
  run(projectId: string, caseId: string, context: ChangeContext): Promise<ThermalResult> {
    const running = this.#running.get(projectId);
    if (running?.caseId === caseId) return running.solve;
    if (running)
      return Promise.reject(new RunInTheWay(`${running.caseId} is solving for this project`, "stop it first"));
    const stop = new AbortController();
    const before = this.#chain;
    const solve = this.#told(projectId, caseId, context, before, stop.signal).finally(() =>
      this.#running.delete(projectId),
    );
    this.#running.set(projectId, { caseId, stop, solve });
    // This also handles the failure of a solve that nobody waits for any more.
    this.#chain = Promise.allSettled([before, solve]).then(() => {});
    return solve;
  }

  async case(projectId: string, caseId: string): Promise<ThermalCase> {
    const { doc, invalid } = await this.#host.read(projectId);
    if (invalid) throw new Error(`sim.json can’t be read (${invalid.error}).`);
    const found = doc.thermal.find(({ id }) => id === caseId);
    if (found) return found;
    const cases = doc.thermal.map(({ id, name }) => `${id} ${name}`).join(", ");
    throw new Error(`No thermal case ${caseId}. ${cases ? `Cases: ${cases}.` : "The project has none yet."}`);
  }

  /** Null for a case that was never solved, or is gone. */
  async result(projectId: string, caseId: string): Promise<JudgedThermal | null> {
    const result = await store.stored(this.#dir(projectId), caseId);
    return (result && (await this.#judged(projectId, new Map([[caseId, result]]))).get(caseId)) ?? null;
  }

  async latest(projectId: string): Promise<LatestThermal | null> {
    const [last] = [...(await this.results(projectId))].sort(([, a], [, b]) => b.result.at - a.result.at);
    if (!last) return null;
    const [caseId, judged] = last;
    const { doc } = await this.#host.read(projectId); // the last good one, while sim.json can't be read
    return { caseId, name: doc.thermal.find(({ id }) => id === caseId)?.name ?? caseId, ...judged };
  }

  /** By case. */
  async results(projectId: string): Promise<Map<string, JudgedThermal>> {
    return this.#judged(projectId, await store.allStored(this.#dir(projectId)));
  }

  /** Null without a board or an outline. */
  async overlay(projectId: string, caseId: string, layer: string | null): Promise<BoardOverlay | null> {
    const now = await boardNow(this.#boardFile(projectId));
    if (!now) return null;
    const frame = this.#frames.has(now.sha) ? this.#frames.get(now.sha) : (await this.#board(projectId)).frame;
    return frame ? thermalOverlay(projectId, await store.stored(this.#dir(projectId), caseId), layer, frame) : null;
  }

  /** One layer's heat map as a PNG. */
  async raster(projectId: string, runId: string, layer: string): Promise<Uint8Array | null> {
    return store.raster(this.#dir(projectId), runId, layer);
  }

  cancel(projectId: string): void {
    this.#running.get(projectId)?.stop.abort();
  }

  cancelCase(projectId: string, caseId: string): void {
    if (this.#running.get(projectId)?.caseId === caseId) this.cancel(projectId);
  }

  /** Waits for the case's solve to end: one that is stopped too late still keeps its result. */
  async forget(projectId: string, caseId: string): Promise<void> {
    const running = this.#running.get(projectId);
    this.cancelCase(projectId, caseId);
    if (running?.caseId === caseId) await Promise.allSettled([running.solve]);
    await store.remove(this.#dir(projectId), caseId);
  }

  close(): void {
    for (const { stop } of this.#running.values()) stop.abort();
  }

  /** A solve in its turn, told to the clients as it goes and to its chat once it has ended. */
  async #told(
    projectId: string,
    caseId: string,
    { threadId, turnId }: ChangeContext,
    before: Promise<unknown>,
    signal: AbortSignal,
  ): Promise<ThermalResult> {
    await this.#host.settled(projectId);
    const setup = await this.case(projectId, caseId);
    const progress = this.#host.runs.start(projectId, "thermal", caseId, STEPS);
    let result: ThermalResult | null = null;
    let error: string | null = null;
    try {
      await before;
      result = await this.#solve(projectId, setup, progress, signal);
      return result;
    } catch (thrown) {
      const failure = signal.aborted ? new StoppedError() : thrown;
      error = messageOf(failure);
      throw failure;
    } finally {
      progress.end(result !== null);
      const run = { caseId, caseName: setup.name, result: result && capped(result), error };
      if (threadId !== null) this.#host.commit({ type: "ThermalRan", projectId, threadId, turnId, run });
    }
  }

  async #solve(
    projectId: string,
    setup: ThermalCase,
    progress: ThermalProgress,
    signal: AbortSignal,
  ): Promise<ThermalResult> {
    const dir = this.#dir(projectId);
    const board = await this.#board(projectId, signal);
    const { stack, left } = thermalStack(board.stackup, board.layers);
    const power = await casePower(this.#host, projectId, setup, board.refs, signal);

    let isSolving = false;
    const onSolve = (iterations: number) => {
      if (isSolving) progress.detail(`${iterations} it`);
      else progress.step("solve", `${iterations} it`);
      isSolving = true;
    };
    const solve = await solveInWorker(
      {
        board: { name: board.name, bytes: board.bytes },
        stack,
        parts: power.parts,
        boundary: { ambient: setup.ambient, air: setup.air },
        left: [...left, ...power.left],
      },
      {
        signal,
        onSolve,
        onModel({ nx, ny }, layers) {
          progress.detail(`${nx} × ${ny}`);
          progress.meter({ eta: thermalEta(nx * ny, layers) }, true);
        },
      },
    );
    if (!isSolving) onSolve(solve.stats.iterations);
    progress.step("done");
    const result = { ...resultOf(setup, board, power, solve), at: this.#host.now() };
    await store.keep(dir, result, solve);
    return result;
  }

  #dir(projectId: string): string {
    return store.projectDir(this.#host.dataDir, projectId);
  }

  async #boardFile(projectId: string): Promise<string> {
    const { root, design } = await this.#host.design(projectId);
    if (design.pcb === null) throw new Error("The project has no board.");
    return join(root, design.pcb);
  }

  async #board(projectId: string, signal?: AbortSignal): Promise<SavedBoard> {
    const file = await this.#boardFile(projectId);
    const board = await offThread(BOARD_READER, named<typeof readBoard>("readBoard"), [file], { signal });
    remember(this.#frames, board.sha, board.frame, FRAMES_KEPT);
    return board;
  }

  /** Those whose case is still there. */
  async #judged(projectId: string, results: ReadonlyMap<string, ThermalResult>): Promise<Map<string, JudgedThermal>> {
    const judged = new Map<string, JudgedThermal>();
    if (results.size === 0) return judged;
    const { doc } = await this.#host.read(projectId);
    const board = await boardNow(this.#boardFile(projectId));
    const hasBench = [...results.values()].some(({ bench }) => bench !== null);
    const sources = hasBench ? await this.#host.sourcesNow(projectId) : null;
    for (const setup of doc.thermal) {
      const kept = results.get(setup.id);
      if (!kept) continue;
      const result = await this.#asSolved(projectId, await asOfNow(kept, board), board);
      const models = (await sources?.models(result.models)) ?? null;
      const schematic = sources && result.bench ? await schematicFor(result.bench, result, sources) : null;
      const now = { board: board?.sha ?? null, schematic, models };
      judged.set(setup.id, { result, stale: thermalStale(setup, result, doc.benches, now) });
    }
    return judged;
  }

  /** A solve is of every board that still has what it took from its own. */
  async #asSolved(projectId: string, result: ThermalResult, now: BoardNow | null): Promise<ThermalResult> {
    const { id, caseId, parts, taken } = result;
    if (!now || !taken || result.boardSha === now.sha) return result;
    const key = `${projectId} ${caseId}`;
    const of = `${now.sha} ${id}`;
    if (this.#taken.get(key)?.of !== of) {
      const refs = parts.map(({ ref }) => ref);
      this.#taken.set(key, { of, isSame: stillTaken(now, refs, taken) });
    }
    return (await this.#taken.get(key)!.isSame) ? { ...result, boardSha: now.sha } : result;
  }
}
