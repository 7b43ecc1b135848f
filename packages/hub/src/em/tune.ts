// By how much the open arm of an antenna drawn in tracks must change to meet a target. The search runs on the coarser
// mesh, and ends on the finer one. It proposes one board edit and writes nothing.

import { EmModelError, emToBoard, quarterWave } from "@gavrovesk/kicad/em";
import { rounded } from "@gavrovesk/protocol/rounding";
import { messageOf } from "@gavrovesk/protocol/text";
import type { EmFinding, TuneProposal, TuneRequest, TuneResult } from "@gavrovesk/protocol/wire/em";
import { withDetailThatFits } from "./antenna/fit.js";
import { bandOf, resonanceOf, s11At, s11Pair } from "./antenna/read.js";
import { measuredRate } from "./antenna/solve.js";
import type { SavedBoard } from "./board.js";
import { type CheckContext, keptTets, withoutStop } from "./check.js";
import { failedAs } from "./job.js";
import { armAlong } from "./keepout.js";
import { copperHash } from "./match/fitted.js";
import { notesOf, runnable } from "./models.js";
import { bandName, level, mhz, secondsSince, spanText } from "./numbers.js";
import { targetFrequency } from "./requests.js";
import { isUnmatched, outOfReach, tuneFindings } from "./tune/findings.js";
import { bestOf, type SearchOptions, snap, type TunePoint, type TuneSearchResult, tuneSearch } from "./tune/search.js";
import { ArmSolves, type Solved, TUNE_SOLVES } from "./tune/solves.js";

/**
 * Two readings of one arm lie up to so far apart, by their meshes: at 2.44 GHz they scattered by 7 MHz round a straight
 * line. A closer search on the coarser mesh would only follow its errors.
 */
const SCATTER = 0.005;

export const antennaTune = (board: SavedBoard, request: TuneRequest, context: CheckContext): Promise<TuneResult> =>
  withDetailThatFits(request, (request) => tuning(board, request, context));

/** What an arm's tuning says where the board has a match before the antenna, which it does not count. */
export function withoutParts(result: TuneResult, uncounted: string[]): TuneResult {
  if (uncounted.length === 0) return result;
  const text = `The board has ${uncounted.join(", ")} before the antenna, which no figure here counts: the arm is tuned alone, against 50 Ω at ${result.feed}.`;
  const next = { text: `${text} Once it has another length, match it again.`, call: "em_match" };
  const finding: EmFinding = { severity: "warning", text, ...(result.op && next) };
  return { ...result, uncounted, findings: [finding, ...result.findings] };
}

async function tuning(board: SavedBoard, request: TuneRequest, context: CheckContext): Promise<TuneResult> {
  const began = Date.now();
  const { track, env, runsDir } = context;
  track.step("model");
  const f = checkedTarget(request);
  const model = await board.ask("solvableAntenna", request, 0);
  const scatter = Math.round(SCATTER * f);
  const { net, band, tolerance = scatter } = request;
  const { tip, length, width, reach } = model.arm!;
  const options: SearchOptions = {
    target: f,
    tolerance: ({ slack = 0 }) => Math.max(tolerance, slack / 2),
    lo: -reach.shorten,
    hi: reach.lengthen,
    // As if the whole antenna were a quarter of a wave in air
    slope0: ({ value }) => -value / quarterWave(value),
    max: TUNE_SOLVES.coarser,
  };
  const isOpen = !(await board.ask("isTied", net));
  const kept = await keptTets(env, runsDir, runnable(model));
  const solves = new ArmSolves(board, request, model, context, kept, isOpen);

  const onCoarser = (least: number) =>
    tuneSearch(async (by) => (await solves.solve(by, "coarser")).point, {
      ...options,
      tolerance: (point) => Math.max(options.tolerance(point), least),
    });

  const solvedAt = (best: TunePoint) => solves.all.find(({ point }) => point === best)!;

  context.onStage("Tuning: the arm as drawn");
  let search = await onCoarser(scatter);
  solves.finish("coarser");
  const notes = notesOf(model);
  if (tolerance < scatter)
    notes.push(`Readings scatter by about ${mhz(scatter)} from mesh to mesh, more than the tolerance asked for`);
  let finerRanOut = false;
  if (search.status !== "unreachable") {
    // Aims closer than it promises, so that an analysis of the board as written still finds it within the tolerance.
    const closer = (point: TunePoint) => Math.max(options.tolerance(point) / 2, Math.min(tolerance, scatter / 2));
    const known = { ...options, tolerance: closer, slope: slopeAt(search, options) };
    const { status, note } = await searchFiner(solves, solvedAt(search.best), known, context);
    finerRanOut = status === "budget";
    if (note) notes.push(note);
    if (solves.on("finer").length === 0) search = await onCoarser(0);
  }
  solves.finish("finer");
  const slope = slopeAt(search, options);
  const aim = {
    target: request.target.kind === "band" ? { kind: "band" as const, ...band, name: bandName(band) } : request.target,
    tolerance,
    arm: { net, end: emToBoard(model, tip), length, width, reach, along: armAlong(model.arm!) },
    reach: {
      shortest: reachAt(options.lo, search, slope, options),
      longest: reachAt(options.hi, search, slope, options),
    },
  };

  let outcome: Pick<TuneResult, "status" | "proposal" | "op" | "findings">;
  if (search.status === "unreachable")
    outcome = { status: "unreachable", proposal: null, op: null, findings: [outOfReach(aim)] };
  else {
    const coarse = solvedAt(search.best);
    const finer = solves.on("finer").map(({ point }) => point);
    const first = finer[0] && solvedAt(finer[0]);
    const reading = first ? solvedAt(bestOf(finer, f)) : coarse;
    const proposal = proposalOf(reading, request, first ? shiftOf(first, coarse, isOpen) : null);
    const off = missOf(reading.point, options);
    const met = aim.target.kind === "band" ? proposal.band.s11 <= -10 : off === null && !isUnmatched(proposal);
    const verdict = {
      met,
      off,
      correctedAlong: first && reading !== first ? slope : null,
      ranOut: search.status === "budget" ? ("coarser" as const) : finerRanOut ? ("finer" as const) : null,
    };
    const { by } = proposal;
    outcome = {
      status: !met ? "not-met" : by === 0 ? "unchanged" : "proposed",
      proposal,
      op: by === 0 ? null : { op: "extend", net, end: aim.arm.end, by },
      findings: tuneFindings(aim, proposal, verdict),
    };
  }
  track.part("done");
  track.step("done");

  const all = solves.all.map(({ solve }) => solve);
  return {
    kind: "tune",
    antenna: net,
    feed: model.feed,
    dimension: "arm",
    ...aim,
    ...outcome,
    slope: search.slope === null ? null : Math.round(search.slope),
    solves: all,
    notes: [...notes, ...solves.notes],
    left: model.left,
    leftOut: model.leftOut,
    stats: {
      seconds: secondsSince(began),
      peakGb: Math.max(...all.map(({ peakGb }) => peakGb)),
      emerge: solves.all.at(-1)!.job.result.emerge ?? env.version,
      solves: all.length,
    },
    solved: { request, copper: copperHash(model) },
    ...(await board.stamp()),
    at: Date.now(),
  };
}

