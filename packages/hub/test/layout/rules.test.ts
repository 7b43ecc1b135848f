/*
 * Holds the layout rules to their words and numbers, phase by phase, on small boards written as
 * KiCad text. A test composes a board from parts, tracks, vias and fills, puts it with a netlist,
 * check results or class rows into facts and a plan, and runs one phase through check or
 * checkPhase. What comes back is read by rule number, as lines of the form "severity target: text"
 * or "skipped: why", or by label as a fact. Where a list is compared whole, order and silence
 * count as much as wording.
 */
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { ignoredCheck } from "@gavrovesk/hub/kicad/checks/ignored";
import { checkPhase, fixedHits, hit, phaseCheck } from "@gavrovesk/hub/layout/checks";
import { tenths } from "@gavrovesk/hub/layout/checks/words";
import { proposeClasses } from "@gavrovesk/hub/layout/classify";
import type {
  ClassRow,
  EdgeItem,
  LayerPlan,
  LayoutDecision,
  OutlinePlan,
  RoutingStep,
} from "@gavrovesk/hub/layout/model";
import { waiversIn } from "@gavrovesk/hub/layout/model/items";
import { boardRules } from "@gavrovesk/hub/layout/walk/project";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Brief } from "@gavrovesk/protocol/brief/document";
import { PHASES } from "@gavrovesk/protocol/layout";
import type { Point } from "@gavrovesk/protocol/point";
import { PRINTED_ANTENNA } from "@gavrovesk/protocol/sim";
import type { ImpedanceReport } from "@gavrovesk/protocol/wire/impedance";
import { describe, expect, it } from "vitest";
import { boardOf, corners, filled, part, STACKUP, track, via } from "../../../kicad/test/copper.js";
import { check, factsOf, finding, item, OUTLINE, ohms, planOf, row, saidBy } from "./checked.js";
import { netlistOf } from "./circuit.js";

/** In a chip's thermal pad. */
const thermalHole = (drill: number) => `thru_hole circle (drill ${drill}) (layers "*.Cu")`;

const META = { at: 1, kicad: null, boardSha: null };

describe("A phase's check", () => {
  it("caps its hits by their rules, orders them, and counts what passed", () => {
    // C1 keeps its error, while the errors given to LW-502 are lowered to that rule's warning; the
    // info for U1 is already below the cap and stays. The order is by rule, then severity, then
    // reference with its number read as a number: U2 before U10, and U1 last of its rule for being
    // an info.
    const hits = [
      hit("LW-515", "C1", ""),
      ...["U10", "U2"].map((ref) => hit("LW-502", ref, "", { severity: "error" })),
      hit("LW-502", "U1", "", { severity: "info" }),
    ];
    const checked = phaseCheck("placement", { hits, skipped: [{ rule: "LW-501", why: "" }], facts: [] }, META);
    expect(checked.hits.map(({ target, severity }) => `${target} ${severity}`)).toEqual([
      "U2 warning",
      "U10 warning",
      "U1 info",
      "C1 error",
    ]);
    // Only C1 is still an error after the cap, hence one blocking hit. Rules with a hit or a skip
    // are not among the 14, which changes when the placement phase gains or loses a rule.
    expect(checked).toMatchObject({ pass: 14, blocking: 1 });
    expect(() => hit("LW-999", "", "")).toThrow("No layout rule LW-999");
  });

  it("never writes a length as the limit that it misses", () => {
    // 6.04 rounded to tenths would read 6.0, the limit itself, so digits are added until the two
    // differ; 6.14 already differs as 6.1. Without a limit one decimal is enough.
    expect([tenths(6.04, 6), tenths(6.0004, 6), tenths(6.14, 6), tenths(2)]).toEqual([
      "6.04 mm",
      "6.0004 mm",
      "6.1 mm",
      "2.0 mm",
    ]);
  });

  it("passes only rules on the class table when there is no design to look at", () => {
    const facts = factsOf({ design: { pro: "amp.kicad_pro", pcb: null, sch: null }, netlist: null });
    // With no board, schematic or netlist, a rule that had nothing to look at must not count as
    // passed. The numbers follow the order of PHASES, and the second belongs to the class table.
    const passed = PHASES.map((phase) => phaseCheck(phase, checkPhase(phase, facts, planOf(), []), META).pass);
    expect(passed).toEqual([0, 4, 0, 0, 0, 0, 0, 0]);
  });

  it("takes no ERC or DRC that failed for a clean one", () => {
    // Both runs failed, so findings is empty for want of an answer, not because nothing is wrong.
    // The rules have to look at problems before they take the empty list for a result.
    const facts = {
      board: boardOf(OUTLINE),
      checks: {
        findings: [],
        problems: [
          { check: "erc" as const, text: "ERC failed." },
          { check: "drc" as const, text: "DRC failed." },
        ],
      },
    };
    const plan = { steps: [item<RoutingStep>({ nets: [], state: "done" })] };
    const [ready, edges, placement, routing, review] = (
      ["ready", "edges", "placement", "routing", "review"] as const
    ).map((phase) => check(phase, facts, plan));
    expect(ready!.said(1)).toEqual(["skipped: ERC failed."]);
    const said = [
      ready!.said(3),
      edges!.said(306),
      placement!.said(501, 513),
      routing!.said(614),
      review!.said(701, 702, 703),
    ];
    expect(said.flat()).toEqual(Array(8).fill("skipped: DRC failed."));
    // Tracks and vias are counted from the board's own text and have a number even now. Open
    // connections and DRC totals come from KiCad, and are left out instead of being shown as 0.
    expect([ready!.fact("Routed"), routing!.fact("Unconnected"), review!.fact("DRC")]).toEqual([
      "0 segments, 0 vias",
      undefined,
      undefined,
    ]);
    // Here no run failed, but parity has no schematic to compare with. DRC itself has nothing to
    // tell, which leaves a single line for the two rules.
    const design = { pro: "amp.kicad_pro", pcb: "amp.kicad_pcb", sch: null };
    expect(check("review", { design }).said(701, 703)).toEqual(["skipped: No schematic."]);
  });

  it("counts no open connections where the project has KiCad look for none", () => {
    // R1 and R2 share net A with no copper between them, so the board is not routed. Since KiCad
    // was told to ignore this check, neither a number of open connections nor the words "fully
    // routed" may appear.
    const on = boardOf(
      OUTLINE,
      part("R1", "0 0", ["A", "0 0"]),
      part("R2", "9 0", ["A", "0 0"]),
      track("B", "0 9", "9 9"),
    );
    const facts = { board: on, checks: { findings: [ignoredCheck("unconnected_items", null)], problems: [] } };
    const [ready, routing] = (["ready", "routing"] as const).map((phase) => check(phase, facts));
    expect([ready!.fact("Routed"), routing!.fact("Unconnected")]).toEqual(["1 segment, 0 vias", undefined]);
    expect(ready!.fact("Adoption")).not.toContain("fully routed");
  });
});

describe("Ready", () => {
  it("tells of a part's next pad on another net, though one was waived", () => {
    // Pads 1 and 2 of J6 are reported under one type. A waiver that names J6.1 takes away the
    // first alone, and the second has to come up in its place; a waiver whose target is J6 covers
    // both.
    const findings = [1, 2].map((pad) => finding("parity", "net_conflict", [`Pad ${pad} [A] of J6 on F.Cu`]));
    const said = (more: Partial<LayoutDecision>) => {
      const waiver = item<LayoutDecision>({ kind: "waiver", rule: "LW-003", ...more });
      return check("ready", { checks: { findings, problems: [] } }, { decisions: [waiver] }).said(3);
    };
    expect(said({ target: "net_conflict", names: ["J6.1"] })).toEqual([
      "error net_conflict: net_conflict: net_conflict (Pad 2 [A] of J6 on F.Cu)",
    ]);
    expect(said({ target: "J6" })).toEqual([]);
  });

  it("keeps it waived that nothing drives a net, at whichever of its pins KiCad tells it", () => {
    // Gives the names that the hit carries, and whether the names in a waiver cover them all.
    // Called without names it runs with no waiver, which is how the test learns what a new one
    // would have to record.
    const isWaived = (pin: string, names?: string[]) => {
      const type = "power_pin_not_driven";
      const findings = [finding("erc", type, [`Symbol ${pin} [VCC, Power input, Line]`])];
      const decisions = names ? [item<LayoutDecision>({ kind: "waiver", rule: "LW-001", target: type, names })] : [];
      const facts = { netlist: netlistOf({ VDD: "U1.5 U5.5", VCC: "U2.5" }), checks: { findings, problems: [] } };
      const found = check("ready", facts, { decisions }).hits.find(({ rule }) => rule === "LW-001")!;
      return { names: found.names, holds: found.names!.every((name) => names?.includes(name)) };
    };
    // The names learned at U5 hold at U1, because U1.5 and U5.5 are both on VDD, but not at U2,
    // which is on VCC. The older form, made of the error's type and a part, still holds for that
    // part.
    const { names } = isWaived("U5 Pin 5");
    const older = ["power_pin_not_driven U5"];
    expect(["U1 Pin 5", "U2 Pin 5"].map((pin) => isWaived(pin, names).holds)).toEqual([true, false]);
    expect(["U5 Pin 5", "U2 Pin 5"].map((pin) => isWaived(pin, older).holds)).toEqual([true, false]);
  });

  it("takes a net that only has another name for the same, and one that lost or gained a pin for another", () => {
    // Net-(U1-A) joins U1.1 and R1.1 on both sides, and differs on the board in its name alone. BC
    // joins what the netlist keeps apart as B and C, and D has lost R1.3 to OLD. So two of the
    // five findings are about a name and three about the circuit.
    const netlist = netlistOf({ "Net-(U1-A)": "U1.1 R1.1", B: "U1.2", C: "R1.2", D: "U1.3 R1.3" });
    const board = boardOf(
      OUTLINE,
      part("U1", "5 5", ["Net-(R1-Pad1)", "0 0"], ["BC", "1 0"], ["D", "2 0"]),
      part("R1", "9 9", ["Net-(R1-Pad1)", "0 0"], ["BC", "1 0"], ["OLD", "2 0"]),
    );
    const pads = [
      "1 [Net-(R1-Pad1)] of R1",
      "1 [Net-(R1-Pad1)] of U1",
      "2 [BC] of U1",
      "2 [BC] of R1",
      "3 [OLD] of R1",
    ];
    const findings = pads.map((pad) => finding("parity", "net_conflict", [`Pad ${pad} on F.Cu`]));
    expect(check("ready", { board, netlist, checks: { findings, problems: [] } }).said(3)).toEqual([
      "error net_conflict: net_conflict: 3 differences, the first: net_conflict (Pad 2 [BC] of U1 on F.Cu)",
      "info net_conflict (name): net_conflict: 2 differences in the net's name alone, the first: net_conflict (Pad 1 [Net-(R1-Pad1)] of R1 on F.Cu)",
    ]);
  });

  it("tells ERC's errors by type, parity by part, and footprints that do not load", () => {
    // The excluded label and the Tolerance field, which is empty on both sides ('~' and ''), leave
    // no trace. R7 and C1 are passive parts and move from pin_not_driven into the power pin's
    // line, which leaves U1 alone there. The pin findings have a type for each first letter, so M1
    // and M2 share a line, while G is raised from warning to error.
    const findings = [
      finding("erc", "pin_to_pin", ["Symbol U1 Pin 2"], { file: "amp.kicad_sch" }),
      finding("erc", "label", [], { excluded: true }),
      ...[1, 2].map(() => finding("erc", "wire")),
      finding("erc", "power_pin_not_driven", ["Symbol #PWR1 Pin 1"]),
      ...["R7", "C1", "U1"].map((ref) => finding("erc", "pin_not_driven", [`Symbol ${ref} Pin 1`])),
      finding("parity", "net_conflict", ["Pad 1 [GPIO3] of J6 on F.Cu"], { severity: "warning" }),
      finding("parity", "missing"),
      finding("parity", "field", [], { description: "Field 'Tolerance' differs (PCB: '~', Schematic: '')" }),
      finding("parity", "extra_footprint", ["Footprint X1"], { severity: "warning" }),
      finding("parity", "extra_footprint", ["Footprint LOGO1"], { severity: "warning" }),
      finding("parity", "field", ["Footprint R1"], {
        description: "Field 'Description' differs (PCB: '', Schematic: 'A')",
      }),
      ...["M2", "M1 (GND)", "G (GATE)"].map((pin) =>
        finding("parity", `pin ${pin[0]}`, ["Footprint R1"], {
          description: `No pad found for pin ${pin} in schematic`,
          severity: "warning",
        }),
      ),
      ...["Old:R", "Old lib:R", "Old:Q"].map((id, i) =>
        finding("parity", "mismatch", [`Footprint R${i + 1}`], {
          description: `${id} doesn't match footprint given by symbol (New:R).`,
          severity: "warning",
        }),
      ),
    ];
    const netlist = netlistOf(
      {},
      { R1: { footprint: "L:P" }, R2: { footprint: "L:Q" }, R3: { dnp: true }, R4: {}, R5: {} },
    );
    // R1's library is missing, but the board's Old:P serves as its copy, since just the library's
    // name differs. R2 wants L:Q and has L:P on the board, so there is no copy. R3 is passed over
    // because it is not fitted. R4 and R5 both lack a footprint in the schematic; R5 stands on the
    // board, which makes it an info where R4 is an error.
    const states = ["missing-lib", "not-found", "none", "none", "none"] as const;
    const health = states.map((footprint, i) => ({ ref: `R${i + 1}`, footprint }));
    const r1 = part("R1", "5 5", ["GND", "0 0"]).replace("L:P", "Old:P");
    const board = boardOf(OUTLINE, r1, part("R2", "70 5"), part("R5", "70 9"), part("LOGO1", "9 9"));
    const { said, fact } = check("ready", { board, netlist, health, major: 8, checks: { findings, problems: [] } });
    // Old:R and Old lib:R are the same footprint as New:R under another library's name, and end in
    // one info; Old:Q is another footprint and stays a warning. The last line comes from major
    // being 8.
    expect(said(1, 2, 3, 4)).toEqual([
      "error power_pin_not_driven: ERC power_pin_not_driven: 1 error: power_pin_not_driven (first: Symbol #PWR1 Pin 1); and 2 pins of passive parts, which their symbols call inputs (first: R7)",
      "error wire: ERC wire: 2 errors: wire",
      "error pin_not_driven: ERC pin_not_driven: 1 error: pin_not_driven (first: Symbol U1 Pin 1)",
      "error pin_to_pin: ERC pin_to_pin: 1 error: pin_to_pin (first: Symbol U1 Pin 2, amp.kicad_sch)",
      "error R2: L:Q is not in its library, and the board has no copy.",
      "error R4: R4 has no footprint.",
      "info embedded copies: L:P: the library is missing; the copy embedded in the board is used.",
      "info on the board alone: R5’s symbol names no footprint; the board has L:P, which every sync keeps.",
      "error net_conflict: net_conflict: net_conflict (Pad 1 [GPIO3] of J6 on F.Cu)",
      "error missing: missing: missing",
      "error pin G: pin G: No pad found for pin G (GATE) in schematic (Footprint R1)",
      "warning extra_footprint: extra_footprint: extra_footprint (Footprint X1)",
      "warning pin M: pin M: 2 differences, the first: No pad found for pin M2 in schematic (Footprint R1)",
      "warning mismatch: mismatch: Old:Q doesn't match footprint given by symbol (New:R). (Footprint R3)",
      "info remarks: extra_footprint: 2 differences that change neither the circuit nor the order, the first: extra_footprint (Footprint LOGO1)",
      "info mismatch (library): mismatch: 2 differences in the library's name alone, the first: Old:R doesn't match footprint given by symbol (New:R). (Footprint R1)",
      expect.stringMatching(/^error board: The board was saved by a KiCad older than 9: /),
    ]);
    // R3 is not fitted, which leaves four of five. R1 alone of these is inside the outline of 60 ×
    // 40 mm: R2 and R5 stand at x = 70, and R4 is not on the board. LOGO1 is inside too, but is no
    // part of the netlist.
    expect(["Design", "Placed", "Adoption"].map(fact)).toEqual([
      "5 parts (4 fitted), 0 nets, 1 sheet",
      "1 of 4 fitted parts inside the outline (25%); 0 locked",
      "Layers (4 copper); Outline and edges (an outline exists)",
    ]);
  });
});

