import { netRoute } from "@gavrovesk/kicad/netpath";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { expect, test } from "vitest";
import { boardOf, part, THROUGH, track, via } from "./copper.js";

/** The main path of the net "A": its ends and length, and what branches off. */
function read(items: string[], ends?: [string, string]) {
  const { path, ends: found, stubs } = netRoute(boardOf(...items), "A", ends && { ends });
  return {
    ends: found?.map(({ name }) => name).join(" ") ?? "none",
    length: Math.round(path.reduce((sum, piece) => sum + piece.length, 0) * 1000) / 1000,
    stubs: stubs.map(({ length, to }) => [length, ...to].join(" ")),
  };
}

const pad = (ref: string, at: string, size = 1, kind?: string) => part(ref, at, ["A", "0 0", size, kind]);
const star = [
  ...[pad("R1", "0 0"), pad("J1", "10 0"), pad("U3", "4 5"), track("A", "0 0", "10 0"), track("A", "4 0", "4 5")],
];
const to = (net: string) => [
  ...[pad("J1", "0 0"), pad("R1", "5 0"), track("A", "0 0", "5 0"), track("A", "4 0", "4 3")],
  part("C1", "4 3", ["A", "0 0"], [net, "0 2"]),
];

test.each([
  ["an IC and a connector are the ends, though others are farther apart", star, undefined, "J1.1 U3.1", 11, ["4 R1.1"]],
  [
    "a part that leads to ground is no end, though it is farther away",
    to("ANALOG_GND"),
    undefined,
    "J1.1 R1.1",
    5,
    ["3 C1.1"],
  ],
  ["one that leads to a supply is", to("0V9"), undefined, "J1.1 C1.1", 7, ["1 R1.1"]],
  [
    "a line goes on past an array that protects it",
    [
      part("U2", "3 0", ["A", "0 0"], ["B", "0 2"], ["GND", "1 1"], ["B", "2 2"], ["A", "2 0"], ["VBUS", "1 3"]),
      ...[pad("J1", "0 0"), pad("J2", "20 0"), track("A", "0 0", "20 0")],
    ],
    ...[undefined, "J1.1 J2.1", 20, []],
  ],
  [
    "a line goes on past an array that clamps it at one pad",
    [
      part("U2", "3 0", ["A", "0 0"], ["B", "0 2"], ["GND", "1 1"], ["VBUS", "1 3"]).replace("L:P", "L:ESD_LLP75-6"),
      ...[pad("J1", "0 0"), pad("R1", "8 0"), track("A", "0 0", "3 0"), track("A", "3 0", "8 0")],
    ],
    ...[undefined, "J1.1 R1.1", 8, []],
  ],
  [
    "a module is an end like any chip",
    [...star, pad("Module1", "4 9"), track("A", "4 5", "4 9")],
    undefined,
    "J1.1 Module1.1",
    15,
    ["4 R1.1"],
  ],
  ["named ends stand", star, ["R1.1", "U3.1"] as [string, string], "R1.1 U3.1", 9, ["6 J1.1"]],
  [
    "one pad as both ends has no path",
    star,
    ["R1.1", "R1.1"] as [string, string],
    "R1.1 R1.1",
    0,
    ["15 R1.1 J1.1 U3.1"],
  ],
  ["a name that isn't there has no path", star, ["R1.1", "R9.1"] as [string, string], "none", 0, []],
  [
    "pads of one part are no ends, and the farthest others are",
    [
      part("R1", "0 0", ["A", "0 0"], ["A", "20 0"]),
      pad("R2", "5 0"),
      track("A", "0 0", "5 0"),
      track("A", "5 0", "20 0"),
    ],
    ...[undefined, "R1.2 R2.1", 15, ["5 R1.1 R2.1"]],
  ],
  [
    "a track that stops short of the pad doesn't reach it",
    [pad("R1", "0 0"), pad("R2", "5 0"), track("A", "0 0", "4 0")],
    ...[undefined, "none", 0, []],
  ],
  [
    "vias and plated holes lead to other layers and add no length",
    [
      ...[pad("R1", "0 0"), track("A", "0 0", "3 0"), via("A", "3 0"), track("A", "3.2 0", "8 0", { layer: "B.Cu" })],
      ...[pad("R2", "8 0", 1, THROUGH), track("A", "8 0", "10 0"), pad("R3", "10 0")],
    ],
    ...[undefined, "R1.1 R3.1", 9.8, []],
  ],
  [
    "a track goes on in its end pad to the centre, and what else lies there is no stub",
    [
      ...[pad("R1", "0 0", 2), track("A", "8 0", "0.9 0"), track("A", "0.9 0", "0 0"), track("A", "0 0", "0 0.8")],
      pad("R2", "8 0"),
    ],
    ...[undefined, "R1.1 R2.1", 8, []],
  ],
  [
    "so does one that ends there in a track of next to no length",
    [pad("R1", "0 0"), track("A", "0 0", "0.00002 0"), track("A", "0.00002 0", "8 0"), pad("R2", "8 0")],
    ...[undefined, "R1.1 R2.1", 8, []],
  ],
  [
    "a line ends in the middle of its end pad, however far its track goes on there",
    [pad("R1", "0 0", 2), track("A", "-0.9 0.1", "8 0.1"), pad("R2", "8 0"), track("A", "-0.9 0.1", "-4 0.1")],
    ...[undefined, "R1.1 R2.1", 8, ["3.1 R1.1"]],
  ],
  [
    "a track that crosses only a pad's corner joins it there",
    [pad("R1", "0 0", 4), track("A", "0.5 -2.6", "8.5 1.4"), pad("R2", "8.5 1.4")],
    ...[undefined, "R1.1 R2.1", 7.603, ["1.342 R1.1"]],
  ],
  [
    "a via in a pad joins it",
    [
      pad("R1", "0 0", 2),
      via("A", "0.5 0"),
      track("A", "0.5 0", "8 0", { layer: "B.Cu" }),
      pad("R2", "8 0", 1, THROUGH),
    ],
    ...[undefined, "R1.1 R2.1", 7.5, []],
  ],
  [
    "a via joins a track that it touches between its ends",
    [
      ...[pad("R1", "0 0"), track("A", "0 0", "4 0"), pad("R2", "4 0"), via("A", "2 0.2")],
      ...[track("A", "2 0.2", "2 8", { layer: "B.Cu" }), pad("R3", "2 8", 1, THROUGH)],
    ],
    ...[undefined, "R1.1 R3.1", 9.8, ["2 R2.1"]],
  ],
  [
    "tracks that run across each other are joined there",
    [pad("R1", "0 0"), track("A", "0 0", "5 0"), track("A", "4 -3", "4 6"), pad("R2", "4 6")],
    ...[undefined, "R1.1 R2.1", 10, ["4"]],
  ],
  [
    "a via's rim joins a track that ends beside it, and one that passes",
    [
      ...[pad("R1", "0 0"), track("A", "0 0", "4 0"), pad("R2", "4 0"), via("A", "2 0.35")],
      ...[track("A", "2 0.7", "2 8", { layer: "B.Cu" }), pad("R3", "2 8", 1, THROUGH)],
    ],
    ...[undefined, "R1.1 R3.1", 9.3, ["2 R2.1"]],
  ],
  [
    "a track that goes on in the round end of a wider one",
    [pad("R1", "0 0"), track("A", "0 0", "5 0", { width: 1 }), track("A", "5.3 0", "9 0"), pad("R2", "9 0")],
    ...[undefined, "R1.1 R2.1", 8.7, []],
  ],
  [
    "tracks whose copper overlaps are joined, end to end and at a side",
    [
      ...[pad("R1", "0 0"), track("A", "0 0", "5 0", { width: 1 }), track("A", "5.7 0", "9 0", { width: 0.6 })],
      ...[pad("R2", "9 0"), track("A", "3 0.6", "3 4", { width: 0.4 }), pad("R3", "3 4")],
    ],
    ...[undefined, "R2.1 R3.1", 8.7, ["3 R1.1"]],
  ],
  [
    "a wide track is followed along its short pieces, also past a pad that it bends to",
    [
      ...[pad("R1", "0 0", 0.6), track("A", "0 0", "0.4 0", { width: 0.9 }), pad("R2", "1 0.5", 0.6)],
      ...[track("A", "0.4 0", "1 0.5", { width: 0.9 }), track("A", "1 0.5", "1.6 0", { width: 0.9 })],
      ...[track("A", "1.6 0", "2 0", { width: 0.9 }), track("A", "2 0", "4 0", { width: 0.9 }), pad("R3", "4 0")],
    ],
    ...[undefined, "R1.1 R3.1", 4.362, []],
  ],
] as [string, string[], [string, string] | undefined, string, number, string[]][])(
  "%s",
  (_, items, named, ends, length, stubs) => {
    expect(read(items, named)).toEqual({ ends, length, stubs });
  },
);

