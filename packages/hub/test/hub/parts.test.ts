// Made parts saved, parts replaced and analysis results applied: where each goes and how it is recorded. The pipelines
// that make the change have tests of their own; here they write a line.

import { appendFileSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { MadePart, SwapInput } from "@gavrovesk/hub/design/types";
import { readDraftMeta } from "@gavrovesk/hub/hub/drafts/meta";
import * as held from "@gavrovesk/hub/hub/held";
import * as pipelines from "@gavrovesk/hub/hub/pipelines";
import { observe } from "@gavrovesk/hub/hub/projects";
import { changeFrom } from "@gavrovesk/hub/hub/restore";
import type { PartCheck, SwapView } from "@gavrovesk/protocol/events";
import type { ThreadItemOf } from "@gavrovesk/protocol/state";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { kicadAt, registerOf } from "../../../../testing/kicads.js";
import { append, fullLog, type Scene, type Stage, stage } from "./stage.js";

// Puts back spies such as the one on kicadBoard. The fakes of the mocked module are set up anew in
// beforeEach instead.
afterEach(() => vi.restoreAllMocks());

// Spreading the original in keeps the module's other exports real. The last test depends on that:
// it throws pipelines.ApplyRefused, which must be the real class for the hub to turn it into an
// answer.
vi.mock(import("@gavrovesk/hub/hub/pipelines"), async (original) => ({
  ...(await original()),
  swapPart: vi.fn(),
  readMadePart: vi.fn(),
  savePlan: vi.fn(),
  parseApplySource: vi.fn(),
  applyPlan: vi.fn(),
  editSchematic: vi.fn(),
}));
const { swapPart, readMadePart, savePlan, parseApplySource, applyPlan, editSchematic } = vi.mocked(pipelines);

const PART = "0123456789";
/**
 * The cast goes through unknown because the object fills in just some of MadePart's fields. A test
 * that needs another one has to add it here.
 */
const made = (...checks: PartCheck[]) =>
  ({
    partId: PART,
    spec: { name: "X1", footprint: "Lib:F" },
    library: "amp",
    checks,
    summary: [],
  }) as unknown as MadePart;
const view = { ref: "R1", to: "Device:C", fields: [] as SwapView["fields"] } as SwapView;

beforeEach(() => {
  // Resetting also drops once-answers that a failed test left unused. It has to come before the
  // defaults below, which it would wipe.
  vi.resetAllMocks();
  // The value "same" stands for a replacement that alters nothing: the answer is still ok and
  // applied, but the sheet is left alone and files is empty. A preview, without apply, writes
  // nothing either.
  swapPart.mockImplementation(async ({ root, apply, request }: SwapInput) => {
    if (apply && request.value !== "same") await append(root, "amp.kicad_sch");
    const files = apply && request.value !== "same" ? ["amp.kicad_sch"] : [];
    return { ok: true, applied: apply, swap: view, files, summary: ["R1 replaced"], changes: [] };
  });
  readMadePart.mockImplementation(async (_, id) => (id === PART ? made() : null));
  // Without overwrite the write carries expect: null, which holds while the library file does not
  // exist. A second plain save therefore fails with "Changed on disk", and one with overwrite goes
  // through.
  savePlan.mockImplementation(async (_root, _part, overwrite) => ({
    writes: [{ path: "amp.kicad_sym", data: "symbols", ...(!overwrite && { expect: null }) }],
    symbol: "amp:X1",
    footprint: "Lib:F",
  }));
});

/**
 * The scripted turn hangs, so a chat that is sent something stays running, as the "Busy" one below
 * must. Watching is off, so that no look at the disk comes between a test's steps.
 */
const ready = (scene: Scene = {}): Promise<Stage> =>
  stage({
    watch: false,
    script: { turns: [[{ hang: "polite" }]] },
    kicads: registerOf([kicadAt("/kicad/9.0.7")]),
    ...scene,
  });

it("saves a made part as a step of the chat, or into its draft", async () => {
  const scene = await ready();
  const { hub, projectId, root } = scene;
  const library = join(root, "amp.kicad_sym");
  const threadId = hub.createThread(projectId);
  await expect(hub.savePart(threadId, "abc")).rejects.toThrow("Part abc not found. It has to be made first.");
  // This answer covers a single call. The refusal quotes the error and leaves the warning out.
  readMadePart.mockResolvedValueOnce(made({ level: "error", text: "no pins" }, { level: "warning", text: "odd" }));
  await expect(hub.savePart(threadId, PART)).rejects.toThrow(
    "Part X1 has errors: no pins. Have it made again without them.",
  );
  const plan = hub.createThread(projectId, { mode: "plan" });
  await expect(hub.savePart(plan, PART)).rejects.toThrow(`part ${PART} was not saved`);

  const staged = hub.createThread(projectId, { mode: "review" });
  expect(await hub.savePart(staged, PART)).toMatchObject({ inDraft: true });
  expect(existsSync(library)).toBe(false);
  expect((await readDraftMeta(hub, staged)).edits).toEqual([{ kind: "part", partId: PART, overwrite: false }]);

  expect(await hub.savePart(threadId, PART)).toEqual({
    symbol: "amp:X1",
    footprint: "Lib:F",
    files: ["amp.kicad_sym"],
    inDraft: false,
    version: expect.stringMatching(/^[0-9a-f]+$/),
  });
  expect(readFileSync(library, "utf8")).toBe("symbols");
  expect(scene.events("DesignEdited")).toMatchObject([{ summary: ["saved amp:X1 to the project library"] }]);
  await expect(hub.savePart(threadId, PART)).rejects.toThrow("Changed on disk");
  expect(scene.events("PartSaved").map(({ inDraft }) => inDraft)).toEqual([true, false]);

  // What the person saved meanwhile is a step apart from the chat's own, which it may take back.
  const part = { partId: PART, name: "X1", footprint: "", checks: [], summary: [] };
  // The event gives the chat an item of kind "part", in which saveMore looks for the record of the
  // save.
  hub.commit({ type: "PartMade", projectId, threadId, ...part });
  const saveMore = async () => {
    appendFileSync(join(root, "amp.kicad_sch"), "\n");
    // Both calls of saveMore write the same "more". The first changes the library and gets a
    // version of its own. By the second the library already has that text, so just the sheet
    // differs and made.after is undefined.
    savePlan.mockResolvedValueOnce({ writes: [{ path: "amp.kicad_sym", data: "more" }], symbol: "", footprint: "" });
    await hub.savePart(threadId, PART, { overwrite: true });
    const item = scene.thread(threadId).items.find(({ kind }) => kind === "part");
    return (item as ThreadItemOf<"part">).saved?.made?.after;
  };
  const version = await saveMore();
  const steps = scene.thread(threadId).steps.slice(-2);
  // One save led to two steps: the sheet that was appended to by hand comes first, then the
  // library, and of the two ownSteps holds the second alone.
  expect(steps.map(({ files }) => files.map(({ path }) => path))).toEqual([["amp.kicad_sch"], ["amp.kicad_sym"]]);
  expect(steps.map(({ commit }) => hub.ownSteps.get(threadId)!.has(commit))).toEqual([false, true]);
  // The last version of the chat may be another change's, whose Undo leaves the part in the library.
  expect([version, await saveMore()]).toEqual([steps[1]!.commit, undefined]);
});

it("replaces a part for a chat, and for the person as a version to go back to", async () => {
  const scene = await ready();
  const { hub, projectId, root } = scene;
  const sheet = join(root, "amp.kicad_sch");
  const before = readFileSync(sheet, "utf8");
  const request = { ref: "R1" };
  const plan = hub.createThread(projectId, { mode: "plan" });
  // A plan chat is refused with apply and answered without it. Neither that preview nor a
  // replacement that changes nothing leaves a PartSwapped event.
  expect(await hub.swapPart(projectId, plan, request, true)).toMatchObject({ ok: false });
  expect(await hub.swapPart(projectId, plan, request, false)).toMatchObject({ ok: true, applied: false, files: [] });
  expect(await hub.swapPart(projectId, null, { ref: "R1", value: "same" }, true)).toMatchObject({
    ok: true,
    files: [],
  });
  expect(scene.events("PartSwapped")).toEqual([]);

  const done = await hub.swapPart(projectId, null, request, true);
  if (!done.ok || !done.before) throw new Error("Not replaced.");
  expect(scene.events("PartSwapped")).toMatchObject([{ threadId: null, before: done.before, after: done.after }]);
  expect(hub.state.projects[projectId]!.tree).toBe(done.afterTree);
  await hub.restore(projectId, done.before, { undo: true });
  expect(readFileSync(sheet, "utf8")).toBe(before);

  const threadId = hub.createThread(projectId, { title: "Busy" });
  await hub.send(threadId, "Go.");
  // A running chat blocks the person's replacement, but not one made for that same chat, as the
  // next call shows.
  expect(await hub.swapPart(projectId, null, request, true)).toEqual({
    ok: false,
    error: "Chat “Busy” is running. Wait for it to finish, or stop it, before replacing a part.",
  });
  const own = await hub.swapPart(projectId, threadId, request, true);
  expect(own).toMatchObject({
    ok: true,
    inDraft: false,
    saved: scene.thread(threadId).steps.at(-1)!.commit.slice(0, 7),
  });
  // The chat's step is the way back here, so neither the answer nor the event carries before,
  // unlike for the person's replacement above.
  expect(own).not.toHaveProperty("before");
  expect(scene.events("PartSwapped")[1]).not.toHaveProperty("before");

  const staged = hub.createThread(projectId, { mode: "review" });
  expect(await hub.swapPart(projectId, staged, request, true)).toMatchObject({ ok: true, inDraft: true });
  expect((await readDraftMeta(hub, staged)).edits).toEqual([{ kind: "swap", request }]);

  const other = await hub.addProject(join(root, ".."));
  await expect(hub.swapPart(other, threadId, request, false)).rejects.toThrow("This chat belongs to another project.");
});

it("tells a replacement that the log had no room for once there is some", async () => {
  const scene = await ready();
  const { hub, projectId, root } = scene;
  const sheet = join(root, "amp.kicad_sch");
  const before = readFileSync(sheet, "utf8");
  const full = fullLog(scene);
  // The sheet is already written when the event fails to be stored. The hub has to remember the
  // replacement and tell it later, or the person would have no version to go back to. Once there
  // is room, observe tells it with the requested value 2k, not with the Device:C of view.
  await expect(hub.swapPart(projectId, null, { ref: "R1", value: "2k" }, true)).rejects.toThrow("disk full");
  full.end();
  observe(hub, projectId, 0);
  await expect.poll(() => hub.state.projects[projectId]!.swaps).toMatchObject([{ ref: "R1", to: "2k" }]);
  const [told] = hub.state.projects[projectId]!.swaps!;
  await hub.restore(projectId, told!.before, { undo: true, after: told!.after! });
  expect(readFileSync(sheet, "utf8")).toBe(before);
});

it("writes what an analysis result proposed, on the board as it was saved", async () => {
  const scene = await ready();
  const { hub, projectId, root } = scene;
  const source = { kind: "match", id: "AE1" } as const;
  parseApplySource.mockImplementation((raw) => {
    if (raw !== source) throw new pipelines.ApplyRefused("The kind is tune, match or keepout.");
    return source;
  });
  expect(await hub.applyDesign(projectId, {})).toEqual({ ok: false, error: "The kind is tune, match or keepout." });
  const apply = () => hub.applyDesign(projectId, source);
  expect(await apply()).toEqual({ ok: false, error: "The project has no board." });
  writeFileSync(join(root, "amp.kicad_pcb"), "(kicad_pcb (version 20241229))\n");
  const board = vi.spyOn(held, "kicadBoard");
  // Two answers stop the apply: unsaved true, where the board on disk is older than the one open
  // in KiCad, and null, where KiCad gave nothing to go by. Not knowing counts as a reason to stop.
  board.mockResolvedValueOnce({ open: true, unsaved: true });
  expect(await apply()).toMatchObject({ error: expect.stringContaining("KiCad has unsaved changes to the board.") });
  board.mockResolvedValueOnce({ open: true, unsaved: null });
  expect(await apply()).toMatchObject({ error: expect.stringContaining("did not answer") });

  applyPlan.mockResolvedValue({ kind: "sch", sheet: "amp.kicad_sch", ops: [], label: "matching AE1" });
  editSchematic.mockImplementation(async ({ root }) => {
    await append(root, "amp.kicad_sch");
    return { ok: true, files: ["amp.kicad_sch"], summary: ["C1 = 2p2"], placed: [], changes: [], pins: "kept" };
  });
  const done = await apply();
  if (!done.ok) throw new Error(done.error);
  expect(scene.events("DesignApplied")).toMatchObject([
    { source, label: "matching AE1", before: done.before, after: done.after, files: ["amp.kicad_sch"] },
  ]);
  expect(await changeFrom(hub, projectId, done.before!)).toBe(done.after);
  // As the page asks that had no answer.
  expect(await hub.applyDesign(projectId, source, 0)).toMatchObject({
    ok: true,
    before: done.before,
    after: done.after,
  });
  // Asked with 0, the call above answers with the same two versions, so nothing was applied a
  // second time. With 1 that earlier result does not count, and the call has to fail rather than
  // write again.
  await expect(hub.applyDesign(projectId, source, 1)).rejects.toThrow(
    "Not applied. The connection to the hub was lost",
  );
  // What failed is added to the error, parted by spaces, so the answer names C1.1 and C1.2 after
  // "Not kept."
  editSchematic.mockResolvedValue({ ok: false, error: "Not kept.", failed: ["C1.1", "C1.2"] });
  expect(await apply()).toEqual({ ok: false, error: "Not kept. C1.1 C1.2" });
});
