// The tools for RF setups and thermal cases, in the order in which an agent sees them. They work in every chat mode:
// one writes only the setups' document, the other only into the hub's own folder.

import { kindOf } from "@gavrovesk/protocol/sim/document";
import { joined } from "@gavrovesk/protocol/text";
import type { McpServer } from "@modelcontextprotocol/server";
import { z } from "zod";
import { setupOpSchema } from "../sim/model/ops.js";
import { RunInTheWay } from "../sim/runs.js";
import { StackupError } from "../thermal/stack.js";
import { within } from "../within.js";
import { fail, inTheWay, text } from "./answers.js";
import { withBoardNet } from "./board-tools/nets.js";
import { byAgent, byCall, inChat, projectOf } from "./design.js";
import { READS, type ToolContext, tool, WRITES } from "./registry.js";
import { describeEdit, outlivedText, refusedEdit } from "./sim-tools/describe.js";
import { describeThermal } from "./thermal-tools/describe.js";

/**
 * Edits the RF setups and thermal cases and solves a thermal case, passing the work to the hub's
 * services and wording what comes back. An edit first has its nets looked up, then goes to the
 * simulation service as one list, and its answer points to a thermal case to solve. A solve is
 * waited for up to WAIT_MS; a longer one goes on, and the same call made again waits for it.
 * Expected refusals become answers, while other errors are thrown on.
 */
const WAIT_MS = 50_000;

const setupEdit = tool(
  "sim_setup_edit",
  {
    title: "Change RF setups and thermal cases",
    description: [
      "Adds, changes or removes the Simulate stage's RF setups (RF-n) and thermal cases (TH-n) in .gavrovesk/sim.json. It is one change that the person can undo, works in every chat mode, and never touches the design.",
      '{op: "add", thermal: {name, ambient (°C, default 25), air ("still" or "fan"), power: [{ref, watts, thetaJB?}], bench?}}: thetaJB is the datasheet\'s junction-to-board resistance in K/W (JESD51-8); the bench\'s operating point gives the power of the parts that the list leaves out or lists at 0 W.',
      '{op: "add", rf: {name, kind ("feed" or "antenna"), net?, footprint?, ends? (two pads), bands? [{name?, start, stop}], sweep? {start, stop}, margin? (mm)}}, frequencies in Hz.',
      'An antenna setup also keeps what em_tune and em_match use when given the setup: tune {target: {kind: "band"} or {kind: "resonance", f}, tolerance (Hz or null)} and match {q: {inductor, capacitor} (each a number or null), parts (empty: found on the board)}.',
      '{op: "set", id, patch} replaces the fields that the patch gives; a new net or footprint clears the end pads unless the patch sets them. {op: "remove", id}.',
    ].join("\n"),
    inputSchema: z.object({ ops: z.array(setupOpSchema).min(1).max(20) }),
    annotations: WRITES,
  },
  async (chat, { ops: written }) => {
    // Each op is completed before anything is written, so an error in one of them leaves the
    // setups as they were. Promise.all keeps the ops in the order in which they were given,
    // however long each lookup takes.
    const ops = await Promise.all(
      written.map(async (op) => {
        // Nets come with a new RF setup or with a patch. Thermal additions and removals pass
        // through unchanged.
        if ("rf" in op) return { ...op, rf: await withBoardNet(chat, op.rf) };
        return "patch" in op ? { ...op, patch: await withBoardNet(chat, op.patch) } : op;
      }),
    );
    const sim = await chat.hub.sim();
    const { root } = await inChat(chat);
    // The whole list goes in one call, which makes it the single change that the person can undo.
    const edit = await sim.edit(projectOf(chat).projectId, ops, byCall(chat), root);
    if (!edit.ok) return refusedEdit(sim, chat.threadId, edit);
    const { said, kept } = describeEdit(edit, ops);
    // With RF-1, TH-2 and TH-3 kept, the hint names TH-2: the first thermal case, and no other. An
    // edit that kept none gets no hint.
    const id = kept.find((one) => kindOf(one) === "thermal");
    return text(`${said} (setups rev ${edit.rev}).${id ? ` Solve with thermal_run {case: "${id}"}.` : ""}`);
  },
);

const run = tool(
  "thermal_run",
  {
    title: "Thermal solve",
    description: [
      "Solves a thermal case on the board as saved, with the stackup that KiCad holds (Board Setup › Physical Stackup; refused without one): the steady-state temperatures of every copper layer on a grid, with tracks, pads and zone fills, the dielectric and vias between layers, and convection and radiation from both faces at ambient. The parts' power enters at their pads.",
      "Answers the hottest point, each powered part's board temperature under its pads and 1 mm outside it, Tj where θJB is given, how much of the board's heat its temperature and humidity sensors read, each layer's range, the stack, and what the model leaves out.",
      "Board level only: no part bodies, enclosures or transients. A solve takes seconds; one still running after 50 seconds goes on, and a repeated call waits for it. It never changes the design.",
    ].join(" "),
    inputSchema: z.object({ case: z.string().describe("TH-n") }),
    annotations: READS,
  },
  async (chat, { case: id }) => {
    const { hub, threadId } = chat;
    const { projectId } = projectOf(chat);
    const thermal = await hub.thermal();
    // Looked up before the progress line is set and outside the try, so an error here leaves no
    // line to clear.
    const { name } = await thermal.case(projectId, id);
    hub.toolProgress(threadId, "thermal_run", `Thermal: ${id}`);
    try {
      // The environment can set the wait in milliseconds. Unset, not a number and 0 each fall back
      // to WAIT_MS, as all three are falsy once converted.
      const waitMs = Number(process.env.GAVROVESK_THERMAL_WAIT_MS) || WAIT_MS;
      const done = await within(thermal.run(projectId, id, byAgent(chat)), waitMs);
      // An ordinary answer and not a failure, because running out of time ends only the waiting.
      if (!done) return text(`${id} is still solving in Vesk. Call thermal_run {case: "${id}"} again to wait for it.`);
      // The stale flag counts only if the latest result is this very solve. When another has taken
      // its place, the flag speaks of that one and is ignored.
      const latest = await thermal.result(projectId, id);
      const sim = await hub.sim();
      // A filter and not a find, since `outlived` takes a list. A case that was removed during the
      // solve gives an empty list, not an undefined entry.
      const setups = (await sim.read(projectId)).doc.thermal.filter((one) => one.id === id);
      const outlived = (await sim.outlived(projectId, setups)).get(id);
      const told = describeThermal(done, name, latest?.result.id === done.id && latest.stale);
      return text(joined([outlivedText(outlived, "part"), told], "\n\n"));
    } catch (error) {
      // Two errors are worded for the agent: another run in the way, and a board without a usable
      // stackup. Anything else is rethrown before the lines below read `layers`, which only a
      // StackupError is known to have.
      if (error instanceof RunInTheWay) return inTheWay(error, "in Simulate");
      if (!(error instanceof StackupError)) throw error;
      // The board's layer count goes into a call that the agent can make as it stands: 4 layers
      // give “count: 4”.
      return fail(`${error.message} Or set it with pcb_edit {ops: [{op: "stackup", count: ${error.layers}}]}.`);
    } finally {
      // null takes the progress line away on each way out, even when the solve itself is still
      // going on.
      hub.toolProgress(threadId, "thermal_run", null);
    }
  },
);

/**
 * Each entry takes the server and the chat. A tool that is defined above but not listed here would
 * not be offered.
 */
export function registerThermalTools(server: McpServer, chat: ToolContext): void {
  for (const register of [setupEdit, run]) register(server, chat);
}
