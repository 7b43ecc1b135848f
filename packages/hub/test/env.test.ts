/*
 * Checks how commands are looked up on the search path, written for a terminal, started and ended,
 * and how a private home folder is judged. The platform and, where it matters, the environment are
 * arguments, so one machine runs the Linux and the Windows branches alike. `appendPath` and
 * `prependPath` change the environment object they get and return what they added. `findCommand`
 * and `terminalLine` are given real files in scratch folders.
 */
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  appendPath,
  cmdQuote,
  findCommand,
  homeNeedsWarning,
  killTree,
  launch,
  pathWith,
  prependPath,
  privateAclArgs,
  spawnCommand,
  terminalLine,
  withPath,
} from "@gavrovesk/hub/env";
import { describe, expect, test } from "vitest";
import { scratch } from "../../../testing/kicad.js";

test("folders join the search path once, under the name it has", () => {
  // "/b" is there already and "/c" is asked for twice, so one folder is added. Rewriting the path
  // also drops its empty entry.
  const posix = { PATH: "/a::/b" };
  expect(appendPath(["/b", "/c", "", "/c"], posix, "linux")).toEqual(["/c"]);
  expect(prependPath(["/d"], posix, "linux")).toEqual(["/d"]);
  expect(posix).toEqual({ PATH: "/d:/a:/b:/c" });
  // With nothing to add the string stays as it was, even with its empty entry.
  const untouched = { PATH: "/a::/b" };
  expect(appendPath(["/a"], untouched, "linux")).toEqual([]);
  expect(untouched).toEqual({ PATH: "/a::/b" });

  // Windows folders compare without regard to case, and the variable keeps the spelling `Path`.
  const windows = { Path: "C:\\A" };
  expect(appendPath(["c:\\a", "C:\\B"], windows, "win32")).toEqual(["C:\\B"]);
  expect(windows).toEqual({ Path: "C:\\A;C:\\B" });
  const none = {};
  appendPath(["C:\\B"], none, "win32");
  expect(none).toEqual({ Path: "C:\\B" });

  // Two spellings of one variable must not survive on Windows. On Linux `Path` is another
  // variable, so PATH starts from the system's default folders.
  expect(withPath({ Path: "x", PATH: "y", HOME: "h" }, "z", "win32")).toEqual({ PATH: "z", HOME: "h" });
  expect(pathWith({ Path: "x" }, ["/a"], "linux")).toEqual({ Path: "x", PATH: "/a:/usr/bin:/bin" });
  expect(pathWith({}, ["C:\\A"], "win32")).toEqual({ PATH: "C:\\A" });
});

test("a command is found as the system would find it", () => {
  const root = scratch("path");
  const file = (name: string, mode = 0o755) => {
    const path = join(root, name);
    mkdirSync(join(path, ".."), { recursive: true });
    writeFileSync(path, "");
    chmodSync(path, mode);
    return path;
  };
  // Not executable, so the search has to go on to the second folder.
  file("one/agent", 0o644);
  const program = file("two/agent");
  const shim = file("two/agent.cmd");
  const PATH = `${root}/one:${root}/two`;
  expect(findCommand("agent", { PATH }, "linux")).toBe(program);
  expect(findCommand(`${program}/nothing`, { PATH }, "linux")).toBeNull();

  // Entries may stand in quotes, which are no part of the folder's name.
  const Path = `"${root}/one";"${root}/two";${root}/WindowsApps`;
  const windows = (command: string) => findCommand(command, { Path, PATHEXT: ".exe;.cmd" }, "win32");
  expect(windows("agent")).toBe(shim);
  expect(windows("agent.cmd")).toBe(shim);
  // App execution aliases are links that lead nowhere.
  mkdirSync(join(root, "WindowsApps"));
  for (const name of ["winget.exe", "python.exe"]) symlinkSync("nowhere", join(root, "WindowsApps", name));
  expect(windows("winget")).toBe(join(root, "WindowsApps", "winget.exe"));
  expect(windows("python")).toBeNull();
});

