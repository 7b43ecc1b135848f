// A panel's status, and what a build of four copies costs beyond KiKit's and KiCad's own time.
import { monitorEventLoopDelay } from "node:perf_hooks";
import { fileURLToPath } from "node:url";
import { fabThread } from "@gavrovesk/hub/fab/thread";
import type { Row } from "./bench.js";
import { timedOnBoards, withProject } from "./hub.js";

export const rows = (on = "stickhub"): Promise<Row[]> =>
  withProject(on, async (hub, projectId) => {
    process.env.GAVROVESK_KIKIT_PATH ??= fileURLToPath(new URL("../../testing/kikit", import.meta.url));
    const panels = await hub.panels();
    await panels.set(projectId, { layout: { rows: 2, cols: 2 } });
    const gets: number[] = [];
    for (let i = 0; i < 5; i++) gets.push((await timedOnBoards(() => panels.status(projectId))).total);
    const delay = monitorEventLoopDelay();
    delay.enable();
    const { total, kicad } = await timedOnBoards(() => panels.build(projectId, null));
    delay.disable();
    const [build] = await panels.builds(projectId);
    if (!build?.ok) throw new Error(`The panel was not built: ${build?.log}`);
    return [
      { what: "a panel's status", on, ours: Math.min(...gets) },
      { what: "build a panel, beyond KiKit's and KiCad's time", on, ours: total - kicad, kicad },
      { what: "build a panel, the hub's longest pause", on, ours: delay.max / 1e6 },
    ];
  }).finally(() => fabThread.close());
