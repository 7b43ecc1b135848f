import { parseCst } from "@gavrovesk/kicad/cst";
import {
  antennaFineMesh,
  drawingRings,
  EM_ANTENNA_MESH,
  type EmAntennaSpec,
  type EmFeedSpec,
  emAntennaModel,
  emFeedModel,
  emLeftCopper,
  emToBoard,
  outerEdge,
  padRings,
  polyArea,
  quarterWave,
  type StackPly,
} from "@gavrovesk/kicad/em";
import { expect, test } from "vitest";
import { boardOf, corners, filled, part, THROUGH, track, via } from "./copper.js";

const copper = (name: string): StackPly => ({ kind: "copper", name, thickness: 0.035 });
const ply = (name: string, thickness: number): StackPly => ({
  kind: "dielectric",
  name,
  thickness,
  er: 4.2,
  tand: 0.02,
});
const stack = [
  ...[copper("F.Cu"), ply("one", 0.2), copper("In1.Cu"), ply("two", 1), copper("In2.Cu"), ply("three", 0.2)],
  copper("B.Cu"),
];
const common = { stack, ground: (net: string) => net === "GND", band: { start: 2.4e9, stop: 2.5e9 } };
const outline = '(gr_rect (start 0 0) (end 40 20) (layer "Edge.Cuts"))';
const plane = (layer: string, x2 = 40) => filled("GND", layer, "plane", 0, 0, x2, 20);

// Feeds

const feedOf = (items: string[], spec: Partial<EmFeedSpec> = {}) =>
  emFeedModel(boardOf(outline, ...items), { net: "RF", ...common, ...spec });
const line = (layer = "F.Cu") => [
  part("J1", "10 10", ["RF", "0 0", 1, layer === "F.Cu" ? undefined : 'smd rect (layers "B.Cu")']),
  part("U1", "20 10", ["RF", "0 0", 1, layer === "F.Cu" ? undefined : 'smd rect (layers "B.Cu")']),
  track("RF", "10 10", "20 10", { width: 0.3, layer }),
];

test("a feed over solid ground is modelled down to that ground, from the IC on", () => {
  const model = feedOf([...line(), plane("In1.Cu"), via("GND", "15 11"), via("OTHER", "15 9"), via("GND", "15 12.2")]);
  expect(Object.keys(model).join(" ")).toBe(
    "schema kind net ends origin region footprint layers plies floor air copper vias ports feed pads mesh band field " +
      "notes left leftOut stats",
  );
  expect(model).toMatchObject({
    ends: ["U1.1", "J1.1"],
    origin: [15, 10],
    region: { x1: 7.7, y1: 7.7, x2: 22.3, y2: 12.3 },
    layers: [{ name: "F.Cu", z: 0 }],
    plies: [{ name: "one", top: 0, bottom: -0.2, er: 4.2, tand: 0.02 }],
    floor: { name: "In1.Cu", z: -0.2 },
    air: { above: 1.5, below: 0 },
    vias: [{ at: [0, -1], radius: 0.15, top: 0, bottom: -0.2, net: "GND", role: "ground", source: "via" }],
    ports: [
      { name: "U1.1", pad: "U1.1", at: [5.5, 0], width: 1, top: 0, bottom: -0.2, ohms: 50 },
      { name: "J1.1", at: [-5.5, 0] },
    ],
    feed: [
      {
        layer: "F.Cu",
        width: 0.3,
        pts: [
          [5, 0],
          [-5, 0],
        ],
      },
    ],
    band: { start: 2.4e9, stop: 2.5e9, points: 9 },
    field: { f: 2.45e9 },
    stats: { length: 10, width: 0.3, vias: 1 },
  });
  expect(model.left.slice(3)).toEqual([
    "The layers past In1.Cu: In1.Cu is ground under 100% of the board next to the feed and all of the feed, so it is modeled as a conducting floor",
    "Copper more than 1.8 mm from the feed: the region's sides and top are conducting walls",
  ]);
  expect(emToBoard(model, model.ports[0].at)).toEqual([20.5, 10]);
  expect(feedOf([...line(), plane("In1.Cu")], { ends: ["J1.1", "U1.1"] }).ends).toEqual(["J1.1", "U1.1"]);
});

test("what a floor replaces can be drawn beside the model", () => {
  const items = [...line(), plane("In1.Cu"), plane("In2.Cu"), track("X", "12 10", "14 10", { layer: "B.Cu" })];
  const left = emLeftCopper(boardOf(outline, ...items), feedOf(items));
  expect(left.map(({ layer, source, role }) => `${layer} ${source} ${role}`)).toEqual([
    "B.Cu track other",
    "In2.Cu zone plane other",
  ]);
});

