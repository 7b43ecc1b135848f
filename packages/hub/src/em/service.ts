// EM analysis of a project's board as it is saved: plans, checks, tunings and matching networks, and their latest
// results. It never writes the design; a result only names the edits that would. Requests come in unchecked.

import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { EmModelError } from "@gavrovesk/kicad/em";
import { lazily } from "@gavrovesk/kicad/util";
import type { EmModelView } from "@gavrovesk/protocol/emmodel";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import {
  type AntennaPlan,
  type AntennaPlots,
  type AntennaRequest,
  type AntennaResult,
  type EmProjectStatus,
  type EmStatus,
  type FeedPlan,
  type FeedRequest,
  type FeedResult,
  type FrequencySpan,
  isOfOlderBoard,
  type KeepoutProposal,
  type MatchResult,
  type Served,
  type SetupResults,
  type TuneResult,
} from "@gavrovesk/protocol/wire/em";
import type { OfBoard, RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { KeptResults } from "../design/apply.js";
import { asOfNow, type BoardNow, boardNow } from "../design/drawn.js";
import type { Fab } from "../fab/registry.js";
import { digest, readFile, readJsonOrNull, readOrNull } from "../files.js";
import { withFab } from "../impedance/request.js";
import { allSchematics } from "../kicad/designs.js";
import type { SentNets } from "../kicad/renamed.js";
import { type RfRequest, rfOwnKey, setupFor, setupsWithKey, subjectOf } from "../sim/rf.js";
import { antennaPlots } from "../sim/rfspec.js";
import type { TellRun } from "../sim/runs.js";
import { KeptThread } from "../threads.js";
import { antennaCheck, antennaPlan, asFitted } from "./antenna/check.js";
import { strangeness } from "./antenna/read.js";
import { SavedBoard } from "./board.js";
import { type CheckContext, type PlanOptions, patienceMs } from "./check.js";
import { feedCheck, feedPlan } from "./feed/check.js";
import type { FeedContext } from "./feed/lines.js";
import { fieldPng, runUrl } from "./field.js";
import { emLimitBytes, isJobKey, pruneRuns, type RunnableModel } from "./job.js";
import { antennaAloneRequest } from "./keepout.js";
import { type Fitted, fittedParts, isMatchOf, judgeNetwork } from "./match/fitted.js";
import type { Known } from "./match/network.js";
import { kindNow, type PartSource, replacedIn } from "./match/parts.js";
import { type DrawnAs, symbolsIn } from "./match/sourcing.js";
import { MATCH_Q, matchAnalysis } from "./match.js";
import { antennaLabel } from "./models.js";
import { GB } from "./numbers.js";
import { antennaOf, nameOfResult, withSetups } from "./owners.js";
import { EmQueue, type QueuedCheck, type RunFor } from "./queue.js";
import {
  antennaKeyOf,
  centreOf,
  emAntennaRequest,
  emMatchRequest,
  emRequest,
  emTuneRequest,
  feedKeyOf,
  matchKeyOf,
  tuneKeyOf,
} from "./requests.js";
import { type Consent, EmSolver } from "./solver.js";
import { standing } from "./standing.js";
import { EmStore } from "./store.js";
import { antennaTune, withoutParts } from "./tune.js";
import { modelView, nameOf } from "./view.js";

export interface EmServiceOptions {
  dataDir: string;
  /** By the log's clock, which never goes back: what was done later has the later time. */
  now(): number;
  design(projectId: string): Promise<{ root: string; design: Design }>;
  /** The schematic's names of the board's nets; absent or null where nobody can tell them. */
  nets?(projectId: string): Promise<SentNets | null>;
  /** The 2D line solver. */
  calc: FeedContext["calc"];
  parts(): Promise<PartSource | null>;
  fab(projectId: string): Promise<Fab | undefined>;
  consent: Consent;
  installEnded(): void;
  run: TellRun;
  /** The project's RF setups; it never fails. */
  setups(projectId: string): Promise<{ rf: readonly RfSetup[] }>;
  /** The nets that the project keeps to 50 Ω; it never fails. */
  lines(projectId: string): Promise<readonly string[]>;
}

/** `quick` leaves the estimate out; `cached` takes it only from a mesh that was made before. */
export interface PlanHow {
  quick?: boolean;
  cached?: boolean;
}

type Antenna = { footprint: string } | { net: string };

/** What the schematic tells of the board's parts, read when it is first asked for. */
interface Drawn {
  parts: Promise<{ drawnAs: DrawnAs; known: Known }>;
}

export class EmService implements KeptResults {
  readonly #host: EmServiceOptions;
  readonly #solver: EmSolver;
  readonly #store: EmStore;
  readonly #queue: EmQueue;
  readonly #thread = new KeptThread();
  /** By question: what the board said that was asked last. */
  readonly #answers = new Map<string, { of: string; answer: Promise<unknown> }>();

  constructor(host: EmServiceOptions) {
    this.#host = host;
    this.#store = new EmStore(join(host.dataDir, "em"));
    // Folders that could not be pruned only take room until the next check.
    this.#queue = new EmQueue(host.run, () => this.prune().catch(() => {}));
    this.#solver = new EmSolver(host.dataDir, host, (work) => this.#queue.prepare(work));
  }

  // The solver

  async installStatus(): Promise<EmStatus> {
    return (await this.#solver.find()).status;
  }

  /** The person's own install, which records their consent. */
  install(onProgress?: (words: string) => void, signal?: AbortSignal): Promise<EmStatus> {
    return this.#solver.install(onProgress, signal);
  }

  installForAgent(onProgress?: (words: string) => void): Promise<EmStatus> {
    return this.#solver.installForAgent(onProgress);
  }

  get isInstalling(): boolean {
    return this.#solver.isInstalling;
  }

  stopPreparing(): void {
    this.#solver.stopPreparing();
  }

  // Plans

  async plan(projectId: string, raw: unknown, how: PlanHow = {}): Promise<FeedPlan> {
    const request = emRequest(raw);
    return this.#planned(projectId, how, (board, options) => feedPlan(board, request, options));
  }

  async planAntenna(projectId: string, raw: unknown, how: PlanHow = {}): Promise<AntennaPlan> {
    const request = emAntennaRequest(raw);
    return this.#planned(projectId, how, (board, options) => antennaPlan(board, request, options));
  }

  /** For an antenna without a setup. */
  async planAlone(projectId: string, named: Antenna, how: PlanHow = {}): Promise<AntennaPlan> {
    const antenna = ("footprint" in named && (await this.antennaAt(projectId, named.footprint))) || named;
    const last = await this.antennaResult(projectId, nameOf(antenna));
    return this.planAntenna(projectId, antennaAloneRequest(antenna, last), how);
  }

  async antennaAt(projectId: string, ref?: string): Promise<Antenna | null> {
    const board = await this.board(projectId);
    return ref === undefined ? board.ask("boardAntenna") : board.ask("antennaAt", ref);
  }

  async keepout(projectId: string, antenna: string): Promise<KeepoutProposal | null> {
    return (await this.board(projectId)).ask("keepout", antenna, await this.antennaResult(projectId, antenna));
  }

  /** Why no solver can ever run a check; null also where there is no board to ask. */
  async unsolvable(projectId: string, about: RfRequest): Promise<string | null> {
    const board = await this.board(projectId).catch(() => null);
    if (!board) return null;
    const name = about.kind === "feed" ? about.request.net : antennaLabel(about.request);
    const of = JSON.stringify([board.key, about]);
    return this.#askOnce(["unsolvable", projectId, about.kind, name], of, () => board.ask("unsolvable", about));
  }

  // Checks. Each is in the queue by the time that it first waits, so its caller can follow it at once. The answer is
  // judged by the board as it is when the caller gets it: most of what changes during a solve is none of its own.

  async run(projectId: string, raw: unknown, how: RunFor = {}): Promise<Served<FeedResult>> {
    const request = emRequest(raw);
    const [key, label] = [feedKeyOf(request), request.net];
    const check = { ...how, key, label, kind: "feed" } as const;
    const result = await this.#check<FeedResult>(projectId, request, check, async (board, context) => {
      const fab = (await this.#host.fab(projectId)) ?? null;
      const calc: FeedContext["calc"] = (input) => this.#host.calc(withFab(input, fab));
      const whose = await this.#ranFor(projectId, key, how);
      const result = this.#dated({ ...(await feedCheck(board, request, { ...context, calc })), ...whose, key });
      await this.#store.keep(projectId, "feed", fileNameOf(label, whose), result);
      return result;
    });
    return served(projectId, await this.#asSolved(projectId, result));
  }

  async runAntenna(projectId: string, raw: unknown, how: RunFor = {}): Promise<Served<AntennaResult>> {
    const request = emAntennaRequest(raw);
    const [key, label] = [antennaKeyOf(request), antennaLabel(request)];
    const check = { ...how, key, label, kind: "antenna" } as const;
    const result = await this.#check<AntennaResult>(projectId, request, check, async (board, context) => {
      const whose = await this.#ranFor(projectId, key, how);
      const result = this.#dated({ ...(await antennaCheck(board, request, context)), ...whose, key });
      await this.#store.keep(projectId, "antenna", fileNameOf(label, whose), result);
      return result;
    });
    const [match, sha] = [await this.#one(projectId, "match", label), await this.boardSha(projectId)];
    return served(projectId, await this.#asFitted(projectId, result, match, sha));
  }

  async tuneAntenna(projectId: string, raw: unknown, { setupId, claims }: RunFor = {}): Promise<TuneResult> {
    const request = emTuneRequest(raw);
    const key = tuneKeyOf(request);
    const check = { setupId, claims, key, label: request.net, kind: "tune" } as const;
    const result = await this.#check<TuneResult>(projectId, request, check, async (board, context) => {
      const solved = { request, copper: "" };
      const uncounted = await partsBefore(board, solved, (await this.#drawn(projectId).parts).known);
      const result = this.#dated(withoutParts(await antennaTune(board, request, context), uncounted));
      await this.#keepProposal(projectId, "tune", key, { request, result }, setupId);
      return result;
    });
    return this.#asProposed(projectId, result);
  }

  /** Only the antenna's solve is in the queue; its progress shows until the networks are worked out and kept. */
  async match(
    projectId: string,
    raw: unknown,
    { setupId, claims, onStage }: Pick<RunFor, "setupId" | "claims"> & { onStage?: (stage: string) => void } = {},
  ): Promise<MatchResult> {
    const request = emMatchRequest(raw);
    const solve = async (antenna: AntennaRequest) => {
      const solving = this.runAntenna(projectId, antenna, { setupId, claims, analysis: "match", hold: kept });
      const unfollow = onStage && this.follow(projectId, onStage);
      const { curve, points, ohms, id, farfield, solved, boardSha, drawnSha, convergence } =
        await solving.finally(unfollow);
      const { margin } = solved?.request ?? {};
      return { s11: curve ?? points, ohms, id, farfield, of: { boardSha, drawnSha }, margin, convergence };
    };
    const kept: Promise<MatchResult> = (async () => {
      const board = await this.board(projectId);
      const [sheets, parts, fab, lines, last] = await Promise.all([
        this.#sheets(projectId),
        this.#host.parts(),
        this.#host.fab(projectId),
        this.#host.lines(projectId),
        this.#one(projectId, "match", request.footprint ?? request.net!),
      ]);
      const told = last && toldBy(last);
      const given = { solve, schematics: sheets.map(String), parts, fab, lines, told };
      const result = this.#dated(await matchAnalysis(board, request, given));
      await this.#keepProposal(projectId, "match", matchKeyOf(request), { request, result }, setupId);
      return result;
    })();
    return kept;
  }

  #dated<Result extends { at: number }>(result: Result): Result {
    return { ...result, at: this.#host.now() };
  }

  follow(projectId: string, follower: (stage: string) => void): () => void {
    return this.#queue.follow(projectId, follower);
  }

  /** Its caller will ask for the project's check again. */
  leave(projectId: string): void {
    this.#queue.leave(projectId);
  }

  running(projectId: string): EmProjectStatus["running"] {
    return this.#queue.running(projectId);
  }

  /** What the project's check waits for, until its turn comes. */
  waiting(projectId: string): string | null {
    return this.#queue.waiting(projectId);
  }

  progress(projectId: string): RunProgress[] {
    return this.#queue.progress(projectId);
  }

  cancel(projectId: string): void {
    this.#queue.cancel(projectId);
  }

  cancelSetup(projectId: string, setupId: string): void {
    if (this.#queue.runningSetup(projectId) === setupId) this.cancel(projectId);
  }

  // Kept results

  async status(projectId: string): Promise<EmProjectStatus> {
    const [install, results, tunes, matches, now, { rf }] = await Promise.all([
      this.installStatus(),
      this.#store.all(projectId, "feed"),
      this.#store.all(projectId, "tune"),
      this.#store.all(projectId, "match"),
      boardNow(this.#boardFile(projectId)),
      this.#host.setups(projectId),
    ]);
    const matchesNow = await allAsOfNow(matches, now);
    const drawn = this.#drawn(projectId);
    return {
      install,
      running: this.#queue.running(projectId),
      results: withSetups(
        await Promise.all(
          (await allAsOfNow(results, now)).map((result) => this.#asSolved(projectId, result, now?.sha)),
        ),
        rf,
      ).map((result) => served(projectId, result)),
      antennas: withSetups(await this.#antennasNow(projectId, matchesNow, now, drawn), rf).map((result) =>
        served(projectId, result),
      ),
      tunes: await this.#proposalsNow(projectId, tunes, now, drawn),
      matches: await this.#proposalsNow(projectId, matchesNow, now, drawn),
      boardSha: now?.sha ?? null,
      limitGb: rounded(emLimitBytes() / GB, 1),
    };
  }

  async result(projectId: string, net: string): Promise<FeedResult | null> {
    const result = await this.#one(projectId, "feed", net);
    return result && this.#asSolved(projectId, result);
  }

  async antennaResult(projectId: string, antenna: string): Promise<AntennaResult | null> {
    const result = await this.#one(projectId, "antenna", antenna);
    return result && this.#asPlaced(projectId, result, await this.#one(projectId, "match", antenna));
  }

  /** How an antenna stands; without an analysis and fitted parts, what its latest match solved of it alone. */
  async antennaLatest(projectId: string, antenna: string): Promise<AntennaResult | null> {
    const now = await boardNow(this.#boardFile(projectId));
    const matches = await allAsOfNow(await this.#store.all(projectId, "match"), now);
    const all = await this.#antennasNow(projectId, matches, now);
    const own = all.filter((each) => each.antenna === antenna);
    const current = own.find((each) => !isOfOlderBoard(each, now?.sha));
    return current ?? own[0] ?? all.find((each) => antennaOf(each) === antenna) ?? null;
  }

  async tuneResult(projectId: string, antenna: string): Promise<TuneResult | null> {
    const result = await this.#one(projectId, "tune", antenna);
    return result && this.#asProposed(projectId, result);
  }

  async matchResult(projectId: string, antenna: string): Promise<MatchResult | null> {
    const result = await this.#one(projectId, "match", antenna);
    return result && this.#asProposed(projectId, result);
  }

  async setupResults(projectId: string, setupId: string): Promise<SetupResults> {
    const { tune, match } = await this.#store.setupResults(projectId, setupId);
    if (!tune && !match) return { tune, match };
    const now = await boardNow(this.#boardFile(projectId));
    const asOf = async <Result extends TuneResult | MatchResult>(result: Result) =>
      (await this.#proposalsNow(projectId, [result], now))[0]!;
    return {
      tune: tune && { ...tune, result: await asOf(tune.result) },
      match: match && { ...match, result: await asOf(match.result) },
    };
  }

  forgetSetup(projectId: string, setupId: string): Promise<void> {
    return this.#store.forgetSetup(projectId, setupId);
  }

  /** Whether a result is of the board as it is saved now. */
  async current(projectId: string, result: OfBoard): Promise<boolean> {
    const now = await boardNow(this.#boardFile(projectId));
    return !isOfOlderBoard(await asOfNow(result, now), now?.sha);
  }

  async plots(projectId: string, antenna: string, band: FrequencySpan | null): Promise<AntennaPlots> {
    const [result, tuned, match, sha] = await Promise.all([
      this.antennaLatest(projectId, antenna),
      this.tuneResult(projectId, antenna),
      this.matchResult(projectId, antenna),
      this.boardSha(projectId),
    ]);
    const tune = sha === null || sha === tuned?.boardSha ? tuned : null;
    return antennaPlots({ antenna, result, stale: result !== null && isOfOlderBoard(result, sha), tune, match, band });
  }

  /** What a kept result was solved with, or what a request would model now; null where there is none. */
  async model(projectId: string, of: { id: string } | RfRequest): Promise<EmModelView | null> {
    if (!("id" in of)) return this.#modelNow(projectId, of);
    const model = (await this.#byRun(projectId, of.id)) && (await this.#solvedModel(of.id));
    return model && modelView(model, of.id);
  }

  async touchstone(projectId: string, runId: string): Promise<{ name: string; data: Uint8Array } | null> {
    const file = (await this.#byRun(projectId, runId))?.touchstone;
    const data = file && this.#store.inRuns(file) && /\.s[12]p$/.test(file) && (await readOrNull(file));
    return data ? { name: basename(file), data } : null;
  }

  async field(projectId: string, runId: string): Promise<Uint8Array | null> {
    const grid = (await this.#byRun(projectId, runId))?.field;
    return grid && this.#store.inRuns(grid.file) && grid.file.endsWith(".f32") ? fieldPng(grid) : null;
  }

  /** Removes old job folders that no kept result needs; answers their names. */
  prune(): Promise<string[]> {
    return this.#queue.inTurn(async () => pruneRuns(this.#store.runsDir, { keep: await this.#store.referenced() }));
  }

  // The board

  async board(projectId: string): Promise<SavedBoard> {
    const [file, nets] = await Promise.all([this.#boardFile(projectId), this.#host.nets?.(projectId)]);
    return SavedBoard.read(this.#thread, file, nets ?? null);
  }

  /** Null when there is no board that can be read. */
  async boardSha(projectId: string): Promise<string | null> {
    return (await boardNow(this.#boardFile(projectId)))?.sha ?? null;
  }

  close(): void {
    this.#queue.close();
    this.#thread.close();
  }

  async #boardFile(projectId: string): Promise<string> {
    const { root, design } = await this.#host.design(projectId);
    if (design.pcb === null) throw new Error("The project has no board.");
    return join(root, design.pcb);
  }

  /** Sheets that can't be read only cost the choice of this project's own parts. */
  async #sheets(projectId: string): Promise<Buffer[]> {
    const { root, design } = await this.#host.design(projectId);
    const files = await allSchematics(root, design).catch(() => []);
    const sheets = await Promise.all(files.map((file) => readFile(join(root, file)).catch(() => Buffer.of())));
    return sheets.filter(({ length }) => length > 0);
  }

  async #drawnAs(projectId: string): Promise<DrawnAs> {
    const sheets = await this.#sheets(projectId);
    const of = await digest("sha256", Buffer.concat(sheets));
    return (await this.#askOnce(["symbols", projectId], of, () => symbolsIn(sheets.map(String)))) ?? new Map();
  }

  /** To be asked for several results at once: reading a large schematic takes long. */
  #drawn(projectId: string): Drawn {
    return lazily<Drawn>({
      parts: async () => {
        const [lines, drawnAs] = await Promise.all([this.#host.lines(projectId), this.#drawnAs(projectId)]);
        return { drawnAs, known: { lines, replaced: replacedIn(drawnAs) } };
      },
    });
  }

  async #one<Kind extends "feed" | "antenna" | "tune" | "match">(projectId: string, kind: Kind, name: string) {
    const kept = (await this.#store.all(projectId, kind)).find((each) => nameOfResult(each) === name);
    return kept ? asOfNow(kept, await boardNow(this.#boardFile(projectId))) : null;
  }

  async #antennasNow(
    projectId: string,
    matches: readonly MatchResult[],
    now: BoardNow | null,
    drawn = this.#drawn(projectId),
  ): Promise<AntennaResult[]> {
    const kept = await allAsOfNow(await this.#store.all(projectId, "antenna"), now);
    const placed = kept.map((result) => {
      const own = matches.find((each) => isMatchOf(each, result));
      const match = own ?? matches.find((each) => each.antenna === antennaOf(result));
      return this.#asPlaced(projectId, result, match ?? null, now?.sha, drawn);
    });
    return standing(
      (await Promise.all(placed)).filter((result) => result !== null),
      matches,
      now?.sha,
    );
  }

  /** A feed's check is of every board that still has what it took from its own. */
  async #asSolved(projectId: string, result: FeedResult, now?: string | null): Promise<FeedResult> {
    const { net, setupId = "", solved, at, boardSha } = result;
    const sha = solved && (now ?? (await this.boardSha(projectId)));
    if (!sha || boardSha === sha) return result;
    const ask = async () => (await this.board(projectId)).ask("hasFeed", solved);
    const isSame = await this.#askOnce(["feed", projectId, net, setupId], `${sha} ${at}`, ask);
    return isSame ? { ...result, boardSha: sha } : result;
  }

  async #proposalsNow<Result extends TuneResult | MatchResult>(
    projectId: string,
    kept: readonly Result[],
    now: BoardNow | null,
    drawn = this.#drawn(projectId),
  ): Promise<Result[]> {
    const all = await allAsOfNow(kept, now);
    return Promise.all(all.map((result) => this.#asProposed(projectId, result, now?.sha, drawn)));
  }

  /**
   * A proposal is for every board on which it would be the same, and a match for the kinds of parts that it goes by.
   */
  async #asProposed<Result extends TuneResult | MatchResult>(
    projectId: string,
    result: Result,
    now?: string | null,
    drawn = this.#drawn(projectId),
  ): Promise<Result> {
    if (result.kind === "match") {
      const { drawnAs } = await drawn.parts;
      const isSame = result.network.slots.every((slot) => kindNow(slot, drawnAs) === slot.kind);
      // Of no board: this one may hold the very same copper.
      if (!isSame) return { ...result, boardSha: "", drawnSha: undefined };
    }
    const { kind, antenna, at, solved, boardSha } = result;
    const sha = solved?.copper && (now ?? (await this.boardSha(projectId)));
    if (!sha || boardSha === sha) return result;
    const { known } = await drawn.parts;
    const ask = async () => {
      const board = await this.board(projectId);
      return result.kind === "tune" ? board.ask("holdsTune", result, known) : board.ask("holdsMatch", result, known);
    };
    // A setup may keep an earlier one of the same antenna.
    const isSame = await this.#askOnce([kind, projectId, antenna, `${at}`], JSON.stringify([sha, keyOf(known)]), ask);
    return isSame ? { ...result, boardSha: sha } : result;
  }

  /** An antenna's analysis as fitted; null when its footprint has left the board, or made way for another. */
  async #asPlaced(
    projectId: string,
    result: AntennaResult,
    match: MatchResult | null,
    now?: string | null,
    drawn = this.#drawn(projectId),
  ): Promise<AntennaResult | null> {
    const sha = now ?? (await this.boardSha(projectId));
    if (sha === null) return result;
    const { part } = result;
    if (part && result.boardSha !== sha) {
      const ask = async () => ({ libId: await (await this.board(projectId)).ask("libIdOf", part.ref) });
      const placed = await this.#askOnce(["part", projectId, part.ref], sha, ask);
      if (placed && placed.libId !== part.libId) return null;
    }
    return this.#asFitted(projectId, result, match, sha, drawn);
  }

  /**
   * An antenna's analysis with the parts that the board holds now, also once its copper has changed and it is stale.
   */
  async #asFitted(
    projectId: string,
    result: AntennaResult,
    match: MatchResult | null,
    sha: string | null,
    drawn = this.#drawn(projectId),
  ): Promise<AntennaResult> {
    if (sha === null) return result;
    const { drawnAs, ...read } = await drawn.parts;
    const known = { ...read.known, told: match && toldBy(match) };
    const q = await this.#qOf(projectId, result);
    const of = JSON.stringify([sha, result.at, match?.at, keyOf(known), q]);
    const judged = await this.#askOnce(["fitted", projectId, result.antenna, result.setupId ?? ""], of, async () => {
      const board = await this.board(projectId);
      const holds = await isOfCopper(board, result, match);
      // A match may have solved the new copper.
      return { holds, judge: await this.#fittedNow(projectId, board, result, holds ? match : null, { known, q }) };
    });
    if (!judged?.judge) return result;
    return { ...asFitted(result, judged.judge(drawnAs)), ...(judged.holds && { boardSha: sha }) };
  }

  /** The parts' Q is the setup's to say: that of the last question would judge one board in two ways. */
  async #qOf(projectId: string, { setupId, band }: AntennaResult): Promise<MatchResult["q"]> {
    const { rf } = setupId ? await this.#host.setups(projectId) : { rf: [] };
    const own = rf.find(({ id }) => id === setupId)?.match?.q;
    const { inductor, capacitor } = MATCH_Q;
    return {
      inductor: own?.inductor ?? inductor,
      capacitor: own?.capacitor ?? capacitor,
      at: centreOf(band),
    };
  }

  /** Judges by what the latest match solved, or else by the analysis itself. */
  async #fittedNow(
    projectId: string,
    board: SavedBoard,
    result: AntennaResult,
    match: MatchResult | null,
    { known, q }: { known: Known; q: MatchResult["q"] },
  ): Promise<((drawnAs: DrawnAs) => Fitted) | null> {
    const { band, sweep, solved, feed } = result;
    if (match && isMatchOf(match, result)) {
      const network = await board.ask("networkJudged", match, known);
      const solve = network && (await this.#store.all(projectId, "antenna")).find(({ id }) => id === match.solve);
      if (solve) return (drawnAs) => judgeNetwork(network, { ...match, band, q }, solve, drawnAs);
    }
    if (!solved) return null;
    // No parts make an antenna of what is none, however good their match looks.
    if (strangeness(result.zin, result.farfield)) return () => ({ matched: null });
    const network = await board.ask("networkBefore", solved, known);
    if (!network) return () => ({ matched: null });
    if (Array.isArray(network)) return () => ({ uncounted: network });
    if (network.port !== feed) return () => ({ uncounted: fittedParts(network.slots) });
    return (drawnAs) => judgeNetwork(network, { band, sweep, q }, result, drawnAs);
  }

  /**
   * The answer is kept until another board is asked, or another match; after a failure, which is null, it is asked
   * again.
   */
  #askOnce<Answer>(question: string[], of: string, ask: () => Promise<Answer>): Promise<Answer | null> {
    const key = JSON.stringify(question);
    const last = this.#answers.get(key);
    if (last?.of === of) return last.answer as Promise<Answer | null>;
    const answer = ask().catch((error) => {
      console.error(`Asking the board for ${question.join(" ")} failed:`, error);
      if (this.#answers.get(key)?.of === of) this.#answers.delete(key);
      return null;
    });
    this.#answers.set(key, { of, answer });
    return answer;
  }

  async #planned<Plan extends FeedPlan | AntennaPlan>(
    projectId: string,
    { quick, cached }: PlanHow,
    plan: (board: SavedBoard, options: PlanOptions) => Promise<Plan>,
  ): Promise<Plan> {
    const board = await this.board(projectId);
    const { status, env } = await this.#solver.find();
    const estimates = this.#queue.estimates(projectId, patienceMs());
    const made = await plan(board, {
      env: quick ? null : env,
      runsDir: this.#store.runsDir,
      limitBytes: emLimitBytes(),
      install: status,
      slot: estimates.slot,
      cachedOnly: cached,
    });
    return estimates.why && !made.estimate
      ? { ...made, notes: [...made.notes, `No estimate: ${estimates.why}`] }
      : made;
  }

  #check<Result>(
    projectId: string,
    request: FeedRequest | AntennaRequest,
    check: Omit<QueuedCheck<Result>, "findSetup" | "work">,
    work: (board: SavedBoard, context: CheckContext) => Promise<Result>,
  ): Promise<Result> {
    return this.#queue.check(projectId, {
      ...check,
      findSetup: async () => setupFor(await this.#host.setups(projectId), subjectOf(request)),
      work: async (turn) => {
        const env = await this.#solver.need().catch(async (missing: unknown) => {
          // Nobody is to install gigabytes for what can't be modelled.
          const board = await this.board(projectId);
          await board.ask("view", "kind" in request ? { kind: "antenna", request } : { kind: "feed", request });
          throw missing;
        });
        const solver = { env, runsDir: this.#store.runsDir, limitBytes: emLimitBytes() };
        return work(await this.board(projectId), { ...turn, ...solver });
      },
    });
  }

  /**
   * The setup whose check this is: that it ran for, or else one that asks the same, so that another question about its
   * net or antenna doesn't take the answer's place. What a Match solves is the antenna alone, and no setup's.
   */
  async #ranFor(projectId: string, key: string, { setupId, analysis }: RunFor): Promise<Pick<FeedResult, "setupId">> {
    if (analysis) return {};
    const id = setupId ?? (await this.#host.setups(projectId)).rf.find((setup) => rfOwnKey(setup) === key)?.id;
    return id === undefined ? {} : { setupId: id };
  }

  /** As the antenna's latest, that of the setup it ran for, and that of every setup whose own request it is. */
  async #keepProposal<Kind extends keyof SetupResults>(
    projectId: string,
    kind: Kind,
    key: string,
    record: NonNullable<SetupResults[Kind]>,
    setupId: string | undefined,
  ): Promise<void> {
    await this.#store.keep<keyof SetupResults>(projectId, kind, record.result.antenna, record.result);
    const setups = await this.#host.setups(projectId);
    for (const id of new Set([...(setupId ? [setupId] : []), ...setupsWithKey(setups, kind, key)]))
      await this.#store.keepForSetup(projectId, id, kind, record);
  }

  async #byRun(projectId: string, runId: string): Promise<FeedResult | AntennaResult | null> {
    if (!isJobKey(runId)) return null;
    const kept = await Promise.all([this.#store.all(projectId, "feed"), this.#store.all(projectId, "antenna")]);
    return kept.flat().find(({ id }) => id === runId) ?? null;
  }

  async #solvedModel(runId: string): Promise<RunnableModel | null> {
    const model = isJobKey(runId) ? await readJsonOrNull(join(this.#store.runsDir, runId, "model.json")) : null;
    return model?.kind === "feed" || model?.kind === "antenna" ? (model as unknown as RunnableModel) : null;
  }

  async #modelNow(projectId: string, { kind, request }: RfRequest): Promise<EmModelView | null> {
    const asked: RfRequest =
      kind === "feed" ? { kind, request: emRequest(request) } : { kind, request: emAntennaRequest(request) };
    const board = await this.board(projectId);
    const now = await board.ask("view", asked).catch((error: unknown) => {
      if (error instanceof EmModelError) return null;
      throw error;
    });
    if (!now) return null;
    const last = await this.#one(
      projectId,
      kind,
      asked.kind === "feed" ? asked.request.net : antennaLabel(asked.request),
    );
    const solved = last?.boardSha === board.sha ? await this.#solvedModel(last.id) : null;
    const isSame = solved?.kind === kind && isDeepStrictEqual([solved.region, solved.ports], [now.region, now.ports]);
    return { ...now.view, run: isSame ? last!.id : null };
  }
}

const allAsOfNow = <Result extends OfBoard>(kept: readonly Result[], now: BoardNow | null): Promise<Result[]> =>
  Promise.all(kept.map((one) => asOfNow(one, now)));

/** Whether an analysis is of the copper that the board has now. */
async function isOfCopper(board: SavedBoard, result: AntennaResult, match: MatchResult | null): Promise<boolean> {
  const { boardSha, solved } = result;
  if (boardSha === board.sha) return true;
  return solved ? board.ask("hasCopper", solved) : boardSha === match?.boardSha;
}

/** The parts that were named as an antenna's own network. */
const toldBy = ({ told, solved }: MatchResult): readonly string[] | undefined => told ?? solved?.request.parts;

const keyOf = ({ lines, replaced = new Map() }: Known) => [lines, ...replaced];

/** The fitted parts of the network before an antenna. */
async function partsBefore(
  board: SavedBoard,
  solved: NonNullable<AntennaResult["solved"]>,
  known: Known,
): Promise<string[]> {
  const network = await board.ask("networkBefore", solved, known);
  return Array.isArray(network) ? network : fittedParts(network?.slots ?? []);
}

/** Each setup of a net or an antenna keeps its own. */
const fileNameOf = (label: string, { setupId }: Pick<FeedResult, "setupId">): string =>
  setupId ? `${label} for ${setupId}` : label;

const served = <Result extends FeedResult | AntennaResult>(projectId: string, result: Result): Served<Result> => ({
  ...result,
  touchstoneUrl: result.touchstone ? runUrl("touchstone", projectId, result.id) : null,
  fieldUrl: result.field ? runUrl("field", projectId, result.id) : null,
});
