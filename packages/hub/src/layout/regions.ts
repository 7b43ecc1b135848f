// Which parts each region of the plan holds: those of its blocks, but for parts that the plan puts elsewhere by name,
// be it as anchors or as members of a group. A part is in one region.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { type Box, centreOf, commonBox, grow } from "@gavrovesk/protocol/box";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import type { BoardBlock } from "./blocks.js";
import { partsOf, yardsOf } from "./checks/survey.js";
import { fromBox, rectGap } from "./floorplan/boxes.js";
import type { LayoutRecord } from "./model.js";
import { besideRegion } from "./place/trial.js";
import { type NetTopology, pinsOfPart } from "./roles/topology.js";
import { rule } from "./rules.js";
import { boxTaken, holds, padBox } from "./slots.js";

/** A net with more pins than this is everywhere: it says little of where a part belongs. */
export const WIDE = 6;

type Blocks = readonly Pick<BoardBlock, "id" | "refs" | "anchor">[];

interface Placement {
  board: BoardFile;
  t: NetTopology;
  /** The parts that stay where they are. */
  pinned: ReadonlySet<string>;
}

/** Whether a part on the board stands outside a region, or reaches out of it into what lies beside. */
export function isOutside(board: BoardFile, ref: string, region: Box): boolean {
  const part = partsOf(board).get(ref);
  const yard = yardsOf(board).get(ref);
  const at = yard ? centreOf(yard) : part?.at;
  if (!part || !at) return false;
  // Farther out than its channel, a large part takes the next region's room. What an antenna keeps free is nobody's.
  const { channel } = rule("LW-517").params;
  const body = yard && commonBox(yard, grow(padBox(part), channel));
  return !boxHolds(grow(region, rule("LW-516").params.slack), at) || (!!body && !holds(grow(region, channel), body));
}

/** The ids of the parts' regions, by reference; with a placement, those of the parts that no region names, too. */
export function regionsOfParts(
  { regions, groups, anchors }: Pick<LayoutRecord, "regions" | "groups" | "anchors">,
  blocks: Blocks,
  placement?: Placement,
): Map<string, string> {
  const regionOf = new Map<string, string>();
  const put = (refs: readonly string[], region: string) => {
    for (const ref of refs) regionOf.set(ref, region);
  };
  for (const { id, blocks: own } of regions.toReversed())
    for (const block of blocks) if (own.includes(block.id)) put(block.refs, id);
  // A bus or an interface names every part that it reaches.
  for (const { id, groups: own } of regions.toReversed())
    for (const group of groups) if (group.kind === "function" && own.includes(group.id)) put(group.refs, id);
  for (const { ref, region } of anchors) if (regions.some(({ id }) => id === region)) put([ref], region!);
  if (placement) for (const [ref, region] of strays(regions, blocks, placement, regionOf)) put([ref], region);
  return regionOf;
}

/** The blocks for which the rules want a region each, where a board has several. */
export const largeBlocks = <Block extends Pick<BoardBlock, "refs">>(blocks: readonly Block[]): Block[] =>
  blocks.filter(({ refs }) => refs.length >= rule("LW-407").params.parts);

/** With this share of its parts on the board a block counts as placed, and needs no region. */
const PLACED = 0.8;

export const isPlaced = ({ refs }: Pick<BoardBlock, "refs">, isOnBoard: (ref: string) => boolean): boolean =>
  refs.filter(isOnBoard).length >= PLACED * refs.length;

/**
 * The parts of a connector that has its place, and whose block no region names: each goes to the region of the parts
 * that it is joined to, unless it stands elsewhere on the board. One that found no room there stands beside it. Those
 * of a block for which the rules want a region wait for that.
 */
function strays(
  regions: LayoutRecord["regions"],
  blocks: Blocks,
  { board, t, pinned }: Placement,
  regionOf: ReadonlyMap<string, string>,
): [ref: string, region: string][] {
  const outline = boardOutline(board).box;
  if (!outline) return [];
  const served = blocks.filter(({ anchor }) => anchor !== null && pinned.has(anchor) && !regionOf.has(anchor));
  const isOnBoard = (ref: string) => {
    const part = partsOf(board).get(ref);
    return part !== undefined && boxHolds(outline, part.at);
  };
  const large = largeBlocks(blocks);
  const isHeld = (at: Point) => regions.some(({ box }) => boxHolds(fromBox(box), at));
  const homeOf = (refs: readonly string[]) => {
    const nets = refs.flatMap((ref) =>
      pinsOfPart(t, ref).flatMap(({ net }) => (t.isGround(net) || t.on(net).length > WIDE ? [] : net)),
    );
    const joined = nets.flatMap(t.on).flatMap((pin) => regionOf.get(pin.ref) ?? []);
    return greatest(unique(joined), (id) => joined.filter((each) => each === id).length);
  };
  return served.flatMap((block) => {
    const { refs, anchor } = block;
    const waits = large.length > 1 && large.includes(block) && !isPlaced(block, isOnBoard);
    return refs.flatMap((ref): [string, string][] => {
      const part = partsOf(board).get(ref);
      if (!part || pinned.has(ref) || regionOf.has(ref)) return [];
      const { at } = part;
      // One that is joined only to its block's others goes along with them.
      const home = homeOf([ref]) ?? homeOf(refs);
      const region = regions.find(({ id }) => id === home);
      if (!region) return [];
      const box = fromBox(region.box);
      const isLeft = () => !isHeld(at) && foundNoRoom(board, part, partsOf(board).get(anchor!), box);
      const belongs = boxHolds(outline, at) ? boxHolds(box, at) || isLeft() : !waits;
      return belongs ? [[ref, region.id]] : [];
    });
  });
}

/** Whether a part lies where one goes that found no room in a region, and not at its connector. */
function foundNoRoom(
  board: BoardFile,
  part: FootprintInfo,
  connector: FootprintInfo | undefined,
  region: Box,
): boolean {
  const [own, served] = [part, connector].map((each) => each && boxTaken(board, each));
  const gapTo = (box: Box) => rectGap(boxOf([part.at]), box);
  return Boolean(own && boxHolds(besideRegion(own, region), part.at) && !(served && gapTo(served) <= gapTo(region)));
}
