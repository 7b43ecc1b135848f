// What a checked board edit costs beyond KiCad's own runs, and how long it ever holds up the hub's event loop. Two rows for
// each board: KiCad's share is the time in which at least one of its programs runs.
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { createRequire, syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { editPcb } from "@gavrovesk/hub/design/pcbedit";
import { parsePcbOps } from "@gavrovesk/hub/design/pcbops";
import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import { DEMOS, type Row } from "./bench.js";

let running = 0;
let since = 0;
let kicad = 0;

/** Counts the time in which an outside program runs. */
function watchPrograms(): void {
  const programs = createRequire(import.meta.url)("node:child_process") as typeof import("node:child_process");
  const { spawn } = programs;
  const watched = (...args: Parameters<typeof spawn>) => {
    const child = spawn(...args);
    if (child.pid === undefined) return child;
    if (running++ === 0) since = performance.now();
    child.once("exit", () => {
      if (--running === 0) kicad += performance.now() - since;
    });
    return child;
  };
  Object.assign(programs, { spawn: watched });
  syncBuiltinESMExports();
}

async function measure(demo: string, ref: string): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const root = join(folder, demo);
  cpSync(join(DEMOS, demo), root, { recursive: true });
  const [design] = await discoverDesigns(root);
  const delay = monitorEventLoopDelay({ resolution: 2 });
  delay.enable();
  const start = performance.now();
  kicad = 0;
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
  const whole = performance.now() - start;
  delay.disable();
  rmSync(folder, { recursive: true, force: true });
  if (!result.ok) throw new Error(result.error);
  return [
    { what: "checked board edit beside KiCad's runs", on: demo, ours: whole - kicad, kicad },
    { what: "longest hold of the event loop", on: demo, ours: delay.max / 1e6 },
  ];
}

export async function rows(): Promise<Row[]> {
  watchPrograms();
  return [...(await measure("stickhub", "R1")), ...(process.env.SMALL ? [] : await measure("vme-wren", "IC45"))];
}
