// The board's check on small boards, with a solver that answers what the test says, and the queue with the real one.

import { fabOf } from "@gavrovesk/hub/fab/registry";
import { impedanceCheck, type SolveCache } from "@gavrovesk/hub/impedance/check";
import type { LineClass } from "@gavrovesk/hub/impedance/lines";
import { madeLines } from "@gavrovesk/hub/impedance/made";
import { verdictOf } from "@gavrovesk/hub/impedance/reflection";
import { parseImpedanceInput } from "@gavrovesk/hub/impedance/request";
import { ImpedanceService } from "@gavrovesk/hub/impedance/service";
import { type CrossSection, solveSection } from "@gavrovesk/hub/impedance/solve";
import { traceDesign, traceLines } from "@gavrovesk/hub/impedance/trace";
import { asDrawn } from "@gavrovesk/hub/kicad/renamed";
import { describeCheck, stillChecking } from "@gavrovesk/hub/mcp/impedance-tools/describe";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { toAgent } from "@gavrovesk/protocol/advice";
import type { ImpedanceInput } from "@gavrovesk/protocol/impedance";
import type { LayoutDecision } from "@gavrovesk/protocol/layout/document";
import type { ControlledLine, ImpedanceReport, SectionReport } from "@gavrovesk/protocol/wire/impedance";
import { describe, expect, it, onTestFinished } from "vitest";
import { boardOf, corners, filled, part, room, STACKUP, track, via, withRoom } from "../../../kicad/test/copper.js";
import { factsOf, planOf, row } from "../layout/checked.js";
import { netlistOf } from "../layout/circuit.js";

/**
 * With 10% around 50 Ω, 45 to 55 is within the tolerance. The cases below take up to twice that,
 * so up to 60, as a warning and more as an error.
 */
const RF: LineClass = {
  id: "rf",
  kicad: "RF",
  nets: ["A"],
  pairs: [],
  target: { mode: "single", ohms: 50, tolerance: 0.1 },
};
/**
 * The id and KiCad's class stay those of RF; the nets, the pair and the target are what make it
 * differential.
 */
const USB: LineClass = {
  ...RF,
  nets: ["A", "B"],
  pairs: [["A", "B"]],
  target: { mode: "diff", ohms: 90, tolerance: 0.1 },
};

/**
 * The pads of A and B lie 0.5 mm apart at x = 0 and x = 20, so a straight track between them is 20
 * mm long. Many expected lengths and places rest on that.
 */
const ENDS = [
  part("U1", "0 0", ["A", "0 0", 0.2], ["B", "0 0.5", 0.2]),
  part("J1", "20 0", ["A", "0 0", 0.2], ["B", "0 0.5", 0.2]),
];
/**
 * Its edges lie at y = ±0.15, so ground that begins at y = 0.3 is 0.15 mm away, and a 0.3 mm wide
 * track at y = 0.5 leaves a gap of 0.2.
 */
const LINE = track("A", "0 0", "20 0", { width: 0.3 });
/** Its copper reaches from 6 to 10, its anchor is small. */
const DRAWN = part("U2", "8 0", [
  "A",
  "0 0",
  0.2,
  'smd custom (layers "F.Cu") (primitives (gr_rect (start -2 -1) (end 2 1) (width 0) (fill yes)))',
]);
/**
 * The outline holds 30 × 10 = 300 mm². Cases with a supply's plane need it, as such a plane is
 * judged by how much of the layer it fills.
 */
const EDGE = `(gr_rect (start -5 -5) (end 25 5) (layer "Edge.Cuts"))`;
/**
 * By default it covers the whole outline. Other values of `x1` and `x2` leave a void across the
 * full height, which a line along x must cross.
 */
const plane = (layer: string, x1 = -5, x2 = 25, net = "GND") => filled(net, layer, "", x1, -5, x2, 5);

/**
 * The default cache is made anew at each call, so two measurements share solved sections only when
 * a test passes them the same map.
 */
function measure(items: string[], { row = RF, ohms = 50, cache = new Map() as SolveCache } = {}) {
  // It gives the same figure for a single line and a pair, whatever the geometry, so a test picks
  // the verdict by `ohms` alone. The delay of 6 ps/mm is what turns a skew in mm into ps. A
  // microstrip on In1.Cu is refused, which is what an inner track with a plane on one side is read
  // as.
  const solver = async ({ structure, layer }: ImpedanceInput) => {
    if (structure === "microstrip" && layer === "In1.Cu") throw new Error("Not an outer layer.");
    return { z0: ohms, zdiff: ohms, delay: 6 };
  };
  return impedanceCheck(traceLines(boardOf(...ENDS, ...items), [row]), solver, fabOf(), cache);
}

/** How an agent is told that line A is at fault, with a waiver of a rule's hit on it. */
function statusTold(report: ImpedanceReport, rule: string, names: string[], target = "A") {
  const waiver = { id: "LD-1", kind: "waiver", rule, target, names, status: "decided" };
  const decisions = [waiver] as unknown as LayoutDecision[];
  const told = describeCheck({ ...report, from: "layout", boardSha: null }, decisions);
  // This takes the end of A's row in the table that the agent reads, from the status on. Without a
  // warning or an error there the match is null and the test fails right here.
  return told.match(/^\| A .* ((?:error|warning).*) \|$/m)![1];
}

/**
 * The vias at both pads bring the line down to In1.Cu, so that it can have planes above and below
 * it.
 */
const inner = [via("A", "0 0"), via("A", "20 0"), track("A", "0 0", "20 0", { layer: "In1.Cu" })];

