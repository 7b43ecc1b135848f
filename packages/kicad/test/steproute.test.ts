import { BoardFile, segmentDistance } from "@gavrovesk/kicad/board";
import { boxOf, chain } from "@gavrovesk/kicad/geometry";
import {
  buildTrack,
  type ClearanceRules,
  clearanceHits,
  copperItems,
  Obstacles,
  obstacles,
} from "@gavrovesk/kicad/route";
import {
  connections,
  cutsBy,
  dropsIn,
  dropsOn,
  endsLeadingOff,
  freedBy,
  lengthWithin,
  type NetSize,
  planes,
  type RoutedConnection,
  type RouteStepSpec,
  routeStep,
  type StarvedPad,
  spokes,
  spokesIn,
  spokesOn,
  stoodOn,
  toSmallPieces,
  toStray,
  uncrossing,
  walledPins,
  widthsBetween,
  withoutLoops,
} from "@gavrovesk/kicad/steproute";
import { type PairConnection, pairConnections } from "@gavrovesk/kicad/steproute/open";
import { foldsBack, routePair } from "@gavrovesk/kicad/steproute/pair";
import { inParts } from "@gavrovesk/kicad/steproute/parted";
import { pulledTight } from "@gavrovesk/kicad/steproute/tight";
import { boxCorners } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { describe, expect, test } from "vitest";
import { corners, filled, track, via } from "./copper.js";

const LAYERS =
  '(layers (0 "F.Cu" signal) (4 "In1.Cu" signal) (6 "In2.Cu" signal) (2 "B.Cu" signal) (25 "Edge.Cuts" user))';
const EDGE = '(gr_rect (start -10 -10) (end 30 10) (layer "Edge.Cuts"))';
const board = (...items: string[]) =>
  new BoardFile("amp.kicad_pcb", `(kicad_pcb (version 20260206) ${LAYERS} ${items.join("\n")})`);

type Pad = [net: string, x: number, y: number, number?: string, width?: number, height?: number];
const part = (ref: string, x: number, y: number, ...pads: Pad[]) =>
  `(footprint "L:P" (layer "F.Cu") (at ${x} ${y}) (property "Reference" "${ref}") ${pads
    .map(
      ([net, px, py, number = "1", w = 0.4, h = w]) =>
        `(pad "${number}" smd rect (at ${px} ${py}) (size ${w} ${h}) (layers "F.Cu") (net "${net}"))`,
    )
    .join(" ")})`;
const wall = (x: number, from: number, to: number, layer = "F.Cu") =>
  `(segment (start ${x} ${from}) (end ${x} ${to}) (width 0.3) (layer "${layer}") (net "WALL"))`;

const rules: ClearanceRules = { clearance: () => 0.15, edge: 0.3 };
const step = (nets: string[], more: Partial<RouteStepSpec> = {}): RouteStepSpec => ({
  nets,
  layers: ["F.Cu", "B.Cu"],
  viaBudget: null,
  refs: [],
  geometry: new Map(nets.map((net) => [net, { width: 0.2, via: { size: 0.6, drill: 0.3 } }])),
  direction: new Map(),
  cost: { bend: 0.2, via: 2, against: 1.5 },
  ...more,
});
const drawn = (...args: Parameters<typeof routeStep>) => {
  const { routed, failed, ripped } = routeStep(...args);
  const [file, { geometry }] = args;
  // It has to be possible to build what was found.
  for (const route of routed)
    if (route.to && !route.pair && !route.coupled)
      buildTrack(file, { ...route, ...route.onto, ...geometry.get(route.net)! });
  return {
    routed: routed.map(({ from, to, vias }) => `${from} ${to} ${vias}`),
    why: failed.map(({ why }) => why),
    ripped,
  };
};

const TWO = [part("U1", 0, 0, ["A", 0, 0]), part("U2", 10, 0, ["A", 0, 0])];

test.each<[string, string[], Partial<RouteStepSpec>, object]>([
  ["straight on", [EDGE, ...TWO], {}, { routed: ["U1.1 U2.1 0"] }],
  ["below a wall", [EDGE, ...TWO, wall(5, -10, 10)], {}, { routed: ["U1.1 U2.1 2"] }],
  ["below a wall over its budget", [EDGE, ...TWO, wall(5, -10, 10)], { viaBudget: 1 }, { routed: ["U1.1 U2.1 2"] }],
  [
    "up by a via in the middle of a wide pad",
    [EDGE, TWO[0]!, part("U2", 10, 0, ["A", 0, 0, "1", 2.5]), wall(5, -10, 10), wall(5, -3, 3, "B.Cu")],
    {},
    { routed: ["U1.1 U2.1 2"] },
  ],
  ["no vias", [EDGE, ...TWO, wall(5, -10, 10)], { viaBudget: 0 }, { routed: [], why: ["no path in a 16 mm corridor"] }],
  [
    "through a gap that just fits",
    [EDGE, ...TWO, wall(5, -10, -0.4), wall(5, 0.4, 10)],
    { viaBudget: 0 },
    { routed: ["U1.1 U2.1 0"] },
  ],
  [
    "through one in the middle between pins that stand a tenth of an inch apart",
    [EDGE, TWO[0]!, part("U2", 10.16, 0, ["A", 0, 0]), wall(5, -10, 0.87), wall(5, 1.67, 10)],
    { viaBudget: 0 },
    { routed: ["U1.1 U2.1 0"] },
  ],
  [
    "between the pads with the shortest way, not round what stands between the nearest",
    [
      EDGE,
      part("U1", 0, 0, ["A", 0, 0], ["A", 0, 7, "2"]),
      part("U2", 3, 0, ["A", 0, 0], ["A", 2, 7, "2"]),
      ...[track("A", "0 0", "0 7"), track("A", "3 0", "5 7"), wall(1.5, -10, 5)],
    ],
    { viaBudget: 0 },
    { routed: ["U1.2 U2.2 0"] },
  ],
  [
    "between them also where a pad was led out to a via that has no way on",
    [
      EDGE,
      part("U1", 0, 0, ["A", 0, 0], ["A", 0, 7, "2"]),
      part("U2", 3, 0, ["A", 0, 0], ["A", 2, 7, "2"]),
      ...[track("A", "0 0", "0 7"), track("A", "3 0", "5 7"), wall(1.5, -10, 5)],
      ...[track("A", "0 0", "-2 0", { width: 0.1 }), via("A", "-2 0"), wall(-1, -3, -0.35), wall(-1, 0.35, 3)],
      ...[track("WALL", "-1 -3", "-4 -3"), wall(-4, -3, 3), track("WALL", "-4 3", "-1 3")],
    ],
    { viaBudget: 0 },
    { routed: ["U1.2 U2.2 0"] },
  ],
  [
    "in a plane's layer no farther than it must",
    [EDGE, ...TWO, wall(1.5, -10, 10), wall(8.5, -10, 10)],
    { dear: new Map([["B.Cu", 3]]) },
    { routed: ["U1.1 U2.1 4"] },
  ],
  [
    "in many short pieces rather than with few vias along the whole plane",
    [EDGE, TWO[0]!, part("U2", 25, 0, ["A", 0, 0]), wall(3, -10, 10), wall(12.5, -10, 10), wall(22, -10, 10)],
    { dear: new Map([["B.Cu", 3]]) },
    { routed: ["U1.1 U2.1 6"] },
  ],
  [
    "out of a plane's layer again that it might run through as long as it looked for a place",
    [EDGE, ...TWO, wall(1.5, -10, 10), wall(8.5, -10, 10)],
    { dear: new Map([["B.Cu", 3]]), through: { layers: ["B.Cu"], nets: ["A"] } },
    { routed: ["U1.1 U2.1 4"] },
  ],
  [
    "out of a slot that fits exactly, beside the lines through its other end",
    [
      EDGE,
      TWO[0]!,
      part("U2", 10.025, 0, ["A", 0, 0, "1", 0.2], ["B", 0, -0.6, "2", 1, 0.2]),
      ...[9.625, 10.425].map((x) => wall(x, -0.6, 4)),
    ],
    { layers: ["F.Cu"] },
    { routed: ["U2.1 U1.1 0"] },
  ],
  [
    "no time left",
    [EDGE, ...TWO],
    { until: 0 },
    { routed: [], why: ["the step’s time was over before all its ways were tried"] },
  ],
  ["no outline", TWO, {}, { why: ["U1.1 is not on the board yet"] }],
  [
    "a part that waits below the board",
    [EDGE, TWO[0]!, part("U2", 0, 90, ["A", 0, 0])],
    {},
    { why: ["U2.1 lies outside the board’s outline"] },
  ],
  ["no such layer", [EDGE, ...TWO], { layers: ["B.Cu"] }, { why: ["U1.1 has no copper on the step's layers (B.Cu)"] }],
  ["other parts", [EDGE, ...TWO], { refs: ["U3"] }, { routed: [], why: [] }],
  ["too few states", [EDGE, ...TWO], { budget: 10 }, { why: ["no path within 10 states in a 16 mm corridor"] }],
])("a step draws a connection: %s", (_, items, more, result) => {
  expect(drawn(board(...items), step(["A"], more), rules)).toMatchObject(result);
});

test("a wide track ends on a pad between close neighbours, as VBUS does at a USB-C socket", () => {
  const socket = part("J1", 0, 0, ["B", 0, -1, "1", 1.2, 0.7], ["A", 0, 0, "2", 1.2, 0.7], ["C", 0, 1, "3", 1.2, 0.7]);
  const geometry = new Map([["A", { width: 0.9, via: { size: 0.6, drill: 0.3 } }]]);
  const { routed } = routeStep(board(EDGE, socket, TWO[1]!), step(["A"], { geometry }), rules);
  expect(routed).toMatchObject([{ length: 10, vias: 0 }]);
});

test("a track wider than its pad is as narrow as the pad before it, no farther than the pads beside it ask", () => {
  const chip = part(
    "U1",
    0,
    0,
    ["B", 0, -0.5, "1", 0.8, 0.25],
    ["A", 0, 0, "2", 0.8, 0.25],
    ["C", 0, 0.5, "3", 0.8, 0.25],
  );
  const file = board(EDGE, chip, part("U2", 10, 0, ["A", 0, 0, "1", 1]));
  const size = { width: 0.67, via: { size: 0.6, drill: 0.3 } };
  const more = { geometry: new Map([["A", size]]), viaBudget: 0 };
  expect(routeStep(file, step(["A"], more), rules).routed).toEqual([]);
  const [route] = routeStep(file, step(["A"], { ...more, neck: 0.1 }), rules).routed;
  const { segments } = buildTrack(file, { ...route!, ...size });
  expect(segments.map(({ width }) => width)).toEqual([0.25, 0.67]);
  expect(segments[0]!.to[0]).toBeCloseTo(0.75);
  const copper = segments.map((segment) => ({ kind: "segment" as const, net: "A", ...segment }));
  expect(clearanceHits(obstacles(file), copper, rules)).toEqual([]);
});

test("a track keeps its width on the back of the pad that it may neck at", () => {
  const pads = ["B", "A", "C"].map((net, i): Pad => [net, 0, i / 2 - 0.5, `${i + 1}`, 0.8, 0.25]);
  // On the back, the only way to the other part leads through a gap below the chip.
  const gap = (half: number) => [wall(0, -10, -half, "B.Cu"), wall(0, half, 10, "B.Cu")];
  const other = part("U2", -5, 0, ["A", 0, 0, "1", 1]);
  const front = [wall(-1.05, -10, 10), part("U1", 0, 0, ...pads)];
  const geometry = new Map([["A", { width: 0.67, via: { size: 0.6, drill: 0.3 } }]]);
  const at = (half: number) =>
    drawn(board(EDGE, other, ...front, ...gap(half)), step(["A"], { geometry, neck: 0.1 }), rules).routed;
  expect([at(0.5), at(0.7)]).toEqual([[], ["U1.2 U2.1 2"]]);
});

test("a track that comes too near to a neighbour in the middle of its pad ends beside it", () => {
  const file = board(EDGE, part("U1", 0, 0, ["A", 0, 0, "1", 1], ["B", -0.75, 0, "2", 0.4, 1]), TWO[1]!);
  const size = { width: 0.9, via: { size: 0.6, drill: 0.3 } };
  const [route] = routeStep(file, step(["A"], { geometry: new Map([["A", size]]) }), rules).routed;
  const { segments } = buildTrack(file, { ...route!, from: route!.onto!.from!, ...size });
  expect(segments).toMatchObject([{ from: [0.05, 0], to: [10, 0] }]);
});

test.each<[string, number, boolean, string[]?]>([
  ["beside what its part draws onto the pad, as a printed antenna's line", 0.2, true],
  ["there also where it runs on past a pad of its match", 0.2, true, ["C1.1"]],
  ["on the pad where that covers it all, as the part is drawn", -0.2, false],
])("a track ends %s", (_, edge, isClear, beside) => {
  const drawing = `(fp_line (start ${edge + 0.5} 0) (end 5 0) (stroke (width 1)) (layer "F.Cu"))`;
  const antenna = part("AE1", 0, 0, ["A", 0, 0, "1", 0.4, 0.8]).replace(/\)$/, `${drawing})`);
  const match = beside ? [part("C1", -3, 1, ["A", 0, 0])] : [];
  const file = board(EDGE, antenna, ...match, part("U1", -6, 0, ["A", 0, 0]));
  const size = { width: 0.9, via: { size: 0.6, drill: 0.3 } };
  const hanging = beside && { hanging: new Map([["A", beside]]) };
  const spec = step(["A"], { geometry: new Map([["A", size]]), neck: 0.2, ...hanging });
  const { routed } = routeStep(file, spec, rules);
  // As it is built: an end may be drawn to the middle of its pad.
  const copper = routed.flatMap((way) => buildTrack(file, { ...way, ...way.onto, ...size }).segments);
  expect(copper.some(({ from, to, width }) => segmentDistance([0, 0], from, to) < 0.2 + width / 2)).toBe(true);
  const gaps = copper.map(({ from, to, width }) => segmentDistance([edge + 0.5, 0], from, to) - width / 2 - 0.5);
  expect(Math.min(...gaps) > 0.15 - 1e-6).toBe(isClear);

  // So does one that somebody leads to the middle of the pad.
  const path = [{ layer: "F.Cu", points: [[-6, 0], [0, 0]] as Point[] }]; // biome-ignore format: a line's ends
  expect(buildTrack(file, { net: "A", path, to: "AE1.1", ...size }).length).toBeCloseTo(isClear ? 5.45 : 6);
});

test("a net is linked, and led, round the return current of another's line", () => {
  // U2 is nearest to U1, on the line's other side; by way of U3, beyond its end, is shorter than round to there.
  const pads = [part("U1", 0, -3, ["A", 0, 0]), part("U2", 0, 3, ["A", 0, 0]), part("U3", 12, 0, ["A", 0, 0])];
  const box = { x1: -9.5, y1: -2, x2: 5, y2: 2 };
  const polygon = boxCorners(box);
  const returns = ["F.Cu", "B.Cu"].map((layer) => ({ net: "RF", layer, polygon, box }));
  const links = (more: Partial<RouteStepSpec>) => drawn(board(EDGE, ...pads), step(["A"], more), rules).routed;
  expect(links({})).toContain("U1.1 U2.1 0");
  expect(links({ returns })).toEqual(["U1.1 U3.1 0", "U3.1 U2.1 0"]);
  const [route] = routeStep(board(EDGE, ...pads.slice(0, 2)), step(["A"], { returns }), rules).routed;
  expect(route!.length).toBeGreaterThan(12);
  const far = [pads[0]!, pads[1]!, part("U3", 18, 0, ["A", 0, 0])];
  expect(drawn(board(EDGE, ...far), step(["A"], { returns }), rules).routed).toContain("U1.1 U2.1 0");

  const below = boxCorners({ x1: -1, y1: -3, x2: 1, y2: 3 });
  const chip = part("U1", 0, 0, ["A", 0, -2.5, "1"], ["A", 0, 2.5, "2"]);
  const beside = [part("C1", 3, -2.5, ["A", 0, 0]), part("C2", 3, 2.5, ["A", 0, 0])];
  const inside = step(["A"], { returns: [{ net: "RF", layer: "B.Cu", polygon: below, box: boxOf(below) }] });
  // No way to the chip's pins leads round what lies below them.
  const linked = drawn(board(EDGE, chip, ...beside), inside, rules).routed;
  expect(linked).toEqual(["C1.1 U1.1 0", "C2.1 U1.2 0", "C1.1 C2.1 0"]);
});

test("a net whose nearest pads lie on both sides of a long line is linked beyond its end, not below it", () => {
  const pads = [-3, 3].flatMap((y, i) => [0, 27].map((x, j) => part(`U${2 * i + j + 1}`, x, y, ["A", 0, 0])));
  const line = '(segment (start -10 0) (end 22 0) (width 0.3) (layer "F.Cu") (net "RF"))';
  const box = { x1: -10, y1: -0.5, x2: 22, y2: 0.5 };
  const below = { net: "RF", layer: "B.Cu", polygon: boxCorners(box), box, cost: 50, isClosed: true };
  const { routed } = drawn(board(EDGE, ...pads, line), step(["A"], { returns: [below] }), rules);
  expect(routed).toEqual(["U4.1 U3.1 0", "U2.1 U4.1 0", "U1.1 U2.1 0"]);
});

test("a way is led round the ground below a long line though it had joined a pad as it passed, which gets a way of its own", () => {
  const pads = [0, 5, 20].map((x, i) => part(`U${i + 1}`, x, 0, ["A", 0, 0]));
  const box = { x1: 10, y1: -8, x2: 11, y2: 8 };
  const below = { net: "RF", layer: "F.Cu", polygon: boxCorners(box), box, cost: 50, isClosed: true };
  const links = (more: Partial<RouteStepSpec>) => {
    const first = { first: ["U1.1", "U3.1"], viaBudget: 0, ...more };
    return routeStep(board(EDGE, ...pads), step(["A"], first), rules).routed;
  };
  expect(links({})).toMatchObject([{ from: "U1.1", to: "U3.1", length: 20 }]);
  const [round, own] = links({ returns: [below] });
  expect(round!.length).toBeGreaterThan(26);
  expect(own).toMatchObject({ from: "U1.1", to: "U2.1", length: 5 });
});

test("a net whose nearest pad is shut in is linked at the next one that hangs on it", () => {
  const pads = [part("U1", 0, 0, ["A", 0, 0]), part("U2", 6, 0, ["A", 0, 0]), part("U3", 6, 4, ["A", 0, 0])];
  const vias = [0, 4].map((y) => `(via (at 6 ${y}) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "A"))`);
  const below = '(segment (start 6 0) (end 6 4) (width 0.2) (layer "In1.Cu") (net "A"))';
  const corners = ["5 -1", "7 -1", "7 1", "5 1"];
  const ring = ["F.Cu", "B.Cu"].flatMap((layer) =>
    corners.map((from, i) => {
      const ends = `(start ${from}) (end ${corners[(i + 1) % 4]})`;
      return `(segment ${ends} (width 0.3) (layer "${layer}") (net "WALL"))`;
    }),
  );
  expect(drawn(board(EDGE, ...pads, ...vias, below, ...ring), step(["A"]), rules)).toMatchObject({
    routed: ["U1.1 U3.1 0"],
    why: [],
  });
});

test("pads whose nearest one is shut in are joined with each other", () => {
  const pads = [0, 6, 12].map((x, i) => part(`U${i + 1}`, x, 0, ["A", 0, 0]));
  const corners = ["5 -1", "7 -1", "7 1", "5 1"];
  const ring = ["F.Cu", "B.Cu"].flatMap((layer) =>
    corners.map((from, i) => track("WALL", from, corners[(i + 1) % 4]!, { layer })),
  );
  const { routed, why } = drawn(board(EDGE, ...pads, ...ring), step(["A"]), rules);
  expect([routed, why.length]).toEqual([["U1.1 U3.1 0"], 1]);
});

