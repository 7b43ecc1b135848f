// Where a design step goes and how it is recorded. The pipelines that make the change have tests of their
// own; here they write a line.

import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { PcbEditInput, PcbOp, SchEditInput } from "@gavrovesk/hub/design/types";
import { projectChain } from "@gavrovesk/hub/history";
import { draftDir, readDraftMeta } from "@gavrovesk/hub/hub/drafts/meta";
import * as gate from "@gavrovesk/hub/hub/gate";
import * as editor from "@gavrovesk/hub/hub/held/editor";
import * as pipelines from "@gavrovesk/hub/hub/pipelines";
import { ownStep } from "@gavrovesk/hub/hub/steps";
import type { Walk } from "@gavrovesk/hub/layout/walk";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { kicadAt, registerOf } from "../../../../testing/kicads.js";
import { append, type Scene, type Stage, stage } from "./stage.js";

// The tests spy on shared module objects such as editor and gate, so without this a replaced
// throughKicad or mayWrite would still answer in the tests after.
afterEach(() => vi.restoreAllMocks());

// Each exported function becomes a mock around the real one, and other exports pass through as
// they are. The hub's own imports of the module get these mocks too, so a test can replace one
// pipeline under it.
vi.mock(import("@gavrovesk/hub/hub/pipelines"), async (original) => {
  const real = await original();
  return Object.fromEntries(
    Object.entries<unknown>(real).map(([name, value]) => [
      name,
      typeof value === "function" ? vi.fn(value as () => unknown) : value,
    ]),
  ) as unknown as typeof real;
});
const { changeBoard, drawRouteStep, editSchematic, makeNewProject, parsePcbOps, pcbGate } = vi.mocked(pipelines);

/**
 * Two copper layers and nothing on them. ready writes it over amp.kicad_pcb, and the test with a
 * board held by KiCad hands out the same text.
 */
const BOARD = '(kicad_pcb (version 20241229) (layers (0 "F.Cu" signal) (2 "B.Cu" signal)))\n';
/**
 * One turn that hangs, so the chat still has a running turn after hub.send and edits can be tied
 * to it. It ends when a test interrupts it.
 */
const waits = { turns: [[{ hang: "polite" as const }]] };

beforeEach(() => {
  vi.resetAllMocks();
  // Changes the sheet only when there are operations. An empty list gives ok with no files, which
  // is how the tests tell an edit that did nothing.
  editSchematic.mockImplementation(async ({ root, ops }: SchEditInput) => {
    if (ops.length > 0) await append(root, "amp.kicad_sch");
    const files = ops.length > 0 ? ["amp.kicad_sch"] : [];
    return { ok: true, files, summary: ["R1 placed", "R2 placed"], placed: [], changes: [], pins: "kept" };
  });
  // Touches the board only with apply, yet names the file either way, so applied is what tells a
  // trial from a real change. The summary counts the operations it was handed, so one operation
  // gives "1 done".
  changeBoard.mockImplementation(async ({ root, ops, apply }: PcbEditInput) => {
    if (apply) await append(root, "amp.kicad_pcb");
    return {
      ok: true,
      applied: apply,
      files: ["amp.kicad_pcb"],
      summary: [`${ops.length} done`],
      warnings: [],
      facts: ["DRC errors 1"],
      step: {
        ops: ops.map(({ op }) => ({ op, target: "" })),
        readback: true,
        drc: null,
        counts: { drc: [0, 1], open: [4, 2] },
      },
      ops,
    };
  });
  pcbGate.mockReturnValue(null);
  // Operations go through unparsed, so the tests can pass ones with little more than an op name.
  parsePcbOps.mockImplementation((ops) => ops as PcbOp[]);
});

