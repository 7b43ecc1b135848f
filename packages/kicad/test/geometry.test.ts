/*
 * Reads small boards written as text and checks what is drawn from them: outline, courtyards,
 * holes, tracks, zones, plane areas and open track ends. Each test builds a BoardFile from a few
 * items and passes it, or its footprints, to the functions under test. Layer names are resolved
 * through the table in the board's header, and nets in the KiCad 9 syntax through its net list.
 * Plain polygon arithmetic and the mapping from format number to release close the file.
 */
import { BoardFile } from "@gavrovesk/kicad/board";
import {
  boardOutline,
  courtyards,
  fabAttributes,
  formatMajor,
  holes,
  pointInPolygon,
  polygonArea,
  ruleAreas,
  tracks,
} from "@gavrovesk/kicad/geometry";
import { copperItems, openEnds } from "@gavrovesk/kicad/route";
import { planeAreas, zones } from "@gavrovesk/kicad/zones";
import { expect, test } from "vitest";

/**
 * "Top" and "F.Courtyard" are user names for F.Cu and F.CrtYd, and results must show the canonical
 * ones. The ids do not follow the stack: B.Cu has 2, below In1.Cu with 4.
 */
const LAYERS =
  '(layers (0 "F.Cu" signal "Top") (4 "In1.Cu" signal) (6 "In2.Cu" signal) (2 "B.Cu" signal) (25 "Edge.Cuts" user) (31 "F.CrtYd" user "F.Courtyard"))';
const NETS = '(net 0 "") (net 3 "GND")';
const board = (...items: string[]) =>
  new BoardFile("amp.kicad_pcb", `(kicad_pcb (version 20241229) ${LAYERS} ${NETS} ${items.join("\n")})`);
/**
 * There is no net list here, since items in this syntax name their net directly.
 */
const kicad10 = (...items: string[]) =>
  new BoardFile("amp.kicad_pcb", `(kicad_pcb (version 20260206) ${LAYERS} ${items.join("\n")})`);

// J1's line is turned by 90 and runs from (4, 10) to (4, 2), touching the rectangle's side at x =
// 4. J2's line, from x = 40 to 48, is far from everything the board draws and is left out.
test("the outline is what the board and then its footprints draw on Edge.Cuts", () => {
  const drawn = boardOutline(
    board(
      '(footprint "J1" (at 4 10 90) (fp_line (start 0 0) (end 8 0) (layer "Edge.Cuts")))',
      '(footprint "J2" (at 40 10) (fp_line (start 0 0) (end 8 0) (layer "Edge.Cuts")))',
      '(gr_rect (start 0 0) (end 4 3) (layer "Edge.Cuts"))',
      '(gr_line (start 0 0) (end 99 0) (layer "F.Cu"))',
      '(gr_circle (center 2 2) (end 3 2) (layer "Edge.Cuts"))',
      '(gr_arc (start 1 0) (mid 0 1) (end -1 0) (layer "Edge.Cuts"))',
      '(gr_arc (start 0 0) (mid 1 0) (end 2 0) (layer "Edge.Cuts"))',
      '(gr_poly (pts (xy 0 0) (xy 1 0) (xy 1 1)) (layer "Edge.Cuts"))',
      '(gr_curve (pts (xy 0 0) (xy 1 0) (xy 1 1) (xy 0 1)) (layer "Edge.Cuts"))',
    ),
  );
  expect(drawn.box).toEqual({ x1: -1, y1: 0, x2: 4, y2: 10 });
  // In order: the rectangle, the circle in steps of 5 degrees, the half circle, an arc whose three
  // points lie on a line, the polygon, the curve, and J1's line. The footprint's line comes last
  // although it is written first.
  expect(drawn.chords).toHaveLength(4 + 72 + 36 + 2 + 3 + 32 + 1);
  expect(drawn.chords.filter(({ arc }) => arc)).toHaveLength(72 + 36 + 2 + 32);
  expect(drawn.chords.at(-1)).toEqual({ a: [4, 10], b: [4, 2], arc: false });
  // Without any drawing the box is null, so callers have to check before using it.
  expect(boardOutline(board())).toEqual({ chords: [], box: null });
});

