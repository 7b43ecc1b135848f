// What the design steps call of the edit pipelines, the router and the layout plan's helpers, in one place. What is not
// built yet refuses with a sentence; once its module stands, its function here gives way to a re-export of the module's.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { PartSpec } from "@gavrovesk/kicad/part";
import type { ApplySource, ThreadMode } from "@gavrovesk/protocol/events";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import type {
  LibraryWrites,
  MadePart,
  PcbEditInput,
  PcbEditResult,
  PcbOp,
  SheetOp,
  StepMove,
} from "../design/types.js";
import type { ClassRow, LayoutRecord, RoutingStep } from "../layout/model.js";
import type { LayoutFacts } from "../layout/walk.js";
import { notBuilt } from "./core.js";
import type { EmService, Fab, LibraryIndex } from "./interfaces.js";

export { connectivity } from "@gavrovesk/kicad/connectivity";
export { padByName, ripUpSet } from "@gavrovesk/kicad/route";
export { makeNewProject } from "../design/newproject.js";
export { PLACING, parsePcbOps } from "../design/pcbops.js";
export { connectionChanges, editSchematic, netlistOf, partChanges } from "../design/schedit.js";
export { findFootprint, swapPart } from "../design/swap.js";
export { type FitSpot, fitsFor } from "../layout/slots.js";

// design/pcbedit, layout/gate

export const NEWER_PCB =
  "Not done: the board is in a format newer than KiCad 10’s; pcb_edit writes KiCad 9 and 10 boards. Reads and checks work.";

/** The sentence that refuses a call as a whole, or null. */
export function pcbGate(
  _layout: LayoutRecord,
  _ops: readonly unknown[],
  _context: { mode: ThreadMode; apply: boolean; writable: boolean },
): string | null {
  throw notBuilt("Editing boards");
}

export async function editPcb(_input: PcbEditInput): Promise<PcbEditResult> {
  throw notBuilt("Editing boards");
}

/** The DRC findings after a change that it must not add. */
export function newFaults(_before: readonly Finding[], _after: readonly Finding[]): Finding[] {
  throw notBuilt("Editing boards");
}

/** The routing steps whose state the board tells otherwise than the layout plan. */
export function stepsOnBoard(_layout: LayoutRecord, _board: BoardFile): StepMove[] {
  throw notBuilt("The layout plan");
}

/** How wide a net's copper is to be and how far from others, in mm. */
export interface CopperSettings {
  geometry(net: string | null): { width: number; clearance: number };
  edge: number;
}

export function copperSettings(_layout: LayoutRecord, _project: string | null): CopperSettings {
  throw notBuilt("Reading the board's copper settings");
}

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

// layout/routestep, design/connectpool: the router

/** A routing step as the router takes it: plain data, and how far copper keeps off, in mm. */
export interface RouterInput {
  spec: { nets: readonly string[]; budget?: number; [field: string]: unknown };
  rules: { clearance(net: string | null): number; edge: number };
}

export interface Routed {
  routed: readonly { net: string; [field: string]: unknown }[];
  failed: readonly { net: string; from: string; to: string; why: string; obstacles: readonly string[] }[];
  ripped: number;
  states: number;
}

/** The first step by order that is neither done nor deferred. */
export function activeStep(_layout: LayoutRecord): RoutingStep | null {
  throw notBuilt("The layout plan");
}

/** The copper layers that no plane holds. */
export function signalLayers(_board: BoardFile, _layout: LayoutRecord): string[] {
  throw notBuilt("The layout plan");
}

/** A step made up for these nets; it is recorded nowhere. */
export function namedStep(
  _nets: readonly string[],
  _layers: readonly string[],
  _viaBudget: number | null,
): RoutingStep {
  throw notBuilt("Routing");
}

export function stepSpec(
  _step: RoutingStep,
  _layout: LayoutRecord,
  _settings: CopperSettings,
  _board: BoardFile,
): RouterInput {
  throw notBuilt("Routing");
}

/** Runs the router in a thread of its own; fails with "the run was stopped." on the signal. */
export async function routeOffLoop(
  _board: BoardFile,
  _spec: RouterInput["spec"],
  _rules: RouterInput["rules"],
  _limitMs?: number,
  _signal?: AbortSignal,
): Promise<Routed> {
  throw notBuilt("Routing");
}

/** The board operations that draw what the router found. */
export function routedOps(_result: Routed, _step: string): PcbOp[] {
  throw notBuilt("Routing");
}

/** What was drawn, then a line for each connection that was not. */
export function routeNotes(_step: RoutingStep, _result: Routed): string[] {
  throw notBuilt("Routing");
}

// design/apply: what a kept analysis result proposes

/** Its message says why a result can't be applied, and what to do. */
export class ApplyRefused extends Error {
  override name = "ApplyRefused";
}

export type ApplyStep =
  | { kind: "pcb"; ops: readonly PcbOp[]; label: string }
  | { kind: "sch"; sheet: string; ops: readonly SheetOp[]; label: string };

export interface ApplyContext {
  em: EmService;
  projectId: string;
  /** As saved, with the SHA-256 of its text. */
  board: BoardFile;
  sha: string;
  /** The schematic file that a part is drawn on. */
  sheetOf(ref: string): Promise<string | null>;
  fab?: Fab | undefined;
  /** An antenna setup's kept Tune or Match. */
  setupKept(setupId: string, kind: "tune" | "match"): Promise<{ stale: boolean; result: unknown } | null>;
}

/** Throws `ApplyRefused`. */
export function parseApplySource(_raw: unknown): ApplySource {
  throw notBuilt("Applying analysis results");
}

/** Throws `ApplyRefused`. */
export async function applyPlan(_source: ApplySource, _context: ApplyContext): Promise<ApplyStep> {
  throw notBuilt("Applying analysis results");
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
