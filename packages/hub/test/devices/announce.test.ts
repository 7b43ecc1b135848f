/*
 * Checks how the hub names itself on the network and keeps a helper program running: when it is
 * restarted, what is reported when it stops, and that it never outlives the hub. Real processes
 * are used, so sh and a tail that knows --pid must be present.
 */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { announce, instanceName, keepRunning, nextDelay, tied } from "@gavrovesk/hub/devices/announce";
import { expect, test } from "vitest";

test("a computer's name is cut to what the network takes", () => {
  // The limit is 63 bytes of UTF-8, not characters: 31 "é" take 62 and another would make 64. The
  // emoji needs four bytes after 60, so it is dropped whole.
  for (const [name, instance] of [
    ["a".repeat(100), "a".repeat(63)],
    ["é".repeat(40), "é".repeat(31)],
    [`${"a".repeat(60)}😀`, "a".repeat(60)],
    [" Lab\tPC ", "LabPC"],
    ["\u0007\n", "Vesk"],
  ] as const)
    expect(instanceName(name)).toBe(instance);
});

test("a program that keeps stopping is started ever later, after a long run at once", () => {
  let delay = 0;
  // Delays double from 2000 and stop at 60,000. A run of 60,001 ms resets the delay to 0, but one
  // of exactly 60,000 doesn't count as long.
  const delays = [0, 0, 0, 0, 0, 0, 60_001, 60_000].map((ran) => (delay = nextDelay(delay, ran)));
  expect(delays).toEqual([2000, 4000, 8000, 16_000, 32_000, 60_000, 0, 2000]);
});

test("tells once why a program stopped, and whether there is one", async () => {
  const told = (program: string, args: string[]) =>
    new Promise<string>((resolve) => {
      const stop = keepRunning({ program, args }, (problem) => {
        resolve(problem);
        // Without this the program would be started again after the delay.
        stop();
      });
    });
  const complaint = ["-c", "echo first; echo '12:00:00.123  No daemon' >&2; exit 1"];
  expect(await told("sh", complaint)).toBe("sh stopped: No daemon");
  expect(await told("no-such-program", [])).toBe("no-such-program is not installed.");
  expect(announce({ name: "PC", port: 1, system: "win32" })()).toBeUndefined();
});

/** Settles when the output's last holder has ended. */
const ended = (child: ChildProcess) => once(child, "close");

test("the program ends with the hub, also when the hub is killed", async () => {
  const child = tied({ program: "sh", args: ["-c", "echo up; exec sleep 1000"] });
  await once(child.stdout, "data");
  child.stdin.end();
  await ended(child);

  const module = import.meta.resolve("@gavrovesk/hub/devices/announce");
  const script = `
    const { tied } = await import(${JSON.stringify(module)});
    const child = tied({ program: "sh", args: ["-c", "echo $$; exec sleep 1000"] });
    child.stdout.pipe(process.stdout);`;
  const hub = spawn(process.execPath, ["--input-type=module", "-e", script], { stdio: ["ignore", "pipe", "inherit"] });
  const [pid] = await once(hub.stdout, "data");
  // SIGKILL leaves the hub no chance to clean up, so the program has to notice by itself. The pid
  // is still right because exec keeps the shell's.
  hub.kill("SIGKILL");
  await ended(hub);
  // ends when the program has
  execFileSync("tail", [`--pid=${String(pid).trim()}`, "-f", "/dev/null"], { timeout: 20_000 });
});
