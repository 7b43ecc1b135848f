// Which checks make up each phase, and a phase's result as people and agents are told it.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { PhaseId } from "@gavrovesk/protocol/layout";
import type { PhaseCheck, PhaseResult, RuleHit } from "@gavrovesk/protocol/layout/status";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { ImpedanceReport } from "@gavrovesk/protocol/wire/impedance";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import type { LayoutRecord } from "../model.js";
import { rulesOf } from "../rules.js";
import { checkAnchors } from "./anchors.js";
import { checkClasses } from "./classes.js";
import { checkEdges } from "./edges.js";
import { modelFrom, withBlocksNow } from "./floor.js";
import { checkChannels, checkFloorplan, checkRegions } from "./floorplan.js";
import { checkLayers } from "./layers.js";
import { checkPlacement } from "./placement.js";
import { routingCheck } from "./progress.js";
import { checkReady, lacksReferences } from "./ready.js";
import { checkReview } from "./review.js";
import { judged, RANK, type Verdicts } from "./verdicts.js";

type Check = (out: Verdicts, facts: LayoutFacts, layout: LayoutRecord, proposal: readonly ProposedClass[]) => void;

/**
 * Checks of a phase run in the listed order and write into the same `Verdicts`. The review is left
 * out because it takes the impedance report instead of the proposal; the `Exclude` in the key type
 * still makes the compiler demand a list for every other phase.
 */
const CHECKS: Record<Exclude<PhaseId, "review">, readonly Check[]> = {
  ready: [checkReady],
  classes: [checkClasses],
  layers: [checkLayers],
  edges: [checkEdges],
  anchors: [checkAnchors, checkFloorplan],
  placement: [checkPlacement, checkRegions, checkChannels],
  routing: [routingCheck],
};

/** The phases whose rules look for parts by their references. */
const PARTS_ONLY: readonly PhaseId[] = ["edges", "anchors", "placement"];

/** `impedance` is the check of the plan's controlled lines, which only the review reads. */
export function checkPhase(
  phase: PhaseId,
  facts: LayoutFacts,
  recorded: LayoutRecord,
  proposal: readonly ProposedClass[],
  impedance: ImpedanceReport | null = null,
): PhaseResult {
  // Without regions this is `false` and no model is built, so the checks get the record as it
  // stands.
  const model = recorded.regions.length > 0 && modelFrom(facts, recorded, proposal);
  const layout = model ? withBlocksNow(recorded, model) : recorded;
  const result = judged((out) => {
    const unread = PARTS_ONLY.includes(phase) && lacksReferences(facts);
    if (unread)
      out.skip(
        rulesOf(phase).map(({ id }) => id),
        unread,
      );
    else if (phase === "review") checkReview(out, facts, layout, impedance);
    else for (const check of CHECKS[phase]) check(out, facts, layout, proposal);
  });
  // The lock is read from the board's footprints, so without a board the hits go out as they were
  // judged.
  return facts.board ? { ...result, hits: withoutMoves(result.hits, facts.board, layout) } : result;
}

/**
 * The reference has to be the first key of the call: `place_near {ref: "C4", ...` yields C4, while
 * a call that opens with another key yields nothing. There is no `g` flag, so `exec` carries no
 * position over from one hit to the next.
 */
const MOVES = /\bplace(?:_near)? \{ref: "([^"]+)"/;

/** The hits without calls that would be refused: nobody but the person moves what is locked, or fixed by the plan. */
function withoutMoves(hits: readonly RuleHit[], board: BoardFile, layout: LayoutRecord): RuleHit[] {
  // A hit with no call, or with one that moves nothing, leaves `ref` undefined; both tests below
  // are then false and the hit passes through unchanged.
  const fixed = new Set(layout.edges.flatMap((item) => (item.fixed ? item.id : [])));
  return hits.map((hit) => {
    const [, ref] = MOVES.exec(hit.call ?? "") ?? [];
    const isLocked = ref !== undefined && board.footprint(ref)?.locked === true;
    // Where the plan has fixed it, it may go back to.
    const isFixed = ref !== undefined && fixed.has(ref) && hit.rule !== "LW-308";
    if (!isLocked && !isFixed) return hit;
    // The `call` key is dropped altogether, and the text gains the reason instead. A part both
    // locked and fixed is described as locked.
    const { call: _, ...told } = hit;
    return { ...told, text: `${hit.text} ${ref} is ${isLocked ? "locked in KiCad" : "fixed in the plan"}.` };
  });
}

/**
 * Turns one result into the record of a check. A rule passes when neither a hit nor a skip names
 * it, so a waived hit still keeps its rule from passing, though it no longer blocks. With five
 * rules, one hit twice and another skipped, `named` holds two and `pass` is 3.
 */
export function phaseCheck(
  phase: PhaseId,
  { hits, skipped, facts }: PhaseResult,
  { at, kicad, boardSha }: Pick<PhaseCheck, "at" | "kicad" | "boardSha">,
): PhaseCheck {
  const rules = rulesOf(phase).map(({ id }) => id);
  const named = new Set([...hits, ...skipped].map(({ rule }) => rule));
  // Hits follow the phase's own rule order, then the graver severity, then the target's name.
  // `toSorted` copies, so the result handed in keeps its order.
  return {
    phase,
    at,
    kicad,
    boardSha,
    rules,
    pass: rules.filter((id) => !named.has(id)).length,
    hits: hits.toSorted(
      (a, b) =>
        rules.indexOf(a.rule) - rules.indexOf(b.rule) ||
        RANK[b.severity] - RANK[a.severity] ||
        naturalOrder(a.target, b.target),
    ),
    blocking: hits.filter(({ severity, waived }) => severity === "error" && waived === null).length,
    skipped,
    facts,
  };
}
