/*
 * Runs the routing check over small boards built in code and compares what it says under 601 about
 * copper that takes a long, thin or roundabout way. Each test lays parts and tracks whose lengths
 * can be added up by hand, hands them with net classes to `check`, and usually filters the texts
 * by a phrase that picks one kind of hit. Told cases stand beside silent ones, so a threshold that
 * moves is noticed from both sides. Two tests also call `farPins` directly, and one feeds the
 * advised pair of pins back into the routing code.
 */
import { farPinNote, farPins } from "@gavrovesk/hub/layout/checks/routing/farfed";
import { ripUpSet } from "@gavrovesk/kicad/route";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { expect, it } from "vitest";
import { boardOf, filled, part, track, via } from "../../../kicad/test/copper.js";
import { check, row } from "./checked.js";

/**
 * The pin type in this pad text sets a source apart from a load: `power_out` goes to what feeds a
 * rail, `power_in` to what draws from it.
 */
const pin = (type: string) => `smd rect (layers "F.Cu") (pintype "${type}")`;
const chip = (ref: string, at: string, net: string, type = "power_in") => part(ref, at, [net, "0 0", 1, pin(type)]);

/** A regulator, U1, whose rail runs out to U2 and back to U3 beside it. */
const rail = (net: string) => [
  ...[chip("U1", "0 0", net, "power_out"), chip("U2", "30 0", net), chip("U3", "0 10", net)],
  ...[track(net, "0 0", "30 0"), track(net, "30 0", "30 10"), track(net, "30 10", "0 10")],
];

/**
 * Keeps only the texts with "part to part", so that other 601 texts about the same rail do not
 * disturb the exact lists below. `amps` becomes the current of the class, and `more` adds items to
 * the fixed rail of 30 + 10 + 30 = 70 mm.
 */
const said = (amps: number, net: string, ...more: string[]) =>
  check(
    "routing",
    { board: boardOf(...rail(net), ...more) },
    { classes: [row("rail", "power", [net], { current: amps })] },
  )
    .said(601)
    .filter((text) => text.includes("part to part"));

it("tells of a chip that its supply reaches by a long way round, where that costs it some voltage", () => {
  // 70 mm of 0.2 mm: 0.17 Ω
  expect(said(0.5, "+3V3")).toEqual([
    expect.stringMatching(
      /^info \+3V3 way: \+3V3 .* from U1\.1 are 70 mm to U3\.1, 10 mm off\. At its 0\.5 A up to 0\.09 V of 3\.3 V are lost/,
    ),
  ]);
  // The hits are looked at here as objects, not texts: none of severity info may carry a `call`.
  const classes = [row("rail", "power", ["+3V3"], { current: 0.5 })];
  const { hits } = check("routing", { board: boardOf(...rail("+3V3")) }, { classes });
  expect(hits.filter(({ severity, call }) => severity === "info" && call)).toEqual([]);
  expect(said(0.1, "+3V3")).toEqual([]);
  expect(said(0.5, "+12V")).toEqual([]);
  expect(said(0.5, "+3V3", filled("+3V3", "In1.Cu", "", 0, 0, 30, 10))).toEqual([]);
});

// The call has two halves: `between` names the ends of the copper to take off, `first` the pair to
// join before the rest. With C1 on the way to U3.1 the cut ends at C1.1, so the short track from
// capacitor to pin stays and the new way comes in by the capacitor. With C1 behind the pin or
// towards U1, the pin itself ends the cut and gets the new track.
it("leaves a pin that is to be joined anew the capacitor beside it", () => {
  const supply = row("rail", "power", ["+3V3"], { current: 0.5 });
  const called = (cap: string) => {
    const board = boardOf(
      ...rail("+3V3"),
      part("C1", cap, ["+3V3", "0 0"], ["GND", "0 2"]),
      track("+3V3", "0 10", cap),
    );
    // Each group catches one bracketed pair, two words with a space between, and `slice(1)` drops
    // the whole match. The `!` marks check nothing at run time, so a board without a lossy pin
    // throws here.
    return /between: (\S+ \S+)\}, .* first: (\S+ \S+)\}/
      .exec(farPins(board, ["+3V3"], () => supply).lossy[0]!.call!)
      ?.slice(1);
  };
  // On the way to the pin, behind it, and at what feeds the rail
  expect(["2 10", "-2 10", "0 4"].map(called)).toEqual([
    ['["C1.1", "U2.1"]', '["U1.1", "C1.1"]'],
    ['["U3.1", "U2.1"]', '["U1.1", "U3.1"]'],
    ['["U3.1", "U2.1"]', '["U1.1", "U3.1"]'],
  ]);
});

