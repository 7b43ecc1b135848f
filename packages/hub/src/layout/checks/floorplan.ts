// The plan's regions (LW-407 to LW-410), and the placed blocks against them and each other (LW-516, LW-517).

import type { BoardFile } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { type Box, centreOf, grow } from "@gavrovesk/protocol/box";
import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import { plural } from "@gavrovesk/protocol/text";
import type { BoardBlock, BoardModel } from "../blocks.js";
import type { ProposedClass } from "../classify.js";
import { type LayoutFacts, unfittedRefs } from "../context.js";
import { sizeOf } from "../floorplan/boxes.js";
import { shareSide, takenOn } from "../floorplan/sides.js";
import { type FloorInput, fits, fromBox, rectGap } from "../floorplan.js";
import { type LayoutRecord, type LayoutRegion, regionName } from "../model.js";
import { regionInWords } from "../place/notes.js";
import { pinsGiven, placedAsWanted } from "../reasoned.js";
import { isOutside, isPlaced, largeBlocks, regionsOfParts, WIDE } from "../regions.js";
import { isTestPoint, isThermometer } from "../roles/parts.js";
import { partIs, pinsOfPart } from "../roles/topology.js";
import { guardsOf } from "../roles.js";
import { rule } from "../rules.js";
import { standingParts } from "../slots.js";
import { floorInputFrom, modelFrom, pinnedParts, regionSides } from "./floor.js";
import { isAtLoad, suppliesAt } from "./passives.js";
import { type PlacementFacts, placementFacts, stands } from "./placed.js";
import { openParts } from "./reports.js";
import { edgesOf, outlineOf, partsOf, yardsOf } from "./survey.js";
import { ruleIds, type Verdicts } from "./verdicts.js";
import { lacking, mm, some } from "./words.js";

/** What two regions may be closer than they should, in mm. */
const ALLOWANCE = 0.05;

type Proposal = readonly ProposedClass[];
type RegionOf = (block: string) => LayoutRegion | undefined;

