// Fabs, their rules and stackups, and order files. Lengths are mm and copper weights oz.

import type { Finish } from "../fabs.js";
import type { OwnNames } from "../kicad/layers.js";
import type { BoardStackup, CalcLayer } from "../stackup.js";

export interface FabMethods {
  "fab.get": { params: { projectId: string }; result: FabSettings };
  "fab.set": { params: { projectId: string; patch: OutputsPatch }; result: FabSettings };
  "fab.outputs": { params: { projectId: string; request: OrderFilesRequest }; result: OrderFilesResult };
  /** The rules of the project's fab, or without a project those of `fab`. */
  "fab.rules": { params: { projectId?: string; fab?: string }; result: FabRule[] };
  "fab.profile": { params: { projectId: string }; result: ProfileStatus };
  /** Only what is chosen is saved. With `reset` all that was chosen before follows the board again. */
  "fab.setProfile": { params: { projectId: string; patch?: ProfilePatch; reset?: boolean }; result: ProfileStatus };
  "fab.notes": { params: { projectId: string; target?: OrderTarget }; result: OrderNotesResult };
  "fab.outdated": { params: { projectId: string }; result: OutdatedOrder[] };
  /**
   * The part numbers that are another value's, or missing, and the parts that order files leave off all the same; null
   * where no part is ordered, or that isn't known.
   */
  "fab.wrongNumbers": { params: { projectId: string }; result: FabFinding[] | null };
  "design.stackup": { params: { projectId: string }; result: DesignStackup };
}

// Rules and findings

export type FabSeverity = "error" | "warning" | "info";

/** Of any check of the profile, a panel or the order files. */
export interface FabFinding {
  severity: FabSeverity;
  stage: "settings" | "plan" | "built" | "drc" | "outputs";
  text: string;
  /** A few words for the screen. */
  short?: string;
  /** "P-…" is a rule of the fab, "F-…" a check of our own. */
  rule: string | null;
  /** The parts that it is about, where a page can show them. */
  refs?: readonly string[];
}

export interface FabRule {
  id: string;
  text: string;
  severity: FabSeverity;
  /** An official page states it; the fab's pages disagree; or none states it. */
  confidence: "verified" | "conflict" | "unverified";
  checked: string;
  sources: string[];
}

// What a board says

export interface DesignStackup {
  stackup: BoardStackup;
  /** The template of the project's fab that it follows. */
  preset: string | null;
  layers: CalcLayer[] | null;
}

export interface BoardFab {
  copperLayers: number;
  /** Of the layers that have names of their own. */
  names?: OwnNames;
  thickness: number;
  stackup: StackupSummary | null;
  /** Among the templates of all fabs. */
  match: TemplateMatch | null;
  /** The footprints that a fab places. */
  parts: { top: number; bottom: number; smd: number; tht: number };
  /** It has no footprints at all yet. */
  empty?: true;
  /** The references of those whose contacts on the board's edge go into a socket. */
  fingers: string[];
  /** The colours of the solder mask and the silkscreen, in KiCad's words, where the board's setup names any. */
  mask?: string;
  silkscreen?: string;
  /** The board's setup asks for an edge plated all round. */
  platedEdge?: true;
  /** The board's setup asks for a bevelled edge connector. */
  bevel?: true;
  /** It has plated half holes on its edge. */
  castellated?: true;
  /** The kinds of vias that an order must name, each with its number. */
  vias?: string[];
  /** The narrowest track and the smallest vias and holes, once tracks are drawn. */
  finest?: string;
  /** The names of the design's variants beside KiCad's default one. */
  variants?: string[];
  /** The parts to place whose references the silkscreen doesn’t show. */
  unprinted?: string[];
  /** The major version of the KiCad that wrote the board. */
  kicad: number;
}

/** A stackup as it is compared with templates. */
export interface StackupSummary {
  /** From each copper layer to the next. */
  gaps: { thickness: number; er: number | null; material: string | null }[];
  copper: number[];
  /** In KiCad's words. */
  finish: string | null;
  impedance: boolean;
}

export interface TemplateMatch {
  template: string;
  /** Every gap is the template's; the copper may differ. */
  exact: boolean;
  /** It is the default one: nobody has chosen the board's dielectrics. */
  assumed?: true;
  differences: string[];
}

// The profile

/** "none" orders bare boards. */
export type AssemblyType = "standard" | "economic" | "none";
export type AssemblySides = "top" | "bottom" | "both";

/** What will be ordered, and from whom. Null is not chosen. */
export interface FabProfile {
  /** An id that the registry does not hold counts as the generic fab. */
  fab: string;
  layers: number;
  thickness: number;
  /** A template's name. */
  stackup: string | null;
  outerOz: number;
  /** Null for one or two layers. */
  innerOz: number | null;
  finish: Finish | null;
  impedance: boolean;
  assembly: { type: AssemblyType; sides: AssemblySides };
  quantity: number | null;
}

