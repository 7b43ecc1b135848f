/*
 * Tests the board operations on a small board built from strings, without KiCad. The board
 * function wraps the given items in a fixed header, run applies one operation with countable
 * uuids, and the tests look at the summary, the new text, the warnings or the error. Two large
 * tables hold an accepted and a refused set of operations; the tests around them cover what needs
 * several steps, such as outlines, groups and keepouts that follow their part. The item constants
 * at the top are shared, so changing a coordinate there changes expected numbers in many cases.
 */
import { BoardFile } from "@gavrovesk/kicad/board";
import { ruleAreas } from "@gavrovesk/kicad/geometry";
import { type BoardItemOp, type BoardItemsOptions, editItems, extendEnd, zoneNode } from "@gavrovesk/kicad/pcbops";
import { zones } from "@gavrovesk/kicad/zones";
import { centreOf } from "@gavrovesk/protocol/box";
import { describe, expect, test } from "vitest";

/** A board as KiCad 9 lays it out, with these items after its net table. */
function board(...items: string[]): BoardFile {
  // Four copper layers, listed from front to back, and the nets GND (1) and VCC (2). The expected
  // texts rely on these numbers: a track on VCC is written with "(net 2)", and "*.Cu" stands for
  // F.Cu, In1.Cu, In2.Cu and B.Cu.
  const text = `(kicad_pcb
	(version 20241229)
	(general
		(thickness 1.6)
	)
	(layers
		(0 "F.Cu" signal)
		(4 "In1.Cu" signal)
		(6 "In2.Cu" signal)
		(2 "B.Cu" signal)
		(25 "Edge.Cuts" user)
		(31 "F.CrtYd" user "F.Courtyard")
	)
	(setup
		(pad_to_mask_clearance 0)
	)
	(net 0 "")
	(net 1 "GND")
	(net 2 "VCC")
	${items.join("\n\t")}
)
`;
  // The refusal messages quote this file name.
  return new BoardFile("amp.kicad_pcb", text);
}

/**
 * Stands at 10, 10, turned by 30 degrees, so that a mistake in turning shows in the numbers. Pad 2
 * occurs twice on purpose: naming R1.2 is then ambiguous, while R1.1 is not.
 */
const FOOTPRINT = `(footprint "R:R1" (layer "F.Cu") (uuid "f1") (at 10 10 30) (property "Reference" "R1" (at 0 0 0) (layer "F.SilkS") (uuid "p1"))
		(fp_rect (start -2 -1) (end 2 1) (layer "F.CrtYd") (uuid "d1"))
		(pad "1" smd rect (at -1 0 30) (size 1 0.5) (layers "F.Cu") (net 1 "GND") (uuid "a1")) (pad "2" smd rect (at 1 0 30) (size 1 1) (layers "F.Cu") (uuid "a2")) (pad "2" smd rect (at 1 1 30) (size 1 1) (layers "F.Cu") (uuid "a3")))`;
const LOCKED = '(footprint "R:R2" (locked yes) (layer "F.Cu") (uuid "f2") (at 0 0) (property "Reference" "R2"))';
/**
 * A single open line, which makes the old outline's box 5 mm wide and 0 mm high, with its corner
 * at 0, 0.
 */
const EDGE = '(gr_line (start 0 0) (end 5 0) (layer "Edge.Cuts") (uuid "e1"))';
/**
 * The width of 0.25 mm matters to the extend cases: a shortened segment keeps at least half of it,
 * 0.125 mm.
 */
const segment = (from: string, to: string, uuid: string, layer = "F.Cu") =>
  `(segment (start ${from}) (end ${to}) (width 0.25) (layer "${layer}") (net 1) (uuid "${uuid}"))`;
/**
 * A square from 0, 0 to 9, 9. Whatever is passed as more goes in before the polygon, which lets
 * the same form serve as a locked zone, a teardrop or, with KEEPOUT, a rule area.
 */
