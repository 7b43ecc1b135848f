// Approving staged changes after the person saved the same sheet or board: what KiCad reads then is the design as
// saved plus exactly the reviewed change, or nothing was written.

import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore";
import { changeOf } from "@gavrovesk/hub/hub/drafts/effect";
import { boardChecks } from "@gavrovesk/hub/hub/steps";
import { BoardFile } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import { expect, it } from "vitest";
import { DEMOS } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { type Stage, stage } from "./stage.js";

const SHEET = "ecc83-pp.kicad_sch";

/**
 * The place op names its part "new", and the connect op reaches pin 1 through that name, so the
 * two must stay in this order and in one edit. Pin 2 is left open for the caller. Several tests
 * destructure the pair to add a footprint or a fixed reference to the first op. The x is fixed, so
 * two resistors in one sheet need different y values: 152.4 and 177.8 lie 25.4 apart.
 */
const resistor = (value: string, y: number, net: string): SheetOp[] => [
  { op: "place", lib: "ecc83-pp:R", at: [38.1, y], value, as: "new" },
  { op: "connect", net, pins: ["new.1"] },
];

/** From R4 to U1, on the side of the board that has no tracks. */
const TRACK = {
  op: "track",
  net: "Net-(P1-PM)",
  layer: "F.Cu",
  points: [
    [164.465, 117.475],
    [156.765, 117.475],
    [154.825, 115.535],
  ],
};

/** A chat that staged a resistor from the amplifier's input to ground. */
async function staged() {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  // A thread in "review" mode collects its edits in a draft and leaves the design files alone
  // until approveDraft. Threads made without that mode, and edits with a null threadId, write to
  // the files at once. The tests play these two kinds against each other.
  const threadId = hub.createThread(projectId, { mode: "review" });
  const ops = [...resistor("10M", 152.4, "GND"), { op: "connect", net: "BLEED", pins: ["new.2", "P1.2"] } as const];
  expect(await hub.editSchematic(projectId, { threadId, ops })).toMatchObject({
    ok: true,
    placed: [{ refs: ["R5"] }],
  });
  // Reads the draft anew at each call, because an approval that is answered with "again" replaces
  // it. It has to be called while a draft exists: after a successful approval the draft is null
  // and the lookup throws.
  const change = async () => {
    const { base, head } = scene.thread(threadId).draft!;
    return (await changeOf(hub, projectId, base, head))!.lines;
  };
  return { scene, threadId, change };
}

/** Moves a part as the person would in KiCad, who leaves its tracks. */
function shift({ root }: Stage, ref: string, [dx, dy]: readonly [number, number]): void {
  const file = join(root, "ecc83-pp.kicad_pcb");
  // Matches the reference inside its quotes, so that R2 doesn't also find R20.
  const isIt = (text: string) => text.includes(`"Reference" "${ref}"`);
  // The pattern has no global flag, so it changes just the first "(at x y" of the text, which is
  // the footprint's own position; pads and texts are placed relative to it and follow. A rotation
  // after the two numbers stays as it is. Coordinates must be positive, since the pattern takes no
  // minus sign.
  const moved = (text: string) =>
    text.replace(/\(at ([\d.]+) ([\d.]+)/, (_, x, y) => `(at ${Number(x) + dx} ${Number(y) + dy}`);
  // The piece before the first separator is the head of the board, and each further piece starts
  // with one footprint. Joining with the same separator gives back the same file apart from the
  // part that moved. The tracks keep their places, so the moved part's pads leave them.
  const parts = readFileSync(file, "utf8").split("(footprint ");
  writeFileSync(file, parts.map((text) => (isIt(text) ? moved(text) : text)).join("(footprint "));
}

const sheet = ({ root }: Stage) => readFileSync(join(root, SHEET), "utf8");

it("makes the reviewed change again on the sheet as saved", async () => {
  const { scene, threadId, change } = await staged();
  const { hub, root, projectId } = scene;
  // Adds a second step to the same draft, which then holds the new R5 and R3's new value. Both
  // have to come through the approval together.
  const swap = await hub.swapPart(projectId, threadId, { ref: "R3", value: "99K" }, true);
  expect(swap).toMatchObject({ ok: true, inDraft: true });
  // Taken before the approval, which uses up the draft. It is the measure for what reaches the
  // files below.
  const reviewed = await change();
  expect([...reviewed].filter((line) => line.startsWith("R5"))).toContain("R5 added (10M)");
  // With a string as its pattern, replace changes the first match only. That is R4's value, as the
  // last assertion of this test shows.
  writeFileSync(join(root, SHEET), sheet(scene).replace('"Value" "47K"', '"Value" "48K"'));
  const approved = await hub.approveDraft(threadId);
  if (!approved.ok) throw new Error(JSON.stringify(approved));
  // Here replayed means that the staged operations ran again on the sheet as saved. Putting in the
  // staged sheet as it stood would have taken R4 back to 47K.
  expect(approved.replayed).toBe(true);
  // Compares the version just before the approval with the one after it. The person's 48K is
  // already in the first, so the difference must be the reviewed lines and nothing else.
  expect((await changeOf(hub, projectId, approved.before, approved.after!))!.lines).toEqual(reviewed);
  const values = new Map((await hub.designParts(projectId))!.map(({ ref, value }) => [ref, value]));
  expect([values.get("R3"), values.get("R4")]).toEqual(["99K", "48K"]);
});

it("does no staged change to another part that has the reference since", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, root, projectId } = scene;
  const board = join(root, "ecc83-pp.kicad_pcb");
  const saved = [sheet(scene), readFileSync(board, "utf8")] as const;
  // Swaps both references in one pass: 7 - 3 gives 4 and 7 - 4 gives 3. Two replacements one after
  // the other would turn both parts into the same reference.
  const swapped = (text: string) => text.replace(/"R([34])"/g, (_, number) => `"R${7 - number}"`);
  // Two drafts, as the schematic and the board are tested apart: one changes R3's value, the other
  // moves R3's footprint. A refused approval keeps the draft, so each can be approved repeatedly
  // below against different files.
  const [value, place] = [0, 1].map(() => hub.createThread(projectId, { mode: "review" })) as [string, string];
  expect(await hub.swapPart(projectId, value, { ref: "R3", value: "99K" }, true)).toMatchObject({ ok: true });
  const ops = [{ op: "move", ref: "R3", by: [0, 0.5], tracks: "leave" }];
  expect(await hub.editPcb(projectId, { threadId: place, ops, apply: true })).toMatchObject({ ok: true });
  // Builds the expected refusal around the list of renamed parts. The text continues right after
  // that list, so a further pair that was reported would make the match fail.
  const anew = (parts: string) => ({
    conflict: expect.stringContaining(`, and their parts are annotated anew: ${parts}. The changes must be redone`),
  });

  // The staged value belongs to the part that was R3 at staging. That part is R4 now, so going by
  // the reference would change the wrong resistor. The approval has to refuse and leave the
  // swapped sheet as it is.
  writeFileSync(join(root, SHEET), swapped(saved[0]));
  expect(await hub.approveDraft(value)).toMatchObject(anew("R3 is R4 now, R4 is R3 now"));
  expect(sheet(scene)).toBe(swapped(saved[0]));
  // The part is gone, and its reference another's.
  writeFileSync(join(root, SHEET), saved[0]);
  // The saved sheet is put back first, so that this case starts from the annotation at staging. R3
  // is then deleted and R4 takes its name. One pair is reported this time, as the old R3 has no
  // new reference to tell of.
  const gone = [{ op: "delete", target: "R3" }] as const;
  expect(await hub.editSchematic(projectId, { threadId: null, ops: gone })).toMatchObject({ ok: true });
  writeFileSync(join(root, SHEET), sheet(scene).replaceAll('"R4"', '"R3"'));
  expect(await hub.approveDraft(value)).toMatchObject(anew("R4 is R3 now"));

  // On the board, and on the schematic alone, where the board keeps its own.
  writeFileSync(board, swapped(saved[1]));
  expect(await hub.approveDraft(place)).toMatchObject(anew("R3 is R4 now, R4 is R3 now"));
  // The board has its old references again, while the schematic still calls the former R4 R3. The
  // changed value makes the board differ from the one the move was staged on. Since the move goes
  // by the board's own references, the schematic's renaming must not be the reason given; what
  // else the approval answers is left open here.
  writeFileSync(board, saved[1].replace('"Value" "47K"', '"Value" "48K"'));
  expect(await hub.approveDraft(place)).not.toMatchObject(anew("R4 is R3 now"));
});

