// A cross-section's values by either method: the closed form of its structure, or the field solver. Field solutions
// are cached, one cache in each thread, and handed out as they are: only read them.

import {
  isPair,
  isStripline,
  type LineEstimate,
  type LineStructure,
  type LineValues,
  type Ply,
  type SolverCounts,
} from "@gavrovesk/protocol/impedance";
import { cpwg, diffCpwg } from "./coplanar.js";
import { coupledMicrostrip, coupledStripline } from "./coupled.js";
import type { FdMode } from "./fd/assemble.js";
import { fdSection, type SectionOptions } from "./fd/section.js";
import { capacitance, type SolveOptions } from "./fd/solve.js";
import {
  ETA0,
  type LineSection,
  type Mode,
  type ModeValues,
  modes,
  pairOf,
  type SingleValues,
  seriesEr,
  single,
  thickness,
} from "./line.js";
import { maskReduction, microstrip } from "./microstrip.js";
import { averageSides, offsetFlags, stripline } from "./stripline.js";
import { info } from "./validity.js";

/** Node and browsers both have it; this package compiles with the types of neither. */
declare const performance: { now(): number };

export const CACHE_SIZE = 64;

export type FieldSolution = LineValues & SolverCounts;
export type FieldOptions = SectionOptions & SolveOptions;

/** The least recently used first. */
const cache = new Map<string, FieldSolution>();

/**
 * A hit hands back the very object that was stored, so its nodes, iterations and ms tell of the
 * solve that made it, not of this call. A solve that throws stores nothing, since the cache is
 * written only afterwards.
 */
export function fieldSolve(line: LineSection, options: FieldOptions = {}): FieldSolution {
  const id = key(line, options);
  const solution = cache.get(id) ?? solve(line, options);
  // A Map keeps an existing key in its old place when it is set again. Deleting first moves a
  // reused entry to the end, which is what makes the first key the least recently used.
  cache.delete(id);
  cache.set(id, solution);
  // A call adds at most one entry, so removing one is enough: the 65th pushes out the oldest.
  if (cache.size > CACHE_SIZE) cache.delete(cache.keys().next().value!);
  return solution;
}

/**
 * The flags are pushed onto the array that the closed form returned, so an entry of CLOSED_FORMS
 * has to build a new array for each call.
 */
export function closedForm(line: LineSection): LineEstimate {
  const [model, found] = CLOSED_FORMS[line.structure](line);
  const { flags } = found;
  if (isStripline(line.structure)) {
    if (line.g !== null) flags.push(info("coplanar-closed-form", "Coplanar ground not modeled"));
  } else if (line.mask && line.structure !== "microstrip") {
    // Of the forms that take an outer line, only the microstrip entry reads the mask; the others
    // give the values of bare copper.
    flags.push(info("mask-closed-form", "Solder mask not modeled"));
  }
  return { ...("z0" in found ? single(found.z0, found.eeff) : modes(found)), model, flags };
}

/** An outer line's dielectric as one slab. */
export const slab = ({ below }: LineSection): { h: number; er: number } => ({
  h: thickness(below),
  er: seriesEr(below),
});

/** A stripline pair off centre or between two dielectrics: each side as a centred pair with its mirror image. */
export function offsetPair({ w, s, t, below, above }: LineSection): ModeValues {
  const [h1, h2, er1, er2] = [thickness(below), thickness(above!), seriesEr(below), seriesEr(above!)];
  // Planes 2·h1 + t apart leave h1 on both sides of the copper: 0.2 mm under a 0.035 mm strip
  // makes 0.435 mm. Both sides are computed in air, because averageSides brings in the
  // permittivities.
  const lower = coupledStripline(w, s!, 2 * h1 + t, t, 1);
  const upper = coupledStripline(w, s!, 2 * h2 + t, t, 1);
  return pairOf(averageSides(lower.zOdd, er1, upper.zOdd, er2), averageSides(lower.zEven, er1, upper.zEven, er2), [
    ...lower.flags,
    ...upper.flags.filter(({ code }) => !lower.flags.some((flag) => flag.code === code)),
    ...offsetFlags(h1, h2, "is rated to 2"),
  ]);
}

