/*
 * Pins down how board text becomes numbers and objects, and how numbers become text again. The
 * first tests call the pure helpers for rounding, angles and layer names directly. The BoardFile
 * tests go through the small builder in the middle, which wraps loose items in a board, so a case
 * holds only the items it needs. The last table parses single pads and measures distances to their
 * copper.
 */
import {
  angleText,
  BoardFile,
  circleCentre,
  copperLayers,
  DEFAULT_LAYERS,
  expandLayers,
  kiRound,
  mmText,
  norm180,
  norm360,
  onBoard,
  padLayersText,
  padShapeLocal,
  rotateIU,
  shapeDistance,
  toIU,
} from "@gavrovesk/kicad/board";
import { parseCst } from "@gavrovesk/kicad/cst";
import { describe, expect, test } from "vitest";

test("units round as KiCad rounds, without negative zeros", () => {
  // Halves round away from zero. toEqual tells 0 from -0, so the expected 0 for -0.4 also demands
  // that the sign be dropped.
  expect([2.5, -2.5, -0.4, 0.4].map(kiRound)).toEqual([3, -3, 0, 0]);
  // Millimetres as text become whole nanometres: "0.0000025" is 2.5 nm and gives 3, by the same
  // rounding as above.
  expect(["0.0000005", "-0.0000005", "0.0000025", ""].map(toIU)).toEqual([1, -1, 3, 0]);
  // The way back takes nanometres and drops trailing zeros, so 100 gives "0.0001" and -1_270_000
  // gives "-1.27"; -0 loses its sign.
  expect([1, 100, 101, -1_270_000, 0, -0].map(mmText)).toEqual(["0.000001", "0.0001", "0.000101", "-1.27", "0", "0"]);
  // Angles keep ten significant digits, and unlike lengths they keep the sign of -0. 12345678901
  // needs eleven digits, so it turns into an exponent and loses its last one, while 5e-5 is still
  // written out as a plain decimal.
  const angles = [0, -0, -90, 45.5, 1 / 3, 5e-5, 1e-7, 12345678901].map(angleText);
  expect(angles).toEqual(["0", "-0", "-90", "45.5", "0.3333333333", "0.00005", "1e-07", "1.23456789e+10"]);
  // The range is 0 up to but not including 360. Adding 360 to -1e-20 gives exactly 360 in floating
  // point, so that sum has to be wrapped once more to reach 0.
  expect([-90, 720, -360, -1e-20, 359.5].map(norm360)).toEqual([270, 0, 0, 0, 359.5]);
  // The range here leaves out -180 and includes 180, so a half turn has one form: -180 and 540
  // both give 180.
  expect([180, -180, 270, -360, 540].map(norm180)).toEqual([180, 180, -90, 0, 180]);
  expect(norm360(Number.POSITIVE_INFINITY)).toBeNaN();
  // Y grows downwards, so a positive angle turns counterclockwise on the screen: 1000 along x
  // turned by 30 gives x = 866 and y = -500, rounded to whole units.
  const turned = [0, 30, 45, 90, 180, -90, 315].map((angle) => rotateIU(1000, 0, angle));
  expect(turned).toEqual([
    [1000, 0],
    [866, -500],
    [707, -707],
    [0, -1000],
    [-1000, 0],
    [0, 1000],
    [707, 707],
  ]);
  // The offset is turned first and then added to the origin: (1, 0) turned by 90 is (0, -1), which
  // gives (10, 9).
  expect(onBoard([10, 10], 90, [1, 0])).toEqual([10, 9]);
});

