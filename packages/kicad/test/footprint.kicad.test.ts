/*
 * Checks footprint writing against KiCad itself: boards are edited here as text, KiCad loads and
 * saves them or does the same action, and the footprints' texts are compared line by line under
 * their uuids. The first test places library footprints, the second moves, turns and flips those
 * already on boards, and the third needs no KiCad run because it compares two placements made
 * here. Seeded random numbers pick uuids and actions, so a failure can be repeated. Boards pass
 * between the steps as files in scratch folders, told apart by the endings .saved, .ours and
 * .theirs.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { BoardFile, toIU } from "@gavrovesk/kicad/board";
import { textOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import {
  type FootprintPlacement,
  libraryCopy,
  moveFootprint,
  type PadNetSpec,
  placeFootprint,
  turnFootprint,
} from "@gavrovesk/kicad/footprint";
import { format, toForm } from "@gavrovesk/kicad/format";
import { footprintKey, insertAll } from "@gavrovesk/kicad/pcbops/order";
import { expect, test } from "vitest";
import {
  demoBoards,
  emptyBoard,
  FOOTPRINTS,
  filesBelow,
  kicadMajor,
  pcbnew,
  random,
  rounds,
  scratch,
} from "../../../testing/kicad.js";

const major = kicadMajor() === 10 ? 10 : 9;

/** New uuids that are the same in every run. */
function uuids(seed: number): () => string {
  // The digits come from one seeded stream, so the order of calls decides which uuid an item gets.
  // The fixed 4 and 8 give the layout of a version 4 uuid.
  const next = random(seed);
  const hex = (digits: number) => Array.from({ length: digits }, () => Math.floor(next() * 16).toString(16)).join("");
  return () => `${hex(8)}-${hex(4)}-4${hex(3)}-8${hex(3)}-${hex(12)}`;
}

/** That many members of a list, taken from all over it. */
function spread<T>(all: T[], count: number): T[] {
  // Asking for more than there is gives the whole list, each member once. Three out of ten takes
  // the indexes 0, 3 and 6. An empty list gives an empty result, as no index is worked out.
  const taken = Math.min(count, all.length);
  return Array.from({ length: taken }, (_, i) => all[Math.floor((i * all.length) / taken)]!);
}

/** The text of each footprint on a board by its uuid. */
function footprintTexts(file: string): Map<string, string> {
  const board = new BoardFile(file, readFileSync(file, "utf8"));
  // The map keeps the order in which the board lists its footprints, and the placing test relies
  // on that when it compares the keys.
  return new Map(board.footprints().map(({ node, uuid }) => [uuid, textOf(board.text, node)]));
}

/**
 * Whether two lines say the same. KiCad itself is not steady in two things: the angle that it writes as -90 after a
 * flip is 270 in its next save, and the mid point that it works out for a flipped arc, whose centre it moves to a round
 * number nearby, shifts by some nanometres.
 */
function sameLine(a: string, b: string): boolean {
  if (a === b) return true;
  // Only a line that holds nothing but an at or a mid gets any tolerance. Every other line has to
  // match exactly, indentation included.
  const [own, other] = [a, b].map((line) => line.match(/^\t+\((at|mid) (.*)\)$/));
  if (!own || !other || own[1] !== other[1]) return false;
  const [p, q] = [own[2]!.split(" ").map(Number), other[2]!.split(" ").map(Number)];
  // The numbers are millimetres, so a mid point may be off by 5 nanometres on each axis, while the
  // position in an at must be equal.
  const reach = own[1] === "mid" ? 5e-6 : 0;
  const near = [0, 1].every((i) => Math.abs(p[i]! - q[i]!) <= reach);
  // A mid has no third number, so both sides are undefined and pass the first test. For -90 and
  // 270 the difference is -360, whose remainder is zero. An angle written on one side only gives
  // NaN and counts as a difference.
  return near && (p[2] === q[2] || (p[2]! - q[2]!) % 360 === 0);
}

/**
 * Walks our footprints and reports the first differing line of each, with up to three lines before
 * it. A footprint that KiCad's side lacks is compared with empty text and so is reported; one that
 * only KiCad has is not, which is why the placing test also compares the lists of uuids.
 */
