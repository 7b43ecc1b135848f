/*
 * Builds small KiCad boards from S-expression text and checks what the layout code derives from
 * them: measurements, layer advice, line-width labels and structures, and the rule table. Board
 * facts come first, since the pad density and layer use checked in the early tests are the kind of
 * input the layer advice and default roles take. The advice tests pass such numbers in directly,
 * so a mistake in measuring doesn't hide one in advising. Each test makes its own boards and
 * plans, so they can run in any order.
 */
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { stackupTemplate, templateStackup } from "@gavrovesk/hub/fab/stackups";
import { outlineLoops } from "@gavrovesk/hub/layout/edges";
import type { LayerPlan } from "@gavrovesk/hub/layout/model";
import { allRules, rule } from "@gavrovesk/hub/layout/rules";
import {
  defaultRoles,
  density,
  layerUse,
  outlineArea,
  type PadDensity,
  recommendLayers,
} from "@gavrovesk/hub/layout/stack";
import { geometryStackup, layers } from "@gavrovesk/hub/mcp/layout-tools/stackup";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { PHASES } from "@gavrovesk/protocol/layout";
import { expect, it } from "vitest";
import { boardOf } from "../../../kicad/test/copper.js";
import { factsOf, item, OUTLINE, ohms, planOf, row } from "./checked.js";
import { netlistOf } from "./circuit.js";

const line = (start: string, end: string) => `(gr_line (start ${start}) (end ${end}) (layer "Edge.Cuts"))`;

// Two corners miss by 0.004 mm, and two sides are drawn against the direction of the others, so
// joining must tolerate both. The circle of radius 1 counts as a cutout, yet the area stays the
// full 20 × 10 = 200 mm² rather than losing about 3.14.
it("measures the outline across the gaps that KiCad closes, whatever is cut out of it", () => {
  const sides = [line("0 0", "20 0"), line("20 10", "20 0.004"), line("20 10", "0 10"), line("0 9.996", "0 0")];
  const board = boardOf(...sides, '(gr_circle (center 5 5) (end 6 5) (layer "Edge.Cuts"))');
  expect(outlineArea(board)).toBeCloseTo(200, 6);
  expect(outlineLoops(board)).toMatchObject({ loops: 2, open: 0, cutouts: 1 });
  // One side encloses nothing, and the answer is null rather than 0, so callers can tell an
  // unknown area from a measured one.
  expect(outlineArea(boardOf(sides[0]!))).toBeNull();
});

it("counts pads, fills and tracks", () => {
  // A 6 × 6 grid at 0.5 mm pitch: dividing the column and row by 2 gives the position in
  // millimetres.
  const balls = Array.from(
    { length: 36 },
    (_, i) => `(pad "${i}" smd circle (at ${(i % 6) / 2} ${Math.floor(i / 6) / 2}))`,
  );
  // A triangle of 4 × 4 / 2 = 8 mm². It is placed both inside the footprint and on the board, so
  // both places must be counted to reach 16 for GND.
  const fill =
    '(zone (net_name "GND") (layer "B.Cu") (filled_polygon (layer "B.Cu") (pts (xy 0 0) (xy 4 0) (xy 4 4))))';
  const board = boardOf(
    '(gr_rect (start 0 0) (end 20 10) (layer "Edge.Cuts"))',
    `(footprint "x:ubga" (property "Reference" "U1") ${balls.join(" ")} (pad "" smd rect) ${fill})`,
    fill,
    '(arc (start 0 0) (mid 1 3) (end 3 4) (layer "F.Cu"))',
  );
  // The outline is 200 mm², or 2 cm², so 36 pads give 18 per cm². The pad without a number is left
  // out of the count.
  expect(density(board)).toEqual({ pads: 36, areaCm2: 2, perCm2: 18, finePitch: ["U1 (0.5 mm, 36 pads)"], bgaRows: 3 });
  // A small converter's exposed pad has vias and pieces for the paste.
  const pins = Array.from({ length: 10 }, (_, i) => `(pad "${i}" smd rect (at ${i / 2} 3) (size 0.3 0.8))`);
  // These pieces sit 0.1 mm apart, so taking them for separate pins would distort both the count
  // and the pitch. With the via and the large pad, 22 entries share the number 10 and count once,
  // giving 10 + 1 = 11 pads.
  const pieces = Array.from({ length: 20 }, (_, i) => `(pad "10" smd rect (at ${1 + i / 10} 0) (size 0.1 0.1))`);
  const exposed = [
    ...pieces,
    '(pad "10" thru_hole circle (at 2 0) (size 0.5 0.5))',
    '(pad "10" smd rect (at 2 0) (size 3 2))',
  ];
  const small = boardOf(`(footprint "x:son" (property "Reference" "U1") ${[...pins, ...exposed].join(" ")})`);
  expect(density(small)).toMatchObject({ pads: 11, finePitch: [] });
  // The arc adds 5 mm of track, the straight distance from (0, 0) to (3, 4), not its longer curved
  // length.
  expect(layerUse(board).filter(({ layer }) => !layer.startsWith("In"))).toEqual([
    { layer: "F.Cu", fills: new Map(), tracks: 5 },
    { layer: "B.Cu", fills: new Map([["GND", 16]]), tracks: 0 },
  ]);
  // In1.Cu has no entry and keeps the ground role, while half a millimetre of track without a fill
  // is enough to make In2.Cu mixed.
  const use = [{ layer: "In2.Cu", fills: new Map(), tracks: 0.5 }];
  expect(defaultRoles(4, use).map(({ role }) => role)).toEqual(["signal", "ground", "mixed", "signal"]);
});

