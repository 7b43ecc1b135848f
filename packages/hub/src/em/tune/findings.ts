// What a tuning says of its outcome.

import type { EmFinding, TuneProposal, TuneResult, TuneSolve } from "@gavrovesk/protocol/wire/em";
import { CONVERGED } from "../antenna/read.js";
import { dB, mhz, mm, spanText } from "../numbers.js";
import { TUNE_SOLVES } from "./solves.js";

/**
 * The parts of a tuning's result that both kinds of findings need, so that they can be written
 * without the whole TuneResult.
 */
type Aim = Pick<TuneResult, "target" | "tolerance" | "arm" | "reach">;

/**
 * What the search concluded, kept apart from the proposal's own numbers. `tuneFindings` quotes
 * `off` and `ranOut` only while `met` is false, so a caller may fill them in either case.
 */
export interface Verdict {
  met: boolean;
  /** By how much the reading misses the target and how much it may, in Hz; null when it is within that. */
  off: { by: number; tolerance: number } | null;
  /** The slope along which the finer mesh's reading was corrected, if it was. */
  correctedAlong: number | null;
  /** The mesh on which no solve was left to come nearer. */
  ranOut: TuneSolve["mesh"] | null;
}

export const targetText = (target: TuneResult["target"]): string =>
  target.kind === "resonance" ? `resonance at ${mhz(target.f)}` : `S11 under −10 dB across ${target.name}`;

/** S11 is lowest where the antenna neither resonates nor is matched. */
export const isUnmatched = ({ reactive, s11 }: Pick<TuneProposal, "reactive" | "s11">): boolean =>
  reactive === true && s11 > -10;

const OTHERWISE = "Another dimension (the feed's position, the antenna's size) or a matching network is needed.";

/**
 * For a target that no length of the arm reaches. Where an end was solved and still read beyond
 * the sweep, no range can be given, since that reading is just the sweep's end; otherwise the text
 * gives the span between both ends.
 */
export function outOfReach({ target, arm, reach: { longest, shortest } }: Aim): EmFinding {
  const how = ({ solved }: typeof longest) => (solved ? "solved" : "along the slope");
  // The longest is tried first, so it is the one named when both ends qualify. An end that was
  // merely estimated along the slope does not count here.
  const past = [longest, shortest].find(({ solved, beyond }) => solved && beyond);
  if (past) {
    const end = past === longest ? `longest (+${mm(arm.reach.lengthen)})` : `shortest (−${mm(arm.reach.shorten)})`;
    return {
      severity: "warning",
      text: `The target (${targetText(target)}) is out of the arm's reach: at its ${end} the antenna still resonates at the sweep's end (${mhz(past.value)}) or beyond. ${OTHERWISE}`,
      call: "em_match",
    };
  }
  // Sorted by value, not by length: a longer arm resonates lower, so the longest would normally be
  // the start of the span and the shortest its stop.
  const values = [longest.value, shortest.value];
  const reach = `the arm reaches ${spanText({ start: Math.min(...values), stop: Math.max(...values) })} (${mhz(longest.value)} at its longest, +${mm(arm.reach.lengthen)}, ${how(longest)}; ${mhz(shortest.value)} at its shortest, −${mm(arm.reach.shorten)}, ${how(shortest)})`;
  return {
    severity: "warning",
    text: `The target (${targetText(target)}) is out of the arm's reach: ${reach}. ${OTHERWISE}`,
  };
}

/**
 * The change comes first, then how far the meshes agree, then what is still missed and what could
 * help. The checks after the first are independent, so several warnings can stand together.
 */
export function tuneFindings({ target, tolerance, arm }: Aim, proposal: TuneProposal, verdict: Verdict): EmFinding[] {
  const { by, mesh, shift, band, bandwidth, resonance, reactive, s11 } = proposal;
  const { met, off, correctedAlong, ranOut } = verdict;
  const found: EmFinding[] = [];
  const add = (severity: EmFinding["severity"], text: string) => found.push({ severity, text });

  // A change of 0 alone is not success: with `met` false it goes to the other branch, which says
  // that no better length was found.
  if (met && by === 0) add("info", `The arm as drawn meets the target (${targetText(target)}): no change.`);
  else {
    const reading =
      target.kind === "band"
        ? `its −10 dB window ${bandwidth ? spanText(bandwidth) : "none"}, ${band.name} at worst ${dB(band.s11)}`
        : `${reactive ? "S11 lowest at" : "resonance"} ${mhz(resonance)}`;
    // The sign goes into the verb and the number loses it: a `by` of −0.5 reads as shortening by
    // 0.5 mm.
    const change =
      by === 0
        ? "No length was found that is better than the arm's own"
        : `${by < 0 ? "Shorten" : "Lengthen"} the arm by ${mm(Math.abs(by))} (${mm(arm.length)} to ${mm(proposal.length)})`;
    add("info", `${change}: ${reading} on the ${mesh} mesh.`);
  }

  // Without a shift this is 0, which keeps both mesh findings below silent. It also makes `shift!`
  // sound, as a move above the tolerance needs a shift that is not null.
  const moved = Math.abs(shift ?? 0);
  if (moved > tolerance) {
    const corrected =
      correctedAlong === null
        ? ""
        : `, so the change was corrected along the slope (${mhz(Math.abs(correctedAlong))} per mm) and solved again`;
    add(
      "info",
      `The finer mesh moved the resonance ${mhz(moved)} ${shift! > 0 ? "up" : "down"} from the coarser at the same arm${corrected}.`,
    );
  }
  // Measured against the resonance, not the tuning's tolerance, so this can warn where the finding
  // above stays silent, and the other way round.
  if (moved > CONVERGED * resonance)
    add(
      "warning",
      `The two meshes differ by more than ${CONVERGED * 100}% (${mhz(CONVERGED * resonance)}) at this arm: read the resonance to about ±${mhz(moved)}; an analysis after the change gives the board's own verdict.`,
    );

  if (off && !met) {
    // The coarser mesh has a cap of its own to name. The finer one may also be cut short by the
    // total: 5 coarser solves leave 1 of 6, not 3, so no number is given.
    const solves = ranOut === "coarser" ? `the ${TUNE_SOLVES.coarser} solves` : "the solves";
    const budget = ranOut ? `: ${solves} on the ${ranOut} mesh ran out` : "";
    add(
      "warning",
      `The ${mesh} mesh reads ${mhz(Math.abs(off.by))} ${off.by > 0 ? "above" : "below"} the target (the tolerance is ${mhz(off.tolerance)})${budget}.`,
    );
  }
  if (target.kind === "resonance" && isUnmatched(proposal))
    add(
      "warning",
      `The antenna does not resonate at ${mhz(resonance)}: S11 is only lowest there, at ${dB(s11)}. A matching network can take its reactance away.`,
    );
  if (target.kind === "band" && !met) {
    // Changing the length moves the window but is not counted on to widen it. A window from 2.41
    // to 2.47 GHz is 60 MHz wide and cannot cover a band of 83.5 MHz wherever it sits. With no
    // window `width` is null, and the second advice is given.
    const [width, needed] = [bandwidth && bandwidth.stop - bandwidth.start, band.stop - band.start];
    const advice =
      width !== null && width < needed
        ? `The −10 dB window (${mhz(width)}) is narrower than the band (${mhz(needed)}): the arm alone cannot cover it; a matching network can widen the match.`
        : "The arm alone does not bring the band under −10 dB; a matching network can deepen the match.";
    add("warning", `${band.name}: S11 at worst ${dB(band.s11)}. ${advice}`);
  }
  return found;
}
