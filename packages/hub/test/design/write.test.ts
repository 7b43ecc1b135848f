/*
 * Checks that a set of files is written as a whole or not at all, also when other programs save
 * meanwhile, the disk refuses or the process dies. The tests work on real scratch folders and
 * compare all files and the trash afterwards. To strike at a chosen moment they use the hooks of a
 * write or replace functions of node:fs, and syncBuiltinESMExports then carries a replacement over
 * to modules that import it by name. Such a replacement holds for the whole process, so it has to
 * be undone before the next test. Kills are done in child processes, after which recoverWrites has
 * to put the folder in order.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import fs, {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import fsp from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import {
  ConflictError,
  type FileWrite,
  PartialWriteError,
  recoverWrites,
  symlinkExplained,
  type WriteOptions,
  writeCheck,
  writeFiles,
} from "@gavrovesk/hub/design/write";
import { sha256 } from "@gavrovesk/hub/files";
import { DesignHistory } from "@gavrovesk/hub/history";
import { afterEach, describe, expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

/**
 * Makes the folders on the way, and writes over what is there.
 */
const put = (root: string, files: Record<string, string>) => {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
};

/** Every file below a folder with its text, the trash apart; a write's own folder in it is called "#". */
function all(root: string): { files: Record<string, string>; trash: Record<string, string> } {
  const found = { files: {} as Record<string, string>, trash: {} as Record<string, string> };
  for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
    // Folders by themselves don't count, so an empty one that is left behind isn't noticed by the
    // comparisons.
    if (entry.isDirectory() || entry.name === ".gitignore") continue;
    const path = join(entry.parentPath, entry.name);
    // A link is told by its target and not followed, so a link can't pass for a copy of the file
    // it leads to.
    const text = entry.isSymbolicLink() ? `-> ${readlinkSync(path)}` : readFileSync(path, "utf8");
    // Takes the part of the path behind the folder of one write, whose name is made from the time
    // and can't be foreseen. A file deleted as x/b.kicad_sch is found under just that name again.
    const [, kept] = /^\.gavrovesk\/trash\/[\dTZ-]+\/(.*)$/.exec(path.slice(root.length + 1)) ?? [];
    if (kept) found.trash[kept] = text;
    else found.files[path.slice(root.length + 1)] = text;
  }
  return found;
}

/**
 * The form in which a write says what it expects on disk.
 */
const old = (text: string) => sha256(text);