// The rows pin the limits: exactly 6 pads per cm² still allows two layers, exactly 30 still allows
// four, and 30.5 needs six. Four pairs at 90 or 100 ohms ask for six layers, but swapping one for
// 120 ohms leaves three that count, and the result falls back to four.
it.each<[Partial<PadDensity>, number[], number, string]>([
  [{}, [], 4, "four layers: the standard, and JLCPCB’s default stackup"],
  [{ perCm2: 6 }, [], 2, "6 pads per cm² with no controlled, switching or fine-pitch parts: two layers are enough"],
  [{ perCm2: 30 }, [], 4, "30 pads per cm² (6 to 30: four layers)"],
  [{ perCm2: 30.5, bgaRows: 3 }, [], 6, "30.5 pads per cm² (above 30)"],
  [{ bgaRows: 3 }, [], 6, "a BGA with 3 rows"],
  [{ perCm2: 2 }, [90, 90, 100, 120], 4, "2 pads per cm²"],
  [{ perCm2: 2 }, [90, 90, 100, 100], 6, "4 high-speed controlled pairs"],
])("advises on the layer count (%#)", (given, pairs, count, reason) => {
  const rows = pairs.map((ohms) => ({
    id: "usb",
    kind: "diff" as const,
    nets: [],
    pairs: [],
    target: { mode: "diff" as const, ohms, tolerance: 0.1 },
  }));
  const pads = { pads: 0, areaCm2: null, perCm2: null, finePitch: [], bgaRows: 0, ...given };
  const advice = recommendLayers(pads, rows, fabOf("jlcpcb"), null);
  // Only the last reason is compared, so the order of reasons matters: with both 30.5 pads per cm²
  // and a BGA, the density must come last.
  expect([advice.count, advice.reasons.at(-1)]).toEqual([count, reason]);
  // A bus that works at any impedance asks for no plane.
  const pair: [string, string] = ["CAN_H", "CAN_L"];
  const bus = {
    id: "can",
    kind: "diff" as const,
    nets: pair,
    pairs: [pair],
    target: { mode: "diff" as const, ohms: 120, tolerance: 0.1 },
  };
  // The whole advice must match, reasons included. In the row with 6 pads per cm² and no pairs,
  // counting the bus as controlled would break the two-layer result.
  expect(recommendLayers(pads, [...rows, bus], fabOf("jlcpcb"), null)).toEqual(advice);
  // The generic fab promises nothing.
  expect(recommendLayers(pads, rows, fabOf(), null).reasons.join()).not.toContain("JLCPCB");
});

