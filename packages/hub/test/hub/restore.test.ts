import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { PartialWriteError, writeFiles } from "@gavrovesk/hub/design/write";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore/types";
import * as editor from "@gavrovesk/hub/hub/held/editor";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import { observe } from "@gavrovesk/hub/hub/projects";
import { changeFrom } from "@gavrovesk/hub/hub/restore";
import { ownStep } from "@gavrovesk/hub/hub/steps";
import { keepTargets } from "@gavrovesk/hub/hub/targets";
import type { Walk } from "@gavrovesk/hub/layout/walk";
import { clockTime } from "@gavrovesk/protocol/clock";
import { isTakenBack, originsOf, turnPlace, undoneBy } from "@gavrovesk/protocol/documents";
import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import { afterEach, expect, it, vi } from "vitest";
import { fullLog, refusal, type Scene, type Stage, sheetOf, stage } from "./stage.js";

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

vi.mock(import("@gavrovesk/hub/design/write"), async (original) => {
  const real = await original();
  return { ...real, writeFiles: vi.fn(real.writeFiles) };
});

const waits: Scene = { watch: false, script: { turns: [[{ hang: "polite" }]] } };

const put = (scene: Stage, files: Record<string, string | null>) => {
  for (const [path, text] of Object.entries(files))
    if (text === null) rmSync(join(scene.root, path));
    else writeFileSync(join(scene.root, path), text);
};

/** Every design file of a folder with its text. */
const design = (root: string) =>
  Object.fromEntries(
    readdirSync(root)
      .filter((name) => /\.kicad_\w+$/.test(name))
      .map((name) => [name, readFileSync(join(root, name), "utf8")]),
  );

/** A project whose design was changed once, outside any chat. */
async function changedOnce(scene: Stage) {
  const { hub, projectId } = scene;
  put(scene, {
    "b.kicad_sch": '(kicad_sch (property "Sim.Library" "amp.lib"))',
    "amp.kicad_pcb": '1 (model "part.wrl") (model "U1.STEP")',
  });
  const first = await hub.createCheckpoint(projectId, "first");
  const before = design(scene.root);
  put(scene, { "b.kicad_sch": null, "c.kicad_sch": sheetOf("2"), "amp.kicad_pcb": "2" });
  const second = await hub.createCheckpoint(projectId, " ");
  return { first: first.commit, second: second.commit, before, after: design(scene.root) };
}

/** One file of the next write is written when the disk fails for good. */
function writeHalf(): void {
  const write = vi.mocked(writeFiles).getMockImplementation()!;
  vi.mocked(writeFiles).mockImplementationOnce(async (root, files) => {
    await write(root, files.slice(0, 1));
    throw new PartialWriteError(new Error("no disk"), [files[0]!.path]);
  });
}

it("restores a version to the byte, and takes the restore back", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const { first, second, before, after } = await changedOnce(scene);
  expect(hub.state.projects[projectId]!.checkpoints.map(({ name }) => name)).toEqual(["first", "Checkpoint"]);

  const restored = await hub.restore(projectId, first);
  expect(restored).toMatchObject({ ok: true, before: second });
  expect(design(root)).toEqual(before);
  if (!restored.ok || !restored.after) throw new Error("Not restored.");
  expect(scene.events("DesignRestored")).toMatchObject([
    { to: first, toAt: expect.any(Number), before: second, after: restored.after, undo: false, threadId: null },
  ]);
  expect(await hub.restore(projectId, first)).toEqual({
    ok: true,
    files: [],
    before: restored.after,
    after: restored.after,
  });
  expect(scene.events("DesignRestored")).toHaveLength(1);

  // What else changed since stays; a file of the restore that changed since is not lost.
  put(scene, { "amp.kicad_sch": sheetOf("later") });
  expect(await changeFrom(hub, projectId, second)).toBe(restored.after);
  expect(await hub.restore(projectId, second, { undo: true })).toMatchObject({ ok: true });
  expect(design(root)).toEqual({ ...after, "amp.kicad_sch": sheetOf("later") });
  expect(scene.events("DesignRestored").at(-1)).toMatchObject({ undo: true, undid: restored.after });
  put(scene, { "amp.kicad_pcb": "saved since", "c.kicad_sch": sheetOf("saved since") });
  await expect(hub.restore(projectId, restored.after, { after: second })).rejects.toThrow(
    "Not redone. Changed since: amp.kicad_pcb and c.kicad_sch",
  );
});

it("takes a footprint library away with its entry in the table, and leaves one empty that is still listed", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const version = async (files: Record<string, string | null>) => {
    put(scene, files);
    return (await hub.createCheckpoint(projectId, "")).commit;
  };
  const library = join(root, "own.pretty");
  const none = await version({ "amp.kicad_sch": sheetOf("1") });
  mkdirSync(library);
  const empty = await version({ "fp-lib-table": "own" });
  await version({ "own.pretty/R.kicad_mod": "R" });
  await hub.restore(projectId, empty);
  expect(readdirSync(library)).toEqual([]);
  await version({ "own.pretty/R.kicad_mod": "R" });
  await hub.restore(projectId, none);
  expect(existsSync(library)).toBe(false);
});

it("puts the impedance targets back with the net classes of an older version, and brings them back with the rest", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const file = join(root, ".gavrovesk/impedance.json");
  const classes = () => (existsSync(file) ? JSON.parse(readFileSync(file, "utf8")).targets[0].class : null);
  const version = async (files: Record<string, string>) => {
    put(scene, files);
    return (await hub.createCheckpoint(projectId, "")).commit;
  };
  const first = await version({ "amp.kicad_pro": "{}" });
  const second = await version({ "amp.kicad_pro": '{"a": 1}' });
  const is = '{ "targets": [{ "class": "usb" }] }';
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, is);
  await keepTargets(hub, projectId, second, { was: null, is });
  const applied = { type: "DesignApplied", projectId, source: {} as never, label: "", summary: [] } as const;
  hub.commit({ ...applied, files: ["amp.kicad_pro"], before: first, after: second });
  const third = await version({ "amp.kicad_sch": sheetOf("3") });
  await version({ "amp.kicad_sch": sheetOf("4") });

  await hub.restore(projectId, third);
  expect(classes()).toBe("usb");
  const restored = await hub.restore(projectId, first);
  expect(classes()).toBeNull();
  if (!restored.ok) throw new Error("Not restored.");
  await hub.restore(projectId, restored.before!, { after: restored.after!, undo: true });
  expect(classes()).toBe("usb");
  await hub.restore(projectId, first);
  await hub.restore(projectId, third);
  expect(classes()).toBe("usb");
});

