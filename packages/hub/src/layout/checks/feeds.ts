// The lines of radios to their antennas, which run straight where the chip stands in front of its antenna's feed: what
// the floorplan leaves room for, and what tells of a chip that stands aside of it (LW-401).

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import type { Advice } from "@gavrovesk/protocol/advice";
import { type Box, boxCorners, boxesMeet, centreOf, grow } from "@gavrovesk/protocol/box";
import { dot, offset, type Point } from "@gavrovesk/protocol/point";
import { allOf, firstFew } from "@gavrovesk/protocol/text";
import { isRfPart, isRfPin } from "../classify/names.js";
import { lacksFor } from "../floorplan/arrange.js";
import {
  type EdgeSide,
  FLANKS,
  fromBox,
  insetsOf,
  nearestSide,
  OUTWARDS,
  opposite,
  sizeOf,
} from "../floorplan/boxes.js";
import type { ChipLines, Feed } from "../floorplan/sections.js";
import { type LayoutRegion, regionName } from "../model.js";
import { BEHIND, BESIDE } from "../place/laying.js";
import { lineRow } from "../place/line.js";
import { matchParts } from "../roles/match.js";
import { isChip } from "../roles/parts.js";
import { linesOf, type NetPin, type NetTopology, netsOf, partIs, pinsOfPart } from "../roles/topology.js";
import { rule } from "../rules.js";
import { boxTaken, padBox, sideOfPad } from "../slots.js";
import { type PlacementFacts, stands } from "./placed.js";
import { copperByNet, outlineOf, partsOf } from "./survey.js";
import type { Verdicts } from "./verdicts.js";
import { tenths } from "./words.js";

/** How far aside of its antenna's feed a line may end, in mm, before what stands there is in its way. */
const ASIDE = 2;
/** How much farther back a chip may come to stand, in mm: parts of its match that lead to ground stand in its line, too. */
const FARTHER = 4;
/** A region that lacks no more, in mm, is wide enough. */
const ROUNDING = 0.05;

interface RadioFeed extends Feed {
  chip: string;
  pin: string;
  /** The antenna's net. */
  net: string;
  /** The side of the chip that the line leaves by, as it lies now, and where its match ends in front of that. */
  side: EdgeSide;
  end: Point;
}

/** What becomes of parts when their blocks are placed anew. */
export interface PlacedAnew {
  /** The plan's region that a part belongs to. */
  regionOf(ref: string): LayoutRegion | undefined;
  /** Those that stay in any case, and those that stay unless they are named. */
  pinned: ReadonlySet<string>;
  left: ReadonlySet<string>;
}

/** To the antennas and sockets on the board. */
export function radioFeeds(board: BoardFile, t: NetTopology): RadioFeed[] {
  return [...t.pinsOf.keys()]
    .filter((ref) => partIs(t, ref, isChip))
    .flatMap((chip): RadioFeed[] => {
      const part = partsOf(board).get(chip);
      const own = part && boxTaken(board, part);
      const line = own && (matchedLine(board, t, chip) ?? directLine(t, part));
      const to = line && t.on(line.net).find(({ ref }) => ref !== chip && !line.match.has(ref));
      const at = to && padNamed(partsOf(board).get(to.ref), to.pin)?.at;
      if (!at) return [];
      const { pin, net, end, boxes } = line;
      const side = sideOfPad(part, padNamed(part, pin)!);
      const length = sizeOf(boxOf([own, ...boxes].flatMap(boxCorners)))[OUTWARDS[side][0] === 0 ? 1 : 0];
      const insets = insetsOf(boxOf([end]), own);
      const [left, right] = FLANKS[side];
      const reach = [insets[left] + BESIDE + BEHIND, insets[right] + BESIDE + BEHIND] as const;
      const lines = linesBehind(t, part, { pin, side, end });
      return [{ chip, pin, net, side, end, to: to.ref, at, length, reach, lines }];
    });
}

function linesBehind(
  t: NetTopology,
  chip: FootprintInfo,
  { pin, side, end }: Pick<RadioFeed, "pin" | "side" | "end">,
): ChipLines {
  const right = OUTWARDS[FLANKS[side][1]];
  const seen = (at: Point): Point => [dot(offset(end, at), right), -dot(offset(end, at), OUTWARDS[side])];
  const own = new Set(linesOf(t, chip.reference));
  return {
    from: seen(padNamed(chip, pin)!.at),
    middle: seen(centreOf(padBox(chip))),
    pins: chip.pads.flatMap(({ net, at }) =>
      net && own.has(net)
        ? { at: seen(at), to: t.on(net).flatMap(({ ref }) => (ref === chip.reference ? [] : ref)) }
        : [],
    ),
  };
}

/** A chip's line up to where it leaves for the antenna. */
interface ChipsEnd extends Pick<RadioFeed, "pin" | "net" | "end"> {
  match: { has(ref: string): boolean };
  boxes: Box[];
}

function matchedLine(board: BoardFile, t: NetTopology, chip: string): ChipsEnd | null {
  const row = lineRow(board, t, chip, () => true, { short: true });
  return row && { pin: row.pins[0]!, net: row.end.net, end: row.end.at, match: row.parts, boxes: [row.box] };
}

/** A module has its match inside: its pin leads to the antenna or the socket directly. */
function directLine(t: NetTopology, module: FootprintInfo): ChipsEnd | null {
  const isFeed = ({ node, net }: NetPin) => isRfPin(node) && t.on(net).some(({ ref }) => isRfPart(t.parts.get(ref)));
  const [feed, ...others] = pinsOfPart(t, module.reference).filter(isFeed);
  const end = padNamed(module, feed?.pin)?.at;
  return feed && end && others.length === 0 ? { pin: feed.pin, net: feed.net, end, match: new Set(), boxes: [] } : null;
}

