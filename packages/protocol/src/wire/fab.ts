// Fabs, their rules and stackups, and order files.

export interface FabMethods {
  "fab.get": { params: { projectId: string }; result: unknown };
  "fab.set": { params: { projectId: string; patch: unknown }; result: unknown };
  "fab.outputs": {
    params: { projectId: string; request: { target: "board" | "panel"; folder?: string } };
    result: unknown;
  };
  /** The rules of the project's fab, or without a project those of `fab`. */
  "fab.rules": { params: { projectId?: string; fab?: string }; result: unknown };
  "fab.profile": { params: { projectId: string }; result: unknown };
  "fab.setProfile": { params: { projectId: string; patch?: unknown; reset?: boolean }; result: unknown };
  "fab.notes": { params: { projectId: string; target?: "board" | "panel" }; result: unknown };
  "design.stackup": { params: { projectId: string }; result: unknown };
}
