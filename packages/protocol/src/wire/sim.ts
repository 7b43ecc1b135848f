// Circuit simulation, and the setups of all analyses.

import type { Empty } from "./empty.js";
import type { RunProgress } from "./runs.js";

export interface SimMethods {
  "sim.status": { params: Empty; result: unknown };
  "sim.health": { params: { projectId: string }; result: unknown };
  "sim.read": { params: { projectId: string }; result: unknown };
  "sim.edit": { params: { projectId: string; ops: readonly unknown[] }; result: unknown };
  "sim.undoTurn": { params: { threadId: string; turnId: string; redo?: boolean }; result: unknown };
  "sim.run": { params: { projectId: string; benchId: string }; result: unknown };
  "sim.runSetup": { params: { projectId: string; setupId: string; analysis?: "tune" | "match" }; result: unknown };
  "sim.rfLatest": { params: { projectId: string; setupId: string }; result: unknown };
  /** Stops the setup's run, or without one the bench's. */
  "sim.cancel": { params: { projectId: string; setupId?: string; benchId?: string }; result: Empty };
  "sim.vectors": { params: { run: string; probes?: readonly string[]; points?: number }; result: unknown };
  "sim.list": { params: { projectId: string }; result: unknown };
  "sim.plot": { params: { projectId: string; setupId: string }; result: unknown };
  "sim.smith": { params: { projectId: string; setupId: string }; result: unknown };
  "sim.polar": { params: { projectId: string; setupId: string }; result: unknown };
  "sim.overlay": {
    params: { projectId: string; setupId: string; layer?: string | null; view?: "field" | null };
    result: unknown;
  };
  "sim.running": { params: { projectId: string }; result: RunProgress[] };
}
