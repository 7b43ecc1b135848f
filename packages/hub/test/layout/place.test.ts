// In which order, and by which pins, a region's parts are placed.

import { copperSettings } from "@gavrovesk/hub/design/pcbedit/settings";
import { itemOps, shortsAt } from "@gavrovesk/hub/design/pcbops";
import { modelFrom } from "@gavrovesk/hub/layout/checks";
import { fromBox } from "@gavrovesk/hub/layout/floorplan";
import { cuts, rectGap } from "@gavrovesk/hub/layout/floorplan/boxes";
import type {
  EdgeItem,
  LayoutAnchor,
  LayoutRegion,
  NetGroup,
  PassiveOverride,
  RoutingStep,
} from "@gavrovesk/hub/layout/model";
import { blockOps, farFromPins, replicateCopperOps, replicateOps } from "@gavrovesk/hub/layout/place";
import { entrySpots } from "@gavrovesk/hub/layout/place/entry";
import type { Expanded } from "@gavrovesk/hub/layout/place/expansion";
import { hotLoopNotes, hotLoopOf } from "@gavrovesk/hub/layout/place/hotloop";
import { lengthWithLarge } from "@gavrovesk/hub/layout/place/largebeside";
import { endsOf, laidOut } from "@gavrovesk/hub/layout/place/laying";
import { antennasMatch, lineRow } from "@gavrovesk/hub/layout/place/line";
import { type SpotOp, tryOut, withPart } from "@gavrovesk/hub/layout/place/trial";
import { openingOps, walledNotes } from "@gavrovesk/hub/layout/place/walled";
import { SupplyWay } from "@gavrovesk/hub/layout/place/wayin";
import { passiveRoles, topology } from "@gavrovesk/hub/layout/roles";
import { matchedTopology } from "@gavrovesk/hub/layout/roles/match";
import { boxTaken, keptOff, offEdge, offPads, tracksOn, turn } from "@gavrovesk/hub/layout/slots";
import { boardRules } from "@gavrovesk/hub/layout/walk/project";
import { BoardFile, type PadInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { centreOf } from "@gavrovesk/protocol/box";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { sortedNames } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { expect, it } from "vitest";
import { boardOf, part, track } from "../../../kicad/test/copper.js";
import { check, factsOf, item, OUTLINE, planOf, row } from "./checked.js";
import { CHARGER, GADGET, modelsOf, netlistOf } from "./circuit.js";

const PASTE = 'smd rect (layers "F.Paste")';
const BUCK = { SW: "U1.5:SW:output L1.1", "+12V": "L1.2 C2.1 U2.1:VDD:power_in" };

/** Every part waits below the outline, its pads in a row. */
const staged = GADGET.parts.map(({ ref }, i) => {
  const pins = GADGET.nets.flatMap(({ name, nodes }) =>
    nodes.flatMap((node) => (node.ref === ref ? { name, ...node } : [])),
  );
  const pads = pins.sort((a, b) => Number(a.pin) - Number(b.pin));
  return part(ref, `${i * 20} 60`, ...pads.map(({ name }, k): [string, string] => [name, `${k * 1.5} 0`]));
});
const facts = factsOf({ netlist: GADGET, board: boardOf(OUTLINE, ...staged) });
const { rows } = modelsOf(GADGET);
const blockOf = (ref: string) => modelFrom(facts, planOf(), rows)!.blocks.find(({ refs }) => refs.includes(ref))!.id;

/** What was made, to be looked at whatever its operations are. */
function madeBy(expansion: ReturnType<typeof blockOps>) {
  if (typeof expansion === "string") throw new Error(expansion);
  return { ...expansion, ops: expansion.ops.map((op): Record<string, unknown> => ({ ...op })) };
}

function placed(keys: string[], box: LayoutRegion["box"], edges: EdgeItem[] = []) {
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: keys.map(blockOf) })];
  const made = madeBy(blockOps(facts, planOf({ regions, edges }), rows, "r"));
  return { ...made, said: made.ops.map(({ op, ref, anchor, side }) => [op, ref, anchor, side].join(" ").trim()) };
}

it("leaves locked parts where they are, and places the others round them", () => {
  const parts = staged.map((text) =>
    text.replace(/(?=\(at \S+ \S+\) \(property "Reference" "(?:U1|C6)"\))/, "(locked yes) "),
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: [blockOf("U1")] })];
  const { ops } = madeBy(
    blockOps(factsOf({ netlist: GADGET, board: boardOf(OUTLINE, ...parts) }), planOf({ regions }), rows, "r"),
  );
  const refs = ops.map(({ ref }) => ref);
  expect(refs).toContain("Y1");
  expect(refs).not.toContain("U1");
  expect(refs).not.toContain("C6");
});

it.each([
  ["directly", "+24V", "LOAD"],
  ["through a resistor in each line", "IN+", "IN-"],
])(
  "stands a current monitor at its shunt, which comes to the chip first where neither has a place: %s",
  (_, high, low) => {
    const isFiltered = high !== "+24V";
    const netlist = netlistOf(
      {
        "+24V": `J1.1 R1.1 ${isFiltered ? "R2.1" : "U1.1:IN+:input"}`,
        LOAD: `R1.2 J2.1 ${isFiltered ? "R3.1" : "U1.2:IN-:input"}`,
        ...(isFiltered && { "IN+": "R2.2 U1.1:IN+:input", "IN-": "R3.2 U1.2:IN-:input" }),
        "+3V3": "J3.1 U1.3:VS:power_in C1.1",
        SDA: "U1.4:SDA:bidirectional J3.2",
        SCL: "U1.5:SCL:input J3.3",
        GND: "J1.2 J2.2 J3.4 U1.6:GND:power_in C1.2",
      },
      { R1: { value: "10m" }, C1: { value: "100n" }, ...(isFiltered && { R2: { value: "10" }, R3: { value: "10" } }) },
    );
    const { rows, model } = modelsOf(netlist);
    const blocks = model.blocks.flatMap(({ id, refs }) => (refs.includes("U1") || refs.includes("R1") ? id : []));
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks })];
    const made = (shunt: string) => {
      const board = boardOf(
        OUTLINE,
        part("J3", "5 20", ["+3V3", "0 0"], ["SDA", "0 2.5"], ["SCL", "0 5"], ["GND", "0 7.5"]),
        ...[
          part("J1", "58 5", ["+24V", "0 0"], ["GND", "0 5"]),
          part("J2", "58 30", ["LOAD", "0 0"], ["GND", "0 5"]),
        ].map((each) => each.replace("(at", "(locked yes) (at")),
        part(
          "U1",
          "0 60",
          [high, "0 0"],
          [low, "0 1"],
          ["+3V3", "0 2"],
          ["SDA", "3 0"],
          ["SCL", "3 1"],
          ["GND", "3 2"],
        ),
        part("C1", "20 60", ["+3V3", "0 0"], ["GND", "1.5 0"]),
        ...(isFiltered
          ? [part("R2", "25 60", ["+24V", "0 0"], [high, "1 0"]), part("R3", "30 60", ["LOAD", "0 0"], [low, "1 0"])]
          : []),
        part("R1", shunt, ["+24V", "0 0"], ["LOAD", "0 6"]).replace(
          /(?=\(at \S+ \S+\) \(property "Reference")/,
          shunt.endsWith("60") ? "" : "(locked yes) ",
        ),
      );
      const { ops } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions }), rows, "r"));
      const done = tryOut(board, ops as unknown as SpotOp[], fromBox([5, 5, 55, 35]), { avoid: [] }).board;
      expect(distance(done.footprint("U1")!.at, done.footprint("R1")!.at)).toBeLessThan(9);
      return ops.map(({ ref }) => ref);
    };
    expect(made("45 12")[0]).toBe("U1");
    expect(made("40 60").slice(0, 3)).toEqual(["U1", "R1", "C1"]);
  },
);

it("stands capacitors at LEDs with controllers of their own, which stay in a ring round the region", () => {
  const netlist = netlistOf(
    {
      "+5V": "U1.1:VCC:power_in D1.4:VDD:power_in D2.4:VDD:power_in C1.1 C2.1 C3.1",
      GND: "U1.2:GND:power_in D1.2:VSS:power_in D2.2:VSS:power_in C1.2 C2.2 C3.2",
      OUT: "U1.3:PA1:output D1.3:DIN:input",
      NEXT: "D1.1:DOUT:output D2.3:DIN:input",
    },
    Object.fromEntries(["D1", "D2"].map((ref) => [ref, { footprint: "LED_SMD:LED_WS2812B-2020_PLCC4_2.0x2.0mm" }])),
  );
  const led = (ref: string, at: string, from: string, to: string) =>
    part(ref, at, [to, "0 0"], ["GND", "0 1"], [from, "1 1"], ["+5V", "1 0"]).replace("(at", "(locked yes) (at");
  const parts = [
    part("U1", "0 60", ["+5V", "0 0"], ["GND", "0 2"], ["OUT", "3 0"]),
    ...["5 25", "3 60", "50 25"].map((at, i) => part(`C${i + 1}`, at, ["+5V", "0 0"], ["GND", "1 0"])),
    ...[led("D1", "5 20", "OUT", "NEXT"), led("D2", "50 20", "NEXT", "LAST")],
  ];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [22, 12, 38, 28], blocks: ["u1"] })];
  const board = boardOf(OUTLINE, ...parts);
  const { ops } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions }), [], "r"));
  const done = tryOut(board, ops as unknown as SpotOp[], fromBox([22, 12, 38, 28]), { avoid: [] }).board;
  const ends = ["C1", "C2", "C3"].map((ref) => done.footprint(ref)!.at);
  const off = ["D1", "D2", "U1"].map((ref) => Math.min(...ends.map((at) => distance(at, done.footprint(ref)!.at))));
  expect(Math.max(...off)).toBeLessThan(6);
});

it("stands a transistor's own resistors at it where that stays at the edge, outside the region", () => {
  const netlist = netlistOf(
    {
      "+5V": "U1.1:VCC:power_in",
      GND: "U1.2:GND:power_in R2.2 R3.2",
      DRIVE: "U1.3:OUT:output R1.1",
      GATE: "R1.2 R2.1 Q1.1:G",
      LOAD: "U1.4:SENSE:input Q1.2:D",
      SOURCE: "Q1.3:S R3.1",
    },
    { R1: { value: "100" }, R2: { value: "100k" }, R3: { value: "0R1" } },
  );
  const resistors = { R1: ["DRIVE", "GATE"], R2: ["GATE", "GND"], R3: ["SOURCE", "GND"] };
  const parts = [
    part("U1", "10 25", ["+5V", "0 0"], ["GND", "0 2"], ["DRIVE", "3 0"], ["LOAD", "3 2"]),
    part("Q1", "45 5", ["GATE", "0 0"], ["LOAD", "3 0"], ["SOURCE", "6 0"]).replace("(at", "(locked yes) (at"),
    ...Object.entries(resistors).map(([ref, [one, other]], i) =>
      part(ref, `${10 * i} 60`, [one!, "0 0"], [other!, "1 0"]),
    ),
  ];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 20, 25, 35], blocks: ["u1"] })];
  const board = boardOf(OUTLINE, ...parts);
  const { ops } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions }), [], "r"));
  const done = tryOut(board, ops as unknown as SpotOp[], fromBox([5, 20, 25, 35]), { avoid: [] }).board;
  const off = Object.keys(resistors).map((ref) => distance(done.footprint(ref)!.at, [48, 5]));
  expect(Math.max(...off)).toBeLessThan(10);
});

it("places the key part, then what must be nearest to its pins, block after block, and last what is not fitted", () => {
  const { said, ops, notes } = placed(["U2", "U1"], [55, 35, 5, 5], [item<EdgeItem>({ id: "D3", edge: "top" })]);
  expect(said).toMatchInlineSnapshot(`
    [
      "place U2",
      "place C1",
      "place D1",
      "place L1",
      "place C2",
      "place R1",
      "place R2",
      "place C3",
      "place_near F1 C1.1",
      "place_in U1",
      "place_near Y1 U1.4",
      "place_near C6 Y1.1",
      "place_near R4 U1.8",
      "place_in R5",
      "place_near R9 U1.10",
    ]
  `);
  expect(ops.find(({ ref }) => ref === "U1")).toMatchObject({ within: [5, 5, 55, 35], channel: { gap: 2 } });
  expect(ops.find(({ ref }) => ref === "Y1")).toMatchObject({ gap: 0.5 });
  expect(ops.at(-1)?.ignore).toEqual([]);
  expect(notes).toEqual(["D3 stays where it is (fixed or at an edge)."]);

  const fixed = item<EdgeItem>({ id: "R5", fixed: { at: [10, 10], rotation: 0, side: "front" } });
  const around = placed(["U1"], [55, 35, 5, 5], [fixed]);
  expect(around.ops.filter(({ ref }) => ref === "R5")).toEqual([]);
  expect(around.notes).toEqual(["R5 stays where it is (fixed or at an edge)."]);
});

it("brings new parts to the back where the pins are that they serve", async () => {
  const nets = {
    "+3V3": "J1.1 U1.1:VDD:power_in C1.1",
    EN: "U1.2:EN:input R1.1 C2.1",
    GND: "J1.2 U1.3:GND:power_in C1.2 C2.2 R1.2",
  };
  const netlist = netlistOf(nets, { C1: { value: "100n" }, C2: { value: "100n" } });
  const chip = part("U1", "30 20", ["+3V3", "0 0"], ["EN", "2 0"], ["GND", "4 0"]);
  const others = [
    part("J1", "5 5", ["+3V3", "0 0"], ["GND", "2 0"]),
    part("C1", "0 60", ["+3V3", "0 0"], ["GND", "2 0"]),
    ...["C2", "R1"].map((ref, i) => part(ref, `${10 + 10 * i} 60`, ["EN", "0 0"], ["GND", "2 0"])),
  ];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [15, 5, 55, 35], blocks: ["u1"] })];
  const sides = async (chip: string) => {
    let board = boardOf(OUTLINE, chip, ...others);
    const { ops } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions }), [], "r"));
    for (const op of ops)
      board = editItems(board, await itemOps(board, [op as unknown as SpotOp], async () => null), {}).board;
    const at = board.footprint("U1")!.at;
    return ["C1", "C2", "R1"].map((ref) => {
      const part = board.footprint(ref)!;
      return distance(part.at, at) < 8 && part.side;
    });
  };
  expect(await sides(chip)).toEqual(["front", "front", "front"]);
  expect(await sides(chip.replaceAll('"F.', '"B.'))).toEqual(["back", "back", "back"]);
});

it("leaves a key part on the board for which the region has no room, and brings the others to it", () => {
  const netlist = netlistOf({ COIL: "K1.1 Q1.1:D D1.1", VCC: "K1.2 D1.2", GATE: "Q1.2:G R1.1", GND: "Q1.3:S R1.2" });
  const parts = standing(
    inARow(netlist, () => 0.8),
    { K1: "30 12" },
  ).map((text) =>
    text.includes('"K1"') ? text.replace(/\)$/, '(fp_rect (start -9 -6) (end 9 6) (layer "F.CrtYd")))') : text,
  );
  const { model, rows } = modelsOf(netlist);
  const blocks = model.blocks.map(({ id }) => id);
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [22, 19, 40, 29], blocks })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops, notes } = madeBy(blockOps(design, planOf({ regions }), rows, "r"));
  expect(ops.map(({ ref }) => ref).sort()).toEqual(["D1", "Q1", "R1"]);
  expect(notes).toContain("K1 stays where it is: Here (18 × 10 mm) has no room for it, and holds what comes to it.");
});

it("turns a part straight that waits askew, as it would find no room where it just fits", () => {
  const chip = part("U1", "30 60 45", ["VIN", "-5 -5"], ["GND", "5 5"], ["OUT", "-5 5"], ["OUT", "5 -5"]);
  const nets = { VIN: "U1.1:VIN:power_in", GND: "U1.2:GND:power_in", OUT: "U1.3:A U1.4:B" };
  const known = factsOf({ netlist: netlistOf(nets), board: boardOf(OUTLINE, chip) });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [15, 15, 29, 29], blocks: ["u1"] })];
  const { ops, notes } = madeBy(blockOps(known, planOf({ regions }), [], "r"));
  expect(ops.map(({ op, angle }) => [op, angle])).toEqual([
    ["rotate", 90],
    ["place", undefined],
  ]);
  expect(notes).toEqual([]);
});

it("places a converter's smallest input capacitor nearest to its pins", () => {
  const nets = {
    VIN: "J1.1 U2.1:VIN:power_in C1.1 C2.1",
    SW: "U2.2:SW:power_out L1.1 D1.1",
    VOUT: "L1.2 J2.1",
    GND: "J1.2 J2.2 U2.3:GND:power_in C1.2 C2.2 D1.2",
  };
  const netlist = netlistOf(nets, { C1: { value: "47u" }, C2: { value: "100n" }, D1: { value: "1N5819" } });
  const pads = (ref: string) => [1, 2, 3].map((pin): [string, string] => [`${ref}-${pin}`, `${pin * 1.5} 0`]);
  const parts = netlist.parts.map(({ ref }, i) => part(ref, `${i * 20} 60`, ...pads(ref)));
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u2"] })];
  // Also where the plan calls it the pin's decoupling.
  for (const passives of [[], [item<PassiveOverride>({ ref: "C2", role: "decoupling", anchor: "U2.1" })]]) {
    const plan = planOf({ regions, passives });
    const made = madeBy(blockOps(factsOf({ netlist, board: boardOf(OUTLINE, ...parts) }), plan, [], "r"));
    const order = made.ops.flatMap(({ op, ref }) => (/^[CD]/.test(String(ref)) ? `${op} ${ref}` : []));
    expect(order).toEqual(["place C2", "place D1", "place C1"]);
  }
});

it.each([
  ["by the name that it had before the Brief gave its chip a function", ["u2"], [], ["U2"], []],
  ["alone once the Brief gives its chip a function with another region's", ["u2"], [], ["U1", "U2"], ["u1"]],
  ["alone once the Brief gives its chip a function with a connector in no region", ["u2"], [], ["J1", "U2"], []],
  ["alone once the Brief gives its function another region's chip, too", ["supply"], ["U2"], ["U1", "U2"], ["u1"]],
])("places a region's block %s", (_, blocks, before, now, others) => {
  const regions = [
    item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks }),
    item<LayoutRegion>({ id: "s", name: "There", box: [60, 5, 90, 35], blocks: others }),
  ];
  const placedWith = (refs: string[]) => {
    const functions = [{ id: "supply", name: "Supply", refs, needs: [] }];
    const brief = { requirements: [], diagrams: [], functions } as unknown as Brief;
    const design = factsOf({ netlist: GADGET, board: boardOf(OUTLINE, ...staged), brief });
    return madeBy(blockOps(design, planOf({ regions }), [], "r")).ops;
  };
  expect(placedWith(now)).toEqual(placedWith(before));
});

it("places what filters a pin's supply right after its capacitor and behind it, and a large one after what filters a signal", () => {
  const nets = {
    "+3V3": "J1.1 L1.1 R1.1 C3.1 U1.3:VDD:power_in",
    VDDA: "U1.1:VDDA:power_in C1.1 L1.2",
    EN: "U1.2:EN:input R1.2 C4.1",
    GND: "J1.2 U1.4:GND:power_in C1.2 C3.2 C4.2",
  };
  const netlist = netlistOf(nets, { C1: { value: "100n" }, C3: { value: "10u" }, C4: { value: "100n" } });
  const pads = (ref: string) => [1, 2, 3, 4].map((pin): [string, string] => [`${ref}-${pin}`, `${pin * 1.5} 0`]);
  const parts = netlist.parts.map(({ ref }, i) => part(ref, `${i * 20} 60`, ...pads(ref)));
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const made = madeBy(blockOps(factsOf({ netlist, board: boardOf(OUTLINE, ...parts) }), planOf({ regions }), [], "r"));
  expect(made.ops.map(({ ref }) => ref)).toEqual(["U1", "C1", "L1", "C4", "C3", "R1"]);
  // The chip's next pins keep their ways out.
  expect(made.ops.find(({ ref }) => ref === "L1")).toMatchObject({ anchor: "C1.1" });
});

it("keeps parts off tracks that stay, as far as there is room", () => {
  const netlist = netlistOf({ N: "U1.1 R1.1", M: "U1.2 R1.2", OTHER: "J1.1 J2.1" });
  const pair = (ref: string, at: string) => part(ref, at, ["N", "0 0"], ["M", "1.5 0"]);
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 25, 15], blocks: ["u1"] })];
  const shortsWith = (tracks: string[], antennas: string[] = []) => {
    const foot = part("R1", "20 60", ["N", "0 0"], ["M", "1.5 0"], ["ANT", "3 0"]);
    const parts = [pair("U1", "0 60"), foot, part("J1", "2 30", ["OTHER", "0 0"])];
    const board = boardOf(OUTLINE, ...parts, ...tracks);
    const { ops } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions }), [], "r", { antennas }));
    const off = keptOff(tracksOn(board), { clearance: () => 0.2, edge: 0.3, hole: 0.25 });
    const done = tryOut(board, ops as unknown as SpotOp[], fromBox([5, 5, 25, 15]), {
      avoid: [],
      offCopper: off,
    }).board;
    return ["U1", "R1"].flatMap((ref) => shortsAt(done, ref).slice(0, 1));
  };
  const across = (y: number, width = 0.2) => track("OTHER", `2 ${y}`, `50 ${y}`, { width });
  expect(shortsWith([across(8), across(10), across(12)])).toEqual([]);
  // Where all is copper, they go there all the same.
  expect(shortsWith([across(10, 12)])).toHaveLength(2);
  // An antenna's arm stays when the part at its foot goes.
  const corners = ["23 60", "51 60", "51 8", "2 8", "2 10", "50 10", "50 12", "2 12"];
  const arm = corners.slice(1).map((to, i) => track("ANT", corners[i]!, to));
  expect([shortsWith(arm, ["ANT"]), shortsWith(arm)]).toEqual([[], [expect.any(Object)]]);
});

it("keeps parts out of cut-outs, and their pads as far off as copper must be, whether there is room off tracks or not", () => {
  const netlist = netlistOf({ N: "U1.1 R1.1", M: "U1.2 R1.2", OTHER: "J1.1 J2.1" });
  const waiting = ["0 60", "20 60"].map((at, i) => part(["U1", "R1"][i]!, at, ["N", "0 0"], ["M", "1.5 0"]));
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 25, 15], blocks: ["u1"] })];
  const cut = '(gr_rect (start 13 7) (end 25 12) (layer "Edge.Cuts"))';
  const [least, edge] = [0.5, 1.2];
  for (const tracks of [[], [track("OTHER", "2 10", "50 10", { width: 12 })]]) {
    const board = boardOf(OUTLINE, cut, ...waiting, ...tracks);
    const off = (edge: number) => {
      const facts = factsOf({ netlist, board, boardRules: { ...boardRules(null), edge } });
      const { ops } = madeBy(blockOps(facts, planOf({ regions }), [], "r"));
      const offCopper = keptOff(tracksOn(board), { clearance: () => 0.2, edge });
      const done = tryOut(board, ops as unknown as SpotOp[], fromBox([5, 5, 25, 15]), { avoid: [], offCopper }).board;
      const pads = ["U1", "R1"].flatMap((ref) => done.footprint(ref)!.pads.map(({ box }) => box));
      return Math.min(...pads.map(({ x1, y1, x2, y2 }) => Math.max(13 - x2, x1 - 25, 7 - y2, y1 - 12)));
    };
    expect(off(0)).toBeCloseTo(least);
    expect(off(edge)).toBeGreaterThan(edge - 1e-6);
  }
});

