// Where the board's parts are and belong, as an agent reads it: at its edges, in the
// floorplan, and by the pins they serve.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { joined, labelled, listed, plural } from "@gavrovesk/protocol/text";
import { tenths } from "../../layout/checks/words.js";
import {
  asPlaced,
  edgesOf,
  floorplanFor,
  modelFrom,
  partsOf,
  pinName,
  placementFacts,
  supplyPins,
  waitingForEdge,
  withBlocksNow,
} from "../../layout/checks.js";
import { type OutlineLoops, tabFor } from "../../layout/edges.js";
import type { Floorplan } from "../../layout/floorplan.js";
import { listCell, n } from "../../layout/markdown.js";
import type { LayoutRecord } from "../../layout/model.js";
import { placedApart } from "../../layout/roles/drawn.js";
import { anchorCandidates, type PinRef } from "../../layout/roles.js";
import type { Study } from "../../layout/walk/thread.js";
import { mm } from "../board-tools/tables.js";
import { table } from "../design.js";
import { type Line, tableOf } from "./format.js";

/**
 * A question that takes nothing beyond the facts, layout and proposal. The list it answers may
 * hold false or null where a sentence doesn't apply, so a condition can stand inline among the
 * lines; null in place of the whole list means that the design lacks what is read.
 */
type Reading = Study<[], Line[] | null>;

/**
 * Needs the board but no netlist. On null, `edgesView` still shows what the plan records about the
 * outline and edges.
 */
export const edges: Reading = ({ board }) => {
  if (!board) return null;
  const { outline, candidates, holes } = edgesOf(board);
  return [
    "",
    "## Vesk's reading of the board",
    outlineLine(outline),
    tableOf(
      ["Ref", "Kind", "Why", "Edge", "Inset (mm, negative over)", "Along", "Pads on board"],
      candidates.map((c) => [c.ref, c.kind, c.why, c.edge, n(c.placedInset), n(c.along), c.padsInside ? "yes" : "no"]),
    ),
    tableOf(
      ["Hole", "Size", "Drill", "Keepout r", "Inset"],
      holes.map(({ ref, size, drill, keepout, inset }) => [ref, n(size), n(drill), n(keepout ?? "none"), n(inset)]),
    ),
    "An edge item at its edge is adopted as it is; one left off an edge needs edge: null and the reason. pcb_edit edge {ref, edge, along, inset, rotation?} places a part there. A part the person placed for fit (an enclosure, a mating board) is fixed: layout_edit edge {id, fixed: true, reason} keeps its place, and nothing moves it.",
  ];
};

/**
 * Without a box there is nothing to measure, so the loops go unmentioned. Otherwise the size is
 * the difference of the box's corners: x from 10 to 60 and y from 20 to 50 read as 50 by 30 mm
 * from (10, 20). Open loops are named when there are some.
 */
function outlineLine({ box, loops, open }: OutlineLoops): string {
  if (!box) return "No outline on the board.";
  const size = `${mm(box.x2 - box.x1, 3)} × ${mm(box.y2 - box.y1, 3)}`;
  return `Outline: ${size} mm from (${box.x1}, ${box.y1}); ${plural(loops, "closed loop")}${open > 0 ? `, ${open} open` : ""}.`;
}

/** The plan's regions with their blocks as they are called now. */
export const regions: Study<[], LayoutRecord["regions"]> = (facts, layout, proposal) => {
  const model = modelFrom(facts, layout, proposal);
  // Unlike the other readings here, this one falls back to what is recorded: without a model the
  // regions come back with the blocks they were stored with.
  return (model ? withBlocksNow(layout, model) : layout).regions;
};

export const anchors: Reading = (facts, layout, proposal) => {
  // Candidates come from the netlist's topology and their places from the board, so one without
  // the other gives no answer.
  if (!facts.board || !facts.netlist) return null;
  const plan = floorplanFor(facts, layout, proposal);
  const { t, roles } = placementFacts(facts, layout, proposal);
  const footprints = partsOf(facts.board);
  // A floorplan may be lacking while candidates are not; its lines are then left out and the
  // candidate table still follows.
  return [
    ...(plan ? floorplanLines(plan, edgesFirst(facts.board, layout)) : []),
    "",
    "## Vesk's anchor candidates",
    table(
      ["Part", "Why", "On the board"],
      anchorCandidates(t, roles).map(({ ref, why }) => [ref, why, placeCell(footprints.get(ref))]),
    ),
    "pcb_edit place/rotate/flip/edge places anchors; record each with its reason (layout_edit anchor).",
  ];
};

