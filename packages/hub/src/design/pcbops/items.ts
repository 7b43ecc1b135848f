// Turns operations on parts, areas and the outline into changes of the board's items: where exactly a part goes,
// whether it may move while copper still touches its pads, which library footprint a mounting hole is.

import { type BoardFile, type FootprintInfo, norm180, shapeDistance, toIU } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { boardOutline, boxOf, ruleAreas } from "@gavrovesk/kicad/geometry";
import { type BoardItemOp, footprintOf, hasRuleArea, refuseLocked } from "@gavrovesk/kicad/pcbops";
import { followPads } from "@gavrovesk/kicad/pcbsync";
import {
  type BoardPad,
  boxOfShape,
  type ClearanceRules,
  copperItems,
  disc,
  fmt,
  itemObstacles,
  needFrom,
  netText,
  type Obstacle,
  obstacles,
  type Placed,
  padsOf,
  padsOfPart,
  placeAt,
  shapeGap,
  toldAt,
} from "@gavrovesk/kicad/route";
import { SpatialIndex } from "@gavrovesk/kicad/spatial";
import { once } from "@gavrovesk/kicad/util";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { padLabel } from "@gavrovesk/protocol/kicad/pins";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { edgeKind, edgePlacement } from "../../layout/edges.js";
import { rule } from "../../layout/rules.js";
import {
  type ArmField,
  alignMoves,
  armFields,
  belongsOnBack,
  bestSpot,
  distributeMoves,
  drawnKeepout,
  keepoutIn,
  keptOff,
  type Move,
  type OffCopper,
  offPads,
  onBack,
  type PartSpot,
  placeNear,
  printedRoom,
  pullsOn,
  tracksOn,
  withArms,
} from "../../layout/slots.js";
import { FAB_STACKUPS, type FabStackups, stackupFor, templatePlies } from "./stackup.js";
import { isKind } from "./table.js";
import type {
  ItemOp,
  MountingHoleOp,
  OpsByKind,
  PcbOp,
  PlaceInOp,
  PlaceNearOp,
  RuleAreaOp,
  StackupOp,
} from "./types.js";

/** By screw size: the library's hole, and how far copper keeps off its centre for the largest common head. */
const MOUNTING_HOLES = rule("LW-304").params.holes;

/** How far inside the outline a part keeps that finds no room in its own region, in mm. */
const EDGE_MARGIN = 1;

export type FootprintReader = (id: string) => Promise<string | null | undefined>;

interface ItemRules {
  /** What the pads of a part that a place is searched for keep from the copper that stays. */
  copper?: ClearanceRules;
  /** Where parts would stand in the field of an antenna's arm. */
  arms?: (board: BoardFile) => readonly ArmField[];
  /** The nets that a part's lines may not cross. */
  barriers?: (part: FootprintInfo) => string[];
  /** Whether no part goes to the other side of the board. */
  oneSide?: boolean;
  stackups?: FabStackups;
}

/** `footprint` reads a library footprint as KiCad finds it for the project. Throws `EditError`. */
export async function itemOps(
  board: BoardFile,
  ops: readonly (ItemOp | OpsByKind["whole"])[],
  footprint: FootprintReader,
  { stackups = FAB_STACKUPS, ...rules }: ItemRules = {},
): Promise<BoardItemOp[]> {
  const refs = new Set(board.footprints().map(({ reference }) => reference));
  const changes: BoardItemOp[] = [];
  for (const op of ops) {
    if (isKind(op, "whole"))
      throw new EditError(`${op.op} is arranged by the hub before the step; it reached the board unexpanded.`);
    if (isKind(op, "part", "parts")) changes.push(...allowedMoves(board, refs, op, rules));
    else if (op.op === "mounting_hole") changes.push(await mountingHole(board, refs, op, footprint));
    else if (op.op === "stackup") changes.push(await stackupChange(board, op, stackups, footprint));
    else changes.push(...changesOf(op.op === "rule_area" ? roundAntenna(board, op) : op));
  }
  return changes;
}

