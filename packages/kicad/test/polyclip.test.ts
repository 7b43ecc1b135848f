/*
 * Checks the polygon helpers on small shapes whose areas and point counts can be worked out by
 * hand. Most results are compared by absolute area, so that neither the starting point nor the
 * direction of a ring matters. Clipping to a concave window is checked against clipping to the
 * boxes that make it up.
 */
import {
  circleRing,
  clipHalf,
  clipPolygon,
  clipRing,
  dedupe,
  isConvex,
  onRing,
  type Ring,
  roundedRing,
  signedArea,
  simplifyRing,
  strokeRing,
  unfracture,
} from "@gavrovesk/kicad/polyclip";
import { boxesMeet } from "@gavrovesk/protocol/box";
import { expect, test } from "vitest";

const rect = (x1: number, y1: number, x2: number, y2: number): Ring => [
  [x1, y1],
  [x2, y1],
  [x2, y2],
  [x1, y2],
];
const big = rect(0, 0, 10, 10);
const small = rect(4, 4, 6, 6);

test("a fractured fill gives its outline and holes back", () => {
  // The way from [0, 0] to [4, 4] is walked out and back, joining the hole to the outline in a
  // single ring. Taken apart, it gives areas 10 × 10 and 2 × 2.
  const bridged: Ring = [[0, 0], [4, 4], ...small.slice(1).reverse(), [4, 4], [0, 0], ...big.slice(1)];
  const { outer, holes } = unfracture(bridged);
  expect([outer, ...holes].map((ring) => Math.abs(signedArea(ring)))).toEqual([100, 4]);
  expect(unfracture(big)).toEqual({ outer: big, holes: [] });
  // The spike to [12, 5] and back encloses nothing, so the four corners must remain.
  expect(unfracture([...big.slice(0, 2), [12, 5], [10, 0], ...big.slice(2)]).outer).toHaveLength(4);
  expect(
    unfracture([
      [0, 0],
      [1, 0],
    ]),
  ).toEqual({
    outer: [
      [0, 0],
      [1, 0],
    ],
    holes: [],
  });
});

test("rings and polygons are cut to a box", () => {
  const areas = (rings: Ring[]) => rings.map((ring) => Math.abs(signedArea(ring)));
  // A U with two arms 3 wide. Above y = 5 they fall into two rings of 3 × 5 = 15; below it one
  // ring of 10 × 5 − 4 × 2 = 42 is left.
  const u: Ring = [...rect(0, 0, 10, 10).slice(0, 3), [7, 10], [7, 3], [3, 3], [3, 10], [0, 10]];
  expect(areas(clipHalf(big, { axis: 0, value: 5, keep: 1 }))).toEqual([50]);
  expect(areas(clipHalf(u, { axis: 1, value: 5, keep: 1 }))).toEqual([15, 15]);
  expect(areas(clipHalf(u, { axis: 1, value: 5, keep: -1 }))).toEqual([42]);
  expect(clipRing(small, { x1: 0, y1: 0, x2: 10, y2: 10 })).toEqual([small]);
  expect(clipRing(small, { x1: 7, y1: 0, x2: 10, y2: 10 })).toEqual([]);
  const ring = { outer: big, holes: [small, rect(1, 1, 2, 2)] };
  // From x = 5 on, the outline keeps 5 × 10 = 50 and the first hole 1 × 2 = 2; the second hole
  // lies outside and vanishes.
  const [part, ...others] = clipPolygon(ring, { x1: 5, y1: 0, x2: 20, y2: 20 });
  expect(others).toEqual([]);
  expect(areas([part!.outer, ...part!.holes])).toEqual([50, 2]);
});

