/*
 * Exercises DesignHistory against real git repositories in scratch folders: capturing a project's
 * files onto named chains, comparing and reading the versions, packing, and checking out. Tests
 * build a folder with put, capture it, change it and capture again, so many expectations rest on
 * the captures before them. Two settings recur: a folder without a repository, where history is
 * kept in .gavrovesk/history.git, and a project inside a person's repository, which must stay as
 * it was.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import {
  DesignHistory,
  draftChain,
  GitError,
  projectChain,
  settingsChain,
  simChain,
  threadChain,
} from "@gavrovesk/hub/history";
import { describe, expect, it } from "vitest";
import { random, rounds, scratch, tool } from "../../../testing/kicad.js";

const put = (root: string, files: Record<string, string>) => {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
};
const PERSON = ["-c", "user.name=P", "-c", "user.email=p@example.com"];
const git = (cwd: string, ...args: string[]) => tool("git", [...PERSON, ...args], { cwd });

/** A repository of the person's with a project two folders below its top. */
function personsProject(name = "Board [rev B]"): { top: string; root: string } {
  const top = scratch("history");
  git(top, "init", "-q", "-b", "main");
  // The space and brackets matter: git reads [rev B] in a pathspec as a set of characters unless
  // told to take it literally.
  const root = join(top, "hard ware", name);
  put(root, { "a.kicad_sch": "one" });
  // Ignoring *.kicad_pro lets a test show that a capture records such a file even though git add
  // passes over it.
  put(top, { ".gitignore": "*.kicad_pro\n", "readme.md": "hello" });
  git(top, "add", ".");
  git(top, "commit", "-qm", "first");
  return { top, root };
}

