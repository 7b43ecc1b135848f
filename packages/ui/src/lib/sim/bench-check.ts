// What is wrong with a bench's form. Each step names its problems in the order of the form, and the first one counts.

import { measureFields } from "@gavrovesk/protocol/sim/document";
import { decimalComma, isSpiceValue, POINT_OR_BLANK } from "@gavrovesk/protocol/spice";
import { type AnalysisInputs, type BenchInputs, splitList } from "./bench-form.js";

/**
 * Checks a bench's form and yields each problem as a text ready to show. `validateBenchFields`
 * takes one value from `problems`, which runs through the sections with `yield*`, so the order of
 * the yields decides which message is seen, and no later section is started. `required` and
 * `optional` return a list of one message or none, which lets them be chained in the same way.
 */
type Problems = Generator<string>;

/**
 * The keys are also the letters that an element's id must start with.
 */
const ELEMENT_WORDS = {
  V: "a voltage source",
  I: "a current source",
  R: "a resistor",
  C: "a capacitor",
  L: "an inductor",
};

export function validateBenchFields(form: BenchInputs): string | null {
  // Destructuring takes one value and then closes the generator; a form without problems gives
  // null.
  const [first = null] = problems(form);
  return first;
}

function* problems(form: BenchInputs): Problems {
  if (blank(form.name)) yield "Name is empty";
  if (blank(form.ground)) yield "Ground is empty";
  yield* analysisProblems(form.analysis);
  yield* elementProblems(form);
  if (form.overrides.some(({ ref, value }) => blank(ref) || blank(value))) yield "Override: part or value is empty";
  yield* measureProblems(form);
  yield* checkProblems(form);
  if (form.sweep) {
    const values = splitList(form.sweep.values);
    if (blank(form.sweep.target)) yield "Sweep: target is empty";
    if (values.length === 0) yield "Sweep: values are empty";
    // Text in parentheses is cut out first, so that the comma in "pulse(0,5)" is not taken for a
    // decimal one.
    const unclear = decimalComma(form.sweep.values.replace(/\([^()]*\)/g, ""));
    if (unclear) yield `Sweep: “${unclear}”: ${POINT_OR_BLANK}`;
    const isSource = /^\s*[VI]/i.test(form.sweep.target);
    // For a source, a value with a blank or a parenthesis is a specification such as "dc 5" and is
    // not tested as a number. A bare "5" still is.
    for (const value of values) if (!isSource || !/[\s(]/.test(value)) yield* required("Sweep", value);
  }
  const { temp, reltol, timeout } = form.options;
  yield* optional("Temp", temp);
  yield* optional("Reltol", reltol);
  if (!blank(timeout) && !isCount(timeout, 600)) yield "Timeout: 1 to 600";
}

function* analysisProblems({ kind, start, stop, step, maxStep, source, output, points }: AnalysisInputs): Problems {
  if (kind === "op") return;
  // A transient run needs a step, and its start is optional, checked below as "From". The other
  // kinds need a start.
  yield* kind === "tran" ? required("Step", step) : required("Start", start);
  yield* required("Stop", stop);
  if (kind === "dc") yield* required("Step", step);
  if (kind === "tran") yield* [...optional("From", start), ...optional("Max step", maxStep)];
  if ((kind === "dc" || kind === "noise") && blank(source)) yield "Source is empty";
  if (kind === "noise" && blank(output)) yield "Output is empty";
  if ((kind === "ac" || kind === "noise") && !isCount(points, 10_000)) yield "Points: 1 to 10000";
}

function* elementProblems({ elements }: BenchInputs): Problems {
  const seen = new Set<string>();
  for (const { kind, pos, neg, value, ...element } of elements) {
    const id = element.id.trim();
    if (id === "") yield "Element: id is empty";
    // Case doesn't matter, so "r1" passes for a resistor, while "1" yields "Call it R1".
    if (!id.toUpperCase().startsWith(kind))
      yield `Call it ${kind}${id}: ${ELEMENT_WORDS[kind]}’s name starts with ${kind}`;
    // SPICE doesn't tell names apart by case, so "r1" and "R1" are duplicates.
    if (seen.has(id.toUpperCase())) yield `${id}: duplicate`;
    seen.add(id.toUpperCase());
    if (blank(pos) || blank(neg)) yield `${id}: net is empty`;
    if (blank(value)) yield `${id}: value is empty`;
    // A source's value is a specification, such as "dc 5 ac 1".
    if (kind !== "V" && kind !== "I") yield* required(id, value);
  }
}

function* measureProblems({ measures }: BenchInputs): Problems {
  const seen = new Set<string>();
  for (const measure of measures) {
    const { id } = measure;
    if (blank(id) || blank(measure.of)) yield "Measure: name or probe is empty";
    // Compared exactly, unlike element ids: case and blanks count, as they do where a check looks
    // up its measure.
    if (seen.has(id)) yield `${id}: duplicate`;
    seen.add(id);
    // Only the fields that the measure's function uses are checked, so leftovers in others don't
    // matter.
    for (const field of measureFields(measure.fn)) {
      // A band may be given in percent: "50%" is tested as "50".
      const text = field === "band" ? measure.band?.trim().replace(/%$/, "") : measure[field];
      if (field !== "edge") yield* optional(`${id} ${field}`, text);
      // Of these fields only `at` must be filled; the others may stay blank.
      if (field === "at" && blank(measure.at)) yield `${id}: at is empty`;
    }
  }
}

function* checkProblems({ checks, measures }: BenchInputs): Problems {
  for (const { id, measure, min, max } of checks) {
    if (blank(id) || blank(measure)) yield "Check: name or measure is empty";
    if (!measures.some((known) => known.id === measure)) yield `${id}: no measure ${measure}`;
    // Each limit may be blank by itself, but not both, as the next line sees to. `withUnit` closes
    // the gap in "15 mA", so that "15mA" is what gets tested.
    yield* [...optional(`${id} min`, withUnit(min)), ...optional(`${id} max`, withUnit(max))];
    if (blank(min) && blank(max)) yield `${id}: min or max`;
  }
}

/** A limit may have a blank before what a measure is in: "15 mA". */
const withUnit = (limit?: string) => limit?.replace(/(?<=[\d.])\s+(?=[TGkmuµμnp]?(?:V|A|s|Hz|dB)\s*$)/, "");

/**
 * A missing field counts as blank.
 */
const blank = (text = "") => text.trim() === "";
const required = (label: string, text: string) => (isSpiceValue(text.trim()) ? [] : [`${label}: not a number`]);
const optional = (label: string, text = "") => (blank(text) ? [] : required(label, text));
/**
 * Digits only, so "1.5", "-1" and "1e3" fail, while blanks around the number are allowed.
 */
const isCount = (text: string, most: number) => /^\d+$/.test(text.trim()) && Number(text) >= 1 && Number(text) <= most;