test.each([
  [
    "a plane that ends",
    [...line(), plane("In1.Cu", 22), plane("B.Cu")],
    "In1.Cu is ground under 100% of the board next to the feed",
    true,
  ],
  [
    "a plane with a gap",
    [...line(), plane("In1.Cu", 20.6), plane("B.Cu")],
    "In1.Cu is ground under 96% of the board next to the feed: the whole stack is modeled",
    false,
  ],
  [
    "a stub's via goes through the plane",
    [
      ...[...line(), via("RF", "15 10"), plane("B.Cu")],
      // Two fills with an opening of 0.8 mm between them.
      ...[filled("GND", "In1.Cu", "a", 0, 0, 14.6, 20), filled("GND", "In1.Cu", "b", 15.4, 0, 40, 20)],
      ...[filled("GND", "In1.Cu", "c", 14.6, 0, 15.4, 9.6), filled("GND", "In1.Cu", "d", 14.6, 10.4, 15.4, 20)],
    ],
    "In1.Cu is ground under 96% of the board next to the feed, not under all of the feed: the whole stack is modeled",
    false,
  ],
])("%s", (_, items, note, hasFloor) => {
  const model = feedOf(items);
  expect(model.floor !== null).toBe(hasFloor);
  if (hasFloor) expect(model.left.join()).toContain(note);
  else {
    expect(model.notes[0]).toBe(note);
    expect(model).toMatchObject({ air: { below: model.air.above }, layers: { length: 4 }, plies: { length: 3 } });
  }
});

test("a feed's model follows it round a corner", () => {
  const ends = [part("J1", "3 3", ["RF", "0 0"]), part("U1", "20 16", ["RF", "0 0"])];
  const others = [track("X", "16 3", "16 8"), track("Y", "3 12", "8 12")];
  const model = feedOf([...ends, ...others, track("RF", "3 3", "20 3"), track("RF", "20 3", "20 16"), plane("In1.Cu")]);
  expect(polyArea({ outer: model.walls!, holes: [] })).toBeLessThan(0.5 * 20 * 16);
  expect(polyArea({ outer: model.footprint, holes: [] })).toBeCloseTo(polyArea({ outer: model.walls!, holes: [] }), 6);
  expect(model.copper.filter(({ role }) => role === "other").map(({ net }) => net)).toEqual(["X"]);
  expect(model.floor?.name).toBe("In1.Cu");
});

test.each([
  ["bridges a solder jumper", "X", "other nets"],
  ["is a printed antenna's", "", "pads without a net"],
])("the copper that %s is left out, as it would join the feed to more than its line", (_, other, joined) => {
  const bridge = '(fp_rect (start 0 -0.2) (end 1.5 0.2) (stroke (width 0)) (fill solid) (layer "F.Cu"))';
  const jumper = part("J1", "10 10", ["RF", "0 0"], [other, "1.5 0"]).replace(/\)$/, `${bridge})`);
  const { copper, notes } = feedOf([jumper, ...line().slice(1), plane("In1.Cu")]);
  expect(copper.map(({ source }) => source)).not.toContain("J1 drawing");
  expect(notes).toContain(`The copper drawn in J1 is left out: it joins RF to ${joined}`);
});

test("a branch that goes on beyond the model ends open, and a short one is in it whole", () => {
  const reach = (length: number) => {
    const items = [...line(), track("RF", "15 10", `15 ${10 + length}`, { width: 0.3 }), plane("In1.Cu")];
    const board = boardOf('(gr_rect (start 0 0) (end 40 80) (layer "Edge.Cuts"))', ...items);
    const { copper, region, origin, notes } = emFeedModel(board, { net: "RF", ...common });
    const ys = copper
      .filter(({ role }) => role === "signal")
      .flatMap(({ outer }) => outer.map(([, y]) => origin[1] - y));
    return [Math.max(...ys).toFixed(2), region.y2.toFixed(2), notes.find((note) => note.startsWith("Stubs"))];
  };
  expect(reach(5)).toEqual(["15.15", "16.95", "Stubs on RF: 5 mm"]);
  expect(reach(20)[2]).toMatch(/^Stubs on RF: 20 mm\. So long a stub reflects/);
  expect(reach(55)).toEqual(["11.38", "12.30", "Stubs on RF: 55 mm. The model cuts them off 0.99 mm from the feed"]);
});

test("a feed on the back copper is turned over, one that changes layers has no floor", () => {
  const back = feedOf([...line("B.Cu"), plane("In2.Cu")]);
  expect(back).toMatchObject({
    layers: [{ name: "B.Cu", z: 0 }],
    floor: { name: "In2.Cu", z: -0.2 },
    plies: [{ name: "three" }],
  });

  const through = feedOf([
    ...[part("J1", "10 10", ["RF", "0 0"]), track("RF", "10 10", "15 10"), via("RF", "15 10"), plane("In1.Cu", 12)],
    ...[
      track("RF", "15 10", "20 10", { layer: "B.Cu" }),
      part("U1", "20 10", ["RF", "0 0", 1, THROUGH]),
      plane("In2.Cu"),
    ],
  ]);
  expect(through.notes[0]).toBe("The feed changes layer (B.Cu, F.Cu): the whole stack is modeled");
  expect(through.vias.map(({ source, top, bottom, role }) => [source, top, bottom, role].join(" "))).toEqual([
    "via 0 -1.4 signal",
    "U1.1 0 -1.4 signal",
  ]);
  expect(through.ports.map(({ top, bottom }) => `${top} ${bottom}`)).toEqual(["0 -1.2", "0 -0.2"]);
});

