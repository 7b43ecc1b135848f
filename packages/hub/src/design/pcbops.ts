// What the operations of a `pcb_edit` call mean: their checks, which need no board, and what those on parts, areas and
// the outline change on one. Those on copper are carried out by `copperOps`.

export {
  copperOn,
  drilledThrough,
  freshShorts,
  hasCopper,
  isArranged,
  isSearch,
  itemOps,
  itemsUnder,
  padsOnPads,
  shortLines,
  shortsAt,
  shortTexts,
  standsAt,
  thatMove,
  withLeads,
} from "./pcbops/items.js";
export { checkFields, parsePcbOps } from "./pcbops/parse.js";
export { type FabStackups, stackupFor, templatePlies } from "./pcbops/stackup.js";
export { isKind, isPcbOp, isStill, kindOf, mayBringToBack, opTarget, PCB_OPS, rowOf, stepOp } from "./pcbops/table.js";
export type * from "./pcbops/types.js";
