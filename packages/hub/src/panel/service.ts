// Building panels, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { Author } from "@gavrovesk/protocol/events";
import type { Fab } from "../fab/registry.js";

export interface PanelService {
  /** The fab that the project's board follows. */
  fab(projectId: string): Promise<Fab | undefined>;
  status(projectId: string): Promise<unknown>;
  set(projectId: string, patch: unknown, options: { replace: boolean }): Promise<unknown>;
  buildForPerson(projectId: string): Promise<unknown>;
  save(
    projectId: string,
    by: Author,
    options: { buildId?: string; force: boolean; overwrite: boolean },
  ): Promise<unknown>;
  file(projectId: string, buildId: string, role: string): Promise<string | null>;
  /** The KiKit for the KiCad of the project's board. */
  kikit(projectId: string): Promise<KikitState>;
  /** A copy of a build's board whose 3D models can be found. */
  board3d(projectId: string, buildId: string): Promise<string>;
  cacheDir(projectId: string): string;
}

export interface KikitState {
  status: { state: string; error: string | null };
  kicad: { major: number } | null;
}
