/*
 * Checks how proposeClasses sorts the nets of a board into classes (ground, power, switching,
 * clock, pair, RF and so on) and sizes their copper. Most tests build a small netlist from strings
 * of pins, run the classifier and compare ids, kinds, nets or evidence as plain text. Tests with a
 * Brief add diagrams and functions, from which briefCurrents takes the amperes that turn into
 * widths. The two tests at the end leave the describe block: one takes the formulas of ipc by
 * themselves, the other takes a proposal through classProposal and checkPhase. The order of
 * classes and the wording of evidence are part of what is compared, so a change to either breaks
 * rows here.
 */
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { checkPhase } from "@gavrovesk/hub/layout/checks";
import { briefCurrents, type ClassInput, proposeClasses, railVolts } from "@gavrovesk/hub/layout/classify";
import { classProposal, type LayoutFacts } from "@gavrovesk/hub/layout/context";
import { classWidth, ipcSpacing, ipcWidth, touchSpacing, viaCurrent, widthForKind } from "@gavrovesk/hub/layout/ipc";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { powerChain } from "@gavrovesk/hub/layout/powerchain";
import { boardRules } from "@gavrovesk/hub/layout/walk/project";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { describe, expect, it } from "vitest";
import { boardOf, track } from "../../../kicad/test/copper.js";
import { factsOf, planOf, row } from "./checked.js";
import { GADGET, modelsOf, netlistOf } from "./circuit.js";

/**
 * Each name becomes a net between pin i of U1 and pin i of U2, with no pin function, type or part
 * behind it. That leaves the name as the thing that differs from net to net, so a table built on
 * this tests the rules for names apart from those for circuits.
 */
const wires = (...names: string[]) => netlistOf(Object.fromEntries(names.map((name, i) => [name, `U1.${i} U2.${i}`])));
/**
 * Flattens a class to "id kind kicad ohms net net ...", with "-" where there is no target
 * impedance. A CAN pair thus reads "can diff CAN 120 CAN_H CAN_L". Confidence, evidence, current
 * and width are not in the row, so tests that care for those read the classes directly.
 */
const rowsOf = (input: ClassInput) =>
  proposeClasses(input).classes.map(({ id, kind, kicad, nets, target }) =>
    [id, kind, kicad, target?.ohms ?? "-", ...nets].join(" "),
  );

