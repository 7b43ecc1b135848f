// Measures and checks, on traces whose answers are known.

import { check, measure, otherWay } from "@gavrovesk/hub/sim/measures";
import type { SimTrace } from "@gavrovesk/hub/sim/traces";
import type { BenchMeasure } from "@gavrovesk/protocol/sim/document";
import { measuredText } from "@gavrovesk/protocol/sim/outcome";
import { expect, it } from "vitest";

/** Up to 4 V in a second, down to 2 V in the next, and level for two more. */
const STEP: SimTrace = {
  x: Float64Array.of(0, 1, 2, 4),
  y: Float64Array.of(0, 4, 2, 2),
  im: null,
  unit: "V",
  xUnit: "s",
};

/** Three poles at 1 kHz and a gain of 2^1.5, which leaves 0 dB and −135° there. */
const x = Float64Array.from({ length: 601 }, (_, i) => 10 ** (i / 100));
const loop = (part: (angle: number) => number) =>
  x.map((f) => (2 / (1 + (f / 1e3) ** 2)) ** 1.5 * part(-3 * Math.atan(f / 1e3)));
const LOOP: SimTrace = { x, y: loop(Math.cos), im: loop(Math.sin), unit: "V", xUnit: "Hz" };

/** An RC of 12.2 kHz, with ten points to the decade. */
const tenths = Float64Array.from({ length: 51 }, (_, i) => 10 ** (1 + i / 10));
const RC: SimTrace = {
  ...LOOP,
  x: tenths,
  y: tenths.map((f) => 1 / (1 + (f / 12200) ** 2)),
  im: tenths.map((f) => -(f / 12200) / (1 + (f / 12200) ** 2)),
};

/**
 * A series resonance at 1.3 kHz with a Q of 10: over its capacitor, its resistor, and its other two with a little loss.
 */
const resonance = (over: (ratio: number) => [re: number, im: number]): SimTrace => {
  const values = Array.from(tenths, (f) => {
    const [ratio, [re, im]] = [f / 1300, over(f / 1300)];
    const [a, b] = [1 - ratio ** 2, ratio / 10];
    return [(re * a + im * b) / (a * a + b * b), (im * a - re * b) / (a * a + b * b)] as const;
  });
  return { ...RC, y: Float64Array.from(values, ([re]) => re), im: Float64Array.from(values, ([, im]) => im) };
};
const SERIES = [
  resonance(() => [1, 0]),
  resonance((ratio) => [0, ratio / 10]),
  resonance((ratio) => [1 - ratio ** 2, ratio / 1e4]),
] as const;

/** A high-pass of 1 kHz, and a white noise of 3 V/√Hz. */
const HIGH: SimTrace = { ...LOOP, y: x.map((f) => f / Math.hypot(f, 1e3)), im: x.map(() => 0) };
/** A band-pass of 100 Hz to 10 kHz, and a low-pass that rings at 1 kHz by 20 dB. */
const BAND: SimTrace = { ...HIGH, y: x.map((f) => f / Math.hypot(f, 100) / Math.hypot(1, f / 1e4)) };
const RINGS: SimTrace = { ...HIGH, y: x.map((f) => 1 / Math.hypot(1 - (f / 1e3) ** 2, f / 1e4)) };
/** The same RC by a linear sweep, whose second sample lies beyond its corner. */
const evenly = Float64Array.from({ length: 51 }, (_, i) => 10 + i * 2e4);
const LINEAR: SimTrace = {
  ...RC,
  x: evenly,
  y: evenly.map((f) => 1 / (1 + (f / 12200) ** 2)),
  im: evenly.map((f) => -(f / 12200) / (1 + (f / 12200) ** 2)),
};
/** The same RC from a fifth of its corner on. */
const NEAR: SimTrace = { ...RC, x: RC.x.subarray(24), y: RC.y.subarray(24), im: RC.im!.subarray(24) };
/** Two integrators, and poles at 1 kHz and 1 MHz: 0 dB at 100 Hz, with a lag of 180° and 5.7°. */
const angle = (f: number) => -Math.PI - Math.atan(f / 1e3) - Math.atan(f / 1e6);
const LATE: SimTrace = {
  ...LOOP,
  y: x.map((f) => (100.5 / f) ** 2 * Math.cos(angle(f))),
  im: x.map((f) => (100.5 / f) ** 2 * Math.sin(angle(f))),
};
/** An LC filter of 1 kHz with a gain of 10 and a pole at 10 kHz, from some frequency on. */
const ringing = (start: number): SimTrace => {
  const run = x.filter((f) => f >= start);
  const parts = run.map((f) => 10 / Math.hypot(1 - (f / 1e3) ** 2, f / 1e4) / Math.hypot(1, f / 1e4));
  const lag = (f: number) => -Math.atan2(f / 1e4, 1 - (f / 1e3) ** 2) - Math.atan(f / 1e4);
  return {
    ...LOOP,
    x: run,
    y: parts.map((size, i) => size * Math.cos(lag(run[i]!))),
    im: parts.map((size, i) => size * Math.sin(lag(run[i]!))),
  };
};
/** An integrator that leaves 0 dB at 1 kHz, and a resonance that lifts it above that again at 10 kHz. */
const lagAgain = (f: number) => -Math.PI / 2 - Math.atan2(f / 3e5, 1 - (f / 1e4) ** 2);
const again = x.map((f) => 1e3 / f / Math.hypot(1 - (f / 1e4) ** 2, f / 3e5));
const AGAIN: SimTrace = {
  ...LOOP,
  y: again.map((size, i) => size * Math.cos(lagAgain(x[i]!))),
  im: again.map((size, i) => size * Math.sin(lagAgain(x[i]!))),
};
const FALLS: SimTrace = { ...HIGH, y: x.map((f) => 1 / f) };
const NOISE: SimTrace = { ...STEP, y: Float64Array.of(3, 3, 3, 3), unit: "V/√Hz", xUnit: "Hz" };