const padNamed = (part: FootprintInfo | undefined, pin: string | undefined) =>
  part?.pads.find(({ number }) => number === pin);

/** The radios that stand aside of their antennas' feeds, with other parts between, while no track leads there. */
export function radiosAside(
  out: Verdicts,
  board: BoardFile,
  { t }: Pick<PlacementFacts, "t">,
  { regionOf, pinned, left }: PlacedAnew,
) {
  const { box: outline } = outlineOf(board);
  for (const feed of outline ? radioFeeds(board, t) : []) {
    const { chip, pin, net, side, end, to, at } = feed;
    if (![chip, to].every((ref) => stands(board, ref)) || copperByNet(board).has(net)) continue;
    const [x, y] = OUTWARDS[side];
    const aside = Math.abs((at[0] - end[0]) * y - (at[1] - end[1]) * x);
    const between = aside > ASIDE ? partsIn(board, t, boxOf([end, at]), [chip, to]) : [];
    if (between.length === 0) continue;
    const text = `${chip}’s radio pin ${pin} is ${tenths(aside)} aside of ${to}’s feed, with ${firstFew(between, 4, ", ")} between, so that its line can’t run straight.`;
    const usable = grow(outline!, -rule("LW-502").params.min);
    const region = regionOf(chip);
    const isOwn = (ref: string) => regionOf(ref) === region && !pinned.has(ref);
    // The region's own parts are placed anew together with the chip.
    const othersIn = (room: Box) => partsIn(board, t, room, [chip, to]).filter((ref) => !isOwn(ref));
    const isTaken = othersIn(roomBefore(feed, usable)).length > 0;
    const others = isTaken ? othersIn(roomBefore({ ...feed, length: feed.length + FARTHER }, usable)) : [];
    const named = partsIn(board, t, roomBefore(feed, usable, feed.reach), [chip, to]).filter(
      (ref) => isOwn(ref) && left.has(ref),
    );
    const advice = toStandBefore(feed, usable, region, others, [chip, ...named]);
    out.hit("LW-401", chip, `${text} ${advice.text}`, { about: "aside", at: end, call: advice.call });
  }
}

/** How far a chip reaches to its line's left and right without its small parts. */
const bareReach = ({ reach }: RadioFeed) => reach.map((mm) => mm - BESIDE - BEHIND) as [number, number];

/** What a chip takes up with its match in front of its antenna's feed, but for its small parts unless `reach` says so. */
function roomBefore(feed: RadioFeed, usable: Box, reach: Feed["reach"] = bareReach(feed)): Box {
  const { at, length } = feed;
  const side = nearestSide(boxOf([at]), usable);
  const [x, y] = OUTWARDS[side];
  const [left, right] = FLANKS[side].map((flank, i): Point => {
    const aside = reach[i]!;
    return [at[0] + aside * OUTWARDS[flank][0], at[1] + aside * OUTWARDS[flank][1]];
  }) as [Point, Point];
  return boxOf([left, [right[0] - x * length, right[1] - y * length]]);
}

/**
 * What has a chip stand in front of its antenna's feed; `others` stand there. Its block is placed anew with these parts
 * `named`.
 */
function toStandBefore(
  feed: RadioFeed,
  usable: Box,
  region: LayoutRegion | undefined,
  others: readonly string[],
  named: readonly string[],
): Advice {
  const { chip, to, at } = feed;
  if (lacksFor(usable, { ...feed, length: 0, reach: bareReach(feed) }).length > 0)
    return { text: `The board has no room for ${chip} in front of it: move ${to} along its edge.` };
  const place = `Place ${chip} with that pin in front of it`;
  if (others.length > 0)
    return { text: `${place}, for which ${firstFew(others, 4, ", ")} must make room, or move ${to} along its edge.` };
  if (!region) return { text: `${place}.` };
  const box = fromBox(region.box);
  const spare = insetsOf(box, usable);
  const away = opposite(nearestSide(boxOf([at]), box));
  // Behind the chip stand small parts, too.
  const wider = lacksFor(box, { ...feed, length: feed.length + BESIDE + BEHIND }).flatMap(({ side, mm }) => {
    const more = Math.min(mm, spare[side ?? away]);
    return more > ROUNDING ? `${tenths(more)} farther to the ${side ?? away}` : [];
  });
  const again = `pcb_edit place_block {region: "${region.id}", also: ${JSON.stringify(named)}}`;
  if (wider.length === 0) return { text: `${place}.`, call: again };
  return {
    text: `${place}; its region ${regionName(region)} has room for that if it reaches ${allOf(wider)}.`,
    call: `layout_edit region {id: "${region.id}", box, reason}, then ${again}`,
  };
}

/** The parts with pads in a box, but for those of a radio's line. */
function partsIn(board: BoardFile, t: NetTopology, box: Box, ends: readonly string[]): string[] {
  const { side } = partsOf(board).get(ends[0]!)!;
  const match = matchParts(t);
  return [...partsOf(board)].flatMap(([ref, part]) => {
    const isOther = !ends.includes(ref) && !match.has(ref) && part.side === side && netsOf(t, ref).length > 0;
    return isOther && part.pads.length > 0 && boxesMeet(padBox(part), box) ? ref : [];
  });
}
