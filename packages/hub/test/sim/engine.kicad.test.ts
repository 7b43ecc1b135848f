// ngspice in its worker, the run cache before it, and models that try to run a program.

import { execFileSync, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { prepare, type Rig } from "@gavrovesk/hub/sim/bench/rig";
import { RunCache } from "@gavrovesk/hub/sim/cache";
import { findNgspice } from "@gavrovesk/hub/sim/engine/find";
import { runEngine, vectorFinder } from "@gavrovesk/hub/sim/engine/run";
import { runFromPoint } from "@gavrovesk/hub/sim/engine/start";
import { applySimOps, emptySim } from "@gavrovesk/hub/sim/model";
import { readCircuit } from "@gavrovesk/hub/sim/spice/circuit";
import { fatalText, inlineIncludes } from "@gavrovesk/hub/sim/spice/includes";
import { addModel } from "@gavrovesk/hub/sim/vendor";
import { readModel } from "@gavrovesk/hub/sim/vendor/model";
import type { BenchAnalysis } from "@gavrovesk/protocol/sim/document";
import { expect, it, onTestFinished } from "vitest";
import { rounds, scratch } from "../../../../testing/kicad.js";
import { eventually, WAIT_MS } from "../../../../testing/wait.js";

const install = findNgspice({ id: "/usr/bin/kicad-cli" })!;
const PATIENT = { timeoutMs: WAIT_MS };
const jobOf = (cards: string, behavior: string | null = "ltpsa") => ({
  ...install,
  behavior,
  deck: `* test\n${cards}\n.end`,
  vectors: ["v(a)"],
  all: false,
  noise: false,
});
const SINE = jobOf("V1 a 0 sin(0 1 1k)\nR1 a 0 1k\n.tran 1u 10m");
const ENDLESS = jobOf("V1 a 0 pulse(0 1 0 1n 1n 1n 4n)\nR1 a 0 1k\n.tran 1 0.1 0.099");
const WANTED = {
  probes: [{ probe: "V(A)", unit: "V" as const, vectors: ["v(a)"], combine: "one" as const }],
  analysis: "tran" as const,
  names: new Map(),
};

it("answers the vectors of every short run", async () => {
  const short = jobOf("V1 a 0 2\nR1 a 0 1k\n.op");
  for (let round = 0; round < rounds(1); round++)
    for (const reply of await Promise.all([short, short].map((job) => runEngine(job, PATIENT))))
      expect(reply).toMatchObject({ ok: true, scale: null, vectors: [{ re: Float64Array.of(2) }], missing: [] });
});

it.each([
  [jobOf("X1 a 0 none\n.op"), /^ngspice could not read the circuit: .*unknown subckt/],
  [jobOf("R1 a 0 1"), /^the simulation (made no results|stopped)/],
  [{ ...SINE, lib: "/no/libngspice.so" }, /load/i],
])("says why a run failed: %#", async (job, error) => {
  expect(await runEngine(job, PATIENT)).toMatchObject({
    ok: false,
    error: expect.stringMatching(error),
    missing: ["v(a)"],
  });
});

/** A buck converter for 3.328 V. ngspice gives up on its operating point, and after 10 µs V(out) is at 15 V. */
const BUCK = `BEN eni 0 V=0.5+0.5*tanh((V(en)-1.2)*200)
BEA 0 c I=V(eni)*max(-30u,min(30u,350u*(0.8-V(fb))))
RCO c 0 10Meg
BCL c 0 I=10m*max(0,V(c)-0.9)+10m*min(0,V(c)+0.05)
BSW 0 sw I=V(eni)*max(0,min(4.7,12*V(c)))
L1 sw out 15u
C1 out 0 47u
R1 out fb 31.6k
R2 fb 0 10k
R3 vin en 301k
R4 en 0 16.2k
V1 vin 0 dc 24 ac 1
.options rshunt=1e12`;

it.each([
  [".op", 0],
  ["IL out 0 0\n.dc IL 0 2 0.5", 0],
  ["IL out 0 dc 50m\n.tran 10u 1m", 0.05],
])("starts from the operating point that ngspice alone does not find: %s", async (analysis, load) => {
  const reply = await runFromPoint({ ...jobOf(`${BUCK}\n${analysis}`), all: true }, PATIENT);
  expect(reply).toMatchObject({ ok: true, error: null });
  expect(reply.unfound).toBeFalsy();
  const find = vectorFinder(reply);
  const volts = 0.8 * (1 + 31.6 / 10);
  expect(find("out")!.re[0]).toBeCloseTo(volts, 3);
  expect(find("sw")!.re[0]).toBeCloseTo(volts, 3);
  expect(find("l1#branch")!.re[0]).toBeCloseTo(load + volts / 41.6e3, 4);
});

it.runIf(process.getuid?.() === 0)("runs for a user whom the system doesn't list, as in a container", () => {
  const script = `import { runEngine } from ${JSON.stringify(new URL("../../dist/sim/engine/run.js", import.meta.url))};
    console.log((await runEngine(${JSON.stringify(SINE)}, { timeoutMs: ${WAIT_MS} })).error);`;
  // This checkout may lie where only its owner can read.
  const asNobody = ["--reuid=12345", "--inh-caps=+dac_override", "--ambient-caps=+dac_override"];
  const node = [process.execPath, "--input-type=module", "-e", script];
  expect(execFileSync("setpriv", [...asNobody, ...node], { encoding: "utf8" })).toBe("null\n");
});

it("leaves no worker and no folder after a stop, the time limit or the end of the hub", async () => {
  const folder = scratch("engine");
  const script = `import { runEngine } from ${JSON.stringify(new URL("../../dist/sim/engine/run.js", import.meta.url))};
    const job = ${JSON.stringify(ENDLESS)};
    const stop = new AbortController();
    const stopped = await runEngine(job, { timeoutMs: 1e6, signal: stop.signal, onProgress: () => stop.abort() });
    const limited = await runEngine(job, { timeoutMs: 500 });
    await runEngine(job, { timeoutMs: 1e6, onProgress: (text) => /tran/.test(text) && console.log(stopped.error, limited.error) });`;
  const hub = spawn(process.execPath, ["--input-type=module", "-e", script], {
    env: { ...process.env, TMPDIR: folder },
  });
  const commandOf = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, "utf8");
    } catch {
      return ""; // no process, or it has just ended
    }
  };
  const workers = () => readdirSync("/proc").filter((pid) => commandOf(pid).includes(`${folder}/gavrovesk-sim-`));
  try {
    const said = await new Promise((resolve) => hub.stdout.once("data", resolve));
    expect(String(said)).toContain("cancelled stopped after 1 s");
    expect([workers().length, readdirSync(folder).length]).toEqual([1, 1]);
  } finally {
    hub.kill("SIGKILL");
  }
  await eventually(() => expect([...workers(), ...readdirSync(folder)]).toEqual([]));
});

