/*
 * Checks how library footprints are placed on a board and how placed ones are moved, turned and
 * flipped. The first tests take the steps of that work singly: the coordinate frame, arc geometry,
 * text effects, separate drawings. Later ones run whole footprints through placeFootprint and hand
 * the result, or a form written out here, to turnFootprint or moveFootprint. Texts are parsed into
 * forms on the way in and formatted on the way out, so many expectations look at the written text.
 */
import { parseCst } from "@gavrovesk/kicad/cst";
import {
  alignedText,
  arcCentre,
  arcMid,
  Frame,
  flipEffects,
  moveFootprint,
  type PlaceFootprintInput,
  placeDrawing,
  placeFootprint,
  placeText,
  turnFootprint,
} from "@gavrovesk/kicad/footprint";
import { fchild, fchildren, format, type KicadExpr, toForm } from "@gavrovesk/kicad/format";
import { expect, test } from "vitest";

const form = (text: string): KicadExpr => toForm(text, parseCst(text));
/**
 * The origin is in millimetres but points are whole nanometres: board(1, 2) from [10, 5] is
 * 10,000,000 + 1 and 5,000,000 + 2.
 */
const frame = (angle: number, side: "front" | "back" = "front", k10 = false, copper = 2) =>
  new Frame({ at: [10, 5], angle, side }, k10, copper);

test("a frame answers points, angles and layers as KiCad does", () => {
  expect(frame(0).board(1, 2)).toEqual([10_000_001, 5_000_002]);
  // Y grows downwards, so a turn by 90 takes +x to -y. Results are rounded, as 1000 · cos 30 =
  // 866.03 becomes 866 below, and local leaves the turn out.
  expect(frame(90).turned(1000, 0)).toEqual([0, -1000]);
  expect(frame(30).turned(1000, 0)).toEqual([866, -500]);
  expect(frame(30).local(1000, 0)).toEqual([1000, 0]);
  // The rows fit 180 - library + angle: 180 - 270 + 0 = -90, but 180 - 270 + 360 = 270. Full turns
  // are not folded away, so a footprint at 360 writes another text angle than one at 0.
  const textAngles = [
    [0, 0, 180],
    [270, 0, -90],
    [270, 360, 270],
    [0, 90, 270],
  ] as const;
  for (const [library, angle, placed] of textAngles) expect(frame(angle, "back").textAngle(library)).toBe(placed);
  // The footprint's own angle is not added to a box angle; 300 merely loses a full turn and
  // becomes -60.
  expect(frame(270).boxAngle(10)).toBe(10);
  expect(frame(90).boxAngle(300)).toBe(-60);
  // A pad's angle is negated without the half turn that texts get, then brought above zero: 90,
  // -90, 270.
  expect(frame(0, "back").padAngle(90)).toBe(270);
  expect([-90, 180, 450, 45, 90.5].map((angle) => frame(angle).cardinal)).toEqual([true, true, true, false, false]);
  const layers = ["F.SilkS", "In1.Cu", "In3.Cu", "Edge.Cuts"];
  expect(layers.map((name) => frame(0, "back", false, 4).layer(name))).toEqual([
    "B.SilkS",
    "In1.Cu",
    "In3.Cu",
    "Edge.Cuts",
  ]);
  // With the third argument of the frame set, inner layers swap too: of 4 copper layers, In1
  // becomes In(4 - 1 - 1) = In2. In3 does not exist on such a board and keeps its name.
  expect(layers.map((name) => frame(0, "back", true, 4).layer(name))[1]).toBe("In2.Cu");
  expect(layers.map((name) => frame(0, "back", true, 4).layer(name))[2]).toBe("In3.Cu");
});

