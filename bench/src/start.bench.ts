// What a person waits for: the hub's start until it says where it is, and the hello that brings a client the whole log.
// Reading and folding the log is shown apart, as a process does it that has just begun.
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { WS_AUTH_PREFIX, WS_PROTOCOL } from "@gavrovesk/hub/auth";
import { EventStore } from "@gavrovesk/hub/store";
import { WebSocket } from "ws";
import type { Row } from "./bench.js";
import { longChat } from "./events.bench.js";

const MAIN = fileURLToPath(import.meta.resolve("@gavrovesk/hub/main"));

const FOLD = `
  import { EventStore } from "${import.meta.resolve("@gavrovesk/hub/store")}";
  import { foldAll } from "${import.meta.resolve("@gavrovesk/protocol/fold")}";
  const start = performance.now();
  foldAll(new EventStore(process.argv[1] + "/events.sqlite").all());
  console.log(performance.now() - start);
`;

export async function rows(): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "vesk-bench-"));
  const store = new EventStore(join(home, "events.sqlite"));
  for (const body of longChat()) store.append(body);
  const on = `a log of ${store.lastSeq.toLocaleString("en")} events`;
  store.close();
  const folding = Number(
    spawnSync(process.execPath, ["--input-type=module", "-e", FOLD, home], { encoding: "utf8" }).stdout,
  );

  const started = performance.now();
  const hub = spawn(process.execPath, [MAIN, "--port", "0", "--home", home], { stdio: ["ignore", "pipe", "inherit"] });
  try {
    let out = "";
    while (!out.includes("#token=")) out += (await once(hub.stdout, "data"))[0];
    const ready = performance.now() - started;
    const [, port, token] = /:(\d+)\/#token=(\w+)/.exec(out)!;
    const table = [
      { what: "start the hub, beyond reading and folding", on, ours: ready - folding },
      { what: "read and fold the log, first thing", on, ours: folding },
    ];

    const connected = performance.now();
    const ws = new WebSocket(`ws://127.0.0.1:${port}/ws`, [WS_PROTOCOL, WS_AUTH_PREFIX + token], {
      // as browsers do, in large pieces
      perMessageDeflate: { zlibInflateOptions: { chunkSize: 1_048_576 } },
    });
    const [hello] = await once(ws, "message");
    table.push({
      what: `the hello on the wire, ${(hello.length / 1e6).toFixed(0)} MB`,
      on,
      ours: performance.now() - connected,
    });
    ws.terminate();
    return table;
  } finally {
    hub.kill();
    await once(hub, "exit");
    rmSync(home, { recursive: true });
  }
}
