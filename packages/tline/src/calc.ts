// The line calculator, the entry of this package: from a stackup and a line's dimensions to its impedance, or from a
// target to a width or gap. A field solve holds the thread for a tenth of a second and more. Every refusal is an error
// whose message is a sentence for the person or the agent.

export { buildLine } from "./calc/build.js";
export { calc, dispersion, PS_PER_MM } from "./calc/calc.js";
export { beyondBound, SYNTH_TOL, searchRange, startingValue, zOf } from "./calc/search.js";
export { copperNumber, resolveStackup } from "./calc/stackup.js";
