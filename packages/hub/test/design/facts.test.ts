/*
 * Checks what is told about a board edit, from raw findings to the lines an agent reads and the
 * states of routing steps. The first block compares findings from before and after an edit. The
 * second feeds hand-made differences to the functions that write the text, and pins its order,
 * grouping, places and length. The third builds small boards, on which routingFacts judges the
 * steps an edit touched and stepsOnBoard tells which steps must change state to fit the copper.
 * Many expected places come straight from coordinates set in the helpers, so a change to a helper
 * moves them too.
 */
import { baredLines } from "@gavrovesk/hub/design/pcbedit/bared";
import { type DrcDelta, didLine, FACTS_MAX, factsLines } from "@gavrovesk/hub/design/pcbedit/facts";
import {
  compareFindings,
  freshFindings,
  itemNet,
  newFaults,
  newOpens,
  opened,
  wholeOpens,
} from "@gavrovesk/hub/design/pcbedit/findings";
import { routingFacts, stepsOnBoard } from "@gavrovesk/hub/design/pcbedit/steps";
import { added } from "@gavrovesk/hub/design/swap/findings";
import { type Fab, fabOf, TYPICAL_MASK } from "@gavrovesk/hub/fab/registry";
import { movesOn } from "@gavrovesk/hub/hub/edits/follow";
import { type ClassRow, emptyLayout, type LayoutRecord, type RoutingStep } from "@gavrovesk/hub/layout/model";
import { namedStep } from "@gavrovesk/hub/layout/routestep";
import { BoardFile } from "@gavrovesk/kicad/board";
import { troubleAt } from "@gavrovesk/kicad/trouble";
import type { Finding } from "@gavrovesk/protocol/kicad/reports";
import { describe, expect, it } from "vitest";
import { boardOf, filled, part, STACKUP, track, via } from "../../../kicad/test/copper.js";

const finding = (type: string, items: string[], more: Partial<Finding> = {}): Finding => ({
  ...{ source: "drc", severity: "error", type, description: type, excluded: false, file: null },
  items: items.map((description, i) => ({ description, uuid: null, x: i, y: 2 })),
  ...more,
});
const open = (...items: string[]) => finding("unconnected_items", items, { source: "unconnected" });

