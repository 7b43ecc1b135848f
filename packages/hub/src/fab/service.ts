// Writing order files, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { Author } from "@gavrovesk/protocol/events";

/** A board manufacturer, as the registry describes it. */
export interface Fab {
  id: string;
  name: string;
}

export interface FabOutputs {
  fab(projectId: string): Promise<Fab>;
  sourcingDistributor(projectId: string): Promise<string | null>;
  settings(projectId: string): Promise<unknown>;
  setSettings(projectId: string, patch: unknown): Promise<unknown>;
  write(projectId: string, request: unknown, by: Author): Promise<unknown>;
  profile(projectId: string): Promise<unknown>;
  setProfile(projectId: string, patch: unknown, options: { reset: boolean }): Promise<unknown>;
  notes(projectId: string, target: "board" | "panel"): Promise<unknown>;
}