export function checkFloorplan(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord, proposal: Proposal) {
  const skipAll = (why: string) => out.skip(ruleIds(407, 410), why);
  const { board } = facts;
  const model = board && modelFrom(facts, layout, proposal);
  if (!model) return skipAll(lacking(board));
  const { parts } = rule("LW-407").params;
  const big = largeBlocks(model.blocks);
  if (big.length === 0) return skipAll(`No block of ${parts} parts or more.`);
  if (big.length === 1) return skipAll("One block: the board needs no floorplan.");

  const input = floorInputFrom(board, model, layout, placementFacts(facts, layout, proposal));
  const { regions } = layout;
  const isOnBoard = (ref: string) => input.parts.get(ref)?.onBoard === true;
  const isStanding = (block: Pick<BoardBlock, "refs">) => isPlaced(block, isOnBoard);
  // On a board with tracks, the new parts of a circuit go to where that stands: LW-515 tells of each.
  const standsMostly = ({ refs }: Pick<BoardBlock, "refs">) => refs.filter(isOnBoard).length > refs.length / 2;
  const isJoined = (block: BoardBlock) => isDrawn(board) && standsMostly(block);
  const unplaced = big.filter((block) => !isStanding(block) && !isJoined(block));
  if (unplaced.length === 0 && regions.length === 0)
    return skipAll("The board is placed: its placement stands as the floorplan.");

  const regionOf: RegionOf = (block) => regions.find(({ blocks }) => blocks.includes(block));
  out.fact(
    "Blocks",
    `${model.blocks.length} (${big.length} of ${parts} parts or more); ${plural(regions.length, "region")}`,
  );
  for (const { id, name, refs } of unplaced.filter((block) => !regionOf(block.id)))
    out.hit("LW-407", id, `${name} (${refs.length} parts) has no region: adopt Vesk's, or record one.`, {
      call: `layout_edit region {id, adopt: true, reason}, or with blocks: ["${id}"]`,
    });
  const placed = placementFacts(facts, layout, proposal);
  const regionOfPart = regionsOfParts(layout, model.blocks, { board, t: placed.t, pinned: input.pinned });
  const isIn = (region: string) => (ref: string) => regionOfPart.get(ref) === region;
  // What is not fitted is in no block, and stands where it would serve.
  const unfitted = unfittedRefs(facts);
  // A connector's protection stands in the lines to the chip, whose region may begin there.
  const guards = new Map(
    [...groupBy([...regionOfPart], ([, region]) => region)].map(([region, own]) => [
      region,
      new Set(own.flatMap(([ref]) => guardsOf(placed.t, placed.roles, ref))),
    ]),
  );
  const standing = { model, isStanding };
  // The room that a region's parts have left is free for what somebody wants there.
  const wanted = placedAsWanted(facts, layout);
  // A region's parts go round them.
  const holes = new Set(edgesOf(board).holes.map(({ ref }) => ref));
  const regionsWhere = (isStanding: Standing["isStanding"]) =>
    new Set(
      regions.flatMap(({ id, blocks }) => (blocks.length > 0 && areStanding({ model, isStanding }, blocks) ? id : [])),
    );
  const full = regionsWhere(isStanding);
  // A new part on their net can make others, which were placed there with their block, another block's. Where the plan
  // has no other place for these, they stand as it put them.
  const begun = regionsWhere(standsMostly);
  const belongs = (ref: string, region: string) =>
    isIn(region)(ref) ||
    (full.has(region) && wanted.has(ref)) ||
    (begun.has(region) && !regionOfPart.has(ref)) ||
    holes.has(ref) ||
    unfitted.has(ref) ||
    guards.get(region)?.has(ref) === true ||
    standsBeside(placed, ref, isIn(region)) ||
    suppliesAt(placed, ref, isIn(region)) ||
    isAtLoad(placed, ref, isIn(region));
  const yards = yardsAsDrawn(board);
  const reaches = (ref: string, box: Box) => yards.get(ref)?.some((yard) => overlapOf(yard.box, box)) === true;
  const isSettled = (region: LayoutRegion) => hasServed(board, standing, region, regionOfPart);
  regionsFit(out, layout, input, { belongs, reaches, isSettled });
  regionsApart(out, model, regionOf, (id) => isStanding(model.blocks.find((block) => block.id === id)!));
  copiesAlike(out, model, regionOf);
}

interface Standing {
  model: BoardModel;
  isStanding: (block: Pick<BoardBlock, "refs">) => boolean;
}

const isDrawn = (board: BoardFile): boolean => copperItems(board).length > 0;

/** Of one that the design has no more, whether all large ones do. */
const areStanding = ({ model, isStanding }: Standing, blocks: readonly string[]): boolean =>
  blocks.every((id) => {
    const block = model.blocks.find((each) => each.id === id);
    return block ? isStanding(block) : largeBlocks(model.blocks).every(isStanding);
  });

/**
 * With tracks on the board, a block that stands is its own floorplan: where its region was, or which parts have
 * become another block's since, is no fault.
 */
function hasServed(
  board: BoardFile,
  standing: Standing,
  { id, blocks }: LayoutRegion,
  regionOf: ReadonlyMap<string, string>,
): boolean {
  if (!isDrawn(board)) return false;
  if (blocks.length > 0) return areStanding(standing, blocks);
  const refs = [...regionOf].flatMap(([ref, region]) => (region === id ? ref : []));
  return refs.length > 0
    ? standing.isStanding({ refs })
    : largeBlocks(standing.model.blocks).every(standing.isStanding);
}

/**
 * Whether a passive stands at such a part that it is joined to, as a pull-down does at the gate that its chip drives.
 */
function standsBeside({ t, roles, gap }: PlacementFacts, ref: string, isOne: (other: string) => boolean): boolean {
  if (!roles.some((role) => role.ref === ref)) return false;
  const { max } = rule("LW-512").params;
  return pinsOfPart(t, ref).some((own) => {
    if (t.isGround(own.net) || t.on(own.net).length > WIDE) return false;
    const others = t.on(own.net).filter((other) => other.ref !== ref && isOne(other.ref));
    return others.some((other) => gap(own, other) <= max);
  });
}

