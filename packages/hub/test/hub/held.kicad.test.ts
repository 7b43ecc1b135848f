// Changes of a design that KiCad's own editors have open.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { contentHash, writeFiles } from "@gavrovesk/hub/design/write";
import { applyHeld, heldBeforeWriting, kicadBoard } from "@gavrovesk/hub/hub/held";
import { reloadMissed, throughKicad } from "@gavrovesk/hub/hub/held/editor";
import { observe } from "@gavrovesk/hub/hub/projects";
import { apiSockets } from "@gavrovesk/hub/kicad/api/client";
import { type LinkedBoard, sameBoard } from "@gavrovesk/hub/kicad/api/link";
import { editHead } from "@gavrovesk/hub/mcp/design";
import type { ToolContext } from "@gavrovesk/hub/mcp/registry";
import { BoardFile } from "@gavrovesk/kicad/board";
import { expect, it, vi } from "vitest";
import { DEMOS, openEditor } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { eventually } from "../../../../testing/wait.js";
import { type Scene, stage } from "./stage.js";
import { withValue } from "./undoing.js";

/**
 * Both names are relative to the project root, as the hub's file lists have them. Tests join them
 * with `scene.root` to reach the disk.
 */
const PCB = "ecc83-pp.kicad_pcb";
const SHEET = "ecc83-pp.kicad_sch";
/**
 * Compared whole, either as one entry of an edit's `summary` or as the `kicad` field of a restore,
 * an approval or `throughKicad`.
 */
const RELOADED = "Reloaded in the KiCad board editor (its undo history starts here).";

/**
 * The given scene is spread last, so a test can replace any of these settings. The script has one
 * turn that hangs, so a chat that was sent something stays busy until the test interrupts it. With
 * `watch` off, tests call `observe` after writing a file themselves.
 */
const amplifier = async (scene: Scene = {}) =>
  stage({
    watch: false,
    design: join(DEMOS, "ecc83"),
    kicads: KICADS,
    kicadSockets: apiSockets,
    script: { turns: [[{ hang: "polite" }]] },
    ...scene,
  });

/** The amplifier with its board open in KiCad. */
async function opened() {
  // Waits in two steps, first until the hub finds the editor and then until the editor answers for
  // the board. The returned `saved` reads the disk on each call, so it never shows what only the
  // editor holds.
  const scene = await amplifier();
  const file = join(scene.root, PCB);
  const editor = await openEditor("pcbnew", file, { api: true });
  // The link is invalidated first so that each poll looks for the editor anew. It goes through
  // `scene.hub` and not a captured hub, so it still works after `scene.restart()`.
  const find = () => {
    scene.hub.kicadLink.invalidate(file);
    return scene.hub.kicadLink.find(file);
  };
  /** A KiCad that has just reloaded may answer late, and a change then goes without it. */
  const answering = () => eventually(async () => expect(await find()).not.toBeNull(), 200);
  await answering();
  const linked = (await find())!;
  // A link can exist before the editor is able to answer for its board, so the footprints are
  // asked for until the call stops failing.
  const ready = () => linked.api.footprints(linked.board);
  await eventually(ready, 200);
  return { scene, editor, linked, answering, file, saved: () => readFileSync(file, "utf8") };
}

/** The person turns a part and does not save. */
async function turn({ api, board }: LinkedBoard, ref: string): Promise<void> {
  // The copy from before the turn is what the loop below compares with, since nothing else here
  // tells that the editor has finished.
  const before = await api.boardCopy(board);
  const part = (await api.footprints(board)).find((footprint) => footprint.ref === ref)!;
  // The action works on the selection, so anything already selected has to go first or it would be
  // turned along with the part.
  await api.clearSelection(board);
  await api.select(board, [part.id]);
  await api.runAction("pcbnew.InteractiveEdit.rotateCw");
  // The return of `runAction` is not taken as proof that the part has turned. The board is copied
  // until it differs from `before`, and the selection is left empty for what follows.
  await eventually(async () => {
    await api.clearSelection(board);
    expect(await api.boardCopy(board)).not.toBe(before);
  }, 200);
}

/**
 * Takes board text, so the file and the editor's copy can be compared alike. Only value and angle
 * are kept: the value shows the hub's change, the angle what the person did.
 */
