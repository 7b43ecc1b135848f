import { boardModel } from "@gavrovesk/hub/layout/blocks";
import { servingLoads } from "@gavrovesk/hub/layout/loads";
import { powerChain, powerFeeds } from "@gavrovesk/hub/layout/powerchain";
import {
  anchorCandidates,
  assignDecoupling,
  farads,
  passiveRoles,
  type SchematicPlace,
  topology,
} from "@gavrovesk/hub/layout/roles";
import { hangingGroups, isUnhurried } from "@gavrovesk/hub/layout/roles/hanging";
import { matchedTopology, matchParts } from "@gavrovesk/hub/layout/roles/match";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import { describe, expect, it } from "vitest";
import { CHARGER, GADGET, modelsOf, netlistOf } from "./circuit.js";

const { t, roles, rows, model } = modelsOf(GADGET);

/** What each passive serves, with the parts drawn at some points of a sheet. */
const servedAt = (net: typeof t, drawn: Readonly<Record<string, number[]>>): string[] => {
  const places = Object.entries(drawn).map(([ref, [x, y]]): [string, SchematicPlace[]] => [
    ref,
    [{ sheet: "a#", at: [x!, y!], pins: new Map() }],
  ]);
  return passiveRoles(net, undefined, new Map(places)).map(
    ({ ref, anchor, beside }) => `${ref} ${anchor?.ref ?? beside}`,
  );
};

