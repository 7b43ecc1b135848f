// Keeps a radio's line short: the parts of its match stand in a row between the chip and its antenna, or at the antenna
// where the chip can't come near it.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { sum } from "@gavrovesk/protocol/lists";
import { dot, offset, type Point } from "@gavrovesk/protocol/point";
import { WEIGHT } from "../blocks.js";
import { partsOf } from "../checks.js";
import { OUTWARDS, overlaps, rectGap } from "../floorplan/boxes.js";
import type { NetPin } from "../roles.js";
import { boardTest, inTheWay, type Pull, sideOfPad, spotFor, turn } from "../slots.js";
import { placePart } from "./atpin.js";
import { CORE_GAP, type Standing } from "./laying.js";
import { antennasMatch, type LineRow, lineRow, ROW_FORMS, type RowForm } from "./line.js";
import type { Progress } from "./progress.js";
import { pullsFor } from "./pulls.js";
import type { Spot } from "./trial.js";

/**
 * How far a match may end from its antenna, in mm, and where it is the only one: it stands
 * near both ends of the line then.
 */
export const FEED = 4;

const FEED_ALONE = 8;
/**
 * By how much nearer a match has to end to its antenna, in mm, to be worth another form, and by how much less aside of
 * it to be worth the room beside the chip.
 */
export const NEARER = 1;

/** Stands the match of a radio's line in front of its chip, as far as there is room. */
export function placeLine(progress: Progress, ref: string): void {
  if (progress.waits(ref) || !(progress.planned.has(ref) || progress.stands(ref))) return;
  const { t } = progress.shared;
  if (progress.atAntenna.size === 0 && !rowAt(progress, progress.board, ref)) return;
  const board = progress.withPlanned();
  const isFree = boardTest(board, partsOf(board).get(ref)!);
  const ignore = new Set([ref, ...progress.waiting()]);
  const isBarred = ([ref, { box, spot }]: [string, Standing]) =>
    !isFree(box) ||
    inTheWay(board, ref, ignore, CORE_GAP).some((each) => overlaps(box, each.box, each.gap)) ||
    progress.offCopper?.(board, partsOf(board).get(ref)!)(spot.at, spot.rotation) === false;
  const rows = ROW_FORMS.flatMap((form) => {
    const row = rowAt(progress, board, ref, form);
    const parts = [...(row?.parts ?? [])];
    const barred = parts.findIndex(isBarred);
    return row ? { end: row.end, parts: barred < 0 ? parts : parts.slice(0, barred) } : [];
  });
  const most = Math.max(...rows.map(({ parts }) => parts.length));
  const whole = rows.filter(({ parts }) => parts.length === most);
  const row = firstNear(whole, ({ end }) => gapToAntenna(progress, end));
  for (const [each, { spot }] of row?.parts ?? []) progress.put(each, spot);
  for (const [each, net] of progress.atAntenna) {
    const isMatched = ({ ref }: NetPin) => progress.atAntenna.has(ref) && progress.done.has(ref);
    placePart(progress, each, t.on(net).find((pin) => progress.stands(pin.ref)) ?? t.on(net).find(isMatched));
  }
}

/** The row in front of a chip that is to be placed, in the first form for which there is room towards the antenna. */
export function rowFor(progress: Progress, ref: string): LineRow | null {
  const rows = ROW_FORMS.flatMap((form) => rowAt(progress, progress.board, ref, form) ?? []);
  const left = (row: LineRow) => {
    const options = { ignore: new Set(progress.waiting()), row: row.box };
    const spot = spotFor(progress.board, ref, progress.box, pullsPast(progress, row, ref), options);
    return spot ? leftFrom(progress, row, ref, spot) : Number.POSITIVE_INFINITY;
  };
  return firstNear(rows, left) ?? null;
}

