// A panel before and after KiKit, without it: the settings' findings, the tabs, the preset,
// and reading KiKit and the DRC.

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { checkBites } from "@gavrovesk/hub/panel/bites";
import { settingsFindings } from "@gavrovesk/hub/panel/checks";
import { panelCopies } from "@gavrovesk/hub/panel/copies";
import { classifyDrc, type DrcEntry } from "@gavrovesk/hub/panel/drc";
import { panelFacts } from "@gavrovesk/hub/panel/facts";
import { finishPanel } from "@gavrovesk/hub/panel/jobs";
import { kikitErrors } from "@gavrovesk/hub/panel/kikit/errors";
import { checkOutline } from "@gavrovesk/hub/panel/outline";
import { planPanel } from "@gavrovesk/hub/panel/plan";
import { checkPlanes } from "@gavrovesk/hub/panel/planes";
import { bareLengths, kikitPreset, unknownKeys } from "@gavrovesk/hub/panel/preset";
import { proposeSettings } from "@gavrovesk/hub/panel/proposal";
import { readBoard } from "@gavrovesk/hub/panel/reading";
import { applyPatch, defaultSettings } from "@gavrovesk/hub/panel/settings";
import { panelHashes, readSource } from "@gavrovesk/hub/panel/source";
import { plotSettings } from "@gavrovesk/hub/panel/source/project";
import { withoutVCuts } from "@gavrovesk/hub/panel/vcuts";
import { verifyPanel } from "@gavrovesk/hub/panel/verify";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import type { PanelPatch } from "@gavrovesk/protocol/wire/panel";
import { describe, expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { boardOf, filled, part, track, via } from "../../../kicad/test/copper.js";

const JLC = fabOf("jlcpcb");
const OUTLINE = '(gr_rect (start 0 0) (end 40 30) (layer "Edge.Cuts"))';
/**
 * Puts the items on a board of 40 × 30 mm whose centre is at 20, 15. Plans count places along an
 * edge from that centre: a via at x 38 lies at 18 on the top edge, which runs from -20 to 20.
 */
const facts = (...items: string[]) => panelFacts(boardOf(OUTLINE, ...items), "amp");
const settings = (patch: PanelPatch = {}, fab = JLC) => applyPatch(defaultSettings(null, fab), patch);
/**
 * Draws a closed ring through corners written as "x,y x,y". For the first corner `at(i - 1)` is
 * `at(-1)`, the last one, which closes the ring. The corners must be parted by single spaces,
 * since a double one would yield an empty corner.
 */
const lines = (points: string) => {
  const corners = points.split(" ").map((at) => at.replace(",", " "));
  return corners.map((at, i) => `(gr_line (start ${corners.at(i - 1)}) (end ${at}) (layer "Edge.Cuts"))`).join("");
};
/**
 * Turns off what would bring findings of its own, so that a test which compares the whole list
 * sees just the rule it is about.
 */
const BARE: PanelPatch = { assembly: "none", fiducials: { count: 0 }, tooling: { count: 0 } };

/**
 * A part with one pad at its origin and a courtyard `wide` mm across and 4 mm high around it. The
 * pattern takes the footprint's closing bracket away and the inserted text puts it back, so the
 * item must end in that bracket.
 */
const across = (ref: string, at: string, wide: number) =>
  part(ref, at, ["A", "0 0"]).replace(
    /\)$/,
    `(fp_rect (start ${-wide / 2} -2) (end ${wide / 2} 2) (layer "F.CrtYd")))`,
  );
/** A printed antenna, whose copper is no pad. */
const antenna = (at: string, length: number) =>
  part("AE1", at, ["A", "0 4"]).replace(
    /\)$/,
    `(fp_line (start 0 0) (end ${length} 0) (stroke (width 0.5) (type solid)) (layer "F.Cu")))`,
  );
/**
 * Gives the part an attribute that tells how it is mounted. It goes in before the first pad, so a
 * drawing that is spliced in there earlier has to end in "(pad" again.
 */
const bought = (item: string, attr = "smd") => item.replace("(pad", `(attr ${attr}) (pad`);

it.each<[PanelPatch, string[]]>([
  [{}, ["info P-34 Tooling holes 1.152 · 1.152 or 2.0 mm"]],
  [{ ...BARE, cuts: { pitch: 0.75 } }, ["warning P-22w Web 0.25 · min 0.3 mm"]],
  [{ ...BARE, tabs: { width: 2 } }, ["error P-21 Tab width 2 · min 5 mm", "warning P-22w Holes per tab 4 · min 5"]],
  [{ ...BARE, layout: { spacing: 1.5 } }, ["info P-20 Spacing 1.5 · 2 mm advised"]],
  [{ ...BARE, rails: { gap: 0 } }, ["warning P-20 Rail gap 0 · min 1.2 mm", "error F-tabs Boards touch · mouse bites"]],
  [
    { ...BARE, cuts: { type: "vcut" }, layout: { spacing: 2 }, tabs: { type: "fixed" } },
    ["warning P-15 Spacing 2 · V-cut 0 mm", "warning F-tabs V-cut needs full tabs"],
  ],
  [{ ...BARE, rails: { type: "none" }, text: "jlcjlcjlcjlc" }, ["error P-50 Remove JLCJLCJLCJLC"]],
  [{ ...BARE, rails: { width: 2 } }, ["error P-30 Rails 2 · min 3 mm"]],
  [
    { assembly: "none", rails: { type: "left-right" }, fiducials: { hoffset: 8 } },
    ["error F-rail Fiducials 9 in · rail 5 mm"],
  ],
  [{ assembly: "none", rails: { type: "none" } }, ["error F-rail No rails for fiducials or holes"]],
])("finds in the settings %j", (patch, wanted) => {
  // The whole list is compared, order included, so a rule that speaks up where it should not fails
  // the case too. The fiducial case shows how a reach is counted: an offset of 8 mm is told as 9,
  // 1 mm more than to the centre, against a rail of 5.
  expect(
    settingsFindings(settings(patch), JLC).map(({ severity, rule, short }) => `${severity} ${rule} ${short}`),
  ).toEqual(wanted);
});

// Changing the direction of the rails also changes the offsets, or what sat on a 5 mm rail would
// land 8 mm in. The way back must restore the settings exactly, even with a patch in between that
// sets the rail width to the 5 mm it already has.
it("keeps fiducials and tooling holes on their rails when those run the other way", () => {
  const wanted = settings();
  const upright = applyPatch(wanted, { rails: { type: "left-right" } });
  expect(upright).toMatchObject({ fiducials: { hoffset: 3.85, voffset: 8 }, tooling: { hoffset: 2.5, voffset: 3 } });
  expect(settingsFindings(upright, JLC)).toEqual(settingsFindings(wanted, JLC));
  expect(applyPatch(applyPatch(upright, { rails: { width: 5 } }), { rails: { type: "top-bottom" } })).toEqual(wanted);
});

// The same default settings that bring a note on tooling holes from the other fab must bring
// nothing here.
it("holds a generic fab to our own checks alone", () => {
  expect(planPanel(facts(), settings({}, fabOf()), fabOf()).findings).toEqual([]);
});

