/*
 * Checks two steps of getting a generated part into a KiCad project: choosing the library's name,
 * and saving symbol and footprint into files that already hold other things. The second test makes
 * the part in a scratch folder, asks for a plan of writes, applies it and reads the files back.
 * Its steps build on each other: the clashes at the end exist only because the first save went
 * through.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { libraryName, makePart, ownLibrary, projectSyntax, readMadePart, savePlan } from "@gavrovesk/hub/design/parts";
import { writeFiles } from "@gavrovesk/hub/design/write";
import { expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { libTable, put, SENSOR } from "../library/fixtures.js";

it("names a project's library after its KiCad project, but goes on with one that has the folder's name", async () => {
  const root = scratch("project");
  const names = [await ownLibrary(root, "climb")];
  // The files pile up in one folder. With only the KiCad project the name is lane_box; adding
  // climb.kicad_sym turns it to climb; once lane_box.kicad_sym is there too, lane_box wins again.
  for (const file of ["lane box.kicad_pro", "climb.kicad_sym", "lane_box.kicad_sym"]) {
    put(root, { [file]: "{}" });
    names.push(await ownLibrary(root, "climb"));
  }
  expect(names).toEqual(["climb", "lane_box", "climb", "lane_box"]);
});

it("saves a part among what the project's library and tables hold, and changes nothing of that", async () => {
  expect([" (My) board 2.0 ", "…"].map(libraryName)).toEqual(["My_board_2_0", "Project"]);
  const [root, dir] = [scratch("project"), scratch("parts")];
  // The new symbol must land between head and tail. CRLF line ends and the é show whether the
  // bytes around it survive.
  const [head, tail] = ['(kicad_symbol_lib (version 20241209)\r\n\t(symbol "Aé")\r\n', '\t(symbol "Z")\r\n)\r\n'];
  put(join(root, "hw"), {
    "a.kicad_pro": "{}",
    "a.kicad_sch": "(kicad_sch (version 20260306))",
    "Own.kicad_sym": head + tail,
    "sym-lib-table": '(sym_lib_table\r\n  (lib (name "µ")) )\r\n',
    "fp-lib-table": libTable("fp", { Own: "other.pretty" }),
  });
  const kicad = await projectSyntax(root, "Own");
  expect(kicad).toEqual({ symbols: 9, footprints: 10 });
  const part = await makePart({ spec: SENSOR, library: "Own", reader: null, dir, folder: root, kicad });
  expect(part.checks).toContainEqual({ level: "warning", text: "kicad-cli not found; files not verified by KiCad" });
  expect([await readMadePart(dir, part.partId), await readMadePart(dir, `./${part.partId}`)]).toEqual([part, null]);

  await expect(savePlan(root, part)).rejects.toThrow("hw/fp-lib-table already has a library named Own (");
  // An empty table removes the clash, so the next plan can be made.
  put(root, { "hw/fp-lib-table": "(fp_lib_table)" });
  await writeFiles(root, (await savePlan(root, part)).writes);
  const read = (name: string) => readFileSync(join(root, "hw", name), "utf8");
  const saved = read("Own.kicad_sym");
  expect(saved.startsWith(`${head}\t(symbol "TS100"\r\n`) && saved.endsWith(`\t)\r\n${tail}`)).toBe(true);
  expect(saved).not.toMatch(/[^\r]\n/);
  expect(read("sym-lib-table")).toMatch(
    /^\(sym_lib_table\r\n {2}\(lib \(name "µ"\)\)\r\n {2}\(lib \(name "Own"\).*\r\n\)\r\n$/,
  );

  await expect(savePlan(root, part)).rejects.toThrow("already has a symbol named TS100. Save with overwrite");
  // Under another name the symbol no longer clashes, but the footprint file is still the same one.
  await expect(savePlan(root, { ...part, spec: { ...SENSOR, name: "B" } })).rejects.toThrow(
    "kicad_mod already exists.",
  );
  // Overwriting with the same part plans exactly the text already saved, so a repeat neither
  // doubles the symbol nor moves it.
  expect((await savePlan(root, part, true)).writes).toMatchObject([
    { path: "hw/Own.kicad_sym", data: saved },
    { path: "hw/Own.pretty/DFN-4_2x2mm_P1mm.kicad_mod" },
  ]);
});