const part = (text: string, ref: string) => {
  const { value, angle } = new BoardFile(PCB, text).footprint(ref)!;
  return { value, angle };
};

// R4 carries two changes through this test: the person's turn, which only the editor holds, and
// the value the hub sets. Every write has to keep the first while it adds or removes the second.
it("changes a board on the editor's unsaved copy, shows it there, and takes the change back to that copy", async () => {
  const { scene, linked, saved } = await opened();
  const { hub, projectId } = scene;
  const before = part(saved(), "R4");
  // An earlier KiCad saved it, and this one writes some of it otherwise.
  expect(await kicadBoard(hub, projectId)).toEqual({ open: true, unsaved: false });
  await turn(linked, "R4");
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  expect(await kicadBoard(hub, projectId)).toEqual({ open: true, unsaved: true });
  // Taken before the edit, as the state that the undo further down must bring back.
  const unsaved = await linked.api.boardCopy(linked.board);
  const turned = part(unsaved, "R4");
  expect(turned).not.toEqual(before);

  // The board follows the value in the schematic.
  const edit = { op: "set_fields", target: "R4", fields: { Value: "48K" } } as const;
  // The edit names only a schematic field, yet the board is among the written files because R4's
  // value there has to follow.
  const done = await hub.editSchematic(projectId, { threadId, ops: [edit] });
  expect(done).toMatchObject({ ok: true, files: [SHEET, PCB], summary: expect.arrayContaining([RELOADED]) });
  // The angle comes from the editor's unsaved copy and the value from the edit. Had the hub
  // started from the file on disk, R4 would have its old angle here.
  expect(part(saved(), "R4")).toEqual({ ...turned, value: "48K" });
  expect(sameBoard(await linked.api.boardCopy(linked.board), saved())).toBe(true);
  expect(await kicadBoard(hub, projectId)).toEqual({ open: true, unsaved: false });
  // What the person had done there is theirs in History.
  expect(hub.state.projects[projectId]!.outside).toMatchObject([{ files: [PCB] }]);

  // The scripted turn hangs, so it must be interrupted before `scene.turns` can see it end. Its
  // `base` is the version to go back to.
  hub.interrupt(threadId);
  await scene.turns(threadId, 1);
  const { base } = Object.values(scene.thread(threadId).turns)[0]!;
  // Undoing does not lead back to the file as it was on disk, where R4 was not yet turned. It
  // leads to the copy the person had open: the old value at the turned angle.
  expect(await hub.restore(projectId, base!, { undo: true, threadId })).toMatchObject({ ok: true, kicad: RELOADED });
  expect(sameBoard(saved(), unsaved)).toBe(true);
  expect(part(await linked.api.boardCopy(linked.board), "R4")).toEqual(turned);

  // So does the approval of a staged change.
  const staged = hub.createThread(projectId, { mode: "review" });
  expect(await hub.editSchematic(projectId, { threadId: staged, ops: [edit] })).toMatchObject({
    ok: true,
    files: [SHEET, PCB],
  });
  // Turned after the change was staged, so the approval cannot use the staged board as it is. It
  // is made again on the open copy, which `replayed` reports.
  await turn(linked, "R1");
  const open = await linked.api.boardCopy(linked.board);
  const approved = await hub.approveDraft(staged);
  expect(approved).toMatchObject({ ok: true, replayed: true, kicad: RELOADED });
  expect(part(saved(), "R1")).toEqual(part(open, "R1"));
  expect(part(saved(), "R4")).toEqual({ ...turned, value: "48K" });
  // `before` is the version from just ahead of the approval's write. It must hold the turn of R1
  // that was never saved, or the person could not get back to it.
  const kept = approved.ok ? await hub.history(projectId).read(approved.before!, PCB) : "";
  expect(sameBoard(kept.toString(), open)).toBe(true);
  expect(hub.state.projects[projectId]!.outside).toMatchObject([{ files: [PCB] }, { files: [PCB] }]);
});