describe("What KiCad finds after an edit", () => {
  it("is new only when it was not there at all", () => {
    const old = finding("clearance", ["a", "b"]);
    const turned = finding("clearance", ["b", "a"]);
    const excluded = finding("clearance", ["c"], { excluded: true });
    const fresh = finding("silk_overlap", ["d"]);
    // The order of the items does not matter, so turned counts as old. An excluded finding is left
    // out, and one listed twice is given once.
    expect(freshFindings([old], [turned, turned, excluded, fresh, fresh])).toEqual([fresh]);
    // newFaults is narrower: with nothing before, it still leaves out the silk overlap, although
    // its severity is error, and the finding whose source is erc.
    expect(newFaults([], [old, fresh, { ...old, source: "erc" }])).toEqual([old]);
    const gap = (asked: string, actual: number) =>
      finding("clearance", ["a"], { description: `Clearance violation (${asked}; actual ${actual} mm)` });
    // now is only the wording of a rule, which gap turns into a finding below; before is a finding
    // already.
    const [before, now] = [gap("netclass 'Default' clearance 0.2 mm", 0.1), "netclass 'RF' clearance 0.15 mm"];
    // The same gap of 0.1 mm under another rule is the old fault, while 0.05 mm is a new one.
    // Adding a net class must not make old violations look fresh.
    expect(freshFindings([before], [gap(now, 0.1), gap(now, 0.05)]), "but for the rule").toEqual([gap(now, 0.05)]);
    const short = (nets: string) => finding("shorting_items", ["a", "b"], { description: `A short (nets ${nets})` });
    expect(freshFindings([short("A and B")], [short("unnamed and A")]), "but for the nets’ names").toEqual([]);
  });

  it("is the same one where KiCad measures a length otherwise, or names another piece of the track", () => {
    // Changing actual also changes the length and uuid of the track named, as after a small
    // reroute. With 28.2057 the piece is 30 − 28.2057 = 1.7943 mm long. Only the pad and the
    // rule's limit stay put.
    const measured = (min: number, actual: number) => [
      finding("length_out_of_range", [], {
        description: `Track length out of range (rule 'DQ' min length ${min} mm; actual ${actual} mm)`,
        items: ["Pad 1 [A] of U1", `Track [A] on L10, length ${30 - actual} mm`].map((description, i) => {
          return { description, uuid: i === 0 ? "pad" : `${actual}`, x: i, y: 2 };
        }),
      }),
      finding("skew_out_of_range", ["Pad 1 [A] of U1"], {
        description: `Skew between tracks out of range (rule 'DQ' min skew ${min} mm; actual ${30 - actual} mm; target net length 30 mm (from B); actual ${actual} mm)`,
      }),
    ];
    const counted = (vias: number, piece: string) =>
      finding("too_many_vias", [], {
        description: `Too many vias on a connection (rule 'DQ' max count 1; actual ${vias})`,
        items: [{ description: `${piece} [A] on F.Cu, length 1 mm`, uuid: piece, x: 0, y: 0 }],
      });
    // Count, kind of track and uuid all differ here; the rule and the net are what make it the
    // same finding.
    expect(freshFindings([counted(3, "Track (arc)")], [counted(2, "Track")])).toEqual([]);
    const apart = (mm: number, ...pieces: string[]) =>
      finding("diff_pair_uncoupled_length_too_long", [], {
        description: `Differential uncoupled length too long (DQ maximum uncoupled length 0.01 mm; actual ${mm} mm)`,
        items: pieces.map((net, i) => ({ description: `Track [${net}] on F.Cu`, uuid: `${mm} ${i}`, x: 0, y: 0 })),
      });
    const otherPair = apart(9, "B+", "B-");
    // The pieces are listed in another number and order, yet their nets are still A+ and A-, so it
    // is the old finding. The pair of B is new, although its length is the same 9 mm.
    expect(freshFindings([apart(8, "A+", "A-")], [apart(9, "A-", "A+", "A+", "A-"), otherPair])).toEqual([otherPair]);
    const [before, after, other] = [measured(31, 28.2057), measured(31, 28.1969), measured(33, 28.1969)];
    // other differs from after only in its limit, 33 mm instead of 31 mm. Here the limit does tell
    // findings apart, unlike the clearances above.
    expect(freshFindings(before, [...after, ...other])).toEqual(other);
    // The comparison used for swapping parts has to agree with freshFindings on this.
    expect(added(before, [...after, ...other], [])).toEqual(other);
  });

  it("is neither new nor gone where a full list lacked it, unless its item was not there", () => {
    const hole = (uuid: string) =>
      finding("drill_out_of_range", [], { items: [{ description: "Via [GND]", uuid, x: 0, y: 0 }] });
    const holes = Array.from({ length: 200 }, (_, i) => hole(`via-${i}`));
    const board = holes.flatMap(({ items }) => items.map(({ uuid }) => `(uuid "${uuid}")`)).join("");
    // Both lists hold 199 findings: before has via-0 to via-198, after has via-2 to via-199 and
    // the new one. At 199 of a kind a list counts as full, so what is missing from it may merely
    // have been cut off.
    const [before, after] = [holes.slice(0, 199), [...holes.slice(2), hole("new")]];
    expect(freshFindings(before, after)).toEqual([]);
    // The text given is the board before the edit. It has via-199, whose finding may have been cut
    // off, but no "new", so that one cannot have been there.
    expect(freshFindings(before, after, board)).toEqual([hole("new")]);
    // The other way round, via-0 and via-1 are missing from a full list, which proves nothing
    // either.
    expect(freshFindings(after, before)).toEqual([]);
    // With 198 findings the earlier list is complete, so what it lacks was not there, and both
    // count as new without a look at the board.
    expect(freshFindings(before.slice(1), after)).toEqual([holes[199], hole("new")]);
    // What nobody can tell is said.
    const unsure = { maybe: [holes[199]], full: ["drill_out_of_range"] };
    expect(compareFindings(before, after, board)).toEqual({ fresh: [hole("new")], ...unsure });
    expect(compareFindings(before, before.slice(1))).toEqual({ fresh: [], maybe: [], full: [] });
    // full goes by the later list: in the check above before holds 199 and full is still empty,
    // while here the later list holds 199 and its kind is named.
    expect(compareFindings([], before)).toEqual({ fresh: before, maybe: [], full: unsure.full });
  });

  it("tells of all open connections unless its list is full or leaves them out", () => {
    const ignored = JSON.stringify({
      board: { design_settings: { rule_severities: { unconnected_items: "ignore" } } },
    });
    const listed = (count: number) => Array.from({ length: count }, () => open("Pad 1 [A] of R1"));
    expect(wholeOpens(listed(498), "{}")).toHaveLength(498);
    // null means that the list cannot stand for all open connections: it has reached 499 entries,
    // the project ignores that check, or there is no list. It must not be mistaken for an empty
    // list, which would mean nothing is open.
    expect([wholeOpens(listed(499), "{}"), wholeOpens([], ignored), wholeOpens(null, null)]).toEqual([
      null,
      null,
      null,
    ]);
  });

  it("names connections that opened elsewhere", () => {
    const gnd = open("Pad 1 [GND] of C1 on F.Cu", "Zone [GND] on B.Cu");
    // A is among the nets passed in, so its opening is not news from elsewhere. GND was open once
    // and is now open twice, so one entry is told.
    expect(newOpens([gnd], [gnd, gnd, open("Track [A] on F.Cu")], new Set(["A"]))).toEqual([
      { net: "GND", text: "GND: Pad 1 [GND] of C1 on F.Cu to Zone [GND] on B.Cu" },
    ]);
    // KiCad names the ends of the old one in another order, and before the new one or after it.
    const [old, turned] = [
      open("Pad 2 [GND] of C6", "Pad 25 [GND] of J1"),
      open("Pad 25 [GND] of J1", "Pad 2 [GND] of C6"),
    ];
    const fresh = open("Pad 2 [GND] of C5", "PTH pad 2 [GND] of C4");
    for (const after of [
      [turned, fresh],
      [fresh, turned],
    ])
      expect(opened([old], after)).toEqual([fresh]);
    // One opening before and one after, with an end in common, is not a new break, even though its
    // other end has changed.
    expect(opened([old], [open("Pad 2 [GND] of C6", "Pad 3 [GND] of U1")])).toEqual([]);
    // Net names may hold brackets themselves, so the name has to run to the outer closing one. An
    // item that shows no net gives null.
    expect(
      ["Pad 1 [D[3]] of U1", "Footprint R1"].map((description) => itemNet({ description, uuid: null, x: 0, y: 0 })),
    ).toEqual(["D[3]", null]);
  });
});