test("at a coplanar line's ports the ground beside is joined to the ground below", () => {
  const beside = [filled("GND", "F.Cu", "left", 0, 0, 40, 9.28), filled("GND", "F.Cu", "right", 0, 10.72, 40, 20)];
  const items = [...line(), plane("In1.Cu"), ...beside, via("GND", "20.5 10.9")];
  const { vias, notes, ports } = feedOf(items);
  expect(ports.some(({ wall }) => wall)).toBe(false);
  // Farther from the ground below, the ports stand on ground that comes up to them.
  const raised = feedOf([...line(), plane("In2.Cu"), ...beside]).ports;
  expect(raised.map(({ bottom, wall }) => [bottom, wall])).toEqual(Array(2).fill([-1.2, { top: -0.375, width: 1.8 }]));
  expect(vias.map(({ source, at, role }) => `${source} ${at} ${role}`)).toEqual([
    "via 5.5,-0.9 ground",
    "U1.1 port 5.5,0.9 ground",
    "J1.1 port -5.5,-0.9 ground",
    "J1.1 port -5.5,0.9 ground",
  ]);
  expect(notes).toContain(
    "The model joins the ground beside U1.1 and J1.1 to the ground below: have vias there on the board",
  );
  // None outside the model's walls, nor one that they cut
  expect(feedOf(items, { margin: 0.5 }).vias).toEqual([]);
});

test.each([
  ["no ground below", [], 5.5],
  ["a hole where it would be joined to that", [via("X", "20.5 9")], 5.2],
])("a port with ground beside it on one side, and %s, stands on that beside", (_, below, x) => {
  const { ports, notes } = feedOf([...line(), filled("GND", "F.Cu", "left", 0, 0, 40, 9.28), ...below]);
  expect(ports).toMatchObject([
    { at: [x, 0], bottom: -0.15, strap: { top: -0.1, from: -0.95, to: 0.5 } },
    { at: [-5.5, 0], bottom: -0.15, strap: { top: -0.1, from: -0.5, to: 0.95 } },
  ]);
  expect(notes).toContain("U1.1's port stands on the ground beside it, 0.25 mm away");
});

test.each([
  ["down to the ground", 1, [-1.5, undefined]],
  ["aside, where the pad is narrow and the next layer far", 0.15, [-0.5625, { top: -0.375 }]],
])("a port with ground beside it on one side, and far below, takes the way that adds less: %s", (_, size, way) => {
  const ends = ["J1", "U1"].map((ref, i) => part(ref, `${10 + 10 * i} 10`, ["RF", "0 0", size]));
  const thick = [copper("F.Cu"), ply("one", 1.5), copper("In1.Cu"), ply("two", 0.1), copper("In2.Cu")];
  const beside = filled("GND", "F.Cu", "left", 0, 0, 40, 9.78 - size / 2);
  const items = [...ends, track("RF", "10 10", "20 10", { width: size }), plane("In1.Cu"), beside];
  const { ports } = feedOf(items, { stack: [...thick, ply("three", 0.1), copper("B.Cu")] });
  expect(ports.map(({ bottom, strap }) => [bottom, strap])).toMatchObject([way, way]);
});

test.each([
  ["between coplanar grounds the walls are near", 0.3, [0, 40, 0, 40], 7.7],
  ["a line with ground on one side only is open", 0.3, [0, 40, 0, 0], 5.9],
  ["so is one whose ground ends on the way", 0.3, [0, 16, 0, 16], 5.9],
  ["the margin begins at a wide track's edge", 2, [0, 40, 0, 40], 7.2],
])("%s", (_, width, [a1, a2, b1, b2], y1) => {
  const ends = line().slice(0, 2);
  const beside = [filled("GND", "F.Cu", "left", a1!, 0, a2!, 8.8), filled("GND", "F.Cu", "right", b1!, 11.2, b2!, 20)];
  expect(feedOf([...ends, track("RF", "10 10", "20 10", { width }), plane("In2.Cu"), ...beside]).region.y1).toBe(y1);
});

