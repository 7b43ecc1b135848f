/*
 * Checks, on small boards written as text, which references are moved, hidden or left alone when
 * parts are placed. Each test builds footprints with their reference at a chosen spot, settles the
 * board for the parts named as placed, and reads the fields back from the result. Many tests then
 * settle that result again and expect no change, so a chosen place must also satisfy the rules
 * that led to it. The last tests also cover taking places over from another board and listing
 * references that don't show.
 */
import type { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, child, childrenOf, firstOf } from "@gavrovesk/kicad/cst";
import { hiddenReferences, keepClear, settleReferences } from "@gavrovesk/kicad/silkscreen";
import { expect, it } from "vitest";
import { boardOf } from "./copper.js";

/**
 * Most boards use this outline of 40 by 30 mm; y grows downwards, so a negative y in a reference
 * lies above its part.
 */
const EDGE = '(gr_rect (start 0 0) (end 40 30) (layer "Edge.Cuts"))';

/** A part of 2 by 1 mm with pads at its ends. Its reference stands at `text`, as seen from the part. */
const part = (ref: string, at: string, text = "0 -1.3 0", { more = "", own = "" } = {}) =>
  `(footprint "L:R" ${own} (layer "F.Cu") (uuid "${ref}") (at ${at})
    (property "Reference" "${ref}" (at ${text}) (layer "F.SilkS") ${more}
      (effects (font (size 1 1) (thickness 0.15))))
    (fp_rect (start -1 -0.5) (end 1 0.5) (stroke (width 0.1) (type solid)) (fill no) (layer "F.Fab"))
    (pad "1" smd rect (at -0.8 0) (size 0.4 1) (layers "F.Cu" "F.Mask"))
    (pad "2" smd rect (at 0.8 0) (size 0.4 1) (layers "F.Cu" "F.Mask")))`;

/**
 * The place is relative to the part, as the file stores it, so a part at 10, 10 with its text at
 * 0, -1.3 has it at 10, 8.7 on the board. The first property is taken for the reference, which
 * holds because `part` writes no other.
 */
const textOf = (board: BoardFile, ref: string) => {
  const field = childrenOf(board.footprint(ref)!.node, "property")[0]!;
  const [x, y, angle] = atomsOf(child(field, "at")).map(Number) as [number, number, number];
  const size = Number(atomsOf(child(child(child(field, "effects")!, "font")!, "size"))[0]);
  return { x, y, angle, size, hidden: firstOf(field, "hide") === "yes" };
};

const settle = (board: BoardFile, ...refs: string[]) => settleReferences(board, new Set(refs));

it.each<[string, string[], string[]]>([
  ["lies free, wherever somebody put it", [part("R1", "10 10", "5 -4 90")], ["R1"]],
  ["is covered by a part that was not placed now", [part("R1", "10 10"), part("R2", "10 8.7")], ["R3"]],
  ["is hidden", [part("R1", "10 10", "0 0 0", { more: "(hide yes)" })], ["R1"]],
  ["is too small to read", [part("R1", "10 10", "0 0 0").replace("(size 1 1)", "(size 0.001 0.001)")], ["R1"]],
  ["is on a locked part", [part("R1", "10 10", "0 0 0", { own: "(locked yes)" })], ["R1"]],
  ["waits with its part beside the board", [part("R1", "10 50"), part("R2", "10 48.7")], ["R1", "R2"]],
])("leaves a reference alone that %s", (_, parts, placed) => {
  // R3 stands in the clear on each of these boards, so the second case can name a placed part that
  // has nothing to do with R1.
  const board = boardOf(EDGE, ...parts, part("R3", "30 20"));
  expect(settle(board, ...placed)).toEqual({ board, moved: [], hidden: [] });
});

it("lets all references wait until the board has an edge", () => {
  // R2 lies right on R1's reference, which would move it if there were an outline.
  const board = boardOf(part("R1", "10 10"), part("R2", "10 8.7"));
  expect(settle(board, "R1", "R2")).toEqual({ board, moved: [], hidden: [] });
});

