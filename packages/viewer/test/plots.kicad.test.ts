/*
 * Compares the viewer's picture of a KiCad file with kicad-cli's plot of the same text, and
 * demands that more than a given share of the ink lies close to the other's. Demo files are
 * compared twice, without their texts and with them. Boards and sheets composed below bring in the
 * rarer shapes. The share is the smaller of both directions, so a shape that is missing and one
 * that is too many both lower it.
 */
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { DEMOS, demoBoards, filesBelow, rounds, scratch } from "../../../testing/kicad.js";
import { boardLikeness, sheetLikeness, withoutTexts } from "./plots.js";

/** The demo's text with the least share of ink that must agree: without its texts, and with them. */
function variants(file: string): [text: string, least: number][] {
  const text = readFileSync(file, "utf8");
  // We draw the outlines that a file keeps of its fonts; KiCad letters anew, in another font where it lacks that one.
  const least = text.includes("(render_cache") ? 0.85 : 0.9;
  // Lettering may differ a little, so the full text has the looser bound. The emptied text is held
  // to 0.98, which keeps a fault in the shapes from hiding behind that allowance.
  return [
    [withoutTexts(text), 0.98],
    [text, least],
  ];
}

/**
 * The few are paths below DEMOS, while those in the full list are used as they come.
 */
const demos = (all: string[], ...few: string[]) => (rounds(1) > 1 ? all : few.map((file) => join(DEMOS, file)));

test.each(demos(demoBoards(), "pic_programmer/pic_programmer.kicad_pcb"))(
  "the copper, silkscreen and edge of %s look as on KiCad's plot",
  async (file) => {
    // One likeness comes for each layer, so a bad layer cannot be averaged away by good ones, and
    // its name is in the failure message. A layer without ink on either side counts as 1.
    for (const [text, least] of variants(file))
      for await (const { what, share } of boardLikeness(basename(file), text, scratch("plot")))
        expect(share, what).toBeGreaterThan(least);
  },
);

test.each(demos(filesBelow(DEMOS, ".kicad_sch"), "pic_programmer/pic_programmer.kicad_sch", "video/video.kicad_sch"))(
  "%s looks as on KiCad's plot",
  async (file) => {
    for (const [text, least] of variants(file))
      expect((await sheetLikeness(basename(file), text, scratch("plot"))).share).toBeGreaterThan(least);
  },
);

// No demo has these.
const font = "(effects (font (size 1.5 1.5) (thickness 0.2)) (justify left top))";
const stroke = (type = "solid") => `(stroke (width 0.2) (type ${type}))`;
/**
 * Each cell is 12 by 5, which must agree with the table's column_widths and row_heights: the cell
 * at x 44 ends at 56, where its neighbour starts.
 */
const cell = (text: string, x: number, y: number) =>
  `(table_cell "${text}" (start ${x} ${y}) (end ${x + 12} ${y + 5}) (margins 1 1 1 1) (span 1 1) (layer "F.SilkS") ${font})`;
/**
 * The points lie 25 apart in x and 2 in y, so the slanted distance is about 25.08; the override
 * keeps the text at "25" for every type. Only the types given a height get an extension_height, so
 * the leader has none.
 */
const dimension = (type: string, y: number, more: string) =>
  `(dimension (type ${type}) (layer "F.SilkS") (pts (xy 70 ${y}) (xy 95 ${y + 2})) ${more}
    (format (units 2) (units_format 0) (precision 0) (override_value "25"))
    (style (thickness 0.2) (arrow_length 1.27) (text_position_mode 2) ${more.includes("height") ? "(extension_height 0.6)" : ""} (extension_offset 0.5))
    (gr_text "25" (at 104 ${y} 0) (layer "F.SilkS") (effects (font (size 1 1) (thickness 0.15)))))`;
/**
 * A pad's angle includes its footprint's 30 degrees: pad 1 at 30 is not turned within the
 * footprint, pad 2 at 50 is turned by 20. Pad 4 is a circle on the front and a 5 by 3 rectangle on
 * the back, which shows because the layers are compared one by one. The text box is 27 wide with
 * margins of 1, so its words wrap within 25.
 */
const RARE_BOARD = `(kicad_pcb (version 20241229) (generator "pcbnew") (paper "A4")
  (layers (0 "F.Cu" signal) (2 "B.Cu" signal) (5 "F.SilkS" user) (25 "Edge.Cuts" user))
  (gr_rect (start 10 10) (end 110 60) ${stroke()} (fill no) (layer "Edge.Cuts"))
  (footprint "x" (layer "F.Cu") (at 30 20 30)
    (fp_text user "up~{right}_{1}^{2}" (at 0 -7 210) (layer "F.SilkS") ${font})
    (pad "1" smd trapezoid (at -8 0 30) (size 4 3) (rect_delta 0 1.5) (layers "F.Cu"))
    (pad "2" smd roundrect (at -2 0 50) (size 4 3) (roundrect_rratio 0.2) (chamfer_ratio 0.4) (chamfer top_left bottom_left) (layers "F.Cu"))
    (pad "3" thru_hole oval (at 4 0 30) (size 3 6) (drill oval 1 2 (offset 0 1)) (layers "*.Cu"))
    (pad "4" thru_hole circle (at 10 0 30) (size 2 2) (drill 1) (layers "*.Cu")
      (padstack (mode front_inner_back) (layer "Inner" (shape circle) (size 2 2)) (layer "B.Cu" (shape rect) (size 5 3))))
    (pad "5" smd trapezoid (at 16 0 30) (size 4 3) (rect_delta 1.5 0) (layers "F.Cu")))
  (gr_text "CUT" (at 50 15 20) (layer "F.SilkS" knockout) ${font})
  (gr_line (start 15 35) (end 55 35) ${stroke("dash_dot")} (layer "F.SilkS"))
  (gr_curve (pts (xy 15 30) (xy 25 25) (xy 35 35) (xy 45 30)) ${stroke()} (layer "F.SilkS"))
  (gr_text_box "some words that need two lines" (start 15 40) (end 42 50) (margins 1 1 1 1) (layer "F.SilkS") ${font} (border yes) ${stroke()})
  (table (column_count 2) (layer "F.SilkS") (border (external yes) (header yes) ${stroke()}) (separators (rows yes) (cols yes) ${stroke()})
    (column_widths 12 12) (row_heights 5 5) (cells ${cell("a", 44, 45)} ${cell("b", 56, 45)} ${cell("c", 44, 50)} ${cell("d", 56, 50)}))
  ${dimension("aligned", 18, "(height -4)")} ${dimension("orthogonal", 30, "(height -4) (orientation 0)")} ${dimension("leader", 38, "")})`;

