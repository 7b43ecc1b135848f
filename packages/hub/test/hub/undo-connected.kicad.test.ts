// Undo and Redo of parts, connections and names of nets that others have gone on with.

import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { restoreKey } from "@gavrovesk/hub/hub/edits/mended";
import { designNetlist } from "@gavrovesk/hub/hub/services";
import { compare } from "@gavrovesk/hub/hub/texts";
import { leftApart, turnPlace } from "@gavrovesk/protocol/documents";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import { expect, it } from "vitest";
import { kicadMajor, openEditor, saveUntil } from "../../../../testing/kicad.js";
import { refusal, type Stage } from "./stage.js";
import { AMP, demo, files, give, ROOT, save, TABLE, text, withValue, working } from "./undoing.js";

it("takes back what was done to a net that has got another name since, but brings no connection back twice", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  // The sheet's text at this point is the measure for the rest of the test: after an Undo the file
  // has to match it character for character, apart from the one label that is renamed further
  // down.
  const start = text(scene, AMP);
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  const ops: SheetOp[] = [{ op: "disconnect", pin: "R209.1" }];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: AMP, ops })).toMatchObject({ ok: true });
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  // Each Undo here runs from `after` back to `to`, a range that holds nothing but the disconnect.
  // Whatever the test writes into the file later counts as other people's work.
  const undo = () => hub.restore(projectId, to, { after, undo: true });
  const off = text(scene, AMP);
  // Builds a sheet on which the lost connection was drawn once more by hand. An id that `off`
  // still has stays as it is. An id that went with the disconnect gets 00000000 as its first eight
  // characters, so the same wires are there, but as new items that no longer match the old ones by
  // id.
  const drawnAgain = start.replace(/\(uuid "(.{8})(.*?)"\)/g, (id, first, rest) =>
    off.includes(first + rest) ? id : `(uuid "00000000${rest}")`,
  );
  writeFileSync(join(scene.root, AMP), drawnAgain);
  // The wires of the change are absent by id, yet the pins are connected again, so putting the old
  // wires back would double the connection. The sheet is used twice in this design, which is why
  // one pin in the file is reported as both R309.1 and R209.1.
  await expect(undo()).rejects.toThrow("Not undone. What came later is connected with this change: R309.1 and R209.1");

  // A string pattern replaces the first match alone. The same function is applied to the sheet
  // written and to the sheet expected, so the two differ in nothing but what the Undo does.
  const renamed = (sheet: string) => sheet.replace('"S_OUT+"', '"OUT+"');
  // This overwrites the sheet with the doubled wires. What is left is the state after the
  // disconnect with a new name on the net, and the Undo has to add the old wires without setting
  // the name back.
  writeFileSync(join(scene.root, AMP), renamed(off));
  expect(await undo()).toMatchObject({ ok: true });
  expect(text(scene, AMP)).toBe(renamed(start));

  // KiCad names a net by its pins.
  const taken: { to: string; after: string }[] = [];
  // Every turn takes a version before and after its own disconnect, so that either of the two can
  // be undone by itself although they follow each other directly.
  for (const pin of ["R211.1", "D204.1"]) {
    const { commit } = await hub.createCheckpoint(projectId, "");
    const edit = { threadId: null, sheet: AMP, ops: [{ op: "disconnect", pin } as const] };
    expect(await hub.editSchematic(projectId, edit)).toMatchObject({ ok: true });
    taken.push({ to: commit, after: (await hub.createCheckpoint(projectId, "")).commit });
  }
  // The older disconnect goes first, while the later one still stands. An unnamed net may
  // therefore be called after another pin at that moment than in the versions of the change, and
  // the Undo must not take this for somebody's work on the net.
  for (const { to, after } of taken)
    expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
  expect(text(scene, AMP)).toBe(renamed(start));
});

it("takes back the name that a change gave a net, unless others have joined the net by that", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const sheet = () => text(scene, "ecc83-pp.kicad_sch");
  const edit = async (...ops: SheetOp[]) =>
    expect(await hub.editSchematic(projectId, { threadId: null, sheet: null, ops })).toMatchObject({ ok: true });
  // Places a resistor and ties its first pin to GRID, along with any further pins. With U1.1
  // passed in, the net of that pin gets the name GRID; with none, the resistor joins the net by
  // the name alone.
  const joining = (ref: string, x: number, ...pins: string[]): SheetOp[] => [
    { op: "place", lib: "Device:R", at: [x, 25.4], ref },
    { op: "connect", net: "GRID", pins: [`${ref}.1`, ...pins] },
  ];
  const start = sheet();
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  await edit(...joining("R901", 25.4, "U1.1"));
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  const undo = () => hub.restore(projectId, to, { after, undo: true });
  const end = sheet();
  // R902 hangs on the net through the name that the change introduced. Taking the name away would
  // cut R902.1 off from U1.1, so the Undo has to stop here.
  await edit(...joining("R902", 38.1));
  await expect(undo()).rejects.toThrow("Not undone. What came later is connected with this change: ");
  // With the `s` flag the lazy `.*?` also runs over line breaks, and it stops at the first Value
  // after R3's reference. That is how a part's value is reached without parsing the file.
  const valued = (was: string) => was.replace(/("Reference" "R3".*?"Value" )"[^"]*"/s, '$1"1"');
  // Going back to `end` removes R902 and its connection, so nobody else depends on GRID now. The
  // new value of R3 is there as foreign work that has to outlive the Undo.
  writeFileSync(join(scene.root, "ecc83-pp.kicad_sch"), valued(end));
  expect(await undo()).toMatchObject({ ok: true });
  expect(sheet()).toBe(valued(start));
});

