// The operations on the board's layers and outline, and on where its parts go.

import { isLayoutSlug } from "@gavrovesk/protocol/layout";
import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import { unique } from "@gavrovesk/protocol/lists";
import { refuse, setCleaned, setGiven, type Touched } from "../../docstore/ops.js";
import {
  add,
  BOUNDS,
  checkNumber,
  checkReason,
  checkVia,
  type Draft,
  fresh,
  part,
  setNumbers,
  setShared,
  setTexts,
  slugged,
} from "./draft.js";

/**
 * The first operation has to bring a count; later ones change only the fields they give, though
 * roles and vias are replaced as whole lists.
 */
export function layers(draft: Draft, op: LayoutOp<"layers">): Touched {
  checkReason(draft, op);
  // Read before the next statement fills the plan in. applyLayoutOps notes the operation's base
  // revision only for an item that existed.
  const existed = draft.layout.layers !== null;
  draft.layout.layers ??= {
    count: op.count ?? refuse("count (2, 4 or 6) is required for the layer plan."),
    template: null,
    roles: [],
    vias: [],
    ...fresh(draft),
  };
  const plan = draft.layout.layers;
  setShared(plan, op);
  setGiven(plan, op, "count");
  setCleaned(plan, op, "template");
  if (op.roles)
    plan.roles = op.roles.map(({ layer, role, net = null, direction = null }) => ({ layer, role, net, direction }));
  // Each via is checked before the list is replaced, so a bad one leaves the old vias in the
  // draft.
  for (const via of op.vias ?? []) checkVia("vias", via);
  if (op.vias) plan.vias = op.vias.map(({ size, drill }) => ({ size, drill, kind: "through" }));
  return { id: "layer_plan", existed };
}

/**
 * Works like layers: a single plan, made on first use and then changed in place. Without a shape
 * the refusal throws before the assignment, so the outline stays null.
 */
export function outline(draft: Draft, op: LayoutOp<"outline">): Touched {
  checkReason(draft, op);
  const existed = draft.layout.outline !== null;
  draft.layout.outline ??= {
    shape: op.shape ?? refuse("shape (rect, rounded or polygon) is required for the outline."),
    size: null,
    radius: null,
    origin: [0, 0],
    points: null,
    ...fresh(draft),
  };
  const plan = draft.layout.outline;
  setShared(plan, op);
  setGiven(plan, op, "shape", "size", "origin", "points");
  setNumbers(plan, op, { radius: [0, 100] });
  return { id: "outline", existed };
}

/**
 * Letters or #, then digits, then at most one letter: J6 and U3A pass, J6_2 does not.
 */
