// Projects that come from elsewhere, or whose surroundings change: the history keeps every version, and nothing outside
// the project is written, read for a device, or run.

import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { writeFiles } from "@gavrovesk/hub/design/write";
import { projectChain } from "@gavrovesk/hub/history";
import { draftFolder } from "@gavrovesk/hub/hub/drafts/folder";
import { expect, it } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";
import { eventually } from "../../../../testing/wait.js";
import { ask, bearing, client, pair, remote, served } from "../server/clients.js";
import { start } from "../server/program.js";
import { type Stage, stage } from "./stage.js";

/**
 * The trailing arguments go to git as they are, and the output comes back as text, which `refs`
 * further down joins into one string and compares.
 */
const git = (cwd: string, ...args: string[]) => tool("git", args, { cwd });
/**
 * The result may be null, so callers either test for that or go through `?.files`. `commit` names
 * the recorded version, and `files` holds what changed since the one before.
 */
const capture = ({ hub, projectId }: Stage) => hub.history(projectId).capture(projectChain(projectId), null);
const put = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};

// Each case swaps one place that the hub writes to or clears for a link to a folder outside the
// project. Both a capture and a deletion then run, because the history uses the first two places
// and the removal of a design file uses the third.
it.each([".gavrovesk/history.git/refs/gavrovesk", ".gavrovesk/history.git/objects", ".gavrovesk/trash"])(
  "writes and deletes nothing behind a link at %s",
  async (place) => {
    const scene = await stage({ watch: false });
    const { root } = scene;
    const outside = scratch("outside");
    // The name ends in `.lock`, as git's own lock files do, and lies one folder deep. A search for
    // leftover locks that went through the link would find it and delete it.
    put(join(outside, "app/yarn.lock"), "");
    // The bare repository has to exist before the first capture, so that the hub meets a history
    // it did not make. It also creates `.gavrovesk`, without which the link for `trash` would have
    // no parent folder.
    git(root, "init", "-q", "--bare", ".gavrovesk/history.git");
    rmSync(join(root, place), { recursive: true, force: true });
    symlinkSync(outside, join(root, place));

    expect((await capture(scene))?.files).toHaveLength(2);
    // `data: null` stands for a deletion. The file is moved to the returned trash folder, which is
    // listed below.
    const { trash } = await writeFiles(root, [{ path: "amp.kicad_pro", data: null }]);
    expect(readdirSync(outside, { recursive: true })).toEqual(["app", "app/yarn.lock"]);
    // `lstatSync` does not follow links, so this holds only if a real folder has taken the place
    // of the link.
    expect(lstatSync(join(root, place)).isDirectory()).toBe(true);
    expect(readdirSync(trash!)).toEqual(["amp.kicad_pro"]);
  },
);

it("goes on with other projects, whatever the files of a clone lead to", async () => {
  const base = scratch("clones");
  const [own, made, clone] = [join(base, "own"), join(base, "made"), join(base, "clone")];
  for (const root of [own, made]) put(join(root, "amp.kicad_pro"), "{}");
  const row = (name: string) =>
    `(lib (name "${name}")(type "KiCad")(uri "\${KIPRJMOD}/own.kicad_sym")(options "")(descr ""))`;
  put(join(own, "sym-lib-table"), `(sym_lib_table (version 7) ${row("own")})`);
  put(join(own, "own.kicad_sym"), '(kicad_symbol_lib (symbol "TPS54331"))');
  // Git stores a link as the text of its target, so these links to devices survive the commit and
  // arrive in the clone unchanged. A read of `/dev/zero` never reaches an end, and one of
  // `/dev/ptmx` can wait for ever.
  mkdirSync(join(made, ".gavrovesk"));
  for (const name of ["brief.json", "plan.md", "fab.json", "panel.json"])
    symlinkSync("/dev/ptmx", join(made, ".gavrovesk", name));
  symlinkSync("/dev/zero", join(made, "sym-lib-table"));
  git(made, "init", "-q");
  git(made, "add", ".");
  git(made, "-c", "user.name=t", "-c", "user.email=t@t", "commit", "-q", "-m", "Amp");
  git(base, "clone", "-q", "made", "clone");
  // Git does not carry pipes, so this one is made in the clone itself. Opening a pipe for reading
  // normally blocks until somebody opens it for writing, which nobody does here.
  tool("mkfifo", [join(clone, ".gavrovesk/sim.json")]);
  put(join(clone, ".gavrovesk/layout.json"), "");
  // The file gets a length of 1 GiB without any data being written, far above the limit of 64 MB
  // that the refusal names.
  truncateSync(join(clone, ".gavrovesk/layout.json"), 2 ** 30);

  // Port 0 lets the system choose a free port. The address and the token are therefore taken from
  // the line that the program prints once it is up.
  const program = start(["--home", scratch("home"), "--port", "0"]);
  const link = new URL(await program.line(/^open: (.*)\n/m));
  const page = await client(link.origin, link.hash.replace("#token=", ""));
  const add = async (root: string) => (await page.ask("project.add", { root })) as { projectId: string };
  const [mine, theirs] = [await add(own), await add(clone)];
  // The three requests are sent without waiting, so that `fab.get` is answered while they may
  // still be open. For a refusal `ask` gives the text of the error, which is why `Promise.all` can
  // be compared with plain messages.
  const refused = ["brief.read", "sim.read", "layout.read"].map((method) => page.ask(method, theirs));
  expect((await page.call("fab.get", theirs)).ok).toBe(true);
  expect(await Promise.all(refused)).toEqual([
    `${clone}/.gavrovesk/brief.json is not a plain file.`,
    `${clone}/.gavrovesk/sim.json is not a plain file.`,
    `${clone}/.gavrovesk/layout.json is larger than 64 MB.`,
  ]);
  expect((await page.call("brief.read", mine)).ok).toBe(true);
  // The search is repeated until the symbol turns up, since the project's library need not be read
  // yet when the project has been added.
  await eventually(async () =>
    expect(await page.ask("library.search", { ...mine, query: "TPS54331" })).toMatchObject({
      symbols: [{ name: "TPS54331" }],
    }),
  );
  // A process that a signal kills has no exit code. A code of 0 therefore shows that the program
  // took the signal, closed down by itself and was not stuck in one of the reads.
  program.child.kill("SIGTERM");
  expect((await program.ended).code).toBe(0);
});

