// The Layout stage in Chromium without a GPU: the first picture beside KiCad's own load, how the page answers
// meanwhile, and how the picture follows the camera, also under the marks of a comparison in which every item is new.
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { Hub } from "@gavrovesk/hub/hub";
import { startServer } from "@gavrovesk/hub/server";
import { EventStore } from "@gavrovesk/hub/store";
import type { Viewer } from "@gavrovesk/viewer/viewer";
import type { Browser, Page } from "playwright-core";
import { launchChromium } from "../../testing/chromium.mjs";
import { DEMOS, KICADS, pcbnewTime, type Row } from "./bench.js";

/**
 * Both exist in the page, not in this process: the functions that use them have to run through
 * `evaluate`.
 */
declare const __veskViewers: Viewer[] | undefined;
declare const longTasks: number[];

const UI = fileURLToPath(new URL("../../packages/ui/dist", import.meta.url));

/**
 * What the first picture and a sharp one must stay under. Without a figure, the first must
 * come sooner than KiCad's load.
 */
type Targets = { first?: number; sharp?: number };
/**
 * The keys are paths without an ending, since the project file and the board are copied
 * separately. A board without `sharp` gets that row without a limit.
 */
const BOARDS: Record<string, Targets> = {
  "stickhub/StickHub": { first: 500 },
  "video/video": { first: 1500, sharp: 150 },
  "vme-wren/vme-wren": { sharp: 1500 },
};
/**
 * The clock runs around `LoadBoard` alone, so Python's start and the import of `pcbnew` are left
 * out.
 */
const LOAD = "start = time.time()\npcbnew.LoadBoard(sys.argv[1])\nprint((time.time() - start) * 1000)";

export async function rows(): Promise<Row[]> {
  const table: Row[] = [];
  for (const [board, targets] of Object.entries(BOARDS)) {
    // Measured before the hub and the browser start, so that they do not compete with KiCad.
    const kicad = pcbnewTime(LOAD, join(DEMOS, `${board}.kicad_pcb`));
    const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
    const root = join(home, "project");
    const copy = (ending: string) => cpSync(join(DEMOS, board + ending), join(root, basename(board) + ending));
    const hub = new Hub({
      store: new EventStore(join(home, "events.sqlite")),
      harnesses: [],
      kicads: KICADS,
      prebuild3d: false,
      watch: false,
    });
    const server = await startServer(hub, { port: 0, uiDir: UI, announce: false });
    const browser = await launchChromium("--disable-gpu");
    try {
      // The checkpoint is made while the project has no board. Once the board is copied in, the
      // comparison finds all of its items new, which is the largest case.
      mkdirSync(root);
      copy(".kicad_pro");
      await hub.createCheckpoint(await hub.addProject(root), "No board yet");
      copy(".kicad_pcb");
      const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
      page.setDefaultTimeout(300_000);
      // Opens on another stage, so that the Layout stage is first shown by the click that is
      // timed.
      await page.goto(`http://127.0.0.1:${server.port}/#token=${hub.auth.uiToken()}&s=enclosure&debug`);
      // What the workspace still loads would otherwise count towards the first picture.
      await page.locator('.workspace[aria-busy="false"]').waitFor();
      table.push(...(await measure(browser, page, kicad, targets)).map((row) => ({ ...row, on: basename(board) })));
    } finally {
      // From the outside in: the browser, the server, the hub, and last the directory with the
      // hub's store.
      await browser.close();
      await server.close();
      await hub.close();
      rmSync(home, { recursive: true, force: true });
    }
  }
  return table;
}

/**
 * The steps share one page and their order matters: the observer of long tasks starts before the
 * first click, and its result is read after all the camera's work.
 */