describe("capturing", () => {
  it("records design files, and only what changed", async () => {
    const root = scratch("history");
    const history = new DesignHistory(root);
    const chain = projectChain("p1");
    expect(await history.head(chain)).toBeNull();
    expect(existsSync(join(root, ".gavrovesk"))).toBe(false);
    expect(await history.capture(chain, null)).toBeNull();

    put(root, {
      "a.kicad_sch": "one",
      "sub/b.kicad_sch": "two",
      "sub/notes.txt": "",
      "a-backups/a.kicad_sch": "",
      "_autosave-a.kicad_pcb": "",
      ".gavrovesk/x.kicad_sch": "",
      "out/panel.kicad_pcb": "panel",
      "shapes/x.step": "x",
    });
    const first = await history.capture(chain, null, "as found");
    // Four of the eight files count: the text file, the -backups folder, the _autosave- file and
    // what lies in .gavrovesk are left out.
    const added = ["a.kicad_sch", "out/panel.kicad_pcb", "shapes/x.step", "sub/b.kicad_sch"];
    expect(first).toMatchObject({ parent: null, files: added.map((path) => ({ status: "A", path })) });
    expect(await history.capture(chain, null)).toBeNull();

    // left out by the person; a folder that became a link; a file that went; one that is new in another spelling
    put(root, {
      ".gavrovesk/history-exclude": "# panels\nout/**\n:(top)a.kicad_sch\n../a.kicad_sch\n",
      "a.kicad_sch": "three",
    });
    renameSync(join(root, "sub"), join(root, "real"));
    symlinkSync("real", join(root, "sub"));
    // Only the case of the name changes, which a disk that ignores case would hide; the version
    // must still drop the old spelling and add the new one.
    renameSync(join(root, "shapes/x.step"), join(root, "shapes/X.STEP"));
    const second = await history.capture(chain, "tool-1");
    expect(second!.parent).toBe(first!.commit);
    expect(second!.files).toEqual([
      { status: "M", path: "a.kicad_sch" },
      { status: "D", path: "out/panel.kicad_pcb" },
      { status: "A", path: "real/b.kicad_sch" },
      { status: "A", path: "shapes/X.STEP" },
      { status: "D", path: "shapes/x.step" },
      { status: "D", path: "sub/b.kicad_sch" },
    ]);
    const { message } = (await history.commitInfo(second!.commit))!;
    expect(message).toBe("gavrovesk step after tool-1\n\nLeft out: out/**");

    // what KiCad holds in memory is recorded instead of the file, but only for files of the design
    const given = [
      { path: "a.kicad_sch", data: "unsaved" },
      { path: "out/panel.kicad_pcb", data: "x" },
    ];
    const third = await history.capture(threadChain("c1"), null, undefined, { given });
    expect(String(await history.read(third!.commit, "a.kicad_sch"))).toBe("unsaved");
    expect([...(await history.tree(third!.commit)).keys()]).not.toContain("out/panel.kicad_pcb");

    // what others did beside a change since an earlier version is left to the next one
    const beside = { version: first!.commit, but: ["a.kicad_sch"] };
    // The tree is that of the first version with only a.kicad_sch taken from disk. The excluded
    // panel goes as well, because exclusion applies to the earlier version's files too.
    const fourth = await history.capture(threadChain("c2"), null, undefined, { beside });
    expect(await history.diff(first!.commit, fourth!.commit)).toEqual([
      { status: "M", path: "a.kicad_sch" },
      { status: "D", path: "out/panel.kicad_pcb" },
    ]);
    // The plain capture that follows picks up the rest: the four entries after the first two,
    // which the chain already has.
    expect((await history.capture(threadChain("c2"), null))!.files).toEqual(second!.files.slice(2));
    // With an empty but, nothing is taken from disk, so the result is the given version less what
    // is excluded. For the second version that equals the chain's head and gives null; for the
    // first it goes back to its files without the panel.
    const besides = async (version: string) =>
      (await history.capture(threadChain("c2"), null, undefined, { beside: { version, but: [] } }))?.commit ?? null;
    expect(await besides(second!.commit)).toBeNull();
    const without = [{ status: "D", path: "out/panel.kicad_pcb" }];
    expect(await history.diff(first!.commit, (await besides(first!.commit))!)).toEqual(without);

    expect(await history.nextOn(chain, first!.commit)).toBe(second!.commit);
    expect(await history.diff(null, first!.commit)).toEqual(first!.files);
    expect(await history.whereabouts([chain])).toMatchObject({ own: false, latest: expect.any(Number) });
    await expect(history.capture(projectChain("a/b"), null)).rejects.toThrow("Not a chain id: a/b.");
    expect(await history.has("HEAD")).toBe(false);
    expect(await history.has(first!.commit)).toBe(true);
  });

  it("keeps a person's repository as it is", async () => {
    const { top, root } = personsProject();
    put(root, { "a.kicad_pro": "{}", "b.kicad_sch": "staged" });
    git(top, "add", ".");
    const state = () => [git(top, "status", "--porcelain"), git(top, "rev-parse", "HEAD"), git(top, "stash", "list")];
    const before = state();
    const history = new DesignHistory(root);
    const step = await history.capture("c1", null);
    expect(step!.files.map((file) => file.path)).toEqual(["a.kicad_pro", "a.kicad_sch", "b.kicad_sch"]);
    expect(await history.locate()).toMatchObject({ prefix: "hard ware/Board [rev B]/", env: {} });
    expect(String(await history.read(step!.commit, "a.kicad_sch"))).toBe("one");
    await history.pack(0);
    expect(state()).toEqual(before);
    expect(existsSync(join(root, ".gavrovesk"))).toBe(false);

    // the person moves the project to a folder that their sparse checkout leaves out; earlier versions hold none of it
    const moved = new DesignHistory(join(top, "moved"));
    // The folder is missing at this point. The same object works after the rename, so a failed
    // lookup must not be remembered.
    await expect(moved.locate()).rejects.toThrow("ENOENT");
    renameSync(root, moved.root);
    git(top, "sparse-checkout", "set", "elsewhere");
    const next = await moved.capture("c1", null);
    const files = step!.files.map(({ path }) => ({ status: "A", path }));
    // Paths are relative to the project's own folder. The earlier version lies under the old
    // prefix, so seen from the moved folder it is empty and its three files all count as added.
    expect([next!.files, await moved.diff(step!.commit, next!.commit)]).toEqual([files, files]);
  });

  it("gives back line ends as they were, whatever the person's git converts", async () => {
    const settings = join(scratch("settings"), "gitconfig");
    writeFileSync(settings, "[core]\n\tautocrlf = true\n");
    const { GIT_CONFIG_GLOBAL } = process.env;
    process.env.GIT_CONFIG_GLOBAL = settings;
    try {
      const history = new DesignHistory(scratch("history"));
      // Mixed line ends are the telling case: converting to LF and back to CRLF would give both
      // lines the same end, and the mix would be lost.
      put(history.root, { "a.kicad_sch": "1\n2\r\n" });
      const step = await history.capture("c1", null);
      expect(String(await history.read(step!.commit, "a.kicad_sch"))).toBe("1\n2\r\n");
    } finally {
      // Assigning undefined to process.env would store the text "undefined", so a variable that
      // was not set has to be deleted.
      if (GIT_CONFIG_GLOBAL === undefined) delete process.env.GIT_CONFIG_GLOBAL;
      else process.env.GIT_CONFIG_GLOBAL = GIT_CONFIG_GLOBAL;
    }
  });

  it("goes on after a git that was killed, and refuses a chain that moved", async () => {
    const root = scratch("history");
    put(root, { "a.kicad_sch": "1" });
    const chain = projectChain("p1");
    const step = await new DesignHistory(root).capture(chain, null);
    const gitDir = join(root, ".gavrovesk/history.git");
    // What a killed git can leave: a held lock on the chain's index, an index that cannot be read,
    // and a held lock on its ref. Each alone could stop the next capture.
    put(gitDir, {
      "gavrovesk-project-p1.index.lock": "",
      "gavrovesk-project-p1.index": "damaged",
      "refs/gavrovesk/projects/p1/steps.lock": "",
    });
    // in another process, as after a restart
    const script = `
      const { DesignHistory, projectChain } = await import("@gavrovesk/hub/history");
      const history = new DesignHistory(process.argv[1]);
      const step = await history.capture(projectChain("p1"), null);
      console.log(step.parent);`;
    put(root, { "a.kicad_sch": "2" });
    const here = join(import.meta.dirname, "..");
    expect(tool(process.execPath, ["--input-type=module", "-e", script, root], { cwd: here }).trim()).toBe(
      step!.commit,
    );

    const history = new DesignHistory(root);
    const head = await history.head(chain);
    // The last argument is the head the caller expects. The other process has moved the chain on,
    // so the expectation no longer holds and nothing changes.
    expect(await history.advance(chain, step!.commit, step!.commit)).toBe(false);
    expect(await history.retract(chain, step!.commit)).toBe(false);
    // Only the newest version can be taken back, so the two go in reverse order until the chain
    // has no head. The commit itself can still be looked up afterwards.
    expect(await history.retract(chain, head!)).toBe(true);
    expect(await history.retract(chain, step!.commit)).toBe(true);
    expect(await history.head(chain)).toBeNull();
    expect(await history.has(head!)).toBe(true);
  });

  it("packs a private repository and loses nothing", async () => {
    const root = scratch("history");
    const history = new DesignHistory(root);
    const commits: string[] = [];
    for (let i = 0; i < 5; i++) {
      put(root, { "a.kicad_sch": `version ${i}` });
      commits.push((await history.capture(draftChain("c1"), null))!.commit);
    }
    // Same files as the last draft, so this adds only a commit. The five captures before made a
    // blob, a tree and a commit each, which gives 5 × 3 + 1 = 16 loose objects, too few for the
    // limit of 1000.
    await history.capture(projectChain("p1"), null);
    await history.dropChain(draftChain("c1"));
    await history.pack(1000);
    const loose = () => tool("git", ["--git-dir", join(root, ".gavrovesk/history.git"), "count-objects"]);
    expect(loose()).toMatch(/^16 /);
    // git packs what no chain leads to only beside an earlier pack
    await history.pack(16);
    await history.pack(1);
    expect(loose()).toMatch(/^0 /);
    // This version was only on the dropped draft chain, so packing must keep objects that no chain
    // leads to.
    expect(String(await history.read(commits[2]!, "a.kicad_sch"))).toBe("version 2");

    rmSync(join(root, ".gavrovesk"), { recursive: true });
    expect(await history.head("c1")).toBeNull();
    expect(await history.capture("c1", null)).toMatchObject({ parent: null });
  });
});

