// Plans and results of feed checks and antenna analyses. Frequencies are Hz, levels dB, impedances Ω, and places board
// millimetres. A gigabyte is 2^30 bytes.

import type { Advice } from "../../advice.js";
import type { Box } from "../../box.js";
import type { Gaps } from "../../impedance.js";
import type { BoardOverlay } from "../../overlay.js";
import type { Point } from "../../point.js";
import type { RfStatus } from "../../sim.js";
import type { OfBoard } from "../runs.js";
import type { MatchNetwork } from "./proposals.js";
import type { AntennaRequest, FeedRequest, FrequencySpan } from "./requests.js";

/** The solver on this machine. */
export interface EmStatus {
  state: "ready" | "missing" | "installing" | "unsupported" | "error";
  /** It is ready, and compiles itself, which takes minutes; checks wait for that. */
  preparing?: true;
  version: string;
  /** What installing it downloads and takes on disk, in words. */
  download: string;
  size: string;
  error: string | null;
  platform: string;
  /** Our own install, or a Python that the environment names. */
  source: "vesk" | "env" | null;
}

export type ComplexPair = [re: number, im: number];

/** One value for each frequency; they rise. */
export interface EmResponse {
  f: number[];
  s11: ComplexPair[];
}

export interface FeedResponse extends EmResponse {
  s21: ComplexPair[];
  s22: ComplexPair[];
}

export interface EmFinding extends Advice {
  severity: "warning" | "info";
  /** The name of the band that it is about. */
  band?: string;
  /** Of no matter for an antenna that has its match. */
  unmatched?: true;
}

/** The worst in a band, with the power that this S11 reflects. */
export interface BandResult extends FrequencySpan {
  name: string;
  s11: number;
  mismatch: number;
}

export interface FeedBandResult extends BandResult {
  /** The worst S11 with the lines that will be made, by their cross-sections; absent where the model has these. */
  built?: number;
  s22: number;
  s21: number;
}

export interface EmStackUsed {
  layers: { name: string; z: number }[];
  /** `assumed`: the board's stackup gave no εr or no loss tangent for it. */
  plies: { name: string; thickness: number; er: number; tand: number; assumed: boolean }[];
  /** The copper layer that stands as a whole conducting plane. */
  floor: string | null;
}

/** |E| in V/m, `lift` mm over the signal copper: `file` holds little-endian 32-bit floats, the top row first. */
export interface EmFieldGrid {
  file: string;
  nx: number;
  ny: number;
  pitch: number;
  box: Box;
  layer: string;
  lift: number;
  f: number;
  max: number;
}

export interface SolvedMesh {
  tets: number;
  /** Its size on the signal copper. */
  signal: number;
  seconds: number;
  peakGb: number;
}

interface CheckResult<Response> extends OfBoard {
  /** Of the job that is reported: the finer mesh's, where that ran. */
  id: string;
  /** Of the request that it answers. */
  key?: string;
  /** Of the setup that it ran for. */
  setupId?: string;
  /** All setups that it is of now; a project's status tells them. */
  setups?: string[];
  ohms: number;
  sweep: FrequencySpan;
  status: RfStatus;
  /**
   * At the solved frequencies, along the curve fitted through them, and the coarser mesh's, fitted where it could be.
   */
  points: Response;
  curve: Response | null;
  coarse: Response | null;
  /** The coarser first. */
  meshes: SolvedMesh[];
  findings: EmFinding[];
  notes: string[];
  /** What the model leaves out, with the reasons, and the same in short. */
  left: string[];
  leftOut: string[];
  stack: EmStackUsed;
  /** The file's path on the hub's machine. */
  touchstone: string | null;
  field: EmFieldGrid | null;
  stats: { seconds: number; peakGb: number; emerge: string };
  at: number;
}

/** A result with the addresses of its files. */
export type Served<Result> = Result & { touchstoneUrl: string | null; fieldUrl: string | null };

interface CheckPlan {
  region: Box;
  /** The outline of what is modelled. */
  footprint: Point[];
  layers: string[];
  stack: string;
  /** Of the coarser and the finer mesh; `byFormula` where neither was made. */
  estimate: { tets: [number, number]; gb: number; seconds: number; byFormula?: true } | null;
  limitGb: number;
  notes: string[];
  left: string[];
  install: EmStatus;
}

// Feeds

/** A stretch of one layer, track width and gap to coplanar ground; `from` and `to` count from port 1. */
export interface FeedSection extends Gaps {
  from: number;
  to: number;
  layer: string;
  structure: "microstrip" | "cpwg" | "stripline";
  w: number;
}

/** A cross-section as a line: in 2D as built, in 2D as the model draws it (thin copper, no mask), and in 3D. */
export interface SectionLines {
  z2d: number | null;
  z2dModel: number | null;
  eeff2dModel: number | null;
  z3d: number | null;
  eeff3d: number | null;
}

export interface FeedPlan extends CheckPlan {
  net: string;
  ends: [string, string];
  ports: { name: string; at: Point; width: number }[];
  floor: string | null;
  copper: { shapes: number; vertices: number; vias: number };
  length: number;
  width: number;
  sections: FeedSection[];
}

