// The second half of the board's check: the traced sections are solved, and held against their lines' targets. One
// solve is asked for at a time, so that a person's own calculation waits for one at most.

import type { ImpedanceInput } from "@gavrovesk/protocol/impedance";
import { sum } from "@gavrovesk/protocol/lists";
import { round2 } from "@gavrovesk/protocol/rounding";
import { type CalcLayer, calcLayers, ER_FALLBACK } from "@gavrovesk/protocol/stackup";
import { allOf } from "@gavrovesk/protocol/text";
import type { ImpedanceFinding, ImpedanceReport, LineReport, SectionReport } from "@gavrovesk/protocol/wire/impedance";
import { fabStackup, filledIn, presetOf } from "../fab/matching.js";
import { type Fab, impedanceFab } from "../fab/registry.js";
import { templatesOf } from "../fab/stackups.js";
import { sha256 } from "../files.js";
import { type BareSide, type LineFinding, lineFindings, openText } from "./findings.js";
import { verdictOf } from "./reflection.js";
import { type Solution, type Solve, solveSection } from "./solve.js";
import { misses, rangeOf, stretchesOf } from "./stretches.js";
import type { TracedBoard, TracedLine } from "./trace.js";

/** By the request's text; null for a solve that failed. Checks that run at the same time share what is under way. */
export type SolveCache = Map<string, Promise<Solution | null>>;

export async function impedanceCheck(
  traced: TracedBoard,
  solver: (input: ImpedanceInput) => Promise<Solution>,
  fab: Fab,
  cache: SolveCache = new Map(),
  lineDone = () => {},
): Promise<ImpedanceReport> {
  const layers = calcLayers(traced.stackup);
  const preset = presetOf(traced.stackup, templatesOf(fab));
  const common = layers && { stackup: { layers }, fab: impedanceFab(fab)! };
  // Most of a request, and the same in all of them.
  const commonKey = sha256(JSON.stringify(common ?? null));
  let solves = 0;
  const solve: Solve = async (line) => {
    if (!common) return null;
    const key = commonKey + JSON.stringify(line);
    if (!cache.has(key)) {
      solves++;
      // A section that the calculator refuses is reported as not solved.
      cache.set(
        key,
        solver({ ...line, ...common }).catch(() => null),
      );
    }
    return cache.get(key)!;
  };

  const { impedance: range } = fab.capabilities;
  const { copper } = traced.stackup;
  const notes = [
    ...(range && (copper < range.min || copper > range.max)
      ? [`${fab.call} controls impedance on ${range.min}–${range.max} layers only.`]
      : []),
    ...(preset?.notes.map((note) => `Stackup ${preset.name}: ${note}; Z is solved with the board's values.`) ?? []),
  ];
  const findings = notes.map((text): ImpedanceFinding => ({ severity: "info", line: "board", text, at: null }));
  const write = `pcb_edit stackup {count: ${copper}}`;
  const guess = layers && guessIn(traced.stackup, layers);
  if (guess && traced.lines.some(({ report }) => report.line.target)) {
    const text = `No line can pass on this stackup: ${guess.why}. Give the board that of its fab${guess.or}.`;
    findings.push({ severity: "warning", line: "board", text, at: null, call: write });
  }
  const lines: LineReport[] = [];
  const unsolved: ImpedanceFinding[] = [];
  for (const line of traced.lines) {
    const report = await solved(line, solve);
    const own = lineFindings({ ...line, report }, await bareSides(report, solve));
    // That there is nothing to solve with is the board's fault, and told of it.
    const isOfBoard = ({ isUnsolved }: LineFinding) => !layers && isUnsolved;
    const status = statusOf(
      report,
      own.filter((one) => !isOfBoard(one)),
    );
    // What was figured on a guess, or of a part of the line, is no proof.
    const doubt = report.open ? openText(report.open) : report.z !== null && guess?.why;
    const why = own.some(isOfBoard) && status === "measured" ? NO_STACKUP : status === "ok" && doubt;
    lines.push(why ? { ...report, status: "measured", verdict: { holds: null, why } } : { ...report, status });
    for (const one of own) {
      const { isUnsolved, ...finding } = one;
      (isOfBoard(one) ? unsolved : findings).push(finding);
    }
    lineDone();
  }
  // All that could not be solved says the same. A board without such lines needs none.
  if (!layers)
    findings.unshift(
      unsolved.some(({ severity }) => severity === "error")
        ? { ...NONE_NEEDED, severity: "error", fault: "unsolved", call: write }
        : NONE_NEEDED,
    );

  const stackup = preset ? `${preset.name}${preset.exact ? "" : " (εr differs)"}` : layers ? "the board’s own" : "none";
  const mask = fab.solderMask && !fab.solderMask.typical ? fab.call : null;
  const coat = mask ? `${mask}’s solder mask` : "a typical LPI mask";
  const method = `tline 2D field solver, quasi-static, ${coat} on outer layers`;
  return { lines, findings, stackup, method, mask, solves };
}