it("runs no command that a project's own repository names", async () => {
  const mark = join(scratch("marks"), "ran");
  const command = `${mark}.sh`;
  writeFileSync(command, `#!/bin/sh\ntouch ${mark}\n`);
  chmodSync(command, 0o755);
  const trap = (gitDir: string) => {
    put(gitDir, {
      config: `[core]\n\tfsmonitor = ${command}\n\thooksPath = ${dirname(command)}\n\tignorecase = true
[filter "x"]\n\tclean = ${command}\n[include]\n\tpath = ${gitDir}/more\n`,
    });
    // Git calls the first after writing an index and the second on ref updates, both of which a
    // capture brings about. They sit in the repository's own hooks folder, which git uses when
    // hooksPath is not set.
    for (const hook of ["post-index-change", "reference-transaction"]) {
      put(gitDir, { [`hooks/${hook}`]: `#!/bin/sh\ntouch ${mark}\n` });
      chmodSync(join(gitDir, "hooks", hook), 0o755);
    }
  };
  // The attribute sends each file through filter x. The note is there so that .gavrovesk exists
  // when a file or link is placed in it.
  const project = (attributes = "* filter=x\n") => {
    const root = scratch("history");
    put(root, { "a.kicad_sch": "1", ".gitattributes": attributes, ".gavrovesk/note": "" });
    return { root, gitDir: join(root, ".gavrovesk/history.git") };
  };
  const direct = project();
  tool("git", ["init", "-q", "--bare", direct.gitDir]);
  trap(direct.gitDir);
  // Here the private folder has only HEAD and a commondir entry, through which git takes config
  // and objects from elsewhere.
  const common = project();
  const elsewhere = join(common.root, "elsewhere");
  tool("git", ["init", "-q", "--bare", elsewhere]);
  trap(elsewhere);
  put(common.gitDir, { HEAD: "ref: refs/heads/main\n", commondir: elsewhere });
  const file = project();
  const other = join(file.root, "other");
  tool("git", ["init", "-q", "--bare", other]);
  trap(other);
  writeFileSync(file.gitDir, `gitdir: ${other}\n`);
  const link = project();
  tool("git", ["init", "-q", "--bare", join(link.root, "other")]);
  trap(join(link.root, "other"));
  symlinkSync("../other", link.gitDir);
  // the person's filters are theirs, so here the trap is only in the settings and hooks
  const own = project("");
  git(own.root, "init", "-q");
  trap(join(own.root, ".git"));

  // the traps work
  tool("git", ["--git-dir", direct.gitDir, "--work-tree", direct.root, "add", "a.kicad_sch"]);
  expect(existsSync(mark)).toBe(true);
  rmSync(mark);

  for (const { root } of [direct, common, file, link, own]) {
    const history = new DesignHistory(root);
    const step = await history.capture("c1", null);
    put(root, { "a.kicad_sch": "2" });
    expect(await history.capture("c1", null)).toMatchObject({ parent: step!.commit });
    await history.blobHasher(["a.kicad_sch"], "c1").then((hasher) => hasher.onDisk(["a.kicad_sch"]));
    await history.pack(0);
    await history.mirror(step!.commit, "x");
    expect(existsSync(mark)).toBe(false);
  }
  // The file that stood in the repository's place is moved to the trash folder, not deleted.
  expect(readdirSync(join(file.root, ".gavrovesk/trash"), { recursive: true })).toContainEqual(
    expect.stringMatching(/history\.git$/),
  );
  expect(readFileSync(join(direct.gitDir, "config"), "utf8")).not.toMatch(/fsmonitor|filter|include|ignorecase/);
});