it("tells a version from just after an Undo from those before it, though git counts in seconds", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const { first, second } = await changedOnce(scene);
  await hub.restore(projectId, first, { after: second, undo: true });
  const { at } = scene.events("DesignRestored")[0]!;
  vi.stubEnv("GIT_COMMITTER_DATE", `@${Math.floor(at / 1000)} +0000`);
  const chats = await hub.history(projectId).capture(hub.createThread(projectId), null);
  put(scene, { "later.kicad_sch": sheetOf("1") });
  const later = await hub.createCheckpoint(projectId, "later");
  vi.unstubAllEnvs();
  for (const { commit } of [chats!, later]) {
    put(scene, { "later.kicad_sch": sheetOf("2") });
    await hub.restore(projectId, commit);
    expect(scene.events("DesignRestored").at(-1)).toMatchObject({ to: commit, toAt: at });
  }
});

it("tells what was undone and done again since the computer's clock was set back, and shows what that says", async () => {
  const scene = await stage(waits);
  const { projectId, root } = scene;
  const threadId = scene.hub.createThread(projectId);
  put(scene, { "amp.kicad_pro": "{}" });
  await scene.hub.send(threadId, "Go.");
  await scene.hub.writers.noting(threadId, root, () => writeFiles(root, [{ path: "amp.kicad_pro", data: '{"a":1}' }]));
  await ownStep(scene.hub, threadId);
  scene.hub.interrupt(threadId);
  await scene.turns(threadId, 1);
  const isThere = () => {
    const chat = scene.thread(threadId);
    const { turnId, at } = chat.items.find((item) => item.kind === "turn-end")!;
    return turnPlace(scene.hub.state.projects[projectId]!, chat, turnId, at)!.place === "in-place";
  };

  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 86_400_000 });
  const [turn] = Object.values(scene.thread(threadId).turns);
  const undo = () => scene.hub.restore(projectId, turn!.base!, { after: turn!.steps.at(-1)!, undo: true, threadId });
  const undone = await undo();
  expect([undone, isThere()]).toMatchObject([{ ok: true, files: [{ path: "amp.kicad_pro" }] }, false]);
  const { hub } = scene;
  expect(clockTime(hub.state.projects[projectId]!.restores[0]!.at, hub.state.lags)).toBe(Date.now());

  const later = () => vi.setSystemTime(Date.now() + 5000);
  later();
  await scene.restart();
  const { before, after } = scene.hub.state.projects[projectId]!.restores[0]!;
  await scene.hub.restore(projectId, before!, { after: after!, threadId });
  expect(isThere()).toBe(true);
  // An older version takes with it what it didn't have, and that had been made before the clock was set back.
  later();
  put(scene, { "b.kicad_sch": "(kicad_sch)" });
  const { commit } = await scene.hub.createCheckpoint(projectId, "both");
  later();
  await undo();
  expect([design(root)["amp.kicad_pro"], isThere()]).toEqual(["{}", false]);
  later();
  await scene.hub.restore(projectId, commit);
  expect([design(root)["amp.kicad_pro"], isThere()]).toEqual(['{"a":1}', true]);
  const times = scene.hub.events().map(({ at }) => at);
  expect(times).toEqual(times.toSorted((a, b) => a - b));
});

it("tells what a restored version has of each reply that was at work when it was recorded", async () => {
  const scene = await stage(waits);
  const { hub, projectId, root } = scene;
  const chats = [hub.createThread(projectId), hub.createThread(projectId)];
  for (const threadId of chats) await hub.send(threadId, "Go.");
  const versions: string[] = [];
  for (const path of ["0 a", "1 a", "0 b", "1 b"].map((name) => `${name}.kicad_sch`)) {
    const threadId = chats[Number(path[0])]!;
    await hub.writers.noting(threadId, root, () => writeFiles(root, [{ path, data: path }]));
    await ownStep(hub, threadId);
    versions.push(scene.thread(threadId).steps.at(-1)!.commit);
    if (path.startsWith("1 a")) versions.push((await hub.createCheckpoint(projectId, "")).commit);
  }
  for (const threadId of chats) {
    hub.interrupt(threadId);
    await scene.turns(threadId, 1);
  }
  for (const version of versions) {
    await hub.restore(projectId, version);
    const there = Object.keys(design(root));
    const [held, told] = [[], []] as [number[], number[]];
    for (const [i, threadId] of chats.entries()) {
      const chat = scene.thread(threadId);
      const { turnId, at } = chat.items.find((item) => item.kind === "turn-end")!;
      const { place, part } = turnPlace(hub.state.projects[projectId]!, chat, turnId, at)!;
      told.push(place === "in-place" ? 2 : part ? 1 : 0);
      held.push(there.filter((path) => path.startsWith(`${i}`)).length);
    }
    expect(told, there.join()).toEqual(held);
  }
});

it.each([false, true])(
  "tells a restore that the log had no room for, and what was edited since (%s)",
  async (edited) => {
    const scene = await stage({ watch: false });
    const { hub, projectId, root } = scene;
    const { first, second, before } = await changedOnce(scene);
    const full = fullLog(scene);
    await expect(hub.restore(projectId, first)).rejects.toThrow(
      "Files were restored, but the result could not be recorded",
    );
    expect(design(root)).toEqual(before);
    full.end();
    const later: Record<string, string> = edited ? { "amp.kicad_pcb": "later" } : {};
    put(scene, later);
    observe(hub, projectId, 0);
    await expect.poll(() => readdirSync(hub.restoresRoot)).toEqual([]);
    expect(design(root)).toEqual({ ...before, ...later });
    const files = ["amp.kicad_pcb", "b.kicad_sch", "c.kicad_sch"].map((path) => ({ path }));
    expect(scene.events("DesignRestored")).toMatchObject([{ to: first, before: second, files }]);
    expect(scene.events("ChangeCutOff")).toEqual([]);
    const outside = () => hub.state.projects[projectId]!.outside ?? [];
    await expect.poll(outside).toMatchObject(edited ? [{ files: ["amp.kicad_pcb"] }] : []);
  },
);

it("tells an earlier restore that the log had no room for before the next one", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const { first, second, after } = await changedOnce(scene);
  const full = fullLog(scene);
  await expect(hub.restore(projectId, first)).rejects.toThrow("could not be recorded");
  full.end();
  expect(await hub.restore(projectId, second)).toMatchObject({ ok: true });
  expect(design(root)).toEqual(after);
  expect(scene.events("DesignRestored")).toMatchObject([{ to: first, before: second }, { to: second }]);
});

it("says that a restore failed halfway, not that the log had no room for it, and takes the half back", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const { first, after } = await changedOnce(scene);
  const full = fullLog(scene);
  writeHalf();
  await expect(hub.restore(projectId, first)).rejects.toThrow("could not be reverted: amp.kicad_pcb");
  expect(design(root)).not.toEqual(after);
  expect(full.end().at(-1)).toContain("(disk full)");
  observe(hub, projectId, 0);
  await expect.poll(() => readdirSync(hub.restoresRoot)).toEqual([]);
  expect(design(root)).toEqual(after);
  expect(scene.events("DesignRestored")).toEqual([]);
});