// Here the agent edits the board directly. R4 is turned but not saved, and must come through an
// edit that only concerns C2.
it("has an agent's board edit judged on the editor's unsaved copy, and stages it for a Staged chat", async () => {
  const { scene, linked, saved } = await opened();
  const { hub, projectId } = scene;
  const threadId = hub.createThread(projectId);
  await hub.send(threadId, "Go.");
  await turn(linked, "R4");
  const turned = part(await linked.api.boardCopy(linked.board), "R4");
  const at = (ref: string) => new BoardFile(PCB, saved()).footprint(ref)!.at;
  const [x, y] = at("C2");

  // Pads without a net are dropped by the `?? []`. The move takes C2's tracks away, so the nets
  // are collected for the routing step that follows it.
  const nets = new BoardFile(PCB, saved()).footprint("C2")!.pads.flatMap(({ net }) => net ?? []);
  const ops = [
    { op: "move", ref: "C2", by: [0, 0.5], tracks: "remove" },
    { op: "route_step", nets },
  ];
  const done = await hub.editPcb(projectId, { threadId, ops, apply: true });
  expect(done).toMatchObject({ ok: true, files: [PCB], summary: expect.arrayContaining([RELOADED]) });
  // Moved by [0, 0.5], so x stays and y grows by 0.5.
  expect(at("C2")).toEqual([x, y + 0.5]);
  expect(part(saved(), "R4")).toEqual(turned);
  expect(sameBoard(await linked.api.boardCopy(linked.board), saved())).toBe(true);
  expect(scene.events("PcbEdited")).toMatchObject([{ threadId, readback: true }]);
  expect(scene.events("PcbEdited")[0]!.ops[0]).toMatchObject({ target: "move C2" });

  const staged = hub.createThread(projectId, { mode: "review" });
  // The same `apply: true` as above, but in a review chat it only stages. The file keeps C2
  // unlocked until the draft is approved.
  expect(
    await hub.editPcb(projectId, { threadId: staged, ops: [{ op: "lock", refs: ["C2"] }], apply: true }),
  ).toMatchObject({ ok: true });
  const locked = () => new BoardFile(PCB, saved()).footprint("C2")!.locked;
  expect(locked()).toBe(false);
  hub.interrupt(threadId);
  await scene.turns(threadId, 1);
  expect(await hub.approveDraft(staged)).toMatchObject({ ok: true });
  expect(locked()).toBe(true);
});