it("sizes a turned panel, and keeps the tabs of facing edges off what lies near either", () => {
  // Turned by 90°, a board is 30 mm wide and 40 high. The width is 3 × 30 + 2 × 2 = 94, and the
  // height 2 × 40 + 2 between the rows, plus two rails of 5 and two gaps of 2, which makes 96.
  expect(planPanel(facts(), settings({ layout: { cols: 3, rotation: 90 } }), JLC).panel).toEqual({
    width: 94,
    height: 96,
    boards: 6,
  });
  const tabs = (patch: PanelPatch) =>
    planPanel(facts(via("A", "38 0.6")), settings(patch), JLC).tabs!.placed.map(({ edge, at }) => `${edge} ${at}`);
  // The via lies at 18 on the top edge, so the right tab moves from 16.5 to 14.15, where it ends
  // 1.35 mm short of the via's centre. With one row the bottom edge faces no via and keeps 16.5.
  // With two rows the bottom faces another board's top and has to move along with it.
  expect(tabs({ layout: { rows: 1, cols: 1 } })).toEqual(["top -16.5", "top 14.15", "bottom -16.5", "bottom 16.5"]);
  expect(tabs({ layout: { cols: 1 } })).toEqual(["top -16.5", "top 14.15", "bottom -16.5", "bottom 14.15"]);
  // Every other row is turned by 180°, so top edges face each other and a via at 18 meets its twin
  // at -18. The top must therefore avoid both places, though the board has a via at just one of
  // them.
  expect(tabs({ layout: { rows: 3, cols: 1, alternate: "rows" }, tabs: { count: 3 } }).slice(0, 3)).toEqual([
    "top -14.15",
    "top 0",
    "top 14.15",
  ]);
  // The antenna's copper runs from 5 to 19 along the top, 0.5 mm from the edge, while its pad lies
  // over 4 mm inside. Looking at pads alone would let a tab be put across it.
  const { placed, blocked } = planPanel(facts(antenna("25 0.75", 14)), settings({ layout: { cols: 1 } }), JLC).tabs!;
  expect(placed.filter(({ edge, at }) => edge === "top" && at > 2)).toEqual([]);
  expect(blocked.map(({ why }) => why)).toEqual(["copper of AE1"]);
});

it("tells which boards would not hold, or hang on one side", () => {
  const tabs = (patch: PanelPatch) =>
    planPanel(facts(), settings({ layout: { rows: 1, cols: 3 }, rails: { type: "none" }, ...patch }), fabOf())
      .findings.filter(({ rule }) => rule === "F-tabs")
      .map(({ severity, short }) => `${severity} ${short}`);
  // Without rails the outer boards hang on their one neighbour, so both their tabs are on the same
  // side. The board in the middle has tabs at its left and right and is not named.
  expect(tabs({ ...BARE })).toEqual(["warning Tabs in one half of boards 1 and 3"]);
  // One tab for an edge leaves the outer boards with a single one, which is an error. The middle
  // board has two, one from either neighbour, and gets just the warning.
  expect(tabs({ ...BARE, tabs: { count: 1 } })).toEqual([
    "error 1 tab on boards 1 and 3 · min 2",
    "warning Tabs in one half of board 2",
  ]);
  // The facing sides are 30 mm long, so a tab of 40 mm fits on none of them.
  expect(tabs({ ...BARE, tabs: { width: 40 } })).toEqual(["error 0 tabs on boards 1, 2 and 3 · min 2"]);
});

it("names what keeps tabs off, and the nearest settings that would hold the boards", () => {
  // Parts along the top and the bottom, 1 mm from the edge.
  const row = (y: number) => [4, 12, 20, 28, 36].map((x) => part(`R${x}${y}`, `${x} ${y}`, ["A", "0 0"]));
  // Keeps the short text and the last sentence of the long one, which is where the advice stands.
  // The advice has to come from trying other settings on the same board, so each case below closes
  // off one more way out.
  const told = (...items: string[]) =>
    planPanel(
      facts(...items),
      settings({ ...BARE, layout: { rows: 1, cols: 1 }, rails: { type: "top-bottom" } }),
      fabOf(),
    )
      .findings.filter(({ rule }) => rule === "F-tabs")
      .map(({ short, text }) => [short, text.split(". ").at(-1)]);
  // The pads are 1 mm wide and 8 mm apart, which leaves 7 mm between them. A 5 mm tab would have 1
  // mm to spare on either side and is refused, one of 4 mm has 1.5 and fits. Three of the ten
  // parts are named and the rest are counted as +7.
  expect(told(...row(1.2), ...row(28.8))).toEqual([
    ["0 tabs on board 1 · min 2 · in the way: R41.2, R121.2, R201.2 +7", "They would hold with tabs 4 mm wide."],
  ]);
  // Each courtyard spans the full 40 mm of its edge, so no narrower tab helps at the top or the
  // bottom. The left and right edges are still free from y 3 to 27.
  const closed = [across("J1", "20 1", 40), across("J2", "20 29", 40)];
  expect(told(...closed)).toEqual([
    ["0 tabs on board 1 · min 2 · in the way: J1, J2", "They would hold with rails left and right."],
  ]);
  // Five parts on each side, 4 mm high and 5 mm apart, leave gaps of 1 mm, so with the closed top
  // and bottom no edge has room for a tab.
  const sides = [5, 10, 15, 20, 25].flatMap((y) => [1, 39].map((x) => across(`J${x}${y}`, `${x} ${y}`, 3)));
  expect(told(...closed, ...sides)[0]![1]).toMatch(/^No other rails, width or distance from parts would do/);
});

it("tells what fixed tabs would be drilled into", () => {
  const near = [via("A", "20 29.1"), part("R1", "6 0.5", ["A", "0 0"]), bought(across("J1", "30 1.5", 4))];
  const told = (patch: PanelPatch) =>
    planPanel(facts(...near), settings({ ...BARE, ...patch }), fabOf()).findings.map(
      ({ severity, short }) => `${severity} ${short}`,
    );
  // Tabs that may move keep clear of all three items, so nothing is told. Fixed ones stay where
  // the even division puts them.
  expect(told({})).toEqual([]);
  // At 13.3 and 26.7 mm, where J1 is.
  expect(told({ tabs: { type: "fixed" } })).toEqual(["warning Tabs at parts: J1"]);
  // A single tab sits in the middle, at 20 mm, right where the via is at the bottom. The two tabs
  // of the case before end at 15.8 and begin at 24.2, so they pass it by.
  expect(told({ tabs: { type: "fixed", count: 1 } })).toEqual(["warning Mouse bites near copper: via"]);
  // Five tabs lie 6.67 mm apart. The first reaches from 4.2 to 9.2 mm and takes in R1's pad at 6,
  // the third meets the via, and the last two overlap J1's courtyard from 28 to 32.
  expect(told({ tabs: { type: "fixed", count: 5 } })).toEqual([
    "error Mouse bites in copper: R1",
    "warning Mouse bites near copper: via",
    "warning Tabs at parts: J1",
  ]);

  // Their bites follow the outline: here round the left tab's upper end, where R2 is, and clear of a slanting track.
  const notched = lines("10,0 40,0 40,30 0,30 0,9 10,9");
  // The track's bounding box covers part of the top tab at 26.7 mm, from 24.2 to 29.2. The track
  // itself is already about 4.4 mm deep where that tab begins, so judging by the box would name it
  // wrongly. R2's pad touches the notch's lower edge, round the corner from the left tab.
  const inside = [part("R2", "2 9.5", ["A", "0 0"]), track("A", "20 0.5", "28 8")];
  const board = panelFacts(boardOf(notched, ...inside), "amp");
  const { findings } = planPanel(board, settings({ ...BARE, rails: { type: "frame" }, tabs: { type: "fixed" } }), JLC);
  expect(findings.map(({ short }) => short)).toEqual(["Tabs across corners (left)", "Mouse bites in copper: R2"]);
});

it("takes a project that KiCad has only written anew for the same", () => {
  const project = (netclass_assignments: object | null) => {
    const netclass_patterns = [{ netclass: "HV", pattern: "/A" }];
    return plotSettings(JSON.stringify({ net_settings: { netclass_assignments, netclass_patterns } }));
  };
  // The pattern already puts /A in the class HV, so an assignment that repeats it adds nothing and
  // must not change the result. A class written as a string equals a list of that one class. The
  // assignment of /B is in no pattern and has to count.
  expect(project({ "/A": "HV" })).toBe(project(null));
  expect(project({ "/B": "HV" })).toBe(project({ "/B": ["HV"] }));
  expect(project({ "/B": "HV" })).not.toBe(project(null));
});

