// A chat's pending changes from the first edit to their approval or end, and those that wait for KiCad. What needs
// KiCad's own reading of the design is in drafts.kicad.test.ts.

import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { NewFile, SchEditDone } from "@gavrovesk/hub/design/types";
import { PartialWriteError, UnwritableError, writeFiles } from "@gavrovesk/hub/design/write";
import { draftChain } from "@gavrovesk/hub/history";
import { draftFolder } from "@gavrovesk/hub/hub/drafts/folder";
import { draftDir } from "@gavrovesk/hub/hub/drafts/meta";
import { draftEdited } from "@gavrovesk/hub/hub/drafts/record";
import { partsBeyond, partsElsewhere } from "@gavrovesk/hub/hub/drafts/taken";
import { applyHeld, heldChats, waitsForKicad } from "@gavrovesk/hub/hub/held";
import { followOverKicad } from "@gavrovesk/hub/hub/held/over";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import { snapshot } from "@gavrovesk/hub/hub/steps";
import type { RestoreRequest } from "@gavrovesk/hub/hub/types";
import { editHead } from "@gavrovesk/hub/mcp/design";
import type { ToolContext } from "@gavrovesk/hub/mcp/registry";
import { behindInKicad, overKicad, undoneBy } from "@gavrovesk/protocol/documents";
import { expect, it, vi } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { type Stage, sheetOf, stage } from "./stage.js";

// vitest hoists this above the imports, so the hub's own modules get the wrapped writeFiles, too.
// The wrapper calls the real function until a test queues one failure with mockImplementationOnce
// or mockRejectedValueOnce, and it counts the calls. The module's other exports stay real.
vi.mock(import("@gavrovesk/hub/design/write"), async (original) => {
  const real = await original();
  return { ...real, writeFiles: vi.fn(real.writeFiles) };
});

/**
 * The result an edit tool would report. Its files list is empty whatever the edit changed, so the
 * M, D and A entries that the tests expect in a draft can't come from here; just the summary line
 * differs between edits.
 */
const done = (summary: string): SchEditDone => ({
  ok: true,
  files: [],
  summary: [summary],
  placed: [{ refs: ["R1", "R2"], uuid: "" }],
  changes: [],
  pins: "kept",
});

/** What an edit step does: changes files where the chat's change goes, and records it. */
async function edit(
  { hub }: Stage,
  threadId: string,
  files: Record<string, string | null>,
  held: readonly string[] = [],
  beside: readonly NewFile[] = [],
): Promise<void> {
  // `held` names the files in KiCad that the change has to wait for. An Agent chat gets null here
  // while KiCad has a design file open and nothing is named, so an edit in such a test must pass
  // the list.
  const draft = await draftFolder(hub, threadId, true, held);
  if (!draft) throw new Error("No draft.");
  // Paths are relative to the draft's root, so the project itself is left alone. Null deletes the
  // file. No folders are made on the way.
  for (const [path, text] of Object.entries(files))
    if (text === null) rmSync(join(draft.root, path));
    else writeFileSync(join(draft.root, path), text);
  // Recording comes after the files have changed, as it takes the folder as it then is. The keys
  // are joined with commas, so two files give "amp.kicad_sch,b.kicad_sch changed". What is in
  // `beside` is handed over as data and not written by this helper.
  await draftEdited(hub, threadId, draft, { ops: [], files: beside }, done(`${Object.keys(files)} changed`));
}

const text = (scene: Stage, path: string) => readFileSync(join(scene.root, path), "utf8");
/**
 * Writes straight into the project, past the hub, as the person, KiCad or a sync would. Where a
 * test wants the hub to notice it, it calls tellFound or followOverKicad afterwards.
 */
const save = (scene: Stage, files: Record<string, string>) => {
  for (const [path, text] of Object.entries(files)) writeFileSync(join(scene.root, path), text);
};

it("keeps a Staged chat's changes apart until the person approves exactly those", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId, root } = scene;
  save(scene, { "b.kicad_sch": sheetOf("b"), "c.kicad_sch": sheetOf("c") });
  // "review" is the mode that messages call Staged. Tests that call createThread without a mode
  // get an Agent chat, whose edits become a draft only while they wait for KiCad.
  const threadId = hub.createThread(projectId, { mode: "review" });
  // Before its first edit a chat works in the project folder itself; after one, workingRoot names
  // the draft's folder, as the read of "staged" below shows.
  expect(await hub.workingRoot(threadId)).toBe(root);
  expect(() => hub.noteDraft(threadId, "Mine.")).toThrow("No pending changes to describe yet");
  await expect(hub.approveDraft(threadId)).rejects.toThrow("This chat has no staged changes.");

  await edit(scene, threadId, { "amp.kicad_sch": sheetOf("staged"), "b.kicad_sch": null });
  // A space and 5000 letters go in and 4000 letters are expected, so the note is trimmed before it
  // is cut: cut first, it would keep 3999. The note also has to outlive the edit that follows it.
  hub.noteDraft(threadId, ` ${"x".repeat(5000)}`);
  await edit(scene, threadId, { "new.kicad_sch": sheetOf("new") });
  const { draft } = scene.thread(threadId);
  expect(draft).toMatchObject({
    files: [
      { status: "M", path: "amp.kicad_sch" },
      { status: "D", path: "b.kicad_sch" },
      { status: "A", path: "new.kicad_sch" },
    ],
    summary: ["amp.kicad_sch,b.kicad_sch changed", "new.kicad_sch changed"],
    note: "x".repeat(4000),
  });
  expect(draft).not.toHaveProperty("held");
  expect(text(scene, "b.kicad_sch")).toBe(sheetOf("b"));
  expect(readFileSync(join(await hub.workingRoot(threadId), "amp.kicad_sch"), "utf8")).toBe(sheetOf("staged"));

  // The head of the first edit stands for what the person had on screen. The second edit has moved
  // the draft on since, so an approval that names the old head is refused, and the one with the
  // current head goes through.
  const opened = scene.events("DraftChanged")[0]!.head;
  expect(await hub.approveDraft(threadId, { head: opened })).toEqual({
    ok: false,
    again: "Staged changes were updated. Review them again before approving.",
  });
  const approved = await hub.approveDraft(threadId, { head: draft!.head });
  expect(approved).toMatchObject({ ok: true, files: draft!.files, replayed: false });
  // c.kicad_sch was not part of the draft and keeps its contents, while the deletion of
  // b.kicad_sch is carried out like any other change.
  expect([text(scene, "amp.kicad_sch"), text(scene, "new.kicad_sch"), text(scene, "c.kicad_sch")]).toEqual(
    ["staged", "new", "c"].map(sheetOf),
  );
  expect(existsSync(join(root, "b.kicad_sch"))).toBe(false);
  expect(scene.thread(threadId).draft).toBeNull();
  expect(existsSync(draftDir(hub, threadId))).toBe(false);
  // An approval clears three things: the draft in the chat's state, its folder, and its chain in
  // the history. One left over could be taken for a pending change later.
  expect(await hub.history(projectId).head(draftChain(threadId))).toBeNull();

  // Undo: the design is again what it was. The person reads what it waits for.
  if (!approved.ok) throw new Error();
  // Starts as a function that does nothing, so that calling it is valid before the promise's
  // executor has put the real resolve there. Until end() is called, the "board edit" keeps its
  // exclusive hold on the project, and the Undo has to queue behind it.
  let end = () => {};
  const other = hub.exclusive(projectId, () => new Promise<void>((resolve) => (end = resolve)), "a board edit");
  const undone = hub.restore(projectId, approved.before!, { undo: true });
  const waits = () => scene.messages.flatMap((message) => (message.kind === "waits" ? [message.what] : []));
  // restore gets to its waiting asynchronously, so the message has to be polled for. The second
  // message, with null, comes when the wait is over.
  await eventually(() => expect(waits()).toHaveLength(1));
  expect(hub.waits.get(projectId)).toEqual({ job: "an Undo", what: "a board edit" });
  end();
  await Promise.all([other, undone]);
  expect(hub.waits.size).toBe(0);
  expect(waits()).toEqual(["a board edit", null]);
  expect([text(scene, "b.kicad_sch"), existsSync(join(root, "new.kicad_sch"))]).toEqual([sheetOf("b"), false]);
});