/** For a hit that can only be understood with these in view. */
const on = (...regions: LayoutRegion[]) => ({
  regions: regions.map((region) => ({ name: regionName(region), box: fromBox(region.box) })),
});

const holdersOf = ({ blocks }: BoardModel): Map<string, BoardBlock> =>
  new Map(blocks.flatMap((block) => block.refs.map((ref) => [ref, block] as const)));

const sizeText = ([width, height]: [number, number]) => `${mm(width, 1)} × ${mm(height, 1)}`;

/** Across and down; null for boxes that overlap too little to matter. */
function overlapOf(a: Box, b: Box): [number, number] | null {
  const across = Math.min(a.x2, b.x2) - Math.max(a.x1, b.x1);
  const down = Math.min(a.y2, b.y2) - Math.max(a.y1, b.y1);
  return Math.min(across, down) > rule("LW-408").params.overlap ? [across, down] : null;
}

/** The share of a region's shorter side that the outline may take off each of its corners, as a rounded one does. */
const CORNER = 0.25;

function liesOn(box: Box, chords: FloorInput["chords"]): boolean {
  const corner = CORNER * Math.min(...sizeOf(box));
  const { x1, y1, x2, y2 } = box;
  return (
    fits({ ...box, x1: x1 + corner, x2: x2 - corner }, chords, 0) &&
    fits({ ...box, y1: y1 + corner, y2: y2 - corner }, chords, 0)
  );
}

/** By part, in boxes that leave out the corners of a courtyard: those beside a module's antenna are wide. */
const yardsAsDrawn = (board: BoardFile) => groupBy(standingParts(board).extents, ({ ref }) => ref);

interface RegionTests {
  belongs: (ref: string, region: string) => boolean;
  /** Whether a part's courtyard does, as it is drawn. */
  reaches: (ref: string, box: Box) => boolean;
  /** Whether it has done its work. */
  isSettled: (region: LayoutRegion) => boolean;
}

/** Opens a sentence. */
const opening = (region: LayoutRegion): string => regionInWords(region).replace(/^region /, "Region ");

function regionsFit(
  out: Verdicts,
  layout: LayoutRecord,
  { model, chords, parts, pinned }: FloorInput,
  { belongs, reaches, isSettled }: RegionTests,
) {
  const { regions } = layout;
  const holders = holdersOf(model);
  const sidesOf = new Map(regionSides({ model, parts, pinned }, layout));
  for (const [i, region] of regions.entries()) {
    const { id, box: recorded, blocks } = region;
    const name = opening(region);
    const box = fromBox(recorded);
    const sides = sidesOf.get(id)!;
    const weight = (...of: LayoutRegion[]) => (of.every(isSettled) ? { severity: "info" as const } : {});
    // That there is no outline is said by its own rule.
    if (chords.length > 0 && !liesOn(box, chords))
      out.hit("LW-408", id, `${name} is not on the board: ${recorded.join(", ")} crosses the outline.`, {
        ...weight(region),
        ...on(region),
        about: "outline",
        at: centreOf(box),
      });
    const isOwn = (ref: string) => blocks.includes(holders.get(ref)?.id ?? "") || belongs(ref, id);
    const under = [...parts].flatMap(([ref, part]) =>
      part.onBoard && part.box && takenOn(part, sides).length > 0 && !isOwn(ref) && reaches(ref, box) ? ref : [],
    );
    // A block's id changes when the Brief names its function.
    const ids = model.blocks.map((block) => block.id);
    const unknown = blocks.filter((block) => !ids.includes(block));
    if (unknown.length > 0)
      out.hit("LW-408", id, `${name} holds ${some(unknown, 8)}, but the design's blocks are ${some(ids, 8)}.`, {
        ...weight(region),
        ...on(region),
        names: unknown,
      });
    else if (under.length > 0)
      out.hit(
        "LW-408",
        id,
        `${name} lies over ${plural(under.length, "part")} of other blocks already placed: ${some(under, 8)}.`,
        { ...weight(region), ...on(region), names: under },
      );
    for (const other of regions.slice(i + 1)) {
      const shared = shareSide(sides, sidesOf.get(other.id)!) && overlapOf(box, fromBox(other.box));
      if (!shared) continue;
      const text = `${name} and ${regionInWords(other)} overlap by ${sizeText(shared)}.`;
      out.hit("LW-408", `${id}/${other.id}`, text, {
        ...weight(region, other),
        ...on(region, other),
        at: centreOf(box),
      });
    }
  }
}

