/*
 * Drives the git runner through its failures: git missing from PATH, a refusal by git, output that
 * is too long, no file descriptors left, and a starter process that dies. A small separate process
 * starts git for the hub once it is up, and the last test follows process ids to show that it is
 * replaced when killed and ends with the hub. Cases that would ruin the test process run in child
 * processes.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { GitError, GitMissingError, git, gitAvailable, gitBytes, gitMaybe } from "@gavrovesk/hub/history/git";
import { expect, it, vi } from "vitest";
import { scratch, tool } from "../../../../testing/kicad.js";

it("finds git once it is installed, and tells its refusals from its absence", async () => {
  const dir = scratch("git");
  const { PATH } = process.env;
  process.env.PATH = dir;
  try {
    expect(await gitAvailable()).toBe(false);
    await expect(gitMaybe(dir, ["version"])).rejects.toThrow(GitMissingError);
    await expect(git(dir, ["version"])).rejects.toThrow(
      "History needs git: install it from Settings › Setup, or with your package manager",
    );
  } finally {
    process.env.PATH = PATH;
  }
  // Git's absence is not remembered: with PATH back, the same process finds it.
  expect(await git(dir, ["version"])).toMatch(/^git version/);
  expect(await gitMaybe(dir, ["rev-parse", "HEAD"])).toBeNull();
  const error = await git(dir, ["cat-file", "-e", "x"]).catch((e) => e);
  expect(error).toMatchObject({ args: ["cat-file", "-e", "x"], code: 128 });
  expect(error.message).toMatch(/^git cat-file -e x failed \(128\): fatal: .*[^\n]$/);

  await git(dir, ["init", "-q"]);
  // One byte over 64 MiB: gitBytes returns it whole, while git fails with a null code.
  const large = Buffer.alloc(64 * 1024 * 1024 + 1, "x");
  const blob = (await git(dir, ["hash-object", "-w", "--stdin"], {}, large)).trim();
  expect((await gitBytes(dir, ["cat-file", "blob", blob])).equals(large)).toBe(true);
  const over = await git(dir, ["cat-file", "blob", blob]).catch((e) => e);
  expect(over).toBeInstanceOf(GitError);
  expect(over.code).toBeNull();
});

it("tells when the hub can open no more files, and goes on", () => {
  const script = `
    import { openSync } from "node:fs";
    import { git, gitAvailable } from "@gavrovesk/hub/history/git";
    import { run } from "@gavrovesk/hub/run";
    await gitAvailable();
    try {
      for (;;) openSync("/dev/null");
    } catch {}
    const { name, code } = await git("/", ["version"]).catch((error) => error);
    console.log(name, code, (await run("git", ["version"])).error.code);`;
  // The second sh only fills $0, so "$@" starts with the Node path; exec keeps the lowered limit.
  const few = ["-c", 'ulimit -n 64 && exec "$@"', "sh", process.execPath, "--input-type=module", "-e", script];
  expect(tool("sh", few, { cwd: import.meta.dirname })).toBe("GitError null EMFILE\n");
});

it("starts git from a small process, goes on when that ends, and takes it and its git along", async () => {
  const dir = scratch("starter");
  const shell = (script: string) => git(dir, ["-c", `alias.sh=!${script}`, "sh"]);
  const patient = { timeout: 300_000, interval: 20 };
  const starter = () =>
    vi.waitFor(async () => {
      // $PPID is the git that runs this alias, so its parent is whatever started git.
      const pid = Number(await shell("ps -o ppid= $PPID"));
      // Until the starter is up, the hub itself may start git, so this is retried.
      expect(pid).not.toBe(process.pid);
      return pid;
    }, patient);
  const first = await starter();
  const cutOff = shell("echo $$ >pid && exec sleep 100").catch((error) => error);
  // Throws, and so retries, until the file exists and holds a whole line.
  const sleeper = await vi.waitFor(() => Number(/^\d+\n/.exec(readFileSync(join(dir, "pid"), "utf8"))![0]), patient);
  process.kill(first, "SIGKILL");
  expect(await cutOff).toMatchObject({ name: "GitError", code: null });
  // Signal 0 only tests whether the process exists; ESRCH means it is gone.
  await vi.waitFor(() => expect(() => process.kill(sleeper, 0)).toThrow("ESRCH"), patient);
  expect(await starter()).not.toBe(first);

  // The child hub kills itself with SIGKILL, so no exit handler can end its starter; the starter
  // has to notice on its own.
  const killed = `
    import { git } from "@gavrovesk/hub/history/git";
    const shell = (script) => git("/", ["-c", "alias.sh=!" + script, "sh"]);
    let pid;
    do pid = Number(await shell("ps -o ppid= $PPID")); while (pid === process.pid);
    console.log(pid);
    await shell("kill -9 " + process.pid + "; exec sleep 100");`;
  const options = { cwd: import.meta.dirname, encoding: "utf8" } as const;
  const { stdout, signal } = spawnSync(process.execPath, ["--input-type=module", "-e", killed], options);
  expect(signal).toBe("SIGKILL");
  await vi.waitFor(() => expect(() => process.kill(Number(stdout), 0)).toThrow("ESRCH"), patient);
});
