/*
 * Compares the nets of a board before and after edits and checks which old names netsSince pairs
 * with new ones. The tables write nets as short lines, which a helper turns into objects. The
 * first table takes one edit at a time; the later tests feed results back in, either the nets that
 * are lost so far or the earlier renames, so there the order of the edits matters.
 */
import { type LostNet, netsSince } from "@gavrovesk/hub/hub/netnames";
import { expect, it } from "vitest";

/** "IN R1.1 R2.1" is a net with its pins. */
const nets = (...lines: string[]) =>
  lines.map((line) => {
    const [name = "", ...pins] = line.split(" ");
    const nodes = pins.map((pin) => ({ ref: pin.split(".")[0]!, pin: pin.split(".")[1]!, fn: null, type: null }));
    return { name, netClass: null, nodes };
  });

// Each row has the nets before, the nets after and the expected pairs of old and new name. An
// empty list means that no name may be carried over, as when /IN splits into /A and /B and neither
// is plainly its successor.
it.each<[string, string[], string[], string[][]]>([
  ["renamed", ["/IN R1.1 R2.1"], ["/OUT R1.1 R2.1"], [["/IN", "/OUT"]]],
  ["renamed, with a part more", ["/IN R1.1 R2.1"], ["/OUT R1.1 R2.1 C1.1"], [["/IN", "/OUT"]]],
  ["named at last", ["Net-(R1-Pad1) R1.1 R2.1"], ["/IN R1.1 R2.1"], [["Net-(R1-Pad1)", "/IN"]]],
  ["split", ["/IN R1.1 R2.1 R3.1"], ["/A R1.1 R2.1", "/B R3.1"], []],
  ["merged", ["/IN R1.1 R2.1", "/B R3.1"], ["/OUT R1.1 R2.1 R3.1"], []],
  ["joined with one that keeps its name", ["/IN R1.1 R2.1", "/B R3.1"], ["/B R1.1 R2.1 R3.1"], []],
  [
    "renamed, its name given to another",
    ["/IN R1.1 R2.1", "/B R3.1 R4.1"],
    ["/OUT R1.1 R2.1", "/IN R3.1 R4.1"],
    [
      ["/IN", "/OUT"],
      ["/B", "/IN"],
    ],
  ],
  [
    "exchanged",
    ["/IN R1.1 R2.1", "/B R3.1 R4.1"],
    ["/B R1.1 R2.1", "/IN R3.1 R4.1"],
    [
      ["/IN", "/B"],
      ["/B", "/IN"],
    ],
  ],
  ["exchanged between pins of a connector", ["/TX J1.2", "/RX J1.3"], ["/RX J1.2", "/TX J1.3"], []],
  ["renamed, its name given to new parts", ["/IN R1.1 R2.1"], ["/OUT R1.1 R2.1", "/IN C1.1 C2.1"], [["/IN", "/OUT"]]],
  [
    "named like one that was named like one that fell apart",
    ["/A R1.1", "/IN R2.1", "/B R3.1 R4.1"],
    ["/IN R1.1", "/B R2.1", "/C R3.1", "/D R4.1"],
    [],
  ],
  ["gone, and a pin of it used for another", ["/IN R1.1 R2.1"], ["/LED R1.1 R3.1", "unconnected-(R2-Pad1) R2.1"], []],
  ["gone", ["/IN R1.1 R2.1"], ["unconnected-(R1-Pad1) R1.1"], []],
])("takes a net that was %s for what it is", (_, before, after, renamed) => {
  expect(netsSince(nets(...before), nets(...after)).renamed).toEqual(renamed);
});

/** Pins that nothing is joined to. */
const loose = (...pins: string[]) => pins.map((pin) => `unconnected-(${pin}) ${pin}`);