it("keeps a repository's formats when it writes its settings anew", async () => {
  const root = scratch("history");
  const gitDir = join(root, ".gavrovesk/history.git");
  // The object format stands in the config that gets rewritten. If it were lost, git would take
  // the repository for SHA-1, whose ids have 40 digits, not 64.
  tool("git", ["init", "-q", "--bare", "--object-format=sha256", gitDir]);
  put(root, { "a.kicad_sch": "1" });
  const history = new DesignHistory(root);
  expect((await history.capture("c1", null))!.commit).toHaveLength(64);
  const hasher = await history.blobHasher(["a.kicad_sch"]);
  expect([await hasher.asIs(Buffer.from("1"), "a.kicad_sch")]).toEqual(await hasher.onDisk(["a.kicad_sch"]));
});

it("opens a private repository for several at once", async () => {
  const root = scratch("project");
  // Six objects find no repository on disk and may race to create it; all have to end up with the
  // same one.
  const found = await Promise.all(Array.from({ length: 6 }, () => new DesignHistory(root).locate()));
  expect(new Set(found.map(({ gitDir }) => gitDir)).size).toBe(1);
});

it("writes a version into a folder and records that folder in turn", async () => {
  const { root } = personsProject();
  // With eol=crlf git stores LF and writes CRLF, so content differs between the repository and the
  // folder.
  put(root, { "x/run.kicad_sch": "y", ".gitattributes": "*.kicad_sch text eol=crlf\n" });
  chmodSync(join(root, "x/run.kicad_sch"), 0o755);
  symlinkSync("a.kicad_sch", join(root, "l.kicad_sch"));
  const history = new DesignHistory(root);
  const step = await history.capture("c1", null);
  const { dir, root: copy } = await history.checkout(step!.commit);
  try {
    expect(copy).toBe(await history.rootIn(dir));
    expect(readFileSync(join(copy, "x/run.kicad_sch"), "utf8")).toBe("y");
    const draft = await history.capture(draftChain("c1"), null, "draft", { workTree: dir });
    expect(draft!.tree).toBe(step!.tree);
    put(copy, { "a.kicad_sch": "changed\r\n" });
    const next = await history.capture(draftChain("c1"), null, "draft", { workTree: dir });
    expect(next!.files).toEqual([{ status: "M", path: "a.kicad_sch" }]);
    const change = (await history.diffRaw(step!.commit, next!.commit))[0]!;
    // readRaw gives the stored bytes with LF; readBlobs also takes the path and so applies the
    // CRLF rule for it.
    expect(String(await history.readRaw(change.newBlob!))).toBe("changed\n");
    expect((await history.readBlobs([{ blob: change.newBlob!, path: "a.kicad_sch" }])).map(String)).toEqual([
      "changed\r\n",
    ]);
  } finally {
    rmSync(dir, { recursive: true });
  }
  rmSync(join(root, "a.kicad_sch"));
  symlinkSync("x/run.kicad_sch", join(root, "a.kicad_sch"));
  const linked = await history.capture("c1", null);
  // A file that became a link changes the tree, so a version is made, but its list of files stays
  // empty. The raw comparison shows the type change from a regular file, 100644, to a link,
  // 120000.
  expect(linked!.files).toEqual([]);
  expect(await history.diffRaw(step!.commit, linked!.commit)).toMatchObject([
    { status: "T", path: "a.kicad_sch", oldMode: "100644", newMode: "120000" },
  ]);
});

