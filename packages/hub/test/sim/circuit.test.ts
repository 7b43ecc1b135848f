// From KiCad's SPICE netlist to a bench's deck, and what is said of each part's model.

import { writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { withBeads } from "@gavrovesk/hub/sim/bead";
import { lacks } from "@gavrovesk/hub/sim/bench/lacks";
import { netFinder } from "@gavrovesk/hub/sim/bench/nets";
import { probeVectors } from "@gavrovesk/hub/sim/bench/probes";
import { proven } from "@gavrovesk/hub/sim/bench/proof";
import { exclusions, resolve } from "@gavrovesk/hub/sim/bench/resolve";
import type { Rig } from "@gavrovesk/hub/sim/bench/rig";
import { benchReads, engineWarnings } from "@gavrovesk/hub/sim/bench/run";
import { suppliesOf, supplyVolts, unpowered } from "@gavrovesk/hub/sim/bench/supply";
import { undriven } from "@gavrovesk/hub/sim/bench/undriven";
import { frequenciesOf, isClearValue, sourceValue, valueWords, withDc } from "@gavrovesk/hub/sim/bench/values";
import { writeDeck } from "@gavrovesk/hub/sim/bench/write";
import { modelHealth } from "@gavrovesk/hub/sim/health";
import { applySimOps, emptySim } from "@gavrovesk/hub/sim/model";
import { asDrawn, faultText, modelFinder } from "@gavrovesk/hub/sim/models";
import { genericParts, readCircuit, strayNodes } from "@gavrovesk/hub/sim/spice/circuit";
import { nodeTokens, readDeck } from "@gavrovesk/hub/sim/spice/deck";
import { planModelPins, withBulk } from "@gavrovesk/hub/sim/vendor/pins";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { unfittedBy } from "@gavrovesk/protocol/partvalue";
import type { BenchFields } from "@gavrovesk/protocol/sim/document";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import { expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

/**
 * Each card stands for one case that the tests lean on. /A and /a differ in case alone, which
 * ngspice does not tell apart; 4.7M is 4.7 milliohms to SPICE; “open” is no number; J1 __J1 has a
 * placeholder instead of nodes, as a part without a model has; and the .control section holds a
 * command that must not reach a deck.
 */
const SPICE = `.title Amp
.model __D1 D
.model __Q1 VDMOS NCHAN
.model __RV1 potentiometer(r=10k)
.tran 1u 1m
.control
shell date
.endc
R1 /A /a 10k 1%
R2 /a GND 4.7M
R3 /A GND open
C1 /A GND 1u
L1 /A Net-_U1-EN/UV_ 22m
D1 /A GND __D1
MQ1 /A /a GND __Q1
XU1 /A Net-_U1-EN/UV_ amp params: gain=2
J1 __J1
B1 /a GND V=2*v(/A,GND)
ARV1 /A /a GND __RV1
AU2 [/A] [/a] __U2
.end`;

/**
 * The values here are what the schematic draws, while SPICE holds what KiCad wrote, and tests
 * compare the two: L1 is drawn as a bead but written as 22m. C1 is not fitted, H1 stands here and
 * not in SPICE, and two nets end in S so that the short name “S” is ambiguous. Changing an entry
 * shifts the expected lists of several tests.
 */
const netlist: Netlist = {
  parts: "R1 R2 R3 C1 L1 D1 Q1 U1 U2 J1 RV1 H1 #PWR1".split(" ").map((ref) => ({
    ref,
    value: { R2: "4.7M", L1: "600R@100MHz", D1: "1N4148" }[ref] ?? "",
    footprint: "",
    sheet: "amp.kicad_sch",
    fields: Object.fromEntries(ref === "U1" ? [["Sim.Library", "far/amp.lib"]] : []),
    ...(ref === "C1" && { dnp: true }),
  })),
  nets: ["/A", "/a", "/GND", "Net-(U1-EN{slash}UV)", "/x/S", "/y/S"].map((name) => ({
    name,
    netClass: null,
    nodes: [],
  })),
};
/**
 * Read once and shared by the tests below, which spread design and replace single fields instead
 * of changing this object, so no test depends on the order in which they run.
 */
const circuit = readCircuit(SPICE, netlist);
/**
 * The file defines AMP while XU1 calls amp. The deck test expects no errors from that pair, so the
 * difference in case must not count as a model that is not there.
 */
const files = [{ card: ".include far/amp.lib", path: "/p/far/amp.lib", defines: ["AMP"], fault: null }];
const design = { circuit, netlist, files, errors: [], beside: [] };

/**
 * Takes a bench from its fields to its deck. The fields go through applySimOps like an edit to a
 * real document, then resolve ties them to the design, and lacks, writeDeck and exclusions each
 * read that one resolved bench. vary is one step of a sweep. The returned “of” is the resolved
 * bench, not the design that the parameter of the same name holds.
 */
function render(fields: Partial<BenchFields>, vary: { target: string; value: string } | null = null, of = design) {
  // The line break in the name is deliberate. Copied as it is into the deck's title, it would put
  // .control on a line of its own, where ngspice would take it for a card; the deck test expects
  // it folded into “One .control”.
  const op = { op: "add", bench: { name: "One\n.control", analysis: { kind: "op" }, ...fields } };
  const made = applySimOps(emptySim(), [op], { rev: 1, at: 0, by: { kind: "person" } });
  // A refused edit ends the test with the refusal's own text. expect.fail throws, so below this
  // line there is a bench for certain.
  const bench = made.ok ? made.doc.benches[0]! : expect.fail(refusalToAgent(made.error));
  const resolved = resolve(of, bench, { vary });
  return { ...lacks(resolved), text: writeDeck(resolved), excluded: exclusions(resolved), of: resolved };
}

// The count is of words that are nodes, and the kind of element decides how many can be. An E with
// value={…} has 2 and one with a controlling pair has 4; a Q has 3 or 4, depending on whether a
// substrate stands before the model. Undefined means that the nodes can't be told by place, as
// with XSPICE's brackets and NULL ports, which is not the same as the 0 of “X1 opamp”.
it.each([
  ["E1 out 0 value={v(in) * 2}", 2],
  ["E1 out 0 in 0 2 ; gain", 4],
  ["Q1 c b e npn area=2", 3],
  ["Q1 c b e s\n* between\n+ npn", 4],
  ["M1 d g s b nmos", 4],
  ["M1 d g s IRF540N m=2", 3],
  ["X1 opamp", 0],
  ["A1 a b c pot", 3],
  ["A1 [in] out adc", undefined],
  ["A1 d clk NULL NULL q NULL flop", undefined],
])("finds the nodes of %j", (text, count) => {
  // Only npn is handed over as a known model. The transistor rows can be told apart by it, while
  // the M rows must come out right although their models are not in the set.
  expect(nodeTokens(readDeck(text).cards[0]!, new Set(["npn"]))?.length).toBe(count);
});

// KiCad drops or replaces markup when it writes a net into SPICE: /V_{CC} turns into /VCC, /a[1]b
// into /a_1_b, and /gnd loses its slash. The reader has to go the other way by comparing with the
// netlist's names, since the written form alone does not say what was dropped.
it("finds the nets behind the nodes as KiCad 9 and 10 write them, and names the others", () => {
  const names = ["/V_{CC}", "/x^{2}", "/a[1]b", "/a~b", "/R~{W}_{n}", "/gnd"];
  const nets = names.map((name) => ({ name, netClass: null, nodes: [] }));
  const read = readCircuit("XU1 /VCC /x2 /a_1_b /a_b /R_Wn gnd /_NO_NET_ NC-U1-0 amp", { ...netlist, nets });
  expect(read.parts[0]!.nodes.slice(0, names.length)).toEqual(names);
  // NC-U1-0 is KiCad's node for an unconnected pin and belongs to no net by right, so it is not
  // reported. /_NO_NET_ looks like a net's name and matches none, so it is.
  expect(strayNodes(read)).toEqual(["/_NO_NET_"]);
});

// A comma also separates the two nets of a difference. Cut at its first comma, “/3,3V, /A” would
// give “/3” and “3V, /A”, and neither is a net; the cut has to be the one that leaves real names
// on both sides.
it.each([
  ["V(/3,3V)", "v(/3,3V)"],
  ["V(/3,3V, /A)", "v(/3,3V) v(/A)"],
  ["V(/A,/3,3V)", "v(/A) v(/3,3V)"],
])("finds the nets of %s, one of which has a comma in its name", (probe, vectors) => {
  // Stands in for the net finder with its two outcomes: a name for a net that exists, an object
  // with a reason for one that doesn't. The probe reader can try a cut and drop it when a reason
  // comes back.
  const node = (text: string) => (["/3,3V", "/A"].includes(text) ? text : { reason: "No net" });
  expect(probeVectors(probe, { node, element: () => undefined })).toMatchObject({ vectors: vectors.split(" ") });
});

// The false says that the part is not marked as unfitted, so “DNP” in the value has to do it by
// itself. The reason given is the same as for C1, which carries the mark.
it("leaves a part out that is not fitted by its value alone", () => {
  const unfitted = unfittedBy(false, "10k DNP");
  const parts = netlist.parts.map((part) => (part.ref === "R1" ? { ...part, ...unfitted } : part));
  const { excluded } = render({}, null, { ...design, netlist: { ...netlist, parts } });
  expect(excluded).toContainEqual({ ref: "R1", why: "do not populate" });
});

// /A and /a become n_a and n_a_2, so the expected card also shows that the reference is the second
// net and was not merged with the first.
it("measures noise against the bench's reference", () => {
  const sweep = { sweep: "dec", points: 1, start: "1", stop: "10" } as const;
  const { text } = render({
    elements: [{ id: "VIN", kind: "V", pos: "A", neg: "0", value: "ac 1" }],
    analysis: { kind: "noise", output: "/A", reference: "/a", source: "VIN", ...sweep },
  });
  expect(text).toContain(".noise v(n_a,n_a_2) VIN");
});

// /CV and /IN both lead to an input of U1. On /CV there is a capacitor besides, which the deck
// contains, so what sets that net is U1's own model. On /IN there is only J1, which has no model
// and is left out, so nothing in the deck reaches it.
it("finds the nets that nothing drives, but for an input that only its own model can set", () => {
  const pins = { "/VCC": ["U1 power_in"], "/CV": ["U1 input", "C1 passive"], "/IN": ["U1 input", "J1 passive"] };
  // Each entry is a reference of two characters, a blank and the pin's type, cut at fixed places.
  // A longer reference such as U10 would spill into the type.
  const nets = Object.entries(pins).map(([name, nodes]) => ({
    ...{ name, netClass: null },
    nodes: nodes.map((node, i) => ({ ref: node.slice(0, 2), pin: String(i), fn: null, type: node.slice(3) })),
  }));
  const timer = { ...netlist, nets };
  const read = readCircuit("V1 /VCC GND 5\nXU1 GND /CV /IN /VCC amp\nC1 /CV GND 10n\nJ1 __J1", timer);
  // C1 is marked as not fitted in the shared netlist, and the dnp option lets it into the bench.
  // Without it /CV would have no more on it than /IN has.
  const { of } = render({ options: { dnp: true } }, null, { ...design, netlist: timer, circuit: read });
  expect(undriven(of, timer)).toEqual(["n_in"]);
});

// The nodes stand in the order +, −, output for each half. In the first row nothing but U1 touches
// /P2, /M2 and /O2, so that half is not in use and its open inputs are no news. In the second row
// the other half has /M1 on its +, which makes its open /M2 worth telling, along with /P1 of the
// first half.
it.each([
  ["the other half of a dual op amp that it uses", "/P1 /M1 /O1 /P2 /M2 /O2", []],
  ["an input of the one that it uses", "/P1 /M1 /O1 /M1 /M2 /O2", ["/P1", "/M2"]],
])("a bench tells of open inputs, but not of %s", (_, nodes, open) => {
  const [pins, names] = [nodes.split(" "), ["+", "-", "", "+", "-", ""]];
  const at = (net: string) =>
    pins.flatMap((pin, i) =>
      pin === net ? { ref: "U1", pin: `${i}`, fn: names[i]!, type: names[i] ? "input" : "output" } : [],
    );
  // The Set matters for the second row, where /M1 stands twice. It must be one net with two of
  // U1's pins, and at() collects both of them.
  const nets = [...new Set(pins)].map((name) => ({ name, netClass: null, nodes: at(name) }));
  const dual = { ...netlist, nets };
  // The source sits on a net that the row does not list as open: /M1 where /P1 is expected among
  // the open ones, /P1 otherwise.
  const driven = open.length > 0 ? "/M1" : "/P1";
  const read = readCircuit(`V1 ${driven} GND 5\nR1 /M1 GND 1k\nR3 /O1 GND 1k\nXU1 ${nodes} amp`, dual);
  const { doubts } = render({}, null, { ...design, netlist: dual, circuit: read });
  // Takes the net's name out of the one kind of doubt that is under test. Other doubts about this
  // bare bench are passed over, so new ones don't break the test.
  const alone = doubts.flatMap((text) => /nothing else in this bench is on (.*)/.exec(text)?.[1] ?? []);
  expect(alone).toEqual(open);
});

// A coupling carries over changes in current and no steady one. V1 drives /P; in a transient L1
// and K1 take that on to /S, but an operating point has nothing that changes, so n_s stays
// undriven there.
it.each([
  ["tran", []],
  ["op", ["n_s"]],
] as const)("a transformer drives what is behind it in a %s analysis", (kind, dead) => {
  const nodes = ["L2", "J1"].map((ref) => ({ ref, pin: "1", fn: null, type: "passive" }));
  // The clones take R1's empty value, empty fields and sheet from the shared netlist, and only
  // their reference is new. That keeps values and Sim fields out of the result; the tests below
  // build their parts the same way.
  const parts = ["V1", "L1", "L2", "K1", "J1"].map((ref) => ({ ...netlist.parts[0]!, ref }));
  const coupled = {
    parts,
    nets: ["/P", "/S"].map((name) => ({ name, netClass: null, nodes: name === "/S" ? nodes : [] })),
  };
  const read = readCircuit("V1 /P GND 5\nL1 /P GND 1m\nL2 /S GND 1m\nK1 L1 L2 0.99\nJ1 __J1", coupled);
  const analysis = kind === "op" ? { kind } : { kind, step: "1u", stop: "1m" };
  const { of } = render({ analysis }, null, { ...design, netlist: coupled, circuit: read });
  expect(undriven(of, coupled)).toEqual(dead);
});

// U1 has no model. I(V1) can't be judged, since U1's supply current is not in it, nor V(/EN),
// which U1's open collector could pull down, nor V(/OUT), which XU2 makes from /EN. V(/VCC) is
// held by V1, and an input on /LED takes nothing that would upset I(R1) or V(/LED).
it("takes no figure for a proof that depends on a part without a model, and doubts one that depends on a default part", () => {
  const pins = { "/VCC": "power_in", "/EN": "open_collector", "/LED": "input" };
  const powered = {
    parts: ["V1", "R1", "R2", "D1", "D2", "U1", "U2"].map((ref) => ({ ...netlist.parts[0]!, ref })),
    nets: ["/VCC", "/EN", "/LED", "/OUT", "/COIL"].map((name) => {
      // A net that pins does not list gets no node of U1, so /OUT depends on U1 solely by way of
      // XU2, which has to be followed from its input to its output.
      const type = pins[name as keyof typeof pins];
      return { name, netClass: null, nodes: type ? [{ ref: "U1", pin: "1", fn: null, type }] : [] };
    }),
  };
  const lines = [
    "V1 /VCC GND 5",
    "R1 /VCC /LED 330",
    "D1 /LED GND __D1",
    // Nothing flows to where a relay is left out.
    "D2 /COIL /LED __D2",
    "R2 /VCC /EN 10k",
    "XU2 /EN /OUT amp",
    "U1 __U1",
  ];
  const read = readCircuit(lines.join("\n"), powered);
  const probes = ["V(/VCC)", "I(V1)", "I(R1)", "V(/LED)", "V(/EN)", "V(/OUT)"];
  // The measure writes the probe's vector with other blanks, “V( /VCC) ” for V(/VCC). The two have
  // to be matched by what they mean; compared as text, no measure would find its net.
  const measures = probes.map((id) => ({
    id,
    of: `${id} `.replace("(", "( "),
    fn: "max" as const,
    value: 0,
    unit: "A",
    text: "0 A",
  }));
  const { of } = render({ probes }, null, { ...design, netlist: powered, circuit: read });
  // The ids follow the order of probes, so c1 is I(V1), c2 is I(R1) and c3 is V(/LED). The
  // expected doubt names c2 and c3, the two results that depend on D1.
  const checks = probes.map((measure, i) => ({ id: `c${i}`, measure, pass: true, text: "0 A (≤ 1 A)" }));
  // D1 and D2 are handed in as parts on ngspice's default model. Only D1 turns up in the doubt:
  // /COIL has no other part on it, so no current can pass through D2 and its model doesn't matter.
  const judged = proven(of, powered, ["D1", "D2"], { measures, checks });
  expect(judged.checks.map(({ pass }) => pass)).toEqual([true, null, true, true, null, null]);
  expect(judged.checks[1]!.text).toBe("0 A (≤ 1 A), not judged: U1 is left out");
  expect(judged.doubts).toEqual(["Passed with ngspice’s default model for D1, not with a model of its own: c2, c3"]);
  // The same checks as failures come back unchanged and without doubts. A default model puts a
  // pass in question here, not a failure; the next two tests show which failures a part without a
  // model does put in question.
  const failed = checks.map((check) => ({ ...check, pass: false }));
  expect(proven(of, powered, ["D1"], { measures, checks: failed })).toEqual({ checks: failed, doubts: [] });
});

// The current from V1 is too small. That says nothing if the part without a model would have
// closed the loop, by itself from /LED to GND or as D1 and D2 in a row by way of /MID: null. With
// R2 from /VCC to GND there is another loop, and with D1 on /LED alone there is none to close, so
// both failures stand.
it.each([
  ["whose way is through a part without a model", { "/LED": ["D1"], GND: ["D1"] }, null],
  ["whose way is through two of them", { "/LED": ["D1"], "/MID": ["D1", "D2"], GND: ["D2"] }, null],
  ["that another part lets through as well", { "/LED": ["D1"], GND: ["D1"] }, false, "R2 /VCC GND 1k"],
  ["that has no way, beside a part without a model that makes none", { "/LED": ["D1"] }, false],
])("a check of a current %s fails, or isn't judged", (_what, pins, pass, more = "") => {
  // The default covers nets that a row does not mention. /VCC is in none of them, so no part
  // without a model is ever placed directly on the source's net.
  const nodesOf = (refs: string[] = []) => refs.map((ref) => ({ ref, pin: "1", fn: null, type: "passive" }));
  const lit = {
    parts: ["V1", "R1", "R2", "D1", "D2"].map((ref) => ({ ...netlist.parts[0]!, ref })),
    nets: ["/VCC", "/LED", "/MID", "GND"].map((name) => {
      return { name, netClass: null, nodes: nodesOf((pins as Record<string, string[]>)[name]) };
    }),
  };
  // The nodes of D1 and D2 come from the netlist alone, since __D1 and __D2 name no nodes. A row
  // that adds nothing leaves a blank line in the circuit, which the reader has to pass over.
  const read = readCircuit(`V1 /VCC GND 5\nR1 /VCC /LED 330\n${more}\nD1 __D1\nD2 __D2`, lit);
  const { of } = render({ probes: ["I(V1)"] }, null, { ...design, netlist: lit, circuit: read });
  const checks = [{ id: "on", measure: "led", pass: false, text: "−10 pA (≥ 5 mA)" }];
  const judged = proven(of, lit, [], { measures: [{ id: "led", of: "I(V1)" }], checks });
  expect(judged.checks[0]!.pass).toBe(pass);
});

// U1 has no model and a pin on /VCC, /SW and GND in each row. The coil gets its current through
// U1's switching and the second row has no other supply for /SW, so their failures prove nothing.
// In the third R1 feeds /SW from /VCC whether U1 is there or not, and the failure stands.
it.each([
  ["a coil and its diode, whose switch", "L1 /VCC /SW 1\nD1 /SW /VCC __D1\nC1 /SW GND 1n", "I(L1)", null],
  ["an output without the regulator that", "C1 /SW GND 1u\nR1 /SW GND 1k", "V(/SW)", null],
  ["a divider that only a chip loads which", "R1 /VCC /SW 1k\nR2 /SW GND 1k", "V(/SW)", false],
])("a check of %s has no model isn't judged, unless something else feeds it", (_what, deck, of, pass) => {
  const node = { ref: "U1", fn: null, type: "passive" };
  // The netlist lists all the parts of the three rows, while the circuit has only those of its own
  // row. U1's type is passive throughout, so the pin's type can't be what tells the rows apart.
  const driven = {
    parts: ["V1", "L1", "D1", "C1", "R1", "R2", "U1"].map((ref) => ({ ...netlist.parts[0]!, ref })),
    nets: ["/VCC", "/SW", "GND"].map((name, i) => ({
      name,
      netClass: null,
      nodes: [{ ...node, pin: `${i}` }],
    })),
  };
  const read = readCircuit(`V1 /VCC GND 5\n${deck}\nU1 __U1`, driven);
  const circuit = render({ probes: [of] }, null, { ...design, netlist: driven, circuit: read }).of;
  const checks = [{ id: "on", measure: "on", pass: false, text: "48 pA (≥ 5 mA)" }];
  expect(proven(circuit, driven, [], { measures: [{ id: "on", of }], checks }).checks[0]!.pass).toBe(pass);
});

/**
 * The base that each row changes in one respect. R9 is drawn on another sheet than the rest and
 * comes last, so the pattern /1k$/ hits R9 alone, while “/OUT 1k” hits R1.
 */
const LOW_PASS = {
  spice: "V1 /IN GND 5\nR1 /IN /OUT 1k\nD1 /OUT GND BAT46\nU1 __U1\nR9 /OUT GND 1k",
  values: { V1: "5", R1: "1k", D1: "BAT46", U1: "AMP", R9: "1k" } as Record<string, string>,
  /** U1's. */
  net: "/FAR",
};

// True means that an earlier result may no longer hold. D1's value counts although its card stays
// the same, since a pass is doubted when the model is of another part than the one drawn. U1
// counts when it joins /OUT, which is measured, and not on /IN, which V1 holds at 5 V whatever
// joins it. U2 counts even though it is on no net, a connector does not.
it.each<[what: string, change: Partial<typeof LOW_PASS>, isRead: boolean]>([
  ["nothing", {}, false],
  ["a part's value", { spice: LOW_PASS.spice.replace("/OUT 1k", "/OUT 2k") }, true],
  ["what a part with a model is", { values: { ...LOW_PASS.values, D1: "1N4007" } }, true],
  ["a part without a model that joins the net in question", { net: "/OUT" }, true],
  ["one that joins a net that a source holds", { net: "/IN" }, false],
  ["one more without a model", { spice: `${LOW_PASS.spice}\nU2 __U2`, values: { ...LOW_PASS.values, U2: "" } }, true],
  ["a connector", { spice: `${LOW_PASS.spice}\nJ1 __J1`, values: { ...LOW_PASS.values, J1: "" } }, false],
  ["a part outside the scope", { spice: LOW_PASS.spice.replace(/1k$/, "2k") }, false],
])("a run is of another design after a change of %s, or not", async (_what, change, isRead) => {
  // A real file, written once before both designs are read. Both see the same path and content, so
  // a difference can come only from the row's change.
  const model = join(scratch("model"), "a.lib");
  writeFileSync(model, ".model BAT46 D");
  const readsOf = async ({ spice, values, net }: typeof LOW_PASS) => {
    const parts = Object.entries(values).map(([ref, value]) => {
      const fields: Record<string, string> = ref === "D1" ? { "Sim.Library": "a.lib", "Sim.Name": "BAT46" } : {};
      return { ref, value, footprint: "", sheet: ref === "R9" ? "far.kicad_sch" : "a.kicad_sch", fields };
    });
    const nets = ["GND", "/IN", "/OUT", "/FAR"].map((name) => {
      const nodes = name === net ? [{ ref: "U1", pin: "1", fn: null, type: "power_in" }] : [];
      return { name, netClass: null, nodes };
    });
    const files = [{ card: `.include "${model}"`, path: model, defines: ["BAT46"], fault: null, sha: "a" }];
    const of = { ...design, netlist: { parts, nets }, circuit: readCircuit(spice, { parts, nets }), files };
    // The scope holds one sheet, which leaves R9 out. The measure and its check on V(/OUT) give
    // the bench a net in question, against which a part without a model can matter or not.
    const { bench } = render(
      {
        scope: { sheets: ["a.kicad_sch"], parts: [] },
        measures: [{ id: "v", of: "V(/OUT)", fn: "final" }],
        checks: [{ id: "c", measure: "v", min: "1" }],
      },
      null,
      of,
    ).of;
    const places = { allowed: [dirname(model)], base: dirname(model) };
    const install = { lib: "", codemodels: [] };
    // The cast switches off the check that these fields make up a whole Rig. Should benchReads
    // come to need another field, this test fails when it runs and not when it is compiled.
    return benchReads({ ...of, places, install, behavior: null } as unknown as Rig, bench);
  };
  // Compared by identity, so benchReads has to resolve to a primitive such as a string. If it
  // returned a new object each time, the rows that expect no difference would fail. The first row
  // changes nothing and guards against a result that varies from call to call.
  expect((await readsOf({ ...LOW_PASS, ...change })) !== (await readsOf(LOW_PASS))).toBe(isRead);
});

it("writes a bench's deck with nodes of its own", () => {
  const rendered = render({
    elements: [{ id: "VIN", kind: "V", pos: "A", neg: "0", value: "DC 5 AC 1" }],
    overrides: [{ ref: "R2", value: "4k7" }],
    exclude: ["D1"],
    analysis: { kind: "ac", sweep: "dec", points: 10, start: "1k5", stop: "1Meg" },
    probes: ["V(/A, /a)", "I(R2)", "I(vin)"],
    options: { temp: "85C" },
  });
  expect(rendered.text).toBe(`* Amp: bench SB-1 One .control
.include far/amp.lib
.model __Q1 VDMOS NCHAN
.model __RV1 potentiometer(r=10k)
L1 n_a n_net_u1_en_slash_uv 22m
MQ1 n_a n_a_2 0 __Q1
R1 n_a n_a_2 10k
R2 ns0_0 0 4.7k
vfsense0_0 n_a_2 ns0_0 dc 0
ARV1 n_a n_a_2 0 __RV1
XU1 n_a n_net_u1_en_slash_uv amp params: gain=2
AU2 [/A] [/a] __U2
B1 n_a_2 0 V=2*v(n_a,0)
VIN n_a 0 dc 5 ac 1
.options rshunt=1e12
.temp 85
.ac dec 10 1.5k 1Meg
.save v(n_a) v(n_a_2) vfsense0_0#branch vin#branch
.end`);
  // The parts stand grouped by reason and not by reference. R3 comes last because its value could
  // not be read, whereas the others were left out without a look at theirs.
  expect(rendered.excluded.map(({ ref, why }) => `${ref} ${why}`)).toEqual([
    "J1 needs no model",
    "H1 needs no model",
    "C1 do not populate",
    "D1 left out by the bench",
    "R3 its value “open” is not a number",
  ]);
  // The lists are compared entry by entry and in length, so a further error or doubt fails this as
  // well. R3 shows up here and among the excluded parts: the one tells what to do, the other just
  // why it is not in the deck.
  expect(rendered).toMatchObject({
    errors: [],
    doubts: [
      "R3 is left out, as its value “open” is not a number; give it one in the bench’s overrides",
      "R2 is 4k7 on this bench, and 4.7M in the design",
      expect.stringMatching(/^U2 is on none of the bench’s nets/),
    ],
  });
});

// JP1 is in the netlist but not in KiCad's SPICE output, and that absence is what it is known by.
// It is named among the excluded parts in both runs, but it is a doubt only in the second, whose
// scope asks for it by name.
it("names the parts that the schematic keeps out of simulations, and doubts a bench that asks for one", () => {
  const jumper = { ...netlist.parts[0]!, ref: "JP1", value: "Jumper", lib: "Jumper:Jumper_2_Open", footprint: "" };
  const of = { ...design, netlist: { ...netlist, parts: [...netlist.parts, jumper] } };
  const why = "excluded from simulation in the schematic";
  // VIN is declared further down. That works because this body runs after the whole module has
  // loaded; a table given to it.each above the declaration could not use it.
  const runs = [[], ["JP1", "R1"]].map((parts) => render({ elements: [VIN], scope: { sheets: [], parts } }, null, of));
  for (const { excluded } of runs) expect(excluded).toContainEqual({ ref: "JP1", why });
  const said = `JP1 is in the bench’s scope, but left out: ${why}`;
  expect(runs.map(({ doubts }) => doubts.includes(said))).toEqual([false, true]);
});

// Both texts must be equal to the last character, so the deck's order has to come from the
// references and not from KiCad. A result that depended on the order would look like one of
// another design after a mere change of order in the netlist.
it("reads one circuit from KiCad's netlist in whatever order that stands", () => {
  const lines = SPICE.replace("J1 __J1", "J1 __J1\nH1 __H1").split("\n");
  const first = lines.findIndex((line) => line.startsWith("R1 "));
  // Only the element cards are turned round. The cards before R1 keep their order, because
  // .control and .endc enclose what is between them, and .end has to stay last.
  const turned = [...lines.slice(0, first), ...lines.slice(first, -1).reverse(), ".end"];
  const [one, other] = [lines, turned].map((each) => {
    const { text, excluded } = render({}, null, { ...design, circuit: readCircuit(each.join("\n"), netlist) });
    return { text, excluded };
  });
  expect(other).toEqual(one);
});

// M9 is not in the netlist at all. It is listed as missing, and not among the loose elements,
// since a card with a placeholder has no nodes and nothing to write into a deck.
it("takes a part that is not on the board, and has no model, for no element", () => {
  expect(readCircuit("M9 __M9", netlist)).toMatchObject({ missing: ["M9"], loose: [] });
});

// Both values are simulated as 10k. A tolerance changes nothing about that, so it goes unsaid,
// whereas NTC means that the resistance varies with temperature, and so the reading is reported
// with what it came from.
it("says how it read a value only where the value tells more than a rating", () => {
  const read = ["10k 1%", "10k NTC"].map((value) => {
    const { of } = render({}, null, { ...design, circuit: readCircuit(`R1 /A GND ${value}`, netlist) });
    const { tail, readAs } = of.elements.find(({ ref }) => ref === "R1")!;
    return [tail, readAs];
  });
  expect(read).toEqual([
    [["10k"], undefined],
    [["10k"], { from: "10k NTC", to: "10k" }],
  ]);
});

// A library's name mixes the amount with a case size, a rating and a tolerance: of
// R1206_10M_1%_0.25W_100PPM just 10M is the resistance. Null is for names that give no sure
// amount: NTC and DNP change what the part is, and 10K_22K offers two. M is mega in a resistor's
// name and small m stays milli, so 10M turns into 10Meg and 5m remains.
it.each([
  ["R1", "R1206_10M_1%_0.25W_100PPM", "10Meg"],
  ["R1", "R2512_5m_1%", "5m"],
  ["C1", "CTEB_2.2UF_35V_10%_254-500X840", "2.2u"],
  ["R1", "NTC_10K_1%", null],
  ["R1", "R0603_10K_DNP", null],
  ["R1", "R0603_10K_22K", null],
])("reads the amount in a library's name for %s, %s: %s", (ref, value, read) => {
  const one = { ...netlist, parts: [{ ...netlist.parts[0]!, ref, value }] };
  const { of } = render({}, null, { ...design, netlist: one, circuit: readCircuit(`${ref} /A GND ${value}`, one) });
  // tail alone is not enough, as it may hold words even where the value could not be read; unread
  // has to be looked at first.
  const { tail, unread } = of.elements.find((element) => element.ref === ref)!;
  expect(unread ? null : tail).toEqual(read && [read]);
});

// The advice carries the part's own value: 4k7 from the schematic becomes r=4k7 in the suggested
// Sim.Params, next to a wiper position to start from.
it("tells how a potentiometer gets a model", () => {
  const part = { ref: "RV1", value: "4k7", footprint: "", sheet: "a.kicad_sch", fields: {} };
  const parts = [{ ...part, lib: "Device:R_Potentiometer_Trim" }];
  const one = { ...design, netlist: { ...netlist, parts }, circuit: readCircuit("RV1 __RV1", { ...netlist, parts }) };
  expect(modelHealth(one).rows[0]!.note).toContain("; a potentiometer has no model without Sim fields");
  expect(render({}, null, one).doubts).toEqual([
    expect.stringContaining("Sim.Params “r=4k7 pos=0.5”"),
    expect.stringMatching(/^The bench has no source, /),
  ]);
});

// The third column is what KiCad writes for the drawn value, and it is where the scale gets lost:
// “10K ohm” turns into “10. K”, and SPICE reads 10 and ignores the rest. “1F” is 1 femtofarad
// because f is a scale, so the advice is 1000m. 1m on a capacitor is no misreading, as milli is
// what SPICE takes it for.
it.each([
  ["R1", "10K ohm", "10. K", "is 10 Ω here; write 10k"],
  ["R1", "1M ohm", "1. M", "is 1 Ω here; write 1Meg"],
  ["C1", "1F", "1F", "is 1 fF here; write 1000m"],
  ["C1", "104", "104", "is 104 F here; write its scale, as in 100n"],
  ["L1", "2R2", "2.2", "is 2.2 H here; write its scale, as in 10u, or 2.2H if so meant"],
  ["R1", "10k 1%", "10k 1%", null],
  ["C1", "4.7uF", "4.7u", null],
  ["C1", "1m", "1m", null],
])("tells of %s with “%s” what SPICE misreads", (ref, value, written, said) => {
  const parts = [{ ref, value, footprint: "", sheet: "a.kicad_sch", fields: {} }];
  const one = { ...design, netlist: { ...netlist, parts } };
  const of = { ...one, circuit: readCircuit(`${ref} /A /a ${written}`, one.netlist) };
  const misread = said && `“${value}” ${said}`;
  expect(render({ elements: [VIN] }, null, of).doubts).toEqual(misread ? [`${ref}: ${misread}`] : []);
  // Where nothing is misread, the expected note is the empty string, which any note contains.
  // Those rows test the problem flag and the empty list of doubts, not the wording.
  expect(modelHealth(of).rows[0]).toMatchObject({
    problem: said !== null,
    note: expect.stringContaining(misread ?? ""),
  });
});

// KiCad names a net without a label after one of its pins, by function (Q2-E) or by number
// (Q2-Pad3), and the name goes once the net gets a label. Both forms lead to pin 3, now on /EMIT.
// Pad4 is no pin of Q2, so there is no hint. The old name is not followed silently: the outcome is
// still a reason, not a net.
it("follows a net that KiCad named after its pin to the name that it has now", () => {
  const nodes = [{ ref: "Q2", pin: "3", fn: "E", type: null }];
  const netOf = netFinder({ nets: [{ name: "/EMIT", netClass: null, nodes }] }, { ground: "GND", elements: [] });
  expect(netOf("Net-(Q2-E)")).toEqual({ reason: "No net named “Net-(Q2-E)”; Q2’s E is on /EMIT now" });
  expect(netOf("Net-(Q2-Pad3)")).toEqual({ reason: expect.stringContaining("; Q2’s pin 3 is on /EMIT now") });
  expect(netOf("Net-(Q2-Pad4)")).toEqual({ reason: "No net named “Net-(Q2-Pad4)”" });
});

// One bench with a mistake in each field, to show that the checks go on after the first. Some
// depend on others: as R9's “coil” is refused, no element makes the node bench:coil, and the probe
// on it fails too. 100m divided by 1n is 100,000,000 steps, which is past the limit of five
// million and gives the last message its number.
it("names every reason why a bench can't run", () => {
  const { errors } = render(
    {
      overrides: ["J1", "D1"].map((ref) => ({ ref, value: "1" })),
      elements: [
        { id: "R1", kind: "R", pos: "/A", neg: "0", value: "1" },
        { id: "V1", kind: "V", pos: "S", neg: "0", value: "1" },
        { id: "V2", kind: "V", pos: "GND", neg: "0", value: "1" },
        { id: "R9", kind: "R", pos: "/A", neg: "coil", value: "1" },
      ],
      analysis: { kind: "tran", step: "1n", stop: "100m" },
      probes: ["I(Q1)", "V(bench:coil)"],
      measures: [{ id: "top", of: "/A", fn: "max" }],
    },
    { target: "R99", value: "1" },
  );
  expect(errors).toEqual([
    "Override J1: J1 is not in this bench (needs no model), so its value would change nothing",
    "Sweep R99: no such part in the circuit",
    "Override D1: only R, C, L and sources take a value here; D1 has its parameters in its Sim fields on the schematic",
    "R1: the design has an element of that name; choose another",
    "V1: pos: “S” names 2 nets: /x/S, /y/S",
    "V2: both ends on one net",
    "R9: neg: No net named “coil”; a node between the bench’s own elements begins with “bench:”",
    "Analysis: more than five million steps: a larger step, or a shorter stop",
    "Probe I(Q1): I(…) is for parts with two terminals; Q1 has 3: probe a part in series with it",
    "Probe V(bench:coil): No net named “bench:coil”",
    "Measure top of /A: write V(net), V(net,net) or I(part)",
    "The run would keep about 100 million values (1 vectors over 100,000,000 steps): fewer probes, a shorter stop or a larger step",
  ]);
});

/**
 * These constants have to stand above the tables that use them, since it.each builds its rows
 * while the module loads. Test bodies further up may use them all the same.
 */
const VIN = { id: "VIN", kind: "V", pos: "/A", neg: "0", value: "5 ac 1" } as const;
const TRAN = { kind: "tran", step: "1u", stop: "1m" } as const;
const AC = { kind: "ac", sweep: "dec", points: 1, start: "1", stop: "1k" } as const;

// The swept value replaces the DC value if it is a number, so “5 ac 1” with 2 becomes “dc 2 ac 1”.
// A value with a waveform replaces the whole source, and its AC part goes with it. In the last two
// rows a sweep would have no effect, as a pulse sets its own levels in a transient and a DC
// analysis sets the source itself, so they are errors.
it.each<[what: string, fields: Partial<BenchFields>, value: string, said: object]>([
  ["its DC value alone", { analysis: AC }, "2", { errors: [], doubts: [], text: expect.stringContaining("dc 2 ac 1") }],
  ["away its AC value", { analysis: AC }, "sin(0 1 1k)", { doubts: [expect.stringMatching(/^No source has an AC/)] }],
  [
    "what a transient does not look at",
    { analysis: TRAN, elements: [{ ...VIN, value: "pulse(0 5)" }] },
    "2",
    { errors: [expect.stringMatching(/^Sweep VIN: in a transient its pulse/)] },
  ],
  [
    "what the analysis sweeps",
    { analysis: { kind: "dc", source: "VIN", start: "0", stop: "1", step: "1" } },
    "2",
    { errors: [expect.stringMatching(/^Sweep VIN: the DC analysis sweeps it already/)] },
  ],
])("a source's sweep changes %s", (_what, fields, value, said) => {
  // R2, R3 and U2 bring doubts of their own from the shared fixture, and the first row expects
  // none. The row's fields are spread last, so the transient's pulse takes the place of the usual
  // VIN.
  expect(render({ elements: [VIN], exclude: ["R2", "R3", "U2"], ...fields }, { target: "VIN", value })).toMatchObject(
    said,
  );
});

// The design has R1 at 10k and L1 at 22m. 10.1k is 1 % off and merely noted, 9k is 10 % off and
// doubted. For L1 the limits are not symmetric: 10m, less than half, is noted, while 40m is
// doubted for being more and 1m for being far too little.
it.each<[ref: string, value: string, doubted: boolean, noted: boolean]>([
  ["R1", "10k", false, false],
  ["R1", "10.1k", false, true],
  ["R1", "9k", true, false],
  // A coil has less when it saturates.
  ["L1", "10m", false, true],
  ["L1", "40m", true, false],
  ["L1", "1m", true, false],
])("tells that %s is %s on a bench where the design has another value", (ref, value, doubted, noted) => {
  const { doubts, notes } = render({ overrides: [{ ref, value }], exclude: ["R3", "U2"] });
  const isTold = (texts: readonly string[]) => texts.some((text) => text.startsWith(`${ref} is ${value} on this`));
  expect([isTold(doubts), isTold(notes)]).toEqual([doubted, noted]);
});

// The unit decides, not the letter. In sin(0 1M 1M) the two are an amplitude and a frequency, and
// the text is doubted once; the check on a gain has “1M” as well and is let through, since a gain
// is in neither Hz nor Ω. The limit on the corner is doubted because the measure behind it gives a
// frequency.
it("doubts every M that is read as milli in Hz or Ω", () => {
  const { doubts } = render({
    scope: { sheets: [], parts: ["R1"] },
    elements: [{ ...VIN, value: "ac 1 sin(0 1M 1M)" }],
    analysis: AC,
    measures: [
      { id: "corner", of: "V(/A)", fn: "f3db", to: "2M" },
      { id: "gain", of: "V(/A)", fn: "gain", at: "1Meg" },
    ],
    checks: [
      { id: "wide", measure: "corner", min: "1MHz" },
      { id: "flat", measure: "gain", min: "1M" },
    ],
  });
  expect(doubts).toEqual([
    "VIN: “1M” is 1 mHz here; write 1Meg",
    "corner to: “2M” is 2 mHz here; write 2Meg",
    "wide min: “1MHz” is 1 mHz here; write 1Meg",
  ]);
});

// A limit has to be in its measure's unit if it names one. “3.3V” fits a voltage, “1m” names no
// unit and is taken in that of the measure, and “15 mA” is right for the current but not for the
// voltage.
it("doubts a limit in another unit than its measure's before anything runs", () => {
  const { doubts } = render({
    scope: { sheets: [], parts: ["R1"] },
    elements: [VIN],
    measures: [
      { id: "out", of: "V(/A)", fn: "max" },
      { id: "draw", of: "I(VIN)", fn: "avg" },
    ],
    checks: [
      { id: "high", measure: "out", max: "15 mA" },
      { id: "low", measure: "out", min: "3.3V" },
      { id: "load", measure: "draw", min: "1m", max: "15 mA" },
    ],
  });
  expect(doubts).toEqual(["high max: “15 mA” is in A, and out in V"]);
});

// U1 has two supply pins, on /A and /a, and GND. If both are at 3.3 V there is nothing between
// them, yet U1 is powered against ground, so every pair of supply nets counts and not just the
// two.
it("calls no part off whose two supplies are alike, and says of which it does not know", async () => {
  const pins = { "/A": ["power_in"], "/a": ["power_in"], "/GND": ["power_in", "passive"] };
  const nets = Object.entries(pins).map(([name, types]) => {
    const nodes = types.map((type, i) => ({ ref: "U1", pin: name + i, fn: null, type }));
    return { name, netClass: null, nodes };
  });
  const shifter = { ...netlist, nets };
  const one = { ...design, netlist: shifter, circuit: readCircuit("XU1 /A /a GND shifter", shifter) };
  const { of } = render({ elements: [VIN, { ...VIN, id: "VIO", pos: "/a" }] }, null, one);
  const supplies = suppliesOf(of);
  // The stub gives the same samples for whichever vector is asked. off(0, -3.3) is a supply that
  // starts at zero and goes negative, and it must count as on: neither the first sample nor the
  // sign may decide.
  const off = async (...volts: number[]) =>
    unpowered(supplies, await supplyVolts(supplies, () => Float64Array.from(volts)));
  expect([await off(3.3), await off(0, -3.3)]).toEqual([[], []]);
  expect(await off(0, 0)).toEqual(["U1 is off: there is no voltage between its supply pins (/A, /a)"]);
  // Undefined means that the run kept no such vector. That must not be taken for zero volts, which
  // would call a powered part off, so the message says that nothing was checked.
  const notKept = await supplyVolts(supplies, () => undefined);
  expect(unpowered(supplies, notKept)).toEqual([expect.stringMatching(/^The supply of U1 was not checked: /)]);
});

// The fourth node is the bulk, and here it is on a node for unconnected pins. The junctions of
// such a model run from the bulk to source and drain, so with the bulk open no diode leads from
// source to drain.
it("tells of a MOSFET without its body diode", () => {
  const of = { ...design, circuit: readCircuit("MQ1 /A /a GND NC-Q1-0 nmos\n.model nmos NMOS", netlist) };
  expect(render({ elements: [VIN] }, null, of).doubts).toEqual([expect.stringMatching(/^Q1 has no body diode/)]);
});

// The filter hangs on VIN next to Q1, on a node of the bench's own. Its output does not depend on
// Q1, so a probe there raises no doubt, even without a bias. Without such a probe Q1 matters, and
// “dc 0” counts as no DC value at all.
it("doubts the gain of transistors without a supply, where it hangs on them", () => {
  const filter = { id: "RF", kind: "R" as const, pos: VIN.pos, neg: "bench:f", value: "1k" };
  const load = { ...filter, id: "CF", kind: "C" as const, pos: "bench:f", neg: "GND", value: "1u" };
  const doubts = (value: string, ...probes: string[]) =>
    render({
      ...{ scope: { sheets: [], parts: ["Q1"] }, exclude: ["B1"], analysis: AC, probes },
      elements: [{ ...VIN, value }, filter, load],
    }).doubts;
  expect(doubts("ac 1", "V(bench:f)")).toEqual([]);
  expect(doubts("dc 0 ac 1 90")).toEqual(["No source has a DC value, so Q1 has no bias. Give the supply one: “dc 5”"]);
  expect(doubts("5 ac 1")).toEqual([]);
});

// D1's first node moves to ns0_0 and the 0 V source joins that to n_a, so the current counts as
// positive when it flows into the part's first terminal.
it("measures the current of any part with two terminals, and tells what stands alone", () => {
  const scope = { sheets: ["far"], parts: ["R2", "D1", "R77"] };
  const far = { ...VIN, pos: "Net-(U1-EN/UV)" };
  const { text, doubts } = render({ scope, analysis: TRAN, probes: ["I(D1)", "V(/y/S)"], elements: [far] });
  expect(text).toContain("D1 ns0_0 0 __D1\nvfsense0_0 n_a ns0_0 dc 0");
  // The scope names a sheet and a part that don't exist. Both are doubts and not errors, so the
  // bench still gets a deck from the parts that were found.
  expect(doubts).toEqual([
    "R2: “4.7M” is 4.7 mΩ here; write 4.7Meg",
    "VIN: nothing else in this bench is on Net-(U1-EN{slash}UV)",
    "V(/y/S): nothing in this bench is on that net",
    "The bench names R77, which the design does not have",
    "The bench’s scope: no part is drawn in a sheet file “far”",
  ]);
});

// A source's value is read into one plain form: 1m5 becomes 1.5m, 3μ becomes 3u, and “5 V” is
// drawn together. Commas may separate numbers, as in pwl(0,0 1m,5), but “1,5” between blanks may
// also be a decimal and is refused. A second line is refused as well, as it would be a card of its
// own in the deck.
it.each([
  ["5 ac 1 90", "dc 5 ac 1 90"],
  ["PULSE (0, 2A, 1m5, 3μ, 2mA)", "pulse(0 2 1.5m 3u 2mA)"],
  ["5 V ac 10 mV", "dc 5V ac 10mV"],
  ["dc 1 pulse 0 5 0 1n ac 1", "dc 1 pulse(0 5 0 1n) ac 1"],
  ["1 2", { reason: expect.stringMatching(/^“2” in “1 2” can’t be read: a source takes a number, dc, /) }],
  ["1\n.control", { reason: "one line only" }],
  ["dc 1,5", { reason: "dc takes a number" }],
  ["pwl(0,0 1m,5)", "pwl(0 0 1m 5)"],
  ["sin(0 1,5 1k)", { reason: "“1,5” in sin(…): write decimals with a point, and blanks between numbers" }],
  ["sin(0,5 1,5 1,5k)", { reason: "“0,5” in sin(…): write decimals with a point, and blanks between numbers" }],
  ["pwl(0 0 1m)", { reason: "pwl(…) takes time, value pairs" }],
  ["sin(0 1 (2))", { reason: "“sin(0 1 (2))” is not a source value" }],
])("reads the source %j", (text, value) => {
  expect(sourceValue(text)).toEqual(value);
});

// A sine takes offset, amplitude and frequency in that order, so the frequency is the third
// number. The result keeps the text “1M” unread, as the doubt about milli needs to quote it.
it("finds the frequencies of a source with and without brackets", () => {
  expect(["sin(0 1 1M)", "dc 0 sin 0 1 1M"].map(frequenciesOf)).toEqual([["1M"], ["1M"]]);
});

// ngspice spreads this warning over two lines of stderr, and the first one does not say what is
// wrong, so they are joined. The failed gmin stepping is a stage in the search for an operating
// point, not a word about a model, and stays out, like what comes from stdout.
it("takes ngspice's warning of a model with the lines that say what it is", () => {
  const said = [
    "stderr Warning: Model issue on line 56 :",
    "stderr unrecognized parameter (bvbe) - ignored",
    "stdout x",
    "stderr Warning: True gmin stepping failed",
  ];
  expect(engineWarnings(said)).toEqual(["Model issue on line 56 : unrecognized parameter (bvbe) - ignored"]);
});

// Both files define OPAMP, the part asks for the one in b.lib, and the first file in the list
// wins. With a.lib first the part runs with the wrong one; with the order turned round there is
// nothing to tell. The differing sha marks the two files as different in content.
it("tells of a part that runs with another maker's model of the same name", () => {
  const part = { ref: "U1", value: "", footprint: "", sheet: "a.kicad_sch" };
  const one: Netlist = { nets: [], parts: [{ ...part, fields: { "Sim.Library": "b.lib", "Sim.Name": "OPAMP" } }] };
  const libs = ["a", "b"].map((sha) => ({ card: "", path: `/p/${sha}.lib`, defines: ["OPAMP"], fault: null, sha }));
  const circuit = readCircuit("XU1 a b OPAMP", one);
  const doubtWith = (files: typeof libs) =>
    modelFinder({ ...design, circuit, netlist: one, files })("U1")!.doubt?.split(",")[0];
  expect(doubtWith(libs)).toBe("runs with a.lib’s OPAMP");
  expect(doubtWith(libs.toReversed())).toBeUndefined();
});

// Names are compared loosely on purpose. MMBT3904 and Q2N3904 share their number, and TL072 and
// TL071 differ in the last digit, so they pass. “LED red” and “12V” don't name a part at all, so
// nothing can contradict the model. Only 1N4007 beside BAT46 is plainly another part.
it.each([
  ["1N4007", "BAT46", true],
  ["MMBT3904", "Q2N3904", false],
  ["TL072", "TL071", false],
  ["LED red", "LTST190", false],
  ["12V", "BZX84C12", false],
])(
  "doubts a result where another part has taken the place of the one that its model is of: %s, %s",
  (value, name, told) => {
    const fields = { "Sim.Library": "a.lib", "Sim.Name": name };
    const one: Netlist = { ...netlist, parts: [{ ref: "D1", value, footprint: "", sheet: "a.kicad_sch", fields }] };
    const files = [{ card: "", path: "/p/a.lib", defines: [name], fault: null, sha: "a" }];
    const of = { ...design, circuit: readCircuit(`D1 /A GND ${name}`, one), netlist: one, files };
    const measures = [{ id: "v", of: "V(/A)", value: 1, unit: "V", text: "1 V", fn: "final" as const }];
    const checks = [{ id: "c", measure: "v", pass: true, text: "1 V" }];
    const source = { ...VIN, id: "IIN", kind: "I" } as const;
    const { of: circuit } = render({ elements: [source], probes: ["V(/A)"] }, null, of);
    expect(proven(circuit, one, [], { measures, checks }).doubts).toEqual(
      told ? [`Passed with the model ${name.toLowerCase()} for D1, which is ${value}: c`] : [],
    );
  },
);

// The circuit is written from the Sim fields, so those are what runs, and the drawn value is what
// they are compared with. 1M on a resistor means mega to a person, so it equals 1Meg. 6u for a
// drawn 10u is let pass, while 100 for 10k is not.
it.each([
  ["R1", "10k", "100", "R1 is 100 by its Sim fields, and drawn as 10k: correct one of them"],
  ["R1", "1M", "1Meg", undefined],
  ["C1", "10u 16V", "6u", undefined],
])("doubts a result where %s was drawn anew as %s, and its Sim fields say %s", (ref, value, written, doubt) => {
  const parts = [{ ref, value, footprint: "", sheet: "a.kicad_sch", fields: { "Sim.Params": written } }];
  const of = { ...design, netlist: { ...netlist, parts } };
  const { doubts } = render({ elements: [VIN] }, null, {
    ...of,
    circuit: readCircuit(`${ref} /A /a ${written}`, of.netlist),
  });
  expect(doubts).toEqual(doubt ? [doubt] : []);
});

// The old DC value can be a number or an expression in braces with blanks inside, after dc, after
// dc= or with no word before it. It has to be cut out whole, as a cut at the first blank of {2 *
// vcc} would leave half of it. What follows stays as it was typed, which is why AC keeps its
// capitals.
it.each([
  ["DC {vcc} AC 1", "dc 3 AC 1"],
  ["{2 * vcc} ac 1", "dc 3 ac 1"],
  ["dc=5 sin(0 1 1k)", "dc 3 sin(0 1 1k)"],
])("gives %j another DC value", (source, swept) => {
  expect(withDc(source, "3")).toBe(swept);
});

// A value may be used only if it has one reading. A rating, tolerance, case size or test frequency
// beside the amount does no harm. A range (5/30pF), a multiple (2x100n), a letter foreign to the
// kind (4R7 for a capacitor) or an amount that doesn't come first (100MHz 600R) leaves it open,
// and then no value is better than a guess.
it("runs with no value that may be another than SPICE reads", () => {
  const clear = {
    C: [
      "4n7/50V",
      "100nF/16V",
      "100n,50V",
      "22p±5%",
      "100nF 16V X7R",
      "1uF 25V 10% X5R 0402",
      "3.3pF/NP0",
      "10uF 6V3",
      "1n_0603_50V",
      "10 uF 16V",
      "10u25V",
      "10u6.3V",
      "2p2 ±0.1pF",
    ],
    R: [
      "10k/0.1%",
      "0R05/1W",
      "4k7-1%",
      "100/1W",
      "68 1%",
      "100 Ohm 1W",
      "10k 1/4W",
      "120R@100MHz",
      "10k @ 25C",
      "10k-0603",
      "10 kOhm 1%",
      "R005",
    ],
    L: ["22m", "4u7 2A", "10 uH 2A", "10uH 3A 30mΩ"],
  };
  const unclear = {
    C: [
      "5/30pF",
      "10-100p",
      "5 to 30 pF",
      "5pF-30pF",
      "2x100n",
      "10u x2",
      "10u x 2",
      "4.7/16V",
      "47F/2.7V",
      "10MFD",
      "4R7 50V",
    ],
    R: ["10-100k", "2x10k", "10 MOhm 1%", "10k DNP", "4x1k"],
    L: ["2x10mH", "2R2 3A", "100MHz 600R"],
  };
  // The letter is what decides how a text is read, so the fixed reference R1 serves for capacitors
  // and coils too. The text is split at blanks, as a value arrives in words from a SPICE card.
  const isClear = (letter: string, text: string) =>
    isClearValue(letter, valueWords("R1", letter, text.split(" ")).join(" "));
  // Returns the texts that were judged the wrong way, so a failing run names them, where a plain
  // true or false would not.
  const judged = (values: Record<string, string[]>, is: boolean) =>
    Object.entries(values).flatMap(([letter, texts]) => texts.filter((text) => isClear(letter, text) !== is));
  expect([judged(clear, true), judged(unclear, false)]).toEqual([[], []]);

  // A whole card this time: tc1 = 0.1 stands after the value and has blanks round its equals sign,
  // but the message has to quote “5/30pF” alone.
  const one = { ...netlist, parts: [{ ...netlist.parts[0]!, ref: "C2" }] };
  const trimmer = { ...design, netlist: one, circuit: readCircuit("C2 /A GND 5/30pF tc1 = 0.1", one) };
  expect(modelHealth(trimmer).rows[0]).toMatchObject({ detail: "“5/30pF” not clear", problem: true });
  expect(render({}, null, trimmer).doubts).toContain(
    "C2 is left out, as its value “5/30pF” can’t be read for sure; give it one in the bench’s overrides",
  );
});

// KiCad leaves FB1 and FB2 without a model and writes L1's 120 ohm as if it were an inductance.
// withBeads puts a coil and a resistor side by side for each, with a small wire resistance in
// series. L2 keeps its 1u, as its Sim fields say what it is, and L3 is a plain inductor. FB2 has
// just a part number, from which no impedance can be taken.
it("models the ferrite beads that KiCad leaves out, or takes for inductors of 600 H", () => {
  const values = { FB1: "600R", L1: "120 ohm @100MHz", L2: "600R@100MHz", L3: "22m", FB2: "BLM18PG121" };
  const parts = Object.entries(values).map(([ref, value]) => {
    const fields: Record<string, string> = ref === "L2" ? { "Sim.Params": "l=1u" } : {};
    return { ...{ ref, value, fields, footprint: "", sheet: null }, prefix: ref.slice(0, -1) };
  });
  const pins = (net: string, pin: string) => ({
    ...{ name: net, netClass: null },
    nodes: parts.map(({ ref }) => ({ ref, pin, fn: null, type: "passive" })),
  });
  // The nets are listed with pin 2 first. The bead still has to run from /A to /B, so its ends
  // must come from the pins' numbers and not from the order of the nets.
  const fed = { parts, nets: [pins("/B", "2"), pins("/A", "1")] };
  const spice = "FB1 __FB1\nFB2 __FB2\nL1 /A /B 120 ohm @100MHz\nL2 /A /B 1u\nL3 /A /B 22m";
  const of = { ...design, netlist: fed, circuit: withBeads(readCircuit(spice, fed), fed) };
  // GND is added for the bench alone, which needs a ground for VIN. modelHealth below goes without
  // it, as it looks at parts and not at a bench.
  const ground = { ...fed, nets: [...fed.nets, { name: "GND", netClass: null, nodes: [] }] };
  const { text, doubts } = render({ elements: [VIN], probes: ["I(FB1)"] }, null, { ...of, netlist: ground });
  // The numbers give the rated impedance at 100 MHz. For 600 Ω, 1.35u has a reactance of about 848
  // Ω, and beside 849 Ω of resistance that makes about 600 Ω. For 120 Ω, 270n has about 170 Ω
  // beside 170 Ω. The sensor for I(FB1) sits before the point where both branches part, so it
  // measures their sum.
  expect(text.split("\n").filter((line) => /^(?:L|r|vf)/.test(line))).toEqual([
    "L1 n_a nbead_L1 270n",
    "rbead_L1 n_a nbead_L1 170",
    "rwire_L1 nbead_L1 n_b 60m",
    "L2 n_a n_b 1u",
    "L3 n_a n_b 22m",
    "LFB1 ns0_0 nbead_LFB1 1.35u",
    "rbead_LFB1 ns0_0 nbead_LFB1 849",
    "rwire_LFB1 nbead_LFB1 n_b 300m",
    "vfsense0_0 n_a ns0_0 dc 0",
  ]);
  expect(doubts[0]).toMatch(/^FB2 is left out: a ferrite bead has a model only with its impedance/);
  expect(modelHealth(of).rows.map(({ detail }) => detail)).toContain("600 Ω at 100 MHz");
});

// The prefix tells what the symbol is, whatever letter its reference has. R18 is an inductor, and
// since SPICE goes by the first letter of a card, it has to be written as LR18, or 3.9n would be a
// resistance. R20 has the prefix X, which stands for no such element, and stays a resistor.
it("simulates an inductor that has taken a resistor's place as one", () => {
  const part = (ref: string, prefix: string, value: string) => {
    return { ref, prefix, value, fields: {}, footprint: "", sheet: null };
  };
  const parts = [part("R18", "L", "3.9n"), part("R19", "R", "50"), part("R20", "X", "1k")];
  const nets = ["/A", "/B"].map((name, i) => ({
    ...{ name, netClass: null },
    nodes: parts.map(({ ref }) => ({ ref, pin: `${i + 1}`, fn: null, type: "passive" })),
  }));
  const swapped = { parts, nets };
  const circuit = asDrawn(readCircuit("R18 /A /B 3.9n\nR19 /A /B 50\nR20 /A /B 1k", swapped), swapped);
  expect(circuit.parts.map(({ name }) => name)).toEqual(["LR18", "R19", "R20"]);
  expect(modelHealth({ ...design, netlist: swapped, circuit }).rows[0]).toMatchObject({ detail: "3.9 nH" });
});

// One row for each part, in the order of the references and with “!” for a problem; the power
// symbol #PWR1 has none. L1's 22m is a good value by itself and a problem only because 600R@100MHz
// is drawn. RV1 counts as typed, as its .model has a parameter, whereas D1 and Q1 name just a type
// and run on defaults.
it("says how each part is simulated", () => {
  const far = { ...files[0]!, defines: [], fault: "outside the project’s folders: Vesk reads…" };
  const { rows, directives } = modelHealth({ ...design, files: [far] });
  expect(rows.map(({ ref, kind, detail, problem }) => `${ref} ${kind}: ${detail}${problem ? " !" : ""}`)).toEqual([
    "C1 excluded: DNP",
    "D1 generic: D model",
    "H1 excluded: In schematic",
    "J1 excluded: Needs no model",
    "L1 value: 22 mH? · Bead as inductor !",
    "Q1 generic: M model",
    "R1 value: 10 kΩ · Partly read",
    "R2 value: 4.7 mΩ · M = milli !",
    "R3 value: “open” not a value !",
    "RV1 typed: potentiometer(r=10k)",
    "U1 vendor: amp.lib: outside the project’s folders !",
    "U2 typed: Not connected !",
  ]);
  // The text of KiCad's .tran is reported, but of the .control section only that there is one,
  // without its commands.
  expect(directives).toEqual([".tran 1u 1m", "1 ngspice .control section (never run by Vesk)"]);
  expect(genericParts(circuit)).toEqual(["D1", "Q1"]);
  // From the person's own library, and under a reference of their own
  const hole = { ...netlist.parts[0]!, ref: "MT1", lib: "Shop:MountingHole_Pad" };
  const holed = { ...netlist, parts: [hole] };
  const { rows: holes } = modelHealth({ ...design, netlist: holed, circuit: readCircuit("MT1 __MT1", holed) });
  expect(holes).toMatchObject([{ kind: "excluded", detail: "Needs no model" }]);
});

// Sim.Name asks for IRF540N in each row, and the library has IRF540. In the last two rows the card
// itself calls IRF540, and the fourth has no fault, so what the card calls is what counts. In the
// third the same call fails because KiCad could not read the file, which goes before the search
// for a name.
it.each([
  ["Q1 a b c Q1.IRF540N", [], "irf.lib has no model IRF540N (it has IRF540, 2N7000). Set Sim.Name to one that it has"],
  // So KiCad writes it for a part with a device of its own, and ngspice would run its default transistor.
  ["MQ1 a b c Q1.IRF540N\n.model Q1.IRF540N VDMOS NCHAN", [], "irf.lib has no model IRF540N"],
  ["XQ1 a b c IRF540", ["/p/irf.lib:3:9: expected newline"], "irf.lib can’t be read by KiCad (3:9: expected newline)"],
  ["XQ1 a b c IRF540", [], null],
])("says what is wrong with the model of %j", (text, errors, said) => {
  const fields = { "Sim.Library": "irf.lib", "Sim.Name": "IRF540N" };
  const one: Netlist = { nets: [], parts: [{ ref: "Q1", value: "", footprint: "", sheet: "a.kicad_sch", fields }] };
  const lib = { card: ".include irf.lib", path: "/p/irf.lib", defines: ["2N7000", "IRF540"], fault: null };
  const modelOf = modelFinder({ circuit: readCircuit(text, one), netlist: one, files: [lib], errors, beside: [] });
  const { fault } = modelOf("Q1")!;
  // A null has to come out as null and not as a text, so both sides are guarded with &&, and a row
  // without a fault can't pass by way of an empty message.
  expect(fault && faultText(fault)).toEqual(said && expect.stringContaining(said));
});

// The path is of another system, with backslashes and a drive. Its last part has to be found
// whatever system the test runs on, and is then looked up among the files beside the design. It
// stays a fault: the file is suggested and not used by itself.
it("finds a library that the schematic names on another computer beside the design", () => {
  const fields = { "Sim.Library": "C:\\lib\\irf.lib", "Sim.Name": "IRF540" };
  const one: Netlist = { nets: [], parts: [{ ref: "Q1", value: "", footprint: "", sheet: "a.kicad_sch", fields }] };
  const circuit = readCircuit("Q1 a b c Q1.IRF540", one);
  const { fault } = modelFinder({ ...design, circuit, netlist: one, files: [], beside: ["irf.lib"] })("Q1")!;
  expect(faultText(fault!)).toMatch(
    /^irf\.lib is missing\. Set Sim\.Library to irf\.lib, which is in the design’s folder/,
  );
});

it("maps a symbol's pins onto a model's nodes, and guesses none", () => {
  // All the pins get the same net N unless a test changes that. The case of the two GND pins
  // relies on it: pin 3 goes without a node because pin 1 on the same net does the same, while EN
  // is on that net too and is still an error.
  const pins = (...names: string[]) => names.map((name, i) => ({ pin: `${i + 1}`, name, net: "N", connected: true }));
  const opamp = [pins("+", "−", "V+", "V−", "OUT"), ["IN+", "IN-", "VCC", "VEE", "OUT"]] as const;
  // V+ and OUT can be matched by name, but nothing says that “+” is IN+, so the inputs are left to
  // a person. The four errors are the two pins without a node and the two nodes without a pin.
  expect(planModelPins(...opamp)).toMatchObject({
    simPins: "3=VCC 4=VEE 5=OUT",
    unused: ["IN+", "IN-"],
    errors: { length: 4 },
  });
  // A given choice may name the pin by its name or by its number, and the model's node in any
  // case: “in+” finds IN+.
  expect(planModelPins(...opamp, { "+": "in+", 2: "IN-" })).toMatchObject({ unused: [], errors: [] });
  // The part's own map helps a model that is added again, and one whose nodes have other names not at all.
  expect(planModelPins(...opamp, {}, "1=IN+ 2=IN- 5=VCC")).toMatchObject({ unused: [], errors: [] });
  // The nodes are called 2 and 1 and stand in that order. A pin goes to the node of its own
  // number, neither by position, which would cross the two, nor by the part's old map, which
  // crosses them as well.
  expect(planModelPins(pins("a", "b"), ["2", "1"], {}, "1=2 2=1").simPins).toBe("1=1 2=2");
  // Null says that the pin is meant to stay open. Without it pin 3 would be a pin that no node
  // takes.
  expect(planModelPins(pins("Cathode", "Anode", "NC"), ["A", "K"], { 3: null })).toMatchObject({
    simPins: "1=K 2=A",
    errors: [],
  });
  // The same rule without an old map: neither the empty name nor “x” is a node, so the pins'
  // numbers decide.
  expect(planModelPins(pins("", "x"), ["2", "1"]).simPins).toBe("1=1 2=2");
  // Of two pins on a net, one node serves both where they do the same.
  expect(planModelPins(pins("GND", "OUT", "GND", "EP", "EN"), ["GND", "OUT"])).toMatchObject({
    simPins: "1=GND 2=OUT",
    errors: ["pin 5 (EN) is on N and no model node takes it"],
  });
  // KiCad's BAV99 has two diodes in series, and its pin 1 is an anode.
  expect(planModelPins(pins("K", "A", "K"), ["A", "K", "COM"])).toMatchObject({ simPins: "", errors: { length: 6 } });
  // A model with a bulk needs a fourth node where the symbol has three pins. Tying it to the
  // source gives pin 2 two nodes, placed right after the source.
  expect(withBulk("1=G 2=S 3=D", "NMOS")).toBe("1=G 2=S 2=B 3=D");
  // A maker's model of a dual op amp is of one of them.
  const dual = pins("", "-", "+", "V-", "+", "-", "", "V+").map((pin) => ({ ...pin, net: pin.pin }));
  // Each pin has a net of its own here, so no two can share a node. Five nodes for eight pins with
  // two pairs of inputs make it a model of one amplifier, and the other half would go unsimulated.
  expect(planModelPins(dual, ["INP", "INN", "VCC", "VEE", "OUT"]).isOfOne).toBe(true);
  expect(planModelPins(dual, ["O1", "N1", "P1", "VEE", "P2", "N2", "O2", "VCC"]).isOfOne).toBe(false);
  // Five pins and five nodes: a single op amp whose inputs are still unmapped must not be taken
  // for half of a dual one.
  expect(planModelPins(...opamp).isOfOne).toBe(false);
});
