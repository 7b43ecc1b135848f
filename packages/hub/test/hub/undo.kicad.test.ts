// Two chats and the person at work on one of KiCad's demos at once: an Undo takes back what its chat did, to the byte,
// and nothing that anybody else wrote.

import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { unaskedCall } from "@gavrovesk/hub/hub/gate";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import { snapshot } from "@gavrovesk/hub/hub/steps";
import { filesOfTurn, turnPlace, undoneBy } from "@gavrovesk/protocol/documents";
import { expect, it, vi } from "vitest";
import { DEMOS, openEditor, press } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { eventually } from "../../../../testing/wait.js";
import { refusal, stage } from "./stage.js";
import {
  AMP,
  BOARD,
  demo,
  draw,
  FILLS,
  files,
  give,
  PRO,
  ROOT,
  SET,
  save,
  saveAtOnce,
  saveMeanwhile,
  TABLE,
  text,
  wire,
  withValue,
  working,
} from "./undoing.js";

it("takes back a chat's own edits and leaves those of another chat and of the person, also after a restart", async () => {
  // `hub` is not taken out of the scene here, since the restart further down puts another in its
  // place. What follows reads `scene.hub` anew each time.
  const scene = await demo();
  const { projectId } = scene;
  const one = await working(scene, "One");
  const two = await working(scene, "Two");
  const start = files(scene);
  // The first chat's two edits lie on both sides of the other chat's and the person's writes.
  // Going back to the version before the reply would undo all of these, so that the Undo has to
  // pick its own edits out.
  await one.edit(AMP, ...wire(12.7));
  await two.edit(null, ...wire(12.7));
  save(scene, BOARD);
  await one.edit(AMP, ...wire(25.4));
  save(scene, TABLE);
  await two.stop();
  const { threadId, turnId, to, after } = await one.stop();
  const end = files(scene);
  expect(filesOfTurn(scene.thread(threadId), turnId)).toEqual([AMP]);

  // After the restart the hub has to know from its records whose each change was, as nothing is
  // left in memory.
  await scene.restart();
  const undone = await scene.hub.restore(projectId, to, { after, undo: true, threadId });
  // Its agent called only Vesk's tools, so that what others wrote is none of its business.
  expect(undone).toMatchObject({ ok: true, files: [{ path: AMP }] });
  expect(undone).not.toHaveProperty("left");
  expect(files(scene)).toEqual({ ...end, [AMP]: start[AMP] });
  if (!undone.ok) throw new Error();
  save(scene, ROOT);
  // The person has saved the root sheet between Undo and Redo. The Redo must bring back the wires
  // in the other sheet and leave that new line end alone.
  expect(await scene.hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual({ ...end, [ROOT]: `${end[ROOT]}\n` });
});

it.each([
  ["Two", "a tool"],
  ["Two by hand", "a tool"],
  ["you", "a tool"],
  ["you", "a tool at work"],
  ["Two", "its own hand"],
  ["Two", "its own hand again"],
  ["Two by hand", "its own hand"],
])(
  "leaves what %s did to a sheet as well, after the chat changed it with %s, or takes nothing back",
  async (who, how) => {
    const scene = await demo();
    const { hub, projectId } = scene;
    const one = await working(scene, "One");
    // The hooks get this call by hand, one before and one after a write, as they would from an
    // agent that edits the file with its own tool. What is written in between falls into the call.
    const byHand = { tool_name: "Edit", tool_input: { file_path: AMP }, tool_use_id: "by-hand" };
    // This is armed before the edit, as the save has to come while the tool is at work and not
    // after it.
    if (how === "a tool at work") saveMeanwhile(scene, AMP);
    if (how.startsWith("a tool")) await one.edit(AMP, ...wire(12.7));
    else {
      await hub.beforeTool(one.threadId, byHand);
      save(scene, AMP);
    }
    if (who === "Two by hand") {
      // In the cases with One's own hand, its call is still open at this point, so that the second
      // chat's write falls inside it.
      const two = await working(scene, "Two");
      await hub.beforeTool(two.threadId, byHand);
      save(scene, AMP);
      await hub.toolHook(two.threadId, byHand);
      await two.stop();
    } else if (who === "Two") {
      const two = await working(scene, "Two");
      await two.edit(AMP, ...wire(25.4));
      await two.stop();
    } else if (how !== "a tool at work") save(scene, AMP);
    // One writes once more after the other, so that the last version of the file is its own again.
    // That must not hide the other's write in the middle.
    if (how.endsWith("again")) save(scene, AMP);
    await hub.toolHook(one.threadId, byHand);
    const { to, after } = await one.stop();
    const end = files(scene);
    if (how.startsWith("a tool")) {
      // Matches the whole block of the wire that starts at 12.7 12.7, up to the closing bracket at
      // its own depth. Cutting it from the end state gives what the Undo has to leave.
      const own = /\n\t\(wire\n\t\t\(pts\n\t\t\t\(xy 12\.7 12\.7\)[\s\S]*?\n\t\)/;
      expect(end[AMP]).toMatch(own);
      expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
      return expect(files(scene)).toEqual({ ...end, [AMP]: end[AMP]!.replace(own, "") });
    }
    const by = who.startsWith("Two") ? "chat “Two”" : who;
    // A tool's edit is known wire by wire, a hand edit only as a file that changed. With two hands
    // in the same file nothing can be told apart, so that the whole Undo is refused and the files
    // stay as they are.
    await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toMatchObject({
      message: `Not undone. Also changed by ${by}: ${AMP}`,
      code: "changed-since",
    });
    expect(files(scene)).toEqual(end);
  },
);

it("takes back all of a change but what others changed as well, once the person asks for that", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const [one, two] = [await working(scene, "One", SET), await working(scene, "Two")];
  // The reply touches three files: the settings, the root sheet and the amplifier sheet. Only the
  // last is touched by others, who add a wire of their own and move the end of the reply's.
  await one.edit(ROOT, ...wire(12.7));
  await one.edit(AMP, ...wire(12.7));
  await two.edit(AMP, ...wire(25.4));
  await two.stop();
  // The person moves the end of the first chat's wire.
  writeFileSync(join(scene.root, AMP), text(scene, AMP).replace("(xy 25.4 12.7)", "(xy 27.94 12.7)"));
  const { threadId, turnId, to, after } = await one.stop();
  const end = files(scene);
  const request = { after, undo: true, threadId };
  const refused = hub.restore(projectId, to, request);
  const message = expect.stringMatching(refusal(`Not undone. Changed since: ${AMP} (wire by you, TIME)`));
  // The code "partly" says that the rest could be undone by itself, which the next request then
  // asks for. A plain "changed-since" would offer no such way.
  await expect(refused).rejects.toMatchObject({ code: "partly", message });

  const undone = await hub.restore(projectId, to, { ...request, partly: true });
  if (!undone.ok) throw new Error();
  expect(undone).toMatchObject({ files: { length: 2 }, items: ["wire"] });
  // Settings and root sheet are back. The other sheet stays as it was, with the wire that the
  // person has moved and the second chat's wire.
  expect(files(scene)).toEqual({ ...end, [PRO]: start[PRO], [ROOT]: start[ROOT] });
  const { at } = scene.thread(threadId).items.at(-1)!;
  const place = () => turnPlace(hub.state.projects[projectId]!, scene.thread(threadId), turnId, at);
  expect(place()).toMatchObject({ place: "undone", part: true });

  // Once that is gone, the rest can be taken back, too, and each part brought back.
  const move = (from: string, to: string) => writeFileSync(join(scene.root, AMP), text(scene, AMP).replace(from, to));
  // With its end back at 25.4 12.7 the wire is again as the chat drew it, so that nothing stands
  // in the way of the rest.
  move("(xy 27.94 12.7)", "(xy 25.4 12.7)");
  const both = files(scene);
  const rest = await hub.restore(projectId, to, request);
  if (!rest.ok) throw new Error();
  expect(text(scene, AMP)).not.toContain("(xy 25.4 12.7)");
  // No `part` any more: both Undos together cover the reply, and the Redo on offer is that of the
  // later one.
  expect(place()).toEqual({ place: "undone", redo: { commit: rest.before, after: rest.after } });
  expect(await hub.restore(projectId, rest.before!, { after: rest.after!, threadId })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(both);
  // With the rest brought back, the reply is again undone in part, and the Redo on offer falls
  // back to that of the first Undo.
  expect(place()).toMatchObject({ part: true, redo: { commit: undone.before } });
  // The wire is moved once more so that the files can be compared with `end`, where the person's
  // change was in place.
  move("(xy 25.4 12.7)", "(xy 27.94 12.7)");

  expect(await hub.restore(projectId, undone.before!, { after: undone.after!, threadId })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(end);
  expect(place()).toMatchObject({ place: "in-place" });
});

it("takes back the value that a chat gave one part, and leaves that of another which a later chat gave anew", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  // Tries out first what the second chat's value makes of the files when it is the only one, and
  // then puts both files back. That gives the state in which the partial Undo has to end, without
  // R202's new value.
  await two.edit(AMP, give("R201", "2.4K"));
  const alone = files(scene);
  for (const file of [AMP, BOARD]) writeFileSync(join(scene.root, file), start[file]!);
  await one.edit(AMP, give("R201", "2.2K"), give("R202", "2.2K"));
  await two.edit(AMP, give("R201", "2.4K"));
  // Both replies are ended here, but only the versions of the first are kept, as it is the one to
  // be undone.
  const [{ to, after }] = [await one.stop(), await two.stop()];
  const undo = (partly: boolean) => hub.restore(projectId, to, { after, undo: true, partly });
  await expect(undo(false)).rejects.toMatchObject({
    code: "partly",
    message: expect.stringMatching(
      refusal(`Not undone. Changed since: ${AMP} and ${BOARD} (R201 and R301 by chat “Two”, reply of TIME)`),
    ),
  });
  // The sheet is used twice, so that R201 has a twin R301 on the board. The two are held back
  // together, while R202 goes back in both files.
  expect(await undo(true)).toMatchObject({ ok: true, files: { length: 2 }, items: ["R201", "R301"] });
  expect(files(scene)).toEqual(alone);
});

it("gives what the person saves while chats are at work an Undo of its own, which another may need first", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const one = await working(scene, "One");
  await one.edit(AMP, give("R201", "2.2K"));
  const { to, after } = await one.stop();
  const made = files(scene);

  const [two, three] = [await working(scene, "Two"), await working(scene, "Three")];
  await two.edit(ROOT, ...wire(12.7));
  // The person changes the first chat's value between two edits of another chat, in a file that
  // neither of the chats at work writes. It must not be counted as part of their replies.
  writeFileSync(join(scene.root, AMP), made[AMP]!.replace('"2.2K"', '"3.3K"'));
  await two.edit(ROOT, ...wire(25.4));
  await three.edit(ROOT, ...wire(38.1));
  await two.stop();
  await three.stop();
  const end = files(scene);
  const undo = () => hub.restore(projectId, to, { after, undo: true });
  // The reply cannot be undone while the 3.3K stands on its 2.2K, and the message has to name the
  // person, whose change has an Undo too.
  await expect(undo()).rejects.toThrow(/R201.* by you, .*\)\. Undo that first$/);
  const { outside = [] } = hub.state.projects[projectId]!;
  // Two chats were at work and went on writing after the save, yet it is told once.
  expect(outside).toMatchObject([{ files: [AMP] }]);
  // An outside change is undone with the same call as a reply, by its own two versions. That
  // brings back 2.2K and leaves the wires which the chats drew in the root sheet.
  const theirs = await hub.restore(projectId, outside[0]!.before, { after: outside[0]!.after, undo: true });
  expect(theirs).toMatchObject({ ok: true, files: [{ path: AMP }] });
  expect(theirs).not.toHaveProperty("left");
  expect(files(scene)).toEqual({ ...end, [AMP]: made[AMP] });
  // The same request as the one refused above passes now, since R201 is again as the reply left
  // it.
  expect(await undo()).toMatchObject({ ok: true });
  expect(files(scene)).toEqual({ ...start, [ROOT]: end[ROOT] });
});