it("keeps pads as far from other parts' as the mains ask", () => {
  const netlist = netlistOf({ VDD: "U1.1:VDD:power_in C1.1 C2.1", GND: "U1.2:GND:power_in C1.2 C2.2", L: "J1.1 J2.1" });
  const waiting = ["0 60", "10 60", "20 60"].map((at, i) =>
    part(["U1", "C1", "C2"][i]!, at, ["VDD", "0 0"], ["GND", "1.5 0"]),
  );
  const board = boardOf(OUTLINE, ...waiting, part("J1", "15 10", ["L", "0 0"]));
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 25, 15], blocks: ["u1"] })];
  const gapAt = (need: number) => {
    const classes = [row("mains", "power", ["L"], { clearance: need })];
    const { ops } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions, classes }), [], "r"));
    const rules = { clearance: (net: string | null) => (net === "L" ? need : 0.2), edge: 0 };
    const offCopper = offPads(offEdge(rules), board, rules);
    const done = tryOut(board, ops as unknown as SpotOp[], fromBox([5, 5, 25, 15]), { avoid: [], offCopper }).board;
    const pads = ["U1", "C1", "C2"].flatMap((ref) => done.footprint(ref)!.pads.map(({ box }) => box));
    const live = done.footprint("J1")!.pads[0]!.box;
    return Math.min(...pads.map((pad) => rectGap(pad, live)));
  };
  expect(gapAt(0.2)).toBeLessThan(2);
  expect(gapAt(4)).toBeGreaterThan(4 - 1e-6);
});

it("stands relays behind their terminal in the order of its pins, with room for their tracks", () => {
  const nets = { A: "J1.1 K1.3", B: "J1.2 K1.4", C: "J1.3 K2.3", D: "J1.4 K2.4", N1: "K1.1 U1.1", N2: "K2.1 U1.2" };
  const netlist = netlistOf({ ...nets, "+24V": "K1.2 K2.2 U1.3" });
  const relay = (ref: string, x: number, coil: string, com: string, no: string) =>
    part(ref, `${x} 80`, [coil, "0 0"], ["+24V", "5 0"], [com, "5 -6"], [no, "5 -12"]);
  const terminal = part("J1", "0 5", ["A", "45 0"], ["B", "37 0"], ["C", "29 0"], ["D", "21 0"]);
  const parts = [terminal, relay("K1", 0, "N1", "A", "B"), relay("K2", 20, "N2", "C", "D")];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const classes = [row("relay", "signal", ["A", "B", "C", "D"], { width: 2.5, clearance: 1 })];
  const of = modelFrom(design, planOf({ classes }), [])!.blocks.filter(({ refs }) =>
    refs.some((ref) => /^K/.test(ref)),
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 8, 55, 38], blocks: of.map(({ id }) => id) })];
  const { ops } = madeBy(blockOps(design, planOf({ regions, classes }), [], "r"));
  // Turned with their contacts to the terminal, each below its own two pins, and so far off
  // that a track has room there.
  const place = (ref: string, x: number) => ({ op: "place", ref, at: [x, 15.5], rotation: 90 });
  expect(ops.slice(0, 2)).toEqual([place("K2", 34), place("K1", 50)]);
});

it("turns a relay's contacts to their terminal where they switch a dangerous voltage, wherever its coil is fed from", () => {
  const sheets = Object.fromEntries(["J1", "K1", "U1"].map((ref) => [ref, { sheetName: `/${ref}/` }]));
  const netlist = netlistOf({ A: "J1.1 K1.3", B: "J1.2 K1.4", COIL: "K1.1 U1.1", "+24V": "K1.2 U1.2" }, sheets);
  const parts = [
    part("J1", "46 36", ["A", "0 0"], ["B", "5 0"]),
    part("U1", "30 37", ["COIL", "0 0"], ["+24V", "2 0"]),
    part("K1", "0 80", ["COIL", "0 0"], ["+24V", "7 0"], ["A", "0 10"], ["B", "0 18"]),
  ];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const turnedAt = (voltage: number) => {
    const classes = [row("relay", "signal", ["A", "B"], { voltage })];
    const blocks = modelFrom(design, planOf({ classes }), [])!.blocks.flatMap(({ id, refs }) =>
      refs.includes("K1") ? id : [],
    );
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [38, 5, 52, 30], blocks })];
    const { ops } = madeBy(blockOps(design, planOf({ regions, classes }), [], "r"));
    return ops[0]!.rotation;
  };
  expect([turnedAt(24), turnedAt(354)]).toEqual([180, 0]);
});

it("keeps the two halves of a divider together", () => {
  const nets = {
    "+12V": "J1.1 R1.1 U1.3:VDD:power_in",
    SENSE: "R1.2 R2.1 U1.1:PA0:bidirectional",
    GND: "J1.2 R2.2 U1.2:GND:power_in",
  };
  const netlist = netlistOf(nets);
  const parts = standing(
    inARow(netlist, () => 0.8),
    { J1: "1 20" },
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const made = madeBy(blockOps(factsOf({ netlist, board: boardOf(OUTLINE, ...parts) }), planOf({ regions }), [], "r"));
  expect(made.ops.map(({ ref, anchor }) => `${ref} ${anchor ?? ""}`.trim())).toEqual(["U1", "R1 U1.1", "R2 R1.2"]);
});

it.each([
  [
    "a linear regulator",
    ["F1 +48V", "D2 FUSED", "D1 VIN", "U1 VIN"],
    {
      FUSED: "F1.2 D1.1 D2.1",
      VIN: "D1.2 U1.1:VIN:power_in",
      "+5V": "U1.2:VOUT:power_out U2.1:VDD:power_in",
      GND: "J1.2 D2.2 U1.4:GND:power_in U2.2:GND:power_in",
    },
  ],
  [
    "a converter",
    ["F1 +48V", "D2 FUSED", "D1 VIN", "U1 VIN"],
    {
      ...{ FUSED: "F1.2 D1.1 D2.1", VIN: "D1.2 U1.3:VIN:power_in C1.1", ...BUCK },
      GND: "J1.2 D2.2 U1.4:GND:power_in U2.2:GND:power_in C1.2 C2.2",
    },
  ],
  [
    "a converter, be it a fuse alone",
    ["F1 +48V", "U1 VIN"],
    {
      ...{ VIN: "F1.2 U1.3:VIN:power_in C1.1", ...BUCK },
      GND: "J1.2 U1.4:GND:power_in U2.2:GND:power_in C1.2 C2.2",
    },
  ],
])("stands what a supply passes on its way in between its terminal and %s", (_, way, fed) => {
  const values = { C1: { value: "10u" }, C2: { value: "22u" }, D2: { value: "SMBJ58A" } };
  const known = Object.values(fed).join(" ");
  const netlist = netlistOf(
    { "+48V": "J1.1 F1.1", ...fed } as Record<string, string>,
    Object.fromEntries(Object.entries(values).filter(([ref]) => known.includes(ref))),
  );
  const parts = inARow(
    netlist,
    (ref) => (/^[FDL]/.test(ref) ? 3 : 0.8),
    (ref) => (/^[FDL]/.test(ref) ? 2 : 0),
  );
  const board = boardOf(OUTLINE, ...standing(parts, { J1: "2 12", U2: "57 5" }));
  const box: LayoutRegion["box"] = [5, 5, 55, 22];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const { ops, notes } = madeBy(
    blockOps(factsOf({ netlist, board }), planOf({ regions }), modelsOf(netlist).rows, "r"),
  );
  const made = tryOut(board, ops as unknown as SpotOp[], fromBox(box), { avoid: [] }).board;
  const places = ["J1 +48V", ...way].map((each) => {
    const [ref, net] = each.split(" ");
    return made.footprint(ref!)!.pads.find((pad) => pad.net === net)!.at;
  });
  const off = places.map((at) => distance(at, places[0]!));
  expect(off).toEqual(off.toSorted((a, b) => a - b));
  expect(off.at(-1)).toBeLessThan(35);
  expect(notes.filter((note) => note.includes("the supply passes"))).toEqual([]);
});

it("turns what a supply passes towards the heavy load that takes most of it, with what switches that next in the row", () => {
  const nets = {
    "+24V": "J1.1 F1.1",
    FUSED: "F1.2 Q1.1:D",
    VIN: "Q1.2:S U1.3:VIN:power_in U3.1:VBB:power_in",
    LAMP: "U3.5:OUT:power_out J2.1",
    ON: "U3.2:IN:input U2.2",
    "+3V3": "U1.2:VOUT:power_out U2.1:VDD:power_in",
    GND: "J1.2 J2.2 Q1.3:G U1.4:GND:power_in U2.3:GND:power_in",
  };
  const entry = { sheetName: "/Entry/", sheetFile: "entry.kicad_sch" };
  const netlist = netlistOf(nets, { J1: entry, F1: entry, Q1: entry, U3: entry, J2: entry });
  const large = (ref: string) => /^[FQ]|U3/.test(ref);
  const parts = inARow(
    netlist,
    (ref) => (large(ref) ? 3 : 0.8),
    (ref) => (large(ref) ? 2 : 0),
  );
  const board = boardOf(OUTLINE, ...standing(parts, { J1: "28 37", J2: "52 37" }));
  const box: LayoutRegion["box"] = [20, 5, 55, 34];
  const regions = [
    item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["entry"] }),
    item<LayoutRegion>({ id: "s", name: "Supply", box: [2, 5, 18, 34], blocks: ["u1"] }),
  ];
  const classes = [
    row("supply", "power", ["+24V", "FUSED", "VIN"], { current: 2.4 }),
    row("lamp", "power", ["LAMP"], { current: 2 }),
  ];
  const edges = ["J1", "J2"].map((id) => item<EdgeItem>({ id, edge: "left" }));
  const { ops } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions, classes, edges }), [], "r"));
  const made = tryOut(board, ops as unknown as SpotOp[], fromBox(box), { avoid: [] }).board;
  const padOn = (ref: string, net: string) => made.footprint(ref)!.pads.find((pad) => pad.net === net)!.at;
  const [to, lamp] = [padOn("U3", "VIN"), padOn("J2", "LAMP")];
  expect(distance(padOn("Q1", "VIN"), to)).toBeLessThan(Math.min(8, distance(padOn("Q1", "FUSED"), to)));
  expect(distance(padOn("U3", "LAMP"), lamp)).toBeLessThan(distance(to, lamp));
});

it("takes along what waits at a connector in no region, and the places in an RF line that stay empty", () => {
  const nets = {
    LINE: "J1.1 D1.1 U1.1:A:bidirectional",
    RF: "U1.2:ANT:bidirectional L1.1",
    MATCH: "L1.2 C1.1 L2.1",
    FEED: "L2.2 AE1.1",
    GND: "J1.2 D1.2 C1.2 U1.3:GND:power_in",
  };
  const netlist = netlistOf(nets, { D1: { value: "SM712" }, C1: { dnp: true }, AE1: { footprint: "RF_Antenna:A" } });
  const parts = standing(
    inARow(netlist, () => 0.8),
    { J1: "2 20", AE1: "30 1.2" },
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops } = blockOps(design, planOf({ regions }), [], "r") as Expanded;
  const said = (ops as SpotOp[]).map((op) => ("anchor" in op ? `${op.ref} ${op.anchor}` : op.ref));
  expect(said).toEqual(["D1", "U1", "L1", "C1", "L2"]);

  const { board } = tryOut(design.board!, ops as SpotOp[], fromBox([5, 5, 55, 35]), { avoid: [] });
  const toPlace = (board: BoardFile) =>
    madeBy(blockOps({ ...design, board }, planOf({ regions }), [], "r", { also: ["U1"] })).ops.map(({ ref }) => ref);
  expect(toPlace(board)).toContain("D1");
  // It found no room there; or somebody put it at its connector.
  expect(toPlace(withPart(board, "D1", { at: [30, 37], rotation: 0 }))).toContain("D1");
  expect(toPlace(withPart(board, "D1", { at: [3.2, 20], rotation: 0 }))).not.toContain("D1");
});

it("stands a capacitor at the part that the plan gives it to, though that is no chip", () => {
  const nets = {
    "+5V": "U1.1:VDD:power_in PS1.1:Vin:power_in C1.1 C2.1",
    "+12V": "PS1.2:Vout:power_out U1.2",
    GND: "U1.3:GND:power_in PS1.3:GND:power_in C1.2 C2.2",
  };
  const netlist = netlistOf(nets, { C1: { value: "100n" }, C2: { value: "10u" } });
  const board = boardOf(OUTLINE, ...inARow(netlist, () => 0.8));
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const passives = [item<PassiveOverride>({ ref: "C2", role: "decoupling", anchor: "PS1.1" })];
  const { ops } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions, passives }), [], "r"));
  expect(ops.find(({ ref }) => ref === "C2")).toMatchObject({ op: "place_near", anchor: "PS1.1" });
});

it("stands what a supply passes on its way in one behind the other, and its clamp at the last", () => {
  const nets = {
    VIN: "J1.1 F1.1",
    FUSED: "F1.2 Q1.2:D",
    "+24V": "Q1.3:S R1.1 D1.1 U1.1:VIN:power_in J3.1 J4.1 J5.1",
    GATE: "Q1.1:G R1.2 R2.1",
    "+5V": "U1.2:VOUT:power_out U2.1:VDD:power_in",
    GND: "J1.2 R2.2 D1.2 U1.3:GND:power_in U2.2:GND:power_in",
  };
  const netlist = netlistOf(nets, { D1: { value: "SMBJ28A" } });
  const small = (ref: string, at: string, one: string, other: string) => part(ref, at, [one, "0 0"], [other, "1.6 0"]);
  const start = boardOf(
    OUTLINE,
    part("J1", "14 36", ["VIN", "0 0", 2.6], ["GND", "5 0", 2.6]),
    part("U1", "20 4", ["+24V", "0 0"], ["+5V", "2 0"], ["GND", "4 0"]),
    part("U2", "30 4", ["+5V", "0 0"], ["GND", "2 0"]),
    part("F1", "0 50", ["VIN", "0 0", 6], ["FUSED", "0 10", 6]),
    part("Q1", "10 50", ["GATE", "0 0", 1.5], ["FUSED", "2.3 6.3", 6], ["+24V", "4.6 0", 1.5]),
    part("D1", "20 50", ["+24V", "0 0", 2.5], ["GND", "4.3 0", 2.5]),
    ...[small("R1", "30 50", "+24V", "GATE"), small("R2", "40 50", "GATE", "GND")],
  );
  const box: LayoutRegion["box"] = [4, 12, 25, 33];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["j1"] })];
  const facts = factsOf({ netlist, board: start });
  const edges = [item<EdgeItem>({ id: "J1", edge: "bottom" })];
  const { ops } = madeBy(blockOps(facts, planOf({ regions, edges }), modelsOf(netlist).rows, "r"));
  const board = tryOut(start, ops as unknown as SpotOp[], fromBox(box), { avoid: [] }).board;
  const between = (net: string, one: string, other: string) => {
    const at = (ref: string) => board.footprint(ref)!.pads.find((pad) => pad.net === net)!.at;
    return distance(at(one), at(other));
  };
  expect(between("+24V", "Q1", "D1")).toBeLessThan(5);
});

it("takes a bridge rectifier for what the supply passes, not for a clamp on its way", () => {
  const nets = {
    AC1: "J1.1 F1.1",
    FUSED: "F1.2 D1.3:~",
    AC2: "J1.2 D1.4:~",
    "+24V": "D1.1:+ D2.1 U1.1:VIN:power_in",
    "+5V": "U1.2:VOUT:power_out U2.1:VDD:power_in",
    GND: "D1.2:- D2.2 U1.3:GND:power_in U2.2:GND:power_in",
  };
  const way = new SupplyWay(modelsOf(netlistOf(nets, { D2: { value: "SMBJ28A" } })));
  expect([way.inTurn(["D2", "D1", "F1"]), way.isClamp("D1")]).toEqual([["F1", "D1", "D2"], false]);
});

it.each([
  ["in a roomy region", [14, 12, 45, 32], 1],
  ["in one that has no room for a large part on its own side", [14, 10, 34, 32], 4.5],
] as const)(
  "stands what crosses an isolation barrier astride one line, and the others on their ground's side %s",
  (_, box, size) => {
    const nets = {
      "+3V3": "U2.1:VDD:power_in U1.1:VCC1:power_in PS1.2:+Vin:power_in C1.1 C2.1",
      GND: "U2.3:GND:power_in U1.2:GND1:power_in PS1.1:-Vin:power_in C1.2 C2.2",
      TX: "U2.2 U1.3",
      "+5V_BUS": "U1.6:VCC2:power_in PS1.4:+Vout:power_out C3.1 R1.1",
      GND_BUS: "U1.5:GND2:power_in PS1.3:-Vout:power_out C3.2 R1.2 R2.2 J1.2",
      BUS: "U1.4 J1.1 JP1.1",
      END: "JP1.2 R2.1",
    };
    const netlist = netlistOf(nets, { C1: { value: "100n" }, C2: { value: "10u" }, C3: { value: "1u" } });
    const small = (ref: string, i: number, one: string, other: string) =>
      part(ref, `${6 * i} 60`, [one, "0 0"], [other, "2 0"]);
    const isolator = ["+3V3", "GND", "TX", "BUS", "GND_BUS", "+5V_BUS"].map((net, i): [string, string] => [
      net,
      i < 3 ? `0 ${2 * i}` : `9 ${10 - 2 * i}`,
    ]);
    const converter = ["GND", "+3V3", "GND_BUS", "+5V_BUS"].map((net, i): [string, string] => [net, `0 ${2.54 * i}`]);
    const board = boardOf(
      OUTLINE,
      part("U2", "8 20", ["+3V3", "0 0"], ["TX", "2 0"], ["GND", "4 0"]),
      part("J1", "55 20", ["BUS", "0 0"], ["GND_BUS", "0 5"]),
      part("U1", "0 50", ...isolator),
      part("PS1", "20 50", ...converter),
      ...[small("C1", 0, "+3V3", "GND"), small("C2", 1, "+3V3", "GND"), small("C3", 2, "+5V_BUS", "GND_BUS")],
      ...[small("R1", 3, "+5V_BUS", "GND_BUS"), small("R2", 4, "END", "GND_BUS")],
      part("JP1", "50 50", ["BUS", "0 0", size], ["END", `0 ${size + 1}`, size]),
    );
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [...box], blocks: ["u1"] })];
    const passives = [item<PassiveOverride>({ ref: "C2", role: "decoupling", anchor: "PS1.2" })];
    const plan = planOf({ regions, passives });
    const { ops } = madeBy(blockOps(factsOf({ netlist, board }), plan, modelsOf(netlist).rows, "r"));
    const done = tryOut(board, ops as unknown as SpotOp[], fromBox([...box]), { avoid: [] }).board;
    const padsOf = (ref: string) => done.footprint(ref)!.pads;
    const line = (padsOf("U1")[0]!.at[0] + padsOf("U1")[5]!.at[0]) / 2;
    const isAstray = ({ net, at: [x] }: PadInfo) => x > line !== /BUS|END/.test(net!);
    expect(["U1", "PS1", "C1", "C2", "C3", "R1", "JP1"].flatMap(padsOf).filter(isAstray)).toEqual([]);
    const input = padsOf("PS1")[1]!.at;
    expect(Math.min(...padsOf("C2").map(({ at }) => distance(at, input)))).toBeLessThan(6);
  },
);

it("stands an isolated converter's transformer at its region's end towards what that feeds, or says that it has no room", () => {
  const nets = {
    "+24V": "J1.1 U1.1:VIN:power_in T1.1 C1.1",
    SW: "U1.3:SW:output T1.2",
    GND: "J1.2 U1.2:GND:power_in C1.2",
    SEC: "T1.4 D1.2",
    "+5V": "D1.1 C2.1 U2.1:VDD:power_in",
    GND_ISO: "T1.3 C2.2 U2.2:GND:power_in",
  };
  const netlist = netlistOf(nets, { T1: { value: "Transformer" }, D1: { value: "SS34" }, C2: { value: "22u" } });
  const small = (ref: string, at: string, ...[one, other]: [string, string]) =>
    part(ref, at, [one, "0 0"], [other, "2 0"]);
  const start = boardOf(
    OUTLINE,
    part("J1", "2 20", ["+24V", "0 0"], ["GND", "0 5"]),
    part("U1", "0 60", ["+24V", "0 0"], ["GND", "0 2"], ["SW", "4 0"]),
    part("T1", "10 60", ["+24V", "0 0", 1.5], ["SW", "5 0", 1.5], ["GND_ISO", "5 10", 1.5], ["SEC", "0 10", 1.5]),
    part("U2", "30 60", ["+5V", "0 0"], ["GND_ISO", "0 2"]),
    ...[
      small("C1", "40 60", "+24V", "GND"),
      small("C2", "50 60", "+5V", "GND_ISO"),
      small("D1", "60 60", "+5V", "SEC"),
    ],
  );
  const placed = (box: LayoutRegion["box"]) => {
    const regions = [
      item<LayoutRegion>({ id: "in", name: "Input", box, blocks: ["u1"] }),
      item<LayoutRegion>({ id: "out", name: "Output", box: [40, 5, 58, 35], blocks: ["u2"] }),
    ];
    const { ops, notes } = madeBy(
      blockOps(factsOf({ netlist, board: start }), planOf({ regions }), modelsOf(netlist).rows, "in"),
    );
    return {
      notes,
      pads: tryOut(start, ops as unknown as SpotOp[], fromBox(box), { avoid: [] }).board.footprint("T1")!.pads,
    };
  };
  const { notes, pads } = placed([6, 5, 36, 35]);
  expect(notes).toEqual([]);
  const across = (net: string) => pads.find((pad) => pad.net === net)!.at[0];
  expect([across("SW") < 27, across("SEC") > 32]).toEqual([true, true]);
  expect(placed([6, 5, 15, 14]).notes).toContain(
    "T1 found no room in Input and lies outside it; give the region more room and place it again.",
  );
});

it("leaves a connector's larger block to a region of its own, where the rules ask for one", () => {
  const refsPlaced = (lines: number, { supplied = false, stand = {} }: { supplied?: boolean; stand?: object } = {}) => {
    const all = Array.from({ length: lines }, (_, i) => i + 1);
    const nets = all.map((n) => [`L${n}`, `J1.${n} R${n}.1`] as const);
    const drives = all.map((n) => [`D${n}`, `R${n}.2 U1.${n}`] as const);
    const supply: Record<string, string> = supplied ? { VCC: "U1.9:VCC:power_in C1.1 C2.1 C3.1" } : {};
    const ground = `J1.8 U1.8:GND:power_in${supplied ? " C1.2 C2.2 C3.2" : ""}`;
    const netlist = netlistOf({ ...Object.fromEntries([...nets, ...drives]), ...supply, GND: ground });
    const design = factsOf({
      netlist,
      board: boardOf(
        OUTLINE,
        ...standing(
          inARow(netlist, () => 0.8),
          { J1: "2 20", ...stand },
        ),
      ),
    });
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
    const edges = [item<EdgeItem>({ id: "J1", edge: "left" })];
    const { ops } = madeBy(blockOps(design, planOf({ regions, edges }), [], "r"));
    return ops.flatMap(({ ref }) => (/^R/.test(`${ref}`) ? `${ref}` : [])).sort();
  };
  const all = ["R1", "R2", "R3", "R4"];
  expect([refsPlaced(2, { supplied: true }), refsPlaced(4, { supplied: true })]).toEqual([["R1", "R2"], []]);
  // No rule asks for a region of the only large block, nor of one whose last part alone waits.
  const stand = { R1: "2 30", R2: "2 32", R3: "2 34" };
  expect([refsPlaced(4), refsPlaced(4, { supplied: true, stand }).at(-1)]).toEqual([all, "R4"]);
});

