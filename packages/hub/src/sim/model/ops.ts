// The operations by which agents and the person change the setups. A batch takes effect whole or not at all.

import { isDeepStrictEqual } from "node:util";
import { isText, recordOf } from "@gavrovesk/protocol/json";
import { RF_MARGIN } from "@gavrovesk/protocol/sim";
import {
  type BenchFields,
  kindOf,
  PREFIX,
  type RfFields,
  type Setup,
  type SetupKind,
  type SimDocument,
  type SimOp,
  type ThermalFields,
  unusedFields,
} from "@gavrovesk/protocol/sim/document";
import type { Refusal } from "@gavrovesk/protocol/wire/documents";
import { z } from "zod";
import { dottedIssueText, fieldOf, PLAINLY } from "../../docstore/format.js";
import type { Stamp } from "../../docstore/types.js";
import { EM_SWEEP } from "../../em/requests.js";
import { nameFault } from "../elementname.js";
import { markGiven } from "../given.js";
import { rfSweep } from "../rf.js";
import { sameContent, setupsOf, sortSim } from "./file.js";
import { benchFields, idOf, MAX_BENCHES, MAX_ID, MAX_RF, MAX_THERMAL, rfFields, thermalFields } from "./schema.js";

/**
 * With every field optional, a patch names only what it changes. The fields it does name are held
 * to the same limits as in the file.
 */
export const patchSchema = benchFields.partial();
export const rfPatchSchema = rfFields.partial();
export const thermalPatchSchema = thermalFields.partial();

/**
 * The records are strict, so an unknown key is refused, and so is one operation that carries both
 * a bench and an RF setup.
 */
const add = <Shape extends z.ZodRawShape>(shape: Shape) => z.strictObject({ op: z.literal("add"), ...shape });
const set = (id: z.ZodString, patch: z.ZodObject) => z.strictObject({ op: z.literal("set"), id, patch });
const remove = (id: z.ZodString) => z.strictObject({ op: z.literal("remove"), id });

/**
 * A new setup may leave out what the defaults below can fill. Spreading the picked shape over the
 * patch makes the fields without a default required again: name and analysis here, name and kind
 * for RF, name for thermal.
 */
const addBench = add({ bench: patchSchema.extend(benchFields.pick({ name: true, analysis: true }).shape) });
const addRf = add({ rf: rfPatchSchema.extend(rfFields.pick({ name: true, kind: true }).shape) });
const addThermal = add({ thermal: thermalPatchSchema.extend({ name: thermalFields.shape.name }) });
const setRf = set(idOf("RF"), rfPatchSchema);
const setThermal = set(idOf("TH"), thermalPatchSchema);
/**
 * Takes the ids of all three kinds, so that applySimOps can remove a setup of any kind. The two
 * exported schemas each accept a narrower set.
 */
const removeAny = remove(idOf("SB", "RF", "TH"));

export const benchOpSchema = z.discriminatedUnion("op", [addBench, set(idOf("SB"), patchSchema), remove(idOf("SB"))]);
export const setupOpSchema = z.union([addRf, addThermal, setRf, setThermal, remove(idOf("RF", "TH"))], {
  // A union's own message is "Invalid input".
  error: ({ input }) => {
    // The input is read again with the single shape it means to have, and the first issue of that
    // becomes the message. Removing SB-1 passes removeAny though the union refused it, so no issue
    // is left and the answer points to the bench tool.
    const issue = schemaOf(input).safeParse(input, PLAINLY).error?.issues[0];
    return issue ? dottedIssueText(issue, input, "op") : "a bench is changed with sim_bench_edit";
  },
});

const DEFAULTS: Omit<BenchFields, "name" | "analysis"> = {
  scope: { sheets: [], parts: [] },
  ground: "GND",
  elements: [],
  overrides: [],
  exclude: [],
  probes: [],
  measures: [],
  checks: [],
  sweep: null,
  options: {},
  notes: "",
};
const RF_DEFAULTS: Omit<RfFields, "name" | "kind"> = {
  net: null,
  footprint: null,
  ends: null,
  bands: [],
  sweep: null,
  margin: null,
};
const THERMAL_DEFAULTS: Omit<ThermalFields, "name"> = { ambient: 25, air: "still", power: [], bench: null };

const KINDS = {
  bench: { word: "bench", words: "benches", max: MAX_BENCHES, defaults: DEFAULTS },
  rf: { word: "RF setup", words: "RF setups", max: MAX_RF, defaults: RF_DEFAULTS },
  thermal: { word: "thermal case", words: "thermal cases", max: MAX_THERMAL, defaults: THERMAL_DEFAULTS },
};