// Each part of this test lets something else happen between the hub's write and KiCad's reload. It
// then checks what the person is told and which value is in the file.
it("says what happened in KiCad when it did not reload, and refuses the next change until the person chose", async () => {
  const { scene, editor, linked, answering, saved } = await opened();
  const { projectId, root } = scene;
  // These are reassigned after every restart. `change` and `close` read them when called, so they
  // follow the new hub and its link without being made again.
  let { hub } = scene;
  let { api, board } = linked;
  /** Gives R4 another value, while something happens in KiCad right after the write. */
  const change = async (value: string, meanwhile: () => Promise<unknown> = async () => {}) => {
    // Without a link the change would be written without KiCad, and the messages tested here would
    // not come up.
    await answering();
    return hub.exclusive(projectId, async () =>
      throughKicad(
        hub,
        projectId,
        await heldBeforeWriting(hub, projectId),
        async (_held, heldNow, open) => {
          // Text and hash are read together, so the write below can insist on exactly the content
          // that was edited.
          const { text, expect: hash } = await open!.read();
          // Without the g flag only the first value such as "47K" is replaced, and the tests read
          // it back as R4's. For "41K" the result is `"Value" "41K"`.
          const next = text.replace(/("Value" )"4\d+K"/, `$1"${value}"`);
          // Asked again right before writing, because an editor may have taken the board since
          // `heldBeforeWriting`. Returning false reports that nothing was written.
          if ((await heldNow([PCB])).length > 0) return false;
          await writeFiles(root, [{ path: PCB, data: next, expect: hash }]);
          // Runs after the file is written but before `throughKicad` gets the result, which is the
          // gap in which KiCad still shows the old board.
          await meanwhile();
          return true;
        },
        (written) => written,
      ),
    );
  };

  // Makes KiCad save at the moment the next copy of its board is taken, later than a save made
  // straight after the write. The real method is bound first so that the replacement can still
  // call it, and it replaces one call only.
  const saveNext = async () => {
    const copy = api.boardCopy.bind(api);
    vi.spyOn(api, "boardCopy").mockImplementationOnce(async (of) => {
      await api.save(of);
      return copy(of);
    });
  };
  expect(await change("41K", saveNext)).toMatchObject({
    kicad: expect.stringMatching(/^KiCad saved its board over this change before reloading/),
  });
  // KiCad still held the old board, so its save put 47K back over the 41K.
  expect(part(saved(), "R4").value).toBe("47K");
  expect(await change("41K", () => api.save(board))).toMatchObject({
    kicad: expect.stringMatching(/^KiCad saved its board over this change before reloading/),
  });
  expect(await change("42K", () => turn(linked, "R1"))).toMatchObject({
    kicad: expect.stringMatching(/^The board changed in KiCad meanwhile, so KiCad did not reload it/),
  });
  // Nobody saved over it this time, so the file has 42K while the editor holds the turn of R1
  // without that value. The next change is refused because of this, even after a restart.
  expect(part(saved(), "R4").value).toBe("42K");
  await scene.restart();
  hub = scene.hub;
  await answering();
  ({ api, board } = (await hub.kicadLink.find(join(root, PCB)))!);
  await expect(change("43K")).rejects.toThrow("while KiCad was missing Vesk’s last change. Nothing was written.");
  expect(part(saved(), "R4").value).toBe("42K");
  // Reverting is one way for the person to choose: the editor loads the file and drops the turn.
  // After that changes go through again.
  await api.revert(board);
  expect(await change("44K")).toMatchObject({ result: true, kicad: RELOADED, kept: null });

  // The hub ends before KiCad has reloaded, and the next one must not take what KiCad still holds for newer work.
  await change("43K", () => scene.restart());
  hub = scene.hub;
  await answering();
  ({ api, board } = (await hub.kicadLink.find(join(root, PCB)))!);
  // The file has 43K by now and the editor still 44K. That difference is the hub's own unloaded
  // change, so the board must not count as unsaved.
  expect(part(await api.boardCopy(board), "R4").value).toBe("44K");
  expect(await kicadBoard(hub, projectId)).toEqual({ open: true, unsaved: false });
  expect(await change("44K")).toMatchObject({ result: true, kicad: RELOADED, kept: null });
  await change("43K", () => scene.restart());
  hub = scene.hub;
  await answering();
  ({ api, board } = (await hub.kicadLink.find(join(root, PCB)))!);
  // As it does when it opens a project: the person's next save would take the change back.
  await reloadMissed(hub, projectId);
  expect(part(await api.boardCopy(board), "R4").value).toBe("43K");

  // A change that writes nothing in the end leaves no version behind.
  await turn({ ...linked, api, board }, "R1");
  // What a change would have missed that was cut off before it wrote is still the person's work.
  const [copy, was] = [await api.boardCopy(board), contentHash(saved())];
  await hub.missedReloads.set(join(root, PCB), { editor: api.token, copy, was, is: "" });
  expect(await kicadBoard(hub, projectId)).toEqual({ open: true, unsaved: true });
  const head = await hub.history(projectId).head({ kind: "projects", id: projectId });
  // The last argument tells from the result whether anything was written. Here it says no although
  // `keep` has returned a version, so the history's head must be the same before and after.
  const nothing = throughKicad(
    hub,
    projectId,
    [PCB],
    async (_held, _heldNow, open) => open!.keep(),
    () => false,
  );
  expect(await nothing).toMatchObject({ result: expect.stringMatching(/^[0-9a-f]{40}/), kicad: null, kept: null });
  expect(await hub.history(projectId).head({ kind: "projects", id: projectId })).toBe(head);

  // Waits until the link is seen to be closed, so that the hub cannot still try to reload a board
  // in an editor that is gone.
  const close = async () => {
    editor.kill("SIGKILL");
    await eventually(() => expect(api.open).toBe(false));
  };
  expect(await change("45K", close)).toMatchObject({
    reload: "shown",
    kicad: "The KiCad board editor closed before reloading the board; the change is in the file.",
  });
  expect(part(saved(), "R4").value).toBe("45K");
});