test("arcs have whole centres and KiCad's mid points", () => {
  expect(arcCentre([0, -1000], [1000, 0], [0, 1000])).toEqual([0, 0]);
  // Points on one line have no circle through them, yet the answer must stay finite and whole. The
  // middle of the ends would be -1.5.
  expect(arcCentre([-3, 0], [-2, 0], [0, 0])).toEqual([-1, 0]);
  // About a metre from the origin the products no longer fit a double.
  expect(arcCentre([1e9 - 1000, 1e9], [1e9, 1e9 - 1000], [1e9 + 1000, 1e9])).toEqual([1e9, 1e9]);
  // The arguments are start, end and centre. Halfway round a quarter circle of radius 1000, both
  // coordinates are 1000 · cos 45 = 707.
  expect(arcMid([-1000, 0], [0, -1000], [0, 0])).toEqual([-707, -707]);
  expect(arcMid([-995, -100], [0, -1000], [0, 0])).toEqual([-671, -742]);
});

test("a flip toggles the mirroring of texts on layers that have a side", () => {
  const back = frame(0, "back");
  const flipped = (effects: string, layer = "B.SilkS") => format(flipEffects(form(effects), layer, back), 0);
  expect(flipped("(effects (justify left bottom))")).toContain("(justify left bottom mirror)");
  // Mirroring is a toggle: a text already mirrored loses the word, and the justify list goes with
  // it once nothing else is in it.
  expect(flipped("(effects (font) (justify mirror))")).not.toContain("justify");
  // A new justify list has a fixed place, after the font and before hide.
  expect(flipped("(effects (font) (hide yes))")).toMatch(/\(justify mirror\)\s+\(hide yes\)/);
  expect(flipped("(effects (font))", "User.1")).not.toContain("justify");
});

test("texts, rectangles and dimensions go where KiCad puts them", () => {
  const field = form('(property "Value" "x" (at 0 -1.5 0) (layer "F.Fab") (effects (font)))');
  // Going to the back negates y, turns 0 into 180 and swaps the layer. The field has no uuid, so
  // the given one is put in right after the layer.
  expect(format(placeText(field, frame(0, "back"), "u"))).toMatch(
    /\(at 0 1\.5 180\)\s+\(layer "B\.Fab"\)\s+\(uuid "u"\)/,
  );
  const rect = (end: string) => form(`(fp_rect (start 0 0) (end ${end}) (layer "F.SilkS") (uuid "a"))`);
  // A rectangle is stored by two corners, which can describe it only at multiples of 90 degrees;
  // at 45 it has to become a polygon.
  expect(placeDrawing(rect("2 1"), frame(90), "u")?.form.name).toBe("fp_rect");
  expect(placeDrawing(rect("2 1"), frame(45), "u")?.form.name).toBe("fp_poly");
  // A line-like rectangle that leaves the axes: KiCad 9 keeps three corners, KiCad 10 drops it.
  const flat = placeDrawing(rect("2 0"), frame(30), "u")!;
  expect(fchild(flat.form, "pts")!.items).toHaveLength(3);
  expect(placeDrawing(rect("2 0"), frame(30, "front", true), "u")).toBeUndefined();
  // Without width, as opposed to without height, the rectangle is dropped for KiCad 9 as well.
  expect(placeDrawing(rect("0 2"), frame(30), "u")).toBeUndefined();

  // The text sits over the middle of the line, at 2e6 - 1.15e6 = 0.85e6 from it.
  expect(alignedText([0, 0], [10e6, 0], 2e6, 1.15e6)).toEqual({ at: [5e6, 0.85e6], angle: 0 });
  expect(alignedText([0, 0], [0, 10e6], 2e6).angle).toBe(90);
});

/**
 * The counter starts again with every call, so uuids run from n00 in the order they are drawn. The
 * overrides are spread last and win over the defaults.
 */
const input = (libText: string, more: Partial<PlaceFootprintInput> = {}): PlaceFootprintInput => {
  let count = 0;
  return {
    libText,
    libId: "L:F",
    placement: { at: [1, 2], angle: 0, side: "front" },
    uuid: "own",
    reference: "R1",
    value: "1k",
    padNets: new Map(),
    uuidGen: () => `n${String(count++).padStart(2, "0")}`,
    kicad: 9,
    ...more,
  };
};
const library = (items: string, version = 20241229) => `(footprint "F" (version ${version}) ${items})`;

