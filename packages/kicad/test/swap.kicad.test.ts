/*
 * Draws small KiCad schematics with sheet operations, swaps the symbol of one part in them, and
 * checks what happens to wires, labels, power symbols and fields. Most tests take the same path:
 * operations become a sheet on disk, the sheet is read back as a design, and a swap is planned or
 * carried out against a map from pins to nets. The outcome is judged by the sheet's own text and
 * connection points, by the plan's errors and warnings, or by a netlist that KiCad exports
 * afterwards. A swap returns new file texts and has to be written back before a netlist or a
 * following swap can see it. The later tests do the same with KiCad's demo designs and its own
 * symbol libraries.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { textOf } from "@gavrovesk/kicad/cst";
import { EditError } from "@gavrovesk/kicad/errors";
import { format } from "@gavrovesk/kicad/format";
import { newProject } from "@gavrovesk/kicad/newproject";
import { editSheet, type LibrarySymbolText, type SheetOp } from "@gavrovesk/kicad/ops";
import { bodyOf, overlaps } from "@gavrovesk/kicad/ops/clear";
import { type PartPin, symbolForm } from "@gavrovesk/kicad/part";
import { fieldName, properties, SchematicProject, SheetFile } from "@gavrovesk/kicad/schematic";
import { fieldBoxes, shownFields } from "@gavrovesk/kicad/sheettexts";
import { checkCarry, planSwap, type SwapRequest, swapSymbol } from "@gavrovesk/kicad/swap";
import { round4 } from "@gavrovesk/protocol/rounding";
import { describe, expect, test } from "vitest";
import { copyOf, kicadCli, kicadMajor, rounds, scratch } from "../../../testing/kicad.js";
import { type Design, emptySheet, librarySymbols, netlistOf, readDesign, writeSheets } from "./design.js";

/**
 * Read once for the whole run, as it decides the form of the made symbols, the form of the empty
 * sheet, and whether the test of KiCad's own save can run.
 */
const KICAD = kicadMajor();

/** Repeatable uuids; each sorts after the ones before. */
function uuids(block: number) {
  // Both numbers are padded with zeros, so the order of the strings is the order of the numbers.
  // The third id of block 2 is 00000002-0000-4000-8000-000000000003. Callers that write into one
  // sheet need a block each, or their ids would collide.
  let n = 0;
  return () => `${String(block).padStart(8, "0")}-0000-4000-8000-${String(++n).padStart(12, "0")}`;
}

/** A library symbol with these pins: number, name and side. */
function made(name: string, ...pins: (readonly [string, string, PartPin["side"], string?])[]): LibrarySymbolText {
  // A pin without a type becomes passive. The types that matter below are power_in, for supply
  // pins, and no_connect, for pins that are meant to stay open.
  const spec = {
    name,
    reference: "U",
    footprint: "",
    pins: pins.map(([number, pin, side, type = "passive"]) => ({ number, name: pin, side, type })),
  };
  // The text is written in the form of version 9 for KiCad 9 and of version 10 for all others, so
  // the symbol suits the sheet it is placed in.
  return { libId: `Made:${name}`, text: format(symbolForm(spec, "Made", KICAD === 9 ? 9 : 10)) };
}

// Two pins sit 7.62 mm left and right of the middle. Seven more on top push them out to 12.7 mm.
const OLD = made("OLD", ["1", "A", "left"], ["2", "B", "right"]);
/**
 * Same pins on the same spots as OLD under another name, so a swap to it has nothing to reconnect.
 */
const TWIN = made("TWIN", ["1", "A", "left"], ["2", "B", "right"]);
/**
 * OLD with its sides exchanged. For a part at x 101.6, pin 1 goes from 93.98 to 109.22 and pin 2
 * the other way, so each new pin lands on the other's old spot.
 */
const TURNED = made("TURNED", ["2", "B", "left"], ["1", "A", "right"]);
const TOP = ["3", "4", "5", "6", "7", "8", "9"].map((n) => [n, `N${n}`, "top", "no_connect"] as const);
/**
 * With its pins 12.7 mm from the middle, pin 1 of a part at x 101.6 ends at 88.9, which is further
 * out on a wire that used to start at 93.98.
 */
const WIDE = made("WIDE", ["1", "A", "left"], ["2", "B", "right"], ...TOP);
/**
 * Two pins share the left side, 2.54 mm apart. Pin 1 moves up by that much, and the new pin 3
 * takes the spot where pin 1 of OLD was.
 */
const DOUBLE = made("DOUBLE", ["1", "A", "left"], ["2", "B", "right"], ["3", "C", "left"]);
/**
 * Both pins bear the name G. SINGLE has one G and no pin number in common with this symbol, so the
 * name is what ties the two together.
 */
const PAIR = made("PAIR", ["1", "G", "left"], ["2", "G", "right"]);
const SINGLE = made("SINGLE", ["5", "G", "left"], ["6", "NC", "right", "no_connect"]);
const short = made("LONG", ["1", "A", "left"], ["2", "B", "left"]);
/**
 * Pins that ended 7.62 mm left of the middle now end at 10.16 and are 5.08 long. For a part at x
 * 101.6 the drawn pin runs from 91.44 to 96.52 and passes over 93.98, the old pin's end. The
 * captured part keeps each pin's height and angle.
 */
const LONG = {
  ...short,
  text: short.text.replace(/\(at -7\.62 (.*)\)(\s+)\(length .*\)/g, "(at -10.16 $1)$2(length 5.08)"),
};
/**
 * The supply pin is visible here, so it needs a drawn connection, whereas the hidden one of LEGACY
 * joins the net GND by its name.
 */
const SUPPLIED = made("SUPPLIED", ["1", "A", "right"], ["2", "GND", "left", "power_in"]);
const legacy = made("LEGACY", ["1", "A", "left"], ["2", "GND", "right", "power_in"]);
/**
 * Hides the supply pin by adding the flag after its length. The pattern starts at power_in, so the
 * passive pin A stays visible.
 */
const LEGACY = { ...legacy, text: legacy.text.replace(/(power_in line\s+\(at .*\)\s+\(length .*\))/, "$1 (hide yes)") };
const ONE = made("ONE", ["1", "A", "left"]);
const BOTH = made("BOTH", ["1", "A", "left"], ["2", "B", "left"]);
/**
 * Shares no pin number with BOTH, and its one pin is on the other side, so whatever it takes over
 * has to move.
 */
const OTHER = made("OTHER", ["7", "A", "right"]);
const SYMBOLS = [ONE, BOTH, OTHER, SUPPLIED, LEGACY, PAIR, SINGLE, OLD, TWIN, TURNED, LONG, WIDE, DOUBLE];
/**
 * Builds a new map at each call, keyed by library id: the made symbols first, then those taken
 * from KiCad's libraries.
 */
const library = () =>
  new Map([
    ...SYMBOLS.map((symbol) => [symbol.libId, symbol] as const),
    ...librarySymbols("Amplifier_Operational:LM358", "Device:C", "Device:L", "Device:LED", "Device:R", "power:GND"),
  ]);

/** A design of one sheet, drawn by the operations. */
function drawn(ops: SheetOp[]): Design {
  // The sheet has to exist before it can be read as a design, so an empty one is written first.
  // The operations then yield new texts, and the design returned is the one with these written.
  // Ids come from block 1, which leaves the blocks from 2 on to the swaps.
  const file = join(scratch("swap"), "small.kicad_sch");
  writeFileSync(file, emptySheet(KICAD));
  const design = readDesign(file);
  return writeSheets(design, editSheet(design.project, design.root, ops, { library: library(), uuid: uuids(1) }).files);
}

