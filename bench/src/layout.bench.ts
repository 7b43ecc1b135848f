// Reading the layout plan with all its checks: the first time, apart from KiCad's own runs, and again.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Hub } from "@gavrovesk/hub/hub";
import { EventStore } from "@gavrovesk/hub/store";
import { DEMOS, KICADS, projectIn, type Row, timed, watchingLoop } from "./bench.js";
import { beside, KICAD } from "./programs.js";

export const rows = async (): Promise<Row[]> => [
  ...(await reads("stickhub", 2000, 200)),
  ...(await reads("vme-wren", 30_000, 1500)),
];

async function reads(on: string, firstUnder: number, secondUnder: number): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const store = new EventStore(join(home, "events.sqlite"));
  const hub = new Hub({ store, harnesses: [], kicads: KICADS, prebuild3d: false, watch: false });
  try {
    const projectId = await hub.addProject(projectIn(home, join(DEMOS, on)));
    const layout = await hub.layout();
    const read = () => layout.read(projectId);
    const [facts, factsHold] = await watchingLoop(on, () => beside(KICAD, () => hub.walk().survey(projectId)));
    const [first, firstHold] = await watchingLoop(on, () => timed(read));
    const [second, secondHold] = await watchingLoop(on, () => beside(KICAD, read));
    return [
      {
        what: "layout.read, first, beyond KiCad's runs",
        on,
        ours: facts.ours + first,
        kicad: facts.theirs,
        under: firstUnder,
      },
      { ...factsHold, what: `${factsHold.what} while KiCad runs` },
      { ...firstHold, what: `${firstHold.what} after that` },
      { what: "layout.read, second", on, ours: second.ours + second.theirs, under: secondUnder },
      { what: "  its runs of KiCad", on, ours: second.runs, unit: "runs", under: 1 },
      secondHold,
    ];
  } finally {
    await hub.close();
    rmSync(home, { recursive: true, force: true });
  }
}