test("a track to a pin that must hear nothing keeps away from what disturbs it, drawn in the same step or before", () => {
  const coil = part("L1", 4, 0.6, ["SW", 0, 0], ["SW", 2, 0, "2"]);
  const quiet = { ends: ["U1.1"], nets: [], from: ["SW"], keep: 1, heard: new Map<string, string[]>() };
  const lowest = (more: Partial<RouteStepSpec>) => {
    const { routed } = routeStep(board(EDGE, ...TWO, coil), step(["A", "SW"], { viaBudget: 0, ...more }), rules);
    const legs = routed.flatMap(({ net, path }) => (net === "A" ? path : []));
    return Math.max(...legs.flatMap((leg) => ("via" in leg ? [] : leg.points.map(([, y]) => Math.abs(y - 0.6)))));
  };
  expect(lowest({})).toBeLessThan(0.7);
  expect(lowest({ quiet })).toBeGreaterThan(1.29);
  expect(lowest({ quiet: { ...quiet, ends: ["U9.1"] } })).toBeLessThan(0.7);
});

test("a track that would disturb such a pin's net keeps away from it, though it is drawn last", () => {
  const divider = part("R1", 6, 0.4, ["FB", 0, 0]);
  const quiet = { ends: ["R1.1"], nets: ["FB"], from: ["A"], keep: 1, heard: new Map<string, string[]>() };
  const nearest = (more: Partial<RouteStepSpec>) => {
    const { routed } = routeStep(board(EDGE, ...TWO, divider), step(["A"], { viaBudget: 0, ...more }), rules);
    const legs = routed.flatMap(({ path }) => path.flatMap((leg) => ("via" in leg ? [] : chain(leg.points, false))));
    return Math.min(...legs.map(({ a, b }) => segmentDistance([6, 0.4], a, b)));
  };
  expect(nearest({})).toBeLessThan(1);
  expect(nearest({ quiet })).toBeGreaterThan(1.29);
});

test("a track to a pin that must hear nothing rather passes beside what disturbs it than below that", () => {
  const track = (net: string, from: number, to: number) =>
    `(segment (start 5 ${from}) (end 5 ${to}) (width 0.3) (layer "F.Cu") (net "${net}"))`;
  const quiet = { ends: ["U1.1"], nets: [], from: ["SW"], keep: 1, heard: new Map([["B.Cu", ["F.Cu", "B.Cu"]]]) };
  const box = { x1: 4.5, y1: -30, x2: 5.5, y2: 30 };
  const returns = [{ net: "SW", layer: "B.Cu", polygon: boxCorners(box), box, cost: 100 }];
  const all = board(EDGE, ...TWO, track("SW", -4, 30), track("B", -30, -5.2));
  const { routed } = routeStep(all, step(["A"], { quiet, returns }), rules);
  expect(routed).toMatchObject([{ vias: 0 }]);
});

test("a track goes round the pins of other nets that still need a way out of their chip", () => {
  const pins = Array.from({ length: 8 }, (_, i): Pad => [i % 4 === 0 ? "A" : `S${i}`, 0, i / 2, `${i + 1}`, 0.8, 0.25]);
  const chip = part("U1", 0, 0, ...pins, ["GND", 1.5, 1.75, "9", 1.8, 4]);
  const others = part("J1", 20, 0, ...pins.flatMap(([net], i): Pad[] => (net === "A" ? [] : [[net, 0, i]])));
  // The way round the pins is long, too.
  const beside = part("C1", -2.6, 0.5, ["B", 0, 0, "1", 1, 2]);
  const farthest = (more = "", own = chip) => {
    const { routed } = routeStep(board(EDGE, own, beside, more), step(["A"], { viaBudget: 0 }), rules);
    return Math.min(
      ...routed.flatMap(({ path }) => path.flatMap((leg) => ("via" in leg ? [] : leg.points.map(([x]) => x)))),
    );
  };
  expect(farthest()).toBeGreaterThan(-1);
  expect(farthest(others)).toBeLessThan(-1.9);
  // A ground pin is led inwards, to its chip's exposed pad.
  const [grounded, joined] = [chip, others].map((each) => each.replace(/"S\d"/g, '"GND"'));
  expect(farthest(joined!, grounded!)).toBeGreaterThan(-1);
});

test("a track that is led round one pin shuts no others in for that", () => {
  const pins = ["A", "V", "B", "C", "D", "E", "F"].map((net, i): Pad => [net, 0, i / 2, `${i + 1}`, 0.8, 0.25]);
  const chip = part("U1", 0, 0, ...pins, ["GND", 2, 1.5, "9", 2.2, 3.5]);
  const others = pins.flatMap(([net], i) => (net === "V" ? [] : part(`J${i}`, -8, 2 * i - 6, [net, 0, 0, "1", 1])));
  const geometry = new Map([["V", { width: 0.4, via: { size: 0.6, drill: 0.3 } }]]);
  const file = board(EDGE, chip, ...others, wall(-1.7, -3, 1.2), part("R1", 0.7, 4.9, ["V", 0, 0, "1", 0.6]));
  const { routed } = routeStep(file, step(["V"], { geometry, layers: ["F.Cu"] }), rules);
  const box = { x1: -1.7, y1: 0.9, x2: -0.4, y2: 3.2 };
  const before = [{ net: "B", layer: "F.Cu", box, polygon: boxCorners(box) }];
  expect([routed.length, lengthWithin("V", routed[0]!.path, before)]).toEqual([1, 0]);
});

test("a track leaves the room between a chip's pin and the capacitor that a later step joins to it", () => {
  const chip = part("U1", 0, 0, ["V", 0, 0, "1", 0.8, 0.25]);
  const ends = [-3, 3].map((y, i) => part(`J${i + 1}`, -1, y, ["A", 0, 0]));
  const box = { x1: -1.8, y1: -0.1, x2: 0, y2: 0.1 };
  const between = (capacitor: string, ...others: string[]) => {
    const own = part("C1", -2.2, 0, [capacitor, 0, 0, "1", 0.6], ["GND", -1.5, 0, "2", 0.6]);
    const { routed } = routeStep(board(EDGE, chip, own, ...ends, ...others), step(["A"]), rules);
    return lengthWithin("A", routed[0]!.path, [{ net: "V", layer: "F.Cu", box, polygon: boxCorners(box) }]) > 0;
  };
  expect([between("B"), between("V")]).toEqual([true, false]);
  // No short track leads past another pad.
  expect(between("V", part("R1", -1.6, 0, ["B", 0, 0, "1", 0.2]))).toBe(true);
});

test("a track below the pins leaves room for the vias that they still need", () => {
  const pins = Array.from({ length: 8 }, (_, i): Pad => [`S${i}`, 0, i / 2, `${i + 1}`, 0.8, 0.25]);
  const ends = [-3, 7].map((y, i) => part(`J${i + 1}`, -1, y, ["A", 0, 0]).replaceAll("F.Cu", "B.Cu"));
  const others = part("J3", 20, 0, ...pins.map(([net], i): Pad => [net, 0, i]));
  const room = { x1: -1.7, y1: 0, x2: -0.6, y2: 3.5 };
  const below = (...more: string[]) => {
    const { routed } = routeStep(board(EDGE, part("U1", 0, 0, ...pins), ...ends, ...more), step(["A"]), rules);
    return lengthWithin("A", routed[0]!.path, [{ net: "S", layer: "B.Cu", box: room, polygon: boxCorners(room) }]);
  };
  expect([below() > 3, below(others) < 0.1]).toEqual([true, true]);
});

describe("beside fine pins that a later step draws", () => {
  const onBoard = (file: BoardFile, routed: readonly RoutedConnection[], size: NetSize) =>
    routed.flatMap((route) => {
      const { segments, vias } = buildTrack(file, { ...route, ...route.onto, ...size });
      return [
        ...segments.map(({ from, to, ...on }) => track(route.net, from.join(" "), to.join(" "), on)),
        ...vias.map(({ at }) => via(route.net, at.join(" "))),
      ];
    });
  const pins = ["A", "S", "A", "B", "C", "D", "E", "F"].map((net, i): Pad => [net, 0, i / 2, `${i + 1}`, 0.8, 0.25]);
  const chip = part("U1", 0, 0, ...pins, ["GND", 1.2, 1.75, "9", 1.3, 4]);
  const first = (net: string, width: number, ...others: string[]) => {
    const size = { width, via: { size: 0.6, drill: 0.3 } };
    const more = { geometry: new Map([[net, size]]), layers: ["F.Cu"], viaBudget: 0, neck: 0.1 };
    const file = board(EDGE, chip, ...others);
    const [route] = routeStep(file, step([net], more), rules).routed;
    return buildTrack(file, { ...route!, ...route!.onto, ...size }).segments;
  };

  test("a track is narrow as far as it would close their ways out", () => {
    const coil = part("L1", -2.5, 2, ["C", 0, 0, "1", 2.6, 5]);
    const neck = (...others: string[]) =>
      Math.max(
        ...first("C", 0.5, coil, ...others).map(({ from, to, width }) => (width < 0.5 ? distance(from, to) : 0)),
      );
    expect(neck()).toBeLessThan(0.8);
    expect(neck(part("R1", 10, 0, ["D", 0, 0]))).toBeGreaterThan(1.1);
  });

  test("a part that leaves one no way out is told before anything is drawn", () => {
    const partner = part("C1", 6, 8, ["C", 0, 0, "1", 1]);
    const before = (x: number) => [part("D1", x, 2, ["X", 0, 0, "1", 1, 6])];
    const walled = (x: number, width: number, pins = chip, others = before(x), placed = ["C1", "D1", "D2"]) => {
      const file = board(EDGE, pins, partner, ...others);
      const geometry = new Map([["C", { width, via: { size: 0.6, drill: 0.3 } }]]);
      const spec = (nets: string[]) => step(nets, { geometry, neck: 0.1 });
      return walledPins(file, placed, (nets) => ({ spec: spec(nets), rules })).map(({ ways, ...told }) => told);
    };
    expect(walled(-1.45, 0.9)).toEqual([{ pin: "U1.5", net: "C", by: ["D1"] }]);
    expect(walled(-1.45, 0.2)).toEqual([]);
    expect(walled(-3, 0.9)).toEqual([]);
    // Nor does a wide track get out between pins that are farther apart.
    const pads = ["A", "B", "C", "D"].map((net, i): Pad => [net, 0, 1.27 * i, String(i + 1), 0.6]);
    const coarse = part("U1", 0, 0, ...pads, ["GND", 1.2, 1.9, "5", 1.3, 5]);
    expect(walled(-1.45, 0.9, coarse)).toEqual([{ pin: "U1.3", net: "C", by: ["D1"] }]);
    // So does one that stood there before the chip, and two behind one another.
    expect(walled(-1.45, 0.9, chip, before(-1.45), ["U1"])).toEqual([{ pin: "U1.5", net: "C", by: ["D1"] }]);
    const two = [-1, -1.4].map((x, i) => part(`D${i + 1}`, x, 2, ["X", 0, 0, "1", 0.3, 6]));
    expect(walled(-1.45, 0.9, chip, two)).toContainEqual({ pin: "U1.5", net: "C", by: ["D1", "D2"] });
  });

  test("a track between two pins goes round the one between them and its partner", () => {
    const farthest = (...others: string[]) =>
      Math.min(...first("A", 0.2, ...others).flatMap(({ from, to }) => [from[0], to[0]]));
    expect(farthest()).toBeGreaterThan(-1);
    expect(farthest(part("R1", -4, 0.5, ["S", 0, 0]))).toBeLessThan(-4);
  });

  test("two lines from a small switch leave the ground pin between them room for its via", () => {
    const pads = ["TX", "GND", "RX", "V", "COM", "SW"].map((net, i): Pad => {
      return [net, 0.4 * (i % 3), i < 3 ? 0 : -0.4, `${i + 1}`, 0.2];
    });
    const stands = [track("RX", "0.8 0", "0.8 0.8"), track("RX", "0.8 0.8", "0.8 6", { width: 0.6 })];
    const ends = part("C1", 0, 6, ["TX", 0, 0, "1", 0.6], ["GND", 9, 0, "2"]);
    const items = [EDGE, part("U1", 0, 0, ...pads), ends, ...stands, filled("GND", "B.Cu", "plane", -9, -9, 29, 9)];
    const size = { width: 0.6, via: { size: 0.5, drill: 0.3 } };
    const more = { geometry: new Map([["TX", size]]), layers: ["F.Cu"], viaBudget: 0, neck: 0.1 };
    const file = board(...items);
    const { routed } = routeStep(file, step(["TX"], more), rules);
    expect(routed).toHaveLength(1);
    const grounds = step(["GND"], { geometry: new Map([["GND", { ...size, width: 0.2 }]]), refs: ["U1"] });
    expect(routeStep(board(...items, ...onBoard(file, routed, size)), grounds, rules)).toMatchObject({ failed: [] });
  });

  test("wide tracks on both sides of one leave it a way out", () => {
    const pads = ["A", "S", "A", "B", "C", "D", "C", "F"].map((net, i): Pad => [net, 0, i / 2, `${i + 1}`, 0.8, 0.25]);
    const between = part("U1", 0, 0, ...pads, ["GND", 1.2, 1.75, "9", 1.3, 4]);
    const partners = part("J1", -9, -6, ["B", 0, 0], ["D", 0, 3, "2"], ["S", 0, 6, "3"]);
    const items = [EDGE, between, part("C1", -2.75, 2.05, ["C", 0, 0, "1", 0.6]), partners];
    const size = { width: 0.4, via: { size: 0.6, drill: 0.3 } };
    const file = board(...items);
    const { routed } = routeStep(file, step(["C"], { geometry: new Map([["C", size]]), neck: 0.1 }), rules);
    expect(routed).toHaveLength(2);
    expect(routeStep(board(...items, ...onBoard(file, routed, size)), step(["B", "D"]), rules)).toMatchObject({
      failed: [],
    });
  });
});

test("pads off their plane drop to it by a via", () => {
  const corners = "(xy -9 -9) (xy 29 -9) (xy 29 9) (xy -9 9)";
  const plane = (fill: string) => `(zone (net "A") (layer "In1.Cu") (polygon (pts ${corners})) ${fill})`;
  const fill = `(filled_polygon (layer "In1.Cu") (pts ${corners}))`;
  const { routed } = routeStep(board(EDGE, ...TWO, plane(fill)), step(["A"], { viaBudget: 0 }), rules);
  expect(routed).toMatchObject([
    { from: "U1.1", to: "", vias: 1 },
    { from: "U2.1", to: "", vias: 1 },
  ]);
  for (const [i, { drop }] of routed.entries()) expect(Math.hypot(drop![0] - 10 * i, drop![1])).toBeGreaterThan(0.5);
  // A teardrop is no plane.
  const drop = "(xy 0 -0.2) (xy 1 0) (xy 0 0.2)";
  const teardrop = `(zone (net "A") (layer "F.Cu") (name "$teardrop_padvia$") (attr (teardrop (type padvia)))
    (polygon (pts ${drop})) (filled_polygon (layer "F.Cu") (pts ${drop})))`;
  expect(drawn(board(EDGE, ...TWO, plane(fill), teardrop), step(["A"]), rules).routed).toEqual(["U1.1  1", "U2.1  1"]);
  // On the pads' own layer a track reaches it, and a via would dangle.
  const beside = "(xy -9 2) (xy 29 2) (xy 29 9) (xy -9 9)";
  const top = `(zone (net "A") (layer "F.Cu") (polygon (pts ${beside})) (filled_polygon (layer "F.Cu") (pts ${beside})))`;
  expect(drawn(board(EDGE, ...TWO, top), step(["A"]), rules).routed).toEqual(["U1.1  0", "U2.1  0"]);
  // A plane that is not filled yet can't be dropped to.
  expect(drawn(board(EDGE, ...TWO, plane("")), step(["A"]), rules).routed).toEqual(["U1.1 U2.1 0"]);
});

test("of several pads of one name, the one that is open is joined", () => {
  const shield = part("J1", 0, 0, ["A", 0, 0], ["A", 0, 5]);
  const [route] = routeStep(board(EDGE, shield), step(["A"]), rules).routed;
  expect(route).toMatchObject({ from: "J1.1", to: "J1.1", length: 5 });
});

test("the large pad under a small chip, among its pins, is led out below", () => {
  const pins = [-1, 1].flatMap((x) => [-0.8, 0, 0.8].map((y): Pad => ["", 1.2 * x, y, `${x}${y}`, 0.3]));
  const chip = part("U1", 0, 0, ["A", 0, 0, "9", 1.6], ...pins);
  const ring = [wall(-1.6, -1.6, 1.6), wall(1.6, -1.6, 1.6)];
  for (const y of [-1.6, 1.6])
    ring.push(`(segment (start -1.6 ${y}) (end 1.6 ${y}) (width 0.3) (layer "F.Cu") (net "WALL"))`);
  const { routed, why } = drawn(board(EDGE, chip, TWO[1]!, ...ring), step(["A"]), rules);
  expect([routed, why]).toEqual([["U1.9 U2.1 2"], []]);
});

test("a ground pin runs to the exposed pad of its own chip, not to a via outside", () => {
  const pins = [-0.8, 0, 0.8].map((y, i): Pad => [["B", "A", "C"][i]!, -1.5, y, `${i + 1}`, 0.3]);
  const chip = part("U1", 0, 0, ["A", 0, 0, "9", 1.6], ...pins);
  const plane = filled("A", "In1.Cu", "plane", -9, -9, 29, 9);
  const on = (more: Partial<RouteStepSpec>, ...items: string[]) =>
    drawn(board(EDGE, chip, plane, ...items), step(["A"], more), rules).routed;
  expect(on({})).toEqual(["U1.9  1", "U1.2 U1.9 0"]);
  const joined = ['(via (at 0 0) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "A"))'];
  expect(on({ cutOff: ["U1.2"] }, ...joined)).toEqual(["U1.2 U1.9 0"]);
  const pieces = [-0.4, 0.4].flatMap((x) => [-0.4, 0.4].map((y): Pad => ["A", x, y, "9", 0.8]));
  const inPieces = board(EDGE, part("U1", 0, 0, ...pieces, ...pins), plane, ...joined);
  expect(drawn(inPieces, step(["A"], { cutOff: ["U1.2"] }), rules).routed).toEqual(["U1.2 U1.9 0"]);
  const leftOver = filled("A", "F.Cu", "scrap", -2.2, -0.3, -1.2, 0.3);
  expect(on({ cutOff: ["U1.2"] }, ...joined, leftOver)).toEqual(["U1.2 U1.9 0"]);
  expect(on({}, ...joined, wall(-1.05, -5, 5))).toEqual(["U1.2  1"]);
});

test("each of a push button's pads of one number drops to the plane", () => {
  const button = part("SW1", 0, 0, ["A", 0, 0], ["A", 0, 5]);
  const { routed } = routeStep(board(EDGE, button, filled("A", "In1.Cu", "plane", -9, -9, 29, 9)), step(["A"]), rules);
  expect(routed.map(({ path }) => path[0])).toMatchObject([0, 5].map((y) => ({ points: { 0: [0, y] } })));
});

