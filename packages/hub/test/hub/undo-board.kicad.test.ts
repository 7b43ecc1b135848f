// What chats and the person do to the objects of one board: its Undo and Redo, and what a reply has left to do there.

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import { boardChecks, knownCounts } from "@gavrovesk/hub/hub/steps";
import { turnPlace } from "@gavrovesk/protocol/documents";
import { expect, it, vi } from "vitest";
import { kicadCli, kicadMajor } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import {
  AMP,
  BOARD,
  demo,
  FILLS,
  files,
  give,
  PRO,
  R9,
  ROOT,
  SET,
  save,
  text,
  wire,
  withValue,
  working,
} from "./undoing.js";

// The two chats take turns, so each reply's span from `to` to `after` also holds steps of the
// other, and an Undo has to pick out its own. Three rounds follow: both undone in order, the first
// redone and refused after a save by hand, then forced with `withFaults`.
it("takes back what each chat did to the objects of one board, unless KiCad finds that a fault", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  // KiCad makes the fills anew.
  const drawn = () => text(scene, BOARD).replace(FILLS, "");
  // Kept because the forced Undo at the end writes the project file as well as the board, and must
  // bring back exactly this text.
  const settings = text(scene, PRO);
  const [one, two] = [await working(scene, "One", SET), await working(scene, "Two")];
  const start = drawn();
  await one.draw({ op: "move", ref: "C201", by: [0, 1], tracks: "remove" });
  await two.draw({ op: "lock", refs: ["C201", "C202"] });
  await one.draw({ op: "remove_copper", net: "/12Vext" });
  await two.edit(AMP, give("C201"));
  const [first, second] = [await one.stop(), await two.stop()];
  // `to` and `after` are the states round one reply; with `undo: true` the hub reverses the
  // difference between them in the present design and leaves later work in place.
  const undo = ({ to, after }: typeof first, withFaults = false) =>
    hub.restore(projectId, to, { after, undo: true, withFaults });

  const undone = await undo(first);
  if (!undone.ok) throw new Error();
  // Matches C201's values before and after the second chat's edit, and the lock lines. Cutting
  // them from both texts lets the rest be compared byte for byte while that chat's work still
  // stands.
  const byTwo = /"1"|"15nF"|\n\t\t\(locked yes\)/g;
  expect(drawn().replace(byTwo, "")).toBe(start.replace(byTwo, ""));
  expect(await undo(second)).toMatchObject({ ok: true, files: [{ path: AMP }, { path: BOARD }] });
  expect(drawn()).toBe(start);

  // A redo is the same call with the Undo's own two states and no `undo` flag: it goes from the
  // state after the Undo to the one before it.
  expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  // The person gives C202 a part of the room that C201 left, and leads a track to C201.
  const track =
    '(segment (start 118.618 110.474) (end 109.855 116.586) (width 0.1) (layer "F.Cu") (net 10) (uuid "1"))';
  // Moves C202 by 0.955 mm, from y 106.045 to 107, towards the place C201 would come back to.
  const drawnOn = text(scene, BOARD).replace("(at 113.665 106.045)", "(at 113.665 107)");
  // The pattern finds the last parenthesis of the file, which closes the board, so the track lands
  // inside it as its last item.
  writeFileSync(join(scene.root, BOARD), drawnOn.replace(/\)\s*$/, `\t${track}\n)\n`));
  // Has the hub record the save as a change from outside, which is how the refusal below can put
  // C202's change down to "you". It runs under the project's lock, so no other work on the project
  // comes between.
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  const end = files(scene);
  await expect(undo(first)).rejects.toMatchObject({
    code: "faults",
    message: expect.stringMatching(
      /^Not undone. complex_hierarchy.kicad_pcb would have \d DRC faults: .*Footprint C202, Footprint C201.*unconnected end.*\. Undoing the change of C202 by you, .*, may help, before or after this$/,
    ),
  });
  // A refused Undo must leave the files as they were, including those it would have changed
  // besides the board.
  expect(files(scene)).toEqual(end);
  // The person may have it so, and mend it.
  expect(await undo(first, true)).toMatchObject({ ok: true, files: [{ path: PRO }, { path: BOARD }] });
  expect(text(scene, PRO)).toBe(settings);
  // Even when forced, the Undo takes back just the reply's own changes: the person's place for
  // C202 and the track to C201 both stay.
  expect(text(scene, BOARD)).toContain("(at 113.665 107)");
  expect(text(scene, BOARD)).toContain("(start 118.618 110.474)");
});