describe("a write", () => {
  it("creates, replaces and deletes files as a whole", async () => {
    const root = scratch("write");
    put(root, { "a.kicad_sch": "a", "x/b.kicad_sch": "b", "c.kicad_pcb": "c" });
    chmodSync(join(root, "a.kicad_sch"), 0o600);
    // The three forms of expect: a hash asks for exactly that content, null asks that there be no
    // file, and leaving it out replaces whatever is there. Deleting a file that doesn't exist is
    // no error without an expect.
    const writes: FileWrite[] = [
      { path: "a.kicad_sch", data: "A", expect: old("a"), mode: 0o755 },
      { path: "x/b.kicad_sch", data: null, expect: old("b") },
      { path: "c.kicad_pcb", data: Buffer.from("C") },
      { path: "new/d.kicad_sch", data: "D", expect: null, mode: 0o755 },
      { path: "new/l.kicad_sch", data: "d.kicad_sch", link: true },
      { path: "gone.kicad_sch", data: null },
    ];
    const { trash } = await writeFiles(root, writes);
    // Just the deleted file is in the trash. The old contents of the two replaced files aren't
    // kept there, and the missing one leaves no trace.
    expect(all(root)).toEqual({
      files: { "a.kicad_sch": "A", "c.kicad_pcb": "C", "new/d.kicad_sch": "D", "new/l.kicad_sch": "-> d.kicad_sch" },
      trash: { "x/b.kicad_sch": "b" },
    });
    expect(readFileSync(join(trash!, "x/b.kicad_sch"), "utf8")).toBe("b");
    // A file that existed keeps its own mode, 0600, against the 0755 in the write. That one
    // applies to the new file alone.
    expect(lstatSync(join(root, "a.kicad_sch")).mode & 0o777).toBe(0o600);
    expect(lstatSync(join(root, "new/d.kicad_sch")).mode & 0o777).toBe(0o755);
    expect(await writeFiles(root, [])).toEqual({ trash: null });
  });

  it("refuses as a whole what is not as expected", async () => {
    const root = scratch("write");
    put(root, { "a.kicad_sch": "a", "b.kicad_sch": "b" });
    mkdirSync(join(root, "folder"));
    const elsewhere = scratch("elsewhere");
    // A link inside the project that leads out of it. A path through it looks harmless by its
    // text, so it has to be resolved before anything is created.
    symlinkSync(elsewhere, join(root, "link"));
    const before = all(root);
    // Goes first in each of the writes below and would succeed by itself. The comparison at the
    // end thus shows that one bad entry holds back the good one too.
    const good = { path: "a.kicad_sch", data: "A", expect: old("a") };
    const cases: [Partial<FileWrite> & { path: string }, string][] = [
      [{ path: "b.kicad_sch", expect: old("x") }, "Changed on disk since last read: b.kicad_sch"],
      [{ path: "b.kicad_sch", expect: null }, "Changed on disk since last read: b.kicad_sch"],
      [{ path: "c.kicad_sch", expect: old("c"), data: null }, "Changed on disk since last read: c.kicad_sch"],
      [{ path: "folder" }, "Not a regular file, so not replaced: folder"],
      [{ path: "b.kicad_sch/x" }, "b.kicad_sch/x can’t be written: a file stands where one of its folders should be"],
      [{ path: "b.kicad_sch/x/y" }, "a file stands where one of its folders should be"],
      [{ path: "a/../../x" }, "Not a file in the project: a/../../x"],
      [{ path: "/etc/x" }, "Not a file in the project: /etc/x"],
      [{ path: "" }, "Not a file in the project: "],
      [{ path: "link/new/x" }, `link/new/x is outside the project (via a link to ${elsewhere}).`],
    ];
    // Given a string, toThrow looks for it within the message, so a case may name just a part of
    // it.
    for (const [write, message] of cases)
      await expect(writeFiles(root, [good, { data: "x", ...write }])).rejects.toThrow(new Error(message).message);
    // A check set around the call with writeCheck.run can refuse the write by throwing, and its
    // own error comes out unchanged.
    const refuse = () => {
      throw new Error("Plan chat");
    };
    await expect(writeCheck.run(refuse, () => writeFiles(root, [good]))).rejects.toThrow("Plan chat");
    expect(all(root)).toEqual(before);
    expect(readdirSync(elsewhere)).toEqual([]);
  });
});

