// What a person waits for in the browser: the workspace, a long chat, and a typed key while a reply streams. Medians,
// in Chromium with an empty cache.
import { readFileSync } from "node:fs";
import { gzipSync } from "node:zlib";
import type { Browser, Page } from "playwright-core";
import { launchChromium } from "../../testing/chromium.mjs";
import { middle, type Row } from "./bench.js";
import { longChat } from "./events.bench.js";
import { withLink } from "./running.js";

/**
 * The slash at the end matters: without it `index.html` would resolve beside `dist`, not in it.
 */
const UI = new URL("../../packages/ui/dist/", import.meta.url);
/**
 * Odd, so that the middle one is a time that was really measured.
 */
const RUNS = 5;

/**
 * The blank line at the end makes each repetition a paragraph, which `whileStreaming` counts.
 */
const SENTENCE = "The regulator **U1** now sits beside the connector, with its capacitor across `VBUS` and ground.\n\n";
/** The agent talks for a minute. */
const script = { pace: 20, turns: [[{ say: SENTENCE.repeat(200) }]] };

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

/**
 * The two logs are served one after the other, in the same browser. The first two events alone
 * make the new project.
 */
export async function rows(): Promise<Row[]> {
  const browser = await launchChromium();
  const log = [...longChat()];
  const what = "from the address to the workspace";
  try {
    const small = await withLink({ log: log.slice(0, 2), script }, async (link) => [
      { what, on: "a new project", ours: await median(browser, link, loadTime), under: 1000 },
      { what: "  its first scripts, gzipped", on: "a new project", ours: firstScriptsKb(), unit: "kB", under: 350 },
      ...(await onPage(browser, link, whileStreaming)),
    ]);
    const large = await withLink({ log, script }, async (link) => [
      {
        what,
        on: `a log of ${log.length.toLocaleString("en")} events`,
        ours: await median(browser, link, loadTime),
        under: 3000,
      },
      { what: "open a chat", on: "60,000 items", ours: await median(browser, link, chatTime), under: 500 },
    ]);
    return [...small, ...large];
  } finally {
    await browser.close();
  }
}

/**
 * An entry is 0 between the element's appearance and its painting, and 0 does not end the wait.
 * The result counts from the start of the page's navigation, so for the composer it already is the
 * load time.
 */
async function shownAt(page: Page, selector: string): Promise<number> {
  return Number(await (await page.waitForFunction(`shown["${selector}"]`)).jsonValue());
}

const loadTime = (page: Page) => shownAt(page, ".composer");

/**
 * `clicked` is overwritten by each click, so the one on the chat's row counts, not the one on
 * "Chats". Clicked at 2150 and painted at 2400 gives 250 ms.
 */
async function chatTime(page: Page): Promise<number> {
  await page.getByRole("button", { name: "Chats", exact: true }).click();
  await page.locator(".chat-list .pick").click();
  return (await shownAt(page, ".turn-end")) - Number(await page.evaluate("clicked"));
}

/**
 * Adds up the single changes, not the calls of the observer, which may bring many at once.
 */
const WATCH_STAGE = `new MutationObserver((all) => (changes += all.length))
  .observe(document.querySelector("main.stage"), { attributes: true, characterData: true, childList: true, subtree: true })`;

/**
 * Typing starts at the eleventh paragraph, when the reply is well under way. The 39 characters at
 * 60 ms take about 2.3 s.
 */
async function whileStreaming(page: Page): Promise<Row[]> {
  await page.getByRole("textbox", { name: "Message" }).fill("Tell me a lot.");
  await page.keyboard.press("Enter");
  await page.locator(".streaming p").nth(10).waitFor();
  // Drops the Enter that sent the message, and sets `changes` before the observer starts adding to
  // it.
  await page.evaluate(`keys.length = window.changes = 0; ${WATCH_STAGE}`);
  await page.keyboard.type("and then route the ground plane, please", { delay: 60 });
  // Keys typed after the reply's end would be timed on an idle page and look too good.
  if (!(await page.locator(".streaming").isVisible())) throw new Error("The reply ended before the typing did.");
  const on = "a reply of 50 pieces a second";
  // A limit of 1 means that the stage must not change at all.
  return [
    { what: "show a typed key", on, ours: middle(await page.evaluate<number[]>("keys")), under: 50 },
    {
      what: "  the stage changes meanwhile",
      on,
      ours: await page.evaluate<number>("changes"),
      unit: "times",
      under: 1,
    },
  ];
}

/**
 * One page at a time, as pages side by side would slow each other.
 */
async function median(browser: Browser, link: string, measure: (page: Page) => Promise<number>) {
  const times: number[] = [];
  while (times.length < RUNS) times.push(await onPage(browser, link, measure));
  return middle(times);
}

/**
 * `browser.newPage` makes a context of its own, hence the empty cache. The script is added before
 * the address is opened, so that it sees the first elements appear.
 */
async function onPage<T>(browser: Browser, link: string, measure: (page: Page) => Promise<T>): Promise<T> {
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  page.setDefaultTimeout(120_000);
  await page.addInitScript(WATCH);
  await page.goto(link);
  return measure(page).finally(() => page.close());
}

/**
 * Counts the scripts that `index.html` itself names, not those that they load later. Each file is
 * compressed alone, and 1 kB is 1000 bytes. With no match the sum is 0.
 */
function firstScriptsKb(): number {
  const scripts = readFileSync(new URL("index.html", UI), "utf8").match(/assets\/[^"]+\.js/g) ?? [];
  return Math.round(scripts.reduce((sum, file) => sum + gzipSync(readFileSync(new URL(file, UI))).length, 0) / 1000);
}
