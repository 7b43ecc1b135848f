// What a person waits for in the browser: the workspace, a long chat, and a typed key while a reply streams. Medians, in
// Chromium with an empty cache.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { gzipSync } from "node:zlib";
import { EventStore } from "@gavrovesk/hub/store";
import type { EventBody } from "@gavrovesk/protocol/events";
import { type Browser, chromium, type Page } from "playwright-core";
import type { Row } from "./bench.js";
import { longChat } from "./events.bench.js";

const MAIN = fileURLToPath(import.meta.resolve("@gavrovesk/hub/main"));
const AGENT = fileURLToPath(new URL("../../testing/agents/acp.mjs", import.meta.url));
const UI = new URL("../../packages/ui/dist/", import.meta.url);
const RUNS = 5;

/** Notes in `shown` when the first thing that fits each selector was painted, on the page's own clock. */
const WATCH = `
  window.shown = {};
  new MutationObserver(() => {
    for (const selector of [".composer", ".turn-end"]) {
      if (selector in shown || !document.querySelector(selector)) continue;
      shown[selector] = 0;
      requestAnimationFrame(() => setTimeout(() => (shown[selector] = performance.now())));
    }
  }).observe(document, { childList: true, subtree: true });
  addEventListener("click", (event) => (window.clicked = event.timeStamp), true);
  window.keys = [];
  addEventListener("keydown", ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => keys.push(performance.now() - timeStamp))));
`;

export async function rows(): Promise<Row[]> {
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium" });
  const log = [...longChat()];
  const what = "from the address to the workspace";
  try {
    const small = await withHub(log.slice(0, 2), async (link) => [
      {
        what,
        on: `a new project; scripts of ${firstScriptsKb()} kB gzipped`,
        ours: await median(browser, link, loadTime),
      },
      { what: "show a typed key", on: "a reply of 50 pieces a second", ours: await median(browser, link, keyTime, 1) },
    ]);
    const large = await withHub(log, async (link) => [
      { what, on: `a log of ${log.length.toLocaleString("en")} events`, ours: await median(browser, link, loadTime) },
      { what: "open a chat", on: "60,000 items", ours: await median(browser, link, chatTime) },
    ]);
    return [...small, ...large];
  } finally {
    await browser.close();
  }
}

async function shownAt(page: Page, selector: string): Promise<number> {
  return Number(await (await page.waitForFunction(`shown["${selector}"]`)).jsonValue());
}

const loadTime = (page: Page) => shownAt(page, ".composer");

async function chatTime(page: Page): Promise<number> {
  await page.getByRole("button", { name: "Chats", exact: true }).click();
  await page.locator(".chat-list .pick").click();
  return (await shownAt(page, ".turn-end")) - Number(await page.evaluate("clicked"));
}

async function keyTime(page: Page): Promise<number> {
  await page.getByRole("textbox", { name: "Message" }).fill("Tell me a lot.");
  await page.keyboard.press("Enter");
  await page.locator(".streaming p").nth(10).waitFor();
  await page.evaluate("keys.length = 0");
  await page.keyboard.type("and then route the ground plane, please", { delay: 60 });
  if (!(await page.locator(".streaming").isVisible())) throw new Error("The reply ended before the typing did.");
  return middle(await page.evaluate<number[]>("keys"));
}

async function median(browser: Browser, link: string, measure: (page: Page) => Promise<number>, runs = RUNS) {
  const times: number[] = [];
  while (times.length < runs) {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    page.setDefaultTimeout(120_000);
    await page.addInitScript(WATCH);
    await page.goto(link);
    times.push(await measure(page));
    await page.close();
  }
  return middle(times);
}

export const middle = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1]!;

function firstScriptsKb(): number {
  const scripts = readFileSync(new URL("index.html", UI), "utf8").match(/assets\/[^"]+\.js/g) ?? [];
  return Math.round(scripts.reduce((sum, file) => sum + gzipSync(readFileSync(new URL(file, UI))).length, 0) / 1000);
}

/** A hub with this log, and one agent that talks for a minute. Its project is empty, or a copy of `folder`. */
export async function withHub(
  log: EventBody[],
  measure: (link: string) => Promise<Row[]>,
  folder?: string,
): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const root = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  if (folder) cpSync(folder, root, { recursive: true });
  const store = new EventStore(join(home, "events.sqlite"));
  for (const body of log) store.append(body.type === "ProjectAdded" ? { ...body, root } : body);
  store.close();
  const script = join(home, "script.json");
  const say =
    "The regulator **U1** now sits beside the connector, with its capacitor across `VBUS` and ground.\n\n".repeat(200);
  writeFileSync(script, JSON.stringify({ pace: 20, turns: [[{ say }]] }));
  const agent = {
    id: "agent",
    template: null,
    label: "Stand-in",
    driver: "acp",
    command: process.execPath,
    args: [AGENT, "--script", script],
  };
  writeFileSync(join(home, "agents.json"), JSON.stringify([agent]));

  const hub = spawn(process.execPath, [MAIN, "--port", "0", "--home", home], { stdio: ["ignore", "pipe", "inherit"] });
  try {
    let out = "";
    while (!out.includes("#token=")) out += (await once(hub.stdout, "data"))[0];
    return await measure(/http\S+#token=\w+/.exec(out)![0]);
  } finally {
    hub.kill();
    await once(hub, "exit");
    for (const folder of [home, root]) rmSync(folder, { recursive: true });
  }
}
