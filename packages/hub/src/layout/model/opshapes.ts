// The shapes of the plan's operations, as agents and as the person send them. Unlike the file's, they refuse a field
// that they do not know: its sender meant something by it.

import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import { z } from "zod";
import { parseOpList, record, textUpTo as text } from "../../docstore/format.js";
import { LIMITS } from "../model.js";
import { BOX, exactly, POINT, WORDS } from "./shapes.js";

/**
 * Sets only an upper bound, so an empty list passes. Where at least one entry is needed, as in
 * `opList`, the caller adds that.
 */
const list = <Shape extends z.ZodType>(shape: Shape, max: number) => z.array(shape).max(max);
const number = z.number();
/**
 * Accepts null but not a missing field. Whether a field may be left out depends on which argument
 * of `op` it stands in, so a sender can tell "set to nothing" (null) from "not mentioned".
 */
const maybeNumber = number.nullable();
const viaBudget = number.int().nullable();
const name = text(40);
const numberedId = text(20);
const title = text(LIMITS.title);
const net = text(200);
const nets = list(net, LIMITS.nets);
const layers = list(text(20), 32);
/**
 * Nested objects are strict as well: a size of 0.6 with a drill of 0.3 passes, but the `kind` that
 * a via has in the file is refused here, where it can't be chosen.
 */
const via = z.strictObject({ size: number, drill: number });
const reason = text(LIMITS.reason).describe("Why, with its evidence: a datasheet page, a net, a rule");

/**
 * Puts together one operation's shape. The literal in `op` is what the unions below choose by, and
 * `Kind` keeps it as that exact word in the type. `reason` is spread last, so every operation
 * built here takes one with the same limit and description; `remove` is written out by itself and
 * takes none.
 */
const op = <Kind extends string, Required extends z.ZodRawShape, Optional extends z.ZodRawShape>(
  kind: Kind,
  required: Required,
  optional: Optional,
) => record({ op: z.literal(kind), ...required }, { ...optional, reason });

/** Items of all kinds share their ids. */
const ownId = name.describe(
  "snake_case, and no class row's, group's, region's or keepout's already: with a class can, can_bus",
);

/**
 * One shape serves both a new item and a change to an existing one, so it can't demand what only a
 * new one needs: a class operation with just id usb and a width passes without `kind` or `kicad`,
 * and only the descriptions tell the sender of that need. Some names differ from the file's: an
 * anchor's `at` is a point like the file's `position`, a decision's `group` takes the words of
 * `phase`, and a step names the one it follows in `after` where the file has a number in `order`.
 */