test("footprints that a board cannot hold are refused", () => {
  // Returns a function instead of placing at once, because toThrow has to make the call itself to
  // catch the error.
  const refusal = (text: string, more?: Partial<PlaceFootprintInput>) => () => placeFootprint(input(text, more));
  expect(refusal("(kicad_pcb)")).toThrow("L:F is not a footprint.");
  // A footprint without a version counts as format 0.
  expect(refusal('(footprint "F")')).toThrow("L:F is in an older KiCad format (0).");
  expect(refusal(library("", 20990101))).toThrow("L:F is from a KiCad newer than 10 (format 20990101).");
  const beyond = library('(jumper_pad_groups ("1" "2")) (fp_text_box "t" (knockout yes))', 20260206);
  expect(refusal(beyond, { board: { file: "b.kicad_pcb", kicad: "KiCad 8" } })).toThrow(
    "L:F uses jumper pad groups and knocked-out text boxes, which b.kicad_pcb cannot hold: it is in KiCad 8’s format.",
  );
  expect(refusal(beyond, { kicad: 10 })).not.toThrow();
  // KiCad 9 would not even open a board with one of these.
  const unreadable = [
    ['(barcode (at 0 0 0) (layer "F.SilkS"))', "barcodes"],
    ['(fp_rect (start 0 0) (end 1 1) (radius 0.2) (layer "F.SilkS"))', "rounded rectangles"],
    ['(fp_rect (start 0 0) (end 1 1) (fill cross_hatch) (layer "F.SilkS"))', "hatched shapes"],
    ['(pad "1" smd rect (at 0 0) (layers "F.Cu") (tenting (front yes) (back none)))', "pad tenting"],
  ] as const;
  for (const [item, what] of unreadable)
    expect(refusal(library(item, 20260206))).toThrow(`L:F uses ${what}, which the board cannot hold`);
  // Tenting that is none on both sides says nothing, so it is left out for either release instead
  // of being refused like the mixed case above.
  const untented = '(pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu") (tenting (front none) (back none)))';
  for (const kicad of [9, 10] as const)
    expect(format(placeFootprint(input(library(untented, 20260206), { kicad })))).not.toContain("tenting");
});

test("kept fields, flags, groups and new uuids follow the library's order", () => {
  const board = '(footprint "X" (property "Maker" "old" (at 9 9 0) (uuid "kept")))';
  // The items leave out the list's name, so the property is item 1, after the atom "X". The node
  // is passed on together with the text it was parsed from.
  const field = parseCst(board).items[1]!;
  // The outer group names the inner one before it is defined, so members can be translated only
  // when all groups have uuids. The member "gone" matches nothing and drops out.
  const text = library(`
    (property "Footprint" "") (property "Value" "v" (at 0 0 0) (layer "F.Fab"))
    (attr smd)
    (fp_line (start 0 0) (end 1 0) (layer "F.Fab") (uuid "line"))
    (pad "10" smd rect (at 0 0) (size 1 1) (layers "F.Cu") (uuid "p10"))
    (pad "2" smd rect (at 0 0) (size 1 1) (layers "F.Cu") (uuid "p2"))
    (group "outer" (uuid "g1") (members "g2" "line" "gone"))
    (group "inner" (uuid "g2") (members "p2"))`);
  const placed = placeFootprint(
    input(text, {
      fields: new Map([
        ["Maker", "new"],
        ["__proto__", "added"],
      ]),
      flags: { dnp: true },
      keep: { text: board, fields: field.kind === "list" ? [field] : [] },
    }),
  );
  // Atoms come as written, quotes included, and nested lists as their names.
  const atoms = (list: KicadExpr) => list.items.map((item) => ("atom" in item ? item.atom : item.name));
  expect(fchildren(placed, "property").map((item) => atoms(item).slice(0, 2))).toEqual([
    ['"Reference"', '"R1"'],
    ['"Value"', '"1k"'],
    ['"Datasheet"', '""'],
    ['"Description"', '""'],
    ['"Maker"', '"new"'],
    ['"__proto__"', '"added"'],
  ]);
  expect(atoms(fchild(placed, "attr")!)).toEqual(["smd", "dnp"]);
  // Pads are sorted by number, not as strings, but draw their uuids in library order first: "10"
  // gets n01 and "2" gets n02. The inner group's member below depends on that.
  expect(fchildren(placed, "pad").map((pad) => atoms(pad)[0])).toEqual(['"2"', '"10"']);
  // Drawn in order: line n00, pads n01 and n02, five fields, then the groups.
  expect(fchildren(placed, "group").map((group) => atoms(fchild(group, "members")!))).toEqual([
    ['"n00"', '"n09"'],
    ['"n02"'],
  ]);
});

