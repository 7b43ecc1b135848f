/*
 * Checks what the hub concludes about a single candidate part: whether its figures meet a need,
 * what its package name implies, which symbols and placed parts belong to it, and what its sources
 * prove. The small functions are tested with tables of names and numbers. The long test then runs
 * checkCandidate against a hand-made environment, where stubs answer for the library index, the
 * datasheets and the made parts, so that each note can be traced to one piece of that data.
 */
import {
  type CandidateCheckEnv,
  checkCandidate,
  packageMount,
  packageSize,
  placedRefs,
} from "@gavrovesk/hub/brief/checks";
import type { UsedRow } from "@gavrovesk/hub/brief/checks/env";
import { isVariant } from "@gavrovesk/hub/brief/checks/mpn";
import { checkNeed } from "@gavrovesk/hub/brief/units";
import type { CandidateSpec, FunctionNeed } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { expect, test } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { libTable, put } from "../library/fixtures.js";
import { briefOf, part } from "./briefs.js";

/**
 * Goes through the real operations, so the candidate has all the defaults that a stored one would
 * have.
 */
const candidate = (mpn: string, more?: Partial<BriefOp<"candidate">>) =>
  briefOf({ op: "function", id: "ldo", name: "x" }, part(mpn, more)).candidates[0]!;

// The third column is true or false only if the figures settle the question, and null if they do
// not. A lone maximum may be a limit that must not be reached: 36 V without a remark does not
// prove 32 V, but the same figure noted as a rating does. An absolute maximum can only disprove,
// as 16 V does for a need of 20 V. Units are converted first, so 0.6 A just meets 600 mA.
test.each<[Partial<FunctionNeed>, Partial<CandidateSpec>, boolean | null, string]>([
  [{ op: "covers", min: 9, max: 36 }, { min: 4.5, max: 40, page: 3 }, true, "V_IN covers 9–36 V (4.5–40 V, p. 3)"],
  [{ op: "covers", min: 9, max: 36 }, { min: 4.5, max: 30 }, false, "V_IN 4.5–30 V; needs 9–36 V"],
  [
    { op: "covers", min: 9, max: 36 },
    { min: 4.5, max: 40, text: "absolute maximum" },
    null,
    "V_IN: 4.5–40 V, absolute maximum, not a working range; not enough to check V_IN covers 9–36 V",
  ],
  [
    { op: "covers", min: 9, max: 36 },
    { max: 40 },
    null,
    "V_IN: rated up to 40 V; not enough to check V_IN covers 9–36 V",
  ],
  [
    { op: ">=", min: 600, unit: "mA" },
    { max: 0.6, unit: "A", page: 2 },
    true,
    "V_IN ≥ 600 mA: rated up to 0.6 A (p. 2)",
  ],
  [{ op: ">=", min: 20 }, { max: 16, text: "abs max" }, false, "V_IN rated up to 16 V, abs max; needs ≥ 20 V"],
  [{ op: ">=", min: 32 }, { max: 36 }, null, "V_IN: ≤ 36 V, not noted as a rating; not enough to check V_IN ≥ 32 V"],
  [{ op: ">=", min: 32 }, { max: 36, text: "rating" }, true, "V_IN ≥ 32 V: rated up to 36 V, rating"],
  [{ op: ">=", min: 28 }, { min: -36, max: 36 }, true, "V_IN ≥ 28 V (-36–36 V)"],
  [{ op: ">=", min: 24 }, { min: 3, max: 28 }, true, "V_IN ≥ 24 V (3–28 V)"],
  [{ op: "<=", max: 5 }, { min: 6, max: 28 }, false, "V_IN 6–28 V; needs ≤ 5 V"],
  [{ op: "<=", max: 1, unit: "kohm" }, { min: 1, max: 1000, unit: "\u2126" }, true, "V_IN ≤ 1 kohm (1–1000 \u2126)"],
  [
    { op: ">=", min: 250, unit: "kbit/s" },
    { max: 5, unit: "Mbit/s", text: "rating" },
    true,
    "V_IN ≥ 250 kbit/s: rated up to 5 Mbit/s, rating",
  ],
  [{ op: ">=", min: 500, unit: "kSPS" }, { min: 1, unit: "MSPS" }, true, "V_IN ≥ 500 kSPS: rated from 1 MSPS"],
  [{ op: "<=", max: 1 }, { typ: 0.5 }, null, "V_IN: 0.5 V typical only; not checked against V_IN ≤ 1 V"],
  [{ op: "<=", max: 1 }, { max: 1, unit: "A" }, null, "V_IN: ≤ 1 A; not comparable with V_IN ≤ 1 V"],
  [{ op: "<=", max: 1 }, { param: "Vout", max: 1 }, null, "V_IN: not stated"],
])("the need %j against %j", (need, spec, ok, text) => {
  const blank = { min: null, max: null, unit: "V", text: null };
  // The spec is called "vin" and the need "V_IN": names must match without regard to case and
  // underscores. The row is spread last, so it can replace the name and the default unit V.
  const specs = [{ param: "vin", typ: null, page: null, ...blank, ...spec }];
  expect(checkNeed({ param: "V_IN", op: null, ...blank, ...need }, specs)).toEqual({ param: "V_IN", ok, text });
});