it("reads no parts of a board whose references are older texts", () => {
  // Rewrites the reference from a property to the fp_text form. The rule has to say that it could
  // not read the parts, or R1 would pass for one that is missing from the board.
  const board = boardOf(
    OUTLINE,
    part("R1", "5 5").replace(/\(property "Reference" "R1"\)/, '(fp_text reference "R1")'),
  );
  expect(check("placement", { board, major: 8, netlist: netlistOf({}, { R1: {} }) }).said(515)).toEqual([
    "skipped: The board's parts can't be read before it is saved once in KiCad 9 or later.",
  ]);
});

describe("The class table", () => {
  // Shared by the tests of this group that bring no netlist of their own. NC has a single pin, and
  // so is not told among the nets that lack a row.
  const netlist = netlistOf({ GND: "J1.1 U1.1", HV: "J1.2 U1.2", "D+": "J1.3 U1.3", "D-": "J1.4 U1.4", NC: "U1.5" });

  it("holds each net once, sized, with its pairs together", () => {
    // Gives the five rules something to tell: HV is in both rows, OLD is in no netlist, D+ and D-
    // are in different rows, and GND is in none. No current and no impedance target are set
    // either, and at 31 V a clearance of 0.1 mm no longer does.
    const classes = [
      row("hv", "power", ["HV", "D+", "OLD"], { voltage: 31, clearance: 0.1 }),
      row("usb", "diff", ["D-", "HV"]),
    ];
    const result = checkPhase(
      "classes",
      factsOf({ netlist }),
      planOf({ classes }),
      proposeClasses({ netlist }).classes,
    );
    expect([101, 102, 103, 104, 105].flatMap((n) => saidBy(`LW-${n}`, result))).toEqual([
      "error unclassed: 1 net is in no class row: GND (gnd); in brackets the rows that Vesk proposes.",
      "error HV: HV is in rows hv, usb; a net is in one row.",
      "warning OLD: OLD is in row hv but no longer in the design.",
      "error currents: hv (power) has no current: set it from the datasheets or the Brief's power tree.",
      "error hv: hv at 31 V needs 0.6 mm (IPC-2221 Table 6-1, B2, exposed outer copper); its clearance is 0.1 mm.",
      "error targets: usb (diff) has no impedance target: set what the interface asks for, or waive this where it asks for none.",
      "error D+/D-: Pair D+ / D- is split between hv and usb.",
    ]);
  });

  it("holds copper under solder mask to less than exposed copper, but not at what nobody may touch", () => {
    // Cuts each text down to its severity. At 45 V a clearance of 0.2 mm is enough under solder
    // mask and gives an info, while 0.1 mm is an error; at 61 V the same 0.2 mm is an error as
    // well.
    const said = (voltage: number, clearance: number) =>
      saidBy(
        "LW-103",
        checkPhase("classes", factsOf(), planOf({ classes: [row("v", "power", [], { voltage, clearance })] }), []),
      ).map((text) => text.split(" ")[0]);
    expect([said(30, 0.1), said(45, 0.6), said(45, 0.2), said(45, 0.1)]).toEqual([[], [], ["info"], ["error"]]);
    expect(said(61, 0.2)).toContain("error");
  });

  it("goes by the clearance that KiCad has, which the table may leave open, or not have written yet", () => {
    // Sets what the row asks for against what KiCad's class V has written for net L; null leaves
    // the row open. Infos are filtered out, because a high voltage gets one even where the
    // clearance is enough.
    const said = (clearance: number | null, written: number) => {
      const classes = [row("v", "power", ["L"], { voltage: 325, clearance })];
      const kicadClasses = new Map([["L", ["V", "Default"]]]);
      const facts = factsOf({ kicadClasses, classes: [{ name: "V", clearance: written }] });
      return saidBy("LW-103", checkPhase("classes", facts, planOf({ classes }), [])).filter((text) =>
        /^error/.test(text),
      );
    };
    // An open row takes the written 3 mm. With 3 mm asked and 0.2 mm written, the fault is that
    // KiCad does not keep it yet; with nothing asked, the written 0.2 mm is itself judged against
    // 325 V.
    expect([said(null, 3), said(3, 3)]).toEqual([[], []]);
    expect(said(3, 0.2)).toEqual([
      expect.stringMatching(/is to keep 3 mm, and by its classes in KiCad it keeps 0\.2 mm/),
    ]);
    expect(said(null, 0.2)).toEqual([expect.stringMatching(/its clearance is 0\.2 mm/)]);
  });

  it("tells of a load that its transistor switches on a signal's tracks", () => {
    // Q1 has its source on ground and its drain on LOAD, which goes to J2, whose other pin is on
    // the supply: the load's current runs through this net. A signal row without a current hides
    // that. Giving the current settles it, even if the kind stays signal.
    const netlist = netlistOf({ LOAD: "Q1.3:D J2.1", "+24V": "J1.1 J2.2", GND: "J1.2 Q1.2:S", GATE: "U1.1 Q1.1:G" });
    const said = (kind: ClassRow["kind"], current: number | null) => {
      const classes = [row("fans", kind, ["LOAD"], { current })];
      const proposal = proposeClasses({ netlist }).classes;
      return saidBy("LW-102", checkPhase("classes", factsOf({ netlist }), planOf({ classes }), proposal));
    };
    expect(said("signal", null)).toEqual([
      "warning loads: A supply’s or a load’s current may run on a signal’s tracks (fans): LOAD: Q1 switches it to J2. Give this net a row with its current.",
    ]);
    expect([said("signal", 0.7), said("power", 0.7)]).toEqual([[], []]);
  });

  it("asks for the voltage of what carries the mains", () => {
    // The mains come in at J1, pass the fuse F1 to L_F, and the relay's contacts K1.13 and K1.14
    // to L_SW. The relay's coil and the converter's output are isolated from them, so +5V, COIL
    // and GND must stay out of the list.
    const netlist = netlistOf(
      {
        L: "J1.1 F1.1",
        N: "J1.2 J2.2 U1.2:AC/N:power_in",
        L_F: "F1.2 U1.1:AC/L:power_in K1.13",
        L_SW: "K1.14 J2.1",
        GND: "U1.3:-Vout:power_out Q1.2:S",
        "+5V": "U1.4:+Vout:power_out K1.A1 D1.1:K",
        COIL: "K1.A2 Q1.3:D D1.2:A",
      },
      { U1: { footprint: "Converter_ACDC:Converter_ACDC_Hi-Link_HLK-PMxx" }, K1: { footprint: "Relay_THT:Relay" } },
    );
    const said = (voltage: number | null) => {
      const classes = [row("live", "power", ["L", "L_F", "L_SW", "N"], { voltage, clearance: 3 })];
      return saidBy("LW-103", checkPhase("classes", factsOf({ netlist }), planOf({ classes }), []));
    };
    expect(said(null)).toEqual([expect.stringMatching(/^error mains voltage: (?:(?:L|N|L_F|L_SW)(?:, | )){4}carry/)]);
    expect(said(325).filter((text) => text.startsWith("error"))).toEqual([]);
    // Two rows at the same voltage share one info. Whether it adds that nothing here measures the
    // distances depends on the project having spacing rules.
    const limits = (hasSpacingRules: boolean) => {
      const classes = ["live", "neutral"].map((id) => row(id, "power", [id], { voltage: 325, clearance: 3 }));
      return saidBy("LW-103", checkPhase("classes", factsOf({ hasSpacingRules }), planOf({ classes }), []));
    };
    expect([limits(false), limits(true)], "the same of all rows").toEqual([
      [expect.stringMatching(/^info live limits: live, neutral at 325 V: .* No check here measures/)],
      [expect.not.stringContaining("No check here measures")],
    ]);

    // The names of the two supply nets vary, and the relay's contact passes the live one on to
    // OUT, which therefore joins the list once the mains are recognised. The last argument adds a
    // further pin to the live net.
    const named = (live: string, neutral: string, value = "Fan 24 V", chip = "") => {
      const relay = netlistOf(
        { [live]: `J1.1 K1.13${chip}`, [neutral]: "J1.2 J2.2", OUT: "K1.14 J2.1", COIL: "K1.A1 Q1.3" },
        { J2: { value } },
      );
      return saidBy(
        "LW-103",
        checkPhase("classes", factsOf({ netlist: relay }), planOf({ classes: [row("x", "power", [])] }), []),
      );
    };
    // /L beside /N is enough, /L beside /R is not, and an L that reaches a chip's bidirectional
    // pin is no mains either. Names that say nothing can still be known by the value of the part
    // at J2, here 230 V.
    expect(named("/L", "/N")).toEqual([expect.stringMatching(/: (?:(?:\/L|\/N|OUT)(?:, | )){3}carry/)]);
    expect(named("/L", "/R"), "a pair of loudspeakers").toEqual([]);
    expect(named("L", "N", "", " U1.1:PA0:bidirectional"), "a joystick").toEqual([]);
    expect(named("A", "B", "Fan 230 V")).toEqual([expect.stringMatching(/: (?:(?:A|B|OUT)(?:, | )){3}carry/)]);
  });

  // Each case gives some nets, then the others with L and N among them, then the names to find in
  // sorted order. In the first, MIDDLE hangs on L by the 1M of R5 and is live, while DIVIDED lies
  // behind another 1M with 1k to ground and is not. In the third, the sensor's current path and
  // the joined halves of the winding carry the mains on.
  it.each([
    [
      "a triac's gate and what lights it, and the middle of what an energy meter divides, but not its end",
      {
        ...{ IN: "J1.3 Q1.1:A1", GATE: "Q1.3:G U2.4", LIT: "R1.2 U2.6", LED: "U2.1 U3.1" },
        ...{ MIDDLE: "R5.2 R2.1", DIVIDED: "R2.2 R3.1 U3.2" },
      },
      { L: "Q1.2:A2 R1.1 R5.1 C2.1", N: "C2.2", GND: "U3.3:GND:power_in R3.2 U2.2 C1.2", PE: "J1.4 C1.1" },
      "GATE IN L LIT MIDDLE N",
    ],
    [
      "a rectifier's bus, and a converter up to its transformer, with the ground on their side",
      { HV: "D1.3 T1.1", DRAIN: "T1.2 U4.5:D", PRI_GND: "D1.4 U4.1:S C1.1", FB: "U4.4 U2.4", SEC: "T1.3 D2.1" },
      { L: "D1.1", N: "D1.2", "+5V": "D2.2 R4.1", LED: "R4.2 U2.1", GND: "T1.4 U2.2 C1.2" },
      "DRAIN FB HV L N PRI_GND",
    ],
    [
      "what a Hall sensor measures, and the middle of a transformer's halved winding",
      { LOAD: "U5.3:IP- J2.1", MID: "T1.2 T1.3" },
      { L: "U5.1:IP+ T1.1", N: "J2.2 T1.4", "+5V": "U5.8:VCC:power_in", GND: "U5.5:GND:power_in", SEC: "T1.5 D2.1" },
      "L LOAD MID N",
    ],
  ])("knows for mains what no isolator keeps apart from them: %s", (_, nets, { L, N, ...others }, found) => {
    // J1.1 and J1.2 are put in front of the pins of L and N, so the mains enter at the same
    // connector in all cases. The part data is shared as well: values tell the high resistors from
    // the low one, library names tell triac, driver and transformer. The driver U2 isolates, which
    // keeps its LED side, pins 1 and 2, off the list.
    const netlist = netlistOf(
      { ...nets, ...others, L: `J1.1 ${L}`, N: `J1.2 ${N}` },
      {
        ...{ R2: { value: "1M" }, R3: { value: "1k" }, R5: { value: "1M" } },
        Q1: { lib: "Triac_Thyristor:BTA16" },
        U2: { lib: "own:Triac_Driver", value: "MOC3063M" },
        T1: { lib: "Device:Transformer_1P_1S" },
      },
    );
    const [said] = saidBy("LW-103", checkPhase("classes", factsOf({ netlist }), planOf({ classes: [] }), []));
    expect(/mains voltage: (.*) carry/.exec(said!)![1]!.split(", ").sort().join(" ")).toBe(found);
    // What carries the mains must not be proposed for KiCad's Default class, where it would get
    // the clearance of ordinary nets.
    const usual = proposeClasses({ netlist }).classes.filter(({ kicad }) => kicad === "Default");
    expect(usual.flatMap((row) => row.nets).filter((net) => found.split(" ").includes(net))).toEqual([]);
    // One KiCad class for all of them holds several kinds, and each row's id has to be one that can be recorded.
    const kicadClasses = new Map(found.split(" ").map((net) => [net, ["MAINS"]]));
    for (const { id } of proposeClasses({ netlist, kicadClasses }).classes) expect(id).toMatch(/^[a-z][a-z0-9_]*$/);
  });

  it("tells of a ground that a link joins to the mains, as an energy meter's own", () => {
    // R1 is a shunt between L and LOAD, and R2 ties GND to LOAD. With 0 Ω the ground is live and
    // gets a row apart from ISO_GND; with 1M it is just measured against the line and stays an
    // ordinary ground. The result pairs the texts on GND with the id of its proposed row.
    const said = (value: string, hasSpacingRules = false) => {
      const nets = {
        L: "J1.1 R1.1",
        N: "J1.2 J2.2",
        LOAD: "R1.2 J2.1 R2.1",
        GND: "R2.2 U1.3 C1.2",
        ISO_GND: "U2.5 J3.2",
      };
      const netlist = netlistOf(nets, { R1: { value: "1m" }, R2: { value } });
      const classes = [row("live", "power", ["L", "N", "LOAD"], { voltage: 325, clearance: 3 })];
      const proposal = proposeClasses({ netlist }).classes;
      const found = saidBy(
        "LW-103",
        checkPhase("classes", factsOf({ netlist, hasSpacingRules }), planOf({ classes }), []),
      );
      return [
        found.filter((text) => text.includes(" GND is live")),
        proposal.find(({ nets }) => nets.includes("GND"))?.id,
      ];
    };
    expect(said("0")).toEqual([
      [expect.stringMatching(/^warning GND live: GND is live: R2 joins it to LOAD/)],
      "gnd_gnd",
    ]);
    expect(said("0", true)).toEqual([[expect.stringMatching(/^info /)], "gnd_gnd"]);
    expect(said("1M"), "what measures the line").toEqual([[], "gnd"]);
  });

  it("asks for no impedance where any will do", () => {
    // One chip with pairs that differ in where they lead: RFI to a balun, RX to a coil from line
    // to line, DATA to a choke of two windings, USB to a connector. CANH and CANL are not in this
    // netlist, so they are known by their names alone.
    const radio = netlistOf(
      {
        ...{ RFI_P: "U1.1 FL1.1", RFI_N: "U1.2 FL1.2", "USB_D+": "U1.3 J1.1" },
        ...{ RX_P: "U1.4 L1.1 C1.1", RX_N: "U1.5 L1.2 C2.1", DATA_P: "U1.6 L2.1", DATA_N: "U1.7 L2.2" },
        ...{ OUT_P: "L2.4 J2.1", OUT_N: "L2.3 J2.2" },
      },
      { FL1: { footprint: "RF_Converter:Balun" } },
    );
    const said = (...pair: [string, string]) => {
      // The row holds the pair and no target, so rule 104 has to decide whether one is missing. An
      // exemption comes as a fact and not as a hit; putting both in one list shows whether a pair
      // got the one, the other or both.
      const classes = [row("bus", "diff", pair, { pairs: [pair] })];
      const result = checkPhase("classes", factsOf({ netlist: radio }), planOf({ classes }), []);
      const exempt = result.facts.flatMap(({ label, value }) => (label === "No impedance target needed" ? value : []));
      return [...saidBy("LW-104", result), ...exempt];
    };
    const balun = ["bus, which leads to a balun as the chip's maker draws it"];
    expect(said("RFI_P", "RFI_N"), "between a radio and its balun").toEqual(balun);
    expect(said("RX_P", "RX_N"), "between a radio and a coil from line to line").toEqual(balun);
    expect(said("DATA_P", "DATA_N"), "in front of a common-mode choke").toHaveLength(1);
    expect(said("CANH", "CANL")).toEqual(["bus, which works with any on its short way"]);
    expect(said("USB_D+", "USB_D-")).toEqual([
      expect.stringMatching(/^error targets: bus \(diff\) has no impedance target/),
    ]);
  });

  it("has two nets that look like a pair as single wires once they have a row of their own", () => {
    // A row that holds just the two nets counts as a decision to route them singly, whereas with
    // HV beside them the pair may have been overlooked. Names of USB lines are told even in a row
    // of their own.
    const said = (nets: string[], of = netlist) => {
      const plan = planOf({ classes: [row("loop", "signal", nets)] });
      const { classes } = proposeClasses({ netlist: of });
      return saidBy("LW-105", checkPhase("classes", factsOf({ netlist: of }), plan, classes));
    };
    expect(said(["D+", "D-", "HV"])).toEqual([expect.stringContaining("D+ / D- look like a pair")]);
    expect(said(["D+", "D-"])).toEqual([]);
    const usb = ["USB_D+", "USB_D-"];
    expect(said(usb, netlistOf(Object.fromEntries(usb.map((net, i) => [net, `J1.${i} U1.${i}`]))))).toEqual([
      expect.stringContaining("USB_D+ / USB_D- look like a pair"),
    ]);
  });

  it("is one matter while it is missing, and so are its gaps, but for what is waived by itself", () => {
    // With no table at all rule 102 keeps silent, so that the whole matter is one warning. Without
    // a board even that becomes a skip.
    expect(check("classes", { netlist }).said(101, 102)).toEqual([
      "warning table: No class table yet, and most rules on tracks and vias wait for one: an agent can adopt Vesk’s proposal.",
    ]);
    const design = { pro: "amp.kicad_pro", pcb: null, sch: "amp.kicad_sch" };
    expect(check("classes", { netlist, design }).said(101)).toEqual(["skipped: No board."]);
    // Three power rows lack a current and would share one line. The waiver for b takes it out of
    // that line, and a and c remain.
    const classes = ["a", "b", "c"].map((id) => row(id, "power", []));
    const decisions = [item<LayoutDecision>({ kind: "waiver", rule: "LW-102", target: "b", status: "accepted" })];
    expect(check("classes", { netlist }, { classes, decisions }).said(102)).toEqual([
      "error currents: a (power), c (power) have no current: set them from the datasheets or the Brief's power tree.",
    ]);
  });

  it("is no proof once the Brief's power tree has a greater current than a row, whatever its parts could put out", () => {
    // The Brief says two things of HV: its diagram labels the wire with a current, and U1, which
    // drives the net, is to put out at least 5 A. The label is what counts: 500 mA equals the
    // row's 0.5 A and passes, 3 A exceeds it. If the 5 A counted, the first case would be told as
    // well.
    const said = (amps: string) => {
      const diagrams = [{ id: "power", mermaid: `flowchart LR\n usb -->|"HV · ${amps}"| load` }];
      const needs = [{ param: "Iout", op: ">=", min: 5, unit: "A" }];
      const brief = { diagrams, functions: [{ id: "switch", refs: ["U1"], needs }] } as unknown as Brief;
      const netlist = netlistOf({ HV: "U1.2:OUT J1.2" });
      return check("classes", { netlist, brief }, { classes: [{ ...row("hv", "power", ["HV"]), current: 0.5 }] }).said(
        102,
      );
    };
    expect([said("500 mA"), said("3 A")]).toEqual([
      [],
      [
        "warning hv Brief: hv is planned for 0.5 A, less than the 3 A that the Brief has now (Brief power: HV · 3 A): correct one of them.",
      ],
    ]);
  });

  it("is told where the board's own rules allow nothing so fine", () => {
    // The row's width is tried at the board's minimum of 0.15 mm, which passes, and at 0.1 mm,
    // which does not. Via and drill sit exactly on their minimums, so equality is allowed for them
    // too.
    const rules = { min_track_width: 0.15, min_via_diameter: 0.5, min_through_hole_diameter: 0.3 };
    const said = (width: number, size: number) =>
      check(
        "classes",
        { boardRules: boardRules({ board: { design_settings: { rules } } }) },
        { classes: [row("io", "signal", [], { width, via: { size, drill: 0.3 } })] },
      )
        .said(106)
        .filter((text) => !text.startsWith("skipped"));
    expect([said(0.15, 0.5), said(0.1, 0.5)]).toEqual([
      [],
      [expect.stringMatching(/^warning io least: io: KiCad’s DRC faults tracks of 0\.1 mm/)],
    ]);
  });

  it("is read back by pcbnew, not by the netlist", () => {
    // GND has the row's class first and Default behind it. HV has another class in front of IO,
    // and so is read otherwise than the table says. The same data taken from the netlist proves
    // nothing about the written project, and gives a skip.
    const kicadClasses = new Map(Object.entries({ GND: ["IO", "Default"], HV: ["HV", "IO"] }));
    const plan = { classes: [row("io", "signal", ["GND", "HV"])] };
    expect(check("classes", { kicadClasses, classSource: "pcbnew" }, plan).said(106)).toEqual([
      "error IO: KiCad reads 1 of 2 nets of IO otherwise: HV (HV,IO). Write the table into the project. Call pcb_edit netclasses.",
    ]);
    expect(check("classes", { kicadClasses, classSource: "netlist" }, plan).said(106)[0]).toMatch(/^skipped/);
  });
});

