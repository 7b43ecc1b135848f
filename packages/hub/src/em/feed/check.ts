// Whether a feed carries its signal across its bands: its cross-sections as lines, then the whole of it on a coarser
// mesh and, where that fits in memory, on a finer one. How far the two differ is how far the answer can be trusted.

import { emToBoard, portWay } from "@gavrovesk/kicad/em";
import { rounded } from "@gavrovesk/protocol/rounding";
import { feedStatus } from "@gavrovesk/protocol/sim";
import { messageOf } from "@gavrovesk/protocol/text";
import type { EmFinding, FeedPlan, FeedRequest, FeedResult } from "@gavrovesk/protocol/wire/em";
import type { SavedBoard } from "../board.js";
import {
  jobNotes,
  meshRecord,
  neededGb,
  type PlanOptions,
  reported,
  solveWithin,
  told,
  withoutStop,
} from "../check.js";
import { type EmJobAnswer, failedAs, type RunnableFeed } from "../job.js";
import { bandsOf, finer, notesOf, runnable } from "../models.js";
import { dB, GB, gigabytes, secondsSince } from "../numbers.js";
import { withoutPorts } from "../ports.js";
import { feedAnswer } from "../response.js";
import { stackUsed, thicknessOf } from "../stack.js";
import { builtResponse, builtS11 } from "./built.js";
import { cutHash } from "./cut.js";
import { farGround, lostPower } from "./doubts.js";
import { type FeedContext, type Gathered, lineFindings, linesSeconds, solveLines, withoutCuts } from "./lines.js";
import { bandResults, convergence } from "./read.js";
import { FEED_GB, FINE_RATIO, feedTets, leastTets, refuseTooLarge, WAY_OUT } from "./size.js";

/**
 * In corners of the copper round it: a larger part of a board takes seconds, which no change of
 * the board should cost again.
 */
const QUICK = 50_000;

export async function feedCheck(board: SavedBoard, request: FeedRequest, context: FeedContext): Promise<FeedResult> {
  const began = Date.now();
  const { track } = context;
  track.step("model");
  const taken = await board.ask("feed", request);
  const { model: full, ...cut } = taken;
  refuseTooLarge(full, context.limitBytes);
  const model = runnable(full);
  const feed = { model, ...cut };
  const gathered: Gathered = { notes: new Set(notesOf(full)), peak: 0 };
  const expect = (tets: number) => {
    const { coarse, fine } = feedSeconds(model, tets, Math.round(tets * FINE_RATIO));
    track.expect([
      ["lines", linesSeconds(feed)],
      ["coarse", coarse],
      ["fine", fine],
    ]);
  };
  expect(feedTets(model));

  const sections = await solveLines(feed, context, gathered);
  context.onStage("Feed, coarser mesh");
  track.part("coarse");
  track.step("mesh");
  const coarse = await solve(
    model,
    "Coarser mesh",
    leastTets(model),
    track.events({ mesh: "mesh", solve: "solve" }, expect),
  ).catch((error: unknown) => {
    throw failedAs(error, "too-large") ? new Error(`${error.message} ${WAY_OUT}`) : error;
  });
  const fine = await solveFiner(coarse.result.mesh.tets);
  track.part("done");
  track.step("done");

  const { net, ends } = model;
  const [answer, coarser] = [feedAnswer((fine ?? coarse).result), feedAnswer(coarse.result)];
  // Only what was solved is judged; the curve between is for the eye. Both meshes are solved at the same frequencies.
  const built = builtResponse(answer.points, sections, (fine ?? coarse).result.ohms[0]!);
  const asBuilt = built && bandResults(built, bandsOf(request));
  const bands = bandResults(answer.points, bandsOf(request)).map((band, i) =>
    asBuilt ? { ...band, built: asBuilt[i]!.s11 } : band,
  );
  const read = { ends, bands, convergence: fine && convergence(answer.points, coarser.points, bands), sections };
  const title = `Gavro Vesk EM feed check, ${net}: port 1 ${ends[0]}, port 2 ${ends[1]}`;
  const setting = "; without the ports' own inductance";
  const { emerge, ...job } = await reported(fine ?? coarse, context, { name: net, fallback: "feed", title, setting });
  return {
    ...job,
    net,
    ...(full.stats.verticesBefore < QUICK && { solved: { request, cut: cutHash(taken) } }),
    sweep: request.sweep,
    status: feedStatus(Math.max(...bands.map(builtS11))),
    ...read,
    ...answer,
    coarse: fine && (coarser.curve ?? coarser.points),
    meshes: [meshRecord(model, coarse), ...(fine ? [meshRecord(finer(model), fine)] : [])],
    findings: [...findings(read), ...lostPower((fine ?? coarse).result), ...farGround(model)],
    notes: [...gathered.notes],
    left: full.left,
    leftOut: full.leftOut,
    stack: stackUsed(model, full.assumed),
    stats: { seconds: secondsSince(began), peakGb: gigabytes(gathered.peak), emerge },
    ...(await board.stamp()),
    at: Date.now(),
  };

  async function solve(mesh: RunnableFeed, label: string, least: number, follow: ReturnType<typeof track.events>) {
    const job = await solveWithin(mesh, context, FEED_GB, told(label, context, follow), least);
    gathered.peak = Math.max(gathered.peak, job.peak);
    for (const note of jobNotes(label, job.notes)) gathered.notes.add(note);
    return {
      ...job,
      result: withoutPorts(
        job.result,
        mesh.ports.map((port) => portWay(port).henries),
      ),
    };
  }

  async function solveFiner(coarserTets: number): Promise<EmJobAnswer | null> {
    const [need, limit] = [neededGb(FEED_GB, coarserTets * FINE_RATIO), context.limitBytes / GB];
    if (need > limit) {
      gathered.notes.add(
        `No second mesh: the finer one would need about ${rounded(need, 2)} GB, over the ${rounded(limit, 2)} GB limit, so there is no convergence check`,
      );
      track.expect([["fine", 0]]);
      return null;
    }
    context.onStage("Feed, finer mesh");
    track.part("fine");
    track.step("refine");
    return solve(finer(model), "Finer mesh", coarserTets, track.events({ mesh: "refine" })).catch((error: unknown) => {
      if (failedAs(error, "cancelled", "timeout")) throw error;
      gathered.notes.add(`No second mesh: ${withoutStop(messageOf(error))}`);
      return null;
    });
  }
}

