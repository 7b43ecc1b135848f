import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { makeNewProject, projectFileName } from "@gavrovesk/hub/design/newproject";
import { readSource } from "@gavrovesk/hub/panel/source";
import { BoardFile } from "@gavrovesk/kicad/board";
import { compareTexts } from "@gavrovesk/protocol/kicad/compare";
import { expect, it } from "vitest";
import { kicadCli, kicadMajor, pcbnew, scratch } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

it("takes the names that every file system takes", () => {
  const names = [" My board ", "con-test", "com0", "A".repeat(80)];
  expect(names.map(projectFileName)).toEqual(["My board", "con-test", "com0", "A".repeat(80)]);
  const refused = ["", " ", ".x", "x.", "CON", "com3.txt", "lpt1", "a/b", "a:b", "a\tb", "A".repeat(81)];
  expect(refused.map(projectFileName)).toEqual(refused.map(() => null));
});

it("gives files that KiCad has loaded, in the format of the KiCad in use", async () => {
  const kicads = { kicad: KICAD, installed: [KICAD] };
  const major = kicadMajor();
  const version = /[\d.]+/.exec(kicadCli("version"))![0];
  const project = await makeNewProject({ name: " Amp ", title: "Amplifier", layers: 4, ...kicads });
  expect(project).toMatchObject({ name: "Amp", format: major, layers: 4, checkedWith: [version] });
  expect(project.files.map(({ path }) => path)).toEqual(["Amp.kicad_pro", "Amp.kicad_sch", "Amp.kicad_pcb"]);
  expect(new BoardFile("Amp.kicad_pcb", String(project.files[2]!.data)).layers.copper).toBe(4);

  const make = (format: number) => makeNewProject({ name: "Amp", title: "Amp", format, ...kicads });
  expect((await make(9)).format).toBe(9);
  if (major === 9)
    await expect(make(10)).rejects.toThrow(
      `Vesk reads designs with KiCad ${version}’s kicad-cli, which can’t open KiCad 10 files. Create the project in KiCad 9’s format (kicad: 9).`,
    );
  await expect(makeNewProject({ name: "a/b", title: "", ...kicads })).rejects.toThrow(
    /^“a\/b” can’t be a project file name\./,
  );
});

it("gives a board that is the same once KiCad has saved it, as is one whose maker left the vias' covers out", async () => {
  const { files } = await makeNewProject({ name: "Amp", title: "Amp", kicad: KICAD, installed: [KICAD] });
  const whole = String(files[2]!.data);
  const bare = whole.replace(/\n\t\t\(tenting[\s\S]*?(?=\n\t\)\n)/, "");
  expect(bare).not.toBe(whole);
  const board = join(scratch("new"), "Amp.kicad_pcb");
  for (const text of [whole, bare]) {
    writeFileSync(board, text);
    const { sha } = (await readSource(board)).src;
    pcbnew("pcbnew.SaveBoard(sys.argv[1], pcbnew.LoadBoard(sys.argv[1]))", board);
    expect(compareTexts("pcb", text, readFileSync(board, "utf8"))).toEqual([]);
    expect((await readSource(board)).src.sha).toBe(sha);
  }
});
