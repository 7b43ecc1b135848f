/*
 * Checks the rules LW-601 to LW-614 on boards built from KiCad text and on net classes written by
 * hand. A case usually runs checkRouting, directly or through routed or check, and reads the hits,
 * facts or skipped entries of one rule, often as the strings that saidBy returns. The first suite
 * is about controlled lines and repeatedly compares the result with impedanceCheck on the same
 * copper, as both must tell the same. The second suite holds one large table over shared board
 * fixtures, followed by single tests for budgets, waivers, steps and pours. Waiver tests build a
 * decision from one hit and ask waiversIn whether it still covers a later one. Solved impedances
 * live in the shared SOLVED map, which one test clears and overwrites.
 */
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { impedanceCheck } from "@gavrovesk/hub/impedance/check";
import { traceLines } from "@gavrovesk/hub/impedance/trace";
import { boardPlan } from "@gavrovesk/hub/layout/boardplan";
import { checkRouting, measurable } from "@gavrovesk/hub/layout/checks/routing";
import { inRouting } from "@gavrovesk/hub/layout/checks/routing/lines";
import { beyondPlan } from "@gavrovesk/hub/layout/checks/routing/vias";
import type { ClassRow, LayerPlan, LayoutDecision, LayoutRecord, RoutingStep } from "@gavrovesk/hub/layout/model";
import { waiversIn } from "@gavrovesk/hub/layout/model/items";
import { namedStep } from "@gavrovesk/hub/layout/routestep";
import { SOLVED, takeSolved } from "@gavrovesk/hub/layout/solve";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import type { RuleHit } from "@gavrovesk/protocol/layout/status";
import { calc } from "@gavrovesk/tline/calc";
import { describe, expect, it } from "vitest";
import { boardOf, corners, filled, part, STACKUP, THROUGH, track, via, withRoom } from "../../../kicad/test/copper.js";
import { check, finding, item, OUTLINE, ohms, planOf, row, saidBy } from "./checked.js";

/**
 * The 20 passed as deltaT is the rise that the texts of LW-601 quote as "for a rise of 20 °C". No
 * step or decision enters here, so tests of step budgets or of waivers call check or beyondPlan
 * instead.
 */
const routed = (classes: ClassRow[], items: string[]) =>
  checkRouting({ board: boardOf(...items), layout: planOf({ classes }), nets: null, deltaT: 20 });

/**
 * Makes one separate track for each two neighbouring points, so four points give three tracks.
 * Element i of the slice is point i + 1, and points[i] is where that track starts. The tracks have
 * the default width, which the messages show as 0.2 mm.
 */
const path = (net: string, ...points: string[]) => points.slice(1).map((to, i) => track(net, points[i]!, to));

/**
 * Ground on the first inner layer, from -10, -10 to 60, 10. Lines along y 0 lie 10 mm inside it,
 * whereas a line at y 9.5 is 0.5 mm from its edge, which the cases for LW-613 make use of.
 */
const PLANE = filled("GND", "In1.Cu", "plane", -10, -10, 60, 10);
/**
 * Tests whose result depends on the frequency replace this rate by a single one or by null.
 */
const RF = row("rf", "rf", ["RF"], { ...ohms(50), rate: "868 MHz, 2.4 GHz" });
/**
 * The nets and the pairs are separate fields, and a net can be in the class without being in a
 * pair. One test below replaces only the nets to get that state.
 */
const USB = row("usb", "diff", ["DP", "DN"], { ...ohms(90, "diff"), pairs: [["DP", "DN"]] });
const SIGNAL = row("io", "signal", ["A"]);
/**
 * Runs 10 mm along y 0 from the origin, so the x in a message such as "at 4.5, 0" is also the
 * distance along the line.
 */
const line = (width: number, layer = "F.Cu") => track("RF", "0 0", "10 0", { width, layer });

