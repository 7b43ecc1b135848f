/*
 * Asks pcbnew for the net classes of a demo board, once with the project file as it is and once
 * with changed project text passed in, then checks that the folder is left as it was.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { boardClasses, runPcbnew } from "@gavrovesk/hub/kicad/pcbnew";
import { Kicads } from "@gavrovesk/hub/kicad/register";
import { expect, it, vi } from "vitest";
import { copyOf, scratch } from "../../../../testing/kicad.js";

it("reads each net's classes, also those of a project file that isn't written yet", async () => {
  const tmp = scratch("tmp");
  const root = copyOf("stickhub");
  // An empty folder takes the temporary files, so the listing at the end shows whatever a run left
  // behind.
  vi.stubEnv("TMPDIR", tmp);
  const kicad = (await new Kicads().current())!;
  const settings = join(scratch("settings"), "kicad");
  const classes = (pro?: string) =>
    boardClasses(kicad, root, "StickHub.kicad_pcb", settings, pro === undefined ? {} : { pro });
  const file = readFileSync(join(root, "StickHub.kicad_pro"), "utf8");
  const project = JSON.parse(file);
  project.net_settings.classes.push({ name: "USB", priority: 0, track_width: 0.3 });
  // The pattern's text is /D\+ with an escaped plus, so it fits the net /D+ and leaves /D- with
  // the default class.
  project.net_settings.netclass_patterns.push({ netclass: "USB", pattern: "/D\\+" });

  expect((await classes())!.get("/D+")).toEqual(["Default"]);
  const planned = (await classes(JSON.stringify(project)))!;
  expect([planned.get("/D+"), planned.get("/D-"), planned.get("")]).toEqual([
    ["USB", "Default"],
    ["Default"],
    undefined,
  ]);
  expect(readFileSync(join(root, "StickHub.kicad_pro"), "utf8")).toBe(file);
  expect(readdirSync(tmp).filter((name) => name.startsWith("gavrovesk-pcbnew-"))).toEqual([]);

  const missing = await runPcbnew(kicad, join(root, "no such script"), [], settings);
  expect(missing.code).not.toBe(0);
});