it("writes nothing when the person took the new part's reference, until that is free again", async () => {
  const { scene, threadId } = await staged();
  const { hub, projectId } = scene;
  const [place, connect] = resistor("1K", 177.8, "GND");
  // The explicit reference makes the person's resistor take R5, the number that the draft has
  // given to its own new part. Without it, the hub could choose another number and there would be
  // no clash.
  const ops = [{ ...place, ref: "R5" } as SheetOp, connect!];
  expect(await hub.editSchematic(projectId, { threadId: null, ops })).toMatchObject({ ok: true });
  const saved = sheet(scene);
  // toEqual checks the whole answer, unlike toMatchObject elsewhere, so a further field with a
  // value would fail. The message has to name both numbers, as the draft was reviewed with R5 and
  // would come out with R6.
  expect(await hub.approveDraft(threadId)).toEqual({
    ok: false,
    conflict:
      "Design files in these staged changes also changed after staging. If reapplied, the new parts would be numbered R6 instead of R5. Give what is R5 by now another number in KiCad to keep them, or have them redone on the current design.",
    where: ["ecc83-pp.kicad_sch"],
  });
  expect(sheet(scene)).toBe(saved);
  expect(scene.thread(threadId).draft).not.toBeNull();

  // Renaming the person's part to R6 frees R5 again. The kept draft then goes in without being
  // staged anew, and its part gets the number that was reviewed: R5 is 10M, R6 is 1K.
  writeFileSync(join(scene.root, SHEET), saved.replaceAll('"R5"', '"R6"'));
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  const values = new Map((await hub.designParts(projectId))!.map(({ ref, value }) => [ref, value]));
  expect([values.get("R5"), values.get("R6")]).toEqual(["10M", "1K"]);
});

it("has the person review a result whose connections differ from the reviewed ones", async () => {
  const { scene, threadId, change } = await staged();
  const { hub, projectId } = scene;
  // Deletes a part that the staged operations don't name. They still apply, so this is no
  // conflict, but the connections they lead to are no longer the ones that were read.
  expect(await hub.editSchematic(projectId, { threadId: null, ops: [{ op: "delete", target: "R4" }] })).toMatchObject({
    ok: true,
  });
  const saved = sheet(scene);
  const answer = await hub.approveDraft(threadId);
  // Narrows the union type for the lines below and puts the real answer into the failure message,
  // which a plain assertion would not do for the compiler.
  if (!("again" in answer)) throw new Error(JSON.stringify(answer));
  expect(answer.again).toMatch(/differs from what was reviewed: missing “.*”; unreviewed “.*R5.*Nothing was written/);
  expect(sheet(scene)).toBe(saved);

  // The refused approval has left a new draft, made on the current design, with a line about it at
  // the end of its summary. Its head must be read after that approval, as the one from before
  // belongs to the draft that was replaced.
  const { head, summary } = scene.thread(threadId).draft!;
  expect(summary.at(-1)).toBe("reapplied to the current design after it changed");
  const result = await change();
  expect([...result].join()).not.toContain("R4");
  // Passes the head whose change was just read, so that the approval is for this result. The lines
  // that reach the files must then equal those of the second reading, not of the first.
  const approved = await hub.approveDraft(threadId, { head });
  if (!approved.ok) throw new Error(JSON.stringify(approved));
  expect((await changeOf(hub, projectId, approved.before, approved.after!))!.lines).toEqual(result);
});