it("tells that approved changes, or what brought them back, were taken back outside, and whether all was", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const design = (value: string) => ({
    "amp.kicad_pcb": `(kicad_pcb (gr_text "${value}" (at 0 0) (layer "F.SilkS") (uuid "t")))`,
    "amp.kicad_sch": sheetOf(value),
  });
  save(scene, design("22uF"));
  const threadId = hub.createThread(projectId, { mode: "review" });
  await edit(scene, threadId, design("47uF"));
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  const { step } = scene.events("DraftClosed")[0]!;
  // Copies files in from outside and has the hub look for them. tellFound runs under the project's
  // exclusive hold, and the entry it adds last to `outside` describes this one copy.
  const copyBack = async (files: Record<string, string>) => {
    save(scene, files);
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
    return hub.state.projects[projectId]!.outside!.at(-1)!;
  };
  // Undoes what was found outside and returns the version that this made. When the next copy takes
  // that away again, it is this version which `tookBack` must name, not the approval's step.
  const bringBack = async ({ before, after }: { before: string; after: string }) => {
    const restored = await hub.restore(projectId, before, { undo: true, after });
    if (!restored.ok) throw new Error("Not restored.");
    return restored.after;
  };
  // Both files go from 47uF back to 22uF, which is the whole approval, so the step is in tookBack
  // and in tookAll.
  const copied = await copyBack(design("22uF"));
  expect(copied).toMatchObject({ tookBack: [step], tookAll: [step] });
  const back = await bringBack(copied);
  const { "amp.kicad_sch": sheet } = design("22uF");
  // The board still has 47uF, so the sheet alone takes back a part of what was brought back, and
  // tookAll has to be absent.
  const half = await copyBack({ "amp.kicad_sch": sheet });
  expect(half).toMatchObject({ tookBack: [back] });
  expect(half).not.toHaveProperty("tookAll");
  const again = await bringBack(half);
  // The same copy as before, with another answer: the last bringBack changed just the sheet, so
  // taking back the sheet is now all of it.
  expect(await copyBack({ "amp.kicad_sch": sheet })).toMatchObject({ tookBack: [again], tookAll: [again] });
});

it("tells a chat nothing that others saved since its staged changes began as taken back", async () => {
  // The turn hangs until it is interrupted, which keeps it open while others save and the chat
  // stages. With KiCad running and the board's lock file in place, the board counts as open, so
  // this Agent chat's edit is staged.
  const hangs = { turns: [[{ hang: "polite" as const }]] };
  const scene = await stage({ watch: false, script: hangs, kicadRunning: async () => true });
  const { hub, projectId } = scene;
  // A text's index gives its uuid and position. Another first text, such as V02 for V01, is
  // therefore a change to item 0, and a second text is an added item 1.
  const drawn = (kind: string, ...texts: string[]) =>
    `(kicad_${kind} ${texts.map((text, i) => `(${kind === "pcb" ? "gr_text" : "text"} "${text}" (at ${i} 0) (layer "F.SilkS") (uuid "${i}"))`).join("\n")})`;
  const design = (...texts: string[]) => ({
    "amp.kicad_pcb": drawn("pcb", ...texts),
    "amp.kicad_sch": drawn("sch", ...texts),
  });
  save(scene, { ...design("V01"), "~amp.kicad_pcb.lck": "{}" });
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  // The order matters: the turn began at V01, others save V02, the draft starts from V02, and V03
  // is saved after that. The draft still says V02, which must not read as if V03 had been taken
  // back.
  save(scene, design("V02"));
  await edit(scene, threadId, design("V02", "staged"), ["amp.kicad_pcb"]);
  save(scene, design("V03"));
  const saved = await snapshot(hub, threadId, null);
  hub.interrupt(threadId);
  await scene.turns(threadId, 1);

  const { draft, turns } = scene.thread(threadId);
  const { base } = draft!;
  const [first] = Object.values(turns);
  const staged = [{ type: "added", after: { label: expect.stringContaining("text") } }];
  // The snapshot saw V03, but the comparison starts at the draft's base, V02. That leaves the
  // added text as the one change, in the board and in the sheet.
  expect(await hub.designChanges(threadId, saved!.commit)).toMatchObject({
    from: base,
    board: staged,
    sheets: [{ file: "amp.kicad_sch", changes: staged }],
  });
  // What others saved in the chat's own turn, before the draft, is news to it; the turn's first version tells it, too.
  for (const since of [undefined, first!.base!])
    expect(await hub.designChanges(threadId, since)).toMatchObject({
      from: first!.base,
      board: [{ type: "changed" }, ...staged],
    });
});

it("ends staged changes with the turn in which the chat took them back", async () => {
  const scene = await stage({ script: { turns: [[{ hang: "polite" }]] } });
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId, { mode: "review" });
  const before = text(scene, "amp.kicad_sch");
  await edit(scene, threadId, { "amp.kicad_sch": "staged" });
  await hub.send(threadId, "Take that back.");
  // The call is started by hand and no end is ever committed for it, so it is still open when the
  // turn is interrupted.
  const call = { toolId: "call", name: "mcp__vesk__sch_edit", input: {}, doing: null };
  hub.commit({ type: "ToolStarted", threadId, ...call });
  await edit(scene, threadId, { "amp.kicad_sch": before });
  // Putting the old text back empties the draft's file list but doesn't end the draft: the turn is
  // running and may stage more. It ends with the interrupt below, as discarded, since there is
  // nothing left to approve.
  expect(scene.thread(threadId).draft).toMatchObject({ files: [] });
  hub.interrupt(threadId);
  await eventually(() => expect(scene.thread(threadId).draft).toBeNull());
  expect(scene.events("DraftClosed")).toMatchObject([{ outcome: "discarded", files: [], already: "" }]);
  // Nobody heard of the call's end, but what it did was staged.
  expect(scene.thread(threadId).items.find(({ kind }) => kind === "tool")).toMatchObject({ state: "ok" });
  expect(text(scene, "amp.kicad_sch")).toBe(before);

  // Where the hub was killed in that turn, the next one ends them.
  for (const sheet of ["staged", before]) await edit(scene, threadId, { "amp.kicad_sch": sheet });
  expect(scene.thread(threadId).draft).toMatchObject({ files: [] });
  // No turn runs around these two edits, so no turn's end can close the emptied draft. The
  // restarted hub has to find and end it.
  await scene.restart();
  await eventually(() => expect(scene.thread(threadId).draft).toBeNull());
});

