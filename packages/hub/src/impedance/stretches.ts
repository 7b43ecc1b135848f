// How a line's sections are judged. Along an arc, or beside a pour's ragged edge, the gaps change with every step, and
// a line falls into hundreds of slivers. Judged one by one they would tell one void a hundred times, and each would be
// too short for its impedance to count. So neighbours with the same fault are judged as one stretch.

import { isByPads } from "@gavrovesk/protocol/layout/status";
import { round2, round3 } from "@gavrovesk/protocol/rounding";
import type { ControlledLine, LineReport, SectionReport } from "@gavrovesk/protocol/wire/impedance";
import { runsBy } from "./runs.js";

type Target = Pick<ControlledLine, "target" | "least">;

/** In mm. A shorter stretch is a small discontinuity whatever its impedance, and gets a note at most. */
export const LEAST = 1;

export const isLong = (
  { length }: Pick<SectionReport, "length">,
  { least = LEAST }: Pick<ControlledLine, "least"> = {},
): boolean => length >= least;

/** The line as it was designed: not by a pad, and a pair at its gap. */
export const isRunning = ({ kind }: SectionReport): boolean => kind === "line" || kind === "coupled";

/** Whether an impedance is further from the target than so many times its tolerance. */
export const misses = (z: number, { target }: Target, times = 1) =>
  target !== null && Math.abs(z - target.ohms) > times * target.tolerance * target.ohms;

/** The sections, with one in place of each stretch. */
export const stretchesOf = <Section extends SectionReport>(line: Target, sections: readonly Section[]): Section[] =>
  runsBy(sections, (section) => faultOf(line, section)).map((run) => (run.length > 1 ? asOne(run) : run[0]!));

/** The impedances of a line, of its stretches. Short ones count only on a line that has no others. */
export function rangeOf(line: Target, stretches: readonly SectionReport[]): LineReport["z"] {
  const counting = stretches.filter((section) => isRunning(section) && section.z !== null);
  const long = counting.filter((section) => isLong(section, line));
  const values = (long.length > 0 ? long : counting).map(({ z }) => z!);
  return values.length > 0 ? [Math.min(...values), Math.max(...values)] : null;
}

/** Null for a section that stands alone. */
function faultOf(line: Target, section: SectionReport): string | null {
  const { layer, refs, kind, structure, z, problem } = section;
  if (problem !== null) return `reference ${layer} ${refs} ${isByPads(problem)}`;
  if (z === null) return `unsolved ${layer} ${kind} ${structure}`;
  if (isLong(section, line) || !misses(z, line)) return null;
  return `${z > line.target!.ohms ? "high" : "low"} ${layer} ${kind}`;
}

function asOne<Section extends SectionReport>(run: readonly Section[]): Section {
  const length = run.reduce((sum, section) => sum + section.length, 0);
  const mean = (key: "z" | "s", round: (value: number) => number) =>
    length === 0 || run.some((section) => section[key] === null)
      ? run[0]![key]
      : round(run.reduce((sum, section) => sum + section[key]! * section.length, 0) / length);
  return { ...run[0]!, to: run.at(-1)!.to, length: round3(length), z: mean("z", round2), s: mean("s", round3) };
}
