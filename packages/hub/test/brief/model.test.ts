/*
 * Checks the Brief as a document and what is reported about it. One half covers reading, defaults,
 * writing back, the Markdown export and the import of a Brief written by hand. The other half
 * compares a Brief with a design's parts and nets: choiceFaults lists where the board departs from
 * the chosen parts, and briefStatus gives states and warnings. Most Briefs here are built from
 * operations, so they carry the numbers and defaults that real ones get.
 */
import { isExport, legacyBrief } from "@gavrovesk/hub/brief/legacy";
import { briefLine, briefMarkdown, renderBrief } from "@gavrovesk/hub/brief/markdown";
import { emptyBrief, parseBrief, parseOps, serializeBrief } from "@gavrovesk/hub/brief/model";
import { briefStatus, choiceFaults } from "@gavrovesk/hub/brief/status";
import { expect, test } from "vitest";
import { briefOf, DECIDED, part } from "./briefs.js";

const file = (fields: object) => JSON.stringify({ format: 1, ...fields });
const led = { id: "led", name: "Lamp" };
const candidate = { id: "CAND-1", function: "led", mpn: "X1" };

// The number is the line where the JSON stops making sense: a missing comma is reported at the
// next key, and a file that breaks off at its last line with content. Faults of shape have no
// line. The format is checked before the fields, so 1.5 gives "newer format" although notes is
// wrong as well.
test.each<[string, string, number?]>([
  ["", "not valid JSON", 1],
  ["\uFEFF{}", "not valid JSON", 1],
  ['{\n"a": [1,\n2,\n]\n}', "not valid JSON", 4],
  ['{\n"a": {},\n"b": tru\n}', "not valid JSON", 3],
  ['{\n"a": "open\n}', "not valid JSON", 2],
  ['{\n"a": 1\n"b": 2}', "not valid JSON", 3],
  ['{\n"a": []\n', "not valid JSON", 2],
  ["{}\n\n}", "not valid JSON", 3],
  ['{"format": 1.5, "notes": 3}', "newer format"],
  ["{}", "format: expected 1"],
  ["[]", "expected object"],
  [file({ next: { REQ: 1, Q: 1, DEC: 1 } }), "next.CAND: missing"],
  [file({ requirements: [{ id: "REQ-1", text: null }] }), "requirements[0].text: expected string"],
  [
    file({ requirements: [{ id: "REQ-1", text: "", status: "done" }] }),
    "requirements[0].status: expected one of proposed, agreed, dropped",
  ],
  [file({ requirements: [{ id: "REQ-01", text: "" }] }), "requirements[0].id: expected REQ-n"],
  [file({ functions: [{ ...led, qty: 0 }] }), "functions[0].qty: at least 1"],
  [file({ functions: [led], notes: [{ id: "led", title: "" }] }), "notes[0].id: led appears twice"],
  [file({ candidates: [{ ...candidate, found: { via: "web" } }] }), "candidates[0].found.date: missing"],
  [
    file({ candidates: [{ ...candidate, found: { via: "web", date: "" } }] }),
    "candidates[0].function: no function led",
  ],
])("the file %j does not read: %s", (text, error, line) => {
  expect(parseBrief(text)).toEqual({ ok: false, error, line: line ?? null });
});

test("a file is read with defaults, in order and with its counters above its ids, and written back alike", () => {
  const requirements = [
    { id: "REQ-10", text: "b", colour: "red" },
    { id: "REQ-2", text: "a" },
  ];
  // The stored counter REQ 1 is too low for REQ-10 and is raised to 11, or a new requirement could
  // take a used id. Q 50 is already high enough and stays. Sorting is by number, so REQ-2 comes
  // before REQ-10.
  const read = parseBrief(file({ requirements, next: { REQ: 1, Q: 50, DEC: 1, CAND: 1 } }));
  expect(read).toMatchObject({
    brief: {
      next: { REQ: 11, Q: 50 },
      requirements: [{ id: "REQ-2", by: { kind: "outside" } }, { priority: "should" }],
    },
  });
  expect(JSON.stringify(read)).not.toContain("colour");

  const brief = briefOf(...DECIDED);
  const text = serializeBrief(brief);
  // toEqual ignores the order of keys, so this proves the content only; the text is compared
  // separately below.
  expect(parseBrief(text)).toEqual({ ok: true, brief });
  // The shape and the writer keep the fields in one order.
  expect(`${JSON.stringify((parseBrief(text) as { brief: object }).brief, null, 2)}\n`).toBe(text);
});