it("puts what a placed part covers to the nearest free place, read from below or from the right", () => {
  const board = boardOf(EDGE, part("R1", "10 10"), part("R2", "10 8.7"), part("R3", "20 0.9"));
  // R1 isn't named, but its reference at 10, 8.7 lies under the placed R2. That of R3 is at y
  // -0.4, beyond the edge at 0.
  const done = settle(board, "R2", "R3");
  expect([done.moved, done.hidden]).toEqual([["R1", "R3"], []]);
  // R2 covers the place above R1, and the edge cuts that above R3.
  for (const ref of ["R1", "R3"]) expect(textOf(done.board, ref)).toMatchObject({ angle: 0, size: 1, hidden: false });
  expect(textOf(done.board, "R1").y).toBeGreaterThan(1);
  expect(textOf(done.board, "R3").y).toBeGreaterThan(1);
  // R2's own reference, at y 7.4, is free and has no reason to move.
  expect(textOf(done.board, "R2")).toEqual(textOf(board, "R2"));
  expect(settle(done.board, "R1", "R2", "R3")).toEqual({ board: done.board, moved: [], hidden: [] });
});

it("moves another part's reference only a little, and else tells that a placed part covers it", () => {
  // The body now runs from y 3.5 to 64 on the board, so places along this part can be very far
  // from where its name was.
  const header = part("J1", "10 4", "0 -1.5 0").replace("(end 1 0.5)", "(end 1 60)");
  const settled = (edge: string, ...more: string[]) =>
    settle(boardOf(`(gr_rect ${edge} (layer "Edge.Cuts"))`, header, part("R1", "10 2.5"), ...more), "R1");
  const { board, ...done } = settled("(start 0 0) (end 40 80)");
  expect(done).toEqual({ moved: ["J1"], hidden: [] });
  const { x, y } = textOf(board, "J1");
  // The old place was 0, -1.5, hence the added 1.5: this is the distance moved, not the distance
  // from the part.
  expect(Math.hypot(x, y + 1.5)).toBeLessThan(5);
  // The opening takes the whole width of the narrow board down to y 40. What is left is over 35 mm
  // from the old place, too far for a part that wasn't placed, so J1 is reported as covered
  // instead.
  const mask = '(gr_rect (start 8 0) (end 12 40) (stroke (width 0) (type solid)) (fill yes) (layer "F.Mask"))';
  expect(settled("(start 8.9 1) (end 11.1 80)", mask)).toMatchObject({ covered: ["J1"] });
});

it("keeps names from under a part of which the footprint draws only a dot at pin 1", () => {
  // The drawing shrinks to a dot of 0.03 mm and the pads move out to 4 mm on each side. R1's
  // reference then touches neither, and only the area between the pads can tell that it is
  // covered.
  const dotted = part("U1", "10 8.7")
    .replace("(start -1 -0.5) (end 1 0.5)", "(start -4 0) (end -3.97 0.03)")
    .replace("(at -0.8 0)", "(at -4 0)")
    .replace("(at 0.8 0)", "(at 4 0)");
  expect(settle(boardOf(EDGE, part("R1", "10 10"), dotted), "U1").moved).toContain("R1");
});

it("has one read from below that its library turns with the part", () => {
  // An unlocked text is drawn at its stored angle, here upside down. F2 has the same angle without
  // that flag, so KiCad keeps it upright and it may stay.
  const turned = part("F1", "10 10 180", "0 1.3 180", { more: "(unlocked yes)" });
  const board = boardOf(EDGE, turned, part("F2", "20 10 180", "0 1.3 180"));
  const done = settle(board, "F1", "F2");
  expect([done.moved, textOf(done.board, "F1").angle, textOf(done.board, "F2")]).toEqual([
    ["F1"],
    0,
    textOf(board, "F2"),
  ]);

  // Where it has no other place, it stays as it is.
  const tight = boardOf('(gr_rect (start 9 8) (end 11 10.6) (layer "Edge.Cuts"))', turned);
  expect(settle(tight, "F1")).toEqual({ board: tight, moved: [], hidden: [] });
});

