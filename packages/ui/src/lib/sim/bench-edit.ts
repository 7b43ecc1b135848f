// One edit of a bench, in its form or in its JSON text, and the smallest patch that it comes to. What the person has
// not touched is never sent, even where the form would write it another way than the agent did.

import { isRecord, isText } from "@gavrovesk/protocol/json";
import type { Bench, BenchFields } from "@gavrovesk/protocol/sim/document";
import { messageOf } from "@gavrovesk/protocol/text";
import { isSame, laidOver } from "../laid-over.js";
import { capitalize } from "../text.js";
import { validateBenchFields } from "./bench-check.js";
import { ANALYSIS_KINDS, type BenchInputs, benchToFields, fieldsToBench } from "./bench-form.js";

export const BENCH_FIELDS = [
  ...(["name", "scope", "ground", "elements", "overrides", "exclude", "analysis"] as const),
  ...(["probes", "measures", "checks", "sweep", "options", "notes"] as const),
] satisfies (keyof BenchFields)[];

const STAMPS = ["id", "rev", "at", "by"];

export interface BenchEditState {
  /** The bench as it was when the edit began. */
  base: Bench;
  mode: "form" | "text";
  form: BenchInputs;
  text: string;
  error: string | null;
}

type Patch = Partial<BenchFields>;
type Patched = { ok: true; patch: Patch } | { ok: false; error: string };

export const startEdit = (base: Bench): BenchEditState => ({
  base,
  mode: "form",
  form: benchToFields(base),
  text: benchJson(base),
  error: null,
});

export function benchEdit({ base, mode, form, text }: BenchEditState): Patched {
  if (mode === "text") {
    const read = checkBenchJson(text);
    return read.ok ? { ok: true, patch: changedFields(read.patch, base) } : read;
  }
  const untouched = benchToFields(base);
  if (isSame(form, untouched)) return { ok: true, patch: {} };
  const read = fieldsToBenchPatch(form);
  return read.ok ? { ok: true, patch: changedFields(changedFields(read.patch, fieldsToBench(untouched)), base) } : read;
}

/**
 * What Save sends for the bench as it is `now`, or how the editor goes on when it can't. Where others have changed the
 * very same thing since the edit began, it goes on with all their changes, for the person to look at and save again.
 */
export function editFor(state: BenchEditState, now: Bench): { patch: Patch } | { refused: BenchEditState } {
  const made = benchEdit(state);
  if (!made.ok) return { refused: { ...state, error: made.error } };
  const clashes = new Set<string>();
  const laid = (Object.keys(made.patch) as (keyof BenchFields)[]).map((name) => {
    const onClash = () => clashes.add(capitalize(name));
    return [name, laidOver<unknown>(state.base[name], made.patch[name], now[name], onClash)];
  });
  const patch: Patch = Object.fromEntries(laid);
  if (clashes.size === 0) return { patch: changedFields(patch, now) };
  const bench = { ...now, ...patch };
  const shown = state.mode === "text" ? { text: benchJson(bench) } : { form: benchToFields(bench) };
  const error = `Also changed elsewhere: ${[...clashes].join(", ")}. Save again to keep yours.`;
  return { refused: { ...state, ...shown, base: now, error } };
}

export function benchDirty(state: BenchEditState): boolean {
  const edit = benchEdit(state);
  return !edit.ok || Object.keys(edit.patch).length > 0;
}

/** As it will be saved; null while it can't be. */
export function editedBench(state: BenchEditState): BenchFields | null {
  const edit = benchEdit(state);
  return edit.ok ? { ...state.base, ...edit.patch } : null;
}

/** What can't be carried over stays in its mode, with the reason as its error. */
export function switchMode(state: BenchEditState, mode: BenchEditState["mode"]): BenchEditState {
  if (mode === state.mode) return state;
  const edit = mode === "text" ? carried(state) : benchEdit(state);
  if (!edit.ok) return { ...state, error: edit.error };
  const bench = { ...state.base, ...edit.patch };
  if (mode === "text") return { ...state, mode, text: benchJson(bench), error: null };
  const form = formOf(bench);
  return form
    ? { ...state, mode, form, error: null }
    : { ...state, error: "A field has a shape that the form can’t show" };
}

