// The tools that run a bench and read the values that a run kept.

import { kindOf } from "@gavrovesk/protocol/sim/document";
import { AS_TYPED, formatSi, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { bracketed, labelled, listed } from "@gavrovesk/protocol/text";
import type { ServerContext } from "@modelcontextprotocol/server";
import { z } from "zod";
import { giveWay } from "../../giveway.js";
import { milliDoubt } from "../../sim/bench/values.js";
import type { RunSamples } from "../../sim/cache/read.js";
import { CANCELLED } from "../../sim/engine/run.js";
import { fixed, outsideRun } from "../../sim/measures.js";
import { isBeyond, isSilent, readingOf, responseOf } from "../../sim/traces.js";
import { fail, lines, text } from "../answers.js";
import { byAgent, inChat, projectOf, table } from "../design.js";
import { progressLine } from "../progress.js";
import { READS, type ToolContext, tool, WRITES } from "../registry.js";
import { describeRun, needsNow, olderText, outlivedText, refusedEdit } from "./describe.js";

/**
 * Runs benches, once or over a sweep, and reads back the values that a run kept. sim_run and
 * sim_sweep both end in runAndTell, which waits for WAIT_MS at most and leaves a longer run going
 * for a later call. A sweep is first written onto the bench, and the run then takes it from there.
 * sim_vectors starts no run: it finds a bench's last run or takes a run's id as given, loads the
 * samples from the cache and has valuesTable write them.
 */
const WAIT_MS = 45_000;

/**
 * Shared by the two tools that run a bench; sim_vectors has its own field, since it takes the id
 * of a run as well.
 */
const bench = z.string().describe("SB-n");

export const run = tool(
  "sim_run",
  {
    title: "Run a bench",
    description: [
      "Runs the bench with KiCad's ngspice on the design (in a Staged chat, with its draft): once, or once per value of its sweep.",
      "Answers the measures and checks, what was left out (no model, outside the scope) and the simulator's warnings. A model that is missing is added with sim_model_add, also as text.",
      "The same circuit is answered from the cache. A long run goes on after the call answers; calling again waits for it.",
    ].join(" "),
    inputSchema: z.object({ bench }),
    annotations: READS,
  },
  (chat, input, request) => runAndTell("sim_run", chat, request, input.bench),
);

export const sweep = tool(
  "sim_sweep",
  {
    title: "Sweep a value",
    description: [
      "Runs the bench once per value of a part (by reference), of a bench element (by id) or of temp, and answers each value's measures and checks: for choosing a value before changing the design with sch_edit set_fields.",
      "A part's own value runs along, and by that alone the bench judges the design; other values only tell what would be.",
      "The sweep stays on the bench; sim_bench_edit set with sweep null removes it.",
    ].join(" "),
    inputSchema: z.object({
      bench,
      target: z.string().describe("R7, VIN or temp"),
      values: z.array(z.string()).min(1).max(40),
    }),
    annotations: WRITES,
  },
  async (chat, { bench: id, target, values }, request) => {
    const { projectId } = projectOf(chat);
    // An edit of the bench and not an argument of the run: runWithin is given only the bench's id,
    // so the sweep has to be on the bench before it starts.
    const set = { op: "set", id, patch: { sweep: { target, values, trial: true } } };
    const sim = await chat.hub.sim();
    // On the bench, such a sweep would fail its later runs, too.
    const unswept = await sim.whyUnswept(projectId, id, target, await chat.hub.workingRoot(chat.threadId));
    // Returns ahead of sim.edit, and that is what makes “is as it was” true.
    if (unswept) return fail(`Not swept, and ${id} is as it was. ${target}: ${unswept}.`);
    const edit = await sim.edit(projectId, [set], byAgent(chat));
    // Only an accepted edit is run. After a refused one, the bench would run without the sweep
    // that was asked for.
    return edit.ok ? runAndTell("sim_sweep", chat, request, id) : refusedEdit(sim, chat.threadId, edit);
  },
);

export const vectors = tool(
  "sim_vectors",
  {
    title: "Simulated values",
    description:
      "The values of a run's probes, at given points of its x axis or at evenly spaced ones. AC values come as gain in dB and phase. An operating point has every node's voltage.",
    inputSchema: z.object({
      run: z.string().describe("The id that sim_run gave, or a bench (SB-n) for its last run"),
      probes: z.array(z.string()).optional().describe("Only these"),
      at: z.array(z.string()).max(200).optional().describe('Times, frequencies or swept values: ["1m", "2.5m"]'),
      points: z.number().int().min(2).max(200).default(20),
    }),
    annotations: READS,
  },
  async (chat, { run: named, probes, at, points }) => {
    const sim = await chat.hub.sim();
    // One input takes two sorts of id. Whatever kindOf does not call a bench is used as the id of
    // a run.
    const ofBench = kindOf(named) === "bench";
    const { projectId } = projectOf(chat);
    const here = await inChat(chat);
    const last = ofBench ? sim.lastRun(projectId, named, here) : undefined;
    if (ofBench && !last) return fail(`${named} has not run yet: sim_run {bench: "${named}"}.`);
    const { sweep } = last ?? {};
    // A sweep has a run for each value, and one of them is shown: the first that worked, or else
    // the very first, whose error is then told. If R7 failed at 1k and worked at 2k, the values
    // are those of 2k and the heading says “R7 = 2k”.
    const swept = sweep?.points.find(({ ok }) => ok) ?? sweep?.points[0];
    const point = swept && `${sweep!.target} = ${swept.value}`;
    // Gives a swept value and a plain run the same shape, with the id under `run`. It stays
    // undefined when a run's id was given, and that id then goes to the cache as it is.
    const first = swept ?? (last && { ...last, run: last.id });
    if (first && !first.ok) return fail(`${named}’s last run kept no values: ${first.error}`);
    const samples = await sim.cache.samples(first?.run ?? named, probes);
    const older = last ? olderText(await sim.outcome(projectId, named, here)) : "";
    if (samples.x.values.length === 0) return fail("The run kept no values.");
    const unkept = listed("Not kept by the run: ", samples.missing);
    const lacks = unkept && `${unkept}. A run keeps its bench’s probes, and of a noise analysis onoise and inoise.`;
    // Fails only if none of the probes was found. With some found, the table is given and this
    // text goes below it.
    if (lacks && samples.series.length === 0) return fail(lacks);
    // Text that is no number is dropped here and named by `misread`. An empty list counts as not
    // given and yields evenly spaced points.
    const xs = at?.length ? at.flatMap((point) => parseSpiceNumber(point) ?? []) : evenly(samples.x, points);
    const axis = { x: samples.x.values, xUnit: samples.x.unit };
    // Checks the points as they were typed. On an axis in Hz the readable ones go through
    // milliDoubt as well, because SPICE reads “1m” as a thousandth and writes a million as “1meg”.
    const misread = (at ?? []).flatMap((one) => {
      if (parseSpiceNumber(one) === null) return [`at “${one}” is not a number`];
      return samples.x.unit === "Hz" ? milliDoubt("at", one, "Hz") : [];
    });
    // The first point outside the run is enough, as the warning speaks for every such row.
    const beyond = xs.find((point) => isBeyond(axis, point));
    return text(
      lines([
        `Run ${samples.run}${bracketed(ofBench && `${named}’s last run${older}${labelled(" with ", point)}`)}:`,
        await valuesTable(samples, xs, Boolean(at?.length)),
        lacks,
        beyond === undefined ? "" : `Warning: ${outsideRun(axis, beyond)}; such rows repeat the nearest end’s values.`,
        ...[...misread, ...(last?.doubts ?? [])].map((doubt) => `Warning: ${doubt}`),
      ]),
    );
  },
);

/**
 * Waits for the run and words its outcome. No result within WAIT_MS is not a failure: the run goes
 * on, and the answer says how to wait for it. After a sweep, too, that is a plain sim_run, since
 * the bench now holds the sweep.
 */
async function runAndTell(name: "sim_run" | "sim_sweep", chat: ToolContext, request: ServerContext, id: string) {
  const { projectId } = projectOf(chat);
  const sim = await chat.hub.sim();
  const setup = await sim.bench(projectId, id);
  const root = await chat.hub.workingRoot(chat.threadId);
  const line = progressLine(name, `Simulating ${id}`, chat, request);
  // Reads the progress out of the status text: “42.5%” in it gives 42.5, and a status without a
  // percentage gives 0.
  const onProgress = (status: string) => line.tell(status, Number(/(\d+(?:\.\d+)?)%/.exec(status)?.[1] ?? 0));
  // The progress line is ended on each way out, also when the run throws or the wait is over.
  const done = await sim.runWithin(WAIT_MS, projectId, id, byAgent(chat), { root, onProgress }).finally(line.end);
  // Comes before the general answer, so that a stop by the person is not described as an error of
  // the simulation.
  if (done?.error === CANCELLED) return fail(`The person stopped ${id}’s run.`);
  if (done) {
    const { brief } = await (await chat.hub.brief()).peek(projectId);
    const outlived = (await sim.outlived(projectId, [setup])).get(id);
    const told = [describeRun(done, setup), outlivedText(outlived, "need"), needsNow(setup, brief)];
    return (done.ok ? text : fail)(lines(told));
  }
  // After sim_run the advised call is a repeat; after sim_sweep it is the first sim_run, so
  // “again” would be wrong.
  const again = name === "sim_run" ? " again" : "";
  return text(`${id} is still running in Vesk. Call sim_run {bench: "${id}"}${again} to wait for it.`);
}

/**
 * Up to `count` values are given back as they are. More are replaced by `count` points from the
 * first to the last, which need not be points that the run kept. On a log axis the steps are equal
 * ratios: 10 to 100000 in 5 points gives 10, 100, 1000, 10000, 100000. The input's minimum of 2
 * points keeps the divisor count - 1 above zero.
 */
function evenly({ values, log }: RunSamples["x"], count: number): number[] {
  if (values.length <= count) return [...values];
  const [lo, hi] = [values[0]!, values.at(-1)!];
  const at = (share: number) => (log ? lo * (hi / lo) ** share : lo + (hi - lo) * share);
  return Array.from({ length: count }, (_, i) => at(i / (count - 1)));
}

/** As many as tell a point from the one beside it: late in a run, those at an edge lie close. */
const digitsOf = (at: number, next = 0): number =>
  Math.min(AS_TYPED, Math.max(4, 2 + Math.ceil(Math.log10(Math.abs(at / (next - at)) || 1))));

/**
 * Collects columns, each a head and then one cell per point of `xs`, and turns them into rows at
 * the end. A column of another length would break that turn.
 */
async function valuesTable({ x, series }: RunSamples, xs: readonly number[], isTyped: boolean): Promise<string> {
  const column = (head: string, read: (at: number) => number, write: (value: number) => string) => [
    head,
    ...xs.map((at) => write(read(at))),
  ];
  const read = (values: Float64Array) => readingOf({ x: x.values, xUnit: x.unit }, values);
  // Points that the agent gave are written as typed. Others get the digits that tell them from the
  // next point, or for the last one from the point before: 1 beside 1.0005 asks for 6 digits, with
  // AS_TYPED as the upper bound.
  const columns = [
    [x.name, ...xs.map((at, i) => formatSi(at, x.unit, isTyped ? AS_TYPED : digitsOf(at, xs[i + 1] ?? xs[i - 1])))],
  ];
  const decimals = (value: number) => fixed(value, 2);
  for (const { name, unit, values, imag, undriven } of series) {
    // A trace without a signal has no useful gain or phase, as the logarithm of zero is no number.
    // Words fill one column for it, in place of the two that AC values get.
    const nothing = undriven ? "not driven" : imag && isSilent(values, imag) && "no signal";
    if (nothing) columns.push([name, ...xs.map(() => nothing)]);
    else if (!imag) columns.push(column(`${name} (${unit})`, read(values), (value) => formatSi(value, unit)));
    else {
      const { gain, phase } = responseOf({ x: x.values, y: values, im: imag });
      columns.push(column(`${name} dB`, gain, decimals), column(`${name} °`, phase, decimals));
      await giveWay(); // each goes through the whole trace
    }
  }
  // Swaps columns and rows. The heads, first in each column, become the table's heading.
  const [head, ...rows] = columns[0]!.map((_, row) => columns.map((cells) => cells[row]!));
  return table(head!, rows);
}
