/*
 * Holds the forms written for new board items to what KiCad itself makes of them. Each board
 * starts as an empty one with a placed resistor, gains items through keyed inserts into its text,
 * and is parsed again after each step. One test has KiCad load and save the result and compares
 * the texts, another runs its design rule check on unusual outlines. The last test covers
 * refusals, which must come as messages that name the cause.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { placeFootprint } from "@gavrovesk/kicad/footprint";
import type { KicadExpr } from "@gavrovesk/kicad/format";
import {
  circlePoints,
  HOLE_KEEPOUT,
  keepoutLayers,
  outlineForms,
  outlineWidth,
  ruleAreaForm,
  segmentForm,
  uuidOf,
  viaForm,
  zoneForm,
} from "@gavrovesk/kicad/pcbops/forms";
import {
  type Category,
  drawingKey,
  footprintKey,
  insertAll,
  insertTop,
  netCodes,
  trackKey,
  zoneKey,
} from "@gavrovesk/kicad/pcbops/order";
import { randomUuid } from "@gavrovesk/kicad/util";
import { expect, test } from "vitest";
import { emptyBoard, FOOTPRINTS, kicadCli, pcbnew, scratch } from "../../../testing/kicad.js";

/** A four-layer board with a resistor between GND and VCC. */
function resistorBoard(): BoardFile {
  // The order of the names matters: the pads below refer to GND as code 1 and VCC as code 2.
  const text = emptyBoard(4, ["GND", "VCC"]);
  const board = new BoardFile("board.kicad_pcb", text);
  const uuid = randomUuid();
  const form = placeFootprint({
    libText: readFileSync(join(FOOTPRINTS, "Resistor_SMD.pretty/R_0805_2012Metric.kicad_mod"), "utf8"),
    libId: "Resistor_SMD:R_0805_2012Metric",
    placement: { at: [20, 20], angle: 0, side: "front" },
    uuid,
    reference: "R1",
    value: "1k",
    padNets: new Map([
      ["1", { net: { code: 1, name: "GND" } }],
      ["2", { net: { code: 2, name: "VCC" } }],
    ]),
    uuidGen: randomUuid,
    kicad: board.syntax,
  });
  // The key takes the same uuid as the form, since the key decides where among the footprints the
  // text goes.
  return inserted(board, "footprint", [{ key: footprintKey("front", uuid), form }]);
}

/**
 * Inserting only records changes in the edit; apply makes the new text. Callers must go on with
 * the returned board, because the next insert finds its place in the board that it is given.
 */
function inserted(board: BoardFile, category: Category, items: Parameters<typeof insertAll>[3]): BoardFile {
  const edit = new TextEdit(board.text);
  insertAll(edit, board, category, items);
  return new BoardFile(board.file, edit.apply());
}

const drawn = (board: BoardFile, forms: KicadExpr[]) =>
  inserted(
    board,
    "drawing",
    forms.map((form) => ({ key: drawingKey(form, board.syntax), form })),
  );

test("KiCad saves new board items as we wrote them, where we wrote them", () => {
  let board = resistorBoard();
  board = drawn(board, outlineForms({ shape: "rounded", size: [40, 30], radius: 2.5 }, 0.1, randomUuid));
  // The layers are kept beside each form because the sort key of a zone needs them along with the
  // uuid.
  const zones: [string[], KicadExpr][] = [];
  const all = keepoutLayers(board);
  // The back layer comes right after the front one, before the inner layers, which is not the
  // stack order used in the error message further down.
  expect(all).toEqual(["F.Cu", "B.Cu", "In1.Cu", "In2.Cu"]);
  zones.push([all, ruleAreaForm(board, "hole", all, HOLE_KEEPOUT, circlePoints([5, 5], 3), randomUuid())]);
  zones.push([["F.Cu"], ruleAreaForm(board, "", ["F.Cu"], HOLE_KEEPOUT, circlePoints([9, 25], 1, 5), randomUuid())]);
  const square = [[10, 10], [30, 10], [30, 25], [10, 25]] as const; // biome-ignore format: a square
  for (const [layers, more] of [
    [["In1.Cu"], {}],
    [["F.Cu", "B.Cu"], { priority: 2, connect: "solid", clearance: 0.3, thermal: { gap: 0.2, spoke: 0.3 } }],
  ] as const)
    zones.push([
      [...layers],
      zoneForm(board, { net: "GND", name: "pour", polygon: square, ...more }, layers, randomUuid()),
    ]);
  board = inserted(
    board,
    "zone",
    zones.map(([layers, form]) => ({ key: zoneKey(layers, uuidOf(form)), form })),
  );

  // Many at once give the text of one by one.
  const tracks = Array.from({ length: 60 }, (_, i) => {
    // Nets, kinds and layers change at different rates, so the items arrive unsorted and the keys
    // have to do the ordering.
    const net = i % 2 ? "GND" : "VCC";
    const uuid = randomUuid();
    if (i % 3 === 0)
      return { net, kind: "via", layer: "F.Cu", form: viaForm(board, net, [12 + i / 5, 15], 0.6, 0.3, uuid) };
    // The remainders of 5 run 0 to 4 and fold to 0, 1, 2, 0, 1. Item 4, for example, lands on
    // In2.Cu.
    const layer = ["F.Cu", "In2.Cu", "B.Cu"][(i % 5) % 3]!;
    // Thirds have endless decimals and 12.345678 uses six, the finest step of a board file. Both
    // must come out with the digits that KiCad writes.
    const segment = { from: [i / 3, 12.345678], to: [i / 3 + 1, 13], width: 0.2, layer } as const;
    return { net, kind: "segment", layer, form: segmentForm(board, net, segment, uuid) };
  });
  const keyed = tracks.map(({ net, kind, layer, form }) => ({
    key: trackKey(netCodes(board).get(net)!, layer, kind as "segment", uuidOf(form)),
    form,
  }));
  // The slow way serves as the reference: each item is inserted into a freshly parsed board, so it
  // sees the items before it. The bulk insert must work out the same order among items that are
  // not yet in the text.
  let stepwise = board;
  for (const { key, form } of keyed) {
    const edit = new TextEdit(stepwise.text);
    insertTop(edit, stepwise, "track", key, form);
    stepwise = new BoardFile(board.file, edit.apply());
  }
  board = inserted(board, "track", keyed);
  expect(board.text).toBe(stepwise.text);

  const file = join(scratch("forms"), "board.kicad_pcb");
  writeFileSync(file, board.text);
  pcbnew("pcbnew.SaveBoard(sys.argv[1] + '.saved', pcbnew.LoadBoard(sys.argv[1]), True)", file);
  // The whole text is compared, so a field in another order, a number with another digit or an
  // item in another place makes this fail.
  expect(readFileSync(`${file}.saved`, "utf8")).toBe(board.text);
});

