// Panels, and KiKit, which builds them.

export interface PanelMethods {
  "panel.get": { params: { projectId: string }; result: unknown };
  "panel.set": { params: { projectId: string; patch: unknown; replace?: boolean }; result: unknown };
  "panel.build": { params: { projectId: string }; result: unknown };
  "panel.save": {
    params: { projectId: string; buildId?: string; force?: boolean; overwrite?: boolean };
    result: unknown;
  };
  "kikit.install": { params: { projectId: string }; result: unknown };
}
