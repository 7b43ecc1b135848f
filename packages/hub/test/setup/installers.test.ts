/*
 * Runs the installers' code against real child processes and scratch folders, with short shell
 * scripts where an installer would run. `sh` builds the commands that `runFollowed`,
 * `waitForInstaller` and `runInTerminal` start, and their exit code and output are compared. The
 * choice of a terminal and the live link's switch get what they ask of the computer as arguments,
 * so they can be tested for any platform or moment. For the disk image, a picked release goes to
 * `installKicadDmg`, with `fetch` replaced globally and the Mac's tools imitated by `tar`, `rm`
 * and a plain copy.
 */
import { execFileSync, spawn, spawnSync } from "node:child_process";
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { sha256 } from "@gavrovesk/hub/files";
import { type DmgOptions, installKicadDmg } from "@gavrovesk/hub/setup/dmg";
import { runFollowed, runInTerminal, waitForInstaller } from "@gavrovesk/hub/setup/installers";
import { switchKicadApi } from "@gavrovesk/hub/setup/livelink";
import { progressIn } from "@gavrovesk/hub/setup/progress";
import { pickKicadRelease } from "@gavrovesk/hub/setup/release";
import { terminalLaunch } from "@gavrovesk/hub/setup/terminal";
import { afterEach, describe, expect, it, vi } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

// Only the disk image tests replace `fetch`; without this it would stay replaced for whatever runs
// after them.
afterEach(() => void vi.unstubAllGlobals());

/**
 * The second "sh" becomes `$0` of the script, so `args` begin at `$1`.
 */
const sh = (script: string, ...args: string[]) => ({ file: "sh", args: ["-c", script, "sh", ...args] });

// The last figure wins, and fractions are cut: 12.5 gives 12, and 500 of 969 MB, which is 51.6,
// gives 51. A pair of sizes goes before a percentage, so 1.0 of 2.0 GiB gives 50 despite the 40%
// after it. 0 B of 0 B gives no percentage at all, not a division by zero.
it.each([
  ["Status: Running\nPercentage:\t45\n", "installing 45"],
  ["\x1b[32mDownloading packages\x1b[0m 3%\rDownloading packages 12.5 %", "downloading 12"],
  ["Downloading https://x\n  ██▒▒  500 MB /  969 MB", "downloading 51"],
  ["1.0 GiB / 2.0 GiB\n40%", "installing 50"],
  ["fetch 0 B / 0 B 40%", "downloading null"],
  ["Downloading 100%\nExtracting", "installing 100"],
  ["installed 3 packages", "installing null"],
  ["Resolving dependencies", null],
])("reads the progress of %j", (output, expected) => {
  const progress = progressIn(output);
  // A null result passes through `&&` as null, so the last row differs from one with a phase but
  // no percentage.
  expect(progress && `${progress.phase} ${progress.percent}`).toBe(expected);
});

