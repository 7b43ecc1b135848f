// The whole road: the hub's program runs, a stand-in agent designs a supply in an empty folder through its tools, and
// the person takes its work back and brings it again.

import { cpSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type Redo, turnPlace, undoneBy } from "@gavrovesk/protocol/documents";
import type { ThreadMode } from "@gavrovesk/protocol/events";
import type { ThreadState } from "@gavrovesk/protocol/state";
import { expect, test } from "vitest";
import type { Script } from "../../../testing/agents/script.mjs";
import { kicadCli, pcbnew, scratch } from "../../../testing/kicad.js";
import { eventually } from "../../../testing/wait.js";
import { client } from "./server/clients.js";
import { READY, start } from "./server/program.js";

const AGENTS = fileURLToPath(new URL("../../../testing/agents/", import.meta.url));
const SCRIPT = join(AGENTS, "supply.json");

const CALLS = (JSON.parse(readFileSync(SCRIPT, "utf8")) as Script).turns.flat().flatMap(({ tool }) => tool ?? []);

const toolsOf = ({ items }: ThreadState) =>
  items.flatMap((item) => (item.kind === "tool" ? [[item.name, item.state]] : []));

/** The pads on each net of a board. */
const NETS = `
board = pcbnew.LoadBoard(sys.argv[1])
nets = {}
for part in board.Footprints():
    for pad in part.Pads():
        nets.setdefault(str(pad.GetNetname()), set()).add(f"{part.GetReference()}.{pad.GetNumber()}")
print(json.dumps({name: sorted(pads) for name, pads in nets.items()}))
`;

/** The files of a folder, each with its content; Vesk's own are in a folder of theirs. */
const filesIn = (root: string): Record<string, string> =>
  Object.fromEntries(
    readdirSync(root, { withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name }) => [name, readFileSync(join(root, name), "utf8")]),
  );

test("an agent designs a supply in an empty folder, and the person takes it back", async () => {
  const hub = start(["--port", "0", "--home", scratch("home")], { GAVROVESK_KICAD_CLI: "kicad-cli" });
  await hub.line(READY);
  const { origin, hash } = new URL(await hub.line(/^open: (.*)\n/m));
  const person = await client(origin, hash.replace("#token=", ""));
  // biome-ignore lint/suspicious/noExplicitAny: whatever the method answers
  const ask = (method: string, params: object): Promise<any> => person.ask(method, params);

  const root = scratch("empty");
  const custom = { label: "Stand-in", command: process.execPath, args: [join(AGENTS, "acp.mjs"), "--script", SCRIPT] };
  const { agents } = await ask("agents.add", { custom });
  const { projectId } = await ask("project.add", { root });
  /** Has a new chat's agent play the script, and answers the chat once it has ended. */
  const design = async (mode: ThreadMode) => {
    const { threadId } = await ask("thread.create", { projectId, harness: agents[0].id, mode });
    const { turnId } = await ask("turn.send", { threadId, text: "Make me a supply" });
    const chat = () => person.state.threads[threadId]!;
    const end = await eventually(() => {
      const item = chat().items.findLast(({ kind }) => kind === "turn-end");
      if (item?.kind !== "turn-end") throw new Error("The agent is still at work.");
      return item;
    }, 100);
    expect(end).toMatchObject({ status: "completed" });
    return { threadId, turnId, end, chat };
  };

  // The agent's work: every change is told and is a version of its own.
  const { threadId, turnId, end, chat } = await design("direct");
  expect(toolsOf(chat())).toEqual(CALLS.map((name) => [`vesk_${name}`, "ok"]));
  const { steps } = chat();
  const [sch, pcb] = ["supply.kicad_sch", "supply.kicad_pcb"];
  const changed = steps.map(({ files }) => files.map(({ path }) => path));
  expect(changed).toEqual([[pcb, "supply.kicad_pro", sch], [sch], [sch], [sch], [pcb], [pcb], [pcb], [pcb], [pcb]]);
  const told = person.pushes.flatMap((push) => (push.kind === "event" ? push.event : []));
  expect(told.filter(({ type }) => type === "DesignEdited")).toHaveLength(steps.length);
  // That the board has no outline yet is no news.
  const faults = told.flatMap((event) => (event.type === "PcbEdited" ? event.drc!.added : []));
  expect(faults.join()).not.toContain("invalid_outline");

  const made = filesIn(root);
  // KiCad 10 writes beside a board that it checks.
  const copy = scratch("copy");
  cpSync(root, copy, { recursive: true });
  const passes = (check: string, file: string) =>
    kicadCli(...check.split(" "), "--severity-error", "--exit-code-violations", "-o", "/dev/null", join(copy, file));
  passes("sch erc", sch);
  passes("pcb drc --schematic-parity", pcb);
  expect(JSON.parse(pcbnew(NETS, join(copy, pcb)))).toEqual({
    "+5V": ["C1.1", "J1.1", "U1.3"],
    "+3V3": ["C2.1", "J1.3", "U1.2"],
    GND: ["C1.2", "C2.2", "J1.2", "U1.1"],
  });

  // One step taken out of the middle, and put back.
  const [, , connecting, swap] = steps;
  const undo = (from: string | null, to: string) =>
    ask("history.restore", { projectId, commit: from, after: to, undo: true, threadId });
  const redo = (place: { redo: Redo | null } | null) => ask("history.restore", { projectId, threadId, ...place!.redo });
  const project = () => person.state.projects[projectId]!;
  const former = /^(?!.*LD1117).*"AMS1117-3\.3"/s;
  for (const [step, left] of [
    // Its tracks would short the board's pads if these followed.
    [connecting!, { [sch]: /^(?!.*\(wire\b).*LD1117/s }],
    [swap!, { [sch]: former, [pcb]: former }],
  ] as const) {
    expect(await undo(step.parent, step.commit)).toMatchObject({
      ok: true,
      files: Object.keys(left).map((path) => ({ path })),
    });
    const texts = Object.entries(left).map(([path, text]) => [path, expect.stringMatching(text)]);
    expect(filesIn(root)).toEqual({ ...made, ...Object.fromEntries(texts) });
    expect(await redo(undoneBy(project(), step.parent!, step.commit))).toMatchObject({ ok: true });
    expect(filesIn(root)).toEqual(made);
  }

  // The whole turn: back to the empty folder, and forward again.
  const place = () => turnPlace(project(), chat(), turnId, end.at);
  expect(place()).toMatchObject({ place: "in-place" });
  expect(await undo(chat().turns[turnId]!.base, steps.at(-1)!.commit)).toMatchObject({ ok: true });
  expect(filesIn(root)).toEqual({});
  expect(place()).toMatchObject({ place: "undone" });
  expect(await redo(place())).toMatchObject({ ok: true });
  expect(filesIn(root)).toEqual(made);

  // The same calls in Plan mode read, and change nothing. Which design comes first is noted once the files rest.
  const vesk = await eventually(() => {
    const files = filesIn(join(root, ".gavrovesk"));
    expect(files).toHaveProperty(["project.json"]);
    return files;
  }, 100);
  const plan = await design("plan");
  expect(toolsOf(plan.chat())).toEqual(CALLS.map((name) => [`vesk_${name}`, name === "checks_run" ? "ok" : "error"]));
  expect(filesIn(root)).toEqual(made);
  expect(filesIn(join(root, ".gavrovesk"))).toEqual(vesk);
});