test("the person's operations are checked for their shape", () => {
  // The limit counts UTF-16 units: 61 emoji are 122 units, over the 120 allowed. Errors from
  // several operations are gathered in one answer, each with its index.
  const ops = [{ op: "note", colour: 1 }, { op: "summary", title: "😀".repeat(61) }, { op: "remove" }];
  expect(parseOps(ops)).toEqual({
    ok: false,
    errors: [
      { where: "ops[0].", text: "id: missing" },
      { where: "ops[0]: ", text: "unknown field colour" },
      { where: "ops[1].", text: "title: at most 120 characters" },
    ],
    conflicts: [],
  });
  expect(parseOps([])).toMatchObject({ errors: [{ where: "ops: ", text: "at least 1 items" }] });
  expect(parseOps(DECIDED)).toEqual(DECIDED);
});

test("the export, and the Brief on one line", () => {
  // An operation with an existing id changes that item and keeps the fields it does not name, so
  // the diagram is still called Blocks.
  const brief = briefOf(
    ...DECIDED,
    { op: "question", id: "Q-1", answer: "Top" },
    { op: "diagram", id: "blocks", mermaid: "a ```" },
  );
  // The dropped REQ-2 stays in the table but not in the count on top. Its line break and pipe
  // would split the table row, so they become a space and an escaped pipe. The diagram contains
  // three backticks and therefore needs a fence of four. The option "Top" gets the id b because
  // "Bottom" already holds a.
  expect(briefMarkdown(brief)).toBe(`# Supply
1 requirement · 1 diagram · 2 functions (1 chosen) · 1 decision

A small supply.

## Requirements
| ID | Requirement | Category | Priority | Verification | Status |
| --- | --- | --- | --- | --- | --- |
| REQ-1 | Runs from USB | other | should |  | agreed |
| REQ-2 | Has a \\| fan too | other | should |  | dropped |
- REQ-1: links ldo
- REQ-2: Noisy

## Architecture
### Blocks
\`\`\`\`mermaid
a \`\`\`
\`\`\`\`

## Part selection
### ldo · Regulator ×1
Needs: Iout ≥ 0.5 A
Serves REQ-1
| ID | Status | MPN | Maker | Package | Symbol | Footprint | LCSC (reported) | Rationale |
| --- | --- | --- | --- | --- | --- | --- | --- | --- |
| CAND-1 | chosen | AMS1117-3.3 |  |  |  |  |  |  |
| CAND-2 | rejected | LM317 |  |  |  |  |  |  |
| CAND-3 | recommended | AP2112K |  |  |  |  |  |  |
### led · Lamp ×2
No candidates.

## Decisions
### DEC-1 · Linear · accepted
Use an LDO.
Steps:
1. Place it

## Questions
### Q-1 · for the person · answered
Which side?
Options: b) Top (picked) · a) Bottom
Answer: Top

## Notes
### Heat
`);
  expect(briefMarkdown(emptyBrief())).toBe("# Brief\n");
  expect(isExport(`\uFEFF${renderBrief(brief)}`)).toBe(true);
  const advised = briefOf(...DECIDED, part("LTST-C170", { function: "led", recommended: true }));
  // Each function is counted once, by its best candidate: ldo is chosen although it also has a
  // recommended part. The recommendation for led moves it out of the open ones. The question
  // counts only until it is answered.
  expect([brief, advised, briefOf(DECIDED[0]!, DECIDED.at(-1)!), emptyBrief()].map(briefLine)).toEqual([
    "Brief: 1 requirement, 1 diagram, 2 functions (1 chosen, 1 open).",
    "Brief: 1 requirement, 1 diagram, 2 functions (1 chosen, 1 recommended, 0 open), 1 open question.",
    "Brief: only a summary and 1 note (brief_get reads it).",
    "Brief: empty.",
  ]);
});

