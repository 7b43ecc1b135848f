import { join } from "node:path";
import { isKicadEditor, kicadRunning, lockedFiles, openInKicad } from "@gavrovesk/hub/kicad/held";
import { expect, it } from "vitest";
import { copyOf, openEditor } from "../../../../testing/kicad.js";

it("knows what a running board editor holds, and that one which crashed holds nothing", async () => {
  const root = copyOf("ecc83");
  const files = ["sch", "pcb", "pro", "dru"].map((ending) => `ecc83-pp.kicad_${ending}`);
  const editor = await openEditor("pcbnew", join(root, files[1]!));
  expect(await openInKicad(root, [...files, "ecc83-pp_v2.kicad_pcb"])).toEqual(files.slice(1));

  editor.kill("SIGKILL");
  await expect.poll(() => editor.signalCode).toBe("SIGKILL");
  expect(await lockedFiles(root)).toContain(files[1]);
  // another test may have an editor open
  const running = async () => (await kicadRunning()) && editor.signalCode === null;
  expect(await openInKicad(root, files, running)).toEqual([]);
});

it("tells KiCad's editors from its other programs", () => {
  const editors = ["kicad", "pcbnew.exe", "/Applications/KiCad/KiCad.app/Contents/MacOS/eeschema", "KiCad.exe "];
  expect(editors.filter(isKicadEditor)).toEqual(editors);
  expect(["kicad-cli", "kicad-cli.exe", "/usr/bin/kicad-cli", "gerbview", "mykicad"].filter(isKicadEditor)).toEqual([]);
});
