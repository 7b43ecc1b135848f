// Two chats and the person at work on one of KiCad's demos at once: an Undo takes back what its chat did, to the byte, and
// nothing that anybody else wrote.

import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { SheetOp } from "@gavrovesk/hub/design/types";
import { restoreKey } from "@gavrovesk/hub/hub/edits/mended";
import { unaskedCall } from "@gavrovesk/hub/hub/gate";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import { followApart, partsLeftApart } from "@gavrovesk/hub/hub/restore/apart";
import { snapshot } from "@gavrovesk/hub/hub/steps";
import { compare } from "@gavrovesk/hub/hub/texts";
import { runChecks } from "@gavrovesk/hub/kicad/checks";
import { filesOfTurn, leftApart, turnPlace, undoneBy } from "@gavrovesk/protocol/documents";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import { expect, it, vi } from "vitest";
import type { Step } from "../../../../testing/agents/script.mjs";
import { DEMOS, kicadCli, kicadMajor, openEditor, press } from "../../../../testing/kicad.js";
import { KICAD, KICADS } from "../../../../testing/register.js";
import { eventually } from "../../../../testing/wait.js";
import { type Stage, stage } from "./stage.js";

const [ROOT, AMP, BOARD] = ["complex_hierarchy.kicad_sch", "ampli_ht.kicad_sch", "complex_hierarchy.kicad_pcb"];
const TABLE = "sym-lib-table";
const PRO = "complex_hierarchy.kicad_pro";
/** A step that changes settings. */
const SET = { run: `sed -i 's/"track_width": 0.6,/"track_width": 0.8,/' ${PRO}` };

/** An edit that the board need not follow. */
const wire = (y: number): SheetOp[] => [
  {
    op: "wire",
    points: [
      [12.7, y],
      [25.4, y],
    ],
  },
];

const text = ({ root }: Stage, file: string) => readFileSync(join(root, file), "utf8");
/** What the person does in KiCad or an editor. */
const save = (scene: Stage, file: string) => writeFileSync(join(scene.root, file), `${text(scene, file)}\n`);

/** A change by hand that can't be told apart from others in its file. */
const draw = (scene: Stage, file: string) =>
  writeFileSync(join(scene.root, file), text(scene, file).replace(/\)\s*$/, '\t(text "Here")\n)\n'));

/** Saves after the next change by a tool has begun, and before it reads the design. */
const saveMeanwhile = (scene: Stage, file: string) =>
  vi.spyOn(scene.hub, "openInKicad").mockImplementationOnce(async () => {
    save(scene, file);
    return [];
  });

const files = ({ root }: Stage) =>
  Object.fromEntries(
    readdirSync(root, { withFileTypes: true })
      .filter((entry) => entry.isFile() && !entry.name.endsWith(".kicad_prl"))
      .map(({ name }) => [name, readFileSync(join(root, name), "utf8")]),
  );

/** A chat whose agent does these steps of its own, and then waits. */
async function working(scene: Stage, title: string, ...steps: Step[]) {
  scene.play({ turns: [[...steps, { hang: "polite" }]] });
  const threadId = scene.hub.createThread(scene.projectId, { title });
  await scene.hub.send(threadId, "Go.");
  // The next chat's agent gets another script.
  await eventually(() => expect(scene.thread(threadId).sessionId).not.toBeNull(), 20);
  const calls = () => scene.thread(threadId).items.filter((item) => item.kind === "tool" && item.state !== "running");
  await eventually(() => expect(calls()).toHaveLength(steps.length), 20);
  const stop = async () => {
    scene.hub.interrupt(threadId);
    await scene.turns(threadId, 1);
    const { turns } = scene.thread(threadId);
    const [[turnId, { base, steps }]] = Object.entries(turns) as [[string, (typeof turns)[string]]];
    return { threadId, turnId, to: base!, after: steps.at(-1)! };
  };
  return { threadId, stop };
}

const demo = async () => stage({ watch: false, design: join(DEMOS, "complex_hierarchy"), kicads: KICADS });

it("takes back a chat's own edits and leaves those of another chat and of the person, also after a restart", async () => {
  const scene = await demo();
  const { projectId } = scene;
  const one = await working(scene, "One");
  const two = await working(scene, "Two");
  const start = files(scene);
  const edit = async (chat: string, sheet: string | null, ops: SheetOp[]) =>
    expect(await scene.hub.editSchematic(projectId, { threadId: chat, sheet, ops })).toMatchObject({ ok: true });
  await edit(one.threadId, AMP, wire(12.7));
  await edit(two.threadId, null, wire(12.7));
  save(scene, BOARD);
  await edit(one.threadId, AMP, wire(25.4));
  save(scene, TABLE);
  await two.stop();
  const { threadId, turnId, to, after } = await one.stop();
  const end = files(scene);
  expect(filesOfTurn(scene.thread(threadId), turnId)).toEqual([AMP]);

  await scene.restart();
  const undone = await scene.hub.restore(projectId, to, { after, undo: true, threadId });
  // Its agent called only Vesk's tools, so that what others wrote is none of its business.
  expect(undone).toMatchObject({ ok: true, files: [{ path: AMP }] });
  expect(undone).not.toHaveProperty("left");
  expect(files(scene)).toEqual({ ...end, [AMP]: start[AMP] });
  if (!undone.ok) throw new Error();
  save(scene, ROOT);
  expect(await scene.hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual({ ...end, [ROOT]: `${end[ROOT]}\n` });
});

it("takes back the values that each chat gave in one sheet and carried onto the board, whoever wrote them in between", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const chats = [await working(scene, "One"), await working(scene, "Two")] as const;
  const start = files(scene);
  const value = async (chat: number, sheet: string | null, target: string, Value: string) => {
    const ops: SheetOp[] = [{ op: "set_fields", target, fields: { Value } }];
    const edit = { threadId: chats[chat]!.threadId, sheet, ops };
    expect(await hub.editSchematic(projectId, edit)).toMatchObject({ ok: true, files: { length: 2 } });
  };
  await value(0, AMP, "R201", "1");
  await value(1, AMP, "R203", "2");
  await value(0, AMP, "R202", "3");
  save(scene, BOARD);
  const [one, two] = [await chats[0].stop(), await chats[1].stop()];
  const values = (was = text(scene, AMP)) =>
    ["R201", "R202", "R203"].map((ref) => new RegExp(`"Reference" "${ref}".*?"Value" "([^"]*)"`, "s").exec(was)![1]);
  const [first, second, third] = values(start[AMP]);

  const undo = async ({ to, after }: typeof one) => {
    const undone = await hub.restore(projectId, to, { after, undo: true });
    expect(undone).toMatchObject({ ok: true, files: { length: 2 } });
    return undone as Extract<typeof undone, { ok: true }>;
  };
  const undone = await undo(one);
  expect(values()).toEqual([first, second, "2"]);
  const both = await undo(two);
  expect(files(scene)).toEqual({ ...start, [BOARD]: `${start[BOARD]}\n` });
  const redo = ({ before, after }: typeof undone) => hub.restore(projectId, before!, { after: after! });
  await redo(undone);
  expect(values()).toEqual(["1", "3", third]);

  // A value that another chat has given again stays when the Redo after that is undone, until it is undone there, too.
  const out = await undo(one);
  const again = await working(scene, "Again");
  const ops: SheetOp[] = [{ op: "set_fields", target: "R201", fields: { Value: "1" } }];
  await hub.editSchematic(projectId, { threadId: again.threadId, sheet: AMP, ops });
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

it("takes back what each chat did to the objects of one board, unless KiCad finds that a fault", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  // KiCad makes the fills anew.
  const drawn = () => text(scene, BOARD).replace(/\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g, "");
  const settings = text(scene, PRO);
  const [one, two] = [await working(scene, "One", SET), await working(scene, "Two")];
  const start = drawn();
  const draw = async (threadId: string | null, op: object) =>
    expect(await hub.editPcb(projectId, { threadId, ops: [op], apply: true })).toMatchObject({ ok: true });
  await draw(one.threadId, { op: "move", ref: "C201", by: [0, 1], tracks: "remove" });
  await draw(two.threadId, { op: "lock", refs: ["C201", "C202"] });
  await draw(one.threadId, { op: "remove_copper", net: "/12Vext" });
  const ops: SheetOp[] = [{ op: "set_fields", target: "C201", fields: { Value: "1" } }];
  expect(await hub.editSchematic(projectId, { threadId: two.threadId, sheet: AMP, ops })).toMatchObject({ ok: true });
  const [first, second] = [await one.stop(), await two.stop()];
  const undo = ({ to, after }: typeof first, withFaults = false) =>
    hub.restore(projectId, to, { after, undo: true, withFaults });

  const undone = await undo(first);
  if (!undone.ok) throw new Error();
  const byTwo = /"1"|"15nF"|\n\t\t\(locked yes\)/g;
  expect(drawn().replace(byTwo, "")).toBe(start.replace(byTwo, ""));
  expect(await undo(second)).toMatchObject({ ok: true, files: [{ path: AMP }, { path: BOARD }] });
  expect(drawn()).toBe(start);

  expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  // The person gives C202 a part of the room that C201 left, and leads a track to C201.
  const track =
    '(segment (start 118.618 110.474) (end 109.855 116.586) (width 0.1) (layer "F.Cu") (net 10) (uuid "1"))';
  const drawnOn = text(scene, BOARD).replace("(at 113.665 106.045)", "(at 113.665 107)");
  writeFileSync(join(scene.root, BOARD), drawnOn.replace(/\)\s*$/, `\t${track}\n)\n`));
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  const end = files(scene);
  await expect(undo(first)).rejects.toMatchObject({
    code: "faults",
    message: expect.stringMatching(
      /^Not undone. complex_hierarchy.kicad_pcb would have \d DRC faults: .*Footprint C202, Footprint C201.*unconnected end.*\. Undoing the change of C202 by you may help$/,
    ),
  });
  expect(files(scene)).toEqual(end);
  // The person may have it so, and mend it.
  expect(await undo(first, true)).toMatchObject({ ok: true, files: [{ path: PRO }, { path: BOARD }] });
  expect(text(scene, PRO)).toBe(settings);
  expect(text(scene, BOARD)).toContain("(at 113.665 107)");
  expect(text(scene, BOARD)).toContain("(start 118.618 110.474)");
});

