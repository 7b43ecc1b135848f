// Every tool in a Plan chat, with input that does its work in an Agent chat: none may change more than the documents.
// With GAVROVESK_ROUNDS=2 the calls that Plan refuses are then made where they work.

import { readFileSync } from "node:fs";
import { relative } from "node:path";
import { expect, test, vi } from "vitest";
import { filesBelow, rounds, scratch } from "../../../../testing/kicad.js";
import { kikitPath } from "../../../../testing/kikit.mjs";
import { KICADS } from "../../../../testing/register.js";
import { ANTENNA, FEED, makeRadio } from "../em/radio.js";
import { useStandIn } from "../em/solver.js";
import { DATASHEET, put, SENSOR } from "../library/fixtures.js";
import { type Chat, chat, chatOf } from "./chat.js";

const DOCUMENTS = [
  "brief.json",
  "brief.md",
  "layout.json",
  "layout.md",
  "parts.json",
  "plan.json",
  "sim.json",
  "sim.md",
].map((name) => `.gavrovesk/${name}`);

/** What the tools called so far have answered, by name. */
const said = new Map<string, string>();
function idFrom(tool: string, pattern: RegExp): string {
  const id = pattern.exec(said.get(tool) ?? "")?.[1];
  if (id === undefined) throw new Error(`not called, since ${tool} answered no id`);
  return id;
}
const datasheet = () => idFrom("datasheet_get", /^Datasheet (\w+)/);

const REFUSED = /^✗ Plan chat/;
const BENCH = {
  name: "Load",
  scope: { sheets: [], parts: ["L1"] },
  overrides: [{ ref: "L1", value: "1u" }],
  elements: [
    { id: "V1", kind: "V", pos: "/SRC", neg: "GND", value: "1" },
    { id: "R9", kind: "R", pos: "/ANT", neg: "GND", value: "50" },
  ],
  analysis: { kind: "op" },
  probes: ["V(/ANT)"],
};
const MODEL = ".subckt CAP a b\nC1 a b 1p\n.ends\n";

/** A tool, its input, and its answer in a Plan chat: in the order of the calls, which build on each other. */
type Row = [tool: string, input: object | (() => object), inPlan: RegExp];

