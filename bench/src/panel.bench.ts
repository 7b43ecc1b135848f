// A panel's status, and what a build of four copies costs beyond KiKit's and KiCad's own time.
import { fabThread } from "@gavrovesk/hub/fab/thread";
import { kikitPath } from "../../testing/kikit.mjs";
import { type Row, timed, watchingLoop } from "./bench.js";
import { withProject } from "./hub.js";
import { beside, ON_A_BOARD } from "./programs.js";

export const rows = (on = "stickhub"): Promise<Row[]> =>
  withProject(on, async (hub, projectId) => {
    process.env.GAVROVESK_KIKIT_PATH = await kikitPath();
    const panels = await hub.panels();
    await panels.set(projectId, { layout: { rows: 2, cols: 2 } });
    const gets: number[] = [];
    for (let i = 0; i < 5; i++) gets.push(await timed(() => panels.status(projectId)));
    const [{ ours, theirs }, hold] = await watchingLoop(on, () =>
      beside(ON_A_BOARD, () => panels.build(projectId, null)),
    );
    const [build] = await panels.builds(projectId);
    if (!build?.ok) throw new Error(`The panel was not built: ${build?.log}`);
    return [
      { what: "a panel's status", on, ours: Math.min(...gets), under: 50 },
      { what: "build a panel, beyond KiKit's and KiCad's time", on, ours, kicad: theirs, under: 2000 },
      hold,
    ];
  }).finally(() => fabThread.close());
