// The placed board as a whole: courtyards and keepouts, the outline, the sides, and the ratsnest (LW-501 to LW-515; the
// passives' rules among them are in passives.ts and grounds.ts).

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf, footprintChords, rectGap } from "@gavrovesk/kicad/geometry";
import { segmentSegment } from "@gavrovesk/kicad/route";
import { once } from "@gavrovesk/kicad/util";
import { type Box, boxesMeet, centreOf } from "@gavrovesk/protocol/box";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, sortedNames, sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { firstFew, joined, plural } from "@gavrovesk/protocol/text";
import { WEIGHT } from "../blocks.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import { isForEdge, rimOf } from "../edges.js";
import { insetsOf } from "../floorplan/boxes.js";
import type { LayoutRecord } from "../model.js";
import { isMechanical, isTestPoint } from "../roles/parts.js";
import { partIs } from "../roles/topology.js";
import { rule } from "../rules.js";
import { lengthOf, shortestTree } from "../tree.js";
import { facingAway } from "./facing.js";
import { edgePartsOf } from "./floor.js";
import { groundVias, hotLoopReturns } from "./grounds.js";
import { checkPassives, pinsWithCapacitor } from "./passives.js";
import { kindsOf, type PlacementFacts, placementFacts, stands } from "./placed.js";
import { drcOf, findingAt, findingText, refIn, tellOverlaps } from "./reports.js";
import { isFinger } from "./rim.js";
import { isLeaded, offBoard, outlineOf, padsByNet, partsOf, yardsOf } from "./survey.js";
import { capacitorPins, withoutCapacitor } from "./uncapped.js";
import { type Instance, RANK, ruleIds, severityOf, tellOnce, type Verdicts } from "./verdicts.js";
import { lacking, some, spot } from "./words.js";

/**
 * One recorded call on a `Verdicts`, to be repeated on whichever one is passed in.
 */
type Telling = (out: Verdicts) => void;

/** What was told last, and from what. */
const told = new WeakMap<LayoutFacts, { from: string; all: readonly Telling[] }>();

/** The overlay asks for the same again after its phase, which takes seconds on a large board. */
export function checkPlacement(
  out: Verdicts,
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
) {
  // The facts are matched by identity, the layout and the proposal by content, so equal copies of
  // those two still find the earlier findings. Each facts object holds one entry, and a different
  // layout or proposal replaces it.
  const from = JSON.stringify([layout, proposal]);
  let known = told.get(facts);
  if (known?.from !== from) {
    const all: Telling[] = [];
    // Stands in for the real `Verdicts`: it stores each call with its arguments and passes nothing
    // on, so the findings are not bound to the `out` of the first caller.
    const note: Verdicts = {
      hit: (...args) => all.push((to) => to.hit(...args)),
      skip: (...args) => all.push((to) => to.skip(...args)),
      fact: (...args) => all.push((to) => to.fact(...args)),
    };
    // The entry is stored only once `findAll` has returned; if it throws, no half-filled list is
    // left to be replayed.
    findAll(note, facts, layout, proposal);
    told.set(facts, (known = { from, all }));
  }
  // New and remembered findings both reach `out` here, in the order they were found.
  for (const tell of known.all) tell(out);
}

function findAll(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord, proposal: readonly ProposedClass[]) {
  const { board, netlist } = facts;
  // The rules need both the board and the netlist; with either one absent the whole range is
  // skipped and no facts are given.
  if (!board || !netlist) return out.skip(ruleIds(501, 515), lacking(board));
  const placed = placementFacts(facts, layout, proposal);
  const { t, roles } = placed;
  const counts = [...groupBy(roles, ({ role }) => role)].sort(([, a], [, b]) => b.length - a.length);
  out.fact("Roles", counts.map(([role, parts]) => `${parts.length} ${role}`).join(", ") || "none");
  const near = pinsWithCapacitor(board, placed);
  out.fact(
    "Supply pins",
    `${capacitorPins(t).length}, ${near.length} with a capacitor within ${rule("LW-503").params.warn} mm`,
  );

  kicadsFindings(out, facts, layout, edgePartsOf(board, layout));
  // Both rules measure against the outline's box, and `fromRim` relies on it being there, so they
  // run only in the other branch.
  const { box } = outlineOf(board);
  if (!box) out.skip(["LW-502", "LW-515"], "No outline.");
  else {
    backFromEdge(out, board, box, placed, layout);
    allOnBoard(out, board, placed);
  }
  // This only notes the skipped rules; the calls below are still made.
  if (![...t.parts.keys()].some((ref) => stands(board, ref)))
    out.skip(["LW-503", "LW-505", "LW-506", "LW-507", "LW-510", "LW-512"], "No part has its place on the board yet.");
  checkPassives(out, board, placed, layout);
  withoutCapacitor(out, placed, layout);
  facingAway(out, board, placed);
  groundVias(out, board, placed);
  hotLoopReturns(out, board, placed);
  oneSide(out, board, placed, layout);
  ratsnest(out, board, placed);
}