function differences(ours: Map<string, string>, theirs: Map<string, string>): Map<string, string> {
  const found = new Map<string, string>();
  for (const [uuid, text] of ours) {
    const [a, b] = [text.split("\n"), (theirs.get(uuid) ?? "").split("\n")];
    const line = a.findIndex((own, i) => !sameLine(own, b[i] ?? ""));
    // When KiCad's text merely goes on after our last line, no line of ours differs, so the
    // lengths have to be compared too.
    if (line < 0 && a.length === b.length) continue;
    const show = (lines: string[]) => lines.slice(Math.max(0, line - 3), line + 3).join("\n");
    found.set(uuid, `${uuid} ${a[0]}, line ${line + 1}, ours:\n${show(a)}\nKiCad's:\n${show(b)}`);
  }
  return found;
}

/**
 * Loads each board named on the command line and saves it beside the original: a.kicad_pcb becomes
 * a.kicad_pcb.saved.kicad_pcb. The tests build these names themselves to find the results.
 */
const RESAVE = `
for file in sys.argv[1:]:
    pcbnew.SaveBoard(file + ".saved.kicad_pcb", pcbnew.LoadBoard(file), True)
`;

/** A library footprint as KiCad 8 wrote it. */
const asKicad8 = (text: string) =>
  text
    .replace("(version 20241229)", "(version 20240108)")
    .replaceAll("(fill no)", "(fill none)")
    .replace(/(\(size 1\.27 1\.27\))\s+\(thickness 0\.15\)/g, "$1")
    .replace(/\s+\(embedded_fonts no\)/, "");

test("KiCad saves library footprints that we placed without changing them", () => {
  const dir = scratch("place");
  const blank = emptyBoard(4, ["GND"]);
  const files = spread(filesBelow(FOOTPRINTS, ".kicad_mod"), rounds(120));
  // Every fifth footprint is given in the older form, so placing must also bring old library text
  // up to what KiCad now writes.
  const texts = files.map((file, i) => {
    const text = readFileSync(file, "utf8");
    return i % 5 === 0 ? asKicad8(text) : text;
  });
  const boards: string[] = [];
  for (const side of ["front", "back"] as const) {
    for (const angle of [0, 90, 30, 270]) {
      const board = new BoardFile("empty.kicad_pcb", blank);
      // Each of the eight boards gets its own seed: the angle for the front and one more for the
      // back, such as 90 and 91. No two sums coincide, as the angles are at least 30 apart.
      const uuidGen = uuids(angle + (side === "back" ? 1 : 0));
      const net: PadNetSpec = { net: { code: 1, name: "GND" }, pinfunction: "A", pintype: "passive" };
      const items = files.map((file, i) => {
        const uuid = uuidGen();
        // Thirty footprints stand in a row, so number 31 lies at 9.87654, 11.1. The uneven step
        // gives coordinates with many decimals, which tests how numbers are written. The
        // footprint's own uuid is drawn before the generator is handed on for its inner items.
        const form = placeFootprint({
          libText: texts[i]!,
          libId: `${basename(dirname(file), ".pretty")}:${basename(file, ".kicad_mod")}`,
          placement: { at: [(i % 30) * 9.87654, Math.floor(i / 30) * 11.1], angle, side },
          uuid,
          reference: `U${i}`,
          value: 'a "value"',
          fields: new Map([["Maker", "none"]]),
          path: "/0f5f6c1e-6a4f-4d3c-8ad4-1d5fd4ad2c11",
          sheetname: "/",
          sheetfile: "a.kicad_sch",
          filters: "R_*",
          padNets: new Map([["1", net]]),
          flags: { dnp: i % 2 === 0 },
          uuidGen,
          layers: board.layers,
          kicad: major,
        });
        return { key: footprintKey(side, uuid), form };
      });
      // The edit starts from the same text that the board was parsed from, so places found in the
      // board fit the text being changed.
      const edit = new TextEdit(blank);
      insertAll(edit, board, "footprint", items);
      boards.push(join(dir, `${side}${angle}.kicad_pcb`));
      writeFileSync(boards.at(-1)!, edit.apply());
    }
  }
  pcbnew(RESAVE, ...boards);
  const found = boards.flatMap((file) =>
    [...differences(footprintTexts(file), footprintTexts(`${file}.saved.kicad_pcb`)).values()].map(
      (difference) => `${basename(file)}: ${difference}`,
    ),
  );
  expect(found.length, found.slice(0, 8).join("\n\n")).toBe(0);
  // They also stand where KiCad keeps them.
  for (const file of boards) {
    // Equal texts say nothing about order, so the uuids are compared as lists. This fails if
    // KiCad's save puts a footprint elsewhere than the insertion did.
    const [ours, theirs] = [file, `${file}.saved.kicad_pcb`].map((name) => [...footprintTexts(name).keys()]);
    expect(ours).toEqual(theirs);
  }
});