it("ends staged changes of which another chat has made all, and asks nothing about what else came onto a supply", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const other = hub.createThread(projectId, { title: "Other" });
  const change = async (threadId: string, op: { op: string; [more: string]: unknown }) => {
    const ops = [op] as unknown[];
    // A flip is a board operation and goes to editPcb; the others are schematic operations. The
    // second edit stands behind ??, so it starts only where no board edit was started, and one
    // call makes exactly one edit.
    const done = op.op === "flip" ? hub.editPcb(projectId, { threadId, ops, apply: true }) : undefined;
    expect(await (done ?? hub.editSchematic(projectId, { threadId, ops: ops as SheetOp[] }))).toMatchObject({
      ok: true,
    });
  };
  const texts = () => ["kicad_pcb", "kicad_sch"].map((kind) => readFileSync(join(root, `ecc83-pp.${kind}`), "utf8"));
  const value = { op: "set_fields", target: "R4", fields: { Value: "48K" } };
  // Each entry pairs a staged operation with what the other chat does; without a second element,
  // that is the same operation. In the first, the other chat sets the same value and a note
  // besides, so the staged change is contained in theirs without being equal to it. The entries
  // share one project, so R4 stays deleted and P5 turned over afterwards.
  for (const [op, theirs = op] of [
    [value, { ...value, fields: { ...value.fields, Note: "more" } }],
    [{ op: "delete", target: "R4" }],
    // Made again, it would turn the part back.
    [{ op: "flip", ref: "P5" }],
  ] as const) {
    const threadId = hub.createThread(projectId, { mode: "review" });
    await change(threadId, op);
    await change(other, theirs);
    const saved = texts();
    // Nothing is left to do, so the approval succeeds with an empty file list and names the chat
    // that did it. The draft must end as well, or the person would keep being asked about a change
    // that is already there.
    expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, files: [], already: "chat “Other”" });
    expect(texts()).toEqual(saved);
    expect(scene.thread(threadId).draft).toBeNull();
  }

  const threadId = hub.createThread(projectId, { mode: "review" });
  expect(await hub.editSchematic(projectId, { threadId, ops: resistor("10M", 152.4, "GND") })).toMatchObject({
    ok: true,
  });
  // R4 still has its footprint on the board, and R5 is left to the part that waits.
  expect(await hub.editSchematic(projectId, { threadId: other, ops: resistor("1K", 177.8, "GND") })).toMatchObject({
    ok: true,
    placed: [{ refs: ["R6"] }],
  });
  // Both chats have put a resistor on GND, so that net has gained a pin which the reviewed change
  // didn't show. On a supply this is no reason to ask again, and the approval goes through at once
  // with the operations replayed.
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, replayed: true });

  // What it would override is told, and stays to be read.
  const ohms = (value: string) => ({ op: "set_fields", target: "R3", fields: { Value: value } });
  // The earlier draft is used up, so this starts a new one in the same thread. The other chat then
  // sets a different value for the same field, 2M against 1M, which has to be put to the person
  // before it is overridden.
  await change(threadId, ohms("1M"));
  await change(other, ohms("2M"));
  const again = expect.stringContaining("chat “Other” changed R3. Nothing was written");
  expect(await hub.approveDraft(threadId)).toMatchObject({ again });
  // The same text is kept on the draft, so it can still be read after the answer to the approval
  // is gone.
  expect(scene.thread(threadId).draft).toMatchObject({ differs: again });
});

it("puts staged changes in as they were drawn where others changed something else of the same files", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const [staged, other] = [hub.createThread(projectId, { mode: "review" }), hub.createThread(projectId)];
  const draw = async (threadId: string, ...ops: SheetOp[]) =>
    expect(await hub.editSchematic(projectId, { threadId, ops })).toMatchObject({ ok: true });
  const [part, connect] = resistor("10M", 152.4, "GND");
  // The footprint is needed for the sync below, which puts R5 on the board. The schematic op alone
  // would leave nothing there to compare.
  await draw(staged, { ...part, footprint: "Resistor_SMD:R_0805_2012Metric" } as SheetOp, connect!);
  const ops = [{ op: "sync" }, TRACK];
  expect(await hub.editPcb(projectId, { threadId: staged, ops, apply: true })).toMatchObject({ ok: true });
  await draw(other, { op: "set_fields", target: "R3", fields: { LCSC: "C1" } });

  // A track that is drawn again gets a new uuid, even at the same place. Equal sets of ids
  // therefore show that the staged copper itself was put in and not a second drawing of it.
  const idsOf = (text: string) => new Set(copperItems(new BoardFile("", text)).map(({ uuid }) => uuid));
  // The staged board lies in the history under the draft's head and not in the project folder. It
  // is read before the approval, after which the thread has no draft to take the head from.
  const drawn = await hub.history(projectId).read(scene.thread(staged).draft!.head, "ecc83-pp.kicad_pcb");
  expect(await hub.approveDraft(staged)).toMatchObject({ ok: true });
  const text = readFileSync(join(root, "ecc83-pp.kicad_pcb"), "utf8");
  expect(idsOf(text), "made again, it would have others").toEqual(idsOf(String(drawn)));
  const board = new BoardFile("", text);
  // Both sides have to survive: the field that the other chat gave R3 and the resistor that the
  // draft brought.
  expect([board.footprint("R3")!.properties.get("LCSC"), board.footprint("R5")?.value]).toEqual(["C1", "10M"]);
});