// For an error the distance from zero counts, not the signed value: -2 to 0.5 stays below 1 but is
// off by up to 2, so it fails a limit of 1%.
test.each<[Partial<CandidateSpec>, boolean]>([
  [{ min: -2, max: 0.5 }, false],
  [{ min: -0.8, max: 0.5 }, true],
  [{ min: 0.2, max: 0.5 }, true],
])("an error of %j is 1%% at most: %s", (spec, ok) => {
  const blank = { param: "Accuracy", unit: "%", text: null };
  const need = { ...blank, op: "<=" as const, min: null, max: 1 };
  expect(checkNeed(need, [{ ...blank, min: null, max: null, typ: null, page: null, ...spec }])?.ok).toBe(ok);
});

test("a figure that is called a rating is one", () => {
  // The text is null, so only the name V_rated can mark 50 V as a rating. Without that mark a lone
  // maximum in volts would leave the answer open.
  const blank = { min: null, unit: "V", text: null };
  const spec = { ...blank, param: "V_rated", max: 50, typ: null, page: null };
  expect(checkNeed({ ...blank, param: "Vrated", op: ">=", min: 32, max: null }, [spec])?.ok).toBe(true);
});

// Digits that belong to the package family are not a pin count: SOT-23 has 3 pins and SC-70 gives
// none. The exposed pad in QFN-24-1EP is not added to the 24.
test.each([
  ["QFN-24-1EP 4x4 mm P0.5", 24, 0.5, "smd"],
  ["TSSOP20, 0.65 mm pitch", 20, 0.65, null],
  ["SOT-23", 3, null, "smd"],
  ["SOT-23-6", 6, null, "smd"],
  ["SOT23-6L", 6, null, null],
  ["SOT-23 (5)", 5, null, "smd"],
  ["5-pin SOT-23", 5, null, "smd"],
  ["SC-70", null, null, "smd"],
  ["PDIP-8", 8, null, "tht"],
])("the package %s", (name, pins, pitch, mount) => {
  expect([packageSize(name), packageMount(name)]).toEqual([{ pins, pitch }, mount]);
});

// A lower-case x in a symbol's name stands for characters that vary, as in STM32G0B1KBTxN and its
// T6N part. Voltage and packing suffixes may differ too, but an extra digit makes another chip:
// TPS5430 is not TPS54302.
test.each([
  ["LM2596S-5", "LM2596S-ADJ", true],
  ["STM32G0B1KBTxN", "STM32G0B1KBT6N", true],
  ["ESP32-S3-WROOM-1", "ESP32-S3-WROOM-1-N8R2", true],
  ["MCP2515-xST", "MCP2515T-I/ST", true],
  ["SHT4x", "SHT40-AD1B-R2", true],
  ["VL53L1CXV0FY1", "VL53L1CXV0FY/1", true],
  ["TJA1051T-3", "TJA1051T/3,118", true],
  ["ATxmega32x4", "AT24C02", false],
  ["STM32F103C8Tx", "STM32F407VGT6", false],
  ["ESP32-C3-WROOM-02", "ESP32-S3-WROOM-1", false],
  ["SN74HC00", "SN74HC595D", false],
  ["TPS5430DDA", "TPS54302DDCR", false],
  ["TPS5430", "TPS54302", false],
  ["MSP430F5529", "MSP430G2553", false],
])("the symbol %s and the part %s are variants of one chip: %s", (name, mpn, are) => {
  expect(isVariant(name, mpn)).toBe(are);
});

test("the design's parts that are a candidate", () => {
  const parts: { ref: string; value: string; fields: Record<string, string> }[] = [
    { ref: "U10", value: "TI LM2675MX-3.3/NOPB", fields: {} },
    { ref: "U2", value: "Buck", fields: { "Mfr. PN": "926-LM2675MX-3.3" } },
    { ref: "U3", value: "Other", fields: { LCSC: "C100" } },
    { ref: "R1", value: "4k7", fields: { LCSC: "c100" } },
    { ref: "R2", value: "4.7k", fields: {} },
    { ref: "R3", value: "4.7k", fields: { MPN: "OTHER" } },
  ];
  // U2 comes before U10 because references are sorted by number. A maker's name, a /NOPB ending or
  // a distributor's prefix does not hide the part number. U3 has the right LCSC number but another
  // value, and is left out.
  expect(placedRefs(candidate("LM2675MX-3.3", { lcsc: "C100" }), parts)).toEqual(["U2", "U10"]);
  // 4k7 and 4.7k are the same value. R3 has that value too, but its own MPN names another part and
  // wins.
  expect(placedRefs(candidate("RC0603", { lcsc: "C100", value: "4.7k" }), parts)).toEqual(["R1", "R2"]);
});

