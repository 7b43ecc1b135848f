// The manufacturing profile: what will be ordered from which fab. Until somebody sets one, a seed read from the board
// stands in for it, and says of every value where it comes from.

export { COPPER_SIDES, copperTexts, otherWeights } from "./profile/copper.js";
export { numberFindings, profileFindings } from "./profile/findings.js";
export { applyProfilePatch, profileOptions, profilePatchSchema, profileSchema } from "./profile/patch.js";
export { asksForOther, finishLabel, type SeedBasis, seedProfile } from "./profile/seed.js";
