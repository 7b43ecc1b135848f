/*
 * Tests the making of a part from a plain description: where its pins go, how its symbol and
 * footprint are written, and what is reported before it is saved. Small builders supply a valid
 * pin, land pattern or part, and each case overrides just what it is about. The layout and the
 * checks are compared with fixed values. The written files go through kicad-cli, which saves them
 * again, and both texts are compared after being reduced to a form without order.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { atomsOf, type CstList, parseCst } from "@gavrovesk/kicad/cst";
import { format } from "@gavrovesk/kicad/format";
import {
  checkPart,
  clipSegment,
  describeSymbol,
  detectPitch,
  footprintText,
  type LandPad,
  type LandPattern,
  layoutUnit,
  type PartPin,
  type PartSpec,
  pinSides,
  symbolForm,
  symbolLibrary,
} from "@gavrovesk/kicad/part";
import { describe, expect, test } from "vitest";
import { kicadCli, kicadMajor, scratch } from "../../../testing/kicad.js";

const pin = (number: string, name: string, type = "passive", more: Partial<PartPin> = {}): PartPin => ({
  number,
  name,
  type,
  ...more,
});

const REGULATOR = [
  pin("1", "IN1", "input"),
  pin("2", "IN2", "input"),
  pin("3", "EN", "input"),
  pin("4", "OUT", "output"),
  pin("5", "VCC", "power_in"),
  pin("6", "GND", "power_in"),
];

/**
 * `more` replaces whole fields, so a case that passes `pads` drops both default pads but keeps the
 * body, and the name too unless it gives one.
 */
const chip = (more: Partial<LandPattern> = {}): LandPattern => ({
  name: "R_0603",
  pads: [
    { number: "1", at: [-0.775, 0], size: [0.9, 0.95] },
    { number: "2", at: [0.775, 0], size: [0.9, 0.95] },
  ],
  body: { width: 1.6, height: 0.8 },
  ...more,
});

/** A row of pads, `pitch` apart. */
const row = (count: number, pitch: number, width: number, more: Partial<LandPad> = {}): LandPad[] =>
  Array.from({ length: count }, (_, i) => ({ number: `${i + 1}`, at: [i * pitch, 0], size: [width, 1], ...more }));

const part = (more: Partial<PartSpec> = {}): PartSpec => ({
  name: "REG",
  reference: "U",
  pins: REGULATOR,
  footprint: "Package_SO:SO-6",
  ...more,
});

/**
 * A text as KiCad keeps it, whatever the order of its items: without the generator, and without the uuids and
 * empty fields that KiCad adds.
 */
function content(text: string): string {
  // Atoms keep their order, because their position carries meaning, while child lists are sorted
  // as finished strings at each level. Repeated lists stay, so an item that is lost or doubled
  // still shows.
  const tell = (list: CstList): string => {
    const lists = list.items.filter((item) => item.kind === "list");
    const kept = lists.filter(
      (item) =>
        !["generator", "generator_version", "uuid"].includes(item.name) &&
        !(item.name === "property" && atomsOf(item)[1] === ""),
    );
    return `(${[list.name, ...atomsOf(list).map((atom) => JSON.stringify(atom)), ...kept.map(tell).sort()].join(" ")})`;
  };
  // One list to a line makes the diff of a failed comparison readable.
  return tell(parseCst(text)).replaceAll(" (", "\n(");
}

test("pins go where a person would look for them", () => {
  expect(pinSides([pin("1", "A"), pin("2", "B")])).toEqual(["left", "right"]);
  // A power input goes to the bottom when its name reads as a ground or negative supply, and to
  // the top otherwise. The match is narrow: EP goes down but EPAD goes up, and so does EN when it
  // is typed as a power input.
  const power = ["AGND", "GNDA", "VDD", "V-", "0V", "EP", "EPAD", "VSSQ", "AVSS", "EN"].map((name) =>
    pin("1", name, "power_in"),
  );
  const low = "bottom";
  expect(pinSides(power)).toEqual([low, low, "top", low, low, low, "top", low, low, "top"]);
  // Pins that are told their side count towards the balance of the others.
  expect(pinSides([pin("1", "A", "passive", { side: "left" }), pin("2", "B"), pin("3", "C")])).toEqual([
    "left",
    "right",
    "left",
  ]);
  expect(describeSymbol(part())).toEqual(["left: 1 IN1, 2 IN2, 3 EN", "right: 4 OUT", "top: 5 VCC", "bottom: 6 GND"]);
});

