// Benches through the agents' tools, on KiCad's demos, with formulas and ngspice as the judges.

import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PERSON_CONTEXT } from "@gavrovesk/hub/docstore/types";
import { projectChain } from "@gavrovesk/hub/history";
import { tellFound } from "@gavrovesk/hub/hub/outside";
import type { BenchElement, BenchFields } from "@gavrovesk/protocol/sim/document";
import type { JudgedAnalysis } from "@gavrovesk/protocol/wire/sim";
import { expect, it, vi } from "vitest";
import { DEMOS, kicadCli, scratch } from "../../../../testing/kicad.js";
import { KICADS } from "../../../../testing/register.js";
import { eventually, WAIT_MS } from "../../../../testing/wait.js";
import { chat, rowsOf } from "../mcp/chat.js";

const SIMULATION = join(DEMOS, "simulation");

/**
 * R1 (100 Ω) and C1 (1 µF) of the demo are a low-pass from /in to /subsheet1/in; R2 (1 kΩ) lies from /out2 to ground.
 */
const LOW_PASS = { sheets: [], parts: ["R1", "C1"] };
const ONE_K = { sheets: [], parts: ["R2"] };
/**
 * Makes a bench element from its name, whose first letter gives the kind: "VIN" is a V, "R15" an
 * R. The other end is ground, so L1 further down has to override neg.
 */
const source = (id: string, pos: string, value: string) => ({
  id,
  kind: id[0] as BenchElement["kind"],
  pos,
  neg: "0",
  value,
});

/**
 * Opens a chat on a design and adds two helpers that go through the agents' tools. Plan mode is
 * enough for benches; tests that edit the schematic directly ask for "direct".
 */
async function benches(mode: "plan" | "direct" = "plan", design = join(SIMULATION, "subsheets")) {
  const made = await chat({ design, kicads: KICADS }, mode);
  const { hub, projectId } = made.stage;
  const sim = await hub.sim();
  // The id is read from the answer, as in "SB-1 added". Any other answer fails the test with the
  // tool's words.
  const add = async (bench: Partial<BenchFields>) => {
    const answer = await made.call("sim_bench_edit", { ops: [{ op: "add", bench: { name: "Try", ...bench } }] });
    return /^SB-\d+(?= added)/.exec(answer)?.[0] ?? expect.fail(answer);
  };
  /** Answers the tool's words and the values of the bench's measures. */
  const run = async (bench: Partial<BenchFields>) => {
    // Each call adds a new bench, so ids follow the order of the calls within a test. Values are
    // in the order of the bench's measures, and a measure without a result gives null despite the
    // type.
    const id = await add(bench);
    const said = await made.call("sim_run", { bench: id });
    return { id, said, values: sim.lastRun(projectId, id)!.measures.map(({ value }) => value!) };
  };
  return { ...made, sim, projectId, add, run };
}

