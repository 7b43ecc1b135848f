// The steps that change a schematic or a board, for a chat's agent or for the person: where the change is made, who may
// make it, and how it is recorded. The checks by KiCad and the writing are the edit pipelines'.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { NewFile, NewProject, PcbOp, SheetOp } from "../design/types.js";
import type { Hub } from "../hub.js";
import type { BoardSide } from "../layout/model.js";
import { notBuilt } from "./core.js";
import type { Kept, PcbOutcome, Routable, SchOutcome } from "./types.js";

export async function editSchematic(
  _hub: Hub,
  _projectId: string,
  _threadId: string | null,
  _sheet: string | null,
  _ops: readonly SheetOp[],
  _files: readonly NewFile[] = [],
): Promise<SchOutcome> {
  throw notBuilt("Editing schematics");
}

/** The step itself, for a caller that holds the project's section. */
export async function schStep(
  _hub: Hub,
  _projectId: string,
  _threadId: string | null,
  _sheet: string | null,
  _ops: readonly SheetOp[],
  _files: readonly NewFile[] = [],
): Promise<Kept<SchOutcome>> {
  throw notBuilt("Editing schematics");
}

/** `ops` as the agent sent them. `apply` false writes and records nothing. */
export async function editPcb(
  _hub: Hub,
  _projectId: string,
  _threadId: string | null,
  _ops: readonly unknown[],
  _apply: boolean,
): Promise<PcbOutcome> {
  throw notBuilt("Editing boards");
}

/** The step itself, for a caller that holds the project's section; `gate` answers a refusal or null. */
export async function pcbStep(
  _hub: Hub,
  _projectId: string,
  _threadId: string | null,
  _ops: readonly PcbOp[],
  _apply: boolean,
  _gate: () => Promise<string | null>,
  _signal?: AbortSignal,
): Promise<Kept<PcbOutcome>> {
  throw notBuilt("Editing boards");
}

/** Makes a KiCad project in a project folder that has none. */
export async function createProject(
  _hub: Hub,
  _projectId: string,
  _threadId: string | null,
  _input: { name?: string; layers?: number; kicad?: number },
): Promise<NewProject> {
  throw notBuilt("Creating KiCad projects");
}

/** Where the router gets stuck on the board's open connections; null when it needs longer than the caller can wait. */
export async function routable(
  _hub: Hub,
  _projectId: string,
  _threadId: string | null,
  _board: BoardFile,
  _net?: string,
): Promise<Routable | null> {
  throw notBuilt("The check of what can be routed");
}

/** Places where a part would fit, nearest first. */
export async function fits(
  _hub: Hub,
  _projectId: string,
  _board: BoardFile,
  _ref: string,
  _side?: BoardSide,
  _near?: string,
): Promise<readonly unknown[]> {
  throw notBuilt("The search for a part's place");
}
