// Where other parts would stand in the field of an antenna: one drawn in copper, by its footprint or in tracks, or one
// with a rule area round it.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf, pointInPolygon, type RuleArea, ruleAreas } from "@gavrovesk/kicad/geometry";
import { arcPoints, copperItems, Obstacles } from "@gavrovesk/kicad/route";
import { EVERY_LAYER, fillHolds } from "@gavrovesk/kicad/spatial";
import { once } from "@gavrovesk/kicad/util";
import { pours } from "@gavrovesk/kicad/zones";
import { type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { armsOn } from "../../em/arms.js";
import { wayTo } from "../checks/routing/antennas.js";
import { edgeKind } from "../edges/kind.js";
import { DETUNES, printedField, printedRoom } from "./printed.js";
import { boxTaken, clearPlaces } from "./taken.js";

export interface AntennaSpace {
  ref: string;
  box: Box;
  /** The parts that may stand there all the same. */
  match: ReadonlySet<string>;
}

/**
 * Where other parts would stand in an antenna's field: in the rule areas that somebody drew round it, and of one in
 * copper that keeps none off itself round it, up to the line of its ground.
 */
export const antennaSpaces = once((board: BoardFile): AntennaSpace[] => {
  const footprints = board.footprints();
  const antennas = footprints.filter((part) => edgeKind(part, 0)?.kind === "antenna");
  if (antennas.length === 0) return [];
  const areas = ruleAreas(board, antennas);
  return antennas.flatMap((part) => {
    const { reference: ref } = part;
    const found = areas.some((area) => area.ref === ref) ? null : printedRoom(board, part);
    const own = found?.fed.length === 1 ? [{ ref, box: found.free, match: new Set<string>() }] : [];
    const round = areasRound(board, part, areas);
    if (round.length === 0) return own;
    const match = wayTo(part, footprints).parts;
    return [...own, ...round.map(({ box }) => ({ ref, box, match }))];
  });
});

/** The rule areas that keep vias and pours away from an antenna, but for those that its footprint brings. */
export function areasRound(board: BoardFile, antenna: FootprintInfo, areas: readonly RuleArea[]): RuleArea[] {
  const body = printedField(board, antenna) ?? boxTaken(board, antenna);
  return areas.filter(
    ({ ref, no, points }) =>
      ref === null && no.vias && no.pour && points.length > 2 && body && pointInPolygon(centreOf(body), points),
  );
}

/** Where other parts would stand in the field of an arm. */
export interface ArmField {
  /** The arm's net. */
  net: string;
  box: Box;
}

/** Takes up to a tenth of a second where a board has arms. `recorded` are the nets of the RF setups' antennas. */
export const armFields = (board: BoardFile, recorded: readonly string[] = []): ArmField[] =>
  armSpaces(board, armsOn(board, recorded));

/** What stands on a board, with the space that antennas' arms need. */
export function withArms(standing: Obstacles, fields: readonly ArmField[]): Obstacles {
  const all = new Obstacles(standing);
  for (const { net, box } of fields) {
    const shape = { parts: [{ pts: boxCorners(box), radius: 0 }] };
    const blocks = { tracks: false, vias: false };
    all.add({ kind: "drawing", net, label: "antenna", at: centreOf(box), shape, box, blocks, smd: null }, [
      EVERY_LAYER,
    ]);
  }
  return all;
}

/** How closely an arm and what lies round it are looked at, in mm. */
const CELL = 0.5;
/** Between grounds so near on both its sides, in mm, runs a line and no arm. */
const BESIDE = 1;
const POINT = boxOf([[0, 0]]);

/**
 * Where other parts would stand in the field of an arm in tracks, in boxes, each with its arm's net. It ends where the
 * ground begins: the match stands there. `arms` has the net of each track; without ground none is
 * told from its feed line yet.
 */
function armSpaces(board: BoardFile, arms: ReadonlyMap<string, string>): ArmField[] {
  if (arms.size === 0) return [];
  const grounds = pours(board).filter(({ net }) => isGround(net));
  const fills = grounds.flatMap((zone) => [...zone.fills.values()].flat());
  if (fills.length === 0) return [];
  const isOnGround = (spot: Point) => fills.some((fill) => fillHolds(fill, spot));
  const isGrounded = ([x, y]: Point) =>
    isOnGround([x, y]) ||
    (isOnGround([x - BESIDE, y]) && isOnGround([x + BESIDE, y])) ||
    (isOnGround([x, y - BESIDE]) && isOnGround([x, y + BESIDE]));
  const items = copperItems(board).filter(({ uuid }) => arms.has(uuid));
  return [...groupBy(items, ({ uuid }) => arms.get(uuid)!)].flatMap(([net, own]) => {
    const open = own.flatMap(({ points }) => spotsAlong(arcPoints(points))).filter((spot) => !isGrounded(spot));
    const near = open.length > 0 ? [...clearPlaces(POINT, grow(boxOf(open), DETUNES), CELL, [])] : [];
    const isNear = ([x, y]: Point) => open.some(([u, v]) => Math.max(Math.abs(x - u), Math.abs(y - v)) <= DETUNES);
    const cells = near.filter((spot) => isNear(spot) && !isGrounded(spot)).map((spot) => grow(boxOf([spot]), CELL / 2));
    return joined(cells).map((box) => ({ net, box }));
  });
}

/** Cells that come row by row, in few boxes: a search for a place asks for each of them. */
function joined(cells: readonly Box[]): Box[] {
  const rows: Box[] = [];
  for (const cell of cells) {
    const last = rows.at(-1);
    if (last && last.y1 === cell.y1 && last.x2 === cell.x1) last.x2 = cell.x2;
    else rows.push(cell);
  }
  const boxes: Box[] = [];
  for (const row of rows) {
    const above = boxes.find(({ x1, x2, y2 }) => y2 === row.y1 && x1 === row.x1 && x2 === row.x2);
    if (above) above.y2 = row.y2;
    else boxes.push(row);
  }
  return boxes;
}

const spotsAlong = (line: readonly Point[]): Point[] =>
  line.flatMap((b, i) => {
    const a = line[i - 1] ?? b;
    const count = Math.max(1, Math.ceil(distance(a, b) / CELL));
    return Array.from({ length: count }, (_, k): Point => {
      const share = (k + 1) / count;
      return [a[0] + share * (b[0] - a[0]), a[1] + share * (b[1] - a[1])];
    });
  });
