// Repeats the placement or the copper of one copy of a sheet on its other copies.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { atomsOf, child, childrenOf, glance } from "@gavrovesk/kicad/cst";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type CopperItem, copperItems } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { round2, round3 } from "@gavrovesk/protocol/rounding";
import type { PcbOp } from "../../design/types.js";
import type { SheetCopies } from "../blocks.js";
import { edgesOf, floorplanFor, modelFrom, partsOf, pinnedParts, plannedPins } from "../checks.js";
import type { ProposedClass } from "../classify.js";
import type { LayoutFacts } from "../context.js";
import { stepFor } from "../copperfit.js";
import { sideOf, standsAtEdge } from "../edges.js";
import { fromBox } from "../floorplan.js";
import { type LayoutRecord, type LayoutRegion, regionName } from "../model.js";
import { type Expansion, needsDesign } from "./expansion.js";

/** In mm: how far outside its region a part still is in it, and how much two regions of one size differ. */
const REGION_SLACK = 0.5;
/** How far off a part that stays may be, in mm and in degrees, and still count as placed alike. */
const STAYING = { mm: 0.05, degrees: 0.01 };
/** How near a part is where it is wanted already, in mm: places are worked out to a micrometre. */
const THERE = 0.0011;
/** How much the parts' offsets may differ for copper to fit them all, in mm. */
const SAME_OFFSET = 0.01;

/** A part and its counterpart. */
type Pair = readonly [source: FootprintInfo, target: FootprintInfo];

/** The copy to repeat and where. */
interface Copying {
  board: BoardFile;
  layout: LayoutRecord;
  set: SheetCopies;
  from: string;
  targets: readonly string[];
  /** The nets that only the parts of `from` use. */
  inner: readonly string[];
  footprintOf(ref: string | null | undefined): FootprintInfo | undefined;
}

export function replicateOps(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  from: string,
  to?: readonly string[],
): Expansion {
  const copying = copyingOf("replicate", facts, layout, proposal, from, to);
  if (typeof copying === "string") return copying;
  const proposed = () => floorplanFor(facts, layout, proposal)?.regions ?? [];
  return unplacedSource(copying) ?? forEachTarget(copying, (id) => placeLike(copying, id, proposed));
}

export function replicateCopperOps(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  from: string,
  to?: readonly string[],
): Expansion {
  const copying = copyingOf("replicate_copper", facts, layout, proposal, from, to);
  if (typeof copying === "string") return copying;
  const items = copperItems(copying.board).filter(({ net }) => net !== null && copying.inner.includes(net));
  if (items.length === 0) return `Not done: ${from} has no copper of its own yet (route its step first).`;
  return forEachTarget(copying, (id) => routeLike(copying, id, items));
}

function copyingOf(
  op: string,
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  from: string,
  to: readonly string[] | undefined,
): Copying | string {
  const { board } = facts;
  const model = modelFrom(facts, layout, proposal);
  if (!board || !model) return needsDesign(op);
  const { copies, blocks } = model;
  const set = copies.find((each) => each.blocks.includes(from));
  if (!set)
    return `Not done: ${from} is not a copy of a sheet drawn more than once (layout_get section blocks lists the copies).`;
  const others = set.blocks.filter((id) => id !== from);
  const targets = [...new Set(to ?? others)];
  const strangers = targets.filter((id) => !others.includes(id));
  if (strangers.length > 0) {
    const words = strangers.length === 1 ? "is not another copy" : "are not other copies";
    return `Not done: ${strangers.join(", ")} ${words} of ${set.file} (its copies: ${set.blocks.join(", ")}).`;
  }
  const footprints = partsOf(board);
  const { inner } = blocks.find(({ id }) => id === from)!;
  return { board, layout, set, from, targets, inner, footprintOf: (ref) => (ref ? footprints.get(ref) : undefined) };
}

/** A refusal for one target refuses all. */
function forEachTarget({ targets }: Copying, expand: (id: string) => Expansion): Expansion {
  const all: Expansion = { ops: [], notes: [] };
  for (const id of targets) {
    const one = expand(id);
    if (typeof one === "string") return one;
    all.ops.push(...one.ops);
    all.notes.push(...one.notes);
  }
  return all;
}

/** For each symbol of the sheet, its part in the source and in a target. */
const pairsOf = ({ set, from }: Copying, id: string) =>
  set.rows.map((row) => [row[set.blocks.indexOf(from)] ?? null, row[set.blocks.indexOf(id)] ?? null] as const);

const moved = ([x, y]: Point, by: Point): Point => [round3(x + by[0]), round3(y + by[1])];
const firstOf = (names: readonly string[], most: number) =>
  `${names.slice(0, most).join(", ")}${names.length > most ? " …" : ""}`;

function turnedAlike(a: FootprintInfo, b: FootprintInfo, degrees: number): boolean {
  const turn = Math.abs(a.angle - b.angle) % 360;
  return a.side === b.side && Math.min(turn, 360 - turn) <= degrees;
}

// Placement

function regionOf({ layout }: Copying, block: string): (Box & { id: string; name: string }) | undefined {
  const region = layout.regions.find(({ blocks }) => blocks.includes(block));
  return region && { ...fromBox(region.box), id: region.id, name: regionName(region) };
}