test("courtyards, holes and fabrication attributes come from the footprints", () => {
  const parts = board(
    `(footprint "A" (at 10 10) (property "Reference" "J1") (attr smd dnp) (board_only yes)
      (fp_circle (center 0 0) (end 2 0) (layer "F.Courtyard")) (fp_line (start 0 0) (end 1 1) (layer "B.CrtYd"))
      (pad "1" thru_hole oval (at 1 0) (size 2 2) (drill oval 1.2 0.8 (offset 0.1 0)) (layers "*.Cu"))
      (pad "" np_thru_hole circle (at 0 1) (size 2 2) (drill 2) (layers "*.Cu"))
      (pad "2" smd rect (at 0 0) (size 2 2) (drill 0) (layers "F.Cu")))`,
    '(footprint "B" (at 0 0))',
    '(footprint "C" (at 0 0) (property "Value" "100n/DNP") (attr smd))',
  );
  expect(courtyards(parts)).toEqual([
    { ref: "J1", side: "front", box: { x1: 8, y1: 8, x2: 12, y2: 12 } },
    { ref: "J1", side: "back", box: { x1: 10, y1: 10, x2: 11, y2: 11 } },
  ]);
  // An oval drill counts with its smaller side, 0.8. Its offset of 0.1 does not move the hole,
  // which stays at the pad's position, and a drill of 0 is no hole.
  expect(holes(parts.footprints())).toEqual([
    { ref: "J1", pad: "1", at: [11, 10], drill: 0.8, plated: true },
    { ref: "J1", pad: "", at: [10, 11], drill: 2, plated: false },
  ]);
  const none = { dnp: false, unmarked: false, excludeFromBom: false, excludeFromPos: false, boardOnly: false };
  // C has no dnp flag but says DNP in its value. It still counts as not fitted, and unmarked tells
  // that the flag itself is lacking.
  expect(parts.footprints().map(fabAttributes)).toEqual([
    { ...none, type: "smd", dnp: true, boardOnly: true },
    { ...none, type: "other" },
    { ...none, type: "smd", dnp: true, unmarked: true },
  ]);
});

test("tracks and vias have their nets in either syntax and their layers by canonical name", () => {
  const items = (net: string) => [
    `(segment (start 0 0) (end 1 0) (width 0.2) (layer "Top") ${net})`,
    `(via (at 1 0) (size 0.6) (drill 0.3) (layers "In2.Cu" "Top") ${net})`,
    '(via (at 1 1) (size 0.6) (drill 0.3) (layers "Top" "In7.Cu"))',
    `(arc (start 0 0) (mid 1 1) (end 2 0) (width 0.2) (layer "B.Cu") ${net} (uuid "a1"))`,
  ];
  for (const file of [board(...items("(net 3)")), kicad10(...items('(net "3")'))]) {
    // The same 3 is a code in the older syntax, looked up as GND, and a plain name in the newer.
    const net = file.syntax === 10 ? "3" : "GND";
    // A via's two layers may be written in either order and stand for everything between them.
    // In7.Cu is not on this board, and that via is taken to reach B.Cu.
    const span = ["F.Cu", "In1.Cu", "In2.Cu"];
    // The net in the callback is the track's and hides the outer one, which is used only in the
    // expected rows. The half circle comes as 36 chords, so 37 points.
    expect(tracks(file).map(({ net, layers, points }) => [net, layers, points.length])).toEqual([
      [net, ["F.Cu"], 2],
      [net, span, 1],
      [null, [...span, "B.Cu"], 1],
      [net, ["B.Cu"], 37],
    ]);
    // Here an arc keeps its three defining points instead of being split into chords.
    const copper = copperItems(file);
    expect(copper.map(({ net, points, drill }) => [net, points.length, drill])).toEqual([
      [net, 2, 0],
      [net, 1, 0.3],
      [null, 1, 0.3],
      [net, 3, 0],
    ]);
    // Items without a uuid are identified by where their node starts in the file, so such an id
    // holds only while the text before it is unchanged.
    expect(copper.map(({ uuid }) => uuid)).toEqual([...copper.slice(0, 3).map(({ node }) => `@${node.start}`), "a1"]);
  }
});

