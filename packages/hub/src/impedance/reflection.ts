// What a line off its impedance does to its signal. Between two ends that have the target's, its pieces send
// back a share of the power, which tells what a figure in Ω can't: 77 Ω for 50 are no matter over 1 mm at
// 2.4 GHz, and a fault over 5.

import { sum } from "@gavrovesk/protocol/lists";
import { round1 } from "@gavrovesk/protocol/rounding";
import { toleranceText } from "@gavrovesk/protocol/text";
import type { ControlledLine, SectionReport, Verdict } from "@gavrovesk/protocol/wire/impedance";
import { FEED_PERMITTIVITY, hertzText, wavelength } from "../layout/checks/radio.js";
import { misses } from "./stretches.js";

/**
 * A long line that is off by its tolerance sends back up to the tolerance's square. By pads and vias, where the
 * impedance is an estimate and a track can't always be as wide as it should, twice that is no fault yet.
 */
const mostOf = ({ tolerance }: NonNullable<ControlledLine["target"]>) => 2 * tolerance ** 2;

/**
 * Undefined where not all of the line is solved. `whole` are the sections of its whole way, the ones by its pads among
 * them. It ends where its antenna's room begins.
 */
export function verdictOf(line: ControlledLine, whole: readonly SectionReport[]): Verdict | undefined {
  const sections = whole.filter(({ antenna }) => antenna === undefined);
  const { target, hertz, least, onlyReported } = line;
  if (!target || onlyReported || sections.length === 0 || sections.some(({ z }) => z === null)) return undefined;
  const pieces = sections.map(({ z, s, length }) => ({ z: line.pair && s === null ? 2 * z! : z!, length }));
  const off = pieces.filter(({ z }) => misses(z, line));
  if (off.length === 0) return { holds: true, why: null };

  // The mean of what is below the target and what is above it would be an impedance that no piece has.
  const sides = [off.filter(({ z }) => z < target.ohms), off.filter(({ z }) => z > target.ohms)];
  const about = sides.flatMap((side) => (side.length > 0 ? offText(side) : [])).join(" and ");
  const most = mostOf(target);
  if (hertz === undefined) {
    const from = FREQUENCIES.find((each) => sentBack(pieces, target.ohms, each) > most);
    return {
      holds: null,
      why: `${about}, too short to matter below ${hertzText(from ?? FREQUENCIES.at(-1)!)}`,
      off: about,
    };
  }
  const sent = sentBack(pieces, target.ohms, hertz);
  const loss = `${share(sent)} of the power (${round1(-10 * Math.log10(sent))} dB return loss)`;
  const assumed = least === undefined ? ", assumed as its class names no frequency" : "";
  const allowed = `more than ${share(most)} is a fault at ${toleranceText(target.tolerance)}`;
  return {
    off: about,
    // As it is told: “2%” is no more than “2%”.
    holds: percent(sent) <= percent(most),
    why: `with ${about} the whole line sends back ${loss} at ${hertzText(hertz)}${assumed}; ${allowed}`,
  };
}

function offText(pieces: readonly { z: number; length: number }[]): string {
  const length = sum(pieces.map((piece) => piece.length));
  const mean = sum(pieces.map((piece) => piece.z * piece.length)) / length;
  return `${round1(length)} mm at about ${Math.round(mean)} Ω`;
}

/** In Hz. */
const FREQUENCIES = Array.from({ length: 200 }, (_, i) => (i + 1) * 1e8);

const percent = (power: number) => round1(power * 100);
const share = (power: number) => (power < 5e-4 ? "less than 0.1%" : `${percent(power)}%`);

/** By the chain matrix [a, jb; jc, d] of lossless pieces. */
function sentBack(pieces: readonly { z: number; length: number }[], ohms: number, hertz: number): number {
  let [a, b, c, d] = [1, 0, 0, 1];
  for (const { z, length } of pieces) {
    const angle = (2 * Math.PI * length) / wavelength(hertz, FEED_PERMITTIVITY);
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    [a, b, c, d] = [a * cos - (b * sin) / z, a * sin * z + b * cos, c * cos + (d * sin) / z, d * cos - c * sin * z];
  }
  const power = (sign: 1 | -1) => (a + sign * d) ** 2 + (b / ohms + sign * c * ohms) ** 2;
  return power(-1) / power(1);
}