// The boards are compared here with their fills, unlike in the other tests, so a fill that was
// made anew would show as a difference.
it("keeps the fills where an Undo leaves all that KiCad fills round as it was", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  // Saves a board as the person would and returns the newest entry of the changes from outside.
  // Its `before` and `after` serve `restore` just as a reply's states do.
  const saved = async (board: string) => {
    writeFileSync(join(scene.root, BOARD), board);
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
    return hub.state.projects[projectId]!.outside!.at(-1)!;
  };
  // As an older KiCad named the net of a pin that is on none.
  const names = ["unconnected-(U102-LV-Pad6)", "Net-(U102-Pad6)"] as const;
  writeFileSync(join(scene.root, BOARD), text(scene, BOARD).replaceAll(...names));
  const one = await working(scene, "One");
  await one.draw({ op: "lock", refs: ["C202"] });
  await one.stop();
  // Read after the chat has drawn, so the text to compare with is one that has already been
  // through the hub's own writing.
  const start = text(scene, BOARD);
  // Makes sure the old net name outlived the chat's edit; without it the test would no longer
  // cover a board with such names.
  expect(start).toContain(names[1]);
  // Shifts C202 by 0.4 mm, from y 106.045 to 106.445. A later save changes a value, so the Undo of
  // the shift must keep a change that came after it.
  const moved = await saved(start.replace("(at 113.665 106.045)", "(at 113.665 106.445)"));
  await saved(withValue(text(scene, BOARD), "R201", "1"));
  expect(await hub.restore(projectId, moved.before, { after: moved.after, undo: true })).toMatchObject({ ok: true });
  // Comparing to a boolean makes a failure print the short message instead of a diff of two whole
  // boards.
  expect(text(scene, BOARD) === withValue(start, "R201", "1"), "every byte").toBe(true);

  const old = text(scene, BOARD);
  // Takes each pin function out together with its line break and indent, so that no blank lines
  // remain.
  const functions = /\n\t+\(pinfunction .*/g;
  save(scene, AMP);
  // One save does two things: it drops the pin functions and gives R202 another value. Its Undo
  // has to bring back both, though C202 has been moved since.
  const named = await saved(withValue(old.replace(functions, ""), "R202", "1"));
  await saved(text(scene, BOARD).replace("(at 113.665 106.045)", "(at 113.665 106.445)"));
  expect(await hub.restore(projectId, named.before, { after: named.after, undo: true })).toMatchObject({ ok: true });
  // What must be left is the board before both saves plus the later move, and nothing of the save
  // that was undone.
  const left = old.replace("(at 113.665 106.045)", "(at 113.665 106.445)");
  expect(text(scene, BOARD) === left, "every byte, with the pins’ functions").toBe(true);
});

// The chat's lock of C201 has nothing to do with the via. The Undo is asked for without
// `withFaults`, so a fault put down to it would make the call reject.
it("takes no fault of a via that was saved in a pour without filling that anew for the Undo’s", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const one = await working(scene, "One");
  await one.draw({ op: "lock", refs: ["C201"] });
  const { to, after } = await one.stop();
  // KiCad takes the other net's fill that the via lies in for its second layer.
  const drawn = [
    '(segment (start 90.392 64.086) (end 90.392 60.086) (width 0.4) (layer "F.Cu") (net 10) (uuid "1"))',
    '(via (at 90.392 64.086) (size 0.8) (drill 0.4) (layers "F.Cu" "B.Cu") (net 10) (uuid "2"))',
  ];
  // The track starts at the via's centre and runs 4 mm, from y 64.086 to 60.086, on the same net.
  // Both go in before the parenthesis that closes the board, and the fills stay as they were
  // saved.
  writeFileSync(join(scene.root, BOARD), text(scene, BOARD).replace(/\)\s*$/, `\t${drawn.join("\n\t")}\n)\n`));
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true, files: [{ path: BOARD }] });
});

