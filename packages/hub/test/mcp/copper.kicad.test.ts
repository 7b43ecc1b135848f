// Hard board edits on KiCad's demos, through the agent's tools. What counts is KiCad's check of the saved files.

import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { copperItems } from "@gavrovesk/kicad/route";
import { expect, test } from "vitest";
import { DEMOS, emptyBoard, kicadMajor, scratch } from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";
import { part } from "../../../kicad/test/copper.js";
import { chat } from "./chat.js";

async function open(demo: string) {
  const { call, stage } = await chat({ design: join(DEMOS, demo), kicads: KICADS });
  const { root } = stage;
  const design = { pro: `${demo}.kicad_pro`, sch: `${demo}.kicad_sch`, pcb: `${demo}.kicad_pcb` };
  const board = () => new BoardFile(design.pcb, readFileSync(join(root, design.pcb), "utf8"));
  /** Edits, and answers the kinds of KiCad's findings on the board. */
  const saved = async (...ops: object[]) => {
    expect(await call("pcb_edit", { ops })).not.toMatch(/^✗/);
    const { findings } = await runChecks(root, design, KICAD);
    return findings.flatMap(({ source, type }) => (source === "erc" ? [] : type));
  };
  return { call, saved, board, root };
}

test("a net is routed at the width of its class's pattern, and no track crosses a text", async () => {
  const { call, saved, board } = await open("pic_programmer");
  const across = {
    op: "track",
    net: "GND",
    layer: "F.Cu",
    points: [
      [166, 48.9],
      [169, 48.9],
    ],
  };
  expect(await call("pcb_edit", { ops: [across] })).toMatch(/^✗ .*copper text on F\.Cu/s);
  // they are in line already, and keep their copper
  const align = { op: "align", refs: ["R1", "R2"], axis: "x", tracks: "remove" };
  const found = await saved(
    align,
    { op: "remove_copper", net: "VCC", near: "U2" },
    { op: "route_step", nets: ["VCC"] },
  );
  expect(found.filter((type) => /unconnected|short|clearance/.test(type))).toEqual([]);
  const before = new Set(
    copperItems(new BoardFile("", readFileSync(join(DEMOS, "pic_programmer/pic_programmer.kicad_pcb"), "utf8"))).map(
      ({ uuid }) => uuid,
    ),
  );
  const drawn = copperItems(board()).filter(({ kind, uuid }) => kind === "segment" && !before.has(uuid));
  expect(new Set(drawn.map(({ width }) => width))).toEqual(new Set([0.8]));
});

test("new parts, a mounting hole and a new edge leave no faults of their own", async () => {
  const { call, saved, board, root } = await open("complex_hierarchy");
  expect(await call("pcb_edit", { ops: [{ op: "route_step", nets: ["+12V"] }] })).toContain("has nothing to draw");
  const footprint = "Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P7.62mm_Horizontal";
  const ops = [1, 2, 3].map((n) => ({ op: "place", lib: "Device:R", at: [508, 25.4 * n], footprint }));
  expect(await call("sch_edit", { ops })).toContain("pcb_edit sync");
  const { x1, y1, x2, y2 } = boardOutline(board()).box!;
  const found = await saved({ op: "sync" }, { op: "mounting_hole", size: "M3", at: [x1 - 10, y1] });
  expect(found.filter((type) => /extra_footprint|short|courtyard|hole/.test(type))).toEqual([]);

  const outline = { op: "outline", shape: "rect", origin: [x1, y1], size: [x2 - x1, y2 - y1 - 2] };
  expect(await call("pcb_edit", { ops: [outline] })).toMatch(/^Planes GND B\.Cu 5\d{3}→4\d{3}$/m);
  rmSync(join(root, "complex_hierarchy.kicad_pcb"));
  expect(await call("checks_run")).toContain("No DRC ran: the design has no board.");
});

test("a step draws no route that cuts another net's supply area apart, and says why", async () => {
  const nets = ["VIN", "A", "B"];
  const pads = { J1: ["VIN", "20 3"], J2: ["VIN", "20 17"], U1: ["A", "5 10"], U2: ["A", "35 10"], U3: ["B", "5 3"] };
  const parts = Object.entries({ ...pads, U4: ["B", "10 3"] }).map(([ref, [net, at]]) => part(ref, at!, [net!, "0 0"]));
  const named = (text: string) =>
    text.replace(/\(net "(\w+)"\)/g, (name, net) =>
      kicadMajor() >= 10 ? name : `(net ${nets.indexOf(net) + 1} "${net}")`,
    );
  const design = scratch("supply");
  writeFileSync(join(design, "supply.kicad_pro"), "{}\n");
  const pcb = "supply.kicad_pcb";
  writeFileSync(join(design, pcb), emptyBoard(2, nets).replace(/\)\s*$/, `${parts.map(named).join("\n")}\n)\n`));
  const { call, stage } = await chat({ design, kicads: KICADS });
  const edit = (...ops: object[]) => call("pcb_edit", { ops });
  await edit({ op: "outline", shape: "rect", origin: [0, 0], size: [40, 20] });
  await edit({
    op: "zone",
    name: "supply",
    net: "VIN",
    layers: ["F.Cu"],
    outline: { rect: { at: [15, 0], size: [10, 20] } },
  });

  const above = await edit({ op: "route_step", nets: ["A", "B"], layers: ["F.Cu"] });
  expect(above).toContain("1 of 2 connections drawn");
  expect(above).toMatch(/Not drawn: A U1\.1 → U2\.1: its way cuts VIN apart at J[12]\.1; a step that names VIN, too/);
  expect(await edit({ op: "route_step", nets: ["A"] })).toContain("1 of 1 connection drawn");
  const found = await runChecks(stage.root, { pro: "supply.kicad_pro", sch: null, pcb }, KICAD);
  expect(found.findings.filter(({ source }) => source === "unconnected")).toEqual([]);
});
