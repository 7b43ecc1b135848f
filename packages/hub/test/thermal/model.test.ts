/*
 * Builds small KiCad boards as text and follows them through the thermal code: board and stackup
 * to model input, input to heat sources on a grid, and a whole solve in a worker. Most boards
 * share one 30 by 20 mm outline and one part, U1, at its middle, so expected shares, distances and
 * temperatures can be worked out by hand. The last test needs no solve and asks on which layers a
 * pad meets its pour through spokes.
 */
import { thermalInput } from "@gavrovesk/hub/thermal/model";
import { StoppedError, solveInWorker } from "@gavrovesk/hub/thermal/run";
import { spokedLayers } from "@gavrovesk/hub/thermal/spokes";
import { thermalStack } from "@gavrovesk/hub/thermal/stack";
import { takenHash } from "@gavrovesk/hub/thermal/taken";
import { BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { sensorsText } from "@gavrovesk/protocol/thermal";
import { buildModel } from "@gavrovesk/thermal/model";
import { describe, expect, it } from "vitest";

/**
 * Listed from top to bottom, while the numbers are KiCad's own ids, with B.Cu as 2. The via ends
 * expected below are places in this order, so B.Cu is 3 there.
 */
const LAYERS = '(layers (0 "F.Cu" signal) (4 "In1.Cu" signal) (6 "In2.Cu" signal) (2 "B.Cu" signal))';
const EDGE = '(gr_rect (start 0 0) (end 30 20) (layer "Edge.Cuts"))';
const boardOf = (...items: string[]) =>
  new BoardFile("b.kicad_pcb", `(kicad_pcb (version 20241229) ${LAYERS} ${items.join(" ")})`);
/**
 * x is measured from the footprint's origin. With U1 at x = 15 on a board 30 wide, a pad with
 * negative x lies in the left half.
 */
const pad = (number: string, x: number, side: number, more = '(layers "F.Cu")') =>
  `(pad "${number}" smd rect (at ${x} 0) (size ${side} ${side}) ${more})`;
const u1 = (...items: string[]) =>
  `(footprint "a:b" (layer "F.Cu") (at 15 10) (property "Reference" "U1") ${items.join(" ")})`;
const stack = { copper: [0.035, 0.018, 0.018, 0.035], dielectrics: [0.2, 1, 0.2].map((thickness) => ({ thickness })) };
const parts = [{ ref: "U1", watts: 0.5, thetaJB: 20 }];

describe("a board as the thermal model takes it", () => {
  // The last column is the share of U1's heat that enters left of the middle. An exposed pad takes
  // 0.9 and the other pads share 0.1. Without one, four pads of equal area take a quarter each,
  // the unnumbered one included.
  it.each([
    ["a pad twice the next one's area is the exposed one", [pad("1", -4, 1), pad("2", 4, 2)], 0.1],
    [
      "so is a smaller one marked as a heat sink",
      [pad("1", -4, 1, '(layers "F.Cu") (property pad_prop_heatsink)'), pad("2", 4, 2)],
      0.9,
    ],
    ["pads of one number count together", [pad("1", -4, 1), pad("1", -6, 1), pad("2", 4, 1)], 0.9],
    [
      "without an exposed pad the heat goes by area",
      [pad("1", -4, 1), pad("2", 4, 1), pad("3", 6, 1), pad("", 8, 1)],
      0.25,
    ],
    ["a pad on the other side takes none", [pad("1", -4, 1), pad("2", 4, 3, '(layers "B.Cu")')], 1],
  ])("%s", (_, pads, leftShare) => {
    const { sources, grid } = buildModel(thermalInput(boardOf(EDGE, u1(...pads)), stack, parts));
    const { nodes, watts } = sources[0]!;
    // Nodes are numbered row by row, so the remainder by nx is the column, and columns below nx /
    // 2 lie left of x = 15.
    const left = watts.reduce((sum, each, i) => sum + (nodes[i]! % grid.nx < grid.nx / 2 ? each : 0), 0);
    expect(left / 0.5).toBeCloseTo(leftShare, 9);
  });

  it("is the same when KiCad saves its outline in another order, and not when that has moved", () => {
    // Draws the same rectangle from another starting corner, or the other way round with turn -1.
    // The index then runs below zero, which at() counts from the end.
    const outline = (right: number, from: number, turn = 1) => {
      const corners = [[0, 0], [right, 0], [right, 20], [0, 20]]; // biome-ignore format: a rectangle
      const corner = (i: number) => corners.at((from + turn * i) % 4)!.join(" ");
      return [0, 1, 2, 3].map((i) => `(gr_line (start ${corner(i)}) (end ${corner(i + 1)}) (layer "Edge.Cuts"))`);
    };
    const taken = (edges: string[]) => {
      const board = boardOf(...edges, u1(pad("1", 0, 1)));
      return takenHash(board, thermalInput(board, stack, parts), ["U1"]);
    };
    const first = taken(outline(30, 0));
    expect([taken(outline(30, 2)), taken(outline(30, 0, -1))]).toEqual([first, first]);
    expect(taken(outline(31, 0))).not.toBe(first);
  });

  it("has barrels for vias and plated holes, the fills of zones inside footprints, and counts zones never filled", () => {
    const fill = '(zone (layer "In2.Cu") (filled_polygon (layer "In2.Cu") (pts (xy 0 0) (xy 5 0) (xy 5 5))))';
    // An oval drill of 1.2 by 1 is expected as a barrel of 1, its narrower width. The unplated
    // hole must give no barrel.
    const hole = (type: string) => `(pad "1" ${type} circle (at 0 0) (size 2 2) (drill oval 1.2 1) (layers "*.Cu"))`;
    // The layers are named bottom first on purpose: the barrel must still run from 0 to 1.
    const via = '(via blind (at 3 3) (size 0.6) (drill 0.3) (layers "In1.Cu" "F.Cu"))';
    // Neither zone has a filled polygon. They differ only in the fill mark, and just one of them
    // is to be counted as not filled.
    const empty = ["", "(fill yes)"].map((mark) => `(zone (layer "F.Cu") ${mark})`);
    const { vias, layers, left } = thermalInput(
      boardOf(EDGE, via, ...empty, u1(hole("thru_hole"), hole("np_thru_hole"), fill)),
      stack,
      parts,
    );
    expect(vias).toEqual([
      { at: [3, 3], drill: 0.3, from: 0, to: 1 },
      { at: [15, 10], drill: 1, from: 0, to: 3 },
    ]);
    // The plated pad puts one piece on each of the four layers, the via adds one on the upper two,
    // and the footprint's zone adds one on In2.Cu.
    expect(layers.map(({ copper }) => copper.length)).toEqual([2, 2, 2, 1]);
    expect(left).toContain("1 zone not filled (no copper)");
  });

  it("takes the holes of a fitted through-hole part as filled with solder", () => {
    const hole = '(pad "1" thru_hole circle (at 0 0) (size 2 2) (drill 1) (layers "*.Cu"))';
    const wall = (attr: string) =>
      thermalInput(boardOf(EDGE, u1(hole, `(attr ${attr})`)), stack, parts).vias[0]!.plating;
    // In W·mm/(m·K): a copper wall of 0.025 mm round solder.
    const conducts = 385 * Math.PI * (0.5 ** 2 - 0.475 ** 2) + 55 * Math.PI * 0.475 ** 2;
    // The plating is the thickness of a plain copper wall that conducts as much as the real wall
    // and the solder together. For this 1 mm hole that is about 0.060 mm instead of 0.025.
    expect(385 * Math.PI * (0.5 ** 2 - (0.5 - wall("through_hole")!) ** 2)).toBeCloseTo(conducts, 6);
    expect([wall("through_hole dnp"), wall("smd"), wall("exclude_from_bom")]).toEqual([
      undefined,
      undefined,
      undefined,
    ]);
  });

  it.each([
    [[u1(pad("1", 0, 1))], "The board has no outline"],
    [[EDGE], "No footprint U1 on the board"],
    [[EDGE, u1()], "U1 has no copper pads on F.Cu"],
  ])("is refused (%#)", (items, message) => {
    expect(() => thermalInput(boardOf(...items), stack, parts)).toThrow(message);
  });
});

describe("the thermal stack", () => {
  const copper = (name: string, thickness = "(thickness 0.035)") => `(layer "${name}" (type "copper") ${thickness})`;
  const core = (more: string) => `(layer "dielectric 1" (type "core") ${more})`;
  const stackOf = (...plies: string[]) =>
    thermalStack(readStackup(boardOf(plies.length > 0 ? `(setup (stackup ${plies.join(" ")}))` : "")), copperLayers(2));

  it("names what it takes for FR-4", () => {
    const of = (material: string) =>
      stackOf(copper("F.Cu"), core(`(thickness 1.5) (material "${material}")`), copper("B.Cu"));
    expect(of("PTFE")).toMatchObject({
      stack: { copper: [0.035, 0.035], dielectrics: [{ thickness: 1.5, material: "PTFE" }] },
      left: ["PTFE as FR-4"],
    });
    expect(of("FR4-TG155").left).toEqual([]);
  });

  it.each([
    [[], "No stackup"],
    [[copper("F.Cu")], "The stackup has no B.Cu"],
    [[copper("F.Cu", ""), copper("B.Cu")], "F.Cu has no thickness in the stackup"],
    [[copper("F.Cu"), copper("In1.Cu"), copper("B.Cu")], "The stackup has no dielectric between F.Cu and B.Cu"],
    [[copper("F.Cu"), core(""), copper("B.Cu")], "The dielectric between F.Cu and B.Cu has no thickness"],
  ])("guesses no thickness (%#)", (plies, message) => {
    expect(() => stackOf(...plies)).toThrow(message);
  });
});

describe("a solve in its thread", () => {
  const job = (...items: string[]) => ({
    board: { name: "b.kicad_pcb", bytes: new TextEncoder().encode(boardOf(EDGE, ...items).text) },
    stack,
    parts,
    cell: 0.5,
  });

  it("reads the board 1 mm outside the turned courtyard, and adds the junction's rise to that", async () => {
    const yard = '(fp_rect (start -8.25 -1.25) (end 8.25 1.25) (layer "F.CrtYd"))';
    const { layers, parts, grid } = await solveInWorker(
      job(u1(pad("1", 0, 2), yard).replace("(at 15 10)", "(at 15 10 90)")),
    );
    // Turned by 90 degrees, the courtyard reaches 1.25 mm sideways and 8.25 mm up and down; 1 mm
    // further out is 2.25 and 9.25, or 4.5 and 18.5 cells of 0.5 mm. U1's centre falls between
    // cells, at 29.5 and 19.5, so the cells where the larger excess is exactly 0 form the ring.
    const ring = [...layers[0]!.t].filter((_, c) => {
      const [dx, dy] = [Math.abs((c % grid.nx) - 29.5), Math.abs(Math.floor(c / grid.nx) - 19.5)];
      return Math.max(dx - 4.5, dy - 18.5) === 0;
    });
    const { edge, tj, max } = parts[0]!;
    expect(edge).toBeCloseTo(ring.reduce((sum, t) => sum + t) / ring.length, 1);
    expect(edge).toBeLessThan(max);
    // 0.5 W through 20 K/W puts the junction 10 K above the board at the edge.
    expect(tj).toBeCloseTo(edge + 10, 6);
  });

  it("tells what the sensors on the board read of its heat, and holds for a board only where these stand as they did", async () => {
    const part = (ref: string, value: string, x: number, description = "") =>
      `(footprint "a:b" (layer "F.Cu") (at ${x} 10) (property "Reference" "${ref}") (property "Value" "${value}") (property "Description" "${description}") ${pad("1", 0, 1)})`;
    const chips = [
      part("U3", "AD8495", 14, "Precision Thermocouple Amplifiers with Cold Junction Compensation"),
      part("U4", "AD7745", 26, "24-bit capacitance-to-digital converter with temperature sensor"),
    ];
    // Decoys stand among the sensors: a 10k resistor, a connector whose value names a sensor, and
    // a converter with a temperature sensor only in its description. The list is matched at its
    // full length, so none of them may appear.
    const others = [part("TH1", "10k", 18), part("R1", "10k", 12), part("J1", "Probe DS18B20", 24), ...chips];
    // Only U2 moves, from 5 mm to 13 mm off U1, so the cooler reading and the changed hash both
    // come from its place.
    const solve = (x: number) => solveInWorker(job(u1(pad("1", 0, 2)), part("U2", "SHT40", x), ...others));
    const [near, far] = [await solve(20), await solve(28)];
    expect(near.sensors).toMatchObject([
      { ref: "U2", ofAir: true },
      { ref: "TH1", ofAir: false },
      { ref: "U3", ofAir: false },
    ]);
    const [one, other] = [near, far].map(({ sensors }) => sensors[0]!.t);
    expect(one).toBeGreaterThan(other! + 1);
    expect(one).toBeLessThan(near.parts[0]!.mean);
    expect(far.taken).not.toBe(near.taken);
    expect(sensorsText({ ambient: 25, sensors: [{ ref: "U2", t: 36.2, ofAir: true }] })).toBe(
      "U2 measures the air, and the board under it is at 36.2 °C: it reads up to 11.2 K too much.",
    );
  });

  it("fails with the board's refusal, or as stopped", async () => {
    await expect(solveInWorker(job())).rejects.toThrow("No footprint U1 on the board");
    const stop = new AbortController();
    // At 0.03 mm a layer has about 1000 by 667 cells, which keeps the solve busy long enough for
    // the abort from onModel to land in it.
    const long = { ...job(u1(pad("1", 0, 2))), cell: 0.03 };
    await expect(solveInWorker(long, { signal: stop.signal, onModel: () => stop.abort() })).rejects.toThrow(
      StoppedError,
    );
    // This job would be refused for want of U1, but a signal that is already aborted comes first.
    await expect(solveInWorker(job(), { signal: stop.signal })).rejects.toThrow(StoppedError);
  });
});

it("looks at the exposed pad for spokes to a pour, not at a lead of the same number, nor at a scrap of copper", () => {
  const onGround = '(layers "F.Cu") (net 1 "GND")';
  const zone = (x: number, width: number, joint = "") =>
    `(zone (net 1) (net_name "GND") (layer "F.Cu") (connect_pads ${joint} (clearance 0.2)) (filled_polygon (layer "F.Cu") (pts (xy ${x} 0) (xy ${x + width} 0) (xy ${x + width} 30) (xy ${x} 30))))`;
  const toldOn = (...zones: string[]) => {
    const board = boardOf('(net 1 "GND")', u1(pad("5", -10, 1, onGround), pad("5", 5, 9, onGround)), ...zones);
    return spokedLayers(board, board.footprint("U1")!, "5");
  };
  // On the board the lead spans x 4.5 to 5.5 and the exposed pad 15.5 to 24.5. The first zone ends
  // at 5 and meets the lead alone; the second starts at 20, inside the exposed pad; the third is
  // there too but only 0.2 mm wide.
  const [onLead, spoked, scrap] = [zone(-25, 30), zone(20, 30), zone(20, 0.2)];
  // In the last case a zone joined solidly ("yes") covers the pad beside the spoked one, and the
  // layer is no longer told.
  const told = [[onLead], [spoked], [scrap], [spoked, zone(0, 40, "yes")]].map((zones) => toldOn(...zones));
  expect(told).toEqual([[], ["F.Cu"], [], []]);
});
