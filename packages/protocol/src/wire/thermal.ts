// Thermal analysis.

import type { Empty } from "./empty.js";

export interface ThermalMethods {
  "thermal.run": { params: { projectId: string; caseId: string }; result: unknown };
  "thermal.result": { params: { projectId: string; caseId: string }; result: unknown };
  "thermal.latest": { params: { projectId: string }; result: unknown };
  "thermal.cancel": { params: { projectId: string }; result: Empty };
}