const place = (lib: string, ref: string, x: number, y: number, rotation = 0): SheetOp => ({
  op: "place",
  lib,
  ref,
  at: [x, y],
  rotation,
});

/** What connects in a row of the sheet, without pins that are alone: "x: entries" each. */
function row(design: Design, y: number): string[] {
  // Points are keyed "x,y". Those more than 12.7 mm above or below the row belong to other rows or
  // to nothing, and a point with a single entry connects nothing. The height is added where it
  // differs from the row's: in the row at 152.4, a point at 93.98,149.86 reads "93.98,-2.54: ...",
  // with minus for up. Entries are sorted so that the order in which they were drawn doesn't
  // count.
  return [...design.project.sheet(design.root).connectionPoints()].flatMap(([at, entries]) => {
    const [px, py] = at.split(",").map(Number);
    if (Math.abs(py! - y) > 12.7 || entries.length === 1) return [];
    const up = round4(py! - y);
    return [`${px}${up ? `,${up}` : ""}: ${entries.sort().join(" ")}`];
  });
}

// All rows share one sheet, and the swaps run one after the other while the tests are being
// collected. The tests themselves then read the finished design and the list of swaps, so none of
// them depends on another having run.
describe("a sheet is rewired as a person would", () => {
  /** U at x 101.6, and upright beside it R, whose pin 1 is in U's row. */
  const wired = (u: string, r: string, y: number): SheetOp[] => [
    place("Made:OLD", u, 101.6, y),
    place("Device:R", r, 76.2, y + 3.81),
    {
      op: "wire",
      points: [
        [93.98, y],
        [76.2, y],
      ],
    },
  ];
  // Each case gives the library id to swap to, what to draw around the row's height, and what
  // connects in that row afterwards. The last entry is the list of moved pins as the summary tells
  // it, and is left out where no such line may appear. In the drawings OLD's pins are at 93.98 and
  // 109.22, and pin 1 of the upright resistor is at 76.2.
  const cases: [name: string, lib: string, draw: (y: number) => SheetOp[], expected: string[], moved?: string][] = [
    [
      "new pins on the old spots keep their wires",
      "Made:TWIN",
      (y) => wired("U1", "R1", y),
      ["93.98: pin U1.1 wire", "76.2: pin R1.1 wire"],
    ],
    [
      "a new pin on the old wire cuts it back",
      "Made:WIDE",
      (y) => wired("U2", "R2", y),
      ["88.9: pin U2.1 wire", "76.2: pin R2.1 wire"],
    ],
    [
      "a clear path gets a wire",
      "Made:DOUBLE",
      (y) => wired("U3", "R3", y),
      ["76.2: pin R3.1 wire", "76.2,-2.54: wire wire", "93.98,-2.54: pin U3.1 wire"],
      "U3.1→1 by wire",
    ],
    [
      "an unnamed net gets a name on both sides",
      "Made:TURNED",
      (y) => wired("U4", "R4", y),
      ["109.22: pin U4.1 wire", "111.76: label U4_A wire", "76.2: label U4_A pin R4.1"],
      "U4.1→1 with labels",
    ],
    [
      "a label goes along",
      "Made:TURNED",
      (y) => [
        place("Made:OLD", "U5", 101.6, y),
        {
          op: "wire",
          points: [
            [93.98, y],
            [86.36, y],
          ],
        },
        { op: "label", name: "SDA", at: [88.9, y] },
      ],
      ["109.22: pin U5.1 wire", "111.76: label SDA wire"],
      "U5.1→1 with labels",
    ],
    [
      "a power symbol goes along",
      "Made:TURNED",
      (y) => [place("Made:OLD", "U6", 101.6, y), place("power:GND", "#PWR1", 93.98, y)],
      ["109.22: pin U6.1 wire", "111.76: pin #PWR1.1 wire"],
      "U6.1→1 with labels",
    ],
    [
      "a no-connect flag goes along",
      "Made:TURNED",
      (y) => [place("Made:OLD", "U7", 101.6, y), { op: "no_connect", pin: "U7.1" }],
      ["109.22: no_connect pin U7.1"],
    ],
    [
      "a sheet port joins the nearest pin of its net",
      "Made:SINGLE",
      (y) => [
        ...wired("U8", "R8", y).with(0, place("Made:PAIR", "U8", 101.6, y)),
        { op: "label", name: "LINE", at: [86.36, y] },
        { op: "label", name: "PORT", at: [109.22, y] },
        { op: "label", name: "LINE", at: [109.22, y] },
      ],
      ["93.98: hierarchical_label PORT pin U8.5 wire", "76.2: pin R8.1 wire"],
      "U8.2→5 with labels",
    ],
    [
      "a hidden supply pin joined its net by name",
      "Made:SUPPLIED",
      (y) => [place("Made:LEGACY", "U9", 101.6, y)],
      ["93.98: pin U9.2 wire", "91.44: pin #PWR2.1 wire"],
      "U9.2→2 with labels",
    ],
    [
      "what hung on a pin that is given up goes with it",
      "Made:ONE",
      (y) => [
        ...wired("U10", "R10", y),
        {
          op: "wire",
          points: [
            [109.22, y],
            [114.3, y],
          ],
        },
        place("power:GND", "#PWR3", 114.3, y),
      ],
      ["93.98: pin U10.1 wire", "76.2: pin R10.1 wire"],
    ],
    [
      "a power symbol on a wire gives way to the new pin there",
      "Made:TURNED",
      (y) => [
        place("Made:OLD", "U11", 101.6, y),
        {
          op: "wire",
          points: [
            [93.98, y],
            [91.44, y],
          ],
        },
        place("power:GND", "#PWR4", 91.44, y),
        { op: "label", name: "SCL", at: [109.22, y] },
      ],
      [
        ...["93.98: pin U11.2 wire", "91.44: label SCL wire"],
        ...["109.22: pin U11.1 wire", "111.76: pin #PWR3.1 wire"],
      ],
      "U11.1→1, U11.2→2 with labels",
    ],
    [
      "a label on the wire of a pin that is given up goes with it",
      "Made:ONE",
      (y) => [
        ...wired("U12", "R12", y),
        {
          op: "wire",
          points: [
            [109.22, y],
            [119.38, y],
          ],
        },
        { op: "label", name: "GONE", at: [111.76, y] },
      ],
      ["93.98: pin U12.1 wire", "76.2: pin R12.1 wire"],
    ],
    [
      "a sheet port of two joined pins goes along with the one that is taken over",
      "Made:OTHER",
      (y) => [
        place("Made:BOTH", "U13", 101.6, y),
        {
          op: "wire",
          points: [
            [91.44, y],
            [93.98, y],
            [93.98, round4(y - 2.54)],
          ],
        },
        { op: "junction", at: [93.98, y] },
        { op: "label", name: "PORT2", at: [91.44, y] },
      ],
      ["109.22: pin U13.7 wire", "111.76: hierarchical_label PORT2 wire"],
      "U13.2→7 with labels",
    ],
    [
      "a power symbol leaves the place over which another pin is drawn now",
      "Made:LONG",
      (y) => [
        place("Made:OLD", "U14", 101.6, y),
        {
          op: "wire",
          points: [
            [93.98, y],
            [92.71, y],
          ],
        },
        place("power:GND", "#PWR5", 92.71, y),
      ],
      ["91.44,-2.54: pin U14.1 wire", "88.9,-2.54: pin #PWR4.1 wire"],
      "U14.1→1 with labels",
    ],
  ];
  const rows = cases.map(([name, lib, draw, expected, moved], i) => {
    // Rows are 50.8 mm apart, far more than the 12.7 mm that row() looks up and down, so no case
    // sees its neighbour's connections.
    const y = 50.8 * (i + 1);
    // The reference is derived from the position, while the drawings spell theirs out: the case at
    // index 3 must draw U4. A case added in the middle shifts the ones after it, so their
    // references need changing too.
    return { name, lib, draw: draw(y), expected, moved, y, ref: `U${i + 1}` };
  });

  // One sheet for all, since KiCad's netlist takes its time.
  let design = drawn(rows.flatMap(({ draw }) => draw));
  // Turns the plain labels PORT and PORT2 into sheet ports in the text itself. The shape is added
  // because a hierarchical label carries one. Labels with other names, such as LINE, don't match.
  const port = design.project
    .sheet(design.root)
    .text.replace(/\(label ("PORT\d?")/g, "(hierarchical_label $1\n\t\t(shape input)");
  // The ports have to be on disk before the netlist is exported, or KiCad would still see plain
  // labels.
  design = writeSheets(design, new Map([[design.root, port]]));
  // Taken once, before the first swap. It serves all the swaps and is also the state against which
  // the connections are compared at the end.
  const pinNets = netlistOf(design).pins;
  // Old pin to new pin, where null gives the old pin's connection up. Symbols without an entry
  // here leave the mapping to the swap.
  const given: Record<string, SwapRequest["pins"]> = {
    "Made:ONE": { 2: null },
    "Made:OTHER": { 1: null, 2: "7" },
  };
  // Order counts: each swap starts from the sheet that the one before it left. The expected power
  // references rest on this. The swap of U10 removes #PWR3, and so the power symbol drawn anew for
  // U11 can be #PWR3.
  const swaps = rows.map(({ ref, lib }, i) => {
    const pins = given[lib];
    // The block is the index plus 2, so no id repeats one from the drawing, which used block 1, or
    // from an earlier swap into the same sheet.
    const swap = swapSymbol(
      design.project,
      { ref, lib, ...(pins && { pins }) },
      { library: library(), pinNets, uuid: uuids(i + 2) },
    );
    // Without this the next swap would start from the sheet as it was and its files would undo
    // this one.
    design = writeSheets(design, swap.files);
    return swap;
  });

  test.each(rows)("$name", ({ ref, y, expected, moved }) => {
    // Both sides are sorted, as the order of the points on the sheet means nothing here.
    expect(row(design, y).sort()).toEqual(expected.sort());
    const { summary } = swaps.find(({ plan }) => plan.ref === ref)!;
    // Where a case names no moved pins, both sides are undefined, so the test also fails if a swap
    // claims to have reconnected something that should have stayed in place.
    expect(summary.find((line) => line.startsWith("reconnected"))).toBe(moved && `reconnected moved pins ${moved}`);
  });

  // KiCad 9 can't save a sheet from the command line.
  test.runIf(KICAD >= 10)("and KiCad's next save changes nothing", () => {
    const { text } = design.project.sheet(design.root);
    // The copy keeps the sheet's file name but lies in a folder of its own, so KiCad's rewriting
    // in place doesn't touch the design that the other tests read.
    const copy = join(scratch("saved"), design.root);
    writeFileSync(copy, text);
    // Without a project KiCad forgets its name.
    writeFileSync(copy.replace(/sch$/, "pro"), newProject("small", { uuid: "" }));
    kicadCli("sch", "upgrade", "--force", copy);
    // The empty sheet's own lines are laid out a little differently.
    const plain = (saved: string) =>
      saved
        .replace(/\s+/g, " ")
        .replace(/ ?\)/g, ")")
        .replace(/ \(embedded_fonts no\)\) $/, ") ");
    expect(plain(readFileSync(copy, "utf8"))).toBe(plain(text));
  });

  test("and KiCad finds every connection kept", () => {
    // Each swap tells which connections it expects to survive. They are checked together against
    // one netlist of the final sheet, so a later swap that broke an earlier one's work would show
    // as well.
    const expectations = swaps.flatMap((swap) => swap.expect);
    expect(checkCarry(expectations, pinNets, netlistOf(design).pins)).toEqual([]);
  });
});

