// Undo and Redo where a chat's sync, or another's, has carried the schematic onto the board.

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { followApart, partsLeftApart } from "@gavrovesk/hub/hub/restore/apart";
import { settleRestore } from "@gavrovesk/hub/hub/restore/interrupted";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { filesOfTurn, turnPlace } from "@gavrovesk/protocol/documents";
import { expect, it, vi } from "vitest";
import { KICAD } from "../../../../testing/register.js";
import { refusal, type Stage } from "./stage.js";
import { AMP, BOARD, demo, FILLS, files, give, R9, ROOT, save, text, wire, working } from "./undoing.js";

/** Leads the input to the tube's grid over a part of its own. */
const IN_SERIES: SheetOp[] = [
  R9,
  { op: "disconnect", pin: "U1.7" },
  { op: "connect", net: "GRID", pins: ["U1.7", "R9.1"] },
  { op: "connect", net: "IN", pins: ["R1.1", "R9.2"] },
];

it("takes back the values that each chat gave in one sheet and carried onto the board, whoever wrote them in between", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const chats = [await working(scene, "One"), await working(scene, "Two")] as const;
  const start = files(scene);
  // Edits as the chat with this index. Two files have to be written each time, as the value goes
  // from the sheet to the board in the same call; the Undo below counts two files again for that
  // reason.
  const value = async (chat: number, sheet: string | null, target: string, Value: string) => {
    const edit = { threadId: chats[chat]!.threadId, sheet, ops: [give(target, Value)] };
    expect(await hub.editSchematic(projectId, edit)).toMatchObject({ ok: true, files: { length: 2 } });
  };
  // The first chat writes before and after the second, in the same sheet. Putting back the sheet
  // as it was before reply One would therefore also lose the "2" of R203, so that the Undo has to
  // work by values and not by whole files.
  await value(0, AMP, "R201", "1");
  await value(1, AMP, "R203", "2");
  await value(0, AMP, "R202", "3");
  save(scene, BOARD);
  const [one, two] = [await chats[0].stop(), await chats[1].stop()];
  // Reads the three values in a fixed order, from the sheet as it is now unless another text is
  // given. The lazy match takes the first Value that follows the part's Reference.
  const values = (was = text(scene, AMP)) =>
    ["R201", "R202", "R203"].map((ref) => new RegExp(`"Reference" "${ref}".*?"Value" "([^"]*)"`, "s").exec(was)![1]);
  const [first, second, third] = values(start[AMP]);

  // The cast is there for the compiler: the `expect` before it fails the test if the restore was
  // refused, but does not narrow the type.
  const undo = async ({ to, after }: typeof one) => {
    const undone = await hub.restore(projectId, to, { after, undo: true });
    expect(undone).toMatchObject({ ok: true, files: { length: 2 } });
    return undone as Extract<typeof undone, { ok: true }>;
  };
  const undone = await undo(one);
  expect(values()).toEqual([first, second, "2"]);
  const both = await undo(two);
  // The line end that the person's save has put on the board belongs to neither reply, so that it
  // outlasts both Undos.
  expect(files(scene)).toEqual({ ...start, [BOARD]: `${start[BOARD]}\n` });
  // A Redo is a restore to the version from before the Undo, without `undo: true`. Its `after` is
  // where the Undo ended, so that what came later can be told from what the Undo did.
  const redo = ({ before, after }: typeof undone) => hub.restore(projectId, before!, { after: after! });
  await redo(undone);
  // R203 keeps its first value here, since the Undo of the second reply still stands.
  expect(values()).toEqual(["1", "3", third]);

  // A value that another chat has given again stays when the Redo after that is undone, until it is undone there, too.
  const out = await undo(one);
  // R201 is "1" again by this chat's hand while reply One is undone. The Redo that follows finds
  // that value there and brings only the "3" of R202. Undoing One again therefore gives [“1”,
  // second, “2”], and so does another round of Redo and Undo; R201 goes back once this chat's own
  // reply is undone.
  const again = await working(scene, "Again");
  await again.edit(AMP, give("R201"));
  const given = await again.stop();
  await redo(out);
  await redo(both);
  expect(values()).toEqual(["1", "3", "2"]);
  const last = await undo(one);
  expect(values()).toEqual(["1", second, "2"]);
  await redo(last);
  await undo(one);
  expect(values()).toEqual(["1", second, "2"]);
  await undo(given);
  expect(values()).toEqual([first, second, "2"]);
});