/** 1 µV/√Hz behind that RC. */
const FILTERED: SimTrace = { ...NOISE, x: tenths, y: tenths.map((f) => 1e-6 / Math.hypot(1, f / 12200)) };

/** A pulse of 4 V that goes up in a second, to 5 V at first, and down by 5 V a second, to −1 V at first. */
const SHOOTS: SimTrace = {
  ...STEP,
  x: Float64Array.of(0, 3, 4.25, 4.5, 9, 10, 10.2, 20),
  y: Float64Array.of(0, 0, 5, 4, 4, -1, 0, 0),
};

/** Down from 4 V to 0 V in a second, and up again in two. */
const PULSE: SimTrace = { ...STEP, x: Float64Array.of(0, 1, 2, 3, 5, 6), y: Float64Array.of(4, 4, 0, 0, 4, 4.01) };

/** Charged for so many time constants of 1 s, with a ripple of so many periods in all. */
const charged = (long: number, periods = 0): SimTrace => {
  const x = Float64Array.from({ length: 2001 }, (_, i) => (i * long) / 2000);
  return { ...STEP, x, y: x.map((t) => 1 - Math.exp(-t) + 0.03 * Math.sin((2 * Math.PI * periods * t) / long)) };
};

const SPARSE = Float64Array.from({ length: 51 }, (_, i) => i / 5);

const until = (end: number, { x, y, im, ...units }: SimTrace): SimTrace => {
  const count = x.findIndex((f) => f > end);
  return { x: x.slice(0, count), y: y.slice(0, count), im: im!.slice(0, count), ...units };
};

const inverted = ({ y, im, ...rest }: SimTrace): SimTrace => ({ ...rest, y: y.map((v) => -v), im: im!.map((v) => -v) });

/** A ripple of 20 mV on what still rises by some V. */
const rippling = (slow: number): SimTrace => ({
  ...STEP,
  x: Float64Array.from({ length: 41 }, (_, i) => i),
  y: Float64Array.from({ length: 41 }, (_, i) => slow * Math.sin((Math.PI / 80) * i) + (i % 2 ? 0.01 : -0.01)),
});

/** The same ripple on a supply that starts from 0 V, and that may fail once more in the middle. */
const started = (volts: number, middle = volts): SimTrace => {
  const { y, ...rest } = rippling(0);
  return { ...rest, y: y.map((ripple, i) => (i === 0 ? 0 : (i === 20 ? middle : volts) + ripple)) };
};

/** A capacitor of 1 V and 1 s, told at so many seconds. */
const charging = (step: number): SimTrace => {
  const x = Float64Array.from({ length: Math.round(5 / step) + 1 }, (_, i) => i * step);
  return { ...STEP, x, y: x.map((t) => 1 - Math.exp(-t)) };
};