it("gives what the formulas give, in every kind of analysis", async () => {
  const { call, run, sim, projectId, stage } = await benches();
  expect(await call("sim_status")).toMatch(/^KiCad simulator: ngspice-\d+.* \(\/.*\)\.\nNo benches yet/);

  // The corner of R1 and C1 is 1 / (2π × 100 Ω × 1 µF), about 1592 Hz, so the limit of "1k5", 1.5
  // kHz, is passed with little to spare.
  const ac = await run({
    scope: LOW_PASS,
    elements: [source("VIN", "/in", "ac 1")],
    analysis: { kind: "ac", sweep: "dec", points: 10, start: "1", stop: "1Meg" },
    measures: [
      { id: "corner", of: "V(/subsheet1/in)", fn: "f3db" },
      { id: "current", of: "I(C1)", fn: "gain", at: "1Meg" },
    ],
    checks: [{ id: "wide", measure: "corner", min: "1k5", requirement: "REQ-1" }],
  });
  // The 1e-4 is RC in seconds. Corner × 2π × RC is 1 for a perfect low-pass, so the difference is
  // the relative error.
  expect(Math.abs(ac.values[0]! * 2 * Math.PI * 1e-4 - 1), ac.said).toBeLessThan(1e-5);
  // At 1 MHz the capacitor is about 0.16 Ω, next to nothing beside R1. 1 V over 100 Ω is 10 mA,
  // which is −40 dB.
  expect(ac.values[1]).toBeCloseTo(-40, 2);
  expect(ac.said).toMatch(
    /^# SB-1 Try: ran · ngspice-.*\| wide \| pass \| 1\.592 kHz \(≥ 1\.5 kHz\) \| REQ-1 \|\n11 parts outside/s,
  );
  // A check may name a requirement that the Brief does not have. The bench still runs and the
  // answer mentions it; once REQ-1 exists, its text is quoted.
  expect(ac.said).toMatch(/REQ-1 is not in the Brief\.$/);
  await call("brief_edit", { ops: [{ op: "requirement", text: "Passes 2 kHz", category: "function" }] });
  expect(await call("sim_run", { bench: ac.id })).toMatch(/\nREQ-1: Passes 2 kHz$/);
  const checks = [{ id: "wide", measure: "corner", min: "1k5", requirement: "REQ-1", need: "" }];
  // Setting the checks again ties them to the wording that REQ-1 has at that moment: "Passes 2
  // kHz" the first time, "Passes 5 kHz" the second. The second call is what takes the warning
  // away.
  const giveAnew = () => call("sim_bench_edit", { ops: [{ op: "set", id: ac.id, patch: { checks } }] });
  await giveAnew();
  await call("brief_edit", { ops: [{ op: "requirement", id: "REQ-1", text: "Passes 5 kHz" }] });
  const outlived = "Check wide was set when REQ-1 said “Passes 2 kHz”. It says “Passes 5 kHz” now.";
  expect(await call("sim_run", { bench: ac.id })).toContain(`Warning: ${outlived}`);
  expect(await sim.judged(projectId)).toMatchObject([
    { last: { status: "warn", verdict: "1 pass · wide: need changed", outlived: [{ text: outlived }] } },
  ]);
  await giveAnew();
  // Checks are judged on a finished run, so changing them needs no new simulation.
  expect(await call("sim_run", { bench: ac.id })).toContain("ran (from the cache)");
  // At the corner a low-pass is 3.01 dB down and lags by 45°, which the run's samples have to give
  // between two of its sweep points.
  expect(rowsOf(await call("sim_vectors", { run: ac.id, probes: ["v(/subsheet1/in)"], at: ["1591.55"] }))).toEqual([
    ["1.59155 kHz", "-3.01", "-45.00"],
  ]);

  // The net is found without its leading slash, too. /out2 lies outside the bench's scope, so it
  // is reported as not kept while the other probe is still answered.
  const some = await call("sim_vectors", { run: ac.id, probes: ["V(subsheet1/in)", "V(/out2)"], at: ["1591.55"] });
  expect(rowsOf(some)).toEqual([["1.59155 kHz", "-3.01", "-45.00"]]);
  expect(some).toContain("Not kept by the run: V(/out2).");

  // R2's own noise is √(4kTR), about 4.07 nV/√Hz for 1 kΩ at 27 °C. Referred to the input it is
  // divided by the gain of 1 kΩ from current to voltage, which gives 4.07 pA/√Hz.
  const noise = await run({
    scope: ONE_K,
    elements: [source("IIN", "/out2", "dc 0 ac 1")],
    analysis: { kind: "noise", output: "/out2", source: "IIN", sweep: "dec", points: 2, start: "10", stop: "1k" },
    probes: ["V(/out2)"],
    measures: ["onoise", "inoise"].map((of) => ({ id: of, of, fn: "at", at: "100" })),
  });
  expect(noise.values[0]! * 1e9, noise.said).toBeCloseTo(4.07, 2);
  expect(noise.said).toContain("| 4.071 pA/√Hz (input) |");

  // As typed, ngspice would read these sources as 2 mA, 3 A and 2e-18 A.
  const sources = [source("I1", "/out2", "-2m5"), source("I2", "/out2", "-3μ"), source("I3", "/out2", "-0.002A")];
  // The coil leads to a node of the bench's own, and R15 from there to ground. At DC a coil is a
  // wire, so R15 lies beside R2: 3 kΩ and 1 kΩ in parallel make 750 Ω.
  const [coil, wire] = [source("L1", "/out2", "50m"), source("R15", "bench:coil", "3k")];
  const op = await run({
    scope: ONE_K,
    elements: [...sources, { ...coil, neg: "bench:coil" }, wire],
    analysis: { kind: "op" },
    measures: ["V(/out2)", "I(I1)", "I(R2)", "V(0)", "V(GND,/out2)", "V(bench:coil)"].map((of) => {
      return { id: of, of, fn: "final" };
    }),
  });
  const volts = 4.503e-3 * 750;
  // About 3.377 V stands on /out2 and, through the coil, on bench:coil. V(GND,/out2) is the same
  // with its sign turned, V(0) is zero, and R2 alone takes a thousandth of it in amperes.
  expect(op.values, op.said).toEqual(
    [volts, -0.0025, volts / 1e3, 0, -volts, volts].map((value) => expect.closeTo(value, 6)),
  );

  // The analysis names the source in lower case and the bench excludes a part that does not exist.
  // Neither stops the run, though R99 returns below as a doubt about SB-4.
  const dc = await run({
    scope: ONE_K,
    elements: [source("VIN", "/out2", "5")],
    exclude: ["R99"],
    analysis: { kind: "dc", source: "vin", start: "0", stop: "5", step: "0.5" },
    measures: [{ id: "at2mA", of: "I(R2)", fn: "cross", level: "2m" }],
    checks: [{ id: "low", measure: "at2mA", max: "3" }],
  });
  // 2 mA through 1 kΩ is reached at 2 V, which is the swept voltage that the crossing gives.
  expect(dc.values[0], dc.said).toBeCloseTo(2, 6);
  // The power is that at VIN's own 5 V: 5² / 1 kΩ = 25 mW.
  expect(await sim.benchPower(projectId, dc.id)).toMatchObject({
    parts: [{ ref: "R2", watts: expect.closeTo(0.025, 8) }],
    left: ["Power: SB-4’s DC operating point", "SB-4: The bench names R99, which the design does not have"],
    // Outside the bench’s scope, they may get warm, too.
    absent: ["R1", "R3", "R4", "R5", "R6", "R7", "R8", "R9"],
  });

  // The pulse stays up for 1 s, so within the 2 ms shown it is a single step. An RC rises from 10
  // % to 90 % in RC × ln 9, here about 220 µs.
  const step = await run({
    scope: LOW_PASS,
    elements: [source("VIN", "/in", "pulse(0 10 0 1n 1n 1 2)")],
    analysis: { kind: "tran", step: "1u", stop: "2m" },
    measures: [{ id: "edge", of: "V(/subsheet1/in)", fn: "rise" }],
  });
  expect(step.values[0]! / (Math.log(9) * 1e-4), step.said).toBeCloseTo(1, 2);
  // The resistor burns as much as the capacitor takes in, CV²/2 in 2 ms, which is no heat.
  const { parts, left } = await sim.benchPower(projectId, step.id);
  // ½ × 1 µF × (10 V)² is 50 µJ, and over 2 ms that makes 25 mW. The end lies twenty time
  // constants after the step, so the charging is over by then.
  expect(parts).toEqual([{ ref: "R1", watts: expect.closeTo(0.025, 3) }]);
  expect(left).toEqual(["Power: SB-5’s mean over the transient", expect.stringContaining("may be no steady state")]);

  // Remembered before the sweep, which becomes the bench's last run. The older run must still be
  // plotted when asked for by its id.
  const unswept = sim.lastRun(projectId, step.id)!.id;
  // The rise time follows R1: about 110 µs at 50 Ω and 220 µs at 100 Ω. A resistance of 0 is
  // turned down in its own row, and the values around it still run.
  const swept = await call("sim_sweep", { bench: step.id, target: "R1", values: ["50", "0", "100"] });
  expect(rowsOf(swept)).toEqual([
    ["50", expect.stringMatching(/^1(09\.\d|10) µs$/), expect.stringMatching(/^\w{24}$/)],
    ["0", "—", "error: Sweep R1: “0” must be more than 0"],
    ["100", expect.stringMatching(/^2(19\.\d|20) µs$/), expect.stringMatching(/^\w{24}$/)],
  ]);
  expect(await call("sim_vectors", { run: step.id, points: 2 })).toContain("(SB-5’s last run with R1 = 50):");
  // In SPICE "M" is milli, in either case. The tool says so and names 1Meg, since someone who asks
  // an AC run for 1M surely means a high frequency.
  expect(await call("sim_vectors", { run: ac.id, at: ["1M"] })).toContain("“1M” is 1 mHz here; write 1Meg");
  // The refused value has no curve, and the shades count the curves that are drawn, so 100 Ω gets
  // shade 1 and not 2.
  expect((await sim.plot(projectId, step.id))!.series).toMatchObject([
    { label: "V(/subsheet1/in) R1=50", shade: 0 },
    { label: "V(/subsheet1/in) R1=100", shade: 1 },
  ]);
  expect((await sim.plot(projectId, step.id, unswept))!.series).toMatchObject([{ label: "V(/subsheet1/in)" }]);
  expect((await sim.plot(projectId, ac.id))!.series.map(({ axis }) => axis).join()).toBe("left,right,left,right");

  // One "status verdict" string for each bench in the order of their ids, SB-1 to SB-5. Benches
  // without checks have nothing to pass, so they say "none Ran".
  const outcomes = async () => (await sim.list(projectId)).map(({ last }) => `${last?.status} ${last?.verdict}`);
  const statuses = async () => (await outcomes()).map((said) => said.split(" ")[0]);
  expect(await outcomes()).toEqual(["ok 1 pass", "none Ran", "none Ran", "warn 1 pass · 1 doubt", "none Ran"]);
  const judged = (await sim.judged(projectId)) as JudgedAnalysis[];
  // SB-4 passes its check, but R99, which it names and the design lacks, makes that doubtful.
  // Hence "warn" and not "ok".
  expect(judged.filter(({ doubted }) => doubted).map(({ setupId }) => setupId)).toEqual(["SB-4"]);
  const settings = join(stage.root, "mainsheet.kicad_pro");
  const before = readFileSync(settings, "utf8");
  // The project's ngspice settings affect a simulation, so changing them makes the run stale.
  // Writing the old text back makes it current again: what counts is the content, not that the
  // file was written.
  writeFileSync(settings, JSON.stringify({ ...JSON.parse(before), schematic: { ngspice: { model_mode: 5 } } }));
  expect((await outcomes())[0]).toBe("stale 1 pass");
  writeFileSync(settings, before);
  expect((await outcomes())[0]).toBe("ok 1 pass");
  // What a bench said before, it may say again under another revision, as after an Undo.
  const { probes } = await sim.bench(projectId, "SB-1");
  // One more probe asks for something the run did not record, so it is stale. The second patch
  // puts the probes back and changes the notes, which no simulation reads, so the old run counts
  // again.
  for (const [patch, said] of [
    [{ probes: [...probes, "V(/in)"] }, "stale 1 pass"],
    [{ probes, notes: "Later" }, "ok 1 pass"],
  ] as const) {
    await call("sim_bench_edit", { ops: [{ op: "set", id: "SB-1", patch }] });
    expect((await outcomes())[0]).toBe(said);
  }
  // A part's value makes those runs out of date that it was in.
  const sheet = join(stage.root, "mainsheet.kicad_sch");
  const drawn = readFileSync(sheet, "utf8");
  writeFileSync(sheet, drawn.replace('"Value" "1K"', '"Value" "2K"'));
  // KiCad can't tell which, until it answers again.
  const busy = vi.spyOn(sim.engine, "install").mockRejectedValue(new Error("busy"));
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  expect((await outcomes())[0]).toBe("stale 1 pass");
  await expect.poll(() => logged.mock.calls.length).toBe(5);
  for (const mock of [busy, logged]) mock.mockRestore();
  // Only the date is moved, by a minute. Timers stay real, so the polling goes on.
  vi.setSystemTime(Date.now() + 60_000);
  // R2 is in SB-2, SB-3 and SB-4, and their runs are out of date. SB-1 and SB-5 hold R1 and C1
  // alone, and get their former status back.
  await expect.poll(statuses).toEqual(["ok", "stale", "stale", "stale", "none"]);
  vi.useRealTimers();
  // This starts from the sheet as first read, so R2 has its 1K again and only R1 differs. The
  // picture turns round: SB-1 and SB-5 are stale and the other three are as they were.
  writeFileSync(sheet, drawn.replace('"Value" "100"', '"Value" "50"'));
  await expect.poll(statuses).toEqual(["stale", "none", "none", "warn", "stale"]);
  expect(rowsOf(await call("sim_bench_get"))[0]!.at(-1)).toBe("1 pass (the bench or the schematic changed since)");
  expect(await call("sim_bench_get", { id: "SB-9" })).toMatch(/^✗ No bench SB-9\. Benches: SB-1 Try, /);
});