// The nets are written by hand in these cases, so no netlist is exported, and a net can be claimed
// for a pin that has nothing drawn on it.
describe("a swap that can't be made safely is refused", () => {
  // Its pin 1 is at (93.98, 101.6) and its pin 2 at (109.22, 101.6). The wires, labels and
  // resistors in the cases are placed by these two points.
  const U1 = place("Made:OLD", "U1", 101.6, 101.6);
  const nets = (byPin: Record<string, string>) => new Map(Object.entries(byPin));
  const wire = (...points: [number, number][]): SheetOp => ({ op: "wire", points });

  // Each case holds the drawing, the request, the net of each connected pin and the full message.
  // In the first, the resistor's centre is 3.81 mm below the row, so its pin 1 touches U1's pin 1
  // without a wire. Where several things are wrong, the message joins them with spaces, so one
  // attempt tells the user all of them.
  test.each<[string, SheetOp[], Partial<SwapRequest> & { lib: string }, Record<string, string>, string]>([
    [
      "a foreign pin on a new pin's spot",
      [U1, place("Device:R", "R1", 93.98, 105.41)],
      { lib: "Made:TURNED" },
      { "U1.1": "Net-(U1-A)", "R1.1": "Net-(U1-A)" },
      "R1.1 touches U1 pin 1 (A) directly, where the new symbol has pin 2. Move R1 or wire it first.",
    ],
    [
      "an open new pin on a wire",
      [U1, wire([93.98, 100.33], [93.98, 104.14])],
      { lib: "Made:DOUBLE" },
      {},
      "New pin 3 (C) of U1 would land on a wire at (93.98, 101.6). Move U1 or the wire first.",
    ],
    [
      "no room for a wire out of a new pin",
      [
        U1,
        wire([93.98, 101.6], [76.2, 101.6]),
        wire([110.49, 76.2], [110.49, 127]),
        { op: "label", name: "X", at: [110.49, 101.6] },
      ],
      { lib: "Made:TURNED" },
      { "U1.1": "/A" },
      "No free spot to connect U1 pin 1 (A) at (109.22, 101.6): label X is in the way at (110.49, 101.6). " +
        "Move U1, or map the pin to another one.",
    ],
    [
      "lost connections, several errors at once",
      [U1],
      { lib: "Made:TURNED", pins: { X: "1", 2: "1" } },
      { "U1.1": "/A", "U1.2": "/B" },
      "The old part has no pin “X”. Pin 1 (A) is on /A; no new pin takes its connection.",
    ],
    [
      "a pin on another's net, while a new pin stays open",
      [U1],
      { lib: "Made:SUPPLIED" },
      { "U1.1": "/A", "U1.2": "/A" },
      "Pin 2 (B) is on /A; no new pin takes its connection.",
    ],
    [
      "a supply pin in a unit of its own",
      [U1],
      { lib: "Amplifier_Operational:LM358", pins: { 1: "1", 2: "8" } },
      { "U1.2": "+12V" },
      "Pin 2 is in unit 1 and pin 8 in unit 3; a connection cannot move between units. " +
        "Pin 2 is on +12V; Amplifier_Operational:LM358 has pin 8 in unit 3, which U1 does not place. " +
        "Keep U1’s symbol and change only its footprint and value, or delete U1 and place the new part with all its units.",
    ],
    ["a part that isn't there", [U1], { lib: "Made:TWIN", ref: "U9" }, {}, "No part U9 in this schematic."],
    [
      "an unknown symbol",
      [U1],
      { lib: "Made:NONE" },
      {},
      "The symbol Made:NONE was not found in the installed libraries.",
    ],
    [
      "a standard field removed",
      [U1],
      { lib: "Made:OLD", fields: { Value: null } },
      {},
      'Value cannot be removed; set it to "" instead.',
    ],
  ])("%s", (_, ops, request, byPin, message) => {
    const { project } = drawn(ops);
    // U1 is the default reference; a case that brings its own, such as U9, overrides it because
    // the request is spread after it.
    const swap = () => swapSymbol(project, { ref: "U1", ...request }, { library: library(), pinNets: nets(byPin) });
    // An error object makes the whole message count. A plain string would pass if it were merely
    // contained in the message.
    expect(swap).toThrow(new EditError(message));
  });
});

