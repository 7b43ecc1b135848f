// The impedance calculator, and the check of a board's controlled lines. Lengths and places are board mm, impedances Ω.

import type { Gaps, ImpedanceInput, ImpedanceResult, LineStructure } from "../impedance.js";
import type { ClassRow } from "../layout/document.js";
import type { Point } from "../point.js";
import type { BoardStackup } from "../stackup.js";

export interface ImpedanceMethods {
  /** A socket's newer request replaces its older one that has not begun. With a project, that one's fab counts. */
  "impedance.calc": { params: Omit<ImpedanceInput, "fab"> & { projectId?: string }; result: ImpedanceResult };
  /** Of every fab, the project's first. */
  "impedance.templates": { params: { projectId?: string }; result: TemplateRow[] };
  "impedance.board": { params: { projectId: string; nets?: readonly string[] }; result: BoardImpedance };
}

/** What a replaced request fails with. */
export const SUPERSEDED = "Replaced by a newer request.";

export interface TemplateRow {
  name: string;
  /** The fab's name. */
  fab: string;
  layers: number;
  thickness: number;
  default: boolean;
  /** Its plies are known. */
  usable: boolean;
  note: string | null;
  stack: BoardStackup | null;
}

export interface BoardImpedance extends ImpedanceReport {
  /** Whose class rows gave the targets; "none" when no row has one. */
  from: "layout" | "proposal" | "none";
  boardSha: string | null;
}

export interface ImpedanceReport {
  lines: LineReport[];
  /** The board's first, then each line's. */
  findings: ImpedanceFinding[];
  /** In words, like `method`. */
  stackup: string;
  method: string;
  /** Whose solder mask is taken to be on the outer layers; null for a typical one. */
  mask: string | null;
  /** How many this run started. */
  solves: number;
}

/** A net, or a differential pair. */
export interface ControlledLine {
  label: string;
  nets: string[];
  pair: [p: string, n: string] | null;
  target: ClassRow["target"];
  /** Its net class. */
  cls: string;
  /** The pair's gap as designed. */
  gap: number | null;
  /** How long a stretch of it is at least for its impedance to count, in mm, where its frequency tells. */
  least?: number;
  /**
   * At which a radio line is judged: the highest that its class names, else a usual one, and then it has no `least`.
   */
  hertz?: number;
  /** It works whatever it measures, as CAN does on its short way to the cable, so nothing of it is a fault. */
  onlyReported?: true;
}

export interface LineReport {
  line: ControlledLine;
  /** Of the main path; a pair's is its first net's. */
  length: number;
  /** All of its nets', on the path or not. */
  vias: number;
  layers: string[];
  refChanges: number;
  /** How far a pair runs at its gap, and how far it does not. */
  coupled: number | null;
  uncoupled: number | null;
  skew: { mm: number; ps: number | null } | null;
  /** `to` are the pads that one reaches. Of a pair's second net they name the `net`. */
  stubs: { length: number; to: string[]; net?: string }[];
  /** Each end pad as a microstrip of its narrower side. */
  launches: { pad: string; z: number | null }[];
  sections: SectionReport[];
  z: [least: number, greatest: number] | null;
  /** About what a line has that lies wholly by its pads and vias, and so has no `z`. */
  whole: number | null;
  /** Of a line with a target, all of which is solved, where `z` alone doesn't tell. */
  verdict?: Verdict;
  /** "measured" is a line without faults that has no target, or is off for too short a way to be judged. */
  status: "unrouted" | "error" | "warning" | "ok" | "measured";
  /** Its nets that no pad has, as after one was renamed: only with "unrouted". */
  gone?: string[];
  /** Its pads that no copper joins to the way that is measured. */
  open?: string[];
}

/** On a line as a whole, its pads' surroundings included. */
export interface Verdict {
  /** Null for a line that is off and has no frequency to judge that by. */
  holds: boolean | null;
  /** What of it is off and what comes of that, as goes on from the line's label and a colon; null where nothing is. */
  why: string | null;
  /** How much of it is off, and at about how many Ω: its pads, too, which the line's own figure leaves out. */
  off?: string;
}

/** A stretch of a line with one cross-section. */
export interface SectionReport extends Gaps {
  layer: string;
  /** The plane above first. */
  refs: string[];
  structure: LineStructure | "none";
  from: Point;
  to: Point;
  /** Where the track turns between them, to within half a step. */
  turns?: Point[];
  length: number;
  w: number;
  /** A pad lies over the track, and `w` is the pad's. */
  onPad?: true;
  s: number | null;
  /** In whose own room without ground it lies, where it wants no plane. */
  antenna?: string;
  /** A launch lies by a pad or a via, or is an antenna's. */
  kind: "launch" | "coupled" | "uncoupled" | "line";
  /** Zdiff where a pair is coupled, else Z0. */
  z: number | null;
  problem: PlaneProblem | null;
}

export interface PlaneProblem {
  /** By a line's pads and vias only what other nets' tracks cut is a problem. */
  fault: "no-plane" | "void" | "cut-by-pads";
  /** Goes on from the line's label: "has no reference plane below it at …". */
  text: string;
}

export interface ImpedanceFinding {
  severity: "error" | "warning" | "info";
  /** A line's label, or "board". */
  line: string;
  text: string;
  /**
   * What an error, or a warning of a plane that is cut, is about: the plane, a section that could not be solved, or an
   * impedance far off the target. A note is "unmeasured" when it says why its line has no `z`.
   */
  fault?: PlaneProblem["fault"] | "unsolved" | "far-off" | "unmeasured";
  /** How much of a fault it is: what a plane lacks in mm, an impedance that is off in Ω·mm. */
  off?: number;
  /** By which an agent does what the text asks for. */
  call?: string;
  at: Point | null;
}
