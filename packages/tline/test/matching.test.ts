/*
 * Checks the matching networks by working out what they do: elements built for a load are run
 * through response or networkZin, and the reflection, impedance or delivered power is compared
 * with the ideal or with hand-worked numbers. Rounding to preferred values and the reading of
 * sampled loads and bands follow. Nearly all networks are built at the one frequency F, from a 50
 * Ω source.
 */
import type { MatchElement } from "@gavrovesk/protocol/matching";
import {
  bandStats,
  checkLoad,
  linspace,
  lNetworks,
  loadFromS11,
  neighbours,
  networkZin,
  piNetworks,
  response,
  searchRounded,
  smithTraces,
  tNetworks,
} from "@gavrovesk/tline/matching";
import { expect, it } from "vitest";
import { random } from "../../../testing/kicad.js";

const F = 1e8;
const near = (value: number) => expect.closeTo(value, 6);

it("matches any load with an L, and with a π and a T from the least Q on", () => {
  const next = random(24);
  const faults: unknown[] = [];
  // The count rises only for loads that checkLoad accepts, so 2000 are really matched. Resistances
  // spread evenly by decade from 0.1 Ω to 10 kΩ, and reactances from 0.01 Ω to 10 kΩ with either
  // sign.
  for (let tried = 0; tried < 2000; ) {
    const load = { re: 10 ** (5 * next() - 1), im: (next() < 0.5 ? -1 : 1) * 10 ** (6 * next() - 2) };
    if (checkLoad(load, F)) continue;
    tried++;
    const narrower = [piNetworks, tNetworks].flatMap((networks) => {
      const least = networks(load, F);
      return least.ok ? [least, networks(load, F, 50, least.qMin + 1.5)] : [least];
    });
    for (const found of [lNetworks(load, F), ...narrower]) {
      const worst =
        found.ok && Math.max(...found.solutions.map(({ elements }) => response(elements, () => load, [F]).mag[0]!));
      // A refused network leaves worst false and counts as a fault. The negated comparison also
      // catches NaN, which worst >= 1e-6 would let through.
      if (worst === false || !(worst < 1e-6)) faults.push({ load, found, worst });
    }
  }
  expect(faults).toEqual([]);
});

it("lists a network from the source", () => {
  // For 25 Ω, Q is √(50/25 − 1) = 1. That asks for 25 Ω of series reactance, 39.79 nH at F, and 50
  // Ω of shunt reactance, 31.83 pF.
  const low = [
    { kind: "C", topology: "shunt", value: expect.closeTo(31.83e-12, 14) },
    { kind: "L", topology: "series", value: expect.closeTo(39.79e-9, 11) },
  ];
  expect(lNetworks({ re: 25, im: 0 }, F)).toMatchObject({
    solutions: [{ elements: low, q: 1, form: "series at load" }, { q: 1 }],
  });
});

it.each([
  [{ re: 50, im: 0 }, "load already matches the source"],
  [{ re: 0, im: 50 }, "load has no positive real part; a lossless network cannot deliver power to it"],
  [{ re: 0.001, im: 50 }, "load is nearly purely reactive (R = 1.00e-3 Ω); the Q needed is impractical"],
  [{ re: 250, im: 0 }, "Q 1.000 is below the minimum 2.000 for this load"],
])("says why %j gets no network", (load, reason) => expect(piNetworks(load, F, 50, 1)).toEqual({ ok: false, reason }));

it("counts an element's loss by its own Q first", () => {
  const coil: MatchElement = { kind: "L", topology: "series", value: 100 / (2 * Math.PI * F) };
  const seen = networkZin([coil, { ...coil, q: 10 }], { re: 50, im: 0 }, F, { qL: 50 });
  // Each coil has 100 Ω of reactance. Its own Q of 10 costs 10 Ω and the general Q of 50 costs 2
  // Ω, so 50 + 10 + 2 = 62. With the source's 50 Ω that makes the 112 below.
  expect(seen).toEqual({ re: near(62), im: near(200) });
  const { delivered } = response([coil, { ...coil, q: 10 }], () => ({ re: 50, im: 0 }), [F], 50, { qL: 50 });
  expect(delivered).toEqual([near(100 ** 2 / (112 ** 2 + 200 ** 2))]);
});

it("rounds to preferred values, and finds a better set than the nearest", () => {
  expect(neighbours(5e-9, "E12")).toEqual({ below: 4.7e-9, above: 5.6e-9, nearest: 4.7e-9 });
  expect(neighbours(9.9e-12, "E96")).toEqual({ below: 9.76e-12, above: 1e-11, nearest: 1e-11 });
  expect(neighbours(4.7e-9, "E24")).toEqual({ below: 4.7e-9, above: 4.7e-9, nearest: 4.7e-9 });
  const sold = { series: "E24", under: 1e-12, step: 0.1e-12 } as const;
  // Under 1 pF the values are multiples of 0.1 pF, and from there on E24. Zero is not a value, so
  // 0.04 pF goes up to 0.1 on both sides.
  expect([0.47e-12, 0.3e-12, 0.04e-12, 1.04e-12].map((value) => neighbours(value, sold))).toEqual([
    { below: 0.4e-12, above: 0.5e-12, nearest: 0.5e-12 },
    { below: 0.3e-12, above: 0.3e-12, nearest: 0.3e-12 },
    { below: 0.1e-12, above: 0.1e-12, nearest: 0.1e-12 },
    { below: 1e-12, above: 1.1e-12, nearest: 1e-12 },
  ]);
  const load = { re: 12, im: -30 };
  const found = piNetworks(load, F, 50, 5);
  const rounded = (found.ok ? found.solutions : []).map(({ elements }) =>
    searchRounded(elements, { L: "E12" }, () => load, [F]),
  );
  expect(rounded.map(({ tried }) => tried)).toEqual([9, 9, 9, 9]);
  expect(rounded.some(({ delivered, nearestDelivered }) => delivered > nearestDelivered)).toBe(true);
});

it("reads a load between its samples, and finds the edges of its band", () => {
  const load = loadFromS11({ f: [1, 3], re: [0.2, 0], im: [0, 0.4] });
  // Outside the samples at 1 and 3 the nearest end holds; 2 lies halfway between them.
  expect(smithTraces([], load, linspace(0, 4, 3)).load).toEqual({
    re: [0.2, 0.1, 0].map(near),
    im: [0, 0.2, 0.4].map(near),
  });
  const stats = (rl: number[]) => bandStats({ f: [1, 2, 3, 4], s11: [], mag: rl.map((dB) => 10 ** (-dB / 20)), rl });
  // The band is where the return loss is at least 10 dB. Between 5 dB at 1 and 15 dB at 2 the edge
  // falls at 1.5, and a band still open at the last sample ends there.
  expect(stats([5, 15, 20, 12])).toMatchObject({ worstF: 1, bestF: 3, bandwidth: { lo: 1.5, hi: 4, width: 2.5 } });
  // No edge can be interpolated towards an infinite loss, so the neighbouring samples serve as
  // edges. The band is the one around the best sample; the 12 dB at 4 belongs to another.
  expect(stats([5, Infinity, 5, 12]).bandwidth).toEqual({ lo: 1, hi: 3, width: 2 });
  expect(stats([5, 9.9, 5, 1]).bandwidth).toBeNull();
});