test("a Brief written by hand becomes a summary and notes", () => {
  // Each heading tests one rule for ids: closing hashes are dropped, a repeated name gets _2,
  // accents and punctuation go, and a leading digit gets the prefix n_. Purpose joins the opening
  // text in the summary, and the Size section yields no note.
  const headings = ["Purpose", "Power ##", "Power", "Summary", "Ünïcode Rails!", "2nd stage"];
  const sections = headings.map((heading) => `## ${heading}\r\nOn ${heading[0]}\r\n`).join("");
  const text = `\n# Brief\nOpening\n${sections}## Size\n board outline and size, mounting holes, height limits, connector positions.`;
  const { summary, notes } = legacyBrief(text, { rev: 1, at: 2 });
  expect(summary).toEqual({ title: null, text: "Opening\n\nOn P", rev: 1, at: 2, by: { kind: "outside" } });
  expect(notes.map(({ id }) => id)).toEqual(["power", "power_2", "summary_2", "unicode_rails", "n_2nd_stage"]);
});

test("what links to nets and items that are gone says so", async () => {
  const brief = briefOf({ op: "requirement", text: "Short", links: ["/IN", "/OLD", "DEC-9"] });
  const project = { design: true, checks: null, parts: null };
  // A null must stay null and not become an empty set: it means that the nets are unknown, so a
  // link to one cannot be called broken. Links to items of the Brief are still checked.
  const warnings = async (names: string[] | null) =>
    (await briefStatus(brief, { ...project, names: names && new Set(names) })).warnings.map(({ text }) => text);
  const gone = "REQ-1 links to DEC-9, which is not in the Brief.";
  expect(await warnings(["/IN"])).toEqual(["REQ-1 links to /OLD, which is not in the Brief or the design.", gone]);
  expect(await warnings(null)).toEqual([gone]);
});

test.each<[mpn: string, dnp: boolean, min: number, fault: string | null]>([
  ["EEU-FC2A470", false, 63, null],
  ["EEU-FC1C470", false, 63, "C1 has EEU-FC1C470; chosen: EEU-FC2A470"],
  ["EEU-FC2A470", true, 63, "C1 not populated"],
  ["EEU-FC2A470", false, 160, "Vrated rated from 100 V; needs ≥ 160 V"],
])("of a chosen part: %s on the board, unfitted %s, %d V needed: %s", (mpn, dnp, min, fault) => {
  // The spec has only a minimum, so the part is good for 100 V: enough for 63 V, too little for
  // 160 V.
  const brief = briefOf(
    { op: "function", id: "bulk", name: "Bulk", refs: ["C1"], needs: [{ param: "Vrated", op: ">=", min, unit: "V" }] },
    part("EEU-FC2A470", { function: "bulk", status: "chosen", specs: [{ param: "Vrated", min: 100, unit: "V" }] }),
  );
  // Spreading false adds nothing, so a fitted part has no dnp field at all.
  const placed = { ref: "C1", value: "47uF", fields: { MPN: mpn }, ...(dnp && { dnp }) };
  expect(choiceFaults(brief, [placed])).toEqual(fault ? [{ name: "Bulk", text: fault }] : []);
});

