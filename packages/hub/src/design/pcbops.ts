// What the operations of a `pcb_edit` call mean: their checks, which need no board, and what those on parts, areas and the
// outline change on one. Those on copper are carried out by `copperOps`.

export { copperOn, hasCopper, itemOps, thatMove } from "./pcbops/items.js";
export { opTarget } from "./pcbops/label.js";
export { COPPER_OPS, HOLE_SIZES, PLACING, parsePcbOps } from "./pcbops/parse.js";
export { type FabStackups, stackupFor, templatePlies } from "./pcbops/stackup.js";
export type * from "./pcbops/types.js";