it("tells what the person saves from another chat's edit of the file just before, whichever chat records it first", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.edit(AMP, give("R201", "2.2K"));
  const made = files(scene);
  draw(scene, AMP);
  rmSync(join(scene.root, TABLE));
  // The second chat, which has written nothing, is the first to look at the files after the
  // person's changes. It must not take them for the first chat's, although that one wrote the same
  // sheet last.
  await snapshot(hub, two.threadId, null);
  await one.stop();
  await two.stop();
  const { outside = [] } = hub.state.projects[projectId]!;
  // The lost table is part of the change as well as the drawn sheet, and the Undo has to bring the
  // file back.
  expect(outside).toMatchObject([{ files: [AMP, TABLE] }]);
  const { before, after } = outside[0]!;
  expect(await hub.restore(projectId, before, { after, undo: true })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(made);
});

it("names the chat that stands in the way, and not the one whose change it is, which went on there", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  // R201 goes from "1" to "2", and the first chat then writes R202 in the same sheet. The last
  // write is thus its own, but what stands in its way is the second chat's "2", and the message
  // may name that chat only.
  for (const [chat, ref, value] of [
    [one, "R201", "1"] as const,
    [two, "R201", "2"] as const,
    [one, "R202", "3"] as const,
  ])
    await chat.edit(AMP, give(ref, value));
  const [{ to, after }] = [await one.stop(), await two.stop()];
  await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow(
    refusal(`Not undone. Changed since: ${AMP} and ${BOARD} (R201 and R301 by chat “Two”, reply of TIME)`),
  );
});

