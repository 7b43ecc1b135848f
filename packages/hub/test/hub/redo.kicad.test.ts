// What an Undo or Redo brings back into a design: errors that it had before, and references that others have by now.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { expect, it } from "vitest";
import { demo, R9, working } from "./undoing.js";

it("tells the errors of ERC and DRC that come back with a change", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const one = await working(scene, "One");
  await one.edit(null, R9);
  await one.draw({ op: "move", ref: "P4", by: [0, -3], tracks: "leave" });
  const { to, after } = await one.stop();
  const undone = await hub.restore(projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error("Not undone.");
  expect(undone).not.toHaveProperty("errors");
  const redone = await hub.restore(projectId, undone.before!, { after: undone.after! });
  expect(redone).toMatchObject({
    errors: expect.arrayContaining([
      expect.stringMatching(/^Pin not connected · .*R9/),
      expect.stringMatching(/^Courtyards overlap · .*P4/),
    ]),
  });
});

it("tells an error of the person's own that comes back with the Undo of a reply that mended it", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const one = await working(scene, "One");
  await one.edit(null, R9);
  const board = join(scene.root, "ecc83-pp.kicad_pcb");
  writeFileSync(board, readFileSync(board, "utf8").replace("(at 145.542 131.191)", "(at 145.542 128.191)")); // P4
  await one.draw({ op: "move", ref: "P4", by: [0, 3], tracks: "leave" });
  const { to, after } = await one.stop();
  const overlaps = { errors: expect.arrayContaining([expect.stringMatching(/^Courtyards overlap · .*P4/)]) };
  const undone = await hub.restore(projectId, to, { after, undo: true });
  expect(undone).toMatchObject(overlaps);
  if (!undone.ok) throw new Error("Not undone.");
  expect(await hub.restore(projectId, to)).not.toHaveProperty("errors");
  expect(await hub.restore(projectId, undone.after!)).toMatchObject(overlaps);
});

it.each([
  ["in the schematic", false, "R9 would be used twice. Another part has that reference by now: undo what brought it"],
  ["on the board, too", true, "Changed since: ecc83-pp.kicad_pcb (R9 taken by chat “Two”). Undo that first"],
])("names a reference that others have taken %s, and the way out", async (_, isSynced, words) => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const reply = async (title: string, part: SheetOp) => {
    const chat = await working(scene, title);
    await chat.edit(null, part);
    if (isSynced) await chat.draw({ op: "sync" });
    return chat.stop();
  };
  const undo = async ({ to, after }: { to: string; after: string }) => {
    const undone = await hub.restore(projectId, to, { after, undo: true });
    if (!undone.ok) throw new Error("Not undone.");
    return undone;
  };
  const { before, after } = await undo(await reply("One", R9));
  const redo = () => hub.restore(projectId, before!, { after: after! });
  const two = await reply("Two", { ...R9, at: [50.8, 76.2] });
  await expect(redo()).rejects.toThrow(`Not redone. ${words}`);
  await undo(two);
  expect(await redo()).toMatchObject({ ok: true });
});