it("lays a draft over a design that moved elsewhere, and refuses one whose own files moved", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  save(scene, { "b.kicad_sch": "b" });
  const threadId = hub.createThread(projectId, { mode: "review" });
  await edit(scene, threadId, { "amp.kicad_sch": "staged" });
  // Neither file is in the draft. An approval that laid the draft's whole folder over the project
  // would lose both, so the two must come through unchanged.
  save(scene, { "b.kicad_sch": "saved since", "new.kicad_sch": "new" });
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, files: [{ path: "amp.kicad_sch" }] });
  expect([text(scene, "amp.kicad_sch"), text(scene, "b.kicad_sch"), text(scene, "new.kicad_sch")]).toEqual([
    "staged",
    "saved since",
    "new",
  ]);

  await edit(scene, threadId, { "amp.kicad_sch": "staged again" });
  save(scene, { "amp.kicad_sch": "saved since" });
  const start = "Design files in these staged changes also changed after staging";
  // The sheet was "staged" at the new draft's base and is "saved since" now, so the draft's
  // version can't simply be laid over it. The refusal names the file and leaves the draft pending.
  expect(await hub.approveDraft(threadId)).toEqual({
    ok: false,
    conflict: `${start}; reapplying the edits requires kicad-cli.`,
    where: ["amp.kicad_sch"],
  });
  // With the folder goes what reapplying the edits needs, and the message changes accordingly. The
  // staged contents come back from the history.
  rmSync(draftDir(hub, threadId), { recursive: true });
  // Two calls at once both find the folder gone. Each must get a root with the complete sheet, not
  // one that the other is still filling.
  const roots = await Promise.all([1, 2].map(() => hub.workingRoot(threadId)));
  expect(roots.map((root) => readFileSync(join(root, "amp.kicad_sch"), "utf8"))).toEqual([
    "staged again",
    "staged again",
  ]);
  expect(await hub.approveDraft(threadId)).toEqual({
    ok: false,
    conflict: `${start}, and the edits cannot be reapplied. They must be redone on the current design.`,
    where: ["amp.kicad_sch"],
  });
  expect(text(scene, "amp.kicad_sch")).toBe("saved since");

  await hub.discardDraft(threadId);
  expect(scene.events("DraftClosed").at(-1)).toMatchObject({ outcome: "discarded", before: null, step: null });
  expect(existsSync(draftDir(hub, threadId))).toBe(false);
  // Discarding where no draft is pending does nothing. The count stays at two: the approval of the
  // first draft and the discard of the second.
  await hub.discardDraft(threadId);
  expect(scene.events("DraftClosed")).toHaveLength(2);
});

it("brings in what was staged beside a sheet also where others have made the same of that, and replaces nothing", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId, { mode: "review" });
  await edit(scene, threadId, { "amp.kicad_sch": "staged" }, [], [{ path: "new.lib", data: ".model new D" }]);
  expect(scene.thread(threadId).draft).toMatchObject({ files: [{ path: "amp.kicad_sch" }], beside: ["new.lib"] });
  // Others have made the very same sheet, so that file needs no writing, but their new.lib differs
  // from the staged one. The approval is refused as a whole instead of replacing their file.
  save(scene, { "amp.kicad_sch": "staged", "new.lib": "other" });
  expect(await hub.approveDraft(threadId)).toEqual({
    ok: false,
    conflict:
      "new.lib is already in the project with other contents. Nothing was written. Move or rename that file, then try again.",
  });
  rmSync(join(scene.root, "new.lib"));
  // With the other new.lib gone, the library is written although the list of changed files is
  // empty: the sheet already matches, which `already` tells, and that must not end the draft
  // before its library is in.
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, files: [], already: expect.any(String) });
  expect(text(scene, "new.lib")).toBe(".model new D");
});

it("takes an edit that it could not record out of the staged changes again", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const history = hub.history(projectId);
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const threadId = hub.createThread(projectId, { mode: "review" });
  const sheet = async () => readFileSync(join(await hub.workingRoot(threadId), "amp.kicad_sch"), "utf8");
  // Bound before any spy is set, so the spy in `fails` can pass calls on to the real capture
  // without calling itself.
  const capture = history.capture.bind(history);
  const full = new Error("No space left on device");
  // Makes one edit fail while it is being recorded. Captures for chains other than a draft's go
  // through, and the spy removes itself before it throws, so later captures work. Without room,
  // materialize fails once as well, so the folder can't be put back from the history at once.
  const fails = async (hasRoom = true) => {
    const recording = vi.spyOn(history, "capture").mockImplementation(async (chain, ...more) => {
      if (typeof chain === "string" || chain.kind !== "drafts") return capture(chain, ...more);
      recording.mockRestore();
      throw full;
    });
    if (!hasRoom) vi.spyOn(history, "materialize").mockRejectedValueOnce(full);
    const beside = [{ path: "models/failed.lib", data: ".model failed D" }];
    await expect(edit(scene, threadId, { "amp.kicad_sch": "failed" }, [], beside)).rejects.toThrow("No space left");
  };
  await fails();
  // There was no draft before this edit, so its failure must leave neither a draft nor a folder
  // with the failed sheet in it.
  expect([scene.thread(threadId).draft, existsSync(draftDir(hub, threadId))]).toEqual([null, false]);
  await edit(scene, threadId, { "amp.kicad_sch": "staged" });
  await fails();
  expect(await sheet()).toBe("staged");
  // Without room for the folder, it is made again once there is some.
  await fails(false);
  // After the failure the folder could not be restored and may hold "failed". The next edit must
  // start from the last recorded contents, so the sheet reads "staged" again with b.kicad_sch
  // added to it.
  await edit(scene, threadId, { "b.kicad_sch": "more" });
  expect(await sheet()).toBe("staged");
  await fails(false);
  // The approval comes right after another failure without room. It brings in what was recorded,
  // not what the folder was left with, and the failed edits' models folder has not reached the
  // project.
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  expect([text(scene, "amp.kicad_sch"), text(scene, "b.kicad_sch")]).toEqual(["staged", "more"]);
  expect(existsSync(join(scene.root, "models"))).toBe(false);
  logged.mockRestore();
});

it("stages a project that lies deep in the person's own repository", async () => {
  const scene = await stage({ watch: false });
  // The parent folder becomes the git repository, so the project is a subfolder of it. The draft's
  // folder then has the project in a subfolder, too, and the working root must name that one, with
  // its closing slash.
  const outer = join(scene.root, "..");
  tool("git", ["init", "-q", outer]);
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId, { mode: "review" });
  await edit(scene, threadId, { "amp.kicad_sch": "staged" });
  expect(await hub.workingRoot(threadId)).toBe(`${join(draftDir(hub, threadId), "amp")}/`);
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, files: [{ path: "amp.kicad_sch" }] });
  expect(text(scene, "amp.kicad_sch")).toBe("staged");
});

