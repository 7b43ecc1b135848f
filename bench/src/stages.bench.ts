// The Parts, Nets and Brief stages at their largest, in Chromium: how soon a table follows the hub's answer, a
// character its key, and a stage that was seen before the click.
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { launchChromium } from "../../testing/chromium.mjs";
import { DEMOS, middle, type Row } from "./bench.js";
import { withLink } from "./running.js";

/** Notes when each method's answer came, when each table was first painted, and how long each key took to show. */
const WATCH = `
  Object.assign(window, { answered: {}, shown: {}, keys: [] });
  const painted = (then) => requestAnimationFrame(() => setTimeout(() => then(performance.now())));
  const send = WebSocket.prototype.send;
  const methods = new Map();
  WebSocket.prototype.send = function (text) {
    const { id, method } = JSON.parse(text);
    methods.set(id, method);
    if (window.socket !== this) {
      window.socket = this;
      this.addEventListener("message", ({ data, timeStamp }) => (answered[methods.get(JSON.parse(data).id)] ??= timeStamp));
    }
    send.call(this, text);
  };
  new MutationObserver(() => {
    for (const table of [".bom", ".netlist"]) {
      if (table in shown || !document.querySelector(table + " tbody tr")) continue;
      shown[table] = 0;
      painted((now) => (shown[table] = now));
    }
  }).observe(document, { childList: true, subtree: true });
  addEventListener("keydown", ({ timeStamp }) => painted((now) => keys.push(now - timeStamp)));
`;

/**
 * The log's event and the `brief.edit` requests have to name the same project.
 */
const projectId = "p";

export async function rows(): Promise<Row[]> {
  const browser = await launchChromium();
  const measure = async (link: string) => {
    // The script is added before the address is opened, so `send` is already replaced when the
    // page makes its first request. A page of its own gives each table a first answer and a first
    // painting, the ones that `WATCH` keeps.
    const open = async (stage: string) => {
      const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
      page.setDefaultTimeout(300_000);
      await page.addInitScript(WATCH);
      await page.goto(`${link}&s=${stage}`);
      return page;
    };
    const on = "vme-wren";
    const parts = await open("parts");
    const table: Row[] = [
      { what: "Parts, after the hub's answer", on, ours: await tableTime(parts, ".bom", "review.bom"), under: 500 },
    ];
    // The first visit is not counted, as it may still load code or data. Leaving for the Enclosure
    // then gives the timed rounds a stage that was seen before.
    for (const [stage, content] of SEEN) {
      await timeToShow(parts, stage, content);
      await timeToShow(parts, "Enclosure", ".empty");
      const times = [];
      for (let round = 0; round < 5; round++) {
        times.push(await timeToShow(parts, stage, content));
        // Without leaving again, the next round would find the contents already there and measure
        // little more than a frame.
        await timeToShow(parts, "Enclosure", ".empty");
      }
      table.push({ what: `${stage}, seen before, after the click`, on, ours: middle(times), under: 200 });
    }
    table.push(
      { what: "a new bench's editor, after the click", on, ours: await newBench(parts), under: 200 },
      { what: "a chosen fab's name, after the choice", on, ours: await chosenFab(parts), under: 200 },
    );
    // Closed before the next page opens, so that its work does not slow the following figures.
    await parts.close();
    const nets = await open("nets");
    table.push({
      what: "Nets, after the hub's answer",
      on,
      ours: await tableTime(nets, ".netlist", "design.netlist"),
      under: 500,
    });
    table.push(
      ...(await keyTimes(nets.getByLabel("Filter nets"), "the Nets filter", on, ["gnd", "ic1", "net-(r", "a"])),
    );
    await nets.close();
    // This page is left open until the browser closes, as `note` still points into it.
    const note = await noteOfFullBrief(await open("brief"));
    return [
      ...table,
      ...(await keyTimes(note, "a note", "300 requirements", ["The rail holds", "within three", "per cent"])),
    ];
  };
  try {
    const log = [{ type: "ProjectAdded", projectId, name: "wren", root: "" }] as const;
    return await withLink({ log, folder: join(DEMOS, "vme-wren") }, measure);
  } finally {
    await browser.close();
  }
}

/** What tells that a stage shows its contents. */
const SEEN = [
  ["Brief", ".brief-stage :is(.document, .empty)"],
  ["Parts", ".bom tbody tr"],
  ["Nets", ".netlist tbody tr"],
  ["Simulate", ".setups"],
  ["Fab", ".panel-form, .side.scroll"],
] as const;

/**
 * The item is found by the start of its text, so more may follow the name. `timeUntil` lets at
 * least one frame pass before it looks, and clicks within the page, so that the time of
 * Playwright's own messages stays out.
 */
const timeToShow = (page: Page, stage: string, content: string): Promise<number> =>
  timeUntil(
    page,
    `[...document.querySelectorAll(".rail nav .item")].find((row) => row.textContent.startsWith("${stage}")).click()`,
    `document.querySelector(${JSON.stringify(content)})`,
  );