describe("the check of routed lines", () => {
  it("judges a line without the neck in front of a narrower pad", async () => {
    // Whatever is narrower than 0.3 mm gets 90 Ω, so a range of exactly 50 to 50 shows that the
    // first millimetre, drawn in the helper's default width, was left out of the judgement.
    const solver = async ({ w }: ImpedanceInput) => ({ z0: w! < 0.3 ? 90 : 50, zdiff: null, delay: 6 });
    const necked = [track("A", "0 0", "1 0"), track("A", "1 0", "20 0", { width: 0.3 }), plane("In1.Cu")];
    const { lines } = await impedanceCheck(traceLines(boardOf(STACKUP, ...ENDS, ...necked), [RF]), solver, fabOf());
    expect(lines).toMatchObject([{ z: [50, 50], status: "ok" }]);
  });

  it("takes a launch as a wider track over its pad makes it, with the ground beside", async () => {
    // Only the track's own figures give 50 Ω. Its edge at 0.15 is 0.2 mm from the ground at 0.35,
    // while the 0.2 mm wide pad alone would have w = 0.2 and g = 0.25, and so get 90.
    const solver = async ({ w, g }: ImpedanceInput) => ({
      z0: w === 0.3 && g === 0.2 ? 50 : 90,
      zdiff: null,
      delay: 6,
    });
    const ground = [filled("GND", "F.Cu", "", -5, 0.35, 25, 5), filled("GND", "F.Cu", "", -5, -5, 25, -0.35)];
    const traced = traceLines(boardOf(STACKUP, ...ENDS, LINE, plane("In1.Cu"), ...ground), [RF]);
    const { lines, findings } = await impedanceCheck(traced, solver, fabOf());
    expect(lines[0]!.launches).toEqual(["U1.1", "J1.1"].map((pad) => ({ pad, z: 50 })));
    expect(findings).toEqual([]);
  });

  it("takes a launch over the plane that lies under it, not over a bare layer or a void", async () => {
    const solver = async ({ refs }: ImpedanceInput) => ({ z0: refs![0] === "B.Cu" ? 90 : 50, zdiff: null, delay: 6 });
    // The plane ends at x = 10, so U1's pad has B.Cu below it and J1's has nothing. The inner
    // layers are in the stackup without copper; a launch that took one of them as its reference
    // would be given 50 Ω instead of 90.
    const plane = filled("GND", "B.Cu", "", -5, -5, 10, 5);
    const traced = traceLines(boardOf(STACKUP, ...ENDS, LINE, plane), [RF]);
    const { lines } = await impedanceCheck(traced, solver, fabOf());
    expect(lines[0]!.launches.map(({ z }) => z)).toEqual([90, null]);
  });

  it("tells the fab of lines as they are drawn, and of others as they are planned", () => {
    // The plan differs from the drawn line in both width and layer, 0.5 mm on B.Cu against 0.3 mm
    // on F.Cu, so the result shows which of the two it came from.
    const planned = { kicad: "RF", width: 0.5, clearance: 0.2, target: RF.target, layers: ["B.Cu"] };
    const plan = planOf({ classes: [row("rf", "rf", ["A"], planned), row("feed", "rf", ["B"], planned)] });
    const ground = [filled("GND", "F.Cu", "", -5, 0.3, 25, 5), filled("GND", "F.Cu", "", -5, -5, 25, -0.3)];
    const board = boardOf(STACKUP, ...ENDS, LINE, plane("In1.Cu"), ...ground);
    const madeOn = (board: BoardFile) => {
      const traced = traceLines(board, plan.classes).lines.map(({ report }) => report);
      return new Map(madeLines(factsOf({ board }), plan, [], traced));
    };
    const made = madeOn(board);
    expect(made.get("rf")).toMatchObject({ width: 0.3, layers: ["F.Cu"], beside: 0.15 });
    // Net B has pads but no track, so there is no drawn width to tell, and the plan's own figures
    // are left to stand.
    expect(made.get("feed")).not.toHaveProperty("width");
    // With ground on one side only, `beside` keeps the gap that is there, and `besideMax` is null
    // for the side that has none.
    const bare = boardOf(STACKUP, ...ENDS, LINE, plane("In1.Cu"), ground[0]!);
    expect(madeOn(bare).get("rf")).toMatchObject({ beside: 0.15, besideMax: null });
    // Pads of 0.8 mm at 0 and 1.6 reach to 0.4 and 1.2, so just 0.8 mm of the track shows between
    // them. No width is told from so short a line.
    const pads = ["0", "1.6"].map((x, i) => part(`R${i}`, `${x} 0`, ["A", "0 0", 0.8]));
    const short = boardOf(STACKUP, ...pads, track("A", "0 0", "1.6 0", { width: 0.3 }), plane("In1.Cu"));
    expect(madeOn(short).get("rf")).not.toHaveProperty("width");
  });

  it("measures a track under a wider pad as the pad's copper", async () => {
    const solver = async ({ w, g }: ImpedanceInput) => ({ z0: w === 1.2 ? 40 + g! : 50, zdiff: null, delay: 6 });
    const rect = 'smd rect (layers "F.Cu")';
    const pads = [part("U1", "0 0", ["A", "0 0", 1.2, rect]), part("J1", "2 0.1", ["A", "0 0", 1.2, rect])];
    // U1's pad spans y = -0.6 to 0.6, which leaves 0.3 mm to the upper ground and 0.1 to the
    // lower. J1's sits 0.1 higher and has 0.2 on both sides. That is why the first section has a
    // `gMax` and the last is expected with `g` alone.
    const ground = [filled("GND", "F.Cu", "", -5, 0.9, 25, 5), filled("GND", "F.Cu", "", -5, -5, 25, -0.7)];
    const wire = track("A", "0 0", "2 0", { width: 0.6 });
    const traced = traceLines(boardOf(STACKUP, ...pads, wire, plane("In1.Cu"), ...ground), [RF]);
    const { lines } = await impedanceCheck(traced, solver, fabOf());
    expect(lines[0]!.sections).toMatchObject([
      { w: 1.2, g: 0.1, gMax: 0.3, length: 0.5 },
      { w: 0.6, z: 50, length: 1 },
      { w: 1.2, g: 0.2, length: 0.5 },
    ]);
    // The two sides at 0.1 and 0.3 mm get 40.1 and 40.3 Ω, together about 40.2, and the other pad
    // gets 40.2 as well. Half of the length at 40.2 and half at 50 come to 45.1.
    expect(lines[0]!.whole).toBeCloseTo(45.1, 1);
  });

  it.each([
    [1.7, { g: 0.2, gMax: 0.5, z: 93.3 }],
    [9, { g: 0.2, gMax: null, z: 96.6 }],
  ])("measures a pair by the ground beside both of its tracks: from y = %d on", async (far, expected) => {
    // The nearer side is 0.2 mm off and gets 90 Ω. Both sides count by the mean of 1/z: 90 with
    // 96.9 makes 93.3, and 90 with 104.3, where there is no ground, makes 96.6.
    const solver = async ({ g }: ImpedanceInput) => ({ z0: null, zdiff: g === 0.2 ? 90 : g ? 96.9 : 104.3, delay: 6 });
    const ends = ["U1 0", "J1 4"].map((end) => {
      const [ref, x] = end.split(" ") as [string, string];
      return part(ref, `${x} 0`, ["A", "0 0", 0.6], ["B", "0 0.9", 0.6]);
    });
    const wires = [0, 0.9].map((y, i) => track(["A", "B"][i]!, `0 ${y}`, `4 ${y}`, { width: 0.6 }));
    // The pair's outer edges lie at y = -0.3 and 1.2. The lower ground is 0.2 mm from A, and the
    // upper one 0.5 mm from B when it begins at 1.7. From 9 on it is 7.8 mm away, which counts as
    // none.
    const ground = [filled("GND", "F.Cu", "", -5, -5, 25, -0.5), filled("GND", "F.Cu", "", -5, far, 25, 15)];
    const traced = traceLines(boardOf(STACKUP, ...ends, ...wires, plane("In1.Cu"), ...ground), [USB]);
    const { lines } = await impedanceCheck(traced, solver, fabOf());
    // The impedance is taken out of the expected row since it needs a tolerance, while the gaps
    // are compared as they stand.
    const { z, ...gaps } = expected;
    expect(lines[0]!.sections.find(({ kind }) => kind === "coupled")).toMatchObject({
      ...gaps,
      z: expect.closeTo(z, 0),
    });
  });

  it.each<[string, number | null | undefined, string[]]>([
    ["stripline", undefined, ["stripline 0.2"]],
    ["stripline", null, ["stripline 0.2", "stripline -"]],
    ["cpwg", null, ["cpwg 0.2", "microstrip -"]],
    ["diff-cpwg", 0.5, ["diff-cpwg 0.2", "diff-cpwg 0.5"]],
    ["diff-cpwg", null, ["diff-cpwg 0.2", "diff-microstrip -"]],
  ])("solves a %s with ground 0.2 mm beside it, and on its other side %s", async (structure, gMax, expected) => {
    const asked: string[] = [];
    const refs = structure === "stripline" ? ["F.Cu", "In2.Cu"] : ["In1.Cu"];
    const s = structure === "diff-cpwg" ? 0.15 : null;
    // An absent `gMax` means that both sides are alike, and null that the other side has no
    // ground. Hence the property is left out rather than set to undefined, and the first case asks
    // for one solve.
    const section = { structure, layer: "In1.Cu", refs, w: 0.2, s, g: 0.2, ...(gMax !== undefined && { gMax }) };
    // The default "-" stands in for undefined only, so it also shows that a side without ground is
    // asked for with no `g` at all, not with null. A coplanar line then becomes a microstrip,
    // while a stripline stays one.
    await solveSection(section as CrossSection, async ({ structure, g = "-" }) => {
      asked.push(`${structure} ${g}`);
      return { z0: 50, zdiff: null, delay: 6 };
    });
    expect(asked).toEqual(expected);
  });

  it("measures a pair under wider pads as their copper, whichever of its tracks they lie over", async () => {
    // The answer depends on gap and width together, so a section that took the track's figure for
    // one and the pad's for the other would show in its impedance.
    const solver = async ({ w, s }: ImpedanceInput) => ({ z0: 50, zdiff: 100 * (s! / w!), delay: 6 });
    const rect = 'smd rect (layers "F.Cu")';
    // With `b` = 0.6, B's pad at J1 is no wider than its track, and only A's pad widens the pair
    // there. At U1 both pads are 1 mm wide.
    const ends = (b: number) =>
      ["U1 0", "J1 3"].map((end, i) => {
        const [ref, x] = end.split(" ") as [string, string];
        return part(ref, `${x} 0`, ["A", "0 0", 1, rect], ["B", "0 1.2", i === 0 ? 1 : b, rect]);
      });
    const wires = [0, 1.2].map((y, i) => track(["A", "B"][i]!, `0 ${y}`, `3 ${y}`, { width: 0.6 }));
    const traced = traceLines(boardOf(STACKUP, ...ends(0.6), ...wires, plane("In1.Cu")), [USB]);
    const { lines } = await impedanceCheck(traced, solver, fabOf());
    // At U1 the pads leave 1.2 - 0.5 - 0.5 = 0.2 mm between them. At J1 the gap is 1.2 - 0.5 - 0.3
    // = 0.4, and the width is the mean of 1 and 0.6, so 0.8. In between the tracks themselves
    // count, with 0.6 for both.
    expect(lines[0]!.sections).toMatchObject([
      { w: 1, s: 0.2, z: 20, length: 0.5 },
      { w: 0.6, s: 0.6, z: 100, length: 2 },
      { w: 0.8, s: 0.4, z: 50, length: 0.5 },
    ]);
    expect(lines[0]).toMatchObject({ coupled: 3, uncoupled: 0 });
  });

  it("warns of a line between two pads that misses its target for want of ground on one side", async () => {
    // Ground on one side only makes 2 / (1/50 + 1/80), about 62 Ω. That is more than twice the
    // tolerance from 50, yet this line between two near pads gets a warning and not an error.
    const solver = async ({ g }: ImpedanceInput) => ({ z0: g === undefined ? 80 : 50, zdiff: null, delay: 6 });
    const pads = [part("L1", "0 0", ["A", "0 0", 0.6]), part("L2", "1.4 0", ["A", "0 0", 0.6])];
    const wire = [STACKUP, plane("In1.Cu"), ...pads, track("A", "0 0", "1.4 0", { width: 0.6 })];
    const grounds = [filled("GND", "F.Cu", "", -5, 0.45, 25, 5), filled("GND", "F.Cu", "", -5, -5, 25, -0.45)];
    const check = (...more: string[]) => impedanceCheck(traceLines(boardOf(...wire, ...more), [RF]), solver, fabOf());
    // Ground lies above the line only, so the side at negative y is the bare one. The parts added
    // below matter by whether they stand on that side.
    const { lines, findings } = await check(grounds[0]!);
    expect(lines).toMatchObject([{ z: null, status: "warning" }]);
    expect(findings.flatMap((one) => (one.severity === "warning" ? toAgent(one) : []))).toEqual([
      'A: about 62 Ω over 1.4 mm on F.Cu, first at 0.09, 0, as ground is missing on one side; with ground on both it has 50 Ω. A pour stays there only where ground vias hold it: set some beside the line. Call pcb_edit stitch {net: "GND", along: {net: "A", offset: 0.9, pitch: 1}}.',
    ]);
    // No ground via would find room where a part stands.
    const near = await check(grounds[0]!, part("C8", "0.7 -0.8", ["+3V3", "0 0", 0.6]));
    expect(near.findings.flatMap((one) => (one.severity === "warning" ? toAgent(one) : []))).toEqual([
      "A: about 62 Ω over 1.4 mm on F.Cu, first at 0.09, 0, as ground is missing on one side; with ground on both it has 50 Ω. C8 stands beside it, where no ground via finds room: move it or the line.",
    ]);
    // A capacitor from the line to ground is meant to stand there, and no pour finds its way through it.
    const shunted = await check(grounds[0]!, part("C9", "0.7 0", ["A", "0 0", 0.6], ["GND", "0 -1", 0.6]));
    expect(shunted.lines).toMatchObject([{ status: "measured" }]);
    // Neither does it between a module's pin and the ground pin beside it; one on the other side is no reason.
    const module = (y: number) => part("U3", "0 0", ["A", "0 0", 0.6], ["GND", `0.7 ${y}`, 0.6], ["IO", "0 9", 0.6]);
    // The ground pin at y = -1.2 is on the bare side and excuses the missing pour. At 1.2 it is on
    // the side that has ground already, so the warning stays.
    const pinned = [-1.2, 1.2].map(async (y) => (await check(grounds[0]!, module(y))).lines[0]!.status);
    expect(await Promise.all(pinned)).toEqual(["measured", "warning"]);
    expect((await check(...grounds)).lines).toMatchObject([{ status: "ok" }]);
    // Without ground on either side both halves get 80 Ω, so a pour missing on one side is not
    // what is wrong, and no such warning is due.
    expect((await check()).lines, "its width is at fault, or the plan").toMatchObject([{ status: "measured" }]);
  });

  it.each([
    ["868 MHz", "ok"],
    ["5.8 GHz", "error"],
  ])("judges a piece of 2 mm by what it does at %s", async (rate, status) => {
    // The 2 mm piece takes 12 ps at 6 ps/mm. That is about 1% of a period at 868 MHz and about 7%
    // at 5.8 GHz, so the same 80 Ω is let pass at the lower rate and is an error at the higher.
    const solver = async ({ w }: ImpedanceInput) => ({ z0: w! > 0.3 ? 80 : 50, zdiff: null, delay: 6 });
    const wide = [track("A", "0 0", "9 0", { width: 0.3 }), track("A", "9 0", "11 0", { width: 0.6 })];
    const wire = [STACKUP, plane("In1.Cu"), ...ENDS, ...wide, track("A", "11 0", "20 0", { width: 0.3 })];
    const { lines } = await impedanceCheck(
      traceLines(boardOf(...wire), [{ ...RF, kind: "rf", rate }]),
      solver,
      fabOf(),
    );
    expect(lines).toMatchObject([{ status }]);
  });

  // Each row has the copper, the sections expected from x = 0 onwards and the errors. A void from
  // x = 10 is told of at 10.13, the first sample past its edge. The supply that ends at x = 9
  // fills 14 × 10 = 140 of 300 mm², less than half, and so is no reference. Ground 1 mm away does
  // not count over In1.Cu, but 2.15 mm does over the deeper In2.Cu: the reach grows with the
  // height.
  it.each<[string, string[], string[], string[]]>([
    ["an unbroken plane", [LINE, plane("In1.Cu")], ["microstrip In1.Cu"], []],
    [
      "a slot in the plane",
      [LINE, plane("In1.Cu", -5, 10), plane("In1.Cu", 11), plane("In2.Cu")],
      ["microstrip In1.Cu", "microstrip In2.Cu", "microstrip In1.Cu"],
      ["A crosses a void in In1.Cu's plane at 10.13, 0 (its reference falls to In2.Cu)."],
    ],
    [
      "a slot under a drawn pad on it",
      [LINE, DRAWN, plane("In1.Cu", -5, 7), plane("In1.Cu", 9)],
      ["microstrip In1.Cu", "microstrip In1.Cu"],
      [],
    ],
    ["a supply's plane", [EDGE, LINE, plane("In1.Cu", -5, 25, "+3V3")], ["microstrip In1.Cu"], []],
    [
      "a slit between two supplies that no sample meets",
      [EDGE, LINE, plane("In1.Cu", -5, 10.02, "+3V3"), plane("In1.Cu", 10.1, 25, "+5V")],
      ["microstrip In1.Cu", "microstrip In1.Cu", "microstrip In1.Cu"],
      ["A crosses from +3V3 to +5V in In1.Cu's plane at 10.13, 0."],
    ],
    [
      "a supply that fills less than half of the layer",
      [EDGE, LINE, plane("In1.Cu", -5, 9, "+3V3")],
      ["none "],
      ["A has no reference plane below it at 0.38, 0."],
    ],
    [
      "a supply that shares its layer with ground",
      [EDGE, LINE, filled("GND", "In1.Cu", "", -5, -5, 25, -1), filled("+3V3", "In1.Cu", "", -5, -0.9, 25, 2.6)],
      ["microstrip In1.Cu"],
      [],
    ],
    [
      "a slit under one of its edges",
      [LINE, filled("GND", "In1.Cu", "", -5, -5, 25, 0.1), filled("GND", "In1.Cu", "", -5, 0.2, 25, 5)],
      ["microstrip In1.Cu"],
      [],
    ],
    [
      "no plane, and ground beside a part of it",
      [LINE, filled("GND", "F.Cu", "", 8, 0.3, 12, 5)],
      ["none ", "none  0.15", "none "],
      ["A has no reference plane below it at 0.38, 0."],
    ],
    [
      "ground close by",
      [LINE, plane("In1.Cu"), filled("/Power/GND", "F.Cu", "", -5, 0.3, 25, 5)],
      ["cpwg In1.Cu 0.15"],
      [],
    ],
    ["ground far off", [LINE, plane("In1.Cu"), filled("GND", "F.Cu", "", -5, 1.15, 25, 5)], ["microstrip In1.Cu"], []],
    [
      "ground within two heights of its far plane",
      [LINE, plane("In2.Cu"), filled("GND", "F.Cu", "", -5, 2.3, 25, 5)],
      ["cpwg In2.Cu 2.15"],
      ["A crosses a void in In1.Cu's plane at 0.38, 0 (its reference falls to In2.Cu)."],
    ],
    ["planes on both sides", [...inner, plane("F.Cu"), plane("In2.Cu")], ["stripline F.Cu,In2.Cu"], []],
    [
      "a plane on one side",
      [...inner, plane("In2.Cu")],
      ["microstrip In2.Cu"],
      ["A has no reference plane above it at 1.13, 0."],
    ],
  ])("reads a track with %s", async (_, items, sections, errors) => {
    const { lines, findings } = await measure([STACKUP, ...items]);
    // Launches by the pads are left out, so a row lists the run between them, and the first place
    // that it can name is 0.38 rather than 0.13.
    const running = lines[0]!.sections.filter(({ kind }) => kind === "line");
    // Two references are joined by a comma and an empty list prints as nothing. Hence "none " ends
    // in a space, and "none  0.15" has two of them.
    expect(running.map(({ structure, refs, g }) => `${structure} ${refs}${g ? ` ${g}` : ""}`)).toEqual(sections);
    expect(findings.filter(({ severity }) => severity === "error").map(({ text }) => text)).toEqual(errors);
    // The solver answers the target exactly, so an error can come from the references alone.
    expect(lines[0]).toMatchObject({ length: 20, status: errors.length > 0 ? "error" : "ok" });
  });

  // Both limits are inclusive: 55 is still ok, and 60, exactly twice the tolerance, is still a
  // warning. The smallest step beyond, 60.05, is an error and is told as 60.1.
  it.each([
    [55, "ok", undefined],
    [60, "warning", "A: 60 Ω over 19.5 mm on F.Cu at 0.38, 0; target 50 Ω ±10%."],
    [60.05, "error", "A: 60.1 Ω over 19.5 mm on F.Cu at 0.38, 0; target 50 Ω ±10%, beyond twice the tolerance."],
  ])("takes %d Ω for 50 as %s", async (ohms, status, text) => {
    const { lines, findings } = await measure([STACKUP, LINE, plane("In1.Cu")], { ohms });
    expect([lines[0]!.status, lines[0]!.z, findings[0]?.text]).toEqual([status, [ohms, ohms], text]);
  });

  it("lists what lies by a pad in one row, however the ground beside it changes", async () => {
    const report = await measure([STACKUP, LINE, plane("In1.Cu")], { ohms: 50 });
    const line = report.lines[0]!;
    const launch = line.sections.find(({ kind }) => kind === "launch")!;
    // The same launch is put in twice with two impedances, as a change of the ground beside it
    // would make it. The table has to fold them into one row with a range.
    const lines = [{ ...line, sections: [launch, { ...launch, z: 60 }] }];
    const told = describeCheck({ ...report, lines, from: "layout", boardSha: null });
    expect(told.match(/^\| launch .*$/gm)).toEqual([expect.stringContaining("| 50.0 Ω–60.0 Ω |")]);
  });

  it("tells an agent of a waiver that holds for what is found now, and of no other", async () => {
    const report = await measure([STACKUP, LINE, plane("In1.Cu")], { ohms: 70 });
    const told = (...names: string[]) => statusTold(report, "LW-602", names);
    // At 70 Ω the line misses its target and is also beyond twice the tolerance, so two names are
    // at stake. A waiver for "target" alone does not cover "far-off", and the error stays
    // unwaived.
    expect([told("target", "far-off"), told("target"), told("reference")]).toEqual([
      "error (waived: LW-602, LD-1)",
      "error",
      "error",
    ]);
  });

  it("tells of the waiver by which a plane may be cut by a line's pads, and of none of the line's reference", async () => {
    // The plane begins at x = 0.3 and C's track runs at 0.2, so the copper is cut close to U1's
    // pad and is whole from there on.
    const cut = [plane("In1.Cu", 0.3), track("C", "0.2 -2", "0.2 2", { layer: "In1.Cu" })];
    const report = await measure([STACKUP, LINE, ...cut]);
    // The waiver that helps has the target "A pads" under one rule and plain "A" under the other.
    // One that names the line's reference leaves the warning as it is.
    expect([
      statusTold(report, "LW-602", ["reference"]),
      statusTold(report, "LW-602", ["cut-by-pads"], "A pads"),
      statusTold(report, "LW-704", ["cut-by-pads"]),
    ]).toEqual(["warning", "warning (waived: LW-602, LD-1)", "warning (waived: LW-704, LD-1)"]);
  });

  describe("a line that ragged ground cuts into slivers", () => {
    // The teeth are 0.5 mm wide and begin in turn at y = 0.3 and 0.35, so the gap beside the line
    // changes between 0.15 and 0.2 mm forty times over.
    const teeth = Array.from({ length: 40 }, (_, i) =>
      filled("GND", "F.Cu", "", i / 2, 0.3 + (i % 2) / 20, (i + 1) / 2, 5),
    );
    const texts = ({ findings }: ImpedanceReport) => findings.map(({ text }) => text);

    it("is judged over its whole length, and listed in few rows", async () => {
      const report = await measure([STACKUP, LINE, plane("In1.Cu"), ...teeth], { ohms: 70 });
      // Forty teeth and the launches at both ends make 42 sections. None of them is long, so a
      // judgement by single sections would miss that the whole line is at 70 Ω.
      expect(report.lines[0]).toMatchObject({ status: "error", z: [70, 70], sections: { length: 42 } });
      expect(texts(report)[0]).toBe(
        "A: 70 Ω over 19.5 mm on F.Cu at 0.38, 0; target 50 Ω ±10%, beyond twice the tolerance.",
      );
      // The 40 pieces become one row. Its gap ends in ∞ because the line has no ground on its
      // other side.
      expect(describeCheck({ ...report, from: "layout", boardSha: null })).toContain(
        "| line | cpwg | F.Cu | In1.Cu | 19.5 mm | 0.3 | — | 0.15–∞ | 70.0 Ω | 0.38, 0.00 |",
      );
    });

    it("misses its plane once", async () => {
      const report = await measure([STACKUP, LINE, ...teeth]);
      // Each tooth begins a new section without a plane, but the finding is about the line and
      // must not be repeated for them.
      expect(texts(report).filter((text) => text.includes("below"))).toHaveLength(1);
    });
  });

  it("keeps a slanted pair in one section when its gap lies between two steps", async () => {
    // The tracks run at 45°, so a distance of 0.3 + 0.127 across them is √2 times that along y. B
    // starts 0.000002 mm nearer and ends as much farther away, which lets the gap drift across
    // 0.127 on its way.
    const apart = (0.3 + 0.127) * Math.SQRT2;
    const pads = (ref: string, at: string) => part(ref, at, ["A", "0 0", 0.2], ["B", `0 ${apart.toFixed(6)}`, 0.2]);
    const board = boardOf(
      ...[STACKUP, filled("GND", "In1.Cu", "", -5, -5, 25, 25), pads("U1", "0 0"), pads("J1", "20 20")],
      track("A", "0 0", "20 20", { width: 0.3 }),
      track("B", `0 ${(apart - 2e-6).toFixed(6)}`, `20 ${(20 + apart + 2e-6).toFixed(6)}`, { width: 0.3 }),
    );
    const { sections } = traceLines(board, [USB]).lines[0]!.report;
    // A gap that was rounded differently on the two halves would split the pair and give two long
    // sections here.
    expect(sections.filter(({ length }) => length > 1)).toMatchObject([{ kind: "coupled", s: 0.127, length: 27.533 }]);
  });

  // The last two figures are the impedance and the number of solves. Equal gaps need one solve.
  // Different ones need two, joined by the mean of 1/z: 50 and 66 make 56.9, and 50 and 75 make
  // 60.
  it.each([
    ["the same gap", 0.2, 0.2, 50, 1],
    ["another gap", 0.2, 0.6, 56.9, 2],
    ["no ground", 0.2, null, 60, 2],
  ])("solves a track with %s on its other side", async (_, near, far, ohms, solves) => {
    const solver = async ({ g }: ImpedanceInput) => ({
      z0: g === 0.2 ? 50 : g === 0.6 ? 66 : 75,
      zdiff: null,
      delay: 6,
    });
    const beside = [near, far].flatMap((gap, i) => {
      // The gap counts from the track's edge at 0.15, so this is where the ground begins, above
      // the line for the near side and below it for the far one. The fill wants its lower corner
      // first, hence the minimum and maximum further down.
      const y = [1, -1][i]! * ((gap ?? 0) + 0.15);
      return gap === null
        ? []
        : filled("GND", "F.Cu", `${i}`, -5, Math.min(y, 5 * Math.sign(y)), 25, Math.max(y, 5 * Math.sign(y)));
    });
    const traced = traceLines(boardOf(STACKUP, ...ENDS, LINE, plane("In1.Cu"), ...beside), [RF]);
    const report = await impedanceCheck(traced, solver, fabOf());
    expect([report.lines[0]!.z, report.solves]).toEqual([[expect.closeTo(ohms, 1), expect.closeTo(ohms, 1)], solves]);
  });

  // The branch runs from C1 at x = 10 to 24, and the number is where the plane ends. With 15, most
  // of it has no plane and it is no stub. With 23, just the last millimetre is bare and all 14 mm
  // count as one.
  it.each([
    ["an antenna's arm past its plane", 15, []],
    ["a branch over its plane", 25, [{ length: 14, to: ["C1.1"] }]],
    ["a branch whose end alone has no plane", 23, [{ length: 14, to: ["C1.1"] }]],
  ])("takes %s for what it is", async (_, edge, stubs) => {
    const ends = [part("U1", "0 0", ["A", "0 0", 0.2]), part("C1", "10 0", ["A", "0 0", 0.2])];
    const tracks = [track("A", "0 0", "10 0"), track("A", "10 0", "24 0")];
    const { lines } = traceLines(boardOf(STACKUP, EDGE, ...ends, ...tracks, plane("In1.Cu", -5, edge)), [RF]);
    expect(lines[0]!.report.stubs).toEqual(stubs);
  });

  it("measures a pair's gap, skew and stubs, and solves nothing twice", async () => {
    // B leaves A at x = 10, goes up 3 mm, along 4 and down 3. The two ways of 3 mm are the skew of
    // 6 mm, 36 ps at 6 ps/mm, and the 4 mm are the part that runs apart. The last piece ends at no
    // pad, so it is the stub.
    const partner = [
      ["0 0.5", "10 0.5"],
      ["10 0.5", "10 3.5"],
      ["10 3.5", "14 3.5"],
      ["14 3.5", "14 0.5"],
      ["14 0.5", "20 0.5"],
      ["12 3.5", "12 4.5"],
    ];
    const items = [STACKUP, LINE, plane("In1.Cu"), ...partner.map(([a, b]) => track("B", a!, b!, { width: 0.3 }))];
    // The same options go into both measurements so that they share the cache. The second then
    // finds all its sections solved and asks for none.
    const options = { row: USB, ohms: 90, cache: new Map() };
    const { lines, findings, solves } = await measure(items, options);
    expect(lines[0]!.sections[1]).toMatchObject({ kind: "coupled", structure: "diff-microstrip", s: 0.2, z: 90 });
    expect(findings.map(({ text }) => text)).toEqual([
      "A/B: a 1 mm stub on B.",
      "A/B: skew 6 mm (36 ps); coupled 16 mm, apart 4 mm.",
    ]);
    expect([solves > 0, (await measure(items, options)).solves]).toEqual([true, 0]);
  });

  it("asks for one solve at a time, so that a person's own calculation waits for one at most", async () => {
    let [asked, most, solves] = [0, 0, 0];
    const solver = async () => {
      // This counts the requests under way. The wait for `setImmediate` leaves time for others to
      // start, so a check that asked for several at once would push `most` above 1.
      most = Math.max(most, ++asked);
      await new Promise(setImmediate);
      asked--;
      solves++;
      return { z0: 50, zdiff: 50, delay: 6 };
    };
    const lines = [LINE, track("A", "20 0", "24 0"), track("B", "0 0.5", "20 0.5", { width: 0.2 })];
    const traced = traceLines(boardOf(...ENDS, STACKUP, plane("In1.Cu"), ...lines), [RF, { ...RF, nets: ["B"] }]);
    await impedanceCheck(traced, solver, fabOf(), new Map());
    // More than one solve is needed for the test to mean anything, as a single one could not
    // overlap with another.
    expect([solves > 1, most]).toEqual([true, 1]);
  });

  it("measures a pair at the gaps that it holds, whichever was planned", () => {
    // Returns the coupled length and then the gap of each section longer than 1 mm, so short
    // pieces at the ends and at a change of gap do not blur the result.
    const gapsOf = (gap: number, ...b: [string, string][]) => {
      const planned = { ...USB, pair: { width: 0.3, gap } };
      const items = [STACKUP, LINE, plane("In1.Cu"), ...b.map(([from, to]) => track("B", from, to, { width: 0.3 }))];
      const { coupled, sections } = traceLines(boardOf(...ENDS, ...items), [planned]).lines[0]!.report;
      return [coupled, ...sections.flatMap(({ s, length }) => (length > 1 ? s : []))];
    };
    expect(gapsOf(0.1, ["0 0.5", "20 0.5"])).toEqual([20, 0.2]);
    // B runs at 0.4 and then at 0.7, which with tracks 0.3 mm wide makes gaps of 0.1 and 0.4. Both
    // are held over many millimetres, so both count, though only the first was planned. Around the
    // step 1 mm is lost.
    expect(gapsOf(0.1, ["0 0.4", "12 0.4"], ["12 0.4", "12 0.7"], ["12 0.7", "20 0.7"], ["20 0.7", "20 0.5"])).toEqual([
      19, 0.1, 0.4,
    ]);
    // The gaps are 0.2, 0.208 and 0.215 over 14, 3 and 3 mm, with 0.2 planned. The expected 17 mm
    // are the first two: the last gap is too near the planned one to be taken as another that the
    // pair holds.
    const ys = [0.5, 0.508, 0.515];
    const steps = ys.flatMap((y, i): [string, string][] => [
      [`${[0, 14, 17][i]} ${y}`, `${[14, 17, 20][i]} ${y}`],
      [`${[14, 17, 20][i]} ${y}`, `${[14, 17, 20][i]} ${ys[i + 1] ?? 0.5}`],
    ]);
    expect(gapsOf(0.2, ...steps)[0], "one that is nearly the planned gap is no other").toBeCloseTo(17, 0);
  });

  it("takes the gap of a pair that holds none from its tracks, not from its pads", async () => {
    const pads = ["U1 0", "J1 20"].map((end) => {
      const [ref, x] = end.split(" ") as [string, string];
      return part(ref, `${x} 0`, ["A", "0 0"], ["B", "0 1.5"]);
    });
    // Between x = 3 and 18, B drifts from 0.5 to 0.6, so the gap widens from 0.2 to 0.3 mm and
    // stays nowhere. The pads are 1.5 mm apart, and a gap taken from them would fit no part of the
    // run.
    const places = ["0 1.5", "1 1.5", "3 0.5", "18 0.6", "19 1.5", "20 1.5"];
    // The index counts from the full list while the items start at its second entry, so
    // `places[i]` is the point before `to`.
    const wires = places.slice(1).map((to, i) => track("B", places[i]!, to, { width: 0.3 }));
    const traced = traceLines(boardOf(STACKUP, ...pads, LINE, plane("In1.Cu"), ...wires), [USB]);
    const { lines, findings } = await impedanceCheck(traced, async () => ({ z0: 50, zdiff: 90, delay: 6 }), fabOf());
    expect(lines).toMatchObject([{ z: [90, 90], status: "ok" }]);
    expect(findings.map(({ fault }) => fault)).not.toContain("unmeasured");
  });

  it("measures a pair to the pads of a socket's one row, with the other's as near", () => {
    const pads = ["A6", "A7", "B6", "B7"];
    // The socket has both nets twice. From the first row each net runs on for 5.5 mm to its other
    // pad: A by 2 + 1.5 + 2, B straight down. Taking one pad from each row would make a skew of
    // 5.5 mm where there is none.
    const socket = part("J1", "20 0", ["A", "0 0", 0.2], ["B", "0 1", 0.2], ["A", "0 1.5", 0.2], ["B", "0 -4.5", 0.2]);
    // The helper numbers the pads from 1. They are renamed to two rows by their letter, as the row
    // is what tells which pads belong together.
    const rows = pads.reduce((text, name, i) => text.replace(`(pad "${i + 1}"`, `(pad "${name}"`), socket);
    const chip = part("U1", "0 0", ["A", "0 0", 0.2], ["B", "0 1", 0.2]);
    const a = [track("A", "0 0", "20 0"), track("A", "20 0", "22 0"), track("A", "22 0", "22 1.5")];
    const b = [track("B", "0 1", "20 1"), track("B", "20 1", "20 -4.5")];
    const board = boardOf(STACKUP, rows, chip, ...a, track("A", "22 1.5", "20 1.5"), ...b);
    expect(traceLines(board, [USB]).lines[0]!.report).toMatchObject({ length: 20, skew: { mm: 0 } });
  });

  it("counts what a line goes across a pad that it passes", () => {
    const passed = part("D1", "10 0", ["A", "0 0", 1]);
    // A's track stops at 9.6 and goes on at 10, and D1's 1 mm pad bridges the 0.4 mm between.
    // Without that piece A would be 19.6 mm long and the pair would have a skew of 0.4 mm.
    const tracks = [track("A", "0 0", "9.6 0"), track("A", "10 0", "20 0"), track("B", "0 0.5", "20 0.5")];
    const board = boardOf(STACKUP, ...ENDS, passed, ...tracks);
    expect(traceLines(board, [USB]).lines[0]!.report).toMatchObject({ length: 20, skew: { mm: 0 } });
  });

  it("sees a void under the pair's other track, and one under both once", async () => {
    const pair = [STACKUP, LINE, track("B", "0 0.5", "20 0.5", { width: 0.3 })];
    const errors = async (...planes: string[]) =>
      (await measure([...pair, ...planes], { row: USB, ohms: 90 })).findings.flatMap(({ severity, text }) =>
        severity === "error" ? text : [],
      );
    // The first fill runs the whole way but ends at y = 0.3, so it lies under A and not under B,
    // whose edge begins at 0.35. The other two leave a void from x = 10 to 11 under both.
    const beside = [filled("GND", "In1.Cu", "", -5, -5, 25, 0.3), plane("In1.Cu", -5, 10), plane("In1.Cu", 11)];
    expect(await errors(...beside)).toEqual(["A/B: B has no reference plane below it at 10.13, 0.5."]);
    // Without the strip under A both tracks lose the plane, and one finding names the pair instead
    // of two that name its nets.
    expect(await errors(...beside.slice(1))).toEqual(["A/B has no reference plane below it at 10.13, 0."]);
  });

  // The same room is given once as a part of the antenna's footprint and once as an area of the
  // board itself. The line must end in the same way for both.
  it.each([
    ["brings", withRoom],
    ["has on the board", (antenna: string, ...area: [string, string]) => `${antenna} ${room(...area)}`],
  ])("ends a line where the room without ground begins that its antenna %s", async (_, roomFor) => {
    const area = corners(12, -5, 25, 5);
    const antenna = roomFor(part("AE1", "20 0", ["A", "0 0", 0.2]), '"In1.Cu" "In2.Cu" "B.Cu"', area);
    // The plane stops at x = 12, where the room begins, and the antenna replaces J1 at 20. The
    // last 8 mm are thus without a reference, which would be an error on another line but is a
    // mere note here.
    const items = [STACKUP, ENDS[0]!, antenna, LINE, plane("In1.Cu", -5, 12)];
    const solver = async () => ({ z0: 50, zdiff: null, delay: 6 });
    const { lines, findings } = await impedanceCheck(traceLines(boardOf(...items), [RF]), solver, fabOf());
    expect(lines).toMatchObject([{ status: "ok", z: [50, 50] }]);
    expect(findings.map(({ severity, text }) => `${severity} ${text}`)).toEqual([
      "info A: 8 mm lie in AE1's own room without ground, as antennas want it, from 12.13, 0.",
    ]);
  });

  // The plane begins at x = 0.5, so the samples at 0.13 and 0.38 have none. When C's track is the
  // cause, the first is a warning at the pad and the second an error. When the line's own via
  // makes the cutout, both are noted together as 0.5 mm.
  it.each<[string, string[], string[]]>([
    [
      "by its pad by another net's track",
      [track("C", "0.2 -2", "0.2 2", { layer: "In1.Cu" })],
      [
        "warning A has no reference plane below it at 0.13, 0: other nets' tracks cut it at U1.1.",
        "error A has no reference plane below it at 0.38, 0.",
      ],
    ],
    [
      "by its via's hole",
      [via("A", "0 0")],
      ["info A: no reference plane under 0.5 mm by its pads (a pad's cutout), first at 0.13, 0."],
    ],
  ])("tells of a plane that is cut %s", async (_, items, texts) => {
    const { findings } = await measure([STACKUP, LINE, plane("In1.Cu", 0.5), ...items]);
    expect(findings.map(({ severity, text }) => `${severity} ${text}`)).toEqual(texts);
  });

  it("only notes what it finds of a line that works whatever it measures", async () => {
    const pads = [0, 20].map((x) => part(`J${x + 1}`, `${x} 0`, ["CAN_H", "0 0", 0.3], ["CAN_L", "0 0.4", 0.3]));
    const tracks = ["CAN_H", "CAN_L"].map((net, i) => track(net, `0 ${0.4 * i}`, `20 ${0.4 * i}`));
    const can: LineClass = { ...USB, nets: ["CAN_H", "CAN_L"], pairs: [["CAN_H", "CAN_L"]] };
    // There is no plane anywhere under this pair, which is an error for the lines above. Here the
    // finding has to stay a note, and the line is reported as measured, neither passed nor failed.
    const traced = traceLines(boardOf(STACKUP, ...pads, ...tracks), [can]);
    const { lines, findings } = await impedanceCheck(traced, async () => ({ z0: 50, zdiff: 100, delay: 6 }), fabOf());
    expect(findings.map(({ text, severity }) => [severity, text])).toContainEqual([
      "info",
      expect.stringMatching(/has no reference plane/),
    ]);
    expect(lines).toMatchObject([{ status: "measured", line: { onlyReported: true } }]);
  });

  it("notes that a supply is the reference", async () => {
    const { findings } = await measure([EDGE, STACKUP, LINE, plane("In1.Cu", -5, 25, "+3V3")]);
    // Unlike a missing plane, this is no fault: the supply covers the whole outline, and the
    // reader is merely told which net carries the return current.
    expect(findings).toMatchObject([
      { severity: "info", text: "A: its reference is a supply's plane: In1.Cu (+3V3)." },
    ]);
  });

  it("takes a single line's target for each net of a pair, and proposed rows of other nets while none is recorded with a target", () => {
    const board = boardOf(...ENDS);
    // The proposal has a pair, but its target is for a single line, so A and B are measured one by
    // one and not as "A/B".
    const proposal = [{ ...RF, nets: ["A", "B"], pairs: USB.pairs }];
    const lines = (net: string) => {
      const layout = planOf({ classes: [row("io", "signal", [net])] });
      const { from, traced } = traceDesign(factsOf({ board }), layout, proposal, {})!;
      return [from, ...traced.lines.map(({ report }) => report.line.label)];
    };
    // The plan has a class but no target in either case, so the proposal is used. When the plan's
    // class holds A, the proposed line for A gives way and B's remains.
    expect([lines("C"), lines("A")]).toEqual([
      ["proposal", "A", "B"],
      ["proposal", "B"],
    ]);
  });

  it("measures lines whose nets an older KiCad named after other pins", () => {
    const netlist = netlistOf({ "Net-(J1-RF)": "J1.1 U1.1" });
    // The board calls the net A, while the netlist has another name for the same pins. `asDrawn`
    // is given both, and without it the proposal's net would not be found on the board.
    const board = asDrawn(boardOf(...ENDS), netlist.nets);
    const proposal = [{ ...RF, nets: ["Net-(J1-RF)"], pairs: [] }];
    const { traced } = traceDesign(factsOf({ board, netlist }), planOf({}), proposal, {})!;
    expect(traced.lines).toMatchObject([{ report: { line: { label: "Net-(J1-RF)" } }, ends: [] }]);
  });

  it("says what it could not measure", async () => {
    const texts = async (...items: string[]) => (await measure(items)).findings.map(({ text }) => text);
    // A line without any copper is simply not routed yet and is passed over in silence. Once a
    // track is there that fails to reach the second pad, that is told.
    expect(await texts(STACKUP)).toEqual([]);
    expect(await texts(STACKUP, track("A", "0 0", "5 0"))).toEqual([
      "A: its copper does not join two pads yet; nothing to measure.",
    ]);
    // The first stackup loses the εr of one dielectric, as the pattern replaces its first match.
    // The second gets the same thickness for all dielectrics, a sign that nobody has entered the
    // real ones. Both can be solved, but the result proves nothing.
    const guesses = [
      [STACKUP.replace(/\s*\(epsilon_r [^)]*\)/, ""), "it has no εr for dielectric 1, and 4.5 is taken", ""],
      [
        STACKUP.replaceAll(/\(thickness (?:0\.21|1\.065)\)/g, "(thickness 0.48)"),
        "all dielectrics 0.48 mm, as KiCad fills them in",
        ", or tick “Impedance controlled” in KiCad’s board setup if it is built so",
      ],
    ] as const;
    // The impedance would be right at the target, yet `holds` is null: on guessed figures a line
    // neither passes nor fails.
    for (const [stackup, why, or] of guesses)
      expect(await measure([stackup, LINE, plane("In1.Cu")])).toMatchObject({
        findings: [
          {
            severity: "warning",
            text: `No line can pass on this stackup: ${why}. Give the board that of its fab${or}.`,
          },
        ],
        lines: [{ status: "measured", verdict: { holds: null, why } }],
      });
    const renamed = await measure([STACKUP, LINE], { row: { ...RF, nets: ["A", "OLD"] } });
    // A net that the board no longer has is told on its own line, while the class's other net is
    // measured as usual.
    expect(renamed.lines.map(({ gone }) => gone)).toEqual([undefined, ["OLD"]]);
    const bare = await measure([LINE, plane("In1.Cu")]);
    const verdict = { holds: null, why: "the board has no stackup to calculate with" };
    // Without a stackup the sections are still found, but there is nothing to solve with, so z
    // stays null and the solver is not asked.
    expect(bare).toMatchObject({ stackup: "none", solves: 0, lines: [{ status: "measured", z: null, verdict }] });
    const text = "The board has no stackup: sections are found, nothing is solved.";
    expect(bare.findings[0]).toMatchObject({ severity: "error", text });
    // Most boards have no controlled line, and need none.
    const { findings } = await impedanceCheck(traceLines(boardOf(...ENDS), []), () => Promise.reject(), fabOf());
    // The text is the same as above, but it is an error only when there is a line that needs the
    // stackup.
    expect(findings).toEqual([{ severity: "info", line: "board", text, at: null }]);
  });

  it("passes no line whose copper joins only some of its pads", async () => {
    // J2's two pads are joined to each other by the track from 30 to 31, but nothing leads from J1
    // at 20 to them.
    const far = part("J2", "30 0", ["A", "0 0", 0.2], ["A", "1 0", 0.2]);
    const items = [STACKUP, LINE, far, track("A", "30 0", "31 0"), plane("In1.Cu")];
    const why = "no copper joins J2.1, J2.2 to the rest, which alone is measured";
    const { lines, findings } = await measure(items);
    expect(lines).toMatchObject([{ status: "measured", stubs: [], verdict: { holds: null, why } }]);
    expect(findings.map(({ severity, text }) => `${severity} ${text}`)).toEqual([`info A: ${why}.`]);
    const [pair] = (await measure([...items, track("B", "0 0.5", "20 0.5", { width: 0.3 })], { row: USB, ohms: 90 }))
      .lines;
    // The skew stays null since A's copper is not whole, and a length that leaves out pads is not
    // comparable with B's.
    expect(pair).toMatchObject({ status: "measured", skew: null });
  });

  it("measures a net without a target only when that is asked for", () => {
    // The filter asks for B and for a net that does not exist. The unknown one is dropped without
    // an error, and A's class is left out although it has a target.
    const labels = (uncontrolled: boolean) =>
      traceLines(boardOf(...ENDS), [RF], { nets: ["B", "nope"], uncontrolled }).lines.map(
        ({ report }) => report.line.label,
      );
    expect([labels(true), labels(false)]).toEqual([["B"], []]);
  });
});