it("keeps the draft when an approval fails half-way, and tells what was written and what a discard leaves", async () => {
  const scene = await stage({ watch: false });
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId, { mode: "review" });
  await edit(scene, threadId, { "amp.kicad_sch": "staged", "b.kicad_sch": "b" });
  // The implementation given to vi.fn at the top, which is the real writeFiles. The failing
  // version below uses it to write the first file for real.
  const write = vi.mocked(writeFiles).getMockImplementation()!;
  // One of the two files reaches the disk, then the write fails and says which file it could not
  // take back. The error's list has to match what was written, since the message and the
  // DesignRestored event are made from such knowledge.
  vi.mocked(writeFiles).mockImplementationOnce(async (root, files) => {
    await write(root, files.slice(0, 1));
    throw new PartialWriteError(new Error("no disk"), [files[0]!.path]);
  });
  await expect(hub.approveDraft(threadId)).rejects.toThrow("could not be reverted: amp.kicad_sch");
  const { draft } = scene.thread(threadId);
  expect(draft).not.toBeNull();
  // The draft stays pending although a part of it is in the project, so an event records what was
  // written and from which head. The discard below relies on that to tell what it leaves.
  expect(scene.events("DesignRestored")).toMatchObject([
    { to: draft!.head, files: [{ path: "amp.kicad_sch" }], threadId, undo: false },
  ]);

  save(scene, { "amp.kicad_sch": "staged, and more" });
  // Discarding doesn't revert the file that the failed approval wrote, as the person has worked on
  // it since. It returns the path, and the chat's last item keeps it under `left`.
  expect(await hub.discardDraft(threadId)).toEqual(["amp.kicad_sch"]);
  expect(text(scene, "amp.kicad_sch")).toBe("staged, and more");
  expect(scene.thread(threadId).items.at(-1)).toMatchObject({ outcome: "discarded", left: ["amp.kicad_sch"] });
});

it("holds an Agent chat's changes while KiCad has their file open, and writes them once it is closed", async () => {
  // kicadRunning reads this variable anew at each call, so the test closes KiCad by setting it to
  // false. The lock file stays on disk throughout: without a running KiCad it doesn't count.
  let open = true;
  const scene = await stage({ watch: false, heldPollMs: 20, kicadRunning: async () => open });
  const { hub, projectId, root } = scene;
  const lock = join(root, "~amp.kicad_sch.lck");
  writeFileSync(lock, "{}");
  const threadId = hub.createThread(projectId);
  // The project's settings file is reported with the sheet, though just the sheet has a lock file.
  // The pattern in the next call narrows the list to what this edit would wait for.
  expect(await hub.openInKicad(projectId)).toEqual(["amp.kicad_sch", "amp.kicad_pro"]);
  const waits = await waitsForKicad(hub, threadId, /\.kicad_sch$/);
  expect(waits).toEqual(["amp.kicad_sch"]);
  expect(await draftFolder(hub, threadId, true)).toBeNull();

  // The first one's tool call starts the timer, which must not keep that chat's rights to write.
  const first = hub.createThread(projectId);
  await hub.asChat(first, () => edit(scene, first, { "amp.kicad_sch": "first" }, waits));
  await edit(scene, threadId, { "amp.kicad_sch": "held" }, waits);
  // The first chat has nothing waiting any more and is in plan mode from the next line on, yet the
  // timer that its edit started still has to write the second chat's changes.
  await hub.discardDraft(first);
  hub.setMode(first, "plan");
  expect(scene.thread(threadId).draft?.held).toEqual({ files: waits, blocked: null });
  expect(await editHead({ hub, threadId } as ToolContext, ["a"])).toContain("KiCad has amp.kicad_sch open");
  expect(() => hub.noteDraft(threadId, "Mine.")).toThrow("draft_note is for Staged chats");
  const again = "Staged changes were updated. Review them before applying.";
  expect(await hub.approveDraft(threadId, { head: "an earlier one" })).toEqual({ ok: false, again });
  // KiCad still has the sheet open, so an approval without `force` is answered with the file's
  // name instead of an error, and applyHeld passes the draft over. Both leave the project's sheet
  // as it was.
  expect(await hub.approveDraft(threadId)).toEqual({ ok: false, openInKicad: ["amp.kicad_sch"] });
  await applyHeld(hub);
  expect(text(scene, "amp.kicad_sch")).not.toBe("held");
  open = false;
  const applied = () => eventually(() => expect(scene.thread(threadId).draft).toBeNull());
  await applied();
  expect(text(scene, "amp.kicad_sch")).toBe("held");
  expect(scene.events("DraftClosed").at(-1)).toMatchObject({ outcome: "approved", held: true });
  // Nothing waits any more, so no timer may be left polling.
  expect(hub.heldTimer).toBeNull();

  // The person's Apply may have to wait until they are in by themselves.
  await edit(scene, threadId, { "amp.kicad_sch": "pressed" }, waits);
  // The unasked approval and the person's own run into each other. Whichever does the writing,
  // both answer with the same files, so the person isn't told that there is nothing to approve.
  const both = await Promise.all([hub.approveDraft(threadId, { unasked: true }), hub.approveDraft(threadId)]);
  const went = { ok: true, files: [{ path: "amp.kicad_sch" }] };
  expect(both).toMatchObject([went, went]);

  // Discard stops them on their way in, but for the person's own Apply it comes too late, and says so.
  await edit(scene, threadId, { "amp.kicad_sch": "unwanted" }, waits);
  // Against an approval that nobody asked for, the discard wins although it was called second: the
  // sheet keeps "pressed" from before.
  await Promise.all([hub.approveDraft(threadId, { unasked: true }), hub.discardDraft(threadId)]);
  expect(text(scene, "amp.kicad_sch")).toBe("pressed");
  expect(scene.events("DraftClosed").at(-1)).toMatchObject({ outcome: "discarded" });
  await edit(scene, threadId, { "amp.kicad_sch": "applied" }, waits);
  // allSettled, because here the discard is meant to reject: the person's own approval was called
  // first and goes through.
  const [, late] = await Promise.allSettled([hub.approveDraft(threadId), hub.discardDraft(threadId)]);
  expect(late).toMatchObject({ reason: { message: expect.stringContaining("Undo takes them back") } });
  expect(text(scene, "amp.kicad_sch")).toBe("applied");

  // What waited when the hub stopped goes on waiting.
  open = true;
  await edit(scene, threadId, { "amp.kicad_sch": "later" }, waits);
  await scene.restart();
  open = false;
  await applied();
  expect(text(scene, "amp.kicad_sch")).toBe("later");
});