it("has the person review tracks to a pin that is on another net by now, and what takes others' tracks off", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const threadId = hub.createThread(projectId, { mode: "review" });
  expect(await hub.editPcb(projectId, { threadId, ops: [TRACK], apply: true })).toMatchObject({ ok: true });
  // Changes the schematic alone. The staged track still ends at R4.1 as a place on the board, but
  // the pin now belongs to another net, so the track would join what the schematic keeps apart.
  const ops: SheetOp[] = [
    { op: "disconnect", pin: "R4.1" },
    { op: "connect", net: "ELSE", pins: ["R4.1", "P8.1"] },
  ];
  expect(await hub.editSchematic(projectId, { threadId: null, ops })).toMatchObject({ ok: true });
  expect(await hub.approveDraft(threadId)).toMatchObject({
    again: expect.stringContaining("tracks lead to R4.1 of Net-(P1-PM), which is on /ELSE by now. Nothing"),
    where: ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"],
  });
  // The first answer restaged the change together with what was found, so approving again accepts
  // it knowingly. Later tests use the same pair of calls: the first must answer "again" and write
  // nothing, the second goes through.
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, files: [{ path: "ecc83-pp.kicad_pcb" }] });

  // Both turn one part over, and the chat clears another to which the person leads a track.
  const flip = { op: "flip", ref: "P5" };
  const change = (threadId: string | null, ...ops: object[]) => hub.editPcb(projectId, { threadId, ops, apply: true });
  // The thread's former draft is approved, so this starts another. It removes copper near R2 by
  // place and not by a list of tracks, so a replay also hits what was drawn there in the meantime.
  expect(await change(threadId, flip, { op: "remove_copper", near: "R2" })).toMatchObject({ ok: true });
  const cathode = [
    [156.21, 95.885],
    [156.21, 110.5],
    [154.825, 111.885],
  ];
  // Takes the operation and the layer from TRACK and replaces net and points. The person's track
  // ends near R2, inside what the staged removal would clear.
  const theirs = { ...TRACK, net: "Net-(U1B-K)", points: cathode };
  expect(await change(null, flip, theirs)).toMatchObject({ ok: true });
  expect(await hub.approveDraft(threadId)).toMatchObject({
    again: expect.stringContaining("what was drawn meanwhile would go: Track on top_cu (F.Cu) of Net-(U1B-K)"),
  });
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  const board = new BoardFile("", readFileSync(join(root, "ecc83-pp.kicad_pcb"), "utf8"));
  // Both sides turned P5 over. Applied twice, the flip would have brought it back to the front, so
  // "back" shows that it counted once.
  expect(board.footprint("P5")!.side).toBe("back");
});

it("takes off the tracks that a staged move took off, also where the part was moved since", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const tracks = () => {
    const board = new BoardFile("", readFileSync(join(root, "ecc83-pp.kicad_pcb"), "utf8"));
    return copperItems(board).map(({ uuid }) => uuid);
  };
  const before = tracks();
  const threadId = hub.createThread(projectId, { mode: "review" });
  // With tracks set to "remove", the move also deletes the tracks that led to R2. The person's
  // shift below goes 0.5 the other way and leaves the tracks, so the two disagree about where R2
  // is.
  const ops = [{ op: "move", ref: "R2", by: [0, 0.5], tracks: "remove" }];
  expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  shift(scene, "R2", [0, -0.5]);
  expect(await hub.approveDraft(threadId)).toMatchObject({ again: expect.stringMatching(/: R2 [^;]* was changed/) });
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  // The shift takes no copper off, so a lower count can only come from the staged move, even
  // though R2 no longer stood where that move began.
  expect(tracks().length).toBeLessThan(before.length);
});

it("has the person review parts that an update of the board takes in only when it is made again", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const [threadId, other] = [hub.createThread(projectId, { mode: "review" }), hub.createThread(projectId)];
  const place = async (threadId: string, value: string, y: number) => {
    const [part, connect] = resistor(value, y, "GND");
    const ops = [{ ...part, footprint: "Resistor_SMD:R_0805_2012Metric" } as SheetOp, connect!];
    expect(await hub.editSchematic(projectId, { threadId, ops })).toMatchObject({ ok: true });
  };
  await place(threadId, "10M", 152.4);
  // This sync is staged while R5 is the one new part. The other chat then adds R6 to the schematic
  // without updating the board, so running the sync again would bring in both.
  expect(await hub.editPcb(projectId, { threadId, ops: [{ op: "sync" }], apply: true })).toMatchObject({ ok: true });
  await place(other, "1K", 177.8);
  const parts = () => new BoardFile("", readFileSync(join(root, "ecc83-pp.kicad_pcb"), "utf8")).footprints();
  // Counted before the first approval: the refusal must leave it as it is, and the second approval
  // must raise it by 2, for R5 and R6.
  const count = parts().length;
  expect(await hub.approveDraft(threadId)).toMatchObject({
    again: expect.stringContaining("reviewed: also on the board: R6 (1K) added. Nothing was written"),
  });
  expect(parts()).toHaveLength(count);
  // Takes the second number of the pair, which is the count of open connections at the time of the
  // call. It is measured on both sides of the approval to have the true pair to compare with.
  const opens = async () => (await boardChecks(hub, projectId))!.open[1];
  const before = await opens();
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  expect(parts()).toHaveLength(count + 2);
  // The step was recorded when the sync was staged, with R5 alone. After the approval its counts
  // must be those of the board that was really written, R6 included, while the first event keeps
  // other numbers.
  const step = scene.thread(threadId).items.find(({ kind }) => kind === "pcb-step");
  expect(step, "with the other chat's part").toMatchObject({ open: [before, await opens()] });
  expect(scene.events("PcbEdited")[0]!.counts!.open).not.toEqual([before, await opens()]);
});