it("knows a board under every hash that saved panels and order files have of it", async () => {
  const folder = scratch("hashes");
  const setup = "(setup (allow_soldermask_bridges_in_footprints no))";
  // The kept hashes below were taken from exactly this text and the project file next to it.
  // Changing a character of either, the closing line break included, makes them useless as a
  // check.
  const board = `(kicad_pcb (version 20241229) (generator "pcbnew") (general (thickness 1.6)) ${setup})\n`;
  writeFileSync(join(folder, "amp.kicad_pcb"), board);
  writeFileSync(join(folder, "amp.kicad_pro"), '{"net_settings":{"netclass_assignments":{"/B":"HV"}}}');
  // A saved hash may be the present one or a former one, so the test looks in both and does not
  // care which.
  const { sha, former } = (await readSource(join(folder, "amp.kicad_pcb"))).src;
  // A new way to make it brings a line here, and none goes.
  for (const kept of [
    "9ecd863dc1ed2b53e65be6fb2d9159b69e1dca80d70b9126d1a29e00386fd9e7",
    "0016b8c41eafd5387feab3fddd4d1ee2b2f45b8197ceaaebda5f5e17f6c2acd1",
  ])
    expect([sha, ...former]).toContain(kept);
});

it("takes a board for the same whose locks, groups, models and notes alone have changed", async () => {
  const file = join(scratch("notes"), "amp.kicad_pcb");
  // Writes the board and its design rules anew under the same names and reads them back. The notes
  // go in at fixed places, so two calls differ in nothing but the notes and the rules.
  const srcOf = async (notes: Record<"segment" | "part" | "pad" | "model" | "item", string>, rules = "") => {
    const part = `(footprint "R" (layer "F.Cu")${notes.part} (at 1 1) (property "Reference" "R1" (layer "F.SilkS"))
      (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu")${notes.pad}) (model${notes.model}))`;
    const track = `(segment (start 0 0) (end 9 0) (width 0.2)${notes.segment} (layer "F.Cu"))`;
    writeFileSync(file, `(kicad_pcb (version 20241229) ${part} ${track} ${notes.item})\n`);
    writeFileSync(file.replace(/pcb$/, "dru"), `(version 1)${rules}`);
    return (await readSource(file)).src;
  };
  const line = (layer: string) => `(gr_line (start 0 0) (end 1 1) (layer "${layer}"))`;
  const none = { segment: "", part: "", pad: "", model: "", item: "" };
  // Everything in here must leave the hash alone: locks, descriptions, sheet names, pin functions,
  // models, groups and a line on a drawing layer that is not part of the board's making.
  const noted = {
    segment: " (locked yes)",
    part: ' (locked yes) (descr "d") (sheetname "/a/")',
    pad: ' (pinfunction "A")',
    model: ' "R.step" (hide yes)',
    item: `(group "g" (members "1")) ${line("Dwgs.User")}`,
  };
  const { sha } = await srcOf(none);
  const src = await srcOf(noted);
  expect(src.sha).toBe(sha);
  // What panels have that were saved before all this was left out.
  const kept = "264cbaf4a1f6209e19fe9a0e2a7086d6acf0186e2f639cee5a8f44e18bea708f";
  // A panel saved with an older hash must still be recognised. Given that hash as the saved one,
  // `panelHashes` answers with the same hash and not the new one, so that a comparison with the
  // saved panel comes out equal.
  expect([src.former.includes(kept), (await panelHashes(file, { exact: "", sha: kept })).sha]).toEqual([true, kept]);
  // The same line on the silkscreen is printed on the board, so there it has to change the hash.
  expect((await srcOf({ ...none, item: line("F.SilkS") })).sha).not.toBe(sha);
  // A design rule that asks for a part's sheet gives the sheet name a meaning. With such a rule
  // present the name may no longer be left out, or a changed clearance would go unnoticed.
  const bySheet = `(rule "a" (constraint clearance (min 1mm)) (condition "A.memberOfSheet('/a/')"))`;
  expect((await srcOf(noted, bySheet)).sha).not.toBe((await srcOf(none, bySheet)).sha);
});

it("tells of a rail that no tab holds", () => {
  // J1's courtyard runs from x 2 to 38 and begins 1 mm from the top edge, which leaves no room for
  // a tab there. The boards still hold to each other and to the bottom rail, so they make one
  // piece and the top rail the other.
  const board = facts(bought(across("J1", "20 3", 36)));
  const { findings } = planPanel(board, settings({ ...BARE, layout: { rows: 1, cols: 2 } }), fabOf());
  expect(findings.map(({ text }) => text)).toEqual([
    "The panel’s outline makes 2 pieces: boards 1 and 2, a rail. Put the rails on edges that have tabs, or leave them out.",
  ]);
});

it.each<[top: number, PanelPatch, string[]]>([
  [1, {}, ["J1 into next board (top)", "J2 into next board (bottom)"]],
  [0.9, {}, []],
  [0.9, { rails: { gap: 1 } }, ["J2 over rail (bottom)"]],
  // J2's origin lies 0.5 mm past the edge.
  [0.9, { sourceTolerance: 0.5 }, []],
  [0.9, { sourceTolerance: 0.4 }, ["Parts beyond source tolerance"]],
])("judges parts %d and 1 mm past the edges with %j", (top, patch, wanted) => {
  // The pad reaches 0.5 mm from the origin, so J1 ends `top` mm past the top edge and J2 1 mm past
  // the bottom one. With 2 mm between the boards, 1 + 1 leaves nothing and counts as a collision,
  // while 0.9 + 1 leaves 0.1 and passes. A rail gap of 1 mm is likewise too little for J2 and
  // enough for J1.
  const board = facts(part("J1", `20 ${0.5 - top}`, ["A", "0 0"]), part("J2", "20 30.5", ["A", "0 0"]));
  const { findings } = planPanel(board, settings(patch), JLC);
  const planned = findings.filter(({ stage }) => stage === "plan");
  expect(planned.map(({ short }) => short)).toEqual(wanted);
  // 1 mm past one edge meets 1 mm past the other.
  for (const { short = "", text } of planned) {
    // The advice adds 1 mm of air to what sticks out: 1 + 1 + 1 = 3 between two boards, and 1 + 1
    // = 2 between a board and its rail.
    if (short.includes("next board")) expect(text).toMatch(/ apart\)\. Leave 3 mm between the boards\.$/);
    if (short.includes("over rail")) expect(text).toMatch(/, or leave 2 mm between them and the boards\.$/);
  }
});

it("takes a part whose courtyard alone passes the edge for no error", () => {
  const body = (y: number) => `(fp_rect (start -4 ${y}) (end 4 2) (layer "F.Fab")) (pad`;
  const found = (y: number) => {
    // The courtyard begins at y -0.5 in both cases. The drawn body begins at 1.5 + `y`, which is 0
    // for -1.5 and -0.5 for -2, so the body alone decides between warning and error. The body's
    // text ends in "(pad", which `bought` needs to find its place.
    const board = facts(bought(across("J1", "20 1.5", 10).replace("(pad", body(y))));
    const { findings } = planPanel(board, settings({ cuts: { type: "vcut" }, layout: { spacing: 0 } }), fabOf());
    return findings.flatMap(({ rule, severity, text }) => (rule === "F-overhang" ? `${severity} ${text}` : []));
  };
  const rest =
    "past the top edge, into the board it faces (0 mm apart). Use mouse bites, and leave 1 mm between the boards.";
  expect(found(-1.5)).toEqual([`warning J1’s courtyard reaches 0.5 mm ${rest}`]);
  expect(found(-2)).toEqual([`error J1 hangs 0.5 mm ${rest}`]);
  // Nobody need make room on the panel for what is mounted by hand.
  const byHand = facts(bought(across("J1", "20 1", 10), "smd exclude_from_pos_files"));
  const { findings } = planPanel(byHand, settings({ layout: { spacing: 1 } }), fabOf());
  expect(findings.find(({ rule }) => rule === "F-overhang")).toMatchObject({
    text: expect.stringMatching(/\. The fab fits none there: it can also wait until the boards are apart\.$/),
  });
});