function unplacedSource(copying: Copying): string | null {
  const { from, board, layout, footprintOf } = copying;
  const region = regionOf(copying, from);
  const staying = pinnedParts(board, layout);
  const outside = ([x, y]: Point) =>
    region !== undefined && Math.max(region.x1 - x, x - region.x2, region.y1 - y, y - region.y2) > REGION_SLACK;
  const unplaced = pairsOf(copying, from).flatMap(([ref]) => {
    const part = footprintOf(ref);
    return ref !== null && !staying.has(ref) && (!part || outside(part.at)) ? ref : [];
  });
  if (unplaced.length === 0) return null;
  const verb = unplaced.length === 1 ? "is" : "are";
  return `Not done: place ${from} first (place_block): ${firstOf(unplaced, 8)} ${verb} not in ${region?.name ?? "place"} yet.`;
}

/** @param proposed the regions that can be adopted */
function placeLike(copying: Copying, id: string, proposed: () => readonly Pick<LayoutRegion, "blocks">[]): Expansion {
  const { from, set, layout, footprintOf } = copying;
  // Where a connector goes along its edge, its counterpart tells, unless it is fixed.
  const staying = plannedPins(layout);
  const ops: PcbOp[] = [];
  const notes: string[] = [];

  const [source, target] = [regionOf(copying, from), regionOf(copying, id)];
  let by: Point;
  // In one region both would lie in the same place.
  if (source && target && source.id !== target.id) {
    by = offset([source.x1, source.y1], [target.x1, target.y1]);
    const far = offset([source.x2, source.y2], [target.x2, target.y2]);
    if (offset(by, far).some((more) => Math.abs(more) > REGION_SLACK))
      notes.push(
        `${target.name} is not the size of ${source.name}; ${id}'s parts keep ${from}'s spacing from its corner.`,
      );
  } else {
    const [first, second] = [from, id].map((block) => footprintOf(set.anchors[set.blocks.indexOf(block)]));
    if (!first || !second || !staying.has(second.reference)) return regionless(copying, id, proposed());
    by = offset(first.at, second.at);
  }

  let standing = 0;
  for (const [model, ref] of pairsOf(copying, id)) {
    if ((model === null) !== (ref === null))
      notes.push(`${model ?? ref} has no counterpart in ${model ? id : from}; it is left as it is.`);
    const [like, part] = [footprintOf(model), footprintOf(ref)];
    if (!like || !part) continue;
    const at = moved(like.at, by);
    const off = distance(at, part.at);
    const isThere = off < THERE && turnedAlike(like, part, STAYING.degrees);
    if (isThere) standing++;
    if (isThere && textsAlike(like, part)) continue;
    if (!stays(copying, [like, part], by, target))
      ops.push({
        op: "place",
        ref: part.reference,
        ...(!isThere && { at, rotation: like.angle, side: like.side }),
        fieldsLike: like.reference,
      });
    else if (off > STAYING.mm || !turnedAlike(like, part, STAYING.degrees))
      notes.push(
        `${ref} stays (fixed or at an edge) ${round2(off)} mm from where ${model}'s place puts it; ${id} differs from ${from} around it.`,
      );
  }
  if (standing > 0 && ops.length === 0) notes.push(`${id} stands as ${from} does already.`);
  return { ops, notes };
}

/** Refuses to place a copy that has nowhere to go, with a call that gives it a place. */
function regionless(copying: Copying, id: string, proposed: readonly Pick<LayoutRegion, "blocks">[]): string {
  const { from, targets } = copying;
  const lacking = [from, ...targets].filter((block) => !regionOf(copying, block));
  const named = lacking.length > 0 ? lacking : [id];
  const isProposed = named.every((block) => proposed.some(({ blocks }) => blocks.includes(block)));
  const [verb, whose] = named.length === 1 ? ["has", "its region"] : ["have", "the region of each"];
  const how = isProposed
    ? "{id, adopt: true, reason}"
    : `{id: "${named[0]}", box: [x1, y1, x2, y2], blocks: ["${named[0]}"], reason}, all copies' boxes of one size`;
  return `Not done: ${named.join(", ")} ${verb} no region; record ${whose} (layout_edit region ${how}) so that its parts have a place to go.`;
}

/** Whether two parts have their fields in the same places beside them. */
function textsAlike(one: FootprintInfo, other: FootprintInfo): boolean {
  const places = ({ node }: FootprintInfo) =>
    new Map(
      childrenOf(glance(node), "property").map((field) => [atomsOf(field)[0], atomsOf(child(field, "at")).join(" ")]),
    );
  const theirs = places(other);
  return [...places(one)].every(([name, at]) => (theirs.get(name) ?? at) === at);
}

/** Whether a part is left where it is when another's place is repeated. */
const stays = ({ board, layout }: Copying, [like, part]: Pair, by: Point, region?: Box): boolean =>
  part.locked || plannedPins(layout).has(part.reference) || leavesEdge(board, part, like, by, region);