test("two ways of a net leave a pad by one via, unless its current asks for several", () => {
  const parts = [-8, 0, 8].map((x, i) => part(`U${i + 1}`, x, 0, ["A", 0, 0]));
  const file = board(EDGE, ...parts, wall(-1.5, -10, 10), wall(1.5, -10, 10));
  const vias = (vias: number) => {
    const geometry = new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, vias }]]);
    return drawn(file, step(["A"], { geometry }), rules).routed;
  };
  expect([vias(1), vias(2)]).toEqual([
    ["the via at 0.9, 0 U1.1 1", "U2.1 U3.1 2"],
    ["U1.1 U2.1 4", "U2.1 U3.1 4"],
  ]);
});

test("a track leaves a pad whose neighbours give it its clearance and no more", () => {
  const pads = ["B", "A", "C", "A", "D"].map((net, i): Pad => [net, 0, i / 2, `${i + 1}`, 1.15, 0.3]);
  const file = board(EDGE, part("J1", 0, 0, ...pads));
  const at = (width: number) => step(["A"], { geometry: new Map([["A", { width, via: { size: 0.6, drill: 0.3 } }]]) });
  expect(drawn(file, at(0.38), rules).routed).toEqual(["J1.2 J1.4 0"]);
  expect(drawn(file, at(0.42), rules).routed).toEqual([]);
});

test("a route gives way to one that finds none, and is drawn again", () => {
  const cell = [
    ["-2 -1.5", "2.5 -1.5"],
    ["-2 1.5", "2.5 1.5"],
    ["-2 -1.5", "-2 1.5"],
  ].map(([from, to]) => `(segment (start ${from}) (end ${to}) (width 0.3) (layer "F.Cu") (net "WALL"))`);
  // B is shorter, so it goes first, across the only way out of the cell that A starts in.
  const ends = [part("U3", 2.9, -3, ["B", 0, 0]), part("U4", 2.9, 3, ["B", 0, 0])];
  const file = board(EDGE, ...TWO, ...cell, ...ends);
  const layers = ["F.Cu"];
  expect(drawn(file, step(["B"], { layers }), rules).routed).toEqual(["U3.1 U4.1 0"]);
  const both = { routed: ["U3.1 U4.1 0", "U1.1 U2.1 0"], why: [], ripped: 1 };
  expect(drawn(file, step(["A", "B"], { layers }), rules)).toEqual(both);
  // So does one that the step drew before.
  const { routed } = routeStep(file, step(["B"], { layers }), rules);
  const corners = (routed[0]!.path[0] as { points: Point[] }).points;
  const tracks = corners.slice(1).map((to, i) => {
    const ends = `(start ${corners[i]!.join(" ")}) (end ${to.join(" ")})`;
    return `(segment ${ends} (width 0.2) (layer "F.Cu") (net "B") (uuid "b${i}"))`;
  });
  const later = board(EDGE, ...TWO, ...cell, ...ends, ...tracks);
  expect(drawn(later, step(["A"], { layers }), rules).routed).toEqual([]);
  const earlier = { routes: routed, copper: tracks.map((_, i) => `b${i}`) };
  expect(drawn(later, step(["A"], { layers, earlier }), rules).routed).toEqual(both.routed);
  expect(routeStep(later, step(["A"], { layers, earlier }), rules).moved).toEqual([0]);
  // Without another way for either, all stays as it was.
  const fence = [
    ["-9.9 0", "-0.5 0"],
    ["10.5 0", "29.9 0"],
    ["2.9 -9.9", "2.9 -3.5"],
    ["2.9 3.5", "2.9 9.9"],
  ].map(([from, to]) => `(segment (start ${from}) (end ${to}) (width 0.3) (layer "F.Cu") (net "WALL"))`);
  const one = { routed: ["U3.1 U4.1 0"], why: ["no path in a 16 mm corridor"], ripped: 0 };
  expect(drawn(board(EDGE, ...TWO, ...cell, ...ends, ...fence), step(["A", "B"], { layers }), rules)).toEqual(one);
});

test("fine pins that wall each other in find an order in which all get out", () => {
  const pins = ["X", "A", "B", "C", "D", "E", "F", "G", "Y"].map(
    (net, i): Pad => [net, 0, i * 0.4, `${i + 1}`, 0.8, 0.2],
  );
  const parts = [
    part("U1", 12, 0, ...pins, ["WALL", 3.4, 1.6, "10", 5, 4]),
    part("R1", 9, 0, ["A", 0, -0.75, "1", 0.9, 0.8], ["WALL", 0, 0.9, "2", 0.9, 0.8]),
    part("R2", 9, 0, ["D", 0, 2.55, "1", 0.9, 0.8], ["WALL", 0, 4.2, "2", 0.9, 0.8]),
    part("R3", 7.2, 0, ["WALL", 0, 0.6, "1", 0.9, 0.8]),
    part("R4", 5.4, 0, ["B", 0, -0.15, "1", 0.9, 0.8], ["WALL", 0, 1.5, "2", 0.9, 0.8]),
    part("J1", -5, 4, ...["E", "F", "G"].map((net, i): Pad => [net, 0, i / 2, `${i + 1}`, 1.2, 0.3])),
    part("J2", -5, -6, ["C", 0, 0, "1", 1]),
  ];
  const { failed, ripped } = routeStep(board(EDGE, ...parts), step(["A", "B", "C", "D", "E", "F", "G"]), rules);
  expect([failed.map(({ net }) => net), ripped > 0]).toEqual([[], true]);
});

test("a fine pin that the ways of the others shut in gets out at last", () => {
  const nets = ["A", "B", "C", "D", "E", "F", "G"];
  const pins = ["X", ...nets, "Y"].map((net, i): Pad => [net, 0, i * 0.4, `${i + 1}`, 0.8, 0.2]);
  const resistors = ["B", "E", "C"].map((net, i) =>
    part(`R${i + 1}`, 9.2, i * 1.9 - 0.6, [net, 0, 0, "1", 0.9, 0.8], ["WALL", -1.6, 0, "2", 0.9, 0.8]),
  );
  const others = ["D", "F", "G", "A"].map((net, i) => part(`J${i + 1}`, 0, i * 2 - 5, [net, 0, 0, "1", 1]));
  const chip = part("U1", 12, 0, ...pins, ["WALL", 3.4, 1.6, "10", 5, 6]);
  expect(drawn(board(EDGE, chip, ...resistors, ...others), step(nets), rules).why).toEqual([]);
});

test("what was drawn first leads round another's pad where that spares its way vias", () => {
  const walls = [
    ["F.Cu", -9.9, 1.4],
    ["F.Cu", 8.6, 29.9],
    ["B.Cu", -9.9, 9.2],
    ["B.Cu", 10.9, 29.9],
  ].map(([layer, from, to]) => `(segment (start ${from} 0) (end ${to} 0) (width 0.3) (layer "${layer}") (net "WALL"))`);
  const a = [part("U1", 2, 0, ["A", 0, 0]), part("U2", 8, 0, ["A", 0, 0])];
  const b = [part("U3", 5, -1.2, ["B", 0, 0]), part("U4", 5, 6, ["B", 0, 0])];
  expect(drawn(board(EDGE, ...walls, ...a, ...b), step(["A", "B"]), rules).routed).toEqual([
    "U1.1 U2.1 0",
    "U3.1 U4.1 0",
  ]);
});

test("a pair's line by itself is as wide as beside the other, where its way has room for that", () => {
  const spec = step(["A"], { layers: ["F.Cu"] });
  spec.geometry.get("A")!.paired = 0.42;
  const widthPast = (...walls: string[]) =>
    routeStep(board(EDGE, ...TWO, ...walls), spec, rules).routed.map(({ width = 0.2 }) => width);
  expect([widthPast(), widthPast(wall(5, -10, -0.4), wall(5, 0.4, 10))]).toEqual([[0.42], [0.2]]);
});

test("a supply that joins both ends of a chip's row makes way for the pins between them", () => {
  const between = ["A", "B", "C", "D"];
  const pins = ["V", ...between, "V"].map((net, i): Pad => [net, 0, i / 2 - 1.25, `${i + 1}`, 0.8, 0.25]);
  const parts = [
    part("U1", 0, 0, ...pins, ["WALL", -2, 0, "7", 2.4, 4]),
    part("C1", 1.6, -1.5, ["V", 0, 0, "1", 0.9], ["WALL", 0, -1.6, "2", 0.9]),
    part("C2", 2.9, 1.8, ["V", 0, 0, "1", 2.6, 1.1], ["WALL", 0, 2.9, "2", 2.6, 1.1]),
    part("J1", 12, 0, ...between.map((net, i): Pad => [net, 0, i * 2.5 - 4, `${i + 1}`, 1.8])),
  ];
  const spec = step(["V", ...between], { neck: 0.15 });
  for (const size of spec.geometry.values()) size.width = 0.3;
  Object.assign(spec.geometry.get("V")!, { width: 0.8, decoupled: true });
  // The area that feeds it lies off the chip.
  const { routed, why } = drawn(board(EDGE, ...parts, filled("V", "F.Cu", "feed", 0, 8, 8, 9.5)), spec, rules);
  expect(why).toEqual([]);
  expect(routed).toEqual(expect.arrayContaining(["U1.1 C1.1 0", "C2.1 U1.6 0", "C2.1 C1.1 2"]));
});

test("a supply whose wide track leaves a chip's pin no way waits for those of all signals", () => {
  const pins = ["WALL", "V", "A", "B", "C", "D", "V", "E", "F"].map(
    (net, i): Pad => [net, 0, i / 2 - 2.25, `${i + 1}`, 0.8, 0.25],
  );
  const signals = ["B", "A", "E", "C", "D", "F"];
  const parts = [
    part("U1", 0, 0, ...pins, ["WALL", -2, 0, "10", 2.4, 4.5]),
    part("C1", 3, -3, ["V", 0, 0, "1", 0.9]),
    part("C2", 3.5, -0.5, ["V", 0, 0, "1", 0.9]),
    part("J1", 10.5, 0, ...signals.map((net, i): Pad => [net, 0, 1.2 * i - 3, `${i + 1}`, 0.8])),
  ];
  const spec = step(["V", ...signals], { neck: 0.15 });
  Object.assign(spec.geometry.get("V")!, { width: 0.6, decoupled: true });
  const small = '(gr_rect (start -4 -6) (end 12 6) (layer "Edge.Cuts"))';
  expect(drawn(board(small, ...parts), spec, rules).why).toEqual([]);
});

test("a way runs on where it would change layer at every gap", () => {
  const ends = [part("U1", 0, 0, ["A", 0, 0]), part("U2", 20, 0, ["A", 0, 0])];
  const dear = new Map([["B.Cu", 3]]);
  const past = (...walls: number[]) =>
    drawn(board(EDGE, ...ends, ...walls.map((x) => wall(x, -10, 10))), step(["A"], { dear }), rules).routed;
  expect([past(4, 16), past(4, 8, 12, 16)]).toEqual([["U1.1 U2.1 4"], ["U1.1 U2.1 2"]]);
});

const pairPart = (ref: string, x: number, pAt: Point, nAt: Point) =>
  part(ref, x, 0, ["P", ...pAt, "1", 1, 0.3], ["N", ...nAt, "2", 1, 0.3]);

test("a pair runs coupled from part to part", () => {
  const file = board(EDGE, pairPart("U1", 0, [0, 0.325], [0, -0.325]), pairPart("U2", 15, [0, 0.325], [0, -0.325]));
  const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.15 }] });
  const { routed, failed } = routeStep(file, spec, rules);
  expect(failed).toEqual([]);
  expect(routed).toMatchObject([
    {
      net: "P",
      pair: {
        centre: [
          [0.9, 0],
          [14, 0],
        ],
        from: ["U1.1", "U1.2"],
        to: ["U2.1", "U2.2"],
      },
      length: 15.124,
    },
    { net: "N", coupled: "P", length: 15.124 },
  ]);
});

test("a pair leads from each connector to the same next part, on its way to the ESD part", () => {
  const pads = (ref: string, p: Point, n: Point) => part(ref, 0, 0, ["P", ...p, "1"], ["N", ...n, "2"]);
  const line = [pads("J1", [0, 0], [5, 0]), pads("J2", [22, 0], [27, 0]), pads("D1", [23.8, 7.2], [25.7, 7.2])];
  const file = board(EDGE, ...line, pads("U1", [21.1, 13.9], [19.9, 13.9]));
  const guarded = { entries: ["J1", "J2"], guards: ["D1"] };
  const geometry = new Map(["P", "N"].map((net) => [net, { width: 0.2, via: { size: 0.6, drill: 0.3 }, guarded }]));
  const spec = step(["P", "N"], { geometry, pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.15 }] });
  const links = pairConnections(file, spec, new Map()).map(({ a, b }) => [...a, ...b].sort().join(" "));
  expect(links.sort()).toEqual(["D1.1 D1.2 J2.1 J2.2", "D1.1 D1.2 U1.1 U1.2", "J1.1 J1.2 J2.1 J2.2"]);
});

test("a pair runs past what stands on one of its lines alone, unless that is an ESD part", () => {
  const ends = [0, 20].map((x, i) => part(`U${i + 1}`, x, 0, ["P", 0, 0, "1"], ["N", 0, 1, "2"]));
  const halves = [part("R1", 10, -1, ["P", 0, 0], ["T", 0, -1, "2"]), part("R2", 10, 2, ["N", 0, 0], ["T", 0, 1, "2"])];
  const links = (...guards: string[]) => {
    const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.15 }] });
    for (const size of spec.geometry.values()) size.guarded = { entries: ["U1"], guards };
    return pairConnections(board(EDGE, ...ends, ...halves), spec, new Map()).map(({ a, b }) => [...a, ...b].sort());
  };
  expect([links(), links("R1", "R2")]).toEqual([[["U1.1", "U1.2", "U2.1", "U2.2"]], []]);
});

test("a pair whose line turns back on itself is not drawn across itself", () => {
  const first = part("U1", 0, 0, ["P", 1, 0, "1", 0.3, 1], ["N", 0.5, 0, "2", 0.3, 1]);
  const second = part("U2", 0, 0, ["P", 0, 0, "1", 0.3, 1], ["N", 1.5, 0, "2", 0.3, 1]);
  const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.15 }] });
  const file = board(EDGE, first, second);
  const [pair] = pairConnections(file, spec, new Map());
  const outline = { x1: -10, y1: -10, x2: 30, y2: 10 };
  expect(routePair(file, new Obstacles(obstacles(file)), pair!, spec, rules, outline)).toMatchObject({
    ok: false,
    why: expect.stringMatching(/^its tracks come 0 mm from step track on F.Cu at /),
  });
  // So near to each other the parts are joined by single tracks, on the back as well.
  const below = board(EDGE, ...[first, second].map((each) => each.replaceAll("F.Cu", "B.Cu")));
  for (const each of [file, below]) {
    const apart = routeStep(each, spec, rules);
    expect([apart.failed, apart.routed.map(({ from, to, coupled }) => [from, to, coupled])]).toEqual([
      [],
      [
        ["U1.1", "U2.1", undefined],
        ["U1.2", "U2.2", undefined],
      ],
    ]);
  }
});

test("a pair that is wider than a chip's fine pins necks in front of them", () => {
  const pins = ["X", "P", "N", "Y"].map((net, i): Pad => [net, 0, 0.5 * i - 0.75, `${i + 1}`, 1.4, 0.3]);
  const file = board(EDGE, pairPart("U1", 0, [0, -0.4], [0, 0.4]), part("U2", 15, 0, ...pins));
  const pairs = [{ nets: ["P", "N"] as [string, string], width: 0.4, gap: 0.2 }];
  const necks = [0.1, 0.35].map((neck) => {
    const { routed } = routeStep(file, step(["P", "N"], { pairs, neck }), { ...rules, clearance: () => 0.2 });
    return routed.map(({ path }) => path.map((leg) => "necks" in leg && leg.necks?.from?.width).at(-1));
  });
  // Not below the board's narrowest track, which comes too close to the next pin.
  expect(necks).toEqual([[0.3, 0.3], []]);
});

test("a pair's nets keep their own gap from each other where the rules let that be less than their clearance", () => {
  const file = board(EDGE, pairPart("U1", 0, [0, 0.4], [0, -0.4]), pairPart("U2", 15, [0, 0.4], [0, -0.4]));
  const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.12 }] });
  const keeping = (clearance: number) => {
    const coupled = (net: string) => ({ net: net === "P" ? "N" : "P", clearance });
    const { routed, failed } = routeStep(file, spec, { ...rules, clearance: () => 0.2, coupled });
    return [routed.length, failed[0]?.why];
  };
  expect(keeping(0.12)).toEqual([2, undefined]);
  expect(keeping(0.15)).toEqual([
    0,
    expect.stringContaining("gap (0.12 mm) is under the board's least clearance (0.15 mm)"),
  ]);
});

test("the doubled pads of a socket are joined singly", () => {
  const socket = part("J1", 0, 0, ["P", 0, 0, "A6"], ["N", 1, 0, "A7"], ["P", 2, 0, "B6"], ["N", 3, 0, "B7"]);
  const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.15 }] });
  expect(drawn(board(EDGE, socket), spec, rules)).toMatchObject({
    routed: ["J1.A7 J1.B7 0", "J1.A6 J1.B6 0"],
    why: [],
  });
});

test.each([
  [0.2, 0.15],
  [0.5, 0.2],
])("a pair of %s mm tracks comes round to the far side of one end where its pads lie crossed", (width, gap) => {
  const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width, gap }] });
  const ends = (side: number) =>
    board(EDGE, pairPart("U1", 0, [0, 0.4], [0, -0.4]), pairPart("U2", 15, [0, 0.4 * side], [0, -0.4 * side]));
  const [straight, crossed] = [ends(1), ends(-1)].map((file) => routeStep(file, spec, rules));
  expect(straight).toMatchObject({ failed: [], routed: [{ net: "P" }, { net: "N", coupled: "P" }] });
  expect(crossed).toMatchObject({ failed: [], routed: [{ net: "P" }, { net: "N" }] });
  expect(crossed!.routed.some(foldsBack), "runs back beside itself").toBe(false);
  const stuck = routeStep(ends(-1), { ...spec, budget: 1 }, rules).failed;
  expect(stuck[0]!.why).toContain("P and N swap sides between U1 and U2, and no way leads round");
});

test("a pair whose pads lie crossed names the part that leaves it no way round, and asks for no turn", () => {
  const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.15 }] });
  const edge = '(gr_rect (start -1.5 -3) (end 8 3) (layer "Edge.Cuts"))';
  const ends = [pairPart("U1", 0, [0, 0.4], [0, -0.4]), pairPart("U2", 6, [0, -0.4], [0, 0.4])];
  const failed = (...parts: string[]) => routeStep(board(edge, ...ends, ...parts), spec, rules).failed[0];
  const small = part("C2", 3, 2.9, ["X", 0, 0, "1", 0.2, 0.1]);
  expect(failed(small)).toBeUndefined();
  expect(failed(part("C1", 3, 0, ["X", 0, 0, "1", 0.5, 5.2]), small)).toMatchObject({
    why: expect.not.stringContaining("turn"),
    without: ["C1"],
  });
});

test.each<[string, Point, Point, number]>([
  ["its gap (0.1 mm) is under its nets' clearance (0.15 mm)", [0, 0.325], [0, -0.325], 0.1],
  ["its pads at U1 or U2 are not square to a multiple of 45°", [0.2, 0.325], [0, -0.325], 0.15],
])("refuses a pair: %s", (why, pAt, nAt, gap) => {
  const file = board(EDGE, pairPart("U1", 0, [0, 0.325], [0, -0.325]), pairPart("U2", 15, pAt, nAt));
  const { routed, failed } = routeStep(
    file,
    step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap }] }),
    rules,
  );
  expect(routed).toEqual([]);
  expect(failed.map(({ net }) => net)).toEqual(["P", "N"]);
  for (const one of failed) expect(one.why).toContain(`the pair P/N: ${why}`);
});

