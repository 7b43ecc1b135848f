// Closed forms of edge-coupled pairs: microstrip after Kirschning and Jansen (1984), stripline after Cohn. The terms
// bear the papers' names: u is W/h, g is s/h (not a coplanar gap) and fn is f·h in GHz·mm.

import type { LineFlag } from "@gavrovesk/protocol/impedance";
import { kRatio, sech } from "./elliptic.js";
import { ETA0, type Mode, type ModeValues, pairOf } from "./line.js";
import { eeHJ, kjP1to4, z01 } from "./microstrip.js";
import { striplineWheeler } from "./stripline.js";
import { info, inRange, past, warn } from "./validity.js";

const { PI, abs, atan, exp, log, max, sqrt, tanh } = Math;

export function coupledMicrostrip(w: number, s: number, h: number, t: number, er: number): ModeValues {
  const g = s / h;
  const flags: LineFlag[] = [];
  inRange(flags, "kj-u", "W/h", w / h, 0.1, 10, "Kirschning–Jansen");
  inRange(flags, "kj-g", "s/h", g, 0.1, 10, "Kirschning–Jansen");
  inRange(flags, "kj-er", "εr", er, 1, 18, "Kirschning–Jansen");
  // Zero thickness has to leave here, because the corrections below divide by t.
  if (!(t > 0)) return pairOf(oddMode(w / h, g, er), evenMode(w / h, g, er), flags);

  // Jansen's correction widens each mode's strip.
  const dw = (t / PI) * (1 + log(w > h / (2 * PI) ? (2 * h) / t : (4 * PI * w) / t));
  // The odd mode's further widening, which grows as the gap narrows: t 0.035, h 0.2, s 0.2 and εr
  // 4 give 0.0175 mm.
  const dt = (2 * t * h) / (s * er);
  // For a positive `dw` the even mode gets between half of it (narrow gap, large `dt`) and nearly
  // all of it (wide gap, small `dt`).
  const we = w + dw * (1 - 0.5 * exp((-0.69 * dw) / dt));
  const gap = `Gap ${(s / t).toFixed(1)}× the copper thickness: Jansen’s thickness correction`;
  if (s < 4 * t) flags.push(warn("jansen-gap", `${gap} reads Zdiff high (about +3 % at 3×)`));
  else if (s < 10 * t) flags.push(info("jansen-gap", `${gap} assumes s ≫ 2t`));
  if (t / h > 0.05) {
    const verdict = "Jansen’s even-mode thickness correction reads Zcm low (1–4 % on PCB copper)";
    flags.push(warn("jansen-even", `t/h ${past(t / h, 0.05)}: ${verdict}`));
  }
  // Only the widths are corrected; both modes keep the gap g as drawn.
  return pairOf(oddMode((we + dt) / h, g, er), evenMode(we / h, g, er), flags);
}

/** Each mode's εeff at a frequency, from the static ones. */
export function coupledMicrostripDispersion(
  u: number,
  g: number,
  er: number,
  even0: number,
  odd0: number,
  fn: number,
): { even: number; odd: number } {
  const { p1, p2, p3, p4 } = kjP1to4(u, er, fn);
  const p6 = (0.334 * exp(-3.3 * (er / 15) ** 3) + 0.746) * exp(-((fn / 18) ** 0.368));
  const p7 = 1 + 4.069 * p6 * g ** 0.479 * exp(-1.347 * g ** 0.595 - 0.17 * g ** 2.5);
  const p8 = 0.7168 * (1 + 1.076 / (1 + 0.0576 * (er - 1)));
  const p9 = p8 - 0.7913 * (1 - exp(-((fn / 20) ** 1.424))) * atan(2.481 * (er / 8) ** 0.946);
  const p10 = 0.242 * (er - 1) ** 0.55;
  const p11 = 0.6366 * (exp(-0.3401 * fn) - 1) * atan(1.263 * (u / 3) ** 1.629);
  const p12 = p9 + (1 - p9) / (1 + 1.183 * u ** 1.376);
  const p13 = (1.695 * p10) / (0.414 + 1.605 * p10);
  const p14 = 0.8928 + 0.1072 * (1 - exp(-0.42 * (fn / 20) ** 3.215));
  const p15 = abs(1 - (0.8928 * (1 + p11) * p12 * exp(-p13 * g ** 1.092)) / p14);
  const fe = p1 * p2 * ((p3 * p4 + 0.1844 * p7) * fn) ** 1.5763;
  const fo = p1 * p2 * ((p3 * p4 + 0.1844) * fn * p15) ** 1.5763;
  // Each mode starts at its static value where its term is 0 and nears εr as the term grows. The
  // gap enters the even term through p7 and the odd one through p15.
  return { even: er - (er - even0) / (1 + fe), odd: er - (er - odd0) / (1 + fo) };
}

