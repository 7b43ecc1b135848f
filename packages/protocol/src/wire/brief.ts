// The Brief. Its records are in the folder `brief`.

import type { Brief, BriefItem, ListKind } from "../brief/document.js";
import type { BriefOp } from "../brief/ops.js";
import type { BriefStatus } from "../brief/status.js";
import type { ReadError } from "../brief.js";
import type { DocEditResult, TurnAccepted, TurnUndone } from "./documents.js";

export interface BriefMethods {
  "brief.read": { params: { projectId: string }; result: BriefReading };
  "brief.edit": { params: { projectId: string; ops: readonly BriefOp[] }; result: DocEditResult<BriefItem> };
  /** False while the project's folder is read-only. */
  "brief.writable": { params: { projectId: string }; result: boolean };
  "brief.undoTurn": { params: { threadId: string; turnId: string; redo?: boolean }; result: TurnUndone };
  "brief.accept": { params: { threadId: string; turnId: string }; result: TurnAccepted };
  "brief.markdown": { params: { projectId: string }; result: { text: string } };
  "brief.index": { params: { projectId: string }; result: { items: BriefIndexEntry[] } };
  "brief.at": { params: { projectId: string; commit: string }; result: Brief | null };
  /** Null: the last revision that could be read. */
  "brief.restore": { params: { projectId: string; commit: string | null }; result: { rev: number } };
  "brief.importEdited": { params: { projectId: string }; result: { rev: number } };
}

export interface BriefReading {
  /** The last valid revision while the file is missing or does not read. */
  brief: Brief;
  /** "legacy": converted from a brief.md written by hand. */
  source: "json" | "legacy" | "none";
  missing: boolean;
  invalid: ReadError | null;
  status: BriefStatus;
}

export interface BriefIndexEntry {
  id: string;
  kind: ListKind;
  label: string;
  status: string | null;
}