it("counts what is saved while a restore is recorded for nobody's but the person's", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const { first, before, after } = await changedOnce(scene);
  const history = hub.history(projectId);
  const capture = history.capture.bind(history);
  const recording = vi.spyOn(history, "capture").mockImplementation(async (...args) => {
    if (args[2]?.startsWith("restore to")) put(scene, { "amp.kicad_pcb": "saved" });
    return capture(...args);
  });
  const restored = await hub.restore(projectId, first);
  recording.mockRestore();
  if (!restored.ok) throw new Error();
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  const [theirs] = hub.state.projects[projectId]!.outside!;
  expect(theirs).toMatchObject({ before: restored.after, files: ["amp.kicad_pcb"] });
  const undo = ({ before, after }: { before?: string | null; after?: string | null }) =>
    hub.restore(projectId, before!, { after: after!, undo: true });
  await expect(undo(restored)).rejects.toThrow("Changed since: amp.kicad_pcb (by you)");
  expect(await undo(theirs!)).toMatchObject({ ok: true, files: [{ path: "amp.kicad_pcb" }] });
  expect(design(root)).toEqual(before);
  expect(await undo(restored)).toMatchObject({ ok: true });
  expect(design(root)).toEqual(after);
});

it("takes a change for undone that somebody has taken back since, and brings it back once that is undone, too", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const applied = { type: "DesignApplied", projectId, files: ["amp.kicad_pro"], label: "", summary: [] } as const;
  const source = { kind: "tuning" } as never;
  const versions: string[] = [];
  for (const text of ['{"a": 1}', '{"a": 2}', '{"a": 1, "b": 1}']) {
    put(scene, { "amp.kicad_pro": text });
    const { commit: after } = await hub.createCheckpoint(projectId, text);
    const before = versions.at(-1);
    if (before) hub.commit({ ...applied, source, before, after });
    versions.push(after);
  }
  const [first, second, third] = versions as [string, string, string];
  const settings = () => JSON.parse(design(root)["amp.kicad_pro"]!);
  const undo = (before: string, after: string) => hub.restore(projectId, before, { after, undo: true });
  const redo = () => undoneBy(hub.state.projects[projectId]!, first, second)?.redo;

  expect(await undo(first, second)).toMatchObject({ ok: true, files: [] });
  expect(settings()).toEqual({ a: 1, b: 1 });
  expect(redo()).toBeNull();
  await undo(second, third);
  expect(settings()).toEqual({ a: 1 });
  const doAgain = async () => {
    const { commit, after } = redo()!;
    await hub.restore(projectId, commit, { after: after! });
    expect(redo()).toBeUndefined();
  };
  await doAgain();
  expect(settings()).toEqual({ a: 2 });
  await undo(first, second);
  expect(settings()).toEqual({ a: 1 });
  await doAgain();
  expect(settings()).toEqual({ a: 2 });

  // The Redo finds it done again by somebody else, whose it stays: it goes with their Undo.
  await undo(first, second);
  const { commit: before } = await hub.createCheckpoint(projectId, "");
  put(scene, { "amp.kicad_pro": '{"a": 2}' });
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  hub.commit({ ...applied, source, before, after });
  expect(await hub.restore(projectId, redo()!.commit, { after: redo()!.after! })).toMatchObject({ files: [] });
  expect(redo()).toBeNull();
  await undo(before, after);
  expect(settings()).toEqual({ a: 1 });
  await doAgain();
  expect(settings()).toEqual({ a: 2 });
});

it("tells what an Undo does out of order, and offers none that would find nothing left", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const settings = () => JSON.parse(design(root)["amp.kicad_pro"]!);
  const made: Record<string, { before: string; after: string }> = {};
  let second = Math.floor(Date.now() / 1000);
  vi.useFakeTimers({ toFake: ["Date"] });
  const later = () => {
    second += 5;
    vi.setSystemTime(second * 1000);
    vi.stubEnv("GIT_COMMITTER_DATE", `@${second} +0000`);
  };
  const apply = async (key: string) => {
    later();
    const { commit: before } = await hub.createCheckpoint(projectId, "");
    put(scene, { "amp.kicad_pro": JSON.stringify({ ...settings(), [key]: 1 }) });
    const { commit: after } = await hub.createCheckpoint(projectId, "");
    made[key] = { before, after };
    const applied = { label: key, files: ["amp.kicad_pro"], summary: [], source: { kind: "tuning" } as never };
    later();
    hub.commit({ type: "DesignApplied", projectId, ...applied, before, after });
  };
  /** Answers its way back; what is told of the changes is what the file has. */
  const restore = async (to: string, after?: string | null) => {
    later();
    const restored = await hub.restore(projectId, to, after ? { after, undo: true } : {});
    const project = hub.state.projects[projectId]!;
    const told = project.applies!.filter(({ before, after, at }) => !undoneBy(project, before!, after!, at));
    expect(told.map(({ label }) => label)).toEqual(Object.keys(settings()).sort());
    const record = project.restores.at(-1)!;
    const isOffered = () => {
      const project = hub.state.projects[projectId]!;
      return !isTakenBack(project, originsOf(project, hub.state.threads), record);
    };
    if (!restored.ok) throw new Error("Not restored.");
    return { files: restored.files.length, isOffered, undo: () => restore(restored.before!, restored.after) };
  };
  const undo = (key: string) => restore(made[key]!.before, made[key]!.after);

  await apply("a");
  await apply("b");
  const first = await restore(made.a!.before);
  await apply("c");
  const second_ = await restore(made.b!.before);
  expect(settings()).toEqual({ a: 1 });
  await first.undo();
  expect([first.isOffered(), second_.isOffered()]).toEqual([false, true]);
  await second_.undo();
  expect(settings()).toEqual({ a: 1, b: 1, c: 1 });

  const all = await restore(made.a!.before);
  await all.undo();
  for (const key of ["c", "a", "b"]) await undo(key);
  expect(all.isOffered()).toBe(false);
  expect((await all.undo()).files).toBe(0);
});

