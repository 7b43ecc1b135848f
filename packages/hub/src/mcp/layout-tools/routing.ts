// The routing steps as an agent reads them: those recorded, those proposed, and what comes next.

import { activeStepId, type RoutingTier, TIER_NAMES } from "@gavrovesk/protocol/layout";
import type { LayoutStatus, PlannedStep, RoutingOverlay } from "@gavrovesk/protocol/layout/status";
import { entryOf } from "@gavrovesk/protocol/state";
import { bracketed, listed, plural } from "@gavrovesk/protocol/text";
import { heldBy } from "../../design/pcbedit/steps.js";
import { listCell, n } from "../../layout/markdown.js";
import type { LayoutRecord, RoutingStep } from "../../layout/model.js";
import { allRules } from "../../layout/rules.js";
import { TIERS, tableOf, type View, view } from "./format.js";

/**
 * Sets the plan's steps beside what the overlay knows of the board. `routing` may be absent: the
 * recorded steps are then shown without progress, and the proposed order is left out.
 */
export function routingView(layout: LayoutRecord, { routing, checks }: LayoutStatus): View {
  // Warnings and waived hits don't hold a step back, so they are taken out before `heldBy` matches
  // the errors to a step's nets. Without a routing check the list is empty and no step is held.
  const errors = (checks.routing?.hits ?? []).filter(({ severity, waived }) => severity === "error" && waived === null);
  // `toSorted` works on a copy, which leaves the record's own array in the order it is stored in.
  const rows = layout.steps
    .toSorted((a, b) => a.order - b.order)
    .map((step) => stepRow(step, routing && entryOf(routing.progress, step.id), heldBy(step.nets, errors)));
  // The hint about class rows appears while the plan has none, because the proposed order is
  // derived from them. What to do next comes last, whatever else is shown.
  const lines = [
    "# Routing",
    tableOf(["Step", "Kind", "Nets", "Layers", "Vias", "Parts", "State", "Open", "Reason"], rows) ??
      "No steps recorded yet.",
    routing?.active && `Active: ${routing.active}.`,
    ...(routing?.plan.length ? proposedOrder(routing.plan) : []),
    layout.classes.length === 0 && "Vesk proposes an order once the class rows are recorded (section classes).",
    "",
    routingNext(layout, routing),
  ];
  return view(lines, 'layout_get {id: "RS-n"} for one step', "step");
}

function stepRow(step: RoutingStep, progress: RoutingOverlay["progress"][string] | undefined, held: string): string[] {
  const { id, title, kind, nets, layers, viaBudget, refs, state, defer, reason } = step;
  // With a budget of 2, 5 vias used and 1 above it, the cell reads "5 in all; budget 2 per
  // connection, 1 on nets above it". Without progress it is just the budget, and a step with no
  // budget says "by current" without any count.
  const used = progress ? `${progress.vias} in all; ` : "";
  const over = progress?.overBudget ? `, ${progress.overBudget} on nets above it` : "";
  // A deferred step shows why it was deferred. Any other shows its state, with what holds it in
  // brackets unless it is done: errors on the nets of a finished step don't appear here.
  return [
    `${id} ${title}`,
    kind,
    nets.join(", "),
    listCell(layers),
    viaBudget === null ? "by current" : `${used}budget ${viaBudget} per connection${over}`,
    listCell(refs),
    state === "deferred" ? `deferred: ${defer ?? ""}` : state + bracketed(state !== "done" && held),
    n(progress?.unconnected ?? null),
    reason,
  ];
}

function proposedOrder(plan: readonly PlannedStep[]): string[] {
  const tiers = TIERS.map((tier) => `${tier}. ${TIER_NAMES[tier]}`).join("; ");
  // A heading goes in wherever the tier differs from that of the step before; the first step has
  // none before it and so gets one too. For two steps of one tier and one of the next, headings
  // stand before steps 1 and 3, while the numbers run on. The plan has to come grouped by tier, or
  // headings repeat.
  return [
    "",
    `## Vesk's proposed order (${plural(plan.length, "step")})`,
    `Deterministic from the classes, groups, layer plan and placement, in the routing order's tiers: ${tiers} (RF and high speed first when the board has them). Record each as layout_edit {op: "step", title, kind, nets, layers, viaBudget, refs?, reason} (change it where the board needs it, with the reason).`,
    ...plan.flatMap(({ tier, kind, title, nets, layers, viaBudget, refs }, i) => [
      ...(plan[i - 1]?.tier === tier ? [] : [tierHeading(tier)]),
      `${i + 1}. ${kind}: ${title}; nets ${nets.join(", ")}; ${layers.join(", ") || "any layer"}; vias ${viaBudget ?? "by current"}${listed("; refs ", refs)}`,
    ]),
  ];
}

function tierHeading(tier: RoutingTier): string {
  // Rules that name no tiers are passed over, so a heading lists just those tied to this tier.
  const rules = allRules().flatMap(({ id, topic, tiers }) => (tiers?.includes(tier) ? `${id} ${topic}` : []));
  return `### ${tier}. ${TIER_NAMES[tier]}${bracketed(listed("rules: ", rules))}`;
}

/**
 * Picks one of four texts: how to record a first step, that nothing is left, how to fill planes,
 * or how to route the active step. The order matters, since a plan without steps would otherwise
 * be told that every step is done.
 */
function routingNext(layout: LayoutRecord, routing: LayoutStatus["routing"]): string {
  if (layout.steps.length === 0)
    return 'layout_edit step {title, kind, nets, layers, viaBudget, refs?, reason} records a step (split, merge or reorder what is proposed with reasons). pcb_edit {op: "route_step", step} draws one when the person asks for routing.';
  const active = activeStepId(layout);
  const step = layout.steps.find(({ id }) => id === active);
  // No active step among recorded ones means that each is done or deferred. Steps whose nets still
  // have open connections are named all the same, so that "done" isn't read as fully connected.
  if (!step) {
    // planes are done with pads open that belong on them
    const open = layout.steps.flatMap(({ id }) => (routing && entryOf(routing.progress, id)?.unconnected ? id : []));
    return `Every step is done or deferred${listed("; connections are still open on the nets of ", open)}.`;
  }
  const { id, title, kind, viaBudget, refs } = step;
  // An empty layer list becomes an empty string, which the texts below replace with words of their
  // own: "their layers" for planes, a longer rule for tracks.
  const [nets, layers] = [step.nets.join(", "), step.layers.join(", ")];
  // A planes step is finished by zones that fill, not by drawn tracks, so it gets its own
  // instructions and no via budget.
  if (kind === "planes")
    return `Active: ${id} (${title}): the planes and pours of ${nets} on ${layers || "their layers"}. Draw or change the zones (pcb_edit zone, zone_edit, zone_delete); any zone step refills every zone. The step is done when each net's zone fills on its layers; pads join the planes through the vias of the decoupling and signal steps, and of this one (route_step) where no other has their net.`;
  return `Active: ${id} (${title}, ${kind}): nets ${nets}; layers ${layers || "any that is no plane (where that leaves one, the outer ones, too)"}; via budget ${viaBudget === null ? "by current" : `${viaBudget} per connection`}${listed("; parts ", refs)}. When the person asks for routing, pcb_edit {op: "route_step"} draws it (Vesk's router: every open connection of the step on its layers, at 45°, the class widths and clearances; it names what it could not draw and why, and what took more vias than the budget).`;
}