it.each([
  ["", false],
  [", after the rest of the other", true],
])("takes two replies of one time back, one of which went on with the other's parts%s", async (_, isApart) => {
  const scene = await demo();
  const { hub, projectId } = scene;
  // The fills are cut out of the board, so that the comparison leaves aside what FILLS matches.
  const drawn = () => ({ ...files(scene), [BOARD]: text(scene, BOARD).replace(FILLS, "") });
  const start = drawn();
  // Finds the place of the footprint that holds C201. The lookahead stops at a closing bracket one
  // tab deep, where a footprint ends, so that the place of an earlier footprint cannot be paired
  // with this Reference.
  const place = () => /\n\t\t(\(at [^)]*\))(?:(?!\n\t\)).)*?"Reference" "C201"/s.exec(text(scene, BOARD))![1];
  const places = [place()];
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  // The chats take turns at R201 and C201: first, second, first. `places` then holds the start and
  // the place after each turn, so that index 2 is where the second chat left C201.
  for (const [chat, fields] of [
    [one, { Value: "1", MPN: "M1" }] as const,
    [two, { Value: "2", MPN: "M2" }] as const,
    [one, { MPN: "M3" }] as const,
  ]) {
    await chat.edit(AMP, { op: "set_fields", target: "R201", fields });
    await chat.draw({ op: "move", ref: "C201", by: [0, 0.01], tracks: "leave" });
    places.push(place());
  }
  // Gives the second reply a change that the first never touched. Without it all it did is
  // overlaid by the other and there is no rest to undo apart.
  if (isApart) await two.edit(AMP, give("R202"));
  const [first, second] = [await one.stop(), await two.stop()];
  const undo = ({ to, after }: typeof first, partly = false) =>
    hub.restore(projectId, to, { after, undo: true, partly });
  if (isApart) expect(await undo(second, true)).toMatchObject({ items: expect.arrayContaining(["R201", "C201"]) });
  else
    await expect(undo(second)).rejects.toThrow(
      refusal("(R201, C201 and 1 more by chat “One”, reply of TIME). Undo that first"),
    );
  expect(await undo(first)).toMatchObject({ ok: true });
  // The first reply's last MPN, M3, was written over M2, and its Value "1" had been overwritten by
  // "2". With that reply gone both fields have to be the second's, not those from before the two.
  for (const file of [AMP, BOARD])
    expect(text(scene, file)).toMatch(
      /"Reference" "R201"(?:(?!"Reference").)*"Value" "2"(?:(?!"Reference").)*"MPN" "M2"/s,
    );
  // C201 goes back by the first chat's last step alone. Its first step lies under the second
  // chat's and must not be taken off a second time.
  expect(place()).toBe(places[2]);
  expect(await undo(second)).toMatchObject({ ok: true });
  expect(drawn()).toEqual(start);
});