/** A small ripple on one of 1 V that is a hundred times slower, and that may be a start's, which dies away. */
const swaying = (periods: number, decay: number, ripple = 0.003): SimTrace => {
  const x = Float64Array.from({ length: 2000 * periods + 1 }, (_, i) => i / 2000);
  const y = x.map((t) => 0.5 * Math.exp(-decay * t) * Math.sin(2 * Math.PI * t) + ripple * Math.sin(200 * Math.PI * t));
  return { ...STEP, x, y };
};

type Asked = Omit<BenchMeasure, "id" | "of">;
const measured = (asked: Asked, trace: SimTrace) =>
  measure({ id: "m", of: "V(a)", ...asked }, trace, trace.im ? "ac" : "tran");

it.each<[Asked, SimTrace, string]>([
  [{ fn: "pp", from: "0.5", to: "1.5" }, STEP, "2 V"],
  [{ fn: "pp" }, rippling(0), "20 mV"],
  [{ fn: "pp" }, started(0.5), "510 mV (20 mV at a time, the rest is slower, as a start that still settles)"],
  [{ fn: "pp" }, started(0.5, 0), "520 mV"],
  [{ fn: "pp" }, rippling(0.1), "119.9 mV (20.08 mV at a time, the rest is slower, as a start that still settles)"],
  [{ fn: "pp" }, swaying(1, 0.1), "957.4 mV (5.855 mV at a time, the rest is slower, as a start that still settles)"],
  [{ fn: "pp" }, swaying(4, 0.1), "957.4 mV (6.087 mV at a time, the rest is slower, as a start that still settles)"],
  [
    { fn: "pp" },
    swaying(1, 0.1, 5e-4),
    "952.4 mV (980.9 µV at a time, the rest is slower, as a start that still settles)",
  ],
  [{ fn: "pp" }, swaying(4, 0), "1.006 V"],
  [{ fn: "pp" }, swaying(1, 0.1, 0), "951.6 mV"],
  [{ fn: "avg" }, STEP, "2.25 V"],
  [{ fn: "avg", from: "0.5", to: "0.5" }, STEP, "2 V"],
  [{ fn: "rms", from: "2" }, STEP, "2 V"],
  [{ fn: "integral", to: "1" }, STEP, "2 V·s"],
  [{ fn: "at", at: "250m" }, STEP, "1 V"],
  [{ fn: "min" }, { ...STEP, y: Float64Array.of(-3e-14, 24, 0, 0) }, "0 V"],
  [{ fn: "min" }, { ...STEP, y: Float64Array.of(-3e-11, 24, 0, 0) }, "-30 pV"],
  [
    { fn: "cross", level: "3", edge: "fall" },
    STEP,
    "1.5 s (where V(a) falls through 3 V; between two points 1 s apart: a smaller step is more exact)",
  ],
  [
    { fn: "cross", level: "0.5" },
    charging(0.5),
    "723.2 ms (where V(a) crosses 500 mV; between two points 500 ms apart: a smaller step is more exact)",
  ],
  [{ fn: "cross", level: "0.5" }, charging(0.01), "693.2 ms (where V(a) crosses 500 mV)"],
  [{ fn: "cross", level: "5" }, STEP, "not found"],
  [{ fn: "fall", from: "1" }, STEP, "800 ms"],
  [{ fn: "fall", to: "1" }, STEP, "no full 10–90 % fall in the window"],
  [{ fn: "fall" }, PULSE, "802 ms"],
  [{ fn: "fall", from: "2", to: "5" }, PULSE, "no full 10–90 % fall in the window"],
  [{ fn: "rise" }, PULSE, "1.604 s"],
  [{ fn: "rise" }, SHOOTS, "800 ms"],
  [{ fn: "fall" }, SHOOTS, "640 ms"],
  [{ fn: "rise" }, charged(7), "2.189 s"],
  [{ fn: "rise" }, charged(20, 29), "2.056 s"],
  // It has been higher, and is on its way up again.
  [{ fn: "rise" }, { ...STEP, x: STEP.x, y: Float64Array.of(0, 4, 2, 2.5) }, "500 ms"],
  [
    { fn: "rise" },
    charged(2.7),
    "1.732 s (still on its way at the end: 10–90 % of what it had reached by then; give it a later end)",
  ],
  [
    { fn: "rise" },
    charged(3, 200),
    "1.681 s (still on its way at the end: 10–90 % of what it had reached by then; give it a later end)",
  ],
  [{ fn: "settle" }, STEP, "1.98 s (from 0 s)"],
  [{ fn: "settle", from: "1" }, STEP, "980 ms (from 1 s)"],
  [{ fn: "settle" }, charged(7), "3.868 s (from 0 s)"],
  [{ fn: "settle" }, { ...charged(7), x: SPARSE, y: SPARSE.map((t) => 1 - Math.exp(-t)) }, "3.915 s (from 0 s)"],
  [
    { fn: "settle" },
    charged(4),
    "3.272 s (from 0 s; still on its way at the end: within 2% of what it had reached by then; give it a later end)",
  ],
  [
    { fn: "settle", to: "1" },
    { ...STEP, x: Float64Array.of(0, 0.5, 0.95, 1) },
    "not settled by the end: in the band for only the last 59 ms of 1 s; give it a later end",
  ],
  [
    { fn: "settle" },
    charged(20, 29.8),
    "leaves the band every 670 ms up to the end, and no less far: a later end changes nothing. Give a band that holds its ripple, such as “61m”; of steps that come again and again, from and to round one",
  ],
  [{ fn: "settle", band: "70m" }, charged(20, 29.8), "2.589 s (from 0 s)"],
  [{ fn: "settle", to: "0" }, STEP, "2% of its last value, 0 V, is too small a band: give band as a value"],
  [
    { fn: "settle" },
    { ...charged(8), y: charged(8).y.map((part) => 4 - 4 * part) },
    "2% of its last value, 1.342 mV, is too small a band: give band as a value, such as “80m”",
  ],
  ...(["rise", "fall"] as const).map((fn): [Asked, SimTrace, string] => [
    { fn },
    { ...STEP, y: Float64Array.of(5, 5 - 1e-14, 5, 5 + 1e-14) },
    `no full 10–90 % ${fn} in the window`,
  ]),
  [{ fn: "max", from: "3", to: "1" }, STEP, "empty window"],
  [{ fn: "settle", band: "10 mV" }, STEP, "band “10 mV” is not a percentage or a value"],
  [{ fn: "settle", band: "2,5%" }, STEP, "band “2,5%” is not a percentage or a value"],
  [{ fn: "cross", level: "1,5" }, STEP, "level “1,5” is not a number"],
  [{ fn: "cross" }, charging(0.01), "686.4 ms (where V(a) crosses midway)"],
  [{ fn: "cross", to: "1" }, STEP, "a straight line is midway in the middle, whatever the circuit is: give level"],
  [{ fn: "max", at: "1", level: "3" }, STEP, "4 V (at, level aren’t used: max takes from, to)"],
  [{ fn: "rise" }, { ...STEP, x: x.slice(0, 1) }, "rise needs more than one point"],
  [{ fn: "max" }, until(1, RINGS), "0.00 dB"],
  [{ fn: "f3db" }, until(1, RINGS), "f3db needs more than one point"],
  [{ fn: "gain", at: "1k" }, until(1, RINGS), "1 kHz is outside the run (1 Hz to 1 Hz)"],
  [{ fn: "max", from: "soon" }, STEP, "from “soon” is not a number"],
  [{ fn: "pm" }, STEP, "pm is for AC results"],
  ...(["f3db", "phase"] as const).map((fn): [Asked, SimTrace, string] => [
    { fn, at: "1k" },
    { ...LOOP, y: x.map(() => 0), im: x.map(() => 0) },
    "no signal",
  ]),
  [{ fn: "pm" }, LOOP, "45.0°"],
  [{ fn: "pm" }, inverted(LOOP), "45.0° (the loop’s signal is inverted)"],
  [{ fn: "pm" }, LATE, "-5.7°"],
  [{ fn: "pm" }, inverted(LATE), "-5.7° (the loop’s signal is inverted)"],
  [{ fn: "pm" }, ringing(1), "-16.0°"],
  [{ fn: "pm" }, ringing(710), "the loop’s phase can’t be told from 724.4 Hz on: start lower, with more points"],
  [{ fn: "pm" }, AGAIN, "-68.7° (at 10.44 kHz, of 2 falls through 0 dB)"],
  [{ fn: "pm", to: "5k" }, AGAIN, "89.8°"],
  [{ fn: "phase", at: "1Meg" }, LOOP, "-269.8°"],
  [{ fn: "gain", at: "10Meg" }, LOOP, "10 MHz is outside the run (1 Hz to 1 MHz)"],
  [{ fn: "gain", at: "1MHz" }, LOOP, "1 mHz is outside the run (1 Hz to 1 MHz)"],
  [{ fn: "at", at: "10" }, STEP, "10 s is outside the run (0 s to 4 s)"],
  [{ fn: "peak" }, LOOP, "9.03 dB"],
  [{ fn: "f3db" }, RC, "12.2 kHz"],
  [{ fn: "f3db" }, LINEAR, "12.2 kHz"],
  [{ fn: "f3db" }, NEAR, "the gain already falls at 2.512 kHz: widen the run’s range"],
  [{ fn: "gain", at: "12.2k" }, RC, "-3.01 dB"],
  [{ fn: "phase", at: "12.2k" }, RC, "-45.0°"],
  [{ fn: "max", from: "12.2k" }, RC, "-3.01 dB"],
  [{ fn: "peak" }, SERIES[0], "20.01 dB"],
  [{ fn: "min" }, SERIES[2], "-60.00 dB"],
  [{ fn: "gain", at: "1300" }, SERIES[2], "-60.00 dB"],
  [{ fn: "f3db", from: "1300" }, SERIES[1], "1.367 kHz"],
  [{ fn: "f3db", to: "1300" }, SERIES[1], "1.237 kHz"],
  [{ fn: "f3db" }, SERIES[2], "band-stop: give from or to (its lowest is at 1.3 kHz)"],
  [{ fn: "f3db", from: "1300" }, SERIES[2], "1.367 kHz"],
  [{ fn: "f3db", from: "20" }, SERIES[2], "1.367 kHz"],
  [{ fn: "f3db", to: "1300" }, SERIES[2], "1.237 kHz"],
  [{ fn: "f3db", to: "100k" }, SERIES[2], "1.237 kHz"],
  [{ fn: "f3db" }, LOOP, "509.8 Hz"],
  [{ fn: "f3db" }, HIGH, "1 kHz"],
  [{ fn: "f3db" }, BAND, "band-pass: give from or to (its peak is at 1 kHz)"],
  [{ fn: "f3db" }, until(1e4, BAND), "band-pass: give from or to (its peak is at 1 kHz)"],
  [{ fn: "max", to: "7" }, STEP, "7 s is outside the run (0 s to 4 s)"],
  [{ fn: "f3db", from: "200" }, BAND, "10.2 kHz"],
  [{ fn: "f3db", to: "1k" }, BAND, "98.06 Hz"],
  [{ fn: "f3db", to: "1Meg" }, BAND, "98.06 Hz"],
  [{ fn: "f3db", from: "1" }, BAND, "10.2 kHz"],
  [{ fn: "f3db" }, RINGS, "1.551 kHz"],
  [{ fn: "f3db", from: "1k" }, RINGS, "1.046 kHz"],
  [{ fn: "f3db" }, FALLS, "the gain already falls at 1 Hz: widen the run’s range"],
  [{ fn: "integral" }, NOISE, "6 V"],
  [{ fn: "integral" }, FILTERED, "137.9 µV"],
  [{ fn: "cross", level: "0.5u" }, FILTERED, "21.13 kHz (where V(a) crosses 500 nV/√Hz)"],
  [{ fn: "integral" }, { ...NOISE, unit: "A/√Hz (input)" }, "6 A"],
  [{ fn: "pm", to: "100" }, LOOP, "the gain never falls through 0 dB in the window"],
])("measures %j", (asked, trace, text) => {
  expect(measured(asked, trace).text).toBe(text);
});

