// The person renames the design's files. What was done before is still there, under the new names, and is undone there.

import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { extname, join } from "node:path";
import { recordTold } from "@gavrovesk/hub/hub/outside";
import { turnPlace } from "@gavrovesk/protocol/documents";
import { expect, it } from "vitest";
import { refusal, type Stage } from "./stage.js";
import { AMP, BOARD, demo, FILLS, files, PRO, R9, ROOT, SET, text, wire, working } from "./undoing.js";

/**
 * This shares no stem with "radio", so the sheet's new name can't be worked out from the name of
 * the design. It also has a space in it.
 */
const SHEET = "power stage.kicad_sch";

/** A sheet once KiCad has saved it in the renamed design. */
const asSaved = (sheet: string) =>
  sheet.replaceAll(`"${AMP}"`, `"${SHEET}"`).replaceAll('(project "complex_hierarchy"', '(project "radio"');

/** All of the design is called radio, and the sheet below it has another name, too. */
function rename({ root }: Stage): void {
  // The extension is kept, so each file keeps its kind. Only the schematics are rewritten below;
  // the board and the project file move with their bytes unchanged.
  for (const name of [ROOT, BOARD, PRO]) renameSync(join(root, name), join(root, `radio${extname(name)}`));
  renameSync(join(root, AMP), join(root, SHEET));
  // The root names its sheet by file, and the schematics carry the project's name, so a move alone
  // would leave them pointing at the old names.
  for (const file of [SHEET, "radio.kicad_sch"].map((name) => join(root, name)))
    writeFileSync(file, asSaved(readFileSync(file, "utf8")));
}

it("undoes and redoes a reply from before the files were renamed, and leaves what was done since", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  const start = files(scene);
  const one = await working(scene, "One", SET);
  await one.edit(ROOT, ...wire(12.7), R9);
  await one.edit(AMP, ...wire(12.7));
  await one.draw({ op: "remove_copper", net: "/12Vext" });
  const { to, after, threadId, turnId } = await one.stop();
  rename(scene);
  // This reply starts after the renaming, and its wire at 25.4 has to survive the undoing of the
  // first reply's wire at 12.7 in the same sheet.
  const two = await working(scene, "Two");
  await two.edit(SHEET, ...wire(25.4));
  await two.stop();
  const end = files(scene);
  // Whatever FILLS matches is cut from both sides before boards are compared, so a difference
  // there doesn't count.
  const bare = (text: string | undefined) => text?.replace(FILLS, "");

  const request = { after, undo: true, threadId };
  const undone = await hub.restore(projectId, to, request);
  if (!undone.ok) throw new Error();
  expect(undone.files.map(({ path }) => path).sort()).toEqual([
    SHEET,
    ...["pcb", "pro", "sch"].map((kind) => `radio.kicad_${kind}`),
  ]);
  const left = files(scene);
  // Matches one whole wire that starts at 12.7, 12.7. The lazy part ends at the first closing
  // bracket with a single tab, which is the wire's own, as those nested in it are indented deeper.
  const own = /\n\t\(wire\n\t\t\(pts\n\t\t\t\(xy 12\.7 12\.7\)[\s\S]*?\n\t\)/;
  expect(Object.keys(left)).toEqual(Object.keys(end));
  expect(left[SHEET]).toBe(end[SHEET]!.replace(own, ""));
  // The root goes back to its old content but not to its old names: the sheet and the project are
  // still called what they are called now.
  expect(left["radio.kicad_sch"]).toBe(asSaved(start[ROOT]!));
  expect(left["radio.kicad_pro"]).toBe(start[PRO]);
  expect(bare(left["radio.kicad_pcb"])).toBe(bare(start[BOARD]));

  // Redoing is a restore with the ends swapped: it goes to the state before the undo, starting
  // from the one the undo left.
  const redone = await hub.restore(projectId, undone.before!, { after: undone.after!, threadId });
  expect(redone).toMatchObject({ ok: true });
  expect(bare(files(scene)["radio.kicad_pcb"])).toBe(bare(end["radio.kicad_pcb"]));
  expect(files(scene)).toMatchObject({ [SHEET]: end[SHEET], "radio.kicad_sch": end["radio.kicad_sch"] });

  // The person moves one end of the first reply's wire, from 25.4 to 27.94, straight in the file.
  // The full undo is then refused, and goes through only when asked for in part.
  writeFileSync(join(scene.root, SHEET), text(scene, SHEET).replace("(xy 25.4 12.7)", "(xy 27.94 12.7)"));
  const message = expect.stringMatching(refusal(`Not undone. Changed since: ${SHEET} (wire by you, TIME)`));
  await expect(hub.restore(projectId, to, request)).rejects.toMatchObject({ code: "partly", message });
  expect(await hub.restore(projectId, to, { ...request, partly: true })).toMatchObject({ ok: true, items: ["wire"] });
  expect(text(scene, "radio.kicad_sch")).toBe(left["radio.kicad_sch"]);
  const { at } = scene.thread(threadId).items.at(-1)!;
  const place = turnPlace(hub.state.projects[projectId]!, scene.thread(threadId), turnId, at);
  expect(place).toMatchObject({ place: "undone", part: true });
});

it("takes a renaming back as a whole, or not at all", async () => {
  const scene = await demo();
  const { hub, projectId } = scene;
  await recordTold(hub, projectId);
  const start = files(scene);
  rename(scene);
  await recordTold(hub, projectId);
  // The range to undo is the newest outside entry, so it's read only after the second recordTold
  // has taken in the renaming.
  const { before, after } = hub.state.projects[projectId]!.outside!.at(-1)!;
  const undo = () => hub.restore(projectId, before, { after: after!, undo: true });
  const renamed = files(scene);
  // Puts a 1 before the first coordinate only, so that 12.7 would become 112.7. One changed number
  // in one renamed file is enough to refuse the whole undo.
  writeFileSync(join(scene.root, SHEET), text(scene, SHEET).replace("(xy ", "(xy 1"));
  await expect(undo()).rejects.toMatchObject({ code: "changed-since" });
  writeFileSync(join(scene.root, SHEET), renamed[SHEET]!);
  expect(await undo()).toMatchObject({ ok: true });
  expect(files(scene)).toEqual(start);
});

it("undoes a reply in the sheet that the design has now, though the file of the old name is still there", async () => {
  const scene = await demo();
  const { hub, projectId, root } = scene;
  const start = text(scene, AMP);
  const one = await working(scene, "One");
  await one.edit(AMP, ...wire(12.7));
  const { to, after } = await one.stop();
  const made = text(scene, AMP);
  writeFileSync(join(root, SHEET), made);
  // Only the root's reference decides which sheet is in the design; both files exist with the same
  // text. The history of the old name is then read under the new one.
  writeFileSync(join(root, ROOT), text(scene, ROOT).replaceAll(`"${AMP}"`, `"${SHEET}"`));
  expect(String(await hub.readFile(projectId, SHEET, to))).toBe(start);
  expect(await hub.restore(projectId, to, { after, undo: true })).toMatchObject({ ok: true, files: [{ path: SHEET }] });
  expect([text(scene, SHEET), text(scene, AMP)]).toEqual([start, made]);
});