it("tells that a save has taken an Undo back, as by an editor that still had the file as before", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const saveAs = async (file: string, text: string) => {
    put(scene, { [file]: text });
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
    return hub.state.projects[projectId]!.outside?.at(-1);
  };
  const save = (settings: object) => saveAs("amp.kicad_pro", JSON.stringify(settings));
  await save({ a: 0, b: 0 });
  const { before, after } = (await save({ a: 1, b: 0 }))!;
  const undone = await hub.restore(projectId, before, { undo: true, after });
  if (!undone.ok) throw new Error("Not undone.");
  expect(await save({ a: 0, b: 1 })).not.toHaveProperty("tookBack");
  expect(await save({ a: 1, b: 1 })).toMatchObject({ before: undone.after, tookBack: [undone.after] });

  // KiCad completes the settings that it saves.
  const bare = (await save({ a: 1 }))!;
  await save({ a: 1, b: 0 });
  expect(await hub.restore(projectId, bare.after)).toMatchObject({ ok: true, files: [{ path: "amp.kicad_pro" }] });
  expect(await save({ a: 2, b: 0 })).not.toHaveProperty("tookBack");

  // A newer one writes the whole board anew.
  const board = (version: number, units = "") =>
    saveAs("amp.kicad_pcb", `(kicad_pcb (version ${version}) (footprint "R" (uuid "r")${units}))`);
  const older = (await board(20241229))!;
  await board(20260206, " (units)");
  expect(await hub.restore(projectId, older.after)).toMatchObject({ ok: true, files: [{ path: "amp.kicad_pcb" }] });
  expect(await board(20260206, " (units)")).not.toHaveProperty("tookBack");

  // KiCad's first save drops a footprint's hidden texts, whatever else it is for.
  const moved = (x: number, hidden = "") => board(20260206, ` (at ${x} 0)${hidden}`);
  const hiding = (await moved(1, ' (fp_text user "R" (hide yes))'))!;
  await moved(2);
  expect(await hub.restore(projectId, hiding.after)).toMatchObject({ ok: true });
  expect(await moved(3)).not.toHaveProperty("tookBack");
  await hub.restore(projectId, hiding.after);
  expect(await moved(3)).toHaveProperty("tookBack");
});

it("tells whose changes a save has taken back, as by an editor that had the board open since before them", async () => {
  const scene = await stage(waits);
  const { hub, projectId, root } = scene;
  const board = (at: number, more = "") =>
    `(kicad_pcb (version 20241229) (footprint "R" (layer "F.Cu") (uuid "r") (at ${at} 0))${more})`;
  /** A newer KiCad writes every item anew. */
  const inNewer = (saved: string) => saved.replace("20241229", "20260206").replace(/\(uuid "\w"\)/g, "$& (units)");
  const text = '(gr_text "Rev D" (at 0 0) (layer "F.SilkS") (uuid "t"))';
  put(scene, { "amp.kicad_pcb": board(1) });
  const stepTo = async (data: string) => {
    const threadId = hub.createThread(projectId);
    await hub.send(threadId, "Go.");
    await hub.writers.noting(threadId, root, () => writeFiles(root, [{ path: "amp.kicad_pcb", data }]));
    await ownStep(hub, threadId);
    hub.interrupt(threadId);
    await scene.turns(threadId, 1);
    return scene.thread(threadId).steps.at(-1)!.commit;
  };
  const moved = await stepTo(board(2));
  const added = await stepTo(board(2, '(gr_text "A" (at 5 5) (layer "F.SilkS") (uuid "a"))'));
  const save = async (saved: string) => {
    put(scene, { "amp.kicad_pcb": saved });
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
    return hub.state.projects[projectId]!.outside?.at(-1);
  };
  expect(await save(board(3, text))).toMatchObject({ tookBack: [added] });
  expect(await save(inNewer(board(1, text)))).toMatchObject({ tookBack: [added, moved] });
});

it("names the part that keeps a change from being undone, not only its file, nor a wire that KiCad has joined", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const versions: string[] = [];
  // As KiCad writes it.
  const wire = (id: string, from: number, to: number) =>
    `\n\t(wire\n\t\t(pts\n\t\t\t(xy ${from} 0) (xy ${to} 0)\n\t\t)\n\t\t(uuid "${id}")\n\t)`;
  for (const [at, wires] of Object.entries({
    "1 0 0": wire("w", 0, 4),
    "2 0 0": wire("w", 0, 5) + wire("x", 5, 9),
    "3 0 0": wire("w", 0, 9),
  })) {
    const part = `(symbol (lib_id "R") (uuid "r") (property "Reference" "R2" (at ${at})))`;
    put(scene, { "amp.kicad_sch": `(kicad_sch (version 20250114) (uuid "s") (lib_symbols)${wires}\n\t${part}\n)` });
    versions.push((await hub.createCheckpoint(projectId, at)).commit);
  }
  const [first, after] = versions as [string, string];
  await expect(hub.restore(projectId, first, { after, undo: true })).rejects.toThrow(
    /^Not undone\. Changed since: amp\.kicad_sch \(R2[;)]/,
  );
  // Without that KiCad nobody can tell what else was changed.
  const part = '(symbol (lib_id "R") (dnp no) (uuid "r") (property "Reference" "R2") (property "Value" "2k"))';
  put(scene, { "amp.kicad_sch": `(kicad_sch (version 20260306) (uuid "s") (lib_symbols) ${part})` });
  await expect(hub.restore(projectId, first, { after, undo: true })).rejects.toThrow(
    "Not undone. Changed since: amp.kicad_sch (saved by a newer KiCad)",
  );
});

it("takes a newer KiCad's save back, without that KiCad, where only a value was undone since", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const save = async (value: string, isNewer = false) => {
    const [version, more] = isNewer ? [20260306, " (units)"] : [20250114, ""];
    const part = (id: string, value: string) =>
      `(symbol (lib_id "R")${more} (uuid "${id}") (property "Reference" "R") (property "Value" "${value}"${more}))`;
    const sheet = `(kicad_sch (version ${version}) (uuid "s") (lib_symbols) ${part("a", value)} ${part("b", "5k")})`;
    put(scene, { "amp.kicad_sch": sheet });
    return { sheet, commit: (await hub.createCheckpoint(projectId, value)).commit };
  };
  const [first, chats, newer] = [await save("1k"), await save("2k"), await save("2k", true)];
  const undo = (to: string, after: string) => hub.restore(projectId, to, { after, undo: true });
  expect(await undo(first.commit, chats.commit)).toMatchObject({ ok: true });
  expect(await undo(chats.commit, newer.commit)).toMatchObject({ ok: true });
  expect(readFileSync(join(root, "amp.kicad_sch"), "utf8")).toBe(first.sheet);
});

