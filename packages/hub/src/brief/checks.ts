// What can be found out about a part candidate from KiCad's libraries, earlier boards, its datasheet and the design.

export { blockersOf } from "./checks/blockers.js";
export { checkCandidate } from "./checks/candidate.js";
export type { CandidateCheckEnv, CheckEnv } from "./checks/env.js";
export {
  namesMpn,
  type PlacedPart,
  partMpn,
  placedByValue,
  placedRefs,
  sameMpn,
} from "./checks/mpn.js";
export { bodyOf, packageMount, packageSize } from "./checks/packages.js";
