// Electromagnetic models cut out of a board: RF feeds and antennas.
export {
  armCopper,
  armNetAt,
  armReach,
  canRadiate,
  EM_DETAIL,
  type EmAntennaSpec,
  type EmArm,
  emAntennaModel,
  findPad,
  isAntennaModule,
  isGroundTie,
  sheetOf,
} from "./em/antenna.js";
export { crossedOut, SLACK } from "./em/crossed.js";
export { type EmFeedSpec, emFeedModel, emLeftCopper } from "./em/feed.js";
export type { StackPly } from "./em/frame.js";
export {
  antennaFineMesh,
  EM_ANTENNA_MESH,
  EM_ANTENNA_REFINE,
  EM_SCHEMA,
  type EmAntennaModel,
  type EmBand,
  type EmBarrel,
  type EmFeedModel,
  type EmLayer,
  type EmMesh,
  type EmModel,
  EmModelError,
  type EmPly,
  type EmPort,
  type EmRole,
  type EmShape,
  emToBoard,
  feedFineMesh,
  leftText,
  quarterWave,
  r6,
} from "./em/model.js";
export { antennaPort, farEdge, outerEdge, type PadEdge, portWay } from "./em/port.js";
export {
  type CopperSource,
  coveredCells,
  drawingRings,
  drawnCopper,
  GRAPHIC,
  inShape,
  padRings,
  polyArea,
  type RegionCopper,
  type RegionOptions,
  regionCopper,
  ringGap,
  shapeGap,
} from "./em/region.js";