it("judges the design with a part's own value, whatever others were tried for it", async () => {
  const { call, run, sim, projectId } = await benches();
  const { id } = await run({
    scope: LOW_PASS,
    elements: [source("VIN", "/in", "ac 1")],
    analysis: { kind: "ac", sweep: "dec", points: 50, start: "1", stop: "1Meg" },
    measures: [{ id: "corner", of: "V(/subsheet1/in)", fn: "f3db" }],
    checks: [{ id: "wide", measure: "corner", min: "1k5" }],
  });
  // The tuple type holds because this test has one bench for as long as judged() is used.
  const judged = async () => {
    const [{ failed, failedWith, last }] = (await sim.judged(projectId)) as [JudgedAnalysis];
    return { failed, failedWith, verdict: last.verdict };
  };
  const swept = await call("sim_sweep", { bench: id, target: "R1", values: ["200", "1k"] });
  // The corner is about 796 Hz with 200 Ω and 159 Hz with 1 kΩ, both below 1.5 kHz. The third row,
  // R1's own 100 Ω, was not asked for: it is run as well, so that there is something to judge the
  // design by.
  expect(rowsOf(swept).map(([value, , wide]) => `${value} ${wide}`)).toEqual(["200 FAIL", "1k FAIL", "100 pass"]);
  expect(swept).toContain("The design is judged with R1 100 alone: 1 pass.");
  // Failures with values that were merely tried do not count against the design, as R1 is 100 Ω in
  // it.
  expect(await judged()).toEqual({ failed: false, failedWith: undefined, verdict: "1 pass" });
  await call("sim_run", { bench: id });
  expect(rowsOf(await call("sim_status"))[0]!.at(-1)).toBe("1 pass");

  // A slip stays off the bench, whose next run it would fail.
  for (const [target, why] of [
    ["R99", "no such part in the circuit."],
    ["r1", "no such part in the circuit, which has R1."],
  ])
    expect(await call("sim_sweep", { bench: id, target, values: ["1k"] })).toBe(
      `✗ Not swept, and ${id} is as it was. ${target}: ${why}`,
    );
  expect(await call("sim_run", { bench: id })).not.toMatch(/^✗/);
  expect(await judged()).toMatchObject({ failed: false });

  // What the bench itself asks for, the design has to stand.
  const sweep = { target: "R1", values: ["100", "200"] };
  await call("sim_bench_edit", { ops: [{ op: "set", id, patch: { sweep } }] });
  await call("sim_run", { bench: id });
  expect(await judged()).toEqual({ failed: true, failedWith: "R1 200", verdict: "1 of 2 fail" });
  // A source or the temperature is no part whose own value could be singled out, so both values
  // are judged. Twice the input level does not move the corner, and both pass.
  const cases: [string, string[]][] = [
    ["VIN", ["ac 1", "ac 2"]],
    ["temp", ["0", "85"]],
  ];
  for (const [target, values] of cases) {
    await call("sim_sweep", { bench: id, target, values });
    expect(await judged()).toMatchObject({ verdict: "2 pass" });
  }

  // A check without limits can neither pass nor fail. The answer explains its "—" and gives the
  // measured value with the first swept resistance, about 1.59 kHz at 100 Ω.
  const checks = [{ id: "free", measure: "corner" }];
  await call("sim_bench_edit", { ops: [{ op: "set", id, patch: { checks, sweep } }] });
  const said = await call("sim_run", { bench: id });
  expect(said).toMatch(/^“—” of free, first with R1 100: 1\.\d+ kHz \(no limits\)$/m);

  const op = await run({
    scope: LOW_PASS,
    elements: [source("VIN", "/in", "5")],
    analysis: { kind: "op" },
    probes: ["V(/subsheet1/in)"],
  });
  // Without measures the sweep's rows show the probes. C1 passes no direct current, so nothing
  // drops across R1 and the probe follows VIN exactly.
  const probed = await call("sim_sweep", { bench: op.id, target: "VIN", values: ["2", "3"] });
  expect(rowsOf(probed).map(([value, volts]) => `${value}: ${volts}`)).toEqual(["2: 2 V", "3: 3 V"]);
});

