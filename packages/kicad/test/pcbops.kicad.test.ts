/*
 * Edits KiCad demo boards as text and checks the result against KiCad itself. Apart from the first
 * test, which compares editItems with its own building blocks, the tests pass a demo through KiCad
 * once, edit it with editItems or editBoard, write it to a scratch file and let KiCad load and
 * save it again. Text that survives this unchanged is text KiCad would have written itself.
 * Several tests feed the board from one step into the next, so the order of their steps matters.
 * Two of them also run KiCad's design rule check, looking for a broken outline.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { textOf } from "@gavrovesk/kicad/cst";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { boardOutline, ruleAreas } from "@gavrovesk/kicad/geometry";
import {
  type BoardItemOp,
  editItems,
  insertTop,
  netCodes,
  type StackupPly,
  segmentForm,
  trackKey,
} from "@gavrovesk/kicad/pcbops";
import { editBoard } from "@gavrovesk/kicad/pcbsync";
import { expect, test } from "vitest";
import { DEMOS, FOOTPRINTS, kicadCli, pcbnew, random, rounds, scratch } from "../../../testing/kicad.js";

/** New uuids that are the same in every run. */
function uuids(seed: number): () => string {
  // The state lives in the returned function: two generators made with the same seed hand out the
  // same uuids in the same order. The fixed 4 and 8 give the shape of a version 4 uuid.
  const next = random(seed);
  const hex = (digits: number) => Array.from({ length: digits }, () => Math.floor(next() * 16).toString(16)).join("");
  return () => `${hex(8)}-${hex(4)}-4${hex(3)}-8${hex(3)}-${hex(12)}`;
}

/**
 * Takes the demo as it is on disk, without a KiCad run, so its text may differ in layout from what
 * the installed KiCad writes.
 */
const demo = (path: string) => new BoardFile(path, readFileSync(join(DEMOS, path), "utf8"));
/** A demo board as the installed KiCad saves it. */
function saved(path: string): BoardFile {
  // A scratch file takes the result, so the demo itself is never written to.
  const file = join(scratch("board"), "board.kicad_pcb");
  // Twice: KiCad 10 numbers the nets of its own boards only.
  const script = `
pcbnew.SaveBoard(sys.argv[2], pcbnew.LoadBoard(sys.argv[1]), True)
pcbnew.SaveBoard(sys.argv[2], pcbnew.LoadBoard(sys.argv[2]), True)
`;
  // The script sees the demo as argv[1] and the scratch file as argv[2]; its second line reads
  // back what the first one saved.
  pcbnew(script, join(DEMOS, path), file);
  return new BoardFile(path, readFileSync(file, "utf8"));
}

// Compares one call with many operations against a loop that inserts one track, parses the board
// again and goes on. Both must give the same text, so a batch may not place tracks by the old
// board alone: tracks added in the same call have to be sorted among each other too.
test("many added tracks stand where adding them one by one puts them", () => {
  for (const path of ["ecc83/ecc83-pp.kicad_pcb", "pic_programmer/pic_programmer.kicad_pcb"]) {
    const board = demo(path);
    const next = random(111);
    const nets = board.netNames();
    // The random numbers are drawn in a fixed order (x, y, layer, net), so a failing board can be
    // had again. Each track is 1 mm long and runs along y.
    const segments = Array.from({ length: rounds(60) }, () => {
      const [x, y] = [next() * 100, next() * 100];
      const layer = next() < 0.5 ? "F.Cu" : "B.Cu";
      return {
        net: nets[Math.floor(next() * nets.length)]!,
        segment: { from: [x, y], to: [x, y + 1], width: 0.2, layer } as const,
      };
    });
    // One operation for each segment, in the order of the loop below, so that both ways give the
    // same uuid to the same track.
    const ops = segments.map(({ net, segment }): BoardItemOp => ({ op: "track", net, segments: [segment] }));
    const { text } = editItems(board, ops, { uuid: uuids(1) });

    let stepwise = board;
    // A fresh generator with the seed used for the batch. Going on with a used one would give
    // other uuids, and the texts could not match.
    const uuid = uuids(1);
    for (const { net, segment } of segments) {
      const own = uuid();
      const edit = new TextEdit(stepwise.text);
      // The key holds net code, layer, kind and uuid, and insertTop gets it to find the place
      // among the tracks. The net code is read from the board as it stands after the previous
      // insert.
      const key = trackKey(netCodes(stepwise).get(net)!, segment.layer, "segment", own);
      insertTop(edit, stepwise, "track", key, segmentForm(stepwise, net, segment, own));
      // Parsed again after each insert, because the edit's positions belong to the text it was
      // made from.
      stepwise = new BoardFile(path, edit.apply());
    }
    // Compares to a boolean, so a failure names the board's path instead of printing two whole
    // boards.
    expect(text === stepwise.text, path).toBe(true);
  }
});

