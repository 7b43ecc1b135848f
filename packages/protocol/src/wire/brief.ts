// The Brief.

export interface BriefMethods {
  "brief.read": { params: { projectId: string }; result: unknown };
  "brief.edit": { params: { projectId: string; ops: readonly unknown[] }; result: unknown };
  "brief.undoTurn": { params: { threadId: string; turnId: string; redo?: boolean }; result: unknown };
  "brief.accept": { params: { threadId: string; turnId: string }; result: unknown };
  "brief.markdown": { params: { projectId: string }; result: { text: string } };
  "brief.index": { params: { projectId: string }; result: unknown };
  "brief.at": { params: { projectId: string; commit: string }; result: unknown };
  /** Null: the last revision that could be read. */
  "brief.restore": { params: { projectId: string; commit: string | null }; result: unknown };
  "brief.importEdited": { params: { projectId: string }; result: { rev: number } };
}