describe("A controlled line", () => {
  // Adds the stackup to each board, because without it no impedance can be solved. The test that
  // wants a board without one calls routed directly.
  const said = (classes: ClassRow[], ...items: string[]) => saidBy("LW-602", routed(classes, [STACKUP, ...items]));

  // The limits around 50 Ω are 55 Ω at the tolerance of 10% and 60 Ω at twice that. The track of
  // 0.26 mm reads from 55 to 59 Ω and gets a warning, while 0.15 mm reads above 60 Ω and gets an
  // error.
  it.each([
    [0.35, /^$/],
    [0.26, /^warning RF: RF: 5[5-9]\.\d Ω measured; target 50 Ω ±10%\.$/],
    [0.15, /^error RF: RF: \d\d\.\d Ω measured; target 50 Ω ±10%, beyond twice the tolerance\.$/],
  ])("of %s mm is measured against its target", (width, expected) => {
    // An empty list joins to an empty string, so the pattern of the first row demands that nothing
    // is said. The anchors in the other two also fail if a second message is joined on.
    expect(said([RF], PLANE, line(width)).join()).toMatch(expected);
  });

  it("is told what ground beside it makes of it, where none is poured on its layer", () => {
    // The ground class is what lets the message propose a pour, and the line's own clearance of
    // 0.15 mm is how near that pour could come. The board itself has ground on In1.Cu only.
    const classes = [{ ...RF, clearance: 0.15 }, row("gnd", "ground", ["GND"])];
    // The line of 0.26 mm is too narrow by itself, at 55 to 59 Ω, but ground beside it would bring
    // it to 49 or 50 Ω. The hint gives that figure and the call that would add the zone.
    expect(said(classes, PLANE, line(0.26))).toEqual([
      expect.stringMatching(
        /^warning RF: .*±10%\. With GND poured beside it, it is (?:49|50)\.\d Ω\. Call pcb_edit zone \{/,
      ),
    ]);
    // No pour fits between two lines 0.3 mm apart.
    const near = track("B", "0 0.5", "10 0.5", { width: 0.14 });
    // B's edge is at 0.5 - 0.07 = 0.43 and the line's at 0.13, which leaves the 0.3 mm. Ground
    // could then stand on the far side only, so the predicted value falls less, to between 51 and
    // 54 Ω.
    expect(said(classes, PLANE, line(0.26), near)).toEqual([
      expect.stringMatching(
        / With GND poured beside it, it is 5[1-4]\.\d Ω(?:: B leaves it no room on one side)?\. Call/,
      ),
    ]);
    // This pour is on the line's layer but begins at x 20, 10 mm past the line's end, so it does
    // nothing for the impedance. Since the layer has a ground pour already, the message must stop
    // after the tolerance and give no hint.
    const elsewhere = filled("GND", "F.Cu", "part", 20, -5, 30, 5);
    expect(said(classes, PLANE, elsewhere, line(0.26)).join()).toMatch(/target 50 Ω ±10%\.$/);
  });

  it("ends where the antenna that it feeds, drawn in tracks, leaves the plane", () => {
    // The plane ends at x 10, so whatever the line does beyond that has no reference under it.
    const flat = filled("GND", "In1.Cu", "plane", -10, -10, 10, 10);
    // The feed is drawn at the width that meets the target and runs 4 mm past the plane's edge, to
    // 14, 0. Without the exemption for an antenna that stretch would be told as a void.
    const feed = [part("L1", "0 0", ["RF", "0 0", 0.5]), track("RF", "0 0", "14 0", { width: 0.35 })];
    // Two tracks that go on from the feed's end, first 5 mm along y and then to the given point.
    // Whether that point lies beyond x 10 or back over the plane decides if this copper counts as
    // an antenna.
    const arm = (end: string) => [track("RF", "14 0", "14 5"), track("RF", "14 5", end)];
    // With the end at 20, 5 the arm never comes back over the plane and ends at no part, so
    // neither the void nor the arm's narrower track is told.
    expect(said([RF], flat, ...feed, ...arm("20 5"))).toEqual([]);
    // What comes back over the plane, or ends at a part, is a line.
    for (const line of [arm("5 5"), [part("J1", "14 0", ["RF", "0 0", 0.5])]])
      expect(said([RF], flat, ...feed, ...line).join()).toContain("RF crosses a void in In1.Cu's plane");
  });

  it("may lose its plane and its fence, and run near an edge, where its antenna's footprint keeps ground off", () => {
    // The plane stops at x 10, exactly where the antenna's room begins, so the line's last 5 mm
    // lie over the room and not over ground.
    const flat = filled("GND", "In1.Cu", "plane", -10, -10, 10, 10);
    const edge = '(gr_rect (start -5 -5) (end 20 5) (layer "Edge.Cuts"))';
    // The room is part of the footprint and keeps ground off In1.Cu from x 10 to 20. The reference
    // is a parameter because the same room must count for AE1 and must not count for U7.
    const room = (ref: string) => withRoom(part(ref, "16 0", ["ANT", "0 0", 0.5]), '"In1.Cu"', corners(10, -5, 20, 5));
    // The coil joins RF at 15, 0 to ANT at 16, 0, where the antenna's pad is. RF has no pad in the
    // antenna itself, so this part is the only link from the line to the room.
    const coil = part("L1", "15 0", ["RF", "0 0", 0.5], ["ANT", "1 0", 0.5]);
    // Vias stand on both sides at x 1, 4 and 7, over the plane. The remaining 8 mm up to x 15 have
    // no fence, and that must be accepted inside the room as well.
    const vias = [1, 4, 7].flatMap((x) => [via("GND", `${x} 1`), via("GND", `${x} -1`)]);
    const feed = [part("U1", "0 0", ["RF", "0 0", 0.5]), track("RF", "0 0", "15 0", { width: 0.35 }), ...vias];
    // Reads three rules in one string, as the same room has to excuse the void (LW-602), the
    // missing fence (LW-603) and the nearness to an edge (LW-613). An empty string therefore means
    // that all three are quiet.
    const found = (...items: string[]) => {
      const result = routed([RF], [STACKUP, edge, flat, ...feed, ...items]);
      return ["LW-602", "LW-603", "LW-613"].flatMap((rule) => saidBy(rule, result)).join();
    };
    // The way RF, L1, ANT, AE1 is complete here. The cases after it break it in one place each, by
    // a connector in place of the coil and by a part that is no antenna, and the void at x 10 is
    // then told again.
    expect(found(room("AE1"), coil)).toBe("");
    // Of a room that the line doesn't lead to, or that is no antenna's, it needs one.
    for (const items of [
      [room("AE1"), part("J1", "15 0", ["RF", "0 0", 0.5])],
      [room("U7"), coil],
    ])
      expect(found(...items)).toContain("RF crosses a void in In1.Cu's plane at 10");
  });

  it("is measured without the neck in front of a pad", () => {
    // A track of 0.15 mm, which would be an error as a whole line. It starts in the pad's middle,
    // and its end is a parameter because only its length decides whether it is excused.
    const neck = (to: string) => track("RF", "0 0", to, { width: 0.15 });
    const rest = track("RF", "3 0", "10 0", { width: 0.35 });
    const near = track("RF", "1 0", "3 0", { width: 0.35 });
    // The neck is 1 mm long and the line has its full 0.35 mm from there to x 10, in two tracks.
    // The pad of 0.2 mm is itself narrower than the line, so a neck before it is to be expected.
    expect(said([RF], PLANE, part("U1", "0 0", ["RF", "0 0", 0.2]), neck("1 0"), near, rest)).toEqual([]);
    // Now the neck is 3 mm long before a pad of 0.5 mm. That is too much to pass as a neck, so it
    // is measured and found beyond twice the tolerance, although the other 7 mm are right.
    expect(said([RF], PLANE, part("U1", "0 0", ["RF", "0 0", 0.5]), neck("3 0"), rest).join()).toContain("twice");
  });

  /** Tracks along x; a narrow one has over 70 Ω. */
  const pieces = (...ends: [to: number, width: number][]) =>
    ends.map(([to, width], i) => track("RF", `${ends[i - 1]?.[0] ?? 0} 0`, `${to} 0`, { width }));
  // Each of the pieces starts where the one before it ended, and the first starts at 0. So [3,
  // WIDE], [3.6, NARROW] gives 3 mm at 0.35 mm and then 0.6 mm at 0.15 mm.
  const [WIDE, NARROW] = [0.35, 0.15];
  // A pad round the origin on both outer layers. With size 4 it reaches to x 2, and one case turns
  // its size from 4 4 into 4 1, which keeps its length along the line and takes its breadth.
  const pad = (size: number) => part("J1", "0 0", ["RF", "0 0", size, 'smd rect (layers "F&B.Cu")']);
  // Pads at both ends of a line of 9 mm. Only the case with these ends speaks of what the whole
  // line sends back, and it gets a warning where a bare line would get an error.
  const ends = ["0 0", "9 0"].map((at, i) => part(`J${i}`, at, ["RF", "0 0", 0.35]));
  // Matches the error alone, without the note on the whole line that follows "tolerance" in the
  // milder message. The closing anchor is what tells the two apart.
  const far = expect.stringMatching(/^error RF: RF: .* beyond twice the tolerance\.$/);

  // biome-ignore format: a table
  it.each<[string, string[], ...string[]]>([
    ["short pieces apart", pieces([3, WIDE], [3.6, NARROW], [6, WIDE], [6.6, NARROW], [9, WIDE])],
    ["short pieces round a jog", pieces([3, WIDE], [3.6, NARROW], [3.8, NARROW], [4.4, NARROW], [9, WIDE]), far],
    ["a narrow piece that the whole line bears", [...ends, ...pieces([3, WIDE], [5, NARROW], [9, WIDE])], expect.stringMatching(/^warning RF: RF: .* beyond twice the tolerance; yet with 2 mm at about \d\d Ω the whole line sends back 0\.\d% .*; more than 2% is a fault at ±10%\.$/)],
    ["nothing but a short piece", pieces([0.8, NARROW]), expect.stringMatching(/^skipped: RF: \d\d\.\d Ω measured; target 50 Ω ±10%, but what is off is too short to judge\.$/)],
    ["a narrow piece by a large pad", [pad(4), ...pieces([5, NARROW], [10, WIDE])]],
    ["a narrow piece that leaves a long pad", [pad(4).replace("4 4", "4 1"), ...pieces([5, NARROW], [10, WIDE])], far],
    ["a narrow piece that leaves its pad", [pad(1), ...pieces([5, NARROW], [10, WIDE])], far],
  ])("is judged by its stretches: %s", (_, items, ...expected) => {
    // Rows without an expected text must be silent. Two narrow pieces of 0.6 mm with 2.4 mm of
    // wide track between them pass, but 0.6, 0.2 and 0.6 mm in a row make one stretch of 1.4 mm,
    // which is judged. By the pads, the same narrow 5 mm pass at a pad of 4 by 4 mm and not at 4
    // by 1 mm, so a pad's length alone excuses nothing.
    expect(said([RF], PLANE, ...items)).toEqual(expected);
  });

  it("is judged as a whole where it lies by its pads, as in the check of routed lines", async () => {
    // Pads 1 mm apart along the whole line. A line of n mm needs n + 1 of them to have one at each
    // end, which is why the caller passes length + 1.
    const pads = (count: number) =>
      Array.from({ length: count }, (_, i) => part(`L${i}`, `${i} 0`, ["RF", "0 0", 0.35]));
    // Runs one board through both checks, asserts that they agree and returns the warnings. The
    // assertions inside thus hold for each call below, whatever the caller expects of the text.
    const judge = async (length: number, rate: string | null) => {
      const items = [STACKUP, PLANE, ...pads(length + 1), track("RF", "0 0", `${length} 0`, { width: 0.15 })];
      // The premise of this test: all the copper lies so near to pads that no stretch is left to
      // measure by itself. Should this change, the calls below would no longer reach the judgement
      // of the line as a whole.
      expect(measurable(boardOf(...items), "RF")).toEqual({ copper: length, measurable: 0 });
      const rows = [{ ...RF, rate }];
      const traced = traceLines(boardOf(...items), rows);
      const { lines, findings } = await impedanceCheck(traced, async (one) => calc(one), fabOf("jlcpcb"));
      // Brings the findings into the form that saidBy gives, severity, target and text, so that
      // the two lists can be compared as they are. Findings that are no warnings are dropped.
      const warnings = findings.flatMap(({ severity, text }) => (severity === "warning" ? `warning RF: ${text}` : []));
      // The routing rule must give the same words as the check of traced lines, and nothing at all
      // where that one gives no warning.
      expect(saidBy("LW-602", routed(rows, items))).toEqual(warnings);
      // There is no z because no section could be measured, yet the line still gets a verdict from
      // what it sends back.
      expect(lines[0]).toMatchObject({ z: null, status: warnings.length > 0 ? "warning" : "ok" });
      return warnings.join();
    };
    // The track has the wrong width here too, but 2 mm are too short at this frequency to send
    // back more than the 2% that a tolerance of 10% allows.
    expect(await judge(2, "2.4 GHz")).toBe("");
    const told =
      /^warning RF: RF: with [\d.]+ mm at about \d\d Ω the whole line sends back [2-9][\d.]*% of the power \(1\d[\d.]* dB return loss\) at /;
    // The pattern ties the two figures together: 2% of the power is a return loss of 17 dB and 9%
    // is 10.5 dB, so a share from 2 to 9% goes with a value that starts with 1. At 868 MHz the
    // same 9 mm stay below the limit.
    expect(await judge(9, "2.4 GHz")).toMatch(told);
    expect(await judge(9, "868 MHz")).toBe("");
    // Without a rate the line is still judged, at an assumed 2.4 GHz, and the message has to say
    // that this was assumed.
    expect(await judge(9, null)).toContain(
      "at 2.4 GHz, assumed as its class names no frequency; more than 2% is a fault at ±10%.",
    );
    // Nobody knows how fast a clock's edges are.
    const clock = { ...RF, kind: "clock" as const };
    // The same kind of board as in judge, with a line of 2 mm and three pads, so there is again no
    // section to measure.
    const items = [STACKUP, PLANE, ...pads(3), track("RF", "0 0", "2 0", { width: 0.15 })];
    // For a clock the line isn't judged as a whole, so the routing rule can only report that it
    // was skipped.
    expect(saidBy("LW-602", routed([clock], items))).toEqual(["skipped: RF has no section to measure."]);
    const { lines, findings } = await impedanceCheck(
      traceLines(boardOf(...items), [clock]),
      async (one) => calc(one),
      fabOf(),
    );
    // The other check has a status for this case: it gives the length and the impedance and names
    // the frequency below which they don't matter, instead of calling the line good or bad.
    expect([lines[0]!.status, findings[0]!.text]).toEqual([
      "measured",
      expect.stringMatching(/^RF: 1\.\d mm at about \d\d Ω, too short to matter below [\d.]+ GHz\.$/),
    ]);
  });

  it.each([
    ["with ground on one side", 0.2, []],
    // In the middle of the track it is on both.
    ["where ground ends beside it", 0.35, [filled("GND", "F.Cu", "part", 3.5, -5, 11, -0.325)]],
  ])("reads the same as in the check of routed lines %s", async (_, width, more) => {
    // Pads of 0.2 mm, no wider than either line, so that the two rows differ only in the ground
    // beside the track.
    const ends = [part("U4", "0 0", ["RF", "0 0", 0.2]), part("U5", "10 0", ["RF", "0 0", 0.2])];
    // The pour begins 0.15 mm from the track's edge for either width: at y 0.25 for a track of 0.2
    // mm and at 0.325 for one of 0.35 mm. The second row's extra pour has the same gap on the
    // other side, from x 3.5 on.
    const beside = filled("GND", "F.Cu", "beside", -1, width / 2 + 0.15, 11, 5);
    const items = [STACKUP, PLANE, ...ends, line(width), beside, ...more];
    const { lines } = await impedanceCheck(
      traceLines(boardOf(...items), [RF]),
      async (one) => calc(one),
      fabOf("jlcpcb"),
    );
    // One decimal is what the messages show. Two ends of the range that agree to that decimal
    // become one entry in the set.
    const range = new Set(lines[0]!.z!.map((z) => z.toFixed(1)));
    // With ground on one side all along, the line has one value. The extra pour of the second row
    // makes a second one, and this line proves that the case really has both before they are
    // looked for.
    expect(range.size).toBe(1 + more.length);
    const { facts, hits } = routed([RF], items);
    // The value may stand in a fact or in a hit, depending on whether it is within the tolerance,
    // so both are searched. A range is written with an en dash between its two values.
    expect([...facts.map(({ value }) => value), ...hits.map(({ text }) => text)].join()).toContain(
      `${[...range].join("–")} Ω`,
    );
  });

  it("needs a whole plane on each side that it has", () => {
    // The two halves leave a gap from x 4.2 to 6 across the line, while its ends both lie over
    // ground.
    const halves = [filled("GND", "In1.Cu", "a", -5, -5, 4.2, 5), filled("GND", "In1.Cu", "b", 6, -5, 15, 5)];
    // The void is told at a point within the gap, 0.3 mm past the edge of the first half, not at
    // the edge itself.
    expect(said([RF], ...halves, line(0.35))).toEqual(["error RF: RF crosses a void in In1.Cu's plane at 4.5, 0."]);
    // In2.Cu lies between In1.Cu and B.Cu. The first has its plane, so only the second is named as
    // lacking.
    expect(said([RF], PLANE, line(0.35, "In2.Cu"))).toEqual([
      "error RF: RF has no reference plane beside it on B.Cu (a line on an inner layer is a stripline: a plane on each side).",
    ]);
    // An outer layer needs one plane only, the one next to it. For B.Cu that is In2.Cu, and the
    // ground on In1.Cu doesn't count for it.
    expect(said([RF], PLANE, line(0.35, "B.Cu"))).toEqual([
      "error RF: RF has no reference plane on In2.Cu for its tracks on B.Cu.",
    ]);
    // Calls routed without the stackup. The check of the planes needs no solver, so it still
    // reports the missing one, and the solve is listed as skipped instead of passing in silence.
    expect(saidBy("LW-602", routed([RF], [line(0.35)]))).toEqual([
      "error RF: RF has no reference plane under it on In1.Cu.",
      "skipped: The board has no stackup to solve on; the planes under the lines are checked.",
    ]);
  });

  it("takes a supply for its reference where that fills half of an inner layer", () => {
    // The argument is the pour's right edge, not its width: 60 means from x -5 to 60. In each case
    // with 15 or 60 the line from x 0 to 10 lies wholly over the supply.
    const supply = (width: number) => [OUTLINE, filled("VEE", "In1.Cu", "", -5, -5, width, 40), line(0.35)];
    expect(said([RF], ...supply(60))).toEqual([]);
    // The supply still covers the whole line, but it takes too little of the layer to be accepted
    // as a plane, so the line counts as having none.
    expect(said([RF], ...supply(15))).toEqual(["error RF: RF has no reference plane under it on In1.Cu."]);
    const besideGround = (width: number) => [...supply(width), filled("GND", "In1.Cu", "", -5, 41, 60, 80)];
    // The ground lies from y 41 on, nowhere near the line. Its presence on the layer is enough for
    // the small supply beside it to be accepted, the same one that was refused a moment ago.
    expect(said([RF], ...besideGround(15))).toEqual([]);
    // The supply now ends at x 0, where the line begins. The layer still counts as a plane layer,
    // so the message is that of a void and not that of a missing plane.
    expect(said([RF], ...besideGround(0)).join()).toContain("crosses a void in In1.Cu's plane");
    // Two supplies with a slit of 0.1 mm between them. With the slit at 30 the line keeps to VEE,
    // and at 5.2 it has to go over from one to the other.
    const split = (at: number) => [
      ...[OUTLINE, line(0.35), filled("VEE", "In1.Cu", "", -5, -5, at, 40)],
      filled("VCC", "In1.Cu", "", at + 0.1, -5, 60, 40),
    ];
    expect(said([RF], ...split(30))).toEqual([]);
    // The slit runs from 5.2 to 5.3, and the place told is a point just past it, at 5.5. Both nets
    // are named because the trouble is the change of reference, not a missing plane.
    expect(said([RF], ...split(5.2))).toEqual(["error RF: RF crosses from VEE to VCC in In1.Cu's plane at 5.5, 0."]);
  });

  it("may cross the hole in the plane at its own pad", () => {
    // The pad reaches to x 0.75 and the plane begins at 1.1. The line has no plane under it until
    // then, which is taken for the pad's own hole.
    const jack = part("J1", "0 0", ["RF", "0 0", 1.5, THROUGH]);
    expect(said([RF], jack, filled("GND", "In1.Cu", "plane", 1.1, -5, 15, 5), line(0.35))).toEqual([]);
    // The plane now starts at 1.4 for both sizes. A pad of 1 mm ends at 0.5 and leaves 0.9 mm
    // without a plane, and one of 0.5 mm ends at 0.25 and leaves 1.15 mm.
    const flat = (size: number) => part("J1", "0 0", ["RF", "0 0", size]);
    const cutOut = filled("GND", "In1.Cu", "plane", 1.4, -5, 15, 5);
    expect(said([RF], flat(1), cutOut, line(0.35))).toEqual([]);
    // The hole is too large for the small pad, so it is told as a void, at 1, 0, in the part
    // between the pad and the plane's edge.
    expect(said([RF], flat(0.5), cutOut, line(0.35)).join()).toContain("crosses a void in In1.Cu's plane at 1, 0");
  });

  it("tells a line's void again once it is much longer than when it was waived, or there is another", async () => {
    const ends = [part("J1", "0 0", ["RF", "0 0", 0.2]), part("U5", "10 0", ["RF", "0 0", 0.2])];
    // Draws a ground plane from x -5 to 15 with the given gaps in it, and returns what both checks
    // tell of the line over it.
    const told = async (...voids: [from: number, to: number][]) => {
      // The flat list holds the planes' left and right edges in turn. A gap from 4 to 4.6 gives
      // -5, 4, 4.6, 15, that is one plane from -5 to 4 and another from 4.6 to 15.
      const edges = [-5, ...voids.flat(), 15];
      // There is always one plane more than there are gaps, and the added pair only supplies that
      // extra turn. Its zeros are never read, as the map uses nothing but the index.
      const planes = voids
        .concat([[0, 0]])
        .map((_, i) => filled("GND", "In1.Cu", "", edges[2 * i]!, -5, edges[2 * i + 1]!, 5));
      const items = [STACKUP, ...ends, ...planes, line(0.35)];
      // The solver is fixed at the target of 50 Ω, so the findings that remain are about the plane
      // and not about the width.
      const { findings } = await impedanceCheck(
        traceLines(boardOf(...items), [RF]),
        async () => ({ z0: 50, zdiff: null, delay: 6 }),
        fabOf(),
      );
      const faults = findings.filter(({ severity }) => severity === "error");
      // One hit from the routing rule and one from the other check, brought to the same form by
      // inRouting. A waiver has to treat both alike.
      return [routed([RF], items).hits.find(({ rule }) => rule === "LW-602")!, inRouting("RF", faults)[0]!.told];
    };
    // Takes the first of the two hits only. Its off value records how bad the void was when it was
    // waived, and the later hits are measured against that.
    const [{ rule, target, names, off }] = (await told([4, 4.6])) as [RuleHit];
    // Copies the hit's rule, target, names and off into the decision, as a waiver given for this
    // hit would have them. The names are left out altogether if the hit has none, instead of being
    // set to undefined.
    const isWaived = waiversIn({
      decisions: [item<LayoutDecision>({ id: "LD-1", kind: "waiver", rule, target, ...(names && { names }), off })],
    });
    const later = await Promise.all([told([4.2, 5]), told([4, 7]), told([2, 2.6], [4, 4.6])]);
    // Each inner pair is one board as both checks see it. The waived void is 0.6 mm long: one of
    // 0.8 mm is still covered, one of 3 mm isn't, and neither are two of 0.6 mm, as the second was
    // never waived.
    expect(later.map((hits) => hits.map(isWaived))).toEqual([
      ["LD-1", "LD-1"],
      [undefined, undefined],
      [undefined, undefined],
    ]);
  });

  it("tells a plane that others' tracks cut by its pads as the check of routed lines does", async () => {
    // The pad of J1 is 1 mm wide and reaches to x 0.5, exactly where the plane begins, so the
    // missing ground lies within the pad.
    const ends = [part("J1", "0 0", ["RF", "0 0", 1]), part("U5", "10 0", ["RF", "0 0", 0.2])];
    // The track of C runs on the plane's own layer at x 0.2, under the pad. That other net's
    // copper is there is what turns a void into a plane that was cut.
    const cut = [filled("GND", "In1.Cu", "plane", 0.5, -5, 15, 5), track("C", "0.2 -2", "0.2 2", { layer: "In1.Cu" })];
    const text = "RF has no reference plane below it at 0.13, 0: other nets' tracks cut it at J1.1.";
    const items = [STACKUP, ...ends, ...cut, line(0.35)];
    const found = routed([RF], items);
    // The target is "RF pads" and not "RF", which keeps this milder warning apart from the errors
    // about the line itself.
    expect(saidBy("LW-602", found)).toEqual([`warning RF pads: ${text}`]);
    const hit = found.hits.find(({ rule }) => rule === "LW-602")!;
    // Asks whether a decision on the target RF covers the hit, whose own target is "RF pads". The
    // rule's number and the names are what the four calls below vary.
    const waived = (rule: string, names?: string[]) =>
      waiversIn({
        decisions: [item<LayoutDecision>({ id: "LD-1", kind: "waiver", rule, target: "RF", ...(names && { names }) })],
      })(hit);
    // A decision under LW-704 covers the hit if it has no names or names cut-by-pads. One that
    // names a void doesn't, and neither does one for LW-602 that names the reference, as each was
    // given for something else.
    expect(
      [
        waived("LW-704"),
        waived("LW-704", ["cut-by-pads"]),
        waived("LW-704", ["void"]),
        waived("LW-602", ["reference"]),
      ],
      "as the review’s findings were waived before",
    ).toEqual(["LD-1", "LD-1", undefined, undefined]);
    // A solver that hits the target exactly, so the warning about the plane can't be confused with
    // one about the impedance.
    const solver = async () => ({ z0: 50, zdiff: null, delay: 6 });
    const { findings } = await impedanceCheck(traceLines(boardOf(...items), [RF]), solver, fabOf());
    // The text must be the same as the one that the routing rule gave above, apart from the target
    // before it.
    expect(findings).toContainEqual(expect.objectContaining({ severity: "warning", text }));
  });

  it.each([
    [2, "warning RF pads: RF has no reference plane below it at 1.63, 0: other nets' tracks cut it 1.5 mm from J1.1."],
    [5, "error RF: RF crosses a void in B.Cu's plane at 4.5, 0."],
  ])("on two layers may cross another by its pads, as the check of routed lines says: %d mm off", async (x, text) => {
    const ends = [part("J1", "0 0", ["RF", "0 0", 0.2]), part("U5", "10 0", ["RF", "0 0", 0.2])];
    // The track of C cuts the ground with 0.5 mm to each side of its middle. At x 2 the gap runs
    // from 1.5 to 2.5, near the pad of J1, and at x 5 from 4.5 to 5.5, in the middle of the line.
    const ground = [
      filled("GND", "B.Cu", "plane", -5, -5, x - 0.5, 5),
      filled("GND", "B.Cu", "plane", x + 0.5, -5, 15, 5),
    ];
    const items = [...ends, ...ground, track("C", `${x} -5`, `${x} 5`, { layer: "B.Cu" }), line(0.35)];
    // Removes the inner layers from the file's layer table, so B.Cu becomes the layer next to F.Cu
    // and has to serve as the plane. The board is then parsed again from the changed text.
    const board = new BoardFile("two", boardOf(...items).text.replace(/\(\d "In\d.Cu" signal\) /g, ""));
    // Builds the input itself because routed takes items and not a finished board.
    const found = checkRouting({ board, layout: planOf({ classes: [RF] }), nets: null, deltaT: 20 });
    expect(saidBy("LW-602", found)).toContain(text);
    // The solver always fails, as only the findings about the plane matter here. These must come
    // without any solved value.
    const { findings } = await impedanceCheck(traceLines(board, [RF]), () => Promise.reject(), fabOf());
    // The rejected solve brings a finding of its own, marked unsolved, and this passes over it to
    // the first one that speaks of the plane.
    const { severity } = findings.find(({ fault }) => fault !== undefined && fault !== "unsolved")!;
    // The expected text starts with its severity, so its first word serves to compare the other
    // check: a warning 1.5 mm from the pad, an error in the middle.
    expect(severity).toBe(text.split(" ")[0]);
  });

  it("is coplanar with ground close beside it", () => {
    // The line's edge is at y 0.175 and the pour begins at 0.425, which leaves a gap of 0.25 mm on
    // one side.
    const beside = filled("GND", "F.Cu", "pour", -5, 0.425, 15, 5);
    // The fact starts with the number and goes on with its unit and target. parseFloat reads up to
    // the first character that can't belong to a number, so the rest need not be cut off.
    const z = (...more: string[]) =>
      Number.parseFloat(routed([RF], [STACKUP, PLANE, line(0.35), ...more]).facts[0]!.value);
    // Ground beside the track lowers the impedance. The margin of 1 Ω makes sure that the pour has
    // an effect and that the difference isn't mere rounding.
    expect(z(beside)).toBeLessThan(z() - 1);
  });

  it("is measured as a pair where it keeps its gap, and not before both tracks are there", () => {
    // DN first runs straight for 10 mm at 0.27 mm and then turns away at 0.1 mm. Only the straight
    // part can have a partner at a constant gap.
    const first = [track("DN", "0 0", "10 0", { width: 0.27 }), track("DN", "10 0", "12 -2", { width: 0.1 })];
    expect(said([USB], PLANE, ...first)).toEqual([
      "skipped: DP/DN: DP has no tracks yet; the planes under DN are checked.",
    ]);
    // The planes are checked for the one track that is there, so a missing plane shows before the
    // second track is drawn.
    expect(said([USB], ...first)).toEqual(["error DP/DN: DP/DN has no reference plane under it on In1.Cu."]);
    // DP runs 0.42 mm beside DN, and with tracks of 0.27 mm that leaves a gap of 0.15 mm. DN's
    // thin end has no partner beside it, and the single value near 90 Ω shows that it doesn't
    // enter the measurement.
    const { facts } = routed([USB], [STACKUP, PLANE, ...first, track("DP", "0 0.42", "10 0.42", { width: 0.27 })]);
    expect(facts[0]).toEqual({
      label: "Impedance DP/DN",
      value: expect.stringMatching(/^[89]\d\.\d Ω \(target 90/),
      line: "DP/DN",
    });
  });

  it("needs its plane under both tracks of a pair", () => {
    const pair = [track("DN", "0 0", "10 0", { width: 0.27 }), track("DP", "0 0.42", "10 0.42", { width: 0.27 })];
    // The ground ends at y 0.3. DN at y 0 lies over it and DP at 0.42 doesn't, so the point told
    // is on DP even though the message names the pair.
    expect(said([USB], filled("GND", "In1.Cu", "", -5, -5, 15, 0.3), ...pair)).toEqual([
      "error DP/DN: DP/DN crosses a void in In1.Cu's plane at 0, 0.42.",
    ]);
  });

  it("is only noted where it works with any impedance", () => {
    // Has the same copper as the USB pair above, which reads between 80 and 99 Ω, but a target of
    // 120 Ω. The pair is therefore certain to be off.
    const can = {
      ...row("can", "diff", ["CAN_H", "CAN_L"], ohms(120, "diff")),
      pairs: [["CAN_H", "CAN_L"]] as [string, string][],
    };
    const pair = [track("CAN_H", "0 0", "10 0", { width: 0.27 }), track("CAN_L", "0 0.42", "10 0.42", { width: 0.27 })];
    // For the RF line "beyond twice the tolerance" came as an error. Here the same words come as
    // an info, so the severity depends on the interface and not only on the deviation.
    expect(said([can], PLANE, ...pair).join()).toMatch(/^info .* beyond twice the tolerance\.$/);
  });

  it("is not held to a pair's target when it is in no pair", () => {
    // Only the nets are replaced, and the class keeps its pair DP/DN. RF is then a single line
    // under a differential target, which can't be applied to it, so the rule says that it didn't
    // measure.
    expect(said([{ ...USB, nets: ["RF"] }], PLANE, line(0.35))).toEqual([
      "warning RF: RF is in no pair of usb, whose target is differential; it is not measured.",
    ]);
  });

  it("is solved once, until newer solves push it out", () => {
    // The map is shared by all tests in this process and holds what they solved. It has to be
    // empty here, or the first key below would belong to another test's line.
    SOLVED.clear();
    said([RF], PLANE, line(0.35));
    // A Map keeps its keys in the order in which they were added, so this is the oldest entry and
    // thus the first to go when the map is full.
    const [key] = SOLVED.keys();
    // A value that no solver would give for this line. If the message then shows 57.0 Ω, the
    // number was read from the map and not solved again.
    SOLVED.set(key!, 57);
    expect(said([RF], PLANE, line(0.35))[0]).toContain("57.0 Ω");
    // Adds 1001 entries at once. Together with what was there before, that is more than the map
    // keeps.
    takeSolved(Array.from({ length: 1001 }, (_, i) => [`${i}`, null]));
    // The new entries are all kept and the old key is gone, so it is the oldest that makes room,
    // and the newest batch survives whole.
    expect([SOLVED.size, SOLVED.has(key!)]).toEqual([1001, false]);
  });
});

describe("The rules on routed copper", () => {
  // The class of the net A for most cases of LW-601. With a track of 0.2 mm, which can carry 1.03
  // A, 1 A gives an info that 0.3 mm would keep the rise to 10 °C, and 2 A gives a warning that
  // 0.51 mm is needed.
  const power = (current: number, kind: ClassRow["kind"] = "power") => row("vin", kind, ["A"], { current });
  // A line of 30 mm in five tracks of 6 mm. Each of them is shorter than the 7.6 mm that is
  // allowed between ground vias, so a check of single tracks would find nothing wrong, while the
  // line as a whole has no via at all.
  const FEED = path("RF", "0 0", "6 0", "12 0", "18 0", "24 0", "30 0");
  // Five vias 6 mm apart, the first and last 3 mm from the line's ends, so no gap exceeds 7.6 mm.
  // The argument is the side on which they stand, and a fence needs both y 1 and y -1.
  const fence = (y: number) => [3, 9, 15, 21, 27].map((x) => via("GND", `${x} ${y}`));
  // Has no target impedance, unlike RF above, so its cases are about vias, bends and the fence
  // only. The rate is what the allowed gap between vias is worked out from.
  const feed = row("rf", "rf", ["RF"], { rate: "2.4 GHz" });

  it.each([
    ["0.5 A", undefined],
    ["1.5 A", "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 1.5 A; IPC-2221 needs 0.35 mm for a rise of 20 °C."],
  ])("take a part's share of a rail from the Brief's power tree: %s", (amps, text) => {
    // The supply A feeds the converter with 2 A and the driver with the given share. Both currents
    // stand on the diagram's edges as "net · current", and the check has to read them from there.
    const diagrams = [{ id: "power", mermaid: `in -->|A · 2 A| buck\nbuck -->|A · ${amps}| drive[Driver]` }];
    // The function's id is the same as the node's name in the diagram, and its refs tie it to U1
    // on the board. Without this link the share would belong to no part. The cast covers the
    // fields that a real Brief has besides these.
    const brief = { diagrams, functions: [{ id: "drive", refs: ["U1"] }] } as unknown as Brief;
    // U1 hangs on a thin track here beside a load on a wide one. Without a Brief this same board
    // only yields an info that the share of U1 isn't known.
    const board = boardOf(...BESIDE("SN754410"));
    // Takes the shares from the Brief into the layout before the check runs, which itself is given
    // no Brief.
    const layout = boardPlan(planOf({ classes: [power(2)] }), brief);
    // The first element of an empty list is undefined, so the first row demands silence: 0.5 A is
    // less than the 1.03 A that 0.2 mm can carry. The second row's 1.5 A needs 0.35 mm.
    expect(saidBy("LW-601", checkRouting({ board, layout, nets: null, deltaT: 20 }))[0]).toBe(text);
  });

  it("say of a short feed without ground vias that it has none, not that its gaps are small enough", () => {
    // Reads the fact and not the hits, as a feed of 4 mm is shorter than the allowed gap and gives
    // no warning either way.
    const told = (...more: string[]) =>
      routed([feed], [track("RF", "0 0", "4 0"), ...more]).facts.find(({ label }) => label === "Fence RF")?.value;
    // The second board has one via, on one side only, and its largest gap is still the whole 4 mm.
    // That agrees with the table below, where a line fenced on one side counts as open along its
    // full length.
    expect([told(), told(via("GND", "1 1"))]).toEqual([
      expect.stringMatching(/^no via beside its 4 mm ≤ /),
      expect.stringMatching(/^largest gap 4 mm ≤ /),
    ]);
  });

  // The USB pair without its target, so the cases on skew, return vias and plane edges aren't
  // mixed with messages on impedance.
  const pair = { ...USB, target: null };
  // The same nets under another id and another KiCad class. The limit for skew is known for USB
  // alone, so a case with this class must end as skipped and not be measured against USB's.
  const LVDS = { ...pair, id: "lvds", kicad: "LVDS" };
  // Lengths of 40 and 43 mm give a skew of 3 mm, over the limit of 2.5 mm. The table reuses these
  // tracks with other classes, to show that the verdict depends on the interface.
  const SKEWED = [track("DP", "0 0", "40 0"), track("DN", "0 1", "43 1")];
  /** A part whose pad is drawn from corner to corner round a small anchor. */
  const drawn = (from: string, to: string) =>
    part("U1", "0 0", [
      "A",
      "0 0",
      0.2,
      `smd custom (layers "F.Cu") (primitives (gr_rect (start ${from}) (end ${to}) (width 0) (fill yes)))`,
    ]);
  // A connector, a chip 20 mm away, a test point between them and, as the last element, the track
  // that joins them. Cases that draw their own way take the first three elements only, so the
  // order matters.
  const ESD = [
    part("J1", "0 0", ["A", "0 0"]),
    part("U2", "20 0", ["A", "0 0"]),
    part("TP1", "3 0", ["A", "0 0"]),
    track("A", "0 0", "20 0"),
  ];
  // A diode with its line pad at the given point and a ground pad 1 mm beside it. The changed
  // library name is what marks it as a protective part, and a case may replace it again.
  const tvs = (at: string) => part("D1", at, ["A", "0 0", 0.5], ["GND", "0 1", 0.5]).replace("L:P", "L:USBLC6");
  // The crystal's pads are at x 3 and 7, so a track along x 5 passes between them. One of its
  // lines is drawn and the other only has its pad.
  const CRYSTAL = [part("Y1", "5 0", ["XI", "-2 0"], ["XO", "2 0"]), track("XI", "3 0", "3 5")];
  /** A battery that gives more than its charger does, whose BAT is an output by its symbol. */
  const CHARGED = [power(2.4), row("sw", "switching", ["SW", "S"], { current: 0.7 })];
  // The resistor R1 lies between the battery net and the net S, on which the chip has a SENSE pin.
  // With 0.1 Ω it is a shunt, so the charge comes through it and the chip's BAT pin only measures;
  // with 22 Ω it is none, and the 2.4 A flow by the two vias to that pin.
  const charger = (ohms: string) => [
    part("J1", "0 0", ["A", "0 0"], ["GND", "0 5"]),
    part("J2", "0 -9", ["A", "0 0"], ["GND", "-5 0"]),
    part("R1", "10 0", ["A", "0 0"], ["S", "0 5"]).replace('"R1")', `"R1") (property "Value" "${ohms}")`),
    part("L1", "10 9", ["S", "0 0"], ["SW", "5 0"]),
    part(
      "U1",
      "20 0",
      ...(["A BAT output", "S SENSE input", "SW SW output", "VIN VIN power_in"].map((pin, i) => {
        // Splits "A BAT output" into the net, the pin's name and its type. Pin i lies 3 * i mm
        // along y, so BAT is at 20, 0 and SW, the third, at 20, 6.
        const [net, name, type] = pin.split(" ");
        return [net!, `0 ${3 * i}`, 1, `${typed(type!)} (pinfunction "${name}")`];
      }) as [string, string, number, string][]),
    ),
    part("C1", "20 -4", ["A", "0 0"], ["GND", "3 0"]),
    track("A", "0 0", "0 -9", { width: 3 }),
    track("A", "0 0", "10 0", { width: 3 }),
    via("A", "10 0"),
    track("A", "10 0", "18 0", { width: 3, layer: "B.Cu" }),
    via("A", "18 0"),
    track("A", "18 0", "20 0", { width: 3 }),
    track("A", "20 0", "20 -4", { width: 3 }),
  ];
  // A supply on an inner layer that a thin track and one via at 2, 0 bring to the front. What else
  // sits on the track decides how much flows through that via.
  const SUPPLIED = [filled("A", "In1.Cu", "supply", -5, -5, 15, 5), track("A", "0 0", "5 0"), via("A", "2 0")];
  /** A ground of which 6.5 A come back, poured on the back, and what is joined to it on the front by a thin track. */
  const GROUND = [row("gnd", "ground", ["GND"], { current: 6.5 }), row("vin", "power", ["VIN"], { current: 6.5 })];
  // The part's ground pad reaches the plane on the back only by 3 mm of thin track and one via.
  // The net of its second pad tells how much comes back there: a net without a current asks
  // nothing of the track, and VIN brings 6.5 A.
  const toGround = (ref: string, other: string) => [
    filled("GND", "B.Cu", "ground", -10, -10, 30, 10),
    part(ref, "0 0", ["GND", "0 0"], [other, "2 0"]),
    ...[track("GND", "0 0", "-3 0"), via("GND", "-3 0")],
  ];
  /** Ground on both sides, the load on one and the supply's socket on the other, with vias between them. */
  const stitched = (...vias: string[]) => [
    ...["F.Cu", "B.Cu"].map((layer) => filled("GND", layer, layer, -10, -10, 30, 10)),
    part("J1", "0 0", ["GND", "0 0"], ["VIN", "0 20"]),
    part("J2", "20 0", ["GND", "0 0", 1, 'smd rect (layers "B.Cu")'], ["VIN", "0 20"]),
    ...vias.map((at) => via("GND", at)),
  ];
  /**
   * A lamp between a supply and the transistor that switches it, whose small area of ground
   * some vias lead to the plane.
   */
  const LAMP = [
    row("gnd", "ground", ["GND"]),
    row("lamp", "power", ["LAMP-"], { current: 1 }),
    row("vin", "power", ["A"], { current: 3 }),
  ];
  // The transistor Q1 stands on a small ground area, from x 7 to 10 on the front, that touches the
  // plane on the back only by the given vias. The 1 A recorded for LAMP- must return through them,
  // and one via carries 0.84 A.
  const lamp = (...vias: string[]) => [
    filled("GND", "B.Cu", "ground", -10, -10, 30, 10),
    filled("GND", "F.Cu", "area", 7, -2, 10, 2),
    part("J1", "0 0", ["A", "0 0"], ["LAMP-", "0 2"]),
    part("Q1", "8 0", ["GND", "0 0"], ["LAMP-", "0 4"]),
    ...vias.map((at) => via("GND", at)),
  ];
  /** A supply's terminal on the ground's plane, a via that leads a chip there, and a transistor that none does yet. */
  const ENTRY = [
    filled("GND", "B.Cu", "ground", -10, -10, 30, 10),
    part("J1", "0 0", ["GND", "0 0", 1, THROUGH], ["A", "0 5"]),
    part("F1", "0 20", ["A", "0 0"], ["B", "0 5"]),
    part("U1", "9 0", ["GND", "0 0"], ["B", "0 5"]),
    part("Q1", "20 0", ["GND", "0 0"], ["B", "0 5"]),
    via("GND", "9 0"),
  ];
  /**
   * A supply's socket, a regulator and what it feeds, and a transistor, each on a thin track to the ground on the back.
   */
  const HEATED = [
    row("gnd", "ground", ["GND"], { current: 3 }),
    row("vin", "power", ["A", "LAMP-"], { current: 3 }),
    row("5v", "power", ["+5V", "IN"]),
  ];
  // Four parts go to ground by a thin track of 3 mm each, so whichever carries the return stands
  // out by its x. With LAMP- as the switched net, 3 A are recorded for it and Q1 at x 20 is told;
  // with IN there is no current recorded. The pour comes first so that a case can drop it with
  // slice(1).
  const heated = (switched: string) => [
    filled("GND", "B.Cu", "ground", -10, -10, 40, 10),
    part("J1", "30 0", ["GND", "0 0", 1, THROUGH], ["A", "0 5"]),
    part("U1", "0 0", ["GND", "0 0"], ["A", "0 5"], ["+5V", "2 5", 1, typed("power_out")]).replace("L:P", "L:SOT-223"),
    part("U2", "10 0", ["GND", "0 0"], ["+5V", "0 5", 1, typed("power_in")]),
    part("Q1", "20 0", ["GND", "0 0"], [switched, "0 5"]),
    part("Q2", "25 0", ["GND", "0 0"], ["IN", "0 5"]),
    part("J2", "20 9", ["A", "0 0"], [switched, "2 0"]),
    ...[0, 10, 20, 25].flatMap((x) => [track("GND", `${x} 0`, `${x} 3`), via("GND", `${x} 3`)]),
  ];
  // A wide way of 9 mm that goes to the back at x 3 and returns at x 6. The copper is wide enough,
  // so only its two vias can be at fault.
  const changing = [
    track("A", "0 0", "3 0", { width: 2 }),
    track("A", "3 0", "6 0", { width: 2, layer: "B.Cu" }),
    track("A", "6 0", "9 0", { width: 2 }),
    ...["3 0", "6 0"].map((at) => via("A", at)),
  ];
  // Two parts and one wide track without any change of layer. A via added to it carries nothing,
  // since all is joined on the front already.
  const STRAIGHT = [
    part("J1", "0 0", ["A", "0 0"]),
    part("U1", "9 0", ["A", "0 0"]),
    track("A", "0 0", "9 0", { width: 2 }),
  ];
  // The two vias stand only 2.4 mm apart but follow each other on one way, so each carries the
  // whole 1.5 A. If they were taken for a group, their 2 * 0.84 = 1.68 A would hide that each
  // alone is too weak.
  const BRIDGE = [
    ...STRAIGHT.slice(0, 2),
    ...[track("A", "0 0", "3 0", { width: 2 }), track("A", "5.4 0", "9 0", { width: 2 })],
    ...[via("A", "3 0"), track("A", "3 0", "5.4 0", { width: 2, layer: "B.Cu" }), via("A", "5.4 0")],
  ];
  // Two chips whose ground pins each go by 3 mm of thin track to a via of their own. The supply's
  // 2 A are known in total, but not how they divide between the chips, so the check can't name a
  // current for either track.
  const GROUNDED = [
    filled("GND", "B.Cu", "ground", -10, -10, 40, 12),
    part("J1", "0 0", ["A", "0 0"], ["GND", "0 3", 1, THROUGH]),
    ...[9, 18].flatMap((x) => [
      part(`U${x}`, `${x} 0`, ["A", "0 0", 1, 'smd rect (layers "F.Cu") (pintype "power_in")'], ["GND", "0 3"]),
      ...[track("GND", `${x} 3`, `${x} 6`), via("GND", `${x} 6`)],
    ]),
  ];
  const SIGNAL_IN = row("in", "signal", ["IN"]);
  // A pad with a pin type as KiCad writes it. The arrow functions above may use this constant
  // because they run later, when the table is built. An array written out above this line may not,
  // as it would read the constant before it is set.
  const typed = (type: string) => `smd rect (layers "F.Cu") (pintype "${type}")`;
  // No current is recorded for the ground. It must be derived from what the half bridge passes to
  // M, which is 3 A.
  const MOTOR = [
    row("gnd", "ground", ["GND"]),
    row("vm", "power", ["VM"], { current: 3 }),
    row("m", "high-current", ["M"], { current: 3 }),
  ];
  /** A half bridge between a supply's terminals and a motor's. */
  const motor = (...ground: string[]) => [
    part(
      "U1",
      "0 0",
      ["GND", "0 0", 1, typed("power_in")],
      ["VM", "0 3", 1, typed("power_in")],
      ["M", "3 3", 1, typed("passive")],
    ),
    part("J1", "20 0", ["GND", "0 0", 1, THROUGH]),
    part("J2", "20 9", ["VM", "0 0"]),
    part("J3", "3 20", ["M", "0 0"], ["X", "0 3"]),
    ...ground,
  ];
  // A chip and a resistor from the same net to a signal. The value decides whether a track may be
  // thin: at 10k hardly any current flows there. Cases take the first element alone when they need
  // the chip without the resistor.
  const PULLED = [
    part("U1", "0 0", ["A", "0 0"]),
    part("R1", "9 0", ["A", "0 0"], ["IO", "2 0"]).replace('"R1")', '"R1") (property "Value" "10k")'),
  ];
  // The net A is made here: from the pin SW through the coil to OUT and by the jumper R1 to A. The
  // supply's source is thus known, and a test point on A can't be the place where it comes in.
  const MADE = [
    part("U1", "0 20", ["SW", "0 0", 1, `${typed("passive")} (pinfunction "SW")`]),
    part("L1", "0 10", ["SW", "0 0"], ["OUT", "3 0"]),
    part("R1", "0 0", ["A", "0 0"], ["OUT", "0 3"]).replace('"R1")', '"R1") (property "Value" "R_0R_0603")'),
    part("U2", "0 -9", ["A", "0 0", 1, typed("power_in")]),
    track("A", "0 0", "0 -9", { width: 2 }),
  ];
  // Two thin tracks of 5 mm with 10 mm of wide track between them. Together with PULLED the
  // resistor sits at x 9 on the wide part, so the thin ends still lie on the way from U1 to U2 and
  // carry all.
  const STEPPED = [
    part("U2", "20 0", ["A", "0 0"]),
    track("A", "0 0", "5 0"),
    track("A", "5 0", "15 0", { width: 0.8 }),
    track("A", "15 0", "20 0"),
  ];
  // The same pin type gets its meaning from the pin's name and from what else the chip has. A pin
  // called VIN counts as a supply, EN doesn't, and F1 does once the other pin isn't a supply
  // either.
  const INPUT = (fn: string, other = "power_in") => [
    part("J1", "0 0", ["A", "0 0"]),
    part("U1", "9 0", ["A", "0 0", 1, `${typed("input")} (pinfunction "${fn}")`], ["B", "0 3", 1, typed(other)]),
  ];
  // The chip's pin on A is typed as a power input, but what it draws depends on R1, which leads
  // from the cell to VDD. Through 1k the chip only measures, and through 10 Ω it is supplied, so
  // only then does the current of A count for the thin track.
  const METER = (value: string) => [
    part("J1", "0 0", ["A", "0 0"], ["CELL", "0 9"]),
    part("U1", "9 0", ["A", "0 0", 1, typed("power_in")], ["VDD", "0 3", 1, typed("power_in")], ["CFG", "0 5"]),
    part("R1", "9 9", ["CELL", "0 0"], ["VDD", "2 0"]).replace('"R1")', `"R1") (property "Value" "${value}")`),
    part("R2", "20 9", ["CFG", "0 0"], ["A", "0 9"]).replace('"R2")', '"R2") (property "Value" "0")'),
    track("A", "0 0", "9 0"),
  ];
  /** A chip on a thin track beside a load on a wide one. */
  const BESIDE = (value: string) => [
    ...[part("J1", "0 0", ["A", "0 0"]), part("U2", "0 9", ["A", "0 0", 1, typed("power_in")])],
    part("U1", "9 0", ["A", "0 0", 1, typed("power_in")], ["GND", "0 3"]).replace(
      '"U1")',
      `"U1") (property "Value" "${value}")`,
    ),
    ...[track("A", "0 0", "0 9", { width: 2 }), track("A", "0 0", "9 0")],
  ];
  // Each track starts at the origin, so two such chips part right at the source. The messages of
  // the table count 0.4 A for the two of them: 3.6 of 4 A, and 1.6 of 2 A, remain unexplained.
  const LOGIC = (ref: string, at: string) => [
    part(ref, at, ["A", "0 0", 1, typed("power_in")]).replace(`"${ref}")`, `"${ref}") (property "Value" "74HC00")`),
    track("A", "0 0", at),
  ];
  /** A card's gold fingers and a fuse, by which a supply comes to two chips. */
  const CARD = [
    part(
      "BUS1",
      "-20 0",
      ...["IN", "GND", "D0", "D1"].map((net, i): [string, string, number, string] => {
        // Fingers 1 mm apart, of the pad type connect. This type is what tells a card's edge from
        // a footprint with soldered pads, and it makes IN a net by which a supply can come in.
        return [net, `${i} 0`, 0.8, 'connect rect (layers "F.Cu")'];
      }),
    ),
    part("F1", "0 0", ["A", "0 0"], ["IN", "-3 0"]),
    ...["9 0", "9 9"].map((at, i) => part(`U${i + 1}`, at, ["A", "0 0", 1, typed("power_in")], ["GND", "0 3"])),
    ...[track("A", "0 0", "5 0"), track("A", "5 0", "9 0", { width: 2 }), track("A", "5 0", "9 9", { width: 2 })],
  ];
  // Records 2 A both before and behind a switch, so what the switch passes on is known, and its
  // drain can be held to it.
  const SWITCHED = [power(2), row("b", "power", ["B"], { current: 2 })];
  // The chip has two pins on A, its own supply at 9, 0 and the drain at 9, 5. The arguments give
  // each its width, so a case can make one of them thin and show that only the drain needs the
  // copper.
  const SWITCH = (toSupply: number, toDrain: number) => [
    part("J1", "0 0", ["A", "0 0"]),
    part(
      "U1",
      "9 0",
      ["A", "0 0", 1, `${typed("power_in")} (pinfunction "VDD")`],
      ["A", "0 5", 1, `${typed("power_in")} (pinfunction "D")`],
      ["B", "5 5", 1, `${typed("power_out")} (pinfunction "S")`],
      ["GND", "5 0", 1, typed("power_in")],
    ),
    track("A", "0 0", "9 0", { width: toSupply }),
    track("A", "0 0", "9 5", { width: toDrain }),
  ];
  /** The same on a supply that many others take their current from. */
  const AMONG = (count: number) => [
    ...BESIDE("DS90LV027"),
    ...Array.from({ length: count }, (_, i) => part(`U${10 + i}`, `0 ${i % 9}`, ["A", "0 0", 1, typed("power_in")])),
  ];
  /** A regulator that feeds two chips by one track, which then parts; one of them has its enable pin tied to it. */
  const FED = (first: number, second: number) => [
    part("U1", "0 0", ["A", "0 0", 1, typed("power_out")], ["GND", "0 3"]),
    part("U2", "9 0", ["A", "0 0", 1, typed("power_in")]),
    part("U3", "5 9", ["A", "0 0", 1, typed("power_in")], ["A", "2 0", 1, typed("tri_state")]),
    ...[track("A", "0 0", "5 0", { width: first }), track("A", "5 0", "9 0", { width: second })],
    ...[track("A", "5 0", "5 9", { width: 0.8 }), track("A", "5 9", "7 9", { width: 0.8 })],
  ];
  /** A chip between two terminals, with a thin track to the first. */
  const ENTERED = (second: number) => [
    ...["0 0", "18 0"].map((at, i) => part(`J${i + 1}`, at, ["A", "0 0"], ["GND", "0 3"])),
    part("U1", "9 0", ["A", "0 0", 1, typed("power_in")], ["GND", "0 3"]),
    ...[track("A", "0 0", "9 0"), track("A", "9 0", "18 0", { width: second })],
  ];
  /** The same chip, with the first terminal behind a fuse. */
  const FUSED = [
    part("J3", "0 20", ["B", "0 0"], ["GND", "0 3"]),
    part("F1", "0 0", ["B", "0 3"], ["A", "0 0"]),
    ...ENTERED(2).slice(1),
  ];
  /** The same chip, with the terminals on the board's back, each with a via on its way. */
  const BELOW = [
    ...["0 0", "18 0"].map((at, i) =>
      part(`J${i + 1}`, at, ["A", "0 0", 1, 'smd rect (layers "B.Cu")'], ["GND", "0 3"]),
    ),
    ENTERED(2)[2]!,
    ...["0 0", "18 0"].map((at, i) => track("A", at, `${3 + 12 * i} 0`, { width: 3, layer: "B.Cu" })),
    ...[3, 15].flatMap((x) => [via("A", `${x} 0`), track("A", `${x} 0`, "9 0", { width: 3 })]),
  ];
  /** Diodes from ground to a line and from there to a supply. */
  const CLAMPED = [
    ...[part("J1", "0 0", ["A", "0 0"]), part("U2", "0 9", ["A", "0 0", 1, typed("power_in")])],
    part("D1", "9 0", ["A", "0 0"], ["GND", "0 3"], ["B", "3 0"]),
    ...[track("A", "0 0", "0 9", { width: 2 }), track("A", "0 0", "9 0")],
  ];
  /** A supply's terminal, and a part by which it goes on. */
  const SERIES = (ref: string) => [
    part("J1", "0 0", ["A", "0 0"]),
    part(ref, "9 0", ["A", "0 0"], ["B", "3 0"]),
    ...path("A", "0 0", "5 0", "9 0"),
  ];
  /** A terminal's load that a transistor switches, with a diode across it at the supply's source, beside a chip. */
  const DRIVEN = [
    ...[part("J1", "0 0", ["A", "0 0"]), part("U1", "0 3", ["A", "0 0", 1, typed("power_in")])],
    ...[part("J2", "9 0", ["A", "0 0"], ["B", "3 0"]), part("D1", "0 6", ["A", "0 0"], ["B", "3 0"])],
    part("Q1", "20 0", ["B", "0 0"], ["GND", "0 3"]),
    ...[track("A", "0 0", "0 6", { width: 2 }), track("A", "0 0", "9 0")],
  ];
  // The pads are at x 18 and 22, so a track along x 20 passes between them under the coil's body
  // without touching it.
  const COIL = part("L1", "20 0", ["SW", "-2 0"], ["OUT", "2 0"]);
  // A diagonal from corner to corner, which is enough to give the part a body of 8 by 8 mm round
  // its origin. The shell below needs it because its pads alone don't show how far the metal
  // reaches.
  const BODY = '(fp_line (start -4 -4) (end 4 4) (layer "F.Fab"))';
  /** Its tabs hold the shell behind its mouth. */
  const SHELL = part("J1", "10 0", ["VBUS", "0 4"], ["GND", "-4 -1"], ["GND", "4 -1"]).replace(
    '"L:P"',
    `"Connector_USB:C" ${BODY}`,
  );
  // Pads at x 2 and 18, with the module's body between them. The library name is replaced so that
  // the part is taken for a module, below which tracks of others are to be kept out.
  const MODULE = part("U1", "10 0", ["A", "-8 0"], ["B", "8 0"]).replace("L:P", "RF_Module:M");
  // A switch node of 10 mm on the front, crossed at x 5 by a track of A. The table puts that track
  // one layer and three layers below, and only the first is told.
  const node = (layer: string) => [track("SW", "0 0", "10 0", { width: 1 }), track("A", "5 -3", "5 3", { layer })];

  /** The plane with a square hole round 5, 0, as KiCad writes it: one ring that runs to the hole and back. */
  const ring = ["-10 -10", "5 -10", "5 -0.7", "4.3 -0.7", "4.3 0.7", "5.7 0.7", "5.7 -0.7", "5 -0.7", "5 -10"];
  // The zone's outline as one closed list of points, which replaces the plain rectangle in PLANE.
  // The hole is 1.4 mm wide, from 4.3 to 5.7, and the way in and back runs along x 5.
  const HOLED = `(pts ${[...ring, "60 -10", "60 10", "-10 10"].map((at) => `(xy ${at})`).join(" ")})`;

  /** A relay on a supply that others load, whose contacts lead a terminal's much larger current. */
  const RELAY = [power(4), SIGNAL_IN, row("relay", "high-current", ["COM", "NO"], { current: 10 })];
  // The relay's coil lies between A and IN and its contacts between COM and NO, which carry 10 A.
  // The thin track leads to the coil, so the 4 A of the supply and the contacts' current must both
  // be kept from being charged to it. The driver is left to the case.
  const relay = (...driver: string[]) => [
    ...[part("J1", "0 0", ["A", "0 0"]), part("U1", "0 9", ["A", "0 0", 1, typed("power_in")])],
    track("A", "0 0", "0 9", { width: 3 }),
    ...[part("K1", "9 0", ["COM", "0 9"], ["A", "0 0"], ["NO", "5 9"], ["IN", "5 0"]), track("A", "0 0", "9 0")],
    ...[part("J4", "9 20", ["COM", "0 0"], ["NO", "5 0"]), ...driver],
  ];
  // Pulls IN to ground and so closes the coil's way from A. Without a driver nothing would show
  // that the pin on IN belongs to a switched load.
  const PULLING = part("Q1", "20 0", ["IN", "0 0"], ["GND", "0 3"]);
  /** Two transistors in one package. */
  const TWO = ["S1", "D1", "S2", "D2"];

  // biome-ignore format: a table
  it.each<[number, string, ClassRow[], string[], ...string[]]>([
    [601, "a warm track", [power(1)], path("A", "0 0", "5 0"), "info A: A: 0.2 mm on F.Cu at 0, 0 carries 1 A; the width for a rise of 10 °C is 0.3 mm."],
    [601, "one that lacks 1 µm", [power(0.5)], [track("A", "0 0", "5 0", { width: 0.6, layer: "In1.Cu" })]],
    [601, "a narrow one", [power(2)], path("A", "0 0", "5 0"), "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a neck before a fine pad", [power(2)], [part("U1", "0 0", ["A", "0 0", 0.25]), track("A", "0 0", "1 0", { width: 0.25 }), track("A", "1 0", "5 0", { width: 0.8 })]],
    [601, "a track as narrow as its pads, but long", [power(2)], [part("U1", "0 0", ["A", "0 0", 0.25], ["A", "5 0", 0.25]), track("A", "0 0", "5 0", { width: 0.25 }), track("A", "5 0", "9 0", { width: 0.8 })], "warning A: A: 0.25 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a neck before the far end of a drawn pad", [power(2)], [drawn("0 -0.1", "4 0.1"), track("A", "4 0", "5 0", { width: 0.25 }), track("A", "5 0", "9 0", { width: 0.8 })]],
    [601, "one between wide pads, from one of which another track leads on", [power(6)], [...["0 0", "5.5 0", "5.5 15"].map((at, i) => part(`J${i + 1}`, at, ["A", "0 0", 4])), track("A", "0 0", "5.5 0", { width: 1 }), track("A", "5.5 0", "5.5 15", { width: 2.5 })]],
    [601, "a short neck from a pin to its pour", [power(2)], [part("U1", "0 0", ["A", "0 0", 0.25]), ...path("A", "0 0", "1 0", "1.5 0"), filled("A", "F.Cu", "a", 1.4, -5, 9, 5)]],
    [601, "one that ends before it", [power(2)], [part("U1", "0 0", ["A", "0 0", 0.25]), ...path("A", "0 0", "1 0", "1.5 0"), filled("A", "F.Cu", "a", 1.6, -5, 9, 5)], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "one from pad to pad, neither of them wide", [power(2)], [part("U1", "0 0", ["A", "0 0", 0.25], ["A", "2 0", 0.25]), ...path("A", "0 0", "2 0"), track("A", "2 0", "5 0", { width: 0.8 })], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track at a large drawn pad", [power(2)], [drawn("-1 -1", "1 1"), track("A", "0 0", "2 0", { width: 0.25 }), track("A", "2 0", "5 0", { width: 0.8 })], "warning A: A: 0.25 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track to a pull-up", [power(2)], [...PULLED, track("A", "0 0", "5 0"), via("A", "5 0"), track("A", "5 0", "9 0", { layer: "B.Cu" })]],
    [601, "the same to a network of them", [power(2)], [...PULLED.map((each) => each.replace("10k", "4x10k")), track("A", "0 0", "9 0")]],
    [601, "one to a test point on a supply that a converter makes behind a jumper", [power(2)], [...MADE, part("TP1", "9 0", ["A", "0 0"]), track("A", "0 0", "9 0")]],
    [601, "one to the test point by which a supply comes in", [power(2)], [...PULLED.slice(0, 1), part("TP1", "9 0", ["A", "0 0"]), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track past a pull-up", [power(2)], [...PULLED, part("U2", "15 0", ["A", "0 0"]), track("A", "0 0", "9 0"), track("A", "9 0", "15 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thinner one from a load's thin track to a pull-up", [power(2)], [...PULLED, part("U2", "5 0", ["A", "0 0"]), track("A", "0 0", "4 0"), track("A", "4 0", "5 0"), track("A", "4 0", "9 0", { width: 0.15 })], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track to a via amid another that leads to a pull-up", [power(2)], [...PULLED, part("U2", "5 9", ["A", "0 0", 1, 'smd rect (layers "B.Cu")']), track("A", "0 0", "9 0"), via("A", "5 0"), track("A", "5 0", "5 9", { layer: "B.Cu" })], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track to a via from which nothing leads on yet", [power(2)], [part("U1", "0 0", ["A", "0 0"]), part("U2", "5 9", ["A", "0 0"]), track("A", "0 0", "5 0"), via("A", "5 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "one across another that leads to a pull-up", [power(2)], [...PULLED, part("U2", "5 9", ["A", "0 0"]), track("A", "0 0", "9 0"), track("A", "5 -9", "5 9")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track to a diode behind which the supply comes in", [power(2), SIGNAL_IN], [...PULLED.slice(0, 1), part("D1", "9 0", ["A", "0 0"], ["IN", "3 0"]), part("J1", "15 0", ["IN", "0 0"]), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "one to a diode that clamps a chip's signal", [power(2), SIGNAL_IN], [...PULLED.slice(0, 1), part("D1", "9 0", ["A", "0 0"], ["IN", "3 0"]), part("U2", "15 0", ["IN", "0 0"]), track("A", "0 0", "9 0")]],
    [601, "a wide track between two thin ones, with a pull-up at it", [power(2)], [...PULLED, ...STEPPED], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track from between two necks to a pull-up", [power(2)], [...PULLED, part("U3", "0 9", ["A", "0 0", 0.25]), part("U4", "9 9", ["A", "0 0", 0.25]), track("A", "0 9", "1 9", { width: 0.25 }), track("A", "1 9", "8 9", { width: 0.8 }), track("A", "8 9", "9 9", { width: 0.25 }), track("A", "5 9", "9 0")]],
    [601, "a thin track to a chip's supply that its symbol calls an input", [power(2)], [...INPUT("VIN"), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track to the heater of a valve, which has no other supply", [power(2)], [...INPUT("F1", "passive"), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track to its other input", [power(2)], [...INPUT("EN"), track("A", "0 0", "9 0")]],
    [601, "a thin track to where it senses a supply", [power(2)], [...INPUT("VBUS"), track("A", "0 0", "9 0")]],
    [601, "one to an untyped pin that measures it", [power(2)], [part("J1", "0 0", ["A", "0 0"]), part("U1", "9 0", ["A", "0 0", 1, `${typed("unspecified")} (pinfunction "VOS")`], ["B", "0 3", 1, `${typed("unspecified")} (pinfunction "VIN")`]), track("A", "0 0", "9 0")]],
    [601, "one to the ground of a chip that measures a battery through resistors", [power(2)], METER("1k")],
    [601, "the same of one that has its supply past a small one", [power(2)], METER("10"), "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track to a logic chip's supply", [power(2)], BESIDE("SN74HC595PW")],
    [601, "thin tracks that part at the source for two chips, which take less than is recorded", [power(4)], [part("J1", "0 0", ["A", "0 0"]), ...LOGIC("U1", "9 0"), ...LOGIC("U2", "0 9")], "warning A: A: through which of U1, U2 3.6 of its 4 A flow is not known; 0.2 mm on F.Cu at 0, 0 may carry them, and IPC-2221 needs 1.15 mm for a rise of 20 °C. If the parts take less, correct the current."],
    [601, "the way from a socket to the one chip behind it, which passes on less, beside a test point", [power(2), row("b", "power", ["B"], { current: 0.5 })], [part("J1", "0 0", ["A", "0 0"]), part("U1", "9 0", ["A", "0 0", 1, typed("power_in")], ["B", "3 0", 1, typed("power_out")]), part("TP1", "0 9", ["A", "0 0"]), track("A", "0 0", "9 0"), track("A", "0 9", "0 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "the way from a socket to a relay's coil, whose other end is taken for a signal", [power(2), SIGNAL_IN], [part("J1", "0 0", ["A", "0 0"]), part("K1", "9 0", ["A", "0 0"], ["IN", "3 0"]), part("Q1", "15 0", ["IN", "0 0"], ["GND", "3 0"]), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track to the coil of a relay whose contacts carry much, with its diode", RELAY, relay(PULLING, part("D1", "15 5", ["A", "0 0"], ["IN", "0 3"]))],
    [601, "the same with a driver that has the diode inside", RELAY, relay(part("U2", "20 0", ["IN", "0 0", 1, typed("open_collector")], ["A", "0 3"]))],
    [601, "the same with pins that are numbered as a coil's", RELAY, relay(PULLING).map((each) => each.replace('"2" smd', '"A1" smd').replace('"4" smd', '"A2" smd'))],
    [601, "the same to its contact", RELAY, relay(PULLING, part("D1", "15 5", ["+5V", "0 0"], ["IN", "0 3"])).map((each) => each.replace('"4" smd', '"A1" smd')), "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 4 A; IPC-2221 needs 1.33 mm for a rise of 20 °C."],
    [601, "a thin track to one of two transistors in a package, the other of which carries little", [power(4), row("b", "high-current", ["B"], { current: 2 }), row("c", "power", ["C", "D"], { current: 0.1 })], [...relay().slice(0, 3), part("Q1", "9 0", ["A", "0 0"], ["B", "0 3"], ["C", "5 0"], ["D", "5 3"]).replace(/"(\d)" smd rect/g, (pad, n) => `${pad} (pinfunction "${TWO[n - 1]}")`), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "the same where one of them is wide", [power(2)], [part("J1", "0 0", ["A", "0 0"]), ...LOGIC("U1", "9 0"), ...LOGIC("U2", "0 9").slice(0, 1), track("A", "0 0", "0 9", { width: 2 })], "info A: A: through which of U1, U2 1.6 of its 2 A flow is not known; 0.2 mm on F.Cu at 0, 0 may carry them, and IPC-2221 needs 0.38 mm for a rise of 20 °C. If the parts take less, correct the current."],
    [601, "a thin track to what only sets a chip, where nobody knows which of two terminals feeds it", [power(3), row("in", "power", ["IN"], { current: 1 }), row("b", "power", ["B"], { current: 0.5 }), row("c", "power", ["C"], { current: 2.8 })], [part("D1", "0 0", ["IN", "-3 0"], ["A", "0 0"]), part("J2", "0 9", ["A", "0 0"], ["C", "0 5"]), part("Q1", "0 20", ["C", "0 0"], ["GND", "0 5"]), part("U1", "9 0", ["A", "0 0", 1, typed("power_in")], ["A", "0 3", 1, `${typed("input")} (pinfunction "EN")`], ["B", "3 0", 1, typed("power_out")]), track("A", "0 0", "9 0", { width: 2 }), track("A", "0 0", "0 9", { width: 2 }), track("A", "9 0", "9 3", { width: 0.15 })]],
    [601, "a thin track to a large chip that is called as one of the logic families", [power(2)], BESIDE("4003APG120").map((each) => each.replace(/(?=\(pad "2")/, Array.from({ length: 60 }, (_, i) => `(pad "A${i}" smd rect (at 2 ${i}) (size 0.4 0.4) (layers "F.Cu"))`).join(" "))), "info A: A: how much of its 2 A U1 takes there is not known; 0.2 mm on F.Cu at 0, 0 can carry 1.03 A. Find out whether it takes more."],
    [601, "one behind the fuse by which it comes from a card's gold fingers", [power(2)], CARD, "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "one to a level translator", [power(2)], BESIDE("SN74LXCH8T245PWR")],
    [601, "one to a pull-up that is named by all that it is", [power(2)], [...PULLED.slice(0, 1), PULLED.at(-1)!.replace("10k", "R0402_4K7_1%_0.0625W_100PPM"), track("A", "0 0", "9 0")]],
    [601, "one to a pin that measures, an output by its symbol", [power(2)], [part("J1", "0 0", ["A", "0 0"]), part("U1", "9 0", ["A", "0 0", 1, `${typed("output")} (pinfunction "ISEN_A-")`], ["VIN", "0 3", 1, typed("power_in")]), track("A", "0 0", "9 0")]],
    [601, "one to a serial flash", [power(2)], BESIDE("MT25QU512ABB8ESF-0SIT")],
    [601, "one to diodes that hold a signal within the supply", [power(2)], [...CLAMPED, part("R1", "9 9", ["B", "0 0"], ["C", "0 2"])]],
    [601, "one to a diode between a supply and ground", [power(2)], [...CLAMPED.slice(0, 2), part("D1", "9 0", ["A", "0 0"], ["GND", "0 3"]), ...CLAMPED.slice(3)]],
    [601, "the same to the one part that a driver feeds", [power(2)], [CLAMPED[0]!, part("D1", "9 0", ["A", "0 0"], ["GND", "0 3"]), CLAMPED.at(-1)!], expect.stringContaining("carries 2 A")],
    [601, "a chip's way to the ground's plane, whose share of the supply nobody knows", [power(2), row("gnd", "ground", ["GND"], { current: 2 })], GROUNDED, "info GND: GND: how much of its 2 A flows there is not known; 0.2 mm on F.Cu at 9, 3 can carry 1.03 A. Find out whether it is more."],
    [601, "a connector's analog ground, beside that of its supply", [power(2), row("gnd", "ground", ["GND", "GNDA"], { current: 2 })], [part("J1", "0 0", ["A", "0 0"], ["GND", "0 3"], ["GNDA", "0 6"]), part("FB1", "9 6", ["GND", "3 0"], ["GNDA", "0 0"]), track("GNDA", "0 6", "9 6")], "info GNDA: GNDA: how much of its 2 A flows there is not known; 0.2 mm on F.Cu at 0, 6 can carry 1.03 A. Find out whether it is more."],
    [601, "its power ground there", [power(2), row("gnd", "ground", ["GND", "PGND"], { current: 2 })], [part("J1", "0 0", ["A", "0 0"], ["GND", "0 3"], ["PGND", "0 6"]), part("FB1", "9 6", ["GND", "3 0"], ["PGND", "0 0"]), track("PGND", "0 6", "9 6")], expect.stringMatching(/^warning PGND: PGND: 0\.2 mm on F\.Cu at 0, 6 carries 2 A/)],
    [601, "diodes by which the supply comes in", [power(2)], [...CLAMPED, part("J2", "9 9", ["B", "0 0"], ["C", "0 2"])], "info A: A: how much of its 2 A D1 takes there is not known; 0.2 mm on F.Cu at 0, 0 can carry 1.03 A. Record the current of B in the net classes."],
    [601, "a bridge, before which a resistor empties a filter", [power(2)], [...CLAMPED.map((text) => text.replace(/"L:P"(?=.*"D1")/, '"L:Diode_Bridge"')), part("R1", "9 9", ["B", "0 0"], ["C", "0 2"])], "info A: A: how much of its 2 A D1 takes there is not known; 0.2 mm on F.Cu at 0, 0 can carry 1.03 A. Record the current of B in the net classes."],
    [601, "one to a load that a transistor switches, with its diode elsewhere", [power(2), row("b", "power", ["B"], { current: 1.5 })], DRIVEN, "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 1.5 A; IPC-2221 needs 0.35 mm for a rise of 20 °C."],
    [601, "one to a terminal with two such loads", [power(2), row("b", "power", ["B"], { current: 1 }), row("c", "power", ["C"], { current: 0.5 })], [...DRIVEN.filter((text) => !text.includes('"J2"')), part("J2", "9 0", ["A", "0 0"], ["B", "3 0"], ["C", "6 0"]), part("Q2", "20 9", ["C", "0 0"], ["GND", "0 3"])], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 1.5 A; IPC-2221 needs 0.35 mm for a rise of 20 °C."],
    [601, "one to a chip that may take much", [power(2)], BESIDE("SN754410"), "info A: A: how much of its 2 A U1 takes there is not known; 0.2 mm on F.Cu at 0, 0 can carry 1.03 A. Find out whether it takes more."],
    [601, "one to a motor's driver beside another chip, once its outputs are recorded", SWITCHED, [...BESIDE("").slice(0, 2), part("U1", "9 0", ["A", "0 0", 1, typed("power_in")], ["B", "0 3", 1, `${typed("output")} (pinfunction "OUT1")`]), track("A", "0 0", "0 9", { width: 2 }), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "thin tracks from each terminal by which it may come in", [power(3)], ENTERED(0.2), "warning A: A: whichever of J1, J2 its 3 A come in by, a track there is too narrow, such as 0.2 mm on F.Cu at 0, 0: IPC-2221 needs 0.9 mm for a rise of 20 °C."],
    [601, "one from one of them", [power(3)], ENTERED(2), expect.stringMatching(/^info A: A: how much of its 3 A flows by J1 is not known; 0\.2 mm /)],
    [601, "one from a fuse, before which as much is recorded as the net carries", [power(3), row("before", "power", ["B"], { current: 3 })], FUSED, "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 3 A; IPC-2221 needs 0.9 mm for a rise of 20 °C."],
    [601, "the same where another chip may take that before it", [power(3), row("before", "power", ["B"], { current: 3 })], [...FUSED, part("U2", "9 20", ["B", "0 0", 1, typed("power_in")], ["GND", "0 3"])], expect.stringMatching(/^info A: A: how much of its 3 A flows by F1 is not known; /)],
    [601, "a thin track to the drain of a supply's switch", SWITCHED, SWITCH(0.8, 0.2), "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 1.818 A; IPC-2221 needs 0.45 mm for a rise of 20 °C."],
    [601, "a thin piece past a capacitor's small pad", [power(2)], [part("J1", "0 0", ["A", "0 0"]), part("C1", "6 0", ["A", "0 0", 0.3]), part("U1", "12 0", ["A", "0 0"]), track("A", "0 0", "5 0", { width: 0.8 }), track("A", "5 0", "7 0"), track("A", "7 0", "12 0", { width: 0.8 })], "warning A: A: 0.2 mm on F.Cu at 5, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "one to that switch's own supply", SWITCHED, SWITCH(0.2, 0.8)],
    [601, "the same of one among many, which can't each take all", [power(2)], AMONG(20), "info A: A: how much of its 2 A U1 takes there is not known; 0.2 mm on F.Cu at 0, 0 can carry 1.03 A. Find out whether it takes more."],
    [601, "a supply whose only way on is a link that is not fitted", [power(2)], [part("U1", "0 0", ["A", "0 0", 1, typed("power_out")]), part("R1", "9 0", ["A", "0 0"], ["B", "3 0"]).replace('"R1")', '"R1") (property "Value" "0R")').replace(/\)$/, " (attr smd dnp))"), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A once R1 is fitted; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a regulator's only way to two chips", [power(2)], FED(0.2, 0.8), "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "the way on to one of them", [power(2)], FED(0.8, 0.2), "info A: A: how much of its 2 A U2 takes there is not known; 0.2 mm on F.Cu at 5, 0 can carry 1.03 A. Find out whether it takes more."],
    [601, "the same beside a fuse behind which more is recorded", [power(2), row("b", "power", ["B"], { current: 1.5 })], [...FED(0.8, 0.2), part("F1", "9 0", ["A", "0 0"], ["B", "3 0"])], "warning A: A: 0.2 mm on F.Cu at 5, 0 carries 1.5 A; IPC-2221 needs 0.35 mm for a rise of 20 °C."],
    [601, "a converter's", [power(2, "switching")], [track("A", "0 0", "5 0", { width: 0.6 })], "warning A: A: 0.6 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.76 mm for a rise of 20 °C (or 0.381 mm per ampere on a converter path)."],
    [601, "what is recorded of a net, whatever is recorded behind its fuse", [power(2), row("b", "power", ["B"], { current: 0.5 })], SERIES("F1"), "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "the same behind a converter's coil, with a load that nobody knows", [power(2), row("b", "switching", ["B"], { current: 0.5 })], [...SERIES("L1").slice(1), part("U1", "0 0", ["A", "0 0", 1, typed("power_in")])], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "the same between two fuses", [power(2), row("b", "power", ["B", "C"], { current: 0.5 })], [...SERIES("F1").slice(1), part("F2", "0 0", ["A", "0 0"], ["C", "0 3"])], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "the same where both together carry more", [power(2), row("b", "power", ["B", "C"], { current: 1.5 })], [...SERIES("F1").slice(1), part("F2", "0 0", ["A", "0 0"], ["C", "0 3"])], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin branch of it to a fuse with less behind it", [power(2), row("b", "power", ["B"], { current: 0.5 })], [...SERIES("F1"), part("J2", "0 5", ["A", "0 0"]), track("A", "0 0", "0 5", { width: 0.8 })]],
    [601, "what two such branches have in common", [power(2), row("b", "power", ["B", "C"], { current: 0.5 })], [...SERIES("F1"), part("F2", "9 5", ["A", "0 0"], ["C", "3 0"]), track("A", "5 0", "5 5"), track("A", "5 5", "9 5")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track from a lamp to a poured ground", [...GROUND, SIGNAL], toGround("D1", "A")],
    [601, "the same from a supply's socket", GROUND, toGround("J1", "VIN"), "warning GND: GND: 0.2 mm on F.Cu at 0, 0 carries 6.5 A; IPC-2221 needs 2.61 mm for a rise of 20 °C."],
    [601, "the same from a load of 2 A", [GROUND[0]!, power(2)], toGround("J1", "A"), "warning GND: GND: 0.2 mm on F.Cu at 0, 0 carries 2 A; IPC-2221 needs 0.51 mm for a rise of 20 °C."],
    [601, "a thin track between two pours", GROUND, [filled("GND", "F.Cu", "a", -5, -5, 5, 5), filled("GND", "F.Cu", "b", 8, -5, 30, 5), part("J1", "0 0", ["GND", "0 0"], ["VIN", "0 9"]), part("J2", "20 0", ["GND", "0 0"], ["VIN", "0 9"]), track("GND", "4 0", "9 0")], expect.stringContaining("0.2 mm on F.Cu at 4, 0 carries 6.5 A")],
    [601, "a heater's way back to ground, not a regulator's before it", HEATED, heated("LAMP-"), "warning GND: GND: 0.2 mm on F.Cu at 20, 0 carries 3 A; IPC-2221 needs 0.9 mm for a rise of 20 °C."],
    [601, "the same where nobody has recorded the heater's current", HEATED, heated("IN")],
    [601, "a thin track to a terminal that hands on less", [power(3), row("b", "power", ["B"], { current: 1 })], [...SERIES("J2").slice(0, 2), part("U1", "0 9", ["A", "0 0"]), track("A", "0 0", "0 9", { width: 2 }), track("A", "0 0", "9 0")]],
    [601, "the same to one beside signals, which has its return elsewhere", [power(3), SIGNAL_IN], [part("J1", "0 0", ["A", "0 0"]), part("J2", "9 0", ["A", "0 0"], ["IN", "3 0"]), track("A", "0 0", "9 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 3 A; IPC-2221 needs 0.9 mm for a rise of 20 °C."],
    [601, "the shorter of two ways round", [power(2)], [part("J1", "0 0", ["A", "0 0"]), part("U1", "10 0", ["A", "0 0"]), ...path("A", "0 0", "10 0", "10 10", "0 10", "0 0")], "warning A: A: 0.2 mm on F.Cu at 0, 0 carries 1.5 A; IPC-2221 needs 0.35 mm for a rise of 20 °C."],
    [601, "two ways as long", [power(1.9)], [part("J1", "0 0", ["A", "0 0"]), part("U1", "10 10", ["A", "0 0"]), ...path("A", "0 0", "10 0", "10 10", "0 10", "0 0")], "info A: A: 0.2 mm on F.Cu at 0, 0 carries 0.95 A; the width for a rise of 10 °C is 0.28 mm."],
    [603, "short pieces without a via", [feed], FEED, "warning RF: RF: ground vias 30 mm apart along it; λG/10 is 7.6 mm at 2400 MHz (λG/20 3.8 mm recommended)."],
    [603, "one side fenced, a piece drawn backwards", [feed], [...FEED.slice(1), track("RF", "6 0", "0 0"), track("RF", "12 0", "12 1"), ...fence(1)], expect.stringContaining("30 mm apart")],
    [603, "both sides fenced", [feed], [...FEED, ...fence(1), ...fence(-1)]],
    [603, "a gap beside a line drawn in short pieces", [feed], [...path("RF", ...Array.from({ length: 13 }, (_, i) => `${2 * i} 0`)), ...[0, 8.4, 16, 24].flatMap((x) => [via("GND", `${x} 1`), via("GND", `${x} -1`)])], expect.stringContaining("8.4 mm apart")],
    [603, "no frequency", [{ ...feed, rate: null }], FEED, "skipped: RF: its class names no frequency (rate)."],
    [604, "a via in a feed", [feed], [via("RF", "1 1")], "warning RF: RF: 1 via on 1 connection; the budget is 0 per connection."],
    [604, "a feed that the plan allows more", [{ ...feed, viaBudget: 2 }], [via("RF", "1 1")], "warning RF: RF: 1 via on 1 connection; the budget is 0 per connection, though the plan allows 2."],
    [604, "a signal within its budget", [SIGNAL], [via("A", "1 1"), via("A", "2 2")]],
    [604, "a signal within its class's", [{ ...SIGNAL, viaBudget: 3 }], [via("A", "1 1"), via("A", "2 2"), via("A", "3 3")]],
    [605, "a right angle", [SIGNAL], path("A", "0 0", "5 0", "5 5")],
    [605, "the same in a feed", [feed], path("RF", "0 0", "5 0", "5 5"), "warning RF: RF: a bend sharper than 45° at 5, 0 on an RF path."],
    [605, "45° in a feed", [feed], path("RF", "0 0", "5 0", "8 3")],
    [605, "an acute corner", [SIGNAL], path("A", "0 0", "5 0", "4.9 5"), "warning A: A: a corner under 90° at 5, 0 (an acid trap)."],
    [605, "a fold", [SIGNAL], path("A", "0 0", "5 0", "4 0"), "warning A: A: the track folds back on itself at 5, 0."],
    [605, "a fold and an acute corner within the track's own width", [SIGNAL], path("A", "0 0", "5 0", "4.97 0", "4.97 3", "4.9 2.95"), "info tiny segments: 1 segment under 0.05 mm on 1 net: A 1; cleanup removes them where the copper meets without them."],
    [605, "corners and crumbs in its own pad and via", [feed], [part("U1", "5 0", ["RF", "0 0", 1]), via("RF", "0 5"), ...path("RF", "0 0", "5.2 0", "5.22 0", "0 0.4"), ...path("RF", "9 5", "0.1 5", "9 5.5")]],
    [606, "a far ground via", [pair], [via("DP", "0 0"), via("/io/GND", "3 0")], "info return vias: DP: the via at 0, 0 has its nearest ground via 3 mm away; a return via within 2 mm keeps the return path."],
    [606, "a debug clock", [row("swd", "clock", ["A"], { rate: "SWD" })], [via("A", "0 0")]],
    [607, "between a crystal's pads", [SIGNAL, row("x", "clock", ["XI", "XO"])], [...CRYSTAL, track("A", "5 -3", "5 3")], "warning crystal Y1: 1 net runs under crystal Y1: A on F.Cu."],
    [607, "two layers below a crystal", [SIGNAL, row("x", "clock", ["XI", "XO"])], [...CRYSTAL, track("A", "5 -3", "5 3", { layer: "B.Cu" })]],
    [607, "a layer below a switch node", [SIGNAL, row("sw", "switching", ["SW"])], node("In1.Cu"), "warning switch node SW: 1 net runs under switch node SW: A on In1.Cu."],
    [607, "a converter's own supply", [power(1), row("sw", "switching", ["SW"])], [...node("In1.Cu"), part("U1", "20 0", ["SW", "0 0"], ["A", "0 2"])]],
    [607, "its feedback", [power(1), row("sw", "switching", ["SW"])], [...node("In1.Cu"), part("U1", "20 0", ["SW", "0 0"], ["A", "0 2", 1, 'smd rect (layers "F.Cu") (pinfunction "FB")'])], "warning switch node SW: 1 net runs under switch node SW: A on In1.Cu."],
    [607, "a layer below its coil's pad", [SIGNAL, row("sw", "switching", ["SW"])], [part("L1", "20 0", ["SW", "0 0", 2]), track("A", "20 -5", "20 5", { layer: "In1.Cu" })], "warning switch node SW: 1 net runs under switch node SW: A on In1.Cu."],
    [607, "between its coil's pads", [SIGNAL, row("sw", "switching", ["SW"])], [COIL, track("A", "20 -5", "20 5")], "warning coil L1 of switch node SW: 1 net runs under coil L1 of switch node SW: A on F.Cu."],
    [607, "the converter's own supply there", [power(1), row("sw", "switching", ["SW"])], [COIL, track("A", "20 -5", "20 5"), part("U1", "40 0", ["SW", "0 0"], ["A", "0 2"])], "warning coil L1 of switch node SW: 1 net runs under coil L1 of switch node SW: A on F.Cu."],
    [607, "between the pads of a part in a feed", [SIGNAL, row("rf", "rf", ["RF", "ANT"])], [part("R1", "20 0", ["RF", "-1 0"], ["ANT", "1 0"]), track("A", "20 -5", "20 5")], "warning R1 between ANT and RF: 1 net runs under R1 between ANT and RF: A on F.Cu."],
    [607, "a layer below it, beside it, and between those of a part from the feed to ground", [SIGNAL, row("rf", "rf", ["RF", "ANT"])], [part("R1", "20 0", ["RF", "-1 0"], ["ANT", "1 0"]), part("C1", "30 0", ["RF", "-1 0"], ["GND", "1 0"]), track("A", "20 -5", "20 5", { layer: "B.Cu" }), track("A", "15 2", "30 2"), track("A", "30 2", "30 -5")]],
    [607, "the coil's other net there, and another below", [SIGNAL, row("sw", "switching", ["SW"])], [COIL, track("OUT", "20 0", "22 0"), track("A", "20 -5", "20 5", { layer: "In1.Cu" })]],
    [607, "between a socket's shell and the board's edge", [SIGNAL], [SHELL, track("A", "0 -3", "20 -3")], "warning the metal shell of J1: 1 net runs under the metal shell of J1: A on F.Cu."],
    [607, "the socket's own line there, ground, and others beside it and on its other side", [SIGNAL, row("bus", "signal", ["VBUS"]), row("gnd", "ground", ["GND"])], [SHELL, ...["VBUS", "GND"].map((net) => track(net, "0 -3", "20 -3")), track("A", "0 -5", "20 -5"), track("A", "0 -3", "20 -3", { layer: "B.Cu" })]],
    [607, "from a module's pad to a via below it", [SIGNAL], [MODULE, track("A", "2 0", "4 0")]],
    [607, "from a module's pad to its other side", [SIGNAL], [MODULE, ...path("A", "2 0", "4 0", "18 0")], "warning module U1: 1 net runs under module U1: A on F.Cu."],
    [607, "three layers below", [SIGNAL, row("sw", "switching", ["SW"])], node("B.Cu")],
    [601, "a motor's way back, whose current nobody has recorded", MOTOR, motor(track("GND", "0 0", "20 0")), "warning GND: GND: 0.2 mm on F.Cu at 0, 0 carries 3 A; IPC-2221 needs 0.9 mm for a rise of 20 °C."],
    [601, "the same while it leads nowhere", MOTOR, motor(track("GND", "0 0", "5 0"))],
    [608, "its via", MOTOR, motor(track("GND", "0 0", "5 0", { width: 2 }), via("GND", "5 0"), track("GND", "5 0", "20 0", { width: 2, layer: "B.Cu" })), expect.stringContaining("3 A flow there, as U1 returns 3 A from M. Add 3 or more")],
    [608, "a lone via", [power(1.5)], [via("A", "0 0"), via("A", "9 0"), via("A", "11 0")], "warning A: A: the via at 0, 0 carries 0.84 A at 10 °C rise (by drill, TI SLVA959B Table 3-1); the net carries 1.5 A through each layer change. Add 1 or more beside it."],
    [608, "one that a larger drill doesn't help", [power(1.5)], [via("A", "0 0").replace("drill 0.3", "drill 1.6")], "warning A: A: the via at 0, 0 carries 1.1 A at 10 °C rise (by drill, TI SLVA959B Table 3-1); the net carries 1.5 A through each layer change. Add 1 or more beside it: a drill over 0.4 mm (the table's largest) is credited no more."],
    [608, "a capacitor's via to the plane", [power(3)], [...SUPPLIED, part("C1", "0 0", ["A", "0 0"])]],
    [608, "the same for a converter, too", [power(3), row("sw", "switching", ["SW"], { current: 3 })], [...SUPPLIED, part("C1", "0 0", ["A", "0 0"]), part("U1", "5 0", ["A", "0 0", 1, typed("power_in")], ["SW", "3 0", 1, typed("output")])], expect.stringMatching(/^warning A: A: the via at 2, 0 carries 0\.84 A .*; 3 A flow there between the pads and their plane\. Add 3 or more/)],
    [608, "all that a chip takes by its supply's pin, beside one that only sets it", [power(1.5), row("b", "power", ["B"], { current: 1.5 })], [...SUPPLIED, part("USB1", "0 4", ["A", "0 0"]), part("U1", "5 0", ["A", "0 0", 1, `${typed("unspecified")} (pinfunction "VIN1")`], ["A", "0 4", 1, `${typed("unspecified")} (pinfunction "MODE")`], ["B", "3 0", 1, typed("power_out")])], expect.stringMatching(/^warning A: A: the via at 2, 0 carries 0\.84 A .*; 1\.5 A flow there between the pads and their plane\./)],
    [608, "the two of a short bridge, each of which carries it all", [power(1.5)], BRIDGE, expect.stringMatching(/^warning A: A: the via at 3, 0 carries 0\.84 A .*; the net carries 1\.5 A through each layer change, 2 of its 2 short/)],
    [608, "a via from which nothing leads on, where all is joined", [power(1.5)], [...STRAIGHT, via("A", "5 0")]],
    [608, "vias that lead to a chip's other input alone", [power(3)], [...INPUT("EN"), ...changing]],
    [608, "the same to its supply", [power(3)], [...INPUT("VIN"), ...changing], expect.stringContaining("the net carries 3 A through each layer change, 2 of its 2 short")],
    [608, "vias to one of two chips on a supply", [power(3)], [...INPUT("VIN"), ...changing, part("U2", "0 5", ["A", "0 0", 1, typed("power_in")]), track("A", "0 0", "0 5", { width: 2 })], "info A: A: how much of its 3 A U1 takes there is not known; the via at 3, 0 can carry 0.84 A. Find out whether it takes more."],
    [608, "a via to where a charger only measures, behind its shunt", CHARGED, charger("0.1")],
    [608, "the same without that shunt, from where it charges", CHARGED, charger("22"), expect.stringContaining("the net carries 2.4 A through each layer change")],
    [608, "a via from each terminal by which it may come in", [power(3)], BELOW, "warning A: A: whichever of J1, J2 its 3 A come in by, vias there are too few, such as at 3, 0: they can carry 0.84 A."],
    [608, "the via of a ground area that holds a surge diode", GROUND, [...stitched("5 5").slice(1), filled("GND", "F.Cu", "F.Cu", 4, 4, 9, 9), part("D2", "8 8", ["GND", "0 0"], ["VIN", "0 20"]).replace("L:P", "L:SMAJ33A")]],
    [608, "many vias between two pours", GROUND, stitched(...[2, 5, 8, 11, 14, 17, 23, 26].map((x) => `${x} 5`))],
    [608, "two vias between them", GROUND, stitched("5 5", "15 5"), "warning GND: GND: 2 vias together, the first at 5, 5, carry 1.68 A at 10 °C rise (by drill, TI SLVA959B Table 3-1); 6.5 A flow there between its areas. Add 6 or more beside it."],
    [608, "a change of layer beside a pour", GROUND, [filled("GND", "B.Cu", "ground", 10, -10, 30, 10), track("GND", "0 0", "5 0", { width: 3 }), via("GND", "5 0"), track("GND", "5 0", "12 0", { width: 3, layer: "B.Cu" })], expect.stringContaining("the net carries 6.5 A through each layer change")],
    [608, "a lamp's way back through one via", LAMP, lamp("8 0"), "info GND: GND: the via at 8, 0 carries 0.84 A at 10 °C rise (by drill, TI SLVA959B Table 3-1); 1 A flow there, as Q1 returns 1 A from LAMP-. Add 1 or more beside it, or a larger drill."],
    [608, "a ground's vias before anything leads on from them", HEATED, heated("LAMP-").slice(1)],
    [608, "a converter's way back, of which its supply tells only the most", [row("gnd", "ground", ["GND"], { current: 3 }), power(1)], [filled("GND", "B.Cu", "ground", -10, -10, 30, 10), part("U1", "0 0", ["GND", "0 0", 1, typed("power_in")], ["A", "0 5", 1, typed("power_out")]), via("GND", "0 0")], expect.stringContaining("; 1 A may flow there between the pads and their plane.")],
    [608, "a terminal's way back to a chip, before a load's switch is joined", LAMP, ENTRY],
    [608, "the same without that switch", LAMP, ENTRY.filter((text) => !text.includes('"Q1"')), expect.stringContaining("3 A flow there, as J1 returns 3 A from A.")],
    [608, "the same with a diode across the lamp", LAMP, [...lamp("8 0"), part("D1", "0 9", ["LAMP-", "0 0"], ["A", "0 2"])], expect.stringContaining("1 A flow there, as Q1 returns 1 A from LAMP-")],
    [608, "two vias for it", LAMP, lamp("8 0", "9 1")],
    [608, "two transistors that share it", LAMP, [...lamp("8 0"), part("Q2", "0 9", ["LAMP-", "0 0"], ["GND", "0 2"])]],
    [608, "a socket beside it by which it may go on", LAMP, [...lamp("8 0"), part("J2", "9 -1", ["GND", "0 0", 0.5], ["B", "0 9"])]],
    [609, "skew", [pair], SKEWED, "warning DP/DN: DP/DN: lengths 40 and 43 mm, skew 3 mm; the limit is 2.5 mm."],
    [609, "skew that would round to the limit", [pair], [track("DP", "0 0", "40 0"), track("DN", "0 1", "42.504 1")], "warning DP/DN: DP/DN: lengths 40 and 42.5 mm, skew 2.504 mm; the limit is 2.5 mm."],
    [609, "that of another fast interface", [LVDS], SKEWED, "skipped: DP/DN: only USB's limits are known here. Compare the skew with what the interface allows."],
    [609, "that of a slow one", [{ ...LVDS, nets: ["CAN_H", "CAN_L"], pairs: [["CAN_H", "CAN_L"]] }], [track("CAN_H", "0 0", "40 0"), track("CAN_L", "0 1", "43 1")]],
    [609, "a socket's second pads", [pair], [...["DP", "DN"].flatMap((net, y) => [part(`U${y + 1}`, `0 ${y}`, [net, "0 0", 0.4]), track(net, `0 ${y}`, `40 ${y}`)]), part("J1", "40 0", ["DP", "0 0", 0.4], ["DN", "0 1", 0.4], ["DP", "0 -4", 0.4]), track("DP", "40 0", "40 -4")]],
    [610, "a diode that is not fitted", [SIGNAL], [...ESD.slice(0, 3), ...path("A", "0 0", "10 0", "20 0"), tvs("10 0").replace(/\)$/, " (attr smd dnp))")], "info unfitted: A: no ESD part is fitted behind J1 (not populated: D1)."],
    [610, "a diode on a branch", [SIGNAL], [...ESD, tvs("10 1.5"), track("A", "10 0", "10 1.5")], "warning branches: A: D1 is on a 1.5 mm branch off the line from J1 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "the same on a sensor's line", [row("in", "analog", ["A"])], [...ESD, tvs("10 1.5"), track("A", "10 0", "10 1.5")], "warning branches: A: D1 is on a 1.5 mm branch off the line from J1 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "a button's", [SIGNAL], [...ESD, part("S1", "10 4", ["A", "0 0"]), tvs("10 1.5"), track("A", "10 0", "10 4")]],
    [610, "a diode on the line", [SIGNAL], [...ESD.slice(0, 3), tvs("10 0"), ...path("A", "0 0", "10 0", "20 0")]],
    [610, "a diode through whose pad a track runs on", [SIGNAL], [...ESD, tvs("10 0")]],
    [610, "a diode on the other side of the board than the track's end", [SIGNAL], [...ESD.slice(0, 3), ...path("A", "0 0", "10 0", "20 0"), tvs("10 0").replaceAll("F.Cu", "B.Cu")], "skipped: A: no tracks join J1, D1 and the line's end yet."],
    [610, "a via before the diode", [SIGNAL], [...ESD.slice(0, 3), tvs("10 0"), track("A", "0 0", "4 0"), via("A", "4 0"), track("A", "4 0", "8 0", { layer: "B.Cu" }), via("A", "8 0"), ...path("A", "8 0", "10 0", "20 0")], "warning vias: A: 2 vias between J1 and D1; a surge should meet the ESD part first."],
    [610, "a via behind it", [SIGNAL], [...ESD.slice(0, 3), tvs("10 0"), ...path("A", "0 0", "10 0", "14 0"), via("A", "14 0"), track("A", "14 0", "20 0", { layer: "B.Cu" }), via("A", "20 0")]],
    [610, "a via right at it by which the line goes on", [SIGNAL], [...ESD.slice(0, 3), tvs("10 0"), track("A", "0 0", "10 0"), via("A", "10 0"), track("A", "10 0", "20 0", { layer: "B.Cu" }), via("A", "20 0")]],
    [610, "a via right at it by which the line comes", [SIGNAL], [...ESD.slice(0, 3), tvs("10 0"), track("A", "0 0", "4 0"), via("A", "4 0"), track("A", "4 0", "10 0", { layer: "B.Cu" }), via("A", "10 0"), track("A", "10 0", "20 0")], "warning vias: A: 2 vias between J1 and D1; a surge should meet the ESD part first."],
    [610, "vias between its two pads on the line", [SIGNAL], [...ESD.slice(0, 2), part("D1", "10 0", ["A", "0 0", 0.5], ["A", "-1 3", 0.5], ["GND", "0 1", 0.5]).replace("L:P", "L:USBLC6"), ...path("A", "0 0", "10 0", "12 0"), via("A", "12 0"), track("A", "12 0", "12 3", { layer: "B.Cu" }), via("A", "12 3"), ...path("A", "12 3", "9 3", "9 5", "20 5", "20 0")]],
    [610, "a diode passed by a track on its own line's", [SIGNAL], [ESD[0]!, part("U2", "0 5", ["A", "0 0"]), tvs("10 0").replace("USBLC6", "SM712"), ...path("A", "0 0", "10 0", "9.9 0.15", "5 0.15", "5 5", "0 5")], "warning branches: A: D1 is on a 4.9 mm branch off the line from J1 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "a diode that a bus's second terminal leads past", [SIGNAL], [...ESD, part("J2", "30 0", ["A", "0 0"]), tvs("29 0"), ...path("A", "20 0", "29 0", "30 0")], "warning branches: A: D1 is on a 9 mm branch off the line from J1 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "the same where that has a diode of its own", [SIGNAL], [...ESD.slice(0, 3), part("J2", "30 0", ["A", "0 0"]), tvs("29 0"), tvs("1 0").replace("D1", "D2"), ...path("A", "0 0", "1 0", "20 0", "29 0", "30 0")]],
    [610, "a via between two terminals that have a diode each", [SIGNAL], [...ESD.slice(0, 3), part("J2", "-30 0", ["A", "0 0"]), tvs("1 0"), tvs("-29 0").replace("D1", "D2"), ...path("A", "-30 0", "-29 0", "-9 0"), via("A", "-9 0"), track("A", "-9 0", "0 0", { layer: "B.Cu" }), via("A", "0 0"), ...path("A", "0 0", "1 0", "20 0")]],
    [610, "the same with the outer one's on a branch", [SIGNAL], [...ESD.slice(0, 3), part("J2", "-30 0", ["A", "0 0"]), tvs("1 0"), tvs("-30 4").replace("D1", "D2"), track("A", "-30 0", "-30 4"), track("A", "-30 0", "-9 0"), via("A", "-9 0"), track("A", "-9 0", "0 0", { layer: "B.Cu" }), via("A", "0 0"), ...path("A", "0 0", "1 0", "20 0")], "warning branches: A: D2 is on a 4 mm branch off the line from J2 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "another connector's own diode on a branch", [SIGNAL], [...ESD.slice(0, 3), part("J2", "30 0", ["A", "0 0"]).replace("L:P", "L:Header"), tvs("1 0"), tvs("29 3").replace("D1", "D2"), ...path("A", "0 0", "1 0", "20 0", "30 0"), track("A", "29 0", "29 3")], "warning branches: A: D2 is on a 3 mm branch off the line from J2 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "a header within the device that has none", [SIGNAL], [...ESD, part("J2", "30 0", ["A", "0 0"]).replace("L:P", "L:Header"), tvs("29 0"), ...path("A", "20 0", "29 0", "30 0")]],
    [610, "a line that goes on from its connector's other pad", [SIGNAL], [part("J1", "0 0", ["A", "0 0", 1], ["A", "4 0", 1]), part("U2", "20 0", ["A", "0 0"]), tvs("0 3"), track("A", "0 0", "0 3"), track("A", "0 0", "3.6 0"), track("A", "4.4 0", "20 0")], "warning branches: A: D1 is on a 3 mm branch off the line from J1 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "a pull-up before the diode", [SIGNAL], [...ESD.slice(0, 3), part("R1", "5 5", ["A", "0 0"], ["+3V3", "1 0"]), tvs("10 0"), track("A", "5 0", "5 5"), ...path("A", "0 0", "5 0", "10 0", "20 0")]],
    [610, "a diode between the connector and a pull-up, past which the chip is led", [SIGNAL], [part("J1", "0 0", ["A", "0 0"]), part("U2", "0 20", ["A", "0 0"]), part("R1", "12 0", ["A", "0 0"], ["+3V3", "1 0"]), tvs("10 0"), track("A", "0 0", "0 20"), ...path("A", "0 0", "10 0", "12 0")], "warning branches: A: D1 is on a 10 mm branch off the line from J1 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "a second chip before the diode", [SIGNAL], [...ESD.slice(0, 3), part("U3", "5 30", ["A", "0 0"]), tvs("10 0"), track("A", "5 0", "5 30"), ...path("A", "0 0", "5 0", "10 0", "20 0")], "warning branches: A: D1 is on a 5 mm branch off the line from J1 to U3; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "a line that goes on by a resistor, and has a capacitor before the diode", [SIGNAL], [part("J1", "0 0", ["A", "0 0"]), part("R1", "20 0", ["A", "0 0"], ["B", "1 0"]), part("C1", "5 5", ["A", "0 0"], ["GND", "1 0"]), tvs("10 0"), track("A", "5 0", "5 5"), ...path("A", "0 0", "5 0", "10 0", "20 0")]],
    [610, "a diode on a branch between a via beside a track's middle and one on the diode's edge", [SIGNAL], [...ESD, tvs("10 3"), via("A", "10 0.15"), track("A", "10 0.15", "10 2.5", { layer: "In1.Cu" }), via("A", "10 2.5")], "warning branches: A: D1 is on a 2.35 mm branch off the line from J1 to U2; ESD parts sit on the line (a branch of 1 mm or less)."],
    [610, "vias beside the middles of tracks before the diode", [SIGNAL], [...ESD.slice(0, 3), tvs("10 0"), track("A", "0 0", "4 0"), via("A", "4 0.15"), track("A", "4 0", "8 0", { layer: "B.Cu" }), via("A", "8 0.15"), ...path("A", "8 0", "10 0", "20 0")], "warning vias: A: 2 vias between J1 and D1; a surge should meet the ESD part first."],
    [610, "a diode not joined", [SIGNAL], [...ESD, tvs("10 1.5")], "skipped: A: no tracks join J1, D1 and the line's end yet."],
    [611, "a hole beside a pad", [SIGNAL], [part("U1", "2 0", ["A", "0 0"]), via("A", "2.65 0")]],
    [611, "a ring on a pad", [SIGNAL], [part("U1", "0 0", ["A", "0 0"]), via("A", "0.7 0")]],
    [611, "vias in pads", [SIGNAL], [part("U1", "0 0", ["A", "0 0"], ["GND", "5 0", 3]), via("A", "0.6 0"), via("GND", "5 0"), via("A", "0 0", '"In2.Cu" "B.Cu"')], "warning vias in pads: 1 via is drilled into pads narrower than 2 mm (U1.1 at 0.6, 0); solder runs into them unless they are ordered filled."],
    [611, "one in a pad before there are classes", [], [part("U1", "0 0", ["A", "0 0"]), via("A", "0.6 0")], expect.stringMatching(/^warning vias in pads: 1 via is drilled /)],
    [611, "vias in the pad under a small chip", [SIGNAL], [part("U1", "0 0", ["A", "0 0", 1.7], ...[3, 4, 5, 6].map((x): [string, string, number] => ["B", `${x} 0`, 0.4])), via("A", "0 0")]],
    [611, "a filled one", [SIGNAL], [part("U1", "0 0", ["A", "0 0"]), via("A", "0.6 0").replace(/\)$/, " (filling yes))")]],
    [613, "near the plane's edge", [pair], [OUTLINE, PLANE, part("J1", "0 9.5", ["DP", "0 0"]), track("DP", "0 9.5", "8 9.5")], "warning In1.Cu: 1 fast net runs within 2 mm of an edge or a void of In1.Cu's plane: DP at 3.5, 9.5."],
    [613, "at the antenna that it feeds", [pair], [OUTLINE, PLANE, part("AE1", "0 9.5", ["DP", "0 0"]), track("DP", "0 9.5", "2.9 9.5")]],
    [613, "the same over a thin laminate", [pair], [OUTLINE, STACKUP, PLANE, track("DP", "0 9", "8 9")], "info beside In1.Cu: 1 fast net runs within 2 mm of an edge or a void of In1.Cu's plane: DP at 0, 9."],
    [613, "at the very edge", [pair], [OUTLINE, STACKUP, PLANE, track("DP", "0 9.8", "8 9.8")], expect.stringMatching(/^warning In1.Cu: 1 fast net runs within 0\.\d+ mm /)],
    [613, "a void that other nets' vias make", [pair], [OUTLINE, PLANE.replaceAll(corners(-10, -10, 60, 10), HOLED), via("B", "4.6 0"), via("B", "5.4 0"), track("DP", "0 0.9", "30 0.9")]],
    [613, "a slow pair", [{ ...pair, nets: ["CAN_H", "CAN_L"], pairs: [["CAN_H", "CAN_L"]] }], [OUTLINE, PLANE, track("CAN_H", "0 9.5", "8 9.5")]],
    [613, "a crystal's line", [row("x", "clock", ["XI"])], [OUTLINE, PLANE, part("Y1", "0 9", ["XI", "0 0"]), track("XI", "0 9", "8 9")], expect.stringContaining("XI at 0, 9.")],
    [613, "a line that runs on without its plane", [pair], [OUTLINE, PLANE, track("DP", "0 5", "0 13")], expect.stringMatching(/: DP at 0, 10 \(3\.\d+ mm of it over none\)\.$/)],
    [613, "the same within the board, where the plane on its other side goes on", [pair], [OUTLINE, PLANE, filled("GND", "B.Cu", "below", -10, -10, 60, 20), track("DP", "0 5", "0 13", { layer: "In2.Cu" })], expect.stringMatching(/: DP at 0, [\d.]+\.$/)],
    [613, "a watch crystal's", [row("x", "clock", ["XI"])], [OUTLINE, PLANE, part("Y1", "0 9", ["XI", "0 0"]).replace(/ \(pad/, ' (property "Value" "32.768kHz") (pad'), track("XI", "0 9", "8 9")]],
    [613, "the hole round its own via", [pair], [OUTLINE, PLANE.replace(corners(-10, -10, 60, 10), HOLED), via("DP", "5 0"), track("DP", "5 0", "30 0")]],
    [613, "the same hole without the via", [pair], [OUTLINE, PLANE.replaceAll(corners(-10, -10, 60, 10), HOLED), track("DP", "5 0", "30 0")], "warning In1.Cu: 1 fast net runs within 2 mm of an edge or a void of In1.Cu's plane: DP at 5, 0."],
    [613, "the same under a controlled pair, as LW-602 tells", [USB], [OUTLINE, STACKUP, PLANE.replaceAll(corners(-10, -10, 60, 10), HOLED), track("DP", "5 0", "30 0"), track("DN", "5 0.42", "30 0.42")]],
    [613, "across the slit between two planes", [pair], [OUTLINE, filled("GND", "In1.Cu", "", -10, -10, 5.2, 80), filled("+5V", "In1.Cu", "", 5.3, -10, 60, 80), track("DP", "0 9", "10 9")], "warning In1.Cu: 1 fast net runs within 2 mm of an edge or a void of In1.Cu's plane: DP at 5.23, 9."],
    [613, "across the slit that another track leaves in the plane", [pair], [OUTLINE, filled("GND", "In1.Cu", "", -10, -10, 5.05, 80), filled("GND", "In1.Cu", "", 5.45, -10, 60, 80), track("DP", "0 9", "10 9")], "warning In1.Cu: 1 fast net runs within 2 mm of an edge or a void of In1.Cu's plane: DP at 5.07, 9."],
    [613, "no plane next to it", [pair], [OUTLINE, track("DP", "0 0", "8 0")], "skipped: No plane next to F.Cu."],
    [613, "no classes", [], FEED, "skipped: No class table yet, and most rules on tracks and vias wait for one: an agent can adopt Vesk’s proposal."],
  ])("LW-%i: %s", (number, _, classes, items, ...expected) => {
    // Only the rule of the row is read, so other rules may speak on the same board. A row without
    // an expected text demands silence. Some rows rest on a division of current: in a ring with
    // ways of 10 and 30 mm, the shorter takes 30/40 of 2 A, which is 1.5 A, and two ways of equal
    // length take 0.95 A each of 1.9 A.
    expect(saidBy(`LW-${number}`, routed(classes, items))).toEqual(expected);
  });

  it("say what they could not judge of what they judged in part", () => {
    // Moves the track to the back, next to In2.Cu, which has no plane here. The ground on In1.Cu
    // serves the front only.
    const below = track("DN", "0 0", "8 0").replace("F.Cu", "B.Cu");
    const why = { rule: "LW-613", why: "No plane next to B.Cu." };
    const skipped = (...items: string[]) =>
      routed([pair], [OUTLINE, PLANE, ...items]).skipped.find(({ rule }) => rule === "LW-613");
    // With this track alone the rule judged nothing at all, so the skip is not a partial one.
    expect(skipped(below)).toEqual({ ...why, partly: false });
    // The track of DP on the front has its plane and was judged. The reason for the skip stays the
    // same, but it now stands for a part of the copper only.
    expect(skipped(below, track("DP", "0 0", "8 0"))).toEqual({ ...why, partly: true });
  });

  it("count a net's vias by the budget of its step", () => {
    const board = boardOf(via("A", "1 1"), via("A", "2 2"), via("A", "3 3"));
    // The class allows 3 vias, as many as the board has, so any message must come from the step's
    // own budget.
    const told = (viaBudget: number | null) => {
      const steps = [item<RoutingStep>({ id: "RS-1", nets: ["A"], viaBudget })];
      return check("routing", { board }, { classes: [{ ...SIGNAL, viaBudget: 3 }], steps }).said(604);
    };
    const over = "info A: A: 3 vias on 1 connection; the budget is 1 per connection.";
    // A step's budget goes before that of the class, and null leaves the class's in force. With 1
    // allowed the three vias are told, though as an info only.
    expect([4, null, 1].map(told)).toEqual([[], [], [over]]);
  });

  it("tell all of a net's corners but those that are waived", () => {
    // Folds back at 5, 0, turns by a right angle at 4, 0 and makes an acute corner at 4, 5. The
    // right angle is allowed for a signal, so two of the three corners are to be told.
    const drawn = ["0 0", "5 0", "4 0", "4 5", "3.9 0"];
    const decided = (names: string[]) => [
      item<LayoutRecord["decisions"][number]>({ id: "D1", kind: "waiver", rule: "LW-605", target: "A", names }),
    ];
    // Goes through check and not through routed, as the decisions have to be part of the layout.
    // Text and names are returned together because a waiver refers to the names.
    const told = (drawn: string[], names: string[] = []) =>
      check("routing", { board: boardOf(...path("A", ...drawn)) }, { classes: [SIGNAL], decisions: decided(names) })
        .hits.filter(({ rule }) => rule === "LW-605")
        .map(({ text, names }) => [text, names]);
    const fold = "fold at 5, 0";
    const [both] = told(drawn);
    // Both corners come in one hit for the net, with one name for each. That is what allows
    // waiving one of them without the other.
    expect(both).toEqual([
      "A: the track folds back on itself at 5, 0; a corner under 90° at 4, 5 (an acid trap).",
      [fold, "corner at 4, 5"],
    ]);
    // With the fold waived, the hit is still there but shrinks to the rest: its text and its names
    // both leave out the fold.
    expect(told(drawn, [fold])).toEqual([["A: a corner under 90° at 4, 5 (an acid trap).", ["corner at 4, 5"]]]);
  });

  it("tell of each of a net's vias that are too few, whatever was waived of others", () => {
    const decisions = [
      item<LayoutRecord["decisions"][number]>({
        id: "D1",
        kind: "waiver",
        rule: "LW-608",
        target: "A",
        names: ["U1.1"],
      }),
    ];
    // Two parts 20 mm apart, each with a via 2 mm from it. Both vias carry 0.84 A of the 1.5 A,
    // and the waiver above names only the pad of U1.
    const loads = [part("U1", "0 0", ["A", "0 0"]), part("U2", "20 0", ["A", "0 0"])];
    const board = boardOf(...loads, via("A", "2 0"), via("A", "18 0"));
    const { hits } = check("routing", { board }, { classes: [power(1.5)], decisions });
    // The first 24 characters are enough to tell which via is meant. The waived one at x 2 must be
    // absent, and the other is named by its nearest pad, U2.1.
    expect(hits.flatMap(({ rule, text, names }) => (rule === "LW-608" ? [text.slice(0, 24), names] : []))).toEqual([
      "A: the via at 18, 0 carr",
      ["U2.1"],
    ]);
  });

  it("tell again of a via that carries nothing once more is to flow there than when it was waived", () => {
    // A drill of 0.1 mm, for which no current is credited at all. How far such a via falls short
    // can't be put as a ratio to what it carries, so this case needs a measure of its own.
    const board = boardOf(via("A", "2 0").replace("0.3", "0.1"));
    const hitsAt = (current: number) =>
      check("routing", { board }, { classes: [power(current)] }).hits.filter(({ rule }) => rule === "LW-608");
    const [{ rule, target, names, off }] = hitsAt(1) as [RuleHit];
    const isWaived = waiversIn({
      decisions: [item<LayoutDecision>({ id: "LD-1", kind: "waiver", rule, target, ...(names && { names }), off })],
    });
    // At the 1 A for which it was waived the hit is covered. At 3 A the same via with the same
    // names is told again, so the waiver holds the size of the shortfall and not only the place.
    expect([1, 3].map((current) => hitsAt(current).map(isWaived))).toEqual([["LD-1"], [undefined]]);
  });

  it("tell again of a fast net once far more of it has no plane than when that was waived", () => {
    const clock = row("clk", "clock", ["CLK"]);
    // The plane has a gap that starts at x 5 and is as wide as the argument, and the clock line
    // crosses it at y 9. The decisions are passed on to check, as they would be in a real layout.
    const saidOver = (gap: number, decisions: LayoutDecision[] = []) => {
      const planes = [filled("GND", "In1.Cu", "", -10, -10, 5, 80), filled("GND", "In1.Cu", "", 5 + gap, -10, 60, 80)];
      const board = boardOf(OUTLINE, ...planes, track("CLK", "0 9", "30 9"));
      return check("routing", { board }, { classes: [clock], decisions }).hits.filter(({ rule }) => rule === "LW-613");
    };
    // A gap of 0.6 mm is the state in which the waiver is given, and its off value is taken from
    // there.
    const [{ rule, target, names, off }] = saidOver(0.6) as [RuleHit];
    const waiver = item<LayoutDecision>({ id: "LD-1", kind: "waiver", rule, target, ...(names && { names }), off });
    const isWaived = waiversIn({ decisions: [waiver] });
    // At 0.9 mm the loss of plane has hardly grown and the waiver still holds. At 8 mm it is many
    // times what was accepted, so the hit must come back as not waived.
    expect([0.9, 8].map((gap) => saidOver(gap, [waiver]).map(isWaived))).toEqual([["LD-1"], [undefined]]);
  });

  it("know what a call's own via budget allows beyond the plan's", () => {
    // Three vias on each of the two nets, at the same places. The nets aren't joined by this, as
    // the test only counts.
    const board = boardOf(...["A", "RF"].flatMap((net) => ["1 1", "2 2", "3 3"].map((at) => via(net, at))));
    // The budget is the one that a single routing call brings along in its named step, while the
    // classes and the steps are the plan's. The function tells for which nets the first went
    // beyond the second.
    const beyond = (budget: number, steps: RoutingStep[] = []) =>
      beyondPlan(
        { board, layout: planOf({ classes: [SIGNAL, feed], steps }), deltaT: 20 },
        namedStep(["A", "RF"], [], budget),
      );
    // With 2 allowed nothing is listed. With 3 allowed, A is listed together with the class row
    // whose budget would have to be raised. RF has as many vias and is in the same call, yet it
    // isn't listed.
    expect([2, 3].map((budget) => beyond(budget))).toEqual([[], [{ net: "A", allowing: `class {id: "${SIGNAL.id}"` }]]);
    const step = item<RoutingStep>({ id: "RS-1", nets: ["A"], viaBudget: 1 });
    // Now a step of the plan has a budget for A. The hint then names that step and no longer the
    // class, as the step's budget is the one that applies.
    expect(beyond(3, [step])).toEqual([{ net: "A", allowing: 'step {id: "RS-1"' }]);
  });

  it("tell what keeps a step from being done that lacks no connection", () => {
    const steps = [item<RoutingStep>({ id: "RS-1", title: "Feed", state: "active", nets: ["RF"] })];
    // Hides the outer feed, which is a class row, by a list of copper. The line has the right
    // width, and whatever keeps the step open must come from the rest of the board.
    const feed = [part("J1", "0 0", ["RF", "0 0"]), line(0.35)];
    const board = boardOf(STACKUP, ...feed);
    // All connections exist, but the board has no plane, so LW-602 stands against RF. The step
    // names the rule and the net, so one can see why it isn't done.
    expect(check("routing", { board }, { classes: [RF], steps }).said(614)).toEqual([
      "info steps: 1 of 1 step not done: RS-1 Feed (LW-602 on RF).",
    ]);
    // A finding as KiCad's DRC gives it, where the nets stand in brackets in the items' texts. RF
    // has to be read from there.
    const short = finding("drc", "shorting_items", ["Track [RF] on F.Cu", "Pad 1 [A] of U1 on F.Cu"]);
    // The plane is added, which settles LW-602, so the short is the only thing left against the
    // step.
    const shorted = { board: boardOf(STACKUP, PLANE, ...feed), checks: { findings: [short], problems: [] } };
    expect(check("routing", shorted, { classes: [RF], steps }).said(614)).toEqual([
      "info steps: 1 of 1 step not done: RS-1 Feed (RF shorted).",
    ]);
    const unsolved = boardOf(PLANE, ...feed);
    // Without a stackup there is no hit, only a line that could not be solved. An unsolved line
    // must not pass for a good one, so the step stays open and says what it lacks.
    expect(check("routing", { board: unsolved }, { classes: [RF], steps }).said(614), "without a stackup").toEqual([
      "info steps: 1 of 1 step not done: RS-1 Feed (no impedance result for RF).",
    ]);
  });

  it("tell of a ground of which nobody knows where its current comes in", () => {
    // Reads the facts and not the hits: where no current can be assigned, there is nothing to
    // blame a track for, but the reader should still learn of it.
    const said = (switched: string) => routed(HEATED, heated(switched)).facts.map(({ value }) => value);
    // With the heater on IN no current is recorded for it, so the 3 A of the ground could come in
    // at either transistor or at U2. The regulator U1 is not among the candidates.
    expect(said("IN")).toContainEqual(expect.stringContaining("through which of Q1, Q2, U2 3 A of GND flow"));
    // With the heater on LAMP- its 3 A are recorded and lead to Q1, so the question is settled and
    // the fact must disappear.
    expect(said("LAMP-")).not.toContainEqual(expect.stringContaining("through which"));
  });

  it("tell that nobody measures what other tracks leave of a supply's pour", () => {
    // A supply poured from 0, 0 to 20, 10, with a short track of its own that lies wholly inside
    // the pour.
    const pour = [filled("VCC", "F.Cu", "supply", 0, 0, 20, 10), track("VCC", "0 5", "2 5")];
    const said = (current: number, ...more: string[]) =>
      routed([row("p", "power", ["VCC"], { current })], [...pour, ...more]).facts.find(
        (fact) => fact.label === "Not measured",
      )?.value;
    // One track lies within the pour and leaves a way round its ends, the other cuts it from side
    // to side. Both may narrow what is left, so both have to be told.
    for (const across of [track("A", "10 2", "10 8"), track("A", "10 -5", "10 15")])
      expect(said(5, across)).toContain("leave the pours of VCC (5 A)");
    // Three reasons for silence: no foreign track, a foreign track that runs past the pour from y
    // 12 on, and a current of 0.2 A, which is too small to matter.
    expect([said(5), said(5, track("A", "10 12", "10 18")), said(0.2, track("A", "10 2", "10 8"))]).toEqual([
      undefined,
      undefined,
      undefined,
    ]);
  });

  it("tell how a pour's necks carry what flows in them", () => {
    /** Two areas, so far apart, that strips of copper join, each from so far down to so far. */
    const joined = (net: string, apart: number, ...strips: [from: number, to: number][]) => {
      // Two squares of 10 mm. With 10 mm between them they begin at x 0 and 20.
      const areas = [0, 10 + apart].map((x) => corners(x, 0, x + 10, 10));
      // The strips reach 0.5 mm into each square, so the fills overlap and count as joined. A
      // strip [4.8, 5.1] is 0.3 mm wide, and its free length is the distance between the squares.
      const fills = [...areas, ...strips.map(([from, to]) => corners(9.5, from, 10.5 + apart, to))];
      const copper = fills.map((fill) => `(filled_polygon (layer "F.Cu") ${fill})`);
      // One zone with several filled polygons. The outline spans both squares and the gap, while
      // the copper that really exists is in the fills, and these are what has to be measured.
      return `(zone (net "${net}") (layer "F.Cu") (polygon ${corners(0, 0, 20 + apart, 10)}) ${copper.join("")})`;
    };
    const told = (classes: ClassRow[], ...items: string[]) => {
      const { hits, facts } = routed(classes, items);
      // Only hits on a pour are kept, which are known by their target, such as "A pour". Messages
      // on the tracks of the same net would otherwise get into the list.
      const texts = hits.flatMap(({ target, severity, text }) => (/ pour$/.test(target) ? `${severity} ${text}` : []));
      return [...texts, ...facts.flatMap(({ label, value }) => (label === "Pours carry" ? value : []))];
    };
    // The source sits in the left square and the load in the right one, so all 3 A have to pass
    // the strips. With 10 mm between the squares the load is at x 28.
    const supplied = (apart: number, ...strips: [from: number, to: number][]) =>
      told(
        [power(3)],
        joined("A", apart, ...strips),
        part("J1", "2 5", ["A", "0 0"]),
        part("U1", `${apart + 18} 5`, ["A", "0 0"]),
        track("A", "2 5", "2 4"),
      );
    // The width is the strip's own 0.3 mm and the need is that of 3 A. The length in the text is
    // the free 10 mm, without the parts that lie inside the squares.
    const narrow = (net: string) =>
      expect.stringMatching(
        RegExp(
          `^warning ${net}: its pour on F.Cu is too narrow for 10 mm at .*: 0.3 mm there carry 3 A; IPC-2221 needs 0.9 mm for a rise of 20 °C\\.$`,
        ),
      );
    // One strip takes all the current over 10 mm, so it has no wide copper near enough to cool it
    // and is told.
    expect(supplied(10, [4.8, 5.1])).toEqual([narrow("A")]);
    // The same strip at a length of 1 mm gives its heat to the squares at its ends. It is
    // mentioned in the fact, with its width and current, but there is no warning.
    expect(supplied(1, [4.8, 5.1])).toEqual([
      expect.stringMatching(/^A 3 A, 3 A of it through 0.3 mm at .* stays cool$/),
    ]);
    // Each strip carries as much as it has of the copper.
    expect(supplied(10, [1.8, 2.1], [7, 7.7])).toEqual(["A 3 A"]);
    // The strips of 0.3 and 2 mm share the 3 A by their width, which leaves about 0.39 A for the
    // narrow one. In the case before, 0.3 and 0.7 mm take 0.9 and 2.1 A.
    expect(supplied(10, [4.8, 5.1], [7, 9])).toEqual(["A 3 A"]);
    // What flows through a heater comes back by the ground.
    const lamp = [
      part("J2", "0 30", ["A", "0 0"], ["LAMP-", "2 0"]),
      part("Q1", "28 5", ["GND", "0 0"], ["LAMP-", "0 20"]),
    ];
    // The ground is now the pour, with the socket in its left square and the transistor in its
    // right one. The lamp's current returns between them, through the strip.
    const back = [part("J1", "2 5", ["GND", "0 0"], ["A", "0 20"]), ...lamp, track("A", "2 25", "2 30")];
    // The only class names A and LAMP- and says nothing of the ground. The 3 A in the message are
    // thus derived from what Q1 switches, not read from a class of GND.
    expect(told([row("vin", "power", ["A", "LAMP-"], { current: 3 })], joined("GND", 10, [4.8, 5.1]), ...back)).toEqual(
      [narrow("GND")],
    );
    // So does what a driver leads to its motor.
    const driver = part(
      "U1",
      "28 5",
      ["GND", "0 0", 1, typed("power_in")],
      ["VM", "0 23", 1, typed("power_in")],
      ["M", "3 23", 1, typed("passive")],
    );
    // The terminals of the supply and of the motor. The driver's ground pin is in the right square
    // and the supply's in the left, so the return has to cross the strip once more.
    const ends = [part("J1", "2 5", ["GND", "0 0"], ["VM", "0 20"]), part("J3", "31 40", ["M", "0 0"])];
    const driven = [driver, ...ends, track("M", "31 28", "31 40", { width: 2 })];
    // The ground's class records no current here, and the driver's pin on M is only passive. The 3
    // A come from the class of M and lead to the same warning as the lamp did.
    expect(told(MOTOR, joined("GND", 10, [4.8, 5.1]), ...driven)).toEqual([narrow("GND")]);
  });

  it("tell the layers' directions and the steps that are left", () => {
    // Asks for horizontal tracks on the front, and the board below has mostly vertical ones.
    const layers = item<LayerPlan>({ roles: [{ layer: "F.Cu", role: "signal", net: null, direction: "h" }] });
    // One step for each state that matters here, numbered from RS-1. Their nets are empty, so no
    // rule on copper can keep any of them open.
    const steps = (["done", "deferred", "active"] as const).map((state, i) =>
      item<RoutingStep>({ id: `RS-${i + 1}`, title: "Signals", nets: [], state }),
    );
    // LED is in no class.
    const board = boardOf(...path("A", "6 0", "0 0", "0 4"), track("LED", "9 0", "9 10"));
    // One unconnected item from DRC, which has to show up both as a fact and as an info.
    const checks = { findings: [finding("unconnected", "unconnected_items")], problems: [] };
    const { said, fact } = check("routing", { board, checks }, { classes: [SIGNAL], layers, steps });
    // By length, 6 of 20 mm run along x, which is 30%, and 4 + 10 = 14 mm along y, which is 70%.
    // The 10 mm of LED are needed for this result, so a net without a class counts as well.
    expect(["Steps", "Directions", "Unconnected"].map(fact)).toEqual([
      "1 of 3 done, 1 deferred",
      "F.Cu 30% H, 70% V, 0% diagonal",
      "1",
    ]);
    // The deferred step is counted among the 3 but not told as open, as putting it off was a
    // decision. Only the active one is named.
    expect(said(612, 614)).toEqual([
      "info F.Cu: F.Cu: 30% of its length runs horizontally, the direction the layer plan gives it.",
      "info steps: 1 of 3 steps not done: RS-3 Signals.",
      "info unconnected: DRC: 1 unconnected item.",
    ]);
  });
});