test("a port without ground under its pad's edge stands where the ground begins", () => {
  const ends = [part("J1", "10 10", ["RF", "0 0", 2, THROUGH]), part("U1", "20 10", ["RF", "0 0"])];
  const portOn = (from: number, drawnFrom = from, parts = ends) => {
    const ground = filled("GND", "In1.Cu", "plane", from, 0, 40, 20).replace(
      corners(from, 0, 40, 20),
      corners(drawnFrom, 0, 40, 20),
    );
    const model = feedOf([...parts, track("RF", "10 10", "20 10", { width: 0.3 }), ground]);
    const { at, width, bottom } = model.ports[1];
    return [emToBoard(model, at)[0], width, bottom, model.notes.find((note) => note.startsWith("J1.1's port"))];
  };
  expect(portOn(8)).toEqual([9.15, 1, -0.2, undefined]);
  expect(portOn(9.4)).toEqual([
    9.55,
    1,
    -0.2,
    "J1.1's port stands 0.4 mm in from the pad's edge, where ground begins under it: the copper outside it is solved as a stub, not as part of the line",
  ]);
  // Past a plated hole it stands on the track.
  expect(portOn(11.3)).toEqual([11.4, 0.3, -0.2, expect.stringContaining("stands 2.25 mm in")]);
  // However far a ground that is drawn round the hole keeps from it
  expect(portOn(11.85, 0)).toEqual([12, 0.3, -0.2, expect.stringContaining("stands 2.85 mm in")]);
  // Under a pad without a hole nothing parts the ground but what the feed lacks.
  expect(() => portOn(11.85, 0, [part("J1", "10 10", ["RF", "0 0", 2]), ends[1]!])).toThrow("No ground under J1.1");
  // Farther out the track without ground would be most of the answer.
  expect(() => portOn(11.8)).toThrow(
    /^No ground under J1\.1 on any layer, .*: draw a filled ground zone under the pad/,
  );
  // A corner of the pad over an opening, as a via's beside it makes one
  const halves = [filled("GND", "In1.Cu", "a", 0, 0, 40, 10.3), filled("GND", "In1.Cu", "b", 0, 10.3, 20.25, 20)];
  expect(emToBoard(feedOf([...line(), ...halves]), feedOf([...line(), ...halves]).ports[0].at)).toEqual([20.1, 10]);
});

