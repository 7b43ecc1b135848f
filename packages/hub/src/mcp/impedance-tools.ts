// The tools for controlled impedance, in the order in which an agent sees them.

import type { ImpedanceInput } from "@gavrovesk/protocol/impedance";
import type { McpServer } from "@modelcontextprotocol/server";
import { z } from "zod";
import { designStackup } from "../fab/board.js";
import { fabIfKnown, impedanceBoard } from "../impedance/answers.js";
import { impedanceInput, withFab } from "../impedance/request.js";
import { MAX_NETS } from "../impedance/wiring.js";
import { within } from "../within.js";
import { fail, text } from "./answers.js";
import { boardNets, lackingNets } from "./board-tools/nets.js";
import { designOf, projectOf } from "./design.js";
import { describeCheck, describeImpedance, stillChecking } from "./impedance-tools/describe.js";
import { READS, type ToolContext, tool } from "./registry.js";

/** Agents give up on a call after a minute. */
const CHECK_WAIT_MS = 45_000;

const calc = tool(
  "impedance_calc",
  {
    title: "Impedance calculator",
    description: [
      "Z0 of a trace, or Zdiff and Zcm of a pair, from a quasi-static 2D field solver that includes solder mask and copper thickness, with the closed-form estimate alongside; or the width (w), pair gap (s) or coplanar gap (g) that gives a target.",
      "Structures: microstrip, cpwg (coplanar ground at gap g), stripline (inner layer), and the diff- pair of each (gap s between the tracks).",
      "stackup: a template of the project's fab (fab_profile_get lists them; a fab that publishes none takes layers) with dk published (the default) or calculator, or explicit layers from top to bottom; left out, the board's own stackup (KiCad's Physical Stackup), else the manufacturing profile's.",
      "layer: 1, L1 or F.Cu for the top (the default), In1.Cu, B.Cu and so on; refs default to the adjacent copper; the mask on outer layers defaults to the project fab's coat (a typical LPI coat, marked typical, where the fab states none), or is jlcpcb (JLCPCB's published LPI coat), jlcpcb-calculator, none, or explicit.",
      "Lengths in mm; solve takes for and target for Z0 (Zdiff for pairs); the search starts at the project fab's minimum track or spacing unless min gives the board's own; a width or gap under that minimum is flagged.",
    ].join(" "),
    inputSchema: impedanceInput.partial({ stackup: true, layer: true }),
    annotations: READS,
  },
  async (chat, { layer = "F.Cu", ...asked }) => {
    const fab = await fabIfKnown(chat.hub, projectOf(chat).projectId);
    const ofBoard = asked.stackup ? null : await boardLayers(chat);
    const stackup = asked.stackup ?? ofBoard ?? (await profileTemplate(chat));
    const result = await (await chat.hub.impedance()).calc(
      withFab({ ...asked, layer, stackup } as ImpedanceInput, fab),
    );
    if (ofBoard) result.model.stackup = "the board’s stackup (Physical Stackup in KiCad)";
    return text(describeImpedance(result));
  },
);

const check = tool(
  "impedance_check",
  {
    title: "Impedance check of the board",
    description: [
      "Every controlled net and pair on the board, from its copper: the main path between its farthest pads, its sections (structure, layer, reference plane, W, S, G, Z from the 2D field solver), voids under it, coupled length, skew, stubs and launch pads, and findings (error for no reference or more than twice the tolerance over 1 mm or more where the whole line sends too much back, warning outside tolerance, note).",
      "The targets are the layout's class rows with an impedance target, or, with none, the classes Vesk infers from the netlist; nets keeps only the lines with these nets.",
    ].join(" "),
    inputSchema: z.object({
      nets: z.array(z.string()).max(MAX_NETS).optional().describe("Default every controlled line"),
    }),
    annotations: READS,
  },
  async (chat, { nets: written = [] }) => {
    const nets = await boardNets(chat, written);
    // Only the lines that were asked for are solved: all of a large board's take minutes.
    const progress = { done: 0, of: 0 };
    const asked = impedanceBoard(chat.hub, projectOf(chat).projectId, { nets }, progress);
    const report = await within(asked, CHECK_WAIT_MS);
    if (!report) return text(stillChecking(progress));
    if (report.from === "none")
      return fail(
        "No controlled nets: no class row has an impedance target (layout_edit class with target), and Vesk infers none from the netlist.",
      );
    if (report.lines.length === 0) {
      const lacking = await lackingNets(chat, nets);
      const gone = lacking.length > 0 ? ` The board has no net ${lacking.join(", ")}.` : "";
      return fail(`None of ${nets.join(", ")} is in a controlled line.${gone}`);
    }
    const { layout } = await (await chat.hub.layout()).peek(projectOf(chat).projectId);
    return text(describeCheck(report, layout.decisions));
  },
);

export function registerImpedanceTools(server: McpServer, chat: ToolContext): void {
  for (const register of [calc, check]) register(server, chat);
}

/** Null for a project without a design, and a board that can't be read or has no stackup to calculate with. */
async function boardLayers(chat: ToolContext) {
  const read = await designOf(chat)
    .then(({ root, design }) => designStackup(root, design, null))
    .catch(() => null);
  return read?.layers ? { layers: read.layers } : null;
}

async function profileTemplate(chat: ToolContext) {
  const { profile } = await (await chat.hub.fab()).profile(projectOf(chat).projectId);
  if (profile.stackup) return { template: profile.stackup };
  throw new Error(
    "No stackup given; the board has none Vesk can read (Board Setup › Physical Stackup in KiCad), and the manufacturing profile has none: give stackup, or write the board’s with pcb_edit stackup.",
  );
}