describe("what parts are for", () => {
  it("gives each passive its role and the pin that it serves", () => {
    expect(
      roles.map(
        ({ ref, role, anchor, why }) => `${ref} ${role} ${anchor ? `${anchor.ref}.${anchor.pin}` : "-"}: ${why}`,
      ),
    ).toEqual([
      "C1 hot-loop U2.1: U2's input cap",
      "C2 bootstrap U2.3: between U2.3 BST and the switch node",
      "C3 bulk -: between +3V3 and ground",
      "C4 decoupling -: between +3V3 and ground",
      "C5 decoupling -: between +3V3 and ground",
      "C6 crystal-load Y1.1: between Y1 pin 1 and ground",
      "C7 filter U3.2: from /SDA to ground",
      "D1 hot-loop U2.2: the catch diode",
      "D2 esd J2.3: protects J2",
      "R1 feedback U2.4: on U2.4 FB",
      "R2 feedback U2.4: on U2.4 FB",
      "R3 pull U3.2: between /SDA and +3V3",
      "R4 series U1.8: between two signals",
      "R5 led D3.1: in series with D3",
    ]);
  });

  describe("a capacitor that is drawn beside what transistors switch", () => {
    const GND = "C1.2 C2.2 C3.2 C4.2 U1.3:GND:power_in U3.3:GND:power_in J1.2";
    const rails = {
      SW: "U1.2:SW:output L1.1",
      "+5V": "L1.2 U2.1:VDD:power_in",
      "+3V3": "U3.2:VOUT:power_out",
      GATE: "Q1.1:G U2.2:OUT:output",
    };
    const on12V = "J1.1 J2.1 U1.1:VIN:power_in U3.1:VIN:power_in C1.1 C2.1 C3.1 C4.1";
    const low = { ...rails, "+12V": `${on12V} D1.1:K`, MOTOR: "J2.2 D1.2:A Q1.2:D", GND: `${GND} Q1.3:S` };
    const bridge = { ...rails, "+12V": `${on12V} Q2.2:D`, MOTOR: "J2.2 Q2.3:S Q1.2:D", GND: `${GND} Q1.3:S` };
    const drawn = { U1: 0, C1: 10, C2: 20, U3: 60, C4: 50, Q1: 100, Q2: 100, D1: 110, C3: 112 };
    it.each([
      { what: "goes with the diode", nets: low, at: drawn, served: "D1" },
      { what: "goes with the bridge", nets: bridge, at: drawn, served: "Q2" },
      { what: "stays with a chip that is nearer", nets: low, at: { ...drawn, U1: 118 }, served: "U1" },
      {
        what: "stays with a chip that has no other",
        nets: low,
        at: { ...drawn, U3: 10, U1: 60, C4: 20, C1: 0, C2: -10 },
        served: "U1",
      },
      { what: "stays where the load takes little", nets: low, at: drawn, current: 0.07, served: "U3" },
    ])("$what", ({ nets, at, current = null, served }) => {
      const netlist = netlistOf(nets, { C1: { value: "10u" }, C2: { value: "1u" }, C4: { value: "1u" } });
      const t = topology(netlist);
      const rows = [{ kind: "high-current" as const, nets: ["MOTOR"], current, rate: null }];
      const places = new Map(
        Object.entries(at).map(([ref, x]) => [ref, [{ sheet: "a#", at: [x, 0] as [number, number], pins: new Map() }]]),
      );
      const roles = servingLoads(t, rows, passiveRoles(t, undefined, places), places);
      const { blocks } = boardModel({ netlist, t, roles, rows, decoupling: assignDecoupling(t, roles, places) });
      const holding = blocks.find(({ refs }) => refs.includes("C3"));
      const { anchor, beside } = roles.find(({ ref }) => ref === "C3")!;
      expect([anchor?.ref ?? beside, holding?.refs.includes("Q1")]).toEqual([served, /[DQ]/.test(served)]);
    });
  });

  it("gives a surge diode to the terminal on its lines, not to the jumper that ends them, unless that is all there is", () => {
    const header = {
      footprint: "Connector_PinHeader_2.54mm:PinHeader_1x02_P2.54mm_Vertical",
      lib: "Jumper:Jumper_2_Open",
    };
    const esd = (terminal: string) => {
      const nets = { A: `U1.1 D1.1 ${terminal}`, B: "JP1.2 U1.2 D1.2", TERM: "JP1.1 R1.1", GND: "D1.3 U1.3" };
      const { roles } = modelsOf(netlistOf(nets, { D1: { value: "SM712" }, JP1: header }));
      return roles.find(({ ref }) => ref === "D1")?.why;
    };
    expect([esd("J4.1"), esd("R1.2")]).toEqual(["protects J4", "protects JP1"]);
  });

  it("gives the surge diode of a further supply to the terminal where that comes in", () => {
    const { roles, model } = modelsOf(
      netlistOf(
        {
          PACK: "J2.1 F1.1",
          "+BATT": "F1.2 U2.1:VIN:power_in U1.2:BAT D3.1",
          "+3V3": "U2.2:VOUT:power_out U3.1:VDD:power_in",
          PANEL: "J1.1 D1.2:A D2.1",
          SOLAR: "D1.1:K U1.1:VIN:power_in",
          GND: "J1.2 J2.2 D2.2 D3.2 U1.3:GND:power_in U2.3:GND:power_in U3.2:VSS:power_in",
        },
        { D2: { value: "SMAJ24A" }, D3: { value: "SMAJ18A" } },
      ),
    );
    expect(roles.flatMap(({ ref, role, why }) => (role === "esd" ? [[ref, why]] : []))).toEqual([
      ["D2", "protects J1"],
    ]);
    expect(model.blocks.find(({ refs }) => refs.includes("D2"))?.refs).toContain("J1");
  });

  it("gives each surge diode of a supply with two terminals to the one that it is drawn beside", () => {
    const nets = {
      VIN_RAW: "J1.1 F1.1",
      "+24V": "F1.2 U1.1:VIN:power_in D1.1 D2.1 J2.1",
      "+3V3": "U1.2:VOUT:power_out U2.1:VDD:power_in",
      GND: "J1.2 J2.2 D1.2 D2.2 U1.3:GND:power_in U2.2:GND:power_in",
    };
    const { t: told } = modelsOf(netlistOf(nets, { D1: { value: "SMAJ24A" }, D2: { value: "SMAJ24A" } }));
    const drawn = { J1: [0, 0], F1: [10, 0], D1: [20, 0], U1: [50, 0], D2: [90, 0], J2: [100, 0] };
    expect([servedAt(told, drawn), servedAt(told, { ...drawn, D1: [92, 5] })]).toEqual([["D2 J2"], ["D1 J2", "D2 J2"]]);
  });

  it("gives a main supply's surge diode to the terminal only where nothing stands in the supply's way", () => {
    const servedBy = (way: Record<string, string>) => {
      const nets = { "+3V3": "U1.2:VOUT:power_out U2.1:VDD:power_in", GND: "J1.2 D1.2 U1.3:GND:power_in U2.2:GND" };
      const { roles } = modelsOf(netlistOf({ ...way, ...nets }, { D1: { value: "SMAJ5.0A" } }));
      return roles.find(({ ref }) => ref === "D1")?.anchor?.ref;
    };
    const fused = { VBUS: "J1.1 F1.1", "+5V": "F1.2 D1.1 U1.1:VIN:power_in" };
    expect([servedBy({ VBUS: "J1.1 D1.1 U1.1:VIN:power_in" }), servedBy(fused)]).toEqual(["J1", undefined]);
  });

  it("gives what lies between a transistor's gate and its source to that gate", () => {
    const nets = {
      IN: "J1.1 Q1.2:D",
      "+24V": "Q1.3:S D1.1:K C1.1 U1.1:VIN:power_in",
      GATE: "Q1.1:G D1.2:A C1.2 R1.1",
      DRIVE: "U1.3:PA0:output Q2.1:G1 D2.1:K C2.1 Q2.4:G2",
      LOAD: "J2.1 Q2.3:D1",
      // A level shifter.
      "+3V3": "U1.4:VDD:power_in Q3.1:G D3.1:K",
      SDA: "U1.5:PB7:bidirectional Q3.2:S D3.2:A",
      GND: "J1.2 J2.2 R1.2 U1.2:GND:power_in Q2.2:S1 D2.2:A C2.2",
    };
    const { roles } = modelsOf(netlistOf(nets, { D1: { value: "12V" }, D2: { value: "BZX84C12" } }));
    expect(roles.map(({ ref, role, anchor }) => `${ref} ${role} ${anchor?.ref}.${anchor?.pin}`)).toEqual([
      "C1 filter Q1.1",
      "C2 filter Q2.1",
      "D1 pull Q1.1",
      "D2 pull Q2.1",
      "R1 pull Q1.1",
    ]);
  });

  it("wants both halves of a divider at the input that reads it, and a pull-up anywhere on its line", () => {
    const nets = {
      VIN: "J1.1 U1.1:VIN:power_in R1.1 R3.1",
      UVLO: "U1.2:EN:input R1.2 R2.1",
      RESET: "U1.3:RESET:input R3.2",
      GND: "J1.2 U1.4:GND:power_in R2.2",
    };
    const { t, roles } = modelsOf(netlistOf(nets));
    expect(roles.map((each) => `${each.ref} ${isUnhurried(t, each)}`)).toEqual(["R1 false", "R2 false", "R3 true"]);
  });

  it("gives the resistor that limits a terminal's line to the terminal, one that ends a wave or divides to the chip", () => {
    const nets = { IN: "J1.1 R1.1", LINE: "R1.2 R2.1 U1.1:PA0:bidirectional", GND: "J1.2 R2.2 U1.2:GND:power_in" };
    const served = (value: string, fitted: boolean) => {
      const net = netlistOf(fitted ? nets : { ...nets, LINE: nets.LINE.replace("R2.1 ", "") }, { R1: { value } });
      return passiveRoles(topology(net)).find(({ ref }) => ref === "R1")?.anchor?.ref;
    };
    expect([served("4k7", false), served("33", false), served("100k", true)]).toEqual(["J1", "U1", "U1"]);
  });

  it("stands the coil in a radio's own supply at the pin that it feeds", () => {
    const nets = {
      "+3V3": "U1.1:VOUT:power_out U2.3:VDDA:power_in U2.4:VDD_CPU:power_in L1.1",
      VDD3P3: "L1.2 U2.1:VDD3P3:power_in",
      GND: "U1.2:GND:power_in U2.2:GND:power_in",
    };
    const [coil] = passiveRoles(topology(netlistOf(nets)));
    expect(coil).toMatchObject({ ref: "L1", role: "series", anchor: { ref: "U2", pin: "1" } });
  });

  it("takes no shunt between a charger's coil and its battery for a pull-up", () => {
    const nets = {
      COIL: "L1.2 R1.1 U1.1:SENSE:input",
      SW: "L1.1 U1.2:SW:output",
      "+BATT": "R1.2 U1.3:BAT J1.1 U2.1:VIN:power_in",
      GND: "J1.2 U1.4:GND:power_in U2.2:GND:power_in",
    };
    const told = (value: string) => modelsOf(netlistOf(nets, { R1: { value } })).roles.find(({ ref }) => ref === "R1");
    expect([told("0.15"), told("10k")]).toMatchObject([
      { role: "series", why: "carries the current that U1 measures" },
      { role: "pull" },
    ]);
  });

  it("stands the shunt of an LED driver at the chip, not at the LEDs", () => {
    const nets = {
      "+12V": "R1.1 U1.5:VIN:power_in",
      SET: "R1.2 U1.4:SET:input D1.2",
      LED: "D1.1 L1.1",
      SW: "L1.2 U1.1:SW",
    };
    const { roles } = modelsOf(netlistOf(nets, { R1: { value: "0R3" }, D1: { lib: "Device:LED" } }));
    expect(roles[0]).toMatchObject({ ref: "R1", role: "series", anchor: { ref: "U1", pin: "4" } });
  });

  it.each([
    [
      "the symbol's words",
      { value: "SD24", fields: { Description: "24V, 450W Discrete Bidirectional TVS Diode" } },
      true,
    ],
    ["its part number alone", { value: "SMCJ33A" }, true],
    [
      "a transceiver's own protection",
      { value: "X", fields: { Description: "RS-485 with 18-kV ESD Protection" } },
      false,
    ],
  ])("knows what protects a terminal: %s", (_, told, protects) => {
    const nets = { IN: "J1.1 D1.1 U1.1", GND: "J1.2 D1.2 U1.2" };
    const { roles } = modelsOf(netlistOf(nets, { D1: told }));
    expect(roles.some(({ role }) => role === "esd")).toBe(protects);
  });

  it("gives a pull-up to the chip whose pin it holds, and a filter's resistor to where the signal comes from", () => {
    const { roles } = modelsOf(
      netlistOf({
        "+3V3": "U1.9:VDD:power_in R1.2",
        EN: "J1.1 R1.1 U1.1:EN:input",
        IN2: "J2.1 R2.1",
        ADC2: "R2.2 C2.1 U1.2:IO2:bidirectional",
        IN3: "J3.1 R3.2",
        ADC3: "R3.1 C3.1 U1.3:IO3:input",
        OUT: "J4.1 R4.2",
        LED: "R4.1 U1.4:IO4:bidirectional",
        GND: "C2.2 C3.2 U1.8:GND:power_in",
      }),
    );
    const resistors = roles.filter(({ ref }) => ref.startsWith("R"));
    expect(resistors.map(({ ref, anchor }) => `${ref} ${anchor?.ref}`)).toEqual(["R1 U1", "R2 J2", "R3 J3", "R4 U1"]);
  });

  it.each([
    ["1M", "U1"],
    ["10M", "J1"],
  ])("gives a terminal's resistor to where its voltage is read, if one of %s to ground divides that", (lower, at) => {
    const nets = { BAT: "J1.1 R1.1", ADC: "R1.2 R2.1 C1.1 U1.1:PA1:bidirectional", GND: "J1.2 R2.2 C1.2 U1.2" };
    const { roles } = modelsOf(netlistOf(nets, { R1: { value: "1M" }, R2: { value: lower } }));
    expect(roles.find(({ ref }) => ref === "R1")?.anchor?.ref).toBe(at);
  });

  it("gives what joins two lines of a chip to that which takes them in, but none that drives both", () => {
    const { roles } = modelsOf(
      netlistOf({
        P: "R1.2 C1.1 U1.1:AIN0:input",
        N: "R2.2 C1.2 U1.2:AIN1:input",
        TX: "U2.1:Y:output R3.1 U3.1:A:input",
        TXN: "U2.2:Z:output R3.2 U3.2:B:input",
        OUT: "U4.1:AOUT1:power_out C2.1 J1.1",
        BACK: "U4.2:AOUT2:power_out C2.2 J1.2",
      }),
    );
    const joining = roles.filter(({ ref }) => ["C1", "C2", "R3"].includes(ref));
    expect(joining.map(({ ref, anchor }) => `${ref} ${anchor?.ref}`)).toEqual(["C1 U1", "C2 undefined", "R3 U3"]);
  });

  it.each(["BTST", "BOOST", "VBST", "BOOT1", "BST_A"])("knows a bootstrap capacitor at a pin called %s", (name) => {
    const { roles } = modelsOf(netlistOf({ SW: "U1.2:SW:output L1.1 C1.1", BT: `U1.3:${name}:passive C1.2` }));
    expect(roles).toMatchObject([{ ref: "C1", role: "bootstrap", anchor: { pin: "3" } }]);
  });

  it("gives each of a boost charger's capacitors to its pin, not to the clamp on the rail", () => {
    const { roles, t } = modelsOf(CHARGER);
    const told = roles.map(({ ref, role, anchor }) => `${ref} ${role} ${anchor ? `${anchor.ref}.${anchor.pin}` : "-"}`);
    expect(told.filter((text) => text.startsWith("C"))).toEqual([
      "C1 decoupling -",
      "C2 hot-loop U1.2",
      "C3 bootstrap U1.7",
      "C4 hot-loop U1.6",
      "C5 decoupling -",
    ]);
    expect(t.supplyPins.map(({ fn }) => fn)).toEqual(["BAT", "PMID", "VBUS", "SYS"]);
  });

  it("knows an older converter by its coil and its catch diode", () => {
    const { roles } = modelsOf(
      netlistOf({ "+12V": "U1.1:VCC:power_in C1.1", SW: "U1.2:OUT:output L1.1 D1.1", GND: "C1.2 D1.2 U1.3" }),
    );
    expect(roles.map(({ ref, role, anchor }) => [ref, role, anchor?.pin])).toEqual([
      ["C1", "hot-loop", "1"],
      ["D1", "hot-loop", "2"],
    ]);
  });

  it("finds the divider at a feedback pin with a second use", () => {
    const { roles } = modelsOf(netlistOf({ "+3V3": "R1.1", FB: "U1.1:FB/VSET:input R1.2 R2.1", GND: "U1.2 R2.2" }));
    expect(roles.map(({ role }) => role)).toEqual(["feedback", "feedback"]);
  });

  it("gives a converter that reads its output there none of the resistors on that, but those that its pins measure by", () => {
    const nets = {
      OUT: "U1.1:VOSNS:input C1.1 R1.1 R2.2 R3.1 J1.1",
      ...{ SW: "U1.2:SW2:output L1.1 Q1.2:S", COIL: "U1.3:SW1:output L1.2", DRAIN: "Q1.3:D R2.1" },
      ...{ FB: "U1.4:FB:input R1.2 R4.1", GATE: "Q2.1:G R3.2", H: "U1.5:HDRV2:output Q1.1:G" },
      GND: "C1.2 R4.2 U1.6:GND:power_in J1.2",
    };
    const netlist = netlistOf(nets, { R1: { value: "100k" }, R2: { value: "10m" }, R4: { value: "8k2" } });
    const roles = passiveRoles(topology(netlist, new Set(["GND"]), new Set(["OUT", "DRAIN", "SW", "COIL"])));
    const anchors = roles.flatMap(({ ref, anchor }) =>
      ref.startsWith("R") ? `${ref} ${anchor?.ref}.${anchor?.fn}` : [],
    );
    expect(anchors).toEqual(["R1 U1.FB", "R2 Q1.D", "R3 Q2.G", "R4 U1.FB"]);
  });

  it("finds no divider at a converter's FB that is tied to ground", () => {
    const ground = "U1.2:FB:input U1.3:GND:power_in R1.2 U2.3:GND:power_in";
    const { roles } = modelsOf(netlistOf({ "+3V3": "U1.1:VOUT:power_out", CS: "U2.2:IO1:input R1.1", GND: ground }));
    expect(roles).toMatchObject([{ ref: "R1", anchor: { ref: "U2" } }]);
  });

  it("stands the parts of an RF line's match in a row from the chip on, and calls all its nets RF", () => {
    const { rows, roles } = modelsOf(
      netlistOf(
        {
          CHIP: "U1.2:P2:bidirectional L2.1 C15.1",
          ANT: "L2.2 C16.1 AE1.1 L3.1",
          BIAS: "L3.2 C17.1 R1.1",
          "+3V3": "R1.2 U1.4:VDD:power_in",
          GND: "U9.1 C15.2 C16.2 C17.2 U1.3 AE1.2",
        },
        { AE1: { footprint: "RF_Antenna:Chip" }, R1: { value: "10R" } },
      ),
    );
    expect(rows.find(({ kind }) => kind === "rf")?.nets).toEqual(["ANT", "CHIP"]);
    const anchored = roles.flatMap(({ ref, role, anchor }) =>
      anchor ? `${ref} ${role} ${anchor.ref}.${anchor.pin}` : [],
    );
    expect(anchored).toEqual(["C15 filter U1.2", "C16 filter L2.2", "L2 series U1.2"]);
  });

  it("gives a pull to the chip or the gate that it holds, a bus's to the smallest chip, and a resistor between two rails to what the smaller one feeds", () => {
    const { roles } = modelsOf(
      netlistOf({
        "+3V3": "J1.1 J2.1 U1.1:VDD:power_in U2.1:DVDD:power_in R1.1 R2.1 R3.1 R5.1",
        AVDD: "R1.2 U2.2:AVDD:power_in",
        SELECT: "U1.3:PB12:bidirectional U2.3:~{CS}:input R2.2",
        SCL: "U1.4:PB6:bidirectional U2.4:SCL:input R3.2",
        GATE: "U1.5:PB7:bidirectional Q1.1:G:input R4.1",
        BEAM: "U1.6:PB8:bidirectional U3.1:C:passive R5.2",
        GND: "U1.7:GND:power_in Q1.2:S:passive U3.2:E:passive R4.2",
      }),
    );
    expect(roles.map(({ ref, role, anchor }) => `${ref} ${role} ${anchor?.ref}.${anchor?.pin}`)).toEqual([
      "R1 series U2.2",
      "R2 pull U2.3",
      "R3 pull U2.4",
      "R4 pull Q1.1",
      "R5 pull U1.6",
    ]);
  });

  it("stands what measures a current at the shunt, and no pull-up", () => {
    const nets = {
      VBAT: "J1.1 R4.1 R5.1",
      VM: "R4.2 U3.1:VM:power_in R6.1 R7.1",
      MON1: "R5.2 U2.4:AIN0 C8.1",
      MON2: "R6.2 U2.5:AIN1 C9.1",
      RESET: "R7.2 U2.6:RESET:input",
      GND: "J1.2 C8.2 C9.2 U2.1 U3.2",
    };
    const values = { R4: "0.47", R5: "10k", R6: "10k", R7: "4k7" };
    const given = Object.fromEntries(Object.entries(values).map(([ref, value]) => [ref, { value }]));
    const { roles } = modelsOf(netlistOf(nets, given));
    const served = roles.flatMap(({ ref, anchor }) =>
      /^R[567]/.test(ref) ? `${ref} ${anchor?.ref}.${anchor?.pin}` : [],
    );
    expect(served).toEqual(["R5 R4.1", "R6 R4.2", "R7 U2.6"]);
  });

  it("stands an RF line's match in a row from the balun on, also what isn't fitted yet", () => {
    const netlist = netlistOf(
      { CHIP: "U1.2:P2 T1.3", LINE: "T1.1 C1.1 R1.1", ANT: "R1.2 C2.1 AE1.1", GND: "C1.2 C2.2 T1.2 U1.3 AE1.2" },
      {
        ...{ T1: { footprint: "RF_Converter:Balun_X" }, AE1: { footprint: "RF_Antenna:Chip" }, R1: { value: "0R" } },
        ...{ C1: { value: "DNP", dnp: true }, C2: { value: "DNP", dnp: true } },
      },
    );
    const t = matchedTopology(netlist, new Set(), new Set());
    expect([...matchParts(t)].map(([ref, pin]) => `${ref} ${pin.ref}.${pin.pin}`)).toEqual([
      "T1 U1.2",
      "C1 T1.1",
      "R1 T1.1",
      "C2 R1.2",
    ]);
    expect(modelsOf(netlist).rows.find(({ kind }) => kind === "rf")?.nets).toEqual(["ANT", "LINE"]);
  });

  it("calls all nets of an RF line RF that lead through its switch to the radio", () => {
    const netlist = netlistOf(
      {
        ...{
          ANT: "AE1.1 C1.1",
          COM: "C1.2 U4.5:J1:passive",
          TX: "U4.3:J2:passive L4.2 C16.1",
          RX: "U4.1:J3:passive C17.1",
        },
        ...{ TX_M: "L4.1 C15.2", RFO: "C15.1 U2.22:RFO_LP L3.2", VR_PA: "L3.1 U2.24:VR_PA:power_in" },
        ...{
          RX_B: "C17.2 T1.1",
          RFI_P: "T1.3 U2.20:RFI_P",
          RFI_N: "T1.4 U2.21:RFI_N",
          TX_ON: "U4.4:V1:input U2.30:PB0",
        },
        GND: "C16.2 T1.2 U4.2:GND:power_in U2.49:VSS:power_in",
      },
      {
        ...{ U4: { lib: "RF_Switch:AS179-92LF" }, T1: { footprint: "RF_Converter:Balun_X" } },
        AE1: { footprint: "RF_Antenna:Texas_SWRA416_868MHz_915MHz" },
      },
    );
    const { rows } = modelsOf(netlist);
    const lines = ["ANT", "COM", "RFO", "RX", "RX_B", "TX", "TX_M"];
    expect(rows.find(({ kind }) => kind === "rf")).toMatchObject({ nets: lines, rate: "868 MHz, 915 MHz" });
  });

  it("finds the power chain and the anchors", () => {
    expect(powerChain(t)).toEqual(["J1", "F1", "U2", "L1", "U1", "U3"]);
    expect(powerFeeds(t).map(String)).toEqual(["J1,F1", "F1,U2"]);
    const linear = netlistOf({
      "+9V": "J1.1 D1.2:A",
      "Net-(D1-K)": "D1.1:K U1.1:VI:power_in",
      "+5V": "U1.3:VO U2.1:VCC",
    });
    expect(powerChain(modelsOf(linear).t)).toEqual(["J1", "D1", "U1", "U2"]);
    const mains = netlistOf(
      {
        "/L": "J1.1 F1.1",
        "/LF": "F1.2 PS1.1:AC/L:power_in",
        "/N": "J1.2 PS1.2:AC/N:power_in",
        "+5V": "PS1.4:+Vout:power_out U1.1:VCC:power_in",
      },
      { PS1: { lib: "Converter_ACDC:X" } },
    );
    expect(powerChain(modelsOf(mains).t)).toEqual(["J1", "F1", "PS1", "U1"]);
    const lamp = netlistOf(
      {
        "+24V": "J1.1 U1.5:VIN:power_in R1.1",
        SENSED: "R1.2 U1.4:SET:input J2.1",
        SW: "U1.1:SW:open_collector L1.1",
        OUT: "L1.2 J2.2",
      },
      { R1: { value: "0.15" } },
    );
    expect(powerChain(modelsOf(lamp).t)).toEqual(["J1", "U1"]);
    const motor = netlistOf({ VM: "J1.1 U1.1:VM:power_in", A: "U1.2:IN1:input U2.1:P1", B: "U1.3:OUT1:output J2.1" });
    expect([powerChain(modelsOf(motor).t), [...modelsOf(motor).t.rails]]).toEqual([[], ["VM"]]);
    expect(anchorCandidates(t, roles).map(({ ref }) => ref)).toEqual(["F1", "L1", "U1", "U2", "U3", "Y1"]);
  });

  it("leads the power chain past clamps and sensing resistors, and from no connector that takes a supply made here", () => {
    const nets = {
      "/BAT": "J2.1 F1.1",
      "/FUSED": "F1.2 Q1.2:D",
      "+24V": "Q1.3:S U1.1:VIN:power_in U3.1:Vbb:power_in D2.1:K R2.1",
      "/GATE": "Q1.1:G D2.2:A R1.1",
      "/SW": "U1.2:SW:power_out L1.1",
      "+3V3": "L1.2 J1.1 U1.3:VOUT:input U2.1:VDD:power_in D1.2:K",
      "/SENSE": "D1.3:COM R3.1 U2.2:PA0",
      "/IS": "R3.2 U3.2:IS:output",
      "/LOAD": "U3.3:OUT:power_out J3.1",
      "/LED+": "R2.2 J4.1",
      GND: "J1.2 J2.2 J3.2 D1.1:A R1.2 U1.4:GND U2.3:VSS U3.4:GND",
    };
    const values = { R2: { value: "0R1" }, R3: { value: "10k" } };
    expect(powerChain(modelsOf(netlistOf(nets, values)).t)).toEqual(["J2", "F1", "Q1", "U1", "L1", "U2"]);
    const switched = { "/BAT": "J2.1 SW1.1", "/FUSED": "SW1.2 Q1.2:D" };
    expect(powerChain(modelsOf(netlistOf({ ...nets, ...switched }, values)).t)[1]).toBe("SW1");
    // An output that the board turns on, with more parts on its way than the entry has.
    const output = {
      "+24V": `${nets["+24V"]} Q2.2:S R4.1`,
      "/ON": "Q2.1:G R4.2 R5.1",
      "/OUT": "Q2.3:D F2.1",
      "/FUSE2": "F2.2 FB1.1",
      "/PROBE": "FB1.2 J5.1",
      "/DRIVE": "R5.2 U2.9",
    };
    expect(powerChain(modelsOf(netlistOf({ ...nets, ...output }, values)).t)[0]).toBe("J2");
    // The diode across a lock that a transistor switches is no way in; that of a boost converter is.
    const lock = {
      "/BAT": "J1.1 F1.1",
      "+24V": "F1.2 U1.1:VIN:power_in",
      "/SW": "U1.2:SW:power_out L1.1",
      "+12V": "L1.2 J2.1 D1.1:K U2.1:VIN:power_in",
      "+3V3": "U2.2:VOUT:power_out U3.1:VDD:power_in U4.1:VDD:power_in U5.1:VDD:power_in",
      "/RETURN": "Q2.2:S R1.1",
      GND: "J1.2 Q1.2:S R1.2 U1.3:GND U2.3:GND U3.2:GND",
    };
    for (const driver of ["Q1.3:D", "Q2.3:D", "U9.1:O1:open_collector"]) {
      const driven = netlistOf({ ...lock, "/LOCK": `J2.2 D1.2:A ${driver}` }, { R1: { value: "50m" } });
      expect(powerChain(modelsOf(driven).t), driver).toEqual(["J1", "F1", "U1", "L1", "U2"]);
    }
    const boost = { "+12V": "J1.1 L1.1", "/SW": "L1.2 D1.2:A Q1.3:D", "+24V": "D1.1:K U2.1:VIN:power_in" };
    const boosted = { ...boost, "+3V3": lock["+3V3"], GND: "J1.2 Q1.2:S U2.3:GND U3.2:GND" };
    expect(powerChain(modelsOf(netlistOf(boosted)).t).slice(0, 4)).toEqual(["J1", "L1", "D1", "U2"]);
    // A half bridge in one part draws its output down, not its supply.
    const bridge = {
      "+24V": "J1.1 Q1.1:D1 U1.1:VIN:power_in",
      "/OUT": "Q1.2:S1/D2 J2.1",
      "+3V3": "U1.2:VOUT:power_out U2.1:VDD:power_in",
      GND: "J1.2 J2.2 Q1.3:S2 U1.3:GND U2.2:GND",
    };
    expect(powerChain(modelsOf(netlistOf(bridge)).t)).toEqual(["J1", "U1", "U2"]);
    // Pumps hang on the terminal's supply by a shunt each; its own fuse is another part.
    const pumps = {
      "/VIN": "J1.1 F1.1 R1.1 R2.1",
      "/PUMP1": "R1.2 J2.1",
      "/PUMP2": "R2.2 J3.1",
      "/FUSED": "F1.2 U1.1:VIN:power_in",
      "+3V3": "U1.2:VOUT:power_out U2.1:VDD:power_in",
      GND: "J1.2 J2.2 J3.2 U1.3:GND U2.2:GND",
    };
    const shunts = { R1: { value: "10m" }, R2: { value: "10m" } };
    expect(powerChain(modelsOf(netlistOf(pumps, shunts)).t)).toEqual(["J1", "F1", "U1", "U2"]);
    // A charger's input is called VDD, and its cell feeds the board; or the terminal does, past a diode.
    const cell = {
      VBUS: "J1.1 U1.1:V_{DD}:power_in",
      "+BATT": "U1.2:V_{BAT}:power_out J2.1 U2.1:VIN:power_in",
      "+3V3": "U2.2:VOUT:power_out U3.1:VDD:power_in",
      GND: "J1.2 J2.2 U1.3:V_{SS}:power_in U2.3:GND:power_in U3.2:GND:power_in",
    };
    expect(powerChain(modelsOf(netlistOf(cell)).t)).toEqual(["J1", "U1", "U2"]);
    const past = { ...cell, VBUS: `${cell.VBUS} D1.2:A`, "+BATT": "U1.2:V_{BAT}:power_out J2.1" };
    const fed = { ...past, VSYS: "D1.1:K U2.1:VIN:power_in" };
    expect(powerChain(modelsOf(netlistOf(fed)).t)).toEqual(["J1", "D1", "U2", "U3"]);
    const fromModule = {
      "+12V": "PS1.1:VOUT:power_out J1.1 U1.1:VIN:power_in",
      "+3V3": "U1.2:VOUT:power_out U2.1:VDD:power_in",
    };
    expect(powerChain(modelsOf(netlistOf(fromModule)).t)).toEqual([]);
  });

  it("counts what a chip makes for itself among its supplies, whatever its symbol says of the pin, and nothing else", () => {
    const nets = {
      DEC: "U1.1:DEC4:passive C1.1 L1.1",
      DCC: "U1.2:DCC:passive L1.2",
      PA: "U1.3:VR_PA:power_out C2.1 C3.1 L2.1",
      RFO: "U1.4:RFO:output L2.2 J1.1",
      CORE: "U1.5:VCAP_1:power_out C4.1",
      RESET: "U1.6:NRST:input C5.1",
      START: "U1.7:SS:passive C6.1",
      ANTENNA: "U1.8:PA_BOOST:power_out C7.1 L3.1 L4.1",
      GND: "U1.9:VSS:power_in C1.2 C2.2 C3.2 C4.2 C5.2 C6.2 C7.2",
    };
    const { t, roles } = modelsOf(netlistOf(nets, { C3: { value: "47p" }, C4: { value: "2u2" } }));
    const told = assignDecoupling(t, roles, new Map()).map(({ pin, caps }) => `${pin.fn} ${caps.join()}`);
    expect(told).toEqual(["VCAP_1 C4", "DEC4 C1", "VR_PA C2,C3"]);
  });

  it("gives a reset line's capacitor to the chip, whatever else is on the line", () => {
    const nets = {
      EN: "U1.7:CHIP_EN:bidirectional C1.1 R1.1 SW1.1 J1.3",
      VDD: "U1.1:VDD:power_in R1.2",
      GND: "C1.2 SW1.2",
    };
    const { roles } = modelsOf(netlistOf(nets, { C1: { value: "1u" } }));
    expect(roles.find(({ ref }) => ref === "C1")?.anchor).toMatchObject({ ref: "U1", pin: "7" });
  });

  it.each([
    ["a gate driver", "VB:passive", "VS:passive"],
    ["a bridge's driver", "AHB:input", "AHS:passive"],
    ["an isolated driver", "VDDA:power_in", "VSSA:power_in"],
    ["a class-D amplifier", "BST_A+:passive", "OUT_A+:output"],
  ])("gives the capacitor of the supply that rides on its output to %s", (_, high, low) => {
    const nets = { HIGH: `U1.1:${high} C1.1 D1.1`, NODE: `U1.2:${low} C1.2 Q1.2 Q2.3`, GND: "U1.3:VSS:power_in Q2.2" };
    const { roles } = modelsOf(netlistOf(nets, { C1: { value: "100n" } }));
    expect(roles.find(({ ref }) => ref === "C1")).toMatchObject({ role: "bootstrap", anchor: { ref: "U1", pin: "1" } });
  });

  it("knows the ground of a loop's transmitter, though no net is called one", () => {
    const netlist = netlistOf({
      VREG: "U1.8:VREG:output U2.5:V+:power_in C1.1",
      IRET: "U1.3:IRET:input U2.2:V-:power_in C1.2 J1.3 R1.1",
      SENSED: "U2.1:+:input J1.2 R1.2",
    });
    const { rows, roles } = modelsOf(netlist);
    expect(rows.find(({ kind }) => kind === "ground")?.nets).toEqual(["IRET"]);
    expect(roles.find(({ ref }) => ref === "C1")?.role).toBe("decoupling");
    // With a ground, it is an amplifier's negative supply.
    netlist.nets.push(...netlistOf({ GND: "J1.4 R2.1" }).nets);
    expect(modelsOf(netlist).rows.find(({ nets }) => nets.includes("IRET"))?.kind).toBe("power");
  });

  it("gives a bead to the chip's quiet supply, though more parts are on that, and leads the chain to a regulator's loads", () => {
    const netlist = netlistOf(
      {
        "+5V": "J1.1 U1.1:VIN:power_in",
        "+3V3": "U1.5:VOUT:power_out FB1.1 D1.2:A U2.1:VDDIO:power_in U3.1:VCC:power_in",
        "+3V3A": "FB1.2 U2.2:VDDA:power_in C1.1 C2.1 C3.1 C4.1 R1.1",
        "+2V5": "D1.1:K U2.3:VPP:power_in",
        GND: "J1.2 U1.2:GND:power_in C1.2 C2.2 C3.2 C4.2",
      },
      { FB1: { value: "600R" } },
    );
    const { t, roles } = modelsOf(netlist);
    expect(roles.find(({ ref }) => ref === "FB1")).toMatchObject({ anchor: { ref: "U2", pin: "2" } });
    expect(powerChain(t)).toEqual(["J1", "U1", "U2", "U3"]);
  });

  it("gives a chip the few ohms through which it is supplied, and a converter the coil that leads to an LED's terminal", () => {
    const netlist = netlistOf(
      {
        CELL: "J1.1 R1.1",
        VCC: "R1.2 U1.5:VCC:power_in C1.1",
        "+24V": "J2.1 U2.5:VIN:power_in D1.1:K C2.1",
        SW: "U2.1:SW:open_collector L1.2 D1.2:A",
        STRING: "L1.1 J3.1",
        GND: "J1.2 J2.2 U1.6:GND:power_in U2.2:GND:power_in C1.2 C2.2",
      },
      { R1: { value: "100" } },
    );
    const { roles, model } = modelsOf(netlist);
    expect(roles.find(({ ref }) => ref === "R1")).toMatchObject({ role: "series", anchor: { ref: "U1", pin: "5" } });
    expect(model.blocks.find(({ id }) => id === "u2")?.refs).toContain("L1");
  });

  it("leaves an amplifier's feedback at its input, though its output leads to a connector", () => {
    const nets = { IN: "U1.2:-:input D1.1 R1.1", OUT: "U1.6::output R1.2 J1.1", GND: "D1.2 J1.2 U1.3:+:input" };
    const { roles } = modelsOf(netlistOf(nets, { R1: { value: "1M" } }));
    expect(roles).toMatchObject([{ ref: "R1", role: "series", anchor: { ref: "U1", pin: "2" } }]);
  });

  it("takes a divider's resistor for no lamp's, though one hangs on the same supply", () => {
    const netlist = netlistOf(
      { "-5V": "L1.1 R1.1 D1.1:K C1.1 J1.1", FB: "U1.3:FB:input R1.2", LAMP: "D1.2:A R2.1", GND: "R2.2 C1.2 U1.2:GND" },
      { D1: { lib: "Device:LED" }, R1: { value: "500k" } },
    );
    expect(modelsOf(netlist).roles.map(({ ref, role }) => `${ref} ${role}`)).toEqual(
      expect.arrayContaining(["R1 feedback", "R2 led"]),
    );
  });

  it("gives a shunt to ground to the motor's driver that measures its current there", () => {
    const nets = { A: "U1.1:BRA:input R1.1", VM: "U1.2:VM:power_in", GND: "U1.3:GND:power_in R1.2" };
    const { roles } = modelsOf(netlistOf(nets, { R1: { value: "110m" } }));
    expect(roles[0]).toMatchObject({ role: "series", why: "carries the current that U1 measures" });
  });

  it("gives an input capacitor to the converter that it is drawn beside, whatever the input is called", () => {
    const { t } = modelsOf(
      netlistOf({
        "+5V": "U1.1:V_{IN}_1:power_in U2.1:VI:input U3.1:VCC_IN U4.1:VDD:power_in C1.1 C2.1 C3.1 C4.1 C5.1 L5.2",
        SW1: "U1.2:SW L1.1",
        SW2: "U2.2:LX L2.1",
        SW3: "U3.2:SW L3.1",
        SW5: "U5.2:SW L5.1",
        GND: "C1.2 C2.2 C3.2 C4.2 C5.2",
      }),
    );
    const place = (x: number): SchematicPlace[] => [{ sheet: "a#", at: [x, 0], pins: new Map() }];
    const drawn = ["U1", "U2", "U3", "U4"].flatMap((ref, i): [string, SchematicPlace[]][] => {
      return [
        [ref, place(50 * i)],
        [`C${i + 1}`, place(50 * i + 9)],
      ];
    });
    // Beside the coil that makes the rail, though no converter's input is nearer than U3's.
    drawn.push(["L5", place(130)], ["C5", place(124)]);
    const served = () => passiveRoles(t, undefined, new Map(drawn)).map(({ role, anchor }) => `${role} ${anchor?.ref}`);
    expect(served()).toEqual([
      "hot-loop U1",
      "hot-loop U2",
      "hot-loop U3",
      "decoupling undefined",
      "decoupling undefined",
    ]);
    t.parts.get("C4")!.value = "4u7";
    expect(served()[3]).toBe("bulk U4");
  });

  it("leaves the only capacitor between a load switch and a converter to the converter, and none to another chip", () => {
    const midway = (load: string, line: string) => {
      const pins = { "+5V": `U1.1:VOUT:power_out C1.1 U2.1:${load}:power_in L1.1`, [line]: `U2.2:${line} L1.2` };
      const { t } = modelsOf(netlistOf({ ...pins, GND: "C1.2 U2.3:GND" }, { C1: { value: "10u" } }));
      return servedAt(t, { U1: [0, 0], C1: [20, 0], U2: [45, 0] })[0];
    };
    expect([midway("IN", "SW"), midway("VDD", "SENSE")]).toEqual(["C1 U2", "C1 U1"]);
  });

  it("stands the largest capacitor of a chip's own converter at its coil, the others at the pins it feeds", () => {
    const { roles } = modelsOf(
      netlistOf(
        {
          "/LX": "U1.47:VLXSMPS:power_in L1.1",
          "/V1V5": "L1.2 U1.45:VFBSMPS:input U1.29:VDDRF:power_in C1.1 C2.1",
          GND: "C1.2 C2.2 U1.48:VSS:power_in",
        },
        { C1: { value: "100n" }, C2: { value: "470n" } },
      ),
    );
    expect(roles.map(({ ref, anchor }) => `${ref} ${anchor?.ref}`)).toEqual(["C1 undefined", "C2 L1", "L1 U1"]);
  });

  it("stands a charger's thermistor at the cell, and a resistor in its place at the charger", () => {
    const nets = {
      "/TS": "U1.1:TS TH1.1 R1.1",
      "/BAT": "U1.2:BAT:power_out J2.1",
      // A processor with a cell for its clock measures something else.
      "/ADC": "U2.1:PA0 TH2.1",
      "/VBAT": "U2.2:VBAT:power_in J3.1",
      GND: "TH1.2 TH2.2 R1.2 J2.2 J3.2 U1.8:VSS",
    };
    const ntc = { lib: "Device:Thermistor_NTC", footprint: "Resistor_SMD:R_0402_1005Metric" };
    const { roles } = modelsOf(netlistOf(nets, { TH1: ntc, TH2: ntc }));
    const served = roles.map(({ ref, anchor }) => `${ref} ${anchor?.ref}.${anchor?.pin}`);
    expect(served).toEqual(["R1 U1.1", "TH1 J2.2", "TH2 U2.1"]);
  });

  it.each([
    ["100nF", 1e-7],
    ["4u7", 4.7e-6],
    ["10 µF 16V", 1e-5],
    ["1,5u", 1.5e-6],
    ["1M", 1e-3],
    ["0.47 F", 0.47],
    ["4,7u5", null],
    ["100", null],
  ])("reads %s", (text, value) => {
    expect(farads(text)).toEqual(value && expect.closeTo(value, 15));
  });

  it("gives a capacitor to the pin that it is drawn beside, else to the nearest on the board", () => {
    const at = (x: number, sheet = "a#"): SchematicPlace[] => [
      { sheet, at: [x, 0], pins: new Map([["2", [x + 5, 0]]]) },
    ];
    const served = (places: Record<string, SchematicPlace[]>, xs: Record<string, number> = {}) =>
      assignDecoupling(t, roles, new Map(Object.entries(places)), (one, other) =>
        Math.abs((xs[one.ref] ?? 0) - (xs[other.ref] ?? 0)),
      ).map(({ caps }) => caps.join());
    expect(served({ U1: at(0), U3: at(50), C4: at(6), C5: at(-1) })).toEqual(["C5", "C4", ""]);
    expect(served({ U1: at(0), U3: at(50), C4: at(6), C5: at(50, "b#") })).toEqual(["C4", "C4", ""]);
    // U3 needs only one of the two that are drawn beside it.
    expect(served({ U1: at(0), U3: at(50), C4: at(49), C5: at(60) })).toEqual(["", "C5", "C4"]);
    expect(served({}, { U3: 20, C4: 19 })).toEqual(["C5", "C5", "C4"]);
    // C4 stands at the far end of U1, and nearer to U3's amplifier than to its supply.
    const symbol = (xs: Record<string, number>): SchematicPlace => {
      const pins = Object.entries(xs).map(([pin, x]): [string, [number, number]] => [pin, [x, 0]]);
      return { sheet: "a#", at: pins[0]![1], pins: new Map(pins) };
    };
    const long = [symbol({ 1: 0, 2: 0, 3: 100 })];
    const parted = [symbol({ 2: 130 }), symbol({ 1: 300 })];
    expect(served({ U1: long, U3: parted, C4: at(120), C5: at(280) })).toEqual(["C4", "C4", "C5"]);
  });

  it("gives a capacitor that stands in a row to the chip of the part beside it, and to each chip one that another can spare", () => {
    const nets = {
      VBAT: "U1.1:VBAT:power_out U2.1:VI:power_in U3.1:VIN:power_in L3.1 C1.1 C2.1 C3.1",
      "+3V0": "U2.2:VO:power_out U4.1:VDD:power_in U5.1:VDD:power_in C4.1 C5.1 C6.1",
      PROG: "U1.2:PROG R1.1",
      SW: "U3.2:SW L3.2 D3.2",
      CORE: "U4.2:DCC:power_out L4.1",
      DEC: "L4.2 C7.1 U4.3:DEC",
      GND: "C1.2 C2.2 C3.2 C4.2 C5.2 C6.2 C7.2 R1.2",
    };
    const value = Object.entries({ C1: "4u7", C2: "1u", C3: "4u7", C4: "1u", C5: "4u7", C6: "100n", C7: "1u" });
    const { t } = modelsOf(netlistOf(nets, Object.fromEntries(value.map(([ref, value]) => [ref, { value }]))));
    const row = ["R1", "C1", "C2", "C4", "C3", "L3", "D3", "C7", "C5", "L4"];
    const chips = { U1: 0, U2: 60, U3: 20, U4: 120, U5: 160 };
    const at = (x: number, y: number): SchematicPlace[] => [{ sheet: "a#", at: [x, y], pins: new Map() }];
    const places = new Map([
      ...row.map((ref, i): [string, SchematicPlace[]] => [ref, at(12 * i, 0)]),
      ...Object.entries(chips).map(([ref, x]): [string, SchematicPlace[]] => [ref, at(x, 90)]),
      ["C6", at(165, 80)],
    ]);
    const roles = passiveRoles(t, undefined, places);
    const told = roles.map(({ ref, role, anchor }) => `${ref} ${role} ${anchor ? `${anchor.ref}.${anchor.pin}` : "-"}`);
    expect(told).toEqual([
      "C1 bulk U1.1",
      "C2 decoupling -",
      "C3 hot-loop U3.1",
      "C4 decoupling U2.2",
      "C5 bulk U4.1",
      "C6 decoupling -",
      "C7 filter U4.3",
      "D3 hot-loop U3.2",
      "L4 series U4.2",
      "R1 pull U1.2",
    ]);
    const served = assignDecoupling(t, roles, places).map(({ pin, caps }) => `${pin.ref} ${caps.join()}`);
    expect(served).toEqual(["U4 C5", "U5 C6", "U1 C1", "U2 C2", "U3 C3"]);
  });

  it("gives what holds a charge pump's voltage to the chip that pumps it", () => {
    const nets = {
      "+12V": "U1.1:VS:power_in U2.1:VIN:power_in C1.1 C2.1",
      VCP: "U1.2:VCP:power_out C1.2",
      FLY: "U1.3:CPO C3.1",
      FLY2: "U1.4:CPI C3.2",
      GND: "U1.5:GND:power_in U2.2:GND:power_in C2.2",
    };
    const { roles } = modelsOf(netlistOf(nets, { C1: { value: "100n" }, C2: { value: "100n" } }));
    expect(roles.map(({ ref, role, anchor }) => `${ref} ${role} ${anchor?.ref}.${anchor?.pin}`)).toContain(
      "C1 filter U1.2",
    );
  });

  it("keeps a converter's equal output capacitors together, though another chip is drawn nearer to the last ones", () => {
    const nets = {
      SW: "U1.1:SW:power_out L1.1",
      "+3V3": "L1.2 U2.1:VDD:power_in U3.1:VDD:power_in C1.1 C2.1 C3.1 C4.1 C5.1",
      GND: "C1.2 C2.2 C3.2 C4.2 C5.2",
    };
    const value = Object.entries({ C1: "22u", C2: "22u", C3: "22u", C4: "10u", C5: "100n" });
    const { t } = modelsOf(netlistOf(nets, Object.fromEntries(value.map(([ref, value]) => [ref, { value }]))));
    const xs = {
      L1: [0, 0],
      C1: [8, 0],
      C2: [16, 0],
      C3: [24, 0],
      C4: [32, 0],
      U2: [24, 12],
      C5: [30, 14],
      U3: [40, 0],
    };
    expect(servedAt(t, xs)).toEqual(["C1 L1", "C2 L1", "C3 L1", "C4 U3", "C5 U2"]);
  });

  it("gives a converter what is drawn beside its chip, though the coil is drawn far off and another chip needs more", () => {
    const nets = {
      SW: "U1.1:SW:power_out L1.1",
      "+3V3": "L1.2 U2.1:VDD:power_in U2.2:VDDIO:power_in C1.1 C2.1 C3.1",
      GND: "C1.2 C2.2 C3.2",
    };
    const value = Object.entries({ C1: "47u", C2: "47u", C3: "100n" });
    const { t } = modelsOf(netlistOf(nets, Object.fromEntries(value.map(([ref, value]) => [ref, { value }]))));
    const xs = { L1: [0, 0], C1: [30, 0], U1: [60, 0], C2: [80, 0], U2: [70, 120], C3: [50, 120] };
    expect(servedAt(t, xs)).toEqual(["C1 L1", "C2 L1", "C3 U2"]);
  });

  it("deals out large capacitors by what needs them where a row is drawn far from all: a regulator's output first", () => {
    const nets = {
      "+3V3": "U1.1:VOUT:power_out U2.1:VDD:power_in U2.2:VDD:power_in U3.1:VCC:power_in C1.1 C2.1 C3.1 C4.1",
      GND: "C1.2 C2.2 C3.2 C4.2",
    };
    const value = Object.entries({ C1: "10u", C2: "22u", C3: "100n", C4: "100n" });
    const { t } = modelsOf(netlistOf(nets, Object.fromEntries(value.map(([ref, value]) => [ref, { value }]))));
    const xs = { U1: [0, 0], U2: [0, 50], U3: [60, 0], C1: [200, 0], C2: [210, 0], C3: [220, 0], C4: [230, 0] };
    expect(servedAt(t, xs)).toEqual(["C1 U1", "C2 U2", "C3 U2", "C4 U3"]);
  });

  it("leaves a supply that is bought whole the large capacitor that it is drawn with, though a chip has none", () => {
    const nets = { "+5V": "PS1.1:+Vout:power_out U1.1:VDD:power_in C1.1 C2.1", GND: "PS1.2 U1.2 C1.2 C2.2" };
    const { t } = modelsOf(netlistOf(nets, { C1: { value: "220u" }, C2: { value: "100n" } }));
    expect(servedAt(t, { PS1: [0, 0], C1: [15, 0], U1: [200, 0], C2: [210, 0] })).toEqual(["C1 PS1", "C2 U1"]);
  });

  it("leaves a converter its output capacitors, though a chip that has none is drawn nearer to the last one", () => {
    const nets = {
      SW: "U1.1:SW:power_out L1.1",
      "+12V": "L1.2 U2.1:COM:power_in C1.1 C2.1",
      "+3V3": "U3.1:VDD:power_in U4.1:VDD:power_in U5.1:VDD:power_in C3.1 C4.1 C5.1 C6.1",
      GND: "C1.2 C2.2 C3.2 C4.2 C5.2 C6.2",
    };
    const value = Object.entries({ C1: "22u", C2: "22u", C3: "10u", C4: "100n", C5: "100n", C6: "100n" });
    const { t } = modelsOf(netlistOf(nets, Object.fromEntries(value.map(([ref, value]) => [ref, { value }]))));
    const xs = {
      ...{ L1: [0, 0], C1: [38.1, 0], C2: [50.8, 0], U2: [50.8, 40] },
      // U5 has none, and takes no large one from the other end of the sheet.
      ...{ U3: [0, 100], C3: [0, 149], C4: [0, 130] },
      ...{ U4: [150, 100], C5: [150, 135], C6: [160, 135], U5: [200, 100] },
    };
    expect(servedAt(t, xs)).toEqual(["C1 L1", "C2 L1", "C3 U3", "C4 U3", "C5 U4", "C6 U5"]);
  });

  it("takes a resistor from a fused supply for outside to a chip's line for that line's pull, at its terminal", () => {
    const nets = {
      "+3V3": "U1.1:VDD:power_in F1.1",
      "3V3_PROBE": "F1.2 J1.1 J2.1 R1.1 R2.1",
      PROBE1: "J1.2 R1.2 U1.2:P3:bidirectional",
      PROBE2: "J2.2 R2.2 U1.4:P4:bidirectional",
      GND: "U1.3:GND:power_in J1.3 J2.3",
    };
    const { roles } = modelsOf(netlistOf(nets, { R1: { value: "2.2k" }, R2: { value: "2.2k" } }));
    expect(roles.map(({ ref, role, anchor }) => `${ref} ${role} ${anchor?.ref}.${anchor?.pin}`)).toEqual([
      "R1 pull J1.2",
      "R2 pull J2.2",
    ]);
  });

  it("gives a match's capacitors on a line without a chip to the coil there, or to the radio that their line comes from", () => {
    const nets = {
      ...{ RFO: "U1.1:RFO:passive L1.1", TXM: "L1.2 C1.1 C2.1", TX: "C2.2 U2.1:RF1:passive" },
      ...{
        PA: "U1.2:RFO_HP:passive C3.1",
        HP: "C3.2 L2.1",
        HS: "L2.2 U2.2:RF2:passive",
        GND: "C1.2 U1.3:GND U2.3:GND",
      },
    };
    const values = Object.fromEntries(["C1", "C2", "C3"].map((ref) => [ref, { value: "10p" }]));
    const roles = passiveRoles(topology(netlistOf(nets, { ...values, L1: { value: "3n3" }, L2: { value: "3n3" } })));
    const told = roles.flatMap(({ ref, anchor }) =>
      ref.startsWith("C") ? `${ref} ${anchor?.ref}.${anchor?.pin}` : [],
    );
    expect(told).toEqual(["C1 L1.2", "C2 L1.2", "C3 U1.2"]);
  });

  it("tells beside which chip a capacitor is drawn that another gets, as it has none", () => {
    const nets = { "+3V3": "U1.1:VDD:power_in U2.1:VDD:power_in C1.1 C2.1", S: "U1.2 R1.1", GND: "C1.2 C2.2 R1.2" };
    const { t } = modelsOf(netlistOf(nets, { C1: { value: "100n" }, C2: { value: "100n" } }));
    const toldOf = (at: Record<string, number>) => {
      const drawn = Object.entries(at).map(([ref, x]): [string, SchematicPlace[]] => [
        ref,
        [{ sheet: "a#", at: [x, 0], pins: new Map() }],
      ]);
      const roles = passiveRoles(t, undefined, new Map(drawn)).filter(({ ref }) => ref.startsWith("C"));
      return roles.map(({ beside, lender }) => [beside, lender]);
    };
    expect(toldOf({ U1: 0, C1: 8, C2: 16, U2: 40 })).toEqual([
      ["U1", undefined],
      ["U2", "U1"],
    ]);
    // That stands beside a resistor of the other's, far from both chips.
    expect(toldOf({ U1: 0, C1: 8, R1: 60, C2: 62, U2: 85 })).toEqual([
      ["U1", undefined],
      ["U2", undefined],
    ]);
  });

  it("leaves a converter the capacitors of its row, and gives none away for a part that ends another row", () => {
    const nets = {
      "+3V0": "U1.1:VOUT:power_out U2.1:VDD:power_in U2.2:VDD:power_in U3.1:VDD:power_in R1.1 C1.1 C2.1 C3.1 C4.1",
      FB: "U1.2:FB R1.2",
      BTN: "U2.3:IO C5.1",
      GND: "C1.2 C2.2 C3.2 C4.2 C5.2",
    };
    const value = Object.entries({ C1: "22u", C2: "100n", C3: "100n", C4: "100n", C5: "100n" });
    const { t } = modelsOf(netlistOf(nets, Object.fromEntries(value.map(([ref, value]) => [ref, { value }]))));
    const upright = (x: number, y: number): SchematicPlace[] => [
      {
        sheet: "a#",
        at: [x, y],
        pins: new Map([
          ["1", [x, y - 4]],
          ["2", [x, y + 4]],
        ]),
      },
    ];
    const chip = (x: number, y: number): SchematicPlace[] => [{ sheet: "a#", at: [x, y], pins: new Map() }];
    const places = new Map(
      Object.entries({
        ...{ U1: chip(12, 0), C1: upright(0, 28), C2: upright(12, 28), R1: upright(24, 28) },
        ...{ U2: chip(90, 60), C3: upright(90, 28) },
        ...{ U3: chip(160, 60), C4: upright(160, 28), C5: upright(160, 13) },
      }),
    );
    const served = assignDecoupling(t, passiveRoles(t, undefined, places), places);
    expect(served.map(({ pin, caps }) => `${pin.ref}.${pin.pin} ${caps.join()}`)).toEqual([
      "U2.1 C3",
      "U2.2 C3",
      "U3.1 C4",
    ]);
  });

  it("gives a whole row of capacitors to the chip whose others end it, though the rail's converter is drawn nearer", () => {
    const supply = "U2.1:VDD:power_in U2.2:VDD:power_in U2.3:VDD:power_in U2.4:VDD:power_in";
    const nets = {
      SW: "U1.1:SW:power_out L1.1",
      "+3V3": `L1.2 ${supply} C1.1 C2.1 C3.1 C4.1 C5.1 C6.1`,
      VDD_RF: "U2.5:VDD_RF:power_in C7.1",
      VDD_IO: "U2.6:VDD_IO:power_in C8.1",
      GND: "C1.2 C2.2 C3.2 C4.2 C5.2 C6.2 C7.2 C8.2",
    };
    const small = ["C2", "C3", "C4", "C5", "C6", "C7", "C8"].map((ref) => [ref, { value: "100n" }]);
    const { t } = modelsOf(netlistOf(nets, { C1: { value: "22u" }, ...Object.fromEntries(small) }));
    const drawn = {
      ...{ L1: [24, 0], C1: [36, 0], C2: [48, 0], U2: [-90, 90] },
      ...{ C7: [-5, 35], C3: [8, 35], C4: [21, 35], C5: [34, 35], C6: [47, 35], C8: [60, 35] },
    };
    const served = ["C1 L1", "C2 L1", "C3 U2", "C4 U2", "C5 U2", "C6 U2", "C7 U2", "C8 U2"];
    expect(servedAt(t, drawn)).toEqual(served);
    // Between two chips' parts, each has the nearer ones.
    expect(servedAt(t, { ...drawn, L1: [60, 35], C8: [90, 35] }).slice(2, 6)).toEqual([
      "C3 U2",
      "C4 L1",
      "C5 L1",
      "C6 L1",
    ]);
  });

  it("leaves a clamp on a rail no capacitor, and knows a transceiver from one by more than its package", () => {
    const nets = { "+5V": "U1.5:VBUS:power_in U2.1:VCC:power_in C1.1", GND: "C1.2 U1.2 U2.2" };
    const { t } = modelsOf(netlistOf(nets, { U1: { value: "USBLC6-2SC6" }, U2: { value: "MAX3490EESD" } }));
    expect(t.supplyPins.map(({ ref }) => ref)).toEqual(["U2"]);
  });

  it("knows by its name where a chip is supplied whose symbol doesn't say it, but for a pin that is left open or watches", () => {
    const nets = {
      SENSED: "U3.2:V_{IN_REG}:input U2.9:VBUS_DET:input",
      "unconnected-(U4-Vref-Pad5)": "U4.5:Vref:output+no_connect",
      "+3V3": "U1.2:3V3:unspecified U2.8:VDDIO:unspecified C1.1",
      VF: "U3.1:VAA:input C2.1 L1.2",
      EN: "U1.3:EN:unspecified U2.1:RST:unspecified",
      GND: "U1.1:GND:unspecified U2.4:GND:unspecified C1.2",
    };
    const { t } = modelsOf(netlistOf(nets));
    expect(t.supplyPins.map(({ ref, fn }) => `${ref} ${fn}`)).toEqual(["U1 3V3", "U2 VDDIO", "U3 VAA"]);
    expect([...t.power]).toEqual(["+3V3", "VF"]);
  });

  it("knows a ground by the pins that chips have there, but no negative supply, and nothing that a transistor feeds", () => {
    const high = "U1.2:VDDB:power_in C1.1";
    const low = "U1.1:VSSB:power_in C1.2 C2.2 J1.2";
    const driven = { HV: "Q1.2:D C2.1 J1.1", VB: high, GATE: "U1.3 Q1.1:G" };
    const main = "U2.1:GND:power_in J2.1";
    const cases: [Record<string, string>, string[]][] = [
      [{ "B+": "U1.2:VDD:power_in C1.1 J1.1", "B-": "U1.1:VSS:power_in C1.2 J1.2 Q1.3:S", OUT: "Q1.2:D J1.3" }, ["B-"]],
      [{ ...driven, "HV-": low, GND: main }, ["HV-", "GND"]],
      [{ ...driven, "HV-": `${low} C3.1`, GND: `${main} C3.2` }, ["HV-", "GND"]],
      [{ ...driven, NEG: `${low} C4.1`, GND: `${main} C4.2` }, ["GND"]],
      [{ HV: "Q1.2:D C2.1 J1.1", VB: high, OUT: "U1.1:VSSB:power_in C1.2 Q1.3:S J1.2", GND: `${main} C2.2` }, ["GND"]],
    ];
    const values = { C1: "100n", C2: "470u", C3: "1n", C4: "10u" };
    const parts = Object.fromEntries(Object.entries(values).map(([ref, value]) => [ref, { value }]));
    for (const [nets, grounds] of cases)
      expect(Object.keys(nets).filter(topology(netlistOf(nets, parts)).isGround)).toEqual(grounds);
    const { roles } = modelsOf(netlistOf(cases[0]![0], parts));
    expect(roles.map(({ ref, role }) => `${ref} ${role}`)).toEqual(["C1 decoupling"]);
  });

  it("gives a pin that has a capacitor of its own no other", () => {
    const nets = {
      "+3V3": "U1.1:VDD:power_in U2.1:VDD:power_in U2.2:VDD:power_in C1.1 C2.1 C3.1",
      GND: "C1.2 C2.2 C3.2",
    };
    const { t } = modelsOf(netlistOf(nets, { C1: { value: "100n" }, C2: { value: "100n" }, C3: { value: "100n" } }));
    const at = (x: number): SchematicPlace[] => [{ sheet: "a#", at: [x, 0], pins: new Map() }];
    const places = new Map(Object.entries({ U1: at(0), C1: at(1), C2: at(2), C3: at(3), U2: at(50) }));
    const roles = passiveRoles(t, undefined, places).map((role) =>
      role.ref === "C1" ? { ...role, anchor: { ref: "U1", pin: "1", fn: "VDD" } } : role,
    );
    expect(assignDecoupling(t, roles, places).map(({ caps }) => caps)).toEqual([["C1"], ["C3"], ["C2"]]);
  });

  it("leaves a regulator the capacitor that keeps its output stable, and no capacitor without a pin", () => {
    const nets = { "+3V3": "U1.1:VOUT:power_out U2.1:VDD:power_in C1.1 C2.1 C3.1", GND: "C1.2 C2.2 C3.2 U1.2 U2.2" };
    const { t } = modelsOf(netlistOf(nets, { C1: { value: "1u" }, C2: { value: "100n" }, C3: { value: "1u" } }));
    const at = (x: number): SchematicPlace[] => [{ sheet: "a#", at: [x, 0], pins: new Map() }];
    const places = new Map(Object.entries({ U1: at(0), C1: at(9), U2: at(50), C2: at(45), C3: at(60) }));
    const roles = passiveRoles(t, undefined, places);
    expect(roles.map(({ anchor }) => anchor?.ref)).toEqual(["U1", undefined, undefined]);
    expect(assignDecoupling(t, roles, places).map(({ caps }) => caps)).toEqual([["C2", "C3"]]);
  });

  it("gives a chip's own regulator its capacitor, though that is drawn beside a reference input on the same net", () => {
    const nets = { "/5VM": "U1.17:VREF U1.8:5VOUT:power_out C1.1", GND: "C1.2 U1.2:GND:power_in" };
    const { t } = modelsOf(netlistOf(nets, { C1: { value: "4.7uF" } }));
    const places = new Map<string, SchematicPlace[]>([
      ["U1", [{ sheet: "a#", at: [0, 20], pins: new Map(Object.entries({ 8: [0, 0], 17: [0, 40] })) }]],
      ["C1", [{ sheet: "a#", at: [5, 40], pins: new Map() }]],
    ]);
    expect(passiveRoles(t, undefined, places)).toMatchObject([{ ref: "C1", anchor: { ref: "U1", pin: "8" } }]);
  });
});