// `running` decides what the hub is told about KiCad, and the test switches it to open and close
// the schematic again without starting another editor.
it("writes an agent's change of a sheet once the schematic editor has closed it", async () => {
  let running = true;
  const scene = await amplifier({ heldPollMs: 100, kicadRunning: async () => running });
  const { hub, projectId, root } = scene;
  const before = readFileSync(join(root, SHEET), "utf8");
  const editor = await openEditor("eeschema", join(root, SHEET));
  const threadId = hub.createThread(projectId);
  const edit = { op: "set_fields", target: "R4", fields: { Value: "48K" } } as const;
  expect(await hub.editSchematic(projectId, { threadId, ops: [edit] })).toMatchObject({ ok: true });
  expect(scene.thread(threadId).draft?.held).toMatchObject({ blocked: null });
  // Trying to apply at once changes nothing while the editor is open. The change waits in the
  // draft, and `blocked` is null because no other change is in its way.
  await applyHeld(hub);
  expect(readFileSync(join(root, SHEET), "utf8")).toBe(before);

  editor.kill("SIGKILL");
  running = false;
  // Nobody approves here: the poll finds the sheet free and applies the draft by itself.
  await eventually(() => expect(scene.thread(threadId).draft).toBeNull());
  expect(scene.events("DraftClosed")).toMatchObject([{ outcome: "approved", held: true }]);
  expect(readFileSync(join(root, SHEET), "utf8")).toContain('"Value" "48K"');
  // The person has saved another value since, and tried in vain to apply the change.
  running = true;
  const change = { ...edit, fields: { Value: "49K" } };
  expect(await hub.editSchematic(projectId, { threadId, ops: [change] })).toMatchObject({ ok: true });
  // The waiting change was made on 48K, and the person's file now says 50K.
  const saved = readFileSync(join(root, SHEET), "utf8").replace('"Value" "48K"', '"Value" "50K"');
  writeFileSync(join(root, SHEET), saved);
  // Who looks at it meanwhile sees what it does to that value, and changes nothing by looking.
  const [seen, answer] = await Promise.all([hub.previewDraft(threadId), hub.approveDraft(threadId, { force: true })]);
  const history = hub.history(projectId);
  expect(String(await history.read(seen.base!, SHEET))).toBe(saved);
  expect(String(await history.read(seen.head, SHEET))).toBe(saved.replace('"50K"', '"49K"'));
  // The footprint stays, and would only hide the values.
  expect(answer).toMatchObject({
    again: expect.stringContaining("staged: “R4: 48K → 49K” became “R4: 50K → 49K”. Nothing"),
  });
  running = false;
  await applyHeld(hub);
  // The sheet is free now, but the change would replace the person's 50K, so it waits for an
  // approval instead of being applied.
  expect(readFileSync(join(root, SHEET), "utf8")).toBe(saved);
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  const applied = saved.replace('"50K"', '"49K"');
  expect(readFileSync(join(root, SHEET), "utf8")).toBe(applied);

  // What the person has put right again is told no longer, and the person still decides.
  running = true;
  await hub.editSchematic(projectId, { threadId, ops: [{ ...edit, fields: { Value: "51K" } }] });
  // The chat's 51K was made on 49K, and this puts 50K in the file, so R4 is in the way again.
  writeFileSync(join(root, SHEET), saved);
  await hub.approveDraft(threadId, { force: true });
  const held = () => scene.thread(threadId).draft?.held;
  expect(held()).toMatchObject({ blocked: expect.stringContaining("R4"), where: [SHEET] });
  // It goes on being told while it is looked at again after another change.
  const told = () => scene.events("DraftBlocked").map(({ reason }) => reason);
  // Only the events after this count are compared, so the check needs exactly one new message,
  // about R4, although the value changed on disk is another part's.
  const { length } = told();
  writeFileSync(join(root, SHEET), saved.replace('"1.5K"', '"1.6K"'));
  observe(hub, projectId, 0);
  await eventually(() => expect(told().slice(length)).toEqual([expect.stringContaining("R4")]));
  // Back to 49K, the value the change was made on, which leaves nothing in its way.
  writeFileSync(join(root, SHEET), applied);
  observe(hub, projectId, 0);
  await eventually(() => expect(held()?.blocked).toBeNull());
  running = false;
  await applyHeld(hub);
  // `asked` outlives `blocked`. Once the person was asked, the draft is not applied by itself any
  // more, even with the sheet free.
  expect(held()).toEqual({ files: [SHEET], blocked: null, asked: true });
  expect(await editHead({ hub, threadId } as ToolContext, ["a"])).toContain("until the person applies them");
  expect(readFileSync(join(root, SHEET), "utf8")).toBe(applied);
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  const last = saved.replace('"50K"', '"51K"');
  expect(readFileSync(join(root, SHEET), "utf8")).toBe(last);

  // What another has set to the same value leaves nothing to review.
  running = true;
  const both = ["R3", "R4"].map((target) => ({ ...edit, target, fields: { Value: "52K" } }));
  await hub.editSchematic(projectId, { threadId, ops: both });
  writeFileSync(join(root, SHEET), last.replace('"51K"', '"52K"'));
  running = false;
  await eventually(() => expect(held()).toBeUndefined());
  // R4 was set to 52K by hand, so only R3 was left to write. That was applied without asking,
  // which gives two such values.
  expect(readFileSync(join(root, SHEET), "utf8").match(/"Value" "52K"/g)).toHaveLength(2);

  // Where that was all, the board alone is left to follow, or nothing.
  const end = async (value: string, next: string, files: readonly string[], isOpen = false) => {
    running = true;
    await hub.editSchematic(projectId, { threadId, ops: [{ ...edit, fields: { Value: next } }] });
    for (const file of files) {
      const text = readFileSync(join(root, file), "utf8");
      // Starts at "R4" because R3 has the value 52K as well at the first call. `[^]*?` also
      // crosses line breaks and stops at the first fitting value.
      writeFileSync(join(root, file), text.replace(new RegExp(`("R4"[^]*?"Value" )"${value}"`), `$1"${next}"`));
    }
    observe(hub, projectId, 0);
    running = isOpen;
    await eventually(() => expect(held()).toBeUndefined());
    return scene.events("DraftClosed").at(-1);
  };
  // The sheet already has 53K, so only the board is written. In the next case both files have 54K,
  // and the draft closes with no files even while KiCad counts as open.
  expect(await end("52K", "53K", [SHEET])).toMatchObject({ files: [{ path: PCB }] });
  expect(await end("53K", "54K", [SHEET, PCB], true)).toMatchObject({ files: [], already: "you", held: true });
});

