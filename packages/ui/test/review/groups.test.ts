/*
 * Turns the results of ERC, DRC, layout rules, impedance, panel, simulation and part numbers into
 * the groups of rows that a person reads, and checks their text, counts, state and the place that
 * a row opens. Sources go into reviewGroups; foldRows and placeTexts then work on the rows of one
 * group, while problemCounts and isOutdated take the whole list. Ahead of that, withKnown merges
 * finished runs into the kept state. The last tests cover bill of materials grouping and
 * differences, comment anchors and the texts about outdated runs. Fixtures are built anew or
 * merely read, so no test relies on another.
 */
import type { CheckProblem, CheckRun, Finding } from "@gavrovesk/protocol/kicad/reports";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { JudgedAnalysis, SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import { expect, test } from "vitest";
import { anchorNet } from "../../src/comments/anchors.js";
import { bomDiff, groupBom } from "../../src/lib/bom.js";
import { designIndex } from "../../src/lib/design-index.js";
import { dateTimeText } from "../../src/lib/text.js";
import {
  checkFailText,
  foldRows,
  isOutdated,
  oldBenchRuns,
  outdatedText,
  placeTexts,
  problemCounts,
  type ReviewSources,
  reviewGroups,
} from "../../src/stages/review/groups.js";
import { newReviewState, withKnown } from "../../src/stages/review/state.js";

/**
 * The given fields are spread last and so override any default, the items included. Items passed
 * as strings all lie at 0, 2, which is the position that a row's target shows unless a test sets
 * its own.
 */
const finding = (fields: Partial<Finding>, ...items: string[]): Finding => ({
  source: "erc",
  severity: "error",
  type: "rule",
  description: "Wrong",
  excluded: false,
  file: "sheets/power.kicad_sch",
  items: items.map((description) => ({ description, uuid: null, x: 0, y: 2 })),
  ...fields,
});

const NOT_RUN = { erc: null, drc: null };
/**
 * The time is fixed at 1, so a test that needs a newer run overrides ranAt with 2.
 */
const run = (findings: Finding[], ...problems: CheckProblem[]): CheckRun => ({ ranAt: 1, findings, problems });

/**
 * Given checks replace NOT_RUN whole, so a test that passes checks must name both erc and drc. An
 * id that no group has gives undefined despite the assertion, and the test then stops with a
 * TypeError at its first property.
 */
const group = (id: string, sources: Partial<ReviewSources>) =>
  reviewGroups({ checks: NOT_RUN, ...sources }).find((each) => each.id === id)!;

// Two places are named at most: U4 in the first case is left out. Equal places are told once, an
// escaped slash is decoded, and the length after the comma is cut. Without items the sheet stands
// in, named after its file.
test.each([
  [["Symbol U3 [LM358] Pin 5 [+, Input, Line]", "Symbol U3 [LM358]", "Symbol U4"], "U3 pin 5, U3"],
  [["Global Label 'D{slash}N'", "Global Label 'D{slash}N'"], "Global Label D/N"],
  [["Horizontal Wire, length 2.54 mm"], "Horizontal Wire"],
  [[], "Sheet power"],
])("an ERC finding on %j is at %s", (items, meta) => {
  expect(group("erc", { checks: { erc: run([finding({}, ...items)]), drc: null } }).rows[0]?.meta).toBe(meta);
});

// Nets, pads and layers are left out of a DRC row's place, so a finding on a track alone has an
// empty one.
test.each([
  [["Pad 2 [GND] of R3 on F.Cu", "PTH pad 1 [VCC] of U12"], "R3, U12"],
  [["Track [GND] on B.Cu, length 3.0010 mm"], ""],
])("a DRC finding on %j names the parts %j", (items, meta) => {
  const drc = run([finding({ source: "drc" }, ...items)]);
  expect(group("drc", { checks: { erc: null, drc } }).rows[0]?.meta).toBe(meta);
});

test("ERC names the parts that it leaves out", () => {
  // The note is about what ERC could not look at, so it appears once ERC has run and is absent
  // while it has not, even with U6 still undrawn.
  const index = designIndex({ parts: [], nets: [], undrawn: [{ ref: "U6", lib: "Old:ROM" }] });
  expect(group("erc", { index, checks: { erc: run([]), drc: null } }).note).toMatch(/lacks the symbol of U6 .*ERC\./);
  expect(group("erc", { index })).not.toHaveProperty("note");
});

test("errors that old zone fills are at fault for are told of", () => {
  const drc = { ...run([finding({ source: "drc" }, "Zone [GND] on F.Cu")]), oldFills: 1 };
  expect(group("drc", { checks: { erc: null, drc } }).note).toMatch(
    /^1 DRC error is by zone fills that are out of date/,
  );
});

test("a count is not passed for all there is where KiCad’s list was full", () => {
  // The limit applies to findings of one type: 199 of them bring the note, and one fewer does not.
  const holes = Array.from({ length: 199 }, () => finding({ source: "drc", type: "drill_out_of_range" }));
  const noteOf = (findings: Finding[]) => group("drc", { checks: { erc: null, drc: run(findings) } }).note;
  expect(noteOf(holes)).toMatch(/there may be more of drill_out_of_range\.$/);
  expect(noteOf(holes.slice(1))).toBeUndefined();
});

test("the places of one finding are told apart, also within a part", () => {
  const pads = ["Pad A1 [GND] of J3 on F.Cu", "Pad B12 [GND] of J3 on F.Cu", "Pad 1 of J4 on F.Cu"];
  const printed = "Reference field of C13";
  // A second item on the same part is added to each pad, so that a finding's text has to join two
  // places. For A1 it becomes "NPTH pad of J3 on F.Cu".
  const all = pads.map((pad) => finding({ source: "drc" }, pad, pad.replace(/Pad \w+.* of/, "NPTH pad of")));
  const drc = run([...all, finding({ source: "drc" }, printed)]);
  const [{ places } = {}] = foldRows(group("drc", { checks: { erc: null, drc } }), () => true);
  // J3 occurs in two findings, so its ref alone would not tell them apart and the full item texts
  // are used. J4 occurs in one and stays short. The printed field names no part in the sense of
  // the row's place, so its own text serves.
  expect(placeTexts(places!)).toEqual([
    "Pad A1 [GND] of J3 on F.Cu · NPTH pad of J3 on F.Cu",
    "Pad B12 [GND] of J3 on F.Cu · NPTH pad of J3 on F.Cu",
    "J4",
    printed,
  ]);
});

test("a finding leads to the part that it names, else to its lines or its first item", () => {
  // The uuid is the x coordinate as text, so an expected x or line id shows at once which item was
  // chosen.
  const at = (description: string, x: number) => ({ description, uuid: `${x}`, x, y: 0 });
  const [zone, pad] = [at("Zone [GND] on F.Cu", 1), at("Pad G2 [GND] of U9 on F.Cu", 2)];
  const [track, arc] = [at("Track [A] on F.Cu, length 9 mm", 3), at("Track (arc) [B] on F.Cu, length 9 mm", 4)];
  const [wire, edge] = [at("Vertical Wire, length 9 mm", 5), at("Segment on Edge.Cuts", 6)];
  const [one, other] = [at("Footprint J2", 7), at("Footprint U4", 8)];
  const drc = run(
    [[zone, pad], [zone], [zone, track, arc], [track, pad], [wire], [edge], [edge, track], [one], [one, other]].map(
      (items) => ({
        ...finding({ source: "drc" }),
        items,
      }),
    ),
  );
  const { rows } = group("drc", { checks: { erc: null, drc } });
  // A pad beats a zone or track that is listed before it, and the track's id is then not passed
  // on. Without a pad, the lines win over zones: zone, track and arc give x 3 and the ids of both
  // lines. Between a board edge and a track the track is chosen, although the edge comes first.
  expect(rows.map(({ open }) => open)).toMatchObject([
    { x: 2 },
    { x: 1 },
    { x: 3, lineIds: ["3", "4"] },
    { x: 2, lineIds: undefined },
    { x: 5, lineIds: ["5"] },
    { x: 6, lineIds: ["6"] },
    { x: 3, lineIds: ["3"] },
    { x: 7 },
    // Of courtyards that overlap KiCad tells only where the two parts have their anchors.
    { kind: "items", refs: ["J2", "U4"] },
  ]);
});

test("a missing connection names its net and leads to both ends", () => {
  const at = (description: string, x: number) => ({ description, uuid: `${x}`, x, y: 0 });
  const [pad, far] = [at("Pad 4 [/IN{slash}A] of U2 on F.Cu", 1), at("Pad 2 [/IN{slash}A] of C9 on F.Cu", 60)];
  const [track, zone] = [at("Track [GND] on B.Cu, length 9 mm", 3), at("Zone [GND] on B.Cu", 9)];
  const ends = [
    [pad, far],
    [track, { ...far, description: "Pad 2 [GND] of C4 on F.Cu" }],
    [track, zone],
  ];
  const drc = run(ends.map((items) => ({ ...finding({ source: "unconnected" }), items })));
  const { rows } = group("drc", { checks: { erc: null, drc } });
  // The net is told once for both ends, followed by the parts that have one. A track or zone adds
  // no name, so the last row is the net alone.
  expect(rows.map(({ meta }) => meta)).toEqual(["/IN/A · U2, C9", "GND · C4", "GND"]);
  // An end is a list of points, here one point at the item's own position. The pair of track and
  // zone has no pad at either end and opens at the track with its line id.
  expect(rows.map(({ open }) => open)).toMatchObject([
    { places: [[[1, 0]], [[60, 0]]] },
    { places: [[[3, 0]], [[60, 0]]] },
    { x: 3, lineIds: ["3"] },
  ]);
});

test("what is excluded or waived is listed but not counted, and mere notes are neither", () => {
  const hit = { rule: "LW-1", target: "U1", text: "Far", severity: "error" };
  // The parity warning counts. The exclusion gets a row but no count, and having no items it has
  // nowhere to lead. The info finding gets no row at all.
  const findings = [
    finding({ source: "parity", severity: "warning" }, "Footprint BDM_PORT101"),
    finding({ source: "drc", severity: "exclusion" }),
    finding({ source: "drc", severity: "info" }),
  ];
  const note = { rule: "LW-2", target: "board", text: "Vesk recommends 4 layers", severity: "info", waived: "LD-6" };
  // The same hit is reported under both ready and placement and must become one row, or it would
  // count as two errors. Its waived copy differs from it and keeps a row of its own.
  const layout = { ready: { hits: [hit] }, placement: { hits: [hit, { ...hit, waived: "LD-2" }, note] } };
  const parity = { rule: "LW-003", target: "R5" };
  // Three kinds of decision meet here: those that a hit names as its waiver (LD-2, LD-6), those
  // that match by rule and target, and one that is superseded and must be passed over (LD-4).
  const decisions = [
    { id: "LD-2", reason: "Low speed" },
    { id: "LD-3", reason: "Spare", ...parity, target: "BDM_PORT101" },
    { id: "LD-5", reason: "Removed since", ...parity },
    { id: "LD-4", reason: "Gone", ...parity, status: "superseded" as const },
    { id: "LD-6", reason: "Cheap", rule: note.rule, target: note.target },
    { id: "LD-7", reason: "Then", rule: hit.rule, target: hit.target },
    { id: "LD-8", reason: "Dear", rule: note.rule, target: note.target },
  ];
  const groups = reviewGroups({ checks: { erc: null, drc: run(findings) }, layout, decisions });
  // The one error is the unwaived LW-1 hit and the one warning is the parity finding; nothing else
  // in the rows below may count.
  expect(problemCounts(groups)).toEqual({ errors: 1, warnings: 1 });
  // Waivers that no hit names still get rows. LD-3 matches a finding that DRC goes on counting,
  // and LD-5 matches none any more. LD-7 fits a hit that stands unwaived, so it reads as changed
  // since. LD-8 adds no row, as the note on that rule and target is already waived by LD-6.
  expect(groups.flatMap(({ rows }) => rows)).toMatchObject([
    { meta: "Schematic parity · BDM_PORT101", open: { kind: "locate", x: 0, y: 2 } },
    { severity: "info", excluded: true, open: null },
    { meta: "LW-1 U1", excluded: false, waive: { id: null } },
    { meta: "LW-1 U1 · “Low speed”", excluded: true, waive: { id: "LD-2" } },
    {
      text: "DRC finding about BDM_PORT101",
      meta: "LW-003 BDM_PORT101 · still counted in DRC · “Spare”",
      excluded: true,
    },
    { text: "No DRC finding about R5 any more", meta: "LW-003 R5 · “Removed since”", waive: { id: "LD-5" } },
    { text: "Vesk recommends 4 layers", meta: "LW-2 board · “Cheap”", excluded: true },
    { text: "Changed since it was waived: Far", meta: "LW-1 U1 · “Then”", excluded: true },
  ]);
});

const TRACKS: [number, number][][] = [
  [
    [0, 2],
    [2, 2],
  ],
  [
    [5, 5],
    [6, 6],
  ],
];
const REGION = { name: "Radio", box: { x1: 0, y1: 0, x2: 9, y2: 9 } };

// A position goes first and opens the board there, with the ref added if the target holds a part.
// Next come regions, then parts and nets by name. Names that the index lacks are dropped, such as
// Q9 and u3. R9.2 is cut to its part, "R9 tracks" relies on its "on" field, and a pair or a net
// class becomes its nets. A layer without a position leads nowhere.
test.each([
  [
    { target: "B.Cu", at: [1, 2] as const },
    { kind: "locate", file: "a.kicad_pcb", x: 1, y: 2 },
  ],
  [
    { target: "B.Cu", at: [1, 2] as const, places: TRACKS },
    { kind: "locate", file: "a.kicad_pcb", x: 1, y: 2, places: TRACKS },
  ],
  [
    { target: "R9.2", at: [1, 2] as const },
    { kind: "locate", file: "a.kicad_pcb", x: 1, y: 2, ref: "R9" },
  ],
  [
    { target: "u3", names: ["D6", "Q9"], regions: [REGION] },
    { kind: "regions", file: "a.kicad_pcb", regions: [REGION], refs: ["D6"] },
  ],
  [
    { target: "u3", names: ["D6", "R9"] },
    { kind: "items", refs: ["D6", "R9"], nets: [] },
  ],
  [{ target: "D6–R9" }, { kind: "items", refs: ["D6", "R9"], nets: [] }],
  [{ target: "R9.2" }, { kind: "items", refs: ["R9"], nets: [] }],
  [
    { target: "R9 tracks", on: "R9" },
    { kind: "items", refs: ["R9"], nets: [] },
  ],
  [{ target: "/usb/DP//usb/DN" }, { kind: "items", refs: [], nets: ["/usb/DP", "/usb/DN"] }],
  [{ target: "DP/DN" }, { kind: "items", refs: [], nets: ["DP", "DN"] }],
  [{ target: "USB" }, { kind: "items", refs: [], nets: ["/usb/DP", "/usb/DN"] }],
  [{ target: "stackup" }, { kind: "stackup" }],
  [{ target: "B.Cu" }, null],
])("a layout rule’s hit, %j, leads to what it names", (named, open) => {
  const hit = { rule: "LW-1", text: "Off", severity: "warning", ...named };
  const part = (ref: string) => ({ ref, value: "", sheet: null, footprint: "", fields: {} }) as never;
  // DP and DN exist both bare and under /usb/, so a pair must be resolved by exact names and not
  // by their endings. The class is a comma-separated list, in which USB has to be found as one
  // entry.
  const nets = ["/usb/DP", "/usb/DN", "DP", "DN"].map((name) => ({
    ...{ name, nodes: [] },
    netClass: name.startsWith("/") ? "USB,Default" : "Default",
  }));
  const index = designIndex({ parts: ["D6", "R9"].map(part), nets });
  const design = { sch: "a.kicad_sch", pcb: "a.kicad_pcb" };
  const { rows } = group("layout", { design, index, layout: { review: { hits: [hit] } } });
  expect(rows[0]!.open).toEqual(open);
});

test("a fault that two checks find is listed by both and counted once", () => {
  const hit = (rule: string, severity: string, also?: "drc" | "impedance") => {
    return { rule, target: "USB", text: "Off", severity, ...(also && { also }) };
  };
  // "also" names another check that finds the same problem. The third hit has none, so the layout
  // group always counts it.
  const hits = [hit("LW-1", "error", "drc"), hit("LW-2", "error", "impedance"), hit("LW-3", "error")];
  // Passing null for the DRC run stands for a check that has not run; leaving the argument out
  // gives a run with one error.
  const counts = (severity: string, drc: CheckRun | null = run([finding({ source: "drc" })])) => {
    const impedance = { lines: [], findings: [{ severity, line: "USB", text: "Off" }] };
    const groups = reviewGroups({ checks: { erc: null, drc }, impedance, layout: { review: { hits } } });
    const { rows, errors } = groups.find(({ id }) => id === "layout")!;
    return [rows.map((row) => row.countedIn), errors, problemCounts(groups).errors];
  };
  // With both other checks at hand, layout counts LW-3 alone: 1 + 1 DRC + 1 impedance = 3. If
  // impedance merely warns, its error is not counted there, so LW-2 counts in layout: 2 + 1 = 3.
  // Without a DRC run LW-1 falls back to layout, again 2 + 1 = 3. The total must not drop in any
  // case, or an error would go missing.
  expect(counts("error")).toEqual([["DRC", "Impedance", undefined], 1, 3]);
  expect(counts("warning")).toEqual([["DRC", undefined, undefined], 2, 3]);
  expect(counts("error", null)).toEqual([[undefined, "Impedance", undefined], 2, 3]);
});

test("what an earlier board was found to have stands beside a spinner while the check runs anew", () => {
  const impedance = { lines: [], findings: [{ severity: "error", line: "USB", text: "Off" }] };
  const told = (...rerunning: "impedance"[]) => {
    const { rows, loading } = group("impedance", { impedance, rerunning });
    return [rows.length, loading];
  };
  // Rerunning sets the loading mark and leaves the old row in place.
  expect([told(), told("impedance")]).toEqual([
    [1, false],
    [1, true],
  ]);
});

test("a line whose impedance is waived among the layout's rules counts in neither check", () => {
  const impedance = { lines: [], findings: [{ severity: "error", line: "RF", text: "Off" }] };
  // This unwaived note is present in each case below. Being mere info, it must neither undo the
  // waiver of the line nor be taken for one.
  const note = { rule: "LW-704", target: "RF notes", on: "RF", text: "A stub", severity: "info", waived: null };
  const errors = (...waivers: (string | null)[]) => {
    const found = waivers.map((waived, i) => ({
      ...{ rule: `LW-${i}`, target: "RF", text: "Off", severity: "error", also: "impedance" as const, waived },
    }));
    const hits = [...found, { ...note, also: "impedance" as const }];
    return problemCounts(reviewGroups({ checks: { erc: null, drc: null }, impedance, layout: { review: { hits } } }))
      .errors;
  };
  // The impedance error vanishes when both hits on its line are waived. One hit left unwaived
  // keeps one error, and with no waivers at all the impedance finding itself is that error.
  expect([errors("LD-1", "LD-2"), errors("LD-1", null), errors()]).toEqual([0, 1, 1]);
});

test("a waiver of a void under a line, or of cuts by its pads, holds for that alone", () => {
  const findings = [
    { severity: "error", line: "RF", text: "Void", fault: "void" as const },
    { severity: "warning", line: "RF", text: "Cut", fault: "cut-by-pads" as const },
  ];
  const counts = (onVoid: string | null, onCut: string | null) => {
    const common = { rule: "LW-602", text: "", also: "impedance" as const };
    // The names tie a hit to the kind of fault: "reference" goes with the void and "cut-by-pads"
    // with the cut. Going by the line RF alone would let one waiver cover both findings.
    const hits = [
      { ...common, target: "RF", names: ["reference"], severity: "error", waived: onVoid },
      { ...common, target: "RF pads", on: "RF", names: ["cut-by-pads"], severity: "warning", waived: onCut },
    ];
    const sources = { impedance: { lines: [], findings }, layout: { routing: { hits } } };
    const { errors, warnings } = problemCounts(reviewGroups({ checks: { erc: null, drc: null }, ...sources }));
    return [errors, warnings, group("impedance", sources).rows[0]!.meta];
  };
  // Waiving the void takes away the error and leaves the warning; waiving the cut does the
  // reverse. The last value is the place of the void's row, which mentions the waiver just when
  // the void itself is waived.
  expect([counts(null, null), counts("LD-1", null), counts(null, "LD-2"), counts("LD-1", "LD-2")]).toEqual([
    [1, 1, "RF"],
    [0, 1, "RF · waived in Layout rules"],
    [1, 0, "RF"],
    [0, 0, "RF · waived in Layout rules"],
  ]);
});

test("KiCad's findings that read the same, but for what was measured, are one row, and layout rules stay single", () => {
  // The severity is a parameter because two findings of equal text but different severity must not
  // be folded together.
  const library = (severity: Finding["severity"]) => finding({ severity, description: "Library missing" });
  const erc = run([library("error"), finding({}), library("warning"), library("error")]);
  const folded = (id: string, sources: Partial<ReviewSources>) =>
    foldRows(group(id, sources), () => true).map(({ row, places }) => [row.severity, row.text, places?.length]);
  // The first and fourth findings fold into one row with two places, at the position of the first.
  // The same text as a warning stays a row of its own, and a row that stands for a single finding
  // has no places.
  expect(folded("erc", { checks: { erc, drc: null } })).toEqual([
    ["error", "Library missing", 2],
    ["error", "Wrong", undefined],
    ["warning", "Library missing", undefined],
  ]);
  // The two findings differ in the measured length, so their full descriptions are not equal. The
  // "actual" part has to be taken out before the texts are compared.
  const near = (mm: string, ref: string) =>
    finding(
      { source: "drc", description: `Too near (clearance 0.2 mm; actual ${mm} mm)` },
      `Pad 1 [A] of ${ref} on F.Cu`,
    );
  const drc = run([near("0.1", "R1"), finding({ source: "drc" }), near("0.15", "R2")]);
  expect(folded("drc", { checks: { erc: null, drc } })).toEqual([
    ["error", "Too near (clearance 0.2 mm)", 2],
    ["error", "Wrong", undefined],
  ]);
  const [{ places } = {}] = foldRows(group("drc", { checks: { erc: null, drc } }), () => true);
  // The measured value that the shared row dropped returns here with each place, so no information
  // is lost.
  expect(placeTexts(places!)).toEqual(["actual 0.1 mm · R1", "actual 0.15 mm · R2"]);
  const hits = ["U1", "U2"].map((target) => ({ rule: "LW-1", target, text: "Far", severity: "error" }));
  // The two hits have the same rule, text and severity and differ in their target, and still they
  // are not folded.
  expect(folded("layout", { layout: { placement: { hits } } })).toHaveLength(2);
});

test("a part number of another value counts, and leads to its parts", () => {
  const [text, short] = ["Ordered as X1, but drawn as 47K: R3.", "MPN of another value: R3"];
  const { rows, errors } = group("bom", { wrongNumbers: [{ severity: "error", text, short, refs: ["R3"] }] });
  // The short text is the row and the full sentence becomes its title.
  expect([errors, rows]).toMatchObject([1, [{ text: short, title: text, open: { kind: "items", refs: ["R3"] } }]]);
  // Before an order a missing one is no problem yet, but shown.
  const lacking = { severity: "info", text, short: "No MPN: R3" };
  expect(group("bom", { wrongNumbers: [lacking] })).toMatchObject({
    errors: 0,
    warnings: 0,
    rows: [{ severity: "info" }],
  });
});

test("what the hub knows of the design as it is now replaces older results, but not a newer run", () => {
  const [old, fresh] = [run([finding({})]), { ...run([]), ranAt: 2 }];
  const first = withKnown(newReviewState(), { erc: old, drc: null }, "a");
  expect(first.checks).toEqual({ erc: { ...old, of: "a" }, drc: null });
  // An equal run for the same design must return the very same state object, even if the run
  // arrives as a copy. A caller that compares by identity then sees no change. The same holds when
  // nothing is known.
  expect(withKnown(first, { erc: { ...old }, drc: null }, "a")).toBe(first);
  expect(withKnown(first, { erc: null, drc: null }, "a")).toBe(first);
  // For another design the kept run is dropped although nothing replaces it, since it says nothing
  // about that design.
  expect(withKnown(first, { erc: null, drc: null }, "b").checks.erc, "another design comes first").toBeNull();
  expect(withKnown(first, { erc: { ...old }, drc: null }, "b").checks.erc?.findings).toBe(old.findings);
  const own = withKnown(first, { erc: fresh, drc: null }, "a");
  // Within one design the later ranAt wins, so the run at 2 is not overwritten by the one at 1.
  // For another design the age no longer matters, and the older run is taken.
  expect(withKnown(own, { erc: old, drc: null }, "a")).toBe(own);
  expect(withKnown(own, { erc: old, drc: null }, "b").checks.erc?.ranAt).toBe(1);
  // Of an earlier design, as a new page hears of it.
  const stale = { erc: { ...old, old: true as const }, drc: null };
  expect(withKnown(newReviewState(), stale, "b").checks.erc).toEqual({ ...old, of: "" });
  expect(withKnown(first, stale, "a").checks.erc?.of).toBe("");
});

test("a check that did not run is never shown as clean", () => {
  const problem = "DRC failed: a.kicad_pcb was saved by KiCad 10.0. Install KiCad 10.0 or later.";
  const states = (checks: ReviewSources["checks"]) => reviewGroups({ checks }).map(({ state }) => state);
  // The states come in the fixed order of the groups, ERC and DRC first. Both the words and the
  // dash say that there is no result, while null, as below for ERC, means that the result can be
  // shown.
  expect(states(NOT_RUN)).toEqual(["Not run", "Not run", "Not run", "—", "—", "—", "Not run"]);
  expect(states({ erc: run([]), drc: run([], { check: "drc", text: problem }) }).slice(0, 2)).toEqual([null, "Failed"]);
  const failed = { erc: null, drc: run([], { check: "drc", text: problem }) };
  // An empty list of hits looks like a pass. As the DRC has failed, the layout group must say "Not
  // run" nonetheless, and impedance must not pass for measured.
  const unread = { checks: failed, layout: { review: { hits: [] } }, design: { sch: null, pcb: "a.kicad_pcb" } };
  const others = reviewGroups(unread).slice(2, 4);
  expect(others.map(({ state }) => state)).toEqual(["Not run", "Not measured"]);
  const design = { sch: "a.kicad_sch", pcb: null };
  expect(group("drc", { design }).state).toBe("—");
  // A design without a board gives the dash, whether there is no layout result or an empty one.
  for (const layout of [null, { classes: { hits: [] } }]) expect(group("layout", { design, layout }).state).toBe("—");
  // The needed version is shortened from 10.0 to 10+. Without one, just the name of the check and
  // "failed" remain, and the details stay out of the short text.
  expect(checkFailText({ check: "drc", text: problem, needs: "10.0" })).toBe("DRC failed · needs KiCad 10+");
  expect(checkFailText({ check: "erc", text: "ERC failed: no output" })).toBe("ERC failed");
});

test.each([
  [[null], "Not measured"],
  [[null, [50, 51]], null],
])("a controlled line without an impedance is told, and does not pass for a good one: %j", (all, state) => {
  const lines = all.map((z, i) => ({ line: { label: `RF${i}`, nets: [`RF${i}`] }, z }));
  // Two info findings go in, one marked as unmeasured and one without a mark, and a single row
  // comes out: of mere notes, that about a missing measurement is shown.
  const findings = (["unmeasured", undefined] as const).map((fault) => ({
    severity: "info",
    line: "RF0",
    text: "Short",
    ...(fault && { fault }),
  }));
  // One measured line is enough to clear the state of the group, but the row for RF0 stays, so its
  // missing value is still told. It never counts as a warning.
  const { rows, warnings, ...found } = group("impedance", { impedance: { lines, findings } });
  expect([rows.map(({ open }) => open), warnings, found.state]).toEqual([
    [{ kind: "impedance", net: "RF0" }],
    0,
    state,
  ]);
});

test("a pair is called as in the impedance tool, though its names may hold slashes themselves", () => {
  // The label joins the two net names with a slash, and the names begin with one as well, hence
  // the double slash. Splitting at the first slash would not give the names back.
  const [nets, label] = [["/usb/D+", "/usb/D-"], "/usb/D+//usb/D-"];
  const finding = { severity: "warning", line: label, text: `${label}: 80 Ω` };
  const impedance = { lines: [{ line: { label, nets }, z: [80, 80] }], findings: [finding] };
  const hit = { rule: "LW-609", target: label, text: `${label}: skew 3 mm`, severity: "warning", waived: null };
  const sources = { impedance, layout: { routing: { hits: [hit] } } };
  // Text and place show the short pair, but the target of the waiver keeps the raw label, since a
  // waiver has to match the rule's own target.
  expect((["impedance", "layout"] as const).map((id) => group(id, sources).rows[0])).toMatchObject([
    { text: "D+ / D-: 80 Ω", meta: "D+ / D-" },
    { text: "D+ / D-: skew 3 mm", meta: "LW-609 D+ / D-", waive: { target: label } },
  ]);
  // One that no impedance is asked of is known by its nets. Those of one name are told apart.
  const both = [...nets, "/aux/D+", "/aux/D-"].map((name) => ({ name, netClass: null, nodes: [] }));
  const split = { ...hit, rule: "LW-105", text: `Pair ${nets.join(" / ")} is split between a and b.` };
  const index = designIndex({ parts: [], nets: both });
  // D+ alone would fit both /usb/ and /aux/ here, so as much of the path is kept as tells them
  // apart.
  expect(group("layout", { index, layout: { routing: { hits: [split] } } }).rows[0]).toMatchObject({
    text: "Pair usb/D+ / usb/D- is split between a and b.",
    meta: "LW-105 usb/D+ / usb/D-",
  });
});

test("impedance, panel and simulation each lead to their place", () => {
  const at: [number, number] = [9, 4];
  const findings = ["USB", "board"].map((line) => ({ severity: "warning", line, text: "Off", at }));
  const impedance = { lines: [{ line: { label: "USB", nets: ["D+", "D-"] }, z: [90, 91] }], findings };
  // A finding about a line opens the first net of that line. "board" is the label of no line, so
  // that row leads nowhere, even with a position at hand.
  expect(group("impedance", { impedance }).rows.map(({ open }) => open)).toEqual([
    { kind: "impedance", net: "D+", at },
    null,
  ]);

  // The stage doubles as the text, so the title of a row tells which stage it came from.
  const having = (...stages: FabFinding["stage"][]) => ({
    findings: stages.map((stage) => ({ severity: "error", text: stage, stage, short: "Short" })),
  });
  const panel = { saved: null, standing: null, plan: having("plan"), lastBuild: having("built", "drc") };
  // Title and place are joined without a space, which is why the expected strings read "builtout
  // of date".
  const titles = (buildCurrent: boolean, drcCurrent: boolean) =>
    group("panel", { panel: { ...panel, buildCurrent, drcCurrent } }).rows.map(({ title, meta }) => title + meta);
  // With a current build its own findings stand and the plan's are left out. Once the build is
  // old, the plan's findings are listed too, and the old ones remain but are marked.
  expect(titles(true, true)).toEqual(["built", "drc"]);
  expect(titles(false, false)).toEqual(["plan", "builtout of date", "drcout of date"]);
  // Another fab has other rules for the panel, but KiCad's DRC goes by the board's.
  expect(titles(false, true)).toEqual(["plan", "builtout of date", "drc"]);
  // Settings that nobody has built a panel with are no fault of the design, unless it has a panel already.
  const unbuilt = { ...panel, lastBuild: null, buildCurrent: false, drcCurrent: false };
  // An unsaved panel counts no error from its plan; with one saved, the same plan counts 1.
  const errors = [null, {}].map((saved) => group("panel", { panel: { ...unbuilt, saved } }).errors);
  expect(errors).toEqual([0, 1]);
  // Nor are those that are tried beside a panel.
  const standing = { plan: having(), lastBuild: having("built"), buildCurrent: true, drcCurrent: true };
  const tried = { ...panel, standing, buildCurrent: false, drcCurrent: false };
  // The standing panel's results replace those of the tried settings, so neither the tried plan
  // nor its build shows up.
  expect(group("panel", { panel: tried }).rows.map(({ title, meta }) => title + meta)).toEqual(["built"]);

  // A check may pass, fail or have no verdict. Each run has one of each, and the failed one alone
  // makes a row.
  const checks = [true, null, false].map((pass) => ({ id: "c", pass, text: "Low", requirement: "REQ-3" }));
  const run = (benchId: string) => ({ benchId, checks, error: null }) as unknown as SimRunSummary;
  const runs = [run("SB-1"), run("SB-2")];
  const metas = (analyses?: JudgedAnalysis[]) => group("sim", { runs, analyses }).rows.map(({ meta }) => meta);
  expect(metas()).toEqual(["SB-1 · REQ-3", "SB-2 · REQ-3"]);
  // The words after the id form the name, and the first two letters of the id select the kind.
  // "failed" follows the status here, but tests override it, because a stale analysis can still
  // have failed before.
  const analysis = (setup: string, verdict: string, status: JudgedAnalysis["last"]["status"] = "fail") => {
    const [setupId = "", ...name] = setup.split(" ");
    const kinds: Record<string, JudgedAnalysis["kind"]> = { SB: "bench", TH: "thermal", RF: "antenna" };
    const last = { at: 1, status, verdict };
    return { kind: kinds[setupId.slice(0, 2)]!, setupId, name: name.join(" "), failed: status === "fail", last };
  };
  const bench = analysis("SB-1 Load step", "1 of 3 fail");
  // Once analyses are given they decide which benches are listed: SB-2 has a run but no analysis
  // and drops out.
  expect(metas([bench])).toEqual(["SB-1 Load step · REQ-3"]);
  const outdated = [bench, analysis("SB-3 Start", "1 pass", "stale")].map((one) => ({
    ...one,
    ...{ failed: false, last: { ...one.last, status: "stale" as const } },
  }));
  // SB-1 still shows the requirement of its failed check, taken from its run. SB-3 has no run, so
  // its row has the name alone.
  expect(metas(outdated)).toEqual(["stale · SB-1 Load step · REQ-3", "stale · SB-3 Start"]);
  // SB-2 may be gone, or have run for the first time.
  const asked = (loading: boolean, error: string | null) =>
    group("sim", { runs, analyses: [bench], judging: { loading, error } });
  // While judging is under way SB-2 is held back and one error counts. If judging fails, its run
  // is listed after all, which makes two.
  expect(asked(true, null)).toMatchObject({ errors: 1, loading: true });
  expect(asked(false, "Disk full")).toMatchObject({ errors: 2, state: "Failed", reason: "Disk full" });
  const others = [
    analysis("TH-1 Idle", "Max 40 °C", "ok"),
    analysis("TH-2 Full load", "Max 130 °C"),
    { ...analysis("RF", "S11 −1.1 dB", "stale"), setupId: null, name: "AE1", failed: true },
    analysis("RF-1 ISM", "S11 −6.2 dB", "warn"),
    // What must be run again is listed, and not counted.
    analysis("RF-2 LoRa", "S11 −12.0 dB", "stale"),
  ];
  // TH-1 is fine and gets no row, and SB-1 adds none with no runs passed. The errors are TH-2 and
  // AE1, which is stale but failed before; RF-2 is stale without a failure and is mere info. AE1
  // has no setup, so it opens by the antenna's name.
  expect(group("sim", { analyses: [bench, ...others] })).toMatchObject({
    errors: 2,
    warnings: 1,
    state: null,
    rows: [
      { text: "Thermal: Max 130 °C", meta: "TH-2 Full load", open: { kind: "bench", benchId: "TH-2" } },
      { text: "Antenna: S11 −1.1 dB", meta: "stale · AE1", open: { kind: "rf", antenna: "AE1" } },
      { severity: "warning", text: "Antenna: S11 −6.2 dB", meta: "RF-1 ISM" },
      { severity: "info", text: "Antenna: S11 −12.0 dB", meta: "stale · RF-2 LoRa" },
    ],
  });
  // What is counted still holds, though something else must be run again.
  const [hot, failedBefore, , passedBefore] = others.slice(1);
  const isOld = (...analyses: JudgedAnalysis[]) => isOutdated(reviewGroups({ checks: NOT_RUN, analyses }));
  // One current problem is enough for the whole not to be outdated, as in the second case. In the
  // first and third, nothing that is listed is current.
  expect([isOld(passedBefore!), isOld(hot!, passedBefore!), isOld(failedBefore!)]).toEqual([true, false, true]);
  // It passed without a part that has no model, of which its checks tell nothing.
  const reserved = analysis("SB-4 Filter", "1 pass · left out: U1", "warn");
  // The run has no checks to make a row from, so the verdict of the analysis itself supplies the
  // text and the warning.
  expect(
    group("sim", { runs: [run("SB-4")].map((one) => ({ ...one, checks: [] })), analyses: [reserved] }),
  ).toMatchObject({
    warnings: 1,
    rows: [{ text: "Bench: 1 pass · left out: U1", open: { kind: "bench", benchId: "SB-4" } }],
  });
  // Both requirements share one row, which names the two ids and opens the first.
  const unchecked = ["Fits 50 × 30 mm", "No lithium cell"].map((text, i) => ({ id: `REQ-${i + 2}`, text }));
  expect(group("sim", { unchecked })).toMatchObject({
    warnings: 0,
    rows: [{ severity: "info", meta: "REQ-2, REQ-3", open: { kind: "brief", id: "REQ-2" } }],
  });
  const points = ["1k", "2k"].map((value, i) => ({
    value,
    checks: [{ id: "corner", pass: i === 0, text: "1.6 MHz" }],
  }));
  const swept = { ...run("SB-1"), sweep: { target: "R2", points } } as unknown as SimRunSummary;
  // The failed check of the run itself is not listed beside the sweep; the points speak for it. Of
  // these 1k passes, so the row names the value 2k at which the check failed.
  expect(group("sim", { runs: [swept] }).rows.map(({ text }) => text)).toEqual(["corner with R2 2k: 1.6 MHz"]);
  const doubtful = { ...run("SB-1"), error: "U1: ad8051.lib is missing", doubts: ["No source has an AC value"] };
  expect(group("sim", { runs: [doubtful] })).toMatchObject({ errors: 1, warnings: 2, state: null });
  // All are about one result.
  const listed = { ...run("SB-1"), doubts: ["R1, R2 are left out", "C1 is left out"] };
  // Doubts about one run fold into a single row that counts them, with the full texts in its
  // title, one to a line.
  expect(group("sim", { runs: [listed] }).rows.at(-1)).toMatchObject({
    text: "Bench: 2 doubts about its result",
    title: "R1, R2 are left out\nC1 is left out",
  });
});

test("a bill of materials is grouped and compared in natural order", () => {
  const part = (ref: string, value = "1k", dnp = false) => ({
    ...{ ref, value, footprint: "R:0603", mpn: "", dnp },
    suppliers: {},
  });
  const now = [part("R10"), part("R3", "2k", true), part("R2"), part("R4", "1k", true)];
  // R4 has the value of R2 and R10 but is not fitted, so it may not join their line.
  expect(groupBom(now).map(({ refs }) => refs.join())).toEqual(["R2,R10", "R3", "R4"]);
  // Nothing else tells a thermistor from a resistor until it has a number.
  expect(groupBom([...now, part("TH1")]).map(({ refs }) => refs.join())).toEqual(["R2,R10", "R3", "R4", "TH1"]);
  const drawn = [...now, { ...part("R9"), symbol: "Thermistor_NTC" }, { ...part("R11"), symbol: "R_Small" }];
  // The thermistor symbol sets R9 apart though its value is 1k too. R_Small is just another
  // drawing of a resistor, so R11 joins the parts that tell no symbol.
  expect(groupBom(drawn).map(({ refs }) => refs.join())).toEqual(["R2,R10,R11", "R3", "R4", "R9"]);
  // As the order files have them: a connector's value is its name, and a capacitor's may be written in two ways.
  const numbered = (ref: string, value: string, mpn = "M1") => ({ ...part(ref, value), mpn });
  // A connector by its footprint, although its ref begins with U. It still shares a line with J7,
  // which has the same number and footprint.
  const inPlace = { ...numbered("U4", "TC3"), footprint: "Connector_JST:XH" };
  const bought = [numbered("J3", "TC1"), numbered("J4", "TC2"), numbered("C1", "100n"), numbered("C2", "0.1uF")];
  const others = [numbered("C3", "1u"), numbered("J5", "Alarm", ""), numbered("J6", "Fan", "")];
  const ordered = (ref: string, number: string) => ({ ...part(ref), suppliers: { LCSC: number } });
  others.push(
    { ...inPlace, ref: "J7", value: "TC4" },
    inPlace,
    ordered("R5", "C1"),
    ordered("R6", "C2"),
    ordered("R7", "C1"),
  );
  // One number joins J3 with J4 despite their values, and C1 with C2 because 100n equals 0.1uF. C3
  // has that number too, but 1u is another amount. J7 and U4 stay apart from J3 by their
  // footprint. J5 and J6 have no number, so their values separate them, and the resistors are
  // split by LCSC number.
  expect(groupBom([...bought, ...others]).map(({ refs, value }) => `${refs}: ${value}`)).toEqual([
    "C1,C2: 100n, 0.1uF",
    "C3: 1u",
    "J3,J4: TC1, TC2",
    "J5: Alarm",
    "J6: Fan",
    "J7,U4: TC4, TC3",
    "R5,R7: 1k",
    "R6: 1k",
  ]);
  // R2 and R4 are unchanged and yield nothing. Two changes to R3 are told in one entry, and the
  // entries are sorted by ref, not by kind.
  expect(bomDiff([part("R1"), part("R2"), part("R3"), part("R4", "1k", true)], now)).toEqual([
    { kind: "removed", ref: "R1", detail: "1k R:0603" },
    { kind: "changed", ref: "R3", detail: "value 1k → 2k, now DNP" },
    { kind: "added", ref: "R10", detail: "1k R:0603" },
  ]);
});

test("a comment follows its pin when KiCad renames the net", () => {
  const nodes = [{ ref: "U1", pin: "4", fn: null, type: null }];
  const index = designIndex({ parts: [], nets: [{ name: "Net-(R7-Pad1)", netClass: null, nodes }] });
  // The net's name is gone from the index, but pin U1.4 is now on the renamed net. If the pin
  // can't be found either, the name is kept as it was.
  expect(anchorNet({ net: "Net-(U1-FB)", via: "U1.4" }, index)).toBe("Net-(R7-Pad1)");
  expect(anchorNet({ net: "Net-(U1-FB)", via: "U9.1" }, index)).toBe("Net-(U1-FB)");
});

test("each check that ran before the design changed is told with its own time", () => {
  // The times are made in the local zone and the expected texts go through dateTimeText as well,
  // so the test holds in any time zone.
  const [early, late] = [20, 30].map((minutes) => new Date(2026, 0, 5, 4, minutes).getTime()) as [number, number];
  const kicads = ["ERC", "DRC"].map((name) => ({ name, at: late }));
  const since = `The design has changed since ERC and DRC ran at ${dateTimeText(late)}`;
  // Checks that ran at the same time share one time; the simulation has an earlier one and gets
  // its own clause.
  expect(outdatedText(kicads)).toBe(`${since}.`);
  expect(outdatedText([...kicads, { name: "Simulation", at: early }])).toBe(
    `${since} and Simulation at ${dateTimeText(early)}.`,
  );
  // A run by another KiCad version is explained by that version, and the text no longer says that
  // the design has changed.
  expect(outdatedText(kicads.map((run) => ({ ...run, by: "9.0.2" })))).toBe(
    `ERC and DRC ran at ${dateTimeText(late)} with KiCad 9.0.2, which is not in use now.`,
  );
});

test("a bench whose run is of an earlier design is told by its name while another's still holds", () => {
  type Changed = JudgedAnalysis["last"]["changed"];
  // The index of a change gives both the id and the time: the second argument becomes SB-2 at 1.
  // Null stands for a run that still holds.
  const told = (...changes: Changed[]) =>
    oldBenchRuns(
      changes.map((changed, i) => {
        const last = { at: i, status: changed ? "stale" : "ok", verdict: null, changed } as const;
        return { kind: "bench", setupId: `SB-${i + 1}`, name: "Supply", failed: false, last };
      }),
    ).map(({ benchId, name, at }) => `${benchId}: ${name} at ${at}`);
  expect(told(null, "schematic")).toEqual(["SB-2: SB-2 Supply at 1"]);
  // Edited itself, it says nothing of the design.
  expect(told("models", "bench")).toEqual(["SB-1: SB-1 Supply at 0"]);
  // If no run holds any more, one entry for the simulation as a whole replaces the names, with the
  // time of the latest run.
  expect(told("schematic", "schematic")).toEqual(["SB-1: Simulation at 1"]);
  // With four outdated benches beside a good one the names are dropped, and the ids alone keep the
  // list short.
  expect(told(null, ...Array<Changed>(4).fill("schematic"))[0]).toBe("SB-2: SB-2 at 1");
  expect(told(null)).toEqual([]);
});
