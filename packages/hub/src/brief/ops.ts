// Every change to a Brief is a list of operations, which apply in order to a copy: all of them, or none.

export { OpError } from "../docstore/ops.js";
export { applyOne, applyOps, type BriefApplyResult } from "./ops/apply.js";
export { affirm, PERSONS_QUESTION, personsDecision, theirs } from "./ops/person.js";
export type { BriefEditContext } from "./ops/step.js";
