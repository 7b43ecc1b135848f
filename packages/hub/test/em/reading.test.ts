// What is read from solved S-parameters, how a tuning searches, and how a check's time is told.

import { antennaConvergence, bandwidthOf, resonanceOf, strangeness, zOf } from "@gavrovesk/hub/em/antenna/read";
import { secondsAgain, withoutPort } from "@gavrovesk/hub/em/antenna/solve";
import { builtResponse } from "@gavrovesk/hub/em/feed/built";
import { farGround, lostPower } from "@gavrovesk/hub/em/feed/doubts";
import { lineFindings } from "@gavrovesk/hub/em/feed/lines";
import { at, bandResults, convergence } from "@gavrovesk/hub/em/feed/read";
import { fieldDb } from "@gavrovesk/hub/em/field";
import type { RunnableAntenna, SMatrix, SweepResult } from "@gavrovesk/hub/em/job";
import { level } from "@gavrovesk/hub/em/numbers";
import { withoutPorts } from "@gavrovesk/hub/em/ports";
import { meshPair, throughPoints, touchstone } from "@gavrovesk/hub/em/response";
import { EmTrack } from "@gavrovesk/hub/em/track";
import { tuneFindings } from "@gavrovesk/hub/em/tune/findings";
import { bestOf, type SearchOptions, tuneSearch } from "@gavrovesk/hub/em/tune/search";
import { antennaPort, portWay } from "@gavrovesk/kicad/em";
import {
  bestMatch,
  type ComplexPair,
  type EmResponse,
  type FeedResponse,
  type TuneProposal,
  type TuneResult,
} from "@gavrovesk/protocol/wire/em";
import { expect, test } from "vitest";

/**
 * A complex value from its level in dB and its angle. The level is one of amplitude, hence the 20:
 * −20 dB gives a size of 0.1.
 */
const polar = (db: number, degrees = 0): ComplexPair => {
  const [size, angle] = [10 ** (db / 20), (degrees * Math.PI) / 180];
  return [size * Math.cos(angle), size * Math.sin(angle)];
};

/**
 * Uses one list for S11, S21 and S22, at the frequencies 1, 2 and so on, so a point's number is
 * its frequency.
 */
const feed = (...s: ComplexPair[]): FeedResponse => ({ f: s.map((_, i) => i + 1), s11: s, s21: s, s22: s });

test("a feed is read in dB between its points, and its phase the short way round", () => {
  const response = feed(polar(-20, 170), polar(-10, -170));
  // Halfway between −20 and −10 dB lies −15, which shows that levels are averaged and not
  // amplitudes. Past the last point the value of that point is held. From 170° to −170° it is 20°
  // across 180°, so the middle is 180 and not 0.
  expect(at(response, "s11", 1.5)).toBeCloseTo(-15);
  expect(at(response, "s11", 7)).toBeCloseTo(-10);
  expect(at(response, "s21", 1.5, "degrees")).toBeCloseTo(180);
  // A band is told by its worst points: the highest S11 and the lowest S21. At −10 dB a tenth of
  // the power is reflected, and −10·log10(0.9) is 0.458 dB.
  expect(bandResults(response, [{ name: "B", start: 1, stop: 2 }])).toMatchObject([
    { s11: -10, s21: -20, mismatch: 0.458 },
  ]);
  // Full reflection leaves no power and would give an infinite loss, so the number ends at 90.
  expect(bandResults(feed([1, 0], [1, 0]), [{ start: 1, stop: 2 }])[0]!.mismatch).toBe(90);
  const turned = feed(polar(-21, -170), polar(-10, -170));
  expect(convergence(response, turned, [{ start: 1, stop: 2 }])).toEqual({ s11: 1, s21: 1, phase: 20 });
  // Where a line reflects next to nothing, its dips say nothing of the meshes.
  expect(convergence(feed(polar(-50)), feed(polar(-31)), [{ start: 1, stop: 1 }]).s11).toBe(0);
});

test.each([
  [0.08, 0.07, undefined],
  [0.2, 0.19, "20% of the power is neither reflected nor passed on at 2500 MHz: the board's dielectric takes it"],
  [
    0.2,
    0.03,
    "20% of the power is neither reflected nor passed on at 2500 MHz, and the board's dielectric takes only 3%",
  ],
])("of %d of the power that is lost, the dielectric takes %d", (share, inPlies, told) => {
  // Compares as much of the text as the case gives. For the small loss of 8% there is no finding
  // at all, and the optional chaining makes both sides undefined.
  expect(lostPower({ lost: { f: 2.5e9, share, inPlies } })[0]?.text.slice(0, told?.length)).toBe(told);
});

