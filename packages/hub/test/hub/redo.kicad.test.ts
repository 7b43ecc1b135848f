// What an Undo or Redo brings back into a design: errors that it had before, and references that others have by now.

import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { expect, it, vi } from "vitest";
import { refusal, type Stage } from "./stage.js";
import { demo, FILLS, give, R9, text, withValue, working } from "./undoing.js";

it("tells the errors of ERC and DRC that come back with a change", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const one = await working(scene, "One");
  await one.edit(null, R9);
  // R9 is left without connections and P4 moves into another courtyard, which gives errors of both
  // ERC and DRC. The Undo removes them, so it has none to tell; the Redo brings both kinds back.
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
    hadErrors: true,
  });
});

it("tells beside the errors that are back how many are gone, of the board too where only the schematic’s are back", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const one = await working(scene, "One");
  await one.edit(null, R9);
  await one.stop();
  const { root, design } = await hub.design(projectId);
  const errors = async () => {
    const { findings } = await runChecks(root, design, (await hub.kicad())!);
    return findings.filter(({ severity }) => severity === "error").length;
  };
  const were = await errors(); // An Undo waits for no DRC of a board that nobody had checked.
  const two = await working(scene, "Two");
  await two.edit(null, { op: "delete", target: "R9" });
  await two.draw({ op: "move", ref: "P4", by: [0, -3], tracks: "leave" });
  const { to, after } = await two.stop();
  // Deleting R9 took 2 open pins away and moving P4 added some number k of errors on the board, so
  // the count is now `were` - 2 + k. Adding 2 and taking `were` off leaves k, which is what the
  // Undo makes go away.
  const gone = (await errors()) + 2 - were;
  expect(gone).toBeGreaterThan(0);
  const undone = await hub.restore(projectId, to, { after, undo: true });
  const pin = expect.stringMatching(/^Pin not connected · .*R9/);
  expect(undone).toMatchObject({ errors: [pin, pin], gone });
});

