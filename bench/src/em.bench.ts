// What EM analysis costs in the hub itself: a quick plan, and a check whose jobs are all kept. The solver is the
// stand-in.
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Row, withLongestHold } from "./bench.js";
import { withProject } from "./hub.js";

const sweep = { start: 2e9, stop: 3e9 };
const FEED = { net: "/U2D+", sweep };

const onStickhub = () =>
  withProject("stickhub", async (hub, projectId) => {
    const em = await hub.em();
    // Both measurements below use the same plan. The first also pays for starting the thread, so
    // only the second has a limit.
    const plan = () => em.planAntenna(projectId, { ...FEED, feed: "D4.2", band: sweep, margin: 1 }, { quick: true });
    const rows = [
      ...(await withLongestHold("the first quick antenna plan, with its thread's start", "stickhub", plan)),
      ...(await withLongestHold("a quick antenna plan", "stickhub", plan, 500)),
    ];
    // Does the jobs once without the clock. The timed check asks for the same again and so finds
    // them kept.
    await em.run(projectId, FEED);
    return [
      ...rows,
      ...(await withLongestHold("a feed check from kept jobs", "stickhub", () => em.run(projectId, FEED), 1000)),
    ];
  });

const onLargeBoard = () =>
  withProject("vme-wren", async (hub, projectId) => {
    const em = await hub.em();
    // No net has this name, so the plan is refused and the error is dropped. What is left to time
    // is the reading that comes before the refusal.
    const refused = () => em.plan(projectId, { net: "none", sweep }).catch(() => {});
    return [
      ...(await withLongestHold("EM status", "vme-wren", () => em.status(projectId))),
      ...(await withLongestHold("read a board for a plan", "vme-wren", refused)),
    ];
  });

export async function rows(): Promise<Row[]> {
  const venv = mkdtempSync(join(tmpdir(), "vesk-emerge-"));
  // The installer prints the path of the Python to use, and the variable is set before a hub is
  // made. The script's path is relative, so the benchmark must be started from the repository's
  // root.
  process.env.GAVROVESK_EM_PYTHON = execFileSync("python3", ["testing/emerge/install.py", venv]).toString().trim();
  try {
    return [...(await onStickhub()), ...(await onLargeBoard())];
  } finally {
    // Other benchmarks may follow in this process, and the folder that the variable points into is
    // about to go.
    delete process.env.GAVROVESK_EM_PYTHON;
    rmSync(venv, { recursive: true });
  }
}
