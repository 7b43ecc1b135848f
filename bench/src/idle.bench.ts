// What a hub with one project costs while nobody uses it: after it has indexed KiCad's libraries, at a later start, and
// a while after a day's kind of work, with the page still open. It counts with its threads and all that it has started,
// but for the agent's own program.
import { once } from "node:events";
import { readFileSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import type { HubEvent } from "@gavrovesk/protocol/events";
import { launchChromium } from "../../testing/chromium.mjs";
import { DEMOS, type Row } from "./bench.js";
import { AGENT, ask, type Program, withHome, withProgram } from "./running.js";

const STAGES = ["Brief", "Parts", "Nets", "Schematic", "Simulate", "Layout", "Review", "Fab", "Enclosure"];
const projectId = "p";
const WATCHED_MS = 30_000;
/** Threads are kept for two minutes. */
const AFTER_WORK_MS = 130_000;

const BRIEF: BriefOp[] = [
  { op: "function", id: "hub", name: "Hub" },
  { op: "candidate", function: "hub", mpn: "USB2514B", found: { via: "library" }, symbol: "Interface_USB:USB2514B_Bi" },
  { op: "diagram", id: "blocks", title: "Blocks", kind: "block", mermaid: "flowchart LR\n hub --> out" },
];
const CALLS = [
  { tool: "library_search", input: { query: "USB hub" } },
  { tool: "sch_edit", input: { ops: [{ op: "set_fields", target: "R1", fields: { Value: "22k" } }] } },
  { tool: "pcb_edit", input: { ops: [{ op: "move", ref: "R1", by: [0.01, 0], tracks: "leave" }] } },
];

export function rows(): Promise<Row[]> {
  const log = [{ type: "ProjectAdded", projectId, name: "hub", root: "" }] as const;
  return withHome({ log, folder: join(DEMOS, "stickhub"), script: { turns: [CALLS] } }, async (home) => [
    ...(await withProgram(home, async (hub) => atRest(hub, `first start, ${await indexed(hub)}`))),
    ...(await withProgram(home, async (hub) => [
      ...(await atRest(hub, `a later start, ${await indexed(hub)}`)),
      ...(await afterWork(hub)),
    ])),
  ]);
}

/** The hub begins to index and to make the board's 3D models by itself, some seconds after its start. */
async function indexed(hub: Program): Promise<string> {
  await wait(10_000);
  await quiet(hub);
  const { state, symbols, error } = (await ask(hub, "library.status", {})).progress;
  if (state !== "idle" || symbols < 10_000) throw new Error(`KiCad's libraries were not indexed: ${error}`);
  return `${symbols.toLocaleString("en")} symbols`;
}

async function afterWork(hub: Program): Promise<Row[]> {
  const browser = await launchChromium();
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 }, reducedMotion: "reduce" });
    page.setDefaultTimeout(120_000);
    await page.goto(hub.link);
    await edit(hub);
    for (const stage of [...STAGES, "Layout"]) {
      await page
        .getByRole("button", { name: new RegExp(`^${stage}`) })
        .first()
        .click();
      await quiet(hub);
    }
    const busy = { what: "the hub's memory right after work", on: "stickhub", ours: usage(hub).megabytes, unit: "MB" };
    await wait(AFTER_WORK_MS);
    return [busy, ...(await atRest(hub, "after edits and all stages, page open"))];
  } finally {
    await browser.close();
  }
}

/** The person changes the Brief, and an agent the schematic and the board. */
async function edit(hub: Program): Promise<void> {
  const briefed = await ask(hub, "brief.edit", { projectId, ops: BRIEF });
  const { threadId } = await ask(hub, "thread.create", { projectId, harness: "agent", mode: "direct" });
  await ask(hub, "turn.send", { threadId, text: "Change R1." });
  let log: HubEvent[] = [];
  while (!log.some(({ type }) => type === "TurnEnded")) {
    await quiet(hub);
    const ws = hub.connect();
    log = JSON.parse((await once(ws, "message"))[0]).events;
    ws.close();
  }
  const done = log.filter((event) => event.type === "ToolEnded" && event.ok);
  if (!briefed.ok || done.length !== CALLS.length) throw new Error("Not all edits were made.");
}

async function atRest(hub: Program, on: string): Promise<Row[]> {
  const before = usage(hub).processorMs;
  await wait(WATCHED_MS);
  const { megabytes, processorMs } = usage(hub);
  return [
    { what: "the idle hub's memory", on, ours: megabytes, unit: "MB", under: 250 },
    {
      what: "  its share of one processor",
      on,
      ours: (100 * (processorMs - before)) / WATCHED_MS,
      unit: "%",
      under: 1,
    },
  ];
}

/** Waits for three seconds in which the hub has done next to nothing. */
async function quiet(hub: Program): Promise<void> {
  for (let before = Number.NEGATIVE_INFINITY; usage(hub).processorMs - before > 50; await wait(3000))
    before = usage(hub).processorMs;
}

/** Resident memory; and the processor time so far, also that of programs that have ended. */
function usage({ pid }: Pick<Program, "pid">, parent?: string): { megabytes: number; processorMs: number } {
  const total = { megabytes: 0, processorMs: 0 };
  try {
    const read = (file: string) => readFileSync(`/proc/${pid}/${file}`, "utf8");
    if (read("cmdline").includes(AGENT)) return total;
    const ticks = read("stat").split(") ").at(-1)!.split(" ").slice(11, 15);
    total.processorMs = ticks.reduce((sum, count) => sum + 10 * Number(count), 0);
    const program = readlinkSync(`/proc/${pid}/exe`);
    // A second Node shares the program's own 40 MB with the first: they are in memory once.
    const own = program === parent ? ["RssAnon", "RssShmem"] : ["VmRSS"];
    const status = read("status");
    for (const name of own)
      total.megabytes += (Number(new RegExp(`${name}:\\s*(\\d+)`).exec(status)?.[1] ?? 0) * 1024) / 1e6;
    for (const child of childrenOf(pid).map((pid) => usage({ pid }, program))) {
      total.megabytes += child.megabytes;
      total.processorMs += child.processorMs;
    }
  } catch {
    // it has just ended
  }
  return total;
}

const childrenOf = (pid: number): number[] =>
  (readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8").match(/\d+/g) ?? []).map(Number);
