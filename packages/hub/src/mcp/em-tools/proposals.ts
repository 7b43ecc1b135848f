// What an agent reads of a tuning and of a matching network, with the very operations that would write them.

import { passiveNamed, passiveOf } from "@gavrovesk/protocol/kicad/passives";
import { MATCH_RANK_WHY, PART_SPREAD_WHY } from "@gavrovesk/protocol/sim";
import { bracketed, joined, percent } from "@gavrovesk/protocol/text";
import {
  isFitted,
  type MatchJudgement,
  type MatchResult,
  type SlotSetting,
  type TuneProposal,
  type TuneResult,
} from "@gavrovesk/protocol/wire/em";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import { bandName, dB, mhz, mm, signedMm, spanText } from "../../em/numbers.js";
import { targetText } from "../../em/tune/findings.js";
import { table } from "../design.js";
import { boardText, bwText, findingLines, NO_BANDWIDTH, noteLines, parts, resonanceText, zText } from "./format.js";

const OPS_TIP =
  "sch_edit takes these ops as they are: it changes the schematic and the board follows, as a step with Undo.";

const SWAPS_TIP =
  "These calls write it as they are, each as a step with Undo; the board follows. part_swap makes a part one of another kind under its reference and on its pads, which the antenna was solved with.";

const STATUS = {
  proposed: "a change proposed",
  unchanged: "met as drawn",
  unreachable: "out of the arm’s reach",
  "not-met": "not met",
};

const SOURCES = { project: "this project", used: "used before", library: "library", none: "no part found" };

/** What was worked out for a board that has changed since comes without the calls that would write it. */
export function describeTune(result: TuneResult, stale: boolean): string {
  const { target, proposal, op, stats } = result;
  const forBand = target.kind === "band";
  const solves = result.solves.map((solve, i) => [
    `${i + 1}`,
    `${solve.mesh}${solve.cached ? " (kept)" : ""}`,
    signedMm(solve.by),
    mm(solve.length),
    resonanceText(solve.resonance, solve),
    dB(solve.s11),
    !forBand ? dB(solve.band) : solve.bandwidth ? spanText(solve.bandwidth) : "none",
  ]);
  const last = forBand ? "−10 dB window" : "Band worst S11";
  return parts([
    `# ${result.antenna} (antenna, feed ${result.feed}): its arm tuned for ${targetText(target)} (±${mhz(result.tolerance)}): ${STATUS[result.status]}`,
    stale &&
      (op
        ? `The board has changed since this tuning. With the arm as proposed here (${mm(proposal!.length)}), em_run checks it; else run em_tune again for the board as it is.`
        : "The board has changed since this tuning: run em_tune again for the board as it is."),
    table(["Solve", "Mesh", "Arm change", "Arm length", "Resonance", "S11 there", last], solves),
    proposal && proposalTable(proposal),
    proposal && !proposal.reactive && boardText(proposal.resonance),
    !stale &&
      op &&
      `To write it: pcb_edit {ops: [{op: "extend", net: ${JSON.stringify(op.net)}, end: [${op.end.join(", ")}], by: ${op.by}}]}, a step the person can undo; then em_run to check the board as written.`,
    armText(result),
    ...findingLines(result.findings),
    ...noteLines(result),
    `EMerge ${stats.emerge}, ${stats.solves} solves, ${stats.seconds} s, ${stats.peakGb} GB at most.`,
  ]);
}

/** `row` counts the solutions from 1. */
export function describeMatch(result: MatchResult, { row, stale }: { row: number; stale: boolean }): string {
  const { band, network, zant, q, skipped, fields } = result;
  const { slots } = network;
  return parts([
    `# Matching ${result.antenna} (feed ${network.antennaNet}) for ${bandName(band)}: network ${slots.map(({ ref, topology, kind }) => `${ref} ${topology} ${kind}`).join(", ")}`,
    stale &&
      "The board has changed since this solve: ask again for the board as it is. That takes seconds where the copper round the antenna is the same.",
    `The antenna as the network sees it (${slots.map(({ ref }) => ref).join(", ")} left out, port at ${network.port}): ${zText(zant)} at ${mhz(zant.f)}. The network ends at the 50 Ω point, ${network.sourceNet}${bracketed(joined([network.reference?.why, network.sourcePads.join(", ")], "; "))}. Components Q: inductors ${q.inductor}, capacitors ${q.capacitor} at ${mhz(q.at)}; values rounded to E24 (capacitors; under 1 pF to tenths of a pF, as they are sold) and E12 (inductors) for the most power to the antenna over the band.`,
    bestText(result, stale),
    result.unsure,
    networkTable(result),
    result.solutions.length > 1 && result.solutions[0]!.after.assured !== undefined && MATCH_RANK_WHY,
    ...(stale ? [] : chosen(result, row)),
    skipped.length > 0 &&
      `Networks without their places on this board (${slots.map(({ ref, topology }) => `${topology} ${ref}`).join(" – ")}): ${skipped.join("; ")}.`,
    ...result.notes,
    `Sourcing fields in this project: ${joined([fields.mpn, fields.distributor?.field], ", ")}. Nothing was changed.`,
  ]);
}

