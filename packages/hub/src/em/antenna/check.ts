// How well an antenna is matched across its band and how it radiates, on its board in free space. It is solved on two
// meshes, and how far its resonance moves between them is how far the answer can be trusted.

import { antennaPort, type EmAntennaModel, emToBoard } from "@gavrovesk/kicad/em";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { rounded } from "@gavrovesk/protocol/rounding";
import { antennaStatus, BOARD_SPREAD } from "@gavrovesk/protocol/sim";
import { percent } from "@gavrovesk/protocol/text";
import type {
  AntennaPlan,
  AntennaRequest,
  AntennaResult,
  EmFinding,
  FarField,
  MatchedAntenna,
} from "@gavrovesk/protocol/wire/em";
import { DETUNES } from "../../layout/slots/printed.js";
import type { SavedBoard } from "../board.js";
import { type CheckContext, maxTetsFor, meshRecord, meshSize, type PlanOptions, reported } from "../check.js";
import type { RunnableAntenna, SweepResult } from "../job.js";
import { armAlong, boardExtent } from "../keepout.js";
import { copperHash, type Fitted } from "../match/fitted.js";
import { type AntennaModel, antennaLabel, finer, notesOf, runnable } from "../models.js";
import { dB, gigabytes, level, mhz, secondsSince, signed } from "../numbers.js";
import { centreOf } from "../requests.js";
import { antennaAnswer } from "../response.js";
import { stackUsed, thicknessOf } from "../stack.js";
import { nameOf } from "../view.js";
import { withDetailThatFits } from "./fit.js";
import { solveMeshes } from "./meshes.js";
import {
  antennaConvergence,
  apartText,
  bandOf,
  bandwidthOf,
  impedanceAt,
  resonanceOf,
  s11Of,
  s11Pair,
  strangeness,
} from "./read.js";
import { ANTENNA_GB, antennaGb, antennaSeconds, FINE_RATIO, secondsAgain } from "./solve.js";

export const antennaCheck = (
  board: SavedBoard,
  request: AntennaRequest,
  context: CheckContext,
): Promise<AntennaResult> => {
  const began = Date.now();
  return withDetailThatFits(request, (request) => analysis(board, request, context, began));
};

async function analysis(
  board: SavedBoard,
  request: AntennaRequest,
  context: CheckContext,
  began: number,
): Promise<AntennaResult> {
  context.track.step("model");
  const model = await board.ask("solvableAntenna", request);
  const { footprint: ref, net, omit } = request;
  const isOpen = net !== undefined && model.arm !== null && !(await board.ask("isTied", net));
  const libId = ref === undefined ? null : await board.ask("libIdOf", ref);
  const { coarse, fine, notes } = await solveMeshes(runnable(model), context);
  const { result } = fine ?? coarse;
  const farfield = farFieldOf(result);
  if (farfield) context.track.keep("farfield", `${signed(farfield.peak.gain, 1)} dBi`);
  if (farfield && !farfield.lossy)
    notes.push("The model has no losses (no loss tangent; copper is drawn lossless): efficiency is not given");
  notes.push(...portNotes(model, centreOf(request.band)));
  context.track.part("done");
  context.track.step("done");

  const antenna = antennaLabel(request);
  const { emerge, ...job } = await reported(fine ?? coarse, context, {
    name: antenna,
    fallback: "antenna",
    title: `Gavro Vesk EM antenna analysis, ${antenna}: port 1 ${model.feed}`,
    setting: ", the board in free space; without the port's own inductance",
  });
  const answer = antennaAnswer(result);
  const response = answer.curve ?? answer.points;
  const { i, ...resonance } = resonanceOf(response, isOpen);
  const pair = fine && s11Pair(fine.result, coarse.result);
  const read = {
    band: bandOf(response, request.band),
    resonance,
    bandwidth: bandwidthOf(response, i),
    convergence: pair && antennaConvergence(...pair, request.band, isOpen),
    zinResonance: impedanceAt(response, resonance.f, job.ohms),
  };
  const { arm } = model;
  const zin = impedanceAt(response, centreOf(request.band), job.ohms);
  const strange = strangeness(zin, farfield);
  const minutes = Math.ceil(secondsAgain(coarse.result.seconds, fine?.result.seconds ?? null) / 60);
  const matchTime = model.match
    ? "from this solve, within seconds"
    : `after one more solve of about ${minutes} min, at the pad where they begin, which a track must have joined to the antenna`;
  return {
    kind: "antenna",
    ...job,
    antenna,
    ...(omit && { omit }),
    ...(ref && libId && { part: { ref, libId } }),
    solved: { request, copper: copperHash(model) },
    feed: model.feed,
    sweep: request.sweep,
    status: strange ? "warning" : antennaStatus(read.band.s11),
    ...read,
    zin,
    ...answer,
    coarse: fine && s11Of(coarse.result),
    farfield,
    arm: arm?.changed ? { length: arm.length, changed: arm.changed } : null,
    meshes: [meshRecord(model, coarse), ...(fine ? [meshRecord(finer(model), fine)] : [])],
    keepout: model.keepout,
    findings: [
      ...(strange ? [strangeFinding(strange)] : []),
      ...findings(read, { ...model, isOpen, lowest: { f: response.f[i]!, s11: level(response.s11[i]!) } }),
      ...(strange ? [] : nextStep(read, model, matchTime)),
    ],
    notes: [...notesOf(model), ...notes],
    left: model.left,
    leftOut: model.leftOut,
    stack: stackUsed(model, model.assumed),
    stats: { seconds: secondsSince(began), peakGb: gigabytes(Math.max(coarse.peak, fine?.peak ?? 0)), emerge },
    ...(await board.stamp()),
    at: Date.now(),
  };
}