it("tells of a label that an Undo would leave connected to nothing, before it is left so", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  // The resistor's upper pin lies 3.81 above its centre: 25.4 - 3.81 = 21.59. The wire starts
  // exactly there and runs up to 15.24, where the label gives it the name GND.
  const ops: SheetOp[] = [
    { op: "place", lib: "Device:R", at: [25.4, 25.4], ref: "R901" },
    { op: "wire", points: [21.59, 15.24].map((y): [number, number] => [25.4, y]) },
    { op: "label", name: "GND", at: [25.4, 15.24] },
  ];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: null, ops })).toMatchObject({ ok: true });
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  // 17.78 lies between 15.24 and 21.59, so this second label sits on the wire that the change
  // drew. It belongs to a later edit and stays when the wire goes, and then it touches nothing.
  const later: SheetOp[] = [{ op: "label", name: "GND", at: [25.4, 17.78] }];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: null, ops: later })).toMatchObject({ ok: true });
  const undo = (withFaults = false) => hub.restore(projectId, to, { after, undo: true, withFaults });
  const message = expect.stringMatching(
    /^Not undone. The schematic would have 1 ERC error: Label .*'GND' at 25.4, 17.78$/,
  );
  // The check comes before anything is written: the refusal has the code "faults" and says where
  // the label is. Calling again with `withFaults` is how the person accepts that result.
  await expect(undo()).rejects.toMatchObject({ code: "faults", message });
  const left = await undo(true);
  // Once accepted, the same fault comes back in the answer under `errors`. Here the text ends with
  // the label's name, without the coordinates that the refusal gave.
  expect(left).toMatchObject({ errors: [expect.stringMatching(/^Label .*'GND'$/)] });
  expect(left).not.toHaveProperty("hadErrors");
});

/** The person has the amplifier's sheet stand in the design a third time, its parts numbered from 401. */
function addUse(scene: Stage): void {
  // Paths in the sheet's file end in the first of these, which marks the second use. The other has
  // the same length, so exchanging them gives a new id of the same form for the third use.
  const [second, third] = ["4b3a13a4", "4b3a1400"];
  const root = text(scene, ROOT);
  // The lookahead keeps the match from running past the closing bracket of a sheet block. Without
  // it the match could begin at an earlier sheet and swallow everything up to the one whose own
  // text contains `_horizontal"`.
  const [sheet] = root.match(/\n\t\(sheet\n(?:(?!\n\t\)).)*?_horizontal".*?\n\t\)/s)!;
  // The copy needs its own id wherever the old one occurs in the block, and also its own name and
  // page number, or the design would have two sheets that cannot be told apart.
  const another = sheet.replaceAll(second, third).replace("_horizontal", "_third").replace('page "3"', 'page "4"');
  writeFileSync(join(scene.root, ROOT), root.replace(sheet, sheet + another));
  // A part in the sheet's file has a block with its reference for each use of the sheet. For every
  // block of the second use a copy is put behind it, so that the third use has numbers of its own.
  const uses = text(scene, AMP).replace(/\n\t{4}\(path "[^"]*4b3a13a4"\n.*?\n\t{4}\)/gs, (use) => {
    // The optional 0 and 3 are dropped from the number and a 4 is put in front of the rest: "R302"
    // splits into R, 3 and 02 and becomes "R402". A path begins with a slash, so the pattern
    // passes over it and meets the reference.
    const added = use
      .replace(second, third)
      .replace(/"(#?[A-Z]+)0?3?(\d+)"/, (_, kind, number) => `"${kind}4${number}"`);
    return use + added;
  });
  writeFileSync(join(scene.root, AMP), uses);
}

