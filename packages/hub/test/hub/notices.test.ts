// What the hub goes on telling of a project ends with its cause, and not before.

import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { followCutOff, restoreKey } from "@gavrovesk/hub/hub/edits/mended";
import { recordFailed, snapshot } from "@gavrovesk/hub/hub/steps";
import { expect, it, vi } from "vitest";
import { stage } from "./stage.js";

it("tells that a change was cut off as long as a part of it may be left", async () => {
  const scene = await stage({ watch: false, kicadRunning: async () => true });
  const { hub, root, projectId } = scene;
  // Both numbers are in one file, so a change to either makes it differ from the recorded
  // versions.
  const save = (mine: number, theirs = 1) =>
    writeFileSync(join(root, "amp.kicad_pro"), JSON.stringify({ mine, theirs }));
  const version = async () => (await hub.createCheckpoint(projectId, "")).commit;
  const lock = join(root, "~amp.kicad_pro.lck");
  save(1);
  const first = await version();
  save(2);
  const before = await version();
  const undo = { to: first, undid: before };
  // Looks at the files anew before reading the state, since the notice ends only when that look
  // finds its cause gone.
  const isTold = async () => {
    await hub.exclusive(projectId, () => followCutOff(hub, projectId));
    return hub.state.projects[projectId]!.cutOff!.length > 0;
  };
  // Four ways to end it: saving the file as it was before the change, restoring that version,
  // restoring the first one, and doing the cut-off Undo again.
  for (const mend of [
    () => save(2),
    () => hub.restore(projectId, before),
    () => hub.restore(projectId, first),
    () => hub.restore(projectId, first, { after: before, undo: true }),
  ]) {
    // Neither version has this content: the first is 1 and 1, the one before the change 2 and 1,
    // this one 2 and 2.
    save(2, 2);
    const files = ["amp.kicad_pro"];
    hub.commit({ type: "ChangeCutOff", projectId, before, files, again: restoreKey(undo) });
    expect(await isTold()).toBe(true);
    await mend();
    expect(await isTold()).toBe(false);
  }

  // What KiCad has open, it may save again.
  save(2);
  // The file already equals the version before the change, so the lock alone keeps the notice up.
  writeFileSync(lock, "{}");
  hub.commit({ type: "ChangeCutOff", projectId, before, files: ["amp.kicad_pro"] });
  expect(await isTold()).toBe(true);
  rmSync(lock);
  expect(await isTold()).toBe(false);
});

it("tells that Undo is unavailable until the history works, also when the chat has nothing new to record", async () => {
  const { hub, projectId } = await stage({ watch: false });
  const threadId = hub.createThread(projectId);
  // Records the chat's state while the history works, so the failing snapshot below has nothing
  // new to add.
  await snapshot(hub, threadId, null);
  const capture = vi.spyOn(hub.history(projectId), "capture").mockRejectedValue(new Error("disk full"));
  const said = vi.spyOn(console, "error").mockImplementation(() => {});
  await snapshot(hub, threadId, null);
  const told = async () => {
    // Tries to record again: while capture fails the error stays, and after the mock is gone the
    // same call clears it.
    await recordFailed(hub, projectId);
    return hub.state.projects[projectId]!.historyError?.error;
  };
  expect(await told()).toBe("disk full");
  capture.mockRestore();
  said.mockRestore();
  expect(await told()).toBeUndefined();
});
