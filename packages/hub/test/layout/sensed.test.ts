/*
 * Checks which pads of a net count as taps, pads that only sense it, and where each should be led
 * from. Some tests hand a board, built as text, to tapsOn and compare the map it returns, from a
 * pad to the pads its line may start at; an empty list there leaves the start open. Others run the
 * routing check on a whole board and read what it says under 601. The lengths in those messages
 * follow from the coordinates, so moving a part changes the expected text.
 */
import { tapsOn } from "@gavrovesk/hub/layout/taps";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { expect, it } from "vitest";
import { boardOf, filled, part, track } from "../../../kicad/test/copper.js";
import { check, row } from "./checked.js";

const pin = (fn: string, type: string) => `smd rect (layers "F.Cu") (pinfunction "${fn}") (pintype "${type}")`;

/** A converter that measures its rail by a pin of its own, with a capacitor at its output, and a load. */
const CONVERTER = part(
  "U1",
  "0 0",
  ["+3V3", "0 0", 1, pin("VOUT", "power_out")],
  ["+3V3", "-3 0", 1, pin("FB", "input")],
);
/**
 * The output and the load lie 30 mm apart on one track, each with a capacitor 3 mm off. The FB pad
 * at -3 0 has no copper here, so each test draws that line itself.
 */
const RAIL = [
  ...[CONVERTER, part("C1", "0 3", ["+3V3", "0 0"], ["GND", "2 0"])],
  ...[
    part("U2", "30 0", ["+3V3", "0 0", 1, pin("VCC", "power_in")]),
    part("C2", "30 3", ["+3V3", "0 0"], ["GND", "2 0"]),
  ],
  ...[track("+3V3", "0 0", "0 3"), track("+3V3", "0 0", "30 0"), track("+3V3", "30 0", "30 3")],
];

it("tells of a converter that measures its output at a load", () => {
  const said = (...more: string[]) =>
    check("routing", { board: boardOf(...RAIL, ...more) }, { classes: [row("rail", "power", ["+3V3"])] }).said(601);
  const round = [track("+3V3", "30 3", "-3 3", { layer: "B.Cu" }), track("+3V3", "-3 3", "-3 0")];
  const atLoad = [...round, '(via (at 30 3) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "+3V3"))'];
  const down = '(via (at -3 3) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu") (net "+3V3"))';
  // Traced from U1.2, 3 and 33 mm lead to C2.1, 3 mm to the load, 30 mm back along the rail and 3
  // mm to C1.1: 72 in all. Straight across, 3 mm each way make about 4.2, told as 4.
  expect(said(...atLoad, down)).toEqual([
    expect.stringMatching(
      /^warning \+3V3 sensed by U1\.2: U1\.2, .* hangs on C2\.1, 72 mm of track from .* C1\.1, which is 4 mm off: .*between: \["U1\.2", "C2\.1"\]\}, .*first: \["C1\.1", "U1\.2"\]/,
    ),
  ]);
  // From the output itself, it carries no load's current.
  const own = ["-3 0", "-3 -15", "-15 -15", "-15 3", "0 3"].map((at, i, all) => track("+3V3", all[i - 1] ?? at, at));
  // The slice drops the first track, which has no earlier point and so no length. The others are
  // 15, 12, 18 and 15 mm, 60 in all. As they carry no load's current, this is info and not a
  // warning.
  expect(said(...own.slice(1))).toEqual([
    expect.stringMatching(
      /^info .* U1\.2, .* has tracks of its own to the output at C1\.1, but 60 mm of them for 4: .* before the other lines\.$/,
    ),
  ]);
  expect(said(track("+3V3", "-3 0", "-3 3"), track("+3V3", "-3 3", "0 3"))).toEqual([]);
  // The fill on In1.Cu takes in both vias, at 30 3 and -3 3, so the sense line no longer hangs on
  // the load's track alone.
  expect(said(...atLoad, down, filled("+3V3", "In1.Cu", "", -5, -5, 35, 5))).toEqual([]);
});