it("names the net class that keeps a change from being undone, and leaves it when the rest is", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const versions: string[] = [];
  for (const [width, via, of] of [
    [0.2, 0.6, null],
    [0.4, 0.6, "CLK"],
    [0.4, 0.8, "CLK"],
  ]) {
    const classes = [
      { name: "CLK", track_width: width, via_diameter: via },
      { name: "PWR", track_width: width },
    ];
    const netclass_assignments = { CLK1: of, VCC: of && "PWR" };
    put(scene, { "amp.kicad_pro": JSON.stringify({ net_settings: { classes, netclass_assignments } }) });
    versions.push((await hub.createCheckpoint(projectId, "")).commit);
  }
  const undo = (partly: boolean) => hub.restore(projectId, versions[0]!, { after: versions[1]!, undo: true, partly });
  await expect(undo(false)).rejects.toMatchObject({
    code: "partly",
    message: expect.stringMatching(/^Not undone\. Changed since: amp\.kicad_pro \(net class CLK/),
  });
  expect(await undo(true)).toMatchObject({ ok: true, items: ["net class CLK"] });
  expect(JSON.parse(readFileSync(join(scene.root, "amp.kicad_pro"), "utf8")).net_settings).toEqual({
    classes: [
      { name: "CLK", track_width: 0.4, via_diameter: 0.8 },
      { name: "PWR", track_width: 0.2 },
    ],
    netclass_assignments: { CLK1: "CLK", VCC: null },
  });
});

it("tells who changed what of a large sheet since, though not at once", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const files = ["amp.kicad_sch"];
  const part = (value: number, i: number) =>
    `(symbol (lib_id "R") (uuid "r${i}") (property "Reference" "R${i}") (property "Value" "${value}"))`;
  const told = {
    type: "DesignApplied",
    projectId,
    source: { kind: "tune", id: "A" },
    label: "",
    summary: [],
    files,
  } as const;
  const versions: string[] = [];
  for (const values of [
    [1, 1],
    [2, 2],
    [3, 2],
    [3, 3],
  ]) {
    const text = `(text "${"x".repeat(1 << 20)}" (uuid "t"))`;
    put(scene, {
      "amp.kicad_sch": `(kicad_sch (version 20250114) (uuid "s") (lib_symbols) ${text} ${values.map(part)})`,
    });
    const { commit } = await hub.createCheckpoint(projectId, "");
    versions.push(commit);
    if (versions.length > 2) hub.commit({ ...told, before: versions.at(-2)!, after: commit });
  }
  const [to, after] = versions as [string, string];
  await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow(
    refusal("Not undone. Changed since: amp.kicad_sch (R1 by you, TIME; R0 by you, TIME). Undo those first"),
  );
});

it("names all who changed a sheet that a change had added", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const versions: string[] = [];
  const changes = [null, "New", "One", "Two"].map((text) => text && `(kicad_sch (uuid "s") (text "${text}"))`);
  for (const [i, sheet] of changes.entries()) {
    put(scene, sheet === null ? { "amp.kicad_sch": "(kicad_sch)" } : { "new.kicad_sch": sheet });
    const { commit } = await hub.createCheckpoint(projectId, "");
    const [before, files] = [versions.at(-1)!, ["new.kicad_sch"]];
    const source = { kind: "tune", id: `T-${i}` } as const;
    versions.push(commit);
    if (sheet)
      hub.commit({ type: "DesignApplied", projectId, source, label: "", summary: [], files, before, after: commit });
  }
  const [to, after] = versions as [string, string];
  await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow(
    refusal("Not undone. Changed since: new.kicad_sch (by you, TIME; by you, TIME). Undo those first"),
  );
});

it("names the parts that an Undo takes out of the schematic and leaves on the board", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  // U1 has two units: its second one, which others have drawn on another sheet, stays.
  const symbol = (ref: string) => `(symbol (lib_id "D") (at 0 0 0) (uuid "${ref}-1") (property "Reference" "${ref}"))`;
  const footprint = (ref: string) =>
    `(footprint "D" (layer "F.Cu") (uuid "${ref}-2") (at 0 0) (property "Reference" "${ref}") (path "/a/${ref}-1"))`;
  const version = async (sheet: string[]) => {
    put(scene, { "amp.kicad_sch": `(kicad_sch ${sheet.map(symbol).join(" ")})` });
    return (await hub.createCheckpoint(projectId, "")).commit;
  };
  const [to, after] = [await version(["D1"]), await version(["D1", "D2", "D3", "U1"])];
  put(scene, { "amp.kicad_pcb": `(kicad_pcb (version 20241229) ${["D1", "D2", "U1"].map(footprint).join(" ")})` });
  put(scene, { "b.kicad_sch": `(kicad_sch ${symbol("U1").replace("U1-1", "U1-2")})` });
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true, stranded: ["D2"] });
});

const field = (value: string) => `(property "Reference" "R1") (property "Value" "${value}")`;
const sheet = (value: string, drawn = "") =>
  `(kicad_sch (version 20250114) (symbol (lib_id "R") (at 0 0 0) (dnp yes) (uuid "r") ${field(value)})${drawn})`;
const board = (value: string, dnp = "", x = 0) =>
  `(kicad_pcb (version 20241229) (footprint "R" (layer "F.Cu") (uuid "f") (at ${x} 0) ${field(value)} (path "/r") (attr smd${dnp})))`;
const WIRE = ' (text "a" (at 0 0 0) (uuid "t"))';

it("leaves on the board what a change had carried there of the schematic's, unless that was all or the latest", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const left = async (...versions: [sheet: string, board: string, isLatest?: boolean][]) => {
    const commits: string[] = [];
    for (const [sch, pcb] of versions) {
      put(scene, { "amp.kicad_sch": sch, "amp.kicad_pcb": pcb });
      commits.push((await hub.createCheckpoint(projectId, "")).commit);
    }
    if (!versions[1]![2]) put(scene, { "b.kicad_sch": `(kicad_sch (version 20250114) (uuid "${commits[1]}"))` });
    const made = design(root);
    const undone = await hub.restore(projectId, commits[0]!, { after: commits[1]!, undo: true });
    if (!undone.ok) throw new Error("Not undone.");
    const { "amp.kicad_sch": sch, "amp.kicad_pcb": pcb } = design(root);
    await hub.restore(projectId, undone.before!, { after: undone.after! });
    expect(design(root)).toEqual(made);
    return [undone.files.length, sch, pcb];
  };
  const synced = board("3k", " dnp");
  expect(await left([sheet("3k"), board("2k")], [sheet("3k", WIRE), synced])).toEqual([1, sheet("3k"), synced]);
  expect(await left([sheet("3k"), board("2k")], [sheet("3k"), board("3k", " dnp", 5)])).toEqual([
    1,
    sheet("3k"),
    synced,
  ]);
  expect(await left([sheet("3k"), board("2k")], [sheet("3k", WIRE), synced, true])).toEqual([
    2,
    sheet("3k"),
    board("2k"),
  ]);
  expect(await left([sheet("3k"), board("2k")], [sheet("3k"), synced])).toEqual([1, sheet("3k"), board("2k")]);
  expect(await left([sheet("2k"), board("2k", " dnp")], [sheet("3k"), synced])).toEqual([
    2,
    sheet("2k"),
    board("2k", " dnp"),
  ]);
});

