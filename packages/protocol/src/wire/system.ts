// This computer's setup, and what it keeps of a project.

import type { Empty } from "./empty.js";

export interface SystemMethods {
  "system.status": { params: { refresh?: boolean }; result: SystemState };
  "system.act": { params: { item: string; action: string; value?: string }; result: SystemState };
  "system.installs": { params: Empty; result: unknown };
  "project.info": { params: { projectId: string }; result: unknown };
}

export type SystemState = unknown;
