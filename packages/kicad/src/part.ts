// Parts that no library holds: their symbol, their footprint, and the checks before they are saved.

export {
  checkPart,
  clipSegment,
  detectPitch,
  footprintText,
  isThru,
  type LandPad,
  type LandPattern,
  type PartCheck,
} from "./part/footprint.js";
export {
  describeSymbol,
  footprintId,
  layoutUnit,
  type PartPin,
  type PartSpec,
  type PinSide,
  pinSides,
  symbolForm,
  symbolLibrary,
  type UnitLayout,
} from "./part/symbol.js";
