// EM analysis of feeds and antennas.

import type { EmModelView } from "../emmodel.js";
import type { PlotSpec, SmithSpec } from "../plot.js";
import { rounded } from "../rounding.js";
import type { AntennaPlan, AntennaResult, EmStatus, FeedPlan, FeedResult, Resonance, Served } from "./em/checks.js";
import type { MatchResult, MatchSolution, TuneResult } from "./em/proposals.js";
import type { MatchRequest, TuneRequest } from "./em/requests.js";
import type { Empty } from "./empty.js";

export type * from "./em/checks.js";
export type * from "./em/proposals.js";
export type * from "./em/requests.js";

/** The lists hold the latest result of each net or antenna, the newest first. */
export interface EmProjectStatus {
  install: EmStatus;
  /** `net` is what is being checked: a net or an antenna, for `setupId`. `waits`: its turn has not come yet. */
  running: { net: string; setupId?: string; stage: string; since: number; waits?: true } | null;
  results: Served<FeedResult>[];
  antennas: Served<AntennaResult>[];
  tunes: TuneResult[];
  matches: MatchResult[];
  /** Of the board as it is saved now. */
  boardSha: string | null;
  /** The memory that one solve may take. */
  limitGb: number;
}

/** Whether an analysis was made of another board than the present one. */
export const isOfOlderBoard = ({ boardSha }: { boardSha: string }, present: string | null | undefined): boolean =>
  Boolean(present) && present !== boardSha;

/** In shares of its frequency: so near to a resonance, the best match is at it. */
const AT_RESONANCE = 0.005;

/**
 * Where S11 is lowest, in dB, if that isn't at the antenna's resonance: its reactance passes zero there, which may even
 * lie outside its −10 dB band. Null, too, where the sweep lacks the resonance: nothing tells of the best match then.
 */
export function bestMatch({
  curve,
  points,
  resonance,
}: Pick<AntennaResult, "curve" | "points" | "resonance">): Pick<Resonance, "f" | "s11"> | null {
  const { f, s11 } = curve ?? points;
  const powers = s11.map(([re, im]) => re * re + im * im);
  const i = powers.indexOf(Math.min(...powers));
  if (resonance.reactive || resonance.edge || i < 0) return null;
  if (Math.abs(f[i]! - resonance.f) <= AT_RESONANCE * resonance.f) return null;
  return { f: f[i]!, s11: rounded(10 * Math.log10(Math.max(powers[i]!, 1e-12)), 2) };
}

/** Whether the parts hold a solution's values as they are. */
export const isFitted = ({ ops, swaps }: Pick<MatchSolution, "ops" | "swaps">): boolean => ops.length === 0 && !swaps;

/** An antenna setup's latest Tune and Match, each with the request that it answered. */
export interface SetupResults {
  tune: { request: TuneRequest; result: TuneResult } | null;
  match: { request: MatchRequest; result: MatchResult } | null;
}

export interface AntennaPlots {
  s11: PlotSpec | null;
  /** One for each matching solution. */
  match: { smith: SmithSpec; s11: PlotSpec }[];
}

/** Why a Tune or a Match can't run: a footprint is not tuned, and both need the antenna's analysis first. */
export type RfBlock = "footprint" | "analysis" | null;

/** What an antenna setup shows of its Tune and Match. `stale`: the board or the setup has changed since. */
export interface RfLatest {
  setupId: string;
  tune: (NonNullable<SetupResults["tune"]> & { stale: boolean }) | null;
  match: (NonNullable<SetupResults["match"]> & { stale: boolean }) | null;
  blocked: { tune: RfBlock; match: RfBlock };
  plots: AntennaPlots;
}

export interface EmMethods {
  "em.status": { params: { projectId: string }; result: EmProjectStatus };
  "em.install": { params: Empty; result: EmStatus };
  "em.stopPreparing": { params: Empty; result: Empty };
  "em.plan": { params: { projectId: string; request: unknown; cached?: boolean }; result: FeedPlan };
  "em.run": { params: { projectId: string; request: unknown }; result: Served<FeedResult> };
  /** The single lines with a target impedance: the plan's, and those that the schematic lets expect one. */
  "em.feeds": { params: { projectId: string }; result: string[] };
  /**
   * What to analyze for the antenna at a part, or at the board's first antenna part, if it has one: the net, where the
   * part is only pads at the foot of an arm in tracks.
   */
  "em.antennaAt": {
    params: { projectId: string; ref?: string };
    result: { footprint: string } | { net: string } | null;
  };
  /** Plans for the setup, else for the antenna alone, else for the request. */
  "em.antennaPlan": {
    params: {
      projectId: string;
      setupId?: string;
      antenna?: { footprint: string } | { net: string };
      request?: unknown;
      quick?: boolean;
      cached?: boolean;
    };
    result: AntennaPlan;
  };
  "em.antennaRun": { params: { projectId: string; request: unknown }; result: Served<AntennaResult> };
  "em.tune": { params: { projectId: string; request: unknown }; result: TuneResult };
  "em.match": { params: { projectId: string; request: unknown }; result: MatchResult };
  /** The band is in hertz. */
  "em.plots": {
    params: { projectId: string; antenna: string; band?: { start: number; stop: number } | null };
    result: AntennaPlots;
  };
  "em.cancel": { params: { projectId: string }; result: Empty };
  /** The model of a result, or without its id that of a setup. */
  "em.model": { params: { projectId: string; id?: string; setupId?: string }; result: EmModelView | null };
}
