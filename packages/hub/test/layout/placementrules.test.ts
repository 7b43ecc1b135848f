/*
 * Drives the layout checks over small boards written as KiCad text and compares their findings
 * word for word, so a changed limit, message or measuring method shows up here. Most tests go the
 * same way: `netlistOf` or `gadget` gives the circuit, `boardOf` joins parts, tracks, vias and
 * pours, `check` judges both under a plan, and `said` picks the findings of the given rule
 * numbers. The coordinates are chosen so that the expected millimetres follow from them. Other
 * tests ask `modelFrom`, `floorplanFor`, `placementFacts` or `overlays` directly, for blocks,
 * proposed regions, capacitor owners and drawings. Several local helpers read variables that a
 * test changes between calls, so the order of the expectations matters there.
 */
import { asPlaced, floorplanFor, modelFrom, overlays } from "@gavrovesk/hub/layout/checks";
import { placementFacts } from "@gavrovesk/hub/layout/checks/placed";
import { copperWays, shortestWay } from "@gavrovesk/hub/layout/checks/routing/ways";
import { rectGap } from "@gavrovesk/hub/layout/floorplan";
import type {
  EdgeItem,
  LayoutAnchor,
  LayoutDecision,
  LayoutRegion,
  NetGroup,
  PassiveOverride,
} from "@gavrovesk/hub/layout/model";
import { waiversIn } from "@gavrovesk/hub/layout/model/items";
import type { PartAtPin } from "@gavrovesk/hub/layout/reasoned";
import { namedStep } from "@gavrovesk/hub/layout/routestep";
import { regions as regionsNow } from "@gavrovesk/hub/mcp/layout-tools/parts";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import { describe, expect, it } from "vitest";
import { boardOf, filled, part, THROUGH, track, via } from "../../../kicad/test/copper.js";
import { check, factsOf, finding, item, OUTLINE, ohms, planOf, row } from "./checked.js";
import { GADGET, netlistOf } from "./circuit.js";

/**
 * Default net classes for the gadget's nets. FEED has a rate but no impedance, so a long feed is
 * reported under them; tests that want a controlled feed pass their own row with `ohms(50)`. Nets
 * that are missing here, such as +5V, belong to no class unless a test adds a row for them.
 */
const classes = [
  row("gnd", "ground", ["GND"]),
  row("rails", "power", ["+12V", "VIN", "+3V3"]),
  row("sw", "switching", ["SW"]),
  row("rf", "rf", ["FEED"], { rate: "2.4 GHz" }),
];

/** The gadget with these parts on its board, each with all its pads at its place and a courtyard of 2 mm. */
function gadget(places: Record<string, string>, ...more: string[]) {
  // The pads are written in ascending pin number because `part` numbers them by their position,
  // from 1. The sort has to be numeric: as strings, pin 10 would come before pin 2 and the nets
  // would land on the wrong pads.
  const parts = Object.entries(places).map(([ref, at]) => {
    const pins = GADGET.nets.flatMap(({ name, nodes }) =>
      nodes.flatMap((node) => (node.ref === ref ? { ...node, name } : [])),
    );
    const pads = pins.sort((a, b) => Number(a.pin) - Number(b.pin)).map(({ name }): [string, string] => [name, "0 0"]);
    // The courtyard goes in by swapping the footprint's last bracket for the rectangle and a new
    // bracket, so it relies on `part` ending with exactly that bracket. With its sides 1 mm from
    // the middle, two parts 3 mm apart leave 1 mm between their courtyards.
    return part(ref, at, ...pads).replace(/\)$/, ' (fp_rect (start -1 -1) (end 1 1) (layer "F.CrtYd")))');
  });
  return { netlist: GADGET, board: boardOf(OUTLINE, ...parts, ...more) };
}

/** The board with another courtyard for its first part. */
const withYard = ({ text }: BoardFile, yard: string) =>
  new BoardFile("b", text.replace(/\(fp_rect [^)]*\) [^)]*\) \(layer "F.CrtYd"\)\)/, yard));

/** That of a module whose antenna keeps the room at its sides free. */
const ANTENNA_YARD = `(fp_poly (pts ${["-8 -4", "8 -4", "8 -2", "1 -2", "1 6", "-1 6", "-1 -2", "-8 -2"].map((at) => `(xy ${at})`).join(" ")}) (layer "F.CrtYd"))`;

/**
 * The name is the id in capitals, which is how a test can tell them apart in a message: a finding
 * is filed under "buck" and its sentence speaks of BUCK.
 */
const region = (id: string, box: LayoutRegion["box"], ...blocks: string[]) =>
  item<LayoutRegion>({ id, name: id.toUpperCase(), box, blocks });

// Both capacitors join the same two nets, so the netlist alone can't say which chip either serves;
// `atPins` is what records it, with the place where each was put.
it("leaves a capacitor to the pin that somebody put it beside, also when its block moved, until it is put elsewhere", () => {
  const nets = { VCC: "J1.1 U1.1:VCC:power_in U2.1:VCC:power_in C1.1 C2.1", GND: "J1.2 U1.2 U2.2 C1.2 C2.2" };
  const netlist = netlistOf(nets, { C1: { value: "100n" }, C2: { value: "100n" } });
  const atPins: PartAtPin[] = [
    { ref: "C1", pin: "U2.1", at: [40, 12, 0] },
    { ref: "C2", pin: "U1.1", at: [10, 12, 0] },
  ];
  // Three boards are compared. With both capacitors at their recorded places the records decide.
  // With U1 moved from x = 10 to 20 and C2 from 10, 12 to 20, 13, C2 still belongs to U1, though
  // its recorded place no longer matches. With both far from their records at y = 30, C1 falls to
  // U1 and C2 to U2, against what was recorded.
  const ownersAt = (u1: number, c1: string, c2: string) => {
    const places = { U1: `${u1} 10`, U2: "40 10", C1: c1, C2: c2 };
    const parts = Object.entries(places).map(([ref, at]) => part(ref, at, ["VCC", "0 0"], ["GND", "2 0"]));
    const { decoupling } = placementFacts(
      factsOf({ netlist, board: boardOf(OUTLINE, ...parts), atPins }),
      planOf(),
      [],
    );
    return decoupling.map(({ pin, caps }) => `${pin.ref} ${caps.join()}`);
  };
  expect(ownersAt(10, "40 12", "10 12")).toEqual(["U1 C2", "U2 C1"]);
  expect(ownersAt(20, "40 12", "20 13")).toEqual(["U1 C2", "U2 C1"]);
  expect(ownersAt(10, "10 30", "40 30")).toEqual(["U1 C1", "U2 C2"]);
});

// The same circuit and board are judged twice, once with U, Y and J parts renamed to IC, XTAL and
// CON. The findings must be equal after the names are turned back, so no rule may depend on those
// prefixes.
it("judges a board alike where another program has numbered its parts", () => {
  const places = { U1: "30 30", U3: "54 30", Y1: "30 45", J1: "2 10", F1: "40 10", J2: "58 5", D2: "40 5" };
  const { netlist, board } = gadget(places);
  const others = { U: "IC", Y: "XTAL", J: "CON" };
  // The quotes in the pattern keep the exchange to whole references with one digit. That works for
  // the netlist as JSON and for the board's text alike, and leaves net names such as Net-(U1-XIN)
  // as they are.
  const renamed = (text: string) =>
    Object.entries(others).reduce(
      (all, [own, other]) => all.replace(RegExp(`"${own}(\\d)"`, "g"), `"${other}$1"`),
      text,
    );
  const facts = {
    netlist: JSON.parse(renamed(JSON.stringify(netlist))),
    board: new BoardFile("b", renamed(board.text)),
  };
  const saidOf = (some: typeof facts) => [
    ...check("anchors", some, { classes }).said(403, 404),
    ...check("placement", some, { classes }).said(509, 510),
  ];
  const own = saidOf({ netlist, board });
  // Makes sure that the comparison has something to compare: the findings must mention at least
  // one part whose name was changed, or two empty lists would pass as equal.
  expect(own.join()).toContain("Y1");
  // Turns the foreign names in the findings back. The pattern looks for a word boundary instead of
  // quotes, since references stand bare within the sentences.
  const back = saidOf(facts).map((text) =>
    Object.entries(others).reduce(
      (all, [own, other]) => all.replace(RegExp(`\\b${other}(\\d)`, "g"), `${own}$1`),
      text,
    ),
  );
  expect(back).toEqual(own);
});