const zone = (name: string, uuid: string, more = "") =>
  `(zone (net 1) (net_name "GND") (layers "*.Cu") (uuid "${uuid}") ${name && `(name "${name}")`} (hatch edge 0.5) (connect_pads no (clearance 0.3)) (min_thickness 0.25) (fill yes (thermal_gap 0.5)) ${more} (polygon (pts (xy 0 0) (xy 9 0) (xy 9 9) (xy 0 9))))`;
const KEEPOUT =
  "(keepout (tracks not_allowed) (vias allowed) (pads allowed) (copperpour allowed) (footprints allowed))";

/**
 * Gives new1, new2 and so on, so that a test can name the uuid of an item before it is made.
 */
function uuids(): () => string {
  let count = 0;
  return () => `new${++count}`;
}
/**
 * Starts a new count for every call, so the first item made in a run is new1. The options come
 * last and can replace the uuid source.
 */
const run = (on: BoardFile, op: BoardItemOp, options: BoardItemsOptions = {}) =>
  editItems(on, [op], { uuid: uuids(), ...options });

// The old board spans 10, 10 to 50, 40. No origin is given, so the new one keeps the corner at 10,
// 10 and ends at 40, 40: the hole at x = 15 and the triangular slot lie inside, the hole at x = 45
// does not.
test("a new outline keeps the corner and the cut-outs inside it, and names those that go", () => {
  const drawn = (form: string, uuid: string) => `(${form} (layer "Edge.Cuts") (uuid "${uuid}"))`;
  const hole = (x: number) => drawn(`gr_circle (center ${x} 15) (end ${x + 1} 15)`, `hole${x}`);
  // Each string closes the start form and opens the end form, to fit the template below. The three
  // lines make a closed triangle, which has to be kept as a whole.
  const slot = ["20 20) (end 25 20", "25 20) (end 22 25", "22 25) (end 20 20"];
  const items = [
    drawn("gr_rect (start 10 10) (end 50 40)", "old"),
    ...[hole(15), hole(45)],
    ...slot.map((ends, i) => drawn(`gr_line (start ${ends})`, `slot${i}`)),
  ];
  const { board: now, outline, warnings } = run(board(...items), { op: "outline", size: [30, 30] });
  // Collects the uuids left in the text: "old" and "hole45" must be missing, and the new outline
  // is one item, new1.
  expect(now.text.match(/(?<=uuid ")\w+/g)!.sort()).toEqual(["hole15", "new1", "slot0", "slot1", "slot2"]);
  expect(outline).toEqual({ x1: 10, y1: 10, x2: 40, y2: 40 });
  expect(warnings).toEqual(["Cut-outs that don’t lie inside the new outline went with the old one: at 45, 15."]);
});

test("a new outline tells what shape goes with the old one, and which zones end short of it", () => {
  // Draws the first outline, then replaces it, and returns the warnings of the second run alone.
  // The pour from 0, 0 to 9, 9 is there in both.
  const told = (old: BoardItemOp, now: BoardItemOp) => run(run(board(zone("pour", "z1")), old).board, now).warnings;
  const outline = { op: "outline", origin: [0.5, 0.5] } as const;
  // A wide bar with a narrower tongue. The warning gives its corners as written here, without
  // adding the origin of 0.5, 0.5.
  const tongue = [[0, 0], [8, 0], [8, 5], [6, 5], [6, 9], [2, 9], [2, 5], [0, 5]] as const; // biome-ignore format: one line
  const rounded = { ...outline, shape: "rounded", size: [8, 8], radius: 1 } as const;
  expect(told({ ...outline, polygon: tongue }, { ...outline, size: [7, 9] })).toEqual([
    expect.stringContaining("It ran: 0, 0; 8, 0; 8, 5; 6, 5; 6, 9; 2, 9; 2, 5; 0, 5."),
  ]);
  // A square with one corner cut away still has a full 9 × 9 box, so the loss of its shape cannot
  // be told from the box alone.
  const notched = [[2, 0], [9, 0], [9, 9], [0, 9], [0, 2], [2, 2]] as const; // biome-ignore format: one line
  expect(told({ ...outline, polygon: notched }, { ...rounded, size: [9, 9] })).toEqual([
    expect.stringContaining("It ran: 2, 0; 9, 0;"),
  ]);
  const line = (ends: string) => `(gr_line ${ends} (layer "Edge.Cuts") (uuid "${ends}"))`;
  // Six corners but five lines: the side from 0, 9 back to 0, 0 is left out, so the outline is
  // open.
  const corners = ["0 0", "9 0", "9 5", "4 5", "4 9", "0 9"];
  // After slice(1) the index points at the corner before, so the first line runs from 0 0 to 9 0.
  const open = corners.slice(1).map((end, i) => line(`(start ${corners[i]}) (end ${end})`));
  expect(run(board(...open), { ...outline, size: [9, 9] }).warnings).toEqual([
    expect.stringContaining("was not closed, and its shape is gone. It ran: 0, 0; 9, 0; 9, 5; 4, 5; 4, 9; 0, 9."),
  ]);
  // Rounded to rounded with the same radius loses no shape, and the pour reaches past the new
  // right side at 7.5, so there is nothing to tell.
  expect(told(rounded, { ...rounded, size: [7, 8] })).toEqual([]);
  // The new right side is at 0.5 + 14 = 14.5 and the pour ends at 9, which leaves 5.5 mm. It had
  // reached past the old side at 8.5, so the gap is new.
  expect(told(rounded, { ...outline, size: [14, 8] })).toEqual([
    "The old outline had rounded corners, 1 mm.",
    expect.stringContaining("end inside the new one: pour by 5.5 mm."),
  ]);
});

describe("each operation says what it did", () => {
  const items = [FOOTPRINT, LOCKED, EDGE, segment("20 0", "21 0", "t1"), zone("pour", "z1"), zone("K", "k1", KEEPOUT)];
  const rect = { at: [1, 1], size: [2, 2] } as const;
  // An operation, its exact summary and, in some cases, a piece of the text it writes. The pad
  // corner is worked out from R1 at 10, 10 and 30°: the pad's corner at -1.5, -0.25 turns to
  // -1.424038, 0.533494, which gives 8.575962, 10.533494. Shortening by 0.875 leaves 1 - 0.875 =
  // 0.125 mm, just the permitted rest. Angles come out normalised, 270 as -90, and a uuid named
  // twice counts as one removed item.
  const cases: [BoardItemOp, string, string?][] = [
    [{ op: "move", ref: "R1", by: [1, -0.5] }, "moved R1 by 1, -0.5 mm", "(at 11 9.5 30)"],
    [{ op: "rotate", ref: "R1", angle: 270 }, "turned R1 to -90°", "(at 10 10 -90)"],
    [{ op: "flip", ref: "R1" }, "flipped R1 to the back", "(at 10 10 -30)"],
    [{ op: "place", ref: "R1", at: [1, 2] }, "placed R1 at 1, 2, 30°", "(at 1 2 30)"],
    [{ op: "place", ref: "R1", rotation: 0, side: "back" }, "placed R1 at 10, 10, on the back", '(layer "B.Cu")'],
    [{ op: "lock", refs: ["R1", "R2"] }, "locked R1", '(footprint "R:R1"\n\t\t(locked yes)'],
    [{ op: "lock", refs: ["R2"] }, "R2 already locked"],
    [{ op: "outline", size: [4, 3] }, "outline: rectangle 4 × 3 mm from 0, 0 (replaced 1 Edge.Cuts item)", "(end 4 3)"],
    [
      { op: "outline", shape: "rounded", size: [4, 3], radius: 1 },
      "outline: rounded rectangle 4 × 3 mm from 0, 0, corners 1 mm (replaced 1 Edge.Cuts item)",
    ],
    [
      { op: "keepout", id: "A", rect, no: { footprints: true } },
      "keepout A on every copper layer; not allowed: footprints",
      "(tracks allowed)",
    ],
    [
      { op: "keepout", id: "A", circle: { at: [1, 1], r: 1 }, layers: ["B.Cu", "F.Cu"], no: { vias: false } },
      "keepout A on F.Cu, B.Cu; not allowed: tracks, copperpour",
    ],
    [
      { op: "rule_area", name: "Q", around: { ref: "R1", margin: 1 }, layers: ["F.Cu"], rules: { tracks: "allowed" } },
      "rule area Q (uuid new1) on F.Cu, R1's courtyard (front) plus 1 mm; not allowed: vias, copperpour",
    ],
    [
      { op: "rule_area", around: { ref: "R1" }, layers: ["F.Cu"], rules: { pads: "not_allowed" } },
      "rule area (uuid new1) on F.Cu, R1's courtyard (front) plus 0 mm; not allowed: tracks, vias, pads, copperpour. No track reaches R1's own pads: leave a way to them with points, or allow tracks",
    ],
    [
      { op: "rule_area", under: { pad: "R1.1", layers: ["In1.Cu"] } },
      "rule area (uuid new1) on In1.Cu, under R1.1 plus 0 mm; not allowed: tracks, vias, copperpour",
      "(xy 8.575962 10.533494)",
    ],
    [{ op: "rule_area_delete", area: "k1" }, "rule area K deleted"],
    [
      { op: "track", net: "VCC", segments: [{ from: [0, 0], to: [1, 1], width: 0.2, layer: "B.Cu" }] },
      "track VCC: 1 segment",
      "(net 2)",
    ],
    [{ op: "via", net: "GND", at: [1, 2.5], size: 0.6, drill: 0.3 }, "via GND at 1, 2.5"],
    [
      { op: "zone", net: "GND", name: "A", polygon: [[0, 0], [1, 0], [1, 1]], layers: ["F.Cu", "In1.Cu"] },
      "zone A (GND) on F.Cu, In1.Cu",
    ],
    [
      { op: "zone_edit", zone: "pour", set: { priority: 3, clearance: 0.2, minWidth: 0.1, thermal: { gap: 1, spoke: 2 } } },
      "zone pour: priority 3, clearance 0.2 mm, minimum width 0.1 mm, thermal relief 1/2 mm",
      "(connect_pads no",
    ],
    [{ op: "zone_edit", zone: "pour", set: { connect: "solid", name: "b" } }, "zone pour: solid pad connections, named b", '(name "b")'],
    [{ op: "zone_edit", zone: "z1", cut: [[1, 1], [2, 1], [2, 2]] }, "zone pour: cut 3-cornered hole", "(xy 1 1) (xy 2 1) (xy 2 2)"],
    [{ op: "zone_edit", zone: "GND@In2.Cu" }, "zone pour: unchanged"],
    [{ op: "zone_delete", zone: "pour" }, "zone pour deleted"],
    [{ op: "remove", uuids: ["t1", "", "t1"] }, "removed 1 item"],
    [{ op: "remove", uuids: [] }, "removed 0 items"],
    [
      { op: "extend", net: "GND", end: [21, 0], by: -0.875 },
      "extend GND: the open end at 21, 0 shortened by 0.875 mm, its segment 0.125 mm, the end now at 20.125, 0",
      "(end 20.125 0)",
    ],
  ]; // biome-ignore format: a table
  test.each(cases)("%j", (op, said, written = "") => {
    // Built anew for each case, so the cases do not depend on each other's edits.
    const on = board(...items);
    const { summary, text } = run(on, op);
    expect(summary).toEqual([said]);
    expect(text).toContain(written);
    // Parses the result again to catch broken brackets or lost items. The header has seven forms
    // and the list above six, and no case here takes away more than one, so the count stays well
    // over 8.
    expect(new BoardFile("again", text).root.items.length).toBeGreaterThan(8);
  });
});

test("a zone that was drawn along the outline follows a new one", () => {
  const rect = '(gr_rect (start 0 0) (end 9 9) (layer "Edge.Cuts") (uuid "e1"))';
  // Pulls one corner in from 9, 9 to 8, 8. This zone no longer runs along the outline and so must
  // keep its shape.
  const inner = zone("inner", "z2").replace("(xy 9 9)", "(xy 8 8)");
  const { summary, text } = run(board(rect, zone("pour", "z1"), inner), { op: "outline", size: [12, 7] });
  // The first line of the summary is the outline's own; the zones that followed it come second.
  expect(summary[1]).toBe("drawn along the new outline: zone pour");
  const drawn = new BoardFile("again", text);
  // The pour gets the new corner 12, 7. The inner zone keeps 8, 8 even though the new board ends
  // at y = 7.
  expect(["pour", "inner"].map((name) => zones(drawn).find((each) => each.name === name)!.outline[0])).toEqual([
    expect.arrayContaining([[12, 7]]),
    expect.arrayContaining([[8, 8]]),
  ]);
});

describe("what cannot be done safely is refused", () => {
  // Only the uuid changes, so both footprints carry the reference R1.
  const twin = FOOTPRINT.replace("f1", "f9");
  // Holds the conflicts that the cases need: t1 and t2 meet at 21, 0, the arc ends free at 24, 0,
  // the via shares the uuid t1 with a segment, and two zones and two rule areas each have the same
  // name.
  const items = [
    FOOTPRINT,
    LOCKED,
    segment("20 0", "21 0", "t1"),
    segment("21 0", "22 0", "t2"),
    '(arc (start 22 0) (mid 23 1) (end 24 0) (width 0.2) (layer "F.Cu") (net 1) (uuid "c1"))',
    '(via (at 50 50) (size 1) (drill 0.5) (layers "F.Cu" "B.Cu") (net 1) (uuid "t1"))',
    zone("pour", "z1"),
    zone("pour", "z2"),
    zone("K", "k1", KEEPOUT),
    zone("K", "k2", KEEPOUT),
  ];
  // Taken in the order 0, 2, 1, 3, these corners give the bow below, whose edges cross at 1.5,
  // 1.5.
  const square = [[1, 1], [2, 1], [2, 2], [1, 2]] as const; // biome-ignore format: a square
  const bow = [square[0], square[2], square[1], square[3]];
  // An operation and a part of the message that must come. Several cases sit just past a limit:
  // extending by 20.001 where 20 is the most, or shortening a 1 mm segment by 0.876, which would
  // leave 0.124 mm where 0.125 must remain. The same cut by 0.875 is accepted in the table further
  // up. Where a name fits two items, the message has to list or ask for uuids instead of picking
  // one.
  const cases: [BoardItemOp, string][] = [
    [{ op: "move", ref: "R9", by: [1, 1] }, "No footprint R9 on amp.kicad_pcb."],
    [{ op: "move", ref: "R2", by: [1, 1] }, "R2 is locked. The person unlocks it in KiCad."],
    [{ op: "move", ref: "R1", by: [1, Number.NaN] }, "move R1: by must be two numbers (mm)."],
    [{ op: "keepout", id: "A", polygon: square.slice(2) }, "keepout A: give a circle, a rect or a polygon of three or more points."],
    [{ op: "keepout", id: "K", polygon: square }, "keepout K: a rule area of that name is on amp.kicad_pcb"],
    [{ op: "rule_area", points: bow, layers: ["F.Cu"] }, "edges that do not cross"],
    [{ op: "rule_area", points: square }, "rule_area: name the copper layers it covers"],
    [{ op: "rule_area", points: square, around: { ref: "R1" }, layers: ["F.Cu"] }, "rule_area: give the polygon one way"],
    [{ op: "rule_area", points: square, name: "K", layers: ["F.Cu"] }, "rule_area K: a rule area of that name is on amp.kicad_pcb"],
    [{ op: "rule_area", under: { pad: "R1" }, layers: ["F.Cu"] }, 'pad number, "J1.1"; got "R1".'],
    [{ op: "rule_area", under: { pad: "R1.3" }, layers: ["F.Cu"] }, "R1 has no pad 3 (it has 1, 2)."],
    [{ op: "rule_area", under: { pad: "R1.2" }, layers: ["F.Cu"] }, "R1 has 2 pads numbered 2; the area under one of them needs points."],
    [{ op: "rule_area_delete", area: "K" }, "2 rule areas are named K on amp.kicad_pcb; name the one to delete by its uuid."],
    [{ op: "via", net: "X", at: [0, 0], size: 1, drill: 1 }, "amp.kicad_pcb has no net X."],
    [{ op: "zone_edit", zone: "z1", set: { priority: 2.5 } }, "zone_edit pour: priority is a whole number 0 to 100."],
    [{ op: "zone_edit", zone: "z1", set: { clearance: Number.NaN } }, "zone_edit pour: clearance is 0 mm or more."],
    [{ op: "zone_edit", zone: "z1", set: { connect: "none" as "solid" } }, 'zone_edit pour: connect is "solid" or "thermal".'],
    [{ op: "zone_edit", zone: "z1", set: { thermal: { gap: 1 } as { gap: number; spoke: number } } }, "zone_edit pour: thermal is a gap and a spoke"],
    [{ op: "zone_edit", zone: "z1", cut: [[1, 1], [2, 2], [10, 1]] }, "zone_edit pour: the cut must lie inside the zone's outline"],
    [{ op: "zone_delete", zone: "pour" }, "2 zones are named pour on amp.kicad_pcb; name the one to change by its uuid: z1 (GND on F.Cu, In1.Cu, In2.Cu, B.Cu); z2 (GND on"],
    [{ op: "zone_delete", zone: "GND@F.Cu" }, "2 zones are GND zones on F.Cu on amp.kicad_pcb; name the one to change by its uuid: z1 ("],
    [{ op: "zone_delete", zone: "K" }, "No copper zone K on amp.kicad_pcb."],
    [{ op: "remove", uuids: ["t2", "z1"] }, "remove takes tracks, vias and teardrops; delete a zone with zone_delete."],
    [{ op: "remove", uuids: ["t2", "x", "y"] }, "2 of the items to remove are not on amp.kicad_pcb."],
    [{ op: "remove", uuids: ["t1"] }, "1 more items than named match on amp.kicad_pcb; nothing was removed."],
    [{ op: "segment", uuid: "c1", start: [0, 0], end: [1, 1] }, "No track segment c1 on amp.kicad_pcb."],
    [{ op: "extend", net: "GND", end: [20, 0], by: 20.001 }, "extend GND: by is mm, not 0, at most 20 either way."],
    [{ op: "extend", net: "GND", end: [20, 0], by: -0.876 }, "it cannot be shortened by 0.876 mm (it keeps at least half its width, 0.125 mm)."],
    [{ op: "extend", net: "GND", end: [21, 0], by: 1 }, "extend GND: the track end at 21, 0 meets other copper"],
    [{ op: "extend", net: "GND", end: [24, 0], by: 1 }, "extend GND: the end at 24, 0 is an arc's; only a straight segment is extended."],
    [{ op: "extend", net: "VCC", end: [20, 0], by: 1 }, "extend VCC: no track of VCC ends at 20, 0."],
    [{ op: "mounting_hole", ref: "R1", at: [0, 0], footprint: "M:H", libText: "", keepout: 3 }, "R1 is already on amp.kicad_pcb."],
  ]; // biome-ignore format: a table
  test.each(cases)("%j", (op, message) => {
    // A string given to toThrow needs to be only a part of the message, which is why many entries
    // stop in the middle of a sentence.
    expect(() => run(board(...items), op)).toThrow(message);
  });
  test("zones, rule areas and track ends that somebody has locked", () => {
    // The lock goes in through the same argument as the keepout rules, so the rule area needs both
    // in one string.
    const held = [zone("pour", "z1", "(locked yes)"), zone("K", "k1", `(locked yes) ${KEEPOUT}`)];
    const track = segment("20 0", "21 0", "t1").replace("(segment", "(segment (locked yes)");
    // Returns a function and does not run the operation yet, because expect has to make the call
    // itself to catch the error.
    const refused = (op: BoardItemOp) => () => run(board(...held, track), op);
    const unlock = "is locked. The person unlocks it in KiCad.";
    expect(refused({ op: "zone_delete", zone: "pour" })).toThrow(`Zone pour ${unlock}`);
    expect(refused({ op: "zone_edit", zone: "GND@F.Cu", set: { priority: 2 } })).toThrow(`Zone pour ${unlock}`);
    expect(refused({ op: "rule_area_delete", area: "K" })).toThrow(`Rule area K ${unlock}`);
    expect(refused({ op: "extend", net: "GND", end: [21, 0], by: 1 })).toThrow(`The track of GND at 21, 0 ${unlock}`);
  });
  test("two footprints of one reference", () => {
    // The twin is added here and not to the list above, where it would make every case on R1 fail
    // with this message first.
    const refused = () => run(board(FOOTPRINT, twin), { op: "flip", ref: "R1" });
    expect(refused).toThrow("R1 is on amp.kicad_pcb 2 times; give each footprint its own reference first.");
  });
});

test("a zone of several layers is not changed by the name of one of them", () => {
  const cut = [[1, 1], [2, 1], [2, 2]] as const; // biome-ignore format: a triangle
  const ops = (zone: string): BoardItemOp[] => [
    { op: "zone_edit", zone, cut },
    { op: "zone_edit", zone, set: { connect: "solid" } },
    { op: "zone_delete", zone },
  ];
  // "F&B.Cu" covers F.Cu and B.Cu but no inner layer, so the zone on In1.Cu stays apart from it.
  const spanning = zone("pour", "z1").replace("*.Cu", "F&B.Cu");
  const inner = zone("pour", "z2").replace("*.Cu", "In1.Cu");
  // The message has to offer a name that works: "pour" while it is the only one, but the uuid z1
  // once a second zone is called pour too.
  for (const [on, name] of [
    [board(spanning), "pour"],
    [board(spanning, inner), "z1"],
  ] as const) {
    for (const op of ops("GND@F.Cu"))
      expect(() => run(on, op)).toThrow(
        `GND@F.Cu is one zone on F.Cu, B.Cu, and would change on all of them. If that is meant, name it ${name}; for one layer alone, `,
      );
    // The same three operations go through when the zone is named as the message says.
    for (const op of ops(name)) expect(run(on, op).text).not.toBe(on.text);
  }
  // The zone on In1.Cu has just that layer, so net and layer are enough to name it, and the
  // spanning zone keeps its layers.
  for (const op of ops("GND@In1.Cu")) expect(run(board(spanning, inner), op).text).toContain('"F&B.Cu"');
});

test("a run answers what KiCad must show, the outline and whether copper changed", () => {
  const on = board(FOOTPRINT, LOCKED, EDGE);
  // Comes from EDGE alone, a line along y = 0, hence a box without height.
  const outline = { x1: 0, y1: 0, x2: 5, y2: 0 };
  // Without operations the text comes back as it was, and the outline is still read from the
  // board.
  expect(editItems(on, [])).toEqual({
    board: on,
    text: on.text,
    summary: [],
    expect: [],
    outline,
    copper: false,
    warnings: [],
  });
  // A lock changes the file but moves no copper, so it must not be reported as a copper change.
  expect(run(on, { op: "lock", refs: ["R1"] }).copper).toBe(false);
  // Two operations on one part give one promise with the final state: 10 + 1 = 11 for both
  // coordinates, and 30 degrees turned to -30 by the flip.
  const turned = editItems(on, [
    { op: "flip", ref: "R1" },
    { op: "move", ref: "R1", by: [1, 1] },
  ]);
  const placement = { at: [11, 11], angle: -30, side: "back" };
  expect(turned).toMatchObject({
    copper: true,
    expect: [{ kind: "footprint", ref: "R1", footprint: "R:R1", ...placement }],
  });
});

test("a mounting hole takes its keepout along, and no other area of its name", () => {
  // Named like the footprint and centred on it at 10, 10. The other area of that name, added
  // below, is not centred on the part.
  const circle = { at: [10, 10], r: 3 } as const;
  const made = editItems(board(FOOTPRINT), [{ op: "keepout", id: "R1", circle }]).text;
  // The pattern finds the board's last bracket and puts a second rule area called R1 in front of
  // it, a square with its middle at 4.5, 4.5.
  const { text } = editItems(new BoardFile("both", made.replace(/\)\s*$/, `${zone("R1", "k1", KEEPOUT)})`)), [
    { op: "move", ref: "R1", by: [2, 1] },
    { op: "place", ref: "R1", at: [40, 50], rotation: 90 },
  ]);
  // The part goes to 12, 11 and then to 40, 50, and its own keepout must follow both times. The
  // other area stays at 4.5, 4.5, which rounds to 5, 5.
  const middles = ruleAreas(new BoardFile("again", text)).map(({ box }) => centreOf(box).map(Math.round));
  expect(middles).toEqual(expect.arrayContaining([[5, 5], [40, 50]])); // biome-ignore format: two points
});

test("items without a uuid go by where they stand", () => {
  // The teardrop z1 is written as a zone but treated otherwise: remove takes it, and a search for
  // a zone by net and layer passes over it.
  const on = board(segment("0 0", "1 0", ""), zone("", "z1", '(attr (teardrop (type "padvia")))'), zone("", "z2"));
  const node = on.root.items.find((item) => item.kind === "list" && item.name === "segment")!;
  // An item without a uuid is named by "@" and the offset at which it starts. That holds for this
  // one text; an edit ahead of the item would shift it. The calls below can share it because each
  // starts from the same unchanged board.
  const uuid = `@${node.start}`;
  expect(run(on, { op: "segment", uuid, start: [3, 3], end: [4, 4] }).text).toContain("(start 3 3) (end 4 4)");
  expect(run(on, { op: "remove", uuids: [uuid, "z1"] }).summary).toEqual(["removed 2 items"]);
  // The end at 0, 0 is the segment's start, so extending by 1 moves that start to -1, 0 and the
  // length grows from 1 to 2.
  expect(extendEnd(on, { net: "GND", end: [0, 0], by: 1 })).toMatchObject({
    atStart: true,
    to: [-1, 0],
    length: 2,
    uuid,
  });
  // Both zones are on GND and F.Cu, yet the name is not ambiguous: the teardrop does not count, so
  // the last zone is the answer.
  expect(zoneNode(on, "GND@F.Cu")).toBe(on.root.items.findLast((item) => item.kind === "list" && item.name === "zone"));
  expect(run(on, { op: "zone_edit", zone: "z2", set: { name: "pour" } }).text).toContain(
    '(uuid "z2")\n\t(name "pour")',
  );
});

test("what is removed leaves its groups, which go with their last item", () => {
  // The outer group holds the track c and, by its uuid g1, the inner group, so emptying the inner
  // one has to reach the outer one as well.
  const on = board(
    segment("0 0", "1 0", "a"),
    segment("5 0", "6 0", "b"),
    segment("9 0", "9 9", "c"),
    '(group "inner" (uuid "g1") (members "a" "b"))',
    '(group "outer" (uuid "g2") (members "c" "g1"))',
  );
  const one = run(on, { op: "remove", uuids: ["a"] }).text;
  expect(one).toContain('(group "inner" (uuid "g1") (members "b"))');
  // Starts from the text in which "a" is already gone. Removing "b" empties the inner group, which
  // goes, and its uuid must leave the outer group's members, so that "c" stands there alone.
  const two = run(new BoardFile(on.file, one), { op: "remove", uuids: ["b"] }).text;
  expect(two).not.toContain("inner");
  expect(two).toContain('(members "c")');
  // Removing the three tracks at once must clear both levels in a single run: the inner group
  // empties, and with "c" gone too the outer one has nothing left.
  expect(run(on, { op: "remove", uuids: ["a", "b", "c"] }).text).not.toContain("group");
});
