// What an agent waits for beyond KiCad's own runs when it edits through a running hub's tools, one call right after the
// other.
import type { Row } from "./bench.js";
import { withTools } from "./hub.js";
import { beside, KICAD } from "./programs.js";

const CALLS = 5;

export const rows = (): Promise<Row[]> =>
  withTools("stickhub", async (call) => {
    /** The middle one of some calls that follow a first. */
    const median = async (name: string, about: string, ops: (i: number) => object[]): Promise<Row> => {
      await call(name, { ops: ops(0) });
      const runs = [];
      for (let i = 1; i <= CALLS; i++) runs.push(await beside(KICAD, () => call(name, { ops: ops(i) })));
      const { ours, theirs } = runs.sort((a, b) => a.ours - b.ours)[CALLS >> 1]!;
      const under = name === "sch_edit" ? 400 : 1000;
      return { what: `${name} (${about}) beside KiCad's runs`, on: "stickhub", ours, kicad: theirs, under };
    };
    return [
      await median("sch_edit", "a value, onto the board too", (i) => [
        { op: "set_fields", target: "R1", fields: { Value: `${i + 1}k` } },
      ]),
      await median("pcb_edit", "a move", () => [{ op: "move", ref: "R1", by: [0.01, 0], tracks: "leave" }]),
      await median("sch_edit", "a new part", (i) => [
        { op: "place", lib: "Device:R", at: [508, 25.4 * (i + 1)], as: "r" },
        { op: "connect", net: "GND", pins: ["r.1"] },
      ]),
    ];
  });