test.each([
  ["as it took", 50, 70, 120],
  ["without the minutes in which the solver compiled itself", 800, 70, 140],
  ["of a coarse mesh alone", 50, null, 50],
])("another solve is told to take as long as the last: %s", (_, coarse, fine, expected) => {
  // 50 and 70 s add up to 120. The 800 s of the second case are cut to the finer mesh's 70, as a
  // coarser mesh shouldn't take longer than the finer, so 140 remain.
  expect(secondsAgain(coarse, fine)).toBe(expected);
});

test("a feed is judged with the line impedance that the board will have", () => {
  // A quarter of a wave long, where it reflects most
  const line = { from: 0, to: 17.9, z2d: 45.6, z2dModel: 50, eeff2dModel: 2.94 };
  // Passes everything on and reflects nothing, so whatever S11 comes out below is due to the
  // line's impedance alone.
  const solved: FeedResponse = { f: [2.442e9], s11: [[0, 0]], s21: [polar(0)], s22: [[0, 0]] };
  // A quarter wave of 45.6 Ω turns 50 Ω into 45.6²/50. Against 50 Ω this reflects (50² −
  // 45.6²)/(50² + 45.6²) = 0.092, about −20.7 dB.
  expect(level(builtResponse(solved, [line], 50)!.s11[0]!)).toBeCloseTo(
    20 * Math.log10((50 ** 2 - 45.6 ** 2) / (50 ** 2 + 45.6 ** 2)),
    1,
  );
  // 48.5 Ω against the model's 50 is too small a difference to correct for. One section without a
  // 2D impedance also stops the correction, as the whole line has to be known.
  expect(builtResponse(solved, [{ ...line, z2d: 48.5 }], 50)).toBeNull();
  expect(builtResponse(solved, [line, { ...line, z2d: null }], 50)).toBeNull();
});

test("what a feed's cross-sections are off the board is told once for each width of track", () => {
  const section = (w: number, g: number | null, z2d: number, z3d: number | null = null) => ({
    ...{ from: 0, to: 1, layer: "F.Cu", structure: "cpwg" as const, w, g },
    ...{ z2d, z2dModel: 52, eeff2dModel: 3, z3d, eeff3d: null },
  });
  // The first two share a width and are told as one range: 52 − 46.2 = 5.8 and 52 − 45.66 = 6.34.
  // Those with 51 Ω are near enough to the model's 52 to go unmentioned. The last is named for its
  // port mode, since 40 is 23% off 52.
  const sections = [
    section(0.2, 0.25, 45.66),
    section(0.2, 0.3, 46.2),
    section(0.2, null, 51),
    section(0.4, 0.2, 51, 40),
  ];
  expect(lineFindings(sections).map(({ text }) => text)).toEqual([
    "The 0.2 mm track with 0.25–0.3 mm gaps is 45.66–46.2 Ω as built (2D, with copper thickness and solder mask) and 52 Ω as the model draws it (thin copper, no mask): the model's line is 5.8–6.34 Ω off the board's.",
    "The 3D model's port mode (40 Ω) differs from the 2D solver (52 Ω) by more than 5% for the 0.4 mm track.",
  ]);
});

test("what the ports' way to the ground adds is taken off, and told where it would reflect", () => {
  const port = {
    name: "U1.4",
    pad: "U1.4",
    at: polar(0),
    along: polar(0),
    width: 0.15,
    top: 0,
    bottom: -1.51,
    ohms: 50,
  };
  // The same port with a strap, which makes its way to the ground longer: 2.7 mm instead of 1.5.
  const strapped = { ...port, name: "R8.2", width: 0.42, strap: { top: -0.755, from: -1.36, to: 0.21 } };
  const band = { start: 2e9, stop: 3e9, points: 5 };
  expect(farGround({ ports: [port, strapped], band })[0]!.text).toMatch(
    /^The model's ports reach the ground over 1\.5 mm at U1\.4 and 2\.7 mm at R8\.2\. The 2\.5 nH that this adds/,
  );
  // With the ground 0.2 mm below, the ports add too little to be worth telling.
  const near = { ...port, bottom: -0.2 };
  expect(farGround({ ports: [near, near], band })).toEqual([]);

  // No line at all between the two ports: without them nothing is reflected.
  const x = (2 * Math.PI * 2e9 * (portWay(port).henries + portWay(strapped).henries)) / 50;
  const [through, back] = [
    [4 / (4 + x * x), (-2 * x) / (4 + x * x)],
    [(x * x) / (4 + x * x), (2 * x) / (4 + x * x)],
  ];
  const S = [
    [[back], [through]],
    [[through], [back]],
  ] as SMatrix;
  const solved = { freq: [2e9], S, dense: { f: [2e9], S }, ohms: [50, 50] } as SweepResult;
  const bare = withoutPorts(
    solved,
    [port, strapped].map((port) => portWay(port).henries),
  );
  // Flattened, the matrix reads S11, S12, S21, S22 as pairs: 0, then 1, then 1, then 0. The dense
  // sweep is checked with the solved points, as both have to be corrected.
  for (const entries of [bare.S, bare.dense!.S])
    expect(entries.flat(3)).toEqual([0, 0, 1, 0, 1, 0, 0, 0].map((part) => expect.closeTo(part, 9)));
});