it("moves a reference that stands nearer to another part, on a board whose outline has gaps that KiCad closes", () => {
  const corners = ["0 0", "40 0", "40 9.997", "40 10.003", "40 30", "0 30", "0 10.003", "0 9.997", "0 0"];
  // Steps 2 and 6 are left out, which leaves a gap of 0.006 mm in the right and the left side. If
  // the outline didn't count as closed, nothing would move.
  const lines = corners
    .slice(1)
    .flatMap((to, i) => (i % 4 === 2 ? [] : `(gr_line (start ${corners[i]}) (end ${to}) (layer "Edge.Cuts"))`));
  // The text of R1 spans about y 7.5 to 8.5: 0.7 mm from the body of R2, which ends at 6.8, but 1
  // mm from its own, which begins at 9.5.
  const board = boardOf(...lines, part("R1", "10 10", "0 -2 0"), part("R2", "10 6.3", "0 -1.3 0"));
  const done = settle(board, "R1");
  expect([done.moved, done.hidden]).toEqual([["R1"], []]);
  const { x, y } = textOf(done.board, "R1");
  expect(Math.hypot(x, y)).toBeLessThan(2);
  expect(settle(done.board, "R1")).toEqual({ board: done.board, moved: [], hidden: [] });
});

it.each<[string, string, { more?: string }, boolean]>([
  ["hidden", "0 -1.3 0", { more: "(hide yes)" }, true],
  ["elsewhere", "5 -4 0", {}, true],
  ["beside it", "0 -1.3 0", {}, false],
])("lets no reference pass for that of a part whose own is %s", (_, text, own, moves) => {
  // It ends at its own part, with its middle below the other one.
  const parts = [part("R1", "10 10", text, own), part("R15", "13 11.5", "-2.45 0 0")];
  // The middle of R15's text is at 10.55, 11.5, under R1. With R1's own reference beside R1 a
  // reader can tell them apart; without it, this one would be read as R1's.
  const board = boardOf(EDGE, ...parts);
  const done = settle(board, "R15");
  expect([done.moved, done.hidden]).toEqual([moves ? ["R15"] : [], []]);
  // The body of R15 begins at x -1, so the text has left the side towards R1.
  if (moves) expect(textOf(done.board, "R15").x).toBeGreaterThan(-1);
  expect(settle(done.board, "R15").moved).toEqual([]);
  // This outline hugs both parts and leaves no other place. A reference that has to go is then
  // hidden, while one that may stay isn't.
  const full = boardOf('(gr_rect (start 8.9 9.8) (end 14.2 12.2) (layer "Edge.Cuts"))', ...parts);
  expect(settle(full, "R15").hidden).toEqual(moves ? ["R15"] : []);
});

it("moves a reference that is off its part's corner and along another part, though that one's own is there, too", () => {
  // R15's text stands at 10, 8.7, right above R1, and only diagonally off its own body, which ends
  // at 11.5, 8.
  const board = boardOf(EDGE, part("R1", "10 10", "0 1.2 0"), part("R15", "12.5 7.5", "-2.5 1.2 0"));
  const done = settle(board, "R15");
  expect([done.moved, done.hidden]).toEqual([["R15"], []]);
  const { x, y } = textOf(done.board, "R15");
  // The new place lines up with the body, either above or below it within its width or beside it
  // within its height.
  expect(Math.abs(x) <= 1 || Math.abs(y) <= 0.5).toBe(true);
  expect(settle(done.board, "R1", "R15").moved).toEqual([]);
});

it("brings one back that its library has far off, beside another part, but leaves a list of names", () => {
  // The text of AE1 lands at 10, 12, just below R1 and 6 mm to the left of its own part.
  const parts = [part("R1", "10 10", "0 -1.3 0"), part("AE1", "16 16", "-6 -4 0")];
  const done = settle(boardOf(EDGE, ...parts), "AE1");
  expect(done.moved).toEqual(["AE1"]);
  expect(Math.abs(textOf(done.board, "AE1").y)).toBeLessThan(2);
  // The text of AE2 lands at 10, 13.5, right under that of AE1. Two names in a column read as a
  // list, so both stay although they are far from their parts.
  const listed = boardOf(EDGE, ...parts, part("AE2", "20 16", "-10 -2.5 0"));
  expect(settle(listed, "AE1", "AE2").moved).toEqual([]);
});