// The rows differ in what the third use finds. With the first, the part is there all along; with
// the second it is gone when the use is added; with the third there are additional parts and
// labels, which then have to go together with their entries for that use.
it.each<[string, SheetOp[]]>([
  ["a value", [give("R201")]],
  ["the deletion of a part", [{ op: "delete", target: "R201" }]],
  [
    "a part and a connection",
    [
      { op: "place", lib: "Device:R", at: [50.8, 25.4], as: "r" },
      { op: "connect", net: "GND", pins: ["r.1"] },
      { op: "connect", net: "SPARE", pins: ["r.2"] },
    ],
  ],
])("takes %s back on a sheet that stands in the design once more since", async (_, ops) => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const one = await working(scene, "One");
  await one.edit(AMP, ...ops);
  const { to, after } = await one.stop();
  addUse(scene);
  const end = files(scene);
  // `addUse` ran after the reply had ended, so the third use lies outside the range from `to` to
  // `after` and has to stay.
  const undone = await hub.restore(projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error();
  const left = files(scene);
  // The expected files are made by going the other way round: the starting files, then the same
  // `addUse`, as if the reply had never been. For the deleted R201 this means that the Undo also
  // has to write an entry for the third use, which was added while the part was missing.
  for (const [file, was] of Object.entries(start)) writeFileSync(join(scene.root, file), was);
  addUse(scene);
  expect(left).toEqual(files(scene));
  // Puts the result of the Undo back in place of the expected files, because the Redo has to start
  // from what the Undo really left. `undone.before` and `undone.after` are the bounds of the Undo
  // itself, and restoring to the first of them is the Redo.
  for (const [file, was] of Object.entries(left)) writeFileSync(join(scene.root, file), was);
  expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(end);
  // This guards the comparisons above. Had the patterns in `addUse` matched nothing, both sides
  // would lack the third use and still be equal.
  expect(end[AMP]).toContain('(reference "R402")');
});

it.each<[string, string, SheetOp[]]>([
  [
    "moved",
    "R3",
    [
      { op: "move", target: "R3", at: [50.8, 50.8] },
      { op: "connect", net: "GND", pins: ["R3.2"] },
    ],
  ],
  [
    "placed",
    "R9",
    [
      { op: "place", lib: "Device:R", at: [50.8, 50.8], ref: "R8" },
      { op: "place", lib: "Device:R", at: [76.2, 50.8], ref: "R9" },
      { op: "connect", net: "GND", pins: ["R8.2", "R9.2"] },
      { op: "connect", net: "MID", pins: ["R8.1", "R9.1", "R1.1"] },
    ],
  ],
])(
  "leaves a part that a change had %s connected where others gave it a value, until that is undone",
  async (_, ref, ops) => {
    const scene = await demo("ecc83");
    const { hub, projectId } = scene;
    const sheet = () => text(scene, "ecc83-pp.kicad_sch");
    const start = sheet();
    const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
    // The value of C1 is a part of the change that nobody else touches. It gives the partial Undo
    // something to take back even where `ref` and its connections have to stay.
    await one.edit(null, ...ops, give("C1"));
    await two.edit(null, give(ref));
    const joined = async () => {
      const { nets } = await designNetlist(hub, projectId);
      // Keeps the nets on which `ref` has a pin. In the second row R8 shares those nets but goes
      // with the partial Undo, so its pins are left out; otherwise the list from before could not
      // equal the one from after.
      const own = nets.filter(({ nodes }) => nodes.some((node) => node.ref === ref));
      return own.map(({ name, nodes }) => [
        name,
        nodes.flatMap(({ ref, pin }) => (ref === "R8" ? [] : `${ref}.${pin}`)),
      ]);
    };
    // The elements are evaluated from left to right, so both replies have ended before the netlist
    // is read, and `drawn` shows the design with both of them in it.
    const [first, second, drawn] = [await one.stop(), await two.stop(), await joined()];
    const undo = ({ to, after }: typeof first, partly = false) =>
      hub.restore(projectId, to, { after, undo: true, partly });
    expect(await undo(first, true)).toMatchObject({ ok: true, items: [ref] });
    expect(await joined()).toEqual(drawn);
    expect(sheet()).not.toContain('"R8"');
    // The order matters: the second reply's value on `ref` is what kept the part in place. Once
    // that is gone, the rest of the first reply can be taken back without `partly`.
    for (const change of [second, first]) expect(await undo(change)).toMatchObject({ ok: true });
    expect(compare("sch", start, sheet())).toEqual([]);
  },
);

it("leaves all of a change that put a part between two others, where somebody has given that a value since", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  // These steps leave R9 in series: U1.7 comes off its net and reaches R9.1 through GRID, while
  // R1.1 reaches R9.2 through IN. C1 has nothing to do with them and shows whether the change is
  // split up.
  await one.edit(
    null,
    { op: "place", lib: "Device:R", at: [50.8, 50.8], ref: "R9" },
    { op: "disconnect", pin: "U1.7" },
    { op: "connect", net: "GRID", pins: ["U1.7", "R9.1"] },
    { op: "connect", net: "IN", pins: ["R1.1", "R9.2"] },
    give("C1"),
  );
  await two.edit(null, give("R9"));
  // Both replies are stopped, but the pattern picks the range of the first alone. That is the one
  // to be undone, while the second stands in its way.
  const [{ to, after }] = [await one.stop(), await two.stop()];
  const end = files(scene);
  // With its wires and those that come back, the part would be bridged.
  await expect(hub.restore(projectId, to, { after, undo: true, partly: true, withFaults: true })).rejects.toThrow(
    refusal("(R9 by chat “Two”, reply of TIME). Undo that first"),
  );
  // Neither `partly` nor `withFaults` gets past this refusal. Even the value of C1, which nobody
  // else has changed, stays as the reply set it.
  expect(files(scene)).toEqual(end);
});