// The chats undo each other's work in both files: on the board One clears a net and Two routes it,
// on the sheet One places R299 and Two deletes it. Undoing either one alone therefore touches what
// the other did.
it("takes back and does again, in any order, what one chat took off and the next put there anew", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const [clear, route] = [
    { op: "remove_copper", net: "/12Vext" },
    { op: "route_step", nets: ["/12Vext"] },
  ];
  const ops = [clear, route];
  // Routes the net before either chat begins, so that what One takes off was drawn by the same
  // operation that Two uses to put it back.
  expect(await hub.editPcb(projectId, { threadId: null, ops, apply: true })).toMatchObject({ ok: true });
  const design = () => [text(scene, AMP), text(scene, BOARD).replace(FILLS, "")];
  const start = design();
  // Two chats may both be done within one of git's whole seconds.
  vi.stubEnv("GIT_COMMITTER_DATE", `@${Math.floor(Date.now() / 1000)} +0000`);
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.draw(clear);
  // Holds the board between the two chats' steps: the net cleared and not yet routed anew. It is
  // the state expected wherever One's reply stands without Two's.
  const [, cleared] = design();
  await one.edit(AMP, { op: "place", lib: "Device:R", at: [25.4, 25.4], ref: "R299" }, ...wire(12.7));
  await two.draw(route);
  await two.edit(AMP, { op: "delete", target: "R299" }, ...wire(38.1));
  const end = design();
  const [first, second] = [await one.stop(), await two.stop()];
  // Later commits have their real times again; just those of the two replies had to share a
  // second.
  vi.unstubAllEnvs();

  // Gives back the Undo's or redo's own states in the shape it takes, so that each result can be
  // passed in again to reverse that step.
  const take = async ({ to, after }: { to: string; after: string }, undo: boolean) => {
    const taken = await hub.restore(projectId, to, { after, undo });
    if (!taken.ok) throw new Error();
    return { to: taken.before!, after: taken.after! };
  };
  // The earlier reply goes first, although the later one was built on it. The awaits in the array
  // run in turn, so the second Undo starts from the result of the first.
  const redos = [await take(first, true), await take(second, true)] as const;
  expect(design()).toEqual(start);
  // With just One's reply done again the net must be clear, as Two's routing is still undone.
  await take(redos[0], false);
  expect(design()[1]).toBe(cleared);
  await take(redos[1], false);
  expect(design()).toEqual(end);

  // An older version of the whole design holds both again.
  await take(first, true);
  await take(second, true);
  // Without `after` the call puts back a whole state rather than a difference. `redos[0].to` is
  // the state before the first Undo, so the design is again the one at the end of both replies.
  await hub.restore(projectId, redos[0].to);
  expect(design()).toEqual(end);
  // Both replies were undone before the whole design came back, yet Two's can be undone again,
  // because its changes are once more in the design.
  await take(second, true);
  expect(design()[1]).toBe(cleared);
});