/** Without the numbers that KiCad 9 gives the nets in the order in which they came. */
const named = (texts: string[]) => texts.map((each) => each.replace(/\n\t\(net \d+ .*/g, "").replace(/\(net \d+/g, ""));

/** The parts whose nets and values KiCad finds to be others on the board than in the schematic. */
async function unlike({ hub, projectId, root }: Stage): Promise<string[]> {
  const { design } = await hub.design(projectId);
  const { findings } = await runChecks(root, design, KICAD);
  // Other parity findings are passed over, so that an empty result speaks for nets and values
  // alone.
  const parity = findings.filter(({ source, description }) => source === "parity" && /net|Value/.test(description));
  // The reference is read from the end of the first item's description, as in "... R201". A
  // finding that ends otherwise would throw here rather than be dropped unseen.
  return parity.map(({ items }) => /[A-Z]+\d+$/.exec(items[0]!.description)![0]).sort();
}

it("takes back what two replies did to one part in turn, each of them first, and leaves what the other did", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  // Each call sets another field of the same part to the same word, so that a field's name alone
  // tells whose it is: MPN and LCSC are the first chat's, Manufacturer is the second's.
  const set = (field: string): SheetOp => ({ op: "set_fields", target: "R201", fields: { [field]: "new" } });
  await one.edit(AMP, set("MPN"), ...wire(12.7));
  await two.edit(AMP, set("Manufacturer"), ...wire(25.4));
  // The first chat comes back to R201 after the second has written there, so that its two fields
  // lie on both sides of the other's in time.
  await one.edit(AMP, set("LCSC"));
  const replies = [await one.stop(), await two.stop()] as const;
  const undo = async ({ to, after }: (typeof replies)[number]) => {
    const undone = await hub.restore(projectId, to, { after, undo: true });
    if (!undone.ok) throw new Error("Not undone.");
    return undone;
  };
  const given = () => text(scene, AMP).match(/"[^"]*" "new"/g);
  const { before, after } = await undo(replies[0]);
  expect(given()).toEqual(['"Manufacturer" "new"']);
  // With the first reply brought back, both are in place again, and the second can now be the one
  // that goes first.
  await hub.restore(projectId, before!, { after: after! });
  await undo(replies[1]);
  expect(given()).toEqual(['"MPN" "new"', '"LCSC" "new"']);
  await undo(replies[0]);
  // Fields and wires are both gone by now, and the files have to match to the character, whichever
  // reply went first.
  expect(files(scene)).toEqual(start);
});

it("tells where an Undo or Redo leaves board and schematic apart, as KiCad finds it, until that is over", async () => {
  const scene = await demo();
  const { hub, projectId, root } = scene;
  const found = () => unlike(scene);
  // One list of references for each restore that left something apart, or undefined where the
  // project has no such entry.
  const apart = () => hub.state.projects[projectId]!.apart?.map(({ parts }) => parts.map(({ ref }) => ref).sort());
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  // The value is written past the hub and the pin is taken off without a sync, so that neither
  // reaches the board. The sheet is used twice, which is why one change in it shows on two parts,
  // as R203 and R303.
  writeFileSync(join(root, AMP), text(scene, AMP).replace('"Value" "22K"', '"Value" "9K9"'));
  const ops: SheetOp[] = [{ op: "disconnect", pin: "C203.1" }];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: AMP, ops })).toMatchObject({ ok: true });
  const { commit: after } = await hub.createCheckpoint(projectId, "");

  const undone = await hub.restore(projectId, to, { after, undo: true });
  // The board had stayed at the old state all along, so that taking the schematic back to it puts
  // the two in step, with nothing to tell.
  expect([apart(), await found()]).toEqual([undefined, []]);
  if (!undone.ok) throw new Error();
  // The hub ends before that is told.
  const { append } = hub.opts.store;
  // Fails for this one event and passes the others on to the real store, with the store as `this`.
  // The restore itself is thus recorded, and what is cut off is the telling of what it left apart.
  const log = vi.spyOn(hub.opts.store, "append").mockImplementation((event) => {
    if (event.type === "BoardLeftApart") throw new Error("killed");
    return append.call(hub.opts.store, event);
  });
  const complaint = vi.spyOn(console, "error").mockImplementationOnce(() => {});
  const redone = await hub.restore(projectId, undone.before!, { after: undone.after! });
  // The comparison comes after the restore and must not undo or fail it: `redone` is still ok
  // further down, and the failure only goes to the console.
  expect(complaint.mock.calls).toEqual([["Comparing board and schematic after a restore failed: killed"]]);
  for (const spy of [log, complaint]) spy.mockRestore();
  expect(apart()).toBeUndefined();
  // Settling makes up for what was cut off: the four parts are told now, though no new restore was
  // asked for.
  await hub.exclusive(projectId, () => settleRestore(hub, projectId));
  expect(apart()).toEqual([["C203", "C303", "R203", "R303"]]);
  expect(await found()).toEqual(apart()![0]);
  if (!redone.ok) throw new Error();
  const amp = text(scene, AMP);
  // One more difference, which the Redo did not make. KiCad finds it along with the four, while
  // `partsLeftApart` has to go on naming just the four that the Redo is answerable for. The sheet
  // is put back afterwards.
  writeFileSync(join(root, AMP), amp.replace('"Value" "15nF"', '"Value" "22nF"'));
  expect(text(scene, AMP)).not.toBe(amp);
  expect((await found()).length).toBeGreaterThan(4);
  expect((await partsLeftApart(hub, projectId, redone)).map(({ ref }) => ref).sort()).toEqual(apart()![0]);
  writeFileSync(join(root, AMP), amp);
  // With no KiCad to compare by, the parts have to stay listed: an empty answer must not pass for
  // a board in step.
  const kicad = vi.spyOn(hub.kicads, "current").mockResolvedValue(null);
  await hub.exclusive(projectId, () => followApart(hub, projectId));
  kicad.mockRestore();
  expect(apart(), "without KiCad nobody can tell").toEqual([["C203", "C303", "R203", "R303"]]);

  // The person gives one part on the board the schematic's value, and its twin one of its own.
  const given = (board: string, ref: string, value: string) =>
    board.replace(new RegExp(`("Reference" "${ref}".*?"Value" )"22K"`, "s"), `$1"${value}"`);
  writeFileSync(join(root, BOARD), given(given(text(scene, BOARD), "R203", "9K9"), "R303", "8K8"));
  await hub.exclusive(projectId, () => followApart(hub, projectId));
  // R203 is in step now, with 9K9 on both sides. R303 still differs, 8K8 against 9K9, but by the
  // person's own choice on the board, and is no longer listed as what the Redo left.
  expect(apart()).toEqual([["C203", "C303"]]);
  // The schematic goes from 9K9 back to 22K. R203 matched it on the board and is taken along; R303
  // did not, so that its 8K8 stays and is what this Undo leaves apart.
  await hub.restore(projectId, to, { after, undo: true });
  await hub.exclusive(projectId, () => followApart(hub, projectId));
  const how = ["Value: 8K8 on the board, 22K in the schematic"];
  expect(hub.state.projects[projectId]!.apart, "the board follows where it was in step").toMatchObject([
    { parts: [{ ref: "R303", how }] },
  ]);
  expect(await found()).toEqual(apart()![0]);

  // The sync has carried the chat's edit onto the board. Taking the edit back alone through
  // `restoreOwn` therefore leaves the board behind, and the last of the facts that it returns has
  // to say so.
  const { threadId, draw } = await working(scene, "One");
  const edited = await hub.editSchematic(projectId, { threadId, sheet: AMP, ops });
  if (!edited.ok) throw new Error(edited.error);
  await draw({ op: "sync" });
  const own = await hub.restoreOwn(threadId, edited.saved!);
  expect(own.ok && own.facts.at(-1)).toMatch(/^Board and schematic now differ in C203 \(net of pad 1: .* on the board/);
});