/** Of a row that ends far from its antenna, what stands there instead; none of one with a single match. */
export function partedFrom(progress: Progress, row: LineRow, ref: string, spot: Spot): ReadonlyMap<string, string> {
  const left = leftFrom(progress, row, ref, spot);
  const match = left > FEED ? antennasMatch(progress.shared.t, row) : new Map<string, string>();
  return match.size < row.parts.size || left > FEED_ALONE ? match : new Map();
}

/** The chip's pulls, with its radio line drawn to the antenna where the row of its parts ends. */
export function pullsPast(progress: Progress, { pins, end }: LineRow, ref: string): Pull[] {
  const pulls = pullsFor(progress, ref);
  const nets = [end.net, ...progress.atAntenna.values()];
  const ends = nets.flatMap(progress.shared.t.on).filter((pin) => !progress.waits(pin.ref));
  const points = ends.map((pin) =>
    progress.stands(pin.ref) ? progress.pointOf(pin) : progress.otherRegionOf(pin.ref),
  );
  const to = points.find((point) => point !== null);
  if (!to) return pulls;
  const others = pulls.filter(({ pin }) => !pins.includes(pin));
  const w = WEIGHT.rf + sum(others.map((pull) => pull.w));
  return [...others, { pin: pins[0]!, from: end.at, to, w, straight: true }];
}

function rowAt(progress: Progress, board: BoardFile, ref: string, form?: RowForm): LineRow | null {
  return lineRow(board, progress.shared.t, ref, (each) => progress.waits(each) && !progress.atAntenna.has(each), form);
}

/** How far a line straight out of a part at a place would pass what it leads to. */
export const asideOf = (progress: Progress, feed: Pull, ref: string, spot: Spot): number =>
  Math.abs(straightOut(progress, feed, ref, spot)[1]);

/** Whether such a line runs into what it leads to. */
export function isInLine(progress: Progress, feed: Pull, ref: string, spot: Spot): boolean {
  const [ahead, aside] = straightOut(progress, feed, ref, spot);
  return ahead > 0 && Math.abs(aside) <= NEARER;
}

/** How far ahead of a part's pin at a place is what its line leads to, and how far aside. */
function straightOut(progress: Progress, { pin, from, to }: Pull, ref: string, { at, rotation }: Spot): Point {
  const part = progress.footprints.get(ref)!;
  const pad = part.pads.find(({ number }) => number === pin);
  if (!pad) return [0, 0];
  const angle = rotation - part.angle;
  const [x, y] = turn(offset(part.at, from ?? pad.at), angle);
  const out = turn(OUTWARDS[sideOfPad(part, pad)], angle);
  const way = offset([at[0] + x, at[1] + y], to);
  return [dot(way, out), way[0] * out[1] - way[1] * out[0]];
}

/** How far a row ends from its antenna, with its chip at a place. */
export function leftFrom(progress: Progress, { end }: LineRow, ref: string, { at, rotation }: Spot): number {
  const part = progress.footprints.get(ref)!;
  const [x, y] = turn(offset(part.at, end.at), rotation - part.angle);
  return gapToAntenna(progress, { net: end.net, at: [at[0] + x, at[1] + y] });
}

/** How far a line that ends at a point still has to go to its antenna; 0 where that has no place yet. */
function gapToAntenna(progress: Progress, { net, at }: LineRow["end"]): number {
  const antenna = progress.shared.t.on(net).find((pin) => progress.stands(pin.ref));
  // The pad of a socket at the edge is 5 mm long.
  const pad = antenna && progress.footprints.get(antenna.ref)!.pads.find(({ number }) => number === antenna.pin);
  return pad ? rectGap(boxOf([at]), pad.box) : 0;
}

/** Of rows in the order of preference, the first that ends about as near to its antenna as any. */
function firstNear<Row>(rows: readonly Row[], left: (row: Row) => number): Row | undefined {
  const all = rows.map(left);
  return rows[all.findIndex((mm) => mm <= Math.min(...all) + NEARER)];
}