test.each([
  ["RF's copper does not join two pads yet.", [part("U1", "1 1", ["RF", "0 0"])], {}],
  ["RF's copper does not join U1.1 and J9.1.", line(), { ends: ["U1.1", "J9.1"] as const }],
  [
    "On the board, U1.1 is on RF, not on ANT. If the schematic has it otherwise, update the board from the schematic.",
    line(),
    { net: "ANT", ends: ["U1.1", "J1.1"] as const },
  ],
  ["On the board, no pad is on ANT. If the schematic has it otherwise, ", line(), { net: "ANT" }],
  [
    "No ground under U1.1 on any layer, where the feed's port goes: draw a filled ground zone under the pad and the track that leaves it, at 20, 10.",
    line(),
    {},
  ],
  [
    "No ground under U1.1 on any layer, where the feed's port goes: the ground zones there have no fill: fill all zones in KiCad (B) and save the board.",
    [...line(), plane("In1.Cu").replace(/\(filled_polygon .*/s, ")")],
    {},
  ],
  [
    "where the feed's port goes: draw a filled ground zone under the pad",
    [...line(), plane("In1.Cu").replace(/\(filled_polygon .*/s, "(fill yes))")],
    {},
  ],
  [
    "where the feed's port goes: X keeps the ground zone away there, at 20, 10. Lead it past the pad, draw ground within 1 mm beside the pad, or name another of the net's pads (ends).",
    [
      ...[...line(), track("X", "20 5", "20 15", { layer: "In1.Cu" })],
      filled("GND", "In1.Cu", "plane", 0, 0, 15, 20).replace(corners(0, 0, 15, 20), corners(0, 0, 40, 20)),
    ],
    {},
  ],
  [
    "where the feed's port goes: AE1 is an antenna, and its maker's drawing says where it wants none. Leave that as it is",
    [
      part("J1", "10 10", ["RF", "0 0"]),
      part("AE1", "20 10", ["RF", "0 0"]),
      track("RF", "10 10", "20 10"),
      filled("GND", "In1.Cu", "a", 0, 0, 15, 20),
    ],
    {},
  ],
  // A zone's tip beside the pad is too narrow to stand on.
  ["No ground under U1.1 on any layer", [...line(), filled("GND", "F.Cu", "tip", 20.35, 0, 20.65, 9.28)], {}],
  [
    "The board has a stackup of 1 copper layers for its 4, and the model needs the heights between its layers: set them in KiCad (Board Setup › Physical Stackup).",
    line(),
    { stack: [copper("F.Cu")] },
  ],
])("a feed is refused: %s", (message, items, spec) => {
  expect(() => feedOf(items, spec)).toThrow(message);
});

test("a feed counts as unrouted where tracks are missing, not where the board lacks its net", () => {
  const refused = (net: string) => expect(() => feedOf([part("U1", "1 1", ["RF", "0 0"])], { net }));
  refused("RF").toThrow(expect.objectContaining({ code: "unrouted" }));
  refused("ANT").toThrow(expect.not.objectContaining({ code: "unrouted" }));
});

// Antennas

const antennaOf = (items: string[], spec: Partial<EmAntennaSpec>) =>
  emAntennaModel(boardOf(outline, ...items), { ...common, ...spec });
/** A monopole that leaves the ground plane's edge at x 20. */
const monopole = [
  ...[part("U1", "18 10", ["ANT", "0 0"]), track("ANT", "18 10", "25 10", { width: 0.5 })],
  ...[track("ANT", "25 10", "30 10", { width: 0.5 }), plane("In1.Cu", 20), plane("B.Cu", 20)],
];

test("an antenna in tracks has its board, its port down to the plane and an arm to tune", () => {
  const model = antennaOf(monopole, { net: "ANT", arm: 1 });
  expect(Object.keys(model).join(" ")).toBe(
    "schema kind antenna feed origin region footprint layers plies box copper vias ports extent keepout arm mesh band " +
      "farfield notes left leftOut stats",
  );
  expect(model).toMatchObject({
    antenna: { net: "ANT" },
    feed: "U1.1",
    layers: [{ name: "F.Cu" }, { name: "In1.Cu" }, { name: "B.Cu" }],
    plies: [
      { name: "one", top: 0, bottom: -0.2 },
      { name: "two + three", top: -0.2, bottom: -1.4 },
    ],
    ports: [{ top: 0, bottom: -0.2, width: 1 }],
    arm: {
      length: 6,
      width: 0.5,
      changed: 1,
      along: [1, 0],
      reach: { shorten: 4.75, lengthen: expect.closeTo(9.45, 1) },
    },
    band: { points: 11 },
    stats: { area: expect.closeTo(7.35, 1) },
  });
  expect(emToBoard(model, model.ports[0].at)).toEqual([17.5, 10]);
  expect(emToBoard(model, model.arm!.tip)).toEqual([31, 10]);
  expect(emToBoard(model, [model.extent.x2, model.extent.y2])).toEqual([31.25, 9.5]);
  expect(model.notes.slice(0, 2)).toEqual([
    "Plies with no copper between them in the region are modeled as one: 2 of 3",
    "Other copper inside the antenna's extent (13.75 × 1 mm): In1.Cu 2.5 mm² (18%), B.Cu 2.5 mm² (18%)",
  ]);
  expect(antennaOf(monopole, { net: "ANT", margin: 2 }).leftOut).toContain(
    "The copper's gaps and layers more than 2 mm from the antenna",
  );
});

test("a net tie to ground is an inverted F's short, not its feed", () => {
  const tie = (other: string) => {
    const drawn = part("NT1", "19 10", ["ANT", "0 0"], [other, "0 2"]);
    return [...monopole, drawn.replace(/\)$/, ' (net_tie_pad_groups "1, 2"))')];
  };
  expect(antennaOf(tie("GND"), { net: "ANT" }).feed).toBe("U1.1");
  expect(() => antennaOf(tie("RF"), { net: "ANT" })).toThrow("the one towards the radio: U1.1, NT1.1 (to RF).");
});

test("away from an antenna, small pads and vias of other nets are left out, and no hole stays for them", () => {
  const far = [
    part("R1", "5 5", ["A", "0 0"]),
    part("R2", "5 15", ["GND", "0 0"]),
    via("A", "5 5"),
    via("GND", "5 15"),
  ];
  const near = [part("R3", "18 8", ["A", "0 0"]), via("A", "18 8")];
  const { copper, vias } = antennaOf([...monopole, ...far, ...near], { net: "ANT", margin: 20 });
  expect(copper.flatMap(({ source }) => (source.startsWith("R") ? source : []))).toEqual(["R2.1", "R3.1"]);
  expect(vias.map(({ net }) => net)).toEqual(["GND", "A"]);
});

/** With an antenna drawn in its footprint. */
const printed = (footprint: string) => {
  const line = (from: number) => `(fp_line (start ${from} 0) (end ${from + 3} 0) (stroke (width 0.5)) (layer "F.Cu"))`;
  return footprint.replace(/\)$/, ` ${[0, 3, 6].map(line).join(" ")})`);
};

/** A printed antenna behind a series part L1, which the net FEED leads to. */
const chip = [
  ...[
    printed(part("AE1", "18 10", ["ANT", "0 0"], ["GND", "0 2"])),
    part("L1", "14 10", ["FEED", "-1 0"], ["ANT", "1 0"]),
  ],
  ...[
    track("ANT", "15 10", "18 10"),
    track("FEED", "13 10", "8 10"),
    part("U1", "8 10", ["FEED", "0 0"]),
    plane("B.Cu"),
  ],
];

