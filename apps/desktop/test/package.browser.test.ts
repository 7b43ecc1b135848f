/*
 * Packs the application once and runs the result instead of the sources, with a home of its own
 * for each test. The first test drives it through Chromium's debugging port and then starts it a
 * second time for a snapshot. The second plays an AppImage whose updates come from a local server,
 * and follows the new file from download to login entry.
 */
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { electronForTests } from "../../../scripts/electron.mjs";
import { copyOf, scratch } from "../../../testing/kicad.js";
import { eventually } from "../../../testing/wait.js";
import { pack } from "../scripts/pack.mjs";
import { Application, alive } from "./application.js";

const out = scratch("package");
const program = join(out, "linux-unpacked", "gavro-vesk");

beforeAll(() => pack({ out, target: "dir", electronDist: electronForTests()!.dist }));

test("the package runs far from the checkout: it opens a design, and takes a snapshot of its page", async () => {
  const app = new Application();
  await app.start(["--remote-debugging-port=0"], {}, program);
  // Asking throws until the hub has written its lock, so this also waits for the start.
  const { projectId } = await eventually(() => app.ask("project.add", { root: copyOf("ecc83") }), 500);
  // Arguments in /proc are separated by NUL. The one after the title must begin with the package's
  // folder, which shows that the hub's program is not the checkout's.
  expect(readFileSync(`/proc/${app.hub()!.pid}/cmdline`, "utf8")).toMatch(`Gavro Vesk hub\0${out}`);
  // Port 0 lets Chromium choose, and it writes its choice on the first line of this file.
  const [port] = readFileSync(join(app.userData, "DevToolsActivePort"), "utf8").split("\n");
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 0 });
  const page = await eventually(() => browser.contexts()[0]!.pages()[0] ?? expect.unreachable());
  await page.getByText("ecc83").first().waitFor({ timeout: 0 });
  expect(JSON.stringify(await app.ask("design.netlist", { projectId }))).toContain("ECC83");

  const picture = join(out, "page.png");
  // Same home, while the first one still runs: this start must end by itself and leave the hub
  // alive.
  const { ended } = await app.start([], { GAVROVESK_SNAPSHOT: picture, GAVROVESK_SNAPSHOT_DELAY: "500" }, program);
  expect(await ended).toBe(0);
  // A PNG file has these three letters after its first byte.
  expect(readFileSync(picture).toString("latin1", 1, 4)).toBe("PNG");
  expect(alive(app.hub()!.pid)).toBe(true);
});

test("as an AppImage it downloads the update that its feed names, and is started at login by its new name", async () => {
  // It can be run as a program: the shell exits at the second line and never gets to the random
  // bytes, which only give it size.
  const update = Buffer.concat([Buffer.from("#!/bin/sh\nexit\n"), randomBytes(100_000)]);
  const sha512 = createHash("sha512").update(update).digest("base64");
  const files = new Map<string, string | Buffer>([
    [
      "/updates/linux/latest-linux.yml",
      `version: 99.0.0\nfiles:\n  - url: vesk-99.0.0.AppImage\n    sha512: ${sha512}\n`,
    ],
    ["/updates/linux/vesk-99.0.0.AppImage", update],
  ]);
  const feed = createServer((request, response) => {
    // The query is cut off before the lookup, so a request with one still finds its file.
    const file = files.get(request.url!.split("?")[0]!);
    response.writeHead(file ? 200 : 404).end(file);
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void feed.close());
  await once(feed, "listening");

  const app = new Application();
  const defaults = scratch("defaults");
  const endpoint = `http://127.0.0.1:${(feed.address() as AddressInfo).port}`;
  writeFileSync(join(defaults, "updates.json"), JSON.stringify({ endpoint }));
  const image = join(app.home, "vesk-1.0.0.AppImage");
  writeFileSync(image, "the version before");
  mkdirSync(app.userData, { recursive: true });
  // Opening at login is already on, so an entry must exist that names the AppImage.
  writeFileSync(join(app.userData, "desktop.json"), '{"openAtLogin": true}');
  const { ended } = await app.start(["--background"], { APPIMAGE: image, GAVROVESK_DEFAULTS: defaults }, program);

  // The application looks a minute after its start.
  const downloaded = join(app.home, ".cache/gavro-vesk-updater/pending/vesk-99.0.0.AppImage");
  // Reading throws while the file is missing and the comparison fails while it differs, so both
  // are tried again.
  await eventually(() => expect(readFileSync(downloaded).equals(update)).toBe(true), 500);
  // It is installed as the application quits.
  const [, main] = /^PPid:\t(\d+)/m.exec(readFileSync(`/proc/${app.hub()!.pid}/status`, "utf8"))!;
  process.kill(Number(main));
  await ended;
  const entry = readFileSync(join(app.home, ".config/autostart/gavro-vesk.desktop"), "utf8");
  // The file's name carries the version, so an entry with the old name would miss the update.
  expect(entry).toContain(`Exec=${join(app.home, "vesk-99.0.0.AppImage")} --background`);
});
