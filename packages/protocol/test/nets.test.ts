/*
 * Pins down how names from a KiCad design are read: net names are unescaped, cut to their last
 * segment, sorted into kinds and matched across spellings, and part numbers are picked from
 * loosely named fields. Each test builds its own literals and shares no state with the others.
 * Lists of names are mostly filtered or mapped and compared in one go, so a failure shows which of
 * them went astray.
 */
import { distributorOf, distributorPart, makerOf, mpnOf } from "@gavrovesk/protocol/fabs";
import {
  isGround,
  isSinglePinNet,
  lastSegment,
  lookalikeNets,
  netAliases,
  netKind,
  netSpelling,
  unescapeNet,
  withPlainNets,
} from "@gavrovesk/protocol/kicad/nets";
import { expect, test } from "vitest";

test("net names are unescaped and cut", () => {
  // Unescaping is a single pass: {brace} gives "{", and the "{slash}" this forms is not read
  // again. An unknown name such as {constructor} stays as written, which a bare lookup in a plain
  // object would get wrong.
  expect(unescapeNet("A{slash}B{constructor}{return}{brace}slash}{")).toBe("A/B{constructor}\n{slash}{");
  // Slashes inside "Net-(" and "unconnected-(" belong to the pin's name and must not cut it. A
  // trailing slash is dropped, but a lone "/" stays, so that the result is not empty.
  const names = ["/power/VBUS", "Net-(U1-A/B)", "unconnected-(J1-D/N)", "/x/", "/"];
  expect(names.map(lastSegment)).toEqual(["VBUS", "Net-(U1-A/B)", "unconnected-(J1-D/N)", "x", "/"]);
});

test("a net of one pin is no missing wire where a flag says that it is meant", () => {
  const types = ["passive", "passive+no_connect", null];
  expect(types.map((type) => isSinglePinNet({ name: "/GPIO4", nodes: [{ type }] }))).toEqual([true, false, true]);
  // The name alone is enough here, though the pin's type carries no no_connect.
  expect(isSinglePinNet({ name: "unconnected-(U1-NC)", nodes: [{ type: "passive" }] })).toBe(false);
});

test("nets are told by their pins and names", () => {
  const kind = (name: string, type?: string) => netKind({ name, nodes: [{ type }] });
  const power = ["/power/+3V3", "/DC_IN", "/VIN_F", "-12V", "1.8V", "agnd", "Net-(BATT1-+)"];
  expect(power.filter((name) => kind(name) !== "power")).toEqual([]);
  // Each of these but HT holds a supply's word, yet a further word such as SENSE, MEAS or EN, or a
  // mark of negation, makes it a signal.
  const signals = [
    "/amp/PIEZO_IN",
    "/sig/DATA_BUS",
    "/sig/VIN_SENSE",
    "/VBAT_MEAS",
    "3V3_EN",
    "/nLED_PWR",
    "/~{VIN_PWR_BAD}",
    "/VIN_PWR_ON",
    "!AMP_PWR",
    "/usb/VBUSCTRL",
    "HT",
  ];
  expect(signals.filter((name) => kind(name) !== "signal")).toEqual([]);
  const ht = { name: "HT", nodes: [{ type: "passive" }] };
  // HT says nothing by itself, so either the supply flag or the net class has to suffice.
  expect([netKind({ ...ht, supply: true }), netKind({ ...ht, netClass: "power" })]).toEqual(["power", "power"]);
  expect(kind("unconnected-(U1-GND)", "power_in")).toBe("unconnected");
  // All pins are passive, so only the references differ: two resistors at chip U3 make a signal,
  // while one resistor, or two at connector J2 without a chip, leave it power.
  const at = (...refs: string[]) => netKind({ name: "/VBAT_S", nodes: refs.map((ref) => ({ ref, type: "passive" })) });
  // The middle of a battery's divider, and a supply behind a resistor.
  expect([at("R11", "R12", "C3", "U3"), at("R11", "C3", "U3"), at("R11", "R12", "J2")]).toEqual([
    "signal",
    "power",
    "power",
  ]);
  const fed = [{ ref: "U3", type: "output" }, { ref: "R11" }, { ref: "R12" }];
  expect(netKind({ name: "+5V_LED", nodes: fed }), "lamps behind a switch").toBe("power");
  // A pin is written "ref function type", split at spaces: "R1" alone becomes a passive pin with
  // an empty function.
  const of = (name: string, ...pins: string[]) => {
    const nodes = pins.map((pin) => pin.split(" ")).map(([ref = "", fn = "", type = "passive"]) => ({ ref, fn, type }));
    return netKind({ name, nodes });
  };
  const port = "U1 PA3 bidirectional";
  const lamps = [
    of("/LED_PWR", port, "R1"),
    of("/LED_PWR", port, "Q1 G", "R1"),
    of("/AMP_PWR", port, "Q1 G", "R1", "P1 Pin_1"),
    of("/LED_PWR", "R1", "D1 A"),
    of("/BATT_LOW", port, "U2 ALERT output"),
    of("/VIN_G", "Q1 G", "D1 A", "R1"),
  ];
  expect(lamps, "what is only called after power").toEqual(lamps.map(() => "signal"));
  // Counterparts to the list above: port and R1 on /LED_PWR are a signal, but C1 added makes it
  // power, and so does the name VBUS_PWR with the same two pins. /VIN_F has a gate on it too, but
  // also the drain of Q1.
  const rails = [
    of("/VBUS_PWR", port, "R1"),
    of("/LED_PWR", "Q1 D", "R1", "R2"),
    of("/LED_PWR", port, "R1", "C1"),
    of("/CAM_PWR", "U2 OUT output", "J1"),
    of("/PWR", "R1", "R2"),
    of("/MOTOR_PWR", "J1", "F1"),
    of("/VIN_F", "Q1 D", "Q2 G", "R1"),
  ];
  expect(rails, "what may carry a current").toEqual(rails.map(() => "power"));
  // A power_out pin outweighs a generated name.
  expect([kind("Net-(U1-FB)"), kind("Net-(U1-FB)", "power_out"), kind("/SDA")]).toEqual(["unnamed", "power", "signal"]);
});