describe("Layers", () => {
  // Puts the outline in by itself, so the tests name just what they add to it.
  const on = (...items: string[]) => check("layers", { board: boardOf(OUTLINE, ...items) });

  it("take their roles from the plan until they are poured", () => {
    expect(on().fact("Layers")).toBe(
      "F.Cu signal; In1.Cu ground; In2.Cu power; B.Cu signal (the plan: not poured yet)",
    );
    // Rules 203 and 204 measure fills. They have to skip while nothing is poured, or a new board
    // would be told that it lacks its planes.
    expect(on().said(202, 203, 204)).toEqual([
      "info B.Cu: B.Cu references In2.Cu, a power plane.",
      "skipped: Not poured yet.",
      "skipped: Not poured yet.",
    ]);
    // Rule 205 compares three numbers of layers, the plan's, the board's and the recommended one.
    // First the plan agrees with the board and has more than is needed, then it contradicts the
    // board, and last four pairs at 90 Ω ask for 6 layers where the board has 4.
    const layers = item<LayerPlan>({ count: 4, roles: [] });
    expect(check("layers", { board: boardOf(OUTLINE) }, { layers }).said(205)[0]).toMatch(
      /^info board: Vesk recommends 2 layers \(.*\); the plan has 4\.$/,
    );
    expect(check("layers", { board: boardOf(OUTLINE) }, { layers: { ...layers, count: 2 } }).said(205)).toEqual([
      expect.stringMatching(/^info board plan: The board has 4 copper layers, and its layer plan says 2\. Call /),
    ]);
    const pairs = ["1", "2", "3", "4"].map((port): [string, string] => [`D${port}+`, `D${port}-`]);
    const hub = [row("usb", "diff", pairs.flat(), { ...ohms(90), pairs })];
    expect(check("layers", { board: boardOf(OUTLINE) }, { classes: hub }).said(205), "what asks for so many").toEqual([
      "info board: Vesk recommends 6 layers (4 high-speed controlled pairs); the board has 4.",
    ]);
  });

  it("are told where other nets fill them than planned", () => {
    // In2.Cu is planned for +3V3 and filled with the net under test. The fact is absent when the
    // two agree, and names both nets when they do not.
    const filledBy = (net: string) => {
      const board = boardOf(OUTLINE, filled(net, "In2.Cu", "plane", 0, 0, 60, 40));
      const layers = item<LayerPlan>({
        count: 4,
        roles: [{ layer: "In2.Cu", role: "power", net: "+3V3", direction: null }],
      });
      return check("layers", { board }, { layers }).fact("Filled otherwise than planned");
    };
    expect([filledBy("+3V3"), filledBy("GND")]).toEqual([undefined, "In2.Cu with GND (planned: +3V3)"]);
  });

  it("need one whole ground plane", () => {
    // The width decides the share of an outline 60 mm wide: a fill of 30 mm is 50%, one of 29 mm
    // is 48%. The first still counts as a ground plane, though short of 75%, the second as none.
    const ground = (width: number) => filled("GND", "In1.Cu", "ground", 0, 0, width, 40);
    const island = filled("+5V", "In1.Cu", "island", 50, 0, 51, 1);
    expect(on(ground(30), island, track("A", "50 5", "50 12", { layer: "In1.Cu" })).said(202, 203, 204)).toEqual([
      "warning B.Cu: B.Cu has no plane next to it.",
      'warning In1.Cu: In1.Cu is 50% GND; a ground plane keeps 75% of the board. It also holds 1.0 mm² of +5V fill from a zone named "island".',
      "warning In1.Cu: 7 mm of tracks on In1.Cu, the ground plane.",
    ]);
    expect(on(ground(29)).said(203)[0]).toContain("No inner layer is a ground plane");
    // A's track lies wholly in the area that is closed to pours, where it cuts nothing, and the
    // other track is on the plane's own net. Neither may count as a track through the plane.
    const kept = `(zone (net "") (layers "In1.Cu") (keepout (copperpour not_allowed)) (polygon ${corners(0, 0, 20, 9)}))`;
    const uncut = [track("GND", "30 20", "30 30", { layer: "In1.Cu" }), track("A", "2 2", "15 2", { layer: "In1.Cu" })];
    expect(on(ground(60), kept, ...uncut).said(204), "its own, and one where nothing is poured").toEqual([]);
  });

  it("may have their ground plane on the back of a two-layer board", () => {
    const text = boardOf(OUTLINE, filled("GND", "B.Cu", "ground", 0, 0, 60, 40)).text;
    // Taking the inner layers out of the file's layer table makes a two-layer board of the usual
    // four-layer one.
    const board = new BoardFile("amp.kicad_pcb", text.replace(/\(\d+ "In\d\.Cu" \w+\)/g, ""));
    const layers = item<LayerPlan>({
      count: 2,
      roles: [
        { layer: "F.Cu", role: "mixed", net: null, direction: null },
        { layer: "B.Cu", role: "ground", net: "GND", direction: null },
      ],
    });
    const planned = check("layers", { board }, { layers });
    expect(planned.said(202, 203, 204)).toEqual([]);
    expect(planned.fact("Layers")).toBe("F.Cu mixed; B.Cu ground (GND 100%)");
    expect(check("layers", { board }).said(202, 203, 204), "a solid one needs no plan").toEqual([]);
    // Puts the track in front of the file's last parenthesis. Its 7 mm cut the layer that serves
    // as ground, and on two layers that gives an info where the inner plane above got a warning.
    const cut = board.text.replace(/\)\s*$/, `${track("A", "1 1", "8 1", { layer: "B.Cu" })})`);
    expect(check("layers", { board: new BoardFile(board.file, cut) }).said(203)).toEqual([
      "info board: B.Cu is 100% GND, cut by 7 mm of tracks.",
    ]);
  });

  it("keep pours out of the gap between an isolator's two sides", () => {
    // U1's pads are at x = 20 and 30, one for each ground. A pour over the full width closes the
    // gap between them; pours that end at 21 and start again at 29 leave 8 mm open under the body.
    const isolator = part("U1", "20 20", ["GND", "0 0"], ["GND_BUS", "10 0"]);
    const pour = (net: string, from: number, to: number) => filled(net, "B.Cu", net, from, 0, to, 40);
    const classes = [row("gnd_bus", "ground", ["GND_BUS"])];
    const said = (...items: string[]) =>
      check("layers", { board: boardOf(OUTLINE, isolator, ...items) }, { classes })
        .said(203)
        .filter((text) => text.includes("isolators"));
    expect(said(pour("GND", 0, 60))).toEqual([
      "warning isolators: GND fills the gap between the two sides of U1 on B.Cu, which isolates them no more: end each ground's pours on its own side.",
    ]);
    const apart = [pour("GND", 0, 21), pour("GND_BUS", 29, 60)];
    expect(said(...apart)).toEqual([]);
    // Each side has a ground of its own; without the isolator, one lies in the other's plane.
    const inner = [filled("GND", "In1.Cu", "g", 0, 0, 21, 40), filled("GND_BUS", "In1.Cu", "b", 29, 0, 60, 40)];
    // The split plane is accepted because the isolator explains it. With U1 reduced to one pad
    // nothing does, and the 21 × 40 mm of GND become 840 mm² of foreign fill in the plane of
    // GND_BUS.
    const onPlane = (...items: string[]) =>
      check("layers", { board: boardOf(OUTLINE, ...items) }, { classes }).said(203);
    expect(onPlane(isolator, ...inner)).toEqual([]);
    expect(onPlane(part("U1", "20 20", ["GND", "0 0"]), ...inner)).toEqual([
      expect.stringMatching(/^warning In1\.Cu: .* GND_BUS; .* It also holds 840\.0 mm² of GND fill/),
    ]);
  });

  it("solve each controlled class on the stackup", () => {
    // Four widths for four outcomes: 0.35 mm meets 50 Ω, 0.2 mm is too narrow and comes out above
    // 60 Ω, null leaves nothing to solve and is skipped, and -1 makes the solver fail, which has
    // to end as a warning and not as an exception.
    const classes = [0.35, 0.2, null, -1].map((width, i) => row(`rf${i}`, "rf", [], { ...ohms(50), width }));
    const { said, fact } = check("layers", { board: boardOf(OUTLINE, STACKUP) }, { classes });
    expect(fact("rf0")).toMatch(/^(49|50)\.\d Ω on F\.Cu \(microstrip, W 0\.35\); target 50 Ω$/);
    expect(said(201, 207)).toEqual([
      expect.stringMatching(/^error rf1: rf1: 6\d\.\d Ω on F\.Cu \(microstrip, W 0\.2\); target 50 Ω ±10%\.$/),
      "warning rf3: rf3: the field solver could not solve its line.",
      "skipped: rf2 has no geometry yet (width).",
    ]);
    // With a clearance of 0.15 mm the class is solved as a coplanar line, for ground that is still
    // to be poured beside it, and the fact has to say so.
    const planned = row("rf", "rf", [], { ...ohms(50), width: 0.27, clearance: 0.15 });
    expect(check("layers", { board: boardOf(OUTLINE, STACKUP) }, { classes: [planned] }).fact("rf")).toMatch(
      /\(cpwg, W 0\.27, G 0\.15\) once ground is poured beside it; target 50 Ω$/,
    );
    // Now the plane below is poured and the ground beside the line is not. The line misses its
    // target as it stands, so the text adds the impedance after pouring and the call that pours.
    const below = boardOf(OUTLINE, STACKUP, filled("GND", "In1.Cu", "ground", 0, 0, 60, 40));
    expect(check("layers", { board: below }, { classes: [planned] }).said(207)).toEqual([
      expect.stringMatching(/±10%\. With GND poured beside the line it is 5\d\.\d Ω\. Call pcb_edit zone \{.*\}\.$/),
    ]);
    // The plan puts GND on F.Cu, so a line of 0.35 mm, which is right as a microstrip, is judged
    // with ground 0.15 mm beside it and falls below 50 Ω.
    const layers = item<LayerPlan>({
      count: 4,
      roles: [{ layer: "F.Cu", role: "mixed", net: "GND", direction: "h" }],
    });
    const alone = row("rf", "rf", [], { ...ohms(50), width: 0.35, clearance: 0.15 });
    expect(
      check("layers", { board: boardOf(OUTLINE, STACKUP) }, { classes: [alone], layers }).said(207),
      "right without the ground that the plan pours there",
    ).toEqual([expect.stringMatching(/^warning rf: rf: 4\d\.\d Ω on F\.Cu \(cpwg, W 0\.35, G 0\.15\)/)]);
    const plane = boardOf(OUTLINE, STACKUP, filled("GND", "In1.Cu", "ground", 0, 0, 60, 40));
    expect(
      check("layers", { board: plane }, { classes: [alone], layers }).fact("rf"),
      "another layer is poured first",
    ).toMatch(/\(cpwg, W 0\.35, G 0\.2\)/);
    // S is the gap within the pair, and stays 0.15 mm. G is the distance to the poured ground, a
    // clearance that this row does not set.
    const usb = row("usb", "diff", [], {
      target: { ohms: 90, tolerance: 0.15, mode: "diff" },
      pair: { width: 0.2, gap: 0.15 },
    });
    const poured = boardOf(OUTLINE, STACKUP, filled("GND", "F.Cu", "ground", 0, 0, 60, 40));
    expect(
      check("layers", { board: poured }, { classes: [usb] }).fact("usb"),
      "by the default class's clearance",
    ).toMatch(/\(diff-cpwg, W 0\.2, S 0\.15, G 0\.2\)/);
    // The row esd is to write 0.3 mm into the class USB, which still has 0.5 mm in the project.
    // The pair is solved for what the class will be, and so with 0.3.
    const beside = row("esd", "signal", [], { kicad: "USB", clearance: 0.3 });
    const written = [{ name: "USB", clearance: 0.5 }];
    expect(
      check("layers", { board: poured, classes: written }, { classes: [usb, beside] }).fact("usb"),
      "by what another row is to write into its class",
    ).toMatch(/G 0\.3\)/);
    // The numbers are the line's clearance, the ground class's clearance and the gap to expect.
    // The pour itself has 0.2 mm, so the greatest is in turn the pour's 0.2, the line's 0.3 and
    // the ground's 0.25.
    for (const [own, ground, gap] of [
      [0.15, 0, 0.2],
      [0.3, 0, 0.3],
      [0.15, 0.25, 0.25],
    ]) {
      const pour = filled("GND", "F.Cu", "top", 0, 0, 60, 40).replace(/\)$/, " (connect_pads (clearance 0.2)))");
      const rf = row("rf", "rf", [], { ...ohms(50), width: 0.3, clearance: own! });
      const gnd = row("gnd", "ground", ["GND"], { clearance: ground! });
      const beside = check("layers", { board: boardOf(OUTLINE, STACKUP, pour) }, { classes: [rf, gnd] });
      expect(beside.fact("rf"), "the greatest of the line's, the pour's and the ground's gap").toContain(
        `(cpwg, W 0.3, G ${gap})`,
      );
    }
  });

  it("need no fab's control for a bus that works with any impedance, nor for a line as wide as its stackup wants", () => {
    // The last argument lands inside an open parenthesis. A text such as "0.2) (epsilon_r 4.3"
    // therefore closes the thickness itself and opens a further property, which the template
    // closes.
    const ply = (name: string, type: string, more: string) => `(layer "${name}" (type "${type}") (thickness ${more}))`;
    const core = ply("dielectric 1", "core", "0.2) (epsilon_r 4.3");
    const stackup = `(setup (stackup ${ply("F.Cu", "copper", "0.035")} ${core} ${ply("B.Cu", "copper", "0.035")}))`;
    const { text } = boardOf(OUTLINE, stackup);
    const two = new BoardFile("amp.kicad_pcb", text.replace(/\(\d+ "In\d\.Cu" \w+\)/g, ""));
    const can = row("can", "diff", ["/CANH", "/CANL"], { ...ohms(120, "diff"), pairs: [["/CANH", "/CANL"]] });
    const said = (...classes: ClassRow[]) => check("layers", { board: two }, { classes }).said(201);
    // The bus on CANH and CANL asks nothing of the fab, although its row has a target of 120 Ω.
    // The 50 Ω line does, as an error; at 0.37 mm, which suits the core of 0.2 mm, that drops to
    // an info.
    expect(said(can)).toEqual(["skipped: No class needs controlled impedance."]);
    expect(said(can, row("rf", "rf", ["RF"], ohms(50))).join()).toMatch(/^error board: Class rf need/);
    const wide = row("rf", "rf", ["RF"], { ...ohms(50), width: 0.37 });
    expect(said(can, wide).join()).toMatch(/^info board: Class rf need/);
  });

  it("hold no copper on a layer that is gone; what pads name does not count", () => {
    // The pad lists In3.Cu and In4.Cu, which the board lacks, and is still not counted. The track
    // is copper drawn on such a layer, hence one item and not two.
    const pad = part("J1", "5 5", ["A", "0 0", 1, 'thru_hole circle (layers "*.Cu" "In3.Cu" "In4.Cu")']);
    expect(on(pad, track("A", "0 0", "1 0", { layer: "In3.Cu" })).said(208)).toEqual([
      "error In3.Cu: 1 item on In3.Cu, which the board does not have.",
    ]);
  });
});