it("waits longer after each failure to write what waited, and lets others go first", async () => {
  // No timer fires in this test.
  const scene = await stage({ watch: false, heldPollMs: 1_000_000 });
  const { hub, projectId } = scene;
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const start = Date.now();
  // A spy without an implementation passes calls on, so real time runs until `later` sets a fixed
  // one. That is counted in poll periods from `start`: later(3) is three million milliseconds on.
  const clock = vi.spyOn(Date, "now");
  const [failing, other] = [hub.createThread(projectId), hub.createThread(projectId)];
  const approve = vi.spyOn(hub, "approveDraft");
  // Runs one round and returns the chats that it tried to approve, in order. An empty list means
  // that each was still waiting its time out.
  const tried = async () => {
    approve.mockClear();
    await applyHeld(hub);
    return approve.mock.calls.map(([threadId]) => threadId);
  };
  const later = (periods: number) => {
    clock.mockReturnValue(start + periods * 1_000_000);
  };
  const fail = () => approve.mockRejectedValueOnce(new Error("Busy"));

  await edit(scene, failing, { "amp.kicad_sch": "held" }, ["amp.kicad_sch"]);
  fail();
  expect(await tried()).toEqual([failing]);
  // Same moment, second round: the failure just now keeps the chat from being tried again at once.
  expect(await tried()).toEqual([]);
  // Three periods are enough after the first failure, so the chat is tried, and fails, again.
  later(3);
  fail();
  expect(await tried()).toEqual([failing]);
  expect(scene.thread(failing).draft?.held?.blocked).toBe("Busy");
  // Three more periods have passed, the same as before, but after two failures in a row they no
  // longer suffice.
  later(6);
  expect(await tried()).toEqual([]);
  // What it depends on has changed.
  await edit(scene, failing, { "amp.kicad_sch": "held again" });
  await edit(scene, other, { "b.kicad_sch": "held" }, ["amp.kicad_sch"]);
  // The clock still stands at period six. The new edit has lifted the first chat's wait, but the
  // chat that has not failed goes first, although its draft came later.
  expect(await tried()).toEqual([other, failing]);
  expect([text(scene, "amp.kicad_sch"), text(scene, "b.kicad_sch")]).toEqual(["held again", "held"]);
  for (const spy of [logged, clock]) spy.mockRestore();
});

it("writes what waits only beside the design, and takes it for nobody else's", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0 });
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId);
  const model = { path: "models/new.lib", data: ".model new D" };
  // The escaped dollar sign keeps KIPRJMOD as a variable in the sheet, while the model's path is
  // filled in. The sheet thus refers to the library that is staged beside it.
  const sheet = `(kicad_sch (property "Sim.Library" "\${KIPRJMOD}/${model.path}"))`;
  save(scene, { "amp.kicad_sch": sheet });
  // The sheet is written with the text it already has, so the draft changes no file and consists
  // of the library alone.
  await edit(scene, threadId, { "amp.kicad_sch": sheet }, ["amp.kicad_sch"], [model]);
  expect(scene.thread(threadId).draft).toMatchObject({ files: [], beside: [model.path] });
  // A draft without changed files looks like one whose changes are already in the design. It must
  // not be ended as such while its library has yet to be written.
  await hub.endIfMade(threadId);
  expect(scene.thread(threadId).draft).not.toBeNull();
  await applyHeld(hub);
  expect(text(scene, model.path)).toBe(model.data);
  expect(scene.events("DraftClosed")).toMatchObject([{ outcome: "approved" }]);
  expect(scene.events("DraftClosed")[0]).not.toHaveProperty("already");
});

it("tells when KiCad's save takes back what was applied though it had the file open", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0, kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  // The symbol is left open, and `more` has to close it: ")" does just that, while `mine` first
  // adds a field inside the symbol and then a text after it.
  const sheet = (value: string, ...more: string[]) =>
    `(kicad_sch (symbol (lib_id "R") (at 0 0 0) (uuid "r1") (property "Value" "${value}")${more.join("")})`;
  // as a newer KiCad writes the symbol
  const mine = '(dnp no)) (text "mine" (at 9 9 0) (uuid "t1"))';
  save(scene, { "amp.kicad_sch": sheet("10k", ")") });
  writeFileSync(join(root, "~amp.kicad_sch.lck"), "{}");
  const threadId = hub.createThread(projectId);
  await edit(scene, threadId, { "amp.kicad_sch": sheet("11k", ")") }, ["amp.kicad_sch"]);
  // `force` writes although KiCad has the sheet open. KiCad goes on showing the old one, and its
  // next save may overwrite the change, which is what the hub has to follow from here on.
  expect(await hub.approveDraft(threadId, { force: true })).toMatchObject({ ok: true });

  const told = async (saved: string) => {
    save(scene, { "amp.kicad_sch": saved });
    await followOverKicad(hub, projectId);
    return hub.state.projects[projectId]!.overKicad!.map(({ open, lost }) => ({ open, lost }));
  };
  const behind = () => behindInKicad(hub.state.projects[projectId]!, Object.values(hub.state.threads));
  // The file is as the approval left it, so KiCad has not saved over it: nothing is lost, and
  // KiCad is behind the file.
  expect(await told(sheet("11k", ")"))).toEqual([{ open: ["amp.kicad_sch"], lost: [] }]);
  expect(behind()).toEqual(["amp.kicad_sch"]);
  const lost = { open: [], lost: ["amp.kicad_sch"] };
  // The value is back at 10k, so the change is lost. The added field and text must not hide that.
  // KiCad and the file agree again, so nothing is behind.
  expect(await told(sheet("10k", mine))).toEqual([lost]);
  expect(behind()).toEqual([]);
  // A later 11k doesn't clear the entry: what was lost once stays told as lost.
  expect(await told(sheet("11k", mine))).toEqual([lost]);

  // An Undo is no save of KiCad's.
  await edit(scene, threadId, { "amp.kicad_sch": sheet("12k", mine) }, ["amp.kicad_sch"]);
  await hub.approveDraft(threadId, { force: true });
  const { before, after } = hub.state.projects[projectId]!.overKicad!.at(-1)!;
  expect(await hub.restore(projectId, before, { undo: true, after, force: true })).toMatchObject({ ok: true });
  const isOpen = { open: ["amp.kicad_sch"], lost: [] };
  // The first entry stays lost. The approval of 12k and its Undo, both written over an open file,
  // have an entry each, and the Undo's return to 11k must not count as a loss of the 12k.
  expect(await told(sheet("11k", mine))).toEqual([lost, isOpen, isOpen]);
  expect(behind(), "by the Undo alone").toEqual(["amp.kicad_sch"]);

  // One that was written just before the hub failed is told, too, whoever looks for it first.
  const { store } = hub.opts;
  const append = store.append.bind(store);
  for (const [value, look] of [
    ["13k", () => hub.approveDraft(threadId, { known: 0 })],
    ["14k", () => applyHeld(hub)],
  ] as const) {
    await edit(scene, threadId, { "amp.kicad_sch": sheet(value, mine) }, ["amp.kicad_sch"]);
    // Recording that the draft was closed fails while other events go through. The design is then
    // already written but the draft still counts as pending, as after a crash between the two.
    const full = vi.spyOn(store, "append").mockImplementation((event) => {
      if (event.type === "DraftClosed") throw new Error("No room");
      return append(event);
    });
    await expect(hub.approveDraft(threadId, { force: true })).rejects.toThrow("No room");
    full.mockRestore();
    // Both ways of looking must find that the files are in the design, close the draft as
    // approved, and add the entry that was not recorded. Two rounds bring the entries from three
    // to five.
    await look();
    expect(scene.events("DraftClosed").at(-1)).toMatchObject({
      outcome: "approved",
      files: [{ path: "amp.kicad_sch" }],
    });
  }
  expect(hub.state.projects[projectId]!.overKicad).toMatchObject([lost, isOpen, isOpen, isOpen, isOpen]);
});

