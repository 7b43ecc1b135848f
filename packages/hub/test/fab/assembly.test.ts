// The BOM and the placements of small boards, their rotation corrections, and the notes for the order form.

import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { assemblyFiles, bomCsv, cplCsv, valueFindings } from "@gavrovesk/hub/fab/assembly";
import { assembledParts, boardParts, boughtParts, shownFootprints } from "@gavrovesk/hub/fab/board";
import { bySchematic, numberless, numbersBehind } from "@gavrovesk/hub/fab/gap";
import { type NotesInput, orderNotes } from "@gavrovesk/hub/fab/notes";
import type { GivenNumbers, NumberedPart } from "@gavrovesk/hub/fab/numbers";
import { filledAnew, orderFindings } from "@gavrovesk/hub/fab/outputs/findings";
import type { OrderReading } from "@gavrovesk/hub/fab/outputs/jobs";
import { checkFolder, folderIn } from "@gavrovesk/hub/fab/outputs/places";
import {
  keepWritten,
  lastWritten,
  readWritten,
  type WrittenOrder,
  withNote,
  writtenFiles,
} from "@gavrovesk/hub/fab/outputs/written";
import { seedProfile } from "@gavrovesk/hub/fab/profile";
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { correctionFor, pluginTable, rulesFrom, tryRules } from "@gavrovesk/hub/fab/rotations";
import { finding, veskFinding } from "@gavrovesk/hub/fab/rules";
import { zip } from "@gavrovesk/hub/fab/zip";
import { sha256 } from "@gavrovesk/hub/files";
import {
  type DesignCheck,
  type ErrorCount,
  impedanceFaults,
  netsUnderShells,
  overloadedNets,
} from "@gavrovesk/hub/hub/findings";
import { givenClasses } from "@gavrovesk/hub/layout/walk/project";
import { defaultSettings } from "@gavrovesk/hub/panel/settings";
import { BoardFile } from "@gavrovesk/kicad/board";
import { partErrors } from "@gavrovesk/protocol/kicad/reports";
import type { RuleHit } from "@gavrovesk/protocol/layout/status";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import type { BoardFab, FabFinding, OrderFilesResult } from "@gavrovesk/protocol/wire/fab";
import type { PanelBuild } from "@gavrovesk/protocol/wire/panel";
import { describe, expect, it } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";
import { finding as kicadFinding } from "../layout/checked.js";

/**
 * The default fab of `files`, whose BOM goes by LCSC number. Tests that need a fab which buys by
 * MPN call `fabOf()` without a name.
 */
const JLC = fabOf("jlcpcb");

it("asks nothing about placements of boards that are ordered bare", () => {
  // Holds just the fields that `orderFindings` reads here, hence the cast. All three findings that
  // it gives for an assembled board concern placements, so the same reading gives none for a bare
  // one.
  const order = {
    outlined: true,
    looseEnds: [],
    undrilled: { vias: 0, refs: [], sizes: [] },
    cut: [],
    idleRotations: [],
    open: [],
    outside: ["C1"],
    panel: true,
    boards: 6,
    table: { kicad: 9, sha: null },
    refs: [],
  };
  const found = (bare: boolean) =>
    [...orderFindings(order as unknown as OrderReading, JLC, [], bare)].map(({ rule }) => rule);
  expect([found(false), found(true)]).toEqual([["F-outputs", "F-rotation", "P-53"], []]);
  // Two ends of the outline lie 0.0204 apart. That spoils a bare board as well, so the error has
  // to come even with `bare` set.
  const open = {
    ...order,
    looseEnds: [
      [0, 0.0204],
      [0, 0],
    ],
  } as unknown as OrderReading;
  expect([...orderFindings(open, JLC, [], true)]).toMatchObject([{ severity: "error", short: "Outline not closed" }]);
});

/** A footprint whose pads lie 1 and 3 mm right of its origin. */
function part(
  ref: string,
  {
    at = "0 0",
    lib = "Lib",
    name = "R_0402",
    value = "10k",
    side = "F",
    type = "smd",
    attr = "",
    net = "GND",
    paste = "Paste",
    model = "",
    ...fields
  },
) {
  // Whatever the caller passes beyond the named options becomes a property of the footprint, such
  // as LCSC, MPN or Note. An empty reference still writes its property.
  const properties = Object.entries({ Reference: ref, Value: value, ...fields });
  // The pads' centre is thus 2 mm from the origin, which is where the shifts of 2 mm in the tests
  // below come from. A `paste` of "Mask" makes pads without solder paste.
  const pad = (x: number) =>
    `(pad "${x}" smd rect (at ${x} 0) (size 1 1) (layers "${side}.Cu" "${side}.${paste}") (net "${net}"))`;
  // `model` goes in as raw text, so callers also use it for a drawing on the paste layer or a
  // further pad. `JSON.stringify` escapes quotes in values like `1,5"`.
  return `(footprint "${lib}:${name}" (layer "${side}.Cu") (at ${at}) (attr ${type} ${attr}) ${pad(1)} ${pad(3)} ${model}
    ${properties.map(([key, text]) => `(property "${key}" ${JSON.stringify(text)})`).join(" ")})`;
}

/**
 * Rules made here have the source "asked", which comes back in the `from` of each correction that
 * was applied.
 */
function files(parts: string[], { fab = JLC, panel = false, leaveOff = [] as string[], rotations = {} } = {}) {
  const rules = rulesFrom(rotations, "asked");
  return assemblyFiles({ footprints: placed(parts), panel, leaveOff: new Set(leaveOff), rules, fab });
}

/**
 * Goes through the real board reader, so the footprints have their texts as shown, with variables
 * filled in, and not as they are written in the file.
 */
function placed(parts: string[]) {
  const text = `(kicad_pcb (version 20260206) (layers (0 "F.Cu" signal) (2 "B.Cu" signal)) ${parts.join("\n")})`;
  return shownFootprints(new BoardFile("a.kicad_pcb", text));
}

/** Of numbers that are not for their parts' values, for a fab that buys by MPN. */
const ofValues = (parts: string[], drawn: NumberedPart[] = [], given: GivenNumbers = new Map()) =>
  valueFindings(drawn, boardParts(placed(parts)), () => given, fabOf());

