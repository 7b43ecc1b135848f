/*
 * Runs a `ProjectWatcher` on scratch folders, changes files there and checks which changes it
 * tells. `watched` prepares a folder, starts the watcher and collects its changes in one list.
 * They arrive later, so expectations are retried with `eventually`; that nothing was told is shown
 * by writing a marker file with `until` and looking at what else came. Two of the tests run both
 * with native watches and with a `watch` that fails.
 */
import { appendFileSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { isWholeSexpr } from "@gavrovesk/hub/files/whole";
import { type FileChange, ProjectWatcher, type WatchOptions } from "@gavrovesk/hub/watch";
import { afterEach, describe, expect, it, vi } from "vitest";
import { scratch } from "../../../testing/kicad.js";
import { eventually } from "../../../testing/wait.js";

const watchers: ProjectWatcher[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it is read, so no watcher is stopped twice and the last entry
  // belongs to the running test.
  for (const watcher of watchers.splice(0)) watcher.stop();
});

function watched(options: WatchOptions = {}) {
  const root = scratch("watch");
  mkdirSync(join(root, ".gavrovesk", "trash"), { recursive: true });
  mkdirSync(join(root, "board-backups"));
  mkdirSync(join(root, "sheets"));
  // These exist before the watcher starts, so that their removal can be told later.
  for (const path of ["old.kicad_sch", "sheets/old.kicad_sch"]) writeFileSync(join(root, path), "(kicad_sch)");
  const changes: FileChange[] = [];
  const watcher = new ProjectWatcher(root, (change) => changes.push(change), { settleMs: 20, pollMs: 50, ...options });
  watchers.push(watcher);
  void watcher.start();
  const write = (path: string, text: string) => writeFileSync(join(root, path), text);
  /** Everything else told until this file is, which is written last. The first look of a poll tells nothing yet. */
  const until = async (path: string) => {
    // Each try writes new random content, since the same text again would not be told.
    const again = () => {
      if (changes.at(-1)?.path === path) return;
      write(path, `(kicad_sch ${Math.random()})`);
      throw new Error(`${path} is not told.`);
    };
    await eventually(again, 300);
    return changes.splice(0).filter((change) => change.path !== path);
  };
  return { root, changes, write, until };
}

/** A system whose watches are used up. */
const none = (() => {
  // Linux gives this code when its limit of watches is reached.
  throw Object.assign(new Error("no space"), { code: "ENOSPC" });
}) as unknown as WatchOptions["watch"];

describe.each([
  ["a watch for each folder", {}],
  ["polling at the system's limit", { watch: none }],
] as const)("with %s", (_name, options) => {
  it("tells each change of a design file or document once, and nothing else", async () => {
    const error = vi.spyOn(console, "error").mockImplementation(() => {});
    const { root, changes, write, until } = watched(options);
    await until("first.kicad_sch");

    write(".gavrovesk/brief.md", "# Brief");
    await eventually(() => expect(changes).toHaveLength(1));
    const [brief] = changes.splice(0);
    expect(brief).toEqual({ path: ".gavrovesk/brief.md", version: expect.stringMatching(/^[0-9a-f]{16}$/) });

    // Five writes, none to be told: the same text as before, the trash, a backup folder, another
    // file type and an autosave.
    write(".gavrovesk/brief.md", "# Brief");
    write(".gavrovesk/trash/a.kicad_pcb", "(kicad_pcb)");
    write("board-backups/a.kicad_pcb", "(kicad_pcb)");
    write("notes.txt", "hello");
    write("_autosave-a.kicad_pcb", "(kicad_pcb)");
    expect(await until("second.kicad_sch")).toEqual([]);

    rmSync(join(root, ".gavrovesk/brief.md"));
    await eventually(() => expect(changes).toEqual([{ path: ".gavrovesk/brief.md", version: "" }]));
    rmSync(join(root, "old.kicad_sch"));
    // The list isn't emptied here: `slice` skips what is already checked, and a change told twice
    // would make the rest too long.
    await eventually(() => expect(changes.slice(1)).toEqual([{ path: "old.kicad_sch", version: "" }]));
    renameSync(join(root, "sheets"), join(scratch("away"), "sheets"));
    await eventually(() => expect(changes.slice(2)).toEqual([{ path: "sheets/old.kicad_sch", version: "" }]));
    error.mockRestore();
  });

  it("waits for a board that is being written", async () => {
    const error = vi.spyOn(console, "error").mockImplementation(() => {});
    const { root, changes, write, until } = watched(options);
    await until("first.kicad_sch");
    // The quote is left open, so the bracket after it is text and two lists stay open; what is
    // appended below closes all three.
    write("a.kicad_pcb", '(kicad_pcb (title "a)');
    expect(await until("second.kicad_sch")).toEqual([]);
    appendFileSync(join(root, "a.kicad_pcb"), '"))\n');
    await eventually(() => expect(changes.map(({ path }) => path)).toEqual(["a.kicad_pcb"]));
    error.mockRestore();
  });
});

