// The board's outline and the parts that belong at it (LW-301 to LW-308).

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf, polygonArea } from "@gavrovesk/kicad/geometry";
import { segmentSegment } from "@gavrovesk/kicad/route";
import { rayToEdge } from "@gavrovesk/kicad/spatial";
import { type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { partErrors, partErrorsText } from "@gavrovesk/protocol/kicad/reports";
import type { RuleHit } from "@gavrovesk/protocol/layout/status";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { firstFew, joined, listed, plural } from "@gavrovesk/protocol/text";
import { copperAntennas } from "../../em/printed.js";
import { fabOfFacts, type LayoutFacts } from "../context.js";
import {
  EDGE_SIDES,
  type EdgeCandidate,
  isForEdge,
  mouthInset,
  type OutlineLoops,
  offClampedEdge,
  overhangs,
} from "../edges.js";
import { insetsOf, OUTWARDS, overlaps, sizeOf } from "../floorplan/boxes.js";
import type { EdgeItem, LayoutRecord } from "../model.js";
import { rule } from "../rules.js";
import { outlineArea } from "../stack.js";
import { antennaKeepouts, antennaResonance } from "./antennas.js";
import { edgePartsOf, pinnedParts } from "./floor.js";
import { mountingHoles } from "./holes.js";
import { plannedRooms } from "./kept.js";
import { drcOf, drcOfType, findingAt, isRouted, refIn, tellOverlaps } from "./reports.js";
import { nearestToEdge } from "./rim.js";
import { copperByNet, edgesOf, outlineOf, partsOf, yardsOf } from "./survey.js";
import { hit, type Instance, ruleIds, tellOnce, type Verdicts } from "./verdicts.js";
import { againstFab, figure, mm, NO_BOARD, spot } from "./words.js";

/** In degrees. */
const TURNED = 0.01;
/** In mm along the edge, and across it, where a housing leaves less. */
const SHIFTED = 1;
const DEEPER = 0.3;

/** In degrees, the shorter way round. */
const turnTo = (from: number, to: number): number => ((((from - to + 180) % 360) + 360) % 360) - 180;

/**
 * One pass over the edge parts sorts them into lists, and a part may land in several of them. The
 * lists about the plan (`shifted`, `deeper`, `turned`, `elsewhere`) and `inner` end as facts;
 * `away` is the one that goes to LW-302. The other rules follow from helpers that share the same
 * board survey.
 */
export function checkEdges(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord) {
  const { board } = facts;
  if (!board) return out.skip(ruleIds(301, 308), NO_BOARD);
  const { outline, candidates, holes, areas } = edgesOf(board);
  outlineCloses(out, outline, facts);
  asPlanned(out, outline, outlineArea(board), layout);

  const items = new Map(layout.edges.map((item) => [item.id, item]));
  // An excluded candidate takes part in the checks where the plan has an item with its ref as id;
  // the rest are just named in the fact below.
  const parts = candidates.filter(({ ref, kind }) => kind !== "excluded" || items.has(ref));
  const refs = parts.map(({ ref }) => ref);
  // Without an outline box nothing counts as standing. The `outline.box!` in the loop relies on
  // this, as it is reached for standing parts alone.
  const standing = parts.filter(({ box }) => outline.box && overlaps(box, outline.box));
  const waiting = parts.flatMap((part) => (standing.includes(part) ? [] : part.ref));
  const others = candidates.flatMap((part) => (parts.includes(part) ? [] : part.ref));
  const more = `${listed("; not placed yet: ", waiting)}${listed("; not at an edge: ", others)}`;
  out.fact("Edge parts", refs.length > 0 ? `${refs.length} (${refs.join(", ")})${more}` : "none found");
  if (!outline.box) out.skip("LW-302", "No outline.");
  const inner: string[] = [];
  const away: Misplaced[] = [];
  const elsewhere: string[] = [];
  const shifted: string[] = [];
  const deeper: string[] = [];
  const turned: string[] = [];
  for (const part of parts) {
    // The two empty cases of `planned` differ: undefined means that the plan has no item for the
    // part, null that it is planned for no edge. The end of the loop depends on that, so `planned`
    // gets no default.
    const { edge: planned, along = null, inset = null, rotation = null } = items.get(part.ref) ?? {};
    // `along` and `inset` are compared with the plan at the planned edge alone; at another edge
    // the same number would mean another place.
    const isThere = planned === part.edge && standing.includes(part);
    if (isThere && along !== null && Math.abs(part.along - along) > SHIFTED)
      shifted.push(`${part.ref} at ${mm(part.along)} (${planned}, planned ${mm(along)})`);
    if (isThere && inset !== null && Math.abs(part.placedInset - inset) > DEEPER)
      deeper.push(`${part.ref} ${mm(part.placedInset)} (${planned}, planned ${mm(inset)})`);
    const { angle = 0 } = board.footprint(part.ref) ?? {};
    // The difference is wrapped first, so 359.995° against a planned 0° is 0.005° off and passes,
    // where a plain subtraction would give almost a full turn.
    if (isThere && rotation !== null && Math.abs(turnTo(angle, rotation)) > TURNED)
      turned.push(`${part.ref} by ${figure(angle)}° (planned ${figure(rotation)}°)`);
    // A part in a corner is at both.
    if (
      planned &&
      planned !== "cutout" &&
      standing.includes(part) &&
      insetsOf(part.box, outline.box!)[planned] > Math.max(part.inset, WIRE)
    )
      elsewhere.push(`${part.ref} (${part.edge}, planned ${planned})`);
    // These are done with LW-302, though what the steps above found about them stays in the facts.
    if (part.kind === "mount" || planned === null) continue;
    // Being planned for an edge, a cutout included, is enough to be judged. An unplanned part is
    // judged if it is an antenna or used from the side; of others a large inset is mentioned as a
    // fact without breaking the rule.
    if (planned || part.kind === "antenna" || isUsedFromSide(board, part.ref))
      away.push(...atItsEdge(board, part, standing.includes(part)));
    else if (part.inset > rule("LW-302").params.inset) inner.push(`${part.ref} ${mm(part.inset)}`);
  }
  const limit = rule("LW-302").params.inset;
  // The limit for terminal blocks is named only if one of the parts told of was judged by it.
  const limits = (left: readonly Misplaced[]) =>
    joined([mm(limit), left.some(({ limit }) => limit === WIRE) && `${mm(WIRE)} for terminal blocks`], "; ");
  tellOnce(
    out,
    layout,
    ["LW-302", "edges"],
    away,
    (left) =>
      `${firstFew(
        left.map(({ text }) => text),
        6,
        "; ",
      )} (limit ${limits(left)}).`,
    (left) => {
      // Limits differ between parts, so the worst is the one that exceeds its own by the greatest
      // factor: 8 mm under a limit of 5 is 1.6 times, 4 mm under a limit of 2 is twice and wins.
      // An infinite inset beats any finite one.
      const { inset, limit } = greatest(left, (each) => each.inset / each.limit)!;
      return { missed: [inset, limit] };
    },
  );
  if (inner.length > 0) out.fact("Away from the edge", inner.join(", "));
  if (elsewhere.length > 0) out.fact("At another edge than planned", elsewhere.join(", "));
  if (shifted.length > 0) out.fact("Elsewhere along the edge than planned", shifted.join(", "));
  if (deeper.length > 0) out.fact("Farther in or out than planned (negative over the edge)", deeper.join(", "));
  if (turned.length > 0) out.fact("Turned otherwise than planned", turned.join(", "));
  const drawn = new Set(facts.netlist?.parts.map(({ ref }) => ref));
  // A keepout has no part to look for. Any other item is gone when its id is neither in the
  // netlist nor on the board; without a netlist `drawn` is empty, which is why the fact is told
  // only when there is one.
  const gone = layout.edges.flatMap(({ id, kind }) =>
    kind === "keepout" || drawn.has(id) || board.footprint(id) ? [] : id,
  );
  if (facts.netlist && gone.length > 0) out.fact("Planned, but neither drawn nor on the board", gone.join(", "));

  copperToEdge(out, facts, board);
  mountingHoles(out, facts, layout, board, holes);
  plannedRooms(out, board, layout, areas, holes);
  const antennas = parts.filter(({ kind }) => kind === "antenna");
  const inCopper = copperAntennas(board);
  if (antennas.length === 0)
    out.skip("LW-305", inCopper.length > 0 ? "No antenna among the edge parts." : "No antenna.");
  for (const { ref } of antennas) antennaKeepouts(out, facts, board, ref, areas);
  // This runs whether or not an edge part is an antenna, since antennas made of copper are found
  // apart from the candidates.
  antennaResonance(out, facts, board, inCopper);
  collisions(out, facts, layout, edgePartsOf(board, layout));

  const sides = overhangs(standing);
  if (sides.length === 0) out.skip("LW-307", "Nothing overhangs.");
  // `names` and `off` run in parallel: each overhang belongs to the name at the same index.
  for (const { edge, parts: over } of sides)
    out.hit(
      "LW-307",
      edge,
      `${edge}: ${over.map(({ ref, by }) => `${ref} ${figure(by, 1)}`).join(", ")} mm over the edge.`,
      { names: over.map(({ ref }) => ref), off: over.map(({ by }) => by) },
    );

  if (!layout.edges.some(({ fixed }) => fixed)) out.skip("LW-308", "No part is fixed.");
  for (const { target, text, names, at, call } of layout.edges.flatMap((item) => fixedHits(board, item)))
    out.hit("LW-308", target, text, { names, at, call });
}

/** How a part that is fixed for fit has left its place. */
export function fixedHits(board: BoardFile, { id, fixed }: Pick<EdgeItem, "id" | "fixed">): RuleHit[] {
  if (!fixed) return [];
  const part = board.footprint(id);
  if (!part) return [hit("LW-308", id, `${id} is fixed for fit but is no longer on the board.`, { names: ["gone"] })];
  const moved = distance(part.at, fixed.at);
  // The sign tells the way: a part now at 350° and fixed at 10° has turned by -20°, not by 340°.
  const turn = turnTo(part.angle, fixed.rotation);
  // Each entry is false where nothing has changed. If all are, `changes` is empty and the last
  // line returns no hit.
  const changes = joined(
    [
      moved > rule("LW-308").params.tolerance && `moved ${mm(moved)}`,
      Math.abs(turn) > TURNED && `turned ${figure(turn)}°`,
      part.side !== fixed.side && `flipped to the ${part.side}`,
    ],
    ", ",
  );
  const text = `${id} is fixed for fit at ${spot(fixed.at, 3)} and has ${changes}; put it back where the person placed it.`;
  // The call takes the recorded coordinates as they are, not the rounded ones of the text, so that
  // putting the part back doesn't leave it slightly off.
  const place = `at: [${fixed.at.join(", ")}], rotation: ${fixed.rotation}, side: "${fixed.side}"`;
  const call = `pcb_edit place {ref: "${id}", ${place}, tracks: "remove", reason}, or layout_edit edge {id: "${id}", fixed: true, reason} where the person wants it as it stands now`;
  // The hit points to where the part belongs, not to where it is now.
  return changes ? [hit("LW-308", id, text, { names: [changes], at: fixed.at, call })] : [];
}

/**
 * The faults go from the most basic on. A missing or open outline ends the check, as counting
 * outlines makes no sense then; several separate outlines don't, so DRC's own finding may follow.
 */
function outlineCloses(out: Verdicts, { box, loops, open, cutouts }: OutlineLoops, facts: LayoutFacts) {
  const invalid = drcOfType(facts, "invalid_outline");
  // `more` is spread last so that a caller can replace `repeats`, as the fault about separate
  // outlines does with an empty list.
  const fault = (text: string, more: Parameters<Verdicts["hit"]>[3] = {}) =>
    out.hit("LW-301", "outline", text, { repeats: invalid, ...more });
  const size = box && `${mm(box.x2 - box.x1)} × ${mm(box.y2 - box.y1)}`;
  out.fact("Outline", joined([size, cutouts > 0 && plural(cutouts, "cutout")], ", ") || "none");
  if (!box)
    return fault("No Edge.Cuts outline: draw it, or record the outline the Brief asks for.", {
      names: ["none"],
      call: "pcb_edit outline, or layout_edit outline",
    });
  if (open > 0) return fault(`Edge.Cuts does not close: ${plural(open, "open chain")}.`, { names: ["open"] });
  // `loops` counts the cutouts too: three loops with two cutouts leave one outline, three with one
  // cutout leave two.
  if (loops - cutouts > 1)
    fault(`Edge.Cuts makes ${loops - cutouts} separate outlines; a board has one (cutouts go inside it).`, {
      about: "pieces",
      repeats: [],
    });
  if (invalid[0]) fault(`KiCad DRC: ${invalid[0].description}`, { names: [invalid[0].description] });
}

/** What a size may be off the planned one, in mm. */
const SAME_SIZE = 0.05;
/** As a share of the board: rounded corners and a notch are none. */
const SAME_SHAPE = 0.02;

/** Whether the board is as large as its plan says: somebody may have drawn Edge.Cuts anew in KiCad. */
function asPlanned(out: Verdicts, { box }: OutlineLoops, area: number | null, { outline: plan }: LayoutRecord) {
  // A plan that has become a rectangle may still hold its former corners.
  const points = plan?.shape === "polygon" || !plan?.size ? plan?.points : null;
  const planned = points ? sizeOf(boxOf(points)) : plan?.size;
  if (!box || !planned) return;
  const size = sizeOf(box);
  // Width is held against width and height against height, so a 30 × 50 board doesn't match a plan
  // of 50 × 30. A length of 50.04 passes for 50.
  if (size.every((length, i) => Math.abs(length - planned[i]!) <= SAME_SIZE)) {
    // As large, a board may still lack a corner.
    const whole = points ? polygonArea(points) : planned[0]! * planned[1]!;
    // For a plan of 50 × 40 mm the share is 40 mm² of 2000: a notch of 5 × 5 passes, one of 10 ×
    // 10 is told as 19 cm² instead of 20. An unknown area is let pass.
    if (area === null || Math.abs(area - whole) <= SAME_SHAPE * whole) return;
    const [is, was] = [area, whole].map((each) => figure(each / 100, 1));
    const text = `The board has another shape than its outline plan: ${is} cm², not ${was}.`;
    const call = "layout_edit outline {points, reason}, or pcb_edit outline to draw it as planned";
    return out.hit("LW-301", "outline", text, { about: "size", names: [`${is} cm²`], severity: "info", call });
  }
  const [is, was] = [size, planned].map((lengths) => lengths.map((length) => figure(length)));
  // For a plan by size the call offers the board's present size as the new one. A plan by points
  // can't be given by two lengths, so there only the field is named.
  const drawn = points ? "points" : `size: [${is!.join(", ")}]`;
  out.hit(
    "LW-301",
    "outline",
    `The board is ${is!.join(" × ")} mm, and its outline plan says ${was!.join(" × ")} mm.`,
    {
      about: "size",
      names: [is!.join(" × ")],
      severity: "info",
      call: `layout_edit outline {${drawn}, reason}, or pcb_edit outline to draw it as planned`,
    },
  );
}

/** Wires bend down to a terminal block over so many mm of the board, where a plug could not come in. */
const WIRE = 5;
const TERMINAL = /terminal_?block/i;

interface Misplaced extends Instance {
  text: string;
  /** How far from the edge; infinite for one whose pads are off the board. */
  inset: number;
  /**
   * Kept with each entry because terminal blocks have another limit, and both the text and the
   * choice of the worst need it.
   */
  limit: number;
}

/**
 * Returns one entry at most: the first check that fails speaks for the part. An inset below 0
 * means that the part reaches over the edge, which is fine as long as its pads stay on the board.
 */
function atItsEdge(board: BoardFile, part: EdgeCandidate, isStanding: boolean): Misplaced[] {
  const { ref, kind, libId, edge, inset, box, extent, padsInside, faces } = part;
  const limit = TERMINAL.test(libId) ? WIRE : rule("LW-302").params.inset;
  // The plan may put one at the edge that looks like none for it.
  const name = kind === "excluded" ? ref : `${ref} (${kind})`;
  const told = (text: string, by: number) => [
    { name: ref, at: centreOf(box), inset: by, off: by, limit, text: `${name} ${text}` },
  ];
  if (!isStanding) return told("is not on the board yet", Number.POSITIVE_INFINITY);
  if (inset < 0 && !padsInside)
    return told(`overhangs the ${edge} edge by ${mm(-inset)} with pads off the board`, Number.POSITIVE_INFINITY);
  const clamped = offClampedEdge(board, ref);
  // A part that clamps the edge is judged by its face first, since a box close to the outline
  // doesn't show that the edge reaches into the clamp.
  if (clamped !== null && clamped > limit)
    return told(`is made to clamp the board’s edge, which lies ${mm(clamped)} from its face`, clamped);
  const mouth = mouthInset(board, ref, edge);
  // The outline may be no rectangle.
  if (inset <= limit) {
    // Where the outline ahead is nearer than the inset says, the mouth is nearer by as much. With
    // a mouth at 4 mm, an inset of 1 and -0.5 ahead, 1.5 come off and 2.5 remain. An outline
    // farther ahead adds nothing, because of the `Math.min` with 0.
    const within = mouth === null || mouth <= limit ? 0 : mouth + Math.min(0, ahead(board, part) - inset);
    return within > limit ? told(`has its mouth ${mm(within)} from the ${edge} edge`, within) : [];
  }
  // A part that faces some sides only is measured straight ahead of those; one that faces all of
  // them, by its distance to the outline in any direction.
  const own = faces.length < EDGE_SIDES.length ? ahead(board, part) : toOutline(board, extent);
  // The smallest measure counts, so a part passes if one of them is within the limit. For anything
  // but an antenna `own` stands in twice and changes nothing.
  const gap = Math.min(inset, own, kind === "antenna" ? armToOutline(board, ref) : own);
  const facing = part.nearest <= limit ? `the ${edge} edge, which it faces` : `the ${edge} edge`;
  // If the inset itself is the smallest, up to rounding, the text can name the edge; otherwise the
  // gap was measured to some other stretch of the outline.
  const side = inset - gap < 0.01 ? facing : "the nearest edge";
  return gap > limit ? told(`is ${mm(gap)} from ${side}`, gap) : [];
}

/** How far a part is from the outline where it faces that. */
function ahead(board: BoardFile, { box, extent, faces }: EdgeCandidate): number {
  const { chords } = outlineOf(board);
  // The middle of all may lie beyond the edge already.
  const from = centreOf(box);
  const gaps = faces.map((side) => {
    const [x, y] = OUTWARDS[side];
    // How far the extent reaches from the middle of the box in this direction. With the middle at
    // x 10, the extent up to 14 and the edge at 16, the ray is 6 long and 2 mm are left; with the
    // edge at 13 it is -1, over the edge.
    const reach = Math.max(
      ...boxCorners(extent).map((corner) => x * (corner[0] - from[0]) + y * (corner[1] - from[1])),
    );
    const way = chords.map(({ a, b }) => rayToEdge(from, [x, y], Number.POSITIVE_INFINITY, a, b));
    return Math.min(...way) - reach;
  });
  // With no faces this is infinite, and the caller falls back on the inset.
  return Math.min(...gaps);
}

/** The same of an antenna's arm, where a lone pad feeds one of tracks; 0 while that is still to draw. */
function armToOutline(board: BoardFile, ref: string): number {
  const { pads = [] } = partsOf(board).get(ref) ?? {};
  // Infinite drops out of the caller's minimum, so a part with several pads is judged by its other
  // measures.
  if (pads.length !== 1) return Number.POSITIVE_INFINITY;
  const arm = copperByNet(board).get(pads[0]!.net ?? "") ?? [];
  if (arm.length === 0) return 0;
  return Math.min(...arm.map(({ points, width }) => toOutline(board, grow(boxOf(points), width / 2))));
}

/**
 * Measures each side of the box against each chord of the outline. The result has no sign, unlike
 * that of `ahead`: a box wholly beyond the edge is as far from it as one equally far inside.
 */
function toOutline(board: BoardFile, { x1, y1, x2, y2 }: Box): number {
  const corners: Point[] = [
    [x1, y1],
    [x2, y1],
    [x2, y2],
    [x1, y2],
  ];
  const { chords } = outlineOf(board);
  return Math.min(
    ...corners.map((from, i) =>
      Math.min(...chords.map(({ a, b }) => segmentSegment(from, corners[(i + 1) % 4]!, a, b))),
    ),
  );
}

/** A resistor that lies flat is called so too. */
const FLAT = /horizontal/i;
/** Their names tell it only when they stand upright. */
const SIDEWAYS = /^(?!.*vertical).*(?:usb|hdmi|rj\d\d|barrel_?jack)/i;

/** Whether a plug or a finger comes to an edge part from beside the board: an upright header may stand anywhere. */
function isUsedFromSide(board: BoardFile, ref: string): boolean {
  const part = partsOf(board).get(ref);
  if (!part) return false;
  // Either of these is enough even without a courtyard, which only the socket names below require.
  if (FLAT.test(part.libId) || isForEdge(board, part)) return true;
  // A socket reaches far beyond its pads, so without a courtyard nobody knows where it ends.
  return SIDEWAYS.test(part.libId) && yardsOf(board).has(ref);
}

/** The parts that are used from beside the board and don't stand at its edge yet. */
export function waitingForEdge(board: BoardFile, layout: LayoutRecord): EdgeCandidate[] {
  const pinned = pinnedParts(board, layout);
  // Parts that the plan puts at no edge are not waiting for one, unless they are fixed.
  const inner = layout.edges.flatMap(({ id, edge, fixed }) => (edge === null && !fixed ? id : []));
  return edgesOf(board).candidates.filter(({ ref, kind, libId, padsInside }) => {
    // A pinned part is left out only while its pads are inside the board; with pads outside it
    // still counts as waiting.
    if (kind === "excluded" || kind === "mount" || inner.includes(ref) || (padsInside && pinned.has(ref))) return false;
    return kind === "antenna" || TERMINAL.test(libId) || isUsedFromSide(board, ref);
  });
}

function copperToEdge(out: Verdicts, facts: LayoutFacts, board: BoardFile) {
  const { copperEdge } = facts;
  // Null means that no rule is set; a rule of 0 goes on and is held against the fab's limit.
  if (copperEdge === null) return out.skip("LW-303", "The project file sets no copper-to-edge rule.");
  const found = drcOfType(facts, "copper_edge_clearance");
  const drc =
    found.length > 0 && `DRC: ${joined([plural(found.length, "finding"), partErrorsText(partErrors(found))], ", ")}`;
  out.fact("Copper to edge", joined([`rule ${mm(copperEdge)}`, drc], "; "));
  const fab = fabOfFacts(facts);
  const { routed, vcut } = fab.capabilities.edge;
  // The small allowance keeps a rule that equals the fab's limit from failing by rounding. With a
  // sufficient rule the copper isn't measured here, and DRC's findings stay in the fact above.
  if (copperEdge >= routed - 1e-6) return;
  const least = `${mm(routed)} to a routed edge (${mm(vcut)} to a V-cut)`;
  // This text hides the imported `rule` function for the rest of the method.
  const rule = `The copper-to-edge rule is ${mm(copperEdge)}`;
  const { text, severity } = againstFab(fab, rule, `; ${fab.call} needs ${least}.`, least);
  const tell = (more: string, options: Parameters<Verdicts["hit"]>[3]) =>
    out.hit("LW-303", "board", `${text} ${more}Set it in Board Setup › Constraints.`, options);
  // Without an outline or finished routing there is no telling how near the copper will come, so
  // the rule's value is told alone.
  if (!outlineOf(board).box || !isRouted(facts, board)) return tell("", { names: ["rule"], severity });
  // Looks for copper nearer than the fab allows. If there is none, the loose rule does no harm yet
  // and is told as information.
  const near = nearestToEdge(board, routed);
  if (near)
    tell(`${near.what} is ${mm(near.gap)} from the edge at ${spot(near.at)}. `, {
      names: [near.what],
      severity,
      at: near.at,
    });
  else tell(`All copper keeps ${mm(routed)}. `, { names: ["rule"], severity: "info" });
}

function collisions(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord, edgeParts: ReadonlySet<string>) {
  const drc = drcOf(facts);
  // A string in place of the findings is the reason why there are none, and is passed on as such.
  if (typeof drc === "string") return out.skip("LW-306", drc);
  const overlaps = drc.flatMap((finding) => {
    if (finding.type !== "courtyards_overlap") return [];
    const refs = finding.items.flatMap(({ description }) => refIn(description) ?? []);
    // Only overlaps purely between edge parts count here: a connector over a resistor is left out.
    // An item without a readable ref gives nothing, so a pair with one such item falls below two
    // and is dropped too.
    const isBetween = refs.length >= 2 && refs.every((ref) => edgeParts.has(ref));
    return isBetween ? { name: refs.join("/"), at: findingAt(finding), finding } : [];
  });
  tellOverlaps(out, layout, "LW-306", overlaps);
}