it("takes a pipe out of the history that came with a project", async () => {
  const scene = await stage({ watch: false });
  git(scene.root, "init", "-q", "--bare", ".gavrovesk/history.git");
  // Git reads `HEAD` to recognise a repository, so a pipe in its place would block every git
  // command on this history. The ordinary file goes first because `mkfifo` fails on a path that
  // exists.
  rmSync(join(scene.root, ".gavrovesk/history.git/HEAD"));
  tool("mkfifo", [join(scene.root, ".gavrovesk/history.git/HEAD")]);
  expect((await capture(scene))?.files).toHaveLength(2);
});

it("follows no link out of the person's git folder for locks, and leaves a linked .gavrovesk", async () => {
  const [own, linked] = [await stage({ watch: false }), await stage({ watch: false })];
  const [outside, wished] = [scratch("outside"), scratch("wished")];
  put(join(outside, "yarn.lock"), "");
  git(own.root, "init", "-q");
  // The link sits where the hub keeps its refs in the person's repository, and `locate` alone must
  // already leave the lock file behind it in place.
  symlinkSync(outside, join(own.root, ".git/refs/gavrovesk"));
  await own.hub.history(own.projectId).locate();
  expect(readdirSync(outside)).toEqual(["yarn.lock"]);

  // Here `.gavrovesk` itself is the link. Unlike the links inside it in the first test, it stays,
  // and the history is written through it into `wished`.
  symlinkSync(wished, join(linked.root, ".gavrovesk"));
  expect(await capture(linked)).not.toBeNull();
  expect(readdirSync(wished)).toEqual(["history.git"]);
});

it("does not take a folder that is laid out like a git folder for the person's repository", async () => {
  const scene = await stage({ watch: false });
  const { root } = scene;
  const ran = join(scratch("ran"), "ran");
  // `--bare .` lays `HEAD`, `objects`, `refs` and `config` straight into the project's root, which
  // git by itself would accept as a repository.
  git(root, "init", "-q", "--bare", ".");
  // The clean filter is a command that git runs when it adds a file, and `.gitattributes` below
  // applies it to every path. If a capture used this config, the file `ran` would appear.
  put(
    join(root, "config"),
    `[core]\nrepositoryformatversion = 0\nworktree = .\n[filter "x"]\nclean = touch ${ran} && cat\n`,
  );
  put(join(root, ".gitattributes"), "* filter=x\n");
  expect(await capture(scene)).not.toBeNull();
  expect([existsSync(ran), existsSync(join(root, ".gavrovesk/history.git"))]).toEqual([false, true]);
});