it("shares one run among its callers, runs it again when its starter stops, and keeps the newest runs", async () => {
  const dir = scratch("runs");
  const cache = new RunCache(dir, 1);
  const [first, second] = ["aaaaaaaa", "bbbbbbbb"];
  const stop = new AbortController();
  const asked = [{ ...PATIENT, signal: stop.signal }, PATIENT, PATIENT].map((options) =>
    cache.cachedOrRun(first, SINE, WANTED, options).catch((error) => error.message),
  );
  stop.abort();
  const [stopped, again, joined] = await Promise.all(asked);
  expect([stopped, again.ok, again.cached]).toEqual(["cancelled", true, undefined]);
  expect(joined).toBe(again);
  expect(await cache.cachedOrRun(first, SINE, WANTED, PATIENT)).toMatchObject({ cached: true });

  const { x, series, decimated } = await cache.vectors(first, { points: 5 });
  expect([x.values.length, x.values[0], x.values.at(-1), decimated]).toEqual([16, 0, expect.closeTo(0.01, 9), true]);
  for (const value of series[0]!.values) expect(Math.abs(value)).toBeCloseTo(1, 4);

  await cache.cachedOrRun(second, SINE, WANTED, PATIENT);
  await eventually(() => expect(readdirSync(dir)).toEqual([second]));
  await expect(cache.vectors(first)).rejects.toThrow("That run is not in Vesk’s cache any more");
  await expect(cache.vectors("../runs")).rejects.toThrow("No such run.");
});

