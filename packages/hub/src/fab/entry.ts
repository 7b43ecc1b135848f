// What an entry of data/fabs.json and a fab's rules file must look like. Lengths are mm.

import { FINISHES } from "@gavrovesk/protocol/fabs";
import { z } from "zod";
import { dottedIssueText, PLAINLY } from "../docstore/format.js";

const date = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
const words = z.string().min(1);
const sources = z.array(z.string()).min(1);
const length = z.number().positive();
const lengths = z.array(length).min(1);
const trace = z.object({ track: length, space: length });
/** In place of a value: take it from the entry's stackup data. */
const fromStackups = z.literal("stackups");
const columns = <const Value extends string>(values: Value[]) =>
  z.array(z.object({ header: words, value: z.enum(values) })).min(1);

export const fabId = z.string().regex(/^[a-z0-9-]+$/);
export const sides = z.enum(["top", "bottom", "both"]);

/** A rule keeps its own numbers and words under keys of its own. */
export const rulesSchema = z.object({
  checked: date,
  note: z.string(),
  rules: z.array(
    z.looseObject({
      id: z.string().regex(/^P-\w+$/),
      text: words,
      severity: z.enum(["error", "warning", "info"]),
      confidence: z.enum(["verified", "conflict", "unverified"]),
      sources,
    }),
  ),
});

/** The questions of an order form. */
const ORDER_FIELDS = [
  "fabricator",
  "delivery",
  "dimensions",
  "quantity",
  "designs",
  "layers",
  "thickness",
  "impedance",
  "stackup",
  "outerCopper",
  "innerCopper",
  "finish",
  "mask",
  "silkscreen",
  "castellated",
  "edgePlating",
  "assembly",
  "tooling",
  "contents",
  "remark",
  "files",
] as const;

export type OrderField = (typeof ORDER_FIELDS)[number];

export const entrySchema = z.object({
  id: fabId,
  name: words.max(40),
  /** How a sentence names it. */
  call: words,
  country: z.string().length(2).nullable(),
  site: z.string().nullable(),
  checked: date,
  sources,
  note: z.string(),
  services: z.object({
    boards: z.boolean(),
    /** A profile starts with the first. */
    assembly: z.array(z.object({ id: z.enum(["standard", "economic"]), label: words, sides: z.array(sides).min(1) })),
  }),
  capabilities: z.object({
    checked: date,
    /** Usual values, not one fab's. */
    typical: z.boolean(),
    sources,
    layers: z.object({ min: z.int().min(1), max: z.int().max(64) }),
    trace: fromStackups.or(z.object({ twoLayer: trace, multilayer: trace })),
    via: z.object({ drill: length, pad: length }),
    /** From copper to the board's edge. */
    edge: z.object({ routed: length, vcut: length }),
    thickness: fromStackups.or(lengths),
    finishes: z.array(z.enum(FINISHES)).min(1),
    /** In oz. */
    copper: z.object({ outer: lengths, inner: lengths }),
    /** The layer counts on which it is controlled. */
    impedance: fromStackups.or(z.object({ min: z.int(), max: z.int(), checked: date })).nullable(),
    vcut: z.object({ minThickness: length }).nullable(),
  }),
  /** The id of its stackup data. */
  stackups: z.string().nullable(),
  solderMask: fromStackups
    .or(
      z.object({
        onCopper: z.number().min(0),
        onLaminate: z.number().min(0),
        er: z.number().min(1),
        typical: z.boolean(),
        source: words,
      }),
    )
    .optional(),
  panel: z.object({
    /** The name of a rules file, or the rules themselves. */
    rules: z.string().or(rulesSchema).nullable(),
    tooling: z.object({ diameter: length, maskMargin: z.number().min(0) }),
    fiducials: z.object({ copper: length, opening: length, voffset: length }),
  }),
  outputs: z.object({
    folder: z.object({ board: words, panel: words }),
    gerber: z.object({ x2: z.boolean() }),
    /** Plated and unplated holes in files of their own. */
    drill: z.object({ separate: z.boolean() }),
    bom: z.object({
      columns: columns(["comment", "designators", "quantity", "value", "footprint", "manufacturer", "mpn", "part"]),
    }),
    cpl: z.object({
      columns: columns(["designator", "x", "y", "layer", "rotation", "value", "footprint"]),
      layer: z.object({ top: z.string(), bottom: z.string() }),
      /** As KiCad's own placement file has them, or those of the bottom as they look from below: 180° less KiCad's. */
      angles: z.enum(["kicad", "from-below"]),
      /** Surface-mount parts lie at their origin, as in KiCad's own, or in the middle of their pads. */
      centres: z.enum(["kicad", "pads"]),
    }),
    rotations: z.object({
      /** The fields of a part that hold a correction. */
      fields: z.array(z.string()),
      /** The fab's KiCad plugin: a pattern for its folder's name, and the table in it. */
      plugin: z.object({ pattern: z.string(), label: z.string(), file: z.string() }).nullable(),
      /** A pattern for the packages that its library often draws turned. */
      turned: z.string().nullable(),
      /** Whether its order form shows the placements. */
      preview: z.boolean(),
    }),
  }),
  order: z.object({
    title: words,
    fields: z.partialRecord(z.enum(ORDER_FIELDS), words),
    values: z.object({ single: z.string(), panel: z.string() }),
  }),
  sourcing: z.discriminatedUnion("by", [
    z.object({ by: z.literal("mpn") }),
    z.object({ by: z.literal("distributor"), distributor: z.string() }),
  ]),
});

export type FabEntry = z.output<typeof entrySchema>;
export type PanelRules = z.output<typeof rulesSchema>;
export type PanelRule = PanelRules["rules"][number];

/** The value that passes a schema; otherwise an error that names each field and its fault. */
export function checked<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const result = schema.safeParse(value, PLAINLY);
  if (result.success) return result.data;
  const faults = result.error.issues.map((issue) => dottedIssueText(issue, value, "settings"));
  throw new Error(faults.join("; "));
}