export type ProfilePatch = Partial<Omit<FabProfile, "assembly">> & { assembly?: Partial<FabProfile["assembly"]> };

/**
 * Where a value comes from. "project" is the panel settings; "profile" is somebody's choice, and the text then tells
 * what would hold without it.
 */
export interface ProfileSource {
  field: Exclude<keyof FabProfile, "assembly"> | "assembly.type" | "assembly.sides";
  from: "board" | "project" | "default" | "profile";
  text: string;
}

export interface ProfileStatus {
  profile: FabProfile;
  /** Nothing of it was chosen: all is read from the board. */
  seeded: boolean;
  sources: ProfileSource[];
  /** The weights, with the layers of the board that have others: "0.5 oz, but L3 2 oz". */
  copper: { outer: string; inner: string | null };
  /** The board's own finish, which is ordered while the profile has none, where no profile can hold it: "Hard gold". */
  boardFinish: string | null;
  board: BoardFab | null;
  /** Why the board, or only its outline, could not be read. */
  boardError: string | null;
  findings: FabFinding[];
  /** `call` is how a sentence names it. */
  fab: FabSummary & { call: string };
  options: ProfileOptions;
}

export interface FabSummary {
  id: string;
  name: string;
  country: string | null;
}

/** What the profile's fab offers. */
export interface ProfileOptions {
  thickness: number[];
  stackups: { name: string; layers: number; thickness: number; default: boolean }[];
  fabs: FabSummary[];
  finishes: { id: Finish; label: string }[];
  assembly: { id: AssemblyType; label: string }[];
  layers: number[];
  copper: { outer: number[]; inner: number[] };
  /** The layer counts on which it controls impedance. */
  impedance: { min: number; max: number } | null;
}

// Order files

export type OrderTarget = "board" | "panel";

/** `.gavrovesk/fab.json` as it reads. */
export interface FabSettings {
  version: 1;
  /** What was chosen of it. */
  profile?: ProfilePatch;
  outputs: OutputSettings;
}

export interface OutputSettings {
  /** References that are not to be assembled. */
  leaveOff: string[];
  /** Degrees to add, by a footprint's name or a /pattern/. */
  rotations: Record<string, number>;
  /** From the board's folder. */
  folder: Record<OrderTarget, string>;
}

export type OutputsPatch = Partial<Omit<OutputSettings, "folder">> & { folder?: Partial<OutputSettings["folder"]> };

/** The folder and the leave-offs replace the saved ones; the rotations go before them. */
export interface OrderFilesRequest {
  target: OrderTarget;
  /** Which panel, where the saved one was edited and the board changed since: neither is taken unasked. */
  panel?: "saved" | "build";
  folder?: string;
  leaveOff?: string[];
  rotations?: Record<string, number>;
  /** The folder, as a refusal names it, whose order files of others the person gives up. */
  replace?: string;
}

export interface OrderFilesResult {
  /** In the project ("." for its root); a preview's is absolute. */
  folder: string;
  /** The zip, the BOM and the placements, then "gerber/" for all plotted files. */
  files: { path: string; bytes: number }[];
  bomLines: number;
  placements: number;
  boards: number;
  leftOff: { ref: string; why: string }[];
  rotated: RotationUse[];
  /** Those that stand at the middle of their pads, and not where KiCad's own placement file has them. */
  shifted?: PlacementShift[];
  findings: FabFinding[];
  /** The order files of others that were there, by their paths in the project, and the folder that keeps them now. */
  replaced?: { files: string[]; trash: string };
  preview: boolean;
  /** Bare boards are ordered, for which the fab takes the Gerbers alone. */
  bare: boolean;
}

export interface RotationUse {
  footprint: string;
  degrees: number;
  from: string;
  /** The placements that it turned. */
  count: number;
}

/** The parts of a footprint. */
export interface PlacementShift {
  footprint: string;
  refs: string[];
  /** How far from the footprint's origin. */
  mm: number;
}

/** Order files that are there, and not the ones to order with now. */
export interface OutdatedOrder {
  target: OrderTarget;
  why: string;
}

/** What to enter on the fab's order form. */
export interface OrderNotesResult {
  target: OrderTarget;
  /** Its name. */
  fab: string;
  lines: NoteLine[];
  /** Rules to confirm with the fab. */
  confirm: NoteLine[];
  /** All of it as plain text. */
  text: string;
  /** What to do before ordering. */
  missing: NoteAction[];
  /** What the last write into the project answered, while its files are still those. */
  written: OrderFilesResult | null;
  /** Why those are not the files to order with now. */
  outdated: string | null;
}

export interface NoteLine {
  label: string;
  value: string;
  source: string;
  short?: string;
}

export interface NoteAction {
  text: string;
  short?: string;
  /** Else it is a warning. */
  severity?: "error";
}