it("keeps documents byte for byte on chains of their own", async () => {
  const root = scratch("history");
  const history = new DesignHistory(root);
  const chain = settingsChain("p1");
  const files = [
    { name: "fab.json", path: ".gavrovesk/fab.json" },
    { name: "panel.json", path: ".gavrovesk/panel.json" },
  ];
  expect(await history.recordFiles(chain, files, "none")).toBeNull();
  expect(existsSync(join(root, ".gavrovesk"))).toBe(false);
  // The text attribute would turn CRLF into LF in a normal git add; documents must not follow it.
  // The empty panel.json counts as a document, unlike a missing one.
  put(root, { ".gitattributes": "* text\n", ".gavrovesk/fab.json": "{}\r\n", ".gavrovesk/panel.json": "" });
  const first = await history.recordFiles(chain, files, "settings");
  expect(String(await history.documentFile(first!, "fab.json"))).toBe("{}\r\n");
  expect(await history.recordFiles(chain, files, "again")).toBeNull();
  rmSync(join(root, ".gavrovesk/panel.json"));
  const second = await history.recordFiles(chain, files, "");
  expect(await history.documentFile(second!, "panel.json")).toBeNull();
  expect(await history.commitInfo(second!)).toMatchObject({ parent: first, message: "" });
  await expect(history.documentCommit([{ name: "a/b", data: "" }], null, "")).rejects.toThrow(
    "Not a document name: a/b.",
  );
  const loose = await history.documentCommit([{ name: "sim.json", data: "x" }], null, "Sim rev 1: edit");
  // The chain is still empty, so expecting first as its head fails, while expecting null succeeds.
  expect(await history.advance(simChain("p1"), loose, first)).toBe(false);
  expect(await history.advance(simChain("p1"), loose, null)).toBe(true);

  await history.setCheckpoint("k1", first);
  await expect(history.setCheckpoint("k/1", first)).rejects.toThrow("Not a checkpoint id: k/1.");
  await history.setCheckpoint("k1", null);
  await expect(history.tree("0".repeat(40))).rejects.toThrow(GitError);
});

