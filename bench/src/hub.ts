// A running hub with a copy of a demo as its project, whose tools are called as an agent's program calls them.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Harness } from "@gavrovesk/hub/drivers/types";
import { Hub } from "@gavrovesk/hub/hub";
import { startServer } from "@gavrovesk/hub/server";
import { EventStore } from "@gavrovesk/hub/store";
import { DEMOS, KICADS, projectIn } from "./bench.js";

const AGENT: Harness = { id: "none", label: "None", driver: "acp", command: "false", args: [] };

/** Fails unless the tool does its work. */
export type CallTool = (name: string, input?: object) => Promise<void>;

/** KiCad's libraries are indexed first, as they are on a person's computer after the hub's first minute. */
export async function withTools<T>(demo: string, use: (call: CallTool) => Promise<T>): Promise<T> {
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const root = projectIn(home, join(DEMOS, demo));
  const store = new EventStore(join(home, "events.sqlite"));
  const hub = new Hub({ store, dataDir: home, harnesses: [AGENT], kicads: KICADS, prebuild3d: false });
  const server = await startServer(hub, { port: 0, uiDir: null, announce: false });
  try {
    const projectId = await hub.addProject(root);
    const threadId = hub.createThread(projectId);
    await (await hub.library()).refresh();
    // An agent calls them while it replies, when its own versions tell who wrote what.
    const reply = { threadId, turnId: "reply" };
    hub.commit({ type: "TurnStarted", ...reply });
    const commit = await hub.history(projectId).begin(threadId);
    hub.commit({ type: "TurnBaseRecorded", ...reply, commit, tree: null });
    const headers = {
      authorization: `Bearer ${hub.auth.threadToken(threadId)}`,
      "content-type": "application/json",
      accept: "application/json, text/event-stream",
    };
    return await use(async (name, input = {}) => {
      const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params: { name, arguments: input } });
      const url = `http://127.0.0.1:${server.port}/mcp/${threadId}`;
      const said = await (await fetch(url, { method: "POST", headers, body })).text();
      if (said.includes('"isError"') || !said.includes('"content"')) throw new Error(said);
    });
  } finally {
    await server.close();
    await hub.close();
    rmSync(home, { recursive: true, force: true });
  }
}

/** A hub without a server or agents, and a copy of a demo as its one project. */
export async function withProject<T>(demo: string, use: (hub: Hub, projectId: string) => Promise<T>): Promise<T> {
  const dataDir = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const store = new EventStore(join(dataDir, "events.sqlite"));
  const hub = new Hub({
    store,
    dataDir,
    harnesses: [],
    kicads: KICADS,
    watch: false,
    prebuild3d: false,
    library: false,
  });
  try {
    return await use(hub, await hub.addProject(projectIn(dataDir, join(DEMOS, demo))));
  } finally {
    await hub.close();
    rmSync(dataDir, { recursive: true, force: true });
  }
}