interface Batch {
  doc: SimDocument;
  added: string[];
  /** With the removed items. */
  changed: string[];
}

/**
 * All operations work on a clone, so a refusal halfway simply drops it and `from` stays as it was.
 * They run in order, and each sees what the earlier ones did. An empty list succeeds with nothing
 * added or changed.
 */
export function applySimOps(
  from: SimDocument,
  ops: readonly unknown[],
  stamp: Stamp,
): ({ ok: true } & Batch) | { ok: false; error: Refusal } {
  const batch: Batch = { doc: structuredClone(from), added: [], changed: [] };
  for (const [i, given] of ops.entries()) {
    const read = schemaOf(given).safeParse(given, PLAINLY);
    const op = read.data as SimOp;
    // Counted on the batch's own document: with 199 benches, a first add fits and a second is
    // refused, unless a removal between them made room. The refusal names no operation, as the
    // limit is the document's.
    const full = read.success && op.op === "add" && noRoom(batch.doc, addedBy(op).kind);
    if (full) return { ok: false, error: { text: full } };
    const where = `op ${i + 1}: `;
    if (!read.success) return { ok: false, error: shapeFault(where, read.error.issues[0]!, given) };
    const problem = apply(batch, op, stamp);
    if (problem) return { ok: false, error: { where, text: problem } };
  }
  sortSim(batch.doc);
  // Two edits of one setup are reported once. A setup that this batch added and then edited is
  // listed under added alone.
  const changed = [...new Set(batch.changed)].filter((id) => !batch.added.includes(id));
  return { ok: true, ...batch, changed };
}

/** A setup's fields lie in a record of the operation, which the person never sees. */
function shapeFault(where: string, issue: z.core.$ZodIssue, given: unknown): Refusal {
  // For an issue at rf, bands, 0, start in the second operation, the place becomes "op 2: rf." and
  // the text is about bands, 0, start within that record. An issue at the top level, such as a bad
  // id, keeps its whole path.
  const [record, ...path] = issue.path;
  if (record === undefined || path.length === 0) return { where, text: dottedIssueText(issue, given, "op") };
  return { where: `${where}${String(record)}.`, text: dottedIssueText({ ...issue, path }, fieldOf(given, record), "") };
}

/** The one shape that an operation means to have, so that its fault can be named. */
export function schemaOf(given: unknown): z.ZodType {
  const op = recordOf(given);
  // An edit carries no word for its kind, so the id's prefix tells it; an add is told by the name
  // of its record.
  const kind = isText(op.id) && kindOf(op.id);
  if (op.op === "add" && "rf" in op) return addRf;
  if (op.op === "add" && "thermal" in op) return addThermal;
  if (op.op === "set" && kind === "rf") return setRf;
  if (op.op === "set" && kind === "thermal") return setThermal;
  // Whatever the lines above do not claim is read as a bench operation, including an unknown `op`,
  // so there is one shape to report a fault against.
  return op.op === "remove" ? removeAny : benchOpSchema;
}

/**
 * A part without dots or spaces, a dot, then the pad, which may hold further dots: "U4.15" passes,
 * "U4" does not.
 */
const PAD = /^[^\s.]+\.\S+$/;

/** What would stop the setup's check. Only what `fields` touch is looked at, so an old fault blocks no other change. */
export function rfProblem(setup: RfFields, fields: readonly string[]): string | null {
  // On an add, `fields` are all the keys of the new item; on an edit they are the patch's keys,
  // while `setup` is already the merged result. The first problem found is the answer, and null
  // means none.
  const { kind, ends, tune, match, margin } = setup;
  const touched = (...names: string[]) => names.some((name) => fields.includes(name));
  if (touched("ends") && ends) {
    if (kind === "feed" && (!ends.every((end) => PAD.test(end)) || ends[0] === ends[1]))
      return 'ends: two different pads, as "U4.15"';
    // Only an antenna's first end must look like a pad; the second is left as given.
    if (kind === "antenna" && !PAD.test(ends[0])) return 'ends: the feed pad first, as "AE1.1"';
  }
  // `kind` counts as touched too, since turning an antenna into a feed would carry its tune and
  // match along. Null passes, so the same patch can clear them.
  if (touched("tune", "match", "kind") && kind === "feed" && (tune || match))
    return `${tune ? "tune" : "match"}: an antenna’s, not a feed’s`;
  // The range depends on the kind, so a margin of 50 mm that suited an antenna is judged again
  // when a patch only changes `kind` to feed.
  const { min, max } = RF_MARGIN[kind];
  if (touched("margin", "kind") && margin !== null && (margin < min || margin > max))
    return `margin: ${min}–${max} mm for ${kind === "feed" ? "a feed" : "an antenna"}`;
  // The message names the field the person should change: the sweep if the setup has its own,
  // otherwise the bands.
  const sweep = touched("bands", "sweep") && rfSweep(setup);
  if (sweep && (sweep.start < EM_SWEEP.min || sweep.stop > EM_SWEEP.max))
    return `${setup.sweep ? "sweep" : "bands"}: the sweep must lie within 1 MHz–20 GHz`;
  return null;
}