function regionsApart(out: Verdicts, { apart }: BoardModel, regionOf: RegionOf, isPlaced: (block: string) => boolean) {
  if (apart.length === 0) out.skip("LW-409", "No converter beside RF, analog, feedback or crystal blocks.");
  for (const pair of apart) {
    // Once both stand, the pair's own rule measures the parts.
    if (isPlaced(pair.a) && isPlaced(pair.b)) continue;
    const [a, b] = [regionOf(pair.a), regionOf(pair.b)];
    if (!a || !b || a === b) continue;
    const gap = rectGap(fromBox(a.box), fromBox(b.box));
    if (gap < pair.mm - ALLOWANCE)
      out.hit(
        "LW-409",
        `${a.id}/${b.id}`,
        `${opening(a)} and ${regionInWords(b)} are ${mm(gap, 1)} apart; ${pair.why} need ${mm(pair.mm, 1)} (${pair.rule}).`,
        { ...on(a, b), missed: [gap, pair.mm], at: centreOf(fromBox(a.box)) },
      );
  }
}

function copiesAlike(out: Verdicts, { copies }: BoardModel, regionOf: RegionOf) {
  if (copies.length === 0) out.skip("LW-410", "No sheet is drawn more than once.");
  const { size, line } = rule("LW-410").params;
  for (const { id, file, blocks } of copies) {
    const regions = blocks.flatMap((block) => regionOf(block) ?? []);
    if (regions.length < blocks.length) continue;
    const boxes = regions.map(({ box }) => fromBox(box));
    const sizes = boxes.map(sizeOf);
    const isLike = (a: readonly number[], b: readonly number[]) =>
      a.every((side, axis) => Math.abs(side - b[axis]!) <= size);
    const usual = greatest(sizes, (own) => sizes.filter((other) => isLike(own, other)).length)!;
    const odd = sizes.findIndex((own) => !isLike(own, usual));
    if (odd >= 0)
      out.hit(
        "LW-410",
        id,
        `${opening(regions[odd]!)} is ${sizeText(sizes[odd]!)}; the other copies of ${file} are ${sizeText(usual)}.`,
        { ...on(...regions), names: ["size"], at: centreOf(boxes[odd]!) },
      );
    const spread = (axis: 0 | 1) => {
      const centres = boxes.map((box) => centreOf(box)[axis]);
      return Math.max(...centres) - Math.min(...centres);
    };
    const names = regions.map(regionName).join(", ");
    if (spread(0) > line && spread(1) > line)
      out.hit("LW-410", id, `The copies of ${file} (${names}) are in neither a row nor a column.`, {
        ...on(...regions),
        about: "row",
        at: centreOf(boxes[0]!),
      });
  }
}