test("KiCad finds no fault in an outline whose corners take half a side or that repeats a point", () => {
  const shapes = [
    { size: [30, 30], radius: 15 },
    { size: [30, 40.000002], radius: 15 },
    { size: [40, 30], radius: 0.3 },
    // Closed by its first point, and with a point given twice.
    { polygon: [[0, 0], [40, 0], [40, 0], [40, 30], [0, 0]] },
  ] as const; // biome-ignore format: a table
  for (const shape of shapes) {
    const dir = scratch("outline");
    // With size 30 by 30 and radius 15 no straight side is left, only the corners. At 30 by
    // 40.000002 two sides vanish and half the height is 20.000001, a single nanometre off the
    // round value.
    const board = drawn(resistorBoard(), outlineForms({ shape: "rounded", ...shape }, outlineWidth(), randomUuid));
    writeFileSync(join(dir, "board.kicad_pcb"), board.text);
    kicadCli("pcb", "drc", "--format", "json", "-o", join(dir, "drc.json"), join(dir, "board.kicad_pcb"));
    const report = JSON.parse(readFileSync(join(dir, "drc.json"), "utf8"));
    const types = report.violations.map(({ type }: { type: string }) => type);
    // Only outline faults count here; the check may report other things about such a bare board.
    expect(types, JSON.stringify(shape)).not.toContain("invalid_outline");
  }
});

test("what a board lacks and what gives no outline is refused", () => {
  const board = resistorBoard();
  const segment = { from: [0, 0], to: [1, 1], width: 0.2, layer: "In3.Cu" } as const;
  // Each call is wrapped in a function so that it throws inside expect. The radius 1.1 fails
  // because half the shorter side of 4 by 2 is 1.
  const cases: [() => unknown, string][] = [
    [() => keepoutLayers(board, ["In3.Cu"]), "board.kicad_pcb has no copper layer In3.Cu (it has F.Cu, In1.Cu, In2.Cu, B.Cu)."],
    [() => segmentForm(board, "GND", segment, ""), "board.kicad_pcb has no copper layer In3.Cu."],
    [() => viaForm(board, "constructor", [0, 0], 1, 0.5, ""), "board.kicad_pcb has no net constructor."],
    [() => outlineForms({ polygon: [[0, 0], [1, 1]] }, 1, randomUuid), "outline: a polygon needs three or more points (mm)."],
    [() => outlineForms({ size: [1, 0] }, 1, randomUuid), "outline: size must be a width and a height above 0 (mm)"],
    [() => outlineForms({ shape: "rounded", size: [4, 2], radius: 1.1 }, 1, randomUuid), "at most half its shorter side."],
  ]; // biome-ignore format: a table
  for (const [refused, message] of cases) expect(refused).toThrow(message);
  // Project text that cannot be parsed falls back to 0.05 instead of throwing.
  expect(outlineWidth("{")).toBe(0.05);
  expect(outlineWidth('{"board":{"design_settings":{"defaults":{"board_outline_line_width":0.2}}}}')).toBe(0.2);
});