test("a unit is laid out on the grid, as wide as its pin names", () => {
  // A pin's position is its outer end, 2.54 outside the body: the left edge at -5.08 puts the
  // inputs at -7.62. The angle points from there towards the body, so 270 on top means downwards.
  // Y grows upwards here, which is why `y0` is the larger value.
  const { placed, body } = layoutUnit(REGULATOR);
  expect(body).toEqual({ x0: -5.08, y0: 7.62, x1: 5.08, y1: -7.62 });
  expect(placed.map(({ pin, x, y, angle }) => [pin.name, x, y, angle])).toEqual([
    ["IN1", -7.62, 2.54, 0],
    ["IN2", -7.62, 0, 0],
    ["EN", -7.62, -2.54, 0],
    ["OUT", 7.62, 2.54, 180],
    ["VCC", 0, 10.16, 270],
    ["GND", 0, -10.16, 90],
  ]);
  const supplies = layoutUnit([pin("1", "VA", "power_in"), pin("2", "VB", "power_in")]);
  // Two pins centred on the body would stand at -1.27 and 1.27; they are expected at 0 and 2.54
  // instead, on the same grid as the other pins.
  expect(supplies.placed.map(({ x }) => x)).toEqual([0, 2.54]);
  // The long name moves the pin from -7.62 out to -12.7, two steps of 2.54.
  expect(layoutUnit([pin("1", "PROGRAMMABLE1"), pin("2", "B")]).placed[0]!.x).toBe(-12.7);
});

