// Looking at the machine, an installer that floods its output, and the Project dialog's facts.
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Hub } from "@gavrovesk/hub/hub";
import { kicadRunning } from "@gavrovesk/hub/kicad/held";
import { NO_KICADS } from "@gavrovesk/hub/kicad/register";
import { runFollowed } from "@gavrovesk/hub/setup/installers";
import { SystemService } from "@gavrovesk/hub/setup/service";
import { projectInfo } from "@gavrovesk/hub/setup/wiring";
import { EventStore } from "@gavrovesk/hub/store";
import { DEMOS, KICADS, type Row, timed } from "./bench.js";

/**
 * Without `under` the row shows its time and has no limit.
 */
const row = async (what: string, on: string, job: () => Promise<unknown>, under?: number): Promise<Row> => ({
  what,
  on,
  ours: await timed(job),
  under,
});

export async function rows(): Promise<Row[]> {
  // The log, the project's copy and the flooded service share this directory, which goes at the
  // end.
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const store = new EventStore(join(home, "events.sqlite"));
  const hub = new Hub({
    store,
    harnesses: [],
    kicads: KICADS,
    dataDir: home,
    watch: false,
    prebuild3d: false,
    library: false,
  });
  try {
    // first, while nothing else takes memory
    const flooded = await flood(home);
    cpSync(join(DEMOS, "vme-wren"), join(home, "project"), { recursive: true });
    const projectId = await hub.addProject(join(home, "project"));
    const system = await hub.system();
    // This has to be the hub's first status call, as the later plain call is held to 20 ms.
    const first = await row("setup: the first look", "this machine", () => system.status());
    const again = await row("setup: a full look, with its probes", "this machine", () => system.status(true), 500);
    await kicadRunning();
    // The entries are awaited in order, so the first `projectInfo` bears the loading and the
    // second does not.
    return [
      first,
      again,
      await row("setup: status without a look", "this machine", () => system.status(), 20),
      await row("project.info, with loading its code", "vme-wren", () => projectInfo(hub, projectId), 300),
      await row("project.info", "vme-wren", () => projectInfo(hub, projectId), 300),
      ...flooded,
    ];
  } finally {
    // The store's file lies in `home`, so the hub closes before the directory is removed.
    await hub.close();
    rmSync(home, { recursive: true, force: true });
  }
}

async function flood(home: string): Promise<Row[]> {
  // `yes` has no end of its own; `head` stops it after 100 MB, about 3.6 million lines of 28
  // bytes.
  const step = { file: "sh", args: ["-c", "yes 'Downloading 500 MB / 969 MB' | head -c 100000000"] };
  let [pushes, most] = [0, 0];
  // The installer that `act` picks is ignored: `run` follows `step` instead, so nothing gets
  // installed.
  const service = new SystemService({
    home,
    kicads: NO_KICADS,
    emInstall: () => Promise.reject(),
    setNgspice() {},
    onChange: () => pushes++,
    probes: { tools: () => ({ pkcon: true }) },
    installers: { run: (_, options) => runFollowed(step, options) },
  });
  // The look comes before the baseline and before `pushes` is reset, so neither figure contains
  // it.
  await service.status();
  const before = process.memoryUsage.rss();
  // Sampled each 10 ms from a floor of 0; a peak between two samples goes unseen.
  const watch = setInterval(() => (most = Math.max(most, process.memoryUsage.rss() - before)), 10);
  pushes = 0;
  const took = await timed(() => service.act("git", "install"));
  clearInterval(watch);
  const on = "an installer prints 100 MB";
  // The limit on pushes grows with the time: 2100 ms give ceil(8.4) + 3 = 12.
  return [
    { what: "setup: the hub's memory grows by", on, ours: most / 1e6, unit: "MB", under: 100 },
    // The install's start and end are told at once.
    {
      what: `  clients are told, in ${(took / 1000).toFixed(1)} s`,
      on,
      ours: pushes,
      unit: "times",
      under: Math.ceil(took / 250) + 3,
    },
  ];
}
