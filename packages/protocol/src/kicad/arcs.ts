// The arcs that boards draw. KiCad 6 and later keep the three points that an arc runs through, earlier ones its centre,
// start and angle, and call these two points `start` and `end` as well.

import type { Point } from "../point.js";
import { round6 } from "../rounding.js";

/**
 * An arc's start, middle and end.
 * @param read the point that the arc has under that name
 * @param angle what an arc of KiCad 5 or earlier has of that name, in degrees from x towards y
 */
export function arcEnds(
  read: (name: "start" | "mid" | "end") => Point,
  angle: number | undefined,
): [start: Point, mid: Point, end: Point] {
  if (angle === undefined) return [read("start"), read("mid"), read("end")];
  const [[x, y], end] = [read("start"), read("end")];
  const [dx, dy] = [end[0] - x, end[1] - y];
  const turned = (degrees: number): Point => {
    const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
    return [round6(x + dx * cos - dy * sin), round6(y + dx * sin + dy * cos)];
  };
  return [end, turned(angle / 2), turned(angle)];
}
