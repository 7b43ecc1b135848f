// How an RF setup becomes a request of the EM service, and which setup a check belongs to that was started without one.
// The requests are not checked yet: the EM service does that when it gets them.

import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import type {
  AntennaRequest,
  FeedRequest,
  FrequencySpan,
  MatchRequest,
  NamedBand,
  TuneRequest,
} from "@gavrovesk/protocol/wire/em";
import type { AntennaAnalysis } from "@gavrovesk/protocol/wire/runs";
import {
  antennaKeyOf,
  EM_SWEEP,
  emAntennaRequest,
  emMatchRequest,
  emRequest,
  emTuneRequest,
  feedKeyOf,
  matchKeyOf,
  tuneKeyOf,
} from "../em/requests.js";

export type RfRequest = { kind: "feed"; request: FeedRequest } | { kind: "antenna"; request: AntennaRequest };

/** What a check is of. */
export type CheckSubject =
  | { kind: "feed"; net: string; bands: readonly FrequencySpan[] }
  | { kind: "antenna"; footprint: string | null; net: string | null; band: FrequencySpan };

/** Reaches 8% past the bands on either side, to round figures. */
export function sweepFor(bands: readonly FrequencySpan[]): FrequencySpan {
  const lo = Math.min(...bands.map(({ start }) => start));
  const hi = Math.max(...bands.map(({ stop }) => stop));
  const step = lo < 1e8 ? 1e6 : 1e7;
  const stop = Math.ceil((hi * 1.08) / step) * step;
  // Only what is added stops at the solver's limit: a band past it must be refused, not cut without a word.
  return {
    start: Math.max(step, Math.floor((lo * 0.92) / step) * step),
    stop: Math.min(stop, Math.max(hi, EM_SWEEP.max)),
  };
}

export const rfSweep = ({ sweep, bands }: Pick<RfSetup, "sweep" | "bands">): FrequencySpan | null =>
  sweep ?? (bands.length > 0 ? sweepFor(bands) : null);

/** An antenna is judged in its first band; its sweep spans all of them. */
export function rfRequest(setup: RfSetup): RfRequest {
  if (setup.bands.length === 0) throw new Error(`${setup.id} has no band.`);
  return askedOf(setup);
}

/** Also of a feed with a sweep alone: em_run solves that, and judges the whole sweep. */
export function askedOf(setup: RfSetup): RfRequest {
  const { id, net, footprint, ends } = setup;
  const sweep = rfSweep(setup);
  const bands = setup.bands as NamedBand[];
  if (!sweep) throw new Error(`${id} has no band.`);
  const margin = setup.margin === null ? {} : { margin: setup.margin };
  if (setup.kind === "feed") {
    if (!net) throw new Error(`${id} has no net.`);
    return { kind: "feed", request: { net, sweep, bands, ...(ends && { ends: [...ends] }), ...margin } };
  }
  const antenna = footprint ? { footprint } : net ? { net } : null;
  if (!antenna) throw new Error(`${id} has no antenna.`);
  if (!bands[0]) throw new Error(`${id} has no band.`);
  const { name, start, stop } = bands[0];
  const band = { ...(name && { name }), start, stop };
  return {
    kind: "antenna",
    request: { kind: "antenna", ...antenna, ...(ends && { feed: ends[0] }), sweep, band, ...margin },
  };
}

export function antennaRequestOf(setup: RfSetup): AntennaRequest {
  if (setup.kind !== "antenna") throw new Error(`${setup.id} is a feed: Tune and Match are an antenna’s.`);
  return rfRequest(setup).request as AntennaRequest;
}

export function rfTuneRequest(setup: RfSetup): AntennaRequest & Omit<TuneRequest, "net"> {
  const { target, tolerance } = setup.tune ?? { target: { kind: "band" }, tolerance: null };
  return { ...antennaRequestOf(setup), dimension: "arm", target, ...(tolerance !== null && { tolerance }) };
}

export function rfMatchRequest(setup: RfSetup): MatchRequest {
  const request: MatchRequest = { ...antennaRequestOf(setup), kind: "match" };
  if (!setup.match) return request;
  const { parts, q } = setup.match;
  const given = Object.entries(q).filter(([, value]) => value !== null);
  return {
    ...request,
    ...(parts.length > 0 && { parts: [...parts] }),
    ...(given.length > 0 && { q: Object.fromEntries(given) }),
  };
}

export const analysisKey = (kind: AntennaAnalysis, raw: unknown): string =>
  kind === "tune" ? tuneKeyOf(emTuneRequest(raw)) : matchKeyOf(emMatchRequest(raw));

/** The key of a setup's Tune or Match; null when it can't ask for that. */
export const rfKey = (setup: RfSetup, kind: AntennaAnalysis): string | null =>
  unlessRefused(() => analysisKey(kind, kind === "tune" ? rfTuneRequest(setup) : rfMatchRequest(setup)));

/** The key of a setup's feed check or antenna analysis; null when it can't ask for that. */
export const rfOwnKey = (setup: RfSetup): string | null =>
  unlessRefused(() => {
    const { kind, request } = askedOf(setup);
    return kind === "feed" ? feedKeyOf(emRequest(request)) : antennaKeyOf(emAntennaRequest(request));
  });

export function unlessRefused<T>(ask: () => T): T | null {
  try {
    return ask();
  } catch {
    // The setup is not complete yet, or out of bounds; running it says which.
    return null;
  }
}

/** A Tune or Match of this key is theirs, whoever started it. */
export const setupsWithKey = (doc: { rf: readonly RfSetup[] }, kind: AntennaAnalysis, key: string): string[] =>
  doc.rf.filter((setup) => setup.kind === "antenna" && rfKey(setup, kind) === key).map(({ id }) => id);

export const sameBand = (a: FrequencySpan, b: FrequencySpan): boolean => a.start === b.start && a.stop === b.stop;

/** The first setup of the same net or antenna; one with the same bands goes before the others. */
export function setupFor(doc: { rf: readonly RfSetup[] }, subject: CheckSubject): string | null {
  const setups = doc.rf.filter((setup) => setup.kind === subject.kind && hasSubject(setup, subject));
  return (setups.find((setup) => hasBands(setup, subject)) ?? setups[0])?.id ?? null;
}

export const subjectOf = (request: FeedRequest | AntennaRequest): CheckSubject =>
  "band" in request
    ? { kind: "antenna", footprint: request.footprint ?? null, net: request.net ?? null, band: request.band }
    : { kind: "feed", net: request.net, bands: request.bands ?? [] };

function hasSubject({ footprint, net }: RfSetup, subject: CheckSubject): boolean {
  if (subject.kind === "feed") return net === subject.net;
  return subject.footprint ? footprint === subject.footprint : !footprint && net === subject.net;
}

function hasBands({ bands }: RfSetup, subject: CheckSubject): boolean {
  if (subject.kind === "antenna") return bands[0] !== undefined && sameBand(bands[0], subject.band);
  return bands.length === subject.bands.length && bands.every((band, i) => sameBand(band, subject.bands[i]!));
}