// An approval names the version the person looked at. It holds as long as the change shown there
// is still the one that would be made, even if the draft has a newer version.
it("applies what the person reviewed, though it was made again on what others changed elsewhere meanwhile", async () => {
  let running = true;
  const scene = await amplifier({ watch: false, heldPollMs: 0, kicadRunning: async () => running });
  const { hub, projectId, root } = scene;
  const threadId = hub.createThread(projectId);
  const sheet = () => readFileSync(join(root, SHEET), "utf8");
  const save = (ref: string, value: string) => writeFileSync(join(root, SHEET), withValue(sheet(), ref, value));
  // No editor is started in this test. The lock file beside the sheet, together with `running`,
  // makes the sheet count as open.
  writeFileSync(join(root, `~${SHEET}.lck`), "{}");
  const ops = [{ op: "set_fields", target: "R4", fields: { Value: "49K" } } as const];
  expect(await hub.editSchematic(projectId, { threadId, ops })).toMatchObject({ ok: true });
  running = false;
  const draft = () => scene.thread(threadId).draft!;
  // Saves a value as the person would, lets the hub make the waiting change again on it, and
  // returns the version that could then be looked at.
  const lookedAt = async (ref: string, value: string) => {
    save(ref, value);
    observe(hub, projectId, 0);
    await applyHeld(hub);
    const { head, held } = draft();
    expect(held!.blocked).toContain("R4");
    return head;
  };
  // The elements are awaited in order, so `first` shows R4 going from 50K to 49K and `second` from
  // 51K to 49K.
  const [first, second] = [await lookedAt("R4", "50K"), await lookedAt("R4", "51K")];
  // The file now has 51K, so what `first` showed is no longer what would happen, and the person is
  // asked again.
  expect(await hub.approveDraft(threadId, { head: first })).toMatchObject({ again: expect.any(String) });
  // Changing R3 gives the draft a new version, but R4 still goes from 51K to 49K. Approving
  // `second` is therefore accepted.
  expect(await lookedAt("R3", "1.6K")).not.toBe(second);
  expect(await hub.approveDraft(threadId, { head: second })).toMatchObject({ ok: true });
});