it("takes back and does again, in any order, what one chat took off and the next put there anew", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const [clear, route] = [
    { op: "remove_copper", net: "/12Vext" },
    { op: "route_step", nets: ["/12Vext"] },
  ];
  const draw = async (threadId: string | null, ...ops: object[]) =>
    expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  const edit = async (threadId: string, ...ops: SheetOp[]) =>
    expect(await hub.editSchematic(projectId, { threadId, sheet: AMP, ops })).toMatchObject({ ok: true });
  await draw(null, clear, route);
  const design = () => [text(scene, AMP), text(scene, BOARD).replace(/\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g, "")];
  const start = design();
  // Two chats may both be done within one of git's whole seconds.
  vi.stubEnv("GIT_COMMITTER_DATE", `@${Math.floor(Date.now() / 1000)} +0000`);
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  await draw(one.threadId, clear);
  const [, cleared] = design();
  await edit(one.threadId, { op: "place", lib: "Device:R", at: [25.4, 25.4], ref: "R299" }, ...wire(12.7));
  await draw(two.threadId, route);
  await edit(two.threadId, { op: "delete", target: "R299" }, ...wire(38.1));
  const end = design();
  const [first, second] = [await one.stop(), await two.stop()];
  vi.unstubAllEnvs();

  const take = async ({ to, after }: { to: string; after: string }, undo: boolean) => {
    const taken = await hub.restore(projectId, to, { after, undo });
    if (!taken.ok) throw new Error();
    return { to: taken.before!, after: taken.after! };
  };
  const redos = [await take(first, true), await take(second, true)] as const;
  expect(design()).toEqual(start);
  await take(redos[0], false);
  expect(design()[1]).toBe(cleared);
  await take(redos[1], false);
  expect(design()).toEqual(end);

  // An older version of the whole design holds both again.
  await take(first, true);
  await take(second, true);
  await hub.restore(projectId, redos[0].to);
  expect(design()).toEqual(end);
  await take(second, true);
  expect(design()[1]).toBe(cleared);
});

it.runIf(kicadMajor() >= 10)(
  "takes back, does again and approves what was done before a newer KiCad wrote the design in its own format",
  async () => {
    const scene = await demo();
    const { hub, projectId } = scene;
    const upgrade = () => {
      kicadCli("sch", "upgrade", join(scene.root, AMP));
      kicadCli("pcb", "upgrade", join(scene.root, BOARD));
    };
    // Teardrops have no ids there, and may come back in another place.
    const design = () =>
      [AMP, BOARD].map((file) =>
        text(scene, file)
          .replace(/\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g, "")
          .split("\n")
          .sort(),
      );
    const old = files(scene);
    upgrade();
    const start = design();
    for (const file of [AMP, BOARD]) writeFileSync(join(scene.root, file), old[file]!);

    const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
    const edit = async (threadId: string, ...ops: SheetOp[]) =>
      expect(await hub.editSchematic(projectId, { threadId, sheet: AMP, ops })).toMatchObject({ ok: true });
    const move = { op: "move", ref: "C201", by: [0, 1], tracks: "remove" };
    expect(await hub.editPcb(projectId, { threadId: one.threadId, ops: [move], apply: true })).toMatchObject({
      ok: true,
    });
    await edit(two.threadId, { op: "set_fields", target: "R201", fields: { Value: "1" } });
    await edit(one.threadId, { op: "place", lib: "Device:R", at: [25.4, 25.4], ref: "R299" }, ...wire(12.7));
    const changes = [await one.stop(), await two.stop()];
    const staged = hub.createThread(projectId, { mode: "review" });
    await edit(staged, { op: "set_fields", target: "R202", fields: { Value: "2" } });
    upgrade();
    const end = design();

    const redos: { to: string; after: string }[] = [];
    for (const { to, after } of changes) {
      const undone = await hub.restore(projectId, to, { after, undo: true });
      expect(undone).toMatchObject({ ok: true, files: [{ path: AMP }, { path: BOARD }] });
      if (undone.ok) redos.push({ to: undone.before!, after: undone.after! });
    }
    expect(design()).toEqual(start);
    for (const { to, after } of redos) await hub.restore(projectId, to, { after });
    expect(design()).toEqual(end);
    expect(await hub.approveDraft(staged)).toMatchObject({ ok: true });
  },
);

it("takes back what was done to a net that has got another name since, but brings no connection back twice", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = text(scene, AMP);
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  const ops: SheetOp[] = [{ op: "disconnect", pin: "R209.1" }];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: AMP, ops })).toMatchObject({ ok: true });
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  const undo = () => hub.restore(projectId, to, { after, undo: true });
  const off = text(scene, AMP);
  const drawnAgain = start.replace(/\(uuid "(.{8})(.*?)"\)/g, (id, first, rest) =>
    off.includes(first + rest) ? id : `(uuid "00000000${rest}")`,
  );
  writeFileSync(join(scene.root, AMP), drawnAgain);
  await expect(undo()).rejects.toThrow("Not undone. What came later is connected with this change: R309.1 and R209.1");

  const renamed = (sheet: string) => sheet.replace('"S_OUT+"', '"OUT+"');
  writeFileSync(join(scene.root, AMP), renamed(off));
  expect(await undo()).toMatchObject({ ok: true });
  expect(text(scene, AMP)).toBe(renamed(start));

  // KiCad names a net by its pins.
  const taken: { to: string; after: string }[] = [];
  for (const pin of ["R211.1", "D204.1"]) {
    const { commit } = await hub.createCheckpoint(projectId, "");
    const edit = { threadId: null, sheet: AMP, ops: [{ op: "disconnect", pin } as const] };
    expect(await hub.editSchematic(projectId, edit)).toMatchObject({ ok: true });
    taken.push({ to: commit, after: (await hub.createCheckpoint(projectId, "")).commit });
  }
  for (const { to, after } of taken)
    expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
  expect(text(scene, AMP)).toBe(renamed(start));
});

