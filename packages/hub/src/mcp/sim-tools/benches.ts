// The tools that list, show and change the benches.

import type { Bench } from "@gavrovesk/protocol/sim/document";
import { z } from "zod";
import { benchOpSchema } from "../../sim/model/ops.js";
import type { InChat, SimService } from "../../sim/service.js";
import { fail, lines, text } from "../answers.js";
import { byCall, inChat, projectOf, table } from "../design.js";
import { READS, tool, WRITES } from "../registry.js";
import {
  analysisLine,
  describeEdit,
  describeRun,
  olderText,
  outcomeText,
  outlivedText,
  refusedEdit,
  setupText,
} from "./describe.js";

/**
 * Both branches open with the same simulator line, so an agent learns whether it can run anything
 * even where there are no benches yet. A lookup that throws never gets out of the call: `asChat`
 * in the registry catches it and answers with a failure.
 */
export const status = tool(
  "sim_status",
  {
    title: "Simulator",
    description:
      "Looks for the simulator that comes with KiCad (the ngspice that KiCad's own simulator uses) and gives its version, and the benches with their last results. Simulation reads the schematic and never adds parts to it.",
    inputSchema: z.object({}),
    annotations: READS,
  },
  async (chat) => {
    const { projectId } = projectOf(chat);
    const sim = await chat.hub.sim();
    // Neither lookup needs the other's result, so they run side by side.
    const [{ found, version, lib, why }, { doc }] = await Promise.all([sim.engine.status(), sim.read(projectId)]);
    // `why` is read only when no simulator was found. One that was found but gave no version is
    // named plainly "ngspice".
    const simulator = found ? `KiCad simulator: ${version ?? "ngspice"} (${lib}).` : `No simulator: ${why}`;
    if (doc.benches.length === 0) return text(`${simulator}\nNo benches yet: sim_bench_edit makes one.`);
    // Asked once for the whole list and then looked up by bench id. A bench without an entry gets
    // `undefined`, which `outcomeText` words as none known on this computer.
    const ran = await sim.outcomes(projectId, doc.benches, await inChat(chat));
    const rows = doc.benches.map((bench) => [
      bench.id,
      bench.name,
      analysisLine(bench),
      outcomeText(ran.get(bench.id)),
    ]);
    return text(`${simulator}\n${table(["Bench", "Name", "Analysis", "Last run"], rows)}`);
  },
);

/**
 * With an id the answer is one bench in full, by `describeBench`; without one it is a table with a
 * row for each bench. Only the table shows scopes in short, since the full setup holds them
 * anyway.
 */
export const benchGet = tool(
  "sim_bench_get",
  {
    title: "Simulation benches",
    description:
      "The benches, or one in full with its last run. A bench says what to simulate: scope, ground, sources and loads on nets, overrides, analysis, probes, measures, checks, sweep.",
    inputSchema: z.object({ id: z.string().optional().describe("SB-n; left out for the list") }),
    annotations: READS,
  },
  async (chat, { id }) => {
    const { projectId } = projectOf(chat);
    const sim = await chat.hub.sim();
    const here = await inChat(chat);
    // An empty id counts as left out and falls through to the list.
    if (id) return text(await describeBench(sim, projectId, await sim.bench(projectId, id), here));
    const { doc, invalid } = await sim.read(projectId);
    // This has to come before the test for an empty list, or a file that can't be read could be
    // answered as "No benches yet".
    if (invalid) return fail(`sim.json can’t be read: ${invalid.error}.`);
    if (doc.benches.length === 0)
      return text(
        'No benches yet. sim_bench_edit {ops: [{op: "add", bench: {name, analysis, elements, probes, measures, checks, scope}}]} makes one.',
      );
    const ran = await sim.outcomes(projectId, doc.benches, here);
    // Sheets come before parts: sheets ["power.kicad_sch"] with parts ["U1"] reads
    // "power.kicad_sch, U1". Two empty lists join to an empty string, and that is what selects
    // "whole design".
    const scopeOf = ({ scope }: Bench) => [...scope.sheets, ...scope.parts].join(", ") || "whole design";
    // The cells follow the order of the headings given to `table` below; a column added to one
    // must be added to the other.
    const rows = doc.benches.map((bench) => [
      bench.id,
      bench.name,
      analysisLine(bench),
      scopeOf(bench),
      outcomeText(ran.get(bench.id)),
    ]);
    return text(table(["Bench", "Name", "Analysis", "Scope", "Last run"], rows));
  },
);

/**
 * All operations of a call, 1 to 20 of them, go to the service as a single edit. A refusal comes
 * back as a value with `ok: false`, not as an exception, and `refusedEdit` then words it together
 * with what others have changed.
 */
