// Whose the files in the panel's folder are, and that nobody's work is lost there.

import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fabOf } from "@gavrovesk/hub/fab/registry";
import { veskFinding } from "@gavrovesk/hub/fab/rules";
import { fabThread } from "@gavrovesk/hub/fab/thread";
import { sha256 } from "@gavrovesk/hub/files";
import type { BoardReading } from "@gavrovesk/hub/panel/reading";
import { isEdited, saveBuild } from "@gavrovesk/hub/panel/save";
import { defaultSettings, readPanelFile, writePanelFile } from "@gavrovesk/hub/panel/settings";
import type { PanelBuild, SavedPanel } from "@gavrovesk/protocol/wire/panel";
import { expect, test, vi } from "vitest";
import { filesBelow, scratch } from "../../../../testing/kicad.js";

/**
 * Saves a small made-up build into a scratch design's panel folder, changes the saved files by
 * hand, and checks what `saveBuild` and `isEdited` make of it. `panels` sets up both folders and
 * hands out `save` and `trashed`, which work on them. Each save gives back a record of what it
 * wrote, and the next save takes that record as `last`, so the steps within a test depend on their
 * order. The trash is never emptied between steps.
 */
const APART = veskFinding("F-outline", "built", "error", "The panel’s outline makes 2 pieces.");

function panels() {
  const [root, cacheDir] = [scratch("design"), scratch("builds")];
  const board = {
    root,
    design: { pro: "amp.kicad_pro", pcb: "amp.kicad_pcb" },
    src: { pcb: "amp.kicad_pcb", sha: "S" },
  };
  mkdirSync(join(cacheDir, "B"));
  writeFileSync(join(cacheDir, "B/panel.kicad_pcb"), "(kicad_pcb)");
  writeFileSync(join(cacheDir, "B/panel.kicad_pro"), "{}");
  // The same build "B" is saved every time, so results differ only by `last`, `name`, `overwrite`
  // and what lies in the folder. With `name` null the files are called after the design:
  // amp-panel.
  const save = (last: SavedPanel | null, { name = null as string | null, overwrite = false } = {}) => {
    const files = { pcb: "panel.kicad_pcb", pro: "panel.kicad_pro" };
    const settings = { ...defaultSettings(null, fabOf()), name };
    const build = { id: "B", ok: true, sourceSha: "S", findings: [APART], settings, summary: null, files };
    const openInKicad = async () => [];
    const by = { kind: "person" } as const;
    return saveBuild([build as unknown as PanelBuild], {
      board: board as BoardReading,
      cacheDir,
      by,
      last,
      force: true,
      overwrite,
      openInKicad,
    });
  };
  // Gives "name: content" for board and project files. A trashed .kicad_dru doesn't match the
  // pattern and so never shows up here.
  const trashed = () =>
    filesBelow(join(root, ".gavrovesk/trash"), "").flatMap((file) =>
      /kicad_p/.test(file) ? `${file.split("/").at(-1)}: ${readFileSync(file, "utf8")}` : [],
    );
  return { root, cacheDir, folder: join(root, "panel"), save, trashed };
}