/** What an operation moves. Refuses parts that the board lacks, or whose copper would be left behind unasked. */
function allowedMoves(
  board: BoardFile,
  refs: ReadonlySet<string>,
  op: OpsByKind["part" | "parts"],
  rules: ItemRules,
): PartChange[] {
  const named = "refs" in op ? op.refs : [op.ref];
  for (const ref of named) {
    if (!refs.has(ref)) throw new EditError(`No footprint ${ref} on ${board.file}.`);
    if (board.footprint(ref)) footprintOf(board, ref);
  }
  const mayMove = (refs: readonly string[]) => {
    // what ends on the parts' pads was cleared before, or stays
    if (op.tracks !== undefined) return;
    for (const ref of refs) {
      const ends = copperOn(board, ref);
      if (ends === 0) continue;
      // Saying what becomes of its copper would only lead to that.
      refuseLocked(footprintOf(board, ref).node, ref);
      throw new EditError(hasCopper(ref, ends));
    }
  };
  try {
    const changes = searched(() => movesOf(board, op, rules));
    const moves = changes.filter((change) => !isInPlace(board, change, op));
    mayMove(moves.map(({ ref }) => ref));
    return changes.filter((change) => moves.includes(change) || (change.op === "place" && change.fieldsLike));
  } catch (error) {
    // its own copper may be in the way
    mayMove(named);
    throw error;
  }
}

/** Whether an operation searches for a part's place, which nobody knows before the part's tracks are gone. */
export const isSearch = (op: PcbOp): op is PlaceNearOp | PlaceInOp => op.op === "place_near" || op.op === "place_in";

/**
 * Of the parts that an operation names, those that it moves: one that stands there already
 * keeps its place and its copper.
 */
export function thatMove(board: BoardFile, op: PcbOp, named: readonly string[]): readonly string[] {
  if (!isKind(op, "part", "parts") || isSearch(op) || !named.every((ref) => board.footprint(ref))) return named;
  return movesOf(board, op).flatMap((change) => (isInPlace(board, change, op) ? [] : change.ref));
}

/** The places of a block's parts are rounded to this, in nm: a part may be given its own place a step beside it. */
const STEP = 1000;
/**
 * By how much the same place may differ from one search to the next, in nm: a part that stands there keeps its tracks.
 */
const SAME_PLACE = 5000;

/** Whether an operation leaves a part where it stands. */
function isInPlace(board: BoardFile, change: PartChange, op: PcbOp): boolean {
  const part = board.footprint(change.ref);
  if (!part) return false;
  const within = isSearch(op) ? SAME_PLACE : isArranged(op) ? STEP : 0;
  switch (change.op) {
    case "place":
      return standsAt(part, change.at, change.rotation, change.side, within);
    case "move":
      return change.by.every((mm) => toIU(mm) === 0);
    case "rotate":
      return standsAt(part, part.at, change.angle);
    case "flip":
      return false;
  }
}

/** Whether an operation is one of those by which a block's parts are placed. */
export const isArranged = (op: PcbOp): boolean => "arranged" in op && op.arranged === true;

/** Whether a part stands at a place, to the nanometre that KiCad counts in unless `within` allows more. */
export const standsAt = (
  part: FootprintInfo,
  at: Readonly<Point> = part.at,
  angle = part.angle,
  side = part.side,
  within = 0,
): boolean =>
  at.every((mm, axis) => Math.abs(toIU(mm) - toIU(part.at[axis]!)) <= within) &&
  norm180(angle - part.angle) === 0 &&
  side === part.side;

export const hasCopper = (ref: string, ends: number): string =>
  `${ref} has copper on its pads (${plural(ends, "end")}). ` +
  'Give tracks: "remove" (clears it, then moves the part) or "leave" (moves the part and reports the open ends).';

/** The searches for a place fail with a sentence of their own. */
function searched<T>(search: () => T): T {
  try {
    return search();
  } catch (error) {
    if (error instanceof EditError || !(error instanceof Error)) throw error;
    throw new EditError(error.message, { cause: error });
  }
}

async function stackupChange(
  board: BoardFile,
  op: StackupOp,
  stackups: FabStackups,
  footprint: FootprintReader,
): Promise<BoardItemOp> {
  const { count, onRemoved } = op;
  const template = await stackupFor(board, op, stackups);
  const plies = templatePlies(template, stackups);
  // What a fab sells as 1.6 mm has plies of 1.5 mm.
  const known = `${template.name}, sold as ${template.thickness} mm`;
  const ids = unique(board.footprints().flatMap((part) => (hasRuleArea(board, part) ? part.libId : [])));
  const texts = await Promise.all(ids.map(async (id) => [id, await footprint(id)] as const));
  const libraries = new Map(texts.flatMap(([id, text]) => (text ? [[id, text] as const] : [])));
  return {
    ...{ op: "stackup", count, plies, known },
    ...(onRemoved !== undefined && { onRemoved }),
    ...(libraries.size > 0 && { libraries }),
  };
}

