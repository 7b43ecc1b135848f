// The layout plan.

import type { PhaseId } from "../layout.js";

export interface LayoutMethods {
  "layout.read": { params: { projectId: string }; result: unknown };
  "layout.edit": { params: { projectId: string; ops: readonly unknown[] }; result: unknown };
  "layout.check": { params: { projectId: string; group: PhaseId }; result: unknown };
  "layout.waive": {
    params: { projectId: string; rule: string; target: string; reason?: string };
    result: { rev: number; id: string };
  };
  "layout.undoTurn": { params: { threadId: string; turnId: string; redo?: boolean }; result: unknown };
  "layout.at": { params: { projectId: string; commit: string }; result: unknown };
  /** Null: the last revision that could be read. */
  "layout.restore": { params: { projectId: string; commit: string | null }; result: unknown };
}
