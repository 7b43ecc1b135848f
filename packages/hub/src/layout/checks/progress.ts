// The routing phase: the rules on copper over every classed net, and whether the plan's steps are done (LW-614).

import { joined, plural } from "@gavrovesk/protocol/text";
import { type LayoutFacts, maskOfFacts } from "../context.js";
import type { LayoutRecord } from "../model.js";
import { drcOf } from "./reports.js";
import { judgeCopper } from "./routing.js";
import { ruleIds, type Verdicts } from "./verdicts.js";
import { NO_BOARD, some } from "./words.js";

export function routingCheck(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord) {
  const { board } = facts;
  if (!board) return out.skip(ruleIds(601, 614), NO_BOARD);
  const { steps } = layout;
  const [done, deferred] = ["done", "deferred"].map((wanted) => steps.filter(({ state }) => state === wanted).length);
  out.fact("Steps", joined([`${done} of ${steps.length} done`, !!deferred && `${deferred} deferred`], ", "));
  judgeCopper(out, { board, layout, nets: null, deltaT: layout.settings.deltaT, mask: maskOfFacts(facts) });

  const note = (target: string, text: string) => out.hit("LW-614", target, text, { severity: "info" });
  const left = steps.flatMap(({ id, title, state }) =>
    state === "done" || state === "deferred" ? [] : `${id} ${title}`,
  );
  if (left.length > 0)
    note("steps", `${left.length} of ${steps.length} steps not done: ${some(left, 6, "; ", "; …")}.`);
  const drc = drcOf(facts);
  if (steps.length === 0) out.skip("LW-614", "No routing steps recorded.");
  else if (typeof drc === "string") out.skip("LW-614", drc);
  if (typeof drc === "string") return;
  const open = drc.filter(({ source }) => source === "unconnected").length;
  if (open > 0 && steps.length > 0) note("unconnected", `DRC: ${plural(open, "unconnected item")}.`);
  out.fact("Unconnected", `${open}`);
}
