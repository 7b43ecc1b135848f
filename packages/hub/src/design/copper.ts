// Puts copper on a board and takes it off, in memory: zones, tracks, pairs, searched connections, vias and removals.

export type { CopperExpectation, CopperPlan, CopperSettings, NetGeometry } from "./copper/types.js";
