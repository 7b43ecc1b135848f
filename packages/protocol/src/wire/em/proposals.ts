// What tuning and matching propose for an antenna, with the edits that would write it. Frequencies are Hz, levels dB,
// lengths mm, and values of parts H and F.

import type { MatchElement } from "../../matching.js";
import type { Unfitted } from "../../partvalue.js";
import type { Point } from "../../point.js";
import type { PartSwapRequest } from "../parts.js";
import type { OfBoard } from "../runs.js";
import type { ArmReach, BandResult, Bandwidth, EmFinding, EmResponse, ImpedanceAt } from "./checks.js";
import type { AntennaRequest, FrequencySpan, MatchRequest, NamedBand } from "./requests.js";

// Tuning

interface ArmReading {
  /** The arm's change; negative shortens it. */
  by: number;
  /** Of its end segment, after the change. */
  length: number;
  mesh: "coarser" | "finer";
  resonance: number;
  /** As in `Resonance`. */
  reactive?: true;
  s11: number;
  bandwidth: Bandwidth | null;
}

export interface TuneSolve extends ArmReading {
  edge: boolean;
  /** The band's worst S11. */
  band: number;
  /** What is held against the target: the resonance, or for a band the centre of the −10 dB window. */
  value: number;
  tets: number;
  seconds: number;
  peakGb: number;
  cached: boolean;
}

export interface TuneProposal extends ArmReading {
  band: BandResult;
  /** S11 at the band's two edges. */
  edges: { start: number; stop: number };
  /** The finer mesh's resonance less the coarser's. */
  shift: number | null;
  curve: EmResponse;
}

export interface TuneResult extends OfBoard {
  kind: "tune";
  /** Its net. */
  antenna: string;
  feed: string;
  dimension: "arm";
  target: { kind: "resonance"; f: number } | ({ kind: "band"; name: string } & FrequencySpan);
  tolerance: number;
  /** As drawn. */
  arm: { net: string; end: Point; length: number; width: number; reach: ArmReach; along: Point };
  status: "proposed" | "unchanged" | "not-met" | "unreachable";
  proposal: TuneProposal | null;
  /**
   * What is not `solved` was carried along the slope. `beyond`: only the sweep's end was read, and it lies past that.
   */
  reach: Record<"shortest" | "longest", { value: number; solved: boolean; beyond?: true }>;
  /** Hz for each mm. */
  slope: number | null;
  solves: TuneSolve[];
  op: { op: "extend"; net: string; end: Point; by: number } | null;
  findings: EmFinding[];
  /** The fitted parts before the antenna, such as "L3 1.5nH": the arm is tuned without them. */
  uncounted?: string[];
  notes: string[];
  left: string[];
  leftOut: string[];
  stats: { seconds: number; peakGb: number; emerge: string; solves: number };
  /** What was asked, and the hash of the copper as it was drawn. Older kept results lack it. */
  solved?: { request: AntennaRequest; copper: string };
  at: number;
}

// Matching

/** A part of the network on the board. */
export interface MatchSlot extends Unfitted {
  ref: string;
  kind: "C" | "L" | "R";
  topology: "series" | "shunt";
  value: string;
  /** Its size code, such as "0402", or else its footprint's name. */
  footprint: string;
  /** In series the source's side first; in shunt the signal's pad first. */
  pads: [string, string];
  /** It may be the radio's: its value is reckoned with, and no other is proposed. */
  stays?: true;
}

/** A fitted part to ground at the 50 Ω point with which a radio's own match ends, or may end. */
export interface RadiosPart {
  ref: string;
  value: string;
  /** The rest of that match. */
  match: string[];
  isSure: boolean;
}

export interface MatchNetwork {
  antennaNet: string;
  /** Where 50 Ω are reckoned with. */
  sourceNet: string;
  /** What that goes by, such as "by its name". Older kept results lack it: they went on to the radio's pin. */
  reference?: {
    why: string;
    assumed: boolean;
    radios?: RadiosPart;
    /** Fitted parts on the way that were not named, and so are not reckoned with. */
    missed?: string[];
  };
  /** From the source to the antenna. */
  slots: MatchSlot[];
  /** The pad at which the network meets the antenna. */
  port: string;
  sourcePads: string[];
}

export interface MatchJudgement {
  /** The worst S11 in the band. */
  worst: number;
  /** The same where the parts are as far off as they are sold; see `PART_SPREAD`. Older kept results lack it. */
  spread?: number;
  /**
   * The least power in the band that reaches the antenna, in dB of what the source offers. Older kept results lack it.
   */
  delivered?: number;
  /**
   * The same where the parts are as far off as they are sold, by which networks are ranked. Older kept results lack it.
   */
  assured?: number;
  /** Where S11 stays at or under −10 dB. */
  bandwidth: FrequencySpan | null;
}

export interface PartChoice {
  ref: string;
  source: "project" | "used" | "library" | "none";
  libId: string | null;
  value: string;
  footprint: string | null;
  /** At the fab's distributor. */
  number: string | null;
  mpn: string | null;
  maker?: string;
  /** Where it was found, for people. */
  from: string;
}

export interface SlotSetting {
  ref: string;
  fit: "element" | "link" | "dnp";
  kind: MatchSlot["kind"];
  topology: MatchSlot["topology"];
  value: number;
  text: string;
  part: PartChoice | null;
}

export type MatchOp =
  | { op: "set_flags"; target: string; dnp: boolean }
  | { op: "set_fields"; target: string; fields: Record<string, string | null> };

export interface MatchSolution {
  /** Such as "L, shunt at load: series L – shunt C". */
  topology: string;
  /** Before rounding. */
  ideal: MatchElement[];
  settings: SlotSetting[];
  after: MatchJudgement;
  /** The parts that become ones of another kind, which `ops` can't do: these go first. */
  swaps?: PartSwapRequest[];
  ops: MatchOp[];
  notes: string[];
  /** Reflections against 50 Ω. */
  smith: { f: number[] } & Record<"antenna" | "matched", { re: number[]; im: number[] }>;
}

/** What the project calls the fields that say what to buy. */
export interface SourcingFieldNames {
  mpn: string;
  distributor: { id: string; field: string } | null;
}

export interface MatchResult extends OfBoard {
  kind: "match";
  antenna: string;
  feed: string;
  band: NamedBand;
  sweep: FrequencySpan;
  /** The id of the antenna analysis that it stands on. */
  solve: string;
  /**
   * What was asked, and the hash of the copper that was solved: null for a solve that had begun before the board
   * changed. Older kept results lack it.
   */
  solved?: { request: MatchRequest; copper: string | null };
  /** What was named last as the parts of the antenna's own network, by this question or an earlier one. */
  told?: readonly string[];
  zant: ImpedanceAt;
  network: MatchNetwork;
  q: { inductor: number; capacitor: number; at: number };
  /** The antenna alone, and behind the values that the board has. */
  before: MatchJudgement;
  current: MatchJudgement | null;
  /** The share of the power that reaches the antenna which it radiates; null where the model has no loss. */
  radiation?: number | null;
  /** The best first. */
  solutions: MatchSolution[];
  /** What the best network brings where the board's resonance lies off the solved one, and so what to measure first. */
  unsure?: string;
  /** Networks that have no place on the board. */
  skipped: string[];
  fields: SourcingFieldNames;
  notes: string[];
  at: number;
}
