// What in a feed's answer comes from the model and not from the board.

import { quarterWave } from "@gavrovesk/kicad/em";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { ComplexPair, EmFinding, FeedResult } from "@gavrovesk/protocol/wire/em";
import type { RunnableFeed } from "../job.js";
import { dB, level } from "../numbers.js";

/** The model's copper has no loss, so all that is missing is what its dielectric takes; more tells of a port that stands badly. */
export function lostPower(
  { f, s11, s21 }: FeedResult["points"],
  { plies, stats }: Pick<RunnableFeed, "plies" | "stats">,
): EmFinding[] {
  const power = ([re, im]: ComplexPair) => re ** 2 + im ** 2;
  const lost = f.map((_, i) => 1 - power(s11[i]!) - power(s21[i]!));
  const tand = Math.max(...plies.map((ply) => ply.tand));
  const er = Math.max(...plies.map((ply) => ply.er));
  // A wave that is reflected at both ends goes the way several times.
  const taken = f.map((f) => (PASSES * (Math.PI / 2) * Math.sqrt(er) * tand * stats.length) / quarterWave(f));
  const worst = Math.max(...lost.map((share, i) => share - taken[i]!));
  if (worst < UNEXPLAINED) return [];
  const text = `${Math.round(100 * Math.max(...lost))}% of the power is neither reflected nor passed on, more than the board's dielectric takes: read these S-parameters as a rough guide only. Other end pads (ends) may stand on firmer ground.`;
  return [{ severity: "warning", text }];
}

const PASSES = 3;
const UNEXPLAINED = 0.05;
/** Tracks beside the feed have no parts at their ends in the model, and one of the right length takes power at its resonance. */
export function narrowDip({ points, curve }: Pick<FeedResult, "points" | "curve">): EmFinding[] {
  if (!curve) return [];
  const lowest = ({ s21 }: FeedResult["points"]) => Math.min(...s21.map(level));
  const worst = lowest(curve);
  if (lowest(points) - worst < NARROW) return [];
  const at = Math.round(curve.f[curve.s21.findIndex((value) => level(value) === worst)]! / 1e6);
  const text = `S21 dips to ${dB(rounded(worst, 2))} at ${at} MHz, between the solved frequencies: a track beside the feed may resonate there, since the model has no parts at its ends. On the board they damp it.`;
  return [{ severity: "info", text }];
}

/** In dB. */
const NARROW = 1;

/** A port whose ground is far is an inductance of its own, as a wire to there would be. */
export function farGround({ ports, band }: Pick<RunnableFeed, "ports" | "band">): EmFinding[] {
  const ways = ports.map(({ name, top, bottom, width, wall, strap }) => {
    const height = Math.abs(top - (wall ?? strap ?? { top: bottom }).top);
    const aside = strap ? [-strap.from, strap.to].map((end) => end - width / 2).filter((past) => past > 0) : [];
    const long = strap ? 2 * height + Math.min(...aside) : height;
    return { name, long, nanohenries: Math.max(0, 0.2 * long * (Math.log((2 * long) / width) + 0.5)) };
  });
  const total = ways.reduce((sum, { nanohenries }) => sum + nanohenries, 0);
  if (2 * Math.PI * band.stop * total * 1e-9 < FAR_OHMS) return [];
  const where = ways.map(({ name, long }) => `${rounded(long, 1)} mm from ${name}`).join(" and ");
  const text = `The ports add about ${rounded(total, 1)} nH, since the way to the ground is ${where}: on the board the parts' own ground pins decide that, so read S11 as a worst case.`;
  return [{ severity: "info", text }];
}

/** Alone it would reflect a tenth of the power. */
const FAR_OHMS = 33;
