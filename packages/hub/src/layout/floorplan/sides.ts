// Which side of the board parts and regions take up: two may lie over one another on opposite sides.

import { boxOf } from "@gavrovesk/kicad/geometry";
import { areaOf, type Box, grow } from "@gavrovesk/protocol/box";
import { sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import type { BoardSide } from "../model.js";

export interface SidedPart {
  at: Point;
  /** The courtyard. */
  box: Box | null;
  /** The front unless given. */
  side?: BoardSide;
  /** Round its drilled pads, which go through to the other side. */
  drilled?: Box;
}

const BOTH: readonly BoardSide[] = ["front", "back"];

export const sideOf = ({ side = "front" }: Pick<SidedPart, "side">): BoardSide => side;

export const yardOf = ({ at, box }: Pick<SidedPart, "at" | "box">): Box => box ?? grow(boxOf([at]), 0.5);

/** Parts find their places round what is smaller on the other side, such as a screw's hole, in mm². */
const HOLE = 10;

/** What a part takes up on some sides. */
export function takenOn(part: SidedPart, sides: readonly BoardSide[]): Box[] {
  if (sides.includes(sideOf(part))) return [yardOf(part)];
  return part.drilled && areaOf(part.drilled) >= HOLE ? [part.drilled] : [];
}

/**
 * The sides that some parts take up together: both with drilled pads, else the one on which most of them are by their
 * size. The others are small ones at pins on the other side, which find their places there.
 */
export function sidesTaken(refs: readonly string[], parts: ReadonlyMap<string, SidedPart>): readonly BoardSide[] {
  const own = refs.flatMap((ref) => parts.get(ref) ?? []);
  if (own.length === 0 || own.some(({ drilled }) => drilled)) return BOTH;
  const [front, back] = BOTH.map((side) => sum(own.map((part) => (sideOf(part) === side ? areaOf(yardOf(part)) : 0))));
  return [back! > front! ? "back" : "front"];
}

export const shareSide = (one: readonly BoardSide[], other: readonly BoardSide[]): boolean =>
  one.some((side) => other.includes(side));
