// The tools that plan and solve a feed or an antenna, and that tell the latest result again.

import { unique } from "@gavrovesk/protocol/lists";
import type { AntennaRequest, AntennaResult, FeedRequest, FeedResult } from "@gavrovesk/protocol/wire/em";
import { z } from "zod";
import { antennaAloneRequest, USUAL } from "../../em/keepout.js";
import { antennaOf } from "../../em/owners.js";
import { emRan } from "../../em/ran.js";
import type { EmService } from "../../em/service.js";
import { fail, text } from "../answers.js";
import { withBoardNet } from "../board-tools/nets.js";
import { projectOf } from "../design.js";
import { READS, type ToolContext, tool, WRITES } from "../registry.js";
import { describeAntenna, describeFeed } from "./checks.js";
import { antennaRequest, askForBand, checkInput, feedRequest, isAntenna, NAME_THE_NET } from "./inputs.js";
import { describeAntennaPlan, describePlan } from "./plans.js";
import { describeTune } from "./proposals.js";
import { CLAIMS, longCall, stateOf, stillSolved } from "./waiting.js";

const askedInput = checkInput.extend({
  sweep_mhz: checkInput.shape.sweep_mhz
    .optional()
    .describe(`${checkInput.shape.sweep_mhz.description}; needed without a setup`),
  setup: z
    .string()
    .optional()
    .describe("Or an RF setup (RF-n), with its own values: the other fields are then not taken"),
});

async function requestOf(
  chat: ToolContext,
  { setup, sweep_mhz, ...asked }: z.output<typeof askedInput>,
): Promise<FeedRequest | AntennaRequest> {
  if (setup) return (await (await chat.hub.sim()).rf.request(projectOf(chat).projectId, setup)).request;
  if (!(sweep_mhz && asked.band_mhz) && isAntenna(asked)) return askForBand(chat, asked);
  if (!sweep_mhz) throw new Error("Give sweep_mhz, or setup: an RF setup (RF-n).");
  const input = await withBoardNet(chat, { ...asked, sweep_mhz });
  return isAntenna(input) ? antennaRequest(input) : feedRequest(input);
}

export const emPlan = tool(
  "em_plan",
  {
    title: "EM check: plan",
    description:
      "What a 3D field solve would model, without solving, and the meshes' size, memory and time (an antenna's only with the solver installed). For a feed: the region round it (its copper on every modeled layer, vias, the board edge), the stack (down to the reference plane when that covers the region), a 50 Ω port at each end pad, and the cross-sections between the launches. It is for RF feeds and launches (a module or IC pad to a connector or an antenna's feed); line impedance alone is impedance_calc's (2D, about a second). With kind \"antenna\": the antenna's copper (a footprint, or the tracks of a net), the board and ground round it, the port at its feed pad, the air box, and the other copper inside its extent (its keepout).",
    inputSchema: askedInput,
    annotations: READS,
  },
  async (chat, input) => {
    const { projectId } = projectOf(chat);
    const em = await chat.hub.em();
    const request = await requestOf(chat, input);
    if ("kind" in request) return text(describeAntennaPlan(await em.planAntenna(projectId, request)));
    return text(describePlan(await em.plan(projectId, request)));
  },
);

export const emRun = tool(
  "em_run",
  {
    title: "EM check",
    description:
      "Solves an RF feed in 3D on the board as saved, with EMerge, a finite-element solver that Vesk installs on the person's consent: S11, S21 and S22 across the sweep on two meshes, each band's worst S11 and mismatch loss, how much the meshes differ (how far to trust the numbers), each cross-section's Z0 in 2D and 3D, and a Touchstone file. Copper is drawn as thin perfect conductor and the solder mask is left out; the answer says what that changes. With kind \"antenna\" (a footprint or net, and band_mhz): the antenna on its board in free space on two meshes: its resonance, −10 dB bandwidth, Zin at the band's center, the band's worst S11 with a verdict, how far the resonance moves between the meshes, the E- and H-plane cuts with the peak gain, and the efficiency when the model has losses. A check takes one to a few minutes. The call answers within 50 seconds, and a check still running then goes on: call em_run again with the same arguments to wait for it. An unchanged check is reused at once. It never changes the design: changes go through pcb_edit (a track's width, a zone's clearance, stitching vias), then check again.",
    inputSchema: askedInput.extend({
      install: z
        .boolean()
        .optional()
        .describe(
          "Install the pinned solver into Vesk's own folder first (up to 700 MB to download, 2.5 GB on disk; nothing else on the machine changes). Only once the person has agreed in Vesk (Simulate's Install EMerge, which may have failed or been interrupted); otherwise it is refused and nothing is downloaded",
        ),
    }),
    annotations: { ...WRITES, openWorldHint: true },
  },
  (chat, input, mcp) =>
    longCall({ name: "em_run", title: "EM check", what: "The check" }, chat, mcp, async (call) => {
      const { em, projectId } = call;
      if (input.install) {
        const { state, error } = await em.installForAgent(call.tell);
        if (state !== "ready") return fail(error ?? "The solver could not be installed.");
      }
      const request = await requestOf(chat, input);
      const how = { setupId: input.setup, ...CLAIMS };
      const job = "kind" in request ? em.runAntenna(projectId, request, how) : em.run(projectId, request, how);
      call.follow();
      return call.answer<Awaited<typeof job>>(job, async (result, stale) => {
        await emRan(chat.hub, projectId, chat.threadId, request, result);
        return "kind" in result ? describeAntenna(result, { stale, details: false }) : describeFeed(result, stale);
      });
    }),
);

