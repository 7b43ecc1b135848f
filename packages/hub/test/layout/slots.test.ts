import {
  alignMoves,
  distributeMoves,
  extents,
  type FitSpot,
  fitsFor,
  isFine,
  keptOff,
  offsets,
  padAfter,
  placeNear,
  pullsOn,
  sideOfPad,
  spotFor,
} from "@gavrovesk/hub/layout/slots";
import { onBoard } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxOfShape, obstacles, padsOfPin } from "@gavrovesk/kicad/route";
import { distance, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { describe, expect, it } from "vitest";
import { boardOf, part, track, via } from "../../../kicad/test/copper.js";

const edge = '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))';
/** A part of 2 × 1 mm with a courtyard and two pads. */
const chip = (ref: string, at: string, left: string, right: string) =>
  part(ref, at, [left, "-0.5 0", 0.6], [right, "0.5 0", 0.6]).replace(
    /\)$/,
    '(fp_rect (start -1 -0.5) (end 1 0.5) (layer "F.CrtYd")))',
  );

/** Drawn in copper 14 mm wide, fed from below at so many mm from the top. */
const antenna = (library: string, y: number) =>
  part("AE1", `30 ${y}`, ["RF", "0 0", 0.5])
    .replace("L:P", `${library}:Inverted`)
    .replace(/\)$/, `(fp_rect (start -12 ${1 - y}) (end 2 0.25) (layer "F.Cu")))`);

const rules = { clearance: () => 0.2, edge: 0.3, hole: 0.25 };
const board = boardOf(
  edge,
  part("U1", "20 20", ["VCC", "-2 0"], ["SIG", "2 0"], ["GND", "0 2"]),
  chip("C1", "50 30", "VCC", "GND"),
  chip("R1", "50 10", "SIG", "OUT"),
  part("J1", "20 5", ["OUT", "0 0"]),
  part("R5", "40 35", ["GND", "0 0"], ["GND", "10 0"]),
);

it("a chip's pitch is fine up to 0.65 mm wherever it stands, and the vias in its thermal pad have none", () => {
  const isFineAt = (pitch: number, y: number) => {
    const pins = [0, 1, 2].map((i): [string, string, number] => ["", `0 ${y + i * pitch}`, 0.3]);
    const pad = '(pad "9" thru_hole circle (at 3 0) (size 0.5 0.5) (layers "*.Cu"))';
    return isFine(boardOf(part("U1", "10 10", ...pins).replace(/\)$/, `${pad}${pad})`)).footprint("U1")!);
  };
  const places = [0, 0.1, 0.325, 0.7, 1.3];
  expect(places.map((y) => isFineAt(0.65, y))).toEqual(places.map(() => true));
  expect(places.map((y) => isFineAt(0.8, y))).toEqual(places.map(() => false));
});

it("a battery's holder covers what its silkscreen outlines where only a dot is drawn of its body", () => {
  const line = (from: string, to: string) => `(fp_line (start ${from}) (end ${to}) (layer "F.SilkS"))`;
  // Open at the pads, with a sign beside them.
  const silk = [line("-20 -8", "20 -8"), line("-20 8", "20 8"), line("-26 0", "-25 0")].join("");
  const holder = part("BT1", "30 20", ["A", "-22 0"], ["B", "22 0"]).replace(
    /\)$/,
    `(fp_circle (center -22 3) (end -21.97 3) (layer "F.Fab"))${silk})`,
  );
  const on = boardOf(edge, holder);
  const [body] = extents(on, [on.footprint("BT1")!]);
  expect(body!.box).toMatchObject({ x1: expect.closeTo(7.72), y1: 11.75, x2: 50.25, y2: 28.25 });
});

it("a line leads out of a resistor at its ends, however that lies", () => {
  const sidesAt = (...places: string[]) => {
    const resistor = boardOf(part("R1", "10 10", ...places.map((at): [string, string] => ["A", at]))).footprint("R1")!;
    return resistor.pads.map((pad) => sideOfPad(resistor, pad));
  };
  expect([sidesAt("0 0", "2 0"), sidesAt("0 0", "0 2")]).toEqual([
    ["left", "right"],
    ["top", "bottom"],
  ]);
});

