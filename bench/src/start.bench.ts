// What a person waits for: the hub's start until it says where it is, and the hello that brings a client the whole log.
// Reading and folding the log is shown apart, as a process does it that has just begun.
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import type { Row } from "./bench.js";
import { longChat } from "./events.bench.js";
import { withHome, withProgram } from "./running.js";

const FOLD = `
  import { EventStore } from "${import.meta.resolve("@gavrovesk/hub/store")}";
  import { foldAll } from "${import.meta.resolve("@gavrovesk/protocol/fold")}";
  const start = performance.now();
  foldAll(new EventStore(process.argv[1] + "/events.sqlite").all());
  console.log(performance.now() - start);
`;

export function rows(): Promise<Row[]> {
  const log = [...longChat()];
  const on = `a log of ${log.length.toLocaleString("en")} events`;
  return withHome({ log }, (home) => {
    const folding = Number(
      spawnSync(process.execPath, ["--input-type=module", "-e", FOLD, home], { encoding: "utf8" }).stdout,
    );
    const started = performance.now();
    return withProgram(home, async ({ connect }) => {
      const ready = performance.now();
      const ws = connect();
      const [hello] = await once(ws, "message");
      const greeted = performance.now();
      ws.terminate();
      return [
        { what: "start the hub, beyond reading and folding", on, ours: ready - started - folding, under: 1000 },
        { what: "read and fold the log, first thing", on, ours: folding },
        {
          what: `the hello on the wire, ${(hello.length / 1e6).toFixed(0)} MB`,
          on,
          ours: greeted - ready,
          under: 1000,
        },
      ];
    });
  });
}
