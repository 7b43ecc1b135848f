// Questions about a board that need a search and write nothing.

import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { zones } from "@gavrovesk/kicad/zones";
import type { Hub } from "../../hub.js";
import type { BoardSide } from "../../layout/model.js";
import * as pipelines from "../pipelines.js";
import { layoutRecord } from "../services.js";
import type { Routable, RoutableCheck } from "../types.js";

/** The states that one search may visit when only asked whether it gets through. */
export const ROUTABLE_STATES = 100_000;

const RUN_MS = 300_000;
/** How long an agent's call waits for the answer; a Plan chat's agent only talks, and is not to be held up. */
const WAIT_MS = { plan: 15_000, other: 40_000 };

/** Where the router gets stuck on the board's open connections; null when it needs longer than the caller can wait. */
export async function routable(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  board: BoardFile,
  net?: string,
): Promise<Routable | null> {
  const { layout, settings } = await copperOf(hub, projectId);
  const layers = pipelines.signalLayers(board, layout);
  const open = pipelines.connectivity(board, net === undefined ? undefined : [net]).unrouted;
  const nets = [...new Set(open.map((link) => link.net))];
  if (nets.length === 0) return { layers, total: 0, drawn: 0, failed: [] };

  const { spec, rules } = pipelines.stepSpec(pipelines.namedStep(nets, layers, null), layout, settings, board);
  const clearances = [null, ...board.netNames()].map((name) => rules.clearance(name));
  const input = JSON.stringify({ spec, rules, clearances }, (_, value) => (value instanceof Map ? [...value] : value));
  const key = createHash("sha256").update(board.text).update(input).digest("hex");
  let check = hub.routableChecks.get(projectId);
  if (check?.key !== key) {
    check?.stop.abort();
    const stop = new AbortController();
    const run = async (): Promise<Routable> => {
      const limited = { ...spec, budget: ROUTABLE_STATES };
      const { routed, failed } = await pipelines.routeOffLoop(board, limited, rules, RUN_MS, stop.signal);
      return { layers, total: routed.length + failed.length, drawn: routed.length, failed };
    };
    check = { key, job: hub.outside(run), stop, threadId };
    keepCheck(hub, projectId, check);
  }
  return within(check.job, hub.inPlan(threadId) ? WAIT_MS.plan : WAIT_MS.other);
}

function keepCheck(hub: Hub, projectId: string, check: RoutableCheck): void {
  hub.routableChecks.set(projectId, check);
  check.job.catch(() => {
    if (hub.routableChecks.get(projectId) === check) hub.routableChecks.delete(projectId);
  });
}

async function within<T>(job: Promise<T>, ms: number): Promise<T | null> {
  let timer: NodeJS.Timeout | undefined;
  const patience = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), ms);
  });
  try {
    return await Promise.race([job, patience]);
  } finally {
    clearTimeout(timer);
  }
}

/** Places where a part would fit, nearest to what it connects to first. */
export async function fits(
  hub: Hub,
  projectId: string,
  board: BoardFile,
  ref: string,
  side?: BoardSide,
  near?: string,
): Promise<readonly pipelines.FitSpot[]> {
  const { settings, project } = await copperOf(hub, projectId);
  return pipelines.fitsFor(board, ref, {
    ...(side && { side }),
    ...(near !== undefined && { near: pipelines.padByName(board, near).at }),
    clearance: (net) => (net === null ? 0 : settings.geometry(net).clearance),
    holeClearance: holeClearance(project),
    skip: ownCopper(board, ref),
    planeNets: planeNets(board),
  });
}

async function copperOf(hub: Hub, projectId: string) {
  const { root, design } = await hub.design(projectId);
  const layout = await layoutRecord(hub, projectId);
  const project = await readFile(join(root, design.pro), "utf8").catch(() => null);
  return { layout, project, settings: pipelines.copperSettings(layout, project) };
}

/** The tracks and vias that serve only to reach the part, and go when it moves. */
function ownCopper(board: BoardFile, ref: string): ReadonlySet<string> {
  try {
    return new Set(pipelines.ripUpSet(board, null, { near: ref }).map(({ uuid }) => uuid));
  } catch {
    return new Set();
  }
}

/** Nets whose zones fill at least half of the board on some layer. */
function planeNets(board: BoardFile): ReadonlySet<string> {
  const { box } = boardOutline(board);
  if (!box) return new Set();
  const half = ((box.x2 - box.x1) * (box.y2 - box.y1)) / 2;
  const planes = zones(board).filter(
    ({ net, keepout, teardrop, area }) =>
      net !== null && keepout === null && !teardrop && [...area.values()].some((filled) => filled >= half),
  );
  return new Set(planes.map(({ net }) => net!));
}

/** From hole to copper, in mm, as the project's design rules have it. */
function holeClearance(project: string | null): number {
  try {
    const least = JSON.parse(project ?? "").board.design_settings.rules.min_hole_clearance;
    if (typeof least === "number") return least;
  } catch {
    // KiCad's own default, as for a project without the rule
  }
  return 0.25;
}
