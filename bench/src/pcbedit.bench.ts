// What a checked board edit costs beyond KiCad's own runs, and how long it ever holds up the hub's event loop. Two rows
// for each board: KiCad's share is the time in which at least one of its programs runs.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { changeBoard } from "@gavrovesk/hub/design/pcbedit";
import { parsePcbOps } from "@gavrovesk/hub/design/pcbops";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { DEMOS, KICADS, projectIn, type Row, watchingLoop } from "./bench.js";
import { beside, KICAD } from "./programs.js";

async function measure(demo: string, ref: string, under: number): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const root = projectIn(folder, join(DEMOS, demo));
  const [design] = await discoverDesigns(root);
  const kicad = (await KICADS.current())!;
  const edit = async () => {
    const result = await changeBoard({
      root,
      design: design!,
      kicad,
      pcbnew: kicad,
      layout: emptyLayout(),
      ops: parsePcbOps([{ op: "move", ref, by: [0.1, 0], tracks: "leave" }]),
      apply: true,
      netlist: null,
      configHome: join(folder, "config"),
      footprint: async () => null,
      report: true,
    });
    if (!result.ok) throw new Error(result.error);
  };
  const [{ ours, theirs }, hold] = await watchingLoop(demo, () => beside(KICAD, edit));
  rmSync(folder, { recursive: true, force: true });
  return [{ what: "checked board edit beside KiCad's runs", on: demo, ours, kicad: theirs, under }, hold];
}

export async function rows(): Promise<Row[]> {
  return [...(await measure("stickhub", "R1", 1000)), ...(await measure("vme-wren", "IC45", 10_000))];
}