it("names the nets in its results as people write them", async () => {
  // The label is changed in a copy, so that the demo the other tests use stays as it is.
  const design = join(scratch("slash"), "subsheets");
  cpSync(join(SIMULATION, "subsheets"), design, { recursive: true });
  const sheet = join(design, "mainsheet.kicad_sch");
  // KiCad writes a slash inside a net's name as {slash}. The bench says /out/2, and the texts of
  // its results have to say the same.
  writeFileSync(sheet, readFileSync(sheet, "utf8").replaceAll('"out2"', '"out{slash}2"'));
  const { run, sim, projectId } = await benches("plan", design);
  const { id } = await run({
    scope: ONE_K,
    elements: [source("VIN", "/out/2", "0")],
    analysis: { kind: "dc", source: "VIN", start: "0", stop: "2", step: "1" },
    measures: [{ id: "one", of: "V(/out/2)", fn: "cross", level: "1" }],
    checks: [{ id: "low", measure: "one", max: "2" }],
  });
  const { measures, checks } = sim.lastRun(projectId, id)!;
  expect([measures[0]!.text, checks[0]!.text]).toEqual([
    "1 V (where V(/out/2) crosses 1 V)",
    "1 V (where V(/out/2) crosses 1 V) (≤ 2 V)",
  ]);
});

