// Copper as routing and copper edits see it.

export { band, strip } from "./route/areas.js";
export {
  type CleanupPlan,
  cleanupSet,
  endInZone,
  looseCopper,
  overlaidSet,
  overlongSet,
  partedSet,
  viaInZone,
  withHanging,
} from "./route/cleanup.js";
export { type ConnectResult, type ConnectSpec, connectPath } from "./route/connect.js";
export {
  arcPoints,
  type CopperItem,
  copperItems,
  entersPolygon,
  isAlone,
  itemId,
  netOf,
  type OpenEnd,
  openEnds,
  toItem,
  xyOf,
} from "./route/copper.js";
export {
  boxOfShape,
  disc,
  nearestOn,
  segmentSegment,
  segmentShape,
  shapeGap,
} from "./route/distance.js";
export {
  type CopperGraph,
  type CopperNode,
  copperGraph,
  type PadNode,
  reach,
  TOUCH,
  touchesPad,
} from "./route/graph.js";
export { Heap } from "./route/heap.js";
export { isInNeck, NECK, type Necks, necksPads, PIN_NECK, placesOn, segmentsOf } from "./route/neck.js";
export { withNecks } from "./route/necked.js";
export {
  type ClearanceHit,
  type ClearanceRules,
  type Coupled,
  clearanceBetween,
  clearanceHits,
  edgeObstacles,
  HOLE_TO_HOLE,
  itemObstacles,
  keepsClear,
  type NewCopper,
  type NewSegment,
  type NewVia,
  needFrom,
  type Obstacle,
  Obstacles,
  obstacles,
  ownCopper,
  type Placed,
  partObstacles,
  placeAt,
  toldAt,
  trackObstacles,
  viaObstacles,
} from "./route/obstacles.js";
export {
  acrossPad,
  type BoardPad,
  netText,
  type PadRef,
  padByName,
  padsByName,
  padsOf,
  padsOfPart,
  padsOfPin,
} from "./route/pads.js";
export { type BuiltPair, buildPair, fittedPair, offsetLine, type PairSpec } from "./route/pair.js";
export { angleOf, DIRS, fmt, intersect, knee, mmOf, octant } from "./route/points.js";
export {
  copperCutOff,
  copperServing,
  padsOnWay,
  type RipUpOptions,
  removalsOf,
  ripUpSet,
  servedNear,
  stretches,
  teardropsOn,
  touchesArea,
} from "./route/ripup.js";
export {
  isOwnHole,
  outlinePolygon,
  type StitchSpots,
  spiral,
  stitchAlong,
  stitchArea,
  viaFits,
  viaNear,
  wholeOutline,
} from "./route/stitch.js";
export {
  type BuiltSegment,
  type BuiltTrack,
  buildTrack,
  type RouteLeg,
  type TrackSpec,
  type ViaSize,
} from "./route/tracks.js";
export { isExposed, padArea, wholePad, wholePads } from "./route/wholepads.js";
