/** Footprints on a board, exactly as KiCad itself would save them: placed from a library, turned, flipped and moved. */
export {
  arcCentre,
  arcMid,
  type FootprintPlacement,
  Frame,
  flipEffects,
  libTextAngle,
  roundDiv,
  setChild,
  unboard,
  vectorAngle,
} from "./footprint/frame.js";
export {
  alignedText,
  compareDrawn,
  type PlacedDrawing,
  placeArc,
  placeDimension,
  placeDrawing,
  placeText,
  placeZone,
  resize,
} from "./footprint/items.js";
export { libraryCopy } from "./footprint/libcopy.js";
export { flipPrimitive, type PadNetSpec, padShapeRank, placePad, placePadAt, unplacePad } from "./footprint/pads.js";
export {
  ATTRS,
  addedField,
  type BoardNaming,
  DEFAULT_FIELD_STYLE,
  DRAWING_KINDS,
  defaultField,
  type FieldStyle,
  type FootprintFlags,
  inBoardSyntax,
  type KeptForms,
  MANDATORY,
  type PlaceFootprintInput,
  placeFootprint,
  withFlags,
} from "./footprint/place.js";
export {
  boxAgain,
  flippedText,
  moveFootprint,
  rectCorners,
  type TurnOptions,
  turnFootprint,
  turnZone,
  unplaceDimension,
  unplaceDrawing,
  unplaceText,
} from "./footprint/turn.js";