/** What of the stackup nobody has chosen, and what else would settle it. */
function guessIn(stackup: TracedBoard["stackup"], layers: readonly CalcLayer[]): { why: string; or: string } | null {
  const lacking = layers.flatMap((layer) => ("erAssumed" in layer ? layer.name || "a dielectric" : []));
  if (lacking.length > 0) return { why: `it has no εr for ${allOf(lacking)}, and ${ER_FALLBACK} is taken`, or: "" };
  const summary = fabStackup(stackup);
  const why = summary && filledIn(summary);
  return why ? { why, or: ", or tick “Impedance controlled” in KiCad’s board setup if it is built so" } : null;
}

const NO_STACKUP = "the board has no stackup to calculate with";

const NONE_NEEDED: ImpedanceFinding = {
  severity: "info",
  line: "board",
  text: "The board has no stackup: sections are found, nothing is solved.",
  at: null,
};

async function solved({ report, ends }: TracedLine, solve: Solve): Promise<LineReport> {
  if (report.status === "unrouted") return report;
  const ohms = (z: number | null | undefined) => (z === null || z === undefined ? null : round2(z));

  const sections: SectionReport[] = [];
  for (const section of report.sections) {
    const found = await solveSection(section, solve);
    sections.push({ ...section, z: ohms(section.s === null ? found?.z0 : found?.zdiff) });
  }

  const launches: LineReport["launches"] = [];
  for (const { name, ref, width, ...pad } of ends) {
    const structure = pad.g === null ? "microstrip" : "cpwg";
    const found =
      ref && !report.line.pair
        ? await solveSection({ ...pad, structure, refs: [ref], w: width, s: null }, solve)
        : null;
    launches.push({ pad: name, z: ohms(found?.z0) });
  }

  const coupled = sections.find(({ kind, z }) => kind === "coupled" && z !== null);
  const delay = coupled && (await solveSection(coupled, solve))?.delay;
  const skew = report.skew && { mm: report.skew.mm, ps: delay ? round2(report.skew.mm * delay) : null };
  const z = rangeOf(report.line, stretchesOf(report.line, sections));
  const isTold = report.line.hertz === undefined && isWithin(report.line, z);
  const verdict = isTold ? undefined : verdictOf(report.line, sections);
  return {
    ...report,
    ...(verdict && { verdict }),
    skew,
    launches,
    sections,
    z,
    whole: wholeOf(report, sections),
  };
}

/** The sections that miss the target and would meet it with ground on both sides as near as it is on one. */
async function bareSides({ line, sections }: LineReport, solve: Solve): Promise<BareSide[]> {
  const found: BareSide[] = [];
  for (const section of line.pair ? [] : sections) {
    const { z, g, gMax } = section;
    if (z === null || g === null || gMax === undefined || !misses(z, line)) continue;
    const even = (await solveSection({ ...section, gMax: undefined }, solve))?.z0;
    if (even && !misses(even, line)) found.push({ section, g, even });
  }
  return found;
}

function wholeOf({ line }: LineReport, sections: readonly SectionReport[]): number | null {
  if (sections.some(({ kind }) => kind !== "launch")) return null;
  const solved = sections.filter(({ z, s }) => z !== null && (line.pair === null || s !== null));
  const length = sum(solved.map((section) => section.length));
  return length > 0 ? round2(sum(solved.map((section) => section.z! * section.length)) / length) : null;
}

const isWithin = (line: LineReport["line"], z: LineReport["z"]) =>
  line.target !== null && z !== null && !z.some((ohms) => misses(ohms, line));

function statusOf(
  { status, line, z, verdict }: LineReport,
  findings: readonly ImpedanceFinding[],
): LineReport["status"] {
  if (status === "unrouted") return status;
  const worst = (["error", "warning"] as const).find((level) => findings.some(({ severity }) => severity === level));
  return worst ?? (isWithin(line, z) || verdict?.holds ? "ok" : "measured");
}