export interface FeedResult extends CheckResult<FeedResponse> {
  net: string;
  /**
   * What was asked, and the hash of what the check took from the board; absent where that is much, and of older ones.
   */
  solved?: { request: FeedRequest; cut: string };
  /** Port 1's pad first. */
  ends: [string, string];
  bands: FeedBandResult[];
  /** The largest differences between the two meshes; the phase is S21's, in degrees. */
  convergence: { s11: number; s21: number; phase: number } | null;
  sections: (FeedSection & SectionLines)[];
}

// Antennas

/** Other copper within an antenna's extent: its area in mm², and its share of the extent. */
export interface ForeignCopper {
  layer: string;
  area: number;
  share: number;
}

export interface KeepoutProposal {
  name: string;
  layers: string[];
  margin: number;
  outline: Point[];
  /** The board has a rule area of that name, or others that keep as much out. */
  exists: boolean;
  /** The names of those others, as far as they have any. */
  others?: string[];
  op: {
    op: "rule_area";
    name: string;
    layers: string[];
    rules: { tracks: "allowed"; pads: "allowed" };
    points: Point[];
  };
}

export interface ArmReach {
  shorten: number;
  lengthen: number;
}

export interface AntennaPlan extends CheckPlan {
  kind: "antenna";
  antenna: string;
  feed: string;
  extent: Box;
  /** `to` is the layer under the port. */
  port: { at: Point; width: number; to: string };
  /** The air round the board. */
  box: { size: [number, number, number]; clearance: number };
  copper: { shapes: number; vertices: number; vias: number; area: number };
  keepout: ForeignCopper[];
  /** The one open end of an antenna drawn in tracks; it grows in the direction `along`. */
  arm: { length: number; end: Point; reach: ArmReach; along: Point } | null;
  overlay: BoardOverlay;
  addKeepout: KeepoutProposal | null;
}

/**
 * Where the reactance passes zero, with the S11 there; `edge` when that is at an end of the sweep or beyond.
 */
export interface Resonance {
  f: number;
  s11: number;
  edge: boolean;
  /** No resonance: the reactance is not near zero there, and the match is only best. */
  reactive?: true;
}

/** Where S11 stays at or under −10 dB; `open` when that reaches an end of the sweep. */
export interface Bandwidth extends FrequencySpan {
  open: boolean;
}

export interface ImpedanceAt {
  f: number;
  r: number;
  x: number;
}

export interface PatternCut {
  plane: "E" | "H";
  /** The plane of the model's axes that it lies in, if any. */
  axes: "XY" | "XZ" | "YZ" | null;
  normal: number[];
  /** The direction of angle 0. */
  ref: number[];
  angle: number[];
  gain: number[];
}

/** Gains are dBi against the power that the port accepts, `realized` against the power offered. Angles are degrees. */
export interface FarField {
  f: number;
  peak: { gain: number; realized: number; directivity: number; theta: number; phi: number };
  cuts: PatternCut[];
  lossy: boolean;
  efficiency: { radiation: number; total: number } | null;
  /** One row of gains for each θ. */
  grid?: { theta: number[]; phi: number[]; gain: number[][] };
}

export interface MatchedAntenna {
  /** The band's worst S11, seen from the 50 Ω point. */
  s11: number;
  /** Such as "R6 0.7pF". */
  parts: string[];
  /** The 50 Ω point's net. */
  at: string;
  reference: NonNullable<MatchNetwork["reference"]>;
  /** They are what the antenna's latest match puts first. */
  isBest?: true;
  curve: EmResponse;
}

export interface AntennaResult extends CheckResult<EmResponse> {
  kind: "antenna";
  /** Its footprint or net; with " at <pad>" when matching parts were left out. */
  antenna: string;
  /** Those parts. */
  omit?: string[];
  /** The footprint that was solved, by its library item; absent for an antenna drawn in tracks. */
  part?: { ref: string; libId: string };
  /** What was asked, and the hash of the copper that was solved. Older kept results lack it. */
  solved?: { request: AntennaRequest; copper: string };
  feed: string;
  band: BandResult;
  /**
   * With the parts that the board holds now; `status` is then of this, and all other figures are of the antenna alone.
   */
  matched?: MatchedAntenna;
  /**
   * The parts that the board holds before the antenna, which no figure counts: it wasn't solved at their pad, or their
   * values can't be read. Empty where only places are.
   */
  uncounted?: string[];
  resonance: Resonance;
  bandwidth: Bandwidth | null;
  /** At the band's centre. */
  zin: ImpedanceAt;
  zinResonance: ImpedanceAt;
  /**
   * `shift` is how far the resonance moves between the meshes; null without one. `s11` is how
   * far S11 differs in the band.
   */
  convergence: { shift: number | null; s11: number; converged: boolean; tolerance: number } | null;
  farfield: FarField | null;
  /** Set when the model's arm was not the board's. */
  arm: { length: number; changed: number } | null;
  keepout: ForeignCopper[];
}