it("names the person's own restore or Undo that is in the way of another, and the way out", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const versions: string[] = [];
  for (const value of ["1k", "2k", "3k"]) {
    put(scene, { "amp.kicad_sch": sheet(value) });
    versions.push((await hub.createCheckpoint(projectId, value)).commit);
  }
  const [first, to, after] = versions as [string, string, string];
  const undone = await hub.restore(projectId, to, { after, undo: true });
  const older = await hub.restore(projectId, first);
  if (!undone.ok || !older.ok) throw new Error("Not restored.");
  const redo = () => hub.restore(projectId, undone.before!, { after: undone.after! });
  await expect(redo()).rejects.toThrow(
    refusal("Not redone. Changed since: amp.kicad_sch (R1 by your restore, TIME). Undo that first"),
  );
  await hub.restore(projectId, older.before!, { after: older.after!, undo: true });
  await redo();
  expect(design(root)["amp.kicad_sch"]).toBe(sheet("3k"));

  // The next change gives the value of the first anew, and the two others are undone.
  put(scene, { "amp.kicad_sch": sheet("2k") });
  const { commit: last } = await hub.createCheckpoint(projectId, "2k");
  const undo = (to: string, after: string) => hub.restore(projectId, to, { after, undo: true });
  await undo(to, after);
  const gone = await undo(first, to);
  if (!gone.ok) throw new Error("Not undone.");
  await expect(undo(after, last)).rejects.toThrow(refusal("(R1 by your Undo, TIME). Redo that first"));
  await hub.restore(projectId, gone.before!, { after: gone.after! });
  expect(await undo(after, last)).toMatchObject({ ok: true });
});

it("names all changes that have to be undone before one, and none that don't", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const versions: string[] = [];
  for (const value of ["1k", "2k", "3k", "2k", "4k", "5k"]) {
    put(scene, { "amp.kicad_sch": sheet(value) });
    const { commit: after } = await hub.createCheckpoint(projectId, value);
    const change = { label: "", summary: [], files: ["amp.kicad_sch"], before: versions.at(-1) ?? after, after };
    hub.commit({ type: "DesignApplied", projectId, source: { kind: "tune", id: "A" }, ...change });
    versions.push(after);
  }
  const undo = (change: number) =>
    hub.restore(projectId, versions[change - 1]!, { after: versions[change]!, undo: true });
  await expect(undo(1)).rejects.toThrow(refusal("(R1 by you, TIME; R1 by you, TIME). Undo those first"));
  for (const change of [5, 4, 1]) await undo(change);
  expect(design(root)["amp.kicad_sch"]).toBe(sheet("1k"));
});

it.each(["Undo", "restore"])(
  "names who changed a part before an older version was put back and the latest again by %s, however often",
  async (way) => {
    const scene = await stage({ watch: false });
    const { hub, projectId } = scene;
    const versions: string[] = [];
    for (const value of ["1k", "2k", "3k"]) {
      put(scene, { "amp.kicad_sch": sheet(value) });
      versions.push((await hub.createCheckpoint(projectId, value)).commit);
    }
    const [to, after, last] = versions as [string, string, string];
    const change = { label: "", summary: [], files: ["amp.kicad_sch"], before: after, after: last };
    hub.commit({ type: "DesignApplied", projectId, source: { kind: "tune", id: "A" }, ...change });
    for (let times = 1; times <= 3; times++) {
      const older = await hub.restore(projectId, to);
      if (!older.ok) throw new Error("Not restored.");
      if (way === "Undo") await hub.restore(projectId, older.before!, { after: older.after!, undo: true });
      else await hub.restore(projectId, last);
      await expect(hub.restore(projectId, to, { after, undo: true }), `${times}`).rejects.toThrow(
        refusal("(R1 by you, TIME). Undo that first"),
      );
    }
  },
);

it("takes no setting back that is saved while an Undo works on the project file", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const versions: string[] = [];
  for (const text of ['{"a": 1}', '{"a": 2}']) {
    put(scene, { "amp.kicad_pro": text });
    versions.push((await hub.createCheckpoint(projectId, text)).commit);
  }
  const [first, after] = versions as [string, string];
  put(scene, { "amp.kicad_pro": '{"a": 2, "b": 1}' });
  const history = hub.history(projectId);
  const capture = history.capture.bind(history);
  const saving = async (files: Record<string, string>) => {
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
    vi.spyOn(history, "capture").mockImplementationOnce(async (...args) => {
      const step = await capture(...args);
      put(scene, files);
      return step;
    });
  };
  const undo = () => hub.restore(projectId, first, { after, undo: true });
  await saving({ "amp.kicad_pro": '{"a": 2, "b": 1, "c": 1}' });
  await expect(undo()).rejects.toThrow("Not undone, try again. Saved meanwhile: amp.kicad_pro");
  await saving({ "new.kicad_sch": sheetOf("saved") });
  const undone = await undo();
  if (!undone.ok) throw new Error();
  expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  expect(JSON.parse(String(design(root)["amp.kicad_pro"]))).toEqual({ a: 2, b: 1, c: 1 });
  expect(design(root)["new.kicad_sch"]).toBe(sheetOf("saved"));
});