test("an area on a layer of its own drops to the plane below, even one that has no pads yet", () => {
  const area = filled("A", "F.Cu", "output", -2, -2, 12, 2);
  const file = board(EDGE, ...TWO, area, filled("A", "In1.Cu", "plane", -9, -9, 29, 9));
  expect(drawn(file, step(["A"]), rules).routed).toEqual(["U1.1  1"]);
  const geometry = new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, vias: 3 }]]);
  const [route] = routeStep(file, step(["A"], { geometry }), rules).routed;
  const drops = [route!, ...route!.more!].map(({ drop }) => drop!);
  const apart = drops.flatMap(([x, y], i) => drops.slice(i + 1).map((other) => Math.hypot(x - other[0], y - other[1])));
  expect([apart.length, Math.min(...apart) >= 0.75, Math.max(...apart) < 2.5]).toEqual([3, true, true]);
  const lamps = new Map(["U1.1", "U2.1"].map((pad) => [pad, 0.01]));
  const [light] = routeStep(file, step(["A"], { geometry, mostVias: lamps }), rules).routed;
  expect(light, "an area that little flows to").toMatchObject({ from: "U1.1", vias: 1 });
  const limited = routeStep(file, step(["A"], { geometry, viaBudget: 2 }), rules).routed;
  expect(limited).toMatchObject([{ vias: 2, wanted: 3 }]);
  const [back] = routeStep(file, step(["A"], { geometry, cutOff: ["U1.1"] }), rules).routed;
  expect(back, "a pad that is led back").toMatchObject({ from: "U1.1", vias: 1 });
  const lamp = step(["A"], { cutOff: ["U1.1"], padVias: new Map([["U1.1", 1.2]]) });
  expect(routeStep(file, lamp, rules).routed, "one by which a load's current flows").toMatchObject([{ vias: 2 }]);
  // A pour without pads is joined, too, by as many vias as it has room for.
  const pours = [filled("A", "F.Cu", "top", -9, -9, 29, 9), filled("A", "B.Cu", "low", -1, -1, 1, 1)];
  const many = new Map([["A", { ...geometry.get("A")!, vias: 9 }]]);
  const poured = board(EDGE, ...TWO, ...pours);
  const [short, ...others] = routeStep(poured, step(["A"], { geometry: many }), rules).routed;
  expect([short, others]).toMatchObject([{ from: "U1.1", to: "", wanted: 9 }, []]);
  // A pad over it is as near as can be, and so among the first to be drawn.
  expect(connections(poured, step(["A"]), planes(poured, ["A"]))).toMatchObject([{ length: 0 }]);
});

test.each([
  ["by wide tracks", 9, 0.9],
  ["by narrower ones where there is room for no others", 0.6, undefined],
])("a large current reaches all the vias that it fills %s", (_, room, width) => {
  const walls = [-1, 1].map((side) => track("WALL", `-9 ${side * room}`, `9 ${side * room}`));
  const file = board(EDGE, TWO[0]!, ...walls, filled("A", "B.Cu", "plane", -9, -9, 9, 9));
  const size = { width: 0.2, via: { size: 0.6, drill: 0.3 }, dropWidths: [0.9] };
  const spec = step(["A"], { geometry: new Map([["A", size]]), padVias: new Map([["U1.1", 2.4]]) });
  const [route] = routeStep(file, spec, rules).routed;
  expect([route!.vias, route!.wanted, route!.width]).toEqual([3, undefined, width]);
});

test("a pad gets its via while it still lies in the pour that a track is about to close", () => {
  const pours = ["F.Cu", "B.Cu"].map((layer) => filled("A", layer, layer, -9, -9, 29, 9));
  const spec = step(["A"], { cutOff: ["U1.1"] });
  const led = (more: Partial<RouteStepSpec>) =>
    drawn(board(EDGE, ...TWO, ...pours), { ...spec, ...more }, rules).routed;
  const padVias = new Map([["U1.1", 1.2]]);
  expect([led({}), led({ ahead: true }), led({ ahead: true, padVias })]).toEqual([[], ["U1.1  1"], ["U1.1  2"]]);
});

test("a pad that a track cuts off is led to one beside it where its own via has room only far off", () => {
  const below = Array.from({ length: 16 }, (_, i) => wall(i / 2 - 3.5, -4, 4, "B.Cu"));
  const beside = [part("U2", 2, 0, ["A", 0, 0]), via("A", "2 0")];
  const plane = filled("A", "In1.Cu", "plane", -9, -9, 29, 9);
  const led = (...items: string[]) =>
    drawn(board(EDGE, TWO[0]!, ...beside, plane, ...items), step(["A"], { cutOff: ["U1.1"] }), rules).routed;
  const scrap = filled("A", "F.Cu", "scrap", -0.5, -0.5, 0.5, 0.5);
  expect([led(), led(...below), led(...below, scrap)]).toEqual([["U1.1  1"], ["U1.1 U2.1 0"], ["U1.1 U2.1 0"]]);
  // In the pour that had joined them, a converter's current may have flown.
  const widthBeside = (...walls: string[]) =>
    routeStep(
      board(EDGE, TWO[0]!, ...beside, plane, ...below, ...walls),
      step(["A"], { cutOff: ["U1.1"] }),
      rules,
    ).routed.map(({ width }) => width);
  expect([widthBeside(), widthBeside(wall(1, -9, -0.45), wall(1, 0.45, 9))]).toEqual([[0.4], [undefined]]);
});

test("a track runs into its pad without tiny pieces, and is built as it was searched", () => {
  const file = board(EDGE, TWO[0]!, part("U2", 10, 4.07, ["A", 0, 0]));
  const [route] = routeStep(file, step(["A"]), rules).routed;
  const built = buildTrack(file, { ...route!, width: 0.2, via: { size: 0.6, drill: 0.3 } });
  const points = route!.path.flatMap((leg) => ("via" in leg ? [] : leg.points));
  const lengths = points.slice(1).map(([x, y], i) => Math.hypot(x - points[i]![0], y - points[i]![1]));
  expect(Math.min(...lengths)).toBeGreaterThan(0.05);
  expect([points[0], ...built.segments.map(({ to }) => to)]).toEqual(points);
});

test("a way is pulled tight where that takes no other copper, and only there", () => {
  const jog: Point[] = [
    [0, 0],
    [3, 0],
    [3.1, 0.1],
    [9, 0.1],
    [10, 1.1],
  ];
  expect(pulledTight(jog, () => true, 0.2)).toEqual([
    [0, 0],
    [8.9, 0],
    [10, 1.1],
  ]);
  expect(pulledTight(jog, () => false, 0.2)).toEqual(jog);
  // Nobody draws a curl that crosses itself, even where the way runs through areas that it had better leave.
  const curl = ["0 9", "0 3", "-2 1", "-2 0", "-3 0", "-3 1", "-2 2", "0 2", "1 1", "1 0"];
  const way = curl.map((at) => at.split(" ").map(Number) as Point);
  const clear = [false, true].map((is) =>
    pulledTight(
      way,
      () => false,
      0.2,
      () => is,
    ),
  );
  expect(clear).toEqual([way, [way[0], [0, 2], ...way.slice(-2)]]);
});

test.each([
  ["", [], 0.6, 3],
  [" in a lane as wide as one", [-0.7, 0.7], 0.6, 3],
  [", but not by those that are too far off to share it", [-0.9, 0.9], 0.9, 4],
])("a way changes layer by as many vias as the current of its net asks for%s", (_, lane, size, vias) => {
  const geometry = new Map([["A", { width: 0.5, via: { size, drill: 0.3 }, vias }]]);
  const sides = lane.flatMap((y) =>
    ["F.Cu", "B.Cu"].map(
      (on) => `(segment (start -9 ${y}) (end 19 ${y}) (width 0.2) (layer "${on}") (net "W") (uuid "${on} ${y}"))`,
    ),
  );
  const file = board(EDGE, ...TWO, wall(5, -10, 10), ...sides);
  const [route] = routeStep(file, step(["A"], { geometry }), rules).routed;
  expect(route!.vias).toBe(6);
  const ways = route!.beside!;
  expect(ways).toHaveLength(4);
  for (const path of ways) {
    const [from, beside] = (path[0] as { points: Point[] }).points;
    expect(path[1]).toEqual({ via: beside });
    expect(route!.path).toContainEqual({ via: from });
    // On the way's own track the via stands without another.
    if (path.length === 2) continue;
    expect(path[2]).toMatchObject({ points: [beside, from] });
  }
});

test("a way changes layer by no more vias than the parts on one side of it ask for", () => {
  const geometry = new Map([["A", { width: 0.5, via: { size: 0.6, drill: 0.3 }, vias: 3 }]]);
  const mostVias = new Map([
    ["U2.1", 0.9],
    ["C1.1", 0],
  ]);
  const viasTo = (ref: string) => {
    const file = board(EDGE, ...TWO, part(ref, 12, 0, ["A", 0, 0]), wall(5, -10, 10));
    return routeStep(file, step(["A"], { geometry, mostVias }), rules).routed.map(({ vias }) => vias);
  };
  expect([viasTo("C1"), viasTo("U3")]).toEqual([expect.arrayContaining([0, 2]), expect.arrayContaining([0, 6])]);
});

test("a way that would keep the via budget, and cut up a plane, is told of and not drawn", () => {
  const file = board(EDGE, ...TWO, wall(2.5, -10, 10), wall(7.5, -10, 10));
  const spec = step(["A"], { viaBudget: 2, dear: new Map([["B.Cu", 25]]) });
  const { routed } = routeStep(file, spec, rules);
  expect(routed).toMatchObject([{ vias: 4, fewer: { vias: 2, layers: ["B.Cu"] } }]);
  expect(routed[0]!.fewer!.inPlane).toBeGreaterThan(7);
});

test("a way goes round what tracks keep from also where that takes it far off", () => {
  const box = { x1: 4.5, y1: -9, x2: 5.5, y2: 6.95 };
  const returns = [{ net: "SW", layer: "F.Cu", polygon: boxCorners(box), box, cost: 50 }];
  const [route] = routeStep(board(EDGE, ...TWO), step(["A"], { returns, layers: ["F.Cu"] }), rules).routed;
  const ys = route!.path.flatMap((leg) => ("via" in leg ? [] : leg.points.map(([, y]) => y)));
  expect(Math.max(...ys)).toBeGreaterThan(6.95);
});

test("a way that hops below a narrow area keeps its two vias apart", () => {
  const box = { x1: 4.95, y1: -10, x2: 5.05, y2: 10 };
  const returns = [{ net: "RF", layer: "F.Cu", polygon: boxCorners(box), box, cost: 200 }];
  const spec = step(["A"], { returns, dear: new Map([["B.Cu", 3]]) });
  const [route] = routeStep(board(EDGE, ...TWO), spec, rules).routed;
  const [from, to] = route!.path.flatMap((leg) => ("via" in leg ? [leg.via] : []));
  expect(distance(from!, to!)).toBeGreaterThan(0.7);
});

test("vias of one net stand apart", () => {
  const pads = part("U1", 0, 0, ["A", 0, 0], ["A", 0.5, 0, "2"], ["A", 1, 0, "3"]);
  const { routed } = routeStep(board(EDGE, pads, filled("A", "In1.Cu", "plane", -9, -9, 29, 9)), step(["A"]), rules);
  const vias = routed.map(({ drop }) => drop!);
  const apart = vias.flatMap((a, i) => vias.slice(i + 1).map((b) => Math.hypot(a[0] - b[0], a[1] - b[1])));
  expect(apart).toHaveLength(3);
  expect(Math.min(...apart)).toBeGreaterThan(0.74);
});

test("a track passes under another net's area, not through it", () => {
  const supply = filled("VIN", "F.Cu", "supply", 3, -9, 7, 9);
  expect(drawn(board(EDGE, ...TWO, supply), step(["A"]), rules).routed).toEqual(["U1.1 U2.1 2"]);
  // a plane closes around it
  const plane = filled("VIN", "F.Cu", "plane", -9, -9, 29, 9);
  expect(drawn(board(EDGE, ...TWO, plane), step(["A"]), rules).routed).toEqual(["U1.1 U2.1 0"]);
});

test.each([
  ["beside its straight way", 3, 7, 13],
  ["farther off", 5, 7, 17],
  ["round a narrow one", 7, 4, 19],
])("a track goes round a supply's area that an earlier one has cut apart: %s", (_, y2, x2, most) => {
  const supply = filled("VIN", "F.Cu", "supply", 3, -9, x2, y2);
  const lengthOf = (spared: string[]) => {
    const { routed } = routeStep(board(EDGE, ...TWO, supply), step(["A"], { layers: ["F.Cu"], spared }), rules);
    return routed[0]!.length;
  };
  expect(lengthOf([])).toBe(10);
  expect(lengthOf(["VIN"])).toBeGreaterThan(12);
  expect(lengthOf(["VIN"])).toBeLessThan(most);
});

test("the pieces of a plane are linked, the smaller one's pad to the larger one's edge", () => {
  const pieces = [filled("A", "F.Cu", "left", -2, -2, 2, 2), filled("A", "F.Cu", "right", 8, -2, 13, 2)];
  const { routed } = routeStep(board(EDGE, ...TWO, ...pieces), step(["A"]), rules);
  expect(routed).toMatchObject([{ from: "U1.1", onto: { to: "zone" }, length: 8.5, vias: 0 }]);
});

test.each([
  [0.2, 0.03],
  [0.3, 0.025],
])("a track of %s mm joins pads of a fine pitch that lie %s mm beside each other", (width, aside) => {
  const pads = ["B", "A", "C"].map((net, i): Pad => [net, 0, i / 2, `${i + 1}`, 1.15, 0.3]);
  const geometry = new Map([["A", { width, via: { size: 0.6, drill: 0.3 } }]]);
  const file = board(EDGE, part("J1", 0, 0, ...pads), part("J2", 6, aside, ...pads));
  expect(drawn(file, step(["A"], { geometry, budget: 100_000 }), rules).routed).toEqual(["J1.2 J2.2 0"]);
});

test.each<[string, [string, string[]][], string[]]>([
  ["as it comes", [], ["L1.1 R1.1", "J1.1 R1.1"]],
  ["not by a tap", [["R1.1", []]], ["J1.1 R1.1", "J1.1 L1.1"]],
  ["a tap from the output", [["R1.1", ["L1.1"]]], ["L1.1 R1.1", "J1.1 L1.1"]],
])("a supply is linked from part to part: %s", (_, taps, links) => {
  const parts = [part("L1", 0, 0, ["A", 0, 0]), part("R1", 6, 0, ["A", 0, 0]), part("J1", 11, 0, ["A", 0, 0])];
  const found = connections(board(EDGE, ...parts), step(["A"], { taps: new Map(taps) }), new Map());
  expect(found.map(({ a, b }) => [a.name, b!.name].sort().join(" ")).sort()).toEqual(links.sort());
});

test("pads get ways of their own from another first, where the call asks for it", () => {
  const parts = Object.entries({ U1: [0, 0], U2: [10, 0], U3: [10, 5], U4: [2, 5] }).map(([ref, [x, y]]) =>
    part(ref, x!, y!, ["A", 0, 0]),
  );
  const ways = (more: Partial<RouteStepSpec>) => drawn(board(EDGE, ...parts), step(["A"], more), rules).routed;
  expect(ways({})).toEqual(["U3.1 U2.1 0", "U1.1 U4.1 0", "U4.1 U3.1 0"]);
  expect(ways({ first: ["U1.1", "U2.1"] })).toEqual(["U1.1 U2.1 0", "U2.1 U3.1 0", "U1.1 U4.1 0"]);
  expect(ways({ first: ["U1.1", "U2.1", "U3.1"] })).toEqual(["U1.1 U2.1 0", "U1.1 U3.1 0", "U1.1 U4.1 0"]);
  // A track that leads on from it comes nearer.
  parts.push(track("A", "0 0", "8 -2"));
  expect(ways({ first: ["U1.1", "U2.1"] })).toContain("U1.1 U2.1 0");
  parts.push(wall(5, -1.8, 7));
  expect(ways({ first: ["U1.1", "U2.1"], viaBudget: 0 })).toContain("U1.1 U2.1 0");
});

test("a tap gets a thin track, from which nothing else is fed", () => {
  const geometry = new Map([["A", { width: 0.8, via: { size: 0.6, drill: 0.3 } }]]);
  const more = { geometry, taps: new Map([["R1.1", []]]), thin: new Map([["R1.1", 0.2]]) };
  const parts = [part("L1", 0, 0, ["A", 0, 0]), part("R1", 12, 0, ["A", 0, 0])];
  const load = part("U1", 12, 5, ["A", 0, 0]);
  const thin = '(segment (start 0 0) (end 12 0) (width 0.2) (layer "F.Cu") (net "A"))';
  const links = (...items: string[]) =>
    routeStep(board(EDGE, ...parts, ...items), step(["A"], more), rules).routed.map(({ from, to, width }) =>
      [...[from, to].sort(), width].join(" ").trim(),
    );
  expect([links(), links(load), links(thin, load)]).toEqual([
    ["L1.1 R1.1 0.2"],
    ["R1.1 U1.1 0.2", "L1.1 U1.1"],
    ["L1.1 U1.1"],
  ]);
  // So it does to an area of the net.
  const area = filled("A", "F.Cu", "area", -2, -2, 2, 2);
  const { routed } = routeStep(board(EDGE, ...parts, area), step(["A"], { ...more, layers: ["F.Cu"] }), rules);
  expect(routed).toMatchObject([{ from: "R1.1", width: 0.2 }]);
});

test("a pin that measures a current is led to its shunt's own pad, also where the supply's area lies nearer", () => {
  const parts = [part("R1", 0, 0, ["A", 0, 0]), part("J1", 8, 2, ["A", 0, 0]), part("U1", 12, 0, ["A", 0, 0])];
  const file = board(EDGE, ...parts, filled("A", "F.Cu", "area", -2, -4, 9, 4));
  const taps = { taps: new Map([["U1.1", ["R1.1"]]]), thin: new Map([["U1.1", 0.15]]), layers: ["F.Cu"] };
  const ends = (more: Partial<RouteStepSpec>) =>
    routeStep(file, step(["A"], { ...taps, ...more }), rules).routed.map(({ from, to, width }) => [from, to, width]);
  expect(ends({ measuring: new Set(["U1.1"]) })).toEqual([["U1.1", "R1.1", 0.15]]);
  expect(ends({})).toEqual([["U1.1", "", 0.15]]);
  // It turns away from the track that carries the current, along which the shortest way runs.
  const wide = '(segment (start 0 0) (end 12 3) (width 1.2) (layer "F.Cu") (net "A"))';
  const length = (more: Partial<RouteStepSpec>) =>
    routeStep(board(EDGE, ...parts, wide), step(["A"], { ...taps, ...more }), rules).routed.map((way) => way.length);
  expect(length({ measuring: new Set(["U1.1"]) })[0]).toBeGreaterThan(length({})[0]! + 0.5);
});

test("a tap hangs on a track of its supply that passes near, rather than on a pad that its way would run along to", () => {
  const geometry = new Map([["A", { width: 0.8, via: { size: 0.6, drill: 0.3 } }]]);
  const more = { geometry, taps: new Map([["R1.1", []]]), thin: new Map([["R1.1", 0.2]]) };
  const parts = [part("L1", 0, 0, ["A", 0, 0]), part("R1", 10, 3, ["A", 0, 0]), part("U1", 22, 0, ["A", 0, 0])];
  const { routed, failed } = routeStep(board(EDGE, ...parts), step(["A"], more), rules);
  expect(failed).toEqual([]);
  expect(routed.map(({ from, onto, width, length }) => [from, onto, width, Math.round(length)])).toEqual([
    ["R1.1", { to: "zone" }, 0.2, 3],
    ["L1.1", undefined, undefined, 22],
  ]);
});

