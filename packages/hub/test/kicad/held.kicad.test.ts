/*
 * Checks how the hub finds out which design files an open KiCad editor holds, so that a lock left
 * by a crash blocks nobody. The first test uses a real board editor and kills it. The second
 * writes a lock file by hand and varies its age, its owner and when the running editors started.
 * The parsing of process lists and the recognition of editor names, on which such answers rest,
 * are tested directly.
 */
import { utimesSync, writeFileSync } from "node:fs";
import { hostname, userInfo } from "node:os";
import { join } from "node:path";
import { isKicadEditor, kicadRunning, lockedFiles, openInKicad, processIn } from "@gavrovesk/hub/kicad/held";
import { expect, it, vi } from "vitest";
import { copyOf, openEditor } from "../../../../testing/kicad.js";

it("knows what a running board editor holds, and that one which crashed holds nothing", async () => {
  const root = copyOf("ecc83");
  const files = ["sch", "pcb", "pro", "dru"].map((ending) => `ecc83-pp.kicad_${ending}`);
  const editor = await openEditor("pcbnew", join(root, files[1]!));
  // The board editor holds the board, the project and its rules, but not the schematic. A board
  // whose name merely begins alike is not held either.
  expect(await openInKicad(root, [...files, "ecc83-pp_v2.kicad_pcb"])).toEqual(files.slice(1));

  // SIGKILL leaves the editor no chance to remove its lock, which the check below finds still
  // there.
  editor.kill("SIGKILL");
  await expect.poll(() => editor.signalCode).toBe("SIGKILL");
  expect(await lockedFiles(root)).toContain(files[1]);
  // another test may have an editor open
  const running = async () => (await kicadRunning()) && editor.signalCode === null;
  expect(await openInKicad(root, files, running)).toEqual([]);
});

it("takes the lock of a crashed editor for nobody's when every editor was started later", async () => {
  const root = copyOf("ecc83");
  const files = ["ecc83-pp.kicad_sch", "ecc83-pp.kicad_pro"];
  const lock = join(root, "~ecc83-pp.kicad_sch.lck");
  writeFileSync(lock, "{}");
  const now = Date.now();
  // The second value is when an editor started, or only whether one runs. A lock from 60 s ago
  // can't be from an editor that started 30 s ago, but can be from one that started 90 s ago.
  // Where the start is unknown, the files count as open.
  const cases: [lockedAt: number, running: boolean | number, open: string[]][] = [
    [now - 60_000, now - 30_000, []],
    [now - 60_000, now - 90_000, files],
    [now - 60_000, true, files],
    [now - 60_000, false, []],
  ];
  for (const [lockedAt, running, open] of cases) {
    utimesSync(lock, new Date(lockedAt), new Date(lockedAt));
    expect(await openInKicad(root, files, async () => running)).toEqual(open);
  }

  // an editor of somebody else's, who works on another board
  writeFileSync(lock, JSON.stringify({ hostname: hostname(), username: userInfo().username }));
  // None of this user's own editors runs, only somebody else's that is old enough for the lock. So
  // the lock counts when it names another user, and not when it names this one.
  const theirs = async (own = false) => (own ? false : now - 90_000);
  expect(await openInKicad(root, files, theirs)).toEqual([]);
  writeFileSync(lock, JSON.stringify({ hostname: hostname(), username: "somebody" }));
  expect(await openInKicad(root, files, theirs)).toEqual(files);

  // on a file server whose clock is an hour behind
  const ahead = Date.now() + 3_600_000;
  // Only `Date` is moved. The file system keeps the real time, so to the hub it seems an hour
  // slow.
  vi.useFakeTimers({ toFake: ["Date"], now: ahead });
  for (const [age, open] of [
    [10_000, files],
    [60_000, []],
  ] as const) {
    utimesSync(lock, new Date(ahead - 3_600_000 - age), new Date(ahead - 3_600_000 - age));
    // By the file server's clock the editor started 30 s ago: a lock 10 s old may be its own, one
    // 60 s old can't be. Compared without regard to the hour, both locks would seem older than the
    // editor.
    expect(await openInKicad(root, files, async () => ahead - 30_000)).toEqual(open);
  }
  vi.useRealTimers();
  // 5 min 6 s make 306 s; 2 days, 3 h, 4 min and 5 s make 183,845 s. A path may contain spaces,
  // and a line without a time has an unknown age.
  expect(["      05:06 pcbnew", "2-03:04:05 /opt/KiCad 9/kicad", "pcbnew"].map(processIn)).toEqual([
    { name: "pcbnew", age: 306_000 },
    { name: "/opt/KiCad 9/kicad", age: 183_845_000 },
    { name: "pcbnew", age: null },
  ]);
});

it("tells KiCad's editors from its other programs", () => {
  // Folders, letter case, an `.exe` ending and trailing blanks must not matter.
  const editors = ["kicad", "pcbnew.exe", "/Applications/KiCad/KiCad.app/Contents/MacOS/eeschema", "KiCad.exe "];
  expect(editors.filter(isKicadEditor)).toEqual(editors);
  // The name has to match as a whole, or `mykicad` and the command line tool would pass for
  // editors.
  expect(["kicad-cli", "kicad-cli.exe", "/usr/bin/kicad-cli", "gerbview", "mykicad"].filter(isKicadEditor)).toEqual([]);
});