it("stands a radio's balun and match in a row in front of the chip, and beside it what has no way round", () => {
  const nets = {
    RFP: "U1.1:RFP C1.1",
    RFN: "U1.2:RFN C2.1",
    DEC: "U1.3:DEC C3.1",
    DEX: "U1.5:DEX C5.1",
    XI: "U1.4:XI Y1.1",
    BALP: "C1.2 T1.1",
    BALN: "C2.2 T1.2",
    RF: "T1.3 C4.1 L1.1",
    FEED: "L1.2 AE1.1",
    VDD: "U1.8:VDD:power_in T1.5",
    GND: "U1.6:GND:power_in C3.2 C4.2 C5.2 T1.4 Y1.2",
  };
  const netlist = netlistOf(nets, { T1: { footprint: "RF_Converter:Balun" }, AE1: { footprint: "RF_Antenna:A" } });
  const twoPads = ["C1", "C2", "C3", "C4", "C5", "L1"].map((ref, i) => {
    const own = Object.entries(nets).flatMap(([net, pins]) =>
      pins.split(" ").flatMap((pin) => (pin.startsWith(`${ref}.`) ? net : [])),
    );
    return part(ref, `${10 * i} 60`, [own[0]!, "-0.5 0", 0.5], [own[1]!, "0.5 0", 0.5]);
  });
  const board = boardOf(
    OUTLINE,
    part("U1", "20 20", ...["RFP", "RFN", "DEC", "DEX", "XI", "GND"].map((net, i): Pad => [net, `3 ${i / 2}`, 0.3]), [
      "",
      "-3 -3",
      0.3,
    ]),
    part(
      "T1",
      "0 70",
      ["VDD", "0 -0.6", 0.4],
      ["unconnected-(T1-NC-Pad6)", "0 0.6", 0.4],
      ["BALP", "-0.8 -0.6", 0.4],
      ["BALN", "-0.8 0.6", 0.4],
      ["RF", "0.8 0.6", 0.4],
      ["GND", "0.8 -0.6", 0.4],
    ),
    ...twoPads,
  );
  const { parts, pins } = lineRow(board, matchedTopology(netlist, new Set(["GND"]), new Set()), "U1", () => true)!;
  expect(pins.toSorted()).toEqual(["1", "2"]);
  expect([...parts.keys()].slice(2)).toEqual(["T1", "C4", "L1", "C5", "C3"]);
  const pad = (ref: string, net: string) => parts.get(ref)!.pads.find((each) => each.net === net)!.at;
  for (const at of [pad("C4", "RF"), pad("L1", "RF"), pad("L1", "FEED")]) expect(at[1]).toBeCloseTo(pad("T1", "RF")[1]);
  expect(pad("L1", "FEED")[0]).toBeGreaterThan(pad("T1", "RF")[0]);
  // The pair runs into the balun without a twist.
  expect(Math.sign(pad("T1", "BALN")[1] - pad("T1", "BALP")[1])).toBe(
    Math.sign(pad("C2", "RFN")[1] - pad("C1", "RFP")[1]),
  );
  // The pin that the crystal's line doesn't bound has its capacitor behind the other one's, past
  // which its line runs straight.
  expect(pad("C3", "DEC")[0]).toBeGreaterThan(pad("C5", "GND")[0]);
  expect(parts.get("C5")!.box.y1).toBeGreaterThan(21.1);
});

it("stands a match's parts to ground off the pins between a radio's line and its crystal", () => {
  const nets = {
    ANT: "U1.1:ANT L1.1",
    RF: "L1.2 L2.1 C1.1 C2.1",
    FEED: "L2.2 AE1.1",
    DEC: "U1.2:DEC C3.1",
    XI: "U1.3:XI Y1.1",
    GND: "U1.4:GND:power_in C1.2 C2.2 C3.2 Y1.2",
  };
  const netlist = netlistOf(nets, { AE1: { footprint: "RF_Antenna:A" } });
  const small = { L1: ["ANT", "RF"], L2: ["RF", "FEED"], C1: ["RF", "GND"], C2: ["RF", "GND"], C3: ["DEC", "GND"] };
  const board = boardOf(
    OUTLINE,
    part("U1", "20 20", ...["ANT", "DEC", "XI", "GND"].map((net, i): Pad => [net, `3 ${i / 2}`, 0.3]), [
      "",
      "-3 -3",
      0.3,
    ]),
    ...Object.entries(small).map(([ref, [a, b]], i) =>
      part(ref, `${10 * i} 60`, [a!, "-0.5 0", 0.5], [b!, "0.5 0", 0.5]),
    ),
  );
  const t = matchedTopology(netlist, new Set(["GND"]), new Set());
  const { parts } = lineRow(board, t, "U1", () => true, { short: true })!;
  expect([...parts.keys()].sort()).toEqual(["C1", "C2", "C3", "L1", "L2"]);
  for (const ref of ["C1", "C2"]) expect(parts.get(ref)!.box.y2).toBeLessThan(20);
});

it("places a crystal behind what stands in its line, and then what each pin has for itself alone", () => {
  const nets = {
    XI: "U1.1:XI:input L1.1",
    XTAL: "L1.2 Y1.1",
    XO: "U1.2:XO:output Y1.2",
    VDD: "U1.3:VDD:power_in C1.1",
    DEC: "U1.4:DEC:passive C2.1",
    IO: "U1.5:IO:bidirectional R1.1 J1.1",
    GND: "U1.6:GND:power_in C1.2 C2.2 R1.2",
  };
  const netlist = netlistOf(nets, { C1: { value: "100n" }, C2: { value: "100n" } });
  const parts = standing(
    inARow(netlist, () => 0.8),
    { J1: "50 20" },
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 45, 35], blocks: ["u1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops } = madeBy(blockOps(design, planOf({ regions }), [], "r"));
  expect(ops.map(({ ref, anchor }) => `${ref} ${anchor ?? ""}`.trim())).toEqual([
    "U1",
    "L1 U1.1",
    "Y1 U1.2",
    "C1 U1.3",
    "C2 U1.4",
    "R1 U1.5",
  ]);
});

it.each([0, 180])("turns what protects a pair as its connector at %i° has the lines", (angle) => {
  const lines = { P: "J1.1 D1.1 U1.1:A:bidirectional", N: "J1.2 D1.2 U1.2:B:bidirectional" };
  const netlist = netlistOf({ ...lines, GND: "D1.3 U1.3:GND:power_in" }, { D1: { value: "SM712" } });
  const x = angle === 0 ? 1 : -1;
  const parts = [
    part("U1", "0 60", ["P", "-1 0", 0.5], ["N", "1 0", 0.5], ["GND", "0 1", 0.5]),
    part("D1", "20 60", ["P", "0 -1", 0.5], ["N", "0 1", 0.5], ["GND", "2 0", 0.5]),
    // A jack that is plugged in either way round has each line twice.
    part("J1", "30 37", ...[x, -x, -3 * x, 3 * x].map((at, i): Pad => [i % 2 === 0 ? "P" : "N", `${at} 0`, 0.5])),
  ];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [15, 5, 45, 35], blocks: ["u1", "j1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const plan = planOf({ regions, edges: [item<EdgeItem>({ id: "J1", edge: "bottom" })] });
  const [first] = (blockOps(design, plan, [], "r") as Expanded).ops as SpotOp[];
  expect(first).toMatchObject({ op: "place", ref: "D1", rotation: angle === 0 ? 90 : 270 });
});

it.each([1, -1])("turns what a pair runs through to the jack, whichever of its lines comes first (%i)", (x) => {
  const jack = { P: "J1.1 D1.1", N: "J1.2 D1.3" };
  const chip = { CP: "D1.6 U1.1:A:bidirectional", CN: "D1.4 U1.2:B:bidirectional", GND: "D1.2 U1.3:GND:power_in" };
  const netlist = netlistOf({ ...jack, ...chip }, { D1: { value: "USBLC6-2SC6" } });
  const parts = [
    part("U1", "0 60", ["CP", "-1 0", 0.5], ["CN", "1 0", 0.5], ["GND", "0 1", 0.5]),
    part(
      "D1",
      "20 60",
      ["P", "-1 -1", 0.5],
      ["GND", "-1 0", 0.5],
      ["N", "-1 1", 0.5],
      ["CN", "1 1", 0.5],
      ["CP", "1 -1", 0.5],
    ),
    part("J1", "30 37", ...[x, -x, -3 * x, 3 * x].map((at, i): Pad => [i % 2 === 0 ? "P" : "N", `${at} -1`, 0.5])),
  ];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [15, 5, 45, 35], blocks: ["u1", "j1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const plan = planOf({ regions, edges: [item<EdgeItem>({ id: "J1", edge: "bottom" })] });
  const [first] = (blockOps(design, plan, [], "r") as Expanded).ops as SpotOp[];
  expect(first).toMatchObject({ op: "place", ref: "D1", rotation: 90 });
});

it.each(["bottom", "right", "top", "left"].flatMap((edge) => [`${edge} bus port`, `${edge} port bus`]))(
  "stands what protects a bus between its connector and its chip, which faces it: %s",
  async (given) => {
    const [edge, ...order] = given.split(" ") as [Exclude<EdgeItem["edge"], null>, string, string];
    const angle = 90 * ["bottom", "right", "top", "left"].indexOf(edge);
    const lines = { A: "J1.1 D1.1 U1.6:A:bidirectional", B: "J1.2 D1.2 U1.7:B:bidirectional" };
    const logic = { RX: "U1.1:RO:output", TX: "U1.4:DI:input", "+5V": "U1.8:VCC:power_in C1.1" };
    const ground = { GND: "J1.3 D1.3 U1.5:GND:power_in C1.2" };
    const netlist = netlistOf({ ...lines, ...logic, ...ground }, { C1: { value: "100n" }, D1: { value: "SM712" } });
    const [own, others] = [["J1", "D1"], inARow(netlist, () => 0.8)];
    const turned = ([x, y]: Point): Point => turn([x - 30, y - 30], angle).map((each) => each + 30) as Point;
    const boxAt = (...corners: Point[]) => corners.flatMap(turned) as LayoutRegion["box"];
    let board = boardOf(
      '(gr_rect (start 0 0) (end 60 60) (layer "Edge.Cuts"))',
      ...others.filter((text) => !own.some((ref) => text.includes(`"${ref}"`))),
      part("J1", `${turned([30, 56]).join(" ")} ${angle}`, ["A", "-2.5 0", 2], ["B", "2.5 0", 2], ["GND", "7.5 0", 2]),
      part("D1", "20 90", ["A", "-1 1", 0.6], ["B", "1 1", 0.6], ["GND", "0 -1", 0.6]),
    );
    const regions = [
      item<LayoutRegion>({ id: "bus", box: boxAt([20, 32], [42, 52]), blocks: ["u1"] }),
      item<LayoutRegion>({ id: "port", box: boxAt([12, 52], [22, 59]), blocks: ["j1"] }),
    ];
    const plan = planOf({
      regions,
      edges: [item<EdgeItem>({ id: "J1", edge })],
      classes: [row("bus", "diff", ["A", "B"])],
    });
    for (const id of order) {
      const { ops } = madeBy(blockOps(factsOf({ netlist, board }), plan, [], id));
      for (const op of ops)
        board = editItems(board, await itemOps(board, [op as unknown as SpotOp], async () => null), {}).board;
    }
    const pad = (ref: string, pin: string) => board.footprint(ref)!.pads.find(({ number }) => number === pin)!.at;
    for (const [port, chip] of [
      ["1", "6"],
      ["2", "7"],
    ] as const) {
      const [from, by, to] = [pad("J1", port), pad("D1", port), pad("U1", chip)];
      expect(distance(from, by) + distance(by, to) - distance(from, to), "a branch").toBeLessThan(2);
      expect(distance(from, to), "the chip faces it").toBeLessThan(distance(from, pad("U1", "1")));
    }
  },
);

/** A buck converter in an SO-8 with its parts, whose numbers begin with its own. */
const buck = (n: number) => ({
  [`VIN${n}`]: `U${n}.2:VIN:power_in C${n}1.1 C${n}2.1`,
  [`SW${n}`]: `U${n}.8:SW:output L${n}1.1 C${n}3.2`,
  [`BOOT${n}`]: `U${n}.7:BOOT C${n}3.1`,
  [`VCC${n}`]: `U${n}.6:VCC:power_out C${n}4.1`,
  [`FB${n}`]: `U${n}.5:FB:input R${n}1.1 R${n}2.1`,
  [`VOUT${n}`]: `L${n}1.2 C${n}5.1 R${n}1.2`,
  GND: `U${n}.1:GND:power_in C${n}1.2 C${n}2.2 C${n}4.2 C${n}5.2 R${n}2.2`,
});

type Pad = [net: string, at: string, size: number, kind?: string];

const valued = (values: Readonly<Record<string, string>>) =>
  Object.fromEntries(Object.entries(values).map(([ref, value]) => [ref, { value }]));

/** Those of a chip with 24 fine pins, six on each side. */
const pinsRound = (nets: Readonly<Record<number, string>>): Pad[] =>
  Array.from({ length: 24 }, (_, i) => {
    const [along, side] = [0.5 * (i % 6) - 1.25, Math.floor(i / 6)];
    const at = [
      [-2, along],
      [along, 2],
      [2, -along],
      [-along, -2],
    ][side]!;
    return [nets[i + 1] ?? "", at.join(" "), 0.3];
  });

/** ICs in SO-8 and parts with two pads, which reach so far out and to their sides, wait below the outline. */
function inARow({ parts, nets }: Netlist, reachOf: (ref: string) => number, asideOf = (_: string) => 0): string[] {
  const netOf = (ref: string, pin: number) =>
    nets.find(({ nodes }) => nodes.some((node) => node.ref === ref && node.pin === String(pin)))?.name ?? "";
  const so8 = Array.from({ length: 8 }, (_, i) => (i < 4 ? [-2.5, 1.27 * i - 1.9] : [2.5, 1.9 - 1.27 * (i - 4)]));
  return parts.map(({ ref }, i) => {
    const at = ref.startsWith("U") ? so8 : [-reachOf(ref), reachOf(ref)].map((x) => [x, 0]);
    const pads = at.map((xy, k): Pad => [netOf(ref, k + 1), xy.join(" "), 1]);
    const sides = asideOf(ref) > 0 ? [-asideOf(ref), asideOf(ref)].map((y): Pad => ["", `0 ${y}`, 0.1]) : [];
    return part(ref, `${i * 20} 60`, ...pads, ...sides);
  });
}

/** The same parts, some of them at their places. */
const standing = (parts: readonly string[], at: Record<string, string>) =>
  parts.map((text) =>
    text.replace(/\(at \S+ 60\)/, (waits) => `(at ${at[/"Reference" "(\w+)"/.exec(text)![1]!] ?? waits.slice(4, -1)})`),
  );

/**
 * Places the blocks of some parts in a region, and answers how far a part's pad on a net then
 * is from another's, the IC's.
 */
function placedIn(
  netlist: Netlist,
  parts: string[],
  box: LayoutRegion["box"],
  blocks = ["u1"],
  passives: PassiveOverride[] = [],
) {
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks })];
  const { board } = tryOut(
    design.board!,
    (blockOps(design, planOf({ regions, passives }), [], "r") as Expanded).ops as SpotOp[],
    fromBox(box),
    { avoid: [] },
  );
  const padsOf = (ref: string, net: string) =>
    board.footprint(ref)!.pads.flatMap((pad) => (pad.net === net ? [pad.at] : []));
  return (ref: string, net: string, other = "U1") =>
    Math.min(...padsOf(ref, net).flatMap((from) => padsOf(other, net).map((to) => distance(from, to))));
}

it.each([
  ["in a wide region", [10, 5, 40, 30], {}],
  ["in a narrow region", [10, 5, 31, 30], {}],
  ["and the diode before a large coil", [10, 5, 40, 30], { L1: 6, D1: 2.2 }],
] as const)("keeps all parts of a converter with a diode close %s", (_, box, aside: Record<string, number>) => {
  const nets = {
    VIN: "J1.1 U1.7:VIN:power_in C1.1 C2.1",
    SW: "U1.8:PH:output L1.1 D1.1 C3.2",
    BOOT: "U1.1:BOOT C3.1",
    VOUT: "L1.2 J2.1 C4.1 U1.4:FB:input",
    GND: "J1.2 J2.2 U1.6:GND:power_in C1.2 C2.2 C4.2 D1.2",
  };
  const values = { C1: "100n", C2: "10u", C4: "220u", D1: "SS34" };
  const netlist = netlistOf(nets, valued(values));
  const reach = { L1: 4.5, D1: 2, C2: 1.4, C4: 3.5 };
  const parts = inARow(
    netlist,
    (ref) => reach[ref as keyof typeof reach] ?? 0.8,
    (ref) => aside[ref] ?? 0,
  );
  const apart = placedIn(netlist, parts, [...box]);
  expect(Math.max(apart("C1", "VIN"), apart("D1", "SW"))).toBeLessThan(4);
  expect(apart("L1", "SW")).toBeLessThan(aside.L1 ? 7 : 3.5);
  expect(Math.max(apart("C2", "VIN"), apart("C4", "VOUT", "L1"))).toBeLessThan(5);
});

it("places a regulator at the output of the converter that feeds it", () => {
  const nets = {
    VIN: "J1.1 U1.7:VIN:power_in C1.1",
    SW: "U1.8:SW:output L1.1",
    "+5V": "L1.2 C2.1 C3.1 U2.8:VIN:power_in",
    "+3V3": "U2.1:VOUT:power_out C4.1 J2.1",
    GND: "J1.2 J2.2 U1.6:GND:power_in U2.2:GND:power_in C1.2 C2.2 C3.2 C4.2",
  };
  const values = Object.fromEntries(["C1", "C2", "C3", "C4"].map((ref) => [ref, { value: "10u" }]));
  const netlist = netlistOf(nets, values);
  const parts = inARow(netlist, (ref) => (ref === "L1" ? 3 : 0.8));
  const apart = placedIn(netlist, parts, [12, 8, 40, 20], ["u1", "u2"]);
  expect(apart("U2", "+5V", "L1")).toBeLessThan(5);
  // Its own capacitors stay with it where there is little room.
  const own = [
    item<PassiveOverride>({ ref: "C3", role: "decoupling", anchor: "U2.8" }),
    item<PassiveOverride>({ ref: "C4", role: "bulk", anchor: "U2.1" }),
  ];
  for (const [x, y] of [
    [26, 22],
    [34, 18],
  ] as const)
    expect(placedIn(netlist, parts, [12, 8, x, y], ["u1", "u2"], own)("C4", "+3V3", "U2")).toBeLessThan(3);
});

it("turns a transistor towards the fuse and the clamp, whatever openings for paste its drain has", () => {
  const spotsWith = (...openings: string[]) => {
    const gate: Pad[] = [-0.975, -0.325, 0.325, 0.975].map((y, i) => [i < 3 ? "+12V" : "GATE", `-1.5 ${y}`, 0.42]);
    const board = boardOf(
      part("J1", "12.5 34.5", ["BAT", "0 0", 2.6], ["GND", "5 0", 2.6]),
      part("F1", "0 60", ["BAT", "-2.5 0", 2], ["FUSED", "2.5 0", 2]),
      part("Q1", "0 60", ...gate, ["FUSED", "0.45 0", 1.7], ...openings.map((at): Pad => ["", at, 0.9, PASTE])),
      part("D1", "0 60", ["+12V", "-2.2 0", 2.3], ["GND", "2.2 0", 2.3]),
    );
    const sized = (ref: string, width: number, height: number) => {
      const footprint = board.footprint(ref)!;
      const [x, y] = footprint.at;
      return { part: footprint, box: { x1: x - width, y1: y - height, x2: x + width, y2: y + height } };
    };
    const source = { part: board.footprint("J1")!, box: { x1: 9.4, y1: 28.9, x2: 20.6, y2: 39.7 } };
    const spots = entrySpots({
      source,
      parts: [sized("F1", 3.7, 1.8), sized("Q1", 2.1, 1.9), sized("D1", 3.7, 2.3)],
      fed: [{ ref: "Q1", net: "+12V", at: [34, 34], share: 1 }],
      room: { x1: 8, y1: 12.5, x2: 24, y2: 28.5 },
      blockers: [{ box: source.box, gap: 0.2 }],
      isGround: (net) => net === "GND",
    });
    return [...spots];
  };
  const openings = ["0 0.56", "0 -0.56", "0.7 0.56", "0.7 -0.56", "1.5 0.5", "1.5 -0.5"];
  expect(spotsWith(...openings)).toEqual(spotsWith());
});

it.each([2, 58])("turns a converter's supply pin past its fuse to the connector at x %i", (x) => {
  const nets = {
    "+24V": "J1.1 F1.1 U2.1:VDD:power_in",
    VIN: "F1.2 U1.7:VIN:power_in C1.1",
    SW: "U1.1:SW:output L1.1",
    "+5V": "L1.2 C2.1",
    GND: "J1.2 U1.6:GND:power_in C1.2 C2.2",
  };
  const netlist = netlistOf(nets, { C1: { value: "10u" }, C2: { value: "22u" } });
  const parts = inARow(netlist, (ref) => (ref === "L1" ? 3 : 0.8));
  expect(placedIn(netlist, standing(parts, { J1: `${x} 20` }), [12, 8, 48, 32])("F1", "VIN")).toBeLessThan(9);
});

it.each([2, 58])("turns a radio's pin past its match to the antenna at x %i", (x) => {
  const netlist = netlistOf({ RF: "U1.1:LNA_IN L1.1", FEED: "L1.2 AE1.1", GND: "U1.4:GND:power_in AE1.2" });
  const parts = inARow(netlist, () => 0.8);
  expect(placedIn(netlist, standing(parts, { AE1: `${x} 20` }), [12, 8, 48, 32])("L1", "FEED", "AE1")).toBeLessThan(14);
});

it.each(["planned", "free"])("stands the match of a %s module in the line from its last pin to the socket", (given) => {
  const nets = {
    RF: "U1.16:ANT C1.1 R1.1",
    FEED: "R1.2 C2.1 J1.1",
    VDD: "U1.13:VDD:power_in C3.1 C4.1",
    GND: "U1.1:GND:power_in C1.2 C2.2 C3.2 C4.2 J1.2",
  };
  const netlist = netlistOf(nets, {
    ...{ R1: { value: "0R" }, C1: { dnp: true }, C2: { dnp: true }, C3: { value: "100n" }, C4: { value: "10u" } },
    J1: { footprint: "Connector_Coaxial:SMA" },
  });
  const netOf = (pin: string) =>
    netlist.nets.find(({ nodes }) => nodes.some((each) => each.ref === "U1" && each.pin === pin));
  const pads = Array.from({ length: 16 }, (_, i): Pad => {
    const at = `${i < 8 ? -7.5 : 7.5} ${2 * (i % 8) - 7}`;
    return [netOf(String(i + 1))?.name ?? "", at, 1.2];
  });
  const parts = [
    part("U1", "0 60", ...pads).replaceAll("(size 1.2 1.2)", "(size 3 1.2)"),
    ...standing(
      inARow(netlist, () => 0.8),
      { J1: "32.8 19" },
    ).filter((text) => !text.includes('"U1"')),
  ];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const box: LayoutRegion["box"] = [2, 2, 31, 25];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const anchor = item<LayoutAnchor>({ ref: "U1", region: "r", position: [15, 12], rotation: 0, side: "front" });
  const plan = planOf({ regions, anchors: given === "planned" ? [anchor] : [] });
  const { ops } = blockOps(design, plan, [], "r") as Expanded;
  const { board } = tryOut(design.board!, ops as SpotOp[], fromBox(box), { avoid: [] });
  const pad = (ref: string, net: string) => board.footprint(ref)!.pads.find((each) => each.net === net)!.at;
  const line = [pad("U1", "RF"), pad("R1", "RF"), pad("R1", "FEED"), pad("J1", "FEED")];
  expect(line.slice(1, 3).map(([, y]) => y)).toEqual([line[0]![1], line[0]![1]]);
  expect(line).toEqual(line.toSorted(([a], [b]) => a - b));
  expect(distance(pad("C1", "RF"), line[1]!)).toBeLessThan(2.5);
  expect(distance(pad("C2", "FEED"), line[2]!)).toBeLessThan(2.5);
  const way = { a: line[2]!, b: line[3]! };
  const barring = ["C3", "C4"].filter((ref) => board.footprint(ref)!.pads.some((each) => cuts(way, each.box)));
  expect(barring).toEqual([]);
});

