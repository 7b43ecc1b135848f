/*
 * Checks the text that tells an agent about the KiCad designs in its folder, and the form in which
 * it gets the path of kicad-cli.
 */
import { designInstructions, forAgents } from "@gavrovesk/hub/kicad/instructions";
import { expect, test } from "vitest";
import { kicadAt } from "../../../../testing/kicads.js";

const design = (name: string, pcb: string | null = null) => ({ pro: `${name}.kicad_pro`, pcb, sch: null });

test("the instructions name the designs that the folder holds, and kicad-cli where it is known", () => {
  // With no design and no KiCad the block still has both its tags, says that nothing was found,
  // and leaves out the sentence about kicad-cli.
  const none = designInstructions([], null).split("\n");
  expect([none[0], none.at(-1)]).toEqual(["<gavro_vesk>", "</gavro_vesk>"]);
  expect(none[2]).toMatch(/^No KiCad project was found in this folder yet\./);
  expect(none.join()).not.toContain("kicad-cli is at");

  // The first design is the one to work on and is named with its board; the rest appear by project
  // alone, with the request to ask first.
  const two = designInstructions([design("a", "a.kicad_pcb"), design("b"), design("c")], kicadAt("/kicad/10.0.6"));
  expect(two).toContain("\nThe design to work on: project a.kicad_pro, board a.kicad_pcb.\n");
  expect(two).toContain("\nOther KiCad projects here: b.kicad_pro, c.kicad_pro. Ask before working on one of them.");
  expect(two).toContain(" kicad-cli is at /kicad/10.0.6 to export something;");
});

test("an agent's shell on Windows takes kicad-cli with slashes and quotes", () => {
  // The path has a blank, so it needs quotes, and backslashes, which many shells take for escapes,
  // become slashes.
  const command = { file: "C:\\Program Files\\KiCad\\kicad-cli.exe", args: [] };
  expect(forAgents(command, "win32")).toBe('"C:/Program Files/KiCad/kicad-cli.exe"');
});