test("a wire's end under a new pin is told, but not a wire that crosses it or is under the old one", () => {
  // Both wires end at height 101.6, where LONG has its pin 2, and cross the height of pin 1 at
  // 99.06 on their way up. The end at 92.71 lies under the new pin alone, which reaches out to
  // 91.44. The end at 95.25 was already under the old pin, which ran from 93.98 inwards, and so
  // isn't told.
  const across: SheetOp[] = [92.71, 95.25].map((x) => ({
    op: "wire",
    points: [
      [x, 101.6],
      [x, 96.52],
    ],
  }));
  const { project } = drawn([place("Made:OLD", "U1", 101.6, 101.6), ...across]);
  const { covered } = swapSymbol(project, { ref: "U1", lib: "Made:LONG" }, { library: library(), pinNets: new Map() });
  expect(covered).toEqual([
    "Pin 2 (B) of U1 is drawn over a wire’s end at (92.71, 101.6), and seems to be joined to it: move one of them.",
  ]);
});

test("a wire that leads off at the old pin is led on to a pin that the new symbol draws past", () => {
  // Starts at pin 1 of the old symbol and runs straight down, so it doesn't lead towards the spot
  // where the new pin ends.
  const wire: SheetOp = {
    op: "wire",
    points: [
      [93.98, 101.6],
      [93.98, 114.3],
    ],
  };
  const { project } = drawn([place("Made:OLD", "D1", 101.6, 101.6), wire]);
  const pinNets = new Map([["D1.1", "Net-(D1-A)"]]);
  // The pins are mapped by number on purpose: OLD calls its pin 1 A, while the LED's A is pin 2,
  // so going by names would turn the diode round.
  const request = { ref: "D1", lib: "Device:LED", pins: { 1: "1", 2: "2" } };
  const { summary } = swapSymbol(project, request, { library: library(), pinNets });
  expect(summary).toContain("reconnected moved pins D1.1→1 by wire");
});

test("two old pins on one net may go to one new pin while another stays open", () => {
  const { project } = drawn([place("Made:OLD", "U1", 101.6, 101.6)]);
  const pinNets = new Map(["U1.1", "U1.2"].map((pin) => [pin, "/A"]));
  // The supply pin 2 of the new symbol gets nothing. Without a map the same nets are refused, as
  // the case of a pin on another's net shows; with one, the user has said where both connections
  // go, and they are on the same net anyway.
  const request = { ref: "U1", lib: "Made:SUPPLIED", pins: { 1: "1", 2: "1" } };
  expect(planSwap(project, request, { library: library(), pinNets }).errors).toEqual([]);
});

test("errors of the pin map are told from those that no other map mends", () => {
  const { project } = drawn([place("Made:OLD", "U1", 101.6, 101.6), place("Made:SUPPLIED", "U2", 101.6, 127)]);
  // A symbol without a single pin, so there is nothing to which a connection could be mapped.
  const bare = { libId: "Made:BARE", text: '(symbol "BARE")' };
  const context = (pinNets: Record<string, string>) => ({
    library: new Map([...library(), [bare.libId, bare]]),
    pinNets: new Map(Object.entries(pinNets)),
  });
  const plan = (lib: string, pins: SwapRequest["pins"], nets: Record<string, string>, ref = "U1") => {
    const { errors, pinErrors, impossible } = planSwap(project, { ref, lib, pins }, context(nets));
    // Holds for each plan made here: errors are either all of the kind that another pin map could
    // mend, or the swap is impossible and none is offered as a pin error.
    expect(pinErrors).toEqual(impossible ? [] : errors);
    return { errors, impossible };
  };
  // Pin 1 has no net in this call, so the unknown pin 9 is the one thing wrong.
  expect(plan("Made:TURNED", { 1: "9" }, { "U1.2": "/B" })).toEqual({
    errors: ["The new part has no pin “9”."],
    impossible: false,
  });
  // Nobody should map pins for nothing.
  expect(plan("Made:BARE", { 1: "9" }, { "U1.2": "/B" })).toEqual({
    errors: [expect.stringMatching(/^Made:BARE has no pins/)],
    impossible: true,
  });
  // U2's second pin is a connected supply pin. The amplifier has its supply pins in unit 3, which
  // U2 doesn't place, so with no map the plan is impossible. Giving pin 2 up with null, as the
  // last call does, clears the error.
  const supplied = { "U2.1": "/A", "U2.2": "GND" };
  expect(plan("Amplifier_Operational:LM358", {}, supplied, "U2")).toEqual({
    errors: [
      "Amplifier_Operational:LM358 has pins 4 (V-), 8 (V+) in unit 3, which U2 does not place.",
      expect.stringMatching(/^Keep U2’s symbol .* or delete U2 /),
    ],
    impossible: true,
  });
  // It may be left open on purpose.
  expect(plan("Amplifier_Operational:LM358", { 1: "3", 2: null }, supplied, "U2").errors).toEqual([]);
});

test("a symbol of the same shape changes nothing around it", () => {
  // The resistor's pin 1 sits right on U1's pin 1, and U1's other pin has a no-connect flag. Both
  // would have to change if the swap treated the pins as moved.
  const { project, root } = drawn([
    place("Made:OLD", "U1", 101.6, 101.6),
    place("Device:R", "R1", 93.98, 105.41),
    { op: "no_connect", pin: "U1.2" },
  ]);
  const pinNets = new Map([
    ["U1.1", "Net-(U1-A)"],
    ["R1.1", "Net-(U1-A)"],
  ]);
  const { files } = swapSymbol(project, { ref: "U1", lib: "Made:TWIN" }, { library: library(), pinNets });
  // Collects the raw text of the sheet's top-level items. The embedded library is left out because
  // it has to change with the symbol, and so is whatever mentions U1. The rest is compared as
  // text, so even a new id or a different layout would show.
  const around = (text: string) => {
    const sheet = new SheetFile(root, text);
    const items = sheet.root.items.filter((item) => item.kind === "list" && item.name !== "lib_symbols");
    return items.map((item) => textOf(text, item)).filter((item) => !item.includes('"U1"'));
  };
  expect(around(files.get(root)!)).toEqual(around(project.sheet(root).text));
});