/**
 * What the check would model, and about what it would cost: by a formula, as making the mesh takes a minute and more.
 */
export async function feedPlan(board: SavedBoard, request: FeedRequest, options: PlanOptions): Promise<FeedPlan> {
  const { model, sections } = await board.ask("feed", request);
  refuseTooLarge(model, options.limitBytes);
  const { shapes, vertices, vias, length, width } = model.stats;
  return {
    net: model.net,
    ends: model.ends,
    region: model.region,
    footprint: model.footprint.map((point) => emToBoard(model, point)),
    ports: model.ports.map(({ name, at, width }) => ({ name, at: emToBoard(model, at), width })),
    layers: model.layers.map(({ name }) => name),
    floor: model.floor?.name ?? null,
    stack: stackText(model),
    copper: { shapes, vertices, vias },
    length: rounded(length, 3),
    width: rounded(width, 3),
    sections: sections.map(withoutCuts),
    estimate: estimate(model, linesSeconds({ model, sections }), options.limitBytes),
    limitGb: gigabytes(options.limitBytes),
    notes: notesOf(model),
    left: model.left,
    install: options.install,
  };
}

const feedSeconds = ({ band }: RunnableFeed, coarser: number, finer: number) => ({
  coarse: 10 + (0.11 * band.points * coarser) / 1000,
  fine: 10 + (0.21 * band.points * finer) / 1000,
});

/** Without the finer mesh where that would not fit. */
function estimate(model: RunnableFeed, lines: number, limitBytes: number): FeedPlan["estimate"] {
  const coarser = feedTets(model);
  const tets = Math.round(coarser * FINE_RATIO);
  const { coarse, fine } = feedSeconds(model, coarser, tets);
  const fits = neededGb(FEED_GB, tets) <= limitBytes / GB;
  return {
    byFormula: true,
    tets: [coarser, tets],
    gb: rounded(neededGb(FEED_GB, fits ? tets : coarser), 2),
    seconds: Math.round(lines + coarse + (fits ? fine : 0)),
  };
}

function stackText({ floor, layers, plies }: RunnableFeed): string {
  if (!floor)
    return `${layers.length} copper layers, ${thicknessOf({ top: plies[0]!.top, bottom: plies.at(-1)!.bottom })} mm`;
  const between = plies.map((ply) => `${thicknessOf(ply)} mm, εr ${ply.er}, tanδ ${ply.tand}`);
  return `${layers[0]!.name} over ${floor.name}: ${between.join("; ")}`;
}

function findings(read: Pick<FeedResult, "ends" | "bands" | "convergence" | "sections">): EmFinding[] {
  const { ends, bands, convergence, sections } = read;
  const found = bands.map((band): EmFinding => {
    const { name, s11, s21, mismatch, built } = band;
    const made =
      built === undefined ? "" : ` As built, with the board's own line impedance, S11 is about ${dB(built)} at worst.`;
    return {
      severity: feedStatus(builtS11(band)) === "warning" ? "warning" : "info",
      text: `${name}: S11 at worst ${dB(s11)} (return loss ${dB(-s11)}, ${dB(mismatch)} lost to mismatch), S21 at worst ${dB(s21)} from ${ends[0]} to ${ends[1]}.${made}`,
      band: name,
    };
  });
  if (convergence && convergence.s11 > 1)
    found.push({
      severity: "info",
      text: `The two meshes differ by up to ${convergence.s11} dB in S11: read S11 to about ±${convergence.s11} dB.`,
    });
  return [...found, ...lineFindings(sections)];
}
