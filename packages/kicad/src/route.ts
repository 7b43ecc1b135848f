// Copper as routing and copper edits see it.
export {
  arcPoints,
  type CopperItem,
  copperItems,
  itemId,
  netOf,
  type OpenEnd,
  openEnds,
  pointSegment,
  toItem,
  xyOf,
} from "./route/copper.js";