describe("blocks", () => {
  it("gather round the ICs and connectors", () => {
    expect(model.blocks.map(({ id, kind, refs }) => `${id} ${kind} ${refs.join(" ")}`)).toEqual([
      "u1 chip C6 D3 R4 R5 U1 Y1",
      "u2 converter C1 C2 C3 C4 C5 D1 F1 L1 R1 R2 U2",
      "u3 rf AE1 C7 R3 U3",
      "j1 power-entry J1",
      "j2 interface D2 J2",
    ]);
    expect(model.loose).toEqual(["H1"]);
    expect(model.links[0]).toEqual({ a: "j2", b: "u1", kind: "signal", nets: ["/USB_D-", "/USB_D+"], weight: 8 });
    expect(model.apart.map(({ mm, why }) => [mm, why])).toEqual([
      [5, "U2's switch nodes and U1's Net-(U1-XIN)"],
      [10, "U2's switch nodes and U3's RF"],
    ]);
    expect(model.ties.get("Y1")).toBe(3);
  });

  it.each([
    ["PB", "mcu"],
    ["RXD", "chip"],
  ])("call a chip with a crystal and pins like %s0 “%s”", (port, kind) => {
    const pins = Array.from({ length: 8 }, (_, i) => [`/${i}`, `U1.${i + 3}:${port}${i} J1.${i + 1}`]);
    const crystal = { XI: "U1.1:XI Y1.1 C1.1", XO: "U1.2:XO Y1.2 C2.1", GND: "C1.2 C2.2 J1.9" };
    const { blocks } = modelsOf(netlistOf({ ...Object.fromEntries(pins), ...crystal })).model;
    expect(blocks.find(({ refs }) => refs.includes("U1"))!.kind).toBe(kind);
  });

  it("keep a mains converter from the optocoupler beside it, and a lamp with what its rail comes in by", () => {
    const netlist = netlistOf(
      {
        "/L": "J1.1 F1.1",
        "/LF": "F1.2 PS1.1:AC/L:power_in RV1.1",
        "/N": "J1.2 PS1.2:AC/N:power_in RV1.2",
        "+12V": "PS1.4:+Vout:power_out C1.1 U1.4 J3.1 R1.1 R2.1 F2.1",
        "/OUT": "U1.3 R2.2 J3.2",
        "/IN+": "J2.1 U1.1",
        "/IN-": "J2.2 U1.2",
        "/VM": "F2.2 J4.1 J5.1 J6.1 J7.1 J8.1 J9.1 R3.1",
        "/LAMP": "R3.2 D1.1:A",
        GND: "PS1.3:-Vout:power_out C1.2 D1.2:K J4.2 J5.2 J6.2 J7.2 J8.2 J9.2",
      },
      { PS1: { lib: "Converter_ACDC:X" }, U1: { lib: "Isolator:PC817" }, D1: { lib: "Device:LED" } },
    );
    const blocks = new Map(modelsOf(netlist).model.blocks.map(({ id, refs }) => [id, refs]));
    expect(blocks.get("ps1")).toEqual(expect.arrayContaining(["C1", "PS1", "RV1"]));
    expect(blocks.get("u1")).not.toContain("PS1");
    expect([...blocks.values()].find((refs) => refs.includes("D1"))).toEqual(expect.arrayContaining(["F2", "R3"]));
    expect(blocks.has("other")).toBe(false);
  });

  it("keep an input's fuse and clamp from the chip that only measures the supply", () => {
    const { blocks } = modelsOf(
      netlistOf({
        "/IN": "J1.1 F1.1",
        "+24V": "F1.2 D1.1 D2.1:A R1.1",
        "/VCHG": "D2.2:K U2.1:VIN:power_in C1.1",
        "/MAINS": "R1.2 R2.1 U1.3",
        "+3V3": "U1.1:VDD:power_in U2.2:VOUT:power_out",
        "/A": "U1.4 J2.1",
        GND: "J1.2 D1.2 R2.2 U1.2:VSS:power_in U2.3:GND:power_in C1.2 J2.2",
      }),
    ).model;
    expect(blocks.find(({ refs }) => refs.includes("F1"))?.refs).toEqual(expect.arrayContaining(["D1", "U2"]));
  });

  it("keep a half-bridge's transistors with their driver, whose VS is no supply", () => {
    const netlist = netlistOf({
      "+12V": "J3.1 U1.1:VCC:power_in C3.1 D1.2:A",
      "+24V": "J1.1 Q1.2:D C1.1",
      VB: "U1.8:VB D1.1:K C2.1",
      PH: "U1.6:VS C2.2 Q1.3:S Q2.2:D J2.1",
      HO: "U1.7:HO:output Q1.1:G",
      LO: "U1.5:LO:output Q2.1:G",
      PWM: "U1.2:IN:input J3.2",
      GND: "U1.4:COM:power_in Q2.3:S J1.2 J2.2 J3.3 C1.2 C3.2",
    });
    const { model, t } = modelsOf(netlist);
    expect([...t.rails]).toEqual(["+12V"]);
    expect(model.blocks.find(({ id }) => id === "u1")?.refs).toEqual(expect.arrayContaining(["Q1", "Q2"]));
  });

  it("call no switch nodes a Hall sensor's that stands beside them", () => {
    const netlist = netlistOf({
      "+48V": "J1.1 Q1.2:D",
      SW: "Q1.3:S Q2.2:D L1.1",
      HIGH: "Q1.1:G U1.1:HO:output",
      LOW: "Q2.1:G U1.2:LO:output",
      OUT: "L1.2 U2.1:IP+",
      LOAD: "U2.3:IP- J2.1",
      I_SENSE: "U2.7:VIOUT:output J3.1",
      "+5V": "U2.8:VCC:power_in J3.2",
      GND: "Q2.3:S U1.3:COM:power_in U2.5:GND:power_in J1.2 J2.2 J3.3",
    });
    expect(modelsOf(netlist).model.apart.map(({ why }) => why)).toContain(
      "the switch nodes beside U2 and J3's I_SENSE",
    );
  });

  it("keep a capacitor with the chip on its line, not with one that a resistor leads to", () => {
    const { blocks } = modelsOf(CHARGER).model;
    expect(blocks.map(({ refs }) => refs.join(" "))).toEqual([
      "R1 R2 U2",
      "C1 C2 C3 C4 C5 L1 R3 U1",
      "J1 U3",
      "J2",
      "J3",
    ]);
  });

  it("give a memory card's socket the pull-ups of its lines and what is drawn beside it", () => {
    const line = (n: number) => `U1.${n}:PB${n}:bidirectional J1.${n}:DAT${n}:bidirectional RN1.${n}`;
    const netlist = netlistOf(
      {
        ...{ "+3V3": "U1.9:VDD:power_in J1.9:VDD:power_in C1.1 C2.1 C3.1 RN1.8", DAT1: line(1), DAT2: line(2) },
        GND: "U1.10:VSS:power_in J1.10:VSS:power_in C1.2 C2.2 C3.2",
        ...Object.fromEntries([3, 4, 5, 6, 7, 8, 11, 12].map((n) => [`IO${n}`, `U1.${n}`])),
      },
      { C1: { value: "100n" }, C2: { value: "100n" }, C3: { value: "10u" }, J1: { lib: "Connector:Micro_SD_Card" } },
    );
    const { t, rows } = modelsOf(netlist);
    const places = new Map(
      Object.entries({ U1: 0, C1: 10, J1: 100, C2: 90, C3: 110 }).map(([ref, x]): [string, SchematicPlace[]] => [
        ref,
        [{ sheet: "s", at: [x, 0], pins: new Map() }],
      ]),
    );
    const roles = passiveRoles(t, undefined, places);
    const decoupling = assignDecoupling(t, roles, places);
    const { blocks } = boardModel({ netlist, t, roles, rows, decoupling });
    expect(blocks.map(({ refs }) => refs.join(" "))).toEqual(["C1 U1", "C2 C3 J1 RN1"]);
  });

  it("keep a regulator's large capacitors with it", () => {
    const nets = {
      VBUS: "J1.1 U1.5:VBUS U2.1:VIN:power_in C1.1",
      "+3V3": "U2.5:VOUT:power_out U3.1:VDD:power_in C2.1 J2.1 J3.1 J4.1 J5.1",
      GND: "J1.2 U1.2 U2.2:GND:power_in U3.2:VSS:power_in C1.2 C2.2",
    };
    const { blocks } = modelsOf(netlistOf(nets, { C1: { value: "10u" }, C2: { value: "10u" } })).model;
    expect(blocks.find(({ id }) => id === "u2")!.refs).toEqual(["C1", "C2", "U2"]);
  });

  it("keep a clamp with its connector, what hangs on a rail alone where that comes in, and a boost converter's output", () => {
    const nets = {
      IN: "J1.1 F1.1",
      VIN: "F1.2 D9.1 U6.1 L1.1 C1.1 U1.1:VIN:power_in U2.1:VDD:power_in U3.1:VDD:power_in U5.1:VDD:power_in",
      SW: "L1.2 U1.2:SW D1.2",
      VOUT: "D1.1 C2.1 C3.1 J2.1",
      DATA: "J1.3 U4.1 U2.3",
      GND: "J1.2 J2.2 D9.2 C1.2 C2.2 C3.2 U1.3 U2.2 U3.2 U4.2 U5.2 U6.2",
    };
    const values = { C1: "10u", C2: "100n", C3: "22u", U4: "USBLC6-2", U6: "TVS3300DRV" };
    const parts = Object.entries(values).map(([ref, value]) => [ref, { value }]);
    const { blocks } = modelsOf(netlistOf(nets, Object.fromEntries(parts))).model;
    const refsOf = (id: string) => blocks.find((block) => block.id === id)?.refs.join(" ");
    expect([refsOf("u1"), refsOf("j1")]).toEqual(["C1 C2 C3 D1 L1 U1", "D9 F1 J1 U4 U6"]);
  });

  it("keep the capacitor behind a fuse with that, though its rail leads to many terminals", () => {
    const nets = {
      "+3V3": "U1.1:VOUT:power_out F1.1 C1.1 R1.1 R2.1 R3.1 R4.1 R5.1 U2.1:VDD:power_in",
      ...Object.fromEntries([1, 2, 3, 4, 5].map((i) => [`P${i}`, `R${i}.2 U2.${i + 1}`])),
      "3V3_PROBE": "F1.2 C2.1 J1.1 J2.1 J3.1 J4.1 J5.1 J6.1",
      GND: "U1.2:GND:power_in C1.2 C2.2 J1.2 J2.2 J3.2 J4.2 J5.2 J6.2",
    };
    const { blocks } = modelsOf(netlistOf(nets, { C1: { value: "10u" }, C2: { value: "10u" } })).model;
    expect(blocks.find(({ id }) => id === "u1")!.refs).toEqual(["C1", "C2", "F1", "U1"]);
  });

  it("keep a switch with the terminal of its load", () => {
    const nets = {
      OUT: "J1.1 Q1.3:D",
      SENSE: "Q1.2:S R1.1 U1.1:+",
      GATE: "Q1.1:G R2.1 R3.1",
      DRIVE: "R2.2 U2.1:PA0:output",
      VALVE: "J3.1 Q2.3:D",
      OPEN: "Q2.1:G U2.3:PA1:output",
      // A lamp's two colours, each behind a resistor.
      LAMPS: "Q3.3:D R4.1 R5.1",
      WHITE: "R4.2 J4.1",
      RED: "R5.2 J4.2",
      LIGHT: "Q3.1:G R6.1 U2.4:PA2:output",
      GND: "J2.1 R1.2 R3.2 R6.2 U1.2 U2.2 Q2.2:S Q3.2:S",
    };
    const { blocks } = modelsOf(netlistOf(nets, { R1: { value: "50m" } })).model;
    expect(blocks.find(({ id }) => id === "j4")!.refs).toEqual(["J4", "Q3", "R4", "R5", "R6"]);
    expect(blocks.find(({ id }) => id === "j1")!.refs).toEqual(["J1", "Q1", "R1", "R2", "R3"]);
    expect(blocks.find(({ id }) => id === "j3")!.refs).toEqual(["J3", "Q2"]);
  });

  it("give a buzzer what drives it, and leave a lamp to its chip", () => {
    const nets = {
      BUZZ: "U1.1:IO R1.1 Q1.1:G:input",
      DRAIN: "Q1.2:D BZ1.2 D1.2",
      LED: "U1.2:IO R2.1",
      LED_A: "R2.2 D2.1",
      VDD: "U1.3:VDD:power_in BZ1.1 D1.1",
      GND: "U1.4:GND:power_in R1.2 Q1.3:S D2.2",
    };
    const { blocks } = modelsOf(netlistOf(nets, { D2: { value: "LED" } })).model;
    expect(blocks.map(({ anchor, refs }) => [anchor, ...refs].join(" "))).toEqual(["U1 D2 R2 U1", "BZ1 BZ1 D1 Q1 R1"]);
  });

  it("give a relay what drives its coil, and it goes where its contacts lead", () => {
    const nets = {
      ON: "U1.1:IO R1.1",
      BASE: "R1.2 R2.1 Q1.1:B:input",
      COIL: "Q1.2:C K1.2 D1.2",
      LOAD: "K1.3 J1.1",
      FEED: "K1.4 J1.2",
      VDD: "U1.3:VDD:power_in K1.1 D1.1 C1.1 C2.1 C3.1 C4.1",
      GND: "U1.4:GND:power_in J1.3 R2.2 Q1.3:E C1.2 C2.2 C3.2 C4.2",
    };
    const { blocks } = modelsOf(netlistOf(nets)).model;
    expect(blocks.find(({ id }) => id === "j1")!.refs).toEqual(["D1", "J1", "K1", "Q1", "R1", "R2"]);
  });

  it("keep a relay with its contacts' terminal, not with the converter that takes the same supply", () => {
    const nets = {
      "+24V": "U2.1:VIN:power_in C1.1 D2.1 K1.1 U1.3:COM",
      SW: "U2.2:SW:output L1.1 D1.1",
      "+5V": "L1.2 C2.1",
      COIL: "U1.1:O1:open_collector K1.2",
      FEED: "K1.3 J1.1",
      LOAD: "K1.4 J1.2",
      VIN: "J2.1 D2.2",
      GND: "U1.4:GND:power_in U2.3:GND:power_in C1.2 C2.2 D1.2 J2.2",
    };
    const { blocks } = modelsOf(netlistOf(nets)).model;
    expect(blocks.find(({ refs }) => refs.includes("K1"))!.refs).toEqual(["J1", "K1"]);
  });

  it("leave a lamp on a wide rail to the chip that switches it, and one that shows the rail to what makes that", () => {
    const nets = {
      VIN: "J1.1 U2.1:VIN:power_in",
      VDD: "U2.2:VOUT:power_out U1.1:VDD:power_in C1.1 C2.1 C3.1 C4.1 D1.2 D2.2",
      LED_K: "D1.1 R1.1",
      LED: "R1.2 U1.2:IO",
      SHOWN: "D2.1 R2.1",
      GND: "U1.3:GND:power_in U2.3:GND:power_in J1.2 C1.2 C2.2 C3.2 C4.2 R2.2",
    };
    const { blocks } = modelsOf(netlistOf(nets, { D1: { value: "LED" }, D2: { value: "LED" } })).model;
    const blockOf = (ref: string) => blocks.find(({ refs }) => refs.includes(ref))?.anchor;
    expect(["D1", "R1", "D2", "R2"].map(blockOf)).toEqual(["U1", "U1", "U2", "U2"]);
  });

  it("give a buzzer what drives it also where the plan calls the line between them power", () => {
    const nets = {
      BUZZ: "U1.1:IO R1.1 Q1.1:G:input",
      DRAIN: "Q1.2:D BZ1.2 D1.2",
      VDD: "U1.3:VDD:power_in BZ1.1 D1.1",
      GND: "U1.4:GND:power_in R1.2 Q1.3:S",
    };
    const groups = hangingGroups(topology(netlistOf(nets), new Set(), new Set(["DRAIN", "VDD"])));
    expect(groups.map(({ at, refs }) => [at.pin, ...refs].join(" "))).toEqual(["1 BZ1 Q1 D1 R1"]);
  });

  it("keep what serves a part together while that is not fitted", () => {
    const nets = {
      BUZZ: "U1.1:IO R1.1 Q1.1:G:input",
      DRAIN: "Q1.2:D BZ1.2 D1.2",
      LINK: "U1.5:IO J2.1 R2.1",
      VDD: "U1.3:VDD:power_in U2.1:VOUT:power_out BZ1.1 D1.1 R2.2",
      VIN: "U2.2:VIN:power_in J1.1",
      GND: "U1.4:GND:power_in U2.3:GND:power_in R1.2 Q1.3:S J1.2 J2.2",
    };
    const blocksWith = (...unfitted: string[]) => {
      const parts = Object.fromEntries(unfitted.map((ref) => [ref, { dnp: true as const }]));
      return modelsOf(netlistOf(nets, parts)).model.blocks.map(({ id, refs }) => `${id}: ${refs.join(" ")}`);
    };
    expect(blocksWith()).toEqual(["u1: R2 U1", "u2: U2", "bz1: BZ1 D1 Q1 R1", "j1: J1", "j2: J2"]);
    expect(blocksWith("BZ1", "J2")).toEqual(["u1: R2 U1", "u2: U2", "bz1: D1 Q1 R1", "j1: J1"]);
  });

  it("tell a supply's current of what feeds it or takes all of it, not of one of several loads", () => {
    const nets = {
      "+24V": "J1.1 U1.1:VIN:power_in R1.1",
      "+3V3": "U1.3:VOUT:power_out U2.4:VDD:power_in U3.1:VDD:power_in",
      LEVEL: "R1.2 R2.1 U2.1:PA0 U2.2:PA1",
      CORE: "U2.5:VCAP:power_out C1.1",
      GND: "J1.2 U1.2:GND:power_in U2.3:VSS:power_in U3.2:VSS:power_in R2.2 C1.2",
    };
    const netlist = netlistOf(nets, { R1: { value: "100k" }, R2: { value: "10k" } });
    const ampsWith = (currents: Record<string, number>) => {
      const rows = Object.entries(currents).map(([net, current]) => ({
        ...{ kind: "power" as const, nets: [net], current, rate: null },
      }));
      const { blocks } = boardModel({ netlist, ...modelsOf(netlist), rows });
      return Object.fromEntries(blocks.map(({ id, amps }) => [id, amps]));
    };
    expect(ampsWith({ "+24V": 4.3 })).toEqual({ j1: 4.3, u1: 4.3, u2: null, u3: null });
    expect(ampsWith({ "+3V3": 0.5, CORE: 0.05 })).toEqual({ j1: null, u1: 0.5, u2: null, u3: null });
  });

  it("tell a load nothing of a supply's current where the fuse stands with another load", () => {
    const nets = {
      VBAT_IN: "J1.1 F1.1",
      VBAT: "F1.2 U2.3:VBB:power_in C9.1 U1.5:VIN:power_in",
      OUT: "U2.1:OUT:power_out J2.1",
      "+3V3": "U1.3:VOUT:power_out U3.1:VDD:power_in",
      GND: "J1.2 J2.2 U1.2:GND:power_in U2.2:GND:power_in U3.2:GND:power_in C9.2",
    };
    const netlist = netlistOf(nets, { F1: { value: "10A", lib: "Device:Fuse" } });
    const rows = [{ kind: "power" as const, nets: ["VBAT"], current: 8, rate: null }];
    const { blocks } = boardModel({ netlist, ...modelsOf(netlist), rows });
    expect(blocks.map(({ id, refs, amps }) => `${id} ${refs.join(" ")}: ${amps}`)).toEqual([
      "u1 C9 F1 U1: 8",
      "u2 U2: null",
      "u3 U3: null",
      "j1 J1: null",
      "j2 J2: null",
    ]);
  });

  it.each([
    ["a humidity sensor", { lib: "Sensor_Humidity:SHT4x" }, "Sensor", ["u2"]],
    ["one from another library", { lib: "Bought:BME280", value: "BME280" }, "Sensor", ["u2"]],
    ["a thermometer for the room", { lib: "Sensor_Temperature:TMP102xxDRL" }, "Room temperature", ["u2"]],
    ["one for a part that gets hot", { lib: "Sensor_Temperature:TMP102xxDRL" }, "Heatsink", []],
  ])("tell what would warm the air for %s", (_, sensor, name, from) => {
    const nets = {
      "+5V": "J1.1 U2.1:VIN:power_in",
      "+3V3": "U2.2:VOUT:power_out U1.1:VDD:power_in U3.1:VDD:power_in",
      SDA: "U1.2:SDA U3.2:SDA",
      GND: "J1.2 U2.3:GND:power_in U1.3:GND:power_in U3.3:GND:power_in",
    };
    const netlist = netlistOf(nets, { U3: sensor });
    const brief = { functions: [{ id: "sensor", name, refs: ["U3"] }] } as Brief;
    expect(boardModel({ netlist, ...modelsOf(netlist), brief }).cool.flatMap((each) => [...each.from.keys()])).toEqual(
      from,
    );
  });

  it("tell how much a part warms the air by its watts or its current, and else that this is a guess", () => {
    const nets = {
      "+5V": "J1.1 U2.1:VIN:power_in",
      "+3V3": "U2.2:VOUT:power_out U3.1:VDD:power_in U1.1:VDD:power_in",
      FEED: "U1.2:ANT AE1.1",
      GND: "J1.2 U2.3:GND:power_in U3.3:GND:power_in U1.3:GND:power_in",
    };
    const netlist = netlistOf(nets, { U3: { lib: "Sensor_Humidity:SHT4x" } });
    const { rows, ...models } = modelsOf(netlist);
    const heatAt = (current: number | null, watts: Record<string, number> = {}) => {
      const known = { rows: rows.map((row) => ({ ...row, current })), watts: new Map(Object.entries(watts)) };
      const [cool] = boardModel({ netlist, ...models, ...known }).cool;
      const [radio, regulator] = ["u1", "u2"].map((id) => Number(cool!.from.get(id)?.toFixed(1) ?? 0));
      return { radio, regulator, guessed: cool!.guessed };
    };
    expect([null, 0.03, 0.6].map((current) => heatAt(current))).toEqual([
      { radio: 1, regulator: 0.5, guessed: ["u1", "u2"] },
      { radio: 1, regulator: 0.4, guessed: ["u1"] },
      { radio: 1, regulator: 8, guessed: ["u1"] },
    ]);
    expect(heatAt(0.6, { U1: 0.003, U2: 0.3, U3: 0.05 })).toEqual({ radio: 0, regulator: 2, guessed: [] });
  });

  it("are drawn to the terminals of a heavy load and of its supply more than by the signal that switches it", () => {
    const nets = {
      "+24V": "J1.1 U1.1:VIN:power_in U2.1:VBB:power_in",
      LAMP: "U2.2:OUT:power_out J2.1",
      ON: "U2.3:IN:input U3.1:PA0",
      "+3V3": "U1.2:VOUT:power_out U3.2:VDD:power_in",
      GND: "J1.2 J2.2 U1.3:GND:power_in U3.3:VSS:power_in",
    };
    const netlist = netlistOf(nets);
    const linksWith = (amps: number | null) => {
      const power = (net: string, current: number | null) => ({
        kind: "power" as const,
        nets: [net],
        current,
        rate: null,
      });
      const rows = [power("+24V", amps), power("LAMP", amps), power("+3V3", 0.2)];
      const { links } = boardModel({ netlist, ...modelsOf(netlist), rows });
      return links.flatMap(({ a, b, weight }) => (a === "u2" || b === "u2" ? `${a} ${b} ${weight}` : []));
    };
    expect(linksWith(2)).toEqual(["j1 u2 4.5", "j2 u2 3", "u2 u3 1", "u1 u2 0.5"]);
    expect(linksWith(null)).toEqual(["j2 u2 3", "u2 u3 1", "j1 u2 0.5", "u1 u2 0.5"]);
    expect(linksWith(0.1)).toEqual(["j2 u2 1", "u2 u3 1", "j1 u2 0.5", "u1 u2 0.5"]);
  });

  it("keep what serves others with those when the Brief names it as one function, but a circuit of such parts whole", () => {
    const nets = {
      "+12V": "J1.1 J2.1 J3.1 D1.1:K D2.1:K R3.1",
      LOAD1: "J1.2 Q1.1:D:passive D1.2:A",
      LOAD2: "J2.2 Q2.1:D:passive D2.2:A",
      G1: "U1.1 Q1.2:G:input",
      G2: "U1.2 Q2.2:G:input",
      XI: "U1.3:XI Y1.1",
      XO: "U1.4:XO Y1.2",
      MIC: "J3.2 C3.1",
      BASE: "C3.2 Q3.2:B:input R3.2",
      GND: "U1.5:GND:power_in Q1.3:S:passive Q2.3:S:passive Q3.3:E:passive J3.3",
    };
    const parts = (lib: string, ...refs: string[]) => refs.map((ref) => [ref, { lib }] as const);
    const libs = [
      ...parts("Device:Q_NMOS", "Q1", "Q2"),
      ...parts("Device:D", "D1", "D2"),
      ...parts("Device:Q_NPN", "Q3"),
    ];
    const netlist = netlistOf(nets, Object.fromEntries(libs));
    const blocksWith = (named: Record<string, string[]>) => {
      const functions = Object.entries(named).map(([id, refs]) => ({ id, name: id, refs }));
      const { blocks } = boardModel({ netlist, ...modelsOf(netlist), brief: { functions } as Brief });
      return blocks.map(({ id, refs }) => `${id}: ${refs.join(" ")}`);
    };
    const blocks = ["u1: U1 Y1", "j1: D1 J1 Q1", "j2: D2 J2 Q2", "j3: C3 J3 Q3 R3"];
    expect(blocksWith({})).toEqual(blocks);
    expect(blocksWith({ lock: ["Q1", "Q2"], flyback: ["D1", "D2"], crystal: ["Y1"], inputs: ["J1", "J2"] })).toEqual(
      blocks,
    );
    expect(blocksWith({ preamp: ["C3", "Q3", "R3"] })).toContain("preamp: C3 Q3 R3");
  });

  it("never share an id", () => {
    const functions = ["u1", "u2"].map((id, i) => ({ id, name: id, refs: [`J${i + 1}`] }));
    const { blocks } = boardModel({ netlist: GADGET, t, roles, rows, brief: { functions } as Brief });
    expect(blocks.map(({ id }) => id)).toEqual(["u1", "u2", "u1_2", "u2_2", "u3"]);
  });

  it("match the copies of a sheet by their symbols", () => {
    const on = (sheet: string, symbol: string) => ({
      sheetName: `/${sheet}/`,
      sheetFile: "io.kicad_sch",
      path: `/${sheet}/${symbol}`,
    });
    const parts = { U1: on("A", "u"), R1: on("A", "r"), R2: on("A", "s"), U2: on("B", "u"), R3: on("B", "s") };
    expect(modelsOf(netlistOf({ N: "U1.1 U2.1 R1.1 R2.1 R3.1" }, parts)).model.copies).toEqual([
      {
        id: "io",
        file: "io.kicad_sch",
        blocks: ["a", "b"],
        rows: [
          ["R1", null],
          ["R2", "R3"],
          ["U1", "U2"],
        ],
        anchors: ["U1", "U2"],
      },
    ]);
  });
});
