// Takes the README's pictures: a hub of its own, the demonstration played into it, and the workbench in Chromium.
//
//     npm run build && scripts/kicad-root node testing/screenshots.mjs

import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { chromium } from "playwright-core";

/** @param {string} path */
const here = (path) => fileURLToPath(new URL(path, import.meta.url));
/** The stage, the theme, what is there once it has loaded, and the words at the top of the chat. */
const PICTURES = /** @type {const} */ ([
  ["layout", "dark", ".viewer canvas", "Lay out the board and route it."],
  ["brief", "light", ".drawing svg", "safe for my laptop"],
  ["simulate", "light", "main tbody tr", "KiCad has no symbol"],
]);
/** For the sharp picture, which follows the first. */
const SETTLE_MS = 3000;

const folder = mkdtempSync(join(tmpdir(), "vesk-pictures-"));
const env = { ...process.env, GAVROVESK_HOME: join(folder, "home"), GAVROVESK_LIBRARY_SCOPE: "projects" };
const hub = spawn(process.execPath, [here("../packages/hub/dist/main.js"), "--port", "0"], { env });
const ended = once(hub, "exit");
const browser = await chromium.launch({ executablePath: "/usr/bin/chromium" });
try {
  const link = await signInLink();
  await promisify(execFile)(process.execPath, [here("demo.mjs"), join(folder, "usb-supply")], { env });
  for (const [stage, colorScheme, content, words] of PICTURES) {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 }, colorScheme });
    await page.goto(`${link}&s=${stage}`);
    await page.getByRole("button", { name: /^Chats/ }).click();
    await page.locator(".chat-list .pick").click();
    await page.locator(content).first().waitFor();
    await page.locator(".view-status").waitFor({ state: "detached" });
    if (stage === "layout") await hideAssemblyDrawing(page);
    const said = page.getByRole("region", { name: "Messages" }).getByText(words).first();
    await said.hover();
    await page.mouse.wheel(0, -1); // or the chat keeps to its end
    await said.evaluate((text) => {
      text.style.scrollMarginTop = "32px";
      text.scrollIntoView();
    });
    await page.mouse.move(0, 0);
    await page.waitForTimeout(SETTLE_MS);
    await page.screenshot({ path: here(`../docs/${stage}.png`) });
  }
} finally {
  await browser.close();
  hub.kill();
  await ended;
  rmSync(folder, { recursive: true, force: true });
}

/** @param {import("playwright-core").Page} page */
async function hideAssemblyDrawing(page) {
  for (const name of ["Layers", "Hide F.Fab", "Hide F.CrtYd", "Close", "Fit"])
    await page.getByRole("main").getByRole("button", { name, exact: true }).click();
}

async function signInLink() {
  for await (const line of createInterface({ input: hub.stdout })) {
    const [link] = /http\S+#token=\w+/.exec(line) ?? [];
    if (link) return link;
  }
  throw new Error("The hub did not start.");
}
