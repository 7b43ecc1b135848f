// Gives a placed part another library symbol and keeps all its connections: `planSwap` forecasts, `swapSymbol` carries
// out, `checkCarry` holds KiCad's netlist to it.

export { checkCarry, type PinNets } from "./swap/carry.js";
export {
  type Attachment,
  attachedAt,
  type LabelRef,
  labelFor,
  type NetLabel,
  type Strand,
  strandAt,
} from "./swap/connections.js";
export {
  type Bounds,
  bodyBox,
  crosses,
  inside,
  overlaps,
  powerRotation,
  route,
  type Segment,
  simplify,
  touches,
  within,
} from "./swap/paths.js";
export {
  blank,
  byNumber,
  type CarriedPin,
  carriedPads,
  clash,
  type LibraryPin,
  type PinPlan,
  type PinSide,
  pinName,
  planPins,
  uniqueByNumber,
} from "./swap/pinplan.js";
export {
  type FieldChange,
  isConnected,
  libraryPins,
  type NewSymbol,
  namesPart,
  newSymbol,
  type PlacedUnit,
  pinLabel,
  placedUnits,
  planSwap,
  refusedFor,
  retarget,
  type SwapContext,
  type SwapPlan,
  type SwapRequest,
  setFields,
  unitCount,
} from "./swap/plan.js";
export { fieldsOnSheet, type SymbolSwap, swapSymbol } from "./swap/replace.js";
export { type MovedPin, type PowerToPlace, swapOnSheet } from "./swap/rewire.js";