describe("Anchors", () => {
  it("keep feeds short, crystals at their pins and converters away", () => {
    // All pads of a part lie on its middle and are 1 mm wide, so copper gaps are the distance of
    // the middles less 1 mm: U3 to U2 is 8 - 1 = 7.0, Y1 to U1 is 8 - 1 = 7.0 and Y1 to U2 is 3 -
    // 1 = 2.0. The feed's length is the exception, as it is told from middle to middle, 10.0.
    const facts = gadget({ U3: "10 10", AE1: "20 10", U2: "10 18", U1: "10 29", Y1: "10 21" });
    expect(check("anchors", facts, { classes }).said(401, 402, 403, 405)).toEqual([
      "warning FEED: FEED: 10.0 mm pad to pad; λG/16 4.3 mm at 2.4 GHz, and the class has no impedance target.",
      "warning rf: RF copper is 7.0 mm from switch-node copper (10 mm at least).",
      "warning Y1: Y1 pin 1 is 7.0 mm from U1 pin 4 (6 mm at most).",
      "warning switch nodes: Y1 is 2.0 mm from switch-node copper (5 mm at least).",
    ]);
    // A class with an impedance target silences the finding for the same 10 mm of feed, and the
    // fact then reads as controlled instead of comparing it with λG/16.
    const controlled = check("anchors", facts, { classes: [row("rf", "rf", ["FEED"], ohms(50))] });
    expect([controlled.said(401), controlled.fact("RF feed")]).toEqual([
      [],
      "FEED: 10.0 mm pad to pad, controlled (50 Ω)",
    ]);
    // The class given here has no rate, so the frequency has to come from the Brief's sentence.
    // That names 16 MHz first, and the expected figure of 4.3 mm belongs to 2.4 GHz. The cast is
    // needed because the object has just the fields that matter here.
    const brief = { requirements: [{ text: "A clock of 16 MHz, BLE at 2.4 GHz" }], functions: [] } as unknown as Brief;
    const told = check("anchors", { ...facts, brief }, { classes: [row("rf", "rf", ["FEED"], ohms(50))] });
    expect(told.fact("RF feed")).toContain("λG/16 4.3 mm at 2.4 GHz");
  });

  it("tell of a radio that stands aside of its antenna with others between, and what makes room before that", () => {
    const nets = { RF: "U1.1:LNA_IN L1.1", FEED: "L1.2 AE1.1", LED: "U1.2 R1.1", GND: "U1.3:GND:power_in AE1.2 R1.2" };
    const elsewhere = { LED2: "U2.1 R9.1", GND: `${nets.GND} U2.2:GND:power_in R9.2` };
    const netlist = netlistOf({ ...nets, ...elsewhere }, { AE1: { footprint: "RF_Antenna:A" } });
    // `said` reads this array at each call, so what is pushed or popped further down changes the
    // plan of the following calls.
    const edges: EdgeItem[] = [];
    // The radio's RF pad is at 30, 18, since U1 stands at 30, 20 with that pad 2 mm above its
    // middle. How far it is aside counts along x alone: with the antenna's feed at 22, 4 this
    // gives 8.0 mm. L1, which the line runs through, stands close above the pin and is not what
    // blocks the way.
    const said = (antenna: string, between: string, box: LayoutRegion["box"], ...more: string[]) => {
      const board = boardOf(
        OUTLINE,
        part("U1", "30 20", ["RF", "0 -2"], ["LED", "-2 0"], ["GND", "0 2"]),
        part("L1", "30 16", ["RF", "0 0.5", 0.5], ["FEED", "0 -0.5", 0.5]),
        part("AE1", antenna, ["FEED", "0 0"], ["GND", "3 0"]),
        part("R1", between, ["LED", "0 0"], ["GND", "1 0"]),
        ...more,
      );
      const regions = [item<LayoutRegion>({ id: "r", name: "Radio", box, blocks: ["u1"] })];
      const classes = [row("rf", "rf", ["RF", "FEED"], ohms(50))];
      return check("anchors", { netlist, board }, { classes, regions, edges }).said(401);
    };
    const wide: LayoutRegion["box"] = [5, 6, 55, 35];
    // The region begins at x = 20, which leaves too little room for U1 with its pin in front of x
    // = 22. The advice is then to widen the region first; with `wide`, beginning at 5, the same
    // board gets the call that places U1.
    const [narrow] = said("22 4", "25 10", [20, 6, 55, 35]);
    expect(narrow).toMatch(
      /^warning U1 aside: U1’s radio pin 1 is 8\.0 mm aside of AE1’s feed, with R1 between, .* Place U1 .*; its region Radio has room for that if it reaches \d\.\d mm farther to the left\. Call layout_edit region/,
    );
    expect(said("22 4", "25 10", wide)).toEqual([
      expect.stringMatching(/Place U1 with that pin in front of it\. Call pcb_edit/),
    ]);
    // Its small parts need room behind it, too, and what has a place in the plan moves only when it is named.
    edges.push(item<EdgeItem>({ id: "R1", edge: null }));
    // The region now ends at y = 13, so what it lacks is depth. R1 has an entry in the plan's
    // edges, and the proposed call therefore has to name it beside U1.
    expect(said("22 4", "25 10", [5, 6, 55, 13])).toEqual([
      expect.stringMatching(/if it reaches \d\.\d mm farther to the bottom\. .* also: \["U1","R1"\]\}\.$/),
    ]);
    // Takes R1's entry out again. Without this the expectations below would run with R1 still held
    // by the plan.
    edges.pop();
    // Parts of another block stay where they are when the radio's is placed anew.
    const other = part("R9", "21 12", ["LED2", "0 0"], ["GND", "1 0"]);
    // R9 hangs on U2 through LED2 and so is of another block than the radio. It stands where U1
    // would go, and the advice names it as what must make room instead of moving it.
    expect(said("22 4", "25 10", wide, other)).toEqual([
      expect.stringMatching(
        /Place U1 with that pin in front of it, for which R9 must make room, or move AE1 along its edge\.$/,
      ),
    ]);
    // In the corner at 1.5, 1.5 no place in front of the antenna is left for U1, so the advice
    // turns to the antenna.
    expect(said("1.5 1.5", "25 10", wide)).toEqual([
      expect.stringContaining("no room for U1 in front of it: move AE1 along its edge"),
    ]);
    // Two boards with nothing to tell: an antenna at x = 29 is 1 mm aside of the pin at 30, and
    // with R1 at 40, 30 nothing stands between the two.
    expect([said("29 4", "29.5 10", wide), said("22 4", "40 30", wide)]).toEqual([[], []]);
    // A drawn feed ends the advice. The track runs from L1's FEED pad, 0.5 mm above its middle at
    // 30, 16, to the antenna.
    expect(said("22 4", "25 10", wide, track("FEED", "30 15.5", "22 4"))).toEqual([]);
    // A module's pin may lead to its socket directly.
    const direct = netlistOf({ RF: "U1.1:ANT J1.1", LED: "U1.2 R1.1" }, { J1: { footprint: "Connector_Coaxial:SMA" } });
    // No matching part lies between the radio and its socket here. The pin at x = 30 and the
    // socket at x = 20 give the 10.0 mm.
    const module = [part("U1", "30 20", ["RF", "0 -2"], ["LED", "0 2"]), part("J1", "20 2", ["RF", "0 0"])];
    const board = boardOf(OUTLINE, ...module, part("R1", "25 10", ["LED", "0 0"]));
    expect(
      check("anchors", { netlist: direct, board }, { classes: [row("rf", "rf", ["RF"], ohms(50))] }).said(401),
    ).toEqual([expect.stringContaining("U1’s radio pin 1 is 10.0 mm aside of J1’s feed, with R1 between")]);
  });

  // Runs the same circuit mirrored, with U1's lines to U2 on its left (-1) or its right (1). The
  // region proposed for U2's block has to change sides with them.
  it.each([-1, 1])(
    "propose a region for what a radio leads to on its pins’ side of the antenna’s feed (%i)",
    (side) => {
      const pins = [2, 3, 4];
      const lines = Object.fromEntries(pins.map((pin) => [`IO${pin}`, `U1.${pin} U2.${pin}`]));
      // Gives each chip three resistors of its own on nets that nothing else shares. Adding 4 for
      // the second chip keeps the references apart: U1 gets R2 to R4 on its pins 6 to 8, U2 gets
      // R6 to R8 on its own.
      const own = ["U1", "U2"].flatMap((chip, i) =>
        pins.map((pin) => [`${chip}${pin}`, `${chip}.${pin + 4} R${pin + 4 * i}.1`]),
      );
      const nets = { RF: "U1.1:ANT AE1.1", ...lines, ...Object.fromEntries(own) };
      const netlist = netlistOf(nets, { AE1: { footprint: "RF_Antenna:A" } });
      // Pins 2 to 4 lie in a column 2 mm beside U1's middle, at -1, 0 and 1 mm in y; the sign of x
      // is what the two runs differ in.
      const aside = pins.map((pin): [string, string] => [`IO${pin}`, `${2 * side} ${pin - 3}`]);
      // The board is cut to 16 mm in height, and U1 at y = 70 is not on it yet, so the floorplan
      // has to find its place. The antenna at x = 30 is the line that the sides are counted from.
      const board = boardOf(
        OUTLINE.replace("60 40", "60 16"),
        part("U1", "30 70", ["RF", "0 -2"], ...aside),
        part("AE1", "30 2", ["RF", "0 0"]),
      );
      const edges = [item<EdgeItem>({ id: "AE1", edge: "top" })];
      const classes = [row("rf", "rf", ["RF"], ohms(50))];
      const { regions } = floorplanFor(factsOf({ netlist, board }), planOf({ classes, edges }), [])!;
      const [x1 = 0, , x2 = 0] = regions.find(({ blocks }) => blocks.includes("u2"))?.box ?? [];
      // The middle of U2's region is compared with x = 30, the antenna's feed. The regions go into
      // the message so that a failure shows the whole proposal.
      expect(Math.sign((x1 + x2) / 2 - 30), JSON.stringify(regions)).toBe(side);
    },
  );

  it("leave room between a dangerous voltage and what has no part at it", () => {
    // K1 joins the dangerous LINE to A, while U1 and R1 touch no LINE at all. These two wait
    // beyond the outline, and where their region is proposed is what the test measures.
    const netlist = netlistOf({ LINE: "J1.1 K1.1", A: "K1.2 U1.1 R1.1", B: "U1.2 R1.2" });
    const board = boardOf(
      OUTLINE,
      part("J1", "12 5", ["LINE", "0 0", 2]),
      part("K1", "12 15", ["LINE", "0 0", 2]),
      part("U1", "60 60", ["A", "0 0"], ["B", "1 0"]),
      part("R1", "70 60", ["A", "0 0"], ["B", "1 0"]),
    );
    // Measures from the proposed region to J1's pad, which is 2 mm wide at 12, 5 and so covers 11
    // to 13 by 4 to 6. At 48 V the region may come within 3 mm; at 325 V at least 6 mm must stay
    // free.
    const gapAt = (voltage: number) => {
      const plan = planOf({ classes: [row("line", "high-voltage", ["LINE"], { voltage })] });
      const [x1, y1, x2, y2] = floorplanFor(factsOf({ netlist, board }), plan, [])!.regions[0]!.box;
      return rectGap({ x1, y1, x2, y2 }, { x1: 11, y1: 4, x2: 13, y2: 6 });
    };
    expect(gapAt(48)).toBeLessThan(3);
    expect(gapAt(325)).toBeGreaterThanOrEqual(6);
  });

  it("tell of each crystal pin how far it is from the chip's", () => {
    // 28 - 25 = 3 mm between the middles, less the 1 mm of the pads, gives the 2.0 mm of the fact.
    const { fact } = check("anchors", gadget({ U1: "10 28", Y1: "10 25" }), { classes });
    expect(fact("Y1.1 to U1.4")).toBe("2.0 mm");
  });

  it("tell of a crystal whose tracks go a long way round", () => {
    const net = "Net-(U1-XIN)";
    // Draws a line through the given corners: each end is joined to the one before it, so n
    // corners make n - 1 tracks.
    const to = (...ends: string[]) => ends.slice(1).map((end, i) => track(net, ends[i]!, end));
    const said = (...tracks: string[]) =>
      check("anchors", gadget({ U1: "10 28", Y1: "10 25", C6: "10 23" }, ...tracks), { classes }).said(403);
    // U1 and C6 are 5 mm apart. The first line is 2 + 5 + 2 = 9 mm long and passes; the second is
    // 4 + 8 + 4 + 3 = 19 mm and is told.
    expect(said(...to("10 28", "12 28", "12 23", "10 23"))).toEqual([]);
    expect(said(...to("10 28", "14 28", "14 20", "10 20", "10 23"))).toEqual([
      expect.stringMatching(
        /^warning Y1 tracks: Y1’s tracks go a long way round: Net-\(U1-XIN\) 19\.0 mm for 5\.0 mm\. /,
      ),
    ]);
  });

  it("let a converter's own pins be near its switch pin, and no other's", () => {
    const netlist = netlistOf({ SW: "U1.1:SW L1.1", SS: "U1.2:SS C1.1", REF: "U2.1:VREF C2.1" });
    const pads = { U1: ["SW", "SS"], L1: ["SW"], U2: ["REF"] };
    // The parts stand 2 mm apart in a row: U1 at 0, L1 at 2, U2 at 4. SS lies right on SW at U1
    // and is let off as the converter's own pin, while REF at U2 is 4 - 2 - 1 = 1.0 mm from the
    // coil's pad.
    const board = boardOf(
      ...Object.entries(pads).map(([ref, nets], i) =>
        part(ref, `${2 * i} 0`, ...nets.map((net): [string, string] => [net, "0 0"])),
      ),
    );
    const rows = [row("sw", "switching", ["SW"]), row("quiet", "analog", ["SS", "REF"])];
    expect(check("anchors", { netlist, board }, { classes: rows }).said(405)).toEqual([
      "warning switch nodes: REF is 1.0 mm from switch-node copper (5 mm at least).",
    ]);
    // A converter's own net is let off near its pins but not along its whole way. The SS track
    // comes back to 30, 3, right above the end of the SW track at 30, 0, and 3 mm less half the
    // width of both leaves 2.8.
    const far = [track("SW", "0 0", "30 0"), track("SS", "0 0", "0 9"), track("SS", "0 9", "30 3")];
    const routed = new BoardFile(board.file, board.text.replace(/\)\s*$/, `${far.join("")})`));
    // REF is left out of the class this time, because U2's pad at x = 4 now lies on the SW track
    // and would add a finding of its own.
    expect(
      check("anchors", { netlist, board: routed }, { classes: [rows[0]!, row("quiet", "analog", ["SS"])] }).said(405),
    ).toEqual(["warning switch nodes: SS is 2.8 mm from switch-node copper (5 mm at least)."]);
  });

  it("let a radio's own converter be as near its match and its crystal as its pins are, and no nearer", () => {
    const netlist = netlistOf(
      { SW: "U1.1:DCC_SW L1.1", XTA: "U1.2:XTA Y1.1", RFO: "U1.3:RFO FL1.1", FEED: "FL1.2 AE1.1" },
      { FL1: { footprint: "RF_Converter:Balun" }, AE1: { footprint: "RF_Antenna:A" } },
    );
    const rows = [row("sw", "switching", ["SW"]), row("rf", "rf", ["FEED"])];
    // The limits come from the chip itself. Its RFO pad is 4 - 1 = 3 mm from its SW pad and its
    // XTA pad 3 - 1 = 2 mm, so the match is held to 3 mm and the crystal to 2 instead of the usual
    // 10 and 5.
    const said = (coil: string) => {
      const board = boardOf(
        part("U1", "0 0", ["SW", "0 0"], ["XTA", "0 3"], ["RFO", "4 0"]),
        ...[part("L1", coil, ["SW", "0 0"]), part("Y1", "0 5", ["XTA", "0 0"])],
        ...[part("FL1", "7 0", ["RFO", "0 0"], ["FEED", "2 0"]), part("AE1", "20 0", ["FEED", "0 0"])],
      );
      return check("anchors", { netlist, board }, { classes: rows }).said(402, 405);
    };
    // With the coil at the far side, Y1 is 4 mm from the SW pad, under the general 5 mm but over
    // the chip's own 2 mm. At 7, 2 the coil is 1 mm from FL1's FEED pad in x and in y, which makes
    // 1.4 mm. At 1, 6.5 it overlaps Y1 in x and leaves 1.5 - 1 = 0.5 mm in y.
    expect(said("-3 0")).toEqual([]);
    expect(said("7 2")).toEqual(["warning rf: RF copper is 1.4 mm from switch-node copper (3 mm at least)."]);
    expect(said("1 6.5")).toEqual(["warning switch nodes: Y1 is 0.5 mm from switch-node copper (2 mm at least)."]);
  });

  it("hear no switch node through ground, but for its vias", () => {
    const netlist = netlistOf({ SW: "U1.1:SW L1.1", REF: "U2.1:VREF C2.1" });
    const rows = [row("sw", "switching", ["SW"]), row("quiet", "analog", ["REF"])];
    // REF runs on the back from 40, 0 to right under the switch pin at 0, 0. `x` is where the
    // ground on the inner layer begins: from -9 it lies between the two, from 3 it leaves the
    // switch pin uncovered and the gap counts as 0.0 mm.
    const said = (x: number, ...more: string[]) => {
      const parts = [part("U1", "0 0", ["SW", "0 0"]), part("U2", "40 0", ["REF", "0 0"])];
      const back = [via("REF", "40 0"), track("REF", "40 0", "0 0", { layer: "B.Cu" })];
      const board = boardOf(...parts, ...back, filled("GND", "In1.Cu", "", x, -9, 60, 9), ...more);
      return check("anchors", { netlist, board }, { classes: rows }).said(405);
    };
    expect(said(-9)).toEqual([]);
    expect(said(3)).toEqual(["warning switch nodes: REF is 0.0 mm from switch-node copper (5 mm at least)."]);
    // A via goes through the ground layer and brings SW to the back. It is 2 mm from the middle of
    // the REF track, and its radius and half the track's width leave 1.6 mm.
    expect(said(-9, via("SW", "0 2"))).toEqual([
      "warning switch nodes: REF is 1.6 mm from switch-node copper (5 mm at least).",
    ]);
  });

  it("do not pass feeds and crystals whose parts are not on the board", () => {
    expect(check("anchors", gadget({ U3: "10 10", U1: "10 28" }), { classes }).said(401, 403)).toEqual([
      "skipped: FEED: its parts are not on the board yet.",
      "skipped: Not on the board yet: Y1.",
    ]);
    // They wait for their places beside it, one near the other.
    const waiting = { U3: "10 110", AE1: "40 110", U2: "10 118", U1: "10 129", Y1: "10 140" };
    // All five parts are on the board file but below the outline, which ends at y = 40. They stand
    // close enough to each other to cause findings, and have to be passed over as not placed.
    expect(check("anchors", gadget(waiting), { classes }).said(401, 402, 403, 405)).toEqual([
      "skipped: FEED: its parts are not on the board yet.",
      "skipped: The RF parts or the converters are not on the board yet.",
      "skipped: Not on the board yet: Y1.",
      "skipped: The converters are not on the board yet.",
    ]);
    // Before there is an outline, a sync puts them into a row at the sheet's corner.
    const netlist = netlistOf({ SW: "U1.1:SW:output L1.1", XI: "U2.1:XI Y1.1" });
    // Without an outline, being beside the board can't be told from it. The row at y = 10 counts
    // as not yet placed and the same row at y = 30 as placed; there neighbours are 10 - 1 = 9.0 mm
    // apart.
    const on = (y: number) => {
      const pads = { U1: "SW", L1: "SW", U2: "XI", Y1: "XI" };
      const parts = Object.entries(pads).map(([ref, net], i) => part(ref, `${10 * i} ${y}`, [net, "0 0"]));
      const facts = { netlist, board: boardOf(...parts) };
      const plan = { classes: [row("sw", "switching", ["SW"])] };
      return [...check("anchors", facts, plan).said(403, 405), ...check("placement", facts, plan).said(506)];
    };
    expect(on(30)).toEqual([
      "warning Y1: Y1 pin 1 is 9.0 mm from U2 pin 1 (6 mm at most).",
      "info L1: L1's pad is 9.0 mm from U1 SW (8 mm at most).",
    ]);
    expect(on(10)).toEqual([
      "skipped: Not on the board yet: Y1.",
      "skipped: The converters are not on the board yet.",
      "skipped: No part has its place on the board yet.",
    ]);
  });

  it("take an oscillator's supply for no clock line, and its rail's capacitors for no load", () => {
    const netlist = netlistOf({ "+3V3": "X1.1 U1.1:VDD:power_in C1.1", GND: "C1.2" });
    // X1's only pin here is on +3V3. If the supply passed for a clock line, U1 at 20 mm would be
    // too far away for rule 403, and C1 would be judged as a crystal's load by rule 509.
    const board = boardOf(...["X1", "U1", "C1"].map((ref, i) => part(ref, `${20 * i} 0`, ["+3V3", "0 0"])));
    expect(check("anchors", { netlist, board }).said(403)).toEqual([]);
    expect(check("placement", { netlist, board }).said(509)).toEqual(["skipped: No crystal with load capacitors."]);
  });

  it("let power cross no region, whichever way its corners are recorded", () => {
    // The box of `mcu` has its larger corner first. Read in order it covers 15 to 25 by 5 to 15,
    // so the line from J1 at 2, 10 to F1 at 40, 10 goes through it. The line starts inside
    // `entry`, which is not told.
    const regions = [region("mcu", [25, 15, 15, 5]), region("entry", [0, 0, 10, 20])];
    expect(check("anchors", gadget({ J1: "2 10", F1: "40 10" }), { classes, regions }).said(404)).toEqual([
      "info J1–F1: The power chain J1 → F1 crosses the MCU region.",
      "skipped: Not on the board yet: U2, L1, U1, U3.",
    ]);
    // Once the plan anchors J1 in `mcu`, the crossing is of the part's own region. The one text
    // left is the one about parts that are not on the board.
    const own = [item<LayoutAnchor>({ ref: "J1", region: "mcu" })];
    const told = check("anchors", gadget({ J1: "2 10", F1: "40 10" }), { classes, regions, anchors: own }).said(404);
    expect(told, "but that of a part's own").toHaveLength(1);
    // U1 and U3 are loads side by side: nothing leads from one to the other, across the region between them.
    const places = gadget({ J1: "2 10", F1: "8 10", U2: "12 10", L1: "30 30", U1: "14 30", U3: "50 30" });
    // The region covers x 20 to 25 and y 25 to 35, which the line from L1 to U1 at y = 30 crosses.
    // The line from U2 to L1 passes above it, reaching about y = 24.4 at x = 25. A line from U1 to
    // U3 would cross it, too, so its absence shows that the two loads aren't chained.
    const between = check("anchors", places, { classes, regions: [region("entry", [20, 25, 25, 35])] });
    expect([between.fact("Power chain"), between.said(404)]).toEqual([
      "J1 → F1 → U2 → L1 → U1, U3",
      ["info L1–U1: The power chain L1 → U1 crosses the ENTRY region."],
    ]);
  });

  it("stand where the Brief says", () => {
    // The second sentence names no reference, and the function called Processor is what leads from
    // it to U1. The third tells which way J2 faces, which must not be read as a place at an edge.
    const texts = ["J1 goes on the left edge.", "The processor sits in the middle.", "J2 faces left."];
    const requirements = texts.map((text, i) => ({ id: `R-${i + 1}`, text, category: "mechanical", status: "agreed" }));
    const brief = { requirements, functions: [{ id: "mcu", name: "Processor", refs: ["U1"] }] } as unknown as Brief;
    const { said, fact } = check(
      "anchors",
      { ...gadget({ J1: "6 10", J2: "50 10", U1: "31 20" }), brief },
      { classes },
    );
    // J1's courtyard begins 1 mm left of its middle, so at x = 6 it is 5.0 mm from the edge. U1 at
    // 31, 20 is 1.0 mm from the middle of the 60 by 40 board.
    expect(said(406)).toEqual(["warning J1 left: J1 is 5.0 mm from the left edge; the Brief (R-1) places it there."]);
    expect(fact("Brief: U1")).toBe("at the center (1.0 mm)");
  });

  // Each row pairs a sentence with the places that it should yield. The later ones have words that
  // only look like places: "middle" along an edge, "right-angle", "center-positive", "top side"
  // and "left of J2".
  it.each([
    ["J1 at the left, J2 on the right edge", ["J1 left", "J2 right"]],
    ["Left edge: J1; on the right edge: J2", ["J1 left", "J2 right"]],
    ["J1 and J2 on the left edge", ["J1 left", "J2 left"]],
    ["J1 sits in the middle of the left edge", ["J1 left"]],
    ["J1 is a right-angle header on the left edge", ["J1 left"]],
    ["J1 takes a plug of 2.1 mm, center-positive, and sits on the top side, left of J2", []],
  ])("reads where “%s” puts them", (text, places) => {
    // Both connectors stand well inside the board, so every edge that is read from the sentence
    // makes a finding, and the targets of these findings show how it was read.
    const requirements = [{ id: "R-1", text, category: "mechanical", status: "agreed" }];
    const brief = { requirements, functions: [] } as unknown as Brief;
    const { hits } = check("anchors", { ...gadget({ J1: "30 20", J2: "30 30" }), brief }, { classes });
    expect(hits.flatMap(({ rule, target }) => (rule === "LW-406" ? target : []))).toEqual(places);
  });

  it("stand at an edge with their body, not with the free space round their antenna", () => {
    const { netlist, board } = gadget({ U3: "30 20" });
    // The courtyard reaches 20 mm above U3 at y = 20, right up to the edge; measured by it, U3
    // would stand there already. The body on F.Fab begins at y = 19, which is the 19.0 mm
    // expected.
    const drawn =
      '(fp_rect (start -20 -20) (end 20 2) (layer "F.CrtYd")) (fp_rect (start -1 -1) (end 1 1) (layer "F.Fab"))';
    const requirements = [{ id: "R-1", text: "U3 goes on the top edge.", category: "mechanical", status: "agreed" }];
    const brief = { requirements, functions: [] } as unknown as Brief;
    expect(check("anchors", { netlist, board: withYard(board, drawn), brief }).said(406)).toEqual([
      "warning U3 top: U3 is 19.0 mm from the top edge; the Brief (R-1) places it there.",
    ]);
  });
});

