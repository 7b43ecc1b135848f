// The layout rules where KiCad is the judge.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { changeBoard } from "@gavrovesk/hub/design/pcbedit";
import { parsePcbOps } from "@gavrovesk/hub/design/pcbops";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { namedStep } from "@gavrovesk/hub/layout/routestep";
import { SOLVED } from "@gavrovesk/hub/layout/solve";
import { BoardFile } from "@gavrovesk/kicad/board";
import { TextEdit } from "@gavrovesk/kicad/edit";
import { copperItems } from "@gavrovesk/kicad/route";
import { expect, test } from "vitest";
import { copyOf, emptyBoard, kicadCli, kicadMajor, scratch } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";
import { part } from "../../../kicad/test/copper.js";
import { check, ohms, planOf, row } from "./checked.js";

test("counts what kicad-cli reports, and nothing of a DRC that failed", async () => {
  const root = copyOf("ecc83");
  const design = (await discoverDesigns(root))[0]!;
  const pcb = join(root, design.pcb!);
  const whole = new BoardFile(design.pcb!, readFileSync(pcb, "utf8"));
  const edit = new TextEdit(whole.text);
  for (const { node } of [whole.footprint("R1")!, ...copperItems(whole).slice(0, 9)]) edit.remove(node);
  // Too thin, not too wide: of copper that overlaps, KiCad 9 counts a short more or less from one run to the next.
  writeFileSync(pcb, edit.apply().replaceAll("(width 0.8)", "(width 0.01)"));

  const json = join(scratch("drc"), "drc.json");
  const all = ["--schematic-parity", "--severity-all", "--all-track-errors"];
  kicadCli("pcb", "drc", ...all, "--format", "json", "-o", json, pcb);
  const report = JSON.parse(readFileSync(json, "utf8"));
  const errors = report.violations.filter(({ severity }: { severity: string }) => severity === "error");
  const counts = [errors, report.unconnected_items, report.schematic_parity].map(({ length }) => length);
  const review = async () => check("review", { checks: await runChecks(root, design, KICAD) }).said(701, 702, 703);
  expect((await review()).map((text) => Number(/\d+/.exec(text)))).toEqual(counts);

  writeFileSync(pcb, whole.text.replace("(general", "(generals"));
  expect(await review()).toEqual(Array(3).fill(expect.stringMatching(/^skipped: DRC/)));
});

test("writes a 50 Ω line only over a whole plane, and tells its impedance", async () => {
  const root = scratch("line");
  const design = { pro: "line.kicad_pro", pcb: "line.kicad_pcb", sch: null };
  const nets = ["RF", "GND"];
  const jack = (ref: string, x: number) =>
    part(ref, `${x} 10`, ["RF", "0 0"], ["GND", "0 4", 1.6, 'thru_hole circle (drill 0.8) (layers "*.Cu")']).replace(
      /\(net "(\w+)"\)/g,
      (named, net) => (kicadMajor() >= 10 ? named : `(net ${nets.indexOf(net) + 1} "${net}")`),
    );
  writeFileSync(join(root, design.pro), "{}\n");
  writeFileSync(
    join(root, design.pcb),
    emptyBoard(4, nets).replace(/\)\s*$/, `${jack("J1", 5)}\n${jack("J2", 35)}\n)\n`),
  );
  const layout = planOf({
    classes: [row("rf", "rf", ["RF"], { ...ohms(50), width: 0.35 })],
    steps: [{ ...namedStep(["RF"], ["F.Cu"], null), id: "RS-1", kind: "rf" }],
  });
  const by = { kicad: KICAD, pcbnew: KICAD, configHome: scratch("config") };
  const fixed = { root, design, layout, ...by, netlist: null, before: null };
  const edit = (...ops: object[]) =>
    changeBoard({ ...fixed, ops: parsePcbOps(ops), apply: true, footprint: async () => null });
  const points = [5, 35].map((x) => [x, 10]);
  const line = { op: "track", net: "RF", from: "J1.1", to: "J2.1", path: [{ layer: "F.Cu", points }] };
  const tracks = () => copperItems(new BoardFile(design.pcb, readFileSync(join(root, design.pcb), "utf8")));

  expect(
    await edit({ op: "outline", shape: "rect", origin: [0, 0], size: [40, 20] }, { op: "stackup", count: 4 }),
  ).toMatchObject({ ok: true });
  expect(await edit(line)).toEqual({
    ok: false,
    error: "Not done: RF has no reference plane under it on In1.Cu. Nothing was written.",
  });
  expect(await edit({ op: "zone", net: "GND", layers: ["In1.Cu"], outline: "board", name: "ground" })).toMatchObject({
    ok: true,
  });
  const slot = { op: "keepout", id: "slot", rect: { at: [19, 7], size: [2, 6] }, layers: ["In1.Cu"] };
  expect(await edit(slot, line)).toMatchObject({
    error: expect.stringMatching(
      /^Not done: RF crosses a void in In1\.Cu's plane at [\d.]+, 10\. Nothing was written\.$/,
    ),
  });
  expect(tracks()).toEqual([]);

  expect(await edit(line)).toMatchObject({
    summary: expect.arrayContaining([
      expect.stringMatching(/^Impedance RF: (4[89]|5[01])\.\d Ω \(target 50 Ω ±10%\)\.$/),
    ]),
    step: { routing: { state: "done" } },
  });
  expect([tracks().length, SOLVED.size], "the solve came back from the edit's thread").toEqual([1, 1]);
});
