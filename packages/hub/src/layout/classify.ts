// Proposes a design's net classes and groups from its netlist and its Brief, with the evidence for each.

export { briefCurrents, briefLoads, currentOfNets, loadOf, type PartLoads } from "./classify/currents.js";
export { type ProposedGroup, proposeGroups } from "./classify/groups.js";
export { INTERFACES, interfaceOf, isFree, isOnlyReported } from "./classify/interfaces.js";
export { ownName, pinFn, railKey, railVolts, SWITCH_PIN } from "./classify/names.js";
export { findPairs } from "./classify/pairs.js";
export { type ClassInput, type ClassProposal, type ProposedClass, proposeClasses } from "./classify/rows.js";
