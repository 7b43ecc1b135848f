/*
 * Runs the hub's desktop helpers against one temporary folder, which serves as project folder and
 * as parent of KiCad's settings folders. The first test needs that folder empty at its start,
 * since it expects no projects before any settings exist. Failures are provoked with programs that
 * are missing or that exit with an error.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { detach, kicadRecentProjects, openInKicadEditor, reveal } from "@gavrovesk/hub/desktop";
import { afterAll, expect, it } from "vitest";
import { kicadAt } from "../../../testing/kicads.js";

const dir = mkdtempSync(join(tmpdir(), "vesk-desktop-"));
afterAll(() => {
  rmSync(dir, { recursive: true, force: true });
});

const kicad = { ...kicadAt("/kicad/10.0.6"), settings: join(dir, "10.0") };

it("lists the recent projects of a KiCad that still exist", async () => {
  expect(await kicadRecentProjects(kicad)).toEqual([]);
  const pro = join(dir, "amp.kicad_pro");
  writeFileSync(pro, "{}");
  for (const version of ["9.0", "10.0", "11.0"]) mkdirSync(join(dir, version));
  // Just one of the four entries survives: the first names a missing file, 7 is no path, and the
  // last exists but is a folder.
  const history = [join(dir, "gone.kicad_pro"), 7, pro, join(dir, "10.0")];
  writeFileSync(join(dir, "10.0/kicad.json"), JSON.stringify({ system: { file_history: history } }));
  expect(await kicadRecentProjects(kicad)).toEqual([{ name: "amp", pro, root: dir }]);
});

it("asks the file manager for a file whose name has a comma", async () => {
  const asked: string[] = [];
  await reveal("/a b/c,d.kicad_pcb", "linux", async (program, args) => {
    asked.push(program, ...args);
    return { code: 0, stdout: "", stderr: "" };
  });
  expect(asked[0]).toBe("dbus-send");
  // dbus-send splits an array at commas, so a bare one would turn this file into two; %2C keeps it
  // whole.
  expect(asked).toContain("array:string:file:///a%20b/c%2Cd.kicad_pcb");
});

it("fails when a program can't be started", async () => {
  await expect(detach(join(dir, "none"), [])).rejects.toThrow("none was not found.");
  // As xdg-open without a file manager.
  await expect(detach("false", [], { opener: true, missing: "No file manager" })).rejects.toThrow("No file manager");
  const open = (env: Record<string, string>) => openInKicadEditor("/a.kicad_pcb", kicad, env);
  await expect(open({ DISPLAY: ":0" })).rejects.toThrow("KiCad’s pcbnew was not found");
  // The missing display is reported before the missing program, which the same call with DISPLAY
  // set runs into.
  await expect(open({})).rejects.toThrow("The hub runs without a display");
});
