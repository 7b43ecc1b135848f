// What is known of the panel that is ordered. The saved one may be another than the last build, and have been judged by
// the rules of another fab.

import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { DrcRules, PanelStatus } from "@gavrovesk/protocol/wire/panel";
import type { PanelFacts } from "../../panel/facts.js";
import type { measurePanel } from "../../panel/jobs.js";
import { planPanel } from "../../panel/plan.js";
import { sameRules } from "../../panel/source/project.js";
import { named } from "../../threads.js";
import type { MeasuredPanel } from "../notes/form.js";
import type { Fab } from "../registry.js";
import { fabThread } from "../thread.js";

const PANEL_JOBS = new URL("../../panel/jobs.js", import.meta.url).href;

/** `saved` is the panel that is plotted, if that is the saved one; else it is the last build. */
export async function orderedPanel(
  status: PanelStatus,
  saved: { file: string } | null,
  fab: Fab,
  rules: DrcRules | undefined,
): Promise<MeasuredPanel | null> {
  const { lastBuild } = status;
  if (!saved) {
    if (!lastBuild?.ok || !lastBuild.summary) return null;
    const { id: buildId, sourceSha, summary, settings } = lastBuild;
    const otherRules = !sameRules(lastBuild.rules, rules);
    return { buildId, sourceSha, summary, settings, saved: false, edited: false, otherRules, otherVesk: false };
  }
  const { edited, otherVesk } = status;
  const { buildId, sourceSha } = status.saved!;
  const made = madeOf(status);
  const of = { buildId, sourceSha, saved: true, edited, otherRules: !sameRules(made?.rules, rules), otherVesk };
  if (made?.summary && !edited) return { ...of, summary: made.summary, settings: made.settings };
  const args = [saved.file, status.settings, fab] as const;
  const summary = await fabThread.call(PANEL_JOBS, named<typeof measurePanel>("measurePanel"), [...args]);
  return { ...of, summary, settings: null };
}

/** What a saved panel's settings are found to be by today's fab and assembly; null where that can't be told. */
export function judgedNow(status: PanelStatus, facts: PanelFacts | null | undefined, fab: Fab): FabFinding[] | null {
  const made = madeOf(status);
  if (!made || !facts || status.stale) return null;
  return planPanel(facts, { ...made.settings, assembly: status.settings.assembly }, fab).findings;
}

const madeOf = ({ saved, lastBuild }: PanelStatus) =>
  saved?.made ?? (lastBuild?.settings && lastBuild.id === saved?.buildId ? lastBuild : null);
