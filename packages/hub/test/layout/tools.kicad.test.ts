// The layout plan as an agent uses it: through the tools, on KiCad's demos, with KiCad as the judge.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { followBoard } from "@gavrovesk/hub/hub/edits/follow";
import { describe, expect, it } from "vitest";
import { copyOf, DEMOS, kicadCli, pcbnew, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { type Chat, chat, chatOf, rowsOf } from "../mcp/chat.js";

const reason = "for the test";
const record = ({ call }: Chat, ...ops: object[]) => call("layout_edit", { ops: ops.map((op) => ({ ...op, reason })) });
const edit = ({ call }: Chat, ...ops: object[]) => call("pcb_edit", { ops });
const planOf = async ({ stage }: Chat) => (await (await stage.hub.layout()).peek(stage.projectId)).layout;

/**
 * Has KiCad save a board without its teardrops, and without the tracks and vias of these nets, or the first few of
 * them.
 */
function strip(file: string, nets: RegExp, most = 1e6): void {
  const script = `
import re
board = pcbnew.LoadBoard(sys.argv[1])
all = lambda items: [items[i] for i in range(len(items))]
tracks = [t for t in all(board.Tracks()) if re.search(sys.argv[2], str(t.GetNetname()))]
tracks.sort(key=lambda t: -t.GetLength())
for item in tracks[:int(sys.argv[3])] + [z for z in all(board.Zones()) if z.IsTeardropArea()]: board.Delete(item)
pcbnew.SaveBoard(sys.argv[1], board, True)
`;
  pcbnew(script, file, nets.source, String(most));
}

interface Violation {
  type: string;
  items: { description: string; pos: { x: number; y: number } }[];
}

function drc(file: string): { violations: Violation[]; unconnected_items: Violation[] } {
  const out = join(scratch("drc"), "drc.json");
  kicadCli("pcb", "drc", "--format", "json", "--severity-error", "-o", out, file);
  return JSON.parse(readFileSync(out, "utf8"));
}

it("adopts the proposed classes, writes them for KiCad, and takes the rows back with the turn", async () => {
  const agent = await chat({ design: join(DEMOS, "stickhub"), kicads: KICADS });
  const { stage, call, threadId } = agent;
  const { hub, projectId } = stage;
  const proposed = rowsOf(await call("layout_get", { section: "classes" })).map(([id]) => id!);
  expect(proposed).toEqual(expect.arrayContaining(["gnd", "pwr_5v", "usb", "signal"]));

  stage.play({ turns: [[{ hang: "polite" }]] });
  await hub.send(threadId, "Set the classes up.");
  await expect.poll(() => hub.liveTurn(threadId)).not.toBeNull();
  const turnId = hub.liveTurn(threadId)!;
  // Without a target nothing is solved, which would take most of a minute.
  const adopted = await record(agent, ...proposed.map((id) => ({ op: "class", id, adopt: true, target: null })));
  const [added, unsized] = adopted.split("\n");
  expect(added).toBe(`Layout rev 1: added ${proposed.join(", ")}.`);
  expect(unsized).toContain("pwr_vin have no current yet");
  const hitRules = async () => rowsOf(await call("layout_check", { group: "classes" })).map(([rule]) => rule);
  expect(await hitRules()).toContain("LW-106");
  expect(await edit(agent, { op: "netclasses" })).toContain("KiCad read back: 45 nets");
  const layout = await hub.layout();
  const { hits, skipped } = await layout.check(projectId, "classes");
  expect([new Set(hits.map(({ rule }) => rule)), skipped]).toEqual([new Set(["LW-102", "LW-104"]), []]);
  const states = rowsOf(await call("board_get", { what: "classes" })).map((row) => row[3]);
  expect(states.filter((state) => state === "as the table")).toHaveLength(45);

  expect(await record(agent, { op: "edge", id: "J1", kind: "connector", fixed: true })).toContain("added J1");
  expect(await edit(agent, { op: "move", ref: "J1", by: [1, 0], tracks: "leave" })).toMatch(/^✗ .*J1.*fixed/);
  const sections = {
    blocks: "| u1 | U1 MaxLinear_XR22417-48 | chip |",
    layers: "2 copper layers, 1.6 mm",
    edges: "Outline: 16.5 × 40 mm from (141.75, 80); 1 closed loop.",
    anchors: "The board is placed: its placement stands as the floorplan.",
    placement: "| U1.6 VCC18 | +1V8 | C11 | 0.8 mm |",
    routing: "### 3. Power (rules: LW-601 current-width",
    checks: "## review (Review)\nCheck: ",
  };
  for (const [section, line] of Object.entries(sections)) expect(await call("layout_get", { section })).toContain(line);
  expect(await call("layout_get", { id: "C11" }), "also where the plan has none").toContain(
    "The capacitor of U1.6 VCC18.",
  );

  const [first, second] = [await layout.read(projectId), await layout.read(projectId)];
  expect(second, "worked out once: the checks' times are the same too").toEqual(first);
  expect(first.status.checks.ready?.skipped).toEqual([]);

  await hub.interrupt(threadId);
  await stage.turns(threadId, 1);
  expect((await layout.undoTurn(threadId, turnId)).reverted).toEqual([...proposed, "J1"]);
  expect(await planOf(agent)).toMatchObject({ classes: [], edges: [] });
});

describe("a sheet drawn twice, with one copy's own copper gone and room for it to the right", () => {
  const [from, to] = ["ampli_ht_horizontal", "ampli_ht_vertical"];
  const OWN = /ampli_ht_vertical|[A-Z]2\d\d/;

  async function widened(box: number[]) {
    const design = copyOf("complex_hierarchy");
    strip(join(design, "complex_hierarchy.kicad_pcb"), OWN);
    const agent = await chat({ design, kicads: KICADS });
    await record(
      agent,
      { op: "region", id: "left", name: "Left", box: [88, 74, 188, 105], blocks: [from] },
      { op: "region", id: "right", name: "Right", box, blocks: [to] },
    );
    const outline = { op: "outline", shape: "rect", origin: [87.9, 51.8], size: [220, 82] };
    return { agent, outline, file: join(agent.stage.root, "complex_hierarchy.kicad_pcb") };
  }

  it("is not placed onto the other where one region holds both", async () => {
    const agent = await chat({ design: copyOf("complex_hierarchy"), kicads: KICADS });
    await record(agent, { op: "region", id: "both", name: "Both", box: [88, 74, 188, 105], blocks: [from, to] });
    expect(await edit(agent, { op: "replicate", from, tracks: "remove" })).toContain(`Not done: ${to} has no region`);
  });

  it("is placed and routed like the other", async () => {
    // its corners the other way round
    const { agent, outline, file } = await widened([298, 105, 198, 74]);
    expect(await edit(agent, { op: "replicate_copper", from })).toContain(`${to} is not placed as ${from} is`);
    expect(await edit(agent, outline, { op: "replicate", from, tracks: "remove" })).toMatch(/^Saved/);
    expect(await edit(agent, { op: "replicate_copper", from })).toContain("are in no routing step");

    const { netlist } = await agent.stage.hub.walk().facts(agent.stage.projectId);
    const nets = netlist!.nets.map(({ name }) => name).filter((name) => OWN.test(name));
    const steps = [nets.slice(0, 16), nets.slice(16)];
    await record(agent, ...steps.map((some) => ({ op: "step", title: "Copy", kind: "signals", nets: some })));
    expect(await edit(agent, { op: "replicate_copper", from })).toMatch(/^Saved/);

    const { violations, unconnected_items: open } = drc(file);
    expect(violations.filter(({ items }) => items.some(({ pos }) => pos.x > 195))).toEqual([]);
    expect(open.filter(({ items }) => nets.some((net) => items[0]!.description.includes(`[${net}]`)))).toEqual([]);
    expect((await planOf(agent)).steps.map(({ state }) => state)).toEqual(["done", "done"]);
  });

  it("is placed in its region as a block, no courtyard on another", async () => {
    const { agent, outline, file } = await widened([200, 56, 300, 130]);
    const lamp = { op: "place", ref: "D201", at: [192, 120], tracks: "remove", reason: "Under the window" };
    expect(await edit(agent, outline, lamp)).toMatch(/^Saved/);
    const locked = { op: "lock", refs: ["R205"] };
    const block = { op: "place_block", region: "right", tracks: "remove" };
    // It is worked out on the board as the operations before it leave it.
    expect(await edit(agent, locked, block)).toMatch(/^Saved.*D201 stays where it is \(placed for a reason/s);
    expect(drc(file).violations.filter(({ type }) => /courtyard/.test(type))).toEqual([]);
    const { places } = await (await agent.stage.hub.walk().survey(agent.stage.projectId)).walkFacts();
    const inside = [...places].filter(([, { at }]) => at[0] > 200).map(([ref]) => ref);
    // Its connector stands at the edge, and stays there, as does what is locked or was put somewhere for a reason.
    const staying = ["D201", "P201", "R205"];
    expect(inside.sort()).toEqual([...places.keys()].filter((ref) => OWN.test(ref) && !staying.includes(ref)).sort());
  });
});

it("has a step done once the router has drawn it, and active again when KiCad saves the board without a track", async () => {
  const nets = [
    "Net-(D8-A)",
    "Net-(D9-A)",
    "Net-(D12-A)",
    "Net-(Q1-B)",
    "Net-(Q2-B)",
    "Net-(Q3-B)",
    "Net-(D11-A)",
    "Net-(D1-K)",
  ];
  const own = new RegExp(`^(${nets.join("|").replace(/[()]/g, "\\$&")})$`);
  const design = copyOf("pic_programmer");
  strip(join(design, "pic_programmer.kicad_pcb"), own);
  const agent = await chat({ design, kicads: KICADS });
  const { hub, projectId, root } = agent.stage;
  const file = join(root, "pic_programmer.kicad_pcb");
  const step = { op: "step", title: "Lamps and bases", kind: "signals", nets, viaBudget: 2 };
  expect(await record(agent, step)).toBe("Layout rev 1: added RS-1.");
  expect(await edit(agent, { op: "route_step", step: "RS-1" })).toMatch(/^Saved/);
  expect(drc(file).unconnected_items).toEqual([]);
  expect((await planOf(agent)).steps[0]).toMatchObject({ state: "done", rev: 2 });

  strip(file, own, 1);
  expect(await followBoard(hub, projectId)).toEqual([{ id: "RS-1", state: "active" }]);
  expect(rowsOf(await agent.call("layout_get", { section: "routing" }))[0]?.slice(6, 8)).toEqual(["active", "1"]);

  const staged = await chatOf(agent.stage, hub.createThread(projectId, { mode: "review" }));
  expect(await edit(staged, { op: "route_step" })).toContain("RS-1 done.");
  expect((await planOf(agent)).steps[0]?.state).toBe("active");
  expect(await hub.approveDraft(staged.threadId)).toMatchObject({ ok: true });
  expect((await planOf(agent)).steps[0]?.state).toBe("done");
  expect(await record(agent, step)).toBe("Layout rev 5: added RS-2.\nDone already, by the board: RS-2.");
});
