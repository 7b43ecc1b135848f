// Benches in ngspice, small and as large as one may be, and thermal cases through the hub.
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore/types";
import { type Row, withLongestHold } from "./bench.js";
import { withProject } from "./hub.js";

const benches = () =>
  withProject("simulation/subsheets", async (hub, projectId) => {
    const sim = await hub.sim();
    // Forty loads in parallel from `/in` to ground, `RL0` to `RL39`, whose ids the measures below
    // reuse.
    const loads = Array.from({ length: 40 }, (_, i) => ({
      id: `RL${i}`,
      kind: "R",
      pos: "/in",
      neg: "0",
      value: "1k",
    }));
    const small = (stop: string) => ({
      analysis: { kind: "tran", step: "1u", stop },
      measures: [{ id: "swing", of: "V(/out1)", fn: "pp" }],
    });
    // 1.25 s in steps of 1 µs are 1.25 million points, and with 40 currents 50 million values.
    const large = {
      scope: { sheets: [], parts: ["V1"] },
      elements: loads,
      analysis: { kind: "tran", step: "1u", stop: "1.25" },
      measures: loads.map(({ id }) => ({ id, of: `I(${id})`, fn: "rms" })),
      options: { timeout: 600 },
    };
    // Five probes at 40 values of R1, from 10 to 400, make the 200 curves plotted below.
    const family = {
      analysis: { kind: "tran", step: "1u", stop: "10m" },
      probes: ["/in", "/out1", "/out2", "/subsheet1/in", "/subsheet2/node"].map((net) => `V(${net})`),
      sweep: { target: "R1", values: Array.from({ length: 40 }, (_, i) => String(10 * (i + 1))) },
    };
    // The order counts: the runs below call these benches SB-1 to SB-4.
    const ops = [small("1m"), small("2m"), large, family].map((bench) => ({
      op: "add",
      bench: { name: "Bench", ...bench },
    }));
    await sim.edit(projectId, ops, PERSON_CONTEXT);
    // An error is thrown, or a bench that failed early would pass for a fast one.
    const run = async (id: string) => {
      const { error } = await sim.start(projectId, id, PERSON_CONTEXT);
      if (error !== null) throw new Error(error);
    };
    // `send` fills in `ours` later. The row stands after that call in the list and is the same
    // object, so it shows the measured size.
    const sent = { what: "  what is sent of them", on: "subsheets", ours: 0, unit: "MB", under: 3 };
    const send = async () => {
      sent.ours = JSON.stringify(await sim.plot(projectId, "SB-4")).length / 1e6;
    };
    // Not timed: it gets the circuit read. SB-2 differs in its stop time, so its first run still
    // has to simulate.
    await run("SB-1");
    return [
      ...(await withLongestHold("run a bench whose circuit is read", "subsheets", () => run("SB-2"), 1000)),
      ...(await withLongestHold("answer it from the cache", "subsheets", () => run("SB-2"), 100)),
      ...(await withLongestHold("run and measure 50 million values", "subsheets", () => run("SB-3"))),
      ...(await withLongestHold("plot them", "subsheets", () => sim.plot(projectId, "SB-3"))),
      ...(await withLongestHold("sweep 40 values", "subsheets", () => run("SB-4"))),
      ...(await withLongestHold("plot their 200 curves", "subsheets", send)),
      sent,
    ];
  });

/**
 * The project is new for this case, which is why its id is TH-1.
 */
const thermalCase = (demo: string, ref: string, under: number) =>
  withProject(demo, async (hub, projectId) => {
    const sim = await hub.sim();
    await sim.edit(projectId, [{ op: "add", thermal: { name: "Case", power: [{ ref, watts: 1 }] } }], PERSON_CONTEXT);
    return withLongestHold("run a thermal case", demo, () => sim.runSetup(projectId, "TH-1", PERSON_CONTEXT), under);
  });

export const rows = async (): Promise<Row[]> => [
  ...(await benches()),
  ...(await thermalCase("stickhub", "U1", 3000)),
  ...(await thermalCase("vme-wren", "IC14", 50_000)),
];