export const emResult = tool(
  "em_result",
  {
    title: "EM check: latest result",
    description:
      'The latest EM check again, without solving, and whether the board has changed since: a feed by its net; an antenna by its footprint (or kind "antenna" and its net), with the details (the pattern\'s cuts every 30°, S11 and Zin at the edges of the band and the sweep, the Touchstone file). Where em_run has not solved an antenna as it is now, what em_match solved tells of it, or else what em_tune found; where all are out of date, the newest.',
    inputSchema: z.object({
      kind: z.enum(["feed", "antenna"]).optional(),
      net: z.string().optional(),
      footprint: z.string().optional(),
      setup: z
        .string()
        .optional()
        .describe("Or the RF setup (RF-n) whose result it is; the other fields are then not taken"),
    }),
    annotations: READS,
  },
  async (chat, input) => {
    const { projectId } = projectOf(chat);
    const em = await chat.hub.em();
    const { setup, net } = await withBoardNet(chat, input);
    const ofAntenna = isAntenna(input);
    const name = (ofAntenna && input.footprint) || net;
    const running = em.running(projectId);
    const solving = running && (setup ? running.setupId === setup : running.net === name);
    const newer = solving ? `An earlier result: ${stillSolved(em, projectId)}\n\n` : "";
    const tell = async (result: AntennaResult | FeedResult, first = "") => {
      const stale = !(await em.current(projectId, result));
      const told = "kind" in result ? describeAntenna(result, { stale, details: true }) : describeFeed(result, stale);
      return text(newer + first + told);
    };
    if (setup) {
      const { rf } = await chat.hub.sim();
      const found = await rf.result(projectId, setup);
      const why = found || solving ? null : await rf.unsolvable(projectId, setup);
      if (why !== null) return fail(why);
      if (!found)
        return fail(`No EM result of ${setup} yet: ${solving ? stillSolved(em, projectId) : "em_run makes one."}`);
      const { result, isAsked } = found;
      return tell(
        result,
        isAsked ? "" : `${setup} asks for other values than these: run em_run {setup: "${setup}"}.\n\n`,
      );
    }
    if (!name) return fail(ofAntenna ? "Name the antenna’s footprint or net." : NAME_THE_NET);
    const feed = ofAntenna ? null : await em.result(projectId, name);
    if (feed) return tell(feed);
    if (input.kind !== "feed") {
      const [antenna, tune] = [await em.antennaLatest(projectId, name), await em.tuneResult(projectId, name)];
      const tuneHolds = tune !== null && (await em.current(projectId, tune));
      const tells = antenna && ((await em.current(projectId, antenna)) || (!tuneHolds && antenna.at > (tune?.at ?? 0)));
      if (tells) return tell(antenna);
      if (tune) return text(newer + describeTune(tune, !tuneHolds));
    }
    if (solving) return fail(`No EM result of ${name} yet: ${stillSolved(em, projectId)}`);
    const antenna = input.footprint ? { footprint: name } : { net: name };
    const why = await em.unsolvable(
      projectId,
      ofAntenna
        ? { kind: "antenna", request: antennaAloneRequest(antenna, null) }
        : { kind: "feed", request: { net: name, sweep: USUAL.sweep } },
    );
    if (why !== null) return fail(why);
    const none = ofAntenna
      ? `No EM analysis of ${name} yet: em_run with kind "antenna" makes one.`
      : `No EM check of ${name} yet: em_run checks it.`;
    const other = running ? ` A check of ${running.net} ${stateOf(em, projectId)}.` : "";
    return fail(none + other + (await othersText(em, projectId)));
  },
);

/** An antenna may have been solved by its footprint and be asked for by its net. */
async function othersText(em: EmService, projectId: string): Promise<string> {
  const { results, antennas, tunes } = await em.status(projectId);
  const tuned = tunes.map(({ antenna }) => antenna);
  const names = unique([...results.map(({ net }) => net), ...antennas.map(antennaOf), ...tuned]);
  return names.length > 0 ? ` There are results of ${names.join(", ")}.` : "";
}