it("writes into no other repository that an unpacked .git names, and into each that is the project's own", async () => {
  const base = scratch("code");
  const code = join(base, "code");
  git(base, "init", "-q", "code");
  // A linked work tree needs a commit to check out, and an empty one is enough.
  git(code, "-c", "user.name=t", "-c", "user.email=t@t", "commit", "-q", "--allow-empty", "-m", "Start");
  git(code, "worktree", "add", "-q", "../linked");
  // Refs and the number of loose objects together show whether anything was written into `code`,
  // since a capture stored there would add to at least one of them.
  const refs = () => git(code, "for-each-ref") + git(code, "count-objects");
  const untouched = refs();
  const unpacked: Record<string, (root: string) => void> = {
    "another's .git": (root) => put(join(root, ".git"), `gitdir: ${code}/.git\n`),
    "a link to it": (root) => symlinkSync(join(code, ".git"), join(root, ".git")),
    "another's work tree": (root) => put(join(root, ".git"), `gitdir: ${code}/.git/worktrees/linked\n`),
    "a folder that borrows": (root) => {
      // The project has a real `.git` here, but `commondir` makes git take refs and objects from
      // `code`, so writing to it would end up there.
      git(root, "init", "-q");
      put(join(root, ".git/commondir"), `${code}/.git\n`);
    },
    "a work tree elsewhere": (root) => {
      // This `.git` lies in the project and yet names `code` as its work tree, so it does not
      // count as the project's own.
      git(root, "init", "-q");
      git(root, "config", "core.worktree", code);
    },
  };
  for (const [what, unpack] of Object.entries(unpacked)) {
    const scene = await stage({ watch: false });
    unpack(scene.root);
    // A version is recorded all the same, with the two files of a fresh project. `what` names the
    // failing case in the report.
    expect((await capture(scene))?.files, what).toHaveLength(2);
    expect(await scene.hub.history(scene.projectId).whereabouts([]), what).toMatchObject({ own: false });
  }
  // This has to be compared before the second table runs, because its cases add a work tree and a
  // submodule to `code` themselves.
  expect(refs()).toBe(untouched);

  const own: Record<string, (root: string) => void> = {
    "a separate git folder": (root) => git(root, "init", "-q", `--separate-git-dir=${join(base, "amp-git")}`),
    "a linked work tree": (root) => {
      // The new work tree's `.git` file is copied into the project, and `repair` then makes `code`
      // point back to the project. In the refused case above, the entry in `code` still points to
      // `linked`.
      git(code, "worktree", "add", "-q", "-b", "amp", join(base, "amp"));
      put(join(root, ".git"), readFileSync(join(base, "amp/.git"), "utf8"));
      git(root, "worktree", "repair");
    },
    "a submodule": (root) => {
      // Newer versions of git refuse to clone a submodule from a local path unless the file
      // protocol is allowed. `core.worktree` is then set to the project, so that the git folder
      // and the project name each other.
      git(code, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", code, "sub");
      put(join(root, ".git"), `gitdir: ${code}/.git/modules/sub\n`);
      git(code, "config", "--file", ".git/modules/sub/config", "core.worktree", root);
    },
  };
  for (const [what, make] of Object.entries(own)) {
    const scene = await stage({ watch: false });
    make(scene.root);
    expect((await capture(scene))?.files, what).toHaveLength(2);
    expect(await scene.hub.history(scene.projectId).whereabouts([]), what).toMatchObject({ own: true });
  }
});

it("records changes where the person's git takes files for unchanged", async () => {
  const scene = await stage({ watch: false });
  git(scene.root, "init", "-q");
  // With this setting git marks files as unchanged in its index and no longer looks at them. A
  // capture that relied on that index would miss the edit below.
  git(scene.root, "config", "core.ignoreStat", "true");
  await capture(scene);
  put(join(scene.root, "amp.kicad_pro"), '{"changed":1}');
  expect((await capture(scene))?.files).toEqual([{ status: "M", path: "amp.kicad_pro" }]);
});

// With `.` the project is the top of the new repository, with `..` it is a subfolder of it. Paths
// in versions must stay relative to the project in both cases.
it.each([".", ".."])("keeps the earlier versions after git init in %s", async (top) => {
  const scene = await stage({ watch: false });
  const { root, projectId } = scene;
  const sheet = join(root, "amp.kicad_sch");
  const first = readFileSync(sheet, "utf8");
  put(join(root, "old.kicad_sym"), "(old)");
  put(join(root, "kept.kicad_sym"), "(kept)");
  // `kept.kicad_sym` is left out of both early versions although it is on the disk. Once this file
  // is gone, it shows up as added.
  put(join(root, ".gavrovesk/history-exclude"), "kept.*\n");
  const old = (await capture(scene))!.commit;
  rmSync(join(root, "old.kicad_sym"));
  const next = (await capture(scene))!.commit;

  git(join(root, top), "init", "-q");
  const gitDir = join(root, top, ".git");
  const config = readFileSync(join(gitDir, "config"), "utf8");
  const ran = join(scratch("ran"), "ran");
  // A smudge filter runs when git writes files out, which is what a fork or a restore might do. It
  // is planted in the old history, so `ran` would betray any use of that config.
  git(root, "config", "--file", ".gavrovesk/history.git/config", "filter.x.smudge", `touch ${ran} && cat`);
  put(join(root, ".gitattributes"), "* filter=x\n");
  // The restart makes the hub look for the repository anew. `hub` is taken from the scene only
  // afterwards, because the one from before has been closed.
  await scene.restart();
  const { hub } = scene;
  const history = hub.history(projectId);
  put(sheet, "(kicad_sch later)");
  put(join(root, "new.kicad_sym"), "(new)");
  rmSync(join(root, ".gavrovesk/history-exclude"));
  const later = (await capture(scene))!.commit;

  expect(String(await hub.readFile(projectId, "amp.kicad_sch", old))).toBe(first);
  expect(await history.nextOn(projectChain(projectId), old)).toBe(next);
  // One commit comes from before `git init` and the other from after it, so the comparison has to
  // reach across both stores.
  expect(await history.diff(old, later)).toEqual([
    { status: "M", path: "amp.kicad_sch" },
    { status: "A", path: "kept.kicad_sym" },
    { status: "A", path: "new.kicad_sym" },
    { status: "D", path: "old.kicad_sym" },
  ]);
  await hub.createCheckpoint(projectId, "Before", old);
  const fork = await hub.forkRevision(projectId, old, "fork");
  expect(readFileSync(join(fork.root, "old.kicad_sym"), "utf8")).toBe("(old)");
  // Three files change: the sheet gets its first text, `old.kicad_sym` returns and `new.kicad_sym`
  // goes. `kept.kicad_sym` was excluded when the old version was recorded, so it is left alone.
  expect(await hub.restore(projectId, old)).toMatchObject({ ok: true, files: { length: 3 } });
  expect([readFileSync(sheet, "utf8"), existsSync(join(root, "new.kicad_sym"))]).toEqual([first, false]);
  expect(existsSync(join(root, "kept.kicad_sym"))).toBe(true);

  expect(existsSync(ran)).toBe(false);
  expect(readFileSync(join(gitDir, "config"), "utf8")).toBe(config);
  // Through `alternates` git borrows objects from another store. An entry here would tie the
  // person's repository to the history that is deleted next.
  expect(existsSync(join(gitDir, "objects/info/alternates"))).toBe(false);
  // The person's repository has the new versions, and needs nothing of the old one.
  rmSync(join(root, ".gavrovesk"), { recursive: true });
  git(root, "fsck", "--full");
  git(root, "cat-file", "-e", later);
});

it("leaves out a file whose name is not UTF-8", async () => {
  const scene = await stage({ watch: false });
  // The byte E4 is "ä" in Latin-1 but not valid UTF-8 in this place. A string would be encoded as
  // UTF-8 on the way to the disk, so the path has to be a buffer.
  const odd = Buffer.concat([Buffer.from(`${scene.root}/`), Buffer.from("Geh\xe4use.step", "latin1")]);
  writeFileSync(odd, "solid");
  put(join(scene.root, "Gehäuse 2.step"), "solid");
  const step = await capture(scene);
  expect(step?.files.map(({ path }) => path)).toEqual(["Gehäuse 2.step", "amp.kicad_pro", "amp.kicad_sch"]);
  const staged = scene.hub.createThread(scene.projectId, { mode: "review" });
  expect(await draftFolder(scene.hub, staged, true)).not.toBeNull();
  put(join(scene.root, "amp.kicad_pro"), '{"changed":1}');
  // Only the edited project file is put back. The odd file is in no version, and a restore must
  // not take that for a reason to delete it.
  expect(await scene.hub.restore(scene.projectId, step!.commit)).toMatchObject({ ok: true, files: { length: 1 } });
  expect(existsSync(odd)).toBe(true);
});

it("lets a device read no file outside the project through a link", async () => {
  const site = await served();
  const { root, home, projectId } = site.stage;
  put(join(home, "keys"), "secret");
  symlinkSync(join(home, "keys"), join(root, "keys.kicad_sch"));
  // The whole home folder is linked, so `lib/keys` is an ordinary file whose parent folder is the
  // link. Looking only at the last part of the path would not notice it.
  symlinkSync(home, join(root, "lib"));
  symlinkSync("amp.kicad_pro", join(root, "same.kicad_pro"));
  const front = await remote(site);
  const { token } = await pair(site, front, "phone");
  const get = async (base: string, credential: string, path: string) =>
    (await ask(base, "GET", `/api/file?project=${projectId}&path=${path}`, bearing(credential))).body;

  for (const path of ["keys.kicad_sch", "lib/keys"]) {
    expect(await get(front, token, path)).toBe(`Not a file in the project: ${path}`);
    // The same two paths are served to the local token, so the refusal depends on who asks and not
    // on the link alone.
    expect(await get(site.local, site.token, path)).toBe("secret");
  }
  expect(await get(front, token, "same.kicad_pro")).toBe("{}");
});