test("grounds are told by their own name, whatever their sheet", () => {
  const grounds = ["GND", "/Power/GND", "/ANALOG_GND", "GNDPWR", "VSSA", "/io/0V"];
  // Only the last segment counts, and as a whole: /GND/SDA lies on a sheet called GND, and 0V9
  // merely begins like 0V.
  expect([...grounds, "0V9", "/GND/SDA", "Net-(U1-GND)", "LED_GND_EN"].filter(isGround)).toEqual(grounds);
});

test("a net is found however somebody writes it", () => {
  // Two sheets have a GND, so that alias must keep both nets, in the order given.
  const aliases = netAliases([{ name: "/A/GND" }, { name: "/B/GND" }, { name: "/USB/D{slash}N" }, { name: "D/N" }]);
  expect(aliases.get("GND")).toEqual(["/A/GND", "/B/GND"]);
  for (const alias of ["/USB/D{slash}N", "USB/D{slash}N", "D{slash}N", "/USB/D/N", "USB/D/N"])
    expect(aliases.get(alias)).toEqual(["/USB/D{slash}N"]);
  // A net's own name is never shared with one that only reads like it.
  expect(aliases.get("D/N")).toEqual(["D/N"]);
});

test("a net is spelt as the design has it, unless it could be another", () => {
  const names = ["/USB/D{slash}N", "A/B", "/x/C/D", "/x/C{slash}D", "/y/IN", "/z/IN"];
  const written = ["/USB/D/N", "/USB/D{slash}N", "A{slash}B", "/x/C/D", "IN", "D/N", "y/IN", "OUT"];
  // "IN" stays as written because /y/IN and /z/IN both fit, while "y/IN" fits just one. An exact
  // name wins over one that reads the same, as /x/C/D does, and an unknown name comes back
  // unchanged.
  const found = [names[0], names[0], "A/B", "/x/C/D", "IN", names[0], "/y/IN", "OUT"];
  expect(written.map(netSpelling(names))).toEqual(found);
});

test("a text names nets plainly, but for a custom rule's condition, which KiCad would match to none", () => {
  const rule = `(rule r (condition "A.NetName == '/D{slash}N'"))`;
  // The text on both sides of the rule is still made plain, so the exception must end with the
  // rule.
  expect(withPlainNets(`/D{slash}N, A{slash}B ${rule} C{slash}D`)).toBe(`/D/N, A/B ${rule} C/D`);
  // The root sheet's label A/B, beside the net B of the sheet A.
  const kept = lookalikeNets(["/A/B", "/A{slash}B", "/A{slash}B2", "/C{slash}D"].map((name) => ({ name })));
  // Both lookalikes keep their escapes, also without the leading slash or before a full stop.
  // /A{slash}B2 merely begins like one of them and is made plain.
  const told = "/A/B, /A{slash}B, A{slash}B.";
  expect(withPlainNets(`${told} /A{slash}B2, /C{slash}D`, kept)).toBe(`${told} /A/B2, /C/D`);
});

test("part numbers are found in a part's fields", () => {
  // A lone "~" counts as empty, and names are compared without regard to case or outer spaces.
  // "Part Number" comes first in the object but gives way to the more exact name.
  expect(mpnOf({ "Part Number": "P", MPN: " ~ ", "manufacturer part number ": " XY100 " })).toBe("XY100");
  expect(mpnOf(new Map([[" mpn ", "A"]]))).toBe("A");
  expect(mpnOf({ Manufacturer_Part_Number: "B" })).toBe("B");
  expect(mpnOf({ "P/N": "C0805C475M3PAC", Package: "0805" })).toBe("C0805C475M3PAC");
  expect(mpnOf({ Value: "10k" })).toBe("");
  expect(makerOf({ Manufacturer: "~", MANUFACTURER_NAME: " GCT " })).toBe("GCT");
  // The field's name sets the preference, not its place in the object.
  expect(makerOf({ MFR: "M", Mfg: "B", MANUFACTURER: "A" })).toBe("A");
  const fields = { "LCSC Part #": " C123 ", LCSC: " ~ ", "mouser pn": "1" };
  // "constructor" must give an empty string, not something inherited from Object.
  expect(["LCSC", "Mouser", "constructor"].map((id) => distributorPart(fields, id))).toEqual(["C123", "1", ""]);
  // Both directions have to agree on a field's name: the one reads the number from it, the other
  // tells whose number it is.
  for (const name of ["lcsc", "LCSC_Part", "LCSC part", "JLCPCB Part"])
    expect([distributorPart({ [name]: "C5" }, "LCSC"), distributorOf(name)?.id]).toEqual(["C5", "LCSC"]);
  expect(distributorOf(" lcsc part # ")?.id).toBe("LCSC");
  expect(distributorOf("Value")).toBeUndefined();
});