it("tells that a net has another name on the board once the sync that had brought the schematic's is undone", async () => {
  const scene = await demo();
  const { hub, projectId, root } = scene;
  // The person renames the label before the chat begins, so that the new name in the schematic is
  // no part of the reply. The reply only carries it onto the board.
  writeFileSync(join(root, ROOT), text(scene, ROOT).replace('(label "12Vext"', '(label "12Vin"'));
  const one = await working(scene, "One");
  await one.draw({ op: "sync" });
  const { to, after } = await one.stop();
  expect(await unlike(scene)).toEqual([]);
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
  const { parts } = hub.state.projects[projectId]!.apart![0]!;
  // The Undo takes the board back to /12Vext, while the schematic keeps /12Vin. The parts listed
  // have to be the very ones that KiCad finds, which the last line compares.
  expect(parts[0]!.how).toEqual([expect.stringContaining("/12Vext on the board, /12Vin in the schematic")]);
  expect(parts.map(({ ref }) => ref).sort()).toEqual(await unlike(scene));
});

it("names no board as left out that has followed the schematic in an Undo", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const swapped = await hub.swapPart(projectId, null, { ref: "R201", value: "1" }, true);
  if (!swapped.ok) throw new Error(swapped.error);
  // The event is committed by hand, as if KiCad had written over the swap. It names the board both
  // as lost and as written anew, so that the Undo must count it as done, without `left` in the
  // answer.
  const [before, after] = [swapped.before!, swapped.after!];
  // KiCad's save had taken the board's value back, and a sync has brought it again.
  const again = { open: [], lost: [BOARD!], anew: [BOARD!] };
  hub.commit({ type: "WrittenOverKicad", projectId, before, after, ...again });
  const undone = await hub.restore(projectId, before, { after, undo: true });
  expect(undone).toMatchObject({ ok: true, files: { length: 2 } });
  expect(undone).not.toHaveProperty("left");
  expect(files(scene)).toEqual(start);
});