it.each<[alternate: PanelPatch["layout"], number]>([
  [{}, 0],
  [{ alternate: "rows" }, 1],
])("takes parts that hang over facing edges for a fault only where they meet, with %j", (layout, wanted) => {
  // Both parts reach 0.9 mm past their edges, together more than the 1.6 mm between the boards. In
  // plain rows J2 at x 20 faces J1 at x 10 and they pass each other. In alternating rows bottom
  // faces bottom, so J2 at x 20 meets its own twin, and 1.8 mm do not fit into 1.6.
  const places = { J1: "10 -0.4", J2: "20 30.4" };
  const board = facts(...Object.entries(places).map(([ref, place]) => part(ref, place, ["A", "0 0"])));
  const { findings } = planPanel(board, settings({ layout: { rows: 2, cols: 1, spacing: 1.6, ...layout } }), JLC);
  expect(findings.filter(({ rule }) => rule === "F-overhang")).toHaveLength(wanted);
});

it("tells where a module's antenna faces the next board, for whoever lays out the rows", () => {
  const rect = (layer: string, half: number) =>
    `(fp_rect (start ${-half} ${-half}) (end ${half} ${half}) (layer "${layer}"))`;
  // The courtyard reaches 12 mm from y 6 and so 6 mm past the top edge, while the body ends 1 mm
  // inside. The part itself does not hang over, but its free space does.
  const module = part("U1", "20 6", ["A", "0 0"]).replace(/\)$/, `${rect("F.CrtYd", 12)}${rect("F.Fab", 5)})`);
  const antennas = (layout: PanelPatch["layout"]) => planPanel(facts(module), settings({ layout }), JLC).antennas;
  const past = { edge: "top", mm: 6, refs: ["U1"] };
  // In plain rows the second row's top edge lies against the first row, so the free space covers a
  // board. Turning the second row puts both top edges at the rails.
  expect(antennas({ rows: 2, cols: 1 })).toEqual([{ ...past, overBoard: true }]);
  expect(antennas({ rows: 2, cols: 1, alternate: "rows" })).toEqual([{ ...past, overBoard: false }]);
});

it.each<[past: number, PanelPatch, string]>([
  [0.04, {}, "warning"],
  [0.2, {}, "error"],
  [0.2, BARE, "warning"],
])("takes a part %d mm over a V-cut, with %j, for an %s", (past, patch, wanted) => {
  // The pad begins `past` mm outside the left edge. A few hundredths of a millimetre are let pass
  // with a warning, and so is more than that when the boards are ordered without assembly, since
  // no part is there while they are cut.
  const board = facts(part("J1", `${0.5 - past} 15`, ["A", "0 0"]));
  const scored = settings({ ...patch, layout: { rows: 1, cols: 2 }, cuts: { type: "vcut" } });
  const found = planPanel(board, scored, fabOf()).findings.find(({ rule }) => rule === "F-overhang");
  expect([found!.severity, found!.short]).toEqual([wanted, "J1 into next board (left)"]);
});

/**
 * A circle of radius 20 around 20, 20 as 128 corners. A quarter turn is 32 steps, so the outermost
 * points at the top, bottom, left and right are corners of the ring.
 */
const ROUND = Array.from({ length: 128 }, (_, i) => (i * Math.PI) / 64).map(
  (turn) => `${20 + 20 * Math.cos(turn)},${20 + 20 * Math.sin(turn)}`,
);

it.each([
  ["a circle", '(gr_circle (center 20 20) (end 40 20) (layer "Edge.Cuts"))'],
  ["short lines", lines(ROUND.join(" "))],
])("holds a round board of %s at its outermost points, and scores it nowhere", (_, outline) => {
  const disc = panelFacts(boardOf(outline), "disc");
  const scored = settings({ ...BARE, layout: { rows: 1, cols: 2 }, cuts: { type: "vcut" }, rails: { type: "none" } });
  // A V-cut needs a straight edge to run along, and two boards side by side meet at their left and
  // right, so those two edges are named.
  expect(planPanel(disc, scored, fabOf()).findings.map(({ short }) => short)).toEqual([
    "No straight edge (left, right)",
  ]);
  // Each edge gets one tab at its outermost point, though the settings ask for more, because the
  // curve falls away from there. Places are rounded since the ring of short lines may be held
  // slightly off the middle, as the 0.2 in a later table shows.
  const { tabs, findings } = planPanel(disc, settings({ ...BARE, layout: { rows: 1, cols: 2 } }), JLC);
  expect([tabs!.placed.map(({ edge, at }) => [edge, Math.round(at)]), findings]).toEqual([
    ["top", "bottom", "left", "right"].map((edge) => [edge, 0]),
    [],
  ]);
});

/**
 * Ears 6 mm wide and 3 mm deep stand at all four corners. The edge between them is set back to y 3
 * and y 27 and runs from x 6 to 34, that is from -14 to 14.
 */
const EARS = "0,0 6,0 6,3 34,3 34,0 40,0 40,30 34,30 34,27 6,27 6,30 0,30";
it.each<[string, string[], PanelPatch, string]>([
  // The via keeps the tabs of both edges off, since they face each other.
  [
    "is set back between its ears",
    [lines(EARS), lines("10,4 30,4 30,5 10,5"), via("A", "12 26.4")],
    {},
    "top -4.15, top 9.5, bottom -4.15, bottom 9.5",
  ],
  [
    "has ears too short for a wide tab",
    [lines(EARS.replaceAll("34,", "32,").replace(/\b6,/g, "8,"))],
    { tabs: { width: 8 } },
    "top -6, top 6, bottom -6, bottom 6",
  ],
  [
    "has a connector on a tongue",
    [lines("0,0 15,0 15,-3 24,-3 24,0 40,0 40,30 0,30"), across("J1", "19.5 -2", 9)],
    {},
    "top -16.5, top 16.5, bottom -16.5, bottom 16.5",
  ],
  [
    "has a tongue at one end",
    [lines("0,0 20,0 20,3 100,3 100,30 0,30")],
    {},
    "top -25.5, top 46.5, bottom -25.5, bottom 46.5",
  ],
  [
    "has a connector in a notch",
    [lines("0,0 6,0 6,3 15,3 15,0 21,0 21,30 0,30"), across("J1", "10.5 4", 8)],
    { tabs: { width: 3 } },
    "top -8, top 8, bottom -8, bottom 8",
  ],
  ["is round, of short lines", [lines(ROUND.join(" "))], {}, "top 0.2, bottom 0.2"],
])("holds a board that %s where it has room", (_, items, patch, wanted) => {
  const board = panelFacts(boardOf(...items), "amp");
  const plan = planPanel(board, settings({ ...BARE, layout: { rows: 2, cols: 1 }, ...patch }), fabOf());
  // The places follow from the outline's steps as much as from the parts. With the tongue at one
  // end, the set-back edge begins at x 20 and the left tab at 24.5 - 2.5 = 22, which leaves 2 mm
  // beside the step. The bottom has no step but takes the same places, since it faces the next
  // row's top.
  const places = plan.tabs!.placed.map(({ edge, at }) => `${edge} ${at}`);
  expect([places.join(", "), plan.findings.filter(({ rule }) => rule !== "F-overhang")]).toEqual([wanted, []]);
});