test("KiCad's next save changes nothing of an edited board, and it has the parts where we say", () => {
  const board = saved("complex_hierarchy/complex_hierarchy.kicad_pcb");
  // Locked footprints and references that occur more than once are refused by the operations, so
  // neither may end up among the four parts picked here.
  const free = board
    .footprints()
    .filter(({ locked, reference }) => !locked && board.footprintsNamed(reference).length === 1);
  const [a, b, c, d] = free.slice(3).map(({ reference }) => reference) as [string, string, string, string];
  const pour = board.root.items.find((item) => item.kind === "list" && item.name === "zone")!;
  const hole = "MountingHole:MountingHole_3.2mm_M3";
  // The library id becomes a path: "MountingHole:X" turns into "MountingHole.pretty/X.kicad_mod"
  // under the footprint folder.
  const libText = readFileSync(join(FOOTPRINTS, `${hole.replace(":", ".pretty/")}.kicad_mod`), "utf8");
  // The order counts. The lock comes after a is moved and d is placed, since a locked part is
  // refused; the rule area goes around b after its turn; and zone_edit finds the zone by the name
  // "new" that the operation before it gave.
  const ops: BoardItemOp[] = [
    { op: "move", ref: a, by: [1.234567, -2] },
    { op: "rotate", ref: b, angle: 90 },
    { op: "flip", ref: c },
    { op: "place", ref: d, at: [50, 60.5], rotation: 45, side: "back" },
    { op: "lock", refs: [a, d] },
    { op: "outline", shape: "rounded", size: [200, 150], origin: [10, 10], radius: 3 },
    { op: "keepout", id: "A", circle: { at: [20, 20], r: 2 } },
    { op: "rule_area", name: "Q", around: { ref: b, margin: 0.5 }, layers: ["B.Cu"] },
    { op: "mounting_hole", ref: "H99", at: [15, 15], footprint: hole, libText, keepout: 4 },
    { op: "via", net: board.netNames()[0]!, at: [15, 150], size: 0.8, drill: 0.4 },
    { op: "zone", net: board.netNames()[1]!, name: "new", polygon: [[20, 20], [30, 20], [30, 40]], layers: ["F.Cu"], priority: 7 }, // biome-ignore format: a triangle
    { op: "zone_edit", zone: "new", set: { name: "newer", clearance: 0.3, connect: "solid", priority: 9 }, cut: [[24, 22], [28, 22], [28, 25]] }, // biome-ignore format: a triangle
  ];
  // The board must bring a zone of its own, so that the new zones are added next to an existing
  // one.
  expect(pour).toBeDefined();
  const result = editItems(board, ops, { uuid: uuids(2) });
  const file = join(scratch("edited"), "board.kicad_pcb");
  writeFileSync(file, result.text);
  // KiCad counts in nanometres, so dividing by 1e6 gives mm. The script reports the parts as KiCad
  // understood them and then saves over the same file, which is read again below.
  const script = `
board = pcbnew.LoadBoard(sys.argv[1])
assert not board.FindFootprintByReference("H99").Reference().IsVisible()
print(json.dumps({f.GetReference(): [f.GetPosition().x / 1e6, f.GetPosition().y / 1e6, f.GetOrientationDegrees(), f.IsFlipped(), f.IsLocked()] for f in board.GetFootprints()}))
pcbnew.SaveBoard(sys.argv[1], board, True)
`;
  const parts = JSON.parse(pcbnew(script, file)) as Record<string, unknown[]>;
  // Splits a board into the texts of its top-level items, so that the comparison can leave their
  // order aside where KiCad 10 changes it.
  const items = (text: string) => {
    const { root } = new BoardFile("board", text);
    const texts = root.items.map((item) => textOf(text, item));
    // KiCad 10 numbers the nets as it meets them, so a footprint that changes sides brings all tracks into a new order.
    return board.syntax === 10 ? texts.sort() : texts;
  };
  expect(items(readFileSync(file, "utf8"))).toEqual(items(result.text));
  // One promise for each part, in the order in which the parts were first touched: a and d stand
  // here once although two operations name them.
  expect(result.expect.map((promise) => promise.ref)).toEqual([a, b, c, d, "H99"]);
  for (const promise of result.expect) {
    if (promise.kind !== "footprint") continue;
    const locked = promise.ref === a || promise.ref === d;
    // Only a and d were locked, so the new H99 must come out unlocked like b and c.
    expect(parts[promise.ref]).toEqual([...promise.at, promise.angle, promise.side === "back", locked]);
  }
  // Origin plus size: 10 + 200 = 210 and 10 + 150 = 160. The rounded corners do not change the
  // box.
  expect(result.outline).toEqual({ x1: 10, y1: 10, x2: 210, y2: 160 });
});