function proposalTable(proposal: TuneProposal): string {
  const { by, length, resonance, mesh, s11, bandwidth, band, edges, shift } = proposal;
  const atEdges = `S11 at ${mhz(band.start)} / ${mhz(band.stop)}`;
  return table(
    ["Proposal", "Arm length", "Resonance", "S11 there", "−10 dB bandwidth", atEdges, "Meshes differ by"],
    [
      [
        signedMm(by),
        mm(length),
        `${resonanceText(resonance, proposal)} (${mesh} mesh)`,
        dB(s11),
        bandwidth ? `${spanText(bandwidth)}${bandwidth.open ? " (past the sweep)" : ""}` : NO_BANDWIDTH,
        `${dB(edges.start)} / ${dB(edges.stop)}`,
        shift === null ? "—" : mhz(Math.abs(shift)),
      ],
    ],
  );
}

function armText({ arm, reach: { longest, shortest }, slope }: TuneResult): string {
  const solved = joined([longest.solved && "longest solved", shortest.solved && "shortest solved"], ", ");
  return `The arm: its end segment ${arm.length} mm (${arm.width} mm wide), open end at ${arm.end.join(", ")}; it can be shortened by ${arm.reach.shorten} mm and lengthened by ${arm.reach.lengthen} mm (to 0.2 mm of other copper on its layer, 0.3 mm of the edge, off copper on other layers): ${mhz(longest.value)} at its longest, ${mhz(shortest.value)} at its shortest (${solved || "both along the slope"}${slope === null ? "" : `; ${mhz(Math.abs(slope))} per mm`}).`;
}

/** What to fit, and what that brings. */
function bestText({ band, before, radiation, solutions }: MatchResult, stale: boolean): string {
  const [best] = solutions;
  if (!best) return "";
  const { worst, spread = worst, delivered, assured = delivered } = best.after;
  const share = (level = 0) => 10 ** (level / 10);
  const radiated = radiation ? `, of which the antenna radiates ${percent(radiation)}` : "";
  const power = `at least ${percent(share(delivered))} of the power reaches the antenna (${percent(share(before.delivered))} without a network)${radiated}`;
  const isShort = solutions.every(({ after }) => after.worst > -10);
  const short = isShort ? " That is the best found for these places: no values bring −10 dB across the band." : "";
  const real = spread > worst ? ` It may be ${dB(spread)} and ${percent(share(assured))} ${PART_SPREAD_WHY}.` : "";
  const values = best.settings.map(({ ref, text }) => `${ref} ${text}`).join(", ");
  const isKept = !stale && isFitted(best);
  const advice = isKept ? `Keep the parts as they are, no others are worth a change (${values})` : `Fit ${values}`;
  return `${advice}: S11 at worst ${dB(worst)} in ${bandName(band)}, and ${power}.${short}${real}`;
}

function networkTable({ band, network, before, current, solutions }: MatchResult): string {
  const level = (db: number, real = db) => (real === db ? dB(db) : `${dB(db)}; ${dB(real)} by the parts’ tolerance`);
  const judged = ({ delivered, assured, worst, spread, bandwidth }: MatchJudgement) => [
    delivered === undefined ? "—" : level(delivered, assured),
    level(worst, spread),
    bwText(bandwidth),
  ];
  const now = network.slots.map(({ ref, value, dnp }) => `${ref} ${dnp ? "not fitted" : value || "—"}`).join(", ");
  return table(
    [
      ...["Network", "Values (source → antenna)", "Parts", "Power to the antenna, at least"],
      ...[`Worst S11 in ${band.name || "the band"}`, "−10 dB bandwidth"],
    ],
    [
      ["Antenna alone", "—", "—", ...judged(before)],
      ...(current ? [["As fitted now", now, "—", ...judged(current)]] : []),
      ...solutions.map((solution, i) => [
        `${i + 1}. ${solution.topology.split(":")[0]}${isFitted(solution) ? " (as fitted now)" : ""}`,
        solution.settings.map(({ ref, text }) => `${ref} ${text}`).join(", "),
        solution.settings.map((setting) => `${setting.ref}: ${partText(setting)}`).join("; "),
        ...judged(solution.after),
      ]),
    ],
  );
}

function partText({ fit, part }: SlotSetting): string {
  if (!part) return fit === "dnp" ? "not fitted" : "0 Ω link";
  return joined([SOURCES[part.source], part.mpn, part.number], " ");
}

/** Of the parts that become ones of another kind than their references say. */
function renameText(swaps: readonly PartSwapRequest[]): string {
  const free = swaps.flatMap(({ ref, symbol = "" }) => {
    const kind = passiveNamed(symbol);
    return passiveOf({ ref }) === kind ? [] : `${ref} a free ${kind} number`;
  });
  if (free.length === 0) return "";
  return `No tool changes a reference: the person can give ${free.join(" and ")} in KiCad’s schematic editor. pcb_edit {"ops":[{"op":"sync"}]} then brings that to the board, where all else stays.`;
}

function chosen({ solutions }: MatchResult, row: number): string[] {
  const solution = solutions[row - 1];
  if (!solution) return [];
  const { topology, swaps = [], ops, notes } = solution;
  const calls = [
    ...swaps.map((swap) => `part_swap ${JSON.stringify({ ...swap, apply: true })}`),
    ...(ops.length > 0 ? [`sch_edit ${JSON.stringify({ ops })}`] : []),
  ];
  const how =
    calls.length === 0
      ? "The parts already hold these values: nothing to change."
      : swaps.length > 0
        ? SWAPS_TIP
        : OPS_TIP;
  return [
    `Solution ${row} (${topology}). ${how}`,
    ...calls,
    renameText(swaps),
    ...notes.map((note) => `Note: ${note}`),
    solutions.length > 1 ? "em_match with row: n gives another row’s ops." : "",
  ];
}