/** From what the person does to the painted page on which it has shown. */
const timeUntil = (page: Page, act: string, shows: string): Promise<number> =>
  page.evaluate(`(async () => {
    const began = performance.now();
    ${act};
    do await new Promise(requestAnimationFrame);
    while (!(${shows}));
    await new Promise((painted) => setTimeout(painted));
    return performance.now() - began;
  })()`);

/** The second one: with the first the project's history begins, too. */
async function newBench(page: Page): Promise<number> {
  // Either selector will do, as a project without benches may show the empty stage.
  await timeToShow(page, "Simulate", ".setups, .empty");
  await page.getByRole("button", { name: "New bench", exact: true }).click();
  // The editor has to be gone, or `timeUntil` would find the old one at its first look.
  await page.locator(".bench-editor").getByRole("button", { name: "Cancel", exact: true }).click();
  // The stages that were hurried through before still get their answers.
  await page.waitForTimeout(5000);
  // The whole text is compared, so a button called "New bench" does not match. If there is none,
  // the click throws and the measurement fails instead of waiting.
  const button = '[...document.querySelectorAll("button")].find((button) => button.textContent === "New")';
  return timeUntil(page, `${button}.click()`, 'document.querySelector(".bench-editor")');
}

/** The fab that is not chosen yet is, and its name has to stay while the hub saves it. */
async function chosenFab(page: Page): Promise<number> {
  await timeToShow(page, "Fab", ".panel-form, .side.scroll");
  await page.getByRole("tab", { name: "Profile" }).click();
  const fab = page.getByLabel("Fab", { exact: true });
  // Any choice but the present one serves; choosing the same again would change nothing to wait
  // for.
  const other = await fab.locator("option:not(:checked)").first().getAttribute("value");
  // An expression, not an element: it is looked up anew at each use, so it still holds if the page
  // replaces the field.
  const select = 'document.querySelector("select[aria-label=Fab]")';
  // Setting a value from a script fires no event, so `change` is sent by hand, and it bubbles to
  // reach listeners further up. The value is the new one at once; the wait lasts longer only if
  // the page puts the old one back for a while.
  return timeUntil(
    page,
    `${select}.value = "${other}"; ${select}.dispatchEvent(new Event("change", { bubbles: true }))`,
    `${select}.value === "${other}"`,
  );
}

/**
 * `shown` holds 0 from the table's first row until its painting, and 0 keeps the wait going. Both
 * times are on the page's clock: an answer at 1200 and a painting at 1450 give 250 ms.
 */
async function tableTime(page: Page, table: string, method: string): Promise<number> {
  await page.waitForFunction(`shown["${table}"]`);
  return page.evaluate<number>(`shown["${table}"] - answered["${method}"]`);
}

/** Between the texts is a pause in which a note is saved, so that its answer meets the next keys. */
async function keyTimes(field: Locator, where: string, on: string, texts: string[]): Promise<Row[]> {
  // `keys` is not emptied here, so the page must be one on which nothing was typed before. The
  // four filter texts have 3, 3, 6 and 1 characters, hence 13 keys.
  const page = field.page();
  for (const text of texts) {
    // With the old text selected, the first key replaces it.
    await field.selectText();
    await page.keyboard.type(text, { delay: 100 });
    await page.waitForTimeout(750);
  }
  // The pause after the last text has also let its last key be painted and noted.
  const keys = await page.evaluate<number[]>("keys");
  return [
    { what: `a key in ${where}, median`, on, ours: middle(keys) },
    { what: `a key in ${where}, slowest of ${keys.length}`, on, ours: Math.max(...keys), under: 50 },
  ];
}

/**
 * Waiting for the empty Brief makes sure that the page has sent a request, since `socket` is set
 * by the first `send`.
 */
async function noteOfFullBrief(page: Page): Promise<Locator> {
  await page.getByText("Empty Brief").waitFor();
  const requirements = Array.from({ length: 100 }, (_, n) => ({
    op: "requirement",
    text: `Rail ${n} holds within 3 % under the load that REQ-1 names`,
    links: ["IC1"],
  }));
  // Three times 100 requirements end at REQ-300, and the note comes after them.
  for (const ops of [
    requirements,
    requirements,
    requirements,
    [{ op: "note", id: "power", title: "Power", text: "" }],
  ]) {
    // Turned into JSON twice: once as the message, once as a string literal in the code that the
    // page runs. The replaced `send` parses this message too, so it needs an `id` and a `method`.
    const request = JSON.stringify({ id: 0, method: "brief.edit", params: { projectId, ops } });
    await page.evaluate(`socket.send(${JSON.stringify(request)})`);
  }
  await page.locator("#brief-item-REQ-300").waitFor();
  // The note was made without text, so there is a placeholder to double-click, which opens the
  // field.
  await page.locator("#brief-item-power").getByText("Empty.").dblclick();
  return page.locator("#brief-item-power textarea");
}
