// What order files cost beyond the time in which KiCad runs for them, from a cold start, and how long the hub stands still.
import { monitorEventLoopDelay } from "node:perf_hooks";
import { fabThread } from "@gavrovesk/hub/fab/thread";
import type { Row } from "./bench.js";
import { timedOnBoards, withProject } from "./hub.js";

export const rows = async (): Promise<Row[]> => [...(await order("stickhub")), ...(await order("vme-wren"))];

const order = (on: string): Promise<Row[]> =>
  withProject(on, async (hub, projectId) => {
    const fab = await hub.fab();
    const delay = monitorEventLoopDelay();
    delay.enable();
    const { total, kicad } = await timedOnBoards(() => fab.write(projectId, { target: "board" }, { kind: "person" }));
    delay.disable();
    return [
      { what: "order files, beyond KiCad's own time", on, ours: total - kicad, kicad },
      { what: "order files, the hub's longest pause", on, ours: delay.max / 1e6 },
    ];
  }).finally(() => fabThread.close());
