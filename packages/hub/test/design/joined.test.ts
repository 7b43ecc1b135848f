import { joinedNets } from "@gavrovesk/hub/design/schedit/changes";
import type { Landing } from "@gavrovesk/kicad/ops";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { expect, test } from "vitest";

/** A netlist of nets written as "NAME REF.PIN REF.PIN". */
const netlist = (...nets: string[]): Netlist => ({
  parts: [],
  nets: nets.map((written) => {
    const [name = "", ...pins] = written.split(" ");
    const nodes = pins.map((id) => {
      const [ref = "", pin = ""] = id.split(".");
      return { ref, pin, fn: null, type: "passive" };
    });
    return { name, netClass: null, nodes };
  }),
});

const before = netlist("VCC C1.1 U1.1", "GND C1.2 U1.2", "Net-(D1-K) D1.1 R3.1", "unconnected-(J1-Pad1) J1.1");
const on = (pin: string, other: string): Landing[] => [{ pin, on: other }];

test.each<[string, string, Landing[], string[], boolean, string | null]>([
  [
    "a part that shorts two nets",
    "GND C1.1 U1.1 C1.2 U1.2 R9.1",
    on("R9.1", "C1.1"),
    [],
    false,
    "VCC (C1.1) and GND (C1.2)",
  ],
  ["the same beside a wire", "GND C1.1 U1.1 C1.2 U1.2 R9.1", on("R9.1", "C1.1"), [], true, "VCC (C1.1) and GND (C1.2)"],
  [
    "a part that shorts an unnamed net",
    "GND D1.1 R3.1 C1.2 U1.2 R9.1",
    on("R9.1", "D1.1"),
    [],
    false,
    "Net-(D1-K) (D1.1)",
  ],
  ["a wire between two nets", "GND C1.1 U1.1 C1.2 U1.2", [], [], true, null],
  ["an unnamed net that one of its pins is connected by", "GND D1.1 R3.1 C1.2 U1.2", [], ["D1.1"], false, null],
  ["the same where a part lies on the other", "GND D1.1 R3.1 C1.2 R9.1", on("R9.1", "C1.2"), ["D1.1"], false, null],
  ["a power symbol on a pin of an unnamed net", "GND D1.1 R3.1 C1.2 U1.2", on("#PWR1.1", "D1.1"), [], false, null],
  ["a part on a pin that was on no net", "GND J1.1 C1.2 U1.2 R9.1", on("R9.1", "J1.1"), [], false, null],
])("nets are joined by accident or on purpose: %s", (_, net, landed, left, draws, joined) => {
  const told = joinedNets(before, netlist(net), { hasLeft: (pin) => left.includes(pin), landed }, draws);
  expect(told).toEqual(joined === null ? [] : [expect.stringContaining(joined)]);
});