/** A project with a board. */
async function ready(scene: Scene = {}): Promise<Stage> {
  // scene is spread last, so a test can replace any of these defaults or add to them, as two do
  // with kicadRunning.
  const made = await stage({ watch: false, script: waits, kicads: registerOf([kicadAt("/kicad/9.0.7")]), ...scene });
  const { hub, root } = made;
  writeFileSync(join(root, "amp.kicad_pcb"), BOARD);
  const { design } = await hub.design(made.projectId);
  // Describes the project folder unless another one is asked for. A draft has a folder of its own,
  // so at must be passed on and not replaced by root. With checks null there is nothing to count.
  const facts = async (_: string, at = root) => ({
    root: at,
    design,
    cli: null,
    board: null,
    netlist: null,
    checks: null,
  });
  const survey = async (projectId: string, at?: string) => ({ facts: await facts(projectId, at) });
  // Only these three members exist, and the cast hides that from the compiler. Hub code that
  // starts to call another method of Walk will fail here until it is added.
  vi.spyOn(hub, "walk").mockReturnValue({ facts, survey, forget: () => {} } as unknown as Walk);
  return made;
}

it("records a schematic edit as the chat's own version, the person's on the project's chain", async () => {
  const scene = await ready();
  const { hub, projectId } = scene;
  const place = [{ op: "place" }] as unknown as SchEditInput["ops"];
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  // Read after the send, so the filter below drops what creating the chat and starting its turn
  // recorded.
  const { seq } = hub.state;
  const done = await hub.editSchematic(projectId, { threadId, ops: place });
  // The time is on the StepRecorded event, beside the step and not in it, while the thread's state
  // holds both together. They are split here to match the event.
  const { at, ...step } = scene.thread(threadId).steps.at(-1)!;
  expect(done).toMatchObject({ ok: true, saved: step.commit.slice(0, 7) });
  expect(hub.ownSteps.get(threadId)?.has(step.commit)).toBe(true);
  // An edit without operations succeeds but must leave no trace: the list below has to match in
  // length, so an event from this call would break it.
  expect(await hub.editSchematic(projectId, { threadId, ops: [] })).toMatchObject({ ok: true, files: [] });
  // SessionBound is left out because it can come after seq was read and would spoil the exact
  // list. The order counts: the edit is announced before its step is recorded.
  expect(hub.events().filter((event) => event.seq > seq && event.type !== "SessionBound")).toMatchObject([
    { type: "DesignEdited", threadId, files: ["amp.kicad_sch"], summary: ["R1 placed", "R2 placed"] },
    { type: "StepRecorded", at, step },
  ]);

  // Without a chat the edit is the person's. It becomes the head of the project's chain, with the
  // summary lines joined by semicolons as its message.
  await hub.editSchematic(projectId, { threadId: null, ops: place });
  const history = hub.history(projectId);
  const head = (await history.head(projectChain(projectId)))!;
  expect(await history.commitInfo(head)).toMatchObject({ message: "vesk edit: R1 placed; R2 placed" });
  const plan = hub.createThread(projectId, { mode: "plan" });
  expect(await hub.editSchematic(projectId, { threadId: plan, ops: place })).toMatchObject({
    ok: false,
    error: expect.stringContaining("Plan chat"),
  });
  // Three of the four calls got here: the chat's edit, the empty one and the person's. The Plan
  // chat's was turned down before the pipeline ran, so nothing could have been written.
  expect(editSchematic).toHaveBeenCalledTimes(3);
});