/**
 * Copper at even places, prepreg and core by turns between. The first dielectric is split into two
 * plies, 0.2 and 0.1 mm, to cover a gap made of several sheets. For a count of 2 that gives
 * copper, prepreg 0.2, prepreg 0.1, copper.
 */
const plies = (count: number): StackupPly[] =>
  Array.from({ length: 2 * count - 1 }, (_, i) =>
    i % 2 === 0
      ? { kind: "copper", thickness: 0.035 }
      : { kind: i % 4 === 1 ? "prepreg" : "core", thickness: 0.2, material: "FR4", er: 4.5 },
  ).flatMap((ply, i) => (i === 1 ? [ply, { ...ply, thickness: 0.1, lossTangent: 0.015 }] : ply));

test("KiCad has the copper layers and the thickness that a new stackup asks for", () => {
  let board = saved("ecc83/ecc83-pp.kicad_pcb");
  const [net = ""] = board.netNames();
  const square = [[10, 10], [30, 10], [30, 25], [10, 25]] as const; // biome-ignore format: a square
  const inner = (layer: string): BoardItemOp[] => [
    { op: "track", net, segments: [{ from: [5, 5], to: [6, 6], width: 0.2, layer }] },
    { op: "zone", net, name: layer, polygon: square, layers: [layer, "In1.Cu"] },
  ];
  // Each step starts from the board the last one left: 6 copper layers, then 4, 4 again and 2. The
  // first draws two tracks and two zones on In3.Cu and In4.Cu; the second moves these four to
  // In2.Cu, where the last finds and deletes them. The repeated 4 must report no change of layers.
  const steps: { count: number; onRemoved?: "delete" | { move: string }; said: string; draw?: BoardItemOp[] }[] = [
    {
      count: 6,
      said: "; In1.Cu and In2.Cu and In3.Cu and In4.Cu added",
      draw: [...inner("In3.Cu"), ...inner("In4.Cu")],
    },
    { count: 4, onRemoved: { move: "In2.Cu" }, said: "; In3.Cu and In4.Cu taken away, 4 items moved to In2.Cu" },
    { count: 4, said: "" },
    { count: 2, onRemoved: "delete", said: "; In1.Cu and In2.Cu taken away, 4 items deleted" },
  ];
  for (const { count, onRemoved, said, draw = [] } of steps) {
    const op = { op: "stackup", count, plies: plies(count) } as const;
    // Without onRemoved, taking away layers that hold copper must throw, not drop the items
    // silently. The same operation is then repeated with the answer.
    if (onRemoved)
      expect(() => editItems(board, [op])).toThrow(/ hold 2 track segments, 2 zones; say where they go: onRemoved/);
    // The plies above add up to all but the last 0.02. For 6 layers: 0.21 + 1 + 0.1 + 0.02 = 1.33
    // mm.
    const total = count * 0.035 + (count - 1) * 0.2 + 0.1 + 0.02;
    // The drawing follows the stackup in the same call, because In3.Cu and In4.Cu exist only after
    // it.
    const result = editItems(board, [{ ...op, onRemoved }, ...draw]);
    expect(result.summary[0]).toBe(`stackup: ${count} copper layers, ${Number(total.toFixed(6))} mm${said}`);

    const dir = scratch("stackup");
    const file = join(dir, "board.kicad_pcb");
    writeFileSync(file, result.text);
    const script = `
board = pcbnew.LoadBoard(sys.argv[1])
pcbnew.SaveBoard(sys.argv[1], board, True)
print(json.dumps([board.GetCopperLayerCount(), board.GetDesignSettings().GetBoardThickness() / 1e6]))
`;
    expect(JSON.parse(pcbnew(script, file))).toEqual([count, expect.closeTo(total, 6)]);
    expect(readFileSync(file, "utf8")).toBe(result.text);
    // The demo may break other design rules, so just the one kind of violation is looked for in
    // the report.
    kicadCli("pcb", "drc", "--format", "json", "-o", join(dir, "drc.json"), file);
    const { violations } = JSON.parse(readFileSync(join(dir, "drc.json"), "utf8"));
    expect(violations.map(({ type }: { type: string }) => type)).not.toContain("invalid_outline");
    board = new BoardFile("board.kicad_pcb", result.text);
  }
});