it("leaves off what hung on a replaced part's old pins, where the part stays as it was turned on the board since", async () => {
  const scene = await demo("pic_programmer");
  const { hub, projectId } = scene;
  const swapped = await hub.swapPart(projectId, null, { ref: "U1", symbol: "Memory_EEPROM:AT24CS64-SSHM" }, true);
  if (!swapped.ok) throw new Error(swapped.error);
  const { before, after } = swapped;
  const chat = await working(scene, "One");
  // The turn happens on the board alone, yet it makes U1 a part that somebody else has gone on
  // with. The swap can then not be taken back for U1, and the swap concerned no other part.
  await chat.draw({ op: "rotate", ref: "U1", angle: 180, tracks: "leave" });
  await chat.stop();
  const end = files(scene);
  // Nothing else is left to undo.
  for (const partly of [false, true])
    await expect(
      hub.restore(projectId, before!, { after: after!, undo: true, partly, withFaults: true }),
    ).rejects.toMatchObject({ code: "changed-since", message: expect.stringContaining("(U1 by chat “One”") });
  // Both calls have to be refused before a file is written. Comparing all files at the end catches
  // a write to the schematic as well as one to the board.
  expect(files(scene)).toEqual(end);
});

it("leaves the wires where they were led to a part's new place, where others gave it another value since", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const file = "ecc83-pp.kicad_sch";
  const start = text(scene, file);
  // The change is written into the file by hand. R2 moves from x 154.94 to 165.1. Its pins lie
  // 3.81 from the centre at y 127, at 123.19 and 130.81, so the wires ending there have to move by
  // the same 10.16. The added wire at 118.11 leads from the old column to the new one.
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  // R2 with the wires at both of its pins and its GND, and a new wire to where it stood.
  const moved = start
    .replace("(at 154.94 127 0)", "(at 165.1 127 0)")
    .replace("(at 154.94 132.08 0)", "(at 165.1 132.08 0)")
    .replace("(xy 154.94 130.81) (xy 154.94 132.08)", "(xy 165.1 130.81) (xy 165.1 132.08)")
    .replace("(xy 154.94 118.11) (xy 154.94 123.19)", "(xy 165.1 118.11) (xy 165.1 123.19)")
    .replace(
      /\)\s*$/,
      '\t(wire\n\t\t(pts\n\t\t\t(xy 154.94 118.11) (xy 165.1 118.11)\n\t\t)\n\t\t(uuid "a0000000-0000-4000-8000-000000000001")\n\t)\n)\n',
    );
  // Besides the move, the change gives both R2 and C1 the value 1. C1 is what a partial Undo can
  // still take back after R2 has been claimed by somebody else.
  writeFileSync(join(scene.root, file), withValue(withValue(moved, "R2", "1"), "C1", "1"));
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  // This lies after the range of the change. R2 now has the value 2, which the change did not set,
  // so R2 is the part to leave alone.
  writeFileSync(join(scene.root, file), withValue(text(scene, file), "R2", "2"));
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true });
  expect(undone).toMatchObject({ ok: true, items: ["R2"] });
  // C1 has its former value again. R2 keeps the value 2 and the new place, and the moved wires
  // stay with it; putting them back would leave both of its pins unconnected.
  expect(text(scene, file)).toBe(withValue(moved, "R2", "2"));
});

it("names what has joined a net since the change renamed it, not the net's old pins", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  // Runs one reply from start to end and returns its bounds. The name given to the chat is what a
  // refusal later quotes as the one who stands in the way.
  const reply = async (name: string, ...ops: SheetOp[]) => {
    const chat = await working(scene, name);
    await chat.edit(null, ...ops);
    return chat.stop();
  };
  // The parts share x 50.8 and are placed at y 50.8, 76.2 and 101.6. The 25.4 between them keeps
  // their pins and labels from touching, so they are connected by net names alone.
  const place = (ref: string, y: number): SheetOp => ({
    op: "place",
    lib: "Device:R",
    value: "1K",
    at: [50.8, y],
    ref,
  });
  const connect = (net: string, ...pins: string[]): SheetOp => ({ op: "connect", net, pins });
  await reply("Draw", place("R8", 50.8), place("R9", 76.2), connect("LED", "R8.1", "R9.1"));
  // The renaming consists of two disconnects and a new connection. R8.1 and R9.1 are therefore
  // pins of the change itself, and the Undo takes them back to LED.
  const renamed = await reply(
    "Rename",
    ...["R8.1", "R9.1"].map((pin): SheetOp => ({ op: "disconnect", pin })),
    connect("STATUS", "R8.1", "R9.1"),
  );
  await reply("Go on", place("R10", 101.6), connect("STATUS", "R10.1"));
  // After the Undo, R10.1 would be left behind on STATUS, so it is the pin to be named. The colon
  // directly before it in the pattern makes the test fail if R8.1 or R9.1 is listed first. The
  // optional tail allows for a fault that is reported along with it.
  await expect(hub.restore(projectId, renamed.to, { after: renamed.after, undo: true })).rejects.toThrow(
    /: R10\.1, connected by chat “Go on”, reply of \S+\. Undo that first, or check these connections afterwards(?:\. The schematic .*)?$/,
  );
});