it("keeps what the person saved during a step out of the agent's own restore", async () => {
  // Without KiCad, board and schematic can't be compared after it.
  vi.spyOn(console, "error").mockImplementation(() => {});
  const scene = await ready();
  const { hub, projectId, root } = scene;
  const place = [{ op: "place" }] as unknown as SchEditInput["ops"];
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  const edit = () => hub.editSchematic(projectId, { threadId, ops: place });
  const write = editSchematic.getMockImplementation()!;
  const through = editor.throughKicad;
  const save = (name: string) => writeFileSync(join(root, name), `saved ${Date.now()}`);

  await edit();
  // With nothing but the chat's own edit since the start, the restore goes through. This shows
  // that the refusals below come from the saves.
  expect(await hub.restoreOwn(threadId, "start")).toMatchObject({ ok: true });
  for (const saving of [
    // another file while KiCad checks the edit, and the same one while KiCad reloads the board
    () =>
      editSchematic.mockImplementationOnce(async (input) => {
        // The save comes before the edit's write and in a file the edit doesn't name, so looking
        // only at the edited files would miss it.
        save("b.kicad_sch");
        return write(input);
      }),
    () =>
      vi.spyOn(editor, "throughKicad").mockImplementationOnce(async (...args) => {
        // Here the edit has finished and the save replaces the very file it wrote. The path alone
        // can't tell the two changes apart.
        const outcome = await through(...args);
        save("amp.kicad_sch");
        return outcome;
      }),
  ]) {
    // Read before the saving is set up, so that it marks the state ahead of the mixed step. Where
    // ownStep gives nothing, the last recorded step is taken.
    const start = (await ownStep(hub, threadId)) ?? scene.thread(threadId).steps.at(-1)!.commit;
    saving();
    // The save doesn't make the edit fail, and a version is still recorded. Only going back over
    // it is refused, since that would throw away the person's work.
    expect(await edit()).toMatchObject({ ok: true, saved: expect.any(String) });
    expect(await hub.restoreOwn(threadId, start)).toMatchObject({
      ok: false,
      error: expect.stringContaining("something other than Vesk’s edits (a save in KiCad, say)"),
    });
  }
});

it("names the other chat whose change an agent's own restore would lose", async () => {
  const scene = await ready();
  const { hub, projectId } = scene;
  const place = [{ op: "place" }] as unknown as SchEditInput["ops"];
  const [own, other] = ["Supply", "Radio"].map((title) => hub.createThread(projectId, { title })) as [string, string];
  for (const threadId of [own, other]) await hub.send(threadId, "Go.");
  // The order matters: Radio's edit lies between the two of Supply, so taking Supply back to its
  // start would pass over it.
  for (const threadId of [own, other, own]) await hub.editSchematic(projectId, { threadId, ops: place });
  // The other chat's turn is over before the restore, so what stands in the way is its recorded
  // change and not a run in progress.
  hub.interrupt(other);
  await scene.turns(other, 1);
  expect(await hub.restoreOwn(own, "start")).toEqual({
    ok: false,
    error: "Not done: chat “Radio” changed the design after that version, and restoring would lose that.",
  });
});