describe("Edges", () => {
  // Unlike the helper for layers this one adds no outline, because some tests draw their own. The
  // copper-to-edge rule of 0.1 mm is below what the fab needs, which gives rule 303 something to
  // say.
  const on = (...items: string[]) => check("edges", { board: boardOf(...items), copperEdge: 0.1 });
  const hole = (ref: string, at: string, drill: number) =>
    part(ref, at, ["", "0 0", drill, `np_thru_hole circle (drill ${drill}) (layers "*.Cu")`]);

  it("close into one outline", () => {
    // Both second rectangles are closed shapes, so their position decides: beside the outline it
    // makes a second board, inside it a cutout.
    const rect = (from: string, to: string) => `(gr_rect (start ${from}) (end ${to}) (layer "Edge.Cuts"))`;
    expect(on().said(301)[0]).toContain("No Edge.Cuts outline");
    expect(on('(gr_line (start 0 0) (end 5 5) (layer "Edge.Cuts"))').said(301)[0]).toContain("1 open chain.");
    expect(on(OUTLINE, rect("70 0", "80 9")).said(301)[0]).toContain("makes 2 separate outlines");
    const cut = on(OUTLINE, rect("5 5", "9 9"));
    expect([cut.said(301), cut.fact("Outline")]).toEqual([[], "60 mm × 40 mm, 1 cutout"]);
  });

  it("are as large as planned, unless somebody has drawn them anew", () => {
    const said = (plan: Partial<OutlinePlan>) =>
      check("edges", { board: boardOf(OUTLINE) }, { outline: item<OutlinePlan>({ shape: "rect", ...plan }) }).said(301);
    const points: Point[] = [
      [0, 0],
      [64, 0],
      [64, 40],
    ];
    // An L within the same 60 × 40 mm as the board: x is clamped to 60, and a corner of 30 × 20 mm
    // is left out, which makes 2400 - 600 = 1800 mm². The size alone would agree, so the area has
    // to tell them apart, 24 cm² against 18.
    const angled: Point[] = [...points.map(([x, y]): Point => [Math.min(x, 60), y]), [30, 40], [30, 20], [0, 20]];
    expect(said({ points: angled })).toEqual([
      expect.stringMatching(/^info outline size: The board has another shape than its outline plan: 24 cm², not 18\./),
    ]);
    // A plan's size goes before its points: where the size is right, the points of another shape
    // do not matter. A size of null without points leaves nothing to compare.
    const [same, former] = [said({ size: [60, 40] }), said({ size: [60, 40], points })];
    expect([same, former, said({ size: null }), said({ size: [64, 40] }), said({ points })]).toEqual([
      [],
      [],
      [],
      [
        "info outline size: The board is 60 × 40 mm, and its outline plan says 64 × 40 mm. Call layout_edit outline {size: [60, 40], reason}, or pcb_edit outline to draw it as planned.",
      ],
      [expect.stringContaining("Call layout_edit outline {points, reason}")],
    ]);
  });

  it("have the connectors at them, and the holes clear of them", () => {
    // The pad is 1 mm wide, so a jack at x = 1.5 begins 1 mm from the left edge. The library name
    // that is put in decides whether the part belongs at an edge at all.
    const jack = (ref: string, x: number, y: number, name = "Jack_Horizontal") =>
      part(ref, `${x} ${y}`, ["A", "0 0"]).replace("L:P", `L:${name}`);
    // J1 is exactly at the limit of 1 mm, and J2 0.01 mm past it. J5 and J6 stand upright and need
    // no edge, J9 is a terminal block with a limit of 5 mm, and J10 lies outside the outline. J7
    // and J8 share one spot; J7 has a courtyard and is told, J8 has none and is not.
    const parts = [
      jack("J1", 1.5, 10),
      jack("J2", 1.51, 20),
      jack("J4", 9, 20),
      jack("J5", 9, 30, "PinHeader_Vertical"),
      jack("J6", 9, 35, "USB_A_Vertical"),
      jack("J7", 9, 5, "USB_A").replace(/\)$/, ' (fp_rect (start -0.5 -0.5) (end 0.5 0.5) (layer "F.CrtYd")))'),
      jack("J8", 9, 5, "USB_A"),
      jack("J9", 5, 15, "TerminalBlock_Horizontal"),
      jack("J3", 0, 30),
      // Waits for its place.
      jack("J10", 30, 60, "PinHeader_Vertical"),
      hole("H1", "30 3", 3.3),
      hole("H2", "40 9", 5),
    ];
    const said = on(OUTLINE, ...parts);
    expect(said.fact("Edge parts")).toMatch(/; not placed yet: J10$/);
    const planned = (edge: EdgeItem["edge"]) =>
      check("edges", { board: boardOf(OUTLINE, ...parts) }, { edges: [item<EdgeItem>({ id: "J1", edge })] }).fact(
        "At another edge than planned",
      );
    expect([planned("left"), planned("right")]).toEqual([undefined, "J1 (left, planned right)"]);
    // J1 stands at 10 mm along the left edge. A plan of 10.5 mm is near enough, one of 25 mm is
    // not. J99 is in neither the netlist nor the board, and is told both times.
    const told = [10.5, 25].map((along) => {
      const edges = ["J1", "J99"].map((id) => item<EdgeItem>({ id, edge: "left", along }));
      const { fact } = check("edges", { board: boardOf(OUTLINE, ...parts), netlist: netlistOf({}) }, { edges });
      return [fact("Elsewhere along the edge than planned"), fact("Planned, but neither drawn nor on the board")];
    });
    expect(told).toEqual([
      [undefined, "J99"],
      ["J1 at 10 mm (left, planned 25 mm)", "J99"],
    ]);
    const standing = (inset: number, rotation: number) => {
      const edges = [item<EdgeItem>({ id: "J1", edge: "left", inset, rotation })];
      const { fact } = check("edges", { board: boardOf(OUTLINE, ...parts) }, { edges });
      return [fact("Farther in or out than planned (negative over the edge)"), fact("Turned otherwise than planned")];
    };
    expect(standing(-1.5, 90)).toEqual([expect.stringMatching(/^J1 .* planned -1\.5 mm\)$/), "J1 by 0° (planned 90°)"]);
    // Clamps the board's edge at its pad's end, where "pcb_edit edge" puts it with an inset of 0.
    const clamped = part("J1", "0.5 20", ["A", "0 0"])
      .replace("L:P", "L:SMA_EdgeMount")
      .replace(/\)$/, ' (fp_rect (start -9 -1) (end 1 1) (layer "F.CrtYd")))');
    // The pad of J1 begins right at the edge, 0.5 - 0.5 = 0, while its courtyard reaches 8.5 mm
    // beyond. An inset of 0 has to match and -8.5 has not, so it is the pad that is measured here.
    const off = [0, -8.5].map((inset) => {
      const edges = [item<EdgeItem>({ id: "J1", edge: "left", inset })];
      const { fact } = check("edges", { board: boardOf(OUTLINE, clamped) }, { edges });
      return fact("Farther in or out than planned (negative over the edge)");
    });
    expect(off).toEqual([undefined, "J1 0 mm (left, planned -8.5 mm)"]);
    expect(on(OUTLINE, jack("J1", 30, 80)).said(302)).toEqual([
      "warning edges: J1 (connector) is not on the board yet (limit 1 mm).",
    ]);
    // Made for a cable inside the case, and planned at the edge all the same.
    const socket = { board: boardOf(OUTLINE, jack("J1", 4.5, 25, "U.FL_Hirose")) };
    expect(check("edges", socket, { edges: [item<EdgeItem>({ id: "J1", edge: "left" })] }).said(302)).toEqual([
      "warning edges: J1 is 4 mm from the left edge (limit 1 mm).",
    ]);
    // One is slightly beyond its own limit, the other far.
    const two = [jack("J9", 6.1, 15, "TerminalBlock_Horizontal"), jack("J1", 4.5, 25)];
    expect(on(OUTLINE, ...two).said(302)).toEqual([
      "warning edges: J1 (connector) is 4 mm from the left edge; J9 (connector) is 5.6 mm from the left edge (limit 1 mm; 5 mm for terminal blocks).",
    ]);
    // H2's 5 mm fit none of the listed screws, while H1's 3.3 mm are taken for M3. H1 then gets
    // two hits with targets of their own, one for the missing keepout and one for being 3 mm from
    // the edge where 3.7 are needed.
    expect(said.said(302, 303, 304, 307)).toEqual([
      "warning edges: J2 (connector) is 1.01 mm from the left edge; J3 (connector) overhangs the left edge by 0.5 mm with pads off the board; J4 (connector) is 8.5 mm from the left edge; J7 (connector) is 4.5 mm from the top edge (limit 1 mm).",
      expect.stringMatching(/^error board: The copper-to-edge rule is 0.1 mm; JLCPCB needs 0.2 mm to a routed edge/),
      "warning screws: Holes that fit none of M2, M2.5, M3 and M4: H2 5 mm; check their screws.",
      'warning H1: H1 (M3): nothing keeps what is still to be routed from under its screw\'s head; it needs a keepout of r 3.5 mm on every copper layer. Call pcb_edit keepout {id: "h1_keepout", circle: {at: [30, 3], r: 3.5}}.',
      "info H1 edge: H1 (M3) is 3 mm from the edge; it needs 3.7 mm.",
      "info left: left: J3 0.5 mm over the edge.",
    ]);
    // The drill's radius of 1.6 mm is more than the 0.8 mm to the edge, so the text has to say
    // that the hole is cut, not just that room is missing.
    expect(on(OUTLINE, hole("H1", "30 0.8", 3.2)).said(304)).toContain(
      "warning H1 edge: H1 (M3): the board’s edge cuts its hole, whose middle is 0.8 mm from the edge; it needs 3.7 mm.",
    );
  });

  it("have copper as near as it is drawn, whatever the rule allows", () => {
    const said = (...items: string[]) =>
      on(OUTLINE, track("A", "9 9", "20 9"), ...items)
        .said(303)
        .join();
    expect(said()).toMatch(/^info board: The copper-to-edge rule is 0.1 mm; .* All copper keeps 0.2 mm\./);
    // The track's middle is at 0.25 mm, and half its width of 0.2 mm comes off, which leaves 0.15.
    // That is an error although the project's rule of 0.1 mm allows it: the drawn copper is what
    // counts.
    expect(said(track("A", "0.25 5", "0.25 9"))).toMatch(
      /^error board: .* A's track is 0.15 mm from the edge at 0.25, 5\./,
    );
    expect(said(filled("GND", "B.Cu", "", 0.05, 5, 20, 30))).toMatch(
      /^error .* GND's pour on B.Cu is 0.05 mm from the edge/,
    );
    const plug = part("J1", "0.6 20", ["A", "0 0"], ["GND", "0 3"]);
    expect(said(plug)).toMatch(/^error .* is 0.1 mm from the edge/);
    // Pads of type connect are the contacts of a board that plugs into a slot and belong at its
    // edge, so in the same place they give no error.
    expect(said(plug.replaceAll(" smd ", " connect "))).toMatch(/^info /);
  });

  it("follow the outline, which may be no rectangle", () => {
    // At y = 30 this board ends at x = 30, not at 60. A jack at 29 is 0.5 mm from that inner edge,
    // one at 25 is 4.5 mm. Measured against the bounding box, both would be too far in.
    const shape = '(gr_poly (pts (xy 0 0) (xy 60 0) (xy 60 20) (xy 30 20) (xy 30 40) (xy 0 40)) (layer "Edge.Cuts"))';
    const jack = (x: number) => part("J1", `${x} 30`, ["A", "0 0"]).replace("L:P", "L:Jack_Horizontal");
    expect(on(shape, jack(29)).said(302)).toEqual([]);
    expect(on(shape, jack(25)).said(302)).toEqual([
      "warning edges: J1 (connector) is 4.5 mm from the nearest edge (limit 1 mm).",
    ]);
  });

  it("are those that the connectors face, not the nearest", () => {
    // The courtyard reaches 8 mm up from the pad and 2 mm or less to the other sides, so the part
    // faces the top. J1 is nearer to the left edge, but what counts is 20 - 8 = 12 mm to the top.
    // J2 has 10 - 8 = 2 mm, and J3 is within the limit with 0.5.
    const jack = (ref: string, at: string) =>
      part(ref, at, ["A", "0 0"])
        .replace("L:P", "L:Jack_Horizontal")
        .replace(/\)$/, ' (fp_rect (start -2 -8) (end 2 1) (layer "F.CrtYd")))');
    expect(on(OUTLINE, jack("J1", "2.5 20"), jack("J2", "3.5 10"), jack("J3", "30 8.5")).said(302)).toEqual([
      "warning edges: J1 (connector) is 12 mm from the top edge, which it faces; J2 (connector) is 2 mm from the top edge (limit 1 mm).",
    ]);
    // Its body hangs over the edge, where its courtyard doesn't reach.
    for (const far of [-11, -40]) {
      // The body on the fabrication layer reaches past the top edge, to y = -1 or -30, while the
      // courtyard stops 2 mm short of it. By the courtyard alone J4 would be told as too far in.
      const body = ` (fp_rect (start -2 ${far}) (end 2 1) (layer "F.Fab")))`;
      expect(on(OUTLINE, jack("J4", "30 10").replace(/\)$/, body)).said(302)).toEqual([]);
    }
  });

  it("are met by a socket's mouth, not by the courtyard before it", () => {
    // The courtyard reaches 6.5 mm up from the part's origin and the body 6 mm. A receptacle's
    // mouth is at the end of its body, so its distance from the edge is y - 6.
    const usb = (y: number, name = "USB_C_Receptacle") => {
      const drawn =
        '(fp_rect (start -4 -6.5) (end 4 1.5) (layer "F.CrtYd")) (fp_rect (start -3 -6) (end 3 1) (layer "F.Fab"))';
      return part("J1", `30 ${y}`, ["A", "-1 0"], ["GND", "1 0"])
        .replace("L:P", `Connector_USB:${name}`)
        .replace(/\)$/, ` ${drawn})`);
    };
    const said = (...its: Parameters<typeof usb>) => on(OUTLINE, usb(...its)).said(302, 307);
    const none = ["skipped: Nothing overhangs."];
    // At y = 6 the mouth is flush, and the courtyard's 0.5 mm outside must not count as overhang.
    // At 7.3 the receptacle's mouth is 1.3 mm in and too far, while a plug with the same drawing
    // passes, its courtyard being 0.8 mm from the edge. At 5 the body is 1 mm over.
    expect([said(6), said(6.5), said(7.3, "USB_A_Plug")]).toEqual([none, none, none]);
    expect(said(5)).toEqual(["info top: top: J1 1 mm over the edge."]);
    expect(said(7.3)).toEqual([
      "warning edges: J1 (connector) has its mouth 1.3 mm from the top edge (limit 1 mm).",
      ...none,
    ]);
  });

  it("are where an antenna's arm ends, not the pad that feeds it", () => {
    // The feeding pad is in the same place in all three cases, far from the edge. With no arm
    // drawn nothing is told; an arm up to y = 1 reaches far enough, and one that ends at y = 4
    // does not.
    const said = (...arm: string[]) => on(OUTLINE, part("AE1", "30 8", ["RF", "0 0"]), ...arm).said(302).length;
    expect([said(), said(track("RF", "30 8", "30 1")), said(track("RF", "30 8", "30 4"))]).toEqual([0, 0, 1]);
  });

  it("say what the plan keeps free, and which screws it has, where the board has it otherwise", () => {
    const rib = { kind: "rect", points: [[10, 10], [20, 20]], layers: ["F.Cu"] }; // biome-ignore format: two corners
    const edges = [
      item<EdgeItem>({ id: "rib", kind: "keepout", shape: rib as EdgeItem["shape"] }),
      item<EdgeItem>({ id: "H1", kind: "mount", hole: { size: "M2", drill: 2.2, keepout: 2.5 } }),
    ];
    const area = (layer: string) =>
      `(zone (layer "${layer}") (keepout (footprints not_allowed)) (polygon ${corners(10, 10, 20, 20)}))`;
    // The plan wants the area on F.Cu and a hole of 2.2 mm. A board with the area on B.Cu and a
    // hole of 3.2 mm is told of both; one that has them as planned is told nothing.
    const said = (diameter: number, layer: string) => {
      const board = boardOf(OUTLINE, track("A", "40 1", "40 5"), hole("H1", "50 30", diameter), area(layer));
      return check("edges", { board }, { edges }).said(304);
    };
    expect(said(3.2, "B.Cu")).toEqual([
      expect.stringMatching(
        /^warning rib free: .* Call pcb_edit keepout {id: "rib", rect: {at: \[10, 10\], size: \[10, 10\]}/,
      ),
      "warning H1 screw: H1 is planned for M2 screws, and its hole is 3.2 mm wide.",
    ]);
    expect(said(2.2, "F.Cu")).toEqual([]);
  });

  it("want no keepout round a hole of a routed board, unless foreign copper lies under the screw's head", () => {
    // The track's middle passes 2 mm from the hole's, and so under a screw head of r 3 mm. Ground
    // may lie there; another net may not.
    const near = (net: string) => on(OUTLINE, hole("H1", "30 20", 3.3), track(net, "32 0", "32 40")).said(304);
    expect(near("GND")).toEqual([]);
    const bars = "(tracks not_allowed) (vias not_allowed) (copperpour not_allowed)";
    // The area is 8 × 8 mm round the hole's middle and holds a circle of r 3.5 mm, so the layers
    // alone decide: F&B.Cu leaves out In1.Cu and In2.Cu.
    const kept = (layers: string) =>
      `(zone (layers "${layers}") (keepout ${bars}) (polygon ${corners(26, 16, 34, 24)}))`;
    const given = (layers: string) =>
      on(OUTLINE, STACKUP, hole("H1", "30 20", 3.3), track("A", "9 0", "9 9"), kept(layers)).said(304);
    expect([given("*.Cu"), given("F&B.Cu")], "on a board that KiCad has given inner layers").toEqual([
      [],
      [
        'info H1: H1 (M3): its keepout leaves In1.Cu and In2.Cu open to pours; draw one of r 3.5 mm on every copper layer. Call pcb_edit keepout {id: "h1_keepout", circle: {at: [30, 20], r: 3.5}}.',
      ],
    ]);
    expect(near("+5V")).toEqual(["warning H1: H1 (M3): +5V on F.Cu lies under its screw's head (r 3 mm)."]);
    // One ground under the head is accepted, two different ones are not, since the screw could
    // join them there.
    const grounds = [track("GND", "32 0", "32 40"), track("GNDA", "28 0", "28 40")];
    const joined = "warning H1: H1 (M3): GND and GNDA lie under its screw's head (r 3 mm).";
    expect(on(OUTLINE, hole("H1", "30 20", 3.3), ...grounds).said(304)).toEqual([joined]);

    const board = boardOf(OUTLINE, hole("H1", "30 20", 3.3), ...grounds, track("+5V", "30 0", "30 40"));
    // Waives the meeting of the two grounds by their names. With +5V under the same head, the
    // grounds drop out of the text and the rest is still told. The single undefined at the end
    // means one hit that no waiver covers, where an empty list would mean no hit.
    const star = item<LayoutDecision>({
      id: "LD-1",
      kind: "waiver",
      rule: "LW-304",
      target: "H1",
      names: ["GND/GNDA"],
    });
    const { said, hits } = check("edges", { board }, { decisions: [star] });
    expect(said(304), "the grounds may meet there").toEqual([
      "warning H1: H1 (M3): +5V on F.Cu lies under its screw's head (r 3 mm).",
    ]);
    expect(hits.flatMap((hit) => (hit.rule === "LW-304" ? waiversIn({ decisions: [star] })(hit) : []))).toEqual([
      undefined,
    ]);
  });

  it("keep an antenna's keepout free, also of a track that runs right across it", () => {
    const keepout = `(zone (layer "F.Cu") (keepout (tracks not_allowed) (vias not_allowed)) (polygon ${corners(10, 0, 20, 5)}))`;
    const antenna = part("AE1", "15 2", ["RF", "0 0"]).replace(/\)$/, ` ${keepout})`);
    // A runs from x = 5 to 25 with both ends outside the area, so a look at end points would miss
    // it. B is within the area but on B.Cu, where this keepout does not hold. The via goes through
    // the layers and counts.
    const copper = [track("A", "5 3", "25 3"), track("B", "12 1", "14 1", { layer: "B.Cu" }), via("GND", "11 1")];
    expect(on(OUTLINE, antenna, ...copper).said(305)).toEqual([
      "error AE1: AE1's antenna keepout holds 2 tracks and vias (A, GND).",
    ]);
  });

  it("keep an antenna's keepout free between the sides that it is drawn on, as KiCad leaves it when a board gets more layers", () => {
    // The keepout names the outer layers alone, and the board has inner ones. A track between them
    // on In1.Cu counts as inside. That pours are not barred there is a warning while nothing is
    // poured, and an error once GND's fill reaches in.
    const keepout = `(zone (layers "F.Cu" "B.Cu") (keepout (tracks not_allowed) (vias not_allowed) (copperpour not_allowed)) (polygon ${corners(10, 0, 20, 5)}))`;
    const antenna = part("AE1", "15 2", ["RF", "0 0"]).replace(/\)$/, ` ${keepout})`);
    const said = (...items: string[]) => on(OUTLINE, STACKUP, antenna, ...items).said(305);
    expect(said(track("A", "5 3", "25 3", { layer: "In1.Cu" }))).toEqual([
      "error AE1: AE1's antenna keepout holds 1 track or via (A).",
    ]);
    const call = 'Call pcb_edit keepout {id: "ae1_keepout", polygon: [[10, 0], [20, 0], [20, 5], [10, 5]]}.';
    expect(said(), "before planes are poured").toEqual([
      `warning AE1: AE1's antenna keepout is drawn on F.Cu and B.Cu only, and leaves In1.Cu and In2.Cu open to pours. ${call}`,
    ]);
    expect(
      said(`(zone (layers "*.Cu") (keepout (copperpour not_allowed)) (polygon ${corners(10, 0, 20, 5)}))`),
    ).toEqual([]);
    expect(said(filled("GND", "In1.Cu", "plane", 0, 0, 40, 30))).toEqual([
      `error AE1: AE1's antenna keepout is drawn on F.Cu and B.Cu only, and has in it GND's pour on In1.Cu. ${call}`,
    ]);
    // Its feed may pass.
    const fed = antenna.replace("(tracks not_allowed)", "(tracks allowed)");
    // This footprint lets tracks in, so the area that is proposed bars vias and pours alone; one
    // that barred tracks too would shut out the feed.
    const { said: told } = on(OUTLINE, STACKUP, fed, filled("GND", "In1.Cu", "plane", 0, 0, 40, 30));
    expect(told(305)).toEqual([expect.stringContaining("[10, 5]], no: {vias: true, pour: true}}.")]);
  });

  it("keep others' copper off a chip antenna, and out of the rule area that lets its feed in", () => {
    // AE1's pads are at x = 13 and 17, and C1 sits at x = 10 on its feed, inside the rule area
    // that runs from 9 to 20. RF comes in from x = 5, and a ground track leaves from C1's own pad;
    // with the area drawn, neither counts as foreign copper.
    const chip = part("AE1", "15 4", ["RF", "-2 0"], ["", "2 0"]);
    const match = part("C1", "10 4", ["RF", "0.5 0"], ["GND", "-0.5 0"]);
    const area = `(zone (net "") (layers "*.Cu") (keepout (tracks allowed) (vias not_allowed) (copperpour not_allowed)) (polygon ${corners(9, 1, 20, 7)}))`;
    const feed = [track("RF", "5 4", "13 4"), track("GND", "9.5 4", "9.5 9")];
    const beside = track("+3V3", "5 6.5", "25 6.5");
    const said = (...items: string[]) => on(OUTLINE, chip, match, ...feed, ...items).said(305);
    // The +3V3 track at y = 6.5 passes beside the antenna, and is no fault until the area, which
    // reaches to y = 7, takes it in. A pour from y = 0.5 on lies under the antenna, one from y = 9
    // on does not.
    expect(said(beside)).toEqual([
      "skipped: AE1's footprint draws no keepout, and the board has no rule area round it that keeps vias and pours out.",
    ]);
    const under = /^error AE1: AE1, an antenna, has GND poured under it on B\.Cu: that silences it\. Draw /;
    const pour = (top: number) => filled("GND", "B.Cu", "ground", 0.5, top, 59, 39);
    expect(said(pour(0.5))).toEqual([expect.stringMatching(under)]);
    expect(said(pour(9))).toEqual([expect.stringMatching(/^skipped: /)]);
    expect(said(area, pour(9))).toEqual([]);
    expect(said(track("+3V3", "15 1", "15 9"))).toEqual([
      "error AE1: AE1, an antenna, stands over 1 track or via (+3V3).",
    ]);
    expect(said(area)).toEqual([]);
    expect(said(area, beside)).toEqual(["error AE1: AE1's antenna keepout holds 1 track or via (+3V3)."]);
  });

  it("tell of a feed that runs on in its antenna's free room, but of none that leaves by the shortest way", () => {
    const bars = "(tracks allowed) (vias not_allowed) (copperpour not_allowed)";
    // The free room is x 9 to 30 and y 1 to 9, with the antenna's pad at 12, 5 and the chip at 40,
    // 5. A feed that turns down is out after 4 mm and goes round. One that runs straight stays in
    // for about 18 mm, which is told although the area allows tracks.
    const area = `(zone (net "") (layers "*.Cu") (keepout ${bars}) (polygon ${corners(9, 1, 30, 9)}))`;
    const fed = [part("AE1", "12 5", ["RF", "0 0"], ["", "2 0"]), part("U1", "40 5", ["RF", "0 0"])];
    const said = (...feed: string[]) => on(OUTLINE, ...fed, area, ...feed).said(305);
    expect(said(track("RF", "12 5", "12 12"), track("RF", "12 12", "40 12"), track("RF", "40 12", "40 5"))).toEqual([]);
    expect(said(track("RF", "12 5", "40 5"))).toEqual([
      expect.stringMatching(
        /^warning AE1 feed: RF runs 17\.9 mm through the free room of AE1, .* route_step \{nets: \["RF"\]\}/,
      ),
    ]);
  });

  it("know the rule area over a spring antenna, which begins beside its one pad", () => {
    // On the board the courtyard covers x 10 to 31, with the pad at x = 30. The rule area ends at
    // 28.5 and does not hold the pad, yet has to be recognised as this antenna's.
    const coil = '(fp_rect (start -20 -3) (end 1 3) (layer "F.CrtYd"))';
    const spring = part("AE1", "30 5", ["RF", "0 0"]).replace(/\)$/, ` ${coil})`);
    const area = `(zone (net "") (layers "*.Cu") (keepout (tracks allowed) (vias not_allowed) (copperpour not_allowed)) (polygon ${corners(8, 1, 28.5, 10)}))`;
    const chip = part("U1", "36 5", ["RF", "0 0"]);
    const said = (...items: string[]) => on(OUTLINE, spring, chip, track("RF", "30 5", "36 5"), ...items).said(305);
    expect(said()).toEqual([expect.stringMatching(/^skipped: AE1's footprint draws no keepout/)]);
    expect(said(area)).toEqual([]);
    expect(said(area, track("A", "12 0.5", "12 12"))).toEqual([
      "error AE1: AE1's antenna keepout holds 1 track or via (A).",
    ]);
    // x = 28.8 is past the area and short of the pad, but still over the spring, so the hit speaks
    // of the antenna itself and not of its keepout.
    expect(said(area, track("A", "28.8 0.5", "28.8 12")), "also between the pad and the area").toEqual([
      "error AE1: AE1, an antenna, stands over 1 track or via (A).",
    ]);
  });

  it("ask for a keepout round an antenna that its footprint draws in copper, from its pads on", () => {
    // On the board this arm covers x 10 to 15.5 and y 2 to 6.5, and the upper edge of its pads is
    // at y = 5.5. The numbers expected below follow from these.
    const arm = '(fp_poly (pts (xy -5 -4) (xy 0.5 -4) (xy 0.5 0.5) (xy -5 0.5)) (layer "F.Cu") (fill yes))';
    const antenna = part("AE1", "15 6", ["RF", "0 0"], ["GND", "-4 0"]).replace(/\)$/, ` ${arm})`);
    const pour = (top: number) => {
      const fill = corners(0.5, top, 59, 39);
      return `(zone (net "GND") (net_name "GND") (layer "B.Cu") (polygon ${fill}) (filled_polygon (layer "B.Cu") ${fill}))`;
    };
    // The first area adds 5 mm on both sides of the arm, x 5 to 20.5, and goes from the board's
    // top edge down to the pads at 5.5. The one for tracks stops 1 mm earlier, which leaves the
    // feed a way to its pad.
    const op =
      'Call pcb_edit keepout {id: "ae1_keepout", rect: {at: [5, 0], size: [15.5, 5.5]}, no: {vias: true, pour: true}} and keepout {id: "ae1_tracks", rect: {at: [5, 0], size: [15.5, 4.5]}, no: {tracks: true}}';
    const barred = (bottom: number, left = 5) =>
      `(zone (net "") (layers "*.Cu") (keepout (copperpour not_allowed)) (polygon ${corners(left, 0, 21, bottom)}))`;
    const bar = barred(5.5);
    const said = (...items: string[]) => on(OUTLINE, antenna, ...items).said(305);
    expect(said()).toEqual([
      `warning AE1: AE1's footprint draws no keepout for its copper; draw one. ${PRINTED_ANTENNA.text} ${op}; then ${PRINTED_ANTENNA.call}.`,
    ]);
    expect(said(pour(1), track("RF", "15 6", "15 3"), track("A", "5 3", "25 3"))).toEqual([
      `warning AE1: AE1's footprint draws no keepout, and AE1 has GND's pour on B.Cu, 1 track or via in or beside its copper; draw one. ${op}.`,
    ]);
    expect(said(bar, pour(5.5))).toEqual([]);
    // The pads end at y = 6.5 and the ground starts at 8, which is 1.5 mm off and past the limit
    // of 1. The next case has the same pour with a rule area that itself comes down to 8, and
    // nothing is told.
    expect(said(bar, pour(8))).toEqual([
      "warning AE1 ground: AE1 has no ground within 1 mm of its pads along most of its length; pour ground up to them.",
    ]);
    expect(said(barred(8), pour(8))).toEqual([]);
    expect(said(STACKUP, bar.replace("*.Cu", "F&B.Cu"))).toEqual([
      `warning AE1: AE1 lies partly open: the rule area round it is not on In1.Cu and In2.Cu; draw one on every layer. ${op}.`,
    ]);
    expect(said(bar, track("A", "5 3", "25 3"))).toEqual([
      "warning AE1: AE1 has 1 track or via in or beside its copper, within the rule area round it; refill the zones, and lead tracks and vias past it.",
    ]);
    // The area ends 1 mm above the pads and the pour follows it, so there is fill between 4.5 and
    // 5.5 where none should be. The text gives the whole rectangle to extend the area to.
    expect(said(barred(4.5), pour(4.5))).toEqual([
      "warning AE1: AE1 has GND's pour on B.Cu in or beside its copper, past the rule area round it; extend that from 5, 0 to 20.5, 5.5.",
    ]);
    // The second pad loses its number and lies on the arm, 3 mm above the origin. It must not
    // count among the pads that the area starts from, so the proposed call stays the same.
    const wound = part("AE1", "15 6", ["RF", "-2 0"], ["", "-4 -3"]).replace(/\)$/, ` ${arm})`).replace('"2"', '""');
    expect(on(OUTLINE, wound, pour(1)).said(305), "whatever holes it winds through").toEqual([
      expect.stringContaining(op),
    ]);
    // This pour is on the arm's own layer and covers x 0.5 to 9. The rule area begins at 9 where
    // it should begin at 5, and so leaves that strip open.
    const beside = filled("GND", "F.Cu", "beside", 0.5, 0.5, 9, 39);
    expect(said(barred(5.5, 9), beside, pour(5.5))).toEqual([
      expect.stringContaining("GND's pour on F.Cu in or beside"),
    ]);
  });

  it("say of each antenna in the board's copper, whatever keepout it has, that they don't tell how it resonates", () => {
    // A triangle of copper whose width decides the case: 15 mm makes the part an antenna, and 2 mm
    // is no more than the pads of a chip's body.
    const arm = (from: number) => `(fp_poly (pts (xy ${from} -4) (xy 0 -4) (xy 0 0)) (layer "F.Cu") (fill yes))`;
    const drawn = (ref: string, from: number, libId = "L:P") =>
      part(ref, "30 6", ["RF", "0 0"])
        .replace("L:P", libId)
        .replace(/\)$/, ` ${arm(from)})`);
    const bar = `(zone (net "") (layers "*.Cu") (keepout (copperpour not_allowed)) (polygon ${corners(1, 1, 59, 39)}))`;
    const told = (...items: string[]) =>
      ["AE1", "U1", "E1", "RF"].flatMap((name) => on(OUTLINE, bar, ...items).fact(`Antenna ${name}`) ?? []);
    const solve = "no layout rule tells how it resonates on this board; ";
    // The advice depends on whether the antenna's net is routed: before that it is to solve first,
    // and with a track on RF it is to look at the result.
    expect(told(drawn("AE1", -15))).toEqual([expect.stringMatching(`^${solve}solve it before you lay out`)]);
    expect(told(drawn("AE1", -15), track("RF", "30 6", "30 9"))).toEqual([expect.stringMatching(`^${solve}em_result`)]);
    expect(told(drawn("U1", -15, "RF_Antenna:IFA"))).toHaveLength(1);
    // Our own reading tells what is routed, where KiCad could not read the board.
    const problems = [{ check: "drc" as const, text: "DRC failed." }];
    // DRC failed, so whether RF is routed is read from the board itself. With the track alone it
    // counts as routed; with R1's pad on RF and no copper to it, it does not.
    const unread = (...items: string[]) =>
      check("edges", {
        board: boardOf(drawn("AE1", -15), track("RF", "30 6", "30 9"), ...items),
        checks: { findings: [], problems },
      }).fact("Antenna AE1");
    expect(unread()).toContain("em_result");
    expect(unread(part("R1", "30 20", ["RF", "0 0"]))).toContain("solve it before");
    // This footprint has just a pad, and the 20 mm of track that leave it are the antenna.
    expect(told(part("AE1", "30 6", ["RF", "0 0"]), track("RF", "30 6", "30 26"))).toHaveLength(1);
    // The pads of a chip's body, an electrode and a tag's coil
    expect(told(drawn("AE1", -2), drawn("E1", -15))).toEqual([]);
    expect(told(drawn("AE1", -15, "RF_Antenna:NFC"))).toEqual([]);
    // Without an outline no part is at its edge.
    expect(on(drawn("AE1", -15)).said(305)).toEqual(["skipped: No antenna among the edge parts."]);
  });

  it.each<[string, string[]]>([
    ["5.005 5 360", []],
    [
      "6.5 5 180",
      ["J1 is fixed for fit at 5, 5 and has moved 1.5 mm, turned -180°; put it back where the person placed it."],
    ],
  ])("hold a fixed part that stands at %s to its place", (at, expected) => {
    // The fixed place is 5, 5 at 0°. A part 0.005 mm off and turned by 360° still stands there, so
    // tiny offsets and whole turns do not count; at 6.5 it has moved 1.5 mm, and half a turn is
    // told with it.
    const fixed: EdgeItem["fixed"] = { at: [5, 5], rotation: 0, side: "front" };
    expect(fixedHits(boardOf(part("J1", at)), { id: "J1", fixed }).map(({ text }) => text)).toEqual(expected);
  });
});

