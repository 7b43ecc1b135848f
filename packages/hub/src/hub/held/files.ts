// Asks which files KiCad holds.

import { entryOf } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { editorsSince, heldByKicad, openInKicad as heldOf } from "../../kicad/held.js";

/** Whether a file is of a project's own libraries: a symbol library, a footprint, or a table of such. */
export const isOfLibrary = (path: string): boolean => /\.kicad_(?:sym|mod)$|(?:^|\/)(?:fp|sym)-lib-table$/.test(path);

/** Stands for all libraries: KiCad's editors lock none that they have open. */
const LIBRARIES = "libraries";

/** All files of the project that KiCad may hold now, for `mayHold`. */
export async function allHeld(hub: Hub, projectId: string): Promise<ReadonlySet<string>> {
  const project = entryOf(hub.state.projects, projectId);
  if (!project) return new Set();
  const running = hub.opts.kicadRunning ?? editorsSince;
  const held = await heldByKicad(project.root, running);
  return (await running()) === false ? held : held.add(LIBRARIES);
}

export const mayHold = (held: ReadonlySet<string>, path: string): boolean =>
  held.has(path) || (isOfLibrary(path) && held.has(LIBRARIES));

/** Those of the given files that KiCad holds now. */
export async function kicadHolds(hub: Hub, projectId: string, files: readonly string[]): Promise<string[]> {
  const project = entryOf(hub.state.projects, projectId);
  if (!project || files.length === 0) return [];
  const found = await hub.designOrNull(projectId);
  return heldOf(project.root, files, hub.opts.kicadRunning, found?.design);
}