it.each<[what: string, items: string[], wanted: string, PanelPatch["assembly"]?]>([
  ["nothing at its edges", [], "top-bottom, 2 mm"],
  ["a part over an edge", [bought(across("J1", "20 -1", 5))], "top-bottom, 4 mm"],
  ["one that nobody fits", [bought(across("J1", "20 -1", 5), "smd dnp")], "top-bottom, 2 mm"],
  ["a part over an edge that is ordered bare", [bought(across("J1", "20 -1", 5))], "top-bottom, 2 mm", "none"],
  ["room for tabs at its sides only", [bought(across("J1", "20 3", 36))], "frame, 2 mm"],
  [
    "no room for a tab",
    [bought(across("J1", "20 15", 38)).replace("-19 -2) (end 19 2", "-19 -14) (end 19 14")],
    "top-bottom, 2 mm",
  ],
])("proposes a panel for a board with %s", (what, items, wanted, assembly = "standard") => {
  const board = facts(...items);
  // What is proposed has to stand up to the planner's own checks, so the proposal is planned right
  // away. J1 at y -1 reaches 3 mm past the top edge and gets 3 + 1 = 4 mm of spacing. If nobody
  // fits it, or the boards are ordered bare, the 2 mm stay.
  const proposed = proposeSettings(board, fabOf(), assembly);
  expect(`${proposed.rails.type}, ${proposed.layout.spacing} mm`).toBe(wanted);
  const faults = planPanel(board, proposed, fabOf()).findings.filter(({ severity }) => severity === "error");
  // With a courtyard 1 mm from every edge no settings can help. Two boards and two rails without a
  // tab fall into 4 pieces, and this is the one case in which errors are accepted.
  const none = /^No tab on boards 1 and 2: .* In the way: J1\. .* makes 4 pieces: /;
  expect(faults.map(({ text }) => text).join(" ")).toMatch(what === "no room for a tab" ? none : /^$/);
});

it.each([
  ["smd dnp", [], []],
  // Somebody mounts it by hand.
  ["through_hole exclude_from_pos_files", ["J1"], ["warning"]],
])("counts a part over the edge that is “%s” as one that is there, or not", (attr, refs, severities) => {
  // Both attributes keep the part from being placed by the fab, but they differ in what they mean
  // for the finished board. One that is not fitted sticks out nowhere, whereas one mounted by hand
  // does and is worth a warning.
  const { overhang, findings } = planPanel(facts(bought(across("J1", "20 -1", 5), attr)), settings(), fabOf());
  const told = findings.flatMap(({ rule, severity }) => (rule === "F-overhang" ? severity : []));
  expect([overhang.top.refs, told]).toEqual([refs, severities]);
});

it("names the parts on both edges that face each other where no tab fits between them", () => {
  // J1 covers the top from x 0 to 24 and J2 the bottom from 16 to 40. Each edge alone has 16 mm
  // free, but the free stretches lie at opposite ends, so facing edges share none. The message
  // must name both parts, or moving one of them would seem pointless.
  const board = facts(bought(across("J1", "12 2", 24)), bought(across("J2", "28 28", 24)));
  const { findings } = planPanel(board, settings({ ...BARE, layout: { rows: 2, cols: 1 } }), JLC);
  expect(findings.flatMap(({ rule, text }) => (rule === "P-23" ? text : []))).toEqual([
    "No clear stretch on the top edge and, facing it, on the next board’s bottom for a 5 mm tab: J1 (top), J2 (bottom) in the way.",
    "No clear stretch on the bottom edge and, facing it, on the next board’s top for a 5 mm tab: J2 (bottom), J1 (top) in the way.",
  ]);
});

it("tells how wide a tab may be that fits", () => {
  // The courtyard ends at x 28 and leaves 12 mm up to the corner. The distances from the part and
  // from the corner take 2.5 mm of that, so 9.5 mm is the widest tab that fits.
  const [board, width] = [facts(bought(across("J1", "14 2", 28))), 10];
  const { findings } = planPanel(board, settings({ layout: { rows: 1, cols: 1 }, tabs: { width } }), JLC);
  expect(findings.flatMap(({ rule, text }) => (rule === "P-23" ? text : []))).toEqual([
    "No clear stretch on the top edge for a 10 mm tab: J1 in the way. One up to 9.5 mm wide would fit.",
  ]);
});

it("leaves the gap beside an ear that the fab mills", () => {
  const board = panelFacts(boardOf(lines(EARS)), "amp");
  const { tabs } = planPanel(board, settings({ ...BARE, layout: { rows: 2, cols: 1 } }), JLC);
  // A tab at 10.3 ends at 12.8, and the ear begins at 14. The 1.2 mm between them is the smallest
  // gap that this fab accepts, and the same limit is told for a rail gap of 0 in the settings'
  // findings.
  expect(tabs!.placed.slice(0, 2).map(({ at }) => at)).toEqual([-10.3, 10.3]);
});

it("misses no logo beside the board on its copies", async () => {
  const root = scratch("logo");
  const logo = (ref: string, at: string) =>
    `(footprint "L:G" (layer "F.Cu") (at ${at}) (property "Reference" "${ref}") (fp_line (start 0 0) (end 5 0) (layer "F.Cu")))`;
  // G1 starts on the board and runs to x 43, past its edge, and is still copied. G2 lies wholly
  // beside the board, so no copy will have it and it must not be expected on any.
  const items = [OUTLINE, part("R1", "5 5", ["A", "0 0"]), logo("G1", "38 5"), logo("G2", "60 5")];
  writeFileSync(join(root, "amp.kicad_pcb"), boardOf(...items).text);
  const design = { pro: "amp.kicad_pro", pcb: "amp.kicad_pcb", sch: null } as Design;
  expect((await readBoard(root, design, [])).copied).toEqual(["R1", "G1"]);
});

it("writes presets that KiKit reads as they are meant", () => {
  const options = { sourceTolerance: 1, tabsPlugin: null, refillZones: false };
  const preset = kikitPreset(settings({ text: " A ", rails: { type: "left-right" }, cuts: { offset: -0.2 } }), options);
  // Lengths go out as strings with their unit, and the text loses the blanks around it. On upright
  // rails the text is turned and set 2.5 mm in, the middle of a 5 mm rail.
  expect(preset).toMatchObject({
    cuts: { offset: "-0.2mm" },
    text: { text: "A", hoffset: "2.5mm", orientation: "90deg" },
  });
  const scored = kikitPreset(settings({ cuts: { type: "vcut" }, rails: { type: "frame" } }), options);
  // The two presets between them use other cuts and rails, so keys written in just one of these
  // cases are checked as well.
  expect([preset, scored].flatMap((one) => [...unknownKeys(one), ...bareLengths(one)])).toEqual([]);
  // The check itself needs a counterexample, or an empty result above would prove nothing. A width
  // without a unit is told, but `hcount` is a plain number by right and is let pass.
  const wrong = { tabs: { spacing: "1mm", width: 3, hcount: 2 }, panel: {} };
  expect([unknownKeys(wrong), bareLengths(wrong)]).toEqual([["tabs.spacing", "panel"], ["tabs.width"]]);
});

it("leaves KiKit the names that it fills in, and doubles other braces", () => {
  const preset = kikitPreset(settings({ text: "Rev {2} {boardRevision} }" }), {
    sourceTolerance: 1,
    tabsPlugin: null,
    refillZones: false,
  });
  // Single braces mark a name to be filled in, so braces that enclose no such name have to be
  // doubled to come out as they were typed. That holds for a lone one too.
  expect(preset.text!.text).toBe("Rev {{2}} {boardRevision} }}");
});

it("finishes a panel for the folder in which it is saved", () => {
  const project = "$" + "{KIPRJMOD}/";
  const kept = ["/a.step", "C:/a.step", "$" + "{LIB}/a.step", "kicad-embed://a.step"];
  const panel = (layer: string, paths: string[]) =>
    `(kicad_pcb (gr_text "V-CUT" (layer "${layer}")) (footprint ${paths.map((path) => `(model "${path}")`).join("")}))`;
  // The panel lies one folder below the project, so paths relative to the project get a "../".
  // Absolute paths, a drive letter, another variable and an embedded file do not depend on the
  // folder and stay. The V-cut label leaves the outline layer, where text would count as an edge.
  expect(finishPanel(panel("Edge.Cuts", [`${project}a.step`, "3d/a.step", ...kept]))).toBe(
    panel("Cmts.User", [`${project}../a.step`, "../3d/a.step", ...kept]),
  );
});

