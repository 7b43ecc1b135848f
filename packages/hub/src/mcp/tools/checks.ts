// KiCad's electrical and design rules checks.

import {
  beyondListText,
  type CheckReport,
  type Design,
  type Finding,
  findingKinds,
  partErrors,
  partErrorsText,
} from "@gavrovesk/protocol/kicad/reports";
import { plural } from "@gavrovesk/protocol/text";
import { z } from "zod";
import { referenceHint, reliefHint } from "../../design/pcbedit/findings.js";
import { unwritable } from "../../hub/edits.js";
import { oldFillErrors } from "../../hub/oldfills.js";
import { needKicad } from "../../hub/services.js";
import { runChecks } from "../../kicad/checks.js";
import { within } from "../../within.js";
import { lines, text } from "../answers.js";
import { designOf, table } from "../design.js";
import { progressLine } from "../progress.js";
import { READS, tool } from "../registry.js";

/** Agents give a call up after a minute, which KiCad needs for a large board. */
const PATIENCE_MS = 50_000;

/**
 * Starts the checks, waits for PATIENCE_MS at most and has checksAnswer word the report. Errors
 * that come from out-of-date zone fills are counted apart, so that the agent does not go looking
 * for their cause in the layout.
 */
export const checksRun = tool(
  "checks_run",
  {
    title: "Run ERC and DRC",
    description:
      "Runs KiCad's electrical and design rules checks with the project's own settings and sums them up. Files unchanged since their last check answer at once; refresh: true runs KiCad again whatever is kept.",
    inputSchema: z.object({
      limit: z.int().min(1).max(200).optional().describe("Findings to list (default 40)"),
      refresh: z.boolean().optional().describe("Run KiCad again (default: only if the files changed)"),
    }),
    annotations: READS,
  },
  async (chat, { limit = 40, refresh = false }, request) => {
    const { root, design, projectId, plan } = await designOf(chat);
    const { tell, end } = progressLine("checks_run", "Running ERC and DRC", chat, request);
    const onLeft = (check: string) => tell(`only ${check} is left`);
    const run = runChecks(root, design, await needKicad(chat.hub), { fresh: refresh, onLeft });
    // The time limit ends the waiting and not `run`, which goes on. The progress line is ended
    // either way, also when the checks throw.
    const report = await within(run, PATIENCE_MS).finally(end);
    // The answer asks for a call without refresh, since refresh would have KiCad start anew and
    // not use what is being worked out now.
    if (!report)
      return text(
        "KiCad is still checking this design. The checks go on: call checks_run again, without refresh, for their result.",
      );
    const { length: old } = await oldFillErrors(chat.hub, root, design, report.findings);
    // Whether the board can be written is asked last, and only if there are old fills and the chat
    // is no Plan chat. null means that nothing stands against writing.
    const mayEdit = old > 0 && !plan && (await unwritable(chat.hub, projectId)) === null;
    return text(checksAnswer(report, limit, design, old > 0 ? oldFillsLine(old, mayEdit) : ""));
  },
);

/** `mayEdit` tells whether the chat may write the board. */
function oldFillsLine(count: number, mayEdit: boolean): string {
  // pcb_edit is offered only to a chat that may use it; the others are told just the way through
  // KiCad.
  const byCall = mayEdit ? "by the next pcb_edit that changes copper or moves a part, or " : "";
  return `DRC errors: ${count} by zone fills that are out of date. They go as KiCad fills the zones anew: ${byCall}once the person fills all zones in KiCad (key B) and saves. Order files are made with new fills in any case.`;
}

/** `oldFills` tells of the errors that old zone fills are at fault for. */
export function checksAnswer(
  { findings, problems }: CheckReport,
  limit: number,
  { sch, pcb }: Pick<Design, "sch" | "pcb">,
  oldFills = "",
): string {
  // Excluded findings are left out of the counts, the types and the table. They remain in the
  // Excluded number, and beyondListText is given the full list.
  const live = findings.filter(({ excluded }) => !excluded);
  // Counts two severities, errors and warnings. A live finding of another severity would still
  // show under “By type” and in the table.
  const counted = (of: (finding: Finding) => boolean) => {
    const count = (severity: Finding["severity"]) =>
      live.filter((finding) => of(finding) && finding.severity === severity).length;
    return `${plural(count("error"), "error")}, ${plural(count("warning"), "warning")}`;
  };
  const types = new Map<string, number>();
  // The source is part of the key, so that a type which ERC and DRC share is counted for each.
  for (const { source, type } of live) types.set(`${source} ${type}`, (types.get(`${source} ${type}`) ?? 0) + 1);
  // Most frequent first. The sort is stable, so types with equal counts stay in the order in which
  // they were first found.
  const byCount = [...types].sort(([, a], [, b]) => b - a).map(([type, count]) => `${type} ×${count}`);
  // Folding comes before the limit, so 60 missing footprints of one kind take one row of the 40.
  // “…and N more” therefore counts rows and not findings.
  const all = findingKinds(live).flatMap(asRows);
  const rows = all.slice(0, limit);
  const more = all.length - rows.length;
  /** No errors is not what a check says that did not run. */
  const outcome = (check: "ERC" | "DRC", file: string | null, lacking: string, of: (finding: Finding) => boolean) => {
    // A missing file is told apart from a check that had problems, and neither is given as “0
    // errors”.
    if (file === null) return `No ${check} ran: the design has no ${lacking}.`;
    return problems.some((problem) => problem.check === check.toLowerCase())
      ? `${check} did not run.`
      : `${check}: ${counted(of)}.`;
  };
  const ofParts = partErrorsText(partErrors(live));
  return lines([
    `${outcome("ERC", sch, "schematic", isErc)} ${outcome("DRC", pcb, "board", (finding) => !isErc(finding))} Excluded in the project: ${findings.length - live.length}.`,
    ofParts && `DRC errors: ${ofParts}.`,
    oldFills,
    problems.length > 0 ? `Problems running the checks: ${problems.map(({ text }) => text).join("; ")}` : "",
    `By type: ${byCount.join(", ") || "none"}`,
    beyondListText(findings),
    reliefHint(live) ?? "",
    referenceHint(live) ?? "",
    rows.length > 0
      ? table(
          ["Severity", "Check", "Type", "Description", "Items", "File"],
          rows.map(({ severity, source, type, description, items, file }) => [
            severity,
            source,
            type,
            description,
            items
              .map((item) => item.description)
              .join("; ")
              .slice(0, 160),
            file ?? "",
          ]),
        )
      : "No findings.",
    more > 0 ? `…and ${more} more (raise limit).` : "",
  ]);
}

/** Before the parts are brought to the board, each of them is missing there. */
function asRows(kind: readonly Finding[]): readonly Finding[] {
  // Takes the word after “Missing footprint”, so “Missing footprint R1” gives R1. Other
  // descriptions give nothing and leave `refs` shorter than `kind`.
  const refs = kind.flatMap(({ description }) => /^Missing footprint (\S+)/.exec(description)?.[1] ?? []);
  // Folds only if at least two findings are there and each of them matched; otherwise the findings
  // that did not match would vanish from the table.
  if (refs.length < 2 || refs.length < kind.length) return kind;
  // R1, C2 and U3 become the one row “Missing footprints: R1, C2, U3”, which keeps the other
  // fields of the first finding.
  return [{ ...kind[0]!, description: `Missing footprints: ${refs.join(", ")}` }];
}

/**
 * Splits the findings in two for the outcome line: what is not from ERC is counted as DRC.
 */
const isErc = ({ source }: Finding): boolean => source === "erc";