test("an antenna's port is taken off its impedance, and the far field follows", () => {
  const port = { top: 0, bottom: -1.4, width: 0.5 };
  const ports = [port] as unknown as RunnableAntenna["ports"];
  const ohms = 2 * Math.PI * 2.4e9 * antennaPort(port);
  expect(ohms).toBeCloseTo(12.3, 1);
  // 50 Ω behind the port's inductance
  const s11 = [ohms ** 2 / (1e4 + ohms ** 2), (100 * ohms) / (1e4 + ohms ** 2)];
  const solved = {
    freq: [2.4e9],
    S: [[[s11]]],
    dense: null,
    ohms: [50],
    farfield: { f: 2.4e9, peak: { gain: 2, realized: 1.93 }, efficiency: { radiation: 0.9, total: 0.886 } },
  } as unknown as SweepResult;
  const { S, farfield } = withoutPort(solved, { ports });
  expect(S[0]![0]![0]).toEqual([expect.closeTo(0, 9), expect.closeTo(0, 9)]);
  // Once the port is off, nothing is reflected, so the realized gain rises to the gain and the
  // total efficiency to the radiation efficiency. The gain and the radiation efficiency don't
  // depend on the match and stay.
  expect(farfield).toMatchObject({ peak: { gain: 2, realized: 2 }, efficiency: { total: expect.closeTo(0.9, 6) } });
});

test("meshes without both curves are compared where both were solved", () => {
  const points = (...f: number[]): EmResponse => ({ f, s11: f.map((each) => [each, 0]) });
  const coarse = { points: points(1, 3, 4), curve: null };
  // One of the two has no curve, so the other's is left aside and the frequencies 1 and 3, solved
  // on both, are compared. In the next line just 1 is shared, and a single point makes no
  // comparison.
  expect(meshPair({ points: points(1, 2, 3), curve: points(9) }, coarse)).toEqual([points(1, 3), points(1, 3)]);
  expect(meshPair({ points: points(1, 2), curve: null }, coarse)).toBeNull();
});

test("an antenna's resonance, bandwidth and impedance", () => {
  // Levels at steps of 13 MHz from 2.4 GHz, all with a phase of zero.
  const dip = (...levels: number[]): EmResponse => ({
    f: levels.map((_, i) => 2.4e9 + i * 13e6),
    s11: levels.map((db) => polar(db)),
  });
  // Between −5 and −15 dB the −10 dB are crossed halfway through the step, at 2.4065 GHz. On the
  // other side the level is still −12 at the last point, so the band stops there and is marked
  // open.
  expect(bandwidthOf(dip(-5, -15, -15, -12), 1)).toEqual({
    start: expect.closeTo(2.4065e9),
    stop: 2.439e9,
    open: true,
  });
  expect(bandwidthOf(dip(-5, -9, -5), 1)).toBeNull();
  expect(zOf([0.2, 0.4], 50)).toEqual({ r: expect.closeTo(50), x: expect.closeTo(50) });
  const within = { start: 2.41e9, stop: 2.42e9 };
  // The reactance passes zero at 2.25 GHz on one mesh and at 2.35 GHz on the other, hence the
  // shift of 100 MHz. `seenAs` is declared further down, which works because test bodies run after
  // the module has been evaluated.
  const [low, high] = [seenAs("10 -10", "12 10", "15 30"), seenAs("10 -30", "12 -10", "15 10")];
  expect(antennaConvergence(low, high, within, true)).toMatchObject({
    shift: expect.closeTo(100e6, -7),
    tolerance: expect.closeTo(11.2e6, -6),
    converged: false,
  });
  // Where the sweep has no resonance, only the curves tell.
  expect(antennaConvergence(dip(-12, -9), dip(-12, -9), within)).toMatchObject({ shift: null, converged: true });
  expect(antennaConvergence(dip(-12, -9), dip(-12, -6), within)).toMatchObject({ shift: null, converged: false });
});

