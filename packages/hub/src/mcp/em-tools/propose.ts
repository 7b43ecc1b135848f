// The tools that propose a change for an antenna: the values of its matching network, or the length of its arm.

import { z } from "zod";
import { withBoardNet } from "../board-tools/nets.js";
import { READS, type ToolContext, tool } from "../registry.js";
import { antennaRequest, askForBand, bandInput, hertz, sweepInput } from "./inputs.js";
import { describeMatch, describeTune } from "./proposals.js";
import { CLAIMS, longCall } from "./waiting.js";

const SETUP_HELP =
  "setup names an antenna setup (RF-n) to run for, as the Simulate stage's RF panel does: its antenna, feed pad, band, sweep and margin with its own parameters (which sim_setup_edit sets); the other fields are then not taken. It needs the setup's antenna analysis first (em_run, or Run in Simulate).";

const matchInput = z.object({
  setup: z.string().optional().describe("An antenna setup (RF-n), whose Match runs as Simulate runs it"),
  footprint: z.string().optional().describe('The antenna\'s footprint ("AE1")'),
  net: z.string().optional().describe("Or the net that the antenna's tracks are on"),
  feed: z.string().optional().describe("The antenna's feed pad; by default its one pad that leads to the radio"),
  parts: z
    .array(z.string())
    .optional()
    .describe('The network\'s footprints (["C1","L1","C2"]), when it should not be looked for'),
  sweep_mhz: sweepInput
    .optional()
    .describe("Wide enough to show the resonance (2.4 GHz: [2200, 2700]); needed without a setup"),
  band_mhz: bandInput.optional().describe("The band to match; needed without a setup"),
  margin: z.number().optional().describe("As for em_run"),
  q_inductor: z.number().optional().describe("At the band's center; default 30"),
  q_capacitor: z.number().optional().describe("At the band's center; default 60"),
  row: z.number().int().min(1).optional().describe("The solution whose operations are given; default 1, the best"),
});

const tuneInput = z.object({
  setup: z.string().optional().describe("An antenna setup (RF-n), whose Tune runs as Simulate runs it"),
  net: z.string().optional().describe('The net of the antenna\'s tracks ("/ANT")'),
  footprint: z.string().optional().describe("Refused: a footprint's shape changes in the footprint"),
  feed: z.string().optional().describe("The feed pad; by default the antenna's one pad on its net"),
  sweep_mhz: sweepInput
    .optional()
    .describe("Wide enough for the resonance to move in (2.4 GHz: about [2100, 2800]); needed without a setup"),
  band_mhz: bandInput.optional().describe("The band that the antenna must cover; needed without a setup"),
  margin: z.number().optional().describe("As for em_run"),
  dimension: z.enum(["arm"]).optional().describe("What changes: the open arm (default)"),
  target: z.enum(["resonance", "band"]).optional().describe("Needed without a setup"),
  resonance_mhz: z.number().optional().describe('With target "resonance": where it should resonate'),
  tolerance_mhz: z.number().optional().describe("Default 0.5% of the target"),
});

export const emMatch = tool(
  "em_match",
  {
    title: "EM: matching network",
    description: `What an antenna needs from the matching network between its feed and the RF side. The network is found on the board (two-pad parts: in series between the RF pad and the antenna's feed, shunt to ground at each node, up to the 50 Ω point: a net that its name, its class or a coaxial socket says to be one, so that a radio's own match stays out of it, and what may be its last part keeps its value), or taken from parts, which hold for later questions too where the board doesn't tell. The answer says where it took the 50 Ω. The antenna is solved as the network sees it (those parts left out, the port at the network's antenna-side pad; as long as an em_run of it; seconds where that was fed there and the copper is unchanged). Each part is a place for an inductor, a capacitor, a 0 Ω link or nothing, whatever it holds now. L, π, T and one-part networks are computed at the band's center, rounded to E24 capacitors (tenths of a pF under 1 pF) and E12 inductors, and ranked by the power that is sure to reach the antenna, by the parts' tolerance and through parts of real Q (inductors 30, capacitors 60 at 2.4 GHz, unless q_inductor and q_capacitor say otherwise), then by the number of parts. The answer is a table (topology, values, parts found in this project, used before or in the library with their part numbers, the least power to the antenna and the worst S11 in the band before and after, the −10 dB bandwidth) and the exact calls that write one row: sch_edit, after part_swap where a part becomes one of another kind. A solution with fewer parts than the board has says which part is not fitted (the do-not-populate flag) or becomes a 0 Ω link. It never changes the design: send the calls, steps the person can undo. From then on em_result judges the antenna with the parts that the board holds. The result is also the latest Match of every antenna setup whose own request it is (shown in Simulate's RF panel and in Layout, where Apply writes it).\n\n${SETUP_HELP}`,
    inputSchema: matchInput,
    annotations: { ...READS, openWorldHint: true },
  },
  (chat, input, mcp) =>
    longCall({ name: "em_match", title: "EM match", what: "The antenna solve" }, chat, mcp, async (call) => {
      const { setup: setupId, row = 1 } = input;
      const request = setupId
        ? await setupRequest(chat, call.projectId, setupId, "match")
        : await matchRequest(chat, await withBoardNet(chat, input));
      const job = call.em.match(call.projectId, request, { setupId, ...CLAIMS, onStage: call.tell });
      return call.answer(job, (result, stale) => describeMatch(result, { row, stale }));
    }),
);