test("a command line for a terminal has the program's path where only Vesk finds its name", () => {
  const root = scratch("path");
  const file = (name: string) => {
    mkdirSync(join(root, name, ".."), { recursive: true });
    writeFileSync(join(root, name), "", { mode: 0o755 });
    return join(root, name);
  };
  const [theirs, ours, spaced] = [file("one/their"), file("two/our"), file("Jane's two/spaced")];
  const shim = file("Jane's two/our.cmd");
  const env = { PATH: join(root, "one"), PATHEXT: ".cmd" };
  appendPath([join(root, "two"), join(root, "Jane's two")], env, "linux");
  expect(terminalLine("their login", theirs, env, "linux")).toBe("their login");
  expect(terminalLine("our login", ours, env, "linux")).toBe(`${ours} login`);
  // A POSIX shell can't escape an apostrophe within single quotes: they are closed, `\'` follows,
  // and they open again. PowerShell doubles it and needs `&` to run a quoted path.
  const line = terminalLine("spaced login", spaced, env, "linux");
  expect(line).toBe(`'${spaced.replace("'", "'\\''")}' login`);
  expect(terminalLine("our login", shim, env, "win32")).toBe(`& '${shim.replace("'", "''")}' login`);
  expect(terminalLine("our login", null, env, "linux")).toBe("our login");
});

test("Windows scripts go through its command interpreter, quoted", () => {
  const env = { PATH: "", ComSpec: "C:\\cmd.exe" };
  // With `/s` the interpreter strips the outermost quotes. The final backslash is doubled lest it
  // escape the closing quote, and `verbatim` keeps Node from quoting again.
  expect(launch("agent.CMD", ["a b", "c\\"], env, "win32")).toEqual({
    file: "C:\\cmd.exe",
    args: ["/d", "/s", "/c", '""agent.CMD" "a b" "c\\\\""'],
    verbatim: true,
  });
  expect(launch("agent.CMD", ["a b"], env, "linux")).toEqual({ file: "agent.CMD", args: ["a b"], verbatim: false });
  for (const arg of ["%PATH%", 'a"b', "a\nb", "a\rb", "a\0b"])
    expect(() => cmdQuote(arg)).toThrow(`Cannot pass ${JSON.stringify(arg)} to a .cmd program.`);
});

test("ending what never started does no harm", async () => {
  // The error event comes after this turn of the event loop, so the listener added below still
  // gets it.
  const child = spawnCommand("no-such-program-anywhere", []);
  expect(() => killTree(child, "SIGTERM", true)).not.toThrow();
  const error = await new Promise<NodeJS.ErrnoException>((resolve) => child.on("error", resolve));
  expect(error.code).toBe("ENOENT");
});

describe("a private home on Windows", () => {
  // A folder may begin with two dots and still lie in the user's home, as `..vesk` does.
  test.each([
    ["C:\\Users\\ada", false],
    ["C:\\Users\\ada\\..vesk", false],
    ["C:\\Users\\eve\\vesk", true],
    ["D:\\vesk", true],
  ])("%s needs a warning: %s", (home, warned) => {
    expect(homeNeedsWarning(home, "C:\\Users\\ada", "win32")).toBe(warned);
    expect(homeNeedsWarning(home, "C:\\Users\\ada", "linux")).toBe(false);
  });

  test("is granted to identifiers, not to names", () => {
    // The star tells icacls that an identifier follows; account names differ with the language of
    // Windows.
    expect(privateAclArgs("C:\\vesk", "S-1-5-21-7")).toEqual([
      "C:\\vesk",
      "/inheritance:r",
      ...["/grant:r", "*S-1-5-21-7:(OI)(CI)F"],
      ...["/grant:r", "*S-1-5-18:(OI)(CI)F"],
      ...["/grant:r", "*S-1-5-32-544:(OI)(CI)F"],
    ]);
  });
});