describe("Placement", () => {
  // Ties C4 to U3's supply pin by the plan, so that tests can move C4 alone and know which pin it
  // is judged against.
  const passives = [item<PassiveOverride>({ ref: "C4", role: "decoupling", anchor: "U3.1" })];

  // C4 is the one part that differs: 2 mm from U3 it counts, 12 mm from it one of the four pins
  // goes without.
  it.each([
    ["32", "4, 4 with a capacitor within 6 mm"],
    ["42", "4, 3 with a capacitor within 6 mm"],
  ])("counts the supply pins that a capacitor stands at, also a converter's input, with one at %s", (x, expected) => {
    const parts = { U1: "10 10", U2: "10 25", U3: "30 10", C1: "12 25", C3: "12 10", C4: `${x} 10`, C5: "10 12" };
    expect(check("placement", gadget(parts), { classes }).fact("Supply pins")).toBe(expected);
    // Puts a 1 before each y, so "10 10" becomes "10 110". That takes the parts below the outline
    // with their distances to each other unchanged, and none of the four pins may count as served.
    const waiting = Object.fromEntries(Object.entries(parts).map(([ref, at]) => [ref, at.replace(" ", " 1")]));
    expect(check("placement", gadget(waiting), { classes }).fact("Supply pins")).toMatch("4, 0 with");
  });

  it.each([
    [2.9, true],
    [4, true, "info U3.1: U3 VCC: C4 is 4.0 mm from the pin."],
    [7, false, "warning +3V3: U3 VCC: C4 is 7.0 mm from the pin (6 mm at most)."],
  ])("judges and draws a capacitor that the plan gives to a pin %s mm away", (d, ok, ...expected) => {
    // U3 is at x = 10 and both pads are 1 mm wide, so placing C4 at 11 + d makes the gap exactly
    // d. The drawing takes its `ok` from the 6 mm limit and stays true at 4 mm, where the text is
    // already an info.
    const facts = gadget({ U3: "10 10", C4: `${11 + d} 10` });
    expect(check("placement", facts, { classes, passives }).said(503)).toEqual(expected);
    expect(overlays(factsOf(facts), planOf({ classes, passives }), []).roles).toMatchObject([
      { ref: "C4", pin: "U3.1", distance: d, limit: 6, ok },
    ]);
  });

  it.each([
    ["+3V3", "all that was told"],
    ["U3.1", "the pin alone"],
  ])("lets a waiver of %s, %s, hold until the capacitor stands much farther off", (target) => {
    // C4 at 3 + d leaves a gap of d to U3 at x = 2. The hits are kept whole rather than as text
    // because the waiver is built from their fields.
    const hitsAt = (d: number, decisions: LayoutDecision[] = []) =>
      check("placement", gadget({ U3: "2 10", C4: `${3 + d} 10` }), { classes, passives, decisions }).hits.filter(
        ({ rule }) => rule === "LW-503",
      );
    // The default in the pattern is evaluated only when there is no first hit, so a missing
    // finding fails the test there with a clear cause.
    const [{ names, off } = expect.fail()] = hitsAt(27);
    // The waiver takes over the distance that was told at 27 mm. One for the rail also takes the
    // names that were told, as the rail may have several pins; one for a pin needs none.
    const known = { id: "LD-1", kind: "waiver", rule: "LW-503", target, off } as const;
    const waiver = item<LayoutDecision>({ ...known, ...(target === "+3V3" && { names }) });
    const told = (d: number, decisions = [waiver]) =>
      hitsAt(d, decisions).flatMap((hit) => (waiversIn({ decisions })(hit) ? [] : hit.text));
    // The waiver holds at 27 and at 30 mm, but not at 49. One that has no `off` has nothing to
    // compare with and holds at 49, too.
    expect([told(27), told(30)]).toEqual([[], []]);
    expect(told(49)).toEqual(["U3 VCC: C4 is 49.0 mm from the pin (6 mm at most)."]);
    const { off: _off, ...older } = waiver;
    expect(told(49, [older])).toEqual([]);
  });

  it("names each supply pin that has no capacitor near it, the farthest with their distances", () => {
    const chips = ["U1", "U2", "U3", "U4", "U5"];
    const pins = chips.map((ref) => `${ref}.1:VCC:power_in`).join(" ");
    const netlist = netlistOf({ "+5V": `${pins} C1.1`, GND: "C1.2" });
    // The chips stand at x = 2, 5, 8, 11 and 14 and the capacitor at 38, so U1 is the farthest at
    // 35 mm. The three farthest come with their distances, U4 and U5 by pin alone.
    const placed = chips.map((ref, i) => part(ref, `${2 + 3 * i} 10`, ["+5V", "0 0"]));
    const board = boardOf(OUTLINE, part("C1", "38 10", ["+5V", "0 0"]), ...placed);
    expect(check("placement", { netlist, board }, { classes: [row("rails", "power", ["+5V"])] }).said(503)).toEqual([
      expect.stringMatching(
        /: 5 supply pins .* U1 VCC: .*; U2 VCC: .*; U3 VCC: .*; and U4\.1, U5\.1 \(6 mm at most\)\.$/,
      ),
    ]);
  });

  it("tells of a rail whose capacitors are all left out", () => {
    const said = (...unfitted: string[]) => {
      // R1 is unfitted in all three runs and joins +5V to ground like the capacitors do. That it
      // is missing from "not populated: C1, C2" shows that other parts are not counted as
      // capacitors.
      const netlist = netlistOf(
        { "+5V": "J1.1 U1.1:VCC:power_in C1.1 C2.1 R1.1", GND: "J1.2 U1.2 C1.2 C2.2 R1.2" },
        Object.fromEntries([...unfitted, "R1"].map((ref) => [ref, { dnp: true as const }])),
      );
      const placed = ["J1", "U1", "C1", "C2"].map((ref, i) => part(ref, `${2 + 2 * i} 10`, ["+5V", "0 0"]));
      return check("placement", { netlist, board: boardOf(OUTLINE, ...placed) }, { classes }).said(503);
    };
    // With C1 left out, C2 at x = 8 is still 3 mm from U1 at x = 4, which is enough. The finding
    // comes when neither is fitted, and it gives the cause instead of a distance.
    expect([said(), said("C1")].flat()).toEqual([]);
    expect(said("C1", "C2")).toEqual([
      "warning +5V: U1 VCC: no capacitor from +5V to ground is fitted (not populated: C1, C2).",
    ]);
  });

  it("tells of each chip's pin that wants a capacitor and whose rail has none", () => {
    const netlist = netlistOf(
      {
        "+12V": "J1.1 R1.1 U1.1:VIN:power_in U3.5:VBUS:input",
        SW: "U1.2:SW:power_out L1.1",
        "+5V": "L1.2 C1.1 R3.1 U3.1:VDD:power_in",
        "+3V3": "R2.1 U2.1:VDD:power_in J1.3",
        // What a chip makes for itself.
        CORE: "U2.2:VDD_SPI:power_out",
        DEC1: "U2.3:DEC1",
        // None of these is short of anything: behind a shunt, at a cell, a high side's, what sets a current, an antenna's
        // and a heater's end that is switched.
        SENSED: "R3.2 U4.1:VCC:power_in",
        CELL: "BT1.1 U3.2:VBAT:power_in",
        HIGH: "U4.2:VB:power_in C2.1 D1.1",
        PHASE: "U4.3:VS C2.2",
        ZQ: "U3.3:ZQ:power_in R4.1",
        LNA: "U5.1:VCC_RF:power_out R5.1",
        BIAS: "R5.2 C3.1 L2.1",
        HEAT: "U3.6:VH-:power_in Q1.3:D",
        GND: "Q1.2:S C3.2 J1.2 C1.2 R4.2 BT1.2 U1.3:GND:power_in U2.4:GND:power_in U3.4:GND:power_in U4.4:GND:power_in",
      },
      { C1: { value: "10u" }, R3: { value: "10m" }, R5: { value: "10" } },
    );
    // U1 and U2 are not on this board. Their pins are told all the same, since what they lack
    // shows in the schematic without any place. +5V is fine, with C1 next to U3.
    const board = boardOf(OUTLINE, part("C1", "4 10", ["+5V", "0 0"]), part("U3", "5 10", ["+5V", "0 0"]));
    expect(
      check("placement", { netlist, board }, { classes: [row("rails", "power", ["+5V"])] }).said(503, 505),
    ).toEqual([
      "warning +3V3: U2 VDD: the schematic has no capacitor from +3V3 to ground.",
      "warning CORE: U2 VDD_SPI: the schematic has no capacitor from CORE to ground.",
      "warning DEC1: U2 DEC1: the schematic has no capacitor from DEC1 to ground.",
      "warning +12V: U1 VIN: the schematic has no capacitor from +12V to ground.",
    ]);
  });

  it.each(["power_in", "input"])("asks for a capacitor at a VCC of type %s on a rail with only a large one", (type) => {
    const netlist = netlistOf(
      { "+5V": `J1.1 U1.1:VCC:${type} C1.1`, GND: "J1.2 U1.2 C1.2" },
      { C1: { value: "220u" } },
    );
    // A capacitor of 220u does not excuse the pin from having one nearby, and it is the nearest
    // there is: 38 - 4 - 1 = 33.0 mm. Both pin types have to lead to the same text.
    const placed = Object.entries({ J1: "2 10", C1: "4 10", U1: "38 10" });
    const board = boardOf(OUTLINE, ...placed.map(([ref, at]) => part(ref, at, ["+5V", "0 0"])));
    expect(check("placement", { netlist, board }, { classes: [row("rails", "power", ["+5V"])] }).said(503)).toEqual([
      "warning +5V: U1 VCC: C1 is 33.0 mm from the pin (6 mm at most).",
    ]);
  });

  it("gives a rail's large capacitor to what drives a motor, unless that draws little, and tells where it is far off", () => {
    const netlist = netlistOf(
      {
        "+24V": "U1.1:VIN:power_in U2.1:VM:power_in C1.1 C2.1 C3.1",
        SW: "U1.2:SW:power_out L1.1",
        "+5V": "L1.2 U3.1:VDD:power_in C4.1",
        // Only the driver's logic is there.
        "+3V3": "U2.4:VCC_IO:power_in C5.1",
        OWN: "U2.5:VINT:power_in C6.1",
        MOTOR: "U2.2:OUT1:power_out J1.1",
        GND: "C1.2 C2.2 C3.2 C4.2 C5.2 C6.2 U1.3:GND:power_in U2.3:GND:power_in U3.2:GND:power_in",
      },
      { C1: { value: "220u" }, C2: { value: "10u" }, C3: { value: "100n" }, C4: { value: "220u" } },
    );
    // Returns the pin that C1 is given to, whether it is near enough, and the texts of rule 503.
    // `x` moves C1 along the row between the converter U1 at 2 and the driver U2 at 40, and
    // `drawn` swaps the circuit while the places stay.
    const told = (x: number, current: number | null, drawn = netlist) => {
      const parts = Object.entries({
        U1: "2 10",
        C2: "4 10",
        C3: "39 10",
        U2: "40 10",
        Q1: "42 10",
        D1: "44 10",
        C1: `${x} 10`,
      });
      // Pads are taken from the circuit that is being told about. Q1 and D1 stand on every one of
      // these boards, but have no pads with the first netlist, which doesn't know them.
      const pads = (ref: string) =>
        drawn.nets.flatMap(({ name, nodes }) => nodes.flatMap((node) => (node.ref === ref ? [[name, "0 0"]] : [])));
      const board = boardOf(OUTLINE, ...parts.map(([ref, at]) => part(ref, at, ...(pads(ref) as [string, string][]))));
      const rows = [row("rails", "power", ["+24V", "+5V"]), row("load", "high-current", ["MOTOR"], { current })];
      const facts = { netlist: drawn, board };
      const { roles } = overlays(factsOf(facts), planOf({ classes: rows }), []);
      const { pin, ok } = roles.find(({ ref }) => ref === "C1") ?? {};
      return [pin, ok, ...check("placement", facts, { classes: rows }).said(503)];
    };
    // At x = 30 C1 is 40 - 30 - 1 = 9 mm from the driver, well within 20. At 6 it is 33.0 mm away
    // and stays the driver's although the converter is much nearer. An unknown current, null, is
    // treated as a load that matters.
    expect(told(30, 1.5)).toEqual(["U2.1", true]);
    expect(told(6, null)).toEqual([
      "U2.1",
      false,
      expect.stringMatching(/^warning loads on \+24V: No large capacitor near .*: U2 VM \(C1 is 33\.0 mm away\)\./),
    ]);
    // The gap is 40 - 18.96 - 1 = 20.04 mm. With one decimal it would read as 20.0 and seem to
    // keep the limit that it breaks, so the text needs the second one.
    expect(told(18.96, null).at(-1)).toContain("(C1 is 20.04 mm away). One of 47 µF or more belongs within 20 mm.");
    // A load of 0.2 A needs no large capacitor of its own, and C1 goes to the converter's input
    // beside it.
    expect(told(6, 0.2)).toEqual(["U1.1", true]);
    // A part number in place of a value can't be read as a capacitance. The text has to say so,
    // rather than claim that the rail has no large capacitor.
    const numbered = netlist.parts.map((each) => (each.ref === "C1" ? { ...each, value: "EEE-FK1V221P" } : each));
    expect(told(30, 1.5, { ...netlist, parts: numbered }).at(-1)).toContain(
      "U2 VM (there is none on +24V by the values, of which C1’s can’t be read)",
    );
    // Two transistors in a row between +24V and `lower`. Whether that is a ground decides what
    // they are: with PASSED_ON C1 gets no role and nothing is told, and with PGND they count as a
    // bridge whose supply end is Q1's drain.
    const transistors = (lower: string) =>
      netlistOf(
        {
          "+24V": "U1.1:VIN:power_in Q1.3:D C1.1 C2.1 C3.1",
          MOTOR: "Q1.2:S Q2.3:D J1.1",
          HIGH: "Q1.1:G U2.2:HO:output",
          [lower]: "Q2.2:S J2.1",
          GND: "C1.2 C2.2 C3.2 U1.3:GND:power_in U2.3:GND:power_in J2.2",
        },
        { C1: { value: "220u" }, C2: { value: "10u" }, C3: { value: "100n" } },
      );
    expect(told(6, 2, transistors("PASSED_ON")), "a supply's guard").toEqual([undefined, undefined]);
    // The second variant adds a VS pin of the driver to the motor's net. It must not turn the
    // bridge's middle into a supply rail, so both variants expect the same answer.
    const bridge = transistors("PGND");
    // Elsewhere a VS is a supply.
    const driven = bridge.nets.map((net) =>
      net.name === "MOTOR"
        ? { ...net, nodes: [...net.nodes, { ref: "U2", pin: "9", fn: "VS", type: "passive" }] }
        : net,
    );
    for (const nets of [bridge.nets, driven])
      expect(told(6, 2, { ...bridge, nets }), "a bridge").toEqual([
        "Q1.3",
        false,
        expect.stringMatching(/near .*: Q1 D \(C1 is 3\d\.0 mm away\)\./),
      ]);
    // With a single low-side transistor nothing of the switch itself is on +24V. The diode's
    // cathode stands in for it, and the text names the transistor behind it. D1 at x = 44 is 37 mm
    // from C1 at 6 and 13 mm from C1 at 30.
    const low = netlistOf(
      {
        "+24V": "U1.1:VIN:power_in D1.1:K J1.2 C1.1 C2.1 C3.1",
        MOTOR: "D1.2:A Q1.3:D J1.1",
        GATE: "Q1.1:G U2.2:OUT:output",
        GND: "Q1.2:S C1.2 C2.2 C3.2 U1.3:GND:power_in U2.3:GND:power_in",
      },
      { C1: { value: "220u" }, C2: { value: "10u" } },
    );
    expect([told(6, 2, low), told(30, 2, low)], "a transistor and its diode").toEqual([
      ["D1.1", false, expect.stringMatching(/near .*: D1 K at Q1 \(C1 is 3\d\.0 mm away\)\./)],
      ["D1.1", true],
    ]);
    const load = [row("load", "high-current", ["MOTOR"], { current: 6 })];
    // A lamp's driver leads its coil's current back to the rail.
    const nets = {
      "+24V": "U1.1:VIN:power_in D1.1:K Q1.3:D C1.1 C2.1",
      SW: "U1.2:SW:output D1.2:A L1.1",
      LAMP: "L1.2 J3.1",
      MOTOR: "Q1.2:S Q2.3:D J1.1",
      HIGH: "Q1.1:G U2.2:HO:output",
      GND: "C1.2 C2.2 Q2.2:S U1.3:GND:power_in U2.3:GND:power_in",
    };
    // The same preference has to hold in the block model, which has no places to go by: C1 joins
    // the block of the bridge at Q1, not that of the lamp's converter, whose diode is on the rail
    // as well.
    const both = factsOf({ netlist: netlistOf(nets, { C1: { value: "220u" }, C2: { value: "10u" } }) });
    const { blocks } = modelFrom(both, planOf({ classes: load }), [])!;
    expect(blocks.find(({ refs }) => refs.includes("Q1"))!.refs).toContain("C1");
    // Turns the pins on MOTOR into passive ones called IP+. Current passes through such a part
    // without being switched by it, so U2 no longer drives a load and C1 goes to the converter.
    const sensed = netlist.nets.map((net) => ({
      ...net,
      nodes: net.nodes.map((node) => (net.name === "MOTOR" ? { ...node, fn: "IP+", type: "passive" } : node)),
    }));
    expect(told(6, 2, { ...netlist, nets: sensed }), "a Hall sensor").toEqual(["U1.1", true]);
    // At 10u C1 is no longer a large capacitor. It serves the converter, and the lack of a large
    // one for U2 comes as an info, as no existing part could be moved to mend it.
    const small = netlist.parts.map((each) => (each.ref === "C1" ? { ...each, value: "10u" } : each));
    expect(told(6, 2, { ...netlist, parts: small })).toEqual([
      "U1.1",
      true,
      expect.stringMatching(/^info loads on \+24V: .*: U2 VM \(there is none on \+24V\)/),
    ]);
  });

  it("keeps a capacitor in the block of the part that the plan gives it to", () => {
    const netlist = netlistOf({
      "+5V": "U1.1:VIN:power_in J1.1",
      "+3V3": "U1.2:VOUT:power_out U2.1:VDD:power_in J3.7 Q1.2:S C1.1 C2.1 C3.1",
      LOAD: "Q1.3:D U2.3",
      GND: "U1.3:GND:power_in U2.2:VSS:power_in J1.2 J3.8 C1.2 C2.2 C3.2",
    });
    // Three capacitors on one rail, each given to a pin of another part. C1 follows the connector
    // J3 into its block; C2 goes to Q1, which switches U2's load and so is in U2's block, where C3
    // is by its own anchor.
    const given = { C1: "J3.7", C2: "Q1.2", C3: "U2.1" };
    const passives = Object.entries(given).map(([ref, anchor]) =>
      item<PassiveOverride>({ ref, role: "decoupling", anchor }),
    );
    const { blocks } = modelFrom(factsOf({ netlist, board: boardOf(OUTLINE) }), planOf({ passives }), [])!;
    const refs = Object.fromEntries(blocks.map((block) => [block.id, block.refs.join(" ")]));
    expect(refs).toEqual({ u1: "U1", u2: "C2 C3 Q1 U2", j1: "J1", j3: "C1 J3" });
  });

  it("takes the nearest capacitor of a pin's rail, whichever it is drawn with, also from the other side", () => {
    // `d` is the gap between C5 and U3. C4, which the plan means for U3, stays at 31 - 10 - 1 =
    // 20.0 mm.
    const facts = (d: number) => {
      const { netlist, board } = gadget({ U3: "10 10", C4: "31 10", C5: `${11 + d} 10` });
      // Cuts out C5's own text by its offsets in the file and puts it on the back. The search for
      // "F.C" catches both the copper and the courtyard layer, and nothing of the other parts
      // changes.
      const { start, end } = board.footprint("C5")!.node;
      const back = board.text.slice(start, end).replaceAll('"F.C', '"B.C');
      return { netlist, board: new BoardFile(board.file, board.text.slice(0, start) + back + board.text.slice(end)) };
    };
    // At 1 mm C5 is enough, from the other side of the board and although C4 is the one meant. At
    // 11 mm neither is near, and the text tells of both so that the reader can choose which to
    // move.
    expect(check("placement", facts(1), { classes, passives }).said(503)).toEqual([]);
    expect(check("placement", facts(11), { classes, passives }).said(503)).toEqual([
      "warning +3V3: U3 VCC: C5 is 11.0 mm from the pin, and C4, which is meant for it, 20.0 mm (6 mm at most).",
    ]);
  });

  it("gives a pin the capacitor that stands by it, also where the schematic means that for another pin", () => {
    const netlist = netlistOf({
      "+3V3": "U1.1:VDD:power_in U1.2:VDD:power_in C1.1 C2.1 C3.1",
      GND: "C1.2 C2.2 C3.2 U1.3:VSS:power_in",
    });
    // The two supply pins are 10 mm apart, at 20, 20 and 30, 20, so that a capacitor beside one is
    // clearly out of reach of the other.
    const chip = part("U1", "20 20", ["+3V3", "0 0"], ["+3V3", "10 0"], ["GND", "5 5"]);
    const capsAt = (places: Record<string, string>, passives: PassiveOverride[] = []) => {
      const caps = Object.entries(places).map(([ref, at]) => part(ref, at, ["+3V3", "0 0"], ["GND", "0 1"]));
      const board = boardOf(OUTLINE, chip, ...caps);
      const placed = placementFacts(factsOf({ netlist, board }), planOf({ classes, passives }), []);
      // Sets what the schematic means, whatever the facts had worked out: C1 for the first pin, C2
      // for the second. `asPlaced` then has to correct this by where the capacitors stand.
      const drawn = placed.decoupling.map((each, i) => ({ ...each, caps: [`C${i + 1}`] }));
      return asPlaced({ ...placed, decoupling: drawn }, board).decoupling.map(({ caps }) => caps.join());
    };
    const swapped = { C1: "31 20", C2: "19 20", C3: "19 30" };
    // C1 stands by the second pin and C2 by the first, so they change places. In the next line C3,
    // which was meant for neither, replaces C2, which stands far off at 5, 5.
    expect(capsAt(swapped)).toEqual(["C2", "C1"]);
    expect(capsAt({ C1: "19 20", C2: "5 5", C3: "32 20" })).toEqual(["C1", "C3"]);
    // one that another pin has taken is no longer its own pin's
    expect(capsAt({ C1: "31 20", C2: "5 5" })).toEqual(["C2", "C1"]);
    // one that waits beside the board, and one that the plan gives to its pin
    expect(capsAt({ C1: "19 20", C2: "5 5", C3: "90 20" })).toEqual(["C1", "C2"]);
    // With the same places as in the first case, the plan's anchor for C1 outweighs its distance,
    // and both pins keep what was meant for them.
    expect(capsAt(swapped, [item<PassiveOverride>({ ref: "C1", role: "decoupling", anchor: "U1.1" })])).toEqual([
      "C1",
      "C2",
    ]);
  });

  it("tells of a chip whose rail has capacitors only where a converter makes or takes it", () => {
    const netlist = netlistOf(
      {
        SW: "U1.1:SW:power_out L1.1",
        "+12V": "L1.2 C1.1 U2.1:COM:power_in U3.1:VIN:power_in C2.1",
        SW3: "U3.2:SW:power_out L3.1",
        GND: "C1.2 C2.2 U2.2:GND:power_in",
      },
      { C1: { value: "22u" }, C2: { value: "10u" } },
    );
    // C1 stands at the coil that makes +12V and C2 is for U3's input, so U2 has no capacitor of
    // its own. C2 is the nearest to it: 9 mm in x and 19 mm in y between the pads make 21.0 mm.
    const at = { L1: "10 10", C1: "14 10", U2: "40 10", U3: "10 30", C2: "30 30" };
    const board = boardOf(OUTLINE, ...Object.entries(at).map(([ref, place]) => part(ref, place, ["+12V", "0 0"])));
    expect(check("placement", { netlist, board }, { classes }).said(503)).toEqual([
      "warning +12V: U2 COM: C2 is 21.0 mm from the pin (6 mm at most).",
    ]);
  });

  it("goes by what a part is, which its reference may not say", () => {
    // The references are misleading on purpose. By library or prefix L1 and L2 are capacitors, C1
    // is a resistor and C2 a coil.
    const netlist = netlistOf(
      { "+3V3": "U2.1:VDD:power_in L1.1 C1.1", SW: "U1.1:SW C2.1 L2.1", GND: "L1.2 C1.2 L2.2" },
      {
        L1: { lib: "Device:C" },
        L2: { lib: "Own:GRM155", prefix: "C" },
        C1: { lib: "Device:R" },
        C2: { lib: "Device:L" },
      },
    );
    const board = boardOf(
      part("U1", "0 0", ["SW", "0 0"]),
      part("U2", "0 0", ["+3V3", "0 0"]),
      ...Object.entries({ L1: "8 0", C1: "1 0" }).map(([ref, at]) => part(ref, at, ["+3V3", "0 0"], ["GND", "0 1"])),
      ...Object.entries({ C2: "11 0", L2: "20 0" }).map(([ref, at]) => part(ref, at, ["SW", "0 0"])),
    );
    // Going by the letters, C1 at 1 mm would satisfy U2's pin and L2 would be the coil at 20 mm.
    // Going by the parts, L1 is the nearest capacitor at 8 - 1 = 7.0 mm and C2 the coil at 11 - 1
    // = 10.0 mm.
    expect(check("placement", { netlist, board }, { classes }).said(503, 506)).toEqual([
      "warning +3V3: U2 VDD: L1 is 7.0 mm from the pin (6 mm at most).",
      "warning C2: C2's pad is 10.0 mm from U1 SW (8 mm at most).",
    ]);
  });

  it("tells of a capacitor beside its pin that the tracks reach only by a long way round", () => {
    // C2 comes first along the tracks
    const netlist = netlistOf({ "+3V3": "U1.1:VDD:power_in C1.1 C2.1", GND: "C1.2 C2.2" });
    const cap = (ref: string, at: string) => part(ref, at, ["+3V3", "0 0"], ["GND", "0 1"]);
    const parts = [part("U1", "0 0", ["+3V3", "0 0"]), cap("C1", "2 0"), cap("C2", "2 4")];
    const said = (...copper: string[]) =>
      check("placement", { netlist, board: boardOf(...parts, ...copper) }, { classes }).said(503);
    // Goes down, across and back up: 10 + 2 + 10 = 22.0 mm between two pads with a gap of 1.0 mm.
    // The last leg runs over C2 at 2, 4, which is why the copper to remove is named as between
    // U1.1 and C2.1.
    const round = [track("+3V3", "0 0", "0 10"), track("+3V3", "0 10", "2 10"), track("+3V3", "2 10", "2 0")];
    expect(said(...round)).toEqual([
      'warning U1.1 tracks: U1 VDD: C1 is 1.0 mm from the pin, but the tracks between them are 22.0 mm long: join them directly, or move parts where that finds no shorter way. Call pcb_edit with remove_copper {net: "+3V3", between: ["U1.1", "C2.1"]}, route_step {nets: ["+3V3"], first: ["C1.1", "U1.1"]}, in this order.',
    ]);
    // FEED now passes at x = 1, between the pin and C1. Joining them directly would have to cross
    // it, so the advice is a capacitor on the pin's side, without a call.
    expect(said(...round, track("FEED", "1 -3", "1 3"))).toEqual([
      "warning U1.1 tracks: U1 VDD: C1 is 1.0 mm from the pin, but the tracks between them are 22.0 mm long: FEED runs between them, which nothing may cross. Stand a capacitor on U1.1's side of it.",
    ]);
    // Where it is noted that one could stand nearer, a nearer place behind another part is to read no better.
    const apart = [part("U1", "0 0", ["+3V3", "0 0"]), cap("C1", "5 0")];
    const over = [track("+3V3", "0 0", "0 2"), track("+3V3", "0 2", "5 2"), track("+3V3", "5 2", "5 0")];
    const noted = check("placement", { netlist, board: boardOf(...apart, ...over) }, { classes }).said(503);
    expect(noted).toEqual(["info U1.1: U1 VDD: C1 is 4.0 mm from the pin, and 9.0 mm by its tracks."]);
    const direct = track("+3V3", "0 0", "2 0");
    // Nothing to tell before any copper is drawn, nor when a straight track or a pour of the rail
    // joins the two beside the long way.
    expect([said(), said(...round, direct), said(...round, filled("+3V3", "F.Cu", "", -9, -9, 9, 9))]).toEqual([
      [],
      [],
      [],
    ]);
  });

  it("runs a series part's path to the first part on its far net, whatever the order of the nets", () => {
    const drawn = netlistOf({ NEAR: "U1.1 R1.1", FAR: "R1.2 J2.1 J1.1" });
    // Sorts the parts by reference, so J1 comes before J2, while on the net FAR J2 is listed
    // first. The result must not depend on either order alone.
    const netlist = { ...drawn, parts: drawn.parts.toSorted((a, b) => a.ref.localeCompare(b.ref)) };
    const board = boardOf(
      part("U1", "0 0", ["NEAR", "0 0"]),
      part("R1", "0 20", ["NEAR", "0 0"], ["FAR", "0 1"]),
      part("J1", "40 0", ["FAR", "0 0"]),
      part("J2", "0 40", ["FAR", "0 0"]),
    );
    const series = item<PassiveOverride>({ ref: "R1", role: "series", anchor: "U1.1" });
    // The path from U1 to J1 runs along y = 0, and R1's pad at y = 20 begins 19.5 mm from it.
    // Towards J2 at 0, 40 R1 would stand right on the path and nothing would be told.
    expect(check("placement", { netlist, board }, { passives: [series] }).said(512)).toEqual([
      "info R1: R1 (series) is 19.5 mm off the path from U1 to its other end.",
    ]);
  });

  it("follows a series part's line past a capacitor, and from whichever of its pins it leads on", () => {
    const netlist = netlistOf({ IN: "J1.1 U2.1:B:output R1.1", MID: "R1.2 C1.1", OUT: "C1.2 U1.1:A:input" });
    // IN has two ends, J1 at 0, 0 and the output U2 at 60, 30, and the line leads on through C1 to
    // U1 at 60, 0. C1 moves along with R1 and is filtered out of the result, as it may be told of
    // as well.
    const said = (x: number, y: number) => {
      const r = part("R1", `${x} ${y}`, ["IN", "0 0"], ["MID", "1 0"]);
      const ends = [
        part("J1", "0 0", ["IN", "0 0"]),
        part("U2", "60 30", ["IN", "0 0"]),
        part("U1", "60 0", ["OUT", "0 0"]),
      ];
      const board = boardOf(...ends, r, part("C1", `${x + 2} ${y}`, ["MID", "0 0"], ["OUT", "1 0"]));
      return check("placement", { netlist, board })
        .said(512)
        .filter((text) => text.includes("R1"));
    };
    // At 50, 0 R1 is on the way from J1 to U1, and at 58, 28 it is close to U2; either start is
    // good enough. At 30, -30 it is off both ways.
    expect([said(50, 0), said(58, 28), said(30, -30)]).toEqual([
      [],
      [],
      [expect.stringMatching(/ off the path from /)],
    ]);
  });

  it("wants what joins two pins of a chip near both, as far as these are near each other", () => {
    const netlist = netlistOf({ P: "U1.1:AIN0:input C1.1", N: "U1.2:AIN1:input C1.2" });
    // `apart` is the distance between the chip's two pins, the second lying to the left, and `x`
    // is where C1's first pad is, with its second 2 mm farther right.
    const told = (apart: number, x: number) => {
      const chip = part("U1", "0 0", ["P", "0 0"], ["N", `${-apart} 0`]);
      const board = boardOf(chip, part("C1", `${x} 0`, ["P", "0 0"], ["N", "2 0"]));
      return check("placement", { netlist, board }).said(512);
    };
    // For pins 6 mm apart, C1 at 4 leaves 12 - 1 = 11.0 mm to the far pin and is told, while at 1
    // it leaves 8 mm and passes. For pins 20 mm apart a part can't be near both, so the middle and
    // a place at one of them both pass.
    expect([told(6, 4), told(6, 1), told(20, -11), told(20, -1)]).toEqual([
      ["info C1: C1 (filter) is 11.0 mm from U1 AIN1."],
      [],
      [],
      [],
    ]);

    const line = netlistOf({
      P: "U1.1:Y:output U2.1:A:input R1.1",
      N: "U1.2:Z:output U2.2:B:input R1.2",
    });
    const both = (ref: string, x: number) => part(ref, `${x} 0`, ["P", "0 0"], ["N", "0 1"]);
    // A resistor across a pair of lines belongs at the receiving end. R1 is beside the driver U1,
    // and 40 - 5 - 1 = 34 mm from the inputs of U2.
    const board = boardOf(both("U1", 0), both("U2", 40), both("R1", 5));
    const { said } = check("placement", { netlist: line, board });
    expect(said(512)).toEqual([expect.stringMatching(/^info R1: R1 \(series\) is 34\.\d mm from U2 [AB]\.$/)]);
  });

  it("tells of a filter in a radio's line that stands back to front, past the parts between, until it is drawn", () => {
    const netlist = netlistOf(
      { RFO: "U1.1:RFO U2.1", TX: "U2.2 C1.1", SW: "C1.2 U3.1:RF1", ANT: "U3.2:RFC AE1.1" },
      { U2: { lib: "RF_Filter:F" }, C1: { value: "47p" }, AE1: { footprint: "RF_Antenna:A" } },
    );
    // `way` mirrors the filter's two pads: with 1 its RFO pad faces U1 on the left, with -1 it
    // faces U3. `lock` is read at each call, so it may be assigned after this function, but before
    // the first call.
    const told = (way: 1 | -1, ...more: string[]) => {
      const parts = [part("U1", "5 20", ["RFO", "0 0"]), part("C1", "17 25", ["TX", "0 0"], ["SW", "1 0"])];
      const filter = part("U2", "15 20", ["RFO", `${-2 * way} 0`], ["TX", `${2 * way} 0`]);
      const placed = [...parts, lock(filter), part("U3", "30 20", ["SW", "0 0"], ["ANT", "2 0"])];
      return check("placement", { netlist, board: boardOf(OUTLINE, ...placed, ...more) }).said(512);
    };
    let lock = (filter: string) => filter;
    // The next part on the filter's TX side is C1, which stands below it and gives no clear
    // direction. The text for -1 therefore names U3, the part beyond C1.
    expect(told(1)).toEqual([]);
    expect(told(-1)).toEqual([
      'warning U2 side: U2 turns its back on U1 and U3: RFO, TX would have to go round it. Turn it by 180°. Call pcb_edit with place {ref: "U2", at: [15, 20], rotation: 180, tracks: "remove", reason}.',
    ]);
    // All three lines of the filter are drawn, even though crosswise. Turning it would now cost
    // these tracks, and nothing is told.
    const drawn = [track("RFO", "17 20", "5 20"), track("TX", "13 20", "17 25"), track("SW", "18 25", "30 20")];
    expect(told(-1, ...drawn)).toEqual([]);
    // Marks the footprint as locked by putting the flag before its first "(at". The advice to turn
    // it stays, but ends with the lock instead of a call.
    lock = (filter) => filter.replace("(at ", "(locked yes) (at ");
    expect(told(-1).join(), "no call moves what the person has locked").toMatch(/by 180°\. U2 is locked in KiCad\.$/);
  });

  it("lets a balun's pair leave it by its end, where its corners are", () => {
    const pair = netlistOf({ P: "U1.1:RFI_P T1.1", N: "U1.2:RFI_N T1.2" }, { T1: { lib: "RF_Converter:Balun" } });
    // The pair's pads are at the balun's left end, at 19, 21 and 19, 19. The chip is farther away
    // in y than in x, so judged by direction alone the pair would seem to leave by the wrong side.
    const balun = part("T1", "20 20", ["P", "-1 1"], ["N", "-1 -1"], ["", "1 1"], ["", "1 -1"]);
    const board = boardOf(OUTLINE, part("U1", "10 6", ["P", "0 0"], ["N", "1 0"]), balun);
    expect(check("placement", { netlist: pair, board }).said(512)).toEqual([]);
  });

  it("tells of a balun whose pair has to go round it, sideways or the other way round, until both are drawn alike", () => {
    // The chip's pair is at its right side, and the balun's at one end of its two rows.
    const chip = part("U1", "10 20", ["/P", "3 0.5"], ["/N", "3 0"], ["", "-3 0"]);
    // `one` is the net at the balun's pin 3 and `other` that at pin 4, so exchanging them
    // exchanges the two balanced pins as the schematic would.
    const told = (angle: number, [one, other]: [string, string], ...more: string[]) => {
      const nets = { [one]: "T1.3", [other]: "T1.4" };
      const netlist = netlistOf(
        { "/P": `U1.1:RF_P ${nets["/P"]}`, "/N": `U1.2:RF_N ${nets["/N"]}` },
        { T1: { lib: "RF_Converter:Balun" } },
      );
      const balun = part("T1", `16 20 ${angle}`, ["", "-1 1"], ["", "1 1"], [one, "1 -1"], [other, "-1 -1"]);
      return check("placement", { netlist, board: boardOf(OUTLINE, chip, balun, ...more) }).said(512);
    };
    const crossed =
      "warning T1 pair: /P and /N cross between U1 and T1, wherever T1 stands: one has to go round it. A balun’s two balanced pins are alike: exchange T1.3 and T1.4 in the schematic, and place T1 again.";
    // /P lies below /N at the chip. With /P on pin 3 the order at the balun is the opposite at
    // both angles, so the advice is to exchange pins and not to turn the part.
    expect([0, 90].map((angle) => told(angle, ["/P", "/N"]))).toEqual([[crossed], [crossed]]);
    // Both lines are drawn to where the pads are at 90°, pin 3 at 15, 19 and pin 4 at 15, 21. They
    // cross, but the layout has settled it and nothing is told.
    expect(told(90, ["/P", "/N"], track("/P", "13 20.5", "15 19"), track("/N", "13 20", "15 21"))).toEqual([]);
    // With the nets exchanged the order fits. At 90° both pads face the chip; at 0° they lie above
    // the balun's middle, one behind the other, and a turn mends it.
    expect(told(90, ["/N", "/P"])).toEqual([]);
    expect(told(0, ["/N", "/P"])).toEqual([
      'warning T1 pair: T1 stands sideways to U1: /N would have to go round it. Turn it by 90°. Call pcb_edit with place {ref: "T1", at: [16, 20], rotation: 90, tracks: "remove", reason}.',
    ]);
  });

  it("lets a bus's pull-up stand at any chip there, unless the plan names the pin", () => {
    const netlist = netlistOf({
      SDA: "U1.1:P1:bidirectional U2.1:SDA:bidirectional R1.1",
      "+3V3": "U1.2:VDD:power_in U1.3:VDD:power_in U2.2:VDD:power_in R1.2",
    });
    const board = boardOf(
      part("U1", "0 0", ["SDA", "0 0"], ["+3V3", "0 2"], ["+3V3", "0 4"]),
      part("U2", "30 0", ["SDA", "0 0"], ["+3V3", "0 2"]),
      part("R1", "3 0", ["SDA", "0 0"], ["+3V3", "0 1"]),
    );
    const planned = item<PassiveOverride>({ ref: "R1", role: "pull", anchor: "U2.1" });
    // R1 is 2 mm from U1 and 30 - 3 - 1 = 26.0 mm from U2. Without a plan being near one chip of
    // the bus is enough; with the anchor at U2.1 just that distance counts.
    const said = [[], [planned]].map((passives) => check("placement", { netlist, board }, { passives }).said(512));
    expect(said).toEqual([[], ["info R1: R1 (pull) is 26.0 mm from U2 SDA."]]);
  });

  it("calls a gate's zener diode a clamp", () => {
    // D2 lies between the gate and the transistor's source, and the role in the message has to
    // come from that, as neither its value nor its library is given.
    const netlist = netlistOf({
      GATE: "Q1.1:G:input D2.2:A R1.1",
      "+24V": "Q1.3:S D2.1:K",
      OUT: "Q1.2:D",
      GND: "R1.2",
    });
    const board = boardOf(
      part("Q1", "0 0", ["GATE", "0 0"], ["OUT", "0 2"], ["+24V", "0 4"]),
      part("D2", "30 0", ["+24V", "0 0"], ["GATE", "0 2"]),
      part("R1", "3 0", ["GATE", "0 0"], ["GND", "0 2"]),
    );
    expect(check("placement", { netlist, board }).said(512)).toEqual([
      expect.stringMatching(/^info D2: D2 \(clamp\) is .* mm from Q1 G\.$/),
    ]);
  });

  it("lets a thermistor stand where it measures", () => {
    // The same part, at 40, 5 and far from the chip, is called R2 and then TH1. As a resistor it
    // is told of twice, for its 34.0 mm to AIN and for being outside the region; as a thermistor
    // not at all.
    const said = (ref: string) => {
      const netlist = netlistOf({
        TEMP: `U1.1:AIN:input R1.1 ${ref}.1`,
        "+3V3": "U1.2:VDD:power_in R1.2",
        GND: `U1.3:VSS:power_in ${ref}.2`,
      });
      const board = boardOf(
        OUTLINE,
        part("U1", "5 5", ["TEMP", "0 0"], ["+3V3", "0 2"], ["GND", "0 4"]),
        part("R1", "7 5", ["TEMP", "0 0"], ["+3V3", "1 0"]),
        part(ref, "40 5", ["TEMP", "0 0"], ["GND", "1 0"]),
      );
      const { blocks } = modelFrom(factsOf({ netlist, board }), planOf(), [])!;
      const regions = [region("mcu", [0, 0, 15, 15], blocks.find(({ refs }) => refs.includes("U1"))!.id)];
      return check("placement", { netlist, board }, { regions }).said(512, 516);
    };
    expect(said("R2")).toEqual([
      "info R2: R2 (pull) is 34.0 mm from U1 AIN.",
      "warning mcu: 1 part of MCU is outside its region: R2.",
    ]);
    expect(said("TH1")).toEqual([]);
  });

  it("takes a converter's input pins for one", () => {
    const netlist = netlistOf({
      VIN: "U1.1:VIN:power_in U1.2:VIN C1.1 C2.1",
      SW: "U1.3:SW L1.1",
      GND: "C1.2 C2.2",
    });
    // The two VIN pins are 8 mm apart, and each has a capacitor, at 1 and 3 mm. Measured from the
    // first pin alone, C2 would be more than 7 mm away.
    const board = boardOf(
      OUTLINE,
      part("U1", "20 20", ["VIN", "0 0"], ["VIN", "8 0"], ["SW", "4 0"]),
      part("C1", "20 22", ["VIN", "0 0"], ["GND", "0 2"]),
      part("C2", "28 24", ["VIN", "0 0"], ["GND", "0 2"]),
      part("L1", "24 17", ["SW", "0 0"]),
    );
    expect(check("placement", { netlist, board }).said(505)).toEqual([]);
  });

  it("goes on telling of a converter's far input while a capacitor for it is only in the schematic", () => {
    // `more` adds a second capacitor to the netlist and to the plan, but not to the board. An
    // empty name leaves the net lines as they are, since the template then adds an empty string.
    const told = (more = "") => {
      const netlist = netlistOf(
        {
          VCC: `U1.1:VO:power_out U2.1:VIN:power_in L1.1 C1.1${more && ` ${more}.1`}`,
          SW: "U2.2:SW:output L1.2 D1.2",
          OUT: "D1.1 C3.1 J1.1",
          IN: "J2.1 U1.2:VI:power_in C4.1",
          GND: `U1.3:GND:power_in U2.3:GND:power_in C1.2 C3.2 C4.2${more && ` ${more}.2`}`,
        },
        { C1: { value: "100uF" }, C2: { value: "100nF" }, C3: { value: "22uF" } },
      );
      const board = boardOf(
        part("U1", "42 20", ["VCC", "0 0"], ["IN", "2 0"], ["GND", "4 0"]),
        part("U2", "20 20", ["VCC", "0 0"], ["SW", "4 0"], ["GND", "2 0"]),
        part("C1", "40 20", ["VCC", "0 0"], ["GND", "0 2"]),
      );
      const passives = [
        item<PassiveOverride>({ ref: "C1", role: "bulk", anchor: "U1.1" }),
        ...(more ? [item<PassiveOverride>({ ref: more, role: "hot-loop", anchor: "U2.1" })] : []),
      ];
      return check("placement", { netlist, board }, { passives }).said(503, 505);
    };
    // C1 is 40 - 20 - 1 = 19.0 mm from U2's input. Planning C2 for that pin mends nothing until it
    // is placed, so both runs must give the same text.
    const far = ["warning VCC: U2 VIN: C1 is 19.0 mm from the pin (6 mm at most)."];
    expect([told(), told("C2")]).toEqual([far, far]);
  });

  it("takes a capacitor that the plan calls decoupling for a converter's input, too", () => {
    const netlist = netlistOf({ VIN: "U1.1:VIN:power_in C1.1 C2.1", SW: "U1.2:SW L1.1", GND: "C1.2 C2.2" });
    const board = boardOf(
      part("U1", "20 20", ["VIN", "0 0"], ["SW", "4 0"]),
      part("C1", "5 20", ["VIN", "0 0"], ["GND", "0 2"]),
      part("C2", "20 22", ["VIN", "0 0"], ["GND", "0 2"]),
    );
    // C2 stands 1 mm from the input and C1 14 mm. If the role "decoupling" kept C2 from counting
    // as the input's capacitor, the converter would be told of for C1.
    const planned = item<PassiveOverride>({ ref: "C2", role: "decoupling", anchor: "U1.1" });
    expect(check("placement", { netlist, board }, { passives: [planned] }).said(505)).toEqual([]);
  });

  // The three cases differ in C3, which stands 2 mm from the output. C2, which the plan gives to
  // that pin, is 32 - 20 - 1 = 11.0 mm away throughout.
  it.each([
    ["nothing else", {}, ["warning U1 +3V3: U1's output cap is 11.0 mm from VOUT (6 mm at most)."]],
    ["a small one", { C3: "100nF" }, ["warning U1 +3V3: U1's output cap is 11.0 mm from VOUT (6 mm at most)."]],
    ["another large one", { C3: "2.2uF" }, []],
  ])("wants a capacitor at a linear regulator's output, where that has %s", (_, near: Record<string, string>, said) => {
    const values = { C2: "10uF", ...near };
    const caps = Object.keys(values);
    const to = (pin: number) => caps.map((ref) => `${ref}.${pin}`).join(" ");
    const nets = { "+5V": "J1.1 U1.1:VIN:power_in", "+3V3": `U1.2:VOUT:power_out ${to(1)}`, GND: `U1.3:GND ${to(2)}` };
    // C3 has a footprint on the board in every case, but is in the netlist only where `near` names
    // it. In the first case it is thus a part that the circuit doesn't know and can't count.
    const netlist = netlistOf(nets, Object.fromEntries(caps.map((ref) => [ref, { value: values[ref as "C2"] }])));
    const cap = (ref: string, at: string) => part(ref, at, ["+3V3", "0 0"], ["GND", "0 2"]);
    const board = boardOf(
      part("U1", "20 20", ["+5V", "-2 0"], ["+3V3", "0 0"]),
      cap("C2", "32 20"),
      cap("C3", "23 20"),
    );
    const planned = item<PassiveOverride>({ ref: "C2", role: "bulk", anchor: "U1.2" });
    expect(check("placement", { netlist, board }, { passives: [planned] }).said(505)).toEqual(said);
  });

  it("says of a part that waits beside the board no more than that", () => {
    const netlist = netlistOf({
      VIN: "U1.1:VIN:power_in C1.1",
      SW: "U1.2:SW L1.1",
      RESET: "U1.3:RESET:input R1.1",
      GND: "C1.2 R1.2",
    });
    // C1 and R1 wait at y = 200. By distance they would fail the rules for input capacitors, pull
    // resistors, ground vias and regions at once; one error each says what has to be done first.
    const board = boardOf(
      ...[OUTLINE, via("GND", "22 22"), track("GND", "22 22", "24 22")],
      part("U1", "20 20", ["VIN", "0 0"], ["SW", "4 0"], ["RESET", "0 4"]),
      part("L1", "24 17", ["SW", "0 0"]),
      part("C1", "20 200", ["VIN", "0 0"], ["GND", "0 2"]),
      part("R1", "30 200", ["RESET", "0 0"], ["GND", "0 2"]),
    );
    const regions = [item<LayoutRegion>({ id: "all", name: "all", box: [10, 10, 40, 40], blocks: ["u1"] })];
    const { said } = check("placement", { netlist, board }, { regions });
    expect(said(504, 505, 512, 515, 516)).toEqual([
      expect.stringMatching(/^error C1: C1 is off the board/),
      expect.stringMatching(/^error R1: R1 is off the board/),
    ]);
  });

  it("holds each passive to the pin that it serves", () => {
    // The parts stand round U2 with gaps that break the limits, each by its distance less 1 mm: C2
    // 6 - 1 = 5.0, D1 7 - 1 = 6.0, L1 11 - 1 = 10.0. C1 at 4.0 mm is still within reach and comes
    // as an info.
    const converter = { U2: "10 10", C1: "15 10", C2: "10 16", D1: "10 3", L1: "21 10", R2: "3 10" };
    const mcu = {
      U1: "30 30",
      U3: "54 30",
      R4: "42 31",
      R3: "42 20",
      Y1: "30 35",
      C6: "19 35",
      J2: "58 5",
      D2: "46 5",
    };
    // The ground via is 1 mm below C1, which keeps rule 504 silent at the end. R3 is equally far
    // from U1 and U3, 11 mm in x and 9 mm in y or 14.2 mm, so the pattern accepts either chip.
    const { said } = check("placement", gadget({ ...converter, ...mcu }, via("GND", "15 11")), { classes });
    expect(said(505, 506, 507, 509, 510, 512)).toEqual([
      "info U2 VIN: U2's input cap is 4.0 mm from VIN.",
      "warning C2: C2 (bootstrap cap) is 5.0 mm from U2 BST (4 mm at most).",
      "warning D1: D1 (catch diode) is 6.0 mm from U2 SW (4 mm at most).",
      "warning L1: L1's pad is 10.0 mm from U2 SW (8 mm at most).",
      "warning R2: R2 is 6.0 mm from U2 FB (5 mm at most).",
      "warning Y1: C6 is 10.0 mm from Y1 (6 mm at most).",
      "warning far ESD parts: D2 is 11.0 mm from J2 (10 mm at most).",
      expect.stringMatching(/^info R3: R3 \(pull\) is 14.2 mm from U\d SDA\.$/),
    ]);
    expect(said(504)).toEqual([]);
  });

  it("measures by copper how far ground is from a capacitor, and a converter's way back to it", () => {
    const netlist = netlistOf({ VIN: "U1.1:VIN:power_in C1.1", SW: "U1.2:SW L1.1", GND: "U1.3:GND C1.2" });
    const parts = [
      part("U1", "0 0", ["VIN", "-2 0"], ["SW", "-4 0"], ["GND", "0 0"]),
      part("C1", "0 3", ["VIN", "-2 0"], ["GND", "0 0"]),
      part("L1", "-7 0", ["SW", "0 0"]),
    ];
    // `far` is how far to the right the ground track goes round between C1's pad at 0, 3 and U1's
    // at 0, 0, before it ends at the via at 0, 1.5. With 0 there is no such track.
    const said = (far: number, ...more: string[]) => {
      const corners = ["0 3", `${far} 3`, `${far} 0`, "0 0", "0 1.5"];
      const round = far > 0 ? corners.slice(1).map((to, i) => track("GND", corners[i]!, to)) : [];
      const board = boardOf(...parts, ...round, via("GND", "0 1.5"), ...more);
      return check("placement", { netlist, board }, { classes }).said(504, 506);
    };
    const call = 'Call pcb_edit with via {net: "GND", near: "C1.2"}.';
    // The via is 1.5 mm from C1 as the crow flies, but 6 + 3 + 6 + 1.5 - 0.5 = 16.0 mm by copper,
    // counted from the pad's edge. With 30 in place of 6 the way is beyond the 20 mm that are
    // searched, and the text says so without a number.
    expect(said(6)).toEqual([
      `info C1: C1's ground pad: the nearest ground via is 16.0 mm away by copper. ${call}`,
      "warning U1 return from C1: U1's hot loop: its ground and C1's are 3.0 mm apart, but 14.7 mm by copper: join them directly, or lead each to the plane by a via beside it.",
    ]);
    expect(said(30)).toEqual([
      `info C1: C1's ground pad: the nearest ground via is 1.5 mm away, but copper leads to none within 20 mm. ${call}`,
      "warning U1 return from C1: U1's hot loop: its ground and C1's are 3.0 mm apart, but no copper joins them within 24 mm: join them directly, or lead each to the plane by a via beside it.",
    ]);
    // The pour begins at y = 2, so it takes in C1's pad but not U1's at y = 0. C1 needs no via any
    // more, while the way between the two grounds stays long.
    const poured = said(30, filled("GND", "F.Cu", "", -1, 2, 40, 30));
    expect(poured, "a pad in the plane needs no via").toEqual([expect.stringMatching(/^warning U1 return/)]);
    // The ground on the inner layer begins at x = 30 or at x = 0. A via beside C1 would miss it in
    // the first case, so the call is given in the second alone.
    const aside = [30, 0].map((x) => said(30, filled("GND", "In1.Cu", "", x, -9, 60, 30))[0]!.includes(call));
    expect(aside, "one that would meet no plane is not advised").toEqual([false, true]);
    // Nothing is drawn to them yet.
    expect(said(0)).toEqual([]);
    // A via 1 mm beside C1's pad, or a track from it straight down to the existing via, settles
    // both findings at once.
    expect([said(6, via("GND", "1 3")), said(6, track("GND", "0 1.5", "0 3"))]).toEqual([[], []]);
  });

  it("takes no via of another ground for a capacitor's own", () => {
    const netlist = netlistOf({ VCC: "U1.1:VCC:power_in C1.1", HGND: "U1.2:GND C1.2", GND: "J1.1 J1.2" });
    const parts = [
      part("U1", "0 3", ["VCC", "-2 0"], ["HGND", "0 0"]),
      part("C1", "0 0", ["VCC", "-2 0"], ["HGND", "0 0"]),
    ];
    // HGND is the ground of both parts, and the vias decide what is told. With a GND via alone
    // there is no HGND via to measure to; with one at 0, 8 the distance is 8.0 mm, although a GND
    // via is right beside the pad.
    const said = (...vias: string[]) =>
      check("placement", { netlist, board: boardOf(...parts, ...vias) }, { classes }).said(504);
    expect([said(via("GND", "0 9")), said(via("GND", "0 1"), via("HGND", "0 8"))]).toEqual([
      [],
      [expect.stringContaining("the nearest ground via is 8.0 mm away")],
    ]);
    // With the other one poured, this has no plane that a via could lead to.
    expect(said(via("GND", "0 1"), via("HGND", "0 8"), filled("GND", "B.Cu", "", -20, -20, 40, 60))).toEqual([]);
  });

  it("counts no via beside a capacitor that ends on a small piece of ground, which tracks have cut off", () => {
    const netlist = netlistOf({ VCC: "U1.1:VCC:power_in C1.1", GND: "U1.2:GND C1.2" });
    // C1's ground goes by a short track to a via at 0, 1, then from `from` to a via at `far`. On
    // the back, a small piece of ground covers -1 to 1 by 0 to 2, and the plane proper begins at y
    // = 3. With the default `from` the first via is simply written twice.
    const said = (far: string, from = "0 1", isPoured = true) => {
      const parts = [
        part("U1", "0 -3", ["VCC", "-2 0"], ["GND", "9 0"]),
        part("C1", "0 0", ["VCC", "-2 0"], ["GND", "0 0"]),
      ];
      const vias = ["0 1", from, far].map((at) => via("GND", at));
      const copper = [...vias, track("GND", "0 0", "0 1"), track("GND", from, far)];
      const piece = isPoured ? [filled("GND", "B.Cu", "", -1, 0, 1, 2)] : [];
      const pours = [...piece, filled("GND", "B.Cu", "", -20, 3, 40, 60)];
      return check("placement", { netlist, board: boardOf(...parts, ...copper, ...pours) }, { classes }).said(504);
    };
    const cutOff =
      "info C1: C1's ground pad: the vias beside it end on small pieces of ground that tracks have cut off, and";
    // The last two's ways lead over the small piece and up again.
    expect([said("0 9"), said("0 30"), said("0 4"), said("0.9 9", "0.9 1"), said("0.9 4", "0.9 1")]).toEqual([
      [`${cutOff} the nearest to the plane is 9.0 mm away by copper: lead these tracks elsewhere, or move C1.`],
      [`${cutOff} copper leads to none to the plane within 20 mm: lead these tracks elsewhere, or move C1.`],
      [],
      [`${cutOff} the nearest to the plane is 9.8 mm away by copper: lead these tracks elsewhere, or move C1.`],
      [],
    ]);
    // No track has cut anything off where nothing is poured.
    expect(said("0 9", "0 1", false)).toEqual([
      "info C1: C1's ground pad: the vias beside it meet no ground pour on other layers, and the nearest to the plane is 9.0 mm away by copper: set one where the plane is, or move C1.",
    ]);
  });

  it("follows a capacitor's current back to its chip, round what cuts the plane", () => {
    const netlist = netlistOf({ VCC: "U1.1:VCC:power_in C1.1", GND: "U1.2:GND C1.2" });
    const parts = [
      part("U1", "0 5", ["VCC", "-2 0"], ["GND", "0 0"]),
      part("C1", "0 0", ["VCC", "-2 0"], ["GND", "0 0"]),
    ];
    // The plane's halves are joined at x = `open`.
    const said = (open: number, ...more: string[]) => {
      // The plane on the back is split between y = 2 and 3, and the bridge 1 mm wide at `open` is
      // the one way across. C1's via is above the gap, U1's ground below it.
      const plane = [filled("GND", "B.Cu", "", -30, -30, 30, 2), filled("GND", "B.Cu", "", -30, 3, 30, 30)];
      const bridge = filled("GND", "B.Cu", "", open, 1, open + 1, 4);
      const board = boardOf(...parts, via("GND", "0 -1"), track("GND", "0 0", "0 -1"), ...plane, bridge, ...more);
      return check("placement", { netlist, board }, { classes }).said(504);
    };
    const own = [via("GND", "0 6"), track("GND", "0 5", "0 6")];
    const cut = "tracks cut the ground between them. Lead these elsewhere, or move C1.";
    // With the bridge at 1 the current has a short way. At 20 it has to go there and back, though
    // the two pads are 5.0 mm apart.
    expect([said(1, ...own), said(20, ...own)]).toEqual([
      [],
      [`info C1: C1.2 and U1.2 (GND) are 5.0 mm apart, but more than 20 mm by copper: ${cut}`],
    ]);
    // The plane is whole enough now, but U1 reaches it only through a track of 16 mm. The cause is
    // then the missing via at U1, and the text gives the call for one.
    const far = [via("GND", "16 5"), track("GND", "0 5", "16 5")];
    expect(said(1, ...far)).toEqual([
      'info C1: C1.2 and U1.2 (GND) are 5.0 mm apart, but more than 20 mm by copper: U1 has no ground via beside it. Call pcb_edit with via {net: "GND", near: "U1.2"}.',
    ]);
    // Without a way there, KiCad tells of an open connection.
    expect(said(1)).toEqual([]);
    // Replaces U1 in the array that `said` reads, with its ground pad 2 mm lower. The pads are now
    // 7.0 mm apart, and the length that is searched grows with that, to 23 mm.
    parts[0] = part("U1", "0 5", ["VCC", "-2 0"], ["GND", "0 2"]);
    expect(said(25, via("GND", "0 8"), track("GND", "0 7", "0 8")), "from a ground pin that is farther off").toEqual([
      `info C1: C1.2 and U1.2 (GND) are 7.0 mm apart, but more than 23 mm by copper: ${cut}`,
    ]);
    // Gives U1's pads the type input. An input that is tied to ground carries no supply current
    // back, so the same detour no longer matters.
    parts[0] = parts[0]!.replaceAll("(net ", '(pintype "input") (net ');
    expect(said(25, via("GND", "0 8"), track("GND", "0 7", "0 8")), "to an input that is tied there").toEqual([]);
  });

  it("follows a thin track to ground, however it lies", () => {
    // Offsets of the far end from the near one, almost upright or slanted. Together with three
    // places along x they make twelve tracks of 0.1 mm in width, whose ends fall differently on
    // any grid that the search may use.
    const ends = ["0.021 1.8", "-0.021 -1.8", "1.3 -1.3", "1.53 1.5"].map((end) => end.split(" ").map(Number));
    const lost = [0, 202.13, 225.521].flatMap((x) =>
      ends.flatMap(([dx, dy]) => {
        const [from, to] = [`${x} 76.93`, `${x + dx!} ${76.93 + dy!}`];
        const board = boardOf(part("C1", from, ["GND", "0 0"]), track("GND", from, to, { width: 0.1 }), via("GND", to));
        // The way found must be less than 1.1 times the straight length. Whatever is longer, or
        // not found, is kept as text, so a failure lists the tracks concerned.
        const way = shortestWay(copperWays(board, "GND"), [x, 76.93], 20);
        return way < 1.1 * Math.hypot(dx!, dy!) ? [] : `${from} to ${to}: ${way}`;
      }),
    );
    expect(lost).toEqual([]);
  });

  it("follows the copper on the pad's own side", () => {
    // Puts C1 wholly on the back. U1's pad of 2 mm on the front covers the same point, and
    // starting from there would lead to no track; the way of about 3 mm exists on the back alone.
    const back = part("C1", "0 0", ["GND", "0 0"]).replaceAll("F.", "B.");
    const board = boardOf(
      part("U1", "0.4 0", ["GND", "0 0", 2]),
      back,
      track("GND", "0 0", "0 3", { layer: "B.Cu" }),
      via("GND", "0 3"),
    );
    expect(shortestWay(copperWays(board, "GND"), [0, 0], 20)).toBeCloseTo(3, 0);
  });

  it("measures from copper to copper, as the middles of large pads can't come near", () => {
    const netlist = netlistOf({ SW: "U1.1:SW D1.1 L1.1", "+5V": "U2.1:VDD:power_in C1.1", GND: "D1.2 C1.2" });
    // The pads are large here, from 2 to 6 mm. Distances between their middles would exceed the
    // limits even where the parts touch, so each expected gap takes off half of both pads.
    const said = (diode: string, cap: string, ...tracks: string[]) => {
      const parts = [
        part("U1", "0 0", ["SW", "0 0", 6]),
        part("L1", "0 12", ["SW", "0 0", 5]),
        part("D1", diode, ["SW", "0 0", 2]),
        // The pin is a lead and a tab.
        part("U2", "0 30", ["+5V", "-9 0"], ["+5V", "0 0", 6]).replace('"2"', '"1"'),
        // Turned, its corner is 2.83 mm from its middle.
        part("C1", cap, ["+5V", "0 0 45", 4]),
      ];
      return check("placement", { netlist, board: boardOf(...parts, ...tracks) }).said(503, 506);
    };
    const tracks = [track("+5V", "0 30", "0 33"), track("+5V", "0 33", "11 30")];
    // U2's second pad also has the number 1, and its edge is 3 mm from the middle. C1 is turned by
    // 45° and reaches 2.83 mm towards it: 11 - 3 - 2.83 = 5.2 mm. Measured from the lead at -9 it
    // would be far outside the limit.
    expect(said("6 0", "11 30", ...tracks)).toEqual(["info U2.1: U2 VDD: C1 is 5.2 mm from the pin."]);
    // Moved farther off, C1 leaves 12.83 - 3 - 2.83 = 7.0 mm and D1 9 - 3 - 1 = 5.0 mm. The coil,
    // at 12 - 3 - 2.5 = 6.5 mm, keeps its own limit of 8.
    expect(said("9 0", "12.83 30")).toEqual([
      "warning +5V: U2 VDD: C1 is 7.0 mm from the pin (6 mm at most).",
      "warning D1: D1 (catch diode) is 5.0 mm from U1 SW (4 mm at most).",
    ]);
  });

  it("tells apart the supply pins of one name", () => {
    const netlist = netlistOf({ "+5V": "U1.7:VDD:power_in U1.19:VDD:power_in C1.1", GND: "C1.2" });
    // Renumbers the two pads to 7 and 19 to match the netlist. C1 touches the first, and 9 - 1 =
    // 8.0 mm remain to the second; as both are called VDD, the text adds the pin's number.
    const chip = part("U1", "0 0", ["+5V", "0 0"], ["+5V", "9 0"]).replace('"1"', '"7"').replace('"2"', '"19"');
    const board = boardOf(chip, part("C1", "0 1", ["+5V", "0 0"]));
    expect(check("placement", { netlist, board }).said(503)).toEqual([
      "warning +5V: U1 VDD (pin 19): C1 is 8.0 mm from the pin (6 mm at most).",
    ]);
  });

  it("reaches a leaded crystal from both sides", () => {
    const back = (ref: string, at: string) => part(ref, at, ["XI", "0 0"]).replace('(layer "F.Cu")', '(layer "B.Cu")');
    const netlist = netlistOf({ XI: "U1.1 Y1.1 C1.1 C2.1", GND: "C1.2 C2.2" });
    // Both capacitors are on the back. A crystal soldered on the front can't be reached from there
    // and the side is told; one with leads through the board can, and then the gap counts: 1 mm
    // for C1, 21 - 10 - 1 = 10.0 mm for C2.
    const said = (type?: string) => {
      const crystal = part("Y1", "10 10", ["XI", "0 0", 1, type]);
      return check("placement", {
        netlist,
        board: boardOf(OUTLINE, crystal, back("C1", "12 10"), back("C2", "21 10")),
      }).said(509);
    };
    expect(said()).toEqual(["warning Y1: C1 is on the other side, C2 is on the other side from Y1 (6 mm at most)."]);
    expect(said(THROUGH)).toEqual(["warning Y1: C2 is 10.0 mm from Y1 (6 mm at most)."]);
  });

  it("takes an ESD part for that of the connector or button that it stands by", () => {
    const netlist = netlistOf(
      { DP: "J1.1 J2.1 D1.1", BTN: "J1.2 S1.1 D2.1", GND: "D1.2 D2.2" },
      { D1: { value: "PESD5V0" }, D2: { value: "PESD5V0" } },
    );
    // D1 is 4 mm from J2 and far from J1, which shares its line, so it counts as J2's. D2 is 50 -
    // 34 - 1 = 15.0 mm from the button S1 and still farther from J1.
    const places = { J1: "5 5", J2: "50 5", S1: "50 30", D1: "45 5", D2: "34 30" };
    const nets = { J1: ["DP", "BTN"], J2: ["DP"], S1: ["BTN"], D1: ["DP"], D2: ["BTN"] };
    const parts = Object.entries(places).map(([ref, at]) =>
      part(ref, at, ...nets[ref as keyof typeof nets].map((net): [string, string] => [net, "0 0"])),
    );
    expect(check("placement", { netlist, board: boardOf(...parts) }).said(510)).toEqual([
      "warning far ESD parts: D2 is 15.0 mm from S1 (10 mm at most).",
    ]);
  });

  it("wants an ESD array near each connector whose lines it protects, not near one of them", () => {
    const nets = { A: "J1.1 U1.1 D1.1", B: "J2.1 U1.2 D1.3", C: "J2.9 U1.3 D1.4", GND: "U1.4 D1.2" };
    const netlist = netlistOf(nets, { D1: { value: "ESDA6V1SC5" } });
    // J2 has a second pad, number 9, 20 mm to the right of its first. With J2 at 13 the first is 3
    // mm from D1 and that is enough for the connector; the pad at 33 is not held against it. At 35
    // both are out of reach, although J1 is close.
    const said = (j2: string) => {
      const board = boardOf(
        part("J1", "5 5", ["A", "0 0"]),
        part("J2", j2, ["B", "0 0"]).replace(
          /\)$/,
          ' (pad "9" smd rect (at 20 0) (size 1 1) (layers "F.Cu") (net "C")))',
        ),
        part("D1", "8 5", ["A", "0 0"], ["GND", "0 1"], ["B", "1 0"], ["C", "1 1"]),
      );
      return check("placement", { netlist, board }).said(510);
    };
    expect(said("13 5")).toEqual([]);
    expect(said("35 5")).toEqual([expect.stringMatching(/^warning far ESD parts: D1 is 2\d\.\d mm from J2 /)]);
  });

  it("sees feedback that crosses the switch node, or lies beside what is poured of it", () => {
    // The feedback track is on the back along x = 20, and `node` is copper of SW on the front.
    // Another layer is no excuse here.
    const said = (node: string) => {
      const copper = [node, track("Net-(U2-FB)", "20 10", "20 30", { layer: "B.Cu" })];
      return check("placement", gadget({}, ...copper), { classes }).said(508);
    };
    const near = (gap: string) => [
      expect.stringContaining(
        `Net-(U2-FB): Feedback copper is ${gap} mm from switch-node copper (1 mm at least). Draw`,
      ),
    ];
    // A crossing track has a gap of 0.00. The pour begins at x = 20.5, and half the width of the
    // track leaves 0.40 mm.
    expect(said(track("SW", "10 20", "30 20"))).toEqual(near("0.00"));
    expect(said(filled("SW", "F.Cu", "node", 20.5, 15, 25, 20))).toEqual(near("0.40"));
  });

  it("names the part whose own pad is feedback beside the switch pin: no other track would mend that", () => {
    const netlist = netlistOf({
      SW: "U1.1:SW L1.1",
      FB: "U1.2:FB:input R1.1 R2.1",
      "+3V3": "L1.2 R1.2",
      GND: "R2.2 U1.3:GND",
    });
    // R1's FB pad is 1.5 mm from the SW pad, so their edges are 0.5 mm apart, less than the 1 mm
    // asked for. The finding concerns a pad, and the advice has to be about the part rather than
    // the track.
    const said = (coil: string) => {
      const board = boardOf(
        OUTLINE,
        part("U1", "10 10", ["SW", "0 0"], ["FB", "-3 0"]),
        part("L1", coil, ["SW", "0 0"], ["+3V3", "5 0"]),
        part("R1", "10 11.5", ["FB", "0 0"], ["+3V3", "0 2"]),
        part("R2", "7 12", ["FB", "0 0"], ["GND", "0 2"]),
        track("FB", "10 11.5", "7 11.5"),
      );
      return check("placement", { netlist, board }, { classes }).said(508);
    };
    // Turning R1 round would bring its +3V3 pad next to the switch pin. Whether that is proposed
    // depends on where +3V3 goes from there: with the coil at 20, 20 its lines would cross, so
    // moving R1 is the only advice.
    expect(["20 10", "20 20"].map(said), "not where its lines would cross").toEqual([
      [expect.stringMatching(/at least\)\. That is at R1\.1: turn R1 round, or move it 0\.\d mm farther off\.$/)],
      [expect.stringMatching(/at least\)\. That is at R1\.1: move R1 0\.\d mm farther off\.$/)],
    ]);
  });

  it("sees feedback straight from a supply pass the switch pin, and not the supply's own tracks", () => {
    // Two of the converter's pins measure it.
    const netlist = netlistOf({ SW: "U1.1:SW L1.1", "+3V3": "U1.2:FB U1.3:VSENSE L1.2 U2.1:VDD:power_in" });
    // The line leaves U1.3, passes U1.2 and runs down at `x` beside the switch pin to the coil.
    // `supply` sets the width of every piece after the first two, and so where the thin feedback
    // ends and the supply begins.
    const said = (x: number, supply = {}) => {
      const ways = [
        "13 8>13 10",
        "13 10>12 10",
        `12 10>${x} 10`,
        `${x} 10>${x} 15`,
        `${x} 15>13 17`,
        "13 17>13 30",
      ].map((way) => way.split(">"));
      const board = boardOf(
        OUTLINE,
        part("U1", "10 10", ["SW", "0 0"], ["+3V3", "3 0"], ["+3V3", "3 -2"]),
        part("L1", "10 30", ["SW", "0 0"], ["+3V3", "3 0"]),
        ...ways.map(([from, to], i) => track("+3V3", from!, to!, i < 2 ? {} : supply)),
        track("+3V3", "13 30", "11 30", { width: 0.5 }),
      );
      return check("placement", { netlist, board }, { classes }).said(508);
    };
    // At x = 11 the gap is 1 - 0.5 - 0.1 = 0.40 mm; at 11.9 it is 1.3 mm and passes. With 0.5 mm
    // in width from 12, 10 on, the same line at 11 is the supply's own and is not judged as
    // feedback.
    expect(said(11)).toEqual([
      "warning U1.2: Feedback copper is 0.40 mm from switch-node copper (1 mm at least). Draw the track from U1.2 again, farther off.",
    ]);
    expect(said(11.9)).toEqual([]);
    expect(said(11, { width: 0.5 }), "where it has met the supply’s wide track").toEqual([]);
  });

  it.each(["FB", "FB+"])("lets feedback leave its pin %s beside the pour of the switch pin next to it", (name) => {
    const netlist = netlistOf({ SW: "U1.1:SW L1.1", FB: `U1.2:${name}:input R1.1` });
    // The track goes up from the FB pin at x = 10.9, 0.4 mm beside the pour that ends at 10.4, and
    // turns right at `top`. Up to 8.7 that is 1.3 mm, which leaving the pin can't avoid; up to 7
    // it stays beside the pour for 3 mm and is told.
    const said = (top: number) => {
      const board = boardOf(
        part("U1", "10 10", ["SW", "0 0", 0.4], ["FB", "0.9 0", 0.8]),
        part("L1", "5 10", ["SW", "0 0"]),
        part("R1", "13 8", ["FB", "0 0"]),
        filled("SW", "F.Cu", "node", 5, 5, 10.4, 10),
        ...[`10.9 10>10.9 ${top}`, `10.9 ${top}>13 ${top}`, `13 ${top}>13 8`].map((way) =>
          track("FB", ...(way.split(">") as [string, string])),
        ),
      );
      return check("placement", { netlist, board }, { classes }).said(508).length;
    };
    expect([said(8.7), said(7)]).toEqual([0, 1]);
  });

  it("names what stands far from the switch pin where the track to it passes the feedback", () => {
    const netlist = netlistOf({ SW: "U1.1:SW L1.1 R4.1", FB: "U1.2:FB:input R1.1", RIPPLE: "R4.2 C1.1" });
    // The SW track to R4 bends down to 13, 10.9, close to R1's FB pad at 13, 12. R4 is what draws
    // it out there, so the advice is to move R4 to the pin, and RIPPLE has to be routed again with
    // SW because its other pad moves along.
    const board = boardOf(
      part("U1", "10 10", ["SW", "0 0"], ["FB", "0 5"]),
      part("L1", "5 10", ["SW", "0 0"]),
      part("R1", "13 12", ["FB", "0 0"]),
      part("R4", "20 10", ["SW", "0 0"], ["RIPPLE", "2 0"]),
      ...["5 10>10 10", "10 10>13 10.9", "13 10.9>20 10"].map((way) =>
        track("SW", ...(way.split(">") as [string, string])),
      ),
    );
    expect(check("placement", { netlist, board }, { classes }).said(508)).toEqual([
      expect.stringMatching(/R4 stands 9\.\d mm from U1\.1: move it there, .*route_step {nets: \["SW", "RIPPLE"\]}/),
    ]);
  });

  it("takes what a converter's own output pin feeds for no feedback", () => {
    const netlist = netlistOf({ SW: "U1.1:SW L1.1", "+3V3": "U1.2:FB U1.3:VOUT C1.1" });
    // VOUT's pad is 0.5 mm from the switch pin's, so its gap is far under 1 mm. It shares its net
    // with FB, but there the supply begins, and the chip's own pinout must not be told as
    // feedback.
    const board = boardOf(
      part("U1", "10 10", ["SW", "0 0", 0.24], ["+3V3", "3 0", 0.24], ["+3V3", "0 0.5", 0.24]),
      part("L1", "10 0", ["SW", "0 0"]),
      part("C1", "10 20", ["+3V3", "0 0"]),
      ...["13 10>13 15", "13 15>10 15", "10 15>10 10.5"].map((way) =>
        track("+3V3", ...(way.split(">") as [string, string])),
      ),
      // Wider than the output's pin, as its current asks for.
      track("+3V3", "10 10.5", "5 10.5", { width: 0.5 }),
      track("+3V3", "5 10.5", "10 20", { width: 0.5 }),
    );
    expect(check("placement", { netlist, board }, { classes }).said(508)).toEqual([]);
  });

  it("finds parts off the board, also in the notch of an L", () => {
    // The outline has no room at x over 30 and y over 20. R1 at 45, 30 is in that notch, though
    // within the 60 by 40 box round the shape. R2 lies exactly on the notch's edge and counts as
    // on the board.
    const shape = '(gr_poly (pts (xy 0 0) (xy 60 0) (xy 60 20) (xy 30 20) (xy 30 40) (xy 0 40)) (layer "Edge.Cuts"))';
    const places = { R1: "45 30", R2: "30 30", R3: "70 5", R4: "5 5" };
    const board = boardOf(shape, ...Object.entries(places).map(([ref, at]) => part(ref, at, ["A", "0 0"])));
    expect(check("placement", { netlist: GADGET, board }).said(515)).toEqual([
      "error R1: R1 is off the board, at 45, 30; every fitted part goes inside the outline.",
      "error R3: R3 is off the board, at 70, 5; every fitted part goes inside the outline.",
    ]);
  });

  it("measures to the board's outer edge as it is drawn, not to its box nor to a cutout", () => {
    const corners = '(gr_poly (pts (xy 0 0) (xy 60 0) (xy 60 10) (xy 50 20) (xy 50 40) (xy 0 40)) (layer "Edge.Cuts"))';
    const slot = '(gr_rect (start 10 10) (end 12 30) (layer "Edge.Cuts"))';
    // The edge is cut off along x + y = 70. R1's nearest corner is 53.5, 16, which leaves 0.5 / √2
    // = 0.35 mm; R2 ends at 49.2, 0.80 mm from x = 50. R3 is 0.5 mm from the slot and must not be
    // told.
    const places = { R1: "52.5 15.5", R2: "48.2 30", R3: "13.5 20", R4: "30 20" };
    const parts = Object.entries(places).map(([ref, at]) =>
      part(ref, at, ["A", "0 0"]).replace(/\)$/, ' (fp_rect (start -1 -0.5) (end 1 0.5) (layer "F.CrtYd")))'),
    );
    expect(check("placement", { netlist: GADGET, board: boardOf(corners, slot, ...parts) }).said(502)).toEqual([
      "warning outline: Courtyards nearer than 1 mm to the outline: R1 0.35 mm, R2 0.80 mm.",
    ]);
    // Gives the same two footprints the references of a fiducial and a test point. Their places
    // are unchanged, so the rule lets them off for what they are.
    const bare = parts.slice(0, 2).map((text, i) => text.replace(`"R${i + 1}"`, i === 0 ? '"FID1"' : '"TP1"'));
    const netlist = netlistOf({ A: "FID1.1 TP1.1" });
    const said = check("placement", { netlist, board: boardOf(corners, ...bare) }).said(502);
    expect(said, "nothing is soldered there").toEqual([]);
  });

  it("notes the edge, the back and the ratsnest", () => {
    const back = part("R5", "30 30", ["A", "0 0"]).replace('(layer "F.Cu")', '(layer "B.Cu")');
    // U3's courtyard begins at 0.7 - 1 = -0.3 and so is 0.30 mm beyond the edge. AE1 stands just
    // as far out and isn't told, being an antenna. The ratsnest is the feed's 10 mm times its
    // weight of 8.
    const facts = gadget({ U3: "0.7 10", AE1: "0.7 20" }, back);
    expect(check("placement", facts, { classes }).said(502, 511, 514)).toEqual([
      "warning outline: Courtyards nearer than 1 mm to the outline: U3 0.30 mm beyond it.",
      "info board: 1 part is on the back: R5.",
      expect.stringContaining("Weighted ratsnest: 80 mm"),
    ]);
    // Changes the kind of all pads at once. A part with leads may well overhang, so the finding
    // drops to an info, and contacts without solder belong to a plug that has to reach the edge.
    const pads = (type: string) => new BoardFile("b", facts.board.text.replaceAll(" smd ", ` ${type} `));
    expect(check("placement", { ...facts, board: pads("thru_hole") }, { classes }).said(502)[0]).toMatch(/^info /);
    expect(check("placement", { ...facts, board: pads("connect") }, { classes }).said(502), "a plug").toEqual([]);
    const mark =
      '(fp_text user "PCB Edge" (at 0 0) (layer "Dwgs.User")) (fp_line (start -1 0) (end 1 0) (layer "Dwgs.User"))';
    // Adds a drawn line with the words "PCB Edge" to U3. The footprint then says itself where the
    // board should end, and the overhang is no longer told.
    const marked = facts.board.text.replace(/("Reference" "U3"\))/, `$1 ${mark}`);
    expect(check("placement", { ...facts, board: new BoardFile("b", marked) }, { classes }).said(502)).toEqual([]);
    // A recorded decision about parts on both sides answers the note about R5 on the back.
    const decisions = [item<LayoutDecision>({ phase: "placement", title: "Parts on both sides", text: "" })];
    expect(check("placement", facts, { decisions }).said(511)).toEqual([]);
  });
});