/** What moves a part. */
type PartChange = Extract<BoardItemOp, { op: "place" | "move" | "rotate" | "flip" }>;

function movesOf(board: BoardFile, op: OpsByKind["part" | "parts"], rules: ItemRules = {}): PartChange[] {
  switch (op.op) {
    case "place": {
      const { ref, at, rotation, side, fieldsLike } = op;
      return [
        {
          op: "place",
          ref,
          ...(at && { at }),
          ...(rotation !== undefined && { rotation }),
          ...(side && { side }),
          ...(fieldsLike && { fieldsLike }),
        },
      ];
    }
    case "move":
      return [{ op: "move", ref: op.ref, by: op.by }];
    case "rotate":
      return [{ op: "rotate", ref: op.ref, angle: op.angle }];
    case "flip":
      return op.to === board.footprint(op.ref)?.side ? [] : [{ op: "flip", ref: op.ref }];
    case "edge":
      return [placed(op.ref, edgePlacement(board, op))];
    case "place_near":
      return [besidePin(board, op, rules)];
    case "place_in":
      return [placed(op.ref, spotOf(board, op, offStanding(board, op, rules)))];
    case "align":
      return alignMoves(board, op.refs, op.axis, typeof op.to === "number" ? op.to : undefined).map(moved);
    case "distribute":
      return distributeMoves(board, op.refs, op.axis, op.pitch).map(moved);
  }
}

/** None that moves a part: only the kinds of operations that do are refused for a part that the person fixed. */
function changesOf(
  op: Exclude<OpsByKind["project" | "board"], StackupOp | MountingHoleOp>,
): Exclude<BoardItemOp, PartChange>[] {
  switch (op.op) {
    case "outline":
    case "keepout":
    case "rule_area":
    case "rule_area_delete":
    case "lock":
      return [op];
    case "sync":
    case "netclasses":
      return [];
  }
}

/**
 * An area round an antenna lets the line in that feeds it; the router keeps others out. Of one that its footprint draws
 * in copper it is the room that the antenna needs free: its courtyard holds the pads, which need ground under them. Of a
 * radio module it is the end that its footprint keeps free, for the same reason.
 */
function roundAntenna(board: BoardFile, op: RuleAreaOp): RuleAreaOp {
  const { around, rules, ...area } = op;
  const part = around && board.footprint(around.ref);
  if (!part) return op;
  if (edgeKind(part, 0)?.kind !== "antenna") {
    const end = antennaEnd(board, part);
    if (!end) return op;
    const free = keepoutIn(board, grow(end, around.margin ?? 0), end);
    return { ...area, rules: { pads: "allowed", ...rules }, points: boxCorners(free) };
  }
  const printed = printedRoom(board, part, around.margin);
  if (!printed) return { ...op, rules: { tracks: "allowed", ...rules } };
  const free =
    around.margin === undefined ? drawnKeepout(board, printed) : keepoutIn(board, printed.free, printed.room);
  return { ...area, rules: { tracks: "allowed", pads: "allowed", ...rules }, points: boxCorners(free) };
}

/** Null for a part that is no module with an antenna, and for one whose pads lie in what its footprint keeps free. */
function antennaEnd(board: BoardFile, part: FootprintInfo): Box | null {
  const own = ruleAreas(board, [part]).filter(({ ref, no }) => ref !== null && no.pour);
  const written = board.text.slice(part.node.start, part.node.end);
  if (edgeKind(part, own.length, written)?.kind !== "antenna") return null;
  const end = boxOf(own.flatMap(({ points }) => points));
  return part.pads.some(({ at: [x, y] }) => x > end.x1 && x < end.x2 && y > end.y1 && y < end.y2) ? null : end;
}

const placed = (ref: string, { at, rotation }: { at: Point; rotation: number }) => ({
  op: "place" as const,
  ref,
  at,
  rotation,
});
const moved = ({ ref, by }: Move): PartChange => ({ op: "move", ref, by });

