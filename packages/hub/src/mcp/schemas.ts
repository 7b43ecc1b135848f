// The input that several tools share or that is long. Schemas are made once, here: a chat's server is built anew for
// every request.

import { z } from "zod";

const texts = z.record(z.string(), z.string());

/** Two numbers. Not a tuple: some agents' programs refuse a tool whose schema holds one. */
const pair = (number: z.ZodNumber) => z.array(number).length(2) as unknown as z.ZodType<[number, number]>;

const point = pair(z.number());
const rotation = z.literal([0, 90, 180, 270]);
const unit = z.int().min(1);

/**
 * One operation of `sch_edit`. Unknown fields are refused: a label that ignored `global` would stay local unnoticed.
 */
export const opSchema = z.discriminatedUnion("op", [
  z.strictObject({
    op: z.literal("place"),
    lib: z.string(),
    at: point,
    rotation: rotation.optional(),
    mirror: z.enum(["x", "y"]).optional(),
    unit: unit.optional(),
    ref: z.string().optional(),
    value: z.string().optional(),
    footprint: z.string().optional(),
    fields: texts.optional(),
    as: z.string().optional(),
  }),
  z.strictObject({
    op: z.literal("move"),
    target: z.string(),
    at: point,
    rotation: rotation.optional(),
    unit: unit.optional(),
  }),
  z.strictObject({
    op: z.literal("delete"),
    target: z.string().optional(),
    at: point.optional(),
    only: z.enum(["wire", "label", "junction", "no_connect"]).optional(),
  }),
  z.strictObject({ op: z.literal("disconnect"), pin: z.string() }),
  z.strictObject({
    op: z.literal("set_fields"),
    target: z.string(),
    fields: z.record(z.string(), z.string().nullable()),
  }),
  z.strictObject({
    op: z.literal("set_flags"),
    target: z.string(),
    dnp: z.boolean().optional(),
    in_bom: z.boolean().optional(),
    on_board: z.boolean().optional(),
  }),
  z.strictObject({ op: z.literal("wire"), points: z.array(point).min(2) }),
  z.strictObject({
    op: z.literal("label"),
    name: z.string(),
    at: point,
    rotation: rotation.optional(),
    kind: z.enum(["local", "global"]).optional(),
  }),
  z.strictObject({ op: z.literal("junction"), at: point }),
  z.strictObject({ op: z.literal("no_connect"), pin: z.string() }),
  z.strictObject({
    op: z.literal("connect"),
    net: z.string(),
    pins: z.array(z.string()).min(1),
    global: z.boolean().optional(),
  }),
  z.strictObject({ op: z.literal("annotate") }),
]);

const partName = z.string().regex(/^[\w.+-]+$/, "letters, digits and _ . + - only");

const landPattern = z.object({
  name: partName,
  pads: z
    .array(
      z.object({
        number: z.string(),
        at: point,
        size: pair(z.number().positive()),
        shape: z.enum(["rect", "roundrect", "circle", "oval"]).optional(),
        kind: z.enum(["smd", "thru"]).optional(),
        drill: z.number().positive().optional(),
      }),
    )
    .min(1),
  body: z.object({ width: z.number().positive(), height: z.number().positive() }),
  description: z.string().optional(),
  tags: z.string().optional(),
  model: z.string().optional(),
});

const PIN_TYPES = [
  "input",
  "output",
  "bidirectional",
  "tri_state",
  "passive",
  "free",
  "unspecified",
  "power_in",
  "power_out",
  "open_collector",
  "open_emitter",
  "no_connect",
] as const;

/** A part that an agent makes: its symbol, and the library footprint or the land pattern it goes on. */
export const partSpecSchema = z.object({
  name: partName.describe("The symbol name, usually the part number"),
  reference: z
    .string()
    .regex(/^[A-Za-z#]+$/)
    .describe("Reference prefix: U, J, Q, D…"),
  value: z.string().optional(),
  description: z.string().optional(),
  keywords: z.string().optional(),
  datasheet: z.string().optional(),
  fields: texts.optional().describe("More fields: MPN, Manufacturer, LCSC…"),
  pins: z
    .array(
      z.object({
        number: z.string(),
        name: z.string(),
        type: z.enum(PIN_TYPES),
        side: z.enum(["left", "right", "top", "bottom"]).optional(),
        unit: unit.optional(),
      }),
    )
    .min(1),
  footprint: z.union([z.string().regex(/^[^:]+:[^:]+$/, "Lib:Name"), landPattern]),
});