describe("proposed classes", () => {
  // The leading three lines of evidence are compared, because a class has one line for each net
  // and then lines on its target. The rf class has one net, so its target stands second; usb has
  // two nets, so it stands third. Confidence follows the source: a supply pin gives "high", a
  // rail's name alone "low".
  it("tell each net's kind, and the evidence for it", () => {
    // SPARE is in the netlist but must not come out among the classified nets, so a caller can't
    // take the list of nets here for the whole netlist.
    const { classes, nets } = proposeClasses({ netlist: GADGET });
    expect(nets).not.toContain("SPARE");
    expect(classes.map(({ id, confidence, evidence }) => [id, confidence, ...evidence.slice(0, 3)])).toEqual([
      ["gnd", "high", "GND: named GND"],
      ["pwr_3v3", "high", "+3V3: supply pins U1.1 VDD, U1.2 VDDA, U3.1 VCC"],
      ["pwr_12v", "low", "+12V: named like a rail (+12V); confirm from the datasheets"],
      ["pwr_vin", "high", "VIN: supply pins U2.1 VIN"],
      ["sw_u2", "high", "SW: U2.2 SW with L1"],
      ["rf", "high", "FEED: U3.4 ANT", "Target: RF feed 50 Ω ±10%"],
      [
        "usb",
        "high",
        "/USB_D-: pair USB_D+ / USB_D- (USB 2.0)",
        "/USB_D+: pair USB_D+ / USB_D- (USB 2.0)",
        "Target: USB 2.0 90 Ω ±15%",
      ],
      ["clock", "high", "Net-(U1-XIN): Y1.1 ()"],
      ["analog", "medium", "Net-(U2-FB): U2.4 FB"],
      [
        "signal",
        "medium",
        "/SCL: nothing tells of another kind",
        "/SDA: U3.2 SDA",
        "Net-(D3-A): nothing tells of another kind",
      ],
    ]);
  });

  // Names alone decide here, and small differences matter. AGND takes the id gnd when no plain GND
  // is there, while HGND beside GND gets a class of its own. The two halves of a pair must share
  // their sheet: /a/X_p and /a/X_n pair, /a/X_P and /b/X_N stay signals. A rail's name with a word
  // of control in it, such as 3V3_EN, PG_3V3 or VBUS_OK, is no supply, yet 24V_CTRL and HV_BUS
  // are.
  it.each([
    [
      ["GND", "HGND", "GNDS"],
      ["gnd ground Default - GND", "gnd_h ground Default - HGND", "gnd_s ground Default - GNDS"],
    ],
    [
      ["AGND", "GND_ISO", "VSS"],
      ["gnd ground Default - AGND", "gnd_iso ground Default - GND_ISO", "gnd_vss ground Default - VSS"],
    ],
    [["GNDA", "GNDD", "GNDPWR", "GNDREF"], ["gnd ground Default - GNDA GNDD GNDPWR GNDREF"]],
    [
      ["CAN_H", "CAN_L", "/a/X_p", "/a/X_n"],
      ["can diff CAN 120 CAN_H CAN_L", "diff diff DIFF - /a/X_n /a/X_p"],
    ],
    [["RS485_A", "RS485_B", "RS485_Y", "RS485_Z"], ["rs485 diff RS485 120 RS485_A RS485_B RS485_Y RS485_Z"]],
    [["DMX_P", "DMX_N"], ["rs485 diff RS485 120 DMX_N DMX_P"]],
    [["SFP0_TX_P", "SFP0_TX_N"], ["sfp diff SFP 100 SFP0_TX_N SFP0_TX_P"]],
    [["/a/X_P", "/b/X_N", "PG_3V3", "3V3_EN"], ["signal signal Default - /a/X_P /b/X_N 3V3_EN PG_3V3"]],
    [
      ["SWCLK", "SCK", "I_SENSE"],
      ["clock clock Default - SCK", "clock_debug clock Default - SWCLK", "analog analog Default - I_SENSE"],
    ],
    [
      ["CLK_EN", "PCIE.nCLKREQ", "PI_nLED_PWR", "PWR_BUT"],
      ["signal signal Default - CLK_EN PCIE.nCLKREQ PI_nLED_PWR PWR_BUT"],
    ],
    [
      ["PWRKEY", "POWER_GOOD", "VBUS_OK", "VIN_SEL", "BATT_LOW", "CAN_BUS", "PWR_IN", "24V_CTRL", "HV_BUS"],
      [
        ...["pwr_24v_ctrl power PWR_24V_CTRL - 24V_CTRL", "pwr_hv_bus power PWR_HV_BUS - HV_BUS"],
        ...["pwr_pwr_in power PWR_PWR_IN - PWR_IN"],
        "signal signal Default - BATT_LOW CAN_BUS POWER_GOOD PWRKEY VBUS_OK VIN_SEL",
      ],
    ],
  ])("go by names: %j", (names, rows) => {
    // The whole list is compared, so a name that slips into an additional class fails the row as
    // well as one in the wrong class.
    expect(rowsOf({ netlist: wires(...names) })).toEqual(rows);
  });

  // Both pins have the type power_in on the same connector, and each net has a capacitor. The
  // function SHIELD has to outweigh the type, or the metal would get a power class and a width for
  // a current that it doesn't carry.
  it("take a connector's metal for no supply, whatever its symbol says", () => {
    const netlist = netlistOf({ METAL: "J1.5:SHIELD:power_in C1.1", VBUS: "J1.1:VBUS:power_in C1.2" });
    expect(rowsOf({ netlist })).toEqual([
      expect.stringMatching(/^pwr_vbus power .* VBUS$/),
      "signal signal Default - METAL",
    ]);
  });

  // Both cases have the same HEAT net, with U1's VH- pin typed as a power input, Q1's drain and a
  // diode to +5V. Alone, it is what Q1 switches, and the low confidence asks for its current. With
  // a fuse from +3V3 it is a supply after all, at high confidence.
  it.each([
    ["a heater's end that a transistor draws down", {}, "load_q1 low"],
    ["what a supply comes to all the same", { "+3V3": "F1.1 U2.1:VDD:power_in" }, "pwr_heat high"],
  ])("tell %s by its parts, not by a pin that the symbol calls a power input", (_, more, expected) => {
    // The second case needs F1 on both sides: its own +3V3 net brings F1.1, and the condition here
    // adds F1.2 to HEAT. Without that the fuse would end nowhere and the two cases would be the
    // same circuit around HEAT.
    const nets = {
      "+5V": "J1.1 U1.2:VH+:power_in D1.2:K",
      HEAT: `U1.5:VH-:power_in Q1.3:D D1.1:A${"+3V3" in more ? " F1.2" : ""}`,
      GND: "J1.2 Q1.2:S",
    };
    const { classes } = proposeClasses({ netlist: netlistOf({ ...nets, ...more }) });
    // Finds the class by the net and not by its place in the list, since the additional rail of
    // the second case shifts the order.
    expect(classes.flatMap((each) => (each.nets.includes("HEAT") ? `${each.id} ${each.confidence}` : []))).toEqual([
      expected,
    ]);
  });

  // XTAL_IN has no pin on the crystal; it becomes a clock by way of L1, which stands between it
  // and Y_IN. The lines LED and LED_A on either side of R1 show that a part in series makes no
  // clock where no crystal is near.
  it("take a crystal's line for a clock on both sides of what is in series with it", () => {
    const netlist = netlistOf({
      XTAL_IN: "U1.1 L1.1",
      Y_IN: "L1.2 Y1.1 C1.1",
      XTAL_OUT: "U1.2 Y1.2 C2.1",
      LED: "U1.3 R1.1",
      LED_A: "R1.2 D1.1",
      GND: "C1.2 C2.2 D1.2",
    });
    // Drops the first row, which is the ground class, so the list starts at the clock.
    expect(rowsOf({ netlist }).slice(1)).toEqual([
      "clock clock Default - XTAL_IN XTAL_OUT Y_IN",
      "signal signal Default - LED LED_A",
    ]);
  });

  // Near twins stand side by side here. BUCK and LINEAR both have an output, a coil and a diode,
  // but LINEAR has capacitor C1 on the same net, and a switch node would not be held still like
  // that. DIVIDED and LED_ROW both leave an ADC port by a resistor, but DIVIDED has one to ground
  // and another beside it, which makes a voltage to read.
  it("take a plain output with a coil and a catch diode for a switch node, and a port for an analog pin only with a voltage to read", () => {
    // INVERTER's diode goes to -12V and not to ground, so a catch diode has to be known by the
    // node it sits on and not by a ground at its other end. MEASURED counts as analog because an
    // output drives the port; LISTENED joins two ports that may both be digital.
    const netlist = netlistOf({
      BUCK: "U1.2:OUT:output L1.1 D1.1",
      INVERTER: "U7.2:OUT:output L3.1 D3.1",
      "-12V": "U7.3:GND:power_in D3.2",
      LINEAR: "U2.2:OUT:output L2.1 D2.1 C1.1",
      LISTENED: "U3.1:PA7/ADC7:bidirectional U4.1:A2:bidirectional",
      "I2C.SCL": "U3.3:SCLK U4.2",
      VBUS_MON_UP: "U3.4 U4.3",
      MEASURED: "U3.2:PA6/ADC6:bidirectional U5.1:OUT:output",
      MISO: "U3.5:PA3/AIN1:bidirectional U6.1:DOUT:output",
      VALVE: "U3.6:PA2/AIN0:bidirectional Q1.1:G R1.1",
      DIVIDED: "U3.7:PA31/AIN7:bidirectional R2.1 R3.1",
      LED_ROW: "U3.8:PA3/ADC3:bidirectional R4.1 J2.1",
      SWITCHED: "K1.11 J1.1",
      GND: "D1.2 D2.2 C1.2 R1.2 R2.2 J2.2",
    });
    const { classes } = proposeClasses({ netlist });
    expect(classes.map(({ id, nets }) => [id, ...nets].join(" "))).toEqual([
      "gnd GND",
      "pwr_12v -12V",
      "relay SWITCHED",
      "sw_u1 BUCK",
      "sw_u7 INVERTER",
      "analog DIVIDED MEASURED",
      "signal I2C.SCL LED_ROW LINEAR LISTENED MISO VALVE VBUS_MON_UP",
    ]);
    // A relay's contact tells nothing of what it switches, so the class is a question to the
    // designer and must not look settled.
    expect(classes.find(({ id }) => id === "relay")?.confidence).toBe("low");
  });

  // FAN_SW and GUARDED both join a transistor, a coil and a diode, so the parts alone can't tell
  // them apart. Q1's gate is driven from the output OUTA through R1. Q2's gate goes to ground
  // through R2, so Q2 stays on and merely guards the supply. Past the coil, /FAN- carries the
  // load's current but no longer switches, hence high-current.
  it("take for a switch node what a driven transistor, a coil and a catch diode join, but not a supply's guard before its filter", () => {
    const netlist = netlistOf({
      "+24V": "J1.1 D1.1:K U1.1:VIN:power_in L2.2 C2.1",
      "/FAN-": "J1.2 L1.2",
      "/FAN_SW": "L1.1 D1.2:A Q1.2:D",
      "/FAN_G": "Q1.1:G R1.1",
      "/FAN_DRV": "R1.2 U1.2:OUTA:output",
      "/GUARDED": "Q2.2:D L2.1 D2.1:K",
      "/GUARD_G": "Q2.1:G R2.1",
      "/RAW": "J2.1 Q2.3:S",
      GND: "Q1.3:S J2.2 R2.2 D2.2:A C2.2 U1.3:GND:power_in",
    });
    expect(rowsOf({ netlist }).filter((row) => /FAN-|FAN_SW|GUARDED/.test(row))).toEqual([
      expect.stringMatching(/^pwr_\w+ power .*GUARDED$/),
      "load_q1 high-current LOAD_Q1 - /FAN-",
      "sw_q1 switching SW_Q1 - /FAN_SW",
    ]);
  });

  // VBAT_S lies between R1 from VBAT and R2 to ground, so it is a divided voltage that a port
  // reads, in spite of its name. VDD_PULL also sits on a port, but two resistors hang on it, and
  // it counts as a supply. LED_PWR feeds a single resistor from a port and stays a signal.
  it("take a supply's divided voltage for no supply, nor a signal that is called after power, but what a chip feeds resistors from", () => {
    const netlist = netlistOf({
      VBAT_S: "U1.1:PA0 R1.2 R2.1",
      VDD_PULL: "U1.2:PA1 R3.1 R4.1",
      "+5V_LED": "U1.3:OUT:output R5.1 R6.1",
      LED_PWR: "U1.4:PA2:bidirectional R7.1",
      VBUS_PWR: "J2.1 R8.1",
      VBAT: "J1.1 R1.1",
      GND: "J1.2 R2.2 R6.2",
    });
    expect(rowsOf({ netlist }).filter((row) => /VBAT_S|VDD|5V|_PWR/.test(row))).toEqual([
      "pwr_5v_led power PWR_5V_LED - +5V_LED",
      "pwr_vbus_pwr power PWR_VBUS_PWR - VBUS_PWR",
      "pwr_vdd_pull power PWR_VDD_PULL - VDD_PULL",
      "analog analog Default - VBAT_S",
      "signal signal Default - LED_PWR",
    ]);
  });

  // The flag supply stands for a power symbol in the schematic and outweighs the lack of any hint
  // in the name. MOTOR becomes power at medium confidence by it alone. LINE could be the mains and
  // drops to low. Earth_Protective has the flag too, and must not get a power class.
  it("take power symbols for supplies, but for earths, and ask what those of the mains carry", () => {
    const { nets, parts } = wires("MOTOR", "Earth_Protective", "LINE");
    const netlist = { parts, nets: nets.map((net) => ({ ...net, supply: true as const })) };
    expect(proposeClasses({ netlist }).classes.map(({ id, confidence }) => [id, confidence])).toEqual([
      ["pwr_line", "low"],
      ["pwr_motor", "medium"],
      ["signal", "medium"],
    ]);
  });

  // A bead passes on what its other side is. FB1 starts at +3V3, so VDISP is a supply, and the
  // fuse F1 carries that on to BACKLIGHT: two steps from the rail. FB2 joins LINE and IO, neither
  // of them a supply, so both stay signals.
  it("take what lies behind a ferrite bead on a supply for one, too", () => {
    const netlist = netlistOf({
      "+3V3": "U1.1:VDD:power_in FB1.1",
      BACKLIGHT: "F1.2 J5.4",
      VDISP: "FB1.2 J5.2 C22.1 F1.1",
      LINE: "FB2.1 J5.3",
      IO: "FB2.2 U1.2",
    });
    expect(rowsOf({ netlist }).filter((row) => /VDISP|LINE|BACK/.test(row))).toEqual([
      expect.stringMatching(/^pwr_backlight power .* BACKLIGHT$/),
      expect.stringMatching(/^pwr_vdisp power .* VDISP$/),
      expect.stringMatching(/^signal .* IO LINE$/),
    ]);
  });

  // The balun FL1 has the receiving pair on one side and the antenna on the other, so which pin a
  // net meets decides its class. RFO leads from the chip to the chip's side and joins the pair's
  // class; the single-ended nets towards the antenna are the 50 Ω ones.
  it("take what else leads from a radio to its balun for a line like its pair, also behind the match", () => {
    // Nets given in "more" are added to a radio that has its pair, antenna and ground already. The
    // filter keeps rows with RF or SDA in them, so the supply VR_PA and the ground stay out of the
    // comparison. SDA is there to show that an ordinary line on the same chip is left alone.
    const radio = (more: Record<string, string>) =>
      rowsOf({
        netlist: netlistOf(
          {
            ...{ RFI_P: "U1.1 FL1.1", RFI_N: "U1.2 FL1.2", ANT: "FL1.4 AE1.1", GND: "FL1.5 U1.9", SDA: "U1.7 U2.1" },
            ...more,
          },
          { FL1: { footprint: "RF_Converter:Balun" }, AE1: { lib: "Device:Antenna" } },
        ),
      }).filter((row) => /RF|SDA/.test(row));
    const others = ["rf rf RF_50 50 ANT", "signal signal Default - SDA"];
    expect(radio({ RFO: "U1.3 FL1.3 L1.1", VR_PA: "U1.4:VR_PA:power_out L1.2" })).toEqual([
      others[0],
      "diff diff DIFF - RFI_N RFI_P RFO",
      others[1],
    ]);
    // The match splits the line in two: RFO ends at C1 and RFO_M goes on to the balun. Both halves
    // have to land in the pair's class, or the two sides of one capacitor would be routed by
    // different rules.
    expect(radio({ RFO: "U1.3 C1.1", RFO_M: "C1.2 FL1.3" })).toEqual([
      others[0],
      "diff diff DIFF - RFI_N RFI_P RFO RFO_M",
      others[1],
    ]);
    // TX_F leaves the balun on the other side and reaches the switch's pin RF1 through C1, so both
    // halves are 50 Ω lines. RX_F leaves the same balun but ends at a pin called OTHER, which
    // gives no reason for RF, and so it stays a signal.
    const switched = { RFO: "U1.3 FL1.3", TX_F: "FL1.8 C1.1", TX_SW: "C1.2 U3.1:RF1", RX_F: "FL1.6 U3.3:OTHER" };
    expect(radio(switched), "an antenna's switch on the other side").toEqual([
      "rf rf RF_50 50 ANT TX_F TX_SW",
      "diff diff DIFF - RFI_N RFI_P RFO",
      "signal signal Default - RX_F SDA",
    ]);
  });

  // The antenna's own value comes first. Whip has no frequency in it, so the requirements are
  // asked: REQ-1 gives the upper end of 863 to 870 MHz, and the 48 MHz of REQ-2 is passed over
  // because it belongs to a processor.
  it("take a radio's frequency from its antenna, and else from what the Brief asks of the radio", () => {
    const texts = ["LoRa in the band of 863 to 870 MHz", "A processor of 48 MHz"];
    const requirements = texts.map((text, i) => ({ id: `REQ-${i + 1}`, text }));
    const rate = (value: string) => {
      const netlist = netlistOf({ FEED: "U1.1 AE1.1" }, { AE1: { lib: "Device:Antenna", value } });
      // The Brief is cut down to the fields this test has a use for, and the double cast lets that
      // pass the type checker. Code that starts to read another field of the Brief would meet
      // undefined here.
      const brief = { diagrams: [], functions: [], requirements } as unknown as Brief;
      return proposeClasses({ netlist, brief }).classes.map((row) => [row.rate, row.evidence.at(-1)]);
    };
    expect(rate("Chip 2.4 GHz")).toEqual([["2.4 GHz", "Frequency: 2.4 GHz, as AE1 tells"]]);
    // A comma is either a decimal mark or a divider of a list. "2,4 GHz" and "868,3 MHz" are
    // single numbers, 2.4 and 868.3, while "433,868,915 MHz" names three bands, of which 915 is
    // taken and not 433868915.
    const commas = ["2,4 GHz", "868,3 MHz", "433,868,915 MHz"].map((value) => rate(value)[0]![0]);
    expect(commas).toEqual(["2.4 GHz", "868.3 MHz", "915 MHz"]);
    expect(rate("Whip")).toEqual([["870 MHz", "Frequency: 870 MHz, as REQ-1 tells"]]);
  });

  // The footprint's name stands in for a known library symbol. SMA and UFL are found inside longer
  // names, but D_SMA must not match, since there the same letters name a diode's case. A connector
  // that tells nothing, CONN-1290, leaves it to the net: GSM_ANT makes it RF, LINE does not.
  it.each([
    ["acme:SMA_Amphenol_132289_EdgeMount", "LINE", "rf"],
    ["acme:UFL-R-SMT", "LINE", "rf"],
    ["acme:CONN-1290", "GSM_ANT", "rf"],
    ["acme:CONN-1290", "LINE", "signal"],
    // A diode's package.
    ["acme:D_SMA", "LINE", "signal"],
  ])("know a line to an antenna's socket in a company's own library: %s on %s", (footprint, net, kind) => {
    const netlist = netlistOf({ [net]: "J1.1 C1.1", NEXT: "C1.2 R1.1" }, { J1: { footprint } });
    // The pattern is anchored and ends in a space, so it matches the class's id as a whole word
    // and not some net's name further along the row.
    expect(rowsOf({ netlist }).find((row) => row.includes(net))).toMatch(RegExp(`^${kind} `));
  });

  // Both nets run from a chip to an antenna symbol, and the library name is what sets them apart.
  // A loop is a coil that a circuit tunes, so giving it a 50 Ω target would set a width that means
  // nothing for it.
  it("take a tag's coil for no 50 Ω line", () => {
    const antennas = { AE1: { lib: "Device:Antenna" }, AE2: { lib: "Device:Antenna_Loop" } };
    const netlist = netlistOf({ FEED: "U1.1 AE1.1", COIL: "U2.1 AE2.1" }, antennas);
    expect(rowsOf({ netlist })).toEqual(["rf rf RF_50 50 FEED", "signal signal Default - COIL"]);
  });

  // The filter U2 has pins named IN and OUT, as a regulator has. Taken for a converter, it would
  // turn MATCHED and FEED into supplies and cut the antenna off from the radio. The line has to be
  // followed from AE1 through U2 and L1 back to the pin RF1.
  it("take a radio's line for one on both sides of a filter, whose IN is no supply", () => {
    const nets = { LINE: "U1.1:RF1:bidirectional L1.1", MATCHED: "L1.2 U2.1:IN", FEED: "U2.3:OUT AE1.1" };
    const parts = { U2: { lib: "RF_Filter:BFCN-1445" }, AE1: { lib: "Device:Antenna" } };
    const netlist = netlistOf({ ...nets, GND: "U1.9:VSS:power_in U2.2:GND" }, parts);
    expect(rowsOf({ netlist })).toContain("rf rf RF_50 50 FEED LINE MATCHED");
  });

  // The walk starts at the coaxial socket and has to cross chips whose symbols tell nothing but
  // pin names. From ANT it passes through U1 to ANT2 and on to SUM, and by the loop of U3 and U4
  // over PORT, OUT, IN and BRANCH. RX and COMMON hang on the same two chips and stay signals.
  it("follow a radio's line past the capacitors between switches, filters and amplifiers of somebody's own symbols", () => {
    // SETS leads to a pin called RF1, but at U3 it is the input V1, which sets the switch, so it
    // is no RF line. U6 also has IN and OUT with capacitors beside them; it is there to show that
    // a regulator is not walked through as if it were an amplifier. The inner spreads merely group
    // the nets of one chain.
    const nets = {
      FEED: "J1.1 C1.1",
      ...{
        ANT: "C1.2 U1.1:ANT:bidirectional",
        RX: "U1.2:RX:bidirectional C2.1",
        COMMON: "C2.2 U2.1:COM:bidirectional",
      },
      ...{ LINK: "U1.3:ANT2:bidirectional C6.1", SUM: "C6.2 U2.2:SUM:bidirectional" },
      ...{ PORT: "U3.1:RFC:bidirectional C3.1", OUT: "C3.2 U4.1:OUT:output", IN: "U4.2:IN:bidirectional C4.1" },
      ...{ BRANCH: "C4.2 U3.2:J1:bidirectional", SETS: "U3.3:V1:input U5.1:RF1:bidirectional" },
      ...{ VIN: "J2.1 C5.1 U6.1:IN", VOUT: "U6.2:OUT:power_out C7.1", GND: "C5.2 C7.2 U6.3:GND" },
    };
    const rows = rowsOf({ netlist: netlistOf(nets, { J1: { footprint: "Connector_Coaxial:SMA" } }) });
    expect(rows.filter((row) => /^(?:rf|signal) /.test(row))).toEqual([
      "rf rf RF_50 50 ANT BRANCH FEED IN LINK OUT PORT SUM",
      "signal signal Default - COMMON RX SETS",
    ]);
  });

  // The socket is the same BNC in each row, so what hangs behind it decides. A probe's line
  // through 1 MΩ or 100 Ω into an amplifier is analog. A 50 Ω resistor to ground or a 75 Ω one in
  // series with an output speaks for a cable. The column after RF_50 is "-" unless a radio's pin
  // is found, so a socket alone sets no target impedance.
  it.each([
    ["an electrode's amplifier", { PROBE: "J1.1 R1.1", IN: "R1.2 U1.3:+" }, "analog analog Default - IN PROBE"],
    ["its reference", { PROBE: "J1.1 R4.1", REF: "R4.2 U1.3:-" }, "analog analog Default - PROBE REF"],
    ["a terminated input", { LINE: "J1.1 R2.1 U1.3:+" }, "rf rf RF_50 - LINE"],
    ["an output that drives a cable", { LINE: "J1.1 R3.1", OUT: "R3.2 U1.3:-" }, "rf rf RF_50 - LINE"],
    ["a radio", { LINE: "J1.1 C1.1 R1.1", CHIP: "C1.2 U2.1:ANT", LEVEL: "R1.2 U1.3:+" }, "rf rf RF_50 50 CHIP LINE"],
    ["what has no name for it", { LINE: "J1.1 U3.1:P1" }, "rf rf RF_50 - LINE"],
  ])("take a socket's line for what stands on it: %s", (_, nets, expected) => {
    const parts = {
      J1: { footprint: "Connector_Coaxial:BNC" },
      R1: { value: "1M" },
      R2: { value: "50R" },
      R3: { value: "75R" },
      R4: { value: "100" },
    };
    // R2 ends at ground in each row, but its other end is wired in the terminated one alone, so
    // elsewhere it has no effect on LINE.
    const netlist = netlistOf({ ...nets, GND: "R2.2 U1.4" }, parts);
    expect(rowsOf({ netlist })).toContain(expected);
  });

  // The name of a class that the designer made is kept as it is in the kicad column, while the
  // kind still comes from the net: GND in HighSpeed stays ground. A number in the name becomes the
  // target, so 50ohm gives 50, 90Ohm-diff_CSI gives 90 and 100R gives 100. my_RF has no number and
  // gets "-".
  it("keep the design's own KiCad classes", () => {
    const given = {
      ...{ GND: "HighSpeed", RF_OUT: "50ohm", A: "Interface", B: "my_RF", LVDS_P: "100R", LVDS_N: "100R" },
      ...{ CSI_P: "90Ohm-diff_CSI", CSI_N: "90Ohm-diff_CSI" },
    };
    // Each net lists two classes, its own and then Default. The specific one has to win, or all
    // rows would come out as Default.
    const kicadClasses = new Map(Object.entries(given).map(([net, name]) => [net, [name, "Default"]]));
    expect(rowsOf({ netlist: wires(...kicadClasses.keys()), kicadClasses })).toEqual([
      "highspeed ground HighSpeed - GND",
      "my_rf rf my_RF - B",
      "rf_50ohm rf 50ohm 50 RF_OUT",
      "diff_90ohm_diff_csi diff 90Ohm-diff_CSI 90 CSI_N CSI_P",
      "diff_100r diff 100R 100 LVDS_N LVDS_P",
      "interface signal Interface - A",
    ]);
  });

  // A single KiCad class, Power, holds supplies, a ground and a switch node. It is split by kind
  // into power, power_ground and power_switching, which all keep Power in the kicad column. Nets
  // without a class of the design's own, AGND and MCLK, go to Default beside GND and XIN of the
  // same kinds.
  it("take the kind of a KiCad class's nets from the design", () => {
    const netlist = netlistOf({
      "+3V3": "U1.1:VDD:power_in L1.2",
      "+5V": "U2.2:VIN:power_in J1.1",
      SW: "U2.3:SW:power_out L1.1",
      GND: "U1.2 U2.4 J1.2",
      AGND: "U1.3 U2.5",
      RF_3V3: "U3.1:VCC:power_in FB1.1",
      HT: "R1.1 J2.1",
      XIN: "U1.4 Y1.1",
      MCLK: "U1.5 U2.7",
    });
    const kicad = {
      "+3V3": "Power",
      "+5V": "Power",
      SW: "Power",
      GND: "Power",
      HT: "Power",
      RF_3V3: "PWR_RF_3V3",
      XIN: "Clock",
    };
    const kicadClasses = new Map(Object.entries(kicad).map(([net, name]) => [net, [name]]));
    // The need of at least 2 A belongs to U2, whose coil L1 leads from SW to +3V3. It exceeds the
    // 1 A that the diagram writes at 3V3, and a class has to suit the largest current among its
    // nets, not the 5 mA of HT.
    const needs = [{ param: "I_out", op: null, min: 2, max: null, unit: "A", text: null }];
    const brief = {
      diagrams: [{ id: "tree", mermaid: 'a -->|"5V · 1 A"| b -->|3V3 · 1 A| c -->|HT · 5 mA| d' }],
      functions: [{ id: "buck", name: "Buck", refs: ["U2"], needs }],
    };
    const { classes } = proposeClasses({ netlist, kicadClasses, brief: brief as unknown as Brief });
    // Both power and power_switching come to 0.8 mm, and they share the KiCad class Power. For a
    // switch node at 2 A that is the figure that widthForKind gives in the sizing test below. The
    // grounds, the clocks and RF_3V3 have no width, since no current is known for them.
    expect(classes.map(({ id, kind, kicad, nets, width }) => [id, kind, kicad, nets.join(" "), width])).toEqual([
      ["gnd", "ground", "Default", "AGND", null],
      ["power_ground", "ground", "Power", "GND", null],
      ["power", "power", "Power", "+3V3 +5V HT", 0.8],
      ["pwr_rf_3v3", "power", "PWR_RF_3V3", "RF_3V3", null],
      ["power_switching", "switching", "Power", "SW", 0.8],
      ["clock", "clock", "Default", "MCLK", null],
      ["clock_clock", "clock", "Clock", "XIN", null],
    ]);
    expect(classes[1]!.evidence).toEqual(["GND: KiCad class Power; named GND"]);
  });

  // Two guards on widths for classes that exist already. Main is drawn at 1 mm and 1 A would need
  // 0.5 mm, so it keeps 1 mm: a proposal may not thin out what the designer chose. Power holds
  // +3V3 with a known 1 A and +1V8 with none, and a width from one of them would seem to cover
  // both, so current and width stay null.
  it("size no KiCad class of the design's own narrower than it is, nor by one of its supplies alone", () => {
    const netlist = netlistOf({ "+5V": "U1.1 U2.1:VIN", "+3V3": "U1.2:VDD U2.2", "+1V8": "U1.3:VDD U2.3" });
    const kicadClasses = new Map([
      ["+5V", ["Main"]],
      ["+3V3", ["Power"]],
      ["+1V8", ["Power"]],
    ]);
    const brief = { diagrams: [{ id: "tree", mermaid: "a -->|5V · 1 A| b -->|3V3 · 1 A| c" }], functions: [] };
    const classWidths = new Map([["Main", 1]]);
    const { classes } = proposeClasses({ netlist, kicadClasses, classWidths, brief: brief as unknown as Brief });
    expect(classes.map(({ id, current, width, evidence }) => [id, current, width, evidence.at(-1)])).toEqual([
      [
        ...["main", 1, 1],
        "Current 1 A from Brief tree: 5V · 1 A; a supply's 1 mm per ampere, up to 0.5 mm: 0.5 mm; KiCad class Main keeps its 1 mm",
      ],
      ["power", null, null, "Brief tree: 3V3 · 1 A, but no current for +1V8"],
    ]);
  });

  // The way in is followed part by part from the connector or battery to the chip's supply pin,
  // and the evidence names the parts passed. It branches behind F1: one arm goes by D4 to U1, the
  // other by L1 and D7 to U3. The confidence drops to low wherever a transistor stands between the
  // net and its supply, as the current then depends on a load the netlist doesn't show.
  it("are power from the terminal to the converter, and ask for the current of what a transistor switches", () => {
    // Many nets are here to be refused. BUTTON touches the supply through a switch as BT1 does,
    // but ends at a port. ALARM has a transistor and a terminal, but a pull-up R1 makes it a line.
    // CLAMPED meets the supply through D6 alone. SHUNT counts, since R6 is 50 mΩ and all of Q4's
    // current goes through it.
    const netlist = netlistOf(
      {
        "Net-(J1-Pin_1)": "J1.1 F1.1 D5.1",
        "Net-(D4-A)": "F1.2 D4.2:A C1.1 R4.1 L1.1",
        "Net-(D7-A)": "L1.2 D7.2:A",
        "Net-(U3-VI)": "D7.1:K U3.1:VI:power_in",
        "Net-(U2-PA2)": "R4.2 R5.1 U2.5:PA2",
        "Net-(U1-VIN)": "D4.1:K U9.1:IN U1.1:VIN:power_in D2.1:K Q2.1:S D3.1 D6.1:K SW1.2 SW2.2 Q5.2:S R7.1",
        "Net-(J6-Pin_1)": "J6.1 Q5.3:D",
        "Net-(Q5-G)": "Q5.1:G R7.2 U2.8:PA5",
        "Net-(BT1-+)": "BT1.1:+ SW1.1",
        BUTTON: "SW2.1 J4.6 U2.7:PA4",
        "Net-(J2-Pin_1)": "J2.1 Q1.3:D D2.2:A",
        "Net-(J3-Pin_1)": "J3.1 Q2.3:D",
        "Net-(J5-Pin_1)": "J5.1 Q4.3:D",
        SHUNT: "Q4.2:S R6.1 U2.6:PA3",
        ALARM: "J4.1 Q3.3:C R1.1",
        SENSE: "J4.2 R2.1",
        GATE: "Q1.1:G U2.1 J4.3",
        GND: "J1.2 Q1.2:S Q3.2:E C1.2 U2.2:GND D5.2 R5.2 R6.2",
        "+5V": "R1.2 U2.3:VCC:power_in",
        LAMP: "D3.2 J4.4",
        CLAMPED: "D6.2:A J4.5 R3.1",
        "Net-(U2-PA1)": "R3.2 U2.4:PA1",
      },
      { D3: { lib: "Device:LED" }, D5: { value: "SMBJ24A" }, R6: { value: "50m" }, U9: { value: "TVS3300DRV" } },
    );
    const { classes } = proposeClasses({ netlist });
    // Takes the first line of evidence for each power class, in the order of the classes. Nets of
    // other kinds fall away here, so a signal wrongly taken for power shows up as a line too many.
    expect(
      classes.flatMap(({ kind, confidence, evidence }) => (kind === "power" ? `${confidence} ${evidence[0]}` : [])),
    ).toEqual([
      "high +5V: supply pins U2.3 VCC",
      "high Net-(BT1-+): on the way BT1 → SW1 → U1",
      "medium Net-(D4-A): on the way J1 → F1 → D4 → U1",
      "high Net-(D7-A): on the way J1 → F1 → L1 → D7 → U3",
      "high Net-(J1-Pin_1): on the way J1 → F1 → D4 → U1",
      "low Net-(J2-Pin_1): Q1 switches it to J2; confirm its current",
      "low Net-(J3-Pin_1): on the way J3 → Q2 → U1; confirm its current",
      "low Net-(J5-Pin_1): Q4 switches it to J5; confirm its current",
      "low Net-(J6-Pin_1): Q5 switches it to J6; confirm its current",
      "low SHUNT: carries the current of Q4; confirm it",
      "high Net-(U1-VIN): supply pins U1.1 VIN",
      "high Net-(U3-VI): supply pins U3.1 VI",
    ]);
  });

  // The midpoint of a bridge is told by two transistors meeting there, with the source of the
  // upper one tied to the driver's pin AHS. WIRE and TOLD also have a drain and a terminal, but a
  // port listens to them, directly at PA1 or through R2 at PA3. That makes them open-drain lines
  // with no current to ask for.
  it("ask for the current of a bridge, whose driver goes by the transistors' sources, but of no line that is heard", () => {
    const netlist = netlistOf({
      "+24V": "J2.1 Q1.3:D U1.9:VDD:power_in",
      "/MOTOR": "J1.1 Q1.2:S Q2.3:D U1.1:AHS",
      "/HIGH": "Q1.1:G R1.1",
      "/AHO": "R1.2 U1.2:AHO:output",
      "/LOW": "Q2.1:G U1.3:ALO:output",
      "/WIRE": "J1.2 Q3.3:D U2.1:PA1",
      "/TOLD": "J1.3 Q4.3:D R2.1",
      "/TELLS": "R2.2 U2.3:PA3",
      "/PULL": "Q3.1:G Q4.1:G U2.2:PA2",
      GND: "Q2.2:S Q3.2:S Q4.2:S J2.2 U1.4:VSS:power_in",
    });
    expect(rowsOf({ netlist }).filter((row) => /MOTOR|WIRE|TOLD/.test(row))).toEqual([
      "pwr_motor power PWR_MOTOR - /MOTOR",
      expect.stringMatching(/^signal .* \/TOLD \/WIRE$/),
    ]);
  });

  // VR1's input has the type input and not power_in, so the way from J1 can't end at a supply pin;
  // it has to be enough that VR1 feeds +3V3. On the battery's side the walk passes the 10 mΩ R2
  // and the two transistors Q1 and Q2. CELLS lies between two pins of BAT1, and the 1 kΩ R1 there
  // only measures.
  it("are power on all the way of a supply that no chip's supply pin tells of", () => {
    // R3 is a shunt with four pads: one goes to +5V and one to J5, and the remaining two lead to
    // an amplifier's inputs. Current flows to pad 4, so that net is power, while pads 2 and 3
    // carry a reading. The test fails if a part of low resistance is taken to pass its supply to
    // each of its pads.
    const netlist = netlistOf(
      {
        "Net-(J1-Pin_1)": "J1.1 SW1.1",
        "Net-(F1-Pad1)": "SW1.2 F1.1",
        "Net-(VR1-IN)": "F1.2 VR1.1:IN:input",
        "+3V3": "VR1.2:OUT:power_out U1.1:VDD:power_in",
        "Net-(J2-VBUS)": "J2.1 JP1.1",
        "Net-(JP1-Pad2)": "JP1.2 U2.1:VDD:power_in U2.2:D:power_in",
        "+5V": "U2.3:S:power_out J3.1 R3.1",
        "Net-(U2-CAP)": "U2.4:CAP:input C1.1",
        "VBAT+": "BAT1.1 J4.1",
        CELLS: "BAT1.2 BAT1.3 R1.1",
        "VBAT-": "BAT1.4 R2.1 U1.3:VSS:power_in",
        "Net-(Q1-S)": "R2.2 Q1.1:S",
        "Net-(Q1-D)": "Q1.2:D Q2.2:D",
        GND: "Q2.1:S C1.2 J1.2 J2.2 J3.2 J4.2 BT1.3",
        IO: "U1.2:PA1 R1.2",
        "Net-(R3-Pad2)": "R3.2 R4.1",
        "Net-(U3-IN+)": "R4.2 U3.1:IN+:input",
        "Net-(R3-Pad3)": "R3.3 U3.2:IN-:input",
        "Net-(R3-Pad4)": "R3.4 J5.1",
        "Net-(BT1-+)": "BT1.1 BT1.2 R5.1",
      },
      {
        ...{ R1: { value: "1k" }, R2: { value: "10m" }, R3: { value: "10m" } },
        U2: { footprint: "L:TDFN-8_Fused-Lead" },
      },
    );
    const { classes } = proposeClasses({ netlist });
    const told = classes.flatMap(({ kind, evidence }) => (kind === "power" ? evidence[0]! : []));
    // Keeps the nets with KiCad's automatic names and CELLS. Rails such as +3V3 or VBAT+ would be
    // known by their names, so they prove nothing about the walk.
    expect(told.filter((line) => /^(?:Net|CELLS)/.test(line))).toEqual([
      "CELLS: between the cells of BAT1",
      "Net-(F1-Pad1): on the way J1 → SW1 → F1 → VR1",
      "Net-(J1-Pin_1): on the way J1 → SW1 → F1 → VR1",
      "Net-(J2-VBUS): on the way J2 → JP1 → U2",
      "Net-(JP1-Pad2): supply pins U2.1 VDD, U2.2 D",
      "Net-(Q1-D): between Q1 and Q2, which pass a supply on",
      "Net-(Q1-S): VBAT- behind R2",
      "Net-(R3-Pad4): +5V behind R3",
      "Net-(VR1-IN): VR1.1 IN, which feeds others",
    ]);
  });

  // Both connectors reach /FUSED through a fuse, and neither net has a name that tells the
  // direction. The 2 A fuse F2 is taken as the way in and the 200 mA fuse F1 as a branch that goes
  // out to J1. Read the other way round, the board would seem to live on what its probe supplies.
  it("are power behind the smaller of two fuses, by which the supply goes out", () => {
    const netlist = netlistOf(
      {
        "/PROBE": "J1.1 F1.2",
        "/BAT": "J2.1 F2.1",
        "/FUSED": "F1.1 F2.2 U1.1:VIN:power_in",
        "+3V3": "U1.2:VOUT:power_out U2.1:VDD:power_in",
        "/BUS": "J1.2 U2.2:PA1",
        GND: "J1.3 J2.2 U1.3:GND U2.3:VSS",
      },
      { F1: { value: "200mA" }, F2: { value: "2A" } },
    );
    const { classes } = proposeClasses({ netlist });
    const told = classes.flatMap(({ kind, evidence }) => (kind === "power" ? evidence[0]! : []));
    expect(told.filter((line) => /BAT|PROBE/.test(line))).toEqual([
      "/BAT: on the way J2 → F2 → U1",
      "/PROBE: /FUSED behind F1",
    ]);
    // The chain of blocks has to agree with the classes: it starts at J2 and leaves out J1 and F1,
    // which lie on the branch that goes out.
    expect(powerChain(modelsOf(netlist).t)).toEqual(["J2", "F2", "U1", "U2"]);
  });

  // The part between +3V3 and /SENSOR is swapped while the wiring stays the same. A fuse, a bead
  // or a jumper lets the board's own supply out to J2. A diode with its cathode at +3V3 can't do
  // that: it conducts from the plug to the rail, so the same net turns into a way in.
  it("are power behind what leads to a plug from a supply that the board makes, and on the way in past a diode", () => {
    const said = (ref: string, lib: string) => {
      const netlist = netlistOf(
        {
          "/BAT": "J1.1 U1.1:VIN:power_in",
          "/SW": "U1.2:SW L1.1",
          "+3V3": `L1.2 ${ref}.1:K L3.1 U2.2:VDD:power_in`,
          "/SENSOR": `${ref}.2:A J2.1`,
          "/RF": "L3.2 U2.1:VDDRF:power_in C1.1",
          "/DATA": "J2.2 U2.4:IO",
          GND: "J1.2 J2.3 U1.3:GND U2.3:VSS C1.2",
        },
        { [ref]: { lib } },
      );
      const { classes } = proposeClasses({ netlist });
      return classes.flatMap(({ kind, evidence }) =>
        kind === "power" ? evidence.filter((line) => line.startsWith("/SENSOR")) : [],
      );
    };
    expect([said("F2", "Device:Polyfuse"), said("FB2", "Device:FerriteBead"), said("JP2", "Jumper:Jumper_2")]).toEqual(
      ["F2", "FB2", "JP2"].map((ref) => [`/SENSOR: +3V3 behind ${ref}`]),
    );
    // The pattern ends after the arrow, which leaves open where the way goes on to; the direction
    // from J2 through D2 is what counts.
    expect(said("D2", "Device:D_Schottky")).toEqual([expect.stringMatching("/SENSOR: on the way J2 → D2 → ")]);
  });

  // Four plugs meet a rail through a diode in the same direction, anode at the plug. /DC_IN and
  // /RELAYS bring the supply in, as no part here makes +9V or +12V. /GUITAR goes on through C2 to
  // an amplifier's input and /SWITCH through R2 to a transistor's base, so there the diode only
  // clamps a signal and the net must not become power.
  it("are power on the way in of a supply that nothing on the board makes, but not where a signal is clamped to it", () => {
    const netlist = netlistOf(
      {
        "/DC_IN": "J1.1 D1.2:A C1.1 R1.1",
        "+9V": "D1.1:K D2.1:K D3.1:K U1.8:V+:power_in",
        "/LAMP": "R1.2 D4.2:A",
        "/GUITAR": "J2.1 D2.2:A C2.1",
        "/SWITCH": "J3.1 D3.2:A R2.1",
        "/AC": "C2.2 U1.3:+:input",
        "/BASE": "R2.2 Q1.1:B",
        "/RELAYS": "J4.1 D5.2:A",
        "+12V": "D5.1:K K1.1 D6.1:K",
        "/COIL": "K1.2 D6.2:A Q1.3:C",
        GND: "J1.2 C1.2 D4.1:K U1.4:V-:power_in Q1.2:E J4.2",
      },
      { D4: { lib: "Device:LED" } },
    );
    const { classes } = proposeClasses({ netlist });
    expect(classes.flatMap(({ kind, evidence }) => (kind === "power" ? evidence[0]! : []))).toEqual([
      "+9V: supply pins U1.8 V+",
      "+12V: named like a rail (+12V); confirm from the datasheets",
      "/DC_IN: on the way J1 → D1 → +9V",
      "/RELAYS: on the way J4 → D5 → +12V",
    ]);
  });

  // The value of the resistor decides between two nets that look alike: /RETURN has 50 mΩ to
  // ground and carries a load's current, /READ has 10 kΩ and carries a voltage. /LAMPS has no
  // chip's supply pin and is known by the boost stage before it. /P+ and /P- share a power class
  // and are not taken for a pair.
  it("are power where a load comes back over a shunt, a boost converter feeds a terminal alone, or an amplifier has its supplies, but not at a charge pump's capacitor", () => {
    const netlist = netlistOf(
      {
        "/RETURN": "J1.2 R1.1 U1.1:+:input",
        "/READ": "J1.3 R2.1 U1.3:-:input",
        "/SW": "U2.1:SW:output L1.1 D1.2:A",
        "/LAMPS": "D1.1:K C1.1 J2.1",
        "/CAP_P": "U3.1:C+ C2.1",
        "/CAP_N": "U3.2:C- C2.2",
        "/P+": "J3.1 C3.1 Q1.3:D",
        "/P-": "J3.2 C4.1 Q2.3:D",
        "+5V": "L1.2 U1.2:V+:power_in U2.2:VIN:power_in J1.1",
        GND: "R1.2 R2.2 C1.2 C3.2 C4.2 U1.4:V-:power_in J2.2",
      },
      { R1: { value: "50m" }, R2: { value: "10k" }, C3: { value: "2200uF;63V" }, C4: { value: "2200uF;63V" } },
    );
    expect(rowsOf({ netlist }).filter((row) => !/gnd|\+5V|sw_/.test(row))).toEqual([
      "pwr_lamps power PWR_LAMPS - /LAMPS",
      "pwr_p power PWR_P - /P- /P+",
      "pwr_return power PWR_RETURN - /RETURN",
      "analog analog Default - /READ",
      "signal signal Default - /CAP_N /CAP_P",
    ]);
  });

  // Names ending in + and - suggest a differential pair, and most rows here refuse that because of
  // the parts behind the two lines. Among them, TXP and TXN keep a pair, and so do the A and B
  // pins of a guarded bus, which are found behind the fuses F1 and F2. Rows without a name of
  // their own use A+ and A-.
  it.each([
    ["a battery", "power", "BT1.1 F1.1", "BT1.2 Q1.2:S"],
    ["a solar panel", "power", "J1.1 D1.2:A", "J1.2 Q1.3:D"],
    ["a rectified bus", "power", "J1.1 D2.3", "J1.2 D2.4", "DALI"],
    ["a supply's choke", "power", "J1.1 L1.1", "J1.2 L1.3", "IN", { VIN: "L1.2 U1.1:VIN:power_in", "0V": "L1.4 U1.2" }],
    ["an amplifier's output", "analog", "U3.4 J1.1", "U3.5 J1.2", "OUT"],
    ["a microphone", "analog", "J1.1 U1.1:IN1", "J1.2 U1.2:IN2", "MIC"],
    ["a buzzer", "analog", "BZ1.1 U1.1:PA0", "BZ1.2 U1.2:PA1"],
    ["a shunt", "analog", "R1.1 U1.1:SRP:input", "R1.2 U1.2:SRN:input"],
    ["an amplifier behind capacitors", "analog", "J1.1 C1.1", "J1.2 C2.1", "A", { P: "C1.2 U3.1", N: "C2.2 U3.2" }],
    ["a motor's Hall sensor", "analog", "J1.1 U4.1:UHP:input", "J1.2 U4.2:UHN:input", "HU", { VM: "U4.3:VM J1.3" }],
    ["a fast line", "diff", "J1.1 U1.1:TXP", "J1.2 U1.2:TXN"],
    ["a driver's two inputs", "signal", "U2.1:PA8 U1.1:T1IN:input", "U2.2:PA9 U1.2:T2IN:input"],
    ["a guarded bus", "diff", "J1.1 F1.1", "J1.2 F2.1", "A", { P: "F1.2 U1.1:A", N: "F2.2 U1.2:B" }],
  ])(
    "take the lines of %s, called like a pair's, for %s",
    (_, kind, plus, minus, name = "A", behind: Record<string, string> = {}) => {
      const lines = { [`${name}+`]: plus, [`${name}-`]: minus };
      const parts = { D2: { lib: "Diode_Bridge:MB6S" }, U3: { lib: "Amplifier_Difference:THS4521ID" } };
      const { classes } = proposeClasses({
        netlist: netlistOf({ ...lines, ...behind, GND: "U1.9:GND:power_in J1.9" }, parts),
      });
      // Both lines have to be in one class and nothing else with them, as the list of nets is
      // compared as a whole. The minus line comes first, which is not the order of the character
      // codes.
      expect(classes.find(({ nets }) => nets.includes(`${name}+`))).toMatchObject({
        kind,
        nets: [`${name}-`, `${name}+`],
      });
    },
  );

  // Each row puts LINE into another circuit and states the kind it must get. The rows of kind
  // signal are the counterparts of those that carry a current: a fan's PWM input is pulled down by
  // a drain just as a load is, and a regulator's sense input stands beside a supply without being
  // one. Several rows leave pin types out or write unspecified, so the names of pins have to do.
  it.each([
    ["power", "a driver's own shunt", { LINE: "U1.1:BRA:input R1.1" }],
    ["power", "a shunt that a converter reads", { LINE: "Q1.3:S U1.1:AIN0:input R1.1" }],
    ["high-current", "a Hall sensor", { LINE: "J1.1 U1.1:IP+" }],
    ["switching", "a flyback converter", { LINE: "U1.1:SW:open_collector T1.1" }],
    ["switching", "a flyback's transistor", { LINE: "Q1.2:D T1.1", GATE: "U1.1:OUT:output Q1.1:G" }],
    ["power", "a transformer's rectifier", { LINE: "T1.3 D1.2", OUT: "D1.1 C1.1 J1.1" }],
    ["power", "a high supply beside no ground", { LINE: "J1.1 C2.1", "HV-": "J1.2 C2.2 U1.8:VSSB:power_in" }],
    ["power", "a load's way back over a bead", { LINE: "J1.2 FB1.1", "0V": "FB1.2 U1.8:GND:power_in" }],
    ["power", "a transformer's output that is kept afloat", { LINE: "D1.1 J1.1", LOW: "D1.2 J1.2", S: "D1.3 T1.3" }],
    ["power", "a charger's input", { LINE: "J1.1 Q3.3:D", ACP: "Q3.2:S R1.1", ACN: "R1.3 U1.2:ACN:input J2.1" }],
    ["power", "a solid-state relay's load", { L: "J1.1 U3.1", N: "J1.2 J2.2", LINE: "J2.1 U3.2", LED: "U3.3 U3.4" }],
    ["power", "a load switch without types", { LINE: "U1.1:VOUT:unspecified J1.1", IN: "U1.2:VIN:unspecified J1.2" }],
    ["power", "a battery's guard", { "P+": "J1.1 F1.1", "P-": "J1.2 Q1.2:D", LINE: "F1.2 J2.1 R2.1", V1: "R2.2 U1.1" }],
    [
      "power",
      "a converter's own transistors",
      { LINE: "J1.1 Q1.2:D C1.1", PH: "Q1.3:S L1.1 U1.1:PH", G: "Q1.1:G U1.2" },
    ],
    [
      "power",
      "cells that feed their guard's chip",
      { LINE: "J1.1 J2.1 R2.1 R3.1", V: "R2.2 U1.1:VCC:power_in C2.1", C: "R3.2 U1.2:VC5:input" },
    ],
    [
      "power",
      "a high bus beside no ground",
      { LINE: "J1.1 Q1.2:C C4.1", SW: "Q1.3:E U1.1:VSSA:power_in", LOW: "C4.2 U1.2:VSSB:power_in" },
    ],
    [
      "power",
      "a cell's guard, which watches it",
      {
        "B-": "J1.1 U1.1:VSS:power_in Q4.2:S",
        M: "Q4.3:D Q5.3:D",
        LINE: "Q5.2:S R2.1 J2.1",
        CS: "R2.2 U1.2:CS:input",
        G: "Q5.1:G U1.3:OC:output",
      },
    ],
    [
      "power",
      "two transistors in a row, held off there",
      {
        VBUS: "J1.1 U1.1:VDD:power_in Q4.3:D",
        LINE: "Q4.2:S Q5.2:S R2.1 C2.1",
        G: "Q4.1:G Q5.1:G R2.2 C2.2",
        OUT: "Q5.3:D J2.1 C3.1",
      },
    ],
    ["power", "a link to a supply", { LINE: "J1.1 R4.1", V: "R4.2 U1.1:VCC:power_in C1.1" }],
    ["power", "a motor driver without types", { LINE: "J1.1 U1.1:VM:unspecified", OUT: "U1.2:AOUT1:unspecified J1.2" }],
    ["power", "a half bridge by its driver's lower side", { LINE: "J1.1 U1.1:VSSA:unspecified", A: "U1.2:OUTA J1.2" }],
    ["signal", "no chip's pull-up", { LINE: "J1.1 R2.1 U1.1:EF", V: "R2.2 U1.2:VCC:power_in U2.1:REG:output C2.1" }],
    [
      "signal",
      "no input that reads a supply",
      { LINE: "U1.1:VBUS:input R2.1 R3.1", VBUS: "R2.2 U1.2:VIN:power_in J1.1" },
    ],
    ["power", "stacked capacitors", { CAPS: "J1.1 C2.1", LINE: "C2.2 C3.1 R2.1", LOW: "C3.2 C1.1 R2.2" }],
    ["switching", "a panel's transistor", { LINE: "L1.1 Q1.2:D D1.2:A", GATE: "J1.1 Q1.1:G" }],
    [
      "signal",
      "no high-side switch's input",
      { LINE: "J1.1 U2.1:IN:input", OUT: "U2.2:OUT:power_out U2.3:VS:power_in" },
    ],
    ["signal", "no fan's speed", { LINE: "M1.1:PWM:input Q1.2:D", "+12V": "M1.2 J1.1", TACH: "M1.3 J1.3" }],
    [
      "signal",
      "no other transistor in the same package",
      { LAMP: "J1.1 Q2.6:D1", "+12V": "J1.2 J2.1", LINE: "Q2.3:D2 J3.1", OTHER: "Q2.4:S2 J3.2", LOW: "Q2.1:S1 R1.1" },
    ],
    ["signal", "no speed at a fan's plug", { LINE: "J5.1:PWM:input Q1.2:D", "+12V": "J5.2 J1.1", TACH: "J5.3 J1.3" }],
  ])("ask for the current (%s) of %s", (kind, _, nets: Record<string, string>) => {
    // GND comes after the row's own nets and ends R1, C1, U1 and Q1's source there. So
    // "U1.1:BRA:input R1.1" puts 50 mΩ between LINE and ground, and "L1.1 Q1.2:D" is a switch on
    // the low side. A row that names GND itself would be overwritten. R4 is 0 Ω, which makes it a
    // link and no resistor.
    const netlist = netlistOf(
      { ...nets, GND: "U1.9:GND:power_in R1.2 C1.2 Q1.9:S" },
      {
        R1: { value: "50m" },
        R2: { value: "100" },
        C1: { value: "470u" },
        C2: { value: "100u" },
        C3: { value: "100u" },
        R4: { value: "0R" },
        M1: { lib: "Motor:Fan_4pin" },
        J5: { lib: "Motor:Fan_4pin" },
        U3: { lib: "Relay_SolidState:S202S02" },
        T1: { lib: "Device:Transformer_1P_1S" },
      },
    );
    const { classes } = proposeClasses({ netlist });
    expect(classes.find((each) => each.nets.includes("LINE"))?.kind).toBe(kind);
  });

  // No chip stands on SUP or HEAT, so the current can only be inferred from the transistor or the
  // fuse at the terminals. The bus has the same fuse at a terminal, F4, but its inner side ends at
  // a bidirectional pin of U1, and that is enough to keep both of its nets out.
  it.each([
    ["what a transistor switches at its other pin", { SUP: "J1.1 J3.1", HEAT: "J3.2 Q1.3:D" }],
    ["a bridge", { SUP: "J1.1 Q3.2:S", HEAT: "J3.2 Q1.3:D Q3.3:D" }],
    ["a fuse between terminals", { SUP: "J1.1 F1.1", HEAT: "F1.2 J3.1" }],
  ])("ask for the current of what feeds %s, though no chip is on it, but not of a guarded bus", (_, nets) => {
    const bus = { BUS: "J4.1 F4.1", INNER: "F4.2 U1.3:A:bidirectional" };
    const netlist = netlistOf({ ...nets, ...bus, GATE: "Q1.1:G U1.1", GND: "Q1.2:S U1.9:GND:power_in J1.2" });
    const { classes } = proposeClasses({ netlist });
    const asked = classes.filter(({ kind, confidence }) => kind === "power" && confidence === "low");
    // Sorted, so that the order of the classes has no part in this test; which nets are asked
    // about is what matters.
    expect(asked.flatMap((each) => each.nets).sort()).toEqual(["HEAT", "SUP"]);
  });

  // Both outputs go into one class, named after the driver, because the motor's current goes out
  // by one and comes back by the other. The logic input IN shares the chip and stays a signal. The
  // second library name has no word for motors in it, so the pin VM has to tell.
  it("ask for the current of what a motor's driver feeds", () => {
    const nets = {
      "+12V": "U1.1:VM:power_in J3.1",
      A: "U1.2:OUT1:output J1.1",
      B: "U1.3:OUT2:output J1.2",
      IN: "U1.4:IN1 J2.1",
    };
    // One of a library of the design's own is told by its motors' supply.
    for (const lib of ["Driver_Motor:DRV8837", "greenhouse:DRV8874"])
      expect(rowsOf({ netlist: netlistOf(nets, { U1: { lib } }) }).slice(1)).toEqual([
        "load_u1 high-current LOAD_U1 - A B",
        "signal signal Default - IN",
      ]);
  });

  // Evidence comes from the library, the description, the pin's name or its type, and any of these
  // may be missing: one row has an empty description and another a plain D for a pin. The last
  // four rows must stay signals. A gate driver states 1.0 A but feeds a gate, a headphone
  // amplifier feeds little, and nFAULT is a message of a motor driver.
  it.each([
    ["Power_Management:BTN8982TA", "High Current PN Half Bridge", "", "passive"],
    ["Driver_Motor:TB6612FNG", "Driver IC for Dual DC motor", "AO1", "passive"],
    ["Driver_Motor:L293", "Quadruple Half-H Drivers", "1Y", "output"],
    ["easyeda2kicad:TMC2209-LA-T", "", "OA1", "unspecified"],
    ["Driver_Haptic:DRV2605LDGS", "Haptic driver for LRAs and ERMs", "OUT+", "output"],
    ["hall:TAS5805M", "23W Stereo, Closed-Loop Class-D Audio Amplifier", "OUT_A+", "output"],
    ["Power_Management:IPS6011PBF", "39V, 60A, Intelligent Power Switch High Side", "OUT", "output"],
    ["Power_Management:AUIPS1041R", "Intelligent Power Low Side Switch, 39V, 4.5A", "D", "passive"],
    ["Transistor_Array:ULN2803A", "Darlington Transistor Arrays", "O3", "open_collector"],
    ["Driver_FET:LM5109MA", "Half-Bridge Gate Driver, Output Current 1.0A", "LO", "output", "signal"],
    ["Amplifier_Audio:LM4810", "Dual 105mW Headphone Amplifier", "OUT1", "output", "signal"],
    ["Sensor_Magnetic:X", "Full-bridge angle sensor", "OUT1", "output", "signal"],
    ["Driver_Motor:DRV8871DDA", "Brushed DC Motor Driver", "nFAULT", "open_collector", "signal"],
  ])("ask for the current of what %s (%s) feeds by %s", (lib, Description, pin, type, kind = "high-current") => {
    const nets = { VCC: "U1.1:VCC:power_in J1.1", GND: "U1.2:GND:power_in J1.2 J2.2", OUT: `U1.3:${pin}:${type} J2.1` };
    // The value is the part of the library name after the colon, so a row's first column needs
    // one. The description is passed as a field, as KiCad stores it.
    const U1 = { lib, value: lib.split(":")[1]!, fields: { Description } };
    const { classes } = proposeClasses({ netlist: netlistOf(nets, { U1 }) });
    expect(classes.find((each) => each.nets.includes("OUT"))?.kind).toBe(kind);
  });

  // The filter between amplifier and speaker splits the net, and both sides carry the same
  // current. A capacitor of 1000 µF passes audio power to a speaker as a coil or bead does. One of
  // 100 nF passes hardly any, and then not only /SPEAKER but /OUT+ as well falls back to a signal.
  it.each([
    ["a coil", "L1", "10uH", "high-current"],
    ["a bead", "FB1", "120R", "high-current"],
    ["a large capacitor", "C1", "1000uF", "high-current"],
    ["a small one", "C1", "100nF", "signal"],
  ])("ask for a speaker's current on both sides of %s", (_, ref, value, kind) => {
    const nets = { "/OUT+": `U1.1:OUT+:output ${ref}.1`, "/SPEAKER": `${ref}.2 J1.1`, GND: "U1.2:GND:power_in J1.2" };
    const amplifier = { fields: { Description: "3W Class-D Audio Amplifier" } };
    const { classes } = proposeClasses({ netlist: netlistOf(nets, { U1: amplifier, [ref]: { value } }) });
    expect(classes.flatMap((each) => (each.kind === kind ? each.nets : []))).toEqual(["/OUT+", "/SPEAKER"]);
  });

  // MIDDLE lies between R2 of 1 MΩ and R5 plus R3, 1.01 MΩ together, so it gets 170 · 1.01 / 2.01,
  // about 85 V. FB comes to 170 · 0.01 / 2.01, about 0.85 V, and is no high voltage. ANODE hangs
  // on the rail by R1 without a divider to ground, so it is taken at the full 170 V, as it may
  // rise to that when Q1 is off.
  it("give what hangs on a high supply by a resistor its voltage, and its divider's nets theirs", () => {
    const netlist = netlistOf(
      {
        "+170V": "J1.1 R1.1 R2.1 C1.1",
        ANODE: "R1.2 J2.1 Q1.3:C",
        MIDDLE: "R2.2 R5.1",
        FB: "R5.2 R3.1 U1.2:FB:input",
        "+5V": "R4.1 U1.1:VCC:power_in",
        LED: "R4.2 J2.2",
        GND: "J1.2 R3.2 C1.2 Q1.2:E U1.3:GND:power_in",
      },
      { R2: { value: "1M" }, R3: { value: "10k" }, R5: { value: "1M" } },
    );
    const { classes } = proposeClasses({ netlist });
    expect(classes.filter(({ kind }) => kind === "high-voltage")).toMatchObject([
      { voltage: 85, nets: ["MIDDLE"] },
      { voltage: 170, nets: ["ANODE"] },
    ]);
  });

  // At 400 V the figure spreads from IN through the fuse to BUS, through Q1 to SW and through the
  // load at J2 to LOAD, since each can come up to it. It stops at OUT behind the coil and doesn't
  // touch SENSE, though that sits on J1 as well. At 24 V nothing spreads beyond the terminal's own
  // net.
  it("give a terminal's nets the voltage in its value, and all that comes up to a high one the same", () => {
    const voltsOf = (value: string, more: Record<string, string> = {}) => {
      const nets = {
        IN: "J1.1 F1.1",
        BUS: "F1.2 Q1.2:D C1.1 J2.1",
        SW: "Q1.3:S L1.1 D1.1:K",
        OUT: "L1.2 C2.1 J3.1",
        LOAD: "J2.2 Q2.2:D",
        SENSE: "U1.1:SDA:bidirectional J1.3",
        GND: "J1.2 D1.2:A C1.2 C2.2 J3.2 Q2.3:S",
        ...more,
      };
      const parts = { J1: { value }, C1: { value: "100u" }, C2: { value: "100u" } };
      const { classes } = proposeClasses({ netlist: netlistOf(nets, parts) });
      return classes.flatMap((row) => (row.voltage === null ? [] : `${row.voltage} ${row.nets.join(" ")}`)).sort();
    };
    expect(voltsOf("400V")).toEqual(["400 BUS", "400 IN", "400 LOAD", "400 SW"]);
    // A range gives its upper end, so 12-24 V counts as 24. A net named +24V on the same terminal
    // takes the voltage, and IN then gets none.
    expect(voltsOf("12-24 V IN")).toEqual(["24 IN"]);
    expect(voltsOf("24V", { "+24V": "J1.4 R1.1" })).toEqual(["24 +24V"]);
    // A digit and a V are not enough: a part number with 128V in it is no voltage of the board.
    // Values marked as alternating, by AC or by ~, are left out too.
    for (const value of ["DB128V-5.08-2P", "24VAC", "6.3V~"]) expect(voltsOf(value), value).toEqual([]);
  });

  // /LED+ and /LED- look like a pair, yet one is fed over 0.1 Ω from /VIN and the other ends in
  // the coil of the same chip. So the LED's current flows through both, and they need width and no
  // impedance. The motor's two lines come from the outputs of one driver and go the same way.
  it("take the two ends of a load for no pair", () => {
    const nets = {
      "/VIN": "U1.1:VIN:power_in R1.1",
      "/LED+": "R1.2 U1.2:SET:input J1.1",
      "/LED-": "L1.1 J1.2",
      "/LX": "L1.2 U1.3:SW",
      "/MOTOR+": "U2.1:OUT1:output J2.1",
      "/MOTOR-": "U2.2:OUT2:output J2.2",
    };
    const netlist = netlistOf(nets, { R1: { value: "0.1" }, U2: { lib: "Driver_Motor:DRV8837" } });
    expect(rowsOf({ netlist })).toEqual([
      "pwr_vin power PWR_VIN - /VIN",
      "load_u1 high-current LOAD_U1 - /LED- /LED+",
      "load_u2 high-current LOAD_U2 - /MOTOR- /MOTOR+",
      "sw_u1 switching SW_U1 - /LX",
    ]);
  });

  // The same pin and resistor mean two things by value. 1R2 is 1.2 Ω between output and ADJ, with
  // an LED behind it, so the regulator holds a current and SET carries it. With 240 Ω and R2 to
  // ground it is the usual divider, also when a terminal is wired to it, and SET carries next to
  // nothing.
  it.each([
    ["1R2", "D1.2", "high-current"],
    ["240", "R2.1", "signal"],
    ["240", "R2.1 J1.1", "signal"],
  ])(
    "ask for a current that a regulator holds by a few ohms to its ADJ, and for no divider's: %s",
    (value, at, kind) => {
      const nets = { OUT: "U1.2:VO:power_out R1.1 C1.1", SET: `U1.1:ADJ:input R1.2 ${at}`, GND: "C1.2 D1.1 R2.2 J1.2" };
      const { classes } = proposeClasses({ netlist: netlistOf(nets, { R1: { value }, D1: { lib: "Device:LED" } }) });
      expect(classes.find((row) => row.nets.includes("SET"))?.kind).toBe(kind);
    },
  );

  // The current is followed from one LED to the next, from D1 over /B and /C to /D, where the coil
  // leads back to the driver. D4 also starts at /D, but behind it R2 of 1 kΩ sets a small current
  // of its own, so /E is not part of the string.
  it("let a string of LEDs carry its driver’s current from end to end", () => {
    const nets = {
      "/VIN": "U1.1:VIN:power_in R1.1",
      "/A": "R1.2 U1.2:SET:input D1.2",
      "/B": "D1.1 D2.2",
      "/C": "D2.1 D3.2",
      "/D": "D3.1 L1.1 D4.2",
      "/LX": "L1.2 U1.3:SW",
      // An indicator has a resistor.
      "/E": "D4.1 R2.1",
    };
    const led = { lib: "Device:LED" };
    const netlist = netlistOf(nets, { R1: { value: "0.3" }, R2: { value: "1k" }, D1: led, D2: led, D3: led, D4: led });
    expect(rowsOf({ netlist })).toContain("load_u1 high-current LOAD_U1 - /B /C /D");
  });

  // Two pins named L1 and L2 with a coil between them don't suffice. VIN and VOUT on the same chip
  // tell of a converter; a chip that has VDD alone may use the coil for something else, and then a
  // wide copper area for a switch node would be wrong.
  it("tell a converter's coil pins from those of a radio's oscillator", () => {
    const kindOf = (nets: Record<string, string>) =>
      proposeClasses({ netlist: netlistOf({ A: "U1.1:L1 L1.1", B: "U1.2:L2 L1.2", ...nets }) }).classes.find((row) =>
        row.nets.includes("A"),
      )?.kind;
    expect(kindOf({ VIN: "U1.3:VIN C1.1", OUT: "U1.4:VOUT C2.1" })).toBe("switching");
    expect(kindOf({ VDD: "U1.3:VDD:power_in C1.1" })).toBe("signal");
  });

  // The symbol gives the pin a supply's type, so reading the type alone would make LX a rail. The
  // coil to CORE shows that it switches. LX is therefore missing from the rails, and the chip must
  // not become a block of kind converter merely because it supplies its own core.
  it.each([
    ["VLXSMPS", "power_in"],
    ["DCC_SW", "power_out"],
    ["DCC", "power_out"],
  ])("take for a switch node what a chip's own converter switches, which its symbol calls a supply: %s", (fn, type) => {
    const nets = { LX: `U1.1:${fn}:${type} L1.1`, CORE: "L1.2 U1.2:VDD:power_in C1.1", GND: "U1.3:VSS:power_in C1.2" };
    const { rows, t, model } = modelsOf(netlistOf(nets));
    expect(rows.find((each) => each.nets.includes("LX"))?.kind).toBe("switching");
    expect([...t.rails]).toEqual(["CORE"]);
    expect(model.blocks.map(({ kind }) => kind)).not.toContain("converter");
  });

  // An oscillator's pins could draw its whole surroundings into the clock class. Its Vdd net has
  // to remain a rail, and OSC, from its output, is the clock.
  it("leave an oscillator's supply a rail", () => {
    const netlist = netlistOf({ "+3V3": "X1.4:Vdd:power_in U1.1", OSC: "X1.3:OUT:output U1.2" });
    expect(rowsOf({ netlist })).toEqual(["pwr_3v3 power PWR_3V3 - +3V3", "clock clock Default - OSC"]);
  });

  // KiCad's automatic names tell nothing here, so the pair is found by the two pin names on U1, in
  // whatever style a maker writes plus and minus. CK+ and CK- do form a pair, but one without a
  // target impedance, as they don't speak for Ethernet.
  it.each([
    "TXP TXN",
    "RXP RXM",
    "RXIP RXIN",
    "TXP2 TXN2",
    "TD+ TD-",
    "TPOUT+ TPOUT-",
    "TXRXP_A TXRXM_A",
    "MX1+ MX1-",
    "CK+ CK-",
  ])("pair the lines of a fast chip that has them at %s", (names) => {
    const [plus, minus] = names.split(" ");
    const nets = { "Net-(J1-Pad1)": `U1.1:${plus} J1.1`, "Net-(J1-Pad2)": `U1.2:${minus} J1.2` };
    expect(rowsOf({ netlist: netlistOf(nets) })).toEqual([
      `${names === "CK+ CK-" ? "diff diff DIFF -" : "eth100 diff ETH100 100"} Net-(J1-Pad1) Net-(J1-Pad2)`,
    ]);
  });

  // D+/D- and A+/A- are joined by no net, only by the switch between them, and all four must share
  // the USB class with its 90 Ω. In the second netlist the names differ and the nets lie on
  // different sheets, where pairing by name would fail; the pins DP and DM pair them all the same.
  it("pair a part's USB pins whatever their nets are called, and know a switch's other side", () => {
    const switched = { "D+": "U1.1:D+ J1.1", "D-": "U1.2:D- J1.2", "A+": "U1.3:HSD1+ J2.1", "A-": "U1.4:HSD1- J2.2" };
    expect(rowsOf({ netlist: netlistOf(switched) })).toEqual(["usb diff USB 90 A- A+ D- D+"]);
    const netlist = netlistOf({ "/a/ONE": "U1.1:DP J1.1", "/b/TWO": "U1.2:DM J1.2" });
    expect(proposeClasses({ netlist }).classes).toMatchObject([
      { id: "usb", pairs: [["/a/ONE", "/b/TWO"]], rate: "USB 2.0" },
    ]);
  });

  // A hub has several USB ports, and the pins to the host have names of their own. /U1D+ is one
  // half of a downstream port without its partner; it must not be mistaken for a half of the pair
  // that goes to the host.
  it.each(["UP_D+ UP_D-", "UD+ UD-", "DPU DMU", "DP0/P3.0 DM0/P3.1"])("know a hub's line to its host: %s", (names) => {
    const [plus, minus] = names.split(" ");
    const netlist = netlistOf({ "/D+": `U1.1:${plus} J1.3`, "/D-": `U1.2:${minus} J1.2`, "/U1D+": "U1.3:USB1D+ J2.3" });
    expect(proposeClasses({ netlist }).classes).toContainEqual(
      expect.objectContaining({ id: "usb", pairs: [["/D+", "/D-"]] }),
    );
  });

  // Both cases have a resistor on a line called minus, so the resistor alone decides nothing. In
  // the loop, R1 to ground turns the current into a level that R2 takes to a port, while /LOOP+
  // comes from +24V by a fuse. REF+ and REF- are alike on both sides, each with its own resistor
  // to ground, and remain a pair.
  it("take the two wires of a current loop for no pair, and a terminated clock for one", () => {
    const nets = {
      "+24V": "U1.1:VIN:power_in J2.1 F1.1",
      "/LOOP+": "F1.2 J1.1",
      "/LOOP-": "J1.2 R1.1 R2.1",
      "/LEVEL": "R2.2 U2.1:PA0",
      "/REF+": "R3.1 J3.1 J4.1",
      "/REF-": "R4.1 J3.2 J4.2",
      GND: "J2.2 R1.2 R3.2 R4.2 U1.2:GND U2.2:GND",
    };
    expect(proposeClasses({ netlist: netlistOf(nets) }).classes.flatMap(({ pairs }) => pairs)).toEqual([
      ["/REF+", "/REF-"],
    ]);
  });

  // /IN+ and /IN- feed the two ends of the LED in U1, so they are a loop and no pair. At /FB a 2.0
  // Ω resistor to ground and the terminal J2 show that the lamp's own current flows there; a mere
  // feedback voltage would come from a divider of far larger values.
  it("take what lights an optocoupler for no pair, and what an LED's driver regulates by for its current", () => {
    const netlist = netlistOf(
      {
        "/IN+": "J1.1 R1.1",
        "/IN-": "J1.2 U1.2",
        "Net-(U1-A)": "R1.2 U1.1",
        "/FB": "U2.1:FB:input R2.1 J2.2 C1.1",
        GND: "R2.2 C1.2 U2.2:GND:power_in",
      },
      { U1: { lib: "Isolator:PC817" }, R2: { value: "2.0" } },
    );
    expect(rowsOf({ netlist })).toEqual([
      "gnd ground Default - GND",
      "load_u2 high-current LOAD_U2 - /FB",
      "signal signal Default - /IN- /IN+ Net-(U1-A)",
    ]);
  });

  // These rows pin down the reason as well as the class, since a right kind for a wrong reason
  // would mislead the reader of a proposal. Where a transistor or a fuse joins the net to a cell,
  // the text asks to confirm the current. GNDISO has four pins and GND two, yet the larger count
  // must not make GNDISO the board's main ground.
  it.each<[string, string, Record<string, string>]>([
    [
      "the second node of a converter to a negative voltage",
      "sw_u1 switching: behind C1 of SW, with L2",
      { SW: "U1.1:SW:passive L1.1 C1.1", LINE: "U1.5:D:passive C1.2 L2.1", "+5V": "L1.2 U1.6:VIN:power_in" },
    ],
    ["a debugger's clock", "clock_debug clock: U1.1 TCK (debug clock)", { LINE: "U1.1:TCK:input J1.1" }],
    [
      "an isolated ground with more pins than the other",
      "gnd_iso ground: named GNDISO; a ground of its own",
      { GNDISO: "U1.1 U1.2 U1.3 J1.1", GND: "U1.4 J2.1" },
    ],
    [
      "an adapter's, past an ideal diode's transistor",
      "pwr_adp power: on the way J1 → D1 → U2",
      {
        ADP: "J1.1 D1.2:A",
        CELL: "J2.1 Q1.3:D U1.1:VIN:power_in",
        GATE: "Q1.1:G U1.5:GATE:output",
        RAIL: "D1.1:K Q1.2:S U1.6:SENSE:input U2.1:VIN:power_in",
      },
    ],
    [
      "an output that a diode and a transistor lead to",
      "pwr_load power: Q1 joins it to CELL; confirm its current",
      {
        LOAD: "J1.1 D1.1:K Q1.2:S",
        CELL: "J2.1 Q1.3:D U1.2:BAT:passive U2.1:VDD:power_in",
        IN: "J3.1 U1.1:VIN:power_in D1.2:A Q1.1:G",
      },
    ],
    [
      "the same with a fuse between",
      "pwr_load power: F1 and Q1 join it to CELL; confirm its current",
      {
        LOAD: "J1.1 F1.1",
        MID: "F1.2 D1.1:K Q1.2:S",
        CELL: "J2.1 Q1.3:D U1.2:BAT:passive U2.1:VDD:power_in",
        IN: "J3.1 U1.1:VIN:power_in D1.2:A Q1.1:G",
      },
    ],
    [
      "the side of a cell that its guard leads out, where the chips' ground is the other",
      "pwr_pack power: leads back what flows through J1; confirm its current",
      {
        PACK: "J1.1 Q2.2:S",
        MID: "Q1.3:D Q2.3:D",
        CELL: "BT1.2 Q1.2:S U1.6:GND:power_in C1.2 J2.1",
        OC: "Q2.1:G U1.3:OC:output",
        OD: "Q1.1:G U1.1:OD:output",
        VCC: "U1.5:VCC:power_in C1.1 R1.1",
      },
    ],
  ])("tell of %s", (_, told, nets) => {
    // GROUND is added to each row so that the netlist has a net of that name even where the row
    // itself brings no ground.
    const { classes } = proposeClasses({ netlist: netlistOf({ ...nets, GROUND: "J9.1" }) });
    // Picks the net under test by its name. Each row has exactly one of these five names, so a new
    // row needs one of them too, or the lookup below fails with an error instead of a comparison.
    const line = Object.keys(nets).find((net) => ["LINE", "GNDISO", "ADP", "LOAD", "PACK"].includes(net))!;
    const own = classes.find((each) => each.nets.includes(line))!;
    // The evidence has one line for each net, starting with the name, a colon and a space; the
    // slice by length plus 2 cuts that off, so a row states the reason alone.
    const why = own.evidence.find((each) => each.startsWith(`${line}: `))!.slice(line.length + 2);
    expect(`${own.id} ${own.kind}: ${why}`).toBe(told);
  });

  // The names BRIDGE_P/_N and TC+/- have the form of a pair, but they end at a converter's inputs,
  // the bridge's through R1 and R2, so six nets are analog and none is paired. U2's pins IN+ and
  // IN- would read like an amplifier's; its library, Interface_X, makes it a line receiver, and
  // D+/D- stay a fast pair.
  it("take a pair for analog that leads to an amplifier or a converter, and for a fast one at a line receiver", () => {
    const nets = { BRIDGE_P: "J1.1 R1.1", BRIDGE_N: "J1.2 R2.1", AIN_P: "R1.2 U1.1:AINP1", AIN_N: "R2.2 U1.2:AINN1" };
    const netlist = netlistOf(
      { ...nets, "TC+": "J3.1 U3.1:T+", "TC-": "J3.2 U3.2:T-", "D+": "J2.1 U2.1:IN+", "D-": "J2.2 U2.2:IN-" },
      { U2: { lib: "Interface_X:Y" } },
    );
    const { classes } = proposeClasses({ netlist });
    expect(classes.map(({ id, nets, pairs }) => [id, nets.length, pairs.length])).toEqual([
      ["diff", 2, 1],
      ["analog", 6, 0],
    ]);
  });

  // A pin's name needs its surroundings. SRP and SRN with two resistors measure a shunt, but
  // beside a coil on SW the same pins belong to a charger and stay signals. AIN1 is an analog
  // input by its name, yet on a chip with VM it is a motor driver's level. An ADC port counts when
  // a divider stands on it, and not when it merely goes to a plug.
  it.each([
    ["an amplifier's input", "analog", "R1.1 U1.1:-:input"],
    ["a thermocouple's, behind its filter", "analog", "FB1.2 U1.1:T+:input"],
    ["a shunt's", "analog", "R1.1 U1.1:SRP:input", { OTHER: "R3.1 U1.2:SRN:input" }],
    ["a port that reads a voltage", "analog", "R1.1 R2.1 U1.1:GPIO26_ADC0:bidirectional"],
    [
      "the charger's that measures by its own coil",
      "signal",
      "R1.1 U1.1:SRP:input",
      { SW: "U1.2:SW:output L1.1", N: "U1.3:SRN R3.1" },
    ],
    [
      "a motor driver's level",
      "signal",
      "J1.1 U1.1:AIN1:input",
      { VM: "U1.2:VM:power_in J1.2", OUT: "U1.3:OUT1 J1.3" },
    ],
    ["a chip select", "signal", "J1.1 U1.1:CSN:input"],
    ["a port that is called so, too", "signal", "J1.1 U1.1:P0.31/AIN7:bidirectional"],
  ])("take a line for what its pin takes: %s", (_, kind, line, more: Record<string, string> = {}) => {
    const netlist = netlistOf({ LINE: line, ...more, GND: "U1.9:GND:power_in R2.2 J1.9" });
    expect(proposeClasses({ netlist }).classes.find(({ nets }) => nets.includes("LINE"))?.kind).toBe(kind);
  });

  // VLOCK comes in by a terminal and has no name or supply pin to tell of it. It is known from the
  // far side: diodes and terminals join it to loads that Q1 and Q2 switch. The evidence names one
  // transistor, Q2 for VLOCK and Q3 for VFAN, and the check ignores whatever other power lines
  // there are.
  it("are power where several switched loads share their supply", () => {
    const shared = netlistOf({
      // Through a contact from outside.
      VLOCK: "J2.2 J3.1 J3.3 D1.1:K D2.1:K",
      VFAN: "J4.1 D3.1:K",
      LOCK1: "J3.2 D1.2:A Q1.3:D",
      LOCK2: "J3.4 D2.2:A Q2.3:D",
      FAN1: "J5.1 D3.2:A Q3.3:D",
      FAN2: "J5.2 Q4.3:D",
      "+12V": "J2.1 U1.1:VIN:power_in",
      GND: "Q1.2:S Q2.2:S Q3.2:S Q4.2:S U1.2:GND:power_in",
    });
    const { classes } = proposeClasses({ netlist: shared });
    const evidence = classes.flatMap((row) => (row.kind === "power" ? row.evidence : []));
    expect(evidence).toEqual(
      expect.arrayContaining([
        "VLOCK: feeds what Q2 switches; confirm its current",
        "VFAN: feeds what Q3 switches; confirm its current",
      ]),
    );
  });

  // The current for a rail comes from two places, the labels on the power tree and the I_out of
  // the function that feeds it. Here +1V8 has 300 mA in the tree and at least 2500 mA in U1's
  // need, and 2.5 A is what it must be sized for, which gives 0.7 mm.
  it("size rails by the Brief's currents", () => {
    const netlist = netlistOf({ "+5V": "J1.1 U1.1", "+1V8": "U1.2:VOUT U2.1" });
    const needs = [{ param: "I_out", op: null, min: 2500, max: null, unit: "mA", text: null }];
    const brief = {
      diagrams: [{ id: "tree", mermaid: 'a -->|"5V · 1.2 A"| b -->|1.8V · 300 mA| c' }],
      functions: [{ id: "ldo", name: "LDO", refs: ["U1"], needs }],
    };
    const [low, high] = proposeClasses({ netlist, brief: brief as Brief }).classes;
    expect(low).toMatchObject({ current: 2.5, width: 0.7, voltage: 1.8 });
    // 1.2 A at 1 mm per ampere would be 1.2 mm, but that rule stops at 0.5 mm, and the result is
    // 0.5 mm.
    expect(high!.evidence[1]).toBe(
      "Current 1.2 A from Brief tree: 5V · 1.2 A; a supply's 1 mm per ampere, up to 0.5 mm: 0.5 mm",
    );
    // The first arrow gives a current without a voltage and so speaks for no rail. "Up to 100 mA"
    // counts as 0.1 A; 1 mm per ampere would make that 0.1 mm, thinner than the board's default
    // track, so 0.2 mm holds.
    const little = { ...brief, diagrams: [{ id: "tree", mermaid: "p -->|330 mA| a -->|5V, up to 100 mA| b" }] };
    const told = proposeClasses({ netlist, brief: little as Brief }).classes.flatMap(({ evidence }) => evidence);
    expect(told).toContain("Current 0.1 A from Brief tree: 5V · 100 mA; the board’s default track width: 0.2 mm");
    // Runs one diagram without functions and takes the entry for "5V". The keys are the rails'
    // voltages without a sign, so the net +5V is found as "5V".
    const drawn = (mermaid: string) =>
      briefCurrents({ diagrams: [{ id: "tree", mermaid }], functions: [] } as unknown as Brief, netlist).get("5V");
    // Commas again have two meanings. In "0,5 A" and "10,5 mA" they are decimal marks, while
    // "1,200 mA" has three digits behind the comma and means 1.2 A, not 1.2 mA. A number may also
    // start with its point, as .25 does.
    const amps = ["5V · 0,5 A", "5V,1,200 mA", "5V · .25 A", "5V · 10,5 mA"].map((label) => drawn(`a -->|${label}| b`));
    expect(amps.map((own) => own?.amps)).toEqual([0.5, 1.2, 0.25, 0.0105]);
    // One node gives all that leaves it; what comes in there flows on.
    expect(drawn("in -->|5V · 4 A| a[Buck]\na -->|5V · 4 A| b\n  a[Buck] -->|+5V · 700 mA| c -->|5V · 1 A| d")).toEqual(
      { amps: 4.7, from: "Brief tree: 5V · 4 A + 700 mA" },
    );
    // A letter and a digit with a V are not enough for a voltage: A5V gives null, while USB_VBUS
    // is known to be 5 V. The sign is dropped, so N5V gives 5 and -12V gives 12.
    expect(["24V_IN", "/x/VDD_1V2", "USB_VBUS", "A5V"].map(railVolts)).toEqual([24, 1.2, 5, null]);
    expect(["P3V3", "P1V8_AUX", "N5V", "-12V", "+3.3VA", "+3,3V_OUT"].map(railVolts)).toEqual([
      3.3, 1.8, 5, 12, 3.3, 3.3,
    ]);

    // What a buck puts out flows through its coil, and not out of the regulator for its own circuits.
    const buck = netlistOf({ BUCK_VCC: "U1.6:VCC C1.1", SW: "U1.1:SW L1.1", "+3V3": "L1.2 U2.1:VIN C2.1" });
    // Makes BUCK_VCC an output of U1 that looks like a supply. Without this the test could not
    // show that the converter's rated current is kept off its small internal supply.
    buck.nets[0]!.nodes[0]!.type = "power_out";
    const railsOf = (netlist: Netlist) =>
      [...briefCurrents({ diagrams: [], functions: brief.functions } as unknown as Brief, netlist).keys()].sort();
    // The rated current goes to the switch node and to the rail behind the coil, and BUCK_VCC must
    // not appear among the keys.
    expect(railsOf(buck)).toEqual(["3V3", "SW"]);
    // A step-up converter's coil carries what comes in.
    const boost = netlistOf({ VBAT: "U1.6:VIN L1.1", SW: "U1.1:SW L1.2", "+5V": "U1.5:VOUT C2.1" });
    // VBAT and SW are both missing: U1's rated output current says nothing directly of what flows
    // in the coil of a step-up converter, where the input current is larger than the output's.
    expect(railsOf(boost)).toEqual(["5V"]);
    const tree = { diagrams: [{ id: "tree", mermaid: "a -->|3V3 · 0.4 A| b\na -->|5V · 1 A| c" }], functions: [] };
    // With no functions given, the tree alone has to do. The buck's SW takes over the 0.4 A of 3V3
    // behind its coil, while the boost's SW gets nothing, though 5V has 1 A in the tree.
    const atSwitch = [buck, boost].map((each) => briefCurrents(tree as unknown as Brief, each).get("SW")?.amps);
    expect(atSwitch, "as the power tree has the rail behind the coil").toEqual([0.4, undefined]);
  });

  // The 20 lines of the bus are cut into groups of 16 and 4, which get numbered ids but share the
  // name I2C. The GPS lines appear twice, once as a TX/RX couple and once as the sheet io, so
  // groups may overlap. MOSI alone makes no group.
  it("group buses, connectors and sheets, 16 nets at a time", () => {
    const many = Array.from({ length: 20 }, (_, i) => `SDA${i + 1}`);
    const { groups, classes } = proposeClasses({ netlist: wires(...many, "/io/GPS_TX", "/io/GPS_RX", "MOSI") });
    expect(groups.map(({ id, name, nets }) => [id, name, nets.length])).toEqual([
      ["i2c_1", "I2C", 16],
      ["i2c_2", "I2C", 4],
      ["txrx_gps", "TX/RX GPS", 2],
      ["fn_io", "io", 2],
    ]);
    // All 23 nets fall into one class, and its evidence stops after 12 lines; the rest is counted,
    // 23 - 12 = 11.
    expect(classes[0]!.evidence.slice(12)).toEqual(["+11 more"]);
    // A connector with lines to two chips makes an interface group, which takes in the chips at
    // the other ends as well as the plug.
    const plug = proposeClasses({ netlist: netlistOf({ A: "J1.1 U1.1", B: "J1.2 U2.1" }) });
    expect(plug.groups).toMatchObject([{ id: "if_j1", kind: "interface", refs: ["J1", "U1", "U2"] }]);
  });
});

