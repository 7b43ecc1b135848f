// The check of a board's controlled lines once every section is solved, and how long the hub stands still meanwhile.
import { monitorEventLoopDelay } from "node:perf_hooks";
import { impedanceBoard } from "@gavrovesk/hub/impedance/answers";
import type { Row } from "./bench.js";
import { withProject } from "./hub.js";

export const rows = (on = "stickhub"): Promise<Row[]> =>
  withProject(on, async (hub, projectId) => {
    const timed = async () => {
      const start = performance.now();
      const { solves } = await impedanceBoard(hub, projectId);
      return { what: `check the lines' impedance, ${solves} solves`, on, ours: performance.now() - start };
    };
    await Promise.all([hub.impedance(), hub.layout(), hub.walk().facts(projectId)]);
    const delay = monitorEventLoopDelay();
    delay.enable();
    const checks = [await timed(), await timed()];
    delay.disable();
    return [...checks, { what: "check the lines' impedance, the hub's longest pause", on, ours: delay.max / 1e6 }];
  });
