// The check of a board's controlled lines once every section is solved, and how long the hub stands still meanwhile.
import { impedanceBoard } from "@gavrovesk/hub/impedance/answers";
import { type Row, watchingLoop } from "./bench.js";
import { withProject } from "./hub.js";

export const rows = (on = "stickhub"): Promise<Row[]> =>
  withProject(on, async (hub, projectId) => {
    const check = async () => {
      const start = performance.now();
      const { solves } = await impedanceBoard(hub, projectId);
      return { solves, ours: performance.now() - start };
    };
    await Promise.all([hub.impedance(), hub.layout(), hub.walk().facts(projectId)]);
    const [[first, second], hold] = await watchingLoop(on, async () => [await check(), await check()] as const);
    return [
      { what: `check the lines' impedance, ${first.solves} solves`, on, ours: first.ours },
      { what: "check it again", on, ours: second.ours, under: 2000 },
      { what: "  its solves", on, ours: second.solves, unit: "solves", under: 1 },
      hold,
    ];
  });
