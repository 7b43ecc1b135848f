// The layout plan. Its records are in the folder `layout`.

import type { ReadError } from "../brief.js";
import type { LayoutItem, LayoutRecord } from "../layout/document.js";
import type { LayoutOp } from "../layout/ops.js";
import type { LayoutStatus, PhaseCheck } from "../layout/status.js";
import type { PhaseId } from "../layout.js";
import type { DocEditResult, TurnUndone } from "./documents.js";

export interface LayoutMethods {
  "layout.read": { params: { projectId: string }; result: LayoutReading };
  "layout.edit": { params: { projectId: string; ops: readonly LayoutOp[] }; result: DocEditResult<LayoutItem> };
  "layout.check": { params: { projectId: string; group: PhaseId }; result: PhaseCheck | null };
  "layout.waive": {
    params: { projectId: string; rule: string; target: string; reason?: string };
    result: { rev: number; id: string };
  };
  /** On the board. Null where it has no such net; absent where KiCad doesn't tell. */
  "layout.netClass": { params: { projectId: string; net: string }; result: { netClass?: string | null } };
  "layout.undoTurn": { params: { threadId: string; turnId: string; redo?: boolean }; result: TurnUndone };
  "layout.at": { params: { projectId: string; commit: string }; result: LayoutRecord | null };
  /** Null: the last revision that could be read. */
  "layout.restore": { params: { projectId: string; commit: string | null }; result: { rev: number } };
}

export interface LayoutReading {
  /** The last valid revision while the file is missing or does not read. */
  layout: LayoutRecord;
  source: "json" | "none";
  missing: boolean;
  invalid: ReadError | null;
  status: LayoutStatus;
}