it("asks KiCad what it has open only once the person's save during a step is recorded", async () => {
  const scene = await ready({ kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  // The person's save happens inside the pipeline, before it asks what is held. heldNow has to
  // record that save first and look for locks second.
  editSchematic.mockImplementation(async ({ heldNow }: SchEditInput) => {
    writeFileSync(join(root, "amp.kicad_pcb"), "saved");
    // The lock file appears only at the moment a step is recorded. If heldNow looked before that,
    // it would find nothing and the joined answer would be an empty string instead of
    // amp.kicad_sch.
    hub.subscribe((message) => {
      const recorded = message.kind === "event" && message.event.type === "StepRecorded";
      if (recorded) writeFileSync(join(root, "~amp.kicad_sch.lck"), "{}");
    });
    // The list of held files is returned as the error text because that reaches the caller, where
    // the test can read it.
    return { ok: false, error: (await heldNow!(["amp.kicad_sch"])).join() };
  });
  expect(await hub.editSchematic(projectId, { threadId, ops: [] })).toMatchObject({ error: "amp.kicad_sch" });
});

it("makes a staged change in the chat's draft", async () => {
  const scene = await ready();
  const { hub, projectId, root } = scene;
  // In review mode a change is staged: it goes into the chat's draft and leaves the project's
  // files as they are.
  const threadId = hub.createThread(projectId, { mode: "review" });
  const files = ["amp.kicad_sch", "amp.kicad_pcb"].map((name) => join(root, name));
  const before = files.map((file) => readFileSync(file, "utf8"));
  const place = [{ op: "place" }] as unknown as SchEditInput["ops"];
  expect(await hub.editSchematic(projectId, { threadId, sheet: "amp", ops: place })).toMatchObject({ ok: true });
  const classes = [{ op: "netclasses" }];
  expect(await hub.editPcb(projectId, { threadId, ops: classes, apply: true })).toMatchObject({ ok: true });
  expect(files.map((file) => readFileSync(file, "utf8"))).toEqual(before);
  // The draft keeps the operations themselves, in the order they were made, along with what each
  // kind needs besides: the sheet and placed parts for a schematic, the layout and targets for a
  // board.
  expect((await readDraftMeta(hub, threadId)).edits).toEqual([
    { kind: "sch", sheet: "amp", ops: place, placed: [] },
    { kind: "pcb", ops: classes, layout: { classes: [], layers: null }, targets: null },
  ]);
  expect(scene.events("PcbEdited")).toMatchObject([{ threadId, inDraft: true, readback: true }]);
  // The schematic edit went into the draft, so the project must not hear of a changed design.
  expect(scene.events("DesignEdited")).toEqual([]);

  // What the board lacks once it has followed a sheet is counted in the draft, too.
  const checks = { findings: [{ source: "unconnected" }], problems: [] };
  // Only a folder other than the project's has findings. Counts that aren't null therefore prove
  // that the draft was the one looked at.
  const facts = async (_: string, at: string) => ({ checks: at === root ? null : checks });
  vi.spyOn(hub, "walk").mockReturnValue({ facts } as unknown as Walk);
  // Now the schematic edit changes the board file, as when the board follows its sheet, and that
  // makes the hub count what is unconnected.
  editSchematic.mockImplementation(async ({ root }: SchEditInput) => {
    await append(root, "amp.kicad_pcb");
    return { ok: true, files: ["amp.kicad_pcb"], summary: [], placed: [], changes: [], pins: "kept" };
  });
  await hub.editSchematic(projectId, { threadId, ops: place });
  expect(scene.events("BoardChecked")).toMatchObject([{ counts: null }, { threadId, counts: { open: [1, 1] } }]);
});

it("records a board edit with what KiCad found, and starts the turn from the board that KiCad held", async () => {
  const scene = await ready();
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  // The version from the start of the turn, handed back below as the one that KiCad's board was
  // kept in.
  const base = scene.thread(threadId).steps[0]!.commit;
  // Runs the edit at once, with nothing held and no board from KiCad, and reports a reload. kept
  // is what the turn's base is expected to take over.
  vi.spyOn(editor, "throughKicad").mockImplementation(async (_hub, _projectId, held, run) => ({
    result: await run(held, async () => [], null),
    kicad: "Reloaded.",
    kept: base,
  }));
  const done = await hub.editPcb(projectId, { threadId, ops: [{ op: "move" }], apply: true });
  // KiCad's note comes after the pipeline's own line in the summary, and is also the one line in
  // keep.
  expect(done).toMatchObject({ ok: true, summary: ["1 done", "Reloaded."], keep: ["Reloaded."] });
  const { runningTurn, turns, steps } = scene.thread(threadId);
  // The turn starts from the kept version and counts only the new edit as its step, so the state
  // KiCad held isn't credited to the agent.
  expect(turns[runningTurn!]).toMatchObject({ base, steps: [steps.at(-1)!.commit] });
  expect(hub.ownSteps.get(threadId)?.has(steps.at(-1)!.commit)).toBe(true);
  const counts = { drc: [0, 1], open: [4, 2] };
  expect(scene.events("PcbEdited")).toMatchObject([
    { turnId: runningTurn, inDraft: false, kicad: "Reloaded.", counts },
  ]);

  expect(await hub.editPcb(projectId, { threadId, ops: [{ op: "move" }], apply: false })).toMatchObject({
    ok: true,
    applied: false,
  });
  // An operation that can't be parsed comes back as an answer the agent can act on, with "Not
  // done: " put in front, and not as a rejected promise.
  parsePcbOps.mockImplementation(() => {
    throw new Error("operation 1 (move): ref is missing.");
  });
  expect(await hub.editPcb(projectId, { threadId, ops: [{ op: "move" }], apply: true })).toEqual({
    ok: false,
    error: "Not done: operation 1 (move): ref is missing.",
  });
  // Still one event after the trial and the refused call: only an applied edit is announced.
  expect(scene.events("PcbEdited")).toHaveLength(1);
  // An unknown chat is a mistake of the caller, so this one rejects where the others answer with
  // ok false.
  await expect(hub.editPcb(projectId, { threadId: "nobody", ops: [], apply: true })).rejects.toThrow("Chat not found.");
});

it("refuses net classes while KiCad has the project open, and lets the edits after them go on", async () => {
  const scene = await ready({ kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  // This lock file beside the project file is how the hub sees that KiCad has the project open. It
  // stays there for the whole test.
  writeFileSync(join(root, "~amp.kicad_pro.lck"), "{}");
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  const edit = (op: string) => hub.editPcb(projectId, { threadId, ops: [{ op }], apply: true });
  expect(await edit("netclasses")).toEqual({
    ok: false,
    error: "Not done: KiCad has the project open. Close it in KiCad, then apply net classes.",
  });
  // The refused call leaves no draft folder behind, and the move below goes through although the
  // lock is still there.
  expect(existsSync(draftDir(hub, threadId))).toBe(false);
  expect(await edit("move")).toMatchObject({ ok: true, saved: expect.any(String) });
});

it("has the router draw a step on the board that the earlier operations leave, until the person stops it", async () => {
  const scene = await ready();
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  // Stands for a whole search by the router. It never reaches changeBoard itself; the operations
  // that the router found take its place.
  const call = { op: "route_step", nets: ["A", "B"] };
  const route = () => hub.editPcb(projectId, { threadId, ops: [{ op: "move" }, call], apply: true });

  const notes = ["route_step nets: 1 of 2 drawn.", "Not drawn: B."];
  const drawn = [{ op: "track" }, { op: "via" }] as PcbOp[];
  drawRouteStep.mockResolvedValueOnce({ ok: true, ops: drawn, notes, nets: call.nets });
  expect(await route()).toMatchObject({ ok: true, keep: notes });
  // The router gets only what comes before its step, here the move, so it draws around the part's
  // new place.
  expect(drawRouteStep).toHaveBeenCalledWith(expect.objectContaining({ ops: [{ op: "move" }] }), call);
  // The found track and via stand where route_step stood, after the move: three operations in all.
  // The nets travel along as routed.
  expect(changeBoard.mock.lastCall![0]).toMatchObject({ ops: [{ op: "move" }, ...drawn], routed: ["A", "B"] });

  // the other operations don't wait for it
  drawRouteStep.mockResolvedValue({ ok: true, ops: [], notes: ["route_step nets drew nothing.", "Not drawn: B."] });
  expect(await route()).toMatchObject({ ok: true, keep: ["route_step nets drew nothing.", "Not drawn: B."] });
  // With nothing drawn the step simply drops out, and the move is made alone.
  expect(changeBoard.mock.lastCall![0].ops).toEqual([{ op: "move" }]);
  // Here the step was the only operation, so dropping it leaves nothing to do. The call is
  // refused, with the router's notes joined into the reason.
  expect(await hub.editPcb(projectId, { threadId, ops: [call], apply: true })).toEqual({
    ok: false,
    error: "Not done: route_step nets drew nothing. Not drawn: B.",
  });

  // copper that was to be drawn again stays where it can't be
  const redraw = [{ op: "remove_copper", net: "B" }, call] as PcbOp[];
  // failed makes the difference: the first call must not remove copper of B when no new copper can
  // replace it. The second gets the standing answer without failed, and the removal goes on.
  drawRouteStep.mockResolvedValueOnce({ ok: true, ops: [], notes: ["route_step nets drew nothing."], failed: true });
  expect(await hub.editPcb(projectId, { threadId, ops: redraw, apply: true })).toMatchObject({ ok: false });
  expect(await hub.editPcb(projectId, { threadId, ops: redraw, apply: true })).toMatchObject({ ok: true });

  drawRouteStep.mockImplementationOnce(
    ({ signal }) =>
      new Promise((resolve) => {
        // The listener is added before the interrupt; the other way round the signal could fire
        // unheard and the promise would never settle.
        signal!.addEventListener("abort", () => resolve({ ok: false, error: "Not done: the run was stopped." }));
        hub.interrupt(threadId);
      }),
  );
  expect(await route()).toEqual({ ok: false, error: "Not done: the run was stopped." });
  // A stopped search must be taken off the hub's list as well.
  expect(hub.searches.size).toBe(0);
});

it("has the router draw on the board as KiCad holds it, and refuses what it found once the person went on there", async () => {
  const { hub, projectId } = await ready();
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  // A mock of its own, so the test can later switch whether KiCad still holds the board that was
  // read.
  const holds = vi.fn(async () => true);
  const board = { read: async () => ({ text: BOARD, expect: "", unsaved: false }), keep: async () => null, holds };
  vi.spyOn(editor, "throughKicad").mockImplementation(async (_hub, _projectId, held, run) => ({
    result: await run(held, async () => [], board),
    kicad: null,
    kept: null,
  }));
  drawRouteStep.mockResolvedValue({ ok: true, ops: [{ op: "track" }] as PcbOp[], notes: [] });
  const route = () => hub.editPcb(projectId, { threadId, ops: [{ op: "route_step", nets: ["A"] }], apply: true });
  expect(await route()).toMatchObject({ ok: true });
  // The router and the change must work on the very same board, or the tracks would be drawn for
  // one state and put into another.
  expect([drawRouteStep, changeBoard].map((each) => each.mock.lastCall![0].board)).toEqual([board, board]);
  // The person has changed the board since it was read. The found tracks may no longer fit, so the
  // edit stops before changeBoard, whose count stays at one.
  holds.mockResolvedValue(false);
  expect(await route()).toMatchObject({ ok: false, error: expect.stringContaining("the board changed in KiCad") });
  expect(changeBoard).toHaveBeenCalledTimes(1);
});

it("makes a KiCad project where there is none, and a plain step of it", async () => {
  const scene = await ready();
  const { hub, projectId, root } = scene;
  const threadId = hub.createThread(projectId);
  // The name is blank on purpose: the project made below is called amp all the same.
  const create = () => hub.createProject(projectId, threadId, { name: " " });
  await expect(create()).rejects.toThrow("This folder already has a KiCad project (amp.kicad_pro).");
  // Takes away everything that stage and ready put there, so the folder counts as one without a
  // KiCad project.
  for (const name of ["amp.kicad_pro", "amp.kicad_sch", "amp.kicad_pcb"]) rmSync(join(root, name));
  makeNewProject.mockImplementation(async ({ name, title }) => ({
    name,
    title,
    format: 9,
    layers: 2,
    files: [{ path: `${name}.kicad_pro`, data: "{}" }],
    checkedWith: [],
  }));
  await hub.send(threadId, "Go.");
  // Only the next permission is refused. The files must not be there after it, so the question has
  // to come before the writing; the create after that asks the real mayWrite.
  vi.spyOn(gate, "mayWrite").mockResolvedValueOnce("Not done: the run was stopped.");
  await expect(create()).rejects.toThrow("Not done: the run was stopped.");
  expect(existsSync(join(root, "amp.kicad_pro"))).toBe(false);
  await create();
  expect(makeNewProject).toHaveBeenCalledWith(expect.objectContaining({ name: "amp", title: "amp" }));
  expect(existsSync(join(root, "amp.kicad_pro"))).toBe(true);
  expect(scene.events("DesignEdited")).toMatchObject([
    { summary: ["new project amp.kicad_pro (KiCad 9 format, 2 copper layers)"] },
  ]);
  // All the new files together make one step, so the person can take the project back in one go.
  expect(scene.thread(threadId).steps).toHaveLength(1);
  // The agent must not take the whole project away; the person may.
  expect(await hub.restoreOwn(threadId, "start")).toMatchObject({
    ok: false,
    error: expect.stringContaining("the KiCad project was made after that"),
  });
  expect(existsSync(join(root, "amp.kicad_pro"))).toBe(true);
});