it("puts staged tracks into a design whose schematic has only come since", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const saved = sheet(scene);
  // The sheet's text is read before the file is removed, so that it can come back after staging. A
  // schematic that was missing then and exists now must not count as a conflict for a track that
  // still fits its net.
  rmSync(join(scene.root, SHEET));
  const threadId = scene.hub.createThread(scene.projectId, { mode: "review" });
  expect(await scene.hub.editPcb(scene.projectId, { threadId, ops: [TRACK], apply: true })).toMatchObject({ ok: true });
  writeFileSync(join(scene.root, SHEET), saved);
  expect(await scene.hub.approveDraft(threadId)).toMatchObject({ ok: true, files: [{ path: "ecc83-pp.kicad_pcb" }] });
});

it("refuses a staged footprint that would lie on a part which has moved there since", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const threadId = scene.hub.createThread(scene.projectId, { mode: "review" });
  const larger = { ref: "R2", footprint: "Footprints:CP_Radial_D10.0mm_P5.00mm" };
  expect(await scene.hub.swapPart(scene.projectId, threadId, larger, true)).toMatchObject({ ok: true });
  // Brings R3 to where the larger footprint of R2 would lie. Neither change is wrong alone; only
  // the two together overlap, so the check has to run on the combined board. The pattern ends at
  // the two parts, so the message may list no fault after this one.
  shift(scene, "R3", [20, -25.5]);
  expect(await scene.hub.approveDraft(threadId)).toMatchObject({
    conflict: expect.stringMatching(/ 1 DRC fault: Courtyards overlap: Footprint R2, Footprint R3$/),
  });
});

it("has a staged board checked again by design rules that changed since", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const pro = join(root, "ecc83-pp.kicad_pro");
  const settings = JSON.parse(readFileSync(pro, "utf8"));
  // Merges into the settings as first read and not into the file as it stands. Each call therefore
  // drops what the one before it set: a clearance takes the text variable out again, and the
  // second clearance replaces the first.
  const set = (more: object) => writeFileSync(pro, JSON.stringify({ ...settings, ...more }, null, 2));
  const threadId = hub.createThread(projectId, { mode: "review" });
  const change = async (op: object) =>
    expect(await hub.editPcb(projectId, { threadId, ops: [op], apply: true })).toMatchObject({ ok: true });
  await change({ op: "flip", ref: "P5" });
  set({ text_variables: { REV: "B" } });
  // A text variable has no bearing on the design rules, so the staged board goes in without its
  // operations being run again.
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, replayed: false });

  const { board } = settings;
  // set merges at the top level only, so the nested objects are spread here level by level.
  // Passing just the clearance would wipe out the other board settings.
  const clearance = (min_clearance: number) => {
    const rules = { ...board.design_settings.rules, min_clearance };
    set({ board: { ...board, design_settings: { ...board.design_settings, rules } } });
  };
  await change(TRACK);
  // The track was staged under the old rule. With 3 mm it lies too close to other copper, and the
  // project file is named as the place of the conflict. The draft stays and meets the 2 mm rule
  // next, which it passes, so its gap lies between the two. Faults that the board has without the
  // track must not stop it.
  clearance(3);
  expect(await hub.approveDraft(threadId)).toMatchObject({
    conflict: expect.stringMatching(
      /^The design rules changed after these changes were staged, and the board step no longer applies: .*too close to other copper: .* mm from .* it needs 3 mm/,
    ),
    where: ["ecc83-pp.kicad_pro"],
  });
  // Other tracks have faults by this one, several each, and the new one has none.
  clearance(2);
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, replayed: true });
});

it("says that KiCad's list of a fault is full, where it can't tell whether a change adds one", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const file = join(root, "ecc83-pp.kicad_pcb");
  const [agent, review] = [hub.createThread(projectId), hub.createThread(projectId, { mode: "review" })];
  const edit = (threadId: string, op: object) => hub.editPcb(projectId, { threadId, ops: [op], apply: true });
  expect(await edit(review, TRACK)).toMatchObject({ ok: true });
  // Lays 500 short tracks in 25 rows of 20. They are 0.5 long at a pitch of 1, so they don't
  // touch: the last, i = 499, starts at x 39 and y 44. At a width of 0.01 each breaks the minimum
  // track width, which is enough to fill the list. The index makes each uuid distinct.
  const thin = Array.from({ length: 500 }, (_, i) => {
    const [x, y] = [20 + (i % 20), 20 + Math.floor(i / 20)];
    const uuid = `00000000-0000-4000-8000-${String(i).padStart(12, "0")}`;
    return `\t(segment (start ${x} ${y}) (end ${x + 0.5} ${y}) (width 0.01) (layer "F.Cu") (net 1) (uuid "${uuid}"))\n`;
  });
  // Cuts off the bracket that closes the board and sets it again after the new tracks, so that
  // they lie inside the board.
  writeFileSync(file, readFileSync(file, "utf8").replace(/\)\s*$/, `${thin.join("")})\n`));

  const fullLists = expect.arrayContaining(["track_width"]);
  const approved = await hub.approveDraft(review);
  // A full list doesn't stop the approval, but the answer has to name it: a further fault of this
  // kind might have been left out, so an unchanged list proves nothing.
  expect(approved).toMatchObject({ ok: true, replayed: true, fullLists });
  expect(scene.thread(review).items.at(-1), "also where nobody awaits the answer").toMatchObject({ fullLists });
  // The same goes for an edit that is written directly. The summary may say just that nothing new
  // is listed, and a separate fact explains why that isn't the same as no new faults.
  expect(await edit(agent, { op: "flip", ref: "P5" })).toMatchObject({
    summary: expect.arrayContaining(["DRC: no new findings listed."]),
    facts: expect.arrayContaining([expect.stringMatching(/list was full for .*track_width.* can’t tell whether/)]),
  });
  const { before, after } = approved as Extract<typeof approved, { ok: true }>;
  // Which connections an Undo leaves open nobody knows then, either.
  expect(await hub.restore(projectId, before!, { after: after!, undo: true })).toMatchObject({
    ok: true,
    fullLists: expect.arrayContaining(["track_width", "unconnected_items"]),
  });
});

