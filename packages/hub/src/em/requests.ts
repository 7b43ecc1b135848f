// Checks what an EM check is asked for and puts it in order. Two requests with the same key are the same check: one
// that runs is joined, and a kept result remembers the key that it answers. Frequencies are Hz.

import { isText, listOf, recordOf } from "@gavrovesk/protocol/json";
import { RF_MARGIN } from "@gavrovesk/protocol/sim";
import type {
  AntennaRequest,
  FeedRequest,
  FrequencySpan,
  MatchRequest,
  NamedBand,
  TuneRequest,
} from "@gavrovesk/protocol/wire/em";

/** The frequencies that the solver takes. */
export const EM_SWEEP = { min: 1e6, max: 2e10 } as const;

export const NAME_THE_ANTENNA = 'Name the antenna: its footprint ("AE1"), or the net its tracks are on.';

/**
 * Only the net and the sweep can't be done without. Optional fields are left out when they are
 * absent, so that equal requests get equal keys.
 */
export function emRequest(raw: unknown): FeedRequest {
  const given = recordOf(raw);
  const net = trimmed(given.net) ?? refuse("Name the net to check.");
  const sweep = sweepOf(given.sweep);
  // A band that is reversed, empty or not numeric is dropped without an error, since a comparison
  // with NaN is false.
  const bands = listOf(given.bands)
    .map(bandOf)
    .filter(({ start, stop }) => stop > start);
  // Ends count only as a pair of texts; anything else is left out as if it had not been given.
  const ends = listOf(given.ends);
  return {
    net,
    sweep,
    ...(bands.length > 0 && { bands }),
    ...(ends.length === 2 && ends.every(isText) && { ends: [ends[0]!, ends[1]!] }),
    ...marginOf(given.margin, "feed"),
  };
}

export function emAntennaRequest(raw: unknown): AntennaRequest {
  const given = recordOf(raw);
  const [footprint, net] = [trimmed(given.footprint), trimmed(given.net)];
  // Refuses both cases: neither is named, or both are.
  if ((footprint === undefined) === (net === undefined)) refuse(NAME_THE_ANTENNA);
  const sweep = sweepOf(given.sweep);
  // The request keeps only the part of the band inside the sweep: 2.4–2.5 GHz in a sweep from 2.45
  // to 3 GHz becomes 2.45–2.5 GHz. Nothing is left of a band outside it, which the next check
  // refuses.
  const band = clipped(bandOf(given.band), sweep);
  // Negated, so that NaN is refused too.
  if (!(band.stop > band.start)) refuse("Give the band the antenna must cover, inside the sweep (in Hz).");
  const margin = marginOf(given.margin, "antenna");
  const feed = trimmed(given.feed);
  const omit = texts(given.omit);
  if (omit.length > 0 && !feed)
    refuse("With matching parts left out, name the port pad (the network’s antenna-side pad).");
  return {
    kind: "antenna",
    ...(footprint ? { footprint } : { net: net! }),
    ...(feed && { feed }),
    ...(omit.length > 0 && { omit }),
    sweep,
    band,
    ...margin,
  };
}

/**
 * Takes all checks of an antenna request first, then narrows it to an antenna named by its net.
 */
export function emTuneRequest(raw: unknown): TuneRequest {
  const given = recordOf(raw);
  const antenna = emAntennaRequest(given);
  const net =
    antenna.net ??
    refuse(
      `Tuning changes an antenna drawn in tracks (its open arm, on its net). ${antenna.footprint} is a footprint: where its tracks are the antenna, give their net; else its shape changes in the footprint itself, in KiCad's footprint editor.`,
    );
  if (given.dimension !== undefined && given.dimension !== "arm")
    refuse("The dimension tuning changes is the arm: the open arm of an antenna drawn in tracks.");
  const target = targetOf(given.target, antenna.sweep);
  const request: TuneRequest = { ...antenna, net, dimension: "arm", target };
  if (given.tolerance === undefined) return request;
  const tolerance = Number(given.tolerance);
  // For a target of 2.45 GHz the tolerance may be up to 49 MHz. It is measured against the
  // finished request, as a band target has its frequency from the clipped band.
  if (!(tolerance > 0 && tolerance <= 0.02 * targetFrequency(request)))
    refuse("The tolerance must be over 0 and at most 2% of the target (in Hz).");
  return { ...request, tolerance };
}