it("says why a bench did not run, and records nothing of one that is stopped", async () => {
  const { add, call, run, sim, projectId, stage, threadId } = await benches();
  // At DC the coil is a wire straight across VIN, so the circuit has no solution. The solver may
  // blame either of the two for the loop, and the expected message allows for both.
  const coil = { id: "L1", kind: "L", pos: "/out2", neg: "GND", value: "1m" } as const;
  const shorted = await run({ scope: ONE_K, elements: [source("VIN", "/out2", "1"), coil], analysis: { kind: "op" } });
  expect(shorted.said).toMatch(
    /^✗ .* did not run.*\nError: the simulation stopped: .*singular matrix.*\. (?:VIN|L1) is in a loop/,
  );

  // It would take hours: every step of 1 ns is forced, and nearly none is kept.
  const endless: Partial<BenchFields> = {
    scope: LOW_PASS,
    elements: [source("VIN", "/in", "pulse(0 1 0 1n 1n 1n 4n)")],
    analysis: { kind: "tran", step: "1", start: "9.9", stop: "10" },
  };
  const limited = await run({ ...endless, options: { timeout: 1 } });
  expect(limited.said).toContain("Error: stopped after 1 s (the bench’s time limit)");

  const id = await add(endless);
  // Waits until exactly one run is under way and is in its second step, the solving. Cancelling or
  // overtaking sooner would test a run that has not reached the simulator.
  const solving = () =>
    eventually(() => expect(sim.running(projectId).map(({ steps }) => steps[1]!.state)).toEqual(["active"]));
  const first = sim.start(projectId, id, PERSON_CONTEXT);
  await solving();
  // Starting a bench again cancels its run under way, so `first` ends as cancelled while `second`
  // takes its place.
  const second = sim.start(projectId, id, PERSON_CONTEXT);
  expect(await first).toMatchObject({ ok: false, error: "cancelled" });
  await solving();
  expect((await sim.list(projectId)).at(-1)!.last!.status).toBe("running");
  await sim.cancelSetup(projectId, id);
  expect(await second).toMatchObject({ ok: false, error: "cancelled" });

  // An agent that could not wait gets the run that it began, and the person stops that too.
  const ask = (bench: string, ms: number) =>
    sim.runWithin(ms, projectId, bench, { ...PERSON_CONTEXT, threadId }, { root: stage.root });
  const slow = await add({ ...endless, options: { timeout: 1 }, sweep: { target: "R1", values: ["1k", "2k"] } });
  expect(await ask(slow, 1)).toBeNull();
  // SB-3 is missing here: both of its runs were cancelled, and a stopped run is not announced.
  await eventually(() => expect(stage.events("SimRan").map(({ benchId }) => benchId)).toEqual(["SB-1", "SB-2", slow]));
  // One value alone takes its full second to time out, so an answer within 500 ms must be the
  // outcome of the run that has already ended, not of a new one.
  expect(await ask(slow, 500)).toMatchObject({ ok: false, error: expect.stringMatching(/^stopped after 1 s/) });
  expect(await ask(id, 1)).toBeNull();
  await solving();
  // The bench differs now, so asking again may not join the old run. It starts another, and the
  // old one is dropped.
  await call("sim_bench_edit", { ops: [{ op: "set", id, patch: { name: "Changed" } }] });
  expect(await ask(id, 1)).toBeNull();
  await solving(); // only the changed bench
  await sim.cancelSetup(projectId, id);
  // The agent asks after the person has stopped the run and is told that it was cancelled.
  // Starting it anew would undo what the person did.
  expect(await ask(id, WAIT_MS)).toMatchObject({ ok: false, error: "cancelled" });
  await eventually(() => expect(sim.running(projectId)).toEqual([]));
  // The count is still three, so none of the stopped runs was recorded.
  expect(stage.events("SimRan")).toHaveLength(3);

  // One that ends after a later one is not the last: it is held back until that has ended.
  const quick = { elements: [source("VIN", "/in", "1")], analysis: { kind: "op" as const } };
  const { id: overtaken } = await run({ scope: LOW_PASS, ...quick });
  const change = (patch: Partial<BenchFields>) =>
    call("sim_bench_edit", { ops: [{ op: "set", id: overtaken, patch }] });
  await change({ ...endless, options: { timeout: 1 } });
  // Bound before the spy is set, so the mock calls the real method and not itself.
  const solve = sim.cache.cachedOrRun.bind(sim.cache);
  let letEnd = () => {};
  // The executor runs at once, so letEnd is the real resolver before the mock can wait for it.
  const laterEnded = new Promise<void>((resolve) => (letEnd = resolve));
  // Only the first call is held back after its solve. The later run goes through the real method,
  // which lets it finish first.
  const solves = vi.spyOn(sim.cache, "cachedOrRun").mockImplementationOnce(async (...job) => {
    const index = await solve(...job);
    await laterEnded;
    return index;
  });
  // The order matters: the slow run must be in the cache's hands before the bench is changed back,
  // or the quick run would use up the one mocked call.
  expect(await ask(overtaken, 1)).toBeNull();
  await eventually(() => expect(solves).toHaveBeenCalled());
  await change(quick);
  expect(await sim.start(projectId, overtaken, PERSON_CONTEXT)).toMatchObject({ ok: true });
  letEnd();
  await eventually(() => expect(sim.running(projectId)).toEqual([]));
  // The older run, which timed out, is still announced but marked as overtaken. Its failure must
  // not replace the newer success as the bench's last run.
  expect(stage.events("SimRan").at(-1)).toMatchObject({ run: { ok: false }, overtaken: true });
  expect(sim.lastRun(projectId, overtaken)).toMatchObject({ ok: true });
});

