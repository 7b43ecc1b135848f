// Proposes a region on the board for each block that does not stand on it yet.

export { fits, fromBox, rectGap, toBox } from "./floorplan/boxes.js";
export { type Floorplan, proposeFloorplan } from "./floorplan/propose.js";
export type { FloorInput } from "./floorplan/sections.js";