describe.each([true, false])("saves by other programs meanwhile (hard links: %s)", (links) => {
  // The real functions, held before a test replaces them; the replacements call them and the
  // clean-up puts them back.
  const { link } = fsp;
  const { lstatSync: lastLook } = fs;
  // Runs after a failed test as well, so that a replaced link or lstatSync doesn't reach the next
  // one.
  afterEach(() => {
    fsp.link = link;
    Object.assign(fs, { lstatSync: lastLook });
    syncBuiltinESMExports();
  });
  // Without hard links, link fails as it does on such a disk, and the write has to manage in
  // another way with the same outcome.
  const setUp = () => {
    if (!links) {
      // a disk such as FAT
      fsp.link = () => Promise.reject(Object.assign(new Error("EPERM"), { code: "EPERM" }));
      syncBuiltinESMExports();
    }
    const root = scratch("write");
    put(root, { "a.kicad_sch": "a", "b.kicad_sch": "b", "gone.kicad_sch": "gone" });
    return root;
  };
  // Keeps the file and changes its content, so that someone who holds the old file under another
  // name sees the change too.
  const inPlace = (file: string) => writeFileSync(file, "saved");
  // Writes beside the file and renames over it. The name then leads to a different file, while the
  // old one stays unchanged wherever else it is linked.
  const asKicad = (file: string) => {
    writeFileSync(`${file}~`, "saved");
    renameSync(`${file}~`, file);
  };
  /**
   * Options for a write in which one file is saved at this moment; after the last look, only the rename is left to do.
   */
  const savedAt = (moment: string, file: string, save: (file: string) => void): WriteOptions => {
    // One save for each write. The same path comes by several times, also in a rollback, and a
    // second save would blur which moment was tested.
    let saves = 0;
    const saveOnce = (path: string) => {
      // The hooks give a path within the project and lstatSync a full one; comparing the end fits
      // both.
      if (file.endsWith(path) && saves++ === 0) save(file);
    };
    if (moment !== "lastLook") return { [moment]: saveOnce };
    const lstatSync = (path: string, options: { bigint: true }) => {
      // Looks first and saves after, so that the writer goes on with a state that is out of date.
      const seen = lastLook(path, options);
      saveOnce(path);
      return seen;
    };
    Object.assign(fs, { lstatSync });
    syncBuiltinESMExports();
    return {};
  };
  // Three moments by two ways to save: six cases for each test that uses them.
  const SAVES = ["beforeSwap", "afterAside", "lastLook"].flatMap((moment) =>
    [inPlace, asKicad].map((save) => [moment, save] as const),
  );
  // The file that gets saved meanwhile comes last. By then the others are deleted, created and
  // replaced, so a conflict has to undo one of each kind.
  const writes = (guarded: boolean): FileWrite[] => [
    { path: "gone.kicad_sch", data: null, ...(guarded && { expect: old("gone") }) },
    { path: "new.kicad_sch", data: "NEW", ...(guarded && { expect: null }) },
    { path: "a.kicad_sch", data: "A", ...(guarded && { expect: old("a") }) },
    { path: "b.kicad_sch", data: "B", ...(guarded && { expect: old("b") }) },
  ];

  it.each(SAVES)("stop a guarded write and stay: %s, %o", async (moment, save) => {
    const root = setUp();
    const error = await writeFiles(root, writes(true), savedAt(moment, join(root, "b.kicad_sch"), save)).catch(
      (e) => e,
    );
    expect(error).toBeInstanceOf(ConflictError);
    expect(error.paths).toEqual(["b.kicad_sch"]);
    const { files, trash } = all(root);
    // The new file is gone again, the deleted one is back and the other program's save stays. With
    // all of it undone the trash holds nothing.
    expect(files).toEqual({ "a.kicad_sch": "a", "b.kicad_sch": "saved", "gone.kicad_sch": "gone" });
    expect(trash).toEqual({});
  });

  it.each(SAVES)("go to the trash when a free write replaces them: %s, %o", async (moment, save) => {
    const root = setUp();
    await writeFiles(root, writes(false), savedAt(moment, join(root, "b.kicad_sch"), save));
    const { files, trash } = all(root);
    expect(files).toEqual({ "a.kicad_sch": "A", "b.kicad_sch": "B", "new.kicad_sch": "NEW" });
    // The write wins, but what it replaced was somebody's save and not the content it started
    // from, so that goes below "replaced". The original b was already overwritten by that save.
    expect(trash).toEqual({ "gone.kicad_sch": "gone", "replaced/b.kicad_sch": "saved" });
  });

  it.each<[string, (file: string) => void, string | undefined]>([
    ["replaced", asKicad, "saved"],
    ["deleted", rmSync, undefined],
  ])("are kept where one is %s at once by its program", async (_, next, left) => {
    for (const guarded of [true, false]) {
      const root = setUp();
      const file = join(root, "b.kicad_sch");
      // Counts up from the first look at the file: 0 before it, 1 once it has happened, 2 after
      // the next look at whatever path.
      let looks = 0;
      // The first look at the name is the last before the rename; the next is at what the rename has taken off it.
      const lstatSync = (path: string, options: { bigint: true }) => {
        const seen = lastLook(path, options);
        // Fires at the second look alone. At the first one the count is still 0, so the condition
        // stops there and the block below sets it to 1.
        if (looks > 0 && looks++ === 1) next(file);
        if (path === file && looks === 0) {
          looks = 1;
          // Changes the file right after it was seen for the last time, so the rename takes away a
          // version the writer doesn't know of.
          writeFileSync(file, "saved before");
        }
        return seen;
      };
      Object.assign(fs, { lstatSync });
      syncBuiltinESMExports();
      // Two changes in a row can't be settled by either kind of write, so the free one is refused
      // with a conflict too. The slice leaves just the entry for b.
      await expect(writeFiles(root, writes(guarded).slice(3))).rejects.toThrow(ConflictError);
      Object.assign(fs, { lstatSync: lastLook });
      syncBuiltinESMExports();
      const { files, trash } = all(root);
      // The two untouched files stay, and b is a third where its program saved it anew. Where the
      // program deleted it, it isn't brought back, and the version before is in the trash.
      expect([files["b.kicad_sch"], Object.keys(files).length]).toEqual([left, left ? 3 : 2]);
      expect(trash).toEqual({ "replaced/b.kicad_sch": "saved before" });
    }
  });

  it("survive a rollback", async () => {
    const root = setUp();
    const hooks = {
      // Stops the write at its last file, when the other three are done and have to be undone.
      beforeSwap: (path: string) => {
        if (path === "b.kicad_sch") throw new Error("no space");
      },
      beforePutBack: (path: string) => {
        // Saves right before the rollback puts the old files back. One name holds the writer's
        // version at that time, and the other is free as its file was deleted.
        if (path === "a.kicad_sch" || path === "gone.kicad_sch") inPlace(join(root, path));
      },
    };
    await expect(writeFiles(root, writes(true), hooks)).rejects.toThrow(/^no space$/);
    const { files, trash } = all(root);
    // The later saves win over the rollback. The old versions that can't go back to their names
    // are kept in the trash instead, a as replaced and the other as deleted.
    expect(files).toEqual({ "a.kicad_sch": "saved", "b.kicad_sch": "b", "gone.kicad_sch": "saved" });
    expect(trash).toEqual({ "gone.kicad_sch": "gone", "replaced/a.kicad_sch": "a" });
  });

  it("are told when a rollback fails", async () => {
    const root = setUp();
    const beforePutBack = (path: string) => {
      if (path === "a.kicad_sch") throw new Error("disk is gone");
    };
    // The save of b starts the rollback, and the second hook then breaks it at a. Both happen in
    // one write.
    const options = { ...savedAt("beforeSwap", join(root, "b.kicad_sch"), inPlace), beforePutBack };
    const error = await writeFiles(root, writes(true), options).catch((e) => e);
    expect(error).toBeInstanceOf(PartialWriteError);
    // The message has to give the first cause as well as the files that are left changed, since
    // those need a hand.
    expect(error.message).toBe(
      "Write failed (Changed on disk since last read: b.kicad_sch), and these files could not be reverted: a.kicad_sch",
    );
  });
});