it("takes back two replies of one time, the first of which went on with what the other had carried onto the board", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  const drawn = () => [text(scene, sch), text(scene, pcb).replace(FILLS, "")];
  const start = drawn();
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  // R9 comes into the schematic by the first chat, but onto the board by the sync of the second.
  // Both replies thus have a hand in the one part.
  await one.edit(null, ...IN_SERIES);
  await two.draw({ op: "move", ref: "P4", by: [0, -1], tracks: "remove" }, { op: "sync" });
  // Its tracks short the two nets now.
  await one.draw({ op: "remove_copper", net: "Net-(U1A-G)" });
  await one.draw({ op: "place", ref: "R9", at: [155.5, 128] }, { op: "route_step", nets: ["/GRID", "/IN"] });
  const [first, second] = [await one.stop(), await two.stop()];
  const end = drawn();

  const undo = ({ to, after }: typeof first) => hub.restore(projectId, to, { after, undo: true });
  // The sync had brought R9, and the first chat has placed and routed it since. Taking the sync
  // back would pull the part away from under that work, hence the order that the message asks for.
  await expect(undo(second)).rejects.toThrow(
    refusal(`Not undone. Changed since: ${pcb} (R9 by chat “One”, reply of TIME). Undo that first`),
  );
  const undone = [await undo(first)];
  expect(await unlike(scene), "the old tracks are back, and their pads with them").toEqual([]);
  undone.push(await undo(second));
  // The first Undo takes R9 out of the schematic but cannot take it off the board, where the
  // second reply had put it. It is reported as stranded until the Undo of that reply removes it.
  expect(undone).toMatchObject([{ ok: true, stranded: ["R9"] }, { ok: true }]);
  expect(drawn()).toEqual(start);
  // The Redos run in the opposite order of the Undos, as each expects the board that its Undo had
  // found. `reverse` turns the list round in place, which does no harm after the check above.
  for (const redo of undone.reverse())
    if (redo.ok) expect(await hub.restore(projectId, redo.before!, { after: redo.after! })).toMatchObject({ ok: true });
  // A Redo may number the nets in another order than the first time, so that the comparison leaves
  // their numbers out.
  expect(named(drawn())).toEqual(named(end));
});