it("takes back the name that a change gave a net, unless others have joined the net by that", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const sheet = () => text(scene, "ecc83-pp.kicad_sch");
  const edit = async (...ops: SheetOp[]) =>
    expect(await hub.editSchematic(projectId, { threadId: null, sheet: null, ops })).toMatchObject({ ok: true });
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
  await edit(...joining("R902", 38.1));
  await expect(undo()).rejects.toThrow("Not undone. What came later is connected with this change: ");
  const valued = (was: string) => was.replace(/("Reference" "R3".*?"Value" )"[^"]*"/s, '$1"1"');
  writeFileSync(join(scene.root, "ecc83-pp.kicad_sch"), valued(end));
  expect(await undo()).toMatchObject({ ok: true });
  expect(sheet()).toBe(valued(start));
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
    const byHand = { tool_name: "Edit", tool_input: { file_path: AMP }, tool_use_id: "by-hand" };
    if (how === "a tool at work") saveMeanwhile(scene, AMP);
    if (how.startsWith("a tool"))
      expect(await hub.editSchematic(projectId, { threadId: one.threadId, sheet: AMP, ops: wire(12.7) })).toMatchObject(
        {
          ok: true,
        },
      );
    else {
      await hub.beforeTool(one.threadId, byHand);
      save(scene, AMP);
    }
    if (who === "Two by hand") {
      const two = await working(scene, "Two");
      await hub.beforeTool(two.threadId, byHand);
      save(scene, AMP);
      await hub.toolHook(two.threadId, byHand);
      await two.stop();
    } else if (who === "Two") {
      const two = await working(scene, "Two");
      await hub.editSchematic(projectId, { threadId: two.threadId, sheet: AMP, ops: wire(25.4) });
      await two.stop();
    } else if (how !== "a tool at work") save(scene, AMP);
    if (how.endsWith("again")) save(scene, AMP);
    await hub.toolHook(one.threadId, byHand);
    const { to, after } = await one.stop();
    const end = files(scene);
    if (how.startsWith("a tool")) {
      const own = /\n\t\(wire\n\t\t\(pts\n\t\t\t\(xy 12\.7 12\.7\)[\s\S]*?\n\t\)/;
      expect(end[AMP]).toMatch(own);
      expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true });
      return expect(files(scene)).toEqual({ ...end, [AMP]: end[AMP]!.replace(own, "") });
    }
    const by = who.startsWith("Two") ? "chat “Two”" : who;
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
  const edit = async (threadId: string, sheet: string, y: number) =>
    expect(await hub.editSchematic(projectId, { threadId, sheet, ops: wire(y) })).toMatchObject({ ok: true });
  await edit(one.threadId, ROOT, 12.7);
  await edit(one.threadId, AMP, 12.7);
  await edit(two.threadId, AMP, 25.4);
  await two.stop();
  // The person moves the end of the first chat's wire.
  writeFileSync(join(scene.root, AMP), text(scene, AMP).replace("(xy 25.4 12.7)", "(xy 27.94 12.7)"));
  const { threadId, turnId, to, after } = await one.stop();
  const end = files(scene);
  const request = { after, undo: true, threadId };
  const refused = hub.restore(projectId, to, request);
  const message = `Not undone. Changed since: ${AMP} (wire by you)`;
  await expect(refused).rejects.toMatchObject({ code: "partly", message });

  const undone = await hub.restore(projectId, to, { ...request, partly: true });
  if (!undone.ok) throw new Error();
  expect(undone).toMatchObject({ files: { length: 2 }, items: ["wire"] });
  expect(files(scene)).toEqual({ ...end, [PRO]: start[PRO], [ROOT]: start[ROOT] });
  const { at } = scene.thread(threadId).items.at(-1)!;
  const place = () => turnPlace(hub.state.projects[projectId]!, scene.thread(threadId), turnId, at);
  expect(place()).toMatchObject({ place: "undone", part: true });

  // Once that is gone, the rest can be taken back, too, and each part brought back.
  const move = (from: string, to: string) => writeFileSync(join(scene.root, AMP), text(scene, AMP).replace(from, to));
  move("(xy 27.94 12.7)", "(xy 25.4 12.7)");
  const both = files(scene);
  const rest = await hub.restore(projectId, to, request);
  if (!rest.ok) throw new Error();
  expect(text(scene, AMP)).not.toContain("(xy 25.4 12.7)");
  expect(place()).toEqual({ place: "undone", redo: { commit: rest.before, after: rest.after } });
  expect(await hub.restore(projectId, rest.before!, { after: rest.after!, threadId })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(both);
  expect(place()).toMatchObject({ part: true, redo: { commit: undone.before } });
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
  const give = async (threadId: string, values: Record<string, string>) => {
    const ops = Object.entries(values).map(
      ([target, Value]): SheetOp => ({ op: "set_fields", target, fields: { Value } }),
    );
    expect(await hub.editSchematic(projectId, { threadId, sheet: AMP, ops })).toMatchObject({ ok: true });
  };
  await give(two.threadId, { R201: "2.4K" });
  const alone = files(scene);
  for (const file of [AMP, BOARD]) writeFileSync(join(scene.root, file), start[file]!);
  await give(one.threadId, { R201: "2.2K", R202: "2.2K" });
  await give(two.threadId, { R201: "2.4K" });
  const [{ to, after }] = [await one.stop(), await two.stop()];
  const undo = (partly: boolean) => hub.restore(projectId, to, { after, undo: true, partly });
  await expect(undo(false)).rejects.toMatchObject({
    code: "partly",
    message: `Not undone. Changed since: ${AMP} and ${BOARD} (R201 and R301 by chat “Two”)`,
  });
  expect(await undo(true)).toMatchObject({ ok: true, files: { length: 2 }, items: ["R201", "R301"] });
  expect(files(scene)).toEqual(alone);
});

it("gives what the person saves while chats are at work an Undo of its own, which another may need first", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const edit = async (threadId: string, sheet: string | null, ops: SheetOp[]) =>
    expect(await hub.editSchematic(projectId, { threadId, sheet, ops })).toMatchObject({ ok: true });
  const one = await working(scene, "One");
  await edit(one.threadId, AMP, [{ op: "set_fields", target: "R201", fields: { Value: "2.2K" } }]);
  const { to, after } = await one.stop();
  const made = files(scene);

  const [two, three] = [await working(scene, "Two"), await working(scene, "Three")];
  await edit(two.threadId, ROOT, wire(12.7));
  writeFileSync(join(scene.root, AMP), made[AMP]!.replace('"2.2K"', '"3.3K"'));
  await edit(two.threadId, ROOT, wire(25.4));
  await edit(three.threadId, ROOT, wire(38.1));
  await two.stop();
  await three.stop();
  const end = files(scene);
  const undo = () => hub.restore(projectId, to, { after, undo: true });
  await expect(undo()).rejects.toThrow(/R201.* by you\)\. Undo that first$/);
  const { outside = [] } = hub.state.projects[projectId]!;
  expect(outside).toMatchObject([{ files: [AMP] }]);
  const theirs = await hub.restore(projectId, outside[0]!.before, { after: outside[0]!.after, undo: true });
  expect(theirs).toMatchObject({ ok: true, files: [{ path: AMP }] });
  expect(theirs).not.toHaveProperty("left");
  expect(files(scene)).toEqual({ ...end, [AMP]: made[AMP] });
  expect(await undo()).toMatchObject({ ok: true });
  expect(files(scene)).toEqual({ ...start, [ROOT]: end[ROOT] });
});