/**
 * A part with no footprint on the board gets a dash. An angle of 0 and the front side go unsaid: a
 * part at 90° on the back reads as its position, "90°" and "back", one at 0° on the front as its
 * position alone.
 */
const placeCell = (part: FootprintInfo | undefined): string =>
  part ? joined([listCell(part.at), part.angle !== 0 && `${part.angle}°`, part.side === "back" && "back"], ", ") : "—";

/** A region follows a part only once that stands at its edge. */
function edgesFirst(board: BoardFile, layout: LayoutRecord): string | null {
  const waiting = waitingForEdge(board, layout);
  // Null rather than an empty sentence, so that `floorplanLines` can drop the line.
  if (waiting.length === 0) return null;
  const refs = waiting.map(({ ref }) => {
    // The assertion rests on `waitingForEdge` naming parts that have a footprint on this same
    // board. Where a tab fits the part, the text gives the edge and the position along it, ready
    // for pcb_edit; otherwise the reference stands alone.
    const tab = tabFor(board, partsOf(board).get(ref)!);
    return tab ? `${ref} (its gold fingers fit the tab: edge "${tab.edge}", along ${tab.along}, inset 0)` : ref;
  });
  return `Not at the board’s edge yet, where they are used from: ${refs.join(", ")}. Put them there first (pcb_edit edge {ref, edge, along, inset}), or say which may stand inside (layout_edit edge {id, edge: null, reason}), and ask again: the regions below don’t know their places.`;
}

/**
 * Tells apart blocks that got a region, blocks that stay as they are placed, blocks without room,
 * and regions already in the plan. `first` is the warning about parts not yet at their edge, or
 * null.
 */
function floorplanLines({ regions, placed, unplaced, recorded }: Floorplan, first: string | null): Line[] {
  // A box is two opposite corners as [x1, y1, x2, y2], so [10, 20, 40, 35] gives a size of 30 × 15
  // mm. The order of the cells has to match the head given to `tableOf` below.
  const rows = regions.map(({ id, name, blocks, box, why }) => [
    id,
    name,
    listCell(blocks),
    listCell(box),
    `${mm(box[2] - box[0], 1)} × ${mm(box[3] - box[1], 1)} mm`,
    why,
  ]);
  // Gates the sentences that make sense beside proposed regions: the edge warning, the blocks
  // placed without a region, and how to adopt one. Blocks without room and regions already
  // recorded are told either way.
  const proposed = regions.length > 0;
  const roomless = unplaced.map(({ id, why }) => `${id} (${why})`);
  return [
    "",
    "## Vesk's floorplan",
    proposed && first,
    tableOf(["Region", "Name", "Blocks", "Box", "Size", "Why"], rows) ??
      (placed.length > 0 && recorded.length === 0
        ? "The board is placed: its placement stands as the floorplan."
        : "No region to propose."),
    recorded.length > 0 &&
      `In the plan already, so the proposed regions keep clear of them: ${recorded.map(({ id }) => id).join(", ")}. adopt: true on one of these proposes it anew.`,
    proposed && placed.length > 0 && `Placed as they stand (no region): ${placed.map(({ id }) => id).join(", ")}.`,
    listed("No room for: ", roomless, "; ") || null,
    proposed &&
      "layout_edit region {id, adopt: true, reason} takes a region as Vesk proposes it (give box or name to change it as you take it); record your own with {id, name, box, blocks, reason}. LW-407 checks a region per block of four parts or more.",
  ];
}

/**
 * Rows shown in the role table before the rest is given as a number: with 150 parts to list, 120
 * are shown and "+30 more." follows.
 */
const MOST_ROLES = 120;