/**
 * Takes each "R X" in ohms at 50 Ω, from 2.2 GHz in steps of 100 MHz, and answers the S11 that
 * such an impedance has: (z − 1)/(z + 1), split into real and imaginary part.
 */
const seenAs = (...impedances: string[]): EmResponse => ({
  f: impedances.map((_, i) => 2.2e9 + i * 1e8),
  s11: impedances.map((z) => {
    const [r, x] = z.split(" ").map((part) => Number(part) / 50) as ComplexPair;
    const d = (r + 1) ** 2 + x ** 2;
    return [(r * r + x * x - 1) / d, (2 * x) / d];
  }),
});

test.each([
  ["at the sweep's end", ["8 -10", "9 2", "20 14"], 2.285e9],
  ["in the sweep", ["30 -40", "40 -20", "50 20"], 2.355e9],
  ["far from there, and matched nowhere", ["59 -97", "20 -24", "12 8"], 2.375e9],
])("an antenna resonates where its reactance passes zero, though S11 is lowest %s", (_, impedances, f) => {
  // Both kinds of arm must agree here. A precision of −7.5 allows about 16 MHz to either side: in
  // the second case the reactance goes from −20 to 20 Ω between 2.3 and 2.4 GHz, so a straight
  // line gives 2.35 where 2.355 is expected.
  for (const isOpen of [true, false])
    expect(resonanceOf(seenAs(...impedances), isOpen)).toMatchObject({ f: expect.closeTo(f, -7.5), edge: false });
});

test("where an antenna matches best is told beside its resonance, unless it is there", () => {
  const told = (isOpen: boolean, ...impedances: string[]) => {
    const points = seenAs(...impedances);
    return bestMatch({ points, curve: null, resonance: resonanceOf(points, isOpen) });
  };
  // 50 + j20 Ω at 2.4 GHz reflects 0.196, which is −14.2 dB, better than at the resonance near
  // 2.35 GHz. In the next case the lowest S11 is at the resonance itself, so there is nothing to
  // add.
  expect(told(false, "30 -40", "40 -20", "50 20")).toEqual({ f: 2.4e9, s11: expect.closeTo(-14.2, 1) });
  expect(told(false, "20 -40", "30 0", "40 45")).toBeNull();
  expect(told(false, "13 39", "19 56", "43 103")).toBeNull();
  expect(told(true, "20 60", "30 50", "40 90"), "the sweep lacks the resonance").toBeNull();
});

test.each([
  ["a series resonance", ["20 -40", "13 36"], -5.9],
  ["an inverted F's", ["30 45", "30 -45"], -9.8],
])("%s between two solved frequencies is as badly matched as they tell", (_, impedances, level) => {
  // The two kinds are drawn in different ways. In series, the reactance is zero where R is about
  // 16 Ω, which gives −5.9 dB. For the inverted F the admittance counts: 30 ± j45 Ω meet at (30² +
  // 45²)/30 = 97.5 Ω, which gives −9.8 dB. A line through its impedances would pass 30 Ω and
  // promise −12, and with it a bandwidth that isn't there.
  const drawn = throughPoints(seenAs(...impedances));
  const { i, s11 } = resonanceOf(drawn);
  expect([s11, bandwidthOf(drawn, i)]).toEqual([expect.closeTo(level, 1), null]);
});

test.each([
  ["an arm that is inductive throughout", ["13 39", "19 56", "43 103"], true],
  ["a match far from where the reactance passes zero", ["20 -60", "50 -30", "15 -40", "15 10"], true],
  ["a resonance that is badly matched", ["10 -20", "10 1", "10 22"], undefined],
  ["an inverted F's, where the reactance falls", ["30 45", "70 5", "30 -45"], undefined],
  ["beside an antiresonance", ["246 4", "154 -100", "73 -107"], true],
])("S11's lowest point is called a resonance only where one is: %s", (_, impedances, reactive) => {
  const { i, reactive: told } = resonanceOf(seenAs(...impedances));
  // In all these cases S11 is lowest at the middle or second point, so the index is the same and
  // the mark alone tells the cases apart.
  expect([i, told]).toEqual([1, reactive]);
});

