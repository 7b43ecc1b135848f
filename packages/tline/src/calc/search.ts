// Solves a line's width or gap for a target in as few field solves as can be: the closed form finds the start and
// aims the first step, and a gap that can't reach the target at any size is not searched at all.

import {
  type ImpedanceInput,
  type ImpedanceMethod,
  isPair,
  isStripline,
  type LineDimension,
  type LineFlag,
  type LineStructure,
  type LineValues,
  type SynthesisResult,
} from "@gavrovesk/protocol/impedance";
import type { TraceMinimum } from "../fab/template.js";
import { type LineSection, seriesEr, thickness } from "../line.js";
import { microstripWidthWheeler } from "../microstrip.js";
import { closedForm, fieldSolve } from "../models.js";
import { striplineWidthPozar } from "../stripline.js";
import { type ImpedanceOf, synthesise, withValue } from "../synthesis.js";
import { warn } from "../validity.js";

/** A search that ends further from its target, in Ω, has stopped short. */
export const SYNTH_TOL = 0.05;

/** Each structure without its coplanar ground, and how a sentence names that. */
const UNGROUNDED: Record<LineStructure, [LineStructure, string]> = {
  microstrip: ["microstrip", "the same track as microstrip"],
  cpwg: ["microstrip", "the same track as microstrip"],
  stripline: ["stripline", "the same stripline without coplanar ground"],
  "diff-microstrip": ["diff-microstrip", "the same pair as edge-coupled microstrip"],
  "diff-cpwg": ["diff-microstrip", "the same pair as edge-coupled microstrip"],
  "diff-stripline": ["diff-stripline", "the same pair without coplanar ground"],
};

/** Searches from the fab's minimum unless the request gives one; `whose` names the fab. */
export function solveDimension(
  line: LineSection,
  solve: NonNullable<ImpedanceInput["solve"]>,
  method: ImpedanceMethod,
  least: TraceMinimum,
  whose: string,
): SynthesisResult {
  const { for: key, target } = solve;
  if (!(target > 0)) throw new Error("The target impedance must be positive.");
  const range = searchRange(line, key, { min: solve.min ?? (key === "w" ? least.track : least.space), max: solve.max });
  const estimate: ImpedanceOf = (trial) => zOf(trial, closedForm(trial));
  const z: ImpedanceOf = method === "field" ? (trial) => zOf(trial, fieldSolve(trial)) : estimate;
  const beyond = beyondBound(line, key, target, range.max, z);
  if (beyond) return beyond;

  const limits = { ...range, minNote: solve.min === undefined ? `${whose} minimum` : undefined };
  const seed = startingValue(line, key, target);
  let found = synthesise(line, key, target, estimate, { ...limits, seed, tol: 1e-4, maxEvaluations: 80 });
  if (method === "field") found = synthesise(line, key, target, z, { ...limits, seed: found.value, slope: estimate });
  // A gap's bound took one solve more.
  return key === "w" ? found : { ...found, evaluations: found.evaluations + 1 };
}

export function searchFlags({ reason, z, target, evaluations }: SynthesisResult): LineFlag[] {
  if (reason !== null) return [warn("unreachable", reason)];
  const off = Math.abs(z - target);
  if (off <= SYNTH_TOL) return [];
  return [warn("synthesis-short", `Search stopped ${off.toFixed(2)} Ω from the target after ${evaluations} solves`)];
}

/** The impedance that a target is for. */
export const zOf = (line: Pick<LineSection, "structure">, values: LineValues): number =>
  (isPair(line.structure) ? values.zdiff : values.z0)!;

export function searchRange(
  line: LineSection,
  key: LineDimension,
  given: { min?: number | undefined; max?: number | undefined } = {},
): { min: number; max: number } {
  const h = height(line);
  const w = Number.isNaN(line.w) ? h : line.w;
  const widest = { w: (isStripline(line.structure) ? 10 : 20) * h, s: 10 * h + 4 * w, g: 5 * h + 2 * w };
  const { min = Math.max(0.01, 0.02 * h), max = widest[key] } = given;
  if (!(min > 0 && max > min)) throw new Error("The search range must be positive, min below max.");
  return { min, max };
}

export function startingValue(line: LineSection, key: LineDimension, target: number): number {
  const given = line[key];
  if (given !== null && given >= 0) return given;
  const h = thickness(line.below);
  if (key !== "w") return h;
  const z0 = isPair(line.structure) ? target / 2 : target;
  if (!line.above) return h * microstripWidthWheeler(z0, seriesEr(line.below));
  const w = height(line) * striplineWidthPozar(z0, seriesEr([...line.below, ...line.above]));
  return w > 0 ? w : h;
}

/** The answer for a target that no gap reaches: taking copper away only raises a line's impedance. */
export function beyondBound(
  line: LineSection,
  key: LineDimension,
  target: number,
  max: number,
  z: ImpedanceOf,
): SynthesisResult | undefined {
  if (key === "w") return undefined;
  const [ungrounded, same] = UNGROUNDED[line.structure];
  const bound =
    key === "s"
      ? 2 * z({ ...line, structure: isStripline(line.structure) ? "stripline" : "microstrip", s: null, g: null })
      : z({ ...line, structure: ungrounded, g: null });
  if (!(target >= bound)) return undefined;
  const stays = `Unreachable: ${isPair(line.structure) ? "Zdiff" : "Z0"} stays below ${bound.toFixed(2)} Ω`;
  const reason =
    key === "s"
      ? `${stays} (twice one track’s Z0 alone) at any gap; narrower tracks raise it`
      : `${stays} (${same}) at any coplanar gap`;
  return { for: key, target, value: max, z: z(withValue(line, key, max)), reachable: false, reason, evaluations: 2 };
}

/** From an outer line to its plane, or between an inner line's two. */
const height = ({ below, above, t }: LineSection) => thickness(below) + (above ? t + thickness(above) : 0);
