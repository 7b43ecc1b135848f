// Whether a block that has its places would stand better if it were placed anew. What is beside it by now, tracks among
// it, would move its parts each time, and they would lose their own tracks for nothing.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf, courtyardLines, isEmptyBox } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { shortsAt } from "../../design/pcbops/items.js";
import { partsAcross } from "../checks/aside.js";
import { facingAway } from "../checks/facing.js";
import { netsOfKind, weightsOf } from "../checks/placed.js";
import { padsByNet, partsOf } from "../checks/survey.js";
import { judged } from "../checks/verdicts.js";
import type { PlacementFacts } from "../checks.js";
import { overlap } from "../copperfit.js";
import { overlaps } from "../floorplan/boxes.js";
import { isOutside } from "../regions.js";
import { isUnhurried } from "../roles/hanging.js";
import { netsOf } from "../roles/topology.js";
import type { PinRef } from "../roles.js";
import { acrossFeeds, extents, feedLines, inTheWay, type OffCopper, standingParts, turn } from "../slots.js";
import { type Branch, lengthOf, shortestTree } from "../tree.js";
import { type HotLoop, lengthOn } from "./hotloop.js";
import { pinsHolding } from "./sides.js";

/**
 * So many mm of line count a crossing, which makes one of them leave the layer, and a mm between a
 * part and the pin that it serves.
 */
const COUNTS = 5;
/** A block is placed anew for figures that are smaller by a tenth. */
const BETTER = 0.9;
/** Figures this close, most of them in mm, are the same. */
const ROUNDING = 0.5;
/** How far parts may reach into each other by rounding, in mm. */
const TOUCH = 0.01;

/** What is measured of a block. */
export interface Measured {
  refs: readonly string[];
  /** All of the block, those that stay among them. */
  block: readonly string[];
  /** Those that somebody put where they are for a reason, which may be outside the region. */
  meant: ReadonlySet<string>;
  facts: PlacementFacts;
  hotLoops: readonly HotLoop[];
  region: Box;
  /** Keeps parts off the tracks that stay. */
  offCopper?: OffCopper | undefined;
}

interface Figures {
  /** The block's parts that lie on others, or on tracks of other nets. */
  clashing: number;
  outside: number;
  /** The lines in the block that would have to go round an antenna's feed. */
  barred: number;
  /** The parts that would have theirs led round a switch node. */
  across: number;
  /** The parts in radios' lines that these would have to go round: they are turned away, or sideways. */
  turned: number;
  /** The lines to and in the block, in mm and by their classes' weights. */
  lines: number;
  crossings: number;
  /** From the parts to the pins that they serve, with the converters' hot loops, in mm. */
  served: number;
}

/** Whether all the parts lie on the board. */
export function hasPlaces(board: BoardFile, refs: readonly string[]): boolean {
  const { box } = boardOutline(board);
  const parts = refs.flatMap((ref) => partsOf(board).get(ref) ?? []);
  return box !== null && parts.length > 0 && parts.every(({ at }) => boxHolds(box, at));
}

/** What a block gains if it is placed anew; null where that is next to nothing. */
export function gain(before: BoardFile, after: BoardFile, site: Measured): string | null {
  const [was, is] = [before, after].map((board) => figuresOf(board, site)) as [Figures, Figures];
  // Where they are placed anew, the tracks that they had go.
  was.clashing += site.refs.filter((ref) => shortsAt(before, ref).length > 0).length;
  const onTracks = (board: BoardFile) =>
    site.refs.filter((ref) => {
      const part = partsOf(board).get(ref)!;
      return site.offCopper?.(board, part)(part.at, part.angle) === false;
    }).length;
  // A board that is full of tracks has no other place for them.
  is.clashing += Math.max(0, onTracks(after) - onTracks(before));
  const cost = ({ lines, crossings, served }: Figures) => lines + COUNTS * (crossings + served);
  const gained =
    was.clashing - is.clashing ||
    was.outside - is.outside ||
    was.barred - is.barred ||
    was.across - is.across ||
    was.turned - is.turned ||
    BETTER * cost(was) - cost(is);
  if (gained <= 0) return null;
  const change = (name: string, of: (figures: Figures) => number, unit: string) =>
    `${name} ${Math.round(of(was))} → ${Math.round(of(is))}${unit}`;
  return [
    ...(was.clashing > is.clashing ? [change("parts on others", ({ clashing }) => clashing, "")] : []),
    ...(was.outside > is.outside ? [change("parts outside the region", ({ outside }) => outside, "")] : []),
    ...(was.barred > is.barred ? [change("lines across an antenna’s feed", ({ barred }) => barred, "")] : []),
    ...(was.across > is.across ? [change("parts across a switch node", ({ across }) => across, "")] : []),
    ...(was.turned > is.turned ? [change("parts turned from their lines", ({ turned }) => turned, "")] : []),
    change("lines", ({ lines }) => lines, " mm"),
    change("crossings", ({ crossings }) => crossings, ""),
    change("to the pins served", ({ served }) => served, " mm"),
  ].join(", ");
}