it.runIf(kicadMajor() >= 10)(
  "takes back, does again and approves what was done before a newer KiCad wrote the design in its own format",
  async () => {
    const scene = await demo();
    const { hub, projectId } = scene;
    // Rewrites both files in place, so the ids and texts that the replies left are now in another
    // format than the states recorded for them.
    const upgrade = () => {
      kicadCli("sch", "upgrade", join(scene.root, AMP));
      kicadCli("pcb", "upgrade", join(scene.root, BOARD));
    };
    // Teardrops have no ids there, and may come back in another place.
    const design = () => [AMP, BOARD].map((file) => text(scene, file).replace(FILLS, "").split("\n").sort());
    const old = files(scene);
    upgrade();
    // Upgrading the untouched design first shows how the start looks in the newer format. The old
    // files are then put back, so that the chats work in the old one.
    const start = design();
    for (const file of [AMP, BOARD]) writeFileSync(join(scene.root, file), old[file]!);

    const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
    await one.draw({ op: "move", ref: "C201", by: [0, 1], tracks: "remove" });
    await two.edit(AMP, give("R201"));
    await one.edit(AMP, { op: "place", lib: "Device:R", at: [25.4, 25.4], ref: "R299" }, ...wire(12.7));
    const changes = [await one.stop(), await two.stop()];
    // A chat in review mode keeps its edit as a draft. This one is made before the upgrade and
    // approved at the very end, after the files have changed format under it.
    const staged = hub.createThread(projectId, { mode: "review" });
    const edit = { threadId: staged, sheet: AMP, ops: [give("R202", "2")] };
    expect(await hub.editSchematic(projectId, edit)).toMatchObject({ ok: true });
    upgrade();
    const end = design();

    const redos: { to: string; after: string }[] = [];
    for (const { to, after } of changes) {
      const undone = await hub.restore(projectId, to, { after, undo: true });
      expect(undone).toMatchObject({ ok: true, files: [{ path: AMP }, { path: BOARD }] });
      if (undone.ok) redos.push({ to: undone.before!, after: undone.after! });
    }
    // The Undos must reach the start as it looks in the newer format, not return the files to the
    // older one.
    expect(design()).toEqual(start);
    // Redone in the order in which they were undone, not in reverse, so neither redo may depend on
    // the other coming first.
    for (const { to, after } of redos) await hub.restore(projectId, to, { after });
    expect(design()).toEqual(end);
    expect(await hub.approveDraft(staged)).toMatchObject({ ok: true });
  },
);

// Here the change of format is itself what gets undone: the upgrade lies between two checkpoints,
// and the chat works on top of it.
it.runIf(kicadMajor() >= 10)(
  "does again what was drawn in a newer KiCad's format where an Undo has brought the older one back",
  async () => {
    const scene = await demo();
    const { hub, projectId } = scene;
    // Lines are sorted, so items that KiCad or the hub writes in another order still count as the
    // same design.
    const design = () => [AMP, BOARD].map((file) => text(scene, file).replace(FILLS, "").split("\n").sort());
    const old = files(scene);
    const { commit: to } = await hub.createCheckpoint(projectId, "");
    kicadCli("sch", "upgrade", join(scene.root, AMP));
    kicadCli("pcb", "upgrade", join(scene.root, BOARD));
    const { commit: after } = await hub.createCheckpoint(projectId, "");
    const chat = await working(scene, "One");
    await chat.draw({ op: "move", ref: "C201", by: [0, 1], tracks: "remove" });
    await chat.edit(AMP, give("R201"), { op: "place", lib: "Device:R", at: [25.4, 25.4], ref: "R299" });
    const change = await chat.stop();
    const end = design();
    const undone = await hub.restore(projectId, change.to, { after: change.after, undo: true });
    if (!undone.ok) throw new Error();
    // Takes back the upgrade, which the chat's change had been drawn on. The next check compares
    // whole files, so no trace of the newer format may stay.
    expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
    expect(files(scene)).toEqual(old);
    // The chat's states are in the newer format while the files are now in the older one. As `end`
    // was read in the newer format, the redo has to bring that back along with the change.
    expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
    expect(design()).toEqual(end);
  },
);

