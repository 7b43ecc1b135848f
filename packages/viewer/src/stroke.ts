// Dashed and dotted lines, and hatched areas.
import { boxOf, type Path } from "./geometry.js";
import { line, type Pen } from "./layer.js";

/** Ink and gap in turn, in line widths, after ISO 128-2; the round ends add one width to each piece of ink. */
const PATTERNS = new Map([
  ["dash", [11, 4]],
  ["dot", [0.2, 4]],
  ["dash_dot", [11, 4, 0.2, 4]],
  ["dash_dot_dot", [11, 4, 0.2, 4, 0.2, 4]],
]);

/** No line gets more dashes or hatches than this, whatever a file says. */
const MOST_PIECES = 5000;

/**
 * A line in one of KiCad's styles.
 * @param curved whether the pattern runs on through the points; at a corner KiCad begins it anew
 */
export function styledLine(pen: Pen, path: Path, width: number, style: string, curved = false): void {
  const pattern = PATTERNS.get(style);
  if (!pattern || width <= 0) line(pen, path, width);
  else if (curved) dashes(pen, path, width, pattern);
  else for (let i = 0; i + 4 <= path.length; i += 2) dashes(pen, path.slice(i, i + 4), width, pattern);
}

function dashes(pen: Pen, path: Path, width: number, pattern: number[]): void {
  let step = 0;
  let left = pattern[0]! * width;
  let piece = path.slice(0, 2);
  for (let i = 2; i < path.length; i += 2) {
    const [dx, dy] = [path[i]! - path[i - 2]!, path[i + 1]! - path[i - 1]!];
    const length = Math.hypot(dx, dy);
    for (; left < length && step < MOST_PIECES; left += pattern[++step % pattern.length]! * width) {
      const cut = [path[i - 2]! + (dx * left) / length, path[i - 1]! + (dy * left) / length];
      if (step % 2 === 0) line(pen, piece.concat(cut), width);
      piece = cut;
    }
    left -= length;
    piece.push(path[i]!, path[i + 1]!);
  }
  if (step % 2 === 0) line(pen, piece, width);
}

/** The slopes of the lines of KiCad 10's hatched fills. */
export const HATCHES = new Map([
  ["hatch", [-1]],
  ["reverse_hatch", [1]],
  ["cross_hatch", [1, -1]],
]);

/**
 * Diagonal lines across a ring.
 * @param reach how far from the ring's edge they go; a rule area is only hatched along its edge
 */
export function hatch(pen: Pen, ring: Path, slope: number, pitch: number, width: number, reach = Infinity): void {
  const { x1, y1, x2, y2 } = boxOf(ring);
  const [low, high] = slope > 0 ? [y1 - x2, y2 - x1] : [y1 + x1, y2 + x2];
  const step = Math.max(pitch, (high - low) / MOST_PIECES, 0.01);
  for (let count = 0; count < (high - low) / step; count++) {
    const offset = low + (count + 0.5) * step;
    const cuts: number[] = [];
    for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
      const [a, b] = [ring[j + 1]! - slope * ring[j]! - offset, ring[i + 1]! - slope * ring[i]! - offset];
      if (a < 0 !== b < 0) cuts.push(ring[j]! + ((ring[i]! - ring[j]!) * a) / (a - b));
    }
    cuts.sort((a, b) => a - b);
    const piece = (from: number, to: number) =>
      line(pen, [from, offset + slope * from, to, offset + slope * to], width);
    for (let i = 1; i < cuts.length; i += 2) {
      if (cuts[i]! - cuts[i - 1]! <= 2 * reach) piece(cuts[i - 1]!, cuts[i]!);
      else {
        piece(cuts[i - 1]!, cuts[i - 1]! + reach);
        piece(cuts[i]! - reach, cuts[i]!);
      }
    }
  }
}
