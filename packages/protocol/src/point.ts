// A point in a plane, as boards and their plans hold it: in millimetres, with y growing downward.

export type Point = [x: number, y: number];

/** A point or an offset in whole nanometres, a board's own unit. */
export type NmPoint = Point;

export const distance = (a: Readonly<Point>, b: Readonly<Point>): number => Math.hypot(b[0] - a[0], b[1] - a[1]);

export const samePoint = (a: Readonly<Point>, b: Readonly<Point>): boolean => a[0] === b[0] && a[1] === b[1];

export const dot = (a: Readonly<Point>, b: Readonly<Point>): number => a[0] * b[0] + a[1] * b[1];

/** The way from one point to another. */
export const offset = (from: Readonly<Point>, to: Readonly<Point>): Point => [to[0] - from[0], to[1] - from[1]];

/** Whether two segments cross properly; touching or running along each other is no crossing. */
export function segmentsCross(a: Point, b: Point, c: Point, d: Point): boolean {
  return side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0;
}

/** On which side of the line through `a` and `b` a point lies: 1, -1, or 0 on it. */
const side = (a: Point, b: Point, p: Point) => Math.sign((b[0] - a[0]) * (p[1] - a[1]) - (b[1] - a[1]) * (p[0] - a[0]));

/** The length of the line through these points. */
export const lineLength = (points: readonly Readonly<Point>[]): number =>
  points.slice(1).reduce((sum, point, i) => sum + distance(points[i]!, point), 0);