export function emMatchRequest(raw: unknown): MatchRequest {
  const given = recordOf(raw);
  // Parts to omit are removed before the check, which would otherwise demand a feed for them. The
  // antenna's kind is dropped in favour of "match".
  const { kind: _kind, ...antenna } = emAntennaRequest({ ...given, omit: undefined });
  const parts = texts(given.parts);
  const q: NonNullable<MatchRequest["q"]> = {};
  for (const kind of ["inductor", "capacitor"] as const) {
    const asked = recordOf(given.q)[kind];
    // An absent Q is skipped and gets no default here, while null becomes 0 and is refused.
    if (asked === undefined) continue;
    q[kind] = Number(asked);
    if (!(q[kind] >= 1 && q[kind] <= 1000)) refuse("A component Q must be 1–1000.");
  }
  return { ...antenna, kind: "match", ...(parts.length > 0 && { parts }), ...(Object.keys(q).length > 0 && { q }) };
}

// In a list, JSON writes null for what is absent.

export const feedKeyOf = ({ net, ends, sweep, bands, margin }: FeedRequest): string =>
  JSON.stringify([net, ends, sweep.start, sweep.stop, bands, margin]);

/**
 * The first word keeps the kinds of check apart, and absent values hold their places, so a
 * footprint can't be taken for a net of the same name. The band's name is not in the key: requests
 * that differ only in it are the same check.
 */
export const antennaKeyOf = (r: AntennaRequest): string =>
  JSON.stringify(["antenna", r.footprint, r.net, r.feed, ...extentOf(r), r.omit]);

export const tuneKeyOf = (r: TuneRequest): string =>
  JSON.stringify(["tune", r.net, r.feed, ...extentOf(r), r.target, r.tolerance]);

/**
 * Both Q values are read by name, so their order in the request doesn't change the key.
 */
export const matchKeyOf = (r: MatchRequest): string =>
  JSON.stringify(["match", r.footprint, r.net, r.feed, r.parts, ...extentOf(r), r.q?.inductor, r.q?.capacitor]);

const extentOf = ({ sweep, band, margin }: AntennaRequest | MatchRequest) => [
  sweep.start,
  sweep.stop,
  band.start,
  band.stop,
  margin,
];

export const centreOf = ({ start, stop }: FrequencySpan): number => (start + stop) / 2;

/**
 * A band target of 2.4–2.5 GHz counts as 2.45 GHz.
 */
export const targetFrequency = ({ target, band }: TuneRequest): number =>
  target.kind === "resonance" ? target.f : centreOf(band);

/** What lies of a band within a sweep; its stop is not above its start when nothing does. */
export const clipped = (band: NamedBand, sweep: FrequencySpan): NamedBand => ({
  ...band,
  start: Math.max(band.start, sweep.start),
  stop: Math.min(band.stop, sweep.stop),
});

/**
 * Its type never lets it stand after ?? or in a return, and the compiler then knows the value is
 * there.
 */
function refuse(sentence: string): never {
  throw new Error(sentence);
}

/**
 * Blank text becomes undefined, like text that was never given.
 */
const trimmed = (value: unknown): string | undefined => (isText(value) && value.trim()) || undefined;

const texts = (value: unknown): string[] => listOf(value).flatMap((entry) => trimmed(entry) ?? []);

/**
 * Checks nothing itself: a missing start or stop becomes NaN, and each caller compares them in a
 * way that NaN fails.
 */
function bandOf(value: unknown): NamedBand {
  const { name, start, stop } = recordOf(value);
  return { ...(isText(name) && { name }), start: Number(start), stop: Number(stop) };
}

function sweepOf(value: unknown): FrequencySpan {
  const { start, stop } = bandOf(value);
  if (start >= EM_SWEEP.min && stop > start && stop <= EM_SWEEP.max) return { start, stop };
  return refuse("The sweep must run from a start to a higher stop between 1 MHz and 20 GHz (in Hz).");
}

/**
 * Answers an object to spread, so an absent margin leaves no field behind. Both limits are allowed
 * values.
 */
function marginOf(value: unknown, kind: keyof typeof RF_MARGIN): { margin?: number } {
  if (value === undefined) return {};
  const margin = Number(value);
  const { min, max } = RF_MARGIN[kind];
  return margin >= min && margin <= max ? { margin } : refuse(`The margin round the ${kind} must be ${min}–${max} mm.`);
}

function targetOf(value: unknown, sweep: FrequencySpan): TuneRequest["target"] {
  const { kind, f: asked } = recordOf(value);
  if (kind === "band") return { kind };
  if (kind !== "resonance")
    return refuse("Give the target: a resonance (its frequency), or the band (S11 under −10 dB across it).");
  const f = Number(asked);
  // The ends of the sweep are excluded, so the resonance has swept frequencies on both sides.
  if (f > sweep.start && f < sweep.stop) return { kind, f };
  return refuse("The resonance to tune for must lie inside the sweep (in Hz).");
}