export const placement: Reading = (facts, layout, proposal) => {
  if (!facts.board || !facts.netlist) return null;
  const placed = asPlaced(placementFacts(facts, layout, proposal), facts.board);
  const { t, roles, decoupling, gap } = placed;
  // Keyed by the pin's name as `pinName` writes it, which is how the table below looks it up. The
  // two have to keep the same spelling, or a pin without a capacitor loses its "the nearest is"
  // hint.
  const nearest = new Map(supplyPins(placed).map(({ name, cap }) => [name, cap]));
  // Parts whose role is "other" are dropped before the cut, so they count neither towards the
  // limit nor in the "more" figure.
  const serving = roles.filter(({ role }) => role !== "other");
  // A distance that is not finite, as when there is nothing to measure to, is shown as a dash
  // instead of "Infinity" or "NaN".
  const padToPad = (pin: PinRef, cap = "") => {
    const d = placedApart(t, gap, pin, cap);
    return Number.isFinite(d) ? tenths(d) : "—";
  };
  return [
    "",
    "## Vesk's roles (from the netlist's topology)",
    table(
      ["Part", "Role", "Serves", "Why"],
      serving
        .slice(0, MOST_ROLES)
        .map(({ ref, role, anchor, why }) => [ref, role, anchor ? pinCell(anchor) : "—", why]),
    ),
    serving.length > MOST_ROLES && `+${serving.length - MOST_ROLES} more.`,
    "",
    "## Each supply pin’s own capacitor",
    table(
      ["Pin", "Net", "Capacitor", "Pad to pad"],
      decoupling.map(({ pin, net, caps }) => {
        const others = nearest.get(pinName(pin));
        // The pin's own capacitors come first, the nearest one is a fallback. With caps C4 and C5
        // the cell reads "C4, C5"; with none and C9 nearest, it reads "none; the nearest is C9".
        const cell = caps.join(", ") || (others ? `none; the nearest is ${others}` : "none");
        // The distance follows the same choice as the cell: to the first of the pin's own
        // capacitors, else to the nearest one. For C4 and C5 it is measured to C4, and C5's
        // distance isn't told.
        return [pinCell(pin), net, cell, padToPad(pin, caps[0] ?? others ?? "")];
      }),
    ),
    'pcb_edit place_near {ref, anchor: "U9.6"} puts a part at the nearest legal slot by the pin it serves; align and distribute line parts up.',
  ];
};

/**
 * What the design tells of one reference when the plan has no entry for it. Each finding is its
 * own line and drops out by itself, so a part without a role or block still gets a heading and its
 * place.
 */
export const part: Study<[string], Line[] | null> = (facts, layout, proposal, ref) => {
  const footprint = facts.board && partsOf(facts.board).get(ref);
  // Being on the board or in the netlist is enough. Null is left for a reference found in neither,
  // which `partView` passes on as "no such part".
  if (!footprint && !facts.netlist?.parts.some((each) => each.ref === ref)) return null;
  const { roles, decoupling } = asPlaced(placementFacts(facts, layout, proposal), facts.board);
  const role = roles.find((each) => each.ref === ref);
  // One capacitor can be listed for several supply pins, so all of them are gathered; the empty
  // array drops the pins it doesn't serve.
  const pins = decoupling.flatMap(({ pin, caps }) => (caps.includes(ref) ? pinCell(pin) : []));
  const block = modelFrom(facts, layout, proposal)?.blocks.find(({ refs }) => refs.includes(ref));
  return [
    `# ${ref} (part)`,
    "The plan records nothing of it. Vesk reads from the design:",
    role && `- Role: ${role.role}${labelled(", serves ", role.anchor && pinCell(role.anchor))} (${role.why}).`,
    pins.length > 0 && `- The capacitor of ${pins.join(", ")}.`,
    block && `- Block: ${block.id} (${block.why}).`,
    `- On the board: ${placeCell(footprint ?? undefined)}.`,
    role && "layout_edit passive {ref, role, anchor, reason} records another role or pin.",
  ];
};

/**
 * Writes a pin as reference, dot and number, the form that the place_near hint uses for its
 * anchor, followed by its function: pin 6 of U9 with function VDD becomes "U9.6 VDD".
 */
const pinCell = ({ ref, pin, fn }: PinRef): string => joined([`${ref}.${pin}`, fn], " ");