it("names the part whose model is in no file", async () => {
  const { call, run } = await benches("direct");
  // These fields make D9 ask for a model by name, unlike D8, which is placed with no fields of its
  // own.
  const fields = { "Sim.Device": "SPICE", "Sim.Params": 'type="D" model="LED" lib=""' };
  const led = { op: "place", lib: "Device:LED", at: [25.4, 25.4] };
  const ops = [
    { ...led, ref: "D8" },
    { ...led, ref: "D9", at: [25.4, 50.8], fields },
    { ...led, ref: "LED1", at: [25.4, 76.2] },
    { op: "place", lib: "Jumper:Jumper_2_Open", ref: "VDD1", at: [25.4, 101.6] },
  ];
  expect(await call("sch_edit", { ops })).toContain("D9");
  // Scopes a bench to R2 and the given parts, driven at /out2, so that R2 gives the source a load
  // whatever becomes of the others.
  const only = (...refs: string[]) => ({
    scope: { sheets: [], parts: ["R2", ...refs] },
    elements: [source("VIN", "/out2", "1")],
  });
  // Nobody has chosen a model for KiCad's LED as it is, and its reference makes it no inductor.
  const unchosen = await run({ ...only("D8", "LED1", "VDD1"), analysis: { kind: "op" } });
  // The bench runs although three parts have no model, and it names them. The lookaheads accept
  // LED1 and VDD1 in either order. Their first letters, L and V, must not turn them into a coil or
  // a source.
  expect(unchosen.said).toMatch(/: ran .*no model: (?=.*\bLED1\b)(?=.*\bVDD1\b).*D8/s);
  // D9 does name a model, LED, that no file has. That is an error and stops the run, where a part
  // without any choice is merely reported.
  expect((await run({ ...only("D9"), analysis: { kind: "op" } })).said).toContain(
    "Error: D9: no model file has LED. Choose a model in KiCad, add one, or exclude it",
  );
  const text = ".model KP2012SRC D(IS=1e-20 RS=2)";
  // Of the fields that it clears, only those are told that are there.
  expect(await call("sim_model_add", { refs: ["D9"], text })).toMatch(
    /^Model: D model KP2012SRC\.$.* = [^·]* · Sim\.Device cleared · Sim\.Params cleared; file /ms,
  );
});

it("a run stays current when a part that isn't in it gets a model", async () => {
  const { call, sim, projectId, run, stage } = await benches("direct");
  // Both benches have the same two sources and differ only in the parts they take in: R1 and C1 in
  // the first, R2 in the second.
  for (const scope of [LOW_PASS, ONE_K])
    await run({ scope, elements: [source("VIN", "/in", "1"), source("V2", "/out2", "1")], analysis: { kind: "op" } });
  const text = ".model SLOW R(tc1=1m)\n.subckt RES a b\nR1 a b SLOW 1k\n.ends\n";
  expect(await call("sim_model_add", { refs: ["R2"], text, pins: { 1: "a", 2: "b" }, apply: true })).toMatch(/^Saved /);
  await expect
    .poll(async () => (await sim.list(projectId)).map(({ last }) => last!.changed))
    .toEqual([null, "schematic"]);

  // One that changes as a sheet is saved, and is put back after that, is the run's again.
  await run({ scope: ONE_K, elements: [source("V2", "/out2", "1")], analysis: { kind: "op" } });
  // Makes a new poll at each use, since one is needed for every expectation. The last row is the
  // run just added.
  const changed = () => expect.poll(async () => (await sim.list(projectId)).at(-1)!.last!.changed);
  const [file, sheet] = ["spice/RES.lib", "mainsheet.kicad_sch"].map((name) => join(stage.root, name));
  const model = readFileSync(file!, "utf8");
  writeFileSync(file!, model.replace("1k", "2k"));
  // The added newline makes the sheet a newly saved file without changing the circuit. It is not
  // taken back below, so the run's return to current rests on the model file alone.
  writeFileSync(sheet!, `${readFileSync(sheet!, "utf8")}\n`);
  await changed().not.toBeNull();
  writeFileSync(file!, model);
  await changed().toBeNull();
});

it.each(["direct", "review"] as const)(
  "an added model's file goes and comes back with its part's fields (%s)",
  async (mode) => {
    const { call, stage, threadId } = await chat({ design: join(SIMULATION, "subsheets"), kicads: KICADS }, mode);
    const { hub, projectId, root } = stage;
    // The commit that the project's history stands at now, by which the restores below name where
    // to go and where they start from.
    const version = async () => (await hub.history(projectId).mark(projectChain(projectId), "now")).commit;
    const before = await version();
    mkdirSync(join(root, "spice"));
    // A file of the person's own in the same folder, written after `before` was taken. Undoing the
    // model must leave it there.
    writeFileSync(join(root, "spice/own.lib"), "* mine");
    const files = () => readdirSync(join(root, "spice")).sort();
    // Each corrected text takes the place of the one before, and none gets a name that another had.
    const versions: string[] = [];
    // Three corrected texts for the same part. In direct mode each is a version of the project; in
    // a Staged chat they collect in the draft, which is approved once below.
    for (const ohms of ["1k", "2k", "3k"]) {
      const text = `.subckt RES a b\nR1 a b ${ohms}\n.ends\n`;
      await call("sim_model_add", { refs: ["R2"], text, pins: { 1: "a", 2: "b" }, apply: true });
      versions.push(await version());
    }
    if (mode === "review") expect(await hub.approveDraft(threadId)).toMatchObject({ ok: true });
    // One model file is left of the three. The first was RES.lib, and the later ones carry a
    // suffix of eight characters, so an old sheet that names RES.lib can't end up with another
    // text.
    const last = [expect.stringMatching(/^RES-\w{8}\.lib$/), "own.lib"];
    expect(files()).toEqual(last);
    const undone = await hub.restore(projectId, before, { after: await version(), undo: true });
    if (!undone.ok) expect.fail("not undone");
    expect(files()).toEqual(["own.lib"]);
    // Redo: going back to the state that the undo replaced brings the fields and the model file
    // back together.
    expect(await hub.restore(projectId, undone.before!, { after: undone.after! })).toMatchObject({ ok: true });
    expect(files()).toEqual(last);
    if (mode === "review") return;
    // Going back to the first of the three versions brings back the file under its old name, with
    // its old 1k.
    expect(await hub.restore(projectId, versions[0]!, { after: await version() })).toMatchObject({ ok: true });
    expect(files()).toEqual(["RES.lib", "own.lib"]);
    expect(readFileSync(join(root, "spice/RES.lib"), "utf8")).toContain("1k");

    // KiCad may still have a sheet as it was, and save it over a model that took another's place.
    const sheets = readdirSync(root).filter((name) => name.endsWith(".kicad_sch"));
    // These sheets name spice/RES.lib. They are kept to be written back after the next model has
    // removed that file, as a KiCad window with unsaved sheets would do.
    const had = sheets.map((name) => [name, readFileSync(join(root, name))] as const);
    const text = ".subckt RES a b\nR1 a b 4k\n.ends\n";
    const add = () => call("sim_model_add", { refs: ["R2"], text, pins: { 1: "a", 2: "b" }, apply: true });
    expect(await add()).toContain("removed spice/RES.lib");
    for (const [name, data] of had) writeFileSync(join(root, name), data);
    // Once the outside change is noticed, the file that the sheets name again is put back, so that
    // R2 is not left without its model.
    await hub.exclusive(projectId, () => tellFound(hub, projectId));
    expect(files()).toContain("RES.lib");
    // A part of the person's own library has it, too.
    writeFileSync(join(root, "own.kicad_sym"), '(kicad_symbol_lib (property "Sim.Library" "spice/RES.lib"))');
    // The same model is added again, but now a symbol library of the person's names RES.lib too.
    // The file therefore stays, although R2 no longer needs it.
    await add();
    expect(files()).toContain("RES.lib");
  },
);

