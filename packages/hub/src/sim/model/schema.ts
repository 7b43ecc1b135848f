// The shapes of sim.json's items. The agents' tools publish them with their descriptions. The order of the fields here
// is their order in the file.

import { ELEMENT_KINDS, FREQUENCY_SWEEPS, MEASURE_FNS, type SetupPrefix } from "@gavrovesk/protocol/sim/document";
import { z } from "zod";
import { textUpTo } from "../../docstore/format.js";

export const MAX_BENCHES = 200;
export const MAX_RF = 100;
export const MAX_THERMAL = 100;
/**
 * The largest number of nine digits, which is also as many as the pattern in idOf takes. The two
 * must change together.
 */
export const MAX_ID = 999_999_999;

const record = z.strictObject;
/**
 * The key may be missing, but it may not be there with the value undefined.
 */
const optional = z.exactOptional;
const list = <Item extends z.ZodType>(item: Item, most: number) => z.array(item).max(most);
const between = (least: number, most: number) => z.number().min(least).max(most);

/**
 * For RF and TH the pattern is ^(?:RF|TH)-\d{1,9}$ and the message "RF-n or TH-n, at most 9
 * digits". The group keeps the anchors and the digits applying to every prefix.
 */
export const idOf = (...prefixes: SetupPrefix[]) =>
  z.string().regex(new RegExp(`^(?:${prefixes.join("|")})-\\d{1,9}$`), {
    // So that among the shapes of operations, one for another kind of setup is not taken for the one that was meant.
    abort: true,
    error: `${prefixes.map((prefix) => `${prefix}-n`).join(" or ")}, at most 9 digits`,
  });

const name = textUpTo(120);
const word = textUpTo(40);
const line = textUpTo(400);
/**
 * Values stay text, so that 4.7k is kept as it was written. Fields with a plain numeric range use
 * `between` instead.
 */
const number = word.describe("A SPICE number: 12, 1u, 4.7k, 1Meg");
const net = textUpTo(200).describe("A KiCad net name: /VIN, GND, /USB_UART/D+");

// Benches

const elementNet = textUpTo(200).describe(
  'A KiCad net name, or "bench:NAME": a node of the bench\'s own, between its elements alone',
);

/**
 * Spread into the ac and the noise analysis, so both take the same sweep fields with the same
 * limits.
 */
const frequencySweep = {
  sweep: z.enum(FREQUENCY_SWEEPS),
  points: between(1, 10000).int().describe("Points per decade (dec), octave (oct), or in all (lin)"),
  start: number,
  stop: number,
};

/**
 * `kind` picks one shape, and a fault is then reported against that shape alone. Each is strict,
 * so a field of another analysis, such as `uic` in a dc sweep, is refused.
 */
export const analysisSchema = z.discriminatedUnion("kind", [
  record({ kind: z.literal("op") }),
  record({
    kind: z.literal("dc"),
    source: word.describe("A bench V or I element, or a design source by reference"),
    start: number,
    stop: number,
    step: number,
  }),
  record({ kind: z.literal("ac"), ...frequencySweep }),
  record({
    kind: z.literal("tran"),
    step: number,
    stop: number,
    start: optional(number),
    maxStep: optional(number),
    uic: optional(z.boolean()),
  }),
  record({
    kind: z.literal("noise"),
    output: line.describe('The net, or "a,b"'),
    reference: optional(textUpTo(200)),
    source: word,
    ...frequencySweep,
  }),
]);

/**
 * The shape does not tie the id to the kind letter; benchProblem in ops.ts asks nameFault about
 * that pair when an element is new or has changed kind.
 */
const elementSchema = record({
  id: textUpTo(32).describe("Its name in the circuit, starting with its kind letter: VIN, RLOAD, ILOAD"),
  kind: z.enum(ELEMENT_KINDS),
  pos: elementNet,
  neg: elementNet,
  value: line.describe(
    'R, C, L: a value ("10", "100u"). V, I: "dc 12", "ac 1", "pulse(v1 v2 td tr tf pw per)", "sin(vo va f)", "pwl(t1 v1 t2 v2 …)", or several ("dc 5 ac 1")',
  ),
  note: optional(line),
});