describe("a followed program", () => {
  it("gets its input, and only the end of its output is kept", async () => {
    // 300,000 bytes of "y\n" and then the echoed input make 300,002, of which the last 100,000
    // stay. The tail shows that the cut is at the front and that the input arrived.
    const { code, output } = await runFollowed(sh("yes | head -c 300000; cat; exit 3"), { stdin: "Y\n" });
    expect([code, output.length, output.slice(-4)]).toEqual([3, 100_000, "y\nY\n"]);
    // A program that can't be started resolves with a null code and the reason as its output; it
    // does not reject.
    expect(await runFollowed({ file: "nothing", args: [] })).toEqual({ code: null, output: "spawn nothing ENOENT" });
  });

  it("is killed when it ignores its cancel", async () => {
    const cancel = new AbortController();
    const options = { signal: cancel.signal, onOutput: () => cancel.abort() };
    // The shell ignores SIGTERM and would sleep for 15 minutes, so the test ends in time only if
    // something stronger follows. What was printed before the cancel is kept.
    expect(await runFollowed(sh("trap '' TERM; echo on; sleep 900"), options)).toEqual({ code: null, output: "on\n" });
    // The signal is already aborted here, so "on" must not appear.
    expect(await runFollowed(sh("echo on"), options)).toEqual({ code: null, output: "Canceled" });
  });

  it("may leave a service behind, which goes on writing", async () => {
    const cwd = scratch();
    // The loop also ends once the folder is gone, so a failed test leaves no endless process.
    // `touch` follows `echo more`, so `lived` appears only if writing to the inherited output did
    // not end the service.
    const service = "until [ -e go ] || [ ! -d $PWD ]; do sleep 0.1; done; echo more; touch lived";
    // The service still holds the output open, so the result has to come from the exit of the main
    // shell and not from the end of the stream.
    expect(await runFollowed(sh(`(${service}) & echo done`), { cwd })).toEqual({ code: 0, output: "done\n" });
    writeFileSync(join(cwd, "go"), "");
    await expect.poll(() => existsSync(join(cwd, "lived"))).toBe(true);
  });

  it("that opens a dialog is waited for until the tool is there", async () => {
    // The mock records a call before running it, so the third call is the first to answer true.
    const done = vi.fn(async () => done.mock.calls.length > 2);
    expect((await waitForInstaller(sh("echo Already installed; exit 1"), { done, pollMs: 1 })).code).toBe(0);
    expect((await waitForInstaller(sh("exit 1"), { done })).code).toBe(1);
    // Still three: the second program failed without saying that it was already installed, so
    // `done` was not asked and its code 1 stood.
    expect(done).toHaveBeenCalledTimes(3);
  });
});