// U2 has two supply pads: U2.1 is fed straight over 20 mm, U2.2 only by way of x = 70. That way is
// 20 + 50 + 50.6 = 121 mm, though U1.1 is √(20² + 8²) = 22 mm off. At 0.05 A the voltage lost is
// too small to tell, which leaves the text about the length alone. At 0.5 A, 121 mm have about
// 0.29 Ω, and with half the current in that pin 0.07 V are lost.
it("tells of a chip's pin that its supply reaches by a long way round, though another is fed well", () => {
  const at = (x: number) => `${x} 0`;
  // Hides the helper `chip` within this test: here it is the finished text of one part with two
  // pads, which are named U2.1 and U2.2 by their order.
  const chip = part("U2", "20 0", ["+3V3", "0 0", 1, pin("power_in")], ["+3V3", "0 8", 1, pin("power_in")]);
  const cap = part("C1", "20 11", ["+3V3", "0 0"], ["GND", "2 0"]);
  const items = [part("U1", "0 0", ["+3V3", "0 0", 1, pin("power_out")]), chip, track("+3V3", at(0), at(20))];
  const round = [track("+3V3", at(20), at(70)), track("+3V3", at(70), "20 8")];
  // Lets both kinds of text through, the voltage lost ("part to part") and the length to one pin
  // ("over"), so an empty list means that neither was said.
  const told = (amps: number, ...more: string[]) =>
    check(
      "routing",
      { board: boardOf(...items, ...more) },
      { classes: [row("rail", "power", ["+3V3"], { current: amps, width: 0.2 })] },
    )
      .said(601)
      .filter((text) => /part to part|over/.test(text));
  // The 3 mm from U2.2 to the capacitor. With this track the long way is accepted, as is a direct
  // 8 mm track between the two pads; the same capacitor without its track changes nothing, as the
  // next expectation shows.
  const beside = track("+3V3", "20 8", "20 11");
  expect([told(0.05, track("+3V3", at(20), "20 8")), told(0.05, ...round, cap, beside)]).toEqual([[], []]);
  expect(told(0.05, ...round, cap)).toEqual([
    expect.stringMatching(
      /^info \+3V3 way to U2\.2: U2\.2 takes \+3V3 over 121 mm .* though U1\.1 is 22 mm off: .* between: \["U2\.2", "U2\.1"\]\}, .* first: \["U1\.1", "U2\.2"\]/,
    ),
  ]);
  // FEED runs along x = 5 from y = -5 to 9, and the straight line from U1.1 to U2.2 passes there
  // at y = 2. A direct join is therefore barred, and the advice turns to a capacitor on the pin's
  // side of FEED.
  const classes = [row("rail", "power", ["+3V3"], { current: 0.05, width: 0.2 }), row("rf", "rf", ["FEED"])];
  const barred = boardOf(...items, ...round, cap, track("FEED", "5 -5", "5 9"));
  expect(check("routing", { board: barred }, { classes }).said(601)).toEqual([
    expect.stringMatching(/22 mm off: FEED runs between them, .* Stand a capacitor on U2\.2's side of it\.$/),
  ]);
  // A routing step that has just joined the two found no shorter way.
  const rail = row("rail", "power", ["+3V3"]);
  // The row has neither current nor width, and the pin is still found: `far` goes by the way's
  // length, not by voltage lost.
  const { far } = farPins(boardOf(...items, ...round, cap), ["+3V3"], () => rail);
  // The second argument lists the pair that was joined first in the step before. When it is this
  // very pair, the note must not ask for the same join again, only for parts to be moved.
  expect([[], ["U1.1", "U2.2"]].map((first) => farPinNote(far[0]!, first))).toEqual([
    expect.stringMatching(/: join them directly, or move parts where that finds no shorter way\. Call pcb_edit /),
    expect.stringMatching(/ 22 mm off; no better way was found: move parts to give it one\.$/),
  ]);
  // Half of it comes by that pin.
  expect(told(0.5, ...round)).toEqual([expect.stringMatching(/part to part: .* 121 mm to U2\.2, .* up to 0\.07 V /)]);
});

