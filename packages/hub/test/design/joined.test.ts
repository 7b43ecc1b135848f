import { pinNets, supplyClasses } from "@gavrovesk/hub/design/schedit/changes";
import { judgeNets } from "@gavrovesk/hub/design/schedit/verdict";
import type { Landing, Supply } from "@gavrovesk/kicad/ops";
import { NetsNow } from "@gavrovesk/kicad/ops/nets";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { expect, test } from "vitest";

/** A netlist of nets written as "NAME REF.PIN REF.PIN". */
const netlist = (...nets: string[]): Netlist => ({
  parts: [],
  nets: nets.map((written) => {
    const [name = "", ...pins] = written.split(" ");
    const nodes = pins.map((id) => {
      const [ref = "", pin = ""] = id.split(".");
      return { ref, pin, fn: null, type: name.endsWith("Pad2)") ? "passive+no_connect" : "passive" };
    });
    return { name, netClass: null, nodes };
  }),
});

const before = netlist(
  "VCC C1.1 U1.1",
  "GND C1.2 U1.2",
  "Net-(D1-K) D1.1 R3.1",
  "unconnected-(J1-Pad1) J1.1",
  "unconnected-(J1-Pad2) J1.2",
);
const on = (pin: string, other: string): Landing[] => [
  { pin, on: other, net: pinNets(before).get(other), at: "(1, 2)" },
];
const SHORT = "GND C1.1 U1.1 C1.2 U1.2 R9.1";
const VCC_GND = "VCC (C1.1) and GND (C1.2)";

const supply = (name: string, beside: string, more = {}): Supply[] => [
  { pin: "#PWR1.1", name, isNew: name === "+5V", clashes: false, beside, ...more },
];

interface Case {
  landed?: Landing[];
  supplies?: Supply[];
  /** The nets that each drawn item joins. */
  links?: (string | null)[][];
  edit?: (nets: NetsNow) => void;
  asked?: string;
  unasked?: string;
}