/** Two replies of one time, each of which went on with the other's part. */
async function entwined() {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const start = files(scene);
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const place = { op: "place", lib: "Device:R", value: "1K" } as const;
  // The first reply leaves R8.2 open. The second one connects that pin below, and this is how it
  // comes to depend on a part that is not its own.
  await one.edit(null, { ...place, at: [50.8, 50.8], ref: "R8" }, { op: "connect", net: "MID", pins: ["R8.1"] });
  await two.edit(
    null,
    { ...place, at: [50.8, 76.2], ref: "R9" },
    { op: "connect", net: "MID", pins: ["R9.1", "R8.2"] },
  );
  // Now the dependence runs the other way as well: R9 was placed by the second reply and has its
  // latest value from the first. Neither reply can go without touching something of the other.
  await one.edit(null, give("R9", "2K"));
  const [first, second] = [await one.stop(), await two.stop()];

  // `more` takes the consents, `partly` and `withFaults`, so that the tests can first ask without
  // them and then give them one at a time.
  const undo = ({ to, after }: typeof first, more = {}) => hub.restore(projectId, to, { after, undo: true, ...more });
  return { scene, start, first, second, undo };
}

it("takes two replies of one time back though each went on with the other's part, once the person accepts what that leaves", async () => {
  const { scene, start, first, second, undo } = await entwined();
  const connected = expect.stringMatching(
    /^Not undone. What came later is connected with this change: R8.2(?:\. The schematic .*)?$/,
  );
  await expect(undo(first)).rejects.toMatchObject({ code: "faults", message: connected });
  // For the second reply the first obstacle is R9, which has the value 2K from the other chat.
  // With `partly` accepted below, the open connection at R8.2 is still reported, because the two
  // questions are answered by separate flags.
  await expect(undo(second)).rejects.toMatchObject({
    code: "partly",
    message: expect.stringMatching(
      refusal("Not undone. Changed since: ecc83-pp.kicad_sch (R9 by chat “One”, reply of TIME). Undo that first"),
    ),
  });
  await expect(undo(second, { partly: true })).rejects.toMatchObject({
    code: "faults",
    message: connected,
  });
  // This takes R8 and the value 2K away. R9 stays, and with it the second reply's share of MID. As
  // nothing newer lies on R9 any more, the next Undo needs no consent.
  expect(await undo(first, { withFaults: true })).toMatchObject({ ok: true });
  expect(text(scene, "ecc83-pp.kicad_sch")).toContain('"R9"');
  expect(await undo(second)).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(start);
});

it("tells of no connection with a part that another Undo has taken away", async () => {
  const { scene, first, second, undo } = await entwined();
  // Reads what is told of the second reply anew at each call. The time passed along is that of the
  // last end of a turn in the thread, searched from the back.
  const place = () => {
    const { at } = scene.thread(second.threadId).items.findLast(({ kind }) => kind === "turn-end")!;
    return turnPlace(scene.hub.state.projects[scene.projectId]!, scene.thread(second.threadId), second.turnId, at);
  };
  // R9 stays because of its value 2K, so the reply counts as undone in part. Its connection at
  // R8.2 goes, which is why `withFaults` is given too.
  expect(await undo(second, { partly: true, withFaults: true })).toMatchObject({ ok: true, items: ["R9"] });
  expect(place()).toMatchObject({ place: "undone", part: true });
  // KiCad 9 finds fault with the label that stays.
  expect(await undo(first, { withFaults: true })).toMatchObject({ ok: true });
  // The Undo of the first reply took the value 2K off R9 but not the part itself, so there is
  // still something of the second reply in the design.
  expect(place()).toMatchObject({ place: "undone", part: true });
  // No flag is needed here: R8 went with the other Undo, so its pin R8.2 must not be reported as a
  // connection that would be lost.
  expect(await undo(second)).toMatchObject({ ok: true });
  expect(text(scene, "ecc83-pp.kicad_sch")).not.toMatch(/"R[89]"|MID/);
});