describe("the assembly files", () => {
  it("place each part at its pads' centre, leave it off with a reason, or name it", () => {
    // Each part differs from a plain one in what decides its fate. Some have two reasons to be
    // left off, which fixes the order in which reasons are tried: R5 is both DNP and on the
    // leave-off list, and the list is what is told.
    const { bom, cpl, leftOff, rotated, shifted, findings } = files(
      [
        part("R10", { LCSC: "C1", value: '1,5"' }),
        part("R2", { LCSC: "C1", at: "10 5 -90" }),
        part("Q1", { LCSC: "C2", at: "20 0 90", name: "SOT-23", side: "B" }),
        part("U1", { LCSC: "C3", name: "QFN-16" }),
        part("R3", { LCSC: " ", MPN: "X3" }),
        part("R4", { attr: "dnp" }),
        part("R5", { attr: "dnp" }),
        part("R6", { LCSC: "C1", value: "10k/DNP" }),
        part("R7", { LCSC: "C1", Note: "DNP" }),
        part("I2C-1", { LCSC: "C4" }),
        part("FID1", { paste: "Mask" }),
        `(footprint "MICRO-FIDUCIAL" (layer "F.Cu") (at 0 0) (attr through_hole) (property "Reference" "FID2")
          (pad "1" smd circle (at 0 0) (size 0.6 0.6) (layers "F.Cu" "F.Paste" "F.Mask")))`,
        part("TP1", { paste: "Mask", LCSC: "C5" }),
        part("TP3", { paste: "Mask", type: "through_hole", side: "B" }),
        `(footprint "Lib:HOLE" (layer "F.Cu") (at 0 0) (attr through_hole) (property "Reference" "MH1")
          (pad "1" thru_hole circle (at 0 0) (size 5 5) (drill 3) (layers "*.Cu" "*.Mask")))`,
        `(footprint "Lib:VIA" (layer "F.Cu") (at 0 0) (attr through_hole) (property "Reference" "V1")
          (pad "1" thru_hole circle (at 0 0) (size 0.8 0.8) (drill 0.4) (layers "*.Cu")))`,
        part("J1", { paste: "Mask", type: "through_hole", LCSC: "C8", Lite: "DNP" }),
        part("TP2", { paste: "Mask", LCSC: "C6", type: "", attr: "exclude_from_pos_files" }),
        part("C9", { paste: "Mask", LCSC: "C7", type: "", attr: "exclude_from_pos_files", model: '(model "C.step")' }),
        part("U2", {
          paste: "Mask",
          LCSC: "C3",
          name: "QFN-16",
          model: '(fp_rect (start 0 0) (end 1 1) (layer "F.Paste"))',
        }),
        part("Q7", { LCSC: "C9", attr: "exclude_from_bom" }),
        part("Q8", { attr: "exclude_from_bom" }),
        part("TA-1", {}),
        part("LOGO", { attr: "board_only" }),
      ],
      { leaveOff: ["R5", "TA-1"], rotations: { "/^sot/i": 180 } },
    );
    // Lines go by part number, so R2 and R10 share one though their values differ. Designators
    // sort by number, R2 before R10, and the values follow them: `10k`, then `1,5"`, with the
    // quote doubled and the cell quoted as CSV needs.
    expect(bomCsv(bom, JLC)).toBe(
      'Comment,Designator,Footprint,LCSC\n10k,J1,R_0402,C8\n10k,Q1,SOT-23,C2\n"10k, 1,5""","R2,R10",R_0402,C1\n10k,"U1,U2",QFN-16,C3\n',
    );
    // KiCad's Y points down and the file's up. R2 at (10, 5) is turned by -90, which puts its
    // pads' centre at Y 7, written as -7, and its angle as 270. Q1's centre lies at Y -2, written
    // as 2, and the rule's 180 brings its angle to 270.
    expect(cplCsv(cpl, JLC).split("\n")).toEqual([
      "Designator,Mid X,Mid Y,Layer,Rotation",
      "J1,2.0000,0.0000,Top,0",
      "Q1,20.0000,2.0000,Bottom,270",
      "R2,10.0000,-7.0000,Top,270",
      "R10,2.0000,0.0000,Top,0",
      "U1,2.0000,0.0000,Top,0",
      "U2,2.0000,0.0000,Top,0",
      "",
    ]);
    // LOGO is missing here and in the BOM, being on the board only. TP2 and C9 have the same
    // attributes, but C9 has a 3D model and so counts as a part that was excluded. U2 is placed,
    // since its paste is drawn beside the pads. J1 has no paste but is a through-hole part with a
    // number; TP3 has no number.
    expect(leftOff.map(({ ref, why }) => `${ref}: ${why}`)).toEqual([
      "C9: excluded from placement files",
      "FID1: no solder paste on its pads",
      "FID2: a fiducial",
      "I2C-1: a reference unlike a part’s",
      "MH1: a mounting hole",
      "Q7: excluded from the BOM",
      "Q8: excluded from the BOM",
      "R3: no LCSC number",
      "R4: DNP",
      "R5: on the leave-off list",
      "R6: DNP by its value",
      "R7: DNP by a field",
      "TA-1: on the leave-off list",
      "TP1: no solder paste on its pads",
      "TP2: no solder paste on its pads",
      "TP3: no solder paste on its pads",
      "V1: a via",
    ]);
    // The rule's name and the expression's flag are kept, so that a person can find which of their
    // rules turned the part.
    expect(rotated).toEqual([{ footprint: "SOT-23", degrees: 180, from: "asked: /^sot/i", count: 1 }]);
    // Tells of footprints whose origin isn't the pads' centre, grouped by footprint, with the
    // references in the order of their numbers. Only placed parts are in it.
    expect(shifted).toEqual([
      { footprint: "QFN-16", refs: ["U1", "U2"], mm: 2 },
      { footprint: "R_0402", refs: ["J1", "R2", "R10"], mm: 2 },
      { footprint: "SOT-23", refs: ["Q1"], mm: 2 },
    ]);
    // Findings name what may surprise, not all that was left off. Q7 has a number and is excluded,
    // so it is told of, while Q8 has none and isn't. TA-1 was put on the list on purpose, so I2C-1
    // stands alone. TP3 is on the bottom too, but as it isn't placed, Q1 is the one counted there.
    expect(findings.map(({ rule, text }) => `${rule}: ${text}`)).toEqual([
      "F-lcsc: Not assembled, no LCSC part number: R3. Add an LCSC field to each, or put them on the leave-off list. A part’s “Replace…” › “Another value or part number” sets the field on the board, too. 1 of them has an MPN: LCSC’s catalogue finds the number by it, and fabs that buy by MPN (Generic in the profile) need none.",
      expect.stringMatching(/^F-rotation: No rotation correction for QFN-16: packages JLCPCB often turns\./),
      "F-sides: Parts on both sides (1 on the bottom: Q1): double-sided assembly; Economic PCBA places one side only. Check bottom rotations in JLCPCB's placement preview.",
      expect.stringMatching(/^F-outputs: Assembled, though a field says “DNP” of each: J1 \(Lite\)\. /),
      expect.stringMatching(/^F-outputs: Left off the BOM and the placement file: I2C-1\. /),
      expect.stringMatching(/^F-outputs: Not assembled, as they are excluded from the BOM, .*: Q7\. /),
    ]);
  });

  it("leave off only parts whose references fabs may misread", () => {
    // In the last two a separator stands directly before the final number, which can be read as a
    // range of parts. In RS485_J2 and SW_A3 a letter follows the separator, and these stay. The
    // slices below depend on this order.
    const refs = ["I2C1", "Q1A", "RS485_J2", "SW_A3", "R1-3", "R1_3"];
    const { bom, leftOff } = files(refs.map((ref) => part(ref, { LCSC: "C1" })));
    expect(bom.map(({ designators }) => designators)).toEqual([refs.slice(0, 4)]);
    expect(leftOff.map(({ ref }) => ref).sort()).toEqual(refs.slice(4));
  });

  it("count the parts without a reference, which nothing can name", () => {
    const bare = [part("", { LCSC: "C1" }), part("", { LCSC: "C2" })];
    // The same two nameless parts, once beside a readable one and once alone. They make a single
    // entry with their count, and its wording depends on whether any reference on the board could
    // be read.
    const [some, none] = [files([...bare, part("R1", { LCSC: "C1" })]), files(bare)];
    const told = (ref: string) => [{ ref, why: "a reference unlike a part’s" }];
    expect(some.leftOff).toEqual(told("2 parts without a reference"));
    expect(none.leftOff).toEqual(told("unreadable on 2 parts"));
    expect(some.findings.map(({ short }) => short)).toEqual(["Left off: 2 parts without a reference"]);
    // The board as a whole is told of then.
    expect(none.findings).toEqual([]);
  });

  it("tell of two parts of one reference, and of a correction that can't be read", () => {
    // A degree sign is accepted in a correction, a decimal comma isn't. R3 is then placed without
    // a correction and a warning names it.
    const turned = { LCSC: "C1", "JLC Rotation": "90°" };
    const parts = [part("R1", turned), part("R1", { ...turned, at: "9 0" }), part("R2", { LCSC: "C1" })];
    const { cpl, findings } = files([...parts, part("R3", { LCSC: "C1", "JLC Rotation": "1,5" })]);
    // Both parts called R1 stay in the file at their own places. Dropping one would hide the
    // fault, which is reported as an error instead.
    expect(cpl.map(({ designator, rotation }) => `${designator} ${rotation}`)).toEqual([
      "R1 90",
      "R1 90",
      "R2 0",
      "R3 0",
    ]);
    expect(findings.map(({ severity, short }) => [severity, short])).toEqual([
      ["error", "Same reference: R1"],
      ["warning", "Rotation unreadable: R3"],
    ]);
  });

  it("have the text that a part number's field shows, or no number", () => {
    // Writes a KiCad text variable, `${part}`. Its name matches the field PART regardless of case,
    // and the text found there has a variable of its own: `C5 ${VALUE}` becomes `C5 10k`. One that
    // leads nowhere counts as no number, so its raw text never gets into the BOM.
    const shown = (field: string) => `\${${field}}`;
    const named = { LCSC: shown("part"), PART: `C5 ${shown("VALUE")}` };
    const { bom, leftOff } = files([part("R1", named), part("R2", { LCSC: shown("NONE") })]);
    expect([bom.map((line) => line.part), leftOff]).toEqual([["C5 10k"], [{ ref: "R2", why: "no LCSC number" }]]);
  });

  it("take one MPN of two makers for two parts", () => {
    // Makers compare without regard to case, so Acme and ACME share a line under the spelling of
    // the first. The third has the same MPN from another maker and needs its own line, or the fab
    // would buy the wrong part.
    const makers = ["Acme", "ACME", "Other"].map((Mfr, i) => part(`R${i + 1}`, { MPN: "X1", Mfr }));
    expect(bomCsv(files(makers, { fab: fabOf() }).bom, fabOf())).toBe(
      'Designator,Quantity,Value,Footprint,Manufacturer,MPN\n"R1,R2",2,10k,R_0402,Acme,X1\nR3,1,10k,R_0402,Other,X1\n',
    );
  });

  it("name each footprint of the parts that share a number", () => {
    // One number is one line to buy, so both footprints are named in the order of their parts, R1
    // before R2, and a finding says that they differ.
    const parts = ["R_0805", "R_0402"].map((name, i) => part(`R${i + 1}`, { MPN: "X1", name }));
    const { bom, findings } = files(parts, { fab: fabOf() });
    expect(bom.map(({ footprint }) => footprint)).toEqual(["R_0805, R_0402"]);
    expect(findings.map(({ short }) => short)).toEqual(["X1: mixed footprints"]);
  });

  it("take the values of connectors for their names", async () => {
    // The references run J4, J3, J2. Sorted, the values are Pump 2, Pump 1, Pump 2, and each is
    // named once, by its first appearance. Such texts are labels, so they can't contradict a part
    // number.
    const pumps = ["Pump 2", "Pump 1", "Pump 2"].map((value, i) => part(`J${4 - i}`, { MPN: "X1", value }));
    expect(files(pumps, { fab: fabOf() }).bom.map(({ comment }) => comment)).toEqual(["Pump 2, Pump 1"]);
    expect(await ofValues(pumps)).toEqual([]);
  });

  // The first number can be read as a value, 0.1uF, which C2 and C3 have, so C1 and C4 alone are
  // accused. Where the number tells nothing, or resistors and capacitors share it, no part can be
  // taken for the right one and all are named.
  it.each([
    [
      "names the value of some, for the others",
      { MPN: "NM0805B104K" },
      { C1: "1uF 50V", C2: "0.1uF 100V", C3: "100n", C4: "1uF 50V" },
      "MPN of another value: C1, C4",
      /^Ordered as NM0805B104K, the number for 0\.1uF 100V, but drawn as 1uF 50V: C1, C4\./,
    ],
    [
      "may be for any of them",
      { MPN: "X1" },
      { R1: "10k", R2: "1k", R3: "10k" },
      "One MPN for different values: R1, R2, R3",
      /^X1 is ordered for different values: 10k \(R1, R3\), 1k \(R2\)\./,
    ],
    [
      "is for resistors and capacitors alike",
      { MPN: "RES1003" },
      { C1: "1uF", C2: "0.1uF", R1: "100k" },
      "One MPN for different values: C1, C2, R1",
      /: 1uF \(C1\), 0\.1uF \(C2\), 100k \(R1\)\./,
    ],
  ])(
    "call it an error when parts of different values share a number that %s",
    async (_, fields, values, short, text) => {
      const parts = Object.entries(values).map(([ref, value]) => part(ref, { ...fields, value }));
      // A resistor and an inductor of 0R under one number are in no conflict. They go along in
      // each case to show that the one error expected is of the other parts.
      const zero = ["L4", "R5"].map((ref) => part(ref, { MPN: "X0", value: "0R" }));
      const all = [...parts, ...zero];
      expect(await ofValues(all)).toMatchObject([{ severity: "error", short, text: expect.stringMatching(text) }]);
      // The BOM still gets its line in spite of the error, with each different value once, for
      // instance `10k, 1k` for R1 to R3.
      expect(files(all, { fab: fabOf() }).bom.map(({ comment }) => comment)).toContain(
        [...new Set(Object.values(values))].join(", "),
      );
    },
  );

  it("take a number for the value of the schematic's part, which may not be on the board yet", async () => {
    // The number reads as 10u. The board has 22u for C9, which alone would be an error.
    const parts = [part("C1", { MPN: "CL21A106", value: "10u" }), part("C9", { MPN: "CL21A106", value: "22u" })];
    // The first call has C9 corrected to 10u in the schematic under the same number, so the board
    // is merely behind. With 22u the schematic agrees with the wrong value. With another number,
    // X1, its value says nothing about the one on the board.
    const shorts = async (value: string, MPN: string) =>
      (await ofValues(parts, [{ ref: "C9", value, fields: { MPN } }])).map((one) => one.short);
    expect(await shorts("10u", "CL21A106")).toEqual([]);
    expect([await shorts("22u", "CL21A106"), await shorts("10u", "X1")]).toEqual(
      Array(2).fill(["MPN of another value: C9"]),
    );
  });

  it("tell once of a part whose value alone has changed since it got the number that it shares", async () => {
    // R1 and R3 are one value in two spellings, so R2 alone stands out.
    const values = { R1: "10k", R2: "4k7", R3: "10K 1%" };
    const parts = Object.entries(values).map(([ref, value]) => part(ref, { MPN: "X1", value }));
    // The map remembers for a field which number it got and what the part's value was then. Here
    // R2 got X1 when its value was `was`.
    const errors = async (was: string) =>
      (await ofValues(parts, [], new Map([["R2 MPN", ["X1", was]]]))).map(({ short }) => short);
    // If R2 was 10k when it got X1, the number fits R1 and R3 and just R2 has moved away, so one
    // error is enough. The value may also be remembered as a part number from which 10K can be
    // read.
    for (const was of ["10k", "RC0402FR-0710KL"]) expect(await errors(was)).toEqual(["MPN of another value: R2"]);
    // With 22k remembered, X1 doesn't fit the other two either. Both faults are then told: that
    // they share a number, and that R2 has changed.
    expect(await errors("22k")).toEqual(["One MPN for different values: R1, R2, R3", "MPN of another value: R2"]);
  });

  // A link of 0R and one of 0 are the same thing to buy, and 49.9R is within 0.2% of 50. Neither
  // is worth stopping an order, but the person should still see that the values are written
  // differently.
  it.each([
    ["one link stands for a resistor and an inductor", { L1: "0R", R2: "0" }],
    ["what is bought is as good as what is drawn", { R1: "50", R2: "49.9R" }],
  ])("only warn where %s", async (_, values) => {
    const text = `X0 is used with different values (${Object.values(values).join(", ")}): ${Object.keys(values).join(", ")}.`;
    const parts = Object.entries(values).map(([ref, value]) => part(ref, { MPN: "X0", value }));
    expect(await ofValues(parts)).toMatchObject([{ severity: "warning", short: "X0: mixed values", text }]);
  });

  it("take a connector's value for what it is for, whatever letter its reference has", async () => {
    // J3 and U4 have the same number and differing texts, and just the library changes between the
    // calls. From a connector library the texts are labels, even on a U; from another they are
    // values that disagree.
    const probes = (lib: string) =>
      Object.entries({ J3: "PROBE", U4: "PROBE 2" }).map(([ref, value]) => part(ref, { MPN: "B4B-XH-A", lib, value }));
    expect(await ofValues(probes("Connector_JST"))).toEqual([]);
    expect(await ofValues(probes("Sensor"))).toMatchObject([{ short: "B4B-XH-A: mixed values" }]);
  });

  it("say nothing where one value is written in several ways", async () => {
    // 0.1u, 100n and 100nF are equal, and a voltage that some of them leave out is no
    // contradiction.
    const parts = Object.entries({ C1: "0.1u", C2: "100n", C3: "100nF 16V" }).map(([ref, value]) =>
      part(ref, { MPN: "X0", value }),
    );
    expect(await ofValues(parts)).toEqual([]);
    // Two stated voltages do contradict each other, 16V and 50V, also when parts that state none
    // stand between them. A further word such as NTC makes a different part, too.
    const [other, ntc] = [part("C4", { MPN: "X0", value: "100nF 50V" }), part("C5", { MPN: "X0", value: "100n NTC" })];
    for (const mixed of [
      [parts[2]!, other],
      [...parts, other],
      [parts[1]!, ntc],
    ])
      expect(await ofValues(mixed)).toMatchObject([{ short: "X0: mixed values" }]);
  });

  it("number a panel's copies from the top left", () => {
    // With this pad R2's outermost pads lie at 1 and 4.05, so its centre is at 2.525 and not at
    // the average of the three. On the board at 0 that gives 5 + 2.525 = 7.525.
    const wide = '(pad "4" smd rect (at 4.05 0) (size 1 1) (layers "F.Cu" "F.Paste") (net ""))';
    // The boards are listed out of order, and those of the lower row differ by 0.5 mm in Y. The
    // number must go by rows with some tolerance: sorted by bare Y, the board at (50, 30) would
    // come before the one at (0, 30.5).
    const parts = [
      [50, 30],
      [0, 30.5],
      [50, 0],
      [0, 0],
    ].flatMap(([x, y], n) => [
      part("R1", { LCSC: "C1", at: `${x} ${y}`, net: `Board_${n}-GND` }),
      part("R2", { LCSC: "C2", at: `${x! + 5} ${y}`, net: "", model: wide }),
      part("R3", { attr: "dnp" }),
      part("KiKit_FID_1", {}),
    ]);
    // R1's nets name the board it belongs to. R2 has no net at all and must still get the same
    // number as the R1 beside it, since a mismatch would mix up the copies.
    const { cpl, boards, leftOff, shifted } = files(parts, { panel: true });
    expect(cpl.map(({ designator, x, y }) => `${designator} ${x} ${y}`)).toEqual([
      "R1_1 2 0",
      "R1_2 52 0",
      "R1_3 2 -30.5",
      "R1_4 52 -30",
      "R2_1 7.525 0",
      "R2_2 57.525 0",
      "R2_3 7.525 -30.5",
      "R2_4 57.525 -30",
    ]);
    // R3 is on each of the four copies and is told once, under its own name without a copy's
    // number. The panel's own fiducial isn't reported at all, as it is no part of the design.
    expect({ boards, leftOff }).toEqual({ boards: 4, leftOff: [{ ref: "R3", why: "DNP" }] });
    expect(shifted?.flatMap(({ refs }) => refs)).toEqual(["R1", "R2"]);
  });
});