it("advises planes under what a chip switches, not under a relay's contacts", () => {
  const pads = { pads: 0, areaCm2: 10, perCm2: 2, finePitch: [], bgaRows: 0 };
  // Both nets carry high current, but only /OUT reaches a chip's output pin; /COM joins a relay
  // contact to a connector.
  const netlist = netlistOf({ "/COM": "K1.1 J1.1", "/OUT": "U1.1:OUT1:output J2.1" });
  const rows = [row("relay", "high-current", ["/COM"]), row("motor", "high-current", ["/OUT"])];
  const advised = (...some: typeof rows) => recommendLayers(pads, some, fabOf(), netlist);
  expect(advised(rows[0]!).count).toBe(2);
  // The array must have exactly two reasons, and the first names the motor row alone, so the relay
  // adds nothing even when both are given.
  expect(advised(...rows)).toMatchObject({
    count: 4,
    reasons: [expect.stringContaining("(motor)"), expect.anything()],
  });
});

it("says for how many layers a line's width is worked out, where the board has another number", () => {
  const board = readStackup(boardOf());
  const labels = ([2, 4] as const).map(
    (count) => geometryStackup(board, fabOf("jlcpcb"), { count, template: null }, 4)?.label,
  );
  expect(labels).toEqual([
    expect.stringMatching(/ \(for 2 layers, where the board has 4\)$/),
    expect.not.stringMatching(/where/),
  ]);
  // A stackup built from the planned template gets the bare template name. The board's own has
  // four layers too, so it is the build that differs here, not the count, and the label says so.
  const planned = { count: 4, template: "JLC04161H-7628" } as const;
  const made = templateStackup(stackupTemplate(fabOf("jlcpcb"), planned.template)!)!;
  expect([made, board].map((stackup) => geometryStackup(stackup, fabOf("jlcpcb"), planned, 4)?.label)).toEqual([
    planned.template,
    `${planned.template} (as planned, which the board’s stackup is not)`,
  ]);
});

it("gives a line's width with and without ground beside it until the plan or a pour settles that", () => {
  const fill =
    '(zone (net_name "GND") (layer "F.Cu") (filled_polygon (layer "F.Cu") (pts (xy 0 0) (xy 50 0) (xy 50 40))))';
  // `front` overrides the planned role of F.Cu and `poured` adds copper to the board, so each can
  // settle the structure separately.
  const structures = (front: Partial<LayerPlan["roles"][number]>, ...poured: string[]) => {
    const roles = [{ layer: "F.Cu", role: "signal" as const, net: null, direction: null, ...front }];
    const plan = planOf({ classes: [row("rf", "rf", [], ohms(50))], layers: item<LayerPlan>({ count: 2, roles }) });
    return layers(factsOf({ board: boardOf(OUTLINE, ...poured), fab: fabOf() }), plan, [])?.geometry?.lines.map(
      ({ input }) => input.structure,
    );
  };
  // With no net and no pour both structures are offered. A planned GND leaves the coplanar one, a
  // planned +5V leaves the microstrip, and a GND pour on the board decides it even while the
  // plan's net is still null.
  expect([structures({}), structures({ net: "GND" }), structures({ net: "+5V" }), structures({}, fill)]).toEqual([
    ["microstrip", "cpwg"],
    ["cpwg"],
    ["microstrip"],
    ["cpwg"],
  ]);
});

it("has a rule table whose rows are in their phases, cite sources, and never block on practice alone", () => {
  for (const { id, phase, confidence, severity, sources } of allRules()) {
    // The fourth character of an id, the digit after "LW-", is the index into PHASES, so
    // reordering PHASES or renumbering a rule breaks this match. The id passed to expect names the
    // failing rule.
    expect(phase, id).toBe(PHASES[Number(id[3])]);
    expect([confidence, severity], id).not.toEqual(["practice", "error"]);
    expect(sources.length, id).toBeGreaterThan(0);
  }
  expect(() => rule("LW-999")).toThrow("No layout rule LW-999");
});
