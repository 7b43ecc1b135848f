/*
 * Checks the functions behind the analysis pages without a browser: chart geometry, the edit of a
 * bench, run verdicts, the impedance calculator and its notes, and the RF setups and matches.
 * Inputs are small objects made by hand, often cast from partial shapes, so they hold little more
 * than the function under test reads. Most expected values are the very texts that a person sees,
 * so a change of wording or rounding shows up here. The tests share no state that they change;
 * those of the bench's edit all start from one bench and lay their changes over copies of its
 * form.
 */
import type { ImpedanceResult } from "@gavrovesk/protocol/impedance";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import { runOutcome } from "@gavrovesk/protocol/sim/outcome";
import type { BoardStackup } from "@gavrovesk/protocol/stackup";
import { celsius, junctionText, thermalNotes } from "@gavrovesk/protocol/thermal";
import type { MatchResult } from "@gavrovesk/protocol/wire/em";
import type { ControlledLine, ImpedanceFinding, LineReport, TemplateRow } from "@gavrovesk/protocol/wire/impedance";
import type { ModelHealth, SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import { describe, expect, test } from "vitest";
import { designIndex } from "../../src/lib/design-index.js";
import {
  CALC_DEFAULTS,
  type CalcForm,
  calcContext,
  calcFigures,
  impedanceRequest,
  withStructure,
} from "../../src/lib/impedance/calculator.js";
import {
  calcNote,
  findingText,
  lineFigures,
  lineFindingBadges,
  lineSeed,
  openStatus,
  verdictLabel,
  verdictText,
  zRangeText,
} from "../../src/lib/impedance/lines.js";
import { makeScale } from "../../src/lib/plot/axes.js";
import { plotLayout, readoutAt } from "../../src/lib/plot/layout.js";
import { nearestAngle, polarAngle, polarPath, polarPoint, polarScale } from "../../src/lib/plot/polar.js";
import { decimate } from "../../src/lib/plot/series.js";
import {
  gammaOfZ,
  impedanceAt,
  reactanceArc,
  resistanceCircle,
  returnLoss,
  vswr,
  zOfGamma,
} from "../../src/lib/plot/smith.js";
import { type ProbedBench, probeBenchOps, probeOf } from "../../src/lib/probe.js";
import { frequencyRange, matchRows, signedMm, unnumberedText } from "../../src/lib/rf/figures.js";
import {
  antennaRefs,
  bandPreset,
  bandRange,
  pickedSubject,
  refList,
  rfNetsFirst,
  rfSubject,
} from "../../src/lib/rf/setups.js";
import { benchEdit, editFor, startEdit, startNew, switchMode } from "../../src/lib/sim/bench-edit.js";
import { type BenchInputs, defaultAnalysis } from "../../src/lib/sim/bench-form.js";
import { measuresTable, opPointRows, shortCheckText } from "../../src/lib/sim/runs.js";
import { maskColour } from "../../src/lib/stackup.js";

describe("charts", () => {
  test("thinning keeps a spike of one sample, and breaks the line where there is no number", () => {
    const xs = Array.from({ length: 10_000 }, (_, i) => i);
    const ys = xs.map((x) => (x === 4321 ? 9 : x === 8000 ? Number.NaN : 1));
    // Ten thousand samples go onto 100 pixels. The y scale is turned over, as on a screen: the
    // value 1 lands at 90 and the spike of 9 at 10.
    const points = decimate(xs, ys, makeScale("lin", [0, 10_000], [0, 100]), makeScale("lin", [0, 10], [100, 0]));
    // At most four points for each of 101 pixel columns, and one more for the break in the line.
    expect(points.length).toBeLessThanOrEqual(4 * 101 + 1);
    // The flat part is filtered out. What is left is the spike at 4321 / 100 = 43.21 and a null
    // for the NaN, in that order.
    expect(points.filter((point) => point?.[1] !== 90)).toEqual([[expect.closeTo(43.21), 10], null]);
  });

  test("the readout snaps to the first curve's sample, and a zoom between two samples keeps the line", () => {
    const curves = [
      { id: "a", label: "a", x: [0, 1, 2], y: [0, 10, 20] },
      { id: "b", label: "b", x: [0, 1.2], y: [1e-3, 2e-3], axis: "right" as const },
    ];
    const axes = { x: { label: "t", unit: "s" }, y: { label: "U", unit: "V" }, y2: { label: "I", unit: "A" } };
    // 0.7 is nearest to the first curve's sample at 1, so the readout is for 1 s. The second curve
    // has no sample there and gives its nearest, 2 mA at 1.2.
    expect(readoutAt(plotLayout(curves, axes, null, 600, 300), 0.7)).toMatchObject({
      text: "1 s",
      rows: [{ text: "10 V" }, { text: "2 mA" }],
    });
    const zoomed = plotLayout(curves, axes, [0.25, 0.75], 600, 300);
    // No sample lies between 0.25 and 0.75, yet the line crosses that window from 2.5 to 7.5. A
    // margin of 0.25 on both sides, 5% of that span, gives 2.25 to 7.75. The readout is null,
    // since it shows samples only and none is in view.
    expect([zoomed.y.scale.domain, readoutAt(zoomed, 0.4)]).toEqual([[2.25, 7.75], null]);
  });

  test("the Smith chart's grid and readings agree with complex arithmetic", () => {
    for (const r of [0, 0.2, 1, 5])
      for (const x of [-2, -0.2, 0.5, 5]) {
        // (z − 1) / (z + 1), by sizes and angles
        const size = Math.hypot(r - 1, x) / Math.hypot(r + 1, x);
        const angle = Math.atan2(x, r - 1) - Math.atan2(x, r + 1);
        const gamma = gammaOfZ([r, x]);
        expect([gamma, zOfGamma(gamma)].flat()).toEqual(
          [size * Math.cos(angle), size * Math.sin(angle), r, x].map((part) => expect.closeTo(part, 9)),
        );
        // Every reflection with the resistance r must lie on the circle drawn for r.
        expect(Math.hypot(gamma[0] - resistanceCircle(r).centre, gamma[1])).toBeCloseTo(resistanceCircle(r).radius, 9);
        // The points of constant reactance x lie on a circle around (1, 1/x) with the radius
        // 1/|x|. That is why no x in the list is 0.
        for (const [a, b] of reactanceArc(x)) expect(Math.hypot(a - 1, b - 1 / x)).toBeCloseTo(1 / Math.abs(x), 5);
      }
    // For 0.2 + j0.1, z = (1.2 + j0.1) / (0.8 − j0.1) = 1.4615 + j0.3077, and times 50 Ω that is
    // 73.08 + j15.38. At a reflection of exactly 1 the divisor is zero, which has to read as
    // "open".
    expect([impedanceAt([0.2, 0.1]), impedanceAt([1, 0])]).toEqual(["73.08 + j15.38 Ω", "open"]);
    // A size of 0.5 gives 1.5 / 0.5 = 3, a size of 1 would divide by zero and gives Infinity, and
    // a size of 0.1 is 20 dB down.
    expect([vswr([0.3, 0.4]), vswr([0, 1]), returnLoss([0, -0.1])]).toEqual([3, Infinity, 20]);
  });

  test("a pattern has 0° on top, turns clockwise, and is closed when it goes all round", () => {
    expect([0, 90, -135].map((angle) => polarAngle(polarPoint(angle, 2)))).toEqual([0, 90, -135]);
    // −100° is the same direction as 260°, which is 20° from 240°. Compared as plain numbers, 0
    // would win.
    expect(nearestAngle([0, 120, 240], -100)).toBe(2);
    // Around the centre (100, 100) with a radius of 80, the gain of 12 lands on the rim at the top
    // (y = 20), −5 half way out to the right (x = 140), and −25 in the centre.
    const path = (angle: number[]) => polarPath({ angle, gain: [12, -5, -25] }, polarScale(-20), 100, 80);
    // From 0° to 350° the pattern stays open, though little is missing. From −180° to 180° it goes
    // all round and ends with Z.
    expect([path([0, 90, 350]), path([-180, 90, 180]).at(-1)]).toEqual(["M100.0 20.0L140.0 100.0L100.0 100.0", "Z"]);
  });
});

describe("a bench's edit", () => {
  const bench: Bench = {
    ...{ id: "SB-1", rev: 1, at: 0, by: { kind: "person" }, name: "Step", ground: "GND", notes: "" },
    scope: { sheets: ["power supply.kicad_sch"], parts: [] },
    elements: [{ id: "V1", kind: "V", pos: "IN", neg: "GND", value: "dc 5", note: "USB" }],
    analysis: { kind: "tran", step: "1u", stop: "1m" },
    // The form has no field for the level of a "max".
    measures: [{ id: "top", of: "V(OUT)", fn: "max", level: "1" }],
    ...{ overrides: [], exclude: [], probes: [], checks: [], sweep: null, options: {} },
  };
  // The edit as it is before anybody touches it. It keeps the bench it began from, which the patch
  // is worked out against.
  const start = startEdit(bench);
  // The patch that results when just these fields of the form are changed.
  const edited = (change: Partial<BenchInputs>) => benchEdit({ ...start, form: { ...start.form, ...change } });
  const element = bench.elements[0]!;

  test("sends only what was touched, also after a visit to the text", () => {
    // Going to the text and back must not count as a change. The measure's level has to survive it
    // too, or the patch would not be empty.
    expect(benchEdit(switchMode(switchMode(start, "text"), "form"))).toEqual({ ok: true, patch: {} });
    // The name is trimmed. Of the scope only the parts were touched, but it is sent whole, with
    // the sheets that the bench already had.
    expect(edited({ name: " Load ", scopeParts: ["R1"], elements: [{ ...element, value: "dc 3" }] })).toEqual({
      ok: true,
      patch: { name: "Load", scope: { ...bench.scope, parts: ["R1"] }, elements: [{ ...element, value: "dc 3" }] },
    });
  });

  test("sweeps a source over whole sources", () => {
    // A comma within brackets belongs to the source, and so do the blanks in "dc 0 ac 1". Bare
    // numbers are parted by a blank as well as by a comma, so "1 2" makes two values.
    expect(edited({ sweep: { target: "V1", values: "dc 0 ac 1, pulse(0, 5 1u), 1 2" } })).toMatchObject({
      patch: { sweep: { values: ["dc 0 ac 1", "pulse(0, 5 1u)", "1", "2"] } },
    });
  });

  test("is laid over what others have changed since, and goes on with all of it where both changed the same", () => {
    // Two more elements made from the first: I1 is what the others add, R1 is what is added here.
    // The kind is the first letter of the name.
    const [second, third] = ["I1", "R1"].map((id) => ({ ...element, id, kind: id[0] as "I" | "R" }));
    const now = { ...bench, rev: 2, notes: "theirs", probes: ["V(OUT)"], elements: [element, second!] };
    const mine = { probes: ["V(IN)"], elements: [element, { ...third!, value: "1k" }] };
    const state = { ...start, form: { ...start.form, ...mine } };
    // Lists are joined, with the entries from here before those from elsewhere. The others' notes
    // are not in the patch, since nothing here changed them.
    expect(editFor(state, now)).toEqual({
      patch: { probes: ["V(IN)", "V(OUT)"], elements: [element, mine.elements[1], second] },
    });

    // V1 has been given 9 V elsewhere, while the form below has dropped it. The two can't be
    // joined, so this save has to be refused.
    const clashing = { ...now, elements: [{ ...element, value: "dc 9" }, second!] };
    const dropped = editFor(
      { ...state, form: { ...state.form, elements: [third!].map((r) => ({ ...r, value: "1k" })) } },
      clashing,
    );
    // The refusal hands back a state to go on with. Its base is the others' bench, so a second
    // save is compared with that one. The form takes over their notes and their I1, keeps R1, and
    // leaves V1 dropped, as the person wanted.
    expect(dropped).toMatchObject({
      refused: {
        base: clashing,
        form: { notes: "theirs", elements: [{ id: "R1" }, { id: "I1" }] },
        error: "Also changed elsewhere: Elements. Save again to keep yours.",
      },
    });
  });

  // Each row lays one fault over the valid form and expects the first thing that the person is
  // told. Names are compared without regard to case, so v1 is a duplicate of V1. A limit may carry
  // its unit, as 15 mA does, but "15 k" with a blank is no number. In a sweep, "2,2k 4,7k" could
  // also be read as 2, 2k, 4 and 7k, so it is refused with a hint instead of being guessed at.
  test.each<[Partial<BenchInputs>, string]>([
    [{ ground: " " }, "Ground is empty"],
    [{ analysis: { ...defaultAnalysis("tran"), maxStep: "10k 1%" } }, "Max step: not a number"],
    [{ analysis: defaultAnalysis("noise") }, "Source is empty"],
    [{ analysis: { ...defaultAnalysis("ac"), points: "1.5" } }, "Points: 1 to 10000"],
    [{ elements: [element, { ...element, id: "v1" }] }, "v1: duplicate"],
    [{ elements: [{ ...element, id: "RLOAD" }] }, "Call it VRLOAD: a voltage source’s name starts with V"],
    [{ measures: [{ id: "g", of: "V(OUT)", fn: "gain" }] }, "g: at is empty"],
    [{ checks: [{ id: "low", measure: "peak", max: "1" }] }, "low: no measure peak"],
    [{ checks: [{ id: "low", measure: "top" }] }, "low: min or max"],
    [{ checks: [{ id: "low", measure: "top", min: "15 mA", max: "15 k" }] }, "low max: not a number"],
    [{ measures: [{ id: "s", of: "V(OUT)", fn: "settle", band: "2,5%" }] }, "s band: not a number"],
    [{ sweep: { target: "R1", values: "1k, big" } }, "Sweep: not a number"],
    [
      { sweep: { target: "R1", values: "2,2k 4,7k" } },
      "Sweep: “2,2k”: write decimals with a point, and blanks between numbers",
    ],
  ])("refuses a form: %#", (change, error) => expect(edited(change)).toEqual({ ok: false, error }));

  // A bench without elements is given a source V1 whose net is still empty. That would be refused
  // on saving, but must not keep the person from going to the text.
  test("writes a new bench as text before its source has a net", () => {
    const { mode, text } = switchMode(
      startNew({ ...bench, elements: [] }, () => false),
      "text",
    );
    expect({ mode, elements: JSON.parse(text).elements }).toMatchObject({
      mode: "text",
      elements: [{ id: "V1", pos: "" }],
    });
  });

  test.each([
    ["{", "Not valid JSON: "],
    ["[]", "A bench is an object"],
    ['{"foo": 1, "id": 2, "bar": 3}', "Unknown fields: foo, bar"],
    ['{"elements": 3}', "shape"],
    ['{"analysis": {}}', "shape"],
    ['{"probes": [{}]}', "shape"],
  ])("stays with the text %s", (text, error) => {
    // A text that can't become a form leaves the person where they were, with the reason. Only
    // fields that a bench doesn't have are called unknown: id is among the keys of the third text,
    // but not in its message.
    expect(switchMode({ ...start, mode: "text", text }, "form")).toMatchObject({
      mode: "text",
      error: expect.stringContaining(error),
    });
  });
});

test("a sweep's verdict and table count all of its points", () => {
  // One point of a sweep. Every text carries the value it was measured at, so a cell that lands in
  // the wrong column is noticed.
  const point = (value: string, ids: string[], passes: (boolean | null)[]) => ({
    value,
    measures: ids.map((id) => ({ id, fn: "max", of: "V(A{slash}B)", span: "to 1 s", text: `${id}@${value}` })),
    checks: passes.map((pass) => ({ pass })),
  });
  const run = {
    ok: true,
    excluded: [],
    sweep: { target: "R1", points: [point("1k", ["a"], [true, null]), point("2k", ["b", "a"], [false])] },
  } as unknown as SimRunSummary;
  // The checks of both points are counted together: one true, one null and one false. The null one
  // counts in the three, but is neither a pass nor a fail.
  expect(runOutcome(run)).toMatchObject({ status: "fail", verdict: "1 of 3 fail · 1 not judged" });
  const doubtful = runOutcome({ ...run, doubts: ["R1: “1M” is 1 mΩ here"] });
  expect(shortCheckText(doubtful.verdict!)).toBe("1/3 fail · 1 not judged · 1 doubt");
  // With no checks there is nothing to pass or fail, so the verdict says only that it ran. The
  // reason passed as the second argument makes the status stale.
  expect(runOutcome({ ...run, sweep: null, checks: [], doubts: ["x"] }, "models")).toMatchObject({
    status: "stale",
    verdict: "Ran · 1 doubt",
  });
  // The point's own checks are spread over the run itself, which makes it a single run without a
  // sweep.
  const passes = { ...run, ...point("1k", [], [true]), sweep: null } as unknown as SimRunSummary;
  // Only K1 is reported, because it has no model. J1 was left out by the bench's own choice, which
  // is no reason for a warning.
  const excluded = ["K1", "J1"].map((ref) => ({ ref, why: ref === "K1" ? "no model" : "excluded in the bench" }));
  expect(runOutcome({ ...passes, excluded })).toMatchObject({ status: "warn", verdict: "1 pass · left out: K1" });
  // A cell is found by the measure's id and not by its place: the second point lists b before a. A
  // measure that a point doesn't have gets a dash, and {slash} in a net's name is shown as the
  // sign.
  expect(measuresTable(run)).toMatchObject({
    head: ["R1 1k", "R1 2k"],
    rows: [
      { of: "max of V(A/B) to 1 s", cells: [{ text: "a@1k" }, { text: "a@2k" }] },
      { cells: [{ text: "—" }, { text: "b@2k" }] },
    ],
  });
});

test("the calculator asks for what its stackup can hold", () => {
  const templates = [
    { name: "two", layers: 2, usable: true },
    { name: "vague", layers: 6, usable: false },
  ] as TemplateRow[];
  // The defaults with the two-layer template, unless a change says otherwise. The context is
  // worked out from the same form, so both always agree on the stackup.
  const request = (change: Partial<CalcForm>) => {
    const form = { ...CALC_DEFAULTS, template: "two", ...change };
    return impedanceRequest(form, calcContext(form, templates, null));
  };
  // A board of two layers has no inner one, so the stripline on layer 3 becomes a microstrip on
  // layer 1. The gap is what is solved for and is therefore not sent as an input. "0,2" is read as
  // 0.2.
  expect(request({ structure: "diff-stripline", layer: 3, w: "0,2", solve: "s", mask: "none" })).toEqual({
    ...{ structure: "diff-microstrip", stackup: { template: "two", dk: "published" }, layer: 1, w: 0.2, mask: "none" },
    solve: { for: "s", target: 50 },
  });
  // A comma with three digits after it could part thousands or decimals, so 1,125 is asked about,
  // while 0,2 above is not. A unit in the field is refused as well.
  expect([request({ w: "0.2 mm" }), request({ w: "1,125" }), request({ template: "vague" })]).toEqual([
    "W must be a positive length in mm.",
    "“1,125” is unclear: write 1.125 or 1125.",
    "vague: plies not known. Choose another stackup.",
  ]);
  // Going to a differential structure moves the usual 50 Ω to 90 Ω. A target of 45 Ω was chosen by
  // the person and stays.
  expect(["50", "45"].map((target) => withStructure({ ...CALC_DEFAULTS, target }, "diff-cpwg").target)).toEqual([
    "90",
    "45",
  ]);
});

test.each([
  ["a template’s fab", { template: "two" }, undefined, "15.0 µm on copper, 25.0 µm on laminate, εr 3.5"],
  [
    "a board that tells none",
    { layers: [] },
    undefined,
    "15.0 µm on copper, 25.0 µm on laminate, εr 3.5 (the fab’s, as in the board’s check: the stackup gives no εr for its own)",
  ],
  ["a board’s own", { layers: [] }, { onCopper: 0.01, onLaminate: 0.01, er: 3.3 }, "10.0 µm, εr 3.3"],
])("whose mask a line is solved under: %s", (_, stackup, mask, text) => {
  // Lengths are in millimetres, so 0.015 reads as 15.0 µm. Where the row brings no mask of its
  // own, the line is solved under the fab's.
  const model = { t: 0.035, below: [], above: null, mask: mask ?? { onCopper: 0.015, onLaminate: 0.025, er: 3.5 } };
  const result = { structure: "microstrip", estimate: {}, model, delayEven: null } as unknown as ImpedanceResult;
  // Two thicknesses are told apart only where they differ. The third row has 0.01 for both, and
  // gets a single 10.0 µm.
  expect(calcFigures(result, { stackup, mask }).find(({ label }) => label === "Mask")?.value).toBe(text);
});

// An undefined gMax means that there is nothing to say about the other side. A number is the wider
// gap there, and null means that it has no ground at all. In the last row the board has an εr for
// its own mask, which by itself is a reason for another figure.
test.each([
  [undefined, null, null],
  [0.6, null, /other has 0\.6 mm, which makes the line 52\.3 Ω/],
  [null, null, /other has no ground beside it/],
  [undefined, 3.3, /^The board is measured under the fab’s solder mask, .*makes the line 52\.3 Ω/],
])("the calculator says why it differs from the board's check: %s beside the line, mask %s", (gMax, er, note) => {
  const section = { kind: "line", structure: "cpwg", layer: "F.Cu", w: 0.3, s: null, g: 0.2, gMax, z: 52.3, length: 9 };
  const stackup = { copper: 2, top: { thickness: 0.01, er }, bottom: null } as BoardStackup;
  const report = { line: { pair: null, nets: ["/SDI"] }, sections: [section] } as unknown as LineReport;
  // Where no note is expected, null is compared as it is, and no pattern is made from it.
  expect(calcNote(report, stackup, String)).toEqual(note && expect.stringMatching(note));
});

// On the board, copper 0.2 mm beside the inner line was counted, and that gave the 47.2 Ω. The
// calculator leaves it out for such a line, so the note has to explain the gap between the two
// figures.
test("the calculator has no ground beside an inner line", () => {
  const section = {
    kind: "line",
    structure: "stripline",
    layer: "In2.Cu",
    w: 0.3,
    s: null,
    g: 0.2,
    z: 47.2,
    length: 9,
  };
  const report = { line: { pair: null, nets: ["/CLK"] }, sections: [section] } as unknown as LineReport;
  const note = "Ground 0.2 mm beside it counts on the board, and not here, which makes the line 47.2 Ω.";
  expect(calcNote(report, { copper: 4 } as BoardStackup, String)).toBe(note);
});

test("a line that lies wholly by its pads has a figure, and opens in the calculator as the longest section of its track", () => {
  const section = { kind: "launch", structure: "cpwg", layer: "F.Cu", s: null, g: 0.2, z: 51.6 };
  // The longest section, 2.5 mm, lies on a pad and has the pad's width. The calculator must open
  // with 0.91, the longest of those that are track. With no z for the line, the range falls back
  // on the figure for the whole, 51.8, rounded to 52.
  const sections = [
    { ...section, w: 0.5, length: 0.3 },
    { ...section, w: 0.91, length: 2.2 },
    { ...section, w: 2.29, length: 2.5, onPad: true },
  ];
  const line = { line: { pair: null, target: null }, sections, z: null, whole: 51.8, status: "measured" };
  const report = line as unknown as LineReport;
  expect(zRangeText(report)).toBe("≈ 52 Ω");
  expect(lineSeed(report, 2)).toMatchObject({ structure: "cpwg", layer: 1, w: "0.91", g: "0.2" });
  // An unrouted line whose net is gone from the board names that net, by its last part only,
  // instead of a figure.
  expect(zRangeText({ ...report, status: "unrouted", gone: ["/CAN/CAN_H"] })).toBe("No net CAN_H");
});

test.each([
  ["its longest stretch", null, "0.2", /^This is the longest even stretch of SDI: 20 mm on F\.Cu\.$/],
  ["the picked one, which turns a corner", { x: 20.1, y: 6 }, "0.3", /^This is the picked stretch of SDI: 19 mm on B/],
  ["the longest for a branch", { x: 5, y: 6 }, "0.2", /^The picked place lies on a branch\. This is the longest/],
  ["the longest for a track without a plane", { x: 30, y: 9 }, "0.2", /^The picked place has no plane\. .* longest/],
])("the calculator has of a line %s", (_, at, w, note) => {
  const section = { kind: "line", structure: "microstrip", layer: "B.Cu", s: null, g: null, z: 50 };
  // The second stretch goes 10 mm along y = 0, turns at (20, 0) and goes 9 mm up to (20, 9). The
  // place (20.1, 6) is within the tolerance of 0.1 of its second leg, but far from a straight line
  // between its ends. The third is as long as the first, but has no plane and so nothing to
  // calculate; a place on it falls back to the first.
  const sections = [
    { ...section, layer: "F.Cu", from: [0, 9], to: [20, 9], length: 20, w: 0.2 },
    { ...section, from: [10, 0], turns: [[20, 0]], to: [20, 9], length: 19, w: 0.3 },
    { ...section, structure: "none", from: [20, 9], to: [40, 9], length: 20, w: 0.4, z: null },
  ];
  const report = { line: { pair: null, target: null, nets: ["/SDI"] }, sections } as unknown as LineReport;
  const place = at && { ...at, layer: "B.Cu", tol: 0.1 };
  // On a board with two copper layers B.Cu is the second. The other rows all open with the stretch
  // on F.Cu.
  const layer = w === "0.3" ? 2 : 1;
  expect(lineSeed(report, 2, place)).toMatchObject({ w, layer });
  const stackup = { copper: 2, top: null, bottom: null } as unknown as BoardStackup;
  expect(calcNote(report, stackup, String, place)).toMatch(note);
});

test.each<[pair: string[] | null, stubs: LineReport["stubs"], said: string[]]>([
  [null, [{ length: 4.289, to: [] }], ["4.29 mm, not in the length"]],
  [["/CAN_H", "/CAN_L"], [{ length: 16.38, to: [], net: "/CAN_L" }], ["16.38 mm on CAN_L, not in the length"]],
  [
    ["/CAN_H", "/CAN_L"],
    [4, 1, 16].map((length, i) => ({ length, to: [], ...(i === 2 && { net: "/CAN_L" }) })),
    ["5 mm on CAN_H · 16 mm on CAN_L, not in the length"],
  ],
  [["/CAN_H", "/CAN_L"], [], []],
])("the stubs of %j are told with their nets: %j", (pair, stubs, said) => {
  const report = { line: { pair }, length: 8, vias: 0, layers: [], sections: [], launches: [], stubs };
  const figures = lineFigures(report as unknown as LineReport, { stackup: "board", mask: null }, String);
  // A line without stubs has no such figure at all, which flatMap turns into an empty list.
  expect(figures.flatMap(({ label, value }) => (label === "Stubs" ? value : []))).toEqual(said);
});

test("a controlled line is named after its gravest fault, of which a waived one is neither an error nor forgotten", () => {
  const line = { label: "USB", nets: ["/D+"], target: { ohms: 90, tolerance: 0.1 } } as unknown as ControlledLine;
  const report = { line, status: "error" } as LineReport;
  const fault = (fault: "void" | "far-off", severity: "error" | "warning"): ImpedanceFinding => {
    return { severity, fault, line: "USB", text: "USB: a fault.", at: null };
  };
  // The warning comes first here on purpose: the graver fault has to be put in front by its
  // severity, not by its place.
  const findings = [fault("far-off", "warning"), fault("void", "error")];
  // The status, the verdict and then the badges, with the named faults waived.
  const of = (...waived: string[]) => {
    const isWaived = ({ fault }: ImpedanceFinding) => waived.includes(fault!);
    const badges = lineFindingBadges(findings, line, isWaived).map(({ label, tone }) => `${label}: ${tone}`);
    return [openStatus(report, findings, isWaived), verdictLabel(report, findings, isWaived), ...badges];
  };
  expect(of()).toEqual(["error", "Crosses a void", "Crosses a void: error", "Far off target: warn"]);
  // With the error waived, status and verdict pass to the next fault. The cut to three entries
  // leaves out what is listed after that.
  expect(of("void").slice(0, 3)).toEqual(["warning", "Far off target", "Far off target: warn"]);
  // When all faults are waived the line counts as measured, but says "Waived" rather than passing.
  expect(of("void", "far-off").slice(0, 2)).toEqual(["measured", "Waived"]);
});

test.each<[status: LineReport["status"], whole: number, label: string | null, why: string | null]>([
  ["ok", 52, "Passes", "3 mm at about 63 Ω."],
  ["ok", 63, "Reflects little", "3 mm at about 63 Ω."],
  ["measured", 63, "Not judged", "3 mm at about 63 Ω."],
  ["warning", 63, "Off target", "5 mm at about 76 Ω on RF."],
  ["warning", 48, "2.5 mm at about 15 Ω", "5 mm at about 76 Ω on RF."],
  ["unrouted", 63, null, "3 mm at about 63 Ω."],
])("a controlled line that is %s, at %d Ω, has the verdict %j", (status, whole, label, why) => {
  // 50 Ω with a tolerance of 10% accepts 45 to 55 Ω, so 52 passes. 63 is outside it, and with the
  // status ok the line is said to reflect little. At 48 the whole is on target despite the
  // warning, so the label names the place that is off instead of calling the line off target.
  const line = { label: "/RF", nets: ["/RF"], target: { ohms: 50, tolerance: 0.1 } };
  const verdict = { holds: true, why: "3 mm at about 63 Ω", off: "2.5 mm at about 15 Ω" };
  const report = { line, status, z: null, whole, verdict } as unknown as LineReport;
  const text = "/RF: 5 mm at about 76 Ω on /RF.";
  // Only a warning brings a finding, whose text then replaces the verdict's own reason. Its
  // leading line label is cut off, and the net is shown without its slash.
  const findings: ImpedanceFinding[] = status === "warning" ? [{ severity: status, line: "/RF", text, at: null }] : [];
  const isWaived = () => false;
  expect([verdictLabel(report, findings, isWaived), verdictText(report, findings, isWaived)]).toEqual([label, why]);
});

test("the RF tool follows the newest antenna, else the board's only one", () => {
  const design = { parts: [{ ref: "AE1" }, { ref: "U1" }], nets: ["/ANT"] };
  // The newest result belongs to an antenna that the design no longer has, so it is passed over
  // for /ANT, the next newest.
  const results = [
    { antenna: "AE1", at: 1 },
    { antenna: "/ANT", at: 2 },
    { antenna: "gone", at: 3 },
  ];
  // By its value alone J1 passes for a second antenna, and with two to choose from the answer is
  // null. Its footprint, once given, shows that it is a connector, which leaves AE1 as the only
  // one.
  const withJ1 = (footprint?: string) => {
    const parts = [...design.parts, { ref: "J1", value: "Antenna", ...(footprint && { footprint }) }];
    return rfSubject([], [], { ...design, parts });
  };
  expect([rfSubject(results, [], design), rfSubject([], [], design), withJ1()]).toEqual([
    { net: "/ANT" },
    { footprint: "AE1" },
    null,
  ]);
  expect(withJ1("Connector_Coaxial:SMA_Molex_73251-1153_EdgeMount_Horizontal")).toEqual({ footprint: "AE1" });
});

test("a solder mask is drawn in its own colour, and in the usual green only where it has none", () => {
  // A colour with transparency loses its last two digits. Green, an unknown name and no name all
  // give undefined, which leaves the usual colour in place.
  const drawn = ["Black", "#AABBCC80", "Green", "User defined", undefined].map(maskColour);
  expect(drawn).toEqual(["#3d3d40", "#AABBCC", undefined, undefined, undefined]);
});

// Each row is worked out while the table is built, so a throw here fails the whole file. Among the
// cases: −0.04 must not read as −0.0; V(0) has no row, 3e-15 V counts as 0 V, and the undriven net
// goes last; two bands together match no preset; GRANT is no antenna net, though ANT is in it; A2
// comes before A10. The last row has a net whose name holds `$&`, which must not act as a
// replacement pattern, and which begins with the name of the other net.
test.each<[unknown, unknown]>([
  [[85.05, 45.65, -0.04].map(celsius), ["85.1 °C", "45.7 °C", "0.0 °C"]],
  [[51, 95, null].map((tj) => junctionText({ tj, max: 90 })), ["> 90.0 °C", "95.0 °C", "—"]],
  [thermalNotes(["Power: SB-2", "Not in SB-2: U3"]).map(({ short }) => short), ["No power: U3"]],
  [
    opPointRows({
      series: [0, 0, 5, 3e-15].map((value, i) => ({
        name: `V(${i})`,
        unit: "V",
        values: [value],
        ...(i === 1 && { undriven: true }),
      })),
    } as never).map(({ text }) => text),
    ["5 V", "0 V", "Not driven"],
  ],
  [
    opPointRows({
      series: [1e-6, -0.00099999999].map((value, i) => {
        // The current inside XU1 comes first in the data and last in the rows. −0.00099999999 A is
        // rounded to −1 mA instead of showing its tail.
        return { name: ["I(V.XU1.VMEAS)", "I(R1)"][i], unit: "A", values: [value] };
      }),
    } as never),
    [
      { name: "I(R1)", text: "−1 mA" },
      { name: "I(V.XU1.VMEAS)", text: "1 µA" },
    ],
  ],
  [
    [frequencyRange(2.38e9, 2.52e9), signedMm(0.001), signedMm(-2.7)],
    ["2.38–2.52 GHz", "+0 mm", "−2.7 mm"],
  ],
  [
    [bandPreset([{ start: 433_050_000, stop: 434_790_000 }]), bandPreset([bandRange(902, 928), bandRange(863, 870)])],
    ["433", null],
  ],
  [refList("c1, l2;C1 x"), ["C1", "L2"]],
  [
    antennaRefs([{ ref: "R1" }, { ref: "U2" }, { ref: "L1", footprint: "RF_Antenna:Loop" }, { ref: "AE1" }]),
    ["AE1", "L1", "U2"],
  ],
  [pickedSubject([{ ref: "AE1" }, { ref: "R1" }], ["/ANT"]), { footprint: "AE1" }],
  [pickedSubject([{ ref: "R1" }], ["/ANT"]), { net: "/ANT" }],
  [rfNetsFirst(["GRANT", "/RF_OUT", "A10", "A2"]), ["/RF_OUT", "A2", "A10", "GRANT"]],
  [
    rfNetsFirst(["!BYPASS", "RF_OUT", "CLKOUT", "CLKIN"], ["CLKOUT", "CLKIN"]),
    ["RF_OUT", "CLKIN", "CLKOUT", "!BYPASS"],
  ],
  [
    findingText("USB crosses a void under /a/D$&+ at 1.5, -2.", { label: "USB", nets: ["/a/D", "/a/D$&+"] }),
    "The line crosses a void under D$&+ at 1.5, -2 mm.",
  ],
])("reads %j", (made, wanted) => expect(made).toEqual(wanted));

test.each([
  ["V(/A)", "SB-1", 0, "", "the one that has it, not the picked one"],
  ["V(/B)", "SB-2", 1, "", "the picked one"],
  ["I(R3)", "SB-1", 1, "", "the only one that has the part"],
  ["V(/C)", "SB-3", 1, "", "the one that has the net, though nothing drives it"],
  ["V(/DIVIDED)", "SB-1", 1, "R5 R6", "the one from which its divider hangs"],
  ["I(R6)", "SB-1", 1, "R5 R6", "the same"],
  ["V(/HAD)", "SB-1", 1, "R10 R11", "the one that has its probe, but not its divider"],
  ["V(/PULLED)", null, 1, "", "a new one: a pull-up alone shows nothing"],
  ["V(/DRIVEN)", null, 1, "", "a new one: what U1 drives is no divider"],
])("%s is plotted in %s, after %i edits that take in “%s”: %s", (probe, id, edits, taken, _why) => {
  // Only U1 has an output pin. That is what tells /DRIVEN from a divider, though it has two
  // resistors just as /DIVIDED does.
  const node = (ref: string) => ({ ref, pin: "1", fn: null, type: ref === "U1" ? "output" : "passive" });
  // Each net with the parts on it; a part named under two nets lies between them. R5 joins /A to
  // /DIVIDED and R6 joins that to GND, which makes the divider. R7 joins /A to /PULLED, but
  // nothing leads on to ground.
  const nets = Object.entries({
    ...{ "/A": "R1 R3 R5 R7 R8 R10", "/B": "R1 R2", "/C": "R4", GND: "R6 R9 R11" },
    ...{ "/DIVIDED": "R5 R6 U2", "/PULLED": "R7 U2", "/DRIVEN": "R8 R9 U1", "/HAD": "R10 R11 U2" },
  }).map(([name, refs]) => ({
    ...{ name, netClass: null },
    nodes: refs.split(" ").map(node),
  }));
  // SB-1 has its source on /A, SB-2 on /B, and SB-3 has none.
  const bench = (id: string, parts: string[], probes: string[]): ProbedBench => ({
    ...{ id, probes, at: 1, exclude: [], analysis: { kind: "op" } },
    elements:
      id === "SB-3" ? [] : [{ id: "V1", kind: "V", pos: id === "SB-1" ? "/A" : "/B", neg: "GND", value: "dc 5" }],
    scope: { sheets: [], parts },
  });
  // R1 lies on both /A and /B, so SB-1 has a part on /B too, and only the pick decides for SB-2
  // there. SB-1 already has the probe /HAD without R10 and R11, so its one edit takes them in.
  const benches = [
    bench("SB-1", ["R1", "R3"], ["V(/A)", "V(/HAD)"]),
    bench("SB-2", ["R2"], []),
    bench("SB-3", ["R4", "R2"], []),
  ];
  const index = designIndex({ parts: [], nets });
  const health = { rows: [] } as unknown as ModelHealth;
  // SB-2 is picked in all rows, so wherever another bench is expected, the pick had to give way.
  const made = probeBenchOps(benches, 4, probe, { picked: "SB-2", ground: "GND", index, health });
  expect([made.id, made.ops.length, made.taken.join(" ")]).toEqual([id, edits, taken]);
});

test("a typed probe is the design's own net, where it can be one only", () => {
  const nets = ["/SOIL", "/A/OUT", "/B/OUT"].map((name) => ({ name, netClass: null, nodes: [] }));
  const index = designIndex({ parts: [], nets });
  // A missing slash, a small v and stray blanks are forgiven. OUT fits two nets and stays as
  // typed, while A/OUT fits one. A voltage between two nets, a current and a noise name pass
  // through unchanged.
  const typed = ["/SOIL", "V(SOIL)", "v( /SOIL )", "V(OUT)", "V(A/OUT)", "V(SOIL,OUT)", "I(R1)", "onoise", ""];
  expect(typed.map((text) => probeOf(text, index))).toEqual([
    "V(/SOIL)",
    "V(/SOIL)",
    "V(/SOIL)",
    "V(OUT)",
    "V(/A/OUT)",
    "V(SOIL,OUT)",
    "I(R1)",
    "onoise",
    "",
  ]);
});

test("after an Apply, the parts are named that the order has no number for any more", () => {
  const setting = (ref: string, mpn: string | null) => ({ ref, fit: "element", part: { mpn, number: null } });
  // Only C17 is to be named. L3 has a part number, C18 is not among the fields that the operations
  // set, and C19 is not fitted, so it needs none.
  const settings = [setting("C17", null), setting("L3", "LQG15"), setting("C18", null), { ref: "C19", fit: "dnp" }];
  const ops = ["C17", "L3", "C19"].map((target) => ({ op: "set_fields", target }));
  const match = { solutions: [{ settings, ops }] } as unknown as MatchResult;
  expect(unnumberedText(match, { kind: "match", id: "/ANT", choice: 0 })).toBe("C17 has no part number now");
  // The match is read for an Apply of the kind "match" only; a tuning gives no text.
  expect(unnumberedText(match, { kind: "tune", id: "/ANT" })).toBeUndefined();
});

test("a match's row says where a part becomes one of another kind, and what the parts' tolerance may cost", () => {
  const slots = ["C17", "C18"].map((ref) => ({ ref, kind: "C" }));
  const settings = [
    { ref: "C17", kind: "L", fit: "element", text: "1.5n" },
    { ref: "C18", kind: "C", fit: "element", text: "2p" },
  ];
  // Decibels become shares of the power: −1 dB is 10^−0.1, or 79%, and −2 dB is 63%. The row goes
  // from the nominal figure to the one that holds with the parts' tolerance, for the reflection
  // likewise from −12 to −7.5 dB.
  const after = { worst: -12, spread: -7.5, delivered: -1, assured: -2, bandwidth: null };
  const solution = { topology: "L", settings, ops: [], after };
  const match = { network: { slots }, solutions: [solution] } as unknown as MatchResult;
  // The arrow appears for C17 alone, whose slot is for a C and now gets an L. C18 keeps its kind
  // and shows only its value.
  expect(matchRows(match)).toMatchObject([
    { values: "C17 → L 1.5n · C18 2p", power: "79% to 63%", db: "−12 dB to −7.5 dB" },
  ]);
});
