// biome-ignore-all lint/suspicious/noTemplateCurlyInString: KiCad's variables look like that
import { BoxTree } from "@gavrovesk/viewer/boxtree";
import { numberNets } from "@gavrovesk/viewer/numbernets";
import type { SheetPlace } from "@gavrovesk/viewer/page";
import { paint, type Surface } from "@gavrovesk/viewer/paint";
import { candidatesAt, readScene } from "@gavrovesk/viewer/scene";
import { expect, test } from "vitest";
import { random } from "../../../testing/kicad.js";

const BOARD = `(kicad_pcb (title_block (rev "B"))
  (layers (0 "F.Cu" signal) (4 "In1.Cu" signal) (2 "B.Cu" signal) (5 "F.SilkS" user) (25 "Edge.Cuts" user)) (setup)
  (footprint "a:b" (at 10 10 90) (uuid "part") (property "Reference" "R1" (at 0 0) (layer "F.SilkS"))
    (fp_text user "\${REFERENCE}{slash}\${REVISION} \${PROJECT_ONLY}" (at 0 0) (layer "F.SilkS"))
    (pad "1" smd rect (at 2 0 90) (size 8 4) (layers "F.Cu") (net "µ\\"")))
  (segment (start 9 6) (end 11 8) (width 0.4) (layer "B.Cu") (net "1") (uuid "track"))
  (arc (start 1 1) (mid 2 0) (end 3 1) (width 0.2) (layer "F.Cu") (net ""))
  (via blind (at 10 7) (size 1) (drill 0.3) (layers "F.Cu" "In1.Cu") (net "1") (uuid "via"))
  (zone (net "µ\\"") (layer "In1.Cu") (hatch full 0.5) (keepout) (polygon (pts (xy 0 0) (xy 20 0) (xy 20 20)))
    (filled_polygon (layer "In1.Cu") (pts (xy 0 0) (xy 20 0) (xy 20 20))))
  (dimension (type aligned) (layer "F.SilkS") (pts (xy 0 0) (xy 5 0)) (height 2) (gr_text "5" (at 2 2) (layer "F.SilkS")))
  (gr_text_box "a b" (start 0 0) (end 3 3) (layer "F.SilkS") (stroke (width 0.1) (type dash))) (hologram (at 1 1)))`;

const SHEET = `(kicad_sch (paper "User" 100 80)
  (lib_symbols (symbol "a:b" (symbol "b_2_1" (circle (center 0 0) (radius 2) (fill (type hatch)))
    (pin input line (at 5 0 180) (length 3) (name "A") (number "1")))))
  (symbol (lib_id "x:y") (lib_name "a:b") (at 10 10 0) (unit 2) (dnp yes) (uuid "gate") (property "Reference" "U1" (at 1 1 0)))
  (sheet (at 30 30) (size 10 10) (uuid "sheet") (pin "x" input (at 30 32 180)))
  (image (at 5 5) (data "iVBORw0KGgo")) (table (column_count 1) (cells (table_cell "温" (at 1 1) (size 5 5)))))`;

test("nets that have only names get numbers in the order of their first use, and the rest stays byte for byte", () => {
  const numbered = BOARD.replace("(setup)", '(setup)\n\t(net 0 "")\n\t(net 1 "µ\\"")\n\t(net 2 "1")')
    .replace('(layers "F.Cu") (net "µ\\"")', '(layers "F.Cu") (net 1 "µ\\"")')
    .replace('(zone (net "µ\\"")', '(zone (net 1) (net_name "µ\\"")')
    .replaceAll('(net "1")', "(net 2)")
    .replace('(net "")', "(net 0)");
  expect(numberNets(BOARD)).toBe(numbered);
  for (const text of [numbered, "(kicad_pcb (layers) (net 1 a) (via (net 1)))", "(kicad_pcb (via (net a)))", "(broken"])
    expect(numberNets(text)).toBe(text);
});

test("texts get the variables that the file knows, and a reference its unit's letter", () => {
  const texts = (kind: "pcb" | "sch", text: string, place?: SheetPlace) =>
    readScene(kind, "a", text, place).layers.flatMap((layer) => layer.texts.map(({ text }) => text));
  expect(texts("pcb", BOARD)).toEqual(
    expect.arrayContaining(["R1/B ${PROJECT_ONLY}", "Rev: B", "File: a", "Sheet: ", "Id: 1/1"]),
  );
  expect(texts("sch", SHEET)).toEqual(expect.arrayContaining(["U1B", "Sheet: /", "Id: 1/1"]));
  const place = { path: "/Power/", uuidPath: "/0", number: "2", count: 3 };
  expect(texts("sch", SHEET, place)).toEqual(expect.arrayContaining(["Sheet: /Power/", "Id: 2/3"]));
  const titled = SHEET.replace("(kicad_sch", '$& (title_block (title "${TITLE} ${PART}"))');
  const variables = [
    ["TITLE", "Radio"],
    ["PART", "mixer"],
  ] as const;
  expect(texts("sch", titled, { ...place, variables })).toContain("Title: Radio mixer");
  // On a sheet with several uses, the part of the one that is shown, else the one that the file names.
  const uses = ["U7", "U1"].map((ref, i) => `(path "/${i}" (reference "${ref}") (unit 2))`).join("");
  const shared = SHEET.replace('(uuid "gate")', `$& (instances (project "a" ${uses}))`);
  expect(texts("sch", shared)).toContain("U1B");
  expect(texts("sch", shared, place)).toContain("U7B");
});