test("zones give their copper by layer and rule areas what they forbid", () => {
  const square = "(xy 0 0) (xy 2 0) (xy 2 2) (xy 0 2)";
  const keepout = '(keepout (tracks not_allowed) (copperpour allowed)) (layer "Top")';
  const file = board(
    `(zone (net 3) (net_name "GND") (layers "F&B.Cu" "Top") (uuid "z1") (priority 29999) (connect_pads yes (clearance 0.3))
      (polygon (pts ${square})) (filled_polygon (layer "B.Cu") (pts ${square})) (filled_polygon (layer "B.Cu") (pts ${square}))
      (filled_polygon (pts (xy 0 0) (arc (start 0 0) (mid 1 1) (end 2 0)))))`,
    `(zone (net 3) (net_name "") (layers "*.Cu") (name "$teardrop_1") (polygon (pts ${square} (xy 0 1))))`,
    `(zone (net 3) ${keepout} (name "K") (polygon (pts ${square})) (polygon (pts (xy 9 9))))`,
    `(footprint "A" (at 50 50) (property "Reference" "U1") (zone ${keepout} (polygon (pts ${square}))))`,
  );
  const [pour, teardrop, area] = zones(file);
  expect(pour).toMatchObject({ uuid: "z1", name: null, net: "GND", clearance: 0.3, teardrop: false, keepout: null });
  // "F&B.Cu" opens into two layers and "Top" adds F.Cu again; duplicates are kept.
  expect(pour!.layers).toEqual(["F.Cu", "B.Cu", "F.Cu"]);
  // A fill without a layer is filed under the zone's first layer name as written, not expanded.
  expect([...pour!.area.keys()]).toEqual(["B.Cu", "F&B.Cu"]);
  // Two fills of 2 × 2 on one layer add up, 4 + 4 = 8, even though they cover the same place.
  expect(pour!.area.get("B.Cu")).toBe(8);
  // The arc starts on the point before it, which is not repeated: 37 points, not 38.
  expect(pour!.fills.get("F&B.Cu")![0]).toHaveLength(37);
  expect(teardrop).toMatchObject({ net: null, layers: ["F.Cu", "In1.Cu", "In2.Cu", "B.Cu"], teardrop: true });
  const no = { tracks: true, vias: false, pads: false, pour: false, footprints: false };
  expect(area).toMatchObject({ net: "GND", keepout: no });
  // K's box spans both its polygons, out to 9. U1's stays at 0 to 2 although the footprint is at
  // (50, 50), as zone points inside a footprint are board coordinates already.
  expect(ruleAreas(file)).toMatchObject([
    { name: "K", ref: null, layers: ["F.Cu"], box: { x1: 0, y1: 0, x2: 9, y2: 9 }, no },
    { name: "", ref: "U1", box: { x1: 0, y1: 0, x2: 2, y2: 2 }, no },
  ]);
});

test("copper where two zones of a net lie over each other counts once", () => {
  const zone = (net: string, [x1, x2]: number[]) => {
    const square = `(pts (xy ${x1} 0) (xy ${x2} 0) (xy ${x2} 20) (xy ${x1} 20))`;
    return `(zone (net_name "${net}") (layer "B.Cu") (polygon ${square}) (filled_polygon (layer "B.Cu") ${square}))`;
  };
  const file = board(zone("GND", [0, 20]), zone("GND", [0, 20]), zone("GND", [15, 30]), zone("+5V", [0, 20]));
  const areas = [...planeAreas(file)].map(([plane, area]) => [plane, Math.round(area * 1000) / 1000]);
  // The GND zones together cover x from 0 to 30, so 30 × 20 = 600, where a plain sum would give
  // 400 + 400 + 300 = 1100. Another net on the same spot keeps its own 400.
  expect(areas).toEqual([
    ["GND B.Cu", 600],
    ["+5V B.Cu", 400],
  ]);
});