export function checkRegions(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord, proposal: Proposal) {
  const { board, netlist } = facts;
  if (!board || !netlist) return out.skip("LW-516", lacking(board));
  if (layout.regions.every(({ blocks }) => blocks.length === 0))
    return out.skip("LW-516", "No region names its blocks.");
  const model = modelFrom(facts, layout, proposal)!;
  const pinned = pinnedParts(board, layout);
  const placed = placementFacts(facts, layout, proposal);
  const settled = new Set([
    ...pinned,
    // The plan says why these stand where they do, at an edge or not.
    ...layout.edges.map((item) => item.id),
    ...placedAsWanted(facts, layout),
    ...pinsGiven(facts, placed.t, placed.gap).keys(),
  ]);
  const serving = placed.roles.flatMap(({ ref, anchor }) => (anchor && settled.has(anchor.ref) ? ref : []));
  const free = new Set([...settled, ...serving]);
  const regionOf = regionsOfParts(layout, model.blocks);
  const isStanding: Standing["isStanding"] = (block) => isPlaced(block, (ref) => stands(board, ref));
  for (const region of layout.regions) {
    const { id, box } = region;
    const isElsewhere = (ref: string) => regionOf.has(ref) && regionOf.get(ref) !== id;
    // Its supply pins want their capacitors wherever a chip stands.
    const isAway = (ref: string) => free.has(ref) || regionOf.get(ref) !== id;
    const outside = [...regionOf]
      .flatMap(([ref, own]) => (own === id ? ref : []))
      .filter((ref) => {
        // A test point stands where a probe reaches it, a thermistor where it measures.
        const isApart = partIs(placed.t, ref, isTestPoint) || partIs(placed.t, ref, isThermometer);
        if (free.has(ref) || isApart || !stands(board, ref) || !isOutside(board, ref, fromBox(box))) return false;
        return !standsBeside(placed, ref, isElsewhere) && !suppliesAt(placed, ref, isAway) && !isAtLoad(placed, ref);
      });
    const verb = outside.length === 1 ? "is" : "are";
    if (outside.length > 0)
      out.hit(
        "LW-516",
        id,
        `${plural(outside.length, "part")} of ${regionName(region)} ${verb} outside its region: ${some(outside, 8)}.`,
        {
          ...on(region),
          names: outside,
          ...(hasServed(board, { model, isStanding }, region, regionOf) && { severity: "info" }),
        },
      );
  }
}

export function checkChannels(out: Verdicts, facts: LayoutFacts, layout: LayoutRecord, proposal: Proposal) {
  const { board } = facts;
  const model = board && modelFrom(facts, layout, proposal);
  if (!model) return out.skip("LW-517", "No board or netlist.");
  const { box: outline } = outlineOf(board);
  if (!outline) return out.skip("LW-517", "No outline.");
  const need = rule("LW-517").params.channel;
  const pinned = pinnedParts(board, layout);
  const holders = holdersOf(model);
  // Room between parts is for copper that is still to come.
  const isOpen = openParts(facts, board);
  const waits = (ref: string) => isOpen(partsOf(board).get(ref)!, yardsOf(board).get(ref)!);
  const inside = grow(outline, -1e-9);
  const yards = new Set(
    [...yardsOf(board)].flatMap(([ref, box]) => (!pinned.has(ref) && boxHolds(inside, centreOf(box)) ? ref : [])),
  );
  const drawn = yardsAsDrawn(board);
  // On the board's two sides they leave each other's copper its room.
  const gapBetween = (one: string, other: string) =>
    Math.min(
      ...drawn
        .get(one)!
        .flatMap((a) => drawn.get(other)!.flatMap((b) => (a.side === b.side ? rectGap(a.box, b.box) : []))),
    );
  const told = new Set<string>();
  const placed = placementFacts(facts, layout, proposal);
  // Blocks that share a region are placed as one.
  const regionOf = regionsOfParts(layout, model.blocks);
  const areTogether = (one: string, other: string) => regionOf.has(one) && regionOf.get(one) === regionOf.get(other);
  for (const block of model.blocks) {
    const key = block.anchor;
    if (key === null || !yards.has(key)) continue;
    const guards = guardsOf(placed.t, placed.roles, key);
    const isOwn = (ref: string) => guards.includes(ref) || suppliesAt(placed, ref, (other) => other === key);
    const [worst] = [...yards]
      .flatMap((ref) => {
        const [other, gap] = [holders.get(ref), gapBetween(key, ref)];
        const isApart =
          other && other !== block && !areTogether(key, ref) && gap < need - 1e-6 && (waits(key) || waits(ref));
        return isApart && !isOwn(ref) ? { ref, other, gap } : [];
      })
      .sort((a, b) => (Math.abs(a.gap - b.gap) > 1e-9 ? a.gap - b.gap : plainOrder(a.ref, b.ref)));
    const pair = worst && [key, worst.ref].sort().join("/");
    if (pair && !told.has(pair)) {
      told.add(pair);
      out.hit(
        "LW-517",
        key,
        `${key} (${block.name}) is ${mm(worst.gap)} from ${worst.ref} (${worst.other.name}); blocks keep ${need} mm between them for the copper that is still to run there.`,
        { names: [worst.ref], missed: [worst.gap, need] },
      );
    }
  }
}
