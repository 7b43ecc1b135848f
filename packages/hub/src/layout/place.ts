// The board operations that stand for many: placing a region's blocks, and repeating one copy of a sheet on the others.
// Each function answers the plain operations to run in its stead, and writes nothing.

export { blockOps } from "./place/block.js";
export { replicateCopperOps, replicateOps } from "./place/copies.js";
export { farFromPins } from "./place/served.js";
