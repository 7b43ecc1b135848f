// Where a sheet has room for new parts: the largest rectangles that its drawing leaves free.

import { TITLE_BLOCK } from "@gavrovesk/kicad/schematic";
import type { Box } from "@gavrovesk/protocol/box";

const MARGIN = 12.7;
const GRID = 2.54;
/** What new parts keep from the drawing. */
const APART = 2.54;
/** What a small part takes with a label at each end. */
const LEAST = { short: 12.7, long: 25.4 };
const AREAS = 3;

/** The largest free rectangles, inside the drawing too, none within another. */
export function freeAreas(drawn: readonly Box[], width: number, height: number): string {
  const [across, down] = [width, height].map((side) => Math.floor((side - 2 * MARGIN) / GRID)) as [number, number];
  const origin = Math.ceil(MARGIN / GRID) * GRID;
  const taken = Array.from({ length: down }, () => new Uint8Array(across));
  const cell = (mm: number) => (mm - origin) / GRID;
  const fill = ({ x1, y1, x2, y2 }: Box, apart = APART) => {
    for (let y = Math.max(0, Math.floor(cell(y1 - apart))); y < Math.min(down, Math.ceil(cell(y2 + apart))); y++)
      taken[y]!.fill(1, Math.max(0, Math.floor(cell(x1 - apart))), Math.max(0, Math.ceil(cell(x2 + apart))));
  };
  for (const box of drawn) fill(box);
  fill({ x1: width - TITLE_BLOCK.width, y1: height - TITLE_BLOCK.height, x2: width, y2: height }, 0);

  const found: string[] = [];
  while (found.length < AREAS) {
    const area = largestFree(taken);
    if (!area) break;
    const [x1 = 0, x2 = 0, y1 = 0, y2 = 0] = [area.x1, area.x2, area.y1, area.y2].map((at) => origin + at * GRID);
    found.push(`x ${x1.toFixed(2)}–${x2.toFixed(2)}, y ${y1.toFixed(2)}–${y2.toFixed(2)}`);
    fill({ x1, y1, x2, y2 }, 0);
  }
  return found.length > 0
    ? `Free areas for new parts with their labels, the largest first: ${found.join("; ")}.`
    : `No free area of ${LEAST.long} × ${LEAST.short} mm for new parts: move parts together, or use another sheet.`;
}

/** The largest rectangle of free cells that takes a part: for each row the free height above it, as in a histogram. */
function largestFree(taken: readonly Uint8Array[]): Box | null {
  const heights = new Uint16Array((taken[0]?.length ?? 0) + 1);
  const [short, long] = [LEAST.short, LEAST.long].map((side) => Math.round(side / GRID)) as [number, number];
  let best: Box | null = null;
  let most = 0;
  for (const [y, row] of taken.entries()) {
    const open: number[] = [];
    for (let x = 0; x < heights.length; x++) {
      if (x < row.length) heights[x] = row[x] ? 0 : heights[x]! + 1;
      while (open.length > 0 && heights[open.at(-1)!]! >= heights[x]!) {
        const height = heights[open.pop()!]!;
        const from = open.length > 0 ? open.at(-1)! + 1 : 0;
        const [less, more] = [Math.min(height, x - from), Math.max(height, x - from)];
        // a long strip takes few parts
        const worth = less * (less + more);
        if (less < short || more < long || worth <= most) continue;
        most = worth;
        best = { x1: from, x2: x, y1: y + 1 - height, y2: y + 1 };
      }
      open.push(x);
    }
  }
  return best;
}
