// The layout's checks as an agent reads them.

import { toAgent } from "@gavrovesk/protocol/advice";
import { PHASES } from "@gavrovesk/protocol/layout";
import type { LayoutStatus, PhaseCheck, RuleHit, RuleSeverity } from "@gavrovesk/protocol/layout/status";
import { bracketed, listed, plural } from "@gavrovesk/protocol/text";
import { RANK } from "../../layout/checks.js";
import { n } from "../../layout/markdown.js";
import type { LayoutRecord } from "../../layout/model.js";
import { rulesOf } from "../../layout/rules.js";
import { groupName, type Line, linesOf, tableOf, type View, view } from "./format.js";

/**
 * Writes the results of the layout's check groups at three depths: one group in full with its
 * facts and rules, all groups with their tables of hits, or a line for each group with its first
 * errors. The two longer forms share checkLines, and all three take their counts of errors and
 * warnings from `faults`. A waived hit is left out of the warnings and notes counted, but stays in
 * the tables with its waiver.
 */
export function groupCheck(check: PhaseCheck): string {
  const rules = rulesOf(check.phase).map(({ id, text }) => `${id} ${text}`);
  return linesOf([
    `# ${groupName(check.phase)}: check`,
    ...check.facts.map(({ label, value }) => `- ${label}: ${value}`),
    ...checkLines(check, 60),
    `Rules: ${rules.join("; ")}`,
  ]);
}

export function checksView(_layout: LayoutRecord, { checks }: LayoutStatus): View {
  // PHASES sets the order, and a group without a result is still named, so that its absence does
  // not pass for a clean check.
  const groups = PHASES.flatMap((phase) => {
    const check = checks[phase];
    return [`## ${groupName(phase)}`, ...(check ? checkLines(check, 40) : ["Not available."])];
  });
  return view(["# Checks", ...groups], "layout_check {group}");
}

const MOST_ERRORS = 4;

/** Every group in a line, with its first errors. */
export const checksInBrief = ({ checks }: LayoutStatus): string[] =>
  PHASES.flatMap((phase) => {
    const check = checks[phase];
    if (!check) return `- ${groupName(phase)}: not run.`;
    // A rule that is counted elsewhere or ran in part is not "not run"; only the remaining skipped
    // rules are.
    const unknown = check.skipped.filter(({ counted, partly }) => !counted && !partly).length;
    const notRun = unknown > 0 ? `, ${unknown} not run` : "";
    const errors = standing(check, "error");
    // With six errors, four are written out and "+2 more" points to the group's full check. Zero
    // or less adds no line.
    const more = errors.length - MOST_ERRORS;
    return [
      `- ${groupName(phase)}: ${faults(check)}${notRun}.`,
      ...errors.slice(0, MOST_ERRORS).map((hit) => `  - ${hit.rule} ${hit.target}: ${toAgent(hit)}`),
      ...(more > 0 ? [`  - +${more} more: layout_check {group: "${phase}"}`] : []),
    ];
  });

/**
 * A hit stands as long as no waiver is recorded on it.
 */
const standing = ({ hits }: PhaseCheck, wanted: RuleSeverity): RuleHit[] =>
  hits.filter(({ severity, waived }) => severity === wanted && waived === null);

function faults(check: PhaseCheck): string {
  // These are among the errors, not on top of them: the total comes from `check.blocking`, and the
  // bracket says how many stem from ERC or DRC.
  const kicads = standing(check, "error").filter(({ also }) => also === "erc" || also === "drc").length;
  const errors = plural(check.blocking, "error") + bracketed(kicads > 0 && `${kicads} of KiCad's own checks`);
  return `${errors}, ${plural(standing(check, "warning").length, "warning")}`;
}

function checkLines(check: PhaseCheck, most: number): Line[] {
  const { pass, skipped } = check;
  // Reasons of rules that are counted elsewhere go into the summary line; the other skipped rules
  // get a line each at the end.
  const elsewhere = skipped.flatMap(({ why, counted }) => (counted ? why : []));
  // A thousand notes must not hide an error.
  const hits = check.hits.toSorted((a, b) => RANK[b.severity] - RANK[a.severity]);
  const waived = hits.filter((hit) => hit.waived !== null).length;
  // Rows are cut only after sorting by severity, which is what makes "none heavier than these"
  // true: 75 hits with `most` at 60 leave "+15 more". The sort works on a copy, so the check's own
  // order is untouched.
  return [
    `Check: ${pass} pass, ${faults(check)}, ${standing(check, "info").length} info${waived > 0 ? `, ${waived} waived` : ""}${listed(". Not among them: ", elsewhere, " ")}`,
    tableOf(
      ["Rule", "Severity", "Target", "Finding", "Waiver"],
      hits.slice(0, most).map((hit) => [hit.rule, hit.severity, hit.target, toAgent(hit), n(hit.waived)]),
    ),
    hits.length > most && `+${hits.length - most} more, none heavier than these`,
    ...skipped.flatMap(({ rule, why, counted, partly }) =>
      counted ? [] : `${partly ? "Run in part" : "Not run"}: ${rule}: ${why}`,
    ),
  ];
}