it.each([
  ["units", "ecc83", "ecc83-pp.kicad_sch", "U1", "C1", ["U1"]],
  ["twin on a sheet that is used twice", "complex_hierarchy", BOARD, "R201", "R202", ["R201", "R301"]],
])("leaves a part of which others changed a piece as it is with its %s", async (_, name, file, part, other, stay) => {
  const scene = await demo(name);
  const { hub, projectId } = scene;
  // Collects the value wherever the part appears: in each unit in the schematic as well as on the
  // board. A single piece that went back while the others stayed would show in the list.
  const values = (ref: string) => {
    const given = new RegExp(`"Reference" "${ref}".*?"Value" "([^"]*)"`, "gs");
    return Object.values(files(scene)).flatMap((text) => [...text.matchAll(given)].map(([, value]) => value));
  };
  const start = values(other);
  const one = await working(scene, "One");
  await one.edit(file === BOARD ? AMP : null, give(part), give(other));
  const { to, after } = await one.stop();
  // Without the `g` flag this changes just the first match: one unit of U1 in the schematic, or
  // R201 but not its twin on the board.
  const first = new RegExp(`("Reference" "${part}".*?"Value" )"1"`, "s");
  writeFileSync(join(scene.root, file), text(scene, file).replace(first, '$1"2"'));
  const end = stay.map(values);
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true });
  expect(undone).toMatchObject({ ok: true, items: stay });
  // The other part is back where it started. The part in question keeps its mixed values, one "2"
  // among the "1", since taking back the untouched pieces would leave it at odds with itself in a
  // new way.
  expect([values(other), stay.map(values)]).toEqual([start, end]);
});

it("leaves a part where others moved it since, but not its twin on a sheet that is used twice", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const places = () =>
    ["R201", "R301", "R202"].map((ref) => {
      const place = new RegExp(`\\n\\t\\t(\\(at [^)]*\\))(?:(?!\\n\\t\\)).)*?"Reference" "${ref}"`, "s");
      return place.exec(text(scene, BOARD))![1]!;
    });
  const start = places();
  const { threadId, stop } = await working(scene, "One");
  // Places are kept for each footprint on the board, unlike values, which the twins share through
  // their sheet. So R301 can go back although R201, which the person has moved, has to stay.
  const ops = ["R201", "R301", "R202"].map((ref) => ({ op: "move", ref, by: [0, -1], tracks: "leave" }) as const);
  expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  const { to, after } = await stop();
  const theirs = "(at 100 200)";
  writeFileSync(join(scene.root, BOARD), text(scene, BOARD).replace(places()[0]!, theirs));
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true });
  expect(undone).toMatchObject({ ok: true, items: ["R201"] });
  // The person's place for R201 is kept, while R301 and R202 are where they were before the reply.
  expect(places()).toEqual([theirs, ...start.slice(1)]);
});