describe("Places for one part", () => {
  it("never in a cut-out, unless the part makes it itself", () => {
    const hole = '(gr_rect (start 21 10) (end 40 30) (layer "Edge.Cuts"))';
    const fit = { rules: { clearance: () => 0, edge: 0 }, skip: new Set<string>(), planeNets: new Set<string>() };
    const xs = (...items: string[]) => {
      const cut = boardOf(edge, part("U1", "20 20", ["A", "0 0"]), ...items);
      const spots = [
        placeNear(cut, "R1", "U1.1", { gap: 1 }),
        ...fitsFor(cut, "R1", { ...fit, near: [boxOf([[28, 20]])], max: 1 }),
        spotFor(cut, "R1", { x1: 15, y1: 15, x2: 35, y2: 25 }, [])!,
      ];
      return spots.map(({ at: [x] }) => x);
    };
    const resistor = chip("R1", "50 20", "A", "B");
    expect(Math.max(...xs(hole, resistor))).toBeLessThan(21);
    expect(xs(resistor.replace(/\)$/, '(fp_rect (start -29 -10) (end -10 10) (layer "Edge.Cuts")))'))[2]).toBe(25);
  });

  it("close to others where that is much nearer to its pin", () => {
    const row = (ref: string, from: number, to: number) =>
      part(ref, "30 0", ["", `0 ${from + 2}`]).replace(
        /\)$/,
        `(fp_rect (start -29 ${from}) (end 29 ${to}) (layer "F.CrtYd")))`,
      );
    const farFrom = (...heights: number[]) =>
      heights.map((high) => {
        const rows = [row("J1", 2, 20 - high / 2), row("J2", 20 + high / 2, 30)];
        const packed = boardOf(edge, part("U1", "20 20", ["A", "0 0", 0.5]), chip("R1", "50 35", "A", "B"), ...rows);
        return placeNear(packed, "R1", "U1.1").distance > 5;
      });
    expect(farFrom(1.7, 1.4, 1.1)).toEqual([false, false, true]);
  });

  it("not over a via where the part itself allows none", () => {
    const own = (vias: string) =>
      `(zone (layers "F.Cu") (keepout (tracks allowed) (vias ${vias}) (pads allowed) (copperpour allowed) (footprints allowed)) (polygon (pts (xy 49 4) (xy 51 4) (xy 51 6) (xy 49 6))))`;
    const offered = (vias: string) => {
      const sensor = chip("R1", "50 5", "A", "B").replace(/\)$/, `${own(vias)})`);
      const on = boardOf(edge, part("U1", "20 20", ["A", "0 0"]), sensor, via("A", "24 20"));
      const near = [boxOf([[24, 20]])];
      const spots = fitsFor(on, "R1", { rules, skip: new Set(), planeNets: new Set(), near, max: 1 });
      return Math.min(...spots.map(({ at }) => distance(at, [24, 20])));
    };
    expect(offered("allowed")).toBeLessThan(1);
    expect(offered("not_allowed")).toBeGreaterThan(1.2);
  });

  it("on a printed text only where others are much farther off, and says so", () => {
    const offered = (size: number, layer = "F.SilkS") => {
      const text = `(gr_text "OO" (at 24 20) (layer "${layer}") (effects (font (size ${size} ${size}) (thickness 0.2))))`;
      const on = boardOf(edge, part("U1", "20 20", ["A", "0 0"]), chip("R1", "50 5", "A", "B"), text);
      const near = [boxOf([[24, 20]])];
      const [spot] = fitsFor(on, "R1", { rules, skip: new Set(), planeNets: new Set(), near, max: 1 });
      return [spot!.fromPin! > 0.5, spot!.covers ?? false];
    };
    expect([offered(2), offered(2, "B.SilkS"), offered(12)]).toEqual([
      [true, false],
      [false, false],
      [false, true],
    ]);
  });

  it("where the solder mask is left open only if others are much farther off, and says so", () => {
    const offered = (size: number, layer = "F.Mask") => {
      const [from, to] = [24 - size, 24 + size].map((x) => `${x} ${x - 4}`);
      const open = `(gr_rect (start ${from}) (end ${to}) (fill yes) (layer "${layer}"))`;
      const on = boardOf(edge, part("U1", "20 20", ["A", "0 0"]), chip("R1", "50 5", "A", "B"), open);
      const near = [boxOf([[24, 20]])];
      const [spot] = fitsFor(on, "R1", { rules, skip: new Set(), planeNets: new Set(), near, max: 1 });
      return [spot!.fromPin! > 0.5, spot!.bare ?? false];
    };
    expect([offered(3), offered(3, "B.Mask"), offered(15)]).toEqual([
      [true, false],
      [false, false],
      [false, true],
    ]);
  });

  it("with a pad over a via's hole only where others are much farther off, and says so", () => {
    const offered = (count: number, ordered = "") => {
      const vias = [...Array(count * count).keys()].map((i) => {
        const [x, y] = [i % count, Math.floor(i / count)].map((step) => (step - (count - 1) / 2) / 2);
        return via("A", `${24.5 + x!} ${20 + y!}`).replace(/\)$/, `${ordered})`);
      });
      const on = boardOf(edge, chip("R1", "50 5", "A", "A"), ...vias);
      const near = [boxOf([[24, 20]])];
      const [spot] = fitsFor(on, "R1", { rules, skip: new Set(), planeNets: new Set(), near, max: 1 });
      return [spot!.fromPin! > 0, spot!.drained ?? false];
    };
    expect([offered(3), offered(3, "(filling yes)"), offered(19)]).toEqual([
      [true, false],
      [false, false],
      [false, true],
    ]);
  });

  it("with its pads as far from other copper as they keep by themselves", () => {
    const offered = (own: string) => {
      const fiducial = chip("R1", "50 5", "A", "B").replace(/\)$/, `${own})`);
      const on = boardOf(edge, part("U1", "20 20", ["A", "0 0"]), fiducial, track("S", "24 0.5", "24 39.5"));
      const near = [boxOf([[24, 20]])];
      const [spot] = fitsFor(on, "R1", { rules, skip: new Set(), planeNets: new Set(), near, max: 1 });
      return Math.abs(spot!.at[0] - 24);
    };
    // half a pad, half the track, and 1.5 mm between them
    expect([offered("") < 1.9, offered("(clearance 1.5)") < 1.9]).toEqual([true, false]);
  });

  it("with its pads as far from a cut-out as copper keeps from the edge", () => {
    const holes = ["5 10) (end 18", "21 10) (end 40"].map((x) => `(gr_rect (start ${x} 30) (layer "Edge.Cuts"))`);
    const cut = boardOf(edge, part("U1", "20 20", ["A", "0 0"]), chip("R1", "50 5", "A", "B"), ...holes);
    const rightmost = (keeps: number) => {
      const rules = { clearance: () => 0, edge: keeps };
      const spots = [
        placeNear(cut, "R1", "U1.1", { side: "n", offCopper: keptOff(obstacles(cut), rules) }),
        ...fitsFor(cut, "R1", { rules, skip: new Set(), planeNets: new Set(), near: [boxOf([[20.5, 17]])], max: 1 }),
      ];
      return spots.map(({ at, rotation }) =>
        Math.max(...["1", "2"].map((pin) => padAfter(cut.footprint("R1")!, at, rotation, pin)![0] + 0.3)),
      );
    };
    for (const x of rightmost(0)) expect(x).toBeGreaterThan(20);
    for (const x of rightmost(1)) expect(x).toBeLessThanOrEqual(20);
  });

  it("keeps drilled pads off the parts on the other side, whichever of the two comes later", () => {
    const region = { x1: 10, y1: 10, x2: 30, y2: 30 };
    const drilled = (text: string) => text.replaceAll(" smd ", " thru_hole ");
    const behind = (text: string) => text.replaceAll('"F.', '"B.');
    const [under, waiting] = [chip("U1", "20 20", "A", "B"), chip("R1", "50 30", "A", "C")];
    const away = (...items: string[]) => {
      const both = boardOf(edge, ...items);
      const spots = [placeNear(both, "R1", "U1.1"), spotFor(both, "R1", region, [])!];
      return spots.map(({ at: [x, y] }) => Math.abs(x - 20) >= 1.4 || Math.abs(y - 20) >= 1.1);
    };
    expect(away(behind(under), waiting)).toEqual([false, false]);
    expect(away(behind(under), drilled(waiting))).toEqual([true, true]);
    expect(away(behind(drilled(under)), waiting)).toEqual([true, true]);
  });

  it("off a card's edge on both of its sides, as the socket takes them", () => {
    const pins = [0, 1, 2, 3].map((x): [string, string, number, string] => ["GND", `${x} 0`, 0.6, 'connect rect (layers "F.Cu")']); // biome-ignore format: a pad
    const card = part("J1", "28 38", ...pins).replace(/\)$/, '(fp_rect (start -28 -30) (end 32 2) (layer "F.CrtYd")))');
    const options = { rules, skip: new Set<string>(), planeNets: new Set<string>() };
    for (const side of ["front", "back"] as const) {
      const spots = fitsFor(boardOf(edge, card, chip("R1", "50 30", "A", "C")), "R1", { ...options, side });
      expect(Math.max(...spots.map(({ at }) => at[1])), side).toBeLessThan(8);
    }
  });

  it("clear of the board's own copper that belongs to no net and that a pad could touch", () => {
    const region = { x1: 10, y1: 10, x2: 30, y2: 30 };
    const xs = (layer: string, kind: string) => {
      const bar = `(gr_line (start 20 0) (end 20 40) (stroke (width 1)) (layer "${layer}"))`;
      const waiting = chip("R1", "50 30", "A", "C").replaceAll(" smd ", ` ${kind} `);
      const both = boardOf(edge, bar, part("U1", "21 20", ["A", "0 0", 0.1]), waiting);
      return [placeNear(both, "R1", "U1.1"), spotFor(both, "R1", region, [])!].map(({ at: [x] }) => Math.abs(x - 20));
    };
    const clear = 0.5 + 0.5;
    expect(Math.min(...xs("F.Cu", "smd"))).toBeGreaterThanOrEqual(clear);
    expect(xs("B.Cu", "smd")[1]).toBeLessThan(clear);
    expect(Math.min(...xs("B.Cu", "thru_hole"))).toBeGreaterThanOrEqual(clear);
  });

  it("beside the pin that it serves, turned to where its other pad goes", () => {
    const slot = placeNear(board, "R1", "U1.2");
    expect(slot.distance).toBeLessThan(2.5);
    const [resistor] = board.footprintsNamed("R1");
    const pads = ["1", "2"].map((pin) => padAfter(resistor!, slot.at, slot.rotation, pin)!);
    // J1 is above U1, and so is the pad that goes there.
    expect(pads[1]![1]).toBeLessThan(pads[0]![1]);
    expect(placeNear(board, "R1", "U1.2", { side: "s" }).at[1]).toBeGreaterThan(20);
  });

  it("where its track needn't go round the chip's other pads, if that is hardly farther", () => {
    const pins = ["EN", "VIN", "GND"].map((net, i): [string, string] => [net, `2 ${2 * i - 2}`]);
    const body = part("U1", "20 20", ...pins, ["SW", "-2 0"]).replace(
      /\)$/,
      '(fp_rect (start -3 -3) (end 3 3) (layer "F.CrtYd")))',
    );
    const wall = part("J1", "24.5 20", ["", "0 0"]).replace(
      /\)$/,
      '(fp_rect (start -0.5 -3) (end 0.5 3) (layer "F.CrtYd")))',
    );
    const packed = boardOf(edge, body, wall, chip("C1", "50 30", "VIN", "GND"));
    const { at, rotation } = placeNear(packed, "C1", "U1.2");
    expect(padAfter(packed.footprint("C1")!, at, rotation, "1")![0]).toBeGreaterThan(25);
  });

  it("off vias of its own nets, where that is as good", () => {
    const standing = (...vias: string[]) =>
      boardOf(edge, part("U1", "20 20", ["SIG", "2 0"]), chip("R1", "50 10", "SIG", "OUT"), ...vias);
    const near = (...vias: string[]) => placeNear(standing(...vias), "R1", "U1.1");
    const first = near();
    const pad = padAfter(standing().footprint("R1")!, first.at, first.rotation, "2")!;
    const other = near(via("OUT", pad.join(" ")));
    expect(other).not.toEqual(first);
    expect(other.distance).toBeLessThan(first.distance + 0.5);
    const grid = [...Array(900).keys()].map((i) => via("OUT", `${15 + (i % 30) / 2} ${12 + Math.floor(i / 30) / 2}`));
    expect(near(...grid)).toEqual(first);
  });

  it("off a via of its own net, also where the best place off it is far away", () => {
    const yard = (text: string, from: string, to: string) =>
      text.replace(/\)$/, `(fp_rect (start ${from}) (end ${to}) (layer "F.CrtYd")))`);
    const capacitor = yard(part("C1", "50 35", ["VCC", "-1.5 0"], ["GND", "1.5 0"]), "-2.2 -0.7", "2.2 0.7");
    const packed = [
      yard(part("U1", "20 20", ["VCC", "0 0"], ["GND", "7 -3"]), "-0.7 -3.7", "7.7 0.7"),
      yard(part("J1", "20 20", ["", "-5 -5"]), "-15 -15", "-0.7 -1.2"),
      yard(part("J2", "20 20", ["", "-5 5"]), "-15 1.2", "15 15"),
    ];
    const near = (...vias: string[]) => placeNear(boardOf(edge, capacitor, ...packed, ...vias), "C1", "U1.1");
    const first = near();
    const pad = padAfter(boardOf(capacitor).footprint("C1")!, first.at, first.rotation, "1")!;
    const other = near(via("VCC", pad.join(" ")));
    expect(other.at).not.toEqual(first.at);
    expect(other.distance).toBeLessThan(first.distance + 1.5);
  });

  it("beside what is printed there, where that is as good", () => {
    const near = (...print: string[]) =>
      placeNear(
        boardOf(edge, part("U1", "20 20", ["SIG", "2 0"]), chip("R1", "50 10", "SIG", "OUT"), ...print),
        "R1",
        "U1.1",
      );
    const [x, y] = near().at;
    const logo = (half: number) =>
      `(footprint "L:Logo" (layer "F.Cu") (uuid "logo") (at ${x} ${y}) (property "Reference" "G1" (at 0 0) (layer "F.Fab"))
        (fp_rect (start -0.5 -${half}) (end 0.5 ${half}) (stroke (width 0) (type solid)) (fill yes) (layer "F.SilkS")))`;
    expect(near(logo(0.2))).not.toEqual(near());
    expect(near(logo(0.2)).distance).toBeLessThan(near().distance + 1.5);
    // Far from its pin it would serve worse.
    expect(near(logo(15).replaceAll("0.5 ", "15 "))).toEqual(near());
    // But a via would drain its solder.
    const around = [-8.05, 8.05].flatMap((by) => [`${x + by} ${y}`, `${x} ${y + by}`]);
    const texts = around.map((at) => logo(7).replaceAll("0.5 ", "7 ").replace(`${x} ${y}`, at));
    const { at, rotation } = near(...texts);
    expect(at).toEqual([x, y]);
    const pad = padAfter(boardOf(chip("R1", "50 10", "SIG", "OUT")).footprint("R1")!, at, rotation, "1")!;
    expect(near(...texts, via("SIG", pad.join(" "))).at).not.toEqual(at);
  });

  it("off what its neighbour has printed beyond its courtyard, where that is hardly farther", () => {
    const chipWith = (mark: string) =>
      part("U1", "20 20", ["SIG", "2 0"]).replace(
        /\)$/,
        `(fp_rect (start -3 -3) (end 3 3) (layer "F.CrtYd")) (fp_line (start ${mark}) (stroke (width 0.12) (type solid)) (layer "F.SilkS")))`,
      );
    const near = (mark: string) => {
      const board = boardOf(edge, chipWith(mark), chip("R1", "50 10", "SIG", "OUT"));
      return placeNear(board, "R1", "U1.1", { within: { x1: 10, y1: 10, x2: 40, y2: 40 } });
    };
    const inside = near("2 -0.3) (end 2 0.3");
    const beyond = near("3.4 -0.3) (end 3.4 0.3");
    expect(beyond.at).not.toEqual(inside.at);
    expect(beyond.distance).toBeLessThan(inside.distance + 0.5);
    // A line all along that side leaves no room near the pin.
    expect(near("3.9 -9) (end 3.9 9")).toEqual(inside);
  });

  it("on end, if it pulls a pin to a rail, whatever other pin of the chip is on that", () => {
    const rail = [0, 1, 2, 3].map((i): [string, string] => ["VCC", `${i} 0`]);
    const pins = part("U1", "20 20", ["VCC", "-2 -2", 0.4], ["EN", "-2 0", 0.4], ["", "2 2", 0.4]);
    const pulled = boardOf(edge, pins, part("J1", "40 20", ...rail), chip("R1", "50 30", "EN", "VCC"));
    const { at, rotation } = placeNear(pulled, "R1", "U1.2");
    const [own, other] = ["1", "2"].map((pin) => padAfter(pulled.footprint("R1")!, at, rotation, pin)!);
    expect([other![0] - own![0], other![1] - own![1]]).toEqual([-1, 0]);
  });

  it("facing the next part of a supply", () => {
    const rail = [0, 1, 2, 3].map((i): [string, string] => ["RAIL", `${i} 0`]);
    const turned = ["20 35", "20 5", "5 20", "40 20"].map((at) => {
      const parts = [part("F1", "20 20", ["IN", "0 0"]), chip("D1", "50 30", "IN", "RAIL"), part("U1", at, ...rail)];
      const supply = boardOf(edge, ...parts);
      const { at: place, rotation } = placeNear(supply, "D1", "F1.1");
      const [from, to] = ["1", "2"].map((pin) => padAfter(supply.footprint("D1")!, place, rotation, pin)!);
      const [x, y] = at.split(" ").map(Number);
      return Math.hypot(to![0] - x!, to![1] - y!) - Math.hypot(from![0] - x!, from![1] - y!);
    });
    expect(Math.max(...turned)).toBeLessThan(0.1);
  });

  it("beside a module whose courtyard is wide at the antenna only", () => {
    const corners = [
      [-8, -12],
      [8, -12],
      [8, -6],
      [4, -6],
      [4, 6],
      [-4, 6],
      [-4, -6],
      [-8, -6],
    ];
    const shape = corners.map(([x, y]) => `(xy ${x} ${y})`).join(" ");
    const yard = `(fp_poly (pts ${shape}) (layer "F.CrtYd")))`;
    const module = part("U1", "20 20", ["VCC", "3 -5"]).replace(/\)$/, yard);
    const { at } = placeNear(boardOf(edge, module, chip("C1", "50 30", "VCC", "GND")), "C1", "U1.1");
    expect(at[0]).toBeLessThan(27);
    expect(at[1]).toBeGreaterThan(14);
  });

  it("out of the field of an antenna that its footprint draws, and below its ground's line", () => {
    const beside = (ref: string) => {
      const parts = [part("U1", "16.5 3", ["VCC", "0 0", 0.4]), chip("C1", "50 30", "VCC", "GND")];
      const open = boardOf(edge, antenna("Project", 6).replace("AE1", ref), ...parts);
      const region = { x1: 12, y1: 1, x2: 20, y2: 12 };
      return [placeNear(open, "C1", "U1.1"), spotFor(open, "C1", region, [{ pin: "1", to: [16.5, 3], w: 1 }])!];
    };
    for (const { at } of beside("L1")) expect(at[1]).toBeLessThan(5);
    for (const { at } of beside("AE1")) expect(at[0] < 13 || at[1] > 6).toBe(true);
  });

  it("out of the rule area that is drawn round an antenna, but for the parts of its match", () => {
    const rules = "(tracks allowed) (vias not_allowed) (pads allowed) (copperpour not_allowed) (footprints allowed)";
    const corners = "(xy 24 10) (xy 60 10) (xy 60 30) (xy 24 30)";
    const open = boardOf(
      edge,
      part("AE1", "50 20", ["ANT", "0 0"]),
      part("U1", "20 20", ["XTAL", "7 -3"], ["RF", "7 0"], ["VCC", "7 3"]),
      chip("L1", "5 5", "RF", "ANT"),
      // On the chip's side of the coil, which has no place yet.
      ...[chip("C1", "5 10", "RF", "GND"), chip("C2", "5 15", "XTAL", "GND"), chip("C3", "5 20", "VCC", "GND")],
      `(zone (net 0) (layers "F&B.Cu") (keepout ${rules}) (polygon (pts ${corners})))`,
    );
    const places = ["L1 U1.2", "C1 U1.2", "C2 U1.1", "C3 U1.3"].map((pair) => {
      const [ref, pin] = pair.split(" ") as [string, string];
      return placeNear(open, ref, pin).at[0] > 24;
    });
    expect(places).toEqual([true, true, false, false]);
  });

  it.each<[Parameters<typeof placeNear>, string]>([
    [[board, "X1", "U1.2"], "No footprint X1 on the board."],
    [[board, "R1", "U1.9"], "No pad U1.9 on the board; name the anchor as REF.PIN (U9.6)."],
    [[board, "R1", "U1.1"], "R1 has no pad on U1.1's net (VCC)."],
    [
      [boardOf(edge, chip("R1", "5 5", "A", "B"), part("U1", "30 20", ["A", "0 0", 30])), "R1", "U1.1"],
      "No legal slot for R1 within 12 mm of U1.1: the courtyards around it leave no room 0.3 mm clear.",
    ],
    [
      [
        boardOf(edge, chip("R1", "5 5", "A", "B"), part("U1", "25 20", ["A", "0 0"]), antenna("RF_Antenna", 36)),
        "R1",
        "U1.1",
      ],
      "No legal slot for R1 within 12 mm of U1.1: the courtyards around it and what AE1 needs free as an antenna leave no room 0.3 mm clear.",
    ],
  ])("or the reason why there is none (%#)", (request, reason) => {
    expect(() => placeNear(...request)).toThrow(new Error(reason));
  });

  it("on the wished side of a pin, unless a block has a much nearer one", () => {
    const wall = part("K1", "12 20", ["X", "0 0"]).replace(
      /\)$/,
      '(fp_rect (start -4 -15) (end 6.6 15) (layer "F.CrtYd")))',
    );
    const walled = boardOf(
      edge,
      part("U1", "20 20", ["VCC", "-2 0"], ["GND", "2 0"]),
      wall,
      chip("C1", "50 30", "VCC", "GND"),
    );
    const away = (more: object) => placeNear(walled, "C1", "U1.1", { side: "w", ...more }).distance;
    expect(away({})).toBeGreaterThan(5);
    expect(away({ within: { x1: 2, y1: 2, x2: 58, y2: 38 } })).toBeLessThan(5);
  });

  it.each([
    [0, 1.4],
    [0, -1.4],
    [1, 1.4],
    [1, -1.4],
  ])("in a block, out of the line between others' pads (axis %i, %f mm off)", (axis, to) => {
    const ends = [17, 23].map((along, i) => {
      const at = axis === 0 ? [20 + to, along] : [along, 20 + to];
      return part(`P${i}`, at.join(" "), ["RF", "0 0", 0.2]);
    });
    const crowded = boardOf(edge, part("U1", "20 20", ["VCC", "0 0", 0.4]), chip("C1", "50 30", "VCC", "GND"), ...ends);
    const { at, rotation } = placeNear(crowded, "C1", "U1.1", { within: { x1: 5, y1: 5, x2: 35, y2: 35 } });
    const [first, second] = ["1", "2"].map((pin) => {
      const pad = padAfter(crowded.footprint("C1")!, at, rotation, pin)!;
      return pad[axis]! - 20 - to;
    });
    expect(Math.sign(first!)).toBe(Math.sign(second!));
    expect(Math.min(Math.abs(first!), Math.abs(second!))).toBeGreaterThan(0.29);
  });

  it("in a block, out of the way that a chip's other pin needs to a part without its place", () => {
    const pins = (out: string) =>
      part("U1", "20 20", ["VCC", "0 0", 0.3], [out, "0.6 0", 0.3], ["GND", "1.2 0", 0.3], ["", "0 4", 0.3]);
    const waiting = part("J1", "50 60", ["OUT", "0 0"]);
    const isBefore = (out: string) => {
      const crowded = boardOf(edge, pins(out), waiting, chip("C1", "50 30", "VCC", "GND"));
      const { at, rotation } = placeNear(crowded, "C1", "U1.1", { within: { x1: 5, y1: 5, x2: 35, y2: 35 } });
      const xs = ["1", "2"].map((pin) => padAfter(crowded.footprint("C1")!, at, rotation, pin)![0]);
      return Math.min(...xs) - 0.29 < 20.6 && Math.max(...xs) + 0.29 > 20.6;
    };
    expect([isBefore("NC"), isBefore("OUT")]).toEqual([true, false]);
  });

  it("in a block, off the ways out between pins at a fine pitch, and still near its own", () => {
    const lines = [-2, -1.5, -1, -0.5, 0.5, 1, 1.5, 2].map((x): [string, string, number] => [`IO${x}`, `${x} 0`, 0.3]);
    const pins = part("U1", "20 20", ["VCC", "0 0", 0.3], ...lines, ["GND", "0 -2"]);
    const nets = [...lines.map(([net]) => net), "GND", "GND", "GND"];
    const header = part("J1", "50 60", ...nets.map((net, i): [string, string] => [net, `0 ${i * 2}`]));
    const crowded = boardOf(edge, pins, header, chip("C1", "50 30", "VCC", "GND"));
    const within = { x1: 5, y1: 5, x2: 35, y2: 35 };
    const { at, rotation, distance } = placeNear(crowded, "C1", "U1.1", { within });
    const pads = ["1", "2"].map((pin) => padAfter(crowded.footprint("C1")!, at, rotation, pin)!);
    const barred = lines.filter(([, x]) =>
      pads.some(([u, v]) => Math.abs(u - 20 - Number.parseFloat(x)) < 0.59 && v - 0.3 < 22.3),
    );
    expect(barred).toEqual([]);
    expect(distance).toBeLessThan(3);
  });

  it("in a block, hardly farther from its pin than it has to be, wherever its other pad goes", () => {
    const pins = ["IO1", "VCC", "IO3", "IO4", "GND", "IO6", "IO7", "IO8"].map((net, i): [string, string, number] => {
      const along = 1.27 * (i < 4 ? i : 7 - i);
      return [net, `${along} ${i < 4 ? 2.5 : -2.5}`, 0.6];
    });
    const lines = pins.flatMap(([net], i): [string, string][] => (net.startsWith("IO") ? [[net, `0 ${2 * i}`]] : []));
    const chips = [part("U1", "20 20", ...pins), part("J1", "50 60", ...lines), chip("C1", "50 30", "VCC", "GND")];
    const within = { x1: 5, y1: 5, x2: 40, y2: 35 };
    expect(placeNear(boardOf(edge, ...chips), "C1", "U1.2", { within }).distance).toBeLessThan(3.5);
  });

  it("in a block, a crystal beside lines that need their ways out, neither of its own over another pad", () => {
    const lines = [0, 1, 2, 3].map((i): [string, string, number] => [`IO${i}`, `${0.5 * i + 1} 0`, 0.3]);
    const chip = part("U1", "20 25", ["XO", "0 0", 0.3], ["XI", "0.5 0", 0.3], ...lines, ["", "0 5", 0.3]);
    const header = part("J1", "50 60", ...lines.map(([net], i): [string, string] => [net, `0 ${i * 2}`]));
    const taken = part("C9", "18.5 23", ["X", "0 0"]);
    const crystal = part(
      "Y1",
      "50 30",
      ["XO", "-1.1 0.85"],
      ["GND", "1.1 0.85"],
      ["XI", "1.1 -0.85"],
      ["GND", "-1.1 -0.85"],
    );
    const crowded = boardOf(edge, chip, header, taken, crystal);
    const { at, rotation } = placeNear(crowded, "Y1", "U1.2", { gap: 1, within: { x1: 5, y1: 5, x2: 35, y2: 35 } });
    const pads = ["1", "2", "3", "4"].map((pin) => padAfter(crowded.footprint("Y1")!, at, rotation, pin)!);
    const over = [20, 20.5].flatMap((x, i) => {
      const to = pads[2 * i]!;
      const way = Array.from({ length: 100 }, (_, k) => [x + ((to[0] - x) * k) / 100, 25 + ((to[1] - 25) * k) / 100]);
      return pads.filter(
        (pad) => pad !== to && way.some(([u, v]) => Math.max(Math.abs(u! - pad[0]), Math.abs(v! - pad[1])) < 0.49),
      );
    });
    expect(over).toEqual([]);
    expect(Math.hypot(pads[2]![0] - 20.5, pads[2]![1] - 25)).toBeLessThan(5);
  });

  it("in a block, a crystal whose own lines don't cross, also where one runs through a coil", () => {
    const lines = [0, 1, 2, 3].map((i): [string, string, number] => [`IO${i}`, `2.45 ${0.5 * i + 0.25}`, 0.25]);
    const clock: [string, string, number][] = [
      ["XP", "2.45 -0.75", 0.25],
      ["XN", "2.45 -0.25", 0.25],
    ];
    const chip = part("U1", "20 20", ...clock, ...lines, ["B", "-2.45 0", 0.25], ["C", "0 -2.45", 0.25]);
    const header = part("J1", "50 60", ...lines.map(([net], i): [string, string] => [net, `0 ${i * 2}`]));
    const coil = part("L1", "24.3 19.1", ["XP", "-0.5 0", 0.5], ["XL", "0.5 0", 0.5]);
    const corners = ["-1.1 0.85", "1.1 0.85", "1.1 -0.85", "-1.1 -0.85"];
    const crystal = part(
      "Y1",
      "50 30",
      ...["XN", "GND", "XL", "GND"].map((net, i): [string, string] => [net, corners[i]!]),
    );
    const crowded = boardOf(edge, chip, header, coil, crystal);
    const { at, rotation } = placeNear(crowded, "Y1", "U1.2", { within: { x1: 5, y1: 5, x2: 35, y2: 35 } });
    const padOf = (ref: string, pad: number) => crowded.footprint(ref)!.pads[pad]!.at;
    const end = padAfter(crowded.footprint("Y1")!, at, rotation, "1")!;
    expect(segmentsCross(padOf("U1", 1), end, padOf("U1", 0), padOf("L1", 0))).toBe(false);
  });

  it("in a block, a crystal turned so that the line to its farther pad fits between the nearer ones", () => {
    const pins = ["IO1", "IO2", "XN", "XP", "VDD", "VDD"].map((net, i): [string, string, number] => [
      net,
      `${0.5 * i - 1.25} 2.45`,
      0.25,
    ]);
    const chip = part("U1", "20 15", ...pins, ["A", "-2.45 0", 0.25], ["B", "2.45 0", 0.25], ["C", "0 -2.45", 0.25]);
    const header = part("J1", "50 60", ["IO1", "0 0"], ["IO2", "0 2"]);
    const corners = ["-1.1 0.85", "1.1 0.85", "1.1 -0.85", "-1.1 -0.85"];
    const pads = ["XP", "GND", "XN", "GND"].map((net, i): [string, string, number] => [net, corners[i]!, 1.2]);
    const crowded = boardOf(edge, chip, header, part("Y1", "50 30", ...pads));
    const within = { x1: 5, y1: 5, x2: 35, y2: 35 };
    expect(placeNear(crowded, "Y1", "U1.3", { within, gap: 0.5 }).rotation).toBe(180);
  });

  it.each([-1, 1])("in a block, a capacitor clear of the coil that the next pin switches, %s mm aside", (way) => {
    const io = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10].map((i) => `IO${i}`);
    const nets = [...io.slice(0, 5), "SW", "VDD", ...io.slice(5)];
    const pins = nets.map((net, i): [string, string, number] => [net, `${way * 0.5 * (i - 6)} 0`, 0.3]);
    const lines = io.map((net, i): [string, string] => [net, `0 ${2 * i}`]);
    const others = [part("J1", "50 60", ...lines), part("L1", "50 50", ["SW", "-1 0"], ["VDDR", "1 0"])];
    const chips = [part("U1", "20 20", ...pins, ["", "0 -5", 0.3]), ...others, chip("C1", "50 30", "VDD", "GND")];
    const board = boardOf(edge, ...chips);
    const { at, rotation } = placeNear(board, "C1", "U1.7", { within: { x1: 5, y1: 5, x2: 40, y2: 35 } });
    const pads = ["1", "2"].map((pin) => padAfter(board.footprint("C1")!, at, rotation, pin)!);
    expect(Math.min(...pads.map(([x]) => way * (x - 20)))).toBeGreaterThan(-0.3);
  });

  it("in a block, with no line across another pin's way out", () => {
    const pins = part("U1", "20 20", ["EN", "0 0", 0.3], ["OUT", "0 0.5", 0.3], ["GND", "4 0", 0.3], ["", "4 4", 0.3]);
    // A wall leaves room beside and below the pins only.
    const wall = part("K1", "16 14", ["X", "0 0"]).replace(
      /\)$/,
      '(fp_rect (start -9 -9) (end 9 5.4) (layer "F.CrtYd")))',
    );
    const crowded = boardOf(edge, pins, wall, part("J1", "50 60", ["OUT", "0 0"]), chip("C1", "50 30", "EN", "GND"));
    const { at, rotation } = placeNear(crowded, "C1", "U1.1", { within: { x1: 5, y1: 5, x2: 35, y2: 35 } });
    const [x, y] = padAfter(crowded.footprint("C1")!, at, rotation, "1")!;
    expect(x < 17.5 || y < 20.5).toBe(true);
  });

  it("in a block, turned to its rail's pad on its own side of an antenna's feed", () => {
    const top = [
      ["RF", "0 -2", 0.3],
      ["VRF", "-0.5 -2", 0.3],
    ] as [string, string, number][];
    const pins = part("U1", "20 20", ...top, ["GND", "0 0", 3], ["VCC", "2 -1", 0.3]);
    const rail = [0, 1, 2].map((i): [string, string] => ["VCC", `0 ${i}`]);
    const others = [part("AE1", "20 8", ["RF", "0 0"]), part("J1", "8 20", ...rail)];
    const filtered = boardOf(edge, pins, ...others, chip("L1", "50 30", "VRF", "VCC"));
    const within = { x1: 5, y1: 5, x2: 35, y2: 35 };
    const { at, rotation } = placeNear(filtered, "L1", "U1.2", { within, feeds: ["RF"] });
    const [own, other] = ["1", "2"].map((pin) => padAfter(filtered.footprint("L1")!, at, rotation, pin)!);
    expect(other![0]).toBeLessThan(own![0]);
  });

  it("in a radio's line, on that side of its next line on which it arrives once both have turned a corner", () => {
    type Pins = [string, string, number][];
    const chipWith = (ref: string, at: string, ...right: string[]) => {
      const rows = right.flatMap((net, i): Pins => {
        const y = 0.65 * (i - (right.length - 1) / 2);
        return [
          [net, `0.95 ${y}`, 0.3],
          ["GND", `-0.95 ${y}`, 0.3],
        ];
      });
      return part(ref, at, ...rows, ["GND", "0 -1.3", 0.3], ["GND", "0 1.3", 0.3]);
    };
    const yard = (text: string, x: number, y: number) =>
      text.replace(/\)$/, `(fp_rect (start -${x} -${y}) (end ${x} ${y}) (layer "F.CrtYd")))`);
    const small = (ref: string, at: string, ...[left, right]: [string, string]) =>
      yard(part(ref, at, [left, "-0.48 0", 0.6], [right, "0.48 0", 0.6]), 0.91, 0.46);
    const parts = [
      yard(chipWith("U1", "20 15", "RX", "GND", "TX"), 1.6, 1.4),
      chipWith("FL1", "24.2 31", "GND", "TXF", "GND", "RXF"),
      small("C1", "21.9 20 270", "TX", "TXF"),
      small("C2", "50 60", "RX", "RXF"),
    ];
    const within = { x1: 10, y1: 10, x2: 35, y2: 35 };
    const feeds = ["RX", "TX", "RXF", "TXF"];
    expect(placeNear(boardOf(edge, ...parts), "C2", "U1.1", { within, feeds }).at[0]).toBeGreaterThan(21.9);
  });

  it("on the pin's side of an antenna's feed, unless the way round that is shorter", () => {
    const yard = (y: number) => `(fp_rect (start -21 -${y}) (end 0.5 ${y}) (layer "F.CrtYd")))`;
    const ends = [5, 35].map((y, i) => part(`J${i}`, `23 ${y}`, ["RF", "0 0", 0.2]));
    const found = (y: number) => {
      const pin = part("U1", "22 20", ["SIG", "0 0", 0.3]).replace(/\)$/, yard(y));
      const fed = boardOf(edge, pin, ...ends, chip("R1", "50 30", "SIG", "VCC"));
      const near = [boxOf([[22, 20]])];
      const fits = { rules, skip: new Set<string>(), planeNets: new Set<string>(), near, max: 1 };
      const isBehind = (feeds: string[]) =>
        [placeNear(fed, "R1", "U1.1", { feeds }), ...fitsFor(fed, "R1", { ...fits, feeds })].map(
          ({ at }) => at[0] > 23,
        );
      return [isBehind([]), isBehind(["RF"])];
    };
    expect(found(4)).toEqual([
      [true, true],
      [false, false],
    ]);
    // Alone, it stays by its pin rather than go so far.
    expect(found(7)[1]![0]).toBe(true);
    expect(found(18)[1]).toEqual([true, true]);
  });

  it("in a region far from its pin, out of the line between others' pads", () => {
    const ends = [16, 24].map((y, i) => part(`P${i}`, `21 ${y}`, ["RF", "0 0", 0.2]));
    const crowded = boardOf(edge, part("U1", "5 20", ["VCC", "0 0"]), chip("C1", "50 30", "VCC", "GND"), ...ends);
    const within = { x1: 20, y1: 5, x2: 55, y2: 35 };
    const { at, rotation } = placeNear(crowded, "C1", "U1.1", { within });
    const xs = ["1", "2"].map((pin) => padAfter(crowded.footprint("C1")!, at, rotation, pin)![0]);
    expect(Math.max(...xs) < 20.71 || Math.min(...xs) > 21.29).toBe(true);
    const turns = [0, 90, 180, 270];
    const only = turns.map((rotation) => placeNear(crowded, "C1", "U1.1", { within, rotation }).rotation);
    expect(only).toEqual(turns);
  });

  it("in a region, rather close to other parts than far off its pin", () => {
    // A lane of 1.15 mm beside the pin.
    const wide = part("U1", "20 20", ["VCC", "0 0", 0.6]).replace(
      /\)$/,
      '(fp_rect (start -0.35 -8) (end 18 8) (layer "F.CrtYd")))',
    );
    const within = { x1: 18.5, y1: 5, x2: 38, y2: 35 };
    const beside = boardOf(edge, wide, chip("C1", "50 30", "VCC", "GND"));
    expect([undefined, 1].map((gap) => placeNear(beside, "C1", "U1.1", { within, gap }).distance < 2)).toEqual([
      true,
      true,
    ]);
  });

  it("in a region, else as near to it as the board allows", () => {
    const region = { x1: 30, y1: 10, x2: 40, y2: 20 };
    expect(spotFor(board, "R1", region, [])).toMatchObject({ at: [35, 15], rotation: 0, distance: 0 });
    const pulled = spotFor(board, "R1", region, [{ pin: "1", to: [40, 20], w: 1 }]);
    expect(pulled).toMatchObject({ rotation: 90 });
    expect(pulled!.at).toEqual([39.5, 19]);
    const tiny = { x1: 30, y1: 10, x2: 31, y2: 11 };
    expect(spotFor(board, "R1", tiny, [])).toBeNull();
    expect(placeNear(board, "R1", "U1.2", { within: tiny })).toEqual(placeNear(board, "R1", "U1.2"));
    const roomy = [1, 0.3].map(
      (gap) => placeNear(board, "R1", "U1.2", { within: { ...region, x1: 15 }, gap }).distance,
    );
    expect(roomy[0]! - roomy[1]!).toBeCloseTo(0.7, 1);
    expect(placeNear(board, "R1", "U1.2", { within: tiny, gap: 1 })).toEqual(placeNear(board, "R1", "U1.2"));
  });

  it("turned so that a chip's many lines leave it on no side away from what they lead to, nor its antenna's", () => {
    const bus = [0, 1, 2, 3, 4, 5].map((i): [string, string, number] => [`S${i}`, `2 ${i / 2 - 1.25}`, 0.3]);
    const others = [-1.5, 1.5].map((x): [string, string, number] => ["GND", `${x} 2`, 0.3]);
    const chips = boardOf(edge, part("U1", "50 60", ["RF", "0 -2", 0.3], ...bus, ...others, ["GND", "-2 0", 0.3]));
    const pulls = bus.map((_, i) => ({ pin: String(i + 2), to: [5, 20] as Point, w: 1 }));
    const feed = { pin: "1", to: [30, 4] as Point, w: 20, straight: true };
    const { rotation } = spotFor(chips, "U1", { x1: 20, y1: 12, x2: 40, y2: 28 }, [feed, ...pulls])!;
    expect(rotation).toBe(270);
  });

  it("on its pin's side of an antenna's feed, though the room before that pin lies beyond", () => {
    const fed = boardOf(
      '(gr_rect (start 0 0) (end 60 40) (layer "Edge.Cuts"))',
      part("D1", "10 20", ["GND", "0 0"], ["LED", "2 0"]),
      part("AE1", "14 5", ["RF", "0 0"]),
      part("U1", "14 30", ["RF", "0 0"]),
      part("R1", "40 60", ["LED", "0 0"], ["IO", "1.6 0"]),
    );
    const pulls = pullsOn(fed, [{ pin: "1", to: "D1.2", w: 1 }]);
    const { at } = spotFor(fed, "R1", { x1: 5, y1: 10, x2: 35, y2: 28 }, pulls, { feeds: ["RF"] })!;
    expect(at[0]).toBeLessThan(14);
  });

  it("keeps clear of other parts, and farther from those of other blocks", () => {
    const region = { x1: 10, y1: 2, x2: 30, y2: 38 };
    const away = (channel?: { gap: number; own: Set<string> }) => {
      const { at } = spotFor(board, "R1", region, [{ pin: "1", to: [20, 20], w: 1 }], { ...(channel && { channel }) })!;
      return Math.hypot(at[0] - 20, at[1] - 20);
    };
    expect(away({ gap: 5, own: new Set() })).toBeGreaterThan(away() + 3);
    expect(away({ gap: 5, own: new Set(["U1"]) })).toBe(away());
  });

  it("anywhere on the board, by what it connects to", () => {
    const options = { rules, skip: new Set<string>(), planeNets: new Set(["GND"]) };
    const fits = fitsFor(board, "R1", options);
    expect(fits).toHaveLength(5);
    expect(fits[0]!.netLines).toBeLessThanOrEqual(fits[1]!.netLines);
    for (const [i, a] of fits.entries())
      for (const b of fits.slice(i + 1))
        expect(Math.hypot(a.at[0] - b.at[0], a.at[1] - b.at[1])).toBeGreaterThanOrEqual(3);
    const [near] = fitsFor(board, "R1", { ...options, near: [boxOf([[55, 35]])], side: "back", max: 1 });
    expect(near).toMatchObject({ side: "back" });
    expect(near!.fromPin).toBeLessThan(0.5);
    for (const [nearNet, x] of [["SIG", -0.5] as const, ["OUT", 0.5] as const]) {
      const [{ at, rotation }] = fitsFor(board, "R1", { ...options, near: [boxOf([[55, 35]])], nearNet, max: 1 }) as [
        FitSpot,
      ];
      const [serving, other] = [x, -x].map((x) => distance([55, 35], onBoard(at, rotation, [x, 0])));
      expect(serving, nearNet).toBeLessThan(other!);
    }
    const tab = boardOf(edge, part("U1", "20 20", ["SIG", "0 0", 8]), chip("R1", "50 5", "SIG", "OUT"));
    const pin = padsOfPin(tab, "U1", "1").map(({ shape }) => boxOfShape(shape));
    expect(fitsFor(tab, "R1", { ...options, near: pin, max: 1 })[0]!.fromPin, "measured at its edge").toBeLessThan(1);
    const waiting = part("R2", "50 70", ["OUT", "0 0"]);
    const joined = [part("U1", "20 20", ["SIG", "0 0"]), chip("R1", "60 70", "SIG", "OUT")];
    expect(fitsFor(boardOf(edge, ...joined, waiting), "R1", options), "of parts that wait beside the board").toEqual(
      fitsFor(boardOf(edge, ...joined), "R1", options),
    );
  });

  it("beside a footprint that brings the board's outline", () => {
    const lines = ["Edge.Cuts", "F.Fab"].map((layer) => `(fp_rect (start 0 0) (end 60 40) (layer "${layer}"))`);
    const shield = part("A1", "0 0", ["SIG", "20 20"]).replace(/\)$/, `${lines.join("")})`);
    const options = { rules, skip: new Set<string>(), planeNets: new Set<string>() };
    const [spot] = fitsFor(boardOf(shield, chip("R1", "90 10", "SIG", "OUT")), "R1", {
      ...options,
      near: [boxOf([[20, 20]])],
    });
    expect(spot?.fromPin).toBeLessThan(2);
  });

  it("in boxes that leave the space between far pads free", () => {
    const boxes = extents(board).filter(({ ref }) => ref === "R5");
    expect(boxes.map(({ box }) => box)).toEqual([
      { x1: 39, y1: 34, x2: 41, y2: 36 },
      { x1: 49, y1: 34, x2: 51, y2: 36 },
    ]);
    const turned = part("L1", "20 20", ["A", "0 0 90"]).replace("(size 1 1)", "(size 4 1)");
    expect(extents(boardOf(turned))[0]!.box).toEqual({ x1: 19, y1: 17.5, x2: 21, y2: 22.5 });
  });

  it("in rows and columns", () => {
    const row = boardOf(...[0, 7, 10].map((x, i) => part(`R${i + 1}`, `${x} ${i}`, ["A", "0 0"])));
    expect(alignMoves(row, ["R2", "R1", "R3"], "x")).toEqual([
      { ref: "R1", by: [7, 0] },
      { ref: "R3", by: [-3, 0] },
    ]);
    expect(distributeMoves(row, ["R3", "R1", "R2"], "x")).toEqual([{ ref: "R2", by: [-2, 0] }]);
    expect(() => alignMoves(row, ["R9"], "x")).toThrow("No footprint R9 on the board.");
  });

  it("nearest first", () => {
    expect(offsets().slice(0, 6)).toEqual([
      [0, 0],
      [-1, 0],
      [0, -1],
      [0, 1],
      [1, 0],
      [-1, -1],
    ]);
    expect(
      offsets()
        .at(-1)!
        .map(Math.abs)
        .sort((a, b) => a - b),
    ).toEqual([0, 240]);
  });
});