/** How far from the left side of the board they stand. The first draws that side once more, past its notch. */
const JACKS = [
  ["Connector_Audio:Jack_XLR_Neutrik_NC3FBHL1_Horizontal", 15.87, 270],
  ["Connector_USB:USB_C_Plug_JAE_DX07P024AJ1", 1.93, 90],
] as const;

// A board side and a footprint's own edge line on the same stretch would overlap, so the side has
// to open there and close again when the part leaves. The steps move, turn, exchange and remove
// one part, and redraw the outline under it.
test("the outline leaves out the piece that a potentiometer or jack at the edge draws itself", () => {
  // The fields that adding and exchanging a footprint have in common. The reference stays RV9, so
  // the later steps find the part whatever footprint it has.
  const drawn = (footprint: string) => ({
    ref: "RV9",
    footprint,
    libText: readFileSync(join(FOOTPRINTS, `${footprint.replace(":", ".pretty/")}.kicad_mod`), "utf8"),
    padNets: new Map(),
  });
  const shaft = drawn("Potentiometer_THT:Potentiometer_Alps_RK097_Dual_Horizontal");
  const part = { ...shaft, value: "10k", path: null, side: "front", angle: 0 } as const;
  const exchanged = (board: BoardFile, name: string) =>
    editBoard(board, [{ op: "swap_footprint", ...drawn(name) }], {});
  const outline = { op: "outline", size: [200, 200], origin: [0, 0] } as const;
  // Its line is 10.4 mm long, 5 mm to the left of its place.
  const steps: [(board: BoardFile) => { text: string }, lines: number][] = [
    [(board) => editItems(board, [outline, { op: "place", ref: "RV9", at: [5, 40] }]), 5],
    [(board) => editItems(board, [{ op: "move", ref: "RV9", by: [0, 8] }]), 5],
    [(board) => editItems(board, [{ op: "place", ref: "RV9", at: [100, 5], rotation: 270 }]), 5],
    [(board) => editItems(board, [outline]), 5],
    [(board) => exchanged(board, "Resistor_SMD:R_0805_2012Metric"), 4],
    [(board) => exchanged(board, shaft.footprint), 5],
    // Its notch begins and ends 3.75 mm to the left of its place.
    [
      (board) => {
        // The exchange gives text, which must be parsed before the next edit. With the part at x =
        // 3.75, the ends of its notch fall on the left side at x = 0.
        const jack = exchanged(board, "Connector_Coaxial:MMCX_Molex_73415-0961_Horizontal_1.6mm-PCB");
        const place = { op: "place", ref: "RV9", at: [3.75, 40], rotation: 0 } as const;
        return editItems(new BoardFile(board.file, jack.text), [place]);
      },
      5,
    ],
    ...JACKS.map(([name, x, rotation]): (typeof steps)[number] => [
      (board) => {
        // The left side is at x = 0, so the distance from the table serves directly as the x of
        // the place.
        const jack = exchanged(board, name);
        const place = { op: "place", ref: "RV9", at: [x, 40], rotation } as const;
        return editItems(new BoardFile(board.file, jack.text), [place]);
      },
      5,
    ]),
    [(board) => editBoard(board, [{ op: "remove_footprint", ref: "RV9" }], {}), 4],
  ];
  // Starts at x = 300, well off the 200 mm outline, so that the first step's place is what brings
  // it to the edge.
  const add = { op: "add_footprint", ...part, at: [300, 40] } as const;
  let { text } = editBoard(saved("ecc83/ecc83-pp.kicad_pcb"), [add], {});
  // The number is how many lines the outline has: four sides, or five when one side is split in
  // two around the part.
  for (const [step, lines] of steps) {
    text = step(new BoardFile("board.kicad_pcb", text)).text;
    const dir = scratch("edge");
    const file = join(dir, "board.kicad_pcb");
    writeFileSync(file, text);
    pcbnew("pcbnew.SaveBoard(sys.argv[1], pcbnew.LoadBoard(sys.argv[1]), True)", file);
    expect(readFileSync(file, "utf8")).toBe(text);
    kicadCli("pcb", "drc", "--format", "json", "-o", join(dir, "drc.json"), file);
    expect(readFileSync(join(dir, "drc.json"), "utf8")).not.toContain("invalid_outline");
    expect(boardOutline(new BoardFile("board.kicad_pcb", text), []).chords).toHaveLength(lines);
  }
});

