// The vias in a chip's exposed pad, which lead its heat and its ground current to the plane: one is enough to
// join the pad, but not for these.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { connectivity } from "@gavrovesk/kicad/connectivity";
import {
  type ClearanceRules,
  copperItems,
  isExposed,
  Obstacles,
  obstacles,
  stitchArea,
  wholePads,
} from "@gavrovesk/kicad/route";
import { fillHolds } from "@gavrovesk/kicad/spatial";
import { planes, type RouteStepSpec, refOf } from "@gavrovesk/kicad/steproute";
import { boxCorners } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { StitchOp } from "../design/pcbops.js";

/** Makers ask for a grid of 1 to 1.2 mm. */
const PITCH = 1.2;
/** Rather than one via alone, a small pad takes four as close as this. */
const LEAST_PITCH = 0.8;
const ROUNDED = 1e-6;

export interface HeatVias {
  /** As REF.PIN. */
  pad: string;
  op: StitchOp & { area: Point[]; pitch: number };
}

/** For the exposed pads of a step's nets that lie over their plane, have one via at most, and have room for more. */
export function heatVias(board: BoardFile, spec: RouteStepSpec, rules: ClearanceRules, group: string): HeatVias[] {
  const found = lacking(board, spec, group);
  if (found.length === 0) return [];
  const standing = new Obstacles(obstacles(board));
  return found.filter(({ op: { net, area, pitch } }) => {
    const via = spec.geometry.get(net)!.via;
    return stitchArea(standing, net, area, pitch, via, rules).spots.length > 0;
  });
}

/**
 * Those on chips that lack a connection. Whoever names some nets of a finished board has one of them joined, and no
 * vias set in chips far from there.
 */
export function onUnwired(board: BoardFile, found: readonly HeatVias[]): HeatVias[] {
  if (found.length === 0) return [];
  const open = new Set(connectivity(board).unrouted.flatMap(({ a, b }) => [refOf(a), refOf(b)]));
  return found.filter(({ pad }) => open.has(refOf(pad)));
}

function lacking(board: BoardFile, spec: RouteStepSpec, group: string): HeatVias[] {
  const { nets, refs, viaBudget, geometry } = spec;
  // A step with a via budget keeps to that.
  if (viaBudget !== null) return [];
  const planesOf = planes(board, nets);
  if (planesOf.size === 0) return [];
  const vias = copperItems(board).flatMap(({ kind, points }) => (kind === "via" ? points : []));
  return board.footprints().flatMap((part) => {
    const { reference: ref } = part;
    if (!isIc(ref) || (refs.length > 0 && !refs.includes(ref))) return [];
    return wholePads(part).flatMap((pad): HeatVias[] => {
      const { net, at, number, layers } = pad;
      const plane = planesOf.get(net ?? "");
      const isOver = plane?.some(({ layer, polygon }) => !layers.includes(layer) && fillHolds(polygon, at));
      if (net === undefined || !isOver || !takesVias(pad, part)) return [];
      const half = halfSizes(pad);
      const isIn = (point: Point) => half.every((length, axis) => Math.abs(point[axis]! - at[axis]!) <= length);
      if (vias.filter(isIn).length > 1) return [];
      const size = geometry.get(net)?.via.size ?? 0;
      if (Math.min(...pad.size) < size) return [];
      const room = half.map((length) => 2 * length - size + ROUNDED) as Point;
      const least = round3(Math.min(...room));
      const pitch = least >= LEAST_PITCH ? Math.min(PITCH, least) : PITCH;
      const [dx, dy] = room.map((length) => ((Math.floor(length / pitch) + 1) * pitch) / 2) as Point;
      const [x, y] = at;
      const area = boxCorners({ x1: x - dx, y1: y - dy, x2: x + dx, y2: y + dy });
      return [{ pad: `${ref}.${number}`, op: { op: "stitch", net, area, pitch, group } }];
    });
  });
}

/** Some footprints bring their own. */
const takesVias = (pad: PadInfo, part: FootprintInfo): boolean =>
  pad.type === "smd" &&
  isExposed(pad, part) &&
  !part.pads.some(({ type, number }) => type === "thru_hole" && number === pad.number);

/** Half the width and height of the upright area that lies in a pad. */
function halfSizes({ size: [w, h], angle }: PadInfo): Point {
  if (angle % 90 !== 0) return [Math.min(w, h) / Math.SQRT2 / 2, Math.min(w, h) / Math.SQRT2 / 2];
  return angle % 180 === 0 ? [w / 2, h / 2] : [h / 2, w / 2];
}

/** The tab of a motor's driver is its output, whose current the vias lead. */
export function heatNote(found: readonly HeatVias[]): string {
  const what = found.every(({ op }) => isGround(op.net)) ? "ground to the plane" : "current to their nets’ pours";
  return `Vias in the exposed pads lead heat and ${what}: ${found.map(({ pad, op }) => `${pad} (${op.net})`).join(", ")}.`;
}
