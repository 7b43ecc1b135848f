// The model that a request asks for, cut out of a board.

import type { BoardFile } from "@gavrovesk/kicad/board";
import {
  antennaFineMesh,
  type EmAntennaModel,
  type EmFeedModel,
  EmModelError,
  emAntennaModel,
  emFeedModel,
  feedFineMesh,
  isGroundTie,
} from "@gavrovesk/kicad/em";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { mayBeAntenna, noAntennaText } from "@gavrovesk/protocol/sim";
import type { AntennaRequest, FeedRequest, FrequencySpan, NamedBand } from "@gavrovesk/protocol/wire/em";
import { printedRoom } from "../layout/slots/printed.js";
import { withMeshThatFits } from "./feed/size.js";
import type { RunnableModel } from "./job.js";
import { footOf } from "./match/network.js";
import { spanText } from "./numbers.js";
import { centreOf, clipped } from "./requests.js";
import { emStack } from "./stack.js";

interface StackFacts {
  stackNotes: string[];
  assumed: Set<string>;
}

export type FeedModel = EmFeedModel & StackFacts;
export type AntennaModel = EmAntennaModel & StackFacts;

/** On the coarser mesh. */
export function feedModel(board: BoardFile, request: FeedRequest): FeedModel {
  const { net, ends, margin, sweep } = request;
  const { stack, notes, assumed } = emStack(board);
  const cut = { ...(ends && { ends }), ...(margin !== undefined && { margin }) };
  const spec = { net, ...cut, stack, ground: isGround, band: sweep, field: feedCentre(request) };
  const model = withMeshThatFits(emFeedModel(board, spec));
  // The third of five is the sweep's middle, where the field is taken as well.
  const isShort = (sweep.stop - sweep.start) * model.stats.length < BEAT;
  const band = { ...model.band, points: isNarrow(sweep) && isShort ? 5 : 9 };
  return { ...model, band, stackNotes: notes, assumed };
}

/** In Hz × mm: what both ends of a longer line reflect adds up and cancels again between five frequencies. */
const BEAT = 7.5e10;

/**
 * The fitted curve of a line is then the same from five solves as from nine, and that of one resonance from six as from
 * eleven; a wider sweep may hold several.
 */
const isNarrow = ({ start, stop }: FrequencySpan): boolean => stop / start <= 1.5;

/**
 * On the coarser mesh. With a change of its arm, even of 0 mm, an antenna without one open end is refused. Fed where
 * its matching network begins, it is solved as that sees it, so that the parts there can be reckoned with.
 */
export function antennaModel(board: BoardFile, request: AntennaRequest, arm?: number): AntennaModel {
  const { footprint, net, margin, sweep, band } = request;
  const part = footprint === undefined ? null : board.footprint(footprint);
  if (part && !mayBeAntenna({ ref: part.reference, value: part.value, footprint: part.libId }))
    throw new EmModelError(noAntennaText(part.reference));
  const foot = request.omit ? null : footOf(board, request);
  const isAtFoot = foot !== null && (request.feed ?? (net && foot.feed)) === foot.feed;
  const { feed, omit } = isAtFoot ? foot : request;
  const { stack, notes, assumed } = emStack(board);
  const printed = part && printedRoom(board, part);
  const model = emAntennaModel(board, {
    ...(footprint !== undefined && { footprint }),
    ...(net !== undefined && { net }),
    ...(feed !== undefined && { feed }),
    ...(margin !== undefined && { margin }),
    ...(omit !== undefined && { omit }),
    ...(printed?.fed.length === 1 && { free: printed.free }),
    ...(arm !== undefined && { arm }),
    stack,
    ground: isGround,
    band: { ...sweep, points: isNarrow(sweep) ? 6 : 11 },
    farfield: centreOf(band),
  });
  return { ...model, stackNotes: notes, assumed };
}

/** Whether a net is joined to ground, as that of an inverted F is. */
export const isTied = (board: BoardFile, net: string): boolean =>
  board.footprints().some((part) => part.pads.some((pad) => pad.net === net) && isGroundTie(part, isGround));

/** As the runner gets it and the job's key hashes it: without what is only for people. */
export function runnable<Model extends FeedModel | AntennaModel>(model: Model) {
  const { notes: _notes, stackNotes: _stack, assumed: _assumed, left: _left, leftOut: _short, ...rest } = model;
  return rest;
}

export const finer = <Model extends RunnableModel>(model: Model): Model => ({
  ...model,
  mesh: model.kind === "feed" ? feedFineMesh(model.mesh) : antennaFineMesh(model.mesh),
});

export const notesOf = ({ notes, stackNotes }: FeedModel | AntennaModel): string[] => [...notes, ...stackNotes];

/** The bands that a feed is judged in. */
export function bandsOf({ bands = [], sweep }: FeedRequest): NamedBand[] {
  const within = bands.map((band) => clipped(band, sweep)).filter(({ start, stop }) => stop > start);
  return within.length > 0 ? within : [{ name: spanText(sweep), ...sweep }];
}

/** Where the field and the lines' port modes are taken. */
export const feedCentre = (request: FeedRequest): number => centreOf(bandsOf(request)[0]!);

/** What an antenna's results are kept under. */
export const antennaLabel = ({ footprint, net, feed, omit }: AntennaRequest): string =>
  `${footprint ?? net ?? ""}${omit?.length ? ` at ${feed}` : ""}`;