// Starts from a four-layer board with two through vias and rewrites its text by hand into forms
// that the operations used here do not draw, then takes the inner layers away.
test("vias follow the layers that a new stackup takes away, and shapes on two layers keep their order", () => {
  const start = saved("ecc83/ecc83-pp.kicad_pcb");
  const [net = ""] = start.netNames();
  const via = (x: number): BoardItemOp => ({ op: "via", net, at: [x, 1], size: 0.6, drill: 0.3 });
  const four = editItems(start, [{ op: "stackup", count: 4, plies: plies(4) }, via(1), via(2)]).text;
  // The via at 1, 1 becomes a blind one from F.Cu to In1.Cu, the via at 2, 1 gets settings that
  // name In1.Cu, and the first shape on Edge.Cuts goes onto F.Cu and F.Mask together. Excluding
  // quotes in the patterns keeps a match from running on into another via's layers.
  const board = new BoardFile(
    "board.kicad_pcb",
    four
      .replace(/\(via(\s+\(at 1 1\)[^"]*)"F.Cu" "B.Cu"/, '(via blind$1"F.Cu" "In1.Cu"')
      .replace(
        /(\(at 2 1\)[^"]*"F.Cu" "B.Cu"\))/,
        '$1\n\t\t(remove_unused_layers yes)\n\t\t(keep_end_layers yes)\n\t\t(zone_layer_connections "In1.Cu")',
      )
      .replace('(layer "Edge.Cuts")', '(layers "F.Cu" "F.Mask")'),
  );
  // In1.Cu moves to B.Cu, so the blind via then spans F.Cu to B.Cu and must be written as an
  // ordinary through via.
  const two = { op: "stackup", count: 2, plies: plies(2), onRemoved: { move: "B.Cu" } } as const;
  const { text } = editItems(board, [two, { op: "outline", size: [60, 60] }]);
  // Proves that the replacement above matched; otherwise the next check would pass without testing
  // anything.
  expect(board.text).toContain("(via blind");
  expect(text).not.toContain("(via blind");
  const file = join(scratch("vias"), "board.kicad_pcb");
  writeFileSync(file, text);
  pcbnew("pcbnew.SaveBoard(sys.argv[1], pcbnew.LoadBoard(sys.argv[1]), True)", file);
  expect(readFileSync(file, "utf8")).toBe(text);
});

// Compares two ways to the same board: changing the stackup under parts already placed, and
// placing the parts on a board that has that stackup from the start.
test("keepouts follow the copper layers of a new stackup, each as its library draws it", () => {
  const ids = ["RF_Module:ESP32-WROOM-32E", "RF_Antenna:Pulse_W3000", "Connector_PCBEdge:SODIMM-200_1.8V_Card_edge"];
  const libraries = new Map(
    [...ids, "MountingHole:MountingHole_3.2mm_M3"].map((id) => [
      id,
      readFileSync(join(FOOTPRINTS, `${id.replace(":", ".pretty/")}.kicad_mod`), "utf8"),
    ]),
  );
  // More bytes than letters
  const part = { value: "Ω".repeat(20_000), path: null, padNets: new Map() };
  // Three parts at 0, 30 and 60 degrees, the second on the back, so that turned and flipped
  // keepouts are covered.
  const adding = ids.map((footprint, i) => {
    const place = { at: [100, 50 * i], angle: 30 * i, side: i === 1 ? "back" : "front" } as const;
    return {
      op: "add_footprint",
      ref: `X${i}`,
      footprint,
      libText: libraries.get(footprint)!,
      ...part,
      ...place,
    } as const;
  });
  // A Map keeps the order of insertion, so its last entry is the mounting hole.
  const [, hole] = [...libraries].at(-1)!;
  const screw = { footprint: "MountingHole:MountingHole_3.2mm_M3", libText: hole, keepout: 3.5 };
  const placed = (board: BoardFile) => {
    const { text } = editBoard(board, adding, {});
    return editItems(new BoardFile("board.kicad_pcb", text), [{ op: "mounting_hole", ref: "H1", at: [9, 9], ...screw }])
      .board;
  };
  // No onRemoved is given, so the footprints' keepouts on inner layers must not count as items
  // that need an answer.
  const restacked = (board: BoardFile, count: number) =>
    editItems(board, [{ op: "stackup", count, plies: plies(count), libraries }]);
  // Describes each area by owner, layers and box corner. Three decimals hide rounding differences,
  // and the callers sort, as the order of the areas is not what is tested.
  const areas = (board: BoardFile) =>
    ruleAreas(board).map(
      ({ ref, layers, box }) => `${ref} ${layers.join(" ")} ${box.x1.toFixed(3)} ${box.y1.toFixed(3)}`,
    );

  const start = saved("ecc83/ecc83-pp.kicad_pcb");
  let board = placed(start);
  // The board carries on from count to count while the comparison always begins at start. Going
  // down to 2 and up to 4 again shows whether the keepouts get their inner layers back.
  for (const count of [4, 6, 2, 4]) {
    const result = restacked(board, count);
    board = result.board;
    expect(areas(board).sort()).toEqual(areas(placed(restacked(start, count).board)).sort());
    const file = join(scratch("keepouts"), "board.kicad_pcb");
    writeFileSync(file, board.text);
    pcbnew("pcbnew.SaveBoard(sys.argv[1], pcbnew.LoadBoard(sys.argv[1]), True)", file);
    expect(readFileSync(file, "utf8")).toBe(board.text);
  }
});
