import { renamedNets } from "@gavrovesk/hub/hub/netnames";
import { expect, it } from "vitest";

/** "IN R1.1 R2.1" is a net with its pins. */
const nets = (...lines: string[]) =>
  lines.map((line) => {
    const [name = "", ...pins] = line.split(" ");
    const nodes = pins.map((pin) => ({ ref: pin.split(".")[0]!, pin: pin.split(".")[1]!, fn: null, type: null }));
    return { name, netClass: null, nodes };
  });

it.each<[string, string[], string[], string[][]]>([
  ["renamed", ["/IN R1.1 R2.1"], ["/OUT R1.1 R2.1"], [["/IN", "/OUT"]]],
  ["renamed, with a part more", ["/IN R1.1 R2.1"], ["/OUT R1.1 R2.1 C1.1"], [["/IN", "/OUT"]]],
  ["named at last", ["Net-(R1-Pad1) R1.1 R2.1"], ["/IN R1.1 R2.1"], [["Net-(R1-Pad1)", "/IN"]]],
  ["split", ["/IN R1.1 R2.1 R3.1"], ["/A R1.1 R2.1", "/B R3.1"], []],
  ["merged", ["/IN R1.1 R2.1", "/B R3.1"], ["/OUT R1.1 R2.1 R3.1"], []],
  ["joined with one that keeps its name", ["/IN R1.1 R2.1", "/B R3.1"], ["/B R1.1 R2.1 R3.1"], []],
  ["given to others", ["/IN R1.1 R2.1", "/B R3.1"], ["/OUT R1.1 R2.1", "/IN R3.1"], []],
  ["exchanged", ["/IN R1.1 R2.1", "/B R3.1"], ["/B R1.1 R2.1", "/IN R3.1"], []],
  ["gone, and a pin of it used for another", ["/IN R1.1 R2.1"], ["/LED R1.1 R3.1", "unconnected-(R2-Pad1) R2.1"], []],
  ["gone", ["/IN R1.1 R2.1"], ["unconnected-(R1-Pad1) R1.1"], []],
])("takes a net that was %s for what it is", (_, before, after, renamed) => {
  expect(renamedNets(nets(...before), nets(...after))).toEqual(renamed);
});

it("knows the nets again whose parts have exchanged their references", () => {
  const [before, after] = [nets("Net-(R1-Pad1) R1.1 C1.1", "Net-(R2-Pad1) R2.1 C2.1", "/IN R1.2")].flatMap((was) => [
    was,
    nets("Net-(R2-Pad1) R2.1 C1.1", "Net-(R1-Pad1) R1.1 C2.1", "/OUT R2.2"),
  ]);
  const parts = new Map([
    ["R1", "R2"],
    ["R2", "R1"],
  ]);
  expect(renamedNets(before!, after!, parts)).toEqual([
    ["Net-(R1-Pad1)", "Net-(R2-Pad1)"],
    ["Net-(R2-Pad1)", "Net-(R1-Pad1)"],
    ["/IN", "/OUT"],
  ]);
});