it("takes back what a reply has drawn also where another chat's sync has carried that onto the board", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  const drawn = () => [text(scene, sch), text(scene, pcb).replace(FILLS, "")];
  const start = drawn();
  // The agent changes these values by a command, without the hub's tools, so that they reach the
  // board only by the other chat's sync.
  const values = { run: `sed -i 's/"Value" "1.5K"/"Value" "7K7"/; s/"Value" "100K"/"Value" "9K9"/' ${sch}` };
  const [one, two] = [await working(scene, "One", values), await working(scene, "Two")];
  await two.draw({ op: "sync" });
  await one.edit(null, R9, { op: "connect", net: "IN", pins: ["R9.2", "R1.1"] });
  await one.draw({ op: "sync" });
  // Its new part is on the board by now, and the rest comes there by the other chat.
  await one.edit(null, { op: "disconnect", pin: "R9.2" }, { op: "connect", net: "OUT", pins: ["R9.2"] });
  await one.edit(null, { op: "disconnect", pin: "C1.1" });
  await two.draw({ op: "sync" }, { op: "move", ref: "P4", by: [0, -1], tracks: "remove" });
  const [first, second] = [await one.stop(), await two.stop()];
  const end = drawn();

  const undo = ({ to, after }: typeof first) => hub.restore(projectId, to, { after, undo: true });
  // The first reply goes first here, although the second had carried its values and its last two
  // disconnects onto the board. The board has to follow the schematic back for these, which
  // `apart` staying undefined confirms.
  const undone = [await undo(first), await undo(second)];
  expect(undone).toMatchObject([{ ok: true }, { ok: true }]);
  expect(hub.state.projects[projectId]!.apart).toBeUndefined();
  expect(drawn()).toEqual(start);
  for (const redo of undone.reverse())
    if (redo.ok) expect(await hub.restore(projectId, redo.before!, { after: redo.after! })).toMatchObject({ ok: true });
  expect(named(drawn())).toEqual(named(end));

  // The values stay on the board as long as the schematic has them.
  expect(await undo(second)).toMatchObject({ ok: true });
  // The other way round, the second reply's own sync is undone while the first reply stands.
  // Taking 7K7 off the board then would set it apart from the schematic, so that the value goes
  // only with the first reply.
  expect(text(scene, pcb)).toContain('"Value" "7K7"');
  expect(await undo(first)).toMatchObject({ ok: true });
  expect(named(drawn())).toEqual(named(start));
});