/** The person has the amplifier's sheet stand in the design a third time, its parts numbered from 401. */
function addUse(scene: Stage): void {
  const [second, third] = ["4b3a13a4", "4b3a1400"];
  const root = text(scene, ROOT);
  const [sheet] = root.match(/\n\t\(sheet\n(?:(?!\n\t\)).)*?_horizontal".*?\n\t\)/s)!;
  const another = sheet.replaceAll(second, third).replace("_horizontal", "_third").replace('page "3"', 'page "4"');
  writeFileSync(join(scene.root, ROOT), root.replace(sheet, sheet + another));
  const uses = text(scene, AMP).replace(/\n\t{4}\(path "[^"]*4b3a13a4"\n.*?\n\t{4}\)/gs, (use) => {
    const added = use
      .replace(second, third)
      .replace(/"(#?[A-Z]+)0?3?(\d+)"/, (_, kind, number) => `"${kind}4${number}"`);
    return use + added;
  });
  writeFileSync(join(scene.root, AMP), uses);
}

it.each<[string, SheetOp[]]>([
  ["a value", [{ op: "set_fields", target: "R201", fields: { Value: "1" } }]],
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
  expect(await hub.editSchematic(projectId, { threadId: one.threadId, sheet: AMP, ops })).toMatchObject({ ok: true });
  const { to, after } = await one.stop();
  addUse(scene);
  const end = files(scene);
  const undone = await hub.restore(projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error();
  const left = files(scene);
  for (const [file, was] of Object.entries(start)) writeFileSync(join(scene.root, file), was);
  addUse(scene);
  expect(left).toEqual(files(scene));
  for (const [file, was] of Object.entries(left)) writeFileSync(join(scene.root, file), was);
  expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(end);
  expect(end[AMP]).toContain('(reference "R402")');
});

it("tells what the person saves from another chat's edit of the file just before, whichever chat records it first", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const ops: SheetOp[] = [{ op: "set_fields", target: "R201", fields: { Value: "2.2K" } }];
  expect(await hub.editSchematic(projectId, { threadId: one.threadId, sheet: AMP, ops })).toMatchObject({ ok: true });
  const made = files(scene);
  draw(scene, AMP);
  rmSync(join(scene.root, TABLE));
  await snapshot(hub, two.threadId, null);
  await one.stop();
  await two.stop();
  const { outside = [] } = hub.state.projects[projectId]!;
  expect(outside).toMatchObject([{ files: [AMP, TABLE] }]);
  const { before, after } = outside[0]!;
  expect(await hub.restore(projectId, before, { after, undo: true })).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(made);
});

it("names the chat that stands in the way, and not the one whose change it is, which went on there", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  for (const [{ threadId }, Value] of [[one, "1"] as const, [two, "2"] as const, [one, "3"] as const]) {
    const ops: SheetOp[] = [{ op: "set_fields", target: "R201", fields: { Value } }];
    expect(await hub.editSchematic(projectId, { threadId, sheet: AMP, ops })).toMatchObject({ ok: true });
  }
  const [{ to, after }] = [await one.stop(), await two.stop()];
  await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow(
    `Not undone. Changed since: ${AMP} and ${BOARD} (R201 and R301 by chat “Two”). Undo that first`,
  );
});

it.each([
  ["units", "ecc83", "ecc83-pp.kicad_sch", "U1", "C1", ["U1"]],
  ["twin on a sheet that is used twice", "complex_hierarchy", BOARD, "R201", "R202", ["R201", "R301"]],
])("leaves a part of which others changed a piece as it is with its %s", async (_, name, file, part, other, stay) => {
  const scene = await stage({ watch: false, design: join(DEMOS, name), kicads: KICADS });
  const { hub, projectId } = scene;
  const values = (ref: string) => {
    const given = new RegExp(`"Reference" "${ref}".*?"Value" "([^"]*)"`, "gs");
    return Object.values(files(scene)).flatMap((text) => [...text.matchAll(given)].map(([, value]) => value));
  };
  const start = values(other);
  const one = await working(scene, "One");
  const ops = [part, other].map((target): SheetOp => ({ op: "set_fields", target, fields: { Value: "1" } }));
  const sheet = file === BOARD ? AMP : null;
  expect(await hub.editSchematic(projectId, { threadId: one.threadId, sheet, ops })).toMatchObject({ ok: true });
  const { to, after } = await one.stop();
  const first = new RegExp(`("Reference" "${part}".*?"Value" )"1"`, "s");
  writeFileSync(join(scene.root, file), text(scene, file).replace(first, '$1"2"'));
  const end = stay.map(values);
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true });
  expect(undone).toMatchObject({ ok: true, items: stay });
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
  const ops = ["R201", "R301", "R202"].map((ref) => ({ op: "move", ref, by: [0, -1], tracks: "leave" }) as const);
  expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  const { to, after } = await stop();
  const theirs = "(at 100 200)";
  writeFileSync(join(scene.root, BOARD), text(scene, BOARD).replace(places()[0]!, theirs));
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true });
  expect(undone).toMatchObject({ ok: true, items: ["R201"] });
  expect(places()).toEqual([theirs, ...start.slice(1)]);
});

it("tells all changes as back that the Undo of a restore brought back, but for those of which it left a part", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  let minute = Math.floor(Date.now() / 60_000);
  vi.useFakeTimers({ toFake: ["Date"] });
  const save = async (values: Record<string, string>) => {
    // Saves within two minutes are one change.
    minute += 3;
    vi.setSystemTime(minute * 60_000);
    vi.stubEnv("GIT_COMMITTER_DATE", `@${minute * 60} +0000`);
    let sheet = text(scene, "ecc83-pp.kicad_sch");
    for (const [ref, value] of Object.entries(values))
      sheet = sheet.replace(new RegExp(`("Reference" "${ref}".*?"Value" )"[^"]*"`, "s"), `$1"${value}"`);
    writeFileSync(join(scene.root, "ecc83-pp.kicad_sch"), sheet);
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
  };
  await save({ R1: "1", R2: "1", R3: "1" });
  const { commit } = await hub.createCheckpoint(projectId, "v1");
  await save({ R1: "2" });
  await save({ R2: "2" });
  await save({ R2: "3", R3: "3" });
  const undone = () => {
    const project = hub.state.projects[projectId]!;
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
  await expect(hub.restore(projectId, restored.before!, undo)).rejects.toMatchObject({ code: "partly" });
  expect(await hub.restore(projectId, restored.before!, { ...undo, partly: true })).toMatchObject({ items: ["R2"] });
  expect(undone()).toEqual([null, "partly", "partly", null]);

  // The rest is no more than that, also where somebody has made anew what the restore had done.
  await save({ R1: "1", R2: "1" });
  expect(await hub.restore(projectId, restored.before!, undo)).toMatchObject({ ok: true });
  const given = (ref: string) =>
    new RegExp(`"Reference" "${ref}".*?"Value" "([^"]*)"`, "s").exec(text(scene, "ecc83-pp.kicad_sch"))![1];
  expect(["R1", "R2", "R3"].map(given)).toEqual(["1", "3", "3"]);
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

it("leaves no part without the wires that the change had drawn to it", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const edit = async (threadId: string, ...ops: SheetOp[]) =>
    expect(await hub.editSchematic(projectId, { threadId, sheet: null, ops })).toMatchObject({ ok: true });
  const give = (target: string): SheetOp => ({ op: "set_fields", target, fields: { Value: "1" } });
  const moved: SheetOp[] = [
    { op: "move", target: "R3", at: [50.8, 50.8] },
    { op: "connect", net: "GND", pins: ["R3.2"] },
  ];
  await edit(one.threadId, ...moved, give("C1"));
  await edit(two.threadId, give("R3"));
  const [{ to, after }] = [await one.stop(), await two.stop()];
  await expect(hub.restore(projectId, to, { after, undo: true, partly: true })).rejects.toThrow(
    "Not undone. What came later is connected with this change: R3.2",
  );
});

it("names what has joined a net since the change renamed it, not the net's old pins", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const reply = async (name: string, ...ops: SheetOp[]) => {
    const chat = await working(scene, name);
    expect(await hub.editSchematic(projectId, { threadId: chat.threadId, sheet: null, ops })).toMatchObject({
      ok: true,
    });
    return chat.stop();
  };
  const place = (ref: string, y: number): SheetOp => ({
    op: "place",
    lib: "Device:R",
    value: "1K",
    at: [50.8, y],
    ref,
  });
  const connect = (net: string, ...pins: string[]): SheetOp => ({ op: "connect", net, pins });
  await reply("Draw", place("R8", 50.8), place("R9", 76.2), connect("LED", "R8.1", "R9.1"));
  const renamed = await reply(
    "Rename",
    ...["R8.1", "R9.1"].map((pin): SheetOp => ({ op: "disconnect", pin })),
    connect("STATUS", "R8.1", "R9.1"),
  );
  await reply("Go on", place("R10", 101.6), connect("STATUS", "R10.1"));
  await expect(hub.restore(projectId, renamed.to, { after: renamed.after, undo: true })).rejects.toThrow(
    /What came later is connected with this change: R10\.1$/,
  );
});

