// What a feed's check takes from a board, and whether another board still has it: a change elsewhere is none of the feed's.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EmModelError } from "@gavrovesk/kicad/em";
import type { FeedRequest, FeedResult } from "@gavrovesk/protocol/wire/em";
import { sha256 } from "../../files.js";
import { asSolved } from "../job.js";
import { feedModel, runnable } from "../models.js";
import { boardMasks, emStack } from "../stack.js";
import { feedSections } from "./sections.js";

export function feedCut(board: BoardFile, request: FeedRequest) {
  const model = feedModel(board, request);
  return { model, sections: feedSections(board, model), stack: emStack(board).stack, masks: boardMasks(board) };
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