/**
 * All the optional fields are allowed with every `fn` here. Whether a measure has fields its `fn`
 * does not use is asked in ops.ts, and only for measures that are new or changed, so a file that
 * already holds one still opens.
 */
const measureSchema = record({
  id: word.describe("A name for it: ripple, vout, t_rise"),
  of: line.describe("V(net), V(net,net) or I(part): through a two-terminal part or bench element, pos to neg"),
  fn: z.enum(MEASURE_FNS),
  from: optional(number),
  to: optional(number),
  at: optional(word.describe("at, gain, phase: the time, frequency or swept value at which the probe is read")),
  level: optional(
    word.describe(
      "cross: the probe’s level; the result is the x value (time, frequency, or the swept source’s value) where the probe crosses it",
    ),
  ),
  edge: optional(z.enum(["rise", "fall", "any"])),
  band: optional(word.describe('settle: "1%" of the final value, or an absolute "10m"')),
});

const checkSchema = record({
  id: word,
  measure: word,
  min: optional(number),
  max: optional(number),
  requirement: optional(word.describe("A Brief requirement it tests: REQ-3")),
  need: optional(
    textUpTo(500).describe(
      'Kept by Vesk: what that said as the check was set. "" keeps the check for what it says now',
    ),
  ),
  note: optional(line),
});

/**
 * Every option may be left out, which makes the default `{}` a valid value.
 */
const optionsSchema = record({
  temp: optional(number),
  rshunt: optional(z.boolean()),
  reltol: optional(number),
  timeout: optional(between(1, 600).int()),
  saveAll: optional(z.boolean()),
  dnp: optional(z.boolean().describe("Simulate do-not-populate parts too")),
});

/**
 * Kept apart from the id and the stamp, because the operations take these fields alone: ops.ts
 * makes its patch from them and the file's schema adds the rest. Null for `sweep` means no sweep,
 * while a sweep that is given needs at least one value.
 */
export const benchFields = record({
  name,
  scope: record({ sheets: list(textUpTo(300), 100), parts: list(word, 500) }),
  ground: net,
  elements: list(elementSchema, 60),
  overrides: list(record({ ref: word, value: line }), 100),
  exclude: list(word, 500),
  analysis: analysisSchema,
  probes: list(line, 40),
  measures: list(measureSchema, 60),
  checks: list(checkSchema, 60),
  sweep: record({
    target: word.describe("A part (R7), a bench element (VIN), or temp"),
    values: list(number, 40).min(1),
    trial: optional(
      z.boolean().describe("The values are only tried for the part: the design is judged with the part’s own"),
    ),
  }).nullable(),
  options: optionsSchema,
  notes: textUpTo(4000),
});

// RF setups

const frequency = between(1e3, 1e12).describe("Hz");
/**
 * A plain object rather than a record, so that a band can spread it beside its name and the sweep
 * can use it alone.
 */
const span = { start: frequency, stop: frequency };
/**
 * Equal ends are refused as well: a span from 1e9 to 1e9 has no width. The rule needs both ends,
 * so it sits on the record and not on either field.
 */
const rising = z.refine<{ start: number; stop: number }>(({ start, stop }) => stop > start, "stop must be above start");

/**
 * With a null tolerance and a target of 2.4 GHz, 0.5% comes to 12 MHz.
 */
const tuneSchema = record({
  target: z.discriminatedUnion("kind", [
    record({ kind: z.literal("band") }),
    record({ kind: z.literal("resonance"), f: frequency.describe("Where the antenna should resonate, Hz") }),
  ]),
  tolerance: z.number().positive().max(1e9).nullable().describe("Hz; null: 0.5% of the target"),
});

/**
 * Null is a value of its own here, standing for the default of the part's type, so each of the two
 * keys must be present.
 */
const quality = between(1, 1000).nullable();

const matchSchema = record({
  q: record({ inductor: quality, capacitor: quality }).describe(
    "At the band’s center; null: inductors 30, capacitors 60",
  ),
  parts: list(word, 8).describe('The network’s footprints ("C1", "L1", "C2"); empty: found on the board'),
});