it("a bench that nothing drives isn't to be run before ordering", async () => {
  const { sim, projectId, add } = await benches();
  const analysis = { kind: "op" } as const;
  // This bench has no elements, so nothing drives R2. The second differs in its source alone, and
  // it is the one that unrun lists.
  await add({ scope: ONE_K, analysis });
  const driven = await add({ scope: ONE_K, analysis, elements: [source("VIN", "/out2", "5")] });
  expect((await sim.unrun(projectId)).map(({ setupId }) => setupId)).toEqual([driven]);
});

it("judges a circuit that never stands still only by what doesn't depend on its start", async () => {
  const design = scratch("design");
  cpSync(join(SIMULATION, "subsheets"), design, { recursive: true });
  // Regulates to 1 V by switching 5 V on and off, a little late.
  const model = ".subckt BANG P N\nB1 S N V=V(D,N)<1 ? 5 : 0\nRS S P 1k\nRD P D 10k\nCD D N 1n\n.ends\n";
  writeFileSync(join(design, "bang.lib"), model);
  const field = (name: string, text: string) => `(property "${name}" "${text}" (at 0 0 0))`;
  const fields = [field("Sim.Library", "bang.lib"), field("Sim.Name", "BANG"), field("Sim.Pins", "1=P 2=N")].join("");
  const sheet = join(design, "mainsheet.kicad_sch");
  // The fields are inserted before R2's reference and turn that resistor into the regulator. The
  // lookahead matches without taking anything out of the sheet.
  writeFileSync(sheet, readFileSync(sheet, "utf8").replace(/(?=\(property "Reference" "R2")/, fields));
  const { run } = await benches("plan", design);
  // The load is 1 kΩ, as much as RS, so switched on the output heads for 2.5 V. That is well over
  // 1 V, which keeps the circuit switching.
  const bench = {
    scope: ONE_K,
    elements: [source("C90", "/out2", "10n"), source("R90", "/out2", "1k")],
    measures: [{ id: "end", of: "V(/out2)", fn: "final" as const }],
    checks: [{ id: "low", measure: "end", max: "5" }],
  };
  // No steady state fits: with the source on, the output would be 2.5 V and switch it off; with it
  // off, the output would be 0 and switch it on.
  const still = await run({ ...bench, analysis: { kind: "op" } });
  expect(still.said).toMatch(/did not run.*\nError: ngspice found no operating point, .* uic .*stepping failed/s);
  const moving = await run({
    ...bench,
    analysis: { kind: "tran", step: "1u", stop: "2m" },
    measures: [
      { id: "first", of: "V(/out2)", fn: "cross", level: "1" },
      { id: "mean", of: "V(/out2)", fn: "avg", from: "1m" },
    ],
    checks: ["first", "mean"].map((measure) => ({ id: measure, measure, max: "1.2" })),
  });
  expect(moving.said).toMatch(/\| first \| — \| .*not judged: it depends on how the run starts/);
  expect(moving.said).toMatch(/\| mean \| pass · 2 doubts \|.*Warning: ngspice found no operating point/s);
});

it("adds a model in a Staged chat: it runs in the draft and after the approval, beside the project's own models", async () => {
  const design = scratch("design");
  mkdirSync(join(design, "models"));
  // The space in the folder's name is deliberate: the paths of the library, the draft and the
  // export all go through it.
  cpSync(join(SIMULATION, "laser_driver"), join(design, "my board"), { recursive: true });
  // One of the design's models lies above its folder. The demo is of KiCad 7, whose files are not edited.
  const sheet = "my board/laser_driver.kicad_sch";
  cpSync(join(design, "my board/laser.lib"), join(design, "models/diode.lib"));
  writeFileSync(
    join(design, sheet),
    readFileSync(join(design, sheet), "utf8")
      .replace('"laser.lib"', '"../models/diode.lib"')
      .replace("(version 20230121)", "(version 20231120)"),
  );
  const { call, stage, threadId } = await chat({ design, kicads: KICADS }, "review");
  const file = join(SIMULATION, "sallen_key/ad8051.lib");

  // Maps the symbol's pins to the nodes of the AD8051 model, which names three of them 99, 50 and
  // 45. Without the map pin 3 finds no node and the model is refused.
  const pins = { 1: "1", 2: "2", 3: "99", 4: "50", 5: "45" };
  expect(await call("sim_model_add", { refs: ["U1"], file })).toMatch(
    /^✗ U1: pin 3 .* no model node takes it; .* Map them with pins/,
  );
  // Without apply the tool only says what it would do.
  expect(await call("sim_model_add", { refs: ["U1"], file, pins })).toMatch(/\nNothing written yet/);
  const added = await call("sim_model_add", { refs: ["U1"], file, pins, apply: true });
  expect(added).toMatch(
    /^Drafted .*; file my board\/spice\/ad8051\.lib\.\nNow: U1 model file: subcircuit AD8051 from ad8051\.lib$/s,
  );
  // The model file is in the draft alone. The project's own folder gets it with the approval.
  expect(existsSync(join(stage.root, "my board/spice"))).toBe(false);
  expect(await call("sim_models")).toMatch(
    /3 model file.*\nNothing to show\.\nThe schematic’s own directives .*: \.tran 10p 150n$/,
  );

  await call("sim_bench_edit", { ops: [{ op: "add", bench: { name: "Bias", analysis: { kind: "op" } } }] });
  expect(await call("sim_run", { bench: "SB-1" })).toMatch(/^# SB-1 Bias: ran · /);
  // Its run is the chat's alone: the person's own of the bench stays the last one.
  expect(await call("sim_bench_get", { id: "SB-1" })).toMatch(/\nLast run:\n.* ran · /);
  const sim = await stage.hub.sim();
  // The run on the draft shows in this chat but must not become the project's last run while the
  // schematic it used is not approved.
  expect(sim.lastRun(stage.projectId, "SB-1")).toBeUndefined();
  expect(await stage.hub.approveDraft(threadId)).toMatchObject({ ok: true });
  // With the approval the draft's schematic is the project's, so the chat's run is taken over as a
  // current one.
  expect((await sim.list(stage.projectId))[0]!.last).toMatchObject({ verdict: "Ran", changed: null });
  // A run of the person's that was under way at the approval is on the same schematic, and newer.
  await call("sim_bench_edit", { ops: [{ op: "set", id: "SB-1", patch: { options: { temp: "50" } } }] });
  const drafted = sim.lastRun(stage.projectId, "SB-1")!;
  // Of two on staged changes that end after the approval, the one that began last counts.
  await sim.adopt(stage.projectId, [{ ...drafted, at: drafted.at + 1, ms: drafted.ms + 2 }]);
  expect(sim.lastRun(stage.projectId, "SB-1")).toEqual(drafted);
  const own = sim.start(stage.projectId, "SB-1", PERSON_CONTEXT);
  // This copy began 1 ms after the drafted run and would replace it, but the person's own run is
  // under way and newer still. That one has to be the last in the end.
  await sim.adopt(stage.projectId, [{ ...drafted, at: drafted.at + 1 }]);
  expect(await own).toMatchObject(sim.lastRun(stage.projectId, "SB-1")!);
  // Staged changes that the person has made as well are discarded, and a run on them is of the project.
  const set = { op: "set_fields", target: "R1", fields: { Value: "11" } };
  expect(await call("sch_edit", { ops: [set] })).toMatch(/^Drafted/);
  expect(await call("sim_run", { bench: "SB-1" })).toMatch(/^# SB-1 Bias: ran · /);
  // What they have changed besides, no bench reads.
  const made = readFileSync(join(await stage.hub.workingRoot(threadId), sheet), "utf8");
  // The person's sheet gets the very change that is staged, plus another paper size, so the two
  // files differ though the circuits are alike.
  writeFileSync(join(stage.root, sheet), made.replace('(paper "A4")', '(paper "A3")'));
  expect((await sim.list(stage.projectId))[0]!.last).toMatchObject({ changed: "schematic" });
  // Before this the last run is out of date, as R1 has another value now. The chat's run was on
  // that same circuit, so discarding the draft hands it over, and the run is current again.
  await stage.hub.discardDraft(threadId);
  expect((await sim.list(stage.projectId))[0]!.last).toMatchObject({ verdict: "Ran", changed: null });

  const exported = join(scratch("netlist"), "out.cir");
  kicadCli("sch", "export", "netlist", "--format", "spice", "-o", exported, join(stage.root, sheet));
  // KiCad's own export is the judge here. It has to find the model from the fields that were
  // written and list the nets in the order of the model's nodes: 1, 2, 99, 50, 45.
  expect(readFileSync(exported, "utf8")).toContain("XU1 Net-_U1-+_ Net-_U1--_ VDD VSS Net-_Q1-B_ AD8051");
});

it("gives a part whose library is gone the same model again, with its pins and parameters", async () => {
  const { call, stage } = await chat({ design: join(SIMULATION, "power_supplies/boost"), kicads: KICADS }, "direct");
  const library = join(stage.root, "pwm2_model.lib");
  const text = readFileSync(library, "utf8");
  // Only the file goes. The symbol still has the fields that name its model, pins and parameters,
  // so the call below needs no pins.
  rmSync(library);
  expect(await call("sim_model_add", { refs: ["A1"], text, apply: true })).toMatch(/^Saved /);
  const exported = join(scratch("netlist"), "out.cir");
  const sheet = join(stage.root, "smps-com.kicad_sch");
  kicadCli("sch", "export", "netlist", "--format", "spice", "-o", exported, sheet);
  // The frequency and the two levels are those the part had before. Had the fields been written
  // afresh from the text alone, they would be missing from this line.
  expect(readFileSync(exported, "utf8")).toContain("XA1 /pw GND /vcont GND pwm freq=490k vlo=0 vhi=10");
});
