// The hub's own program in a home of its own, as a person starts it.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { WS_AUTH_PREFIX, WS_PROTOCOL } from "@gavrovesk/hub/auth";
import { EventStore } from "@gavrovesk/hub/store";
import type { Method } from "@gavrovesk/protocol/access";
import type { EventBody } from "@gavrovesk/protocol/events";
import type { ParamsOf, ResultOf } from "@gavrovesk/protocol/wire";
import { WebSocket } from "ws";
import { askOver } from "../../testing/socket.mjs";
import { projectIn } from "./bench.js";

export const MAIN = fileURLToPath(import.meta.resolve("@gavrovesk/hub/main"));
export const AGENT = fileURLToPath(new URL("../../testing/agents/acp.mjs", import.meta.url));

export interface Scene {
  log: Iterable<EventBody>;
  /** The log's project is a copy of this folder; without one it is empty. */
  folder?: string;
  /** What the one agent, "agent", plays. */
  script?: object;
}

export interface Program {
  pid: number;
  /** Signs a browser in. */
  link: string;
  connect(): WebSocket;
}

export async function withHome<T>({ log, folder, script }: Scene, use: (home: string) => Promise<T>): Promise<T> {
  const scratch = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const home = join(scratch, "home");
  try {
    const root = projectIn(scratch, folder);
    mkdirSync(home);
    const store = new EventStore(join(home, "events.sqlite"));
    for (const body of log) store.append(body.type === "ProjectAdded" ? { ...body, root } : body);
    store.close();
    if (script) addAgent(home, script);
    return await use(home);
  } finally {
    rmSync(scratch, { recursive: true, force: true });
  }
}

function addAgent(home: string, script: object): void {
  const file = join(home, "script.json");
  writeFileSync(file, JSON.stringify(script));
  const args = [AGENT, "--script", file];
  const agent = { id: "agent", template: null, label: "Stand-in", driver: "acp", command: process.execPath, args };
  writeFileSync(join(home, "agents.json"), JSON.stringify([agent]));
}

/** `use` begins when the hub has said where it is. */
export async function withProgram<T>(home: string, use: (program: Program) => Promise<T>): Promise<T> {
  const hub = spawn(process.execPath, [MAIN, "--port", "0", "--home", home], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const ended = once(hub, "exit");
  try {
    let out = "";
    while (!out.includes("#token=")) out += (await once(hub.stdout, "data"))[0];
    const [link, port, token] = /http\S+:(\d+)\/#token=(\w+)/.exec(out)!;
    const connect = () =>
      new WebSocket(`ws://127.0.0.1:${port}/ws`, [WS_PROTOCOL, WS_AUTH_PREFIX + token], {
        // as browsers do, in large pieces
        perMessageDeflate: { zlibInflateOptions: { chunkSize: 1_048_576 } },
      });
    return await use({ pid: hub.pid!, link, connect });
  } finally {
    hub.kill();
    await ended;
  }
}

export const withLink = <T>(scene: Scene, use: (link: string) => Promise<T>): Promise<T> =>
  withHome(scene, (home) => withProgram(home, ({ link }) => use(link)));

export function ask<M extends Method>({ connect }: Program, method: M, params: ParamsOf<M>): Promise<ResultOf<M>> {
  return askOver(connect(), method, params);
}
