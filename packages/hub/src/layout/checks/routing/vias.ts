// How many vias a net has (LW-604), the ground vias beside a fast net's (LW-606), and vias in pads (LW-611).

import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { isCrystal } from "../../classify/names.js";
import { drainedPads, openVias } from "../../drained.js";
import type { LayoutRecord, RoutingStep } from "../../model.js";
import { rule } from "../../rules.js";
import { judged, tellOnce, type Verdicts } from "../verdicts.js";
import { mm, spot } from "../words.js";
import { groundVias, isFast, type Routed, type RoutedNet, type RoutingInput, routedOf } from "./nets.js";

/** Vias spoil these lines themselves, so that no plan can allow them more. */
const STRICT = new Set(["rf", "diff", "crystal"]);

/**
 * Counts all vias of a net against one allowance, the budget per connection times the connections.
 * Nets without vias or of a kind without a budget are passed over.
 */
export function viaBudgets(out: Verdicts, { layout, nets }: Routed) {
  const budgets = rule("LW-604").params;
  for (const net of nets) {
    const { name, row, vias, pads } = net;
    const kind = budgetKind(net);
    if (kind === null || vias.length === 0) continue;
    const planned = plannedBudget(net, layout);
    // For a strict kind the plan can only lower the rule's budget; for the others it replaces it
    // either way. Were the rule's figure 2 and the plan's 4, an RF net would be held to 2 and a
    // plain signal to 4.
    const budget = STRICT.has(kind) ? Math.min(budgets[kind], planned ?? budgets[kind]) : (planned ?? budgets[kind]);
    // Joining n pads takes n - 1 connections; the floor of 1 keeps a net with a single pad from an
    // allowance of zero. With 4 pads and a budget of 2, 6 vias pass and a seventh is told.
    const connections = Math.max(1, pads.length - 1);
    if (vias.length <= budget * connections) continue;
    const pairs = kind === "diff" ? ", in symmetric pairs" : "";
    // This holds only where a strict kind has cut the plan's figure down.
    const more = planned !== null && planned > budget ? `, though the plan allows ${planned}` : "";
    out.hit(
      "LW-604",
      name,
      `${name}: ${plural(vias.length, "via")} on ${plural(connections, "connection")}; the budget is ${budget} per connection${pairs}${more}.`,
      { at: vias[0]!.at, severity: row?.kind === "rf" ? "warning" : "info" },
    );
  }
}

function budgetKind({ row, pads }: RoutedNet) {
  const kind = row?.kind;
  // A clock net that touches a crystal falls under the strict kinds, so a plan can't loosen it.
  if (kind === "clock") return pads.some(({ part }) => isCrystal(part.reference)) ? "crystal" : "clock";
  if (kind === "rf" || kind === "diff") return kind;
  return kind === "signal" || kind === "analog" ? "signal" : null;
}

/** What the plan allows per connection: the net's step, or else its class. */
function plannedBudget({ name, row }: RoutedNet, { steps }: LayoutRecord): number | null {
  // A step without a budget of its own says nothing here, while a budget of 0 counts. Where
  // several steps name the net, the most generous wins.
  const own = steps.flatMap(({ nets, viaBudget }) => (viaBudget !== null && nets.includes(name) ? viaBudget : []));
  return own.length > 0 ? Math.max(...own) : (row?.viaBudget ?? null);
}

/**
 * The nets whose vias the check holds against the plan, though a step that the plan lacks allowed them, with what of
 * the plan could allow them, too.
 */
export function beyondPlan(input: Omit<RoutingInput, "nets">, step: RoutingStep): { net: string; allowing: string }[] {
  // Runs the same check on the step's nets under another list of steps, so both answers follow the
  // rules of `viaBudgets`.
  const { steps, classes } = input.layout;
  const over = (steps: RoutingStep[]) => {
    const routed = routedOf({ ...input, layout: { ...input.layout, steps }, nets: new Set(step.nets) });
    return judged((out) => viaBudgets(out, routed)).hits.map(({ target }) => target);
  };
  // Nets that are over budget even with the step in place are left out below, as the step's
  // allowance isn't what they lack.
  const anyway = over([...steps, step]);
  return over(steps).flatMap((net) => {
    if (anyway.includes(net)) return [];
    const own = steps.find(({ nets, viaBudget }) => viaBudget !== null && nets.includes(net));
    const row = classes.find(({ nets }) => nets.includes(net));
    // The text stops before its closing brace, so whoever uses it has to complete the call.
    return { net, allowing: own ? `step {id: "${own.id}"` : `class {id: "${row!.id}"` };
  });
}

export function returnVias(out: Verdicts, { board, layout, nets }: Routed) {
  const { pass, info } = rule("LW-606").params;
  const grounds = groundVias(board);
  const found: { name: string; at: Point; d: number; off: number }[] = [];
  for (const { name, vias } of nets.filter(isFast)) {
    // The first via without a near ground via stands for its whole net. On a board without ground
    // vias `every` holds at once, and the distance below stays infinite, which makes it a warning.
    const at = vias.find((via) => grounds.every((ground) => distance(ground, via.at) > pass))?.at;
    if (!at) continue;
    const d = grounds.reduce((least, ground) => Math.min(least, distance(ground, at)), Number.POSITIVE_INFINITY);
    found.push({ name, at, d, off: d });
  }
  // A hit has one severity, so near misses and far ones are told apart, each under a cause of its
  // own that is waived separately.
  for (const [severity, vias] of groupBy(found, ({ d }) => (d <= info ? "info" : "warning")))
    tellOnce(
      out,
      layout,
      ["LW-606", severity === "info" ? "return vias" : "far return vias"],
      vias,
      (left) => {
        const list = left.map(({ name, at, d }) => {
          const nearest = Number.isFinite(d) ? `its nearest ground via ${mm(d)} away` : "no ground via";
          return `${name}: the via at ${spot(at)} has ${nearest}`;
        });
        return `${firstFew(list, 3, "; ")}; a return via within ${pass} mm keeps the return path.`;
      },
      () => ({ severity }),
    );
}

export function viasInPads(out: Verdicts, { board, layout, only }: Routed) {
  // Here the figure only goes into the text; `drainedPads` decides which pads count.
  const least = rule("LW-611").params.pad;
  const vias = openVias(board).filter(({ net }) => !only || only.has(net ?? ""));
  const found = drainedPads(board, vias).map(({ ref, pad, at }) => ({ name: `${ref}.${pad}`, at }));
  tellOnce(out, layout, ["LW-611", "vias in pads"], found, (left) => {
    const places = left.map(({ name, at }) => `${name} at ${spot(at)}`);
    const count = plural(left.length, "via is", "vias are");
    return `${count} drilled into pads narrower than ${least} mm (${firstFew(places, 8, ", ")}); solder runs into them unless they are ordered filled.`;
  });
}
