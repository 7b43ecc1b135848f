/*
 * Asks a hub with `KICADS` about a design's parts, names, faults and 3D models, and edits boards
 * through it. Each test stages its own copy of the ecc83 demo through `scene`, so it may rewrite
 * or rename the files under `root`. Most take the file names from `hub.design`, change a file on
 * disk or by `hub.editPcb`, and compare the hub's next answer with that change.
 */
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { extname, join } from "node:path";
import { prebuild3d } from "@gavrovesk/hub/hub/services";
import { BoardFile } from "@gavrovesk/kicad/board";
import { expect, it, vi } from "vitest";
import { DEMOS, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { eventually } from "../../../../testing/wait.js";
import { stage } from "./stage.js";

/**
 * `prebuild3d: true` wins over the stage's own false, since a stage spreads the scene's options
 * last.
 */
const scene = async () =>
  stage({
    watch: false,
    design: join(DEMOS, "ecc83"),
    kicads: KICADS,
    cacheDir: scratch("models"),
    prebuild3d: true,
  });

it("finds a part that the schematic keeps off the board where somebody names it", async () => {
  const { hub, projectId, root } = await scene();
  const { sch } = (await hub.design(projectId)).design;
  const text = readFileSync(join(root, sch!), "utf8");
  // A symbol's `on_board` stands before its properties, so the last one ahead of C2's reference is
  // C2's own. The change is cut in by index because a plain replace would hit the first symbol of
  // the sheet.
  const own = text.lastIndexOf("(on_board yes)", text.indexOf('(property "Reference" "C2"'));
  writeFileSync(join(root, sch!), `${text.slice(0, own)}(on_board no)${text.slice(own + "(on_board yes)".length)}`);
  const refs = async (named: string[]) => (await hub.designParts(projectId, named))!.map(({ ref }) => ref);
  expect(await refs(["C1"])).not.toContain("C2");
  expect(await refs(["C1", "C2"])).toContain("C2");
});

it("names every part and net of the design", async () => {
  const { hub, projectId } = await scene();
  const names = await hub.designNames(projectId);
  for (const name of ["U1", "GND", "Net-(U1A-G)"]) expect(names).toContain(name);
  expect((await hub.designParts(projectId))?.map(({ ref }) => ref)).toContain("U1");
  const without = await stage({ watch: false });
  const none = [without.hub.designNames(without.projectId), without.hub.designParts(without.projectId)];
  expect(await Promise.all(none)).toEqual([null, null]);
  await expect(without.hub.netlists().get(without.root, "amp.kicad_sch")).rejects.toMatchObject({
    code: "no-kicad",
    message: expect.stringMatching(/^kicad-cli not found\./),
  });
});

it("gives the person every right after a Plan chat's tools used everything first", async () => {
  const { hub, root, projectId } = await scene();
  const { design } = await hub.design(projectId);
  const plan = hub.createThread(projectId, { mode: "plan" });
  // The first use of these services on a fresh hub happens inside the Plan chat; the person's edit
  // below, with `threadId: null`, must still be applied.
  await hub.asChat(plan, async () => {
    expect(await hub.designNames(projectId)).toContain("U1");
    expect(await hub.walk().facts(projectId)).toMatchObject({ problems: [] });
    expect(await hub.plots().info(await hub.kicad(), root, design, "schematic")).not.toBeNull();
    expect(await hub.fits(projectId, { root, file: design.pcb! }, "C2")).toBeDefined();
  });
  expect(
    await hub.editPcb(projectId, { threadId: null, ops: [{ op: "lock", refs: ["C2"] }], apply: true }),
  ).toMatchObject({ applied: true });
  expect((await (await hub.inspector()).inspect(root, design, "C2"))?.board?.locked).toBe(true);
});

it("tells an agent of the faults that its own board edit makes, not of those that KiCad saved as it began", async () => {
  const { hub, root, projectId } = await scene();
  const { design } = await hub.design(projectId);
  const walk = hub.walk();
  // Bound before the spy takes its place: called through `walk.survey`, the real survey could not
  // be reached from inside the spy.
  const survey = walk.survey.bind(walk);
  vi.spyOn(walk, "survey").mockImplementationOnce(async (...asked) => {
    const read = await survey(...asked);
    const text = readFileSync(join(root, design.pcb!), "utf8");
    const { node, at } = new BoardFile(design.pcb!, text).footprint("R3")!;
    // The first match after the footprint's start is its own position. Only x moves, say from 100
    // to 103.175, which lays R3 over C2 after the survey has read the board.
    const ontoC2 = text.slice(node.start).replace(`(at ${at[0]}`, `(at ${at[0] + 3.175}`);
    writeFileSync(join(root, design.pcb!), text.slice(0, node.start) + ontoC2);
    return read;
  });
  const threadId = hub.createThread(projectId, { mode: "direct" });
  const ops = [{ op: "move", ref: "P1", by: [0, 0.01], tracks: "leave" }];
  const edited = await hub.editPcb(projectId, { threadId, ops, apply: true });
  // `\1` demands the same count on both sides, such as 3→3: the overlap is not charged to the
  // chat, though the facts below list it.
  expect(edited).toMatchObject({ applied: true, facts: [expect.stringMatching(/^DRC errors (\d+)→\1$/), "Opens 0→0"] });
  expect((await walk.facts(projectId)).checks!.findings.map(({ type }) => type)).toContain("courtyards_overlap");
});

it("makes the 3D model of the board as it is, and as a version recorded it", async () => {
  const { hub, root, projectId } = await scene();
  const { design } = await hub.design(projectId);
  const board = join(root, design.pcb!);
  const version = await hub.history(projectId).capture({ kind: "projects", id: projectId }, null);
  const model = await hub.boardGlb(projectId, null, "shell");
  expect(readFileSync(model).subarray(0, 4).toString()).toBe("glTF");
  // With the board's text and name both changed on disk, the model can only match the recorded
  // version; the equal path shows that the file made above answers again.
  writeFileSync(board, "(kicad_pcb)");
  for (const name of Object.values(design)) renameSync(join(root, name!), join(root, `amp${extname(name!)}`));
  expect(await hub.boardGlb(projectId, version!.commit, "shell")).toBe(model);
  await expect(hub.boardGlb(projectId, version!.commit.toUpperCase())).rejects.toThrow("Invalid version ID.");
});

it("makes the models ahead once for a burst of saves", async () => {
  const { hub, projectId } = await scene();
  const ahead = vi.spyOn(hub.glb(), "ahead").mockResolvedValue();
  prebuild3d(hub, projectId, 0);
  prebuild3d(hub, projectId, 0);
  // The whole list of calls is compared, so one call for each save would not match.
  await eventually(() => expect(ahead.mock.calls).toEqual([[expect.stringMatching(/\.kicad_pcb$/)]]));
});