it("has the board follow the schematic back also where the person's save passes for all that a reply did there", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  const one = await working(scene, "One", { run: `sed -i 's/"Value" "1.5K"/"Value" "7K7"/' ${sch}` });
  await one.edit(null, { op: "disconnect", pin: "C1.1" });
  const start = text(scene, pcb);
  // For one call the hub is told that somebody without a chat wrote the board, which stands for
  // the person. The sync's work then counts as theirs, and `filesOfTurn` names the schematic
  // alone.
  vi.spyOn(hub.writers, "others").mockResolvedValueOnce([{ path: pcb, by: null }]);
  await one.draw({ op: "sync" });
  expect(text(scene, pcb)).toContain('"unconnected-(C1-Pad1)"');
  const { threadId, turnId, to, after } = await one.stop();
  expect(filesOfTurn(scene.thread(threadId), turnId)).toEqual([sch]);
  // Two files are written although the reply is credited with one: the board is taken along
  // because it was in step with the schematic, not because the reply is known to have written it.
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true, files: { length: 2 } });
  const unfilled = (board: string) => board.replace(FILLS, "");
  expect(unfilled(text(scene, pcb))).toBe(unfilled(start));
});

it("takes a reply back to whose part another led tracks, once the person accepts that these end loose", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const drawn = () => ["sch", "pcb"].map((kind) => text(scene, `ecc83-pp.kicad_${kind}`).replace(FILLS, ""));
  const start = drawn();
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await two.edit(null, ...IN_SERIES);
  await one.draw({ op: "sync" });
  await two.draw({ op: "remove_copper", net: "Net-(U1A-G)" });
  await two.draw({ op: "place", ref: "R9", at: [155.5, 128] });
  // The tracks are the first chat's, but they end at R9, which is the second's. Without the part
  // they lead to nothing.
  await one.draw({ op: "route_step", nets: ["/GRID", "/IN"] });
  const [first, second] = [await one.stop(), await two.stop()];
  const end = drawn();

  const undo = ({ to, after }: typeof first, withFaults = false) =>
    hub.restore(projectId, to, { after, undo: true, withFaults });
  await expect(undo(second)).rejects.toMatchObject({
    code: "faults",
    message: expect.stringMatching(
      / would have .*unconnected end: Track .* by chat “One”, .*, may help, before or after this$/,
    ),
  });
  // The refusal must come before anything is written, so that the drawings are still as the
  // replies left them.
  expect(drawn()).toEqual(end);
  const undone = [await undo(second, true), await undo(first)];
  expect(drawn()).toEqual(start);
  // Here the first reply is redone first and brings its tracks back while R9 is still missing.
  // That is the same loose end as in the Undo, so that `withFaults` is needed again.
  for (const redo of undone.reverse())
    if (redo.ok)
      expect(await hub.restore(projectId, redo.before!, { after: redo.after!, withFaults: true })).toMatchObject({
        ok: true,
      });
  expect(named(drawn())).toEqual(named(end));
});

it("takes back all of a reply once nothing is in the way any more, though its first Undo had left some of it", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  // The person's value, which a sync carries onto the board, is no part of the reply.
  writeFileSync(join(scene.root, sch), text(scene, sch).replace(/("Reference" "C1".*?"Value" )"[^"]*"/s, '$1"9uF"'));
  const value = () => /"Reference" "C1".*?"Value" "([^"]*)"/s.exec(text(scene, pcb))![1];
  // Two chats may do all of it within the same of git's whole seconds.
  for (const name of ["GIT_AUTHOR_DATE", "GIT_COMMITTER_DATE"]) vi.stubEnv(name, "@1798488000 +0000");
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.edit(null, R9);
  await two.draw({ op: "sync" }, { op: "move", ref: "P4", by: [0, -1], tracks: "remove" });
  await one.draw({ op: "move", ref: "R9", by: [0, 5] });
  const [first, second] = [await one.stop(), await two.stop()];
  vi.unstubAllEnvs();

  const undo = async ({ to, after }: { to: string; after: string }, partly = false) => {
    const undone = await hub.restore(projectId, to, { after, undo: true, ...(partly && { partly }) });
    if (!undone.ok) throw new Error("Not undone.");
    return undone;
  };
  const part = await undo(second, true);
  expect(part).toMatchObject({ items: ["R9"] });
  // The first, partial Undo has taken back the move of P4 and left R9. Asking for a part again
  // finds nothing but R9, which the other chat still holds, and is refused instead of passing as
  // an Undo that did nothing.
  await expect(undo(second, true), "what is left has to wait").rejects.toThrow(
    /Changed since: .* \(R9 by chat “One”, .*\)/,
  );
  expect(value()).toBe("9uF");
  const redone = await hub.restore(projectId, part.before!, { after: part.after! });
  if (!redone.ok) throw new Error("Not redone.");
  expect(await undo(first)).toMatchObject({ stranded: ["R9"] });
  // This undoes the Redo, not the reply by its own versions. With the first reply gone, R9 is in
  // nobody's way and leaves the board, too.
  await undo({ to: redone.before!, after: redone.after! });
  expect(value()).toBe("9uF");
  expect(text(scene, pcb)).not.toContain('"R9"');
  const { threadId, turnId } = second;
  const { at } = scene.thread(threadId).items.findLast(({ kind }) => kind === "turn-end")!;
  const place = turnPlace(hub.state.projects[projectId]!, scene.thread(threadId), turnId, at);
  // `toEqual` leaves no room for `part: true`: undoing the Redo has to count as the whole reply
  // undone, though its first Undo was a partial one.
  expect(place).toEqual({ place: "undone", redo: expect.anything() });
});