// Three values wait and the person changes two of them on disk. The chat then gives way on one
// after the other.
it("tells no longer what the chat has put right in changes that wait", async () => {
  let running = true;
  const scene = await amplifier({ watch: false, heldPollMs: 0, kicadRunning: async () => running });
  const { hub, projectId, root } = scene;
  const threadId = hub.createThread(projectId);
  const sheet = () => readFileSync(join(root, SHEET), "utf8");
  // Every call adds to the same waiting draft, then tries to apply it. The draft must still be
  // there afterwards, or reading `held` would fail.
  const set = async (values: Record<string, string>) => {
    const ops = Object.entries(values).map(
      ([target, Value]) => ({ op: "set_fields", target, fields: { Value } }) as const,
    );
    expect(await hub.editSchematic(projectId, { threadId, ops })).toMatchObject({ ok: true });
    await applyHeld(hub);
    return scene.thread(threadId).draft!.held!;
  };
  writeFileSync(join(root, `~${SHEET}.lck`), "{}");
  await set({ R1: "1.1K", R3: "1.8K", R4: "49K" });
  const theirs = withValue(withValue(sheet(), "R3", "1.6K"), "R4", "50K");
  writeFileSync(join(root, SHEET), theirs);
  running = false;
  observe(hub, projectId, 0);
  await applyHeld(hub);
  expect(scene.thread(threadId).draft!.held!.blocked).toMatch(/R3: 1.6K → 1.8K.*R4: 50K → 49K/);

  // The chat now wants the 50K that the person has set, so R4 is no longer in conflict and only R3
  // is told.
  const { blocked } = await set({ R4: "50K" });
  expect(blocked).toContain("R3: 1.6K → 1.8K");
  expect(blocked).not.toContain("R4");
  // The person was asked, and still decides.
  expect(await set({ R3: "1.6K" })).toMatchObject({ blocked: null, asked: true });
  expect(sheet()).toBe(theirs);
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  // R3 and R4 agree with the person's file, which leaves R1 as the only value the approval writes.
  expect(sheet()).toBe(withValue(theirs, "R1", "1.1K"));
});

// The board update was made before the person changed R3. It must bring in that later value as
// well as the newly placed part.
it("brings in a waiting update of the board with what the person has set on the schematic since", async () => {
  let running = true;
  const scene = await amplifier({ watch: false, heldPollMs: 0, kicadRunning: async () => running });
  const { hub, projectId, root } = scene;
  const threadId = hub.createThread(projectId);
  const sheet = () => readFileSync(join(root, SHEET), "utf8");
  writeFileSync(join(root, `~${SHEET}.lck`), "{}");
  const footprint = "Resistor_SMD:R_0805_2012Metric";
  const ops = [{ op: "place", lib: "ecc83-pp:R", at: [38.1, 152.4], value: "10M", footprint } as const];
  expect(await hub.editSchematic(projectId, { threadId, ops })).toMatchObject({ ok: true });
  // Comes after the placing so that the update can include the new resistor, which so far exists
  // only in the waiting change.
  expect(await hub.editPcb(projectId, { threadId, ops: [{ op: "sync" }], apply: true })).toMatchObject({ ok: true });
  writeFileSync(join(root, SHEET), withValue(sheet(), "R3", "1.6K"));
  running = false;
  observe(hub, projectId, 0);
  await applyHeld(hub);
  // The person's change of R3 does not touch what the chat placed, so the draft is applied without
  // asking.
  expect(scene.thread(threadId).draft).toBeNull();
  const board = readFileSync(join(root, PCB), "utf8");
  // R3 has the person's later value. R5 is the placed resistor, whose reference the op did not
  // give.
  expect([part(board, "R3").value, part(board, "R5").value]).toEqual(["1.6K", "10M"]);
});
