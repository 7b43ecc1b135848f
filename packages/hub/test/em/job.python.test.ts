// Jobs behind the real supervisor: runners of a few lines for the ways in which a solve can end, and the real runner on
// the stand-in solver for what can go wrong inside it.

import { spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { type CheckContext, memoryOnly } from "@gavrovesk/hub/em/check";
import { type EmEnv, type EmEvent, type JobOptions, type LineModel, runEmJob } from "@gavrovesk/hub/em/job";
import { feedModel, runnable } from "@gavrovesk/hub/em/models";
import { writeScripts } from "@gavrovesk/hub/em/scripts";
import { COMPILING, EmTrack } from "@gavrovesk/hub/em/track";
import { BoardFile } from "@gavrovesk/kicad/board";
import { expect, test } from "vitest";
import { DEMOS, scratch } from "../../../../testing/kicad.js";
import { boardOf, filled, part, STACKUP, track, via } from "../../../kicad/test/copper.js";
import { useStandIn } from "./solver.js";

const MB = 2 ** 20;
const plies = [{ name: "prepreg", top: 0, bottom: -0.2104, er: 4.4, tand: 0.02 }];
/**
 * Written by hand, so the tests about processes need no board. Most of the short runners never
 * read it.
 */
const LINE: LineModel = {
  schema: "gavrovesk.em/1",
  kind: "line",
  w: 0.4,
  g: 0.15,
  side: 1.2,
  length: 0.6,
  air: 1.5,
  f: 2.45e9,
  mesh: 0.15,
  port: 0.08,
  plies,
};

/** A runner that starts a child, tells both their ids, and then does this. */
const withChild = (then: string, child = "time.sleep(900)") => `
child = subprocess.Popen([sys.executable, "-c", "import time; ${child}"], start_new_session=True)
tell(event="started", pids=[os.getpid(), child.pid])
${then}`;

/**
 * Without `runner` the script that `writeScripts` put there stays, and `python` then decides which
 * solver it meets. Each call has a folder of its own, so a result kept by one test cannot answer
 * in another.
 */
async function envWith(runner?: string, python = "python3"): Promise<EmEnv> {
  const dir = scratch("scripts");
  await writeScripts(dir);
  // Python holds back what it writes to a pipe, so without the flush a runner that sleeps or is
  // killed would never be heard.
  const head = "import json, os, subprocess, sys, time\ntell = lambda **event: print(json.dumps(event), flush=True)\n";
  if (runner !== undefined) writeFileSync(join(dir, "runner.py"), head + runner);
  return { python, dir, source: "env", version: "2.8.9" };
}

/**
 * Runs with the same `env` share the folder of kept results. The options come last, so a test can
 * lower the limit.
 */
const run = (env: EmEnv, options: Partial<JobOptions> = {}) =>
  runEmJob(env, join(env.dir, "runs"), LINE, { limitBytes: 4096 * MB, ...options });

/** One that has ended may stay listed until somebody asks for its exit code. */
function lives(pid: number): boolean {
  try {
    // The state letter follows the name in brackets: Z is a process that has ended but was not yet
    // collected, X a dead one. Matching from the bracket keeps a name with spaces from shifting
    // the fields.
    return !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, "utf8"));
  } catch {
    // Once the process has been collected its entry is gone and the read throws.
    return false;
  }
}

/**
 * Polled, because a killed process takes a moment to go. An empty list passes at once, so the ids
 * must have been gathered first.
 */
const allGone = (pids: unknown) => expect.poll(() => (pids as number[]).filter(lives)).toEqual([]);

// `sys.exit` with a text writes it to stderr and exits with 1. Of its lines a, b, c and d the last
// three are told, without blank lines and colour codes. An error event goes before the exit code.
// The 3000 events ahead of the last one must not crowd it out, and 2**33 bytes over 2^30 make the
// 8.0 GB.
test.each<[runner: string, kind: string, message: string]>([
  ["pass", "failed", "The solver finished without a result."],
  ['print("no event"); sys.exit("a\\n\\nb\\n\\x1b[31mc\\x1b[0m\\nd")', "failed", "The solver stopped (exit 1): b c d"],
  ['tell(event="error", message="No way."); sys.exit(3)', "failed", "No way."],
  [
    'for _ in range(3000): tell(event="chatter")\ntell(event="too-large", tets=79685, limit=76500, need=2**33); sys.exit(4)',
    "too-large",
    "The mesh has 79,685 tetrahedra, more than the 76,500 that fit in Vesk's memory limit for a solve (it would need about 8.0 GB).",
  ],
])("a runner's end is told in a sentence (%#)", async (runner, kind, message) => {
  await expect(run(await envWith(runner))).rejects.toMatchObject({ kind, message });
});