function checkedTarget(request: TuneRequest): number {
  const { footprint, dimension, sweep } = request;
  const f = targetFrequency(request);
  if (footprint !== undefined)
    throw new EmModelError(
      `Only an antenna drawn in tracks is tuned, by its open arm. ${footprint} is a footprint: its shape changes in the footprint itself, in KiCad's footprint editor.`,
    );
  if (dimension !== "arm")
    throw new EmModelError("The dimension that is tuned is the arm: the open arm of an antenna drawn in tracks.");
  if (!(f > sweep.start && f < sweep.stop))
    throw new EmModelError(
      `The target (${mhz(f)}) lies outside the sweep (${spanText(sweep)}): widen the sweep round it.`,
    );
  return f;
}

/**
 * Goes on from the coarser mesh's answer on the finer one, where that is mostly the end of it; `note` says what failed.
 */
async function searchFiner(
  solves: ArmSolves,
  coarse: Solved,
  options: SearchOptions,
  { onStage }: CheckContext,
): Promise<{ status?: TuneSearchResult["status"]; note?: string }> {
  const rate = measuredRate(coarse.job);
  try {
    onStage("Tuning: the finer mesh");
    const { status } = await tuneSearch(async (by) => (await solves.solve(by, "finer", rate)).point, {
      ...options,
      from: coarse.point.by,
      max: Math.min(TUNE_SOLVES.finer, TUNE_SOLVES.total - solves.all.length),
    });
    return { status };
  } catch (error) {
    if (failedAs(error, "cancelled", "timeout")) throw error;
    const what =
      solves.on("finer").length === 0
        ? "The finer mesh did not run, so the proposal stands on the coarser mesh alone"
        : "A corrected finer solve did not run, so the proposal stands at those before";
    return { note: `${what}: ${withoutStop(messageOf(error))}` };
  }
}

const slopeAt = ({ slope, best }: TuneSearchResult, { slope0 }: SearchOptions): number => slope ?? slope0(best);

function reachAt(end: number, { points, best }: TuneSearchResult, slope: number, options: SearchOptions) {
  const solved = points.find(({ by }) => by === snap(end, options));
  const value = solved?.value ?? Math.round(best.value + (end - best.by) * slope);
  return { value, solved: solved !== undefined, ...((solved ?? best).edge && { beyond: true as const }) };
}

function missOf(point: TunePoint, options: SearchOptions) {
  const [by, tolerance] = [point.value - options.target, options.tolerance(point)];
  return point.edge || Math.abs(by) > tolerance ? { by, tolerance } : null;
}

function shiftOf(fine: Solved, coarse: Solved, isOpen: boolean): number | null {
  const pair = s11Pair(fine.job.result, coarse.job.result);
  return pair && Math.round(resonanceOf(pair[0], isOpen).f - resonanceOf(pair[1], isOpen).f);
}

function proposalOf({ solve, curve }: Solved, { band }: TuneRequest, shift: number | null): TuneProposal {
  const { by, length, mesh, resonance, reactive, s11, bandwidth } = solve;
  const levelAt = (f: number) => rounded(level(s11At(curve, f)), 2);
  const edges = { start: levelAt(band.start), stop: levelAt(band.stop) };
  const reading = { by, length, mesh, resonance, ...(reactive && { reactive }), s11, bandwidth };
  return { ...reading, band: bandOf(curve, band), edges, shift, curve };
}
