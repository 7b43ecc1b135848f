// What is worked out about a Brief at every read: its candidates' checks, how far each function has come, its diagrams,
// and what does not add up.

import { countsOf, isBriefId } from "@gavrovesk/protocol/brief";
import {
  type Brief,
  type BriefFunction,
  type Candidate,
  candidatesOf,
  choiceOf,
  itemsOf,
} from "@gavrovesk/protocol/brief/document";
import type { BriefStatus, CandidateCheck, DiagramCheck, FunctionStatus } from "@gavrovesk/protocol/brief/status";
import { bracketed, joined, labelled } from "@gavrovesk/protocol/text";
import { giveWay } from "../giveway.js";
import { logFailure } from "../hub/core.js";
import { bodyOf, type CheckEnv, checkCandidate, type PlacedPart, partMpn, placedRefs } from "./checks.js";
import { checkMermaid, diagramFault, undrawn } from "./diagram.js";
import { linksOf } from "./ops/step.js";
import { checkNeeds } from "./units.js";

/** What is known of the project; null for what is not. */
export interface Surroundings {
  design: boolean;
  checks: CheckEnv | null;
  parts: readonly PlacedPart[] | null;
  /** The design's part references and net names. */
  names: ReadonlySet<string> | null;
}

export interface ChoiceFault {
  /** The function's. */
  name: string;
  text: string;
}

export async function briefStatus(brief: Brief, { design, checks, parts, names }: Surroundings): Promise<BriefStatus> {
  const [candidates, diagrams] = await Promise.all([candidateChecks(brief, checks, parts ?? []), diagramChecks(brief)]);
  return {
    rev: brief.rev,
    design,
    kicad: checks?.kicad ?? null,
    pending: checks?.pending ?? false,
    counts: countsOf(brief),
    candidates: Object.fromEntries(candidates),
    functions: Object.fromEntries(brief.functions.map((item) => [item.id, functionStatus(brief, item, parts)])),
    diagrams: Object.fromEntries(diagrams),
    warnings: warningsOf(brief, diagrams, names),
  };
}

/** One after another, giving way between them: the index answers without waiting, and there may be 600. */
async function candidateChecks(brief: Brief, checks: CheckEnv | null, parts: readonly PlacedPart[]) {
  const checked = new Map<string, CandidateCheck>();
  if (!checks) return checked;
  const byRef = new Map(parts.map((part) => [part.ref, part]));
  for (const candidate of brief.candidates) {
    await giveWay();
    const its = brief.functions.find(({ id }) => id === candidate.function);
    const placed = placedRefs(candidate, parts, its).filter((ref) => fits(candidate, byRef.get(ref)));
    const drawn = asDrawn(candidate, byRef.get(placed[0] ?? ""));
    // A candidate whose check breaks is shown without one.
    const check = await checkCandidate(drawn, checks.env, its?.needs).catch(logFailure(`Checking ${candidate.id}`));
    if (!check) continue;
    checked.set(candidate.id, { ...check, placed });
  }
  return checked;
}

/** What the candidate doesn't name, the schematic does. */
const asDrawn = (candidate: Candidate, part: PlacedPart | undefined): Candidate => ({
  ...candidate,
  symbol: candidate.symbol ?? (part?.lib || null),
  footprint: candidate.footprint ?? (part?.footprint || null),
});

async function diagramChecks(brief: Brief): Promise<Map<string, DiagramCheck>> {
  const functions = new Set(brief.functions.map(({ id }) => id));
  const checked = new Map<string, DiagramCheck>();
  for (const { id, mermaid } of brief.diagrams) {
    const check = await checkMermaid(mermaid);
    checked.set(id, check.ok ? { ...check, functions: check.nodes.filter((node) => functions.has(node)) } : check);
  }
  return checked;
}