test("the value stands clear of what hangs on a bottom pin", () => {
  const placeOf = (pins: PartPin[]) =>
    /"Value" "X"\s+\(at (\S+ \S+)/.exec(
      format(symbolForm({ name: "X", reference: "U", pins, footprint: "A:B" }, "Lib")),
    )![1];
  // GND hangs at x 0 below the body's edge at -7.62, so the value moves 1.27 to the right of it
  // and 1.27 below the edge. Without a bottom pin it starts at x -5.08.
  expect(placeOf(REGULATOR)).toBe("1.27 -8.89");
  expect(placeOf([pin("1", "A"), pin("2", "B")])).toMatch(/^-5.08 /);
});

test("lines are cut back from pads", () => {
  const box = { x0: 2, y0: -1, x1: 4, y1: 1 };
  // The pieces come back from low x to high, although the segment was given from 10 to 0.
  expect(clipSegment([10, 0], [0, 0], [box])).toEqual([
    [0, 0, 2, 0],
    [4, 0, 10, 0],
  ]);
  expect(clipSegment([0, 1.01], [10, 1.01], [box])).toHaveLength(1);
  // Only the stretch from y 1 to 1.2 lies outside the box, and a rest of 0.2 is too short to keep.
  expect(clipSegment([3, 0.9], [3, 1.2], [box])).toEqual([]);
});

describe("checks before a part is saved", () => {
  // With no pins each numbered pad would be reported as unused, which the table below filters out
  // through `unused`.
  const land = (name: string, pads: LandPad[]) => part({ pins: [], footprint: chip({ name, pads }) });
  // As squares these stand 1.25 - 1.2 = 0.05 apart in x and touch in y. As circles their centres
  // are about 1.73 apart, which leaves 0.53 of clearance, so the shape decides the result.
  const can = (shape: LandPad["shape"]): LandPad[] => [
    { number: "2", at: [0, 0], size: [1.2, 1.2], shape },
    { number: "3", at: [1.25, 1.2], size: [1.2, 1.2], shape },
  ];
  // The pads stand at y 0, 3, 0, 3, so neighbours in one row are 2 apart although the numbers
  // advance by 1 in x.
  const staggered = row(4, 1, 0.5).map((pad, i): LandPad => ({ ...pad, at: [pad.at[0], (i % 2) * 3] }));
  const texts = (spec: PartSpec, pads?: string[]) =>
    checkPart(spec, pads).map(({ level, text }) => `${level}: ${text}`);
  const unused = (text: string) => !text.includes("has no pin");

  // The slice takes the pads at 2 × 0.4 and 3 × 0.4, where floating point is not exact, and a gap
  // of 0.1 must still count as the minimum and not as less. A gap of 0.099 does fall below it,
  // though the message rounds it to 0.1. Pads with one number may overlap, but two with an empty
  // number may not.
  test.each<[string, PartSpec, string[]]>([
    ["pads 0.4 mm apart with 0.3 mm of copper", land("X", row(9, 0.4, 0.3).slice(2, 4)), ["0.1 mm apart (some fabs"]],
    ["pads 0.12 mm apart", land("X", row(2, 0.5, 0.38)), ["0.12 mm apart (some fabs"]],
    ["pads 0.099 mm apart", land("X", row(2, 0.5, 0.401)), ["0.1 mm apart (minimum 0.1 mm)"]],
    ["overlapping pads", land("X", row(2, 0.5, 0.6)), ["1 and 2 are overlapping"]],
    ["two pads of one pin", land("X", row(2, 0.5, 0.6, { number: "1" })), []],
    ["two mounting pads", land("X", row(2, 0.5, 0.6, { number: "" })), ["overlapping"]],
    ["round pads side by side", land("TO-18", can("circle")), []],
    ["square ones there", land("TO-18", can("rect")), ["2 and 3 are 0.05 mm apart"]],
    ["a drill as wide as its pad", land("X", row(1, 1, 1, { drill: 1 })), ["1 drill (1 mm) is not"]],
    ["the pitch of the name", land("SO_P0.50mm", row(2, 0.5, 0.3)), []],
    ["another pitch than the name's", land("SO_P0.65mm", row(2, 0.5, 0.3)), ["pitch 0.65 mm, but the pads are 0.5 mm"]],
    [
      "the count of the name",
      land("QFN-3-1EP_3x3", [...row(3, 1, 0.3), { number: "EP", at: [1, 3], size: [1, 1] }]),
      [],
    ],
    [
      "an exposed pad with the next number",
      land("QFN-3-1EP_3x3mm", [...row(3, 1, 0.3), { number: "4", at: [1, 3], size: [1, 1] }]),
      [],
    ],
    ["fewer pins than places in the body", land("SO-3-4_3x3mm_P1mm", row(3, 1, 0.3)), []],
    ["a family's number and an order code", land("SOT-23_43045-0412_P1.00mm", row(3, 1, 0.3)), []],
    ["a pitch of 0.635 mm", land("QSOP-4_3x3mm_P0.635mm", row(4, 0.635, 0.3)), []],
    ["pins by turns in two rows", land("Header_1x04_P1.00mm", staggered), []],
    [
      "another count than the name's",
      land("SO-8_3x3mm", row(3, 1, 0.3)),
      ["indicates 8 pins, but the footprint has 3"],
    ],
  ])("%s", (_, spec, expected) => {
    const found = texts(spec).filter((text) => unused(text) && !text.startsWith("info: Pitch"));
    // The count comes first, so a message that nobody expected fails the case as well as a missing
    // one.
    expect(found).toHaveLength(expected.length);
    for (const [i, text] of expected.entries()) expect(found[i]).toContain(text);
  });

  test("contacts that share a land", () => {
    // Both pads have the same place and size, so only the names of their pins tell a shared land
    // from a short circuit.
    const footprint = chip({ pads: ["A1", "B12"].map((number) => ({ number, at: [0, 0], size: [0.6, 1] })) });
    const found = (...names: string[]) =>
      texts(part({ pins: [pin("A1", names[0]!), pin("B12", names[1]!)], footprint }));
    expect(found("GND", "GND")).toEqual(["info: Pads A1 and B12 are one land, for two GND pins"]);
    expect(found("GND", "VBUS")).toEqual(["error: Pads A1 and B12 are overlapping"]);
  });

  test("pins against pads", () => {
    // The empty string stands for a mounting pad and brings no complaint, while pad 2 does.
    expect(
      texts(part({ pins: [pin("1", "A"), pin("1", "B"), pin("3", "C")], reference: "U1" }), ["1", "2", ""]),
    ).toEqual([
      "error: Pin number 1 is used 2 times",
      'error: Reference prefix "U1" must be letters only (U, J, Q…)',
      "error: Pin 3 (C) has no pad",
      'warning: Pad 2 has no pin (mounting pads use number "")',
    ]);
    expect(texts(part())).toEqual(["warning: Could not read the pads of Package_SO:SO-6; pins and pads not compared"]);
    // An empty list is not the same as none: the footprint counts as read and without pads, so
    // each of the six pins gives an error.
    expect(checkPart(part(), []).filter(({ level }) => level === "error")).toHaveLength(REGULATOR.length);
  });

  test("a blank in a pin's number is one in its pad's", () => {
    const [spaced] = row(1, 1, 1, { number: "A 1" });
    const made = part({ pins: [pin("A 1", "X")], footprint: chip({ pads: [spaced!] }) });
    expect(texts(made)).toEqual([]);
    // The blank becomes an underscore in the symbol and in the footprint alike; if only one of
    // them changed, the pin would lose its pad.
    expect(format(symbolForm(made, "Made"))).toContain('(number "A_1"');
    expect(footprintText(chip({ pads: [spaced!] }))).toContain('(pad "A_1"');
    // A library footprint's pad can't be reached by any pin.
    expect(texts(part({ pins: [pin("A 1", "X")] }), ["A 1"])).toHaveLength(2);
  });

  test("the pitch is the most frequent distance", () => {
    // The two pads stand at -0.775 and 0.775, which makes 1.55.
    expect(detectPitch(chip().pads)).toBe(1.55);
    expect(
      detectPitch([...row(4, 0.5, 0.3), ...row(4, 0.5, 0.3).map((pad) => ({ ...pad, at: [pad.at[0], 5] }) as LandPad)]),
    ).toBe(0.5);
    expect(detectPitch(row(1, 1, 1))).toBeUndefined();
    // Distance alone gives 2, the step within one row. The name's P1.00mm makes it 1, the step
    // from one number to the next across both rows.
    expect([detectPitch(staggered), detectPitch(staggered, "Header_1x04_P1.00mm")]).toEqual([2, 1]);
  });
});

test("KiCad saves new symbols as they were written", () => {
  // Any major version other than 9 is tested with the format for 10.
  const kicad = kicadMajor() === 9 ? 9 : 10;
  // These pins bring in what is easily written wrongly: an overbar, a blank in a number and in a
  // name, and a second unit.
  const pins = [...REGULATOR, pin("10", "~{RST}", "input"), pin("7 a", "A B", "bidirectional", { unit: 2 })];
  const parts = [
    part({ name: "REG", pins, value: 'a "value"', keywords: "power", fields: { MPN: "X1", LCSC: "" } }),
    part({ name: "CHIP", footprint: chip(), pins: [pin("1", ""), pin("2", "~")], description: "two\nlines" }),
  ];
  const text = symbolLibrary(
    parts.map((spec) => symbolForm(spec, "Made", kicad)),
    kicad,
  );
  const dir = scratch("symbols");
  const file = join(dir, "Made.kicad_sym");
  writeFileSync(file, text);
  // `--force` makes KiCad write the file again even when its format is already current; otherwise
  // the comparison could read back our own text.
  kicadCli("sym", "upgrade", "--force", file);
  expect(content(readFileSync(file, "utf8"))).toBe(content(text));
  kicadCli("sym", "export", "svg", "-o", dir, file);
  expect(readdirSync(dir).filter((name) => name.endsWith(".svg")).length).toBeGreaterThanOrEqual(2);
});

test("KiCad saves new footprints as they were written", () => {
  const kicad = kicadMajor() === 9 ? 9 : 10;
  const patterns: LandPattern[] = [
    // biome-ignore lint/suspicious/noTemplateCurlyInString: a variable of KiCad's
    chip({ description: "a chip", tags: "r c", model: "${KICAD9_3DMODEL_DIR}/x.step" }),
    {
      name: "DIP-4_P2.54mm",
      pads: [
        ...row(4, 2.54, 1.6, { kind: "thru", drill: 0.8 }),
        { number: "", at: [3.81, 5.0005], size: [3, 3], kind: "thru", shape: "oval" },
      ],
      body: { width: 12, height: 6.35 },
    },
  ];
  const dir = join(scratch("footprints"), "Made.pretty");
  mkdirSync(dir);
  const texts = new Map(patterns.map((land) => [join(dir, `${land.name}.kicad_mod`), footprintText(land, kicad)]));
  for (const [file, text] of texts) writeFileSync(file, text);
  kicadCli("fp", "upgrade", "--force", dir);
  // `texts` still holds what was written before the upgrade, keyed by path, while the file now
  // holds KiCad's version.
  for (const [file, text] of texts) expect(content(readFileSync(file, "utf8"))).toBe(content(text));
  // The two sides of the body lie inside the pads' keep-outs, and what is left between them is a crumb.
  expect(footprintText(patterns[0]!)).not.toContain("fp_line");
  // The pads reach 0.775 + 0.45 = 1.225 in x and 0.475 in y, beyond the body. A margin of 0.25
  // gives 1.475 and 0.725, expected here as 1.48 and 0.73.
  expect(footprintText(patterns[0]!)).toMatch(/\(fp_rect\s+\(start -1.48 -0.73\)\s+\(end 1.48 0.73\)/);
});
