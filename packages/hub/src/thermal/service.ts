// Thermal analysis, as its callers see it. It is not built yet: the service itself takes this file's place.

import type { ChangeContext } from "../docstore.js";

export interface ThermalService {
  run(projectId: string, caseId: string, context: ChangeContext): Promise<unknown>;
  result(projectId: string, caseId: string): Promise<unknown>;
  latest(projectId: string): Promise<unknown>;
  cancel(projectId: string): Promise<void>;
  /** One layer's heat map as a PNG. */
  raster(projectId: string, runId: string, layer: string): Promise<Uint8Array | null>;
}
