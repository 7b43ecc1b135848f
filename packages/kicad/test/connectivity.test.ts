/*
 * Tests on small boards what counts as joined copper and what is reported as lacking. The table
 * flattens the result for net "A" into short strings, so a row shows islands, missing links and
 * loose ends side by side. The later tests look at the remaining reports, copper without a pad and
 * floating pours, and at which nets are read.
 */
import { connectivity, floatingOn } from "@gavrovesk/kicad/connectivity";
import { expect, test } from "vitest";
import { boardOf, corners, filled, part, THROUGH, track, via } from "./copper.js";

/** What the net "A" of a board is joined to, what it lacks and what hangs loose. */
function read(...items: string[]) {
  const { islands, unrouted, dangling } = connectivity(boardOf(...items), ["A"]);
  return {
    islands: (islands.get("A") ?? []).map(({ items }) => items.join(" ")),
    missing: unrouted.map(({ a, b, length }) => `${a} ${b} ${length}`),
    loose: dangling.map(({ item, at }) => `${item} ${at}`),
  };
}

/**
 * The part has a single pad at its own origin, so the part's place is also the pad's, and the pad
 * is named after the part, as in "J1.1".
 */
const pad = (ref: string, at: string, size = 1, kind?: string) => part(ref, at, ["A", "0 0", size, kind]);

// Segments and vias share one count from 1, which takes in other nets: in the crossing row net B's
// track is the first, so A's are segment2 and segment3. Link lengths run between centres, so pads
// 1 wide and 10 apart lack 10, not 9. The via at 0.7 has radius 0.3 and reaches back to 0.4,
// inside the pad's edge at 0.5. Touching the pad's copper is enough, as with the spoke, which
// starts at 0.4 and misses the pad's centre.
test.each([
  ["one pad lacks nothing", [pad("U1", "0 0")], { islands: ["U1.1"], missing: [], loose: [] }],
  [
    "links grow from the first island, the nearest first",
    [pad("J1", "0 0"), pad("J2", "10 0"), pad("J10", "20 0")],
    { islands: ["J1.1", "J2.1", "J10.1"], missing: ["J1.1 J2.1 10", "J2.1 J10.1 10"], loose: [] },
  ],
  [
    "pads join by overlapping",
    [pad("J1", "0 0"), pad("J2", "0.5 0")],
    { islands: ["J1.1 J2.1"], missing: [], loose: [] },
  ],
  [
    "a fill joins the pads in it, and a fill that overlaps it",
    [
      ...[pad("J1", "1 1"), pad("J2", "3 1"), pad("J3", "9 1")],
      ...[filled("A", "F.Cu", "", 0, 0, 5, 2), filled("A", "F.Cu", "left", 4, 0, 10, 2)],
    ],
    { islands: ["J1.1 J2.1 J3.1 zone:@F.Cu#0 zone:left@F.Cu#0"], missing: [], loose: [] },
  ],
  [
    "a fill also joins a pad that only its spokes reach",
    [pad("J1", "0 0", 1), filled("A", "F.Cu", "x", 0.4, -0.1, 5, 0.1)],
    { islands: ["J1.1 zone:x@F.Cu#0"], missing: [], loose: [] },
  ],
  [
    "crossing tracks join, though all their ends are loose",
    [track("B", "0 9", "1 9"), track("A", "0 0", "2 2"), track("A", "0 2", "2 0")],
    {
      islands: ["segment2 segment3"],
      missing: [],
      loose: ["segment2 0,0", "segment2 2,2", "segment3 0,2", "segment3 2,0"],
    },
  ],
  [
    "an end on the middle of a track joins it",
    [pad("J1", "0 0"), pad("J2", "4 0"), track("A", "0 0", "4 0"), track("A", "2 0", "2 3"), pad("J3", "2 3")],
    { islands: ["J1.1 J2.1 J3.1 segment1 segment2"], missing: [], loose: [] },
  ],
  [
    "a via joins the pad that it reaches, or is loose",
    [pad("J1", "0 0"), via("A", "0.7 0"), via("A", "5 0")],
    { islands: ["J1.1 via1", "via2"], missing: [], loose: ["via2 5,0"] },
  ],
  [
    "copper joins on shared layers only",
    [
      ...[pad("J1", "0 0"), pad("J2", "4 0", 1, THROUGH), track("A", "0 0", "4 0", { layer: "In1.Cu" })],
      via("A", "0 0", '"F.Cu" "In1.Cu"'),
    ],
    { islands: ["J1.1 J2.1 segment1 via2"], missing: [], loose: [] },
  ],
  [
    "an inner track does not reach an SMD pad",
    [pad("J1", "0 0"), pad("J2", "4 0", 1, THROUGH), track("A", "0 0", "4 0", { layer: "In1.Cu" })],
    { islands: ["J1.1", "J2.1 segment1"], missing: ["J1.1 J2.1 4"], loose: ["segment1 0,0"] },
  ],
])("%s", (_, items, expected) => {
  expect(read(...items)).toEqual(expected);
});

test("copper that reaches no pad lacks a link to the nearest one", () => {
  const { stray } = connectivity(
    boardOf(
      pad("J1", "0 0"),
      pad("J2", "9 0"),
      track("A", "5 0", "6 0"),
      via("A", "6 0"),
      filled("A", "B.Cu", "", 0, 5, 1, 6),
    ),
  );
  // The track and via form one island, and the link starts from its nearest point: the via at 6 is
  // 3 from J2, while the track's start at 5 is 5 from J1. The lone fill on B.Cu is not listed
  // here.
  expect(stray).toEqual([{ net: "A", a: "via2", b: "J2.1", from: [6, 0], to: [9, 0], length: 3 }]);
});

test("a pour floats that reaches no pad, but no crumb of it, and no scrap of one that does", () => {
  // The text ends in one bracket more than it opens. It replaces the zone's last bracket, so the
  // second fill lands inside the zone and the zone is closed again.
  const apart = (layer: string) => `(filled_polygon (layer "${layer}") ${corners(25, 0, 26, 1)}))`;
  const low = filled("A", "B.Cu", "low", 0, 0, 20, 9).replace(/\)$/, apart("B.Cu"));
  const top = filled("A", "F.Cu", "top", -1, -1, 1, 1).replace(/\)$/, apart("F.Cu"));
  const board = boardOf(pad("J1", "0 0"), pad("J2", "9 0"), low, top);
  const { floating, unrouted } = connectivity(board);
  expect(unrouted).toMatchObject([{ a: "J1.1", b: "J2.1" }]);
  // Only the large fill of "low" is reported, not its 1 by 1 crumb. The scrap of "top" is left out
  // because that zone's other fill reaches J1. The length is 0 because J1 at (0, 0) sits over the
  // fill's corner, though on another layer.
  expect(floating).toMatchObject([{ net: "A", layer: "B.Cu", a: "J1.1", b: "zone:low@B.Cu#0", length: 0 }]);
  expect(floatingOn(board, ["A"])).toEqual(floating);
});

test("all nets are read unless some are named", () => {
  const board = boardOf(part("U1", "0 0", ["N10", "0 0"], ["N9", "2 0"], ["", "4 0"], ["constructor", "6 0"]));
  // Names are sorted as text: N10 comes before N9, and the lower-case "constructor" before both.
  expect([...connectivity(board).islands.keys()]).toEqual(["constructor", "N10", "N9"]);
  // An empty list asks for no nets at all, unlike leaving the argument out.
  expect(connectivity(board, [])).toEqual({ islands: new Map(), unrouted: [], stray: [], floating: [], dangling: [] });
});