it("counts and compares by their numbers what goes into the files, also what has no type", () => {
  // Depends on the exact text that `part` writes for its defaults, including the space before the
  // bracket. If that changes, nothing is replaced and the parts quietly stay SMD.
  const typeless = (ref: string, fields: object) => part(ref, fields).replace("(attr smd )", "");
  const parts = [typeless("J1", { LCSC: "C1" }), typeless("H1", {}), part("R1", { attr: "exclude_from_bom" })];
  const board = new BoardFile("a.kicad_pcb", `(kicad_pcb (version 20260206) ${parts.join("")})`);
  // Without a type J1 counts as a through-hole part, because it has a number. H1 has none and
  // isn't counted, though it is still among the parts to compare. R1 is excluded from the BOM and
  // is in neither.
  expect(assembledParts(board)).toEqual({ top: 1, bottom: 0, smd: 0, tht: 1 });
  expect(boughtParts(board.footprints()).map(({ ref }) => ref)).toEqual(["J1", "H1"]);
});

describe("rotation corrections", () => {
  // In the second case the rules before the last must all be passed over: another library, just
  // the start of the name, a broken expression, and an angle given as text. The last one matches
  // the name with its library. A field on the part beats the rules, and one that can't be read
  // gives no correction instead of falling back to them.
  it.each([
    [{ "SOT-23-6": 90 }, "", 90],
    [{ "Other:SOT-23-6": 90, "SOT-23": 90, "/(/": 90, "/SOT/": "90", "/^Lib:/": 45 }, "", 45],
    [{ "/^SOT/": 90 }, " 180 ", 180],
    [{ "/^Lib/": 90 }, "turn it", undefined],
  ])("come from the part, else from the first rule of %j", (rules, field, degrees) => {
    const fields = new Map([["JLC Rotation", field]]);
    const found = correctionFor(
      fields,
      "SOT-23-6",
      "Lib:SOT-23-6",
      rulesFrom(rules, "asked"),
      JLC.outputs.rotations.fields,
    );
    expect(found?.degrees).toBe(degrees);
  });

  it("are refused by name when a pattern never ends", () => {
    // The second expression can split a run of letters in exponentially many ways before it fails.
    const rules = rulesFrom({ "/^SOT/": 90, "/^(\\w+)+-$/": 90 }, "asked");
    // On a short name it ends at once, so this call has to pass. The fault shows only with a name
    // long enough.
    tryRules(rules, ["Lib:SOT-23"]);
    // 60 letters followed by a dot instead of the dash make it try the splits. The colon would
    // stop it early in the full name, so names are also tried without their library.
    expect(() => tryRules(rules, ["Lib:SOT-23", `Lib:${"A".repeat(60)}.`])).toThrow(
      "The rotation correction /^(\\w+)+-$/ takes too long",
    );
  });

  it("are read from the plugin of the board's KiCad, else of the newest", async () => {
    const home = scratch("kicad");
    for (const version of ["8.0", "10.0"]) {
      const folder = join(home, version, "3rdparty/plugins/com_github_JLC-Plugin-for-KiCad");
      mkdirSync(folder, { recursive: true });
      // The table mixes line endings and has a header, a space before the angle and a surplus
      // column. The row without an angle and the one with a broken expression are skipped, which
      // leaves one rule.
      writeFileSync(join(folder, "transformations.csv"), '"Regex","Rotation"\r\n"^SOT", -90,0\n^QFN,\n(,90\n');
    }
    const from = (version: string) => [
      { label: "^SOT", degrees: -90, from: `JLC Fabrication Toolkit table (KiCad ${version})` },
    ];
    // KiCad 8 has a folder of its own. For 9 there is none, so the newest is taken, and versions
    // must compare as numbers: as text, 8.0 would sort after 10.0.
    expect((await pluginTable(JLC, 8, [home]))?.rules).toMatchObject(from("8.0"));
    expect((await pluginTable(JLC, 9, [home]))?.rules).toMatchObject(from("10.0"));
  });
});