const REFERENCE = /^[A-Za-z#]+\d+[A-Za-z]?$/;

/**
 * One list holds two sorts of item, told apart by the id alone: a snake_case id is a keepout,
 * anything else must be a part of the design.
 */
export function edge(draft: Draft, op: LayoutOp<"edge">): Touched {
  const { id, fixed } = op;
  checkReason(draft, op);
  const keepout = isLayoutSlug(id);
  if (!keepout && !REFERENCE.test(id))
    refuse(`${id}: an edge item is a reference (J6, H1) or a snake_case keepout id.`);
  const isHole = op.kind === "mount" || !!op.hole;
  // Has to come before part(), which would refuse the same reference with a plainer message. When
  // the names could not be read, the comparison sees undefined and the hole is let through.
  if (!keepout && isHole && draft.context.names?.refs.has(id) === false)
    refuse(`${id}: the board has no such hole yet. pcb_edit mounting_hole {at, size, ref} drills one.`);
  const known = keepout ? slugged(draft, "edge", id) : part(draft, "edge", id).known;
  // The callback runs only for a new item. Its kind comes from the operation, else from the board
  // reading, else is "other" for a part that is fixed or given edge null.
  const item =
    known ??
    add(draft, "edge", () => {
      // Any part may be kept where it stands; most of those are nothing that belongs at an edge.
      const {
        kind = fixed || (op.edge === null && !keepout) ? "other" : refuse("kind is required to add an edge item."),
        ...standing
      } = {
        ...draft.context.edges?.get(id),
        ...(op.kind && { kind: op.kind }),
      };
      // A part that is to go to another side, or to none, is not taken as it stands.
      const place = op.edge === undefined || op.edge === standing.edge ? standing : {};
      // Nulls first, then the reading over them. If a part stands at the left edge with along 12
      // and the operation says right, place is empty and along starts as null, not 12.
      const open = { edge: null, along: null, inset: null, rotation: null, hole: null, shape: null, fixed: null };
      return { id, kind, ...open, ...place };
    });
  // These setters run for new items too, so what the operation gives wins over what was read from
  // the board.
  setShared(item, op);
  setGiven(item, op, "kind", "edge", "hole", "shape");
  setNumbers(item, op, { along: [0, 2000], inset: [-50, 500], rotation: BOUNDS.rotation });
  // A refusal from here on comes after the item was added or altered. The draft keeps that change,
  // which is why a result with errors must not be saved.
  if (fixed && keepout) refuse(`${id}: only a part is fixed; a keepout has no place of its own.`);
  if (fixed === true) refuse(`${id}: fixed: true needs the part's place on the board, which could not be read.`);
  for (const coordinate of fixed?.at ?? []) checkNumber("fixed.at", coordinate, [-2000, 2000]);
  checkNumber("fixed.rotation", fixed?.rotation, BOUNDS.rotation);
  // Null clears the fixed place, while undefined leaves it as it was.
  if (fixed !== undefined) item.fixed = fixed;
  return { id, existed: known !== undefined };
}

export function region(draft: Draft, op: LayoutOp<"region">): Touched {
  const { id, box } = op;
  const known = slugged(draft, "region", id);
  checkReason(draft, op);
  const item =
    known ??
    add(draft, "region", () => {
      if (op.adopt) refuse(`${id}: adopt takes Vesk's proposed region, which could not be read; give its box instead.`);
      return {
        id,
        name: id,
        box: box ?? refuse("box [x1, y1, x2, y2] is required to add a region."),
        groups: [],
        blocks: [],
      };
    });
  setShared(item, op);
  setTexts(item, op, "name");
  setGiven(item, op, "box");
  // Replaces the whole list, keeping the first of each duplicate in the order given; an empty list
  // clears it.
  if (op.groups) item.groups = [...new Set(op.groups)];
  if (op.blocks) item.blocks = [...new Set(op.blocks)];
  return { id, existed: known !== undefined };
}

export function anchor(draft: Draft, op: LayoutOp<"anchor">): Touched {
  checkReason(draft, op);
  const { ref, known } = part(draft, "anchor", op.ref);
  const item =
    known ??
    add(draft, "anchor", () => ({ ref, region: null, position: null, rotation: null, side: "front" as const }));
  setShared(item, op);
  setGiven(item, op, "region", "side");
  // Copied by hand because the names differ: on the item, at is the time of the change, not a
  // place.
  if (op.at !== undefined) item.position = op.at;
  setNumbers(item, op, { rotation: BOUNDS.rotation });
  return { id: ref, existed: known !== undefined };
}

export function passive(draft: Draft, op: LayoutOp<"passive">): Touched {
  checkReason(draft, op);
  const { ref, known } = part(draft, "passive", op.ref);
  const item = known ?? add(draft, "passive", () => ({ ref, role: null, anchor: null }));
  setShared(item, op);
  setGiven(item, op, "role");
  setCleaned(item, op, "anchor");
  // Checks the anchor as stored after cleaning, not as sent.
  if (op.anchor) checkServes(draft, ref, item.anchor);
  return { id: ref, existed: known !== undefined };
}

/** A part stands by a pin on one of its own nets; by any other it would find no place. */
function checkServes({ context: { names } }: Draft, ref: string, anchor: string | null): void {
  // Without the design's pins nothing can be compared, so any anchor is accepted.
  const pins = names?.pins;
  if (!pins || !anchor) return;
  const net = pins.get(anchor) ?? refuse(`anchor: the design has no pin ${anchor}; name the pin it serves as REF.PIN.`);
  // The dot keeps R1 from matching the pins of R10. If C3 has pins on VDD and GND, an anchor on a
  // VDD pin passes and one on SDA is refused.
  const own = [...pins].filter(([pin]) => pin.startsWith(`${ref}.`)).map(([, own]) => own);
  if (!own.includes(net))
    refuse(
      `anchor: ${ref} has no pin on ${anchor}'s net (${net}); name a pin on one of its own nets (${unique(own).join(", ")}).`,
    );
}