test("a symbol that its sheet lacks is drawn as question marks, and a click finds it", () => {
  const sheet = readScene("sch", "a", SHEET.replace('(lib_name "a:b")', ""));
  expect(sheet.layers.flatMap(({ texts }) => texts.map(({ text }) => text))).toEqual(
    expect.arrayContaining(["??", "U1"]),
  );
  expect(candidatesAt(sheet, 14, 13, []).map(({ id }) => id)).toEqual(["gate"]);
});

test("layers with a name that KiCad doesn't give them have it in front", () => {
  const table = `(0 "F.Cu" signal) (4 "In1.Cu" power "GND") (5 "F.SilkS" user "F.Silkscreen") (39 "User.1" user "Notes")`;
  const { layers } = readScene("pcb", "a", `(kicad_pcb (layers ${table}))`).outline;
  expect(layers.map(({ name, label }) => label ?? name)).toEqual(["F.Cu", "GND (In1.Cu)", "F.SilkS", "Notes (User.1)"]);
});

test("a click finds footprints, symbols and sheets, and tracks and vias on the layers that show", () => {
  const [board, sheet] = [readScene("pcb", "a", BOARD), readScene("sch", "a", SHEET)];
  const ids = (...args: Parameters<typeof candidatesAt>) => candidatesAt(...args).map(({ id }) => id);
  expect(ids(board, 10, 7, [])).toEqual(["track", "via", "part"]);
  expect(ids(board, 10, 7, ["F.Cu", "In1.Cu"])).toEqual(["track", "part"]);
  expect(ids(board, 11, 6, [])).toEqual(["part"]);
  expect([ids(sheet, 14, 10, []), ids(sheet, 35, 35, []), ids(sheet, 20, 20, [])]).toEqual([["gate"], ["sheet"], []]);
  // Without an outline the footprints and dimensions say where the board is.
  expect(board.outline.board).toEqual({ x1: 0, y1: 0, x2: 12, y2: 12 });
});

test("the board is its outline, also where a footprint brings it, its dimensions and the parts that wait beside it", () => {
  const part = (x: number, more = "") =>
    `(footprint "a:b" (at ${x} 0) (pad "1" smd rect (at 0 0) (size 2 2) (layers "F.Cu")) ${more})`;
  const edge = (width: number) =>
    `(fp_rect (start 0 0) (end ${width} 10) (stroke (width 0)) (fill no) (layer "Edge.Cuts"))`;
  const boardOf = (...items: string[]) =>
    readScene("pcb", "a", `(kicad_pcb (layers (0 "F.Cu" signal) (25 "Edge.Cuts" user)) ${items.join("")})`).outline
      .board;
  expect(boardOf(part(0, edge(50)), part(20))).toEqual({ x1: -1, y1: -1, x2: 50, y2: 10 });
  expect(boardOf(edge(50).replace("fp_", "gr_"), part(20), part(90))).toEqual({ x1: 0, y1: -1, x2: 91, y2: 10 });
  const text = '(gr_text "10" (at -5 5) (layer "F.Cu") (effects (font (size 1 1))))';
  const size = `(dimension (type aligned) (layer "F.Cu") (pts (xy 0 0) (xy 0 10)) (height 3) ${text})`;
  expect(boardOf(edge(50).replace("fp_", "gr_"), size)!.x1).toBeLessThan(-5);
});

test("nothing but broken brackets makes it throw or hang", () => {
  const next = random(20);
  const surface = new Proxy({} as Surface, { get: () => () => ({ width: 1 }) });
  const odd = ["", "0", "-1", "1e308", "1e9", "1e-300", "x", "(y)"];
  for (const [kind, text] of [
    ["pcb", BOARD],
    ["sch", SHEET],
  ] as const) {
    expect(() => readScene(kind, "a", text.slice(0, -1))).toThrow("brackets");
    for (let round = 0; round < 200; round++) {
      const damaged = text
        .replace(/(?<= )-?[\d.]+(?=[ )])/g, (number) => (next() < 0.1 ? odd[Math.floor(next() * odd.length)]! : number))
        .replace(/\([^()]*\)/g, (list) => (next() < 0.05 ? "" : list));
      const look = { hidden: [], zones: true, sheet: true, top: "B.Cu", nets: ["1"] };
      paint(surface, readScene(kind, "a", damaged), { x: 10, y: 10, scale: 3, width: 60, height: 60 }, look);
    }
  }
});

test("the box tree finds what a search of all boxes finds", () => {
  const next = random(1);
  const box = () => {
    const [x1, y1] = [Math.round(next() * 400) - 100, Math.round(next() * 400) - 100];
    return { x1, y1, x2: x1 + Math.round(next() * 60), y2: y1 + Math.round(next() * 60) };
  };
  for (const count of [0, 1, 17, 3000]) {
    const boxes = Array.from({ length: count }, box);
    const tree = new BoxTree(new Float32Array(boxes.flatMap(Object.values)));
    for (const w of Array.from({ length: 30 }, box))
      expect([...tree.search(w)]).toEqual(
        boxes.flatMap((b, i) => (b.x1 <= w.x2 && b.x2 >= w.x1 && b.y1 <= w.y2 && b.y2 >= w.y1 ? i : [])),
      );
  }
});
