// What the walk keeps, and for how long.

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { emptyBrief } from "@gavrovesk/hub/brief/model";
import { Walk, type WalkDeps } from "@gavrovesk/hub/layout/walk";
import type { ImpedanceReport } from "@gavrovesk/protocol/wire/impedance";
import { expect, it, onTestFinished, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { kicadAt } from "../../../../testing/kicads.js";
import { boardOf } from "../../../kicad/test/copper.js";
import { OUTLINE, ohms, planOf, row, saidBy } from "./checked.js";

function walkWith(deps: Partial<WalkDeps>): Walk {
  const root = scratch("design");
  writeFileSync(join(root, "amp.kicad_pro"), "{}");
  writeFileSync(join(root, "amp.kicad_pcb"), boardOf(OUTLINE).text);
  const walk = new Walk({
    design: async () => ({ root, design: { pro: "amp.kicad_pro", pcb: "amp.kicad_pcb", sch: null } }),
    kicad: async () => null,
    kicadFor: async () => null,
    netlist: () => Promise.reject(new Error("No schematic.")),
    configHome: scratch("config"),
    ...deps,
  });
  vi.spyOn(walk, "classesFor").mockResolvedValue(null);
  onTestFinished(() => walk.close());
  return walk;
}

it("reviews without an impedance check that takes long, and with it once it is there", async () => {
  let finish!: (lines: ImpedanceReport) => void;
  const measure = vi.fn(() => new Promise<ImpedanceReport>((resolve) => (finish = resolve)));
  const survey = await walkWith({ measure }).survey("P");
  const plan = planOf({ classes: [row("feed", "rf", ["ANT"], ohms(50))] });
  const said = async () => saidBy("LW-704", await survey.check("review", plan, 0));
  expect(await said()).toEqual(["skipped: The impedance check did not run."]);
  const findings = [{ line: "ANT", text: "Off.", severity: "error", at: null }] as const;
  finish({ lines: [], findings: [...findings], stackup: "", method: "", mask: null, solves: 0 });
  expect([await said(), measure.mock.calls.length]).toEqual([["error ANT: Off."], 1]);
});

it("gathers anew when the Brief or the parts' watts change, and a minute after KiCad's checks failed", async () => {
  const brief = emptyBrief();
  const kicad = kicadAt(join(scratch("none"), "kicad-cli"));
  const watts = new Map([["U1", 0.1]]);
  const walk = walkWith({ kicad: async () => kicad, brief: async () => brief, watts: async () => new Map(watts) });
  const first = await walk.survey("P");
  expect(await walk.survey("P")).toBe(first);
  brief.rev++;
  const changed = await walk.survey("P");
  expect(changed).not.toBe(first);
  watts.set("U1", 0.2);
  const second = await walk.survey("P");
  expect(second).not.toBe(changed);
  expect(second.facts.watts?.get("U1")).toBe(0.2);
  const later = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 61_000);
  onTestFinished(() => later.mockRestore());
  expect(await walk.survey("P")).not.toBe(second);
});