/** These work in every mode. */
const ALLOWED: Row[] = [
  ["design_overview", {}, /Mode: Plan/],
  ["part_get", { ref: "L1" }, /OLD-0R/],
  ["net_get", { name: "RF" }, /J1/],
  ["parts_find", {}, /C2/],
  ["nets_find", {}, /\/ANT/],
  ["sheet_get", {}, /Drawing spans/],
  ["checks_run", {}, /ERC/],
  ["library_search", { query: "OLD-0R" }, /L1/],
  ["library_get", { kind: "symbol", id: "Device:R" }, /2 pins/],
  ["parts_health", {}, /^6 parts/],
  ["datasheet_get", { source: "ts100.pdf", mpn: "TS100AIDR" }, /3 pages/],
  ["datasheet_find", () => ({ id: datasheet(), query: "enable" }), /^Page 1/],
  ["datasheet_page", () => ({ id: datasheet(), page: 1 }), /Supply voltage/],
  ["part_make", SENSOR, /^Part \w+/],
  ["connections_set", { nets: [{ name: "RF", pins: ["U1.1", "J1.1"] }] }, /1 already done/],
  ["connections_get", {}, /^1 of 1 planned/],
  ["view_get", {}, /has not had this project open/],
  ["show", { targets: ["L1"] }, /L1/],
  ["comment_add", { on: "L1", text: "Why 0R?" }, /L1/],
  ["comments_get", {}, /Why 0R/],
  ["comment_resolve", () => ({ id: idFrom("comments_get", /^\| (\S+) \| L1/m) }), /^Resolved/],
  ["impedance_calc", { structure: "microstrip", layer: "F.Cu", w: 0.35, method: "closed-form" }, /Ω/],
  ["brief_edit", { ops: [{ op: "function", id: "sensor", name: "Sensor" }] }, /sensor/],
  [
    "brief_diagram",
    { id: "blocks", title: "Blocks", kind: "block", mermaid: "flowchart LR\n  a --> b" },
    /^Saved diagram/,
  ],
  ["brief_candidates", { function: "sensor", candidates: [{ mpn: "TS100AIDR", found: { via: "memory" } }] }, /CAND-1/],
  ["brief_get", {}, /Sensor/],
  [
    "layout_edit",
    {
      ops: [
        {
          op: "class",
          id: "rf",
          kind: "rf",
          kicad: "RF",
          nets: ["/RF"],
          target: { ohms: 50, mode: "single", tolerance: 0.1 },
          reason: "The feed",
        },
      ],
    },
    /rf/,
  ],
  ["layout_get", { section: "classes" }, /50 Ω/],
  ["layout_check", { group: "classes" }, /^# classes/],
  ["impedance_check", {}, /\/RF/],
  ["board_get", { what: "picture" }, /\[image\]/],
  ["fab_profile_get", {}, /Copper layers \| 4/],
  ["panel_get", {}, /Grid/],
  ["sim_status", {}, /ngspice/],
  ["sim_models", { show: "all" }, /C1/],
  ["sim_bench_edit", { ops: [{ op: "add", bench: BENCH }] }, /SB-1/],
  ["sim_bench_get", { id: "SB-1" }, /R9/],
  ["sim_run", { bench: "SB-1" }, /^# SB-1 Load: ran/],
  ["sim_vectors", () => ({ run: idFrom("sim_run", /run: "(\w+)"/) }), /1 V/],
  ["sim_sweep", { bench: "SB-1", target: "R9", values: ["25", "75"] }, /75/],
  ["sim_setup_edit", { ops: [{ op: "add", thermal: { name: "Warm", power: [{ ref: "L1", watts: 0.1 }] } }] }, /TH-1/],
  ["thermal_run", { case: "TH-1" }, /°C/],
  ["em_plan", FEED, /^# \/RF/],
  ["em_run", { kind: "antenna", ...ANTENNA }, /resonance/],
  ["em_result", { kind: "antenna", net: "/ANT" }, /resonance/],
  ["em_tune", { ...ANTENNA, target: "resonance", resonance_mhz: 2440 }, /a change proposed/],
  ["em_match", ANTENNA, /^sch_edit/m],
  ["next_steps", { summary: "Match it.", steps: ["Fit the network."] }, /^Proposed/],
];

/** These change the project in an Agent chat. */
const WRITING: Row[] = [
  ["fab_profile_set", { quantity: 10 }, REFUSED],
  ["panel_set", { layout: { rows: 1, cols: 2 } }, REFUSED],
  ["panel_build", { save: true }, /built in .*the panel was not saved/s],
  ["fab_outputs", { target: "board" }, /preview/],
  ["part_save", () => ({ part: idFrom("part_make", /^Part (\w+)/) }), REFUSED],
  ["part_swap", { ref: "C1", value: "1p", apply: true }, REFUSED],
  ["sch_edit", { ops: [{ op: "set_fields", target: "L1", fields: { MPN: "NEW" } }] }, REFUSED],
  ["sim_model_add", { refs: ["C2"], text: MODEL, pins: { 1: "a", 2: "b" }, apply: true }, REFUSED],
  ["pcb_edit", { ops: [{ op: "lock", refs: ["J1"] }] }, REFUSED],
  ["design_restore", { to: "start" }, REFUSED],
];

/** One needs a Staged chat to work, the other a folder without a design. */
const DRAFT_NOTE: Row = ["draft_note", { note: "Fits the network." }, REFUSED];
const CREATE: Row = ["project_create", {}, REFUSED];

/** Answers what the tool said, or why it could not be called: the others are called all the same. */
async function use({ call }: Chat, [tool, input]: Row): Promise<string> {
  try {
    let answer: string;
    // On a slow machine a long job outlasts the call, and the agent is told to call again.
    do answer = await call(tool, typeof input === "function" ? input() : input);
    while (answer.includes("to wait for it"));
    said.set(tool, answer);
    return answer;
  } catch (error) {
    return `✗ ${error}`;
  }
}

/** Answers a function that lists the project's files that are no longer as now, the history aside. */
function changesOf({ stage: { root } }: Chat): () => string[] {
  const read = () => new Map(filesBelow(root, "").map((file) => [relative(root, file), readFileSync(file, "latin1")]));
  const before = read();
  return () => {
    const after = read();
    return [...new Set([...before.keys(), ...after.keys()])]
      .filter((file) => before.get(file) !== after.get(file) && !file.startsWith(".gavrovesk/history.git/"))
      .sort();
  };
}

test("no tool changes more than the documents in a Plan chat", async () => {
  const design = await makeRadio();
  put(design, { "ts100.pdf": DATASHEET });
  useStandIn();
  vi.stubEnv("GAVROVESK_KIKIT_PATH", await kikitPath());
  for (const job of ["EM", "PANEL", "THERMAL"]) vi.stubEnv(`GAVROVESK_${job}_WAIT_MS`, "800000");
  const plan = await chat({ design, kicads: KICADS, script: { turns: [[{ hang: "polite" }]] } }, "plan");
  const empty = await chat({ design: scratch("empty"), kicads: KICADS }, "plan");
  const { hub, projectId } = plan.stage;
  const rows = [...ALLOWED, ...WRITING, DRAFT_NOTE];
  const { tools } = (await plan.ask("tools/list", {})) as { tools: { name: string }[] };
  expect([...rows, CREATE].map(([tool]) => tool).sort()).toEqual(tools.map(({ name }) => name).sort());

  const [changed, created] = [changesOf(plan), changesOf(empty)];
  await hub.send(plan.threadId, "Look at everything.");
  const mayChange = new Set(DOCUMENTS);
  for (const row of rows) {
    const [tool, , expected] = row;
    const answer = await use(plan, row);
    expect.soft(answer, tool).toMatch(expected);
    expect.soft(answer.startsWith("✗"), `${tool}: ${answer}`).toBe(expected === REFUSED);
    const others = changed().filter((file) => !mayChange.has(file));
    expect.soft(others, `${tool} changed`).toEqual([]);
    for (const file of others) mayChange.add(file);
  }
  await hub.interrupt(plan.threadId);
  await plan.stage.turns(plan.threadId, 1);
  expect(await use(empty, CREATE)).toMatch(REFUSED);
  expect([changed(), created()]).toEqual([DOCUMENTS, []]);
  if (rounds(1) < 2) return;

  const agent = await chatOf(plan.stage, hub.createThread(projectId));
  await hub.send(agent.threadId, "Do it.");
  for (const row of WRITING) {
    const written = changesOf(agent);
    expect.soft(await use(agent, row), row[0]).not.toMatch(/^✗/);
    const design = written().filter((file) => !DOCUMENTS.includes(file));
    expect.soft(design, `${row[0]} changed`).not.toEqual([]);
  }
  const staged = await chatOf(plan.stage, hub.createThread(projectId, { mode: "review" }));
  expect(await staged.call("sch_edit", { ops: [{ op: "junction", at: [25.4, 25.4] }] })).not.toMatch(/^✗/);
  expect(await use(staged, DRAFT_NOTE)).not.toMatch(/^✗/);
  empty.stage.hub.setMode(empty.threadId, "direct");
  expect(await use(empty, CREATE)).toMatch(/^Created/);
});