/** Two strips centred between planes b apart. On PCB copper Zdiff reads 1 to 5 % under the field solver's. */
export function coupledStripline(w: number, s: number, b: number, t: number, er: number): ModeValues {
  const { zEven, zOdd } = coupledStriplineCohn(w, s, b, er);
  const flags: LineFlag[] = [];
  if (t <= 0) return { zOdd, zEven, eeffOdd: er, eeffEven: er, flags };
  // What thickness adds to a single strip's admittance; in the odd mode also the walls that face each other.
  const added = 1 / striplineWheeler(w, b, t, er) - 1 / striplineWheeler(w, b, 0, er);
  // The facing walls as parallel plates of height t, with the odd mode's zero plane s/2 away. For
  // t 0.035, s 0.14 and εr 4 this adds about 0.00265 S.
  const walls = (2 * t) / ((ETA0 / sqrt(er)) * s);
  if (t / b > 0.09) {
    const verdict = "past the range the copper corrections were checked over";
    flags.push(warn("csl-t", `t/b ${past(t / b, 0.09)} above 0.09, ${verdict}`));
  }
  // Thickness adds admittance, so the impedances are inverted, summed and inverted back. The field
  // lies wholly in the dielectric, so εeff is εr in both modes.
  return pairOf({ z: 1 / (1 / zOdd + added + walls), eeff: er }, { z: 1 / (1 / zEven + added), eeff: er }, flags);
}

/** Exact for thin strips. */
export function coupledStriplineCohn(w: number, s: number, b: number, er: number): { zEven: number; zOdd: number } {
  // The moduli are tx·ty for the even mode and tx/ty for the odd. Their complements are built from
  // sech, since 1 − k² would lose its digits on wide strips. As s grows, ty nears 1 and both modes
  // near the same impedance.
  const x = (PI * w) / (2 * b);
  const y = (PI * (w + s)) / (2 * b);
  const [tx, ty, sx, sy] = [tanh(x), tanh(y), sech(x), sech(y)];
  const scale = (30 * PI) / sqrt(er);
  return {
    zEven: scale * kRatio(sqrt(sx ** 2 + tx ** 2 * sy ** 2), tx * ty),
    zOdd: scale * kRatio(sqrt(max(0, sx ** 2 - sy ** 2)) / ty, tx / ty),
  };
}

/**
 * v is the width of a single strip with the same εeff. It nears 2u as the gap closes, the pair
 * acting as one strip, and u as the gap widens. For u = 1 and g = 1 it is 21/11 + 0.368 ≈ 2.28.
 */
export function evenMode(u: number, g: number, er: number): Mode {
  const v = (u * (20 + g * g)) / (10 + g * g) + g * exp(-g);
  return modeOf(u, eeHJ(v, er), q4(u, g).q4);
}

export function oddMode(u: number, g: number, er: number): Mode {
  const eeff0 = eeHJ(u, er);
  const ao = 0.7287 * (eeff0 - (er + 1) / 2) * (1 - exp(-0.179 * u));
  const bo = (0.747 * er) / (0.15 + er);
  const co = bo - (bo - 0.207) * exp(-0.414 * u);
  const dO = 0.593 + 0.694 * exp(-0.562 * u);
  // The exponential fades with the gap, from (εr + 1)/2 + ao at g = 0 to the single strip's εeff
  // far apart.
  const eeff = ((er + 1) / 2 + ao - eeff0) * exp(-co * g ** dO) + eeff0;
  const q5 = 1.794 + 1.14 * log(1 + 0.638 / (g + 0.517 * g ** 2.43));
  const q6 = 0.2305 + log(g ** 10 / (1 + (g / 5.8) ** 10)) / 281.3 + log(1 + 0.598 * g ** 1.154) / 5.1;
  const q7 = (10 + 190 * g * g) / (1 + 82.3 * g ** 3);
  const q8 = exp(-6.5 - 0.95 * log(g) - (g / 0.15) ** 5);
  const q9 = log(q7) * (q8 + 1 / 16.5);
  const even = q4(u, g);
  // The odd mode starts from the even mode's q4 and subtracts a positive term, so for equal εeff
  // its impedance is the lower one.
  return modeOf(u, eeff, even.q4 - (q5 / even.q2) * u ** (q6 * u ** -q9));
}

export function q4(u: number, g: number): { q2: number; q4: number } {
  const q1 = 0.8695 * u ** 0.194;
  const q2 = 1 + 0.7519 * g + 0.189 * g ** 2.31;
  // g must be above 0, as the logarithm is −Infinity there. For wide gaps its term levels off at
  // 10·ln 3.4 / 241 ≈ 0.051.
  const q3 = 0.1975 + (16.6 + (8.4 / g) ** 6) ** -0.387 + log(g ** 10 / (1 + (g / 3.4) ** 10)) / 241;
  // Falls towards 0 as q2 grows with the gap, which brings the pair back to two single strips.
  return { q2, q4: (2 * q1) / q2 / (exp(-g) * u ** q3 + (2 - exp(-g)) * u ** -q3) };
}

/** The paper's ZL·√εeff0 is the single strip's impedance in air; its 377 is not `ETA0`. */
function modeOf(u: number, eeff: number, q: number): Mode {
  // With q = 0 this is the single strip. An `inAir` of 130 Ω and a q of 0.29 give 37.7/377 = 0.1,
  // so z is divided by 0.9.
  const inAir = z01(u);
  return { z: inAir / sqrt(eeff) / (1 - (inAir * q) / 377), eeff };
}
