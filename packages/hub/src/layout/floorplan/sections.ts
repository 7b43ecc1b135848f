// The units of a floorplan. A section is a block together with the small blocks that share its region.

import { areaOf, type Box, grow } from "@gavrovesk/protocol/box";
import { groupBy, sortedNames, sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { type BoardBlock, FILL } from "../blocks/block.js";
import type { BlockLink, BoardModel } from "../blocks.js";
import type { BoardSide } from "../model.js";
import { type Edge, sizeOf } from "./boxes.js";
import { type SidedPart, sideOf, sidesTaken, yardOf } from "./sides.js";

export interface FloorInput {
  model: BoardModel;
  outline: Box | null;
  /** The outline with its cut-outs, its gaps closed (`joinLooseEnds`). */
  chords: readonly Edge[];
  keepouts: readonly Box[];
  /** Round the pads at a dangerous voltage, for the blocks of which none of these parts is still to be placed. */
  live?: { parts: ReadonlySet<string>; areas: readonly Box[] };
  /**
   * The board's footprints; `taken` is what a part without a courtyard takes up when it is placed, and `pads` where an
   * IC has its pads that stays.
   */
  parts: ReadonlyMap<string, SidedPart & { taken?: Box; onBoard: boolean; pads?: Box }>;
  /** The edge items that are fixed or have a side. */
  pinned: ReadonlySet<string>;
  edgeParts?: ReadonlySet<string>;
  /** The pad of a pinned part that each of some parts must be near. */
  served?: ReadonlyMap<string, ServedPad>;
  /** By their chips. */
  feeds?: ReadonlyMap<string, Feed>;
  /** How long chips are at most with the large parts that belong right beside them, in mm. */
  withLarge?: ReadonlyMap<string, number>;
  /** The regions that the plan has, which stay as they are. */
  recorded?: readonly RecordedRegion[];
  /** Ids that a region may not have. */
  taken?: ReadonlySet<string>;
  /** How far regions keep from the outline, in mm. */
  edge?: number;
}

/**
 * The line of a radio's chip to its antenna or socket, which runs straight where the region lets the
 * chip stand in front of that.
 */
export interface Feed {
  to: string;
  /** The pad there. */
  at: Point;
  /** How long the chip is together with the match in front of it, in mm. */
  length: number;
  /**
   * How far the chip reaches to the line's left and right, as one looks towards the antenna,
   * with its small parts, in mm.
   */
  reach: readonly [left: number, right: number];
  lines?: ChipLines;
}

/**
 * Where a chip's pins are from the end of its match, as one looks towards the antenna, in mm: to the right, and back.
 */
export interface ChipLines {
  /** The feed's. */
  from: Point;
  middle: Point;
  /** Those of its lines but for supplies, with the parts that these lead to. */
  pins: readonly { at: Point; to: readonly string[] }[];
}

export interface RecordedRegion {
  id: string;
  blocks: readonly string[];
  box: Box;
}

export interface ServedPad {
  /** Whose it is. */
  ref: string;
  at: Point;
}

export type Sides = [long: number, short: number];

export interface Section extends Pick<BoardBlock, "id" | "name" | "kind" | "copies"> {
  /** Whether it is called after a part, which may be replaced. */
  isPart: boolean;
  /** Its place in the order of the blocks. */
  index: number;
  blocks: string[];
  refs: string[];
  /** The sides of the board that it takes up: regions on opposite ones may lie over one another. */
  sides: readonly BoardSide[];
  /** The room for its parts that are not on the board, on the side that needs more, in mm². */
  need: number;
  /** So much that they can be placed in any order. */
  comfort: number;
  /** The sides that its region must have at least, for each of those parts to fit into it. */
  least: Sides;
  /** Those with which a chip fits into it together with the large parts beside it, whichever way its lines turn it. */
  roomy: Sides;
  /** What its parts on the board take up, by reference. */
  yards: Map<string, Box>;
  pinned: string[];
  /** Its key part, if that is on the board. */
  key: string | null;
  /** The pads of those that its other parts belong to, if all of these do. */
  served: ServedPad[];
  /** Whether enough of it is on the board to leave it where it is. */
  stands: boolean;
  /** The region that the plan has for it. */
  recorded: RecordedRegion | undefined;
  /** By the other section's index: how strongly it is drawn to it, and how far it must keep from it in mm. */
  weight: number[];
  apart: number[];
  /** The part of that weight which wants a straight way. */
  direct: number[];
  /** What their blocks' links weigh by themselves. */
  linked: number[];
  /** Where one of the two measures the air, how much the other heats the board. */
  heat: number[];
  /** Whether it is the one that measures the air. */
  isAiry: boolean;
  /** What gets warm for it by heat that isn't known. */
  guessed: string[];
}

/** A block of so many parts or fewer shares a region. */
const SMALL = 3;
/** The room for a part without a courtyard, in mm². */
const PART_AREA = 20;
/** Parts are placed on a grid of this many mm, which a region's corner need not lie on. */
const GRID_PLAY = 0.25;
/** What a power link counts beside a signal link. */
const POWER = 0.5;
/** What a link to a block that measures the air counts: its few slow lines may be long. */
const AIRY = 0.1;
const STANDING = 0.8;
/**
 * What a part has on each side of it where there is room, in mm. Small parts take most of theirs
 * for the copper between them.
 */
const COMFORT = 1.4;
const BORDER = 0.75;
const PLAY = 1.25;

const comfortOf = (box: Box | null | undefined) => (box ? PLAY * areaOf(grow(box, BORDER)) : PART_AREA);

export function sectionsOf(input: FloorInput): Section[] {
  const { model, parts, pinned } = input;
  const regionOf = recordedRegions(input);
  const hostOf = mergeSmall(input, regionOf);
  const hosts = model.blocks.filter(({ id }) => hostOf(id) === id);
  const sections = hosts.map((host, index): Section => {
    const members = [host, ...model.blocks.filter(({ id }) => id !== host.id && hostOf(id) === host.id)];
    const refs = sortedNames(members.flatMap((block) => block.refs));
    const yards = new Map(refs.filter((ref) => parts.get(ref)?.onBoard).map((ref) => [ref, yardOf(parts.get(ref)!)]));
    const served = refs.flatMap((ref) => (yards.has(ref) ? [] : (input.served?.get(ref) ?? [])));
    const waiting = refs.filter((ref) => !yards.has(ref));
    const courtyardsOf = (refs: readonly string[]) => refs.map((ref) => parts.get(ref)?.box ?? parts.get(ref)?.taken);
    const lengths = courtyardsOf(waiting).flatMap((box) => (box ? [sizeOf(box).sort((a, b) => b - a)] : []));
    const withLarge = waiting.flatMap((ref) => input.withLarge?.get(ref) ?? []);
    const cool = model.cool.filter((each) => members.some(({ id }) => id === each.id));
    const guessed = new Set(cool.flatMap((each) => each.guessed ?? []));
    const rooms = [...groupBy(waiting, (ref) => sideOf(parts.get(ref) ?? {})).values()].map((refs) => {
      const courtyards = courtyardsOf(refs);
      const need = sum(courtyards.map((box) => (box ? areaOf(box) * FILL : PART_AREA)));
      const comfort = courtyards.length > 1 ? Math.max(COMFORT * need, sum(courtyards.map(comfortOf))) : need;
      return { need, comfort };
    });
    const most = (side: 0 | 1) => Math.max(0, ...lengths.map((each) => each[side]! + GRID_PLAY));
    const least: Sides = [most(0), most(1)];
    const movable = refs.filter((ref) => !pinned.has(ref));
    return {
      id: host.id,
      name: host.name,
      kind: host.kind,
      copies: host.copies,
      isPart: host.sheet === null && host.fn === null,
      index,
      blocks: members.map(({ id }) => id),
      refs,
      sides: sidesTaken(movable, parts),
      need: Math.max(0, ...rooms.map(({ need }) => need)),
      comfort: Math.max(0, ...rooms.map(({ comfort }) => comfort)),
      least,
      roomy: [Math.max(...least, ...withLarge), Math.max(least[1], ...withLarge)],
      yards,
      pinned: [...yards.keys()].filter((ref) => pinned.has(ref)),
      key: host.anchor !== null && yards.has(host.anchor) ? host.anchor : null,
      served: served.length === refs.length - yards.size ? served : [],
      stands: yards.size > 0 && yards.size / refs.length >= STANDING,
      recorded: regionOf(host.id),
      weight: hosts.map(() => 0),
      direct: hosts.map(() => 0),
      linked: hosts.map(() => 0),
      apart: hosts.map(() => 0),
      heat: hosts.map(() => 0),
      isAiry: cool.length > 0,
      guessed: model.blocks.flatMap((warm) => (guessed.has(warm.id) ? warm.name : [])),
    };
  });

  const sectionOf = new Map(sections.flatMap((section) => section.blocks.map((id) => [id, section] as const)));
  const bothWays = ({ a, b }: { a: string; b: string }): [Section, Section][] => {
    const [one, other] = [sectionOf.get(a)!, sectionOf.get(b)!];
    return one === other
      ? []
      : [
          [one, other],
          [other, one],
        ];
  };
  for (const link of model.links)
    for (const [from, to] of bothWays(link)) {
      const share = (link.kind === "power" ? POWER : 1) * (from.isAiry || to.isAiry ? AIRY : 1);
      from.weight[to.index]! += share * link.weight;
      from.linked[to.index]! += link.weight;
      from.direct[to.index]! += share * (link.direct ?? 0);
    }
  for (const entry of model.apart)
    for (const [from, to] of bothWays(entry)) from.apart[to.index] = Math.max(from.apart[to.index]!, entry.mm);
  for (const { id, from } of model.cool)
    for (const [warm, heat] of from)
      for (const [one, other] of bothWays({ a: id, b: warm }))
        one.heat[other.index] = Math.max(one.heat[other.index]!, heat);
  return sections;
}

type RegionOf = (block: string) => RecordedRegion | undefined;

/** The plan's region of a block. Copies of a sheet get theirs together, so some alone have none. */
function recordedRegions({ model: { blocks }, recorded = [] }: FloorInput): RegionOf {
  const regionOf: RegionOf = (id) => recorded.find((region) => region.blocks.includes(id));
  const lacking = new Set(blocks.flatMap(({ id, copies }) => (copies !== null && !regionOf(id) ? copies : [])));
  const alone = new Set(blocks.flatMap(({ id, copies }) => (copies !== null && lacking.has(copies) ? id : [])));
  return (id) => (alone.has(id) ? undefined : regionOf(id));
}

/** Tells for each block the one whose region it shares, which may be itself. */
function mergeSmall({ model, parts, pinned, edgeParts }: FloorInput, regionOf: RegionOf): (id: string) => string {
  const merged = new Map<string, string>();
  const hostOf = (id: string): string => (merged.has(id) ? hostOf(merged.get(id)!) : id);
  for (const { id } of model.blocks) {
    const region = regionOf(id);
    const first = region && model.blocks.find((other) => regionOf(other.id) === region)!.id;
    if (first !== undefined && first !== id) merged.set(id, first);
  }
  // What measures the air stands by itself, away from what it is joined to.
  const isAiry = (id: string) => model.cool.some((each) => each.id === id);
  const single = model.blocks.filter(({ id, copies }) => copies === null && !regionOf(id) && !isAiry(id));
  const isHeld = (ref: string) => edgeParts?.has(ref) || (pinned.has(ref) && parts.get(ref)?.onBoard);
  const small = single.filter(({ refs }) => refs.length <= SMALL && !refs.some(isHeld));
  const sharing = (id: string) => model.blocks.filter((each) => hostOf(each.id) === hostOf(id));
  for (const { id } of small.sort((a, b) => a.refs.length - b.refs.length)) {
    const own = sharing(id);
    const links = model.links.filter(({ a, b }) => a === id || b === id);
    const weight = (other: string, kind: BlockLink["kind"]) =>
      sum(
        links.filter((link) => link.kind === kind && (link.a === other || link.b === other)).map((link) => link.weight),
      );
    const [best] = single
      .filter((other) => hostOf(other.id) !== id)
      .filter((other) => !sharing(other.id).some((each) => own.some((block) => disturb(block, each, model))))
      .map((other) => ({ id: other.id, signal: weight(other.id, "signal"), power: weight(other.id, "power") }))
      .filter(({ signal, power }) => signal > 0 || power > 0)
      .sort((a, b) => b.signal - a.signal || b.power - a.power);
    if (best) merged.set(id, best.id);
  }
  return hostOf;
}

/** Whether two blocks must keep apart, or one carries much past a radio in the other to a third. */
function disturb(one: BoardBlock, other: BoardBlock, { links, apart }: BoardModel): boolean {
  const isPair = ({ a, b }: { a: string; b: string }) =>
    (a === one.id && b === other.id) || (b === one.id && a === other.id);
  const leadsPast = ({ id, kind }: BoardBlock, radio: BoardBlock) =>
    radio.kind === "rf" &&
    kind !== "rf" &&
    links.some((link) => (link.direct ?? 0) > 0 && (link.a === id || link.b === id) && !isPair(link));
  return apart.some(isPair) || leadsPast(one, other) || leadsPast(other, one);
}
