// What the design steps call of the edit pipelines, in one place.

export { ApplyRefused, applyPlan, parseApplySource } from "../design/apply.js";
export { makeNewProject } from "../design/newproject.js";
export { makePart, ownLibrary, partPreviews, projectSyntax, readMadePart, savePlan } from "../design/parts.js";
export { changeBoard, compareFindings, drawRouteStep, newFaults, REFUSING } from "../design/pcbedit.js";
export { parsePcbOps } from "../design/pcbops.js";
export { connectionChanges, editSchematic, partChanges } from "../design/schedit.js";
export { findFootprint, swapPart } from "../design/swap.js";
export { formatRefusal, pcbGate } from "../layout/gate.js";