it("takes what a load alone makes of a net for no voltage", async () => {
  const cache = new RunCache(scratch("floating"), 2);
  const kept = async (run: string, cards: string) =>
    (await cache.cachedOrRun(run, jobOf(`${cards}\n.op`), { ...WANTED, analysis: "op" }, PATIENT)).series;
  expect(await kept("aaaaaaaa", "I1 a 0 1m\nR1 a 0 1T")).toMatchObject([{ probe: "V(A)", undriven: true }]);
  expect(await kept("bbbbbbbb", "I1 a 0 1m\nR1 a 0 1k")).not.toMatchObject([{ undriven: true }]);
});

const AC = { kind: "ac", sweep: "dec", points: 1, start: "1", stop: "1G" } as const;
const TRAN = { kind: "tran", step: "100n", stop: "20u" } as const;

it.each<[name: string, analysis: BenchAnalysis, island: string, volts: number[]]>([
  ["links", { kind: "op" }, "R7 /RF /ANT 0\nR8 /RF /ANT 0", [2.5, 0, 0]],
  ["links", AC, "R7 /RF /ANT 0\nR8 /RF /ANT 0", [0.5, 0, 0]],
  ["links behind a capacitor", TRAN, "R7 /RF /ANT 0\nR8 /RF /ANT 0\nC7 /RF GND 1u", [2.5, 0, 0]],
  ["capacitors", TRAN, "C7 /RF /ANT 1m\nC8 /RF /ANT 100n", [2.5, 0, 0]],
  ["an isolated supply", { kind: "op" }, "V7 /RF /GND_ISO 5\nR7 /RF /ANT 1k\nR8 /ANT /GND_ISO 1k", [2.5, 5, 2.5]],
  [
    "an isolated supply",
    TRAN,
    "V7 /RF /GND_ISO 5\nR7 /RF /ANT 0\nC7 /RF /GND_ISO 10u\nC8 GND /GND_ISO 1n",
    [2.5, 5, 5],
  ],
])("solves a circuit with 0 Ω in it beside an island of %s: %j", async (_name, analysis, island, volts) => {
  const spice = `V1 /IN GND pulse(5 0 0 1n 1n 5u 10u) ac 1\nR1 /IN /A 100k\nR2 /A /OUT 0\nR3 /OUT GND 100k\n${island}`;
  const names = [...new Set(spice.match(/\/\w+/g))];
  const parts = spice
    .split("\n")
    .map((card) => ({ ref: card.slice(0, 2), value: "", footprint: "", sheet: null, fields: {} }));
  const netlist = { parts, nets: [...names, "GND"].map((name) => ({ name, netClass: null, nodes: [] })) };
  const probes = ["V(/OUT)", "V(/RF)", "V(/ANT)"];
  const op = { op: "add", bench: { name: "One", analysis, probes } };
  const made = applySimOps(emptySim(), [op], { rev: 1, at: 0, by: { kind: "person" } });
  const design = { circuit: readCircuit(spice, netlist), netlist, files: [], errors: [], beside: [] };
  const rig = { ...design, install, behavior: "ltpsa", places: { allowed: [], base: "/" } } as unknown as Rig;
  const { job, notes } = await prepare(rig, made.ok ? made.doc.benches[0]! : expect.fail(), {});
  const { error, vectors } = await runEngine(job!, PATIENT);
  expect(error).toBeNull();
  expect(notes.length).toBe(island.includes("GND_ISO") ? 1 : 0);
  const last = ["n_out", "n_rf", "n_ant"].map((node) => vectors.find(({ name }) => name.includes(node))!.re.at(-1));
  expect(last).toEqual(volts.map((value) => expect.closeTo(value, 2)));
});