/** Copper free of solder mask, outlines of arcs, and pads with another shape on each side. */
const ODD = `(footprint "odd" (version 20241229) (generator "pcbnew") (generator_version "9.0") (layer "F.Cu") (attr smd)
  (fp_rect (start 0 20) (end 2 21) (stroke (width 0.1) (type solid)) (fill yes) (layers "F.Cu" "F.Mask")
    (solder_mask_margin 0.1))
  (fp_poly (pts (arc (start 3 20) (mid 4 21) (end 3 22))) (stroke (width 0.1) (type solid)) (fill yes) (layer "F.SilkS"))
  (pad "1" thru_hole roundrect (at 0 6) (size 1.5 1.5) (drill 0.8 (offset 0.3 0.1)) (layers "*.Cu" "*.Mask")
    (remove_unused_layers no) (roundrect_rratio 0.1) (chamfer_ratio 0.2) (chamfer top_left) (clearance 0.13)
    (zone_connect 1) (thermal_bridge_width 0.4) (thermal_bridge_angle 30) (thermal_gap 0.41) (tenting front)
    (padstack (mode front_inner_back)
      (layer "Inner" (shape circle) (size 1.2 1.2))
      (layer "B.Cu" (shape trapezoid) (size 2 1.7) (rect_delta 0 0.3) (offset 0.1 0.2) (clearance 0.23))))
  (pad "2" thru_hole custom (at 3 6 90) (size 1.5 1.5) (drill 0.8) (layers "*.Cu" "*.Mask") (remove_unused_layers no)
    (options (clearance outline) (anchor circle))
    (primitives (gr_poly (pts (xy 0 0) (xy 1 0) (xy 1 1)) (width 0.1) (fill yes)))
    (padstack (mode front_inner_back)
      (layer "Inner" (shape circle) (size 1.3 1.3))
      (layer "B.Cu" (shape rect) (size 2 1.7)))))`;

/** Makes a board of what the demos' footprints hardly have: also rectangles, text boxes and every kind of dimension. */
const RARE = `
board = pcbnew.BOARD()
board.SetCopperLayerCount(4)
mm = 1000000
at = lambda x, y: pcbnew.VECTOR2I(x * mm, y * mm)
for n in range(120):
    f = pcbnew.FootprintLoad(sys.argv[2], "odd")
    f.SetParent(board)
    box = pcbnew.PCB_TEXTBOX(f)
    rect = pcbnew.PCB_SHAPE(f, pcbnew.SHAPE_T_RECT)
    items = [box, rect] + [getattr(pcbnew, "PCB_DIM_" + kind)(f) for kind in ("ALIGNED", "ORTHOGONAL", "LEADER", "CENTER", "RADIAL")]
    if hasattr(pcbnew, "PCB_BARCODE"):
        code = pcbnew.PCB_BARCODE(f)
        code.SetText("code")
        code.SetLayer(pcbnew.F_SilkS)
        code.SetPosition(at(3, 2))
        f.Add(code)
    for item in items:
        item.SetStart(at(0, 0))
        item.SetEnd(at(10, 3))
        item.SetLayer(pcbnew.F_Fab)
        f.Add(item)
    box.SetText("box")
    box.SetTextAngle(pcbnew.EDA_ANGLE(n // 4 % 4 * 90, pcbnew.DEGREES_T))
    items[2].SetHeight(2 * mm)
    items[3].SetHeight(2 * mm)
    items[3].SetOrientation(n // 2 % 2)
    board.Add(f)
    f.SetPosition(at(n % 50 * 20, n))
    f.SetOrientationDegrees((0, 90, 30)[n % 3])
    if n % 2:
        f.Flip(f.GetPosition(), pcbnew.FLIP_DIRECTION_TOP_BOTTOM)
pcbnew.SaveBoard(sys.argv[1], board, True)
`;