it("puts staged net classes in as reviewed, and has them reviewed again where others changed them or the board", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const pro = join(root, "ecc83-pp.kicad_pro");
  const settings = () => JSON.parse(readFileSync(pro, "utf8"));
  const classOf = (name: string) =>
    settings().net_settings.classes.find((each: { name: string }) => each.name === name);
  const layout = await hub.layout();
  // Changes the row of the layout plan and leaves the project file alone; an edit with the
  // netclasses op carries it over. Fields that aren't given keep their values, which the steps
  // below rely on when they set the target alone.
  const row = (more: { width?: number; clearance?: number; target?: ReturnType<typeof ohms> }) => {
    const plate = { id: "plate", kind: "power", kicad: "Plate" } as const;
    return layout.edit(
      projectId,
      [{ op: "class", ...plate, nets: [TRACK.net], reason: "why", ...more }],
      PERSON_CONTEXT,
    );
  };
  const threadId = hub.createThread(projectId, { mode: "review" });
  const stageClasses = async () =>
    expect(await hub.editPcb(projectId, { threadId, ops: [{ op: "netclasses" }], apply: true })).toMatchObject({
      ok: true,
    });
  // Reads the file anew before merging, so what was set or approved earlier stays in it.
  const set = (more: object) => writeFileSync(pro, JSON.stringify({ ...settings(), ...more }, null, 2));
  const ohms = (ohms: number) => ({ mode: "single", ohms, tolerance: 0.1 }) as const;
  const targets = () =>
    JSON.parse(readFileSync(join(root, ".gavrovesk/impedance.json"), "utf8")).targets.map(
      (target: { ohms: number }) => target.ohms,
    );

  // The table has changed since, and the project file elsewhere.
  await row({ width: 0.9, target: ohms(50) });
  // Stages 0.9 and 50 ohms, after which the plan goes on to 0.7 and 60. The approval must write
  // the numbers that were staged and not those of the plan at that moment. The text variable
  // changes the project file elsewhere, so the staged file can't simply take its place.
  await stageClasses();
  await row({ width: 0.7, target: ohms(60) });
  set({ text_variables: { REV: "B" } });
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, replayed: true });
  expect([classOf("Plate").track_width, targets()]).toEqual([0.9, [50]]);

  // The person has set the same class meanwhile.
  await stageClasses();
  const { net_settings } = settings();
  const classes = net_settings.classes.map((each: { name: string }) =>
    each.name === "Plate" ? { ...each, track_width: 0.8 } : each,
  );
  set({ net_settings: { ...net_settings, classes } });
  expect(await hub.approveDraft(threadId)).toMatchObject({
    again: expect.stringContaining("Plate track width was changed meanwhile, too"),
  });
  expect(classOf("Plate").track_width).toBe(0.8);
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  expect([classOf("Plate").track_width, targets()]).toEqual([0.7, [60]]);

  // Only the impedance has changed, which the history doesn't record; then nothing has.
  await row({ target: ohms(70) });
  await stageClasses();
  expect(targets()).toEqual([60]);
  // The impedance file is listed beside the design files, so a draft can exist with no design file
  // in it. If such a draft were taken for empty, the new target would be lost.
  expect(scene.thread(threadId).draft).toMatchObject({ files: [], beside: [".gavrovesk/impedance.json"] });
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  expect(targets()).toEqual([70]);
  await stageClasses();
  expect(scene.thread(threadId).draft).toBeNull();

  const pcb = join(root, "ecc83-pp.kicad_pcb");

  // By the staged clearance, a track runs too near to other nets' pads that is new since.
  await row({ clearance: 2.5 });
  // Stages 2.5 and sets the plan back to 0.2, so the staged class is the only place left with the
  // larger clearance. The track is added after that and was therefore not on the board when the
  // class was checked.
  await stageClasses();
  await row({ clearance: 0.2 });
  expect(await hub.editPcb(projectId, { threadId: null, ops: [TRACK], apply: true })).toMatchObject({ ok: true });
  expect(await hub.approveDraft(threadId)).toMatchObject({
    again: expect.stringMatching(/: by the staged design rules, the board has \d+ DRC faults?: Clearance/),
    where: ["ecc83-pp.kicad_pcb"],
  });
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
  expect(classOf("Plate").clearance).toBe(2.5);

  // A via of the size that the layer plan had then, made again on a board that has changed since.
  const vias = async (size: number) =>
    layout.edit(projectId, [{ op: "layers", count: 2, vias: [{ size, drill: 0.4 }], reason: "why" }], PERSON_CONTEXT);
  await vias(0.9);
  // The op gives no size, so the layer plan decides. The point lies on the first stretch of TRACK,
  // which runs at y 117.475 from x 164.465 to 156.765 and is on the board by now.
  const via = { op: "via", net: TRACK.net, at: [160, 117.475] };
  expect(await hub.editPcb(projectId, { threadId, ops: [via], apply: true })).toMatchObject({ ok: true });
  await vias(1.1);
  writeFileSync(pcb, readFileSync(pcb, "utf8").replace('"Value" "47K"', '"Value" "48K"'));
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, replayed: true });
  const board = new BoardFile(pcb, readFileSync(pcb, "utf8"));
  // Collects the widths of the vias only. A replay that looked up the plan again would give 1.1; a
  // single 0.9 shows that the size was settled at staging.
  expect(copperItems(board).flatMap(({ kind, width }) => (kind === "via" ? width : []))).toEqual([0.9]);
});