test("an end is open when nothing on its own layer meets it", () => {
  const segment = (from: string, to: string, layer = "F.Cu", net = 3) =>
    `(segment (start ${from}) (end ${to}) (width 0.2) (layer "${layer}") (net ${net}))`;
  // Every case starts with one GND track from (0, 0) to (10, 0). A result reads as the open tip
  // followed by the track's other end, and (10, 0) is the end the added items try to close.
  const open = (...items: string[]) =>
    openEnds(board(segment("0 0", "10 0"), ...items), "GND").map(({ tip, base }) => [...tip, ...base].join(" "));
  const pad = (type: string, layer: string) =>
    `(footprint "A" (at 10 0) (pad "1" ${type} rect (at 0 0) (size 1 1) (layers "${layer}") (net 0 "")))`;
  expect(open()).toEqual(["10 0 0 0", "0 0 10 0"]);
  expect(open(segment("10 0", "10 5"))).toEqual(["0 0 10 0", "10 5 10 0"]);
  expect(open(segment("10 0", "10 5", "B.Cu"))).toHaveLength(4);
  // A track of another net closes nothing, even when it crosses the end.
  expect(open(segment("10 -5", "10 5", "F.Cu", 0))).toHaveLength(2);
  // The end meets the arc at its middle, which is enough. The arc's own ends are not listed.
  expect(open('(arc (start 9 -1) (mid 10 0) (end 9 1) (width 0.2) (layer "F.Cu") (net 3))')).toEqual(["0 0 10 0"]);
  expect(open('(via (at 10 0.05) (size 1) (layers "F.Cu" "B.Cu"))')).toEqual(["0 0 10 0"]);
  // This via starts at In1.Cu and so does not touch the track on F.Cu.
  expect(open('(via (at 10 0.05) (size 1) (layers "In1.Cu" "B.Cu"))')).toHaveLength(2);
  // As KiCad joins them: by the track's round end
  const beyond = (gap: number) => pad("smd", "Top").replace("(at 10 0)", `(at ${10.5 + gap} 0)`);
  // All three items have their edge at 10 + gap: a pad or via of size 1 reaches 0.5 back from its
  // centre, a track 0.1. The first track's round end reaches 10.1, so a gap of 0.005 is met and
  // 0.11 is not.
  const met = [0.005, 0.11].map((gap) => [
    ...[beyond(gap), `(via (at ${10.5 + gap} 0) (size 1) (layers "F.Cu" "B.Cu"))`],
    segment(`${10.1 + gap} 0`, `${10.1 + gap} 5`),
  ]);
  expect(met.map((each) => each.map((item) => open(item).includes("10 0 0 0")))).toEqual([
    [false, false, false],
    [true, true, true],
  ]);
  // The short track's far end is 0.15 from (10, 0), closer than the two half widths of 0.1
  // together, and still counts as open.
  expect(open(segment("10 0", "10 0.15"))).toEqual(["0 0 10 0", "10 0.15 10 0"]);
  expect(open(pad("smd", "Top"))).toEqual(["0 0 10 0"]);
  expect(open(pad("thru_hole", "*.Cu"))).toEqual(["0 0 10 0"]);
  expect(open(pad("smd", "B.Cu"))).toHaveLength(2);
  // An unplated hole joins nothing, whatever layers its pad lists.
  expect(open(pad("np_thru_hole", "*.Cu"))).toHaveLength(2);
});

test("polygons have an area and an inside, and a format number its release", () => {
  const square: [number, number][] = [
    [0, 0],
    [2, 0],
    [2, 2],
    [0, 2],
  ];
  // The direction of the points does not matter, and two points enclose nothing.
  expect([square, square.toReversed(), square.slice(2)].map(polygonArea)).toEqual([4, 4, 0]);
  expect([1.99, 2.01].map((x) => pointInPolygon([x, 1], square))).toEqual([true, false]);
  expect(pointInPolygon([0, 0], [])).toBe(false);
  // A usable release decides over the format number, so 20260206 with "9.0" is 9. "0.9" is not
  // taken as a release and the number decides, giving 10; from 20260205 downwards it means 9.
  const written: [number, string | null][] = [
    [20240108, "10.0"],
    [20260206, "9.0"],
    [20260206, "0.9"],
    [20260205, null],
    [20241228, ""],
  ];
  expect(written.map(([version, generator]) => formatMajor(version, generator))).toEqual([10, 9, 10, 9, 8]);
});