/** Two replies of one time, each of which went on with the other's part. */
async function entwined() {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const start = files(scene);
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const edit = async ({ threadId }: typeof one, ...ops: SheetOp[]) =>
    expect(await hub.editSchematic(projectId, { threadId, sheet: null, ops })).toMatchObject({ ok: true });
  const place = { op: "place", lib: "Device:R", value: "1K" } as const;
  await edit(one, { ...place, at: [50.8, 50.8], ref: "R8" }, { op: "connect", net: "MID", pins: ["R8.1"] });
  await edit(two, { ...place, at: [50.8, 76.2], ref: "R9" }, { op: "connect", net: "MID", pins: ["R9.1", "R8.2"] });
  await edit(one, { op: "set_fields", target: "R9", fields: { Value: "2K" } });
  const [first, second] = [await one.stop(), await two.stop()];

  const undo = ({ to, after }: typeof first, more = {}) => hub.restore(projectId, to, { after, undo: true, ...more });
  return { scene, start, first, second, undo };
}

it("takes two replies of one time back though each went on with the other's part, once the person accepts what that leaves", async () => {
  const { scene, start, first, second, undo } = await entwined();
  const connected = "Not undone. What came later is connected with this change: R8.2";
  await expect(undo(first)).rejects.toMatchObject({ code: "faults", message: connected });
  await expect(undo(second)).rejects.toMatchObject({
    code: "partly",
    message: "Not undone. Changed since: ecc83-pp.kicad_sch (R9 by chat “One”). Undo that first",
  });
  await expect(undo(second, { partly: true })).rejects.toMatchObject({
    code: "faults",
    message: `${connected} and R9.1`,
  });
  expect(await undo(first, { withFaults: true })).toMatchObject({ ok: true });
  expect(text(scene, "ecc83-pp.kicad_sch")).toContain('"R9"');
  expect(await undo(second)).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(start);
});

it("tells of no connection with a part that another Undo has taken away", async () => {
  const { scene, first, second, undo } = await entwined();
  expect(await undo(second, { partly: true, withFaults: true })).toMatchObject({ ok: true, items: ["R9"] });
  expect(await undo(first)).toMatchObject({ ok: true });
  expect(await undo(second)).toMatchObject({ ok: true });
  expect(text(scene, "ecc83-pp.kicad_sch")).not.toMatch(/"R[89]"|MID/);
});

it("takes replaced parts back in any order, and schematic and board together", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "interf_u"), kicads: KICADS });
  const { hub, projectId } = scene;
  const start = files(scene);
  const swap = async (request: PartSwapRequest) => {
    const swapped = await hub.swapPart(projectId, null, request, true);
    if (!swapped.ok) throw new Error(swapped.error);
    return { to: swapped.before!, after: swapped.after!, undo: true };
  };
  const first = await swap({ ref: "R1", value: "130K" });
  const replaced = await swap({ ref: "C2", symbol: "Device:C_Polarized", value: "56pF" });
  const second = await swap({ ref: "R1", value: "1K" });
  const redos: { to: string; after: string }[] = [];
  for (const { to, ...change } of [second, replaced, first]) {
    const undone = await hub.restore(projectId, to, change);
    if (!undone.ok) throw new Error();
    expect(undone.files).toHaveLength(2);
    redos.push({ to: undone.before!, after: undone.after! });
  }
  expect(files(scene)).toEqual(start);

  const [pcb, sch] = ["interf_u.kicad_pcb", "interf_u.kicad_sch"];
  const refuses = async (redo: number, why: string) => {
    const end = files(scene);
    const { to, after } = redos[redo]!;
    for (const partly of [false, true])
      await expect(hub.restore(projectId, to, { after, partly })).rejects.toMatchObject({
        code: "changed-since",
        message: `Not redone. Changed since: ${why}`,
      });
    expect(files(scene)).toEqual(end);
  };
  await refuses(0, `${pcb} and ${sch} (R1 by your Undo of R1)`);
  const valued = text(scene, sch).replace(/("Reference" "C2".*?"Value" )"[^"]*"/s, '$1"2"');
  writeFileSync(join(scene.root, sch), valued);
  await refuses(1, `${sch} (C2; file last changed by you)`);
});

it("brings a replaced part back on the board, too, where a try of the Undo that was cut off had taken it out there", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "interf_u"), kicads: KICADS });
  const { hub, projectId } = scene;
  const [pcb, sch] = ["interf_u.kicad_pcb", "interf_u.kicad_sch"];
  const start = files(scene);
  const request = { ref: "C2", footprint: "Capacitor_SMD:C_0805_2012Metric", value: "180pF" };
  const swapped = await hub.swapPart(projectId, null, request, true);
  if (!swapped.ok) throw new Error(swapped.error);
  const [to, after] = [swapped.before!, swapped.after!];
  const made = files(scene);
  const saved = (board: string) => board.replace(/("Reference" "R1".*?"Value" )"[^"]*"/s, '$1"7K"');
  writeFileSync(join(scene.root, pcb), saved(start[pcb]!));
  hub.commit({ type: "ChangeCutOff", projectId, before: after, files: [pcb], again: restoreKey({ to, undid: after }) });

  const undone = await hub.restore(projectId, to, { after, undo: true });
  if (!undone.ok) throw new Error("Not undone.");
  expect(files(scene)).toEqual({ ...start, [pcb]: saved(start[pcb]!) });
  const redone = await hub.restore(projectId, undone.before!, { after: undone.after! });
  expect(redone).toMatchObject({ ok: true, files: { length: 2 } });
  expect(text(scene, sch)).toBe(made[sch]);
  expect(compare("pcb", saved(made[pcb]!), text(scene, pcb))).toEqual([]);
});

it("tells that a replaced part differs on the board, where an Undo that was cut off had taken it out of the schematic alone", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "interf_u"), kicads: KICADS });
  const { hub, projectId } = scene;
  const sch = "interf_u.kicad_sch";
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  const start = text(scene, sch);
  const request = { ref: "C2", footprint: "Capacitor_SMD:C_0805_2012Metric", value: "180pF" };
  expect(await hub.swapPart(projectId, null, request, true)).toMatchObject({ ok: true });
  const ops: SheetOp[] = [{ op: "set_fields", target: "R1", fields: { Value: "7K" } }];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: null, ops })).toMatchObject({ ok: true });
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  writeFileSync(join(scene.root, sch), start.replace(/("Reference" "C2".*?"Value" )"[^"]*"/s, '$1"190pF"'));
  hub.commit({ type: "ChangeCutOff", projectId, before: after, files: [sch], again: restoreKey({ to, undid: after }) });

  const told = () => leftApart(hub.state.projects[projectId]!, hub.state.projects[projectId]!.restores.at(-1)!.after);
  const differs = [{ ref: "C2", how: expect.arrayContaining([expect.stringMatching(/^footprint: C_0805/)]) }];
  const undone = await hub.restore(projectId, to, { after, undo: true, partly: true });
  if (!undone.ok) throw new Error("Not undone.");
  expect(told()).toEqual(differs);
  const redo = { after: undone.after!, partly: true };
  expect(await hub.restore(projectId, undone.before!, redo)).toMatchObject({ ok: true });
  expect(told()).toEqual(differs);
});