it("sees a rewrite that leaves a file's size and time as they were", async () => {
  const root = scratch("write");
  put(root, { "a.kicad_sch": "a" });
  const now = new Date();
  utimesSync(join(root, "a.kicad_sch"), now, now);
  // Both contents are one byte long and the time of change is set back, so size and that time are
  // the same as before. Relying on them would overwrite the foreign save.
  const beforeSwap = () => {
    writeFileSync(join(root, "a.kicad_sch"), "b");
    utimesSync(join(root, "a.kicad_sch"), now, now);
  };
  await expect(
    writeFiles(root, [{ path: "a.kicad_sch", data: "A", expect: old("a") }], { beforeSwap }),
  ).rejects.toThrow(ConflictError);
  expect(all(root).files).toEqual({ "a.kicad_sch": "b" });
});

it("moves deleted files to a trash on another disk and back", async () => {
  const root = scratch("write");
  put(root, { "a.kicad_sch": "a", "b.kicad_sch": "b" });
  const { rename, link } = fsp;
  const trashRoot = scratch("disk");
  // True where just one of the two paths is below the trash, which is when a move would cross from
  // one disk to the other. There rename and link fail with EXDEV, as the system does it; within
  // one disk they work as usual.
  const across = (from: unknown, to: unknown) =>
    String(from).startsWith(trashRoot) !== String(to).startsWith(trashRoot);
  const fail = () => Promise.reject(Object.assign(new Error("EXDEV"), { code: "EXDEV" }));
  fsp.rename = (from, to) => (across(from, to) ? fail() : rename(from, to));
  fsp.link = (from, to) => (across(from, to) ? fail() : link(from, to));
  syncBuiltinESMExports();
  try {
    const writes: FileWrite[] = ["a.kicad_sch", "b.kicad_sch"].map((path) => ({ path, data: null }));
    // The first file is in the trash on the other disk by the time the second one fails, so the
    // rollback has to bring it back across as well.
    const beforeSwap = (path: string) => {
      if (path === "b.kicad_sch") throw new Error("stop");
    };
    await expect(writeFiles(root, writes, { trashRoot, beforeSwap })).rejects.toThrow("stop");
    expect(all(root).files).toEqual({ "a.kicad_sch": "a", "b.kicad_sch": "b" });
    const { trash } = await writeFiles(root, writes, { trashRoot });
    expect(all(root).files).toEqual({});
    expect(all(trash!).files).toEqual({ "a.kicad_sch": "a", "b.kicad_sch": "b" });
  } finally {
    // The finally restores both functions even where an expectation fails.
    Object.assign(fsp, { rename, link });
    syncBuiltinESMExports();
  }
});