/**
 * One change to one footprint, carried out twice: here on the text and by KiCad through its Python
 * module. The list travels as JSON, and the script asks whether a key is present, so an action
 * that does not apply must be left out, not set to false.
 */
interface Action {
  board: string;
  uuid: string;
  /** Millimetres to move by, or a flip in place, a turn to so many degrees, or the one and then the other. */
  move?: [number, number];
  flip?: boolean;
  turn?: number;
}

test("footprints of the demos turn, flip and move as in KiCad", () => {
  const dir = scratch("turn");
  // All choices come from this one stream, so an added or reordered draw changes every later
  // action.
  const next = random(7);
  const rare = join(dir, "rare.kicad_pcb");
  const library = join(dir, "odd.pretty");
  mkdirSync(library);
  writeFileSync(join(library, "odd.kicad_mod"), ODD);
  // The script reads the odd footprint from the library folder, so that must be written first. It
  // places 120 copies at three angles, every second one flipped: number 5 stands at 100, 5, turned
  // by 30 degrees, on the back.
  pcbnew(RARE, rare, library);
  // The two largest boards take as long as all the others.
  const demos = demoBoards().filter((file) => statSync(file).size < 4e6);
  // The rare board goes last, and the loop below recognises it by that. Each copy has a folder of
  // its own because all share one file name.
  const boards = [...demos, rare].map((file, i) => {
    const copy = join(dir, String(i), "board.kicad_pcb");
    mkdirSync(dirname(copy));
    writeFileSync(copy, readFileSync(file));
    return copy;
  });
  // Older boards first become boards of this KiCad.
  pcbnew(RESAVE, ...boards);

  const perBoard = Math.ceil(rounds(200) / boards.length);
  const actions: Action[] = [];
  for (const copy of boards) {
    const saved = `${copy}.saved.kicad_pcb`;
    const board = new BoardFile(saved, readFileSync(saved, "utf8"));
    const edit = new TextEdit(board.text);
    // The demo boards share one quota, rounded up: 200 footprints over 16 boards would be 13 each.
    // The rare board has a larger quota of its own.
    for (const info of spread(board.footprints(), copy === boards.at(-1) ? rounds(100) : perBoard)) {
      const from: FootprintPlacement = { at: info.at, angle: info.angle, side: info.side };
      const form = toForm(board.text, info.node);
      const options = { kicad: board.syntax, layers: board.layers } as const;
      const action: Action = { board: saved, uuid: info.uuid };
      // Of the five kinds, 0 moves, 1 flips, 2 flips and then turns, and 3 and 4 only turn.
      const kind = Math.floor(next() * 5);
      let changed = form;
      if (kind === 0) {
        // Moves sideways by 0 to 10 mm in steps of a nanometre. The last digit of the fixed upward
        // move is a single nanometre, so any coarser rounding would show.
        action.move = [Math.round(next() * 1e7) / 1e6, -3.000001];
        changed = moveFootprint(form, [toIU(action.move[0]), toIU(action.move[1])]);
      } else {
        const to = { ...from };
        if (kind < 3) {
          action.flip = true;
          // Flipping mirrors the footprint, so its angle changes sign: 30 on the front becomes -30
          // on the back.
          Object.assign(to, { angle: -info.angle, side: info.side === "back" ? "front" : "back" });
        }
        // The turn is a final angle and replaces the one the flip gave, just as the script sets
        // the orientation after flipping. It is a quarter turn plus, half of the time, up to 89.5
        // degrees in half steps, such as 180 + 30.5 = 210.5.
        if (kind > 1)
          to.angle = action.turn = Math.floor(next() * 4) * 90 + (next() < 0.5 ? 0 : Math.floor(next() * 180) / 2);
        changed = turnFootprint(form, from, to, { ...options, flip: kind === 1 });
      }
      actions.push(action);
      edit.replaceList(info.node, changed);
    }
    // Both sides start from the .saved board, so KiCad's upgrade of an old file cannot show up as
    // a difference.
    writeFileSync(`${copy}.ours.kicad_pcb`, edit.apply());
  }
  const list = join(dir, "actions.json");
  writeFileSync(list, JSON.stringify(actions));
  pcbnew(
    `
from collections import defaultdict
todo = defaultdict(list)
for action in json.load(open(sys.argv[1])):
    todo[action["board"]].append(action)
for file, actions in todo.items():
    board = pcbnew.LoadBoard(file)
    footprints = {f.m_Uuid.AsString(): f for f in board.GetFootprints()}
    for action in actions:
        f = footprints[action["uuid"]]
        if "move" in action:
            x, y = action["move"]
            f.Move(pcbnew.VECTOR2I(round(x * 1e6), round(y * 1e6)))
        if "flip" in action:
            f.Flip(f.GetPosition(), pcbnew.FLIP_DIRECTION_TOP_BOTTOM)
        if "turn" in action:
            f.SetOrientation(pcbnew.EDA_ANGLE(action["turn"], pcbnew.DEGREES_T))
    pcbnew.SaveBoard(file.replace(".saved.", ".theirs."), board, True)
`,
    list,
  );
  // What we wrote is what KiCad wrote, or is the same once KiCad has saved both again: only KiCad can measure
  // dimensions and draw a system's fonts.
  const pairs = boards.map((copy) => [`${copy}.ours.kicad_pcb`, `${copy}.theirs.kicad_pcb`] as const);
  const compare = (ours: string, theirs: string) => differences(footprintTexts(ours), footprintTexts(theirs));
  // Only pairs that differ at first are saved again, which spares KiCad the rest.
  const open = pairs.filter(([ours, theirs]) => compare(ours, theirs).size > 0);
  pcbnew(RESAVE, ...open.flat());
  const found = open.flatMap(([ours, theirs]) => {
    const first = compare(ours, theirs);
    const again = compare(`${ours}.saved.kicad_pcb`, `${theirs}.saved.kicad_pcb`);
    // A footprint counts as wrong only if it differed both before and after the second save. One
    // that matched as first written is accepted, whatever that save does to it.
    return [...again].filter(([uuid]) => first.has(uuid)).map(([, text]) => `${ours}: ${text}`);
  });
  // Guards against passing with hardly anything tried, for example when few demo boards are found.
  expect(actions.length).toBeGreaterThan(100);
  expect(found.length, found.slice(0, 8).join("\n\n")).toBe(0);
});

