// The hub as a child of the application: started, started again when it dies, and ended. It runs in a plain Node, since
// its SQLite doesn't load in Electron.

import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { type Env, killTree } from "@gavrovesk/hub/env";
import { isPortTaken, readStart } from "@gavrovesk/protocol/startup";
import { messageOf } from "@gavrovesk/protocol/text";
import { keepPort, lastPort } from "./port.js";

export interface HubLaunch {
  node: string;
  /** The hub's main module. */
  program: string;
  home: string;
  ui: string;
  env: Env;
  /** Where the port is remembered. */
  portFile: string;
}

export interface HubListener {
  /** The hub runs again, perhaps on another port. */
  restarted(url: string): void;
  /** No further start is tried. */
  gaveUp(title: string, message: string): void;
}

const MAX_RESTARTS = 3;
const WITHIN_MS = 60_000;
const RESTART_STEP_MS = 1000;
const SHUTDOWN_MS = 4000;

export class HubProcess {
  readonly #launch: HubLaunch;
  readonly #listener: HubListener;
  readonly #quitting: () => boolean;
  #child: ChildProcess | null = null;
  /** When the hub died, within the last minute. */
  #restarts: number[] = [];

  constructor(launch: HubLaunch, listener: HubListener, quitting: () => boolean) {
    this.#launch = launch;
    this.#listener = listener;
    this.#quitting = quitting;
  }

  get alive(): boolean {
    return this.#child !== null;
  }

  /** Answers the hub's address. */
  async start(): Promise<string> {
    const { portFile } = this.#launch;
    const port = await lastPort(portFile);
    if (this.#quitting()) throw new Error("The application is quitting.");
    // Another program may take the port between the look and the hub's start.
    const url = await this.#spawn(port).catch((error) => {
      if (port === 0 || this.#quitting() || !isPortTaken(messageOf(error))) throw error;
      return this.#spawn(0);
    });
    keepPort(portFile, url);
    return url;
  }

  #spawn(port: number): Promise<string> {
    const { node, program, home, ui, env } = this.#launch;
    const child = spawn(node, [program, "--port", `${port}`, "--home", home, "--ui", ui], {
      env,
      argv0: "Gavro Vesk hub",
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      windowsHide: true,
    });
    this.#child = child;
    return new Promise((resolve, reject) => {
      let ready: "own" | "found" | null = null;
      let printed = "";
      let complained = "";
      child.stdout?.setEncoding("utf8").on("data", (text: string) => {
        if (ready) return;
        printed += text;
        const start = readStart(printed);
        if (!start) return;
        // A child that found another hub ends at once, and that is no death.
        ready = start.found ? "found" : "own";
        resolve(start.address);
      });
      child.stderr?.setEncoding("utf8").on("data", (text: string) => {
        process.stderr.write(text);
        if (!ready) complained += text;
      });
      child.on("error", (error) => {
        if (child.pid === undefined) this.#child = null;
        reject(error);
      });
      child.on("exit", (code, signal) => {
        this.#child = null;
        if (ready === "own" && !this.#quitting()) this.#died(code ?? signal);
      });
      // Only now has all that it printed arrived.
      child.on("close", (code, signal) => {
        const output = `${printed}\n${complained}`.replace(/open: \S*/g, "").trim();
        reject(new Error(`Hub exited with code ${code ?? signal}: ${output.slice(-500)}`));
      });
    });
  }

  #died(code: number | string | null): void {
    const now = Date.now();
    this.#restarts = this.#restarts.filter((time) => now - time < WITHIN_MS);
    if (this.#restarts.length >= MAX_RESTARTS) {
      const { node, program, home } = this.#launch;
      this.#listener.gaveUp(
        "Hub stopped repeatedly",
        `The hub stopped ${this.#restarts.length + 1} times in one minute (last exit code ${code}). Restart Gavro Vesk. ` +
          `To see its error, run this in a terminal: "${node}" "${program}" --home "${home}"`,
      );
      return;
    }
    this.#restarts.push(now);
    setTimeout(() => void this.#restart(), RESTART_STEP_MS * this.#restarts.length);
  }

  async #restart(): Promise<void> {
    if (this.#quitting()) return;
    try {
      this.#listener.restarted(await this.start());
    } catch (error) {
      if (!this.#quitting()) this.#listener.gaveUp("Could not restart the hub", messageOf(error));
    }
  }

  /** Has the hub end its agents and itself. */
  terminate(): void {
    if (this.#child) killTree(this.#child);
  }

  /** The same by a message, since Windows has no signal that a program could answer; done when the hub has ended. */
  async shutDown(): Promise<void> {
    const child = this.#child;
    if (!child) return;
    const limit = setTimeout(() => killTree(child, "SIGKILL"), SHUTDOWN_MS);
    child.send({ type: "shutdown" }, () => {}); // a closed channel leaves it to the limit
    await once(child, "exit");
    clearTimeout(limit);
  }
}