// Each row holds a title, the parts and the taps expected on +3V3, in the order in which tapsOn
// returns them. Values are put in by replace, which with a string pattern changes the first pad
// only, so a part gets its property once.
it.each<[string, string[], [pad: string, from: string[]][]]>([
  ["a pin from the capacitor at its converter's output", RAIL, [["U1.2", ["C1.1", "U1.2"]]]],
  ["a pin from the output itself where no capacitor is near", [CONVERTER], [["U1.2", ["U1.1", "U1.2"]]]],
  [
    "a divider from behind the shunt of its own charger, not from the coil by which another converter is fed",
    [
      part("U1", "0 0", ["SW", "0 0"], ["FB", "2 0", 2, pin("VFB", "input")]),
      ...[part("L1", "0 3", ["SW", "0 0"], ["SENSE", "3 0"]), part("R1", "5 3", ["SENSE", "0 0"], ["+3V3", "3 0"])],
      part("R2", "0 6", ["+3V3", "0 0"], ["FB", "3 0"]),
      ...[part("U2", "50 0", ["SW2", "0 0"]), part("L2", "50 3", ["+3V3", "0 0"], ["SW2", "3 0"])],
    ].map((item) => (item.includes('"R1"') ? item.replace("(pad", '(property "Value" "0R1 1%") (pad') : item)),
    [["R2.1", ["R1.2", "R2.1"]]],
  ],
  [
    "a capacitor into its divider, and a charge pump's from anywhere",
    [
      ...[
        CONVERTER,
        part("C3", "9 0", ["+3V3", "0 0"], ["FF", "3 0"]),
        part("R3", "9 3", ["FF", "0 0"], ["FB2", "3 0"]),
      ],
      ...[part("U3", "9 6", ["FB2", "0 0", 1, pin("FB", "input")], ["VCP", "3 0"])],
      part("C4", "30 0", ["+3V3", "0 0"], ["VCP", "3 0"]),
    ],
    [
      ["U1.2", ["U1.1", "U1.2", "C3.1"]],
      ["C3.1", ["U1.1", "U1.2", "C3.1"]],
      ["C4.1", []],
    ],
  ],
  ["no capacitor across a load that is switched to ground", [part("C3", "0 0", ["+3V3", "0 0"], ["FAN-", "3 0"])], []],
  [
    "no large capacitor",
    [part("C3", "0 0", ["+3V3", "0 0"], ["X", "3 0"]).replace("(pad", '(property "Value" "10uF 50V") (pad')],
    [],
  ],
  [
    "a debug header and a test point, unless they feed the board",
    [
      part("U1", "0 0", ["+3V3", "0 0", 1, pin("VOUT", "power_out")]),
      ...[part("J1", "9 0", ["+3V3", "0 0"], ["/SWCLK", "2 0"]), part("TP1", "9 9", ["+3V3", "0 0"])],
    ],
    [
      ["J1.1", []],
      ["TP1.1", []],
    ],
  ],
  ["no test point that does", [part("TP1", "9 9", ["+3V3", "0 0"])], []],
  ["no debug header that does", [part("J1", "9 0", ["+3V3", "0 0"], ["/SWCLK", "2 0"])], []],
  [
    "the zener that protects a transistor’s gate, and none to ground",
    [
      ...[part("D1", "0 0", ["+3V3", "0 0"], ["GATE", "3 0"]), part("D2", "0 3", ["+3V3", "0 0"], ["GND", "3 0"])],
      part("R1", "9 0", ["GATE", "0 0"], ["GND", "3 0"]).replace("(pad", '(property "Value" "100k") (pad'),
      part("Q1", "9 3", ["GATE", "0 0", 1, pin("G", "passive")], ["GND", "3 0"]),
    ],
    [["D1.1", []]],
  ],
  ["a capacitor to a signal from anywhere", [part("C3", "0 0", ["+3V3", "0 0"], ["X", "3 0"])], [["C3.1", []]]],
])("a supply's taps: %s", (_, parts, taps) => {
  const kinds = new Map<string, ClassKind>([
    ["+3V3", "power"],
    ["FAN-", "power"],
    ["SW", "switching"],
    ["SW2", "switching"],
  ]);
  expect([...tapsOn(boardOf(...parts), ["+3V3"], (net) => kinds.get(net) ?? null, [])]).toEqual(taps);
});