function kicadsFindings(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord, atEdge: ReadonlySet<string>) {
  const drc = drcOf(facts);
  // A string in place of the findings is the reason there are none, and it becomes the text of the
  // skip.
  if (typeof drc === "string") return out.skip(["LW-501", "LW-513"], drc);
  const overlaps: { name: string; at: Point | null; finding: Finding }[] = [];
  const barred: typeof overlaps = [];
  for (const finding of drc) {
    // An overlap is left to the other rule only when all its parts belong at the edge; one between
    // an edge part and an ordinary part is told here. An item without a readable reference shows
    // as "?", as in "R1/?". Forbidden items count only if some description mentions a footprint or
    // something like "of R12".
    const items = finding.items.map(({ description }) => description);
    if (finding.type === "courtyards_overlap") {
      const refs = items.map((item) => refIn(item) ?? "?");
      // LW-306 tells of those.
      if (!refs.every((ref) => atEdge.has(ref)))
        overlaps.push({ name: refs.join("/"), at: findingAt(finding), finding });
    } else if (finding.type === "items_not_allowed" && items.some((item) => /Footprint|of [A-Z]+\d/.test(item)))
      barred.push({ name: joined([finding.description, ...items.slice(1)], ", "), at: findingAt(finding), finding });
  }
  // Findings with the same first item become one group, told together. That item exists, because a
  // finding gets into `barred` only if one of its items matched.
  for (const [item, all] of groupBy(barred, ({ finding }) => finding.items[0]!.description)) {
    // The gravest comes first, since the severity of the whole group is read from `left[0]`.
    all.sort((a, b) => RANK[severityOf(b.finding)] - RANK[severityOf(a.finding)]);
    tellOnce(
      out,
      layout,
      ["LW-513", item],
      all,
      (left) =>
        firstFew(
          left.map(({ finding }) => findingText(finding)),
          3,
          "; ",
        ),
      (left) => ({ severity: severityOf(left[0]!.finding), repeats: left.map(({ finding }) => finding) }),
    );
  }
  tellOverlaps(out, layout, "LW-501", overlaps);
}

function backFromEdge(out: Verdicts, board: BoardFile, outline: Box, { t }: PlacementFacts, layout: LayoutRecord) {
  const { min } = rule("LW-502").params;
  const atEdge = edgePartsOf(board, layout);
  const near: (Instance & { d: number; leaded: boolean })[] = [];
  const yards = yardsOf(board);
  let least = Number.POSITIVE_INFINITY;
  for (const ref of sortedNames(yards.keys())) {
    const box = yards.get(ref)!;
    // Passed over are parts the schematic doesn't have, parts that belong at the edge, and
    // courtyards wholly outside the outline's box, which have no useful distance to it.
    if (!t.parts.has(ref) || atEdge.has(ref) || !boxesMeet(box, outline)) continue;
    // Nothing is soldered there that could crack.
    if (partIs(t, ref, isMechanical) || partIs(t, ref, isTestPoint)) continue;
    const part = partsOf(board).get(ref)!;
    const d = fromRim(board, part, box);
    // Taken before the limit is tested, so the closing fact gives the smallest distance even when
    // no part is too near.
    least = Math.min(least, d);
    // The small tolerance keeps rounding from producing a hit: with a limit of 0.5, a distance of
    // 0.4999999 still passes.
    if (d >= min - 1e-6 || isForEdge(board, part) || isFinger(part)) continue;
    // `off` grows as things get worse: 0.2 mm inside gives -0.2, 0.3 mm beyond gives 0.3.
    near.push({ name: ref, d, off: -d, at: centreOf(box), leaded: isLeaded(part) });
  }
  // Nearest first: the text names the first six, and `missed` takes its distance from `left[0]`.
  near.sort((a, b) => a.d - b.d);
  const told = (left: typeof near) =>
    left.map(({ name, d }) => `${name} ${Math.abs(d).toFixed(2)} mm${d < 0 ? " beyond it" : ""}`);
  // The severity drops to info only if every part left is leaded; a single one soldered flat keeps
  // the rule's own.
  tellOnce(
    out,
    layout,
    ["LW-502", "outline"],
    near,
    (left) => `Courtyards nearer than ${min} mm to the outline: ${firstFew(told([...left]), 6, ", ")}.`,
    // What is soldered flat cracks when the board is broken out of its panel.
    (left) => ({ missed: [left[0]!.d, min], ...(left.every(({ leaded }) => leaded) && { severity: "info" }) }),
  );
  // `least` is still infinite when no part was measured, and then there is nothing to state.
  if (Number.isFinite(least)) out.fact("Closest to the edge", `${least.toFixed(2)} mm (parts other than edge items)`);
}

