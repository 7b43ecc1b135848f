// The setups' document and its edit operations, and the tracker of runs.

import { applySimOps, diffSim, emptySim, parseSim, renderSim, serializeSim } from "@gavrovesk/hub/sim/model";
import { Runs } from "@gavrovesk/hub/sim/runs";
import type { SimDocument } from "@gavrovesk/protocol/sim/document";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import { expect, it, vi } from "vitest";

/**
 * Every edit in these tests carries this stamp. applied() overrides its rev, so a test can tell
 * which batch last touched a setup.
 */
const STAMP = { rev: 1, at: 5, by: { kind: "person" } } as const;
const BENCH = { op: "add", bench: { analysis: { kind: "op" }, name: "Bias" } };
/**
 * A cross measure looks for a level, so its "at" is a field that cross does not take. Adding it to
 * a bench is refused, yet a document that already holds it can still be read.
 */
const MISASKED = { id: "vin", of: "V(/FB)", fn: "cross", at: "3.3" };
const BAND = { start: 2.4e9, stop: 2.4835e9 };
const TUNE = { target: { kind: "band" }, tolerance: null };
/**
 * The second end is left blank on purpose: the rendered text then reads "AE1.1 to " with nothing
 * after it.
 */
const ANTENNA = {
  op: "add",
  rf: { name: "Chip", kind: "antenna", net: "/ANT", ends: ["AE1.1", ""], bands: [BAND], tune: TUNE },
};
const CASE = { op: "add", thermal: { name: "Hot", power: [{ ref: "U1", watts: 1 }] } };

/**
 * Failing with the refusal's own words shows which op was turned down and why, where a bare check
 * of ok would not. Passing a document in `from` chains batches, which is how revisions and
 * counters carry over.
 */
function applied(ops: unknown[], from = emptySim(), rev = 1) {
  const result = applySimOps(from, ops, { ...STAMP, rev });
  return result.ok ? result : expect.fail(refusalToAgent(result.error));
}

/**
 * The change is made to the serialized text, between writing and parsing, so it stands for a file
 * edited by hand. Without one this is a plain round trip.
 */
const reread = (doc: SimDocument, change = (text: string) => text) => parseSim(change(serializeSim(doc)));

it("writes the older format for as long as it can, and reads back what it wrote", () => {
  const benches = applied([BENCH]).doc;
  const all = applied([ANTENNA, CASE], benches).doc;
  const gone = applied(
    [
      { op: "remove", id: "RF-1" },
      { op: "remove", id: "TH-1" },
    ],
    all,
  ).doc;
  for (const doc of [benches, all, gone]) expect(reread(doc)).toEqual({ ok: true, doc });
  // Benches alone are written as format 1, and RF setups and thermal cases raise it to 2. It stays
  // at 2 after both are removed.
  expect([benches, all, gone].map((doc) => JSON.parse(serializeSim(doc)).format)).toEqual([1, 2, 2]);
  expect(serializeSim(benches)).toMatch(/"id": "SB-1",\s+"name": "Bias",\s+"scope"/);
  // The file's counter still says the next bench is SB-2, but the text now holds SB-7. Reading
  // lifts the counter to 8, so a bench added later cannot get a number that is taken. RF stays at
  // 2, as RF-1 is the highest.
  expect(reread(all, (text) => text.replace("SB-1", "SB-7"))).toMatchObject({ doc: { next: { SB: 8, RF: 2 } } });
  expect(renderSim(all)).toContain(
    "## RF-1 Chip\n\n- Antenna on /ANT, AE1.1 to \n- Bands: 2400 MHz–2483.5 MHz\n- Tune for the band\n\n## TH-1 Hot\n\n- 25 °C, still air\n- U1: 1 W\n",
  );
});

// Each row replaces the first match in the text of a document with SB-1 and SB-2. Its counter
// therefore reads 3, and 2000000000 is refused for having ten digits.
it.each([
  ["}", "", "not valid JSON"],
  ['"format": 1', '"format": 3', "newer format"],
  ["SB-2", "SB-1", "SB-1 appears twice"],
  ["SB-2", "B2", "benches.1.id: SB-n, at most 9 digits"],
  ['"kind": "op"', '"kind": "op", "x": 1', "benches.0.analysis: unknown field x"],
  ['"SB": 3', '"SB": 2000000000', "next.SB: at most 9 digits"],
])("does not read a file with %s made %s", (from, to, error) => {
  expect(reread(applied([BENCH, BENCH]).doc, (text) => text.replace(from, to))).toEqual({
    ok: false,
    error,
    line: null,
  });
});

