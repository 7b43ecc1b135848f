// Finds the place of a block's key part, with room beside it for the small parts that serve its pins.

import { areaOf, type Box, grow } from "@gavrovesk/protocol/box";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { BoardBlock } from "../blocks.js";
import { EDGE_SIDES, type EdgeSide, OUTWARDS, sizeOf } from "../floorplan/boxes.js";
import { isConnector } from "../roles/parts.js";
import { partIs, pinsOfPart } from "../roles/topology.js";
import { guardsOf, type NetPin } from "../roles.js";
import { rule } from "../rules.js";
import {
  boxTaken,
  holds,
  isFine,
  type PartSpot,
  type Pull,
  type SpotOptions,
  sideOfPad,
  spotFor,
  yielding,
} from "../slots.js";
import { drivingPin } from "./atpin.js";
import { asideOf, FEED, isInLine, leftFrom, NEARER, partedFrom, pullsPast, rowFor } from "./feed.js";
import { depthOn, largeBeside, sidesWith } from "./largebeside.js";
import { BEHIND, BESIDE } from "./laying.js";
import type { LineRow } from "./line.js";
import { regionInWords } from "./notes.js";
import type { Progress } from "./progress.js";
import { hasPair, linesHere, measuredAt, pullsFor } from "./pulls.js";
import { boxOfPart, withPart } from "./trial.js";
import { FEW_PADS } from "./walled.js";

/** Between the small parts at a chip, in mm, and how much more room they take than they cover. */
const APART = 0.5;
const LOOSE = 1.25;
/** Farther from their pins, in mm, they may as well stand beside the next side. */
const DEEPEST = 8;

/** How much farther from its shunt a chip may stand for the sake of its small parts, in mm. */
const OFF_SHUNT = 4;

export function placeKey(progress: Progress, ref: string, block: BoardBlock): void {
  const name = regionInWords(progress.region);
  const row = rowFor(progress, ref);
  const pulls = row ? pullsPast(progress, row, ref) : pullsFor(progress, ref);
  // Between a chip and its antenna runs their own line alone.
  const fed = row ? progress.shared.t.on(row.end.net).map((pin) => pin.ref) : [];
  const own = sortedNames(unique([...block.refs, ...guardsOf(progress.shared.t, progress.shared.roles, ref), ...fed]));
  if (progress.keepsPlace(ref)) {
    progress.done.add(ref);
    progress.notes.push(`${ref} stays where it is, inside ${name}; also: [refs] has it placed anew.`);
    return;
  }
  // Where a search places what comes before it, its own has to wait for that.
  const isFirst =
    progress.ops.length === 0 || (ref === progress.members[0]!.anchor && progress.ops.length === progress.planned.size);
  if (!isFirst) {
    searchForKey(progress, ref, pulls, own);
    return;
  }
  const { spot, hasChannel } = spotOnSide(progress, ref, (box) => spotInLine(progress, ref, pulls, own, row, box));
  if (!spot && progress.ops.length > 0) {
    // It may go closer to the others.
    searchForKey(progress, ref, pulls, own);
    return;
  }
  if (!spot) {
    const { x1, y1, x2, y2 } = progress.box;
    const size = [x2 - x1, y2 - y1].map((side) => Number(side.toFixed(1))).join(" × ");
    if (progress.isAwaited(ref)) {
      progress.done.add(ref);
      progress.notes.push(
        `${ref} stays where it is: ${name} (${size} mm) has no room for it, and holds what comes to it.`,
      );
      return;
    }
    progress.lacksRoom = true;
    return;
  }
  if (row && progress.atAntenna.size === 0) {
    progress.atAntenna = partedFrom(progress, row, ref, spot);
    if (progress.atAntenna.size > 0) {
      placeKey(progress, ref, block);
      return;
    }
  }
  if (!hasChannel)
    progress.notes.push(
      `${ref} has no room in ${name} ${rule("LW-517").params.channel} mm clear of the other blocks' parts (LW-517); placed closer.`,
    );
  progress.put(ref, spot);
}

/** A key part's place in the region, or in its own side of that where it would else stand across a barrier. */
function spotOnSide(progress: Progress, ref: string, find: (box: Box) => KeySpot): KeySpot {
  const whole = find(progress.box);
  const side = progress.isolation?.roomFor(ref, progress.box);
  const isAcross = side && whole.spot && !holds(side, boxOfPart(withPart(progress.board, ref, whole.spot), ref)!);
  const own = isAcross ? find(side) : whole;
  return own.spot ? own : whole;
}

interface KeySpot {
  spot: PartSpot | null;
  hasChannel: boolean;
}