it("Python reads the zip", async () => {
  const file = join(scratch("zip"), "a.zip");
  // A zip stores times in steps of two seconds, so 59 comes back as 58. Months count from 0 here
  // and from 1 in Python, hence 2 and 3.
  const mtime = new Date(2026, 2, 7, 13, 45, 59);
  // Covers a path with a backslash, which must become a slash, a name beyond ASCII, and data that
  // is long, tiny or empty.
  const texts = { "gerber\\tôp.gtl": "X1".repeat(500), tiny: "a", empty: "" };
  writeFileSync(
    file,
    await zip(Object.entries(texts).map(([name, text]) => ({ name, data: Buffer.from(text), mtime }))),
  );
  // An independent reader checks the format. Reading each entry also makes Python compare its
  // checksum.
  const script = `import json, sys, zipfile
z = zipfile.ZipFile(sys.argv[1])
print(json.dumps([[i.filename, i.compress_type, i.date_time, z.read(i).decode()] for i in z.infolist()]))`;
  const time = [2026, 3, 7, 13, 45, 58];
  // Method 8 is deflate and 0 is stored: the repeated text shrinks, while a single letter or
  // nothing at all would not.
  expect(JSON.parse(tool("python3", ["-c", script, file]))).toEqual([
    ["gerber/tôp.gtl", 8, time, "X1".repeat(500)],
    ["tiny", 0, time, "a"],
    ["empty", 0, time, ""],
  ]);
});

it("keeps the output folder in the project", () => {
  // The folder is given relative to the board's and comes back relative to the project, with
  // either kind of slash. From `hw`, `..` is the project itself, written as an empty string.
  expect([folderIn(".", "fab/"), folderIn("hw", "..\\out"), folderIn("hw", ".."), folderIn(".", "")]).toEqual([
    "fab",
    "out",
    "",
    "",
  ]);
  // `a/../..` begins inside and ends outside, so the path must be resolved before it is judged. A
  // drive letter counts as outside on any system.
  for (const folder of ["../x", "a/../..", "/tmp", "C:\\x"])
    expect(() => folderIn(".", folder)).toThrow("is outside the project.");
  expect(() => folderIn("hw", "../.git/refs")).toThrow("is git’s own folder.");
});

it("names a file that stands in the order folder’s way", () => {
  // This test's own file is the obstacle, so the text changes with the file's name. A folder that
  // doesn't exist yet is no obstacle: the second call must simply not throw.
  expect(() => checkFolder(import.meta.dirname, "assembly.test.ts/fab")).toThrow("assembly.test.ts is a file");
  checkFolder(import.meta.dirname, "new/fab");
});