test("layer names stand for layers and are put together again", () => {
  // The count has a floor of two: a board said to have one copper layer still gets its front and
  // back.
  expect([4, 1].map(copperLayers)).toEqual([
    ["F.Cu", "In1.Cu", "In2.Cu", "B.Cu"],
    ["F.Cu", "B.Cu"],
  ]);
  // Wildcards open up in place, a layer already listed is not repeated, and an unknown name passes
  // through unchanged.
  expect(expandLayers(["F&B.Cu", "*.Mask", "F.Cu", "X"])).toEqual(["F.Cu", "B.Cu", "F.Mask", "B.Mask", "X"]);
  // Expanding first and then writing from a set shows that the result depends on which layers are
  // present, not on how they were spelled.
  const written = (...names: string[]) => padLayersText(new Set(expandLayers(names))).join(" ");
  expect(written("*.Mask", "*.Cu")).toBe("*.Cu *.Mask");
  // Front and back copper without inner layers may not become "*.Cu", since that would add the
  // inner ones. The two masks are the whole mask set, so they do shorten to "*.Mask".
  expect(written("B.Mask", "B.Cu", "F.Mask", "F.Cu")).toBe("F&B.Cu *.Mask");
  expect(written("F.Paste", "F.Mask", "F.Cu")).toBe("F.Cu F.Mask F.Paste");
  // One inner layer rules out the short form "F&B.Cu". Known layers come first in a fixed order,
  // then unknown ones in the order given, here Y before X.
  expect(written("Y", "B.Cu", "In1.Cu", "X", "F.Cu")).toBe("F.Cu B.Cu In1.Cu Y X");
});

const board = (...items: string[]) => new BoardFile("amp.kicad_pcb", `(kicad_pcb ${items.join(" ")})`);
/**
 * The outer layers carry user names. Items below refer to "Top" and "Bottom", and the reader has
 * to give back F.Cu and B.Cu.
 */
const LAYERS = '(layers (0 "F.Cu" signal "Top") (4 "In1.Cu" power) (6 "In2.Cu" power) (2 "B.Cu" signal "Bottom"))';
/**
 * A net called "constructor" catches lookups in plain objects, where that key finds an inherited
 * function instead of nothing.
 */
const NETS = '(net 0 "") (net 3 "GND") (net 4 "constructor")';