it("reads KiKit's failures", () => {
  // Twenty places are reported and twelve are kept, so one repeated fault cannot flood the list.
  // The line that says the result was saved makes the failure one that does not stop the job.
  const markers = kikitErrors(`error markers was saved\n${"- Location [1, -2.5]\n    Bad tab\n".repeat(20)}`);
  expect([markers.fatal, markers.findings.map(({ text }) => text)]).toEqual([
    false,
    Array(12).fill("KiKit at (1.00, -2.50) mm: Bad tab"),
  ]);
  // Debug lines are dropped and what is left is joined into one line.
  expect(kikitErrors("12:00:00: Debug: x\nTraceback\nKeyError").findings[0]!.text).toBe("KiKit: Traceback KeyError");
});

it("names what a built panel lacks", () => {
  // A copy is told by the prefix of its nets, which counts from 0, while the messages count boards
  // from 1. The part that `Board_1` lacks is therefore missing from board 2.
  const copy = (ref: string, n: number) => part(ref, `${10 + 20 * n} 10`, [`Board_${n}-A`, "0 0"]);
  const { findings } = verifyPanel(
    boardOf(OUTLINE, copy("U1", 0), copy("J1", 0), copy("U1", 1)),
    ["U1", "J1"],
    settings({ tooling: { count: 0 } }),
    JLC,
  );
  // The settings ask for four copies and the panel has two, of which just the first is complete.
  // The order of the list is part of the check, with the missing copies before what follows from
  // them.
  expect(findings.map(({ short }) => short)).toEqual([
    "Copies 2 · settings 4",
    "Missing from copies: J1",
    "Top fiducials 0 · settings 3",
    "No tabs",
    "Panel 40×30 · min 70×70",
  ]);
  expect(findings[1]!.text).toContain("J1 (board 2)");
  const alone = settings({ ...BARE, layout: { rows: 1, cols: 1 }, rails: { type: "none" } });
  expect(verifyPanel(boardOf(OUTLINE, copy("U1", 0)), ["U1"], alone, JLC).findings).toEqual([]);
  // A mounting hole has no net and so no prefix to tell its copy by. It still has to count as
  // present, or a board with nothing else on it would seem to be missing.
  expect(verifyPanel(boardOf(OUTLINE, part("H1", "5 5", ["", "0 0"])), ["H1"], alone, JLC).findings).toEqual([]);
});

it("gives a hole without a net to its own board, also where a neighbour's part hangs over it", () => {
  // The copies are 20 mm apart. H1 of the first is at x 18, 3 mm from J1 of the second at 15 and
  // 10 mm from its own U1 at 8. Going by the nearest part would give the hole to the wrong board.
  const copy = (n: number) =>
    Object.entries({ J1: -5, U1: 8, H1: 18 }).map(([ref, x]) =>
      part(ref, `${x + 20 * n} 5`, [ref === "H1" ? "" : `Board_${n}-A`, "0 0"]),
    );
  const { copyOf } = panelCopies(boardOf(...copy(0), ...copy(1), ...copy(2)).footprints());
  expect([...copyOf.values()].map((one) => one?.index)).toEqual([1, 1, 1, 2, 2, 2, 3, 3, 3]);
});

describe("the outline of two boards with a slot, 2 mm apart", () => {
  // One row of three mouse bites, 1 mm apart and running downwards. The number in the name tells
  // one row from another, so two rows with the same `n` would be taken together.
  const bites = (n: number, x: number, y: number) =>
    [0, 1, 2].map((i) => part(`KiKit_MB_${n}_${i}`, `${x} ${y + i}`, ["", "0 0"])).join("");
  const TABS = [bites(1, 10, 1), bites(2, 12, 1), bites(3, 10, 7), bites(4, 12, 7)].join("");
  const SLOT = "16,0 16,3 18,3 18,0";
  // Runs round both boards and in between them as far as the tabs, which reach from y 1 to 3 and
  // from 7 to 9. The opening between the tabs is a ring of its own, `GAP`. `SLOT` is the second
  // board's slot, 12 mm to the right of the first one's.
  const OUTER = `0,0 4,0 4,3 6,3 6,0 10,0 10,1 12,1 12,0 ${SLOT} 22,0 22,10 12,10 12,9 10,9 10,10 0,10`;
  const GAP = "10,3 12,3 12,7 10,7";
  const board = panelFacts(boardOf(lines("0,0 4,0 4,3 6,3 6,0 10,0 10,10 0,10")), "amp");
  // A mill radius of 1 mm cannot open anything under 2 mm, and both the slot and the gap between
  // the boards are exactly 2 mm wide. That puts the cases on the limit and explains the advice to
  // set it to 0.
  const two = settings({ ...BARE, layout: { rows: 1, cols: 2 }, rails: { type: "none" }, millRadius: 1 });
  const MILL = " The mill radius of 1 mm closes what is narrower than 2 mm: set it to 0.";

  it.each<[string, string[], string, PanelPatch?, string?]>([
    ["is as planned", [OUTER, GAP], ""],
    [
      "lacks a slot",
      [OUTER.replace(SLOT, ""), GAP],
      `The panel is solid where the board has a slot, at 17, 1.5 (board 2).${MILL}`,
    ],
    [
      "has a slot that the mill hardly enters",
      [OUTER.replace(SLOT, "16,0 16,0.1 16.3,0.7 17,1 17.7,0.7 18,0.1 18,0"), GAP],
      `The panel is solid where the board has a slot, at 17, 1.6 (board 2).${MILL}`,
    ],
    ["lacks the gap", [OUTER], `The panel is solid between boards 1 and 2, at 11, 5.${MILL}`],
    [
      "cuts into a board",
      [OUTER, GAP, "2,5 3,5 3,8 2,8"],
      "The panel is open where the board is solid, at 2.5, 6.5 (board 1).",
    ],
    [
      "has one tab",
      [OUTER.replace("12,9 10,9", "12,3 10,3")],
      "Only 1 tab on boards 1 and 2: a board needs two to hold. Try other rails, another layout, or tabs nearer to the parts.",
    ],
    [
      "has one tab that could be narrower",
      [OUTER.replace("12,9 10,9", "12,3 10,3")],
      "Only 1 tab on boards 1 and 2: a board needs two to hold. Try other rails, another layout, or narrower tabs nearer to the parts.",
      { tabs: { width: 6 } },
    ],
    [
      "is in two pieces",
      ["0,0 4,0 4,3 6,3 6,0 10,0 10,10 0,10", "12,0 16,0 16,3 18,3 18,0 22,0 22,10 12,10"],
      "The panel’s outline makes 2 pieces: board 1, board 2.",
    ],
    [
      "lies loose in its frame",
      ["-6,-6 28,-6 28,16 -6,16", "-1,-1 23,-1 23,11 -1,11", OUTER, GAP],
      "The panel’s outline makes 2 pieces: boards 1 and 2, a rail. Put the rails on edges that have tabs, or leave them out.",
      { rails: { type: "frame", gap: 1 } },
    ],
    [
      "is one board whose bites lie outside it",
      [
        `-7,0 -2,0 -2,1 0,1 0,0 4,0 4,3 6,3 6,0 10,0 10,1 12,1 12,0 17,0 17,10 12,10 12,9 10,9 10,10 0,10 0,9 -2,9 -2,10 -7,10`,
        "-2,3 0,3 0,7 -2,7",
        GAP,
      ],
      "",
      { layout: { cols: 1 }, rails: { type: "left-right", width: 5 }, cuts: { offset: -0.6 }, millRadius: 0 },
      [bites(1, -0.6, 1), bites(2, 10.6, 1), bites(3, -0.6, 7), bites(4, 10.6, 7)].join(""),
    ],
  ])("%s", (_, rings, wanted, patch = {}, tabs = TABS) => {
    // Taking `SLOT` out of the outline leaves two spaces in a row, which would become an empty
    // corner, so they are joined first.
    const panel = boardOf(...rings.map((ring) => lines(ring.replace(/ +/g, " "))), tabs);
    const errors = checkOutline(panel, board, applyPatch(two, patch), JLC).filter(
      ({ severity }) => severity === "error",
    );
    // Just the first error is compared, so the order in which errors come matters: what is named
    // first should be the cause and not what follows from it.
    expect(errors[0]?.text ?? "").toBe(wanted);
  });
});