it("brings in and takes back only a change's own impedance targets", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  const layout = await hub.layout();
  // A target of null takes the target out of the row, while leaving it out would keep the one that
  // is there.
  const row = async (id: string, kicad: string, net: string, ohms: number | null) => {
    const target = ohms === null ? null : ({ mode: "single", ohms, tolerance: 0.1 } as const);
    const more = { kicad, nets: [net], width: 0.9, target, reason: "why" };
    await layout.edit(projectId, [{ op: "class", id, kind: "power", ...more }], PERSON_CONTEXT);
  };
  // Naming the classes limits the edit to these rows, so each chat carries over its own row
  // although both share one plan.
  const write = async (threadId: string, ...classes: string[]) =>
    expect(await hub.editPcb(projectId, { threadId, ops: [{ op: "netclasses", classes }], apply: true })).toMatchObject(
      { ok: true },
    );
  const targets = () =>
    JSON.parse(readFileSync(join(root, ".gavrovesk/impedance.json"), "utf8")).targets.map(
      ({ class: id, ohms }: { class: string; ohms: number }) => `${id} ${ohms}`,
    );
  const direct = hub.createThread(projectId);
  const staged = hub.createThread(projectId, { mode: "review" });
  await row("grid", "Grid", "Net-(P3-P1)", 60);
  await write(direct, "grid");
  await row("plate", "Plate", TRACK.net, 50);
  // The draft begins from a file in which grid is 60. If the approval put that file in whole, it
  // would undo the other chat's later 70.
  await write(staged, "plate");

  // Others change their own row meanwhile, and plan without the staged one.
  await row("plate", "Plate", TRACK.net, null);
  await row("grid", "Grid", "Net-(P3-P1)", 70);
  await write(direct, "grid");
  expect(targets()).toEqual(["grid 70"]);
  const approved = await hub.approveDraft(staged);
  if (!approved.ok) throw new Error(JSON.stringify(approved));
  expect(targets()).toEqual(["grid 70", "plate 50"]);
  // Takes back the change that leads from one version to the other. It isn't a return to the old
  // state: targets that came from other changes have to stay.
  const undo = (to: string, after: string) => hub.restore(projectId, to, { undo: true, after });
  const undone = await undo(approved.before!, approved.after!);
  expect(targets()).toEqual(["grid 70"]);
  if (!undone.ok) throw new Error(JSON.stringify(undone));
  // Going back to the version before the undo serves as a redo and must bring plate's target back
  // with its class.
  expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  expect(targets()).toEqual(["grid 70", "plate 50"]);

  // The same for a chat that writes directly.
  await row("screen", "Screen", "Net-(P2-P1)", 80);
  await write(direct, "screen");
  expect(targets()).toEqual(["grid 70", "plate 50", "screen 80"]);
  // For a direct chat, the last step holds the version before and after the edit, which serve as
  // the two ends of the undo as an approval's do above.
  const { parent, commit } = scene.thread(direct).steps.at(-1)!;
  expect(await undo(parent!, commit)).toMatchObject({ ok: true });
  expect(targets()).toEqual(["grid 70", "plate 50"]);

  // Where the person has taken out the net class already, the target is all that is left.
  const classless = readFileSync(join(root, "ecc83-pp.kicad_pro"), "utf8");
  await write(direct, "screen");
  const again = scene.thread(direct).steps.at(-1)!;
  writeFileSync(join(root, "ecc83-pp.kicad_pro"), classless);
  const last = await undo(again.parent!, again.commit);
  expect(last).toMatchObject({ ok: true, files: [{ path: ".gavrovesk/impedance.json" }] });
  expect(targets()).toEqual(["grid 70", "plate 50"]);
  const { before: back, after } = last as Extract<typeof last, { ok: true }>;
  expect(await hub.restore(projectId, back!, { after: after! })).toMatchObject({ ok: true, files: { length: 1 } });
  expect(targets()).toEqual(["grid 70", "plate 50", "screen 80"]);

  // Targets alone make no version of the design, and stay when the one before them is undone.
  expect(await hub.editPcb(projectId, { threadId: staged, ops: [TRACK], apply: true })).toMatchObject({ ok: true });
  const track = await hub.approveDraft(staged);
  await row("grid", "Grid", "Net-(P3-P1)", 75);
  await write(staged, "grid");
  // With targets alone, the approval reports no changed file and makes no new version. The track's
  // version is thus still the latest and can be undone, and grid's 75, approved after it, must
  // outlast that.
  expect(await hub.approveDraft(staged)).toMatchObject({ ok: true, files: [] });
  const { before: start, after: end } = track as Extract<typeof track, { ok: true }>;
  expect(await undo(start!, end!)).toMatchObject({ ok: true });
  expect(targets()).toContain("grid 75");

  // An older target never goes in over a newer one unseen.
  await row("grid", "Grid", "Net-(P3-P1)", 80);
  // The draft records the step from 75 to 80. The other chat then writes 90, so the first approval
  // must ask again, and the draft must show the step as it is now, from 90 to 80, before a second
  // approval writes 80.
  await write(staged, "grid");
  expect(scene.thread(staged).draft?.targets).toEqual(["grid 75 Ω → 80 Ω"]);
  await row("grid", "Grid", "Net-(P3-P1)", 90);
  await write(direct, "grid");
  expect(await hub.approveDraft(staged)).toMatchObject({
    again: expect.stringContaining(
      "reviewed: impedance target grid 90 Ω → 80 Ω, which was changed meanwhile, too. Nothing",
    ),
  });
  expect(targets()).toContain("grid 90");
  expect(scene.thread(staged).draft?.targets).toEqual(["grid 90 Ω → 80 Ω"]);
  expect(await hub.approveDraft(staged)).toMatchObject({ ok: true });
  expect(targets()).toContain("grid 80");
});

