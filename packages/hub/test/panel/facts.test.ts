/*
 * Builds small KiCad boards as text and checks the facts read from them: size, straight edges, and
 * the copper and parts near each edge. The helpers write one line, one footprint or a whole board,
 * and extra drawings are spliced in before a footprint's first pad. Board coordinates go in, but
 * the expected places count from the board's centre, 120, 60 for the shared outline. Depths count
 * inwards from an edge, so a negative one lies past it.
 */
import { padBoxes, panelFacts } from "@gavrovesk/hub/panel/facts";
import { BoardFile } from "@gavrovesk/kicad/board";
import { expect, test } from "vitest";

const line = (x1: number, y1: number, x2: number, y2: number) =>
  `(gr_line (start ${x1} ${y1}) (end ${x2} ${y2}) (layer "Edge.Cuts"))`;

function part(ref: string, at: string, { yard = 1, attr = "smd", pad = '"1" smd rect (at 0 0) (size 1 0.5)' } = {}) {
  // The courtyard is a square reaching `yard` mm from the origin each way, and the one pad sits at
  // the origin unless given. The layers are added here, so `pad` must leave them out.
  return `(footprint "L:F" (layer "F.Cu") (at ${at}) (property "Reference" "${ref}") (attr ${attr})
    (fp_rect (start ${-yard} ${-yard}) (end ${yard} ${yard}) (layer "F.CrtYd"))
    (pad ${pad} (layers "F.Cu")))`;
}

const boardOf = (...items: string[]) =>
  new BoardFile(
    "b.kicad_pcb",
    `(kicad_pcb (version 20241229) (generator_version "9.0") (general (thickness 1.2))
      (layers (0 "F.Cu" signal) (2 "B.Cu" signal)) ${items.join("\n")})`,
  );

/** 40 × 20 mm with its upper left corner at 100, 50, the corners at the right rounded. */
const OUTLINE = [
  line(100, 50, 120, 50),
  line(119.995, 50, 138, 50),
  '(gr_arc (start 138 50) (mid 139.41 50.59) (end 140 52) (layer "Edge.Cuts"))',
  line(140, 52, 140, 68),
  '(gr_arc (start 140 68) (mid 139.41 69.41) (end 138 70) (layer "Edge.Cuts"))',
  // Drawn by hand, a little out of true.
  line(138, 70, 100, 69.984),
  line(100, 69.984, 100, 50),
];

test("reads a board's edges and what lies near them", () => {
  // The vias bracket the reach of the search: copper of the first begins 2.6 mm in and is listed,
  // that of the second begins 3 mm in and is not. H1's courtyard ends at x 141, 1 mm past the
  // right edge, yet no overhang is expected of it.
  const board = boardOf(
    ...OUTLINE,
    '(via (at 120 52.9) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu"))',
    '(via (at 120 53.3) (size 0.6) (drill 0.3) (layers "F.Cu" "B.Cu"))',
    part("J1", "110 69.734", { yard: 1.5 }),
    part("U1", "125 60"),
    // It would lie down over the edge.
    part("C1", "130 51", { attr: "smd dnp" }).replace("(pad", '(fp_rect (start -1 -4) (end 1 0) (layer "F.Fab")) (pad'),
    part("J2", "150 60").replace("F.CrtYd", "F.SilkS"),
    part("H1", "139 60", {
      yard: 2,
      attr: "through_hole exclude_from_pos_files",
      pad: '"" np_thru_hole circle (at 0 0) (size 3 3) (drill 3)',
    }),
  );
  const facts = panelFacts(board, "b");
  expect(facts).toMatchObject({
    ...{
      name: "b",
      width: 40,
      height: 20,
      centre: [120, 60],
      copperLayers: 2,
      thickness: 1.2,
      kicad: 9,
      footprints: 5,
    },
    straight: { top: [[-20, 18]], bottom: [[-20, 18]], left: [[-10, 9.984]], right: [[-8, 8]] },
    anchor: { ref: "H1", dx: 19, dy: 0 },
  });
  const fitted = true;
  // For J1 the pad ends at 69.734 + 0.25 = 69.984, which is 0.016 mm inside, and the courtyard at
  // 71.234, which is 1.234 mm outside. C1's drawn body begins at 51 - 4 = 47, so it lies 3 mm past
  // the top.
  expect(facts.items).toEqual([
    { edge: "top", kind: "copper", ref: null, what: "via", from: -0.3, to: 0.3, depth: 2.6, fitted },
    { edge: "bottom", kind: "copper", ref: "J1", what: "pad of J1", from: -10.5, to: -9.5, depth: 0.016, fitted },
    { edge: "bottom", kind: "overhang", ref: "J1", what: "J1", from: -11.5, to: -8.5, depth: -1.234, fitted },
    { edge: "top", kind: "copper", ref: "C1", what: "pad of C1", from: 9.5, to: 10.5, depth: 0.75, fitted },
    { edge: "top", kind: "overhang", ref: "C1", what: "C1", from: 9, to: 11, depth: -3, fitted: false },
  ]);
  expect(facts.overhang).toEqual({
    // C1 is on no board.
    top: { mm: 0, refs: [] },
    bottom: { mm: 1.23, refs: ["J1"] },
    left: { mm: 0, refs: [] },
    right: { mm: 0, refs: [] },
  });
  // J2 waits beside the board.
  expect(facts.silk.right).toEqual({ mm: 0, refs: [] });
  expect(() => panelFacts(boardOf(), "b")).toThrow("The board has no outline on Edge.Cuts.");
});