async function measure(browser: Browser, page: Page, kicad: number, targets: Targets): Promise<Omit<Row, "on">[]> {
  // The list starts with 0, as `Math.max` of nothing would be -Infinity. The browser reports tasks
  // from 50 ms on.
  await page.evaluate(() => {
    const times: number[] = Object.assign(globalThis, { longTasks: [0] }).longTasks;
    new PerformanceObserver((list) => times.push(...list.getEntries().map((task) => task.duration))).observe({
      type: "longtask",
    });
  });
  // Clicked and timed within the page. `typeof` is needed because the name may not exist until a
  // viewer does, and reading it then would throw.
  const first = await page.getByRole("button", { name: /^Layout/ }).evaluate(async (button: HTMLElement) => {
    const start = performance.now();
    button.click();
    while (typeof __veskViewers === "undefined" || !__veskViewers.at(-1)?.sharp)
      await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
  // Timed from this process, so Playwright's messages are included.
  const asked = performance.now();
  await page.getByRole("button", { name: "Compare" }).click();
  const added = await page.getByText(/^\d+ added$/).innerText();
  const compared = performance.now() - asked;
  const marked = await page.evaluate(panAndZoom);
  // The second click ends the comparison, so the same movement now runs without marks.
  await page.getByRole("button", { name: "Compare" }).click();
  const plain = await page.evaluate(panAndZoom);
  const sharp = await page.evaluate(slowestSharpPicture);
  const held = await page.evaluate(() => Math.max(...longTasks));
  return [
    { what: "first picture", ours: first, kicad, under: targets.first ?? kicad },
    { what: "the page's memory, at most", ours: await peakMegabytes(browser), unit: "MB", under: 2000 },
    { what: `item index and comparison, ${added}`, ours: compared },
    { what: "a frame of panning and zooming, 9 in 10", ours: plain, under: 33 },
    { what: "the same under the comparison's marks", ours: marked, under: 33 },
    { what: "the sharp picture, at the slowest zoom", ours: sharp, under: targets.sharp },
    { what: "the page's longest task (0: none of 50 ms)", ours: held, under: 100 },
  ];
}

/** In the page. */
async function panAndZoom(): Promise<number> {
  // Playwright sends the function's source to the page, so it can use the page's globals but no
  // import or constant of this module.
  const viewer = __veskViewers!.at(-1)!;
  const { camera } = viewer;
  const gaps: number[] = [];
  for (let frame = 0; frame < 120; frame++) {
    const start = performance.now();
    // Sixty frames in and sixty out: the zoom grows about 5.9 times and returns, so the next run
    // starts from nearly the same view.
    const way = frame < 60 ? 1 : -1;
    camera.zoomAt(1.03 ** way, { x: camera.width / 2, y: camera.height / 2 });
    // Divided by the zoom, so that the shift looks equally large at each zoom.
    camera.move((way * 3) / camera.zoom, 0);
    viewer.redraw();
    await new Promise(requestAnimationFrame);
    gaps.push(performance.now() - start);
  }
  // Leftover drawing would otherwise run into the next measurement.
  while (!viewer.sharp) await new Promise(requestAnimationFrame);
  // Of 120 sorted gaps this takes index 108, with 11 slower ones after it. Another number of
  // frames must keep the product whole, or the index finds nothing.
  return gaps.sort((a, b) => a - b)[gaps.length * 0.9]!;
}

/** In the page. At each zoom the best of three counts. */
async function slowestSharpPicture(): Promise<number> {
  const viewer = __veskViewers!.at(-1)!;
  const { camera } = viewer;
  let slowest = 0;
  // Each step zooms in 1.7 times, so the sixth is measured at about 14 times the first zoom.
  for (let step = 0; step < 6; step++) {
    let best = Number.POSITIVE_INFINITY;
    for (let run = 0; run < 3; run++) {
      const start = performance.now();
      // A small shift asks for a new picture. `redraw` has to clear `sharp` before it returns, or
      // the wait below ends at once.
      camera.move(1 / camera.zoom, 0);
      viewer.redraw();
      while (!viewer.sharp) await new Promise(requestAnimationFrame);
      best = Math.min(best, performance.now() - start);
    }
    slowest = Math.max(slowest, best);
    camera.zoomAt(1.7, { x: camera.width / 2, y: camera.height / 2 });
  }
  return slowest;
}

/** Of the page's process, in which its workers live too. */
async function peakMegabytes(browser: Browser): Promise<number> {
  // The processes' ids come from the browser itself, over the DevTools protocol.
  const { processInfo } = await (await browser.newBrowserCDPSession()).send("SystemInfo.getProcessInfo");
  // `VmHWM` is the largest resident memory a process has had, in kB, so reading it once at the end
  // is enough. `/proc` ties this to Linux.
  const peakOf = (id: number) => Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${id}/status`, "utf8"))?.[1]);
  // The largest renderer counts, not their sum: 1,536,000 kB give 1500 MB.
  return Math.round(
    Math.max(...processInfo.filter(({ type }) => type === "renderer").map(({ id }) => peakOf(id))) / 1024,
  );
}
