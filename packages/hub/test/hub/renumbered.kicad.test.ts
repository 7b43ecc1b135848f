// KiCad annotates a schematic anew, or a net gets another name: what the project has on record of its parts
// and nets must stay with them.

import { readFileSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PLAN_PATH, readPlan, writePlan } from "@gavrovesk/hub/design/plan";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore/types";
import { FAB_PATH, readFabSettings } from "@gavrovesk/hub/fab/settings";
import { observe } from "@gavrovesk/hub/hub/projects";
import { LAYOUT_JSON, type RoutingStep } from "@gavrovesk/hub/layout/model";
import type { EventType } from "@gavrovesk/protocol/events";
import { expect, it, vi } from "vitest";
import { DEMOS } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { WAIT_MS } from "../../../../testing/wait.js";
import { type Stage, stage } from "./stage.js";
import { demo, R9, working } from "./undoing.js";

const reason = "why";

/** Has the hub look at the design as it is. */
const found = async ({ hub, projectId }: Stage) => {
  observe(hub, projectId, 0);
  await expect.poll(() => hub.observing.has(projectId), { timeout: WAIT_MS }).toBe(false);
  await hub.exclusive(projectId, async () => {}, "the test");
};

/** The schematic of ecc83 with P1 called P3, and P3 P1. */
const swapped = (text: string) =>
  text.replace(/((?:"Reference"|\(reference) )"P([13])"/g, (_, head, n) => `${head}"P${4 - n}"`);

it("tells an agent which parts were annotated anew since its last message", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, root, projectId } = scene;
  const file = join(root, "ecc83-pp.kicad_sch");
  const threadId = hub.createThread(projectId);
  for (const [i, text] of ["One.", "Two."].entries()) {
    await hub.send(threadId, text);
    await scene.turns(threadId, i + 1);
    writeFileSync(file, swapped(readFileSync(file, "utf8")));
  }
  expect(scene.heard().at(-1)).toContain("names since your last message: P1 is P3 now, P3 is P1 now.");
  // no other part had been P9
  writeFileSync(file, readFileSync(file, "utf8").replace(/((?:"Reference"|\(reference) )"P2"/g, '$1"P9"'));
  await hub.send(threadId, "Three.");
  await scene.turns(threadId, 3);
  expect(scene.heard().at(-1)).toContain("names since your last message: P2 is P9 now.\n");
});

it("has the plan, comments and the order follow their parts, there and back", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, root, projectId } = scene;
  const file = join(root, "ecc83-pp.kicad_sch");
  await found(scene);
  const layout = await hub.layout();
  const threadId = hub.createThread(projectId, {});
  const context = { by: { kind: "agent", threadId }, threadId, turnId: "t" } as const;
  const done = await layout.edit(
    projectId,
    [
      { op: "anchor", ref: "P1", at: [100, 100], reason },
      { op: "anchor", ref: "P3", at: [120, 100], reason: "Beside P1." },
      { op: "class", id: "plate", kind: "power", kicad: "Plate", nets: ["Net-(P1-PM)"], reason },
    ],
    context,
  );
  expect(done).toMatchObject({ ok: true });
  hub.addComment(projectId, { ref: "P1" }, "Loose.", { kind: "person" });
  writeFileSync(join(root, FAB_PATH), JSON.stringify({ outputs: { leaveOff: ["P1"] } }));
  await writePlan(root, { nets: [{ name: "IN", pins: ["P1.1"] }] });
  /** What is written along with the schematic comes from git, with that version's own names. */
  const later = () => utimesSync(join(root, PLAN_PATH), 0, 0);
  later();
  const named = async () => {
    const plan = (await layout.peek(projectId)).layout;
    return {
      anchors: plan.anchors.map(({ ref, position, reason }) => [ref, position![0], reason]),
      nets: plan.classes[0]!.nets,
      comment: hub.state.projects[projectId]!.comments[0]!.anchor.ref,
      off: (await readFabSettings(root)).outputs.leaveOff,
      pins: (await readPlan(root)).nets[0]!.pins,
    };
  };
  const before = await named();
  const first = (await layout.head(projectId))!;

  const was = hub.state.projects[projectId]!.version!;
  writeFileSync(file, swapped(readFileSync(file, "utf8")));
  // A reply that goes on just then still has the old names.
  const late = { ...context, turnId: "late" };
  const moved = await layout.edit(projectId, [{ op: "anchor", ref: "P1", at: [110, 100], reason }], late);
  expect(moved).toMatchObject({ ok: true });
  await found(scene);
  expect(hub.state.projects[projectId]!.layout!.log.at(-1)).toMatchObject({ source: "renumbered" });
  expect(await layout.undoTurn(threadId, "late")).toMatchObject({ reverted: ["P3"], skipped: [] });
  const after = {
    anchors: [
      ["P3", 100, reason],
      ["P1", 120, "Beside P3."],
    ],
    nets: ["Net-(P3-PM)"],
    comment: "P3",
    off: ["P3"],
    pins: ["P3.1"],
  };
  await expect.poll(named, { timeout: WAIT_MS }).toEqual(after);
  // What a chat did to the plan can be undone and done again.
  const reverted = ["P3", "P1", "plate"];
  expect(await layout.undoTurn(threadId, "t")).toMatchObject({
    reverted: expect.arrayContaining(reverted),
    skipped: [],
  });
  expect((await layout.peek(projectId)).layout.anchors).toEqual([]);
  expect(await layout.undoTurn(threadId, "t", true)).toMatchObject({ skipped: [] });
  expect(await named()).toEqual(after);
  // An earlier revision of the plan is brought back for the same parts.
  await layout.restore(projectId, first);
  expect(await named()).toEqual(after);

  later();
  expect(await hub.restore(projectId, was)).toMatchObject({ ok: true });
  await found(scene);
  await expect.poll(named, { timeout: WAIT_MS }).toEqual(before);
  await hub.exclusive(projectId, async () => {}, "the end of the test");
});