test("pads without a number, and more of one number, leave the feed pad clear", () => {
  const antenna = part("AE1", "18 10", ["ANT", "0 0"], ["ANT", "1 0"], ["", "2 0"]);
  const renumbered = printed(antenna).replace('(pad "2"', '(pad "1"').replace('(pad "3"', '(pad ""');
  expect(antennaOf([renumbered, plane("B.Cu")], { footprint: "AE1" }).feed).toBe("AE1.1");
});

test.each([
  [0.6, []],
  [1.8, ["17.5 10.9", "17.5 9.1", "18 10.9", "18 9.1"]],
])("a printed antenna's port is as wide as the track of %s mm that feeds it", (width, foot) => {
  const antenna = printed(part("AE1", "18 10", ["ANT", "0 0"]));
  const model = antennaOf([antenna, track("ANT", "8 10", "18 10", { width }), plane("B.Cu")], { footprint: "AE1" });
  expect(model.ports).toMatchObject([{ width }]);
  const wide = model.copper.filter(({ source }) => source === "AE1.1").slice(1);
  const corners = wide.flatMap(({ outer }) => outer.map((at) => emToBoard(model, at).join(" ")));
  expect(corners.sort()).toEqual(foot);
});

test("the plated holes that an antenna's footprint winds through are the antenna's own", () => {
  const antenna = part("AE1", "18 10", ["ANT", "0 0"], ["", "6 0", 1, THROUGH], ["GND", "0 3", 1, THROUGH]);
  const { vias } = antennaOf([printed(antenna), plane("B.Cu", 19)], { footprint: "AE1", feed: "AE1.1" });
  expect(vias.map(({ source, role }) => `${source} ${role}`)).toEqual(["AE1.2 signal", "AE1.3 ground"]);
});

test("between coplanar grounds a printed antenna's port takes its current to them, not far down to the ground below", () => {
  const beside = [filled("GND", "F.Cu", "left", 0, 0, 19, 9.2), filled("GND", "F.Cu", "right", 0, 10.8, 19, 20)];
  const feed = track("ANT", "8 10", "18 10", { width: 1 });
  const items = [printed(part("AE1", "18 10", ["ANT", "0 0"])), feed, plane("B.Cu", 19), ...beside];
  const { ports, vias } = antennaOf(items, { footprint: "AE1" });
  expect(ports[0].wall).toEqual({ top: -0.4875, width: 2 });
  expect(vias.filter(({ source }) => source === "AE1.1 port")).toHaveLength(2);
});

test.each([
  [20, "Other copper keeps as far from AE1's as that needs, to within 25%"],
  [22.5, /^Copper on B.Cu comes within 0\.\d+ mm of AE1's at 2[23]\S*, 1[34]\S*, where that needs 1 mm free/],
  // the antenna's foot is on the area's edge, where nothing is wanted
  [20, "Other copper keeps as far from AE1's as that needs, to within 25%", 0.4999],
])("copper up to %s mm is held against the area that an antenna's drawing crosses out", (edge, note, left = 2) => {
  const sides = [`${left} -5) (end 12 5`, `${left} 5) (end 12 -5`];
  const crossed = sides.map((line) => `(fp_line (start ${line}) (stroke (width 0.1)) (layer "Dwgs.User"))`).join(" ");
  const hook = ["0 0) (end 9 0", "9 0) (end 9 4", "9 4) (end 5 4"]
    .map((line) => `(fp_line (start ${line}) (stroke (width 0.5)) (layer "F.Cu"))`)
    .join(" ");
  const antenna = part("AE1", "18 10", ["ANT", "0 0"]).replace(/\)$/, ` ${hook} ${crossed})`);
  expect(antennaOf([antenna, plane("B.Cu", edge)], { footprint: "AE1" }).notes).toContainEqual(
    typeof note === "string" ? note : expect.stringMatching(note),
  );
});

test("without its matching part a footprint antenna is fed at that part's pad", () => {
  const whole = antennaOf(chip, { footprint: "AE1" });
  expect(whole).toMatchObject({ feed: "AE1.1", arm: null });
  expect(whole).not.toHaveProperty("match");
  const open = antennaOf(chip, { footprint: "AE1", feed: "L1.2", omit: ["L1", "L1"] });
  expect(open.match).toEqual({ omit: ["L1"], port: "L1.2", net: "ANT", dropped: ["FEED"] });
  expect([...new Set(open.copper.map(({ source, role }) => `${source} ${role}`))]).toEqual([
    ...["track signal", "AE1.1 signal", "AE1.2 signal", "AE1 drawing signal", "L1.2 signal", "zone plane ground"],
    "plate ground",
  ]);
  expect(open.left[0]).toBe(
    "The matching parts L1, open: the model is the antenna as the network sees it, with the port at L1.2; the copper on FEED is left out",
  );
});

