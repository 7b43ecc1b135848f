// A point in a plane, as boards and their plans hold it: in millimetres, with y growing downward.

export type Point = [x: number, y: number];

/** A point or an offset in whole nanometres, a board's own unit. */
export type NmPoint = Point;

export const distance = (a: Readonly<Point>, b: Readonly<Point>): number => Math.hypot(b[0] - a[0], b[1] - a[1]);
