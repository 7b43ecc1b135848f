// The large parts that belong right beside a chip, since their lines have no other way: how deep they stand there. A
// region is as wide as the chip with them, and the chip leaves them their room.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { isCrystal } from "../classify/names.js";
import { type EdgeSide, sizeOf } from "../floorplan/boxes.js";
import { isBalun, isCap, isCoil } from "../roles/parts.js";
import { isOwnSwitch, isSupply, type NetTopology, netsOf, partIs, pinsOfPart } from "../roles/topology.js";
import { boxTaken, isManyPinned, sideOfPad } from "../slots.js";
import { BESIDE, CORE_GAP, ROUND_CRYSTAL } from "./laying.js";

export interface LargeBeside {
  /** The chip's pins with such a part. */
  pins: string[];
  sides: EdgeSide[];
  /** How far it reaches beyond the chip there, in mm. */
  mm: number;
}

const KINDS = ["crystal", "balun", "coil"] as const;

/** Baluns and coils only where they wait for their places. */
export function largeBeside(
  board: BoardFile,
  t: NetTopology,
  ref: string,
  waits: (ref: string) => boolean,
): Record<(typeof KINDS)[number], LargeBeside> {
  const part = board.footprint(ref)!;
  const depthOf = (each: string) => {
    const other = board.footprint(each);
    const box = other && boxTaken(board, other);
    return box ? Math.min(...sizeOf(box)) : 0;
  };
  const on = (is: (ref: string) => boolean, mmOf: (ref: string) => number): LargeBeside => {
    const found = pinsOfPart(t, ref).flatMap(({ pin, net }) =>
      t.isGround(net) || (isSupply(t, net) && !isOwnSwitch(t, net))
        ? []
        : t.on(net).flatMap((other) => (is(other.ref) ? { pin, ref: other.ref } : [])),
    );
    const pins = found.map(({ pin }) => pin);
    return { pins, sides: sidesWith(part, pins), mm: Math.max(0, ...found.map((each) => mmOf(each.ref))) };
  };
  /** What a chip's own converter switches. Its capacitors stand between, right at their pins. */
  const isOwnCoil = (each: string) =>
    waits(each) && partIs(t, each, isCoil) && netsOf(t, each).some((net) => isOwnSwitch(t, net));
  const smoothing = (coil: string) =>
    netsOf(t, coil).flatMap((net) => t.on(net).flatMap((pin) => (partIs(t, pin.ref, isCap) ? depthOf(pin.ref) : [])));
  return {
    crystal: on(isCrystal, (each) => depthOf(each) + ROUND_CRYSTAL),
    balun: on(
      (each) => partIs(t, each, isBalun) && waits(each),
      (each) => depthOf(each) + 2 * CORE_GAP,
    ),
    coil: on(isOwnCoil, (each) => Math.max(0, ...smoothing(each)) + depthOf(each) + 3 * CORE_GAP),
  };
}

/** The sides of a part, as it lies, that some of its pads are on. */
export const sidesWith = (part: FootprintInfo, pins: readonly string[]): EdgeSide[] =>
  part.pads.flatMap((pad) => (pins.includes(pad.number) ? sideOfPad(part, pad) : []));

/** How deep the deepest of them stand on a side. */
export const depthOn = (large: readonly LargeBeside[], side: EdgeSide): number =>
  Math.max(0, ...large.map(({ sides, mm }) => (sides.includes(side) ? mm : 0)));

/**
 * How long a chip is at most together with them, in mm; 0 without any. One with many pins at a fine pitch has small
 * parts on its other sides, too, and its lines their ways out between these.
 */
export function lengthWithLarge(
  board: BoardFile,
  t: NetTopology,
  ref: string,
  waits: (ref: string) => boolean,
): number {
  const part = board.footprint(ref);
  const box = part && boxTaken(board, part);
  const large = box ? Object.values(largeBeside(board, t, ref, waits)) : [];
  const small = box && isManyPinned(part) ? BESIDE : 0;
  if (!box || (small === 0 && large.every(({ mm }) => mm === 0))) return 0;
  const on = (side: EdgeSide) => Math.max(small, depthOn(large, side));
  const [width, height] = sizeOf(box);
  return Math.max(on("left") + width + on("right"), on("top") + height + on("bottom"));
}
