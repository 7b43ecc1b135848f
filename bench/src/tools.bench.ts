// What an agent waits for beyond a tool's own work, and for its first look at a large design: 37 sheets, read before.
import type { Row } from "./bench.js";
import { withTools } from "./hub.js";

const CALLS = 50;

export const rows = (): Promise<Row[]> =>
  withTools("vme-wren", async (call) => {
    /** The best of many calls, after a first one that may read the design. */
    const best = async (name: string): Promise<number> => {
      await call(name);
      let least = Number.POSITIVE_INFINITY;
      for (let i = 0; i < CALLS; i++) {
        const start = performance.now();
        await call(name);
        least = Math.min(least, performance.now() - start);
      }
      return least;
    };
    return [
      {
        what: "a tool call that only reads, beyond its own work",
        on: "view_get",
        ours: await best("view_get"),
        under: 5,
      },
      {
        what: "design_overview of a design read before",
        on: "vme-wren, 37 sheets",
        ours: await best("design_overview"),
        under: 100,
      },
    ];
  });