it.each<[string, string[][], string[][]]>([
  [
    "taken apart first",
    [["/IN R1.1 R2.1"], ["/B R3.1", ...loose("R1.1", "R2.1")], ["/B R3.1", "/OUT R1.1 R2.1"]],
    [["/IN", "/OUT"]],
  ],
  ["deleted with its parts, whose references others have now", [["/IN R1.1 R2.1"], [], ["/OUT R1.1 R2.1"]], []],
  [
    "put together pin by pin",
    [
      ["/IN R1.1 R2.1 R3.1"],
      loose("R1.1", "R2.1", "R3.1"),
      ["/OUT R1.1", ...loose("R2.1", "R3.1")],
      ["/OUT R1.1 R2.1", ...loose("R3.1")],
      ["/OUT R1.1 R2.1 R3.1"],
    ],
    [["/IN", "/OUT"]],
  ],
  ["brought back", [["/IN R1.1 R2.1"], loose("R1.1", "R2.1"), ["/IN R1.1 R2.1"], ["/IN R1.1 R2.1", "/OUT R3.1"]], []],
  [
    "taken apart, its pins given to others",
    [["/IN R1.1 R2.1", "/B R3.1"], ["/B R3.1", ...loose("R1.1", "R2.1")], ["/B R3.1 R1.1 R2.1"]],
    [],
  ],
  [
    "joined with another, which lost its own pins",
    [["/IN R1.1 R2.1", "/B R3.1"], ["/B R1.1 R2.1 R3.1"], ["/B R1.1 R2.1"]],
    [],
  ],
])("knows a net again that was %s", (_, edits, renamed) => {
  // Nets that vanished in one edit and may return in a later one. For “taken apart first”, /IN is
  // lost in the first edit, and the second finds its pins R1.1 and R2.1 together again in /OUT.
  let lost: LostNet[] = [];
  const found = edits.slice(1).flatMap((after, i) => {
    // The slice drops the first state, so edits[i] is the state just before this one. The empty
    // map says that no parts changed their references.
    const since = netsSince(nets(...edits[i]!), nets(...after), new Map(), lost);
    lost = since.lost;
    return since.renamed;
  });
  expect(found).toEqual(renamed);
  // By the end of each row nothing may still be waiting, whether the net was found again or given
  // up.
  expect(lost).toEqual([]);
});

it("has the record stay with a net, there and back, though a lone part has its other name at times", () => {
  // R1 and R2 are the net to follow. R9 is the lone part: it carries /NEW by itself while the net
  // is called /OLD, which could be mistaken for the net.
  const [plain, named, joined, alone] = ["/OLD R1.1 R2.1", "/NEW R1.1 R2.1", "/NEW R1.1 R2.1 R9.1", "/NEW R9.1"];
  const states = [[plain], [plain, alone], [joined], [plain, alone], [named], [joined], [plain, alone], [plain]];
  let [record, last] = ["/OLD", [plain]];
  const earlier: [string, string][] = [];
  for (const state of states) {
    const isNamed = (name: string) => name === record;
    const { renamed } = netsSince(nets(...last), nets(...state), new Map(), [], isNamed, earlier);
    // Follows the rename if there is one for the current name and otherwise keeps it. Over the
    // eight states the record is /OLD, /OLD, /NEW, /OLD, /NEW, /NEW, /OLD, /OLD.
    record = new Map(renamed).get(record) ?? record;
    // Added after the comparison, so each call sees only the renames of the states before it.
    earlier.push(...renamed);
    last = state;
    expect(state[0]).toContain(record);
  }
});

it("knows the nets again whose parts have exchanged their references", () => {
  const [before, after] = [nets("Net-(R1-Pad1) R1.1 C1.1", "Net-(R2-Pad1) R2.1 C2.1", "/IN R1.2")].flatMap((was) => [
    was,
    nets("Net-(R2-Pad1) R2.1 C1.1", "Net-(R1-Pad1) R1.1 C2.1", "/OUT R2.2"),
  ]);
  // Old reference to new one. With it R1.1 C1.1 reads as R2.1 C1.1, which is the net now named
  // Net-(R2-Pad1), and pin R1.2 of /IN becomes R2.2 of /OUT.
  const parts = new Map([
    ["R1", "R2"],
    ["R2", "R1"],
  ]);
  expect(netsSince(before!, after!, parts).renamed).toEqual([
    ["Net-(R1-Pad1)", "Net-(R2-Pad1)"],
    ["Net-(R2-Pad1)", "Net-(R1-Pad1)"],
    ["/IN", "/OUT"],
  ]);
});
