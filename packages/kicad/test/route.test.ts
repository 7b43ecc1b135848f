import { BoardFile } from "@gavrovesk/kicad/board";
import {
  buildPair,
  buildTrack,
  type ClearanceRules,
  cleanupSet,
  clearanceHits,
  connectPath,
  copperItems,
  copperServing,
  Heap,
  type NewCopper,
  obstacles,
  outlinePolygon,
  ripUpSet,
  stitchAlong,
  stitchArea,
  stretches,
  teardropsOn,
  viaNear,
  wholeOutline,
} from "@gavrovesk/kicad/route";
import { fillHolds, SpatialIndex } from "@gavrovesk/kicad/spatial";
import type { Point } from "@gavrovesk/protocol/point";
import { expect, test } from "vitest";
import { boardOf, part } from "./copper.js";

const LAYERS =
  '(layers (0 "F.Cu" signal) (4 "In1.Cu" signal) (6 "In2.Cu" signal) (2 "B.Cu" signal) (25 "Edge.Cuts" user))';
const board = (...items: string[]) =>
  new BoardFile("amp.kicad_pcb", `(kicad_pcb (version 20260206) ${LAYERS} ${items.join("\n")})`);

/** A part with one square pad, its number 1. */
const pad = (ref: string, net: string, at: string, size = 1, more = 'smd rect (layers "F.Cu")') => {
  const [type, shape, ...rest] = more.split(" ");
  return `(footprint "L:P" (layer "F.Cu") (at ${at}) (property "Reference" "${ref}")
    (pad "1" ${type} ${shape} (at 0 0) (size ${size} ${size}) ${rest.join(" ")} (net "${net}")))`;
};
const THROUGH = 'thru_hole circle (drill 0.5) (layers "*.Cu")';
const track = (net: string, from: string, to: string, { width = 0.2, layer = "F.Cu", id = "" } = {}) =>
  `(segment (start ${from}) (end ${to}) (width ${width}) (layer "${layer}") (net "${net}") (uuid "${id || `${from}>${to}`}"))`;
const via = (net: string, at: string, { id = "", layers = '"F.Cu" "B.Cu"', size = 0.6 } = {}) =>
  `(via (at ${at}) (size ${size}) (drill 0.3) (layers ${layers}) (net "${net}") (uuid "${id || `via ${at}`}"))`;
const zone = (net: string, layer: string, corners: string, more = "") =>
  `(zone (net "${net}") (layer "${layer}") (polygon (pts ${corners})) ${more})`;
const square = (x: number, y: number, size: number) =>
  `(xy ${x} ${y}) (xy ${x + size} ${y}) (xy ${x + size} ${y + size}) (xy ${x} ${y + size})`;

const rules: ClearanceRules = { clearance: (net) => (net === null ? 0 : net === "MAINS" ? 3 : 0.2), edge: 0.5 };
const segment = (net: string, from: Point, to: Point, layer = "F.Cu"): NewCopper => ({
  kind: "segment",
  net,
  layer,
  from,
  to,
  width: 0.2,
});
const newVia = (net: string, at: Point): NewCopper => ({ kind: "via", net, at, size: 0.6, drill: 0.3 });

test("the index finds each item once, in the order added, whatever its size", () => {
  const index = new SpatialIndex<string>(2);
  index.add("board", { x1: -1000, y1: -1000, x2: 1000, y2: 1000 }, ["*"]);
  index.add("wide", { x1: 0, y1: 0, x2: 9, y2: 1 }, ["F.Cu", "B.Cu"]);
  index.add("none", { x1: 1, y1: 0, x2: 0, y2: 1 }, ["F.Cu"]);
  index.add("dot", { x1: 9, y1: 1, x2: 9, y2: 1 }, ["B.Cu"]);
  expect(index.size).toBe(4);
  expect(index.query({ x1: 9, y1: 1, x2: 12, y2: 4 }, null)).toEqual(["board", "wide", "dot"]);
  expect(index.near([10, 1], 1, "F.Cu")).toEqual(["board", "wide"]);
  expect(index.query({ x1: -1e9, y1: -1e9, x2: 1e9, y2: 1e9 }, "B.Cu")).toEqual(["board", "wide", "dot"]);
  expect(index.some([9, 1], "F.Cu", (item) => item === "dot")).toBe(false);
  expect(index.some([9, 1], "B.Cu", (item) => item === "dot")).toBe(true);
  const meets = (layer: string) => index.someMeets({ x1: 8, y1: 0, x2: 12, y2: 4 }, layer, (item) => item === "dot");
  expect(["F.Cu", "B.Cu"].map(meets)).toEqual([false, true]);
});

test("the open list gives the least cost first and equal ones as they came, also where a way gets cheaper", () => {
  const heap = new Heap();
  const left: { cost: number; state: number }[] = [];
  const popped: number[] = [];
  const expected: number[] = [];
  for (let state = 0; state < 6000; state++) {
    // Up and down, each cost often, some of them beyond all that a board asks for.
    const cost = ((state * state) % 97) * (state % 1000 === 0 ? 100 : 0.0005 * (1 + (state % 7) * 100));
    heap.push(cost, state);
    left.push({ cost, state });
    if (state % 3 === 0) continue;
    popped.push(heap.pop());
    const least = left.reduce((best, each) => (each.cost < best.cost - 1e-12 ? each : best));
    expected.push(left.splice(left.indexOf(least), 1)[0]!.state);
  }
  while (heap.size > 0) popped.push(heap.pop());
  expected.push(...left.sort((a, b) => (Math.abs(a.cost - b.cost) < 1e-12 ? a.state - b.state : a.cost - b.cost)).map(({ state }) => state)); // biome-ignore format: a line for the rest
  expect(popped).toEqual(expected);
});

test("a large fill holds the points that the even-odd rule gives it", () => {
  const star = Array.from({ length: 400 }, (_, i): Point => {
    const [angle, radius] = [(i / 400) * 2 * Math.PI, i % 2 ? 3 : 10];
    return [radius * Math.cos(angle), radius * Math.sin(angle)];
  });
  expect(
    [
      [0, 0],
      [2.9, 0],
      [9.99, 0],
      [9.9, 0.4],
      [10.1, 0],
    ].map((at) => fillHolds(star, at as Point)),
  ).toEqual([true, true, true, false, false]);
});

test.each([
  ["a code", 20241229, '(net 3 "3V3")', "(net 3)"],
  ["a name", 20260206, "", '(net "3V3")'],
  ["a name, before KiCad 10 was final", 20250926, "", '(net "3V3")'],
])("tracks have their nets by %s", (_, version, table, net) => {
  const text = `(kicad_pcb (version ${version}) ${table} (segment (layer "F.Cu") ${net}) (via ${net}) (segment))`;
  expect(copperItems(new BoardFile("amp.kicad_pcb", text)).map(({ net }) => net)).toEqual(["3V3", "3V3", null]);
});