it("stamps only what changes, gives no number twice, and clears the ends of a setup that moves", () => {
  const { doc } = applied([BENCH, BENCH, ANTENNA]);
  // The first op sets the name that SB-1 has already, so SB-1 keeps rev 1. SB-2 is removed before
  // the next add, which still gets SB-3. Notes set on SB-3 in the same batch leave it under added,
  // not changed.
  const ops = [
    { op: "set", id: "SB-1", patch: { name: "Bias" } },
    { op: "remove", id: "SB-2" },
    BENCH,
    { op: "set", id: "SB-3", patch: { notes: "New" } },
    { op: "set", id: "RF-1", patch: { net: "/OTHER" } },
  ];
  const next = applied(ops, doc, 2);
  // A removed setup is listed under changed, since there is no list of its own for it here;
  // diffSim below does tell it apart as removed.
  expect(next).toMatchObject({ added: ["SB-3"], changed: ["SB-2", "RF-1"] });
  // The two benches left are SB-1, untouched at rev 1, and SB-3 at rev 2. The antenna's ends are
  // cleared with its net because they named pads on the old one.
  expect(next.doc).toMatchObject({ benches: [{ rev: 1 }, { rev: 2 }], rf: [{ rev: 2, ends: null }] });
  expect(diffSim(doc, next.doc).map(({ id, op }) => `${id} ${op}`)).toEqual([
    "SB-3 added",
    "SB-2 removed",
    "RF-1 changed",
  ]);
});

// The antenna is added as op 1 of the same batch, so these errors speak of op 2, and RF-1 exists
// by the time a row patches it.
it.each([
  [{ op: "add", bench: { name: "No analysis" } }, "op 2: bench.analysis: missing"],
  [{ op: "remove", id: "TH-4" }, "op 2: no thermal case TH-4"],
  [{ op: "set", id: "RF-1", patch: { kind: "feed" } }, "op 2: tune: an antenna’s, not a feed’s"],
  [{ op: "set", id: "RF-1", patch: { margin: 0.5 } }, "op 2: margin: 1–200 mm for an antenna"],
  [
    { op: "set", id: "RF-1", patch: { bands: [{ start: 2e10, stop: 3e10 }] } },
    "op 2: bands: the sweep must lie within 1 MHz–20 GHz",
  ],
  [
    {
      op: "add",
      bench: {
        name: "",
        analysis: { kind: "op" },
        elements: [
          { id: "IUSB", kind: "V", pos: "VBUS", neg: "GND", value: "5" },
          { id: "DUSB", kind: "R", pos: "VBUS", neg: "GND", value: "5" },
        ],
      },
    },
    "op 2: elements: IUSB: must start with V (a V element); DUSB: must start with R (a R element)",
  ],
  [
    { op: "add", bench: { ...BENCH.bench, measures: [MISASKED] } },
    "op 2: measures: vin: at isn’t used: cross takes from, to, level, edge",
  ],
  [
    { op: "add", thermal: { name: "", power: Array(2).fill({ ref: "U1", watts: 1 }) } },
    "op 2: thermal.power: U1 is listed twice",
  ],
])("refuses the whole batch for %j", (op, error) => {
  const doc = emptySim();
  const refused = applySimOps(doc, [ANTENNA, op], STAMP);
  // Were the batch accepted, `refused.ok` would be true and the comparison with the error text
  // would fail, so no separate check is needed.
  expect(refused.ok || refusalToAgent(refused.error)).toBe(error);
  // Op 1 was valid by itself, but nothing of it may remain: a refused batch leaves the document
  // that was passed in as it was.
  expect(doc).toEqual(emptySim());
});

it("writes for people what a crossing is of", () => {
  const measures = [{ id: "vin", of: "V(/FB)", fn: "cross", level: "1.23", edge: "rise", from: "1" }];
  const { doc } = applied([{ op: "add", bench: { ...BENCH.bench, measures } }]);
  // The measure gives "from" but no "to", which is written out as "to the end".
  expect(renderSim(doc)).toContain("- Measure vin: cross of V(/FB) through 1.23 (rise) from 1 to the end\n");
});

it("lets a bench that has a measure with an unused field be read and changed", () => {
  // The measure is put into the file's text because applySimOps would refuse to add it.
  const older = reread(applied([BENCH]).doc, (text) =>
    text.replace('"measures": []', `"measures": [${JSON.stringify(MISASKED)}]`),
  );
  if (!older.ok) expect.fail(older.error);
  // The patch repeats the old measure unchanged beside a new one. If the unused field were checked
  // again here, no measure of such a bench could be edited without first mending the old one.
  const patch = { notes: "New", measures: [MISASKED, { id: "top", of: "V(/FB)", fn: "max" }] };
  expect(applied([{ op: "set", id: "SB-1", patch }], older.doc).changed).toEqual(["SB-1"]);
});

it("tells a run's steps at once, and its figures a few times a second", () => {
  vi.useFakeTimers();
  const told: unknown[] = [];
  const runs = new Runs((_project, _run, progress) =>
    told.push(progress?.steps.map(({ state, detail = "" }) => state + detail).join() ?? null),
  );
  const run = runs.start("p", "circuit", "SB-1", [
    ["a", "A"],
    ["b", "B"],
    ["c", "C"],
  ]);
  // Three details in quick succession make one telling once 250 ms have passed, with the last of
  // them: "active3".
  for (const detail of "123") run.detail(detail);
  vi.advanceTimersByTime(250);
  // What is kept for step a outlives the later detail "4": as b begins, a is told as "done!". The
  // step change goes out at once and "4" gets no telling of its own. After end(false), detail "6"
  // changes nothing.
  run.keep("a", "!");
  run.detail("4");
  run.step("b", "5");
  run.end(false);
  run.detail("6");
  vi.runAllTimers();
  vi.useRealTimers();
  expect(told).toEqual(["active,todo,todo", "active3,todo,todo", "done!,active5,todo", "done!,failed5,todo", null]);
  expect(runs.list("p")).toEqual([]);
});
