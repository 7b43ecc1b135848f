// What a feed's check takes from a board, and whether another board still has it: a change
// elsewhere is none of the feed's.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { islandsByNet } from "@gavrovesk/kicad/connectivity";
import { EmModelError } from "@gavrovesk/kicad/em";
import { netRoute } from "@gavrovesk/kicad/netpath";
import type { FeedRequest, FeedResult } from "@gavrovesk/protocol/wire/em";
import { sha256 } from "../../files.js";
import { asSolved } from "../job.js";
import { type FeedModel, feedModel, runnable } from "../models.js";
import { boardMasks, emStack } from "../stack.js";
import { feedSections } from "./sections.js";

export function feedCut(board: BoardFile, request: FeedRequest) {
  const model = feedModel(board, request);
  if (!request.ends) refuseOpen(board, model);
  return { model, sections: feedSections(board, model), stack: emStack(board).stack, masks: boardMasks(board) };
}

/** A feed's own ends are its chip and its connector: what joins others says nothing of it. */
function refuseOpen(board: BoardFile, { net, ends: [end] }: Pick<FeedModel, "net" | "ends">): void {
  const joined = islandsByNet(board, [net])
    .get(net)!
    .filter((items) => items.some(({ id }) => id === end))
    .flatMap((items) => items.map(({ id }) => id));
  const apart = netRoute(board, net).pads.find(
    ({ name, ic, connector }) => (ic || connector) && !joined.includes(name),
  );
  if (!apart) return;
  const text = `${net} is open: no track joins ${apart.name} to ${end}. Draw that first, or name the two pads to check between.`;
  throw new EmModelError(text, "unrouted");
}

export const cutHash = ({ model, sections, stack, masks }: ReturnType<typeof feedCut>): string =>
  sha256(JSON.stringify([asSolved(runnable(model)), sections, stack, [...masks]]));

export function hasFeed(board: BoardFile, { request, cut }: NonNullable<FeedResult["solved"]>): boolean {
  if (cut === "") return false;
  try {
    return cutHash(feedCut(board, request)) === cut;
  } catch (error) {
    if (error instanceof EmModelError) return false;
    throw error;
  }
}