/** By how much an antenna's feed then outweighs all other lines of its chip. */
const FEED_FIRST = 10;

/**
 * A key part's place where its antenna's feed runs straight, if the region has one: many other lines together may turn
 * the chip away from there.
 */
function spotInLine(
  progress: Progress,
  ref: string,
  pulls: readonly Pull[],
  own: readonly string[],
  row: LineRow | null,
  box: Box,
): KeySpot {
  const found = spotForKey(progress, ref, pulls, own, row, box);
  const feed = feedAmong(pulls, row);
  if (!found.spot || !feed || asideOf(progress, feed, ref, found.spot) <= FEED) return found;
  const feedFirst = pulls.map((pull) => (pull === feed ? { ...pull, w: FEED_FIRST * pull.w } : pull));
  const other = spotForKey(progress, ref, feedFirst, own, row, box);
  const isAsFree = other.hasChannel || !found.hasChannel;
  return other.spot && isAsFree && isInLine(progress, feed, ref, other.spot) ? other : found;
}

function feedAmong(pulls: readonly Pull[], row: LineRow | null): Pull | undefined {
  const straight = pulls.filter((pull) => pull.straight);
  return row || straight.length === 1 ? straight.at(-1) : undefined;
}

/**
 * A key part's place among those that have theirs, clear of other blocks' parts where there is room for a channel.
 */
function spotForKey(
  progress: Progress,
  ref: string,
  pulls: readonly Pull[],
  own: readonly string[],
  row: LineRow | null,
  box: Box,
): KeySpot {
  const board = progress.withPlanned();
  const ignore = new Set(progress.waiting());
  const channel = { gap: rule("LW-517").params.channel, own: new Set(own) };
  const feed = feedAmong(pulls, row);
  const rooms = roomBeside(progress, ref);
  const spotWith = (wish: Pick<SpotOptions, "channel" | "offCopper">) => {
    const alone = { ignore, ...wish };
    const more = { ...alone, row: row?.box };
    const tight = (row && spotFor(board, ref, box, pulls, more)) ?? spotFor(board, ref, box, pulls, alone);
    // Its lines turn it as they would without its small parts, unless there is less room for those then. An
    // antenna's feed turns it even so.
    if (!tight) return null;
    // Where it can't run straight anyway, the small parts count.
    const aside = feed ? asideOf(progress, feed, ref, tight) : 0;
    const isAside = (spot: PartSpot) =>
      feed !== undefined && aside <= FEED && asideOf(progress, feed, ref, spot) > aside + NEARER;
    const isAway = (spot: PartSpot) =>
      row !== null && leftFrom(progress, row, ref, spot) > leftFrom(progress, row, ref, tight) + FEED;
    // Its small parts find their places, while each mm of the lines from its shunt costs accuracy.
    const isOff = (spot: PartSpot) => offShunts(progress, ref, spot) > offShunts(progress, ref, tight) + OFF_SHUNT;
    const unlessAway = (spot: PartSpot | null) =>
      spot && (isAside(spot) || isAway(spot) || isOff(spot)) ? null : spot;
    const spotIn = (rooms: readonly Box[], rotation?: number) =>
      rooms.reduce<PartSpot | null>(
        (spot, company) => spot ?? unlessAway(spotFor(board, ref, box, pulls, { ...more, company, rotation })),
        null,
      );
    // A pair that would have to go round its chip costs more than small parts that find their places farther off.
    const isTurned = hasPair(progress, pulls, ref);
    const roomy = rooms.reduce<PartSpot | null>(
      (spot, each) => spot ?? spotIn(each, tight.rotation) ?? (isTurned ? null : spotIn(each)),
      null,
    );
    return roomy ?? tight;
  };
  const { offCopper } = progress;
  const wishes = yielding(offCopper).flatMap((off) => [{ offCopper: off, channel }, { offCopper: off }]);
  for (const wish of wishes) {
    const spot = spotWith(wish);
    if (spot) return { spot, hasChannel: "channel" in wish };
  }
  return { spot: null, hasChannel: false };
}

/** How far a chip at a place would be from the shunts that it measures and that have theirs, in mm. */
function offShunts(progress: Progress, chip: string, { at }: PartSpot): number {
  const ends = measuredAt(progress, chip).values();
  return Math.max(0, ...[...ends].map((end) => distance(at, end)));
}

function searchForKey(progress: Progress, ref: string, pulls: readonly Pull[], own: string[]): void {
  // What its lines lead to elsewhere says where a chip goes, and a socket hangs on the chip.
  const isHanging = pulls.length === 0 || partIs(progress.shared.t, ref, isConnector);
  const lines = isHanging ? linesHere(progress, ref) : [];
  const others = pulls.filter(({ pin }) => !lines.some((line) => line.pin === pin));
  progress.add({
    ...{ op: "place_in", ref, pulls: [...others, ...lines], channel: { gap: rule("LW-517").params.channel, own } },
    ...(lines.length > 0 && { offLines: true }),
  });
}

