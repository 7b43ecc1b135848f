// The desktop application in a real Electron, on a screen and with a home folder of the test's own.

import { execFile, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, openSync, readdirSync, readFileSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { Auth, loadSecret } from "@gavrovesk/hub/auth";
import type Electron from "electron";
import { expect, onTestFinished } from "vitest";
import { electronForTests } from "../../../scripts/electron.mjs";
import { askOnce, type Workbench } from "../../../testing/browser.js";
import { scratch, virtualScreen } from "../../../testing/kicad.js";
import { eventually } from "../../../testing/wait.js";

/** What app/entry.mjs notes. */
export interface Seen {
  /** "message | detail" */
  boxes: string[];
  notifications: Electron.Notification[];
  opened: string[];
  tray: Electron.Menu | null;
  /** The button that the person presses in a box that has it. */
  press: string;
}

type Job<T, A> = (main: { electron: typeof Electron; seen: Seen }, argument: A) => T;

const ENTRY = fileURLToPath(new URL("app", import.meta.url));
const FLAGS = ["--disable-gpu", ...(process.getuid?.() === 0 ? ["--no-sandbox"] : [])];

let screen: Promise<string> | undefined;

export class Application {
  readonly home = scratch("desktop");
  readonly hubHome = join(this.home, ".gavrovesk");
  readonly userData = join(this.home, ".config", "Gavro Vesk");
  readonly #output = openSync(join(this.home, "output"), "a");

  constructor() {
    // Not only our children: the application relaunches itself, and Chromium's helpers outlive a killed one.
    onTestFinished(async ({ task }) => {
      if (task.result?.state === "fail") console.error(this.#whatRuns());
      await eventually(() => {
        const left = processesOf(this.home);
        if (left.length > 0) spawnSync("kill", ["-KILL", ...left]);
        expect(left).toEqual([]);
      });
    });
  }

  /** Starts it as the person would; `ended` is its exit code. */
  async start(args: string[] = [], env: Record<string, string> = {}, program?: string) {
    const { home } = this;
    // Chromium wipes the environment that /proc shows, so the clean-up knows the main process by this switch.
    const switches = [...FLAGS, `--test-home=${home}`];
    const child = spawn(program ?? electronForTests()!.program, [...(program ? [] : [ENTRY]), ...switches, ...args], {
      env: { ...(await this.#env()), ...env },
      stdio: process.env.GAVROVESK_LOUD ? "inherit" : ["ignore", this.#output, this.#output],
    });
    return { ended: once(child, "exit").then(([code]) => code as number | null) };
  }

  /** Runs another program as the same person, and answers what it prints. */
  async run(program: string, ...args: string[]): Promise<string> {
    const { stdout } = await promisify(execFile)(program, args, { env: await this.#env() });
    return stdout.trim();
  }

  async #env() {
    screen ??= virtualScreen();
    const { home } = this;
    return {
      HOME: home,
      XDG_CONFIG_HOME: join(home, ".config"),
      DISPLAY: await screen,
      PATH: `${join(home, "bin")}:${dirname(process.execPath)}:/usr/bin:/bin`,
      SHELL: "/bin/true",
      GAVROVESK_LIBRARY_SCOPE: "projects",
      // What a desktop starts gets none of our flags.
      ...(process.getuid?.() === 0 && { ELECTRON_DISABLE_SANDBOX: "1" }),
    };
  }

  /** Runs a function in the main process. It is sent as its text, so it can use nothing around it. */
  async main<T, A = undefined>(job: Job<T, A>, argument?: A): Promise<Awaited<T>> {
    const asking = request({ socketPath: join(this.home, "main.sock"), method: "POST", agent: false });
    asking.end(`(main) => (${job})(main, ${JSON.stringify(argument)})`);
    const [response] = (await once(asking, "response")) as [IncomingMessage];
    const { result, error } = JSON.parse(await text(response));
    if (error) throw new Error(error);
    return result;
  }

  /** The value of an expression in the page. */
  page<T = unknown>(expression: string): Promise<T> {
    return this.main(
      ({ electron }, code) => electron.BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(code),
      expression,
    );
  }

  /** The page's origin, once it is connected to a hub at an address that fits. */
  connected(fits: (origin: string) => boolean = () => true): Promise<string> {
    return eventually(async () => {
      const origin = await this.page<string>(
        `document.querySelector('.workspace[aria-busy="false"]') && location.origin`,
      );
      expect(origin && fits(origin)).toBe(true);
      return origin;
    });
  }

  /** The labels of one of the application's menus, or of the tray's. */
  labels(menu: string): Promise<string[]> {
    return this.main(({ electron, seen }, name) => {
      const found = electron.Menu.getApplicationMenu()!.items.find(({ label }) => label === name)?.submenu ?? seen.tray;
      return found!.items.flatMap(({ label }) => label || []);
    }, menu);
  }

  click(label: string): Promise<void> {
    return this.main(({ electron, seen }, name) => {
      const menus = [...electron.Menu.getApplicationMenu()!.items.map(({ submenu }) => submenu), seen.tray];
      const item = menus.flatMap((menu) => menu?.items ?? []).find(({ label }) => label === name)!;
      setImmediate(() => item.click());
    }, label);
  }

  /** The boxes of every start so far. */
  boxes = (): string[] => this.#lines("boxes");

  hub(): { pid: number; port: number } | undefined {
    const [lock] = this.#lines(".gavrovesk/hub.lock");
    return lock ? JSON.parse(lock) : undefined;
  }

  /** Asks this home's hub as another client would. */
  ask: Workbench["ask"] = async (method, params) =>
    askOnce(`http://127.0.0.1:${this.hub()!.port}`, new Auth(await loadSecret(this.hubHome)).uiToken(), method, params);

  /** For a test that failed: what the application printed last, and its processes. */
  #whatRuns(): string {
    const running = processesOf(this.home).map((pid) => `${pid} ${about(pid, "cmdline").replaceAll("\0", " ")}`);
    const printed = this.#lines("output").filter((line) => !line.includes(":bus.cc")); // there is none here
    return [...printed.slice(-30), ...running].map((line) => line.slice(0, 300)).join("\n");
  }

  #lines(name: string): string[] {
    const file = join(this.home, name);
    return existsSync(file) ? readFileSync(file, "utf8").trim().split("\n") : [];
  }
}

/** The ids of the processes whose environment or command line names this folder. */
const processesOf = (home: string) =>
  readdirSync("/proc").filter(
    (pid) => /^\d+$/.test(pid) && (about(pid, "environ") + about(pid, "cmdline")).includes(home),
  );

/** One that has ended has no command line, also while nobody has waited for it yet. */
export const alive = (pid: number): boolean => about(pid, "cmdline") !== "";

function about(pid: number | string, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, "utf8");
  } catch {
    return ""; // it is gone
  }
}