it("sizes copper by IPC-2221", () => {
  expect(ipcWidth(1, 20)).toBeCloseTo(0.197, 3);
  // An inner layer has half the constant of an outer one, so the copper's cross-section grows by
  // 2^(1/0.725), about 2.6. Copper of double thickness halves the width again, which leaves 1.3.
  expect(ipcWidth(1, 20, "inner", 2) / ipcWidth(1, 20)).toBeCloseTo(1.3, 2);
  // Widths go up to the next 0.05 mm and never below the default given as the last argument. 2 A
  // needs about 0.51 mm and gets 0.55; 5 A needs about 1.81 and gets 1.85; no current gives the
  // default 0.2.
  expect([0, 2, 3, 5].map((amps) => classWidth(amps, 20, 0.2))).toEqual([0.2, 0.55, 0.9, 1.85]);
  expect(widthForKind("high-current", 1, 20, 0.2)).toBe(widthForKind("power", 1, 20, 0.2));
  // A switch node is no thinner than a supply.
  expect([0.1, 0.5, 1, 2].map((amps) => widthForKind("switching", amps, 20, 0.2))).toEqual([0.2, 0.5, 0.5, 0.8]);
  // The argument is the drill in millimetres. A hole of 0.1 mm gives zero, so a caller that
  // divides a current by this figure has to expect that.
  expect([0.1, 0.15, 0.35, 0.6].map(viaCurrent)).toEqual([0, 0.2, 0.84, 1.1]);
  // A negative voltage counts by its size, so -48 V needs a gap like 48 V. Above 500 V the gap
  // keeps growing: 100 V more takes it from 2.5 to 3 mm.
  expect([30, -48, 500, 600].map((volts) => ipcSpacing(volts, "B2"))).toEqual([0.1, 0.6, 2.5, 3]);
  // Up to 60 V no distance for touch is asked for. From 400 V on, both samples come to 0.02 mm per
  // volt: 8 mm at 400 V and 11.3 mm at 565 V.
  expect([60, 170, 325, 400, 565].map(touchSpacing)).toEqual([0, 3, 6, 8, 11.3]);
});

