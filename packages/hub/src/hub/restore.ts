// Taking the design back to an earlier version, or one change out of it; checkpoints; and new revision folders.

import type { EditorBoard } from "../design/types.js";
import type { Hub } from "../hub.js";
import { notBuilt } from "./core.js";
import type { OwnRestoreResult, RestoreRequest, RestoreResult } from "./types.js";

/** The person's restore, Undo or Redo. */
export async function restore(
  _hub: Hub,
  _projectId: string,
  _to: string,
  _request: RestoreRequest = {},
): Promise<RestoreResult> {
  throw notBuilt("Restoring versions");
}

/** The version that the recorded change starting at `before` made, or null. */
export async function changeFrom(_hub: Hub, _projectId: string, _before: string): Promise<string | null> {
  throw notBuilt("Restoring versions");
}

/** The restore itself, for a caller that holds the project's section; `viaKicad` are files that KiCad reloads after. */
export async function restoreNow(
  _hub: Hub,
  _projectId: string,
  _to: string,
  _request: RestoreRequest,
  _viaKicad: readonly string[],
  _board: EditorBoard | null,
): Promise<RestoreResult> {
  throw notBuilt("Restoring versions");
}

/** An agent takes back its own steps of the running turn. */
export async function restoreOwn(_hub: Hub, _threadId: string, _to: string): Promise<OwnRestoreResult> {
  throw notBuilt("Restoring versions");
}

/** Names a version; without one, the design as it is now. */
export async function createCheckpoint(
  _hub: Hub,
  _projectId: string,
  _name: string,
  _commit: string | null = null,
): Promise<{ checkpointId: string; commit: string }> {
  throw notBuilt("Saving versions");
}

export async function removeCheckpoint(_hub: Hub, _projectId: string, _checkpointId: string): Promise<void> {
  throw notBuilt("Removing saved versions");
}

/** Makes a new folder beside the project from a version, and opens it as a project. */
export async function forkRevision(
  _hub: Hub,
  _projectId: string,
  _commit: string,
  _folder: string,
): Promise<{ projectId: string; root: string }> {
  throw notBuilt("Starting a revision");
}