describe("the order notes", () => {
  // Made without a board, so fields that the tests don't set have the fab's defaults.
  const seed = seedProfile({ board: null, panelAssembly: "standard" }, JLC).profile;
  // The tests below spread this and change what they are about. It has a fault of the order files,
  // which ends the list of what is missing, and a design in which nothing was found, so a finding
  // added to it comes first.
  const input: NotesInput = {
    target: "board",
    profile: {
      profile: { ...seed, quantity: 20, impedance: true },
      board: {
        ...{
          stackup: { gaps: [{ thickness: 1.51, er: 4.5 }], finish: "Immersion tin" },
          mask: "Blue",
          castellated: true,
          platedEdge: true,
          vias: ["2 only from L1 to L2", "1 filled"],
          finest: "track 0.15 mm; vias 0.5/0.3",
        },
        unprinted: ["R10", "R2"],
      } as BoardFab,
      findings: [],
      sources: [],
    },
    board: { name: "amp", width: 30.004, height: 20 },
    controlled: [
      { id: "gnd", kicad: "Default", target: null, width: null, pair: null, pairs: [], layers: null },
      {
        ...{ id: "rf", kicad: "RF_50", target: { mode: "single", ohms: 50, tolerance: 0.1 } },
        ...{ width: 0.5, pair: null, pairs: [], layers: ["F.Cu"], beside: 0.2, besideMax: 0.585, missed: 58.71 },
      },
      {
        ...{ id: "usb", kicad: "", target: { mode: "diff", ohms: 90, tolerance: 0.15 } },
        ...{ width: null, pair: { width: 0.3, gap: 0.2 }, pairs: [["USB_D+", "USB_D-"]], layers: null },
      },
      // It works however its tracks run.
      {
        ...{ id: "bus", kicad: "RS485", target: { mode: "diff", ohms: 120, tolerance: 0.1 } },
        ...{ width: null, pair: { width: 0.25, gap: 0.28 }, pairs: [["RS485_A", "RS485_B"]], layers: null },
      },
    ],
    namedForOhms: [],
    markers: ["JLCJLCJLCJLC"],
    antennas: [],
    panel: null,
    build: null,
    panelFindings: [],
    files: ["jlcpcb/amp-bom.csv"],
    filesFault: "written before the board’s last change",
    filesChanged: [],
    filesMissing: [],
    otherPlots: [],
    filesElsewhere: [],
    written: null,
    compared: [],
    design: {
      errors: new Map(),
      named: [],
      offTarget: 0,
      overloaded: [],
      shells: [],
      conflicts: 0,
      noPads: { count: 0, refs: [] },
      choices: [],
      questions: [],
      open: 0,
      ofParts: [],
      oldFills: 0,
      mayBeMore: false,
      analyses: [],
      unrun: [],
      unchecked: [],
      unmade: [],
      running: new Set(),
      emerge: true,
    },
    preview: null,
  };

  it("answer the form for a board", () => {
    // Numbers are rounded for reading: 30.004 mm to 30 and 58.71 Ω to 58.7. Lines without a target
    // are left out, references sort by number, and the impedance that was asked for is answered
    // with why two layers can't have it.
    expect(orderNotes(input).text).toBe(`JLCPCB order notes · amp
Fabricator           JLCPCB
Delivery format      Single PCB
Dimensions           30 × 20 mm (the board outline)
Quantity             20
Layers               2
PCB thickness        1.6 mm
Impedance control    Requested, but JLCPCB controls impedance on 4–32 layer boards only
Controlled lines     RF_50 50 Ω ±10%, 0.5 mm wide on F.Cu with ground 0.2 mm beside it, 0.585 mm on its other side (that comes to 58.7 Ω); usb 90 Ω differential ±15%, 0.3 mm wide, 0.2 mm apart; figured on 1.51 mm of εr 4.5
Outer copper weight  1 oz
PCB color            Blue
Castellated holes    Yes
Edge plating         Yes
Finest               track 0.15 mm; vias 0.5/0.3
Vias                 2 only from L1 to L2, 1 filled
Not printed          References that the silkscreen doesn’t show: R2, R10
Order number         Not printed: JLCPCB stopped printing order numbers in May 2026; do not add JLCJLCJLCJLC
PCB assembly         Standard PCBA · top side
Order files          jlcpcb/amp-bom.csv

Before ordering
- Surface finish: not chosen in the profile; the board’s setup asks for Immersion tin.
- Remove JLCJLCJLCJLC from the board: JLCPCB asks that it not be added (P-50).
- Order files: written before the board’s last change; write them again.
`);
  });

  // The second text is what the generic fab's notes say and the third what JLCPCB's say, where the
  // two differ. A finish that JLCPCB's order can't take from the board has to be chosen by the
  // person, while the generic notes may pass it on.
  it.each([
    ["Immersion gold", "Finish unset, board asks for ENIG"],
    ["Hard gold", "Surface finish: Hard gold", "Finish unset, board asks for Hard gold"],
    ["Immersion nickel", "Surface finish: Immersion nickel", "Finish unset, board asks for Immersion nickel"],
    ["User defined", "Finish unset"],
    [null, "Finish unset"],
  ])("tell of the board's %s where the profile has no finish", (finish, generic, jlc = generic) => {
    // Puts together what the notes say of the finish, be it a line of the form or an open
    // question, so that a case can show that it is one and not both.
    const told = (fab: string) => {
      const profile = { ...seed, fab, finish: null };
      const board = { stackup: { gaps: [], finish } } as unknown as BoardFab;
      const { lines, missing } = orderNotes({ ...input, profile: { profile, board, findings: [], sources: [] } });
      const line = lines.flatMap(({ label, value }) => (label === "Surface finish" ? `${label}: ${value}` : []));
      return [...line, ...missing.flatMap(({ short = "" }) => (short.startsWith("Finish") ? short : []))];
    };
    expect([told("generic"), told("jlcpcb")]).toEqual([[generic], [jlc]]);
  });

  it("name what the design's checks and analyses found, and what is not known of it as it is", () => {
    // A verdict without the word "pass" counts as failed here, also one that gives just a figure
    // such as S11. Cases that mean something else override `failed` afterwards.
    const analysis = (setupId: string | null, name: string, status: "fail" | "stale" | "warn", verdict: string) => ({
      kind: setupId ? ("bench" as const) : ("antenna" as const),
      setupId,
      name,
      subject: name,
      failed: !verdict.includes("pass"),
      last: { at: 1, status, verdict },
    });
    // Zero means checked without errors and gives no entry. `null` means that the result isn't
    // known, so the check is listed to be run, and "running" goes into an entry of its own.
    const errors = new Map<DesignCheck, ErrorCount>([
      ["ERC", 0],
      ["DRC", 2],
      ["Layout rules", null],
      ["Impedance", "running"],
    ]);
    // One analysis for each way to be worth telling. SB-2 passed but is out of date, so it is to
    // be run again, whereas AE1 failed before the change and stays a failure.
    const analyses = [
      { ...analysis("SB-1", "Load step", "fail", "1 of 3 fail"), failedWith: "C3 10u" },
      analysis("SB-5", "Bench 5", "fail", "Failed"),
      analysis("SB-2", "Ripple", "stale", "3 pass"),
      analysis(null, "AE1", "stale", "S11 −1.1 dB"),
      { ...analysis(null, "AE2", "warn", "S11 −1.2 dB alone, L2 0R not counted"), failed: false, uncounted: true },
      { ...analysis("SB-6", "LED", "warn", "1 pass · left out: D1 · 1 doubt"), doubted: true },
    ];
    // RF-1 is about the net /ANT, which is one of the antennas below, so the two are told as one.
    const unrun = [
      { kind: "thermal" as const, setupId: "TH-1", name: "Full load" },
      { kind: "antenna" as const, setupId: "RF-1", name: "BLE", subject: "/ANT" },
      { kind: "antenna" as const, setupId: "RF-9", name: "Module", subject: "U2" },
    ];
    // The first word is the antenna's name and the rest are what analyses may call it. AE1 has a
    // result and /ANT has the setup RF-1, which leaves AE3 as the one that nothing covers.
    const antennas = ["AE1 AE1", "/ANT AE4 /ANT", "AE3 AE3 /RF"].map((names) => {
      const [name, ...subjects] = names.split(" ");
      return { name: name!, subjects };
    });
    // A pad of a part that is meant to sit at the board's edge. `partErrors` recognises it, so 1
    // of the DRC's 2 errors is explained and the other isn't.
    const edgePad = kicadFinding("drc", "copper_edge_clearance", ["Pad 2 [GND] of J2 on F.Cu"], { edgePart: "J2" });
    const ofParts = partErrors([edgePad]);
    const design = {
      errors,
      conflicts: 2,
      named: [],
      offTarget: 0,
      overloaded: [],
      shells: [],
      noPads: { count: 0, refs: [] },
      unchecked: [],
      unmade: [],
      choices: [],
      questions: [],
      open: 0,
      ofParts,
      oldFills: 0,
      mayBeMore: false,
      analyses,
      unrun,
      running: new Set<string>(),
      emerge: true,
    };
    const told = { ...input, antennas, design };
    const { missing, text } = orderNotes(told);
    expect(text).toMatch(
      /^Antenna +AE1, \/ANT, AE3: measure resonance and match on a first board before more are made$/m,
    );
    // The order is part of what is tested, as the checks below pick entries by their index. Faults
    // come first, then doubtful results, then what isn't known, what is running and what is to be
    // run.
    expect(missing.slice(0, 10)).toEqual([
      {
        text: "DRC: 2 errors, 1 of them about pads of J2, at the board’s edge by design (Review).",
        short: "DRC: 2 errors · 1 for J2’s edge pads · Review",
        severity: "error",
      },
      {
        text: "The board is connected otherwise than its schematic: 2 warnings of the DRC (Review). Update the board from the schematic in KiCad (F8 in the board editor, opened from the project manager).",
        short: "Connected unlike the schematic · Review",
      },
      {
        text: "Failed: SB-1 Load step, 1 of 3 fail with C3 10u (Simulate).",
        short: "SB-1 failed · 1 of 3 fail · Simulate",
        severity: "error",
      },
      { text: "Failed: SB-5 Bench 5 (Simulate).", short: "SB-5 failed · Simulate", severity: "error" },
      {
        text: "Failed, and not run again since the design or the setup changed: AE1, S11 −1.1 dB (Layout › RF).",
        short: "AE1 failed · S11 −1.1 dB · out of date",
        severity: "error",
      },
      {
        text: "Not judged with its match: AE2, S11 −1.2 dB alone, L2 0R not counted (Layout › RF).",
        short: "AE2 not judged with its match · Layout › RF",
      },
      {
        text: "Passed, with doubts about the result: SB-6 LED, 1 pass · left out: D1 · 1 doubt (Simulate).",
        short: "SB-6 in doubt · Simulate",
      },
      {
        text: "No antenna analysis known: RF-1 BLE and AE3 (Simulate and Layout › RF). The board’s size, ground and thickness can move an antenna’s resonance by over 10%.",
        short: "No antenna analysis: RF-1, AE3",
      },
      {
        text: "Still running when these notes were made: Impedance (Review).",
        short: "Still running: Impedance",
      },
      {
        text: "To run on the design as it is now: Layout rules, SB-2 Ripple and TH-1 Full load (Review and Simulate).",
        short: "To run: Layout rules, SB-2, TH-1",
      },
    ]);
    // Old fills explain 2 of the 3 errors and J2's pad the third. With none left over, the entry
    // loses its severity.
    const onlyOld = { ...design, errors: new Map([["DRC" as const, 3]]), oldFills: 2 };
    expect(orderNotes({ ...told, design: onlyOld }).missing[0]).toEqual({
      text: "DRC: 3 errors, 1 of them about pads of J2, at the board’s edge by design; 2 of them by old zone fills, which are made anew for the order files (Review).",
      short: "DRC: 3 errors · 1 for J2’s edge pads · 2 by old zone fills · Review",
    });
    // The hole is passed twice below and counts as 2, which makes 1 + 2 + 1 = 4 explained errors.
    // The entry still is an error, because the person has to allow or exclude these in KiCad.
    const hole = kicadFinding("drc", "hole_clearance", ["Pad A1 [GND] of J3 on F.Cu", "NPTH pad of J3"]);
    const copper = ["Pad 1 [/ANT] of AE1 on F.Cu", "Segment [<no net>] of AE1 on F.Cu"];
    const ofAll = partErrors([edgePad, hole, hole, kicadFinding("drc", "clearance", copper)]);
    const explained = { ...design, errors: new Map([["DRC" as const, 4]]), ofParts: ofAll };
    expect(orderNotes({ ...told, design: explained }).missing[0]).toEqual({
      text: "DRC: 4 errors, 1 of them about pads of J2, at the board’s edge by design; 2 of them within J3, as the footprint is drawn: where the fab makes such holes, allow them in KiCad (Board Setup › Constraints); 1 of them between AE1’s own copper and its pad, as the footprint draws it: they can be excluded in KiCad (Review).",
      short: "DRC: 4 errors · 1 for J2’s edge pads · 2 for J3’s own holes · 1 for AE1’s own copper · Review",
      severity: "error",
    });
    // Open connections are part of the DRC's count, so they are taken off it: 5 - 5 leaves no
    // other errors to name, 5 - 2 leaves 3.
    const loose = [5, 2].map((open) => ({ ...design, errors: new Map([["DRC" as const, 5]]), open }));
    expect(loose.map((each) => orderNotes({ ...told, design: { ...each, ofParts: [] } }).missing[0]!.text)).toEqual([
      "DRC: 5 unconnected items (Review).",
      "DRC: 3 errors, 2 unconnected items (Review).",
    ]);
    // When the list of errors may have been cut short, the count is a lower bound and has to be
    // told as one.
    const cut = { ...design, errors: new Map([["DRC" as const, 199]]), ofParts: [], mayBeMore: true };
    expect(orderNotes({ ...told, design: cut }).missing[0]!.short).toBe("DRC: at least 199 errors · Review");
    // A check without a judgement is neither passed nor failed and gets its own wording, though
    // the verdict contains "pass".
    const blind = { ...analysis("SB-7", "Corner", "warn", "1 pass · 1 not judged"), unjudged: true };
    expect(orderNotes({ ...told, design: { ...design, analyses: [blind] } }).missing).toContainEqual({
      text: "A check could not be judged: SB-7 Corner, 1 pass · 1 not judged (Simulate).",
      short: "SB-7 not judged · Simulate",
    });
    // An agent can't click through the window, so it is told the tools beside the places. The
    // indices are those of the list above.
    const agents = orderNotes({ ...told, toAgent: true }).missing;
    expect(agents[4]!.text).toContain("(Layout › RF, or em_run)");
    expect(agents[7]!.text).toContain("(Simulate and Layout › RF, or em_run)");
    expect(agents[9]!.text).toContain("(Review and Simulate, or layout_check, sim_run and thermal_run)");
    // What is running now leaves the other entries: RF-1 is no longer without analysis and SB-2 no
    // longer to be run. Each is thus told once.
    const later = orderNotes({ ...told, design: { ...told.design, running: new Set(["RF-1", "SB-2"]) } }).missing;
    expect(later.slice(7, 10).map(({ short }) => short)).toEqual([
      "No antenna analysis: AE3",
      "Still running: Impedance, SB-2, RF-1",
      "To run: Layout rules, TH-1",
    ]);
    // Without EMerge this feed can't be solved, so telling the person to run it would lead
    // nowhere. It gets an entry after the ten others that names what is missing.
    const feed = { kind: "feed" as const, setupId: "RF-2", name: "GNSS", subject: "/GNSS_ANT" };
    const barred = { ...design, unrun: [...unrun, feed], emerge: false };
    expect(orderNotes({ ...told, design: barred }).missing[10]).toEqual({
      text: "Can’t run yet: RF-2 GNSS (Simulate). It needs EMerge, which isn’t installed.",
      short: "Needs EMerge: RF-2",
    });
    // Of a chip antenna neither its body nor a feed into its room without ground can ever be solved.
    const ofBody = [
      { ...feed, setupId: "RF-3", unsolvable: true as const },
      { kind: "antenna" as const, setupId: "RF-4", name: "LoRa", subject: "AE7", unsolvable: true as const },
    ];
    // AE7 comes into the line of antennas to measure through the setup that can't be solved, while
    // the setups' own names stay out of the notes.
    const measured = orderNotes({ ...told, design: { ...barred, unrun: ofBody } });
    expect(measured.text).toMatch(/^Antenna +AE1, \/ANT, AE3, AE7: measure resonance and match/m);
    expect(measured.text).not.toMatch(/RF-[34]/);
    const choices = [{ name: "Bulk capacitor", text: "C1 has X1; chosen: X2" }];
    expect(orderNotes({ ...input, design: { ...input.design!, choices } }).missing[0]).toEqual({
      text: "Bulk capacitor, not as the Brief has it: C1 has X1; chosen: X2 (Brief).",
      short: "Bulk capacitor not as chosen · Brief",
    });
    const unchecked = ["Fits 50 × 30 mm", "No lithium cell"].map((text, i) => ({ id: `REQ-${i + 2}`, text }));
    const questions = [{ id: "Q-1", text: "Which kind of 12 V battery is it?" }];
    expect(orderNotes({ ...input, design: { ...input.design!, questions } }).missing[0]).toEqual({
      text: "Not answered yet: Q-1 “Which kind of 12 V battery is it?” (Brief).",
      short: "Q-1 not answered · Brief",
    });
    const outlived = [{ id: "U3", text: "U3 was A when its power was typed, and is B now." }];
    const hot = { ...analysis("TH-1", "Busy", "warn", "Max 60 °C pass"), kind: "thermal" as const };
    const outdated = [{ ...hot, last: { ...hot.last, outlived } }];
    // The result passed, yet it rests on a part that was replaced since, so it is told
    // nonetheless. It comes before the needs that nothing checks.
    const given = orderNotes({ ...input, design: { ...input.design!, analyses: outdated, unchecked } }).missing;
    expect(given.slice(0, 2).map(({ text }) => text)).toEqual([
      "TH-1 Busy (Simulate): U3 was A when its power was typed, and is B now.",
      "Needs that nothing here checks: REQ-2 “Fits 50 × 30 mm” and REQ-3 “No lithium cell” (Brief). Compare the design with them yourself.",
    ]);
    // Here the verdict has no "pass" and `failed` is set by hand, so it is the status alone that
    // makes it a warning.
    const warm = { ...hot, last: { ...hot.last, verdict: "Max 106 °C" }, failed: false };
    const hit = { rule: "LW-601", severity: "warning", target: "VBUS", text: "", at: null, waived: null } as const;
    // VIN is waived under one rule but counts through its pour, which has the net in `on`. The
    // drop on A isn't about a track that is too small and stays out. Of the two places where mask
    // alone insulates, the metal shell is told and the crystal isn't.
    const hits = [
      hit,
      { ...hit, rule: "LW-608", target: "VIN", waived: "LD-1" },
      { ...hit, target: "A drop", on: "A" },
      { ...hit, target: "VIN pour", on: "VIN" },
      { ...hit, rule: "LW-607", target: "the metal shell of J5", names: ["VIN"] },
      { ...hit, rule: "LW-607", target: "crystal Y1", names: ["SDA"] },
    ];
    const ofLayout = { overloaded: overloadedNets(hits), shells: netsUnderShells(hits) };
    const warned = { ...input.design!, analyses: [warm], ...ofLayout };
    expect(orderNotes({ ...input, design: warned }).missing.slice(0, 3)).toEqual([
      {
        text: "Tracks, vias or pours too small for the recorded currents: VBUS, VIN (Review).",
        short: "Too thin for its current: VBUS, VIN · Review",
      },
      {
        text: "Only solder mask keeps VIN off the metal shell of J5 (Review). Draw the tracks there anew, round it.",
        short: "VIN under the metal shell of J5 · Review",
      },
      { text: "With a warning: TH-1 Busy, Max 106 °C (Simulate).", short: "TH-1 warns · Max 106 °C · Simulate" },
    ]);
    // The two pins differ just in their state. Only the one that is elsewhere gets into the text,
    // with the net it is on.
    const pin = { spec: "U1.3", ref: "U1", pin: "3", state: "elsewhere" as const, net: "/SCL" };
    const unmade = [
      { name: "SDA", note: null, state: "partial" as const, pins: [{ ...pin, state: "ok" as const }, pin] },
    ];
    expect(orderNotes({ ...input, design: { ...input.design!, unmade } }).missing[0]).toEqual({
      text: "Planned, and otherwise in the schematic: SDA (U1.3 is on /SCL instead) (Nets). Mend the schematic or the plan.",
      short: "SDA not as planned · Nets",
    });
    // As the impedance check found them, which warns of a line that is off by less than twice its tolerance.
    const off = (line: string, more: object = {}) => ({
      severity: "warning" as const,
      line,
      text: "",
      at: null,
      ...more,
    });
    // B has a warning and this error. It must be counted as an error and not a second time as a
    // line outside its tolerance.
    const far = off("B", { severity: "error", fault: "far-off" });
    const found = [off("A"), off("A"), off("B"), far, off("C"), off("D", { fault: "cut-by-pads" }), off("board")];
    const waived = { also: "impedance", target: "C", severity: "warning", waived: "It is short." } as RuleHit;
    const { offTarget } = impedanceFaults(found, [waived]);
    // A counts once although it is found twice, and C makes 2. D has a fault of another kind and
    // "board" is no line. With C waived, as above, 1 is left.
    expect(impedanceFaults(found, null)).toEqual({ errors: 1, offTarget: 2 });
    expect(orderNotes({ ...input, design: { ...input.design!, offTarget } }).missing[0]).toEqual({
      text: "Impedance: 1 line outside the tolerance (Review).",
      short: "Impedance: 1 line outside the tolerance · Review",
    });
    // No update of the board gives a footprint a pad.
    const unpadded = { ...design, conflicts: 0, noPads: { count: 1, refs: ["J701"] } };
    expect(orderNotes({ ...told, design: unpadded }).missing[1]).toEqual({
      text: "No pad for 1 connected pin of J701: the footprint lacks it (Review). Choose another footprint, unless other pads of the part have the net.",
      short: "No pad for 1 connected pin of J701 · Review",
    });
    expect(orderNotes({ ...input, design: null }).missing[0]!.text).toContain("can’t be read");
    // The DRC's errors hold the open connections of the order files, too.
    const unrouted = veskFinding("F-unrouted", "outputs", "warning", "Open: A");
    const written = { findings: [unrouted], placements: 1 } as unknown as OrderFilesResult;
    // With one open connection in the DRC's count, the same thing from the order files would be
    // told twice, so it is dropped. With none there, the files' finding is all there is and must
    // stay.
    const isAsked = [1, 0].map((open) => {
      const { missing } = orderNotes({ ...input, written, filesFault: null, design: { ...design, open } });
      return missing.some(({ text }) => text === "Open: A");
    });
    expect(isAsked).toEqual([false, true]);
    expect(orderNotes({ ...input, controlled: null }).missing[0]!.short).toBe("Controlled lines unknown");
    const target = { mode: "diff", ohms: 90, tolerance: 0.15 } as const;
    const line = { label: "D+/D-", nets: ["D+", "D-"], pair: null, target, cls: "90Ohm-diff", gap: null };
    const named = { ...input, controlled: [], design: { ...design, named: [line] } };
    expect(orderNotes(named).lines.map(({ short }) => short)).toContain("90Ohm-diff 90 Ω differential ±15%");
    // A `false` that was merely taken over from the board is no answer, and the notes ask. From
    // the profile it is a person's decision. Four layers are set because JLCPCB controls no
    // impedance on two.
    const answered = (from: "board" | "profile", order: NotesInput = named) => {
      const sources = [{ field: "impedance" as const, from, text: "" }];
      const profile = { ...input.profile, profile: { ...seed, layers: 4, impedance: false }, sources };
      const { lines, missing } = orderNotes({ ...order, profile });
      const answer = lines.find(({ label }) => label === "Impedance control")?.value;
      return [answer, missing.find(({ short }) => short === "Impedance control unset")?.text];
    };
    const open = "ot chosen in the profile, though net classes ask for an impedance";
    // Leaves out the first letter, which is large in the form's line and small in the list of what
    // is missing.
    expect(answered("board")).toEqual([`N${open}`, `Impedance control: n${open}: 90Ohm-diff 90 Ω differential ±15%.`]);
    // Nothing has been measured yet.
    expect(answered("board", { ...input, controlled: [], namedForOhms: ["85R"] })[1]).toMatch(/impedance: 85R\.$/);
    const ordered = { ...input.profile, profile: { ...seed, layers: 4, impedance: true } };
    // `null` means that the lines named for an impedance could not be measured yet, so what is
    // ordered is unknown. An empty list means that they were, and that there are none.
    const lacksLines = [null, []].map((named) => {
      const order = { ...input, controlled: [], namedForOhms: ["85R"], profile: ordered, design: { ...design, named } };
      return orderNotes(order).missing.some(({ short }) => short === "Controlled lines unknown");
    });
    expect(lacksLines).toEqual([true, false]);
    // A class counts through a direct assignment or through a pattern. 85R has neither, so it is
    // left out even though it is defined, as is the default class.
    const net_settings = {
      classes: ["Default", "50R", "85R", "90R"].map((name) => ({ name })),
      netclass_assignments: { "/RF": ["50R"] },
      netclass_patterns: [{ pattern: "USB*", netclass: "90R" }],
    };
    expect(givenClasses({ net_settings }), "those that some net has").toEqual(["50R", "90R"]);
    // CAN works whatever its lines measure, as the plan has it.
    const can = { ...input.controlled![0]!, kicad: "CAN_120R", pairs: [["CAN_H", "CAN_L"] as [string, string]] };
    // The class is named for an impedance, but the plan has it without a target, so it must not
    // make the notes ask.
    const free = { ...input, controlled: [can], namedForOhms: ["CAN_120R"] };
    const orders = [answered("profile"), answered("board", { ...input, controlled: [] }), answered("board", free)];
    expect(orders).toEqual(orders.map(() => ["No", undefined]));
  });

  it("advise nobody to write over files that Vesk did not write", () => {
    // All the files differ from what Vesk recorded. The fault is cleared, or the advice to write
    // them again would come from there.
    const theirs = { ...input, filesFault: null, filesChanged: input.files };
    expect(orderNotes(theirs).missing.at(-1)!.text).toBe(
      "Order files: made elsewhere, copied or changed by hand, so Vesk can’t tell whether they are of this board: jlcpcb/amp-bom.csv. Write them again, which puts these into the trash first, or check them yourself.",
    );
    // A copied project has no record of them, and an agent's write would be refused.
    expect(orderNotes({ ...theirs, toAgent: true, written: null }).missing.at(-1)!.text).toMatch(
      /Only the person can replace them, and is asked first; or name another folder, or check them yourself\.$/,
    );
  });

  it("describe the panel that is ordered, and tell when a newer one was built", () => {
    const settings = defaultSettings({ width: 30, height: 30 }, JLC);
    const features = { tabs: 12, mouseBites: 96, vcuts: 0, fiducials: 6, toolingHoles: 3, toolingDrill: 1.152 };
    const summary = {
      boards: 6,
      width: 94,
      height: 76,
      rails: "",
      fiducialCopper: 1,
      fiducialOpening: 2,
      footprints: 0,
      ...features,
    };
    // The last has a short text and a severity of its own, and it has to reach the list of open
    // points. The one about holes must not.
    const findings = [
      finding(JLC, "P-34", "settings", "Holes."),
      finding(JLC, "P-21", "settings", "Tabs."),
      finding(JLC, "P-40", "plan", "The panel is too large.", "warning", "Panel 342×253"),
    ];
    // B2 is the last build and B1, below, the saved one that the files are of. The notes must
    // describe B1 and say that B2 isn't in the order.
    const made = { id: "B2", at: 0, key: "", kikit: "1.8.1", kicad: "9.0.0", seconds: 1, drc: null, log: null };
    const lastBuild: PanelBuild = { ...made, ok: true, sourceSha: "a", settings, summary, findings, files: {} };
    const panel = { settings, plan: null, lastBuild, buildCurrent: true, boardSha: "a" };
    const of = { buildId: "B1", sourceSha: "a", saved: true };
    const build = { ...of, summary, settings, edited: false, otherRules: false, otherVesk: false };
    const ordered = { ...input, target: "panel" as const, panel, build, panelFindings: findings };
    const { lines, confirm, missing } = orderNotes(ordered);
    // A panel holds 6 boards, so 20 boards need 4 panels, which makes 24. The finest features take
    // in the panel's own holes as well, since the fab drills those too.
    expect(Object.fromEntries(lines.map(({ label, value }) => [label, value]))).toMatchObject({
      "Delivery format": "Panel by Customer · 6 boards (2 × 3)",
      Quantity: "4 panels (24 boards; profile: 20 boards, rounded up to whole panels)",
      "Tooling holes": "In the file (3 × 1.152 mm NPTH): added by customer",
      Finest: "track 0.15 mm; vias 0.5/0.3; the panel's own holes from 0.5 mm",
      Remark: "Panel by customer: rails, fiducials, tooling holes and mouse bites are in the Gerbers; do not add.",
    });
    expect(confirm.map(({ short }) => short)).toEqual(["Tooling holes", "Panel CPL"]);
    expect(missing[0]).toEqual({
      text: "The order files and these notes are of the saved panel (build B1), not of build B2. Save that build to order it.",
      short: "Last build not saved",
    });
    expect(missing).toContainEqual({ text: "The panel is too large.", short: "Panel 342×253" });
    expect(missing.map(({ text }) => text)).not.toContain("Holes.");
    // The findings were made for the panel before its edit. They may no longer hold, so the text
    // says so in place of a short form.
    const edited = orderNotes({ ...ordered, build: { ...build, edited: true } }).missing;
    expect(edited).toContainEqual({ text: "Before the panel was edited: The panel is too large." });
    // Scoring depends on the thickness that is ordered, not on the one the board file gives: 0.4
    // mm is too thin for V-cuts, 1.6 mm isn't.
    const scored = [0.4, 1.6].map((thickness) => {
      const profile = { ...input.profile, profile: { ...input.profile.profile, thickness } };
      const cut = { ...build, summary: { ...summary, vcuts: 3 } };
      return orderNotes({ ...ordered, profile, build: cut }).missing.filter(({ short }) => short?.startsWith("V-cuts"));
    });
    expect(scored, "whatever the board's own thickness is").toEqual([
      [expect.objectContaining({ severity: "error" })],
      [],
    ]);
  });
});