it("works out the same blob ids as git, and reads files together as one by one", async () => {
  const next = random(7);
  const pick = <T>(list: readonly T[]) => list[Math.floor(next() * list.length)]!;
  const attributes = ["text", "-text", "!text", "text=auto", "text=unset", "text=set", "binary", "crlf", "-crlf"];
  attributes.push("crlf=input", "eol=lf", "eol=crlf", "filter=up", "filter=none", "ident", "ident=set", "-ident");
  attributes.push("working-tree-encoding=UTF-16LE");
  // Chosen to meet the rules that can change stored bytes: line ends, $Id$ keywords, and a NUL,
  // which makes git treat content as binary.
  const pieces = ["\n", "\r\n", "\r", "a", "$Id$", "é", "\0", "$Id: old $"];
  // null writes autocrlf with no value, which git reads as true; undefined leaves the setting out.
  const settings = ["", "true", "false", "input", "0", "no", "off", "on", "TRUE", null, undefined];
  const count = rounds(500);
  let answered = 0;
  for (const own of [true, false]) {
    for (const setting of settings) {
      const root = scratch("history");
      if (own) git(root, "init", "-q");
      // Spreads count over the 11 settings and both kinds of repository: 500 / 11 / 2 is about
      // 22.7, so 23 files each. The names hold quotes, backslashes, line breaks and brackets,
      // which git quotes or reads as patterns.
      const names = Array.from({ length: Math.ceil(count / settings.length / 2) }, (_, i) =>
        pick([`f${i}.kicad_sch`, `ü ${i}/"q\\.kicad_sch`, `n\n${i}.kicad_sch`, `[${i}].kicad_pcb`]),
      );
      // About seven in ten files get a line of one to three attributes. A pattern such as *1* can
      // also match names with 10 to 19, so lines overlap and later ones win.
      const lines = names.flatMap((_, i) =>
        next() < 0.7 ? [`*${i}* ${Array.from({ length: 1 + next() * 3 }, () => pick(attributes)).join(" ")}`] : [],
      );
      put(root, { ".gitattributes": `${lines.join("\n")}\n` });
      for (const name of names) put(root, { [name]: Array.from({ length: next() * 8 }, () => pick(pieces)).join("") });
      if (own) {
        // Only a person's repository defines the filter up, which changes the content; filter=none
        // names one that has no definition here.
        const config = `[filter "up"]\n\tclean = tr a-z A-Z\n`;
        const value = setting === undefined ? "" : `[core]\n\tautocrlf${setting === null ? "" : ` = ${setting}`}\n`;
        writeFileSync(join(root, ".git/config"), config + value, { flag: "a" });
      }
      const history = new DesignHistory(root);
      const hasher = await history.blobHasher(names);
      const ids = new Map<string, string>();
      for (const name of names) {
        const id = await hasher.asIs(readFileSync(join(root, name)), name);
        // A null id means that the hasher gives no answer for this file, so it is left out of the
        // comparison.
        if (id !== null) ids.set(name, id);
      }
      answered += ids.size;
      // this asks git
      expect(await hasher.onDisk([...ids.keys()])).toEqual([...ids.values()]);
      if (!own) continue;
      const files = [...ids].map(([path, blob]) => ({ path, blob }));
      git(root, "hash-object", "-w", "--no-filters", "--", ...ids.keys());
      const alone: Buffer[] = [];
      for (const file of files) alone.push(...(await history.readBlobs([file])));
      // Files may share a blob but differ in attributes, so contents must come back in order and
      // by path, not by blob alone.
      expect(await history.readBlobs(files)).toEqual(alone);
    }
  }
  // Guards against a hasher that passes by giving no answers: with a count of 500, more than 125
  // files need an id.
  expect(answered).toBeGreaterThan(count / 4);
});