test("texts leave the new symbol's plates that stood beside the old one's coil", () => {
  const { project, root } = drawn([place("Device:L", "L1", 101.6, 101.6)]);
  const { files } = swapSymbol(project, { ref: "L1", lib: "Device:C" }, { library: library(), pinNets: new Map() });
  const sheet = new SheetFile(root, files.get(root)!);
  const [part] = sheet.symbols();
  // The body is taken from the library symbol embedded in the swapped sheet, so the fields are
  // measured against the new drawing and not the old one.
  expect(overlaps(fieldBoxes(part!), bodyOf(part!, sheet.placedLib(part!)))).toBe(0);
});

test("an empty field that is set to be shown does not print what is written into it", () => {
  const design = drawn([place("Device:R", "R1", 101.6, 50.8)]);
  const { text } = design.project.sheet(design.root);
  // The library copy at the top of the sheet has a Datasheet property too. Searching from the
  // first lib_id on skips it and finds the one of the placed resistor.
  const at = text.indexOf('(property "Datasheet"', text.indexOf("(lib_id"));
  // There is no global flag, so just the first hide entry after that point goes, which is the
  // datasheet's own. The other hidden fields stay hidden.
  const shown = text.slice(0, at) + text.slice(at).replace(/\s*\(hide yes\)/, "");
  const project = new SchematicProject("small", design.root, new Map([[design.root, shown]]));
  const shownIn = (files: ReadonlyMap<string, string>) =>
    shownFields(new SheetFile(design.root, files.get(design.root)!).symbols()[0]!).map(({ field }) => fieldName(field));
  const fields = { Datasheet: "https://r.example/r1.pdf", Value: "10k" };
  const request = { ref: "R1", lib: "Device:R", fields };
  // The datasheet is filled in but must not be among the visible fields, though nothing in the
  // sheet hid it before.
  expect(shownIn(swapSymbol(project, request, { library: library(), pinNets: new Map() }).files)).toEqual([
    "Reference",
    "Value",
  ]);
  // Setting fields without a swap has to keep to the same rule, so the same values go through the
  // sheet operation as well.
  const ops: SheetOp[] = [{ op: "set_fields", target: "R1", fields }];
  expect(shownIn(editSheet(project, design.root, ops, { library: library() }).files)).toEqual(["Reference", "Value"]);
});

test("keeping the symbol changes fields alone", () => {
  const { project, root } = drawn([place("Made:OLD", "U1", 101.6, 101.6)]);
  // Replaces the first match, which is in the embedded library symbol and not in the placed part.
  // $& puts the matched text back after the empty extra field.
  const spare = project.sheet(root).text.replace('(property "Datasheet"', '(property "Field42" "" (at 0 0 0)) $&');
  const fielded = new SchematicProject("small", root, new Map([[root, spare]]));
  // The library is empty in this call. A part that keeps its symbol needs none, as the sheet
  // already holds a copy.
  const planned = planSwap(fielded, { ref: "U1", lib: "Made:OLD" }, { library: new Map(), pinNets: new Map() });
  expect(planned.fields, "an empty one of the library's says nothing").toEqual([]);
  const request = { ref: "U1", lib: "Made:OLD", value: "X1", fields: { MPN: "X1-T" } };
  const { files, summary } = swapSymbol(project, request, { library: new Map(), pinNets: new Map() });
  // The dash stands for a field that the part didn't have before.
  expect(summary).toEqual(["kept Made:OLD for U1", "Value: OLD → X1", "MPN: — → X1-T"]);
  const before = project.sheet(root).text;
  const [symbol] = new SheetFile(root, files.get(root)!).symbols();
  expect(properties(symbol!).get("MPN")).toBe("X1-T");
  // Takes the two edits back in the text. What is left must equal the sheet before the swap to the
  // character, which proves that nothing else was rewritten.
  const restored = files
    .get(root)!
    .replace('"Value" "X1"', '"Value" "OLD"')
    .replace(/\n\t\t\(property "MPN"[\s\S]*?\n\t\t\)/, "");
  expect(restored).toBe(before);

  // The number RES-2K2 contains the part's value, the LCSC field is present but empty, and the
  // part has no footprint. The calls below rely on all three.
  const sourced = drawn([
    {
      ...place("Device:R", "R1", 101.6, 101.6),
      value: "2K2",
      fields: { MPN: "RES-2K2", LCSC: "", Datasheet: "a.pdf" },
    } as SheetOp,
  ]);
  const warned = (request: object) =>
    planSwap(sourced.project, { ref: "R1", lib: "Device:R", ...request }, { library: new Map(), pinNets: new Map() })
      .warnings;
  // One warning, for the number that still names the old value. The empty LCSC field has nothing
  // that could be out of date.
  expect(warned({ value: "10K" })).toEqual([expect.stringMatching(/^MPN kept as RES-2K2, the number of the 2K2 part/)]);
  // Neither request may warn: the first sets a footprint where there was none, and the second
  // replaces the number along with the value. RES-10K is the old RES-2K2 with the new value in it.
  expect([{ footprint: "New:R" }, { value: "10K", fields: { MPN: "RES-10K" } }].flatMap(warned)).toEqual([]);
  // Here the new number has nothing in common with the old one, and the datasheet that was kept is
  // told.
  expect(warned({ value: "PTC", fields: { MPN: "PTC" } })).toEqual([expect.stringMatching(/^Datasheet kept as a.pdf/)]);

  const substitute = "Murata GRM21BR61A106KE19L";
  // Each field tests a way of naming the value. The description says 10UF outright. The substitute
  // holds 106, the capacitor code for 10 and six zeros in picofarads, which is 10 uF. The note
  // names no value, and the batch is a bare 106 that must not be taken for one.
  const told10u = { Description: "CAP CER 10UF", Substitution: substitute, Note: "any equivalent", Batch: "106" };
  const described = drawn([
    { ...place("Device:R", "R1", 101.6, 101.6), value: "10uF", fields: { MPN: "CL21A106KO", ...told10u } } as SheetOp,
  ]);
  // Reduces each warning to the name of the field it is about, which is the text before " kept as
  // ".
  const keptBy = (request: object) =>
    planSwap(
      described.project,
      { ref: "R1", lib: "Device:R", ...request },
      { library: new Map(), pinNets: new Map() },
    ).warnings.map((line) => line.split(" kept as ")[0]);
  expect(keptBy({ value: "22uF" })).toEqual(["MPN", "Description", "Substitution"]);
  // A number given with the request is up to date, so it drops out of the list while the other two
  // stay.
  expect(keptBy({ value: "22uF", fields: { MPN: "GRM21BR61A226" } })).toEqual(["Description", "Substitution"]);
  // 10u and 10uF are the same value written differently, so nothing is out of date.
  expect(keptBy({ value: "10u" })).toEqual([]);

  const small = drawn([
    {
      ...place("Device:R", "R1", 101.6, 101.6),
      footprint: "R:R_0603_1608Metric",
      fields: { MPN: "RC0603", JLC: "C1" },
    } as SheetOp,
  ]);
  // The first footprint is another size, so the numbers kept belong to a different part. The
  // second is the same 0603 with longer pads for soldering by hand, and the part bought for it
  // still fits.
  const told = ["R:R_0805_2012Metric", "R:R_0603_1608Metric_Pad0.98x0.95mm_HandSolder"].map((footprint) => {
    const request = { ref: "R1", lib: "Device:R", footprint };
    return planSwap(small.project, request, { library: new Map(), pinNets: new Map() }).warnings;
  });
  const kept = ["MPN kept as RC0603", "JLC kept as C1"].map((start) =>
    expect.stringMatching(`^${start}, the number of the part in R_0603_1608Metric`),
  );
  expect(told).toEqual([kept, []]);

  // Three numbers name the same part. Two of them are replaced below, and the third must then be
  // told as left behind, although value and footprint stay the same.
  const bought = drawn([
    { ...place("Device:R", "R1", 101.6, 101.6), fields: { MPN: "A", LCSC: "C1", Mouser: "1" } } as SheetOp,
  ]);
  const other = { ref: "R1", lib: "Device:R", fields: { MPN: "B", Mouser: "2" } };
  const { warnings } = planSwap(bought.project, other, { library: new Map(), pinNets: new Map() });
  expect(warnings).toEqual([expect.stringMatching(/^LCSC kept as C1/)]);

  // The page's name contains the LCSC number. Once that number changes, the page is about another
  // part, so it is told even though the value doesn't change.
  const page = "https://shop/5K1_C105872.html";
  const paged = drawn([
    { ...place("Device:R", "R1", 101.6, 101.6), fields: { LCSC: "C105872", Datasheet: page } } as SheetOp,
  ]);
  const renumbered = { ref: "R1", lib: "Device:R", fields: { LCSC: "C23186" } };
  expect(planSwap(paged.project, renumbered, { library: new Map(), pinNets: new Map() }).warnings).toEqual([
    `Datasheet kept as ${page}; update it for the new part.`,
  ]);
});