test.each([
  [0, [2, 1]],
  [-90, [1, 2]],
  [45, [Math.hypot(2, 1), Math.hypot(2, 1)]],
])("takes a pad turned by %i° as a box", (angle, [width, height]) => {
  const pad = `"1" smd rect (at 0 0 ${angle}) (size 2 1)`;
  const [first] = padBoxes(boardOf(part("R1", "10 20", { pad })).footprint("R1")!);
  // At 45° the exact box would be 3 / √2 = 2.12 mm wide. The expected 2.24 is the pad's diagonal,
  // which bounds it at any angle.
  expect([first!.box.x2 - first!.box.x1, first!.box.y2 - first!.box.y1]).toEqual([
    expect.closeTo(width!),
    expect.closeTo(height!),
  ]);
});

test("takes neither the free space round a module's antenna nor a card in its socket for a part past the edge", () => {
  // The courtyard begins at y 44, 6 mm past the top edge, while the drawn body begins at 51. The
  // body decides, hence no overhang and a depth of 1.
  const drawn = part("U1", "120 56", { yard: 12 }).replace(
    "(pad",
    '(fp_rect (start -5 -5) (end 5 5) (layer "F.Fab")) (pad',
  );
  const { overhang, items } = panelFacts(boardOf(...OUTLINE, drawn), "b");
  expect(overhang.top).toEqual({ mm: 0, refs: [] });
  // The line ends at y 74, 4 mm past the bottom. Just the library name differs between the two
  // calls, so that alone turns 4 into 0.
  const card = part("J5", "120 68").replace("(pad", '(fp_line (start 0 0) (end 0 6) (layer "F.Fab")) (pad');
  const past = (libId: string) => panelFacts(boardOf(...OUTLINE, card.replace("L:F", libId)), "b").overhang.bottom.mm;
  expect([past("Connector_Card:microSD"), past("Package_TO:Horizontal")]).toEqual([0, 4]);
  expect(items.map(({ ref, depth }) => [ref, depth])).toContainEqual(["U1", 1]);
});

test("takes a part for as large as its pads where its footprint draws a dot at pin 1 alone", () => {
  const dot =
    '(fp_circle (center -4 0) (end -3.97 0) (layer "F.Fab")) (pad "2" smd rect (at 8 0) (size 1 0.5) (layers "F.Cu"))';
  // With no courtyard left, the part spans from the dot's rim at 107.97 to the far pad's end at
  // 120.5, hence -12.03 to 0.5. The silkscreen square, 1 mm from the edge, does not count, or the
  // depth would be 1 and not 1.75.
  const drawn = part("U1", "112 52").replace("F.CrtYd", "F.SilkS").replace("(pad", `${dot} (pad`);
  const { items } = panelFacts(boardOf(...OUTLINE, drawn), "b");
  expect(items.filter(({ kind }) => kind === "part")).toMatchObject([
    { edge: "top", from: -12.03, to: 0.5, depth: 1.75 },
  ]);
});
