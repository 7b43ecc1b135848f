// Writing order files, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { Author } from "@gavrovesk/protocol/events";
import type { Fab } from "./registry.js";

export interface FabOutputs {
  fab(projectId: string): Promise<Fab>;
  sourcingDistributor(projectId: string): Promise<string | null>;
  settings(projectId: string): Promise<never>;
  setSettings(projectId: string, patch: unknown): Promise<never>;
  write(projectId: string, request: unknown, by: Author): Promise<never>;
  profile(projectId: string): Promise<never>;
  setProfile(projectId: string, patch: unknown, options: { reset: boolean }): Promise<never>;
  notes(projectId: string, target: "board" | "panel"): Promise<never>;
}