/** Whether a block stands better in other places in one way and worse in none. */
export function isBetter(after: BoardFile, before: BoardFile, site: Measured): boolean {
  const [was, is] = [before, after].map((board) => figuresOf(board, site)) as [Figures, Figures];
  const changes = (Object.keys(was) as (keyof Figures)[]).map((name) => is[name] - was[name]);
  return changes.every((change) => change < ROUNDING) && changes.some((change) => change < -ROUNDING);
}

const isAskew = ({ angle }: FootprintInfo): boolean => angle % 90 !== 0;

/** Of a part's courtyard as it is turned: the upright box round one that lies askew holds its neighbours, too. */
function cornersTaken(board: BoardFile, part: FootprintInfo): Point[] {
  const { at, angle, side } = part;
  const drawn = courtyardLines(board, part).find((courtyard) => courtyard.side === side)?.chords ?? [];
  const flat = boxOf(drawn.flatMap(({ a, b }) => [a, b].map((point) => turn(offset(at, point), -angle))));
  if (isEmptyBox(flat)) return [];
  return boxCorners(grow(flat, -TOUCH)).map((corner): Point => {
    const [x, y] = turn(corner, angle);
    return [at[0] + x, at[1] + y];
  });
}

function figuresOf(board: BoardFile, { refs, block, meant, facts, hotLoops, region }: Measured): Figures {
  const { t, rows, roles, decoupling } = facts;
  const outline = boardOutline(board).box;
  const isOnBoard = ({ at }: { at: Point }) => outline === null || boxHolds(outline, at);
  const padsOn = (net: string) => (padsByNet(board).get(net) ?? []).filter(isOnBoard);
  const boxesOf = (ref: string) => extents(board, [partsOf(board).get(ref)!]).map(({ box }) => box);
  const isClashing = (ref: string) => {
    const part = partsOf(board).get(ref)!;
    const askew = [...partsOf(board).values()].filter(
      (other) => other !== part && other.side === part.side && (isAskew(part) || isAskew(other)),
    );
    const others = inTheWay(board, ref, new Set(askew.map(({ reference }) => reference)), 0);
    if (!isAskew(part) && boxesOf(ref).some((box) => others.some((other) => overlaps(box, other.box, -TOUCH))))
      return true;
    const own = askew.length > 0 ? cornersTaken(board, part) : [];
    return askew.some((other) => overlap(own, cornersTaken(board, other)));
  };

  const nets = unique(refs.flatMap((ref) => netsOf(t, ref))).filter((net) => !t.isGround(net));
  const trees = nets.map((net) => ({ net, branches: shortestTree(padsOn(net).map(({ at }) => at)) }));
  const weightOf = weightsOf(rows);
  const signals = trees.flatMap(({ net, branches }) =>
    t.rails.has(net) ? [] : branches.map((branch) => ({ net, branch })),
  );
  const cross = ([a, b]: Branch, [c, d]: Branch) => segmentsCross(a, b, c, d);
  const crossed = signals.flatMap((one, i) =>
    signals.slice(0, i).filter((other) => other.net !== one.net && cross(one.branch, other.branch)),
  );

  const fed = netsOfKind(rows, "rf");
  const feeds = feedLines(standingParts(board), fed, isOnBoard);
  // What leads elsewhere may have no other way.
  const inside = trees.filter(({ net }) => !fed.includes(net) && t.on(net).every(({ ref }) => block.includes(ref)));
  const within = inside.flatMap(({ branches }) => branches.map(([a, b]) => ({ a, b })));

  const nearest = (ends: readonly string[], net: string, { ref, pin }: PinRef) => {
    const to = partsOf(board)
      .get(ref)
      ?.pads.find(({ number }) => number === pin)?.at;
    const from = padsOn(net).flatMap(({ part, at }): Point[] => (ends.includes(part.reference) ? [at] : []));
    return to && from.length > 0 ? Math.min(...from.map((at) => distance(at, to))) : 0;
  };
  const served = [
    ...decoupling.map(({ pin, net, caps }) => (caps.some((ref) => refs.includes(ref)) ? nearest(caps, net, pin) : 0)),
    ...roles.map((role) => {
      const { ref, net, anchor } = role;
      return anchor && net && refs.includes(ref) && !isUnhurried(t, role) ? nearest([ref], net, anchor) : 0;
    }),
    ...hotLoops.map((each) => {
      const length = lengthOn(board, each);
      return Number.isFinite(length) ? length : 0;
    }),
  ];
  const { hits: astray } = judged((out) => facingAway(out, board, facts));
  const isAway = (ref: string) => isOutside(board, ref, region);
  /** What belongs beside a part that stays outside. */
  const isBeside = (ref: string) =>
    pinsHolding(facts, ref).some((pin) => block.includes(pin.ref) && !refs.includes(pin.ref) && isAway(pin.ref));
  return {
    clashing: refs.filter(isClashing).length,
    outside: refs.filter((ref) => !meant.has(ref) && isAway(ref) && !isBeside(ref)).length,
    across: [...partsAcross({ ...facts, board }).keys()].filter((ref) => refs.includes(ref)).length,
    barred: feeds ? acrossFeeds(feeds, within, []) : 0,
    turned: astray.filter(({ on }) => on !== undefined && refs.includes(on)).length,
    lines: sum(trees.map(({ net, branches }) => weightOf(net) * lengthOf(branches))),
    crossings: crossed.length,
    served: sum(served),
  };
}
