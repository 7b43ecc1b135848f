// A radiation pattern's place on a polar grid: 0° is up and angles grow clockwise. Radii run from 0 to 1 at the rim.

import type { Point } from "@gavrovesk/protocol/point";
import { rounded } from "@gavrovesk/protocol/rounding";
import { formatNumber, formatQuantity } from "../numbers.js";
import { leastIndex, svgPath } from "./series.js";

export const POLAR_SPOKES = Array.from({ length: 12 }, (_, i) => i * 30) as readonly number[];

const RADIANS = Math.PI / 180;

export type PolarScale = ReturnType<typeof polarScale>;

/** `floor` is the gain at the centre. */
export const polarScale = (floor: number) => ({
  min: floor,
  max: floor + 30,
  rings: [10, 20, 30].map((above) => rounded(floor + above, 3)),
});

export const polarRadius = (gain: number, { min, max }: PolarScale): number =>
  Number.isFinite(gain) ? Math.min(1, Math.max(0, (gain - min) / (max - min))) : 0;

/** With y downwards. */
export const polarPoint = (angle: number, radius: number): Point => [
  radius * Math.sin(angle * RADIANS),
  -radius * Math.cos(angle * RADIANS),
];

export const polarAngle = ([x, y]: Readonly<Point>): number => rounded(Math.atan2(x, -y) / RADIANS, 9);

export function nearestAngle(angles: readonly number[], wanted: number): number {
  return leastIndex(angles.length, (i) => {
    const apart = Math.abs(angles[i]! - wanted) % 360;
    return Math.min(apart, 360 - apart);
  });
}

/** A cut that goes all round is closed. */
export function polarPath(
  { angle, gain }: { angle: readonly number[]; gain: readonly number[] },
  scale: PolarScale,
  centre: number,
  rim: number,
): string {
  const angles = angle.slice(0, gain.length);
  const points = angles.map((at, i): Point => {
    const [x, y] = polarPoint(at, rim * polarRadius(gain[i]!, scale));
    return [centre + x, centre + y];
  });
  const closed = angles.length > 2 && Math.abs(Math.abs(angles.at(-1)! - angles[0]!) - 360) <= 1e-6;
  return svgPath(points) + (closed ? "Z" : "");
}

export const dbiText = (gain: number): string => formatQuantity(gain, "dBi", 3);

export const degreesText = (angle: number): string => `${formatNumber(rounded(angle, 1))}°`;