const strangeFinding = (strange: string): EmFinding => ({
  severity: "warning",
  text: `${strange}: trust no figure here. See what was modeled, and whether all of the antenna's copper is drawn and joined.`,
  call: "em_plan",
});

/** The analysis of an antenna as the board holds it. */
export function asFitted(result: AntennaResult, fitted: Fitted): AntennaResult {
  if ("matched" in fitted) {
    if (fitted.matched) return withMatch(result, fitted.matched);
    const findings = result.findings.map((finding) => (finding.call === "em_match" ? BEST_FITTED : finding));
    return fitted.isBest ? { ...result, findings } : result;
  }
  const { uncounted } = fitted;
  return uncounted.length > 0 ? withoutMatch(result, uncounted) : { ...result, uncounted };
}

const nextMatch = (how: string): EmFinding => ({
  severity: "info",
  text: `Next: find the parts for these places that bring the antenna most power (${how}).`,
  call: "em_match",
});

const BEST_FITTED: EmFinding = {
  severity: "info",
  text: "The match found no parts for these places that bring worthwhile more power. What is still missing is up to the antenna itself: its shape, its ground and the free space round it.",
};

/** An arm that resonates far off the band comes before its match. */
function tuningOf({ findings, resonance, band }: AntennaResult): EmFinding | undefined {
  const next = findings.find(({ call }) => call?.startsWith("em_tune"));
  return next && isFarOff(resonance, band) ? next : undefined;
}

/** By more than a real board differs from its model. */
function isFarOff({ f, edge }: AntennaResult["resonance"], band: AntennaResult["band"]): boolean {
  const centre = centreOf(band);
  return edge || Math.abs(f - centre) > BOARD_SPREAD * centre;
}

function withMatch(result: AntennaResult, matched: MatchedAntenna): AntennaResult {
  const { s11, parts, at, reference } = matched;
  const status = antennaStatus(s11);
  const text = `With its match: S11 at worst ${dB(s11)} in ${result.band.name}, with ${parts.join(", ")} as the board holds them, seen from ${at} (50 Ω ${reference.why}). All other figures are the antenna's alone.`;
  return {
    ...result,
    status,
    matched,
    findings: [
      { severity: status === "ok" ? "info" : "warning", text },
      ...ofAntennaAlone(result),
      ...(status === "ok" ? [] : [tuningOf(result) ?? (matched.isBest ? BEST_FITTED : nextMatch("within seconds"))]),
    ],
  };
}

/** It judges nothing that the board has, so it can't fail. */
function withoutMatch(result: AntennaResult, uncounted: string[]): AntennaResult {
  const text = `The board has ${uncounted.join(", ")} before the antenna, which no figure here counts: all are of the antenna alone, fed at ${result.feed}, and don't say how it does on the board.`;
  return {
    ...result,
    status: result.status === "warning" ? "note" : result.status,
    uncounted,
    findings: [
      { severity: "warning", text },
      ...ofAntennaAlone(result),
      tuningOf(result) ??
        nextMatch(
          "which also judges those that it has; it may solve the antenna once more, at their pad, which a track must have joined to it",
        ),
    ],
  };
}

const ofAntennaAlone = ({ findings }: AntennaResult): EmFinding[] =>
  findings.flatMap((finding) =>
    finding.unmatched ? [] : finding.band ? { ...finding, severity: "info" as const } : finding,
  );