test("a track is thin only where nothing but taps hangs on one side of it, whichever pad it ends on", () => {
  const at = { R1: [12, 0], C1: [14, 3], U1: [16, 0], R2: [12, -3] };
  const parts = Object.entries(at).map(([ref, [x, y]]) => part(ref, x!, y!, ["A", 0, 0]));
  const taps = ["R1.1", "R2.1"];
  const spec = step(["A"], {
    geometry: new Map([["A", { width: 0.8, via: { size: 0.6, drill: 0.3 }, decoupled: true }]]),
    taps: new Map(taps.map((pad) => [pad, []])),
    thin: new Map(taps.map((pad) => [pad, 0.2])),
  });
  const ways = (items: string[], more: Partial<RouteStepSpec> = {}) =>
    routeStep(board(EDGE, ...parts, ...items), { ...spec, ...more }, rules).routed.map(({ from, to, width = 0.8 }) =>
      [[from, to].sort().join(" "), width].join(" "),
    );
  // The taps lie nearest to the area that feeds all.
  const area = filled("A", "F.Cu", "area", -2, -4, 2, 4);
  expect(ways([area])).toEqual(["R1.1 R2.1 0.2", "C1.1 R1.1 0.2", "C1.1 U1.1 0.8", "C1.1 the A plane 0.8"]);
  const track = (from: string, to: string, width: number) =>
    `(segment (start ${from}) (end ${to}) (width ${width}) (layer "F.Cu") (net "A"))`;
  // A load that somebody joined to a tap since.
  const later = [track("12 0", "0 0", 0.2), track("12 0", "12 -3", 0.2), track("12 0", "16 0", 0.8)];
  const fed = part("J1", 0, 0, ["A", 0, 0]);
  expect(ways([fed, area, ...later])).toEqual(["C1.1 U1.1 0.8", "R1.1 the A plane 0.8"]);
  expect(ways([], { first: ["R1.1", "C1.1", "U1.1"] })).toEqual(["C1.1 R1.1 0.8", "R1.1 U1.1 0.8", "R1.1 R2.1 0.2"]);
});

test("a supply's parts that only a tap's thin tracks join are joined by a wide one", () => {
  const geometry = new Map([["A", { width: 0.8, via: { size: 0.6, drill: 0.3 } }]]);
  const spec = step(["A"], {
    layers: ["F.Cu"],
    geometry,
    taps: new Map([["R1.1", []]]),
    thin: new Map([["R1.1", 0.2]]),
  });
  const track = (x1: number, y1: number, x2: number, y2: number, width: number, net = "A") =>
    `(segment (start ${x1} ${y1}) (end ${x2} ${y2}) (width ${width}) (layer "F.Cu") (net "${net}"))`;
  const pads = Object.entries({ L1: [0, 0], C1: [0, 4], R1: [8, 2], U1: [16, 0], C2: [16, 4], C3: [16, 7] });
  const wide = [track(0, 0, 0, 4, 0.8), track(16, 0, 16, 4, 0.8)];
  const thin = [track(0, 0, 8, 2, 0.2), track(8, 2, 16, 0, 0.2)];
  const parts = pads.map(([ref, [x, y]]) => part(ref, x!, y!, ["A", 0, 0]));
  const linksIn = (spec: RouteStepSpec, ...items: string[]) => {
    const { routed, failed } = routeStep(board(EDGE, ...parts, ...wide, ...thin, ...items), spec, rules);
    return [routed.map(({ from, to, width = 0.8 }) => [from, to, width].join(" ")), failed.map(({ why }) => why)];
  };
  const links = (...items: string[]) => linksIn(spec, ...items);
  expect(links()).toEqual([["C3.1 C2.1 0.8", "U1.1 L1.1 0.8"], []]);
  // Drawn by hand, they may be a little wider.
  const wider = thin.map((item) => item.replace("(width 0.2)", "(width 0.3)"));
  const heavy = { ...spec, geometry: new Map([["A", { width: 1.2, via: { size: 0.6, drill: 0.3 } }]]) };
  const byHand = routeStep(board(EDGE, ...parts, ...wide, ...wider), heavy, rules).routed;
  expect(byHand.map(({ from, to }) => [from, to].join(" "))).toContain("U1.1 L1.1");
  const box = { x1: 6, y1: -50, x2: 10, y2: 50 };
  const below = { net: "RF", layer: "F.Cu", polygon: boxCorners(box), box, cost: 50, isClosed: true };
  expect(linksIn({ ...spec, returns: [below] })).toEqual([
    ["C3.1 C2.1 0.8"],
    [
      "its way would cut a plane that has to stay whole there, as below a line with an impedance target; only a track as narrow as a signal’s, or the rim of one, joins them",
    ],
  ]);
  expect(links(wall(4, 0.6, 10), wall(4, -10, 0.4))[1]).toEqual([
    "no path in a 16 mm corridor; only a track as narrow as a signal’s, or the rim of one, joins them",
  ]);
});

test("a branch of a heavy net is as thin as what can flow there allows, but only where its class finds no way", () => {
  const parts = Object.entries({ J1: [0, -5], J2: [20, -5], U1: [0, 7], C1: [3, 7] }).map(([ref, [x, y]]) =>
    part(ref, x!, y!, ["A", 0, 0]),
  );
  const amps = new Map(Object.entries({ "J1.1": 10, "J2.1": 4.9, "U1.1": 0.6, "C1.1": 0 }));
  const branches = { amps, widths: [0.5, 1, 5].map((each) => ({ amps: each, width: 0.7 * each })) };
  const size = { width: 4, via: { size: 0.6, drill: 0.3 }, branches };
  const spec = step(["A"], { layers: ["F.Cu"], geometry: new Map([["A", size]]) });
  const level = (from: number, to: number) =>
    `(segment (start ${from} 3) (end ${to} 3) (width 0.3) (layer "F.Cu") (net "WALL"))`;
  const widths = (...items: string[]) => {
    const { routed, failed } = routeStep(board(EDGE, ...parts, ...items), spec, rules);
    const ends = ({ from, to }: { from: string; to: string }) => [from, to].sort().join(" ");
    const ways = routed.map((route) => `${ends(route)} ${route.width ?? 4}`);
    return [...ways.sort(), ...failed.map((each) => `${ends(each)} none of ${each.width}`)];
  };
  expect(widths()).toEqual(["C1.1 U1.1 4", "J1.1 J2.1 4", "J1.1 U1.1 4"]);
  expect(widths(level(-10, -1), level(1, 30))).toEqual(["C1.1 U1.1 4", "J1.1 J2.1 4", "J1.1 U1.1 0.7"]);
  expect(widths(level(-10, 30))).toEqual(["C1.1 U1.1 4", "J1.1 J2.1 4", "J1.1 U1.1 none of 0.7"]);
  // Nor does it lead on from a branch that ends beside it.
  const thin = [part("U2", 17, -5, ["A", 0, 0]), track("A", "0 -5", "17 -5", { width: 1 })];
  amps.set("U2.1", 0.6);
  expect(widths(...thin)).toContain("J1.1 J2.1 4");
  // The heavy way itself finds none rather than a thin one.
  expect(widths(wall(10, -10, -6), wall(10, -4, 10))).toContain("J1.1 J2.1 none of 3.5");
});

test("a pad through which a supply surely flows gets a track of its own where others only pass it or are thin", () => {
  const geometry = new Map([["A", { width: 0.8, via: { size: 0.6, drill: 0.3 } }]]);
  const taps = { taps: new Map([["R1.1", []]]), thin: new Map([["R1.1", 0.2]]) };
  const spec = step(["A"], { layers: ["F.Cu"], geometry, ...taps, padVias: new Map([["L1.1", 0.7]]) });
  const parts = Object.entries({ L1: [0, 0], C1: [-6, 4], C2: [6, 4], R1: [0, -4] }).map(([ref, [x, y]]) =>
    part(ref, x!, y!, ["A", 0, 0]),
  );
  const line = (width: number, ...points: [number, number][]) =>
    points
      .slice(1)
      .map(([x, y], i) => {
        const from = points[i]!.join(" ");
        return `(segment (start ${from}) (end ${x} ${y}) (width ${width}) (layer "F.Cu") (net "A"))`;
      })
      .join("");
  const ways = (...tracks: string[]) =>
    routeStep(board(EDGE, ...parts, ...tracks), spec, rules).routed.map(({ from, to }) => [from, to].sort().join(" "));
  const past = (y: number) => line(0.8, [-6, 4], [-6, y], [6, y], [6, 4]);
  const tap = line(0.2, [0, -4], [3, -4], [3, 0.5]);
  expect(ways(past(0.5), tap)).toEqual([expect.stringContaining("L1.1")]);
  expect(ways(past(0.35), tap)).toEqual([]);
  expect(ways(past(2), tap, line(0.2, [0, -4], [0, 0]), line(0.2, [3, 0], [3, 2]))).toEqual([
    expect.stringContaining("L1.1"),
  ]);
});

test("a tap's thin track necks where its chip's pins leave it no room", () => {
  const pins = ["X", "A", "Y"].map((net, i): Pad => [net, 0, 0.4 * i - 0.4, `${i + 1}`, 1, 0.2]);
  const file = board(EDGE, part("R1", -5, 0, ["A", 0, 0, "1", 1]), part("U1", 5, 0, ...pins));
  const geometry = new Map([["A", { width: 0.8, via: { size: 0.6, drill: 0.3 } }]]);
  const spec = step(["A"], { geometry, taps: new Map([["R1.1", []]]), thin: new Map([["R1.1", 0.25]]), neck: 0.1 });
  expect(routeStep(file, spec, { ...rules, clearance: () => 0.2 })).toMatchObject({
    failed: [],
    routed: [{ width: 0.25 }],
  });
});

test("a pad's way to its plane is known, and whether a route runs into it", () => {
  const way = [
    '(segment (start 0 0) (end 1 0) (width 0.2) (layer "F.Cu") (net "G") (uuid "a"))',
    '(via (at 1 0) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "G") (uuid "b"))',
  ];
  const plane = filled("G", "B.Cu", "plane", -9, -9, 29, 9);
  const found = (...items: string[]) => dropsOn(board(EDGE, part("C1", 0, 0, ["G", 0, 0]), ...items), ["A"]);
  const second = way.map((item) => item.replaceAll("1 0)", "0 1)").replace(/uuid "/, 'uuid "2'));
  const [drop] = found(plane, ...way);
  expect(drop!.map(({ uuid }) => uuid)).toEqual(["a", "b"]);
  expect([found(...way), found(plane, ...way, ...second)]).toEqual([[], []]);
  const past = (x: number): RoutedConnection => {
    const points: Point[] = [[x, -5], [x, 5]]; // biome-ignore format: a line's ends
    return { net: "A", from: "", to: "", path: [{ layer: "F.Cu", points }], length: 10, vias: 0 };
  };
  expect([1.5, 3].map((x) => dropsIn([past(x)], [drop!], step(["A"]), rules).length)).toEqual([1, 0]);
});

test("a pad whose way to its plane gave way to a route on another layer is cut off by that", () => {
  const ways = [0, 10].map((x) => [
    `(segment (start ${x} 0) (end ${x + 1} 0) (width 0.2) (layer "F.Cu") (net "G"))`,
    `(via (at ${x + 1} 0) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "G"))`,
  ]);
  const pads = [0, 10].map((x, i) => part(`C${i + 1}`, x, 0, ["G", 0, 0]));
  const [before, after] = [ways, ways.slice(1)].map((ways) =>
    board(EDGE, ...pads, filled("G", "In1.Cu", "plane", -9, -9, 29, 9), ...ways.flat()),
  );
  const route = (x: number): RoutedConnection => {
    const points: Point[] = [[x, -5], [x, 5]]; // biome-ignore format: a line's ends
    return { net: "A", from: "", to: "", path: [{ layer: "B.Cu", points }], length: 10, vias: 0 };
  };
  const [far, near] = [route(5), route(1)];
  const [cut, ...others] = cutsBy(before!, after!, [far, near], []);
  expect([cut?.pads, cut?.routes[0], others]).toEqual([["C1.1"], near, []]);
});

test("a via on a small piece of a plane leads its pad there no more than the piece itself does", () => {
  const back = (x: number): RoutedConnection => {
    const points: Point[] = [[x, 0], [x + 1, 0]]; // biome-ignore format: a line's ends
    const path = [{ layer: "F.Cu", points }];
    return { net: "G", from: `C${x}.1`, to: "", path, length: 1, vias: 1, drop: [x + 1, 0] };
  };
  const ways = [0, 8].map(back);
  const pads = [0, 8].flatMap((x) => [part(`C${x}`, x, 0, ["G", 0, 0]), via("G", `${x + 1} 0`)]);
  const piece = filled("G", "B.Cu", "piece", 0.5, -0.5, 2, 0.5);
  const exposed = [part("U1", 12, -5, ["G", 0, 0]), via("G", "12 -5")];
  const file = board(EDGE, ...pads, ...exposed, filled("G", "B.Cu", "plane", 5, -9, 29, 9), piece);
  const { drop: _, ...inwards } = { ...ways[0]!, to: "U1.1", vias: 0 };
  expect(toSmallPieces(file, [...ways, inwards])).toEqual([ways[0]]);
});

test("what other copper of its net leads to already is left out of a way", () => {
  const pads = [0, 10, 20].map((x, i) => part(`U${i + 1}`, x, 0, ["A", 0, 0]));
  const end = (i: number) => ({ name: `U${i + 1}.1`, at: [10 * i, 0] as Point, layers: ["F.Cu"] });
  const connection = { net: "A", a: end(0), b: end(2), length: 20 };
  const round = (...points: Point[]): RoutedConnection => {
    return { net: "A", from: "U1.1", to: "U3.1", length: 26, vias: 0, path: [{ layer: "F.Cu", points }], connection };
  };
  const past = round([0, 0], [0, 3], [15, 3], [15, -2], [18, -2], [20, 0]);
  const left = (way: RoutedConnection, ...items: string[]) =>
    withoutLoops(board(EDGE, ...pads, ...items), new Set(), [way], step(["A"]))[0]!.map(({ from, to, path }) => [
      ...[from, to],
      ...path.map((leg) => "points" in leg && leg.points),
    ]);
  const whole = [["U1.1", "U3.1", past.path[0] && "points" in past.path[0] && past.path[0].points]];
  const joined = track("A", "0 0", "16 0");
  const behind = [[15, 0], [15, -2], [18, -2], [20, 0]]; // biome-ignore format: a line's ends
  expect(left(past, joined)).toEqual([["the track at 15, 0", "U3.1", behind]]);
  // One that is thinner, or leads elsewhere, carries no current there.
  expect(left(past, track("A", "0 0", "16 0", { width: 0.1 }))).toEqual(whole);
  expect(left(past, track("A", "10 0", "16 0"))).toEqual(whole);
  expect(left(past, track("A", "0 0", "20 0"))).toEqual([]);
  // It runs along one, beside the middle of that.
  const along = round([0, 0], [0, 2.9], [12, 2.9], [12, -2], [18, -2], [20, 0]);
  const bow = [track("A", "0 0", "-3 0"), track("A", "-3 0", "-3 3"), track("A", "-3 3", "15 3", { width: 0.5 })];
  expect(left(along, ...bow)).toEqual([["the track at 12, 3", "U3.1", [[12, 3], [12, 2.9], [12, -2], [18, -2], [20, 0]]]]); // biome-ignore format: a line's ends
  // It runs over the pad between its ends, beside the middle of that.
  const over = round([0, 0], [0, 0.2], [20, 0.2], [20, 0]);
  expect(left(over, track("A", "10 0", "20 0"))).toEqual([["U1.1", "U2.1", [[0, 0], [0, 0.2], [10, 0.2]]]]); // biome-ignore format: a line's ends
  expect(left(over, track("A", "0 0", "0 -5"), track("A", "0 -5", "20 -5"), track("A", "20 -5", "20 0"))).toEqual([
    ["U1.1", "U2.1", [[0, 0], [0, 0.2], [10, 0.2]]], // biome-ignore format: a line's ends
  ]);
  // From a via beside its way it leads on at a right angle.
  const led = [via("A", "5 0.4"), track("A", "0 0", "0 9"), track("A", "0 9", "5 9"), track("A", "5 9", "5 0.4")];
  expect(left(over, ...led)).toEqual([["the via at 5, 0.4", "U3.1", [[5, 0.4], [5, 0.2], [20, 0.2], [20, 0]]]]); // biome-ignore format: a line's ends
});

test("the two sides of a socket that clamps the board's edge are joined by a via, though they have one number and place", () => {
  const sides = ["F.Cu", "B.Cu"].map(
    (layer) => `(pad "2" smd rect (at 0 0) (size 5 1.5) (layers "${layer}") (net "GND"))`,
  );
  const file = board(EDGE, `(footprint "L:SMA" (at 0 0) (property "Reference" "J5") ${sides.join(" ")})`);
  const { routed } = routeStep(file, step(["GND"]), rules);
  expect(routed).toMatchObject([{ from: "J5.2", to: "J5.2", vias: 1 }]);
  // It is drawn where the step looked for it.
  const { path } = routed[0]!;
  const via = { size: 0.6, drill: 0.3 };
  expect(buildTrack(file, { net: "GND", path, from: "J5.2", to: "J5.2", width: 0.2, via }).vias).toHaveLength(1);
});

test("a connection leads to the nearest copper of its net, if that is as wide and free to end on", () => {
  const track = '(segment (start 0 0) (end 15 0) (width 0.2) (layer "F.Cu") (net "A"))';
  const file = board(EDGE, TWO[0]!, track, part("U2", 14, 5, ["A", 0, 0]));
  const drawnWith = (size: object) => {
    const geometry = new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, ...size }]]);
    const [route] = routeStep(file, step(["A"], { geometry }), rules).routed;
    const ends = { from: route!.onto?.from ?? route!.from, to: route!.onto?.to ?? route!.to };
    const built = buildTrack(file, { ...route!, ...ends, width: 0.2, via: { size: 0.6, drill: 0.3 } });
    return [ends, built.length];
  };
  expect(drawnWith({})).toEqual([{ from: "zone", to: "U2.1" }, 5]);
  for (const size of [{ width: 0.3 }, { padsOnly: true }])
    expect(drawnWith(size)).toEqual([{ from: "U1.1", to: "U2.1" }, expect.closeTo(16.07, 1)]);
});

test("a net's pads are joined to the track that leads past them, not to each other", () => {
  const track = '(segment (start 0 0) (end 20 0) (width 0.2) (layer "F.Cu") (net "A"))';
  const pads = [part("U2", 10, 6, ["A", 0, 0]), part("U3", 20, 5, ["A", 0, 0])];
  const { routed } = routeStep(board(EDGE, TWO[0]!, track, ...pads), step(["A"]), rules);
  expect(routed.map(({ length }) => length)).toEqual([5, 6]);
});

const RING = [-1, 0, 1].flatMap((x) => [-1, 0, 1].map((y): Pad => ["S", x / 2, y / 2])).filter(([, x, y]) => x || y);
const inGap = (ref: string, x: number) => [
  wall(x, -10, -1),
  part(ref, x, 0, ["S", 0, 0, "1", 0.4, 1.3]),
  wall(x, 1, 10),
];