test("new copper is measured against all that it must keep off", () => {
  const file = board(
    pad("U1", "A", "0 0", 1.5),
    pad("J1", "B", "10 0", 2, THROUGH),
    track("MAINS", "0 10", "9 10"),
    '(zone (layers "F&B.Cu") (name "") (keepout (tracks allowed) (vias not_allowed) (copperpour allowed)) ' +
      `(polygon (pts ${square(20, 0, 2)})))`,
    '(gr_line (start 0 20) (end 30 20) (layer "Edge.Cuts"))',
    pad("H1", "", "40 0", 3, 'np_thru_hole circle (drill 3) (layers "F&B.Cu" "*.Mask")'),
  );
  const hits = (item: NewCopper) =>
    clearanceHits(obstacles(file), [item], rules).map(({ obstacle, gap, need }) => `${obstacle}: ${gap} of ${need}`);
  expect(hits(segment("B", [1, -2], [1, 2]))).toEqual(["U1 pad 1: 0.15 of 0.2"]);
  expect(hits(segment("A", [0, 0], [5, 0]))).toEqual([]);
  expect(hits(newVia("A", [0, 0]))).toEqual(["U1 pad 1 (an SMD pad narrower than 2 mm: no via in it): 0 of 0"]);
  const edge = obstacles(board(pad("J2", "A", "0 0", 1.5, 'connect rect (layers "F.Cu" "F.Mask")')));
  expect(clearanceHits(edge, [newVia("A", [0, 0])], rules)).toMatchObject([
    { obstacle: expect.stringContaining("an SMD pad") },
  ]);
  const pins = ["-1 -1", "1 -1", "-1 1", "1 1"].map((at, i): [string, string, number] => [`N${i}`, at, 0.3]);
  const chip = obstacles(boardOf(part("U3", "0 0", ["A", "0 0", 1.6], ...pins)));
  expect(clearanceHits(chip, [newVia("A", [0, 0])], rules)).toEqual([]);
  // KiCad also draws such a pad as a field of small ones, turned either way. The one beside it stands alone.
  for (const turn of [0, 30]) {
    const field = ["-0.4 -0.4", "-0.4 0.4", "0.4 -0.4", "0.4 0.4", "0 -2"].map((at) => ["A", at, 0.8] as const);
    const pads = [...field, ...pins].map(([net, at, size], i): [string, string, number] => {
      return [net, `${at} ${i === 1 ? turn + 180 : turn}`, size];
    });
    const file = boardOf(part("U4", `0 0 ${turn}`, ...pads).replace(/\(pad "[1-5]"/g, '(pad "1"'));
    const [alone] = file.footprints()[0]!.pads.slice(4);
    const hitsAt = (at: Point) => clearanceHits(obstacles(file), [newVia("A", at)], rules).length;
    expect([hitsAt([0, 0]), hitsAt(alone!.at)]).toEqual([0, 1]);
  }
  expect(hits(newVia("B", [10.5, 0]))).toEqual([
    "J1 pad 1 (it has a plated hole of its own: no via in it): 0 of 0",
    "J1 hole 1: 0.1 of 0.25",
  ]);
  expect(hits(segment("A", [0, 13], [9, 13]))).toEqual(["track on F.Cu at 0, 10: 2.8 of 3"]);
  expect(hits(segment("A", [19, 1], [23, 1]))).toEqual([]);
  expect(hits(newVia("A", [21, 1]))).toEqual(["keepout (unnamed): 0 of 0"]);
  expect(hits(segment("A", [20, 19.5], [25, 19.5], "In1.Cu"))).toEqual(["board edge: 0.4 of 0.5"]);
  // An unplated hole has no copper on the inner layers, and still no track may cross it.
  expect(hits(segment("A", [38, 0], [42, 0]))).toEqual(["H1 pad 1: 0 of 0.2"]);
  expect(hits(segment("A", [38, 0], [42, 0], "In1.Cu"))).toEqual(["H1 hole 1: 0 of 0.2"]);
  const skipped = clearanceHits(obstacles(file, new Set(["0 10>9 10"])), [segment("A", [0, 13], [9, 13])], rules);
  expect(skipped).toEqual([]);
});

// Exact tracks

const P = [pad("U1", "A", "0 0"), pad("U2", "A", "8 3.02"), pad("U3", "B", "20 0"), track("A", "0 9", "5 9")];
const path = (...points: Point[]) => [{ layer: "F.Cu", points }];
const built = (spec: Partial<Parameters<typeof buildTrack>[1]>, items = P) => {
  const { segments } = buildTrack(board(...items), {
    net: "A",
    path: [],
    width: 0.2,
    via: { size: 0.6, drill: 0.3 },
    ...spec,
  });
  return segments.map(({ layer, from, to }) => `${layer} ${from} ${to}`);
};

test("tracks become exact and end where they are meant to", () => {
  const wide = [track("A", "0 9", "0.4 9", { width: 1.5 }), track("A", "0.4 9", "5 9", { width: 1.5 })];
  expect(built({ path: path([0.4, 9], [0.4, 5]) }, wide), "of two corners the one that is meant").toEqual([
    "F.Cu 0.4,9 0.4,5",
  ]);
  // The corner slides so that the last segment is exact.
  expect(built({ path: path([0.1, 0.1], [5, 0], [8, 3]), from: "U1.1", to: "U2.1" })).toEqual([
    "F.Cu 0,0 4.98,0",
    "F.Cu 4.98,0 8,3.02",
  ]);
  expect(built({ path: path([0, 20], [5, 20.02], [12, 20]) })).toEqual(["F.Cu 0,20 12,20"]);
  expect(built({ path: path([0, 20], [10, 21]), any: true })).toEqual(["F.Cu 0,20 10,21"]);
  expect(built({ path: path([5.05, 9.05], [7.05, 11.05]) })).toEqual(["F.Cu 5,9 7.05,11.05"]);
  expect(built({ path: path([10.2, 20], [14, 20]) }, [via("A", "10 20")]), "a via").toEqual(["F.Cu 10,20 14,20"]);
  // An agent reads places to the micrometre.
  const turned = [pad("U1", "A", "15.165165 10.231282")];
  expect(built({ path: path([15.165, 10.231], [15.917, 9.479]), from: "U1.1" }, turned)).toEqual([
    "F.Cu 15.165165,10.231282 15.917224,9.479223",
  ]);
  const legs = [
    {
      layer: "F.Cu",
      points: [
        [0, 20],
        [5, 20],
      ] as Point[],
    },
    { via: [5.2, 20] as Point },
    {
      layer: "B.Cu",
      points: [
        [5.5, 20],
        [9, 20],
      ] as Point[],
    },
  ];
  expect(built({ path: legs })).toEqual(["F.Cu 0,20 5.2,20", "B.Cu 5.2,20 9,20"]);
});

test("an end that names no pad stays on its own layer", () => {
  const back = [
    {
      layer: "B.Cu",
      points: [
        [0.1, 0],
        [6, 0],
      ] as Point[],
    },
  ];
  expect(built({ path: back })).toEqual(["B.Cu 0.1,0 6,0"]);
  const items = [pad("J1", "A", "0 0", 3, THROUGH), via("A", "1 0")];
  expect(
    built(
      {
        path: [
          {
            layer: "B.Cu",
            points: [
              [1.1, 0],
              [6, 0],
            ],
          },
        ],
        from: "via",
      },
      items,
    ),
  ).toEqual(["B.Cu 1,0 6,0"]);
  expect(
    built(
      {
        path: [
          {
            layer: "B.Cu",
            points: [
              [1.1, 0],
              [6, 0],
            ],
          },
        ],
      },
      items,
    ),
    "a large pad takes it anywhere",
  ).toEqual(["B.Cu 1.1,0 6,0"]);
  const chip = boardOf(part("U1", "0 0", ["A", "1 0", 0.5], ["A", "0 0", 3], ["A", "-3 0.1", 0.5]));
  const inward = { net: "A", path: path([-3, 0.1], [0.9, 0.1]), from: "U1.3", width: 0.2 };
  expect(buildTrack(chip, { ...inward, via: { size: 0.6, drill: 0.3 } }).segments).toMatchObject([{ to: [0.9, 0.1] }]);
});

test.each<[string, number, Point, Point]>([
  ["is no wider", 0.54, [-5, 0], [0, 0]],
  ["is wider", 0.9, [-5, 0], [-0.18, 0]],
  ["comes at 45°", 0.9, [-2, -2], [-0.18, -0.18]],
  ["comes from beside", 0.9, [0, -5], [0, 0]],
  ["leads away from the other", 0.9, [0.4, 0], [0, 0]],
  ["can't be kept out wholly, and still ends on the pad", 2, [-5, 0], [-0.22, 0]],
])(
  "a track's round end reaches no further to a part's other pad than its own one does: it %s",
  (_, width, from, end) => {
    const chip = boardOf(part("R6", "0 0", ["RF", "0 0", 0.54], ["ANT", "1.02 0", 0.54]));
    const way = { net: "RF", path: path(from, [0, 0]), to: "R6.1", width, via: { size: 0.6, drill: 0.3 } };
    expect(
      buildTrack(chip, way)
        .segments.at(-1)!
        .to.map((value) => value + 0),
    ).toEqual(end);
  },
);

test.each([
  [
    "runs at 354.3° (5.7° off a multiple of 45°); tracks run at multiples of 45°. A knee at 9, 0 fixes it.",
    path([0, 0], [10, 1]),
  ],
  ["folds back on itself at 5, 0", path([0, 0], [5, 0], [2, 0])],
  ["the corner at 5, 0 is 45°, under 90° (an acid trap)", path([0, 0], [5, 0], [2, 3])],
  ["the path starts with a via", [{ via: [0, 0] as Point }]],
  ["two vias in a row", [...path([0, 0]), { via: [1, 0] as Point }, { via: [2, 0] as Point }]],
  ["goes from F.Cu to B.Cu with no via", [...path([0, 0]), { layer: "B.Cu", points: [[1, 0]] as Point[] }]],
  [
    "has no copper layer In3.Cu (it has F.Cu, In1.Cu, In2.Cu, B.Cu)",
    [{ layer: "In3.Cu", points: [[0, 0]] as Point[] }],
  ],
])("refuses a path: %s", (why, path) => {
  expect(() => built({ path })).toThrow(why);
});

test("the knee that a refusal names may be the first point", () => {
  const draw = (...points: Point[]) => built({ path: path(...points), from: "U1.1" });
  expect(() => draw([0.1, 0], [0.7, 0.8], [3, 0.8])).toThrow(
    "A knee at 0, 0.1 fixes it. 0.1, 0 snapped to the copper at 0, 0.",
  );
  expect(draw([0, 0.1], [0.7, 0.8], [3, 0.8])).toEqual(["F.Cu 0,0 0,0.1", "F.Cu 0,0.1 0.7,0.8", "F.Cu 0.7,0.8 3,0.8"]);
});

test.each([
  ["U3.1", "track A: U3.1 is on B, not A."],
  ["U1.1", "the last point 2, 0 is 2 mm from U1.1's center 0, 0"],
  ["U9", "No pad U9 on amp.kicad_pcb; name a pad as REF.PIN (U9.3)."],
  ["U1.2", "U1 has no pad 2."],
])("refuses to end on %s", (to, why) => {
  expect(() => built({ path: path([9, 0], [2, 0]), to })).toThrow(why);
});

test("a pair runs beside its centre line, each track from its own pad", () => {
  const pads = [pad("R1", "P", "0 0.5", 0.4), pad("R2", "N", "0 -0.5", 0.4)];
  const pair = buildPair(board(...pads), {
    nets: ["P", "N"],
    layer: "F.Cu",
    centre: [
      [1, 0],
      [5, 0],
      [5, 4],
    ],
    from: ["R1.1", "R2.1"],
    width: 0.2,
    gap: 0.2,
    via: { size: 0.6, drill: 0.3 },
  });
  const ends = ({ segments }: typeof pair.p) => segments.map(({ to }) => to.join(" "));
  // P's pad is the right one as seen along the way, so P takes the inside of the bend.
  expect(ends(pair.p)).toEqual(["0.7 0.5", "1 0.2", "4.8 0.2", "4.8 4"]);
  expect(ends(pair.n)).toEqual(["0.7 -0.5", "1 -0.2", "5.2 -0.2", "5.2 4"]);
});

// Searches

test("a connection between two pads of one number joins them, or the nearest of them", () => {
  const pads = [0, 6].map((x) => `(pad "1" smd rect (at ${x} 0) (size 1 1) (layers "F.Cu") (net "A"))`);
  const button = `(footprint "L:P" (layer "F.Cu") (at 0 0) (property "Reference" "SW1") ${pads.join(" ")})`;
  const file = board(button, pad("U1", "A", "9 0"));
  const length = (from: string, to: string) => {
    const found = connectPath(
      file,
      obstacles(file),
      { net: "A", from, to, layer: "F.Cu", width: 0.2, corridor: 3 },
      rules,
    );
    return found.ok && Math.abs(found.points.at(-1)![0] - found.points[0]![0]);
  };
  expect([length("SW1.1", "SW1.1"), length("SW1.1", "U1.1")]).toEqual([6, 3]);
});

test("a connection to a via that was named roughly ends on it, at a multiple of 45°", () => {
  const file = board(pad("U1", "A", "0 0"), via("A", "5.006 0.013"));
  const spec = { net: "A", from: "U1.1", to: { via: [5, 0] as Point }, layer: "F.Cu", width: 0.2, corridor: 3 };
  const found = connectPath(file, obstacles(file), spec, rules);
  if (!found.ok) throw new Error(found.error);
  expect(found.points.at(-1)).toEqual([5.006, 0.013]);
  const drawn = { ...spec, to: "via", path: path(...found.points), via: { size: 0.6, drill: 0.3 } };
  expect(buildTrack(file, drawn).segments.length).toBeGreaterThan(0);
});

test("a connection goes round what is in its way, the same every time", () => {
  const wall = track("B", "5 0.6", "5 -3", { width: 0.3 });
  const file = board(pad("U1", "A", "0 0"), pad("U2", "A", "10 0"), wall);
  const spec = { net: "A", from: "U1.1", to: "U2.1", layer: "F.Cu", width: 0.2, corridor: 3 };
  const found = connectPath(file, obstacles(file), spec, rules);
  if (!found.ok) throw new Error(found.error);
  const { segments } = buildTrack(file, {
    ...spec,
    path: path(...found.points),
    via: { size: 0.6, drill: 0.3 },
  });
  const copper = segments.map((segment) => ({ kind: "segment", net: "A", ...segment }) as const);
  expect(clearanceHits(obstacles(file), copper, rules)).toEqual([]);
  expect(connectPath(file, obstacles(file), spec, rules)).toEqual(found);
  expect(connectPath(file, obstacles(file), { ...spec, corridor: 1 }, rules)).toEqual({
    ok: false,
    error: "connect A on F.Cu: no path within the 1 mm corridor.",
    obstacles: ["track on F.Cu (B) at 5, 0"],
  });
  // A long track begins far from where it bars the way.
  const long = board(pad("U1", "A", "0 0"), pad("U2", "A", "10 0"), pad("R1", "C", "3 2"), track("B", "5 -30", "5 30"));
  const barred = connectPath(long, obstacles(long), spec, rules);
  expect(!barred.ok && barred.obstacles[0]).toBe("track on F.Cu (B) at 5, 0");
  expect(connectPath(file, obstacles(file), { ...spec, timeLimit: -1 }, rules)).toMatchObject({
    error: "connect A on F.Cu: the search stopped after 0 s (4,096 states).",
  });
  const free = board(pad("U1", "A", "0 0"), pad("U2", "A", "10 0"));
  expect(connectPath(free, obstacles(free), spec, rules)).toMatchObject({
    points: [
      [0, 0],
      [9.5, 0],
      [10, 0],
    ],
  });
  expect(() => connectPath(file, obstacles(file), { ...spec, layer: "B.Cu" }, rules)).toThrow(
    "connect A: U1.1 has no copper on B.Cu; connect never changes layer",
  );
});

test("a connection leaves a pad whose neighbours give it its clearance and no more", () => {
  const sides = [pad("R1", "B", "0 -0.5", 0.3), pad("R2", "B", "0 0.5", 0.3)];
  const file = board(pad("U1", "A", "0 0", 0.3), pad("U2", "A", "5 0"), ...sides);
  const spec = { net: "A", from: "U1.1", to: "U2.1", layer: "F.Cu", corridor: 3 };
  const passes = (width: number) => connectPath(file, obstacles(file), { ...spec, width }, rules).ok;
  expect([0.28, 0.32].map(passes)).toEqual([true, false]);
});

// Copper that goes, and vias that come

const CHAIN = [
  pad("U1", "A", "0 0"),
  pad("R3", "A", "5 0"),
  pad("C5", "A", "10 0"),
  pad("U1b", "B", "0 5"),
  track("A", "0 0", "5 0"),
  track("A", "5 0", "7 0"),
  track("A", "7 0", "10 0"),
  track("B", "0 5", "4 5"),
  '(segment (start 0 0) (end 9 9) (width 0.2) (layer "F.Cu") (uuid "none"))',
];

test.each([
  [["A"], { between: ["U1.1", "R3.1"] as const }, ["0 0>5 0"]],
  [["A"], {}, ["0 0>5 0", "5 0>7 0", "7 0>10 0"]],
  [null, { near: "C5" }, ["5 0>7 0", "7 0>10 0"]],
  [null, { at: [4.5, 2.5] as Point, r: 2.45 }, ["0 0>5 0", "5 0>7 0", "0 5>4 5"]],
  [["A"], { box: [6, 0.05, 6.5, 1] as const }, ["5 0>7 0"]],
])("removal from %j with %j", (nets, options, uuids) => {
  expect(ripUpSet(board(...CHAIN), nets, options).map(({ uuid }) => uuid)).toEqual(uuids);
});

test("what lies in the way goes up to the nearest pads and branches", () => {
  const pads = [pad("U1", "A", "0 0"), pad("R3", "A", "20 0"), pad("C5", "A", "12 5"), pad("C6", "A", "30 0")];
  const way = [track("A", "0 0", "4 0"), via("A", "4 0"), track("A", "4 0", "8 0", { layer: "B.Cu" }), via("A", "8 0")];
  const on = [
    track("A", "8 0", "12 0"),
    track("A", "12 0", "12 5"),
    track("A", "12 0", "20 0"),
    track("A", "20 0", "30 0"),
  ];
  const gone = (uuid: string) => stretches(board(...pads, ...way, ...on), [uuid]).map((item) => item.uuid);
  const first = ["0 0>4 0", "via 4 0", "4 0>8 0", "via 8 0", "8 0>12 0"];
  expect([gone("4 0>8 0"), gone("0 0>4 0"), gone("12 0>20 0")]).toEqual([first, first, ["12 0>20 0"]]);
});

test.each([
  ["two pads", "A"],
  ["two pads that were on its net before", "B"],
])("what joins %s goes but for the piece that joins others, too", (_, net) => {
  const pads = [pad("U1", net, "0 0"), pad("R3", net, "12 0"), pad("C5", "A", "5 5"), pad("C6", "A", "7 5")];
  const branches = [track("A", "5 0", "5 5"), track("A", "7 0", "7 5")];
  const way = [track("A", "0 0", "5 0"), track("A", "5 0", "7 0"), track("A", "7 0", "12 0")];
  const gone = ripUpSet(board(...pads, ...way, ...branches), null, { between: ["U1.1", "R3.1"] });
  expect(gone.map(({ uuid }) => uuid)).toEqual(["0 0>5 0", "7 0>12 0"]);
});

test.each([
  [
    "the side of its line",
    [track("A", "0 0", "20 0"), via("A", "1 0.3"), track("A", "1 0.3", "1 5", { layer: "B.Cu" })],
  ],
  ["where its tracks meet", [track("A", "0 0", "1 0"), track("A", "1 0", "20 0"), track("A", "1 0", "1 5")]],
  ["a track that only grazes the pad", [track("A", "20 0.55", "-1 0.55"), track("A", "-1 0.55", "1 5")]],
])("what joins two pads leaves a third joined to the nearer one, where they branch at %s", (_, copper) => {
  const pads = [pad("U1", "A", "0 0"), pad("R3", "A", "1 5", 1, THROUGH), pad("C5", "A", "20 0")];
  const gone = (...between: [string, string]) =>
    ripUpSet(board(...pads, ...copper), ["A"], { between }).map(({ uuid }) => uuid);
  const stub = copper.slice(1).flatMap((item) => /uuid "(via .*|.*>1 5)"/.exec(item)?.[1] ?? []);
  expect([gone("U1.1", "R3.1"), gone("R3.1", "U1.1")]).toEqual([stub, stub]);
});

test("what joins two pads goes with its last bits on them, and without another way's first", () => {
  const way = [track("A", "0 0", "4.2 0"), track("A", "4.2 0", "4.6 0"), track("A", "4.6 0", "5 0")];
  const other = [track("A", "0 0", "0 0.4"), track("A", "0 0.4", "0 5"), track("A", "5 0", "9 0")];
  const pads = [pad("U1", "A", "0 0"), pad("R3", "A", "5 0", 2), pad("C5", "A", "9 0"), pad("C6", "A", "0 5")];
  const uuids = (items: readonly { uuid: string }[]) => items.map(({ uuid }) => uuid);
  const file = board(...pads, ...way, ...other);
  expect(uuids(ripUpSet(file, ["A"], { between: ["U1.1", "R3.1"] }))).toEqual([
    "0 0>4.2 0",
    "4.2 0>4.6 0",
    "4.6 0>5 0",
  ]);
  expect([...copperServing(board(...pads, ...way), new Set(["U1"]))]).toContain("4.6 0>5 0");
});

test.each([
  [
    "leaves a track",
    [track("A", "0 0", "9 0"), track("A", "5 0", "5 3"), track("A", "5 3", "5 5")],
    ["5 0>5 3", "5 3>5 5"],
    ["0 0>9 0", "5 0>5 3", "5 3>5 5"],
  ],
  [
    "lies between two others",
    [track("A", "0 0", "0 5"), track("A", "0 5", "5 5"), track("A", "5 5", "9 0"), track("A", "9 0", "9 9")],
    ["0 0>0 5", "0 5>5 5", "5 5>9 0"],
    ["0 0>0 5", "0 5>5 5", "5 5>9 0"],
  ],
  [
    "has a piece shorter than it is wide",
    [track("A", "5 5", "5 2"), track("A", "5 2", "4.9 1.9"), track("A", "4.9 1.9", "0 0")],
    ["5 5>5 2", "5 2>4.9 1.9", "4.9 1.9>0 0"],
    [],
  ],
  [
    "leads to a plane",
    [track("A", "5 5", "7 5"), via("A", "7 5"), track("A", "5 5", "3 5"), zone("A", "In1.Cu", square(0, 0, 9))],
    ["5 5>7 5", "via 7 5", "5 5>3 5"],
    [],
  ],
])("what serves a part has the tracks of its pad's former net, where that %s", (_, copper, uuids, toC5) => {
  const pads = [pad("U1", "A", "0 0"), pad("C5", "A", "9 0"), pad("R3", "B", "5 5"), pad("R4", "B", "5 9")];
  const file = board(...pads, ...copper, track("B", "5 5", "5 9"));
  expect(ripUpSet(file, null, { near: "R3" }).map(({ uuid }) => uuid)).toEqual([...uuids, "5 5>5 9"]);
  expect(ripUpSet(file, ["A"], { near: "R3" }).map(({ uuid }) => uuid)).toEqual(uuids);
  expect(ripUpSet(file, null, { between: ["R3.1", "C5.1"] }).map(({ uuid }) => uuid)).toEqual(toC5);
  // when it moves away, what joins others stays
  const isWay = uuids.includes("5 5>9 0");
  expect([...copperServing(file, new Set(["R3"]))].sort()).toEqual([...(isWay ? [] : uuids), "5 5>5 9"].sort());
});

test("a track takes its own teardrops along, not those of a pad's other tracks", () => {
  // as KiCad draws them, the pad's middle lies just within both
  const drop = (id: string, corners: string) =>
    zone("A", "F.Cu", corners, `(uuid "${id}") (attr (teardrop (type padvia)))`);
  const right = drop("right", "(xy -0.001 0) (xy 0.3 -0.5) (xy 1.5 -0.1) (xy 1.5 0.1) (xy 0.3 0.5)");
  const down = drop("down", "(xy 0 -0.001) (xy -0.5 0.3) (xy -0.1 1.5) (xy 0.1 1.5) (xy 0.5 0.3)");
  const file = board(pad("R1", "A", "0 0"), track("A", "0 0", "5 0"), track("A", "0 0", "0 5"), right, down);
  const tracks = copperItems(file);
  expect(tracks.map((one) => teardropsOn(file, [one]))).toEqual([["right"], ["down"]]);
  expect(teardropsOn(file, tracks)).toEqual(["right", "down"]);
});

test("a track that runs over a pad and ends beyond it serves that, and goes unless it joins others on its way", () => {
  const pads = [pad("C1", "A", "0 0"), pad("U1", "A", "5 0")];
  const way = [track("A", "0 0", "2 0"), track("A", "2 0", "9 0")];
  const gone = (others: string[], options: Parameters<typeof ripUpSet>[2]) =>
    ripUpSet(board(...pads, ...others, ...way), ["A"], options).map(({ uuid }) => uuid);
  for (const options of [{ near: "U1" }, { between: ["C1.1", "U1.1"] as const }])
    expect(gone([], options)).toEqual(["0 0>2 0", "2 0>9 0"]);
  expect(gone([pad("C2", "A", "7 0")], { near: "U1" })).toEqual([]);
});

test("what led to a part's former pads goes with it where it leads nowhere else", () => {
  const part = [pad("J3", "B", "5 5"), pad("J3", "A", "5 9")];
  const others = [pad("U1", "A", "0 5"), pad("U2", "C", "4.8 0"), pad("U4", "C", "4.8 12")];
  const across = [track("A", "0 5", "9 5"), track("A", "9 5", "9 11")];
  const short = [track("A", "0 5", "0 7"), track("A", "0 7", "5 7")];
  const file = board(...part, ...others, ...across, ...short, track("C", "4.8 0", "4.8 12"));
  const gone = ["0 5>9 5", "9 5>9 11", "0 5>0 7", "0 7>5 7"];
  expect(ripUpSet(file, null, { near: "J3" }).map(({ uuid }) => uuid)).toEqual(gone);
  expect([...copperServing(file, new Set(["J3"]))].sort()).toEqual(gone.toSorted());
});

test("heat vias go with their pad also where tracks that join others meet on it, but not one that these lead to", () => {
  const pads = [
    pad("U1", "A", "5 0", 4),
    pad("C1", "A", "0 0"),
    pad("C2", "A", "10 0"),
    zone("A", "In1.Cu", square(0, -5, 10)),
  ];
  const joining = [track("A", "0 0", "4 0"), track("A", "4 0", "10 0")];
  const file = board(...pads, ...joining, via("A", "4 0"), via("A", "4 1.5"), via("A", "6 1.5"));
  expect([...copperServing(file, new Set(["U1"]))]).toEqual(["via 4 1.5", "via 6 1.5"]);
});

test("what others between a part's pads have begun, and vias that wait there, stay when it moves", () => {
  const module = [pad("U1", "A", "0 0"), pad("U1", "B", "20 0"), pad("U1", "A", "20 20")];
  const file = board(...module, pad("C1", "A", "10 10"), track("A", "10 10", "12 10"), via("A", "4 2"));
  expect([...copperServing(file, new Set(["U1"]))]).toEqual([]);
});

test.each([
  ["thin tracks that only lead from via to via then", 0.3, ["1 -3>1 -1", "1 -1>0 0", "1 -1>2 0", "via 0 0", "via 2 0"]],
  ["nothing that carries a current beside the rest", 1.5, ["1 -3>1 -1"]],
])("a part that two vias lead to takes along %s", (_, width, uuids) => {
  const through = 'thru_hole circle (drill 0.5) (layers "*.Cu")';
  const pads = [pad("U1", "A", "1 -3"), pad("R3", "A", "-6 0", 1, through), pad("R4", "A", "10 0", 1, through)];
  const below = ["-6 0", "0 0", "2 0"].map((from, i, all) =>
    track("A", from, all[i + 1] ?? "10 0", { width: 1.5, layer: "B.Cu" }),
  );
  const ways = [track("A", "1 -3", "1 -1"), track("A", "1 -1", "0 0", { width }), track("A", "1 -1", "2 0", { width })];
  const file = board(...pads, ...below, ...ways, via("A", "0 0"), via("A", "2 0"));
  expect([...copperServing(file, new Set(["U1"]))]).toEqual(uuids);
});

test.each([
  [
    "a branch off what joins two others",
    [track("A", "0 0", "5 0"), track("A", "5 0", "9 0"), track("A", "5 0", "5 3"), track("A", "5 3", "5 5")],
    ["5 0>5 3", "5 3>5 5"],
  ],
  [
    "the ways from both sides",
    [track("A", "0 0", "2 2"), track("A", "2 2", "5 5"), track("A", "5 5", "9 0"), track("A", "0 0", "9 0")],
    ["2 2>5 5", "0 0>2 2", "5 5>9 0"],
  ],
  ["no track by which others are joined at its pad", [track("A", "0 0", "5 5"), track("A", "5 5", "9 0")], []],
  [
    "all of a way, where a piece of it is shorter than it is wide",
    [
      track("A", "0 0", "3 3"),
      track("A", "3 3", "3.14 3"),
      track("A", "3.14 3", "3.14 5"),
      track("A", "3.14 5", "5 5"),
    ],
    ["0 0>3 3", "3 3>3.14 3", "3.14 3>3.14 5", "3.14 5>5 5"],
  ],
  [
    "a via to the plane, but not those of others",
    [
      ...[track("A", "5 5", "6 5"), track("A", "6 5", "7 5"), via("A", "7 5"), track("A", "5 5", "4 5")],
      ...[via("A", "4 5"), track("A", "4 5", "0 0"), zone("A", "In1.Cu", square(0, 0, 9))],
    ],
    ["5 5>6 5", "6 5>7 5", "via 7 5", "5 5>4 5"],
  ],
  [
    "a via at its pad, but not one by which another reaches the plane",
    [
      ...[via("A", "5.4 5"), via("A", "4.6 5"), track("A", "4.6 5", "0 0", { layer: "B.Cu" }), via("A", "0 0")],
      zone("A", "In1.Cu", square(0, 0, 9)),
    ],
    ["via 5.4 5"],
  ],
  [
    "a via in its pad and one at its track, but not one beside them that joins planes",
    [
      ...[via("A", "5 5.2"), track("A", "5 5", "5 7"), via("A", "5 7"), via("A", "5.5 5")],
      ...["In1.Cu", "In2.Cu"].map((layer) => zone("A", layer, square(0, 0, 9))),
    ],
    ["via 5 5.2", "5 5>5 7", "via 5 7"],
  ],
])("of its own net a part that moves takes along %s", (_, copper, uuids) => {
  const file = board(pad("U1", "A", "0 0"), pad("C5", "A", "9 0"), pad("R3", "A", "5 5"), ...copper);
  expect([...copperServing(file, new Set(["R3"]))].sort()).toEqual([...uuids].sort());
});

test.each([
  [
    "a stub",
    [track("A", "0 0", "3 0"), track("A", "3 0", "5 2"), track("A", "5 2", "5 6")],
    ["5 2>5 6", "3 0>5 2", "0 0>3 0"],
  ],
  [
    "a track that another leaves in its middle",
    [track("A", "0 0", "5 0"), track("A", "2 0", "2 9"), pad("U2", "A", "2 9"), pad("U3", "A", "5 0")],
    [],
  ],
  ["a track that only crosses a pad", [track("A", "-3 0", "3 0")], ["-3 0>3 0"]],
  ["a via on one layer", [track("A", "0 0", "5 0"), pad("U2", "A", "5 0"), via("A", "2 0")], ["via 2 0"]],
  [
    "a via between layers",
    [
      pad("U2", "A", "9 0", 1, THROUGH),
      track("A", "0 0", "5 0"),
      via("A", "5 0"),
      track("A", "5 0", "9 0", { layer: "B.Cu" }),
    ],
    [],
  ],
  [
    "a via into a plane without fill",
    [track("A", "0 0", "5 0"), via("A", "5 0"), zone("A", "In1.Cu", square(4, -1, 2))],
    [],
  ],
  [
    "a via beside the plane's fill",
    [
      track("A", "0 0", "5 0"),
      via("A", "5 0"),
      zone("A", "In1.Cu", square(4, -1, 2), `(filled_polygon (layer "In1.Cu") (pts ${square(4, 0.5, 0.4)}))`),
    ],
    ["via 5 0", "0 0>5 0"],
  ],
  [
    "a via whose ring reaches the plane's fill",
    [
      track("A", "0 0", "5 0"),
      via("A", "5 0"),
      zone("A", "In1.Cu", square(4, -1, 2), `(filled_polygon (layer "In1.Cu") (pts ${square(4, 0.2, 2)}))`),
    ],
    [],
  ],
  [
    "vias in one place",
    [
      track("A", "0 0", "5 0"),
      via("A", "5 0"),
      via("A", "5.1 0"),
      track("A", "5 0", "9 0", { layer: "B.Cu" }),
      pad("U2", "A", "9 0", 1, THROUGH),
    ],
    ["via 5.1 0"],
  ],
  [
    "a track below a wider one",
    [
      track("A", "0 0", "9 0", { width: 0.5 }),
      track("A", "0 0", "5 0", { id: "thin" }),
      track("A", "5 0", "5 5"),
      ...[pad("U2", "A", "9 0"), pad("U3", "A", "5 5")],
    ],
    ["thin"],
  ],
  [
    "a track that goes on a little past the one it lies on",
    [
      track("A", "0 0", "4.2 0", { width: 0.5, id: "long" }),
      track("A", "0 0", "4 0", { width: 0.5 }),
      track("A", "4 0", "4 5", { width: 0.5 }),
      pad("U2", "A", "4 5"),
    ],
    ["long"],
  ],
  [
    "what leads to a via that only a track within it leaves",
    [
      track("A", "0 0", "5 0", { id: "way" }),
      via("A", "5 0", { id: "via" }),
      track("A", "5 0", "5.2 0", { layer: "B.Cu", id: "within" }),
    ],
    ["within", "via", "way"],
  ],
  [
    "stacked vias",
    [
      track("A", "0 0", "5 0"),
      via("A", "5 0", { layers: '"F.Cu" "In1.Cu"', id: "top" }),
      via("A", "5 0", { layers: '"In1.Cu" "B.Cu"', id: "low" }),
      track("A", "5 0", "9 0", { layer: "B.Cu" }),
      pad("U2", "A", "9 0", 1, THROUGH),
    ],
    [],
  ],
])("cleaning up leaves or takes %s", (_, items, gone) => {
  const plan = cleanupSet(board(pad("U1", "A", "0 0"), ...items), ["A"]);
  expect(plan.remove.map(({ uuid }) => uuid)).toEqual(gone);
  expect(plan.extend).toEqual([]);
});

test("cleaning up merges no tracks over a pad where several parts have one reference, as those that nobody has annotated", () => {
  const places = ["0 0", "5 0", "9 0", "9 9"];
  const tracks = places.slice(1).map((to, i) => track("A", places[i]!, to));
  const file = board(...places.map((at) => pad("REF**", "A", at)), ...tracks);
  expect(cleanupSet(file, ["A"])).toEqual({ remove: [], extend: [], notes: [] });
});

test("cleaning up parts a track whose middle a short one joins, both of whose ends touch it, unless it is locked", () => {
  const items = (more: string) => [
    ...[track("A", "0 0", "9 9", { width: 0.5 }).replace("(width", `${more} (width`), pad("U2", "A", "9 9")],
    ...[track("A", "5 5", "5 5.6", { width: 0.5 }), via("A", "5 5.6")],
    ...[track("A", "5 5.6", "5 20", { layer: "B.Cu" }), pad("U3", "A", "5 20", 1, THROUGH)],
  ];
  const plan = (more = "") => cleanupSet(board(pad("U1", "A", "0 0"), ...items(more)), ["A"]);
  const parted = { item: { uuid: "0 0>9 9" }, start: [0, 0], end: [5, 5], rest: [[9, 9]] };
  expect(plan()).toMatchObject({ remove: [], extend: [parted], notes: [] });
  const note = expect.stringMatching(/^the track end at 5, 5 joins the middle of a track /);
  expect(plan("(locked yes)")).toEqual({ remove: [], extend: [], notes: [note] });
});

test.each<[string, string[], string[]]>([
  ["the longer of two ways", [pad("U2", "A", "9 0")], ["0 0>0 3", "0 3>9 3", "9 3>9 0"]],
  ["none that a pad lies on", [pad("U2", "A", "9 0"), pad("U3", "A", "4 3")], ["0 0>9 0"]],
  ["none that is in a plane", [pad("U2", "A", "9 0"), zone("A", "F.Cu", square(-1, 2, 2))], ["0 0>9 0"]],
  ["a ring that leads to no pad", [], ["0 0>9 0", "0 0>0 3", "0 3>9 3", "9 3>9 0"]],
])("cleaning up takes of a ring whose tracks are all spare %s", (_, items, gone) => {
  const ring = [track("A", "0 0", "9 0"), track("A", "0 0", "0 3"), track("A", "0 3", "9 3"), track("A", "9 3", "9 0")];
  const file = board(pad("U1", "A", "0 0"), ...items, ...ring);
  expect(cleanupSet(file, ["A"]).remove).toEqual([]);
  const { remove } = cleanupSet(file, ["A"], new Set(), () => true);
  expect(remove.map(({ uuid }) => uuid).sort()).toEqual(gone.sort());
});

test("cleaning up merges what runs on straight and drops tiny segments that join nothing", () => {
  const ends = [pad("U1", "A", "0 0"), pad("U2", "A", "9 0")];
  const two = [...ends, track("A", "0 0", "4 0"), track("A", "9 0", "4 0")];
  expect(cleanupSet(board(...two), ["A"])).toMatchObject({
    remove: [{ uuid: "9 0>4 0" }],
    extend: [{ item: { uuid: "0 0>4 0" }, start: [0, 0], end: [9, 0] }],
  });
  const joint = [track("A", "4 0", "4 5"), pad("U3", "A", "4 5")];
  expect(cleanupSet(board(...two, ...joint), ["A"])).toMatchObject({ remove: [], extend: [] });

  const tiny = [track("A", "0 0", "4 0"), track("A", "4 0", "4.03 0.01"), track("A", "4.03 0.01", "9 0")];
  expect(cleanupSet(board(...ends, ...tiny), ["A"]).remove).toMatchObject([{ uuid: "4 0>4.03 0.01" }]);
  const thin = { width: 0.02 };
  const link = [
    track("A", "0 0", "4 0", thin),
    track("A", "4 0", "4.04 0.01", thin),
    track("A", "4.04 0.01", "9 0", thin),
  ];
  expect(cleanupSet(board(...ends, ...link), ["A"])).toMatchObject({
    remove: [],
    notes: ["a 0.041 mm segment at 4, 0 joins copper that meets nowhere else; kept"],
  });
});

test("cleaning up cuts back what goes on past the last copper that leaves it", () => {
  const branch = [track("A", "2 0", "2 9"), pad("U2", "A", "2 9")];
  expect(cleanupSet(board(pad("U1", "A", "0 0"), track("A", "5 0", "0 0"), ...branch), ["A"])).toMatchObject({
    remove: [],
    extend: [{ item: { uuid: "5 0>0 0" }, start: [2, 0], end: [0, 0], loose: true }],
  });
  const across = [track("A", "2 -5", "2 9"), pad("U2", "A", "2 9"), pad("U3", "A", "2 -5")];
  expect(cleanupSet(board(pad("U1", "A", "0 0"), track("A", "5 0", "0 0"), ...across), ["A"])).toMatchObject({
    remove: [],
    extend: [{ item: { uuid: "5 0>0 0" }, start: [2, 0], end: [0, 0], loose: true }],
    notes: [],
  });
  // two on top of each other, each of whose ends meets the other
  const wide = { width: 0.5 };
  const doubled = [
    ...[track("A", "0 0", "4 0", wide), track("A", "4 0", "4 0.8", wide), track("A", "4.01 0.75", "4.01 0.05", wide)],
    ...[track("A", "4.01 0.05", "3 0", wide), track("A", "4.01 0.35", "9 0.35", wide), pad("U2", "A", "9 0.35")],
  ];
  const plan = cleanupSet(board(pad("U1", "A", "0 0"), ...doubled), ["A"]);
  expect(plan.remove.map(({ uuid }) => uuid)).toContain("4.01 0.75>4.01 0.05");
  expect(plan.extend).toMatchObject([{ item: { uuid: "4 0>4 0.8" }, start: [4, 0], end: [4, 0.35] }]);
});

test("cleaning up leaves a wide track without a length where it alone joins two others", () => {
  const ways = [track("A", "0 0", "4 0"), track("A", "4.5 0", "9 0"), track("A", "4.25 0", "4.25 0", { width: 1 })];
  const plan = cleanupSet(board(pad("U1", "A", "0 0"), pad("U2", "A", "9 0"), ...ways), ["A"]);
  expect(plan).toMatchObject({
    remove: [],
    extend: [],
    notes: [expect.stringContaining("a 0 mm segment at 4.25, 0 joins")],
  });
});

test("cleaning up parts two tracks that leave one pad on top of each other", () => {
  const items = [pad("U1", "A", "0 0"), pad("U2", "A", "4 5"), pad("U3", "A", "9 0")];
  const tracks = [track("A", "0 0", "4 0"), track("A", "4 0", "4 5"), track("A", "0 0", "9 0")];
  expect(cleanupSet(board(...items, ...tracks), ["A"])).toMatchObject({
    remove: [],
    extend: [{ item: { uuid: "0 0>9 0" }, start: [4, 0], end: [9, 0] }],
  });
  // one of two that are the same goes
  const twins = [track("A", "0 0", "4 0"), track("A", "4 0", "0 0"), track("A", "4 0", "4 5")];
  expect(cleanupSet(board(...items.slice(0, 2), ...twins), ["A"])).toMatchObject({
    remove: [{ uuid: "0 0>4 0" }],
    extend: [],
  });
});

test("vias go where they fit", () => {
  const size = { size: 0.6, drill: 0.3 };
  const file = board(
    pad("U1", "A", "0 0", 1),
    pad("U2", "A", "9 0", 3),
    pad("U3", "A", "29 0").replace("(size 1 1)", "(size 1 3.6)"),
    ...["B", "C"].map((net, i) => pad("U4", net, `${28 + 2 * i} 0`).replace("(size 1 1)", "(size 0.6 3.6)")),
    track("A", "0 20", "10 20"),
    track("B", "4 21", "6 21"),
  );
  const near = (pad: string) => viaNear(file, obstacles(file), "A", pad, { within: 1, ...size }, rules);
  expect(near("U1.1")).toEqual([-0.8, 0]);
  expect(near("U2.1")).toEqual([9, 0]);
  // a long pad, measured from its edge
  expect(near("U3.1")).toEqual([29, -2.1]);
  const along = { net: "A", offset: 1, pitch: 2 };
  const fence = stitchAlong(file, obstacles(file), "GND", along, size, rules);
  expect(fence).toMatchObject({ skipped: [{ net: "B" }, { net: "B" }], spots: { length: 10 } });
  expect(fence.spots.slice(0, 2)).toEqual([
    [0, 19],
    [0, 21],
  ]);
  const field: Point[] = [
    [30, 0],
    [40, 0],
    [40, 10],
    [30, 10],
  ];
  expect(stitchArea(obstacles(file), "GND", field, 2, size, rules).spots).toHaveLength(25);
  // A strip narrower than the pitch has one row, in its middle.
  const strip = field.map(([x, y]): Point => [x, y && 0.8]);
  expect(stitchArea(obstacles(file), "GND", strip, 2, size, rules).spots.map(([, y]) => y)).toEqual(Array(5).fill(0.4));
});

test("the outline is a polygon when its drawings close", () => {
  const line = (from: string, to: string) => `(gr_line (start ${from}) (end ${to}) (layer "Edge.Cuts"))`;
  const sides = [line("0 0", "9 0"), line("9 5", "0 5"), line("9 5", "9 0")];
  const closed = [...sides, line("0 0.00005", "0 5")];
  const corners = [
    [0, 0],
    [9, 0],
    [9, 5],
    [0, 5],
  ];
  const circle = (x: number) => `(gr_circle (center ${x} 3) (end ${x + 1} 3) (layer "Edge.Cuts"))`;
  expect(outlinePolygon(board(...closed))).toEqual(corners);
  expect(outlinePolygon(board(...sides))).toBeNull();
  expect(outlinePolygon(board(circle(3), ...closed))).toEqual(corners);
  expect(outlinePolygon(board(...closed, circle(20)))).toBeNull();

  const notch = ["9 2 7 2", "7 2 7 4", "7 4 9 4"].map((way) => way.split(" "));
  const jack = notch.map(([x1, y1, x2, y2]) => `(fp_line (start ${x1} ${y1}) (end ${x2} ${y2}) (layer "Edge.Cuts"))`);
  const gapped = [...sides.slice(0, 2), line("0 0", "0 5"), line("9 0", "9 2"), line("9 4", "9 5")];
  const notched = board(...gapped, `(footprint "L:Jack" (layer "F.Cu") (at 0 0) ${jack.join("")})`);
  expect([outlinePolygon(notched), wholeOutline(notched)?.length], "with the notch of a jack").toEqual([null, 8]);
});