it("explains why Windows makes no link", async () => {
  const { symlink } = fsp;
  // The refusal is played and the platform passed in as "win32", so the test runs alike on any
  // system.
  fsp.symlink = () => Promise.reject(Object.assign(new Error("EPERM"), { code: "EPERM" }));
  syncBuiltinESMExports();
  try {
    await expect(symlinkExplained("a", "b", "win32")).rejects.toThrow(
      "Cannot restore the symbolic link b: Windows needs Developer Mode, or run as administrator, to restore a symbolic link",
    );
  } finally {
    fsp.symlink = symlink;
    syncBuiltinESMExports();
  }
});

describe("a hub that is killed", () => {
  // Writes files and kills itself before its n-th call of the file system. The last write finds a changed file when
  // `conflict` is set, so that the rollback is killed, too.
  const WRITER = `
    import fs from "node:fs";
    import fsp from "node:fs/promises";
    import { syncBuiltinESMExports } from "node:module";
    const [root, killAt, conflict, links] = process.argv.slice(1);
    let calls = 0;
    const wrap = (owner, name) => {
      const plain = owner[name];
      owner[name] = function (...args) {
        if (++calls === Number(killAt)) process.kill(process.pid, "SIGKILL");
        return plain.apply(this, args);
      };
    };
    if (links === "false") fsp.link = async () => { throw Object.assign(new Error("EPERM"), { code: "EPERM" }); };
    const handle = await fsp.open(process.execPath);
    for (const name of ["writeFile", "chmod", "sync", "close"]) wrap(Object.getPrototypeOf(handle), name);
    for (const name of ["rename", "link", "rm", "mkdir", "open", "symlink"]) wrap(fsp, name);
    wrap(fs, "renameSync");
    syncBuiltinESMExports();
    const { writeFiles } = await import("@gavrovesk/hub/design/write");
    const { sha256 } = await import("@gavrovesk/hub/files");
    const changed = async (path) => {
      if (conflict === "true" && path === "d.kicad_sch") await fsp.appendFile(root + "/" + path, "!");
    };
    await writeFiles(root, [
      { path: "a.kicad_sch", data: "A", expect: sha256("a") },
      { path: "b.kicad_pcb", data: "B" },
      { path: "new.kicad_sch", data: "NEW", expect: null },
      { path: "c.kicad_sch", data: null, expect: sha256("c") },
      { path: "d.kicad_sch", data: "D", expect: sha256("d") },
    ], { beforeSwap: changed }).catch(() => {});`;

  it.each([
    ["a write", false, true],
    ["a write without hard links", false, false],
    ["a rollback", true, true],
  ])("at any step of %s leaves every file at its name", async (_, conflict, links) => {
    // Answers whether the writer came to its end.
    const killedAt = async (step: number): Promise<boolean> => {
      // A folder of its own for each step, since eight writers run at the same time.
      const root = scratch("killed");
      put(root, { "a.kicad_sch": "a", "b.kicad_pcb": "b", "c.kicad_sch": "c", "d.kicad_sch": "d" });
      // With -e there is no script path in argv, so the writer finds these values from place 1 on.
      // They arrive as text, which is why it compares with "true" and "false".
      const args = ["--input-type=module", "-e", WRITER, root, String(step), String(conflict), String(links)];
      // Started in this folder so that the package names in the writer's imports can be resolved.
      const child = spawn(process.execPath, args, { cwd: import.meta.dirname, stdio: ["ignore", "ignore", "inherit"] });
      // A killed process has a signal and null as its code; one that came to its end has 0.
      const [code] = await once(child, "close");
      // A writer that fails by itself would be tried for ever.
      expect([0, null]).toContain(code);

      // KiCad may open and save the design before the hub is back
      expect(readdirSync(root)).toEqual(expect.arrayContaining(["a.kicad_sch", "b.kicad_pcb", "d.kicad_sch"]));
      await recoverWrites(root);
      const { files, trash } = all(root);
      // No working file may be left in the project after recovery, as these carry ".vesk-" in
      // their names.
      expect(Object.keys(files).filter((path) => path.includes(".vesk-"))).toEqual([]);
      // Whichever step was the last, old or new content is fine, but it has to be one of them and
      // complete. For d the text may also end in the mark that the conflict appended.
      expect(files["a.kicad_sch"]).toMatch(/^a$/i);
      expect(files["b.kicad_pcb"]).toMatch(/^b$/i);
      expect(files["d.kicad_sch"]).toMatch(/^d!?$/i);
      // The new file may be missing, but if it is there it has to be whole.
      expect(files["new.kicad_sch"] ?? "NEW").toBe("NEW");
      // Nor is a half-written file kept as one of the project's.
      expect(Object.values(trash)).not.toContain("");
      // The deleted file is either at its name or in the trash, so its content is lost at no step.
      expect(files["c.kicad_sch"] ?? trash["c.kicad_sch"]).toBe("c");
      return code === 0;
    };
    // The number of steps isn't known beforehand. Steps are tried in batches of eight until a
    // writer gets to its end because it has fewer calls than its number.
    let ends = false;
    let step = 1;
    for (; !ends; step += 8)
      ends = (await Promise.all(Array.from({ length: 8 }, (_, i) => killedAt(step + i)))).includes(true);
    // The count goes 1, 9, 17, 25, 33. More than 25 means that at least the first 24 steps were
    // really killed; a lower one would hint that the wrapped functions aren't the ones in use.
    expect(step).toBeGreaterThan(25);
  });

  // The two old versions differ in what stands beside them: b has an "off" file with the same
  // ending, gone has nothing. Just b comes back to its name. The rest, half-written content
  // included, is moved to the trash and not thrown away.
  it("does not bring back a file that was deleted later", async () => {
    const root = scratch("killed");
    put(root, { ".gone.kicad_sch.vesk-old-0123abcd": "gone", "x/.a.kicad_sch.vesk-tmp-0123abcd": "half" });
    put(root, { ".b.kicad_sch.vesk-old-00000000": "b", ".b.kicad_sch.vesk-off-00000000": "B" });
    expect(await recoverWrites(root)).toMatchObject({ restored: ["b.kicad_sch"] });
    expect(all(root)).toEqual({
      files: { "b.kicad_sch": "b" },
      trash: { "replaced/gone.kicad_sch": "gone", "replaced/x/a.kicad_sch": "half", "replaced/b.kicad_sch": "B" },
    });
  });

  // Recovery runs in the middle of a write here, while the old files are set aside. It mustn't
  // take these for leftovers, or the write would lose what it needs to finish or to go back.
  it("is tidied up after without harm to a write that runs", async () => {
    const root = scratch("killed");
    put(root, { "a.kicad_sch": "a", "b.kicad_sch": "b" });
    const writes = [
      { path: "a.kicad_sch", data: "A", expect: old("a") },
      { path: "b.kicad_sch", data: "B" },
    ];
    await writeFiles(root, writes, { afterAside: () => recoverWrites(root) });
    expect(all(root)).toEqual({ files: { "a.kicad_sch": "A", "b.kicad_sch": "B" }, trash: {} });
  });

  it("while git adds the design can record it after its restart", async () => {
    const root = scratch("killed");
    // The attribute sends b through a filter when git adds it, which is the moment for the kill.
    put(root, { "a.kicad_sch": "1", "b.kicad_sch": "2", ".gitattributes": "b.kicad_sch filter=kill\n" });
    const settings = join(scratch("settings"), "gitconfig");
    // Held first: a hub that is gone has its git end in order, and one whose git is gone tidies up after that.
    const kill = "kill -STOP $HUB && kill -9 $PPID $HUB; cat";
    // Marking the filter as required makes git treat its failure as an error instead of adding the
    // file unfiltered.
    writeFileSync(settings, `[filter "kill"]\n\tclean = "${kill}"\n\trequired = true\n`);
    // Puts its own process id into the environment, which git and then the filter inherit; this is
    // how the filter knows whom to stop.
    const hub = `
      process.env.HUB = String(process.pid);
      const { DesignHistory } = await import("@gavrovesk/hub/history");
      await new DesignHistory(process.argv[1]).capture("c1", null);`;
    // The settings are given to this child alone. The capture further down runs in the test's own
    // process, without the filter, and so isn't killed.
    const { signal } = spawnSync(process.execPath, ["--input-type=module", "-e", hub, root], {
      cwd: import.meta.dirname,
      env: { ...process.env, GIT_CONFIG_GLOBAL: settings },
    });
    expect(signal).toBe("SIGKILL");
    const gitDir = join(root, ".gavrovesk/history.git");
    // Proves that git died halfway: the lock on the index is still there, and git refuses to write
    // an index that is locked.
    expect(existsSync(join(gitDir, "gavrovesk-c1.index.lock"))).toBe(true);
    // A new instance stands for the restarted hub. It has to get past the lock left behind and
    // record both design files.
    const step = await new DesignHistory(root).capture("c1", null);
    expect(step!.files).toHaveLength(2);
  });
});