describe("BoardFile", () => {
  test("reads a footprint, whichever KiCad wrote it", () => {
    const footprints = board(
      LAYERS,
      NETS,
      `(footprint "R:R1" (layer "Bottom") (uuid "u1") (at 10 10 90) (locked yes) (path "/a")
        (property "Reference" "R1") (property "Value" "1k") (property "Value" "2k")
        (pad "1" smd rect (at 1 0 180) (size 2) (layers "Top" "*.Mask") (net 3 "GND") (pintype "passive")))`,
      `(footprint "R:R2" locked (tstamp t2) (property "Reference" "R1") (pad "" thru_hole circle (net 4)) (pad "2" smd (net 0 "")))`,
      "(footprint)",
    ).footprints();
    // The pad's offset (1, 0) turns with the footprint's 90 degrees to land on (10, 9), but its
    // angle stays 180 as written, with no 90 added. Of two Value properties the last one counts,
    // and a single size number serves for both width and height.
    expect(footprints[0]).toMatchObject({
      uuid: "u1",
      libId: "R:R1",
      reference: "R1",
      value: "2k",
      at: [10, 10],
      angle: 90,
      side: "back",
      locked: true,
      path: "/a",
      pads: [
        {
          number: "1",
          net: "GND",
          type: "smd",
          shape: "rect",
          at: [10, 9],
          angle: 180,
          size: [2, 2],
          pintype: "passive",
        },
      ],
    });
    // User names are translated while wildcards stay closed, so a caller that needs single layers
    // must expand them itself.
    expect(footprints[0]!.pads[0]!.layers).toEqual(["F.Cu", "*.Mask"]);
    // A missing pin function leaves the key out altogether; a key holding undefined would fail
    // here.
    expect(footprints[0]!.pads[0]).not.toHaveProperty("pinfunction");
    // The second footprint uses the other spellings: a bare locked and a tstamp in place of the
    // uuid. Without a layer it counts as front.
    expect(footprints[1]).toMatchObject({ uuid: "t2", side: "front", locked: true, value: "" });
    // A bare number is looked up in the net table, so 4 gives "constructor". Net 0 means no net
    // and reads as undefined.
    expect(footprints[1]!.pads.map(({ net }) => net)).toEqual(["constructor", undefined]);
    expect(footprints[2]).toMatchObject({ uuid: "", libId: "", at: [0, 0], locked: false, path: undefined, pads: [] });
  });

  test("gives the first footprint of a reference", () => {
    const two = board('(footprint "a" (property "Reference" "R1"))', '(footprint "b" (property "Reference" "R1"))');
    expect([two.footprint("R1")?.libId, two.footprint("R2")]).toEqual(["a", undefined]);
    // Unquoted values are read too, and the whole reference has to match: R12 comes first but must
    // not answer for R1.
    const byHand = board('(footprint "a" (property Reference R12))', '(footprint "b" (property Reference R1))');
    expect([byHand.footprint("R1")?.libId, byHand.footprint("")]).toEqual(["b", undefined]);
  });

  test("names nets in the syntax of its version", () => {
    const items = [
      NETS,
      '(footprint "a" (pad "1" smd rect (net "3")))',
      '(segment (net "B"))',
      '(via (net "3"))',
      "(zone (net 0))",
    ];
    // With a net table, the names come from it alone: the segment's "B" is not in the table and is
    // not listed.
    const nine = board("(version 20241229)", ...items);
    // The slice drops the net table. Names are then gathered from the items themselves, "3" once
    // although a pad and a via use it, and the zone's net 0 adds nothing.
    const ten = board("(version 20260206)", ...items.slice(1));
    expect([nine.syntax, nine.netNames()]).toEqual([9, ["GND", "constructor"]]);
    expect([ten.syntax, ten.nets(), ten.netNames()]).toEqual([10, [], ["3", "B"]]);
    // Here "3" is a name in its own right, not the code of GND.
    expect(ten.footprints()[0]!.pads[0]!.net).toBe("3");
    expect([board().version, board().syntax, board().layers]).toEqual([0, 9, DEFAULT_LAYERS]);
  });

  test("gives the ends of its copper", () => {
    const ends = board(
      LAYERS,
      NETS,
      '(segment (start 1 2) (end 3 4) (width 0.2) (layer "Top") (net 3) (uuid "s"))',
      '(via (at 5 6) (size 0.6) (layers "In2.Cu" "Top"))',
      '(via (at 5 6) (size 0.6) (layers "In5.Cu" "Top"))',
      "(via)",
    ).copperEnds();
    expect(ends.slice(0, 2)).toEqual([
      { kind: "segment", uuid: "s", at: [1, 2], layers: ["F.Cu"], net: "GND", width: 0.2 },
      { kind: "segment", uuid: "s", at: [3, 4], layers: ["F.Cu"], net: "GND", width: 0.2 },
    ]);
    // A via spans the layers between its two, in stack order whichever is written first, so In2
    // and Top also take in In1. In5 is not on this board, so no span can be found and the two
    // names stay as written. A via without layers goes through the whole stack.
    expect(ends.slice(2).map(({ layers }) => layers)).toEqual([
      ["F.Cu", "In1.Cu", "In2.Cu"],
      ["In5.Cu", "F.Cu"],
      ["F.Cu", "In1.Cu", "In2.Cu", "B.Cu"],
    ]);
  });

  test("refuses other files", () => {
    expect(() => new BoardFile("amp.kicad_sch", "(kicad_sch)")).toThrow("amp.kicad_sch is not a KiCad board");
    expect(() => new BoardFile("amp.kicad_pcb", "(kicad_pcb")).toThrow("an unclosed list at byte 0");
  });
});