/**
 * Whether somebody has put a part at an edge of its region at which it would not stand where another's place is
 * repeated. Elsewhere it still waits for its place.
 */
function leavesEdge(board: BoardFile, part: FootprintInfo, like: FootprintInfo, by: Point, region?: Box): boolean {
  const { candidates, outline } = edgesOf(board);
  const [own, model] = [part, like].map(({ reference }) => candidates.find(({ ref }) => ref === reference));
  if (!outline.box || !own || !model || !standsAtEdge(own) || (region && !boxesMeet(own.box, region))) return false;
  const { x1, y1, x2, y2 } = model.box;
  const side = sideOf(boxOf([moved([x1, y1], by), moved([x2, y2], by)]), outline.box, model.faces);
  const padsInside = like.pads.every(({ at }) => boxHolds(outline.box!, moved(at, by)));
  return side.edge !== own.edge || !standsAtEdge({ ...model, ...side, nearest: side.inset, padsInside });
}

// Copper

function routeLike(copying: Copying, id: string, items: readonly CopperItem[]): Expansion {
  const { from, layout, footprintOf } = copying;
  const pairs = pairsOf(copying, id).flatMap(([model, ref]): Pair[] => {
    const [like, part] = [footprintOf(model), footprintOf(ref)];
    return like && part ? [[like, part]] : [];
  });
  if (pairs.length === 0) return `Not done: ${id} has no part matched to ${from}'s on the board.`;
  const { by, apart, unlike } = offsetOf(copying, id, pairs);
  if (unlike)
    return `Not done: ${id} is not placed as ${from} is (${unlike[1].reference} against ${unlike[0].reference}); repeat the placement first (pcb_edit replicate {from: "${from}", to: ["${id}"]}).`;

  const notes: string[] = [];
  const mapped = new Map(unique(items.map(({ net }) => net!)).map((net) => [net, counterpart(net, pairs)]));
  const left = [...mapped.keys()].filter((net) => apart.some(([like]) => like.pads.some((pad) => pad.net === net)));
  if (left.length > 0) {
    const refs = apart.map(([, part]) => part.reference).join(", ");
    const names = left.map((net) => mapped.get(net) ?? net).join(", ");
    notes.push(`${id}: ${refs} did not move with the others; the copper of ${names} is left to draw.`);
  }
  for (const net of left) mapped.delete(net);
  const odd = [...mapped.keys()].filter((net) => mapped.get(net) === null);
  if (odd.length > 0) {
    const [verb, whose] = odd.length === 1 ? ["has", "its"] : ["have", "their"];
    notes.push(`${id}: ${odd.join(", ")} ${verb} no single counterpart; ${whose} copper is left to draw.`);
  }
  const nets = [...new Set(mapped.values())].filter((net) => net !== null);
  // A copy may have more nets than one step takes.
  const common = stepFor(layout, nets);
  const stepOf = (net: string) => (common ?? stepFor(layout, [net]))?.id;
  const stepless = nets.filter((net) => stepOf(net) === undefined);
  if (stepless.length > 0)
    return `Not done: ${id}'s nets (${firstOf(stepless, 4)}) are in no routing step; record them (layout_edit step, up to 16 nets each), then repeat the copper.`;

  const ops = items.flatMap(({ kind, layers, width, drill, ...item }): PcbOp | [] => {
    const net = mapped.get(item.net!);
    if (!net || kind === "arc") return [];
    const group = stepOf(net);
    const points = item.points.map((point) => moved(point, by));
    if (kind === "via") return { op: "via", net, at: points[0]!, size: { size: width, drill }, group };
    return { op: "track", net, path: [{ layer: layers[0]!, points }], width, any: true, group, repeated: true };
  });
  if (items.some(({ kind }) => kind === "arc")) notes.push(`${from}'s arcs are not repeated; draw ${id}'s by hand.`);
  return { ops, notes };
}

/**
 * How far a copy's parts lie from those that they repeat. Those that `replicate` leaves where they are may lie
 * elsewhere; `unlike` is one that it would move.
 */
function offsetOf(copying: Copying, id: string, pairs: readonly Pair[]) {
  const region = regionOf(copying, id);
  const ways = pairs.map(([first, its]) => {
    const by = offset(first.at, its.at);
    const isApart = ([like, part]: Pair) =>
      !turnedAlike(like, part, 0) || distance(offset(like.at, part.at), by) > SAME_OFFSET;
    const apart = pairs.filter(isApart);
    const astray = apart.filter((pair) => !stays(copying, pair, by, region));
    return { by, apart, astray: astray.length, unlike: astray[0] };
  });
  return ways.sort((a, b) => a.astray - b.astray || a.apart.length - b.apart.length)[0]!;
}

/** The one net that the target has on the pads where the source has this net. */
function counterpart(net: string, pairs: readonly Pair[]): string | null {
  const found = new Set(
    pairs.flatMap(([like, part]) => {
      const numbers = like.pads.filter((pad) => pad.net === net).map(({ number }) => number);
      return part.pads.flatMap((pad) => (pad.net && numbers.includes(pad.number) ? pad.net : []));
    }),
  );
  return found.size === 1 ? [...found][0]! : null;
}