it.runIf(kicadMajor() >= 10)(
  "does a save in a newer KiCad's format again once a later change has been undone and done again",
  async () => {
    const scene = await demo();
    const { hub, projectId } = scene;
    const { commit: to } = await hub.createCheckpoint(projectId, "");
    for (const file of [ROOT, AMP]) kicadCli("sch", "upgrade", join(scene.root, file));
    // The save both changes the format and sets R201 to 7k, so its redo has a real change to bring
    // as well as the new format.
    writeFileSync(join(scene.root, AMP), withValue(text(scene, AMP), "R201", "7k"));
    const { commit: after } = await hub.createCheckpoint(projectId, "");
    const chat = await working(scene, "One");
    await chat.edit(AMP, give("R202"));
    const change = await chat.stop();
    const end = files(scene);
    // Returns a function that redoes this very Undo, so the redos below can be called in whichever
    // order the test needs.
    const undo = async (to: string, after: string) => {
      const undone = await hub.restore(projectId, to, { after, undo: true });
      if (!undone.ok) throw new Error();
      return () => hub.restore(projectId, undone.before!, { after: undone.after! });
    };
    const redoChange = await undo(change.to, change.after);
    const redoSave = await undo(to, after);
    // The later change comes back before the save it was made on, so it first lands on files in
    // the old format. The save is redone over it, and the files must still end byte for byte as
    // they were.
    expect(await redoChange()).toMatchObject({ ok: true });
    expect(await redoSave()).toMatchObject({ ok: true });
    expect(files(scene)).toEqual(end);
  },
);

// One's via at 171 is taken off by Two, and Two's zone is then changed by One. Once both replies
// are undone, redoing One's can bring the vias but not the zone's new priority, as there is no
// such zone to give it to.
it("does all of a reply again but what lies on another's that is undone, also what the other had taken off", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const via = (x: number) => ({ op: "via", net: "GND", at: [x, 104] });
  await one.draw(via(171));
  const outline = { rect: { at: [165, 113], size: [10, 4] } };
  await two.draw(
    { op: "remove_copper", net: "GND", at: [171, 104], r: 0.1 },
    { op: "zone", net: "HT", layers: ["F.Cu"], outline, name: "POUR" },
  );
  await one.draw({ op: "zone_edit", zone: "POUR", set: { priority: 6 } }, via(175));
  const [first, second] = [await one.stop(), await two.stop()];
  const undo = ({ to, after }: typeof first) => hub.restore(projectId, to, { after, undo: true, withFaults: true });
  const undone = await undo(first);
  await undo(second);
  if (!undone.ok) throw new Error();
  // `partly` lets the redo go ahead without the items it can't bring, and the result names them in
  // `items`.
  const rest = { after: undone.after!, partly: true, withFaults: true };
  expect(await hub.restore(projectId, undone.before!, rest)).toMatchObject({ ok: true, items: ["Zone HT"] });
  const vias = [...text(scene, BOARD).matchAll(/\(via\s+\(at (\d+) 104\)/g)].map(([, x]) => x);
  // The via at 171 comes back although Two had removed it, because that removal is undone too; the
  // one at 175 was not touched by Two.
  expect(vias.sort()).toEqual(["171", "175"]);
});

// One's lock of C1 comes after Two's move of P4, so the move lies inside One's reply. The message
// must still tell the two chats apart.
it("names the chat that has put a part where copper would come back, also while the reply went on", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.draw({ op: "remove_copper", net: "Net-(U1A-G)" });
  await two.draw({ op: "move", ref: "P4", by: [0, 1], tracks: "remove" });
  await one.draw({ op: "lock", refs: ["C1"] });
  const [first, second] = [await one.stop(), await two.stop()];
  // The chat's id goes along here, and the second refusal below names chat “One” as the place of
  // the Undo.
  const undo = ({ to, after, threadId }: typeof first) => hub.restore(projectId, to, { after, threadId, undo: true });
  await expect(undo(first)).rejects.toThrow(
    /^Not undone\. ecc83-pp\.kicad_pcb would have .*\. Undoing the change of P4 by chat “Two”, .*, may help, before or after this$/,
  );
  // Once P4 is back, One's copper can return. That turns things round: redoing P4's move would now
  // put the part where that copper lies, so the redo is refused in its turn.
  const undone = await undo(second);
  if (!undone.ok) throw new Error("Not undone.");
  await undo(first);
  await expect(hub.restore(projectId, undone.before!, { after: undone.after! })).rejects.toThrow(
    /^Not redone\. .*\. Redoing the change of .* after your Undo in chat “One”, .*, may help, before or after this$/,
  );
});