/**
 * The cast on `ends` only gives the type a pair; it holds because length(2) has checked the array.
 * `tune` and `match` may be missing or null, and rfProblem treats both as not set. Rules that
 * depend on `kind`, such as the narrower margin, are checked there and not in this shape.
 */
export const rfFields = record({
  name,
  kind: z.enum(["feed", "antenna"]),
  net: net.nullable(),
  footprint: word.nullable().describe("An antenna’s footprint: AE1"),
  // Not a tuple: several agent programs refuse a tool whose schema has one.
  ends: z.array(textUpTo(60)).length(2).nullable().describe('The end pads: ["U4.15", "J1.1"]') as unknown as z.ZodType<
    [string, string] | null
  >,
  bands: list(record({ name: optional(textUpTo(80)), ...span }).check(rising), 8),
  sweep: record(span).check(rising).nullable(),
  margin: between(0.5, 200).nullable().describe("Mm round the feed (copper kept, 0.5–5) or the antenna (1–200)"),
  tune: optional(tuneSchema.nullable().describe("An antenna’s Tune parameters")),
  match: optional(matchSchema.nullable().describe("An antenna’s Match parameters")),
});

// Thermal cases

const powerSchema = record({
  ref: word,
  watts: between(0, 1000),
  thetaJB: between(0, 1000).nullable().default(null).describe("Junction to board, K/W (JESD51-8), from the datasheet"),
  part: optional(
    textUpTo(500).describe(
      'Kept by Vesk: the part’s value as this was given. "" keeps this for the part that is there now',
    ),
  ),
});

/**
 * A power entry without `thetaJB` is read as having null, so later code finds the key there.
 * `bench` is checked for the form of its id only; this shape cannot see whether such a bench
 * exists.
 */
export const thermalFields = record({
  name,
  ambient: between(-60, 200).describe("°C"),
  air: z.enum(["still", "fan"]),
  power: list(powerSchema, 500)
    .superRefine((power, context) => {
      // Finds the first part that already stood earlier in the list. The check is on the list and
      // not on the whole case, so it goes with the field into the patch as well as into the file's
      // schema.
      const twice = power.find(({ ref }, i) => power.findIndex((other) => other.ref === ref) < i);
      if (twice) context.addIssue({ code: "custom", message: `${twice.ref} is listed twice` });
    })
    .describe("Each part once"),
  bench: idOf("SB").nullable().describe("Power from this bench’s operating point"),
});

// The file

const rev = z.number().int().min(0);

/**
 * The same for all three kinds. Together with the id, these are the keys that contentOf takes off
 * before two items are compared, so a key added here must be taken off there too.
 */
const meta = {
  rev,
  at: z.number(),
  by: z.discriminatedUnion("kind", [
    record({ kind: z.literal("person") }),
    record({ kind: z.literal("agent"), threadId: textUpTo(80) }),
    record({ kind: z.literal("outside") }),
  ]),
};

/**
 * The spreads set the order of the keys, which serializeSim follows when it writes an item: id
 * first, then the fields, then the stamp.
 */
export const benchSchema = record({ id: idOf("SB"), ...benchFields.shape, ...meta });
export const rfSchema = record({ id: idOf("RF"), ...rfFields.shape, ...meta });
export const thermalSchema = record({ id: idOf("TH"), ...thermalFields.shape, ...meta });

/**
 * One more than MAX_ID is allowed, since the counter holds the next number: after 999999999 is
 * given out it stands at 1000000000, and such a file must still open.
 */
const counter = z
  .number()
  .int()
  .min(1)
  .refine((next) => next <= MAX_ID + 1, "at most 9 digits");

/**
 * The defaults let a file of format 1, which has neither the RF and TH counters nor their lists,
 * be read into the same document as format 2. The lists come from functions, so each document read
 * gets its own arrays to sort and push to.
 */
export const fileSchema = record({
  format: z.literal([1, 2]),
  rev,
  next: record({ SB: counter, RF: counter.default(1), TH: counter.default(1) }),
  benches: list(benchSchema, MAX_BENCHES),
  rf: list(rfSchema, MAX_RF).default(() => []),
  thermal: list(thermalSchema, MAX_THERMAL).default(() => []),
});
