// The router's searches, each in a thread of its own, and the plan that says what they route and when.

export { layersFor, type PlannedStep, proposePlan } from "./connectpool/plan.js";
export {
  activeStep,
  leftToPlanes,
  missingPlanes,
  ownLinks,
  planesDone,
  type StepProgress,
  stepParts,
  stepProgress,
} from "./connectpool/progress.js";
export { connectOffLoop, freedOffLoop, routeOffLoop } from "./connectpool/threads.js";