it("tells apart what KiCad's save took back, and what the person had changed in it", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0, kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  const sheet = (value: string, more = "") =>
    `(kicad_sch (symbol (lib_id "R") (at 0 0 0) (uuid "r1") (property "Value" "${value}"))${more})`;
  const pro = (width: number, more = "") => `{ "board": { "width": ${width} }${more} }`;
  const start = { "amp.kicad_sch": sheet("10k"), "amp.kicad_pro": pro(1), "sub.kicad_sch": sheet("1k") };
  save(scene, start);
  const look = () => hub.exclusive(projectId, () => tellFound(hub, projectId));
  // Looks once before the chat changes anything, so that the contents just saved are the known
  // state and don't turn up later as a change from outside.
  await look();
  writeFileSync(join(root, "~amp.kicad_sch.lck"), "{}");
  const threadId = hub.createThread(projectId);
  const apply = async () => {
    const made = { "amp.kicad_sch": sheet("11k"), "amp.kicad_pro": pro(2), "sub.kicad_sch": sheet("2k") };
    await edit(scene, threadId, made, ["amp.kicad_sch"]);
    expect(await hub.approveDraft(threadId, { force: true })).toMatchObject({ ok: true });
  };
  // KiCad completes the settings.
  const settings = { "amp.kicad_pro": pro(1, ', "erc": {}') };
  const told = async (saved: Record<string, string>) => {
    save(scene, { ...saved, ...settings });
    await look();
    const { overKicad = [], outside = [] } = hub.state.projects[projectId]!;
    return { lost: overKicad.at(-1)!.lost, outside };
  };
  const lost = ["amp.kicad_pro", "amp.kicad_sch"];
  await apply();
  // Sheet and settings are lost. sub.kicad_sch was not saved again and keeps 2k, so it isn't.
  // Nothing is left over for `outside`, as the whole difference is that loss.
  expect(await told({ "amp.kicad_sch": sheet("10k") })).toEqual({ lost, outside: [] });

  save(scene, start);
  await look();
  await apply();
  const mine = '(text "mine" (at 9 9 0) (uuid "t1"))';
  // This save does two things at once: it takes 11k back to 10k and adds the person's text. The
  // loss goes to overKicad, the text to `outside`, which names just the sheet.
  const now = await told({ "amp.kicad_sch": sheet("10k", mine) });
  const { before, after, files } = now.outside.at(-1)!;
  expect([now.lost, files]).toEqual([lost, ["amp.kicad_sch"]]);
  // Undoing the outside entry removes the text alone. The sheet stays at 10k, as the lost change
  // is not part of that entry, and sub.kicad_sch keeps the approved 2k.
  const undone = await hub.restore(projectId, before, { undo: true, after, force: true });
  expect(undone).toMatchObject({ ok: true, files: [{ path: "amp.kicad_sch" }] });
  expect(undone, "the save had nothing to do with the other files").not.toHaveProperty("left");
  expect([text(scene, "amp.kicad_sch"), text(scene, "sub.kicad_sch")]).toEqual([sheet("10k"), sheet("2k")]);
});

it("takes a change that KiCad's save took back for another one once somebody makes it anew", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0, kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  const sheet = (value: string) =>
    `(kicad_sch (symbol (lib_id "R") (at 0 0 0) (uuid "r1") (property "Value" "${value}")))`;
  save(scene, { "amp.kicad_sch": sheet("10k") });
  writeFileSync(join(root, "~amp.kicad_sch.lck"), "{}");
  const threadId = hub.createThread(projectId);
  const apply = async () => {
    await edit(scene, threadId, { "amp.kicad_sch": sheet("11k") }, ["amp.kicad_sch"]);
    await hub.approveDraft(threadId, { force: true });
    const { before, step } = scene.events("DraftClosed").at(-1)!;
    return { before: before!, after: step! };
  };
  // `first` is declared further down. Here it serves just as a type, and `undone` reads its value
  // when called, which has to be after both approvals.
  const undo = ({ before, after }: typeof first) => hub.restore(projectId, before, { undo: true, after, force: true });
  const undone = async () => {
    await followOverKicad(hub, projectId);
    return [first, second].map(({ before, after }) => undoneBy(hub.state.projects[projectId]!, before, after));
  };

  const first = await apply();
  save(scene, { "amp.kicad_sch": sheet("10k") });
  await followOverKicad(hub, projectId);
  const second = await apply();
  const gone = { redo: null, gone: true };
  // Both approvals made the same change from 10k to 11k, and the sheet says 11k. That belongs to
  // the second one; the first stays gone and offers no Redo.
  expect(await undone()).toEqual([gone, null]);
  await undo(second);
  const redo = (await undone())[1]!.redo!;
  expect(await undone()).toEqual([gone, { redo }]);
  // The design is at 10k after the second one's Undo, and the first has nothing of its own left in
  // it. The Undo succeeds without changing a file.
  expect(await undo(first)).toMatchObject({ ok: true, files: [] });
  await hub.restore(projectId, redo.commit, { after: redo.after!, force: true });
  expect(text(scene, "amp.kicad_sch")).toBe(sheet("11k"));
  // The Redo revives the second approval alone. Were the first matched by contents, it would seem
  // to be back as well.
  expect(await undone()).toEqual([gone, null]);
});

it("knows a change that KiCad's save took back for made anew though its part has another uuid then", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0, kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  // The uuid and the reference are set apart, so a part can return with another uuid but the same
  // reference and path, as when it is placed afresh.
  const part = (uuid: string, ref: string, x: number) =>
    `(footprint "C" (layer "F.Cu") (uuid "${uuid}") (at ${x} 0) (property "Reference" "${ref}") (path "/${ref}"))`;
  const track = (uuid: string) => `(segment (start 0 0) (end 5 0) (width 0.2) (layer "F.Cu") (uuid "${uuid}"))`;
  const board = (...items: string[]) => `(kicad_pcb (version 20241229) ${part("c1", "C1", 9)}${items.join("")})`;
  const paths = ["amp.kicad_pcb"];
  save(scene, { "amp.kicad_pcb": board() });
  writeFileSync(join(root, "~amp.kicad_pcb.lck"), "{}");
  const threadId = hub.createThread(projectId);
  await edit(scene, threadId, { "amp.kicad_pcb": board(part("c2", "C2", 0), track("t1")) }, paths);
  await hub.approveDraft(threadId, { force: true });
  const told = async (...items: string[]) => {
    save(scene, { "amp.kicad_pcb": board(...items) });
    await followOverKicad(hub, projectId);
    // The first entry is the one from the forced approval above. It is read after each save to see
    // how that entry has been updated.
    const { lost, anew } = hub.state.projects[projectId]!.overKicad![0]!;
    return { lost, anew };
  };
  expect(await told()).toEqual({ lost: paths, anew: undefined });
  // Another part, and a track like the lost one under another uuid. With C2 still missing, this
  // doesn't count as the change made anew.
  expect(await told(part("c3", "C3", 5), track("t3")), "something else").toEqual({ lost: paths, anew: undefined });
  // C2 is back with the uuid c4 instead of c2. Its reference and path show it to be the same part,
  // so `anew` is set, while `lost` still tells what KiCad's save did.
  expect(await told(part("c4", "C2", 0))).toEqual({ lost: paths, anew: paths });
});