it.each<[Asked, SimTrace, string]>([
  [{ fn: "min", from: "6m", to: "8m" }, STEP, "min of V(a) from 6 ms to 8 ms"],
  [{ fn: "at", at: "250m" }, STEP, "V(a) at 250 ms"],
  [{ fn: "gain", at: "1k" }, LOOP, "gain of V(a) at 1 kHz"],
  [{ fn: "max", at: "1" }, STEP, "max of V(a)"],
  [{ fn: "settle" }, STEP, "settle of V(a) to within 2%"],
  [{ fn: "settle", band: "10m", from: "1" }, STEP, "settle of V(a) to within 10 mV from 1 s"],
])("says of which part of the run %j is", (asked, trace, text) => {
  expect(measuredText(measured(asked, trace))).toBe(text);
});

it.each<readonly [object, boolean | null, string]>([
  [{ min: "4", max: "4" }, true, "4 V (4 V to 4 V)"],
  [{ max: "50m" }, false, "4 V (≤ 50 mV)"],
  [{ min: "low" }, null, "a limit is not a number"],
  [{ max: "50 mV" }, false, "4 V (≤ 50 mV)"],
  ...["50 mA", "5 MV", "5%", "3V3", "3.9..4.1"].map((max) => [{ max }, null, "a limit is not a number"] as const),
  [{ max: "3.9999999 V" }, true, "4 V (≤ 4 V)"],
  [{ min: "4.0001" }, false, "4 V (≥ 4.0001 V)"],
  [{ min: "-3 V" }, true, "4 V (≥ -3 V)"],
  [{ min: "10nV/√Hz", max: "5V·s" }, true, "4 V (10 nV to 5 V)"],
  [{}, null, "4 V (no limits)"],
  [{ measure: "other" }, null, "no measure other"],
])("checks %j", (limits, pass, text) => {
  expect(check({ id: "c", measure: "m", ...limits }, [measured({ fn: "max" }, STEP)])).toMatchObject({ pass, text });
});

