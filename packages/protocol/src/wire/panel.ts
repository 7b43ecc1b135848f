// Panels, and KiKit, which builds them.

import type { AssemblyType, FabFinding } from "./fab.js";

export interface PanelMethods {
  "panel.get": { params: { projectId: string }; result: PanelStatus };
  /** With `replace` the patch is laid over the defaults. */
  "panel.set": { params: { projectId: string; patch: PanelPatch; replace?: boolean }; result: PanelStatus };
  "panel.build": { params: { projectId: string }; result: PanelBuild | BlockedBuild };
  /** `force` saves a build with errors; `overwrite` saves over KiCad files that are somebody else's. */
  "panel.save": {
    params: { projectId: string; buildId?: string; force?: boolean; overwrite?: boolean };
    result: { files: string[]; folder: string };
  };
  "kikit.install": { params: { projectId: string }; result: KikitStatus };
}

/** The person is asked to agree to the install, and then builds again. */
export interface BlockedBuild {
  blocked: "kikit-missing";
  kikit: KikitStatus;
}

export interface KikitStatus {
  /** The one that builds the panel. */
  kicad: { version: string; major: number; python: string } | null;
  state: "ready" | "missing" | "no-kicad" | "error";
  version: string | null;
  /** In the folder that GAVROVESK_KIKIT_PATH names, in KiCad's own Python, or in our own install. */
  where: "env" | "kicad" | "vesk" | null;
  /** What an install would bring; `size` and `packages` are words. */
  install: { version: string; target: string; size: string; packages: string };
  error: string | null;
  /** The oldest version that would do: of KiCad where there is none, else of KiKit. */
  needs: string | null;
  note: string | null;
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
  /** The hash of each as it was written, and the errors that it was saved in spite of. Older versions kept neither. */
  hashes?: Record<string, string>;
  errors?: FabFinding[];
  /** Of its files as they were written. Older versions did not keep them. */
  written?: PanelHashes;
  /** What its build was made with and checked by, and measured on it. Older versions did not keep it. */
  made?: Pick<PanelBuild, "settings" | "summary" | "rules" | "scripts">;
}

/** `exact` is over all that a panel's files hold, and `sha` over what is plotted of them. */
export interface PanelHashes {
  exact: string;
  sha: string;
}

/** What is known of a panel with certain settings, by the board, its rules and the fab as they are now. */
export interface JudgedPanel {
  /** Null when the board can't be read. */
  plan: PanelPlan | null;
  /** The newest that is current, else one that only the fab sets apart, else the newest of all. */
  lastBuild: PanelBuild | null;
  /** That build is of the board, its rules, the settings and the fab as they are now, and was checked by this Vesk. */
  buildCurrent: boolean;
  /** What KiCad's DRC found in that build still holds: only the fab may have changed since. */
  drcCurrent: boolean;
}

export interface PanelStatus extends JudgedPanel {
  settings: PanelSettings;
  /** They are what Vesk proposes for the board: nobody has set any, or what was set is set back. */
  defaults: boolean;
  planError: string | null;
  kikit: KikitStatus;
  /** Null also when somebody has removed its board. */
  saved: SavedPanel | null;
  /** The board has changed since the saved panel was built. */
  stale: boolean;
  /** The saved panel was built with other settings than these, or checked by other design rules. */
  otherSettings: boolean;
  /** The Vesk that built the saved panel may have filled its zones in another way than this one does. */
  otherVesk: boolean;
  /** Somebody has changed the saved panel's board itself, or its clearances. */
  edited: boolean;
  /**
   * The saved panel, else the last build, where other settings than its own are set: those may only be tried. With
   * `byFab` nobody has set any, and it is another fab for which Vesk proposes others.
   */
  standing: (JudgedPanel & { settings: PanelSettings; byFab?: true }) | null;
  building: boolean;
  boardSha: string | null;
}

/** Of the board as it is drawn, however its copies are turned. */
export type BoardEdge = "top" | "bottom" | "left" | "right";

/** The panel as the settings would make it. */
export interface PanelPlan {
  board: {
    name: string;
    width: number;
    height: number;
    copperLayers: number;
    thickness: number;
    /** The major version that wrote it. */
    kicad: number;
    /** What wrote it, in words: "KiCad 9", "an older KiCad". */
    format: string;
    footprints: number;
  };
  panel: { width: number; height: number; boards: number };
  /** How far parts reach past each edge, and which. */
  overhang: Record<BoardEdge, { mm: number; refs: string[] }>;
  /** Past which edges modules want free space for their antennas, how far, and whether another board lies there. */
  antennas: { edge: BoardEdge; mm: number; refs: string[]; overBoard: boolean }[];
  sourceTolerance: number;
  /** Null where KiKit places the tabs. */
  tabs: TabPlan | null;
  findings: FabFinding[];
}

/** Places along an edge count from the board's centre, to the right or downwards. */
export interface TabPlan {
  /** On the board as it is drawn; a copy has none towards the panel's open side. */
  placed: PlacedTab[];
  /** How many hold each copy, row by row. */
  boards: number[];
  blocked: TabBlock[];
  edges: Record<BoardEdge, EdgeRole>;
}

/** What an edge faces: another board on some copy, else a rail on some copy, else nothing. */
export type EdgeRole = "open" | "rail" | "board";

export interface PlacedTab {
  edge: BoardEdge;
  at: number;
  width: number;
}

/** Where no part of a tab may lie. */
export interface TabBlock {
  edge: BoardEdge;
  from: number;
  to: number;
  why: string;
}

export type BuildFile = "preset" | "pcb" | "pro" | "dru" | "resolved" | "drc" | "preview";

export interface PanelBuild {
  id: string;
  /** When it was made, or last taken up again. */
  at: number;
  /** Builds with the same key are the same panel. */
  key: string;
  /** KiKit made the panel; the findings say how good it is. */
  ok: boolean;
  sourceSha: string;
  settings: PanelSettings;
  /** The versions that ran. */
  kikit: string;
  kicad: string;
  seconds: number;
  /** It was there already, and is answered again. */
  reused?: true;
  /** Null when the build stopped before there was a panel to measure. */
  summary: PanelSummary | null;
  drc: PanelDrc | null;
  findings: FabFinding[];
  /** The last lines of a KiKit that failed. */
  log: string | null;
  /** In the build's folder. */
  files: Partial<Record<BuildFile, string>>;
  /** Its id. */
  fab?: string;
  /** The Vesk that finished and checked it. */
  vesk?: string;
  /** The hash of Vesk's scripts that ran in KiKit. */
  scripts?: string;
  rules?: DrcRules;
}

/** What DRC went by: the board's design rules, its severities and its classes' sizes, by their names. */
export type DrcRules = Record<string, string>;

export interface PanelDrc {
  errors: number;
  warnings: number;
  /** How many of them the panel's own features explain. */
  expected: number;
  byType: Record<string, number>;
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
  /** Of the mouse bites. Missing in records of older versions. */
  biteDrill?: number;
  vcuts: number;
  /** Of both sides. */
  fiducials: number;
  toolingHoles: number;
  toolingDrill: number | null;
  fiducialCopper: number | null;
  fiducialOpening: number | null;
  footprints: number;
}