test("rare pads, texts, tables and dimensions look as on KiCad's plot", async () => {
  for await (const { what, share } of boardLikeness("rare.kicad_pcb", RARE_BOARD, scratch("plot")))
    expect(share, what).toBeGreaterThan(0.97);
});

// The centre comes first, then the start.
const olderArc = (centre: string, start: string, angle: number, layer: string) =>
  `(gr_arc (start ${centre}) (end ${start}) (angle ${angle}) (layer ${layer}) (width 0.3))`;
/**
 * The edge is closed only if the arcs are read as centre, start and sweep. The first has radius 10
 * and goes from (30, 20) by way of (20, 30) to (30, 40), where the lower line begins; the opposite
 * sign bends the other one out to x 90. The 300 degree arc tests a sweep of more than half a
 * circle.
 */
const OLDER_BOARD = `(kicad_pcb (version 4) (host pcbnew 4.0.6) (page A4)
  (layers (0 F.Cu signal) (31 B.Cu signal) (37 F.SilkS user) (44 Edge.Cuts user))
  ${olderArc("30 30", "30 20", -180, "Edge.Cuts")} ${olderArc("80 30", "80 20", 180, "Edge.Cuts")}
  (gr_line (start 30 20) (end 80 20) (layer Edge.Cuts) (width 0.3))
  (gr_line (start 30 40) (end 80 40) (layer Edge.Cuts) (width 0.3))
  ${olderArc("55 30", "60 30", 300, "F.SilkS")} ${olderArc("40 30", "43 30", 45, "F.SilkS")})`;

test("arcs of KiCad 5 and earlier look as on KiCad's plot", async () => {
  for await (const { what, share } of boardLikeness("older.kicad_pcb", OLDER_BOARD, scratch("plot")))
    expect(share, what).toBeGreaterThan(0.97);
});

const small = "(effects (font (size 2.5 2.5)))";
const PIN_STYLES = "line inverted clock inverted_clock input_low clock_low output_low edge_clock_high non_logic".split(
  " ",
);
/**
 * Each style appears twice, in a column of level pins and in a row of upright ones with an overbar
 * on the name. The numbers stay distinct: 0 to 8, then 10 to 18.
 */
const pins = PIN_STYLES.flatMap((style, i) => [
  `(pin input ${style} (at -20 ${i * 4 - 16} 0) (length 5) (name "A" ${small}) (number "${i}" ${small}))`,
  `(pin input ${style} (at ${i * 4 - 10} -25 90) (length 5) (name "~{B}" ${small}) (number "1${i}" ${small}))`,
]);
/**
 * The one library symbol is placed four times, so each pin style is seen turned and mirrored.
 */
const PLACES = ["(at 30 30 0)", "(at 90 35 90)", "(at 150 30 0) (mirror x)", "(at 30 90 270) (mirror y)"];
/**
 * The index sets both shape and angle: "output" has i = 1, so it stands at x 110, turned by 90,
 * once as a global label at y 85 and once as a hierarchical one at y 120. The name's {slash} must
 * be shown as "/".
 */
const labels = ["input", "output", "bidirectional", "passive"].flatMap((shape, i) =>
  ["global_label", "hierarchical_label"].map(
    (kind, j) =>
      `(${kind} "N{slash}${i}" (shape ${shape}) (at ${80 + i * 30} ${85 + j * 35} ${i * 90}) (effects (font (size 3 3)) (justify ${i < 2 ? "left" : "right"})))`,
  ),
);
const RARE_SHEET = `(kicad_sch (version 20250114) (generator "eeschema") (paper "A5")
  (lib_symbols (symbol "a:b" (pin_names (offset 1)) (symbol "b_1_1" ${pins.join(" ")})))
  ${PLACES.map((place) => `(symbol (lib_id "a:b") ${place} (unit 1) (property "Reference" "U1" (at 0 0 0) (effects (hide yes))))`).join(" ")}
  ${labels.join(" ")})`;

test("pins and labels of every shape look as on KiCad's plot, turned and mirrored too", async () => {
  expect((await sheetLikeness("rare.kicad_sch", RARE_SHEET, scratch("plot"))).share).toBeGreaterThan(0.97);
});