test.each([
  ["crashes", "os.kill(os.getpid(), 11)"],
  ["makes a mesh without a field", 'tell(event="mesh", tets=9); sys.exit(8)'],
])("where the parallel mesher %s, the plain one meshes", async (_, fault) => {
  // The model file is the third argument and the result's path the second. In Python everything
  // after the colon belongs to the `if`, so both statements of the second fault are skipped once
  // the algorithm is DELAUNAY, and only the first try fails.
  const env = await envWith(`tell(event="stage", stage="mesh")
if json.load(open(sys.argv[3])).get("algorithm") != "DELAUNAY": ${fault}
tell(event="progress", stage="solve", done=2, of=7)
open(sys.argv[2], "w").write('{"z0": 48}')`);
  const told: string[] = [];
  const track = new EmTrack({ step: (...words) => told.push(words.join(": ")), keep() {}, detail() {}, meter() {} });
  const onEvent = track.events({ mesh: "mesh", solve: "solve" });
  expect(await run(env, { onEvent })).toMatchObject({ result: { z0: 48 } });
  // Two of seven are done, so the third is under way and the words say 3/7.
  expect(told.at(-1)).toBe("solve: 3/7, second try");
});

test("a result is kept, and answers without a Python", async () => {
  const env = await envWith('tell(event="note", message=" Mind. "); open(sys.argv[2], "w").write(\'{"z0": 48}\')');
  const first = await run(env);
  expect(first).toMatchObject({ result: { z0: 48 }, cached: false, notes: ["Mind."] });
  // Neither a Python that does not exist nor a signal already aborted matters, so a kept result is
  // looked up before either.
  const gone = { ...env, python: "/no/python" };
  expect(await run(gone, { signal: AbortSignal.abort() })).toEqual({ ...first, cached: true });
  // Half a JSON file does not count as a kept result. The job tries to solve again, and only then
  // misses the Python.
  writeFileSync(join(first.dir, "result.json"), "{");
  await expect(run(gone)).rejects.toThrow(/^The solver could not start: .*ENOENT/);
});

test("a child's memory counts against the limit, and it dies with the runner", async () => {
  // The child holds 2**27 bytes, 128 MB against a limit of 100 MB, while the runner itself only
  // sleeps. The limit is thus passed only if the child is counted, and 100 of 1024 MB are told as
  // 0.1 GB. The child has a session of its own, so ending the runner's process group alone would
  // miss it.
  const env = await envWith(withChild("time.sleep(900)", "held = b'x' * 2**27; time.sleep(900)"));
  const events: EmEvent[] = [];
  await expect(run(env, { limitBytes: 100 * MB, onEvent: (event) => events.push(event) })).rejects.toMatchObject({
    kind: "memory",
    message: "The solve was stopped at 0.1 GB of memory (Vesk's limit for a solve).",
  });
  await allGone(events.find(({ event }) => event === "started")?.pids ?? []);
});

test("a cancel and the time limit leave no process", async () => {
  const env = await envWith(withChild("time.sleep(900)"));
  const stop = new AbortController();
  let pids: unknown;
  const onEvent = (event: EmEvent) => {
    if (event.event !== "started") return;
    pids = event.pids;
    // Stopped only now, when both processes run and their ids are known.
    stop.abort();
  };
  await expect(run(env, { signal: stop.signal, onEvent })).rejects.toMatchObject({
    kind: "cancelled",
    message: "Stopped",
  });
  await allGone(pids);
  // The cancelled run kept no result, so this is no kept answer: the signal, still aborted, ends
  // the job again.
  await expect(run(env, { signal: stop.signal })).rejects.toThrow("Stopped");
  await expect(run(env, { timeoutMs: 100 })).rejects.toMatchObject({ kind: "timeout" });
});

