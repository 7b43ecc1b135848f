import { readFileSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { expect, test } from "vitest";
import { electronForTests } from "../../../scripts/electron.mjs";
import { copyOf, scratch } from "../../../testing/kicad.js";
import { eventually } from "../../../testing/wait.js";
import { pack } from "../scripts/pack.mjs";
import { Application, alive } from "./application.js";

test("the package runs far from the checkout: it opens a design, and takes a snapshot of its page", async () => {
  const out = scratch("package");
  await pack({ out, target: "dir", electronDist: electronForTests()!.dist });
  const program = join(out, "linux-unpacked", "gavro-vesk");

  const app = new Application();
  await app.start(["--remote-debugging-port=0"], {}, program);
  const { projectId } = await eventually(() => app.ask("project.add", { root: copyOf("ecc83") }), 500);
  expect(readFileSync(`/proc/${app.hub()!.pid}/cmdline`, "utf8")).toMatch(`Gavro Vesk hub\0${out}`);
  const [port] = readFileSync(join(app.userData, "DevToolsActivePort"), "utf8").split("\n");
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 0 });
  const page = await eventually(() => browser.contexts()[0]!.pages()[0] ?? expect.unreachable());
  await page.getByText("ecc83").first().waitFor({ timeout: 0 });
  expect(JSON.stringify(await app.ask("design.netlist", { projectId }))).toContain("ECC83");

  const picture = join(out, "page.png");
  const { ended } = await app.start([], { GAVROVESK_SNAPSHOT: picture, GAVROVESK_SNAPSHOT_DELAY: "500" }, program);
  expect(await ended).toBe(0);
  expect(readFileSync(picture).toString("latin1", 1, 4)).toBe("PNG");
  expect(alive(app.hub()!.pid)).toBe(true);
});