test("a chosen part is not placed on a footprint for another size, nor by another LCSC number", () => {
  const brief = briefOf(
    { op: "function", id: "bulk", name: "Bulk", refs: ["C5"] },
    part("CL10A105", { function: "bulk", status: "chosen", value: "1uF", package: "0603", lcsc: "C15849" }),
  );
  const text = (size: string, LCSC = "C15849") => {
    // C6 sits on 0402 in every case but is not named by the function, so its footprint must never
    // cause a fault. Only C5 is judged.
    const [own, other] = [size, "0402_1005"].map((code) => `Capacitor_SMD:C_${code}Metric`);
    const parts = [
      { ref: "C5", value: "1uF", fields: { LCSC }, footprint: own! },
      { ref: "C6", value: "1uF", fields: { LCSC }, footprint: other! },
    ];
    return choiceFaults(brief, parts).map((fault) => fault.text);
  };
  expect([text("0603_1608"), text("0402_1005"), text("0603_1608", "C52923")]).toEqual([
    [],
    ["C5 has a footprint for 0402; chosen: CL10A105 (0603)"],
    ["C5 has 1uF C52923; chosen: CL10A105"],
  ]);
});

// The candidate states no package, so the size is read from its footprint's name. Spelling,
// library and lead spacing may differ: D_DO35 fits DO-35.
test.each([
  ["Diode_THT:D_DO-35_SOD27_P7.62mm_Horizontal", "old:D_DO35", ""],
  ["Diode_THT:D_DO-35_SOD27_P7.62mm_Horizontal", "old:D_A-405", "D1 has a footprint for A-405; chosen: BAT46 (DO-35)"],
  ["Package_TO_SOT_THT:TO-220-3_Vertical", "a:TO-92_Inline", "D1 has a footprint for TO-92; chosen: BAT46 (TO-220)"],
  ["Package_TO_SOT_SMD:SOT-23", "a:SOT-323_SC-70", "D1 has a footprint for SOT-323; chosen: BAT46 (SOT-23)"],
])("chosen for %s, on the board with %s: %s", (footprint, footprintThere, fault) => {
  const brief = briefOf(
    { op: "function", id: "in", name: "In", refs: ["D1"] },
    part("BAT46", { function: "in", status: "chosen", footprint }),
  );
  // The value equals the chosen part number, so only the footprint can give a fault.
  const placed = { ref: "D1", value: "BAT46", fields: {}, footprint: footprintThere };
  expect(choiceFaults(brief, [placed]).map(({ text }) => text)).toEqual(fault ? [fault] : []);
});

test("a part that a function names is missed, whatever other parts have the chosen one's value", async () => {
  const brief = briefOf(
    { op: "function", id: "bulk", name: "Bulk", qty: 2, refs: ["C51", "C52"] },
    part("TAJB226K016", { function: "bulk", status: "chosen", value: "22uF" }),
  );
  // L4 has the same value on purpose. It must not stand in for a missing C52, since the function
  // names its parts.
  const parts = ["C51", "C52", "L4"].map((ref) => ({ ref, value: "22uF", fields: {} }));
  const project = { design: true, checks: null, names: null };
  const bulk = async (left: typeof parts) => (await briefStatus(brief, { ...project, parts: left })).functions.bulk;
  expect(await bulk(parts)).toMatchObject({ state: "placed", placed: ["C51", "C52"] });
  expect(choiceFaults(brief, parts)).toEqual([]);
  const left = parts.filter(({ ref }) => ref !== "C52");
  expect(await bulk(left)).toMatchObject({ detail: "Placed: C51 (1 of 2; C52 not in the schematic)" });
  expect(choiceFaults(brief, left)).toEqual([{ name: "Bulk", text: "C52 not in the schematic" }]);
  // Only L4 is left here, so both named capacitors are reported together in one fault.
  expect(choiceFaults(brief, parts.slice(2))).toEqual([{ name: "Bulk", text: "C51, C52 not in the schematic" }]);

  // With one reference for a quantity of two, nothing that is named is missing, so there is no
  // fault.
  const named = brief.functions.map((item) => ({ ...item, refs: ["C51"] }));
  expect(choiceFaults({ ...brief, functions: named }, parts), "whose others it does not name").toEqual([]);
});