// Holes

async function mountingHole(
  board: BoardFile,
  refs: Set<string>,
  { at, size, ref: asked }: MountingHoleOp,
  footprint: FootprintReader,
): Promise<BoardItemOp> {
  const { footprint: id, keepout } = MOUNTING_HOLES[size];
  const libText = await footprint(id);
  if (!libText) throw new EditError(`${id} is in no library Vesk can read.`);
  if (asked !== undefined && refs.has(asked)) throw new EditError(`${asked} is already on ${board.file}.`);
  const ref = asked ?? nextHole(refs);
  refs.add(ref);
  return { op: "mounting_hole", ref, at, footprint: id, libText, keepout };
}

function nextHole(refs: ReadonlySet<string>): string {
  let n = 1;
  while (refs.has(`H${n}`)) n++;
  return `H${n}`;
}

// Places for one part

/** Where an operation that searches puts its part. Throws `EditError`. */
export const spotOf = (board: BoardFile, op: PlaceNearOp | PlaceInOp, off?: OffCopper): PartSpot =>
  searched(() => (op.op === "place_near" ? slotBy(board, op, off) : spotIn(board, op, off)));

/** Off the copper that stays: not off a block's parts that are still to find their places. */
function offStanding(
  board: BoardFile,
  { within }: PlaceNearOp | PlaceInOp,
  { copper, arms = armFields }: ItemRules,
): OffCopper | undefined {
  if (!copper) return undefined;
  if (!within) return keptOff(withArms(obstacles(board), arms(board)), copper);
  return offPads(keptOff(withArms(tracksOf(board), arms(board)), copper), board, copper);
}

const boxFrom = ([x1, y1, x2, y2]: readonly [number, number, number, number]): Box => ({ x1, y1, x2, y2 });

function slotBy(board: BoardFile, op: PlaceNearOp, off?: OffCopper, tight = false): PartSpot {
  const { ref, anchor, gap, side, within, ignore, feeds, both } = op;
  return placeNear(board, ref, anchor, {
    ...(gap !== undefined && { gap }),
    ...(side && { side }),
    feeds,
    both,
    ...(within && { within: boxFrom(within), ...(ignore && { ignore: new Set(ignore) }) }),
    offCopper: off,
    tight,
  });
}

/**
 * A new part goes to its pin's side of the board, close to others if need be; it keeps its own where there is no room.
 */
function besidePin(board: BoardFile, asked: PlaceNearOp, rules: ItemRules): PartChange {
  const feeds = asked.within ? asked.feeds : rules.barriers?.(board.footprint(asked.ref)!);
  const op = { ...asked, ...(feeds && { feeds }) };
  // The parts of a block have their sides before.
  if (!op.within && !rules.oneSide && belongsOnBack(board, op.ref, op.anchor)) {
    const turned = onBack(board, op.ref);
    const off = offStanding(turned, op, rules);
    for (const tight of op.gap === undefined ? [false, true] : [false])
      try {
        return { ...placed(op.ref, slotBy(turned, op, off, tight)), side: "back" };
      } catch {
        // No room there.
      }
  }
  return placed(op.ref, spotOf(board, op, offStanding(board, op, rules)));
}

/** In the region, else anywhere on the board. */
function spotIn(board: BoardFile, op: PlaceInOp, off?: OffCopper) {
  const { ref, within, ignore: ignored, gap, channel, offLines = false, feeds } = op;
  const pulls = pullsOn(board, op.pulls);
  const options = { ignore: new Set(ignored), offCopper: off, offLines, feeds };
  const wide = channel && { channel: { gap: channel.gap, own: new Set(channel.own) } };
  for (const apart of gap === undefined ? [{}] : [{ gap }, {}]) {
    const spot = bestSpot(board, ref, boxFrom(within), pulls, { ...options, ...wide, ...apart });
    if (spot) return spot;
  }
  const { box } = boardOutline(board);
  const inside = box && {
    x1: box.x1 + EDGE_MARGIN,
    y1: box.y1 + EDGE_MARGIN,
    x2: box.x2 - EDGE_MARGIN,
    y2: box.y2 - EDGE_MARGIN,
  };
  const anywhere = inside && bestSpot(board, ref, inside, pulls, options);
  if (!anywhere) throw new EditError(`No room on the board for ${ref}.`);
  return anywhere;
}

