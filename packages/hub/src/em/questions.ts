// What a `SavedBoard` can be asked. This runs in its thread; every answer is plain data.

import { BoardFile } from "@gavrovesk/kicad/board";
import { EmModelError, sheetOf } from "@gavrovesk/kicad/em";
import { isRecord, isText } from "@gavrovesk/protocol/json";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { isAntennaPart } from "@gavrovesk/protocol/sim";
import type { AntennaRequest, AntennaResult } from "@gavrovesk/protocol/wire/em";
import { drawnSha } from "../design/drawn.js";
import { asDrawn, nameNow, netsSent, onFile, type SentNets } from "../kicad/renamed.js";
import { antennaModelOverlay, rfOverlay } from "../sim/overlay.js";
import type { RfRequest } from "../sim/rf.js";
import { plannedAntenna, solvableAntenna } from "./antenna/fit.js";
import { openAntenna } from "./antenna/open.js";
import { feedCut, hasFeed } from "./feed/cut.js";
import { antennaAloneRequest, antennaAt, antennaKeepout } from "./keepout.js";
import { copperOf, hasCopper, holdsMatch, holdsTune, networkBefore, networkJudged } from "./match/fitted.js";
import { networkOf } from "./match/network.js";
import { antennaModel, feedModel, isTied } from "./models.js";
import { modelView } from "./view.js";

const QUESTIONS = {
  antennaModel,
  copperOf,
  /** Of the file, as it is compared later. */
  drawnSha: (board: BoardFile) => drawnSha(onFile(board)),
  feed: feedCut,
  hasCopper,
  hasFeed,
  holdsMatch,
  holdsTune,
  isTied,
  networkBefore,
  networkJudged,
  networkOf,
  rfOverlay,
  solvableAntenna,

  antennaAt,

  /** At the first of its antenna parts. */
  boardAntenna(board: BoardFile) {
    const parts = board
      .footprints()
      .map(({ reference, value, libId }) => ({ ref: reference, value, footprint: libId }));
    const [first] = parts.filter(isAntennaPart).sort((a, b) => naturalOrder(a.ref, b.ref));
    return first ? antennaAt(board, first.ref) : null;
  },

  /** The copper is most of a model, and only meshing needs it. */
  antennaDrawn(board: BoardFile, request: AntennaRequest, withCopper: boolean) {
    const model = plannedAntenna(board, request);
    const part = request.footprint === undefined ? null : board.footprint(request.footprint);
    return {
      model: withCopper ? model : { ...model, copper: [] },
      overlay: antennaModelOverlay(board, model),
      keepout: antennaKeepout(board, model),
      open: openAntenna(board, model)?.text,
      drawing: part ? sheetOf(part) : "",
    };
  },

  libIdOf: (board: BoardFile, ref: string) => board.footprint(ref)?.libId ?? null,

  /** `name` is a footprint's reference, or else a net. */
  keepout(board: BoardFile, name: string, last: AntennaResult | null) {
    const antenna = board.footprint(name) ? antennaAt(board, name) : { net: name };
    return antennaKeepout(board, antennaModel(board, antennaAloneRequest(antenna, last)));
  },

  /** Why no model can ever hold what is asked about, whatever is drawn, filled or installed. */
  unsolvable(board: BoardFile, { kind, request }: RfRequest): string | null {
    try {
      if (kind === "feed") feedModel(board, request);
      else antennaModel(board, request);
    } catch (error) {
      if (error instanceof EmModelError && error.code === "unsolvable") return error.message;
      if (!(error instanceof EmModelError)) throw error;
    }
    return null;
  },

  view(board: BoardFile, { kind, request }: RfRequest) {
    const model = kind === "feed" ? feedModel(board, request) : antennaModel(board, request);
    return { view: modelView(model, null), region: model.region, ports: model.ports };
  },
};

export type Questions = typeof QUESTIONS;

let last: { key: string; board: BoardFile } | null = null;

export interface AskedBoard {
  name: string;
  key: string;
  bytes: Uint8Array;
  nets: SentNets | null;
}

export function answer({ name, key, bytes, nets }: AskedBoard, question: keyof Questions, args: unknown[]): unknown {
  if (last?.key !== key) {
    // The old board goes before the new one comes: either may take a gigabyte.
    last = null;
    const board = new BoardFile(name, Buffer.from(bytes.buffer, 0, bytes.length).toString("utf8"));
    last = { key, board: asDrawn(board, nets ? netsSent(nets) : []) };
  }
  const { board } = last;
  const asked = args.map((arg) => withNetNow(board, arg));
  return (QUESTIONS[question] as (board: BoardFile, ...args: unknown[]) => unknown)(board, ...asked);
}

/** A setup or a request may name its net as the board's file does. */
function withNetNow(board: BoardFile, asked: unknown): unknown {
  if (!isRecord(asked)) return asked;
  if (isRecord(asked.request)) return { ...asked, request: withNetNow(board, asked.request) };
  return isText(asked.net) ? { ...asked, net: nameNow(board, asked.net) } : asked;
}
