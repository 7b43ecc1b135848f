// Reading the layout plan with all its checks: the first time, apart from KiCad's own runs, and again.
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { Hub } from "@gavrovesk/hub/hub";
import { EventStore } from "@gavrovesk/hub/store";
import { DEMOS, type Row } from "./bench.js";

export const rows = async (): Promise<Row[]> => [...(await reads("stickhub")), ...(await reads("vme-wren"))];

async function timed(job: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await job();
  return performance.now() - start;
}

async function reads(on: string): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  cpSync(join(DEMOS, on), join(home, on), { recursive: true });
  const store = new EventStore(join(home, "events.sqlite"));
  const hub = new Hub({ store, harnesses: [], kicadCli: "kicad-cli", prebuild3d: false, watch: false });
  try {
    const projectId = await hub.addProject(join(home, on));
    const layout = await hub.layout();
    const delay = monitorEventLoopDelay();
    delay.enable();
    const kicad = await timed(() => hub.walk().facts(projectId));
    const gathering = delay.max / 1e6;
    delay.reset();
    const first = await timed(() => layout.read(projectId));
    const second = await timed(() => layout.read(projectId));
    delay.disable();
    return [
      { what: "layout.read, first, after KiCad's runs", on, ours: first, kicad },
      { what: "layout.read, second", on, ours: second },
      { what: "  the hub's longest pause while KiCad runs", on, ours: gathering },
      { what: "  the hub's longest pause in the reads", on, ours: delay.max / 1e6 },
    ];
  } finally {
    await hub.close();
    rmSync(home, { recursive: true, force: true });
  }
}
