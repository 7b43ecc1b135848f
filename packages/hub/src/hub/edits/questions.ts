// Questions about a board that need a search and write nothing.

import { join } from "node:path";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import type { FitSpot } from "../../layout/slots.js";
import { type BoardPlace, BoardThread, boardThread } from "../../threads/boardthread.js";
import { within } from "../../within.js";
import { antennaNets, planForBoard } from "../services.js";
import type { FitWhere, Routable, RoutableCheck } from "../types.js";
import { type CopperRules, fitSpots, SEARCHES, trialOf, tryRouting } from "./searches.js";

const RUN_MS = 300_000;
/** How long an agent's call waits for the answer; a Plan chat's agent only talks, and is not to be held up. */
const WAIT_MS = { plan: 15_000, other: 40_000 };

/** Where the router gets stuck on the board's open connections; null when it needs longer than the caller can wait. */
export const routable = (
  hub: Hub,
  projectId: string,
  threadId: string | null,
  board: BoardPlace,
  net: string | null = null,
): Promise<Routable | null> =>
  within(checkRoutable(hub, projectId, threadId, board, net), hub.inPlan(threadId) ? WAIT_MS.plan : WAIT_MS.other);

async function checkRoutable(
  hub: Hub,
  projectId: string,
  threadId: string | null,
  board: BoardPlace,
  net: string | null,
): Promise<Routable> {
  const copper = await copperRules(hub, projectId, board);
  const { layers, nets, key } = await boardThread.ask(board, SEARCHES, trialOf, [copper, net]);
  if (nets === 0) return { layers, total: 0, drawn: 0, failed: [] };

  let check = hub.routableChecks.get(projectId);
  if (check?.key !== key) {
    check?.stop.abort();
    const stop = new AbortController();
    check = { key, job: hub.outside(() => tryOut(board, copper, net, key, stop.signal)), stop, threadId };
    keepCheck(hub, projectId, check);
  }
  return check.job;
}

/** Runs the router in a thread of its own, which ends with it or on the signal. */
async function tryOut(board: BoardPlace, copper: CopperRules, net: string | null, key: string, stop: AbortSignal) {
  const thread = new BoardThread();
  stop.addEventListener("abort", () => thread.close(), { once: true });
  try {
    return await thread.ask(board, SEARCHES, tryRouting, [copper, net, key], RUN_MS);
  } finally {
    thread.close();
  }
}

function keepCheck(hub: Hub, projectId: string, check: RoutableCheck): void {
  hub.routableChecks.set(projectId, check);
  check.job.catch(() => {
    if (hub.routableChecks.get(projectId) === check) hub.routableChecks.delete(projectId);
  });
}

/** Places where a part would fit, nearest to what it connects to first, or to a pin. */
export async function fits(
  hub: Hub,
  projectId: string,
  board: BoardPlace,
  ref: string,
  { side = null, near = null }: FitWhere = {},
): Promise<readonly FitSpot[]> {
  return boardThread.ask(board, SEARCHES, fitSpots, [await copperRules(hub, projectId, board), ref, side, near]);
}

async function copperRules(hub: Hub, projectId: string, { root }: BoardPlace): Promise<CopperRules> {
  const { design } = await hub.design(projectId);
  const project = await readTextOrNull(join(root, design.pro));
  return {
    layout: await planForBoard(hub, projectId),
    project,
    classes: await hub.walk().classesOf(root, design),
    antennas: await antennaNets(hub, projectId),
  };
}