// Copper on pads

/** Holes without plating have none. */
const isCopper = ({ type }: BoardPad) => type !== "np_thru_hole";

const padsWithCopper = (board: BoardFile, ref: string) => padsOfPart(board, ref).filter(isCopper);

/** Only these are read, since on a large board reading all that is in the way takes seconds. */
const tracksOf = once((board: BoardFile) => tracksOn(board));

const padIndex = once((board: BoardFile) => {
  const pads = new SpatialIndex<BoardPad>();
  for (const pad of padsOf(board)) if (isCopper(pad)) pads.add(pad, pad.box, pad.layers);
  return pads;
});

/** A part's pad that lies on copper of another net, or its hole without plating that cuts some. */
export interface Short {
  /** Tells the two, wherever on the other the pad is. */
  id: string;
  isCut?: boolean;
  text: string;
  /** The copper's net; empty when it has none. */
  net: string;
  /** The middle of the pad or hole. */
  at: Point;
}

/** Each pad once, though it may lie on several tracks of a net. */
export const shortTexts = (shorts: readonly Short[]): string =>
  firstFew(
    [...groupBy(shorts, ({ at }) => at.join()).values()].map(([first]) => first!.text),
    MOST_TOLD,
    "; ",
  );
const MOST_TOLD = 8;

/** What to say of a part's shorts: a line for each part, and each net, that its pads lie on. */
export function shortLines(
  ref: string,
  onPads: readonly (Short & { other: string })[],
  onCopper: readonly Short[],
  /** By which an agent takes copper off. */
  call?: string,
): string[] {
  const taking = `Take that copper off${call ? ` (${call})` : ""}, or place ${ref} elsewhere.`;
  const [cuts, shorts] = [true, false].map((isCut) => onCopper.filter((each) => (each.isCut ?? false) === isCut));
  const byNet = (all: readonly Short[] = []) => [...groupBy(all, ({ net }) => net).values()];
  return [
    ...[...groupBy(onPads, ({ other }) => other)].map(
      ([other, all]) => `A short: ${shortTexts(all)}. Place ${ref} or ${other} elsewhere.`,
    ),
    ...byNet(shorts).map((all) => `A short: ${shortTexts(all)}. ${taking}`),
    ...byNet(cuts).map((all) => `Cut: ${shortTexts(all)}. ${taking}`),
  ];
}

/**
 * The pads that lie on a track or via, and the holes drilled through one.
 * @param gap how far from a pad one counts as on it, in mm
 */
export const shortsAt = (board: BoardFile, ref: string, gap = 0): Short[] =>
  padsOfPart(board, ref).flatMap((pad) =>
    pad.layers.flatMap((layer) =>
      tracksOf(board)
        .near(grow(pad.box, gap), layer)
        .filter(({ kind, net, shape }) => kind !== "hole" && net !== pad.net && shapeGap(pad.shape, shape) <= gap)
        .map(({ kind, label, net }) => {
          const what = `${kind} (${netText(net)})${kind === "track" ? ` on ${layer}` : ""}`;
          if (!isCopper(pad))
            return {
              id: `hole ${pad.index} ${label}`,
              isCut: true,
              text: `${ref}’s hole at ${fmt(pad.at)} through a ${what}`,
              net: net ?? "",
              at: pad.at,
            };
          return {
            id: `${pad.number} ${label}`,
            text: `${padLabel(ref, pad.number)} (${netText(pad.net)}) at ${fmt(pad.at)} on a ${what}`,
            net: net ?? "",
            at: pad.at,
          };
        }),
    ),
  );

/** The pads that lie on another part's, with that part. */
export const padsOnPads = (board: BoardFile, ref: string): (Short & { other: string })[] =>
  padsWithCopper(board, ref).flatMap((pad) =>
    padIndex(board)
      .query(pad.box, null)
      .filter(
        (other) =>
          other.ref !== ref &&
          other.net !== pad.net &&
          other.layers.some((layer) => pad.layers.includes(layer)) &&
          shapeGap(pad.shape, other.shape) === 0,
      )
      .map(({ ref: other, number, net }) => ({
        id: `${pad.number} ${other}.${number}`,
        text: `${padLabel(ref, pad.number)} (${netText(pad.net)}) at ${fmt(pad.at)} on ${padLabel(other, number)} (${netText(net)})`,
        net: net ?? "",
        at: pad.at,
        other,
      })),
  );