it.each<[string, string, string | undefined]>([
  ["leads through a notch", "12 8,13 8,14 8", undefined],
  ["follows a step of the edge", "7 8,8 8,8 9,8 10", "Tabs across corners · 1"],
])("takes a tab that %s for what it is", (_, row, wanted) => {
  // An L-shaped board: the notch at the lower right begins at x 8 and y 8, and the rail below the
  // board is at y 22. A tab from the notch's upper edge is therefore 14 mm long, where the others
  // cross a gap of 2.
  const board = panelFacts(boardOf(lines("0,0 20,0 20,8 8,8 8,20 0,20")), "amp");
  const rows = ["4 0,5 0,6 0", "3 20,4 20,5 20", row].flatMap((holes, n) =>
    holes.split(",").map((at, i) => part(`KiKit_MB_${n}_${i}`, at, ["", "0 0"])),
  );
  const railed =
    "0,-7 20,-7 20,-2 6,-2 6,0 20,0 20,8 14,8 14,22 20,22 20,27 0,27 0,22 3,22 3,20 0,20 0,0 4,0 4,-2 0,-2";
  // The rows go in backwards, so the result must not depend on the order of the holes in the file.
  // The first row of the second case turns the corner at 8, 8 and lies on two edges at once, which
  // no straight break can follow.
  const panel = boardOf(lines(railed), lines("5,20 5,22 12,22 12,8 8,8 8,20"), ...rows.toReversed());
  const found = checkOutline(panel, board, settings({ ...BARE, layout: { rows: 1, cols: 1 } }), JLC);
  expect(found.find(({ severity }) => severity === "error")?.short).toBe(wanted);
});

it.each<[string, string, string]>([
  ["filled but for a third", "10 17", "Slots closed · 1"],
  ["not closed", "", "Outline not closed"],
])("tells of a cutout or an outline that is %s", (_, start, wanted) => {
  const rect = (from: string) => `(gr_rect (start ${from}) (end 30 20) (layer "Edge.Cuts"))`;
  const alone = settings({ ...BARE, layout: { rows: 1, cols: 1 }, rails: { type: "none" }, millRadius: 1 });
  const open =
    '(gr_line (start 0 0) (end 40 0) (layer "Edge.Cuts"))(gr_line (start 40 0) (end 40 30) (layer "Edge.Cuts"))';
  // The cutout should be open from y 10 to 20 and here begins at 17, so 3 of 10 mm remain. A mill
  // of 1 mm radius can enter those, which shows that being open somewhere is not enough for a
  // cutout to pass.
  const panel = start ? boardOf(OUTLINE, rect(start)) : boardOf(open);
  expect(checkOutline(panel, facts(rect("10 10")), alone, JLC)[0]!.short).toBe(wanted);
});

it("takes V-cuts out of a panel's outline, and not the edges of a gap across it", () => {
  const line = (y: number, width: number) =>
    `(gr_line (start 0 ${y}) (end 40 ${y}) (stroke (width ${width}) (type solid)) (layer "Edge.Cuts"))`;
  const panel = (...lines: string[]) => boardOf(OUTLINE, ...lines).text;
  // All three lines cross the full 40 mm, so length cannot tell a V-cut from the two edges of a
  // gap. They differ in stroke, 0.1 against 0.3 mm. The rest of the text has to come back
  // unchanged.
  const gap = [line(5, 0.1), line(6, 0.1)];
  expect(withoutVCuts(panel(...gap, line(20, 0.3)))).toBe(panel(...gap));
});

it("tells that scored boards lose a small rounding of their corners, and of a V-cut that is missing", () => {
  const line = (points: string) => `(gr_line ${points} (layer "Edge.Cuts"))`;
  // Each entry is the middle of a line's text, two points with the bracket between them. The last
  // one cuts off the corner at 0, 0 by 1 mm.
  const round = ["1 0) (end 40 0", "40 0) (end 40 30", "40 30) (end 0 30", "0 30) (end 0 1", "0 1) (end 1 0"];
  const board = panelFacts(boardOf(...round.map((ends) => line(`(start ${ends})`))), "amp");
  const whole = '(gr_rect (start 0 0) (end 80 30) (layer "Edge.Cuts"))';
  const cut = '(gr_line (start 40 0) (end 40 30) (stroke (width 0.3) (type solid)) (layer "Edge.Cuts"))';
  const panel = boardOf(whole, cut);
  const scored = settings({ ...BARE, layout: { rows: 1, cols: 2 }, cuts: { type: "vcut" }, rails: { type: "none" } });
  // Scoring follows straight lines, so the panel is a plain rectangle and the cut-off corner comes
  // back as a square one. The same panel is right for a board with square corners, as the next
  // check shows.
  expect(checkOutline(panel, board, scored, JLC).map(({ short }) => short)).toEqual(["Corners come out square"]);
  expect(checkOutline(panel, facts(), scored, JLC)).toEqual([]);
  expect(checkOutline(boardOf(whole), facts(), scored, JLC).map(({ short }) => short)).toEqual([
    "V-cut missing · boards 1 and 2",
  ]);
});

it("tells of copper that a copy's plane lacks, but not of the little that tabs take", () => {
  // Copies lie 40 mm apart and their plane begins at the left edge, `width` mm wide. At 40 it
  // equals the board's own plane of 1200 mm².
  const copy = (index: number, width: number) => {
    const net = `Board_${index}-GND`;
    return [
      part("U1", `0 ${40 * index}`, [net, "0 0"]),
      filled(net, "B.Cu", "", 0, 40 * index, width, 40 * index + 30),
    ];
  };
  const board = boardOf(part("U1", "0 0", ["GND", "0 0"]), filled("GND", "B.Cu", "", 0, 0, 40, 30));
  const found = (...widths: number[]) =>
    checkPlanes(boardOf(...widths.flatMap((width, i) => copy(i, width))), board).map(({ text }) => text);
  // A plane 39.5 mm wide lacks 0.5 × 30 = 15 mm², little enough to come from tabs. At 30 it lacks
  // 300 mm², a quarter of the plane, and the net is told without the copy's prefix.
  expect([found(40, 39.5), found(40, 30)]).toEqual([
    [],
    [expect.stringContaining("lacks copper that the board itself has: GND B.Cu of board 2 (300 of 1200 mm²).")],
  ]);

  // Both planes now lack 1 × 30 = 30 mm² at the right edge, but the bites run along the first copy
  // alone. There the loss has a cause and is let pass, while the same loss on the second is told.
  const bites = [0, 10, 20, 30].map((y, i) => part(`KiKit_MB_1_${i}`, `39.5 ${y}`));
  const bitten = boardOf(...copy(0, 39), ...copy(1, 39), ...bites);
  expect(checkPlanes(bitten, board).map(({ short }) => short)).toEqual(["Copper missing: GND B.Cu of board 2"]);
});