const FIELDS = {
  class: op(
    "class",
    { id: name.describe("snake_case row id: rf_50, usb, pwr_3v3") },
    {
      adopt: z.boolean().describe("Take Vesk’s proposed row with this id (layout_get section classes lists them)"),
      kind: WORDS.classKind.describe("A new row needs it, unless it is adopted"),
      kicad: name.describe("The KiCad net class it writes; Default for none. A new row needs it, unless it is adopted"),
      nets: nets.describe("Full net names"),
      pairs: list(exactly<[string, string]>(2, net), 100).describe("[P, N] for differential pairs"),
      current: maybeNumber.describe("A, continuous"),
      voltage: maybeNumber.describe("V, highest to ground; of AC its peak (250 V AC: 354)"),
      target: z
        .strictObject({ mode: WORDS.mode, ohms: number, tolerance: number.describe("A fraction: 0.1 for ±10%") })
        .nullable(),
      rate: text(120).nullable(),
      width: maybeNumber.describe("mm"),
      clearance: maybeNumber.describe("mm"),
      via: via.nullable(),
      pair: z.strictObject({ width: number, gap: number }).nullable(),
      layers: layers.nullable(),
      viaBudget,
    },
  ),
  group: op("group", { id: ownId }, { name: title, kind: WORDS.groupKind, nets, refs: list(name, 200) }),
  layers: op(
    "layers",
    {},
    {
      count: WORDS.count,
      template: name.nullable(),
      roles: list(
        record(
          { layer: text(20), role: WORDS.layerRole },
          { net: net.nullable(), direction: WORDS.direction.nullable() },
        ),
        32,
      ),
      vias: list(via, 8),
    },
  ),
  outline: op(
    "outline",
    {},
    {
      shape: WORDS.outline,
      size: POINT.nullable(),
      radius: maybeNumber,
      origin: POINT,
      points: list(POINT, 500).nullable(),
    },
  ),
  edge: op(
    "edge",
    { id: name.describe("A reference (J6, H1) or a snake_case keepout id") },
    {
      kind: WORDS.edgeKind,
      edge: WORDS.edge.nullable(),
      along: maybeNumber,
      inset: maybeNumber,
      rotation: maybeNumber,
      hole: z.strictObject({ size: WORDS.screw, drill: number, keepout: number }).nullable(),
      shape: z.strictObject({ kind: WORDS.keepout, points: list(POINT, 200), layers }).nullable(),
      fixed: z
        .union([z.literal(true), z.strictObject({ at: POINT, rotation: number, side: WORDS.side })])
        .nullable()
        .describe(
          "true: the part stays where the board has it now, placed by the person for fit; Vesk never moves it. null: no longer fixed.",
        ),
    },
  ),
  region: op(
    "region",
    { id: ownId },
    {
      name: title,
      box: BOX,
      groups: list(name, 50),
      blocks: list(name, 50).describe("The blocks it holds (layout_get section blocks)"),
      adopt: z
        .literal(true)
        .describe("Takes Vesk's proposed region of this id as it stands (layout_get section anchors)"),
    },
  ),
  anchor: op(
    "anchor",
    { ref: name },
    {
      region: name.nullable(),
      at: POINT.nullable().describe("Board mm, y down"),
      rotation: maybeNumber,
      side: WORDS.side,
    },
  ),
  passive: op(
    "passive",
    { ref: name },
    { role: WORDS.passiveRole.nullable(), anchor: text(60).nullable().describe('The pin it serves ("U9.6")') },
  ),
  step: op(
    "step",
    {},
    {
      id: numberedId,
      title,
      kind: WORDS.stepKind,
      nets: list(net, LIMITS.stepNets),
      layers,
      viaBudget,
      refs: list(name, 16).describe("The parts the step serves (a decoupling step’s IC)"),
      after: numberedId.nullable().describe("The step it follows; null for first"),
      defer: text(LIMITS.reason).nullable().describe("Defer it, with why; null to undefer"),
    },
  ),
  decision: op(
    "decision",
    {},
    {
      id: numberedId,
      group: WORDS.phase.describe("The group of checks it belongs to"),
      title,
      text: text(LIMITS.text),
      links: list(text(80), LIMITS.links),
      agreed: z
        .literal(true)
        .describe(
          "Only when the person's own words in this chat settle it; pressing Start doesn't. Without it the decision is a note.",
        ),
      status: z.literal("superseded"),
    },
  ),
  waiver: op("waiver", { rule: text(10).describe("LW-nnn"), target: text(200).describe("What the hit names") }, {}),
  remove: z.strictObject({ op: z.literal("remove"), id: text(200) }),
};

/** What the person may send beyond an agent's fields. */
const base = { base: number.int().min(0).optional() };
/**
 * Agents have no such field: the status of a planned item, proposed or accepted, is the person's
 * to send. Being optional, it can be left out of an operation that changes other things.
 */
const planned = { ...base, status: WORDS.status.optional() };

/**
 * An operation list holds from 1 to `LIMITS.ops` entries, for agents and the person alike; an
 * empty one is a fault and not a change of nothing.
 */
const opList = <Shape extends z.ZodType>(shape: Shape) => list(shape, LIMITS.ops).min(1);
/**
 * The union's type asks for at least one member that is certain to be there, which the array from
 * `Object.values` can't promise. Naming the class shape first meets that.
 */
const { class: classOp, ...others } = FIELDS;

/**
 * Takes in whatever `FIELDS` holds, so an operation added there reaches agents at once, whereas
 * `personOps` needs a line of its own for it. The union looks at `op` first and then checks only
 * that shape, so a fault concerns the operation that was meant.
 */
export const layoutEditInput = z.object({
  ops: opList(z.discriminatedUnion("op", [classOp, ...Object.values(others)])),
});

/**
 * `extend` adds fields to the agents' shape and replaces those of the same name. That matters for
 * a decision's status: an agent may send only superseded, while the person may also send proposed
 * or accepted. A step takes `reviewed` besides, which agents can't set. Waivers and removals get
 * `base` but no status. The declared type has the compiler hold the result against `LayoutOp`.
 */
const personOps: z.ZodType<LayoutOp[]> = opList(
  z.discriminatedUnion("op", [
    FIELDS.class.extend(planned),
    FIELDS.group.extend(planned),
    FIELDS.layers.extend(planned),
    FIELDS.outline.extend(planned),
    FIELDS.edge.extend(planned),
    FIELDS.region.extend(planned),
    FIELDS.anchor.extend(planned),
    FIELDS.passive.extend(planned),
    FIELDS.step.extend({ ...planned, reviewed: z.boolean().optional() }),
    FIELDS.decision.extend({ ...base, status: WORDS.decisionStatus.optional() }),
    FIELDS.waiver.extend(base),
    FIELDS.remove.extend(base),
  ]),
);

/** The person's list of operations. */
export const parseLayoutOps = (input: unknown) => parseOpList<LayoutOp>(personOps, input);