// Guards the advice itself: the pair of pins it names must be one between which `ripUpSet` finds
// copper to remove, or following it would do nothing.
it("names copper that comes off there, also where the long way meets a pad by its rim and others branch off", () => {
  // The tracks meet 0.4 mm short of the centre of R1's pad, so the way touches the pad without
  // ending on its centre.
  const [at, rim] = ["70 0", "69.6 0"];
  const pins = part("U2", "20 0", ["+3V3", "0 0", 1, pin("power_in")], ["+3V3", "0 8", 1, pin("power_in")]);
  const parts = [part("U1", "0 0", ["+3V3", "0 0", 1, pin("power_out")]), pins, part("R1", at, ["+3V3", "0 0"])];
  // The long way to U2.2 goes through `rim`; from there a stub enters R1's pad and a branch goes
  // on to R2, neither of which feeds U2.2.
  const ways = [
    ["0 0", "20 0"],
    ["20 0", rim],
    [rim, "20 8"],
    [rim, at],
    [at, "90 0"],
  ];
  const board = boardOf(...parts, part("R2", "90 0", ["+3V3", "0 0"]), ...ways.map(([a, b]) => track("+3V3", a!, b!)));
  const classes = [row("rail", "power", ["+3V3"], { current: 0.05, width: 0.2 })];
  const [told] = check("routing", { board }, { classes })
    .said(601)
    .filter((text) => text.includes("over"));
  // The pair is read out of the text as a reader would take it, and one end has to be the badly
  // fed pin.
  const between = /between: \["(\S+)", "(\S+)"\]/.exec(told!)!.slice(1) as [string, string];
  expect(between).toContain("U2.2");
  expect(ripUpSet(board, ["+3V3"], { between })).not.toEqual([]);
});

// The direct distance from L1.2 to U1.1 is 4 mm. Tracks of 8 + 4 + 8 = 20 mm are told, those of 3
// + 4 + 3 = 10 mm are not. U2 and U3 hang on the filter's other side, so +3V3 feeds more than the
// filter while VRF leads to U1 alone.
it("tells of a filter whose tracks have to go far round to the chip beside it", () => {
  const filter = part("L1", "0 0", ["+3V3", "0 0"], ["VRF", "1 0"]);
  const others = [chip("U1", "5 0", "VRF"), chip("U2", "-5 0", "+3V3"), chip("U3", "-9 0", "+3V3")];
  // Joins the points one after another: n points give n - 1 tracks on VRF.
  const far = (...points: string[]) => {
    const tracks = points.slice(1).map((to, i) => track("VRF", points[i]!, to));
    const classes = [row("rails", "power", ["+3V3", "VRF"])];
    const { said } = check("routing", { board: boardOf(filter, ...others, ...tracks) }, { classes });
    return said(601).filter((text) => text.includes("far round"));
  };
  expect(far("1 0", "1 8", "5 8", "5 0")).toEqual([
    expect.stringMatching(/^warning VRF filter: VRF .* are 20 mm from L1\.2 to U1\.1, 4 mm off\. Move L1 /),
  ]);
  expect(far("1 0", "1 3", "5 3", "5 0")).toEqual([]);
});