/**
 * What would stop every run of a bench, or have it measure something else than was asked for. An element or a measure
 * that was so before blocks no other change.
 */
function benchProblem({ elements, measures }: BenchFields, old?: BenchFields): string | null {
  const had = old?.elements ?? [];
  const faults = elements.flatMap(({ id, kind }) => {
    // An old element is recognized by id and kind together, so changing its kind has its name
    // checked again. On an add there is no old bench and every element is checked.
    const fault = had.some((old) => old.id === id && old.kind === kind) ? null : nameFault(id, kind);
    return fault ? `${id || "an element"}: ${fault}` : [];
  });
  if (faults.length > 0) return `elements: ${faults.join("; ")}`;
  const misasked = measures.flatMap((measure) => {
    // A measure counts as old only if it is equal in every field; any edit to it has it checked
    // again.
    const unused = old?.measures.some((kept) => isDeepStrictEqual(kept, measure)) ? null : unusedFields(measure);
    return unused ? `${measure.id}: ${unused}` : [];
  });
  return misasked.length > 0 ? `measures: ${misasked.join("; ")}` : null;
}

/** Answers the operation's problem, if it has one. */
function apply({ doc, added, changed }: Batch, op: SimOp, stamp: Stamp): string | null {
  if (op.op === "add") {
    const { kind, fields } = addedBy(op);
    // The counter's present value becomes the id and the counter moves on: at 4 it gives SB-4 and
    // holds 5. Removing a setup never turns it back.
    const id = `${PREFIX[kind]}-${doc.next[PREFIX[kind]]++}`;
    // The defaults are cloned, for otherwise new setups would share the nested lists of one
    // constant. The given fields lie over them, and the stamp comes last.
    const item = { id, ...structuredClone(KINDS[kind].defaults), ...fields, ...stamp } as Setup;
    markGiven(undefined, item);
    setupsOf(doc, kind).push(item);
    added.push(id);
    if ("elements" in item) return benchProblem(item);
    return "bands" in item ? rfProblem(item, Object.keys(item)) : null;
  }
  const kind = kindOf(op.id)!;
  const items = setupsOf(doc, kind);
  const at = items.findIndex(({ id }) => id === op.id);
  const old = items[at];
  if (!old) return `no ${KINDS[kind].word} ${op.id}`;
  if (op.op === "remove") {
    items.splice(at, 1);
    changed.push(op.id);
    return null;
  }
  // The patch replaces whole top-level fields: one that names `elements` gives the full new list,
  // not additions to it. `old` is left untouched for the comparisons below.
  const item = { ...old, ...op.patch, ...stamp } as Setup;
  if ("bands" in item && "bands" in old) {
    const moved = item.net !== old.net || item.footprint !== old.footprint;
    // End pads belong to the net and footprint they were chosen for, so moving either clears them,
    // unless the same patch has an `ends` of its own.
    if (moved && !("ends" in op.patch)) item.ends = null;
    const problem = rfProblem(item, Object.keys(op.patch));
    if (problem) return problem;
  }
  const problem = "elements" in item && "elements" in old ? benchProblem(item, old) : null;
  if (problem) return problem;
  markGiven(old, item);
  // An edit that changes nothing leaves the old item with its old stamp and is not reported.
  // markGiven comes first, so whatever it alters in the item is compared too.
  if (sameContent(old, item)) return null;
  items[at] = item;
  changed.push(op.id);
  return null;
}

function addedBy(op: SimOp & { op: "add" }): { kind: SetupKind; fields: object } {
  if ("rf" in op) return { kind: "rf", fields: op.rf };
  return "thermal" in op ? { kind: "thermal", fields: op.thermal } : { kind: "bench", fields: op.bench };
}

function noRoom(doc: SimDocument, kind: SetupKind): string | null {
  const { word, words, max } = KINDS[kind];
  if (setupsOf(doc, kind).length >= max) return `at most ${max} ${words}`;
  // The counter may stand at one past MAX_ID, after the last id has been handed out; from then on
  // adding is refused, even if setups were removed.
  return doc.next[PREFIX[kind]] > MAX_ID ? `no ${word} numbers left (they stop at ${PREFIX[kind]}-${MAX_ID})` : null;
}
