// What an agent waits for beyond a tool's own work, and for its first look at a large design: 37 sheets, read before.
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Harness } from "@gavrovesk/hub/drivers/types";
import { Hub } from "@gavrovesk/hub/hub";
import { startServer } from "@gavrovesk/hub/server";
import { EventStore } from "@gavrovesk/hub/store";
import { DEMOS, type Row } from "./bench.js";

const CALLS = 50;
const AGENT: Harness = { id: "none", label: "None", driver: "acp", command: "false", args: [] };

export async function rows(): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const root = join(home, "vme-wren");
  cpSync(join(DEMOS, "vme-wren"), root, { recursive: true });
  const store = new EventStore(join(home, "events.sqlite"));
  const hub = new Hub({ store, harnesses: [AGENT], kicadCli: "kicad-cli", watch: false, prebuild3d: false });
  const server = await startServer(hub, { port: 0, uiDir: null, announce: false });
  try {
    const threadId = hub.createThread(await hub.addProject(root));
    const headers = {
      authorization: `Bearer ${hub.auth.threadToken(threadId)}`,
      "content-type": "application/json",
      accept: "application/json, text/event-stream",
    };
    /** The best of many calls, after a first one that may read the design. */
    const call = async (name: string): Promise<number> => {
      const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params: { name, arguments: {} } });
      let best = Number.POSITIVE_INFINITY;
      for (let i = 0; i <= CALLS; i++) {
        const start = performance.now();
        const said = await (
          await fetch(`http://127.0.0.1:${server.port}/mcp/${threadId}`, { method: "POST", headers, body })
        ).text();
        if (said.includes('"isError"') || !said.includes('"content"')) throw new Error(said);
        if (i > 0) best = Math.min(best, performance.now() - start);
      }
      return best;
    };
    return [
      { what: "a tool call that only reads, beyond its own work", on: "view_get", ours: await call("view_get") },
      {
        what: "design_overview of a design read before",
        on: "vme-wren, 37 sheets",
        ours: await call("design_overview"),
      },
    ];
  } finally {
    await server.close();
    await hub.close();
    rmSync(home, { recursive: true, force: true });
  }
}