describe("the queue", () => {
  const line = { structure: "microstrip", stackup: { template: "JLC04161H-7628" }, layer: 1, w: 0.3 } as const;
  // The closed form is quick enough for the tests on the queue's order. Those on its time limit
  // and on closing use `line` without it, as they need a job that is still running.
  const quick: ImpedanceInput = { ...line, method: "closed-form" };
  // Rejections become their messages, so that a failed job does not end the wait for the others
  // and the outcomes can be compared in the order of asking.
  const outcomes = (jobs: Promise<unknown>[]) =>
    Promise.all(
      jobs.map((job) =>
        job.then(
          () => "ok",
          ({ message }) => message,
        ),
      ),
    );
  const service = (limitMs?: number) => {
    const made = new ImpedanceService(limitMs);
    // The service is closed even when the test fails, so that none of them outlives its test.
    onTestFinished(() => made.close());
    return made;
  };

  it("answers a caller's running and latest requests, and everybody else's", async () => {
    const queue = service();
    const [caller, gone] = [{}, {}];
    // The caller's first request is already running and is kept. Its second still waits when the
    // fifth comes and is replaced by it. The one without a caller is nobody's to replace, and
    // `gone` loses its waiting request by `drop`.
    const jobs = [caller, caller, undefined, gone, caller].map((from) => queue.calc(quick, from));
    queue.drop(gone);
    const replaced = "Replaced by a newer request.";
    // A request that fails, here for a layer that the stackup lacks, reports its own error, and
    // the one after it is still answered.
    expect(await outcomes([...jobs, queue.calc({ ...quick, layer: 9 }), queue.calc(quick)])).toEqual([
      "ok",
      replaced,
      "ok",
      replaced,
      "ok",
      expect.stringContaining("9"),
      "ok",
    ]);
  });

  it("tells how many lines a check has done", async () => {
    const queue = service();
    const traced = traceLines(boardOf(...ENDS, STACKUP, LINE, plane("In1.Cu")), [RF]);
    // `map` makes two separate objects, as each check counts in the one that it is handed.
    const [first, next] = [0, 0].map((none) => ({ done: none, of: none }));
    const report = queue.check(traced, fabOf(), first);
    // The number of lines is there before the first wait, so someone who asks right after the
    // start can be told of it.
    expect(first).toEqual({ done: 0, of: 1 });
    await report;
    expect(first).toEqual({ done: 1, of: 1 });
    // The next one's board is still read: what the one before has done says nothing of it.
    expect(stillChecking(next!)).toMatch(/^The impedance check is still reading the board/);
  });

  it("stops a job that is late, and fails all when it is closed", async () => {
    // The limit is in milliseconds, while the message tells it in seconds, hence 0.001 s. Both
    // jobs are late, so the one that had to wait is not forgotten when the first is stopped.
    const hasty = service(1);
    const late = "The calculation took longer than 0.001 s, so it was stopped.";
    expect(await outcomes([hasty.calc(line), hasty.calc(line)])).toEqual([late, late]);
    const queue = service();
    const jobs = outcomes([queue.calc(line), queue.calc(line)]);
    // One job is running and the other still waits. Closing has to settle both, or a caller would
    // wait for ever.
    queue.close();
    expect(await jobs).toEqual(Array(2).fill("The impedance worker stopped (exit 1)."));
  });

  it("takes no fab from a client, and names a request's first three faults", () => {
    // Properties that are no part of a calculation are dropped without an error, so a client
    // cannot choose the fab by sending one.
    expect(parseImpedanceInput({ ...line, fab: {}, projectId: "p" })).toEqual(line);
    expect(() => parseImpedanceInput({ ...line, w: 0 })).toThrow("Invalid impedance request (w: more than 0).");
    // Structure, stackup and layer are missing and fill the three places. The zeros for `w` and
    // `s` are not named, as the pattern allows nothing after the third.
    expect(() => parseImpedanceInput({ w: 0, s: 0 })).toThrow(
      /^Invalid impedance request \(structure: [^;]+; stackup: [^;]+; layer: [^;]+\)\.$/,
    );
  });
});