it("leaves what was made anew after KiCad's save to that, also once an older version has come and gone", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0, kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  const sheet = (value: string, other = "1k") =>
    `(kicad_sch (symbol (lib_id "R") (at 0 0 0) (uuid "r1") (property "Value" "${value}")) (symbol (lib_id "R") (at 9 0 0) (uuid "r2") (property "Value" "${other}")))`;
  const made = { "amp.kicad_sch": sheet("11k"), "sub.kicad_sch": sheet("2k") };
  save(scene, { "amp.kicad_sch": sheet("10k"), "sub.kicad_sch": sheet("1k") });
  writeFileSync(join(root, "~amp.kicad_sch.lck"), "{}");
  const threadId = hub.createThread(projectId);
  const apply = async (files: Record<string, string>) => {
    await edit(scene, threadId, files, ["amp.kicad_sch"]);
    await hub.approveDraft(threadId, { force: true });
    const { before, step } = scene.events("DraftClosed").at(-1)!;
    return { before: before!, after: step! };
  };
  // Returns the versions before and after this restore, which is what a second call needs to
  // reverse it.
  const restore = async (to: string, request: RestoreRequest) => {
    const restored = await hub.restore(projectId, to, { force: true, ...request });
    if (!restored.ok) throw new Error("Not restored.");
    return { to: restored.before!, after: restored.after! };
  };
  const { commit: start } = await hub.createCheckpoint(projectId, "");
  const first = await apply(made);
  // KiCad's save puts the first symbol back to 10k and brings 3k for the second, which is the
  // person's own change. The approval after it makes 11k anew on top of that.
  save(scene, { "amp.kicad_sch": sheet("10k", "3k") });
  await tellFound(hub, projectId);
  await apply({ "amp.kicad_sch": sheet("11k", "3k") });
  await tellFound(hub, projectId);

  // Goes to the oldest version and back again. The files end up the same, but the history has two
  // more steps, through which it must still be known whose the 11k is.
  const older = await restore(start, {});
  await restore(older.to, { after: older.after });
  expect(text(scene, "amp.kicad_sch")).toBe(sheet("11k", "3k"));
  // The first approval's 11k was lost, and the one in the sheet is from the second, so this Undo
  // leaves the sheet alone. sub.kicad_sch still has the first one's 2k and goes back to 1k.
  await restore(first.before, { undo: true, after: first.after });
  expect([text(scene, "amp.kicad_sch"), text(scene, "sub.kicad_sch")]).toEqual([sheet("11k", "3k"), sheet("1k")]);
});

it("no longer says that KiCad's save took a change back once a Redo or an older version has brought it there", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0, kicadRunning: async () => true });
  const { hub, projectId, root } = scene;
  const sheet = (value: string) =>
    `(kicad_sch (symbol (lib_id "R") (at 0 0 0) (uuid "r1") (property "Value" "${value}")))`;
  const made = { "amp.kicad_sch": sheet("11k"), "sub.kicad_sch": sheet("2k") };
  save(scene, { "amp.kicad_sch": sheet("10k"), "sub.kicad_sch": sheet("1k") });
  writeFileSync(join(root, "~amp.kicad_sch.lck"), "{}");
  const threadId = hub.createThread(projectId);
  await edit(scene, threadId, made, ["amp.kicad_sch"]);
  await hub.approveDraft(threadId, { force: true });
  const { before, step } = scene.events("DraftClosed").at(-1)!;
  // Follows KiCad's saves first, then looks up the entry for this one approval. An empty list
  // means that the change is in the design again.
  const lost = async () => {
    await followOverKicad(hub, projectId);
    return overKicad(hub.state.projects[projectId]!, step)?.lost;
  };
  const restore = async (to: string, request: RestoreRequest) => {
    const restored = await hub.restore(projectId, to, { force: true, ...request });
    if (!restored.ok) throw new Error("Not restored.");
    return { to: restored.before!, after: restored.after! };
  };

  save(scene, { "amp.kicad_sch": sheet("10k") });
  expect(await lost()).toEqual(["amp.kicad_sch"]);
  // Goes to the approved version itself, so its 11k is back as the same change, and the loss is no
  // longer told.
  const older = await restore(step!, {});
  expect(await lost()).toEqual([]);
  // Reversing that restore puts the sheet back to 10k, and with it the loss has to be told again.
  await restore(older.to, { undo: true, after: older.after });
  expect([text(scene, "amp.kicad_sch"), await lost()]).toEqual([sheet("10k"), ["amp.kicad_sch"]]);
  await restore(step!, {});
  expect(await lost()).toEqual([]);
  // KiCad still has the file open as it was.
  save(scene, { "amp.kicad_sch": sheet("10k") });
  expect(await lost()).toEqual(["amp.kicad_sch"]);

  // As a sync does: that is another change, and comes back as such.
  save(scene, made);
  expect(await lost()).toEqual(["amp.kicad_sch"]);
  // The sync's 11k was another change, and going to an older version and back doesn't turn it into
  // the approved one. The text is 11k, yet the loss is still told.
  const now = await restore(before!, {});
  await restore(now.to, { after: now.after });
  expect([text(scene, "amp.kicad_sch"), await lost()]).toEqual([sheet("11k"), ["amp.kicad_sch"]]);
});

it("says of changes that wait only what they wait for", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0, kicadRunning: async () => true });
  const threadId = scene.hub.createThread(scene.projectId);
  const lock = (name: string) => writeFileSync(join(scene.root, `~${name}.lck`), "{}");
  const told = () => editHead({ hub: scene.hub, threadId } as ToolContext, ["a"]);
  save(scene, { "amp.kicad_pcb": "(kicad_pcb)" });
  lock("amp.kicad_pcb");
  // The draft waits for the board but changes the sheet. What the chat is told goes by the changed
  // files, so the open board isn't given as a reason until the sheet has a lock file as well.
  await edit(scene, threadId, { "amp.kicad_sch": "(kicad_sch)" }, ["amp.kicad_pcb"]);
  expect(await told()).toContain("KiCad has none of the changed files open, so this goes into the design");
  lock("amp.kicad_sch");
  expect(await told()).toContain("KiCad has amp.kicad_sch open, so this waits");
});