it("has them follow a net that got another name, there and back, unless the name went to others", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "complex_hierarchy"), kicads: KICADS });
  const { hub, root, projectId } = scene;
  const file = join(root, "ampli_ht.kicad_sch");
  const name = (was: string, is: string) =>
    writeFileSync(file, readFileSync(file, "utf8").replaceAll(`(label "${was}"`, `(label "${is}"`));
  const net = (own: string) => `/ampli_ht_vertical/${own}`;
  await found(scene);
  const layout = await hub.layout();
  const nets = [net("PIEZO_IN"), net("PIEZO_OUT")];
  const step = { op: "step", title: "Input", kind: "signals", nets, reason: `${nets[0]} first.` } as const;
  expect(await layout.edit(projectId, [step], PERSON_CONTEXT)).toMatchObject({ ok: true });
  hub.addComment(projectId, { net: net("PIEZO_IN") }, "Loose.", { kind: "person" });
  const named = async () => {
    const [{ nets, reason }] = (await layout.peek(projectId)).layout.steps as [RoutingStep];
    return [...nets, reason, hub.state.projects[projectId]!.comments[0]!.anchor.net];
  };
  const record = (first: string, second = "PIEZO_OUT") => [
    ...[net(first), net(second)],
    ...[`${net(first)} first.`, net(first)],
  ];

  const was = hub.state.projects[projectId]!.version!;
  name("PIEZO_IN", "PICKUP");
  await found(scene);
  await expect.poll(named, { timeout: WAIT_MS }).toEqual(record("PICKUP"));
  expect(await hub.restore(projectId, was)).toMatchObject({ ok: true });
  await found(scene);
  await expect.poll(named, { timeout: WAIT_MS }).toEqual(record("PIEZO_IN"));
  // Both names were there before, so that each may be meant.
  name("PIEZO_IN", "PIEZO_OUT");
  await found(scene);
  expect(await named()).toEqual(record("PIEZO_IN"));
});

it("has them follow a net that a chat names anew, with the project's first edit or with two", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const layout = await hub.layout();
  const step = { title: "Plate", kind: "signals" as const, nets: ["Net-(P1-PM)"], reason };
  expect(await layout.edit(projectId, [{ op: "step", ...step }], PERSON_CONTEXT)).toMatchObject({ ok: true });
  scene.play({ turns: [[{ hang: "polite" }]] });
  const threadId = hub.createThread(projectId, {});
  await hub.send(threadId, "Go on.");
  const edit = async (...ops: SheetOp[]) => {
    expect(await hub.editSchematic(projectId, { threadId, sheet: null, ops })).toMatchObject({ ok: true });
    return (await layout.peek(projectId)).layout.steps[0]!.nets;
  };
  expect(await edit({ op: "connect", net: "PLATE", pins: ["P1.2"] })).toEqual(["/PLATE"]);
  const { nets } = (await hub.walk().survey(projectId)).facts.netlist!;
  const pins = nets.find(({ name }) => name === "/PLATE")!.nodes;
  const all = pins.map(({ ref, pin }) => `${ref}.${pin}`);
  expect(await edit(...all.map((pin) => ({ op: "disconnect", pin }) as const))).toEqual(["/PLATE"]);
  expect(await edit({ op: "connect", net: "ANODE", pins: all })).toEqual(["/ANODE"]);
});

