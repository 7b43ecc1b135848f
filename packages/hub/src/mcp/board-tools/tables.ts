// How the board tools write lengths and tables.

import type { Point } from "@gavrovesk/protocol/point";
import { table } from "../design.js";

/** The most characters that one table takes. */
const MAX = 12_000;

/** A length or coordinate in its shortest form. */
export const mm = (value: number, decimals = 2): string => String(Number(value.toFixed(decimals)));

export const place = ([x, y]: readonly [x: number, y: number], decimals = 3): string =>
  `${mm(x, decimals)}, ${mm(y, decimals)}`;

/** The length of a line through some points. */
export function segLength(points: readonly Point[]): number {
  let length = 0;
  for (let i = 1; i < points.length; i++)
    length += Math.hypot(points[i]![0] - points[i - 1]![0], points[i]![1] - points[i - 1]![1]);
  return length;
}

/** A table cut to what an agent takes in, at least one row of it, and how to ask for the rest. */
export function capped(head: readonly string[], rows: readonly (readonly string[])[], pointer: string): string {
  let shown = rows.length;
  let written = table(head, rows);
  while (shown > 1 && written.length > MAX) {
    shown = Math.floor(shown * 0.8);
    written = table(head, rows.slice(0, shown));
  }
  return shown === rows.length ? written : `${written}\n+${rows.length - shown} more: ${pointer}`;
}
