// What the Brief leaves open when an agent proposes to start the work.

import { type Brief, type Candidate, candidatesOf } from "@gavrovesk/protocol/brief/document";
import type { BriefStatus, CandidateCheck } from "@gavrovesk/protocol/brief/status";
import { entryOf } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";

const idsOf = (items: readonly { id: string }[]) => items.map(({ id }) => id).join(", ");

/**
 * Each source gives texts in a fixed order: questions, requirements, functions, candidates. An
 * empty string stands for "nothing open" and is filtered out at the end, so an empty list means
 * that nothing blocks.
 */
export function blockersOf(brief: Brief, status: BriefStatus): string[] {
  const asked = brief.questions.filter((question) => question.status === "open" && question.for === "person");
  const proposed = brief.requirements.filter((requirement) => requirement.status === "proposed").length;
  return [
    idsOf(asked),
    proposed > 0 ? `${plural(proposed, "requirement")} proposed` : "",
    ...brief.functions.map(({ id }) => openChoice(id, candidatesOf(brief, id))),
    ...brief.candidates.flatMap((candidate) => gapsOf(candidate, entryOf(status.candidates, candidate.id))),
  ].filter((blocker) => blocker !== "");
}

/**
 * One chosen candidate settles the function, whatever else is recommended. With none chosen,
 * recommended c1 and c2 for f1 give "f1: c1, c2 to accept"; a recommended one that was rejected
 * doesn't count.
 */
function openChoice(id: string, candidates: readonly Candidate[]): string {
  if (candidates.some(({ status }) => status === "chosen")) return "";
  const recommended = candidates.filter(({ status, recommended }) => recommended && status !== "rejected");
  return recommended.length > 0 ? `${id}: ${idsOf(recommended)} to accept` : `${id} has no chosen part`;
}

function gapsOf({ id, mpn, status, recommended }: Candidate, check: CandidateCheck | undefined): string[] {
  // Without a check there is nothing to report, so such a candidate adds no gap.
  if (!check || status === "rejected") return [];
  const label = `${id} ${mpn}`;
  const gap = (what: "symbol" | "footprint") => {
    const { state } = check[what];
    if (state === "missing") return `${label}: its ${what} was not found`;
    if (state === "unset") return `${label} has no ${what} set`;
    return state === "past-board" ? `${label} has its ${what} only on earlier boards` : "";
  };
  // Only a chosen or recommended part needs its symbol and footprint; a missing source is reported
  // for others too, unless they are rejected.
  const toPlace = status === "chosen" || recommended;
  return [
    ...(toPlace ? [gap("symbol"), gap("footprint")] : []),
    check.evidence === "none" ? `${label} has no source` : "",
  ];
}