describe("What an agent reads of its edit", () => {
  const plane = (x2: number) => boardOf(filled("GND", "B.Cu", "plane", 0, 0, x2, 10));
  // The totals, 3→4 errors and 1→2 opens, are given by hand and do not follow from delta. The
  // plane shrinks from 10 × 10 to 9 × 10, which is the 100→90 in the expected text.
  const read = (delta: Partial<DrcDelta>, rules: string[] = []) =>
    factsLines(
      { before: [], after: [], fresh: [], doubts: [], working: new Set(), ...delta },
      { drc: [3, 4], open: [1, 2] },
      plane(10),
      plane(9),
      rules,
    );

  it("is what changed", () => {
    const close = finding("clearance", ["Track [A] on F.Cu"], {
      description: "Clearance violation (board minimum 0.2 mm; actual 0.1 mm)",
    });
    const lost = open("Pad 2 [+3V3] of C3 on F.Cu", "Track [+3V3] on F.Cu, length 2 mm");
    const done = open("Pad 1 [A] of R1");
    const delta = { before: [done], after: [close, lost], fresh: [close], working: new Set(["A"]) };
    // The "!" marks +3V3 as a net outside working, one the edit was not meant to touch. "C3.2" is
    // the short form of pad 2 of C3, and the length of the track is left out.
    expect(read(delta, ["Rules: LW-604 two vias"])).toEqual([
      "DRC errors 3→4 (+1 −0)",
      "+clearance Track [A] on F.Cu @0,2 (board minimum 0.2 mm; actual 0.1 mm)",
      "Opens 1→2: A 1→0; +3V3! 0→1 C3.2–Track [+3V3] on F.Cu @0,2",
      "Planes GND B.Cu 100→90",
      "Rules: LW-604 two vias",
    ]);
  });

  it("is also which lines lost the ground along them, and by that their impedance", () => {
    const thick = STACKUP.replace("0.21", "1.5");
    // The track is 0.63 wide, so its edges are at ±0.315. Ground beginning at ±0.465 leaves a gap
    // of 0.15 on both sides. With y1 at −2.5 the gap on one side becomes 2.185, wide enough for
    // the +5V track at −2 to come between.
    const line = (y1: number, ...more: string[]) =>
      boardOf(
        ...[thick, part("J1", "0 0", ["RF", "0 0", 0.6]), part("J2", "20 0", ["RF", "0 0", 0.6])],
        track("RF", "0 0", "20 0", { width: 0.63 }),
        ...[filled("GND", "In1.Cu", "p", -5, -9, 25, 9), filled("GND", "F.Cu", "a", -5, 0.465, 25, 9)],
        ...[filled("GND", "F.Cu", "b", -5, -9, 25, y1), ...more],
      );
    const rf = { id: "RF", kind: "rf", nets: ["RF"], pairs: [], target: { ohms: 50, tolerance: 0.1, mode: "single" } };
    const plan = { classes: [rf as unknown as ClassRow] };
    const supply = track("+5V", "-2 -2", "22 -2");
    // Hides the outer read within this test. The board before always has ground close on both
    // sides.
    const read = (after: BoardFile) => baredLines(line(-0.465), after, plan, new Set(["+5V", "GND"]));
    expect(read(line(-2.5, supply))).toEqual([
      expect.stringMatching(
        /^Impedance RF: (49|50)\.\d→6\d\.\d Ω \(target 50 Ω ±10%\), as ground along it is gone, with \+5V beside it$/,
      ),
    ]);
    // The same +5V track with the ground still in place gives no line: it is the loss of ground
    // that is reported, not the neighbour.
    expect(read(line(-0.465, supply))).toEqual([]);
  });

  it.each(["Via [GND] on F.Cu - B.Cu", "Track [GND] on F.Cu, length 3 mm"])(
    "names the place of %s beside the board's edge, not that where the edge begins",
    (copper) => {
      const beside = finding("copper_edge_clearance", ["Segment on Edge.Cuts", copper]);
      // The copper is the second item, at 1,2; the edge segment comes first and would give 0,2.
      expect(read({ fresh: [beside] })[1]).toMatch(/^\+copper_edge_clearance .* @1,2$/);
    },
  );

  it("names where a track comes too close to something, not where it starts", () => {
    const edge = '(gr_rect (start -5 -5) (end 40.3 9) (layer "Edge.Cuts") (uuid "edge"))';
    const hung = filled("GND", "F.Cu", "plane", 30, 1.1, 35, 4);
    const tracks = [track("A", "0 0", "40 0"), track("A", "0 0", "0 4"), track("B", "20 4", "20 0.3")];
    const board = boardOf(edge, hung, ...tracks);
    // The second string is the uuid, which for these tracks is made of their two ends; troubleAt
    // uses it to find the copper on the board.
    const a: [string, string] = ["Track [A] on F.Cu, length 40 mm", "0 0>40 0"];
    const at = (type: string, ...others: [string, string][]) => {
      const items = [a, ...others].map(([description, uuid], i) => ({ description, uuid, x: i, y: 0 }));
      return troubleAt(board, { type, items });
    };
    // B ends at 20,0.3, just above A, so the place is the point of A nearest to it. Likewise the
    // zone in the next check begins at x 30, and the board's edge at 40.3 is nearest to A's end at
    // 40.
    expect(at("clearance", ["Track [B] on F.Cu, length 3.7 mm", "20 4>20 0.3"])).toEqual([20, 0]);
    expect(at("clearance", ["Zone [GND] on F.Cu", ""])).toEqual([30, 0]);
    expect(at("copper_edge_clearance", ["Rectangle on Edge.Cuts", "edge"])).toEqual([40, 0]);
    // A second track of A joins at 0,0, so the loose end is the one at 40,0.
    expect(at("track_dangling")).toEqual([40, 0]);
    // A width concerns the track alone, with nothing to measure towards, so its own given place
    // stands.
    expect(at("track_width")).toEqual([0, 0]);
  });

  it("names where a drawn line, a zone or a large part meets another thing, not where KiCad places it", () => {
    const edge = '(gr_rect (start -5 -5) (end 40 9) (layer "Edge.Cuts") (uuid "edge"))';
    const box = (x1: number, x2: number) => `(fp_rect (start ${x1} -1) (end ${x2} 1) (layer "F.CrtYd"))`;
    const drawn = '(fp_line (start 0 0) (end 0 30) (layer "F.SilkS") (uuid "print"))';
    const parts = [part("J1", "10 0 90", ["A", "0 0"]), part("C1", "39 0", ["A", "0 0"])];
    // Cuts off the part's closing bracket to put drawings inside it. J1 gets the silkscreen line
    // and a small courtyard, C1 a courtyard that reaches 30 to the left, from x 9 to 40.
    const own = [`${drawn} ${box(-1, 1)}`, box(-30, 1)].map((more, i) => `${parts[i]!.slice(0, -1)} ${more})`);
    const zone = (id: string, x1: number, x2: number) =>
      filled("GND", "F.Cu", id, x1, 4, x2, 8).replace("(zone", `(zone (uuid "${id}")`);
    const line = '(gr_line (start 1 2) (end 1 20) (layer "F.SilkS") (uuid "line"))';
    const board = boardOf(edge, line, ...own, zone("left", -4, 20), zone("right", 19, 30));
    const at = (...items: [description: string, uuid: string, x: number, y: number][]) =>
      troubleAt(board, { type: "any", items: items.map(([description, uuid, x, y]) => ({ description, uuid, x, y })) });
    const outline = ["Rectangle on Edge.Cuts", "edge", -5, -5] as const;
    expect(at([...outline], ["Segment on F.Silkscreen", "line", 1, 2])).toEqual([1, 9]);
    // The line runs 30 down within J1, but J1 stands at 10,0 turned by 90 degrees, so on the board
    // it runs from x 10 to 40 and meets the right edge there. Without the turn the place would be
    // wrong.
    expect(at([...outline], ["Segment of J1 on F.Silkscreen", "print", 10, 0])).toEqual([40, 0]);
    // The zones overlap from x 19 to 20, and the place is the corner where that overlap begins.
    expect(at(["Zone [GND] on F.Cu", "left", -4, 4], ["Zone [GND] on F.Cu", "right", 19, 4])!).toEqual([19, 4]);
    // C1's courtyard spans x 9 to 40 and J1's spans 9 to 11, so they first meet at 9,−1, far from
    // the 39,0 where C1 is placed.
    expect(at(["Footprint C1", "c", 39, 0], ["Footprint J1", "j", 10, 0])).toEqual([9, -1]);
    expect(at(["Segment of J1 on F.Silkscreen", "print", 10, 0])).toEqual([10, 0]);
  });

  it("counts an error as often as KiCad lists it, so that the numbers fit each other", () => {
    const on = (nets: string) => [...nets].map((net) => finding("clearance", [`Track [${net}]`]));
    // One A remains, two B go and three C come: +3 −2, which takes 3 to 4. Counting from fresh,
    // which names C once, would give +1 and the sum would not fit.
    const [line] = read({ before: on("ABB"), after: on("ACCC"), fresh: on("C") });
    expect(line).toBe("DRC errors 3→4 (+3 −2)");
  });

  it("names the nets that have come apart before those that were closed, and counts the rest", () => {
    const pads = (nets: string) => [...nets].map((net) => open(`Pad 1 [${net}] of R1`));
    const working = new Set("ABCDEFGHIJ");
    expect(read({ before: pads("ABCDEFGHI"), after: pads("J"), working })[1]).toBe(
      "Opens 1→2: J 0→1; A 1→0; B 1→0; C 1→0; D 1→0; E 1→0; F 1→0; G 1→0; and 2 more",
    );
  });

  it("tells once of pads that their class wants farther apart than their part has them", () => {
    const pads = (ref: string, other = ref) =>
      finding("clearance", [`Pad 1 [A] of ${ref} on F.Cu`, `Pad 2 [GND] of ${other} on F.Cu`], {
        description: "Clearance violation (netclass 'Default' clearance 0.2000 mm; actual 0.1500 mm)",
      });
    // The three findings within U4 or U5 become one line that proposes the measured 0.15 mm. The
    // one between U4 and R1 is about placement and keeps its own line. slice takes off the totals
    // in front and the lines on opens and planes behind.
    expect(read({ fresh: [pads("U5"), pads("U4"), pads("U4", "R1"), pads("U4")] }).slice(1, -2)).toEqual([
      "+clearance ×3 between the own pads of U4, U5 (netclass 'Default' clearance 0.2000 mm): set clearance 0.15 in that class's row (layout_edit class), then write it (pcb_edit netclasses); where its voltage needs more, take a footprint with its pads farther apart (part_swap)",
      "+clearance Pad 1 [A] of U4 on F.Cu, Pad 2 [GND] of R1 on F.Cu @0,2 (netclass 'Default' clearance 0.2000 mm; actual 0.1500 mm)",
    ]);
    const socket = ["A1", "B12"].map((pad) =>
      finding("hole_clearance", ["NPTH pad of J2", `Pad ${pad} [GND] of J2 on F.Cu`], {
        description: "Hole clearance violation (board setup constraints hole clearance 0.2500 mm; actual 0.1944 mm)",
      }),
    );
    expect(read({ fresh: socket })[1]).toMatch(
      /^\+hole_clearance ×2 between the own pads and holes of J2 \(.* 0\.2500 mm; actual 0\.1944 mm\), wherever they /,
    );
  });

  it("tells once of the pads that an edge connector has at the board's edge", () => {
    const pad = (n: number, more = {}) =>
      finding("copper_edge_clearance", ["Segment on Edge.Cuts", `Pad ${n} [GND] of J2 on F.Cu`], more);
    const fresh = [pad(1, { edgePart: "J2" }), pad(2, { edgePart: "J2" }), pad(3)];
    // Only pads marked with edgePart are gathered into the reassuring line; pad 3 has no mark and
    // is told as an ordinary error.
    expect(read({ fresh }).slice(1, -2)).toEqual([
      "+copper_edge_clearance ×2 by J2’s own pads: it is made for the board’s edge, so they belong there",
      "+copper_edge_clearance Segment on Edge.Cuts, Pad 3 [GND] of J2 on F.Cu @1,2",
    ]);
  });

  it("tells of every kind of error before it tells of a second of any, and of all errors before warnings", () => {
    const many = (type: string) => Array.from({ length: 20 }, (_, i) => finding(type, [`Track ${i}`]));
    const warning = finding("silk_overlap", ["Text"], { severity: "warning" });
    const lines = read({ fresh: [...many("hole_clearance"), ...many("shorting_items"), warning] });
    // The kinds take turns: the first of each, then the second of each. A long run of one kind
    // therefore cannot push another kind out of the short list.
    expect(lines.slice(1, 4)).toEqual(
      ["hole_clearance Track 0", "shorting_items Track 0", "hole_clearance Track 1"].map((text) =>
        expect.stringContaining(text),
      ),
    );
  });

  it("stays short", () => {
    const long = (n: number) => finding("clearance", [`Track ${n} ${"x".repeat(200)}`]);
    // Ten long findings and a rule line of 1000 characters: eight findings are told, the other two
    // are counted, and each one is cut with "…" in front of its place, which has to stay readable.
    const lines = read({ fresh: Array.from({ length: 10 }, (_, i) => long(i)) }, ["y".repeat(1000)]);
    expect(lines[1]).toMatch(/x… @0,2$/);
    expect(lines).toContain("and 2 more");
    const measured = { description: `Clearance violation (${"0".repeat(99)})` };
    const wordy = Array.from({ length: 8 }, (_, i) =>
      finding("clearance", [`Track ${i} ${"x".repeat(200)}`], measured),
    );
    // However wordy the findings are, the lines on opens and planes and the pointer to the rest
    // must not be crowded out.
    expect(read({ fresh: wordy }).slice(-3)).toEqual(
      [/^Opens /, /^Planes /, /^More: /].map((line) => expect.stringMatching(line)),
    );
    const silk = Array.from({ length: 40 }, (_, i) => finding("silk_over_copper", [`C${i}`], { severity: "warning" }));
    const rare = finding("via_dangling", ["Via [A]"], { severity: "warning" });
    // Errors come first, then warnings with the rarest kind leading; the forty alike shrink to a
    // count and one example.
    expect(read({ fresh: [...silk, rare, finding("clearance", ["Track [A]"])] }).slice(1, -2)).toEqual([
      "+clearance Track [A] @0,2",
      "+via_dangling Via [A] @0,2",
      "+silk_over_copper ×40, such as C0 @0,2",
    ]);
    expect(lines.at(-1)).toBe('More: board_get {what: "findings"}.');
    expect(lines.join("\n").length).toBeLessThan(FACTS_MAX + 40);
    const vias = [1, 2, 3].map((x) => `via GND at ${x}, 2`);
    const did = ["moved R1 by 1, 0 mm", ...vias, "moved R2 by 1, 0 mm", "track A: 1 segment", "track A: 1 segment"];
    // Moves merge by part and lose their distances, vias on one net merge and keep their places,
    // and identical steps become a count.
    expect(didLine(did)).toBe("moved R1, R2; 3 vias on GND (1, 2; 2, 2; 3, 2); track A: 1 segment (2 times)");
    // However long an operation's result is, it is told: only the router's dozens of tracks are counted.
    const stitched = `stitch GND: 4 vias (2 spots skipped: ${"x".repeat(300)})`;
    const tracks = ["track B: 1 segment", "z".repeat(300)];
    // Of the steps passed as many, the first is told and the rest are counted, behind everything
    // else.
    expect(didLine(["removed 1 item", ...tracks, stitched], { many: tracks })).toBe(
      `removed 1 item; ${stitched}; track B: 1 segment; and 1 more step`,
    );
    const went = "remove_copper copper serving C1: 2 track segments and 0 vias removed";
    // What happened without being asked for goes first, although it came last, so that the agent
    // does not overlook it.
    expect(didLine(["placed C1 at 1, 2", went], { unasked: [went] })).toBe(`${went}; placed C1 at 1, 2`);
    const all = ["", ", with 3 teardrops"].map(
      (more, i) => `remove_copper copper serving C${i}: 1 track segment and ${i} vias removed${more}`,
    );
    // The counts are added up: 1 + 1 track segments and 0 + 1 vias. The teardrops, named for C1
    // only, are carried over.
    expect(didLine([...all, "placed C0 at 1, 2", "placed C1 at 3, 4"], { unasked: all })).toBe(
      "remove_copper copper serving C0, C1: 2 track segments and 1 via removed, with 3 teardrops; placed C0, C1",
    );
    const idle = ["C8.1", "C9.1"].map(
      (pad) => `remove_copper A: no copper to remove between ${pad} and ${"C".repeat(200)}`,
    );
    // Steps that changed nothing also lead, and both are told in full despite their length.
    expect(didLine(["track A: 1 segment", ...idle], { idle })).toBe(`${idle.join("; ")}; track A: 1 segment`);
    const nearer = ["J1", "J2"].map(
      (ref) => `edge: 0.34 mm inside the top edge, not 0 mm, which would cut the print: ${ref}`,
    );
    // Two notes that differ only in the part named at their end become one, with the second part
    // added to the list.
    expect(didLine([...nearer, "placed J1 at 1, 2", "placed J2 at 9, 2"], { unasked: nearer })).toBe(
      `${nearer[0]}, J2; placed J1, J2`,
    );
    expect(didLine(["sync: set nets on 1 pad of C12", "sync: set nets on 2 pads of U5"])).toBe(
      "sync: set nets on C12, U5",
    );
    const set = ["Tolerance on R1", "Tolerance on R2", "Value on C1"].map((what) => `sync: set ${what}`);
    expect(didLine(set)).toBe("sync: set Tolerance on R1, R2; sync: set Value on C1");
    // Steps finished by the edit close the line. The full stop inside the first step is dropped so
    // that only the end has one.
    expect(didLine(["RS-9 active: 1 connection open.", ...tracks], { many: tracks, done: ["RS-7", "RS-8"] })).toBe(
      "RS-9 active: 1 connection open; track B: 1 segment; and 1 more step; RS-7, RS-8 done.",
    );
    const added = Array.from({ length: 55 }, (_, i) => `sync: added C${i + 1} below the outline`);
    // Twenty names are listed and the other 35 of the 55 counted, so syncing a whole schematic
    // stays readable.
    expect(didLine(["stackup: 4 copper layers", ...added, "sync: added nets A, B"])).toMatch(
      /; sync: added C1, C2, .* C20 and 35 more; sync: added nets A, B$/,
    );
  });
});