test.each([
  ["alone", [part("RING", 0, 0, ...RING)], ["RING"]],
  ["with tracks", inGap("C1", 5), ["C1"]],
  ["with another", [...inGap("C1", 3), ...inGap("C2", 7)], ["C1", "C2"]],
])("a part that bars the way %s is named", (_, items, parts) => {
  const { failed } = routeStep(board(EDGE, ...TWO, ...items), step(["A"], { viaBudget: 0 }), rules);
  expect(failed.map(({ without }) => without)).toEqual([parts]);
});

test("a step draws what its part lacks, also where other copper of the net brings that near", () => {
  const track = '(segment (start 0 0) (end 0 20) (width 0.2) (layer "F.Cu") (net "A"))';
  const parts = [part("U1", 0, 0, ["A", 0, 0]), part("U2", 0, 20, ["A", 0, 0]), part("U3", 5, 12, ["A", 0, 0])];
  const tall = '(gr_rect (start -10 -10) (end 30 30) (layer "Edge.Cuts"))';
  const { routed } = routeStep(board(tall, track, ...parts), step(["A"], { refs: ["U2"] }), rules);
  expect(routed.map(({ length }) => length)).toEqual([5]);
});

test("pieces of a net are linked elsewhere than where no way was found", () => {
  const joint = (x: number) => `(segment (start ${x} 0) (end ${x} 8) (width 0.2) (layer "F.Cu") (net "A"))`;
  const pads = [0, 4].flatMap((x, i) => [0, 8].map((y, j) => part(`U${i + 1 + 2 * j}`, x, y, ["A", 0, 0])));
  const file = board(EDGE, ...pads, joint(0), joint(4));
  const spec = step(["A"], {
    blocked: new Map([
      [
        "A",
        [
          [
            [4, 0],
            [0, 0],
          ],
        ],
      ],
    ]),
  });
  const [link] = connections(file, spec, planes(file, ["A"]));
  expect([link!.a.name, link!.b!.name]).toEqual(["U3.1", "U4.1"]);
});

test("a connection goes on from the via that somebody led a pad out to", () => {
  const out = '(segment (start 0 0) (end -2 0) (width 0.2) (layer "F.Cu") (net "A"))';
  const hanging = '(via (at -2 0) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "A"))';
  const used = '(segment (start -2 0) (end -2 4) (width 0.2) (layer "B.Cu") (net "A"))';
  const start = (...more: string[]) => drawn(board(EDGE, ...TWO, out, hanging, ...more), step(["A"]), rules).routed;
  expect([start(), start(used)]).toEqual([["the via at -2, 0 U2.1 1"], ["U1.1 U2.1 0"]]);
  const line = { geometry: new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, padsOnly: true }]]) };
  expect(drawn(board(EDGE, ...TWO, out, hanging), step(["A"], line), rules).routed).toEqual([
    "the via at -2, 0 U2.1 1",
  ]);
  const beside = part("R1", 1, 0, ["A", 0, 0]);
  expect(start(beside)).toEqual(["R1.1 U1.1 0", "the via at -2, 0 U2.1 1"]);
  // So does a line that measures a current, as thin as it is, to the very pad of its shunt.
  const measured = {
    taps: new Map([["U1.1", ["U2.1"]]]),
    thin: new Map([["U1.1", 0.15]]),
    measuring: new Set(["U1.1"]),
  };
  const { routed } = routeStep(board(EDGE, ...TWO, out, hanging), step(["A"], measured), rules);
  expect(routed).toMatchObject([{ from: "the via at -2, 0", to: "U2.1", width: 0.15 }]);
});

test("a pad that others' tracks shut in is led on from its net's own via, also where that leads elsewhere already", () => {
  const track = (net: string, layer: string, ...[a, b]: [number, number][]) =>
    `(segment (start ${a!.join(" ")}) (end ${b!.join(" ")}) (width 0.2) (layer "${layer}") (net "${net}"))`;
  const own = [track("A", "F.Cu", [0, 0], [-2, 0]), track("A", "B.Cu", [-2, 0], [-2, 4])];
  const via = '(via (at -2 0) (size 0.5) (drill 0.3) (layers "F.Cu" "B.Cu") (net "A"))';
  const corners: [number, number][] = [[-2.6, -0.5], [0.8, -0.5], [0.8, 0.5], [-2.6, 0.5]]; // biome-ignore format: a ring
  const ring = corners.map((corner, i) => track("B", "F.Cu", corner, corners[(i + 1) % 4]!));
  const shut = board(EDGE, ...TWO, ...own, via, ...ring);
  expect(drawn(shut, step(["A"]), rules).why).toEqual([]);
  // What is to measure a supply at that very pad would have loads before it elsewhere.
  const tapped = (...at: string[]) => drawn(shut, step(["A"], { taps: new Map([["U2.1", at]]) }), rules).routed.length;
  expect([tapped(), tapped("U1.1")]).toEqual([1, 0]);
});

test("a pad far from its plane is joined to it by a track", () => {
  const area = filled("A", "F.Cu", "supply", 20, -9, 29, 9);
  const { routed } = routeStep(board(EDGE, TWO[0]!, area), step(["A"]), rules);
  expect(routed).toMatchObject([{ from: "U1.1", onto: { to: "zone" }, length: 20.5, vias: 0 }]);
});

test("pads far from their plane are joined to each other and to the nearest that leads there, without a via if one can be", () => {
  const rail = '(segment (start 4 0) (end 25 0) (width 0.2) (layer "F.Cu") (net "A"))';
  const others = [
    part("U2", 4, 0, ["A", 0, 0]),
    part("U3", 0, -3, ["A", 0, 0]),
    filled("A", "F.Cu", "supply", 20, -9, 29, 9),
  ];
  const from = (...more: string[]) => drawn(board(EDGE, TWO[0]!, ...others, rail, ...more), step(["A"]), rules).routed;
  const joined = ["U1.1 U3.1 0", "U2.1 U1.1 0"];
  expect([from(), from(wall(2, -10, 1.9))]).toEqual([joined, joined]);
});

test("a pair whose pads are walled in is refused soon", () => {
  const ends = [pairPart("U1", 0, [0, 0.325], [0, -0.325]), pairPart("U2", 15, [0, 0.325], [0, -0.325])];
  const spec = step(["P", "N"], { layers: ["F.Cu"], pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.15 }] });
  const walls = [wall(14, -1, 1), wall(16, -1, 1)];
  for (const y of [-1, 1])
    walls.push(`(segment (start 14 ${y}) (end 16 ${y}) (width 0.3) (layer "F.Cu") (net "WALL"))`);
  const { failed, states } = routeStep(board(EDGE, ...ends, ...walls), spec, rules);
  expect(failed[0]!.why).toBe("the pair P/N: the way to P/N into U2 is blocked");
  expect(failed[0]!.obstacles[0]).toContain("WALL");
  expect(states).toBeLessThan(500_000);
});

test("a pair that has no room side by side in front of a chip's pins leaves them singly", () => {
  const pins = ["X1", "P", "N", "X2"].map((net, i): Pad => [net, 0.5 * i - 0.75, 0, `${i + 1}`, 0.25, 0.8]);
  const crystal = part("Y1", 15, -2.05, ["GND", 0, 0, "1", 1.4, 1.2]);
  const pairs = [{ nets: ["P", "N"] as [string, string], width: 0.25, gap: 0.15 }];
  const geometry = new Map(["P", "N"].map((net) => [net, { width: 0.25, via: { size: 0.6, drill: 0.3 } }]));
  for (const side of [1, -1]) {
    const other = pairPart("U1", 0, [0, 0.4 * side], [0, -0.4 * side]);
    const file = board(EDGE, other, part("U2", 15, 0, ...pins, ["GND", 0, 2, "5", 3, 2.8]), crystal);
    const { routed, failed } = routeStep(file, step(["P", "N"], { geometry, pairs }), rules);
    expect([failed, routed]).toMatchObject([[], [{ net: "P", apart: "first", vias: 0 }, { net: "N" }]]);
    expect(routed[0]!.single).toBeLessThan(routed[0]!.length / 2);
  }
});

test("a pair that leaves its pads singly runs at multiples of 45° where they face each other a little aside", () => {
  const pins = ["X1", "P", "N", "X2"].map((net, i): Pad => [net, 0, 0.4 * i - 0.6, `${i + 1}`, 0.8, 0.2]);
  const file = board(EDGE, pairPart("U1", 0, [0, -0.4], [0, 0.4]), part("U2", 7.91, 0.14, ...pins));
  const pairs = [{ nets: ["P", "N"] as [string, string], width: 0.3, gap: 0.25 }];
  const { routed } = routeStep(file, step(["P", "N"], { pairs, neck: 0.15 }), rules);
  expect(routed).toMatchObject([{ apart: "first" }, { apart: "second" }]);
  for (const route of routed) buildTrack(file, { ...route, width: 0.3, via: { size: 0.6, drill: 0.3 } });
});

test("a pair whose way another closes takes the best that is left, not one that winds round its ends", () => {
  const row = ["P", "N", "Q", "R"].map((net, i): Pad => [net, 0, 1.5 * i, `${i + 1}`, 0.6]);
  const file = board(
    '(gr_rect (start -2 -2) (end 12 7) (layer "Edge.Cuts"))',
    part("J1", 0, 0, ...row),
    part("U1", 6.5, 3.3, ["P", 0, 0.5, "1", 0.6], ["N", 0, -0.5, "2", 0.6]),
    part("U2", 5.8, -0.5, ["Q", 0, -0.5, "1", 0.6], ["R", 0, 0.5, "2", 0.6]),
  );
  const pairs = [["P", "N"] as const, ["Q", "R"] as const].map((nets) => ({ nets, width: 0.25, gap: 0.2 }));
  const spec = step(["P", "N", "Q", "R"], { layers: ["F.Cu"], pairs });
  const { routed } = routeStep(file, spec, { clearance: () => 0.2, edge: 0.3 });
  const [p, n] = ["P", "N"].map((net) => routed.find((route) => route.net === net)!.length);
  expect([p! < 16, Math.abs(p! - n!) < 2]).toEqual([true, true]);
});

test("a pair that a shorter one would close in is drawn before it", () => {
  const across = (y: number, from: number, to: number) =>
    `(segment (start ${from} ${y}) (end ${to} ${y}) (width 0.3) (layer "F.Cu") (net "WALL"))`;
  const file = board(
    EDGE,
    ...[pairPart("U1", 0, [0, -0.4], [0, 0.4]), pairPart("U2", 14, [0, -0.4], [0, 0.4])],
    ...[-2.5, 2.5].flatMap((y, i) => [
      part(`U${i + 3}`, 9, y, ["Q", -0.4, 0, "1", 0.4], ["R", 0.4, 0, "2", 0.4]),
      across(y, -3, 8),
    ]),
    wall(-3, -2.5, 2.5),
  );
  const pairs = [["P", "N"] as const, ["Q", "R"] as const].map((nets) => ({ nets, width: 0.2, gap: 0.2 }));
  const { routed, failed } = routeStep(file, step(["P", "N", "Q", "R"], { layers: ["F.Cu"], pairs }), rules);
  expect([routed.map(({ net }) => net), failed]).toEqual([["P", "N", "Q", "R"], []]);
});

test("a pair that joins three parts leaves both its links a way", () => {
  const parts = [
    part(
      "D1",
      0,
      0,
      ["P", -0.95, 0.94, "1", 0.6, 1.48],
      ["N", 0.95, 0.94, "2", 0.6, 1.48],
      ["X", 0, -0.94, "3", 0.6, 1.48],
    ),
    part("J1", -2, 8, ["P", 0, 0, "1", 2.5], ["N", 5, 0, "2", 2.5]),
    part("U1", 6.2, -2, ...["N", "P", "X"].map((net, i): Pad => [net, 0, 1.27 * i - 1.27, `${i + 6}`, 1.95, 0.6])),
  ];
  const spec = step(["P", "N"], { layers: ["F.Cu"], pairs: [{ nets: ["P", "N"], width: 0.25, gap: 0.2 }] });
  const past = (...walls: string[]) =>
    routeStep(board(EDGE, ...parts, ...walls), spec, { ...rules, clearance: () => 0.2 });
  const { routed, failed } = past();
  const links = routed.map(({ from, to, across }) => [from, to, ...(across ?? [])].join(" "));
  expect([links, failed]).toEqual([["D1.1 J1.1", "D1.2 J1.2", "D1.1 U1.7 D1.1 J1.1", "D1.2 U1.6"], []]);
  const narrow = past(wall(-3.7, -10, 10), wall(7.6, -10, 10));
  const why = expect.stringContaining("the pair’s own tracks to another part are in its way: turn J1 or U1, or swap");
  expect(narrow.failed).toEqual(["P", "N"].map((net) => expect.objectContaining({ net, why })));
  expect(narrow.failed[0]).not.toHaveProperty("closedBy");
  const doubled = ["J1.A6", "J1.B6"].map((pad) => ["D1.1", pad] as const);
  expect(uncrossing(doubled)).toMatch(/^turn D1 or J1, or swap/);
  expect(uncrossing([...doubled, ["U1.7", "D1.1"]])).toMatch(/^turn J1 or U1, or swap/);
});

test("a branch of a pair makes room for its line, and runs as two single tracks for that", () => {
  const row = (y: number, ...nets: string[]) => nets.map((net, i): Pad => [net, 1.27 * i, y, `${net}${y}`, 0.6, 1.95]);
  const file = board(
    EDGE,
    part("J1", -3.1, 7.6, ["N", 0, 0, "1", 2.6], ["P", 5.08, 0, "2", 2.6]),
    part("D1", 0, 0, ["N", -0.95, 0, "1", 0.6, 1.5], ["P", 0.95, 0, "2", 0.6, 1.5], ["GND", 0, -1.9, "3", 0.6, 1.5]),
    part("R1", 0.1, -5.6, ["P", 0, -0.95, "1", 1.4, 1], ["N", 0, 0.95, "2", 1.4, 1]),
    part("U1", 2.85, -1.45, ...row(0, "X", "N", "P", "Y"), ...row(-4.95, "A", "B", "C", "D")),
  );
  const pairs = [{ nets: ["P", "N"] as const, width: 0.2, gap: 0.2 }];
  const { routed, failed } = routeStep(file, step(["P", "N"], { pairs }), { ...rules, clearance: () => 0.2 });
  expect([routed.length, failed]).toEqual([6, []]);
});

/** A USB-C socket and a protector beside it, their pair drawn on one layer. */
function usb(x: number, y: number, ...items: string[]) {
  const nets = ["GND", "VBUS", "S1", "CC1", "N", "P", "N", "P", "S2", "CC2", "VBUS", "GND"];
  const places = [-3.2, -2.4, -1.75, -1.25, -0.75, -0.25, 0.25, 0.75, 1.25, 1.75, 2.4, 3.2];
  const width = (x: number) => (Math.abs(x) > 2 ? 0.6 : 0.3);
  const socket = nets.map((net, i): Pad => [net, places[i]!, 0, `${i + 1}`, width(places[i]!), 1.15]);
  const row = (y: number, ...nets: string[]) =>
    nets.map((net, i): Pad => [net, 0.95 * i - 0.95, y, `${net}${Math.sign(y)}`, 0.6, 1.32]);
  const protector = part("U1", x, y, ...row(1.14, "N", "VBUS", "P"), ...row(-1.14, "N", "GND", "P"));
  const others = [part("R1", 8, 0, ["CC1", 0, 0]), part("R2", 9, 0, ["CC2", 0, 0])];
  const size = { width: 0.2, via: { size: 0.6, drill: 0.3 }, padsOnly: true };
  const geometry = new Map(["P", "N"].map((net) => [net, size]));
  const pairs = [{ nets: ["P", "N"] as const, width: 0.25, gap: 0.2 }];
  const spec = step(["P", "N"], { layers: ["F.Cu"], geometry, pairs });
  return routeStep(board(EDGE, part("J1", 0, 0, ...socket), protector, ...others, ...items), spec, {
    ...rules,
    clearance: () => 0.2,
  });
}

test.each([-2.8, -0.3, 1.2, 2.7])("a USB-C socket's doubled pads and a protector at %s mm are joined shortly", (x) => {
  const { routed, failed } = usb(x, -3.9);
  const far = routed.filter(({ length }) => length > 8).map(({ from, to, length }) => [from, to, length]);
  expect([failed, routed.length, far]).toEqual([[], 6, []]);
});

test("a short pair goes round rather than close a pin, and names that", () => {
  const behind = '(segment (start -4 1) (end -1.5 1) (width 0.3) (layer "F.Cu") (net "WALL"))';
  const { routed } = usb(-2.8, -3.46, behind);
  expect(routed.flatMap(({ closes }) => closes ?? [])).toContain("J1.2 (VBUS)");
});

test("a pair runs singly where that is much shorter than side by side", () => {
  const driver = ["GND", "P", "N", "VCC"].map((net, i): Pad => [net, 0, 1.27 * i - 1.9, `${i + 5}`, 1.95, 0.6]);
  const file = board(
    EDGE,
    part("D1", 0, 0, ["P", 0, -0.95, "1", 1.48, 0.6], ["N", 0, 0.95, "2", 1.48, 0.6], ["GND", 2.4, 0, "3", 1.48, 0.6]),
    ...[part("J1", -7, -0.5, ["P", 0, -2.5, "1", 2.6], ["N", 0, 2.5, "2", 2.6]), part("U1", 0.4, 4.7, ...driver)],
  );
  const spec = step(["P", "N"], { layers: ["F.Cu"], pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.2 }] });
  const { routed, failed } = routeStep(file, spec, { ...rules, clearance: () => 0.2 });
  expect([failed, routed.filter(({ length }) => length > 9)]).toEqual([[], []]);
});

test("a pair that finds no way side by side runs singly only where it has no impedance to keep", () => {
  const file = board(
    EDGE,
    ...[pairPart("U1", 0, [0, -0.8], [0, 0.8]), pairPart("U2", 15, [0, -0.8], [0, 0.8])],
    ...[wall(7, -10, -1.3), wall(7, -0.35, 0.35), wall(7, 1.3, 10)],
  );
  const drawn = [true, false].map((mayPart) => {
    const pairs = [{ nets: ["P", "N"] as const, width: 0.2, gap: 0.2, mayPart }];
    return routeStep(file, step(["P", "N"], { layers: ["F.Cu"], pairs }), rules).routed.flatMap(
      ({ parted }) => parted ?? [],
    );
  });
  expect(drawn).toEqual([[{ other: "N", length: 15, coupled: null }], []]);
});

test("a pad's via to its plane stands where it leaves the lines beside it their short ways, also one that stood before", () => {
  const rows: Pad[] = [0, 2.275].flatMap((y, i) => [
    ["P", -0.95, y, `${6 * i + 1}`, 0.6, 1.325],
    [i === 0 ? "GND" : "V", 0, y, `${6 * i + 2}`, 0.6, 1.325],
    ["N", 0.95, y, `${6 * i + 3}`, 0.6, 1.325],
  ]);
  const plane = filled("GND", "In1.Cu", "plane", -9, -9, 29, 9);
  const ends = [-1.2, 3.5].map(
    (y) => `(segment (start -1.55 ${y}) (end 1.55 ${y}) (width 0.3) (layer "F.Cu") (net "WALL"))`,
  );
  const items = [EDGE, part("U1", 0, 0, ...rows), plane, wall(1.55, -3, 5), wall(-1.55, -3, 5)];
  const beside = [
    '(segment (start 0 0) (end 0.5 1.1) (width 0.2) (layer "F.Cu") (net "GND") (uuid "way"))',
    '(via (at 0.5 1.1) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "GND") (uuid "via"))',
  ];
  const own = { ...rules, clearance: () => 0.2 };
  const lines = (more: string[], nets: string[], drops?: string[][]) => {
    const geometry = new Map(nets.map((net) => [net, { width: 0.4, via: { size: 0.6, drill: 0.3 } }]));
    return drawn(board(...items, ...more), step(nets, { geometry, ...(drops && { drops }) }), own).routed;
  };
  const straight = ["U1.1 U1.7 0", "U1.3 U1.9 0"];
  expect(lines(ends, ["GND", "N", "P"]).sort()).toEqual([...straight, "U1.2  1"].sort());
  expect(lines(beside, ["N", "P"])).not.toEqual(expect.arrayContaining(straight));
  expect(lines(beside, ["N", "P"], [["way", "via"]])).toEqual(expect.arrayContaining(straight));
});