it("takes no error for one that comes back, or is gone, which only old zone fills are at fault for", async () => {
  const scene = await demo("ecc83");
  const board = join(scene.root, "ecc83-pp.kicad_pcb");
  const drawn = readFileSync(board, "utf8");
  const [track] = /\n\t\(segment[\s\S]*?\n\t\)/.exec(drawn)!;
  // The dot stops at a line's end, so each pattern rewrites one line and the new text has to bring
  // the closing bracket along. The last replacement alters the first quoted text that starts with
  // 1, so that the copy does not share it with the original.
  const inFill = track
    .replace(/start .*/, "start 126 109)")
    .replace(/end .*/, "end 127 109)")
    .replace(' "1', ' "2');
  writeFileSync(board, drawn.replace(track, track + inFill));
  const one = await working(scene, "One");
  await one.draw({ op: "move", ref: "P4", by: [0, -3], tracks: "leave" });
  const { to, after } = await one.stop();
  const undone = await scene.hub.restore(scene.projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error("Not undone.");
  // The added track lies in a fill that was drawn without regard to it, before the reply as after
  // it. So neither direction may tell it as back or gone; of the errors here P4's overlap has to
  // be told.
  expect(undone).not.toHaveProperty("errors");
  const redone = await scene.hub.restore(scene.projectId, undone.before!, { after: undone.after! });
  expect(redone).toMatchObject({
    errors: expect.arrayContaining([expect.stringMatching(/^Courtyards overlap · .*P4/)]),
  });
  expect(redone).not.toHaveProperty("gone");
});

it("takes no error for one that comes back where two items were too close to each other all along", async () => {
  const scene = await demo("ecc83");
  const board = join(scene.root, "ecc83-pp.kicad_pcb");
  const drawn = readFileSync(board, "utf8");
  const [track] = /\n\t\(segment[\s\S]*?\n\t\)/.exec(drawn)!;
  // A track 0.6 mm long and 0.3 wide, so near to the pad that the clearance is broken before any
  // reply.
  const byPad = track // R1's first
    .replace(/start .*/, "start 135.971 106.95)")
    .replace(/end .*/, "end 136.571 106.95)")
    .replace(/width .*/, "width 0.3)")
    .replace(' "1', ' "2');
  writeFileSync(board, drawn.replace(track, track + byPad));
  const { design } = await scene.hub.design(scene.projectId);
  const { findings } = await runChecks(scene.root, design, (await scene.hub.kicad())!);
  expect(findings.map(({ type }) => type)).toContain("clearance");
  const one = await working(scene, "One");
  // The shift of 0.05 changes how the pad lies to the track, yet they are too close before and
  // after. The Undo has to see one lasting error, not one gone and another back.
  await one.draw({ op: "move", ref: "R1", by: [0, 0.05], tracks: "leave" });
  const { to, after } = await one.stop();
  const undone = await scene.hub.restore(scene.projectId, to, { after, undo: true });
  expect(undone).toMatchObject({ ok: true });
  for (const told of ["errors", "gone"]) expect(undone).not.toHaveProperty(told);
});

it("tells no net as undriven again for which KiCad names another of its power symbols", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const sheet = join(scene.root, "ecc83-pp.kicad_sch");
  // #PWR01 becomes #PWR91, for instance, which leaves low numbers free. The symbol that the reply
  // adds for GND can then come before those already there and be the one that KiCad names.
  const drawn = readFileSync(sheet, "utf8")
    .replaceAll("#PWR0", "#PWR9") // KiCad names the first
    .replace(/\n\t\t\(instances.*?\n\t\t\)/gs, ""); // which an upgraded schematic lacks
  writeFileSync(sheet, drawn.replaceAll("(pin power_out", "(pin passive")); // its flag
  const one = await working(scene, "One");
  await one.edit(null, R9, { op: "connect", net: "GND", pins: ["R9.1"] });
  const { to, after } = await one.stop();
  const undone = await hub.restore(projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error("Not undone.");
  // An undriven net is reported at one of its symbols, and which one can change as the reply's
  // symbol goes. It is still the same error, so nothing is back.
  expect(undone).not.toHaveProperty("errors");
  expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({
    errors: [expect.stringContaining("Symbol R9 Pin 2")],
  });
});

it("tells supplies apart that have one reference", async () => {
  const { root, hub } = await demo("pic_programmer");
  const file = "pic_programmer.kicad_sch";
  const sheet = join(root, file);
  const drawn = readFileSync(sheet, "utf8").replaceAll("(pin power_out", "(pin passive"); // its flags
  // The supplies now share the reference #PWR?, so it cannot tell their errors apart; `supply` has
  // to.
  writeFileSync(sheet, drawn.replace(/#PWR\d+/g, "#PWR?"));
  const design = { pro: "pic_programmer.kicad_pro", sch: file, pcb: null };
  const { findings } = await runChecks(root, design, (await hub.kicad())!);
  const pins = findings.flatMap(({ items }) => items.filter((item) => item.description.startsWith("Symbol #PWR")));
  // KiCad's text has a name in square brackets up to the first comma, so `[VPP,` gives VPP.
  const named = pins.map(({ description }) => /\[(\w+),/.exec(description)?.[1]);
  // Without this line two empty lists would be equal, and the test would pass with no supply
  // found.
  expect(named).toContain("VPP");
  expect(pins.map(({ supply }) => supply)).toEqual(named);
});

it("tells an error of the person's own that comes back with the Undo of a reply that mended it", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const one = await working(scene, "One");
  await one.edit(null, R9);
  const board = join(scene.root, "ecc83-pp.kicad_pcb");
  // The person moves P4 by -3 in y (131.191 to 128.191) into the overlap while the reply is at
  // work, and the reply moves it back by 3. Undoing the reply therefore restores an error that is
  // the person's.
  writeFileSync(board, readFileSync(board, "utf8").replace("(at 145.542 131.191)", "(at 145.542 128.191)")); // P4
  await one.draw({ op: "move", ref: "P4", by: [0, 3], tracks: "leave" });
  const { to, after } = await one.stop();
  const overlaps = { errors: expect.arrayContaining([expect.stringMatching(/^Courtyards overlap · .*P4/)]) };
  const undone = await hub.restore(projectId, to, { after, undo: true });
  // With the reply go the pins that it left open.
  expect(undone).toMatchObject({ ...overlaps, gone: 2 });
  if (!undone.ok) throw new Error("Not undone.");
  // The commit `to` is from before the person moved P4, so going there tells no error. Going to
  // the Undo's end afterwards brings the overlap back, as one that the design had before.
  expect(await hub.restore(projectId, to)).not.toHaveProperty("errors");
  expect(await hub.restore(projectId, undone.after!)).toMatchObject({ ...overlaps, hadErrors: true });
});

it("says which parts stay on the board as the schematic has them, where the rest of a sync is undone", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const one = await working(scene, "One");
  await one.edit(null, R9);
  await one.stop();
  const sheet = join(scene.root, "ecc83-pp.kicad_sch");
  writeFileSync(sheet, withValue(readFileSync(sheet, "utf8"), "R1", "9K"));
  const two = await working(scene, "Two");
  await two.draw({ op: "sync" }, { op: "move", ref: "P4", by: [0, 0.1], tracks: "leave" });
  const { to, after } = await two.stop();
  const three = await working(scene, "Three");
  await three.draw({ op: "move", ref: "R9", by: [0, 1] });
  await three.stop();
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true });
  // R9 stays since chat Three has moved it. R1 keeps the person's 9K on the board because the
  // schematic still says so, and taking it back would put the two files at odds; hence it is told
  // as `followed`, not among the `items`.
  expect(undone).toMatchObject({ ok: true, items: ["R9"], followed: ["R1"] });
});

