// What a person waits for: the hub's start until it says where it is, and the hello that brings a client the whole log.
// Reading and folding the log is shown apart, as a process does it that has just begun.
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { type Row, timed } from "./bench.js";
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
    return withProgram(home, async ({ connect, link }) => {
      const ready = performance.now();
      // The first use of `fetch` loads it.
      await fetch(link);
      const connected = performance.now();
      const ws = connect();
      const greeting = once(ws, "message").then(([hello]) => ({ hello, greeted: performance.now() }));
      await once(ws, "open");
      const other = await timed(() => fetch(link));
      const { hello, greeted } = await greeting;
      ws.terminate();
      return [
        { what: "start the hub, beyond reading and folding", on, ours: ready - started - folding, under: 1000 },
        { what: "read and fold the log, first thing", on, ours: folding },
        {
          what: `the hello on the wire, ${(hello.length / 1e6).toFixed(0)} MB`,
          on,
          ours: greeted - connected,
          under: 1000,
        },
        { what: "  another request meanwhile, sooner than the hello", on, ours: other, under: greeted - connected },
      ];
    });
  });
}