test("a stackup gives its plies and gaps, and names what the board leaves open", () => {
  const stackup = (layers: string, more = "") =>
    readStackup(boardOf(`(setup (stackup ${layers} ${more}))`, "(general (thickness 1.6))"));
  const none = { er: [], tand: [], thickness: [] };
  expect(readStackup(boardOf("(general (thickness 1.6))", "(setup)"))).toEqual({
    ...{ source: "none", plies: [], top: null, bottom: null, finish: null, impedance: false, thickness: 1.6 },
    ...{ copper: 4, gaps: [], missing: [], unset: none },
  });

  const read = stackup(
    `(layer "F.SilkS" (type "Top Silk Screen")) (layer "F.Mask" (type "Top Solder Mask") (color "Black") (epsilon_r 3.3))
    (layer "F.Cu" (type "copper") (thickness 0.018 locked))
    (layer "one" (type "core") (thickness 0.1) (epsilon_r 3) (loss_tangent 0.02) addsublayer
      (thickness 0.2) (material "FR4") (epsilon_r 6) (loss_tangent 0.01))
    (layer "In1.Cu" (type "copper"))
    (layer "two" (type "prepreg") (thickness 0.1) (epsilon_r 9) addsublayer (thickness 0.1))
    (layer "three" (type "dielectric"))
    (layer "B.Cu" (type "copper") (thickness 0.035)) (layer "In2.Cu" (type "copper") (thickness 0.035))`,
    '(copper_finish "None") (dielectric_constraints yes)',
  );
  expect(
    read.plies.map(({ name, kind, thickness, er, tand, material, sublayers }) =>
      [name, kind, thickness, er, tand, material, sublayers].join(" "),
    ),
  ).toEqual([
    "F.Mask mask 0 3.3   1",
    "F.Cu copper 0.018    1",
    "one core 0.3 4.5 0.015 FR4 2",
    "In1.Cu copper 0.035    1",
    "two prepreg 0.2 6   2",
    "three core 0    1",
    "B.Cu copper 0.035    1",
    "In2.Cu copper 0.035    1",
  ]);
  expect(read.plies.map(({ colour }) => colour).join("")).toBe("Black");
  expect(read).toMatchObject({
    ...{ source: "board", top: { thickness: 0, er: 3.3 }, bottom: null, finish: null, impedance: true, copper: 4 },
    gaps: [
      { from: "F.Cu", to: "In1.Cu", thickness: 0.3, er: 4.5, tand: 0.015, material: "FR4" },
      { from: "In1.Cu", to: "B.Cu", thickness: 0.2, er: 6, tand: null, material: null },
      { from: "B.Cu", to: "In2.Cu", thickness: 0, er: null, tand: null, material: null },
    ],
    missing: ["In1.Cu", "two", "three"],
    unset: { er: ["two", "three"], tand: ["two", "three"], thickness: ["In1.Cu", "three"] },
  });
});