/** What the analysis would model, drawn, and about what it would cost. */
export async function antennaPlan(
  board: SavedBoard,
  request: AntennaRequest,
  options: PlanOptions,
): Promise<AntennaPlan> {
  const { model, overlay, keepout, open, drawing } = await board.ask("antennaDrawn", request, options.env !== null);
  const { box, arm, layers } = model;
  const [port] = model.ports;
  const { shapes, vertices, vias, area } = model.stats;
  const under = layers.find(({ z }) => Math.abs(z - port.bottom) < 1e-6);
  return {
    kind: "antenna",
    antenna: nameOf(model.antenna),
    feed: model.feed,
    region: model.region,
    footprint: model.footprint.map((point) => emToBoard(model, point)),
    extent: boardExtent(model),
    port: { at: emToBoard(model, port.at), width: port.width, to: under?.name ?? `z ${port.bottom} mm` },
    layers: layers.map(({ name }) => name),
    stack: model.plies.map((ply) => `${thicknessOf(ply)} mm εr ${ply.er} tanδ ${ply.tand}`).join(", "),
    box: {
      size: [rounded(box.x2 - box.x1, 1), rounded(box.y2 - box.y1, 1), rounded(box.z2 - box.z1, 1)],
      clearance: rounded(box.clearance, 1),
    },
    copper: { shapes, vertices, vias, area },
    keepout: model.keepout,
    arm: arm && { length: arm.length, end: emToBoard(model, arm.tip), reach: arm.reach, along: armAlong(arm) },
    estimate: await estimate(runnable(model), options),
    limitGb: gigabytes(options.limitBytes),
    notes: [...notesOf(model), ...(open ? [open] : []), ...wantedGround(model, drawing)],
    left: model.left,
    install: options.install,
    overlay,
    addKeepout: keepout,
  };
}

/** A shape from a library fits one board, and half of an antenna is its ground. */
function wantedGround({ antenna, arm, footprint, plies, feed }: AntennaModel, drawing: string): string[] {
  if (!("footprint" in antenna) || arm) return [];
  const { x1, y1, x2, y2 } = boxOf(footprint);
  const board = `${rounded(x2 - x1, 1)} × ${rounded(y2 - y1, 1)} mm, with ${rounded(plies[0]!.top - plies.at(-1)!.bottom, 2)} mm of dielectric`;
  return [
    `${antenna.footprint}'s shape was drawn for its maker's board${drawing && ` (${drawing})`}: it wants the ground to end where that drawing ends it, no copper beyond on any layer within ${DETUNES} mm of its own, and a ground and a thickness like those there. This board is ${board}; another size can move the resonance by over 10%, so keep places for a matching network (shunt, series, shunt) at ${feed}`,
  ];
}

async function estimate(model: RunnableAntenna, options: PlanOptions): Promise<AntennaPlan["estimate"]> {
  const coarse = await meshSize(model, options);
  if (!coarse) return null;
  const fine = (await meshSize(finer(model), options)) || Math.round(coarse * FINE_RATIO);
  const most = maxTetsFor(options.limitBytes, ANTENNA_GB);
  const seconds = Math.round(antennaSeconds(model, coarse) + (fine > most ? 0 : antennaSeconds(model, fine)));
  return { tets: [coarse, fine], gb: rounded(antennaGb(Math.min(fine, most)), 2), seconds };
}

/** Where it is more than a few ohms, the person should know how far it can be told from the antenna. */
function portNotes({ ports: [port], feed }: Pick<AntennaModel, "ports" | "feed">, f: number): string[] {
  const henries = antennaPort(port);
  const ohms = Math.round(2 * Math.PI * f * henries);
  if (ohms < 5) return [];
  return [
    `The port rises to ${feed} from the ground below. The ${rounded(henries * 1e9, 1)} nH (${ohms} Ω) that this adds are no part of the antenna, and are taken off, to about a third`,
  ];
}

function farFieldOf({ farfield }: SweepResult): FarField | null {
  if (!farfield) return null;
  const { f, peak, planes, lossy, efficiency, grid } = farfield;
  const { gain, realized, directivity, theta, phi } = peak;
  return {
    f,
    peak: { gain, realized, directivity, theta, phi },
    cuts: planes,
    lossy,
    efficiency,
    ...(grid && { grid }),
  };
}

