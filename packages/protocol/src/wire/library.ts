// The library of parts, the design's parts against it, datasheets and planned connections.

import type { NetlistPart } from "../kicad/reports.js";

export interface LibraryMethods {
  /** Null when neither the schematic nor the board has the reference. */
  "part.inspect": { params: { projectId: string; ref: string }; result: PartInspection | null };
  "parts.health": { params: { projectId: string }; result: { parts: PartHealth[]; progress: IndexProgress } };
  /** Null without a board. */
  "board.bodies": { params: { projectId: string }; result: { bodies: BoardBodies | null } };
  "library.search": { params: { projectId?: string; query: string; limit?: number }; result: LibrarySearch };
  "library.status": {
    params: { projectId?: string };
    result: { problems: LibraryProblem[]; progress: IndexProgress };
  };
  "library.preview": {
    params: { projectId?: string; kind: LibraryKind; lib: string; name: string };
    result: { svg: string | null };
  };
  /** What is not known is the empty text. */
  "library.usedPreview": {
    params: { symbolHash: string; footprint: string; libId?: string | null };
    result: UsedPreview;
  };
  /** `png` is in base64. */
  "datasheet.page": {
    params: { id: string; page: number };
    result: { png: string | null; page: number; pages: number; title: string | null };
  };
  "plan.get": { params: { projectId: string }; result: { plan: ConnectionPlan; status: PlanStatus } };
  "plan.set": { params: { projectId: string; plan: ConnectionPlan }; result: { status: PlanStatus } };
}

// The index

export type LibraryKind = "symbol" | "footprint";

export interface IndexProgress {
  /** "indexing" while the installed libraries are refreshed. */
  state: "idle" | "indexing";
  /** Library files read so far, and to be read, in this refresh. */
  done: number;
  total: number;
  /** What the index held after its last refresh. */
  symbols: number;
  footprints: number;
  /** Why the last refresh failed. */
  error: string | null;
}

export interface LibrarySearch {
  inDesign: NetlistPart[];
  used: UsedHit[];
  symbols: SymbolHit[];
  footprints: FoundFootprint[];
  progress: IndexProgress;
}

export interface SymbolHit {
  lib: string;
  name: string;
  /** The symbol that it derives from; it then has no pins of its own. */
  extends: string | null;
  value: string;
  description: string;
  keywords: string;
  footprint: string;
  datasheet: string;
  pins: number;
  units: number;
  power: boolean;
}

export interface FootprintHit {
  lib: string;
  name: string;
  description: string;
  tags: string;
  /** How many different pad numbers it has. */
  pads: number;
  smd: boolean;
  tht: boolean;
  /** In mm, as its name says. */
  pitch: number | null;
  /** The paths of its 3D models, as written. */
  models: string[];
}

export interface FoundFootprint extends FootprintHit {
  /** Of its models' files. "unknown": KiCad's own are not installed. */
  model: PartHealth["model"];
}

/** A part of earlier boards. */
export interface UsedHit {
  libId: string;
  value: string;
  footprint: string;
  lcsc: string;
  mpn: string;
  datasheet: string;
  /** Newest first. */
  uses: UsedUse[];
  /** Names the copy of its symbol that the schematic embedded. */
  symbolHash: string | null;
  /** Found by what its symbol says that it does, not by its name. */
  matchedBy?: "function";
}

export interface UsedUse {
  /** The last name of the project's folder. */
  folder: string;
  refs: string[];
  /** When the schematic was saved, in milliseconds since the epoch. */
  at: number;
}

/** KiCad's drawings as SVG. */
export interface UsedPreview {
  symbol: string | null;
  footprint: string | null;
}

/** A library of KiCad's tables that can't be read. */
export interface LibraryProblem {
  kind: LibraryKind;
  nickname: string;
  uri: string;
  status: "missing" | "unresolved" | "unsupported";
  scope: "global" | "project";
  /** The design names it, and no library of the project stands in for it. */
  used: boolean;
}

// The design's parts

export interface PartHealth {
  ref: string;
  /** "embedded": only the schematic's own copy exists. "unread": KiCad can read the library, Vesk can't. */
  symbol: "library" | "unread" | "embedded";
  footprint: "ok" | "unread" | "missing-lib" | "not-found" | "none";
  /** "unknown": the footprint was not found, or KiCad's own models are not installed. */
  model: "ok" | "missing" | "none" | "unknown";
  datasheet: boolean;
  /** It has a maker's part number, or a number at the fab's distributor; null where there is nothing to buy. */
  sourced: boolean | null;
}

/** How many parts stand on the board without a 3D model, by what is known of it. */
export interface BoardBodies {
  missing: number;
  /** KiCad's own models, which this machine lacks. */
  unknown: number;
  /** The footprint names none. */
  none: number;
}

/** Its model is one of KiCad's own, which are a package of their own that this machine lacks: it was not looked for. */
export const lacksKicadModels = ({ footprint, model }: Pick<PartHealth, "footprint" | "model">): boolean =>
  footprint === "ok" && model === "unknown";

export interface PartInspection {
  ref: string;
  value: string;
  footprint: string;
  libId: string | null;
  datasheet: string | null;
  description: string | null;
  /** The symbol's other properties, in its order. */
  fields: { name: string; value: string }[];
  dnp: boolean;
  inBom: boolean;
  /** The schematic file, relative to the project's root. */
  sheet: string | null;
  board: BoardPlacement | null;
  symbolSvg: string | null;
  footprintSvg: string | null;
}

/** In mm and degrees. */
export interface BoardPlacement {
  layer: string;
  x: number;
  y: number;
  rotation: number;
  /** No agent may move it. */
  locked: boolean;
  pads: { pad: string; net: string | null }[];
}

// Planned connections

export interface ConnectionPlan {
  nets: PlannedNet[];
  parts: PlannedPart[];
}

export interface PlannedNet {
  /** Without a sheet's path. */
  name: string;
  /** "U1.3" or "U1.VDD". */
  pins: string[];
  note?: string;
}

/** A part still to place. */
export interface PlannedPart {
  ref: string;
  /** "Lib:Name", as is the footprint. */
  lib?: string;
  value?: string;
  footprint?: string;
  note?: string;
  /** The Brief's candidate that it is, "CAND-3". */
  candidate?: string;
  fields?: Record<string, string>;
}

/** The plan held against the netlist. */
export interface PlanStatus {
  nets: PlannedNetStatus[];
  done: number;
  total: number;
  parts: { ref: string; placed: boolean }[];
}

export interface PlannedNetStatus {
  name: string;
  note: string | null;
  /** "joined": its pins are together, under another name. */
  state: "done" | "joined" | "partial" | "todo";
  pins: PlannedPinStatus[];
}

export interface PlannedPinStatus {
  /** As planned. */
  spec: string;
  ref: string;
  /** The pin's number. */
  pin: string | null;
  state: "missing-part" | "unknown-pin" | "unconnected" | "ok" | "elsewhere";
  /** The full name of the net that it is on. */
  net: string | null;
}