it("judges by the figure that it tells", () => {
  const line = { target: { ohms: 50, tolerance: 0.1 }, hertz: 2.4e9 } as ControlledLine;
  // The length grows in steps of 0.01 mm, so the reflected share passes slowly through the values
  // that are printed as 2%.
  const told = Array.from({ length: 40 }, (_, i) => {
    const { holds, why } = verdictOf(line, [{ z: 98, s: null, length: 2.1 + i / 100 } as SectionReport])!;
    return `${holds} ${/sends back ([\d.]+%)/.exec(why!)![1]}`;
  });
  // If the verdict came from the unrounded figure, some line told as 2% would fail while another
  // with the same text passed.
  expect(told.filter((each) => each.endsWith(" 2%"))).not.toContain("false 2%");
  // More than two different texts show that the sweep really moved through several figures,
  // without which the check above could pass on nothing.
  expect(new Set(told).size).toBeGreaterThan(2);
  // The pieces of 64 and 62 Ω are 0.5 mm long and lie side by side, so they are told as 1 mm at
  // their mean of 63. The piece at 50 Ω is on target and is not named.
  const pieces = [42.5, 50, 64, 62].map((z) => ({ z, s: null, length: z > 60 ? 0.5 : 2.5 }) as SectionReport);
  expect(verdictOf(line, pieces)!.why).toContain("with 2.5 mm at about 43 Ω and 1 mm at about 63 Ω the whole line");
});