test("an edge connector's ground pads on the front leave its lines on the back their short ways, and share vias for that", () => {
  const rows = [0, 1, 2, 3].map((i) => 2.77 * i - 4);
  const padsOf = (net: (i: number) => string, y: (row: number) => number, width: number, height: number) =>
    rows.map((row, i): Pad => [net(i), 0, y(row), `${i + 1}`, width, height]);
  const line = (i: number) => `L${i}`;
  const parts = [
    part("J1", 0, 0, ...padsOf(line, (y) => y, 3.5, 1.85)).replaceAll('"F.Cu") (net', '"B.Cu") (net'),
    part(
      "J2",
      0,
      0,
      ...padsOf(
        () => "GND",
        (y) => y + 1.385,
        3.5,
        1.85,
      ),
    ),
    part("P1", 14, 0, ...padsOf(line, (y) => 0.9 * y, 1.7, 1.7))
      .replaceAll("smd rect", "thru_hole rect")
      .replaceAll('(layers "F.Cu")', '(drill 1) (layers "*.Cu")'),
  ];
  const edge = '(gr_rect (start -2.1 -5.5) (end 30 7.2) (layer "Edge.Cuts"))';
  const nets = [...rows.keys()].map(line);
  const geometry = new Map([...nets, "GND"].map((net) => [net, { width: 0.635, via: { size: 1.65, drill: 0.8 } }]));
  const file = board(edge, ...parts, filled("GND", "B.Cu", "plane", -2, -9, 29, 9));
  const { routed } = routeStep(file, step([...nets, "GND"], { geometry }), { ...rules, clearance: () => 0.254 });
  const [ways, grounds] = [true, false].map((isLine) => routed.filter(({ net }) => nets.includes(net) === isLine));
  expect(ways!.map(({ vias }) => vias)).toEqual([0, 0, 0, 0]);
  expect(grounds!.map(({ from, to }) => `${from} ${to}`)).toEqual(["J2.1 ", "J2.2 J2.1", "J2.3 ", "J2.4 "]);
});

test("a protector's two pins between a pair both get out: one between its rows, the other behind, where the pair closes up later", () => {
  const rows: Pad[] = [0, 2.275].flatMap((y, i) => [
    ["P", -0.95, y, `${6 * i + 1}`, 0.6, 1.325],
    [i === 0 ? "GND" : "V", 0, y, `${6 * i + 2}`, 0.6, 1.325],
    ["N", 0.95, y, `${6 * i + 3}`, 0.6, 1.325],
  ]);
  const own = { ...rules, clearance: () => 0.2 };
  const chip = part("U2", 0, -8, ["P", -0.25, 0, "1", 0.25, 0.8], ["N", 0.25, 0, "2", 0.25, 0.8]);
  const pairs = [{ nets: ["P", "N"] as const, width: 0.2, gap: 0.2 }];
  const paired = routeStep(board(EDGE, part("U1", 0, 0, ...rows), chip), step(["P", "N"], { pairs }), own).routed;
  const behind = { kind: "via" as const, net: "GND", at: [0, -1.07] as Point, size: 0.6, drill: 0.3 };
  const tracks = paired.flatMap(({ net, path }) =>
    path.flatMap((leg) =>
      "via" in leg ? [] : leg.points.slice(1).map((to, i) => track(net, leg.points[i]!.join(" "), to.join(" "))),
    ),
  );
  const drawn = [EDGE, part("U1", 0, 0, ...rows), chip, ...tracks];
  expect(tracks.length).toBeGreaterThan(2);
  expect(clearanceHits(obstacles(board(...drawn)), [behind], own)).toEqual([]);

  const closing = '(segment (start -1.55 3.5) (end 1.55 3.5) (width 0.3) (layer "F.Cu") (net "WALL"))';
  const ground = [
    filled("GND", "In1.Cu", "plane", -9, -9, 29, 9),
    '(segment (start 0 0) (end 0 1.1) (width 0.2) (layer "F.Cu") (net "GND") (uuid "way"))',
    '(via (at 0 1.1) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "GND") (uuid "via"))',
  ];
  const source = part("F1", 8, 2, ["V", 0, 0, "1", 1]);
  const file = board(...drawn, ...ground, source, closing, wall(1.55, -0.7, 3.5), wall(-1.55, -0.7, 3.5));
  const supply = (more: object) => routeStep(file, step(["V"], more), own).routed.length;
  expect([supply({}), supply({ drops: [["way", "via"]] })]).toEqual([0, 1]);
});

test("a crystal's line goes far round the other one only where that can't give way", () => {
  const chip = part("U1", 0, 0, ["OUT", -0.5, 0, "2", 0.3], ["IN", 0, 0, "1", 0.3]);
  const crystal = part("Y1", 7, 0, ["OUT", 0, -1, "2", 1], ["IN", 0, 3, "1", 1]);
  const file = board(EDGE, chip, crystal, wall(1, -2, -0.5), wall(-1, -1, 4));
  const { routed } = routeStep(file, step(["IN", "OUT"], { viaBudget: 0 }), rules);
  expect(routed.map(({ net, length }) => `${net} ${length.toFixed(0)}`)).toEqual(["OUT 10", "IN 8"]);
});

test("a large current that has no room for all its vias goes on one layer, a plane's too", () => {
  const through = (ref: string, x: number) =>
    `(footprint "L:P" (layer "F.Cu") (at ${x} 0) (property "Reference" "${ref}")
      (pad "1" thru_hole circle (at 0 0) (size 1.5 1.5) (drill 1) (layers "*.Cu") (net "A")))`;
  const lane = [-1.2, 1.2].flatMap((y) =>
    ["F.Cu", "B.Cu"].map((on) => `(segment (start 1.5 ${y}) (end 18.5 ${y}) (width 0.3) (layer "${on}") (net "WALL"))`),
  );
  const file = board(EDGE, through("J1", 0), through("J2", 20), wall(3, -10, 10), ...lane);
  const by = (vias: number) => {
    const geometry = new Map([["A", { width: 0.5, via: { size: 0.6, drill: 0.3 }, vias }]]);
    return drawn(file, step(["A"], { geometry, dear: new Map([["B.Cu", 3]]) }), rules).routed;
  };
  expect([by(2), by(9)]).toEqual([["J1.1 J2.1 4"], ["J1.1 J2.1 0"]]);
});

test("a large current goes round on one layer to any pad of its net, where a small one changes layer", () => {
  const items = [
    EDGE,
    ...[part("D1", 0, -4, ["A", 0, 0]), part("J1", 0, 8, ["A", 0, 0]), part("K1", 10, -4, ["A", 0, 0])],
    '(segment (start -10 0) (end 9 0) (width 0.3) (layer "F.Cu") (net "WALL"))',
  ];
  const by = (vias: number, ...others: string[]) => {
    const geometry = new Map([["A", { width: 0.5, via: { size: 0.6, drill: 0.3 }, vias }]]);
    return drawn(board(...items, ...others), step(["A"], { geometry }), rules).routed;
  };
  expect([by(1), by(6)]).toEqual([
    ["D1.1 K1.1 0", "D1.1 J1.1 2"],
    ["D1.1 K1.1 0", "J1.1 K1.1 0"],
  ]);
  // That way round would cut the pour of another supply in two.
  expect(by(6, filled("VBAT", "F.Cu", "pour", 8, 0, 29, 3))).toEqual(["D1.1 K1.1 0", "D1.1 J1.1 12"]);
});

test("a supply pin runs to its capacitor, which drops to the plane for both, if a short track does", () => {
  const items = [EDGE, TWO[0]!, part("C1", 2, 0, ["A", 0, 0]), filled("A", "In1.Cu", "plane", -9, -9, 29, 9)];
  const geometry = new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, decoupled: true }]]);
  expect(drawn(board(...items), step(["A"], { geometry }), rules).routed).toEqual(["C1.1  1", "U1.1 C1.1 0"]);
  const apart = drawn(board(...items, wall(1, -5, 5)), step(["A"], { geometry }), rules);
  expect(apart).toMatchObject({ routed: ["C1.1  1", "U1.1  1"], why: [] });
});

test("a supply pin runs to its capacitor also where the way round by others takes shorter steps", () => {
  const items = [TWO[0]!, part("R1", 1.5, 1.5, ["A", 0, 0]), part("C1", 3, 0, ["A", 0, 0])];
  const spec = step(["A"]);
  const ends = () => drawn(board(EDGE, ...items), spec, rules).routed;
  expect(ends()).not.toContain("C1.1 U1.1 0");
  spec.geometry.get("A")!.decoupled = true;
  expect(ends()).toContain("C1.1 U1.1 0");
});

test("a supply comes to a pin's capacitor before the pin", () => {
  const items = [TWO[0]!, part("C1", 0, 3, ["A", 0, 0]), part("J1", 8, 0, ["A", 0, 0])];
  const spec = step(["A"]);
  const ends = () => drawn(board(EDGE, ...items), spec, rules).routed;
  expect(ends()).toEqual(["C1.1 U1.1 0", "U1.1 J1.1 0"]);
  spec.geometry.get("A")!.decoupled = true;
  expect(ends()).toEqual(["C1.1 U1.1 0", "C1.1 J1.1 0"]);
});

test("a supply pin runs to its capacitor as narrow as need be rather than over vias, and the pin beside it to that pin", () => {
  const pins = part("U1", 0, 0, ["A", 0, 0, "1", 0.4], ["A", 0, -0.6, "2", 0.4]);
  const others = Object.entries({ C1: 2.5, L1: 6, R1: 12 }).map(([ref, x]) => part(ref, x, 0, ["A", 0, 0]));
  const items = [EDGE, pins, ...others];
  const gap = [wall(1.2, -10, -0.4), wall(1.2, 0.4, 10)];
  const ways = (pinWidth?: number) => {
    const size = { width: 0.4, via: { size: 0.6, drill: 0.3 }, decoupled: true, ...(pinWidth && { pinWidth }) };
    const thin = { taps: new Map([["R1.1", []]]), thin: new Map([["R1.1", 0.2]]) };
    const spec = step(["A"], { geometry: new Map([["A", size]]), ...thin });
    const { routed } = routeStep(board(...items, ...gap), spec, rules);
    const drawn = routed.flatMap(({ path, width = 0.4 }) =>
      path.flatMap((leg) =>
        "via" in leg
          ? []
          : leg.points.slice(1).map((to, i) => {
              const ends = `(start ${leg.points[i]!.join(" ")}) (end ${to.join(" ")})`;
              return `(segment ${ends} (width ${width}) (layer "${leg.layer}") (net "A"))`;
            }),
      ),
    );
    // For a current that asks for more, such a track would still be too thin.
    const left = (pinWidth ? [pinWidth, 2 * pinWidth] : []).map((pinWidth) => {
      const geometry = new Map([["A", { ...size, pinWidth }]]);
      return connections(board(...items, ...gap, ...drawn), { ...spec, geometry }, new Map()).length;
    });
    return [...routed.map(({ from, to, width = 0.4, vias }) => [[from, to].sort().join(" "), width, vias]), left];
  };
  const rest = [
    ["C1.1 L1.1", 0.4, 0],
    ["L1.1 R1.1", 0.2, 0],
  ];
  expect(ways()).toEqual([["U1.1 U1.2", 0.4, 0], ["C1.1 U1.1", 0.4, 2], ...rest, []]);
  expect(ways(0.2)).toEqual([["U1.1 U1.2", 0.4, 0], ["C1.1 U1.1", 0.2, 0], ...rest, [0, 1]]);
});

test("a supply pin runs straight to its capacitor also past another line, and an input beside that by a thin track", () => {
  const parts = [part("U1", 0, 0, ["A", 0, 0]), part("C1", 2.5, 0, ["A", 0, 0]), part("U2", 2.5, 2, ["A", 0, 0])];
  const size = { width: 0.4, via: { size: 0.6, drill: 0.3 }, decoupled: true, pinWidth: 0.25 };
  const box = { x1: 0.8, y1: -2.3, x2: 1.7, y2: 2.3 };
  const returns = ["F.Cu", "B.Cu"].map((layer) => ({ net: "RF", layer, polygon: boxCorners(box), box, cost: 20 }));
  const taps = { taps: new Map([["U2.1", []]]), thin: new Map([["U2.1", 0.2]]) };
  const { routed } = routeStep(
    board(EDGE, ...parts),
    step(["A"], { geometry: new Map([["A", size]]), returns, ...taps }),
    rules,
  );
  const told = routed.map(({ from, to, width = 0.4, length }) => [[from, to].sort().join(" "), width, length < 3]);
  expect(told).toEqual([["C1.1 U2.1", 0.2, true], ["C1.1 U1.1", 0.4, true]]); // biome-ignore format: a line for both
});

test("a pad with no room for a via of its own runs to the one beside it that has one", () => {
  const walls = [
    ["-0.7 -0.7", "2.35 -0.7"],
    ["-0.7 0.7", "2.35 0.7"],
    ["-0.7 -0.7", "-0.7 0.7"],
    ["2.35 -0.7", "2.35 0.7"],
  ].map(([from, to]) => `(segment (start ${from}) (end ${to}) (width 0.3) (layer "F.Cu") (net "WALL"))`);
  const items = [TWO[0]!, part("C1", 1, 0, ["A", 0, 0]), filled("A", "In1.Cu", "plane", -9, -9, 29, 9)];
  const result = drawn(board(EDGE, ...walls, ...items), step(["A"]), rules);
  expect(result).toEqual({ routed: ["C1.1  1", "U1.1 C1.1 0"], why: [], ripped: 0 });
});

describe("beside copper of its net, where a via has no room, a pad", () => {
  /** A cell round U1 in which one small via has room. */
  const cell = ["-0.5 -0.55", "1.2 -0.55", "1.2 0.55", "-0.5 0.55"].map((from, i, all) =>
    track("WALL", from, all[(i + 1) % 4]!),
  );
  const small = via("A", "0.65 0").replace("(size 0.6)", "(size 0.5)");
  const noVias = `(zone (net "") (layer "F.Cu") (keepout (vias not_allowed)) (polygon ${corners(-9, -9, 29, 9)}))`;

  test.each([
    ["a via", [...cell, small, filled("A", "B.Cu", "plane", -9, -9, 9, 9)], "the via at 0.65, 0"],
    ["a pour", [noVias, filled("A", "F.Cu", "plane", 0.4, -9, 29, 9)], "the fill at 0.9, 0"],
  ])("ends on %s that leads to its plane", (_, items, end) => {
    expect(drawn(board(EDGE, TWO[0]!, ...items), step(["A"]), rules)).toMatchObject({ routed: [`U1.1 ${end} 0`] });
  });

  test("is led to a via that somebody has set there, but to nothing that was left or lies far off", () => {
    const led = (at: string, isLeft = false) =>
      toStray(board(EDGE, ...TWO, small.replace("0.65 0", at)), step(["A"]), rules, () => isLeft).map(({ to }) => to);
    expect([led("0.65 0"), led("0.65 0", true), led("1.4 0")]).toEqual([["the via at 0.65, 0"], [], []]);
  });
});

const LINE = new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, padsOnly: true }]]);

test.each<[string, Point, Partial<RouteStepSpec>, string[]]>([
  ["stays where it leads on to it", [20, 5], {}, []],
  ["goes as far as it leads off from it", [15, -3], {}, ["10 0>12 2"]],
  ["goes as a whole where it leads past it", [8, 5], {}, ["10 0>12 2", "0 0>10 0"]],
  ["goes as a whole for a line that is drawn from pad to pad", [20, 5], { geometry: LINE }, ["10 0>12 2", "0 0>10 0"]],
])("the end of a track that a part has left %s", (_, [x, y], more, gone) => {
  const items = [TWO[0]!, part("U2", x, y, ["A", 0, 0]), track("A", "0 0", "10 0"), track("A", "10 0", "12 2")];
  const found = (mayGo: boolean) => endsLeadingOff(board(EDGE, ...items), step(["A"], more), () => mayGo);
  expect([found(true).map(({ uuid }) => uuid), found(false)]).toEqual([gone, []]);
});

test("a connection that finds no way names the tracks that close it, not what lies nearest", () => {
  const near = part("U3", 0, 1, ["B", 0, 0], ["C", 0, 1], ["D", 0, 2], ["E", 0, 3], ["F", 0, 4]);
  const { failed } = routeStep(board(EDGE, ...TWO, near, wall(5, -10, 10)), step(["A"], { viaBudget: 0 }), rules);
  expect(failed).toMatchObject([{ obstacles: ["track on F.Cu at 5, -10 (WALL)"] }]);
});

test("a connection that finds no way names the part that keeps another's track in front of it", () => {
  // B leads up through A's track, which could only go round B's upper pad, and past C9.
  const walls = [
    ["-0.6 -4.1", "10.6 -4.1"],
    ["-0.6 6", "10.6 6"],
    ["-0.6 -4.1", "-0.6 6"],
    ["10.6 -4.1", "10.6 6"],
    ["5.2 2.8", "7.3 2.8"],
    ["8.7 2.8", "10.6 2.8"],
  ].map(([from, to]) => `(segment (start ${from}) (end ${to}) (width 0.3) (layer "F.Cu") (net "WALL"))`);
  const pads = [
    part("U3", 5, -3.3, ["B", 0, 0, "1", 1]),
    part("U4", 5, 3.6, ["B", 0, 0, "1", 1]),
    part("C9", 8, 2.8, ["C", 0, 0, "1", 1]),
  ];
  const spec = step(["A", "B"], { layers: ["F.Cu"], first: ["U1.1", "U2.1"] });
  const { failed } = routeStep(board(EDGE, ...TWO, ...walls, ...pads), spec, rules);
  expect(failed).toMatchObject([{ net: "B", closedBy: expect.arrayContaining(["A"]), without: ["C9"] }]);
});

test("the nets are told that take the room of others, that of most first", () => {
  // B closes the only way out from U1, and D that from U6 with it.
  const box = (x: number) => {
    const corners = [`${x + 1} -1`, `${x - 1} -1`, `${x - 1} 1`, `${x + 1} 1`];
    return corners.slice(1).map((to, i) => track("WALL", corners[i]!, to));
  };
  const closed = [...box(0), track("B", "1.4 -1", "1.4 1"), ...box(-5), track("D", "-3.6 -1", "-3.6 1")];
  const pads = [part("U6", -5, 0, ["E", 0, 0]), part("U7", 10, 3, ["E", 0, 0])];
  const file = board(EDGE, ...TWO, ...pads, ...closed, track("C", "5 5", "9 5"));
  const spec = step(["A", "E"], { layers: ["F.Cu"] });
  expect(freedBy(file, spec, rules, ["C", "D", "B"])).toEqual([
    { by: "D", nets: ["E"] },
    { by: "B", nets: ["A"] },
  ]);
  expect(freedBy(file, spec, rules, ["C"])).toEqual([]);
});