test("a supervisor that is killed takes its runner with it", async () => {
  const env = await envWith("time.sleep(900)");
  const pids: unknown[] = [];
  const onEvent = ({ event, pid }: EmEvent) => {
    if (event !== "runner") return;
    pids.push(pid);
    // The field after the state letter is the parent's id: from `812 (python3) S 790` the
    // expression takes 790. The runner's parent is the supervisor, which gets no chance to tidy up
    // after SIGKILL.
    process.kill(Number(/\) \w (\d+)/.exec(readFileSync(`/proc/${pid}/stat`, "utf8"))![1]), "SIGKILL");
  };
  await expect(run(env, { onEvent })).rejects.toThrow("The solver stopped (exit SIGKILL).");
  await allGone(pids);
});

test("a hub that is killed leaves no process", async () => {
  const env = await envWith(withChild("time.sleep(900)"));
  // A Node process of its own plays the hub, since killing the test's own process would end the
  // test. The model may be empty because this runner does not read it, and only the event that
  // carries `pids` is printed.
  const program = `import { runEmJob } from "@gavrovesk/hub/em/job";
    const onEvent = ({ pids }) => pids && console.log(JSON.stringify(pids));
    await runEmJob(${JSON.stringify(env)}, ${JSON.stringify(env.dir)}, {}, { limitBytes: 1e10, onEvent });`;
  const hub = spawn(process.execPath, ["--input-type=module", "-e", program], { stdio: ["ignore", "pipe", "inherit"] });
  // The kill has to wait for this line, or there would be no ids to look for. SIGKILL cannot be
  // caught, so the processes left behind must notice by themselves that the hub is gone.
  const line = await new Promise<string>((resolve) => createInterface({ input: hub.stdout }).once("line", resolve));
  hub.kill("SIGKILL");
  await allGone(JSON.parse(line));
});

// The real runner

test("a line whose impedance the solver skipped is no 50 Ω line, and a solve needs its memory free", async () => {
  const env = await envWith(undefined, useStandIn({ fault: "impedance" }));
  await expect(run(env)).rejects.toMatchObject({ message: "No port mode found.", detail: { code: 3 } });
  useStandIn({ freeGb: 0.1 });
  await expect(run(env)).rejects.toThrow(/^The solve needs about 0\.\d GB of memory and 0\.1 GB is free now\./);
  // Nothing is meshed where not even the least of the mesh would fit.
  useStandIn({ freeGb: 1 });
  const stages: unknown[] = [];
  const onEvent = ({ stage }: EmEvent) => stages.push(stage);
  // At least 10,000 tetrahedra need more than the 1 GB that is free, so the solve is refused
  // before the mesh stage.
  await expect(run(env, { leastTets: 10_000, onEvent })).rejects.toThrow(/^The solve needs about 1\.\d GB/);
  expect(stages).not.toContain("mesh");
});

test("a line's solve tells that the solver compiles itself, and then gives no time left", async () => {
  const env = await envWith(undefined, useStandIn({ compiles: true }));
  const told: string[] = [];
  const track = new EmTrack({ step: (...words) => told.push(words.join(": ")), keep() {}, detail() {}, meter() {} });
  track.expect([["lines", 6]]);
  track.part("lines");
  const follow = memoryOnly({ track } as CheckContext, "lines");
  const left: (number | null)[] = [];
  await run(env, {
    onEvent(event) {
      // The track must take in the event before it is asked for the time left. While the solver
      // compiles the answer is null, and at the exit it is a number again.
      follow(event);
      if (event.stage === "compile" || event.event === "exit") left.push(track.eta());
    },
  });
  expect([told, left]).toEqual([[`lines: ${COMPILING}`], [null, expect.any(Number)]]);
});

test("no step after the first frequency passes for the solver's minutes of compiling itself", async () => {
  const compile = 'tell(event="stage", stage="compile")';
  // The same stage is told before and after the first progress. Only the first gets through, which
  // leaves compile and solve in the list.
  const env = await envWith([compile, 'tell(event="progress", stage="solve", done=0, of=1)', compile].join("\n"));
  const stages: unknown[] = [];
  const onEvent = ({ stage }: EmEvent) => stages.push(...(stage ? [stage] : []));
  await expect(run(env, { onEvent })).rejects.toThrow("without a result");
  expect(stages).toEqual(["compile", "solve"]);
});

