// The manufacturing profile: what will be ordered from which fab. What nobody has chosen follows the board, by a seed
// that says of every value where it comes from.

export { changeChoices, chosenProfile } from "./profile/choices.js";
export { COPPER_SIDES, copperTexts, otherWeights } from "./profile/copper.js";
export { numberFindings, profileFindings } from "./profile/findings.js";
export { applyProfilePatch, profileOptions, profilePatchSchema, profileSchema } from "./profile/patch.js";
export { finishLabel, finishOfBoard, type SeedBasis, seedProfile } from "./profile/seed.js";
