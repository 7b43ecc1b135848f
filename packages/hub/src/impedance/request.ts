// What a client may ask the calculator. Only kinds and limits are checked here: what fits together is the calculator's
// to say. Unknown fields are dropped, so nobody but the hub supplies `fab`.

import { type ImpedanceInput, STRUCTURES } from "@gavrovesk/protocol/impedance";
import { z } from "zod";
import { dottedIssueText, PLAINLY } from "../docstore/format.js";
import { type Fab, impedanceFab } from "../fab/registry.js";

/**
 * Refuses 0, whereas `thickness` below lets it through, as for a mask that adds nothing on the
 * copper.
 */
const positive = z.number().positive();
const thickness = z.number().min(0);
/**
 * A relative permittivity, which is 1 for vacuum, so less is refused.
 */
const er = z.number().min(1);
// A union's own message is "Invalid input", also where nothing is given.
const layer = z.union([z.int().min(1), z.string()], { error: "give a copper layer, such as F.Cu" });
const name = z.string().optional();

/**
 * `kind` picks the branch first, so an error speaks of that kind's fields only. A copper ply may
 * be 0 thick, a dielectric may not.
 */
const ply = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("copper"), thickness, name }),
  z.object({
    kind: z.literal("dielectric"),
    thickness: positive,
    er,
    type: z.enum(["core", "prepreg"]).optional(),
    name,
    erAssumed: er.optional().describe("The stackup gives no εr: the value that stood in (flagged)"),
  }),
]);

/**
 * Each field is checked by itself. A `min` above `max`, a gap `s` for a single track or a layer
 * name that the stackup lacks all pass here. The descriptions are part of the schema and can be
 * read from it by whoever presents it to a client.
 */
export const impedanceInput = z.object({
  structure: z.enum(STRUCTURES),
  stackup: z.union([
    z.object({
      template: z.string().describe("e.g. JLC04161H-7628"),
      dk: z.enum(["published", "calculator"]).optional(),
    }),
    z.object({ layers: z.array(ply).min(3).describe("Top to bottom") }),
  ]),
  layer: layer.describe('The line’s copper layer: 1, "L1" or "F.Cu" for the top; "In1.Cu", "B.Cu"…'),
  refs: z.array(layer).max(2).optional().describe("Reference planes; default the adjacent copper layers"),
  w: positive.optional().describe("Track width (each track of a pair)"),
  s: positive.optional().describe("Pairs: gap between the tracks, edge to edge"),
  g: positive.optional().describe("Gap to coplanar ground on the same layer"),
  t: thickness.optional().describe("Track copper thickness; default the layer’s"),
  er: er.optional().describe("One εr for every dielectric, in place of the stackup’s"),
  mask: z
    .union([
      z.enum(["jlcpcb", "jlcpcb-calculator", "none"]),
      z.object({ onCopper: thickness, onLaminate: thickness, er }),
    ])
    .optional()
    .describe("Outer layers; default the fab’s"),
  solve: z
    .object({
      for: z.enum(["w", "s", "g"]),
      target: positive.describe("Z0 in Ω (Zdiff for pairs)"),
      min: positive.optional(),
      max: positive.optional(),
    })
    .optional(),
  method: z.enum(["field", "closed-form"]).optional().describe("Default field"),
  f: positive.optional().describe("Signal frequency in GHz, for microstrip dispersion"),
});

/**
 * Turns unknown input into a typed request or throws one error with a readable message. The cast
 * only satisfies the compiler; nothing is checked beyond the schema.
 */
export function parseImpedanceInput(params: unknown): ImpedanceInput {
  const { data, error } = impedanceInput.safeParse(params, PLAINLY);
  if (data) return data as ImpedanceInput;
  // At most three issues are told, so that a badly wrong request still gets a short message.
  const issues = error.issues.slice(0, 3).map((issue) => dottedIssueText(issue, params, "request"));
  throw new Error(`Invalid impedance request (${issues.join("; ")}).`);
}

/** The request with the fab's mask and rules, unless it names another fab's template. */
export function withFab(input: ImpedanceInput, fab: Fab | null): ImpedanceInput {
  // A stackup given as layers has no template, so undefined is passed for it. With no fab at all
  // `part` is null and the request goes back unchanged.
  const part = fab && impedanceFab(fab, "template" in input.stackup ? input.stackup.template : undefined);
  // Builds a new object and leaves the caller's as it was. `fab` is spread last, so it replaces
  // any that the input already has.
  return part ? { ...input, fab: part } : input;
}