/** Two replies that each placed an R9: the first one is undone by then. */
async function placedTwice(...ops: object[][]) {
  // `ops[0]` is drawn by the first reply, `ops[1]` by both later ones, so the caller decides
  // whether R9 reaches the board and which parts the replies share there.
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const reply = async (title: string, part: SheetOp, ops: object[]) => {
    const chat = await working(scene, title);
    await chat.edit(null, part);
    await chat.draw(...ops);
    return chat.stop();
  };
  const undo = async ({ to, after, threadId }: { to: string; after: string; threadId?: string }) => {
    const undone = await hub.restore(projectId, to, { after, threadId, undo: true });
    if (!undone.ok) throw new Error("Not undone.");
    return undone;
  };
  const one = await reply("One", R9, ops[0]!);
  const { before, after } = await undo(one);
  const { threadId } = one;
  // A function, so that a test can press the same Redo again, with the same two commits, after it
  // has cleared the way.
  const redo = () => hub.restore(projectId, before!, { after: after!, threadId, withFaults: true });
  const two = await reply("Two", { ...R9, at: [50.8, 76.2] }, ops[1]!);
  // Who only gives it a value has not taken the reference.
  const three = await reply("Three", give("R9", "2K"), ops[1]!);
  // Newest first, the order to undo them in: Three's value sits on the R9 that Two placed.
  return { scene, undo, redo, later: [three, two] };
}

it("brings power symbols back under numbers that no others have got since, and takes them out again", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const numbers = () =>
    [...text(scene, "ecc83-pp.kicad_sch").matchAll(/"Reference" "(#PWR\d+)"/g)].map(([, ref]) => ref!);
  const reply = async (title: string, ref: string, y: number) => {
    const chat = await working(scene, title);
    await chat.edit(null, { ...R9, ref, at: [50.8, y] }, { op: "connect", net: "GND", pins: [`${ref}.1`] });
    return chat.stop();
  };
  const had = numbers().length;
  const one = await reply("One", "R9", 50.8);
  const undone = await hub.restore(projectId, one.to, { after: one.after, undo: true });
  if (!undone.ok) throw new Error("Not undone.");
  await reply("Two", "R10", 76.2);
  const redone = await hub.restore(projectId, undone.before!, { after: undone.after!, withFaults: true });
  if (!redone.ok) throw new Error("Not redone.");
  // One's power symbol and Two's are both there now, hence had + 2. The set is as large only if
  // the Redo gave no number twice.
  expect(numbers()).toHaveLength(had + 2);
  expect(new Set(numbers()).size).toBe(had + 2);
  // This Undo uses the commits from before the Redo, though the power symbol may have come back
  // under another number. It must still find One's own: R9 and one symbol go, Two's stays, hence
  // had + 1.
  const again = await hub.restore(projectId, one.to, { after: one.after, undo: true, withFaults: true });
  expect(again).toMatchObject({ ok: true });
  expect(text(scene, "ecc83-pp.kicad_sch")).not.toContain('"R9"');
  expect(numbers()).toHaveLength(had + 1);
});

