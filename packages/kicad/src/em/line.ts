// A feed as a line: its tracks between two pads, and how far its field reaches from them.

import { distance, type Point } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { type NetPad, type NetPiece, type NetRoute, netRoute } from "../netpath.js";
import type { ZoneInfo } from "../zones.js";
import { type Heights, heightsOf, nearestFrom, type StackPly } from "./frame.js";
import { type EmLayer, EmModelError } from "./model.js";
import { between, groundGap, type PadEdge, SIDES, unit } from "./port.js";
import { ringGap } from "./region.js";

interface LineSpec {
  net: string;
  ends?: readonly [string, string];
  stack: readonly StackPly[];
}

/** In mm, means along the line. */
interface FieldReach {
  /** The height over the line's ground, or less beside coplanar ground. */
  reach: number;
  /** To coplanar ground; null where the ground below is nearer for most of the way. */
  gap: number | null;
  /** How far the field reaches to the sides where no coplanar grounds hold it, else 0. */
  open: number;
}

export interface FeedLine extends FieldReach {
  route: NetRoute;
  path: readonly NetPiece[];
  ends: [NetPad, NetPad];
  /** Those that its path is on. */
  layers: string[];
  length: number;
  /** The mean along the path. */
  width: number;
  /** Turned over for a line on the back. */
  heights: Heights;
}

/** How far from a line ground counts as beside it, in mm: the least margin of its model. */
export const LEAST_MARGIN = 1.8;
/** A line between coplanar grounds keeps its field within so many gaps. */
const GAPS = 3;
/**
 * The share of its length from which on a line whose field no coplanar grounds hold counts as
 * open. Near walls take 7% off.
 */
const OPEN_SHARE = 1 / 3;
/** The share of its length from which on a line that has ground beside it nearer than below counts as coplanar. */
const COPLANAR_SHARE = 1 / 2;
/** In mm. */
const STRETCH = 2;

interface GroundRound {
  ground: readonly ZoneInfo[];
  isCovered(layer: string, point: Point): boolean;
}

export function feedLine(board: BoardFile, spec: LineSpec, around: GroundRound): FeedLine {
  const route = feedRoute(board, spec);
  const { path, ends } = route;
  const layers = [...new Set(path.map(({ layer }) => layer))];
  const length = lengthOf(path);
  const width = path.reduce((sum, piece) => sum + piece.width * piece.length, 0) / (length || 1);
  const turnedOver = layers.length === 1 && layers[0] === "B.Cu" && board.layers.copper > 1;
  const heights = heightsOf(board, spec.stack, turnedOver);
  return { route, path, ends, layers, length, width, heights, ...fieldReach(path, heights.layers, around) };
}

export const lengthOf = (pieces: readonly NetPiece[]) => pieces.reduce((sum, { length }) => sum + length, 0);

/** The net's path; unless the ends were named, it begins at an IC when one of them is one. */
function feedRoute(board: BoardFile, { net, ends: named }: LineSpec): NetRoute & { ends: [NetPad, NetPad] } {
  const route = netRoute(board, net, named && { ends: named });
  const { path, ends } = route;
  if (ends === null || path.length === 0) {
    const joins = named ? `${named[0]} and ${named[1]}` : "two pads yet";
    const isOnNet = (name: string) => route.pads.some((pad) => pad.name === name);
    const code = !named || named.every(isOnNet) ? "unrouted" : undefined;
    const behind = behindSchematic(board, net, named ?? []);
    if (behind && (named || route.pads.length === 0)) throw new EmModelError(behind);
    throw new EmModelError(`${net}'s copper does not join ${joins}.`, code);
  }
  if (!named && ends[1].ic && !ends[0].ic) return { ...route, path: path.toReversed(), ends: [ends[1], ends[0]] };
  return { ...route, ends };
}

/** Of a net that was renamed or drawn in the schematic alone: the board has it by another name, or not yet. */
function behindSchematic(board: BoardFile, net: string, ends: readonly string[]): string | null {
  const netOf = (end: string) => {
    const dot = end.lastIndexOf(".");
    const pads = board.footprintsNamed(end.slice(0, dot)).flatMap((part) => part.pads);
    return pads.find(({ number }) => number === end.slice(dot + 1))?.net;
  };
  const advice = "If the schematic has it otherwise, update the board from the schematic.";
  const moved = ends.find((end) => ![undefined, net].includes(netOf(end)));
  if (moved) return `On the board, ${moved} is on ${netOf(moved)}, not on ${net}. ${advice}`;
  return ends.length === 0 ? `On the board, no pad is on ${net}. ${advice}` : null;
}

function fieldReach(
  path: readonly NetPiece[],
  layers: readonly EmLayer[],
  { ground, isCovered }: GroundRound,
): FieldReach {
  const thickness = layers[0]!.z - layers.at(-1)!.z;
  let [reach, gaps, coplanar, heights, length, bare] = [0, 0, 0, 0, 0, 0];
  for (const { layer, across, long } of stretches(path)) {
    const from = layers.findIndex(({ name }) => name === layer);
    const below = nearestFrom(layers, from).find(({ name }) => isCovered(name, across.at));
    const height = below ? Math.abs(layers[from]!.z - below.z) : thickness;
    const beside = ground.flatMap(({ fills }) => fills.get(layer) ?? []).map((fill) => ringGap(across.at, fill));
    const gap = Math.max(0, Math.min(...beside) - across.width / 2);
    const isGround = (point: Point) => isCovered(layer, point);
    const isHeld =
      GAPS * gap < height || SIDES.every((side) => groundGap(across, side, LEAST_MARGIN, isGround) !== null);
    if (!isHeld) bare += long;
    reach += Math.min(height, GAPS * gap) * long;
    if (gap < 0.99 * height) {
      gaps += gap * long;
      coplanar += long;
    }
    heights += height * long;
    length += long;
  }
  const gap = coplanar > COPLANAR_SHARE * length ? gaps / coplanar : null;
  const isOpen = gap === null || bare > OPEN_SHARE * length;
  return { reach: reach / (length || 1), gap, open: isOpen ? heights / (length || 1) : 0 };
}

/** A path in short stretches, each by the line across its middle. */
function* stretches(path: readonly NetPiece[]): Generator<{ layer: string; across: PadEdge; long: number }> {
  for (const { layer, width, pts } of path) {
    for (const [i, b] of pts.slice(1).entries()) {
      const a = pts[i]!;
      const count = Math.max(1, Math.ceil(distance(a, b) / STRETCH));
      const [x, y] = unit(a, b);
      for (let k = 0; k < count; k++)
        yield {
          layer,
          across: { at: between(a, b, (k + 0.5) / count), along: [-y, x], width },
          long: distance(a, b) / count,
        };
    }
  }
}

const lastOf = ({ pts }: NetPiece) => pts[pts.length - 1]!;

/** The path's pieces, each turned to begin where the one before it ends. */
export function inOrder(path: readonly NetPiece[], start: Point): NetPiece[] {
  let at = start;
  return path.map((piece) => {
    const turned = distance(lastOf(piece), at) < distance(piece.pts[0]!, at);
    const pts = turned ? piece.pts.toReversed() : piece.pts;
    at = pts[pts.length - 1]!;
    return { ...piece, pts };
  });
}