test("a net that makes room is led far only after what it makes room for", () => {
  const own = [part("U1", 0, 0, ["A", 0, 0]), part("C1", 1, 0, ["A", 0, 0]), part("J1", 6, 0, ["A", 0, 0])];
  const file = board(EDGE, ...own, part("U3", 0, 5, ["B", 0, 0]), part("U4", 9, 5, ["B", 0, 0]));
  const order = (moved: string[]) => {
    const spec = step(["A", "B"], { moved });
    return connections(file, spec, planes(file, spec.nets)).map(({ length }) => length);
  };
  expect([order([]), order(["A"])]).toEqual([
    [1, 5, 9],
    [1, 9, 5],
  ]);
});

test("a supply hops over several ways that would each have to hop over it", () => {
  const across = ["A", "B", "C"].flatMap((net, i) => [
    part(`U${i + 1}`, -8, 2 * i - 2, [net, 0, 0]),
    part(`J${i + 1}`, 14, 2 * i - 2, [net, 0, 0]),
  ]);
  const supply = [part("C1", 3, -9, ["VCC", 0, 0]), part("C2", 3, 9, ["VCC", 0, 0])];
  const hops = (decoupled: boolean) => {
    const spec = step(["VCC", "A", "B", "C"]);
    spec.geometry.get("VCC")!.decoupled = decoupled;
    return drawn(board(EDGE, ...across, ...supply), spec, rules).routed.toSorted();
  };
  expect([hops(false), hops(true)]).toEqual([
    ["C1.1 C2.1 0", "J1.1 U1.1 2", "J2.1 U2.1 2", "J3.1 U3.1 2"],
    ["C1.1 C2.1 2", "J1.1 U1.1 0", "J2.1 U2.1 0", "J3.1 U3.1 0"],
  ]);
});

test("a way to an end that is walled in is not looked for everywhere", () => {
  const corners = ["9 -1", "11 -1", "11 1", "9 1"];
  const ring = corners.map((from, i) => {
    const to = corners[(i + 1) % 4];
    return `(segment (start ${from}) (end ${to}) (width 0.3) (layer "F.Cu") (net "WALL"))`;
  });
  const { failed, states } = routeStep(board(EDGE, ...TWO, ...ring), step(["A"], { viaBudget: 0 }), rules);
  expect(failed).toMatchObject([
    { why: "no path in a 16 mm corridor", shut: [{ pin: "U2.1", by: ["WALL"], width: 0.2 }] },
  ]);
  expect(states).toBeLessThan(50_000);
});

test("a step ends with the first connection that has no way where another try lacks no more", () => {
  const walls = [wall(10, -10, 10), wall(10, -10, 10, "B.Cu")];
  const pads = (net: string, y: number) => [part(`${net}1`, 8, y, [net, 0, 0]), part(`${net}2`, 12, y, [net, 0, 0])];
  const closed = board(EDGE, ...walls, ...["A", "B", "C"].flatMap((net, i) => pads(net, 3 * i)));
  const failed = (more: Partial<RouteStepSpec>) => routeStep(closed, step(["A", "B", "C"], more), rules).failed.length;
  expect([failed({}), failed({ lostAt: 1 })]).toEqual([3, 1]);
});

test("a way takes the place of a piece of track that only leads a pad into its pour", () => {
  const stub = '(segment (start 5 -1) (end 5 1.2) (width 0.2) (layer "F.Cu") (net "GND"))';
  const pour = filled("GND", "F.Cu", "p", 2, 1, 8, 9);
  const file = board(EDGE, ...TWO, part("C1", 5, -1, ["GND", 0, 0]), stub, pour);
  const standing = spokesOn(file, ["A"]);
  expect([standing.map(({ tip }) => tip), spokesOn(file, ["GND"])]).toEqual([[[5, 1.2]], []]);
  const lengthOf = (yielding: string[]) => {
    const spec = step(["A"], { layers: ["F.Cu"], yielding });
    const { routed } = routeStep(file, spec, rules);
    return [Math.round(routed[0]!.length), spokesIn(routed, standing, spec, rules).length];
  };
  expect([lengthOf([]), lengthOf(standing.map(({ item }) => item.uuid))]).toEqual([
    [11, 0],
    [10, 1],
  ]);
});

test("a pad that lacks spokes gets a piece of track into its own pour, clear of another pad's", () => {
  const small = ["1", 0.4, 0.4] as const;
  const pads = [part("U1", 0, 0, ["A", 0, 0, ...small]), part("U2", 0.7, -0.9, ["B", 0, 0, ...small])];
  const pours = [filled("A", "F.Cu", "a", 1.19, -1, 3, 0.5), filled("B", "F.Cu", "b", 0.3, 0.79, 1.1, 3)];
  const [a, b] = [
    { net: "A", at: [0, 0] as Point, layer: "F.Cu" },
    { net: "B", at: [0.7, -0.9] as Point, layer: "F.Cu" },
  ];
  const made = (starved: StarvedPad[], ...poured: string[]) =>
    spokes(board(EDGE, ...pads, ...poured), starved, step([]), rules).map(({ from }) => from);
  expect([made([a], ...pours), made([b], ...pours), made([a, b], ...pours)]).toEqual([["U1.1"], ["U2.1"], ["U1.1"]]);
  expect(made([a, b])).toEqual([]);
  // Below a chip is its own pad, and no pour comes between its pins. One that the pour doesn't fill is no way into it.
  const chip = part("U1", 0, 0, ["A", 0, 0, ...small], ["A", 0.8, 0, "2", 0.4, 0.4]);
  const onPad = filled("A", "F.Cu", "a", 0.6, -0.2, 1, 0.2);
  const linked = (...poured: string[]) => spokes(board(EDGE, chip, ...poured), [a], step([]), rules).length;
  expect([linked(onPad), linked()]).toEqual([1, 0]);
  // The fill's only spoke may get a track on it where the pad has a second way that KiCad doesn't count.
  const spoke = filled("A", "F.Cu", "a", 0.1, -0.1, 3, 0.1).replace(
    "(polygon",
    "(fill yes (thermal_gap 0.2)) (polygon",
  );
  const away = '(segment (start 0 0) (end 0 2) (width 0.2) (layer "F.Cu") (net "A"))';
  expect([made([a], spoke), made([a], spoke, away)]).toEqual([[], ["U1.1"]]);
  // So it may where the spoke leads to the chip's own pad, or to a via.
  const via = '(via (at 1 0) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "A"))';
  expect([linked(spoke), made([a], spoke, via)]).toEqual([1, ["U1.1"]]);
  // What lies there already, in whatever pieces, was not enough.
  const inTwo = ["0 0) (end 0.5 0", "0.5 0) (end 1 0"].map(
    (ends) => `(segment (start ${ends}) (width 0.2) (layer "F.Cu") (net "A"))`,
  );
  expect(made([a], spoke, via, ...inTwo)).toEqual([]);
  // Without a pour in reach on its own layer it gets a via into one on another.
  const [down] = spokes(board(EDGE, ...pads, filled("A", "B.Cu", "a", -3, -3, 3, 3)), [a], step([]), rules);
  expect(down).toMatchObject({ from: "U1.1", vias: 1, path: [{ points: expect.arrayContaining([down!.drop]) }] });
});

test("a line that turns back at its ESD part runs beside its own track, not on it", () => {
  const parts = [part("J1", 0, 0, ["A", 0, 0]), part("D1", 10, 0, ["A", 0, 0]), part("U1", 0, 5, ["A", 0, 0])];
  const above = '(segment (start 1 1) (end 30 1) (width 0.2) (layer "F.Cu") (net "W"))';
  const guarded = { entries: ["J1"], guards: ["D1"] };
  const geometry = new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, padsOnly: true, guarded }]]);
  const { routed } = routeStep(board(EDGE, ...parts, above), step(["A"], { geometry, layers: ["F.Cu"] }), rules);
  const [there, back] = routed.map(({ path }) => path.flatMap((leg) => ("via" in leg ? [] : leg.points)));
  const lies = (line: Point[], [x, y]: Point) =>
    line.slice(1).some((to, i) => segmentDistance([x, y], line[i]!, to) < 0.2);
  const shared = Array.from({ length: 90 }, (_, i): Point => [i / 10 + 0.5, 0]).filter((at) => lies(back!, at));
  expect([there!.length, shared.length * 0.1 < 1]).toEqual([2, true]);
});

test("a wide line runs straight on from a pad on which another track of its net ends from the side", () => {
  const parts = [part("J1", 0, -5.5, ["A", 0, 0]), part("R1", 0, 0, ["A", 0, 0]), part("C1", 1.6, 0, ["A", 0, 0])];
  const geometry = new Map([["A", { width: 0.9, via: { size: 0.6, drill: 0.3 }, padsOnly: true }]]);
  const direction = new Map([["F.Cu", "h" as const]]);
  const { routed } = routeStep(board(EDGE, ...parts), step(["A"], { geometry, direction }), rules);
  expect(routed.map(({ length }) => length)).toEqual([1.6, 5.5]);
});

test("what a way has joined as it passed gets no second track", () => {
  const ends: Point[] = [
    [0, 0],
    [7, 0],
    [5, 8],
  ];
  const parts = ends.map(([x, y], i) => part(`U${i + 1}`, x, y, ["A", 0, 0]));
  const between = '(segment (start 5 -2) (end 5 8) (width 0.2) (layer "F.Cu") (net "A"))';
  const geometry = new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, padsOnly: true }]]);
  expect(drawn(board(EDGE, ...parts, between), step(["A"], { geometry }), rules).routed).toEqual(["U1.1 U2.1 0"]);
});

test("what a way has joined as it passed gets its track after all once that way is moved", () => {
  const ends: Point[] = [
    [0, 0],
    [7, 0],
    [5, 8],
  ];
  const parts = ends.map(([x, y], i) => part(`U${i + 1}`, x, y, ["A", 0, 0]));
  const between = '(segment (start 5 -0.3) (end 5 8) (width 0.2) (layer "F.Cu") (net "A"))';
  // The first way closes the cell out of which C has to come.
  const cell = [
    ["1.4 -0.45", "1.4 -2.6"],
    ["1.4 -2.6", "2.6 -2.6"],
    ["2.6 -2.6", "2.6 -0.45"],
  ].map(([from, to]) => `(segment (start ${from}) (end ${to}) (width 0.3) (layer "F.Cu") (net "WALL"))`);
  const file = board(EDGE, ...parts, between, ...cell, part("U4", 2, -2, ["C", 0, 0]), part("U5", 2, 9.3, ["C", 0, 0]));
  const spec = step(["A", "C"], { layers: ["F.Cu"] });
  spec.geometry.get("A")!.padsOnly = true;
  const { routed, why } = drawn(file, spec, rules);
  expect([routed.toSorted(), why]).toEqual([["U1.1 U2.1 0", "U2.1 U3.1 0", "U4.1 U5.1 0"], []]);
});

test("a pair closes up behind the via between its pads", () => {
  const wide = pairPart("U1", 0, [0, -0.95], [0, 0.95]);
  const ground = '(via (at 1.5 0) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "GND"))';
  const file = board(EDGE, wide, pairPart("U2", 15, [0, -0.25], [0, 0.25]), ground);
  const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.3 }] });
  expect(routeStep(file, spec, rules)).toMatchObject({ failed: [], routed: [{ pair: { nets: ["P", "N"] } }, {}] });
});

test("a supply's via keeps off the ways out of the pins beside it", () => {
  const pins = Array.from({ length: 8 }, (_, i): Pad => [i === 4 ? "A" : `S${i}`, 0, 0.5 * i - 2, `${i + 1}`, 1, 0.25]);
  const others = Array.from({ length: 8 }, (_, i): Pad => [i === 4 ? "B" : `S${i}`, 0, 2 * i, `${i + 1}`]);
  const file = board(
    EDGE,
    part("U1", 0, 0, ...pins, ["X", -6, 0, "9"]),
    part("J1", 20, -8, ...others),
    filled("A", "B.Cu", "plane", -9, -9, 29, 9),
  );
  const [route] = routeStep(file, step(["A"]), rules).routed;
  const [x, y] = route!.drop!;
  expect([Math.abs(y) < 1, x < -0.5 || x > 2]).toEqual([true, true]);
});

test("a pair that finds no way names the nets whose tracks close it", () => {
  const file = board(
    EDGE,
    pairPart("U1", 0, [0, -0.25], [0, 0.25]),
    pairPart("U2", 15, [0, -0.25], [0, 0.25]),
    wall(7, -10, 10),
  );
  const spec = step(["P", "N"], { layers: ["F.Cu"], pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.3 }] });
  expect(routeStep(file, spec, rules).failed).toMatchObject([{ closedBy: ["WALL"] }, { closedBy: ["WALL"] }]);
});

test("a short pair leaves the pin between its pads a way out", () => {
  const protector = part("U1", 0, 0, ["P", 0, -0.95, "1"], ["V", 0, 0, "2"], ["N", 0, 0.95, "3"]);
  const file = board(EDGE, protector, pairPart("J1", 3.3, [0, -0.6], [0, -0.1]));
  const spec = step(["P", "N"], { pairs: [{ nets: ["P", "N"], width: 0.2, gap: 0.3 }] });
  const n = routeStep(file, spec, rules).routed.find(({ net }) => net === "N")!;
  const before = n.path.flatMap((leg) => ("via" in leg ? [] : leg.points)).filter(([, y]) => y < 0.5);
  expect(Math.min(...before.map(([x]) => x))).toBeGreaterThan(1.3);
});

test.each([
  ["as wide as it was", [], [0.8, 0.4]],
  ["as wide as fits", [wall(7, -10, -0.4), wall(7, 0.4, 10)], [0.8, undefined]],
])("draws a connection again %s", (_, walls, widths) => {
  const track = (from: number, to: number, width: number) =>
    `(segment (start ${from} 0) (end ${to} 0) (width ${width}) (layer "F.Cu") (net "A") (uuid "${from}"))`;
  const pads = (y: number) => [...TWO, part("C1", 5, y, ["A", 0, 0, "1", 1])];
  const before = board(EDGE, ...pads(0), track(0, 4, 0.8), track(4, 5, 0.8), track(5, 10, 0.4));
  const stood = stoodOn(before, copperItems(before), ({ width }) => width > 0.2);
  const spec = step(["A"], { stood, layers: ["F.Cu"] });
  const { routed } = routeStep(board(EDGE, ...pads(0.3), ...walls), spec, rules);
  const widthTo = (ref: string) => routed.find(({ from, to }) => [from, to].includes(ref))!.width;
  expect([widthTo("U1.1"), widthTo("U2.1")]).toEqual(widths);
});

test.each<[string, Pad[], string[], number[]]>([
  [
    "with all its tracks",
    [
      ["A", 0, 3],
      ["B", 0, 5, "2"],
    ],
    ["2 0 10 0", "0 0 2 0", "0 2 9 9"],
    [0.8],
  ],
  ["with one track", [["A", 0, 3]], ["0 0 10 0"], [0.8]],
  ["that had none", [["A", 0, 3]], ["10 0 20 0"], []],
])("knows how wide the tracks to a part were that KiCad moved away from them: one %s", (_, pads, tracks, widths) => {
  const lines = tracks.map((line, i) => {
    const [x1, y1, x2, y2] = line.split(" ");
    const net = y1 === "2" ? "B" : "A";
    return `(segment (start ${x1} ${y1}) (end ${x2} ${y2}) (width 0.8) (layer "F.Cu") (net "${net}") (uuid "${i}"))`;
  });
  const others = [part("U2", 10, 0, ["A", 0, 0]), part("U3", 20, 0, ["A", 0, 0])];
  const before = board(EDGE, part("J1", 0, 0, ...pads), ...others, ...lines);
  const stood = stoodOn(before, copperItems(before), () => true);
  expect(widthsBetween(stood.get("A"), "J1.1", "U2.1", 0.2)).toEqual(widths);
});

test.each([
  ["with a narrow place between others' pads", [16, 0.4, 20, 0.8], [], [0.8, 0.4]],
  ["that leaves a fine pad narrow", [36, 0.4], [], [0.8, 0.4]],
  ["that leaves a fine pad narrow for much of its way to the next", [36, 0.4], [30], [0.4]],
  ["that goes on narrow to its end", [16, 0.4], [], [0.4]],
  ["with a long narrow part", [16, 0.4, 30, 0.8], [], [0.4]],
  ["that is narrow round a pad of its own", [16, 0.4, 20, 0.8], [18], [0.4]],
])("knows how wide a line was %s", (_, [from, thin, to = 40, wide = thin], own, widths) => {
  const parts = [0, ...own, 40].map((x) => part(`U${x}`, x, 0, ["A", 0, 0, "1", 0.2]));
  const pieces = [[0, from, 0.8], [from, to, thin], ...(to < 40 ? [[to, 40, wide]] : [])];
  const lines = pieces.map(
    ([x1, x2, width]) =>
      `(segment (start ${x1} 0) (end ${x2} 0) (width ${width}) (layer "F.Cu") (net "A") (uuid "${x1}"))`,
  );
  const before = board(EDGE, ...parts, ...lines);
  const stood = stoodOn(before, copperItems(before), () => true);
  expect(widthsBetween(stood.get("A"), "U0.1", "U40.1", 0.2)).toEqual(widths);
});

test("further vias beside a way that is drawn as wide as it was have room for tracks as wide", () => {
  const line = (net: string, layer: string, from: number, to: number, y: number, width: number) =>
    `(segment (start ${from} ${y}) (end ${to} ${y}) (width ${width}) (layer "${layer}") (net "${net}") (uuid "${from}"))`;
  const before = board(EDGE, ...TWO, line("A", "F.Cu", 0, 10, 0, 1.2));
  const geometry = new Map([["A", { width: 0.2, via: { size: 0.6, drill: 0.3 }, vias: 3 }]]);
  const walls = [wall(5, -10, 10), line("W", "B.Cu", -9, 3, 0.75, 0.3), line("W", "B.Cu", 7, 19, 0.75, 0.3)];
  const now = board(EDGE, ...TWO, ...walls);
  const stood = stoodOn(before, copperItems(before), () => true);
  const [{ width, beside }] = routeStep(now, step(["A"], { geometry, stood }), rules).routed as [RoutedConnection];
  expect(width).toBe(1.2);
  const legs = beside!.flatMap((path) => path.flatMap((leg) => ("via" in leg ? [] : leg)));
  const tracks = legs.map(({ layer, points: [from, to] }) => {
    return { kind: "segment" as const, net: "A", layer, from: from!, to: to!, width: 1.2 };
  });
  expect(tracks.length).toBeGreaterThan(0);
  expect(clearanceHits(obstacles(now), tracks, rules)).toEqual([]);
});

test.each([
  ["stay side by side where their skew is a little too much", 23.6, false],
  ["part where one goes far round for it", 40, true],
])("a pair's tracks %s", (_, longer, part) => {
  const pair: PairConnection = {
    ...{ nets: ["P", "N"], a: ["U1.1", "U1.2"], b: ["U2.1", "U2.2"] },
    ...{ length: 20, skew: 2.5, width: 0.4, gap: 0.2 },
  };
  const tracks = (p: number, n: number, more = {}): RoutedConnection[] =>
    [p, n].map((length, i) => {
      const ends = { net: pair.nets[i]!, from: pair.a[i]!, to: pair.b[i]! };
      return { ...ends, length, vias: 0, path: [], ...more };
    });
  const coupled = { routed: tracks(20.7, longer, { pair: { width: 0.4, gap: 0.2 }, single: 5 }), failed: [] };
  const drawn = inParts([pair], coupled, (singly) => ({
    ...{ routed: singly.length > 0 ? tracks(20.4, 23.3) : coupled.routed, failed: [] },
    singly,
  }));
  expect(drawn?.singly.length).toBe(part ? 1 : 0);
});
