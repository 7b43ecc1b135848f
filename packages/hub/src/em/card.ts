// What a chat shows of a feed check or an antenna analysis.

import type { RfCard } from "@gavrovesk/protocol/events";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { type AntennaResult, bestMatch, type FeedResult, type FrequencySpan } from "@gavrovesk/protocol/wire/em";
import { builtS11 } from "./feed/built.js";
import { dB, signed } from "./numbers.js";

export const emCard = (result: FeedResult | AntennaResult): RfCard =>
  "kind" in result ? antennaCard(result) : feedCard(result);

export const s11Verdict = (s11: number): string => `S11 ${dB(s11, 1)}`;

/** The level first: lists cut the end off. */
export function antennaVerdict({ band, matched, uncounted }: AntennaVerdict): string {
  if (matched) return `${s11Verdict(matched.s11)} with ${matched.parts.join(", ")}, 50 Ω at ${unescapeNet(matched.at)}`;
  return `${s11Verdict(band.s11)}${uncounted?.length ? ` alone, ${uncounted.join(", ")} not counted` : ""}`;
}

type AntennaVerdict = Pick<AntennaResult, "band" | "matched" | "uncounted">;

export const worstS11 = ({ bands }: FeedResult): number => Math.max(...bands.map(builtS11));

function antennaCard(result: AntennaResult): RfCard {
  const { antenna, id, status, resonance, bandwidth, farfield, convergence } = result;
  const { value, unit } = scaleOf(resonance.f);
  const best = bestMatch(result);
  const figures = [
    {
      label: resonance.reactive ? "Best match" : "Resonance",
      value: `${value(resonance.f)} ${unit}${resonance.edge ? " · Edge" : ""}`,
    },
    ...(best ? [{ label: "Best match", value: `${value(best.f)} ${unit}` }] : []),
    { label: "Bandwidth", value: bandwidth ? `${bandwidth.open ? "≥ " : ""}${span(bandwidth)}` : "None" },
    ...(farfield ? [{ label: "Peak gain", value: `${signed(farfield.peak.gain, 1)} dBi` }] : []),
    { label: "Meshes", value: !convergence ? "One" : convergence.converged ? "Converged" : "Not converged" },
  ];
  return { kind: "antenna", subject: antenna, result: id, status, verdict: antennaVerdict(result), figures };
}

function feedCard(result: FeedResult): RfCard {
  const { net, id, status, bands, convergence } = result;
  const figures = [
    ...bands.map((band) => ({ label: band.name, value: dB(builtS11(band), 1) })),
    { label: "S21", value: dB(Math.min(...bands.map(({ s21 }) => s21)), 2) },
    { label: "Meshes", value: convergence ? `±${dB(convergence.s11, 1)}` : "One" },
  ];
  return { kind: "feed", subject: net, result: id, status, verdict: s11Verdict(worstS11(result)), figures };
}

const scaleOf = (hertz: number) =>
  hertz >= 1e9
    ? { unit: "GHz", value: (f: number) => Number((f / 1e9).toFixed(3)) }
    : { unit: "MHz", value: (f: number) => Number((f / 1e6).toFixed(1)) };

function span({ start, stop }: FrequencySpan): string {
  const { value, unit } = scaleOf(stop);
  return `${value(start)}–${value(stop)} ${unit}`;
}
