// What order files cost beyond the time in which KiCad runs for them, from a cold start, and how long the hub stands still.
import type { ChildProcess } from "node:child_process";
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { fabThread } from "@gavrovesk/hub/fab/thread";
import type { Row } from "./bench.js";
import { withProject } from "./hub.js";

export const rows = async (): Promise<Row[]> => [...(await order("stickhub")), ...(await order("vme-wren"))];

const order = (on: string): Promise<Row[]> =>
  withProject(on, async (hub, projectId) => {
    const fab = await hub.fab();
    const delay = monitorEventLoopDelay();
    delay.enable();
    const { total, kicad } = await timed(() => fab.write(projectId, { target: "board" }, { kind: "person" }));
    delay.disable();
    return [
      { what: "order files, beyond KiCad's own time", on, ours: total - kicad, kicad },
      { what: "order files, the hub's longest pause", on, ours: delay.max / 1e6 },
    ];
  }).finally(() => fabThread.close());

/** A job's time, and how much of it KiCad spent on the board. The schematic's netlist is exported meanwhile. */
async function timed(job: () => Promise<unknown>): Promise<{ total: number; kicad: number }> {
  let kicad = 0;
  const started = (message: unknown) => {
    const child = (message as { process: ChildProcess }).process;
    const start = performance.now();
    child.once("exit", () => {
      if (child.spawnargs.at(-1)?.endsWith(".kicad_pcb")) kicad += performance.now() - start;
    });
  };
  subscribe("child_process", started);
  const start = performance.now();
  await job().finally(() => unsubscribe("child_process", started));
  return { total: performance.now() - start, kicad };
}
