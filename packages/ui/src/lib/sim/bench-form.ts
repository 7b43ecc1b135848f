// A bench as the texts of a form, kept as they were typed, and the way back to a bench's fields.

import {
  type AnalysisKind,
  type BenchAnalysis,
  type BenchCheck,
  type BenchElement,
  type BenchFields,
  type BenchMeasure,
  type FrequencySweep,
  measureFields,
} from "@gavrovesk/protocol/sim/document";
import { probeOf } from "../probe.js";

export interface BenchInputs extends Omit<BenchFields, "scope" | "analysis" | "sweep" | "options"> {
  analysis: AnalysisInputs;
  sweep: { target: string; values: string; trial?: boolean } | null;
  scopeSheets: string;
  scopeParts: string[];
  options: { temp: string; reltol: string; timeout: string; rshunt?: boolean; saveAll?: boolean; dnp?: boolean };
}

export type AnalysisText = "source" | "start" | "stop" | "step" | "points" | "maxStep" | "output" | "reference";

/** The fields of all kinds at once. */
export interface AnalysisInputs extends Record<AnalysisText, string> {
  kind: AnalysisKind;
  sweep: FrequencySweep["sweep"];
  uic?: boolean;
}

export const ANALYSIS_KINDS = [
  { value: "op", label: "Operating point" },
  { value: "dc", label: "DC sweep" },
  { value: "ac", label: "AC" },
  { value: "tran", label: "Transient" },
  { value: "noise", label: "Noise" },
] as const;

export const SWEEP_KINDS = [
  { value: "dec", label: "Decade" },
  { value: "oct", label: "Octave" },
  { value: "lin", label: "Linear" },
] as const;

export const emptyAnalysis = (kind: AnalysisKind): AnalysisInputs => ({
  kind,
  sweep: "dec",
  source: "",
  start: "",
  stop: "",
  step: "",
  points: "",
  maxStep: "",
  output: "",
  reference: "",
});

export const defaultAnalysis = (kind: AnalysisKind): AnalysisInputs => ({
  ...emptyAnalysis(kind),
  ...((kind === "ac" || kind === "noise") && { points: "10", start: "10", stop: "1Meg" }),
  ...(kind === "tran" && { step: "1u", stop: "1m" }),
});

/** Of what an analysis steps through. A DC sweep may drive a current source. */
export function sweepUnit({ kind, source }: AnalysisInputs): string {
  if (kind === "dc") return /^\s*I/i.test(source) ? "A" : "V";
  return kind === "tran" ? "s" : "Hz";
}

/** What the form has no control for, such as an element's note, comes along, so that it outlives a save. */
export function benchToFields(bench: BenchFields): BenchInputs {
  const { name, ground, elements, overrides, exclude, probes, measures, checks, notes, ...rest } =
    structuredClone(bench);
  const { analysis, sweep, scope, options } = rest;
  return {
    ...{ name, ground, elements, overrides, exclude, probes, measures, checks, notes },
    analysis: {
      ...emptyAnalysis(analysis.kind),
      ...analysis,
      points: "points" in analysis ? `${analysis.points}` : "",
    },
    sweep: sweep && { ...sweep, values: sweep.values.join(", ") },
    scopeSheets: scope.sheets.join(", "),
    scopeParts: scope.parts,
    options: { temp: "", reltol: "", ...options, timeout: `${options.timeout ?? ""}` },
  };
}

/** Trimmed, and without what is empty and optional. It does not check the form: `validateBenchFields` does. */
export function fieldsToBench(form: BenchInputs): BenchFields {
  const { temp, rshunt, reltol, timeout, saveAll, dnp } = form.options;
  return {
    name: form.name.trim(),
    // Only commas part sheets, since a sheet's name may hold blanks.
    scope: { sheets: form.scopeSheets.split(",").flatMap((sheet) => sheet.trim() || []), parts: form.scopeParts },
    ground: form.ground.trim(),
    elements: form.elements.map(elementPatch),
    overrides: form.overrides.map(({ ref, value }) => ({ ref: ref.trim(), value: value.trim() })),
    exclude: form.exclude,
    analysis: analysisPatch(form.analysis),
    probes: form.probes,
    measures: form.measures.map(measurePatch),
    checks: form.checks.map(checkPatch),
    sweep: form.sweep && { ...form.sweep, target: form.sweep.target.trim(), values: splitList(form.sweep.values) },
    options: dropEmpty({ temp, rshunt, reltol, timeout: timeout.trim() ? Number(timeout) : undefined, saveAll, dnp }),
    notes: form.notes,
  };
}

export function analysisPatch(form: AnalysisInputs): BenchAnalysis {
  const { kind, sweep, maxStep, reference, uic } = form;
  const [source, start, stop, step] = [form.source.trim(), form.start.trim(), form.stop.trim(), form.step.trim()];
  const frequencies = { sweep, points: Number(form.points), start, stop };
  switch (kind) {
    case "op":
      return { kind };
    case "dc":
      return { kind, source, start, stop, step };
    case "ac":
      return { kind, ...frequencies };
    case "tran":
      return { kind, step, stop, ...dropEmpty({ start, maxStep, uic }) };
    case "noise":
      return { kind, output: form.output.trim(), ...dropEmpty({ reference }), source, ...frequencies };
  }
}

const elementPatch = ({ id, kind, pos, neg, value, note }: BenchElement): BenchElement => ({
  id: id.trim(),
  kind,
  pos: pos.trim(),
  neg: neg.trim(),
  value: value.trim(),
  ...dropEmpty({ note }),
});

const measurePatch = (measure: BenchMeasure): BenchMeasure => ({
  id: measure.id.trim(),
  of: probeOf(measure.of.trim()),
  fn: measure.fn,
  ...dropEmpty(Object.fromEntries(measureFields(measure.fn).map((field) => [field, measure[field]]))),
});

const checkPatch = ({ id, measure, min, max, requirement, need, note }: BenchCheck): BenchCheck => ({
  id: id.trim(),
  measure: measure.trim(),
  ...dropEmpty({ min, max, requirement, need, note }),
});

/** Blanks part numbers as commas do, but not the words of a source: "dc 0 ac 1, pulse(0, 5 1u)" are two values. */
export const splitList = (text: string): string[] =>
  text.split(/,(?![^()]*\))/).flatMap((piece) => {
    const words = piece.split(/\s+/).filter(Boolean);
    return words.some((word) => /^[a-z]/i.test(word)) ? piece.trim() : words;
  });

/** With its texts trimmed, and without those that are then empty. */
function dropEmpty<Fields extends object>(fields: Fields): Partial<Fields> {
  const trimmed = Object.entries(fields).map(([key, value]) => [key, typeof value === "string" ? value.trim() : value]);
  return Object.fromEntries(trimmed.filter(([, value]) => value !== undefined && value !== ""));
}