/** Each is put behind a plain diode. RUN is a program that leaves a file. */
const HOSTILE = {
  comment: "*# shell RUN",
  indented: " \t*# shell RUN",
  otherComments: "$# shell RUN\n;# shell RUN\n## shell RUN\n=# shell RUN",
  control: ".control\nshell RUN\n.endc",
  controls: ".controls\nshell RUN\n.endc",
  incx: ".incx EVIL",
  libx: ".libx EVIL",
  process: 'a1 [d] clk null [q] p\n.model p d_process(process_file="RUN")\nv9 clk 0 pulse(0 5 0 1n 1n 1n 4n)',
  spelt: '.param w="cess"\na1 [d] clk null [q] p\n.model p d_pro{w}(process_fil{e}="RUN")',
  cosim: 'a1 [d] [q] c\n.model c d_cosim(simulation="RUN")',
  title: ".title *ng_script\nshell RUN",
  secondCircuit: ".endl\n.end\n*ng_script\nshell RUN",
  carriageReturn: "* harmless\r*# shell RUN",
};
/** By the number of KiCad's setting. The first lets the most through: "ltpsa" drops comments itself. */
const MODES = [
  [1, null],
  [4, "ltpsa"],
  [2, "psa"],
  [3, "lta"],
  [5, "hsa"],
] as const;

function hostile(cards: string) {
  // ngspice puts most lines into lower case, and would not find the program in a scratch folder's name.
  const root = join(tmpdir(), `vesk-hostile-${randomUUID()}`);
  mkdirSync(root, { mode: 0o700 });
  onTestFinished(() => rmSync(root, { recursive: true }));
  const [program, evil] = [join(root, "run.sh"), join(root, "evil.lib")];
  writeFileSync(program, `#!/bin/sh\n: > ${root}/ran\n`);
  chmodSync(program, 0o755);
  writeFileSync(evil, `* evil\n.control\nshell ${program}\n.endc\n`);
  const text = `.model diode D\n${cards.replaceAll("RUN", program).replace("EVIL", evil)}\n`;
  writeFileSync(join(root, "model.lib"), text);
  return { root, text, ran: () => existsSync(join(root, "ran")) };
}

const DIODE = "V1 a 0 0.5\nD1 a 0 diode\n.tran 1n 10n";

it("would run a model's command, were the deck not guarded", async () => {
  const { text, ran } = hostile(HOSTILE.comment);
  await runEngine(jobOf(text + DIODE, null), PATIENT);
  expect(ran()).toBe(true);
});

it("adds a model without its commands, since KiCad's own simulator has no guard", async () => {
  const { comment, indented, otherComments, title, carriageReturn } = HOSTILE;
  const { root, ran } = hostile([comment, indented, otherComments, carriageReturn, title.split("\n")[0]].join("\n"));
  const file = join(root, "model.lib");
  writeFileSync(file, (await readModel({ file })).text);
  expect(await runEngine(jobOf(`.include ${file}\n${DIODE}`, null), PATIENT)).toMatchObject({ ok: true });
  expect(ran()).toBe(false);
});

it.each(Object.entries(HOSTILE))("runs no program for a model, included or added: %s", async (_name, cards) => {
  const { root, ran } = hostile(cards);
  const places = { allowed: [root], base: root };
  for (const [mode, behavior] of MODES.slice(0, rounds(1))) {
    const { text: deck, issues } = await inlineIncludes(jobOf(`.include model.lib\n${DIODE}`).deck, places);
    if (!fatalText(issues)) await runEngine({ ...jobOf("", behavior), deck }, PATIENT);

    writeFileSync(join(root, "a.kicad_pro"), JSON.stringify({ schematic: { ngspice: { model_mode: mode } } }));
    const site = {
      design: async () => ({ root, places, design: { pro: "a.kicad_pro", sch: "a.kicad_sch", pcb: null } }),
      netlist: async () => ({
        parts: [{ ref: "D1", value: "", footprint: "", sheet: "a.kicad_sch", fields: {} }],
        nets: [],
      }),
      kept: async () => null,
      install: async () => install,
      edit: () => expect.fail("Nothing is to be written."),
      health: async () => [],
    };
    await addModel(site, { refs: ["D1"], file: join(root, "model.lib"), name: "diode" });
    expect(ran(), `in mode ${mode}`).toBe(false);
  }
});