it("takes replaced parts back in any order, and schematic and board together", async () => {
  const scene = await demo("interf_u");
  const { hub, projectId } = scene;
  const start = files(scene);
  // Swaps a part and returns the bounds together with `undo: true`. The loop below splits off `to`
  // and passes the remainder to `restore` as the request.
  const swap = async (request: PartSwapRequest) => {
    const swapped = await hub.swapPart(projectId, null, request, true);
    if (!swapped.ok) throw new Error(swapped.error);
    return { to: swapped.before!, after: swapped.after!, undo: true };
  };
  const first = await swap({ ref: "R1", value: "130K" });
  const replaced = await swap({ ref: "C2", symbol: "Device:C_Polarized", value: "56pF" });
  const second = await swap({ ref: "R1", value: "1K" });
  const redos: { to: string; after: string }[] = [];
  // The swaps are undone from the newest to the oldest, so R1 goes from 1K to 130K and then to its
  // first value. `redos` is filled in the same order: entry 0 belongs to the 1K and entry 1 to C2.
  for (const { to, ...change } of [second, replaced, first]) {
    const undone = await hub.restore(projectId, to, change);
    if (!undone.ok) throw new Error();
    expect(undone.files).toHaveLength(2);
    redos.push({ to: undone.before!, after: undone.after! });
  }
  expect(files(scene)).toEqual(start);

  const [pcb, sch] = ["interf_u.kicad_pcb", "interf_u.kicad_sch"];
  // What it had replaced is still undone.
  const [{ to, after }, { to: before, after: undone }] = [redos[0]!, redos[1]!];
  // Brings 1K back on R1 although the swap to 130K, which it had replaced, stays undone. R1 has
  // its first value now and not the 130K that the Undo had left, and that must not block the Redo.
  expect(await hub.restore(projectId, to, { after })).toMatchObject({ ok: true });
  for (const file of [pcb, sch])
    expect(text(scene, file)).toMatch(/"Reference" "R1"(?:(?!"Reference").)*"Value" "1K"/s);

  // A value set by hand on C2 after its swap was undone. The Redo would have to write over it, and
  // as C2 is all that swap concerned, `partly` leaves nothing to bring back.
  const valued = text(scene, sch).replace(/("Reference" "C2".*?"Value" )"[^"]*"/s, '$1"2"');
  writeFileSync(join(scene.root, sch), valued);
  const end = files(scene);
  for (const partly of [false, true])
    await expect(hub.restore(projectId, before, { after: undone, partly })).rejects.toMatchObject({
      code: "changed-since",
      message: expect.stringMatching(refusal(`Not redone. Changed since: ${sch} (C2 by you, TIME). Undo that first`)),
    });
  expect(files(scene)).toEqual(end);
});

it("brings a replaced part back on the board, too, where a try of the Undo that was cut off had taken it out there", async () => {
  const scene = await demo("interf_u");
  const { hub, projectId } = scene;
  const [pcb, sch] = ["interf_u.kicad_pcb", "interf_u.kicad_sch"];
  const start = files(scene);
  const request = { ref: "C2", footprint: "Capacitor_SMD:C_0805_2012Metric", value: "180pF" };
  const swapped = await hub.swapPart(projectId, null, request, true);
  if (!swapped.ok) throw new Error(swapped.error);
  const [to, after] = [swapped.before!, swapped.after!];
  const made = files(scene);
  // The 7K on R1 stands for something saved on the board in the meantime. It has to survive both
  // the Undo and the Redo.
  const saved = (board: string) => board.replace(/("Reference" "R1".*?"Value" )"[^"]*"/s, '$1"7K"');
  // The board already has the old C2 again, as the interrupted try would have left it, while the
  // schematic still has the swapped one.
  writeFileSync(join(scene.root, pcb), saved(start[pcb]!));
  // Records that try: it began at `after`, it concerns the board, and its key is built from the
  // same two versions as the Undo below. That lets the board's state be linked to this Undo and
  // not to a stranger's edit.
  hub.commit({ type: "ChangeCutOff", projectId, before: after, files: [pcb], again: restoreKey({ to, undid: after }) });

  const undone = await hub.restore(projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error("Not undone.");
  expect(files(scene)).toEqual({ ...start, [pcb]: saved(start[pcb]!) });
  const redone = await hub.restore(projectId, undone.before!, { after: undone.after! });
  // Two files are expected although the Undo itself found the board already done. If the Redo went
  // by what the Undo had written, C2 would return in the schematic alone.
  expect(redone).toMatchObject({ ok: true, files: { length: 2 } });
  expect(text(scene, sch)).toBe(made[sch]);
  expect(compare("pcb", saved(made[pcb]!), text(scene, pcb))).toEqual([]);
});

it("tells that a replaced part differs on the board, where an Undo that was cut off had taken it out of the schematic alone", async () => {
  const scene = await demo("interf_u");
  const { hub, projectId } = scene;
  const sch = "interf_u.kicad_sch";
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  const start = text(scene, sch);
  const request = { ref: "C2", footprint: "Capacitor_SMD:C_0805_2012Metric", value: "180pF" };
  expect(await hub.swapPart(projectId, null, request, true)).toMatchObject({ ok: true });
  const ops = [give("R1", "7K")];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: null, ops })).toMatchObject({ ok: true });
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  // In the schematic C2 has its old footprint again, but with 190pF, a value from neither side of
  // the swap. The board keeps the swapped C2, so the two files disagree about its footprint.
  writeFileSync(join(scene.root, sch), start.replace(/("Reference" "C2".*?"Value" )"[^"]*"/s, '$1"190pF"'));
  hub.commit({ type: "ChangeCutOff", projectId, before: after, files: [sch], again: restoreKey({ to, undid: after }) });

  // Looks up the latest restore at the time of the call, so the same function serves for the Undo
  // first and for the Redo after it.
  const told = () => leftApart(hub.state.projects[projectId]!, hub.state.projects[projectId]!.restores.at(-1)!.after);
  const differs = [{ ref: "C2", how: expect.arrayContaining([expect.stringMatching(/^footprint: C_0805/)]) }];
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true });
  if (!undone.ok) throw new Error("Not undone.");
  expect(told()).toEqual(differs);
  const redo = { after: undone.after!, partly: true };
  expect(await hub.restore(projectId, undone.before!, redo)).toMatchObject({ ok: true });
  // C2 is left alone by both restores because of its 190pF, so the difference to the board is
  // still there after the Redo and has to be told again.
  expect(told()).toEqual(differs);
});