it("refuses a restore that would run into others, and says which files KiCad holds", async () => {
  const scene = await stage({ ...waits, kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  const { first, second, before, after } = await changedOnce(scene);
  put(scene, { "~amp.kicad_pcb.lck": "{}" });
  expect(await hub.restore(projectId, first)).toEqual({ ok: false, openInKicad: ["amp.kicad_pcb"] });
  expect(design(root)).toEqual(after);
  expect(await hub.restore(projectId, first, { force: true })).toMatchObject({ ok: true });
  expect(design(root)).toEqual(before);

  // KiCad opens the board while the restore is prepared.
  rmSync(join(root, "~amp.kicad_pcb.lck"));
  vi.spyOn(hub.history(projectId), "treeOf").mockImplementationOnce(async () => {
    put(scene, { "~amp.kicad_pcb.lck": "{}" });
    return null;
  });
  expect(await hub.restore(projectId, second)).toEqual({ ok: false, openInKicad: ["amp.kicad_pcb"] });
  expect(design(root)).toEqual(before);
  rmSync(join(root, "~amp.kicad_pcb.lck"));
  const history = hub.history(projectId);
  // It is asked for before the restore is planned, and once more after.
  vi.spyOn(history, "treeOf")
    .mockImplementationOnce((version) => Object.getPrototypeOf(history).treeOf.call(history, version))
    .mockImplementationOnce(async () => {
      put(scene, { "amp.kicad_pcb": "saved meanwhile" });
      return null;
    });
  await expect(hub.restore(projectId, second)).rejects.toThrow(
    "Changed on disk during restore (nothing was restored; try again): amp.kicad_pcb",
  );
  expect(design(root)).toEqual({ ...before, "amp.kicad_pcb": "saved meanwhile" });

  await expect(hub.restore(projectId, "HEAD")).rejects.toThrow("Invalid version ID.");
  await expect(hub.restore(projectId, "0123456789")).rejects.toThrow("Version not found in this project’s history.");
  await hub.send(hub.createThread(projectId, { title: "Busy" }), "Go.");
  const busy = "Chat “Busy” is running. Stop it before restoring.";
  await expect(hub.restore(projectId, second)).rejects.toThrow(busy);
  const undo = hub.restore(projectId, first, { after: second, undo: true });
  await expect(undo).rejects.toThrow("Stop it before undoing.");
  await expect(hub.restore(projectId, first, { after: second })).rejects.toThrow("Stop it before redoing.");
  // Nor does it wait for the end of that chat's call to say so.
  await hub.exclusive(projectId, () => expect(hub.restore(projectId, second)).rejects.toThrow(busy));
});

it("keeps the board of KiCad's editor when it restores through it", async () => {
  const scene = await stage({ watch: false, kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  const { first, second, before } = await changedOnce(scene);
  put(scene, { "~amp.kicad_pcb.lck": "{}" });
  const board = {
    read: async () => ({ text: "moved", expect: "", unsaved: true }),
    keep: async () => first,
    holds: vi.fn(async () => true),
  };
  vi.spyOn(editor, "throughKicad").mockImplementation(async (_hub, _projectId, held, run) => ({
    result: await run(
      held.filter((file) => file !== "amp.kicad_pcb"),
      async () => [],
      board,
    ),
    kicad: "Reloaded.",
    kept: null,
  }));
  await expect(hub.restore(projectId, first, { after: second, undo: true })).rejects.toThrow(
    "Not undone. Changed since: amp.kicad_pcb (the board has unsaved changes in KiCad: save them there first)",
  );
  board.holds.mockResolvedValueOnce(false);
  await expect(hub.restore(projectId, first)).rejects.toThrow("Changed in KiCad during restore");
  expect(await hub.restore(projectId, first)).toMatchObject({ ok: true, before: first, kicad: "Reloaded." });
  expect(design(root)).toEqual(before);
});

it("records what a failed restore left behind", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const { first, second, before, after } = await changedOnce(scene);

  writeHalf();
  await expect(hub.restore(projectId, first)).rejects.toThrow("could not be reverted: amp.kicad_pcb");
  expect(design(scene.root)).toEqual({ ...after, "amp.kicad_pcb": before["amp.kicad_pcb"] });
  const left = await hub.history(projectId).head({ kind: "projects", id: projectId });
  expect(scene.events("DesignRestored")).toMatchObject([
    { before: second, after: left, files: [{ path: "amp.kicad_pcb" }] },
  ]);

  const history = hub.history(projectId);
  const capture = history.capture.bind(history);
  const failing = vi.spyOn(history, "capture").mockImplementation(async (...args) => {
    if (args[2]?.startsWith("restore to")) throw new Error("disk full");
    return capture(...args);
  });
  // KiCad must show a board that was written, whatever comes after.
  const through = vi.spyOn(editor, "throughKicad");
  await expect(hub.restore(projectId, first)).rejects.toThrow(
    "Files were restored, but the result could not be recorded (disk full). History lists the previous version.",
  );
  expect(scene.events("DesignRestored")[1]).toMatchObject({ before: left, after: null, files: { length: 2 } });
  expect(await through.mock.results[0]!.value).toMatchObject({ result: { ok: true, files: { length: 2 } } });

  // Its Undo takes back what it wrote, and no more.
  failing.mockRestore();
  put(scene, { "later.kicad_sch": sheetOf("later") });
  const midway = { ...after, "amp.kicad_pcb": before["amp.kicad_pcb"] };
  expect(await hub.restore(projectId, left!, { undo: true })).toMatchObject({ ok: true, files: { length: 2 } });
  expect(design(scene.root)).toEqual({ ...midway, "later.kicad_sch": sheetOf("later") });
  const unknown = (await hub.createCheckpoint(projectId, "now")).commit;
  await expect(hub.restore(projectId, unknown, { undo: true })).rejects.toThrow("does not tell what this changed");
});

it("takes back an approval whose result was not recorded, and no more", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const { second: before, after } = await changedOnce(scene);
  put(scene, { "amp.kicad_pcb": "approved", "c.kicad_sch": sheetOf("saved since") });
  const threadId = hub.createThread(projectId);
  const files = [{ status: "M", path: "amp.kicad_pcb" }] as const;
  hub.commit({ type: "DraftClosed", threadId, outcome: "approved", files, before, step: null });
  expect(await hub.restore(projectId, before, { undo: true })).toMatchObject({ ok: true, left: ["c.kicad_sch"] });
  expect(design(scene.root)).toEqual({ ...after, "c.kicad_sch": sheetOf("saved since") });
});

it("lets an agent take back its own steps of the running turn, and nothing else", async () => {
  const scene = await stage(waits);
  const { hub, projectId, root } = scene;
  let isBroken = false;
  // A board of this test is as many open connections as it says.
  const facts = async () => {
    if (isBroken) throw new Error("KiCad's checks failed.");
    const findings = Array.from({ length: Number(design(root)["amp.kicad_pcb"]) }, () => ({ source: "unconnected" }));
    return { checks: { findings, problems: [] } };
  };
  vi.spyOn(hub, "walk").mockReturnValue({ facts, forget: () => {} } as unknown as Walk);
  put(scene, { "amp.kicad_pcb": "9" });
  const start = design(root);
  const threadId = hub.createThread(projectId);
  const refusal = async (to: string, chat = threadId) => {
    const answer = await hub.restoreOwn(chat, to);
    return answer.ok ? null : answer.error;
  };
  expect(await refusal("start")).toBe("Not done: restore works within a running turn.");
  await hub.send(threadId, "Go.");
  const write = async (text: string) => {
    const files = [{ path: "amp.kicad_pcb", data: text }];
    await hub.writers.noting(threadId, root, () => writeFiles(root, files));
    return (await ownStep(hub, threadId))!;
  };
  const one = await write("5");
  const there = design(root);
  await write("4");
  const three = await write("3");
  const targets = join(root, ".gavrovesk/impedance.json");
  const is = '{ "targets": [{ "class": "usb" }] }';
  writeFileSync(targets, is);
  await keepTargets(hub, projectId, scene.thread(threadId).steps.at(-1)!.commit, { was: null, is });

  expect(await hub.restoreOwn(threadId, `v${three}`)).toEqual({
    ok: true,
    saved: three,
    isSame: true,
    facts: ["Already at that version."],
  });
  const back = await hub.restoreOwn(threadId, `v${one}`);
  expect(back).toMatchObject({ ok: true, facts: ["DRC errors 0, opens 5"] });
  expect(design(root)).toEqual(there);
  expect(existsSync(targets)).toBe(false);
  expect(await hub.restoreOwn(threadId, "start")).toMatchObject({
    ok: true,
    facts: ["Back at the start of this turn.", "DRC errors 0, opens 9"],
  });
  expect(design(root)).toEqual(start);
  expect(await hub.restoreOwn(threadId, three)).toMatchObject({ ok: true, facts: ["DRC errors 0, opens 3"] });
  expect(readFileSync(targets, "utf8")).toContain("usb");
  const counted = () => scene.thread(threadId).designTurns![scene.thread(threadId).runningTurn!];
  expect(counted()).toMatchObject({ open: [expect.any(Number), 3], stale: false });
  const outline: LayoutOp = { op: "outline", shape: "rect", size: [40, 30], reason: "A smaller try" };
  expect(await (await hub.layout()).edit(projectId, [outline], PERSON_CONTEXT)).toMatchObject({ ok: true });
  expect(await hub.restoreOwn(threadId, `v${one}`)).toMatchObject({
    facts: ["DRC errors 0, opens 5", expect.stringMatching(/^The layout plan stays as it is, .*: outline\./)],
  });
  const planned = await write("6");
  await write("7");
  isBroken = true;
  expect(await hub.restoreOwn(threadId, `v${planned}`)).toMatchObject({ ok: true, facts: [] });
  expect(counted()).toMatchObject({ stale: true });
  expect(scene.events("DesignRestored")).toEqual([]);

  expect(await refusal("v")).toMatch(/^Not done: v is not a version of this turn\. .* earlier ones in History\.$/);
  put(scene, { "amp.kicad_sch": sheetOf("saved in KiCad") });
  const saved = design(root);
  expect(await refusal("start")).toContain("something other than Vesk’s edits (a save in KiCad, say)");
  expect(design(root)).toEqual(saved);
  const plan = hub.createThread(projectId, { mode: "plan" });
  expect(await refusal("start", plan)).toContain("Plan chat: the design is read-only");
  await hub.send(plan, "Think.");
  expect(await refusal("start")).toBe("Not done: chat “Think.” is running on this project.");
});

it("names what a turn itself has planned for the design that it takes back, and not what was planned before", async () => {
  const hang = [{ hang: "polite" as const }];
  const scene = await stage({ watch: false, script: { turns: [hang, hang] } });
  const { hub, projectId, root } = scene;
  const facts = async () => ({ checks: { findings: [], problems: [] } });
  vi.spyOn(hub, "walk").mockReturnValue({ facts, forget: () => {} } as unknown as Walk);
  const threadId = hub.createThread(projectId);
  const write = async (text: string) => {
    const files = [{ path: "amp.kicad_pcb", data: text }];
    await hub.writers.noting(threadId, root, () => writeFiles(root, files));
    return ownStep(hub, threadId);
  };
  const plan = async (op: LayoutOp) =>
    expect(await (await hub.layout()).edit(projectId, [op], PERSON_CONTEXT)).toMatchObject({ ok: true });
  await hub.send(threadId, "Go.");
  await write("5");
  await plan({ op: "outline", shape: "rect", size: [40, 30], reason: "It fits" });
  hub.interrupt(threadId);
  await scene.turns(threadId, 1);

  await hub.send(threadId, "On.");
  await write("4");
  const back = "Back at the start of this turn.";
  const counts = "DRC errors 0, opens 0";
  expect(await hub.restoreOwn(threadId, "start")).toMatchObject({ ok: true, facts: [back, counts] });
  await write("3");
  await plan({ op: "outline", shape: "rect", size: [30, 30], reason: "A smaller try" });
  expect(await hub.restoreOwn(threadId, "start")).toMatchObject({
    facts: [back, counts, expect.stringMatching(/^The layout plan stays as it is, .*: outline\./)],
  });
});

it("starts a revision beside the project with a version's design and the present documents", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  const { first, before } = await changedOnce(scene);
  mkdirSync(join(root, ".gavrovesk"), { recursive: true });
  put(scene, { ".gavrovesk/plan.json": "{}", ".gavrovesk/fab.json": "{}", ".gavrovesk/own.txt": "x" });
  put(scene, {
    "amp.lib": '.include "more.inc"',
    "more.inc": "*",
    "other.lib": "*",
    "part.wrl": "#VRML",
    "U1.STEP": "ISO",
  });
  const fork = (folder: string, commit = first) => hub.forkRevision(projectId, commit, folder);
  const made = await fork("Board_V1.2 (b)");
  expect(made.root).toBe(join(dirname(root), "Board_V1.2 (b)"));
  expect(hub.state.projects[made.projectId]).toMatchObject({ root: made.root, name: "amp" });
  expect(design(made.root)).toEqual(before);
  for (const name of ["plan", "fab"])
    expect(readFileSync(join(made.root, `.gavrovesk/${name}.json`), "utf8")).toBe("{}");
  const needed = readdirSync(made.root).filter((name) => /\.(?:lib|inc|wrl|STEP)$/.test(name));
  expect(needed.sort()).toEqual(["U1.STEP", "amp.lib", "more.inc", "part.wrl"]);
  expect(existsSync(join(made.root, ".gavrovesk/own.txt"))).toBe(false);

  await expect(fork("Board_V1.2 (b)")).rejects.toThrow("already exists.");
  await expect(fork("b", "0123456789")).rejects.toThrow("Version not found");
  const beside = readdirSync(dirname(root));
  vi.mocked(writeFiles).mockRejectedValueOnce(new Error("disk full"));
  await expect(fork("half")).rejects.toThrow("disk full");
  expect(readdirSync(dirname(root))).toEqual(beside);
  for (const name of [".b", "a..b", "a/b", "", "x".repeat(81), "ä"])
    await expect(fork(name)).rejects.toThrow("Invalid");
  await expect(hub.removeCheckpoint(projectId, "constructor")).rejects.toThrow("Checkpoint not found.");
  await hub.removeCheckpoint(projectId, hub.state.projects[projectId]!.checkpoints[0]!.id);
  expect(hub.state.projects[projectId]!.checkpoints).toHaveLength(1);
});

it("starts a revision with the same design first, whatever copy lies beside it", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  mkdirSync(join(scene.root, ".gavrovesk"), { recursive: true });
  put(scene, { "amp-old.kicad_pro": "{}", ".gavrovesk/project.json": '{ "project": "amp.kicad_pro" }' });
  const version = await hub.history(projectId).capture({ kind: "projects", id: projectId }, null);
  const made = await hub.forkRevision(projectId, version!.commit, "amp 2");
  expect(hub.state.projects[made.projectId]!.name).toBe("amp");
});
