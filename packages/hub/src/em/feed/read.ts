// Reads a feed's S-parameters in its bands. Between two points it is the level in dB that is taken as linear.

import { rounded } from "@gavrovesk/protocol/rounding";
import type { ComplexPair, FeedBandResult, FeedResponse, FeedResult, NamedBand } from "@gavrovesk/protocol/wire/em";
import { bandName, level } from "../numbers.js";
import { around, inBand, mismatchOf } from "../response.js";

type Parameter = "s11" | "s21" | "s22";

export function at(response: FeedResponse, which: Parameter, f: number, kind: "dB" | "degrees" = "dB"): number {
  const { a, b, t } = around(response.f, response[which], f);
  return kind === "dB" ? level(a) + (level(b) - level(a)) * t : angle(a) + turn(angle(a), angle(b)) * t;
}

export const bandResults = (response: FeedResponse, bands: readonly NamedBand[]): FeedBandResult[] =>
  bands.map((band) => {
    const levels = (which: Parameter) => inBand(response, band).map((f) => at(response, which, f));
    const s11 = Math.max(...levels("s11"));
    return {
      name: bandName(band),
      start: band.start,
      stop: band.stop,
      s11: rounded(s11, 2),
      s22: rounded(Math.max(...levels("s22")), 2),
      s21: rounded(Math.min(...levels("s21")), 3),
      mismatch: mismatchOf(s11),
    };
  });

/** In dB. Dips below it, of less than a thousandth of the power, are of any depth from mesh to mesh. */
const REFLECTS = -30;

export function convergence(
  fine: FeedResponse,
  coarse: FeedResponse,
  bands: readonly NamedBand[],
): NonNullable<FeedResult["convergence"]> {
  const most = (difference: (f: number) => number) =>
    Math.max(0, ...bands.flatMap((band) => inBand(fine, band)).map((f) => Math.abs(difference(f))));
  const inLevel = (which: Parameter, least = -Infinity) =>
    most((f) => Math.max(least, at(fine, which, f)) - Math.max(least, at(coarse, which, f)));
  const inPhase = most((f) => turn(at(fine, "s21", f, "degrees"), at(coarse, "s21", f, "degrees")));
  return { s11: rounded(inLevel("s11", REFLECTS), 2), s21: rounded(inLevel("s21"), 3), phase: rounded(inPhase, 2) };
}

const angle = ([re, im]: ComplexPair): number => (Math.atan2(im, re) * 180) / Math.PI;

/** The shorter way from one angle to another. */
const turn = (from: number, to: number): number =>
  Math.abs(to - from) > 180 ? to - from - 360 * Math.sign(to - from) : to - from;
