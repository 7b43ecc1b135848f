// Panels, and KiKit, which builds them.

import type { AssemblyType, FabFinding } from "./fab.js";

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

/** How a board is laid out on a panel. Lengths are mm. */
export interface PanelSettings {
  version: 1;
  /** Kept equal to the fab profile's. */
  assembly: AssemblyType;
  layout: {
    rows: number;
    cols: number;
    spacing: number;
    rotation: 0 | 90 | 180 | 270;
    /** Every other row or column gets a further half turn. */
    alternate: "none" | "rows" | "cols" | "both";
  };
  cuts: {
    type: "mousebites" | "vcut";
    drill: number;
    pitch: number;
    /** Of the holes from the board's edge, positive into the board. */
    offset: number;
    /** How far the holes run on past each end of a tab. */
    prolong: number;
    /** Of copper from a V-cut. */
    clearance: number;
  };
  /** A `count` of 0 leaves it to the edge's length, or makes two fixed tabs. */
  tabs: { type: "clear-edge" | "fixed" | "full"; width: number; count: number; partClearance: number };
  /** A `gap` of null is the boards' spacing. */
  rails: { type: "top-bottom" | "left-right" | "frame" | "none"; width: number; gap: number | null };
  /** The offsets count from the panel's corners. */
  tooling: { count: 0 | 3 | 4; diameter: number; hoffset: number; voffset: number; maskMargin: number };
  fiducials: { count: 0 | 3 | 4; copper: number; opening: number; hoffset: number; voffset: number };
  /** On the rail. */
  text: string;
  millRadius: number;
  /** How far past the outline parts are taken along; null: as far as they reach. */
  sourceTolerance: number | null;
  /** The stem of the panel's files; null: the board's with "-panel". */
  name: string | null;
}

export type PanelPatch = {
  [Key in Exclude<keyof PanelSettings, "version">]?: Partial<PanelSettings[Key]>;
};

/** The build that was last saved into the project. */
export interface SavedPanel {
  at: number;
  buildId: string;
  /** The hash of the board's files that it was made from. */
  sourceSha: string;
  /** In the project. */
  files: string[];
}

export interface PanelStatus {
  settings: PanelSettings;
  /** Nobody has set any. */
  defaults: boolean;
  /** Null when the board can't be read. */
  plan: PanelPlan | null;
  planError: string | null;
  lastBuild: PanelBuild | null;
  saved: SavedPanel | null;
  /** The board has changed since the saved panel was built. */
  stale: boolean;
  /** The last build is of the board, the settings and the fab as they are now. */
  buildCurrent: boolean;
  building: boolean;
  boardSha: string | null;
}

/** The panel as the settings would make it. */
export interface PanelPlan {
  panel: { width: number; height: number; boards: number };
  findings: FabFinding[];
}

export interface PanelBuild {
  id: string;
  at: number;
  ok: boolean;
  sourceSha: string;
  settings: PanelSettings;
  /** Null when the build stopped before there was a panel to measure. */
  summary: PanelSummary | null;
  findings: FabFinding[];
  /** By role, in the build's folder. */
  files: Partial<Record<"preset" | "pcb" | "pro" | "dru" | "resolved" | "drc" | "preview", string>>;
}

/** What was measured on a built panel. */
export interface PanelSummary {
  boards: number;
  width: number;
  height: number;
  /** In words. */
  rails: string;
  tabs: number;
  mouseBites: number;
  vcuts: number;
  /** Of both sides. */
  fiducials: number;
  toolingHoles: number;
  toolingDrill: number | null;
  fiducialCopper: number | null;
  fiducialOpening: number | null;
  footprints: number;
}
