// What order files cost beyond the time in which KiCad runs for them, from a cold start, and
// how long the hub stands still.
import { fabThread } from "@gavrovesk/hub/fab/thread";
import { type Row, watchingLoop } from "./bench.js";
import { withProject } from "./hub.js";
import { beside, ON_A_BOARD } from "./programs.js";

export const rows = async (): Promise<Row[]> => [
  ...(await order("stickhub", 1000)),
  ...(await order("vme-wren", 10_000)),
];

const order = (on: string, under: number): Promise<Row[]> =>
  withProject(on, async (hub, projectId) => {
    const fab = await hub.fab();
    const write = () => fab.write(projectId, { target: "board" }, { kind: "person" });
    const [{ ours, theirs }, hold] = await watchingLoop(on, () => beside(ON_A_BOARD, write));
    return [{ what: "order files, beyond KiCad's own time", on, ours, kicad: theirs, under }, hold];
  }).finally(() => fabThread.close());
