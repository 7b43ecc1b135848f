// An RF setup's row in the list of setups: its latest outcome, and whether the board or the setup has changed since.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { groupBy } from "@gavrovesk/protocol/lists";
import { rounded } from "@gavrovesk/protocol/rounding";
import { antennaStatus, type RfStatus } from "@gavrovesk/protocol/sim";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import {
  type AntennaResult,
  type EmProjectStatus,
  type FeedResult,
  isOfOlderBoard,
  type MatchResult,
  type RfLatest,
  type Served,
  type SetupResults,
  type TuneResult,
} from "@gavrovesk/protocol/wire/em";
import type { AntennaAnalysis, RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { JudgedAnalysis, SetupOutcome, SimSetupRow, UnrunAnalysis } from "@gavrovesk/protocol/wire/sim";
import { antennaVerdict, s11Verdict, worstS11 } from "../em/card.js";
import { signedMm } from "../em/numbers.js";
import { antennaOf, isOfBands } from "../em/owners.js";
import { analysisKey, rfKey, rfOwnKey, rfSweep, unlessRefused } from "./rf.js";
import { runningSince } from "./rows.js";

export type RfResult = Served<FeedResult> | Served<AntennaResult>;

type Judged = Pick<SetupOutcome, "status" | "verdict">;

const TONES: Record<RfStatus, SetupOutcome["status"]> = { ok: "ok", note: "warn", warning: "fail" };

/** `em` is null when the EM service could not be asked. */
export function rfRow(
  setup: RfSetup,
  em: EmProjectStatus | null,
  live: RunProgress | undefined,
  kept: SetupResults,
): SimSetupRow {
  const { id, name } = setup;
  const row: SimSetupRow = { id, kind: "rf", name, subtitle: subtitleOf(setup), last: ownOutcome(setup, em, live) };
  if (setup.kind !== "antenna") return row;
  const blocked = rfBlocked(setup, em);
  const line = (kind: AntennaAnalysis) => {
    const record = kept[kind];
    if (live?.analysis === kind) return { last: runningSince(live.since), blocked: blocked[kind] };
    if (!record) return { last: null, blocked: blocked[kind] };
    const { result } = record;
    const judged = result.kind === "tune" ? judgeTune(result) : judgeMatch(result);
    return { last: outcome(result.at, judged, keptStale(setup, kind, record, em)), blocked: blocked[kind] };
  };
  return { ...row, tune: line("tune"), match: line("match") };
}

/**
 * The latest check of each net and antenna. Where several setups ask the same of one, the freshest that still
 * holds stands for it. One holds on the design as it is also where its setup asks for another sweep or margin:
 * as a Match solved it, for one.
 */
export function judgedRf(setups: readonly RfSetup[], em: EmProjectStatus): JudgedAnalysis[] {
  const judged = (result: RfResult, setup?: RfSetup): JudgedAnalysis => {
    const kind = "kind" in result ? "antenna" : "feed";
    const stale = isOfOlderBoard(result, em.boardSha) || (setup !== undefined && !isAnswer(setup, result));
    return {
      kind,
      setupId: setup?.id ?? null,
      name: setup?.name ?? subjectOf(result),
      subject: subjectOf(result),
      // With other copper it is another antenna.
      failed: TONES[result.status] === "fail" && !(stale && kind === "antenna"),
      uncounted: "kind" in result && Boolean(result.uncounted?.length),
      last: resultOutcome(result, stale),
    };
  };
  const own = setups.flatMap((setup) => {
    const result = rfResult(setup, em);
    return result ? { result, judged: judged(result, setup), isAsked: rfOwnKey(setup) === result.key } : [];
  });
  const alone = [...em.results, ...em.antennas.filter((each) => !isBare(each))]
    .map((result) => ({ result, judged: judged(result), isAsked: false }))
    .filter(({ judged: { kind, subject } }) =>
      own.every(({ judged }) => judged.kind !== kind || judged.subject !== subject),
    );
  const isStale = ({ judged: { last } }: (typeof own)[number]) => Number(last.status === "stale");
  const freshest = [...own, ...alone].sort(
    (a, b) =>
      isStale(a) - isStale(b) ||
      Number(b.isAsked) - Number(a.isAsked) ||
      (b.judged.last.at ?? 0) - (a.judged.last.at ?? 0),
  );
  return [...groupBy(freshest, ({ result }) => questionOf(result)).values()].map(([first]) => first!.judged);
}

/**
 * The setups without a check that say what to solve, but for those that ask what another's of the same net or antenna
 * has answered.
 */
export function unrunRf(setups: readonly RfSetup[], em: EmProjectStatus): UnrunAnalysis[] {
  const results: RfResult[] = [...em.results, ...em.antennas.filter((each) => !isBare(each))];
  return setups.flatMap((setup) => {
    const { id, kind, name } = setup;
    const subject = subjectAsked(setup);
    const isAnswered = rfResult(setup, em) !== null || results.some((result) => isAnswer(setup, result));
    return !subject || rfSweep(setup) === null || isAnswered ? [] : { kind, setupId: id, name, subject };
  });
}

const subjectAsked = ({ kind, footprint, net }: RfSetup): string | undefined =>
  (kind === "antenna" && footprint) || net || undefined;

/** Whether a check judges what a setup asks about, however widely it was swept. A Match finds the port by itself. */
function isAnswer(setup: RfSetup, result: RfResult): boolean {
  const isAntenna = "kind" in result;
  const ports = !isAntenna ? result.ends : result.omit ? [] : [result.feed];
  return (
    setup.kind === (isAntenna ? "antenna" : "feed") &&
    subjectAsked(setup) === subjectOf(result) &&
    (!setup.ends || ports.every((port) => setup.ends!.includes(port))) &&
    isOfBands(result, setup)
  );
}

/** What is asked of a net or an antenna, however widely it is swept. */
const questionOf = (result: RfResult): string => {
  const bands = "kind" in result ? [result.band] : result.bands;
  const ports = "kind" in result ? result.feed : result.ends;
  return JSON.stringify([subjectOf(result), "kind" in result, ports, bands.map(({ start, stop }) => [start, stop])]);
};

/** Whether it is kept as what a Match solved, without its network's parts: that tells nothing of the board as it is. */
const isBare = ({ antenna, feed }: AntennaResult): boolean => antenna.endsWith(` at ${feed}`);

const subjectOf = (result: RfResult): string => ("kind" in result ? antennaOf(result) : result.net);

/** The setup's latest check, whoever asked for it. */
export function rfResult({ id, kind }: RfSetup, em: EmProjectStatus | null): RfResult | null {
  const results: readonly RfResult[] | undefined = kind === "feed" ? em?.results : em?.antennas;
  return results?.find(({ setups }) => setups?.includes(id)) ?? null;
}

export function rfBlocked(setup: RfSetup, em: EmProjectStatus | null): RfLatest["blocked"] {
  const match = rfResult(setup, em) ? null : "analysis";
  return { tune: setup.footprint ? "footprint" : match, match };
}

export const ownStale = (setup: RfSetup, result: RfResult, em: EmProjectStatus | null): boolean =>
  isOfOlderBoard(result, em?.boardSha) || rfOwnKey(setup) !== result.key;

export function keptStale(
  setup: RfSetup,
  kind: AntennaAnalysis,
  { request, result }: NonNullable<SetupResults[AntennaAnalysis]>,
  em: EmProjectStatus | null,
): boolean {
  const key = rfKey(setup, kind);
  // Older versions took the radio's own match for the antenna's.
  const isOlder = result.kind === "match" && !result.network.reference;
  return (
    isOlder ||
    isOfOlderBoard(result, em?.boardSha) ||
    key === null ||
    key !== unlessRefused(() => analysisKey(kind, request))
  );
}

function subtitleOf({ kind, net, footprint, bands }: RfSetup): string {
  const named = unescapeNet(net ?? "");
  const subject = kind === "antenna" ? footprint || named || "No antenna" : named || "No net";
  const ranges = bands.map(
    ({ name, start, stop }) => name || `${rounded(start / 1e6, 2)}–${rounded(stop / 1e6, 2)} MHz`,
  );
  return [subject, ...ranges].join(" · ");
}

function ownOutcome(setup: RfSetup, em: EmProjectStatus | null, live: RunProgress | undefined): SetupOutcome | null {
  if (live && !live.analysis) return runningSince(live.since);
  const result = rfResult(setup, em);
  return result && resultOutcome(result, ownStale(setup, result, em));
}

function resultOutcome(result: RfResult, stale: boolean): SetupOutcome {
  const isAntenna = "kind" in result;
  const s11 = isAntenna ? (result.matched?.s11 ?? result.band.s11) : worstS11(result);
  const verdict = isAntenna ? antennaVerdict(result) : s11Verdict(s11);
  const judged = { status: TONES[result.status], verdict: Number.isFinite(s11) ? verdict : null };
  return outcome(result.at, judged, stale);
}

function judgeTune({ status, op }: TuneResult): Judged {
  if (status === "unreachable") return { status: "fail", verdict: "Unreachable" };
  const isMet = status !== "not-met";
  return { status: isMet ? "ok" : "warn", verdict: op ? signedMm(op.by) : isMet ? "Met" : "Not met" };
}

function judgeMatch({ solutions: [best] }: MatchResult): Judged {
  if (!best) return { status: "fail", verdict: "No solution" };
  return { status: TONES[antennaStatus(best.after.worst)], verdict: s11Verdict(best.after.worst) };
}

const outcome = (at: number, { status, verdict }: Judged, stale: boolean): SetupOutcome => ({
  at,
  status: stale ? "stale" : status,
  verdict,
});