// P4 is moved by One and then Two, R3 by Two and then One. Each reply so has a part that the other
// moved after it, and neither can go back whole at first.
it("takes two replies of one time back, each of which moved a part again that the other had moved", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const drawn = () => text(scene, "ecc83-pp.kicad_pcb").replace(FILLS, "");
  const start = drawn();
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  // The net has its old name again once the rest of the reply is undone.
  await two.edit(null, { op: "connect", net: "MID", pins: ["R1.1"] });
  await two.draw({ op: "sync" });
  // Tracks are left alone, so just the places of the parts matter to this test.
  const moved = (ref: string) => ({ op: "move", ref, by: [0, 1], tracks: "leave" });
  await one.draw(moved("P4"), moved("C1"));
  await two.draw(moved("P4"), moved("R3"));
  await one.draw(moved("R3"));
  const [first, second] = [await one.stop(), await two.stop()];
  const undo = ({ to, after }: typeof first, more = {}) => hub.restore(projectId, to, { after, undo: true, ...more });
  await expect(undo(first)).rejects.toMatchObject({ code: "partly" });
  await expect(undo(second)).rejects.toMatchObject({ code: "partly" });
  // P4, 2 mm off after both moves, goes back to 1 mm; R3 stays at 2 mm and is named, since One
  // moved it last.
  expect(await undo(second, { partly: true, withFaults: true })).toMatchObject({ ok: true, items: ["R3"] });
  // One's reply can now go back whole: P4 from 1 mm to 0, and R3 from 2 mm to 1.
  expect(await undo(first, { withFaults: true })).toMatchObject({ ok: true });
  // The second try takes what the first had to leave, R3's last 1 mm. With nothing left over, the
  // result has no `items`.
  expect(await undo(second, { withFaults: true })).not.toHaveProperty("items");
  expect(drawn()).toBe(start);
  const { threadId, turnId } = second;
  const { at } = scene.thread(threadId).items.findLast(({ kind }) => kind === "turn-end")!;
  // Although it took two Undos, the reply must count as undone as a whole and offer a redo.
  const place = turnPlace(hub.state.projects[projectId]!, scene.thread(threadId), turnId, at);
  expect(place).toEqual({ place: "undone", redo: expect.anything() });
});

it("takes a replaced footprint back also where the person has moved the part onto a track since", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [board, moved] = ["ecc83-pp.kicad_pcb", "(at 161.417 105 180)"];
  const footprint = "Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P10.16mm_Horizontal";
  const swapped = await hub.swapPart(projectId, null, { ref: "R2", footprint }, true);
  if (!swapped.ok) throw new Error(swapped.error);
  // Puts the part in another place after the swap, so the Undo has to change the footprint but
  // keep the place from this save.
  writeFileSync(join(scene.root, board), text(scene, board).replace("(at 156.21 95.885 180)", moved));
  const undone = await hub.restore(projectId, swapped.before!, { after: swapped.after!, undo: true });
  expect(undone).toMatchObject({ ok: true, files: { length: 2 } });
  expect(text(scene, board)).toContain(moved);
  // The pitch is part of the name of the footprint swapped in, so its absence shows that the
  // replaced one is gone.
  expect(text(scene, board)).not.toContain("P10.16mm");
});