/** What to do about a band that is missed. */
function nextStep(
  { band, resonance }: Pick<AntennaResult, "band" | "resonance">,
  { arm, feed }: Pick<EmAntennaModel, "arm" | "feed">,
  matchTime: string,
): EmFinding[] {
  if (band.s11 <= -10) return [];
  const { f, s11, edge, reactive } = resonance;
  const isSure = isFarOff(resonance, band);
  const share = percent(BOARD_SPREAD);
  const what = reactive ? "best match" : "resonance";
  const misses = "so expect the board to miss the band too";
  const trust =
    reactive && !edge && s11 > -10
      ? `The sweep holds no resonance, ${misses}`
      : isSure
        ? `The ${what} is further off than the ${share} by which a real board differs, ${misses}`
        : `The ${what} is off by less than the ${share} by which a real board differs, so the board may be better or worse`;
  const isTuned = !edge && f >= band.start && f <= band.stop;
  const matching = `judge the parts at the matching network's places, which tells what to fit and the S11 that it gives (${matchTime})`;
  const isArmOff = arm !== null && (edge || !reactive) && !isTuned;
  const cure = isArmOff
    ? "tune the arm's length, then judge a matching network"
    : !arm
      ? `the footprint's shape stays as it is; ${matching}`
      : reactive
        ? matching
        : `the arm's length is right; ${matching}`;
  return [
    {
      severity: "info",
      unmatched: true,
      text: `Next: ${cure}. ${trust}: keep places for the network's three parts at ${feed}, and settle their values by a measurement of the first board.`,
      call: isArmOff ? "em_tune, then em_match" : "em_match",
    },
  ];
}

function findings(
  {
    band,
    resonance,
    bandwidth,
    convergence,
    zinResonance: { r, x },
  }: Pick<AntennaResult, "band" | "resonance" | "bandwidth" | "convergence" | "zinResonance">,
  {
    arm,
    antenna,
    isOpen,
    lowest,
  }: Pick<EmAntennaModel, "arm" | "antenna"> & { isOpen: boolean; lowest: { f: number; s11: number } },
): EmFinding[] {
  const found: EmFinding[] = [];
  const add = (severity: EmFinding["severity"], text: string, more: Partial<EmFinding> = {}) =>
    found.push({ severity, text, ...more });
  const unmatched = { unmatched: true } as const;
  const [f, centre] = [resonance.f, centreOf(band)];
  found.push({
    severity: band.s11 > -10 ? "warning" : "info",
    text: `${band.name}: S11 at worst ${dB(band.s11)} (${dB(band.mismatch, 2)} lost to mismatch).`,
    band: band.name,
  });
  const [side, is, change] =
    f < centre ? ["below", "long", "a shorter arm raises it"] : ["above", "short", "a longer arm lowers it"];
  if (resonance.edge) {
    const end = `at the sweep's ${f < centre ? "start" : "end"} (${mhz(f)})`;
    const text = isOpen
      ? `The resonance lies ${end} or ${side}: the antenna is electrically ${is}; ${change}. A wider sweep shows it.`
      : `S11 is lowest ${end}: the resonance may lie beyond it; widen the sweep.`;
    add("warning", text, unmatched);
  } else if (resonance.reactive) {
    const kind = x > 0 ? "inductive" : "capacitive";
    add(
      "info",
      `S11 is lowest at ${mhz(f)}, which is no resonance: the antenna is ${kind} there, by ${Math.abs(x)} Ω.`,
      unmatched,
    );
  } else if (f < band.start || f > band.stop) {
    const made = "its shape was drawn for its maker's own board, and another ground or thickness moves it";
    const why = arm ? `; ${change}` : "footprint" in antenna ? `; ${made}` : "";
    add(
      "info",
      `The resonance (${mhz(f)}) is ${mhz(Math.abs(f - centre))} ${side} the band's center (${mhz(centre)}): the antenna is electrically ${is}${why}.`,
      unmatched,
    );
  }
  if (!bandwidth) {
    const best = `at best ${dB(rounded(lowest.s11, 2))}, at ${mhz(lowest.f)}`;
    // The resonance is where the reactance is zero, which need not be where the match is best.
    const there =
      resonance.reactive || resonance.edge ? "" : `; ${dB(resonance.s11)} at the resonance, which has ${r} Ω`;
    add("warning", `S11 does not reach −10 dB anywhere in the sweep (${best}${there}).`, unmatched);
  } else if (bandwidth.open) add("info", "The −10 dB band runs past the sweep: its width is at least what is shown.");
  if (convergence && !convergence.converged) add("warning", apartText(convergence));
  return found;
}