// A finer track is proposed where three things hold: a chip has fine pins, the Default class still
// has the usual numbers, and no track has been drawn on these signals. Each group of expectations
// below breaks one of them and looks for three nulls, which mean that the board's own values
// stand.
it("proposes finer tracks for the signals of a chip with fine pins, as the fab makes them, where nobody has set or drawn others", () => {
  const pins = Object.fromEntries(Array.from({ length: 24 }, (_, i) => [`IO${i}`, `U1.${i} J1.${i}`]));
  // J1 names a pitch of 0.3 mm, finer than any chip here, in each of the netlists. The cases that
  // expect nothing show that a connector's pitch alone is no reason for fine tracks.
  const chip = (footprint: string) => netlistOf(pins, { U1: { footprint }, J1: { footprint: "FPC_P0.3mm" } });
  const fine = { netlist: chip("Package_DFN_QFN:QFN-32-1EP_5x5mm_P0.5mm_EP3.45x3.45mm"), fab: fabOf("jlcpcb") };
  const usual = { name: "Default", track_width: 0.2, clearance: 0.2, via_diameter: 0.6, via_drill: 0.3 };
  // The pads stand 0.4 mm apart, and the footprint's name has no pitch in it. So the distance has
  // to be measured on the board, which is why the same chip gives nulls without a board and a
  // proposal with one.
  const pads = Array.from({ length: 24 }, (_, i) => `(pad "${i}" smd rect (at ${i * 0.4} 0) (size 0.2 0.8))`);
  const placed = `(footprint "Own:Chip" (property "Reference" "U1") ${pads.join(" ")})`;
  // Reads the first class of the proposal for an empty plan. Each case overrides single facts of
  // the fine chip, so a difference from the first expectation comes from that fact alone. A class
  // without a via gives null in the third place.
  const proposed = (facts: Partial<LayoutFacts>) => {
    const [row] = classProposal(factsOf({ ...fine, classes: [usual], ...facts }), emptyLayout());
    return [row!.width, row!.clearance, row!.via && `${row!.via.size}/${row!.via.drill}`];
  };
  const none = [null, null, null];
  const least = (rules: object) => ({ boardRules: boardRules({ board: { design_settings: { rules } } }) });
  expect(proposed({})).toEqual([0.15, 0.15, "0.5/0.3"]);
  expect(proposed({ fab: fabOf("generic") })).toEqual([0.15, 0.15, "0.5/0.3"]);
  // The board's own rules raise the proposal. The track goes from 0.15 to the least width 0.18,
  // and a ring of 0.13 mm around a 0.3 mm hole makes the via 0.3 + 2 · 0.13 = 0.56 mm.
  expect(proposed(least({ min_track_width: 0.18, min_via_annular_width: 0.13 }))).toEqual([0.18, 0.15, "0.56/0.3"]);
  expect(proposed({ netlist: chip("Own:Chip") })).toEqual(none);
  expect(proposed({ netlist: chip("Own:Chip"), board: boardOf(placed) })).toEqual([0.15, 0.15, "0.5/0.3"]);
  expect(proposed({ netlist: chip("Package_SO:TSSOP-24_4.4x7.8mm_P0.65mm") })).toEqual(none);
  // A clearance of 0.18 in place of 0.2 is enough to count as set by somebody, though the other
  // three numbers are the usual ones, and then nothing is proposed.
  expect(proposed({ classes: [{ ...usual, clearance: 0.18 }] })).toEqual(none);
  // One track on one signal of the chip holds back the proposal for the whole class, since finer
  // rules would no longer match the copper that is there.
  expect(proposed({ board: boardOf(track("IO3", "0 0", "5 0")) })).toEqual(none);
  // A row may have been recorded without what is proposed for it.
  const facts = factsOf({ ...fine, classes: [usual] });
  // Records a plan with a given clearance and tells whether the check of the classes phase reports
  // a fact labelled Signals. With null the row lacks the proposed value and the fact appears; with
  // 0.2 the designer has decided, if differently from the 0.15 proposed, and the check stays
  // silent.
  const told = (clearance: number | null) => {
    const plan = planOf({ classes: [row("io", "signal", ["IO3"], { kicad: "Default", clearance })] });
    return checkPhase("classes", facts, plan, classProposal(facts, plan)).facts.some(
      ({ label }) => label === "Signals",
    );
  };
  expect([told(null), told(0.2)]).toEqual([true, false]);
});