// A check on "max at 1 s" that older projects keep would pass or fail for the highest of the whole run.
it("judges no check whose measure has fields that its function doesn't read", () => {
  const results = [measured({ fn: "max", at: "1" }, STEP)];
  for (const max of ["3", "5"]) expect(check({ id: "c", measure: "m", max }, results).pass).toBeNull();
});

// What is cut off takes longer than the run shows: 1.73 s of a rise of 2.2 s pass no “2 s at most”.
it.each<readonly [object, boolean | null]>([
  [{ max: "2" }, null],
  [{ min: "1", max: "2" }, null],
  [{ min: "2" }, null],
  [{ max: "1" }, false],
  [{ min: "1" }, true],
])("checks a rise that the run cuts off with %j", (limits, pass) => {
  const results = [measured({ fn: "rise" }, charged(2.7))];
  expect(check({ id: "c", measure: "m", ...limits }, results)).toMatchObject({ pass });
});

// A current's sign is the order of its part's pins: −30 mA is no pass for "at most 8 mA".
it.each<readonly [BenchMeasure["fn"], number[], object, boolean | null, string]>([
  [
    "final",
    [0, -0.03],
    { max: "8m" },
    null,
    "-30 mA (≤ 8 mA), not judged: 30 mA flows the other way, which has no limit (min)",
  ],
  [
    "max",
    [0, -0.03],
    { max: "8m" },
    null,
    "0 A (≤ 8 mA), not judged: 30 mA flows the other way, which has no limit (min)",
  ],
  [
    "min",
    [0, 0.03],
    { min: "-8m" },
    null,
    "0 A (≥ -8 mA), not judged: 30 mA flows the other way, which has no limit (max)",
  ],
  ["final", [0, -0.03], { min: "-8m", max: "8m" }, false, "-30 mA (-8 mA to 8 mA)"],
  ["max", [-0.008, 0.006], { max: "8m" }, true, "6 mA (≤ 8 mA)"],
  ["final", [0, -0.03], { max: "0" }, true, "-30 mA (≤ 0 A)"],
  ["final", [0, 0.03], { min: "8m" }, true, "30 mA (≥ 8 mA)"],
  ["pp", [0, -0.006], { max: "8m" }, true, "6 mA (≤ 8 mA)"],
  [
    "final",
    [0, -0.009],
    { min: "5m", max: "12m" },
    null,
    "-9 mA (5 mA to 12 mA), not judged: it flows from the part’s second pin to its first, which limits below 0 ask for",
  ],
  ["final", [0, -0.02], { min: "5m", max: "12m" }, false, "-20 mA (5 mA to 12 mA)"],
])("checks the %s of a current of %j with %j", (fn, amps, limits, pass, text) => {
  const trace = { ...STEP, x: Float64Array.of(0, 1), y: Float64Array.from(amps), unit: "A" };
  const asked = { id: "m", of: "I(R4)", fn };
  const results = [measure(asked, trace, "tran")];
  expect(check({ id: "c", measure: "m", ...limits }, results, otherWay(asked, trace, "tran"))).toMatchObject({
    pass,
    text,
  });
});
