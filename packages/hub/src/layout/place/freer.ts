// Tells of parts that found no room where they belong in their region, and of places where the board has some: of
// headers with long lines round their chip or across an antenna's feed, and of what guards a supply but stands behind
// the chip.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { type Box, boxesMeet, commonBox, grow } from "@gavrovesk/protocol/box";
import { sum, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { copperOn } from "../../design/pcbops/items.js";
import { antennaFields } from "../antennafields.js";
import type { BoardBlock } from "../blocks.js";
import { netsOfKind } from "../checks/placed.js";
import { padOn, padsByNet } from "../checks/survey.js";
import { tenths } from "../checks/words.js";
import { modelFrom, type PlacementFacts } from "../checks.js";
import type { ProposedClass } from "../classify.js";
import { clearanceOf, type LayoutFacts } from "../context.js";
import { fromBox } from "../floorplan/boxes.js";
import type { LayoutRecord } from "../model.js";
import { regionsOfParts } from "../regions.js";
import { netsOf } from "../roles/topology.js";
import { rule } from "../rules.js";
import { DETUNES } from "../slots/printed.js";
import {
  acrossFeeds,
  feedsBeside,
  keptOff,
  type PartSpot,
  type Pull,
  spotFor,
  standingParts,
  tracksOn,
} from "../slots.js";
import { lengthOf, shortestTree } from "../tree.js";
import { headerLength, headerLines } from "./headers.js";
import { hasPlaces } from "./standing.js";
import { withPart } from "./trial.js";
import { type Behind, SupplyWay } from "./wayin.js";

/** How far round what a part belongs to a place is looked for, in mm. */
const REACH = 25;
/** To the parts beside such a place, in mm. */
const AIR = 1;
/**
 * A header's other place is worth telling where its lines are so many mm shorter there, and this share of them at most.
 */
const SHORTER = 10;
const SHARE = 0.7;

interface Moved {
  board: BoardFile;
  ops: string[];
}

/** In sentences, of the parts that were placed. */
export function freerPlaces(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  known: PlacementFacts,
  refs: readonly string[],
): string[] {
  const { board } = facts;
  const outline = board && boardOutline(board).box;
  if (!outline) return [];
  const { t } = known;
  const padOf = (ref: string, net: string) => padOn(board, ref, net);
  const room = grow(outline, -rule("LW-502").params.min);
  const offCopper = keptOff(tracksOn(board), {
    ...{ clearance: clearanceOf(facts, layout), edge: facts.boardRules.edge, hole: facts.boardRules.hole },
  });
  const closeTo = partsCloseTo(modelFrom(facts, layout, proposal)?.blocks ?? [], layout);
  let avoid: Box[] | undefined;
  /** A free place near some points that no region's parts still need, and where nothing detunes an antenna. */
  const placeNear = (on: BoardFile, ref: string, lines: readonly string[], to: (net: string) => Point) => {
    if (copperOn(on, ref) > 0) return null;
    avoid ??= [...awaitedRegions(facts, layout, proposal), ...besideAntennas(board, outline)];
    const pulls = lines.map((net): Pull => ({ pin: padOf(ref, net)!.number, to: to(net), w: 1 }));
    const within = commonBox(room, grow(boxOf(pulls.map((pull) => pull.to)), REACH));
    const channel = { gap: rule("LW-517").params.channel, own: closeTo(ref) };
    return spotFor(on, ref, within, pulls, { gap: AIR, channel, avoid, offLines: true, offCopper, feeds: fed });
  };
  const fed = netsOfKind(known.rows, "rf");
  const isOnBoard = ({ at }: { at: Point }) => boxHolds(outline, at);
  /** Those of a header's lines to a chip that would have to cross an antenna's feed. */
  const barredOn = (on: BoardFile, ref: string, chip: string, lines: readonly string[]) => {
    const feeds = feedsBeside(standingParts(on), on.footprint(ref)!, fed, isOnBoard);
    const isBarred = (net: string) =>
      acrossFeeds(feeds!, [{ a: padOn(on, chip, net)!.at, b: padOn(on, ref, net)!.at }], []) > 0;
    return feeds ? lines.filter(isBarred) : [];
  };
  const opFor = (ref: string, { at, rotation }: PartSpot) =>
    `place {ref: "${ref}", at: [${at.join(", ")}], rotation: ${rotation}, reason}`;

  /** All lines of a part, whatever they lead to. */
  const linesOf = (on: BoardFile, ref: string) =>
    sum(
      unique(netsOf(t, ref)).map((net) => {
        const pads = t.isGround(net) ? [] : (padsByNet(on).get(net) ?? []).filter(isOnBoard);
        return lengthOf(shortestTree(pads.map(({ at }) => at)));
      }),
    );

  const headers = refs.flatMap((ref) =>
    [...t.pinsOf.keys()].flatMap((chip) => {
      const lines = headerLines(t, ref, chip).filter((net) => padOf(ref, net) && padOf(chip, net));
      if (lines.length === 0 || !hasPlaces(board, [ref, chip])) return [];
      const barred = barredOn(board, ref, chip, lines);
      if (barred.length > 0) {
        const told = `An antenna’s feed, which no other line may cross, lies between ${chip} and ${ref} (${barred.join(", ")}).`;
        const spot = placeNear(board, ref, lines, (net) => padOf(chip, net)!.at);
        if (spot && barredOn(withPart(board, ref, spot), ref, chip, lines).length === 0)
          return `${told} There is room on its pins’ side: pcb_edit with ${opFor(ref, spot)}.`;
        return `${told} Make room for ${ref} on its pins’ side, and place it anew.`;
      }
      const length = headerLength(t, board, ref, chip);
      const spot = length > SHORTER ? placeNear(board, ref, lines, (net) => padOf(chip, net)!.at) : null;
      if (!spot) return [];
      const moved = withPart(board, ref, spot);
      const there = headerLength(t, moved, ref, chip);
      // It may lead elsewhere as well.
      const isWorth = there <= Math.min(length - SHORTER, SHARE * length) && linesOf(moved, ref) < linesOf(board, ref);
      if (!isWorth) return [];
      return `${ref}’s lines to ${chip} (${lines.join(", ")}) are ${Math.round(length)} mm long together. At a free place they would be ${Math.round(there)} mm: pcb_edit with ${opFor(ref, spot)}.`;
    }),
  );
  const way = new SupplyWay(known);
  /** Free places before the chip for a part and for what comes after it, which its move would leave behind the chip. */
  const placesBefore = (on: BoardFile, { ref, from, net }: Behind): Moved | null => {
    const source = padOn(on, from, net)!.at;
    const spot = placeNear(on, ref, [net], () => source);
    if (!spot) return null;
    const moved = withPart(on, ref, spot);
    if (way.behindChip(moved, [ref]).length > 0) return null;
    const were = way.behindChip(on, refs).map((each) => each.ref);
    const left = way.behindChip(moved, refs).filter((each) => !were.includes(each.ref));
    return left.reduce<Moved | null>(
      (before, each) => {
        const after = before && placesBefore(before.board, each);
        return after && { board: after.board, ops: [...before.ops, ...after.ops] };
      },
      { board: moved, ops: [opFor(ref, spot)] },
    );
  };
  let on = board;
  const behind = way.behindChip(board, refs).map((part) => {
    const { ref, isClamp, from, net, chip, far, near } = part;
    const told = `${ref}, ${isClamp ? `which clamps ${net}` : "in the supply’s way"}, stands behind ${chip}: ${tenths(far)} from ${from}, ${chip} ${tenths(near)}.`;
    const moved = placesBefore(on, part);
    if (!moved)
      return `${told} No room was found before it: give the region more there (layout_edit region {id, box, reason}) and place it again.`;
    on = moved.board;
    return `${told} There is room before it: pcb_edit with ${moved.ops.join(", ")}.`;
  });
  return [...headers, ...behind];
}

/** Tells which parts one need not keep a channel from: its own block's, and others where neither is a key part. */
function partsCloseTo(blocks: readonly BoardBlock[], layout: LayoutRecord): (ref: string) => Set<string> {
  const regionOf = regionsOfParts(layout, blocks);
  const all = blocks.flatMap(({ refs, anchor, id }) =>
    refs.map((ref) => ({ ref, isKey: ref === anchor, home: regionOf.get(ref) ?? id })),
  );
  return (ref) => {
    const own = all.find((each) => each.ref === ref);
    const isClose = ({ isKey, home }: (typeof all)[number]) => home === own?.home || !(isKey || own?.isKey);
    return new Set(all.flatMap((each) => (isClose(each) ? each.ref : [])));
  };
}

/** Antennas on the board, with what lies beside them. */
const besideAntennas = (board: BoardFile, outline: Box): Box[] =>
  antennaFields(board).flatMap(({ polygon }) => {
    const box = boxOf(polygon);
    return boxesMeet(box, outline) ? grow(box, DETUNES) : [];
  });

/** The regions of parts that have no place yet, with the channel that these will want round them. */
function awaitedRegions(facts: LayoutFacts, layout: LayoutRecord, proposal: readonly ProposedClass[]): Box[] {
  const model = modelFrom(facts, layout, proposal);
  const waiting = new Set(
    [...regionsOfParts(layout, model?.blocks ?? [])].flatMap(([ref, id]) => (hasPlaces(facts.board!, [ref]) ? [] : id)),
  );
  return layout.regions.flatMap(({ id, box }) =>
    waiting.has(id) ? grow(fromBox(box), rule("LW-517").params.channel) : [],
  );
}