it("leads another part's reference away from a placed one that finds no room for its own", () => {
  const open = (from: string, to: string) =>
    `(gr_rect (start ${from}) (end ${to}) (stroke (width 0) (type solid)) (fill yes) (layer "F.Mask"))`;
  // The openings close off the surroundings of R1 except for the strip below it, and R15's text
  // already stands there.
  const taken = [
    open("1 1", "14 9.3"),
    open("1 9.3", "8.8 12.2"),
    open("11.2 9.3", "14 10.8"),
    open("1 12.2", "14 16"),
  ];
  const board = boardOf(EDGE, ...taken, part("R1", "10 10"), part("R15", "13 11.5", "-2.45 0 0"));
  const done = settle(board, "R1");
  // With R1 hidden, the text below it would pass for its name, so R15's moves although only R1 was
  // placed.
  expect([done.hidden, done.moved]).toEqual([["R1"], ["R15"]]);
  expect(textOf(done.board, "R15").x).toBeGreaterThan(1);
});

it("leads a large part's reference away from a small part that came beside it, as long as there is a clear place", () => {
  // The extra pad stretches the part up to y -4.5, which makes it the large one. In the
  // replacement, "$&" puts the matched start of pad 2 back.
  const large = part("U1", "10 10", "0 1.3 0").replace(
    '(pad "2"',
    '(pad "3" smd rect (at 0 -4) (size 2 1) (layers "F.Cu" "F.Mask")) $&',
  );
  const parts = [large, part("R1", "10 12.8", "0 1.3 0")];
  const board = boardOf(EDGE, ...parts);
  const done = settle(board, "R1");
  // The text was at y 1.3, between both parts; now its middle is above the lower side of U1's
  // body.
  expect(textOf(done.board, "U1").y).toBeLessThan(0.5);
  expect(textOf(done.board, "R1")).toEqual(textOf(board, "R1"));
  expect(settle(done.board, "U1", "R1")).toEqual({ board: done.board, moved: [], hidden: [] });
  // The board is only 2.2 mm wide here and offers no clear place. The doubtful one is then kept
  // rather than hidden.
  const full = boardOf('(gr_rect (start 8.9 5.4) (end 11.1 15) (layer "Edge.Cuts"))', ...parts);
  expect(settle(full, "U1", "R1")).toEqual({ board: full, moved: [], hidden: [] });
});

it.each<[string, string, (x: number, y: number) => boolean]>([
  ["to another side of its own part", "0 0) (end 40 30", (x, y) => Math.abs(x) < 4 && Math.abs(y) > 6],
  ["onto its own part, where no side is free", "5.9 3.9) (end 24.2 16.1", (x, y) => Math.abs(x) < 4 && Math.abs(y) < 6],
])("leads one of two references that stand in the gap between their parts %s", (_, edge, isThere) => {
  // The body grows to 8 by 12 mm. J2 ends at x 14 and J3 begins at 16.1, so both texts, at x
  // 15.05, stand in the middle of the gap and could belong to either part.
  const terminal = (ref: string, at: string, text: string) =>
    part(ref, at, text).replace("(start -1 -0.5) (end 1 0.5)", "(start -4 -6) (end 4 6)");
  const board = boardOf(
    `(gr_rect (start ${edge}) (layer "Edge.Cuts"))`,
    terminal("J2", "10 10", "5.05 0 0"),
    terminal("J3", "20.1 10", "-5.05 1.5 0"),
  );
  // Whichever part is named, exactly one reference moves: once one has left the gap, the other is
  // no longer in doubt.
  for (const placed of [["J2"], ["J3"], ["J2", "J3"]]) {
    const done = settle(board, ...placed);
    expect([done.moved.length, done.hidden]).toEqual([1, []]);
    const { x, y } = textOf(done.board, done.moved[0]!);
    expect(isThere(x, y)).toBe(true);
    expect(settle(done.board, "J2", "J3")).toEqual({ board: done.board, moved: [], hidden: [] });
  }
});

