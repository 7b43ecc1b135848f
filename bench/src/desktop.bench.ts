// From the desktop application's start until its page is connected, beyond the time in which the hub itself starts. The
// login shell is one that ends at once.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Row } from "./bench.js";
import { MAIN } from "./running.js";

const DESKTOP = new URL("../../apps/desktop/dist/main.js", import.meta.url);
const ELECTRON = new URL("../../scripts/electron.mjs", import.meta.url);

/**
 * This becomes the main script of the app that Electron starts. It listens for new pages before it
 * imports the real application, or the first page could be missed. In the page it looks every 5 ms
 * for a workspace that is no longer busy, then prints the time and quits, which ends the
 * measurement.
 */
const ENTRY = `
  import electron from "electron";
  const CONNECTED = \`new Promise(function look(done) {
    document.querySelector('.workspace[aria-busy="false"]') ? done() : setTimeout(look, 5, done);
  })\`;
  electron.app.on("web-contents-created", (_, page) => page.on("dom-ready", async () => {
    await page.executeJavaScript(CONNECTED);
    console.log("connected at", Date.now());
    electron.app.quit();
  }));
  await import("${DESKTOP}");
`;

export async function rows(): Promise<Row[]> {
  const { electronForTests } = await import(ELECTRON.href);
  const electron: { program: string } | null = electronForTests();
  if (!electron) throw new Error("There is no Electron yet: `npm run bench -- desktop` gets one.");
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  writeFileSync(join(home, "entry.mjs"), ENTRY);
  writeFileSync(join(home, "package.json"), JSON.stringify({ name: "Gavro Vesk", main: "entry.mjs" }));
  // With `-displayfd 1` the X server picks a free display itself and writes its number to its
  // output once it is ready. Waiting for that output therefore gives both the number and the right
  // moment to go on.
  const screen = spawn("Xvfb", ["-noreset", "-displayfd", "1", "-screen", "0", "1440x900x24"]);
  try {
    const DISPLAY = `:${String((await once(screen.stdout, "data"))[0]).trim()}`;
    // Built from nothing, so that the hub and the application keep to the scratch home and no
    // setting of the person's own session gets in.
    const env = {
      HOME: home,
      XDG_CONFIG_HOME: join(home, ".config"),
      PATH: process.env.PATH,
      SHELL: "/bin/true",
      DISPLAY,
    };
    const hub = await hubStart(env);
    // Wall-clock time, since the other end is taken in another process, and `performance.now()`
    // counts from each process's own start.
    const started = Date.now();
    // Chromium refuses to run as root with its sandbox on.
    const flags = ["--disable-gpu", ...(process.getuid?.() === 0 ? ["--no-sandbox"] : [])];
    const app = spawn(electron.program, [home, ...flags], { env, stdio: ["ignore", "pipe", "ignore"] });
    let printed = "";
    app.stdout.on("data", (text) => (printed += text));
    // "close" comes after the output has ended, where "exit" could come before the last line is
    // read.
    await once(app, "close");
    // If the page connects 1,800 ms after the start and the hub alone took 600, the row says
    // 1,200.
    const ours = Number(/connected at (\d+)/.exec(printed)?.[1]) - started - hub;
    return [{ what: "start the desktop application, beyond the hub's start", on: "an empty home", ours, under: 2000 }];
  } finally {
    screen.kill();
    rmSync(home, { recursive: true, force: true, maxRetries: 10 });
  }
}

/**
 * Takes the hub's first output as the sign that it is up. It waits until the process has ended, so
 * that this hub is gone before the application starts in the same home.
 */
async function hubStart(env: NodeJS.ProcessEnv): Promise<number> {
  const started = performance.now();
  const hub = spawn(process.execPath, [MAIN, "--port", "0"], { env, stdio: ["ignore", "pipe", "inherit"] });
  await once(hub.stdout, "data");
  const took = performance.now() - started;
  hub.kill();
  await once(hub, "exit");
  return took;
}
