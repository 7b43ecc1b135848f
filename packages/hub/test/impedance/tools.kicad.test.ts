// The impedance tools on a real board, with the real solver.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { handlers } from "@gavrovesk/hub/handlers";
import type { BoardImpedance, TemplateRow } from "@gavrovesk/protocol/wire/impedance";
import { expect, test } from "vitest";
import { DEMOS, pcbnew } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { chat, rowsOf } from "../mcp/chat.js";

test("the USB pair is measured, and a slot in the plane under it is found", async () => {
  const { stage, call } = await chat({ design: join(DEMOS, "tiny_tapeout"), kicads: KICADS });
  const ask = (method: string, params = {}) =>
    handlers(stage.hub).get(method)!({ projectId: stage.projectId, ...params }, {});
  const before = (await ask("impedance.board")) as BoardImpedance;
  // Picks the differential pair by what it is, a pair with a 90 Ω target, so the test does not
  // depend on how the board names its nets.
  const usb = before.lines.find(({ line }) => line.pair && line.target?.ohms === 90)!;
  // A line is split into sections, and only the longest coupled one is used below. The filter
  // makes a new array, so sorting it leaves the order of `usb.sections` alone.
  const run = usb.sections.filter(({ kind }) => kind === "coupled").sort((a, b) => b.length - a.length)[0]!;
  expect(run).toMatchObject({ layer: "B.Cu", refs: ["In2.Cu"], problem: null });

  // Nets at the root of the schematic carry a leading slash. The tool is asked without it and must
  // still find the line.
  const short = usb.line.nets.map((net) => net.replace(/^\//, ""));
  const said = await call("impedance_check", { nets: short });
  // The words about an earlier check hold only because `impedance.board` was asked above and
  // solved these sections, so that call has to come first.
  expect(said).toContain(
    "targets from the classes Vesk infers from the netlist (none recorded); solved in an earlier check.",
  );
  expect(rowsOf(said)[0]!.slice(0, 2)).toEqual([usb.line.label, expect.stringMatching(/^90 Ω/)]);
  // A net that exists but has no target and a name that the board does not know get different
  // answers.
  expect(await call("impedance_check", { nets: ["GND"] })).toBe("✗ None of GND is in a controlled line.");
  expect(await call("impedance_check", { nets: ["GDN"] })).toMatch(/ The board has no net GDN\.$/);

  // The measured geometry goes back into the calculator, which must reach the same impedance to
  // two decimals. A null gap is passed as if it were left out.
  const { structure, layer, w, s, g } = run;
  const calculated = await call("impedance_calc", { structure, layer, w, s, g: g ?? undefined });
  expect(calculated).toContain("· the board’s stackup (Physical Stackup in KiCad)");
  expect(calculated).toContain(`| 2D field solver | ${run.z!.toFixed(2)} Ω |`);
  expect(((await ask("impedance.templates")) as TemplateRow[]).filter(({ usable }) => usable)).toHaveLength(28);

  const pcb = join(stage.root, "tinytapeout-demo.kicad_pcb");
  const [x, y] = run.to;
  // A square with sides of 1 mm around the end of the run: for x = 10 it reaches from 9.5 to 10.5.
  const corners = [
    [-1, -1],
    [1, -1],
    [1, 1],
    [-1, 1],
  ].map(([dx, dy]) => `(xy ${x + dx! / 2} ${y + dy! / 2})`);
  // The area forbids poured copper alone, so the tracks that cross it break no rule.
  const slot = `(zone (layer "In2.Cu") (keepout (tracks allowed) (vias allowed) (pads allowed) (copperpour not_allowed) (footprints allowed)) (polygon (pts ${corners.join(" ")})))`;
  // The pattern matches the parenthesis that closes the whole file, and the slot goes in just
  // before it.
  writeFileSync(pcb, readFileSync(pcb, "utf8").replace(/\)\s*$/, `${slot})`));
  // A keepout changes nothing in fills that are already stored. The zones must be filled again and
  // saved before the plane has a hole.
  pcbnew(
    "board = pcbnew.LoadBoard(sys.argv[1])\npcbnew.ZONE_FILLER(board).Fill(board.Zones())\npcbnew.SaveBoard(sys.argv[1], board)",
    pcb,
  );

  await ask("impedance.board", { nets: usb.line.nets });
  // The second number has to end in a digit, so that a full stop or comma after it is not taken
  // along.
  const voids = [
    ...(await call("impedance_check", { nets: usb.line.nets })).matchAll(
      /void in In2\.Cu's plane at (\S+), ([\d.]+\d)/g,
    ),
  ];
  // No match would give an empty set and fail, so this asks for at least one void and for each to
  // be near. The slot's corners lie about 0.71 mm from its centre, within the limit of 1 mm.
  expect(new Set(voids.map(([, vx, vy]) => Math.hypot(Number(vx) - x, Number(vy) - y) < 1))).toEqual(new Set([true]));
});

test("the calculator needs no design when it is given a stackup", async () => {
  const { call } = await chat();
  const line = { structure: "microstrip", layer: "F.Cu", method: "closed-form", solve: { for: "w", target: 50 } };
  expect(await call("impedance_calc", { ...line, stackup: { template: "JLC04161H-7628" } })).toMatch(
    /^# Microstrip on L1 over L2 · JLC04161H-7628.*\nSolved W for 50 Ω: 0\.3\d+ mm \(\d+ evaluations\)\./,
  );
  // At a width of 0.0005 mm the first row still gives a number, while the second must show a dash
  // instead of a figure. The layer is given by its number here, not by its name.
  const hair = { structure: "cpwg", layer: 1, w: 0.0005, g: 0.2, stackup: { template: "JLC04161H-7628" } };
  expect(rowsOf(await call("impedance_calc", hair)).map(([, z0]) => z0)).toEqual([expect.stringMatching(/^11\d/), "—"]);
  expect(await call("impedance_calc", line)).toMatch(/^✗ No stackup given;.*pcb_edit stackup/);
});
