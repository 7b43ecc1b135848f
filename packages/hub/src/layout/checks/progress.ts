// The routing phase: the rules on copper over every classed net, and whether the plan's steps are done (LW-614).

import type { RuleHit } from "@gavrovesk/protocol/layout/status";
import { bracketed, joined, plural } from "@gavrovesk/protocol/text";
import { errorsOf, goneNets, heldBy, shortedIn, unmeasuredIn } from "../../design/pcbedit/steps.js";
import { boardPlan } from "../boardplan.js";
import { type LayoutFacts, maskOfFacts } from "../context.js";
import type { LayoutRecord } from "../model.js";
import { drcOf, openNets, opensOf } from "./reports.js";
import { judgeCopper } from "./routing.js";
import { hit, ruleIds, type Verdicts } from "./verdicts.js";
import { NO_BOARD, some } from "./words.js";

/**
 * Judges all copper first and then uses those same verdicts to say which steps are unfinished and
 * why. The judging has to come first, since the reasons for each step are looked up among the hits
 * and impedance lines it leaves behind.
 */
export function routingCheck(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord) {
  const { board } = facts;
  if (!board) return out.skip(ruleIds(601, 614), NO_BOARD);
  const steps = layout.steps.map((step) => {
    const gone = step.state === "deferred" ? [] : goneNets(board, step);
    // A step marked done that still names gone nets counts as active again, in this copy only; the
    // record keeps its state. With five steps marked done and one of them naming a gone net, the
    // fact reads "4 of 5 done".
    return { ...step, gone, state: step.state === "done" && gone.length > 0 ? "active" : step.state };
  });
  const [done, deferred] = ["done", "deferred"].map((wanted) => steps.filter(({ state }) => state === wanted).length);
  out.fact("Steps", joined([`${done} of ${steps.length} done`, !!deferred && `${deferred} deferred`], ", "));
  const found: RuleHit[] = [];
  const lines: string[] = [];
  // Passes each hit and fact on to the real verdicts and keeps a copy, which the steps below
  // search.
  const copper: Verdicts = {
    ...out,
    hit: (...args) => {
      found.push(hit(...args));
      out.hit(...args);
    },
    fact: (label, value, more) => {
      if (more?.line !== undefined) lines.push(more.line);
      out.fact(label, value, more);
    },
  };
  const [plan, mask] = [boardPlan(layout, facts.brief), maskOfFacts(facts)];
  judgeCopper(copper, { board, layout: plan, nets: null, deltaT: layout.settings.deltaT, mask });

  const note = (target: string, text: string) => out.hit("LW-614", target, text, { severity: "info" });
  const errors = errorsOf(layout, found);
  const drc = drcOf(facts);
  const isOpen = openNets(facts, board);
  const left = steps.flatMap(({ id, title, kind, state, nets, gone }) => {
    if (state === "done" || state === "deferred") return [];
    // Impedance results are asked for only once a step's copper is complete; before that, their
    // absence says nothing new.
    const isMade = kind !== "planes" && gone.length === 0 && !nets.some(isOpen);
    const { missing } = isMade ? unmeasuredIn(layout, board, nets, { hits: found, lines }) : { missing: [] };
    const shorted = typeof drc === "string" ? [] : shortedIn({ nets }, drc);
    const held = [
      heldBy(nets, errors),
      shorted.length > 0 && `${shorted.join(", ")} shorted`,
      missing.length > 0 && `no impedance result for ${missing.join(", ")}`,
    ];
    return `${id} ${title}${bracketed(joined(held, ", "))}`;
  });
  if (left.length > 0)
    note("steps", `${left.length} of ${plural(steps.length, "step")} not done: ${some(left, 6, "; ", "; …")}.`);
  const inDesign = new Set(facts.netlist?.nets.map(({ name }) => name));
  for (const { id, gone } of steps) {
    // A gone net that the netlist still has is not told here, because the advice to rename it or
    // take it out would not fit.
    const names = gone.filter((net) => !inDesign.has(net));
    if (names.length === 0) continue;
    const text = `${id} names ${names.join(", ")}, which the design no longer has. Where a net has another name now, give the step that one; else take it out.`;
    out.hit("LW-614", id, text, { names, severity: "warning", call: "layout_edit step" });
  }
  const open = opensOf(facts);
  // Having no steps is the reason given first, even where DRC can't be read either. The
  // unconnected count is still stated for a board without steps.
  if (steps.length === 0) out.skip("LW-614", "No routing steps recorded.");
  else if (typeof open === "string") out.skip("LW-614", open);
  if (typeof open === "string") return;
  if (open.length > 0 && steps.length > 0) note("unconnected", `DRC: ${plural(open.length, "unconnected item")}.`);
  out.fact("Unconnected", `${open.length}`);
}