it("stands the antenna's own match at the antenna where the chip's row would end far from it", () => {
  const nets = {
    RF: "U1.1:LNA_IN C1.1 L1.1",
    RF_50: "L1.2 C2.1 C3.1 L2.1",
    FEED: "L2.2 C4.1 AE1.1",
    GND: "U1.4:GND:power_in AE1.2 C1.2 C2.2 C3.2 C4.2",
  };
  const netlist = netlistOf(nets, { AE1: { footprint: "RF_Antenna:A" } });
  const parts = standing(
    inARow(netlist, () => 0.8),
    { AE1: "30 10" },
  ).map((text) => text.replace(/(?=\(at \S+ \S+\) \(property "Reference" "AE1"\))/, "(locked yes) "));
  // A low region, in which the row can only lie along it.
  const away = placedIn(netlist, parts, [12, 12, 48, 25]);
  for (const ref of ["L2", "C4"]) expect(away(ref, "FEED", "AE1")).toBeLessThan(6);
  expect(away("C3", "RF_50", "L2")).toBeLessThan(5);
  for (const ref of ["L1", "C1"]) expect(away(ref, "RF")).toBeLessThan(5);
});

it("tells an antenna's own match from the chip's, and takes no single one apart", () => {
  const antennas = (nets: Record<string, string>, ...empty: string[]) => {
    const GND = "U1.4:GND:power_in AE1.2 C1.2 C2.2 C3.2 C4.2";
    const places = Object.fromEntries(empty.map((ref) => [ref, { dnp: true as const }]));
    const netlist = netlistOf({ ...nets, GND }, { AE1: { footprint: "RF_Antenna:A" }, R1: { value: "0" }, ...places });
    const t = matchedTopology(netlist, new Set(), new Set());
    const board = boardOf(OUTLINE, ...inARow(netlist, () => 0.8));
    return [...antennasMatch(t, lineRow(board, t, "U1", () => true)!).keys()].sort();
  };
  const two = { RF: "U1.1:LNA_IN C1.1 L1.1", RF_50: "L1.2 C2.1 C3.1 L2.1", FEED: "L2.2 C4.1 AE1.1" };
  expect(antennas(two)).toEqual(["C3", "C4", "L2"]);
  expect(antennas({ RF: "U1.1:LNA_IN C1.1 C2.1 L1.1", FEED: "L1.2 C3.1 C4.1 AE1.1" })).toEqual([]);
  const kept = { RF: "U1.1:LNA_IN C1.1 L1.1", RF_50: "L1.2 C2.1 R1.1", FEED: "R1.2 C3.1 AE1.1" };
  expect(antennas(kept, "C2", "C3")).toEqual(["C2", "C3", "R1"]);
  expect(antennas(kept, "C3")).toEqual(["C3", "R1"]);
  const only = { RF: "U1.1:LNA_IN C1.1 R1.1", FEED: "R1.2 C2.1 AE1.1" };
  expect(antennas(only, "C1", "C2")).toEqual(["C1", "C2", "R1"]);
});

it.each([
  ["alone", {}],
  // Where the chip will be is not known beforehand then.
  ["beside a converter", { VIN: "U2.1:VIN:power_in C3.1", SW: "U2.2:SW:power_out L1.1" }],
])("stands what hangs on a chip by one signal together, and off the pins of the chip %s", (_, more) => {
  const nets = {
    ...more,
    LED: "U1.2:IO R1.1",
    LED_A: "R1.2 D1.1",
    BOOT: "U1.3:IO SW1.1 R2.1",
    VDD: "U1.8:VDD:power_in C1.1 R2.2 L1.2",
    GND: "U1.4:GND:power_in D1.2 SW1.2 C1.2 U2.4:GND:power_in C3.2",
  };
  const netlist = netlistOf(nets, { D1: { value: "LED" } });
  const away = placedIn(
    netlist,
    inARow(netlist, (ref) => (ref === "SW1" ? 3 : 0.8)),
    [12, 8, 48, 32],
    ["u1", "u2"].filter((id) => id === "u1" || "SW" in more),
  );
  expect(away("R1", "LED_A", "D1")).toBeLessThan(5);
  expect(away("R2", "BOOT", "SW1")).toBeLessThan(5);
  for (const [ref, net] of [
    ["D1", "GND"],
    ["SW1", "BOOT"],
  ] as const)
    expect(away(ref, net)).toBeGreaterThan(2);
  expect(away("C1", "VDD")).toBeLessThan(3);
});

it("stands a buzzer in its chip's region before the pin that drives it, whichever block comes first", () => {
  const nets = {
    BUZZ: "U1.3:IO R1.1",
    GATE: "R1.2 Q1.1:G:input",
    DRAIN: "Q1.2:D BZ1.2",
    VDD: "U1.8:VDD:power_in BZ1.1 C1.1",
    GND: "U1.4:GND:power_in Q1.3:S C1.2",
  };
  const netlist = netlistOf(nets);
  const parts = inARow(netlist, (ref) => (ref === "BZ1" ? 4 : 0.8));
  for (const blocks of [
    ["u1", "bz1"],
    ["bz1", "u1"],
  ]) {
    const away = placedIn(netlist, parts, [12, 6, 48, 34], blocks);
    expect(away("R1", "BUZZ")).toBeLessThan(8);
    expect(away("Q1", "DRAIN", "BZ1")).toBeLessThan(4);
    expect(away("C1", "VDD")).toBeLessThan(3);
  }
});

it("stands the capacitors of a chip's own regulator nearer to it than those of the crystal beside, the smallest first", () => {
  const nets = {
    DEC: "U1.1:DEC1 C1.1 C5.1",
    XI: "U1.2:XI Y1.1 C2.1",
    XO: "U1.3:XO Y1.2 C3.1",
    VDD: "U1.8:VDD:power_in C4.1",
    GND: "U1.9:VSS:power_in C1.2 C2.2 C3.2 C4.2 C5.2",
  };
  const values = { Y1: "32.768k", C1: "100n", C2: "12p", C5: "100p" };
  const netlist = netlistOf(nets, valued(values));
  const away = placedIn(
    netlist,
    inARow(netlist, (ref) => (ref === "Y1" ? 1.5 : 0.8)),
    [12, 8, 48, 32],
  );
  expect(away("C5", "DEC")).toBeLessThan(3);
  expect(away("C1", "DEC")).toBeGreaterThan(away("C5", "DEC"));
});

it("stands the capacitors of a radio's transmitter off the next supply's pin, where that has its own", () => {
  const nets = {
    PA: "U1.24:VR_PA:power_out L1.1 C1.1 C2.1",
    RFO: "U1.23:RFO:output L1.2 J1.1",
    VDD: "U1.1:VDD:power_in C3.1",
    GND: "U1.2:GND:power_in C1.2 C2.2 C3.2 J1.2",
  };
  const values = { L1: "47n", C1: "47n", C2: "47p", C3: "100n" };
  const netlist = netlistOf(nets, valued(values));
  const pins = pinsRound({ 1: "VDD", 2: "GND", 23: "RFO", 24: "PA" });
  const others = inARow(netlist, (ref) => (ref === "L1" ? 0.5 : 0.9)).filter((text) => !text.includes('"U1"'));
  const design = factsOf({ netlist, board: boardOf(OUTLINE, part("U1", "0 80", ...pins), ...others) });
  const box: LayoutRegion["box"] = [15, 8, 45, 32];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const plan = planOf({ regions, classes: [row("rf", "rf", ["RFO"])] });
  const { ops } = blockOps(design, plan, [], "r") as Expanded;
  const { board } = tryOut(design.board!, ops as SpotOp[], fromBox(box), { avoid: [] });
  const pad = (ref: string, net: string) => board.footprint(ref)!.pads.find((each) => each.net === net)!.at;
  const far = (ref: string, net: string) => distance(pad(ref, net), pad("U1", net));
  expect(far("C3", "VDD")).toBeLessThan(2.2);
  expect(far("C2", "PA")).toBeLessThan(3.5);
});

it("keeps room for a crystal at its pins in a region that has none on all sides", () => {
  const nets: Record<string, string> = {
    XI: "U1.3:XTA Y1.1",
    XO: "U1.4:XTB Y1.2",
    RFP: "U1.21:RFI_P:input FL1.1",
    RFN: "U1.22:RFI_N:input FL1.2",
    RF: "FL1.4 J2.1",
    VDD: "U1.8:VDD:power_in C1.1",
    GND: "U1.2:GND:power_in FL1.3 C1.2",
  };
  for (const pin of [14, 15, 16, 17, 18]) nets[`N${pin}`] = `U1.${pin} J1.${pin - 13}`;
  const netlist = netlistOf(nets, { FL1: { lib: "RF_Filter:0900PC16J0042001" }, C1: { value: "100n" } });
  const on = new Map(
    Object.entries(nets).flatMap(([net, pins]) =>
      [...pins.matchAll(/U1\.(\d+)/g)].map((m) => [Number(m[1]), net] as const),
    ),
  );
  const pins = pinsRound(Object.fromEntries(on));
  const parts = [
    part("U1", "0 80", ...pins),
    part("FL1", "20 80", ["RFP", "-0.5 1"], ["RFN", "0.5 1"], ["GND", "-0.5 -1"], ["RF", "0.5 -1"]),
    part("Y1", "30 80", ["XI", "-1.2 0", 2], ["XO", "1.2 0", 2]),
    part("C1", "40 80", ["VDD", "-0.5 0", 0.6], ["GND", "0.5 0", 0.6]),
    part("J1", "5 37", ...[14, 15, 16, 17, 18].map((pin, i): Pad => [`N${pin}`, `${2.54 * i} 0`, 1.5])),
  ];
  const away = placedIn(netlist, parts, [15, 8, 31, 16.8]);
  expect(Math.max(away("Y1", "XI"), away("Y1", "XO"))).toBeLessThan(3.5);
});

it("counts among what a region holds beside a chip its small parts, its own converter's coil and the balun across from that", () => {
  const nets = {
    VREG: "U1.7:VREG:power_out L1.2 C2.1",
    SW: "U1.9:DCC_SW:power_out L1.1",
    VDD: "U1.10:VBAT:power_in C1.1",
    RFP: "U1.21:RFI_P:input FL1.1",
    RFN: "U1.22:RFI_N:input FL1.2",
    RF: "FL1.4 J1.1",
    GND: "U1.8:GND:power_in FL1.3 C1.2 C2.2",
  };
  const netlist = netlistOf(nets, {
    FL1: { lib: "RF_Filter:0900PC16J0042001" },
    ...valued({ C1: "100n", C2: "470n" }),
  });
  const small = (ref: string, at: string, one: string, other: string) =>
    part(ref, at, [one, "-0.8 0", 0.9], [other, "0.8 0", 0.9]);
  const parts = [
    part("U1", "0 80", ...pinsRound({ 7: "VREG", 8: "GND", 9: "SW", 10: "VDD", 21: "RFP", 22: "RFN" })),
    part("FL1", "20 80", ["RFP", "-0.5 1"], ["RFN", "0.5 1"], ["GND", "-0.5 -1"], ["RF", "0.5 -1"]),
    part("L1", "30 80", ["SW", "-1.2 0", 1.6], ["VREG", "1.2 0", 1.6]),
    ...[small("C1", "40 80", "VDD", "GND"), small("C2", "50 80", "VREG", "GND")],
    part("J1", "58 20", ["RF", "0 0", 1.5]),
  ];
  const board = boardOf(OUTLINE, ...parts);
  const t = topology(netlist);
  const lengthWith = (...waiting: string[]) => lengthWithLarge(board, t, "U1", (ref) => waiting.includes(ref));
  const [coil, both] = [lengthWith("L1"), lengthWith("L1", "FL1")];
  const { x1, x2 } = boxTaken(board, board.footprint("U1")!)!;
  expect(lengthWith()).toBeCloseTo(x2 - x1 + 6, 5);
  expect(coil).toBeGreaterThan(lengthWith() + 1);
  expect(both).toBeGreaterThan(coil);
});

it("leaves the ways out between a chip's fine-pitch pins to what is in no hurry, and stands the others at theirs", () => {
  const nets = {
    EN: "U1.2:EN:input R1.1 C1.1",
    LEVEL: "U1.3:IO R2.1 C2.1",
    REF: "U1.4:VREF:input C3.1",
    FLOAT: "R2.2 J1.1",
    VDD: "U1.1:VDD:power_in R1.2 C4.1",
    GND: "U1.8:GND:power_in C1.2 C2.2 C3.2 C4.2",
  };
  const values = { R1: "10k", C1: "1u", R2: "10k", C2: "100n", C3: "100n", C4: "100n" };
  const netlist = netlistOf(nets, valued(values));
  const small = inARow(netlist, () => 0.5).filter((text) => !text.includes('"U1"'));
  const on = ["VDD", "EN", "LEVEL", "REF", "", "", "", "GND"];
  const chip = part("U1", "0 80", ...on.map((net, i): Pad => [net, `${i < 4 ? -2 : 2} ${0.5 * (i % 4)}`, 0.3]));
  const away = placedIn(netlist, [...small, chip], [12, 8, 48, 32]);
  const [near, far] = [
    ["C3 REF", "C4 VDD"],
    ["R1 EN", "C1 EN", "C2 LEVEL"],
  ].map((parts) => parts.map((each) => away(...(each.split(" ") as [string, string]))));
  expect(Math.max(...near!)).toBeLessThan(3);
  expect(Math.min(...far!)).toBeGreaterThan(2.2);
  expect(Math.max(...far!)).toBeLessThan(7);
});

it.each([26, 28])(
  "stands a lamp's resistor off the front of a fine-pitch chip's pins where the lamp is fixed at x %i",
  (x) => {
    const pins = Array.from({ length: 10 }, (_, i) => i + 1);
    const lines = Object.fromEntries(pins.map((pin) => [`IO${pin}`, `U1.${pin}:IO J1.${pin}`]));
    const lamp = { LED: "U1.11:IO R1.1", LED_A: "R1.2 D1.1", GND: "U1.12:GND:power_in D1.2" };
    const netlist = netlistOf({ ...lines, ...lamp }, { D1: { value: "LED" } });
    const row = [...Object.keys(lines), "LED"].map((net, i): Pad => [net, `${0.5 * i - 2.5} -3`, 0.25]);
    const board = boardOf(
      OUTLINE,
      part("U1", "30 25", ...row, ["GND", "0 3", 0.25]),
      part("J1", "30 2", ...pins.map((pin): Pad => [`IO${pin}`, `${2 * pin - 11} 0`, 1])),
      part("D1", `${x} 17.5`, ["LED_A", "-0.5 0", 0.5], ["GND", "0.5 0", 0.5]),
      ...inARow(netlist, () => 0.5).filter((text) => text.includes('"R1"')),
    );
    const edges = [item<EdgeItem>({ id: "D1", edge: null, fixed: { at: [x, 17.5], rotation: 0, side: "front" } })];
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [14, 6, 46, 34], blocks: ["u1"] })];
    const { ops } = blockOps(factsOf({ netlist, board }), planOf({ regions, edges }), [], "r") as Expanded;
    const made = tryOut(board, ops as SpotOp[], { x1: 14, y1: 6, x2: 46, y2: 34 }, { avoid: [] });
    const ends = made.board.footprint("R1")!.pads.map(({ at }) => at[0]);
    expect(Math.min(...ends.map((end) => Math.abs(end - 30)))).toBeGreaterThan(2.5);
  },
);

it("keeps pulls and a lamp out of the ways in which a fine-pitch chip's lines spread", () => {
  const lines = Array.from({ length: 10 }, (_, i) => i + 1);
  const on = (pin: number) => (pin === 3 ? " R1.1" : pin === 8 ? " R2.1" : "");
  const netlist = netlistOf(
    {
      ...Object.fromEntries(lines.map((pin) => [`IO${pin}`, `U1.${pin}:IO J1.${pin}${on(pin)}`])),
      LED: "U1.11:IO R3.1",
      LED_A: "R3.2 D1.1",
      VDD: "U1.12:VDD:power_in R1.2 R2.2",
      GND: "U1.13:GND:power_in D1.2",
    },
    { D1: { value: "LED" } },
  );
  const small = inARow(netlist, () => 0.5).filter((text) => !/"(U1|J1)"/.test(text));
  const nets = [...lines.map((pin) => `IO${pin}`), "LED"];
  const chip = part(
    "U1",
    "30 25",
    ...nets.map((net, i): Pad => [net, `${0.5 * i - 2.5} -3`, 0.25]),
    ["VDD", "-3 0", 0.25],
    ["GND", "0 3", 0.25],
  );
  const plug = part("J1", "30 2", ...lines.map((pin): Pad => [`IO${pin}`, `${2 * pin - 11} 0`, 1]));
  const design = factsOf({ netlist, board: boardOf(OUTLINE, chip, plug, ...small) });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [14, 6, 46, 34], blocks: ["u1"] })];
  const { ops } = blockOps(design, planOf({ regions }), [], "r") as Expanded;
  const { board } = tryOut(design.board!, ops as SpotOp[], { x1: 14, y1: 6, x2: 46, y2: 34 }, { avoid: [] });
  const before = ["R1", "R2", "R3", "D1"].filter((ref) =>
    board.footprint(ref)!.pads.some(({ at: [x, y] }) => Math.abs(x - 30) < 2.5 && y < 22 && y > 15),
  );
  expect(before).toEqual([]);
});

it("keeps parts on their pins' side of an antenna's feed", () => {
  const netlist = netlistOf(
    {
      RF: "U1.1:LNA_IN L1.1",
      FEED: "L1.2 AE1.1",
      VRF: "U1.2:VDD3P3:power_in U1.3:VDD3P3:power_in C1.1 C2.1 L2.2",
      LED: "U1.4:IO4 R1.1",
      "Net-(D1-A)": "R1.2 D1.2:A",
      "+3V3": "L2.1 J1.1",
      GND: "U1.5:GND:power_in AE1.2 C1.2 C2.2 D1.1 J1.2",
    },
    { C1: { value: "100n" }, C2: { value: "1u" }, AE1: { footprint: "RF_Antenna:A" }, D1: { lib: "Device:LED" } },
  );
  const pins = ["RF", "VRF", "VRF", "LED"].map((net, i): Pad => [net, `${1.75 - 0.5 * i} -2.45`, 0.25]);
  const places = { AE1: "31.75 7", J1: "55 35", L1: "31.75 14.5 90" };
  const parts = [
    part("U1", "30 20", ...pins, ["GND", "0 0", 3], ["", "0 2.45", 0.25]),
    ...standing(
      inARow(netlist, () => 0.5),
      places,
    ).filter((text) => !text.includes('"U1"')),
  ];
  const box: LayoutRegion["box"] = [18, 9, 42, 31];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const edges = ["AE1", "L1", "U1"].map((id) => item<EdgeItem>({ id }));
  const place = (on: BoardFile) => {
    const plan = planOf({ regions, edges });
    const { ops, notes } = blockOps(factsOf({ netlist, board: on }), plan, modelsOf(netlist).rows, "r") as Expanded;
    return { notes: notes.join(), ...tryOut(on, ops as SpotOp[], fromBox(box), { avoid: [] }) };
  };
  const { board } = place(boardOf(OUTLINE, ...parts));
  const across = ["C1", "C2", "L2", "R1", "D1"].filter((ref) => board.footprint(ref)!.at[0] > 31.75);
  expect(across).toEqual([]);
  expect(place(board).notes).toContain("stands as well as it would anew");
  expect(place(withPart(board, "L2", { at: [34, 15], rotation: 0 })).notes).toContain("an antenna’s feed 1 → 0");
});

it("keeps what compensates a converter on its pin's side of the switch node, and tells of what stands elsewhere", () => {
  const nets = {
    VIN: "J1.1 U1.2:VIN:power_in C1.1 C2.1",
    SW: "U1.8:SW:output L1.1 D2.1 C3.2",
    BOOT: "U1.1:BOOT C3.1",
    RT: "U1.4:RT/CLK R1.1",
    FB: "U1.5:FB:input R3.2 R4.1",
    COMP: "U1.6:COMP C7.1 R2.1",
    COMP_RC: "R2.2 C6.1",
    "+12V": "L1.2 R3.1 C4.1 C5.1",
    GND: "J1.2 U1.7:GND:power_in C1.2 C2.2 D2.2 R1.2 R4.2 C4.2 C5.2 C6.2 C7.2",
  };
  const given = {
    C1: "47u",
    C2: "4u7",
    C3: "100n",
    C4: "22u",
    C5: "22u",
    C6: "10n",
    C7: "47p",
    R2: "16k",
    D2: "B360A",
  };
  const netlist = netlistOf(nets, Object.fromEntries(Object.entries(given).map(([ref, value]) => [ref, { value }])));
  const on = ["BOOT", "VIN", "", "RT", "FB", "COMP", "GND", "SW"];
  const named = ["BOOT", "VIN", "EN", "RT/CLK", "FB", "COMP", "GND", "SW"];
  const pins = on.map((net, i): Pad => {
    const [x, y] = i < 4 ? [-2.7, 1.27 * i - 1.9] : [2.7, 1.9 - 1.27 * (i - 4)];
    return [net, `${x} ${y}`, 0.6, `smd rect (layers "F.Cu") (pinfunction "${named[i]}")`];
  });
  const parts = inARow(netlist, (ref) => (ref === "L1" ? 4 : /^(?:C[1245]|D2)$/.test(ref) ? 1.6 : 0.8));
  const box: LayoutRegion["box"] = [14, 4, 50, 30];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const { rows } = modelsOf(netlist);
  const place = (on: BoardFile) => {
    const { ops, notes } = blockOps(factsOf({ netlist, board: on }), planOf({ regions }), rows, "r") as Expanded;
    return { notes: notes.join(), ...tryOut(on, ops as SpotOp[], fromBox(box), { avoid: [] }) };
  };
  const waiting = parts.filter((text) => !text.includes('"U1"'));
  const { board } = place(boardOf(OUTLINE, part("U1", "0 80", ...pins), ...waiting));
  const classes = [...rows.map((each) => row(each.id, each.kind, each.nets)), row("other", "switching", ["SW2"])];
  const said = (on: BoardFile) => check("placement", { netlist, board: on }, { classes }).said(508).join();
  const away = withPart(board, "R2", { at: [30.5, 9], rotation: 0 });
  const ends = ["U1", "C7"].map((ref) => board.footprint(ref)!.pads.find(({ net }) => net === "COMP")!.at);
  const coil = part("L2", centreOf(boxOf(ends)).join(" "), ["SW2", "0 0"]);
  const besideCoil = (text: string) => said(new BoardFile(board.file, board.text.replace(/\)\s*$/, `${text})`)));
  const onBack = coil.replaceAll("F.Cu", "B.Cu");
  expect([said(board), besideCoil(onBack), besideCoil(coil), said(away)]).toEqual([
    expect.not.stringContaining("across"),
    expect.not.stringContaining("across"),
    expect.stringContaining("C7 is across"),
    expect.stringMatching(/^warning R2: R2 is across U1’s switch node from U1\.6: .* Move R2 .*anchor: "U1\.6"/),
  ]);
  expect(place(away).notes).toContain("parts across a switch node 1 → 0");
});