it("says why held changes don’t go in for as long as that is so", async () => {
  const scene = await stage({ watch: false, heldPollMs: 0, script: { turns: [[{ hang: "polite" }]] } });
  const { hub, projectId } = scene;
  // Those of a project that was taken out keep no others waiting.
  const removed = await hub.addProject(scratch("removed"));
  await edit(scene, hub.createThread(removed), { "a.kicad_sch": "held" }, ["a.kicad_sch"]);
  hub.removeProject(removed);
  const threadId = hub.createThread(projectId);
  await edit(scene, threadId, { "amp.kicad_sch": "held" }, ["amp.kicad_sch"]);
  expect(await editHead({ hub, threadId } as ToolContext, ["a"])).toContain(
    "KiCad has none of the changed files open, so this goes",
  );
  // The sheet changes after it was staged, which makes a conflict. It comes to light further down,
  // since the other chat's running turn holds the approval back first.
  save(scene, { "amp.kicad_sch": "saved in KiCad" });
  const busy = hub.createThread(projectId);
  await hub.send(busy, "Go.");
  await applyHeld(hub);
  // Waiting for another chat's turn is no failure, so no reason is recorded. The person's own
  // approval, in contrast, is answered with an error that says what it waits for.
  expect(scene.thread(threadId).draft?.held?.blocked).toBeNull();
  await expect(hub.approveDraft(threadId)).rejects.toThrow(
    "to finish before approving. These changes then go in by themselves.",
  );

  hub.interrupt(busy);
  await scene.turns(busy, 1);
  await applyHeld(hub);
  // With the turn over, the draft is tried and the conflict found. The reason stays on the draft,
  // and the chat is told of it in place of the waiting.
  expect(scene.thread(threadId).draft?.held?.blocked).toContain("also changed after staging");
  expect(await editHead({ hub, threadId } as ToolContext, ["a"])).toMatch(
    /could not go into the design: Design files.* press “Discard and redo”/,
  );
  const other = hub.createThread(projectId);
  await edit(scene, other, { "b.kicad_sch": "held" }, ["amp.kicad_sch"]);
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  // The same failure twice in a row: both rounds try the write, but the log gets one line, so a
  // lasting fault doesn't fill it at each poll.
  for (const reason of ["Busy", "Busy"]) {
    vi.mocked(writeFiles).mockRejectedValueOnce(new Error(reason));
    await applyHeld(hub);
  }
  expect(logged.mock.calls).toEqual([[expect.stringMatching(/waited for KiCad failed: Busy$/)]]);
  expect(scene.thread(other).draft?.held?.blocked).toBe("Busy");
  logged.mockRestore();
  // A plain error is tried again in the next round here. An UnwritableError is not, until
  // something changes that the write depends on, so the call count below stays the same.
  vi.mocked(writeFiles).mockRejectedValueOnce(new UnwritableError("The folder is read-only"));
  await applyHeld(hub);
  expect(scene.thread(other).draft?.held?.blocked).toBe("The folder is read-only");
  // Nothing has changed that it could depend on.
  const tries = vi.mocked(writeFiles).mock.calls.length;
  await applyHeld(hub);
  expect(vi.mocked(writeFiles).mock.calls).toHaveLength(tries);

  // What was put right while the hub was away goes in.
  await scene.restart();
  await applyHeld(scene.hub);
  expect(text(scene, "b.kicad_sch")).toBe("held");
  expect(scene.thread(threadId).draft?.held).toMatchObject({
    blocked: expect.stringContaining("also changed after staging"),
    where: ["amp.kicad_sch"],
  });
  // Just the conflicting chat is left: the removed project's draft doesn't count. In "review" mode
  // the changes await the person's approval instead of KiCad, so the list is empty, and the
  // discard's event has no `held`.
  expect(heldChats(scene.hub)).toHaveLength(1);
  scene.hub.setMode(threadId, "review");
  expect(heldChats(scene.hub)).toEqual([]);
  await scene.hub.discardDraft(threadId);
  expect(scene.events("DraftClosed")[1]).not.toHaveProperty("held");
  expect(text(scene, "amp.kicad_sch")).toBe("saved in KiCad");
});

it("tells which parts a board step takes in only when it is made again, and not that their nets have other names", () => {
  const part = (ref: string, value: string, ...nets: string[]) => {
    // Pads are numbered from 1 in the order of the nets. An empty name gives a pad without a net,
    // which the report shows as a dash.
    const pads = nets.map((net, i) => `(pad "${i + 1}" smd rect (at ${i} 0) (size 1 1)${net && ` (net "${net}")`})`);
    const fields = `(property "Reference" "${ref}") (property "Value" "${value}")`;
    return `(footprint "R" (layer "F.Cu") (uuid "${ref}") (at 0 0) ${fields} ${pads.join(" ")})`;
  };
  const board = (...parts: string[]) => `(kicad_pcb ${parts.join("\n")})`;
  const [r1, r2] = [part("R1", "2k", "A", "B"), part("R2", "1k", "A", "C")];
  const base = board(part("R1", "1k", "A", "B"), r2, part("R3", "1k", "C", ""));
  const made = [part("R1", "2k", "New", "B"), part("R2", "7k", "New", "C"), part("R3", "3k", "B", "C")];
  const head = board(r1, r2, part("R3", "1k", "C", ""));
  // R1 has 2k in the staged board as well, so that is nothing new. Net A became New on both its
  // pads, which is a mere renaming. C still exists on R2, so R3's pad 1 going from C to B is a
  // real rewiring. For a held draft that rewiring alone is told, not R2's new value or the added
  // R4.
  const beyond = (isHeld: boolean) => partsBeyond(base, head, base, board(...made, part("R4", "5k", "New")), isHeld);
  const rewired = "R3 (1k) pad 1 C → B, pad 2 — → C, value 1k → 3k";
  expect(beyond(false)).toEqual(["R2 (1k) value 1k → 7k", rewired, "R4 (5k) added"]);
  expect(beyond(true)).toEqual([rewired]);
});

it("tells which parts a board step puts elsewhere when it is made again", () => {
  // The outline is 50 by 50. R5, at 80 5 and 82 5, lies outside of it, so where it ends up there
  // is not worth telling.
  const edge = '(gr_rect (start 0 0) (end 50 50) (layer "Edge.Cuts"))';
  const board = (parts: Record<string, string>) =>
    `(kicad_pcb ${edge} ${Object.entries(parts).map(
      ([ref, at]) => `(footprint "R" (layer "F.Cu") (uuid "${ref}") (at ${at}) (property "Reference" "${ref}"))`,
    )})`;
  const base = { R1: "5 5", R2: "10 5", R3: "15 5", R4: "20 5" };
  // R1 finds its place taken, R2 doesn't, the person moved R3, too, and R5 has yet to be placed.
  const head = { ...base, R1: "30 5 90", R2: "35 5", R3: "40 5", R5: "80 5" };
  const now = { ...base, R3: "16 5", R4: "30 5" };
  const made = { ...now, R1: "30 8", R2: "35 5", R3: "41 5", R5: "82 5" };
  const [one, two, three, four] = [base, head, now, made].map(board);
  // R1 was staged at 30 5, turned by 90°, but R4 has moved there since, so R1 lands at 30 8 and is
  // told. R2 gets its staged place. R3 differs, too, 41 5 for 40 5, but the person had moved it
  // from 15 5 to 16 5.
  expect(partsElsewhere(one!, two!, three!, four!)).toEqual(["R1 at 30 8 instead of 30 5 (90°)"]);
});