test("the fields that repeat a value follow it on the parts that have them", () => {
  // The value has a prefix that the comment lacks, RES_10K against 10k, so the comment repeats the
  // value without being equal to it.
  const resistor = (ref: string, x: number, fields: Record<string, string>) =>
    ({ ...place("Device:R", ref, x, 101.6), value: "RES_10K", fields }) as SheetOp;
  const { project, root } = drawn([resistor("R1", 101.6, { Comment: "10k" }), resistor("R2", 127, {})]);
  // R1 is named as alike and takes the new value together with R2, the part that the request is
  // about.
  const swapped = (value: string) =>
    swapSymbol(
      project,
      { ref: "R2", lib: "Device:R", value, alike: ["R1"] },
      { library: new Map(), pinNets: new Map() },
    );
  const { plan, files } = swapped("22k");
  // The change lists R1 alone, since R2 has no comment and mustn't be given one.
  expect(plan.fields).toContainEqual({ name: "Comment", from: "10k", to: "22k", refs: ["R1"] });
  const symbols = new SheetFile(root, files.get(root)!).symbols();
  // Sorting puts undefined last whatever the order of the symbols, so the check doesn't depend on
  // which part comes first in the sheet.
  expect(symbols.map((symbol) => properties(symbol).get("Comment")).sort()).toEqual(["22k", undefined]);
});

// The last entry of each row lists the fields that take the new value. They follow from one part
// name to another, but not when the value becomes DNP, when a connector's description gives way to
// another, or when both names are bare numbers.
test.each([
  ["IC1", "TL072CD", "NE5532D", ["Description", "Comment"]],
  ["IC1", "TL072CD", "DNP", []],
  ["J1", "Conn_01x04", "Sensor_5V", []],
  ["IC1", "4017", "4511", []],
])("what repeats the name of %s unseen follows it from %s to %s: %j", (ref, was, value, follow) => {
  // The library reference and the simulation name hold the old value too, but they point to things
  // outside the part, and no row expects them to follow. The note doesn't repeat the value at all.
  const fields = { Comment: was, "Library Ref": was, "Sim.Name": was, Note: "kept" };
  const part = { ...place("Device:R", ref, 101.6, 101.6), value: was, fields } as SheetOp;
  // The description is set in a second step, after the part has been placed with its other fields.
  const { project } = drawn([part, { op: "set_fields", target: ref, fields: { Description: was } }]);
  const plan = planSwap(project, { ref, lib: "Device:R", value }, { library: new Map(), pinNets: new Map() });
  expect(plan.fields.filter(({ name }) => name !== "Value").map(({ name, to }) => [name, to])).toEqual(
    follow.map((name) => [name, value]),
  );
});

// The columns are the old value, the new symbol's datasheet, the value typed by the user and the
// value expected. A symbol with a datasheet of its own gives the part its name, unless a value was
// typed or the old one is a quantity such as 4.7k. With "~", KiCad's mark for no datasheet, the
// old name stays.
test.each([
  ["1N4004", "https://maker/1N4007.pdf", undefined, "1N4007"],
  ["1N4004", "https://maker/1N4007.pdf", "1N4007-T", "1N4007-T"],
  ["1N4004", "~", undefined, "1N4004"],
  ["4.7k", "https://maker/1N4007.pdf", undefined, "4.7k"],
  ["4004", "https://maker/1N4007.pdf", undefined, "1N4007"],
  ["1N4007", "~", undefined, "1N4007"],
])("a part of value %s gets a symbol with the datasheet “%s”, typed value %s: %s", (was, datasheet, value, now) => {
  const { project } = drawn([{ ...place("Device:R", "D1", 101.6, 101.6), value: was } as SheetOp]);
  const text = `(symbol "1N4007" (property "Value" "1N4007") (property "Datasheet" "${datasheet}"))`;
  const context = { library: new Map([["Diode:1N4007", { libId: "Diode:1N4007", text }]]), pinNets: new Map() };
  const { fields, warnings } = planSwap(project, { ref: "D1", lib: "Diode:1N4007", value }, context);
  // A plan lists changes alone, so a missing Value entry means that the old value stays.
  expect(fields.find(({ name }) => name === "Value")?.to ?? was).toBe(now);
  // True for the third row alone, where one part's name stays on a symbol named after another. In
  // the fourth row 4.7k stays as well, but without a warning.
  expect(warnings.some((text) => text.startsWith("Value kept"))).toBe(now === "1N4004");
});

// The new symbol brings a footprint and a filter for those that fit. The first part's footprint
// doesn't match and is replaced, with or without a filter. The one for hand soldering matches
// SPDT*G5Q* and is kept, and undefined stands for no change.
test.each([
  ["Relay_THT:DPDT_G6K", "SPDT*G5Q*", "Relay_THT:SPDT_G5Q-1"],
  ["Relay_THT:DPDT_G6K", "", "Relay_THT:SPDT_G5Q-1"],
  ["Relay_THT:SPDT_G5Q-1_HandSolder", "SPDT*G5Q*", undefined],
  ["Relay_THT:SPDT_G5Q-1", "", undefined],
])("a part on %s gets a symbol for “%s” with a footprint of its own: %s", (footprint, filters, now) => {
  const { project } = drawn([{ ...place("Device:R", "K1", 101.6, 101.6), footprint } as SheetOp]);
  const own = `(property "Footprint" "Relay_THT:SPDT_G5Q-1") (property "ki_fp_filters" "${filters}")`;
  const context = {
    library: new Map([["Relay:G5Q-1", { libId: "Relay:G5Q-1", text: `(symbol "G5Q-1" ${own})` }]]),
    pinNets: new Map(),
  };
  const { fields, warnings } = planSwap(project, { ref: "K1", lib: "Relay:G5Q-1" }, context);
  expect(fields.find(({ name }) => name === "Footprint")?.to).toBe(now);
  // A kept footprint is told where it differs from the symbol's own. In the last row the two are
  // equal, so there is nothing to tell.
  expect(warnings.some((text) => text.startsWith("Footprint kept"))).toBe(footprint.endsWith("HandSolder"));
});