export const benchEdit = tool(
  "sim_bench_edit",
  {
    title: "Change simulation benches",
    description: [
      "Adds, changes or removes benches, which are kept in .gavrovesk/sim.json. It is one change that the person can undo, works in every chat mode, and never touches the design: sources and loads belong to the bench and attach to KiCad nets.",
      'Operations: {op: "add", bench}, {op: "set", id, patch} (each field of the patch replaces the bench\'s whole), {op: "remove", id}.',
      'A bench: {name: "Load step", ground: "GND", scope: {sheets: ["power.kicad_sch"], parts: []}, elements: [{id: "VIN", kind: "V", pos: "/VIN", neg: "GND", value: "dc 12"}, {id: "RLOAD", kind: "R", pos: "/VOUT", neg: "GND", value: "10"}], overrides: [{ref: "C3", value: "22u"}], exclude: ["J1"], analysis: {kind: "tran", step: "1u", stop: "5m"}, probes: ["V(/VOUT)", "I(L1)"], measures: [{id: "ripple", of: "V(/VOUT)", fn: "pp", from: "4m"}], checks: [{id: "quiet", measure: "ripple", max: "50m", requirement: "REQ-3"}], sweep: {target: "C3", values: ["10u", "22u"], trial: true}, options: {temp: "85", rshunt: true, reltol: "1m", timeout: 120, saveAll: false}}.',
      'Analyses: {kind: "op"}; {kind: "dc", source, start, stop, step}; {kind: "ac", sweep: "dec", points, start, stop}; {kind: "tran", step, stop, start?, maxStep?, uic?}; {kind: "noise", output, source, sweep, points, start, stop}, whose source needs an ac value and whose measures are of "onoise" or "inoise".',
      'Values are SPICE numbers as text ("1u", "4.7k", "1Meg"; M is milli). Sources: "dc 12", "ac 1", "pulse(v1 v2 td tr tf pw per)", "sin(vo va f)", "pwl(t1 v1 …)", "exp(…)", or combined: "dc 5 ac 1".',
      'Elements join nets of the design; a node that it does not have, between two elements, is named "bench:…". A valve\'s coil: an L from /VALVE to "bench:coil", and an R from "bench:coil" to /DRAIN.',
      'Measures: min, max, avg, rms, pp, final, at, integral (of onoise: the total noise), cross, rise, fall, settle (with a band such as "2%"); for AC gain, phase, f3db (of a low-pass or a high-pass; from and to pick a corner of a band-pass or a notch), peak, pm.',
      "A scope keeps the bench to its sheets and parts: give both lists, also where one is empty. Parts left out leave their nets for the bench to drive or load. Every node has 1 TΩ to ground unless options.rshunt is false.",
    ].join("\n"),
    inputSchema: z.object({ ops: z.array(benchOpSchema).min(1).max(20) }),
    annotations: WRITES,
  },
  async (chat, { ops }) => {
    const sim = await chat.hub.sim();
    const edit = await sim.edit(projectOf(chat).projectId, ops, byCall(chat));
    if (!edit.ok) return refusedEdit(sim, chat.threadId, edit);
    const { said, kept } = describeEdit(edit, ops);
    // The hint names the first bench that the edit added, or else the first it changed. An edit
    // that only removes benches leaves `kept` empty and gets no hint. With `kept` as ["SB-3",
    // "SB-1"] the agent is pointed to SB-3.
    return text(`${said} (benches rev ${edit.rev}).${kept[0] ? ` Run with sim_run {bench: "${kept[0]}"}.` : ""}`);
  },
);

/**
 * Puts the setup first and the last run below it, and tells the service what this chat has been
 * shown.
 */
async function describeBench(sim: SimService, projectId: string, bench: Bench, chat: InChat): Promise<string> {
  // The full setup is about to be shown, so it is noted as seen by this chat. `refusedEdit` does
  // the same with the setups it shows, and its text speaks of changes that a chat may not have
  // read.
  sim.saw(chat.threadId, [bench]);
  const head = setupText(bench);
  const run = sim.lastRun(projectId, bench.id, chat);
  if (!run) return `${head}\nNever run.`;
  // May be null even though there is a run. `olderText` takes null, and `?.` turns it into the
  // `undefined` for which `outlivedText` has a default.
  const outcome = await sim.outcome(projectId, bench.id, chat);
  const outlived = outlivedText(outcome?.outlived, "need");
  return lines([`${head}\n\nLast run${olderText(outcome)}:`, describeRun(run, bench), outlived]);
}