it("brings connections back where KiCad has tidied the sheet up meanwhile, as it does at every save", async () => {
  const scene = await demo();
  const { hub, projectId, root } = scene;
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  // Collects the junction blocks as text: an opening line with one tab, lines with at least two,
  // and a closing bracket with one. Comparing whole blocks shows which junction a step added or
  // removed.
  const junctions = () => text(scene, AMP).match(/\n\t\(junction\n(?:\t\t.*\n)+\t\)/g)!;
  const drawn = junctions();
  const ops: SheetOp[] = [{ op: "disconnect", pin: "C203.1" }];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: AMP, ops })).toMatchObject({ ok: true });
  // Vesk used to leave the junction of the pin's wire, which KiCad takes away.
  const [needless] = drawn.filter((junction) => !junctions().includes(junction));
  // `$&` stands for the matched text, so the junction goes in directly before the first one on the
  // sheet and that one stays whole. The version taken next then holds a junction that KiCad will
  // remove.
  writeFileSync(join(root, AMP), text(scene, AMP).replace("\n\t(junction", `${needless}$&`));
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  const editor = await openEditor("eeschema", join(root, ROOT));
  // KiCad's own save is needed here, as it is what removes the junction. After it the file differs
  // from `after` although nobody has edited the design.
  saveUntil(editor, () => !junctions().includes(needless!));
  const undone = await hub.restore(projectId, to, { after, undo: true, force: true });
  expect(undone).toMatchObject({ ok: true, files: [{ path: AMP }] });
});

it.runIf(kicadMajor() >= 10)(
  "takes back an edit in KiCad with which that wrote a sheet of four uses in its new format, and leaves what came since",
  async () => {
    const scene = await demo("multichannel");
    const { hub, projectId, root } = scene;
    const sheet = "channel_strip.kicad_sch";
    const { commit: to } = await hub.createCheckpoint(projectId, "");
    const editor = await openEditor("eeschema", join(root, "multichannel_mixer.kicad_sch"));
    // Saving goes on until the file carries the new version mark. Only then does the text read
    // below show how KiCad 10 writes this sheet.
    saveUntil(editor, () => text(scene, sheet).includes('(generator_version "10.0")'));
    // Its locks would count for as long as another test's editor runs.
    for (const file of readdirSync(root)) if (file.endsWith(".lck")) rmSync(join(root, file));
    const saved = text(scene, sheet);
    // The range from `to` to `after` now holds two things, the rewriting of the whole file and one
    // new value on R6. The Undo is expected to tell the two apart.
    writeFileSync(join(root, sheet), withValue(saved, "R6", "1K"));
    const { commit: after } = await hub.createCheckpoint(projectId, "");
    const ops: SheetOp[] = [give("R5", "2K"), { op: "place", lib: "Device:R", at: [50.8, 50.8], ref: "R48" }];
    expect(await hub.editSchematic(projectId, { threadId: null, sheet, ops })).toMatchObject({ ok: true });
    const edited = text(scene, sheet);
    const { commit: last } = await hub.createCheckpoint(projectId, "");
    expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
    // The later edit is undone and done again on top of the first Undo, which shows that its two
    // steps, the value of R5 and the new R48, can still be found in the rewritten file.
    const undone = await hub.restore(projectId, after, { after: last, undo: true });
    if (!undone.ok) throw new Error("Not undone.");
    expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
    const [, value] = /"Reference" "R6".*?"Value" "([^"]*)"/s.exec(saved)!;
    // The file stays in the new format with the later edit in it, and only R6 has its former value
    // again. That value was read from the file as saved before R6 was changed.
    expect(text(scene, sheet)).toBe(withValue(edited, "R6", value!));
  },
);

