// The layout's models on KiCad's own demos.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { parseNetlist } from "@gavrovesk/hub/kicad/netlist";
import { fits, fromBox, proposeFloorplan, rectGap } from "@gavrovesk/hub/layout/floorplan";
import { extents } from "@gavrovesk/hub/layout/slots";
import { outlineArea } from "@gavrovesk/hub/layout/stack";
import { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { joinLooseEnds } from "@gavrovesk/kicad/outline";
import { expect, it } from "vitest";
import { DEMOS, demoBoards, netlistText, outlineAreas } from "../../../../testing/kicad.js";
import { modelsOf } from "./circuit.js";

const boardAt = (file: string) => new BoardFile(file, readFileSync(file, "utf8"));
const demo = (path: string) => modelsOf(parseNetlist(netlistText(join(DEMOS, `${path}.kicad_sch`))));

it("measures outlines as KiCad does", () => {
  const files = demoBoards().filter((file) => /NFC|stickhub|ecc83|pic_programmer/i.test(file));
  for (const [i, { largest }] of outlineAreas(files).entries())
    expect(Math.abs(outlineArea(boardAt(files[i]!))! / largest - 1), files[i]).toBeLessThan(0.001);
});

it("finds a USB hub's pairs, ground and rails, and puts each net in one row and each part in one block", () => {
  const { rows, nets, t, model } = demo("stickhub/StickHub");
  expect(rows.flatMap((row) => row.nets).sort()).toEqual(nets.toSorted());
  expect(model.blocks.flatMap(({ refs }) => refs).sort()).toEqual([...t.pinsOf.keys()].sort());
  const pairs = rows.flatMap(({ id, pairs, target }) =>
    pairs.length > 0 ? `${id} ${pairs.length} ${target?.ohms}` : [],
  );
  expect(pairs).toEqual(["usb 8 90"]);
  expect(rows.find(({ kind }) => kind === "ground")!.nets).toEqual(["GND"]);
  expect(rows.map(({ voltage }) => voltage)).toEqual(expect.arrayContaining([1.8, 5]));
});

it("matches a sheet's copies part for part, and gives them regions in line", () => {
  const { model, t } = demo("complex_hierarchy/complex_hierarchy");
  const [copies] = model.copies;
  expect(copies!.blocks).toHaveLength(2);
  for (const row of copies!.rows) expect(new Set(row.map((ref) => t.parts.get(ref!)!.value)).size).toBe(1);

  const board = boardAt(join(DEMOS, "complex_hierarchy/complex_hierarchy.kicad_pcb"));
  const outline = boardOutline(board);
  const chords = joinLooseEnds(outline.chords);
  // At a quarter of their area, since the demo's parts fill its board.
  const small = extents(board).map(({ ref, box }) => {
    const half = { ...box, x2: (box.x1 + box.x2) / 2, y2: (box.y1 + box.y2) / 2 };
    return [ref, { at: [0, 0] as [number, number], box: half, onBoard: false }] as const;
  });
  const plan = proposeFloorplan({
    model,
    outline: outline.box,
    chords,
    keepouts: [],
    parts: new Map(small),
    pinned: new Set(),
  });
  expect(plan.regions.flatMap(({ blocks }) => blocks).sort()).toEqual(model.blocks.map(({ id }) => id).sort());
  const boxes = plan.regions.map(({ box }) => fromBox(box));
  for (const [i, box] of boxes.entries()) {
    expect(fits(box, chords, 0.99)).toBe(true);
    for (const other of boxes.slice(i + 1)) expect(rectGap(box, other)).toBeGreaterThan(0.499);
  }
  const [a, b] = boxes.filter((_, i) => copies!.blocks.includes(plan.regions[i]!.id));
  expect(a!.x1 === b!.x1 || a!.y1 === b!.y1).toBe(true);
});
