// Divides a design's fitted parts into functional blocks, and tells how the blocks hang together.

export type { BoardBlock } from "./blocks/block.js";
export { type BoardModel, boardModel } from "./blocks/board.js";
export type { SheetCopies } from "./blocks/copies.js";
export { type BlockApart, type BlockLink, WEIGHT } from "./blocks/links.js";
export { blockSlug, sheetLabel } from "./blocks/names.js";
export type { BlockInput } from "./blocks/wiring.js";