/** Lengths count in nm: finer than any step of a synthesis near its target, so two trials never share an entry. */
export function key(
  { structure, w, s, g, t, below, above, fill, mask }: LineSection,
  options: FieldOptions = {},
): string {
  // Null becomes "-" and zero "0", so a missing gap and a gap of zero stay apart. Permittivities
  // go through the same rounding, which keeps six decimals.
  const q = (value: number | null) => (value === null ? "-" : Math.round(value * 1e6));
  const plies = (list: Ply[] | null) => list?.map((ply) => `${q(ply.thickness)}:${q(ply.er)}`).join(",") ?? "-";
  const coat = mask ? [mask.onCopper, mask.onLaminate, mask.er].map(q).join(":") : "-";
  // Options count by their JSON text. The same options in another property order only cost a
  // second solve, but one that JSON drops, such as a function, would not tell two keys apart.
  return [structure, q(w), q(s), q(g), q(t), plies(below), plies(above), q(fill), coat, JSON.stringify(options)].join(
    "|",
  );
}

function solve(line: LineSection, options: FieldOptions): FieldSolution {
  const start = performance.now();
  const section = fdSection(line, options);
  let nodes = 0;
  let iterations = 0;
  const inMode = (mode: FdMode): Mode => {
    // The capacitances are in units of ε0, which is why ETA0 alone turns them into ohms. With c =
    // 18 and cAir = 6, εeff is 3 and z is 376.73 / √108, about 36.3 Ω. Both modes of a pair share
    // one section, so the iterations add up while nodes keeps the latest count.
    const found = capacitance(section, mode, options);
    nodes = found.nodes;
    iterations += found.iterations;
    return { z: ETA0 / Math.sqrt(found.c * found.cAir), eeff: found.c / found.cAir };
  };
  const pair = isPair(line.structure);
  const first = inMode(pair ? "odd" : "single");
  // The odd mode is solved first and passed first, the order in which offsetPair calls pairOf too.
  const values = pair ? modes(pairOf(first, inMode("even"))) : single(first.z, first.eeff);
  return { ...values, nodes, iterations, ms: performance.now() - start };
}

/** Each answers its name and its values. */
const CLOSED_FORMS: Record<LineStructure, (line: LineSection) => [string, SingleValues | ModeValues]> = {
  microstrip({ w, t, below, mask }) {
    const h = thickness(below);
    const bare = microstrip(w, h, t, seriesEr(below));
    if (!mask) return ["Hammerstad–Jensen with thickness", bare];
    const { delta, flags } = maskReduction(w, h, (mask.onCopper + mask.onLaminate) / 2, mask.er);
    // The coat changes only the dielectric, so z0·√εeff, the impedance in air, has to stay the
    // same. With delta 0.04, 50 Ω at εeff 3.2 becomes 48 Ω at 3.47, and both give 89.4 Ω in air.
    const k = 1 - delta;
    return [
      "Hammerstad–Jensen with thickness, mask by Vesk’s fit",
      { z0: bare.z0 * k, eeff: bare.eeff / k ** 2, flags: [...bare.flags, ...flags] },
    ];
  },
  cpwg: ({ w, g, t, below }) => [
    "Ghione–Naldi CPWG with Gupta thickness (air side)",
    cpwg(w, g!, thickness(below), t, seriesEr(below)),
  ],
  // The name repeats the choice striplineCentred makes on t > 0; the two conditions have to change
  // together.
  stripline: ({ w, t, below, above }) => [
    t > 0 ? "Wheeler (1978) thick stripline, capacitance-averaged" : "Cohn exact stripline, capacitance-averaged",
    stripline(w, thickness(below), thickness(above!), t, seriesEr(below), seriesEr(above!)),
  ],
  "diff-microstrip": ({ w, s, t, below }) => [
    "Kirschning–Jansen coupled microstrip with Jansen thickness",
    coupledMicrostrip(w, s!, thickness(below), t, seriesEr(below)),
  ],
  "diff-cpwg": ({ w, s, g, t, below }) => [
    "Differential CPWG by conformal mapping (experimental)",
    diffCpwg(w, s!, g!, thickness(below), t, seriesEr(below)),
  ],
  "diff-stripline": (line) => ["Cohn coupled stripline with thickness corrections", offsetPair(line)],
};