it("tells of a file outside the root that it was given, also when that goes", async () => {
  const { root, changes } = watched();
  const model = join(scratch("shared"), "diode.lib");
  writeFileSync(model, "one");
  const path = relative(root, model);
  const watcher = watchers.at(-1)!;
  watcher.follow([model, join(root, "own.lib")]);
  await eventually(() => {
    // Appends on every try, since the watch may not be in place at the first, and each append
    // gives new content.
    appendFileSync(model, "two");
    expect(changes.at(-1)).toEqual({ path, version: expect.stringMatching(/^[0-9a-f]{16}$/) });
  }, 300);
  rmSync(model);
  await eventually(() => expect(changes.at(-1)).toEqual({ path, version: "" }));
});

it("tells the files of a folder that comes with them, also in the place of another", async () => {
  const { root, changes } = watched();
  const away = scratch("away");
  for (const name of ["one", "two"]) {
    mkdirSync(join(away, name, "sheets"), { recursive: true });
    writeFileSync(join(away, name, "sheets", `${name}.kicad_sch`), "(kicad_sch)");
  }
  // The file is already inside when the folder arrives, so nothing is written to it in the root:
  // the watcher has to look into the folder.
  renameSync(join(away, "one"), join(root, "sub"));
  await eventually(() => expect(changes.at(-1)?.path).toBe("sub/sheets/one.kicad_sch"));
  renameSync(join(root, "sub"), join(away, "gone"));
  renameSync(join(away, "two"), join(root, "sub"));
  await eventually(() => expect(changes.at(-1)?.path).toBe("sub/sheets/two.kicad_sch"));
  await eventually(() => expect(changes).toContainEqual({ path: "sub/sheets/one.kicad_sch", version: "" }));
  // Shows that the second `sub` is itself watched: one change from its arrival and one from this
  // write make two.
  writeFileSync(join(root, "sub/sheets/two.kicad_sch"), "(kicad_sch later)");
  await eventually(() => expect(changes.filter(({ path }) => path.endsWith("two.kicad_sch"))).toHaveLength(2));
});

// Brackets in strings don't count, nor does an escaped quote end one. By plain counting the third
// text goes 1, 2, 1, 0, 1, 0, -1 and still has to be whole, unlike `(a))`.
it.each([
  ["(kicad_pcb)", true],
  [' (a "(" (b "\\")"))\n', true],
  ["(a (b)filter_ratio 0.9)\n(c))", true],
  ["(a (b)", false],
  ["(a) (b)", false],
  ["(a))", false],
  ['(a "b)', false],
  ["x(a)", false],
  ['"a"', false],
  ["", false],
])("reads %j as one whole list: %s", (text, whole) => {
  expect(isWholeSexpr(text)).toBe(whole);
});