it("leaves the tracks to a part that others gave a value with it, and the references that made room for it", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const board = () => text(scene, "ecc83-pp.kicad_pcb");
  // Watches two side effects of placing R9: the number of track segments, and where the reference
  // text of R4 stands.
  const drawn = () =>
    [board().match(/\n\t\(segment/g)!.length, board().match(/"Reference" "R4"\s+\(at .*?\)/)![0]] as const;
  const start = drawn();
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.edit(
    null,
    R9,
    { op: "connect", net: "GND", pins: ["R9.2"] },
    { op: "connect", net: "MID", pins: ["R9.1", "R1.1"] },
    give("C1"),
  );
  const at = [156.85, 121.92];
  await one.draw({ op: "sync" }, { op: "place", ref: "R9", at }, { op: "route_step", nets: ["/MID"] });
  // The value makes R9 partly the work of Two, so One's Undo may no longer take the part away.
  await two.edit(null, give("R9"));
  const [{ to, after }, theirs, made] = [await one.stop(), await two.stop(), drawn()];
  // Make sure that One's reply did add tracks and did shift R4's text; otherwise the checks after
  // the Undo would pass without showing anything.
  expect(made[0]).toBeGreaterThan(start[0]);
  expect(made[1]).not.toBe(start[1]);
  const undo = (change: { to: string; after: string }, partly = false) =>
    hub.restore(projectId, change.to, { after: change.after, undo: true, partly });
  expect(await undo({ to, after }, true)).toMatchObject({ ok: true, items: ["R9"] });
  // As R9 stays, what was done for it has to stay too: its tracks, and the room made by moving
  // R4's text.
  expect(drawn()).toEqual(made);
  await undo(theirs);
  // With Two's value gone nothing holds R9 any more, so the same Undo now needs no `partly` and
  // reaches the start.
  await undo({ to, after });
  expect(drawn()).toEqual(start);
});

it("takes the track to a part that goes off one that stays, and leaves the track to another's", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  // Finds a net's segments whether they name it by number or by name. The lookahead stops at the
  // line that closes a segment, so a match can't run on into the next. A net that is gone gives an
  // empty list.
  const tracksOf = (net: string) => {
    const board = text(scene, "ecc83-pp.kicad_pcb");
    const code = new RegExp(`\\(net (\\d+) "${net}"\\)`).exec(board)?.[1];
    return board.match(new RegExp(`\\n\\t\\(segment(?:(?!\\n\\t\\)).)*\\(net (?:${code}|"${net}")\\)`, "gs")) ?? [];
  };
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.edit(
    null,
    R9,
    { ...R9, ref: "R8", at: [76.2, 50.8] },
    { op: "connect", net: "MID", pins: ["R9.1", "R1.1"] },
    { op: "connect", net: "SPARE", pins: ["R9.2", "R8.2"] },
  );
  await one.draw(
    { op: "sync" },
    { op: "place", ref: "R9", at: [156.85, 121.92] },
    { op: "place", ref: "R8", at: [156.85, 128] },
    { op: "route_step", nets: ["/MID", "/SPARE"] },
  );
  await two.edit(null, give("R9"));
  // MID's tracks are read after One's reply has ended, as the elements are evaluated in order, so
  // this is the copper the Undo must leave unchanged.
  const [{ to, after }, made] = [await one.stop(), tracksOf("/MID")];
  await two.stop();
  expect([made.length, tracksOf("/SPARE").length]).not.toContain(0);
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true, withFaults: true });
  expect(undone).toMatchObject({ ok: true, items: ["R9"] });
  // The track goes with R8 even though its other end is at R9, which stays; MID's tracks must be
  // the very same text as before.
  expect([tracksOf("/MID"), tracksOf("/SPARE")]).toEqual([made, []]);
});

// The part and its net are Two's and just the tracks are One's. The Undo goes through without
// `withFaults`, and the open connection is told in `opened` instead of being a reason to refuse.
it("tells which connections of another's part are open without the tracks that a reply had led there", async () => {
  const scene = await demo("ecc83");
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await two.edit(null, R9, { op: "connect", net: "MID", pins: ["R9.1", "R1.1"] });
  await two.draw({ op: "sync" }, { op: "place", ref: "R9", at: [157.5, 128.5] });
  await one.draw({ op: "route_step", nets: ["/MID"] });
  const { to, after } = await one.stop();
  await two.stop();
  const undone = await scene.hub.restore(scene.projectId, to, { after, undo: true });
  expect(undone).toMatchObject({ ok: true, opened: ["/MID"] });
});