test("a turn moves the arcs of outlines and drops what has no area left", () => {
  // Zone points are in board coordinates, not relative to the footprint. Turned by 90 about (1,
  // 1), the start (3, 1) is (2, 0) from the centre, becomes (0, -2) and lands on (1, -1).
  const text = `(footprint "F" (layer "F.Cu") (at 1 1)
    (fp_rect (start 0 0) (end 2 0) (layer "F.SilkS") (uuid "flat"))
    (zone (layer "F.Cu") (polygon (pts (xy 2 1) (arc (start 3 1) (mid 2.5 1.5) (end 2 2))))))`;
  const front = { at: [1, 1], angle: 0, side: "front" } as const;
  const turned = turnFootprint(form(text), front, { ...front, angle: 90 }, { kicad: 10 });
  expect(format(turned).replace(/\s+/g, " ")).toContain("(arc (start 1 -1) (mid 1.5 -0.5) (end 2 0) )");
  expect(format(turnFootprint(form(text), front, { ...front, angle: 30 }, { kicad: 10 }))).not.toContain("flat");
  // The shift is in nanometres, so 1e6 moves the arc by 1 mm.
  expect(format(moveFootprint(form(text), [1e6, 0])).replace(/\s+/g, " ")).toContain("(start 4 1) (mid 3.5 1.5)");
});

test("two flips give a footprint back", () => {
  const text = library(`
    (fp_line (start 0 1) (end 1 2) (stroke (width 0.1) (type solid)) (layer "F.SilkS") (uuid "a"))
    (pad "1" smd roundrect (at 1 2 90) (size 1 2) (layers "F.Cu" "F.Mask") (chamfer_ratio 0.2)
      (chamfer top_left) (uuid "b"))
    (pad "2" thru_hole circle (at 0 0) (size 3 3) (drill 1) (layers "*.Cu") (uuid "c") (padstack (mode custom)
      (layer "In1.Cu" (shape circle) (size 1 1)) (layer "In2.Cu" (shape circle) (size 2 2))
      (layer "B.Cu" (shape rect) (size 4 5) (offset 0 1) (zone_connect -1))))`);
  const layers = { copper: 4, enabled: new Set<string>() };
  const padNets = new Map([["1", { net: { code: 3, name: "GND" }, pinfunction: "A" }]]);
  const front = { at: [1, 2], angle: 30, side: "front" } as const;
  // A flip negates the angle, so 30 on the front matches -30 on the back.
  const back = { at: [1, 2], angle: -30, side: "back" } as const;
  const placed = placeFootprint(input(text, { placement: front, padNets, layers }));
  const flipped = turnFootprint(placed, front, back, { kicad: 9, layers, flip: true });
  expect(format(flipped)).toMatch(/\(chamfer bottom_left\)\s+\(net 3 "GND"\)\s+\(pinfunction "A"\)/);
  // A pad with a shape of its own on each layer is turned over layer by layer.
  expect(format(fchildren(flipped, "pad")[1]!).replace(/\s+/g, " ")).toMatch(
    /thru_hole rect .*\(size 4 5\) .*\(offset 0 -1\).*"In1.Cu" \(shape circle\) \(size 2 2\).*"B.Cu" .*\(size 3 3\)/,
  );
  // Comparing the whole text means uuids, item order, angles and the pad's layers must all survive
  // both flips.
  expect(format(turnFootprint(flipped, back, front, { kicad: 9, layers, flip: true }))).toBe(format(placed));
});