it("leads nothing from a chip's pin across its others, where a place a little farther off needs no way round", () => {
  const pins = ["GND", "VIN", "EN", "RON"].map((net, i): Pad => [net, `${1.27 * i - 1.9} 2.7`, 0.6]);
  const board = boardOf(OUTLINE, part("U1", "30 20", ...pins), part("R1", "30 35", ["RON", "0 0"], ["GND", "1.6 0"]));
  const pieces = ["U1", "R1"].map((ref) => {
    const footprint = board.footprint(ref)!;
    return { part: footprint, box: boxTaken(board, footprint)!, isNeeded: true };
  });
  const [from, pin] = [
    { ref: "R1", pads: ["1"] },
    { ref: "U1", pads: ["4"] },
  ];
  const blockers = [{ box: { x1: 26.5, y1: 10, x2: 40, y2: 29 }, gap: 0.2 }];
  const laid = laidOut(pieces, [{ from, to: [pin], weight: 0.5, way: "RON", off: [] }], { blockers })!;
  const [a, b] = endsOf({ from, to: [pin], weight: 1 }, laid.parts)!;
  const others = laid.parts.get("U1")!.pads.filter(({ net }) => net !== "RON");
  expect(others.filter(({ box }) => cuts({ a, b }, box))).toEqual([]);
});

it.each<[string, Record<string, string>, string[]]>([
  ["on its line", { RFO: "U1.1:RFO L1.1 L2.1", RF: "L2.2 AE1.1" }, ["L1", "C1"]],
  ["behind the balun on it", { RFO: "U1.1:RFO L1.1 T1.1", RF: "T1.2 U2.3", ANT: "U2.5 AE1.1" }, ["T1", "L1", "C1"]],
  [
    "before what leads to a switch",
    { RFO: "U1.1:RFO L1.1 C2.1", RF: "C2.2 U2.3", ANT: "U2.5 AE1.1" },
    ["L1", "C2", "C1"],
  ],
])("hangs the coil of a radio's output %s, before the capacitors of the supply that it brings", (_, radio, order) => {
  const netlist = netlistOf(
    { ...radio, PA: "U1.2:VR_PA L1.2 C1.1", GND: "U1.3:GND:power_in C1.2 AE1.2" },
    {
      AE1: { footprint: "RF_Antenna:A" },
      C1: { value: "100n" },
      C2: { value: "33p" },
      T1: { lib: "RF_Filter:0900FM15K0039" },
      ...("ANT" in radio && { U2: { lib: "RF_Switch:AS179-92LF" } }),
    },
  );
  const parts = standing(
    inARow(netlist, () => 0.8),
    { AE1: "30 3", U2: "50 3" },
  );
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [10, 5, 50, 35], blocks: ["u1"] })];
  const { ops } = blockOps(design, planOf({ regions }), modelsOf(netlist).rows, "r") as Expanded;
  const refs = (ops as SpotOp[]).map(({ ref }) => ref);
  expect(refs.filter((ref) => order.includes(ref))).toEqual(order);
});

it("stands in a radio's line what leads to the antenna, not the coil between its chip's two pins", () => {
  const netlist = netlistOf(
    { ANT1: "U1.1:ANT1 L1.1 L2.1", ANT2: "U1.2:ANT2 L1.2", FEED: "L2.2 AE1.1", GND: "U1.8:GND:power_in AE1.2" },
    { AE1: { footprint: "RF_Antenna:A" } },
  );
  const parts = standing(
    inARow(netlist, () => 0.8),
    { AE1: "30 3" },
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [10, 5, 50, 35], blocks: ["u1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops } = madeBy(blockOps(design, planOf({ regions }), modelsOf(netlist).rows, "r"));
  expect(ops.slice(0, 3).map(({ op, ref }) => `${op} ${ref}`)).toEqual(["place U1", "place L2", "place_near L1"]);
});

it("stands what a switch's line runs through in its way, though its region ends there", () => {
  const netlist = netlistOf(
    { ANT: "AE1.1 U1.1", TX: "U1.5 C1.1", RF: "C1.2 U2.1:RF_IN", GND: "U1.2:GND:power_in U2.2:GND:power_in AE1.2" },
    { AE1: { footprint: "RF_Antenna:A" }, C1: { value: "33p" }, U1: { lib: "RF_Switch:AS179-92LF" } },
  );
  const parts = standing(
    inARow(netlist, () => 0.8),
    { AE1: "4 15", U1: "11.7 15", U2: "40 15" },
  );
  const box: LayoutRegion["box"] = [8, 12, 15.5, 28];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const plan = planOf({ regions, edges: [item<EdgeItem>({ id: "AE1", edge: "left" })] });
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops } = madeBy(blockOps(design, plan, modelsOf(netlist).rows, "r"));
  const { board } = tryOut(design.board!, ops as unknown as SpotOp[], fromBox(box), { avoid: [] });
  const [[x, y], [u, v]] = ["U1", "C1"].map(
    (ref) => board.footprint(ref)!.pads.find(({ net }) => net === "TX")!.at,
  ) as [Point, Point];
  expect([u > x, Math.abs(v - y) < 1]).toEqual([true, true]);
});

it("turns a radio's chip so that its balun's lines lead to their switch, whatever else leads elsewhere", () => {
  const netlist = netlistOf(
    {
      ...{ RFI_P: "U1.1:RFI_P T1.1", RFI_N: "U1.2:RFI_N T1.2", RX: "T1.3 U2.3", ANT: "U2.5 AE1.1" },
      ...{ A: "U1.5 J1.1", GND: "U1.8:GND:power_in AE1.2" },
    },
    {
      AE1: { footprint: "RF_Antenna:A" },
      T1: { lib: "RF_Converter:Balun" },
      U2: { lib: "RF_Switch:AS179-92LF" },
    },
  );
  const parts = standing(
    inARow(netlist, () => 0.8),
    { AE1: "56 3", U2: "54 20", J1: "54 24" },
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [10, 5, 46, 35], blocks: ["u1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops } = madeBy(blockOps(design, planOf({ regions }), modelsOf(netlist).rows, "r"));
  expect(ops.find(({ ref }) => ref === "U1")).toMatchObject({ rotation: 180 });
});

it("leaves a radio's balun its place before the chip in a region that has none for other small parts", () => {
  const netlist = netlistOf(
    {
      ...{ RFI_P: "U1.1:RFI_P T1.1", RFI_N: "U1.2:RFI_N T1.2", RX: "T1.3 U2.3:RF1", ANT: "U2.5:RFC AE1.1" },
      ...{ VDD: "U1.5:VDD:power_in C1.1", GND: "U1.8:GND:power_in AE1.2 C1.2" },
    },
    { C1: { value: "100n" }, AE1: { footprint: "RF_Antenna:A" }, T1: { lib: "RF_Converter:Balun" } },
  );
  const parts = standing(
    inARow(netlist, () => 0.8),
    { AE1: "56 20", U2: "50 20" },
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [30, 13, 40, 27], blocks: ["u1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops } = madeBy(blockOps(design, planOf({ regions }), modelsOf(netlist).rows, "r"));
  const { board } = tryOut(design.board!, ops as unknown as SpotOp[], fromBox(regions[0]!.box), { avoid: [] });
  const [chip, balun] = ["U1", "T1"].map((ref) => board.footprint(ref)!.pads.find(({ net }) => net === "RFI_P")!.at);
  expect(balun![0]).toBeGreaterThan(chip![0] + 1);
});

it("stands a receiver's match before its pair of pins, which the supply's capacitor beside them leaves free", () => {
  const netlist = netlistOf(
    {
      ...{ ANT: "AE1.1 U2.5:RFC", RX: "U2.1:RF1 C2.1", RFI_P: "C2.2 L1.1 U1.1:RFI_P", RFI_N: "L1.2 C3.1 U1.2:RFI_N" },
      ...{ VDD: "U1.5:VDD:power_in C1.1", GND: "U1.8:GND:power_in AE1.2 C1.2 C3.2 U2.2:GND" },
    },
    { AE1: { footprint: "RF_Antenna:A" }, C1: { value: "100n" }, C2: { value: "10p" }, C3: { value: "1p" } },
  );
  const parts = standing(
    inARow(netlist, () => 0.8),
    { AE1: "56 20", U2: "50 20" },
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [10, 5, 46, 35], blocks: ["u1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops } = madeBy(blockOps(design, planOf({ regions }), modelsOf(netlist).rows, "r"));
  expect(ops.map(({ ref }) => ref)).toEqual(["U1", "L1", "C2", "C3", "C1"]);
  expect(ops[1]).toMatchObject({ both: true });
});

it.each(["T1", "U3"])(
  "stands a balun behind a radio's switch, called %s, at its chip after the supply's capacitor, off the transmitter's pin",
  (balun) => {
    const netlist = netlistOf(
      {
        ANT: "AE1.1 U2.5",
        TX: "U2.3 U1.3:RFO",
        RX: `U2.1 ${balun}.1`,
        "RFI+": `${balun}.4 U1.2:RFI_N`,
        "RFI-": `${balun}.3 U1.1:RFI_P`,
        BAT: "U1.4:PA1 R1.1 R2.1",
        VBAT: "R1.2 J1.1",
        VDD: "U1.5:VDD:power_in C1.1",
        GND: `U1.6:GND:power_in U2.2:GND:power_in C1.2 R2.2 ${balun}.2 J1.2`,
      },
      {
        AE1: { footprint: "RF_Antenna:A" },
        C1: { value: "100n" },
        [balun]: { lib: "Transformer:0868BM15C0001", footprint: "RF_Converter:Balun" },
        U2: { lib: "RF_Switch:AS179-92LF" },
      },
    );
    const design = factsOf({
      netlist,
      board: boardOf(
        OUTLINE,
        ...standing(
          inARow(netlist, () => 0.8),
          { AE1: "30 3" },
        ),
      ),
    });
    const { rows, model } = modelsOf(netlist);
    // An older plan may call U3 a block of its own.
    const blocks = [...model.blocks.map(({ id }) => id), "u3"].slice(0, balun === "U3" ? undefined : -1);
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [10, 5, 50, 35], blocks })];
    const { ops } = madeBy(blockOps(design, planOf({ regions }), rows, "r"));
    const served = ops.filter(({ ref }) => ["C1", balun, "R1"].includes(String(ref)));
    expect(served.map(({ ref }) => ref)).toEqual(["C1", balun, "R1"]);
    expect(served[1]).toMatchObject({ anchor: "U1.1" });
  },
);

it("keeps an antenna's feed short and straight, wherever the chip's other lines lead", () => {
  const lines = [2, 3, 4, 5, 6, 7].map((pin) => [`N${pin}`, `U1.${pin} J1.${pin}`]);
  const radio = { RF: "U1.1:LNA_IN L1.1", FEED: "L1.2 AE1.1", GND: "U1.8:GND:power_in AE1.2" };
  const netlist = netlistOf({ ...radio, ...Object.fromEntries(lines) }, { AE1: { footprint: "RF_Antenna:A" } });
  const header = part("J1", "57 36", ...[1, 2, 3, 4, 5, 6, 7].map((pin): Pad => [`N${pin}`, `0 ${pin / 2 - 4}`, 0.3]));
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const placedBelow = (x: number) => {
    const parts = standing(
      inARow(netlist, () => 0.8),
      { AE1: `${x} 1.2` },
    ).filter((text) => !text.includes('"J1"'));
    const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts, header) });
    const { ops } = madeBy(blockOps(design, planOf({ regions }), modelsOf(netlist).rows, "r"));
    return (ref: string) => ops.find((op) => op.ref === ref)!.at as Point;
  };
  expect(distance(placedBelow(6)("U1"), [6, 1.2])).toBeLessThan(20);
  expect(placedBelow(40)("L1")[0]).toBeCloseTo(39.2, 0);
});

it("stands what joins two pins on a chip's both sides where the ways to both are short", () => {
  const nets = {
    P: "R1.2 C1.1 U1.4:AIN0:input",
    N: "R2.2 C1.2 U1.5:AIN1:input",
    VDD: "U1.8:VDD:power_in C2.1",
    IN: "J1.1 R1.1",
    INN: "J1.2 R2.1",
    GND: "U1.1:GND:power_in C2.2",
  };
  const values = { R1: "1k", R2: "1k", C1: "100n", C2: "100n" };
  const netlist = netlistOf(nets, valued(values));
  const parts = standing(
    inARow(netlist, () => 0.8),
    { J1: "50 20" },
  );
  const away = placedIn(netlist, parts, [12, 8, 44, 32]);
  expect(Math.max(away("C1", "P"), away("C1", "N"))).toBeLessThan(3.5);
});

it("keeps room at that side of a key part where its capacitor must be near", () => {
  const signals = [1, 2, 3, 4, 8, 9, 10, 11];
  const nets = { VDD: "U1.6:VDD:power_in C1.1", GND: "U1.12:GND:power_in C1.2" };
  const lines = signals.map((pin, i) => [`N${pin}`, `U1.${pin} J1.${i + 1}`]);
  const netlist = netlistOf({ ...nets, ...Object.fromEntries(lines) });
  const side = Array.from({ length: 11 }, (_, i) => [3, 0.8 * i - 4]);
  const netOf = (pin: number) => (pin === 6 ? "VDD" : signals.includes(pin) ? `N${pin}` : "");
  const parts = [
    part("U1", "0 60", ...side.map((xy, i): Pad => [netOf(i + 1), xy.join(" "), 0.4]), ["GND", "-3 0", 0.4]),
    part("C1", "20 60", ["VDD", "-0.8 0"], ["GND", "0.8 0"]),
    part("J1", "50 15", ...signals.map((pin, i): Pad => [`N${pin}`, `0 ${i}`, 0.4])),
  ];
  expect(placedIn(netlist, parts, [20, 8, 31, 30])("C1", "VDD")).toBeLessThan(2.5);
});

it.each([
  ["a wide region", [1], [20, 10, 36, 22]],
  ["a high region", [1], [20, 10, 32, 26]],
  ["a region with room for a large capacitor and, at their pins, for the small parts", [1], [20, 8, 44, 26]],
  ["a region with another one", [1, 2], [15, 8, 45, 24]],
  ["a sheet with another one", [1, 2], [15, 8, 45, 24], "/Power/"],
] as [string, number[], LayoutRegion["box"], string?][])(
  "gives a converter a short hot loop in %s",
  (name, numbers, box, sheetName) => {
    const roomy = name.includes("room");
    const nets: Record<string, string> = { VIN1: "J1.1", GND: "J1.2" };
    for (const n of numbers)
      for (const [net, pins] of Object.entries(buck(n))) nets[net] = `${nets[net] ?? ""} ${pins}`.trim();
    const refs = [...new Set(Object.values(nets).flatMap((pins) => pins.match(/\b[UCLR]\d+(?=\.)/g) ?? []))];
    const value = (ref: string) => (/^C\d[14]$/.test(ref) ? "100n" : "22u");
    const netlist = netlistOf(
      nets,
      Object.fromEntries(refs.map((ref) => [ref, { value: value(ref), ...(sheetName && { sheetName }) }])),
    );
    const parts = inARow(netlist, (ref) =>
      ref.startsWith("L") ? 2.4 : roomy && ["C12", "C15"].includes(ref) ? 4 : 0.8,
    );
    const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
    const { blocks } = modelFrom(design, planOf(), [])!;
    const own = blocks.filter((block) => block.refs.some((ref) => ref.startsWith("U"))).map(({ id }) => id);
    expect(own).toHaveLength(sheetName ? 1 : numbers.length);
    const regions = [item<LayoutRegion>({ id: "r", name: "Buck", box, blocks: own })];
    const made = blockOps(design, planOf({ regions }), [], "r") as Expanded;
    const { board, outside } = tryOut(design.board!, made.ops as SpotOp[], fromBox(box), { avoid: [] });
    expect(outside).toEqual([]);
    const notes = hotLoopNotes(board, made.hotLoops!);
    expect(notes.map((note) => note.replace(/[\d.]+ mm/g, "…"))).toEqual(
      numbers.length === 1
        ? ["Hot loop …, SW …, from pad to pad."]
        : ["U1", "U2"].map((ic) => `${ic}: hot loop …, SW …, from pad to pad.`),
    );
    for (const note of notes) {
      const [loop, node] = note.match(/[\d.]+(?= mm)/g)!.map(Number);
      expect(loop).toBeLessThan(5);
      expect(node).toBeLessThan(3);
    }
    if (!roomy) return;
    const pad = (ref: string, net: string) => board.footprint(ref)!.pads.find((each) => each.net === net)!.at;
    const away = [
      ["C13", "BOOT1"],
      ["C14", "VCC1"],
      ["R11", "FB1"],
      ["R12", "FB1"],
    ] as const;
    for (const [ref, net] of away) expect(distance(pad(ref, net), pad("U1", net))).toBeLessThan(4);
    expect(distance(pad("C15", "VOUT1"), pad("L11", "VOUT1"))).toBeLessThan(4);
    // Copper reaches the large input capacitor past no other pin.
    const [from, small, pin] = [pad("C12", "VIN1"), pad("C11", "VIN1"), pad("U1", "VIN1")];
    const way = { a: from, b: distance(from, small) < distance(from, pin) ? small : pin };
    const others = board.footprint("U1")!.pads.filter(({ net }) => net !== "VIN1");
    expect(others.filter((each) => cuts(way, each.box))).toEqual([]);
  },
);

it("says which pad of the converter's own the track of its hot loop has to go round", () => {
  const ends = (ref: string, pad: string) => ({ ref, pads: [pad] });
  const link = (ref: string, pin: string) => ({ from: ends("U1", pin), to: ends(ref, "1"), net: null });
  const loop = {
    ic: "U1",
    refs: new Set(["C1"]),
    loop: [link("C1", "1")],
    coil: link("L1", "3"),
    smoothing: [],
    fed: [],
  };
  const chip = part("U1", "20 20", ["VIN", "2 -1"], ["GND", "2 1"], ["SW", "-2 0"]);
  const said = (at: string) =>
    hotLoopNotes(boardOf(chip, part("L1", "15 20", ["SW", "0 0"]), part("C1", at, ["VIN", "0 0"], ["GND", "0 2"])), [
      loop,
    ]);
  expect([said("22 23"), said("25 19")]).toEqual([
    ["Hot loop 3.0 mm, SW 2.0 mm, from pad to pad. The track from U1.1 to C1.1 has to go round U1.2."],
    ["Hot loop 2.0 mm, SW 2.0 mm, from pad to pad."],
  ]);
});

it("stands a bootstrap capacitor at its pin, though a large diode belongs at the switch node as well", () => {
  const nets = {
    VIN: "J1.1 U1.2:VIN:power_in U1.3:EN:input C1.1",
    BOOT: "U1.1:BOOT C3.1",
    SW: "U1.8:SW:power_out L1.1 C3.2 D1.1:K",
    FB: "U1.5:FB:input R1.2 R2.1",
    VOUT: "L1.2 R1.1 C6.1 J2.1",
    GND: "J1.2 J2.2 U1.7:GND:power_in U1.9:GND:power_in C1.2 D1.2:A R2.2 C6.2",
  };
  const values = { C1: "4u7", C3: "100n", C6: "22u", D1: "B560C" };
  const netlist = netlistOf(nets, valued(values));
  const on = ["BOOT", "VIN", "VIN", "", "FB", "", "GND", "SW"];
  const pins = on.map((net, i): Pad => [net, `${i < 4 ? -2.7 : 2.7} ${1.27 * (i < 4 ? i : 7 - i) - 1.9}`, 0.6]);
  const chip = part("U1", "0 80", ...pins, ["GND", "0 0", 3]);
  const size = (ref: string) => ({ L1: 4, D1: 2.2, C1: 1.7, C6: 1.7 })[ref] ?? 0.8;
  const parts = [chip, ...inARow(netlist, size).filter((text) => !text.includes('"U1"'))];
  const box: LayoutRegion["box"] = [10, 5, 45, 30];
  // Between their middles: 4 mm from copper to copper.
  expect(placedIn(netlist, parts, box)("C3", "BOOT")).toBeLessThan(4.8);
});

it("turns a bootstrap capacitor's end on the switch node away from the feedback pin", () => {
  const nets = {
    VIN: "J1.1 U1.3:VIN:power_in U1.2:EN:input C1.1 C2.1",
    SW: "U1.5:SW:output L1.1 C4.2",
    BST: "U1.6:BST C4.1",
    VOUT: "U1.1:FB:input L1.2 C5.1",
    GND: "J1.2 U1.4:GND:power_in C1.2 C2.2 C5.2",
  };
  const values = { C1: "10u", C2: "100n", C4: "100n", C5: "22u" };
  const netlist = netlistOf(nets, valued(values));
  const on = ["VOUT", "VIN", "VIN", "GND", "SW", "BST"];
  const chip = part("U1", "0 80", ...on.map((net, i): Pad => [net, i < 3 ? `-1.1 ${i - 1}` : `1.1 ${4 - i}`, 0.6]));
  const ends = ["SW", "SW", "VOUT", "VOUT"].map((net, i): Pad => [net, `${i < 2 ? -2 : 2} ${i % 2 ? 1.3 : -1.3}`, 2.4]);
  const coil = part("L1", "20 80", ...ends);
  const own = inARow(netlist, () => 0.8).filter((text) => !/"[UL]1"/.test(text));
  const others = [...own, coil];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [20, 10, 40, 24], blocks: ["u1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...others, chip) });
  const { ops } = blockOps(design, planOf({ regions }), [], "r") as Expanded;
  const { board } = tryOut(design.board!, ops as SpotOp[], fromBox([20, 10, 40, 24]), { avoid: [] });
  const pad = (ref: string, net: string) => board.footprint(ref)!.pads.find((each) => each.net === net)!.at;
  const [node, boot] = ["SW", "BST"].map((net) => distance(pad("C4", net), pad("U1", "VOUT")));
  expect(node).toBeGreaterThan(boot!);
});

it("stands what leads on from a converter's switch node at that: a track of it would pass the feedback", () => {
  const nets = {
    VIN: "J1.1 U1.2:VIN:power_in U1.3:EN:input C1.1",
    SW: "U1.8:SW:power_out L1.1 C3.2 R4.1",
    BST: "U1.7:BST C3.1",
    RON: "U1.4:RON R1.1",
    FB: "U1.5:FB:input R2.2 R3.1 C5.2",
    RIPPLE: "R4.2 C4.1 C5.1",
    VOUT: "L1.2 R2.1 C4.2 C6.1 C7.1 J2.1",
    GND: "J1.2 J2.2 U1.1:GND:power_in C1.2 R1.2 R3.2 C6.2 C7.2 C2.2",
  };
  const values = { C1: "2u2", C2: "2u2", C7: "22u", C3: "2n2", C4: "3n3", C5: "100p", C6: "22u" };
  const netlist = netlistOf(nets, valued(values));
  const on = ["GND", "VIN", "VIN", "RON", "FB", "", "BST", "SW"];
  const pins = on.map(
    (net, i): Pad => [net, `${i < 4 ? 1.27 * i - 1.9 : 1.9 - 1.27 * (i - 4)} ${i < 4 ? 2.7 : -2.7}`, 0.6],
  );
  const parts = inARow(netlist, (ref) => (ref === "L1" ? 4 : /^C[1267]$/.test(ref) ? 1.6 : 0.8));
  const waiting = [part("U1", "0 80", ...pins), ...parts.filter((text) => !text.includes('"U1"'))];
  const { rows } = modelsOf(netlist);
  const box: LayoutRegion["box"] = [10, 5, 20, 30];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const start = boardOf(OUTLINE, ...waiting);
  const { ops } = blockOps(factsOf({ netlist, board: start }), planOf({ regions }), rows, "r") as Expanded;
  const { board } = tryOut(start, ops as SpotOp[], fromBox(box), { avoid: [] });
  const node = board.footprints().flatMap(({ pads }) => pads.filter(({ net }) => net === "SW"));
  const own = board.footprint("R4")!.pads.find(({ net }) => net === "SW")!;
  const others = node.filter(({ at }) => distance(at, own.at) > 0);
  expect(Math.min(...others.map(({ at }) => distance(at, own.at)))).toBeLessThan(3);
});

it("stands a fuse and a diode in the supply's way one behind the other before a converter whose source has no place yet", () => {
  const nets = {
    VBAT: "J1.1 F1.1",
    VSUP: "F1.2 D2.2 R1.1",
    VIN: "D2.1 U1.3:VIN:power_in C1.1",
    SW: "U1.5:SW:output L1.1",
    VOUT: "L1.2 C5.1",
    SENSE: "R1.2 J2.1",
    GND: "J1.2 J2.2 U1.4:GND:power_in C1.2 C5.2",
  };
  const values = { C1: "10u", C5: "22u", D2: "SS34", R1: "100k" };
  const netlist = netlistOf(nets, valued(values));
  const parts = inARow(netlist, () => 0.8);
  const { blocks } = modelFrom(factsOf({ netlist, board: boardOf(OUTLINE, ...parts) }), planOf(), [])!;
  const own = blocks.flatMap(({ id, refs }) => (refs.some((ref) => ["U1", "F1"].includes(ref)) ? id : []));
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [15, 8, 45, 30], blocks: own })];
  const { ops } = madeBy(
    blockOps(factsOf({ netlist, board: boardOf(OUTLINE, ...parts) }), planOf({ regions }), [], "r"),
  );
  const said = ops.flatMap(({ ref, anchor }) => (["F1", "D2"].includes(String(ref)) ? `${ref} ${anchor}` : []));
  expect(said).toEqual(["D2 C1.1", "F1 D2.2"]);
});