it("judges what an Undo leaves of a large board around the change, and has nobody wait for the whole", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  // With the limit at 0 a board of whatever size counts as large, so the demo board is enough for
  // this test.
  hub.opts.largeFrom = 0;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.draw({ op: "move", ref: "C201", by: [0, 1], tracks: "remove" });
  await two.draw({ op: "lock", refs: ["C202"] });
  const [{ to, after }] = [await one.stop(), await two.stop()];
  const { checks } = await hub.walk().facts(projectId);
  expect(checks!.problems).toEqual([
    { check: "drc", text: expect.stringContaining("within 10 mm of what was changed") },
  ]);
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true, isPart: true });
  // Neither a known count nor a fresh check may give numbers for the whole board, since just the
  // part round the change was judged.
  expect((await knownCounts(hub, projectId)) ?? (await boardChecks(hub, projectId))).toBeNull();
});

// One moves P4 by -3 mm and causes faults, then Two moves it by 3 mm, back to where it was, while
// One's reply is still running.
it("counts as a reply's nothing that another chat had mended before its end", async () => {
  const scene = await demo("ecc83");
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const move = (y: number) => ({ op: "move", ref: "P4", by: [0, y], tracks: "leave" });
  await one.draw(move(-3));
  const counted = (turnId: string) => scene.thread(one.threadId).designTurns![turnId]!;
  // The second number of the pair is the count after the edit, that is, what the reply has left so
  // far.
  const [, left] = counted(scene.thread(one.threadId).runningTurn!).drc!;
  expect(left).toBeGreaterThan(0);
  await two.draw(move(3));
  const { turnId } = await one.stop();
  // If the first move left n faults, Two's move counts as -n under `others`, and the reply ends
  // with 0 before and 0 after.
  expect(counted(turnId)).toMatchObject({ drc: [0, 0], others: { drc: -left, since: false }, stale: false });
});

it("counts as a reply's nothing that somebody saved while its tools were at work", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const board = "ecc83-pp.kicad_pcb";
  // Adds a via that is too small. `x` sets both its place and its id, so the two calls make two
  // separate vias.
  const spoil = (x: number) => {
    const tooSmall = `(via (at ${x} 5) (size 0.3) (drill 0.1) (layers "F.Cu" "B.Cu") (net 1) (uuid "${x}"))`;
    writeFileSync(join(scene.root, board), text(scene, board).replace(/\)\s*$/, `\t${tooSmall}\n)\n`));
  };
  const { drc: start } = (await boardChecks(hub, projectId))!;
  const one = await working(scene, "One");
  const counted = (turnId: string) => scene.thread(one.threadId).designTurns![turnId]!;
  // Changes just a field of R1, which adds no copper, so a rise in the count has to come from the
  // saved vias. It waits until the count is no longer stale, as the checks below read it.
  const buy = async (MPN: string) => {
    await one.edit(null, { op: "set_fields", target: "R1", fields: { MPN } });
    // An edit waits some seconds for KiCad's check, which may take longer.
    await eventually(() => expect(counted(scene.thread(one.threadId).runningTurn!).stale).toBe(false));
  };

  // Once the change is written, and before KiCad checks it.
  const stopListening = hub.subscribe((message) => {
    if (message.kind !== "event" || message.event.type !== "DesignEdited") return;
    // Stops at the first edit, so the second `buy` doesn't save this via again.
    stopListening();
    spoil(5);
  });
  await buy("M1");
  // The first via is on the board by now, but the reply's own count must still equal the one from
  // before it.
  expect(counted(scene.thread(one.threadId).runningTurn!).drc).toEqual(start);

  // Once it has looked up what is known of the board, and before it reads that.
  const { writers } = hub;
  const noting = writers.noting.bind(writers);
  // Replaces one call. It looks up the known counts, saves the second via and then goes on to the
  // real method, which so meets a board that differs from the one looked up.
  vi.spyOn(writers, "noting").mockImplementationOnce(async (by, project, change) => {
    await knownCounts(hub, projectId);
    spoil(7);
    return noting(by, project, change);
  });
  await buy("M2");
  const { drc, others, stale } = counted((await one.stop()).turnId);
  expect(stale).toBe(false);
  expect(drc![1]).toBeGreaterThan(start[1]);
  // The whole rise must be put down to others. With 4 faults at the start and 6 at the end, for
  // example, `others.drc` has to be 2, which leaves none for the reply.
  expect(others!.drc).toBe(drc![1] - start[1]);
});