function functionStatus(
  brief: Brief,
  { id, refs, qty }: BriefFunction,
  parts: readonly PlacedPart[] | null,
): FunctionStatus {
  const chosen = candidatesOf(brief, id).find(({ status }) => status === "chosen");
  const plain = { chosen: chosen?.id ?? null, placed: [], detail: "" };
  if (!chosen) return { state: choiceOf(brief, id), ...plain };
  if (!parts) return { state: "chosen", ...plain };

  const placed = placedRefs(chosen, parts, { refs, qty });
  const partOf = (ref: string) => parts.find((part) => part.ref === ref);
  const others = refs.flatMap((ref) => (placed.includes(ref) ? [] : (partOf(ref) ?? [])));
  const absent = refs.filter((ref) => !partOf(ref));
  const gone = absent.length > 0 && `${absent.join(", ")} not in the schematic`;
  const unfit = placed.filter((ref) => !fits(chosen, partOf(ref)));
  // Where the function names none, others may have the same value.
  const isShort = placed.length - unfit.length < qty;
  const misfits = refs.length > 0 ? unfit.filter((ref) => refs.includes(ref)) : isShort ? unfit : [];
  if (others.length > 0 || misfits.length > 0) {
    const instead = [
      ...others.map((part) => `${part.ref} has ${partMpn(part) || "no part number"}`),
      ...misfits.map((ref) => `${ref} has a footprint for ${bodyOf(partOf(ref)?.footprint ?? "")}`),
    ];
    const wanted = `chosen: ${chosen.mpn}${misfits.length > 0 ? ` (${chosenBody(chosen)})` : ""}`;
    return { state: "differs", ...plain, detail: joined([...instead, gone, wanted], "; ") };
  }
  const few = placed.length < qty && `${placed.length} of ${qty}`;
  if (placed.length === 0) return { state: "chosen", ...plain, ...(gone && { lacks: gone, detail: gone }) };
  const empty = placed.filter((ref) => partOf(ref)?.dnp);
  const unfitted = placed.length - empty.length < qty ? empty : [];
  const which = unfitted.length < placed.length ? labelled(": ", unfitted.join(", ")) : "";
  const short = [few, gone, unfitted.length > 0 && `not populated${which}`];
  const lacks = gone || (few && `${few} in the schematic`);
  const detail = `Placed: ${placed.join(", ")}${bracketed(joined(short, "; "))}`;
  const missed = { ...(lacks && { lacks }), ...(unfitted.length > 0 && { unfitted }) };
  return { state: "placed", ...plain, placed, ...missed, detail };
}

const chosenBody = ({ footprint, package: name }: Candidate) => bodyOf(footprint ?? "") ?? bodyOf(name ?? "");

/** Whether a part's footprint is for the candidate's body, as far as their names tell. */
function fits(candidate: Candidate, part: PlacedPart | undefined): boolean {
  const [wanted, drawn] = [chosenBody(candidate), bodyOf(part?.footprint ?? "")];
  return !wanted || !drawn || wanted === drawn;
}

/**
 * Where the design does not hold the part chosen for a function, or this one falls short of what the function needs.
 * With `parts` null, only the latter is known.
 */
export function choiceFaults(brief: Brief, parts: readonly PlacedPart[] | null): ChoiceFault[] {
  return brief.functions.flatMap((item) => {
    const { state, chosen, lacks, unfitted, detail } = functionStatus(brief, item, parts);
    const specs = brief.candidates.find(({ id }) => id === chosen)?.specs;
    if (!specs) return [];
    const failed = checkNeeds(item.needs, specs).filter(({ ok }) => ok === false);
    const faults = [
      ...(state === "differs" ? [detail] : []),
      ...(lacks ? [lacks] : []),
      ...(unfitted ? [`${unfitted.join(", ")} not populated`] : []),
      ...failed.map(({ text }) => text),
    ];
    return faults.length > 0 ? { name: item.name || item.id, text: faults.join("; ") } : [];
  });
}

/** The links that lead to the design, such as to a net, or nowhere. */
export function linksToDesign(brief: Brief): { id: string; link: string }[] {
  const items = itemsOf(brief);
  const ids = new Set(items.map(({ id }) => id));
  return items.flatMap(({ id, item }) => linksOf(item).flatMap((link) => (ids.has(link) ? [] : { id, link })));
}

function warningsOf(
  brief: Brief,
  diagrams: ReadonlyMap<string, DiagramCheck>,
  names: Surroundings["names"],
): BriefStatus["warnings"] {
  const warnings: BriefStatus["warnings"] = [];
  for (const { id, link } of linksToDesign(brief))
    if (isBriefId(link)) warnings.push({ id, text: `${id} links to ${link}, which is not in the Brief.` });
    else if (names && !names.has(link))
      warnings.push({ id, text: `${id} links to ${link}, which is not in the Brief or the design.` });
  for (const [id, check] of diagrams)
    if (!check.ok) warnings.push({ id, text: `${id} does not parse: ${diagramFault(check)}` });
  if (diagrams.size > 0)
    for (const id of undrawn(brief, diagrams.values())) warnings.push({ id, text: `${id} is in no diagram.` });
  return warnings;
}