test("a polygon is cut to a window as to the boxes that make it up", () => {
  const boxes = [
    { x1: 0, y1: 0, x2: 9, y2: 3 },
    { x1: 0, y1: 3, x2: 3, y2: 9 },
    { x1: 6, y1: 3, x2: 9, y2: 9 },
  ];
  const window: Ring = [
    [0, 0],
    [9, 0],
    [9, 9],
    [6, 9],
    [6, 3],
    [3, 3],
    [3, 9],
    [0, 9],
  ];
  const area = (rings: Ring[]) => rings.reduce((sum, ring) => sum + Math.abs(signedArea(ring)), 0);
  for (const [count, x, y, r] of [
    [40, 4.4, 4.6, 4],
    [40, 4.6, 2.1, 1],
    [3, 4.4, 8.2, 5],
    [40, 4.6, 6, 1.1],
    [40, 4.4, 4, 20],
  ] as const) {
    const ring = circleRing([x, y], r, count);
    // The boxes meet only along edges, so their cuts add up without counting anything twice. The
    // fourth circle lies wholly in the notch and gives 0; the last covers the whole window.
    const cut = boxes.reduce((sum, box) => sum + area(clipRing(ring, box)), 0);
    expect(area(clipRing(ring, window))).toBeCloseTo(cut, 9);
    expect(area(clipRing(ring.toReversed(), window.toReversed()))).toBeCloseTo(cut, 9);
  }
  // This circle reaches down to y = 4 only, above the base at 3, so it leaves a separate piece in
  // each arm.
  expect(clipRing(circleRing([4.5, 8], 4, 40), window)).toHaveLength(2);
});

test("strokes, circles and rounded corners become rings", () => {
  const stroke = strokeRing(
    [
      [0, 0],
      [10, 0],
    ],
    1,
  );
  expect(stroke).toHaveLength(18);
  // The second argument is half the width: the straight part has 10 × 2 = 20, and the two round
  // ends make up a 16-sided polygon of radius 1.
  expect(signedArea(stroke)).toBeCloseTo(-20 - 8 * Math.sin(Math.PI / 8), 9);
  expect(strokeRing([[3, 3]], 1)).toHaveLength(16);
  const bend = strokeRing(
    [
      [0, 0],
      [10, 0],
      [10, 10],
    ],
    1,
  );
  // The outer side of the bend runs to a sharp corner at (11, -1).
  expect(bend.some(([x, y]) => Math.hypot(x - 11, y + 1) < 1e-9)).toBe(true);
  for (const pad of [rect(0, 0, 2, 1), rect(0, 0, 2, 1).reverse()]) {
    const rounded = roundedRing(pad, 0.5);
    expect(rounded).toHaveLength(20);
    // Pad 2 × 1, plus its perimeter 6 × 0.5 = 3, plus four corners of five points each that form a
    // 16-sided polygon of radius 0.5.
    expect(Math.abs(signedArea(rounded))).toBeCloseTo(2 + 3 + 2 * 0.25 * 4 * Math.sin(Math.PI / 8), 9);
  }
});

test("rings are thinned, tested and cleaned", () => {
  // Adding 0 turns -0 into 0, which toEqual tells apart.
  expect(simplifyRing(circleRing([0, 0], 1), 0.5).map((point) => point.map((v) => Math.round(v) + 0))).toEqual([
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1],
  ]);
  expect(simplifyRing(big, 0)).toEqual(big);
  expect(simplifyRing(circleRing([0, 0], 1), ([x]) => (x > 0.1 ? 0.5 : 1e-6))).toHaveLength(10);
  expect(
    dedupe([
      [0, 0],
      [0, 0],
      [1, 0],
      [1, 1],
      [0, 0],
    ]),
  ).toEqual([
    [0, 0],
    [1, 0],
    [1, 1],
  ]);
  expect(
    [
      [5, 0],
      [10, 10],
      [5, 0.001],
    ].map(([x, y]) => onRing([x!, y!], big)),
  ).toEqual([true, true, false]);
  expect([big, [...big, [5, 5] as [number, number]]].map(isConvex)).toEqual([true, false]);
  const box = { x1: 0, y1: 0, x2: 1, y2: 1 };
  expect([1, 1.1].map((x) => boxesMeet(box, { x1: x, y1: 1, x2: 3, y2: 3 }))).toEqual([true, false]);
});
