// Asks which files KiCad holds.

import { entryOf } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { heldByKicad, openInKicad as heldOf } from "../../kicad/held.js";

/** All files of the project that KiCad holds now. */
export async function allHeld(hub: Hub, projectId: string): Promise<ReadonlySet<string>> {
  const project = entryOf(hub.state.projects, projectId);
  return project ? heldByKicad(project.root, hub.opts.kicadRunning) : new Set();
}

/** Those of the given files that KiCad holds now. */
export async function kicadHolds(hub: Hub, projectId: string, files: readonly string[]): Promise<string[]> {
  const project = entryOf(hub.state.projects, projectId);
  if (!project || files.length === 0) return [];
  const found = await hub.designOrNull(projectId);
  return heldOf(project.root, files, hub.opts.kicadRunning, found?.design);
}
