// Finds places for one part on a board: beside the pin that it serves, inside a region, or anywhere its copper keeps
// clear of everything else; and the moves that line parts up. Nothing is written. What can't be done is thrown as a
// sentence for the agent. A rotation is the part's final angle; offsets are from its position.

export { type ArmField, areasRound, armFields, withArms } from "./slots/antennas.js";
export {
  barredBy,
  type Compass,
  farFrom,
  offsets,
  placeNear,
  pullsOn,
  pullTo,
  type SlotOptions,
} from "./slots/beside.js";
export { keptOff, type OffCopper, offEdge, offPads, tracksOn, yielding } from "./slots/copper.js";
export { acrossFeeds, feedLines, feedsBeside, WAY_ROUND } from "./slots/feeds.js";
export { type FitSpot, fitsFor } from "./slots/fit.js";
export { isFine, isManyPinned, padsBefore, roomAtPins } from "./slots/lines.js";
export { boxPrinted, marksBeyond } from "./slots/print.js";
export { drawnKeepout, keepoutIn, type Printed, printedCopper, printedField, printedRoom } from "./slots/printed.js";
export { type Area, bestSpot, type PartSpot, type Pull, SPOT_GRID, type SpotOptions, spotFor } from "./slots/region.js";
export { inTheWay } from "./slots/room.js";
export { alignMoves, distributeMoves, type Move } from "./slots/rows.js";
export { belongsOnBack, isBehind, onBack } from "./slots/sides.js";
export {
  type Blocker,
  boardTest,
  boxTaken,
  clearPlaces,
  drilledPads,
  extents,
  hasFingers,
  holds,
  isDrilled,
  movedBox,
  padAfter,
  padBox,
  partsOf as standingParts,
  ROTATIONS,
  sideOfPad,
  TIGHT_GAP,
  turn,
} from "./slots/taken.js";