test("a saved panel that somebody went on with is theirs, and goes into the trash when it is replaced", async () => {
  const { root, cacheDir, folder, save, trashed } = panels();
  const first = await save(null);
  expect(first).toMatchObject({ errors: [APART] });
  await writePanelFile(root, { settings: first.made!.settings, saved: first });
  expect((await readPanelFile(root, null, fabOf())).saved).toEqual(first);
  const again = await save(first);
  // Saving over files that are still as saved leaves nothing in the trash.
  expect([trashed(), await isEdited(root, again, cacheDir)]).toEqual([[], false]);

  // KiCad writes the project file of a board that is only looked at.
  writeFileSync(join(folder, "amp-panel.kicad_pro"), '{"seen": 1}');
  // The save goes through without `overwrite`, yet the changed project file is kept in the trash.
  const seen = await save(again);
  expect(trashed()).toEqual(['amp-panel.kicad_pro: {"seen": 1}']);

  // Zones are filled by its clearances.
  const wider = { net_settings: { classes: [{ name: "Default", clearance: 0.5 }] } };
  writeFileSync(join(folder, "amp-panel.kicad_pro"), JSON.stringify(wider));
  expect(await isEdited(root, seen, cacheDir)).toBe(true);
  await expect(save(seen)).rejects.toThrow("than Vesk saved there: amp-panel.kicad_pro (changed since it was saved).");
  // Puts back the build's own content, so that the refusals below name the board file alone.
  writeFileSync(join(folder, "amp-panel.kicad_pro"), "{}");

  writeFileSync(join(folder, "amp-panel.kicad_pcb"), "(kicad_pcb (edited))");
  expect(await isEdited(root, seen, cacheDir)).toBe(true);
  // Another name doesn't get round the refusal, though its files wouldn't land on the edited
  // board.
  for (const name of [null, "other"])
    await expect(save(seen, { name })).rejects.toThrow(
      "panel/ holds other KiCad files than Vesk saved there: amp-panel.kicad_pcb (changed since it was saved).",
    );
  // Under the new name the amp-panel pair stays in the folder beside the new one.
  const other = await save(seen, { name: "other", overwrite: true });
  expect(readdirSync(folder)).toEqual([
    "amp-panel.kicad_pcb",
    "amp-panel.kicad_pro",
    "other.kicad_pcb",
    "other.kicad_pro",
  ]);
  // `other` lists only the other.* pair, which this save clears away as it goes back to the
  // amp-panel name.
  const last = await save(other, { overwrite: true });
  expect(readdirSync(folder)).toEqual(["amp-panel.kicad_pcb", "amp-panel.kicad_pro"]);

  // Rules that the design has no more don't stay beside the panel that takes an edited one's place.
  const rules = "panel/amp-panel.kicad_dru";
  for (const name of ["pcb", "dru"]) writeFileSync(join(folder, `amp-panel.kicad_${name}`), "(version 1)");
  // The added hash makes the rules file pass for one that was saved and not touched since. The
  // board's hash stays the old one, so "(version 1)" counts as an edit there and the save needs
  // `overwrite`.
  const hashes = { ...last.hashes, [rules]: sha256("(version 1)") };
  await save({ ...last, hashes, files: [...last.files, rules] }, { overwrite: true });
  expect(readdirSync(folder)).toEqual(["amp-panel.kicad_pcb", "amp-panel.kicad_pro"]);
  expect(trashed()).toContain("amp-panel.kicad_pcb: (kicad_pcb (edited))");
});

test("a panel that an older version saved, without hashes, is replaced and kept in the trash", async () => {
  const { root, cacheDir, save, trashed } = panels();
  // Taking these three fields out leaves `old` as a record with nothing to compare the files by.
  const { hashes, errors, written, ...old } = await save(null);
  expect([Object.keys(hashes!).length, errors, await isEdited(root, old, cacheDir)]).toEqual([2, [APART], false]);
  await save(old);
  // Both files land in the trash though nobody changed them, unlike in the test above, where the
  // record had hashes.
  expect(trashed()).toEqual(["amp-panel.kicad_pcb: (kicad_pcb)", "amp-panel.kicad_pro: {}"]);
});

test("a saved panel that can't be read for a moment is read the next time, and no edited one", async () => {
  const { root, cacheDir, folder, save } = panels();
  // Only the next call fails; later ones reach the real thread again. The save itself must still
  // succeed.
  vi.spyOn(fabThread, "call").mockRejectedValueOnce(new Error("The thread ended."));
  const unread = await save(null);
  writeFileSync(join(folder, "amp-panel.kicad_pro"), '{"seen": 1}');
  expect(await isEdited(root, unread, cacheDir)).toBe(false);
  // What KiCad wrote anew is compared with the build.
  writeFileSync(join(folder, "amp-panel.kicad_pcb"), "(kicad_pcb )");
  // Gives `isEdited` the build to compare with. The extra space changes the board's bytes but not
  // what it says, so it is no edit.
  writeFileSync(join(cacheDir, "B/build.json"), '{"id": "B", "files": {"pcb": "panel.kicad_pcb"}}');
  expect(await isEdited(root, unread, cacheDir)).toBe(false);
  rmSync(join(cacheDir, "B/build.json"));
  // With the build's description gone there is nothing left to compare the rewritten board with,
  // and it counts as edited rather than being risked.
  expect(await isEdited(root, unread, cacheDir)).toBe(true);

  const saved = await save(unread, { overwrite: true });
  writeFileSync(join(folder, "amp-panel.kicad_pcb"), "(kicad_pcb )");
  vi.spyOn(fabThread, "call").mockRejectedValueOnce(new Error("The thread ended."));
  // The two calls run one after the other: the first meets the failure and answers true to be
  // careful, the second reads the same file and answers false. A failed reading must therefore not
  // be remembered as the answer.
  expect([await isEdited(root, saved, cacheDir), await isEdited(root, saved, cacheDir)]).toEqual([true, false]);
});
