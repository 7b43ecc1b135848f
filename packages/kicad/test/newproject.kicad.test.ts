import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { newBoard, newProject, newSchematic } from "@gavrovesk/kicad/newproject";
import { expect, test } from "vitest";
import { kicadCli, kicadMajor, pcbnew, scratch } from "../../../testing/kicad.js";

const UUID = "0f0e0d0c-0b0a-4908-8706-050403020100";

test.each([2, 4, 6])("KiCad opens a new project of %i layers and misses only the outline", (layers) => {
  const options = {
    format: kicadMajor() === 9 ? (9 as const) : (10 as const),
    title: 'A "new" board \\ 1',
    date: "2025-01-31",
    layers,
    uuid: UUID,
  };
  const dir = scratch("project");
  const file = (ending: string) => join(dir, `new.${ending}`);
  writeFileSync(file("kicad_pro"), newProject("new", options));
  writeFileSync(file("kicad_sch"), newSchematic(options));
  writeFileSync(file("kicad_pcb"), newBoard(options));

  const report = (command: "sch" | "pcb", check: string) => {
    kicadCli(command, check, "--format", "json", "-o", file("json"), file(`kicad_${command}`));
    return JSON.parse(readFileSync(file("json"), "utf8"));
  };
  const drc = report("pcb", "drc");
  expect([...drc.violations, ...drc.unconnected_items].map(({ type }) => type)).toEqual(["invalid_outline"]);
  expect(report("sch", "erc").sheets.flatMap((sheet: { violations: unknown[] }) => sheet.violations)).toEqual([]);

  // What KiCad makes of the board, its layers in their order.
  const seen = JSON.parse(
    pcbnew(
      `board = pcbnew.LoadBoard(sys.argv[1])
block = board.GetTitleBlock()
names = [board.GetLayerName(layer) for layer in board.GetEnabledLayers().CuStack()]
print(json.dumps([block.GetTitle(), block.GetDate(), names, len(list(board.GetEnabledLayers().Seq())) - len(names)]))`,
      file("kicad_pcb"),
    ),
  );
  const inner = Array.from({ length: layers - 2 }, (_, i) => `In${i + 1}.Cu`);
  expect(seen).toEqual([options.title, options.date, ["F.Cu", ...inner, "B.Cu"], 18]);
  expect(newSchematic({ ...options, date: undefined })).not.toContain("(date");
});

test("a new project has the rules and the net class of one that KiCad makes", () => {
  const dir = scratch("project");
  pcbnew("pcbnew.SaveBoard(sys.argv[1], pcbnew.BOARD())", join(dir, "own.kicad_pcb"));
  const own = JSON.parse(readFileSync(join(dir, "own.kicad_pro"), "utf8"));
  const { board, net_settings } = JSON.parse(newProject("new", { uuid: UUID }));
  expect(own.net_settings.classes).toMatchObject(net_settings.classes);
  // KiCad 10 asks for tracks of 0.2 mm, and both for holes of 0.3 mm, which no tool could lower.
  const lowered = { min_track_width: 0, min_through_hole_diameter: 0.2 };
  expect({ ...own.board.design_settings.rules, ...lowered }).toMatchObject(board.design_settings.rules);
});
