// The workbench as a person gets it: the hub's own program, KiCad, a stand-in agent, and the built UI in Chromium. For
// files named *.browser.test.ts; the test commands build the UI first. An uncaught error or a console error on any page
// fails the test.
//
// Mind that an element's `title` is empty while the mouse rests on it (kit/Tooltips.tsx), also when it has only moved
// under the mouse: wait for a title before the first click, or move the mouse away.
//
// GAVROVESK_SHOTS=FOLDER keeps the screenshots that tests take, and one of every page whose test failed.
// GAVROVESK_WAIT_S shortens how long a locator waits, while a test is being written.

import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { WS_AUTH_PREFIX, WS_PROTOCOL } from "@gavrovesk/hub/auth";
import type { Method } from "@gavrovesk/protocol/access";
import type { ParamsOf, ResultOf } from "@gavrovesk/protocol/wire";
import type axe from "axe-core";
import type { Browser, BrowserContextOptions, Page } from "playwright-core";
import { afterAll, afterEach, beforeEach, expect, onTestFinished } from "vitest";
import { WebSocket } from "ws";
import { READY, type Started, start } from "../packages/hub/test/server/program.js";
import { launchChromium } from "./chromium.mjs";
import { copyOf, scratch } from "./kicad.js";
import { askOver } from "./socket.mjs";
import { WAIT_MS } from "./wait.js";

const AGENTS = fileURLToPath(new URL("agents/", import.meta.url));
const SHOTS = process.env.GAVROVESK_SHOTS;

export interface Scene {
  /** A copy of this KiCad demo is the open project. */
  demo?: string;
  /** This folder is the open project. */
  root?: string;
  stage?: string;
  /**
   * What the one agent, "Stand-in", plays: a script, or the name of one in testing/agents. Without it there is none.
   */
  script?: object | string;
  /** The test kills the hub and starts it again. */
  restarts?: boolean;
  /** Of the hub. */
  env?: Record<string, string>;
  /** Of the browser; the window is 1440 by 900. */
  browser?: BrowserContextOptions;
  /** Runs in every page before the page's own scripts. */
  initScript?: () => void;
}

export interface Workbench {
  /** Signed in and connected. */
  page: Page;
  /** The hub's address, and the sign-in link that it printed. */
  base: string;
  link: string;
  /** The person's home folder. */
  home: string;
  /** The open project and its folder, and the stand-in's id; empty where the scene has none. */
  projectId: string;
  root: string;
  harness: string;
  /** Asks the hub as another client would. */
  ask<M extends Method>(method: M, params: ParamsOf<M>): Promise<ResultOf<M>>;
  /** A page of another browser, which is signed in nowhere. */
  stranger(options?: BrowserContextOptions): Promise<Page>;
  /** Both answer once the page has noticed. What it shows of a connection may change by itself before that. */
  killHub(): Promise<void>;
  /** At the same address. The scene must say `restarts`. */
  startHub(): Promise<void>;
}

let browser: Promise<Browser> | undefined;
afterAll(async () => (await browser)?.close());

/** Whether the test is over. Its hub ends then, before its pages do, and cuts off the scripts that they still load. */
let isOver = false;
beforeEach(() => {
  isOver = false;
});
afterEach(() => {
  isOver = true;
});