it("tells all changes as back that the Undo of a restore brought back, but for those of which it left a part", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  let minute = Math.floor(Date.now() / 60_000);
  // Only `Date` is faked, so that timers in the hub go on running. The commit date for git is set
  // along with it in each save, since git does not see the fake clock.
  vi.useFakeTimers({ toFake: ["Date"] });
  const save = async (values: Record<string, string>) => {
    // Saves within two minutes are one change.
    minute += 3;
    vi.setSystemTime(minute * 60_000);
    vi.stubEnv("GIT_COMMITTER_DATE", `@${minute * 60} +0000`);
    let sheet = text(scene, "ecc83-pp.kicad_sch");
    for (const [ref, value] of Object.entries(values)) sheet = withValue(sheet, ref, value);
    writeFileSync(join(scene.root, "ecc83-pp.kicad_sch"), sheet);
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
  };
  // From here on R1, R2 and R3 go from 1, 1, 1 at the checkpoint to 2, 1, 1, then 2, 2, 1 and then
  // 2, 3, 3. The restore takes them to 1, 1, 1 again, and the save after it sets R2 to 4.
  await save({ R1: "1", R2: "1", R3: "1" });
  const { commit } = await hub.createCheckpoint(projectId, "v1");
  await save({ R1: "2" });
  await save({ R2: "2" });
  await save({ R2: "3", R3: "3" });
  const undone = () => {
    const project = hub.state.projects[projectId]!;
    // The last four entries are the three saves after the checkpoint and the one after the
    // restore. For each, null means in place.
    return project.outside!.slice(-4).map(({ before, after, at }) => {
      const out = undoneBy(project, before, after, at);
      return out && (out.part ? "partly" : "all");
    });
  };
  const restored = await hub.restore(projectId, commit);
  if (!restored.ok) throw new Error("Not restored.");
  await save({ R2: "4" });
  expect(undone()).toEqual(["all", "all", "all", null]);
  const undo = { undo: true, after: restored.after! };
  // R2 is 4 since the restore, so that its Undo cannot give it back the 3. R1 and R3 are free to
  // go back.
  await expect(hub.restore(projectId, restored.before!, undo)).rejects.toMatchObject({ code: "partly" });
  expect(await hub.restore(projectId, restored.before!, { ...undo, partly: true })).toMatchObject({ items: ["R2"] });
  // The first save, R1 to 2, is in place again. The second only touched R2, which was left, and
  // stays undone. The third is half back, with R3 at 3 but R2 not.
  expect(undone()).toEqual([null, "all", "partly", null]);

  // The rest is no more than that, also where somebody has made anew what the restore had done.
  await save({ R1: "1", R2: "1" });
  // The first Undo already dealt with R1, so that the person's new 1 there is a change of its own.
  // The rest holds R2 alone, which goes from 1 to 3, and the result is 1, 3, 3.
  expect(await hub.restore(projectId, restored.before!, undo)).toMatchObject({ ok: true });
  const given = (ref: string) =>
    new RegExp(`"Reference" "${ref}".*?"Value" "([^"]*)"`, "s").exec(text(scene, "ecc83-pp.kicad_sch"))![1];
  expect(["R1", "R2", "R3"].map(given)).toEqual(["1", "3", "3"]);
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

it.each(["a tool", "an approval", "the person's own replacement", "a restore"])(
  "tells what the person saves right after %s has written, there or in another file, as theirs, with an Undo of its own",
  async (how) => {
    const scene = await demo();
    const { hub, projectId } = scene;
    const { commit } = await hub.createCheckpoint(projectId, "v1");
    // Something has to differ from the checkpoint, or the restore would have nothing to write.
    if (how === "a restore") writeFileSync(join(scene.root, AMP), withValue(text(scene, AMP), "R201", "2.2K"));
    // Records what the person has done so far, so that `known` can cut off the older entries and
    // leave those made during the change.
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
    const known = hub.state.projects[projectId]!.outside?.length ?? 0;
    const start = files(scene);
    const change = async () => {
      if (how === "a tool") {
        const one = await working(scene, "One");
        // Armed just before the write that it is to follow. In the approval case it therefore
        // comes after the edit, which only makes a draft there, and before the approval that
        // writes it.
        saveAtOnce(scene, AMP, "R202", "3.3K");
        await one.edit(AMP, give("R201", "2.2K"));
        const { to, after } = await one.stop();
        return [to, after] as const;
      }
      const threadId = hub.createThread(projectId, { mode: "review" });
      const edit = { threadId, sheet: AMP, ops: [give("R201", "2.2K")] };
      if (how === "an approval") expect(await hub.editSchematic(projectId, edit)).toMatchObject({ ok: true });
      saveAtOnce(scene, AMP, "R202", "3.3K");
      const made =
        how === "an approval"
          ? await hub.approveDraft(threadId)
          : how === "a restore"
            ? await hub.restore(projectId, commit)
            : await hub.swapPart(projectId, null, { ref: "R201", value: "2.2K" }, true);
      if (!made.ok) throw new Error(JSON.stringify(made));
      return [made.before!, made.after!] as const;
    };
    const [to, after] = await change();
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
    const theirs = hub.state.projects[projectId]!.outside!.slice(known);
    // The save may be told as one change or as several, so that the files of all entries are put
    // together before they are compared.
    expect(theirs.flatMap(({ files }) => files).sort()).toEqual([AMP, ROOT]);

    // What the person wrote, laid over the files from before the change: their 3.3K for R202 in
    // the one sheet, and the root sheet as it is now. The Undo has to leave exactly that.
    const saved = { [AMP]: withValue(start[AMP]!, "R202", "3.3K"), [ROOT]: text(scene, ROOT) };
    expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
    expect(files(scene)).toEqual({ ...start, ...saved });
    // The latest goes first, as an earlier one may lie under it. `toReversed` gives a copy and
    // leaves `theirs` in order.
    for (const { before, after } of theirs.toReversed())
      expect(await hub.restore(projectId, before, { after, undo: true })).toMatchObject({ ok: true });
    expect(files(scene)).toEqual(start);
  },
);

it("takes back a part that the person replaced, and not what was saved while that was at work, which is told", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  saveMeanwhile(scene, AMP);
  // The hub looks at the files once before the swap, so that what it finds afterwards can only
  // have come since.
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  const swapped = await hub.swapPart(projectId, null, { ref: "R201", value: "1" }, true);
  if (!swapped.ok) throw new Error(swapped.error);
  const { outside = [] } = hub.state.projects[projectId]!;
  // The person's save ends where the swap begins: it is recorded as a version of its own in front
  // of it, so that neither Undo reaches into the other.
  expect(outside).toMatchObject([{ files: [AMP], after: swapped.before }]);
  expect(await hub.restore(projectId, swapped.before!, { after: swapped.after!, undo: true })).toMatchObject({
    ok: true,
  });
  // The save is still there after the swap's Undo, and goes only with its own.
  expect(files(scene)).not.toEqual(start);
  await hub.restore(projectId, outside[0]!.before, { after: outside[0]!.after, undo: true });
  expect(files(scene)).toEqual(start);
});

