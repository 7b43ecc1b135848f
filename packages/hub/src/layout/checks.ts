// The checks of the layout rules, phase by phase. All are pure: what KiCad had to tell arrives in the facts. A rule
// that has neither a hit nor a skip counts as passed, so one that could not look must say so with a skip.

export { fixedHits, waitingForEdge } from "./checks/edges.js";
export { floorplanFor, modelFrom, pinnedParts, plannedPins, regionAreas, withBlocksNow } from "./checks/floor.js";
export { limitOf, overlays } from "./checks/overlays.js";
export { asPlaced, isServed, suppliesAt, supplyPins } from "./checks/passives.js";
export { checkPhase, phaseCheck } from "./checks/phases.js";
export { type PlacementFacts, pinName, placementFacts } from "./checks/placed.js";
export { edgesOf, partsOf, yardsOf } from "./checks/survey.js";
export { hit, RANK } from "./checks/verdicts.js";
