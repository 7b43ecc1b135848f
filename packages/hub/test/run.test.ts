/*
 * Runs real Node processes through run and looks up real files through findCommand. The run tests
 * cover how an end is reported, what is handed to the program, both limits and what happens to
 * processes that the program started. The findCommand tests lay out files below one shared
 * temporary folder and pass the environment and platform in, so Windows' rules are tested on other
 * systems too.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findCommand } from "@gavrovesk/hub/env";
import { run } from "@gavrovesk/hub/run";
import { afterAll, describe, expect, it } from "vitest";

const dir = mkdtempSync(join(tmpdir(), "gavrovesk-run-test-"));
afterAll(() => rmSync(dir, { recursive: true, force: true }));

const node = (script: string, options = {}) => run(process.execPath, ["-e", script], options);

const alive = (pid: number) => {
  try {
    // Signal 0 delivers nothing and throws if the process is gone, which the catch turns into
    // false. The state is then read from Linux's /proc.
    process.kill(pid, 0);
    // a dead process that nobody has waited for yet still has its number
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return false;
  }
};

describe("run", () => {
  it("tells how a program ended, with what it wrote", async () => {
    expect(await node('process.stdout.write("aé"); console.error("b")')).toEqual({
      code: 0,
      stdout: "aé",
      stderr: "b\n",
    });
    expect(await node('console.log("a"); process.exitCode = 3')).toMatchObject({
      code: 3,
      error: expect.any(Error),
      stdout: "a\n",
    });
    // A program ended by a signal has no exit code of its own, so it is told as -1, like one that
    // never started.
    expect(await node('process.kill(process.pid, "SIGTERM")')).toMatchObject({ code: -1, error: expect.any(Error) });
    for (const [program, args] of [
      [join(dir, "none"), []],
      [process.execPath, ["a\0b"]],
    ] as const)
      expect(await run(program, args)).toMatchObject({ code: -1, error: expect.any(Error), stdout: "", stderr: "" });
  });

  it("passes arguments and the environment as they are", async () => {
    const result = await run(
      process.execPath,
      ["-p", "process.argv[1] + process.env.A + process.env.HOME", "$(x) 'y'"],
      {
        env: { A: "1" },
      },
    );
    // The shell characters arrive untouched, and HOME is undefined because the given env replaces
    // the parent's environment instead of adding to it.
    expect(result.stdout).toBe("$(x) 'y'1undefined\n");
  });

  it("stops a program at its time limit", async () => {
    expect(await node("setInterval(() => {}, 1000)", { timeoutMs: 50 })).toMatchObject({
      code: -1,
      error: expect.any(Error),
    });
  });

  it("stops a program at its output limit, with everything that it started, and keeps the output up to it", async () => {
    const result = await node(
      `const child = require("node:child_process").spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
       process.stdout.write(child.pid + "\\n"); for (;;) process.stdout.write("é".repeat(1000))`,
      { maxBuffer: 1000 },
    );
    expect(result).toMatchObject({ code: -1, error: expect.any(Error) });
    const [pid = "", rest = ""] = result.stdout.split("\n");
    // The limit counts bytes, and "é" takes two in UTF-8. With a pid of 4 digits and its newline,
    // 995 bytes are left: 497 whole characters, and the odd byte must not show up as a broken one.
    expect(rest).toBe("é".repeat(Math.floor((1000 - pid.length - 1) / 2)));
    await expect.poll(() => alive(Number(pid))).toBe(false);
  });

  it("answers when the program has ended though something it left running holds its output", async () => {
    const result = await node(
      `const child = require("node:child_process").spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { stdio: "inherit" });
       console.log(child.pid); child.unref()`,
    );
    expect(result.code).toBe(0);
    // The child inherited stdout and keeps it open, so waiting for the stream to close would never
    // end. It is left running, hence the kill that follows.
    expect(alive(Number(result.stdout))).toBe(true);
    process.kill(Number(result.stdout), "SIGKILL");
  });
});

describe("findCommand", () => {
  const file = (path: string, mode = 0o755) => {
    mkdirSync(join(dir, path, ".."), { recursive: true });
    writeFileSync(join(dir, path), "");
    chmodSync(join(dir, path), mode);
    return join(dir, path);
  };

  it("takes the first executable file of the search path", () => {
    file("a/tool", 0o644);
    mkdirSync(join(dir, "b/tool"), { recursive: true });
    const tool = file("c/tool");
    // The search path passes a file without the executable bit, a folder of the right name and an
    // empty entry before it reaches c/tool.
    const env = { PATH: ["a", "b", "", "c"].map((name) => name && join(dir, name)).join(":") };
    expect(findCommand("tool", env, "linux")).toBe(tool);
    expect(findCommand(tool, {}, "linux")).toBe(tool);
    expect(findCommand("other", env, "linux")).toBeNull();
  });

  it("keeps to Windows' rules there", () => {
    file("w/agent");
    const cmd = file("w/agent.cmd", 0o644);
    const store = join(dir, "WindowsApps");
    mkdirSync(store);
    // The links lead nowhere, so a check that follows them finds nothing. winget must be found all
    // the same, but python must not.
    for (const name of ["winget.exe", "python.exe"]) symlinkSync(join(dir, "unreachable"), join(store, name));
    const env = { Path: `"${join(dir, "w")}";${store}`, PATHEXT: ".exe;.cmd" };
    expect(existsSync(join(store, "winget.exe"))).toBe(false);
    // The file named plainly "agent" is passed over, since its name has no ending from PATHEXT.
    // The mode 0o644 of agent.cmd does not matter here.
    expect(findCommand("agent", env, "win32")).toBe(cmd);
    expect(findCommand("agent.cmd", env, "win32")).toBe(cmd);
    expect(findCommand("winget", env, "win32")).toBe(join(store, "winget.exe"));
    expect(findCommand("python", env, "win32")).toBeNull();
  });
});
