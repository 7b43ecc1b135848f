// The lossless L, π and T networks that match a load exactly. A π or T is two L-sections that meet at a virtual
// resistance. A load that can't be matched is an answer with a reason, not an error.

import type { MatchElement } from "@gavrovesk/protocol/matching";
import { Z0, zToGamma } from "./chain.js";
import { abs, type Complex, complex } from "./complex.js";

/** Below this share of its scale, a number is what rounding left of 0. */
const NEGLIGIBLE = 1e-9;

type Topology = MatchElement["topology"];

/** Steps count from the load outward. `v` is a series reactance, or a shunt susceptance. */
export interface SectionStep {
  type: Topology;
  v: number;
}

export interface MatchSolution {
  elements: MatchElement[];
  /** The loaded Q. */
  q: number;
  form: `${Topology} at load` | "π" | "T";
}

export type NetworkSolutions<More = unknown> =
  { ok: false; reason: string } | ({ ok: true; solutions: MatchSolution[] } & More);

type TwoSections = NetworkSolutions<{ q: number; qMin: number; rVirtual: number }>;

export function lNetworks(load: Complex, f: number, z0 = Z0): NetworkSolutions {
  const reason = checkLoad(load, f, z0);
  if (reason) return { ok: false, reason };
  const solutions = (["shunt", "series"] as const).flatMap((first) =>
    section(load, z0, first).map(
      ({ steps, q }): MatchSolution => ({ elements: toNetwork(steps, f, z0), q, form: `${first} at load` }),
    ),
  );
  return solutions.length > 0 ? { ok: true, solutions } : { ok: false, reason: "no L-section solution for this load" };
}

/** Shunt, series, shunt. Without a Q, the least that works: there it is in effect an L-section. */
export const piNetworks = (load: Complex, f: number, z0 = Z0, q?: number): TwoSections =>
  twoSections("π", load, f, z0, q);

/** Series, shunt, series: the π's dual. */
export const tNetworks = (load: Complex, f: number, z0 = Z0, q?: number): TwoSections =>
  twoSections("T", load, f, z0, q);

/** Why a load can't or need not be matched. */
export function checkLoad(load: Complex, f: number, z0 = Z0): string | undefined {
  if (!(Number.isFinite(f) && f > 0)) return "frequency must be positive";
  if (!(Number.isFinite(z0) && z0 > 0)) return "source impedance must be positive";
  if (!Number.isFinite(load.re) || !Number.isFinite(load.im)) return "load impedance is not finite";
  if (load.re <= 0) return "load has no positive real part; a lossless network cannot deliver power to it";
  if (load.re < 1e-4 * abs(load)) {
    return `load is nearly purely reactive (R = ${load.re.toExponential(2)} Ω); the Q needed is impractical`;
  }
  return abs(zToGamma(load, z0)) < 1e-6 ? "load already matches the source" : undefined;
}

/** The L-sections, none to two, that turn the load into the resistance `rt` with the `first` element at the load. */
export function section(load: Complex, rt: number, first: Topology): { steps: SectionStep[]; q: number }[] {
  // A shunt at the load is the same problem in admittances.
  const square = load.re ** 2 + load.im ** 2;
  const [real, imaginary, wanted] =
    first === "series" ? [load.re, load.im, rt] : [load.re / square, -load.im / square, 1 / rt];
  const d = real * wanted - real * real;
  // At the least Q one section has nothing to do, and rounding leaves its d on either side of 0.
  const roots = Math.abs(d) < NEGLIGIBLE * real * wanted ? [0] : d > 0 ? [Math.sqrt(d), -Math.sqrt(d)] : [];
  return roots.map((root) => ({
    steps: [
      { type: first, v: root - imaginary },
      { type: first === "series" ? "shunt" : "series", v: root / (real * wanted) },
    ],
    q: Math.abs(root) / real,
  }));
}

/** Steps from the load as elements from the source. */
export function toNetwork(steps: readonly SectionStep[], f: number, z0 = Z0): MatchElement[] {
  const merged: SectionStep[] = [];
  for (const { type, v } of steps) {
    if (merged[0]?.type === type) merged[0].v += v;
    else merged.unshift({ type, v });
  }
  const omega = 2 * Math.PI * f;
  return merged
    .filter(({ type, v }) => Math.abs(v) >= (type === "series" ? NEGLIGIBLE * z0 : NEGLIGIBLE / z0))
    .map(({ type, v }) => ({
      kind: (type === "series") === v > 0 ? "L" : "C",
      topology: type,
      value: v > 0 ? v / omega : -1 / (omega * v),
    }));
}

export const rParallel = ({ re, im }: Complex): number => (re * re + im * im) / re;

function twoSections(form: "π" | "T", load: Complex, f: number, z0: number, asked?: number): TwoSections {
  const reason = checkLoad(load, f, z0);
  if (reason) return { ok: false, reason };
  const r = form === "π" ? rParallel(load) : load.re;
  const [low, high] = [Math.min(r, z0), Math.max(r, z0)];
  const qMin = Math.sqrt(high / low - 1);
  const q = asked ?? qMin;
  if (q < qMin * (1 - NEGLIGIBLE)) {
    return { ok: false, reason: `Q ${q.toFixed(3)} is below the minimum ${qMin.toFixed(3)} for this load` };
  }
  const rVirtual = form === "π" ? high / (1 + q * q) : low * (1 + q * q);
  const atSource = section(complex(rVirtual), z0, form === "π" ? "series" : "shunt");
  const solutions = section(load, rVirtual, form === "π" ? "shunt" : "series").flatMap((near) =>
    atSource.map((far) => ({
      elements: toNetwork([...near.steps, ...far.steps], f, z0),
      q: Math.max(near.q, far.q),
      form,
    })),
  );
  if (solutions.length === 0) return { ok: false, reason: `no ${form} solution for this load` };
  return { ok: true, solutions, q, qMin, rVirtual };
}
