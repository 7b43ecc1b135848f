/**
 * Where the items of a library footprint lie once it is placed, turned and flipped, number for number as KiCad has it.
 * A placed footprint keeps its texts, pads and graphics relative to its anchor and unturned, but its zones, dimensions
 * and reference points in board coordinates; and every turn that is not a quarter turn rounds to whole nanometres.
 */

import type { NmPoint } from "@gavrovesk/protocol/point";
import { flipLayer, isSideSpecific, norm180, norm360, rotateIU, toIU } from "../board.js";
import { fchild, isFList, type KicadExpr, kw, L } from "../format.js";
import { atomText } from "../formvalues.js";

export interface FootprintPlacement {
  /** The anchor on the board, in millimetres. */
  at: readonly [x: number, y: number];
  /** Degrees, counter-clockwise on screen; not normalised. */
  angle: number;
  side: "front" | "back";
}

export class Frame {
  readonly back: boolean;
  /** As given: KiCad treats 360 as a turn and 0 as none, and some results differ by it. */
  readonly angle: number;
  readonly at: NmPoint;
  readonly k10: boolean;
  /** How many inner copper layers the board has. */
  readonly inner: number;

  /** The angle that a footprint on the board had before, as seen from its new side. */
  private readonly before: number;
  /** The angles to turn by, one after the other: a footprint on the board comes by way of its old one. Each rounds. */
  private readonly turns: readonly number[];

  /** `from` is the placement that the footprint had on the board before, when it had one. */
  constructor(placement: FootprintPlacement, k10 = false, copper = 2, from?: FootprintPlacement) {
    this.before = from ? (from.side === placement.side ? from.angle : -from.angle) : 0;
    this.turns = [this.before, placement.angle - this.before].filter((angle) => angle !== 0);
    this.back = placement.side === "back";
    this.angle = placement.angle;
    this.at = [toIU(placement.at[0]), toIU(placement.at[1])];
    this.k10 = k10;
    this.inner = Math.max(0, copper - 2);
  }

  mirrored([x, y]: NmPoint): NmPoint {
    return [x, this.back ? 0 - y : y];
  }

  /** The layer that an item lies on once placed; the same again takes it back. */
  layer(name: string): string {
    if (!this.back) return name;
    const inner = this.k10 ? Number(/^In(\d+)\.Cu$/.exec(name)?.[1] ?? 0) : 0;
    if (inner > 0 && inner <= this.inner) return `In${this.inner + 1 - inner}.Cu`;
    return flipLayer(name);
  }

  /** The point's offset from the anchor on the board. */
  turned(x: number, y: number): NmPoint {
    return this.turn(this.mirrored([x, y]));
  }

  /** The point as a placed text, pad or graphic stores it: turned and turned back, with both roundings. */
  local(x: number, y: number): NmPoint {
    return this.turnBack(this.turned(x, y));
  }

  board(x: number, y: number): NmPoint {
    const [dx, dy] = this.turned(x, y);
    return [this.at[0] + dx, this.at[1] + dy];
  }

  turn(point: NmPoint): NmPoint {
    return this.turns.reduce<NmPoint>(([x, y], angle) => rotateIU(x, y, angle), point);
  }

  turnBack(point: NmPoint): NmPoint {
    return this.angle === 0 ? point : rotateIU(point[0], point[1], -this.angle);
  }

  textAngle(library: number): number {
    const normal = norm360(library);
    const own = this.back ? 180 - normal : normal;
    return this.onBoard(own);
  }

  /** A text box's angle on KiCad 10: relative to the footprint's. */
  boxAngle(library: number): number {
    const own = norm180(this.angle);
    const angle = norm360((this.back ? 180 - library : library) + own) - own;
    return angle >= 360 ? angle - 360 : angle;
  }

  padAngle(library: number): number {
    return this.onBoard(norm360(this.back ? -library : library));
  }

  /** An angle within the footprint as an angle on the board. */
  onBoard(own: number): number {
    return this.angle === 0 ? own : norm360(own + this.angle);
  }

  offBoard(placed: number): number {
    return this.angle === 0 ? placed : norm360(placed - this.angle);
  }

  /** The last turn: from the old angle, as seen from the new side. */
  get turnedBy(): number {
    return this.angle - this.before;
  }

  /** The last turn in whole quarters, which is how KiCad turns what lies along an axis. Halves go towards zero. */
  get quarters(): number {
    const angle = norm180(this.turnedBy);
    return (Math.sign(angle) * Math.ceil(Math.abs(angle) / 90 - 0.5) + 4) % 4;
  }