it.each([
  ["a reply", false],
  ["the rest of a reply", true],
])("undoes %s whose sync brought nets that another has gone on with, and leaves these whole", async (_, partly) => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.edit(null, { op: "connect", net: "SENSE", pins: ["P5.1", "P6.1"] }, ...(partly ? IN_SERIES : []));
  // The second chat needs something of its own that can be taken back whatever happens to the
  // nets: a moved part where only the rest is undone, a value where the whole reply is.
  if (partly) await two.draw({ op: "move", ref: "P8", by: [0, -1] });
  else await two.edit(null, give("C1", "9uF"));
  await two.draw({ op: "sync" });
  if (partly) {
    await one.draw({ op: "remove_copper", net: "Net-(U1A-G)" });
    await one.draw({ op: "place", ref: "R9", at: [155.5, 128] }, { op: "route_step", nets: ["/GRID", "/IN"] });
  }
  await one.draw({ op: "route_step", nets: ["/SENSE"] });
  await one.stop();
  const { to, after } = await two.stop();
  const tracks = () => [...text(scene, pcb).matchAll(/\(segment\b.*?\(uuid "([^"]*)"/gs)].map(([, id]) => id);
  const led = tracks();

  const undone = await hub.restore(projectId, to, { after, undo: true, partly });
  expect(undone).toMatchObject({ ok: true, ...(partly && { items: ["R9"] }) });
  expect(text(scene, sch)).not.toContain("9uF");
  // Taking the nets off the board with the sync would part the first chat's new tracks from their
  // pads. They stay instead, and so does each track, in the same order in the file, while board
  // and schematic still agree.
  expect([await unlike(scene), tracks()]).toEqual([[], led]);
});

it("has nothing to undo alone of a sync that another has gone on with", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const pcb = "ecc83-pp.kicad_pcb";
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await one.edit(null, ...IN_SERIES);
  await two.draw({ op: "sync" });
  await one.draw({ op: "remove_copper", net: "Net-(U1A-G)" });
  await one.draw({ op: "place", ref: "R9", at: [155.5, 128] }, { op: "route_step", nets: ["/GRID", "/IN"] });
  await one.stop();
  const { to, after } = await two.stop();
  const end = text(scene, pcb);
  // The reply did nothing but the sync, and the other chat has built on that. With no remainder to
  // offer, the code is "changed-since" also when a part is asked for, and not "partly".
  for (const partly of [false, true])
    await expect(hub.restore(projectId, to, { after, undo: true, partly })).rejects.toMatchObject({
      code: "changed-since",
      message: expect.stringMatching(
        refusal(`Not undone. Changed since: ${pcb} (R9 by chat “One”, reply of TIME). Undo that first`),
      ),
    });
  expect(text(scene, pcb)).toBe(end);
});
