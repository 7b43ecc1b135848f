// Redo of what a reply did to a part that is not there any more, or that others have changed since.

import { turnPlace } from "@gavrovesk/protocol/documents";
import { expect, it } from "vitest";
import { refusal } from "./stage.js";
import { BOARD, demo, FILLS, give, R9, text, working } from "./undoing.js";

it("leaves out a part whose footprint came with another undone reply, says so, and brings it back after that one", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const drawn = () => ["sch", "pcb"].map((kind) => text(scene, `ecc83-pp.kicad_${kind}`).replace(FILLS, ""));
  const start = drawn();
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.edit(null, give("R3", "2K2"));
  await two.edit(null, R9, { op: "connect", net: "MID", pins: ["R9.1", "R1.1"] }, give("C1", "9uF"));
  // One's sync puts R9 on the board although Two drew it in the schematic, so the footprint
  // belongs to One, and its place and track to Two.
  await one.draw({ op: "sync" });
  await two.draw({ op: "place", ref: "R9", at: [157.5, 128.5] }, { op: "route_step", nets: ["/MID"] });
  const [first, second] = [await one.stop(), await two.stop()];
  // The first Undo takes R3's value back for good.
  const end = drawn().map((each) => each.replace('"2K2"', '"100K"'));

  const take = async ({ to, after, threadId }: typeof first, more: { undo?: boolean; partly?: boolean }) => {
    const taken = await hub.restore(projectId, to, { after, threadId, ...more });
    if (!taken.ok) throw new Error();
    // A Redo is a restore to the state before the Undo, with the Undo's own end as `after`, in the
    // chat of the undone reply.
    return { ...taken, redo: { ...first, threadId, to: taken.before!, after: taken.after! } };
  };
  // What is undone in part has each change taken from the files as they are.
  expect(await take(first, { undo: true, partly: true })).toMatchObject({ items: ["R9"] });
  const undone = [await take(second, { undo: true }), await take(first, { undo: true })] as const;
  expect(drawn()).toEqual(start);

  // With One undone as well there is no R9 on the board for Two's place and track to go to, so a
  // whole Redo is refused and names the Undo to take back first.
  await expect(take(undone[0].redo, {})).rejects.toMatchObject({
    code: "partly",
    message: expect.stringMatching(
      refusal("Not redone. Changed since: ecc83-pp.kicad_pcb (R9 by your Undo in chat “One”, TIME). Redo that first"),
    ),
  });
  expect(await take(undone[0].redo, { partly: true })).toMatchObject({ items: ["R9"] });
  expect(drawn()[0]).toContain('"9uF"');
  const { threadId, turnId } = second;
  const { at } = scene.thread(threadId).items.findLast(({ kind }) => kind === "turn-end")!;
  const place = () => turnPlace(hub.state.projects[projectId]!, scene.thread(threadId), turnId, at);
  const { to: commit, after } = undone[0].redo;
  // Redone in part still counts as undone: `part` is set and the same Redo stays on offer, which
  // is pressed once more below.
  expect(place()).toEqual({ place: "undone", part: true, redo: { commit, after } });
  // One goes first, since it brings the footprint that the rest of Two's Redo needs.
  await take(undone[1].redo, {});
  await take(undone[0].redo, {});
  expect(drawn()).toEqual(end);
  expect(place()).toMatchObject({ place: "in-place" });
});

it("leaves a part that others have moved since with its tracks, which the reply had removed", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const tracks = () => text(scene, BOARD).match(/\n\t\((?:segment|via)[\s\S]*?\n\t\)/g);
  const one = await working(scene, "One");
  // Nobody else touches the lock on C202, so the partial Redo has something to do besides C201,
  // which it must leave.
  await one.draw({ op: "move", ref: "C201", by: [0, 1], tracks: "remove" }, { op: "lock", refs: ["C202"] });
  const { to, after } = await one.stop();
  const undone = await hub.restore(projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error();
  const ops = [{ op: "move", ref: "C201", by: [0, 0.01], tracks: "leave" }];
  expect(await hub.editPcb(projectId, { threadId: null, ops, apply: true })).toMatchObject({ ok: true });
  // Taken after the person's move of 0.01, so the tracks have to stay as the Redo finds them,
  // though the reply itself had removed those of C201.
  const start = tracks();
  const redo = { after: undone.after!, partly: true };
  expect(await hub.restore(projectId, undone.before!, redo)).toMatchObject({ ok: true, items: ["C201"] });
  expect(tracks()).toEqual(start);
});