test.each([
  ["Name the antenna: its footprint, or the net its tracks are on.", {}],
  ["There is no footprint AE9 on the board.", { footprint: "AE9" }],
  ["There is no footprint L9 on the board.", { footprint: "AE1", omit: ["L9"] }],
  ["AE1 is the antenna: it cannot be left out as a matching part.", { footprint: "AE1", omit: ["AE1"] }],
  ["Name the port pad: the matching network’s antenna-side pad.", { footprint: "AE1", omit: ["L1"] }],
  ["There is no pad L1.7 on the board.", { footprint: "AE1", omit: ["L1"], feed: "L1.7" }],
  ["U1.1 is not on one of the parts left out (L1).", { footprint: "AE1", omit: ["L1"], feed: "U1.1" }],
  ["Only an antenna drawn in tracks can have its arm changed in the model.", { footprint: "AE1", arm: 1 }],
  ["ANT has no open track end to lengthen.", { net: "ANT", arm: 1 }],
  ["NONE has no copper on the board.", { net: "NONE" }],
  ["the one towards the radio: L1.1 (to ANT), U1.1.", { net: "FEED" }],
  ["There is no pad AE1.9 on the board.", { net: "ANT", feed: "AE1.9" }],
  ["U1.1 is on FEED, which is not the antenna's: name AE1.1, L1.2.", { net: "ANT", feed: "U1.1" }],
])("an antenna is refused: %s", (message, spec) => {
  expect(() => antennaOf(chip, spec)).toThrow(message);
});

test("a part that radiates by its body is refused, also at the end of its net", () => {
  const ceramic = chip.map((item) =>
    item.replace(/ \(fp_line.*/, ' (descr "2.4 GHz, 1 dBi, https://maker.example/at.pdf"))'),
  );
  const toPad = [part("C1", "30 4", ["ANT", "0 0"]), track("ANT", "18 10", "30 4")];
  for (const [items, spec] of [
    [ceramic, { footprint: "AE1" }],
    [ceramic, { net: "ANT", feed: "L1.2" }],
    // The end of a track that is left over, also far from any pad, is no arm.
    [[...ceramic, ...toPad, track("ANT", "24 7", "24 7.3")], { net: "ANT", feed: "L1.2" }],
  ] as const)
    expect(() => antennaOf([...items], spec)).toThrow(
      /^AE1 is only pads .* as its maker's drawing shows \(https:\/\/maker\.example\/at\.pdf\), and find/,
    );
  // Whatever its reference, a bare antenna has no match inside it, as a module has.
  const told = (ref: string) => () =>
    antennaOf(
      ceramic.map((item) => item.replaceAll("AE1", ref)),
      { footprint: ref },
    );
  expect(told("E1")).toThrow(/and find its matching network/);
  expect(told("U7")).toThrow(/\. Its antenna is matched inside it\.$/);
  // An arm that leaves its pad is an antenna in tracks.
  const whip = [...ceramic, track("ANT", "18 10", "30 4")];
  // A part to ground is no way to the radio.
  const shunt = part("C1", "15 8", ["ANT", "0 0"], ["GND", "0 -1"]);
  const { arm, feed } = antennaOf([...whip, shunt], { net: "ANT" });
  expect([feed, arm]).toEqual(["L1.2", expect.objectContaining({ length: expect.closeTo(13.4, 1) })]);
  // Its tracks are joined where their copper overlaps.
  const pieces = [track("ANT", "18 10", "24 7"), track("ANT", "24.15 7", "30 4")];
  expect(antennaOf([...ceramic, ...pieces, shunt], { net: "ANT" }).arm!.length).toBeCloseTo(6.6, 1);
  expect(() => antennaOf(whip, { footprint: "AE1" })).toThrow(
    "AE1 is only pads, and the antenna is the tracks that leave it: analyze their net, ANT, in place of AE1.",
  );
});

test("a module with its own antenna has none on the board, nor has a chip whose supply ends in a pour", () => {
  const supplied = part("U2", "18 10", ["+3V3", "0 0"], ["IO1", "2 0"]).replace(
    '(net "+3V3")',
    '$& (pintype "power_in")',
  );
  const area = `(zone (layers "F&B.Cu") (keepout (tracks not_allowed) (copperpour not_allowed)) (polygon ${corners(16, 0, 20, 5)}))`;
  const module = supplied.replace("L:P", "RF_Module:ESP32-S3-WROOM-1").replace(/\)$/, ` ${area})`);
  const [supply, io] = [track("+3V3", "18 10", "30 4"), track("IO1", "20 10", "30 16")];
  const chosen = { footprint: "U2" };
  expect(() => antennaOf([module, supply, io], chosen)).toThrow(
    /^U2 is a module that carries its antenna itself: .* the free area round its antenna, which the layout checks judge\.$/,
  );
  const named = module.replace('"U2"', '"WIFI1"');
  expect(() => antennaOf([named, supply, io], { footprint: "WIFI1" })).toThrow("WIFI1 is a module that carries");
  const chip = supplied.replace("L:P", "Package_DFN_QFN:QFN-48");
  expect(() => antennaOf([chip, supply], chosen)).toThrow("U2 is no antenna: name the antenna’s own part, or the net");
  expect(() => antennaOf([chip, supply, io], chosen)).toThrow("analyze their net, IO1, in place of U2.");
});