it("has them follow a net whose new name a part alone had had, there and back", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const layout = await hub.layout();
  const step = { title: "Plate", kind: "signals" as const, nets: ["Net-(P1-PM)"], reason };
  expect(await layout.edit(projectId, [{ op: "step", ...step }], PERSON_CONTEXT)).toMatchObject({ ok: true });
  const named = async () => (await layout.peek(projectId)).layout.steps[0]!.nets;
  const chat = await working(scene, "One");
  await chat.edit(null, R9, { op: "connect", net: "PLATE", pins: ["R9.1"] });
  const alone = scene.thread(chat.threadId).steps.at(-1)!.commit;
  await chat.edit(null, { op: "connect", net: "PLATE", pins: ["P1.2"] });
  expect(await named()).toEqual(["/PLATE"]);
  expect(await hub.restoreOwn(chat.threadId, alone)).toMatchObject({ ok: true });
  await found(scene);
  expect(await named()).toEqual(["Net-(P1-PM)"]);
});

it("has a document follow once, though it can't be read just then and the hub is ended before it tells", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { root, projectId } = scene;
  await found(scene);
  const edited = await (await scene.hub.layout()).edit(
    projectId,
    [
      { op: "anchor", ref: "P1", at: [100, 100], reason },
      { op: "anchor", ref: "P3", at: [120, 100], reason },
    ],
    PERSON_CONTEXT,
  );
  expect(edited).toMatchObject({ ok: true });
  const plan = join(root, LAYOUT_JSON);
  utimesSync(plan, 0, 0);
  const anchors = async () =>
    (await (await scene.hub.layout()).peek(projectId)).layout.anchors.map(({ ref, position }) => [ref, position![0]]);

  const file = join(root, "ecc83-pp.kicad_sch");
  writeFileSync(file, swapped(readFileSync(file, "utf8")));
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  /** Keeps one kind of event out of the log of this hub. */
  const untold = (type: EventType) => {
    const { store } = scene.hub.opts;
    const append = store.append.bind(store);
    vi.spyOn(store, "append").mockImplementation((event) => {
      if (event.type === type) throw new Error("disk full");
      return append(event);
    });
  };
  untold("PartsRenumbered");
  await found(scene);
  expect(await anchors()).toEqual([
    ["P1", 100],
    ["P3", 120],
  ]);
  await scene.restart();
  const text = readFileSync(plan, "utf8");
  writeFileSync(plan, "{");
  await found(scene);
  expect(scene.events("PartsRenumbered")).toHaveLength(1);
  writeFileSync(plan, text);
  // The first look writes the document, and can't tell it.
  untold("LayoutChanged");
  for (let look = 0; look < 3; look++) {
    await found(scene);
    await expect.poll(anchors, { timeout: WAIT_MS }).toEqual([
      ["P3", 100],
      ["P1", 120],
    ]);
    await scene.restart();
  }
  expect(logged.mock.calls.flat().filter((line) => !/disk full|not valid JSON/.test(line))).toEqual([]);
  logged.mockRestore();
  expect(scene.events("PartsRenumbered")).toHaveLength(1);
});

it("runs a bench on the nets that it was made for, right after a save that swaps two parts' references", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, root, projectId } = scene;
  await found(scene);
  const sim = await hub.sim();
  const net = "Net-(P1-PM)";
  const bench = {
    name: "Input",
    elements: [{ id: "V1", kind: "V", pos: net, neg: "GND", value: "dc 2" }],
    analysis: { kind: "op" },
    measures: [{ id: "in", of: `V(${net})`, fn: "final" }],
  };
  expect(await sim.edit(projectId, [{ op: "add", bench }], PERSON_CONTEXT)).toMatchObject({ ok: true });
  const file = join(root, "ecc83-pp.kicad_sch");
  writeFileSync(file, swapped(readFileSync(file, "utf8")));
  observe(hub, projectId);
  expect(await sim.run(projectId, "SB-1", PERSON_CONTEXT)).toMatchObject({ ok: true, measures: [{ value: 2 }] });
});