it("refuses an Undo after which a reference is used twice, or a library's part or a sheet is missing", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const write = (file: string, data: string) => writeFileSync(join(scene.root, file), data);
  const replace = (file: string, from: string, to: string) => write(file, text(scene, file).replaceAll(from, to));
  const version = async () => (await hub.createCheckpoint(projectId, "")).commit;
  const [library, amp2] = ["parts.kicad_sym", "amp2.kicad_sch"];
  write(amp2, text(scene, AMP));
  // Only the first mention of the sheet is redirected, so its two uses get a file each. A
  // reference can then be changed in one use without touching the other.
  write(ROOT, text(scene, ROOT).replace(`"${AMP}"`, `"${amp2}"`));
  replace(AMP, '"C302"', '"C?"');
  const versions = [await version()];
  replace(AMP, '"C?"', '"C302"');
  // C301 becomes C901 and U301 becomes U901, which frees the two old numbers. Undoing this change
  // means that both numbers are wanted again.
  for (const ref of ["C301", "U301"]) replace(AMP, `"${ref}"`, `"${ref[0]}901"`);
  versions.push(await version());
  write(library, text(scene, "complex_hierarchy.kicad_sym"));
  versions.push(await version());
  // The backslash keeps `${KIPRJMOD}` as text in the file, where KiCad puts in the project's
  // folder. This is a change of its own, separate from the one that added the library's file.
  replace(TABLE, "(version 7)", `(version 7) (lib (name "own")(type "KiCad")(uri "\${KIPRJMOD}/${library}"))`);
  versions.push(await version());
  // Change n lies between versions n and n + 1: 0 is the numbering, 1 the library's file and 2 its
  // entry in the table.
  const undo = (change: number) =>
    hub.restore(projectId, versions[change]!, { after: versions[change + 1], undo: true });

  // U201 and U301 have two units each
  for (const [file, theirs, taken] of [
    [ROOT, "C101", "C301"],
    [amp2, "U201", "U301"],
  ] as const) {
    // Somebody takes the freed number for a part in another file. It is set back at the end of
    // each turn, so the two cases do not mix.
    replace(file, `"${theirs}"`, `"${taken}"`);
    await expect(undo(0)).rejects.toThrow(`Not undone. ${taken} would be used twice`);
    replace(file, `"${taken}"`, `"${theirs}"`);
  }
  replace(ROOT, "complex_hierarchy:ICL7660", "own:ICL7660");
  // Either change alone would break the part: without the file the entry leads nowhere, and
  // without the entry the name `own` is unknown. Both Undos therefore have to be refused while the
  // part is in use.
  for (const change of [1, 2]) await expect(undo(change)).rejects.toThrow(/^Not undone. U10\d still uses own:ICL7660$/);
  replace(ROOT, "own:", "complex_hierarchy:");
  // Undoing change 0 brings an unnumbered "C?" back into the amplifier's sheet. With another one
  // here, the test shows that such a reference may occur twice without being refused.
  replace(ROOT, '"C102"', '"C?"');
  save(scene, ROOT);
  // The table's entry goes before the file it names, so 2 is undone before 1. Each Undo concerns a
  // single file.
  for (const change of [0, 2, 1]) expect(await undo(change)).toMatchObject({ ok: true, files: { length: 1 } });
  // The version before change 1 had no such file, so undoing that change means deleting it and not
  // leaving an empty one.
  expect(existsSync(join(scene.root, library))).toBe(false);

  const start = await version();
  write("new.kicad_sch", text(scene, AMP));
  const after = await version();
  // The sheet's file is new in the change, and the root sheet begins to use it only afterwards.
  // Deleting the file would leave that use without a sheet.
  replace(ROOT, amp2, "new.kicad_sch");
  await expect(hub.restore(projectId, start, { after, undo: true })).rejects.toThrow(
    "Not undone. The schematic still uses new.kicad_sch",
  );
});

it("takes back parts of which others have deleted one and given its number to another", async () => {
  const scene = await demo("ecc83");
  const { hub, projectId } = scene;
  const edit = async (...ops: SheetOp[]) => {
    const { commit: to } = await hub.createCheckpoint(projectId, "");
    expect(await hub.editSchematic(projectId, { threadId: null, sheet: null, ops })).toMatchObject({ ok: true });
    return { to, after: (await hub.createCheckpoint(projectId, "")).commit };
  };
  // Ties a new resistor to GND and to a net of choice. All parts stand at x 50.8 and 25.4 or more
  // apart, so their connections come from the names alone.
  const joining = (ref: string, y: number, net: string): SheetOp[] => [
    { op: "place", lib: "Device:R", at: [50.8, y], ref },
    { op: "connect", net: "GND", pins: [`${ref}.1`] },
    { op: "connect", net, pins: [`${ref}.2`] },
  ];
  const { to, after } = await edit(...joining("R8", 50.8, "MID"), ...joining("R9", 76.2, "MID"));
  // The first R8 is deleted and its number goes to a new part at y 101.6. This R8 has nothing to
  // do with the change, though it bears the name of one of its parts.
  await edit({ op: "delete", target: "R8" }, ...joining("R8", 101.6, "IN"), ...joining("R10", 127, "IN"));
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
  const { parts } = await designNetlist(hub, projectId);
  expect(parts.map(({ ref }) => ref)).toEqual(expect.arrayContaining(["R8", "R10"]));
  // R9 goes as the last of what the change had placed. The new R8 has to stay, which would fail if
  // parts were matched by their reference.
  expect(parts.map(({ ref }) => ref)).not.toContain("R9");
});