it("takes large resistors alone for a switch node's taps", () => {
  const to = (ref: string, net: string, value: string) =>
    part(ref, "9 0", ["SW", "0 0"], [net, "3 0"]).replace("(pad", `(property "Value" "${value}") (pad`);
  const parts = [
    part("U1", "0 0", ["SW", "0 0", 1, pin("SW", "input")]),
    ...[to("C1", "BST", "100n"), to("L1", "+24V", "47u"), to("R1", "SNUB", "4R7"), to("R2", "RIPPLE", "220k")],
  ];
  const taps = tapsOn(boardOf(...parts), ["SW"], (net) => (net === "SW" ? "switching" : null), []);
  // The capacitor, the coil, the 4R7 resistor and the chip's own pin are left out, the pin even
  // though its type is input. Only the 220k resistor stays, and it may start anywhere.
  expect([...taps]).toEqual([["R2.1", []]]);
});

it("takes no driver's input for a tap where all that its shunt carries comes from there", () => {
  const driver = part("U1", "0 0", ["SENSE", "0 0", 1, pin("BR", "input")]);
  const shunt = part("R1", "9 0", ["SENSE", "0 0"], ["GND", "3 0"]).replace("(pad", '(property "Value" "0R1") (pad');
  const taps = (...more: string[]) => {
    const board = boardOf(driver, shunt, part("C1", "5 0", ["SENSE", "0 0"], ["GND", "3 0"]), ...more);
    return [...tapsOn(board, ["SENSE"], () => "high-current", [{ pad: "R1.1", net: "SENSE", amps: 0.7 }]).keys()];
  };
  // At first only the driver and a capacitor share SENSE with the shunt, so its 0.7 A must come
  // through U1.1. Q1 offers another source, and the same pin then becomes a tap.
  expect([taps(), taps(part("Q1", "0 9", ["SENSE", "0 0"]))]).toEqual([[], ["U1.1"]]);
});

it("leads the pin by which a chip measures a current to the shunt itself, and not to another’s", () => {
  const shunt = (ref: string, to: string) =>
    part(ref, "9 0", ["SENSE", "0 0"], [to, "3 0"]).replace("(pad", '(property "Value" "0R1 1%") (pad');
  // The second pin sits on BAT, the far net of R1 but not of R2. The two shunts are otherwise
  // alike, so this pin alone ties the chip to R1.
  const chip = part("U1", "0 0", ["SENSE", "0 0", 1, pin("SENSE", "input")], ["BAT", "2 0", 2, pin("BAT", "output")]);
  const board = boardOf(
    chip,
    shunt("R1", "BAT"),
    shunt("R2", "FAN"),
    part("L1", "9 9", ["SENSE", "0 0"], ["SW", "3 0"]),
  );
  expect([...tapsOn(board, ["SENSE"], () => "high-current", [])]).toEqual([["U1.1", ["R1.1"]]]);
});

it("tells of a chip that measures a current by what the copper beside its shunt drops, if that matters", () => {
  const said = (ohms: string, ...line: string[]) => {
    const shunt = part("R1", "0 0", ["BAT", "0 0"], ["LOAD", "6 0"]).replace(
      "(pad",
      `(property "Value" "${ohms}") (pad`,
    );
    const chip = part("U1", "12 9", ["LOAD", "0 0", 1, pin("IN-", "input")], ["BAT", "2 0", 1, pin("IN+", "input")]);
    const board = boardOf(shunt, chip, filled("LOAD", "F.Cu", "", 5, -3, 20, 1.5), ...line);
    const classes = [row("load", "high-current", ["LOAD"], { width: 2 })];
    return check("routing", { board }, { classes })
      .said(601)
      .filter((text) => text.includes("measures"));
  };
  const thin = (from: string, to: string) => track("LOAD", from, to, { width: 0.2 });
  // Ends inside the fill, which reaches to y 1.5, but about 6 mm from R1.2 at 6 0, so copper that
  // carries the load lies in between.
  const across = thin("12 9", "12 1");
  expect(said("5m", across)).toEqual([
    expect.stringMatching(
      /^info LOAD .*U1\.1 measures .* R1, but joins .* [56]\.\d mm from R1\.2, .* 10 % of the shunt/,
    ),
  ]);
  // Against 0R1, twenty times 5m, the same copper counts for about 0.5 % instead of 10 %, too
  // little to tell. The second line keeps the small shunt but ends at the centre of R1.2, with no
  // shared copper left to measure.
  expect([said("0R1", across), said("5m", thin("12 9", "6 6"), thin("6 6", "6 0"))]).toEqual([[], []]);
});
