// The simulation setups document. Its records are in the protocol package, for the screens edit them too.

export { contentOf, diffSim, emptySim, parseSim, serializeSim } from "./model/file.js";
export { analysisText, megahertz, renderSim } from "./model/markdown.js";
export { applySimOps, benchOpSchema, setupOpSchema } from "./model/ops.js";
export { SIM_JSON, SIM_MD, SIM_SPEC } from "./model/spec.js";
