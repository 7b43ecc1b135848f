/*
 * Checks the steps from data to a drawn plot, mostly on plain numbers and without a page. Values
 * give an axis its domain, the domain gives ticks and a scale, and the layout and path functions
 * turn these into places on the screen. Flat, empty and non-positive data are the cases most at
 * risk.
 */
import { expect, test } from "vitest";
import { type Axis, axisDomain, dataRange, makeScale, type Span } from "../../src/lib/plot/axes.js";
import { plotLayout } from "../../src/lib/plot/layout.js";
import { seriesValues, shadeColor, svgPath } from "../../src/lib/plot/series.js";
import { axisTicks } from "../../src/lib/plot/ticks.js";

/**
 * Compares to 9 decimals, as scaling leaves small floating-point errors.
 */
const near = (values: readonly number[]) => values.map((value) => expect.closeTo(value, 9));

// The margin is 5 % of the span: 2 to 10 spans 8, so 0.4 is added at each end. An end set by zero
// gets none. A spread of 3e-11 around 2 counts as flat, and a lone 4 on a log axis runs from half
// to double.
test.each<[Partial<Axis>, number[], Span]>([
  [{}, [2, Number.NaN, 10], [1.6, 10.4]],
  [{}, [1], [0.95, 1.05]],
  [{}, [2, 2 + 3e-11], [1.9, 2.1]],
  [{}, [0], [-1, 1]],
  [{ zero: true }, [-5, -2], [-5.25, 0]],
  [{ log: true }, [0, 1, 10], [1, 10]],
  [{ log: true }, [4], [2, 8]],
  [{ log: true }, [-1], [1, 10]],
])("an axis %j shows %j within %j", (axis, values, domain) =>
  expect(axisDomain({ label: "", ...axis }, values)).toEqual(near(domain)),
);

test.each<[Partial<Axis>, Span, string]>([
  [{ unit: "Hz" }, [0, 2.4e9], "f (GHz): 0.0 0.5 1.0 1.5 2.0"],
  [{ unit: "Hz" }, [0.5e9, 1.5e9], "f (MHz): 600 800 1000 1200 1400"],
  [{ unit: "dB" }, [-0.3, 0.2], "f (dB): −0.3 −0.2 −0.1 0.0 0.1 0.2"],
  [{}, [1, 1], "f: 1"],
  [{ unit: "Hz", log: true }, [1e3, 1e12], "f (Hz): 1k 100k 10M 1G 100G"],
  [{ log: true }, [1e3, 1e4], "f: 1000 2000 5000 10000"],
  [{ unit: "V/√Hz", log: true }, [3e-8, 4e-7], "f (V/√Hz): 50n 100n 200n"],
  [{ unit: "Hz", log: true }, [2.4e9, 2.5e9], "f (GHz): 2.40 2.42 2.44 2.46 2.48 2.50"],
])("the ticks of %j over %j", (axis, domain, text) => {
  const { title, ticks } = axisTicks({ label: "f", ...axis }, domain, 6);
  // Ticks without a label are dropped here, so the text lists only those that can be read.
  expect(`${title}: ${ticks.flatMap(({ label }) => label || []).join(" ")}`).toBe(text);
});

test("a y axis makes room for long labels", () => {
  const axes = { x: { label: "t" }, y: { label: "U", unit: "V" } };
  // From 3.3 to 3.30002 the labels need many more decimals, which moves the plot's left edge from
  // 46 to 59.
  const left = (y: number[]) => plotLayout([{ id: "a", label: "", x: [0, 1], y }], axes, null, 600, 300).box.left;
  expect([left([0, 3.3]), left([3.3, 3.30002])]).toEqual([46, 59]);
});

test("a curve that lies on another one all along is told from it", () => {
  const axes = { x: { label: "t" }, y: { label: "U", unit: "V" }, y2: { label: "I", unit: "A" } };
  const curve = (id: string, y: number[], axis?: "right") => ({ id, label: id, x: [0, 1, 2], y, axis });
  const curves = [curve("U", [0, 3, 1]), curve("I", [0, 3e-3, 1e-3], "right"), curve("U2", [0, 3, 2])];
  const { drawn } = plotLayout(curves, axes, null, 600, 300);
  expect(drawn.map(({ id, over }) => [id, over])).toEqual([
    ["U", 0],
    ["I", 1],
    ["U2", 0],
  ]);
});

test("scales go both ways, also over a flat domain", () => {
  const log = makeScale("log", [1, 100], [200, 0]);
  expect([log.map(10), log.invert(50), makeScale("lin", [3, 3], [10, 20]).map(3)]).toEqual(near([100, 10 ** 1.5, 10]));
});

test("a window between two samples shows the line that is drawn through it", () => {
  const shown = (y: number[], window: Span, log = {}) =>
    dataRange(seriesValues([{ id: "a", label: "", x: [1, 1001], y }], "left", window, log));
  // The line rises 10 over 1000, so at 101 it stands at 1 and at 501 at 5, though no sample lies
  // inside the window.
  expect(shown([0, 10], [101, 501])).toEqual(near([1, 5]));
  expect(shown([1, 1001], [10, 100], { x: true, y: true })).toEqual(near([10, 100]));
  expect(shown([Number.NaN, 10], [101, 501])).toBeNull();
  // Zero has no place on a log axis, so no line is drawn and there is no range.
  expect(shown([0, 10], [101, 501], { y: true })).toBeNull();
});

test("a gap in the data is a gap in the path, and shades fade", () => {
  expect(svgPath([null, [10, 20], [12.5, 21], null, [14, 0]])).toBe("M10.0 20.0L12.5 21.0M14.0 0.0");
  expect([0, 1, 2].map((i) => /\d+%/.exec(shadeColor("red", i, 3))?.[0])).toEqual(["100%", "73%", "45%"]);
});