it("names who has taken a reference in the schematic, and the way out, without waiting for the board", async () => {
  const move = (ref: string) => [{ op: "move", ref, by: [0, 0.1], tracks: "leave" }];
  // The replies move different parts and never sync, so the clash over R9 is in the schematic
  // alone.
  const { scene, undo, redo, later } = await placedTwice(move("P4"), move("P1"));
  // The promise's body runs at once, so `fill` is the real resolver by the time Redo is pressed.
  // Until it is called, whatever awaits `kicadFor` hangs, so a refusal that arrives has not waited
  // for it.
  let fill = () => {};
  const filling = vi.spyOn(scene.hub, "kicadFor").mockReturnValue(
    new Promise((resolve) => {
      fill = () => resolve(null);
    }),
  );
  await expect(redo()).rejects.toThrow(
    refusal(
      "Not redone. R9 would be used twice. Another part has that reference by now (chat “Two”, reply of TIME): " +
        "undo that, or renumber it in KiCad, first",
    ),
  );
  expect(filling).toHaveBeenCalled();
  fill();
  filling.mockRestore();
  for (const reply of later) await undo(reply);
  expect(await redo()).toMatchObject({ ok: true });
});

it("names who has taken a reference on the board, and not who pressed Redo", async () => {
  const { scene, undo, redo } = await placedTwice([{ op: "sync" }], [{ op: "sync" }]);
  const taken = (by: string) =>
    refusal(
      `Changed since: ecc83-pp.kicad_pcb (R9 taken by chat “${by}”, reply of TIME). Undo that, or renumber R9 in KiCad, first`,
    );
  await expect(redo()).rejects.toThrow(taken("Two"));
  const renumbered = await renumber(scene, ["R9", "R102"]);
  // Two's part is R102 now, so R9 is free for One. Undoing the renumbering would make it R9 again,
  // and by then One is in the way.
  expect(await redo()).toMatchObject({ ok: true });
  await expect(undo(renumbered)).rejects.toThrow(taken("One"));
});

it("takes a reply back after KiCad has annotated its parts, and names what stays as it is called now", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const one = await working(scene, "One");
  await one.edit(null, R9, { op: "disconnect", pin: "R1.1" });
  const { to, after } = await one.stop();
  // R9 is the reply's own part, R1 one that it only disconnected. Both answers below name R109
  // alone, so R1's new reference is no obstacle by itself.
  await renumber(scene, ["R9", "R109"], ["R1", "R101"]);
  const undo = (partly: boolean) => hub.restore(projectId, to, { after, undo: true, partly });
  await expect(undo(false)).rejects.toThrow(refusal("Changed since: ecc83-pp.kicad_sch (R109 by you, TIME)"));
  expect(await undo(true)).toMatchObject({ ok: true, items: ["R109"] });
});