it("takes back a part that the person replaced, and not what was saved while that was at work", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  saveMeanwhile(scene, AMP);
  const swapped = await hub.swapPart(projectId, null, { ref: "R201", value: "1" }, true);
  if (!swapped.ok) throw new Error(swapped.error);
  expect(await hub.restore(projectId, swapped.before!, { after: swapped.after!, undo: true })).toMatchObject({
    ok: true,
  });
  expect(files(scene)).toEqual({ ...start, [AMP]: `${start[AMP]}\n` });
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
    expect(undone).toMatchObject({ ok: true, left: [BOARD] });
    expect(files(scene)).toEqual({ ...start, [BOARD]: end[BOARD] });
  },
);

it("tells the person's save before an agent's hand edit from that edit", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "complex_hierarchy") });
  const { hub, projectId } = scene;
  const one = await working(scene, "One", { run: `sleep 0` });
  save(scene, AMP);
  const payload = { tool_name: "Write", tool_input: { file_path: AMP }, tool_use_id: "by-hand" };
  expect(await hub.beforeTool(one.threadId, payload)).toBeNull();
  draw(scene, AMP);
  await hub.toolHook(one.threadId, payload);
  const { to, after } = await one.stop();
  await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow("Also changed by you");
  const { steps } = scene.thread(one.threadId);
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
  unaskedCall(hub, threadId, { callId: "by-hand", tool: "Edit", kind: "edit", input: {}, paths: [AMP] });
  draw(scene, AMP);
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
  await eventually(() => {
    press(editor, "esc", "^q");
    expect(editor.exitCode).toBe(0);
  }, 500);
  await hub.exclusive(projectId, () => tellFound(hub, projectId));
  expect(hub.state.projects[projectId]).not.toHaveProperty("outside");
  const seen = text(scene, PRO);
  expect(seen).not.toBe(start[PRO]!.replace('"track_width": 0.6,', '"track_width": 0.8,'));
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true, files: [{ path: PRO }] });
  expect(text(scene, PRO)).toBe(seen.replace('"track_width": 0.8,', '"track_width": 0.6,'));
});

it("tells where an Undo or Redo leaves board and schematic apart, as KiCad finds it, until that is over", async () => {
  const scene = await demo();
  const { hub, projectId, root } = scene;
  const { design } = await hub.design(projectId);
  const found = async () => {
    const { findings } = await runChecks(root, design, KICAD);
    const unlike = findings.filter(({ source, description }) => source === "parity" && /net|Value/.test(description));
    return unlike.map(({ items }) => /[CR]\d+$/.exec(items[0]!.description)![0]).sort();
  };
  const apart = () => hub.state.projects[projectId]!.apart?.map(({ parts }) => parts.map(({ ref }) => ref).sort());
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  writeFileSync(join(root, AMP), text(scene, AMP).replace('"Value" "22K"', '"Value" "9K9"'));
  const ops: SheetOp[] = [{ op: "disconnect", pin: "C203.1" }];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: AMP, ops })).toMatchObject({ ok: true });
  const { commit: after } = await hub.createCheckpoint(projectId, "");

  const undone = await hub.restore(projectId, to, { after, undo: true });
  expect([apart(), await found()]).toEqual([undefined, []]);
  if (!undone.ok) throw new Error();
  const redone = await hub.restore(projectId, undone.before!, { after: undone.after! });
  expect(apart()).toEqual([["C203", "C303", "R203", "R303"]]);
  expect(await found()).toEqual(apart()![0]);
  if (!redone.ok) throw new Error();
  const amp = text(scene, AMP);
  writeFileSync(join(root, AMP), amp.replace('"Value" "15nF"', '"Value" "22nF"'));
  expect(text(scene, AMP)).not.toBe(amp);
  const left = async (isSavedSince: boolean) =>
    (await partsLeftApart(hub, projectId, { ...redone, isSavedSince })).map(({ ref }) => ref).sort();
  expect(await left(true)).toEqual(apart()![0]);
  expect((await left(false)).length).toBeGreaterThan(4);
  writeFileSync(join(root, AMP), amp);
  const kicad = vi.spyOn(hub.kicads, "current").mockResolvedValue(null);
  await hub.exclusive(projectId, () => followApart(hub, projectId));
  kicad.mockRestore();
  expect(apart(), "without KiCad nobody can tell").toEqual([["C203", "C303", "R203", "R303"]]);

  // The person gives one part on the board the schematic's value, and its twin one of its own.
  const given = (board: string, ref: string, value: string) =>
    board.replace(new RegExp(`("Reference" "${ref}".*?"Value" )"22K"`, "s"), `$1"${value}"`);
  writeFileSync(join(root, BOARD), given(given(text(scene, BOARD), "R203", "9K9"), "R303", "8K8"));
  await hub.exclusive(projectId, () => followApart(hub, projectId));
  expect(apart()).toEqual([["C203", "C303"]]);
  await hub.restore(projectId, to, { after, undo: true });
  await hub.exclusive(projectId, () => followApart(hub, projectId));
  const how = ["Value: 8K8 on the board, 22K in the schematic"];
  expect(hub.state.projects[projectId]!.apart, "the board follows where it was in step").toMatchObject([
    { parts: [{ ref: "R303", how }] },
  ]);
  expect(await found()).toEqual(apart()![0]);

  const { threadId } = await working(scene, "One");
  const edited = await hub.editSchematic(projectId, { threadId, sheet: AMP, ops });
  if (!edited.ok) throw new Error(edited.error);
  expect(await hub.editPcb(projectId, { threadId, ops: [{ op: "sync" }], apply: true })).toMatchObject({ ok: true });
  const own = await hub.restoreOwn(threadId, edited.saved!);
  expect(own.ok && own.facts.at(-1)).toMatch(/^Board and schematic now differ in C203 \(net of pad 1: .* on the board/);
});

it("brings connections back where KiCad has tidied the sheet up meanwhile, as it does at every save", async () => {
  const scene = await demo();
  const { hub, projectId, root } = scene;
  const { commit: to } = await hub.createCheckpoint(projectId, "");
  const ops: SheetOp[] = [{ op: "disconnect", pin: "C203.1" }];
  expect(await hub.editSchematic(projectId, { threadId: null, sheet: AMP, ops })).toMatchObject({ ok: true });
  const { commit: after } = await hub.createCheckpoint(projectId, "");
  const junctions = () => text(scene, AMP).split("(junction").length;
  const drawn = junctions();
  const editor = await openEditor("eeschema", join(root, ROOT));
  while (junctions() === drawn) press(editor, "@800,600", "click", "q", "click", "esc", "esc", "^s");
  editor.kill("SIGKILL");
  const undone = await hub.restore(projectId, to, { after, undo: true, force: true });
  expect(undone).toMatchObject({ ok: true, files: [{ path: AMP }] });
});

