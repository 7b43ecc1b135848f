// What the design steps call of the edit pipelines, the router and the layout plan's helpers, in one place. What is not
// built yet refuses with a sentence; once its module stands, its function here gives way to a re-export of the module's.

import type { PartSpec } from "@gavrovesk/kicad/part";
import type { LibraryWrites, MadePart, PcbOp } from "../design/types.js";
import type { ClassRow, LayoutRecord } from "../layout/model.js";
import type { LayoutFacts } from "../layout/walk.js";
import { notBuilt } from "./core.js";
import type { LibraryIndex } from "./interfaces.js";

export { ApplyRefused, applyPlan, parseApplySource } from "../design/apply.js";
export { makeNewProject } from "../design/newproject.js";
export { drawRouteStep, editPcb, newFaults, stepsOnBoard } from "../design/pcbedit.js";
export { PLACING, parsePcbOps } from "../design/pcbops.js";
export { connectionChanges, editSchematic, netlistOf, partChanges } from "../design/schedit.js";
export { findFootprint, swapPart } from "../design/swap.js";
export { NEWER_PCB, pcbGate } from "../layout/gate.js";

// layout/place, layout/walk: operations on whole regions

/** The operations that another stands for, or the sentence that refuses it. */
export type Expansion = { ops: PcbOp[]; notes: string[] } | string;

export function classProposal(_facts: LayoutFacts, _layout: LayoutRecord): ClassRow[] {
  throw notBuilt("The layout plan");
}

export function blockOps(
  _facts: LayoutFacts,
  _layout: LayoutRecord,
  _proposal: readonly ClassRow[],
  _region: string,
): Expansion {
  throw notBuilt("Placing whole regions");
}

export function replicateOps(
  _facts: LayoutFacts,
  _layout: LayoutRecord,
  _proposal: readonly ClassRow[],
  _from: string,
  _to?: readonly string[],
): Expansion {
  throw notBuilt("Repeating a placement");
}

export function replicateCopperOps(
  _facts: LayoutFacts,
  _layout: LayoutRecord,
  _proposal: readonly ClassRow[],
  _from: string,
  _to?: readonly string[],
): Expansion {
  throw notBuilt("Repeating copper");
}

// design/parts: parts made for a project, in a folder of the hub's home

/** The name of a project's own parts library. */
export function libraryName(_project: string): string {
  throw notBuilt("Making parts");
}

/** The KiCad syntax of a project's new parts. */
export async function projectSyntax(_root: string, _library: string): Promise<{ symbols: 9 | 10; footprints: 9 | 10 }> {
  throw notBuilt("Making parts");
}

export async function makePart(_input: {
  spec: PartSpec;
  library: string;
  cli: string | null;
  dir: string;
  index: LibraryIndex | null;
  kicad: { symbols: 9 | 10; footprints: 9 | 10 };
}): Promise<MadePart> {
  throw notBuilt("Making parts");
}

export async function readMadePart(_dir: string, _partId: string): Promise<MadePart | null> {
  throw notBuilt("Making parts");
}

export async function partPreviews(
  _dir: string,
  _part: MadePart,
): Promise<{ symbolSvg: string | null; footprintSvg: string | null }> {
  throw notBuilt("Making parts");
}

/** What puts a made part into the library of a project folder. Writes nothing. */
export async function savePlan(_root: string, _part: MadePart, _overwrite?: boolean): Promise<LibraryWrites> {
  throw notBuilt("Saving parts");
}
