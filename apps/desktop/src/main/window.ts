// The one window, and the commands and links that go to its page.

import { writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import { readObject } from "@gavrovesk/hub/files";
import type { DesktopCommand } from "@gavrovesk/protocol/desktop";
import { messageOf } from "@gavrovesk/protocol/text";
import { app, BrowserWindow, screen, shell } from "electron";
import { type Bounds, onScreen } from "../bounds.js";
import type { Channel } from "../channels.cjs";
import { appIconFile } from "./icon.js";
import { mayGoOn } from "./question.js";
import { quitUnasked } from "./quit.js";
import { hidden, NAME, ownFile, sameOrigin, snapshot, state, userFile } from "./state.js";

/** Chromium's ERR_ABORTED: another load has taken its place. */
const SUPERSEDED = -3;
/** From the page's load until it listens for commands. */
const READY_MS = 800;
const SAVE_BOUNDS_MS = 400;
const SNAPSHOT_MS = 4000;
const ANSWER_MS = 2000;

let win: BrowserWindow | null = null;
let pageReady = false;
let pendingLink: string | null = null;
let pendingCommand: [name: DesktopCommand, argument?: string] | null = null;

export const windowFocused = (): boolean => win?.isFocused() ?? false;

/** Opens the window on the hub, unless there is one or no hub yet; done when its page has loaded. */
export async function openWindow(): Promise<void> {
  if (win || !state.hubUrl) return;
  const { maximized, ...bounds } = savedBounds();
  const window = new BrowserWindow({
    ...bounds,
    minWidth: 900,
    minHeight: 560,
    title: NAME,
    ...(process.platform !== "darwin" && { icon: appIconFile() }),
    backgroundColor: "#0e0f10",
    show: false,
    paintWhenInitiallyHidden: true,
    webPreferences: {
      preload: ownFile("dist/bridge.cjs"),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      additionalArguments: state.remote ? ["--vesk-remote"] : [],
    },
  });
  win = window;
  pageReady = false;
  rememberBounds(window);
  keepOnHub(window);
  leaveOldOrigin(window);
  askBeforeLeaving(window);
  window.once("ready-to-show", () => {
    if (snapshot || hidden) return;
    // Not sooner: maximizing shows a window.
    if (maximized) window.maximize();
    window.show();
  });
  window.on("closed", () => {
    if (win === window) win = null;
  });

  await load(window, process.env.GAVROVESK_OPEN ?? "");
  setTimeout(() => win === window && deliverPending(window), READY_MS);
  if (snapshot) void takeSnapshot(window, snapshot);
}

/**
 * The page connects to a restarted hub by itself, and holds what the person has in hand. Only where it can't, it is
 * loaded anew, at the same place.
 */
export async function followHub(): Promise<void> {
  const window = win;
  if (!window) return;
  const stays = sameOrigin(window.webContents.getURL(), state.hubUrl) && (await isRunning(window));
  if (!stays && win === window) await load(window, hashOf(window));
}

/** The hub may have died while it sent the page. */
const isRunning = async ({ webContents }: BrowserWindow): Promise<boolean> =>
  !webContents.isCrashed() &&
  webContents.executeJavaScript("document.getElementById('root').childElementCount > 0").catch(() => false);

/**
 * Asks the question that the page's end would bring, before something that can't be stopped any more once it has begun.
 */
export async function mayLeavePage(): Promise<boolean> {
  const window = win;
  if (!window || window.webContents.isCrashed()) return true;
  const asked = `!dispatchEvent(new Event("beforeunload", { cancelable: true }))`;
  const silent = "The page doesn’t answer";
  const unsent = await Promise.race([window.webContents.executeJavaScript(asked), wait(ANSWER_MS, silent)]);
  if (!unsent || window.isDestroyed()) return true;
  return unsent === silent ? letGo(silent, "What you typed there and haven’t sent will be lost.") : letGo();
}

/** Electron shows no box of its own, and would do nothing. */
function askBeforeLeaving({ webContents }: BrowserWindow): void {
  webContents.on("will-prevent-unload", (event) => {
    const stranded = !state.quitting && !sameOrigin(webContents.getURL(), state.hubUrl);
    if (state.leaving || letGo(UNSENT, stranded ? STRANDED : undefined)) event.preventDefault();
    else state.quitting = false;
  });
}

const UNSENT = "You typed something that isn’t sent";
const STRANDED =
  "It will be lost: the hub has another address now, which this page can’t reach. To copy it first, stay, and then choose Reload.";

const letGo = (message = UNSENT, detail = "It will be lost."): boolean =>
  mayGoOn(["Stay", "Leave"], { message, detail });

/** A page that stayed when the hub moved asks the old address when it is loaded anew. */
function leaveOldOrigin(window: BrowserWindow): void {
  window.webContents.on("did-fail-load", (_, code, _reason, url, isMainFrame) => {
    const moved = isMainFrame && code !== SUPERSEDED && !sameOrigin(url, state.hubUrl);
    if (moved) void load(window, URL.canParse(url) ? new URL(url).hash : "");
  });
}

export function showWindow(): void {
  if (!win) return void openWindow();
  if (win.isMinimized()) win.restore();
  win.show();
  win.focus();
}

export function command(name: DesktopCommand, argument?: string): void {
  if (win) send(win, name, argument);
  else if (state.hubUrl) pendingCommand = [name, argument];
  showWindow();
}

/** Takes a link from the system. Pairing links are not among those it acts on: any web page could open one. */
export function openLink(link: string): void {
  const url = URL.canParse(link) ? new URL(link) : null;
  if (url?.protocol !== "gavrovesk:" || url.host + url.pathname !== "kicad/show") return;
  if (win && pageReady) command("kicad-show");
  else {
    pendingLink = link;
    void openWindow();
  }
}

const send = (window: BrowserWindow, name: DesktopCommand, argument?: string) =>
  window.webContents.send("vesk:command" satisfies Channel, name, argument ?? null);

function deliverPending(window: BrowserWindow): void {
  const [link, waiting] = [pendingLink, pendingCommand];
  pageReady = true;
  pendingLink = pendingCommand = null;
  if (link) openLink(link);
  if (waiting) send(window, ...waiting);
}

/** A load fails when the window is closed or the hub dies meanwhile; its restart loads the page again. */
const load = (window: BrowserWindow, path: string) =>
  window.loadURL(`${state.hubUrl}/${path}`).catch((error) => console.error(`Loading the page: ${messageOf(error)}`));

function hashOf(window: BrowserWindow): string {
  const url = window.webContents.getURL();
  return URL.canParse(url) ? new URL(url).hash : "";
}

function keepOnHub({ webContents }: BrowserWindow): void {
  webContents.setWindowOpenHandler(({ url }) => {
    if (/^https?:\/\//i.test(url) && !sameOrigin(url, state.hubUrl))
      shell.openExternal(url).catch((error) => console.error(`Opening a link: ${messageOf(error)}`));
    return { action: "deny" };
  });
  const stay = (event: { url: string; preventDefault(): void }) => {
    // The page's own origin is the old one once the hub has moved: it may still be loaded anew.
    const isOurs = [state.hubUrl, webContents.getURL()].some((url) => sameOrigin(event.url, url));
    if (!isOurs) event.preventDefault();
  };
  webContents.on("will-navigate", stay);
  webContents.on("will-redirect", stay);
}

function savedBounds(): Bounds & { maximized?: boolean } {
  const screens = [screen.getPrimaryDisplay(), ...screen.getAllDisplays()].map(({ workArea }) => workArea);
  const { x, y, width, height, maximized } = readObject(userFile("window.json")) ?? {};
  if (typeof width !== "number" || typeof height !== "number" || width < 600 || height < 400)
    return onScreen({ width: 1500, height: 950 }, screens);
  const place = typeof x === "number" && typeof y === "number" ? { x, y } : null;
  return { ...onScreen({ ...place, width, height }, screens), maximized: maximized === true };
}

function rememberBounds(window: BrowserWindow): void {
  let timer: NodeJS.Timeout | undefined;
  const save = () => {
    if (window.isDestroyed()) return;
    const bounds = { ...window.getNormalBounds(), maximized: window.isMaximized() };
    try {
      writeFileSync(userFile("window.json"), JSON.stringify(bounds));
    } catch {
      // a full disk: the next window gets the earlier size
    }
  };
  const soon = () => {
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_BOUNDS_MS);
  };
  window.on("resize", soon).on("move", soon).on("close", soon);
}

async function takeSnapshot(window: BrowserWindow, file: string): Promise<void> {
  await wait(Number(process.env.GAVROVESK_SNAPSHOT_DELAY || SNAPSHOT_MS));
  try {
    await writeFile(file, (await window.webContents.capturePage()).toPNG());
  } catch (error) {
    console.error(`No snapshot: ${messageOf(error)}`);
    // Electron ignores `process.exitCode`, and an exit right now would leave the hub behind.
    app.once("quit", () => app.exit(1));
  }
  quitUnasked();
}