// Goes through what a capacitor can belong to: the coil's output, the converter's input, a
// rectifier diode and a compensation pin. The detours told here are 18 or 20 mm long for parts
// standing 2 to 4 mm apart; one of 3 + 2 + 3 = 8 mm is left alone.
it("tells of a capacitor beside a converter whose tracks have to go far round to it", () => {
  const [coil, output] = [
    part("L1", "0 0", ["SW", "0 0"], ["+3V3", "2 0"]),
    part("C1", "4 0", ["+3V3", "0 0"], ["GND", "0 2"]),
  ];
  const converter = part("U1", "0 -9", ["VIN", "0 0", 1, pin("power_in")], ["SW", "2 0", 2, pin("output")]);
  const input = part("C2", "-2 -9", ["VIN", "0 0"], ["GND", "0 -2"]);
  // Crosses the straight line between L1.2 at x = 2 and C1.1 at x = 4, so the text has to name RXD
  // as what the tracks go round.
  const line = track("RXD", "3 -2", "3 2");
  const far = (net: string, points: string[], ...more: string[]) => {
    const tracks = points.slice(1).map((to, i) => track(net, points[i]!, to));
    // Each key serves as both the id and the kind of its class. `Object.entries` widens the keys
    // to plain strings, hence the cast in the next line.
    const kinds = { power: ["+3V3", "VIN", "VBOOST"], switching: ["SW"], signal: ["COMP"] } as const;
    const classes = Object.entries(kinds).map(([kind, nets]) => row(kind, kind as ClassKind, [...nets]));
    const board = boardOf(coil, output, converter, input, ...tracks, ...more);
    return check("routing", { board }, { classes })
      .said(601)
      .filter((text) => text.includes("between them are"));
  };
  expect(far("+3V3", ["2 0", "2 8", "4 8", "4 0"], line)).toEqual([
    expect.stringMatching(/^warning \+3V3 smoothed by C1: C1 is .* from L1\.2, .* are 18\.0 mm long, round RXD: join/),
  ]);
  expect(far("VIN", ["0 -9", "0 0", "-2 0", "-2 -9"])).toEqual([
    expect.stringMatching(/^warning VIN smoothed by C2: C2 is .* from U1\.1, .* are 20\.0 mm long: join/),
  ]);
  // The pin function K, the cathode, on the VBOOST pad makes the diode a source of that net. With
  // A in its place, below, the same 20 mm of track are not told.
  const diode = part("D1", "0 9", ["SW", "-2 0"], ["VBOOST", "0 0", 1, 'smd rect (layers "F.Cu") (pinfunction "K")']);
  const boosted = part("C3", "2 9", ["VBOOST", "0 0"], ["GND", "0 2"]);
  expect(far("VBOOST", ["0 9", "0 18", "2 18", "2 9"], diode, boosted)).toEqual([
    expect.stringMatching(/^warning VBOOST smoothed by C3: C3 is .* from D1\.2, .* are 20\.0 mm long: join/),
  ]);
  const feeding = diode.replace('"K"', '"A"');
  expect(far("VBOOST", ["0 9", "0 18", "2 18", "2 9"], feeding, boosted)).toEqual([]);
  const comp = 'smd rect (layers "F.Cu") (pinfunction "COMP")';
  const sensitive = [
    part("U3", "20 0", ["SW", "0 2"], ["COMP", "0 0", 1, comp]),
    part("R1", "20 4", ["COMP", "0 0"], ["RC", "2 0"]),
  ];
  const round = ["20 0", "28 0", "28 4", "20 4"];
  // Both boards have 8 + 4 + 8 = 20 mm of COMP. In the second a SW track crosses the straight line
  // at y = 2, so the advice changes from joining the two to moving R1.
  expect([far("COMP", round, ...sensitive), far("COMP", round, ...sensitive, track("SW", "19 2", "22 2"))]).toEqual([
    [expect.stringMatching(/^warning COMP way to R1\.1: R1 is .* from U3\.2, .* are 20\.0 mm long: join/)],
    [expect.stringMatching(/ are 20\.0 mm long, round SW: .* Move R1 .*place_near \{ref: "R1", anchor: "U3\.2"/)],
  ]);
  // A load that stands 1 mm beyond C1 on the same rail silences the 18 mm detour that was told
  // without it.
  const load = chip("U2", "5 0", "+3V3");
  expect([far("+3V3", ["2 0", "2 3", "4 3", "4 0"]), far("+3V3", ["2 0", "2 8", "4 8", "4 0"], load)]).toEqual([
    [],
    [],
  ]);
});

// The way from U1.1 to C1.1 is 5 + 4 + 5 = 14 mm and leads round the GND pad U1.2, which lies
// between them at y = 2. At 100n C1 is the smallest capacitor and is told; at 10u the smallest is
// C2 (1u), only 2 mm from the pin. With L1 between VIN and SW, the same 14 mm are accepted.
it("tells sooner of a converter's smallest capacitor where the current is switched, and moves it out of pads' way", () => {
  const ends: [string, string, number, string][] = [
    ["VIN", "0 0", 1, pin("power_in")],
    ["GND", "0 2", 1, pin("power_in")],
  ];
  // Puts the value in before the closing bracket of the part. The text has to end in that bracket,
  // or nothing is replaced and the value is silently left out.
  const cap = (ref: string, at: string, value: string) =>
    part(ref, at, ["VIN", "0 0"], ["GND", "0 2"]).replace(/\)$/, `(property "Value" "${value}"))`);
  const round = [track("VIN", "0 0", "-5 0"), track("VIN", "-5 0", "-5 4"), track("VIN", "-5 4", "0 4")];
  const told = (value: string, ...more: string[]) => {
    const converter = part("U1", "0 0", ...ends, ["SW", "-3 0", 1, pin("output")]);
    const board = boardOf(converter, cap("C1", "0 4", value), cap("C2", "2 0", "1u"), ...round, ...more);
    const classes = [row("vin", "power", ["VIN"]), row("sw", "switching", ["SW"])];
    return check("routing", { board }, { classes })
      .said(601)
      .filter((text) => text.includes("between them are"));
  };
  expect(told("100n")).toEqual([
    expect.stringMatching(
      /^warning VIN smoothed by C1: .* are 14\.0 mm long, round U1\.2: move C1 .* place_near \{ref: "C1", anchor: "U1\.1", /,
    ),
  ]);
  expect(told("10u")).toEqual([]);
  // A boost converter's input is steady.
  expect(told("100n", part("L1", "9 0", ["VIN", "0 0"], ["SW", "4 0"]))).toEqual([]);
});

// A way counts as far round by its length or by a change of layer. To C3 it is 4 mm to the coil
// and 8 + 4 + 4 mm on, 20.0 mm in all; a straight 4 mm track is silent.
it("tells of a switch node that is led far round, or over another layer, to what belongs at its pin", () => {
  const parts = [part("U1", "0 0", ["SW", "0 0"]), part("L1", "4 0", ["SW", "0 0"], ["+5V", "4 0"])];
  const boot = part("C3", "0 4", ["SW", "0 0"], ["BOOT", "2 0"]);
  const direct = track("SW", "0 0", "4 0");
  const told = (...items: string[]) => {
    const classes = [row("sw", "switching", ["SW"])];
    const { said } = check("routing", { board: boardOf(...parts, boot, ...items) }, { classes });
    return said(601).filter((text) => text.includes("switch node"));
  };
  const path = (layer: string, ...points: string[]) =>
    points.slice(1).map((to, i) => track("SW", points[i]!, to, { layer }));
  // Only the middle 2 mm run on B.Cu. The vias at x = 1 and x = 3 are added by each caller, and a
  // fill on F.Cu over all the pads makes the change of layer harmless.
  const below = [...path("F.Cu", "0 0", "1 0"), ...path("B.Cu", "1 0", "3 0"), ...path("F.Cu", "3 0", "4 0")];
  expect(told(direct, ...path("F.Cu", "4 0", "4 8", "0 8", "0 4"))).toEqual([
    expect.stringMatching(
      /^warning SW switch node to C3\.1: .* has 20\.0 mm of track from U1\.1 to C3\.1, .* 3\.0 mm apart/,
    ),
  ]);
  expect(told(...below, via("SW", "1 0"), via("SW", "3 0"))).toEqual([
    expect.stringMatching(/^warning SW switch node to L1\.1: .* changes the layer .*, with 2\.0 mm on B\.Cu,/),
  ]);
  expect(told(direct, track("SW", "0 0", "0 4"))).toEqual([]);
  expect(told(...below, via("SW", "1 0"), via("SW", "3 0"), filled("SW", "F.Cu", "", -1, -1, 5, 5))).toEqual([]);
});

it("tells of a chip that hangs on a pull-up's thin track, however cool that keeps", () => {
  const pulled = part("R1", "35 0", ["+3V3", "0 0"], ["EN", "2 0"]).replace('"R1")', '"R1") (property "Value" "10k")');
  const area = [filled("+3V3", "F.Cu", "", -5, -5, 5, 5), chip("U1", "0 0", "+3V3", "power_out")];
  const load = [chip("U2", "35 5", "+3V3"), track("+3V3", "35 0", "35 5", { width: 0.5 })];
  // No filter here: the whole list of 601 texts has to match, so a stray second hit also fails.
  const drop = (width: number, ...more: string[]) =>
    check(
      "routing",
      { board: boardOf(...area, pulled, track("+3V3", "0 0", "35 0", { width }), ...more) },
      { classes: [row("rail", "power", ["+3V3"], { current: 0.6, width: 0.5 })] },
    ).said(601);
  expect(drop(0.2, ...load)).toEqual([
    expect.stringMatching(
      /^warning \+3V3 drop: \+3V3: 35 mm of track from 0, 0 are 0\.2 mm wide .* carry 0\.6 A: up to 0\.05 V of 3\.3 V .* remove_copper \{net: "\+3V3", between: \["U1\.1", "R1\.1"\]\}/,
    ),
  ]);
  expect([drop(0.2), drop(0.5, ...load)]).toEqual([[], []]);
  // Another on the area may take most of it.
  expect(drop(0.2, ...load, chip("U3", "3 3", "+3V3"))).toEqual([]);
  // Nothing is lost on the way from there to a test point.
  const probe = [part("TP1", "99 0", ["+3V3", "0 0"]), track("+3V3", "35 0", "99 0", { width: 0.1 })];
  expect(drop(0.2, ...load, ...probe)).toEqual([expect.stringContaining("35 mm of track from 0, 0 are 0.2 mm wide")]);
});

// The rail is rated 3 A, but the 0.1 mm track has to carry only what its far end can draw. Through
// 470 Ω at 5 V that is at most 11 mA, through 27 Ω at most 0.19 A, and a part that is not fitted
// draws nothing. Where the end sets no such limit, a 0R link or another regulator, the hit is an
// info that calls the share unknown.
it("has a supply's thin tracks carry no more than what hangs on them takes", () => {
  const valued =
    (value: string, more = "") =>
    (text: string) =>
      text.replace('"R1")', `"R1") (property "Value" "${value}") ${more}`);
  // U2 gets its supply over a 2 mm track, so only the 9 mm track of 0.1 mm to whatever stands at
  // 9, 0 is in question.
  const thin = (...ends: string[]) =>
    check(
      "routing",
      {
        board: boardOf(
          ...[chip("U1", "0 0", "+5V", "power_out"), chip("U2", "0 9", "+5V")],
          ...[track("+5V", "0 0", "0 9", { width: 2 }), track("+5V", "0 0", "9 0", { width: 0.1 }), ...ends],
        ),
      },
      { classes: [row("rail", "power", ["+5V"], { current: 3 }), row("core", "power", ["+1V8"], { current: 1 })] },
    ).said(601);
  const led = part("D1", "9 0", ["+5V", "0 0"], ["LIT", "3 0"]).replace("L:P", "L:LED_0603");
  const strap = (value: string, more?: string) =>
    valued(value, more)(part("R1", "9 0", ["+5V", "0 0"], ["OUT", "3 0"]));
  expect(thin(led, valued("470")(part("R1", "15 0", ["LIT", "0 0"], ["GND", "3 0"])))).toEqual([]);
  expect([thin(strap("27R")), thin(strap("0R", "(attr smd dnp)"))]).toEqual([[], []]);
  expect(thin(part("Y1", "9 0", ["+5V", "0 0"], ["GND", "3 0"]))).toEqual([]);
  expect(thin(strap("0R"))).toEqual([
    expect.stringMatching(/^info .* how much of its 3 A R1 takes there is not known; .* Record the current of OUT /),
  ]);
  const core = part("U3", "9 0", ["+5V", "0 0", 1, pin("power_in")], ["+1V8", "3 0", 1, pin("power_out")]);
  expect(thin(core)).toEqual([expect.stringMatching(/^info .* how much of its 3 A /)]);
});