it("takes back what a command of the agent's wrote, whichever program it was", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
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
    save(scene, ROOT);
    const { threadId, turnId, to, after } = await one.stop();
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
    if (how === "long command") vi.spyOn(Date, "now").mockImplementation(() => now() - 90_000);
    expect(await hub.beforeTool(one.threadId, payload)).toBeNull();
    vi.restoreAllMocks();
    if (opened === "while") open();
    save(scene, file);
    // Each look at what KiCad has open asks twice at most: one that began since has ended.
    const since = asked;
    if (opened === "while") await eventually(() => expect(asked).toBeGreaterThan(since + 4));
    if (how === "slow edit") await wait(1100);
    rmSync(join(scene.root, `~${ROOT}.lck`), { force: true });
    await hub.toolHook(one.threadId, payload);
    const { to, after } = await one.stop();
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
    await hub.editSchematic(projectId, { threadId: one.threadId, sheet: AMP, ops: wire(12.7) });
    const call = { tool_name: "Bash", tool_input: { command: `./check.sh ${ROOT}` }, tool_use_id: "check" };
    await hub.beforeTool(one.threadId, call);
    if (who === "Two") await hub.editSchematic(projectId, { threadId: two.threadId, sheet: null, ops: wire(12.7) });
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
    expect(undone).toMatchObject({ ok: true, ...(who !== "Two" && { left: [ROOT], unsure: [ROOT] }) });
    expect(files(scene)).toEqual({ ...start, [ROOT]: theirs });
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
  write(ROOT, text(scene, ROOT).replace(`"${AMP}"`, `"${amp2}"`));
  replace(AMP, '"C302"', '"C?"');
  const versions = [await version()];
  replace(AMP, '"C?"', '"C302"');
  for (const ref of ["C301", "U301"]) replace(AMP, `"${ref}"`, `"${ref[0]}901"`);
  versions.push(await version());
  write(library, text(scene, "complex_hierarchy.kicad_sym"));
  versions.push(await version());
  replace(TABLE, "(version 7)", `(version 7) (lib (name "own")(type "KiCad")(uri "\${KIPRJMOD}/${library}"))`);
  versions.push(await version());
  const undo = (change: number) =>
    hub.restore(projectId, versions[change]!, { after: versions[change + 1], undo: true });

  // U201 and U301 have two units each
  for (const [file, theirs, taken] of [
    [ROOT, "C101", "C301"],
    [amp2, "U201", "U301"],
  ] as const) {
    replace(file, `"${theirs}"`, `"${taken}"`);
    await expect(undo(0)).rejects.toThrow(`Not undone. ${taken} would be used twice`);
    replace(file, `"${taken}"`, `"${theirs}"`);
  }
  replace(ROOT, "complex_hierarchy:ICL7660", "own:ICL7660");
  for (const change of [1, 2]) await expect(undo(change)).rejects.toThrow(/^Not undone. U10\d still uses own:ICL7660$/);
  replace(ROOT, "own:", "complex_hierarchy:");
  replace(ROOT, '"C102"', '"C?"');
  save(scene, ROOT);
  for (const change of [0, 2, 1]) expect(await undo(change)).toMatchObject({ ok: true, files: { length: 1 } });
  expect(existsSync(join(scene.root, library))).toBe(false);

  const start = await version();
  write("new.kicad_sch", text(scene, AMP));
  const after = await version();
  replace(ROOT, amp2, "new.kicad_sch");
  await expect(hub.restore(projectId, start, { after, undo: true })).rejects.toThrow(
    "Not undone. The schematic still uses new.kicad_sch",
  );
});

it("names the chat that has put a part where copper would come back, also while the reply went on", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  for (const [{ threadId }, op] of [
    [one, { op: "remove_copper", net: "Net-(U1A-G)" }],
    [two, { op: "move", ref: "P4", by: [0, 1], tracks: "remove" }],
    [one, { op: "lock", refs: ["C1"] }],
  ] as const)
    expect(await hub.editPcb(projectId, { threadId, ops: [op], apply: true })).toMatchObject({ ok: true });
  const [{ to, after }] = [await one.stop(), await two.stop()];
  await expect(hub.restore(projectId, to, { after, undo: true })).rejects.toThrow(
    /^Not undone\. ecc83-pp\.kicad_pcb would have .*\. Undoing the change of P4 by chat “Two” may help$/,
  );
});

it("takes back two replies of one time, the first of which went on with what the other had carried onto the board", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  const drawn = () => [text(scene, sch), text(scene, pcb).replace(/\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g, "")];
  const start = drawn();
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const draw = async (threadId: string, ...ops: object[]) =>
    expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  const footprint = "Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P10.16mm_Horizontal";
  const inSeries: SheetOp[] = [
    { op: "place", lib: "Device:R", at: [50.8, 50.8], ref: "R9", value: "1K", footprint },
    { op: "disconnect", pin: "U1.7" },
    { op: "connect", net: "GRID", pins: ["U1.7", "R9.1"] },
    { op: "connect", net: "IN", pins: ["R1.1", "R9.2"] },
  ];
  const edit = { threadId: one.threadId, sheet: null, ops: inSeries };
  expect(await hub.editSchematic(projectId, edit)).toMatchObject({ ok: true });
  await draw(two.threadId, { op: "move", ref: "P4", by: [0, -1], tracks: "remove" }, { op: "sync" });
  // Its tracks short the two nets now.
  await draw(one.threadId, { op: "remove_copper", net: "Net-(U1A-G)" });
  await draw(one.threadId, { op: "place", ref: "R9", at: [155.5, 128] }, { op: "route_step", nets: ["/GRID", "/IN"] });
  const [first, second] = [await one.stop(), await two.stop()];
  const end = drawn();

  const undo = ({ to, after }: typeof first) => hub.restore(projectId, to, { after, undo: true });
  await expect(undo(second)).rejects.toThrow(`Not undone. Changed since: ${pcb} (R9 by chat “One”). Undo that first`);
  const undone = [await undo(first), await undo(second)];
  expect(undone).toMatchObject([{ ok: true, stranded: ["R9"] }, { ok: true }]);
  expect(drawn()).toEqual(start);
  for (const redo of undone.reverse())
    if (redo.ok) expect(await hub.restore(projectId, redo.before!, { after: redo.after! })).toMatchObject({ ok: true });
  expect(drawn()).toEqual(end);
});

it("takes back what a reply has drawn also where another chat's sync has carried that onto the board", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  const drawn = () => [text(scene, sch), text(scene, pcb).replace(/\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g, "")];
  const start = drawn();
  const values = { run: `sed -i 's/"Value" "1.5K"/"Value" "7K7"/; s/"Value" "100K"/"Value" "9K9"/' ${sch}` };
  const [one, two] = [await working(scene, "One", values), await working(scene, "Two")];
  const draw = async ({ threadId }: typeof one, ...ops: object[]) =>
    expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  const edit = async (...ops: SheetOp[]) =>
    expect(await hub.editSchematic(projectId, { threadId: one.threadId, sheet: null, ops })).toMatchObject({
      ok: true,
    });
  const footprint = "Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P10.16mm_Horizontal";
  await draw(two, { op: "sync" });
  await edit(
    { op: "place", lib: "Device:R", at: [50.8, 50.8], ref: "R9", value: "1K", footprint },
    { op: "connect", net: "IN", pins: ["R9.2", "R1.1"] },
  );
  await draw(one, { op: "sync" });
  // Its new part is on the board by now, and the rest comes there by the other chat.
  await edit({ op: "disconnect", pin: "R9.2" }, { op: "connect", net: "OUT", pins: ["R9.2"] });
  await edit({ op: "disconnect", pin: "C1.1" });
  await draw(two, { op: "sync" }, { op: "move", ref: "P4", by: [0, -1], tracks: "remove" });
  const [first, second] = [await one.stop(), await two.stop()];
  const end = drawn();

  const undo = ({ to, after }: typeof first) => hub.restore(projectId, to, { after, undo: true });
  const undone = [await undo(first), await undo(second)];
  expect(undone).toMatchObject([{ ok: true }, { ok: true }]);
  expect(hub.state.projects[projectId]!.apart).toBeUndefined();
  expect(drawn()).toEqual(start);
  for (const redo of undone.reverse())
    if (redo.ok) expect(await hub.restore(projectId, redo.before!, { after: redo.after! })).toMatchObject({ ok: true });
  // KiCad 9 numbers the nets in the order in which they came.
  const named = (texts: string[]) =>
    texts.map((each) => each.replace(/\n\t\(net \d+ .*/g, "").replace(/\(net \d+/g, ""));
  expect(named(drawn())).toEqual(named(end));

  // The values stay on the board as long as the schematic has them.
  expect(await undo(second)).toMatchObject({ ok: true });
  expect(text(scene, pcb)).toContain('"Value" "7K7"');
  expect(await undo(first)).toMatchObject({ ok: true });
  expect(named(drawn())).toEqual(named(start));
});

it("has the board follow the schematic back also where the person's save passes for all that a reply did there", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  const one = await working(scene, "One", { run: `sed -i 's/"Value" "1.5K"/"Value" "7K7"/' ${sch}` });
  const ops: SheetOp[] = [{ op: "disconnect", pin: "C1.1" }];
  expect(await hub.editSchematic(projectId, { threadId: one.threadId, ops })).toMatchObject({ ok: true });
  const start = text(scene, pcb);
  vi.spyOn(hub.writers, "others").mockResolvedValueOnce([{ path: pcb, by: null }]);
  const synced = await hub.editPcb(projectId, { threadId: one.threadId, ops: [{ op: "sync" }], apply: true });
  expect(synced).toMatchObject({ ok: true });
  expect(text(scene, pcb)).toContain('"unconnected-(C1-Pad1)"');
  const { threadId, turnId, to, after } = await one.stop();
  expect(filesOfTurn(scene.thread(threadId), turnId)).toEqual([sch]);
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true, files: { length: 2 } });
  const unfilled = (board: string) => board.replace(/\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g, "");
  expect(unfilled(text(scene, pcb))).toBe(unfilled(start));
});

