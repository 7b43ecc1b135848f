// layout.json, format 1. Fields stand here in the file's order, which is also the order in which faults are found.
// Fields that the format does not know are dropped.

import type { ReadError } from "@gavrovesk/protocol/brief";
import { isLayoutSlug, PHASES } from "@gavrovesk/protocol/layout";
import { z } from "zod";
import {
  authorOf,
  byIdNumber,
  counterAbove,
  listOrEmpty,
  META_SHAPE,
  numberedFault,
  orNull,
  parseDocument,
  pick,
} from "../../docstore/format.js";
import { emptyLayout, idOf, type LayoutItem, type LayoutKind, type LayoutRecord, LISTS, listOf } from "../model.js";
import { contentOf, sortNumbered } from "./items.js";
import { BOX, POINT, WORDS } from "./shapes.js";

/** No item may take these as its id. */
export const RESERVED: ReadonlySet<string> = new Set([...PHASES, "layer_plan", "outline"]);

const text = z.string();
const number = z.number();
const maybeText = orNull(text);
const maybeNumber = orNull(number);
const texts = listOrEmpty(text);
/**
 * Fractions and negative numbers fail here. Zero passes, which a step's order and a via budget may
 * be, while the counters in `next` start at 1.
 */
const whole = number.int().min(0);
const counter = number.int().min(1);
/**
 * A default stands in only for a field that is missing: an item without a status reads as
 * proposed, but a status such as "done" is still a fault.
 */
const status = WORDS.status.default("proposed");
const reason = text.default("");
/**
 * Spread at the end of an item's shape. Classes and steps list these fields themselves because
 * others stand between them, and decisions because their status has a third word, superseded.
 */
const PLANNED = { status, reason, ...META_SHAPE };
const items = <Fields extends z.ZodRawShape>(fields: Fields) => listOrEmpty(z.object(fields));
/**
 * A setting that the file leaves out gets the value of a new plan. Taking it from `emptyLayout`
 * keeps the two from drifting apart.
 */
const { settings } = emptyLayout();

/**
 * The declared type makes the compiler compare this shape with `LayoutRecord`. `prefault` puts its
 * value in before parsing, so for a file without settings the empty object still passes through
 * the inner defaults; `default` would hand it back unfilled. An item's new field has to go into
 * `CONTENT` in items.ts as well, and a new top-level one into `serializeLayout`, or it is read and
 * then lost at the next write.
 */
const FILE: z.ZodType<LayoutRecord> = z.object({
  format: z.literal(1),
  rev: META_SHAPE.rev,
  next: z.object({ LD: counter, RS: counter }).prefault({ LD: 1, RS: 1 }),
  board: maybeText,
  settings: z
    .object({
      fab: text.default(settings.fab),
      deltaT: number.default(settings.deltaT),
      rules: text.default(settings.rules),
    })
    .prefault({}),
  classes: items({
    id: text,
    kind: WORDS.classKind,
    kicad: text,
    nets: texts,
    pairs: listOrEmpty(z.tuple([text, text])),
    current: maybeNumber,
    voltage: maybeNumber,
    target: orNull(z.object({ mode: WORDS.mode, ohms: number, tolerance: number })),
    rate: maybeText,
    width: maybeNumber,
    clearance: maybeNumber,
    via: orNull(z.object({ size: number, drill: number })),
    pair: orNull(z.object({ width: number, gap: number })),
    layers: orNull(z.array(text)),
    viaBudget: orNull(whole),
    status,
    reason,
    origin: z.enum(["vesk", "agent", "person", "kicad"]).default("agent"),
    ...META_SHAPE,
  }),
  groups: items({ id: text, name: text, kind: WORDS.groupKind, nets: texts, refs: texts, ...PLANNED }),
  layers: orNull(
    z.object({
      count: WORDS.count,
      template: maybeText,
      roles: items({ layer: text, role: WORDS.layerRole, net: maybeText, direction: orNull(WORDS.direction) }),
      vias: items({ size: number, drill: number, kind: z.literal("through").default("through") }),
      ...PLANNED,
    }),
  ),
  outline: orNull(
    z.object({
      shape: WORDS.outline,
      size: orNull(POINT),
      radius: maybeNumber,
      origin: POINT.prefault([0, 0]),
      points: orNull(z.array(POINT)),
      ...PLANNED,
    }),
  ),
  edges: items({
    id: text,
    kind: WORDS.edgeKind,
    edge: orNull(WORDS.edge),
    along: maybeNumber,
    inset: maybeNumber,
    rotation: maybeNumber,
    hole: orNull(z.object({ size: WORDS.screw, drill: number, keepout: number })),
    shape: orNull(z.object({ kind: WORDS.keepout, points: z.array(POINT), layers: z.array(text) })),
    fixed: orNull(z.object({ at: POINT, rotation: number, side: WORDS.side })),
    ...PLANNED,
  }),
  regions: items({ id: text, name: text, box: BOX, groups: texts, blocks: texts, ...PLANNED }),
  anchors: items({
    ref: text,
    region: maybeText,
    position: orNull(POINT),
    rotation: maybeNumber,
    side: WORDS.side.default("front"),
    ...PLANNED,
  }),
  passives: items({ ref: text, role: orNull(WORDS.passiveRole), anchor: maybeText, ...PLANNED }),
  steps: items({
    id: text,
    order: whole,
    title: text,
    kind: WORDS.stepKind,
    nets: texts,
    layers: texts,
    viaBudget: orNull(whole),
    refs: texts,
    state: z.enum(["planned", "active", "done", "deferred"]).default("planned"),
    status,
    reviewed: z.boolean().default(false),
    reason,
    defer: maybeText,
    ...META_SHAPE,
  }),
  decisions: items({
    id: text,
    phase: WORDS.phase,
    kind: z.enum(["decision", "waiver"]).default("decision"),
    title: text,
    text: text.default(""),
    reason,
    rule: maybeText,
    target: maybeText,
    links: texts,
    status: WORDS.decisionStatus.default("proposed"),
    agreed: z.literal(true).optional(),
    names: z.array(text).optional(),
    off: z.array(number).optional(),
    ...META_SHAPE,
  }),
});