// Each row: a pad, and points with their distance from its copper.
test.each<[string, [x: number, y: number, distance: number][]]>([
  [
    "circle (size 1 1)",
    [
      [2, 0, 1.5],
      [0.2, 0, 0],
    ],
  ],
  [
    "oval (size 1 2)",
    [
      [0, 1.5, 0.5],
      [0.4, 0.6, 0],
    ],
  ],
  [
    "roundrect (size 2 1) (roundrect_rratio 0.25)",
    [
      [1.5, 0, 0.5],
      [1.05, 0.65, 0.25],
    ],
  ],
  [
    "roundrect (size 1 1) (roundrect_rratio 0.5) (chamfer_ratio 0.2) (chamfer top_left)",
    [
      [-0.5, -0.5, Math.SQRT1_2 / 5],
      [0.5, 0.5, Math.SQRT1_2 - 0.5],
    ],
  ],
  [
    "rect (size 1 1) (drill 0.3 (offset 0.5 0))",
    [
      [1.5, 0, 0.5],
      [-0.5, 0, 0.5],
    ],
  ],
  [
    "custom (size 1 1) (options (anchor rect)) (primitives (gr_line (start 0 0) (end 3 0) (width 0.2)))",
    [
      [3, 1, 0.9],
      [0.5, 0.5, 0],
    ],
  ],
  [
    "custom (size 0.1) (primitives (gr_arc (start 1 0) (mid 0 1) (end -1 0) (width 0.2)))",
    [
      [0, 1.05, 0],
      [0, -1, 0.95],
    ],
  ],
  ["custom (size 0.1) (primitives (gr_arc (start 0 0) (mid 1 0) (end 2 0) (width 0.2)))", [[1, 0.3, 0.2]]],
  [
    "custom (size 0.1) (primitives (gr_poly (pts (xy 1 0) (xy 2 0) (xy 2 1))))",
    [
      [1.9, 0.5, 0],
      [1.5, -1, 1],
    ],
  ],
  [
    "custom (size 0.1) (primitives (gr_poly (pts (arc (start -1 0) (mid 0 1) (end 1 0)) (xy 1 -1) (xy -1 -1))))",
    [
      [0, 0.99, 0],
      [0, 1.5, 0.5],
      [0.9, 0.9, Math.hypot(0.9, 0.9) - 1],
    ],
  ],
  [
    "custom (size 0.1) (primitives (gr_circle (center 2 0) (end 3 0) (width 0.2) (fill no)))",
    [
      [2, 0, 0.9],
      [4, 0, 0.9],
    ],
  ],
  [
    "custom (size 0.1) (primitives (gr_rect (start 1 1) (end 3 3) (width 0.2)))",
    [
      [2, 2, 0.9],
      [1, 2, 0],
    ],
  ],
  ["custom (size 0.1) (primitives (gr_rect (start 1 1) (end 3 3) (width 0)))", [[2, 2, 0]]],
  [
    "custom (size 0.1) (primitives (gr_curve (pts (xy 0 0) (xy 0 4) (xy 4 4) (xy 4 0)) (width 0.2)))",
    [
      [2, 3, 0],
      [2, 4, 0.9],
    ],
  ],
])("copper of %s", (pad, points) => {
  // Points on the copper measure 0. In the roundrect row the radius is 0.25 of the shorter side 1,
  // so a corner's centre is (0.75, 0.25); the point (1.05, 0.65) lies 0.5 from it and thus 0.25
  // from the copper. The drill offset moves the copper, not the origin: that square runs from x =
  // 0 to 1. A gr_rect without a fill setting is a bare outline at width 0.2 but a solid area at
  // width 0.
  const shape = padShapeLocal(parseCst(`(pad "1" smd ${pad})`));
  // Curves are chords within a micrometre.
  for (const [x, y, distance] of points) expect(shapeDistance(shape, [x, y]), `${x}, ${y}`).toBeCloseTo(distance, 2);
});

test("a circle runs through three points unless they lie on one line", () => {
  expect(circleCentre([1, 0], [0, 1], [-1, 0])).toEqual([0, 0]);
  // Points on one line have no centre. An arc given that way must still be copper, which the
  // gr_arc row through (0 0), (1 0) and (2 0) covers as a straight bar.
  expect(circleCentre([0, 0], [1, 1], [2, 2])).toBeUndefined();
});