it("leaves a reference where another version of the board has it clear of a part, unless its own part goes elsewhere", () => {
  const [below, above] = ["0 1.3 0", "0 -1.3 0"];
  // Each row gives a reference, its part's place on this board and its part's place on the other;
  // only R2 differs.
  const rows = [
    ["R1", "10 10", "10 10"],
    ["R2", "20 10", "20 10.5"],
    ["R3", "30 10", "30 10"],
  ] as const;
  const parts = [part("C1", "10 8.7"), part("C2", "20 8.7"), part("C3", "30 8.7")];
  const board = boardOf(EDGE, ...parts, ...rows.map(([ref, at]) => part(ref, at, above)));
  const other = boardOf(EDGE, ...parts, ...rows.map(([ref, , at]) => part(ref, at, below)));
  // R1 takes the lower place from the other board. R2 keeps its own because its part stands
  // elsewhere there, and R3 because C3 isn't among the parts named.
  const clear = keepClear(board, other, ["C1", "C2"]);
  expect(rows.map(([ref]) => textOf(clear, ref).y)).toEqual([1.3, -1.3, -1.3]);
});

it("hides a reference that finds no room, and shows it again once there is some, whichever part was placed", () => {
  // Eight neighbours stand around R1 with 0.1 mm between rows and 0.2 mm between columns. Their
  // own references are 9 mm up, out of the way. The centre gives an empty string, since R1 stands
  // there.
  const around = [-2, 0, 2].flatMap((x) =>
    [-1.1, 0, 1.1].map((y) => (x === 0 && y === 0 ? "" : part(`C${x}${y}`, `${20 + 1.1 * x} ${15 + y}`, "0 -9 0"))),
  );
  const board = boardOf(EDGE, part("R1", "20 15"), ...around);
  // It was placed by somebody else, who may have it covered on purpose.
  const beside = settle(board, "C01.1", "C0-1.1");
  expect([beside.hidden, textOf(beside.board, "R1")]).toEqual([[], textOf(board, "R1")]);
  // Only naming R1 itself allows it to be hidden; naming the neighbours that cover it did not.
  const tight = settle(board, "R1");
  expect(tight).toMatchObject({ moved: [], hidden: ["R1"] });
  expect(textOf(tight.board, "R1").hidden).toBe(true);
  // A hidden reference that still finds no room is reported again, but the board stays the same.
  expect(settle(tight.board, "R1")).toEqual({ ...tight, board: tight.board });
  expect([board, tight.board].map(hiddenReferences)).toEqual([[], ["R1"]]);

  // The offsets cut the footprint of R1, with its hidden reference, out of the text, to set it on
  // a board without the neighbours.
  const { start, end } = tight.board.footprint("R1")!.node;
  const clear = boardOf(EDGE, tight.board.text.slice(start, end), part("R2", "30 10"));
  for (const placed of ["R1", "R2"]) {
    const shown = settle(clear, placed);
    // Showing a reference again counts as a move, even when the placed part is R2, 10 mm away.
    expect(shown.moved).toEqual(["R1"]);
    expect(textOf(shown.board, "R1")).toMatchObject({ size: 1, hidden: false });
    expect(hiddenReferences(shown.board)).toEqual([]);
  }
});

it("tells whose references the silkscreen doesn't show, whoever hid them", () => {
  // The backslash keeps the variable as literal text for KiCad to fill in. R3 carries this text on
  // the silkscreen, so its name shows although its field is hidden.
  const own = `(fp_text user "\${REFERENCE}" (at 0 0) (layer "F.SilkS") (effects (font (size 1 1))))`;
  const hidden = (ref: string, at: string) => part(ref, at, "0 0 0", { more: "(hide yes)" });
  // Older footprints keep the reference in a text item instead of a property; this one is visible
  // and must not be listed.
  const older = part("R6", "30 20").replace('property "Reference"', "fp_text reference");
  const board = boardOf(
    ...[EDGE, part("R1", "10 10"), hidden("R2", "20 10"), hidden("R3", "30 10").replace("(fp_rect", `${own} (fp_rect`)],
    ...[part("R4", "10 20").replace("F.SilkS", "F.Fab"), part("R5", "20 20").replace("(size 1 1)", "(size 0.01 0.01)")],
    ...[older, hidden("R7", "10 50")],
  );
  // R4 has its reference on another layer and R5 has it too small to read, so both count like the
  // hidden R2. R7 is hidden too, but stands outside the outline and is left out.
  expect(hiddenReferences(board)).toEqual(["R2", "R4", "R5"]);
});