test.each([
  ["in the sweep", ["5 -10", "19 30", "43 103"], { f: 2.225e9, edge: false }],
  ["below one that ends past its antiresonance", ["8 8", "97 110", "154 -100"], { f: 2.2e9, edge: true }],
  ["below one that begins there", ["240 -20", "154 -100", "73 -107"], { f: 2.2e9, edge: true }],
  ["above one that is capacitive and rises", ["2 -90", "4 -60", "6 -40"], { f: 2.4e9, edge: true }],
])(
  "an open arm that is matched nowhere resonates where its reactance rises through zero: %s",
  (_, impedances, told) => {
    // In the first case the zero lies a quarter of the way from −10 to 30 Ω, at 2.225 GHz. Where
    // it is outside, the end of the sweep nearest to it is given with `edge`. toEqual takes an
    // undefined `reactive` as absent, so the comparison also asks that none of these is marked.
    const { f, edge, reactive } = resonanceOf(seenAs(...impedances), true);
    expect({ f, edge, reactive }).toEqual({ ...told, f: expect.closeTo(told.f, -7.5) });
  },
);

test.each([
  [6.3, 0.004, "No antenna radiates only 0% of the power that it takes"],
  [-2, 0.9, "No antenna has a resistance of 0 Ω or less"],
  [6.3, 0.1, null],
  [6.3, undefined, null],
])("a solve with %s Ω that radiates a share of %s is called an antenna's only where it can be", (r, radiation, why) => {
  // A solve without a far field has no efficiency at all, and then the resistance alone is judged.
  const efficiency = radiation === undefined ? null : { radiation, total: radiation };
  expect(strangeness({ r }, { efficiency })).toBe(why);
});

test("a two-port's Touchstone line has S21 before S12", () => {
  // One frequency per entry. The first index is the port that receives, so 0.21 is S21, and it has
  // to be written before the 0.12 of S12.
  const entry = (re: number): ComplexPair[] => [[re, -0.01]];
  const S = [
    [entry(0.11), entry(0.12)],
    [entry(0.21), entry(0.22)],
  ];
  expect(touchstone([2.4e9], S, 50, ["A feed"])).toBe(
    `! A feed\n# Hz S RI R 50\n2400000000${[1.1, 2.1, 1.2, 2.2].map((re) => ` ${re}00000000e-1 -1.000000000e-2`).join("")}\n`,
  );
});

test("the field is drawn in dB below its peak", () => {
  // 2 is a hundredth of the peak of 200, so −40 dB. A NaN must neither become the peak nor be
  // turned into a number, and zero field is minus infinity.
  const levels = fieldDb(new Float32Array([Number.NaN, 200, 2, 0]));
  expect([...levels]).toEqual([Number.NaN, 0, -40, Number.NEGATIVE_INFINITY]);
});

// A quarter-wave arm that resonates at 2500 MHz as drawn, seen through a sweep that it can leave
test.each<[string, Partial<SearchOptions>, string, number]>([
  ["as drawn", { target: 2500e6 }, "met", 1],
  ["longer", { target: 2300e6 }, "met", 4],
  ["past the sweep's end and back", { target: 2800e6, slope0: () => -60e6 }, "met", 5],
  ["from beyond the sweep's start", { target: 2440e6, from: 10, hi: 20 }, "met", 5],
  ["out of reach", { target: 2900e6, lo: -1 }, "unreachable", 2],
  ["finer than a step", { target: 2499.6e6, tolerance: () => 1 }, "stalled", 1],
  ["out of solves", { target: 2100e6, tolerance: () => 1, max: 2 }, "budget", 2],
])("a tuning's search: %s", async (_, options, status, most) => {
  // Resonance falls as the arm of 22 grows: 2300 MHz needs about 1.9 more. Outside 2 to 3 GHz the
  // reading sticks to the sweep's end and says so, as a real sweep would. The start at 10 would
  // give 1719 MHz and so reads as 2000 at an edge.
  const evaluate = async (by: number) => {
    const f = (2500e6 * 22) / (22 + by);
    return { by, value: Math.min(Math.max(f, 2e9), 3e9), edge: f <= 2e9 || f >= 3e9 };
  };
  // The cases override these. For 2900 MHz the arm would have to lose about 3, which `lo: -1`
  // forbids, while the usual −8 would allow it.
  const usual = { target: 0, tolerance: () => 6e6, lo: -8, hi: 8, slope0: () => -167e6, max: 5 };
  const search = await tuneSearch(evaluate, { ...usual, ...options });
  expect(search.status).toBe(status);
  expect(search.points.length).toBeLessThanOrEqual(most);
  if (status === "met") expect(Math.abs(search.best.value - options.target!)).toBeLessThanOrEqual(6e6);
});