describe("terminals", () => {
  // Linux's `script` takes other options than the Mac's.
  const open = async (file: string) => {
    // The recording command becomes a plain redirection into the same quoted log file, which a
    // shell accepts in front of a command.
    const text = readFileSync(file, "utf8").replace(/\/usr\/bin\/script -q -F ('[^']*')/, ">$1");
    spawn("sh", ["-c", text], { env: { ...process.env, SHELL: "true" }, stdio: "ignore" });
  };

  it("follow an install through the window's files, and remove them", async () => {
    const folder = scratch();
    // The quote and the dollar sign must pass through the written shell file unchanged; an
    // expanded `$HOME` would show in the output.
    const ran = await runInTerminal(sh('echo "$1"; exit 4', "it's $HOME"), folder, { open, pollMs: 1000 });
    expect(ran).toEqual({ code: 4, output: "it's $HOME\n" });
    // `spawnSync` returns after its process has ended, so the pid file names a dead process, as
    // after a window is closed.
    const gone = async (file: string) => writeFileSync(file.replace(/command$/, "pid"), `${spawnSync("true").pid}`);
    const closed = await runInTerminal(sh(""), folder, { open: gone, pollMs: 1 });
    expect(closed).toEqual({ code: null, output: "\nThe Terminal window was closed." });
    // Nothing is opened and no pid file appears, so the wait gives up after `startMs`. The empty
    // folder below covers all three runs, which share it.
    const never = await runInTerminal(sh(""), folder, { open: async () => {}, pollMs: 1, startMs: 1 });
    expect([never.output, readdirSync(folder)]).toEqual(["\nTerminal did not start the install.", []]);
  });

  const desktop = { DISPLAY: ":0" };
  it.each<[NodeJS.Platform, string, Record<string, string>, string, string | null]>([
    ["linux", "konsole", {}, "/a", null],
    ["linux", "", desktop, "/a", null],
    ["linux", "konsole gnome-terminal", { ...desktop, TERMINAL: "gone" }, "/a", "gnome-terminal -- /bin/sh -c"],
    ["linux", "konsole /opt/kitty", { ...desktop, TERMINAL: "/opt/kitty" }, "/a", "/opt/kitty /bin/sh -c"],
    ["darwin", "", {}, "/a", "/usr/bin/open -a Terminal /l"],
    ["win32", "wt", {}, "C:\\a.exe", "wt new-tab cmd.exe /k C:\\a.exe login"],
    ["win32", "", {}, "C:\\a.exe", 'cmd.exe /d /c start "Vesk" cmd.exe /k C:\\a.exe login'],
    ["win32", "wt", {}, "C:\\R&D\\a.exe", 'cmd.exe /d /c start "Vesk" cmd.exe /k call "C:\\R&D\\a.exe" login'],
    ["win32", "wt", {}, "C:\\a;b.exe", 'cmd.exe /d /c start "Vesk" cmd.exe /k call "C:\\a;b.exe" login'],
  ])("are chosen on %s among %j", (platform, there, env, program, expected) => {
    // `there` lists the programs that exist, separated by spaces; any other name is not found,
    // such as the "gone" that `TERMINAL` asks for in one row.
    const find = (name: string) => (there.split(" ").includes(name) ? name : null);
    const launch = terminalLaunch(platform, [program, "login"], find, env, "/l");
    // Cuts off the script that Linux terminals are given, from its `"$0"` on, so only the terminal
    // and its own arguments are compared.
    expect(launch && [launch.file, ...launch.args].join(" ").split(' "$0"')[0]).toBe(expected);
  });
});

describe("the live link's switch", () => {
  // Months count from 0, so this clock stands at 2026-10-29 01:30:00, the time in the backup names
  // below.
  const never = { running: async () => false, now: () => new Date(2026, 9, 29, 1, 30) };
  function settings(text: string | null) {
    const folder = scratch();
    if (text !== null) writeFileSync(join(folder, "kicad_common.json"), text, { mode: 0o640 });
    return { folder, file: join(folder, "kicad_common.json") };
  }

  it("writes through a link, keeping the other settings, their order and the file's mode", async () => {
    const dotfile = settings('{"a":1,"api":{"enable_server":false,"b":2},"z":[]}').file;
    const { file } = settings(null);
    symlinkSync(dotfile, file);
    // The backup is named after the link, not after the file it points to.
    expect(await switchKicadApi(file, true, never)).toBe(`${file}.2026-10-29-013000.bak`);
    // Whitespace is stripped before comparing, so the order of the keys is checked but the layout
    // is not.
    expect(readFileSync(dotfile, "utf8").replace(/\s/g, "")).toBe('{"a":1,"api":{"enable_server":true,"b":2},"z":[]}');
    expect([lstatSync(file).isSymbolicLink(), statSync(file).mode & 0o777]).toEqual([true, 0o640]);
    // Already on: null says that nothing was changed and no backup made.
    expect(await switchKicadApi(file, true, never)).toBeNull();
    // The clock has not moved and the name ending in 013000 is taken, so the next second is used
    // rather than overwriting the first backup.
    expect(await switchKicadApi(file, false, never)).toBe(`${file}.2026-10-29-013001.bak`);
    expect(readFileSync(dotfile, "utf8").replace(/\s/g, "")).toBe('{"a":1,"api":{"enable_server":false,"b":2},"z":[]}');
  });

  it.each([
    [null, 0, "Open KiCad once", 0],
    ["{", 0, "Settings unreadable", 1],
    ["[]", 0, "Settings unreadable", 1],
    ['{"api":null}', 0, "Settings unreadable", 1],
    ["{}", 1, "Close KiCad first", 1],
    ["{}", 2, "Close KiCad first", 2],
  ])("leaves %j as it is (KiCad runs at question %i)", async (text, runsAt, short, files) => {
    // `runsAt` is the number of the question that finds KiCad running, with 0 for none. At
    // question 1 only the settings file exists; at question 2 the backup has been made too, hence
    // two files, but the settings are still unwritten.
    const { folder, file } = settings(text);
    let asked = 0;
    await expect(switchKicadApi(file, true, { running: async () => ++asked === runsAt })).rejects.toMatchObject({
      short,
    });
    expect([existsSync(file) ? readFileSync(file, "utf8") : null, readdirSync(folder).length]).toEqual([text, files]);
  });
});

describe("KiCad's disk image", () => {
  const source = scratch();
  mkdirSync(join(source, "KiCad", "KiCad.app"), { recursive: true });
  // The archive's bytes serve as the image, so its size and digest are real and unpacking it
  // yields `KiCad/KiCad.app`.
  const image = execFileSync("tar", ["-cf", "-", "-C", source, "KiCad"]);
  const name = "kicad-unified-universal-10.0.10.dmg";
  // The digest is given in upper case and must still match.
  const digest = `sha256:${sha256(image).toUpperCase()}`;
  const assets = [{ name, size: image.length, digest, browser_download_url: "https://mirror.test/dmg" }];
  // Only 10.0.10 has assets, and it must win. Compared as text, 10.0.9 would come after it;
  // 10.1.0-rc1 is a prerelease and 10.0.11 a draft.
  const release = pickKicadRelease([
    ...["9.0.11", "10.0.9", "10.1.0-rc1"].map((tag_name) => ({ tag_name })),
    { tag_name: "10.0.11", draft: true },
    { tag_name: "10.0.10", assets },
  ])!;

  /** A Mac with an older KiCad, on which a disk image is a tar archive. */
  function mac(answers: (Buffer | number)[], { free = 1e10, copies = true } = {}) {
    const [work, applications] = [scratch(), scratch()];
    mkdirSync(join(applications, "KiCad"));
    // Each request takes the next answer: a number is a bare status, a buffer the body of a
    // success. The order of `answers` is thus the order of the downloads.
    vi.stubGlobal("fetch", async () => {
      const answer = answers.shift()!;
      return typeof answer === "number" ? new Response(null, { status: answer }) : new Response(new Uint8Array(answer));
    });
    // Tells the Mac's tools apart by their first argument: attach unpacks the image into the
    // folder named last, detach removes it, and anything else is a copy. The copy is made even
    // when it is to report failure, so the install has something half done to clear away.
    const run: typeof runFollowed = async ({ args }) => {
      if (args[0] === "attach") return runFollowed(sh('tar -xf "$1" -C "$2"', args[1]!, args.at(-1)!));
      if (args[0] === "detach") return runFollowed(sh('rm -r "$1"/KiCad', args[1]!));
      cpSync(args[0]!, args[1]!, { recursive: true });
      return { code: copies ? 0 : 1, output: "ditto: full" };
    };
    const options: DmgOptions = { work, machine: { run, applications: [applications], freeBytes: async () => free } };
    return {
      install: installKicadDmg(release, options),
      // A function, because the folders must be read after the install has settled.
      left: () => [...readdirSync(work), ...readdirSync(applications)],
    };
  }

  it("comes from the mirror when KiCad's server lacks it, and goes beside an older KiCad", async () => {
    // The 404 uses up the first request, so the image can only come from the second.
    const { install, left } = mac([404, image]);
    expect(existsSync(join(await install, "KiCad.app"))).toBe(true);
    expect(left()).toEqual(["KiCad", "KiCad 10"]);
  });

  // The zeros are as long as the image, so only the digest gives them away, and the good image
  // next in line must not be used instead. 5e9 free bytes are fewer than the 6.0 GB needed. The
  // failed copy has already put files in place.
  it.each([
    [[Buffer.alloc(image.length), image], {}, `${name} does not match the SHA-256 KiCad publishes`],
    [[image], { free: 5e9 }, /^Not enough space: 6.0 GB needed in .*, 5.0 GB free.$/],
    [[image], { copies: false }, "Copying KiCad failed: ditto: full"],
  ])("leaves nothing after failure %#", async (answers, options, message) => {
    const { install, left } = mac(answers, options);
    await expect(install).rejects.toThrow(message);
    // The work folder is counted as well, so neither a download nor a mounted image may remain.
    expect(left()).toEqual(["KiCad"]);
  });
});