it("leaves a converter's soft start and its input their straight ways", () => {
  const nets = {
    VIN: "J1.1 U1.3:VIN:power_in C1.1 C2.1",
    SW: "U1.5:SW:output L1.1 C4.2",
    BST: "U1.6:BST C4.1",
    SS: "U1.7:SS C3.1",
    FB: "U1.8:FB:input R1.1 R2.1",
    VOUT: "L1.2 C5.1 C6.1 R1.2",
    GND: "J1.2 U1.4:GND:power_in C1.2 C2.2 C3.2 C5.2 C6.2 R2.2",
  };
  const values = { C1: "10u", C2: "100n", C3: "10n", C4: "100n", C5: "22u", C6: "22u" };
  const netlist = netlistOf(nets, valued(values));
  const parts = inARow(netlist, (ref) => (ref === "L1" ? 2.4 : 0.8));
  const box: LayoutRegion["box"] = [20, 10, 34, 23];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const { ops } = blockOps(design, planOf({ regions }), [], "r") as Expanded;
  const { board } = tryOut(design.board!, ops as SpotOp[], fromBox(box), { avoid: [] });
  const pad = (ref: string, net: string) => board.footprint(ref)!.pads.find((each) => each.net === net)!.at;
  const others = (net: string) => board.footprints().flatMap(({ pads }) => pads.filter((each) => each.net !== net));
  for (const [ref, net, to] of [
    ["C3", "SS", "U1"],
    ["C1", "VIN", "C2"],
  ] as const)
    expect(others(net).filter((each) => cuts({ a: pad(ref, net), b: pad(to, net) }, each.box))).toEqual([]);
});

it.each([
  ["an empty region", "50 60"],
  ["a region with a connector in its corner", "28 13"],
])("stands a boost charger's capacitors and what sets it at their pins in %s", (_, at) => {
  const parts = standing(
    inARow(CHARGER, (ref) => (ref === "L1" ? 2 : 0.8)),
    { J3: at },
  );
  const away = placedIn(CHARGER, parts, [10, 10, 30, 24]);
  const served = { C1: "VBUS", C2: "PMID", C3: "Net-(U1-BTST)", C4: "SYS", C5: "PACK", R3: "Net-(U1-ILIM)", L1: "SW" };
  for (const [ref, net] of Object.entries(served)) expect([ref, away(ref, net) < 4]).toEqual([ref, true]);
});

it("stands the coil of a converter that steps up and down before its pins, and a capacitor at either side", () => {
  const nets = {
    VIN: "J1.1 U1.4:VIN:power_in C1.1 C2.1",
    A: "U1.3:L1:input L1.1",
    B: "U1.2:L2:input L1.2",
    VOUT: "U1.1:VOUT:power_out C3.1 C4.1 J2.1",
    GND: "J1.2 J2.2 U1.5:GND:power_in C1.2 C2.2 C3.2 C4.2",
  };
  const values = { C1: "100n", C2: "10u", C3: "22u", C4: "22u" };
  const netlist = netlistOf(nets, valued(values));
  expect(modelsOf(netlist).rows.find(({ kind }) => kind === "switching")?.nets).toEqual(["A", "B"]);
  const parts = inARow(netlist, (ref) => (ref === "L1" ? 1.8 : 0.8));
  const away = placedIn(netlist, parts, [20, 10, 34, 23]);
  for (const [ref, net] of ["L1 A", "L1 B", "C1 VIN", "C3 VOUT"].map((each) => each.split(" ")))
    expect([ref, net, away(ref!, net!) < 3]).toEqual([ref, net, true]);
});

it.each([
  ["a buck converter's", { VOUT: "L1.2 C2.1" }, "U2-C1 U2-C1"],
  ["a buck converter's with a diode", { VOUT: "L1.2 C2.1", SW: "D1.1", GND: "D1.2" }, "U2-C1 U2-D1 D1-C1"],
  ["a boost converter's with a diode", { VIN: "L1.2", SW: "D1.2", VOUT: "D1.1 C2.1" }, "U2-C2 U2-D1 D1-C2"],
  ["a boost converter's", { VIN: "L1.2", VOUT: "U2.5:VOUT C2.1" }, "U2-C2 U2-C2"],
])("%s hot loop runs where its current is switched", (_, more: Record<string, string>, way) => {
  const nets = { VIN: "U2.1:VIN:power_in C1.1", SW: "U2.2:SW L1.1", GND: "U2.3:GND C1.2 C2.2" };
  const all = Object.fromEntries(
    Object.entries({ VOUT: "", ...nets }).map(([net, pins]) => [net, `${pins} ${more[net] ?? ""}`.trim()]),
  );
  const t = topology(netlistOf(all, { C1: { value: "1u" }, C2: { value: "10u" } }));
  const { loop, refs } = hotLoopOf({ t, roles: passiveRoles(t) }, "U2", ["C1", "C2"])!;
  expect(loop.map(({ from, to }) => `${from.ref}-${to.ref}`).join(" ")).toBe(way);
  expect(refs.has("C2")).toBe(way.includes("C2"));
  // Another pin must not lie on the way to the input capacitor.
  expect(loop.some(({ net }) => net === "VIN")).toBe(way.includes("C1"));
  expect(loop.flatMap(({ from, to }) => [from.pads.length, to.pads.length])).not.toContain(0);
});

it.each([
  ["two transistors", { VIN: "Q1.1:D", SW: "Q2.1:D", LG: "U1.4:LDRV:output Q2.3:G", GND: "Q2.2:S" }, "Q1"],
  ["a transistor, a diode and a shunt", { VIN: "R3.1", SENSE: "R3.2 Q1.1:D", SW: "D1.1:K", GND: "D1.2:A" }, "R3"],
])("stands a controller's input capacitor at what it switches: %s", (_, more: Record<string, string>, served) => {
  const nets = {
    VIN: "J1.1 U1.1:VIN:power_in C1.1 C4.1",
    HG: "U1.2:HDRV:output Q1.3:G",
    SW: "U1.3:SW Q1.2:S L1.1 C3.2",
    BOOT: "U1.5:BOOT C3.1",
    VOUT: "L1.2 C2.1 J2.1",
    GND: "J1.2 J2.2 U1.6:GND:power_in C1.2 C2.2 C4.2",
  };
  const all = Object.entries({ SENSE: "", LG: "", ...nets }).map(([net, pins]) => [
    net,
    `${pins} ${more[net] ?? ""}`.trim(),
  ]);
  const values = { C1: "10u", C2: "220u", C3: "100n", C4: "22u", D1: "SS54", R3: "10m" };
  const netlist = netlistOf(Object.fromEntries(all.filter(([, pins]) => pins)), valued(values));
  const { roles } = modelsOf(netlist);
  expect(roles.find(({ ref }) => ref === "C1")?.anchor).toMatchObject({ ref: served, pin: "1" });
  const parts = inARow(netlist, (ref) => (/^[LQ]/.test(ref) ? 2.4 : 0.8));
  const box: LayoutRegion["box"] = [12, 5, 48, 35];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const { ops, hotLoops } = blockOps(design, planOf({ regions }), [], "r") as Expanded;
  const { board } = tryOut(design.board!, ops as SpotOp[], fromBox(box), { avoid: [] });
  const [loop, node] = hotLoopNotes(board, hotLoops!)[0]!
    .match(/[\d.]+(?= mm)/g)!
    .map(Number);
  expect(loop).toBeLessThan(6);
  expect(node).toBeLessThan(3);
});

it("leaves a capacitor on a converter's output to the other part that it serves", () => {
  const nets = { VIN: "U1.1:VIN:power_in C1.1", SW: "U1.2:SW L1.1", GND: "U1.3:GND C1.2 C2.2 C3.2" };
  const values = { C1: { value: "1u" }, C2: { value: "10u" }, C3: { value: "10u" } };
  const t = topology(netlistOf({ ...nets, VOUT: "L1.2 C2.1 C3.1 U2.1:VIN:power_in" }, values));
  const anchor = { ref: "U2", pin: "1", fn: "VIN" };
  const roles = passiveRoles(t).map((role) => (role.ref === "C3" ? { ...role, role: "bulk" as const, anchor } : role));
  expect(hotLoopOf({ t, roles }, "U1", ["C1", "C2", "C3"])!.smoothing.map(({ ref }) => ref)).toEqual(["C2"]);
});

it("places a part in the region that the plan names for it, not in its block's", () => {
  const regions = [
    item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 30, 35], blocks: [blockOf("U1")], groups: [] }),
    item<LayoutRegion>({ id: "s", name: "There", box: [30, 5, 55, 35], blocks: [], groups: ["light"] }),
  ];
  const groups = [item<NetGroup>({ id: "light", kind: "function", refs: ["D3", "R5"] })];
  const plan = planOf({ regions, groups, anchors: [item<LayoutAnchor>({ ref: "R4", region: "s" })] });
  const refs = ["r", "s"].map((id) =>
    sortedNames(madeBy(blockOps(facts, plan, rows, id)).ops.map(({ ref }) => `${ref}`)),
  );
  expect(refs).toEqual([
    ["C6", "R9", "U1", "Y1"],
    ["D3", "R4", "R5"],
  ]);
});

it("puts a part where the plan records it, and the others round it", () => {
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: [blockOf("U1")] })];
  const anchors = ["U1", "R5"].map((ref) =>
    item<LayoutAnchor>({ ref, region: "r", position: [40, 12], rotation: -90, side: "front" }),
  );
  const edges = [item<EdgeItem>({ id: "R5", fixed: { at: [10, 10], rotation: 0, side: "front" } })];
  const { ops, notes } = madeBy(blockOps(facts, planOf({ regions, anchors, edges }), rows, "r"));
  expect(ops[0]).toEqual({ op: "place", ref: "U1", at: [40, 12], rotation: 270, side: "front" });
  expect(ops.filter(({ ref }) => ref === "U1")).toHaveLength(1);
  expect(notes.slice(-2)).toEqual([
    "R5 stays where it is (fixed or at an edge).",
    "U1: placed as the layout plan records.",
  ]);
});

it.each([
  ["keeps a key part where somebody put it first", 60, false],
  ["places a key part anew that is asked for", 60, true, ["U1"]],
  ["places a block anew that lies in its region already", 10, true],
])("%s", (_, y, moves, also: string[] = []) => {
  const at = { U1: "20 20", R1: `10 ${y}`, R2: `30 ${y}`, R3: `40 ${y}` };
  const board = boardOf(OUTLINE, ...Object.entries(at).map(([ref, place]) => part(ref, place, ["N", "0 0"])));
  const design = factsOf({ netlist: netlistOf({ N: "U1.1 R1.1 R2.1 R3.1" }), board });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const { ops } = madeBy(blockOps(design, planOf({ regions }), [], "r", { also }));
  expect(ops.some(({ ref }) => ref === "U1")).toBe(moves);
});

it("leaves what was put there for a reason, but for what serves a part that is placed anew", () => {
  const at: Record<string, string> = { D3: "50 20", C6: "50 30", U2: "50 10", Y1: "50 35" };
  const parts = staged.map((text, i) => {
    const place = at[GADGET.parts[i]!.ref];
    return place ? text.replace(/\(at \S+ \S+\)/, `(at ${place})`) : text;
  });
  const design = factsOf({ netlist: GADGET, board: boardOf(OUTLINE, ...parts) });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 40, 35], blocks: [blockOf("U1")] })];
  const edges = [item<EdgeItem>({ id: "D3", edge: null, fixed: null })];
  const refsBy = (reasoned: string[], also: string[], plan = planOf({ regions })) => {
    const { ops, notes } = madeBy(blockOps(design, plan, rows, "r", { reasoned, also }));
    return [["C6", "D3"].filter((ref) => ops.some((op) => op.ref === ref)), notes];
  };
  const kept = ["D3 stays where it is (placed for a reason, or an edge item); also: [refs] has them placed anew."];
  const along = (refs: string) =>
    `Placed for a reason, and moved with the block all the same: ${refs}. What must stay is fixed with layout_edit edge {id, fixed: true, reason}.`;
  expect(refsBy(["D3", "C6"], [])).toEqual([["C6"], [...kept, along("C6")]]);
  expect(refsBy(["D3", "C6", "Y1"], [])).toEqual([["C6"], [...kept, along("C6, Y1")]]);
  expect(refsBy([], [], planOf({ regions, edges }))).toEqual([["C6"], kept]);
  expect(refsBy(["D3"], ["D3"])).toEqual([["C6", "D3"], []]);
  const placedAt = (x: number) => {
    const reasoned = [{ ref: "D3", at: [x, 20, 0] as const }];
    return madeBy(blockOps({ ...design, reasoned }, planOf({ regions }), rows, "r")).notes;
  };
  expect([placedAt(50), placedAt(49)], "it was put back since").toEqual([kept, []]);
  expect(blockOps(design, planOf({ regions }), rows, "r", { also: ["U2"] })).toContain("region r doesn't hold U2");
});

it("leaves a header at the side where it was put, beside which its chip's region was made", () => {
  const netlist = netlistOf({
    "+3V3": "J1.1 U1.1:VCC:power_in C1.1",
    SCK: "J1.2 U1.2:SCK:input",
    SO: "J1.3 U1.3:SO:output",
    GND: "J1.4 U1.4:GND:power_in C1.2",
  });
  const board = boardOf(
    OUTLINE,
    part("J1", "57 10", ["+3V3", "0 0"], ["SCK", "0 2.54"], ["SO", "0 5.08"], ["GND", "0 7.62"]),
    part("U1", "0 60", ["+3V3", "0 0"], ["SCK", "0 2"], ["SO", "5 2"], ["GND", "5 0"]),
    part("C1", "10 60", ["+3V3", "0 0"], ["GND", "2 0"]),
  );
  const design = factsOf({ netlist, board });
  const blocks = modelFrom(design, planOf(), [])!.blocks.map(({ id }) => id);
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [42, 8, 53, 20], blocks })];
  const { ops } = madeBy(blockOps(design, planOf({ regions }), [], "r", { reasoned: ["J1"] }));
  expect(ops.map(({ ref }) => ref)).toEqual(["U1", "C1"]);
});

it("leaves what was put for a reason at a part that stays, though it also serves one that is placed anew", () => {
  const nets = { RX: "U1.1:RX:input U2.1:TX:output R1.1", VDD: "U1.2:VDD:power_in R1.2", GND: "U1.3:GND U2.2:GND" };
  const sheets = { U1: "bus", R1: "bus", U2: "radio" };
  const netlist = netlistOf(
    nets,
    Object.fromEntries(Object.entries(sheets).map(([ref, sheet]) => [ref, { sheetName: `/${sheet}/` }])),
  );
  const moved = (x: number) => {
    const parts = [
      part("U1", "20 60", ["RX", "0 0"], ["VDD", "0 2"], ["GND", "0 4"]),
      part("U2", "50 20", ["RX", "0 0"], ["GND", "0 2"]),
      part("R1", `${x} 20`, ["RX", "0 0"], ["VDD", "0 2"]),
    ];
    const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
    const blocks = modelFrom(design, planOf(), [])!.blocks.flatMap(({ id, refs }) => (refs.includes("U1") ? id : []));
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 30, 35], blocks })];
    return madeBy(blockOps(design, planOf({ regions }), [], "r", { reasoned: ["R1"] })).ops.map(({ ref }) => ref);
  };
  expect([moved(47), moved(35)]).toEqual([["U1"], ["U1", "R1"]]);
});

it("names the part of another region that was drawn after the others there had their places", () => {
  const bus = ["U2", "R1", "R2", "R3", "R4"];
  const nets = { RX: `U1.1:RX:input ${bus.map((ref) => `${ref}.1`).join(" ")}`, GND: "U1.2:GND:power_in U2.2:GND" };
  const sheets = Object.fromEntries(["U1", ...bus].map((ref) => [ref, { sheetName: ref === "U1" ? "/io/" : "/bus/" }]));
  const notes = (waiting: number) => {
    const parts = bus.map((ref, i) => part(ref, `${20 + 8 * i} ${i < waiting ? 60 : 30}`, ["RX", "0 0"]));
    const board = boardOf(OUTLINE, part("U1", "10 60", ["RX", "0 0"], ["GND", "0 2"]), ...parts);
    const design = factsOf({ netlist: netlistOf(nets, sheets), board });
    const regions = modelFrom(design, planOf(), [])!.blocks.map(({ id, refs }) =>
      item<LayoutRegion>({ id, name: refs.includes("U1") ? "Here" : "Bus", box: [5, 5, 55, 35], blocks: [id] }),
    );
    const [here, other] = ["Here", "Bus"].map((name) => regions.find((region) => region.name === name)!.id);
    const made = madeBy(blockOps(design, planOf({ regions }), [], here!));
    return made.notes.map((note) => note.replace(`"${other}"`, "OTHER"));
  };
  expect(notes(1)).toEqual([
    "U2 of Bus still waits beside the board: call place_block {region: OTHER}, after giving it more room if it had none for it.",
  ]);
  expect(notes(5), "none of them has its place yet").toEqual([]);
});

it("leaves a spare capacitor at another chip's supply pin", () => {
  const sheets = { U1: "power", C1: "power", C2: "power", U2: "radio" };
  const netlist = netlistOf(
    { "+3V3": "U1.1:VOUT:power_out U2.1:VDD:power_in C1.1 C2.1", GND: "U1.2:GND:power_in U2.2 C1.2 C2.2" },
    Object.fromEntries(Object.entries(sheets).map(([ref, sheet]) => [ref, { sheetName: `/${sheet}/` }])),
  );
  const placed = (x: number, also: string[] = []) => {
    const at = { U1: "70 0", C1: "75 0", C2: `${x} 20`, U2: "50 20" };
    const parts = Object.entries(at).map(([ref, place]) => part(ref, place, ["+3V3", "0 0"], ["GND", "0 1"]));
    const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
    const blocks = [modelFrom(design, planOf(), [])!.blocks.find(({ refs }) => refs.includes("C2"))!.id];
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 30, 35], blocks })];
    const { ops, notes } = madeBy(blockOps(design, planOf({ regions }), [], "r", { also }));
    return [sortedNames(ops.map(({ ref }) => `${ref}`)), notes];
  };
  const told = ["C2 stays where it is, beside another block's part that needs it; also: [refs] has them placed here."];
  expect(placed(47)).toEqual([["C1", "U1"], told]);
  expect([placed(47, ["C2"]), placed(40)]).toEqual(Array(2).fill([["C1", "C2", "U1"], []]));
});

it("leaves a large capacitor at the converter's coil that it steadies", () => {
  const netlist = netlistOf(
    {
      SW: "U1.1:SW:power_out L1.1",
      "+12V": "L1.2 U2.1:VM:power_in C1.1",
      GND: "U1.2:GND:power_in U2.2:GND:power_in C1.2",
    },
    { C1: { value: "22u", sheetName: "/drive/" }, U2: { sheetName: "/drive/" } },
  );
  const placed = (x: number) => {
    const at = { L1: "50 20", C1: `${x} 20`, U2: "20 0" };
    const ends = { L1: "SW", C1: "GND", U2: "GND" };
    const parts = Object.entries(at).map(([ref, place]) =>
      part(ref, place, ["+12V", "0 0"], [ends[ref as keyof typeof ends], "0 1"]),
    );
    const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
    const blocks = modelFrom(design, planOf(), rows)!.blocks.flatMap(({ id, refs }) => (refs.includes("U2") ? id : []));
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 30, 35], blocks })];
    return madeBy(blockOps(design, planOf({ regions }), rows, "r")).ops.map(({ ref }) => ref);
  };
  expect([placed(46), placed(40)]).toEqual([["U2"], ["U2", "C1"]]);
});

/** A chip with a debug socket, a lamp, a crystal and a line to a connector, which stands at the edge. */
function controller() {
  const nets = {
    XI: "U1.5:XI Y1.1 C2.1",
    XO: "U1.6:XO Y1.2 C3.1",
    DIO: "U1.1:SWDIO J2.1",
    CLK: "U1.2:SWCLK J2.2",
    LAMP: "U1.3:IO R1.1",
    LIT: "R1.2 D1.1",
    OUT: "U1.7:TX:output J1.1",
    VDD: "U1.8:VDD:power_in C1.1 J1.2",
    GND: "U1.4:VSS:power_in C1.2 C2.2 C3.2 D1.2",
  };
  const netlist = netlistOf(nets, { D1: { lib: "Device:LED" }, C1: { value: "100n" }, Y1: { value: "8M" } });
  const waiting = inARow(netlist, (ref) => ({ J2: 2, Y1: 1.5 })[ref] ?? 0.8);
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [10, 5, 50, 35], blocks: ["u1", "j2"] })];
  const place = (board: BoardFile, reasoned: string[] = [], also: string[] = []) => {
    const made = blockOps(factsOf({ netlist, board }), planOf({ regions }), [], "r", { reasoned, also }) as Expanded;
    return { ...made, ...tryOut(board, made.ops as SpotOp[], fromBox([10, 5, 50, 35]), { avoid: [] }) };
  };
  return { parts: standing(waiting, { J1: "56 20" }), place };
}

it.each([0, 90, 180, 270])("stands a socket before its pins where the chip lies at %i°", (angle) => {
  const { parts, place } = controller();
  const { board } = place(boardOf(OUTLINE, ...standing(parts, { U1: `22 20 ${angle}` })));
  const [chip, socket] = ["U1", "J2"].map((ref) => board.footprint(ref)!);
  expect(chip!.at).toEqual([22, 20]);
  const toSocket = (pin: number) => distance(chip!.pads[pin - 1]!.at, socket!.at);
  expect(toSocket(1)).toBeLessThan(9);
  expect(toSocket(1)).toBeLessThan(toSocket(8));
});

it("leaves a block that stands askew, in which the upright boxes round the parts hold others", () => {
  const { parts, place } = controller();
  const first = place(boardOf(OUTLINE, ...parts)).board;
  const refs = ["U1", "J2", "Y1", "C1", "C2", "C3", "R1", "D1"];
  const askew = refs.reduce((board, ref) => {
    const { at, angle } = board.footprint(ref)!;
    const [x, y] = turn([at[0] - 30, at[1] - 20], 45);
    return withPart(board, ref, { at: [30 + x, 20 + y], rotation: angle + 45 });
  }, first);
  expect(place(askew).notes).toEqual([expect.stringContaining("Here stands as well as it would anew")]);
});