test("on a mesh whose readings scatter, a tuning goes on along the slope it knows, then between what it has read", async () => {
  // Readings in the order of the solves. The first is 14 MHz off and misses the 12 MHz allowed, so
  // the known slope gives a step of 14/78 = 0.18, to 1.18. That reads 20 MHz low, and between the
  // two readings the target lies at 1.07, where 2441 is near enough.
  const read = [2454e6, 2420e6, 2441e6];
  const { status, points } = await tuneSearch(async (by) => ({ by, value: read.shift()!, edge: false }), {
    ...{ target: 2440e6, tolerance: () => 12e6, lo: -8, hi: 8, slope0: () => -167e6, max: 3 },
    ...{ from: 1, slope: -78e6 },
  });
  expect([status, ...points.map(({ by }) => by)]).toEqual(["met", 1, 1.18, 1.07]);
});

test("a tuning takes a resonance that it has read before a nearer end of the sweep", () => {
  // 18 MHz off the target, against 12 for the sweep's end. The end is no reading of the resonance,
  // just a bound on it, so it loses although it is nearer. Both orders are tried, so that being
  // first in the list can't decide.
  const read = { by: 0.2, value: 2470e6, edge: false };
  const atEnd = { by: 0, value: 2500e6, edge: true };
  expect([bestOf([read, atEnd], 2488e6), bestOf([atEnd, read], 2488e6)]).toEqual([read, read]);
});

test.each([
  ["coarser", ": the 5 solves on the coarser mesh ran out."],
  ["finer", ": the solves on the finer mesh ran out."],
  [null, "."],
] as const)("a tuning that ends off its target says which mesh had no solves left: %s", (ranOut, end) => {
  const aim = { target: { kind: "resonance", f: 2440e6 }, tolerance: 12e6, arm: { net: "/ANT", length: 15 } };
  const proposal = { by: 1, length: 16, mesh: "finer", resonance: 2470e6, shift: 0 };
  const verdict = { met: false, off: { by: 30e6, tolerance: 12e6 }, correctedAlong: null, ranOut };
  // The miss is the second finding. Its 30 MHz are 2470 − 2440, and the verdict's `ranOut` adds
  // the ending alone.
  const [, miss] = tuneFindings(aim as TuneResult, proposal as TuneProposal, verdict);
  expect(miss?.text).toBe(`The finer mesh reads 30 MHz above the target (the tolerance is 12 MHz)${end}`);
});

test("the time left follows the machine's pace, and then the sweep's", () => {
  // The track reads this variable through its clock, so the test moves time by setting it.
  let seconds = 0;
  const track = new EmTrack(null, () => seconds * 1000);
  track.expect([
    ["coarse", 60],
    ["fine", null],
  ]);
  // As long as one part has no estimate, no total is given.
  expect(track.eta()).toBeNull();
  track.expect([["fine", 100]]);
  track.part("coarse");
  const sweep = track.events({ mesh: "mesh", solve: "solve" });
  seconds = 10;
  sweep({ event: "stage", stage: "solve", points: 10 });
  seconds = 30;
  sweep({ event: "progress", stage: "solve", done: 2, of: 10 });
  // After 30 s, 69 more make the coarse part about 99 s where 60 were expected, and the same pace
  // turns the fine part's 100 into 166. The 69 lie between the 30 that the estimate leaves and the
  // 80 that the sweep's pace gives: 2 points in 20 s, with 8 to go.
  expect(track.eta()).toBe(69 + 166);
  seconds = 90;
  track.part("fine");
  // The coarse part took 90 s instead of 60, so the fine part's 100 are taken as 150.
  expect(track.eta()).toBe(150);
  const hear = track.events({ mesh: "refine" });
  hear({ event: "stage", stage: "solve", points: 10 });
  seconds += 40;
  hear({ event: "progress", stage: "solve", done: 2, of: 10 });
  // The pace would leave 150 − 40 = 110 s, and the sweep, with 2 points in 40 s and 8 to go, 160.
  // The answer lies between the two.
  expect(track.eta()).toBe(133);
});
