// What a checked board edit costs beyond KiCad's own runs, and how long it ever holds up the hub's event loop. Two rows for
// each board: KiCad's share is the time in which at least one of its programs runs.

import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { editPcb } from "@gavrovesk/hub/design/pcbedit";
import { parsePcbOps } from "@gavrovesk/hub/design/pcbops";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { DEMOS, type Row } from "./bench.js";
import { besideKicad } from "./programs.js";

async function measure(demo: string, ref: string): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const root = join(folder, demo);
  cpSync(join(DEMOS, demo), root, { recursive: true });
  const [design] = await discoverDesigns(root);
  const delay = monitorEventLoopDelay({ resolution: 2 });
  delay.enable();
  const edit = async () => {
    const result = await editPcb({
      root,
      design: design!,
      cli: "kicad-cli",
      layout: emptyLayout(),
      ops: parsePcbOps([{ op: "move", ref, by: [0.1, 0], tracks: "leave" }]),
      apply: true,
      netlist: null,
      before: [],
      configHome: join(folder, "config"),
      footprint: async () => null,
      report: true,
    });
    if (!result.ok) throw new Error(result.error);
  };
  const { ours, kicad } = await besideKicad(edit);
  delay.disable();
  rmSync(folder, { recursive: true, force: true });
  return [
    { what: "checked board edit beside KiCad's runs", on: demo, ours, kicad },
    { what: "longest hold of the event loop", on: demo, ours: delay.max / 1e6 },
  ];
}

export async function rows(): Promise<Row[]> {
  return [...(await measure("stickhub", "R1")), ...(process.env.SMALL ? [] : await measure("vme-wren", "IC45"))];
}