const TUNING = {
  name: "em_tune",
  title: "EM tuning",
  what: "The tuning",
  more: "; each solve takes one to two minutes, up to six of them",
} as const;

export const emTune = tool(
  "em_tune",
  {
    title: "EM: tune an antenna",
    description: `Proposes one dimension's change that meets a target, from 3D solves, and never writes. The dimension is the open arm of an antenna drawn in tracks (its net): the end segment is lengthened or shortened along itself, within the room that the board leaves. A footprint's antenna is refused: its shape changes in the footprint, not by tuning. Target "resonance" puts the resonance at resonance_mhz (where its reactance passes zero); "band" asks for S11 under −10 dB across band_mhz, with the −10 dB window centered on it. A secant search on the coarser mesh (at most 5 solves, each kept, so asking again replays at once), then the answer solved on the finer mesh, with how far the meshes differ; a target outside the arm's reach is refused with the reach. The answer gives the solves tried, the proposed change with its predicted response, and the pcb_edit extend operation that writes it. Write it as its own step with the value as proposed (not rounded), then em_run again on the board as written. A tuning takes several minutes (each solve one to two). The call answers within 50 seconds, and a tuning still running goes on: call em_tune again with the same arguments.\n\n${SETUP_HELP}`,
    inputSchema: tuneInput,
    annotations: { ...READS, openWorldHint: true },
  },
  (chat, input, mcp) =>
    longCall(TUNING, chat, mcp, async (call) => {
      const { setup: setupId } = input;
      const request = setupId
        ? await setupRequest(chat, call.projectId, setupId, "tune")
        : tuneRequest(await withBoardNet(chat, input));
      const job = call.em.tuneAntenna(call.projectId, request, { setupId, ...CLAIMS });
      call.follow();
      return call.answer(job, describeTune);
    }),
);

const setupRequest = async ({ hub }: ToolContext, projectId: string, setupId: string, analysis: "tune" | "match") =>
  (await hub.sim()).rf.analysisRequest(projectId, setupId, analysis);

async function matchRequest(chat: ToolContext, input: z.output<typeof matchInput>): Promise<object> {
  const { sweep_mhz, band_mhz, parts, q_inductor, q_capacitor } = input;
  if (!sweep_mhz || !band_mhz) return askForBand(chat, input);
  return { ...antennaRequest({ ...input, sweep_mhz }), parts, q: { inductor: q_inductor, capacitor: q_capacitor } };
}

function tuneRequest(input: z.output<typeof tuneInput>): object {
  const { sweep_mhz, band_mhz, dimension, target, resonance_mhz, tolerance_mhz } = input;
  if (!sweep_mhz || !band_mhz || !target)
    throw new Error("Give sweep_mhz, band_mhz and target, or setup: an antenna setup (RF-n).");
  if (target === "resonance" && resonance_mhz === undefined)
    throw new Error('Give resonance_mhz with target "resonance".');
  return {
    ...antennaRequest({ ...input, sweep_mhz }),
    dimension,
    target: target === "band" ? { kind: target } : { kind: target, f: hertz(resonance_mhz!) },
    ...(tolerance_mhz !== undefined && { tolerance: hertz(tolerance_mhz) }),
  };
}