it("finds the same places wherever the parts lay before, and leaves them until others gain something", () => {
  const { parts, place } = controller();
  const refs = ["U1", "J2", "Y1", "C1", "C2", "C3", "R1", "D1"];
  const posesOf = (board: BoardFile) => refs.map((ref) => [ref, board.footprint(ref)!.at, board.footprint(ref)!.angle]);
  const first = place(boardOf(OUTLINE, ...parts)).board;
  const strewn = refs.map((ref, i) => [ref, `${12.3 + 4.7 * i} ${9.1 + 3.1 * i} ${90 * (i % 4)}`]);
  const other = place(boardOf(OUTLINE, ...standing(parts, Object.fromEntries(strewn)))).board;
  expect(posesOf(other)).toEqual(posesOf(first));

  const again = place(first);
  expect([again.ops, again.notes]).toEqual([[], [expect.stringContaining("Here stands as well as it would anew")]]);
  expect(again.standing).toEqual(expect.arrayContaining(refs));
  // One that is named gets its place beside the others.
  const strayed = withPart(first, "D1", { at: [48, 33], rotation: 0 });
  const named = place(strayed, [], ["D1"]);
  expect([named.ops.map((op) => "ref" in op && op.ref), named.notes]).toEqual([
    ["D1"],
    [expect.stringContaining("the block gains nothing if they are placed anew")],
  ]);
  // What was put outside for a reason is no reason to place the others anew.
  const aside = withPart(first, "D1", { at: [first.footprint("D1")!.at[0], 3], rotation: 0 });
  const countsIt = ({ notes }: Expanded) => /parts outside the region 1 → 0/.test(notes.join());
  expect([countsIt(place(aside)), countsIt(place(aside, ["D1"]))]).toEqual([true, false]);
  const [x, y] = first.footprint("U1")!.at;
  const turned = place(withPart(first, "U1", { at: [x, y], rotation: first.footprint("U1")!.angle + 180 }));
  expect(turned.notes).toContainEqual(expect.stringMatching(/^The block in Here is placed anew: lines \d+ → \d+ mm/));
  expect(posesOf(turned.board)).toEqual(posesOf(first));
});

it("places a block anew whose balun its lines would have to go round, as once its pins were exchanged", () => {
  const far = [0, 1, 2, 3].map((i) => `S${i}`);
  const nets = { P: "U1.1:RFI_P T1.4", N: "U1.2:RFI_N T1.3", RF: "T1.1 J1.1", GND: "U1.3:GND:power_in T1.2 J1.2" };
  const others = Object.fromEntries(far.map((net, i) => [net, `U1.${i + 4} J1.${i + 3}`]));
  const netlist = netlistOf({ ...nets, ...others }, { T1: { lib: "RF_Converter:Balun" } });
  const pads = (x: number) => far.map((net, i): Pad => [net, `${x} ${i - 1}`, 0.3]);
  const parts = [
    part("U1", "20 60", ["P", "3 0.5", 0.3], ["N", "3 0", 0.3], ["GND", "0 3", 0.3], ...pads(-3)),
    part("T1", "40 60", ["RF", "-1 1", 0.8], ["GND", "1 1", 0.8], ["N", "1 -1", 0.8], ["P", "-1 -1", 0.8]),
    part("J1", "56 20", ["RF", "0 0"], ["GND", "0 9"], ...far.map((net, i): Pad => [net, `0 ${2 * i - 9}`, 0.3])),
  ];
  const box: LayoutRegion["box"] = [12, 10, 40, 30];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] })];
  const place = (board: BoardFile) => {
    const made = blockOps(factsOf({ netlist, board }), planOf({ regions }), modelsOf(netlist).rows, "r") as Expanded;
    return { ...made, board: tryOut(board, made.ops as SpotOp[], fromBox(box), { avoid: [] }).board };
  };
  const { board } = place(boardOf(OUTLINE, ...parts));
  const { at, angle } = board.footprint("T1")!;
  // Its lines are no longer so, but one has to go round it.
  const turned = place(withPart(board, "T1", { at, rotation: (angle + 90) % 360 }));
  expect(turned.notes.join()).toMatch(/placed anew: parts turned from their lines 1 → 0/);
  expect(turned.board.footprint("T1")).toMatchObject({ at, angle });
});

it("leaves a connector where somebody put it at the edge", () => {
  const at = { J1: "1 10", J2: "2.5 30", R1: "0 60", R2: "20 60" };
  const board = boardOf(OUTLINE, ...Object.entries(at).map(([ref, place]) => part(ref, place, [ref.slice(1), "0 0"])));
  const design = factsOf({ netlist: netlistOf({ 1: "J1.1 R1.1", 2: "J2.1 R2.1" }), board });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [10, 5, 40, 35], blocks: ["j1", "j2"] })];
  const { ops, notes } = madeBy(blockOps(design, planOf({ regions }), [], "r"));
  expect(ops.map(({ ref }) => ref).sort()).toEqual(["J2", "R1", "R2"]);
  expect(notes).toEqual(["J1 stays where it is (fixed or at an edge)."]);
});

it.each([
  [
    "leaves a connector at an edge that it would leave",
    "0 10",
    "59 10",
    ["R2"],
    ["J2 stays (fixed or at an edge) 29 mm"],
  ],
  ["moves a connector along its edge", "10 0", "30 0", ["J2", "R2"], []],
])("repeating a sheet's placement %s", (_, J1, J2, refs, notes) => {
  const at = Object.entries({ J1, J2, R1: "5 10", R2: "20 60" });
  const copyOf = ([kind, n]: string) => ({ sheetName: `/io${n}/`, sheetFile: "io.kicad_sch", path: `/s${n}/${kind}` });
  const netlist = netlistOf(
    { 1: "J1.1 R1.1", 2: "J2.1 R2.1" },
    Object.fromEntries(at.map(([ref]) => [ref, copyOf(ref)])),
  );
  const board = boardOf(OUTLINE, ...at.map(([ref, place]) => part(ref, place, [ref.slice(1), "0 0"])));
  const design = factsOf({ netlist, board });
  const [from, to] = modelFrom(design, planOf(), [])!.copies[0]!.blocks;
  const regions = [
    item<LayoutRegion>({ id: "a", name: "A", box: [0, 0, 30, 20], blocks: [from!] }),
    item<LayoutRegion>({ id: "b", name: "B", box: [30, 0, 60, 20], blocks: [to!] }),
  ];
  const made = madeBy(replicateOps(design, planOf({ regions }), [], from!));
  expect(made.ops.map(({ ref }) => ref)).toEqual(refs);
  expect(made.notes).toEqual(notes.map((note) => expect.stringContaining(note)));
  // What stands so already is left alone.
  const again = replicateOps(
    { ...design, board: editItems(board, made.ops as never, {}).board },
    planOf({ regions }),
    [],
    from!,
  );
  expect(madeBy(again).ops).toEqual([]);
  expect(madeBy(again).notes.at(-1)).toBe(`${to} stands as ${from} does already.`);
  // No region can be adopted where all is placed.
  const call = `(layout_edit region {id: "${from}", box: [x1, y1, x2, y2], blocks: ["${from}"], reason}`;
  expect(replicateOps(design, planOf(), [], from!)).toContain(
    `${from}, ${to} have no region; record the region of each ${call}`,
  );
});

it("repeats a sheet's copper but for that to a connector that stayed at its edge", () => {
  const at = { J1: "0 10", R1: "5 10", C1: "9 10", J2: "59 10", R2: "35 10", C2: "39 10" };
  const nets = (n: string) => ({ [`A${n}`]: `J${n}.1 R${n}.1`, [`B${n}`]: `R${n}.2 C${n}.1` });
  const parts = Object.keys(at).map(([kind, n]) => [
    `${kind}${n}`,
    { sheetName: `/io${n}/`, sheetFile: "io.kicad_sch", path: `/s${n}/${kind}` },
  ]);
  const drawn = Object.entries(at).map(([ref, place]) => {
    const [kind, n] = ref;
    if (kind !== "R") return part(ref, place, [`${kind === "J" ? "A" : "B"}${n}`, "0 0"]);
    return part(ref, place, [`A${n}`, "0 0"], [`B${n}`, "2 0"]);
  });
  const copper = [track("A1", "0 10", "5 10"), track("B1", "7 10", "9 10")];
  const repeated = (board = boardOf(OUTLINE, ...drawn, ...copper)) => {
    const design = factsOf({ netlist: netlistOf({ ...nets("1"), ...nets("2") }, Object.fromEntries(parts)), board });
    const [from] = modelFrom(design, planOf(), [])!.copies[0]!.blocks;
    const steps = [item<RoutingStep>({ id: "RS-1", nets: ["A2", "B2"] })];
    return replicateCopperOps(design, planOf({ steps }), [], from!);
  };
  const { ops, notes } = madeBy(repeated());
  const way = '[{"layer":"F.Cu","points":[[37,10],[39,10]]}]';
  expect(ops.map(({ net, path }) => [net, JSON.stringify(path)])).toEqual([["B2", way]]);
  expect(notes).toEqual([
    expect.stringMatching(/: J2 did not move with the others; the copper of A2 is left to draw\.$/),
  ]);
  const waiting = drawn.map((text) => text.replace("39 10", "39 60"));
  expect(repeated(boardOf(OUTLINE, ...waiting, ...copper))).toContain("repeat the placement first");
});

it("packs the large parts of a tight region first, and keeps what still finds no room out of the next region", () => {
  const slab = (ref: string, i: number, y = 60, [w, h] = [5, 4]) =>
    part(ref, `${i * 20} ${y}`, ["N", "0 0"]).replace(
      /\)$/,
      `(fp_rect (start -${w} -${h}) (end ${w} ${h}) (layer "F.CrtYd")))`,
    );
  const slabs = [slab("U1", 0), slab("K1", 1)];
  const inRegion = (box: LayoutRegion["box"], parts = slabs, pins = "U1.1 K1.1") => {
    const board = boardOf(OUTLINE, ...parts);
    const design = factsOf({ netlist: netlistOf({ N: pins }), board });
    const next = item<LayoutRegion>({ id: "next", box: [box[2], 0, 60, 40], blocks: [] });
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box, blocks: ["u1"] }), next];
    const made = madeBy(blockOps(design, planOf({ regions }), [], "r"));
    return [made.ops.find(({ ref }) => ref === "K1")?.at, ...made.notes];
  };
  expect(inRegion([5, 5, 26, 14])).toEqual([[10, 9], "Here is tight: K1 went in first, packed from one end."]);
  // One that they just fill has them closer together.
  expect(inRegion([5, 5, 25.2, 13.1])).toEqual([[10, 9], "Here is tight: K1 went in first, packed from one end."]);
  expect(inRegion([5, 5, 16, 14])).toEqual([
    [10.5, 18],
    "K1 found no room in Here and lies outside it; give the region more room and place it again.",
  ]);
  const beside = expect.stringContaining("K1 found no room in Here beside D9 and lies outside");
  expect(inRegion([5, 5, 26, 14], [...slabs, slab("D9", 1.05, 9.5)])).toContainEqual(beside);
  // The chip has its place in it rather than larger parts that hang on it.
  const halves = ["K1", "K2"].map((ref, i) => slab(ref, i + 1, 60, [2, 4]));
  expect(inRegion([5, 5, 14, 14], [slab("U1", 0, 60, [4, 3.5]), ...halves], "U1.1 K1.1 K2.1")).toContainEqual(
    expect.stringMatching(/^K1, K2 found no room in Here/),
  );
  // Here the whole board has no room beside a key part in its middle.
  const large = [slab("U1", 0, 80, [9, 17]), slab("K1", 5, 80, [18, 17])];
  expect(inRegion([1, 1, 59, 39], large)).toEqual([
    expect.any(Array),
    "Here is tight: K1 went in first, packed from one end.",
  ]);
});

it("packs the large parts of a radio's region away from its antenna, wherever its other lines lead", () => {
  const lines = [2, 3, 4, 5, 6, 7].map((pin) => [`N${pin}`, `U1.${pin} J1.${pin}`]);
  const netlist = netlistOf(
    { RF: "U1.1:LNA_IN AE1.1", ...Object.fromEntries(lines), KEY: "U1.8 SW1.1", GND: "U1.9:GND:power_in AE1.2" },
    { AE1: { footprint: "RF_Antenna:A" } },
  );
  const slab = (ref: string, at: string, ...pads: Pad[]) =>
    part(ref, at, ...pads).replace(/\)$/, '(fp_rect (start -5 -4) (end 5 4) (layer "F.CrtYd")))');
  const pins = [["RF", "0 -3"], ...lines.map(([net], i) => [net!, `${i - 3} 3`]), ["KEY", "3 3"]] as Pad[];
  const board = boardOf(
    OUTLINE,
    ...[slab("U1", "0 60", ...pins), slab("SW1", "20 60", ["KEY", "0 0", 1])],
    part("AE1", "34 2", ["RF", "0 0"]),
    part("J1", "2 20", ...lines.map(([net], i): Pad => [net!, `0 ${i}`, 0.5])),
  );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [20, 5, 42, 14], blocks: ["u1"] })];
  const edges = ["AE1", "J1"].map((id) => item<EdgeItem>({ id, edge: "top" }));
  const { ops, notes } = madeBy(
    blockOps(factsOf({ netlist, board }), planOf({ regions, edges }), modelsOf(netlist).rows, "r"),
  );
  expect(notes).toContain("Here is tight: SW1 went in first, packed from one end.");
  expect(ops.find(({ ref }) => ref === "SW1")!.at).toEqual([25, 10]);
});

it("leads lines past what a chip's own small converter switches, but past no other switch node", () => {
  const feedsFor = (fn: string) => {
    const netlist = netlistOf({
      ...{ LX: `U1.1:${fn}:power_out L1.1`, CORE: "L1.2 U1.2:VDD:power_in C1.1 R1.2" },
      ...{ RST: "U1.3:RESET:input R1.1", GND: "U1.8:GND:power_in C1.2" },
    });
    const design = factsOf({ netlist, board: boardOf(OUTLINE, ...inARow(netlist, () => 0.8)) });
    const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
    const { ops } = madeBy(blockOps(design, planOf({ regions }), modelsOf(netlist).rows, "r"));
    return ops.find(({ ref }) => ref === "R1")!.feeds;
  };
  expect([feedsFor("SW"), feedsFor("DCC_SW")]).toEqual([["LX"], undefined]);
});

it("packs no large part right before the pins of a chip that stands", () => {
  const pins = Array.from({ length: 9 }, (_, i): [string, string] => [i === 0 ? "+3V3" : `IO${i}`, `0 ${1.3 * i}`]);
  const yard = (text: string, [x1, y1, x2, y2]: number[]) =>
    text.replace(/\)$/, `(fp_rect (start ${x1} ${y1}) (end ${x2} ${y2}) (layer "F.CrtYd")))`);
  const board = boardOf(
    OUTLINE,
    yard(part("U1", "30 10", ...pins, ["GND", "8 5"]), [-1, -1, 10, 11.4]),
    yard(part("S1", "20 70", ["IO5", "0 -3"], ["GND", "0 3"]), [-3.3, -6, 3.3, 6]),
    part("C1", "40 70", ["+3V3", "0 0"], ["GND", "1.6 0"]),
  );
  const nets = Object.fromEntries(pins.slice(1).map(([net], i) => [net, `U1.${i + 2}${net === "IO5" ? " S1.1" : ""}`]));
  const netlist = netlistOf({ ...nets, "+3V3": "U1.1:VDD:power_in C1.1", GND: "U1.10:GND:power_in C1.2 S1.2" });
  const edges = [item<EdgeItem>({ id: "U1", fixed: { at: [30, 10], rotation: 0, side: "front" } })];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [21.5, 8, 40, 22], blocks: ["u1"] })];
  const { ops, notes } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions, edges }), [], "r"));
  const after = tryOut(board, ops as unknown as SpotOp[], fromBox([21.5, 8, 40, 22]), { avoid: [] }).board;
  expect(distance(after.footprint("C1")!.pads[0]!.at, [30, 10])).toBeLessThan(3);
  expect(notes).toContainEqual(expect.stringMatching(/^S1 found no room in Here/));
});

const column = (net: string, x: number, from: number, count: number, size: number) =>
  Array.from({ length: count }, (_, i): [string, string, number] => [net, `${x} ${from + i * size}`, size]);

it("moves a part a little that leaves a pin beside it no way out", () => {
  const pins = ["A", "B", "OUT", "D"].map((net, i): [string, string, number] => [net, `0 ${1.27 * i}`, 0.6]);
  const items = [
    OUTLINE,
    part("U1", "20 20", ...pins, ...column("GND", 1.2, -0.6, 5, 1.3)),
    part("D1", "18.05 20", ...column("X", 0, -0.1, 3, 2)),
    part("C1", "26 28", ["OUT", "0 0"]),
  ];
  const board = boardOf(...items);
  const layout = planOf({ classes: [row("out", "signal", ["OUT"], { width: 0.9 })] });
  const drawn = { layout, settings: copperSettings(layout, null) };
  const opened = editItems(board, openingOps(board, ["D1"], drawn).ops as Parameters<typeof editItems>[1], {}).board;
  expect([board, opened].map((each) => walledNotes(each, ["D1"], drawn))).toEqual([
    ["D1 leaves U1.3 (OUT) no way out for a track: move it a little before routing."],
    [],
  ]);
  expect(distance(opened.footprint("D1")!.at, [18.05, 20])).toBeLessThan(1.6);
  // It would lose its tracks, which the call may not have asked for.
  const routed = boardOf(...items, track("X", "18.05 20", "10 20"));
  expect(openingOps(routed, ["D1"], drawn)).toEqual({ ops: [], notes: [] });
  const late = "The time was over before all places near D1 were tried: another may leave the pins there a way out.";
  expect(openingOps(board, ["D1"], drawn, 0)).toEqual({ ops: [], notes: [late] });
});

it("turns no part's rail to an antenna's feed, from across which it can't come", () => {
  const pins = ["A", "B", "OUT", "D"].map((net, i): [string, string, number] => [net, `0 ${1.27 * i}`, 0.6]);
  const board = boardOf(
    OUTLINE,
    part("U1", "20 20", ...pins, ...column("GND", 1.2, -0.6, 5, 1.3)),
    part("L1", "18.05 21.9", ["VDD", "0 -2", 2], ["X", "0 0", 2], ["+3V3", "0 2", 2]),
    part("C1", "26 28", ["OUT", "0 0"]),
    ...[part("C2", "18 14", ["+3V3", "0 0"]), part("C3", "18 34", ["+3V3", "0 0"])],
    ...[part("C4", "12 17", ["RF", "0 0"]), part("C5", "24 17", ["RF", "0 0"])],
  );
  const angleWith = (kind: "rf" | "signal") => {
    const layout = planOf({ classes: [row("out", "signal", ["OUT"], { width: 0.9 }), row("feed", kind, ["RF"])] });
    const [moved] = openingOps(board, ["L1"], { layout, settings: copperSettings(layout, null) }).ops;
    return moved?.rotation;
  };
  expect([angleWith("signal"), angleWith("rf")]).toEqual([180, 0]);
});

it("leaves a part in a radio's line there as it makes way for a pin", () => {
  const pins = ["A", "B", "OUT", "D"].map((net, i): [string, string, number] => [net, `0 ${1.27 * i}`, 0.6]);
  const board = boardOf(
    OUTLINE,
    part("U1", "20 20", ...pins, ...column("GND", 1.2, -0.6, 5, 1.3)),
    part("C1", "18.05 21.9", ["RF", "0 -2", 2], ["X", "0 0", 2], ["GND", "0 2", 2]),
    part("C2", "26 28", ["OUT", "0 0"]),
    part("L1", "18.05 17.4", ["RF", "0 0"]),
  );
  const stubWith = (kind: "rf" | "signal") => {
    const layout = planOf({ classes: [row("out", "signal", ["OUT"], { width: 0.9 }), row("feed", kind, ["RF"])] });
    const { ops } = openingOps(board, ["C1"], { layout, settings: copperSettings(layout, null) });
    const { board: opened } = editItems(board, ops as Parameters<typeof editItems>[1], {});
    return distance(opened.footprint("C1")!.pads[0]!.at, [18.05, 17.4]);
  };
  expect(stubWith("signal")).toBeGreaterThan(2.6);
  expect(stubWith("rf")).toBeLessThan(2.6);
});

it("moves a part a little that leaves room for the track of only one of two pins", () => {
  const closed: [string, string, number][] = [
    ["GND", "0 1.6", 0.3],
    ["GND", "-0.25 -0.75", 0.6],
  ];
  const chip = part(
    "U1",
    "20 20",
    ["A", "0 0", 0.3],
    ["B", "0 0.8", 0.3],
    ...closed,
    ...column("GND", 0.8, -0.75, 4, 0.9),
  );
  const partners = [part("C1", "20 24.5", ["A", "0 0"]), part("C2", "21.5 24.5", ["B", "0 0"])];
  const layout = planOf({ classes: [row("s", "signal", ["A", "B"], { width: 0.2 })] });
  const drawn = { layout, settings: copperSettings(layout, null) };
  // Two tracks and their clearances take 1 mm between the pins and this part.
  const beside = (room: number, ...others: string[]) =>
    boardOf(OUTLINE, chip, part("D1", `${18.85 - room} 20`, ...column("X", 0, -0.1, 3, 2)), ...others);
  const board = beside(0.9, ...partners);
  const opened = editItems(board, openingOps(board, ["D1"], drawn).ops as Parameters<typeof editItems>[1], {}).board;
  const boards = [board, opened, beside(1, ...partners), beside(0.9, partners[0]!)];
  expect(boards.map((each) => walledNotes(each, ["D1"], drawn))).toEqual([
    [
      expect.stringMatching(
        /^D1 leaves U1\.[12] \([AB]\) no way out for a track once the pins next to it have theirs: /,
      ),
    ],
    [],
    [],
    [],
  ]);
});

it("leaves the parts that have tracks where others of their block wait, unless the call says what becomes of these", () => {
  const nets = {
    ...{ VDD: "U1.1:VDD:power_in C1.1 C2.1", OUT: "U1.2:OUT R1.1", LX: "U1.4:IO L1.1" },
    GND: "U1.3:GND:power_in C1.2 C2.2 R1.2",
  };
  const netlist = netlistOf(nets, { C1: { value: "100n" }, C2: { value: "10u" } });
  const parts = inARow(netlist, () => 0.8);
  const placed = { U1: "40 12", C1: "30 12", C2: "30 20", L1: "38.3 20" };
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  // The second one leads through C1's pad.
  const tracks = [
    track("VDD", "37.5 10.1", "29.2 8"),
    track("VDD", "29.2 8", "29.2 20"),
    track("LX", "37.5 13.9", "37.5 20"),
  ];
  const made = (more: Parameters<typeof blockOps>[4], at: Record<string, string> = placed) => {
    const board = boardOf(OUTLINE, ...standing(parts, at), ...tracks);
    const { ops, notes } = madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions }), [], "r", more));
    return { refs: sortedNames(ops.map(({ ref }) => `${ref}`)), notes };
  };
  expect(made({ reasoned: ["L1"] })).toEqual({
    refs: ["R1"],
    notes: [
      'C1, C2, L1, U1 stay where they are, with their tracks; also: [refs] with tracks: "remove" has them placed anew.',
    ],
  });
  expect(made({ also: ["C2"] }).refs).toEqual(["C2", "R1"]);
  expect(made({ tracks: "remove" }).refs).toContain("C2");
});