it.each(["stream-json", "acp"] as const)(
  "takes an agent's hand edit for its own where the call names the file (%s)",
  async (driver) => {
    const scene = await stage({ watch: false, driver, design: join(DEMOS, "complex_hierarchy") });
    const { hub, projectId } = scene;
    const start = files(scene);
    const one = await working(
      scene,
      "One",
      { run: `sed -i s/R201/R901/ ${AMP}` },
      { run: "grep -rl R202 --include='*.kicad_sch' . | xargs sed -i s/R202/R902/" },
      { run: `sh -c "$(printf 'echo >> complex_hierarchy.%s' kicad_pcb)"` },
      { write: "new.kicad_sch", text: "(kicad_sch)" },
    );
    const { to, after } = await one.stop();
    const end = files(scene);
    const undone = await hub.restore(projectId, to, { after, undo: true });
    // The first two commands name the sheets, the first by name and the second by the pattern
    // given to grep. The third puts the board's name together from pieces, so that nothing in the
    // call ties the board to it: the file is left as it is and reported.
    expect(undone).toMatchObject({ ok: true, left: [BOARD] });
    expect(files(scene)).toEqual({ ...start, [BOARD]: end[BOARD] });
  },
);

it("tells the person's save before an agent's hand edit from that edit", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "complex_hierarchy") });
  const { hub, projectId } = scene;
  const one = await working(scene, "One", { run: `sleep 0` });
  // This comes after the chat's last recorded step and before the next call asks, in the gap where
  // nobody is yet known to be writing.
  save(scene, AMP);
  const payload = { tool_name: "Write", tool_input: { file_path: AMP }, tool_use_id: "by-hand" };
  // Asking before the edit is also what records the person's save, as a step with `others`. Null
  // means that the hub has nothing to say against the call.
  expect(await hub.beforeTool(one.threadId, payload)).toBeNull();
  draw(scene, AMP);
  await hub.toolHook(one.threadId, payload);
  const { to, after } = await one.stop();
  // The edit went on top of the save in the same file. As both are known only as changes of the
  // whole file, the Undo refuses rather than take the save along.
  await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow("Also changed by you");
  const { steps } = scene.thread(one.threadId);
  // Two steps, in this order: the save without a chat to its name, and the edit with the file as
  // its own. If they ran into one, the edit would pass for the person's or the save for the
  // chat's.
  expect(steps.slice(-2)).toMatchObject([{ others: [{ path: AMP, by: null }] }, { files: [{ path: AMP }] }]);
  expect(steps.at(-1)).not.toHaveProperty("others");
});

