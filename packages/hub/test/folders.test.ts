/*
 * Checks the two ways to choose a folder: the system's own dialog, through pickFolder, and the
 * hub's listing, through listFolders. The dialogs are replaced by scripted exit codes and output,
 * so no window opens. The listing runs on real scratch folders that serve as the home, with links
 * leading out of it to test the boundary.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { listFolders } from "@gavrovesk/hub/folders";
import { dialogsFor, NoDialogError, pickFolder } from "@gavrovesk/hub/pick";
import type { run } from "@gavrovesk/hub/run";
import { expect, test } from "vitest";
import { scratch } from "../../../testing/kicad.js";

test("a chosen folder comes back as a plain path; a missing dialog is not a cancelled one", async () => {
  // what each program in turn answers
  let env: Record<string, string> = { WAYLAND_DISPLAY: "wayland-0" };
  // Each program run takes the next answer, so the number of answers given is also the number of
  // programs that may be tried. The env variable is read at the call, which lets a later
  // assignment change the display for the picks after it.
  const pick = (system: NodeJS.Platform, ...answers: [code: number, stdout?: string][]) => {
    const exec: typeof run = async () => {
      const [code, stdout = ""] = answers.shift()!;
      return { code, stdout, stderr: "" };
    };
    return pickFolder({ system, exec, env });
  };
  // The line ending, a byte order mark and a trailing separator are dropped, but a root keeps its
  // separator: "/" and "D:\" would otherwise lose their meaning. Empty output counts as cancelled
  // even with code 0.
  for (const [system, printed, path] of [
    ["darwin", "/Users/me/Amp board/\n", "/Users/me/Amp board"],
    ["linux", "/\n", "/"],
    ["win32", "\ufeffD:\\Boards\\\r\n", "D:\\Boards"],
    ["win32", "D:\\\r\n", "D:\\"],
    ["win32", "", null],
  ] as const)
    expect(await pick(system, [0, printed])).toBe(path);
  expect(await pick("linux", [1])).toBeNull();
  // Code -1 means the program couldn't be run, so the next one is tried; only when both fail is
  // there no dialog.
  expect(await pick("linux", [-1], [0, "/home/me/amp"])).toBe("/home/me/amp");
  await expect(pick("linux", [-1], [-1])).rejects.toThrow(NoDialogError);
  env = {};
  // Code 1 was a cancel while a display was set; without one on Linux it means that no dialog
  // could appear.
  await expect(pick("linux", [1])).rejects.toThrow(NoDialogError);
  expect(await pick("darwin", [1])).toBeNull();
  expect(dialogsFor("linux").map(([program]) => program)).toEqual(["zenity", "kdialog"]);
  // The apostrophe may arrive doubled, as some script languages quote it, but the path must not be
  // cut there.
  for (const system of ["linux", "darwin", "win32"] as const)
    for (const [, args] of dialogsFor(system, "/home/me/Ann's")) expect(args.join(" ")).toMatch(/\/home\/me\/Ann''?s/);
});

test("lists the home's folders and marks KiCad projects, but nothing beyond the home", async () => {
  const home = scratch("home");
  const documents = join(home, "Documents");
  for (const name of ["Board 10", "Board 9", "Old board", "Qt", ".hidden", "..notes"])
    mkdirSync(join(documents, name), { recursive: true });
  writeFileSync(join(documents, "Board 9", "amp.kicad_pro"), "{}");
  // A .pro file marks a project only with a .sch beside it, since Qt uses the same ending.
  for (const file of ["Old board/a.pro", "Old board/a.sch", "Qt/app.pro"]) writeFileSync(join(documents, file), "");
  mkdirSync(join(home, "open-vesk-12-a")); // a page on its way to the browser
  symlinkSync(scratch("outside"), join(documents, "link"));

  const listing = await listFolders(null, home);
  expect(listing).toMatchObject({ path: documents, parent: home, project: false });
  expect(listing.folders.map(({ name, project }) => [name, project])).toEqual([
    ["Board 9", true],
    ["Board 10", false],
    ["Old board", true],
    ["Qt", false],
  ]);
  expect(await listFolders(join(documents, "Board 9"), home)).toMatchObject({ project: true, folders: [] });
  // The array must match in length too, so this also shows that the open-vesk folder is left out.
  expect(await listFolders(home, home)).toMatchObject({ parent: null, folders: [{ name: "Documents" }] });
  // The name starts with two dots yet lies inside the home, so a bare check for a leading ".."
  // would wrongly refuse it.
  expect(await listFolders(join(documents, "..notes"), home)).toMatchObject({ parent: documents });

  // An unusable starting folder falls back to Documents, whereas the same link is refused below
  // when asked for as the path.
  for (const [begin, shown] of [
    [join(documents, "Board 9"), join(documents, "Board 9")],
    [join(documents, "link"), documents],
    [join(documents, "gone"), documents],
  ] as const)
    expect((await listFolders(null, home, begin)).path).toBe(shown);

  // The second path begins with the home's own text without being inside it.
  for (const path of [join(home, ".."), `${home}-other`, join(documents, "link")])
    await expect(listFolders(path, home)).rejects.toThrow(
      "Only folders inside the home folder can be opened from here.",
    );
  const missing = join(home, "missing");
  await expect(listFolders(missing, home)).rejects.toThrow(`${missing} can't be read (ENOENT).`);
});

test("a folder of very many is listed without a look into each; linked documents elsewhere are passed over", async () => {
  const home = scratch("home");
  for (let i = 0; i <= 400; i++) mkdirSync(join(home, `b${i}`));
  // This is a project, yet it goes unmarked below because 401 folders are too many to look into.
  writeFileSync(join(home, "b1", "amp.kicad_pro"), "{}");
  symlinkSync(scratch("outside"), join(home, "Documents"));
  const { path, folders } = await listFolders(undefined, home);
  expect(path).toBe(home);
  expect(folders).toHaveLength(401);
  expect(folders.some(({ project }) => project)).toBe(false);
});
