// Whole blocks with the footprints of KiCad's libraries: where a block's parts stand decides what can be drawn and
// read.

import { readFileSync, writeFileSync } from "node:fs";
import { rulesOf } from "@gavrovesk/hub/design/copper";
import { copperSettings } from "@gavrovesk/hub/design/pcbedit/settings";
import { itemOps } from "@gavrovesk/hub/design/pcbops";
import type { ItemOp } from "@gavrovesk/hub/design/pcbops/types";
import type { EdgeItem, LayoutRegion } from "@gavrovesk/hub/layout/model";
import { blockOps } from "@gavrovesk/hub/layout/place";
import { namedStep, stepSpec } from "@gavrovesk/hub/layout/routestep";
import { extents } from "@gavrovesk/hub/layout/slots";
import { BoardFile } from "@gavrovesk/kicad/board";
import { rectGap } from "@gavrovesk/kicad/geometry";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { settleReferences } from "@gavrovesk/kicad/silkscreen";
import { routeStep } from "@gavrovesk/kicad/steproute";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { distance, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { expect, it } from "vitest";
import { FOOTPRINTS, kicadCli, pcbnew, scratch } from "../../../../testing/kicad.js";
import { factsOf, item, planOf, row } from "./checked.js";
import { modelsOf, netlistOf } from "./circuit.js";

/** A board of so many mm with a netlist's parts, which wait below it but for those with a place. */
function boardWith({ parts, nets }: Netlist, [width, height]: Point, at: Record<string, number[]>): BoardFile {
  // Flattens the nets into triples of part, pin number and net name, the shape that the script
  // loops over.
  const pads = nets.flatMap(({ name, nodes }) => nodes.map(({ ref, pin }) => [ref, pin, name]));
  // A place is x, y and angle. Parts without one stand 15 mm apart in a row 30 mm below the
  // board's lower edge, as y grows downwards: on a board 40 mm high, the third part of the list
  // waits at [30, 70, 0]. The index counts the placed parts too, so the row can have gaps.
  const given = parts.map(({ ref, footprint }, i) => [ref, footprint, ...(at[ref] ?? [15 * i, height + 30, 0])]);
  // Runs in KiCad's Python, with the data as JSON in the first argument and the file to save in
  // the second. `dict.fromkeys` makes each net once, and the nets join the board before any pad
  // refers to them. Pads are matched by number without stopping at the first hit, so all pads that
  // share a number, as an exposed pad and its thermal vias do, get the net. The saved text is
  // printed, since that is what the caller reads back.
  const script = `
width, height, parts, pads = json.loads(sys.argv[1])
board = pcbnew.BOARD()
point = lambda x, y: pcbnew.VECTOR2I(pcbnew.FromMM(x), pcbnew.FromMM(y))
edge = pcbnew.PCB_SHAPE(board, pcbnew.SHAPE_T_RECT)
edge.SetLayer(pcbnew.Edge_Cuts)
edge.SetStart(point(0, 0))
edge.SetEnd(point(width, height))
board.Add(edge)
nets = {name: pcbnew.NETINFO_ITEM(board, name) for name in dict.fromkeys(net for _, _, net in pads)}
for net in nets.values(): board.Add(net)
for ref, footprint, x, y, angle in parts:
    library, name = footprint.split(":")
    part = pcbnew.FootprintLoad("${FOOTPRINTS}/" + library + ".pretty", name)
    part.SetReference(ref)
    part.SetPosition(point(x, y))
    part.SetOrientationDegrees(angle)
    for pad in part.Pads():
        for owner, number, net in pads:
            if owner == ref and number == pad.GetNumber(): pad.SetNet(nets[net])
    board.Add(part)
pcbnew.SaveBoard(sys.argv[2], board, True)
print(open(sys.argv[2]).read())
`;
  const file = `${scratch("board")}/amp.kicad_pcb`;
  return new BoardFile("amp.kicad_pcb", pcbnew(script, JSON.stringify([width, height, given, pads]), file));
}

const CAP = "Capacitor_SMD:C_0402_1005Metric";
const RES = "Resistor_SMD:R_0402_1005Metric";

/** By the blocks that each holds. */
type Boxes = Record<string, LayoutRegion["box"]>;

/** Places blocks in their regions, one after the other, and settles the references as the edit does. */
async function placed(netlist: Netlist, size: Point, at: Record<string, number[]>, boxes: Boxes) {
  // Rebound after each edit below, because an edit yields a new board rather than changing this
  // one.
  let board = boardWith(netlist, size, at);
  const { rows } = modelsOf(netlist);
  // Each part given a place becomes a fixed item of the plan. Its position and rotation are read
  // back from the board, so that the plan agrees with what KiCad saved.
  const edges = Object.keys(at).map((id) => {
    const { at: place, angle: rotation } = board.footprint(id)!;
    return item<EdgeItem>({ id, edge: null, fixed: { at: [...place], rotation, side: "front" } });
  });
  const classes = rows.map((each) => row(each.id, each.kind, each.nets, each));
  // A key can name several blocks, parted by spaces: "u1 j1" makes one region with that id which
  // holds the blocks u1 and j1.
  const regions = Object.entries(boxes).map(([id, box]) =>
    item<LayoutRegion>({ id, name: id, box, blocks: id.split(" ") }),
  );
  const layout = planOf({ edges, classes, regions });
  const settings = copperSettings(layout, null);
  const refs = new Set<string>();
  // The facts are taken anew from the current board in each round, so a block is placed with the
  // earlier ones already standing. The order of the keys in `boxes` is therefore part of a test's
  // setup.
  for (const { id } of regions) {
    const made = blockOps(factsOf({ netlist, board }), layout, rows, id);
    // A string in place of operations says why the block couldn't be placed; throwing it puts the
    // reason into the test's output.
    if (typeof made === "string") throw new Error(made);
    // Operations are applied one by one, because each has to be worked out on the board that the
    // one before it left.
    for (const op of made.ops as ItemOp[]) {
      board = editItems(board, await itemOps(board, [op], async () => null, { copper: rulesOf(settings) })).board;
      if ("ref" in op) refs.add(op.ref!);
    }
  }
  // References are settled once, after the last block stands, and for the parts that the
  // operations named. The `board` returned comes from this result, not from the variable above.
  const settled = settleReferences(board, refs);
  return { ...settled, layout, settings, refs };
}

it("leaves a stepper driver's fine pins their ways out beside its charge pump, and each part a reference", async () => {
  // Each net lists its pins as part and pin number, followed where it matters by the pin's name
  // and electrical type. "U1.22:VS:power_in" is pin 22 of U1, named VS, a supply input.
  const nets = {
    "+24V": "J2.1 U1.22:VS:power_in U1.28:VS C2.1 C3.1 C4.1 C5.1",
    GND: "J2.2 U1.3:GND:power_in U1.18 U1.29 U1.13 U1.20 C3.2 C4.2 C5.2 C6.2 C7.2 R7.2 C8.2 R1.2 R2.2 J3.10",
    "+3V3": "J3.1 U1.15:VCC_IO:power_in C7.1 R3.1 R4.1",
    CPO: "U1.4:CPO:input C1.1",
    CPI: "U1.5:CPI:input C1.2",
    VCP: "U1.6:VCP:output C2.2",
    "5VOUT": "U1.8:5VOUT:power_out C6.1 R6.1",
    VREF: "U1.17:VREF R6.2 R7.1 C8.1",
    AOUT1: "U1.24:OA1:output J1.1",
    AOUT2: "U1.21:OA2:output J1.2",
    BOUT1: "U1.26:OB1:output J1.3",
    BOUT2: "U1.1:OB2:output J1.4",
    BRA: "U1.23:BRA:input R1.1",
    BRB: "U1.27:BRB:input R2.1",
    DIAG: "U1.11:DIAG:output J3.9",
    INDEX: "U1.12:INDEX:output J3.8",
    UART: "U1.14:UART:bidirectional R5.1",
    RXTX: "R5.2 J3.7",
    MS1: "U1.9:MS1:input R3.2",
    MS2: "U1.10:MS2:input R4.2",
    STEP: "U1.16:STEP:input J3.4",
    DIR: "U1.19:DIR:input J3.3",
    EN: "U1.2:EN:input J3.2",
    SPREAD: "U1.7:SPREAD:input J3.6",
  };
  const values = { C1: "22n", C2: "100n", C3: "100n", C4: "100n", C7: "100n", C8: "100n" };
  const resistors = { R3: "10k", R4: "10k", R5: "1k", R6: "10k", R7: "10k" };
  const named = (of: Record<string, string>, footprint: string) =>
    Object.fromEntries(Object.entries(of).map(([ref, value]) => [ref, { value, footprint }]));
  const netlist = netlistOf(nets, {
    ...named(values, CAP),
    ...named(resistors, RES),
    ...named({ R1: "0R11", R2: "0R11" }, "Resistor_SMD:R_1206_3216Metric"),
    C5: { value: "100u", footprint: "Capacitor_SMD:CP_Elec_8x10" },
    C6: { value: "4.7u", footprint: "Capacitor_SMD:C_0603_1608Metric" },
    U1: { footprint: "Package_DFN_QFN:VQFN-28-1EP_5x5mm_P0.5mm_EP3.7x3.7mm_ThermalVias" },
    J1: { footprint: "Connector_JST:JST_XH_B4B-XH-A_1x04_P2.50mm_Vertical" },
    J2: { footprint: "Connector_JST:JST_XH_B2B-XH-A_1x02_P2.50mm_Vertical" },
    J3: { footprint: "Connector_PinHeader_2.54mm:PinHeader_1x10_P2.54mm_Vertical" },
  });
  // The connectors are fixed and the rest belongs in the region. A box gives left, top, right and
  // bottom in mm, so the driver and its parts have 17 by 25 mm here.
  const at = { J1: [54, 15, 270], J2: [10, 8, 0], J3: [3.5, 15, 0] };
  const { board, hidden, layout, settings } = await placed(netlist, [60, 45], at, { u1: [33, 7, 50, 32] });
  // GND isn't asked of the router, so the check below says nothing about it.
  const lines = Object.keys(nets).filter((net) => net !== "GND");
  const { spec, rules } = stepSpec(namedStep(lines, ["F.Cu", "B.Cu"], null), layout, settings, board);
  // Comparing the names of the failed nets with an empty list, rather than counting them, makes a
  // failure show which lines found no way.
  expect(routeStep(board, spec, rules).failed.map(({ net }) => net)).toEqual([]);
  // No reference had to be hidden for want of room.
  expect(hidden).toEqual([]);
  // What is in no hurry leaves room for tracks, vias and references.
  const yards = extents(board).filter(({ ref }) => /^R[3-7]/.test(ref));
  // `slice(0, i)` pairs each outline with the earlier ones only, so five resistors give ten gaps
  // and none is measured against itself. The sense resistors R1 and R2 are left out by the pattern
  // above.
  const gaps = yards.flatMap(({ box }, i) => yards.slice(0, i).map((other) => rectGap(box, other.box)));
  expect(Math.min(...gaps)).toBeGreaterThan(0.99);
  // Measures from pad to pad rather than between the parts' centres, as the length of the
  // connection is what counts. It takes the first pad found on the net at either part.
  const apart = (ref: string, net: string) => {
    const [own, pin] = [ref, "U1"].map((each) => board.footprint(each)!.pads.find((pad) => pad.net === net)!.at);
    return distance(own!, pin!);
  };
  // These capacitors have to be close to their pins: both ends of the charge pump's C1, the VCP
  // capacitor C2 and the I/O supply's C7. The second argument of `expect` names the pair that is
  // too far apart.
  for (const [ref, net] of ["C1 CPO", "C1 CPI", "C2 VCP", "C7 +3V3"].map((each) => each.split(" ")))
    expect(apart(ref!, net!), `${ref} ${net}`).toBeLessThan(3.5);
});

// The two sockets stand at opposite edges of a board 35 mm high, one turned by 180 degrees, so the
// regions follow upwards in the first case and downwards in the second. A rule that held for one
// orientation only would fail the other. The socket's own region comes first in both, so its parts
// stand before the chip's are placed.
it.each([
  [
    "USB_C_Receptacle_GCT_USB4105-xx-A_16P_TopMnt_Horizontal",
    [20, 31.3, 0],
    { j1: [14, 20, 26, 27.5], u1: [10, 6, 26, 17] },
  ],
  ["USB_C_Receptacle_HRO_TYPE-C-31-M-12", [20, 4, 180], { j1: [14, 10, 26, 17.5], u1: [10, 20, 26, 31] }],
] as [string, number[], Boxes][])(
  "stands the resistors of %s beside its pair, each on its pin's side",
  async (socket, at, boxes) => {
    // Each data line has two pads at the socket and two at U2, and all of them count in the
    // crossing check below.
    const nets = {
      VBUS: "J1.A4 J1.A9 J1.B4 J1.B9 U2.5 U1.7:VBUS:power_in C1.1",
      GND: "J1.A1 J1.A12 J1.B1 J1.B12 J1.S1 R1.2 R2.2 U2.2 U1.25:GND:power_in C1.2",
      CC1: "J1.A5:CC1 R1.1",
      CC2: "J1.B5:CC2 R2.1",
      "USB_D+": "J1.A6:D+ J1.B6:D+ U2.1 U2.6 U1.3:D+:bidirectional",
      "USB_D-": "J1.A7:D- J1.B7:D- U2.3 U2.4 U1.4:D-:bidirectional",
    };
    const netlist = netlistOf(nets, {
      J1: { value: "USB-C", footprint: `Connector_USB:${socket}` },
      U2: { value: "USBLC6-2SC6", footprint: "Package_TO_SOT_SMD:SOT-23-6" },
      U1: { value: "CP2102N", footprint: "Package_DFN_QFN:QFN-24-1EP_4x4mm_P0.5mm_EP2.6x2.6mm" },
      ...{ R1: { value: "5k1", footprint: RES }, R2: { value: "5k1", footprint: RES } },
      C1: { value: "1u", footprint: CAP },
    });
    const { board } = await placed(netlist, [40, 35], { J1: at }, boxes);
    // Returns the positions of all the part's pads on the net, not just the first, for the sake of
    // the doubled data pads.
    const pads = (ref: string, net: string) =>
      board.footprint(ref)!.pads.flatMap((pad) => (pad.net === net ? [pad.at] : []));
    for (const [ref, net] of [
      ["R1", "CC1"],
      ["R2", "CC2"],
    ] as const) {
      const [pin, end] = [pads("J1", net)[0]!, pads(ref, net)[0]!];
      // Tracks don't exist yet, so straight lines stand in for them. The line from the CC pin to
      // its resistor is held against each line from a socket pad to a U2 pad of the same data net,
      // four for D+ and four for D-. One crossing is enough to list the net.
      const crossed = ["USB_D+", "USB_D-"].filter((line) =>
        pads("J1", line).some((from) => pads("U2", line).some((to) => segmentsCross(pin, end, from, to))),
      );
      // One array holds all the findings, so a failure shows the resistor, the data lines crossed
      // and whether it stayed within 5 mm.
      expect([ref, crossed, distance(pin, end) < 5]).toEqual([ref, [], true]);
    }
  },
);

it("stands the filter of a radio's supply on its pins' side of the feed, and leaves the pins beside it their ways out", async () => {
  // The spread at the end skips pin 7, which is EN: pins 5, 6, 8, 9 and 10 go to J1.4 up to J1.8
  // in turn. These lines leave right beside the radio's supply pins and need their way past the
  // filter.
  const nets = {
    LNA: "U1.1:LNA_IN L1.1 C1.1",
    ANT: "L1.2 C2.1 AE1.1",
    VRF: "U1.2:VDD3P3:power_in U1.3:VDD3P3:power_in L2.2 C3.1 C4.1",
    "+3V3": "J1.1 L2.1 U1.31:VDDA:power_in U1.32:VDDA:power_in C5.1 R1.1",
    GND: "J1.2 U1.33:GND:power_in AE1.2 C1.2 C2.2 C3.2 C4.2 C5.2 D1.1",
    LED: "U1.4:IO0:output R2.1",
    "Net-(D1-A)": "R2.2 D1.2:A",
    EN: "U1.7:EN:input R1.2 J1.3",
    ...Object.fromEntries([5, 6, 8, 9, 10].map((pin, i) => [`IO${pin}`, `U1.${pin}:IO${pin} J1.${i + 4}`])),
  };
  // C1 and C2 belong to the antenna's feed and get 1p; C3 to C5 are supply capacitors with 100n.
  const netlist = netlistOf(nets, {
    U1: { value: "ESP32-C3", footprint: "Package_DFN_QFN:QFN-32-1EP_5x5mm_P0.5mm_EP3.7x3.7mm" },
    AE1: { footprint: "RF_Antenna:Texas_SWRA117D_2.4GHz_Left" },
    J1: { footprint: "Connector_PinHeader_2.54mm:PinHeader_1x08_P2.54mm_Vertical" },
    D1: { lib: "Device:LED", footprint: "LED_SMD:LED_0603_1608Metric" },
    ...Object.fromEntries(
      ["L1", "L2"].map((ref) => [ref, { value: "2n", footprint: "Inductor_SMD:L_0402_1005Metric" }]),
    ),
    ...Object.fromEntries(["R1", "R2"].map((ref) => [ref, { value: "10k", footprint: RES }])),
    ...Object.fromEntries([1, 2, 3, 4, 5].map((n) => [`C${n}`, { value: n < 3 ? "1p" : "100n", footprint: CAP }])),
  });
  const at = { AE1: [27, 6.5, 0], J1: [5, 12, 0] };
  const { board, layout, settings } = await placed(netlist, [45, 40], at, { u1: [12, 8, 38, 34] });
  const lines = Object.keys(nets).filter((net) => net !== "GND");
  const { spec, rules } = stepSpec(namedStep(lines, ["F.Cu", "B.Cu"], null), layout, settings, board);
  expect(routeStep(board, spec, rules).failed.map(({ net }) => net)).toEqual([]);
  // Compares x positions: the supply's C3, C4 and L2 must all stand to the left of L1, the coil in
  // the antenna's feed. Taking the largest of the three covers them all.
  const [feed, ...own] = ["L1", "C3", "C4", "L2"].map((ref) => board.footprint(ref)!.at[0]);
  expect(Math.max(...own)).toBeLessThan(feed!);
  // Where its region leaves no room beside it there, the chip stands in front of its antenna all the same.
  const narrow = await placed(netlist, [45, 40], at, { u1: [23, 8, 43, 34] });
  // Pad 1 of the chip is its antenna pin LNA, and pad 1 of AE1 is on the net ANT. With the region
  // starting at x = 23, only 4 mm are left beside the antenna at x = 27, and the two pads must
  // still be within 2 mm of each other sideways.
  const [pin, antenna] = ["U1", "AE1"].map(
    (ref) => narrow.board.footprint(ref)!.pads.find((pad) => pad.number === "1")!,
  );
  expect(Math.abs(pin!.at[0] - antenna!.at[0])).toBeLessThan(2);
});

it("stands a GPS module where its antenna's line runs straight, whatever its other lines draw it to", async () => {
  // Three lines go to U2 and one to J2, against a single antenna line to J3. By number of
  // connections alone, the module would be drawn away from the antenna's connector.
  const nets = {
    ANT: "U1.11:RF_IN:input J3.1",
    "+3V3": "U1.23:VCC:power_in C1.1 J1.1 U2.1:VDD:power_in",
    VBAT: "U1.22:V_BCKP:power_in J2.1",
    TX: "U1.20:TXD:output U2.2:RX:input",
    RX: "U1.21:RXD:input U2.3:TX:output",
    PPS: "U1.3:TIMEPULSE:output U2.4:PPS:input",
    GND: "U1.10 U1.12 U1.13:GND:power_in U1.24 C1.2 J1.2 J2.2 J3.2 U2.8:GND:power_in",
  };
  const header = "Connector_PinHeader_2.54mm:PinHeader_1x02_P2.54mm_Vertical";
  const netlist = netlistOf(nets, {
    U1: { value: "NEO-M8N", footprint: "RF_GPS:ublox_NEO" },
    U2: { value: "STM32", footprint: "Package_QFP:LQFP-32_7x7mm_P0.8mm" },
    C1: { value: "100n", footprint: CAP },
    ...{ J1: { footprint: header }, J2: { footprint: header } },
    J3: { value: "antenna", footprint: "Connector_Coaxial:U.FL_Hirose_U.FL-R-SMT-1_Vertical" },
  });
  // J3 is at the left edge, halfway up, while U2 stands at the lower right, so the two pull in
  // different directions.
  const at = { J1: [74, 54, 90], J2: [4, 54, 0], J3: [4, 30, 0], U2: [65, 50, 0] };
  const { board } = await placed(netlist, [80, 60], at, { u1: [8, 12, 40, 44] });
  const [pin, antenna] = ["U1", "J3"].map((ref) => board.footprint(ref)!.pads.find(({ net }) => net === "ANT")!.at);
  // Less than 1 mm of difference in y means that the line runs level. The second value makes sure
  // that the pin is on the module's left half, facing J3, since a module turned half round could
  // also have its pin at the right height.
  expect([Math.abs(pin![1] - antenna![1]) < 1, pin![0] < board.footprint("U1")!.at[0]]).toEqual([true, true]);
});

it("leaves a crystal's lines their way past the capacitor at the next pin, 0.4 mm off", async () => {
  // The capacitors of DEC2 and DEC3 belong to pins 32 and 33, directly before the crystal's pins
  // 34 and 35. Placed too broadly, they would close off the way to the crystal.
  const nets = {
    ANT: "U1.30:ANT L1.1 C1.1",
    RF: "L1.2 C2.1 AE1.1",
    DEC2: "U1.32:DEC2 C3.1",
    DEC3: "U1.33:DEC3 C4.1",
    XC1: "U1.34:XC1 Y1.1 C5.1",
    XC2: "U1.35:XC2 Y1.3 C6.1",
    VDD: "U1.36:VDD:power_in C7.1 J1.1",
    GND: "U1.31:VSS:power_in U1.49:VSS J1.2 AE1.2 C1.2 C2.2 C3.2 C4.2 C5.2 C6.2 C7.2 Y1.2 Y1.4",
  };
  const netlist = netlistOf(nets, {
    U1: { value: "nRF52832", footprint: "Package_DFN_QFN:QFN-48-1EP_6x6mm_P0.4mm_EP4.6x4.6mm" },
    AE1: { footprint: "RF_Antenna:Texas_SWRA117D_2.4GHz_Left" },
    J1: { footprint: "Connector_PinHeader_2.54mm:PinHeader_1x02_P2.54mm_Vertical" },
    Y1: { value: "32M", footprint: "Crystal:Crystal_SMD_2016-4Pin_2.0x1.6mm" },
    L1: { value: "3n3", footprint: "Inductor_SMD:L_0402_1005Metric" },
    ...Object.fromEntries(
      [1, 2, 3, 4, 5, 6, 7].map((n) => [`C${n}`, { value: n < 3 ? "1p" : "100n", footprint: CAP }]),
    ),
  });
  const at = { AE1: [33, 6.5, 0], J1: [4, 5, 0] };
  const { board, layout, settings } = await placed(netlist, [50, 45], at, { u1: [12, 8, 44, 40] });
  // Only the front layer is offered, so no line can pass beneath another. The step asks for the
  // five nets whose parts crowd around the chip's corner and leaves the supply out.
  const { spec, rules } = stepSpec(
    namedStep(["ANT", "DEC2", "DEC3", "XC1", "XC2"], ["F.Cu"], 0),
    layout,
    settings,
    board,
  );
  expect(routeStep(board, spec, rules).failed.map(({ net }) => net)).toEqual([]);
});

it("lays out a converter so that nothing that one part has printed lies on another's", async () => {
  // The parts differ widely in size, from 0402 resistors to a 6 mm coil, and each brings its own
  // printed outline and reference.
  const nets = {
    "+24V": "U1.5:VIN:power_in C1.1 C2.1 J1.1",
    BOOT: "U1.1:CB:input C3.1",
    SW: "U1.6:SW:output C3.2 D1.1 L1.1",
    FB: "U1.3:FB:input R1.2 R2.1",
    "+3V3": "L1.2 C4.1 R1.1 J2.1",
    GND: "U1.2:GND:power_in C1.2 C2.2 C4.2 D1.2 R2.2 J1.2 J2.2",
  };
  const netlist = netlistOf(nets, {
    U1: { value: "LMR16006X", footprint: "Package_TO_SOT_SMD:SOT-23-6" },
    C1: { value: "10u", footprint: "Capacitor_SMD:C_1210_3225Metric" },
    C2: { value: "100n", footprint: "Capacitor_SMD:C_0603_1608Metric" },
    C3: { value: "100n", footprint: "Capacitor_SMD:C_0603_1608Metric" },
    C4: { value: "22u", footprint: "Capacitor_SMD:C_0805_2012Metric" },
    D1: { value: "SS34", footprint: "Diode_SMD:D_SMA" },
    L1: { value: "22u", footprint: "Inductor_SMD:L_Bourns-SRN6028" },
    ...Object.fromEntries(["R1", "R2"].map((ref) => [ref, { value: "10k", footprint: RES }])),
    ...Object.fromEntries(
      ["J1", "J2"].map((ref) => [ref, { footprint: "Connector_PinHeader_2.54mm:PinHeader_1x02_P2.54mm_Vertical" }]),
    ),
  });
  const at = { J1: [3, 5, 0], J2: [3, 30, 0] };
  const { board } = await placed(netlist, [40, 40], at, { u1: [10, 5, 26, 28] });
  // KiCad's own rule check judges the result, so the board has to be written out as a file first.
  const [file, out] = ["amp.kicad_pcb", "drc.json"].map((name) => `${scratch("silk")}/${name}`) as [string, string];
  writeFileSync(file, board.text);
  // `--severity-all` also reports what counts as a mere warning, without which silkscreen findings
  // could be missing from the list.
  kicadCli("pcb", "drc", "--format", "json", "--severity-all", "-o", out, file);
  const { violations } = JSON.parse(readFileSync(out, "utf8")) as { violations: { type: string }[] };
  // Only types that begin with `silk_`, such as `silk_overlap`, matter here. Nothing has been
  // routed, and other kinds of violation are passed over.
  expect(violations.map(({ type }) => type).filter((type) => type.startsWith("silk_"))).toEqual([]);
});

it("stands a supply's clamp before the regulator where both hardly find room beside the terminal", async () => {
  // The supply runs from J1 through the fuse F1 and the diode D1 to VIN, where the clamp D2 and
  // the regulator U1 both wait for it.
  const nets = {
    "+24V": "J1.1 F1.1",
    FUSED: "F1.2 D1.2:A",
    VIN: "D1.1:K D2.1:K U1.3:VI:power_in C1.1 C2.1",
    "+3V3": "U1.2:VO:power_out C3.1 J2.1",
    GND: "J1.2 J2.2 D2.2:A U1.1:GND:power_in C1.2 C2.2 C3.2",
  };
  const large = "Capacitor_SMD:C_1206_3216Metric";
  const netlist = netlistOf(nets, {
    J1: { footprint: "TerminalBlock_Phoenix:TerminalBlock_Phoenix_MKDS-1,5-2-5.08_1x02_P5.08mm_Horizontal" },
    J2: { footprint: "Connector_PinHeader_2.54mm:PinHeader_1x02_P2.54mm_Vertical" },
    F1: { footprint: "Fuse:Fuse_1812_4532Metric" },
    D1: { value: "SS34", footprint: "Diode_SMD:D_SMA" },
    D2: { value: "SMBJ28A", footprint: "Diode_SMD:D_SMB" },
    U1: { value: "AMS1117-3.3", footprint: "Package_TO_SOT_SMD:SOT-223-3_TabPin2" },
    C1: { value: "10u", footprint: large },
    C2: { value: "100n", footprint: "Capacitor_SMD:C_0603_1608Metric" },
    C3: { value: "22u", footprint: large },
  });
  // The region measures 16 by 24 mm, and the large diodes, the fuse and the SOT-223 have to share
  // it with the capacitors.
  const { board } = await placed(netlist, [50, 40], { J1: [7, 5, 270], J2: [46, 25, 0] }, { u1: [13, 1, 29, 25] });
  const padOf = (ref: string) => board.footprint(ref)!.pads.find(({ net }) => net === "VIN")!.at;
  // Both distances start at D1's pad on VIN, where the supply enters the net, so the smaller one
  // tells which part comes first along it.
  const [toClamp, toChip] = ["D2", "U1"].map((ref) => distance(padOf("D1"), padOf(ref)));
  expect(toClamp).toBeLessThan(toChip!);
});

it("stands a debug header before its pins, and what only holds a level beside it", async () => {
  // R1 and C4 on NRST and R2 on BOOT0 only hold a level, whereas SWDIO and SWCLK run straight from
  // the chip to the header.
  const nets = {
    "+3V3": "U1.1:VBAT:power_in U1.24:VDD:power_in U1.48:VDD:power_in C1.1 C2.1 C3.1 J1.1 J2.1 R1.1 R3.1 R4.1",
    GND: "U1.23:VSS:power_in U1.47:VSS:power_in C1.2 C2.2 C3.2 C4.2 J1.5 J2.2 R2.2 D1.1:K",
    SWDIO: "U1.34:PA13:bidirectional J1.2",
    SWCLK: "U1.37:PA14:bidirectional J1.4",
    NRST: "U1.7:NRST:input J1.3 C4.1 R1.2",
    BOOT0: "U1.44:BOOT0:input R2.1",
    SCL: "U1.42:PB6:bidirectional J2.3 R3.2",
    SDA: "U1.43:PB7:bidirectional J2.4 R4.2",
    LED: "U1.18:PB0:bidirectional R5.1",
    "Net-(D1-A)": "R5.2 D1.2:A",
    "USB_D+": "U1.33:PA12:bidirectional J3.3:D+",
    "USB_D-": "U1.32:PA11:bidirectional J3.2:D-",
  };
  const socket = { footprint: "Connector_JST:JST_XH_B4B-XH-A_1x04_P2.50mm_Vertical" };
  const small = "Resistor_SMD:R_0603_1608Metric";
  const netlist = netlistOf(nets, {
    U1: { value: "STM32F030C8", footprint: "Package_QFP:LQFP-48_7x7mm_P0.5mm" },
    J1: { value: "SWD", footprint: "Connector_PinHeader_2.54mm:PinHeader_1x05_P2.54mm_Vertical" },
    ...{ J2: socket, J3: { ...socket, value: "USB" } },
    D1: { lib: "Device:LED", footprint: "LED_SMD:LED_0603_1608Metric" },
    ...Object.fromEntries([1, 2, 3, 4, 5].map((n) => [`R${n}`, { value: "10k", footprint: small }])),
    ...Object.fromEntries([1, 2, 3, 4].map((n) => [`C${n}`, { value: "100n", footprint: small }])),
  });
  // J1 has no place here although it is a connector: it is placed as a block of its own in the
  // region that it shares with the chip.
  const at = { J2: [84, 50, 90], J3: [84, 22, 90] };
  const { board } = await placed(netlist, [90, 60], at, { "u1 j1": [48, 10, 76, 40] });
  const padOf = (ref: string, net: string) => board.footprint(ref)!.pads.find((pad) => pad.net === net)!.at;
  // The longer of the two debug lines counts, so the header has to face both pins and can't favour
  // one of them.
  const lengths = ["SWDIO", "SWCLK"].map((net) => distance(padOf("J1", net), padOf("U1", net)));
  expect(Math.max(...lengths)).toBeLessThan(12);
});