it("tells the person's save from the hand edit of a program that does not ask first", async () => {
  const scene = await stage({ driver: "acp", design: join(DEMOS, "complex_hierarchy") });
  const { hub, projectId } = scene;
  const { threadId, stop } = await working(scene, "One", { run: "sleep 0" });
  // The version at the end of the call may hold the first save.
  for (const path of [ROOT, AMP]) {
    save(scene, path);
    await eventually(() => expect(scene.thread(threadId).steps.at(-1)?.others).toEqual([{ path, by: null }]), 20);
  }
  // The program tells of the call only when it is already under way, with the path that it edits.
  // From here on a change to that file is the chat's.
  unaskedCall(hub, threadId, { callId: "by-hand", tool: "Edit", kind: "edit", input: {}, paths: [AMP] });
  draw(scene, AMP);
  // The step that ends the call must not carry over the person's earlier save, which has been
  // recorded above.
  expect(await snapshot(hub, threadId, "by-hand", true)).not.toHaveProperty("others");
  const { to, after } = await stop();
  await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow("Also changed by you");
});

it("takes settings back after the person has looked at the board in KiCad, which completes the project file", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const one = await working(scene, "One", SET);
  const { to, after } = await one.stop();
  const editor = await openEditor("pcbnew", join(scene.root, BOARD));
  // The keys are sent again and again until the editor has ended, since it takes none while it is
  // still loading.
  await eventually(() => {
    press(editor, "esc", "^q");
    expect(editor.exitCode).toBe(0);
  }, 500);
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  // KiCad has written the project file on its way out, but the person changed nothing in it, so
  // that no change of theirs may be told.
  expect(hub.state.projects[projectId]).not.toHaveProperty("outside");
  const seen = text(scene, PRO);
  // Makes sure that KiCad did write: otherwise the file would be the start with the one new width,
  // and what follows would prove nothing.
  expect(seen).not.toBe(start[PRO]!.replace('"track_width": 0.6,', '"track_width": 0.8,'));
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true, files: [{ path: PRO }] });
  // Just the width goes from 0.8 back to 0.6. What KiCad has added stays, so that the Undo cannot
  // have put back the old file.
  expect(text(scene, PRO)).toBe(seen.replace('"track_width": 0.8,', '"track_width": 0.6,'));
});

it("takes back what a command of the agent's wrote, whichever program it was", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  // The sheet's name is put together from the folder and a list, and the board is written by
  // KiCad's own Python module. In neither case does the command look like an edit of a file.
  const code = {
    [AMP]: `import os\nfor n in ["ampli_ht"]:\n  p = f"{os.getcwd()}/{n}.kicad_sch"\n  s = open(p).read()\n  open(p, "w").write(s + "\\n")`,
    [BOARD]: `import pcbnew\nb = pcbnew.LoadBoard("${BOARD}")\nb.Delete(b.Tracks()[0])\nb.Save("${BOARD}")`,
  };
  const commands: [string, string][] = [
    ...Object.entries(code).map(([file, lines]): [string, string] => [file, `python3 - <<'EOF'\n${lines}\nEOF`]),
    [AMP, `for f in ampli*.kicad_sch; do python3 -c "import sys; open(sys.argv[1], 'a').write(' ')" "$f"; done`],
  ];
  for (const [file, run] of commands) {
    const one = await working(scene, run, { run });
    // Falls within the reply, but after its command has run, so that it has to stay the person's.
    save(scene, ROOT);
    const { threadId, turnId, to, after } = await one.stop();
    // The file has to be credited to the reply before its Undo can reach it. The command is given
    // as the message, so that a failure tells which of the three it was.
    expect(filesOfTurn(scene.thread(threadId), turnId), run).toContain(file);
    const theirs = files(scene)[ROOT];
    expect(await hub.restore(projectId, to, { after, undo: true }), run).toMatchObject({ ok: true });
    expect(files(scene), run).toEqual({ ...start, [ROOT]: theirs });
  }
});

it.each([
  ["before", "command", AMP],
  ["while", "command", AMP],
  ["before", "command", TABLE],
  ["while", "slow edit", AMP],
  ["never", "long command", AMP],
])(
  "takes nothing back that the person may have saved meanwhile (KiCad opened %s, a %s): %s",
  async (opened, how, file) => {
    let asked = 0;
    const scene = await stage({
      watch: false,
      heldPollMs: 20,
      design: join(DEMOS, "complex_hierarchy"),
      async kicadRunning() {
        // Counts the looks at KiCad, so that the case "while" can wait until the hub has seen it
        // open. Whether it is open goes by the lock file of the root sheet.
        asked++;
        return existsSync(join(scene.root, `~${ROOT}.lck`));
      },
    });
    const { hub, projectId } = scene;
    const one = await working(scene, "One", { run: "sleep 0" });
    const call = how.endsWith("command")
      ? { tool_name: "Bash", tool_input: { command: `dos2unix ${file}` } }
      : { tool_name: "Edit", tool_input: { file_path: file } };
    const payload = { ...call, tool_use_id: "by-hand" };
    const open = () => writeFileSync(join(scene.root, `~${ROOT}.lck`), "{}");
    if (opened === "before") open();
    const { now } = Date;
    // The start of the call is dated 90 seconds back, which makes it a long one without waiting.
    // The real clock returns right after, so that the end of the call has the right time.
    if (how === "long command") vi.spyOn(Date, "now").mockImplementation(() => now() - 90_000);
    expect(await hub.beforeTool(one.threadId, payload)).toBeNull();
    vi.restoreAllMocks();
    if (opened === "while") open();
    save(scene, file);
    // Each look at what KiCad has open asks twice at most: one that began since has ended.
    const since = asked;
    // More than four further questions are needed: up to two may belong to a look that was already
    // under way, the next two make a whole one, and the fifth shows that this has ended.
    if (opened === "while") await eventually(() => expect(asked).toBeGreaterThan(since + 4));
    if (how === "slow edit") await wait(1100);
    // KiCad is closed again before the call ends. A look at that moment would find nothing open,
    // so that the doubt has to come from what was seen before or during the call. `force` covers
    // the case in which it was never open.
    rmSync(join(scene.root, `~${ROOT}.lck`), { force: true });
    await hub.toolHook(one.threadId, payload);
    const { to, after } = await one.stop();
    // The file is in doubt as a whole, and it is the only one in the reply, so that nothing is
    // left to undo. The message says "Maybe", as no save of the person's was seen for certain.
    await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow(
      `Not undone. Maybe also changed by you: ${file}. History can restore the version before the reply.`,
    );
  },
);

