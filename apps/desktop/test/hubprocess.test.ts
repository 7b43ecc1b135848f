/*
 * Runs the hub's supervisor against small scripts in place of the hub, to check how it reads the
 * ready line, reports a failed start and restarts after a death. Whatever it tells its listener
 * lands in one list, a restart as its address and giving up as the joined box text. Setting
 * `quitting` first makes an exit an intended one.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { HubProcess } from "@gavrovesk/desktop/hubprocess";
import { afterEach, expect, test, vi } from "vitest";
import { scratch } from "../../../testing/kicad.js";

afterEach(() => void vi.useRealTimers());

/** A hub's process whose program is this script. */
function hubOf(script: string) {
  const program = join(scratch("hub"), "main.mjs");
  writeFileSync(program, script);
  const told: string[] = [];
  const listener = {
    restarted: (url: string) => told.push(url),
    gaveUp: (...box: string[]) => told.push(box.join(" | ")),
  };
  const scene = { quitting: false };
  const launch = { node: process.execPath, program, home: "home", ui: "ui", env: {}, portFile: `${program}.port` };
  return { hub: new HubProcess(launch, listener, () => scene.quitting), told, scene };
}

/**
 * Listening for messages keeps the child running, and the first message ends it.
 */
const STAYS = `process.on("message", () => process.exit(0)); console.log("Gavro Vesk hub on http://127.0.0.1:1234");`;

/** Time stands still in these tests, so they wait by turns of the event loop. */
async function until(done: () => boolean): Promise<void> {
  // `setImmediate` is not among the faked timers, so real exits still come through.
  while (!done()) await new Promise(setImmediate);
}

test("takes the ready line only when it is whole", async () => {
  // The line arrives in two pieces. Taken too early, the port would be 12 instead of 1234.
  const { hub, scene } = hubOf(`process.stdout.write("Gavro Vesk hub on http://127.0.0.1:12");
    setTimeout(() => console.log("34"), 50); process.on("message", () => process.exit(0));`);
  expect(await hub.start()).toBe("http://127.0.0.1:1234");
  scene.quitting = true;
  await hub.shutDown();
  expect(hub.alive).toBe(false);
});

test("says why a hub did not start, without its sign-in link", async () => {
  const { hub } = hubOf(`console.log("open: http://x/#token=secret"); console.error("No room."); process.exit(3);`);
  await expect(hub.start()).rejects.toThrow(/^Hub exited with code 3: No room\.$/);
});

test("takes a child that found another hub for no death", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "Date"] });
  const { hub } = hubOf(`console.log("Gavro Vesk hub already running on http://127.0.0.1:77");`);
  expect(await hub.start()).toBe("http://127.0.0.1:77");
  await until(() => !hub.alive);
  // A planned restart would show as a waiting timer.
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  { fourthAt: 30, last: /^Hub stopped repeatedly \| The hub stopped 4 times in one minute \(last exit code SIGTERM\)/ },
  { fourthAt: 61, last: /^http:/ },
])("restarts three times within a minute (a fourth death after $fourthAt s)", async ({ fourthAt, last }) => {
  vi.useFakeTimers({ toFake: ["setTimeout", "Date"], now: 0 });
  const { hub, told, scene } = hubOf(STAYS);
  await hub.start();
  // The waits grow by a second: deaths at 0, 10 and 20 s bring restarts at 1, 12 and 23 s. A
  // fourth at 30 s is within a minute of the first, one at 61 s is not.
  for (const [i, at] of [0, 10, 20, fourthAt].entries()) {
    vi.setSystemTime(at * 1000);
    hub.terminate();
    await until(() => !hub.alive);
    vi.runAllTimers();
    await until(() => told.length > i);
    if (i < 3) expect(Date.now()).toBe((at + i + 1) * 1000);
  }
  expect(told[3]).toMatch(last);
  scene.quitting = true;
  hub.terminate();
});