describe("Steps of the routing plan", () => {
  const step = (id: string, nets: string[], more: Partial<RoutingStep> = {}): RoutingStep => ({
    ...namedStep(nets, ["F.Cu"], null),
    id,
    ...more,
  });
  const controlled = { nets: ["RF"], target: { mode: "single", ohms: 50, tolerance: 0.1 } } as unknown as ClassRow;
  const plan = (...steps: RoutingStep[]): LayoutRecord => ({ ...emptyLayout(), classes: [controlled], steps });
  // The tests below rest on this layout. A and RF are routed from U1 to U2 and B is open. The fill
  // of GND lies at 20 to 30 and touches neither pad, so GND is in three pieces and needs two
  // connections.
  const board = boardOf(
    part("U1", "0 0", ["A", "0 0"], ["B", "0 5"], ["RF", "0 10"], ["GND", "0 15"]),
    part("U2", "10 0", ["A", "0 0"], ["B", "0 5"], ["RF", "0 10"], ["GND", "0 15"]),
    track("A", "0 0", "10 0"),
    track("RF", "0 10", "10 10"),
    filled("GND", "F.Cu", "plane", 20, 20, 30, 30),
  );
  const written = { segments: 1, vias: 0, layers: ["F.Cu"] };
  // before is null, which gives the "—" in the counts. after is null unless a test passes
  // findings, and then open connections are counted from the copper of the board itself.
  const judge = (layout: LayoutRecord, nets: string[], on = board, after: Finding[] | null = null) => {
    const edit = { layout, start: null, board: on, before: null, after, written };
    const { lines, ...verdict } = routingFacts(edit, new Set(nets));
    return { ...verdict, summary: lines.map(({ text }) => text) };
  };

  it("are judged when an edit touches them, the most touched first", () => {
    const layout = plan(step("RS-1", ["A"]), step("RS-2", ["A", "B"]), step("RS-3", ["A"], { state: "deferred" }));
    const { routing, summary, refuse } = judge(layout, ["A", "B"]);
    expect(refuse).toBeNull();
    // RS-2 comes first because the edit touches two of its nets. RS-3 shares A but is deferred, so
    // it is not judged.
    expect(routing.map(({ id, state, unconnected }) => [id, state, unconnected])).toEqual([
      ["RS-2", "active", [1, 1]],
      ["RS-1", "done", [0, 0]],
    ]);
    expect(summary).toEqual([
      "Unconnected (RS-2 nets): — → 1 (Vesk’s reading).",
      "RS-2 active: 1 connection open.",
      "Unconnected (RS-1 nets): — → 0 (Vesk’s reading).",
      "RS-1 done.",
    ]);

    const before = [open("Pad 1 [B] of U1 on F.Cu"), open("Pad 1 [B] of U2 on F.Cu")];
    // RS-1 gets nets A and B, RS-2 only A. after keeps one opening on B, so RS-1 stays active and
    // RS-2 is done. isOld must mark only a step that was done before and was not drawn again.
    const outcomes = (states: RoutingStep["state"][], ...drawn: string[]) => {
      const steps = states.map((state, i) => step(`RS-${i + 1}`, ["A", "B"].slice(0, 2 - i), { state }));
      const after = before.slice(1);
      const edit = { layout: plan(...steps), start: null, board, before, after, written, drawn: new Set(drawn) };
      return routingFacts(edit, new Set(["A", "B"])).lines.flatMap((line) => (line.about === "outcome" ? line : []));
    };
    const [first, second] = [{ text: "RS-1 active: 1 connection open." }, { text: "RS-2 done." }];
    expect(outcomes(["active", "active"])).toMatchObject([first, second]);
    expect(outcomes(["active", "active"])[1]!.isOld, "done only now").toBeUndefined();
    expect(outcomes(["active", "done"])[1]!.isOld, "done before").toBe(true);
    expect(outcomes(["active", "done"], "RS-2")[1]!.isOld, "drawn again").toBeUndefined();

    const planes = plan(step("RS-1", ["GND", "B"], { kind: "planes" }), step("RS-2", ["A"]));
    // The edit touches two nets of the planes step and one of the other, yet planes come last:
    // they give way to the steps that draw tracks.
    expect(judge(planes, ["GND", "A", "B"]).routing.map(({ id }) => id)).toEqual(["RS-2", "RS-1"]);
  });

  it("tell what is wrong with the lines just drawn before notes on all, and none on the vias of earlier ones", () => {
    const ends = ["A", "B"].flatMap((net, i) =>
      [1, 2].map((n) => part(`${net}${n}`, `${n * 10} ${i * 9}`, [net, "0 0"])),
    );
    const vias = [12, 14, 16].map((x) => via("A", `${x} 0`));
    // A runs straight but has three vias. B turns back at 15,9 by slightly more than a right
    // angle, leaving a corner of about 89 degrees.
    const on = boardOf(
      ...[...ends, ...vias, track("A", "10 0", "20 0")],
      ...[track("B", "10 9", "15 9"), track("B", "15 9", "14.9 14")],
    );
    const signal = { id: "s", kind: "signal", nets: ["A", "B"], pairs: [], target: null } as unknown as ClassRow;
    const layout = { ...plan(step("RS-1", ["A", "B"])), classes: [signal] };
    const rules = (...nets: string[]) =>
      judge(layout, nets, on).summary.flatMap((text) => (text.startsWith("Rules: ") ? text.match(/LW-\d+ \w/g)! : []));
    // A's vias are not mentioned when only B was drawn. When both were, the corner of B comes
    // before the note on A, although A is the first net.
    expect(rules("B")).toEqual(["LW-605 B"]);
    expect(rules("A", "B")).toEqual(["LW-605 B", "LW-604 A"]);
  });

  it("tell what they lack where no connection is open", () => {
    const last = (nets: string[], more: Partial<RoutingStep> = {}) =>
      judge(plan(step("RS-1", nets, more)), nets).summary.at(-1);
    // No open connection is not enough to be done: the nets have to exist on the board, and a
    // planes step needs a filled zone on each of its layers. GND is filled on F.Cu only.
    expect([
      last(["A", "OLD"]),
      last(["A"], { kind: "planes" }),
      last(["GND"], { kind: "planes", layers: ["F.Cu", "B.Cu"] }),
    ]).toEqual([
      "RS-1 active: 0 connections open, but the board has no net OLD.",
      "RS-1 active: 0 connections open, and no zone of A is filled.",
      "RS-1 active: 2 connections open, and none of its zones is filled on B.Cu.",
    ]);
  });

  it("lack a net without pads that KiCad 9's table still lists, whichever way they are judged", () => {
    // The table lists OLD as net 2, but no pad carries it, so the net counts as missing from the
    // board.
    const listed = new BoardFile(
      "amp.kicad_pcb",
      `(kicad_pcb (version 20241229) (layers (0 "F.Cu" signal)) (net 0 "") (net 1 "A") (net 2 "OLD")
        (footprint "L:P" (layer "F.Cu") (at 0 0) (property "Reference" "J1")
          (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu") (net 1 "A"))))`,
    );
    const [active, done] = [step("RS-1", ["A", "OLD"]), step("RS-1", ["A", "OLD"], { state: "done" })];
    expect(judge(plan(active), ["A"], listed).summary.at(-1)).toMatch(/, but the board has no net OLD\.$/);
    // The active step stays as it is, and the one marked done goes back to active. Both functions
    // have to judge alike, or a step would flip between them.
    expect([plan(active), plan(done)].map((each) => stepsOnBoard(each, listed))).toEqual([
      [],
      [{ id: "RS-1", state: "active" }],
    ]);
  });

  it("are not done with a connection open whose net KiCad's report names without the board's escapes", () => {
    const layout = plan(step("RS-1", ["/VPP{slash}MCLR"]));
    // The step writes "{slash}" where the report has "/". Compared as plain text they would not
    // match, and the open connection would be lost.
    const { summary } = judge(layout, ["/VPP{slash}MCLR"], board, [open("Pad 1 [/VPP/MCLR] of U1 on F.Cu")]);
    expect(summary.at(-1)).toMatch(/^RS-1 active: 1 connection open/);
  });

  it("are not done while KiCad finds their nets shorted, but for what a footprint draws across its pads", () => {
    const short = (type: string, ...items: string[]) => finding(type, items);
    const swapped = short("shorting_items", "Track [A] on F.Cu, length 4 mm", "Pad 9 [<no net>] of U3 on F.Cu");
    const crossed = short("tracks_crossing", "Track [A] on F.Cu, length 4 mm", "Track [B] on F.Cu, length 4 mm");
    const antenna = short("shorting_items", "Pad 1 [A] of AE1 on F.Cu", "Polygon [<no net>] of AE1 on F.Cu");
    const feed = short("shorting_items", "Track [A] on F.Cu, length 2 mm", "Segment [<no net>] of AE1 on F.Cu");
    const other = short("shorting_items", "Track [B] on F.Cu, length 2 mm", "Segment [<no net>] of AE1 on F.Cu");
    // A pad joined to a drawing of its own part is no fault, and neither is one net feeding that
    // drawing. Once B reaches the same drawing as A, the two nets are joined through it, so [feed,
    // other] keeps the step active. An excluded finding does not count.
    const found = [[swapped], [crossed], [feed, other], [{ ...crossed, excluded: true }], [antenna], [feed]];
    const states = found.map((shorts) => {
      const [drawn, done] = [step("RS-1", ["A"]), step("RS-1", ["A"], { state: "done" })];
      const { routing, summary } = judge(plan(drawn), ["A"], board, shorts);
      return [routing[0]!.state, summary.at(-1), stepsOnBoard(plan(done), board, shorts)];
    });
    const shorted = "RS-1 active: 0 connections open, and KiCad finds A shorted to other nets.";
    const [active, done] = [
      ["active", shorted, [{ id: "RS-1", state: "active" }]],
      ["done", "RS-1 done.", []],
    ];
    expect(states).toEqual([active, active, active, done, done, done]);
  });

  it("count their open connections as KiCad does, whatever copper it names", () => {
    // There are two gaps. U1 leads only to its via at 2,0, while the plane begins at x 20, and the
    // track at y 20 touches nothing. U2 reaches the plane through its via at 32,0.
    const on = boardOf(
      part("U1", "0 0", ["GND", "0 0"]),
      part("U2", "30 0", ["GND", "0 0"]),
      ...[track("GND", "0 0", "2 0"), via("GND", "2 0"), via("GND", "50 0")],
      filled("GND", "B.Cu", "plane", 20, -5, 60, 5),
      ...[track("GND", "30 0", "32 0"), via("GND", "32 0"), track("GND", "0 20", "5 20")],
    );
    const ground = { kind: "ground", nets: ["GND"] } as unknown as ClassRow;
    const serving = (id: string, ...refs: string[]) => step(id, ["GND"], { refs });
    const steps = [serving("RS-1"), serving("RS-2", "U1"), serving("RS-3", "U2")];
    const layout = { ...plan(...steps), classes: [ground] };
    const opens = (found: Finding[] | null) =>
      judge(layout, ["GND"], on, found).routing.map(({ unconnected }) => unconnected[1]);
    const found = [
      open("Via [GND] on F.Cu - B.Cu", "Zone [GND] on B.Cu"),
      open("Track [GND] on F.Cu, length 5 mm", "Via [GND] on F.Cu - B.Cu"),
    ];
    // U2 is on the plane: the way from U1 is not its step's to draw.
    expect(opens(null)).toEqual([2, 2, 0]);
    expect(opens(found)).toEqual([2, 2, 0]);
    // An empty report is an answer: KiCad found nothing open, and that outweighs the count from
    // the copper. Only null falls back on the board.
    expect(opens([])).toEqual([0, 0, 0]);
  });

  it("tell no progress where another part's connection was drawn", () => {
    const parts = [
      part("U1", "0 0", ["GND", "0 0"]),
      part("U2", "10 0", ["GND", "0 0"]),
      part("U3", "20 0", ["GND", "0 0"]),
    ];
    const start = boardOf(...parts, track("GND", "0 0", "10 0"));
    const on = boardOf(...parts, track("GND", "0 0", "10 0"), track("GND", "10 0", "20 0"));
    const classes = [{ kind: "ground", nets: ["GND"] } as unknown as ClassRow];
    const before = [open("Pad 1 [GND] of U2 on F.Cu", "Pad 1 [GND] of U3 on F.Cu")];
    const opens = (...refs: string[]) => {
      const layout = { ...plan(step("RS-1", ["GND"], { refs })), classes };
      // The edit joined U2 to U3. The step for U1 had nothing open before and gets no credit,
      // while the one for U3 goes from 1 to 0.
      const { routing } = routingFacts({ layout, start, board: on, before, after: [], written }, new Set(["GND"]));
      return routing[0]!.unconnected;
    };
    expect([opens("U1"), opens("U3")]).toEqual([
      [0, 0],
      [1, 0],
    ]);
  });

  it("that share a net tell its broken rules once", () => {
    // The second track folds back at 10,0 with a corner of about 22 degrees, which breaks the rule
    // on A once, though two steps hold that net.
    const bent = boardOf(track("A", "0 0", "10 0"), track("A", "10 0", "5 2"));
    const { summary } = judge(plan(step("RS-1", ["A"]), step("RS-2", ["A"])), ["A"], bent);
    expect(summary.filter((text) => text.includes("LW-605"))).toHaveLength(1);
  });

  it("are done with a controlled line only once it is measured", async () => {
    const layout = plan(step("RS-1", ["RF"]));
    const done = plan(step("RS-1", ["RF"], { state: "done" }));
    // Draws RF between two pads of one part. STACKUP and a plane come only through more, because
    // without the stackup there is no impedance to compute.
    const line = (length: number, ...more: string[]) =>
      boardOf(
        part("J1", "0 0", ["RF", "0 0"], ["RF", `${length} 0`]),
        track("RF", "0 0", `${length} 0`, { width: 0.35 }),
        ...more,
      );
    const plane = filled("GND", "In1.Cu", "plane", -5, -5, 15, 5);
    const drawn = (on: BoardFile) => judge(layout, ["RF"], on);

    expect(drawn(line(10, plane)).summary).toContain(
      "RS-1 active: its connections are made, but there is no impedance result for RF: a controlled line is done once measured on its layer over its plane.",
    );
    const can = ["CAN_H", "CAN_L"];
    const wires = can.flatMap((net, i) => [
      part(`J${i}`, `0 ${i * 4}`, [net, "0 0"], [net, "10 0"]),
      track(net, `0 ${i * 4}`, `10 ${i * 4}`),
    ]);
    const target = { mode: "diff", ohms: 120, tolerance: 0.1 };
    const bus = {
      ...plan(step("RS-1", can)),
      classes: [{ ...controlled, nets: can, pairs: [can], target } as ClassRow],
    };
    // The same lack of a measurement that keeps RF active does not hold back this pair: CAN is
    // done once it is connected.
    expect(judge(bus, can, boardOf(...wires, plane)).summary.at(-1), "works at any impedance").toBe("RS-1 done.");
    expect(drawn(line(10, plane, STACKUP))).toMatchObject({
      routing: [{ state: "done", impedance: [expect.stringMatching(/^RF: (49|50)\.\d Ω \(target 50 Ω ±10%\)$/)] }],
    });
    expect(drawn(line(1.2)).routing[0]!.state, "all of it within its pads").toBe("done");
    const short = boardOf(
      part("J1", "0 0", ["RF", "0 0", 0.1]),
      track("RF", "0 0", "0.8 0", { width: 0.15 }),
      plane,
      STACKUP,
    );
    expect(drawn(short).routing[0], "measured, and too short to judge").toMatchObject({
      state: "done",
      impedance: [expect.stringContaining("too short to judge")],
    });
    // With the stackup given but no plane below, the edit is refused outright instead of leaving
    // the step active.
    expect(drawn(line(10, STACKUP)).refuse).toBe(
      "Not done: RF has no reference plane under it on In1.Cu. Nothing was written.",
    );

    // A missing stackup alone does not reopen a step that is already done, but a missing plane
    // does, unless an accepted waiver covers that rule for the net.
    expect(stepsOnBoard(done, line(10, plane))).toEqual([]);
    expect(stepsOnBoard(done, line(10))).toEqual([{ id: "RS-1", state: "active" }]);
    const waiver = { id: "LD-1", kind: "waiver", rule: "LW-602", target: "RF", status: "accepted" };
    expect(
      stepsOnBoard({ ...done, decisions: [waiver as LayoutRecord["decisions"][number]] }, line(10)),
      "waived",
    ).toEqual([]);
    // A mask this thick and with so high a permittivity lowers the impedance, so the line that met
    // 50 Ω ±10% no longer does. The fab therefore has to reach the calculation.
    const coated: Fab = {
      ...fabOf("generic"),
      solderMask: { ...TYPICAL_MASK, onCopper: 0.3, onLaminate: 0.3, er: 30 },
    };
    const moves = (fab?: Fab) => movesOn(line(10, plane, STACKUP), done, null, null, fab, null);
    expect([await moves(), await moves(coated)], "under the fab's mask").toEqual([
      [],
      [{ id: "RS-1", state: "active" }],
    ]);
    expect(stepsOnBoard(layout, board)).toEqual([]);
  });

  it("move to what the board holds", () => {
    const layout = plan(
      step("RS-1", ["A"]),
      step("RS-2", ["B"], { state: "done" }),
      step("RS-3", ["GND"], { kind: "planes" }),
      step("RS-4", ["B"], { state: "planned" }),
      step("RS-5", ["A"], { state: "planned" }),
      step("RS-6", ["GND"], { kind: "planes", state: "planned" }),
      step("RS-7", ["A"], { state: "deferred" }),
      step("RS-8", ["NEW"], { state: "planned" }),
      step("RS-9", ["A"], { state: "planned", refs: ["U9"] }),
      step("RS-10", ["GONE"], { state: "done" }),
      step("RS-11", ["GND"], { state: "deferred" }),
    );
    // Planned and active steps become done where their copper exists, and RS-2 falls back because
    // B is open. RS-10 returns to planned, as no pad has its net. The deferred steps stay, as do
    // RS-4 with B open, RS-8 without its net and RS-9 without its part.
    const moves = [
      { id: "RS-1", state: "done" },
      { id: "RS-2", state: "active" },
      { id: "RS-3", state: "done", open: [{ net: "GND", count: 2 }] },
      { id: "RS-5", state: "done" },
      { id: "RS-6", state: "done", open: [{ net: "GND", count: 2 }] },
      { id: "RS-10", state: "planned" },
    ];
    expect(stepsOnBoard(layout, board)).toEqual(moves);
    const found = [open("Pad 1 [B] of U1 on F.Cu"), open("Pad 1 [A] of U1 on F.Cu")];
    const floats = { state: "done", open: [{ net: "GND", count: 1 }] };
    // KiCad now reports A as open, so RS-1 and RS-5 no longer move. It names no opening on GND,
    // yet one is still counted, as the fill touches no pad.
    const told = [moves[1], { id: "RS-3", ...floats }, { id: "RS-6", ...floats }, moves[5]];
    expect(stepsOnBoard(layout, board, found), "by KiCad's word").toEqual(told);
    // Pads are led to their planes by the steps that have their nets, and where none has them, by that of the planes.
    const [planes, others] = [step("RS-1", ["GND"], { kind: "planes" }), step("RS-2", ["GND"], { state: "planned" })];
    // The copper is the same both times. With RS-2 there to lead the pads to the plane, the planes
    // step is done once its zones are filled; alone, it has to answer for the two open connections
    // itself.
    expect([plan(planes, others), plan(planes)].map((each) => judge(each, ["GND"]).summary)).toEqual([
      expect.arrayContaining(["RS-1 done, as its zones are filled, with 2 connections open."]),
      expect.arrayContaining(["RS-1 active: 2 connections open."]),
    ]);
    const done = { ...planes, state: "done" as const };
    // The same rule applied to a step already done: it stays so beside RS-2 and is reopened when
    // alone.
    expect([plan(done, others), plan(done)].map((each) => stepsOnBoard(each, board))).toEqual([
      [],
      [{ id: "RS-1", state: "active" }],
    ]);
  });
});