/** From a part's courtyard to the board's outer edge, in mm; negative where it reaches beyond the outline's box. */
function fromRim(board: BoardFile, part: FootprintInfo, yard: Box): number {
  // Starts with the smallest inset from the outline's box, which the true rim can only lower: 4 mm
  // from the box but 1 mm from a notch gives 1. The caller must have made sure that there is a
  // box.
  let least = Math.min(...Object.values(insetsOf(yard, outlineOf(board).box!)));
  const sides = footprintChords(part, COURTYARDS, (name) => board.layer(name));
  for (const { a, b } of rimOfBoard(board)) {
    // The gap between the boxes is never more than the distance between what they enclose, so a
    // chord whose box is no nearer than `least` can't lower it, and the costlier comparison with
    // each side is spared.
    if (rectGap(yard, boxOf([a, b])) >= least) continue;
    for (const side of sides) least = Math.min(least, segmentSegment(a, b, side.a, side.b));
  }
  return least;
}

/**
 * Both layers, so that a part is measured whichever side it is on.
 */
const COURTYARDS: ReadonlySet<string> = new Set(["F.CrtYd", "B.CrtYd"]);
const rimOfBoard = once((board: BoardFile) => rimOf(outlineOf(board).chords));

function allOnBoard(out: Verdicts, board: BoardFile, { t }: PlacementFacts) {
  for (const { reference: ref, at } of offBoard(board))
    out.hit("LW-515", ref, `${ref} is off the board, at ${spot(at)}; every fitted part goes inside the outline.`, {
      at,
    });
  // A netlist without parts is no reason for a skip, hence the test of the size; otherwise an
  // empty list would look like parts not yet brought in.
  if (t.parts.size > 0 && ![...t.parts.keys()].some((ref) => partsOf(board).has(ref)))
    out.skip("LW-515", "None of the schematic's parts is on the board yet; sync brings them.");
}

function oneSide(out: Verdicts, board: BoardFile, { t }: PlacementFacts, { decisions }: LayoutRecord) {
  const back = sortedNames(t.parts.keys()).filter((ref) => partsOf(board).get(ref)?.side === "back");
  // A placement decision that isn't superseded silences the rule if its title or its text uses one
  // of these phrases, in any case.
  const isAgreed = decisions.some(
    ({ phase, status, title, text }) =>
      phase === "placement" &&
      status !== "superseded" &&
      /both sides|two sides|bottom side|back side/i.test(`${title} ${text}`),
  );
  if (back.length > 0 && !isAgreed)
    out.hit("LW-511", "board", `${plural(back.length, "part is", "parts are")} on the back: ${some(back, 8)}.`, {
      names: back,
    });
}

function ratsnest(out: Verdicts, board: BoardFile, { t, rows }: PlacementFacts) {
  const kindOf = kindsOf(rows);
  // Ground stays in the list as 0, so it adds nothing to the sum. For the others the length is
  // multiplied by the class's weight: 20 mm at a weight of 2 would count as 40.
  const lengths = [...padsByNet(board)].map(([net, pads]) =>
    t.isGround(net) ? 0 : lengthOf(shortestTree(pads.map(({ at }) => at))) * WEIGHT[kindOf(net)],
  );
  // Told on every run that gets this far, with no limit to compare against: the number serves to
  // compare one placement with another.
  out.hit(
    "LW-514",
    "board",
    `Weighted ratsnest: ${Math.round(sum(lengths))} mm (each net's shortest tree, ground left out, by its class's weight).`,
  );
}