it("takes a reply back to whose part another led tracks, once the person accepts that these end loose", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const drawn = () =>
    ["sch", "pcb"].map((kind) =>
      text(scene, `ecc83-pp.kicad_${kind}`).replace(/\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g, ""),
    );
  const start = drawn();
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const draw = async ({ threadId }: typeof one, ...ops: object[]) =>
    expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  const footprint = "Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P10.16mm_Horizontal";
  const ops: SheetOp[] = [
    { op: "place", lib: "Device:R", at: [50.8, 50.8], ref: "R9", value: "1K", footprint },
    { op: "disconnect", pin: "U1.7" },
    { op: "connect", net: "GRID", pins: ["U1.7", "R9.1"] },
    { op: "connect", net: "IN", pins: ["R1.1", "R9.2"] },
  ];
  expect(await hub.editSchematic(projectId, { threadId: two.threadId, sheet: null, ops })).toMatchObject({ ok: true });
  await draw(one, { op: "sync" });
  await draw(two, { op: "remove_copper", net: "Net-(U1A-G)" });
  await draw(two, { op: "place", ref: "R9", at: [155.5, 128] });
  await draw(one, { op: "route_step", nets: ["/GRID", "/IN"] });
  const [first, second] = [await one.stop(), await two.stop()];
  const end = drawn();

  const undo = ({ to, after }: typeof first, withFaults = false) =>
    hub.restore(projectId, to, { after, undo: true, withFaults });
  await expect(undo(second)).rejects.toMatchObject({
    code: "faults",
    message: expect.stringMatching(/ would have .*unconnected end: Track \[\/IN\].* by chat “One” may help$/),
  });
  expect(drawn()).toEqual(end);
  const undone = [await undo(second, true), await undo(first)];
  expect(drawn()).toEqual(start);
  for (const redo of undone.reverse())
    if (redo.ok)
      expect(await hub.restore(projectId, redo.before!, { after: redo.after!, withFaults: true })).toMatchObject({
        ok: true,
      });
  expect(drawn()).toEqual(end);
});

it("takes two replies of one time back, each of which moved a part again that the other had moved", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const drawn = () => text(scene, "ecc83-pp.kicad_pcb").replace(/\n\t\t\(filled_polygon[\s\S]*?\n\t\t\)/g, "");
  const start = drawn();
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  for (const [{ threadId }, ...refs] of [
    [one, "P4", "C1"] as const,
    [two, "P4", "R3"] as const,
    [one, "R3"] as const,
  ]) {
    const ops = refs.map((ref) => ({ op: "move", ref, by: [0, 1], tracks: "leave" }) as const);
    expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  }
  const [first, second] = [await one.stop(), await two.stop()];
  const undo = ({ to, after }: typeof first, more = {}) => hub.restore(projectId, to, { after, undo: true, ...more });
  await expect(undo(first)).rejects.toMatchObject({ code: "partly" });
  await expect(undo(second)).rejects.toMatchObject({ code: "partly" });
  expect(await undo(second, { partly: true, withFaults: true })).toMatchObject({ ok: true, items: ["R3"] });
  expect(await undo(first, { withFaults: true })).toMatchObject({ ok: true });
  expect(await undo(second, { withFaults: true })).not.toHaveProperty("items");
  expect(drawn()).toBe(start);
  const { threadId, turnId } = second;
  const { at } = scene.thread(threadId).items.findLast(({ kind }) => kind === "turn-end")!;
  const place = turnPlace(hub.state.projects[projectId]!, scene.thread(threadId), turnId, at);
  expect(place).toEqual({ place: "undone", redo: expect.anything() });
});

it("takes back all of a reply once nothing is in the way any more, though its first Undo had left some of it", async () => {
  const scene = await stage({ watch: false, design: join(DEMOS, "ecc83"), kicads: KICADS });
  const { hub, projectId } = scene;
  const [sch, pcb] = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pcb"];
  // The person's value, which a sync carries onto the board, is no part of the reply.
  writeFileSync(join(scene.root, sch), text(scene, sch).replace(/("Reference" "C1".*?"Value" )"[^"]*"/s, '$1"9uF"'));
  const value = () => /"Reference" "C1".*?"Value" "([^"]*)"/s.exec(text(scene, pcb))![1];
  // Two chats may do all of it within the same of git's whole seconds.
  for (const name of ["GIT_AUTHOR_DATE", "GIT_COMMITTER_DATE"]) vi.stubEnv(name, "@1798488000 +0000");
  const [one, two] = [await working(scene, "One"), await working(scene, "Two")];
  const draw = async (threadId: string, ...ops: object[]) =>
    expect(await hub.editPcb(projectId, { threadId, ops, apply: true })).toMatchObject({ ok: true });
  const footprint = "Resistor_THT:R_Axial_DIN0207_L6.3mm_D2.5mm_P10.16mm_Horizontal";
  const ops: SheetOp[] = [{ op: "place", lib: "Device:R", at: [50.8, 50.8], ref: "R9", value: "1K", footprint }];
  expect(await hub.editSchematic(projectId, { threadId: one.threadId, sheet: null, ops })).toMatchObject({ ok: true });
  await draw(two.threadId, { op: "sync" }, { op: "move", ref: "P4", by: [0, -1], tracks: "remove" });
  await draw(one.threadId, { op: "move", ref: "R9", by: [0, 5] });
  const [first, second] = [await one.stop(), await two.stop()];
  vi.unstubAllEnvs();

  const undo = async ({ to, after }: { to: string; after: string }, partly = false) => {
    const undone = await hub.restore(projectId, to, { after, undo: true, ...(partly && { partly }) });
    if (!undone.ok) throw new Error("Not undone.");
    return undone;
  };
  const part = await undo(second, true);
  expect(part).toMatchObject({ items: ["R9"] });
  await expect(undo(second, true), "what is left has to wait").rejects.toThrow(
    /Changed since: .* \(R9 by chat “One”\)/,
  );
  expect(value()).toBe("9uF");
  const redone = await hub.restore(projectId, part.before!, { after: part.after! });
  if (!redone.ok) throw new Error("Not redone.");
  expect(await undo(first)).toMatchObject({ stranded: ["R9"] });
  await undo({ to: redone.before!, after: redone.after! });
  expect(value()).toBe("9uF");
  expect(text(scene, pcb)).not.toContain('"R9"');
  const { threadId, turnId } = second;
  const { at } = scene.thread(threadId).items.findLast(({ kind }) => kind === "turn-end")!;
  const place = turnPlace(hub.state.projects[projectId]!, scene.thread(threadId), turnId, at);
  expect(place).toEqual({ place: "undone", redo: expect.anything() });
});