/** A part's shorts that it did not have before. */
export function freshShorts<T extends Short>(
  shortsOn: (board: BoardFile, ref: string) => readonly T[],
  start: BoardFile,
  board: BoardFile,
  ref: string,
): T[] {
  const now = shortsOn(board, ref);
  const had = now.length > 0 ? shortsOn(start, ref).map(({ id }) => id) : [];
  return now.filter(({ id }) => !had.includes(id));
}

/** A board on which pads of some parts have other nets now, with the tracks and vias along that lead to these alone. */
export const withLeads = (start: BoardFile, board: BoardFile, refs: readonly string[]): BoardFile =>
  followPads(
    start,
    board,
    new Set(refs.flatMap((ref) => freshShorts(shortsAt, start, board, ref).map(({ net }) => net))),
  );

/**
 * Of some tracks and vias those of other nets that a part's pads and holes lie on, or are nearer to than the router may
 * lead copper past them, by their uuids.
 */
export function itemsUnder(board: BoardFile, ref: string, uuids: ReadonlySet<string>, rules: ClearanceRules): string[] {
  const pads = padsOfPart(board, ref);
  return copperItems(board).flatMap((item) => {
    if (!uuids.has(item.uuid)) return [];
    const placed = itemObstacles(item).filter(({ obstacle }) => obstacle.kind !== "hole");
    const isUnder = pads.some(({ net, margin, layers: own, shape }) => {
      if (net === item.net) return false;
      const gap = Math.max(0, needFrom(item.net, { kind: "pad", net, margin }, rules) - TOUCH);
      const meets = ({ obstacle, layers }: Placed) =>
        layers.some((layer) => own.includes(layer)) && shapeGap(shape, obstacle.shape) <= gap;
      return placed.some(meets);
    });
    return isUnder ? item.uuid : [];
  });
}

/** What a mounting hole is drilled through: tracks and vias, and parts' pads. */
export function drilledThrough(board: BoardFile, { at, size }: MountingHoleOp): { tracks: string[]; pads: string[] } {
  const bore = disc(at, MOUNTING_HOLES[size].drill / 2);
  const box = boxOfShape(bore);
  const isCut = ({ shape }: Pick<BoardPad, "shape">) => shapeGap(bore, shape) === 0;
  const tracks = tracksOf(board)
    .near(box, null)
    .filter((each) => each.kind !== "hole" && isCut(each));
  const pads = padIndex(board).query(box, null).filter(isCut);
  return {
    tracks: unique(tracks.map((each) => `${toldAt(each.label, null, placeAt(each, [at]))} (${netText(each.net)})`)),
    pads: unique(pads.map(({ ref, number, net }) => `${padLabel(ref, number)} (${netText(net)})`)),
  };
}

const TOUCH = 1e-6;

const endsOf = once((board: BoardFile) => {
  const ends = new SpatialIndex<{ at: Point; width: number }>();
  for (const { at, width, layers } of board.copperEnds()) {
    const [x, y] = at;
    const reach = width / 2 + TOUCH;
    ends.add({ at, width }, { x1: x - reach, y1: y - reach, x2: x + reach, y2: y + reach }, layers);
  }
  return ends;
});

/** Whether tracks lead to a part's pads, or through them to others, as a radio's line does through its match. */
export const hasTracks = (board: BoardFile, ref: string): boolean =>
  copperOn(board, ref) > 0 ||
  padsWithCopper(board, ref).some(({ net, shape, box, layers }) => {
    const isOwn = (one: Obstacle) => one.net !== null && one.net === net && shapeGap(shape, one.shape) <= 0;
    return layers.some((layer) => tracksOf(board).near(box, layer).some(isOwn));
  });

/** How many track ends and vias touch a part's copper pads, whatever their nets. */
export function copperOn(board: BoardFile, ref: string): number {
  const touching = new Set<object>();
  for (const { shape, box, layers } of padsWithCopper(board, ref))
    for (const layer of layers)
      for (const end of endsOf(board).query(box, layer))
        if (shapeDistance(shape, end.at) <= end.width / 2 + TOUCH) touching.add(end);
  return touching.size;
}