it("tells what an older version found by the schematic from what is wrong with the order files themselves", async () => {
  const home = scratch("home");
  const error = (rule: string, text: string): FabFinding => ({ severity: "error", stage: "outputs", rule, text });
  const own = error("F-mpn", "Not assembled, no MPN: R3.");
  // Two of these have the rule F-mpn like the order files' own finding, so the rule alone can't
  // separate them and the text has to.
  const bySchematic = [
    error("F-number", "Ordered as X1, but drawn as 47K: R3."),
    error("F-mpn", "X1 is ordered for different values: 10k (R1), 47k (R2)."),
    error("F-mpn", "X1 is used with different values (10k, NTC): R1, R2."),
  ];
  // Stored without `compared`, as a record from before there was such a field. Reading it has to
  // fill the field from the findings.
  keepWritten(home, "p", "board", { answer: { findings: [own, ...bySchematic] } } as WrittenOrder);
  const read = await readWritten(home, "p", "board", home);
  expect(read).toEqual({ answer: { findings: [own] }, compared: bySchematic });
});

it("knows the order files that a write which was cut off has left, and what was there before", async () => {
  // Also the order in which `put` writes them, so a count of 1 means that just the zip was
  // written.
  const names = ["a.zip", "a.csv", "gerber/a.gbr"];
  const order = (by: string) => {
    // These are hashes of the same texts that `put` writes, so a file on the disk can be matched
    // to the old or the new order.
    const ours = Object.fromEntries(names.map((name) => [name, sha256(`${by} ${name}`)]));
    const files = { "a.zip": ours["a.zip"], "a.csv": ours["a.csv"] };
    return { answer: { findings: [] }, compared: [], sourceSha: by, files, ours } as unknown as WrittenOrder;
  };
  // Each row gives what was there before, how many new files came to the disk before the end, and
  // what must be found. With none, the old order still stands. With all three, the new one is
  // complete though its record was never kept. In between it is cut off.
  for (const [before, written, left] of [
    ["old", 0, { sourceSha: "old" }],
    ["old", 1, { sourceSha: "new", cutOff: true }],
    ["old", 3, { sourceSha: "new" }],
    [null, 0, null],
    [null, 2, { sourceSha: "new", cutOff: true }],
  ] as const) {
    const [home, root] = [scratch("home"), scratch("order")];
    const put = (by: string, count: number) => {
      mkdirSync(join(root, "gerber"), { recursive: true });
      for (const name of names.slice(0, count)) writeFileSync(join(root, name), `${by} ${name}`);
    };
    if (before) {
      put(before, 3);
      keepWritten(home, "p", "board", order(before));
    }
    const files = order("new").ours!;
    // The note is made before the first file is written, and the throw stands for a process that
    // ends midway. Until the record is kept, readers must go on getting the old one, or nothing if
    // there was none.
    const cut = withNote(home, "p", "board", { order: order("new"), files }, async () => {
      put("new", written);
      expect((await readWritten(home, "p", "board", root))?.sourceSha, "while it is written").toBe(before ?? undefined);
      throw new Error("killed");
    });
    await expect(cut).rejects.toThrow("killed");
    const found = await lastWritten(home, "p", "board", root, fabOf("generic"));
    if (left === null) expect(found).toBeNull();
    else expect(found).toMatchObject({ ...left, changed: [] });
    // Checked by itself because the match above ignores further fields: an order that is complete
    // must not be marked as cut off.
    expect(found?.cutOff).toBe(left && "cutOff" in left ? true : undefined);
    // With an older order all three files exist, perhaps as a mixture: after one write the zip is
    // new and the other two are old. Vesk must know each of them as its own, or it would take them
    // for someone else's.
    const there = names.slice(0, before ? 3 : written);
    const ours = await writtenFiles(home, "p", root);
    expect(there.map((name) => ours[name])).toEqual(there.map((name) => sha256(readFileSync(join(root, name)))));
  }
});

