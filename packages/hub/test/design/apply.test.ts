/*
 * Checks how a kept tuning, matching or keepout result becomes a plan of edits for the board or
 * the schematic. A source first goes through parseApplySource, which refuses malformed requests,
 * and then through applyPlan, which looks up the result and refuses it if it is absent, out of
 * date or unfit. The apply helper joins the two and supplies a context with good results, so each
 * refusal replaces just the part it is about.
 */
import { type ApplyContext, applyPlan, type KeptResults, parseApplySource } from "@gavrovesk/hub/design/apply";
import { EmModelError } from "@gavrovesk/kicad/em";
import { expect, test } from "vitest";

// The request may only point to a result, never bring edits: even an empty ops is refused. A
// choice belongs to matching alone, so 0 is refused for a keepout, and 1.5 is no index.
test.each([
  [[], /^design\.apply takes a kept result/],
  [{ ops: [], kind: 1 }, /^design\.apply writes only what a kept result proposed; ops is not taken\.$/],
  [{ kind: "run" }, "The kind is tune, match or keepout."],
  [{ kind: "tune", id: "  " }, /^Name the antenna/],
  [{ kind: "keepout", id: "AE1", choice: 0 }, /^choice is a matching network/],
  [{ kind: "match", id: "AE1", choice: 1.5 }, /^choice is a matching network/],
  [{ kind: "tune", id: "AE1", setupId: "RF-1234567890" }, /^setupId is an antenna setup/],
])("refuses the source %j", (source, sentence) => {
  expect(() => parseApplySource(source)).toThrow(sentence);
});

const extend = { op: "extend", net: "/ANT", end: [10, 20], by: 1.5 };
/**
 * The boardSha equals the sha in the context, so the result counts as current, and arm and op name
 * the same net and end, as the tuning must.
 */
const tuned = { antenna: "/ANT", boardSha: "now", status: "proposed", arm: { net: "/ANT", end: [10, 20] }, op: extend };
const values = ["C1", "L1", "L2"].map((target) => ({ op: "set_fields", target, fields: {} }));
/**
 * The first solution stays on one sheet; the second adds L2, which sheetOf places on another.
 */
const matched = { antenna: "AE1", boardSha: "now", solutions: [{ ops: values.slice(0, 2) }, { ops: values }] };
const area = {
  op: "rule_area",
  name: "KO_AE1",
  layers: ["F.Cu"],
  points: [
    [0, 0],
    [1, 0],
    [1, 1],
  ],
};

/**
 * Entries in kept override the good results by name, so a row states only what differs.
 */
const apply = (source: object, kept: object = {}, setup?: object) =>
  applyPlan(parseApplySource(source), {
    em: {
      tuneResult: async () => tuned,
      matchResult: async () => matched,
      keepout: async () => ({ name: "KO_AE1", exists: false, op: area }),
      ...kept,
    } as unknown as KeptResults,
    projectId: "P",
    sha: "now",
    sheetOf: async (ref) => ({ C1: "rf.kicad_sch", L1: "rf.kicad_sch", L2: "amp.kicad_sch" })[ref] ?? null,
    setupKept: async () => setup ?? null,
  } as ApplyContext);

test("takes the step that a kept result proposed", async () => {
  expect(await apply({ kind: "tune", id: "/ANT" })).toEqual({ kind: "pcb", ops: [extend], label: "tuning /ANT" });
  expect(await apply({ kind: "match", id: "AE1" })).toEqual({
    kind: "sch",
    sheet: "rf.kicad_sch",
    ops: values.slice(0, 2),
    label: "matching AE1",
  });
  expect(await apply({ kind: "keepout", id: "AE1" })).toEqual({ kind: "pcb", ops: [area], label: "keepout KO_AE1" });
  const result = { ...tuned, op: { ...extend, by: 2 } };
  // With a setupId the result comes from the setup: its step of 2 shows up instead of the 1.5 kept
  // for the antenna.
  const bySetup = await apply({ kind: "tune", id: "/ANT", setupId: "RF-0012" }, {}, { stale: false, result });
  expect(bySetup).toMatchObject({ ops: [{ by: 2 }] });
});

const tune = { kind: "tune", id: "/ANT" };
const match = { kind: "match", id: "AE1" };

// Choices count from 0 but messages from 1, so choice 3 is reported as solution 4. One plan writes
// one sheet, hence the refusal of choice 1.
test.each([
  [tune, { tuneResult: async () => null }, "No tuning of /ANT. Tune it first."],
  [
    tune,
    { tuneResult: async () => ({ ...tuned, boardSha: "then" }) },
    "The board changed since /ANT was tuned. Tune it again.",
  ],
  [
    tune,
    { tuneResult: async () => ({ ...tuned, status: "unchanged", op: undefined }) },
    "/ANT meets the target as drawn: nothing to apply.",
  ],
  [
    tune,
    { tuneResult: async () => ({ ...tuned, op: { ...extend, end: [1, 2] } }) },
    /^The tuning of \/ANT does not propose the extend of its own arm/,
  ],
  [tune, { tuneResult: async () => ({ ...tuned, op: { ...extend, by: "far" } }) }, /^Not applied: /],
  [{ ...tune, setupId: "RF-1" }, {}, "RF-1 has no tuning. Run its Tune in Simulate first."],
  [{ ...match, choice: 3 }, {}, "AE1 has 2 matching solutions; there is no solution 4."],
  [
    { ...match, choice: 1 },
    {},
    "C1, L1, L2 are on different sheets (rf.kicad_sch, amp.kicad_sch). Have an agent write these values, one sheet at a time.",
  ],
  [
    match,
    {
      // A swap changes the symbol, which setting values cannot do, so the whole solution is
      // refused until the person has replaced R2.
      matchResult: async () => ({
        ...matched,
        solutions: [{ ops: values, swaps: [{ ref: "R2", symbol: "Device:C", value: "1pF" }] }],
      }),
    },
    /replace R2 by Device:C 1pF, then match again/,
  ],
  [
    { kind: "keepout", id: "AE1" },
    { keepout: async () => ({ name: "KO_AE1", exists: true, op: area }) },
    "KO_AE1 is on the board already. Remove it in KiCad to draw it again.",
  ],
  [
    { kind: "keepout", id: "AE1" },
    { keepout: async () => ({ name: "KO_AE1", exists: true, others: ["antenna"], op: area }) },
    "The board’s rule areas already keep out all that KO_AE1 would.",
  ],
  [
    { kind: "keepout", id: "AE1" },
    { keepout: async () => Promise.reject(new EmModelError("No copper.")) },
    "No copper.",
  ],
])("refuses %j with what it found", async (source, kept, sentence) => {
  await expect(apply(source, kept)).rejects.toThrow(sentence);
});