/**
 * The key part with room for its small parts: on all sides, else only where they must be close to their pins; first
 * with a second row of them there, then without.
 */
export function roomBeside(progress: Progress, ref: string): Box[][] {
  const { t, roles, decoupling } = progress.shared;
  const part = progress.footprints.get(ref)!;
  const taken = boxTaken(progress.board, part);
  if (!taken) return [];
  const served = [
    ...decoupling.flatMap(({ pin, caps }) => (caps.length > 0 ? pin : [])),
    // A charger's output has no other capacitor than its large one.
    ...roles.flatMap(({ role, anchor }) => (role === "bulk" && anchor ? anchor : [])),
  ];
  const isServed = ({ pin }: NetPin) => served.some((each) => each.ref === ref && each.pin === pin);
  const large = largeBeside(progress.board, t, ref, (each) => progress.waits(each));
  const { crystal, balun, coil } = large;
  const isAtLarge = ({ pin }: NetPin) => [crystal, balun].some(({ pins }) => pins.includes(pin));
  const sidesOf = (isClose: (pin: NetPin) => boolean) =>
    sidesWith(
      part,
      pinsOfPart(t, ref).flatMap((pin) => (isClose(pin) ? pin.pin : [])),
    );
  const withMargins = (margin: (side: EdgeSide) => number): Box => {
    const { x1, y1, x2, y2 } = taken;
    return { x1: x1 - margin("left"), y1: y1 - margin("top"), x2: x2 + margin("right"), y2: y2 + margin("bottom") };
  };
  const withRoom = (sides: readonly EdgeSide[], everywhere: number, there: number): Box =>
    withMargins((side) => (sides.includes(side) ? Math.max(there, depthOn(Object.values(large), side)) : everywhere));
  const deep = BESIDE + BEHIND;
  // Another IC needs what is left in one piece, but an antenna's feed begins with its match.
  if (progress.members.some(({ anchor }) => anchor !== null && anchor !== ref && isIc(anchor))) {
    const fed = sidesOf((pin) => progress.isFeed(pin.net));
    return fed.length > 0 ? [[withRoom(fed, 0, deep)], [withRoom(fed, 0, BESIDE)]] : [];
  }
  const sides = sidesOf((pin) => isServed(pin) || isAtLarge(pin) || progress.isFeed(pin.net));
  const asked = depthsAsked(progress, ref);
  // Pins at a fine pitch need room for their lines on all sides.
  const uneven =
    !isFine(part) && EDGE_SIDES.some((side) => asked(side) > deep)
      ? [[withMargins((side) => Math.max(asked(side), sides.includes(side) ? BESIDE : 0))]]
      : [];
  const rooms = [deep, BESIDE].map((there) => [withRoom(sides, BESIDE, there), withRoom(sides, 0, there)]);
  // A crystal's lines, a radio's through its balun and a converter's have no other way, while small parts find theirs.
  const last = [[coil, crystal, balun], [crystal, balun], [balun]].filter(([first]) => first!.sides.length > 0);
  return [...uneven, ...rooms, ...last.map((kept) => [withMargins((side) => depthOn(kept, side))])];
}

/** How deep the parts of a chip's block need the board beside each of its sides, by those that belong at a pin there. */
function depthsAsked(progress: Progress, chip: string): (side: EdgeSide) => number {
  const { t, roles } = progress.shared;
  const part = progress.footprints.get(chip)!;
  const [width, height] = sizeOf(boxTaken(progress.board, part)!);
  const areas = new Map<EdgeSide, number>();
  for (const ref of progress.toPlace) {
    const own = progress.footprints.get(ref)!;
    const box = ref === chip || own.pads.length > FEW_PADS ? null : boxTaken(progress.board, own);
    const anchor = roles.find((each) => each.ref === ref)?.anchor ?? drivingPin(t, ref);
    const pad = anchor?.ref === chip && part.pads.find(({ number }) => number === anchor.pin);
    if (!box || !pad) continue;
    const side = sideOfPad(part, pad);
    areas.set(side, (areas.get(side) ?? 0) + areaOf(grow(box, APART / 2)));
  }
  const along = (side: EdgeSide) => (OUTWARDS[side][0] === 0 ? width : height);
  return (side) => Math.min((LOOSE * (areas.get(side) ?? 0)) / along(side), DEEPEST);
}