it("tells of parts that can't come to the board for lack of a footprint to choose one first", async () => {
  const parts = ["R:R_0603", "", ""].map((footprint, i) => ({
    ...{ ref: `R${i + 1}`, value: "1k", footprint, sheet: null, fields: {} },
  }));
  // `refs` are the parts that are on the board already, so the finding is about the others. What
  // comes before the first colon is cut away.
  const advised = async (...refs: string[]) => {
    const design = { refs, placed: [], fab: fabOf("generic"), bare: false, given: () => new Map() };
    const [found] = await bySchematic({ ...design, netlist: { parts } } as unknown as Parameters<
      typeof bySchematic
    >[0]);
    return found!.text.replace(/^.*?: /, "");
  };
  const update = "Update the board from the schematic in KiCad, or have an agent sync it.";
  // If some of the missing parts lack a footprint, those are named. If all do, the names would
  // only be repeated, and if none does, the advice falls away.
  expect(await advised()).toBe(`R1, R2, R3. Choose footprints in the schematic first for R2, R3. ${update}`);
  expect(await advised("R1", "R3")).toBe(`R2. Choose footprints in the schematic first. ${update}`);
  expect(await advised("R2", "R3")).toBe(`R1. ${update}`);
});

it("asks for the numbers that nobody has given, and for the board's update where the schematic has them", () => {
  // R1 has a number, R2 has one but isn't fitted, R3 is neither numbered nor fitted, and R4 just
  // lacks a number. On the board none of them has any.
  const all: Record<string, string>[] = [{ MPN: "X1" }, { MPN: "X2", Note: "DNP" }, { Note: "DNP" }, {}];
  const drawn = all.map((fields, i) => {
    const one = { ref: `R${i + 1}`, value: "1k", footprint: "", sheet: null, fields };
    return { ...one, ...unfittedBy(false, one.value, one.fields) };
  });
  const onBoard = boardParts(placed(drawn.map(({ ref }) => part(ref, {}))));
  // Only R1 is behind, since R2's number isn't needed. R4 is the one to ask a number for, as R1
  // has it in the schematic and R3 won't be bought.
  expect(numbersBehind(drawn, onBoard, fabOf())).toMatchObject([{ severity: "error", refs: ["R1"] }]);
  expect(numberless(drawn, onBoard, fabOf()).map(({ ref }) => ref)).toEqual(["R4"]);
});