/** Call it inside a test: everything ends with that test. */
export async function openWorkbench(scene: Scene = {}): Promise<Workbench> {
  const home = scratch("user");
  const env = { PATH: process.env.PATH ?? "", HOME: home, GAVROVESK_KICAD_CLI: "", ...scene.env };
  let hub: Started;
  let port = scene.restarts ? await lastingPort() : "0";
  const launch = async () => {
    hub = start(["--port", port], env);
    port = await hub.line(READY);
  };
  browser ??= launchChromium();
  await launch();
  const base = `http://127.0.0.1:${port}`;
  const token = await hub!.line(/#token=(\w{64})/);
  const ask: Workbench["ask"] = (method, params) => askOnce(base, token, method, params);

  const root = scene.demo ? copyOf(scene.demo) : (scene.root ?? "");
  const projectId = root && (await ask("project.add", { root })).projectId;
  const harness = scene.script ? await addStandIn(ask, scene.script) : "";
  const link = `${base}/#token=${token}`;
  const page = await watchedPage(scene.browser);
  // Or a new chat would go to an agent program that is installed on this machine.
  if (harness)
    await page.addInitScript(`if (location.host) localStorage["gavrovesk.harness"] ??= ${JSON.stringify(harness)}`);
  if (scene.initScript) await page.context().addInitScript(scene.initScript);
  await page.goto(scene.stage ? `${link}&s=${scene.stage}` : link);
  const connected = (is: boolean) => page.locator(`.workspace[aria-busy="${!is}"]`).waitFor();
  await connected(true);

  const killHub = async () => {
    hub.child.kill("SIGKILL");
    await hub.ended;
    await connected(false);
  };
  const startHub = async () => {
    await launch();
    await connected(true);
  };
  return { page, base, link, home, projectId, root, harness, ask, stranger: watchedPage, killHub, startHub };
}

/**
 * `page.route`, at work when this answers. Playwright's own is not: Chromium tells a page of its first route by another
 * way than keys and clicks take, so that of the requests made at once up to 7 in 100 went past it.
 */
export async function route(page: Page, ...how: Parameters<Page["route"]>): Promise<void> {
  await page.route(...how);
  const probe = "/is-routed";
  await page.route(`**${probe}`, (request) => request.fulfill({ body: probe }));
  await expect.poll(() => page.evaluate(async (url) => (await fetch(url)).text(), probe)).toBe(probe);
  await page.unroute(`**${probe}`);
}

/** Checks the page with axe-core in both themes, and keeps NAME-light.png and NAME-dark.png when asked to. */
export async function look(page: Page, name: string): Promise<void> {
  if (!(await page.evaluate("'axe' in window"))) {
    // Not a script element, which the page's policy may refuse.
    await page.evaluate(readFileSync(fileURLToPath(import.meta.resolve("axe-core/axe.min.js")), "utf8"));
  }
  for (const colorScheme of ["dark", "light"] as const) {
    await page.emulateMedia({ colorScheme });
    await screenshot(page, `${name}-${colorScheme}`);
    // Only colours differ between the themes.
    const only = colorScheme === "dark" ? { runOnly: ["color-contrast", "link-in-text-block"] } : {};
    // Polled, since a page that changes under axe's hands shows faults that no state of it has.
    const message = `axe-core on ${name}, ${colorScheme}`;
    await expect.poll(() => seriousFindings(page, only), { message, interval: 1000, timeout: WAIT_MS }).toEqual([]);
  }
}

async function seriousFindings(page: Page, options: axe.RunOptions): Promise<string[]> {
  const { violations } = await page.evaluate(
    (options) => (globalThis as unknown as { axe: typeof axe }).axe.run({ ...options, resultTypes: ["violations"] }),
    options,
  );
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html} ${failureSummary}`));
}

async function screenshot(page: Page, name: string): Promise<void> {
  if (!SHOTS) return;
  mkdirSync(SHOTS, { recursive: true });
  await page.screenshot({ path: join(SHOTS, `${name}.png`) });
}

/** Without a graphics card, a spinner keeps a processor busy for as long as the test waits. */
const STILL_SPINNERS = `{
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(".spinner { animation: none }");
  document.adoptedStyleSheets = [sheet];
}`;

async function watchedPage(options?: BrowserContextOptions): Promise<Page> {
  const context = await (await browser!).newContext({
    viewport: { width: 1440, height: 900 },
    locale: "en-US",
    ignoreHTTPSErrors: true,
    // No colour is measured halfway through a transition.
    reducedMotion: "reduce",
    ...options,
  });
  context.setDefaultTimeout(WAIT_MS);
  await context.addInitScript(STILL_SPINNERS);
  const errors: string[] = [];
  const note = (error: string) => {
    if (!isOver || !error.includes("dynamically imported module")) errors.push(error);
  };
  context.on("weberror", (failure) => note(failure.error().stack ?? failure.error().message));
  context.on("console", (message) => {
    // Chromium logs these itself: for each 401 and 404, which signing in relies on, and while the hub is down.
    const expected = /^(?:Failed to load resource|WebSocket connection to)/.test(message.text());
    if (message.type() === "error" && !expected) note(message.text());
  });
  const page = await context.newPage();
  onTestFinished(async ({ task }) => {
    if (task.result?.state === "fail") await screenshot(page, `failed-${basename(task.file.name)}-${task.id}`);
    await context.close();
    expect(errors, "errors on the page").toEqual([]);
  });
  return page;
}

/** A free port below those that the system hands out, so that no other test is given it while the hub is down. */
async function lastingPort(port = 20_000 + (process.pid % 10_000)): Promise<string> {
  const probe = createServer();
  const free = await new Promise((resolve) =>
    probe.on("error", () => resolve(false)).listen(port, "127.0.0.1", () => probe.close(() => resolve(true))),
  );
  return free ? String(port) : lastingPort(port + 1);
}

export async function addStandIn(ask: Workbench["ask"], script: object | string): Promise<string> {
  const folder = scratch("agent");
  const file = typeof script === "string" ? join(AGENTS, script) : join(folder, "script.json");
  if (typeof script !== "string") writeFileSync(file, JSON.stringify(script));
  const args = [join(AGENTS, "acp.mjs"), "--script", file, "--sessions", folder];
  const { agents } = await ask("agents.add", { custom: { label: "Stand-in", command: process.execPath, args } });
  return agents.find(({ label }) => label === "Stand-in")!.id;
}

/** Over a socket of its own, so that it does not matter whether the hub was restarted. */
export function askOnce<M extends Method>(
  base: string,
  token: string,
  method: M,
  params: ParamsOf<M>,
): Promise<ResultOf<M>> {
  const ws = new WebSocket(`${base.replace("http", "ws")}/ws`, [WS_PROTOCOL, WS_AUTH_PREFIX + token]);
  return askOver(ws, method, params);
}