  /** Whether rectangles stay rectangles. */
  get cardinal(): boolean {
    return norm360(this.angle) % 90 === 0;
  }
}

/** A point of the board taken back to the library footprint. */
export function unboard(frame: Frame, [x, y]: NmPoint): NmPoint {
  return frame.mirrored(frame.turnBack([x - frame.at[0], y - frame.at[1]]));
}

/** The library's angle of a placed text. */
export function libTextAngle(frame: Frame, placed: number): number {
  const own = frame.offBoard(placed);
  return frame.back ? 180 - own : own;
}

/** The centre of the circle through an arc's three points. The products outgrow a double, hence the big integers. */
export function arcCentre(start: NmPoint, mid: NmPoint, end: NmPoint): NmPoint {
  const [ax, ay] = start.map(BigInt) as [bigint, bigint];
  const [bx, by] = mid.map(BigInt) as [bigint, bigint];
  const [cx, cy] = end.map(BigInt) as [bigint, bigint];
  const d = 2n * (ax * (by - cy) + bx * (cy - ay) + cx * (ay - by));
  if (d === 0n) return [Math.floor((start[0] + end[0] + 1) / 2), Math.floor((start[1] + end[1] + 1) / 2)];
  const a2 = ax * ax + ay * ay;
  const b2 = bx * bx + by * by;
  const c2 = cx * cx + cy * cy;
  return [
    roundDiv(a2 * (by - cy) + b2 * (cy - ay) + c2 * (ay - by), d),
    roundDiv(a2 * (cx - bx) + b2 * (ax - cx) + c2 * (bx - ax), d),
  ];
}

/** n / d to the nearest whole number, halves away from zero. */
export function roundDiv(n: bigint, d: bigint): number {
  const top = n < 0n ? -n : n;
  const bottom = d < 0n ? -d : d;
  const quotient = (2n * top + bottom) / (2n * bottom);
  return Number(n < 0n !== d < 0n ? -quotient : quotient);
}

/** An arc's mid point as KiCad works it out when it has forgotten the one it read; the arc runs clockwise on screen. */
export function arcMid(start: NmPoint, end: NmPoint, centre: NmPoint): NmPoint {
  const from = vectorAngle(start[0] - centre[0], start[1] - centre[1]);
  let to = vectorAngle(end[0] - centre[0], end[1] - centre[1]);
  if (to === from) to += 360;
  while (to < from) to += 360;
  while (to - from > 360) to -= 360;
  const [x, y] = rotateIU(start[0] - centre[0], start[1] - centre[1], -(to - from) / 2);
  return [centre[0] + x, centre[1] + y];
}

/** A vector's direction in degrees, exact on the axes and diagonals. */
export function vectorAngle(x: number, y: number): number {
  if (y === 0) return x >= 0 ? 0 : 180;
  if (x === 0) return y >= 0 ? 90 : 270;
  if (x === y) return x >= 0 ? 45 : 225;
  if (x === -y) return x >= 0 ? 315 : 135;
  return (Math.atan2(y, x) * 180) / Math.PI;
}

/** A text's effects after a flip: on layers that have a side, "mirror" comes or goes. */
export function flipEffects(effects: KicadExpr, layer: string, frame: Frame): KicadExpr;
export function flipEffects(effects: KicadExpr | undefined, layer: string, frame: Frame): KicadExpr | undefined;
export function flipEffects(effects: KicadExpr | undefined, layer: string, frame: Frame): KicadExpr | undefined {
  if (!effects || !frame.back || !isSideSpecific(layer)) return effects;
  const words = fchild(effects, "justify")?.items ?? [];
  const others = words.filter((word) => atomText(word) !== "mirror");
  if (others.length === words.length) others.push(kw("mirror"));
  if (others.length === 0)
    return { ...effects, items: effects.items.filter((item) => !isFList(item) || item.name !== "justify") };
  const flipped = { ...effects, items: [...effects.items] };
  setChild(flipped, L("justify", ...others), ["hide"]);
  return flipped;
}

/** Puts a child list in place of the first of its name, else before the first list named in `before`, else last. */
export function setChild(form: KicadExpr, child: KicadExpr, before: readonly string[] = []): void {
  const old = form.items.findIndex((item) => isFList(item) && item.name === child.name);
  if (old >= 0) {
    form.items[old] = child;
    return;
  }
  const next = form.items.findIndex((item) => isFList(item) && before.includes(item.name));
  form.items.splice(next < 0 ? form.items.length : next, 0, child);
}