it("does a reply again of which another has done a part once more", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const reply = async (title: string, ...ops: SheetOp[]) => {
    const chat = await working(scene, title);
    await chat.edit(null, ...ops);
    await chat.draw({ op: "sync" });
    return chat.stop();
  };
  const number: SheetOp = { op: "set_fields", target: "R1", fields: { MPN: "X-1K5" } };
  const { to, after } = await reply("One", number, give("R2", "2K2"));
  const undone = await hub.restore(projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error("Not undone.");
  await reply("Two", number);
  const counts = () =>
    ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"].map((file) =>
      ['"MPN" "X-1K5"', '"Value" "2K2"'].map((words) => text(scene, file).split(words).length - 1),
    );
  expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  // Two had set the same part number again, so the Redo finds it in place and must not add a
  // second; only R2's value is new.
  expect(counts()).toEqual([
    [1, 1],
    [1, 1],
  ]);
  // What the other has done stays when the first is undone once more.
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
  expect(counts()).toEqual([
    [1, 0],
    [1, 0],
  ]);
});

it("does a reply again after another that had gone on with its net was undone, too, and never names its own Undo as in the way", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  const drawn = () => [text(scene, sch), text(scene, pcb).replace(FILLS, "")];
  // The person's value, which the first reply's sync carries onto the board.
  writeFileSync(join(scene.root, sch), withValue(text(scene, sch), "C1", "9uF"));
  const one = await working(scene, "One");
  await one.edit(null, R9, { op: "connect", net: "BLEED", pins: ["U1.7", "R9.1"] });
  await one.draw({ op: "sync" }, { op: "place", ref: "R9", at: [155.5, 128] });
  // The entries run in order, so `drawn()` reads the files once `stop()` has ended the reply.
  // `end` is what the Redo has to reach again.
  const first = { ...(await one.stop()), end: drawn() };
  const two = await working(scene, "Two");
  const C9: SheetOp = {
    ...R9,
    lib: "Device:C",
    at: [76.2, 50.8],
    ref: "C9",
    footprint: "Capacitor_THT:C_Disc_D3.0mm_W1.6mm_P2.50mm",
  };
  await two.edit(null, C9, { op: "connect", net: "BLEED", pins: ["C9.1"] });
  await two.draw({ op: "sync" });
  const second = { ...(await two.stop()), end: drawn() };

  const undo = async ({ to, after }: { to: string; after: string }) => {
    const undone = await hub.restore(projectId, to, { after, undo: true, withFaults: true });
    if (!undone.ok) throw new Error("Not undone.");
    return () => hub.restore(projectId, undone.before!, { after: undone.after! });
  };
  const [redoFirst, redoSecond] = [await undo(first), await undo(second)];
  expect(text(scene, pcb)).not.toContain("BLEED");

  const three = await working(scene, "Three");
  // U1.7 was on BLEED through the first reply; putting it on TAP blocks that Redo. The refusal has
  // to name Three, not the Undo that touched the same parts.
  await three.edit(null, { op: "connect", net: "TAP", pins: ["U1.7"] });
  await three.draw({ op: "sync" });
  const third = await three.stop();
  await expect(redoFirst()).rejects.toThrow(
    refusal("(R1, U1 and 1 more by chat “Three”, reply of TIME). Undo that first"),
  );
  await undo(third);
  // One comes before Two, as they were made, since C9 joins the net that One names. Each result is
  // compared with the files at that reply's end, C1's 9uF on the board included.
  expect(await redoFirst()).toMatchObject({ ok: true });
  expect(drawn()).toEqual(first.end);
  expect(await redoSecond()).toMatchObject({ ok: true });
  expect(drawn()).toEqual(second.end);
});

/** As the person does it in KiCad; answers the change. */
async function renumber(scene: Stage, ...refs: [string, string][]) {
  const { hub, projectId, root } = scene;
  for (const file of ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"]) {
    // The quotes make it match whole references: "R1" leaves "R10" alone. The pairs apply one
    // after another, so a new reference must not be the old one of a later pair, or it is renamed
    // twice.
    const renumbered = refs.reduce((all, [old, ref]) => all.replaceAll(`"${old}"`, `"${ref}"`), text(scene, file));
    writeFileSync(join(root, file), renumbered);
  }
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  // `before` is handed on as `to`, the shape that `stop()` answers, so a test can undo the
  // person's change like a reply.
  const { before: to, after } = hub.state.projects[projectId]!.outside!.at(-1)!;
  return { to, after };
}