it("sorts a panel's DRC into the expected, the board's own and the new", () => {
  const entry = (type: string, ...items: string[]): DrcEntry => ({
    type,
    severity: "error",
    items: items.map((description) => ({ description })),
  });
  const hole = (ref: string) => entry("npth_inside_courtyard", "NPTH pad of KiKit_MB_1_1", `Footprint ${ref}`);
  // KiCad 10 calls the same fault of a copy either name.
  const short = [entry("shorting_items"), entry("track_width")];
  // An excluded violation is one that somebody has accepted in KiCad. It does not count among the
  // errors, yet it still stands for a fault that each copy may bring again.
  const excluded = { ...entry("hole_to_hole"), excluded: true };
  const opening = entry("solder_mask_bridge", "Polygon on F.Mask", "Via [GND] on F.Cu - B.Cu");
  const changed = entry("lib_footprint_mismatch", "Footprint U2");
  // What the board has itself is allowed once per copy, here twice. Three of `clearance` and
  // `shorting_items` taken together less 2 × 1 leave one new, and three of `hole_to_hole` less the
  // two excluded ones leave one as well.
  const own = [entry("clearance"), { ...entry("track_width"), excluded: true }, excluded, opening, changed];
  const violations = [
    hole("H1"),
    {
      ...hole("J1"),
      items: [{ description: "NPTH pad of KiKit_MB_1_1", pos: { x: 12.34, y: 5 } }, ...hole("J1").items!],
    },
    entry("missing_courtyard", "Footprint KiKit_TO_1"),
    entry("drill_out_of_range", "NPTH pad of KiKit_MB_1_1"),
    entry("solder_mask_bridge", "NPTH pad of KiKit_MB_1_1", "Pad 37 [Board_1-/DB3] of BUS1 on F.Cu"),
    entry("solder_mask_bridge", "NPTH pad of KiKit_MB_1_1", "Pad 1 of KiKit_FID_T_1 on F.Cu"),
    entry("hole_clearance", "Track [Board_0-GND] on F.Cu, length 1 mm", "NPTH pad of KiKit_MB_1_2"),
    entry("clearance"),
    entry("track_width"),
    ...short,
    entry("clearance"),
    ...[excluded, excluded, entry("hole_to_hole")],
    // of which a mouse bite brings one
    ...[0, 1, 2].map(() => ({ ...opening })),
    ...[0, 1].map(() => ({ ...changed })),
  ];
  // The tracks meet at 30, 20, far from where the first one starts. Their ids let a violation be
  // traced back to the drawn lines further down.
  const long = '(segment (start 0 20) (end 40 20) (width 0.2) (layer "F.Cu") (net 0) (uuid "T1"))';
  const crossing = '(segment (start 30 10) (end 30 19.7) (width 0.2) (layer "F.Cu") (net 0) (uuid "T2"))';
  const known = { copies: 2, fitted: new Set(["J1"]), hasBites: true, board: boardOf(OUTLINE, long, crossing) };
  const { drc, findings } = classifyDrc({ violations }, { violations: own }, known);
  // Of the 20 violations two are excluded, which leaves 18 errors. The four expected ones are the
  // hole at the unfitted H1, the missing courtyard, the fiducial's opening and the one mask bridge
  // beyond the two that the copies bring.
  expect(drc).toMatchObject({ errors: 18, warnings: 0, expected: 4 });
  // The bridge at BUS1 and the hole too near the track are in none of these texts, though they are
  // errors. They concern mouse bites in copper, which `checkBites` reports from the same list
  // below.
  expect(findings.map(({ severity, text }) => `${severity} ${text}`)).toEqual([
    "info From the panel's own features, expected: npth_inside_courtyard ×1 (tab holes inside the courtyards of parts that are not fitted: H1); missing_courtyard ×1 (KiKit features); solder_mask_bridge ×1 (fiducial openings); solder_mask_bridge ×1 (mouse bites in the solder mask’s openings).",
    "warning Mouse bites or tooling holes are smaller than the board’s design rules allow holes to be (drill_out_of_range ×1). Make them larger, or make sure that the fab drills them.",
    "warning From the board itself, once per copy: track_width ×2, solder_mask_bridge ×2, lib_footprint_mismatch ×2.",
    "error New in the panel: npth_inside_courtyard ×1 at 12.3, 5, clearance or shorting_items ×1, hole_to_hole ×1.",
  ]);

  // A connection that opens comes first, and what a module's free space makes of its neighbours is no error.
  const open = (net: string, ref: string) => ({
    ...entry("unconnected_items", `Pad 1 [${net}] of ${ref} on F.Cu`, `Zone [${net}] on F.Cu, priority 0`),
  });
  const inPanel = {
    violations: [entry("pth_inside_courtyard", "PTH pad 1 [Board_0-/A] of J5", "Footprint U3"), entry("clearance")],
    unconnected_items: [open("Board_0-/A", "R1"), open("Board_1-/A", "R1"), open("Board_0-GND", "U4")],
  };
  // The board's own open /A accounts for one in each of the two copies, so of three open
  // connections just GND is new. Nets are compared without the copy's prefix, or no panel net
  // would match one of the board.
  expect(classifyDrc(inPanel, { unconnected_items: [open("/A", "R1")] }, known).findings).toMatchObject([
    {
      severity: "error",
      text: "1 connection is open in the panel that the board itself has: GND (U4). Boards made from it would not work.",
      short: "Open in the panel: GND",
    },
    {
      severity: "error",
      text: "New in the panel: clearance ×1, pth_inside_courtyard ×1 (between neighbouring boards: J5, U3).",
    },
  ]);
  // Without a report on the board nothing can be subtracted, so all three are told.
  const { findings: alone } = classifyDrc(inPanel, null, known);
  expect(alone[0]!.text, "nobody checked the board itself").toMatch(/^3 connections are open in the panel: \/A /);

  // What the project's severities let KiCad pass over is found on the panel itself.
  const bite = (x: number) =>
    `(footprint "NPTH" (layer "F.Cu") (at ${x} 5) (property "Reference" "KiKit_MB_1_${x}" (at 0 0) (layer "F.SilkS"))
      (pad "" np_thru_hole circle (at 0 0) (size 0.5 0.5) (drill 0.5) (layers "*.Cu" "*.Mask")))`;
  const track = '(segment (start 20 0) (end 20 4.7) (width 0.2) (layer "B.Cu") (net 0))';
  const pads = [part("R5", "5.3 5", ["", "0 0"]), part("R6", "9 5", ["", "0 0"])];
  // Holes are 0.5 mm wide and reach 0.25 mm from their centre. The track ends at y 4.7 and its
  // half width takes it to 4.8, past the hole's rim at 4.75. The antenna's copper begins at 5.05,
  // above the rim at 5.25. R5 overlaps its hole, and R6 is over 3 mm away and must not be named.
  const panel = boardOf(OUTLINE, bite(5), bite(20), bite(30), antenna("28 5.3", 4), ...pads, track);
  // BUS1 is not on this panel and can come just from the DRC list, while R5 and the antenna come
  // just from the drawing. The two sources are merged into one finding.
  expect(checkBites(panel, { violations }).map(({ severity, text }) => `${severity} ${text}`)).toEqual([
    "error Mouse bites are drilled into copper, or too near to it: AE1, BUS1, R5, track. Place the tabs elsewhere.",
  ]);

  // A track's own place is its start.
  const ends = [
    { description: "Track [A] on F.Cu, length 40 mm", uuid: "T1", pos: { x: 0, y: 20 } },
    { description: "Track [B] on F.Cu, length 9.7 mm", uuid: "T2", pos: { x: 30, y: 10 } },
  ];
  // The report gives the starts, 0, 20 and 30, 10, neither of which is near the fault. The place
  // told is where the long track passes the end of the other.
  const met = classifyDrc({ violations: [{ ...entry("clearance"), items: ends }] }, { violations: [] }, known);
  expect(met.findings.map(({ text }) => text)).toEqual(["New in the panel: clearance ×1 at 30, 20."]);

  const clipped = { violations: [entry("silk_over_copper", "Reference field of R4")] };
  expect(classifyDrc(clipped, { violations: [] }, known).findings.map(({ text }) => text)).toEqual([
    "New in the panel: silk_over_copper ×1 (at tabs or neighbouring boards: R4).",
  ]);

  // The board has 99 of them and four copies could bring 396, but the panel's report stops at 199.
  // A count under the allowance then no longer proves that nothing is new, so the user has to be
  // told that the list may be cut short.
  const widths = Array.from({ length: 199 }, () => entry("track_width"));
  const cut = classifyDrc({ violations: widths }, { violations: widths.slice(100) }, { ...known, copies: 4 });
  expect(cut.findings.at(-1)!.text).toMatch(/^KiCad lists only so many .* missing: track_width\./);
});
