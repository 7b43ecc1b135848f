// What a `SavedBoard` can be asked. This runs in its thread; every answer is plain data.

import { BoardFile } from "@gavrovesk/kicad/board";
import type { AntennaRequest, FeedRequest } from "@gavrovesk/protocol/wire/em";
import { antennaModelOverlay, rfOverlay } from "../sim/overlay.js";
import type { RfRequest } from "../sim/rf.js";
import { feedSections } from "./feed/sections.js";
import { antennaKeepout } from "./keepout.js";
import { networkOf } from "./match/network.js";
import { antennaModel, feedModel } from "./models.js";
import { boardMasks, emStack } from "./stack.js";
import { modelView } from "./view.js";

const QUESTIONS = {
  antennaModel,
  networkOf,
  rfOverlay,

  feed(board: BoardFile, request: FeedRequest) {
    const model = feedModel(board, request);
    return { model, sections: feedSections(model), stack: emStack(board).stack, masks: boardMasks(board) };
  },

  antennaDrawn(board: BoardFile, request: AntennaRequest) {
    const model = antennaModel(board, request);
    return { model, overlay: antennaModelOverlay(board, model), keepout: antennaKeepout(board, model) };
  },

  keepout: (board: BoardFile, request: AntennaRequest) => antennaKeepout(board, antennaModel(board, request)),

  view(board: BoardFile, { kind, request }: RfRequest) {
    const model = kind === "feed" ? feedModel(board, request) : antennaModel(board, request);
    return { view: modelView(model, null), region: model.region, ports: model.ports };
  },
};

export type Questions = typeof QUESTIONS;

let last: { sha: string; board: BoardFile } | null = null;

export async function answer(
  { name, sha }: { name: string; sha: string },
  file: { bytes(): Promise<Uint8Array> },
  question: keyof Questions,
  args: unknown[],
): Promise<unknown> {
  if (last?.sha !== sha) {
    // The old board goes before the new one comes: either may take a gigabyte.
    last = null;
    last = { sha, board: new BoardFile(name, Buffer.from(await file.bytes()).toString("utf8")) };
  }
  return (QUESTIONS[question] as (board: BoardFile, ...args: unknown[]) => unknown)(last.board, ...args);
}