it("says of parts that the schematic lacks that they would be bought, unless their references keep them out", async () => {
  // Of the board's parts the schematic has C1 alone. R9 would be bought without being in the
  // design, while `R?` has no proper reference and so doesn't get into the BOM.
  const netlist = { parts: [{ ref: "C1", value: "1u", footprint: "", sheet: null, fields: {} }] };
  const onBoard = boardParts(placed(["C1", "R9", "R?"].map((ref) => part(ref, { MPN: "X1" }))));
  const order = { netlist, refs: ["C1"], placed: onBoard, fab: fabOf(), bare: false, given: () => new Map() };
  const shorts = (await bySchematic(order as unknown as Parameters<typeof bySchematic>[0])).map(({ short }) => short);
  expect(shorts).toContain("Not in the schematic: R9");
});

it("keeps a holder's number when its fuse gets another value, but not that of a fuse in its holder", async () => {
  // The number was given when the fuse was 10A and the value is 7.5A now. No finding means that
  // the number still counts as right.
  const isKept = async (number: string, name: string) => {
    const fuse = part("F1", { MPN: number, value: "7.5A", name });
    return (await ofValues([fuse], [], new Map([["F1 MPN", [number, "10A"]]]))).length === 0;
  };
  expect(await isKept("3568", "Fuse_1812")).toBe(false);
  // The footprint is a holder's and has this very number in its name, so the number buys the
  // holder, which takes either fuse. In the next case the footprint is a holder's too, but the
  // number is the fuse's and has to change with the value.
  expect(await isKept("0031.8201", "Fuseholder_Cylinder-5x20mm_Schurter_0031_8201_Horizontal_Open")).toBe(true);
  expect(await isKept("0154010.DRT", "Fuseholder_Littelfuse_Nano2_154x")).toBe(false);
});

it("tells which zones the order files have otherwise than the board", () => {
  // Areas of the board's fills and of the order's. GND on the front differs by 0.9 of 1000 mm² and
  // +5V by 0.5 mm², both too little to tell. A zone that one side lacks counts as 0 there.
  const was = new Map(Object.entries({ "GND F.Cu": 1000, "GND B.Cu": 1000, "+5V F.Cu": 4, "VBAT F.Cu": 20 }));
  const is = new Map(Object.entries({ "GND F.Cu": 1000.9, "GND B.Cu": 900, "+5V F.Cu": 4.5, "VIN F.Cu": 30 }));
  const told = (gap: number | null) => filledAnew(was, is, gap)[0]!.text;
  expect(told(null)).toContain(": GND B.Cu 1000 → 900 mm², VBAT F.Cu 20 → 0 mm², VIN F.Cu 0 → 30 mm². Fill them in");
  // Given a gap, the advice changes: the copper-to-edge rule has to be set first, or filling the
  // zones in KiCad would give the old areas again.
  expect(told(0.25)).toContain("mm². Set the copper-to-edge rule in KiCad to 0.25 mm first");
  expect(filledAnew(was, was, null)).toEqual([]);
});