describe("The floorplan", () => {
  // Looks up the id of a part's block from a board without parts, since blocks follow from the
  // circuit. Tests use it instead of fixed ids, which a function in the Brief can change.
  const blockOf = (ref: string) =>
    modelFrom(factsOf(gadget({})), planOf({ classes }), [])!.blocks.find(({ refs }) => refs.includes(ref))!.id;

  it("asks for a region for each big block, and takes those that are proposed", () => {
    // All parts wait to the right of the outline, which ends at x = 60, so no placement can stand
    // in for the missing regions.
    const facts = gadget(Object.fromEntries(GADGET.parts.map(({ ref }, i) => [ref, `${70 + 3 * i} 0`])));
    expect(check("anchors", facts, { classes }).said(407)).toContainEqual(
      expect.stringContaining(`["${blockOf("U2")}"]`),
    );
    // Feeds the proposal back as the plan. It has to satisfy the rules that asked for it,
    // including those about overlaps and distances between regions.
    const regions = floorplanFor(factsOf(facts), planOf({ classes }), [])!.regions.map((each) =>
      item<LayoutRegion>(each),
    );
    expect(check("anchors", facts, { classes, regions }).said(407, 408, 409)).toEqual([]);
    // Also when the Brief has given a block's chip a function since.
    const functions = [{ id: "supply", name: "Supply", refs: ["U2"], needs: [] }];
    // U2's block is now called after the function "supply", while the regions still hold its
    // former id. They must be carried over to the new one, both in the checks and in what
    // `regionsNow` lists.
    const named: object = { brief: { requirements: [], diagrams: [], functions } };
    expect(check("anchors", { ...facts, ...named }, { classes, regions }).said(407, 408, 409)).toEqual([]);
    const shown = regionsNow(factsOf({ ...facts, ...named }), planOf({ classes, regions }), []);
    expect(shown.flatMap(({ blocks }) => blocks)).toContain("supply");
  });

  it("lets what protects a connector's lines stand where the region of their chip begins", () => {
    const regions = [region("mcu", [20, 10, 40, 30], blockOf("U1"))];
    // The part stands at 30, 25 within the region of U1's block. D2 belongs to another block, yet
    // protects J2's lines on their way to the chip and is let in; F1 has no such reason.
    const said = (ref: string) =>
      check("anchors", gadget({ J2: "30 38", [ref]: "30 25" }), { classes, regions }).said(408);
    expect([blockOf("D2") === blockOf("U1"), said("D2"), said("F1").length]).toEqual([false, [], 1]);
  });

  it("asks for no region for the new parts of a circuit that is drawn", () => {
    const model = modelFrom(factsOf(gadget({})), planOf({ classes }), [])!;
    const { refs } = model.blocks.find(({ id }) => id === blockOf("U2"))!;
    // Puts every part of the gadget on the board but those in `out`, which go beyond the outline.
    // A track in `tracks` is what makes the circuit count as drawn.
    const said = (out: readonly string[], ...tracks: string[]) => {
      const places = GADGET.parts.map(({ ref }, i) => [ref, out.includes(ref) ? "70 0" : `${3 + i} 10`]);
      return check("anchors", gadget(Object.fromEntries(places), ...tracks), { classes }).said(407);
    };
    // Every third of the block's nine parts is missing, as if they had been added later. On an
    // undrawn board that still calls for a region, on a drawn one it doesn't; with the whole block
    // missing it does, drawn or not.
    const few = refs.filter((_, i) => i % 3 === 0);
    const wanted = [expect.stringMatching(/^error u2: U2 \(9 parts\) has no region/)];
    const drawn = track("VIN", "1 1", "2 1");
    expect(said(few)).toEqual(wanted);
    expect(said(few, drawn)).toEqual([expect.stringMatching(/^skipped: The board is placed/)]);
    expect(said(refs, drawn)).toEqual(wanted);
  });

  it("says when a region holds a block that the design does not have", () => {
    const regions = [region("buck", [5, 5, 20, 20], "gone")];
    expect(check("anchors", gadget({ U2: "13 10" }), { classes, regions }).said(408)).toEqual([
      expect.stringMatching(/^error buck: BUCK holds gone, but the design's blocks are /),
    ]);
  });

  it("lets a rounded outline take a corner off a region", () => {
    const { board, netlist } = gadget({});
    // Cuts a triangle of 2 by 2 mm off the corner at 60, 40.
    const bevelled = '(gr_poly (pts (xy 0 0) (xy 60 0) (xy 60 38) (xy 58 40) (xy 0 40)) (layer "Edge.Cuts"))';
    const said = (...box: LayoutRegion["box"]) => {
      const round = new BoardFile("b", board.text.replace(OUTLINE, bevelled));
      const regions = [region("buck", box, blockOf("U2"))];
      return check("anchors", { netlist, board: round }, { classes, regions }).said(408);
    };
    // The same 2 mm² are lost to both regions. Of 12 by 12 mm they are a trifle, of 3 by 4 mm a
    // sixth, and only the small region is told.
    expect(said(48, 28, 60, 40)).toEqual([]);
    expect(said(57, 36, 60, 40)).toEqual([
      "error buck outline: BUCK is not on the board: 57, 36, 60, 40 crosses the outline.",
    ]);
  });

  it("says of a region that is called after its part that it is the region", () => {
    // The name is "u2", like the part in it. Without the word "Region" the sentence would read as
    // if the chip were off the board.
    const regions = [{ ...region("u2", [50, 5, 70, 15], blockOf("U2")), name: "u2" }];
    expect(check("anchors", gadget({ U2: "13 10" }), { classes, regions }).said(408)).toEqual([
      "error u2 outline: Region U2 is not on the board: 50, 5, 70, 15 crosses the outline.",
    ]);
  });

  it("holds regions to the board, to each other and to their parts", () => {
    // The corners of `buck` are given in reverse and reach 0.3 mm beyond the left edge. Sorted, it
    // ends at x = 20 and `radio` begins at 19, so they share 1 mm by the 5 mm from y = 10 to 15.
    const regions = [
      region("buck", [20, 20, -0.3, 5], blockOf("U2")),
      region("radio", [19, 10, 30, 15], blockOf("U3")),
    ];
    const facts = gadget({ U1: "10 10", U2: "13 10", L1: "40 30", R9: "10 8" });
    expect(check("anchors", facts, { classes, regions }).said(408, 409)).toEqual([
      "error buck outline: BUCK is not on the board: 20, 20, -0.3, 5 crosses the outline.",
      "error buck: BUCK lies over 1 part of other blocks already placed: U1.",
      "error buck/radio: BUCK and RADIO overlap by 1 mm × 5 mm.",
      expect.stringMatching(/^warning buck\/radio: BUCK and RADIO are 0 mm apart; .* need 10 mm \(LW-402\)\.$/),
    ]);
    // Puts every part of the gadget on a grid of nine columns, 6 mm by 9 mm, so nothing is left to
    // place.
    const places = GADGET.parts.map(({ ref }, i): [string, string] => [
      ref,
      `${3 + 6 * (i % 9)} ${4 + 9 * Math.floor(i / 9)}`,
    ]);
    const both = gadget({ U1: "10 10", U2: "13 10", U3: "25 12" }).board.text.split("\n");
    // Moves U1 and U3 to the back, line by line, as each part has a line of its own. What lies on
    // the other side takes no room from a region, and what is left is the outline's finding.
    const behind = both.map((each) => (/"U[13]"/.test(each) ? each.replaceAll('"F.', '"B.') : each)).join("\n");
    const onTwoSides = { ...facts, board: new BoardFile("b", behind) };
    expect(check("anchors", onTwoSides, { classes, regions }).said(408)).toEqual([
      expect.stringMatching(/^error buck outline: /),
    ]);
    const placed = gadget(Object.fromEntries(places));
    expect(check("anchors", placed, { classes, regions }).said(409), "what stands is measured itself").toEqual([]);
    const severities = (board: BoardFile) =>
      check("anchors", { ...placed, board }, { classes, regions })
        .said(408)
        .map((said) => said.split(" ")[0]);
    // A complete placement without tracks can still follow its regions, so breaches stay errors.
    // One track more and the same breaches become infos, since the regions have served their
    // purpose.
    expect(new Set(severities(placed.board))).toEqual(new Set(["error"]));
    const drawn = new BoardFile("b", placed.board.text.replace(/\)$/, `${track("VIN", "1 1", "2 1")})`));
    expect(new Set(severities(drawn)), "the placement stands as the floorplan").toEqual(new Set(["info"]));
    // Has a track as well, but most parts are missing. A region without blocks is an error there
    // and an info on the complete board, so it takes both, all parts placed and copper drawn, to
    // soften it.
    const begun = new BoardFile("b", facts.board.text.replace(/\)$/, `${track("VIN", "1 1", "2 1")})`));
    const spare = [region("spare", [57, 30, 70, 35])];
    const said = (board: BoardFile) => check("anchors", { ...facts, board }, { classes, regions: spare }).said(408);
    expect(
      [begun, drawn].map((board) => said(board)[0]?.split(" ")[0]),
      "one without blocks",
    ).toEqual(["error", "info"]);
    // Makes U1 a group of its own and a guest of the region. It may then stand in it, and of the
    // findings for `buck` the outline's remains.
    const groups = [item<NetGroup>({ id: "guest", kind: "function", refs: ["U1"] })];
    const host = [item<LayoutRegion>({ ...regions[0]!, groups: ["guest"] })];
    expect(check("anchors", facts, { classes, groups, regions: host }).said(408)).toHaveLength(1);
    // An open connection shows that there is still something to draw. The rule about the room
    // between blocks depends on it, as the call without `checks` below shows.
    const open = { findings: [finding("unconnected", "unconnected_items", ["Pad 1 [VIN] of U2"])], problems: [] };
    const standing = check("placement", { ...facts, checks: open }, { classes, regions });
    const [outside] = standing.hits.filter(({ rule }) => rule === "LW-516");
    expect(outside!.regions).toMatchObject([{ name: "BUCK" }]);
    // L1 at 40, 30 is far from its region. U1 at 10 and U2 at 13 have 1 mm between their
    // courtyards, and which of them is named first is left open.
    expect(standing.said(516, 517)).toEqual([
      "warning buck: 1 part of BUCK is outside its region: L1.",
      expect.stringMatching(/^warning U\d: U\d \(.*\) is 1 mm from U\d \(.*\); blocks keep 2 mm between them/),
    ]);
    expect(check("placement", facts, { classes, regions }).said(517), "nothing is left to draw").toEqual([]);
    const routed = check("placement", { ...placed, board: drawn }, { classes, regions }).said(516);
    expect(new Set(routed.map((said) => said.split(" ")[0])), "the plan has served").toEqual(new Set(["info"]));
    const shared = [{ ...region("both", [0, 0, 50, 35]), blocks: ["U1", "U2"].map(blockOf) }];
    const together = check("placement", { ...facts, checks: open }, { classes, regions: shared }).said(517);
    expect(together, "they are placed as one").toEqual([]);
    const edges = [item<EdgeItem>({ id: "L1", edge: null })];
    expect(check("placement", facts, { classes, regions, edges }).said(516), "the plan says why").toEqual([]);
    const reasoned = [{ ref: "L1", at: [40, 30, 0] as const }];
    expect(check("placement", { ...facts, reasoned }, { classes, regions }).said(516), "its move did").toEqual([]);
    // L1's anchor explains its place only if L1 stands there: 40, 30 is where it is, and 44, 30
    // leaves the finding.
    const anchored = (...position: [number, number]) => {
      const anchors = [item<LayoutAnchor>({ ref: "L1", region: null, position, rotation: null, side: "front" })];
      return check("placement", facts, { classes, regions, anchors }).said(516).length;
    };
    expect([anchored(40, 30), anchored(44, 30)], "its anchor is there, or elsewhere").toEqual([0, 1]);
    const atPins: PartAtPin[] = [{ ref: "L1", pin: "U2.2", at: [40, 30, 0] }];
    expect(check("placement", { ...facts, atPins }, { classes, regions }).said(516), "its pin wants it").toEqual([]);
    // The open line is now one of USB. U2 beside U1 is too close as before, but D2 protects such
    // lines and has to be near what it protects.
    const pair = { findings: [finding("unconnected", "unconnected_items", ["Pad 1 [/USB_D+] of U1"])], problems: [] };
    const close = (ref: string) =>
      check("placement", { ...gadget({ U1: "10 10", [ref]: "13 10" }), checks: pair }, { classes }).said(517).length;
    expect([close("U2"), close("D2")], "what protects its lines may stand at a chip").toEqual([1, 0]);
  });

  it("takes a large part that reaches into the next region's room for one outside its own", () => {
    const { netlist, board } = gadget({ L1: "10 10", U2: "10 4" });
    // Enlarges one pad of L1 to 12 mm; the lookbehind ties the change to L1's line, and without a
    // global flag it stops after the first. The courtyard follows by `withYard`, for which L1 has
    // to be the first part.
    const text = board.text.replace(/(?<="L1".*?)\(size 1 1\)/, "(size 12 12)");
    const large = withYard(new BoardFile("b", text), '(fp_rect (start -6 -6) (end 6 6) (layer "F.CrtYd"))');
    const said = (y: number) =>
      check(
        "placement",
        { netlist, board: large },
        { classes, regions: [region("buck", [0, 0, 20, y], blockOf("U2"))] },
      ).said(516).length;
    // L1 reaches down to y = 16. A region that ends at 14.5 is exceeded by 1.5 mm, which is
    // tolerated, and one that ends at 13.5 by 2.5 mm, which is told, though L1's middle is inside
    // both.
    expect([said(14.5), said(13.5)]).toEqual([0, 1]);
  });

  it("lets a region lie beside a module, where only its antenna's free space is as wide", () => {
    const { netlist, board } = gadget({ U1: "10 10", U3: "40 30" });
    const module = withYard(board, ANTENNA_YARD);
    const said = (x: number) => {
      // At U1's place the yard is a bar from 2 to 18 in x above y = 8, and a stem from 9 to 11
      // below it. A region from x = 12 lies beside the stem, though within the box round the whole
      // shape; one from 10 overlaps the stem.
      const regions = [region("buck", [x, 9, 18, 15], blockOf("U2"))];
      return check("anchors", { netlist, board: module }, { classes, regions }).said(408).length;
    };
    expect([said(12), said(10)]).toEqual([0, 1]);
  });

  it("takes a part beside a module for as far from it as from its courtyard's nearest side", () => {
    const open = { findings: [finding("unconnected", "unconnected_items", ["Pad 1 [VIN] of U2"])], problems: [] };
    const said = (at: string) => {
      const { netlist, board } = gadget({ U1: "10 10", U2: at });
      return check("placement", { netlist, board: withYard(board, ANTENNA_YARD), checks: open }, { classes }).said(517);
    };
    // U2's courtyard begins at 15 or at 12, and the stem ends at 11. The second leaves 1 mm and is
    // told. By the box round the yard, which ends at 18, both would overlap.
    expect([said("16 12"), said("13 12")]).toEqual([[], [expect.stringContaining("is 1 mm from")]]);
  });

  it("lets a region lie round a mounting hole", () => {
    const screw = part("H3", "29 11").replace('"L:P"', '"MountingHole:MountingHole_3.2mm_M3"');
    // A hole with a round courtyard of 3 mm in radius, inside the corner of the region. Given
    // another library name and the reference U1, the same drawing counts as a part of another
    // block and is told.
    const hole = screw.replace(
      /\)$/,
      ' (pad "" np_thru_hole circle (at 0 0) (size 3.2 3.2) (drill 3.2) (layers "*.Cu")) (fp_circle (center 0 0) (end 3 0) (layer "F.CrtYd")))',
    );
    const regions = [region("radio", [10, 10, 30, 20], blockOf("U3"))];
    const said = (...more: string[]) =>
      check("anchors", gadget({ U3: "20 15" }, ...more), { classes, regions }).said(408);
    expect(said(hole)).toEqual([]);
    expect(said(hole.replace("MountingHole:MountingHole_3.2mm_M3", "L:P").replace('"H3"', '"U1"'))).toHaveLength(1);
  });

  it("lets a passive stand in another block's region, at the pin there that it serves", () => {
    const regions = [region("mcu", [0, 0, 20, 20], blockOf("U1")), region("radio", [30, 0, 50, 20], blockOf("U3"))];
    // R4 and R5 stand at the same point in the radio's region, 4 mm from U3. R4 serves a pin of U3
    // and may be there. R5 serves none, and is told of by both rules, for being in one region and
    // for missing from its own.
    const said = (ref: string) => {
      const facts = gadget({ U1: "10 10", U3: "40 10", [ref]: "36 10" });
      const plan = { classes, regions };
      return [...check("anchors", facts, plan).said(408), ...check("placement", facts, plan).said(516)];
    };
    expect([said("R4"), said("R5")]).toEqual([
      [],
      [
        "error radio: RADIO lies over 1 part of other blocks already placed: R5.",
        "warning mcu: 1 part of MCU is outside its region: R5.",
      ],
    ]);
    // D3 has a recorded reason for its place outside, and R5 beside it has none. It is excused as
    // the lamp's resistor, which goes where the lamp goes.
    const lamp = gadget({ U1: "10 10", D3: "50 30", R5: "48 30" });
    const reasoned = [{ ref: "D3", at: [50, 30, 0] as const }];
    expect(check("placement", { ...lamp, reasoned }, { classes, regions }).said(516), "a lamp takes it along").toEqual(
      [],
    );
  });

  it("lets a part stand for a reason in what room another block's parts have left", () => {
    const regions = [region("mcu", [0, 0, 20, 20], blockOf("U1")), region("radio", [30, 0, 50, 20], blockOf("U3"))];
    const { blocks } = modelFrom(factsOf(gadget({})), planOf({ classes }), [])!;
    const own = blocks.find(({ refs }) => refs.includes("U3"))!.refs;
    // R5 stands in the radio's region, and three things are varied. It is let off when the radio's
    // whole block is placed and the reason was given for this very place. A reason given for 1, 1
    // doesn't hold, nor does it while most of the block still needs the room.
    const said = (refs: string[], at: [number, number, number]) => {
      const places = Object.fromEntries(refs.map((ref) => [ref, "40 10"]));
      const facts = { ...gadget({ U1: "10 10", ...places, R5: "36 10" }), reasoned: [{ ref: "R5", at }] };
      return check("anchors", facts, { classes, regions }).said(408).length;
    };
    expect([said(own, [36, 10, 0]), said(own, [1, 1, 0]), said(["U3"], [36, 10, 0])]).toEqual([0, 1, 1]);
  });

  it("lets parts stand with a placed block that have become another's, for which the plan has no region", () => {
    const regions = [region("radio", [30, 0, 50, 20], blockOf("U3"))];
    const { blocks } = modelFrom(factsOf(gadget({})), planOf({ classes }), [])!;
    const own = blocks.find(({ refs }) => refs.includes("U3"))!.refs;
    // `mcu` has no region here, so R5 has no other place that it should be in. With the radio's
    // block placed, even with its first part missing, R5 may stay; with U3 alone on the board the
    // room is still needed.
    const said = (...refs: string[]) => {
      const places = Object.fromEntries(refs.map((ref) => [ref, "40 10"]));
      return check("anchors", gadget({ ...places, R5: "36 10" }), { classes, regions }).said(408).length;
    };
    expect([said(...own), said(...own.slice(1)), said("U3")]).toEqual([0, 0, 1]);
  });

  it.each([
    ["chip's supply pin", "U2", { "+3V3": "U2.1:VDD:power_in", GND: "U2.2:VSS:power_in" }],
    ["switched load's diode", "D2", { "+3V3": "D2.1:K", MOTOR: "D2.2:A Q2.1:D J2.1", GND: "Q2.2:S" }],
  ])(
    "takes a capacitor at a %s for that one's, whichever block it is in",
    (_, served, { "+3V3": on, GND, ...lines }) => {
      // The two sheets make two blocks, and C1 is drawn on the one of the converter. The part that
      // it stands by is on the other, which sets the drawing against the place.
      const sheets = { power: ["U1", "C1", "R1", "R2"], radio: [served, "Q2", "J2", "R3", "R4", "R5"] };
      const classes = [row("rail", "power", ["+3V3"]), row("load", "high-current", ["MOTOR"], { current: 2 })];
      const netlist = netlistOf(
        {
          "+3V3": `U1.1:VOUT:power_out ${on} C1.1 R1.1 R2.1 R3.1 R4.1 R5.1`,
          GND: `U1.2:GND:power_in ${GND} C1.2`,
          ...lines,
        },
        Object.fromEntries(
          Object.entries(sheets).flatMap(([sheet, refs]) => refs.map((ref) => [ref, { sheetName: `/${sheet}/` }])),
        ),
      );
      const yard = '(fp_rect (start -1 -1) (end 1 1) (layer "F.CrtYd"))';
      // C1 is 40 - 37 - 1 = 2 mm or 40 - 32 - 1 = 7 mm from the served part, and in that one's
      // region both times. Near the pin it counts as serving it and no rule speaks, not even that
      // about 2 mm between blocks; farther off it is a stray part of the converter's block.
      const said = (x: number) => {
        const parts = Object.entries({ U1: 10, [served]: 40, C1: x }).map(([ref, x]) =>
          part(ref, `${x} 10`, ["+3V3", "0 0"], ["GND", "0 0"]).replace(/\)$/, `${yard})`),
        );
        const open = {
          findings: [finding("unconnected", "unconnected_items", [`Pad 1 [+3V3] of ${served}`])],
          problems: [],
        };
        const facts = { netlist, board: boardOf(OUTLINE, ...parts), checks: open };
        const { blocks } = modelFrom(factsOf(facts), planOf({ classes }), [])!;
        const [power, radio] = ["C1", served].map((ref) => blocks.find(({ refs }) => refs.includes(ref))!.id);
        const regions = [region("power", [0, 0, 20, 20], power!), region("radio", [30, 0, 50, 20], radio!)];
        return [
          ...check("anchors", facts, { classes, regions }).said(408),
          ...check("placement", facts, { classes, regions }).said(516, 517),
        ];
      };
      expect([said(37), said(32)]).toEqual([
        [],
        [
          "error radio: RADIO lies over 1 part of other blocks already placed: C1.",
          "warning power: 1 part of POWER is outside its region: C1.",
        ],
      ]);
    },
  );

  it("wants a sheet's copies alike and in line", () => {
    // Three copies of one sheet with four parts each. The same sheet file and paths that differ in
    // the sheet's part alone are what let the model pair U1, U2 and U3 as copies.
    const copies = [1, 2, 3].map((n) => ({ n, refs: ["U", "R", "C", "Q"].map((kind) => `${kind}${n}`) }));
    const netlist = netlistOf(
      Object.fromEntries(copies.map(({ n, refs }) => [`/ch${n}/A`, refs.map((ref) => `${ref}.1`).join(" ")])),
      Object.fromEntries(
        copies.flatMap(({ n, refs }) =>
          refs.map((ref) => [ref, { sheetName: `/ch${n}/`, sheetFile: "ch.kicad_sch", path: `/s${n}/${ref[0]}` }]),
        ),
      ),
    );
    const facts = { netlist, board: boardOf(OUTLINE) };
    const { blocks } = modelFrom(factsOf(facts), planOf(), [])!.copies[0]!;
    const said = (...boxes: LayoutRegion["box"][]) => {
      const regions = boxes.map((box, k) => region("abc"[k]!, box, blocks[k]!));
      return check("anchors", facts, { regions }).said(410);
    };
    // The middle region is 0.9 mm lower than its neighbours and still counts as in line.
    expect(said([5, 5, 15, 15], [20, 5.9, 30, 15.9], [35, 5, 45, 15])).toEqual([]);
    // B is now 0.6 mm wider and 15 mm lower. Both are told, the size against the other copies and
    // the place for the three together.
    expect(said([5, 5, 15, 15], [20, 20, 30.6, 30], [35, 5, 45, 15])).toEqual([
      "warning ch: B is 10.6 mm × 10 mm; the other copies of ch.kicad_sch are 10 mm × 10 mm.",
      "warning ch row: The copies of ch.kicad_sch (A, B, C) are in neither a row nor a column.",
    ]);
    // The odd one is found by what most copies have in common. Taking the first as the measure
    // would blame B and C instead of A.
    expect(said([5, 5, 15.6, 15], [20, 5, 30, 15], [35, 5, 45, 15]), "the first is the odd one").toEqual([
      "warning ch: A is 10.6 mm × 10 mm; the other copies of ch.kicad_sch are 10 mm × 10 mm.",
    ]);
  });
});

