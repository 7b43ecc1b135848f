import { GitError, GitMissingError, git, gitAvailable, gitBytes, gitMaybe } from "@gavrovesk/hub/history/git";
import { expect, it } from "vitest";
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
  expect(await git(dir, ["version"])).toMatch(/^git version/);
  expect(await gitMaybe(dir, ["rev-parse", "HEAD"])).toBeNull();
  const error = await git(dir, ["cat-file", "-e", "x"]).catch((e) => e);
  expect(error).toMatchObject({ args: ["cat-file", "-e", "x"], code: 128 });
  expect(error.message).toMatch(/^git cat-file -e x failed \(128\): fatal: .*[^\n]$/);

  await git(dir, ["init", "-q"]);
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
  const few = ["-c", 'ulimit -n 64 && exec "$@"', "sh", process.execPath, "--input-type=module", "-e", script];
  expect(tool("sh", few, { cwd: import.meta.dirname })).toBe("GitError null EMFILE\n");
});
