// Which of many boxes meet a window: a packed R-tree. The boxes are sorted along a Z-shaped curve, so that neighbours
// in the list are neighbours on the board, and every sixteen in a row get a box round them, level upon level.

import type { Box } from "@gavrovesk/protocol/box";

const FAN = 16;

export class BoxTree {
  /** The boxes' numbers in the order of the curve. */
  private readonly order: Uint32Array;
  /** Four numbers a box; level 0 is the boxes themselves, the last has one box at most. */
  private readonly levels: Float32Array[];

  /** @param boxes x1, y1, x2, y2 of each box */
  constructor(boxes: Float32Array) {
    this.order = curveOrder(boxes);
    let level: Float32Array = new Float32Array(boxes.length);
    for (let i = 0; i < boxes.length; i++) level[i] = boxes[this.order[i >> 2]! * 4 + (i & 3)]!;
    this.levels = [level];
    while (level.length > 4) this.levels.push((level = above(level)));
  }

  /** The numbers of the boxes that meet a window, in rising order. */
  search({ x1, y1, x2, y2 }: Box): Uint32Array {
    const found = new Uint32Array(this.order.length);
    let count = 0;
    const visit = (depth: number, first: number) => {
      const level = this.levels[depth]!;
      for (let i = first, end = Math.min(first + FAN, level.length / 4); i < end; i++) {
        if (level[i * 4]! > x2 || level[i * 4 + 1]! > y2 || level[i * 4 + 2]! < x1 || level[i * 4 + 3]! < y1) continue;
        if (depth === 0) found[count++] = this.order[i]!;
        else visit(depth - 1, i * FAN);
      }
    };
    visit(this.levels.length - 1, 0);
    return found.subarray(0, count).sort();
  }
}

function above(level: Float32Array): Float32Array {
  const upper = new Float32Array(Math.ceil(level.length / 4 / FAN) * 4);
  for (let i = 0; i < level.length; i++) {
    const to = Math.floor(i / 4 / FAN) * 4 + (i & 3);
    if (i % (4 * FAN) < 4) upper[to] = level[i]!;
    else upper[to] = i & 2 ? Math.max(upper[to]!, level[i]!) : Math.min(upper[to]!, level[i]!);
  }
  return upper;
}

/** Cells of half a millimetre, 2 m each way; what lies further out wraps round, which only costs time. */
function curveOrder(boxes: Float32Array): Uint32Array {
  const count = boxes.length / 4;
  // The cell and the box's number in one number, since typed arrays sort quickest without a comparing function.
  const keys = new Float64Array(count);
  for (let i = 0; i < count; i++) {
    const cell = spread(boxes[i * 4]! + boxes[i * 4 + 2]!) | (spread(boxes[i * 4 + 1]! + boxes[i * 4 + 3]!) << 1);
    keys[i] = cell * count + i;
  }
  return Uint32Array.from(keys.sort(), (key) => key % count);
}

/** The low twelve bits, with a zero bit between each two. */
function spread(value: number): number {
  let bits = value & 0xfff;
  bits = (bits | (bits << 8)) & 0x00ff00ff;
  bits = (bits | (bits << 4)) & 0x0f0f0f0f;
  bits = (bits | (bits << 2)) & 0x33333333;
  return (bits | (bits << 1)) & 0x55555555;
}
