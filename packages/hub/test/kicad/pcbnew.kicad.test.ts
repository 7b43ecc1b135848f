import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { installOf, kicadFor, kicadInstalls } from "@gavrovesk/hub/kicad/installs";
import { boardClasses, pcbnewFor, runPcbnew } from "@gavrovesk/hub/kicad/pcbnew";
import { expect, it, vi } from "vitest";
import { copyOf, kicadMajor, scratch } from "../../../../testing/kicad.js";

it("finds each KiCad once, with its Python", async () => {
  const installs = await kicadInstalls();
  expect(installs).toHaveLength(1);
  expect(installs[0]).toMatchObject({ cli: "/usr/bin/kicad-cli", python: "/usr/bin/python3", major: kicadMajor() });
  const [ten, nine] = [
    { ...installs[0]!, major: 10 },
    { ...installs[0]!, major: 9 },
  ];
  expect([9, 10, 11].map((major) => kicadFor([ten, nine], major))).toEqual([nine, ten, ten]);
  expect(kicadFor([], 9)).toBeNull();

  const bundle = "/Applications/KiCad/KiCad.app/Contents";
  expect(installOf(`${bundle}/MacOS/kicad-cli`, "darwin").python).toBe(
    `${bundle}/Frameworks/Python.framework/Versions/Current/bin/python3`,
  );
  expect(installOf("C:\\KiCad\\9.0\\bin\\kicad-cli.exe", "win32").python).toBe("C:\\KiCad\\9.0\\bin\\python.exe");
});

it("reads each net's classes, also those of a project file that isn't written yet", async () => {
  const tmp = scratch("tmp");
  const root = copyOf("stickhub");
  vi.stubEnv("TMPDIR", tmp);
  const settings = join(scratch("settings"), "kicad");
  const classes = (pro?: string) =>
    boardClasses(root, "StickHub.kicad_pcb", kicadMajor(), settings, pro === undefined ? {} : { pro });
  const file = readFileSync(join(root, "StickHub.kicad_pro"), "utf8");
  const project = JSON.parse(file);
  project.net_settings.classes.push({ name: "USB", priority: 0, track_width: 0.3 });
  project.net_settings.netclass_patterns.push({ netclass: "USB", pattern: "/D\\+" });

  expect((await classes())!.get("/D+")).toEqual(["Default"]);
  const planned = (await classes(JSON.stringify(project)))!;
  expect([planned.get("/D+"), planned.get("/D-"), planned.get("")]).toEqual([
    ["USB", "Default"],
    ["Default"],
    undefined,
  ]);
  expect(readFileSync(join(root, "StickHub.kicad_pro"), "utf8")).toBe(file);
  expect(readdirSync(tmp).filter((name) => name.startsWith("gavrovesk-"))).toEqual([]);

  const kicad = (await pcbnewFor(kicadMajor()))!;
  const missing = await runPcbnew(kicad, "no such script", [], root, settings);
  expect(missing.code).not.toBe(0);
});