it("leaves a region's larger block as it stands where the key part of another is placed anew", () => {
  const nets = {
    ...{ VDD: "U1.1:VDD:power_in C1.1 C2.1", A: "U1.2:A R1.1", B: "U1.4:B R2.1" },
    ...{ VCC: "U2.1:VCC:power_in C3.1", GND: "U1.3:GND:power_in C1.2 C2.2 R1.2 R2.2 U2.3:GND:power_in C3.2" },
  };
  const netlist = netlistOf(nets, { C1: { value: "100n" }, C2: { value: "100n" }, C3: { value: "100n" } });
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1", "u2"] })];
  const made = (board: BoardFile, also: string[]) =>
    madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions }), [], "r", { also, tracks: "remove" })).ops;
  const waiting = boardOf(OUTLINE, ...inARow(netlist, () => 0.8));
  const { board } = tryOut(waiting, made(waiting, []) as unknown as SpotOp[], fromBox([5, 5, 55, 35]), { avoid: [] });
  const moved = (also: string[]) => sortedNames(made(board, also).map(({ ref }) => `${ref}`));
  expect(moved(["U2"])).toEqual(["C3", "U2"]);
  expect(moved(["U1"])).toContain("U2");
});

it("tells which of a block's parts stand too far from their pins, but not from those of a chip that waits", () => {
  const netlist = netlistOf({ VDD: "U1.1:VDD:power_in U2.1:VDD:power_in C1.1", GND: "U1.2:GND U2.2:GND C1.2" });
  const told = (x: number) => {
    const at = { U1: "20 20", U2: "20 90", C1: `${x} 20` };
    const parts = Object.entries(at).map(([ref, place]) => part(ref, place, ["VDD", "0 0"], ["GND", "0 2"]));
    return farFromPins(factsOf({ netlist, board: boardOf(OUTLINE, ...parts) }), planOf(), [], ["C1"]);
  };
  expect([told(22), told(25)]).toEqual([[], []]);
  expect(told(28)).toEqual([
    "Farther off than the layout rules ask: U1 VDD: C1 is 7.0 mm from the pin (6 mm at most).",
  ]);
});

it("says that a radio's two lines cross before its switch, which no place mends", () => {
  const nets = {
    TX: "FL1.1 C1.1",
    TX2: "C1.2 U1.1:J1:passive",
    RX: "FL1.2 C2.1",
    RX2: "C2.2 U1.2:J2:passive",
    ANT: "U1.3:J3:passive AE1.1",
    GND: "FL1.3 U1.4:GND:power_in U1.5:GND:passive AE1.2",
  };
  const netlist = netlistOf(nets, {
    FL1: { lib: "RF_Filter:0900PC16J0042001" },
    U1: { lib: "RF_Switch:AS179-92LF" },
    AE1: { footprint: "RF_Antenna:A" },
  });
  const toldWith = (one: string, other: string) => {
    const parts = [
      part("FL1", "20 20", ["TX", "-1 0"], ["RX", "1 0"], ["GND", "0 3"]),
      part("U1", "20 12", ["TX2", one], ["RX2", other], ["ANT", "0 -3"], ["GND", "3 -3"], ["GND", "-3 0"]),
      part("C1", "19 16", ["TX", "0 0.5", 0.5], ["TX2", "0 -0.5", 0.5]),
      part("C2", "21 16", ["RX", "0 0.5", 0.5], ["RX2", "0 -0.5", 0.5]),
    ];
    return farFromPins(factsOf({ netlist, board: boardOf(OUTLINE, ...parts) }), planOf(), [], ["FL1"]);
  };
  expect(toldWith("-1 0", "1 0")).toEqual([]);
  expect(toldWith("1 0", "-1 0")).toEqual([
    "The lines from FL1 to U1 (J1, J2) cross, wherever the two parts stand: one has to go far round. Exchange these two ports in the schematic, with what switches between them.",
  ]);
});

it("stands the diode across a terminal's load at the transistor, before what holds the gate, and tells where it is far", () => {
  const netlist = netlistOf({
    "+12V": "J1.1 D1.1:K U1.1:VIN:power_in",
    LOAD: "J1.2 D1.2:A Q1.3:D",
    GATE: "Q1.1:G R1.1",
    GND: "Q1.2:S R1.2 U1.2:GND",
  });
  const ends = {
    J1: ["+12V", "LOAD"],
    Q1: ["GATE", "GND", "LOAD"],
    R1: ["GATE", "GND"],
    D1: ["+12V", "LOAD"],
    U1: ["+12V", "GND"],
  };
  const boardWith = (places: Record<string, string>) =>
    boardOf(
      OUTLINE,
      ...Object.entries(ends).map(([ref, nets], i) =>
        part(ref, places[ref] ?? `${20 * i} 60`, ...nets.map((net, k): [string, string] => [net, `${2 * k} 0`])),
      ),
    );
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["j1"] })];
  const facts = factsOf({ netlist, board: boardWith({ J1: "10 10" }) });
  const refs = madeBy(blockOps(facts, planOf({ regions }), [], "r")).ops.map(({ ref }) => ref);
  expect(refs.filter((ref) => ref !== "J1")).toEqual(["Q1", "D1", "R1"]);
  const far = (x: number) =>
    farFromPins(factsOf({ netlist, board: boardWith({ Q1: "10 20", D1: `${x} 20` }) }), planOf(), [], ["D1"]);
  expect([far(20), far(30)]).toEqual([[], ["D1, which lies across a switched load, is 17.0 mm from Q1."]]);
  // Against a reversed battery, whose current the transistor draws as a tester does.
  const tester = netlistOf({
    LOAD: "J1.1 D1.2:A Q1.3:D",
    VIN: "D1.1:K U1.1:VIN:power_in C1.1",
    GND: "Q1.2:S J1.2 C1.2",
  });
  const apart = boardOf(
    OUTLINE,
    part("Q1", "10 20", ["LOAD", "0 0"]),
    part("D1", "50 20", ["LOAD", "0 0"], ["VIN", "2 0"]),
  );
  expect(farFromPins(factsOf({ netlist: tester, board: apart }), planOf(), [], ["D1"])).toEqual([]);
});

it("turns a large part that is packed at one end with its heavy lines to their terminal", () => {
  const nets = { LOAD: "J1.1 K1.3", FEED: "J1.2 F1.1", FUSED: "F1.2 K1.4", COIL: "K1.1", "+5V": "K1.2" };
  const room = (text: string, [x1, y1, x2, y2]: number[]) =>
    text.replace(/\)$/, `(fp_rect (start ${x1} ${y1}) (end ${x2} ${y2}) (layer "F.CrtYd")))`);
  const relay = part("K1", "0 70", ["COIL", "-3 0"], ["+5V", "3 0"], ["LOAD", "-3 20"], ["FUSED", "3 20"]);
  const parts = [
    part("J1", "26 8", ["LOAD", "-3 0"], ["FEED", "3 0"]),
    room(relay, [-5, -2, 5, 22]),
    room(part("F1", "30 70", ["FEED", "-5 0"], ["FUSED", "5 0"]), [-6, -5, 6, 5]),
  ];
  const design = factsOf({ netlist: netlistOf(nets), board: boardOf(OUTLINE, ...parts) });
  const classes = [row("load", "high-current", ["LOAD", "FEED", "FUSED"], { current: 5 })];
  const edges = [item<EdgeItem>({ id: "J1", fixed: { at: [26, 8], rotation: 0, side: "front" } })];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [10, 14, 50, 25], blocks: ["j1"] })];
  const { ops, notes } = madeBy(blockOps(design, planOf({ regions, classes, edges }), [], "r"));
  expect(notes).toContain("Here is tight: K1 went in first, packed from one end.");
  expect(ops.find(({ ref }) => ref === "K1")!.rotation).toBe(270);
});

it.each<[string, number, Parameters<typeof netlistOf>[1]]>([
  ["a large one", 9, {}],
  ["a large one that is not fitted", 9, { R9: { dnp: true } }],
  ["a long one beside one that is not fitted", 1, { R1: { dnp: true } }],
])("places the others where %s finds no room on the whole board", (_, half, given) => {
  const wide = part("R9", "80 80", ["N", "0 0"]).replace(
    /\)$/,
    `(fp_rect (start -50 -${half}) (end 50 ${half}) (layer "F.CrtYd")))`,
  );
  const parts = [part("U1", "0 60", ["N", "0 0"]), part("R1", "20 60", ["N", "0 0"]), wide];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const design = factsOf({ netlist: netlistOf({ N: "U1.1 R1.1 R9.1" }, given), board: boardOf(OUTLINE, ...parts) });
  const { ops, notes } = madeBy(blockOps(design, planOf({ regions }), [], "r"));
  expect(ops.map(({ ref }) => ref)).toEqual(["U1", "R1"]);
  expect(notes).toEqual(["R9 found no room on the board and stays where it is."]);
});

it("says when the key part has no room, and refuses what the plan or the design lacks", () => {
  expect(placed(["U2"], [5, 5, 7, 7]).notes[0]).toContain("found no room in Here and lie");
  const off = [item<LayoutRegion>({ id: "r", box: [-30, 5, -10, 35], blocks: [blockOf("U2")] })];
  expect(blockOps(facts, planOf({ regions: off }), rows, "r")).toContain(
    "region r (-30, 5, -10, 35) lies off the board",
  );
  const refused = (id: string) => blockOps(facts, planOf({ regions: off }), rows, id);
  expect(refused("x")).toBe("Not done: no region x in the layout, whose regions are r.");
  expect(refused(blockOf("U2"))).toBe(`Not done: no region ${blockOf("U2")} in the layout; its block is in region r.`);
  expect(refused(blockOf("U1"))).toContain(`{id: "${blockOf("U1")}", adopt: true, reason}`);
  expect(replicateOps(facts, planOf(), rows, blockOf("U2"))).toContain("is not a copy of a sheet drawn more than once");
});

it("places what isn't fitted, and tells of what the board lacks, beside a block that stands well", () => {
  const netlist = netlistOf({ A: "U1.1 R1.1 R2.1 R3.1" }, { R2: { dnp: true } });
  const parts = [part("U1", "0 60", ["A", "0 0"]), part("R1", "20 60", ["A", "0 0"])];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const made = (board: BoardFile) => madeBy(blockOps(factsOf({ netlist, board }), planOf({ regions }), [], "r"));
  const first = boardOf(OUTLINE, ...parts);
  const { board } = tryOut(first, made(first).ops as unknown as SpotOp[], fromBox([5, 5, 55, 35]), { avoid: [] });
  const { ops, notes } = made(
    new BoardFile("amp.kicad_pcb", `${board.text.trimEnd().slice(0, -1)}${part("R2", "40 60", ["A", "0 0"])})`),
  );
  expect(ops.map(({ ref }) => ref)).toEqual(["R2"]);
  expect(notes).toEqual([expect.stringContaining("stands as well"), "R3 is not on the board; sync brings it."]);
});

it("says that sync brings a part that the board lacks only where a library has its footprint", () => {
  const netlist = netlistOf({ A: "U1.1 R1.1 SW1.1" });
  const board = boardOf(OUTLINE, part("U1", "0 60", ["A", "0 0"]));
  const health = [{ ref: "SW1", footprint: "not-found" as const }];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [5, 5, 55, 35], blocks: ["u1"] })];
  const { notes } = madeBy(blockOps(factsOf({ netlist, board, health }), planOf({ regions }), [], "r"));
  expect(notes).toEqual([
    "R1 is not on the board; sync brings it.",
    "SW1 is not on the board, nor can sync bring it: no library here has its footprint (LW-002).",
  ]);
});

it("tells of a header across an antenna's feed from its pins, with a free place on their side", () => {
  const netlist = netlistOf({
    ANT: "U2.1:ANT:output AE1.1",
    SWDIO: "U2.2:PA13:bidirectional J1.1",
    SWCLK: "U2.3:PA14:bidirectional J1.2",
  });
  const board = boardOf(
    OUTLINE,
    part("AE1", "30 8", ["ANT", "0 0"]),
    part("U2", "30 28", ["ANT", "0 -4"], ["SWDIO", "2 -4"], ["SWCLK", "4 -4"], ["", "-4 4"]),
    part("J1", "22 18", ["SWDIO", "0 -1"], ["SWCLK", "0 1"]),
  );
  const classes = [row("rf", "rf", ["ANT"])];
  const toldOn = (on: BoardFile) => farFromPins(factsOf({ netlist, board: on }), planOf({ classes }), [], ["J1"]);
  const told = toldOn(board).join();
  expect(told).toContain("An antenna’s feed, which no other line may cross, lies between U2 and J1 (SWDIO, SWCLK).");
  const [, x, y, angle] = /There is room .* at: \[(.+), (.+)\], rotation: (\d+), reason\}/.exec(told)!;
  expect(toldOn(withPart(board, "J1", { at: [Number(x), Number(y)], rotation: Number(angle) }))).toEqual([]);
});

it("sends a header to no place beside an antenna", () => {
  const netlist = netlistOf({ SWDIO: "U2.1:PA13:bidirectional J1.1", SWCLK: "U2.2:PA14:bidirectional J1.2" });
  const placeBeside = (...antennas: string[]) => {
    const chip = part("U2", "30 20", ["SWDIO", "4 -1"], ["SWCLK", "4 1"], ["", "-4 0"]);
    const board = boardOf(OUTLINE, chip, part("J1", "8 20", ["SWDIO", "0 -1"], ["SWCLK", "0 1"]), ...antennas);
    const [told] = farFromPins(factsOf({ netlist, board }), planOf(), [], ["J1"]);
    return /at: \[(.+?), (.+?)\]/.exec(told!)!.slice(1).map(Number) as Point;
  };
  const antennaAt: Point = [36, 24];
  const antenna = part("AE1", antennaAt.join(" "), ["ANT", "-1 0"], ["", "1 0"]);
  const [free, beside] = [placeBeside(), placeBeside(antenna)].map((at) => distance(at, antennaAt));
  expect(free).toBeLessThan(5);
  expect(beside).toBeGreaterThan(6);
});

it("leaves most room on the side of a chip that most of its parts belong to, also a transistor that it drives", () => {
  const nets = {
    VSUP: "U1.1:VSUP:power_in C1.1 Q1.2:E J1.1",
    BASE: "U1.2:BASE:output Q1.1:B",
    AVDD: "U1.4:AVDD:power_in C2.1 Q1.3:C R1.1",
    VFB: "U1.3:VFB:input R1.2 R2.1 C3.1 R3.1",
    DOUT: "U1.5:DOUT:output J1.2",
    GND: "U1.8:GND:power_in C1.2 C2.2 R2.2 C3.2 R3.2",
  };
  const netlist = netlistOf(nets, { C1: { value: "10u" }, C2: { value: "10u" }, C3: { value: "100n" } });
  const parts = inARow(netlist, (ref) => (ref === "J1" ? 3 : 1.2)).map((text) =>
    text.includes('"Q1"') ? part("Q1", "200 60", ["BASE", "-1 -1", 1], ["VSUP", "-1 1", 1], ["AVDD", "1 0", 1]) : text,
  );
  const [x1, x2] = [10, 34];
  const regions = [item<LayoutRegion>({ id: "r", name: "Here", box: [x1, 10, x2, 20], blocks: ["u1"] })];
  const design = factsOf({ netlist, board: boardOf(OUTLINE, ...parts) });
  const { ops } = madeBy(blockOps(design, planOf({ regions }), modelsOf(netlist).rows, "r"));
  const { board } = tryOut(design.board!, ops as unknown as SpotOp[], fromBox([x1, 10, x2, 20]), { avoid: [] });
  const [chip, driven] = ["U1", "Q1"].map((ref) => board.footprint(ref)!.at[0]);

  expect(chip).toBeGreaterThan((x1 + x2) / 2);
  expect(driven).toBeLessThan(chip! - 3);
});

it("sends a header to no place that is too near to another block's chip by the rule for that", () => {
  const netlist = netlistOf({
    ...{ SWDIO: "U2.1:PA13:bidirectional J1.1", SWCLK: "U2.2:PA14:bidirectional J1.2" },
    ...{ A: "U3.1 R1.1", B: "U3.2 R1.2" },
  });
  const chip = part("U2", "30 20", ["SWDIO", "4 -1"], ["SWCLK", "4 1"], ["", "-4 0"]);
  const other = part("U3", "40 20", ["A", "0 -1"], ["B", "0 1"]);
  const board = boardOf(OUTLINE, chip, part("J1", "8 20", ["SWDIO", "0 -1"], ["SWCLK", "0 1"]), other);
  const [told] = farFromPins(factsOf({ netlist, board }), planOf(), [], ["J1"]);
  const [x, y, angle] = /at: \[(.+?), (.+?)\], rotation: (\d+)/.exec(told!)!.slice(1).map(Number) as [
    number,
    number,
    number,
  ];
  const moved = withPart(board, "J1", { at: [x, y], rotation: angle });
  const [header, next] = ["J1", "U3"].map((ref) => boxTaken(moved, moved.footprint(ref)!)!);
  expect(rectGap(header!, next!)).toBeGreaterThanOrEqual(2);
});

it("has a place before the regulator for what comes after a fuse, too, where the fuse has to move there", () => {
  const nets = {
    VBAT: "J2.1 F1.1",
    "+24VF": "F1.2 D1.2",
    "+24V": "D1.1 U1.1:VIN:power_in",
    "+5V": "U1.2:VOUT:power_out",
    GND: "J2.2 U1.3:GND:power_in",
  };
  const netlist = netlistOf(nets, { D1: { value: "SS34" } });
  const board = boardOf(
    OUTLINE,
    part("J2", "4 8", ["VBAT", "0 0"], ["GND", "0 3"]),
    part("U1", "24 8", ["+24V", "-2 0"], ["+5V", "2 0"], ["GND", "0 3"]),
    part("F1", "50 8", ["VBAT", "-1 0"], ["+24VF", "1 0"]),
    part("D1", "50 12", ["+24V", "-1 0"], ["+24VF", "1 0"]),
  );
  const { rows } = modelsOf(netlist);
  const toldOn = (on: BoardFile) => farFromPins(factsOf({ netlist, board: on }), planOf(), rows, ["F1", "D1"]);
  const told = toldOn(board);
  expect(told).toEqual([expect.stringContaining("F1, in the supply’s way, stands behind U1")]);
  // A terminal that has no place yet will stand where these are.
  expect(toldOn(withPart(board, "J2", { at: [200, 8], rotation: 0 }))).toEqual([]);
  const places = [...told[0]!.matchAll(/place \{ref: "(\w+)", at: \[(.+?), (.+?)\], rotation: (\d+), reason\}/g)];
  expect(places.map(([, ref]) => ref)).toEqual(["F1", "D1"]);
  const mended = places.reduce(
    (on, [, ref, x, y, angle]) => withPart(on, ref!, { at: [Number(x), Number(y)], rotation: Number(angle) }),
    board,
  );
  expect(toldOn(mended)).toEqual([]);
});

it("tells of a header behind its chip, and of a clamp behind the regulator that it guards, with free places that mend it", () => {
  const nets = {
    "+24V": "J2.1 D1.1 U1.1:VIN:power_in",
    "+5V": "U1.2:VOUT:power_out U2.1:VDD:power_in",
    CANH: "J2.3 D2.1 U2.5:CANH:bidirectional",
    GND: "J2.2 D1.2 D2.2 U1.3:GND:power_in U2.2:GND:power_in",
    SWDIO: "U2.3:PA13:bidirectional J1.1",
    SWCLK: "U2.4:PA14:bidirectional J1.2",
  };
  const netlist = netlistOf(nets, { D1: { value: "SMBJ28A" } });
  const board = boardOf(
    OUTLINE,
    part("J2", "4 8", ["+24V", "0 0"], ["GND", "0 3"], ["CANH", "0 6"]),
    part("U1", "20 8", ["+24V", "-2 0"], ["+5V", "2 0"], ["GND", "0 3"]),
    part("D1", "40 8", ["+24V", "-1 0"], ["GND", "1 0"]),
    part("D2", "40 16", ["CANH", "-1 0"], ["GND", "1 0"]),
    part("U2", "30 28", ["+5V", "-4 -4"], ["GND", "-4 4"], ["SWDIO", "4 -1"], ["SWCLK", "4 1"], ["CANH", "4 -4"]),
    part("J1", "12 28", ["SWDIO", "0 -1"], ["SWCLK", "0 1"]),
  );
  const { rows } = modelsOf(netlist);
  const toldOn = (on: BoardFile) => farFromPins(factsOf({ netlist, board: on }), planOf(), rows, ["J1", "D1", "D2"]);
  const told = toldOn(board);
  expect(told).toEqual([
    expect.stringMatching(
      /^J1’s lines to U2 \(SWDIO, SWCLK\) are 4\d mm long together\. .* \d+ mm: pcb_edit with place \{/,
    ),
    expect.stringMatching(
      /^D1, which clamps \+24V, stands behind U1: 35\.0 mm from J2, U1 14\.0 mm\. There is room before it: /,
    ),
  ]);
  const mended = told.reduce((on, each) => {
    const [, ref, x, y, angle] = /place \{ref: "(\w+)", at: \[(.+), (.+)\], rotation: (\d+), reason\}/.exec(each)!;
    return withPart(on, ref!, { at: [Number(x), Number(y)], rotation: Number(angle) });
  }, board);
  expect(toldOn(mended)).toEqual([]);
});

it.each(["waiting", "standing"])(
  "keeps the %s parts of a connector at it that was moved away from their region",
  (how) => {
    const lines = { A: "J1.1 D1.1 R1.1 U1.1:A:bidirectional", B: "J1.2 D1.2 R1.2 U1.2:B:bidirectional" };
    const netlist = netlistOf({ ...lines, GND: "J1.3 D1.3 U1.3:GND:power_in" }, { D1: { value: "SM712" } });
    const [d1, r1] = how === "standing" ? ["9 15", "9 20"] : ["0 60", "10 60"];
    const board = boardOf(
      OUTLINE,
      part("J1", "2 15", ["A", "0 0"], ["B", "0 3"], ["GND", "0 6"]),
      part("U1", "25 20", ["A", "0 -1"], ["B", "0 0"], ["GND", "0 1"]),
      part("D1", d1, ["A", "-1 -1"], ["B", "-1 1"], ["GND", "1 0"]),
      part("R1", r1, ["A", "0 -1"], ["B", "0 1"]),
    );
    const regions = [item<LayoutRegion>({ id: "j1", name: "", box: [48, 10, 58, 30], blocks: ["j1"] })];
    const plan = planOf({ regions, edges: [item<EdgeItem>({ id: "J1", edge: "left" })] });
    const { rows } = modelsOf(netlist);
    const { ops, notes } = madeBy(blockOps(factsOf({ netlist, board }), plan, rows, "j1"));
    const after = tryOut(board, ops as unknown as SpotOp[], fromBox([0, 0, 60, 40]), { avoid: [] }).board;
    for (const ref of ["D1", "R1"]) expect(after.footprint(ref)!.at[0], ref).toBeLessThan(15);
    expect(notes[0]).toMatch(/^J1 stands 4\d mm from region J1, so its parts belong in .* by now: record that/);

    if (how === "standing") return;
    // Another block's region may leave no room nearer by, or not much nearer.
    const notesFor = (own: LayoutRegion["box"], other: LayoutRegion["box"]) => {
      const boxes = { j1: own, u1: other };
      const regions = Object.entries(boxes).map(([id, box]) => item<LayoutRegion>({ id, name: "", box, blocks: [id] }));
      return madeBy(blockOps(factsOf({ netlist, board }), { ...plan, regions }, rows, "j1")).notes.join("\n");
    };
    expect(notesFor([48, 10, 58, 30], [6, 1, 46, 39])).not.toContain("belong in");
    expect(notesFor([14, 10, 24, 30], [4, 1, 9, 39])).not.toContain("belong in");
  },
);