test("an answer that is no number is not kept, and one without a fitted curve stands", async () => {
  const board = boardOf(
    ...[STACKUP, filled("GND", "In1.Cu", "plane", 0, 0, 40, 20), via("GND", "12 11")],
    ...[part("U1", "10 10", ["RF", "0 0"]), part("J1", "14 10", ["RF", "0 0"]), track("RF", "10 10", "14 10")],
  );
  const model = runnable(
    feedModel(board, { net: "RF", sweep: { start: 2e9, stop: 3e9 }, bands: [{ start: 2.4e9, stop: 2.5e9 }] }),
  );
  const env = await envWith(undefined, useStandIn({ fault: "nan" }));
  // Each call solves the same model in the same folder. A failed solve keeps nothing, so the next
  // fault gets its turn. The one that succeeds has to come last, because its result would answer
  // any later call.
  const solve = () => runEmJob(env, join(env.dir, "runs"), model, { limitBytes: 4096 * MB });
  await expect(solve()).rejects.toThrow("The solver's answer holds values that are not numbers.");
  useStandIn({ fault: "field" });
  await expect(solve()).rejects.toThrow("The solver found no field on this mesh.");
  useStandIn({ fault: "fit" });
  const { result, notes, dir } = await solve();
  expect([result.freq.length, result.dense, notes]).toEqual([
    6,
    null,
    ["No fitted curve: too few frequencies were solved for one"],
  ]);
  expect(existsSync(join(dir, "field.f32"))).toBe(true);
});

test("a feed that ends on the board's other side keeps the sign of its S21", async () => {
  const board = boardOf(
    ...[
      STACKUP,
      ...["In1.Cu", "In2.Cu"].map((layer) => filled("GND", layer, "plane", 0, 0, 40, 20)),
      via("RF", "11 10"),
    ],
    ...[part("U1", "10 10", ["RF", "0 0"]), part("J1", "12 10", ["RF", "0 0", 1, 'smd rect (layers "B.Cu")'])],
    ...[track("RF", "10 10", "11 10"), track("RF", "11 10", "12 10", { layer: "B.Cu" })],
  );
  const model = runnable(feedModel(board, { net: "RF", sweep: { start: 1e8, stop: 2e8 }, margin: 0.5 }));
  const env = await envWith(undefined, useStandIn());
  const { result } = await runEmJob(env, env.dir, model, { limitBytes: 4096 * MB });
  // The first pad lies on the top layer and the second on the bottom one, so their ports run in
  // opposite directions between pad and plane.
  expect(model.ports.map(({ top, bottom }) => top > bottom)).toEqual([true, false]);
  // The real part of S21 at the first frequency, solved and fitted. A feed this short hardly turns
  // the phase at 100 MHz, so the value lies near +1. A port's direction left uncorrected would
  // make it −1.
  expect([result.S[1]![0]![0]![0], result.dense!.S[1]![0]![0]![0]]).toEqual([expect.closeTo(1), expect.closeTo(1)]);
});

test.each([
  ["the pad's outline was simplified", 0.16, "smd roundrect $1(size 0.2 0.875) (roundrect_rratio 0.25)"],
  ["the track's round end touches the pad's edge", 1, "smd rect $1(size 1 1)"],
])("a port stands on its pad's copper, also where %s", async (_, width, pad) => {
  // `$1` puts back what stood between the pad's shape and its size, so only shape and size change.
  const shaped = (ref: string, at: string) => part(ref, at, ["RF", "0 0"]).replace(/smd rect (.*)\(size 1 1\)/, pad);
  const board = boardOf(
    ...[STACKUP, filled("GND", "In1.Cu", "plane", 0, 0, 40, 20), shaped("U1", "10 10"), shaped("J1", "10 14")],
    track("RF", "10 10", "10 14", { width }),
  );
  const model = runnable(feedModel(board, { net: "RF", sweep: { start: 2e9, stop: 3e9 } }));
  const env = await envWith(undefined, useStandIn());
  const { result } = await runEmJob(env, env.dir, model, { limitBytes: 4096 * MB });
  // Only the magnitude counts here: most of the wave must arrive, which it would not with a port
  // beside the copper.
  expect(Math.hypot(...result.S[1]![0]![0]!)).toBeGreaterThan(0.8);
});

test("copper whose edges lie micrometres beside each other is meshed, as on KiCad's own demo", async () => {
  const file = join(DEMOS, "stickhub", "StickHub.kicad_pcb");
  const board = new BoardFile(file, readFileSync(file, "utf8"));
  const env = await envWith(undefined, useStandIn());
  const model = runnable(feedModel(board, { net: "VIN", sweep: { start: 2e9, stop: 3e9 } }));
  const { result } = await runEmJob(env, join(env.dir, "runs"), model, { limitBytes: 4096 * MB });
  expect(result.mesh.tets).toBeGreaterThan(1000);
});
