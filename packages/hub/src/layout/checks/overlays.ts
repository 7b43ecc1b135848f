// What the board view draws over the board: which parts belong together, the way power takes, each passive with its
// pin, and how far the routing steps are.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import type { LayoutOverlays, OverlayRole, RoutingOverlay } from "@gavrovesk/protocol/layout/status";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { round2 } from "@gavrovesk/protocol/rounding";
import { proposePlan } from "../../design/connectpool/plan.js";
import { activeStep, stepProgress } from "../../design/connectpool/progress.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import type { LayoutRecord } from "../model.js";
import { powerChain } from "../powerchain.js";
import { rule } from "../rules.js";
import { asPlaced, isServed, loadOf, supplyPins } from "./passives.js";
import { nearest, type PlacementFacts, pinName, placementFacts, relationWeights } from "./placed.js";
import { checkPlacement } from "./placement.js";
import { partsOf } from "./survey.js";
import { judged } from "./verdicts.js";

const MOST_RELATIONS = 24;
/** For each step, so that what the page is sent stays small. */
const MOST_OPEN = 200;
const MOST_VIAS = 100;

/**
 * Read once when the module loads. A role without an entry, such as bootstrap, gets null from
 * limitOf and is drawn without a limit.
 */
const LIMITS = new Map([
  ["decoupling", rule("LW-503").params.warn],
  ["bulk", rule("LW-505").params.warn],
  ["hot-loop", rule("LW-505").params.warn],
  ["feedback", rule("LW-507").params.max],
  ["crystal-load", rule("LW-509").params.max],
  ["esd", rule("LW-510").params.warn],
  ["pull", rule("LW-512").params.max],
  ["series", rule("LW-512").params.max],
  ["filter", rule("LW-512").params.max],
]);

/** How far from its pin a passive of that role may stand, in mm. */
export const limitOf = (role: string): number | null => LIMITS.get(role) ?? null;

/**
 * Gathers the drawing data from the same placement check that gives the verdicts, so that a part's
 * mark agrees with what is told of it. Routing needs the board alone and is therefore worked out
 * before the netlist is asked for; without either of the two, the rest stays empty.
 */
export function overlays(facts: LayoutFacts, layout: LayoutRecord, proposal: readonly ProposedClass[]): LayoutOverlays {
  const { board, netlist } = facts;
  const routing = routingOverlay(board, layout);
  if (!board || !netlist) return { relations: [], power: null, roles: [], routing };
  const placed = placementFacts(facts, layout, proposal);
  const centre = (ref: string) => partsOf(board).get(ref)?.at;
  // Cut to the first 24 before places are looked up, so pairs with an end that is not on the board
  // leave fewer lines, and no later pair moves up.
  const relations = relationWeights(netlist, placed)
    .slice(0, MOST_RELATIONS)
    .flatMap(({ a, b, weight }) => {
      const [from, to] = [centre(a), centre(b)];
      return from && to ? { a, b, weight: round2(weight), from, to } : [];
    });
  const refs = powerChain(placed.t);
  const points = refs.map(centre).filter((at) => at !== undefined);
  // Refs and points are matched by index, so one part without a place drops the whole chain: four
  // refs with three points give null.
  const power = refs.length >= 2 && points.length === refs.length ? { refs, points } : null;
  const { hits } = judged((out) => checkPlacement(out, facts, layout, proposal));
  // Holds part refs and pin names such as "U3.1" side by side; overlayRoles looks up both. Hits of
  // severity info flag nothing.
  const flagged = new Set(hits.flatMap(({ severity, target, on }) => (severity === "info" ? [] : (on ?? target))));
  // A rail without any capacitor has an infinite distance here, so its pin is flagged although the
  // check tells it only as info.
  for (const pin of supplyPins(placed)) if (!isServed(pin)) flagged.add(pin.name);
  return { relations, power, roles: overlayRoles(asPlaced(placed, board), flagged), routing };
}

function overlayRoles(placed: PlacementFacts, flagged: ReadonlySet<string>): OverlayRole[] {
  // Decoupling comes from the pins' own list, with the first capacitor of each, and stands ahead
  // of the other roles, so it wins where a part has both.
  const serving = [
    ...placed.decoupling.flatMap(({ pin, caps: [ref] }) => (ref ? { ref, role: "decoupling", anchor: pin } : [])),
    ...placed.roles.filter(({ role }) => role !== "decoupling"),
  ];
  const listed = new Map<string, OverlayRole>();
  for (const { ref, role, anchor } of serving) {
    const to = anchor && placed.pad(anchor.ref, anchor.pin);
    const near = to && nearest(placed, ref, anchor);
    // The first role that can be measured is kept. One whose anchor has no pad is passed over
    // without being listed, so a later role of the same part may still count.
    if (!near || listed.has(ref)) continue;
    const pin = pinName(anchor);
    const isLoads = loadOf(placed, ref) !== undefined;
    const [away, limit] = [round2(near.d), isLoads ? rule("LW-503").params.load : limitOf(role)];
    // A decoupling capacitor is judged with its pin, and a connector's ESD parts all at once.
    const isFar = role === "decoupling" ? flagged.has(pin) : (role === "esd" || isLoads) && away > limit!;
    // A distance beyond the limit does not by itself clear ok: outside the cases above, only a
    // flagged ref does.
    listed.set(ref, { ref, role, pin, from: near.at, to, distance: away, limit, ok: !flagged.has(ref) && !isFar });
  }
  return [...listed.values()].sort((a, b) => naturalOrder(a.ref, b.ref));
}

function routingOverlay(board: BoardFile | null, layout: LayoutRecord): RoutingOverlay {
  const overlay: RoutingOverlay = { plan: [], progress: {}, active: null, ratsnest: [], overVias: [] };
  if (!board) return overlay;
  // Set before the return below, so that a layout without steps still gets its proposed plan.
  overlay.plan = proposePlan(layout, board);
  overlay.active = activeStep(layout)?.id ?? null;
  // The filter makes a new array, so sorting leaves the record's own order alone.
  const steps = layout.steps.filter(({ state }) => state !== "deferred").sort((a, b) => a.order - b.order);
  if (steps.length === 0) return overlay;
  // Worked out once over the nets of all these steps together, then shared by each.
  const known = connectivity(board, new Set(steps.flatMap(({ nets }) => nets)));
  for (const step of steps) {
    const { id, unconnected, vias, overBudget, open, over } = stepProgress(board, step, known, layout);
    overlay.progress[id] = { id, unconnected, vias, overBudget };
    // The cut is made for each step: three steps with 250 open connections each send 600 lines,
    // while the progress entry keeps its uncut figure.
    overlay.ratsnest.push(...open.slice(0, MOST_OPEN).map((each) => ({ step: id, ...each })));
    overlay.overVias.push(...over.slice(0, MOST_VIAS).map((each) => ({ step: id, ...each })));
  }
  return overlay;
}