it("makes a staged board edit again on the board as saved, and clears the nets that its group had then", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId, root } = scene;
  // Leaves a project with a board alone, so that what follows has to be told from the board and
  // not from a netlist.
  rmSync(join(root, SHEET));
  const pcb = "ecc83-pp.kicad_pcb";
  const board = () => readFileSync(join(root, pcb), "utf8");
  const threadId = hub.createThread(projectId, { mode: "review" });
  // Writes a row of the routing plan. The first call creates the group that the ops below name as
  // RS-1; the second passes that id and gives the same group another net.
  const layout = await hub.layout();
  const group = async (net: string, row: object) =>
    layout.edit(projectId, [{ op: "step", ...row, nets: [net], reason: "why" }], PERSON_CONTEXT);
  await group("Net-(P3-P1)", { title: "Output", kind: "signals" });
  // The courtyards of P5 and P3 overlap then, as the person saw.
  const ops = [
    { op: "move", ref: "P5", by: [0, 2] },
    { op: "lock", refs: ["C2"] },
    { op: "remove_copper", group: "RS-1" },
  ];
  expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true, files: [pcb] });
  // The staged removal names the group, whose net changes here. A replay that looked the group up
  // again would clear Net-(P2-P1), which nobody reviewed. The changed value makes the board
  // differ, so that a replay is needed at all.
  await group("Net-(P2-P1)", { id: "RS-1" });
  writeFileSync(join(root, pcb), board().replace('"Value" "47K"', '"Value" "48K"'));
  expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true, replayed: true });
  const approved = new BoardFile(pcb, board());
  expect([approved.footprint("C2")!.locked, approved.footprint("R4")!.value]).toEqual([true, "48K"]);
  const nets = new Set(copperItems(approved).map(({ net }) => net));
  expect([nets.has("Net-(P3-P1)"), nets.has("Net-(P2-P1)")]).toEqual([false, true]);

  // The person has moved the same part meanwhile, which no netlist tells.
  const move = (threadId: string | null, y: number) =>
    hub.editPcb(projectId, { threadId, ops: [{ op: "move", ref: "P5", by: [0, y] }], apply: true });
  // The elements are awaited from left to right, so the draft is staged before the person's move.
  // In the other order there would be no change after staging to report.
  expect([await move(threadId, -2), await move(null, -1)]).toMatchObject([{ ok: true }, { ok: true }]);
  const saved = board();
  expect(await hub.approveDraft(threadId)).toMatchObject({
    again: expect.stringMatching(/: P5\b.* was changed meanwhile/),
  });
  expect(board()).toBe(saved);

  // A staged track leads to where a part was that they have moved since.
  const other = hub.createThread(projectId, { mode: "review" });
  const net = "Net-(P3-P1)";
  // Finds the pad by its net and takes its position from the board, so the track begins exactly on
  // it. The from field ties that start to the pin, which is how a later move of P3 can be noticed.
  const pad = new BoardFile(pcb, saved).footprint("P3")!.pads.find((pad) => pad.net === net)!;
  const [x, y] = pad.at;
  const track = { op: "track", net, layer: "B.Cu", points: [pad.at, [x, y + 2.5]], from: `P3.${pad.number}` };
  // The op is given twice. The pattern below allows neither a line break nor a semicolon after
  // "track", so the message has to end with a single entry all the same.
  expect(await hub.editPcb(projectId, { threadId: other, ops: [track, track], apply: true })).toMatchObject({
    ok: true,
  });
  shift(scene, "P3", [4, 0.5]);
  expect(await hub.approveDraft(other)).toMatchObject({
    conflict: expect.stringMatching(
      /^Design files .* after staging \(P3\), and the board step no longer applies: track [^\n;]*$/,
    ),
  });

  // Where the part is far away by now, the track would end in the air.
  const last = hub.createThread(projectId, { mode: "review" });
  expect(await hub.editPcb(projectId, { threadId: last, ops: [TRACK], apply: true })).toMatchObject({ ok: true });
  // R4 goes 30 to the right, away from the track's start at x 164.465. The track names no pin to
  // start from, so it can still be drawn, and the check of the result finds its loose end. The
  // message names R4 alone, as P3 had moved before this draft was staged.
  shift(scene, "R4", [30, 0]);
  expect(await hub.approveDraft(last)).toMatchObject({
    conflict: expect.stringMatching(
      /^Design files .* after staging \(R4\), .* 1 DRC fault: Track has unconnected end: /,
    ),
  });
});