/** Never throws. */
export function parseLayout(json: string): { ok: true; layout: LayoutRecord } | ({ ok: false } & ReadError) {
  const read = parseDocument(json, FILE);
  if (!read.ok) return read;
  const layout = read.doc;
  // The shape checks each field by itself, but whether an id is unique takes the whole plan. This
  // runs before the sorting, so decisions and steps are checked in the file's order. The fault is
  // found in the parsed plan and not in its text, hence no line.
  const error = checkIds(layout);
  if (error !== null) return { ok: false, error, line: null };
  // The file's counters aren't taken as they stand: each is worked out again from the stored
  // number and the items that were read.
  layout.next = { LD: counterAbove(layout.next.LD, layout.decisions), RS: counterAbove(layout.next.RS, layout.steps) };
  sortNumbered(layout);
  return { ok: true, layout };
}

/** The first fault among the ids, or null. No two items share one, whatever their kinds. */
export function checkIds(layout: LayoutRecord): string | null {
  // Decisions come before steps, and the first fault ends the search. These numbered ids don't go
  // into `taken`; the last loop keeps parts and keepouts out of their range instead.
  const fault = numberedFault("decisions", "LD", layout.decisions) ?? numberedFault("steps", "RS", layout.steps);
  if (fault !== null) return fault;
  // One set serves both loops, so ids clash across lists too: a group usb beside a class usb is
  // refused, and so is an edge J6 beside an anchor J6.
  const taken = new Set<string>();
  for (const list of ["classes", "groups", "regions"] as const)
    for (const [i, { id }] of layout[list].entries()) {
      if (!isLayoutSlug(id) || RESERVED.has(id)) return `${list}[${i}].id: expected a snake_case id`;
      if (taken.has(id)) return `${list}[${i}].id: ${id} appears twice`;
      taken.add(id);
    }
  for (const kind of ["edge", "anchor", "passive"] as const)
    for (const [i, item] of listOf(layout, kind).entries()) {
      const id = idOf(kind, item);
      // These ids may be references, so they aren't held to snake_case. C12 passes, and so does
      // LD12, but LD-12 would read as a decision's number and is refused, as are an empty id and a
      // reserved word.
      if (id === "" || RESERVED.has(id) || /^(?:LD|RS)-/.test(id))
        return `${LISTS[kind]}[${i}]: expected a reference or a snake_case id`;
      if (taken.has(id)) return `${LISTS[kind]}[${i}]: ${id} appears twice`;
      taken.add(id);
    }
  return null;
}

/**
 * Builds the file from named fields only, in a fixed order, so whatever else an object carries in
 * memory isn't written. The plan itself stays as it is: `toSorted` returns new lists, where
 * `sortNumbered` would reorder the caller's.
 */
export function serializeLayout(layout: LayoutRecord): string {
  // `contentOf` leaves out the revision, time and author, so they are added here, after the
  // content. A null passes through as null, which `layers` and `outline` need while the plan has
  // none.
  const written = (kind: LayoutKind) => (item: LayoutItem | null) =>
    item && { ...contentOf(kind, item), rev: item.rev, at: item.at, by: authorOf(item.by) };
  const file = {
    format: 1,
    rev: layout.rev,
    next: pick(layout.next, "LD", "RS"),
    board: layout.board,
    settings: pick(layout.settings, "fab", "deltaT", "rules"),
    classes: layout.classes.map(written("class")),
    groups: layout.groups.map(written("group")),
    layers: written("layers")(layout.layers),
    outline: written("outline")(layout.outline),
    edges: layout.edges.map(written("edge")),
    regions: layout.regions.map(written("region")),
    anchors: layout.anchors.map(written("anchor")),
    passives: layout.passives.map(written("passive")),
    steps: layout.steps.toSorted(byIdNumber).map(written("step")),
    decisions: layout.decisions.toSorted(byIdNumber).map(written("decision")),
  };
  return `${JSON.stringify(file, null, 2)}\n`;
}