const OLD_PART = {
  ...{ Datasheet: "https://maker/7805.pdf", MPN: "L7805CV", "Mouser Part Number": "511-L7805CV" },
  MPN_ALT: "MC7805CT",
};
/**
 * A simulation model is spread over several fields that make sense together, so they are dropped
 * or kept as a group.
 */
const OLD_MODEL = { "Sim.Library": "st.lib", "Sim.Name": "L7805", "Sim.Pins": "1=in 2=gnd 3=out" };
/**
 * Null means that the field is removed from the part.
 */
const GONE = { "Sim.Library": null, "Sim.Name": null, "Sim.Pins": null };

// Each row gives the properties that the library symbol offers, the field changes expected apart
// from the value, and the fields named in warnings, in their order. In the first row the symbol's
// own Sim.Pins is written after the removals and so wins over the null. In the third, the old
// number L7805CV contains the new value L7805C, so it isn't told as out of date.
test.each<[string, Record<string, string>, Record<string, string | null>, string[]]>([
  [
    "one part's own symbol brings its own",
    {
      Value: "LM1117",
      Datasheet: "https://maker/LM1117.pdf",
      Description: "3.3 V",
      MPN: "LM1117T",
      "Sim.Pins": "1=gnd",
    },
    { ...GONE, Datasheet: "https://maker/LM1117.pdf", Description: "3.3 V", MPN: "LM1117T", "Sim.Pins": "1=gnd" },
    ["Mouser Part Number", "MPN_ALT"],
  ],
  [
    "a general symbol has none, and what is kept is told",
    { Value: "REG", Datasheet: "~", Description: "Regulator", "Sim.Device": "SUBCKT" },
    {},
    ["Datasheet", "Description", "MPN", "Mouser Part Number", "MPN_ALT", "Simulation model", "Value"],
  ],
  [
    "a number that names the new one is its own, as where a part gets its earlier symbol back",
    { Value: "L7805C", Datasheet: "https://maker/l78.pdf", Description: "5 V, 1.5 A" },
    { ...GONE, Datasheet: "https://maker/l78.pdf", Description: "5 V, 1.5 A" },
    [],
  ],
])("what is true of the old part alone does not pass for the new one's: %s", (_, offered, changed, kept) => {
  const fields = { ...OLD_PART, ...OLD_MODEL, Description: "5 V" };
  const { project } = drawn([{ ...place("Device:R", "U1", 101.6, 101.6), value: "7805", fields } as SheetOp]);
  // The symbol is nothing but properties, with no pins or drawing. That is enough here because no
  // pin has a net.
  const properties = Object.entries(offered).map(([name, value]) => `(property "${name}" "${value}")`);
  const context = {
    library: new Map([["New:ONE", { libId: "New:ONE", text: `(symbol "ONE" ${properties.join(" ")})` }]]),
    pinNets: new Map(),
  };
  const plan = planSwap(project, { ref: "U1", lib: "New:ONE" }, context);
  const others = plan.fields.filter(({ name }) => name !== "Value");
  expect(Object.fromEntries(others.map(({ name, to }) => [name, to]))).toEqual(changed);
  // Takes the field's name from a warning, whether it goes on with "kept as" or "kept (". Other
  // warnings don't match and fall out through the empty list.
  expect(plan.warnings.flatMap((text) => /^(.+) kept (?:as|\()/.exec(text)?.[1] ?? [])).toEqual(kept);
});

// The columns say what footprint the old symbol and the next one bring, and which fields are
// removed. Where either of them has one, the fields that came with the old symbol go. Where
// neither does, nothing is removed.
test.each([
  ["one part's", "SOD323", "", ["MP", "DESCRIPTION"]],
  ["a general", "", "SOD123", ["MP", "DESCRIPTION"]],
  ["a general", "", "", []],
])(
  "what came with %s symbol (“%s”) goes with it, where the next has “%s”, and the person's own stays",
  (_, was, now, gone) => {
    // MP and DESCRIPTION have the values of the old symbol, the latter under a name in other
    // letter case. Height differs from the symbol's 0.8 mm and Check isn't in the symbol, so both
    // count as the person's own.
    const fields = { MP: "BAS16J", DESCRIPTION: "Switching diode", Height: "0.9 mm", Check: "yes" };
    const design = drawn([{ ...place("Device:R", "D1", 101.6, 101.6), fields } as SheetOp]);
    const own = `(property "MP" "BAS16J") (property "Height" "0.8 mm") (property "Description" "Switching diode")`;
    // Rewrites the properties of the library symbol embedded in the sheet, up to its first drawn
    // part. The lookahead leaves that part where it is, so the symbol keeps its body and pins.
    const text = design.project
      .sheet(design.root)
      .text.replace(
        /\(symbol "Device:R"[\s\S]*?(?=\(symbol "R_0_1")/,
        `(symbol "Device:R" (property "Footprint" "${was}") ${own} `,
      );
    const { project } = writeSheets(design, new Map([[design.root, text]]));
    const next = { libId: "New:D", text: `(symbol "D" (property "Footprint" "${now}"))` };
    const plan = planSwap(
      project,
      { ref: "D1", lib: "New:D" },
      { library: new Map([["New:D", next]]), pinNets: new Map() },
    );
    // A change to null is a removal. Changes that write a new text are of no interest here.
    expect(plan.fields.filter(({ to }) => to === null).map(({ name }) => name)).toEqual(gone);
  },
);

test("a simulation model that is kept goes by the new symbol's pin numbers", () => {
  const fields = { "Sim.Library": "bat46.lib", "Sim.Name": "BAT46", "Sim.Pins": "1=A 2=K" };
  const { project } = drawn([{ ...place("Made:OLD", "D1", 101.6, 101.6), fields } as SheetOp]);
  // The names are exchanged between the pins. The model's node A belonged to pin 1, named A, and
  // that name is now on pin 2, so "1=A 2=K" has to become "2=A 1=K". Keeping the old text would
  // turn the diode round in the simulation.
  const crossed = made("CROSSED", ["1", "B", "left"], ["2", "A", "right"]);
  const context = { library: new Map([[crossed.libId, crossed]]), pinNets: new Map() };
  const plan = planSwap(project, { ref: "D1", lib: crossed.libId }, context);
  const models = plan.fields.filter(({ name }) => name.startsWith("Sim."));
  expect(models).toEqual([{ name: "Sim.Pins", from: "1=A 2=K", to: "2=A 1=K" }]);
});

/** KiCad's electrical errors, by kind. */
function electricalErrors({ dir, root }: Design): Map<string, number> {
  // The report is read as JSON and its violations are counted by type over all sheets, so two runs
  // can be compared without regard to where on a sheet an error is.
  const report = join(scratch("erc"), "erc.json");
  kicadCli("sch", "erc", "--format", "json", "--severity-error", "-o", report, join(dir, root));
  const { sheets } = JSON.parse(readFileSync(report, "utf8")) as { sheets: { violations: { type: string }[] }[] };
  const counts = new Map<string, number>();
  for (const { type } of sheets.flatMap((sheet) => sheet.violations)) {
    // Says only that this machine's library table lacks the symbol's library.
    if (type !== "lib_symbol_issues") counts.set(type, (counts.get(type) ?? 0) + 1);
  }
  return counts;
}

/** Parts of KiCad's demos, and symbols from its libraries that have the same pins, mostly elsewhere. */
const SWAPS: Record<string, Record<string, string>> = {
  "interf_u/interf_u": {
    U1: "74xx_IEEE:74LS622",
    U2: "74xx:74LS688",
    U8: "CPLD_Altera:EP600",
    JP1: "Connector:Conn_01x16_Pin",
    C3: "Device:C_Variable",
    R4: "Device:R_Photo",
  },
  "pic_programmer/pic_programmer": {
    U1: "Memory_EEPROM:24LC16",
    J1: "Connector:Screw_Terminal_01x09",
    D3: "Diode:MMSD4148",
    D9: "Diode:STTH212S",
    C1: "Device:C_Variable",
    R13: "Device:R_Variable_US",
    R19: "Device:R_Small_US",
  },
  "complex_hierarchy/complex_hierarchy": {
    Q301: "Transistor_BJT:2N3905",
    Q303: "Transistor_FET:IRF6795M",
    D203: "Diode:SMAJ26A",
    C101: "Device:C_Small_US",
    C203: "Device:C_Polarized_Small_US",
    R201: "Device:R_US",
    R208: "Device:R_Trim",
    R309: "Device:R_Small",
  },
  "kit-dev-coldfire-xilinx_5213/kit-dev-coldfire-xilinx_5213": {
    U102: "MCU_NXP_ColdFire:MCF5213-LQFP100",
    D201: "Diode:MRA4004T3G",
    C207: "Device:C_Small",
    C302: "Device:C_Polarized_Small_US",
    R111: "Device:R_Small_US",
    R116: "Device:R_Trim",
  },
  "tiny_tapeout/tinytapeout-demo": {
    U4: "74xx:74CBTLV3257",
    J9: "Connector:Conn_01x24_Pin",
    D3: "Diode:BZV55C39",
    C14: "Device:C",
    R6: "Device:R_US",
    R30: "Device:R_Photo",
    R47: "Device:R_Small_US",
  },
  "video/video": {
    L5: "Device:L_Trim",
    C18: "Device:C_Trim_Small",
    C66: "Device:C_Polarized",
    R12: "Device:R_Small_US",
    R41: "Device:R_Variable",
  },
  "simulation/power_supplies/hv_converter/hv_converter": {
    D1: "Diode:PMEG4002EJ",
    D8: "Diode:C3D03060E",
    C6: "Device:C",
    C10: "Device:C_Polarized",
    RESR1: "Device:R_Variable_US",
  },
  "stickhub/StickHub": {
    J3: "Connector_Generic_MountingPin:Conn_02x02_Odd_Even_MountingPin",
    J5: "Connector_Generic_MountingPin:Conn_01x04_MountingPin",
    D3: "Diode:1.5SMCxxCA",
    D7: "Diode:BYV79-150",
    C3: "Device:C_US",
    R13: "Device:R_45deg",
  },
};

// How many designs are tried depends on rounds, and they are taken from the front, so the order of
// the entries decides which come first.
test.each(Object.entries(SWAPS).slice(0, rounds(1)))("parts of %s keep their connections", (demo, parts) => {
  let design = readDesign(join(copyOf(dirname(demo)), `${basename(demo)}.kicad_sch`));
  // The nets and the error counts have to be taken before the first swap, since both are what the
  // finished design is compared with.
  const pinNets = netlistOf(design).pins;
  const errors = electricalErrors(design);
  // The parts are swapped in turn, each from the sheets that the one before it wrote. The nets
  // stay those of the untouched design, and the expectations of all swaps are gathered for one
  // check at the end.
  const expectations = Object.entries(parts).flatMap(([ref, lib]) => {
    const swap = swapSymbol(
      design.project,
      { ref, lib, pins: samePins(pinNets, ref) },
      { library: librarySymbols(lib), pinNets },
    );
    design = writeSheets(design, swap.files);
    return swap.expect;
  });
  expect(checkCarry(expectations, pinNets, netlistOf(design).pins)).toEqual([]);
  // A demo may have errors of its own, so a kind counts against the swap when there are more of it
  // than before. Three before and three after pass, four after fail, and a kind that wasn't there
  // before starts from zero.
  const more = [...electricalErrors(design)].filter(([type, count]) => count > (errors.get(type) ?? 0));
  expect(more).toEqual([]);
});

/** Every pin to the one of its number: the symbols name their pins differently. */
function samePins(pinNets: ReadonlyMap<string, string>, ref: string): Record<string, string> {
  // The dot belongs to the prefix, so U1 doesn't pick up the pins of U10. From "U1.12" the slice
  // leaves "12".
  const pins = [...pinNets.keys()].filter((pin) => pin.startsWith(`${ref}.`)).map((pin) => pin.slice(ref.length + 1));
  return Object.fromEntries(pins.map((pin) => [pin, pin]));
}

test("a swap touches only its own design of a folder", () => {
  // Two designs in one folder, each with a U1.
  const folder = copyOf("ecc83");
  const [one, two] = ["ecc83-pp.kicad_sch", "ecc83-pp_v2.kicad_sch"].map((root) => readDesign(join(folder, root)));
  // Puts the sheets of both designs into one project, as if the whole folder had been read, while
  // the root below is the first design's. A swap that searched all sheets for U1 would find two of
  // them.
  const texts = new Map([...one!.project.sheets, ...two!.project.sheets].map(([file, { text }]) => [file, text]));
  const project = new SchematicProject("ecc83-pp", one!.root, texts);
  const pinNets = netlistOf(one!).pins;
  const {
    files,
    plan,
    expect: expected,
  } = swapSymbol(project, { ref: "U1", lib: "Valve:ECC81" }, { library: librarySymbols("Valve:ECC81"), pinNets });
  // Both the plan and the files written must name the first design's sheet and nothing else.
  expect([plan.sheets, [...files.keys()]]).toEqual([[one!.root], [one!.root]]);
  expect(checkCarry(expected, pinNets, netlistOf(writeSheets(one!, files)).pins)).toEqual([]);
});

test("a part on a sheet used twice changes under both references", () => {
  const design = readDesign(join(copyOf("complex_hierarchy"), "complex_hierarchy.kicad_sch"));
  const pinNets = netlistOf(design).pins;
  const lib = "Transistor_BJT:BC109";
  const {
    plan,
    expect: expected,
    files,
  } = swapSymbol(design.project, { ref: "Q304", lib }, { library: librarySymbols(lib), pinNets });
  // The request names Q304 alone. The plan must add Q204, which is the same drawn symbol seen
  // through the sheet's other use, and must say so before anything else.
  expect([plan.refs, plan.warnings[0]]).toEqual([
    ["Q204", "Q304"],
    "Q304 is on a sheet used 2 times; Q204 changes with it.",
  ]);
  expect(expected).toHaveLength(2);
  expect(checkCarry(expected, pinNets, netlistOf(writeSheets(design, files)).pins)).toEqual([]);
  // Its other use may be named among the parts that change with it.
  const both = { ref: "Q304", lib: plan.from, value: "X1", alike: ["Q204"] };
  const alike = swapSymbol(design.project, both, { library: new Map(), pinNets });
  expect([alike.plan.refs, alike.files.size]).toEqual([plan.refs, 1]);
  // The same request with a new symbol is refused, even though Q204 is just the other use of the
  // same drawn part: parts named together can change their fields together but not their symbols.
  const others = { ...both, lib, alike: ["Q204"] };
  expect(planSwap(design.project, others, { library: librarySymbols(lib), pinNets }).errors).toEqual([
    "Several parts at once keep their symbols; replace these one by one.",
  ]);
});