describe("The review", () => {
  it("tells what the impedance check found and measured", () => {
    const line = (label: string, more: object) => ({ line: { label, ...ohms(90, "diff") }, vias: 2, ...more });
    // A/B is measured and has a finding. C/D is not routed, E is listed in its own gone and so has
    // no pad left, and F has no z because its pieces are too short, with a verdict in its place.
    // The cast lets the report leave out fields.
    const report = {
      findings: [{ line: "A/B", severity: "warning", text: "Off target.", at: null }],
      lines: [
        line("A/B", { z: [88.04, 101], coupled: 12.5, sections: [{}, {}], skew: { mm: 0.2 } }),
        line("C/D", { status: "unrouted" }),
        line("E", { status: "unrouted", gone: ["E"] }),
        line("F", {
          z: null,
          sections: [{}],
          verdict: { holds: true, why: "with 1 mm at about 65 Ω little comes back" },
        }),
      ],
    } as unknown as ImpedanceReport;
    const plan = planOf({ classes: [row("usb", "diff", [], ohms(90, "diff"))] });
    const result = checkPhase("review", factsOf({ board: boardOf() }), plan, [], report);
    expect(saidBy("LW-704", result)).toEqual([
      "warning A/B: Off target.",
      "skipped: C/D is not routed.",
      "skipped: E is not measured: no pad has E.",
    ]);
    // 88.04 and 101 are written with one decimal each. Lines without a measurement keep their
    // place and their target, so that none drops out of sight.
    expect(result.facts.filter(({ label }) => label.startsWith("Impedance")).map(({ value }) => value)).toEqual([
      "88.0–101.0 Ω over 12.5 mm coupled (target 90 Ω ±10%); 2 sections, 2 vias, skew 0.2 mm",
      "not routed (target 90 Ω ±10%)",
      "not measured: no pad has E (target 90 Ω ±10%)",
      "only short pieces by its pads (target 90 Ω ±10%); with 1 mm at about 65 Ω little comes back; 1 section, 2 vias",
    ]);
  });

  it("tells a line's faults once, and none that the routing rules tell", () => {
    const found = (line: string, text: string, severity = "error") => ({ line, text, severity, at: null });
    // Shared by the calls of said below and changed between them, as decisions is, so the steps of
    // this test depend on their order.
    const findings: object[] = [
      found("A", "Late."),
      found("RF", "Void 1."),
      found("RF", "Void 2."),
      found("RF", "Stub.", "info"),
    ];
    const report = { findings, lines: [] } as unknown as ImpedanceReport;
    let decisions: LayoutDecision[] = [];
    const said = (...items: string[]) => {
      const plan = planOf({ classes: [row("rf", "rf", ["RF"], ohms(50))], decisions });
      return saidBy("LW-704", checkPhase("review", factsOf({ board: boardOf(...items) }), plan, [], report));
    };
    // The two errors on RF become one hit, the first text with a count of the rest. The info gets
    // a target of its own, RF notes, and is not counted among them.
    expect(said()).toEqual(["error A: Late.", "info RF notes: Stub.", "error RF: Void 1. 1 more fault on this line."]);
    // A track on RF with no plane under it is a matter for the routing rule, so the errors here
    // become a skip that points there. A has no such track and keeps its error.
    expect(said(track("RF", "0 0", "9 0")), "over no plane").toEqual([
      "error A: Late.",
      "info RF notes: Stub.",
      "skipped: RF has 2 errors, which Routing counts (LW-602).",
    ]);
    // This waiver is for the routing rule. The review then has to say that the errors are waived
    // there, and by which decision, and must not bring them up again.
    decisions = [
      item<LayoutDecision>({ id: "LD-1", kind: "waiver", rule: "LW-602", target: "RF", names: ["reference"] }),
    ];
    expect(said(track("RF", "0 0", "9 0"))).toContain("skipped: RF has 2 errors, waived in Routing (LW-602, LD-1).");
    // They tell apart what lies by a line's pads.
    findings.push({ ...found("RF", "Cut.", "warning"), fault: "cut-by-pads" });
    // A fault that is marked as lying by the pads is still told here, beside the skip for the
    // other two.
    expect(said(track("RF", "0 0", "9 0"))).toEqual(
      expect.arrayContaining(["skipped: RF has 2 errors, waived in Routing (LW-602, LD-1).", "warning RF: Cut."]),
    );
    findings.pop();
    decisions = [];
    // The routing rules say nothing of an antenna that is drawn in tracks.
    const plane = filled("GND", "In1.Cu", "plane", -10, -10, 10, 10);
    // L1's pad is the one pad on RF, and the track ends free at x = 20, past the plane's end at
    // 10. Since routing is silent on such a net, the review has to tell its faults itself.
    const antenna = [part("L1", "0 0", ["RF", "0 0", 0.5]), track("RF", "0 0", "20 0")];
    expect(said(plane, ...antenna)).toContain("error RF: Void 1. 1 more fault on this line.");
  });

  it("counts what KiCad finds and nobody excluded, and holds the board to the fab's minimums", () => {
    // Of four DRC findings the exclusion does not count, which leaves 2 drill and 1 clearance.
    // Seven nets are open, of which the text names six and adds +1; D[0] has brackets of its own
    // within the brackets of the item's text. The MPN field is empty on both sides, so parity
    // stays at 0.
    const findings = [
      ...["clearance", "drill", "drill"].map((type) => finding("drc", type)),
      finding("drc", "short", [], { severity: "exclusion" }),
      ...["D[0]", ..."ABCDEF"].map((net) =>
        finding("unconnected", "unconnected_items", [`Pad 1 [${net}] of U1`, `Track [${net}]`]),
      ),
      finding("parity", "field", [], { description: "Field 'MPN' differs (PCB: '~', Schematic: '')" }),
    ];
    // The track has 0.08 mm where 0.09 is the least. The via becomes 0.35 mm with a drill of 0.3,
    // both large enough, but its ring is (0.35 - 0.3) / 2 = 0.025 mm, under 0.05. Of U2's holes,
    // 0.2 mm passes and 0.1 does not. VIN reaches a pin of J1 and can be probed there, VCC cannot.
    const board = boardOf(
      part("U1", "0 0", ["VCC", "0 0"], ["VIN", "2 0"]),
      part("J1", "9 0", ["VIN", "0 0"]),
      track("A", "0 0", "1 0", { width: 0.08 }),
      via("A", "1 0").replace("0.6", "0.35"),
      part("U2", "20 0", ["GND", "0 0", 0.5, thermalHole(0.2)], ["GND", "1 0", 0.5, thermalHole(0.1)]),
    );
    const classes = [row("rails", "power", ["VCC", "VIN"]), row("rf", "rf", [], ohms(50))];
    const { said, fact } = check("review", { board, checks: { findings, problems: [] } }, { classes });
    expect(said(701, 702, 703, 704, 705, 706)).toEqual([
      "error board: DRC: 3 errors (2 drill, 1 clearance).",
      "error board: 7 unconnected items (D[0], A, B, C, D, E +1).",
      "skipped: The impedance check did not run.",
      "info VCC: VCC has no test point, connector pin or through-hole pad to probe.",
      "error tracks: The narrowest track is 0.08 mm; JLCPCB's minimum is 0.09 mm on multilayer boards.",
      "error vias: 1 via under 0.25 mm, drilled under 0.15 mm or with a ring under 0.05 mm (JLCPCB’s smallest via is 0.25/0.15 mm).",
      "error holes: 1 hole in the footprints of U2 drilled under 0.15 mm (JLCPCB’s smallest drill).",
    ]);
    expect(fact("DRC")).toBe("3 errors, 7 unconnected, 0 parity");
    expect(fact("Fab minimums")).toBe("track 0.08 mm; vias 0.35/0.3; footprints' holes from 0.1 mm");
  });

  it("has only typical figures while no fab is chosen", () => {
    // With no particular fab the figures are typical ones, so what falls short is a warning and
    // not an error. The via has a drill of 0.2 mm in 0.6 mm of copper: its ring of 0.2 is wide
    // enough, and the drill is what falls short of 0.3.
    const facts = {
      board: boardOf(
        track("A", "0 0", "1 0", { width: 0.1 }),
        via("A", "1 0").replace("0.3)", "0.2)"),
        ...["U1", "U2"].map((ref) => part(ref, "9 0", ["GND", "0 0", 0.5, thermalHole(0.2)])),
      ),
      fab: fabOf(),
      copperEdge: 0,
    };
    expect([check("review", facts).said(706), check("edges", facts).said(303)].flat()).toEqual([
      "warning minimums: The narrowest track is 0.1 mm; 1 via under 0.6 mm, drilled under 0.3 mm or with a ring under 0.15 mm; 2 holes in the footprints of U1, U2 drilled under 0.3 mm. No particular fab is chosen; typical is 0.15 mm, 0.6/0.3 mm, a drill of 0.3 mm.",
      "warning board: The copper-to-edge rule is 0 mm. No particular fab is chosen; typical is 0.3 mm to a routed edge (0.5 mm to a V-cut). Set it in Board Setup › Constraints.",
    ]);
  });

  it.each([
    [0.2, "info", " The board's net classes keep 0.2 mm, unless a pad or a custom rule allows less."],
    [0.05, "error", ""],
  ])(
    "blocks on KiCad's default minimum clearance only if a class of %s mm is too fine",
    (clearance, severity, more) => {
      // The board's own minimum is 0 mm in both cases, so the finest class decides: of 0.3 and 0.2
      // that is 0.2, above the fab's 0.09, and an info remains; 0.05 is below it and gives an
      // error.
      const classes = [0.3, clearance].map((clearance) => ({ name: `${clearance}`, clearance }));
      const project = { board: { design_settings: { rules: { min_clearance: 0 } } }, net_settings: { classes } };
      expect(check("review", { board: boardOf(), boardRules: boardRules(project) }).said(706)).toEqual([
        `${severity} clearance: The board's minimum clearance is 0 mm; JLCPCB spaces 0.09 mm or more.${more}`,
      ]);
    },
  );
});