test("a board's own footprint stands in for its library's, however it lies", () => {
  const text = emptyBoard(4);
  const board = new BoardFile("b.kicad_pcb", text);
  const names = [
    "Resistor_SMD.pretty/R_0805_2012Metric",
    "Package_TO_SOT_SMD.pretty/SOT-223-3_TabPin2",
    "Connector_USB.pretty/USB_C_Receptacle_HRO_TYPE-C-31-M-12",
  ];
  for (const name of names) {
    const libText = readFileSync(join(FOOTPRINTS, `${name}.kicad_mod`), "utf8");
    // Both placements compared at the end go through here with equal settings, so only the source
    // text can make them differ. The reference X9 also brings an extra MPN field, which the final
    // placements lack.
    const place = (source: string, placement: FootprintPlacement, reference = "X1") =>
      placeFootprint({
        libText: source,
        libId: `L:${basename(name)}`,
        placement,
        uuid: "0",
        reference,
        value: "V",
        fields: new Map([
          ["Datasheet", ""],
          ["Description", ""],
          ...(reference === "X9" ? [["MPN", "other"] as const] : []),
        ]),
        padNets: new Map(),
        // A constant uuid keeps the generated ids from making two otherwise equal texts differ.
        uuidGen: () => "0",
        layers: board.layers,
        kicad: major,
      });
    const turned = format(place(libText, { at: [30, 40], angle: 90, side: "back" }, "X9"), 1);
    // Puts the footprint in front of the board's last closing bracket, then parses the result, so
    // the copy is taken from a footprint read off a board.
    const placed = new BoardFile("b.kicad_pcb", text.replace(/\)\s*$/, `\t${turned}\n)\n`));
    const copy = libraryCopy(placed, placed.footprint("X9")!);
    const front: FootprintPlacement = { at: [10, 20], angle: 0, side: "front" };
    // The copy must have shed the turn, the side, the reference and the extra field: placed anew
    // on the front at angle 0, it has to give the same text as the library's own footprint.
    expect(format(place(copy, front)), name).toBe(format(place(libText, front)));
  }
});