test("an arm can't be shortened away, and an antenna needs ground under its port", () => {
  expect(() => antennaOf(monopole, { net: "ANT", arm: -4.9 })).toThrow(
    "The arm's end segment is 5 mm: it cannot be shortened by 4.9 mm.",
  );
  const area = `(zone (name "KO_ANT") (layer "B.Cu") (keepout (copperpour not_allowed)) (polygon ${corners(17, 0, 40, 20)}))`;
  const bare = monopole.slice(0, 3);
  for (const [items, way] of [
    [bare, "Draw a filled ground zone under the pad, up to there."],
    [[...bare, area.replace("B.Cu", "F.Cu")], "Draw a filled ground zone under the pad, up to there."],
    [[...bare, plane("B.Cu").replace(/\(filled_polygon .*/s, ")")], "The ground zones there have no fill: fill all"],
    [[...bare, area], "The rule area KO_ANT keeps ground away there: draw it anew so that it ends before"],
    [[...bare, part("J1", "0 0", ["X", "0 0"]).replace(/\)$/, `${area})`)], "J1's keepout keeps ground away there"],
  ] as const)
    expect(() => antennaOf([...items], { net: "ANT" })).toThrow(
      `No ground under U1.1's port (its edge at 17.5, 10) on another layer: the port runs from the feed pad down to a ground plane under it. ${way}`,
    );
});

// Shapes and sizes

test.each([
  ['(gr_circle (center 0 0) (end 2 0) (stroke (width 0.2)) (fill yes) (layer "F.Cu"))', [48]],
  ['(gr_circle (center 0 0) (end 2 0) (stroke (width 0)) (fill no) (layer "F.Cu"))', []],
  ['(fp_line (start 0 0) (end 2 0) (width 0.2) (layer "F.Cu"))', [14]],
  ['(gr_poly (pts (xy 0 0) (xy 2 0) (xy 0 2)) (stroke (width 0.2)) (fill solid) (layer "F.Cu"))', [3, 14, 14, 14]],
  ['(gr_rect (start 0 0) (end 2 1) (stroke (width 0.2)) (fill yes) (layer "F.Cu"))', [12]],
  ['(gr_curve (pts (xy 0 0) (xy 2 0) (xy 2 2) (xy 0 2)) (stroke (width 0.2)) (layer "F.Cu"))', []],
])("drawn copper as rings: %s", (item, points) => {
  expect(drawingRings(parseCst(item)).map((ring) => ring.length)).toEqual(points);
});

test("a concave pad with a radius is its polygon and its edges' strokes", () => {
  const arrow: [number, number][] = [
    [0, 0],
    [2, 1],
    [0, 2],
    [1, 1],
  ];
  expect(
    padRings({
      parts: [
        { pts: arrow, radius: 0.1 },
        { pts: [[9, 9]], radius: 1 },
      ],
    }).map((ring) => ring.length),
  ).toEqual([...[4, 14, 14, 14, 14, 24]]);
});

test("a port stands on the edge that faces away, not at a long pad's far end", () => {
  const long = {
    parts: [
      {
        pts: [
          [0, 0],
          [10, 0],
          [10, 1],
          [0, 1],
        ] as [number, number][],
        radius: 0,
      },
    ],
  };
  expect(outerEdge({ shape: long }, [5, 3])).toMatchObject({ at: [5, 0], width: 10 });
});

test("meshes and wavelengths", () => {
  const steps = [2.5e9, 5.85e9].map((stop) => antennaOf(monopole, { net: "ANT", band: { start: 2.4e9, stop } }).mesh);
  expect(steps).toMatchObject([
    { max: 7.495, nearPly: 1.5 },
    { max: 3.203, nearPly: 0.712 },
  ]);
  // Along an antenna's edges the steps grow with the wave, and with the copper's width
  const edges = (width: number, stop: number) => {
    const items = monopole.map((item) => item.replace("(width 0.5)", `(width ${width})`));
    return antennaOf(items, { net: "ANT", band: { start: 0.8e9, stop } }).mesh.edge;
  };
  expect([edges(1, 0.9e9), edges(0.3, 0.9e9), edges(1, 2.5e9)]).toEqual([0.4, 0.2, 0.2]);
  expect(quarterWave(2.4e9)).toBeCloseTo(31.23, 2);
  expect(antennaFineMesh(EM_ANTENNA_MESH)).toEqual({
    ...EM_ANTENNA_MESH,
    ...{ signal: 0.35, port: 0.056, edge: 0.14, nearEdge: 0.21 },
  });
});