it.each(["Two", "the person in KiCad"])(
  "takes back what a chat did while a command of its only mentions a file that %s changes",
  async (who) => {
    const scene = await stage({
      watch: false,
      design: join(DEMOS, "complex_hierarchy"),
      kicads: KICADS,
      kicadRunning: async () => existsSync(join(scene.root, `~${ROOT}.lck`)),
    });
    const { hub, projectId } = scene;
    const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
    const start = files(scene);
    await one.edit(AMP, ...wire(12.7));
    // The command names the root sheet but does not write it. A name in a command is thus no proof
    // that the change found afterwards is the chat's.
    const call = { tool_name: "Bash", tool_input: { command: `./check.sh ${ROOT}` }, tool_use_id: "check" };
    await hub.beforeTool(one.threadId, call);
    if (who === "Two") await two.edit(null, ...wire(12.7));
    else {
      writeFileSync(join(scene.root, `~${ROOT}.lck`), "{}");
      save(scene, ROOT);
    }
    await hub.toolHook(one.threadId, call);
    rmSync(join(scene.root, `~${ROOT}.lck`), { force: true });
    await two.stop();
    const { to, after } = await one.stop();
    const theirs = files(scene)[ROOT];
    expect(theirs).not.toBe(start[ROOT]);
    const undone = await hub.restore(projectId, to, { after, undo: true });
    // The second chat's write is known to be its own and needs no mention. The person's falls into
    // the command while KiCad is open, so that the sheet is left alone and reported as unsure,
    // without holding up the rest of the Undo.
    expect(undone).toMatchObject({ ok: true, ...(who !== "Two" && { left: [ROOT], unsure: [ROOT] }) });
    expect(files(scene)).toEqual({ ...start, [ROOT]: theirs });
  },
);

it("brings back only what an Undo took out, though the same change was undone and redone before others went on with it", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const sch = "ecc83-pp.kicad_sch";
  const value = (ref: string) => new RegExp(`("Reference" "${ref}".*?"Value" )"([^"]*)"`, "s");
  const values = () => ["R1", "R2"].map((ref) => value(ref).exec(text(scene, sch))![2]);
  const start = values();
  const look = () => hub.exclusive(projectId, () => tellFound(hub, projectId));
  // A first look before anything is written, so that the save below is found against this state
  // and becomes the first outside change.
  await look();
  const save = text(scene, sch).replace(value("R1"), '$1"7K"').replace(value("R2"), '$1"8K"');
  writeFileSync(join(scene.root, sch), save);
  await look();
  const saved = hub.state.projects[projectId]!.outside![0]!;
  const undo = async () =>
    expect(await hub.restore(projectId, saved.before, { after: saved.after, undo: true })).toMatchObject({ ok: true });
  const redo = async () => {
    // The Redo is looked up in the project's state, as the app would offer it, and not kept from
    // the Undo. It therefore has to be that of the latest Undo.
    const { redo } = undoneBy(hub.state.projects[projectId]!, saved.before, saved.after, saved.at)!;
    expect(await hub.restore(projectId, redo!.commit, { after: redo!.after! })).toMatchObject({ ok: true });
  };
  await undo();
  await redo();
  const one = await working(scene, "One");
  // The chat gives R2 the value from before the save. The next Undo then has only R1 to take back,
  // from 7K to its first value, since R2 is there already.
  await one.edit(null, give("R2", start[1]));
  await one.stop();
  expect(values()).toEqual(["7K", start[1]]);
  await undo();
  expect(values()).toEqual(start);
  await redo();
  // The Redo returns the 7K that the last Undo took out. The 8K was taken out by the Undo before
  // that and brought back since, and the chat has replaced it, so that it must not come with this
  // Redo.
  expect(values()).toEqual(["7K", start[1]]);
});