it("draws the heaviest relations and the open connections of the steps that are not deferred", () => {
  // The step for SW comes first but is deferred. U2 and L1 are placed, so SW has an open
  // connection, too, and it must appear neither in the ratsnest nor in the progress.
  const steps = [
    { ...namedStep(["SW"], ["F.Cu"], null), id: "RS-1", state: "deferred" as const },
    { ...namedStep(["FEED"], ["F.Cu"], null), id: "RS-2" },
  ];
  const facts = factsOf(gadget({ U3: "10 10", AE1: "20 10", U2: "10 30", L1: "20 30" }));
  const { relations, power, routing } = overlays(facts, planOf({ classes, steps }), []);
  // The antenna's feed has the greatest weight and leads the list, with the places of both ends
  // for the drawing.
  expect(relations[0]).toEqual({ a: "AE1", b: "U3", weight: 8, from: [20, 10], to: [10, 10] });
  expect(power, "a part of the chain is not on the board").toBeNull();
  // RS-2 becomes the active step because the one before it is put off. Its single open connection
  // is the feed between U3 and AE1.
  expect(routing).toMatchObject({ active: "RS-2", ratsnest: [{ step: "RS-2", net: "FEED" }] });
  expect(routing.progress).toEqual({ "RS-2": { id: "RS-2", unconnected: 1, vias: 0, overBudget: 0 } });
});