test.each<[string, string[], Case]>([
  ["a part shorts two nets", [SHORT], { landed: on("R9.1", "C1.1"), unasked: VCC_GND }],
  [
    "the same where a wire joins them",
    [SHORT],
    { landed: on("R9.1", "C1.1"), links: [["unconnected-(R9.1)", "GND"]], unasked: VCC_GND },
  ],
  ["a power symbol shorts two nets", [SHORT], { landed: on("#PWR1.1", "C1.1"), unasked: "#PWR1.1 lies on C1.1" }],
  ["two nets meet while wires are drawn on both", [SHORT], { links: [["VCC"], ["GND"]], unasked: VCC_GND }],
  [
    "a part shorts an unnamed net",
    ["GND D1.1 R3.1 C1.2 U1.2 R9.1"],
    { landed: on("R9.1", "D1.1"), unasked: "Net-(D1-K) (D1.1)" },
  ],
  [
    "the same where the pins are connected to a new net",
    ["VCC C1.1 U1.1 J1.1 R9.1", "GND C1.2 U1.2"],
    {
      landed: on("R9.1", "C1.1"),
      edit: (nets) => nets.put("J1.1", "SDA"),
      unasked: "VCC (C1.1) and SDA (J1.1), as R9.1 lies on C1.1",
    },
  ],
  [
    "a wire joins two nets, and a part lies on one of them elsewhere",
    [SHORT],
    { landed: on("R9.1", "C1.1"), links: [["VCC", "GND"]], asked: `joined ${VCC_GND}` },
  ],
  [
    "a wire between new pins bends on another one's",
    ["VCC C1.1 U1.1 R8.1 R9.1"],
    { links: [["unconnected-(R8.1)", "unconnected-(R9.1)"]], unasked: "VCC (C1.1) and R8.1 and R9.1" },
  ],
  ["a wire bends on a free pin", ["VCC C1.1 U1.1 J1.1"], { links: [["VCC"]], unasked: "VCC (C1.1) and J1.1" }],
  [
    "the same pins are wired to a part that lies on a net",
    ["VCC C1.1 U1.1 R8.1 R9.1"],
    { landed: on("R9.1", "C1.1"), links: [["unconnected-(R8.1)", "unconnected-(R9.1)"]] },
  ],
  [
    "a new supply's symbol lies on a rail",
    ["VCC C1.1 U1.1"],
    { landed: on("#PWR1.1", "C1.1"), supplies: supply("+5V", "C1.1"), unasked: "VCC (C1.1) and +5V (#PWR1.1)" },
  ],
  [
    "the same at the end of a wire",
    ["VCC C1.1 U1.1"],
    {
      supplies: supply("+5V", "C1.1", { clashes: true }),
      links: [["VCC"]],
      unasked: "VCC (C1.1) and +5V (#PWR1.1), as #PWR1.1 names it +5V",
    },
  ],
  [
    "a rail whose last name was deleted gets another one",
    ["GND C1.1 U1.1 C1.2 U1.2"],
    {
      landed: on("#PWR1.1", "C1.1"),
      links: [["unconnected-(C1.1)", "GND"]],
      edit: (nets) => nets.cut("VCC"),
      asked: `joined ${VCC_GND}`,
    },
  ],
  [
    "another piece of a net was led on",
    ["SDA C1.1", "GND U1.1 C1.2 U1.2"],
    { links: [["unconnected-(C1.1)", "GND"]], edit: (nets) => nets.cut("VCC"), unasked: "VCC (U1.1) and GND (C1.2)" },
  ],
  [
    "a new supply's symbol names a net that a wire shorts",
    ["VCC C1.1 U1.1 D1.1 R3.1"],
    {
      supplies: supply("+5V", "D1.1"),
      links: [["Net-(D1-K)", "+5V"]],
      unasked: "VCC (C1.1) and Net-(D1-K) (D1.1) and +5V (#PWR1.1)",
    },
  ],
  [
    "a piece that was cut off meets a net that nothing leads to",
    ["VCC C1.1", "GND U1.1 C1.2 U1.2"],
    { links: [["VCC", "SDA"]], edit: (nets) => nets.cut("VCC"), unasked: "VCC (U1.1) and GND (C1.2)" },
  ],
  ["a wire joins two nets", [SHORT], { links: [["VCC", "GND"]], asked: `joined ${VCC_GND}` }],
  [
    "two wires do so by an unnamed one",
    ["GND C1.1 U1.1 C1.2 U1.2 D1.1 R3.1"],
    {
      links: [
        ["VCC", "Net-(D1-K)"],
        ["GND", "Net-(D1-K)"],
      ],
      asked: `joined ${VCC_GND} and Net-(D1-K) (D1.1)`,
    },
  ],
  ["a wire leads where only KiCad can follow", [SHORT], { links: [["VCC", null]], asked: `joined ${VCC_GND}` }],
  [
    "an unnamed net is connected by one pin",
    ["GND D1.1 R3.1 C1.2 U1.2"],
    { edit: (nets) => nets.join("Net-(D1-K)", "GND") },
  ],
  [
    "the same where a part lies on the other net",
    ["GND D1.1 R3.1 C1.2 R9.1"],
    { landed: on("R9.1", "C1.2"), edit: (nets) => nets.join("Net-(D1-K)", "GND") },
  ],
  [
    "a power symbol names a net",
    ["GND D1.1 R3.1 C1.2 U1.2"],
    { landed: on("#PWR1.1", "D1.1"), links: [["Net-(D1-K)", "GND"]] },
  ],
  ["a part connects a free pin", ["GND J1.1 C1.2 U1.2 R9.1"], { landed: on("R9.1", "J1.1") }],
  ["a net falls apart", ["VCC C1.1", "Net-(U1-A) U1.1"], { unasked: "C1.1 (VCC) and U1.1 (Net-(U1-A))" }],
  [
    "a wire is deleted",
    ["VCC C1.1", "unconnected-(U1-A) U1.1"],
    { edit: (nets) => nets.cut("VCC"), asked: "parted VCC: C1.1 (VCC) and U1.1" },
  ],
  [
    "one unit of a part takes a pin to another net",
    ["VCC C1.1 U1.1", "GND C1.2 U1.2 U1.1"],
    { edit: (nets) => nets.cut("VCC"), unasked: "U1.1 on VCC and on GND" },
  ],
  [
    "a net's label is deleted, and one of its pins connected by a new name",
    ["SDA C1.1 U1.1"],
    {
      links: [["VCC", "SDA"]],
      edit: (nets) => {
        nets.cut("VCC");
        nets.put("C1.1", "SDA");
      },
    },
  ],
  [
    "another net falls apart than that of the deleted wire",
    ["VCC C1.1", "Net-(U1-A) U1.1"],
    { edit: (nets) => nets.cut("GND"), unasked: "C1.1 (VCC) and U1.1 (Net-(U1-A))" },
  ],
  [
    "a wire from an unnamed net touches another one on its way",
    ["GND D1.1 R3.1 C1.2 U1.2 R9.1"],
    { links: [["Net-(D1-K)"]], unasked: "Net-(D1-K) (D1.1) and GND (C1.2)" },
  ],
  [
    "the same where that wire's net gets a new name",
    ["VCC C1.1 U1.1 D1.1 R3.1"],
    {
      links: [["Net-(D1-K)", "SDA"]],
      edit: (nets) => nets.join("Net-(D1-K)", "SDA"),
      unasked: "VCC (C1.1) and SDA (D1.1)",
    },
  ],
  [
    "a wire elsewhere, and a pin that is marked as not connected is joined",
    ["GND C1.2 U1.2 J1.2"],
    { links: [["VCC"]], unasked: "J1.2, which is marked as not connected" },
  ],
  [
    "a wire ends on such a pin",
    ["GND C1.2 U1.2 J1.2"],
    { links: [["GND", "unconnected-(J1-Pad2)"]], asked: "joined J1.2, which is marked as not connected" },
  ],
  [
    "two units of a new part join two nets by a pin that both draw",
    ["VCC C1.1 U1.1 U9.4", "GND C1.2 U1.2 U9.4"],
    { unasked: "U9.4 on VCC and on GND" },
  ],
  [
    "a part shorts a piece that was cut off",
    ["VCC C1.1", "GND U1.1 C1.2 U1.2 R9.1"],
    { landed: on("R9.1", "U1.1"), edit: (nets) => nets.cut("VCC"), unasked: "as R9.1 lies on U1.1" },
  ],
  [
    "a part lands on a bus",
    ["VCC C1.1", "Net-(U1-A) U1.1"],
    { landed: on("R9.1", "a bus"), unasked: "joined on VCC, as R9.1 lies on a bus" },
  ],
  [
    "a piece that was cut off goes on to another net",
    ["VCC C1.1", "GND U1.1 C1.2 U1.2"],
    {
      links: [["unconnected-(U1.1)", "GND"]],
      edit: (nets) => nets.cut("VCC"),
      asked: "parted VCC: C1.1 (VCC) and U1.1 (GND)",
    },
  ],
  [
    "a wire between new pins bends on a net, and one of them lies on a free pin",
    ["VCC C1.1 U1.1 J1.1 R8.1 R9.1"],
    {
      landed: on("R9.1", "J1.1"),
      links: [["unconnected-(R8.1)", "unconnected-(R9.1)"]],
      unasked: "VCC (C1.1) and R8.1 and R9.1",
    },
  ],
  [
    "two nets meet whose pins were all replaced",
    ["GND R8.1 R9.1"],
    {
      edit: (nets) => {
        for (const ref of ["C1", "U1"]) nets.move(ref);
        nets.put("R8.1", "VCC");
        nets.put("R9.1", "GND");
      },
      unasked: "VCC (R8.1) and GND (R9.1)",
    },
  ],
  ["two pins change places", ["VCC C1.2 U1.1", "GND C1.1 U1.2"], { edit: (nets) => nets.move("C1") }],
])(
  "a net changes by accident or on purpose: %s",
  (_, after, { landed = [], supplies = [], links = [], edit, asked, unasked }) => {
    const nets = new NetsNow(pinNets(before));
    edit?.(nets);
    const told = (sentence: string | undefined) => (sentence === undefined ? [] : [expect.stringContaining(sentence)]);
    expect(
      judgeNets(before, netlist(...after), {
        nets,
        landed,
        supplies,
        links: () => links.map((link) => new Set(link)),
        bends: () => [],
        pinless: () => [],
      }),
    ).toEqual({
      asked: told(asked),
      unasked: told(unasked),
    });
  },
);

test("tells which class a new supply has fallen into, unless it is one of supplies", () => {
  const classes = {
    "/USB_OLD_VBUS": "90ohm",
    "/USB_VBUS": "90ohm",
    "/USB_D": "90ohm",
    "+5V": "Power",
    "+3V3": "Default",
    GND: "Ground",
  };
  const { parts, nets } = netlist(...Object.keys(classes));
  const after = { parts, nets: nets.map((net, i) => ({ ...net, netClass: Object.values(classes)[i]! })) };
  expect(supplyClasses(netlist("/USB_OLD_VBUS"), after)).toEqual([
    expect.stringMatching(/^\/USB_VBUS is a supply, and KiCad has it in the net class 90ohm/),
  ]);
});