test("what earlier boards, a datasheet and a made part say of a candidate", async () => {
  const root = scratch();
  put(root, { "fp-lib-table": libTable("fp", { Some: "some.pretty" }) });
  const row = (folder: string, more: Partial<UsedRow>): UsedRow => ({
    ...{
      path: `/boards/${folder}/a.kicad_sch`,
      folder,
      libId: "Old:Buck",
      value: "",
      footprint: "",
      lcsc: "",
      mpn: "",
      refs: ["U1"],
      at: 1,
    },
    ...more,
  });
  // The stub returns these rows whatever it is asked, so sorting them is left to the check: two
  // exact matches on one board, one part that shares only the LCSC number, and one variant.
  const rows = [
    row("lamp", { value: "LM2675MX/NOPB", lcsc: "C222" }),
    row("lamp", { mpn: "926-LM2675MX", refs: ["U2"], at: 5 }),
    row("fan", { value: "NE555", lcsc: "C111" }),
    row("pump", { value: "LM2675-5.0" }),
  ];
  const pins = (count: number, each: (n: number) => string) =>
    Array.from({ length: count }, (_, i) => each(i + 1)).join(" ");
  const env: CandidateCheckEnv = {
    root,
    folder: root,
    kicad: null,
    index: {
      usedByPart: () => rows,
      usedSymbolFor: () => ({
        text: `(symbol "Buck" (symbol "Buck_1_1" ${pins(14, (n) => `(pin (number "${n}"))`)}))`,
      }),
      usedFootprints: () => [],
      searchSymbols: () => [],
      searchFootprints: () => ["Some", "Elsewhere"].map((lib) => ({ lib, name: "SOIC-8", pads: 8 })),
      symbolsStartingWith: () => [],
    },
    datasheets: { "mpn:LM2675MX": "d1" },
    made: async () => ({
      symbol: null,
      footprint: { id: "Made:X", text: `(footprint "X_P0.5mm" ${pins(2, (n) => `(pad "${n}" smd)`)})` },
    }),
    vars: async () => new Map(),
    sheets: {
      // Page 1 has the number, but the ordering pages 2 and 3 take precedence. On page 2 it runs
      // on into another letter, so page 3 is the answer.
      index: async () => ({
        text: true,
        pageText: ["lm2675mx lm2675mx", "LM2675MXA", "LM2675MX-3"],
        sections: [{ section: "ordering information", pages: [2, 3] }],
      }),
    },
  };
  const check = await checkCandidate(
    candidate("LM2675MX", { symbol: "Old:Buck", part: "p", lcsc: "C111", package: "SOIC-8 P1.27" }),
    env,
  );
  // Both lamp rows merge into one entry with the references of both and the later time, 5. The
  // pump's LM2675-5.0 is only similar.
  expect(check).toMatchObject({
    evidence: "verified",
    symbol: { state: "past-board", pins: 14 },
    footprint: { state: "made", pads: 2, mount: "smd", model: "none" },
    used: [{ folder: "lamp", refs: ["U1", "U2"], at: 5, lcsc: "C222", by: "mpn", match: "exact" }],
    similar: [{ folder: "pump", mpn: "LM2675-5.0" }],
    datasheet: { state: "cached", mpnPage: 3, match: "exact" },
  });
  // The symbol has pins 1 to 14 and the made footprint pads 1 and 2, so 12 pins lack a pad: eight
  // are listed and "+4" stands for the rest. The 0.5 mm pitch comes from the footprint's name.
  expect(check.notes.map(({ text }) => text)).toEqual([
    "Pins 3, 4, 5, 6, 7, 8, 9, 10 +4 of Old:Buck have no pad on Made:X.",
    "Package SOIC-8 P1.27, footprint has 2 pads.",
    "Package pitch 1.27 mm, footprint 0.5 mm.",
    "C111 is NE555 on fan (U1).",
    "Earlier boards use LCSC C222 for this part.",
    "MPN field may hold a Mouser number: 926-LM2675MX (lamp).",
  ]);

  // An empty file is enough: a local datasheet counts as linked once it exists, while a path to
  // nothing leaves the candidate without evidence.
  put(root, { "docs/there.pdf": "" });
  const filed = (datasheet: string) => checkCandidate(candidate("NEW1", { datasheet }), env);
  expect(await filed("docs/there.pdf")).toMatchObject({ evidence: "linked", datasheet: { state: "linked" } });
  expect(await filed("docs/nowhere.pdf")).toMatchObject({ evidence: "none", datasheet: { state: "none" } });

  const bare = await checkCandidate(candidate("296-1-ND", { package: "SOIC-8" }), env);
  // The search offers SOIC-8 from two libraries, but only Some is in the project's table, so only
  // that one can be suggested.
  expect(bare).toMatchObject({
    evidence: "none",
    footprint: { suggest: ["Some:SOIC-8"] },
    distributor: "MPN looks like a Digi-Key number",
  });
  expect(bare.notes.at(-1)?.text).toBe("From memory only: no source.");
});