/** The source that a new bench begins with needs no net yet to be written as text. */
function carried(state: BenchEditState): Patched {
  const { form, base } = state;
  if (form.elements.every(({ pos }) => pos)) return benchEdit(state);
  const named = form.elements.map((element) => ({ ...element, pos: element.pos || base.ground }));
  const edit = benchEdit({ ...state, form: { ...form, elements: named } });
  return edit.ok ? { ok: true, patch: { ...edit.patch, elements: fieldsToBench(form).elements } } : edit;
}

/** The text's fields may hold anything: writing the form back touches each of its texts. */
function formOf(bench: BenchFields): BenchInputs | null {
  try {
    const form = benchToFields(bench);
    const { exclude, probes, scope, notes, elements, measures } = fieldsToBench(form);
    const texts = [notes, ...elements.map(({ kind }) => kind), ...measures.map(({ fn }) => fn)];
    const known = ANALYSIS_KINDS.some(({ value }) => value === form.analysis.kind);
    validateBenchFields(form);
    return known && [texts, exclude, probes, scope.parts].every((list) => list.every(isText)) ? form : null;
  } catch {
    return null; // something is no list, or no text
  }
}

export function fieldsToBenchPatch(form: BenchInputs): Patched {
  const error = validateBenchFields(form);
  return error === null ? { ok: true, patch: fieldsToBench(form) } : { ok: false, error };
}

/** Only the fields' names are checked here; the hub checks their values. */
export function checkBenchJson(text: string): Patched {
  let given: unknown;
  try {
    given = JSON.parse(text);
  } catch (error) {
    return { ok: false, error: `Not valid JSON: ${messageOf(error)}` };
  }
  if (!isRecord(given)) return { ok: false, error: 'A bench is an object: {"name": …, "analysis": …}' };
  const unknown = Object.keys(given).filter((key) => ![...BENCH_FIELDS, ...STAMPS].includes(key));
  if (unknown.length > 0)
    return { ok: false, error: `Unknown field${unknown.length > 1 ? "s" : ""}: ${unknown.join(", ")}` };
  return {
    ok: true,
    patch: Object.fromEntries(BENCH_FIELDS.filter((key) => key in given).map((key) => [key, given[key]])),
  };
}

export const contentOf = ({ id, rev, at, by, ...fields }: Bench): BenchFields => fields;

export const benchJson = (bench: Bench): string => JSON.stringify(contentOf(bench), null, 2);

export const changedFields = (patch: Patch, base: BenchFields): Patch =>
  Object.fromEntries(Object.entries(patch).filter(([key, value]) => !isSame(value, base[key as keyof BenchFields])));

export const newBench = (n: number) => ({ name: `Bench ${n}`, analysis: { kind: "op" } }) as const;

/** With a source to fill in, unless the schematic has a V1 of its own. */
export const startNew = (base: Bench, hasPart: (ref: string) => boolean): BenchEditState =>
  hasPart("V1") ? startEdit(base) : startWithSource(base, hasPart);

/** With one more source to fill in. */
export function startWithSource(base: Bench, hasPart: (ref: string) => boolean): BenchEditState {
  const start = startEdit(base);
  const { elements } = start.form;
  const id = freeElement("V", elements, hasPart);
  const source = { id, kind: "V", pos: "", neg: base.ground, value: "dc 5" } as const;
  return { ...start, form: { ...start.form, elements: [...elements, source] } };
}

/** The first name of its kind that neither an element nor a part has. */
export function freeElement(
  kind: string,
  elements: readonly { id: string }[],
  hasPart: (ref: string) => boolean,
): string {
  for (let n = 1; ; n++) {
    const id = `${kind}${n}`;
    if (!hasPart(id) && !elements.some((element) => element.id.toUpperCase() === id)) return id;
  }
}
